/*
 * Finds the installed font whose letters have the same proportions as those of a document's font.
 * widthsOf collects the widths of ASCII letters and digits, offFrom scores a face against them,
 * and dkFontFindByWidths keeps the lowest score below a limit. Composite fonts and those with too
 * few letters are turned away before a font file is opened.
 */
#include "dkd/font/dkfontwidths.h"

#include <cmath>
#include <map>

#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontface.h"
#include "dkd/font/dkfontnames.h"
#include "dkd/font/dkinstalledfonts.h"
#include "global/ichartype.h"

namespace {

constexpr std::size_t kFewest = 5;  // letters that tell something
constexpr double kMostOff = 0.04;   // of their widths, together; other families are twice as far

// The families that most documents are set in.
constexpr const char* kFamilies[] = {"Latin Modern Roman",
                                     "Latin Modern Roman Caps",
                                     "Latin Modern Roman Slanted",
                                     "Latin Modern Sans",
                                     "Latin Modern Mono",
                                     "Liberation Serif",
                                     "Liberation Sans",
                                     "Liberation Mono",
                                     "Nimbus Roman",
                                     "Nimbus Sans",
                                     "Nimbus Mono PS",
                                     "P052",
                                     "C059",
                                     "DejaVu Sans"};

using Widths = std::map<char32_t, double>;

Widths widthsOf(const DKFont* font) {
  Widths widths;
  for (std::uint32_t code = 0; code < 256; ++code) {
    const istr text = font->Unicode(code, 1);
    if (text.size() != 1 || text[0] >= 0x80 || !vnkIsAlnum(char32_t{text[0]}) || !font->CanShow(code, 1)) continue;
    const char byte = static_cast<char>(code);
    std::size_t at = 0;
    // The first code of a letter counts. Without widths of 0, the sum that offFrom divides by is
    // above 0.
    if (const double width = font->Next({&byte, 1}, at).width; width > 0) widths.emplace(text[0], width);
  }
  return widths;
}

// How far the letters of an installed font are from these, as a share of them all, in the unit that fits best.
double offFrom(const Widths& widths, DKFontFace& face) {
  double both = 0, square = 0, sum = 0, off = 0;
  std::map<char32_t, double> own;
  for (const auto& [letter, width] : widths) {
    const unsigned glyph = face.GlyphByUnicode(letter);
    // One missing letter rules the face out.
    if (!glyph) return HUGE_VAL;
    const double advance = own[letter] = face.Advance(glyph);
    both += width * advance;
    square += advance * advance;
    sum += width;
  }
  if (square <= 0) return HUGE_VAL;
  // both / square is the scale with the least squared error. Widths 5 and 6 against advances 0.5
  // and 0.6 give 6.1 / 0.61 = 10 and nothing off; against 0.6 and 0.6 both become 5.5, which is
  // off by 1 / 11, about 0.09, and too far.
  for (const auto& [letter, width] : widths) off += std::fabs(width - own[letter] * both / square);
  return off / sum;
}

}  // namespace

const DKInstalledFont* dkFontFindByWidths(const DKFont* font) {
  if (font->kind() == DKFont::Kind::Composite) return nullptr;
  const Widths widths = widthsOf(font);
  if (widths.size() < kFewest) return nullptr;
  const DKInstalledFont* best = nullptr;
  // Starting at the limit, a font must be below it to count at all. On a tie the earlier one
  // stays.
  double least = kMostOff;
  for (const char* family : kFamilies) {
    for (const DKInstalledFont* installed : dkInstalledFontsByFamily(dkFontFamilyKey(family))) {
      const std::shared_ptr<DKFontFace> face = DKFontFace::FromFile(installed->path, installed->index);
      const double off = face ? offFrom(widths, *face) : HUGE_VAL;
      if (off < least) least = off, best = installed;
    }
  }
  // Points into the list of installed fonts, which lives as long as the process.
  return best;
}
