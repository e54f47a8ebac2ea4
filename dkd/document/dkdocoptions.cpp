/*
 * Reads and writes small settings of a document, most of them straight in its catalogue. The
 * opening place and page mode are translated between the PDF entries and the values of a dialog,
 * and are written only where they differ from what the document already says. Grid and guides live
 * in a private dictionary, and are checked when they are read, not when they are written. The
 * questions about forms, signatures and scripts look at the objects anew each time; the list of
 * recent fonts is held in the document's cache alone.
 */
#include "dkd/document/dkdocoptions.h"

#include <algorithm>
#include <cmath>
#include <ctime>
#include <iterator>
#include <unordered_set>

#include "dkd/document/dkchanges.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dklink.h"
#include "dkd/object/dknames.h"
#include "global/vnkfile.h"

namespace {

const DKName kGoTo = dkNameCreate("GoTo"), kShowGuides = dkNameCreate("ShowGuides"),
             kSnapToGrid = dkNameCreate("SnapToGrid"), kShowGrid = dkNameCreate("ShowGrid"),
             kGridSpacing = dkNameCreate("GridSpacing"), kGridDivisions = dkNameCreate("GridDivisions"),
             kDisplayUnits = dkNameCreate("DisplayUnits");

// The place in this table is the value of DKPageMode, so both have to keep the same order. The
// nullptr stands for None, which has no entry in the file.
const DKName kPageModes[] = {nullptr, dkNameCreate("UseOutlines"), dkNameCreate("UseThumbs"),
                             dkNameCreate("UseAttachments"), dkNameCreate("UseOC")};
struct RecentFonts {
  std::vector<istr> names;
};

bool sameAction(const DKOpenAction& a, const DKOpenAction& b) {
  // The zoom matters for Zoom alone, and small differences from rounding are ignored: 1.25 and
  // 1.2504 are the same, 1.25 and 1.251 are not.
  return a.page == b.page && a.fit == b.fit && (a.fit != DKOpenAction::Zoom || std::fabs(a.zoom - b.zoom) < 0.0005);
}

void putOpenAction(DKDoc* doc, const DKOpenAction& action) {
  const DKPage* page = dkDocGetPage(doc, action.page);
  const bool plain = action.fit == DKOpenAction::Default;
  // The first page in the reader's own view is what happens without an entry, so none is written.
  // A page that does not exist removes the entry too.
  if (!page || (plain && action.page == 0)) {
    dkDictRemove(doc->catalog, DKN.OpenAction);
    return;
  }
  DKDest dest;
  if (!dkDocGetOpenDest(doc, dest) || dest.page != action.page) dest = {};  // a place on the page stays
  dest.page = action.page;
  // DKOpenAction::Fit is one ahead of DKDest::Fit, as its 0 is the reader's choice: Width, 5,
  // becomes 4. That choice on a later page is written as Zoom with a zoom of 0, which
  // dkDocGetOpenAction turns back into Default.
  dest.fit = static_cast<DKDest::Fit>((plain ? DKOpenAction::Zoom : action.fit) - 1);
  dest.view = page->cropBox;
  dest.zoom = plain ? 0 : action.zoom;
  DKDict* dict = dkDictCreate(doc, doc->pool);
  dkDictPut(dict, DKN.S, DKObj(kGoTo));
  dkDictPut(dict, DKN.D, DKObj(dkDestToArray(doc, dest)));
  dkDictPut(doc->catalog, DKN.OpenAction, DKObj::Ref(dkDocAddObj(doc, DKObj(dict))));
}

}  // namespace

bool dkDocGetOpenDest(DKDoc* doc, DKDest& dest) {
  DKObj value = dkDictGet(doc->catalog, DKN.OpenAction);
  // The entry is either a destination itself or an action that holds one under D. Actions other
  // than GoTo lead to no place in this document, so the answer is false.
  if (value.type == DKType::Dict) {
    if (!dkDictGet(value.dict, DKN.S).isName(kGoTo)) return false;
    value = dkDictGet(value.dict, DKN.D);
  }
  return dkDocReadDest(doc, value, dest);
}

