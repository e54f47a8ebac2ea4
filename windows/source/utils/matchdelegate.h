// Rows of lists in which something was found: the match stands out from the words around it, and is always seen.
#pragma once

#include <QStyledItemDelegate>

class MatchDelegate : public QStyledItemDelegate {
 public:
  /// Where the match is in the text of a row.
  enum Role { First = Qt::UserRole, Length };

  using QStyledItemDelegate::QStyledItemDelegate;
  void paint(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const override;
};
