// The document's bookmarks as a tree: to go to their places, and to add, rename, move and delete them.
#pragma once

#include <functional>
#include <map>
#include <vector>

#include "dkd/object/dkobj.h"
#include "platform/frame.h"

class CMainFrame;
struct DKDict;
enum class DKBookmarkPlace;
class QTreeWidget;
class QTreeWidgetItem;

class BookmarksPane : public CDockablePane {
 public:
  explicit BookmarksPane(CMainFrame& frame);

 private:
  class Tree;

  void refresh();
  bool keepRows();
  void goTo(QTreeWidgetItem* item, bool passing = false);
  bool edit(const char* name, const std::function<int()>& change, const char* failure = "");
  void move(const std::vector<DKDict*>& items, DKDict* target, DKBookmarkPlace place);
  std::vector<DKDict*> selected() const;
  void OnNewBookmark();
  void OnDeleteBookmarks();
  void OnAutoBookmarks();
  void OnFontFilters();
  void OnUpdateEdit(CCmdUI& ui);
  void OnUpdateDelete(CCmdUI& ui);
  void OnRename();
  void OnUpdateRename(CCmdUI& ui);

  CMainFrame& frame_;
  QStringList fonts_;  ///< that automatic bookmarks of this document keep to
  QTreeWidget* tree_;
  bool filling_ = false;
  DKRef current_ = 0;             ///< the object of the bookmark that is selected when the tree is filled anew
  std::map<DKRef, bool> opened_;  ///< what the user opened and closed, by the bookmarks' objects
};
