#include "editor/text/tablekeys.h"

#include "corvan2/flow/rowbelow.h"
#include "corvan2/flow/rows/listrows.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dkclauses.h"
#include "dkd/edit/dktledit.h"
#include "dkd/security/dksecurity.h"
#include "editor/text/texteditor.h"
#include "sevo/document/docedit.h"
#include "sevo/shell/mainframe.h"
#include "utils/appservices.h"

namespace {

constexpr char kStep[] = "Insert Row", kNoRoom[] = "There is no room here for another row.";
constexpr DocChange kChange{DocChange::Look | DocChange::Text};

}  // namespace

bool TableKeys::GoOn(bool back) {
  DKPage* page = dkDocGetPage(GetActiveDKDoc(), editor_.GetPage());
  if (!page) return false;
  // Behind a blank that ends a line the caret may stand in the next cell.
  const DKTLSelection* caret = editor_.GetSelection();
  if (caret && !back && takeNumberAgain(*caret)) return true;
  if (caret && !back && line_.IsRow(*caret)) {
    if (!makeRowOfLine()) return true;
    caret = editor_.GetSelection();
    if (caret && !dkTLFindLabelTwice(*caret).empty()) return editor_.Type(QStringLiteral("\t")), true;
    if (caret && takeNumberAgain(*caret)) return true;
    page = dkDocGetPage(GetActiveDKDoc(), editor_.GetPage());  // it may be the next one
  } else if (caret && !back && !made_.Holds(page, vnkGetCaretPlace(*caret)) && vnkIsInNewRow(*caret)) {
    return false;
  }
  const Point at = caret ? vnkGetCaretPlace(*caret) : editor_.GetMark().at;
  const std::optional<VNKTableWay> way = vnkFindTableWay(page, at, back, made_);
  if (!way) return false;
  if (way->to)
    enter(*way->to);
  else if (!back)
    addBelow(page, at);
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

bool TableKeys::makeRowOfLine() {
  istr words;
  const auto make = [&, at = *editor_.GetSelection()] { return line_.MakeRow(at, made_, words); };
  if (!edit(make)) return false;
  enter(made_.GetCell(made_.begin));
  // What stands beside a new line makes room for it once that has words.
  for (const QChar letter : QString::fromStdU16String(words)) editor_.Type(letter);
  if (editor_.GetSelection()) return true;
  // Nobody can go on there, and the next letters would be commands: the words stay where they were typed.
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  const QString step = translated(kStep);
  while (document.CanUndo() && document.GetUndoName() != step) document.ForgetUndoStep();
  document.ForgetUndoStep();
  if (editor_.GetSelection()) editor_.Type(QStringLiteral("\t"));
  return false;
}

// A row that finds no room has moved others before that is known.
bool TableKeys::edit(const std::function<int()>& change) {
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  const DKDoc* doc = GetActiveDKDoc();
  const std::uint64_t before = doc->changes;
  if (document.Edit(kStep, DK_PERM_MODIFY, kChange, change, kNoRoom)) return true;
  if (doc->changes != before) document.ForgetUndoStep();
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
  if (!next->to || next->to->box.top < at.y) addBelow(page, at);
  return true;
}

bool TableKeys::EndRow() {
  const DKTLSelection* caret = editor_.GetSelection();
  if (!caret || !vnkEndsTableRow(*caret)) return false;
  const auto add = [this, at = *caret] { return vnkEndTableRow(at, made_); };
  if (!edit(add)) return true;
  enter(made_.GetCell(made_.begin));
  if (made_.saysMore) BeginLine();
  return true;
}

void TableKeys::enter(const VNKCellArea& cell) {
  DKTLSelection end;
  if (const std::optional<VNKEmptyCell> empty = vnkEnterCell(cell, end))
    editor_.BeginIn(dkDocFindPage(cell.page->doc, cell.page->ref), *empty);
  else if (end.story)
    editor_.Enter(end);
  else if (cell.place && cell.base)
    editor_.GoOnInList(vnkFindLineBelow(cell.page, *cell.place, *cell.base));
}
