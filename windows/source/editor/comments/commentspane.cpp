#include "editor/comments/commentspane.h"

#include <QPainter>
#include <QScrollBar>
#include <QShortcut>
#include <QStyledItemDelegate>
#include <QTreeWidget>
#include <algorithm>

#include "dkd/form/dkannot.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/object/dknames.h"
#include "dkd/security/dksecurity.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/msgbox.h"

namespace {

constexpr int kAnnot = Qt::UserRole, kPage = Qt::UserRole + 1, kNamed = Qt::UserRole + 2;
constexpr int kDelete = 40015, kFind = 40011;

DKDict* annotOf(const QTreeWidgetItem* row) {
  return row ? static_cast<DKDict*>(row->data(0, kAnnot).value<void*>()) : nullptr;
}

// Links and form fields are no comments, a popup belongs to its note, and a watermark to the page.
bool isComment(const DKDict* annot) {
  const DKName subtype = annot ? dkDictGetName(annot, DKN.Subtype) : nullptr;
  return subtype && subtype != DKN.Popup && subtype != DKN.Link && subtype != DKN.Widget &&
         subtype->view() != "Watermark";
}

// What is drawn on the page as well would not change with the text of the comment.
bool hasOwnText(const DKDict* annot) {
  return annot && dkDictGetName(annot, DKN.Subtype) != DKN.FreeText;
}

QIcon colourIcon(const DKDict* annot) {
  QPixmap picture(12, 12);
  picture.fill(Qt::transparent);
  if (const auto colour = dkAnnotGetColour(annot)) picture.fill(QColor::fromRgbF(colour->r, colour->g, colour->b));
  return picture;
}

QString toQt(const istr& text) {
  return QString::fromStdU16String(text);
}

// The row holds the whole text, so that an edit keeps its lines.
void showText(QTreeWidgetItem& row) {
  const DKDict* annot = annotOf(&row);
  const QString contents = toQt(dkAnnotGetContents(annot));
  const bool named = row.data(0, kNamed).toBool();
  const QString text = named ? toQt(dkAnnotGetDisplayText(annot, DKAnnotPrefix::SubtypeOrStamp)) : contents;
  row.setText(0, text.trimmed().isEmpty() ? toQt(utf8toistr(dkDictGetName(annot, DKN.Subtype)->view())) : text);
  row.setToolTip(0, Qt::convertFromPlainText(contents));
}

class InOneLine : public QStyledItemDelegate {
 public:
  using QStyledItemDelegate::QStyledItemDelegate;
  QString displayText(const QVariant& value, const QLocale&) const override { return value.toString().simplified(); }
};

}  // namespace

CommentsPane::CommentsPane(CMainFrame& frame)
    : CDockablePane("Comments", translated("Comments"), &frame), frame_(frame), tree_(new QTreeWidget) {
  Command(kDelete, nullptr, &CommentsPane::OnDelete, &CommentsPane::OnUpdateDelete);
  SetContent({kDelete, kFind}, tree_);
  tree_->setMinimumWidth(200);
  tree_->setHeaderHidden(true);
  tree_->setUniformRowHeights(true);
  tree_->setFrameShape(QFrame::NoFrame);
  tree_->setItemDelegate(new InOneLine(tree_));
  tree_->setEditTriggers(QAbstractItemView::DoubleClicked | QAbstractItemView::EditKeyPressed);
  auto* remove = new QShortcut(Qt::Key_Delete, tree_);
  remove->setContext(Qt::WidgetShortcut);
  connect(remove, &QShortcut::activated, this, [] { CommandRouter::get().Run(kDelete); });
  connect(tree_, &QTreeWidget::currentItemChanged, this, [this](const QTreeWidgetItem* row) {
    if (!filling_) goTo(row);
  });
  connect(tree_, &QTreeWidget::itemChanged, this, [this](const QTreeWidgetItem* row) {
    if (!filling_) changeText(row);
  });
  connect(this, &QDockWidget::visibilityChanged, this, [this](bool visible) {
    if (visible && !filled_) fill();
    frame_.GetSevoView().viewport()->update();
  });
  CTalvekSevoDoc& document = frame.GetActiveDocument();
  connect(&document, &CTalvekSevoDoc::ContentLoaded, this,
          [this](CTalvekSevoDoc::Load how) { refresh(how == CTalvekSevoDoc::Load::Again); });
  connect(&document, &CTalvekSevoDoc::ContentClosed, this, [this] { refresh(false); });
  connect(&document, &CTalvekSevoDoc::Edited, this, [this](const DocChange& what) {
    if (!filling_ && what.Has(DocChange::Annots | DocChange::PageList)) refresh(true);
  });
  connect(&frame, &CMainFrame::ShowComment, this, &CommentsPane::select);
  frame.GetSevoView().AddLayer([this](QPainter& painter, int page) { paint(painter, page); });
}

