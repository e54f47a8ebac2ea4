/*
 * Walks the content tree of a page once and turns it into plain lists of letters, drawings, rules
 * and fields. Text goes through addLetters and the other objects through addDrawing, while groups,
 * marks and excluded objects are passed over. Both get the place in the walk as the order, so a
 * letter can be compared with a drawing. Whether a drawing is seen depends on those already in the
 * list, so the walk has to follow the order of drawing. Letters and rules are sorted by height
 * only after it.
 */
#include "tests/support/pagelook.h"

#include <algorithm>
#include <cmath>

#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/unseen.h"
#include "dkd/document/dkpage.h"
#include "dkd/file/dkstream.h"
#include "dkd/form/dkannot.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkfield.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dkvisquery.h"

namespace {

constexpr double kOpaque = 0.9;

std::optional<DKRGB> colourOf(const DKColour& colour) {
  if (!colour.space || colour.isPattern()) return std::nullopt;
  return colour.rgb();
}

void addLetters(const DKPage* page, const DKText* text, int order, std::vector<SeenLetter>& letters) {
  constexpr double kHigh = 0.65;  // of the size
  constexpr int kInvisible = 3;
  Rect seen;
  if (text->mode == kInvisible || text->font->vertical() || !dkVisGetVisibleRect(page, text, seen)) return;
  // Mode 0 only fills; letters that are also or only outlined get no colour, so nothing is
  // compared for them.
  const std::optional<DKRGB> colour = text->mode == 0 ? colourOf(text->gstate->fill) : std::nullopt;
  dkTextForEachChar(text, [&](const DKPlacedChar& c) {
    const istr read = dkTextOfCode(text->font, c.code, c.length);
    // Without an advance along the line there would be no width for a box.
    if (c.next.x <= c.pen.x || read.empty() || !isInk(read.front())) return;
    const DKMatrix& m = c.matrix;
    // The box is laid in units of the size and then put on the page: at a scale of 10 it is 6.5
    // points high.
    const Quad body = dkQuadTransform({{{c.pen.x, 0}, {c.pen.x, kHigh}, {c.next.x, kHigh}, {c.next.x, 0}}}, m);
    const double turn = std::atan2(m.b, m.a), along = std::cos(turn), up = std::sin(turn);
    // Turns the box back about the origin of the page. With a line that runs straight up, the
    // point (0, 5) comes to (5, 0).
    const Rect turned = rectFromQuad(dkQuadTransform(body, {along, -up, up, along, 0, 0}));
    const SeenLetter letter{
        rectFromQuad(body), c.code, text->font, text, std::hypot(m.c, m.d), m.b == 0 && m.d > 0, turn, turned,
        read.front(),       colour, order};
    // The centre decides for letters that are cut at the edge of the visible part.
    if (rectHasPoint(seen, rectCentre(letter.body))) letters.push_back(letter);
  });
}

// Whether a path is one shape: a box, perhaps with round corners.
bool isOneShape(const DKPath& path) {
  // A box with round corners needs about ten: a move, four lines, four curves and a close.
  constexpr std::uint32_t kMost = 12;  // operators
  return path.opCount <= kMost && std::count(path.ops, path.ops + path.opCount, DKPath::Move) == 1;
}

// What browsers put under their lines has the colour of the paper, mostly, and so have rims around letters. `colour`:
// of all that is drawn, where that is one.
bool isVisible(const SeenDrawing& drawing, const std::optional<DKRGB>& colour,
               const std::vector<SeenDrawing>& beneath) {
  constexpr double kDot = 1;  // point
  constexpr float kSame = 0.02F;
  // The longer side counts, so a hairline that is 100 points long stays.
  if (std::max(drawing.box.width(), drawing.box.height()) < kDot) return false;
  if (!colour) return true;
  // The last covering drawing that touches this one decides. If it reaches only under a part, the
  // ground has no single colour and the drawing counts as seen. A white box on bare paper is not
  // seen, but on a grey ground it is.
  std::optional<DKRGB> under = kPaper;
  for (const SeenDrawing& each : beneath)
    if (each.covers && rectOverlap(each.box, drawing.box))
      under = rectInside(drawing.box, each.box) ? each.colour : std::nullopt;
  return !under || !isAlike(*under, *colour, kSame);
}

void addDrawing(const DKPage* page, const DKVisual* visual, int order, std::vector<SeenDrawing>& drawings) {
  Rect box;
  if (!vnkGetDrawnBox(page, visual, box)) return;
  // These values hold for shadings as they are: they cover and are seen, but are neither ground
  // nor opaque.
  SeenDrawing seen{visual, box, order, visual->kind == DKVisualKind::Image, false, false, false, true, true, {}};
  const bool solid = visual->gstate->fillAlpha > kOpaque && visual->gstate->blend == DKBlend::Normal;
  if (seen.picture) {
    const DKDict* dict = static_cast<const DKImage*>(visual)->stream->dict;
    const auto has = [dict](DKName key) { return dkDictFind(dict, key) != nullptr; };
    // Any kind of mask may let through what lies beneath.
    seen.opaque = solid && !has(DKN.SMask) && !has(DKN.Mask) && !has(DKN.ImageMask);
  } else if (visual->kind == DKVisualKind::Path) {
    const auto* path = static_cast<const DKPathObject*>(visual);
    // More than two points are needed, or a single line would count as a shape around something.
    seen.closed = isOneShape(path->path) && path->path.pointCount > 2;
    seen.ground = seen.closed && path->fill;
    seen.opaque = seen.ground && solid;
    if (seen.opaque) seen.colour = colourOf(visual->gstate->fill);
    seen.covers = path->fill || vnkFindBar(path, box);
    const std::optional<DKRGB> outline = colourOf(visual->gstate->stroke);
    // With both fill and outline there is no single colour to compare, so such a path counts as
    // seen unless it is a dot. The same goes for fills that let something through, for they were
    // given no colour above.
    seen.seen = isVisible(seen, path->stroke ? (path->fill ? std::nullopt : outline) : seen.colour, drawings);
  }
  drawings.push_back(seen);
}

std::vector<Rect> fieldsOf(DKPage* page) {
  std::vector<Rect> fields;
  for (const DKDict* widget : dkPageGetWidgets(page)) {
    Rect box;
    const bool hidden = dkDictGetInt(widget, DKN.F) & (DK_ANNOT_HIDDEN | DK_ANNOT_NO_VIEW);
    if (!hidden && dkAnnotGetRect(widget, box)) fields.push_back(box);
  }
  return fields;
}

}  // namespace

