#include "editor/find/findresults.h"

#include <QFileInfo>
#include <QHeaderView>
#include <QPainter>
#include <QStyledItemDelegate>
#include <QTextLayout>
#include <QTreeWidget>
#include <algorithm>

#include "corvan2/vnkpagetext.h"
#include "global/vnkerror.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/progress.h"

namespace {

constexpr int kFirst = Qt::UserRole, kLength = Qt::UserRole + 1;  // of the match in the row's text

// The match stands out from the words around it.
class MatchDelegate : public QStyledItemDelegate {
 public:
  using QStyledItemDelegate::QStyledItemDelegate;

  void paint(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const override {
    QStyleOptionViewItem row = option;
    initStyleOption(&row, index);
    const QString text = std::exchange(row.text, QString());
    const QWidget* widget = option.widget;
    widget->style()->drawControl(QStyle::CE_ItemViewItem, &row, painter, widget);
    const QRect place =
        widget->style()->subElementRect(QStyle::SE_ItemViewItemText, &row, widget).adjusted(2, 0, -2, 0);

    QTextLayout layout(text, option.font);
    QTextLayout::FormatRange match{index.data(kFirst).toInt(), index.data(kLength).toInt(), {}};
    match.format.setFontWeight(QFont::Bold);
    layout.setFormats({match});
    layout.beginLayout();
    QTextLine line = layout.createLine();
    line.setNumColumns(static_cast<int>(text.size()));
    layout.endLayout();
    // The match itself is always seen, with some of the words before it.
    const double begin = line.cursorToX(match.start), end = line.cursorToX(match.start + match.length);
    const double off = end > place.width() * 0.75 ? std::max(0.0, begin - place.width() * 0.25) : 0;
    painter->save();
    painter->setClipRect(place);
    const bool selected = option.state & QStyle::State_Selected;
    painter->setPen(option.palette.color(selected ? QPalette::HighlightedText : QPalette::Text));
    layout.draw(painter, QPointF(place.left() - off, place.top() + (place.height() - line.height()) / 2));
    painter->restore();
  }
};

}  // namespace

FindResults::FindResults(CMainFrame& frame)
    : CDockablePane("FindResults", translated("Find Results"), &frame),
      frame_(frame),
      finder_(frame),
      list_(new QTreeWidget) {
  SetContent({}, list_);
  list_->setHeaderLabels({translated("Text"), translated("Page"), translated("File")});
  list_->header()->setSectionResizeMode(0, QHeaderView::Stretch);
  list_->header()->setSectionResizeMode(1, QHeaderView::ResizeToContents);
  list_->header()->setStretchLastSection(false);
  list_->setRootIsDecorated(false);
  list_->setUniformRowHeights(true);
  list_->setFrameShape(QFrame::NoFrame);
  list_->setItemDelegateForColumn(0, new MatchDelegate(list_));
  connect(list_, &QTreeWidget::itemActivated, this, [this](const QTreeWidgetItem* item) { open(item); });
  connect(list_, &QTreeWidget::itemDoubleClicked, this, [this](const QTreeWidgetItem* item) { open(item); });
  connect(&frame.GetActiveDocument(), &CTalvekSevoDoc::ContentLoaded, this, [this](CTalvekSevoDoc::Load how) {
    if (how != CTalvekSevoDoc::Load::Again && !rows_.empty() && rows_[0].path.isEmpty()) clear();
  });
}

void FindResults::clear() {
  list_->clear();
  rows_.clear();
}

void FindResults::Add(const QString& path, int page, const DKPageText& text, const DKTextRange& range) {
  constexpr std::size_t kBefore = 40, kBehind = 80;
  const std::size_t from = range.first - std::min(range.first, kBefore);
  auto* item = new QTreeWidgetItem(
      {QString::fromStdU16String(text.text.substr(from, range.first - from + range.length + kBehind)),
       QString::number(page + 1), QFileInfo(path).fileName()});
  item->setToolTip(2, path);
  item->setData(0, kFirst, static_cast<int>(range.first - from));
  item->setData(0, kLength, static_cast<int>(range.length));
  item->setTextAlignment(1, Qt::AlignRight | Qt::AlignVCenter);
  list_->addTopLevelItem(item);
  rows_.push_back({path, page, range.first});
}

void FindResults::Begin(const DKTextSearch& search) {
  clear();
  search_ = search;
  list_->showColumn(2);
  show();
  raise();
}

int FindResults::FindText(const DKTextSearch& search, const FindPages& pages, QWidget* window) {
  Begin(search);
  list_->hideColumn(2);
  DKDoc* doc = GetActiveDKDoc();
  const int count = dkDocGetPageCount(doc);
  CProgressDialog progress(translated("Find All"), window);
  for (int page = 0; page < count; ++page) {
    if (pages.Has(page)) {
      const DKPageText text = vnkPageGetText(dkDocGetPage(doc, page));
      for (const DKTextRange& range : vnkPageFindText(dkDocGetPage(doc, page), text, search, pages.marked))
        Add({}, page, text, range);
      GetMainFrame()->GetSevoView().ReleasePage(page);
    }
    if (progress.progress().Add(100.0 / count)) {
      vnkErrorClear();
      return -1;
    }
  }
  return static_cast<int>(rows_.size());
}

void FindResults::open(const QTreeWidgetItem* item) {
  const int index = list_->indexOfTopLevelItem(const_cast<QTreeWidgetItem*>(item));
  if (index < 0 || static_cast<std::size_t>(index) >= rows_.size()) return;
  const Row row = rows_[static_cast<std::size_t>(index)];
  if (!row.path.isEmpty() && row.path != frame_.GetActiveDocument().GetPathName() && !frame_.OpenFile(row.path)) return;
  if (finder_.ShowNear(search_, row.page, row.place, nullptr) == TextFinder::NotFound)
    SetStatusText(translated("This text is no longer on its page."));
}
