/*
 * Shows the document's bookmarks as a tree and lets people follow, rename, move, add, delete and
 * generate them. The document holds the truth: commands change it through edit() or EditSlowly(),
 * its Edited signal leads to refresh(), and that builds the rows anew. Each row carries a pointer
 * to its record, while opened_ and current_ use the record's `ref`, so that they outlast the rows.
 * filling_ is set while code changes rows, and the handlers of the tree's signals then do nothing.
 * Work that would delete a row still in use is queued until the tree is done.
 */
#include "editor/pages/bookmarkspane.h"

#include <QDropEvent>
#include <QKeyEvent>
#include <QMimeData>
#include <QScopedValueRollback>
#include <QScrollBar>
#include <QTextDocument>
#include <QTreeWidget>

#include "commandnames.h"
#include "corvan2/doc/autobookmarks.h"
#include "dkd/font/dkfontnames.h"
#include "dkd/form/dkbookmark.h"
#include "dkd/security/dksecurity.h"
#include "editor/pages/bookmarkfonts.h"
#include "global/vnkprogress.h"
#include "platform/busy.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"
#include "sevo/shell/wishes.h"
#include "sevo/view/view.h"
#include "sevo/view/viewdest.h"
#include "utils/appservices.h"
#include "utils/calmdrag.h"
#include "utils/msgbox.h"
#include "utils/taskdialog.h"

namespace {

constexpr int kItem = Qt::UserRole;

// Null for no row, so callers can pass currentItem() unchecked. The pointer holds as long as the
// document keeps its records; keepRows() or refresh() renews it after they are replaced.
DKDict* itemOf(const QTreeWidgetItem* row) {
  return row ? static_cast<DKDict*>(row->data(0, kItem).value<void*>()) : nullptr;
}

// Line breaks and runs of spaces become single spaces, as a row has one line. keepRows() compares
// titles in this form too.
QString textOf(const DKBookmark& bookmark) {
  return QString::fromStdU16String(bookmark.title).simplified();
}

// The upper left corner of what the window shows, and its zoom.
DKDest placeOf(const CTalvekSevoView& view) {
  return GetDestOfView(view, DKDest::Position);
}

// Text may stay marked on a page that was left long ago.
MarkedText markedInSight(const CTalvekSevoView& view) {
  const MarkedText marked = view.GetMarkedText();
  const auto [first, last] = view.GetVisiblePages();
  // The first page with marked text decides: if text is marked on pages 3 and 4 and just 4 is in
  // sight, it doesn't count.
  const bool seen =
      !marked.places.empty() && marked.places.begin()->first >= first && marked.places.begin()->first <= last;
  return seen ? marked : MarkedText();
}

// Marked text begins at the upper edge of the window then.
DKDest placeOf(const CTalvekSevoView& view, const MarkedText& marked) {
  DKDest place = placeOf(view);
  // Without marked text, the place is simply what the window shows.
  if (marked.places.empty()) return place;
  const auto& [page, quads] = *marked.places.begin();
  const DKPage* record = dkDocGetPage(GetActiveDKDoc(), page);
  // On a rotated page the top of a quad isn't its upper edge on the screen, so the window's own
  // place is kept.
  if (!record || record->rotation != 0 || quads.empty()) return place;
  // Page and top come from the text; the rest, such as the zoom, stays as the window has it.
  place.page = page;
  place.hasTop = true;
  place.top = rectFromQuad(quads.front()).top;
  return place;
}

// Asks without telling the user anything, which suits the update handlers. The document's
// MayEdit() is for the places where people should learn why something is refused.
bool mayEdit() {
  return GetActiveDocument().CheckPermission(DK_PERM_ASSEMBLE);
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
    setEditTriggers(DoubleClicked | EditKeyPressed);
  }

