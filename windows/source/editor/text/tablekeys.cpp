/*
 * Moves the caret from cell to cell and makes or removes table rows for a text editor. A key or
 * command takes the place of the caret, asks the table functions which cell or row is there, and
 * changes the document through an undoable edit. `made_` remembers the row made last and takes
 * part in later searches, since its cells may have no text to be found by. `line_` remembers where
 * a typed line began, so BeginLine has to come before a Tab can make a row of that line. New rows
 * are entered through enter().
 */
#include "editor/text/tablekeys.h"

#include <algorithm>

#include "corvan2/doc/replace/deleterow.h"
#include "corvan2/flow/rowbelow.h"
#include "corvan2/flow/rows/listrows.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dkclauses.h"
#include "dkd/edit/dktledit.h"
#include "dkd/security/dksecurity.h"
#include "editor/text/texteditor.h"
#include "global/vnkerror.h"
#include "sevo/document/docedit.h"
#include "sevo/shell/mainframe.h"
#include "utils/appservices.h"
#include "utils/msgbox.h"

namespace {

// `kStep` is more than a label: its translation is compared with the names of Undo steps to
// recognise a row made here, so every edit that makes a row has to use it.
constexpr char kStep[] = "Insert Row", kNoRoom[] = "There is no room here for another row.";
constexpr DocChange kChange{DocChange::Look | DocChange::Text};

}  // namespace

// None when the place is in no cell of that row, or when vnkEnterCell finds no empty cell there;
// the end of a text it may report is dropped.
std::optional<VNKEmptyCell> TableKeys::FindNewCell(DKPage* page, Point at) const {
  const std::optional<VNKCellArea> cell = vnkFindNewCell(page, at, made_);
  DKTLSelection end;
  return cell ? vnkEnterCell(*cell, end) : std::nullopt;
}

// Forward, a repeated number and a line that can become a row are tried before the search for the
// next cell. True means that the key is used up, even if nothing moved.
bool TableKeys::GoOn(bool back) {
  DKPage* page = dkDocGetPage(GetActiveDKDoc(), editor_.GetPage());
  if (!page) return false;
  // Behind a blank that ends a line the caret may stand in the next cell.
  const DKTLSelection* caret = editor_.GetSelection();
  if (caret && !back && takeNumberAgain(*caret)) return true;
  if (caret && !back && line_.IsRow(*caret)) {
    // On failure the line has got its tab already, or the edit did not go through, so the key must
    // do nothing more.
    if (!makeRowOfLine()) return true;
    // The caret now stands in the new row, so the selection, and below it the page, are fetched
    // again.
    caret = editor_.GetSelection();
    if (caret && !dkTLFindLabelTwice(*caret).empty()) return editor_.Type(QStringLiteral("\t")), true;
    if (caret && takeNumberAgain(*caret)) return true;
    page = dkDocGetPage(GetActiveDKDoc(), editor_.GetPage());  // it may be the next one
  }
  const Point at = caret ? vnkGetCaretPlace(*caret) : editor_.GetMark().at;
  const std::optional<VNKTableWay> way = vnkFindTableWay(page, at, back, made_);
  if (!way) return false;
  // A way without `to` has no further cell in that direction: forward a row is added, backward the
  // caret stays.
  if (way->to) return enter(*way->to);
  if (!back) addBelow(page, at);
  return true;
}

// Who types the number that the row has got already means that.
bool TableKeys::takeNumberAgain(const DKTLSelection& caret) {
  const DKTLSelection again = made_.FindNumberAgain(caret);
  if (again.empty()) return false;
  editor_.Select(again);
  return editor_.Change("Typing", [](DKTLSelection& at) { return dkTLSelectionDelete(at); });
}

void TableKeys::BeginLine() {
  if (const DKTLSelection* caret = editor_.GetSelection()) line_.Begin(*caret);
}

// Where no row can stand, or its words find no place there, the line stays as it was typed, and gets a tab.
bool TableKeys::makeRowOfLine() {
  // The caller must have checked that there is a selection. `make` reports 0 even when no row came
  // of it, and `made` carries the real outcome, so that the cleanup at the end can drop the step.
  istr words;
  bool made = false;
  const auto make = [&, at = *editor_.GetSelection()] {
    made = line_.MakeRow(at, made_, words) == 0 && vnkRowTakesWords(made_);
    vnkErrorClear();
    return 0;
  };
  if (!edit(make)) return false;
  if (made) {
    enter(made_.GetCell(made_.begin));
    // What stands beside a new line makes room for it once that has words.
    for (const QChar letter : QString::fromStdU16String(words)) editor_.Type(letter);
    const DKTLSelection* caret = editor_.GetSelection();
    // The row counts only if the text up to the caret ends with all the words, which shows that
    // each letter found its place.
    if (caret && dkTLGetStr(*caret->story, 0, caret->last).ends_with(words)) return true;
  }
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  // With "Typing" on top of "Insert Row" two steps go, with "Insert Row" on top just one.
  if (document.GetUndoName() != translated(kStep)) document.ForgetUndoStep();  // some of the words
  document.ForgetUndoStep();
  if (editor_.GetSelection()) editor_.Type(QStringLiteral("\t"));
  return false;
}