void CommentsPane::refresh(bool same) {
  if (!same) {
    opened_.clear();
    current_.clear();
    scrolled_ = 0;
  } else if (filled_) {
    notePlace();
  }
  filling_ = true;
  tree_->clear();
  filling_ = filled_ = false;
  shown_ = nullptr;
  if (isVisible()) fill();
}

void CommentsPane::fill() {
  const DKDoc* doc = GetActiveDKDoc();
  std::vector<Comment> comments;
  for (int number = 0; doc && number < dkDocGetPageCount(doc); ++number) {
    const DKPage* page = dkDocGetPage(GetActiveDKDoc(), number);
    for (int i = 0; page && i < dkPageGetAnnotCount(page); ++i) {
      DKDict* annot = dkPageGetAnnot(page, i);
      if (!isComment(annot)) continue;
      const std::string_view kind = dkDictGetName(annot, DKN.Subtype)->view();
      comments.push_back({annot, number, QString::fromUtf8(kind.data(), static_cast<qsizetype>(kind.size())),
                          toQt(dkAnnotGetTitle(annot)).simplified()});
    }
  }
  filling_ = true;
  addGroup(
      "Pages", comments, [](const Comment& each) { return translated("Page %1").arg(each.page + 1); }, false);
  const auto sorted = [&comments](auto key) {
    std::stable_sort(comments.begin(), comments.end(),
                     [&](const Comment& a, const Comment& b) { return a.*key < b.*key; });
    return comments;
  };
  addGroup(
      "Types", sorted(&Comment::kind), [](const Comment& each) { return each.kind; }, false);
  addGroup(
      "Authors", sorted(&Comment::author), [](const Comment& each) { return each.author; }, true);
  returnToPlace();
  filling_ = false;
  filled_ = true;
}

static QString groupName(const QTreeWidgetItem* group) {
  return (group->parent() ? group->parent()->text(0) + u'/' : QString()) + group->text(0);
}

void CommentsPane::notePlace() {
  for (QTreeWidgetItemIterator row(tree_, QTreeWidgetItemIterator::HasChildren); *row; ++row)
    opened_[groupName(*row)] = (*row)->isExpanded();
  current_.clear();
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
  for (const int number : current_) row = row ? row->child(std::min(number, row->childCount() - 1)) : nullptr;
  if (row) tree_->setCurrentItem(row);
  shown_ = annotOf(row);
  shownPage_ = shown_ ? row->data(0, kPage).toInt() : -1;
  tree_->doItemsLayout();
  tree_->verticalScrollBar()->setValue(scrolled_);
}

// Comments of one name stand one after the other; those without one, as without an author, are left out.
void CommentsPane::addGroup(const char* title, std::vector<Comment> comments, QString (*nameOf)(const Comment&),
                            bool withKind) {
  std::erase_if(comments, [&](const Comment& each) { return nameOf(each).isEmpty(); });
  if (comments.empty()) return;
  auto* top = new QTreeWidgetItem(tree_, {translated(title)});
  QTreeWidgetItem* group = nullptr;
  for (const Comment& each : comments) {
    if (!group || group->text(0) != nameOf(each)) group = new QTreeWidgetItem(top, {nameOf(each)});
    const bool stamp = each.kind == u"Stamp";
    auto* row = new QTreeWidgetItem(group);
    row->setIcon(0, colourIcon(each.annot));
    row->setData(0, kAnnot, QVariant::fromValue(static_cast<void*>(each.annot)));
    row->setData(0, kPage, each.page);
    row->setData(0, kNamed, stamp || withKind);
    showText(*row);
    if (!stamp && !withKind && hasOwnText(each.annot)) row->setFlags(row->flags() | Qt::ItemIsEditable);
  }
}

// The first one of the groups that have it.
void CommentsPane::select(DKDict* annot) {
  show();
  raise();
  if (!filled_) fill();
  for (QTreeWidgetItemIterator row(tree_); *row; ++row) {
    if (annotOf(*row) == annot) return tree_->setCurrentItem(*row);
  }
}

