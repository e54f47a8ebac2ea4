// Two shapes are the same when no ink of one lies farther than a cell from that of the other: so fonts may differ a
// little in weight and height.
#include "corvan2/page/basics/signshapes.h"

#include <algorithm>
#include <cmath>

#include "dkd/font/dkglyphnames.h"
#include "dkd/object/dknames.h"

namespace {

// A glyph is laid on a grid of 36 by 42 such cells, from -0.12 to 1.32 across and from -0.42 to
// 1.26 upward, so that descenders and accents have room. Shapes can be compared with each other
// only as long as these numbers are the same for both.
constexpr double kCell = 0.04, kLeft = -0.12, kBottom = -0.42;  // in parts of the size
constexpr std::u16string_view kDrawn = u"…─│┌┐└┘├┤┬┴┼";
// Quotes and dots are too small to be told from each other so.
constexpr std::u16string_view kOthers = u"-!#$%&()*+/:;<=>?@[\\]^_{|}~–—•←→↑↓©®™×÷±≤≥≠«»‹›§¶†‡€£¥▪■";
constexpr int kCurveSteps = 6;
constexpr char16_t kEastAsia = 0x2C00;  // behind the signs; there are too many characters from here on

// A number for an outline. Programs that embed fonts may round its points to a thousandth of the size.
std::size_t numberOf(const DKGlyphOutline& outline) {
  // Values are rounded to steps of 0.004, so that 0.500 and 0.501 both become 125 and give one
  // number.
  constexpr double kSteps = 250;
  std::size_t number = outline.ops.size();
  const auto add = [&number](double value) {
    // Multiplying before adding makes the order of the values count. Overflow just wraps, as the
    // type is unsigned.
    number = number * 1'000'003 + std::hash<long>()(std::lround(value * kSteps));
  };
  add(outline.advance);
  for (const Point& point : outline.points) {
    add(point.x);
    add(point.y);
  }
  return number;
}

// Of characters that look alike, such as a quote and the letter that is one, those of everyday texts come first.
istr usualFirst(istr characters) {
  static const istr kUsual = [] {
    istr usual;
    const char* const* names = dkEncodingGlyphNames(DKN.WinAnsiEncoding);
    for (int code = 0; code < 256; ++code) usual += dkGlyphNameToUnicode(names[code]);
    return usual;
  }();
  // Stable, so that within both groups the characters stay in the order in which they were found,
  // which is by code.
  std::ranges::stable_partition(characters, [](ichar c) { return kUsual.find(c) != istr::npos; });
  return characters;
}

}  // namespace

// The edges keep their direction, for vnkEdgesCross counts windings by it. A contour returns to
// its start only by its closing operation; a Move alone adds no edge.
std::vector<VNKEdge> vnkOutlineGetEdges(const DKGlyphOutline& outline) {
  std::vector<VNKEdge> edges;
  Point start, pen;
  std::size_t at = 0;
  const auto to = [&](Point next) {
    edges.push_back({pen, next});
    pen = next;
  };
  for (const DKGlyphOutline::Op op : outline.ops) {
    if (op == DKGlyphOutline::Move) {
      start = pen = outline.points[at++];
    } else if (op == DKGlyphOutline::Line) {
      to(outline.points[at++]);
    } else if (op == DKGlyphOutline::Curve) {
      // The first point must be a copy, since each short line drawn below moves the pen. The curve
      // takes three points: two controls and its end.
      const Point a = pen, b = outline.points[at], c = outline.points[at + 1], d = outline.points[at + 2];
      at += 3;
      for (int i = 1; i <= kCurveSteps; ++i) {
        const double t = static_cast<double>(i) / kCurveSteps, u = 1 - t;
        const double wa = u * u * u, wb = 3 * u * u * t, wc = 3 * u * t * t, wd = t * t * t;
        // At the last step t is 1 and the first three weights are 0, so the pen stands exactly on
        // the curve's end and the next edge joins without a gap.
        to({wa * a.x + wb * b.x + wc * c.x + wd * d.x, wa * a.y + wb * b.y + wc * c.y + wd * d.y});
      }
    } else {
      to(start);
    }
  }
  return edges;
}

