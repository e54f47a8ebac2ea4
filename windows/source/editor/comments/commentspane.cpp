/*
 * Shows the comments of the document in a tree, grouped by page, by kind and by author, and keeps
 * it in step with edits and with the selection. The tree is built by fill once the pane is
 * visible; after that, an edit on one page goes through refreshPage and a wider one through
 * refresh. `rows_` leads from an annotation to its rows, one in each grouping that has it. While
 * `filling_` is set, the signals of the tree are not taken for acts of the user. Words under marks
 * are added later, page by page, by a timer.
 */
#include "editor/comments/commentspane.h"

#include <QHeaderView>
#include <QLineEdit>
#include <QMenu>
#include <QScrollBar>
#include <QShortcut>
#include <QStyledItemDelegate>
#include <QTimer>
#include <QTreeWidget>
#include <algorithm>

#include "commandnames.h"
#include "corvan2/page/vnkpagetext.h"
#include "dkd/form/dkannot.h"
#include "dkd/form/dkannotdraw.h"
#include "dkd/form/dkstamp.h"
#include "dkd/object/dknames.h"
#include "dkd/security/dksecurity.h"
#include "editor/comments/commentdialogs.h"
#include "global/ichar.h"
#include "platform/busy.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"
#include "sevo/shell/wishes.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/msgbox.h"
#include "utils/pagenumber.h"
#include "utils/qttext.h"

