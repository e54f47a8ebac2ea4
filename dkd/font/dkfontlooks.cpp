/*
 * Judges by a font's outlines whether it is bold, italic, upright or has serifs, and how wide its
 * letters are. Outlines come from a font face, or from the drawing operators or dot pictures of
 * Type 3 letters. One routine cuts them at chosen heights, measures the strokes found there, and
 * lets the letters vote on one result. That result is kept per font dictionary in the document's
 * cache, or per thread for installed fonts. The yes-or-no questions at the end read these results,
 * and some fall back on what the font's file or name says.
 */
#include "dkd/font/dkfontlooks.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <functional>
#include <optional>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "dkd/document/dkdoc.h"
#include "dkd/file/dkstream.h"
#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontcodes.h"
#include "dkd/font/dkfontembed.h"
#include "dkd/font/dkfontface.h"
#include "dkd/font/dkfontnames.h"
#include "dkd/font/dkinstalledfonts.h"
#include "dkd/font/dkstrokes.h"

namespace {

// ---- Outlines

// Of a letter that is a picture of dots, as old programs for papers have them: each run of black dots is a box.
std::optional<DKGlyphOutline> readDottedLetter(const DKFont& font, std::string_view page) {
  constexpr std::string_view kBegin = "BI", kData = "ID ";
  constexpr unsigned kMost = 2000;  // dots
  const std::size_t begin = page.find(kBegin), data = page.find(kData, begin);
  if (begin == std::string_view::npos || data == std::string_view::npos) return {};
  const std::string_view head = page.substr(begin, data - begin);
  // Returns 0 for a missing key, so a picture without a width or height is refused below.
  const auto numberOf = [head](std::string_view key) {
    const std::size_t at = head.find(key);
    unsigned number = 0;
    if (at != std::string_view::npos) std::from_chars(head.data() + at + key.size(), head.data() + head.size(), number);
    return number;
  };
  // Rows are padded to whole bytes: 10 dots take (10 + 7) / 8 = 2 bytes.
  const unsigned width = numberOf("/W "), height = numberOf("/H "), row = (width + 7) / 8;
  const std::string_view dots = page.substr(data + kData.size());
  double place[6] = {};  // of the picture
  std::string_view before = page.substr(0, page.find(" cm"));
  // The six numbers before the first "cm" are read from the last to the first, so place[5] is
  // filled first. Each needs a space or line break before it, the first one too, else the letter
  // is given up.
  for (int i = 6; i-- > 0;) {
    const std::size_t at = before.find_last_of(" \r\n");
    if (at == std::string_view::npos) return {};
    std::from_chars(before.data() + at + 1, before.data() + before.size(), place[i]);
    before = before.substr(0, at);
  }
  const bool packed = head.find("/F") != std::string_view::npos;
  // A filtered picture isn't unpacked here. The length check keeps isBlack from reading behind the
  // data, and the size limit keeps the number of boxes in bounds.
  if (packed || width == 0 || height == 0 || std::max(width, height) > kMost || dots.size() < std::size_t{row} * height)
    return {};
  // The picture fills a square of side 1 that "cm" stretches, so one dot is place[0] / width
  // across. A picture 20 dots wide and stretched to 40 has dots 2 units wide, which the font's
  // matrix then brings to ems.
  const double across = place[0] / width * font.matrix().a, down = place[3] / height * font.matrix().d;
  // The upper left corner, as the first row of dots is the top one while y grows upwards.
  const Point corner{place[4] * font.matrix().a, (place[5] + place[3]) * font.matrix().d};
  DKGlyphOutline outline;
  const auto isBlack = [&](unsigned x, unsigned y) {
    // The highest bit of a byte is the leftmost dot. The check of x ends a run at the right edge,
    // before the padding bits or the next row.
    return x < width && static_cast<unsigned char>(dots[std::size_t{y} * row + x / 8]) >> (7 - x % 8) & 1;
  };
  for (unsigned y = 0; y < height; ++y)
    for (unsigned x = 0, end = 0; x < width; x = end + 1) {
      // In a row 01101000 the runs are 1 to 3 and 4 to 5. The dot at `end` is white or past the
      // edge, so the outer loop goes on at end + 1.
      for (end = x; isBlack(end, y); ++end) {
      }
      if (end == x) continue;
      const double left = corner.x + across * x, right = corner.x + across * end;
      const double top = corner.y - down * y, bottom = top - down;
      using enum DKGlyphOutline::Op;
      // Close takes no point, so five operations go with four points.
      outline.ops.insert(outline.ops.end(), {Move, Line, Line, Line, Close});
      outline.points.insert(outline.points.end(), {{left, bottom}, {left, top}, {right, top}, {right, bottom}});
    }
  return outline;
}

}  // namespace

