/*
 * Turns each letter into an upright box in page space and counts the pairs of boxes on a page that
 * overlap enough. The sum runs over the given page and up to eleven behind it. Each page's count
 * is kept with the document, next to the change count it was taken at, and is taken anew only when
 * the two differ.
 */
#include "corvan2/doc/letterclash.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>
#include <vector>

#include "dkd/document/dkdocpages.h"
#include "dkd/document/dkpage.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dkvisquery.h"
#include "global/vnkerror.h"

namespace {

constexpr double kBody = 0.65;   // of the size: nearly as high as capitals
constexpr double kCovers = 0.2;  // of the smaller letter
constexpr double kShadow = 0.8;  // points from a letter to itself, drawn twice

struct Letter {
  Rect body;
  std::uint32_t code;
  const DKFont* font;
};

bool isShadow(const Letter& a, const Letter& b) {
  return a.code == b.code && a.font == b.font && std::fabs(a.body.left - b.body.left) < kShadow &&
         std::fabs(a.body.bottom - b.body.bottom) < kShadow;
}

// Measured against the smaller letter, so that a small one on a large one is found: with areas of
// 10 and 100, sharing 3 is enough, as 3 > 0.2 * 10.
bool lieOnEachOther(const Letter& a, const Letter& b) {
  Rect both;
  return rectIntersect(both, a.body, b.body) &&
         rectArea(both) > kCovers * std::min(rectArea(a.body), rectArea(b.body)) && !isShadow(a, b);
}

// Slanted letters lean over the next ones.
DKMatrix withoutSlant(DKMatrix matrix) {
  const double along = matrix.a * matrix.a + matrix.b * matrix.b;
  // How far the upward axis (c, d) leans along the writing axis (a, b). With a = 10, b = 0, c = 3,
  // d = 10 it is 0.3, so c becomes 0 and d stays 10.
  const double slant = along > 0 ? (matrix.a * matrix.c + matrix.b * matrix.d) / along : 0;
  matrix.c -= slant * matrix.a;
  matrix.d -= slant * matrix.b;
  return matrix;
}

std::vector<Letter> lettersOf(DKPage* page) {
  std::vector<Letter> letters;
  const DKGroup* root = dkPageGetContent(page)->root;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    const auto* text = each->kind == DKVisualKind::Text ? static_cast<const DKText*>(each) : nullptr;
    if (!text || text->excluded || text->mode == 3 || text->font->vertical() || dkVisIsCutOff(page, text)) continue;
    dkTextForEachChar(text, [&](const DKPlacedChar& c) {
      // Without an advance there is no width to make a box of, and blanks cover nothing.
      if (c.next.x <= c.pen.x || dkTextOfCode(text->font, c.code, c.length) == u" ") return;
      const Quad body =
          dkQuadTransform({{{c.pen.x, 0}, {c.pen.x, kBody}, {c.next.x, kBody}, {c.next.x, 0}}}, withoutSlant(c.matrix));
      letters.push_back({rectFromQuad(body), c.code, text->font});
    });
  }
  return letters;
}

int countOn(DKPage* page) {
  std::vector<Letter> letters = lettersOf(page);
  // The inner loop relies on this order: it stops at the first letter that begins at or above the
  // top of the lower one, since all later ones do too.
  std::ranges::sort(letters, {}, [](const Letter& letter) { return letter.body.bottom; });
  int pairs = 0;
  for (auto lower = letters.begin(); lower != letters.end(); ++lower)
    for (auto upper = lower + 1; upper != letters.end() && upper->body.bottom < lower->body.top; ++upper)
      pairs += lieOnEachOther(*lower, *upper);
  return pairs;
}

// Of each page that was asked for, for Replace All asks again and again.
struct KnownPages {
  struct Known {
    std::uint32_t changeCount;
    int pairs;
  };
  std::unordered_map<DKRef, Known> pages;
};

}  // namespace

int vnkCountClashes(const DKPage* from) {
  constexpr int kFarthest = 12;  // pages; long new texts push others that far
  DKDoc* doc = from->doc;
  auto& known = dkDocCache<KnownPages>(doc).pages;
  const int first = dkDocFindPage(doc, from->ref), end = std::min(first + kFarthest, dkDocGetPageCount(doc));
  int pairs = 0;
  for (int i = first; i < end; ++i) {
    const DKPageSlot& slot = doc->pages[static_cast<std::size_t>(i)];
    const auto [each, fresh] = known.try_emplace(slot.ref);
    // A new entry holds zeros, which could pass for a valid count, so being fresh is checked as
    // well.
    if (fresh || each->second.changeCount != dkPageSlotGetChangeCount(slot)) {
      DKPage* page = dkDocGetPage(doc, i);
      // A page that can't be loaded is noted with 0 pairs, so it isn't tried again until its
      // change count differs.
      each->second = {dkPageSlotGetChangeCount(slot), page ? countOn(page) : 0};
      if (!page) vnkErrorClear();
    }
    pairs += each->second.pairs;
  }
  return pairs;
}
