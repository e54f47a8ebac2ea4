/*
 * Turns the mouse and keys over one form field into changes of its value. Create picks a child
 * widget of the viewport that fits the kind of field and lies over it; mouse points are turned
 * into page space before Click and Drag see them, and keys go to OnKey. What is chosen or typed
 * goes into the document through FieldFilling::Change, with a function that returns an error code,
 * zero for success. Texts are held twice, in a hidden input and in text_, and loading_ tells the
 * input's own signals apart from typing. Leaving the field ends in FieldFilling::Close, which
 * deletes the widget later.
 */
#include "editor/fields/fieldeditor.h"

#include <QApplication>
#include <QKeyEvent>
#include <QListWidget>
#include <QMenu>
#include <QMouseEvent>
#include <QPainter>
#include <algorithm>

#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkfieldformat.h"
#include "dkd/object/dknames.h"
#include "editor/fields/fieldfilling.h"
#include "editor/fields/formactions.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/pagetextinput.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"

namespace {

constexpr int kAround = 3;  // pixels between a field and the edge of what lies over it
// Rows that a dropped list shows before it gets a scroll bar.
constexpr int kShownItems = 5;

}  // namespace

// ---- What all have

WidgetField::WidgetField(FieldFilling& filling, int page, DKDict* widget)
    : QWidget(filling.view().viewport()), filling_(filling), page_(page), widget_(widget) {
  setFocusPolicy(Qt::StrongFocus);
  const DKPage* dkPage = filling.view().GetDKPage(page);
  // The index of the annotation on its page makes the name, so index 3 gives "field3".
  setObjectName("field" + QString::number(dkPageFindAnnot(dkPage, widget)));
  setAccessibleName(QString::fromStdU16String(dkFieldGetName(widget)));
  Place();
}

// The new widget is a child of the viewport, and FieldFilling keeps it as its editor and does away
// with it.
WidgetField* WidgetField::Create(FieldFilling& filling, int page, DKDict* widget) {
  switch (dkAcroFormGetKind(widget)) {
    case DKFieldKind::Text:
      return new WidgetTextField(filling, page, widget);
    case DKFieldKind::Combo:
      return new WidgetComboField(filling, page, widget);
    case DKFieldKind::List:
      return new WidgetListBoxField(filling, page, widget);
    case DKFieldKind::Button:
      return new WidgetButtonField(filling, page, widget);
    default:
      // Check boxes and radio buttons come here, and so would signatures or no field at all:
      // callers must have asked takesInput first.
      return new WidgetRadioField(filling, page, widget);
  }
}

// Has to be called again whenever the view scrolls or the layout changes, as nothing moves the
// widget by itself. The margin goes on each side: a field of 100 by 20 pixels gets a widget of 106
// by 26. Without the page it stays where it was.
void WidgetField::Place() {
  const CTalvekSevoView& view = filling_.view();
  const DKPage* page = view.GetDKPage(page_);
  if (page)
    setGeometry(
        view.PageRectToClient(page_, GetShownRect(page, widget_)).adjusted(-kAround, -kAround, kAround, kAround));
}

// Goes from this widget to the viewport, from there to the document, to the page as shown, and
// through the inverse matrix to the page's own space. When there is no page or its matrix has no
// inverse, it returns false and leaves the point as it was.
bool WidgetField::pagePoint(QPoint local, Point& point) const {
  const CTalvekSevoView& view = filling_.view();
  const DKPage* page = view.GetDKPage(page_);
  DKMatrix toPage;
  if (!page || !calcInverseMatrix(toPage, dkPageGetMatrix(page))) return false;
  const QPointF shown = view.column().ToPage(page_, view.ClientToDoc(local + pos()));
  point = dkPointTransform({shown.x(), shown.y()}, toPage);
  return true;
}

