#include "corvan2/page/readpage.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <unordered_map>
#include <utility>

#include "corvan2/page/basics/annots.h"
#include "corvan2/page/basics/pagestate.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/frames/cells.h"
#include "corvan2/page/frames/galleyinfo.h"
#include "corvan2/page/frames/readingorder.h"
#include "corvan2/page/frames/valuerows.h"
#include "corvan2/page/lines/boldcopies.h"
#include "corvan2/page/lines/directions.h"
#include "corvan2/page/lines/lettercolumns.h"
#include "corvan2/page/lines/storedgalleys.h"
#include "corvan2/page/lines/vnkline.h"
#include "corvan2/page/lines/vnkword.h"
#include "corvan2/page/paragraphs/vnkpara.h"
#include "corvan2/page/sheet/lookaround.h"
#include "corvan2/page/tables/knowncells.h"
#include "corvan2/page/tables/tables.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dkpageredact.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/layout/dkgalleyio.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "global/vnkerror.h"

static std::vector<VNKAnnot> areasOn(const DKPage* page, VNKAnnotKind kind) {
  const int number = dkDocFindPage(page->doc, page->ref);
  std::vector<VNKAnnot> areas = number < 0 ? std::vector<VNKAnnot>() : vnkPageReadAnnots(page->doc, number);
  std::erase_if(areas, [kind](const VNKAnnot& each) { return vnkAnnotGetKind(each.annot) != kind; });
  return areas;
}

std::vector<Rect> vnkPageGetZones(const DKPage* page) {
  constexpr double kLeast = 4;  // points in both directions
  std::vector<Rect> zones;
  for (const VNKAnnot& each : areasOn(page, VNKAnnotKind::Zone))
    if (each.rect.width() >= kLeast || each.rect.height() >= kLeast) zones.push_back(each.rect);
  return zones;
}

static void readFields(VNKPage& page) {
  for (int i = 0; i < dkPageGetAnnotCount(page.page); ++i) {
    const DKDict* annot = dkPageGetAnnot(page.page, i);
    Rect rect;
    if (dkDictGetName(annot, DKN.Subtype) == DKN.Widget && dkAnnotGetRect(annot, rect) && rectArea(rect) > 1)
      page.fields.push_back(rect);
  }
}

