#include "corvan2/page/frames/cells.h"

#include <algorithm>
#include <optional>
#include <set>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/labels.h"
#include "corvan2/page/basics/listsbeside.h"
#include "corvan2/page/basics/namedentries.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/textbands.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/frames/columnends.h"
#include "corvan2/page/frames/galleyinfo.h"
#include "corvan2/page/lines/marginnotes.h"
#include "corvan2/page/sheet/margins.h"
#include "dkd/font/dkfont.h"
#include "dkd/visual/dkvisual.h"
#include "global/ichartype.h"

namespace {

constexpr double kAside = 1;           // points that a line may begin before its column
constexpr std::uint32_t kFewRows = 2;  // less can agree by chance
constexpr std::size_t kMost = 400;     // frames; a map has more

class CellFinder {
 public:
  explicit CellFinder(VNKPage& page) : page_(page), lists_(page, 0) {}

  void Run() {
    if (page_.galleys.size() > kMost || page_.cards) return;
    findGutters();
    findEntries();
    std::vector<VNKGalley> result;
    for (const VNKGalley& galley : page_.galleys) {
      if (galley.place.grid >= 0) {  // lines tell it
        result.push_back(galley);
        continue;
      }
      const std::vector<char> cells = isBesideCard(galley) ? std::vector<char>(galley.paras.size()) : findCells(galley);
      if (galley.frame) {  // stays whole
        result.push_back(galley);
        result.back().cell = cells.front();
        continue;
      }
      for (std::uint32_t first = 0, end; first < cells.size(); first = end) {
        end = first + 1;
        if (!cells[first] && isCaptionBeforeText(galley, first)) {
          result.push_back(part(galley, first, end));
          continue;
        }
        while (!cells[first] && end < cells.size() && !cells[end] && !isCaptionWithinText(galley, end) &&
               !beginsList(galley, end))
          ++end;
        result.push_back(part(galley, first, end));
        result.back().cell = cells[first];
        if (!cells[first] && cells.size() > end - first) widenShort(result.back());
      }
    }
    page_.galleys = std::move(result);
  }

 private:
  const VNKLine& head(const VNKGalley& galley, const VNKPara& para) const {
    return page_.lines[galley.lines[para.first]];
  }

  // Whether others stand beside it than beside the text above it.
  bool beginsList(const VNKGalley& galley, std::size_t para) const {
    const auto listOf = [&](std::size_t each) {
      const VNKLine& line = head(galley, galley.paras[each]);
      return lists_.Find({line.left, line.base});
    };
    const int own = listOf(para), above = listOf(para - 1);
    return galley.turn == 0 && own != above && (lists_.IsDrawn(own) || lists_.IsDrawn(above));
  }

  // Cards stand in rows, but what each of them says stays together.
  bool isCard(const VNKGalley& galley) const {
    const auto isFigure = [&](const VNKPara& para) {
      return vnkIsFigure(vnkLineText(page_, page_.lines[galley.lines[para.first]]));
    };
    return !galley.running &&
           vnkIsCard(static_cast<std::size_t>(std::ranges::count_if(galley.paras, isFigure)), galley.paras.size());
  }
  bool isBesideCard(const VNKGalley& galley) const {
    return isCard(galley) && std::ranges::any_of(page_.galleys, [&](const VNKGalley& other) {
             return &other != &galley && other.turn == galley.turn && other.box.top > galley.box.bottom &&
                    other.box.bottom < galley.box.top && isCard(other);
           });
  }

  // How many lines fill the width of their frame, as running text does.
  std::ptrdiff_t countFull(const VNKGalley& galley, const VNKPara& para) const {
    constexpr double kFull = 0.8;
    constexpr std::size_t kWords = 3;
    return std::count_if(galley.lines.begin() + para.first, galley.lines.begin() + para.end, [&](std::uint32_t i) {
      const VNKLine& line = page_.lines[i];
      return line.words.size() >= kWords && line.right - line.left > kFull * galley.box.width();
    });
  }