// The way of pagePoint backwards: page matrix, column of pages, then less the scroll position and
// the place of this widget.
QPointF WidgetField::toLocal(Point point) const {
  const CTalvekSevoView& view = filling_.view();
  const Point shown = dkPointTransform(point, dkPageGetMatrix(view.GetDKPage(page_)));
  return view.column().FromPage(page_, {shown.x, shown.y}) - QPointF(view.GetScrollPosition() + pos());
}

// Tab goes through the form, not through the window, and letters are no commands.
bool WidgetField::event(QEvent* event) {
  if (event->type() == QEvent::KeyPress || event->type() == QEvent::ShortcutOverride) {
    auto& key = static_cast<QKeyEvent&>(*event);
    const bool plain = IsPlainKey(key), tab = plain && (key.key() == Qt::Key_Tab || key.key() == Qt::Key_Backtab);
    // Qt asks with ShortcutOverride before it runs a shortcut. Accepting it makes the key come
    // back as an ordinary KeyPress; keys with other modifiers stay free for the window.
    if (event->type() == QEvent::ShortcutOverride) {
      if (!plain) return QWidget::event(event);
      event->accept();
      return true;
    }
    // Tab has to be caught before QWidget::event, which would move the focus to another widget.
    // Shift with Tab may come as either key, so both are looked at.
    if (tab) {
      filling_.GoOn(key.key() == Qt::Key_Backtab || key.modifiers() & Qt::ShiftModifier);
      return true;
    }
    // The field comes before Escape, so that a kind of field can give Escape a meaning of its own,
    // as texts do.
    if (OnKey(key)) return true;
    if (key.key() == Qt::Key_Escape) {
      filling_.Close();
      return true;
    }
    // Letters that mean nothing here are used up, or they would go on to the parent widget.
    if (plain && !key.text().isEmpty()) return true;
  }
  return QWidget::event(event);
}

void WidgetField::mousePressEvent(QMouseEvent* event) {
  Point point;
  if (event->button() == Qt::LeftButton && pagePoint(event->position().toPoint(), point))
    Click(point, event->modifiers());
}

void WidgetField::mouseMoveEvent(QMouseEvent* event) {
  // A move reports the buttons that are down in buttons(); button() is empty for it.
  if (event->buttons() & Qt::LeftButton) DragTo(event->position().toPoint());
}

void WidgetField::DragTo(QPoint local) {
  Point point;
  if (pagePoint(local, point)) Drag(point);
}

void WidgetField::contextMenuEvent(QContextMenuEvent* event) {
  // Texts and combo boxes are the fields with a focus proxy, so the others show no menu.
  if (focusProxy()) filling_.frame().PopupMenu(QStringLiteral("text"))->popup(event->globalPos());
}

void WidgetField::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setPen(QPen(palette().highlight().color(), 1.5));
  // The pen is 1.5 wide and runs 1 pixel inside the edge, so it covers 0.25 to 1.75 and is neither
  // cut off nor drawn over the field, which begins at 3.
  painter.drawRoundedRect(QRectF(rect()).adjusted(1, 1, -1, -1), 2, 2);
}

// A menu or another window takes the keyboard only for a while.
void WidgetField::focusOutEvent(QFocusEvent* event) {
  update();
  const Qt::FocusReason reason = event->reason();
  // Close may be called from this event because it deletes the widget later, not at once. The list
  // of a combo box takes the focus with PopupFocusReason and so leaves the field open.
  if (reason != Qt::PopupFocusReason && reason != Qt::MenuBarFocusReason && reason != Qt::ActiveWindowFocusReason)
    filling_.Close();
}

// ---- Boxes and buttons

bool WidgetButtonField::OnKey(QKeyEvent& event) {
  const bool presses = event.key() == Qt::Key_Space || event.key() == Qt::Key_Return || event.key() == Qt::Key_Enter;
  if (!presses || !IsPlainKey(event)) return false;
  // The empty point does no harm, since buttons, check boxes and radio buttons don't look at it.
  // Click is virtual, so Space also switches a check box.
  Click({}, {});
  return true;
}

void WidgetButtonField::Click(Point, Qt::KeyboardModifiers) {
  PerformButtonAction(filling_.frame(), widget());
}

