/*
 * Shows the bookmarks of the active document as a tree, and lets people follow, add, rename, move
 * and delete them. The document holds the truth: adding, moving and deleting change it first, and
 * Refresh then builds all rows anew. A rename goes the other way, from the edited row into the
 * document. Each row carries a bare pointer to its bookmark's dictionary, so rows are of use only
 * as long as those dictionaries are. Changes are recorded for Undo before they are made.
 */
#include "editor/bookmarkspane.h"

#include <QDropEvent>
#include <QKeyEvent>
#include <QToolBar>
#include <QTreeWidget>
#include <QVBoxLayout>

#include "dkd/form/dkbookmark.h"
#include "dkd/security/dkprotection.h"
#include "platform/resource.h"
#include "sevo/appservices.h"
#include "sevo/mainframe.h"
#include "sevo/restrictions.h"
#include "sevo/view.h"
#include "utils/calmdrag.h"
#include "utils/msgbox.h"

namespace {

constexpr int kItem = Qt::UserRole;

// Gives null for no row, so callers can pass the current or the target row without a check.
DKDict* itemOf(const QTreeWidgetItem* row) {
  return row ? static_cast<DKDict*>(row->data(0, kItem).value<void*>()) : nullptr;
}

// What the window shows now: the upper left corner of its page.
DKDest placeOf(const CTalvekSevoView& view) {
  DKDest dest;
  dest.page = view.GetCurrentPage();
  dest.fit = DKDest::Position;
  const DKPage* page = view.GetCurrentDKPage();
  DKMatrix toPage;
  // Without a page or an invertible matrix, the destination names the page alone.
  if (page && calcInverseMatrix(toPage, dkPageGetMatrix(page))) {
    const QPointF corner = view.column().ToPage(dest.page, view.GetScrollPosition());
    dest.hasTop = true;
    // A corner beyond the shown height is brought back to it: 850 on a page 842 high counts as
    // 842. Only y is kept, but x has to go through the matrix as well, since on a turned page the
    // two change places.
    dest.top = dkPointTransform({corner.x(), std::min(corner.y(), dkPageGetShownHeight(page))}, toPage).y;
  }
  return dest;
}

bool mayEdit() {
  const DKDoc* doc = GetActiveDKDoc();
  return doc && GetRestrictions().GetWorkMode() == WorkMode::Editing &&
         (dkDocHasOwnerAccess(doc) || dkDocCanAssemblePages(doc));
}

}  // namespace

// Drops move the bookmark in the document; the tree is filled anew from there.
class BookmarksPane::Tree : public CalmDrag<QTreeWidget> {
 public:
  explicit Tree(BookmarksPane& pane) : pane_(pane) {
    setHeaderHidden(true);
    setUniformRowHeights(true);
    setFrameShape(NoFrame);
    setSelectionMode(ExtendedSelection);
    setDragDropMode(InternalMove);
    setEditTriggers(EditKeyPressed);
  }

 protected:
  void dropEvent(QDropEvent* event) override {
    QTreeWidgetItem* target = itemAt(event->position().toPoint());
    // Only a drop right on a row counts as below it; the gaps before and after a row are treated
    // alike.
    const bool below = dropIndicatorPosition() == OnItem;
    DKDict *moved = itemOf(currentItem()), *place = itemOf(target);
    // With a move action, Qt would take the dragged rows out of the tree by itself once the drag
    // ends. The rows come from the document instead.
    event->setDropAction(Qt::IgnoreAction);
    event->accept();
    if (!moved || !place || moved == place || !mayEdit()) return;
    RememberForUndo("Move Bookmark");
    const int error = dkBookmarkMove(GetActiveDKDoc(), moved, place, !below);
    // Refresh deletes every row, so it waits until the tree is done with the drop event that still
    // uses them.
    QMetaObject::invokeMethod(
        this,
        [this, moved, error] {
          pane_.Refresh(moved);
          if (error) showErrorMessage(translated("Unable to move bookmark"));
        },
        Qt::QueuedConnection);
  }
  void keyPressEvent(QKeyEvent* event) override {
    // The key runs the same command as the button, and so gets the same question before anything
    // is deleted.
    if (event->key() == Qt::Key_Delete)
      CommandRouter::get().Run(3425);
    else if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter)
      pane_.goTo(currentItem());
    else
      QTreeWidget::keyPressEvent(event);
  }

 private:
  BookmarksPane& pane_;
};