  // Running text beside running text: what stands in one column is in no row with the other one.
  void findGutters() {
    constexpr std::uint32_t kProse = 8;  // lines of a frame
    constexpr std::ptrdiff_t kPara = 4;  // full ones of a paragraph in it: a list in a cell has none
    constexpr double kNarrow = 0.6;      // of the other column; else these are notes in the margin
    const auto hasProse = [&](const VNKGalley& galley) {
      return std::ranges::any_of(galley.paras, [&](const VNKPara& para) { return countFull(galley, para) >= kPara; });
    };
    std::vector<const VNKGalley*> prose;
    for (const VNKGalley& galley : page_.galleys)
      if (!galley.running && galley.place.grid < 0 && galley.lines.size() >= kProse && hasProse(galley))
        prose.push_back(&galley);
    const auto areAsWide = [](double one, double other) {
      return std::min(one, other) > kNarrow * std::max(one, other);
    };
    for (const VNKGalley* left : prose)
      for (const VNKGalley* right : prose)
        if (left->turn == right->turn && left->box.right < right->box.left && rectOverlapY(left->box, right->box) &&
            areAsWide(left->box.width(), right->box.width()))
          gutters_.push_back({left->turn, left->box.left, right->box.left, right->box.right});
  }

  void findEntries() {
    constexpr double kApart = 1.6;  // ems: what stands below that much white is another text
    std::vector<std::uint32_t> heads;
    for (const VNKGalley& galley : page_.galleys) {
      if (galley.running || galley.place.grid >= 0 || isInTable(galley)) continue;
      for (std::size_t i = 0; i < galley.lines.size(); ++i)
        if (const VNKLine& line = page_.lines[galley.lines[i]];
            i == 0 || page_.lines[galley.lines[i - 1]].base - line.base > kApart * line.size)
          heads.push_back(galley.lines[i]);
    }
    for (const std::uint32_t head : heads) {
      if (entries_.contains(head)) continue;
      std::set<std::uint32_t> all;
      std::vector<std::vector<VNKEntryLine>> columns;
      for (const std::uint32_t other : heads)
        if (page_.lines[other].turn == page_.lines[head].turn &&
            vnkIsNear(page_.lines[other].base, page_.lines[head].base))
          columns.push_back(findBelow(other, all));
      if ((vnkAreNamedEntries(columns) || vnkAreAddresses(columns)) && !hasOthersAmong(all)) entries_.merge(all);
    }
  }
  // Sums beside an address are a table without lines.
  bool isInTable(const VNKGalley& galley) const {
    const Point begin = vnkWordGetMiddle(page_.words[head(galley, galley.paras.front()).words.front()]);
    return std::ranges::any_of(
        page_.grids, [&](const VNKGrid& grid) { return grid.turn == galley.turn && rectHasPoint(grid.box, begin); });
  }
  bool isBold(std::uint32_t line) const { return dkFontStyleIsBold(dkFontGetStyleCode(page_.lines[line].font)); }
  // The next line below one that begins or ends where that does, and is no farther away than so many ems.
  std::optional<std::uint32_t> findNext(std::uint32_t above, double farthest) const {
    const VNKLine& line = page_.lines[above];
    std::optional<std::uint32_t> next;
    double nearest = farthest * line.size;
    for (std::uint32_t i = 0; i < page_.lines.size(); ++i) {
      const VNKLine& below = page_.lines[i];
      const double apart = line.base - below.base;
      if (below.turn == line.turn && (vnkIsNear(below.left, line.left) || vnkIsNear(below.right, line.right)) &&
          apart > 1 && apart < nearest)
        nearest = apart, next = i;
    }
    return next;
  }
  // The lines right below each other that begin or end where the first one does. Another name below them begins the
  // next entry, which has `all` of its lines here, too.
  std::vector<VNKEntryLine> findBelow(std::uint32_t first, std::set<std::uint32_t>& all) const {
    constexpr double kFarthest = 1.6, kNextEntry = 3.5;  // ems
    std::vector<VNKEntryLine> lines;
    std::uint32_t last = first;
    for (std::optional<std::uint32_t> next = first; next;) {
      last = *next;
      const VNKLine& line = page_.lines[last];
      all.insert(last);
      lines.push_back({line.base, line.size, isBold(last), vnkIsNumber(vnkLineText(page_, line)),
                       vnkHasDigit(vnkLineText(page_, line))});
      next = findNext(last, last == first ? kVNKBelowName : kFarthest);
    }
    if (lines.size() > 1 && lines[0].bold && !lines[1].bold)
      if (const std::optional<std::uint32_t> next = findNext(last, kNextEntry); next && isBold(*next))
        findBelow(*next, all);
    return lines;
  }
  bool hasOthersAmong(const std::set<std::uint32_t>& lines) const {
    Rect box;
    for (const std::uint32_t i : lines)
      box = rectAddRect(box, {page_.lines[i].base + 1, page_.lines[i].left, page_.lines[i].base, page_.lines[i].right});
    for (std::uint32_t i = 0; i < page_.lines.size(); ++i)
      if (const VNKLine& line = page_.lines[i]; line.turn == page_.lines[*lines.begin()].turn && !lines.contains(i) &&
                                                rectOverlap(box, {line.base + 1, line.left, line.base, line.right}))
        return true;
    return false;
  }
  bool haveGutter(const VNKGalley& one, const VNKGalley& other) const {
    const Rect &left = one.box.left < other.box.left ? one.box : other.box,
               &right = &left == &one.box ? other.box : one.box;
    return std::ranges::any_of(gutters_, [&](const Gutter& each) {
      return each.turn == one.turn && left.left > each.begin - kAside && left.right < each.next &&
             right.left > each.next - kAside && right.left < each.end;
    });
  }

