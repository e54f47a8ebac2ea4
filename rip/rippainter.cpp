#include "rip/rippainter.h"

#include <algorithm>
#include <cmath>

#include "dkd/content/dkimage.h"
#include "dkd/document/dkdoc.h"
#include "dkd/font/dkfontface.h"
#include "dkd/font/dkfontfind.h"
#include "dkd/form/dklayer.h"
#include "dkd/object/dknames.h"
#include "global/vnkprogress.h"
#include "rip/ripimage.h"
#include "rip/rippath.h"
#include "rip/rippathrun.h"
#include "rip/ripshading.h"
#include "rip/ripupdate.h"

namespace {

constexpr int kDeepest = 12;
constexpr double kMostNested = 4e9;   // pixels of what is drawn within glyphs, patterns and masks ...
constexpr double kLeastNested = 8e4;  // ... and what the smallest of it counts
constexpr RipColour kOutline{179, 179, 242, 255}, kPlainText{0, 0, 0, 255};
constexpr std::uint8_t kFaded = 51;  // of 255
constexpr double kTextAmongFaded = 0.2;

// The unit square with its diagonals, which stands for an image.
constexpr std::uint8_t kCrossedOps[] = {DKPath::Move, DKPath::Line, DKPath::Line, DKPath::Line,
                                        DKPath::Line, DKPath::Line, DKPath::Move, DKPath::Line};
constexpr Point kCrossedPoints[] = {{0, 0}, {0, 1}, {1, 1}, {1, 0}, {0, 0}, {1, 1}, {0, 1}, {1, 0}};
constexpr DKPath kCrossedBox{kCrossedOps, kCrossedPoints, 8, 8};

// Whether some of its letters reach far beyond their cells, as the brackets of formulas and fonts of charts do.
bool hasFarLetters(const DKFontFace* face) {
  constexpr Rect kUsual{1.5, -1.5, -0.8, 3};  // ems
  const Rect box = face ? face->metrics().box : kUsual;
  return box.width() == 0 || !rectInside(box, kUsual);
}

// Accents take no place of their own, so their cells have no width, though the letters do.
bool isThinnerThanLetters(const DKText* text) {
  constexpr double kThin = 0.5;  // of the size
  double sx, sy;
  dkMatrixGetScale(text->matrix, sx, sy);
  return std::min(text->bbox.width(), text->bbox.height()) < kThin * std::fabs(text->size) * std::min(sx, sy);
}

}  // namespace

RipNesting::RipNesting(RipShared& shared, const void* what, std::uint32_t code, const RipBox& area)
    : shared_(shared), what_(what, code) {
  if (shared.depth >= kDeepest) return;
  if (shared.depth > 0) shared.nested += kLeastNested + static_cast<double>(area.width()) * area.height();
  open_ = shared.nested < kMostNested && shared.open.insert(what_).second;
  if (open_) ++shared.depth;
}

RipNesting::~RipNesting() {
  if (!open_) return;
  shared_.open.erase(what_);
  --shared_.depth;
}

bool RipPainter::stop(bool longStep) {
  VNKProgress* progress = shared_.progress;
  if (!shared_.stopped && progress && (longStep ? progress->PollStep() : progress->Poll())) shared_.stopped = true;
  return shared_.stopped;
}

void RipPainter::Draw(const DKGroup* group, const DKMatrix& matrix, const DKDict* resources, RipSteps* steps) {
  matrix_ = matrix;
  resources_ = resources;
  children(group, steps);
}

void RipPainter::children(const DKGroup* group, RipSteps* steps) {
  const DKVisual* runEnd = nullptr;  // up to here the paths are no blend
  for (const DKVisual* each = group->first; each && !stop(); each = each->next) {
    if (shared_.blackAndWhite && !runEnd) {
      bool blend;
      const DKVisual* last = ripCollapsePathRun(each, blend);
      if (blend) {
        each = last;
        continue;
      }
      runEnd = last;
    }
    visual(each);
    if (each == runEnd) runEnd = nullptr;
    if (steps) steps->Next();
  }
}

