#include "dkd/visual/dktextchars.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <utility>
#include <vector>

#include "dkd/font/dkfontface.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/layout/dkgalleyio.h"
#include "dkd/visual/dkdrawnletters.h"
#include "dkd/visual/dkspacedletters.h"
#include "dkd/visual/dktextsplit.h"
#include "global/icharorder.h"

istr dkTextOfCode(DKFont* font, std::uint32_t code, int length) {
  istr read = font->Unicode(code, length);
  if (read.size() == 1 && read[0] >= u' ' && !icharIsForm(read[0])) return read;
  if (read.size() == 1 && read[0] < u' ') {  // a blank, as some maps have it, unless it is seen, as large brackets are
    const DKFontGlyph glyph = font->Glyph(code, length);
    return glyph.face && glyph.face->HasInk(glyph.glyph) ? istr() : istr(u" ");
  }
  istr letters = istrSpellOut(read);
  std::replace_if(
      letters.begin(), letters.end(), [](ichar c) { return c < u' '; }, u' ');  // as some maps have it
  return letters.size() > 1 && !font->vertical() ? istrToShow(letters, letters) : letters;
}

// Some programs write it as a step behind each letter; 0 for none. Figures and single letters beside each other are
// words of their own: only narrow steps, or a text that has blanks, too, tell that they aren't.
static double findSteps(const DKText* text) {
  constexpr std::uint32_t kFewest = 5;                             // letters
  constexpr double kLeast = 0.08, kUneven = 0.08, kNarrow = 0.22;  // of the size
  constexpr double kKerned = 0.13;                                 // that "FA" may stand closer
  constexpr double kLeastFixed = 0.05;                             // in listings, whose letters nobody kerns
  if (text->pieceCount < kFewest || text->font->vertical()) return 0;
  const std::size_t letters = dkTextGetCodeCount(text);
  if (letters < kFewest || letters > text->pieceCount) return 0;
  std::vector<double> steps;  // one behind each letter, though a string without any may stand there
  bool blank = false;
  for (const DKTextPiece& piece : std::span(text->pieces, text->pieceCount)) {
    if (piece.length > 0) {
      std::size_t at = 0;
      const DKFontChar c = text->font->Next({piece.bytes, piece.length}, at);
      blank |= dkTextOfCode(text->font, c.code, c.length) == u" ";
      steps.push_back(0);
    }
    if (!steps.empty()) steps.back() -= piece.adjust / 1000;
  }
  if (steps.size() < letters) return 0;
  steps.pop_back();
  std::ranges::sort(steps);
  const double usual = steps[steps.size() / 2];
  const auto even = std::ranges::count_if(steps, [=](double step) { return std::fabs(step - usual) < kUneven; });
  const bool wide = steps.front() > kLeast || (steps.front() > kLeastFixed && dkFontIsFixedPitch(text->font));
  const bool spread = wide && steps.front() > usual - kKerned && 4 * even >= 3 * std::ssize(steps);
  return spread && (blank || usual < kNarrow) ? usual * text->size : 0;
}

// Between two letters it may be a blank or kerning instead. Then the texts of the line beside them don't have it. What
// is behind a single letter says nothing, and neither do the numbers of notes.
static bool isOneStep(const DKText* text) {
  constexpr double kAlike = 0.02, kBlank = 0.24;  // of the size
  constexpr int kFarthest = 8;                    // texts
  const bool setAnew = text->layout && text->layout->reading;
  const std::size_t letters = dkTextGetCodeCount(text);
  const bool few = letters == 2 || (letters == 3 && text->charSpace > kBlank * std::fabs(text->size));  // ". A t"
  if (setAnew || !few) return false;
  const DKMatrix& m = text->matrix;
  const double alike = kAlike * std::fabs(text->size), scale = m.a * m.a + m.b * m.b;
  const auto isSetOtherwise = [&](DKVisual* DKVisual::*beside) {
    const DKVisual* each = text->*beside;
    for (int i = 0; i < kFarthest && each && each->kind == DKVisualKind::Text; ++i, each = each->*beside) {
      const auto* other = static_cast<const DKText*>(each);
      const double up = (other->matrix.f - m.f) * m.a - (other->matrix.e - m.e) * m.b;
      if (other->font != text->font || other->size != text->size) continue;
      if (std::fabs(up) >= alike * scale) return false;
      const bool otherwise = std::fabs(other->charSpace - text->charSpace) > alike;
      if (otherwise || dkTextGetCodeCount(other) > 1) return otherwise;
    }
    return false;
  };
  return isSetOtherwise(&DKVisual::prev) || isSetOtherwise(&DKVisual::next);
}

bool dkTextIsBlank(const DKFont* before, const DKFont* behind, int mode, double white) {
  constexpr double kLeastFixed = 0.3;
  constexpr int kInvisible = 3;
  // Those of East Asia are as wide as each other, too.
  const auto isTypewriter = [](const DKFont* font) {
    return font->kind() == DKFont::Kind::Simple && dkFontIsFixedPitch(font);
  };
  return white > kDKLeastBlank &&
         (white > kLeastFixed || mode % 4 == kInvisible || !isTypewriter(before) || !isTypewriter(behind));
}

double dkTextGetLetterSpace(const DKText* text) {
  constexpr double kSeen = 0.02, kNone = 0.012, kBlank = 0.15;  // of the size
  constexpr double kFarthest = 2;  // the same; so some programs step from one column of figures to the next
  if (std::fabs(text->charSpace) < kSeen * std::fabs(text->size))
    return text->charSpace + findSteps(text) + dkSpacedLetterGetSpace(text);
  if (isOneStep(text)) return 0;
  const double space = text->charSpace / text->size;
  if (space > kFarthest) return 0;
  std::int64_t none = 0, all = static_cast<std::int64_t>(dkTextGetCodeCount(text)) - 1;  // places between letters
  for (std::uint32_t i = 0; i + 1 < text->pieceCount; ++i) {
    const double taken = text->pieces[i].adjust / 1000;
    if (std::fabs(taken) > kBlank) --all;
    none += std::fabs(space - taken) < kNone;
  }
  return none > 0 && 2 * none >= all ? 0 : text->charSpace;  // "Top", whose "o" stands under the "T"
}

bool dkTextGetInk(const DKText* text, Rect& ink) {
  bool any = false;
  dkTextForEachChar(text, [&](const DKPlacedChar& c) {
    if (Rect drawn; dkDrawnLetterGetBox(text, c, drawn)) {
      ink = std::exchange(any, true) ? rectUnion(ink, drawn) : drawn;
      return;
    }
    const DKFontGlyph glyph = text->font->Glyph(c.code, c.length);
    if (!glyph.face) return;
    for (const Point& each : glyph.face->Outline(glyph.glyph).points) {
      const Point p = dkPointTransform({each.x * glyph.stretch, each.y}, c.matrix);
      if (!std::exchange(any, true)) ink = {p.y, p.x, p.y, p.x};
      rectAddPoint(ink, p);
    }
  });
  return any;
}