  // Names in the margin stand beside some paragraphs of running text, and others go on without any.
  bool isNamedText(const VNKGalley& galley) const {
    constexpr std::ptrdiff_t kProse = 2;  // full lines of a paragraph
    bool named = false;
    for (const VNKGalley& other : page_.galleys) {
      if (&other == &galley || other.turn != galley.turn || other.running || !rectOverlapY(other.box, galley.box))
        continue;
      if (other.box.right > galley.box.left || !notes_.AreNames(other)) return false;
      named = true;
    }
    return named && std::ranges::any_of(galley.paras, [&](const VNKPara& para) {
             return countFull(galley, para) >= kProse && !hasNeighbour(galley, para);
           });
  }

  // Which of a frame's paragraphs are cells: several in a row that have a neighbour.
  std::vector<char> findCells(const VNKGalley& galley) const {
    std::vector<char> cells(galley.paras.size());
    // Columns that are read downwards begin beside each other, as lines do.
    const VNKLine& first = page_.lines[galley.lines.front()];
    const DKFont* font = page_.words[first.words.front()].text->font;
    if ((font && font->vertical()) || vnkGalleyHasEntries(page_, galley) || isNamedText(galley)) return cells;
    for (std::size_t i = 0; i < cells.size(); ++i)
      cells[i] = !galley.running && !first.countsLines && hasNeighbour(galley, galley.paras[i]) &&
                 !entries_.contains(galley.lines[galley.paras[i].first]);
    if (cells.size() == 1 && isTitleBesideAnother(galley)) cells[0] = 0;
    takeNotes(galley, cells);
    for (std::size_t first = 0, end; first < cells.size(); first = end) {
      for (end = first + 1; end < cells.size() && cells[end] == cells[first];) ++end;
      if (cells[first] && end - first < kFewRows && cells.size() > 1)
        std::fill(cells.begin() + static_cast<std::ptrdiff_t>(first), cells.begin() + static_cast<std::ptrdiff_t>(end),
                  char{0});
    }
    return cells;
  }
  // Dishes have their price behind them, and what is said of them below: each of these is a cell, though nothing may
  // stand beside every second one.
  void takeNotes(const VNKGalley& galley, std::vector<char>& cells) const {
    constexpr std::size_t kLeast = 3, kMostNotes = 2;
    std::vector<std::size_t> names;
    for (std::size_t i = 0; i < cells.size(); ++i)
      if (cells[i] && hasPriceBehind(galley, galley.paras[i])) names.push_back(i);
    if (names.size() < kLeast) return;
    names.push_back(std::min(names.back() + 2, cells.size()));
    for (std::size_t k = 1; k < names.size(); ++k)
      if (names[k] - names[k - 1] <= kMostNotes + 1)
        std::fill(cells.begin() + static_cast<std::ptrdiff_t>(names[k - 1]),
                  cells.begin() + static_cast<std::ptrdiff_t>(names[k]), char{1});
  }
  bool hasPriceBehind(const VNKGalley& galley, const VNKPara& para) const {
    const VNKLine& line = head(galley, para);
    return isShort(para) && std::ranges::any_of(page_.lines, [&](const VNKLine& other) {
             return other.turn == galley.turn && other.left > line.right &&
                    vnkIsAligned(other.base, line.base, line.size) && vnkIsValue(vnkLineText(page_, other));
           });
  }
  static bool isShort(const VNKPara& para) { return para.end - para.first == 1; }
  bool hasNeighbour(const VNKGalley& galley, const VNKPara& para) const {
    const VNKLine& line = head(galley, para);
    const auto isInOtherList = [&](const VNKLine& beside) {
      return line.turn == 0 && lists_.IsDrawn(lists_.Find({line.left, line.base})) &&
             lists_.AreApart({line.left, line.base}, {beside.top, beside.left, beside.base, beside.right});
    };
    const auto isBeside = [&](const VNKGalley& other) {
      return std::any_of(other.paras.begin(), other.paras.end(), [&](const VNKPara& beside) {
        const VNKLine& next = head(other, beside);
        return (isShort(para) || isShort(beside)) && vnkIsAligned(next.base, line.base, line.size) &&
               !isInOtherList(next);
      });
    };
    // The costly questions come last: maps have thousands of texts.
    return std::any_of(page_.galleys.begin(), page_.galleys.end(), [&](const VNKGalley& other) {
      return &other != &galley && other.turn == galley.turn && !other.running && isBeside(other) &&
             !page_.lines[other.lines.front()].countsLines && !haveGutter(galley, other) && !isOnCard(galley, other) &&
             !isOnCard(other, galley);
    });
  }