static Rect reachOfAll(const DKVisual* texts) {
  Rect reach = ripReachOf(texts);
  for (const DKVisual* each = texts->next; each; each = each->next) reach = rectUnion(reach, ripReachOf(each));
  return reach;
}

Rect ripReachOf(const DKVisual* v) {
  if (v->kind == DKVisualKind::Group)
    if (const DKVisual* texts = static_cast<const DKGroup*>(v)->clipTexts) return reachOfAll(texts);
  Rect reach = v->bbox;
  if (v->kind != DKVisualKind::Text) return reach;
  const auto* text = static_cast<const DKText*>(v);
  const bool drawn = text->font->kind() == DKFont::Kind::Type3;
  const double more = drawn ? 1e6 : std::min(reach.width(), reach.height()) / 2;
  rectGrow(reach, more, more);
  const bool beyond = !drawn && (isThinnerThanLetters(text) || hasFarLetters(text->font->face()));
  if (Rect ink; beyond && dkTextGetInk(text, ink)) reach = rectUnion(reach, ink);
  return reach;
}

RipBox RipPainter::areaOf(const DKVisual* v) const {
  if (v->kind == DKVisualKind::Shading) return clip_.box;
  return ripBoxAround(ripDeviceRect(ripReachOf(v), matrix_), clip_.box);
}

void RipPainter::visual(const DKVisual* v) {
  if (v->kind == DKVisualKind::Mark || v->hidden || v->excluded ||
      (v->layer && !dkLayerChainIsVisible(shared_.doc, v->layer)))
    return;
  const RipBox area = areaOf(v);
  if (area.empty() && !(v->kind == DKVisualKind::Path && (v->bbox.width() == 0 || v->bbox.height() == 0))) return;
  if (v->locked && shared_.look.fadeLocked && !faded_)
    faded(v, area);
  else
    dkVisVisit(v, [this](const auto* object) { paint(object); });
  // What lies in a clip has been told already.
  const bool whole = v->kind != DKVisualKind::Group || static_cast<const DKGroup*>(v)->type == DKGroup::Type::Form;
  if (whole && shared_.updates->Wants(surface_)) shared_.updates->Add(area);
}

void RipPainter::faded(const DKVisual* v, const RipBox& area) {
  const auto layer = std::make_shared<RipSurface>(area, surface_);
  RipPainter painter = other(*layer, {area, {}});
  painter.faded_ = true;
  painter.visual(v);
  surface_.Compose(layer, clip_, kFaded, DKBlend::Normal);
}

// ---- Colours

RipClip RipPainter::clipFor(const DKGState& state) {
  RipClip clip = clip_;
  if (state.softMask && !shape_) addSoftMask(state, clip);
  return clip;
}

RipPainter::Paint RipPainter::paintOf(const DKVisual* object, bool stroke, const RipBox& area, double strength) {
  Paint paint;
  const DKGState& state = *object->gstate;
  const double alpha = strength * (stroke ? state.strokeAlpha : state.fillAlpha);
  const DKColour& colour = stroke ? state.stroke : state.fill;
  if (shape_) {
    paint.colour = {};
  } else if (only_) {
    paint.colour = *only_;
    paint.colour.a = ripByte(alpha);
  } else if (inherited_ && colour.values == dkInitialColour().values) {
    paint.colour = stroke ? inherited_->stroke : inherited_->fill;
    paint.colour.a = ripByte(alpha);
  } else if (colour.isPattern()) {
    paint.source = patternSource(object, stroke, area, paint.nothing);
    constexpr double kGrey = 0.5;
    if (!paint.source && !paint.nothing)
      paint.colour = colourOf({dkColourDevice(DKColourSpace::Family::Gray), &kGrey, {}}, alpha);
    paint.alpha = ripByte(alpha);
  } else {
    paint.colour = colourOf(colour, alpha);
    paint.nothing = colour.space && !colour.space->marks();
  }
  return paint;
}

void RipPainter::span(int x, int y, int count, const std::uint8_t* covers, const RipClip& clip, Paint& paint,
                      DKBlend blend) {
  if (paint.source)
    surface_.Span(x, y, count, covers, clip, *paint.source, paint.alpha, blend);
  else
    surface_.Span(x, y, count, covers, clip, paint.colour, blend);
}