void WidgetRadioField::Click(Point, Qt::KeyboardModifiers) {
  // A check box goes on and off, but a radio button that is on stays on: it goes off when another
  // of its group is chosen.
  const bool radio = dkAcroFormGetKind(widget()) == DKFieldKind::Radio, on = dkAcroFormIsOn(doc(), widget());
  if (!radio || !on) filling_.Change([&] { return dkAcroFormSetOn(doc(), widget(), !on); });
}

// ---- Lists

WidgetListBoxField::WidgetListBoxField(FieldFilling& filling, int page, DKDict* widget)
    : WidgetField(filling, page, widget) {
  // Keys go on from the last chosen item, or from the first without any. The list starts scrolled
  // as the page shows it: with 4 as the first row and rows 12 high, scroll_.y becomes 48.
  const std::vector<int> chosen = dkAcroFormGetSelectedIndexes(widget);
  current_ = anchor_ = chosen.empty() ? 0 : chosen.back();
  const DKFieldRows rows = dkFieldGetRows(doc(), widget);
  scroll_.y = rows.first * rows.height;
}

void WidgetListBoxField::Click(Point point, Qt::KeyboardModifiers keys) {
  // The list's own scrolling is passed along, so the item is the one under the mouse now. Beside
  // the items the result is negative and nothing is chosen.
  const int item = dkFieldGetItemAt(doc(), widget(), point, &scroll_);
  if (item >= 0) choose(item, keys);
}

void WidgetListBoxField::Drag(Point point) {
  const int item = dkFieldGetItemAt(doc(), widget(), point, &scroll_);
  const bool several = dkFieldGetFlags(widget()) & DK_FIELD_SEVERAL;
  // Moving within the same row changes nothing again. Where several may be chosen, dragging works
  // like Shift and takes the items from the anchor to the mouse.
  if (item >= 0 && item != current_) choose(item, several ? Qt::ShiftModifier : Qt::NoModifier);
}

// Ctrl adds and removes one, Shift takes all from the last one that was chosen without it.
void WidgetListBoxField::choose(int item, Qt::KeyboardModifiers keys) {
  const bool several = dkFieldGetFlags(widget()) & DK_FIELD_SEVERAL;
  std::vector<int> chosen{item};
  if (several && keys & Qt::ShiftModifier) {
    chosen.clear();
    // With the anchor at 2, item 5 gives 2 to 5, and item 3 after that gives 2 and 3: the range is
    // made anew each time.
    for (int i = std::min(item, anchor_); i <= std::max(item, anchor_); ++i) chosen.push_back(i);
  } else if (several && keys & Qt::ControlModifier) {
    chosen = dkAcroFormGetSelectedIndexes(widget());
    const auto known = std::ranges::find(chosen, item);
    known == chosen.end() ? chosen.push_back(item) : void(chosen.erase(known));
  }
  // Shift leaves the anchor alone, so that the next Shift starts from the same item; current_
  // moves in either case.
  if (!(keys & Qt::ShiftModifier)) anchor_ = item;
  current_ = item;
  const DKFieldRows rows = dkFieldGetRows(doc(), widget(), &scroll_);
  // Scrolls just as far as the item needs. With 5 rows in sight from 0, item 7 makes 3 the first
  // row; from 10 it makes 7 the first; an item already in sight moves nothing. At least one row
  // must be in sight, or the lower bound would be above the upper.
  scrollTo(std::clamp(rows.first, item - rows.seen + 1, item));
  // Choosing the same again makes no edit and so no undo step, though the list may have scrolled.
  if (chosen != dkAcroFormGetSelectedIndexes(widget()))
    filling_.Change([&] { return dkAcroFormSetSelectedIndexes(doc(), widget(), chosen); });
}