BookmarksPane::BookmarksPane(CMainFrame& frame)
    : CDockablePane("Bookmarks", translated("Bookmarks"), &frame), frame_(frame), tree_(new Tree(*this)) {
  Command(3424, nullptr, &BookmarksPane::OnNewBookmark, &BookmarksPane::OnUpdateEdit);
  Command(3425, nullptr, &BookmarksPane::OnDeleteBookmarks, &BookmarksPane::OnUpdateDelete);
  auto* inside = new QWidget;
  auto* column = new QVBoxLayout(inside);
  column->setContentsMargins(0, 0, 0, 0);
  column->setSpacing(0);
  auto* bar = new QToolBar;
  bar->setIconSize({18, 18});
  for (const int id : {3424, 3425}) bar->addAction(CommandRouter::get().Action(id));
  column->addWidget(bar);
  column->addWidget(tree_);
  setWidget(inside);
  tree_->setMinimumWidth(200);
  connect(tree_, &QTreeWidget::itemClicked, this, [this](QTreeWidgetItem* row) { goTo(row); });
  connect(tree_, &QTreeWidget::itemChanged, this, [this](QTreeWidgetItem* row) {
    // Refresh sets texts and data on rows already in the tree, which emits this signal too.
    // Without the flag, filling the tree would rename bookmarks and record steps for Undo.
    if (filling_) return;
    if (!mayEdit()) {  // the old title comes back, once the row is done with its change
      QMetaObject::invokeMethod(
          this, [this] { Refresh(nullptr); }, Qt::QueuedConnection);
      return;
    }
    RememberForUndo("Rename Bookmark");

    dkBookmarkSetTitle(GetActiveDKDoc(), itemOf(row), row->text(0).toStdU16String());
  });
}

void BookmarksPane::Refresh(const DKDict* selected) {
  filling_ = true;
  tree_->clear();
  QVector<QTreeWidgetItem*> above;  // the last row of each level
  DKDoc* doc = GetActiveDKDoc();
  for (const DKBookmark& each : doc ? dkDocGetBookmarks(doc) : std::vector<DKBookmark>()) {
    // Cuts the list back to the ancestors of this row. For levels 0, 1, 1, 0 the second and third
    // rows both find the first as the last entry and become its children, while the fourth finds
    // an empty list and stands at the top. This relies on a level being at most one deeper than
    // the row before.
    above.resize(each.level);
    auto* row = above.isEmpty() ? new QTreeWidgetItem(tree_) : new QTreeWidgetItem(above.last());
    row->setText(0, QString::fromStdU16String(each.title).simplified());
    row->setToolTip(0, row->text(0));
    row->setData(0, kItem, QVariant::fromValue(static_cast<void*>(each.item)));
    row->setFlags(Qt::ItemIsEnabled | Qt::ItemIsSelectable | Qt::ItemIsEditable | Qt::ItemIsDragEnabled |
                  Qt::ItemIsDropEnabled);
    row->setExpanded(each.open);
    // The dictionary is compared, not the row, because the old rows are gone by now.
    if (each.item == selected) tree_->setCurrentItem(row);
    above << row;
  }
  filling_ = false;
}

void BookmarksPane::goTo(QTreeWidgetItem* row) {
  if (const DKDict* item = itemOf(row)) frame_.GetSevoView().FollowLink(dkBookmarkGetLink(GetActiveDKDoc(), item));
}

void BookmarksPane::OnUpdateEdit(CCmdUI& ui) {
  ui.Enable(mayEdit());
}

void BookmarksPane::OnUpdateDelete(CCmdUI& ui) {
  // The selection counts only while the pane is visible, so that nobody deletes bookmarks that
  // they can't see.
  ui.Enable(mayEdit() && isVisible() && !tree_->selectedItems().isEmpty());
}

// The bookmark leads to what the window shows now, and its name can be typed at once.
void BookmarksPane::OnNewBookmark() {
  RememberForUndo("New Bookmark");
  DKDict* item = dkBookmarkAdd(GetActiveDKDoc(), itemOf(tree_->currentItem()),
                               translated("New Bookmark").toStdU16String(), placeOf(frame_.GetSevoView()));
  if (!item) return;
  show();
  // Makes the new row the current one, which the call of editItem below depends on.
  Refresh(item);
  tree_->setFocus();
  tree_->editItem(tree_->currentItem());
}

void BookmarksPane::OnDeleteBookmarks() {
  if (!showMessage(translated("Are you sure you want to delete the bookmark(s) from the document?"), true)) return;
  // One step for Undo covers all the selected rows.
  RememberForUndo("Delete Bookmark");
  for (const QTreeWidgetItem* row : tree_->selectedItems()) {
    bool withParent = false;  // it went with one above it
    // Deleting a bookmark takes those under it along, so a row with a selected ancestor must be
    // skipped: its dictionary may be gone already. With a chapter and one of its sections
    // selected, only the chapter is deleted here.
    for (const QTreeWidgetItem* up = row->parent(); up; up = up->parent()) withParent |= up->isSelected();
    if (!withParent) dkBookmarkDelete(GetActiveDKDoc(), itemOf(row));
  }
  Refresh();
}