// ---- Paths

RipStroke RipPainter::strokeOf(const DKGState& state, const DKMatrix& pen) const {
  RipStroke stroke{state.lineWidth, pen, state.lineCap, state.lineJoin, state.miterLimit, state.dash};
  if (shared_.blackAndWhite) stroke.thinnest = 1;
  stroke.wholeRows = shared_.screen != RipScreen::None;
  return stroke;
}

void RipPainter::outline(const DKPath& path, const DKMatrix& matrix) {
  RipStroke line;
  line.width = 0;
  ripStrokePath(path, matrix, line, clip_.box, [&](int x, int y, int count, const std::uint8_t* covers) {
    surface_.Span(x, y, count, covers, clip_, kOutline, DKBlend::Normal);
  });
}

// Many programs fill each shape of a chart and then draw its outline. An axis has nothing to fill, and the colour of
// the bars would show beside it.
static bool isDrawnToo(const DKPathObject* object) {
  constexpr double kSame = 0.1;  // points
  const DKVisual* next = object->next;
  return object->stroke ||
         (next && next->kind == DKVisualKind::Path && static_cast<const DKPathObject*>(next)->stroke &&
          rectInsideTol(object->bbox, next->bbox, kSame));
}

void RipPainter::paint(const DKPathObject* object) {
  if (shared_.look.outlines) return outline(object->path, matrix_);
  const DKGState& state = *object->gstate;
  const RipClip clip = clipFor(state);
  const RipBox area = ripBoxAround(ripDeviceRect(object->bbox, matrix_), clip.box);
  if (object->fill) {
    const bool letter = inherited_.has_value();  // the stem of "l" is as thick as those of its neighbours
    Paint paint = paintOf(object, false, area, strength());
    Rect rect;
    if (paint.nothing) {
    } else if (!letter && ripIsRectangle(object->path, matrix_, rect)) {
      const RipBox box = ripSnapRectangle(rect, clip.box);
      for (int y = box.top; y < box.bottom; ++y) span(box.left, y, box.width(), nullptr, clip, paint, state.blend);
    } else {
      const auto fill = [&](int x, int y, int count, const std::uint8_t* covers) {
        span(x, y, count, covers, clip, paint, state.blend);
      };
      RipStroke row;  // of pixels
      row.width = 0;
      row.thinnest = 1;
      row.wholeRows = true;
      if (!isDrawnToo(object) && ripIsLine(object->path, matrix_))
        ripStrokePath(object->path, matrix_, row, clip.box, fill);
      else
        ripFillPath(object->path, matrix_, object->evenOdd, clip.box, fill);
    }
  }
  if (object->stroke) {
    Paint paint = paintOf(object, true, area, strength());
    if (paint.nothing) return;
    const RipStroke stroke = strokeOf(state, object->pen);
    ripStrokePath(object->path, matrix_, stroke, clip.box, [&](int x, int y, int count, const std::uint8_t* covers) {
      span(x, y, count, covers, clip, paint, state.blend);
    });
  }
}

// ---- Text

// Many programs give recognised text a font whose glyphs are all the same box, or empty: nobody was to see it. Letters
// of a usual one take their places, as wide as the file has them.
DKFontGlyph RipPainter::glyphToCorrect(DKFont* font, const DKPlacedChar& c) {
  const DKFontGlyph glyph = font->Glyph(c.code, c.length);
  if (glyph.face && glyph.glyph > 1 && glyph.face->HasInk(glyph.glyph)) return glyph;
  const istr text = font->Unicode(c.code, c.length);
  std::size_t at = 0;
  if (text.empty()) return glyph;
  if (!shared_.usualFace) {
    DKFontWish wish;
    wish.name = "Helvetica";
    shared_.usualFace = dkFontFindInstalled(wish);
  }
  DKFontFace* face = shared_.usualFace.get();
  const unsigned usual = face ? face->GlyphByUnicode(istrNext(text, at)) : 0;
  const double width = usual ? face->Advance(usual) : 0;
  return width > 0 ? DKFontGlyph{face, usual, (c.next.x - c.pen.x) / width} : DKFontGlyph{};
}