void WidgetListBoxField::scrollTo(int first) {
  const DKFieldRows rows = dkFieldGetRows(doc(), widget(), &scroll_);
  // The last row can't go above the bottom: with 20 items and 5 in sight, first is at most 15.
  // When the items all fit, it is 0.
  scroll_.y = std::clamp(first, 0, std::max(rows.count - rows.seen, 0)) * rows.height;
  filling_.Scroll(&scroll_);
}

void WidgetListBoxField::wheelEvent(QWheelEvent* event) {
  constexpr int kNotch = 120, kRowsANotch = 3;
  const DKFieldRows rows = dkFieldGetRows(doc(), widget(), &scroll_);
  // A list that fits leaves the wheel to the view, so the page scrolls on under the mouse.
  if (rows.count <= rows.seen) return event->ignore();
  // One notch down is -120, which makes the first row 3 higher in number; scrollTo keeps it in
  // range.
  scrollTo(rows.first - event->angleDelta().y() * kRowsANotch / kNotch);
  event->accept();
}

// Letters find the next item that begins with them.
bool WidgetListBoxField::OnKey(QKeyEvent& event) {
  const DKFieldRows rows = dkFieldGetRows(doc(), widget(), &scroll_);
  // Stops at both ends instead of going round, so Up on the first item stays there. An empty list
  // uses the key up all the same. Ctrl is not passed on: with it an arrow chooses one item, as
  // without it.
  const auto go = [&](int item) {
    if (rows.count) choose(std::clamp(item, 0, rows.count - 1), event.modifiers() & Qt::ShiftModifier);
    return true;
  };
  switch (event.key()) {
    case Qt::Key_Up:
      return go(current_ - 1);
    case Qt::Key_Down:
      return go(current_ + 1);
    case Qt::Key_PageUp:
      return go(current_ - rows.seen);
    case Qt::Key_PageDown:
      return go(current_ + rows.seen);
    case Qt::Key_Home:
      return go(0);
    case Qt::Key_End:
      return go(rows.count - 1);
    default:
      break;
  }
  const QString letter = event.text();
  if (!IsPlainKey(event) || letter.trimmed().isEmpty()) return false;
  const std::vector<DKFieldOption> options = dkAcroFormGetOptions(widget());
  // Begins behind the current item and ends with it: from 3 of 5 items the order is 4, 0, 1, 2, 3.
  // So the same letter again finds the next match, and a single match is found again. Each row
  // needs an option of the same index.
  for (int i = 1; i <= rows.count; ++i) {
    const int item = (current_ + i) % rows.count;
    if (QString::fromStdU16String(options[static_cast<std::size_t>(item)].text).startsWith(letter, Qt::CaseInsensitive))
      return go(item);
  }
  return true;
}

// ---- Texts

class WidgetTextField::Input : public PageTextInput {
 public:
  explicit Input(WidgetTextField& field) : PageTextInput(field), field_(field) {}

 protected:
  QPointF toParent(Point point) const override { return field_.toLocal(point); }
  bool onKey(QKeyEvent& event) override { return field_.OnKey(event); }
  // As the focus proxy the input has the focus in the field's place, so the field hears of the
  // loss only through this.
  void onFocusOut(QFocusEvent* event) override { field_.focusOutEvent(event); }
  // The kind is asked as well as the flag, so a combo box stays on one line whatever its flags
  // are.
  bool takesLines() const override {
    return dkAcroFormGetKind(field_.widget()) == DKFieldKind::Text &&
           dkFieldGetFlags(field_.widget()) & DK_FIELD_MULTILINE;
  }

 private:
  WidgetTextField& field_;
};

WidgetTextField::WidgetTextField(FieldFilling& filling, int page, DKDict* widget)
    : WidgetField(filling, page, widget), input_(new Input(*this)) {
  // Focus given to the field goes to the input, and its keys come back through Input::onKey.
  setFocusProxy(input_);
  setCursor(Qt::IBeamCursor);
  // The value is there before the signals are connected, so loading it isn't taken for typing.
  Refresh();
  connect(input_, &QPlainTextEdit::textChanged, this, [this] { takeText(); });
  connect(input_, &QPlainTextEdit::cursorPositionChanged, this, [this] { takeCaret(); });
}

