/*
 * Lists the differences as a tree, with pages of the open document on top and their changes below.
 * Fill() builds it: each item carries the numbers of its difference, part and page, which go to
 * show_ when it is chosen. RowText puts together the words of a change and notes which stretches
 * look different; it stores both in the item, and DifferenceRow paints from them. While the list
 * is built, filling_ keeps changes of the current item from reaching show_.
 */
#include "editor/compare/differenceview.h"

#include <QPainter>
#include <QScopedValueRollback>
#include <QScrollBar>
#include <QStyledItemDelegate>
#include <QTextLayout>
#include <QTreeWidget>
#include <algorithm>
#include <utility>

#include "commandnames.h"
#include "global/ichartype.h"
#include "platform/resource.h"
#include "platform/typednumber.h"
#include "utils/pagenumber.h"
#include "utils/qttext.h"

namespace {

enum Role { kDifference = Qt::UserRole, kPart, kPage, kFormats };
// Bits that are combined: Gone | Letters is a struck out stretch in red, New | Letters an
// underlined one.
enum Format { Gone = 1, New = 2, Letters = 4 };  // the first two can be told apart without colours

// The text of a row, and how its parts look.
class RowText {
 public:
  void Add(const QString& text, int format = 0) {
    // Noted before the text is added, so that its size is the start of the new part. After "1.  ",
    // a removed "old" gives 4, 3, 1. Plain text leaves no entry.
    if (format && !text.isEmpty()) formats_ << int(text_.size()) << int(text.size()) << format;
    text_ += text;
  }
  // The changed words whole, and their changed letters in red. Of long texts both ends are enough to know them.
  void AddChanged(const VNKDifference::Side& side, int format) {
    constexpr std::size_t kLongest = 80, kEnd = 30;
    const auto [first, end] = wordsOf(side);
    const std::size_t from = side.changed.first, to = from + side.changed.length;
    const auto part = [&](std::size_t a, std::size_t b) { return toQt(istrview(side.text).substr(a, b - a)); };
    Add(part(first, from), format);
    // Of 200 changed letters the first 30 and the last 30 remain. As the limit of 80 is above
    // twice 30, the ends cannot overlap.
    if (to - from > kLongest)
      Add(part(from, from + kEnd) + QStringLiteral(" … ") + part(to - kEnd, to), format | Letters);
    else
      Add(part(from, to), format | Letters);
    Add(part(to, end), format);
  }
  // What stands before the change: its last words, so that the change is seen in a narrow pane.
  void AddBefore(const QString& text) {
    constexpr qsizetype kLongest = 16;
    const qsizetype blank = text.indexOf(u' ', std::max<qsizetype>(text.size() - kLongest, 0));
    // Cuts at the first blank within the last 16 characters: "the quick brown fox jumps " becomes
    // "… fox jumps ". If the only blank there is the last character, nothing would be left, so the
    // text stays whole.
    const bool cut = text.size() > kLongest && blank >= 0 && blank + 1 < text.size();
    Add(cut ? QStringLiteral("… ") + text.mid(blank + 1) : text);
  }
  // Widens a change to the words it touches. From "color" to "colour", the old side has an empty
  // change at 4, between two letters, and still gives the whole word, 0 to 5; the new one gives 0
  // to 6. An empty change next to a blank or at an end of the text stays empty: this version has
  // no word there.
  static std::pair<std::size_t, std::size_t> wordsOf(const VNKDifference::Side& side) {
    std::size_t first = side.changed.first, end = first + side.changed.length;
    const bool part = side.changed.length || (first > 0 && first < side.text.size() && side.text[first] != u' ' &&
                                              side.text[first - 1] != u' ');
    if (!part) return {first, end};
    while (first > 0 && side.text[first - 1] != u' ') --first;
    while (end < side.text.size() && side.text[end] != u' ') ++end;
    return {first, end};
  }
  void ShowOn(QTreeWidgetItem& item) const {
    item.setText(0, text_);
    item.setData(0, kFormats, formats_);
    // Qt takes a tooltip that looks like markup for rich text. The conversion shows such
    // characters of a document as they are.
    item.setToolTip(0, Qt::convertFromPlainText(text_));
  }

 private:
  QString text_;
  QVariantList formats_;  // first, length and format of each part
};

class DifferenceRow : public QStyledItemDelegate {
 public:
  using QStyledItemDelegate::QStyledItemDelegate;