  // Whether it stands on a ground that the other one doesn't stand on, and that is higher than a row.
  bool isOnCard(const VNKGalley& galley, const VNKGalley& other) const {
    constexpr double kRow = 5, kTight = 0.25;  // ems; the room of its last line may stick out so far
    const double size = page_.lines[galley.lines.front()].size;
    const auto isCard = [&](const Rect& ground) {
      return ground.height() > kRow * size && rectInsideTol(galley.box, ground, kTight * size) &&
             !rectOverlap(other.box, ground);
    };
    const VNKObstacles& drawn = page_.obstacles.at(galley.turn);
    return std::ranges::any_of(drawn.pictures, isCard) || std::ranges::any_of(drawn.frames, isCard);
  }

  // Two columns may begin with a title each: below the other one running text follows.
  bool isTitleBesideAnother(const VNKGalley& galley) const {
    constexpr std::uint32_t kProse = 3;  // lines
    const VNKLine& title = head(galley, galley.paras[0]);
    const auto isLike = [&](const VNKLine& line) {
      return vnkIsAligned(line.base, title.base, line.size) && vnkIsSameSize(line.size, title.size);
    };
    return galley.lines.size() == 1 && std::ranges::any_of(page_.galleys, [&](const VNKGalley& other) {
             if (&other == &galley || other.turn != galley.turn || other.paras.size() < 2) return false;
             const VNKPara& text = other.paras[1];
             return isShort(other.paras[0]) && isLike(head(other, other.paras[0])) && text.end - text.first >= kProse &&
                    head(other, text).size < title.size - kVNKSameSize;
           });
  }

  // Below a picture at the head of a column text may go on that began in the column before.
  bool isCaptionBeforeText(const VNKGalley& galley, std::uint32_t para) const {
    return para == 0 && galley.paras.size() > 1 && head(galley, galley.paras[1]).lower && isCaption(galley, para);
  }

  // Behind a table at the foot of its column a sentence may go on in the next one.
  bool isCaptionWithinText(const VNKGalley& galley, std::size_t para) const {
    return para + 1 == galley.paras.size() && !page_.lines[galley.lines[galley.paras[para - 1].end - 1]].sentenceEnd &&
           isCaption(galley, para);
  }

  bool isCaption(const VNKGalley& galley, std::size_t para) const {
    return vnkGetCaptionLabel(vnkLineText(page_, head(galley, galley.paras[para]))) > 0;
  }

  // Some paragraphs of a frame as one of their own, as wide as it.
  VNKGalley part(const VNKGalley& galley, std::uint32_t first, std::uint32_t end) const {
    if (first == 0 && end == galley.paras.size()) return galley;
    const std::uint32_t from = galley.paras[first].first, to = galley.paras[end - 1].end;
    VNKGalley result{{galley.lines.begin() + from, galley.lines.begin() + to},
                     {galley.paras.begin() + first, galley.paras.begin() + end},
                     galley.box,
                     galley.lowest,
                     galley.turn,
                     galley.running};
    result.place = galley.place;
    result.around = galley.around;
    result.boxesOver = galley.boxesOver;
    for (VNKPara& para : result.paras) {
      para.first -= from;
      para.end -= from;
    }
    const auto whiteBehind = [&galley](std::uint32_t para) {
      const DKTLParaProps& props = galley.paras[para].props;
      return para + 1 < galley.paras.size() ? vnkGetWhiteOfEntry(props.spaceAfter, props.leading) : 0;
    };
    const double white = whiteBehind(end - 1);
    result.paras.back().props.spaceAfter = white == 0 && end > 1 ? whiteBehind(end - 2) : white;
    result.box.top = page_.lines[result.lines.front()].top;
    result.box.bottom = page_.lines[result.lines.back()].bottom;
    if (to < galley.lines.size()) result.lowest = std::min(page_.lines[galley.lines[to]].top, result.box.bottom);
    if (!result.running) widenTitle(result);
    return result;
  }