namespace {

// What a row carries: the address of the annotation, its page, its full text and the words under
// its mark. The full text is kept apart because the shown one may have the kind before it.
constexpr int kAnnot = Qt::UserRole, kPage = Qt::UserRole + 1, kContents = Qt::UserRole + 2, kMarked = Qt::UserRole + 3;
// In the order of Grouping. The top rows are found by the same number as their place in the tree,
// so these orders must agree.
constexpr const char* kTitles[] = {"Pages", "Types", "Authors"};

// Gives an empty comment for null and for rows of groups, which carry no annotation. Callers use
// this to tell groups from comments.
Comment commentOf(const QTreeWidgetItem* row) {
  auto* annot = row ? static_cast<DKDict*>(row->data(0, kAnnot).value<void*>()) : nullptr;
  return annot ? Comment{row->data(0, kPage).toInt(), annot} : Comment();
}

QIcon colourIcon(const DKDict* annot) {
  QPixmap picture(12, 12);
  picture.fill(Qt::transparent);
  // Without a colour the square stays transparent, so that the texts still line up.
  if (const auto colour = dkAnnotGetColour(annot)) picture.fill(QColor::fromRgbF(colour->r, colour->g, colour->b));
  return picture;
}

// Highlights and the like without a text of their own look all the same.
bool needsWords(const DKDict* annot) {
  return toQt(dkAnnotGetContents(annot)).trimmed().isEmpty() && !dkAnnotGetMarkedQuads(annot).empty();
}

// What a mark stands on.
QString wordsUnder(const DKPageText& text, const DKDict* annot) {
  constexpr int kMost = 60;
  std::vector<Rect> marked;
  for (const Quad& quad : dkAnnotGetMarkedQuads(annot)) marked.push_back(rectFromQuad(quad));
  QString words;
  for (std::size_t i = 0; i < text.text.size(); ++i) {
    // The centre of a character decides, so those of a neighbouring line that merely touch the
    // mark stay out.
    const auto isHere = [place = rectCentre(text.boxes[i])](const Rect& box) { return rectHasPoint(box, place); };
    const bool white = QChar(text.text[i]).isSpace();  // it may have no place
    if (white || std::ranges::none_of(marked, isHere)) {
      // White space and gaps between marked places shrink to one space: "one" and "two" marked
      // apart give "one two".
      if (!words.isEmpty() && !words.endsWith(u' ')) words += u' ';
    } else {
      // Tested only when another character follows, so words of exactly 60 characters are shown
      // without an ellipsis.
      if (words.size() >= kMost) return words + u'…';
      words += QChar(text.text[i]);
    }
  }
  return words.trimmed();
}

// Stamps are told by their names, and answers and below their authors all comments by their kinds.
void showComment(QTreeWidgetItem& row, bool withKind) {
  // Writing to a row that is already in the tree sends itemChanged, so callers set `filling_`
  // before they come here with one.
  const DKDict* annot = commentOf(&row).annot;
  withKind |= dkAnnotIsAnswer(annot);
  const QString contents = toQt(dkAnnotGetContents(annot));
  const QString kind = GetCommentKind(annot);
  const QString text = contents.trimmed().isEmpty() ? row.data(0, kMarked).toString() : contents;
  // No text leaves the kind alone. A text of its own stands by itself unless the kind is wanted,
  // as in "Note: Hello". Words from under a mark differ from `contents`, so they get the kind
  // before them in every grouping.
  QString shown = text.isEmpty() ? kind : withKind || text != contents ? kind + QStringLiteral(": ") + text : contents;
  if (const DKName stamp = dkDictGetName(annot, DKN.Name); stamp && dkDictGetName(annot, DKN.Subtype) == DKN.Stamp) {
    const DKStandardStamp* known = dkStampFind(stamp->view());
    shown = known ? translated(known->caption) : toQt(utf8toistr(stamp->view()));
    if (!text.isEmpty()) shown += QStringLiteral(": ") + text;
  }
  if (row.text(0) != shown) row.setText(0, shown);
  // Compares with the old contents, so this has to come before the new ones are stored.
  if (row.data(0, kContents).toString() != contents)
    row.setToolTip(0, Qt::convertFromPlainText(contents, Qt::WhiteSpaceNormal));
  row.setData(0, kContents, contents);
  row.setIcon(0, colourIcon(annot));
}

// Rows have one line. What is typed into them is the text of the comment, without what stands before it.
class CommentRow : public QStyledItemDelegate {
 public:
  using QStyledItemDelegate::QStyledItemDelegate;
  QString displayText(const QVariant& value, const QLocale&) const override { return value.toString().simplified(); }
  // As high as its text needs in the width of the pane, so that it is read there; long ones end after some lines.
  QSize sizeHint(const QStyleOptionViewItem& option, const QModelIndex& index) const override {
    constexpr int kMostLines = 8, kMargins = 10;
    QSize size = QStyledItemDelegate::sizeHint(option, index);
    // The cast needs the delegate to be made with the tree as its parent, as CommentsPane does.
    const auto* tree = static_cast<const QTreeWidget*>(parent());
    int room = tree->viewport()->width() - tree->indentation() - option.decorationSize.width() - kMargins;
    // Each level above takes its indentation. In a width of 300 with steps of 20, an icon of 16
    // and margins of 10, a comment under its group and top has 254 - 40 = 214 left.
    for (QModelIndex above = index.parent(); above.isValid(); above = above.parent()) room -= tree->indentation();
    const QFontMetrics metrics(tree->font());
    const QString text = displayText(index.data(), {});
    const int height = metrics.boundingRect(0, 0, std::max(room, 1), 0, Qt::TextWordWrap, text).height();
    const int line = metrics.lineSpacing();
    // The base size has one line already. With lines of 15, a text of three adds 30, and one of
    // twenty adds 8 * 15 - 15 = 105.
    size.rheight() += std::max(std::min(height, kMostLines * line) - line, 0);
    return size;
  }
  void setEditorData(QWidget* editor, const QModelIndex& index) const override {
    static_cast<QLineEdit*>(editor)->setText(index.data(kContents).toString());
  }
  void setModelData(QWidget* editor, QAbstractItemModel* model, const QModelIndex& index) const override {
    const QString text = static_cast<QLineEdit*>(editor)->text();
    // An editor closed without a change must not cause an edit. Otherwise setData sends
    // itemChanged, which leads to changeText.
    if (text != index.data(kContents).toString()) model->setData(index, text, kContents);
  }
};

}  // namespace

