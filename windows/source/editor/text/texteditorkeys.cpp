// The keys of the text editor: which it takes, where they lead, and what input methods send.
#include <QInputMethodEvent>
#include <QKeyEvent>
#include <algorithm>
#include <cmath>

#include "commandnames.h"
#include "corvan2/flow/rows/listrows.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dkclauses.h"
#include "dkd/edit/dklabels.h"
#include "dkd/edit/dktledit.h"
#include "dkd/layout/dkbidi.h"
#include "dkd/layout/dktlshow.h"
#include "editor/text/texteditor.h"
#include "platform/busy.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"

namespace {

// Whether a key gives a letter. With AltGr some systems tell Ctrl and Alt.
bool isTyped(const QKeyEvent& event) {
  // Shift is left out of the mask, so capitals pass. Ctrl, Alt or Meta alone make a key a command;
  // just Ctrl and Alt together count as AltGr.
  const Qt::KeyboardModifiers held = event.modifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier);
  // The test for empty text must come first, because the next one reads its first sign. Return,
  // Tab and Backspace bring control characters, which aren't printable, and so they reach the
  // cases for editing keys instead.
  return !event.text().isEmpty() && event.text()[0].isPrint() &&
         (!held || held == (Qt::ControlModifier | Qt::AltModifier));
}

bool isEditKey(int key) {
  static constexpr int kKeys[] = {Qt::Key_Left,     Qt::Key_Right, Qt::Key_Up,      Qt::Key_Down,      Qt::Key_PageUp,
                                  Qt::Key_PageDown, Qt::Key_Home,  Qt::Key_End,     Qt::Key_Enter,     Qt::Key_Return,
                                  Qt::Key_Delete,   Qt::Key_Tab,   Qt::Key_Backtab, Qt::Key_Backspace, Qt::Key_Escape};
  return std::find(std::begin(kKeys), std::end(kKeys), key) != std::end(kKeys);
}

// Some mean something else for objects. Only the sign counts: whether it needs Shift or AltGr depends on the keyboard.
// Where Shift gives the brackets another sign, that means them too.
int formatKeyOf(const QKeyEvent& event) {
  constexpr Qt::KeyboardModifiers kForSigns = Qt::ShiftModifier | Qt::GroupSwitchModifier;
  // Shift and AltGr are taken away before comparing, and Ctrl must be all that remains: Ctrl+Shift
  // with a bracket passes, Ctrl+Alt with it doesn't.
  if ((event.modifiers() & ~kForSigns) != Qt::ControlModifier) return 0;
  switch (event.key()) {
    case Qt::Key_BracketRight:
    case Qt::Key_BraceRight:
      return Cmd::IncreaseLetterSpace;
    case Qt::Key_BracketLeft:
    case Qt::Key_BraceLeft:
      return Cmd::DecreaseLetterSpace;
    case Qt::Key_Apostrophe:
      return Cmd::IncreaseLineSpace;
    case Qt::Key_Semicolon:
      return Cmd::DecreaseLineSpace;
    case Qt::Key_Greater:
      return Cmd::IncreaseFontSize;
    case Qt::Key_Less:
      return Cmd::DecreaseFontSize;
    default:
      return 0;
  }
}

}  // namespace

// Asked by OnKey and also for ShortcutOverride, before the key itself arrives, so it must change
// nothing. Editing keys with Alt are left to others.
bool TextEditor::takesKey(const QKeyEvent& event) const {
  return IsOpen() &&
         (isTyped(event) || formatKeyOf(event) || (isEditKey(event.key()) && !(event.modifiers() & Qt::AltModifier)));
}

// From a text's last line, and with Ctrl, these keys turn the pages: a reader who has clicked a text goes on reading.
bool TextEditor::turnsPage(const QKeyEvent& event) {
  if (event.key() != Qt::Key_PageUp && event.key() != Qt::Key_PageDown) return false;
  // With Ctrl the answer is known without looking at the story.
  if (event.modifiers() & Qt::ControlModifier) return true;
  const DKTLStory& story = *selection_.story;
  // At the end of the text windowAway gives back the line it came from, which is how the last line
  // is recognized, or the first one for Page Up. With Shift the key never turns the page, as it
  // extends the selection.
  const DKTLPlace to = windowAway(event.key() == Qt::Key_PageUp ? -1 : 1);
  return !(event.modifiers() & Qt::ShiftModifier) && dkTLLineOf(story, to) == dkTLLineOf(story, selection_.caret());
}

