#include "dkd/visual/dkspacedletters.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <set>
#include <vector>

#include "dkd/font/dkfontlookup.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dktextsplit.h"
#include "global/ichartype.h"
#include "global/vnkmiddle.h"

namespace {

// In ems.
constexpr double kLeast = 0.04, kMost = 0.9;    // less is kerning, more parts columns
constexpr double kEven = 0.03, kKerned = 0.13;  // fonts may kern a few of them
constexpr double kAlike = 0.01;
constexpr double kWide = 0.35;  // so far stand letters in boxes

constexpr int kFewest = 3;     // letters
constexpr int kRepeated = 3;   // signs in the cells of a drawing are mostly the same; of words one in three is new ...
constexpr int kLong = 20;      // ... up to so many letters
constexpr int kFarthest = 80;  // letters to either side; no title is longer

/// Two letters that follow each other.
struct Step {
  double white, pitch;  ///< between their edges, and from middle to middle; in ems
  bool word;            ///< both are letters
};

double widthOf(const DKText* text) {
  std::size_t at = 0;
  return text->font->Next({text->pieces[0].bytes, text->pieces[0].length}, at).width;
}

char32_t letterOf(const DKText* text) {
  std::size_t at = 0;
  const DKFontChar c = text->font->Next({text->pieces[0].bytes, text->pieces[0].length}, at);
  const istr read = dkTextOfCode(text->font, c.code, c.length);
  return read.empty() ? 0 : char32_t{read[0]};
}

bool isLetter(const DKVisual* each) {
  if (!each || each->kind != DKVisualKind::Text) return false;
  const auto* text = static_cast<const DKText*>(each);
  return text->font && text->pieceCount == 1 && text->pieces[0].length > 0 && text->pieces[0].length <= 4 &&
         !text->font->vertical() && text->size > 0 && text->scale > 0 &&
         std::fabs(text->charSpace) < kAlike * text->size && dkTextGetCodeCount(text) == 1;
}

std::optional<Step> stepBetween(const DKText* text, const DKText* next) {
  const DKMatrix &m = text->matrix, &n = next->matrix;
  const double length = std::hypot(m.a, m.b), em = text->size * length * text->scale;
  const auto same = [&](double a, double b) { return std::fabs(a - b) < kAlike * length; };
  if (!(em > 0) || text->font != next->font || text->size != next->size || text->scale != next->scale ||
      text->rise != next->rise || !same(m.a, n.a) || !same(m.b, n.b) || !same(m.c, n.c) || !same(m.d, n.d))
    return {};
  const double x = n.e - m.e, y = n.f - m.f;
  if (std::fabs(y * m.a - x * m.b) > kAlike * length * em) return {};
  const double on = (x * m.a + y * m.b) / length / em, wide = widthOf(text);
  if (on < wide || on - wide > 2 * kMost) return {};
  return Step{on - wide, on + (widthOf(next) - wide) / 2, vnkIsAlpha(letterOf(text)) && vnkIsAlpha(letterOf(next))};
}

// How far values are from the one in their middle, in the middle.
double spreadOf(std::vector<double> values, double middle) {
  for (double& each : values) each = std::fabs(each - middle);
  return vnkGetMiddle(std::move(values));
}

}  // namespace

double dkSpacedLetterGetSpace(const DKText* text) {
  const auto isApart = [](const DKVisual* one, const DKVisual* next) {
    if (!isLetter(one) || !isLetter(next)) return false;
    const std::optional<Step> step = stepBetween(static_cast<const DKText*>(one), static_cast<const DKText*>(next));
    return step && step->white > kLeast;
  };
  if (!isApart(text, text->next) && !isApart(text->prev, text)) return 0;  // nearly all letters of running text
  std::vector<double> white, pitch;
  std::set<char32_t> letters{letterOf(text)};
  int words = 0;
  const auto take = [&](const DKText* one, const DKText* next) {
    const std::optional<Step> step = stepBetween(one, next);
    if (!step) return false;
    white.push_back(step->white);
    pitch.push_back(step->pitch);
    words += step->word;
    letters.insert({letterOf(one), letterOf(next)});
    return true;
  };
  const DKText* at = text;
  for (int i = 0; i < kFarthest && isLetter(at->next) && take(at, static_cast<const DKText*>(at->next)); ++i)
    at = static_cast<const DKText*>(at->next);
  at = text;
  for (int i = 0; i < kFarthest && isLetter(at->prev) && take(static_cast<const DKText*>(at->prev), at); ++i)
    at = static_cast<const DKText*>(at->prev);
  const int different = static_cast<int>(letters.size());
  if (words + 1 < kFewest || different < 2 || kRepeated * different < std::min(words, kLong)) return 0;
  const double usual = vnkGetMiddle(white);
  if (usual < kLeast || usual > kMost) return 0;
  const auto even =
      std::ranges::count_if(white, [=](double each) { return each > usual - kKerned && each < usual + kEven; });
  if (4 * even < 3 * std::ssize(white)) return 0;
  // One kerned pair says nothing of two.
  const bool tells = std::ssize(white) > kFewest || usual > kWide;
  if (tells && spreadOf(pitch, vnkGetMiddle(pitch)) + kAlike < spreadOf(white, usual) &&
      !dkFontIsFixedPitch(text->font))
    return 0;
  return std::round(usual * 1000) / 1000 * text->size;
}
