#include "corvan2/page/paragraphs/lineblanks.h"

#include <algorithm>
#include <cmath>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/vnkpage.h"

static constexpr double kSameBlank = 0.01;  // ems: justified lines may differ by hardly more

const VNKLine& VNKLineBlanks::line(std::size_t i) const {
  return page_.lines[lines_[i]];
}

// How many lines like this one end elsewhere and have blanks as wide; -1 when some that end where it does have others,
// for justified text is stretched.
int VNKLineBlanks::countUnstretched(const VNKLine& full) const {
  constexpr std::size_t kWords = 3;  // fewer don't tell the width
  int count = 0;
  for (const VNKLine& other : page_.lines) {
    if (other.font != full.font || !vnkIsSameSize(other.size, full.size) || other.words.size() < kWords) continue;
    const bool alike = std::abs(other.blank - full.blank) < kSameBlank * full.size,
               here = vnkIsAligned(other.right, full.right, full.size);
    if (here && !alike) return -1;
    count += alike && !here;
  }
  return count;
}

bool VNKLineBlanks::AreStretched() const {
  constexpr std::size_t kWords = 4;  // fewer don't tell the width
  const VNKLine& head = line(0);
  return std::ranges::any_of(lines_, [&](std::uint32_t i) {
    const VNKLine& each = page_.lines[i];
    return each.font == head.font && std::min(each.words.size(), head.words.size()) >= kWords &&
           std::abs(each.blank - head.blank) > kSameBlank * head.size;
  });
}

// Whether all lines end at one place, and their blanks are as wide as each other's.
bool VNKLineBlanks::areAlike(double right) const {
  constexpr std::size_t kFewest = 3;  // lines that end where most text does are no chance
  const VNKLine& last = page_.lines[lines_.back()];
  if (last.right < right - kVNKAligned * last.size || (edge_ && lines_.size() >= kFewest) ||
      countUnstretched(line(0)) < 0)
    return false;
  double narrowest = 1e9, widest = 0;
  for (const std::uint32_t i : lines_) {
    const VNKLine& each = page_.lines[i];
    const VNKWord* before = nullptr;
    for (const std::uint32_t at : each.words) {
      const VNKWord& word = page_.words[at];
      if (word.blank) continue;
      if (before && word.left > before->right + kSameBlank * each.size) {
        narrowest = std::min(narrowest, word.left - before->right);
        widest = std::max(widest, word.left - before->right);
      }
      before = &word;
    }
  }
  return widest - narrowest < kSameBlank * line(0).size;
}

// Whether the only full line of two ends at the edge by chance.
bool VNKLineBlanks::isOnlyFullLine() const {
  constexpr int kFewest = 2;
  constexpr std::size_t kWords = 3;
  return lines_.size() == 2 && line(0).words.size() >= kWords && countUnstretched(line(0)) >= kFewest;
}

// Two full lines that end near each other, with blanks as wide, aren't stretched to an edge. Letters that were fitted
// to those of a scan tell nothing of its blanks.
bool VNKLineBlanks::areNearlyAlike(double apart) const {
  const bool isFitted = page_.words[line(0).words.front()].text->scale != 1;
  return !edge_ && lines_.size() == 3 && apart > kVNKSamePlace &&
         (isFitted || std::abs(line(0).blank - line(1).blank) < kSameBlank * line(0).size);
}

bool VNKLineBlanks::EndByChance(double right, double shortest) const {
  return areAlike(right) || isOnlyFullLine() || areNearlyAlike(right - shortest);
}

bool vnkLineIsStretched(const VNKPage& page, const VNKLine& line) {
  constexpr std::size_t kWords = 4;  // fewer don't tell the width
  constexpr double kWider = 0.04;    // ems
  if (line.tab || line.fixed || line.words.size() < kWords) return false;
  double usual = 0;
  bool edge = false;  // another line ends there, with other blanks
  for (const VNKLine& other : page.lines) {
    if (other.tab || other.fixed || other.font != line.font || !vnkIsSameSize(other.size, line.size) ||
        other.words.size() < kWords)
      continue;
    if (!vnkIsAligned(other.right, line.right, line.size))
      usual = std::max(usual, other.blank);
    else
      edge |= std::abs(other.blank - line.blank) > kSameBlank * line.size;
  }
  return edge && usual > 0 && line.blank > usual + kWider * line.size;
}