void RipPainter::paint(const DKText* object) {
  if ((object->mode != 3 || shared_.look.hiddenText || shared_.look.outlines) && shared_.look.texts) glyphs(object);
}

bool RipPainter::showsThirds(const Paint& paint, const RipClip& clip, const DKMatrix& letter, DKBlend blend) const {
  constexpr double kUpright = 1e-3;  // of the letter's size
  const bool colours = shared_.screen == RipScreen::RGB || shared_.screen == RipScreen::BGR;
  return colours && &surface_ == shared_.paper && !shape_ && !paint.source && paint.colour.a == 255 &&
         blend == DKBlend::Normal && clip.masks.empty() && std::fabs(letter.b) < kUpright * std::fabs(letter.a) &&
         letter.a > 0;
}

void RipPainter::glyphs(const DKText* object) {
  const DKGState& state = *object->gstate;
  const bool plain = shared_.look.outlines;  // black and whole, for people look there for what they can't see
  const RipClip clip = plain ? clip_ : clipFor(state);
  const DKBlend blend = plain ? DKBlend::Normal : state.blend;
  const RipBox area = ripBoxAround(ripDeviceRect(ripReachOf(object), matrix_), clip.box);
  const bool corrected = object->mode == 3 && shared_.look.hiddenText;
  const int mode = plain || corrected ? 0 : object->mode;
  const bool fills = mode == 0 || mode == 2, strokes = mode == 1 || mode == 2;
  // A pattern is drawn to make its paint, so only what the mode asks for is made.
  Paint fill, stroke;
  if (fills && plain) fill.colour = kPlainText;
  if (fills && !plain) fill = paintOf(object, false, area);
  if (strokes) stroke = paintOf(object, true, area);
  if (shared_.look.fadeLocked && !faded_ && shared_.depth == 0)
    fill = {colourOf({dkColourDevice(DKColourSpace::Family::Gray), &kTextAmongFaded, {}}, 1), nullptr};
  Paint edited;
  if (shared_.look.changes) edited.colour = *shared_.look.changes;
  auto& masks = dkDocCache<RipGlyphCache>(shared_.doc);
  dkTextForEachChar(object, [&](const DKPlacedChar& c) {
    if (shared_.stopped) return;
    const bool marked = c.change && shared_.look.changes && !shape_;
    Paint &inside = marked ? edited : fill, &lines = marked ? edited : stroke;
    const DKMatrix toDevice = dkMatrixConcat(c.matrix, matrix_);
    if (object->font->kind() == DKFont::Kind::Type3) {
      type3Glyph(object, c, marked);
      return;
    }
    const DKFontGlyph glyph = corrected ? glyphToCorrect(object->font, c) : object->font->Glyph(c.code, c.length);
    if (!glyph.face) return;
    const DKMatrix place = glyph.stretch == 1 ? toDevice : dkMatrixConcat({glyph.stretch, 0, 0, 1, 0, 0}, toDevice);
    if (fills && !inside.nothing) {
      int x, y;
      const bool thirds = showsThirds(inside, clip, place, blend);
      if (const RipMask* mask = masks.Get(glyph.face, glyph.glyph, place, x, y, thirds); mask && thirds) {
        surface_.StampThirds(*mask, x, y, clip, inside.colour, shared_.screen == RipScreen::BGR);
      } else if (mask) {
        const RipBox& box = mask->box;
        if (!inside.source) surface_.Stamp(*mask, x, y, clip, inside.colour, blend);
        for (int row = std::max(box.top, clip.box.top - y);
             inside.source && row < std::min(box.bottom, clip.box.bottom - y); ++row)
          span(x + box.left, y + row, box.width(), mask->row(row), clip, inside, blend);
      } else {
        ripFillPath(ripGlyphPath(glyph.face->Outline(glyph.glyph)), place, false, clip.box,
                    [&](int left, int row, int count, const std::uint8_t* covers) {
                      span(left, row, count, covers, clip, inside, blend);
                    });
      }
    }
    if (strokes && !lines.nothing) {
      // The line width is that of page content, not of the glyph's space.
      DKMatrix toGlyph;
      if (!calcInverseMatrix(toGlyph, place)) return;
      const RipStroke line = strokeOf(state, dkMatrixConcat(dkMatrixConcat(object->pen, matrix_), toGlyph));
      ripStrokePath(ripGlyphPath(glyph.face->Outline(glyph.glyph)), place, line, clip.box,
                    [&](int left, int row, int count, const std::uint8_t* covers) {
                      span(left, row, count, covers, clip, lines, state.blend);
                    });
    }
  });
}

