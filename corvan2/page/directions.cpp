// A page with text of both directions is analysed from both sides. Each frame belongs to the side from which most of
// its lines are read, and every word to one frame only.
#include <algorithm>
#include <set>
#include <utility>

#include "corvan2/page/surroundings.h"
#include "dkd/layout/dkgalleyio.h"
#include "global/ichartype.h"

namespace {

using Words = std::set<std::pair<const DKText*, std::uint32_t>>;

// A stored frame lies in its own space, and so tells its side.
bool isFromRight(const DKTextFrame& frame) {
  const Point *p = frame.quad.p, along{p[3].x - p[0].x, p[3].y - p[0].y}, up{p[1].x - p[0].x, p[1].y - p[0].y};
  return along.x * up.y < along.y * up.x;
}

bool isFromRight(const VNKPage& page, const VNKGalley& galley) {
  if (galley.frame) return isFromRight(*galley.frame);
  const auto count = std::count_if(galley.lines.begin(), galley.lines.end(),
                                   [&page](std::uint32_t i) { return page.lines[i].fromRight; });
  return 2 * static_cast<std::size_t>(count) > galley.lines.size();
}

Words wordsOf(const VNKPage& page, const VNKGalley& galley) {
  Words words;
  for (const std::uint32_t line : galley.lines)
    for (const std::uint32_t i : page.lines[line].words) words.insert({page.words[i].text, page.words[i].first});
  return words;
}

bool haveCommon(const Words& a, const Words& b) {
  return std::any_of(a.begin(), a.end(), [&b](const auto& word) { return b.contains(word); });
}

void shareGalleys(VNKPage& fromLeft, VNKPage& fromRight) {
  std::vector<Words> left;
  for (VNKGalley& galley : fromLeft.galleys) {
    left.push_back(wordsOf(fromLeft, galley));
    galley.elsewhere = isFromRight(fromLeft, galley);
  }
  Words taken;
  for (VNKGalley& galley : fromRight.galleys) {
    const Words words = wordsOf(fromRight, galley);
    std::vector<VNKGalley*> within;  // a name or a number that seemed to stand alone
    bool apart = isFromRight(fromRight, galley);
    for (std::size_t i = 0; i < left.size() && apart; ++i) {
      if (fromLeft.galleys[i].elsewhere || !haveCommon(left[i], words)) continue;
      within.push_back(&fromLeft.galleys[i]);
      apart = std::includes(words.begin(), words.end(), left[i].begin(), left[i].end());
    }
    galley.elsewhere = !apart;
    if (!apart) continue;
    taken.insert(words.begin(), words.end());
    for (VNKGalley* each : within) each->elsewhere = true;
  }
  for (std::size_t i = 0; i < left.size(); ++i) fromLeft.galleys[i].elsewhere &= haveCommon(left[i], taken);
}

// Words in the order in which they are read from the right, in spaces whose x grows to the left.
void turnRound(VNKPage& page) {
  page.fromRight = true;
  for (DKMatrix& turn : page.turns) turn = {-turn.a, -turn.b, turn.c, turn.d, 0, 0};
  std::reverse(page.words.begin(), page.words.end());
  bool follows = false, blank = false;
  for (VNKWord& word : page.words) {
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

// One page of two: what names something by its number counts on.
void append(VNKPage& page, VNKPage&& more) {
  const auto turns = static_cast<std::uint16_t>(page.turns.size());
  const auto letters = static_cast<std::uint32_t>(page.letters.size()),
             words = static_cast<std::uint32_t>(page.words.size()),
             lines = static_cast<std::uint32_t>(page.lines.size());
  for (VNKWord& word : more.words) {
    word.letters += letters;
    word.turn = static_cast<std::uint16_t>(word.turn + turns);
  }
  for (VNKLine& line : more.lines) {
    line.turn = static_cast<std::uint16_t>(line.turn + turns);
    for (std::uint32_t& word : line.words) word += words;
  }
  for (VNKGalley& galley : more.galleys) {
    galley.turn = static_cast<std::uint16_t>(galley.turn + turns);
    for (std::uint32_t& line : galley.lines) line += lines;
  }
  const auto add = [](auto& all, auto& others) {
    all.insert(all.end(), std::make_move_iterator(others.begin()), std::make_move_iterator(others.end()));
  };
  page.letters += more.letters;
  add(page.turns, more.turns);
  add(page.words, more.words);
  add(page.lines, more.lines);
  add(page.galleys, more.galleys);
}

}  // namespace

void vnkPageAddFromRight(VNKPage& page) {
  if (std::none_of(page.lines.begin(), page.lines.end(),
                   [](const VNKLine& line) { return line.stored ? isFromRight(*line.stored->frame) : line.fromRight; }))
    return;
  VNKPage other;
  other.page = page.page;
  other.redacted = page.redacted;
  vnkPageFindWords(other);
  vnkPageDropCopies(other);  // `page` names them already
  turnRound(other);
  vnkPageFindLines(other);
  const VNKSurroundings around = vnkPageLookAround(other, 0);
  vnkPageFindGalleys(other, around);
  vnkPageFindParas(other, around);
  vnkPageFindRoom(other, around);
  vnkPageFindCells(other);
  shareGalleys(page, other);
  append(page, std::move(other));
}