// A row that finds no room has moved others before that is known.
bool TableKeys::edit(const std::function<int()>& change) {
  // Lack of room is turned into success for Edit and remembered in `room`, so that what was moved
  // can be taken back here and people get one message.
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  const DKDoc* doc = GetActiveDKDoc();
  const std::uint64_t before = doc->changes;
  bool room = true;
  const auto changeWithRoom = [&] {
    const int error = change();
    room = error != VNK_NOT_IN_SCOPE;
    return room ? error : (vnkErrorClear(), 0);
  };
  if (document.Edit(kStep, DK_PERM_MODIFY, kChange, changeWithRoom, kNoRoom) && room) return true;
  // Without the comparison an edit that changed nothing would cost the user an earlier step.
  if (doc->changes != before) document.ForgetUndoStep();
  if (!room) showMessage(translated(kNoRoom));
  return false;
}

void TableKeys::addBelow(DKPage* page, Point at) {
  const auto add = [&] { return vnkPageAddRow(page, at, made_); };
  if (edit(add)) enter(made_.GetCell(made_.begin));
}

bool TableKeys::EndEmptyCell() {
  DKPage* page = dkDocGetPage(GetActiveDKDoc(), editor_.GetPage());
  const Point at = editor_.GetMark().at;
  const std::optional<VNKTableWay> next = page ? vnkFindTableWay(page, at, false, made_) : std::nullopt;
  if (!next) return false;
  // Points count upward, so a next cell whose top is below the caret is in a lower row. With the
  // caret at 500, a top of 490 adds a row, and one of 512 is in the same row and adds none.
  if (!next->to || next->to->box.top < at.y) addBelow(page, at);
  return true;
}

bool TableKeys::TakeEmptyRow() {
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  const TextEditor::Mark mark = editor_.GetMark();
  DKPage* page = dkDocGetPage(GetActiveDKDoc(), mark.page);
  if (!page || !document.CheckPermission(DK_PERM_MODIFY)) return false;
  // One that was just made goes as if it had never been, with what was typed there and deleted.
  const std::size_t typed = editor_.IsNew() ? 0 : 1;
  if (made_.Holds(page, mark.at) && made_.IsEmpty() && document.GetUndoName(typed) == translated(kStep)) {
    for (std::size_t i = 0; i <= typed; ++i) document.ForgetUndoStep();
    return true;
  }
  const std::uint64_t before = page->doc->changes;
  int error = 0;
  const auto take = [&] {
    error = vnkPageTakeEmptyRow(page, mark.at);
    return 0;
  };
  if (!document.Edit("Delete Row", DK_PERM_MODIFY, kChange, take)) return false;
  if (error) {
    vnkErrorClear();
    if (GetActiveDKDoc()->changes != before) document.ForgetUndoStep();  // what was left of its texts had gone
    return false;
  }
  // The row took its stories along, so the caret is looked for anew at the same place.
  editor_.SetMark({mark.page, mark.at});
  return true;
}

// Before the first letter only the row made last counts, and `filled` asks for text in it. With a
// selection `filled` plays no part: one galley in a cell is enough.
bool TableKeys::HasRow(bool filled) const {
  if (editor_.IsNew()) {
    const TextEditor::Mark mark = editor_.GetMark();
    DKPage* page = dkDocGetPage(GetActiveDKDoc(), mark.page);
    return page && made_.Holds(page, mark.at) && !(filled && made_.IsEmpty());
  }
  const DKTLSelection* caret = editor_.GetSelection();
  return caret && std::ranges::any_of(caret->story->galleys, &DKTLGalley::cell);
}

void TableKeys::InsertRow() {
  const TextEditor::Mark mark = editor_.GetMark();
  if (DKPage* page = dkDocGetPage(GetActiveDKDoc(), mark.page)) addBelow(page, mark.at);
}

void TableKeys::DeleteRow() {
  if (editor_.IsNew() && TakeEmptyRow()) return;
  const TextEditor::Mark mark = editor_.GetMark();
  DKPage* page = dkDocGetPage(GetActiveDKDoc(), mark.page);
  const auto take = [&] { return vnkPageDeleteRow(page, mark.at); };
  if (page && frame_.GetActiveDocument().Edit("Delete Row", DK_PERM_MODIFY, kChange, take,
                                              "This row cannot be deleted by itself."))
    editor_.SetMark({mark.page, mark.at});
}

bool TableKeys::EndRow() {
  const DKTLSelection* caret = editor_.GetSelection();
  if (!caret || !vnkEndsTableRow(*caret)) return false;
  // The selection is copied, as the edit may replace the one that `caret` points to.
  const auto add = [this, at = *caret] { return vnkEndTableRow(at, made_); };
  if (!edit(add)) return true;
  enter(made_.GetCell(made_.begin));
  if (made_.saysMore) BeginLine();
  return true;
}

// An empty cell gets a new text, one with text gets the caret at the place in `end`, and otherwise
// the list goes on in the line below, if the cell knows its place and base.
bool TableKeys::enter(const VNKCellArea& cell) {
  DKTLSelection end;
  if (const std::optional<VNKEmptyCell> empty = vnkEnterCell(cell, end)) {
    editor_.BeginIn(dkDocFindPage(cell.page->doc, cell.page->ref), *empty);
    return true;
  }
  if (end.story) return editor_.Enter(end), true;
  return cell.place && cell.base && editor_.GoOnInList(vnkFindLineBelow(cell.page, *cell.place, *cell.base));
}
