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

  /// Lets the button "results" of a dialog show and hide the list.
  void AddButton(CDialog& dialog);

  /// Fills the list with the matches in this range, while it still searches, and shows the pane. Returns how many there
  /// are, -1 when the user stopped it. Files of a portfolio that cannot be opened are added to `unread`.
  int FindText(const DKTextSearch& search, const SearchRange& range, QStringList& unread, QWidget* window);

  /// The matches are gone, by an edit or with their document.
  void Clear();

  /// The same for matches that somebody else finds.
  enum What { Text, Links };
  void Begin(const DKTextSearch& search, What what = Text);
  struct Row {
    QString path;     ///< of the file; empty for the open one
    int member = -1;  ///< of its portfolio
    QString memberName = {};
    int page = 0;
    QString pageName = {};
    std::size_t place = 0;  ///< in the page's text, or among its links
    istr link = {};         ///< what it leads to; empty for a match in the text
  };
  void Add(const Row& row, const DKPageText& text, const DKTextRange& range);
  void AddLink(const Row& row);

 private:
  void add(const Row& row, const QString& text, std::size_t first, std::size_t length);
  const Row* rowOf(const QTreeWidgetItem* item) const;  ///< nullptr when it is gone
  bool isOpen(const Row& row) const;
  void open(const QTreeWidgetItem* item);
  bool openDocument(const Row& row);
  bool showLink(const Row& row);

  CMainFrame& frame_;
  TextFinder finder_;
  QTreeWidget* list_;
  DKTextSearch search_;
  std::vector<Row> rows_;
};