void WidgetTextField::Refresh() {
  QString text = QString::fromStdU16String(dkAcroFormGetValue(widget()));
  // The pair has to go first: "a\r\nb" would otherwise get two line ends.
  text.replace(QStringLiteral("\r\n"), QStringLiteral("\n")).replace(u'\r', u'\n');
  // An empty field equals the empty text_ at the first call, but still needs its places laid out;
  // hence the second condition.
  if (text == text_ && input_->HasPlaces()) return;
  text_ = text;
  loading_ = true;
  // What is marked has to be read before setPlainText, which puts the caret back to the start.
  // While loading_ is set, the signals of both calls are passed over, and layOut runs once at the
  // end.
  const std::pair<int, int> marked = GetMarked();
  input_->setPlainText(text);
  SetMarked(marked);
  loading_ = false;
  layOut();
}

std::pair<int, int> WidgetTextField::GetMarked() const {
  return input_->GetMarked();
}

void WidgetTextField::SetMarked(std::pair<int, int> marked) {
  input_->SetMarked(marked);
}

void WidgetTextField::Enter() {
  input_->selectAll();
}

// What was typed goes into the field, as far as that takes it.
void WidgetTextField::takeText() {
  if (loading_) return;
  loading_ = true;
  const std::int64_t most = dkAcroFormGetMaxLen(widget());
  const auto length = [this] { return static_cast<std::int64_t>(input_->GetText().size()); };
  // A limit of zero or less is none. A value from the file may already be too long; it can still
  // be shortened, as the text must also have grown.
  if (most > 0 && length() > most && length() > text_.size()) {
    QTextCursor typed = input_->textCursor();
    // With a limit of 5, "abcd" grown to 7 letters loses 2. A value of 8 that grew to 9 loses 1,
    // the new letter, and not the 4 above the limit. They go from before the caret, where typing
    // ends, so the beginning of a pasted text stays.
    const std::int64_t excess = std::min(length() - most, length() - static_cast<std::int64_t>(text_.size()));
    typed.setPosition(typed.position() - static_cast<int>(excess), QTextCursor::KeepAnchor);
    typed.removeSelectedText();
  }
  // Needs text_ to be still the old value, to see what was typed.
  keepToNumbers();
  const QString text = input_->GetText();
  if (text != text_) {
    // text_ is set before the change, because layOut lays out text_ and not the input. The old one
    // is kept for the case that the field refuses.
    const QString before = std::exchange(text_, text);
    const bool taken = filling_.Change([&] {
      const int error = dkAcroFormSetValue(doc(), widget(), text.toStdU16String());
      // Laid out within the change, so that the field is scrolled to the caret without a redraw of
      // its own.
      if (!error) layOut();
      return error;
    });
    // The document was not changed, so input and text_ go back together. loading_ is still set,
    // and setPlainText doesn't start this again.
    if (!taken) {
      text_ = before;
      input_->setPlainText(before);
      layOut();
    }
  }
  loading_ = false;
}

// Where a field takes numbers, other letters go again, and what they were typed over comes back.
void WidgetTextField::keepToNumbers() {
  // Finds what was typed by comparing old and new text. What is behind the caret was not touched,
  // so its length tells where the replaced part of the old text ended.
  const std::u16string text = input_->GetText().toStdU16String(), before = text_.toStdU16String();
  const auto end = static_cast<std::size_t>(input_->textCursor().position()), rest = text.size() - end;
  // More text behind the caret than there was before can't come from typing at the caret, so
  // nothing is judged.
  if (rest > before.size()) return;
  const std::size_t to = before.size() - rest;
  // The common beginning stops at the caret and at the replaced end. "11" with a further 1 typed
  // behind it gives from 2, to 2 and "1" as typed; without the end, equal letters could be counted
  // twice.
  std::size_t from = 0;
  while (from < std::min(end, to) && text[from] == before[from]) ++from;
  const std::u16string typed = text.substr(from, end - from);
  const std::optional<istr> taken = dkFieldTakeTyped(widget(), before, from, to, typed);
  // Three outcomes: taken as it is, replaced by something else, or refused when there is no value.
  if (taken == typed) return;
  if (!taken) SetStatusText(translated("This field takes only numbers."));
  input_->setPlainText(taken ? QString::fromStdU16String(before.substr(0, from) + *taken + before.substr(to)) : text_);
  const int caret = static_cast<int>(from + (taken ? taken->size() : 0));
  // After a refusal the part typed over is marked again: with the 2 of "12" marked, an x brings
  // back "12" with 1 to 2 marked, so the next key replaces it. Otherwise the caret goes behind
  // what was taken.
  SetMarked({caret, taken ? caret : static_cast<int>(to)});
}

