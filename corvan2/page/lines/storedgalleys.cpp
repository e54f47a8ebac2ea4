#include "corvan2/page/lines/storedgalleys.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <unordered_set>
#include <vector>

#include "corvan2/page/basics/vnkpage.h"
#include "dkd/layout/dkgalleyio.h"
#include "dkd/layout/dktlmake.h"
#include "dkd/layout/dktlstory.h"

namespace {

constexpr double kReach = 1;  // ems that a line may stand above its frame

// In the upright space of the line.
Rect boxOf(const VNKPage& page, const VNKLine& line) {
  DKMatrix upright;
  if (!calcInverseMatrix(upright, page.turns[line.turn])) return {};
  return rectFromQuad(dkQuadTransform(line.stored->frame->quad, upright));
}

// Other programs note where frames and paragraphs begin, but not each line: then a word seems to belong to the line
// above it. Raised letters say how far they are from their line, and initials are larger.
bool hasLinesOfOthers(const VNKPage& page, const VNKLine& line) {
  constexpr double kFarthest = 0.7, kInitial = 1.5;  // ems; times the size
  return std::ranges::any_of(line.words, [&](std::uint32_t i) {
    const VNKWord& word = page.words[i];
    const DKTextReading* reading = word.text->layout ? word.text->layout->reading : nullptr;
    return !reading && !word.blank && word.size < kInitial * line.size && line.base - word.base > kFarthest * line.size;
  });
}

}  // namespace

bool vnkLineIsOverset(const VNKPage& page, const VNKLine& line) {
  constexpr double kSpare = 0.25;  // points that others may reach below it
  if (!line.stored || !line.stored->frame->overset) return false;
  // The first one may only just have found no room.
  const double bottom = boxOf(page, line).bottom;
  const bool unseen = (page.words[line.words.front()].text->mode & 3) == 3;
  return line.base < bottom || (unseen && line.bottom < bottom - kSpare);
}

bool vnkPageDropTornFrames(VNKPage& page) {
  std::unordered_set<const DKTextFrame*> found;
  std::vector<const DKTextFrame*> torn;
  for (const VNKLine& line : page.lines) {
    if (!line.stored) continue;
    found.insert(line.stored->frame);
    // Lines may run out of their frame at the side, and below it where they have no room.
    if (line.base > boxOf(page, line).top + kReach * line.size || hasLinesOfOthers(page, line))
      torn.push_back(line.stored->frame);
  }
  for (const VNKWord& word : page.words) {
    if (word.text->layout && found.insert(word.text->layout->frame).second) torn.push_back(word.text->layout->frame);
  }
  dkPageForgetFrames(page.page, torn);
  return !torn.empty();
}

void vnkGalleyReadParas(const VNKPage& page, VNKGalley& galley) {
  for (std::uint32_t i = 0; i < galley.lines.size(); ++i) {
    const DKTextLayout& line = *page.lines[galley.lines[i]].stored;
    if (i > 0 && line.lineBefore != DKTLLineEnd::Para) continue;
    if (i > 0) galley.paras.back().end = i;
    const int empty = line.ends - (i > 0 ? 1 : 0);
    galley.paras.push_back(
        {i, 0, dkParaPropsRead(line.para), line.para, static_cast<std::uint16_t>(std::max(empty, 0))});
  }
  galley.paras.back().end = static_cast<std::uint32_t>(galley.lines.size());
}

// Each stored line has a text that begins it; the others belong to the line whose height they have, or say how
// far they are from it. No other text joins these lines, but they show it where columns and edges are.
void vnkPageTakeStoredLines(VNKPage& page, const std::function<void(VNKLine&, std::uint32_t)>& add) {
  std::map<const DKTextFrame*, std::map<double, std::size_t>> lines;  // by height
  std::vector<std::uint32_t> others;
  const DKText* begun = nullptr;
  const auto baseOf = [](const VNKWord& each) {
    const DKTextReading* reading = each.text->layout->reading;
    return each.base - (reading ? reading->rise : 0);
  };
  for (std::uint32_t i = 0; i < page.words.size(); ++i) {
    const VNKWord& next = page.words[i];
    if (!next.text->layout) continue;
    if (next.text == begun) {
      add(page.lines.back(), i);
    } else if (next.text->layout->lineBefore) {
      begun = next.text;
      VNKLine& line = page.lines.emplace_back();
      line.turn = next.turn;
      line.stored = begun->layout;
      line.size = 0;
      add(line, i);
      lines[begun->layout->frame].emplace(baseOf(next), page.lines.size() - 1);
    } else {
      others.push_back(i);
    }
  }
  for (const std::uint32_t i : others) {
    const std::map<double, std::size_t>& known = lines[page.words[i].text->layout->frame];
    if (known.empty()) continue;  // nobody sees what isn't in a line: see vnkPageDropTornFrames
    const double base = baseOf(page.words[i]);
    auto line = known.lower_bound(base);
    if (line == known.end() || (line != known.begin() && line->first - base > base - std::prev(line)->first)) --line;
    add(page.lines[line->second], i);
  }
}
