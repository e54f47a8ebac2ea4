// The text tool: dragging marks text to be copied, and a click on a line opens it for typing, in its place. Return or a
// click elsewhere takes the new text over, Escape leaves the old one. Ctrl+click follows links.
#pragma once

#include <QPointer>
#include <QRectF>

#include "dkd/form/dklink.h"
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
  QCursor GetCursor(QPoint client, Qt::KeyboardModifiers keys) const override;
  QString GetTip(QPoint client) const override;
  const char* GetHint(int) const override;
  const char* GetContextMenu(int, QPoint) override { return "text"; }
  CCmdTarget* GetCommands() override { return this; }
  void Paint(QPainter& painter, int page) override { selection_.Paint(painter, page); }
  bool EndPendingEdit() override { return close(true); }
  void Leave() override;
  int GetKeptPage() const override { return page_; }

 private:
  void edit(QPoint client);
  DKLink linkAt(QPoint client) const;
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
  QPoint pressed_;                            ///< in the document
  bool marking_ = false, following_ = false;  ///< what the pressed button does
  QPointer<QLineEdit> editor_;
  int page_ = -1;
  DKText* text_ = nullptr;
  QRectF place_;  ///< where the text is edited, in points of the page as it is shown
};
