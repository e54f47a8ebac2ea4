// A field over a piece of text that does not flow yet: lines that run from right to left. Return or a click
// elsewhere takes the new text over, Escape leaves the old one.
#pragma once

#include <QPoint>
#include <QPointer>
#include <QRectF>

class CMainFrame;
class QLineEdit;
struct DKText;

class LineField {
 public:
  explicit LineField(CMainFrame& frame) : frame_(frame) {}

  /// Opens the text at a point of the window, where there is one that may be changed.
  void Open(QPoint client);
  /// False when the text cannot be shown there; then it stays open.
  bool Close(bool keep);
  /// What is being typed into; nullptr when nothing is.
  DKText* GetEdited() const { return editor_ ? text_ : nullptr; }
  int GetPage() const { return page_; }

 private:
  void open(int page, DKText* text, QPoint client);
  void placeEditor();

  CMainFrame& frame_;
  QPointer<QLineEdit> editor_;
  int page_ = -1;
  DKText* text_ = nullptr;
  QRectF place_;  ///< where the text is edited, in points of the page as it is shown
};