// Of a letter that is a little page: where programs draw the letters of a font, they write nothing but one path.
std::optional<DKGlyphOutline> dkFontReadDrawnLetter(const DKFont& font, std::uint32_t code, bool dots) {
  DKStreamData data;
  const DKStream* letter = font.CharProc(code);
  if (!letter || dkStreamDecode(letter, data) != 0) return {};
  // Text and pictures can't be mixed: once "BI" occurs, the letter is read as dots or not at all.
  if (data.bytes.find("BI") != std::string::npos) return dots ? readDottedLetter(font, data.bytes) : std::nullopt;
  DKGlyphOutline outline;
  std::vector<double> numbers;
  // Takes an operation only with exactly its count of numbers: "c" needs three points, so six. Of
  // the matrix only the two scales count; slant and shift are left out.
  const auto add = [&](DKGlyphOutline::Op op, std::size_t points) {
    if (numbers.size() != 2 * points) return false;
    outline.ops.push_back(op);
    for (std::size_t i = 0; i < numbers.size(); i += 2)
      outline.points.push_back({font.matrix().a * numbers[i], font.matrix().d * numbers[i + 1]});
    return true;
  };
  std::string_view rest = data.bytes;
  while (true) {
    // At the end find_first_not_of gives npos, and removing more than there is would be undefined,
    // hence the minimum.
    rest.remove_prefix(std::min(rest.find_first_not_of(" \r\n\t"), rest.size()));
    if (rest.empty()) return outline;
    const std::string_view word = rest.substr(0, rest.find_first_of(" \r\n\t"));
    rest.remove_prefix(word.size());
    double number = 0;
    if (std::from_chars(word.data(), word.data() + word.size(), number).ec == std::errc()) {
      numbers.push_back(number);
      continue;
    }
    // The width operators and the fills add nothing to the outline, and their numbers are dropped.
    // Any other word, such as "re" or "cm", gives up the whole letter, since half an outline would
    // measure wrongly.
    const bool drawn = word == "m"   ? add(DKGlyphOutline::Move, 1)
                       : word == "l" ? add(DKGlyphOutline::Line, 1)
                       : word == "c" ? add(DKGlyphOutline::Curve, 3)
                       : word == "h" ? add(DKGlyphOutline::Close, 0)
                                     : word == "d0" || word == "d1" || word == "f" || word == "f*";
    if (!drawn) return {};
    numbers.clear();
  }
}

