#include "corvan2/doc/content/contentheads.h"
#include "corvan2/doc/items/itemtexts.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <iterator>
#include <map>
#include <optional>
#include <set>
#include <utility>

#include "corvan2/doc/content/pageheads.h"
#include "corvan2/doc/items/pageitems.h"
#include "corvan2/doc/items/paratext.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/vnkpage.h"
#include "dkd/document/dkpagelabels.h"
#include "global/icharcase.h"
#include "global/ichartype.h"
#include "global/vnkutils.h"

namespace {

constexpr ichar kNumber = u'\uFFFC';  // of the page

bool isDigit(ichar c) {
  return c >= u'0' && c <= u'9';
}

bool isWordSign(ichar c) {
  return isDigit(c) || (c | 0x20) >= u'a';
}

// How the pages of a document are numbered, or some of them: the first ones of a book often have roman numbers.
struct Numbering {
  char style = 'D';  // as DKPageLabel has it
  int offset = 0;    // of the number, beyond the place of its page in the file
  bool found = false;
  int NumberOf(int page) const { return page + 1 + offset; }
  istr TextOf(int page) const {
    const int number = NumberOf(page);
    return number > 0 ? dkPageLabelGetStr({page, style, number, {}}, page) : istr();
  }
};

// The number that a word is in a style; 0 for none.
int readNumber(istrview word, char style) {
  constexpr std::size_t kMostDigits = 6;
  constexpr int kMostRoman = 50;
  if (style == 'D') {
    int value = 0;
    for (const ichar c : word.substr(0, kMostDigits)) {
      if (!isDigit(c)) return 0;
      value = 10 * value + c - u'0';
    }
    return value;
  }
  if (word.find_first_not_of(style == 'r' ? u"ivxl" : u"IVXL") != istr::npos) return 0;
  for (int number = 1; number <= kMostRoman; ++number)
    if (dkPageLabelGetStr({0, style, number, {}}, 0) == word) return number;
  return 0;
}

Numbering findNumbering(const std::vector<DItem>& running, char style) {
  std::map<int, std::set<int>> pages;
  for (const DItem& item : running) {
    const istr text = vnkItemGetText(item);
    for (std::size_t at = 0; at < text.size();) {
      std::size_t end = at;
      while (end < text.size() && (style == 'D' ? isDigit(text[end]) : isWordSign(text[end]))) ++end;
      if (const int number = readNumber(istrview(text).substr(at, end - at), style))
        pages[number - item.page - 1].insert(item.page);
      at = std::max(end, at + 1);
    }
  }
  const auto most = std::ranges::max_element(pages, {}, [](const auto& each) { return each.second.size(); });
  if (most == pages.end() || most->second.size() < 2) return {style};
  return {style, most->first, true};
}

// Where the number of a page stands in a text: as the last word, but for "2 of 12". "3.2" names a part of the text, or
// begins a date.
std::size_t findPageNumber(istrview text, istrview number) {
  constexpr std::size_t kLongest = 5;  // " von "
  std::size_t before = istr::npos, last = istr::npos;
  for (std::size_t at = text.find(number); !number.empty() && at != istr::npos; at = text.find(number, at + 1)) {
    const std::size_t end = at + number.size();
    if ((at > 0 && isWordSign(text[at - 1])) || (end < text.size() && isWordSign(text[end]))) continue;
    before = std::exchange(last, at);
  }
  if (before != istr::npos) {
    const istrview between = text.substr(before + number.size(), last - before - number.size());
    if (between.size() <= kLongest && between.find(u'\t') == istr::npos && std::ranges::none_of(between, isDigit))
      last = before;
  }
  const bool isPart = last != istr::npos && last > 1 && text[last - 1] == u'.' && isDigit(text[last - 2]);
  return isPart ? istr::npos : last;
}

// Where a text has the number of its page, alone or behind words, the number counts on.
bool markPageNumber(DItem& item, const istr& number) {
  for (TextRun& run : std::get<ParaInfo>(item.what).runs) {
    const std::size_t at = findPageNumber(run.text, number);
    if (at == istr::npos) continue;
    run.text.replace(at, number.size(), 1, kNumber);
    return true;
  }
  return false;
}

void findNumbers(DKDoc* doc, std::vector<DItem>& running, std::vector<VNKPageLook>& pages) {
  std::vector<Numbering> all;
  for (const char style : {'D', 'r', 'R'})
    if (Numbering each = findNumbering(running, style); style == 'D' || each.found) all.push_back(each);
  const std::vector<DKPageLabel> labels = dkDocGetPageLabels(doc);
  // The document itself may say how its pages are numbered, also where only one of them shows its number.
  const auto findTold = [&labels](int page) -> std::optional<Numbering> {
    const auto behind = std::ranges::upper_bound(labels, page, {}, &DKPageLabel::start);
    if (behind == labels.begin()) return {};
    const DKPageLabel& label = *std::prev(behind);
    if (!label.prefix.empty() || istrview(u"DrR").find(static_cast<ichar>(label.style)) == istr::npos) return {};
    return Numbering{label.style, label.first - label.start - 1, true};
  };
  std::map<int, Numbering> known;
  std::map<istr, std::set<int>> texts;
  std::set<int> headed;
  for (const DItem& item : running) texts[vnkItemGetText(item)].insert(item.page), headed.insert(item.page);
  // "Pages 1-3" isn't the number of the first page when that stands beside it.
  std::vector<DItem*> shortest;
  for (DItem& item : running) shortest.push_back(&item);
  std::ranges::stable_sort(shortest, {}, [](const DItem* item) { return vnkItemGetText(*item).size(); });
  std::set<std::pair<int, long>> shown;  // the lines that have theirs
  for (DItem* each : shortest) {
    DItem& item = *each;
    // A date on many pages has the number of one of them by chance.
    const std::size_t same = texts[vnkItemGetText(item)].size();
    const std::pair line(item.page, std::lround(item.box.bottom));
    if ((same > 1 && 3 * same >= headed.size()) || shown.contains(line)) continue;
    std::vector<Numbering> own = all;
    if (const std::optional<Numbering> told = findTold(item.page)) own.insert(own.begin(), *told);
    const auto numbering = std::ranges::find_if(
        own, [&item](const Numbering& numbers) { return markPageNumber(item, numbers.TextOf(item.page)); });
    if (numbering != own.end()) known.emplace(item.page, *numbering);
    if (numbering != own.end() || markPageNumber(item, dkDocGetPageLabel(doc, item.page))) shown.insert(line);
  }
  // Pages without a number count back from the next one that has it, as far as there are numbers.
  Numbering next = known.empty() ? all.front() : known.rbegin()->second;
  for (std::size_t i = pages.size(); i-- > 0;) {
    const auto before = known.upper_bound(pages[i].page);
    if (before != known.begin() && (std::prev(before)->first == pages[i].page || next.NumberOf(pages[i].page) < 1))
      next = std::prev(before)->second;
    pages[i].number = std::max(next.NumberOf(pages[i].page), 0);
    pages[i].numbers = next.style;
  }
}

// Heads of chapters may have other numbers, capitals and blanks than the titles that they name.
istr lettersOf(istrview text) {
  istr letters;
  for (const ichar c : istrLower(text))
    if (vnkIsAlpha(char32_t{c})) letters += c;
  return letters;
}

// Else it may be the number of a page.
bool hasWords(istrview letters) {
  constexpr std::size_t kShortest = 3;
  return letters.size() >= kShortest && readNumber(letters, 'r') == 0;
}

// "Chapter 2" may be a part of its title, but not of the head, which may have the name of the document before it.
bool namesChapter(const istr& head, const std::set<istr>& titles) {
  return !head.empty() && std::ranges::any_of(titles, [&head](const istr& title) {
    return title.ends_with(head) || (hasWords(title) && head.ends_with(title));
  });
}

// The page that has most of what many pages have stands for all. `bare`: whether the first one has nothing there.
std::vector<DItem> findShared(std::vector<DItem>& running, bool head, const std::vector<VNKPageLook>& all,
                              const std::set<istr>& titles, bool& bare) {
  std::map<int, std::vector<DItem*>> pages;
  std::map<istr, std::size_t> counts;
  std::map<int, const VNKPageLook*> looks;
  std::map<istr, std::set<int>> opposite;  // numbers at the other end of the pages
  for (const VNKPageLook& look : all) looks[look.page] = &look;
  for (DItem& item : running) {
    const istr text = vnkItemGetText(item);
    if ((rectCentre(item.box).y > looks[item.page]->height / 2) == head) {
      pages[item.page].push_back(&item);
      ++counts[text];
    } else if (text.find(kNumber) != istr::npos) {
      opposite[text].insert(item.page);
    }
  }
  const bool numbered =
      std::ranges::any_of(opposite, [&all](const auto& each) { return 2 * each.second.size() > all.size(); });
  const auto chapters =
      std::ranges::count_if(counts, [&](const auto& each) { return namesChapter(lettersOf(each.first), titles); });
  // Where few pages have a head, it isn't that of all. Neither is the name of a chapter that takes half of them, and
  // where others have theirs, first pages without one count, too.
  const auto isRare = [&](const DItem* item) {
    const istr text = vnkItemGetText(*item);
    const std::size_t count = counts[text], headed = chapters > 1 ? all.size() : pages.size();
    return count * 2 < pages.size() || count * 3 < all.size() || (count == 1 && pages.size() > 1) ||
           (count * 3 <= headed * 2 && namesChapter(lettersOf(text), titles));
  };
  // Beside the title of a chapter the number of the page still counts, unless it is that of the chapter by chance.
  for (auto& [page, items] : pages) {
    if (numbered) break;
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
  if (!best) return {};
  bare = !pages.contains(all.front().page);
  std::vector<DItem> found;
  for (const DItem* item : *best)
    if (!isRare(item)) found.push_back(*item);  // else of one chapter only
  return vnkJoinHeadLines(std::move(found), *looks[best->front()->page]);
}

}  // namespace

// Texts that may stand in a head: one paragraph, or several beside each other.
static std::vector<DItem> listLine(const DItem& item) {
  if (std::holds_alternative<ParaInfo>(item.what)) return {item};
  std::vector<DItem> texts;
  const auto* table = std::get_if<VNKTable>(&item.what);
  if (!table || table->rows.size() != 1) return {};
  for (const VNKTableCell& cell : table->rows[0]) {
    if (cell.items.size() > 1 ||
        std::ranges::any_of(cell.items, [](const DItem& each) { return !std::holds_alternative<ParaInfo>(each.what); }))
      return {};
    texts.insert(texts.end(), cell.items.begin(), cell.items.end());
  }
  return texts;
}

// What is left on a page tells its margins.
static void fitMargins(const VNKPageItems& items, VNKPageLook& look) {
  Rect text;
  for (const DItem& item : std::ranges::equal_range(items.content.items, look.page, {}, &DItem::page))
    text = rectAddRect(text, item.box);
  look.top = std::max(look.top, look.height - text.top);
  look.bottom = std::max(look.bottom, text.bottom);
}

// First pages may have a foot of their own, with a date and the number of the form: it stands where others have theirs.
static void takeFirstFoot(VNKPageItems& items) {
  constexpr double kSlack = 3, kEdge = 0.12;  // points; of the page
  if (!items.options.sides || items.content.pages.size() < 2) return;
  VNKPageLook& look = items.content.pages.front();
  double foot = 0;
  for (const DItem& item : items.running)
    if (item.page != look.page && item.turn == 0 && item.box.top < kEdge * look.height)
      foot = std::max(foot, item.box.top + kSlack);
  bool any = false;
  while (foot > 0) {
    const auto own = std::ranges::equal_range(items.content.items, look.page, {}, &DItem::page);
    if (own.size() < 3) break;
    const auto lowest = std::ranges::min_element(own, {}, [](const DItem& item) { return item.box.top; });
    const std::vector<DItem> line = lowest->turn == 0 ? listLine(*lowest) : std::vector<DItem>();
    istr number = vnkItemsGetText(line);
    std::erase_if(number, [](ichar c) { return !isWordSign(c); });
    if (line.empty() || (lowest->box.top > foot && readNumber(number, 'D') != look.page + 1)) break;
    items.running.insert(items.running.end(), line.begin(), line.end());
    items.Erase(static_cast<std::size_t>(lowest - items.content.items.begin()));
    any = true;
  }
  if (any) fitMargins(items, look);
}

// The number of a page may stand a little higher or lower than the head beside it, and only there.
static void takeNumbersBeside(VNKPageItems& items) {
  constexpr std::size_t kLongest = 4;
  const std::vector<DItem> heads = items.running;
  for (std::size_t i = items.size(); i-- > 0;) {
    const ParaInfo* para = items.GetPara(i);
    const DItem item = items[i];
    const istr text = para ? vnkItemGetText(item) : istr();
    if (text.size() > kLongest || (readNumber(text, 'D') == 0 && readNumber(text, 'r') == 0)) continue;
    const auto isBeside = [&item](const DItem& head) {
      return head.page == item.page && rectOverlapY(head.box, item.box) && !rectOverlapX(head.box, item.box);
    };
    if (std::ranges::none_of(heads, isBeside)) continue;
    items.running.push_back(item);
    items.Erase(i);
    fitMargins(items, *std::ranges::find(items.content.pages, item.page, &VNKPageLook::page));
  }
}

void vnkItemsTakeHeads(VNKPageItems& items) {
  takeFirstFoot(items);
  takeNumbersBeside(items);
  constexpr double kEdge = 0.12, kNear = 12;  // of the page; points: left pages may lie a little higher than right ones
  std::map<istr, std::vector<std::pair<int, double>>> said;  // pages and heights, by what they say there
  const auto note = [&said](const DItem& item) {
    const istr letters = lettersOf(vnkItemsGetText({item}));
    if (hasWords(letters)) said[letters].emplace_back(item.page, item.box.bottom);
  };
  std::ranges::for_each(items.running, note);
  std::vector<std::size_t> outer;
  for (const VNKPageLook& look : items.content.pages) {
    const auto own = std::ranges::equal_range(items.content.items, look.page, {}, &DItem::page);
    if (own.size() < 3) continue;  // of a page with nothing else it is the text
    const auto highest = std::ranges::max_element(own, {}, [](const DItem& item) { return item.box.bottom; });
    const auto lowest = std::ranges::min_element(own, {}, [](const DItem& item) { return item.box.top; });
    const auto add = [&](auto item, bool isAtEdge) {
      // A line of the text itself has the next one right beside it.
      const auto isNext = [&item](const DItem& other) {
        return &other != &*item && other.box.top > item->box.bottom - item->box.height() &&
               other.box.bottom < item->box.top + item->box.height();
      };
      if (!isAtEdge || item->turn != 0 || std::ranges::any_of(own, isNext) || listLine(*item).empty()) return;
      outer.push_back(static_cast<std::size_t>(item - items.content.items.begin()));
      note(*item);
    };
    add(highest, highest->box.bottom > (1 - kEdge) * look.height);
    add(lowest, lowest->box.top < kEdge * look.height);
  }
  std::ranges::sort(outer, std::greater());
  for (const std::size_t at : outer) {
    const DItem item = items[at];
    const auto same = said.find(lettersOf(vnkItemsGetText({item})));
    if (same == said.end() || std::ranges::none_of(same->second, [&item](const auto& other) {
          return other.first != item.page && std::fabs(other.second - item.box.bottom) < kNear;
        }))
      continue;
    for (DItem& text : listLine(item)) items.running.push_back(std::move(text));
    items.Erase(at);
    fitMargins(items, *std::ranges::find(items.content.pages, item.page, &VNKPageLook::page));
  }
}

std::vector<DItem> vnkItemsTakeLogos(VNKPageItems& items) {
  constexpr double kEdge = 0.15;  // of the page
  std::vector<VNKPageLook>& pages = items.content.pages;
  std::map<int, VNKPageLook*> looks;
  for (VNKPageLook& look : pages) looks[look.page] = &look;
  const auto isAtEdge = [&looks](const DItem& item) {
    const auto* picture = std::get_if<PictureInfo>(&item.what);
    const double height = looks[item.page]->height;
    return picture && picture->captions.empty() &&
           (item.box.bottom > (1 - kEdge) * height || item.box.top < kEdge * height);
  };
  std::vector<DItem> logos;
  for (std::size_t i = 0; i < items.size(); ++i) {
    if (!isAtEdge(items[i])) continue;
    const DItem first = items[i];
    const auto isSame = [&](const DItem& item) {
      return isAtEdge(item) && rectInsideTol(item.box, first.box, kVNKNear) &&
             rectInsideTol(first.box, item.box, kVNKNear) &&
             std::get<PictureInfo>(item.what).words == std::get<PictureInfo>(first.what).words;
    };
    const auto count = static_cast<std::size_t>(std::ranges::count_if(items.content.items, isSame));
    if (count < 2 || 2 * count <= pages.size()) continue;
    for (std::size_t at = items.size(); at-- > i;)
      if (isSame(items[at])) items.Erase(at);
    --i;
    logos.push_back(first);
  }
  // What is drawn behind a head goes with it, also where left and right pages have their own.
  const std::size_t count = items.size();
  for (std::size_t i = items.size(); i-- > 0 && pages.size() > 1;) {
    const auto standsOn = [&ground = items[i]](const DItem& head) {
      return head.page == ground.page && rectHasPoint(ground.box, rectCentre(head.box));
    };
    if (isAtEdge(items[i]) && std::get<PictureInfo>(items[i].what).object < 0 &&
        std::ranges::any_of(items.running, standsOn))
      items.Erase(i);
  }
  if (logos.empty() && items.size() == count) return logos;
  std::map<int, double> tops;  // of what is left on each page
  for (const DItem& item : items.content.items) tops[item.page] = std::max(tops[item.page], item.box.top);
  for (const auto& [page, top] : tops) looks[page]->top = std::max(looks[page]->top, looks[page]->height - top);
  return logos;
}

void vnkContentAddLogos(const std::vector<DItem>& logos, VNKContent& content) {
  for (const DItem& logo : logos) {
    const auto look = std::ranges::find(content.pages, logo.page, &VNKPageLook::page);
    const bool head = logo.turn != 0 || rectCentre(logo.box).y > look->height / 2;
    std::vector<DItem>& all = head ? content.header : content.footer;
    all.insert(head ? all.begin() : all.end(), logo);
    for (VNKHeads& heads : content.heads) {
      VNKRunning& running = head ? heads.header : heads.footer;
      const auto add = [&](std::vector<DItem>& own) { own.insert(head ? own.begin() : own.end(), logo); };
      add(running.all);
      if (heads.sides) add(running.even);
      if (!running.first.empty()) add(running.first);
    }
  }
}

// Texts beside each other, unless there is something to be written behind them: "Signature:".
static bool mayBeFoot(const VNKTable& table) {
  return table.placed && std::ranges::none_of(table.rows[0], [](const VNKTableCell& cell) {
           return vnkItemsGetText(cell.items).ends_with(u':');
         });
}

// The foot of a letterhead has several lines in each of its columns. Those at the edge of the paper were taken for
// running ones, and the first of them for text.
static void joinColumnsOfFoot(VNKPageItems& items) {
  constexpr double kNear = 0.6;  // of a line
  if (items.content.items.empty()) return;
  DItem& last = *std::ranges::min_element(items.content.items, {}, [](const DItem& item) { return item.box.top; });
  auto* table = std::get_if<VNKTable>(&last.what);
  if (!table || !table->placed || table->rows.size() != 1) return;
  std::vector<VNKTableCell>& cells = table->rows[0];
  std::vector<std::pair<DItem*, VNKTableCell*>> places;
  std::ranges::stable_sort(items.running, std::greater(), [](const DItem& item) { return item.box.top; });
  double bottom = last.box.bottom;
  for (DItem& item : items.running) {
    const auto cell = std::ranges::find_if(cells, [&item](const VNKTableCell& each) {
      return item.box.left > each.box.left - kVNKNear && item.box.right < each.box.right + kVNKNear;
    });
    if (cell == cells.end() || cell->items.empty() || item.turn != 0 || item.box.top > last.box.top ||
        bottom - item.box.top > kNear * item.box.height() || vnkItemGetText(item).find(kNumber) != istr::npos)
      return;
    bottom = std::min(bottom, item.box.bottom);
    places.emplace_back(&item, &*cell);
  }
  for (const auto& [item, cell] : places) {
    DKTLParaProps& props = std::get<ParaInfo>(item->what).props;
    props.start = props.first = props.end = props.spaceAfter = 0;
    props.align = DKTLAlign::Left;
    props.tabs.reset();
    last.box = rectAddRect(last.box, item->box);
    cell->box.bottom = std::min(cell->box.bottom, item->box.bottom);
    cell->items.push_back(std::move(*item));
  }
  items.running.clear();
}

std::vector<DItem> vnkItemsTakeFoot(VNKPageItems& items) {
  constexpr double kEdge = 0.12, kWhite = 0.05, kAboveNumber = 0.025;  // of the page
  constexpr double kAbove = 9;                                         // points from the text to the foot, at least
  if (items.content.pages.size() == 1 && !items.running.empty()) joinColumnsOfFoot(items);
  if (items.content.pages.size() != 1 || items.size() < 2 || !items.running.empty()) return {};
  VNKPageLook& page = items.content.pages[0];
  const auto last = std::ranges::min_element(items.content.items, {}, [](const DItem& item) { return item.box.top; });
  const auto at = static_cast<std::size_t>(last - items.content.items.begin());
  const auto* table = std::get_if<VNKTable>(&last->what);
  const bool isText = items.GetPara(at) || (table && mayBeFoot(*table));
  if (!isText || last->turn != 0 || last->box.top > kEdge * page.height) return {};
  double lowest = page.height;  // where the text ends
  for (const DItem& item : items.content.items)
    if (&item != &*last) lowest = std::min(lowest, item.box.bottom);
  const bool number = !table && readNumber(vnkItemGetText(*last), 'D') == page.page + 1;
  if (lowest - last->box.top < (number ? kAboveNumber : kWhite) * page.height) return {};
  page.bottom = std::max(page.bottom, last->box.top + kAbove);
  std::vector<DItem> texts;
  (table ? texts : items.running).push_back(std::move(*last));
  items.Erase(at);
  DItem& end = items.content.items.back();  // nothing is left that it could stand apart from
  if (auto* above = std::get_if<VNKTable>(&end.what)) above->spaceAfter = 0;
  if (auto* para = std::get_if<ParaInfo>(&end.what)) para->props.spaceAfter = 0;
  return texts;
}

// Of a case or a patent: pages have fewer digits. Empty without one.
static istrview findFileNumber(istrview text) {
  constexpr std::ptrdiff_t kFewestDigits = 5;
  for (std::size_t at = 0; at < text.size();) {
    const std::size_t end = std::min(text.find_first_of(u" \t", at), text.size());
    const istrview word = text.substr(at, end - at);
    if (std::ranges::count_if(word, isDigit) >= kFewestDigits) return word;
    at = end + 1;
  }
  return {};
}

void vnkItemsKeepLetterheads(VNKPageItems& items) {
  const std::vector<VNKPageLook>& pages = items.content.pages;
  if (pages.size() < 2) return;
  const auto isHead = [&](const DItem& item) {
    const auto look = std::ranges::find(pages, item.page, &VNKPageLook::page);
    const istr text = vnkItemGetText(item);
    return look != pages.end() && rectCentre(item.box).y > look->height / 2 &&
           (hasWords(lettersOf(text)) || !findFileNumber(text).empty());
  };
  std::set<int> headed;
  for (const DItem& item : items.running)
    if (isHead(item)) headed.insert(item.page);
  if (!headed.contains(pages[0].page) || headed.contains(pages[1].page) || 2 * headed.size() > pages.size()) return;
  const auto others = std::ranges::stable_partition(items.running, [&](const DItem& item) { return !isHead(item); });
  for (DItem& item : others) items.InsertByHeight(std::move(item));
  items.running.erase(others.begin(), others.end());
}

void vnkItemsKeepHeads(VNKPageItems& items, DKDoc* doc) {
  std::vector<DItem> running = std::exchange(items.running, {}), numbered = running;
  findNumbers(doc, numbered, items.content.pages);
  std::set<istr> known;
  for (std::size_t i = 0; i < running.size(); ++i)
    if (known.insert(vnkItemGetText(numbered[i])).second) items.InsertByHeight(std::move(running[i]));
}

void vnkContentFindHeads(DKDoc* doc, std::vector<DItem> running, bool sides, VNKContent& content) {
  if (content.pages.empty()) return;
  findNumbers(doc, running, content.pages);
  std::vector<DItem> all = running;
  std::set<istr> titles;
  for (const DItem& item : content.items)
    if (const auto* para = std::get_if<ParaInfo>(&item.what); para && para->heading > 0)
      titles.insert(lettersOf(vnkItemGetText(item)));
  content.header = findShared(all, true, content.pages, titles, content.bareHeader);
  content.footer = findShared(all, false, content.pages, titles, content.bareFooter);
  if (sides) content.heads = vnkFindPageHeads(running, content);
}

// What was a head or a foot stands in the text without the number of its page.
static void makeText(const VNKPageItems& items, DItem& item) {
  auto& para = std::get<ParaInfo>(item.what);
  istr& last = para.runs.back().text;
  const std::size_t behind = last.find_last_of(u'\t') + 1;
  const auto look = std::ranges::find(items.content.pages, item.page, &VNKPageLook::page);
  const int number = readNumber(istrview(last).substr(behind), 'D');
  if (number > 0 && look != items.content.pages.end() && look->number == number) last.resize(behind);
  vnkParaTrimEnd(para);
}

void vnkItemsKeepNotes(VNKPageItems& items) {
  if (items.running.empty()) return;
  istr known = u"|", all;
  for (const std::vector<DItem>* each : vnkContentListTexts(items.content)) {
    all += vnkItemsGetText(*each) + u' ';
    known += lettersOf(vnkItemsGetText(*each)) + u'|';
  }
  // Of heads that begin with the name of the document, and end with those of its chapters, the first one says it.
  const auto isSaid = [&known](istrview text) {
    const std::size_t last = text.rfind(u' ');  // "Page iv" counts on
    const bool counts =
        last != istr::npos && (readNumber(text.substr(last + 1), 'r') || readNumber(text.substr(last + 1), 'R'));
    const istr letters = lettersOf(counts ? text.substr(0, last) : text);
    if (!hasWords(letters) || known.find(letters) != istr::npos) return true;
    for (std::size_t at = text.find(u' '); at != istr::npos; at = text.find(u' ', at + 1)) {
      const istr name = lettersOf(text.substr(0, at)), chapter = lettersOf(text.substr(at));
      if (hasWords(name) && hasWords(chapter) && known.find(u'|' + name) != istr::npos &&
          known.find(chapter) != istr::npos)
        return true;
    }
    return false;
  };
  std::set<istr> seen;
  const std::vector<DItem> running = std::exchange(items.running, {});
  for (DItem item : running) {
    const istr text = vnkItemGetText(item);
    bool isKnown = all.find(findFileNumber(text)) != istr::npos;
    if (!seen.insert(text).second) continue;
    for (std::size_t at = 0; at <= text.size();) {
      const std::size_t end = std::min(text.find(u'\t', at), text.size());
      isKnown &= isSaid(istrview(text).substr(at, end - at));
      at = end + 1;
    }
    if (isKnown) continue;
    known += lettersOf(text) + u'|';
    all += text + u' ';
    makeText(items, item);
    items.InsertByHeight(std::move(item));
  }
}

void vnkItemsTakeLineNumbers(VNKPageItems& items, const VNKPage& analysed) {
  std::vector<Rect> places;
  for (const VNKLine& line : analysed.lines)
    if (line.countsLines)
      places.push_back(dkRectTransform({line.top, line.left, line.bottom, line.right},
                                       dkMatrixConcat(analysed.turns[line.turn], items.shown)));
  if (places.empty()) return;
  const auto counts = [&places](const DItem& item) {
    const auto* para = std::get_if<ParaInfo>(&item.what);
    const istr text = para ? vnkItemGetText(item) : istr();
    return std::ranges::any_of(text, isDigit) && std::ranges::none_of(text, vnkIsAlpha) &&
           std::ranges::any_of(places,
                               [&item](const Rect& place) { return rectHasPoint(item.box, rectCentre(place)); });
  };
  std::vector<DItem> taken = items.Take([&](std::size_t i) { return counts(items[i]); }).first;
  std::ranges::move(taken, std::back_inserter(items.numbers));
  // The last one seemed to be that of the page.
  std::erase_if(items.running, [&](const DItem& item) { return item.page == items.index && counts(item); });
}

void vnkItemsCountLines(VNKPageItems& items) {
  std::set<int> pages;
  for (const DItem& item : items.numbers) pages.insert(item.page);
  items.content.countsLines = !pages.empty() && 2 * pages.size() >= items.content.pages.size();
  for (DItem& item : std::exchange(items.numbers, {}))
    if (!items.content.countsLines) items.InsertByHeight(std::move(item));
}

std::vector<DItem> vnkItemsTakeWatermarks(VNKPageItems& items) {
  std::map<istr, std::set<int>> pages;
  for (const DItem& item : items.watermarks) pages[vnkItemGetText(item)].insert(item.page);
  std::vector<DItem> taken;
  std::set<istr> known;
  for (DItem& item : std::exchange(items.watermarks, {})) {
    const istr text = vnkItemGetText(item);
    if (item.turn == 0 || 2 * pages[text].size() < items.content.pages.size()) {
      items.watermarks.push_back(std::move(item));
    } else if (known.insert(text).second) {
      std::get<ParaInfo>(item.what).entity = "Watermark";
      taken.push_back(std::move(item));
    }
  }
  return taken;
}

void vnkItemsKeepWatermarks(VNKPageItems& items) {
  std::set<istr> known;
  for (DItem& item : std::exchange(items.watermarks, {})) {
    if (!known.insert(vnkItemGetText(item)).second) continue;
    const auto place = std::ranges::lower_bound(items.content.items, item.page, {}, &DItem::page);
    items.Insert(static_cast<std::size_t>(place - items.content.items.begin()), std::move(item));
  }
}
