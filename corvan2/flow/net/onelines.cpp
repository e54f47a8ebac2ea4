#include "corvan2/flow/net/onelines.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "corvan2/flow/net/framewhite.h"
#include "corvan2/flow/net/storyframe.h"
#include "corvan2/flow/state/flowtext.h"
#include "corvan2/page/basics/alike.h"
#include "dkd/layout/dktlplace.h"

namespace {

constexpr double kRunning = 10;  // ems that lines of running text have at least

// By their paragraphs; empty where these aren't as many as they were. Such long lines are sentences, not names.
std::vector<std::size_t> countFirstLines(const DKTLStory& story) {
  constexpr double kSentence = 25;  // ems
  std::vector<std::size_t> lines;
  for (const VNKFlowMark& mark : story.flow->first)
    if (mark.begins || lines.empty())
      lines.push_back(mark.width > kSentence * mark.size ? 2 : 1);
    else
      ++lines.back();
  if (lines.size() != story.paras.size()) lines.clear();
  return lines;
}

// Whether its author has broken long lines in this frame that begin where this paragraph does: they show where it ends.
bool hasRunningText(const DKTLStory& story, std::uint32_t para) {
  const std::vector<VNKFlowMark>& first = story.flow->first;
  std::size_t own = 0;
  for (std::size_t i = 1; i < first.size(); ++i) {
    own += first[i].begins;
    if (!first[i].begins && first[i - 1].width > kRunning * first[i - 1].size &&
        vnkIsSamePlace(story.paras[own].props.start, story.paras[para].props.start))
      return true;
  }
  return false;
}

// Lines of other texts, of which a file may have each word by itself.
std::vector<Rect> joinWords(std::vector<Rect> words, double apart) {
  const auto isBeside = [](const Rect& a, const Rect& b) {
    return std::fabs(a.bottom - b.bottom) < kVNKSamePlace && std::fabs(a.top - b.top) < kVNKSamePlace;
  };
  std::ranges::sort(words, {}, &Rect::left);
  std::vector<Rect> lines;
  for (const Rect& word : words) {
    const auto line = std::ranges::find_if(
        lines, [&](const Rect& each) { return isBeside(each, word) && word.left < each.right + apart; });
    if (line == lines.end())
      lines.push_back(word);
    else
      line->right = std::max(line->right, word.right);
  }
  return lines;
}

// Whether running text around it ends where the frame does: where several lines end at the very same place, wherever
// they begin, for items are set in; else, near to it, those that begin with the frame.
bool isInColumn(const DKTLStory& story, const std::vector<Rect>& texts) {
  constexpr double kBlank = 0.6, kRagged = 4;          // ems
  constexpr std::ptrdiff_t kFewest = 2, kSeveral = 3;  // lines
  const Rect& box = story.galleys.front().box;
  const double size = story.lines.front().size;
  std::ptrdiff_t ragged = 0;
  std::vector<double> ends;  // some files have a blank there
  for (const Rect& line : joinWords(texts, kBlank * size)) {
    if (line.width() <= kRunning * size) continue;
    if (line.right > box.right - kVNKSamePlace && line.right < box.right + kBlank / 2 * size)
      ends.push_back(line.right);
    ragged += vnkIsSamePlace(line.left, box.left) && line.right < box.right + kVNKSamePlace &&
              line.right > box.right - kRagged * size;
  }
  const auto isEdge = [&ends](double end) {
    return std::ranges::count_if(ends, [end](double other) { return vnkIsSamePlace(end, other); }) >= kSeveral;
  };
  return ragged >= kFewest || std::ranges::any_of(ends, isEdge);
}

// Whether its text has the middle of a card, and as much white at one side as at the other: its author wants that.
bool isInMiddleOfCard(const DKTLGalley& galley, const std::vector<Rect>& drawn, const DKTLLine& line) {
  constexpr double kHigh = 4, kWhite = 0.6;  // ems
  double left = -HUGE_VAL, right = HUGE_VAL;
  for (const Rect& edge : drawn) {
    if (edge.width() > 1 || edge.height() < kHigh * line.size || !vnkStandsBeside(line, edge)) continue;
    if (edge.right < galley.box.left) left = std::max(left, edge.right);
    if (edge.left > galley.box.right) right = std::min(right, edge.left);
  }
  const double before = galley.box.left - left, behind = right - galley.box.right;
  return before > kWhite * line.size && std::fabs(before - behind) < 2 * kVNKSamePlace;
}

// The first lines of paragraphs that have become longer than their only one.
std::vector<const DKTLLine*> findBroken(const DKTLStory& story) {
  const std::vector<std::size_t> before = countFirstLines(story);
  std::vector<const DKTLLine*> broken;
  for (std::uint32_t para = 0; para < before.size(); ++para) {
    const std::uint32_t begin = dkTLParaStart(story, para), end = story.paras[para].end;
    const auto line = std::ranges::find(story.lines, begin, &DKTLLine::first);
    const bool byHand = std::any_of(story.chars.begin() + begin, story.chars.begin() + end,
                                    [](const DKTLChar& c) { return (c.flags & DKTL_LINE_BREAK) != 0; });
    if (before[para] == 1 && !byHand && line != story.lines.end() && line->end < end && !hasRunningText(story, para))
      broken.push_back(&*line);
  }
  return broken;
}

}  // namespace

int vnkStoryKeepOnOneLine(DKTLStory& story, std::optional<VNKNeighbours>& known) {
  const DKTLGalley& galley = story.galleys.front();
  if (story.galleys.size() > 1 || !story.flow || vnkGalleyIsGiven(story, galley) || vnkStoryIsWider(story)) return 0;
  const DKTLAlign align = story.paras.front().props.align;
  const auto isOther = [align](const DKTLPara& para) { return para.props.align != align; };
  const std::vector<const DKTLLine*> broken = findBroken(story);
  if (broken.empty() || std::ranges::any_of(story.paras, isOther)) return 0;
  if (!known) known = vnkGalleyFindNeighbours(story, galley);
  const VNKNeighbours& others = *known;
  double needed = 0, left = -HUGE_VAL, right = HUGE_VAL;
  for (const DKTLLine* line : broken) {
    const std::uint32_t para = dkTLParaOf(story, line->first);
    if (align == DKTLAlign::Centre && isInMiddleOfCard(galley, others.drawn, *line)) return 0;
    needed = std::max(needed,
                      vnkParaFindWidth(story, para) + story.paras[para].props.end + kVNKSamePlace - galley.box.width());
    const Rect white = vnkLineFindWhite(galley, others, *line);
    left = std::max(left, white.left);
    right = std::min(right, white.right);
  }
  const double before = std::max(galley.box.left - left, 0.0), behind = std::max(right - galley.box.right, 0.0);
  const double part = align == DKTLAlign::Centre ? 0.5 : align == DKTLAlign::Right ? 1 : 0;
  const DKTLPush wider{part * needed, (1 - part) * needed};
  if (needed <= 0 || wider.left > before || wider.right > behind || isInColumn(story, others.texts)) return 0;
  for (const std::uint32_t end : vnkStoryFindEnds(story)) story.chars[end].flags |= DKTL_KEPT_END;
  return vnkStoryWiden(story, wider);
}