  void paint(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const override {
    QStyleOptionViewItem row = option;
    initStyleOption(&row, index);
    const QVariantList formats = index.data(kFormats).toList();
    if (formats.isEmpty()) return QStyledItemDelegate::paint(painter, option, index);
    // The style draws the row without its text, that is background and selection, and the layout
    // below then writes the text with its formats.
    const QString text = std::exchange(row.text, QString());
    const QWidget* widget = option.widget;
    widget->style()->drawControl(QStyle::CE_ItemViewItem, &row, painter, widget);
    const QRect place =
        widget->style()->subElementRect(QStyle::SE_ItemViewItemText, &row, widget).adjusted(2, 0, -2, 0);
    const bool selected = option.state & QStyle::State_Selected;
    const QColor colour = option.palette.color(selected ? QPalette::HighlightedText : QPalette::Text);
    QTextLayout layout(text, option.font);
    layout.setFormats(rangesOf(formats, selected, colour));
    layout.beginLayout();
    QTextLine line = layout.createLine();
    // As many columns as characters keep the text on one line; what is too long is cut off by the
    // clip.
    line.setNumColumns(static_cast<int>(text.size()));
    layout.endLayout();
    painter->save();
    painter->setClipRect(place);
    painter->setPen(colour);
    layout.draw(painter, QPointF(place.left(), place.top() + (place.height() - line.height()) / 2));
    painter->restore();
  }

 private:
  static QList<QTextLayout::FormatRange> rangesOf(const QVariantList& formats, bool selected, const QColor& text) {
    // Light text means a dark ground, which needs the paler red.
    const QColor red = text.lightness() > 128 ? QColor(255, 120, 120) : QColor(200, 0, 0);
    QList<QTextLayout::FormatRange> ranges;
    for (int i = 0; i + 2 < formats.size(); i += 3) {
      QTextLayout::FormatRange range{formats[i].toInt(), formats[i + 1].toInt(), {}};
      const int format = formats[i + 2].toInt();
      range.format.setFontStrikeOut(format & Gone);
      range.format.setFontUnderline(format & New);
      // A selected row keeps the text colour of the selection; the line through or under the words
      // still tells old from new.
      if (format & Letters && !selected) range.format.setForeground(red);
      ranges << range;
    }
    return ranges;
  }
};

}  // namespace

CDifferenceView::CDifferenceView(QWidget* parent, Show show)
    : CDockablePane("Differences", translated("Differences"), parent), show_(std::move(show)), list_(new QTreeWidget) {
  SetContent({Cmd::ShowDifferences, Cmd::Refresh}, list_);
  SayWhenEmpty(translated("This document has not been compared."));
  list_->setHeaderHidden(true);
  list_->setUniformRowHeights(true);
  list_->setFrameShape(QFrame::NoFrame);
  list_->setItemDelegate(new DifferenceRow(list_));
  list_->setMinimumWidth(200);
  const auto go = [this](const QTreeWidgetItem* item) {
    // Clearing the list and restoring the selection also change the current item. Without this
    // check, each new list would scroll the documents.
    if (!filling_ && item)
      show_(item->data(0, kDifference).toInt(), item->data(0, kPart).toInt(), item->data(0, kPage).toInt());
  };
  connect(list_, &QTreeWidget::currentItemChanged, this, go);
  // A click on another row reaches show_ through both signals, so show_ has to bear the same call
  // twice.
  connect(list_, &QTreeWidget::itemClicked, this, go);  // also on the row that was chosen before
}

void CDifferenceView::Clear() {
  const QScopedValueRollback<bool> filling(filling_, true);
  list_->clear();
  filled_ = offered_ = false;
  SayWhenEmpty(translated("This document has not been compared."));
}

void CDifferenceView::SetOutdated(bool on) {
  // The rows stay in view but can't be chosen. Fill() doesn't enable the list again; that takes a
  // call with false.
  list_->setEnabled(!on);
}

static QTreeWidgetItem* makeItem(QTreeWidgetItem* parent, int difference, int part, int page) {
  auto* item = new QTreeWidgetItem(parent);
  item->setData(0, kDifference, difference);
  item->setData(0, kPart, part);
  item->setData(0, kPage, page);
  return item;
}

void CDifferenceView::Fill(const VNKComparison& comparison, DKDoc* other, DKDoc* open, const QString& otherName) {
  const QScopedValueRollback<bool> filling(filling_, true);
  const QTreeWidgetItem* current = list_->currentItem();
  // Clearing deletes the items, so what identifies the row is copied first. Its index would not
  // do, as it may stand for another difference in the new list.
  const QString selected = current ? current->text(0) : QString();
  const int selectedPage = current ? current->data(0, kPage).toInt() : -1, scroll = list_->verticalScrollBar()->value();
  list_->clear();
  filled_ = true;
  SayWhenEmpty(translated("There are no differences."));
  // Set before the rows are made, because addRow() takes the page names from these documents.
  other_ = other;
  open_ = open;
  otherName_ = otherName;
  QTreeWidgetItem* page = nullptr;
  for (std::size_t i = 0; i < comparison.differences.size(); ++i) {
    const VNKDifference& row = comparison.differences[i];
    const int number = std::max(row.sides[1].page, 0);
    // Compares with the last heading only, so the differences have to come in the order of the
    // open document's pages, or a page would get several headings. A negative page counts as the
    // first.
    if (!page || page->data(0, kPage).toInt() != number) {
      // The item has no difference and no part, so choosing it leads to the page alone. It belongs
      // to nobody until the list takes it below.
      page = makeItem(nullptr, -1, -1, number);
      const QString name = translated("Page") + ' ' + GetPageName(open, number) + QStringLiteral(": ");
      constexpr double kLeastPercent = 0.01;  // 0.00 would say that there is none
      page->setText(0, row.kind == VNKDifference::Appearance
                           ? name + WriteNumber(std::max(row.percent, kLeastPercent), 2) + QStringLiteral("% ") +
                                 translated("different")
                           : name + translated("Text difference"));
      list_->addTopLevelItem(page);
      page->setExpanded(true);
    }
    if (row.kind != VNKDifference::Appearance) {
      // The number is taken from the rows already under this page, so counting begins at 1 on
      // every page.
      addRow(page, row, static_cast<int>(i), page->childCount() + 1);
      continue;
    }
    // Each area gets a row whose part is its index among the places of the open side, the same
    // count that DifferenceMarks gives its marks.
    for (std::size_t area = 0; area < row.sides[1].places.size(); ++area) {
      makeItem(page, static_cast<int>(i), static_cast<int>(area), number)
          ->setText(0, translated("Difference") + ' ' + QString::number(area + 1));
    }
  }
  for (QTreeWidgetItemIterator each(list_); *each && !selected.isEmpty(); ++each) {
    // The page has to match too, since a text like "Difference 1" can stand under several pages.
    if ((*each)->text(0) != selected || (*each)->data(0, kPage).toInt() != selectedPage) continue;
    list_->setCurrentItem(*each);
    break;
  }
  // Comes last, because making an item current may scroll the list.
  list_->verticalScrollBar()->setValue(scroll);
}

// ---- What a row says

void CDifferenceView::addRow(QTreeWidgetItem* parent, const VNKDifference& row, int index, int number) {
  const VNKDifference::Side &other = row.sides[0], &open = row.sides[1];
  const int page = parent->data(0, kPage).toInt();
  const auto nameOf = [&](int side) { return GetPageName(side ? open_ : other_, std::max(row.sides[side].page, 0)); };
  RowText text;
  text.Add(QString::number(number) + QStringLiteral(".  "));
  // Made before its text is complete, since the parts of changed contents hang below it.
  QTreeWidgetItem* item = makeItem(parent, index, -1, page);
  // Words that only one version has, or both with an arrow between them.
  const auto addBoth = [](RowText& to, const VNKDifference& of) {
    to.AddChanged(of.sides[0], Gone);
    const auto [firstOld, endOld] = RowText::wordsOf(of.sides[0]);
    const auto [firstNew, endNew] = RowText::wordsOf(of.sides[1]);
    // The arrow needs words on both sides; where one version has none, the struck out or
    // underlined words stand alone.
    if (firstOld < endOld && firstNew < endNew) to.Add(QStringLiteral(" → "));
    to.AddChanged(of.sides[1], New);
  };
  switch (row.kind) {
    case VNKDifference::Changed: {
      const auto [first, end] = RowText::wordsOf(open);
      const istrview all = open.text;
      text.AddBefore(toQt(all.substr(0, first)));
      addBoth(text, row);
      // Where words are only gone, the open text has no gap for them. If "x" is missing from "a
      // b", the row would read "a xb" without this blank.
      if (first == end && first > 0 && first < all.size() && all[first - 1] == u' ') text.Add(QStringLiteral(" "));
      text.Add(toQt(all.substr(end)));
      break;
    }
    case VNKDifference::Moved:
      text.Add(translated("moved from page %1").arg(nameOf(0)) + QStringLiteral(": "));
      text.AddChanged(open, 0);
      break;
    case VNKDifference::Look:
      text.Add(translated("other look") + QStringLiteral(": "));
      text.AddChanged(open, 0);
      break;
    case VNKDifference::Running:
      text.Add(translated("Header or footer") + QStringLiteral(": "));
      addBoth(text, row);
      break;
    case VNKDifference::Contents:
      text.Add(translated("Page numbers in the contents") + QStringLiteral(": %1").arg(row.parts.size()));
      // Each changed entry becomes a row of its own, with the same difference and its index as the
      // part.
      for (std::size_t i = 0; i < row.parts.size(); ++i) {
        RowText part;
        addBoth(part, row.parts[i]);
        part.ShowOn(*makeItem(item, index, static_cast<int>(i), page));
      }
      break;
    case VNKDifference::PagesOnly: {
      // The side with changed text is the one that has the pages.
      const int side = other.changed.length ? 0 : 1;
      const VNKDifference::Side& pages = row.sides[side];
      // Both ends count: 3 pages from index 4 end at index 6.
      const QString last = GetPageName(side ? open_ : other_, pages.page + pages.pages - 1);
      const QString names = pages.pages > 1 ? translated("Pages %1 to %2").arg(nameOf(side), last)
                                            : translated("Page %1").arg(nameOf(side));
      text.Add((side ? translated("only here") : translated("only in %1").arg(otherName_)) + QStringLiteral(": ") +
               names);
      break;
    }
    case VNKDifference::Appearance:
      break;  // see Fill
  }
  text.ShowOn(*item);
}
