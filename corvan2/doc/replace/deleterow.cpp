#include "corvan2/doc/replace/emptyrow.h"

#include <algorithm>
#include <optional>

#include "corvan2/doc/replace/deletetext.h"
#include "corvan2/flow/rows/emptycell.h"
#include "corvan2/flow/state/pagekinds.h"
#include "corvan2/flow/textboxes.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/readpage.h"
#include "corvan2/page/vnkpagetext.h"
#include "dkd/document/dkpage.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktreeedit.h"
#include "global/vnkerror.h"

// The row at a place, in a table where others have text, and this one has none.
static std::optional<Rect> findEmptyRow(DKPage* page, Point at) {
  const std::shared_ptr<const VNKPage> read = vnkPageRead(page);
  const auto grid =
      std::ranges::find_if(read->grids, [at](const VNKGrid& each) { return vnkGridFindCell(each, at) >= 0; });
  if (grid == read->grids.end()) return {};
  const VNKGridCell& cell = grid->cells[static_cast<std::size_t>(vnkGridFindCell(*grid, at))];
  const auto first = static_cast<std::size_t>(cell.row), end = first + static_cast<std::size_t>(cell.rowSpan);
  const Rect row{grid->rows[first], grid->box.left, grid->rows[end], grid->box.right};
  const DKPageText text = vnkPageGetText(page);
  bool others = false;
  for (std::size_t i = 0; i < text.boxes.size(); ++i) {
    if (!text.owners[i] || text.text[i] == u' ') continue;
    const Point middle = rectCentre(text.boxes[i]);
    if (rectHasPoint(row, middle)) return {};
    others |= rectHasPoint(grid->box, middle);
  }
  return others ? std::optional(row) : std::nullopt;
}

// What is left of texts that were emptied.
static std::vector<DKVisual*> findEmptied(DKPage* page, const Rect& row) {
  std::vector<DKVisual*> emptied;
  const DKGroup* root = dkPageGetContent(page)->root;
  for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    const auto* text = each->kind == DKVisualKind::Text ? static_cast<const DKText*>(each) : nullptr;
    if (text && text->pieceCount == 0 && rectHasPoint(row, {text->matrix.e, text->matrix.f})) emptied.push_back(each);
  }
  return emptied;
}

static int removeEmptied(DKPage* page, const Rect& row) {
  for (DKVisual* each : findEmptied(page, row))
    if (const int error = dkPageRemoveVisObject(page, each)) return error;
  return 0;
}

// A letter that stands there for a moment lets the row go as any other does.
int vnkPageTakeEmptyRow(DKPage* page, Point at) {
  constexpr double kUsualSize = 10;     // points
  constexpr std::size_t kFewTexts = 2;  // one may only have been typed by mistake, in a row that waits for text
  const std::optional<Rect> row = vnkPageKeepsPlaces(page) ? std::nullopt : findEmptyRow(page, at);
  if (!row || findEmptied(page, *row).size() < kFewTexts) return vnkErrorSet(VNK_NOT_IN_SCOPE, "There is no empty row");
  if (const int error = removeEmptied(page, *row)) return error;
  const std::optional<VNKEmptyCell> cell = vnkPageFindEmptyCell(page, at);
  if (!cell) return vnkErrorSet(VNK_NOT_IN_SCOPE, "There is no empty row");
  DKTLSelection letter;
  DKFont* font = cell->letters.font.value_or(dkDocGetDefaultFont(page->doc));
  const double size = cell->letters.size.value_or(kUsualSize);
  if (const int error = vnkPageNewTextBox(page, cell->room, font, size, u"x", letter)) return error;
  if (const int error = vnkBeginInCell(*cell, letter)) return error;
  letter.first = 0;
  const int error = vnkSelectionTakeOut(letter);
  return error ? error : removeEmptied(page, *row);
}
