// A page with text of both directions is analysed from both sides. Each frame belongs to the side from which most of
// its lines are read, and every word to one frame only.
#include <algorithm>
#include <set>

#include "corvan2/vnkpage.h"

namespace {

using Words = std::set<std::pair<const DKText*, std::uint32_t>>;

bool isFromRight(const VNKPage& page, const VNKGalley& galley) {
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

}  // namespace

void vnkPagesShareGalleys(VNKPage& fromLeft, VNKPage& fromRight) {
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
