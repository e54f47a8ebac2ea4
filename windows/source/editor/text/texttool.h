// The text tool: dragging marks text to be copied, and a click on a line opens it for typing, in its place. Return or a
// click elsewhere takes the new text over, Escape leaves the old one.
#pragma once

#include <QPointer>
#include <QRectF>

#include "editor/text/textselection.h"
#include "platform/command.h"
#include "sevo/view/viewtool.h"

class CMainFrame;
class QLineEdit;
struct DKText;

class TextTool : public ViewTool, public CCmdTarget {
 public:
  explicit TextTool(CMainFrame& frame);

  bool OnMouse(QMouseEvent& event) override;
  bool OnKey(QKeyEvent& event) override;
  Qt::CursorShape GetCursor() const override { return Qt::IBeamCursor; }
  CCmdTarget* GetCommands() override { return this; }
  const char* GetContextMenu(int, QPoint) override { return "text"; }
  void Paint(QPainter& painter, int page) override { selection_.Paint(painter, page); }
  bool EndPendingEdit() override { return close(true); }
  void Leave() override;
  int GetKeptPage() const override { return page_; }

 private:
  void edit(QPoint client);
  void open(int page, DKText* text, QPoint client);
  void placeEditor();
  /// False when the text cannot be shown there; then it stays open.
  bool close(bool keep);

  void OnCopy();
  void OnSelectAll();
  void OnSelectNone();
  void OnObjectTool();
  void OnUpdateObjectTool(CCmdUI& ui);
  void OnUpdateOpen(CCmdUI& ui);
  void OnUpdateSelected(CCmdUI& ui);

  CMainFrame& frame_;
  TextSelection selection_;
  QPoint pressed_;  ///< in the document
  bool marking_ = false;
  QPointer<QLineEdit> editor_;
  int page_ = -1;
  DKText* text_ = nullptr;
  QRectF place_;  ///< where the text is edited, in points of the page as it is shown
};
