/*
 * Paints a row with its match in bold. The style draws the row without words, then the text is
 * laid out here as a single line, with the match taken from the First and Length roles, and is
 * shifted left when the match would end too far right.
 */
#include "utils/matchdelegate.h"

#include <QPainter>
#include <QTextLayout>
#include <algorithm>
#include <utility>

void MatchDelegate::paint(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const {
  QStyleOptionViewItem row = option;
  initStyleOption(&row, index);
  // Left in the row, the text would be drawn twice.
  const QString text = std::exchange(row.text, QString());
  const QWidget* widget = option.widget;
  widget->style()->drawControl(QStyle::CE_ItemViewItem, &row, painter, widget);
  const QRect place = widget->style()->subElementRect(QStyle::SE_ItemViewItemText, &row, widget).adjusted(2, 0, -2, 0);

  QTextLayout layout(text, option.font);
  QTextLayout::FormatRange match{index.data(First).toInt(), index.data(Length).toInt(), {}};
  match.format.setFontWeight(QFont::Bold);
  layout.setFormats({match});
  layout.beginLayout();
  QTextLine line = layout.createLine();
  // Room for all characters, so the line never wraps.
  line.setNumColumns(static_cast<int>(text.size()));
  layout.endLayout();
  // The match itself is always seen, with some of the words before it.
  const double begin = line.cursorToX(match.start), end = line.cursorToX(match.start + match.length);
  // In a place 200 wide, a match from 300 to 340 ends beyond 150, so the text shifts by 250 and
  // the match begins at 50.
  const double off = end > place.width() * 0.75 ? std::max(0.0, begin - place.width() * 0.25) : 0;
  painter->save();
  painter->setClipRect(place);
  const bool selected = option.state & QStyle::State_Selected;
  painter->setPen(option.palette.color(selected ? QPalette::HighlightedText : QPalette::Text));
  layout.draw(painter, QPointF(place.left() - off, place.top() + (place.height() - line.height()) / 2));
  painter->restore();
}
