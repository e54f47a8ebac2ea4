#include "corvan2/doc/content/pageheads.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <iterator>
#include <map>
#include <optional>
#include <set>
#include <utility>

#include "corvan2/doc/content/pagebegins.h"
#include "corvan2/doc/content/textsbeside.h"
#include "corvan2/doc/items/itemtexts.h"
#include "corvan2/page/basics/alike.h"

namespace {

constexpr ichar kNumber = u'\uFFFC';  // of the page

// How far a text reaches beyond an edge of the page's text, or stays away from it.
double indentOf(double distance) {
  return std::fabs(distance) > kVNKNear ? distance : 0;
}

// Where a part of a line stands: at its end, in its middle, or behind a tab of its own.
DKTLTab findTab(const Rect& area, const Rect& box, bool last) {
  constexpr double kSame = 0.03;  // of the area
  const double slack = kSame * area.width();
  if (last && std::fabs(area.right - box.right) < slack) return {area.width(), DKTLTabKind::End};
  const double middle = rectCentre(box).x - area.left;
  if (std::fabs(middle - area.width() / 2) < slack) return {area.width() / 2, DKTLTabKind::Centre};
  if (last && middle > area.width() / 2) return {box.right - area.left, DKTLTabKind::End};
  return {box.left - area.left};
}

// The white behind the number of a chapter ends where its title begins.
void addStopOfTitle(const ParaInfo& text, double left, std::vector<DKTLTab>& tabs) {
  const double title = text.props.start - text.props.first;
  if (title > 0 && !text.runs.empty() && text.runs.front().text.find(u'\t') != istr::npos && !text.props.tabs)
    tabs.push_back({left + title});
}

// What stands on one line becomes one, with tabs between its parts.
DItem joinLine(std::vector<DItem>& line, const Rect& area) {
  std::ranges::stable_sort(line, {}, [](const DItem& item) { return item.box.left; });
  DItem joined = line.front();
  ParaInfo& para = std::get<ParaInfo>(joined.what);
  para.props.start = para.props.first = para.props.end = para.props.spaceAfter = 0;
  std::vector<DKTLTab> tabs;
  if (line.size() == 1) {
    addStopOfTitle(std::get<ParaInfo>(line.front().what), joined.box.left - area.left, tabs);
    if (!tabs.empty()) para.props.tabs = std::move(tabs);
    constexpr double kFull = 0.8;  // of the area: a line of a longer text, or as good as one
    para.props.align = joined.box.width() > kFull * area.width() ? DKTLAlign::Left : vnkAlignIn(area, joined.box);
    if (para.props.align == DKTLAlign::Left)
      para.props.start = para.props.first = indentOf(joined.box.left - area.left);
    if (para.props.align == DKTLAlign::Right) para.props.end = indentOf(area.right - joined.box.right);
    return joined;
  }
  para.props.align = DKTLAlign::Left;
  para.runs.clear();
  double end = area.left;  // of the part before
  for (const DItem& item : line) {
    constexpr double kBlank = 1.5;  // times the height of the line
    const ParaInfo& each = std::get<ParaInfo>(item.what);
    const std::vector<TextRun>& runs = each.runs;
    if (each.ruleAbove) para.ruleAbove = each.ruleAbove;
    if (each.ruleBelow) para.ruleBelow = each.ruleBelow;
    if (runs.empty()) continue;
    const DKTLTab tab = findTab(area, item.box, &item == &line.back());
    const bool begins = para.runs.empty() && (tab.kind == DKTLTabKind::Start || item.box.left < area.left + kVNKNear);
    const bool apart = item.box.left - std::exchange(end, item.box.right) > kBlank * item.box.height();
    // Lines to write on are tabs that lead to their end.
    if (each.props.tabs)
      for (DKTLTab own : *each.props.tabs) {
        own.at += item.box.left - each.props.first - area.left;
        tabs.push_back(own);
      }
    if (begins) {
      para.props.start = para.props.first = indentOf(item.box.left - area.left);
    } else {
      if (apart) tabs.push_back(tab);
      para.runs.push_back({apart ? u"\t" : u" ", runs.front().style});
    }
    addStopOfTitle(each, item.box.left - area.left, tabs);
    para.runs.insert(para.runs.end(), runs.begin(), runs.end());
  }
  para.props.tabs = std::move(tabs);
  return joined;
}

// The lines of each column are one text: the firm, its board, its bank.
void joinRows(VNKTable& table) {
  for (std::size_t row = 1; row < table.rows.size(); ++row)
    for (std::size_t i = 0; i < table.rows[row].size(); ++i)
      std::ranges::move(table.rows[row][i].items, std::back_inserter(table.rows[0][i].items));
  table.rows.resize(1);
  table.heights.clear();
  for (VNKTableCell& cell : table.rows[0])
    for (DItem& item : cell.items)
      if (auto* para = std::get_if<ParaInfo>(&item.what)) para->props.spaceAfter = 0;
}

}  // namespace

