#include "corvan2/flow/state/pagekinds.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <unordered_map>

#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/readpage.h"
#include "corvan2/page/sheet/floorplan.h"
#include "dkd/document/dkdoc.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkfield.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"

// The seal of an office that has signed a paper is none of those.
static bool isFilledIn(const DKDict* annot) {
  if (dkDictGetName(annot, DKN.Subtype) != DKN.Widget) return false;
  return dkAcroFormGetKind(annot) != DKFieldKind::Signature || !dkFieldGetInherited(annot, DKN.V).asDict();
}

bool vnkPageHasFields(const DKPage* page) {
  for (int i = 0; i < dkPageGetAnnotCount(page); ++i)
    if (isFilledIn(dkPageGetAnnot(page, i))) return true;
  return false;
}

namespace {

// Asked for each letter that is typed, which changes nothing about it.
struct PageKinds {
  struct Known {
    std::weak_ptr<const void> life;  ///< of the page's objects
    VNKPageMoves moves = VNKPageMoves::All;
    bool form = false;
    double textSize = 0;
  };
  std::unordered_map<DKRef, Known> pages;
};

}  // namespace

// No paper or screen has such a shape: the page was made as large as what is drawn on it.
static bool isCutOut(const Rect& sheet) {
  constexpr double kUsual[] = {1.4142, 11 / 8.5, 14 / 8.5, 11 / 7.25, 17 / 11.0, 13 / 8.5, 4 / 3.0, 1.6, 16 / 9.0};
  constexpr double kSame = 0.01;  // height to width: paper is cut to whole millimetres
  const double shape = std::max(sheet.width(), sheet.height()) / std::min(sheet.width(), sheet.height());
  return std::ranges::none_of(kUsual, [shape](double each) { return std::abs(each - shape) < kSame; });
}

// A diagram or a chart that has its page for itself: there are nearly as many strokes as texts, which are many and
// short and stand in no table. Cards have less to say.
static bool isDrawing(const VNKPage& page) {
  constexpr double kFew = 14, kMost = 0.8, kStrokes = 0.7;  // ems; of the lines; for each of them
  constexpr std::size_t kFewest = 15;                       // lines
  if (page.lines.size() < kFewest || !isCutOut(page.page->cropBox)) return false;
  const auto isShort = [](const VNKLine& line) { return line.right - line.left < kFew * line.size; };
  const auto isInTable = [&page](const VNKLine& line) {
    return line.place.grid >= 0 && page.grids[static_cast<std::size_t>(line.place.grid)].ruled;
  };
  if (std::ranges::any_of(page.lines, isInTable)) return false;
  const auto lines = static_cast<double>(page.lines.size());
  const auto strokes = static_cast<std::size_t>(kStrokes * lines) + 1;
  return static_cast<double>(std::ranges::count_if(page.lines, isShort)) > kMost * lines &&
         vnkPageFindDrawn(page.page, 0, strokes).size() == strokes;
}

static VNKPageMoves findMoves(const VNKPage& page) {
  constexpr std::size_t kMost = 4;  // one letter in so many; signs of formulas often aren't read
  if (page.unread * kMost > page.letters.size()) return VNKPageMoves::Nothing;
  return page.cards || vnkPageIsFloorPlan(page) || isDrawing(page) ? VNKPageMoves::NoRows : VNKPageMoves::All;
}

static const PageKinds::Known& find(DKPage* page) {
  constexpr std::size_t kFewest = 5, kOneIn = 8;  // fields; lines
  PageKinds::Known& known = dkDocCache<PageKinds>(page->doc).pages[page->ref];
  const std::shared_ptr<const void> life = dkPageGetContent(page)->life;
  if (known.life.lock() == life) return known;
  const std::shared_ptr<const VNKPage> read = vnkPageRead(page);
  const bool form = read->fields.size() >= kFewest && kOneIn * read->fields.size() >= read->lines.size();
  return known = {life, findMoves(*read), form, read->mainSize};
}

VNKPageMoves vnkPageGetMoves(DKPage* page) {
  const VNKPageMoves moves = find(page).moves;
  return vnkPageHasFields(page) ? VNKPageMoves::Nothing : moves;
}

bool vnkPageIsForm(DKPage* page) {
  return find(page).form;
}

double vnkPageGetTextSize(DKPage* page) {
  return find(page).textSize;
}

// Screens have other proportions than paper.
static bool isScreen(const Rect& sheet) {
  constexpr double kSame = 0.005;  // width to height: slides may have whole millimetres, too
  return std::ranges::any_of(std::array{4.0 / 3, 16.0 / 10, 16.0 / 9},
                             [&](double shape) { return std::abs(sheet.width() / sheet.height() - shape) < kSame; });
}

bool vnkPageIsSlide(const VNKPage& page) {
  constexpr double kWide = 1.2, kLarger = 1.15;  // times the height of the page; times the size of most text
  constexpr double kLetters = 0.025;             // of the height of the page
  const Rect& sheet = page.page->cropBox;
  const double size = page.mainSize;
  if (sheet.width() < kWide * sheet.height() || size < kLetters * sheet.height()) return false;
  const VNKLine* title = nullptr;
  for (const VNKLine& line : page.lines)
    if (!line.running && line.turn == page.mainTurn && (!title || line.base > title->base)) title = &line;
  // Books for the screen go on within a sentence now and then.
  return title && (title->size > kLarger * size || (isScreen(sheet) && !title->lower));
}

bool vnkPageIsMap(const DKPage* page) {
  constexpr int kMost = 6000;
  const DKGroup* root = page->content->root;
  int objects = 0;
  for (const DKVisual* each = root->first; each && objects < kMost; each = dkVisGetNextInTree(each, root)) ++objects;
  return objects == kMost;
}
