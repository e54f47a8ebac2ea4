// The tools that make form fields: dragging draws a new one; a click selects one, to be moved, resized, copied, deleted
// or changed in its properties.
#pragma once

#include <QElapsedTimer>
#include <QObject>
#include <QPoint>

#include "dkd/form/dkfieldadd.h"
#include "platform/command.h"
#include "sevo/view/selectrect.h"
#include "sevo/view/trackers.h"
#include "sevo/view/viewtool.h"

class CMainFrame;

/// The rectangle of a new field. Boxes are square.
class FieldTracker : public RectTracker {
 public:
  using RectTracker::RectTracker;
  Answer OnMouse(const QMouseEvent& event) override;
  bool square = false;
};

class FieldTool : public ViewTool, public CCmdTarget {
 public:
  enum Tool { Text = 24, Button, CheckBox, Combo, Radio, List };
  explicit FieldTool(CMainFrame& frame);

  bool OnMouse(QMouseEvent& event) override;
  bool OnKey(QKeyEvent& event) override;
  CCmdTarget* GetCommands() override { return this; }
  QCursor GetCursor(QPoint client, Qt::KeyboardModifiers keys) const override;
  const char* GetHint(int tool) const override;
  int GetPermission(int tool) const override;
  const char* GetContextMenu(int tool, QPoint client) override;
  void Paint(QPainter& painter, int page) override;
  void Leave() override;

 private:
  void select(int page, DKDict* widget);
  DKDict* widgetAt(QPoint client, int& page) const;
  CSevoSelectRect around() const;
  bool takeHold();
  void putDown();
  bool edit(const char* name, int page, const std::function<int()>& change);
  void add();
  void place(const DKMatrix& drag, const char* name);
  void nudge(double x, double y);

  void OnCopy();
  void OnCut();
  void OnPaste();
  void OnDelete();
  void OnProperties();
  void OnUpdateSelected(CCmdUI& ui);
  void OnUpdatePaste(CCmdUI& ui);

  QObject connections_;  ///< to the document
  CMainFrame& frame_;
  FieldTracker tracker_;
  int page_ = -1;
  DKDict* selected_ = nullptr;
  DKDict* joined_ = nullptr;          ///< what was selected before a new one is drawn
  std::pair<int, int> kept_{-1, -1};  ///< page and place of what is selected again when the document is back
  CSevoSelectRect dragged_;
  bool dragging_ = false;
  QPoint pressed_, now_;  ///< in the document, and in the window
  Qt::KeyboardModifiers keys_;
  DKFieldCopy copied_;
  QElapsedTimer nudged_;
};
