// The document's comments: notes, marks and stamps by page, by kind and by author. A click shows one on its page.
#pragma once

#include "platform/frame.h"

class CMainFrame;
class QPainter;
class QTreeWidget;
class QTreeWidgetItem;
struct DKDict;

class CommentsPane : public CDockablePane {
 public:
  explicit CommentsPane(CMainFrame& frame);

  /// The document is another one, or its pages have changed. The list is made when it can be seen.
  void Refresh();

 private:
  struct Comment {
    DKDict* annot;
    int page;
    QString kind, author;
  };
  void fill();
  void addGroup(const char* title, std::vector<Comment> comments, QString (*nameOf)(const Comment&), bool withKind);
  void goTo(const QTreeWidgetItem* row);
  void changeText(const QTreeWidgetItem* row);
  void paint(QPainter& painter, int page) const;
  void OnDelete();
  void OnUpdateDelete(CCmdUI& ui);

  CMainFrame& frame_;
  QTreeWidget* tree_;
  bool filled_ = false, filling_ = false;
  const DKDict* shown_ = nullptr;  ///< has a frame on its page
  int shownPage_ = -1;
};