namespace {

// ---- Letters

using OutlineOf = std::function<std::optional<DKGlyphOutline>(char letter)>;

// Also holds what round letters tell: there `foot` means a strong contrast between thick and thin,
// and `leans` stays false.
struct Stem {
  double width;
  bool foot;  // it is wider at its lower end
  bool leans = false;
};

// Of a letter that begins with an upright stroke down to the line.
std::optional<Stem> measureStem(const DKGlyphOutline& outline) {
  constexpr double kLow = 0.2, kHigher = 0.3;     // of the letter's height, below all that goes off the stem
  constexpr double kAbove = 0.008, kFoot = 0.02;  // ems
  constexpr double kLeans = 0.1;                  // of the height
  const auto [lowest, highest] = std::ranges::minmax_element(outline.points, {}, &Point::y);
  if (lowest == outline.points.end()) return {};
  const double height = highest->y - lowest->y;
  const auto low = dkOutlineFindStrokes(outline, lowest->y + kLow * height),
             higher = dkOutlineFindStrokes(outline, lowest->y + kHigher * height),
             end = dkOutlineFindStrokes(outline, lowest->y + kAbove);
  if (low.empty() || higher.empty() || end.empty()) return {};
  // The shift of the left edge between both cuts, a tenth of the height apart, is taken times ten.
  // With 0.015 ems between them the stem leans 0.15, which for a letter 0.7 high is more than the
  // 0.07 allowed.
  const double leans = (higher[0].begin - low[0].begin) / (kHigher - kLow);  // over its whole height
  // The left edge is carried on down to the line, so that a slant isn't taken for a foot. An
  // upright stem beginning at 0.10 whose end begins at 0.06 sticks out by 0.04, more than 0.02,
  // and has one.
  return Stem{low[0].width(), low[0].begin - kLow * leans - end[0].begin > kFoot, leans > kLeans * height};
}

// Round letters and digits have no feet, but those that go with serifs are much thinner above and below than beside.
std::optional<Stem> measureRound(DKGlyphOutline outline) {
  constexpr double kContrast = 1.6;
  const auto middleOf = [&outline](auto place) {
    const auto [least, most] = std::ranges::minmax_element(outline.points, {}, place);
    return (std::invoke(place, *least) + std::invoke(place, *most)) / 2;
  };
  if (outline.points.empty()) return {};
  const auto across = dkOutlineFindStrokes(outline, middleOf(&Point::y));
  // With x and y swapped, the same search for strokes cuts from top to bottom. The outline is
  // passed by value for this, and middleOf sees the swapped points because it holds a reference.
  for (Point& point : outline.points) std::swap(point.x, point.y);
  const auto down = dkOutlineFindStrokes(outline, middleOf(&Point::y));
  // A ring is cut into two strokes both ways. Other counts, as a zero with a slash may give, tell
  // nothing.
  if (across.size() != 2 || down.size() != 2) return {};
  // Sides of 0.09 over a top of 0.05 count as serifs, for 1.6 * 0.05 is 0.08.
  return Stem{across[0].width(), across[0].width() > kContrast * down[0].width()};
}

DKFontLooks measure(const OutlineOf& outlineOf) {
  DKFontLooks looks;
  std::vector<double> widths;
  std::size_t feet = 0, leaning = 0;
  // Adds one vote for each letter that could be measured; those that the font lacks, or that have
  // no clear stroke, are passed over.
  const auto measureAll = [&](std::string_view letters, const auto& measureOne) {
    for (const char letter : letters) {
      const std::optional<DKGlyphOutline> outline = outlineOf(letter);
      const std::optional<Stem> stem = outline ? measureOne(*outline) : std::nullopt;
      if (!stem) continue;
      widths.push_back(stem->width);
      feet += stem->foot;
      leaning += stem->leans;
    }
  };
  measureAll("nhmrilHIFPR", measureStem);
  // Only for subsets without one usable stem, such as those with digits alone.
  if (widths.empty()) measureAll("o0Oe", measureRound);
  if (widths.empty()) return looks;
  // The median, so that one odd letter doesn't decide. Of an even count it is the upper one of the
  // middle two.
  const auto middle = widths.begin() + std::ssize(widths) / 2;
  std::ranges::nth_element(widths, middle);
  looks.stem = *middle;
  // More than half must have feet: 3 of 5 do, 2 of 4 don't.
  looks.serif = 2 * feet > widths.size();
  looks.leans = 2 * leaning > widths.size();
  // Italics end in a stroke of the pen, and have no feet.
  if (!looks.serif && looks.leans) {
    // The stem is already stored, so the votes can start afresh with round letters. If none can be
    // measured, 0 > 0 leaves `serif` false.
    widths.clear();
    feet = 0;
    measureAll("o0Oe", measureRound);
    looks.serif = 2 * feet > widths.size();
  }
  return looks;
}

template <class Each>
void forEachLetter(const Each& each) {
  for (char c = '0'; c <= '9'; ++c) each(c);
  for (char c = 'A'; c <= 'Z'; ++c) each(c);
  for (char c = 'a'; c <= 'z'; ++c) each(c);
}

}  // namespace

double DKFontLooks::WidthBeside(const DKFontLooks& other) const {
  double own = 0, its = 0;
  for (const auto& [letter, width] : widths) {
    const auto found = other.widths.find(letter);
    if (found == other.widths.end()) continue;
    own += width;
    its += found->second;
  }
  return own > 0 && its > 0 ? own / its : 1;
}