// Boxes that tell what is read together, each with a number.
static void readOrder(VNKPage& page) {
  constexpr double kTouches = 0.1;  // points
  for (const VNKAnnot& each : areasOn(page.page, VNKAnnotKind::Order)) {
    int number = 0;
    if (dkLinkGetActionFlags(each.annot, number)) vnkErrorClear();
    Rect area = each.rect;
    rectGrow(area, kTouches, kTouches);
    for (VNKGalley& galley : page.galleys)
      if (galley.order == 0 && rectOverlap(dkRectTransform(galley.box, page.turns[galley.turn]), area))
        galley.order = std::clamp(number, 0, 10'000) + 1;
  }
}

// A table may have more letters than the text around it, and smaller ones. Small print and titles are no running text.
static double findMainSize(const VNKPage& page) {
  constexpr double kTitle = 1.5;       // times the size of most letters
  std::map<int, double> widths, text;  // by size in quarters of points
  const auto add = [](std::map<int, double>& to, const VNKLine& line) {
    if (!line.running) to[static_cast<int>(std::lround(line.size * 4))] += line.right - line.left;
  };
  const auto findMost = [](const std::map<int, double>& from) {
    const auto most = std::ranges::max_element(from, {}, [](const auto& each) { return each.second; });
    return most == from.end() ? 0 : most->first / 4.0;
  };
  for (const VNKLine& line : page.lines) add(widths, line);
  for (const VNKGalley& galley : page.galleys)
    for (const VNKPara& para : galley.paras)
      for (std::uint32_t i = para.first; i < para.end && !galley.cell && para.end - para.first > 1; ++i)
        if (const VNKLine& line = page.lines[galley.lines[i]]; !line.bold) add(text, line);
  const double most = findMost(widths), running = findMost(text);
  return running > most && running < kTitle * most ? running : most;
}

static void findFrames(VNKPage& page, const VNKSurroundings& around) {
  page.galleys.clear();
  vnkPageFindGalleys(page, around);
  vnkPageFindParas(page, around);
  vnkPageFindRoom(page, around);
  vnkPageFindCells(page);
}

// All steps, for the text that is read from one side; those of the right side are known from the left one.
static VNKPage readFrom(DKPage* page, bool right, bool alone, bool copies, bool rows) {
  VNKPage result;
  result.page = page;
  result.redacted = dkPageGetRedactBoxes(page);
  if (right || !vnkPageTakeWords(result)) vnkPageFindWords(result);
  if (!copies) vnkPageDropCopies(result);
  if (right) vnkPageTurnRound(result);
  if (!right) vnkPageTurnLetterColumns(result);
  result.zones = vnkPageGetZones(page);
  readFields(result);
  vnkPageFindGrids(result);
  vnkPageAddStoredTables(result);
  vnkPageFindLines(result);
  if (!right && vnkPageDropTornFrames(result)) vnkPageFindLines(result);
  const VNKSurroundings around = vnkPageLookAround(result, alone ? 0 : kPagesAround);
  result.vocabulary = around.vocabulary;
  findFrames(result, around);
  if (rows && vnkPageAddTables(result)) {
    vnkPageFindLines(result);
    findFrames(result, around);
  }
  return result;
}

static VNKPage analyse(DKPage* page, bool alone, bool copies, bool rows, bool values = false) {
  if (dkPageGetContent(page)->cut) {  // nobody would wait for its end
    VNKPage nothing;
    nothing.page = page;
    return nothing;
  }
  dkPageCheckFrames(page);
  VNKPage result = readFrom(page, false, alone, copies, rows);
  if (!alone && vnkPageHasFromRight(result)) {
    VNKPage right = readFrom(page, true, false, copies, true);
    vnkPageShareGalleys(result, right);
    vnkPageAppend(result, std::move(right));
  }
  if (values) vnkPagePartValues(result);
  readOrder(result);
  vnkPageSortGalleys(result);
  result.mainSize = findMainSize(result);
  return result;
}

VNKPage vnkPageAnalyse(DKPage* page, bool alone, bool copies) {
  return analyse(page, alone, copies, !alone);
}

VNKPage vnkPageAnalyseInRows(DKPage* page, bool copies, bool values) {
  return analyse(page, true, copies, true, values);
}

VNKPage vnkPageReadBox(DKPage* page, const DKTextFrame* frame) {
  const auto read = [&](bool right) {
    VNKPage result;
    result.page = page;
    vnkPageFindWords(result);
    vnkPageDropCopies(result);
    std::erase_if(result.words,
                  [frame](const VNKWord& word) { return !word.text->layout || word.text->layout->frame != frame; });
    if (right) vnkPageTurnRound(result);
    vnkPageFindLines(result);
    return result;
  };
  VNKPage result = read(false);
  if (vnkPageHasFromRight(result)) result = read(true);
  const VNKSurroundings around = vnkPageLookAround(result, kPagesAround);
  result.vocabulary = around.vocabulary;
  vnkPageFindGalleys(result, around);
  for (VNKGalley& galley : result.galleys) galley.frame = nullptr;
  for (VNKLine& line : result.lines) line.stored = nullptr;
  for (const VNKWord& word : result.words) word.text->layout = nullptr;
  vnkPageFindParas(result, around);
  vnkPageFindRoom(result, around);
  return result;
}

namespace {

struct Reading {
  VNKPageState state;
  std::shared_ptr<const VNKPage> page;
};
struct Readings {
  std::unordered_map<DKRef, Reading> pages;
};

}  // namespace

std::shared_ptr<const VNKPage> vnkPageRead(DKPage* page) {
  Readings& known = dkDocCache<Readings>(page->doc);
  std::erase_if(known.pages, [](const auto& each) { return each.second.state.IsGone(); });
  const auto found = known.pages.find(page->ref);
  if (found != known.pages.end() && found->second.state.Holds(page) &&
      std::ranges::equal(found->second.page->zones, vnkPageGetZones(page), rectEqual))
    return found->second.page;
  auto reading = std::make_shared<const VNKPage>(vnkPageAnalyse(page));
  known.pages[page->ref] = {VNKPageState(page), reading};
  return reading;
}

void vnkPageKeepReading(DKPage* page) {
  const auto known = dkDocCache<Readings>(page->doc).pages.find(page->ref);
  if (known != dkDocCache<Readings>(page->doc).pages.end()) known->second.state.TakeTexts(page);
}

void vnkDocForgetReadings(DKDoc* doc) {
  dkDocCache<Readings>(doc).pages.clear();
}
