#include "dkd/font/dkligatures.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <vector>

#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontcodes.h"
#include "dkd/font/dkfontface.h"

namespace {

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

// Capital letters that the map calls small ones can be as wide as a ligature.
bool beginsLike(DKFont& font, const Letter& ligature, const Letter& letter) {
  constexpr double kLow = 0.03, kHigh = 0.72, kStep = 0.03, kSame = 0.04, kPart = 0.85;
  const DKFontGlyph one = font.Glyph(ligature.code.code, ligature.code.length);
  const DKFontGlyph other = font.Glyph(letter.code.code, letter.code.length);
  if (!one.face || !other.face) return false;
  const DKGlyphOutline ours = one.face->Outline(one.glyph), its = other.face->Outline(other.glyph);
  int same = 0, all = 0;
  for (double y = kLow; y < kHigh; y += kStep) {
    const double left = leftAt(its, y);
    if (left == HUGE_VAL) continue;
    ++all;
    same += std::fabs(left - leftAt(ours, y)) < kSame;
  }
  return all > 0 && same >= kPart * all;
}

}  // namespace

void dkFontMendLigatures(DKFont& font, DKCMap& map) {
  constexpr std::size_t kMostCodes = 0x10000;
  constexpr double kTighter = 0.1, kWider = 0.02;  // than its letters, in sizes
  if (!font.embedded()) return;
  std::map<ichar, std::vector<Letter>> letters;
  map.ForEachText(kMostCodes, [&](std::uint32_t code, const istr& text) {
    if (text != u"f" && text != u"i" && text != u"l") return;
    std::string bytes;
    const DKFontCode own{code, font.kind() == DKFont::Kind::Composite ? 2 : 1};
    dkFontAppendCode(bytes, own);
    std::size_t at = 0;
    letters[text[0]].push_back({own, font.Next(bytes, at).width});
  });
  const std::vector<Letter>& f = letters[u'f'];
  if (f.empty()) return;
  const Letter& first = *std::ranges::min_element(f, {}, &Letter::width);
  for (const ichar last : {u'i', u'l'}) {
    const std::vector<Letter>& all = letters[last];
    if (all.size() < 2) continue;
    const double width = std::ranges::min_element(all, {}, &Letter::width)->width;
    for (const Letter& letter : all) {
      for (const istrview before : {u"f", u"ff"}) {
        const double wider = letter.width - width - first.width * static_cast<double>(before.size());
        if (wider < -kTighter || wider > kWider || letter.width <= width || !beginsLike(font, letter, first)) continue;
        map.SetText(letter.code.code, istr(before) + last);
        break;
      }
    }
  }
}
