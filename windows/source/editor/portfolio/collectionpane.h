// The files of a portfolio, each with a picture and its name. The one that is selected is shown in the window.
//
// Pictures are drawn when nothing else happens, for the files that can be seen. Of each file only its picture stays.
#pragma once

#include <QPixmap>
#include <QTemporaryDir>
#include <QTimer>
#include <map>
#include <memory>

#include "platform/frame.h"
#include "sevo/document/document.h"

class CMainFrame;

class CollectionPane : public CDockablePane {
 public:
  explicit CollectionPane(CMainFrame& frame);

  bool HasContent() const override { return document_.GetPortfolio() != nullptr; }

  /// Asks for files to make a portfolio of; these are in the list already.
  void CreatePortfolio(const QStringList& files);
  /// Puts the selected files before the one in this row, or at the end.
  void MoveItemsTo(int target);

 private:
  class List;
  class Delegate;
  using Key = std::pair<std::uint64_t, std::string>;  ///< the same in all states of the portfolio

  void OnCreate() { CreatePortfolio({}); }
  void OnAdd();
  void OnRemove();
  void OnExport();
  void OnProperties();
  void OnUpdateEdit(CCmdUI& ui);
  void OnUpdateRemove(CCmdUI& ui);
  void OnUpdateExport(CCmdUI& ui);
  void OnUpdateProperties(CCmdUI& ui);

  void showDocument(CTalvekSevoDoc::Load how);
  void showEdit(const DocChange& what);
  Key keyOf(int row) const;
  void refresh();
  void selectShown();
  void openCurrent();
  void openElsewhere();
  std::vector<int> selectedRows() const;
  void addFiles(const QStringList& files);

  void drawNext();
  bool draw(int row, QPixmap& picture);

  CMainFrame& frame_;
  CTalvekSevoDoc& document_;
  List* list_;
  std::map<Key, QPixmap> pictures_;
  QTimer drawTimer_;
  std::unique_ptr<QTemporaryDir> copies_;  ///< of files that other programs have opened
  int otherKind_ = 0;                      ///< the notice about a file that is no PDF
  bool following_ = false;                 ///< the selection follows the document, not the user
};
