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

constexpr istrview kLigatures[] = {u"fi", u"fl", u"ff", u"ffi", u"ffl", u"fb", u"fh", u"fj",
                                   u"fk", u"ft", u"Th", u"tt",  u"ti",  u"ct", u"st"};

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

void dkFontMendLigatures(DKFont& font, DKCMap& map) {
  constexpr std::size_t kMostCodes = 0x10000;
  if (font.kind() == DKFont::Kind::Simple) takeNames(font, map);
  if (!font.embedded()) return;
  std::map<ichar, std::vector<Letter>> letters;
  map.ForEachText(kMostCodes, [&](std::uint32_t code, const istr& text) {
    if (text.size() != 1 || istrview(u"Tbcfhijklst").find(text[0]) == istrview::npos) return;
    std::string bytes;
    const DKFontCode own{code, font.kind() == DKFont::Kind::Composite ? 2 : 1};
    dkFontAppendCode(bytes, own);
    std::size_t at = 0;
    letters[text[0]].push_back({own, font.Next(bytes, at).width});
  });
  const std::map<ichar, std::vector<Letter>> told = letters;
  for (const istrview ligature : kLigatures) {
    const auto begins = told.find(ligature[0]);
    const auto ends = letters.find(ligature.back());
    if (begins == told.end() || ends == letters.end()) continue;
    const Letter& first = *std::ranges::min_element(begins->second, {}, &Letter::width);
    std::erase_if(ends->second, [&](const Letter& letter) {
      if (letter.code == first.code || !isAsWideAs(ligature, letter, first, told.at(ligature.back())) ||
          !beginsLike(font, letter, first))
        return false;
      map.SetText(letter.code.code, ligature);
      return true;
    });
  }
}
