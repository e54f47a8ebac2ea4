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

  /// The document is another one, or its bookmarks have changed. `selected` may be nullptr.
  void Refresh(const DKDict* selected = nullptr);

 private:
  class Tree;

  void goTo(QTreeWidgetItem* item);
  bool edit(const char* name, const std::function<int()>& change, const char* failure = "");
  void move(const std::vector<DKDict*>& items, DKDict* target, DKBookmarkPlace place);
  std::vector<DKDict*> selected() const;
  void OnNewBookmark();
  void OnDeleteBookmarks();
  void OnUpdateEdit(CCmdUI& ui);
  void OnUpdateDelete(CCmdUI& ui);

  CMainFrame& frame_;
  QTreeWidget* tree_;
  bool filling_ = false;
  std::map<DKRef, bool> opened_;  ///< what the user opened and closed, by the bookmarks' objects
};
