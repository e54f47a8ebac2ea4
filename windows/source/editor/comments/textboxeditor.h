// Typing into the text boxes of pages. As with form fields, each key goes into the document and the page draws it; what
// lies over the box shows the caret.
//
// One visit is one step for Undo. A box without text is none: when it is left, a new one goes, and another one has its
// old text back.
#pragma once

#include <QWidget>

#include "editor/comments/annotmaster.h"

class TextBoxEditor : public QWidget {
 public:
  TextBoxEditor(CMainFrame& frame, CAnnotMaster& master);

 protected:
  void mousePressEvent(QMouseEvent* event) override;
  void mouseMoveEvent(QMouseEvent* event) override;
  void mouseDoubleClickEvent(QMouseEvent* event) override;
  void contextMenuEvent(QContextMenuEvent* event) override;
  void paintEvent(QPaintEvent* event) override;

 private:
  class Input;
  class Boxes;
  enum When { Now, Later };

  void open(Comment comment);
  void close();
  void leave(When when);
  void takeText();
  void showText();
  void showCaret();
  void place();
  void onEdited();
  void keepPlace();
  void returnToPlace();
  Point pagePoint(QPoint local) const;
  QPointF toLocal(Point point) const;

  CMainFrame& frame_;
  CAnnotMaster& master_;
  Input* input_;
  Comment comment_;             ///< that has the keyboard
  const char* step_ = nullptr;  ///< how Undo calls what is typed
  bool changed_ = false;        ///< since it was opened, or it is new
  istr before_;                 ///< its text when it was opened
  bool loading_ = false;        ///< the text of the box, or into it
  bool returns_ = false;        ///< as soon as the document is back
  std::pair<int, int> marked_;  ///< then
};