  // Lines, pictures and walls that stand beside a frame, or in it.
  template <typename Visit>
  void forEachBeside(const VNKGalley& galley, const Visit& visit) const {
    const double touch = kVNKAligned * head(galley, galley.paras.front()).size;
    const auto look = [&](const Rect& box) {
      if (std::min(box.top, galley.box.top) - std::max(box.bottom, galley.box.bottom) > touch) visit(box);
    };
    for (const VNKLine& line : page_.lines)
      if (line.turn == galley.turn) look({line.top, line.left, line.bottom, line.right});
    for (const VNKPicture& picture : vnkPageGetObstacles(page_, galley.turn).pictures) look(picture);
    for (const Rect& wall : vnkPageGetObstacles(page_, galley.turn).walls) look(wall);
  }

  // Where several lines end and none goes farther, but for running heads; HUGE_VAL without such a place.
  double findEndOfText(const VNKGalley& text) const {
    constexpr int kSeveral = 4;
    double end = -HUGE_VAL;
    int lines = 0;
    for (const VNKLine& line : page_.lines) {
      if (line.running || line.turn != text.turn || line.right < end - kVNKSamePlace) continue;
      lines = line.right > end + kVNKSamePlace ? 1 : lines + 1;
      end = std::max(end, line.right);
    }
    return lines >= kSeveral ? end : HUGE_VAL;
  }

  // Short lines above and below a row of entries don't end where the second entry begins.
  void widenShort(VNKGalley& text) const {
    const auto isPlain = [](const VNKPara& para) { return isShort(para) && para.props.align == DKTLAlign::Left; };
    if (text.running || !std::ranges::all_of(text.paras, isPlain)) return;
    const double size = head(text, text.paras.front()).size;
    double right = columns_.Keep(text, std::min(VNKMargins(page_, text.turn).right, findEndOfText(text)));
    forEachBeside(text, [&](const Rect& box) {
      if (box.left > text.box.left + size) right = std::min(right, box.left - size / 2);
    });
    text.box.right = std::max(text.box.right, right);
  }

  // A title in the middle of the page is no part of the column that happens to stand below it.
  void widenTitle(VNKGalley& title) const {
    const auto isCentred = [](const VNKPara& para) { return para.props.align == DKTLAlign::Centre; };
    if (!std::ranges::all_of(title.paras, isCentred)) return;
    const VNKMargins margins(page_, title.turn);
    const auto standsInMiddle = [&](const VNKPara& para) { return margins.HasInMiddle(head(title, para)); };
    if (!std::ranges::all_of(title.paras, standsInMiddle)) return;
    const VNKLine& first = head(title, title.paras.front());
    const double middle = (first.left + first.right) / 2;
    double half = std::min(middle - margins.left, margins.right - middle);
    forEachBeside(title, [&](const Rect& box) {
      if (box.left > middle)
        half = std::min(half, box.left - middle - first.size / 2);
      else if (box.right < middle)
        half = std::min(half, middle - box.right - first.size / 2);
    });
    for (const std::uint32_t i : title.lines) half = std::max(half, (page_.lines[i].right - page_.lines[i].left) / 2);
    title.box.left = middle - half;
    title.box.right = middle + half;
    for (VNKPara& para : title.paras) para.props.start = para.props.first = para.props.end = 0;
  }

  struct Gutter {
    std::uint16_t turn;
    double begin, next, end;  ///< where the column before it begins, and the one behind it begins and ends
  };

  VNKPage& page_;
  const VNKListsBeside lists_;  ///< of upright text
  const VNKMarginNotes notes_{page_};
  const VNKColumnEnds columns_{page_};
  std::vector<Gutter> gutters_;
  std::set<std::uint32_t> entries_;  ///< the lines of other texts that stand so
};

}  // namespace

void vnkPageFindCells(VNKPage& page) {
  CellFinder(page).Run();
}
