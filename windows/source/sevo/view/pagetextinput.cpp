/*
 * Keeps the text, cursor and selection of something edited on a page in a plain text widget, while
 * the places of its characters come from outside. SetPlaces supplies one caret place per position,
 * and clicks, line movement and painting are all worked out from these, not from the widget's own
 * layout. The list must be sorted by position and end with the highest line, and it has to match
 * the present text. Mouse events pass through the widget, so Click, DoubleClick and DragTo receive
 * points of the page. Changes to the cursor, selection or focus ask the parent to repaint, and
 * Paint does the drawing.
 */
#include "sevo/view/pagetextinput.h"

#include <QApplication>
#include <QInputMethodEvent>
#include <QKeyEvent>
#include <QMimeData>
#include <QPainter>
#include <algorithm>
#include <cmath>

bool IsPlainKey(const QKeyEvent& event) {
  // Shift is allowed: Shift+A is plain, Ctrl+A and F5 are not.
  return !(event.modifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier)) &&
         (event.key() < Qt::Key_F1 || event.key() > Qt::Key_F35);
}

PageTextInput::PageTextInput(QWidget& over) : QPlainTextEdit(&over) {
  setAttribute(Qt::WA_TransparentForMouseEvents);
  setFrameShape(NoFrame);
  setUndoRedoEnabled(false);
  setLineWrapMode(NoWrap);
  setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  viewport()->setAutoFillBackground(false);
  setContextMenuPolicy(Qt::NoContextMenu);
  // The caret is lit at once when it moves, so it does not vanish in the dark half of a blink.
  const auto show = [this] {
    lit_ = true;
    parentWidget()->update();
  };
  connect(this, &QPlainTextEdit::selectionChanged, this, show);
  connect(this, &QPlainTextEdit::cursorPositionChanged, this, show);
  connect(&blink_, &QTimer::timeout, this, [this] {
    lit_ = !lit_;
    parentWidget()->update();
  });
}

QString PageTextInput::GetText() const {
  // Each separator is replaced by one character, so positions of the cursor are also valid in this
  // text. The raw text also keeps no-break spaces, which toPlainText would change.
  return document()->toRawText().replace(QChar::ParagraphSeparator, u'\n').replace(QChar::LineSeparator, u'\n');
}

// ---- Places in the text

void PageTextInput::SetPlaces(std::vector<DKCaretPlace> places) {
  places_ = std::move(places);
  lit_ = true;
  parentWidget()->update();
}

const DKCaretPlace* PageTextInput::placeOf(int position) const {
  // A position without a place of its own takes the next one, and one past the end takes the last.
  // With places at 0, 1 and 3, position 2 gives 3, and so does 9.
  const auto at = std::ranges::lower_bound(places_, static_cast<std::size_t>(position), {}, &DKCaretPlace::at);
  return at != places_.end() ? &*at : places_.empty() ? nullptr : &places_.back();
}

std::size_t PageTextInput::positionAt(Point point) const {
  const DKCaretPlace* nearest = nullptr;
  double least = 0;
  for (const DKCaretPlace& each : places_) {
    const Point up{each.head.x - each.foot.x, each.head.y - each.foot.y};
    const double height = std::max(up.x * up.x + up.y * up.y, 1e-6);
    // This is the distance from the middle of the caret in caret heights, measured along the
    // caret, so it also works for turned text. With the foot at y 0 and the head at 10, a point at
    // 8 gives 0.3.
    const double above = ((point.x - each.foot.x) * up.x + (point.y - each.foot.y) * up.y) / height - 0.5;
    if (nearest && std::abs(above) >= least) continue;
    nearest = &each;
    // The small margin keeps the first place of a line when others on it differ only by rounding.
    least = std::abs(above) - 1e-6;
  }
  return nearest ? positionIn(nearest->line, point) : 0;
}

std::size_t PageTextInput::positionIn(int line, Point point) const {
  std::size_t position = 0;
  double least = HUGE_VAL;
  for (const DKCaretPlace& each : places_) {
    if (each.line != line) continue;
    const Point up{each.head.x - each.foot.x, each.head.y - each.foot.y};
    // The cross product grows with the distance sideways from the caret, whichever way the text
    // runs. On a tie the earlier place wins.
    const double beside = std::abs((point.x - each.foot.x) * up.y - (point.y - each.foot.y) * up.x);
    if (beside >= least) continue;
    least = beside;
    position = each.at;
  }
  return position;
}

