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

 private:
  struct Row {
    int search;  ///< into `searches_`
    int page;
    std::size_t place;  ///< in the page's text
  };
  void clear();
  void add(const Row& row, const DKPageText& text, const DKTextRange& range);
  void open(const QTreeWidgetItem* item);

  TextFinder finder_;
  QTreeWidget* list_;
  std::vector<DKTextSearch> searches_;
  std::vector<Row> rows_;
};