// Returns whether the key is used up. The order matters: a place without text is dealt with first,
// since it has no story, then renew() has to find the story that everything below reads. Movement
// comes after the editing keys, and what is left is a letter.
bool TextEditor::OnKey(QKeyEvent& event) {
  if (!takesKey(event)) return false;
  const bool tab = event.key() == Qt::Key_Tab || event.key() == Qt::Key_Backtab;
  if (tab && goOn && !(event.modifiers() & Qt::ControlModifier)) return goOn(event.key() == Qt::Key_Tab);
  if (fresh_) {
    if (tab && tableKeys_.GoOn(event.key() == Qt::Key_Backtab)) return true;
    if ((event.key() == Qt::Key_Return || event.key() == Qt::Key_Enter) && tableKeys_.EndEmptyCell()) return true;
    // Used up even if no row was taken away; otherwise the key would fall through to Close().
    if (event.key() == Qt::Key_Backspace || event.key() == Qt::Key_Delete) return takesRow(event), true;
    if (isTyped(event)) return Type(event.text()), true;
    // In a new row: who has pressed it twice stays there.
    if (event.key() == Qt::Key_Return || event.key() == Qt::Key_Enter) return true;
    // Other keys, such as arrows, have nothing to move through here. They close the editor and are
    // passed on, while Escape has done its work by closing it.
    Close();
    return event.key() == Qt::Key_Escape;
  }
  // turnsPage reads selection_.story, so it may be asked only once renew() has succeeded.
  if (!renew() || turnsPage(event)) return false;
  if (const int command = formatKeyOf(event)) return CommandRouter::get().Run(command), true;
  const bool whole = event.modifiers() & Qt::ControlModifier;
  switch (event.key()) {
    case Qt::Key_Escape:
      // Escape works in two steps: the first drops the selection, the next removes the caret.
      selection_.empty() ? Close() : OnSelectNone();
      return true;
    case Qt::Key_Backspace:
    case Qt::Key_Delete:
      // Only a text that is already empty can give up its row. While the key is held down takesRow
      // refuses, and remove() is called as usual.
      if (dkTLStoryEnd(*selection_.story) == 0 && takesRow(event)) return true;
      remove(event.key() == Qt::Key_Backspace, whole);
      return true;
    case Qt::Key_Enter:
    case Qt::Key_Return:
      // Shift+Return breaks the line within the paragraph. Without Shift a table may take the key
      // to end its row, and only if it doesn't is a new paragraph typed.
      if (event.modifiers() & Qt::ShiftModifier)
        Type(QString(QChar::LineSeparator));
      else if (!tableKeys_.EndRow()) {
        Type(QStringLiteral("\n"));
        // Comes after the new paragraph is typed, as it deals with the line begun there.
        tableKeys_.BeginLine();
      }
      // What is typed on the new line becomes a step for Undo of its own.
      EndRun();
      return true;
    case Qt::Key_Tab:
    case Qt::Key_Backtab:
      if (whole) return false;
      // The first case that fits decides: right behind a label Tab changes the indent, behind a
      // number typed twice it is typed, in a table it goes to another cell, and elsewhere it is
      // typed. Shift+Tab is never typed, but is used up all the same.
      if (selection_.empty() && dkTLIsBehindLabel(selection_))
        CommandRouter::get().Run(event.key() == Qt::Key_Tab ? Cmd::IndentParagraphs : Cmd::OutdentParagraphs);
      else if (event.key() == Qt::Key_Tab && !dkTLFindLabelTwice(selection_).empty())
        Type(QStringLiteral("\t"));  // which takes the number away that was typed behind the same one
      else if (!tableKeys_.GoOn(event.key() == Qt::Key_Backtab) && event.key() == Qt::Key_Tab)
        Type(QStringLiteral("\t"));
      return true;
    default:
      // takesKey has let through only letters, format keys and editing keys. The latter two are
      // dealt with by now, so what moveByKey doesn't know is a letter.
      if (moveByKey(event)) return true;
      Type(curled(event.text()));
      return true;
  }
}

// Who holds the key down only empties the cell.
bool TextEditor::takesRow(const QKeyEvent& event) {
  return !event.isAutoRepeat() && tableKeys_.TakeEmptyRow();
}

bool TextEditor::GoOnInList(const std::optional<VNKListPlace>& place) {
  if (!place) return false;
  // The caret has to be in the other text before the change, which works on the selection there.
  // The result tells that there was a place, not whether the change succeeded.
  Enter(place->at);
  change("Typing", [&place](DKTLSelection& at) { return place->BeginLine(at); });
  return true;
}

// ---- Moving

void TextEditor::moveTo(DKTLPlace place, bool extend) {
  // What is typed at the new place must not join the Undo step of what was typed at the old one.
  EndRun();
  // When extending, selection_.first stays where it is and only the other end moves. Otherwise
  // both ends meet at the new place.
  select(extend ? selection_.first : place.at, place);
  caret_.Show();
}

