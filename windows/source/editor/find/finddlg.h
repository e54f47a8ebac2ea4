// Finds text in the document while it is typed, marks it there, and puts other text in its place. The dialog stays open
// beside the work.
#pragma once

#include <QPoint>
#include <QTimer>

#include "editor/find/replaceformat.h"
#include "editor/find/searchfields.h"
#include "editor/find/textfinder.h"
#include "platform/command.h"
#include "sevo/document/docedit.h"

class FindResults;

class CFindDialog : public CDialog, public CCmdTarget {
 public:
  CFindDialog(CMainFrame& frame, FindResults& results);

  /// Shows the dialog with its text selected, with or without what replaces it. It begins with the marked text.
  void Open(bool replace = false);
  /// Goes to the next place of the last text, or to the one before. With `takesMarked` that may be the marked text.
  void FindNext(bool forward = true, bool takesMarked = false);

 protected:
  void OnCancel() override;

 private:
  void OnEditFind();
  void OnEditReplace();
  void OnEditFindAgain();
  void OnUpdateFindAgain(CCmdUI& ui);

  bool isReady();
  void restart();
  void searchTyped();
  bool findTyped();
  void begin();
  void leaveMatch();
  void say(TextFinder::Result result);
  void say(const QString& text, const QStringList& unread);
  void findAll();
  void replace();
  bool findMarked();
  void replaceAll();
  void warnOfScan();
  bool replaceInDocument(DKReplaceCount& count, int& stoppedAt);
  bool edit(const char* name, const DocChange& what, const std::function<int()>& change);
  int getReplacement(VNKReplaceWhat& what) const;
  void sayReplaced(const DKReplaceCount& count, const QStringList& unread);
  void showReplacing(bool on);
  void enableButtons();

  CMainFrame& frame_;
  FindResults& results_;
  TextFinder finder_;
  QString scan_;  ///< the document that was last warned about
  SearchFields fields_;
  ReplaceFields replacement_;
  SearchRangeLink range_;
  DKTextSearch search_;  ///< the last one
  bool replacing_ = false, typed_ = false;
  QTimer typing_;          ///< runs until nothing was typed for a moment
  double zoomBefore_ = 0;  ///< and the rest: where the window stood when the dialog was opened
  int zoomModeBefore_ = 0;
  QPoint scrollBefore_;
  int begun_ = 0, searched_ = 0;  ///< the page where the search began, and how many have been searched since
};