std::vector<std::pair<double, int>> vnkEdgesCross(const std::vector<VNKEdge>& edges, double y) {
  std::vector<std::pair<double, int>> crossings;
  // An end on the line itself counts as below it. So a corner there is crossed once by an outline
  // that passes through, and level edges never count, which also keeps the division from zero. The
  // edge from (0, 0) to (2, 4) meets y = 1 at x = 0.5, going up.
  for (const auto& [from, to] : edges)
    if ((from.y <= y) != (to.y <= y))
      crossings.emplace_back(from.x + (y - from.y) / (to.y - from.y) * (to.x - from.x), from.y < to.y ? 1 : -1);
  std::ranges::sort(crossings);
  return crossings;
}

VNKSignShapes::Shape VNKSignShapes::draw(const DKGlyphOutline& outline) {
  constexpr int kParts = 4;  // lines through each row, so that thin strokes aren't missed
  Shape shape;
  const std::vector<VNKEdge> edges = vnkOutlineGetEdges(outline);
  for (int line = 0; line < kRows * kParts; ++line) {
    // The half puts each line in the middle of its quarter cell. The first runs at -0.415, and the
    // two around the baseline at -0.005 and 0.005, so that an edge lying on the baseline itself is
    // not hit.
    const auto crossings = vnkEdgesCross(edges, kBottom + (line + 0.5) * kCell / kParts);
    int winding = 0;
    for (std::size_t i = 0; i + 1 < crossings.size(); ++i) {
      winding += crossings[i].second;
      // What lies between this crossing and the next is ink unless the windings cancel out.
      // Overlapping contours of one direction thus stay filled, and a contour of the other
      // direction cuts a hole.
      if (winding == 0) continue;
      // Ink beyond the sides is gathered in the outermost column rather than written into another
      // row: x = 0.5 gives column 15, and x = 2 would give 53 but is held at 35.
      const auto column = [](double x) { return std::clamp(std::floor((x - kLeft) / kCell), 0.0, kColumns - 1.0); };
      const auto last = static_cast<int>(column(crossings[i + 1].first));
      for (int x = static_cast<int>(column(crossings[i].first)); x <= last; ++x)
        shape.ink.set(static_cast<std::size_t>(line / kParts * kColumns + x));
    }
  }
  // Edge cells need no care: no sign reaches them but lines, which go on there.
  const Cells sides = shape.ink | shape.ink << 1 | shape.ink >> 1;
  // Shifting the widened rows, not the ink alone, takes in the diagonal neighbours too: one cell
  // of ink has a block of three by three around it.
  shape.near = sides | sides << kColumns | sides >> kColumns;
  return shape;
}

// Both directions are needed, since a short bar may lie wholly inside a plus sign. Shapes without
// ink are like nothing, not even each other.
bool VNKSignShapes::isLike(const Shape& one, const Shape& other) {
  return one.ink.any() && other.ink.any() && (one.ink & ~other.near).none() && (other.ink & ~one.near).none();
}

const std::vector<VNKSignShapes::Sign>& VNKSignShapes::signsOf(const DKFontWish& wish) {
  // The list is made once for each font name, so other properties of the wish count only at the
  // first call. Later insertions into the map don't move it, and the returned reference stays
  // good.
  const auto [place, fresh] = signs_.try_emplace(wish.name);
  if (!fresh) return place->second;
  const std::shared_ptr<DKFontFace> usual = dkFontFindInstalled(wish);
  for (const std::u16string_view list : {kDrawn, kOthers}) {
    for (const char16_t sign : list) {
      std::shared_ptr<DKFontFace> face = usual;
      // When the font lacks a sign, another installed font may lend its look. A sign that is found
      // nowhere is left out of the list.
      if (!face || !face->GlyphByUnicode(sign)) face = dkFontFindForCharacter(sign, wish);
      const unsigned glyph = face ? face->GlyphByUnicode(sign) : 0;
      if (glyph) place->second.push_back({sign, list == kOthers, draw(face->Outline(glyph))});
    }
  }
  return place->second;
}

