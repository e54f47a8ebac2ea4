// The page is drawn with its texts and without them: where that is the same, nobody sees the word. It doesn't matter
// then what hides it.
#include "dkd/visual/dkcopied.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <vector>

#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextchars.h"
#include "global/ichartype.h"
#include "rip/rip.h"

namespace {

// In a picture of the page.
struct Word {
  RipBox place;
  bool upright = false;  // its line goes up or down
  // Filled in by isSeenOrDrawn, so it means nothing until that has run for the word.
  bool seen = false;
};

// Joins the boxes of successive letters or figures into one word, and any other sign ends it.
// `within` starts as false for each text, so the first letter opens a new word and `words.back()`
// is never a word of an earlier text.
void addWords(const DKText* text, const DKMatrix& toPicture, std::vector<Word>& words) {
  constexpr RipBox kAnywhere{-100'000, -100'000, 100'000, 100'000};
  bool within = false;
  dkTextForEachChar(text, [&](const DKPlacedChar& c) {
    const bool letter = std::ranges::any_of(dkTextOfCode(text->font, c.code, c.length), vnkIsAlnum);
    const RipBox cell = ripBoxAround(dkRectTransform(rectFromQuad(dkTextCell(text, c)), toPicture), kAnywhere);
    const DKMatrix line = dkMatrixConcat(c.matrix, toPicture);
    if (letter && within) {
      RipBox& word = words.back().place;
      word = {std::min(word.left, cell.left), std::min(word.top, cell.top), std::max(word.right, cell.right),
              std::max(word.bottom, cell.bottom)};
    } else if (letter) {
      // The first letter decides for the whole word: a and b are how far its line runs across and
      // down the picture, so a quarter turn leaves a at 0 and makes the word upright.
      words.push_back({cell, std::fabs(line.b) > std::fabs(line.a)});
    }
    within = letter;
  });
}

std::vector<Word> wordsOf(const DKPageContent* content, const DKMatrix& toPicture) {
  std::vector<Word> words;
  for (const DKVisual* each = content->root; each; each = dkVisGetNextInTree(each, content->root)) {
    // Letters that only clip a group hang on the group and not in the tree, so they are gathered
    // separately.
    const DKVisual* clips = each->kind == DKVisualKind::Group ? static_cast<const DKGroup*>(each)->clipTexts : nullptr;
    if (each->kind == DKVisualKind::Text) addWords(static_cast<const DKText*>(each), toPicture, words);
    for (; clips; clips = clips->next)
      if (clips->kind == DKVisualKind::Text) addWords(static_cast<const DKText*>(clips), toPicture, words);
  }
  return words;
}

// Compares along and across the line instead of by x and y, so one test serves both level and
// upright words.
bool areBeside(const Word& a, const Word& b) {
  constexpr double kNear = 1;  // times as high
  if (a.upright != b.upright) return false;
  const auto alongOf = [](const Word& word) {
    return word.upright ? std::pair(word.place.top, word.place.bottom) : std::pair(word.place.left, word.place.right);
  };
  const auto acrossOf = [](const Word& word) {
    return word.upright ? std::pair(word.place.left, word.place.right) : std::pair(word.place.top, word.place.bottom);
  };
  const auto [aLow, aHigh] = acrossOf(a);
  const auto [bLow, bHigh] = acrossOf(b);
  const auto [aBegin, aEnd] = alongOf(a);
  const auto [bBegin, bEnd] = alongOf(b);
  const int common = std::min(aHigh, bHigh) - std::max(aLow, bLow), gap = std::max(aBegin - bEnd, bBegin - aEnd);
  // Heights of 20 and 12 that share 8 rows pass, as 16 > 12, and the gap must then be below 20.
  // Words that overlap along the line have a negative gap and pass as well.
  return 2 * common > std::min(aHigh - aLow, bHigh - bLow) && gap < kNear * std::max(aHigh - aLow, bHigh - bLow);
}

// Whether texts make a difference there. What was recognised in a scan lies over something drawn.
bool isSeenOrDrawn(RipSurface& whole, RipSurface& without, const RipBox& place, bool& seen) {
  constexpr int kSeen = 16, kDrawn = 40;  // of 255: of a letter on its ground, and of a scan
  int least = 255, most = 0;
  for (int y = place.top; y < place.bottom; ++y)
    for (int x = place.left; x < place.right; ++x) {
      const std::uint8_t *with = whole.at(x, y), *ground = without.at(x, y);
      // There is no early exit, because `least` and `most` need all pixels of the place if no
      // difference turns up.
      for (int i = 0; i < 3; ++i) seen |= std::abs(with[i] - ground[i]) >= kSeen;
      least = std::min<int>(least, ground[1]);
      most = std::max<int>(most, ground[1]);
    }
  // A word wholly off the paper has an empty place and isn't counted as hidden, but its `seen`
  // stays false, so it can't make a neighbour count either.
  return seen || place.empty() || most - least >= kDrawn;
}

}  // namespace

// False also means that it couldn't be found out: too much work, or a drawing that failed.
bool dkPageCopiesWhatItShows(DKPage* page, VNKProgress* progress) {
  constexpr double kScale = 2, kMostPixels = 1e6, kMostWork = 2e8;  // no page that people read has as many words
  const double width = dkPageGetShownWidth(page), height = dkPageGetShownHeight(page);
  RipParams params;
  params.page = page;
  params.progress = progress;
  // A page of 500 by 500 points still gets the full scale of 2, one of 1000 by 1000 only 1. The
  // inner max keeps a page without area from dividing by zero.
  params.scaleX = params.scaleY = std::min(kScale, std::sqrt(kMostPixels / std::max(width * height, 1.0)));
  const DKMatrix toPicture =
      dkMatrixConcat(dkPageGetMatrix(page), {params.scaleX, 0, 0, -params.scaleY, 0, height * params.scaleY});
  const RipBox paper = ripPageBox(page, params.scaleX, params.scaleY);
  std::vector<Word> words = wordsOf(dkPageGetContent(page), toPicture);
  if (words.empty()) return true;
  double work = 0;
  // Adds up the pixels that isSeenOrDrawn would visit, so that a page with too many is given up
  // before anything is drawn.
  for (const Word& word : words) {
    const RipBox place = ripBoxIntersect(word.place, paper);
    work += static_cast<double>(place.width()) * place.height();
  }
  std::unique_ptr<RipSurface> whole, without;
  if (work > kMostWork || ripRender(params, whole) != 0) return false;
  params.texts = false;
  if (ripRender(params, without) != 0) return false;
  std::vector<Word> hidden;
  // All words have to pass here before the comparison below, which relies on `seen` of every other
  // word.
  for (Word& word : words)
    if (!isSeenOrDrawn(*whole, *without, ripBoxIntersect(word.place, paper), word.seen)) hidden.push_back(word);
  // The product limits the pairs to compare. A hidden word counts only beside a seen one; hidden
  // words among themselves change nothing.
  return static_cast<double>(hidden.size()) * static_cast<double>(words.size()) < kMostWork &&
         std::ranges::none_of(hidden, [&](const Word& word) {
           return std::ranges::any_of(words, [&](const Word& other) { return other.seen && areBeside(word, other); });
         });
}