bool isInk(ichar letter) {
  constexpr istrview kOthers = u" \t\n.\u00a0\u2026\u00b7_";
  return kOthers.find(letter) == istrview::npos;
}

bool isAlike(const DKRGB& a, const DKRGB& b, float within) {
  // The channel that differs most decides: a grey of 0.9 on white differs by 0.1 and is alike
  // within 0.12.
  return std::max({std::fabs(a.r - b.r), std::fabs(a.g - b.g), std::fabs(a.b - b.b)}) < within;
}

SeenPage lookAtPage(DKPage* page) {
  SeenPage seen;
  seen.page = page->ref;
  seen.paper = page->cropBox;
  const DKGroup* root = dkPageGetContent(page)->root;
  int order = 0;
  // The order also counts objects that are passed over, so it has gaps but still compares rightly.
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root), ++order) {
    if (each->excluded || each->kind == DKVisualKind::Group || each->kind == DKVisualKind::Mark) continue;
    if (each->kind == DKVisualKind::Text)
      addLetters(page, static_cast<const DKText*>(each), order, seen.letters);
    else
      addDrawing(page, each, order, seen.drawings);
  }
  // Letters of the same height stay in the order in which they were drawn.
  std::ranges::stable_sort(seen.letters, {}, [](const SeenLetter& letter) { return letter.body.bottom; });
  seen.rules = vnkPageFindRules(page);
  std::ranges::sort(seen.rules, {}, &Rect::bottom);
  seen.fields = fieldsOf(page);
  return seen;
}
