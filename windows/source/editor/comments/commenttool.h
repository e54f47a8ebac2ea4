// The commenting tools put new comments on pages. All of them, and the hand, also take hold of those that are there: a
// click selects, dragging moves, with Ctrl copies, or resizes, the keys move and delete.
#pragma once

#include <QImage>

#include "editor/comments/annotmaster.h"
#include "platform/command.h"
#include "sevo/shell/wishes.h"
#include "sevo/view/selectrect.h"
#include "sevo/view/trackers.h"
#include "sevo/view/viewtool.h"

class CommentTool : public ViewTool, public CCmdTarget {
 public:
  enum Tool { Note = kNoteTool, Square = 31, Ellipse, Polygon, Scribble, Line, Stamp, TextBox = 38 };

  CommentTool(CMainFrame& frame, CAnnotMaster& master);

  bool OnMouse(QMouseEvent& event) override;
  bool OnKey(QKeyEvent& event) override;
  QCursor GetCursor(QPoint client, Qt::KeyboardModifiers keys) const override;
  const char* GetHint(int tool) const override;
  int GetPermission(int) const override;
  const char* GetContextMenu(int tool, QPoint client) override;
  CCmdTarget* GetCommands() override { return master_.GetSelected() ? this : nullptr; }
  void Paint(QPainter& painter, int page) override;
  QRect GetSubject() const override;
  bool EndPendingEdit() override;
  void Leave() override;

 private:
  bool isDrawing() const;
  bool moves(const Comment& comment) const;
  Comment findAt(QPoint client) const;
  bool press(QMouseEvent& event);
  void drag(QPoint client);
  void drop(bool copies);
  void create();
  void placeNote(DKNewComment& note, QPointF at, const QRectF& drawn, const DKPage* page) const;
  static void placeTextBox(DKNewComment& box, QPointF at, const QRectF& drawn, const DKMatrix& toPage);
  void placeStamp(DKNewComment& comment, QPointF at, const QRectF& drawn, const DKPage* page) const;
  CSevoSelectRect frameOf(const Comment& comment) const;
  void paintNew(QPainter& painter, int page);

  void OnOpenNote();
  void OnReply();
  void OnProperties();
  void OnDelete();
  bool copy();
  void OnCopy();
  void OnCut();
  void OnColour();
  void OnArrow(int id);
  void OnUpdateArrow(CCmdUI& ui);
  void OnUpdateNote(CCmdUI& ui);
  void OnUpdateChange(CCmdUI& ui);

  CMainFrame& frame_;
  CAnnotMaster& master_;
  ShapeTracker tracker_;  ///< of what is being drawn
  // What is dragged: the selected comment, as it lay and looked when that began.
  CSevoSelectRect dragged_;
  CSevoSelectRect::Grip grip_;
  QPoint pressed_;  ///< in the document
  bool dragging_ = false, moved_ = false;
  bool twice_ = false;  ///< the second of two quick presses
  DKMatrix drag_;
  QImage look_;
};
