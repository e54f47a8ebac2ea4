// The document's comments: notes, marks and stamps by page, by kind and by author. A row and its comment on the page
// select each other.
#pragma once

#include <map>
#include <set>
#include <unordered_map>
#include <vector>

#include "editor/comments/annotmaster.h"
#include "platform/frame.h"

class QTimer;
class QTreeWidget;
class QTreeWidgetItem;

class CommentsPane : public CDockablePane {
 public:
  CommentsPane(CMainFrame& frame, CAnnotMaster& master);

 private:
  struct Entry {
    Comment comment;
    QString kind, author;
  };
  /// A comment has a row in each of them, but for those without an author.
  enum Grouping { Pages, Kinds, Authors };
  static QString groupOf(Grouping grouping, const Entry& entry);
  static std::vector<Entry> entriesOn(int page);

  /// The document is another one, or the same one changed. The list is made when it can be seen.
  void refresh(bool same);
  void fill();
  void notePlace();
  void returnToPlace();
  /// Brings the rows of a page up to date, and leaves all others alone.
  void refreshPage(int page);
  void addEntry(const Entry& entry);
  QTreeWidgetItem* groupFor(Grouping grouping, const Entry& entry);
  void addRow(QTreeWidgetItem* group, int at, Grouping grouping, const Entry& entry);
  void removeRows(const DKDict* annot);
  /// Gives the marks of a page the words that they stand on.
  void readMarked();

  void goTo(const QTreeWidgetItem* row);
  void changeText(const QTreeWidgetItem* row);
  void openText(const QTreeWidgetItem* row);
  bool setText(const Comment& comment, const istr& text);
  void select(const Comment& comment);
  void OnDelete();
  void OnUpdateDelete(CCmdUI& ui);

  CMainFrame& frame_;
  CAnnotMaster& master_;
  QTreeWidget* tree_;
  QTimer* reader_;
  std::set<int> unread_;  ///< pages
  std::unordered_map<const DKDict*, std::vector<QTreeWidgetItem*>> rows_;
  bool filled_ = false, filling_ = false;
  // Where the user was in the list of this document before it was filled anew.
  std::map<QString, bool> opened_;  ///< groups by their names
  std::vector<int> current_;        ///< the selected row, by the numbers of those above it and its own
  int scrolled_ = 0;
};
