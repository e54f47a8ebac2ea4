// The list of all matches of a search, each with the words around it. A row keeps what was looked for, and leads to the
// place also after other pages were edited.
#pragma once

#include <vector>

#include "editor/find/textfinder.h"
#include "platform/frame.h"

class QTreeWidget;
class QTreeWidgetItem;

class FindResults : public CDockablePane {
 public:
  explicit FindResults(CMainFrame& frame);

  /// Fills the list with the matches on these pages, while it still searches, and shows the pane. Returns how many
  /// there are, -1 when the user stopped it.
  int FindText(const DKTextSearch& search, const FindPages& pages, QWidget* window);
  /// The same for matches that somebody else finds, in files that may not be open.
  void Begin(const DKTextSearch& search);
  void Add(const QString& path, int page, const DKPageText& text, const DKTextRange& range);

 private:
  struct Row {
    QString path;  ///< of the file; empty for the open document
    int page;
    std::size_t place;  ///< in the page's text
  };
  void clear();
  void open(const QTreeWidgetItem* item);

  CMainFrame& frame_;
  TextFinder finder_;
  QTreeWidget* list_;
  DKTextSearch search_;
  std::vector<Row> rows_;
};
