/*
 * Reconciles two analyses of one page, read from the left and from the right, and prepares the
 * words for the second. vnkPageTurnRound mirrors the spaces and the order of words, so that code
 * made for reading from the left can work on them unchanged. When both sides have their frames,
 * vnkPageShareGalleys compares these by the words they hold and drops those that belong to the
 * other side.
 */
#include "corvan2/page/lines/directions.h"

#include <algorithm>
#include <set>
#include <utility>

#include "corvan2/page/basics/vnkpage.h"
#include "dkd/layout/dkgalleyio.h"
#include "global/ichartype.h"

namespace {

using Words = std::set<std::pair<const DKText*, std::uint32_t>>;

// A stored frame lies in its own space, and so tells its side.
bool isFromRight(const DKTextFrame& frame) {
  // The sign of the cross product tells whether the frame is mirrored: along (1, 0) and up (0, 1)
  // give 1 against 0, from the left; along (-1, 0) gives -1, from the right.
  const Point *p = frame.quad.p, along{p[3].x - p[0].x, p[3].y - p[0].y}, up{p[1].x - p[0].x, p[1].y - p[0].y};
  return along.x * up.y < along.y * up.x;
}

bool isFromRight(const VNKPage& page, const VNKGalley& galley) {
  if (galley.frame) return isFromRight(*galley.frame);
  const auto count = std::count_if(galley.lines.begin(), galley.lines.end(),
                                   [&page](std::uint32_t i) { return page.lines[i].fromRight; });
  // A tie counts as from the left, and so does a frame without lines.
  return 2 * static_cast<std::size_t>(count) > galley.lines.size();
}

// Words are known by their text object and first place in it, since their indices differ between
// the two pages once one is turned round.
Words wordsOf(const VNKPage& page, const VNKGalley& galley) {
  Words words;
  for (const std::uint32_t line : galley.lines)
    for (const std::uint32_t i : page.lines[line].words) words.insert({page.words[i].text, page.words[i].first});
  return words;
}

bool haveCommon(const Words& a, const Words& b) {
  return std::any_of(a.begin(), a.end(), [&b](const auto& word) { return b.contains(word); });
}

void keep(std::vector<VNKGalley>& galleys, const std::vector<char>& kept) {
  std::vector<VNKGalley> rest;
  for (std::size_t i = 0; i < galleys.size(); ++i)
    if (kept[i]) rest.push_back(std::move(galleys[i]));
  galleys = std::move(rest);
}

}  // namespace

bool vnkPageHasFromRight(const VNKPage& page) {
  return std::any_of(page.lines.begin(), page.lines.end(), [](const VNKLine& line) {
    return line.stored ? isFromRight(*line.stored->frame) : line.fromRight;
  });
}

void vnkPageShareGalleys(VNKPage& fromLeft, VNKPage& fromRight) {
  std::vector<Words> left;
  std::vector<char> leftKept, rightKept;
  for (const VNKGalley& galley : fromLeft.galleys) {
    left.push_back(wordsOf(fromLeft, galley));
    leftKept.push_back(!isFromRight(fromLeft, galley));
  }
  Words taken;
  for (const VNKGalley& galley : fromRight.galleys) {
    const Words words = wordsOf(fromRight, galley);
    std::vector<std::size_t> within;  // a name or a number that seemed to stand alone
    bool apart = isFromRight(fromRight, galley);
    for (std::size_t i = 0; i < left.size() && apart; ++i) {
      if (!leftKept[i] || !haveCommon(left[i], words)) continue;
      within.push_back(i);
      // A frame from the right wins over one from the left only if it holds all of its words; a
      // partial overlap leaves them to the left. The losers are marked after the loop, because a
      // later frame may still refuse this one.
      apart = std::includes(words.begin(), words.end(), left[i].begin(), left[i].end());
    }
    rightKept.push_back(apart);
    if (!apart) continue;
    taken.insert(words.begin(), words.end());
    for (const std::size_t each : within) leftKept[each] = false;
  }
  // Frames set aside as read from the right come back if no kept frame of the other side took any
  // of their words, lest the text be lost.
  for (std::size_t i = 0; i < left.size(); ++i) leftKept[i] = leftKept[i] || !haveCommon(left[i], taken);
  keep(fromLeft.galleys, leftKept);
  keep(fromRight.galleys, rightKept);
}

void vnkPageTurnRound(VNKPage& page) {
  page.fromRight = true;
  for (DKMatrix& turn : page.turns) turn = {-turn.a, -turn.b, turn.c, turn.d, 0, 0};
  std::reverse(page.words.begin(), page.words.end());
  bool follows = false, blank = false;
  for (VNKWord& word : page.words) {
    // A word from 10 to 30 now lies from -30 to -10, so left stays less than right.
    std::swap(word.left, word.right);
    word.left = -word.left;
    word.right = -word.right;
    // In the new order the flag belongs to the other word of the pair: if B followed A, A now
    // follows B.
    std::swap(word.follows, follows);  // what told of the one before tells of the one behind
    const auto letters = page.letters.begin() + word.letters, end = letters + word.length;
    if (std::any_of(letters, end, [](ichar c) { return vnkIsRtl(char32_t{c}); })) std::reverse(letters, end);
  }
  // Going backwards meets the words in their old order, so each takes the blank that stood before
  // it. Blank words are passed over and keep their own flag.
  for (auto word = page.words.rbegin(); word != page.words.rend(); ++word)
    if (!word->blank) std::swap(word->blankBehind, blank);
}