void WidgetTextField::takeCaret() {
  // Caret moves that Refresh and takeText make themselves are passed over.
  if (!loading_) layOut();
}

// The places of the caret, with that which it has now in sight. The field shows its value as it is typed meanwhile:
// what the file has drawn there may be formatted, or be nothing at all.
void WidgetTextField::layOut() {
  const auto caret = static_cast<std::size_t>(input_->textCursor().position());
  DKFieldText laid = dkFieldLayText(doc(), widget(), text_.toStdU16String(), caret, scroll_);
  // The scrolling goes into the layout and comes out of it, so the next one goes on from here.
  scroll_ = laid.scroll;
  filling_.Scroll(&scroll_);
  input_->SetPlaces(std::move(laid.places));
}

// ---- Mouse, keys and painting

void WidgetTextField::Click(Point point, Qt::KeyboardModifiers keys) {
  input_->Click(point, keys & Qt::ShiftModifier);
}

void WidgetTextField::Drag(Point point) {
  // In a combo box without free text there is nothing to mark.
  if (typable_) input_->DragTo(point);
}

void WidgetTextField::mouseDoubleClickEvent(QMouseEvent* event) {
  if (event->button() == Qt::LeftButton) input_->DoubleClick();
}

bool WidgetTextField::OnKey(QKeyEvent& event) {
  // Keys arrive here from the input, not through WidgetField::event, so Tab needs its own case.
  const bool back = event.key() == Qt::Key_Backtab || event.modifiers() & Qt::ShiftModifier;
  switch (event.key()) {
    case Qt::Key_Tab:
    case Qt::Key_Backtab:
      filling_.GoOn(back);
      return true;
    case Qt::Key_Escape:
      // Escape takes back what this visit typed, while other kinds of field just close.
      filling_.Revert();
      return true;
    case Qt::Key_Return:
    case Qt::Key_Enter:
      // In a text of several lines the key is left to the input, which breaks the line; elsewhere
      // it ends the visit.
      if (dkAcroFormGetKind(widget()) == DKFieldKind::Text && dkFieldGetFlags(widget()) & DK_FIELD_MULTILINE)
        return false;
      filling_.Close();
      return true;
    default:
      return input_->MoveByKey(event);
  }
}

void WidgetTextField::paintEvent(QPaintEvent* event) {
  WidgetField::paintEvent(event);
  if (!typable_) return;
  QPainter painter(this);
  // Caret and marks are kept off the margin, where the frame is.
  painter.setClipRect(rect().adjusted(kAround, kAround, -kAround, -kAround));
  input_->Paint(painter);
}

// ---- Combo boxes

WidgetComboField::WidgetComboField(FieldFilling& filling, int page, DKDict* widget)
    : WidgetTextField(filling, page, widget) {
  // Set after the base class has loaded the text. A read-only input still passes its keys on, and
  // OnKey uses letters to find items.
  typable_ = dkFieldGetFlags(widget) & DK_FIELD_FREE_TEXT;
  input_->setReadOnly(!typable_);
  if (!typable_) setCursor(Qt::PointingHandCursor);
}

