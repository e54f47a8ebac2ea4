// Finds and replaces text beside the pages' content: in comments, in bookmarks or in what links lead to.
#pragma once

#include "editor/find/findsource.h"
#include "editor/find/searchfields.h"
#include "editor/find/searchrange.h"
#include "platform/command.h"

class CMainFrame;
class FindResults;

class CFindOtherDialog : public CDialog, public CCmdTarget {
 public:
  /// `command` opens it.
  CFindOtherDialog(CMainFrame& frame, FindResults& results, std::unique_ptr<FindSource> source, int command);

 protected:
  void OnCancel() override;

 private:
  void OnOpen();

  /// Lists have no pages: they are searched as a whole, in all files of a portfolio.
  SearchRange getRange() const { return range_ ? range_->range : SearchRange{SearchRange::Portfolio}; }
  bool isReady();
  bool isMatch(const FindEntry& entry) const;
  int findIn(DKDoc* doc, int from, int end) const;
  void findNext();
  void findAll();
  void replace();
  void replaceAll();
  /// Returns 0 or an error code.
  int replaceIn(const FindEntry& entry, int& replaced) const;
  bool edit(const char* name, const std::function<int()>& change);
  void say(const QString& text);

  CMainFrame& frame_;
  FindResults& results_;
  std::unique_ptr<FindSource> source_;
  SearchFields fields_;
  std::unique_ptr<SearchRangeLink> range_;  ///< of links only
  int current_ = -1;                        ///< the entry that is shown
  std::pair<int, int> start_;  ///< the first match of this search: its file in the portfolio, and its entry
};
