// A letter is laid over those of common fonts, each stretched to the same height and width, and is to be more like its
// own than like any that people tell from it. In 1,600 fonts of ordinary papers only 14 of 46,000 letters are not.
//
// Figures are known by the white that they close in, which stays when they are slanted, pressed or decorated; those
// without any are turned and set upright before they are compared. 230 installed fonts draw all of theirs so.
#include "dkd/font/dkletterforms.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <optional>
#include <string_view>
#include <tuple>
#include <utility>
#include <vector>

#include "dkd/document/dkdoc.h"
#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontfind.h"
#include "dkd/font/dkstrokes.h"
#include "global/icharfold.h"
#include "global/ichartype.h"

namespace {

constexpr std::string_view kLetters = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
constexpr std::size_t kColumns = 12, kRows = 16;

struct Form {
  std::array<float, kColumns * kRows> ink{};  // from 0 to 1
  double slim = 0, top = 0, bottom = 0;       // logarithm of its width by its height; ends in units of the font's size
};

// `slope`: how far it leans to the right with each unit of height; it is set upright.
std::optional<Form> formOf(const DKGlyphOutline& outline, double slope = 0) {
  constexpr std::size_t kLines = 3;  // through each row
  if (outline.points.empty()) return {};
  const auto [low, high] = std::ranges::minmax_element(outline.points, {}, &Point::y);
  const double height = high->y - low->y;
  std::vector<std::vector<DKStroke>> lines;
  double left = 1e9, right = -1e9;
  for (std::size_t i = 0; i < kRows * kLines; ++i) {
    const double y = low->y + height * (static_cast<double>(i) + 0.5) / (kRows * kLines);
    lines.push_back(dkOutlineFindStrokes(outline, y));
    if (lines.back().empty()) continue;
    for (DKStroke& each : lines.back()) each = {each.begin - slope * y, each.end - slope * y};
    left = std::min(left, lines.back().front().begin);
    right = std::max(right, lines.back().back().end);
  }
  if (!(height > 0) || !(right > left)) return {};
  Form form{{}, std::log((right - left) / height), high->y, low->y};
  const double cell = (right - left) / kColumns;
  for (std::size_t i = 0; i < lines.size(); ++i)
    for (const DKStroke& stroke : lines[i])
      for (std::size_t x = 0; x < kColumns; ++x) {
        const double begin = left + cell * static_cast<double>(x),
                     common = std::min(stroke.end, begin + cell) - std::max(stroke.begin, begin);
        if (common > 0) form.ink[i / kLines * kColumns + x] += static_cast<float>(common / cell / kLines);
      }
  return form;
}

DKGlyphOutline turnedBy(const DKGlyphOutline& outline, double angle) {
  DKGlyphOutline turned = outline;
  const double along = std::cos(angle), across = std::sin(angle);
  for (Point& each : turned.points) each = {each.x * along - each.y * across, each.x * across + each.y * along};
  return turned;
}

double differenceOf(const Form& a, const Form& b, bool figures) {
  const double slim = figures ? 0.05 : 0.3,
               ends = figures ? 0 : 0.5;  // some figures reach below the line, or are small
  double ink = 0;
  for (std::size_t i = 0; i < a.ink.size(); ++i) ink += std::fabs(a.ink[i] - b.ink[i]);
  return ink / static_cast<double>(a.ink.size()) + slim * std::fabs(a.slim - b.slim) +
         ends * (std::fabs(a.top - b.top) + std::fabs(a.bottom - b.bottom));
}

// The outline on a grid with a free cell all around, and the parts of it that hang together.
class Cells {
 public:
  explicit Cells(const DKGlyphOutline& outline) {
    const auto [low, high] = std::ranges::minmax_element(outline.points, {}, &Point::y);
    const auto [left, right] = std::ranges::minmax_element(outline.points, {}, &Point::x);
    const double width = (right->x - left->x) / (kAcross - 2), height = (high->y - low->y) / (kDown - 2);
    for (int y = 1; y + 1 < kDown; ++y)
      for (const DKStroke& stroke : dkOutlineFindStrokes(outline, low->y + (y - 0.5) * height))
        for (int x = 1; x + 1 < kAcross; ++x)
          if (const double at = left->x + (x - 0.5) * width;
              at > stroke.begin - width / 2 && at < stroke.end + width / 2)
            kinds_[static_cast<std::size_t>(y * kAcross + x)] = Ink;
  }

