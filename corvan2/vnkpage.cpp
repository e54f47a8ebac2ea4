/*
 * Turns a page into words, lines, galleys, paragraphs and cells by running a fixed sequence of
 * steps over one VNKPage. Their order matters: paragraphs, for one, are sought in the galleys and
 * lines found before. For reading from the right, the words are mirrored before lines are sought,
 * and the later steps run unchanged.
 */
#include "corvan2/vnkpage.h"

#include <algorithm>
#include <utility>

#include "corvan2/vnkdoc.h"
#include "global/ichartype.h"

// Words in the order in which they are read from the right, in spaces whose x grows to the left.
static void turnRound(VNKPage& page) {
  page.fromRight = true;
  for (DKMatrix& turn : page.turns) turn = {-turn.a, -turn.b, turn.c, turn.d, 0, 0};
  std::reverse(page.words.begin(), page.words.end());
  bool follows = false, blank = false;
  for (VNKWord& word : page.words) {
    // Negating turns the order of the edges round, so they trade places first: 100 to 130 becomes
    // -130 to -100, with left still the smaller.
    std::swap(word.left, word.right);
    word.left = -word.left;
    word.right = -word.right;
    std::swap(word.follows, follows);  // what told of the one before tells of the one behind
    const auto letters = page.letters.begin() + word.letters, end = letters + word.length;
    if (std::any_of(letters, end, [](ichar c) { return vnkIsRtl(char32_t{c}); })) std::reverse(letters, end);
  }
  for (auto word = page.words.rbegin(); word != page.words.rend(); ++word)
    if (!word->blank) std::swap(word->blankBehind, blank);
}

static VNKPage analyse(DKPage* page, bool alone, bool fromRight) {
  VNKPage result;
  result.page = page;
  vnkPageFindWords(result);
  if (fromRight) turnRound(result);
  vnkPageFindLines(result);
  const VNKSurroundings around = vnkPageLookAround(result, alone ? 0 : kPagesAround);
  vnkPageFindGalleys(result, around);
  vnkPageFindParas(result, around);
  vnkPageFindCells(result);
  vnkPageSortGalleys(result);
  return result;
}

VNKPage vnkPageAnalyse(DKPage* page, bool alone) {
  return analyse(page, alone, false);
}

VNKPage vnkPageAnalyseFromRight(DKPage* page) {
  return analyse(page, true, true);
}

istr vnkLineText(const VNKPage& page, const VNKLine& line) {
  istr text;
  bool white = false;
  for (const std::uint32_t i : line.words) {
    const VNKWord& word = page.words[i];
    if ((white || word.gap) && !word.blank && !text.empty()) text += word.tab ? u'\t' : u' ';
    // White space is carried across blank words, so a run of them asks for one separator in front
    // of the next word that is not blank.
    white = word.blankBehind || (white && word.blank);
    text += vnkWordText(page, word);
  }
  return text;
}
