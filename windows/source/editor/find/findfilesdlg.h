// Finds and replaces text in files that are not open: a list of them, each with what became of it.
#pragma once

#include <QStringList>

#include "corvan2/vnkreplace.h"
#include "platform/command.h"
#include "platform/dialog.h"

class CMainFrame;
class FindResults;
class QTreeWidget;
class QTreeWidgetItem;

class CFindFilesDialog : public CDialog, public CCmdTarget {
 public:
  CFindFilesDialog(CMainFrame& frame, FindResults& results);
  /// Files, and all PDF files in folders and below them. None comes twice.
  void AddFiles(const QStringList& paths);

 protected:
  void OnCancel() override;

 private:
  void OnFindInFiles();
  DKTextSearch getSearch() const;
  void updateButtons();
  void findAll();
  void replaceAll();
  /// Calls `work` for each file of the list until the user stops it.
  void run(const char* title, const std::function<int(const QString& path, VNKFileMatches&, VNKProgress&)>& work);
  static void tell(QTreeWidgetItem& row, int error, const VNKFileMatches& matches);

  CMainFrame& frame_;
  FindResults& results_;
  QTreeWidget* list_;
};
