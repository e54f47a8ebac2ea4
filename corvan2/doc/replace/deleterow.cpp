/*
 * Takes the row at a place out of a table, whether it has text or not. Both entries look it up
 * with findRow. If it has letters, the texts that own them are handed over to be taken out; if
 * not, a letter is put into an empty cell and taken out again, so that the row goes the same way.
 * Texts that were emptied are removed before and after that.
 */
#include "corvan2/doc/replace/deleterow.h"

#include <algorithm>
#include <optional>
#include <unordered_set>
#include <vector>

#include "corvan2/doc/replace/deletetext.h"
#include "corvan2/flow/rows/emptycell.h"
#include "corvan2/flow/state/pagekinds.h"
#include "corvan2/flow/textboxes.h"
#include "corvan2/flow/tree/takenodes.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/readpage.h"
#include "corvan2/page/vnkpagetext.h"
#include "dkd/document/dkpage.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktreeedit.h"
#include "global/vnkerror.h"

namespace {

// The letters are indexes into text, so the two have to stay together.
struct Row {
  Rect box;
  DKPageText text;                   ///< of its page
  std::vector<std::size_t> letters;  ///< its own
};

}  // namespace

// The row at a place, in a table where others have text.
static std::optional<Row> findRow(DKPage* page, Point at) {
  if (vnkPageKeepsPlaces(page)) return {};
  const std::shared_ptr<const VNKPage> read = vnkPageRead(page);
  const auto grid =
      std::ranges::find_if(read->grids, [at](const VNKGrid& each) { return vnkGridFindCell(each, at) >= 0; });
  if (grid == read->grids.end()) return {};
  const VNKGridCell& cell = grid->cells[static_cast<std::size_t>(vnkGridFindCell(*grid, at))];
  const auto first = static_cast<std::size_t>(cell.row), end = first + static_cast<std::size_t>(cell.rowSpan);
  // The list rows holds edges: a cell at row 2 that spans 2 reaches from rows[2] to rows[4], and
  // all it spans counts as one row.
  Row row{{grid->rows[first], grid->box.left, grid->rows[end], grid->box.right}, vnkPageGetText(page), {}};
  bool others = false;
  for (std::size_t i = 0; i < row.text.boxes.size(); ++i) {
    if (!row.text.owners[i] || row.text.text[i] == u' ') continue;
    const Point middle = rectCentre(row.text.boxes[i]);
    // The middle decides, so a letter that sticks out over an edge belongs to one side only.
    if (rectHasPoint(row.box, middle))
      row.letters.push_back(i);
    else
      others |= rectHasPoint(grid->box, middle);
  }
  return others ? std::optional(std::move(row)) : std::nullopt;
}

// What is left of texts that were emptied.
static std::vector<DKVisual*> findEmptied(DKPage* page, const Rect& row) {
  std::vector<DKVisual*> emptied;
  const DKGroup* root = dkPageGetContent(page)->root;
  for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    const auto* text = each->kind == DKVisualKind::Text ? static_cast<const DKText*>(each) : nullptr;
    // An empty text has no letters to tell its place, so the origin of its matrix does.
    if (text && text->pieceCount == 0 && rectHasPoint(row, {text->matrix.e, text->matrix.f})) emptied.push_back(each);
  }
  return emptied;
}

// All are collected before the first one is removed, as the walk through the tree couldn't go on
// from a node that has left it.
static int removeEmptied(DKPage* page, const Rect& row) {
  for (DKVisual* each : findEmptied(page, row))
    if (const int error = dkPageRemoveVisObject(page, each)) return error;
  return 0;
}

// A letter that stands there for a moment lets the row go as any other does.
static int takeWithoutText(DKPage* page, Point at, const Rect& row) {
  constexpr double kUsualSize = 10;  // points
  if (const int error = removeEmptied(page, row)) return error;
  const std::optional<VNKEmptyCell> cell = vnkPageFindEmptyCell(page, at);
  if (!cell) return vnkErrorSet(VNK_NOT_IN_SCOPE, "There is no empty row");
  DKTLSelection letter;
  DKFont* font = cell->letters.font.value_or(dkDocGetDefaultFont(page->doc));
  const double size = cell->letters.size.value_or(kUsualSize);
  if (const int error = vnkPageNewTextBox(page, cell->room, font, size, u"x", letter)) return error;
  if (const int error = vnkBeginInCell(*cell, letter)) return error;
  letter.first = 0;
  const int error = vnkSelectionTakeOut(letter);
  return error ? error : removeEmptied(page, row);
}

// Refuses before anything on the page has changed, unless the row has no letters and at least two
// emptied texts.
int vnkPageTakeEmptyRow(DKPage* page, Point at) {
  constexpr std::size_t kFewTexts = 2;  // one may only have been typed by mistake, in a row that waits for text
  const std::optional<Row> row = findRow(page, at);
  if (!row || !row->letters.empty() || findEmptied(page, row->box).size() < kFewTexts)
    return vnkErrorSet(VNK_NOT_IN_SCOPE, "There is no empty row");
  return takeWithoutText(page, at, row->box);
}

int vnkPageDeleteRow(DKPage* page, Point at) {
  const std::optional<Row> row = findRow(page, at);
  if (!row) return vnkErrorSet(VNK_NOT_IN_SCOPE, "There is no row");
  // Here the row was asked for, so it may go without any emptied texts in it.
  if (row->letters.empty()) return takeWithoutText(page, at, row->box);
  std::unordered_set<const DKVisual*> texts;
  // Many letters share one text, and the set keeps each only once.
  for (const std::size_t i : row->letters) texts.insert(row->text.owners[i]);
  return vnkPageTakeNodes(page, texts);
}
