// Small pictures of all pages: to see where one is, to go there, and to put pages into another order by dragging.
//
// Pictures are drawn when nothing else happens, first those that can be seen.
#pragma once

#include <QTimer>
#include <vector>

#include "platform/frame.h"
#include "sevo/document/document.h"
#include "sevo/view/pagepictures.h"

class CMainFrame;
class QListView;

class ThumbnailPane : public CDockablePane {
 public:
  explicit ThumbnailPane(CMainFrame& frame);
  ~ThumbnailPane() override;

 protected:
  bool eventFilter(QObject* watched, QEvent* event) override;

 private:
  class Model;
  class List;
  class Delegate;

  void refresh();
  void refreshPictures();
  void showDocument(CTalvekSevoDoc::Load how);
  void showEdit(const DocChange& what);
  void selectCurrent();
  std::vector<int> selectedPages() const;
  void drawNext();
  bool nextWish(PagePictures::Wish& wish) const;
  PagePictures::Wish wishFor(int page) const;
  void deleteSelected();
  void movePages(int target);
  void insertFiles(const QStringList& files, int target);

  CMainFrame& frame_;
  PagePictures pictures_;
  Model* model_;
  QListView* list_;
  QTimer drawTimer_;
  bool following_ = false;  ///< the selection follows the view, not the user
};