QRect WidgetComboField::arrow() const {
  // A square at the right end, but at most half the field: 100 by 20 gives 20 from x 80, and 30 by
  // 40 gives 15.
  const int side = std::min(height(), width() / 2);
  return {width() - side, 0, side, height()};
}

void WidgetComboField::paintEvent(QPaintEvent* event) {
  WidgetTextField::paintEvent(event);
  QPainter painter(this);
  painter.setRenderHint(QPainter::Antialiasing);
  const QPointF middle = QRectF(arrow()).center();
  // A sixth of the height: 24 gives 4, a triangle 8 wide and 4 high.
  const double size = std::clamp(arrow().height() / 6.0, 2.0, 6.0);
  painter.setPen(Qt::NoPen);
  painter.setBrush(palette().highlight());
  painter.drawPolygon(
      QPolygonF{middle + QPointF(-size, -size / 2), middle + QPointF(size, -size / 2), middle + QPointF(0, size / 2)});
}

void WidgetComboField::Click(Point point, Qt::KeyboardModifiers keys) {
  // Without free text the whole field drops the list, not just the arrow.
  if (typable_ && !QRectF(arrow()).contains(toLocal(point))) return WidgetTextField::Click(point, keys);
  dropDown();
}

bool WidgetComboField::OnKey(QKeyEvent& event) {
  const std::vector<int> chosen = dkAcroFormGetSelectedIndexes(widget());
  // Without a choice, -1 makes Down choose the first item, while Up asks for -2, which choose
  // passes over.
  const int item = chosen.empty() ? -1 : chosen[0];
  const bool alt = event.modifiers() & Qt::AltModifier;
  switch (event.key()) {
    case Qt::Key_Up:
      return choose(item - 1), true;
    case Qt::Key_Down:
      return alt ? dropDown() : choose(item + 1), true;
    case Qt::Key_Space:
      // Soon after a letter, Space belongs to the word, as in "New York", and doesn't drop the
      // list.
      if (!typable_ && !isTyping()) return dropDown(), true;
      break;
    default:
      break;
  }
  if (WidgetTextField::OnKey(event)) return true;
  if (typable_ || !IsPlainKey(event)) return false;
  // Reached when no text can be typed: the letter looks for an item, and -1 for none found changes
  // nothing.
  if (!event.text().isEmpty() && event.text()[0].isPrint()) choose(findTyped(event.text(), item));
  return true;
}

bool WidgetComboField::isTyping() const {
  constexpr int kPause = 1000;  // milliseconds, after which a letter begins anew
  // The timer is read only once a letter has started it.
  return !typed_.isEmpty() && sinceLetter_.elapsed() < kPause;
}

// "IL" is Illinois, not the next item with an L. One letter again and again goes from item to item; -1 without any.
int WidgetComboField::findTyped(const QString& letter, int item) {
  // Has to be worked out before typed_ takes the letter. It is true for a new word, or while the
  // same letter is repeated.
  const bool next = !isTyping() || typed_.count(letter, Qt::CaseInsensitive) == typed_.size();
  typed_ = isTyping() ? typed_ + letter : letter;
  sinceLetter_.start();
  const std::vector<DKFieldOption> options = dkAcroFormGetOptions(widget());
  const int count = static_cast<int>(options.size());
  const auto find = [&](const QString& begin, int first) {
    for (int i = 0; i < count; ++i) {
      const int at = (std::max(item, 0) + first + i) % count;
      if (QString::fromStdU16String(options[static_cast<std::size_t>(at)].text).startsWith(begin, Qt::CaseInsensitive))
        return at;
    }
    return -1;
  };
  const int found = find(typed_, typed_.size() > 1 || item < 0 ? 0 : 1);
  return found < 0 && next ? find(letter, 1) : found;
}