  /// The figures that are built so: in one piece, with white closed in there. The lowest row comes first.
  std::string_view FindFigures() {
    constexpr std::size_t kSpeck = 3;
    constexpr double kLow = 0.25, kMiddle = 0.65, kHigh = 0.72;  // of the height
    int pieces = 0, rings = 0;
    double bottom = 1, top = 0;
    for (std::size_t first = 1; first < kinds_.size(); ++first) {
      const Kind kind = kinds_[first];
      if (kind == Known) continue;
      const std::vector<int> part = take(static_cast<int>(first));
      if (kind == Ink) ++pieces;
      if (kind == Ink || part.size() <= kSpeck || part.front() == 1) continue;
      ++rings;
      const auto [least, most] = std::ranges::minmax(part);
      bottom = std::min(bottom, least / kAcross / static_cast<double>(kDown));
      top = std::max(top, most / kAcross / static_cast<double>(kDown));
    }
    if (rings == 0) return pieces == 1 ? "123457" : "";
    if (rings > 1) return pieces == 1 ? "08" : "";
    if (bottom < kLow && top > kHigh) return pieces <= 2 ? "04" : "";  // some noughts have a point in their midst
    return pieces > 1 ? "" : top < kMiddle ? "64" : "94";
  }

 private:
  enum Kind : std::uint8_t { White, Ink, Known };
  static constexpr int kAcross = 50, kDown = 60;

  std::vector<int> take(int first) {
    const Kind kind = kinds_[static_cast<std::size_t>(first)];
    std::vector<int> part{first};
    kinds_[static_cast<std::size_t>(first)] = Known;
    for (std::size_t i = 0; i < part.size(); ++i)
      for (int dy = -1; dy <= 1; ++dy)
        for (int dx = -1; dx <= 1; ++dx) {
          const int x = part[i] % kAcross + dx, y = part[i] / kAcross + dy;
          if (x < 0 || x >= kAcross || y < 0 || y >= kDown || (kind == White && dx && dy)) continue;
          Kind& next = kinds_[static_cast<std::size_t>(y * kAcross + x)];
          if (next != kind) continue;
          next = Known;
          part.push_back(y * kAcross + x);
        }
    return part;
  }

  std::vector<Kind> kinds_ = std::vector<Kind>(kAcross * kDown);
};

constexpr struct Common {
  const char* name;
  bool fixed, serif, italic, bold;
} kCommon[] = {{"Helvetica", false, false, false, false},     {"Times-Roman", false, true, false, false},
               {"Courier", true, true, false, false},         {"AvantGarde-Demi", false, false, false, true},
               {"Helvetica-Bold", false, false, false, true}, {"Helvetica-Oblique", false, false, true, false},
               {"Times-BoldItalic", false, true, true, true}};

class CommonLetters {
 public:
  CommonLetters() {
    for (const Common& each : kCommon) {
      const std::shared_ptr<DKFontFace> face =
          dkFontFindInstalled({each.name, each.fixed, each.serif, each.italic, each.bold, {}});
      for (std::size_t i = 0; face && i < kLetters.size(); ++i)
        if (const auto form = formOf(face->Outline(face->GlyphByUnicode(static_cast<unsigned char>(kLetters[i])))))
          forms_[i].push_back(*form);
    }
    for (std::size_t i = 0; i < kLetters.size(); ++i)
      for (std::size_t k = 0; k < kLetters.size(); ++k) alike_[i][k] = areAlike(i, k);
  }

  bool Has(const DKGlyphOutline& outline, std::size_t letter, bool surely) const {
    constexpr double kSurely = 0.12, kLetter = 2.2;
    if (forms_[letter].empty()) return true;
    if (letter < kFigures) return isFigure(outline, letter, surely);
    const std::optional<Form> form = formOf(outline);
    const double own = form ? find(*form, letter) : 0;
    for (std::size_t i = 0; i < kLetters.size() && own >= kSurely; ++i)
      if (!alike_[letter][i] && own > kLetter * find(*form, i)) return false;
    return true;
  }

