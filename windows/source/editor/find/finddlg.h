// Finds text in the document, page after page, marks it there, and puts other text in its place. The dialog stays open
// beside the work.
#pragma once

#include "corvan2/vnkreplace.h"
#include "editor/find/textfinder.h"
#include "platform/command.h"
#include "platform/dialog.h"

class FindResults;

class CFindDialog : public CDialog, public CCmdTarget {
 public:
  CFindDialog(CMainFrame& frame, FindResults& results);

  /// Shows the dialog with its text selected, with or without what replaces it. It begins with the marked text.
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

  DKTextSearch getSearch() const;
  void say(TextFinder::Result result);
  void findAll();
  void replace();
  void replaceAll();
  VNKReplaceWhat getReplacement() const;
  void choosePages();
  void showPages();
  void showReplacing(bool on);

  CMainFrame& frame_;
  FindResults& results_;
  TextFinder finder_;
  DKTextSearch search_;  ///< the last one
  bool replacing_ = false;
};