DKOpenAction dkDocGetOpenAction(DKDoc* doc) {
  DKOpenAction action;
  DKDest dest;
  if (!dkDocGetOpenDest(doc, dest)) return action;
  action.page = dest.page;
  action.fit = static_cast<DKOpenAction::Fit>(dest.fit + 1);
  // Written as a negation so that a zoom that is not a number becomes Default as well, like 0 and
  // negative ones.
  if (action.fit == DKOpenAction::Zoom && !(dest.zoom > 0)) action.fit = DKOpenAction::Default;
  if (action.fit == DKOpenAction::Zoom) action.zoom = dest.zoom;
  return action;
}

DKPageMode dkDocGetPageMode(DKDoc* doc) {
  const DKName mode = dkDictGetName(doc->catalog, DKN.PageMode);
  const auto found = mode ? std::find(std::begin(kPageModes), std::end(kPageModes), mode) : std::begin(kPageModes);
  // A mode that the table does not have is reported as None.
  return found == std::end(kPageModes) ? DKPageMode::None : static_cast<DKPageMode>(found - std::begin(kPageModes));
}

bool dkDocSetOpenAction(DKDoc* doc, const DKOpenAction& action, DKPageMode mode) {
  // Both are compared before anything is written. An opening place that reads the same is left
  // alone, which keeps details that DKOpenAction cannot hold, such as a position on the page. Two
  // differences together count as one change.
  const bool sameStart = sameAction(action, dkDocGetOpenAction(doc)), sameMode = mode == dkDocGetPageMode(doc);
  if (sameStart && sameMode) return false;
  if (!sameStart) putOpenAction(doc, action);
  if (!sameMode && mode == DKPageMode::None)
    dkDictRemove(doc->catalog, DKN.PageMode);
  else if (!sameMode)
    dkDictPut(doc->catalog, DKN.PageMode, DKObj(kPageModes[static_cast<int>(mode)]));
  dkDocSetModified(doc);
  return true;
}

DKDocOptions dkDocReadOptions(DKDoc* doc) {
  const DKDict* dict = dkDocGetPrivateDict(doc, false);
  DKDocOptions options;
  options.showGuides = dkDictGet(dict, kShowGuides).asBool();
  options.snapToGrid = dkDictGet(dict, kSnapToGrid).asBool();
  options.showGrid = dkDictGet(dict, kShowGrid).asBool();
  options.gridSpacing = dkDictGetReal(dict, kGridSpacing, options.gridSpacing);
  // A spacing out of range falls back to 72 and is not moved to the nearest limit: 0.05 becomes
  // 72, not 0.1. The negation catches values that are not numbers.
  if (!(options.gridSpacing >= 0.1 && options.gridSpacing <= 14400)) options.gridSpacing = 72;
  // Limited while it still has 64 bits, so that a huge number cannot wrap in the cast: 0 becomes
  // 1, 5000 becomes 1000, and a missing entry 8.
  options.gridDivisions = static_cast<int>(std::clamp<std::int64_t>(dkDictGetInt(dict, kGridDivisions, 8), 1, 1000));
  if (const DKName units = dkDictGetName(dict, kDisplayUnits)) options.displayUnits = units->view();
  return options;
}

void dkDocWriteOptions(DKDoc* doc, const DKDocOptions& options) {
  DKDict* dict = dkDocGetPrivateDict(doc, true);
  dkDictPut(dict, kShowGuides, DKObj(options.showGuides));
  dkDictPut(dict, kSnapToGrid, DKObj(options.snapToGrid));
  dkDictPut(dict, kShowGrid, DKObj(options.showGrid));
  dkDictPut(dict, kGridSpacing, DKObj(options.gridSpacing));
  dkDictPut(dict, kGridDivisions, DKObj(options.gridDivisions));
  // Empty units leave those that were stored before; they don't remove them.
  if (!options.displayUnits.empty()) dkDictPut(dict, kDisplayUnits, DKObj(dkNameCreate(options.displayUnits)));
}

