// Finds text in the document while it is typed, marks it there, and puts other text in its place. The dialog stays open
// beside the work.
#pragma once

#include <QTimer>

#include "dkd/visual/dkpagetext.h"
#include "platform/command.h"
#include "platform/dialog.h"

class CMainFrame;
class QPainter;

class CFindDialog : public CDialog, public CCmdTarget {
 public:
  explicit CFindDialog(CMainFrame& frame);

  /// Shows the dialog with its text selected, with or without what replaces it.
  void Open(bool replace = false);
  /// Goes to the next place of the last text, or to the one before.
  void FindNext(bool forward = true);

 protected:
  void OnCancel() override;

 private:
  void OnEditFind();
  void OnEditReplace();
  void OnEditFindAgain();
  void OnUpdateFind(CCmdUI& ui);
  void OnUpdateReplace(CCmdUI& ui);
  void OnUpdateFindAgain(CCmdUI& ui);

  void chooseFormat();
  void forget();
  DKTextSearch getSearch() const;
  bool searchPage(int page);
  void searchFrom(int page, bool forward);
  void searchTyped();
  void restart();
  void showNothing();
  void replace();
  void replaceAll();
  istr written(const DKPageText& text, const DKTextRange& range, istrview replacement) const;
  int replaceOnPage(int page, istrview text, int& replaced, int& left);
  void show(int page, std::size_t match);
  void paint(QPainter& painter, int page) const;
  void showReplacing(bool on);

  CMainFrame& frame_;
  DKTextSearch search_;
  DKTextFormat format_;  ///< that the text must have
  bool replacing_ = false;
  int page_ = -1;                           ///< whose matches these are
  std::vector<std::vector<Rect>> matches_;  ///< the boxes of each, as the page is shown
  std::size_t current_ = 0;
  QTimer typing_;                 ///< runs until nothing was typed for a moment
  int begun_ = 0, searched_ = 0;  ///< the page where the search began, and how many have been searched since
};
