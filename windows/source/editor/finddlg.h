// Finds text in the document, page after page, and marks it there. The dialog stays open beside the work.
#pragma once

#include <QPointer>

#include "dkd/visual/dkpagetext.h"
#include "platform/dialog.h"

class CMainFrame;
class QPainter;

class CFindDialog : public CDialog {
 public:
  explicit CFindDialog(CMainFrame& frame);

  /// Shows the dialog with its text selected.
  void Open();
  /// Goes to the next place of the last text, or to the one before.
  void FindNext(bool forward = true);
  bool CanFindAgain() const { return !search_.text.empty(); }
  /// The document has changed or gone.
  void Forget();

 protected:
  void OnCancel() override;

 private:
  bool searchPage(int page);
  void show(int page, std::size_t match);
  void paint(QPainter& painter, int page) const;
  void remember(const QString& text);

  CMainFrame& frame_;
  DKTextSearch search_;
  int page_ = -1;                           ///< whose matches these are
  std::vector<std::vector<Rect>> matches_;  ///< the boxes of each, as the page is shown
  std::size_t current_ = 0;
};