CommentsPane::CommentsPane(CMainFrame& frame, CAnnotMaster& master)
    : CDockablePane("Comments", translated("Comments"), &frame),
      frame_(frame),
      master_(master),
      tree_(new QTreeWidget),
      reader_(new QTimer(this)) {
  Command(Cmd::DeleteComment, &CommentsPane::OnDelete, &CommentsPane::OnUpdateDelete);
  SetContent({Cmd::DeleteComment, Cmd::FindInComments}, tree_);
  tree_->setMinimumWidth(200);
  SayWhenEmpty(translated("No comments in this document."));
  tree_->setHeaderHidden(true);
  tree_->setWordWrap(true);
  // The height of a row depends on the width of the pane, so a new width needs a new layout. It is
  // queued to run after the resizing and not within it.
  connect(
      tree_->header(), &QHeaderView::sectionResized, tree_, [this] { tree_->doItemsLayout(); }, Qt::QueuedConnection);
  tree_->setFrameShape(QFrame::NoFrame);
  tree_->setItemDelegate(new CommentRow(tree_));
  tree_->setEditTriggers(QAbstractItemView::EditKeyPressed);  // which is enough for a few words
  tree_->setContextMenuPolicy(Qt::CustomContextMenu);
  connect(tree_, &QWidget::customContextMenuRequested, this, [this](QPoint place) {
    if (commentOf(tree_->itemAt(place))) frame_.PopupMenu("comment")->popup(tree_->viewport()->mapToGlobal(place));
  });
  for (const int key : {Qt::Key_Delete, Qt::Key_Backspace}) {
    auto* remove = new QShortcut(key, tree_);
    // Acts only while the tree itself has the focus, so that both keys still edit text in the
    // editor of a row.
    remove->setContext(Qt::WidgetShortcut);
    connect(remove, &QShortcut::activated, this, [] { CommandRouter::get().Run(Cmd::DeleteComment); });
  }
  connect(tree_, &QTreeWidget::currentItemChanged, this, [this](const QTreeWidgetItem* row) {
    // Without this test, a row chosen by select would move the view through goTo.
    if (!filling_) goTo(row);
  });
  connect(tree_, &QTreeWidget::itemDoubleClicked, this, [this](const QTreeWidgetItem* row) { openText(row); });
  connect(tree_, &QTreeWidget::itemChanged, this, [this](const QTreeWidgetItem* row) {
    if (!filling_) changeText(row);
  });
  connect(this, &QDockWidget::visibilityChanged, this, [this](bool visible) {
    if (visible && !filled_) fill();
  });
  CTalvekSevoDoc& document = frame.GetActiveDocument();
  // Loading the same document again keeps the user's place in the list; any other load starts
  // afresh.
  connect(&document, &CTalvekSevoDoc::ContentLoaded, this,
          [this](CTalvekSevoDoc::Load how) { refresh(how == CTalvekSevoDoc::Load::Again); });
  connect(&document, &CTalvekSevoDoc::ContentClosed, this, [this] { refresh(false); });
  connect(&document, &CTalvekSevoDoc::Edited, this, [this](const DocChange& what) {
    if (!what.Has(DocChange::Annots | DocChange::PageList)) return;
    // A changed page list can shift the page numbers that rows carry, so it needs the whole tree
    // built again even if it names one page.
    const bool onePage = what.first >= 0 && what.first == what.last && !what.Has(DocChange::PageList);
    filled_&& onePage ? refreshPage(what.first) : refresh(true);
  });
  // No interval is set, so it fires once the event loop is free. readMarked starts it again while
  // pages are left.
  reader_->setSingleShot(true);
  connect(reader_, &QTimer::timeout, this, &CommentsPane::readMarked);
  connect(&master, &CAnnotMaster::Selected, this, &CommentsPane::select);
  connect(&GetWishes(), &Wishes::ShowComment, this, [this](const DKDict* annot) {
    show();
    raise();
    // The rows are needed for the search below, even if showing the pane has not filled it.
    if (!filled_) fill();
    // The first row is that of the page grouping, as fill and addEntry both begin there. Making it
    // current leads on to goTo.
    if (const auto rows = rows_.find(annot); rows != rows_.end()) tree_->setCurrentItem(rows->second.front());
  });
}

