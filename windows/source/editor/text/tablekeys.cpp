#include "editor/text/tablekeys.h"

#include "corvan2/flow/beginedit.h"
#include "corvan2/flow/emptycell.h"
#include "corvan2/flow/stories.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dktledit.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/security/dksecurity.h"
#include "editor/text/texteditor.h"
#include "global/vnkerror.h"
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
  const Point at = caret ? vnkGetCaretPlace(*caret) : editor_.GetMark().at;
  const std::optional<VNKTableWay> way = vnkFindTableWay(page, at, back, made_);
  if (!way) return false;
  if (way->to) {
    enter(*way->to);
  } else if (!back) {
    const auto add = [&] { return vnkPageAddRow(page, at, made_); };
    if (frame_.GetActiveDocument().Edit(kStep, DK_PERM_MODIFY, kChange, add, kNoRoom)) enter(made_.GetCell(0));
  }
  return true;
}

bool TableKeys::EndRow() {
  const DKTLSelection* caret = editor_.GetSelection();
  if (!caret || !vnkEndsTableRow(*caret)) return false;
  const auto add = [&, at = *caret]() mutable {
    // The line was asked for by the Return before.
    if (const int error = vnkChangeStory(*at.story, [&at](DKTLStory&) { return dkTLDeleteChar(at, true); }))
      return error;
    return vnkPageAddRow(at.story->galleys.front().page, vnkGetCaretPlace(at), made_);
  };
  if (frame_.GetActiveDocument().Edit(kStep, DK_PERM_MODIFY, kChange, add, kNoRoom)) enter(made_.GetCell(0));
  return true;
}

void TableKeys::enter(const VNKCellArea& cell) {
  if (const std::optional<VNKEmptyCell> empty = vnkPageGetEmptyCell(cell.page, cell.table, cell.box))
    return editor_.BeginIn(dkDocFindPage(cell.page->doc, cell.page->ref), *empty);
  std::vector<DKTLStory*> stories;
  if (vnkPageBeginEdit(cell.page, stories)) return vnkErrorClear();
  if (!vnkPageKeepCell(cell.page, rectCentre(cell.box), stories)) return;
  const std::uint32_t end = dkTLStoryEnd(*stories.back());
  editor_.Enter({stories.back(), end, end, false});
}