bool dkDocIsMarked(DKDoc* doc) {
  return dkDictGet(dkDictGetDict(doc->catalog, DKN.MarkInfo), DKN.Marked).asBool();
}

bool dkDocIsLinearized(DKDoc* doc) {
  // The dictionary that says so comes first in the file, and holds the file's length.
  const DKXRefEntry* first = nullptr;
  for (const DKXRefEntry& entry : doc->xref.entries) {
    if (entry.kind == DKXRefEntry::InFile && (!first || entry.place < first->place)) first = &entry;
  }
  if (!first) return false;
  // The table is indexed by object number, so the distance from its start is the number.
  const auto number = static_cast<std::uint32_t>(first - doc->xref.entries.data());
  const DKDict* dict = dkDocGetObj(doc, dkRefMake(number, first->generation)).asDict();
  return dkDictGet(dict, DKN.Linearized).isNumber() &&
         dkDictGetInt(dict, DKN.L) == static_cast<std::int64_t>(doc->source->size());
}

bool dkDocHasFormFields(DKDoc* doc) {
  return dkArrayGetCount(dkDictGetArray(dkDictGetDict(doc->catalog, DKN.AcroForm), DKN.Fields)) > 0;
}

bool dkDocHasXFA(DKDoc* doc) {
  return dkDictFind(dkDictGetDict(doc->catalog, DKN.AcroForm), DKN.XFA);
}

void dkDocRemoveXFA(DKDoc* doc) {
  static const DKName kNeedsRendering = dkNameCreate("NeedsRendering");
  dkDictRemove(dkDictGetDict(doc->catalog, DKN.AcroForm), DKN.XFA);
  // This entry asks a reader to build the pages from the XFA form, which is gone now.
  dkDictRemove(doc->catalog, kNeedsRendering);
}

bool dkDocIsSigned(DKDoc* doc) {
  std::vector<const DKDict*> open{dkDictGetDict(doc->catalog, DKN.AcroForm)};
  // Holds nullptr from the start, so that missing dictionaries are skipped by the same check as
  // fields met before. That check also ends the walk when Kids lead back to a parent.
  std::unordered_set<const DKDict*> seen{nullptr};
  while (!open.empty()) {
    const DKDict* field = open.back();
    open.pop_back();
    if (!seen.insert(field).second) continue;
    // A signature's dictionary is the value of its field and names the signed bytes in ByteRange;
    // a signature field still to be signed has no such value.
    if (dkDictFind(dkDictGetDict(field, DKN.V), DKN.ByteRange)) return true;
    for (const DKName children : {DKN.Fields, DKN.Kids}) {
      const DKArray* list = dkDictGetArray(field, children);
      for (std::uint32_t i = 0; i < dkArrayGetCount(list); ++i) open.push_back(dkArrayGet(list, i).asDict());
    }
  }
  return false;
}

bool dkDocHasJavaScript(DKDoc* doc) {
  static const DKName kWorkedOut = dkNameCreate("CO");  // in this order, by a script of each field
  // Two places are looked at: the document's named scripts, of which the mere entry is enough, and
  // the order of calculation, which has to list at least one field.
  return dkDictFind(dkDictGetDict(doc->catalog, DKN.Names), DKN.JavaScript) ||
         dkArrayGetCount(dkDictGetArray(dkDictGetDict(doc->catalog, DKN.AcroForm), kWorkedOut)) > 0;
}

void dkDocAddRecentlyAddedFontName(DKDoc* doc, istrview name) {
  std::vector<istr>& names = dkDocCache<RecentFonts>(doc).names;
  // Taken out before it is put in front, so a name that is added again moves up and stands in the
  // list once.
  names.erase(std::remove(names.begin(), names.end(), name), names.end());
  names.emplace(names.begin(), name);
}

const std::vector<istr>& dkDocGetRecentlyAddedFontNames(DKDoc* doc) {
  return dkDocCache<RecentFonts>(doc).names;
}
