// Letters count when their middle is covered. Most signed pages are scans, and there a picture lies everywhere: what
// counts is its ink, without the long lines that people sign on.
#include "dkd/security/dksigncover.h"

#include <algorithm>
#include <vector>

#include "dkd/content/dkimage.h"
#include "dkd/document/dkdoc.h"
#include "dkd/document/dkpage.h"
#include "dkd/font/dkfontface.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextchars.h"

namespace {

constexpr double kStep = 0.75;    // points between the places where a picture is looked at
constexpr int kMostSteps = 1000;  // in each direction
constexpr int kContrast = 80;     // of 255: how much darker than its ground ink is
constexpr int kLine = 30;         // steps
constexpr double kInk = 0.005;    // part of the box: less is dirt

bool coversLetters(const DKText* text, const Rect& box) {
  bool covers = false;
  dkTextForEachChar(text, [&](const DKPlacedChar& c) {
    const Quad cell = dkTextCell(text, c);
    if (covers || !rectHasPoint(box, {(cell.p[0].x + cell.p[2].x) / 2, (cell.p[0].y + cell.p[2].y) / 2})) return;
    const istr letters = text->font->Unicode(c.code, c.length);
    const DKFontGlyph glyph = text->font->Glyph(c.code, c.length);
    const bool line = letters == u"_" || letters == u".";  // to sign on
    const bool ink = glyph.face ? !glyph.face->Outline(glyph.glyph).points.empty() : letters != u" ";
    covers = ink && !line;
  });
  return covers;
}

// How dark a picture is at a point of it, both from 0 to 1 and from its top.
int darknessAt(const DKPixels& pixels, double x, double y) {
  const auto column = static_cast<std::size_t>(std::clamp(x * pixels.width, 0.0, pixels.width - 1.0)),
             row = static_cast<std::size_t>(std::clamp(y * pixels.height, 0.0, pixels.height - 1.0));
  const std::size_t at = row * static_cast<std::size_t>(pixels.width) + column;
  const int cover = pixels.alpha.empty() ? 255 : pixels.alpha[at];
  if (pixels.rgb.empty()) return cover;
  const std::uint8_t* rgb = &pixels.rgb[3 * at];
  return (255 - (rgb[0] * 3 + rgb[1] * 6 + rgb[2]) / 10) * cover / 255;
}

// Takes ink away that runs on further than in any letter.
void dropLine(const std::vector<bool>& all, std::vector<bool>& inked, int first, int step, int count) {
  const auto at = [&](int i) { return static_cast<std::size_t>(first + i * step); };
  for (int i = 0, end; i < count; i = end + 1) {
    for (end = i; end < count && all[at(end)];) ++end;
    for (int k = i; k < end && end - i > kLine; ++k) inked[at(k)] = false;
  }
}

bool coversInk(DKDoc* doc, const DKImage* image, const Rect& box) {
  Rect common;
  DKMatrix toImage;
  if (!rectIntersect(common, image->bbox, box) || !calcInverseMatrix(toImage, image->matrix)) return false;
  const auto pixels = dkImageLoad(doc, image, pointsDistance({}, {image->matrix.a, image->matrix.b}) / kStep,
                                  pointsDistance({}, {image->matrix.c, image->matrix.d}) / kStep);
  if (!pixels) return false;
  const int columns = std::clamp(static_cast<int>(common.width() / kStep), 1, kMostSteps),
            rows = std::clamp(static_cast<int>(common.height() / kStep), 1, kMostSteps);
  std::vector<int> dark(static_cast<std::size_t>(columns * rows));
  for (int i = 0; i < columns * rows; ++i) {
    const Point place = dkPointTransform({common.left + (i % columns + 0.5) * common.width() / columns,
                                          common.bottom + (i / columns + 0.5) * common.height() / rows},
                                         toImage);
    dark[static_cast<std::size_t>(i)] = darknessAt(*pixels, place.x, 1 - place.y);
  }
  std::vector<int> sorted = dark;
  std::ranges::nth_element(sorted, sorted.begin() + std::ssize(sorted) / 2);
  const int ground = sorted[sorted.size() / 2];
  std::vector<bool> inked(dark.size());
  std::transform(dark.begin(), dark.end(), inked.begin(), [&](int each) { return each > ground + kContrast; });
  const std::vector<bool> all = inked;
  for (int y = 0; y < rows; ++y) dropLine(all, inked, y * columns, 1, columns);
  for (int x = 0; x < columns; ++x) dropLine(all, inked, x, columns, rows);
  const std::ptrdiff_t ink = std::ranges::count(inked, true);
  return ink > kInk * columns * rows;
}

bool coversAnything(DKPage* page, const Rect& box) {
  DKGroup* root = dkPageGetContent(page)->root;
  for (const DKVisual* each = root; each; each = dkVisGetNextInTree(each, root)) {
    if (!rectOverlap(each->bbox, box)) continue;
    if (each->kind == DKVisualKind::Image && coversInk(page->doc, static_cast<const DKImage*>(each), box)) return true;
    if (each->kind != DKVisualKind::Text) continue;
    const auto* text = static_cast<const DKText*>(each);
    if (text->mode % 4 != 3 && coversLetters(text, box)) return true;  // what was read from a scan lies over it unseen
  }
  return false;
}

}  // namespace

int dkDocFindSignedOver(DKDoc* before, DKDoc* now, const std::set<DKRef>& widgets) {
  if (widgets.empty()) return -1;
  int found = -1;
  const auto look = [&](DKPage* page, int i) {
    if (found >= 0 || i >= dkDocGetPageCount(now)) return 0;
    const DKDict* dict = dkDocGetObj(now, now->pages[static_cast<std::size_t>(i)].ref).asDict();
    const DKArray* annots = dkDictGetArray(dict, DKN.Annots);
    for (std::uint32_t j = 0; j < dkArrayGetCount(annots); ++j) {
      const DKDict* widget = dkArrayGet(annots, j).asDict();
      Rect box;
      if (!widget || !widgets.contains(widget->ref) || !dkArrayToRect(dkDictGetArray(widget, DKN.Rect), box)) continue;
      if (coversAnything(page, box)) found = i;
    }
    return 0;
  };
  dkDocForEachPage(before, dkDocGetAllPages(before), nullptr, look);
  return found;
}