void PageTextInput::moveTo(std::size_t at, bool extend) {
  QTextCursor cursor = textCursor();
  cursor.setPosition(static_cast<int>(at), extend ? QTextCursor::KeepAnchor : QTextCursor::MoveAnchor);
  setTextCursor(cursor);
}

bool PageTextInput::isMarked(std::size_t at) const {
  const QTextCursor cursor = textCursor();
  const int position = static_cast<int>(at);
  // Both ends count as marked; without a selection only the cursor's own position does.
  return position >= cursor.selectionStart() && position <= cursor.selectionEnd();
}

void PageTextInput::Click(Point point, bool extend) {
  const std::size_t at = positionAt(point);
  // A third click must come soon after DoubleClick and fall on the marked word. This is checked
  // before the selection changes.
  const bool third = doubled_.isValid() && doubled_.elapsed() < QApplication::doubleClickInterval() && isMarked(at);
  // A fourth click is then an ordinary one.
  doubled_.invalidate();
  whole_ = third && !extend;
  if (!whole_) return moveTo(at, extend);
  QTextCursor cursor = textCursor();
  // A block is a whole paragraph, which can span several lines of places.
  cursor.movePosition(QTextCursor::StartOfBlock);
  cursor.movePosition(QTextCursor::EndOfBlock, QTextCursor::KeepAnchor);
  setTextCursor(cursor);
}

void PageTextInput::DoubleClick() {
  QTextCursor cursor = textCursor();
  // No point is passed in, so the cursor must already stand in the word, as Click leaves it.
  cursor.select(QTextCursor::WordUnderCursor);
  setTextCursor(cursor);
  doubled_.start();
  whole_ = true;
}

// A hand that trembles leaves the word marked.
void PageTextInput::DragTo(Point point) {
  const std::size_t at = positionAt(point);
  if (whole_ && isMarked(at)) return;
  whole_ = false;
  // The anchor stays at the start of the word: with 5 to 9 marked, dragging to 12 marks 5 to 12.
  moveTo(at, true);
}

std::pair<int, int> PageTextInput::GetMarked() const {
  // The anchor comes first, so SetMarked can restore the direction of the selection too.
  return {textCursor().anchor(), textCursor().position()};
}

void PageTextInput::SetMarked(std::pair<int, int> marked) {
  const int end = static_cast<int>(toPlainText().size());
  QTextCursor cursor = textCursor();
  // Clamping allows for a text that has become shorter since the positions were taken.
  cursor.setPosition(std::clamp(marked.first, 0, end));
  cursor.setPosition(std::clamp(marked.second, 0, end), QTextCursor::KeepAnchor);
  setTextCursor(cursor);
}

bool PageTextInput::MoveByKey(const QKeyEvent& event) {
  const DKCaretPlace* caret = placeOf(textCursor().position());
  if (!caret || event.modifiers() & Qt::ControlModifier) return false;
  int away = 0;
  switch (event.key()) {
    case Qt::Key_Up:
    case Qt::Key_Down:
      away = event.key() == Qt::Key_Up ? -1 : 1;
      break;
    case Qt::Key_PageUp:
    case Qt::Key_PageDown:
      away = event.key() == Qt::Key_PageUp ? -places_.back().line : places_.back().line;
      break;
    case Qt::Key_Home:
    case Qt::Key_End: {
      // Home and End go by the line as it lies on the page, which may be only part of a paragraph.
      std::size_t first = caret->at, last = caret->at;
      for (const DKCaretPlace& each : places_) {
        if (each.line != caret->line) continue;
        first = std::min(first, each.at);
        last = std::max(last, each.at);
      }
      moveTo(event.key() == Qt::Key_Home ? first : last, event.modifiers() & Qt::ShiftModifier);
      return true;
    }
    default:
      return false;
  }
  const int line = std::clamp(caret->line + away, 0, places_.back().line);
  // The new place is the one nearest sideways to the present caret. At the first or last line
  // nothing moves, but the key still counts as handled.
  if (line != caret->line) moveTo(positionIn(line, caret->foot), event.modifiers() & Qt::ShiftModifier);
  return true;
}

// ---- Keys

// Undo is the document's.
bool PageTextInput::event(QEvent* event) {
  if (event->type() == QEvent::ShortcutOverride) {
    const auto* key = static_cast<QKeyEvent*>(event);
    // These are refused before the base class can claim them, so the shortcuts outside get them.
    if (key->matches(QKeySequence::Undo) || key->matches(QKeySequence::Redo)) return false;
    // Accepting the override makes the key arrive as typing instead of setting off a shortcut with
    // the same key.
    if (IsPlainKey(*key)) return event->accept(), true;
  }
  return QPlainTextEdit::event(event);
}