// The line above or below, in the same column.
DKTLPlace TextEditor::lineAway(int direction) {
  const DKTLStory& story = *selection_.story;
  const std::int64_t line = static_cast<std::int64_t>(dkTLLineOf(story, selection_.caret())) + direction;
  if (line < 0 || line >= static_cast<std::int64_t>(story.lines.size())) return selection_.caret();
  // Taken only at the first step and kept until another kind of move: going from column 120
  // through a short line still aims at 120 in the long line after it.
  if (!column_) column_ = dkTLGetColumn(story, selection_.caret());
  return dkTLPlaceInColumn(story, static_cast<std::uint32_t>(line), *column_);
}

// As many lines away as the window shows.
DKTLPlace TextEditor::windowAway(int direction) {
  const DKTLStory& story = *selection_.story;
  const CTalvekSevoView& view = frame_.GetSevoView();
  // Nine tenths of the window, so that some lines stay in sight, divided by the zoom to compare
  // with the distances of lines: 900 pixels at zoom 1.5 give 540.
  const double room = 0.9 * view.viewport()->height() / view.column().zoom();
  if (!column_) column_ = dkTLGetColumn(story, selection_.caret());
  std::int64_t line = dkTLLineOf(story, selection_.caret());
  const auto count = static_cast<std::int64_t>(story.lines.size());
  const auto at = [&](std::int64_t index) -> const DKTLLine& { return story.lines[static_cast<std::size_t>(index)]; };
  double passed = 0;
  while (line + direction >= 0 && line + direction < count && passed < room) {
    const DKTLLine &from = at(line), &to = at(line + direction);
    // Heights in different galleys can't be subtracted from each other, so the first line of
    // another galley counts with its own height.
    passed += from.galley == to.galley ? std::abs(from.y - to.y) : to.ascent - to.descent;
    line += direction;
  }
  return dkTLPlaceInColumn(story, static_cast<std::uint32_t>(line), *column_);
}

bool TextEditor::moveByKey(const QKeyEvent& event) {
  const DKTLStory& story = *selection_.story;
  const bool extend = event.modifiers() & Qt::ShiftModifier, far = event.modifiers() & Qt::ControlModifier;
  const std::uint32_t at = selection_.last, line = dkTLLineOf(story, selection_.caret());
  const bool keepsColumn = event.key() == Qt::Key_Up || event.key() == Qt::Key_Down || event.key() == Qt::Key_PageUp ||
                           event.key() == Qt::Key_PageDown;
  // A move to the side, or to an end of a line, chooses a new column for the next Up or Down.
  if (!keepsColumn) column_.reset();
  const bool collapses = !extend && !selection_.empty();
  int key = event.key();
  // Swapped where the text runs to the left, so that the cases below go by the order of the text:
  // there, Left on a selection leads to its end() rather than its begin().
  if ((key == Qt::Key_Left || key == Qt::Key_Right) && dkTLGoesLeft(story, selection_.caret()))
    key = key == Qt::Key_Left ? Qt::Key_Right : Qt::Key_Left;
  switch (key) {
    case Qt::Key_Left:
      // Ctrl comes first, so it goes a word on from the moving end even when something is
      // selected. Without Ctrl and Shift, a selection only collapses to its edge, with no further
      // step.
      moveTo(far         ? DKTLPlace{dkTLWordLeft(story, at)}
             : collapses ? DKTLPlace{selection_.begin()}
             : extend    ? DKTLPlace{dkTLStepLeft(story, at)}
                         : dkTLPlaceLeft(story, selection_.caret()),
             extend);
      return true;
    case Qt::Key_Right:
      moveTo(far         ? DKTLPlace{dkTLWordRight(story, at)}
             : collapses ? DKTLPlace{selection_.end()}
             : extend    ? DKTLPlace{dkTLStepRight(story, at)}
                         : dkTLPlaceRight(story, selection_.caret()),
             extend);
      return true;
    case Qt::Key_Up:
      moveTo(lineAway(-1), extend);
      return true;
    case Qt::Key_Down:
      moveTo(lineAway(1), extend);
      return true;
    case Qt::Key_PageUp:
      moveTo(windowAway(-1), extend);
      return true;
    case Qt::Key_PageDown:
      moveTo(windowAway(1), extend);
      return true;
    case Qt::Key_Home:
      moveTo(dkTLLineStart(story, far ? 0 : line), extend);
      return true;
    case Qt::Key_End:
      moveTo(far ? DKTLPlace{dkTLStoryEnd(story)} : dkTLLineEnd(story, line), extend);
      return true;
    default:
      return false;
  }
}

