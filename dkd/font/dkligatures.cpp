#include "dkd/font/dkligatures.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <vector>

#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontcodes.h"
#include "dkd/font/dkfontface.h"
#include "global/icharencode.h"
#include "global/ichartype.h"

namespace {

constexpr istrview kLigatures[] = {u"fi", u"fl", u"ff", u"ffi", u"ffl", u"fb",  u"fh", u"fj",
                                   u"fk", u"ft", u"Th", u"tt",  u"ti",  u"tti", u"ct", u"st"};

struct Letter {
  DKFontCode code;
  double width;
};

// The left edge of a glyph at a height, in sizes; infinite where it has no ink.
double leftAt(const DKGlyphOutline& outline, double y) {
  double left = HUGE_VAL;
  Point start, last;
  const auto cross = [&](Point a, Point b) {
    if ((a.y > y) != (b.y > y)) left = std::min(left, a.x + (b.x - a.x) * (y - a.y) / (b.y - a.y));
    last = b;
  };
  std::size_t at = 0;
  for (const DKGlyphOutline::Op op : outline.ops) {
    if (op == DKGlyphOutline::Move)
      start = last = outline.points[at++];
    else if (op == DKGlyphOutline::Close)
      cross(last, start);
    else
      for (int i = op == DKGlyphOutline::Curve ? 3 : 1; i > 0; --i) cross(last, outline.points[at++]);
  }
  return left;
}

// How much of a letter's left edge a ligature has, from 0 to 1.
double findSameBegin(DKFont& font, const Letter& ligature, const Letter& letter) {
  constexpr double kLow = 0.03, kHigh = 0.72, kStep = 0.03, kSame = 0.04;
  const DKFontGlyph one = font.Glyph(ligature.code.code, ligature.code.length);
  const DKFontGlyph other = font.Glyph(letter.code.code, letter.code.length);
  if (!one.face || !other.face) return 0;
  const DKGlyphOutline ours = one.face->Outline(one.glyph), its = other.face->Outline(other.glyph);
  int same = 0, all = 0;
  for (double y = kLow; y < kHigh; y += kStep) {
    const double left = leftAt(its, y);
    if (left == HUGE_VAL) continue;
    ++all;
    same += std::fabs(left - leftAt(ours, y)) < kSame;
  }
  return all > 0 ? static_cast<double>(same) / all : 0;
}

// The same for the right edge of the last letter. An "i" has white below its dot, where an "l" has none.
double findSameEnd(DKFont& font, const Letter& ligature, const Letter& letter) {
  constexpr double kLow = 0.03, kHigh = 0.72, kStep = 0.03, kSame = 0.04;
  const auto mirrored = [&font](const Letter& each) {
    const DKFontGlyph glyph = font.Glyph(each.code.code, each.code.length);
    DKGlyphOutline outline = glyph.face ? glyph.face->Outline(glyph.glyph) : DKGlyphOutline();
    for (Point& point : outline.points) point.x = each.width - point.x;
    return outline;
  };
  const DKGlyphOutline ours = mirrored(ligature), its = mirrored(letter);
  int same = 0, all = 0;
  for (double y = kLow; y < kHigh; y += kStep) {
    const double own = leftAt(ours, y), other = leftAt(its, y);
    if (other == HUGE_VAL && own > letter.width / 2) continue;
    ++all;
    same += std::fabs(own - other) < kSame;
  }
  return all > 0 ? static_cast<double>(same) / all : 0;
}

constexpr double kSameBegin = 0.85;  // other signs can be as wide as a ligature

// `like`: all glyphs that the map calls by its last letter. Where there is no other "i" or "l", which are narrow, an
// "f" tells enough.
bool isAsWideAs(istrview ligature, const Letter& letter, const Letter& first, const std::vector<Letter>& like) {
  constexpr double kTighter = 0.12, kWider = 0.02;  // than its letters, in sizes
  constexpr double kLeast = 1.3, kMore = 0.8;       // widths of an "f"
  const auto before = static_cast<double>(ligature.size() - 1);
  if (like.size() == 1) {
    const double more = letter.width / first.width - before;
    return istrview(u"il").find(ligature.back()) != istrview::npos && ligature[0] == u'f' && more > kLeast - 1 &&
           more < kLeast - 1 + kMore;
  }
  const double last = std::ranges::min_element(like, {}, &Letter::width)->width;
  const double wider = letter.width - last - before * first.width;
  return letter.width > last && wider > -kTighter && wider < kWider;
}

}  // namespace