void WidgetComboField::choose(int item) {
  // Callers rely on this: they pass an item before the first, behind the last or -1 without
  // asking.
  if (item < 0 || item >= static_cast<int>(dkAcroFormGetOptions(widget()).size())) return;
  filling_.Change([&] { return dkAcroFormSetSelectedIndexes(doc(), widget(), {item}); });
  // While Change runs, FieldFilling doesn't refresh the editor, so the new text is fetched here.
  // Where text can be typed it is then marked, and typing replaces it.
  Refresh();
  if (typable_) Enter();
}

namespace {

// Escape and a click beside it close it, and Tab takes the item and goes on; lists leave them to others.
class DropDownList : public QListWidget {
 public:
  using QListWidget::QListWidget;

 protected:
  bool event(QEvent* event) override {
    if (event->type() == QEvent::KeyPress) {
      const int key = static_cast<const QKeyEvent*>(event)->key();
      if (key == Qt::Key_Tab || key == Qt::Key_Backtab) {
        // This closes the list and chooses the item. WA_DeleteOnClose deletes it later, so its
        // parent can still be asked and gets the Tab, which leads to the next field.
        itemActivated(currentItem());
        return QCoreApplication::sendEvent(parentWidget(), event);
      }
    }
    // A popup also receives presses outside itself, with a position beyond its own rectangle.
    const bool beside = event->type() == QEvent::MouseButtonPress &&
                        !rect().contains(static_cast<const QMouseEvent*>(event)->position().toPoint());
    if (!beside) return QListWidget::event(event);
    close();
    return true;
  }
  void keyPressEvent(QKeyEvent* event) override {
    if (event->matches(QKeySequence::Cancel))
      close();
    else
      QListWidget::keyPressEvent(event);
  }
};

}  // namespace

// Its letters are as large as those of the field, and can be read.
void WidgetComboField::dropDown() {
  constexpr int kSmallest = 11, kLargest = 40;
  list_ = new DropDownList(this);
  list_->setWindowFlag(Qt::Popup);
  list_->setAttribute(Qt::WA_DeleteOnClose);
  list_->setObjectName(QStringLiteral("fieldList"));
  QFont font = list_->font();
  // A caret 20 high gives letters of 16 pixels, and one of 10 gives 11 instead of 8.
  font.setPixelSize(std::clamp(qRound(input_->GetCaretRect().height() * 0.8), kSmallest, kLargest));
  list_->setFont(font);
  for (const DKFieldOption& option : dkAcroFormGetOptions(widget()))
    list_->addItem(QString::fromStdU16String(option.text));
  // An empty list isn't shown; list_ is a QPointer and becomes null by this.
  if (list_->count() == 0) return delete list_;
  const std::vector<int> chosen = dkAcroFormGetSelectedIndexes(widget());
  list_->setCurrentRow(chosen.empty() ? 0 : chosen[0]);
  const auto take = [this](const QListWidgetItem* item) {
    if (!list_) return;
    // The row is read while the list surely lives, as closing sets it on the way to deletion.
    const int row = list_->row(item);
    list_->close();
    choose(row);
  };
  connect(list_, &QListWidget::itemClicked, this, take);
  connect(list_, &QListWidget::itemActivated, this, take);
  const int rows = std::min(list_->count(), kShownItems), frame = 2 * list_->frameWidth();
  // Of 12 items 5 rows are shown and the width grows by the scroll bar; 3 items need none.
  const int bar = list_->count() > rows ? list_->style()->pixelMetric(QStyle::PM_ScrollBarExtent) : 0;
  const QRect field = rect().adjusted(kAround, kAround, -kAround, -kAround);
  // QRect::bottomLeft is still inside the field, so one pixel more puts the list right below it.
  // It is at least as wide as the field.
  list_->setGeometry(QRect(mapToGlobal(field.bottomLeft() + QPoint(0, 1)),
                           QSize(std::max(field.width(), list_->sizeHintForColumn(0) + frame + bar),
                                 rows * list_->sizeHintForRow(0) + frame)));
  list_->show();
  // The reason matters: with another one focusOutEvent would close the field, and the list with
  // it.
  list_->setFocus(Qt::PopupFocusReason);
}