 protected:
  // What is dragged is the selection; the format only says that it comes from a list.
  QMimeData* mimeData(const QList<QTreeWidgetItem*>&) const override {
    auto* data = new QMimeData;
    data->setData(mimeTypes().value(0), {});
    return data;
  }
  // Below all rows is behind the last one of the top level.
  void dropEvent(QDropEvent* event) override {
    const QTreeWidgetItem* row = itemAt(event->position().toPoint());
    DKBookmarkPlace place = DKBookmarkPlace::Behind;
    // A drop on a row puts the bookmarks below it as children, one on its upper edge before it,
    // and anything else behind it.
    if (row && dropIndicatorPosition() == OnItem) place = DKBookmarkPlace::Below;
    if (row && dropIndicatorPosition() == AboveItem) place = DKBookmarkPlace::Before;
    if (!row) row = topLevelItem(topLevelItemCount() - 1);
    // After a drag that ends as a move, Qt's view deletes the dragged rows itself. Here the rows
    // have to stay until refresh() replaces them.
    event->setDropAction(Qt::IgnoreAction);
    event->accept();
    const std::vector<DKDict*> moved = pane_.selected();
    if (moved.empty()) return;
    // Starts at the target itself, so a drop on one of the dragged rows is refused as well.
    for (const QTreeWidgetItem* up = row; up; up = up->parent()) {
      if (up->isSelected()) return;  // nothing can go below itself
    }
    // The rows change when the drag is done with them.
    QMetaObject::invokeMethod(
        this, [this, moved, target = itemOf(row), place] { pane_.move(moved, target, place); }, Qt::QueuedConnection);
  }
  // Return opens whatever the bookmark leads to, also files and web pages; moving with the keys
  // follows just places in the document.
  void keyPressEvent(QKeyEvent* event) override {
    if (state() == EditingState)  // Return only ends the name
      QTreeWidget::keyPressEvent(event);
    else if (event->key() == Qt::Key_Delete)
      remove();
    else if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter)
      pane_.goTo(currentItem());
    else
      moveBy(event);
  }

 private:
  void remove() {
    // Asks for a selection first, so that the key does nothing when there is none. The command
    // then runs as from the menu, with its question.
    if (!selectedItems().isEmpty() && GetActiveDocument().MayEdit(DK_PERM_ASSEMBLE))
      CommandRouter::get().Run(Cmd::DeleteSelectedBookmark);
  }
  // The pages follow, as they do in other panes.
  void moveBy(QKeyEvent* key) {
    const QTreeWidgetItem* before = currentItem();
    QTreeWidget::keyPressEvent(key);
    // Keys that open or close a row but stay on it don't move the page.
    if (currentItem() != before) pane_.goTo(currentItem(), true);
  }

  BookmarksPane& pane_;
};