  /// Whether a sign that is none of them, or several at once, looks like a figure. `own`: how others draw it.
  bool HasFigureLike(const DKGlyphOutline& outline, const DKGlyphOutline* own) const {
    constexpr double kSame = 0.12, kAlike = 0.25;
    const std::string_view figures = Cells(outline).FindFigures();
    const std::optional<Form> form = formOf(outline), usual = own ? formOf(*own) : std::nullopt;
    return form && std::ranges::any_of(figures, [&](char each) {
             const std::size_t figure = kLetters.find(each);
             return find(*form, figure) < kSame && !(usual && find(*usual, figure) < kAlike);
           });
  }

 private:
  static constexpr std::size_t kFigures = 10;

  bool isFigure(const DKGlyphOutline& outline, std::size_t figure, bool surely) const {
    constexpr double kMost = 1.6, kSame = 0.12, kStep = 0.17;  // the last one: ten degrees
    constexpr double kTallest = 1.2;                           // ems
    const std::string_view built = Cells(outline).FindFigures();
    const bool known = built.find(kLetters[figure]) != built.npos;
    const auto [low, high] = std::ranges::minmax_element(outline.points, {}, &Point::y);
    if ((!known && surely) || high->y - low->y > kTallest) return false;
    std::array<double, kFigures> least;
    least.fill(1e9);
    for (int turn = -2; turn <= 2; ++turn) {
      const DKGlyphOutline turned = turnedBy(outline, turn * kStep);
      for (int slope = -5; slope <= 5; ++slope)
        if (const std::optional<Form> form = formOf(turned, slope / 10.0))
          for (std::size_t i = 0; i < kFigures; ++i)
            if (!(turn < 0 && figure == 1 && i == 7))  // many a one has its stroke there where a seven leans
              least[i] = std::min(least[i], find(*form, i));
    }
    return std::ranges::all_of(built, [&](char each) {
      const std::size_t other = kLetters.find(each);
      return (known && alike_[figure][other]) || least[figure] <= kMost * least[other] || least[other] > kSame;
    });
  }

  double find(const Form& form, std::size_t letter) const {
    double least = 1e9;
    for (const Form& each : forms_[letter]) least = std::min(least, differenceOf(form, each, letter < kFigures));
    return least;
  }
  bool areAlike(std::size_t a, std::size_t b) const {
    constexpr double kAlike = 0.15;
    constexpr std::string_view kRings = "0Ooa";  // in narrow fonts, and in those with a simple "a"
    const auto isRing = [&](std::size_t letter) { return kRings.find(kLetters[letter]) != kRings.npos; };
    return (kLetters[a] | 0x20) == (kLetters[b] | 0x20) || (isRing(a) && isRing(b)) ||
           std::ranges::any_of(forms_[a], [&](const Form& form) { return find(form, b) < kAlike; });
  }

  std::array<std::vector<Form>, kLetters.size()> forms_;
  std::array<std::array<bool, kLetters.size()>, kLetters.size()> alike_{};
};

struct KnownLetters {
  std::map<std::tuple<const DKFont*, std::uint32_t, bool>, bool> letters;
};

}  // namespace

bool dkFontDrawsWhatItSays(DKFont& font, std::uint32_t code, int length, bool surely) {
  if (font.kind() == DKFont::Kind::Type3) return true;
  const auto [known, isNew] = dkDocCache<KnownLetters>(font.doc()).letters.try_emplace({&font, code, surely}, true);
  if (!isNew) return known->second;
  static const CommonLetters common;
  const DKFontGlyph glyph = font.Glyph(code, length);
  if (!glyph.face || glyph.face->Outline(glyph.glyph).points.empty()) return true;
  const DKGlyphOutline& outline = glyph.face->Outline(glyph.glyph);
  const istr text = font.Unicode(code, length), plain = IstrFolded(text).text();  // figures can be of full width
  const ichar said = text.size() == 1 && plain.size() == 1 ? (vnkIsDigit(plain[0]) ? plain : text)[0] : u'\0';
  if (const std::size_t letter = said < 0x80 ? kLetters.find(static_cast<char>(said)) : kLetters.npos;
      letter != kLetters.npos)
    return known->second = common.Has(outline, letter, surely);
  std::size_t at = 0;
  const char32_t sign = text.empty() ? 0 : istrNext(text, at);
  const std::shared_ptr<DKFontFace> other = sign && at == text.size() ? dkFontFindForCharacter(sign, {}) : nullptr;
  return known->second = !common.HasFigureLike(outline, other ? &other->Outline(other->GlyphByUnicode(sign)) : nullptr);
}