std::vector<DItem> vnkJoinHeadLines(std::vector<DItem> items, const VNKPageLook& look) {
  constexpr double kSameLine = 0.5;     // of the lower one
  constexpr std::size_t kMostTabs = 3;  // parts of lines below each other
  const Rect area{look.height, look.left, 0, look.width - look.right};
  // Smaller letters beside a title reach less far up and down.
  for (DItem& item : items)
    for (DItem& other : items)
      if (std::min(item.box.top, other.box.top) - std::max(item.box.bottom, other.box.bottom) >
          kSameLine * std::min(item.box.height(), other.box.height())) {
        item.box.top = other.box.top = std::max(item.box.top, other.box.top);
        item.box.bottom = other.box.bottom = std::min(item.box.bottom, other.box.bottom);
      }
  const auto turned = std::ranges::stable_partition(items, [](const DItem& item) { return item.turn == 0; });
  std::vector<DItem> joined(turned.begin(), turned.end());
  items.erase(turned.begin(), turned.end());
  for (DItem& item : vnkArrangeBeside(items, look.width - look.right)) {
    std::vector<DItem> parts;
    if (auto* table = std::get_if<VNKTable>(&item.what)) {
      joinRows(*table);
      std::size_t lines = 0;
      for (const VNKTableCell& cell : table->rows[0]) {
        lines = std::max(lines, cell.items.size());
        std::ranges::copy(cell.items, std::back_inserter(parts));
      }
      const auto isText = [](const DItem& part) { return std::holds_alternative<ParaInfo>(part.what); };
      if (lines > 2 || (lines == 2 && table->columns.size() > kMostTabs) || !std::ranges::all_of(parts, isText)) {
        joined.push_back(std::move(item));
        continue;
      }
    } else {
      parts.push_back(std::move(item));
    }
    std::ranges::stable_sort(parts, std::greater(), [](const DItem& part) { return part.box.bottom; });
    std::vector<DItem> line;
    for (DItem& part : parts) {
      if (!line.empty() && std::fabs(line.back().box.bottom - part.box.bottom) > kVNKNear) {
        joined.push_back(joinLine(line, area));
        line.clear();
      }
      line.push_back(std::move(part));
    }
    joined.push_back(joinLine(line, area));
  }
  return joined;
}

std::pair<double, double> vnkFindSideMargins(const std::vector<const VNKPageLook*>& pages) {
  constexpr double kPart = 0.25;  // of the pages may have less
  std::vector<double> lefts, widths;
  for (const VNKPageLook* page : pages) {
    if (page->left + page->right <= 0) continue;
    lefts.push_back(page->left);
    widths.push_back(page->left + page->right);
  }
  if (lefts.empty()) return {};
  const auto usual = [](std::vector<double>& margins) {
    const auto at = margins.begin() + static_cast<std::ptrdiff_t>(kPart * static_cast<double>(margins.size()));
    std::ranges::nth_element(margins, at);
    return *at;
  };
  // Left and right pages of a book may have theirs the other way round.
  const double left = usual(lefts);
  return {left, usual(widths) - left};
}

namespace {

using Items = std::vector<DItem>;

// The same texts at the same places.
bool areAlike(const Items& one, const Items& other) {
  return std::ranges::equal(one, other, [](const DItem& a, const DItem& b) {
    const auto *para = std::get_if<ParaInfo>(&a.what), *next = std::get_if<ParaInfo>(&b.what);
    return vnkItemsGetText({a}) == vnkItemsGetText({b}) && !para == !next &&
           (!para || para->props.align == next->props.align);
  });
}

bool showsNumber(const DItem& item) {
  return vnkItemsGetText({item}).find(kNumber) != istr::npos;
}

// Head and foot of a page, or of several.
struct Edges {
  Items head, foot;
  bool operator==(const Edges& other) const { return areAlike(head, other.head) && areAlike(foot, other.foot); }
};

// Pages that follow each other: the first one may have heads of its own, and the others may take turns.
struct Pages {
  std::size_t first = 0, end = 0;
  Edges begin;
  std::optional<Edges> sides[2];  // of even and odd numbers, but for the first page
};

class Finder {
 public:
  Finder(const Items& running, const VNKContent& content) : pages_(content.pages) {
    for (std::size_t i = 0; i < pages_.size(); ++i) numbers_[pages_[i].page] = i;
    parts_.resize(pages_.size());
    for (const DItem& item : running)
      if (const auto page = numbers_.find(item.page); page != numbers_.end()) parts_[page->second].push_back(&item);
    for (const DItem* item : vnkContentFindPageBegins(content, {})) begins_.insert(numbers_.at(item->page));
    for (const DItem& item : content.items)
      if (const auto* para = std::get_if<ParaInfo>(&item.what); para && para->newPage)
        begins_.insert(numbers_.at(item.page));
    for (std::size_t i = 1; i < pages_.size(); ++i)
      if (!countsOn(i)) begins_.insert(i);
  }

  std::vector<VNKHeads> Find() const {
    std::vector<Pages> all;
    for (std::size_t first = 0, end; first < pages_.size(); first = end) {
      end = first + 1;
      while (end < pages_.size() && !begins_.contains(end)) ++end;
      Pages next = read(first, end);
      if (all.empty() || !join(all.back(), next)) all.push_back(std::move(next));
    }
    std::vector<VNKHeads> found;
    for (Pages& each : all) found.push_back(toHeads(each));
    return found;
  }