void RipPainter::type3Glyph(const DKText* object, const DKPlacedChar& c, bool marked) {
  const RipNesting nesting(shared_, object->font, c.code, {});
  if (!nesting) return;
  const DKDict* own = object->font->resources();
  const DKDict* resources = own ? own : resources_;
  const DKPageContent& content = glyphContent(object, c.code, resources);
  const DKGState& state = *object->gstate;
  const bool plain = std::exchange(shared_.look.outlines, false);
  RipPainter inner(shared_, surface_, plain ? clip_ : clipFor(state));
  inner.shape_ = shape_;
  inner.only_ = marked ? shared_.look.changes : plain ? std::optional(kPlainText) : only_;
  inner.inherited_ = {colourOf(state.fill, 1), colourOf(state.stroke, 1)};
  if (content.uncoloured && !inner.only_) inner.only_ = inner.inherited_->fill;
  const DKMatrix toDevice = dkMatrixConcat(dkMatrixConcat(object->font->matrix(), c.matrix), matrix_);
  if (content.root) inner.Draw(content.root, toDevice, resources);
  shared_.look.outlines = plain;
}

const DKPageContent& RipPainter::glyphContent(const DKText* object, std::uint32_t code, const DKDict* resources) {
  DKGState start = *object->gstate;
  std::unique_ptr<DKPageContent>& content = shared_.glyphContents[{
      object->font, code, resources, start.lineWidth, start.miterLimit, start.lineCap, start.lineJoin,
      start.dash.lengths, start.dash.phase, start.fillAlpha, start.strokeAlpha, start.blend}];
  if (content) return *content;
  // The colours are told apart from those that the glyph sets, and the mask holds for the glyph as a whole.
  start.fill = start.stroke = dkInitialColour();
  start.softMask = nullptr;
  start.ext = nullptr;
  DKStream* proc = object->font->CharProc(code);
  content = proc ? dkContentFromStream(shared_.doc, proc, resources, {}, &start) : std::make_unique<DKPageContent>();
  return *content;
}

// ---- Images

void RipPainter::paint(const DKImage* object) {
  if (!shared_.look.images && !inherited_) return;
  const DKMatrix toDevice = dkMatrixConcat(object->matrix, matrix_);
  if (shared_.look.outlines) return outline(kCrossedBox, toDevice);
  double width, height;
  dkMatrixGetScale(toDevice, width, height);
  int columns, rows;
  if (!dkImageGetSize(object->stream, columns, rows) || !(width < 1e6) || !(height < 1e6)) return;
  const auto pixels =
      dkImageLoad(shared_.doc, object, width, height,
                  surface_.pixel() == RipPixel::CMYK ? DKPixelUse::Press : DKPixelUse::Painting, shared_.progress);
  if (!pixels) {
    shared_.flawed = true;
    return;
  }
  const DKGState& state = *object->gstate;
  // Its own soft mask takes the place of the one that holds.
  const RipClip clip = dkDictGet(object->stream->dict, DKN.SMask).asStream() ? clip_ : clipFor(state);
  const RipBox area = ripBoxAround(ripDeviceRect(object->bbox, matrix_), clip.box);
  const bool smooth =
      dkDictGet(object->stream->dict, DKN.Interpolate).asBool() || width < 4.0 * columns || height < 4.0 * rows;
  RipImage source(pixels, toDevice, clip.box, smooth, inherited_.has_value(), shared_.progress);
  if (!pixels->rgb.empty()) {
    const std::uint8_t alpha = shape_ ? 255 : ripByte(strength() * state.fillAlpha);
    source.ForEachSpan([&](int x, int y, int count, const std::uint8_t* covers) {
      surface_.Span(x, y, count, covers, clip, source, alpha, state.blend);
    });
    return;
  }
  Paint paint = paintOf(object, false, area);
  if (paint.nothing) return;
  std::vector<std::uint8_t> cover;
  source.ForEachSpan([&](int x, int y, int count, const std::uint8_t* covers) {
    cover.resize(static_cast<std::size_t>(count));
    source.Cover(x, y, count, covers, cover.data());
    span(x, y, count, cover.data(), clip, paint, state.blend);
  });
}