void PageTextInput::keyPressEvent(QKeyEvent* event) {
  if (!onKey(*event)) QPlainTextEdit::keyPressEvent(event);
}

void PageTextInput::focusInEvent(QFocusEvent* event) {
  QPlainTextEdit::focusInEvent(event);
  lit_ = true;
  // The flash time covers a full cycle, so 1000 ms switches the caret every 500. At zero or less
  // it stays lit.
  if (const int flash = QApplication::cursorFlashTime(); flash > 0) blink_.start(flash / 2);
  parentWidget()->update();
}

void PageTextInput::focusOutEvent(QFocusEvent* event) {
  QPlainTextEdit::focusOutEvent(event);
  blink_.stop();
  parentWidget()->update();
  onFocusOut(event);
}

void PageTextInput::insertFromMimeData(const QMimeData* source) {
  QString text = source->text().remove(QChar(u'\0'));
  // Pairs are replaced first, so a Windows line end becomes one blank instead of two.
  if (!takesLines())
    text = text.replace(QStringLiteral("\r\n"), QStringLiteral(" ")).replace(u'\r', u' ').replace(u'\n', u' ');
  insertPlainText(text);
}

void PageTextInput::inputMethodEvent(QInputMethodEvent* event) {
  // Text still being composed is kept apart for Paint; only what is committed reaches the
  // document, so positions do not shift meanwhile.
  composed_ = event->preeditString();
  QInputMethodEvent commit;
  commit.setCommitString(event->commitString(), event->replacementStart(), event->replacementLength());
  QPlainTextEdit::inputMethodEvent(&commit);
  parentWidget()->update();
}

QVariant PageTextInput::inputMethodQuery(Qt::InputMethodQuery query) const {
  const QPoint corner = mapFromParent(QPoint());
  // The caret is known in the parent's coordinates, while the input method expects those of this
  // widget.
  if (query == Qt::ImCursorRectangle || query == Qt::ImAnchorRectangle) return GetCaretRect().translated(corner);
  return QPlainTextEdit::inputMethodQuery(query);
}

// ---- Painting

QRectF PageTextInput::GetCaretRect() const {
  const DKCaretPlace* place = placeOf(textCursor().position());
  // Head and foot may come in either order on the screen, so the rectangle is normalized.
  return place ? QRectF(toParent(place->foot), toParent(place->head)).normalized() : QRectF();
}

void PageTextInput::Paint(QPainter& painter) const {
  if (places_.empty()) return;
  const QTextCursor cursor = textCursor();
  const auto first = static_cast<std::size_t>(cursor.selectionStart());
  const auto last = static_cast<std::size_t>(cursor.selectionEnd());
  QColor shade = palette().highlight().color();
  shade.setAlpha(90);
  for (std::size_t i = 0; i + 1 < places_.size(); ++i) {
    const DKCaretPlace &from = places_[i], &to = places_[i + 1];
    // Each piece reaches from one place to the next on the same line: a selection from 2 to 5
    // shades those beginning at 2, 3 and 4. Without a selection first equals last, and nothing is
    // shaded.
    if (from.at < first || from.at >= last || from.line != to.line) continue;
    painter.fillRect(QRectF(toParent(from.foot), toParent(to.head)).normalized(), shade);
  }
  const QRectF caret = GetCaretRect();
  if (!composed_.isEmpty()) {
    QFont font;
    font.setPixelSize(std::max(qRound(caret.height() * 0.8), 6));
    font.setUnderline(true);
    painter.setFont(font);
    const QRectF place(caret.topLeft(), QSizeF(painter.fontMetrics().horizontalAdvance(composed_), caret.height()));
    // The white ground hides the page's text beneath what is being composed, as that is not part
    // of the page yet.
    painter.fillRect(place, Qt::white);
    painter.drawText(place, Qt::AlignVCenter | Qt::TextDontClip, composed_);
  } else if (lit_ && hasFocus()) {
    // On whole pixels it is equally dark everywhere.
    const QRect line = caret.toAlignedRect();
    // An upright caret at exactly x = 10 has no width after aligning, so it is widened to one
    // pixel.
    painter.fillRect(QRect(line.topLeft(), line.size().expandedTo({1, 1})), Qt::black);
  }
}
