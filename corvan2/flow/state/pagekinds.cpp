#include "corvan2/flow/state/pagekinds.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <unordered_map>

#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/readpage.h"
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
    bool form = false;
    double textSize = 0;
  };
  std::unordered_map<DKRef, Known> pages;
};

}  // namespace

static const PageKinds::Known& find(DKPage* page) {
  constexpr std::size_t kFewest = 5, kOneIn = 8;  // fields; lines
  PageKinds::Known& known = dkDocCache<PageKinds>(page->doc).pages[page->ref];
  const std::shared_ptr<const void> life = dkPageGetContent(page)->life;
  if (known.life.lock() == life) return known;
  const std::shared_ptr<const VNKPage> read = vnkPageRead(page);
  const bool form = read->fields.size() >= kFewest && kOneIn * read->fields.size() >= read->lines.size();
  return known = {life, form, read->mainSize};
}

bool vnkPageKeepsPlaces(DKPage* page) {
  return vnkPageHasFields(page);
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