void RipPainter::paint(const DKShadingObject* object) {
  if (shared_.look.outlines) return;  // its clip is all that it has of a shape
  const DKGState& state = *object->gstate;
  const RipClip clip = clipFor(state);
  const auto source = ripMakeShading(shared_.doc, object->shading, resources_, dkMatrixConcat(object->matrix, matrix_),
                                     false, clip.box, surface_.pixel(), [this] { return stop(true); });
  const std::uint8_t alpha = shape_ ? 255 : ripByte(strength() * state.fillAlpha);
  for (int y = clip.box.top; source && y < clip.box.bottom && !stop(); ++y)
    surface_.Span(clip.box.left, y, clip.box.width(), nullptr, clip, *source, alpha, state.blend);
}

// ---- Clips and groups

void RipPainter::addClipPath(const DKPath& path, bool evenOdd) {
  Rect rect;
  if (ripIsRectangle(path, matrix_, rect)) {
    clip_.box = ripTouchedByRectangle(rect, clip_.box);
    return;
  }
  Rect bounds{1e9, 1e9, -1e9, -1e9};
  for (std::uint32_t i = 0; i < path.pointCount; ++i) {
    const Point p = dkPointTransform(path.points[i], matrix_);
    bounds = {std::min(bounds.top, p.y), std::min(bounds.left, p.x), std::max(bounds.bottom, p.y),
              std::max(bounds.right, p.x)};
  }
  auto mask = std::make_shared<RipMask>();
  mask->box = clip_.box = ripBoxAround(bounds, clip_.box);
  // Clips in clips, thousands deep, would use up the memory: the innermost ones hold by their boxes only.
  std::size_t held = 0;
  for (const auto& outer : clip_.masks) held += outer->data.size();
  if (held > kMostMaskBytes) return;
  mask->data.resize(static_cast<std::size_t>(mask->box.width()) * static_cast<std::size_t>(mask->box.height()));
  ripFillPath(path, matrix_, evenOdd, mask->box, [&](int x, int y, int count, const std::uint8_t* covers) {
    std::copy_n(covers, count, mask->row(y) + (x - mask->box.left));
  });
  clip_.masks.push_back(std::move(mask));
}

void RipPainter::addClipTexts(const DKVisual* texts) {
  auto mask = std::make_shared<RipMask>();
  mask->box = clip_.box = ripBoxAround(ripDeviceRect(reachOfAll(texts), matrix_), clip_.box);
  mask->data.resize(static_cast<std::size_t>(mask->box.width()) * static_cast<std::size_t>(mask->box.height()));
  for (const DKVisual* each = texts; each; each = each->next) {
    const auto* text = static_cast<const DKText*>(each);
    dkTextForEachChar(text, [&](const DKPlacedChar& c) {
      const DKFontGlyph glyph = text->font->Glyph(c.code, c.length);
      if (!glyph.face) return;
      const DKMatrix place = dkMatrixConcat({glyph.stretch, 0, 0, 1, 0, 0}, dkMatrixConcat(c.matrix, matrix_));
      ripFillPath(ripGlyphPath(glyph.face->Outline(glyph.glyph)), place, false, mask->box,
                  [&](int x, int y, int count, const std::uint8_t* covers) {
                    std::uint8_t* row = mask->row(y) + (x - mask->box.left);
                    for (int i = 0; i < count; ++i) row[i] = std::max(row[i], covers[i]);
                  });
    });
  }
  clip_.masks.push_back(std::move(mask));
}

void RipPainter::addClip(const DKGroup* group) {
  if (group->type == DKGroup::Type::Clip)
    group->clipTexts ? addClipTexts(group->clipTexts) : addClipPath(group->path, group->evenOdd);
}