static DKFontLooks measureFace(DKFontFace& face) {
  const auto glyphOf = [&face](char letter) { return face.GlyphByUnicode(static_cast<unsigned char>(letter)); };
  DKFontLooks looks = measure([&](char letter) -> std::optional<DKGlyphOutline> {
    // Glyph 0 stands for a missing character and isn't measured.
    const unsigned glyph = glyphOf(letter);
    return glyph ? std::optional(face.Outline(glyph)) : std::nullopt;
  });
  forEachLetter([&](char letter) {
    if (const unsigned glyph = glyphOf(letter)) looks.widths[letter] = face.Advance(glyph);
  });
  return looks;
}

static DKFontLooks measureFont(DKFont* font) {
  const bool drawn = font->kind() == DKFont::Kind::Type3;
  // The empty looks returned here have a stem of 0, so known() is false.
  if (!drawn && !font->embedded()) return {};
  const auto codeOf = [font](char letter) { return dkFontGetGlyphIndex(font, static_cast<unsigned char>(letter)); };
  DKFontLooks looks = measure([&](char letter) -> std::optional<DKGlyphOutline> {
    const std::optional<DKFontCode> code = codeOf(letter);
    if (!code) return {};
    if (drawn) return dkFontReadDrawnLetter(*font, code->code, true);
    const DKFontGlyph glyph = font->Glyph(code->code, code->length);
    return glyph.face ? std::optional(glyph.face->Outline(glyph.glyph)) : std::nullopt;
  });
  forEachLetter([&](char letter) {
    const std::optional<DKFontCode> code = codeOf(letter);
    if (!code) return;
    std::string bytes;
    std::size_t at = 0;
    dkFontAppendCode(bytes, *code);
    // Widths are those that the font gives for its codes in text, not the advances of its face.
    looks.widths[letter] = font->Next(bytes, at).width;
  });
  return looks;
}

namespace {
struct KnownLooks {
  std::unordered_map<const DKDict*, DKFontLooks> of;
};
}  // namespace

const DKFontLooks& dkFontGetLooks(const DKFont* font) {
  const auto [known, fresh] = dkDocCache<KnownLooks>(font->doc()).of.try_emplace(font->dict());
  // Fonts without looks are kept as well and not measured again. References into the map stay good
  // when others are added.
  if (fresh) known->second = measureFont(dkDocGetFont(font->doc(), DKObj(font->dict())));
  return known->second;
}

const DKFontLooks& dkInstalledFontGetLooks(const DKInstalledFont& font) {
  // Each thread measures for itself, so no lock is needed. The index is in the key because one
  // file can hold several fonts; one that can't be loaded keeps empty looks.
  thread_local std::unordered_map<std::string, DKFontLooks> all;
  const auto [known, fresh] = all.try_emplace(font.path + '|' + std::to_string(font.index));
  if (fresh)
    if (const std::shared_ptr<DKFontFace> face = DKFontFace::FromFile(font.path, font.index))
      known->second = measureFace(*face);
  return known->second;
}

// The names of installed fonts tell, and files get their letters one by one.
static bool doLettersTell(const DKFont* font) {
  return !dkFontIsFromFile(font);
}

bool dkFontLooksBold(const DKFont* font) {
  constexpr double kBold = 0.1035;  // ems: no plain letters have more
  // Fonts from files are turned away before anything is measured. Without looks the stem is 0, so
  // the answer is no.
  return doLettersTell(font) && dkFontGetLooks(font).stem > kBold;
}

bool dkFontLooksItalic(const DKFont* font) {
  return doLettersTell(font) && dkFontGetLooks(font).leans;
}

bool dkFontLooksUpright(const DKFont* font) {
  const DKFontLooks& looks = dkFontGetLooks(font);
  // Not the opposite of dkFontLooksItalic: without looks both say no, and fonts from files are
  // judged here too.
  return looks.known() && !looks.leans;
}

// The pen of some italics is nearly as thick everywhere: then their file tells.
bool dkFontHasSerifs(const DKFont* font) {
  const DKFontLooks& looks = dkFontGetLooks(font);
  // Measured serifs count in any case, but their absence only for upright letters. Leaning letters
  // without them, and fonts without looks, go on to the file's flag and the name.
  if (looks.known() && (looks.serif || !looks.leans)) return looks.serif;
  return font->wish().serif || dkFontNameLooksSerif(font->wish().name);
}