// ---- Input methods

void TextEditor::compose(const QInputMethodEvent& event) {
  // Where text only begins there is no story to renew; Type makes do without one.
  if (!fresh_ && !renew()) return;
  // Only shown at the caret, not part of the document until it is committed. An empty string takes
  // the last one away.
  caret_.composed = event.preeditString();
  if (event.replacementLength() > 0 && !fresh_) {
    // Counted from the caret: at 10, a start of -3 and a length of 3 select 7 to 10, which the
    // committed text then meets as the selection.
    const auto begin = static_cast<std::int64_t>(selection_.last) + event.replacementStart();
    const auto last = static_cast<std::int64_t>(dkTLStoryEnd(*selection_.story));
    const std::int64_t from = std::clamp<std::int64_t>(begin, 0, last);
    // Reckoned from the unclamped begin, or the range would grow: at 2, a start of -5 and a length
    // of 4 mean -3 to 1, which leaves 0 to 1.
    const std::int64_t to = std::clamp<std::int64_t>(begin + event.replacementLength(), 0, last);
    select(static_cast<std::uint32_t>(from), {static_cast<std::uint32_t>(to)});
  }
  if (!event.commitString().isEmpty()) Type(event.commitString());
  frame_.GetSevoView().viewport()->update();
}

QVariant TextEditor::inputState(Qt::InputMethodQuery query) const {
  // This and the rectangle need no story, so they are answered even where text only begins. For
  // the rest, eventFilter has called renew() before.
  if (query == Qt::ImEnabled) return true;
  if (query == Qt::ImCursorRectangle || query == Qt::ImAnchorRectangle)
    return caret_.GetPlace().translated(frame_.GetSevoView().viewport()->pos());
  if (fresh_) return {};
  const DKTLStory& story = *selection_.story;
  const std::uint32_t para = dkTLParaOf(story, selection_.last);
  // Paragraphs store only their ends, so one begins where the one before it ends, and the first at
  // 0.
  const std::uint32_t first = para ? story.paras[para - 1].end : 0;
  const auto textOf = [&](std::uint32_t from, std::uint32_t to) {
    return QString::fromStdU16String(dkTLGetStr(story, from, to));
  };
  switch (query) {
    case Qt::ImSurroundingText:
      // Input methods are told of the caret's paragraph only, without the sign that ends it.
      return textOf(first, story.paras[para].end - 1);
    case Qt::ImCursorPosition:
      // The length of the text before the caret, not a difference of places, because Qt counts in
      // UTF-16 units of the string given above.
      return textOf(first, selection_.last).size();
    case Qt::ImAnchorPosition:
      // An anchor in an earlier paragraph lies outside the string, and is told as its beginning,
      // 0.
      return textOf(first, std::max(first, selection_.first)).size();
    case Qt::ImCurrentSelection:
      return textOf(selection_.begin(), selection_.end());
    default:
      return {};
  }
}

bool TextEditor::eventFilter(QObject*, QEvent* event) {
  if (!IsOpen()) return false;
  // Keys are the text's while a page is drawn, too: they come when that has ended.
  if (event->type() == QEvent::ShortcutOverride) {
    // Accepting this makes Qt deliver the key as an ordinary key press instead of running the
    // shortcut that has it.
    if (!takesKey(*static_cast<QKeyEvent*>(event))) return false;
    event->accept();
    return true;
  }
  // What follows may read the story anew, and must not while the program is busy.
  if (CBusyScope::busy()) return false;
  switch (event->type()) {
    case QEvent::KeyPress: {  // before the focus goes on to the next control
      auto& key = *static_cast<QKeyEvent*>(event);
      return (key.key() == Qt::Key_Tab || key.key() == Qt::Key_Backtab) && OnKey(key);
    }
    case QEvent::InputMethod:
      compose(*static_cast<QInputMethodEvent*>(event));
      return true;
    case QEvent::InputMethodQuery: {
      auto* question = static_cast<QInputMethodQueryEvent*>(event);
      if (!fresh_ && !renew()) return false;
      // One event may ask several things, each a bit. After the highest bit the shift gives 0, and
      // the test of bit itself ends the loop then.
      for (unsigned bit = 1; bit && bit <= question->queries(); bit <<= 1) {
        const auto query = static_cast<Qt::InputMethodQuery>(bit);
        if (question->queries() & query) question->setValue(query, inputState(query));
      }
      question->accept();
      return true;
    }
    // Only painted anew; the view still gets the event.
    case QEvent::FocusIn:
    case QEvent::FocusOut:
      frame_.GetSevoView().viewport()->update();
      return false;
    default:
      return false;
  }
}