BookmarksPane::BookmarksPane(CMainFrame& frame)
    : CDockablePane("Bookmarks", translated("Bookmarks"), &frame), frame_(frame), tree_(new Tree(*this)) {
  Command(Cmd::InsertNewBookmark, &BookmarksPane::OnNewBookmark, &BookmarksPane::OnUpdateEdit);
  Command(Cmd::DeleteSelectedBookmark, &BookmarksPane::OnDeleteBookmarks, &BookmarksPane::OnUpdateDelete);
  Command(Cmd::Rename, &BookmarksPane::OnRename, &BookmarksPane::OnUpdateRename);
  Command(Cmd::AddFontFilter, &BookmarksPane::OnFontFilters, &BookmarksPane::OnUpdateEdit);
  Command(Cmd::AutomaticBookmarks, &BookmarksPane::OnAutoBookmarks, &BookmarksPane::OnUpdateEdit);
  SetContent({Cmd::InsertNewBookmark, Cmd::DeleteSelectedBookmark, Cmd::AddFontFilter, Cmd::AutomaticBookmarks,
              Cmd::FindReplace},
             tree_);
  tree_->setMinimumWidth(200);
  SayWhenEmpty(translated("No bookmarks in this document."));
  tree_->setContextMenuPolicy(Qt::CustomContextMenu);
  connect(tree_, &QWidget::customContextMenuRequested, this,
          [this](QPoint place) { frame_.PopupMenu("bookmarks")->popup(tree_->viewport()->mapToGlobal(place)); });
  CTalvekSevoDoc& document = frame.GetActiveDocument();
  connect(&document, &CTalvekSevoDoc::ContentLoaded, this, [this](CTalvekSevoDoc::Load how) {
    // After a save or Undo the rows can often stay. If they can't, refresh() builds them with
    // opened_ and current_ still in force.
    if (how == CTalvekSevoDoc::Load::Again && keepRows()) return;
    if (how != CTalvekSevoDoc::Load::Again) {
      // A `ref` means something in its own document alone; in another one the same number would
      // open or select the wrong row. The chosen fonts end with the document too.
      opened_.clear();
      fonts_.clear();
      current_ = 0;
    }
    refresh();
  });
  connect(&document, &CTalvekSevoDoc::ContentClosed, this, &BookmarksPane::refresh);
  connect(&GetWishes(), &Wishes::ShowBookmark, this, [this](const DKDict* item) {
    show();
    raise();
    // Rows are found by the record's pointer. If none has it, the pane just comes to the front.
    for (QTreeWidgetItemIterator row(tree_); *row; ++row) {
      if (itemOf(*row) != item) continue;
      tree_->setCurrentItem(*row);
      goTo(*row);
    }
  });
  const auto note = [this](bool open) {
    return [this, open](QTreeWidgetItem* row) {
      // When refresh() opens rows as the document says, that isn't the user's choice and must not
      // be noted as one.
      if (const DKDict* item = filling_ ? nullptr : itemOf(row)) opened_[item->ref] = open;
    };
  };
  connect(tree_, &QTreeWidget::itemExpanded, this, note(true));
  connect(tree_, &QTreeWidget::itemCollapsed, this, note(false));
  connect(tree_, &QTreeWidget::currentItemChanged, this, [this](QTreeWidgetItem* row) {
    // Clearing the tree leaves no current row. Without the check, refresh() would lose current_
    // before it could select that row again.
    if (!filling_) current_ = row ? itemOf(row)->ref : 0;
  });
  connect(tree_, &QTreeWidget::itemClicked, this, [this](QTreeWidgetItem* row) { goTo(row); });
  connect(tree_, &QTreeWidget::itemChanged, this, [this](QTreeWidgetItem* row) {
    // Qt reports any change of a row here, also the text and data set by refresh() and keepRows(),
    // which are no renames.
    if (filling_) return;
    // The edit below sends Edited, and without this refresh() would delete the row whose signal is
    // still being handled.
    const QScopedValueRollback<bool> stays(filling_, true);  // while one of its rows changes
    const auto rename = [row] {
      dkBookmarkSetTitle(GetActiveDKDoc(), itemOf(row), row->text(0).toStdU16String());
      return 0;
    };
    const bool may = mayEdit(), named = !row->text(0).trimmed().isEmpty();  // nobody would find it again
    // The row already shows the new name, so nothing is left to do after success. An empty name, a
    // missing permission and a failed edit all go on to restore().
    if (may && named && edit("Rename Bookmark", rename)) return;
    // The old title comes back, once the row is done, and people are told why.
    const auto restore = [this, may] {
      refresh();
      if (!may) CInputWatch::RunBetween([this] { frame_.GetActiveDocument().MayEdit(DK_PERM_ASSEMBLE); });
    };
    // Queued because refresh() deletes this row; by then filling_ is back to false as well.
    QMetaObject::invokeMethod(this, restore, Qt::QueuedConnection);
  });
  connect(&document, &CTalvekSevoDoc::Edited, this, [this](const DocChange& what) {
    // Changes to the list of pages count too, not just those to the bookmarks themselves.
    if (!filling_ && what.Has(DocChange::Bookmarks | DocChange::PageList)) refresh();
  });
}

// The one way to quick changes here: it names the step, asks for the permission and announces that
// bookmarks changed. `change` returns 0 or an error. True means that the change was made.
bool BookmarksPane::edit(const char* name, const std::function<int()>& change, const char* failure) {
  return frame_.GetActiveDocument().Edit(name, DK_PERM_ASSEMBLE, {DocChange::Bookmarks}, change, failure);
}

// `items` must not be empty, and they come in the order of the tree, as selected() gives them.
void BookmarksPane::move(const std::vector<DKDict*>& items, DKDict* target, DKBookmarkPlace place) {
  const auto change = [&] {
    int error = 0;
    for (DKDict* item : items) {
      // After an error the remaining items are left alone and the first error is reported.
      error = error ? error : dkBookmarkMove(GetActiveDKDoc(), item, target, place);
      // Each goes behind the one before it: A and B behind T give T, A, B, where a fixed target
      // would give T, B, A. With Before the target can stay, since A and then B before T already
      // give A, B, T.
      if (place == DKBookmarkPlace::Behind) target = item;  // they keep their order
    }
    return error;
  };
  // Set before the edit, because refresh() runs from its Edited signal and selects this bookmark.
  current_ = items.front()->ref;
  edit("Move Bookmark", change, "Unable to move bookmark");
}