void CommentsPane::goTo(const QTreeWidgetItem* row) {
  shown_ = annotOf(row);
  CTalvekSevoView& view = frame_.GetSevoView();
  view.viewport()->update();
  Rect rect;
  if (!shown_ || !dkAnnotGetRect(shown_, rect)) return;
  shownPage_ = row->data(0, kPage).toInt();
  if (shownPage_ != view.GetCurrentPage()) frame_.GoToPage(shownPage_);
  rect = dkRectTransform(rect, dkPageGetMatrix(dkDocGetPage(GetActiveDKDoc(), shownPage_)));
  view.EnsureRectVisible(shownPage_, QRectF(rect.left, rect.bottom, rect.width(), rect.height()));
}

void CommentsPane::paint(QPainter& painter, int page) const {
  Rect rect;
  const CTalvekSevoView& view = frame_.GetSevoView();
  const DKPage* on = dkDocGetPage(GetActiveDKDoc(), page);
  if (!shown_ || page != shownPage_ || !isVisible()) return;
  if (!dkAnnotGetSeenRect(on, shown_, rect, view.GetZoomScale()) && !dkAnnotGetRect(shown_, rect)) return;
  rect = dkRectTransform(rect, dkPageGetMatrix(on));
  painter.setPen(QPen(view.palette().highlight().color(), 1.5));
  painter.setBrush(Qt::NoBrush);
  painter.drawRect(
      view.PageRectToClient(page, QRectF(rect.left, rect.bottom, rect.width(), rect.height())).adjusted(-3, -3, 3, 3));
}

// The same comment stands in other groups too.
void CommentsPane::changeText(const QTreeWidgetItem* row) {
  DKDict* annot = annotOf(row);
  if (!annot) return;
  if (frame_.GetActiveDocument().CheckPermission(DK_PERM_ANNOTATE)) {
    const int page = row->data(0, kPage).toInt();
    filling_ = true;  // the list stays while one of its rows changes
    frame_.GetActiveDocument().Edit("Edit Comment", DK_PERM_ANNOTATE, {DocChange::Annots, page, page}, [&] {
      dkDictSetText(annot, DKN.Contents, row->text(0).toStdU16String());
      dkDictRemove(annot, DKN.RC);  // other programs would still show the old text from there
      dkDocSetModified(GetActiveDKDoc());
      return 0;
    });
  } else {  // the reason is told when the row is done with its change
    const auto tellWhy = [this] { frame_.GetActiveDocument().MayEdit(DK_PERM_ANNOTATE); };
    QMetaObject::invokeMethod(this, tellWhy, Qt::QueuedConnection);
  }
  filling_ = true;
  for (QTreeWidgetItemIterator each(tree_); *each; ++each) {
    if (annotOf(*each) == annot) showText(**each);
  }
  filling_ = false;
}

void CommentsPane::OnUpdateDelete(CCmdUI& ui) {
  ui.Enable(frame_.GetActiveDocument().CheckPermission(DK_PERM_ANNOTATE) && isVisible() && tree_->currentItem());
}

// One comment, or all of a group.
void CommentsPane::OnDelete() {
  const QTreeWidgetItem* row = tree_->currentItem();
  if (row->childCount() > 0 && !showMessage(translated("Delete all the comments in this group?"), true)) return;
  std::vector<std::pair<int, DKDict*>> comments;
  const auto collect = [&](const auto& self, const QTreeWidgetItem* item) -> void {
    if (DKDict* annot = annotOf(item)) comments.emplace_back(item->data(0, kPage).toInt(), annot);
    for (int i = 0; i < item->childCount(); ++i) self(self, item->child(i));
  };
  collect(collect, row);
  if (comments.empty()) return;
  const auto [first, last] = std::minmax_element(comments.begin(), comments.end());
  const auto remove = [&] {
    for (const auto& [number, annot] : comments) {
      DKPage* page = dkDocGetPage(GetActiveDKDoc(), number);
      dkAnnotItemDeletePopup(page, annot);
      const int index = dkPageFindAnnot(page, annot);
      if (const int error = index < 0 ? 0 : dkPageDeleteAnnot(page, index)) return error;
    }
    return 0;
  };
  frame_.GetActiveDocument().Edit("Delete Comment", DK_PERM_ANNOTATE, {DocChange::Annots, first->first, last->first},
                                  remove, "The comments could not be deleted.");
}

void AddComments(CMainFrame& frame) {
  frame.AddPane(new CommentsPane(frame), 4479);
}