// ---- The list

QString CommentsPane::groupOf(Grouping grouping, const Entry& entry) {
  // An author may be empty. Callers then leave the comment out of that grouping.
  return grouping == Pages   ? translated("Page %1").arg(GetPageName(GetActiveDKDoc(), entry.comment.page))
         : grouping == Kinds ? entry.kind
                             : entry.author;
}

std::vector<CommentsPane::Entry> CommentsPane::entriesOn(int number) {
  std::vector<Entry> entries;
  const DKPage* page = dkDocGetPage(GetActiveDKDoc(), number);
  for (int i = 0; page && i < dkPageGetAnnotCount(page); ++i) {
    DKDict* annot = dkPageGetAnnot(page, i);
    if (!dkAnnotIsComment(annot)) continue;
    // Names that differ only in their spacing fall into one group.
    entries.push_back({{number, annot}, GetCommentKind(annot), toQt(dkAnnotGetTitle(annot)).simplified()});
  }
  return entries;
}

void CommentsPane::refresh(bool same) {
  if (!same) {
    opened_.clear();
    current_.clear();
    scrolled_ = 0;
  } else if (filled_) {
    // Reads the tree, so it has to run before that is cleared. A tree not filled has no place to
    // note, and what was noted earlier stays.
    notePlace();
  }
  // Clearing can change the current row, which must not move the view. `rows_` points to the
  // deleted rows and is emptied with them.
  filling_ = true;
  tree_->clear();
  rows_.clear();
  unread_.clear();
  filling_ = filled_ = false;
  // A hidden pane stays empty until it becomes visible.
  if (isVisible()) fill();
}

void CommentsPane::fill() {
  const DKDoc* doc = GetActiveDKDoc();
  std::vector<Entry> entries;
  for (int number = 0; doc && number < dkDocGetPageCount(doc); ++number) {
    std::vector<Entry> more = entriesOn(number);
    std::move(more.begin(), more.end(), std::back_inserter(entries));
  }
  filling_ = true;
  for (const Grouping grouping : {Pages, Kinds, Authors}) {
    // Comments of one group stand one after the other.
    if (grouping != Pages) {
      // Stable, so that comments of one kind keep the order of their pages.
      std::ranges::stable_sort(entries, {}, [grouping](const Entry& each) { return groupOf(grouping, each); });
    }
    QTreeWidgetItem* group = nullptr;
    for (const Entry& each : entries) {
      const QString name = groupOf(grouping, each);
      if (name.isEmpty()) continue;
      if (!group || group->text(0) != name) {
        QTreeWidgetItem* top = tree_->topLevelItem(grouping);
        // A top row is made only with its first group, so without any author there is no
        // "Authors".
        if (!top) top = new QTreeWidgetItem(tree_, {translated(kTitles[grouping])});
        group = new QTreeWidgetItem(top, {name});
      }
      addRow(group, group->childCount(), grouping, each);
    }
  }
  // Runs while `filling_` is still set, so that going back to the old row does not move the view.
  // The call of select below needs it cleared, as it does nothing otherwise.
  returnToPlace();
  filling_ = false;
  filled_ = true;
  select(master_.GetSelected());
}

// The key for `opened_`. With the top row in it, a kind and an author of the same name stay apart,
// as in "Types/Note" and "Authors/Note".
static QString groupName(const QTreeWidgetItem* group) {
  return (group->parent() ? group->parent()->text(0) + u'/' : QString()) + group->text(0);
}

