// The document's comments: notes, marks and stamps by page, by kind and by author. A click shows one on its page.
#pragma once

#include <map>
#include <vector>

#include "platform/frame.h"

class CMainFrame;
class QPainter;
class QTreeWidget;
class QTreeWidgetItem;
struct DKDict;

class CommentsPane : public CDockablePane {
 public:
  explicit CommentsPane(CMainFrame& frame);

 private:
  struct Comment {
    DKDict* annot;
    int page;
    QString kind, author;
  };
  /// The document is another one, or the same one changed. The list is made when it can be seen.
  void refresh(bool same);
  void fill();
  void notePlace();
  void returnToPlace();
  void addGroup(const char* title, std::vector<Comment> comments, QString (*nameOf)(const Comment&), bool withKind);
  void select(DKDict* annot);
  void goTo(const QTreeWidgetItem* row);
  void changeText(const QTreeWidgetItem* row);
  void paint(QPainter& painter, int page) const;
  void OnDelete();
  void OnUpdateDelete(CCmdUI& ui);

  CMainFrame& frame_;
  QTreeWidget* tree_;
  bool filled_ = false, filling_ = false;
  // Where the user was in the list of this document before it was filled anew.
  std::map<QString, bool> opened_;  ///< groups by their names
  std::vector<int> current_;        ///< the selected row, by the numbers of those above it and its own
  int scrolled_ = 0;
  const DKDict* shown_ = nullptr;  ///< has a frame on its page
  int shownPage_ = -1;
};
