#include "tests/support/pagelook.h"

#include <algorithm>

#include "corvan2/page/rules.h"
#include "dkd/document/dkpage.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dkvisquery.h"

static bool isInk(const istr& read) {
  return !read.empty() && read != u" " && read != u"." && read != u"\u00a0";
}

static void addLetters(const DKPage* page, const DKText* text, std::vector<SeenLetter>& letters) {
  constexpr double kHigh = 0.65;  // of the size
  constexpr int kInvisible = 3;
  if (text->mode == kInvisible || text->font->vertical() || dkVisIsCutOff(page, text)) return;
  dkTextForEachChar(text, [&](const DKPlacedChar& c) {
    if (c.next.x <= c.pen.x || !isInk(dkTextOfCode(text->font, c.code, c.length))) return;
    const Quad body = dkQuadTransform({{{c.pen.x, 0}, {c.pen.x, kHigh}, {c.next.x, kHigh}, {c.next.x, 0}}}, c.matrix);
    const SeenLetter letter{rectFromQuad(body), c.code, text->font, text};
    if (rectHasPoint(page->cropBox, rectCentre(letter.body))) letters.push_back(letter);
  });
}

SeenPage lookAtPage(DKPage* page) {
  SeenPage seen;
  seen.page = page->ref;
  const DKGroup* root = dkPageGetContent(page)->root;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    if (each->excluded || each->kind == DKVisualKind::Group || each->kind == DKVisualKind::Mark) continue;
    if (each->kind == DKVisualKind::Text)
      addLetters(page, static_cast<const DKText*>(each), seen.letters);
    else
      seen.drawings.push_back({each, each->bbox});
  }
  std::ranges::stable_sort(seen.letters, {}, [](const SeenLetter& letter) { return letter.body.bottom; });
  seen.rules = vnkPageFindRules(page);
  std::ranges::sort(seen.rules, {}, &Rect::bottom);
  return seen;
}