void CommentsPane::notePlace() {
  for (QTreeWidgetItemIterator row(tree_, QTreeWidgetItemIterator::HasChildren); *row; ++row)
    opened_[groupName(*row)] = (*row)->isExpanded();
  current_.clear();
  // Climbs from the current row and puts each index in front, so {0, 2, 1} is the second comment
  // in the third group of the first top row. Indexes outlast the rows, which are about to be
  // deleted.
  for (QTreeWidgetItem *row = tree_->currentItem(), *above; row; row = above) {
    above = row->parent();
    current_.insert(current_.begin(), above ? above->indexOfChild(row) : tree_->indexOfTopLevelItem(row));
  }
  scrolled_ = tree_->verticalScrollBar()->value();
}

// At first the comments of the pages are seen. Where one was deleted, the next one is selected.
void CommentsPane::returnToPlace() {
  for (QTreeWidgetItemIterator row(tree_, QTreeWidgetItemIterator::HasChildren); *row; ++row) {
    const QTreeWidgetItem* top = (*row)->parent() ? (*row)->parent() : *row;
    const auto known = opened_.find(groupName(*row));
    (*row)->setExpanded(known == opened_.end() ? top == tree_->topLevelItem(0) : known->second);
  }
  QTreeWidgetItem* row = current_.empty() ? nullptr : tree_->invisibleRootItem();
  // Each index is held to the last child: after the last of three is deleted, 2 becomes 1. A level
  // without children gives child(-1), which is null and ends the search.
  for (const int number : current_) row = row ? row->child(std::min(number, row->childCount() - 1)) : nullptr;
  if (row) tree_->setCurrentItem(row);
  // The scroll bar has its full range only after the layout; before that it could cut the value
  // short.
  tree_->doItemsLayout();
  tree_->verticalScrollBar()->setValue(scrolled_);
}

void CommentsPane::addRow(QTreeWidgetItem* group, int at, Grouping grouping, const Entry& entry) {
  auto* row = new QTreeWidgetItem;
  row->setData(0, kAnnot, QVariant::fromValue(static_cast<void*>(entry.comment.annot)));
  row->setData(0, kPage, entry.comment.page);
  row->setFlags(row->flags() | Qt::ItemIsEditable);
  showComment(*row, grouping == Authors);
  // Goes into the tree only when complete, so that setting its data above sends no itemChanged.
  group->insertChild(at, row);
  rows_[entry.comment.annot].push_back(row);
  if (!needsWords(entry.comment.annot)) return;
  // A set, so a page is read once however many marks and rows ask for it.
  unread_.insert(entry.comment.page);
  reader_->start();
}

// Page by page, for nobody should have to wait for a long document.
void CommentsPane::readMarked() {
  if (unread_.empty()) return;
  const int number = *unread_.begin();
  unread_.erase(unread_.begin());
  DKPage* page = dkDocGetPage(GetActiveDKDoc(), number);
  const DKPageText text = page ? vnkPageGetText(page) : DKPageText();
  filling_ = true;
  // Asks the page again instead of going by the rows, because comments may have been deleted or
  // given a text since the timer was started.
  for (const Entry& each : entriesOn(number)) {
    const auto known = rows_.find(each.comment.annot);
    if (known == rows_.end() || !needsWords(each.comment.annot)) continue;
    const QString words = wordsUnder(text, each.comment.annot);
    for (QTreeWidgetItem* row : known->second) {
      row->setData(0, kMarked, words);
      // The parent of the group is the top row, whose index is the grouping.
      showComment(*row, tree_->indexOfTopLevelItem(row->parent()->parent()) == Authors);
    }
  }
  filling_ = false;
  // Going through the timer again lets the event loop run between two pages.
  if (!unread_.empty()) reader_->start();
}

// ---- One page of it