// A save or Undo gives the bookmarks other records, but mostly the same list: then its rows stay. False when they
// can't.
bool BookmarksPane::keepRows() {
  const std::vector<DKBookmark> bookmarks = dkDocGetBookmarks(GetActiveDKDoc());
  std::vector<QTreeWidgetItem*> rows;
  // The iterator visits a parent before its children, the order in which refresh() made the rows
  // from the same list.
  for (QTreeWidgetItemIterator row(tree_); *row; ++row) rows.push_back(*row);
  const auto shows = [](const QTreeWidgetItem* row, const DKBookmark& bookmark) {
    int level = 0;
    for (const QTreeWidgetItem* up = row->parent(); up; up = up->parent()) ++level;
    // A row's level is its number of parents, 0 at the top. Title and level together fix the shape
    // of the tree.
    return level == bookmark.level && row->text(0) == textOf(bookmark);
  };
  // Also false when the lists differ in length, so the loop below can use one index for both.
  if (!std::ranges::equal(rows, bookmarks, shows)) return false;
  // setData() sends itemChanged, which would be taken for a rename.
  const QScopedValueRollback<bool> filling(filling_, true);
  for (std::size_t i = 0; i < rows.size(); ++i)
    rows[i]->setData(0, kItem, QVariant::fromValue(static_cast<void*>(bookmarks[i].item)));
  return true;
}

// What is selected, open and in sight stays so.
void BookmarksPane::refresh() {
  // Read before clear(), which takes the tree back to the top.
  const int scrolled = tree_->verticalScrollBar()->value();
  filling_ = true;
  tree_->clear();
  QVector<QTreeWidgetItem*> above;  // the last row of each level
  DKDoc* doc = GetActiveDKDoc();
  for (const DKBookmark& each : doc ? dkDocGetBookmarks(doc) : std::vector<DKBookmark>()) {
    // Cuts off the levels that have ended. With levels 0, 1, 2, 1, the fourth row finds three
    // entries, keeps one and becomes a child of the first row. This needs levels that grow by at
    // most one from row to row.
    above.resize(each.level);
    auto* row = above.isEmpty() ? new QTreeWidgetItem(tree_) : new QTreeWidgetItem(above.last());
    row->setText(0, textOf(each));
    // Tooltips take text that looks like HTML for markup; converted, a title with tags shows as it
    // was typed.
    row->setToolTip(0, Qt::convertFromPlainText(row->text(0)));
    row->setData(0, kItem, QVariant::fromValue(static_cast<void*>(each.item)));
    row->setFlags(Qt::ItemIsEnabled | Qt::ItemIsSelectable | Qt::ItemIsEditable | Qt::ItemIsDragEnabled |
                  Qt::ItemIsDropEnabled);
    const auto known = opened_.find(each.item->ref);
    // What the user opened or closed goes before what the document says.
    row->setExpanded(known == opened_.end() ? each.open : known->second);
    // 0 stands for no current bookmark.
    if (current_ && each.item->ref == current_) tree_->setCurrentItem(row);
    above << row;
  }
  // The view puts its layout off, and until then the scroll bar has no room for the old value and
  // would cut it down. Scrolling comes last, as selecting a row can scroll too.
  tree_->doItemsLayout();
  tree_->verticalScrollBar()->setValue(scrolled);
  filling_ = false;
}

// Those below another selected one go with it.
std::vector<DKDict*> BookmarksPane::selected() const {
  std::vector<DKDict*> items;
  for (QTreeWidgetItemIterator row(tree_, QTreeWidgetItemIterator::Selected); *row; ++row) {
    bool withParent = false;
    for (const QTreeWidgetItem* up = (*row)->parent(); up; up = up->parent()) withParent |= up->isSelected();
    if (!withParent) items.push_back(itemOf(*row));
  }
  return items;
}

// Who only passes a bookmark on the way to another one doesn't open files and web pages.
void BookmarksPane::goTo(QTreeWidgetItem* row, bool passing) {
  const DKDict* item = itemOf(row);
  if (!item) return;
  const DKLink link = dkBookmarkGetLink(GetActiveDKDoc(), item);
  // The empty text takes away the message of a bookmark visited before.
  SetStatusText(link.kind == DKLink::None ? translated("This bookmark leads nowhere.") : QString());
  if (!passing || link.kind == DKLink::Place) frame_.GetSevoView().FollowLink(link);
}

void BookmarksPane::OnUpdateEdit(CCmdUI& ui) {
  ui.Enable(mayEdit());
}

void BookmarksPane::OnUpdateRename(CCmdUI& ui) {
  ui.Enable(tree_->currentItem() && mayEdit());
}

