/*
 * Holds what the text layout knows of a document: switches, waiting fits and a counter in a state
 * kept for each document, and marks in the file that tell whether its stored layout still holds.
 * That layout is valid while the date in the information dictionary equals its copy in the private
 * one, and kValidStructure can take single pages out. Fits are collected while queuing is on and
 * carried out by dkDocRunAutoFit.
 */
#include "dkd/document/dklayoutinfo.h"

#include <algorithm>
#include <unordered_map>
#include <utility>
#include <vector>

#include "dkd/document/dkchanges.h"
#include "dkd/document/dkpage.h"
#include "dkd/document/dksettings.h"
#include "dkd/object/dknames.h"
#include "global/vnkutils.h"

namespace {

const DKName kMaxGID = dkNameCreate("MaxGID"), kGIDArray = dkNameCreate("GIDArray"),
             kValidStructure = dkNameCreate("VNKValidStructure");
// Leaves room to count on below 2^31 - 1, which is 2147483647.
constexpr std::int64_t kMostGIDs = 2'000'000'000;

struct WaitingFit {
  const void* galley;
  std::function<void()> fit;
};

struct LayoutState {
  bool ocrCorrection = false, hyphenation = true;
  bool queuesFits = false;
  std::vector<WaitingFit> fits;
  std::int64_t greatestGID = -1;  // -1 until it is asked for
};

LayoutState& stateOf(DKDoc* doc) {
  return dkDocCache<LayoutState>(doc);
}

// Numbers of frames keep 32 bits, whatever a file says.
std::int64_t& greatestGID(DKDoc* doc) {
  std::int64_t& greatest = stateOf(doc).greatestGID;
  // The file is asked once; from then on the cached number counts, and callers change it through
  // the reference.
  if (greatest < 0)
    greatest = std::clamp<std::int64_t>(dkDictGetInt(dkDocGetPrivateDict(doc, false), kMaxGID), 0, kMostGIDs);
  return greatest;
}

std::string_view infoDate(DKDoc* doc) {
  return dkDictGet(dkDocGetInfoDict(doc, false), DKN.ModDate).asString();
}

}  // namespace

// ---- How text is shown and edited

void dkDocSetOCRCorrectionMode(DKDoc* doc, bool on) {
  stateOf(doc).ocrCorrection = on;
}
bool dkDocGetOCRCorrectionMode(DKDoc* doc) {
  return stateOf(doc).ocrCorrection;
}

void dkDocSetHyphenation(DKDoc* doc, bool on) {
  stateOf(doc).hyphenation = on;
}

bool dkDocGetHyphenation(DKDoc* doc) {
  return stateOf(doc).hyphenation;
}

// ---- Fitting text

bool dkDocQueueAutoFit(DKDoc* doc, const void* galley, std::function<void()> fit) {
  LayoutState& state = stateOf(doc);
  if (!state.queuesFits) return false;
  // A second fit for the same galley is dropped and the first one kept, yet the answer is still
  // true.
  const bool waits =
      std::ranges::any_of(state.fits, [galley](const WaitingFit& each) { return each.galley == galley; });
  if (!waits) state.fits.push_back({galley, std::move(fit)});
  return true;
}

void dkDocRunAutoFit(DKDoc* doc) {
  LayoutState& state = stateOf(doc);
  // Queuing ends and the list is emptied before the first fit runs. A fit that asks for another
  // one then gets false, and the list being walked does not change.
  state.queuesFits = false;
  for (const WaitingFit& each : std::exchange(state.fits, {})) each.fit();
}

bool dkDocSetAutoFitQueuing(DKDoc* doc, bool on) {
  return std::exchange(stateOf(doc).queuesFits, on);
}

// ---- The layout in the file

bool dkDocLayoutInfoValid(DKDoc* doc) {
  const std::string_view stored = dkDictGet(dkDocGetPrivateDict(doc, false), DKN.ModDate).asString();
  return !stored.empty() && stored == infoDate(doc);
}