void CommentsPane::refreshPage(int page) {
  // Changes only the rows of this page, so the rest of the tree keeps its open groups and its
  // current row.
  const std::vector<Entry> entries = entriesOn(page);
  std::vector<const DKDict*> gone;
  const QTreeWidgetItem* pages = tree_->topLevelItem(Pages);
  for (int i = 0; pages && i < pages->childCount(); ++i) {
    const QTreeWidgetItem* group = pages->child(i);
    // The group is known by the page of its first comment, not by its name.
    if (commentOf(group->child(0)).page != page) continue;
    for (int row = 0; row < group->childCount(); ++row) gone.push_back(commentOf(group->child(row)).annot);
  }
  filling_ = true;
  // What is left is no longer on the page. These annotations may not exist any more, so their
  // pointers serve only as keys and are not followed.
  for (const Entry& each : entries) std::erase(gone, each.comment.annot);
  for (const DKDict* annot : gone) removeRows(annot);
  for (const Entry& each : entries) {
    const auto known = rows_.find(each.comment.annot);
    // False when a new kind or author means that the row belongs to another group.
    const auto standsRight = [&](const QTreeWidgetItem* row) {
      const auto grouping = static_cast<Grouping>(tree_->indexOfTopLevelItem(row->parent()->parent()));
      return row->parent()->text(0) == groupOf(grouping, each);
    };
    // One row by page and one by kind, and a third only if there is an author. Another number
    // means that the author was added or taken away.
    const std::size_t wanted = each.author.isEmpty() ? 2 : 3;
    if (known != rows_.end() && known->second.size() == wanted && std::ranges::all_of(known->second, standsRight)) {
      for (QTreeWidgetItem* row : known->second)
        showComment(*row, tree_->indexOfTopLevelItem(row->parent()->parent()) == Authors);
    } else {
      // Does nothing for a comment without rows, so new ones and those that change their group
      // take the same way.
      removeRows(each.comment.annot);
      addEntry(each);
    }
  }
  filling_ = false;
}

void CommentsPane::addEntry(const Entry& entry) {
  for (const Grouping grouping : {Pages, Kinds, Authors}) {
    if (groupOf(grouping, entry).isEmpty()) continue;
    QTreeWidgetItem* group = groupFor(grouping, entry);
    // Steps back over comments of later pages only, so a new one follows those of its own page:
    // among pages 1, 2 and 5, one of page 2 gets index 2.
    int at = group->childCount();
    while (at > 0 && commentOf(group->child(at - 1)).page > entry.comment.page) --at;
    addRow(group, at, grouping, entry);
  }
}

QTreeWidgetItem* CommentsPane::groupFor(Grouping grouping, const Entry& entry) {
  QTreeWidgetItem* top = tree_->topLevelItem(grouping);
  if (!top) {
    top = new QTreeWidgetItem(tree_, {translated(kTitles[grouping])});
    top->setExpanded(grouping == Pages);
  }
  const QString name = groupOf(grouping, entry);
  int at = 0;
  for (; at < top->childCount(); ++at) {
    QTreeWidgetItem* group = top->child(at);
    if (group->text(0) == name) return group;
    // Page groups go by number, since by name "Page 10" would come before "Page 2". The others go
    // by name.
    if (grouping == Pages ? commentOf(group->child(0)).page > entry.comment.page : group->text(0) > name) break;
  }
  auto* group = new QTreeWidgetItem({name});
  top->insertChild(at, group);
  // Has to follow the insertion, as an item outside a tree can't be expanded.
  group->setExpanded(top->isExpanded());
  return group;
}

void CommentsPane::removeRows(const DKDict* annot) {
  const auto known = rows_.find(annot);
  if (known == rows_.end()) return;
  // The rows of one comment stand under different top rows, so deleting one along with its groups
  // can't delete another of them.
  for (const QTreeWidgetItem* row : known->second) {
    // Groups go with their last rows.
    while (row->parent() && row->parent()->childCount() == 1) row = row->parent();
    delete row;
  }
  rows_.erase(known);
}

// ---- The list and the pages

void CommentsPane::goTo(const QTreeWidgetItem* row) {
  const Comment comment = commentOf(row);
  if (!comment) return;
  CTalvekSevoView& view = frame_.GetSevoView();
  if (view.GetToolMode() != CTalvekSevoView::HandTool) view.SetToolMode(CTalvekSevoView::HandTool);
  if (comment.page != view.GetCurrentPage()) frame_.GoToPage(comment.page);
  view.EnsureRectVisible(comment.page, master_.GetBox(comment));
  // When the master reports this selection, select finds the row current already and stops.
  master_.Select(comment);
}

