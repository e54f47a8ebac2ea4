// A letter is laid over those of common fonts, each stretched to the same height and width, and is to be more like its
// own than like any that people tell from it. In 1,600 fonts of ordinary papers only 14 of 46,000 letters are not.
#include "dkd/font/dkletterforms.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <optional>
#include <string_view>
#include <utility>
#include <vector>

#include "dkd/document/dkdoc.h"
#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontfind.h"
#include "dkd/font/dkstrokes.h"

namespace {

constexpr std::string_view kLetters = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
constexpr std::size_t kColumns = 12, kRows = 16;

struct Form {
  std::array<float, kColumns * kRows> ink{};  // from 0 to 1
  double slim = 0, top = 0, bottom = 0;       // logarithm of its width by its height; ends in units of the font's size
};

std::optional<Form> formOf(const DKGlyphOutline& outline) {
  constexpr std::size_t kLines = 3;  // through each row
  if (outline.points.empty()) return {};
  const auto [low, high] = std::ranges::minmax_element(outline.points, {}, &Point::y);
  const double height = high->y - low->y;
  std::vector<std::vector<DKStroke>> lines;
  double left = 1e9, right = -1e9;
  for (std::size_t i = 0; i < kRows * kLines; ++i) {
    lines.push_back(dkOutlineFindStrokes(outline, low->y + height * (static_cast<double>(i) + 0.5) / (kRows * kLines)));
    if (lines.back().empty()) continue;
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

double differenceOf(const Form& a, const Form& b) {
  constexpr double kSlim = 0.3, kEnds = 0.5;
  double ink = 0;
  for (std::size_t i = 0; i < a.ink.size(); ++i) ink += std::fabs(a.ink[i] - b.ink[i]);
  return ink / static_cast<double>(a.ink.size()) + kSlim * std::fabs(a.slim - b.slim) +
         kEnds * (std::fabs(a.top - b.top) + std::fabs(a.bottom - b.bottom));
}

constexpr struct Common {
  const char* name;
  bool fixed, serif, italic, bold;
} kCommon[] = {{"Helvetica", false, false, false, false},
               {"Times-Roman", false, true, false, false},
               {"Courier", true, true, false, false},
               {"Helvetica-Bold", false, false, false, true},
               {"Helvetica-Oblique", false, false, true, false},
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

  bool Has(const Form& form, std::size_t letter) const {
    constexpr double kSurely = 0.12, kDigit = 1.6, kLetter = 2.2;  // digits differ less between fonts
    const double own = find(form, letter), most = kLetters[letter] <= '9' ? kDigit : kLetter;
    if (own < kSurely || forms_[letter].empty()) return true;
    for (std::size_t i = 0; i < kLetters.size(); ++i)
      if (!alike_[letter][i] && own > most * find(form, i)) return false;
    return true;
  }

 private:
  double find(const Form& form, std::size_t letter) const {
    double least = 1e9;
    for (const Form& each : forms_[letter]) least = std::min(least, differenceOf(form, each));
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
  std::map<std::pair<const DKFont*, std::uint32_t>, bool> letters;
};

}  // namespace

bool dkFontDrawsWhatItSays(DKFont& font, std::uint32_t code, int length) {
  const istr text = font.Unicode(code, length);
  const std::size_t letter =
      text.size() == 1 && text[0] < 0x80 ? kLetters.find(static_cast<char>(text[0])) : kLetters.npos;
  if (font.kind() == DKFont::Kind::Type3 || letter == kLetters.npos) return true;
  const auto [known, isNew] = dkDocCache<KnownLetters>(font.doc()).letters.try_emplace({&font, code}, true);
  if (!isNew) return known->second;
  static const CommonLetters common;
  const DKFontGlyph glyph = font.Glyph(code, length);
  const std::optional<Form> form = glyph.face ? formOf(glyph.face->Outline(glyph.glyph)) : std::nullopt;
  return known->second = !form || common.Has(*form, letter);
}
