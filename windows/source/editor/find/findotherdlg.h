// Finds and replaces text beside the pages' content: in comments, in bookmarks or in what links lead to.
#pragma once

#include "editor/find/findsource.h"
#include "global/icharfind.h"
#include "platform/command.h"
#include "platform/dialog.h"

class QPainter;

class CFindOtherDialog : public CDialog, public CCmdTarget {
 public:
  /// `command` opens it, which the configuration knows as `gate`.
  CFindOtherDialog(CMainFrame& frame, std::unique_ptr<FindSource> source, int command, const char* gate);

 protected:
  void OnCancel() override;

 private:
  void OnOpen();
  void OnUpdateOpen(CCmdUI& ui);

  istr getText() const;
  IstrFindOptions getOptions() const;
  void findNext();
  void replace();
  void replaceAll();
  /// Returns 0 or an error code.
  int replaceIn(const FindEntry& entry, int& replaced, int& left) const;
  bool edit(const char* name, const std::function<int()>& change);
  void say(const QString& text);
  void paint(QPainter& painter, int page) const;

  CMainFrame& frame_;
  std::unique_ptr<FindSource> source_;
  int current_ = -1;  ///< the entry that is shown
  int page_ = -1;     ///< that has a frame around `place_`, as the page is shown
  QRectF place_;
};