// In the grouping where the user is.
void CommentsPane::select(const Comment& comment) {
  const auto known = rows_.find(comment.annot);
  // An empty selection has no annotation and thus no rows, so the current row stays as it is.
  if (!filled_ || filling_ || known == rows_.end()) return;
  const auto topOf = [](const QTreeWidgetItem* row) {
    while (row && row->parent()) row = row->parent();
    return row;
  };
  // Used when no row is current or when the comment is not in the current grouping.
  QTreeWidgetItem* best = known->second.front();
  for (QTreeWidgetItem* row : known->second) {
    if (topOf(row) == topOf(tree_->currentItem())) best = row;
  }
  if (best == tree_->currentItem()) return;
  // Keeps the new current row from calling goTo, for the selection did not come from the list.
  filling_ = true;
  tree_->setCurrentItem(best);
  filling_ = false;
}

bool CommentsPane::setText(const Comment& comment, const istr& text) {
  return master_.Edit("Edit Comment", comment,
                      [&](DKPage* page) { return dkAnnotItemSetContents(page, comment.annot, text); });
}

void CommentsPane::openText(const QTreeWidgetItem* row) {
  const Comment comment = commentOf(row);
  if (!comment || !frame_.GetActiveDocument().MayEdit(DK_PERM_ANNOTATE)) return;
  CommentTextDialog dialog(comment.annot, &frame_);
  if (dialog.DoModal() != QDialog::Accepted) return;
  const istr text = dialog.Get();
  // Unchanged text makes no edit. If storing fails, the properties are not opened either.
  if (text != dkAnnotGetContents(comment.annot) && !setText(comment, text)) return;
  if (dialog.wantsProperties) master_.ShowProperties(comment);
}

void CommentsPane::changeText(const QTreeWidgetItem* row) {
  const Comment comment = commentOf(row);
  if (!comment) return;
  // The row already holds the typed text, put there by CommentRow::setModelData, while the
  // document still has the old one. A failure must therefore go on to the end, where the row is
  // read from the document again.
  if (master_.MayChange()) {
    if (setText(comment, row->data(0, kContents).toString().toStdU16String())) return;
  } else {  // the reason is told when the row is done with its change
    const auto tellWhy = [this] {
      CInputWatch::RunBetween([this] { frame_.GetActiveDocument().MayEdit(DK_PERM_ANNOTATE); });
    };
    QMetaObject::invokeMethod(this, tellWhy, Qt::QueuedConnection);
  }
  refreshPage(comment.page);  // which shows the old text again
}

void CommentsPane::OnUpdateDelete(CCmdUI& ui) {
  // OnDelete works on the current row without a test, so the command is off when there is none.
  ui.Enable(master_.MayChange() && isVisible() && tree_->currentItem());
}

// One comment, or all of a group. The next one is selected then.
void CommentsPane::OnDelete() {
  const QTreeWidgetItem* row = tree_->currentItem();
  if (row->childCount() > 0 && !showMessage(translated("Delete all the comments in this group?"), true)) return;
  std::vector<Comment> comments;
  // Takes itself as an argument to recurse, so a top row yields the comments of all its groups.
  // They are collected before anything is deleted, as deleting changes the tree.
  const auto collect = [&](const auto& self, const QTreeWidgetItem* item) -> void {
    if (const Comment comment = commentOf(item)) comments.push_back(comment);
    for (int i = 0; i < item->childCount(); ++i) self(self, item->child(i));
  };
  collect(collect, row);
  // `row` may be gone by now, so the current row is asked for again. It was chosen while
  // `filling_` was set, so the view still has to be taken there.
  if (master_.Delete(comments)) goTo(tree_->currentItem());
}