istr VNKSignShapes::Read(DKFontFace& face, unsigned glyph, const DKFontWish& wish, bool all) {
  const Shape shape = draw(face.Outline(glyph));
  if (shape.ink.none()) return {};
  const Sign* best = nullptr;
  std::size_t least = shape.ink.size();
  for (const Sign& sign : signsOf(wish)) {
    if (!isLike(sign.shape, shape)) continue;
    const std::size_t off = (sign.shape.ink ^ shape.ink).count();
    // On equal difference the earlier sign stays. Unless all signs are wanted, one from the second
    // list must match cell for cell, while a line of a drawn tree may differ a little.
    if (off >= least || (sign.letterLike && !all && off > 0)) continue;
    least = off;
    best = &sign;
  }
  return best ? istr(1, best->sign) : istr();
}

VNKSignShapes::Same VNKSignShapes::ReadSame(DKFontFace& face, unsigned glyph, const DKFontWish& wish) {
  // The entry is made even when no font is found, so that later calls neither search nor fill
  // again.
  const auto [place, fresh] = same_.try_emplace(wish.name);
  const std::shared_ptr<DKFontFace> installed = fresh ? dkFontFindInstalled(wish) : nullptr;
  for (char16_t character = u'!'; installed && character < kEastAsia; ++character) {
    // Characters without ink are kept out, or blanks would share one outline.
    if (const unsigned own = installed->GlyphByUnicode(character); own && installed->HasInk(own))
      place->second[numberOf(installed->Outline(own))].push_back({character, own});
  }
  const auto found = place->second.find(numberOf(face.Outline(glyph)));
  if (found == place->second.end()) return {};
  Same same;
  // If Latin and Cyrillic "o" share an outline as glyphs 82 and 598, say, glyph 598 gives the
  // Cyrillic one, certain. Glyph 7 gives both, uncertain, with the Latin one first.
  for (const Letter& letter : found->second)
    if (letter.glyph == glyph) same.characters += letter.character;
  same.certain = !same.characters.empty() || found->second.size() == 1;
  if (same.characters.empty())
    for (const Letter& letter : found->second) same.characters += letter.character;
  same.characters = usualFirst(same.characters);
  return same;
}

bool VNKSignShapes::IsVersion(DKFontFace& face, const std::vector<unsigned>& glyphs, const DKFontWish& wish) {
  constexpr int kFewest = 4;
  const std::shared_ptr<DKFontFace> installed = dkFontFindInstalled(wish);
  if (!installed) return false;
  int same = 0, other = 0;
  for (const unsigned glyph : glyphs) {
    if (!face.HasInk(glyph)) continue;
    ++(isLike(draw(face.Outline(glyph)), draw(installed->Outline(glyph))) ? same : other);
  }
  // Four of seven are enough; three of three are too few, and four of eight are no majority.
  return same >= kFewest && same > other;
}

istr VNKSignShapes::ReadVersion(DKFontFace& face, unsigned glyph, const DKFontWish& wish) {
  // Kept apart from the outlines of ReadSame: a slightly changed outline has another number, so
  // here whole shapes are stored and compared.
  const auto [place, fresh] = letters_.try_emplace(wish.name);
  const std::shared_ptr<DKFontFace> installed = fresh ? dkFontFindInstalled(wish) : nullptr;
  for (char16_t character = u'!'; installed && character < kEastAsia; ++character) {
    if (const unsigned own = installed->GlyphByUnicode(character); own && installed->HasInk(own))
      place->second.push_back({{character, own}, draw(installed->Outline(own))});
  }
  const Shape shape = draw(face.Outline(glyph));
  std::vector<Letter> alike;
  std::size_t least = shape.ink.size();
  for (const auto& [letter, its] : place->second) {
    const bool ascii = letter.character < 0x80;  // has had the same numbers in all versions
    if ((ascii && letter.glyph != glyph) || !isLike(shape, its)) continue;
    // ASCII comes first in the list, and a like shape with the same glyph number settles it,
    // however close a later character may be.
    if (ascii) return istr(1, letter.character);
    const std::size_t off = (shape.ink ^ its.ink).count();
    // Differences of 12, 9, 9 and 15 cells leave the second and third: a closer one clears the
    // list, an equal one joins it.
    if (off > least) continue;
    if (off < least) alike.clear();
    least = off;
    alike.push_back(letter);
  }
  istr characters;
  for (const Letter& letter : alike) {
    // The glyph number decides only between those that look equally close.
    if (letter.glyph == glyph) return istr(1, letter.character);
    characters += letter.character;
  }
  return usualFirst(characters);
}