// Others have a sign of the keyboard there, but the glyph has its name.
static void takeNames(const DKFont& font, DKCMap& map) {
  constexpr std::uint32_t kCodes = 256;
  for (std::uint32_t code = 0; code < kCodes; ++code)
    if (const std::string& name = font.glyphName(code); name.size() > 1 && name[0] == 'f') {
      const auto ligature = std::ranges::find(kLigatures, utf8toistr(name));
      const istr text = map.Unicode(code);
      if (ligature != std::end(kLigatures) && !text.empty() && !vnkIsAlpha(text[0])) map.SetText(code, *ligature);
    }
}

static double widthOf(DKFont& font, const DKFontCode& code) {
  std::string bytes;
  dkFontAppendCode(bytes, code);
  std::size_t at = 0;
  return font.Next(bytes, at).width;
}

// The program of a font may know what the map leaves out. Ligatures have signs of their own there, if any.
static bool isKnownSign(const DKFont& font, const DKFontCode& code) {
  constexpr ichar kPrivate = 0xE000, kLastPrivate = 0xF8FF, kFirst = 0xFB00, kLast = 0xFB06;
  const istr text = font.Unicode(code.code, code.length);
  return !text.empty() && !(text[0] >= kPrivate && text[0] <= kLastPrivate) && !(text[0] >= kFirst && text[0] <= kLast);
}

// Others leave them out of the map. `told`: the letters that it has.
static void addMissing(DKFont& font, const std::map<ichar, std::vector<Letter>>& told, DKCMap& map) {
  constexpr unsigned kMost = 10'000;                // glyphs; fonts of East Asia have more
  constexpr double kTighter = 0.06, kWider = 0.02;  // than their letters, in sizes
  constexpr double kSameEnd = 0.75;                 // an "i" may have lost its dot
  const DKFontFace* face = font.face();
  if (font.kind() != DKFont::Kind::Composite || !face || face->glyphCount() > kMost) return;
  const auto narrowest = [&told](ichar c) { return *std::ranges::min_element(told.at(c), {}, &Letter::width); };
  for (std::uint32_t code = 1; code < face->glyphCount(); ++code) {
    if (!map.Unicode(code).empty()) continue;
    const Letter own{{code, 2}, widthOf(font, {code, 2})};
    const DKFontGlyph glyph = font.Glyph(code, 2);
    if (!glyph.face || glyph.glyph == 0 || !glyph.face->HasInk(glyph.glyph)) continue;
    istrview best;
    double most = 0;  // how alike they are
    for (const istrview ligature : kLigatures) {
      if (!std::ranges::all_of(ligature, [&told](ichar c) { return told.contains(c); })) continue;
      double wider = own.width;
      for (const ichar c : ligature) wider -= narrowest(c).width;
      if (wider < -kTighter || wider > kWider) continue;
      const double begin = findSameBegin(font, own, narrowest(ligature[0]));
      if (begin < kSameBegin) continue;
      const double end = findSameEnd(font, own, narrowest(ligature.back())), alike = begin + end - std::fabs(wider);
      if (end >= kSameEnd && alike > most) most = alike, best = ligature;
    }
    if (!best.empty() && !isKnownSign(font, own.code)) map.SetText(code, best);
  }
}

void dkFontMendLigatures(DKFont& font, DKCMap& map) {
  constexpr std::size_t kMostCodes = 0x10000;
  if (font.kind() == DKFont::Kind::Simple) takeNames(font, map);
  if (!font.embedded()) return;
  std::map<ichar, std::vector<Letter>> letters;
  map.ForEachText(kMostCodes, [&](std::uint32_t code, const istr& text) {
    if (text.size() != 1 || istrview(u"Tbcfhijklst").find(text[0]) == istrview::npos) return;
    const DKFontCode own{code, font.kind() == DKFont::Kind::Composite ? 2 : 1};
    letters[text[0]].push_back({own, widthOf(font, own)});
  });
  const std::map<ichar, std::vector<Letter>> told = letters;
  for (const istrview ligature : kLigatures) {
    const auto begins = told.find(ligature[0]);
    const auto ends = letters.find(ligature.back());
    if (begins == told.end() || ends == letters.end()) continue;
    const Letter& first = *std::ranges::min_element(begins->second, {}, &Letter::width);
    std::erase_if(ends->second, [&](const Letter& letter) {
      if (letter.code == first.code || !isAsWideAs(ligature, letter, first, told.at(ligature.back())) ||
          findSameBegin(font, letter, first) < kSameBegin)
        return false;
      map.SetText(letter.code.code, ligature);
      return true;
    });
  }
  addMissing(font, told, map);
}