 private:
  bool countsOn(std::size_t page) const {
    const VNKPageLook &before = pages_[page - 1], &own = pages_[page];
    return before.number > 0 && own.number == before.number + 1 && own.numbers == before.numbers;
  }
  std::size_t sideOf(std::size_t page) const { return static_cast<std::size_t>(pages_[page].number % 2); }

  Pages read(std::size_t first, std::size_t end) const {
    Pages found{first, end, findCommon({first}), {}};
    for (const std::size_t side : {0, 1}) {
      std::vector<std::size_t> own;
      for (std::size_t page = first + 1; page < end; ++page)
        if (sideOf(page) == side) own.push_back(page);
      if (!own.empty()) found.sides[side] = findCommon(own);
    }
    return found;
  }

  Edges findCommon(const std::vector<std::size_t>& pages) const {
    return {findCommon(pages, true), findCommon(pages, false)};
  }

  // What most of them have, as it stands on one of these. Names of sections change within a text that goes on, but the
  // number beside them still counts.
  Items findCommon(const std::vector<std::size_t>& pages, bool head) const {
    std::map<std::size_t, Items> own;
    std::map<istr, std::size_t> counts;
    const auto isCommon = [&](const DItem& item) { return 2 * counts[vnkItemGetText(item)] > pages.size(); };
    for (const std::size_t page : pages)
      for (const DItem* item : parts_[page])
        if ((rectCentre(item->box).y > pages_[page].height / 2) == head) {
          own[page].push_back(*item);
          ++counts[vnkItemGetText(*item)];
        }
    for (auto& [page, items] : own)
      for (DItem& item : items) {
        if (isCommon(item) || !showsNumber(item)) continue;
        for (TextRun& run : std::get<ParaInfo>(item.what).runs)
          std::erase_if(run.text, [](ichar c) { return c != kNumber; });
        std::erase_if(std::get<ParaInfo>(item.what).runs, [](const TextRun& run) { return run.text.empty(); });
        ++counts[vnkItemGetText(item)];
      }
    const Items* best = nullptr;
    std::ptrdiff_t most = 0;
    for (auto& [page, items] : own) {
      std::erase_if(items, [&isCommon](const DItem& item) { return !isCommon(item); });
      if (std::ssize(items) > most) best = &items, most = std::ssize(items);
    }
    return best ? vnkJoinHeadLines(*best, lookOf(numbers_.at(best->front().page))) : Items();
  }

  // With the margins that a copy has for all pages of this size.
  VNKPageLook lookOf(std::size_t page) const {
    VNKPageLook look = pages_[page];
    std::vector<const VNKPageLook*> alike;
    for (const VNKPageLook& other : pages_)
      if (std::fabs(other.width - look.width) < kVNKNear) alike.push_back(&other);
    const auto [left, right] = vnkFindSideMargins(alike);
    const double far = look.left - left;  // as on the other side of a book
    look.left = left + (std::fabs(far + right - look.right) < kVNKNear ? far : 0);
    look.right = left + right - look.left;
    return look;
  }

  // Whether others go on as the last ones do, which learn from them what they don't know yet.
  bool join(Pages& last, const Pages& next) const {
    const std::size_t side = sideOf(next.first);
    const bool counts =
        std::ranges::any_of(next.begin.head, showsNumber) || std::ranges::any_of(next.begin.foot, showsNumber);
    if (counts && !countsOn(next.first)) return false;
    std::optional<Edges> sides[2];
    for (const std::size_t each : {0, 1}) {
      if (last.sides[each] && next.sides[each] && !(*last.sides[each] == *next.sides[each])) return false;
      sides[each] = last.sides[each] ? last.sides[each] : next.sides[each];
    }
    if (!sides[side]) sides[side] = next.begin;
    if (!(*sides[side] == next.begin)) return false;
    std::ranges::move(sides, last.sides);
    last.end = next.end;
    return true;
  }

  VNKHeads toHeads(Pages& each) const {
    auto& [even, odd] = each.sides;
    VNKHeads heads{.page = pages_[each.first].page};
    if (!odd) odd = even ? even : each.begin;
    heads.sides = even && !(*even == *odd);
    const Edges& usual = heads.sides && sideOf(each.first) == 0 ? *even : *odd;
    heads.ownFirst = !(each.begin == usual);
    heads.header.all = odd->head;
    heads.footer.all = odd->foot;
    if (heads.sides) heads.header.even = even->head, heads.footer.even = even->foot;
    if (heads.ownFirst) heads.header.first = each.begin.head, heads.footer.first = each.begin.foot;
    return heads;
  }

  const std::vector<VNKPageLook>& pages_;
  std::map<int, std::size_t> numbers_;            // places in `pages_`
  std::vector<std::vector<const DItem*>> parts_;  // of each page
  std::set<std::size_t> begins_;
};

}  // namespace

std::vector<VNKHeads> vnkFindPageHeads(const std::vector<DItem>& running, const VNKContent& content) {
  return Finder(running, content).Find();
}
