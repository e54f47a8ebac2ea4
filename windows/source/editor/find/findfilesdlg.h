// Finds and replaces text in files that are not open: a list of them, each with what became of it.
#pragma once

#include <QStringList>
#include <functional>

#include "editor/find/replaceformat.h"
#include "editor/find/searchfields.h"
#include "editor/find/searchrange.h"
#include "platform/command.h"

class CMainFrame;
class FindResults;
class FindSource;
class QTreeWidget;
class QTreeWidgetItem;

class CFindFilesDialog : public CDialog, public CCmdTarget {
 public:
  CFindFilesDialog(CMainFrame& frame, FindResults& results);
  ~CFindFilesDialog() override;
  /// Files, and all PDF files in folders and below them. None comes twice.
  void AddFiles(const QStringList& paths);

 protected:
  void OnCancel() override;
  bool eventFilter(QObject* watched, QEvent* event) override;

 private:
  enum Status { Waiting, Working, Done, Error, Failed };

  void OnFindInFiles();
  void updateButtons();
  void removeFiles(const QList<QTreeWidgetItem*>& rows);
  void view(const QTreeWidgetItem* row);

  bool searchesLinks() const;
  void findAll();
  int findInFile(const QString& path, VNKFileMatches& matches, VNKProgress& progress);
  void findLinks(const QString& path, DKDoc* doc, int member, const QString& name, VNKFileMatches& matches);
  void replaceAll();
  int replaceIn(DKDoc* doc, VNKProgress& progress, VNKFileMatches& matches) const;
  int replaceLinks(DKDoc* doc, VNKFileMatches& matches) const;

  /// Calls `work` for each file of the list until the user stops it. `work` may tell where the file is afterwards.
  using Work = std::function<int(const QString& path, QString& target, VNKFileMatches&, VNKProgress&)>;
  void run(const char* title, const Work& work);
  static void setStatus(QTreeWidgetItem& row, Status status, const QString& comment = {});
  void showCounts();

  CMainFrame& frame_;
  FindResults& results_;
  SearchFields fields_;
  ReplaceFields replacement_;
  SearchRangeLink range_;
  std::unique_ptr<FindSource> links_;
  QTreeWidget* list_;
  int matches_ = 0;  ///< of the last run
};
