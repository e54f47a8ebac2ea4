/*
 * Shows numbers and a reference point for editing, and hands what the user changes to a callback.
 * SetValue remembers the text it displays, and Commit compares the field with that text to tell
 * whether there is anything to apply. A list entry that is picked goes through the same Commit.
 * SetPoint only redraws, while mouse and keys go through choose, which also notifies.
 */
#include "utils/valueedit.h"

#include <QKeyEvent>
#include <QPainter>
#include <algorithm>

#include "platform/form.h"
#include "platform/resource.h"
#include "platform/typednumber.h"

// ---- Numbers

void CValueEdit::SetValue(std::optional<double> value, int decimals, const QString& unit) {
  // No "-0", which rounding leaves of small amounts.
  const bool zero = value && QString::number(*value, 'f', decimals).toDouble() == 0;
  const QString shown = value ? WriteNumber(zero ? 0 : *value, decimals) + unit : QString();
  // While the user types, a new value is dropped. An untouched field is rewritten only if its text
  // differs, so the selection survives a refresh.
  if (isModified() ? hasFocus() : shown == shown_) return;  // what is being typed stays
  shown_ = shown;
  restore();
}

void CValueEdit::restore() {
  setText(shown_);
  setModified(false);
  if (hasFocus()) selectAll();
}

// The unit may be left out, and the comma is that of the user's language.
void CValueEdit::Commit() {
  // Compares text, not numbers: 2.345 shown as 2.35 is not rounded by merely leaving the field.
  if (text() == shown_) return setModified(false);
  QString number;
  // Reads up to the first character that cannot belong to a number: "12,5 mm" gives 12.5.
  // "1.234,5" becomes "1.234.5", which is invalid, so the old text returns.
  for (const QChar each : text().simplified()) {
    const bool part = each.isDigit() || each == u'.' || each == u',' || (number.isEmpty() && each == u'-');
    if (!part) break;
    number += each == u',' ? QChar(u'.') : each;
  }
  bool valid = false;
  const double value = number.toDouble(&valid);
  // Must precede the callback: a field still marked as modified and focused would refuse the
  // SetValue that may follow.
  restore();  // what comes of it is shown afterwards
  if (valid && apply_) apply_(value);
}

void CValueEdit::keyPressEvent(QKeyEvent* event) {
  const bool changed = text() != shown_;
  // With nothing changed, Escape goes on to the base class.
  if (event->key() == Qt::Key_Escape && changed) return restore();
  if (event->key() != Qt::Key_Return && event->key() != Qt::Key_Enter) return QLineEdit::keyPressEvent(event);
  Commit();
  selectAll();
}

CValueBox::CValueBox() {
  setEditable(true);
  setInsertPolicy(NoInsert);
  auto* edit = new CValueEdit;
  setLineEdit(edit);
  // Comes after setLineEdit, which can bring a completer of its own; that would alter typed
  // numbers.
  setCompleter(nullptr);
  connect(this, &QComboBox::textActivated, edit, [edit](const QString& text) {
    edit->setText(text);
    edit->Commit();
  });
}

// ---- The nine points

COriginButton::COriginButton() {
  setFocusPolicy(Qt::StrongFocus);
  setFixedSize(sizeHint());
  setAccessibleName(translated("Reference point"));
}

void COriginButton::SetPoint(int point) {
  point_ = std::clamp(point, 1, 9);
  update();
}

void COriginButton::choose(int column, int row) {
  // Clamping keeps arrows at the border and clicks on the rim inside: column 2, row 1 gives 6, and
  // so does column 3.
  SetPoint(std::clamp(row, 0, 2) * 3 + std::clamp(column, 0, 2) + 1);
  if (changed_) changed_();
}

void COriginButton::mousePressEvent(QMouseEvent* event) {
  const QPointF at = event->position();
  choose(static_cast<int>(at.x() * 3 / width()), static_cast<int>(at.y() * 3 / height()));
}

void COriginButton::keyPressEvent(QKeyEvent* event) {
  const int column = (point_ - 1) % 3, row = (point_ - 1) / 3;
  switch (event->key()) {
    case Qt::Key_Left:
      return choose(column - 1, row);
    case Qt::Key_Right:
      return choose(column + 1, row);
    case Qt::Key_Up:
      return choose(column, row - 1);
    case Qt::Key_Down:
      return choose(column, row + 1);
    default:
      QWidget::keyPressEvent(event);
  }
}

void COriginButton::paintEvent(QPaintEvent*) {
  constexpr int kDot = 8, kEdge = 7;
  QPainter painter(this);
  const QPalette::ColorGroup group = isEnabled() ? QPalette::Active : QPalette::Disabled;
  const QColor ink = palette().color(group, QPalette::WindowText);
  // The margin leaves room for half a dot and the focus frame. At 46 pixels the dots centre on 7,
  // 22 and 38.
  const QRect box = rect().adjusted(kEdge, kEdge, -kEdge - 1, -kEdge - 1);
  painter.setPen(ink);
  painter.drawRect(box);
  for (int i = 0; i < 9; ++i) {
    const QPoint at(box.left() + box.width() * (i % 3) / 2, box.top() + box.height() * (i / 3) / 2);
    const QRect dot(at.x() - kDot / 2, at.y() - kDot / 2, kDot, kDot);
    painter.setBrush(i + 1 == point_ ? palette().color(group, QPalette::Highlight) : palette().color(QPalette::Base));
    painter.drawRect(dot);
  }
  if (!hasFocus()) return;
  painter.setBrush(Qt::NoBrush);
  painter.setPen(QPen(palette().color(QPalette::Highlight), 1, Qt::DotLine));
  painter.drawRect(rect().adjusted(0, 0, -1, -1));
}

void COriginButton::Register() {
  Form::RegisterKind("value", [] { return new CValueEdit; });
  Form::RegisterKind("valuebox", [] { return new CValueBox; });
  Form::RegisterKind("origin", [] { return new COriginButton; });
}
