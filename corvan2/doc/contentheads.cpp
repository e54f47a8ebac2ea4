#include "corvan2/doc/contentheads.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <map>
#include <utility>

#include "dkd/document/dkpagelabels.h"
#include "global/vnkutils.h"

namespace {

constexpr ichar kNumber = u'\uFFFC';  // of the page

bool isDigit(ichar c) {
  return c >= u'0' && c <= u'9';
}

bool isWordSign(ichar c) {
  return isDigit(c) || (c | 0x20) >= u'a';
}

// What most numbers there are beyond the place of their page in the file.
int findNumberOffset(const std::vector<DItem>& running) {
  constexpr std::size_t kMostDigits = 6;
  std::map<int, int> counts;
  for (const DItem& item : running) {
    const istr text = vnkItemGetText(item);
    for (std::size_t at = 0; at < text.size();) {
      std::size_t end = at;
      int value = 0;
      for (; end < text.size() && isDigit(text[end]) && end - at < kMostDigits; ++end)
        value = 10 * value + text[end] - u'0';
      if (end > at) ++counts[value - item.page - 1];
      at = std::max(end, at + 1);
    }
  }
  const auto most = std::ranges::max_element(counts, {}, [](const auto& each) { return each.second; });
  return most == counts.end() || most->second < 2 ? 0 : most->first;
}

// Where a text has the number of its page, alone or behind words, the number counts on.
void markPageNumber(DKDoc* doc, DItem& item, int offset) {
  const istr number = utf8toistr(std::to_string(item.page + 1 + offset)), label = dkDocGetPageLabel(doc, item.page);
  for (TextRun& run : std::get<ParaInfo>(item.what).runs) {
    for (const istr& each : {number, label}) {
      const std::size_t at = each.empty() ? istr::npos : run.text.rfind(each);
      if (at == istr::npos) continue;
      const std::size_t end = at + each.size();
      if ((at > 0 && isWordSign(run.text[at - 1])) || (end < run.text.size() && isWordSign(run.text[end]))) continue;
      run.text.replace(at, each.size(), 1, kNumber);
      return;
    }
  }
}

// What stands on one line becomes one, with tabs to its middle and its end.
DItem joinLine(std::vector<DItem>& line, const VNKPageLook& look) {
  std::ranges::stable_sort(line, {}, [](const DItem& item) { return item.box.left; });
  const Rect area{look.height, look.left, 0, look.width - look.right};
  DItem joined = line.front();
  ParaInfo& para = std::get<ParaInfo>(joined.what);
  para.props.start = para.props.first = para.props.end = para.props.spaceAfter = 0;
  if (line.size() == 1) {
    para.props.align = vnkAlignIn(area, joined.box);
    return joined;
  }
  para.props.align = DKTLAlign::Left;
  para.props.tabs = {{area.width() / 2, DKTLTabKind::Centre}, {area.width(), DKTLTabKind::End}};
  para.runs.clear();
  int tabs = 0;
  for (const DItem& item : line) {
    const std::vector<TextRun>& runs = std::get<ParaInfo>(item.what).runs;
    if (runs.empty()) continue;
    const DKTLAlign align = vnkAlignIn(area, item.box);
    const int place = align == DKTLAlign::Left ? 0 : align == DKTLAlign::Centre ? 1 : 2;
    istr white;
    for (; tabs < place; ++tabs) white += u'\t';
    if (white.empty() && !para.runs.empty()) white = u" ";
    if (!white.empty()) para.runs.push_back({white, runs.front().style});
    para.runs.insert(para.runs.end(), runs.begin(), runs.end());
  }
  return joined;
}

// The page that has most of what many pages have stands for all. `bare`: whether the first one has nothing there.
std::vector<DItem> findShared(std::vector<DItem>& running, bool head, int first, const VNKContent& content,
                              bool& bare) {
  constexpr double kSameLine = 2;
  std::map<int, std::vector<DItem*>> pages;
  std::map<istr, std::size_t> counts;
  std::map<int, const VNKPageLook*> looks;
  for (const VNKPageLook& look : content.pages) looks[look.page] = &look;
  for (DItem& item : running) {
    if ((rectCentre(item.box).y > looks[item.page]->height / 2) != head) continue;
    pages[item.page].push_back(&item);
    ++counts[vnkItemGetText(item)];
  }
  const auto isRare = [&](const DItem* item) { return counts[vnkItemGetText(*item)] * 2 < pages.size(); };
  // Beside the title of a chapter the number of the page still counts.
  for (auto& [page, items] : pages) {
    for (DItem* item : items) {
      if (!isRare(item) || vnkItemGetText(*item).find(kNumber) == istr::npos) continue;
      for (TextRun& run : std::get<ParaInfo>(item->what).runs)
        std::erase_if(run.text, [](ichar c) { return c != kNumber && c != u'\t'; });
      ++counts[vnkItemGetText(*item)];
    }
  }
  const std::vector<DItem*>* best = nullptr;
  std::size_t most = 0;
  for (const auto& [page, items] : pages) {
    std::size_t sum = 0;
    for (const DItem* item : items) sum += counts[vnkItemGetText(*item)];
    if (sum > most) best = &items, most = sum;
  }
  std::vector<DItem> found;
  if (!best) return found;
  bare = !pages.contains(first);
  const VNKPageLook& look = *looks[best->front()->page];
  std::vector<DItem*> items = *best;
  std::ranges::stable_sort(items, std::greater(), [](const DItem* item) { return item->box.bottom; });
  std::vector<DItem> line;
  for (const DItem* item : items) {
    if (isRare(item)) continue;  // of one chapter only
    if (!line.empty() && std::fabs(line.back().box.bottom - item->box.bottom) > kSameLine) {
      found.push_back(joinLine(line, look));
      line.clear();
    }
    line.push_back(*item);
  }
  if (!line.empty()) found.push_back(joinLine(line, look));
  return found;
}

}  // namespace

void vnkContentFindHeads(DKDoc* doc, std::vector<DItem>& running, int first, VNKContent& content) {
  const int offset = findNumberOffset(running);
  content.firstNumber = std::max(first + 1 + offset, 0);
  for (DItem& item : running) markPageNumber(doc, item, offset);
  content.header = findShared(running, true, first, content, content.bareHeader);
  content.footer = findShared(running, false, first, content, content.bareFooter);
}

istr vnkItemGetText(const DItem& item) {
  istr text;
  for (const TextRun& run : std::get<ParaInfo>(item.what).runs) text += run.text;
  return text;
}

DKTLAlign vnkAlignIn(const Rect& area, const Rect& box) {
  constexpr double kSame = 0.15;  // of the area
  const double left = box.left - area.left, right = area.right - box.right;
  return std::fabs(left - right) < kSame * area.width() ? DKTLAlign::Centre
         : left < right                                 ? DKTLAlign::Left
                                                        : DKTLAlign::Right;
}