void BookmarksPane::OnRename() {
  // This just opens the editor; the new name arrives through itemChanged, where it is checked and
  // written.
  tree_->editItem(tree_->currentItem());
}

void BookmarksPane::OnUpdateDelete(CCmdUI& ui) {
  // A selection in a hidden pane can't be seen, so nothing there may be deleted.
  ui.Enable(mayEdit() && isVisible() && !tree_->selectedItems().isEmpty());
}

// The bookmark leads to marked text that is in sight and is called so; else it leads to what the window shows now. Its
// name can be typed at once.
void BookmarksPane::OnNewBookmark() {
  constexpr int kLongest = 100;
  // Taken before the edit, for both the name and the place.
  const MarkedText marked = markedInSight(frame_.GetSevoView());
  const QString text = marked.text.simplified().left(kLongest),
                name = text.isEmpty() ? translated("New Bookmark") : text;
  // Filled inside the change. If the edit is refused, it stays null and the rest is skipped.
  DKDict* item = nullptr;
  edit("New Bookmark", [&] {
    item = dkBookmarkAdd(GetActiveDKDoc(), itemOf(tree_->currentItem()), name.toStdU16String(),
                         placeOf(frame_.GetSevoView(), marked));
    // Has to happen inside the change: refresh() follows from the edit and makes the new row
    // current, and the lines after it open currentItem() for its name.
    if (item) current_ = item->ref;
    return 0;
  });
  if (!item) return;
  // The command may come while the pane is hidden, and a name can be typed only where the row is
  // seen.
  show();
  tree_->setFocus();
  tree_->scrollToItem(tree_->currentItem());
  tree_->editItem(tree_->currentItem());
}

void BookmarksPane::OnDeleteBookmarks() {
  constexpr int kDelete = 1, kCancel = 40146;
  if (runTaskDialog(this, "bookmarkDeleteTaskDlg",
                    translated("Are you sure you want to delete the bookmark(s) from the document?"), {},
                    {{kDelete, translated("&Delete"), {}}, {kCancel, translated("Cancel"), {}, true}}) == kCancel)
    return;
  edit("Delete Bookmark", [this] {
    // selected() is called once, before the first deletion, and the tree is rebuilt after the
    // edit, so the list stays the same throughout.
    for (DKDict* item : selected()) dkBookmarkDelete(GetActiveDKDoc(), item);
    return 0;
  });
}

void BookmarksPane::OnAutoBookmarks() {
  DKDoc* doc = GetActiveDKDoc();
  // The question depends on whether there are bookmarks to lose. The last argument makes the
  // message one that can be declined.
  if (!showMessage(dkDocGetBookmarks(doc).empty()
                       ? translated("Automatically create bookmarks for the document \nfrom this page onwards?")
                       : translated("Existing bookmarks will be replaced during this operation.\nAre you sure you want "
                                    "to insert automatic bookmarks?"),
                   true))
    return;
  std::vector<std::string> fonts;
  // The keys that the font dialog compares by. An empty list sets no limit.
  for (const QString& font : fonts_) fonts.push_back(dkFontFaceKey(font.toStdString()));
  int count = 0;
  bool stopped = false;
  const auto create = [&](VNKProgress* progress) {
    const int error =
        vnkDocCreateBookmarks(GetActiveDKDoc(), frame_.GetSevoView().GetCurrentPage(), fonts, progress, count);
    // `progress` exists only during the call, so the answer is kept for the check below.
    stopped = progress->cancelled();
    return error;
  };
  const bool done = frame_.GetActiveDocument().EditSlowly(
      "Automatic Bookmarks", DK_PERM_ASSEMBLE, {DocChange::Bookmarks}, create, "Unable to insert automatic bookmarks");
  // After a cancel, a count of 0 says nothing about the headings, so the message below would
  // mislead.
  if (!done || stopped) return;
  show();
  if (count == 0) showMessage(translated("No headings were found from this page on."));
}

void BookmarksPane::OnFontFilters() {
  QString current;
  // The signal passes `current` by reference for whoever is connected to fill in. Without an
  // answer it stays empty, and the dialog shows <None>.
  Q_EMIT GetWishes().AskTextFont(current);
  BookmarkFontsDialog dialog(fonts_, current, &frame_);
  // Kept for the next automatic bookmarks until another document is loaded; bookmarks already
  // there don't change.
  if (dialog.DoModal() == QDialog::Accepted) fonts_ = dialog.fonts;
}