void RipPainter::clipGroup(const DKGroup* group) {
  const RipClip outer = clip_;
  addClip(group);
  if (!clip_.box.empty()) children(group);
  clip_ = outer;
  if (shared_.look.showClips && shared_.depth == 0 && !shape_ && group->path.opCount > 0) outline(group->path, matrix_);
}

const RipShared::Inside& RipShared::inside(const DKGroup* group) {
  const auto [place, fresh] = insides.try_emplace(group);
  Inside& found = place->second;
  for (const DKVisual* each = fresh ? group->first : nullptr; each && !(found.blends && found.clear);
       each = dkVisGetNextInTree(each, group)) {
    const DKGState* state = each->gstate;
    if (!state) continue;
    found.blends |= state->blend != DKBlend::Normal;
    found.clear |= state->fillAlpha < 1 || state->strokeAlpha < 1 || state->softMask;
  }
  found.clear |= found.blends;
  return found;
}

RipPainter RipPainter::other(RipSurface& surface, RipClip clip) const {
  RipPainter painter(shared_, surface, std::move(clip));
  painter.only_ = only_;
  painter.inherited_ = inherited_;
  painter.shape_ = shape_;
  painter.faded_ = faded_;
  painter.matrix_ = matrix_;
  painter.resources_ = resources_;
  return painter;
}

// Each object is composed with what was there before the group, and replaces the earlier ones where it lies.
void RipPainter::knockOut(const DKGroup* group, const std::shared_ptr<RipSurface>& before) {
  for (const DKVisual* each = group->first; each && !stop(); each = each->next) {
    const RipBox box = ripBoxIntersect(before->box(), areaOf(each));
    if (each->kind == DKVisualKind::Mark || box.empty()) continue;
    if (each->kind == DKVisualKind::Group && static_cast<const DKGroup*>(each)->type != DKGroup::Type::Form) {
      const auto* clipped = static_cast<const DKGroup*>(each);
      const RipClip outer = clip_;
      addClip(clipped);
      knockOut(clipped, before);
      clip_ = outer;
      continue;
    }
    const RipClip clip{box, clip_.masks};
    const auto backdrop = before->Copy(box), painted = before->Copy(box);
    RipSurface shape(box, surface_);
    other(*painted, clip).visual(each);
    RipPainter shaper = other(shape, clip);
    shaper.shape_ = true;
    shaper.visual(each);
    surface_.KnockOut(*painted, *backdrop, shape);
  }
}

void RipPainter::formGroup(const DKGroup* group) {
  const DKGState& state = *group->gstate;
  const DKDict* outerResources = resources_;
  resources_ = ripResourcesOf(group->form, resources_);

  const bool transparent = group->transparency && !shared_.look.outlines && !shape_;
  const bool plain = state.fillAlpha == 1 && state.blend == DKBlend::Normal && !state.softMask;
  const auto content = [&](RipPainter& painter) {
    const RipBox box = ripBoxAround(ripDeviceRect(group->bbox, matrix_), painter.clip_.box);
    if (transparent && group->knockout && shared_.inside(group).clear && !box.empty())
      painter.knockOut(group, painter.surface_.Copy(box));
    else
      painter.children(group);
  };
  if (!transparent || (plain && !(group->isolated && shared_.inside(group).blends))) {
    content(*this);
  } else {
    const RipClip clip = clipFor(state);
    const RipBox box = ripBoxAround(ripDeviceRect(group->bbox, matrix_), clip.box);
    if (!box.empty()) {
      // What blends with the objects below the group needs them.
      const bool onBackdrop = !group->isolated && state.blend == DKBlend::Normal && shared_.inside(group).blends;
      const auto layer = onBackdrop ? surface_.Copy(box) : std::make_shared<RipSurface>(box, surface_);
      RipPainter inner = other(*layer, {box, {}});
      content(inner);
      if (onBackdrop)
        surface_.Mix(layer, clip, ripByte(state.fillAlpha));
      else
        surface_.Compose(layer, clip, ripByte(state.fillAlpha), state.blend);
    }
  }
  resources_ = outerResources;
}