bool dkPageHasValidStructure(const DKPage* page) {
  // A page without the mark counts as valid, hence the default of 1.
  return dkDocLayoutInfoValid(page->doc) && dkDictGetInt(page->dict, kValidStructure, 1) != 0;
}

void dkPageSetValidStructure(DKPage* page, bool valid) {
  dkDocSetValidStructure(page->doc, page->dict, valid);
}

void dkDocSetValidStructure(DKDoc* doc, DKDict* page, bool valid) {
  const bool others = dkDocLayoutInfoValid(doc);
  if (!valid) {
    // When the whole layout is void already, no page needs a mark.
    if (others) dkDictPut(page, kValidStructure, DKObj(0));
    return;
  }
  if (!others) {
    // From now on the file's date counts for all pages, so those whose layout is old have to say so.
    for (const DKPageSlot& slot : doc->pages) {
      DKDict* dict = dkDocGetObj(doc, slot.ref).asDict();
      if (dkPageHasFrames(dict)) dkDictPut(dict, kValidStructure, DKObj(0));
    }
    // Two empty dates do not count as valid, so there has to be one before it is copied.
    if (infoDate(doc).empty()) dkDocSetModDate(doc);
    dkDictPut(dkDocGetPrivateDict(doc, true), DKN.ModDate, dkDictGet(dkDocGetInfoDict(doc, false), DKN.ModDate));
  }
  // After the loop, which may have marked this page as well.
  dkDictRemove(page, kValidStructure);
}

void dkDocSetModDate(DKDoc* doc) {
  // Asked before the date changes, for afterwards the two dates differ and nothing would be valid.
  // When the layout is not kept, the private date is removed, so that it cannot match.
  const bool keep = dkDocLayoutInfoValid(doc) && dkSettings().storeLayoutInfo;
  const DKObj date(dkStringCreate(doc->pool, pdDateNow()));
  dkDictPut(dkDocGetInfoDict(doc, true), DKN.ModDate, date);
  DKDict* own = dkDocGetPrivateDict(doc, false);
  if (keep)
    dkDictPut(own, DKN.ModDate, date);
  else if (own)
    dkDictRemove(own, DKN.ModDate);
}

std::int64_t dkDocNextGID(DKDoc* doc) {
  return ++greatestGID(doc);
}
void dkDocReserveGID(DKDoc* doc, std::int64_t gid) {
  std::int64_t& greatest = greatestGID(doc);
  greatest = std::max(greatest, gid);
}
void dkDocKeepGIDs(DKDoc* doc) {
  const std::int64_t greatest = greatestGID(doc);
  DKDict* dict = dkDocGetPrivateDict(doc, true);
  if (dkDictGetInt(dict, kMaxGID) != greatest) dkDictPut(dict, kMaxGID, DKObj(greatest));
}

bool dkPageHasFrames(const DKDict* page) {
  return dkDictFind(page, kGIDArray) != nullptr;
}

static bool hasGID(const DKDict* page, std::int64_t gid) {
  const DKArray* gids = dkDictGetArray(page, kGIDArray);
  return gids && std::any_of(gids->begin(), gids->end(),
                             [gid](const DKObj& each) { return each.type == DKType::Int && each.integer == gid; });
}

void dkDocNoteGID(DKDoc* doc, DKRef page, std::int64_t gid) {
  DKDict* dict = dkDocGetObj(doc, page).asDict();
  if (dict && !hasGID(dict, gid)) dkArrayAppend(dkDictMakeArray(dict, kGIDArray), DKObj(gid));
}

int dkDocFindPageByGID(DKDoc* doc, std::int64_t gid) {
  const auto found = std::ranges::find_if(
      doc->pages, [&](const DKPageSlot& slot) { return hasGID(dkDocGetObj(doc, slot.ref).asDict(), gid); });
  return found == doc->pages.end() ? -1 : static_cast<int>(found - doc->pages.begin());
}
