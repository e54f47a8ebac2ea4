#include "corvan2/page/columns/vnkblock.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <ranges>
#include <unordered_map>
#include <unordered_set>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/labels.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/columns/blockitems.h"
#include "corvan2/page/columns/blockkinds.h"
#include "corvan2/page/columns/captions.h"
#include "corvan2/page/columns/sheetmarks.h"
#include "corvan2/page/columns/treecolumns.h"
#include "corvan2/page/lines/linefacts.h"
#include "corvan2/page/lines/linenumbers.h"
#include "corvan2/page/lines/storedgalleys.h"
#include "corvan2/page/sheet/surroundings.h"
#include "corvan2/page/sheet/watermarks.h"
#include "dkd/document/dkpage.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvisflags.h"
#include "dkd/visual/dkvisquery.h"

namespace {

constexpr double kUp = kVNKBlockUp, kDown = kVNKBlockDown;
constexpr double kMoreWhite = 1.5;    // points beyond the gap between lines, that part blocks
constexpr double kBackground = 0.6;   // of the page; what is larger lies behind the text
constexpr double kThin = 3.5;         // points; lines are no higher
constexpr double kTouches = 1;        // points that a picture reaches into the line above it
constexpr double kNearRule = 1.5;     // ems between a line and what it belongs to
constexpr double kNearRow = 1.5;      // ems of white between the rows of a table
constexpr double kMostOfTable = 0.3;  // of the page, that tables take up which stay whole
constexpr std::size_t kMost = 6000;   // a map has more, and no blocks

using Item = VNKBlockItem;

struct Range {
  double left, right;
};
using Numbers = std::vector<std::size_t>;  // of items, from top to bottom

class BlockFinder {
 public:
  BlockFinder(VNKPage& page, const VNKSurroundings& around) : page_(page), around_(around) {}

  /// Returns the size of the text.
  double Run() {
    page_.blocks.clear();
    page_.columns.clear();
    findMainTurn();
    findItems();
    findColumns();
    for (VNKBlock& block : page_.blocks) finish(block);
    return size_;
  }

 private:
  const VNKLine& line(const Item& item) const { return page_.lines[static_cast<std::size_t>(item.line)]; }

  void findMainTurn() {
    std::vector<double> letters(page_.turns.size() + 1);
    for (const VNKGalley& galley : page_.galleys)
      for (const std::uint32_t i : galley.lines)
        for (const std::uint32_t word : page_.lines[i].words) letters[galley.turn] += page_.words[word].length;
    page_.mainTurn = static_cast<std::uint16_t>(std::max_element(letters.begin(), letters.end()) - letters.begin());
    if (page_.mainTurn < page_.turns.size() && !calcInverseMatrix(upright_, page_.turns[page_.mainTurn])) upright_ = {};
  }

  // ---- What stands on the page

  void findItems() {
    std::map<int, double> widths;  // by size in quarters of points
    std::unordered_set<const DKVisual*> read;
    const bool stay = vnkPageLineNumbersStay(page_);
    for (const VNKCopy& copy : page_.copies) read.insert(copy.text);
    for (std::uint32_t number = 0; number < page_.galleys.size(); ++number) {
      const VNKGalley& galley = page_.galleys[number];
      for (const VNKPara& para : galley.paras)
        for (std::uint32_t i = para.first; i < para.end; ++i) paraOf_[galley.lines[i]] = galley.lines[para.first];
      for (const std::uint32_t i : galley.lines) {
        const VNKLine& each = page_.lines[i];
        for (const std::uint32_t word : each.words) read.insert(page_.words[word].text);
        if (vnkLineIsOverset(page_, each) || (each.countsLines && stay)) continue;
        galleyOf_[i] = number;
        Rect box{each.base + kUp * each.size, each.left, each.base - kDown * each.size, each.right};
        if (each.turn != page_.mainTurn) {
          if ((page_.words[each.words.front()].text->mode & 3) == 3) continue;  // what can't be seen lies anywhere
          box = dkRectTransform(box, dkMatrixConcat(page_.turns[each.turn], upright_));
        }
        items_.push_back({box, each.turn == page_.mainTurn ? each.size : 0, i});
        if (!galley.running) widths[static_cast<int>(std::lround(each.size * 4))] += each.right - each.left;
      }
    }
    for (const auto& [size, width] : widths)
      if (size_ == 0 || width > widths[static_cast<int>(std::lround(size_ * 4))]) size_ = size / 4.0;
    own_ = size_;
    if (around_.size > 0) size_ = around_.size;
    dropWatermarks();
    findDrawn(read);
    if (page_.mainTurn < page_.turns.size())
      for (const std::size_t i : vnkFindSheetMarks(items_, vnkPageGetSheet(page_, page_.mainTurn))) takeOut(i);
  }

  // Of the columns: it stays where it is.
  void takeOut(std::size_t i) {
    addBlock({i}, -1).kind = VNKBlockKind::Running;
    items_[i].line = -2;
  }

  void dropWatermarks() {
    const std::vector<std::uint32_t> found = vnkPageFindWatermarks(page_, size_);
    std::erase_if(items_, [&found](const Item& item) { return std::ranges::binary_search(found, item.line); });
  }

  void findDrawn(const std::unordered_set<const DKVisual*>& read) {
    constexpr std::size_t kMostPieces = 50'000;  // of a few things
    const double most = kBackground * rectArea(page_.page->cropBox);
    const DKGroup* root = dkPageGetContent(page_.page)->root;
    std::unordered_map<const DKVisual*, std::size_t> inForms;
    const std::vector<const DKVisual*> backdrops = vnkPageFindBackdrops(page_.page);
    for (DKVisual* each = root->first; each;) {
      DKVisual* next = dkVisGetNextInTree(each, root);
      Rect box;
      if (std::ranges::find(backdrops, each) != backdrops.end()) {
        while (next && dkVisHasAncestor(next, static_cast<DKGroup*>(each))) next = dkVisGetNextInTree(next, root);
      } else if (dkVisIsForm(each) && vnkGetFormBox(page_.page, each, box) && rectArea(box) < most &&
                 !hasPageText(static_cast<const DKGroup*>(each), box)) {
        for (; next && dkVisHasAncestor(next, static_cast<DKGroup*>(each)); next = dkVisGetNextInTree(next, root))
          inForms[next] = items_.size();
        items_.push_back({dkRectTransform(box, upright_), 0, -1, each});
      } else if (isSeen(each, read, box) && !isSideBar(box) && (rectArea(box) < most || isBelowText(*each, box)) &&
                 !vnkIsOfLineNumber(page_, dkRectTransform(box, upright_))) {
        items_.push_back({dkRectTransform(box, upright_), 0, -1, each});
      }
      if (items_.size() > kMostPieces) return items_.clear();
      each = next;
    }
    if (items_.size() > kMost && !joinPieces()) return items_.clear();
    vnkFitWhiteGrounds(items_);
    // What is read in a form goes where the form does.
    for (Item& item : items_) {
      if (item.line < 0) continue;
      const auto form = inForms.find(page_.words[line(item).words.front()].text);
      if (form != inForms.end()) within_[form->second].push_back(static_cast<std::uint32_t>(item.line)), item.line = -2;
    }
  }

  // The cells of a coloured chart are drawn one beside the other. Returns whether few enough things are left.
  bool joinPieces() {
    std::size_t left = 0, last = items_.size();
    for (std::size_t i = 0; i < items_.size(); ++i) {
      Item& item = items_[i];
      Rect near = item.box;
      rectGrow(near, kTouches, kTouches);
      if (item.line == -1 && last < i && rectOverlap(near, items_[last].box)) {
        items_[last].box = rectUnion(items_[last].box, item.box);
        pieces_[last].push_back(item.visual);
        item.line = -2;
        continue;
      }
      if (item.line == -1) last = i;
      ++left;
    }
    return left <= kMost;
  }

  // From the head of the page to its foot: it parts what stands on it from what stands beside it, but holds nothing
  // together.
  bool isSideBar(const Rect& box) const {
    constexpr double kWide = 0.1, kTall = 0.95;  // of the page
    const Rect& paper = page_.page->cropBox;
    return box.width() > kWide * paper.width() && box.height() > kTall * paper.height();
  }

  // A ground below most text of its page, as covers have, isn't behind it, however large it is.
  bool isBelowText(const DKVisual& ground, const Rect& box) const {
    const Rect place = dkRectTransform(box, upright_);
    const auto isAbove = [&](const VNKLine& each) { return each.turn == page_.mainTurn && each.base > place.top; };
    return ground.kind == DKVisualKind::Path &&
           2 * std::ranges::count_if(page_.lines, isAbove) > std::ssize(page_.lines);
  }

  // Some programs put all that a page says into a form.
  bool hasPageText(const DKGroup* form, const Rect& box) const {
    constexpr double kMostOfIt = 0.6;
    constexpr std::size_t kFewest = 8;  // lines, unless the form is as large as the sheet
    const auto isIn = [&](const VNKLine& each) {
      return !each.words.empty() && dkVisHasAncestor(page_.words[each.words.front()].text, form);
    };
    const bool sheet = isSheet(form);
    return (sheet || box.height() > kMostOfIt * page_.page->cropBox.height()) &&
           static_cast<double>(std::ranges::count_if(page_.lines, isIn)) >
               kMostOfIt * static_cast<double>(std::max(page_.lines.size(), sheet ? 1 : kFewest));
  }
  bool isSheet(const DKGroup* form) const {
    constexpr double kNearlyAll = 0.95;  // of the page
    Rect seen;
    if (!form->first || !dkVisIsFormBox(form->first)) return false;
    const DKVisual* inside = static_cast<const DKGroup*>(form->first)->first;
    return inside && dkVisGetVisibleRect(page_.page, inside, seen) &&
           rectArea(seen) > kNearlyAll * rectArea(page_.page->cropBox);
  }

  // Whether something is drawn there, or letters that nobody can read.
  bool isSeen(DKVisual* visual, const std::unordered_set<const DKVisual*>& read, Rect& box) const {
    if (visual->kind != DKVisualKind::Text) return vnkGetDrawnBox(page_.page, visual, box);
    const auto* text = static_cast<const DKText*>(visual);
    if (read.contains(text) || text->excluded || (text->mode & 3) == 3 || dkVisIsHidden(page_.page, text)) return false;
    bool blank = true;
    dkTextForEachChar(text,
                      [&](const DKPlacedChar& c) { blank &= dkTextOfCode(text->font, c.code, c.length) == u" "; });
    box = text->bbox;
    return !blank && dkTextGetInk(text, box);
  }

  // ---- Columns

  // Logos, rules and grounds that stand beyond the text, and at the same place on other pages. The sides of a box may
  // do so too, when each page has boxes: these touch what is drawn on this page only. Images don't.
  void takeRunningOut() {
    if (page_.mainTurn >= page_.turns.size()) return;           // there is no text
    const Rect sheet = vnkPageGetSheet(page_, page_.mainTurn);  // some programs leave text beyond it
    Rect text{-1e9, 1e9, 1e9, -1e9};
    for (const Item& item : items_)
      if (item.line >= 0 && !line(item).running && item.size > 0 && rectOverlap(item.box, sheet))
        text = {std::max(text.top, item.box.top), std::min(text.left, item.box.left),
                std::min(text.bottom, item.box.bottom), std::max(text.right, item.box.right)};
    std::vector<std::size_t> again, others;
    for (std::size_t i = 0; i < items_.size(); ++i) {
      const Rect& box = items_[i].box;
      const bool beyond =
          box.bottom > text.top || box.top < text.bottom || box.right < text.left || box.left > text.right;
      if (items_[i].line != -1) continue;
      const bool isAgain =
          beyond && (box.top < around_.foot + 1 ||
                     around_.IsDrawnAgain(items_[i].visual, dkRectTransform(box, page_.turns[page_.mainTurn])));
      (isAgain ? again : others).push_back(i);
    }
    constexpr double kTouching = 2;  // points
    const auto touches = [this](std::size_t i, std::size_t other) {
      Rect reach = items_[i].box;
      rectGrow(reach, kTouching, kTouching);
      return items_[i].visual->kind != DKVisualKind::Image && rectOverlap(reach, items_[other].box) &&
             !rectInsideTol(items_[i].box, items_[other].box, 0);
    };
    while (!again.empty()) {
      const auto joined = std::ranges::partition(again, [&](std::size_t i) {
        return std::ranges::none_of(others, [&](std::size_t other) { return touches(i, other); });
      });
      if (joined.empty()) break;
      others.assign(joined.begin(), joined.end());
      again.erase(joined.begin(), joined.end());
    }
    // What is written upright on the bar at the side of all slides stays, too.
    for (const std::size_t ground : std::vector(again))
      for (std::size_t i = 0; i < items_.size(); ++i)
        if (items_[i].line >= 0 && items_[i].size == 0 && rectInside(items_[i].box, items_[ground].box) &&
            std::ranges::find(again, i) == again.end())
          again.push_back(i);
    std::ranges::sort(again);
    for (const std::size_t i : again) takeOut(i);
  }

  void findColumns() {
    takeRunningOut();
    // Lines that go with running heads stand beyond all else. The last line of a table may do so too, but near its
    // text. Turned words in the margin say who has printed a page and when.
    double top = -1e9, bottom = 1e9;
    Range text{1e9, -1e9};
    bool running = false;
    for (const Item& item : items_) {
      if (item.size > 0) text = {std::min(text.left, item.box.left), std::max(text.right, item.box.right)};
      running |= item.line >= 0 && line(item).running;
      const bool rule = item.line < 0 && std::min(item.box.width(), item.box.height()) < kThin;
      if ((item.line >= 0 && line(item).running) || item.line == -2 || rule) continue;
      top = std::max(top, item.box.top);
      bottom = std::min(bottom, item.box.bottom);
    }
    if (!running) top = 1e9, bottom = -1e9;
    std::vector<std::size_t> order;
    for (std::size_t i = 0; i < items_.size(); ++i) {
      Item& item = items_[i];
      if (item.line == -2) continue;
      const bool goesWithRunning =
          item.line >= 0
              ? line(item).running || (item.size == 0 && (item.box.right < text.left || item.box.left > text.right))
              : isBesideRunning(item) || (item.box.height() < kThin &&
                                          isNearRunning(item, std::max(item.box.bottom - top, bottom - item.box.top)));
      if (goesWithRunning) {
        addBlock({i}, -1).kind = VNKBlockKind::Running;
        continue;
      }
      order.push_back(i);
    }
    std::stable_sort(order.begin(), order.end(),
                     [&](std::size_t a, std::size_t b) { return items_[a].box.top > items_[b].box.top; });
    addColumns(order);
    if (!page_.columns.empty()) {
      // Text may go on down to where it ends on other pages.
      for (VNKColumn& column : page_.columns)
        if (column.box.bottom == page_.columns.back().box.bottom)
          column.box.bottom = std::min(column.box.bottom, findFoot());
    }
  }

  // Where text ends on other pages. On one that is turned, its foot is a side of theirs; without any it has as much
  // white there as before the text.
  double findFoot() const {
    const bool hasText = !page_.turns.empty();
    if (!hasText || page_.turns[page_.mainTurn].d > 0.999) return around_.lowest + around_.below;
    Rect text = page_.page->cropBox;
    const double before = page_.columns.front().box.left - dkRectTransform(text, upright_).left;
    if (around_.extents.empty()) return dkRectTransform(text, upright_).bottom + before;
    const Rect sheet = std::exchange(text, {text.top, text.right, text.bottom, text.left});
    for (const VNKSurroundings::Extent& extent : around_.extents) {
      text.left = std::min(text.left, std::max(static_cast<double>(extent.left), sheet.left));
      text.right = std::max(text.right, std::min(static_cast<double>(extent.right), sheet.right));
    }
    return dkRectTransform(text, upright_).bottom;
  }

  // Whether no more white parts a line from a running head than from the text, beyond which it stands.
  bool isNearRunning(const Item& rule, double white) const {
    return white > 0 && std::ranges::any_of(items_, [&](const Item& other) {
             return other.line >= 0 && line(other).running &&
                    std::max(other.box.bottom - rule.box.top, rule.box.bottom - other.box.top) <= white;
           });
  }

  // A ground of a running head, or something as high beside it.
  bool isBesideRunning(const Item& item) const {
    return std::any_of(items_.begin(), items_.end(), [&](const Item& other) {
      return other.line >= 0 && line(other).running && rectOverlapY(other.box, item.box) &&
             item.box.height() < 3 * line(other).size;
    });
  }

  void addColumns(const Numbers& order) {
    if (order.empty()) return;
    std::map<int, std::vector<std::size_t>> rows;
    for (const VNKColumnPart& part : vnkPageFindColumnParts(page_, items_, order, around_, size_)) {
      if (part.between) {
        addBlock(part.items, -1).kind = VNKBlockKind::Running;
        continue;
      }
      if (part.row > 0) rows[part.row].push_back(page_.columns.size());
      Rect& box = page_.columns.emplace_back().box;
      box = items_[part.items.front()].box;
      for (const std::size_t i : part.items) box = rectUnion(box, items_[i].box);
      addBlocks(part.items);
    }
    for (const auto& [row, columns] : rows) {  // they end at one height
      double bottom = 1e9;
      for (const std::size_t i : columns) bottom = std::min(bottom, page_.columns[i].box.bottom);
      for (const std::size_t i : columns) page_.columns[i].box.bottom = bottom;
    }
  }

  // ---- Blocks

  double whiteBetweenLines(double size) const { return around_.Leading(size) - (kUp + kDown) * size; }

  struct Group {
    std::vector<std::size_t> items;
    double top, bottom;
    bool rules = true;  ///< nothing else
  };

  // Each cell may have a line of its own.
  bool isOfTable(const Rect& rule) const {
    return std::ranges::any_of(page_.grids, [&](const VNKGrid& grid) {
      return grid.ruled && grid.turn == page_.mainTurn && rectHasPointTol(grid.box, rectCentre(rule), kVNKSameWall) &&
             rule.width() < grid.box.width() + kVNKSameWall;
    });
  }

  // The short line at the foot of a column that has nothing but smaller letters below it: where lines stand far apart,
  // there is no more white above it than between them. Without any: the number of items.
  std::size_t findNotes(const std::vector<std::size_t>& column) const {
    constexpr double kSmaller = 0.92, kShort = 0.6;  // times the text, and the column
    constexpr double kShortOfPage = 0.22;            // some programs measure it so, however narrow columns are
    constexpr double kWide = 0.5;                    // times the column
    double left = 1e9, right = -1e9;
    for (const std::size_t i : column)
      if (items_[i].line >= 0) left = std::min(left, items_[i].box.left), right = std::max(right, items_[i].box.right);
    const double longest = std::max(kShort * (right - left), kShortOfPage * page_.page->cropBox.width());
    // Names in the margin begin farther left than the text, and may have lines of their own.
    const auto isWide = [&](std::size_t i) {
      return items_[i].line >= 0 && items_[i].box.width() > kWide * (right - left);
    };
    for (std::size_t at = column.size(); at-- > 1;) {
      const Rect& rule = items_[column[at]].box;
      const auto isBelowText = [&](std::size_t i) {
        const double begin = items_[i].box.left;
        return std::abs(rule.left - begin) <= size_ && (begin == left || isWide(i));
      };
      if (items_[column[at]].line >= 0 || !vnkIsRule(rule) || rule.width() > longest || isOfTable(rule) ||
          std::none_of(column.begin(), column.begin() + static_cast<std::ptrdiff_t>(at), isBelowText))
        continue;
      double size = 0;
      for (std::size_t below = at + 1; below < column.size(); ++below)
        if (isWide(column[below]) || rectOverlapX(items_[column[below]].box, rule))
          size = std::max(size, items_[column[below]].size);
      return size > 0 && size < kSmaller * size_ ? column[at] : items_.size();
    }
    return items_.size();
  }

  // What stands in the margin beside the notes belongs to the text above. They have room where that has.
  void putMarginAbove(std::vector<std::size_t>& column, std::size_t notes) const {
    const auto first = std::ranges::find(column, notes);
    if (first == column.end()) return;
    const Rect& rule = items_[notes].box;
    Rect room = rule;
    for (auto i = first; i != column.end(); ++i)
      if (rectOverlapX(items_[*i].box, rule)) room = rectUnion(room, items_[*i].box);
    for (auto i = column.begin(); i != first; ++i)
      if (items_[*i].line >= 0 && std::abs(items_[*i].box.left - rule.left) <= size_)
        room.right = std::max(room.right, items_[*i].box.right);
    std::stable_partition(first, column.end(), [&](std::size_t i) {
      return !rectOverlapX(items_[i].box, room) && items_[i].box.top > room.bottom;
    });
  }

  // `column` is in order from top to bottom.
  void addBlocks(std::vector<std::size_t> column) {
    std::vector<Group> groups;
    const Item* lowest = nullptr;
    const std::size_t notes = findNotes(column);
    putMarginAbove(column, notes);
    for (const std::size_t i : column) {
      const Item& item = items_[i];
      const double size = std::max(lowest ? lowest->size : 0, item.size);
      const double usual = whiteBetweenLines(size > 0 ? size : size_);
      const double white = lowest ? lowest->box.bottom - item.box.top : 0;
      const bool isFirstNote = notes < items_.size() && lowest == &items_[notes];
      if (!lowest || i == notes ||
          (!isFirstNote &&
           ((white > usual + kMoreWhite && !isSamePara(*lowest, item)) || beginsAnother(*lowest, item))))
        groups.push_back({{}, item.box.top, item.box.bottom}), lowest = &item;
      if (item.box.bottom < lowest->box.bottom) lowest = &item;
      groups.back().items.push_back(i);
      groups.back().bottom = lowest->box.bottom;
      groups.back().rules &= item.line < 0 && item.box.height() < kThin;
    }
    // A line by itself goes with what it is nearer to.
    for (std::size_t i = 0; i < groups.size(); ++i) {
      if (!groups[i].rules || groups.size() == 1) continue;
      const double above = i > 0 ? groups[i - 1].bottom - groups[i].top : 1e9;
      const double below = i + 1 < groups.size() ? groups[i].bottom - groups[i + 1].top : 1e9;
      if (std::min(above, below) > kNearRule * size_) continue;
      Group& other = groups[below <= above ? i + 1 : i - 1];
      other.items.insert(below <= above ? other.items.begin() : other.items.end(), groups[i].items.begin(),
                         groups[i].items.end());
      other.top = std::max(other.top, groups[i].top);
      other.bottom = std::min(other.bottom, groups[i].bottom);
      groups.erase(groups.begin() + static_cast<std::ptrdiff_t>(i--));
    }
    joinRuled(groups);
    joinRows(groups);
    joinAxes(groups);
    for (const Group& group : groups) addBlock(group.items, static_cast<std::int32_t>(page_.columns.size() - 1));
  }

  // What stands between the line under the caption of a table and another one as wide is all of the table: some of its
  // rows may be headings of their own.
  void joinRuled(std::vector<Group>& groups) const {
    for (std::size_t caption = 0; caption + 2 < groups.size(); ++caption) {
      if (!isCaption(groups[caption])) continue;
      const std::size_t first = caption + 1;
      Range opens = findRuled(groups[caption]);
      if (opens.right < opens.left) opens = findRuled(groups[first]);
      std::size_t last = first, cells = 0, cellsThere = 0;
      for (std::size_t i = first; i < groups.size() && !isCaption(groups[i]) && mayBeRow(groups[i], opens) &&
                                  groups[first].top - groups[i].bottom < kMostOfTable * page_.page->cropBox.height();
           ++i) {
        cells += static_cast<std::size_t>(
            std::ranges::count_if(groups[i].items, [this](auto at) { return isCell(items_[at]); }));
        if (areAsWide(findRuled(groups[i]), opens)) last = i, cellsThere = cells;
      }
      if (cellsThere > 1) join(groups, first, last + 1);
    }
  }

  // Small tables stay whole, though their rows stand farther apart than lines. Others may go on on the next page.
  void joinRows(std::vector<Group>& groups) const {
    for (std::size_t first = 0, end; first < groups.size(); ++first) {
      for (end = first + 1; end < groups.size() && areRows(groups[end - 1], groups[end]);) ++end;
      if (groups[first].top - groups[end - 1].bottom < kMostOfTable * page_.page->cropBox.height())
        join(groups, first, end);
      else
        first = end - 1;
    }
  }
  // A chart goes nowhere without the figures and the title of the axis below it.
  void joinAxes(std::vector<Group>& groups) const {
    constexpr std::ptrdiff_t kFewest = 8;  // lines and bars of a chart
    for (std::size_t chart = 0; chart + 1 < groups.size(); ++chart) {
      const auto isDrawn = [this](std::size_t i) { return items_[i].line < 0; };
      if (std::ranges::count_if(groups[chart].items, isDrawn) < kFewest) continue;
      Range drawn{1e9, -1e9};
      for (const std::size_t i : groups[chart].items)
        if (isDrawn(i)) drawn = {std::min(drawn.left, items_[i].box.left), std::max(drawn.right, items_[i].box.right)};
      std::size_t title = chart + 1;
      if (title + 1 < groups.size() && isCell(items_[groups[title].items.front()]) && mayBeRow(groups[title], drawn))
        ++title;
      if (groups[title - 1].bottom - groups[title].top < kNearRow * size_ && isAxisTitle(groups[title], drawn))
        join(groups, chart, title + 1);
    }
  }
  bool isAxisTitle(const Group& group, const Range& chart) const {
    constexpr double kLong = 0.5;  // of the chart
    const Item& only = items_[group.items.front()];
    return group.items.size() == 1 && only.line >= 0 && !isCaption(group) &&
           only.box.width() < kLong * (chart.right - chart.left) &&
           std::abs(rectCentre(only.box).x - (chart.left + chart.right) / 2) < size_;
  }
  static void join(std::vector<Group>& groups, std::size_t first, std::size_t end) {
    Group& whole = groups[first];
    for (std::size_t i = first + 1; i < end; ++i)
      whole.items.insert(whole.items.end(), groups[i].items.begin(), groups[i].items.end());
    whole.bottom = groups[end - 1].bottom;
    groups.erase(groups.begin() + static_cast<std::ptrdiff_t>(first + 1),
                 groups.begin() + static_cast<std::ptrdiff_t>(end));
  }

  bool isCell(const Item& item) const {
    return item.line >= 0 && page_.galleys[galleyOf_.at(static_cast<std::uint32_t>(item.line))].cell;
  }
  bool isCaption(const Group& group) const {
    const auto first = std::ranges::find_if(group.items, [this](std::size_t i) { return items_[i].line >= 0; });
    return first != group.items.end() && vnkGetCaptionLabel(vnkLineText(page_, line(items_[*first]))) > 0;
  }
  // Running text fills its lines.
  bool mayBeRow(const Group& group, const Range& table) const {
    constexpr double kShort = 0.8;  // of the table
    return std::ranges::all_of(group.items, [&](std::size_t i) {
      const Rect& box = items_[i].box;
      return box.left > table.left - kVNKSamePlace && box.right < table.right + kVNKSamePlace &&
             (items_[i].line < 0 || isCell(items_[i]) || box.width() < kShort * (table.right - table.left));
    });
  }

  // From where to where the lines in a group reach.
  Range findRuled(const Group& group) const {
    Range ruled{1e9, -1e9};
    for (const std::size_t i : group.items)
      if (const Rect& box = items_[i].box; items_[i].line < 0 && box.height() < kThin)
        ruled = {std::min(ruled.left, box.left), std::max(ruled.right, box.right)};
    return ruled;
  }

  static bool areAsWide(const Range& one, const Range& other) {
    return one.right > one.left && vnkIsSamePlace(one.left, other.left) && vnkIsSamePlace(one.right, other.right);
  }

  // Whether two cells of one stand below two of the other, at the same edge, or lines as wide part them.
  bool areRows(const Group& above, const Group& below) const {
    if (above.bottom - below.top > kNearRow * size_) return false;
    if (areAsWide(findRuled(above), findRuled(below))) return true;
    std::vector<double> same;  // left edges
    for (const std::size_t i : below.items) {
      const Rect& cell = items_[i].box;
      const auto isAbove = [&](std::size_t other) {
        const Rect& box = items_[other].box;
        return isCell(items_[other]) && (vnkIsSamePlace(box.left, cell.left) || vnkIsSamePlace(box.right, cell.right));
      };
      const bool known = std::ranges::any_of(same, [&](double left) { return std::abs(left - cell.left) < size_; });
      if (isCell(items_[i]) && !known && std::ranges::any_of(above.items, isAbove)) same.push_back(cell.left);
    }
    return same.size() > 1;
  }

  bool isSamePara(const Item& above, const Item& item) const {
    if (above.line < 0 || item.line < 0) return false;
    return paraOf_.at(static_cast<std::uint32_t>(above.line)) == paraOf_.at(static_cast<std::uint32_t>(item.line));
  }
  // As high as some lines, with nothing written on it.
  bool isPicture(const Item& item) const {
    constexpr double kLines = 4;
    return item.box.height() > kLines * size_ && item.box.width() > kLines * size_ &&
           std::ranges::none_of(items_, [&item](const Item& each) {
             return each.line >= 0 && rectHasPoint(item.box, rectCentre(each.box));
           });
  }
  // Headings, captions and pictures are blocks, even where no white space parts them from the text.
  bool beginsAnother(const Item& above, const Item& item) const {
    if (item.line < 0 && above.line >= 0 && above.box.bottom > item.box.top - kTouches) return isPicture(item);
    if (item.line < 0 || paraOf_.at(static_cast<std::uint32_t>(item.line)) != item.line ||
        above.box.bottom < item.box.top - kUp * item.size / 2 || !rectOverlapX(above.box, item.box))
      return false;
    if (vnkGetCaptionLabel(vnkLineText(page_, line(item))) > 0) return true;
    return above.line >= 0 && above.size > 0 && item.size > 0 &&
           (std::abs(above.size - item.size) > 0.08 * item.size || line(above).bold != line(item).bold);
  }

  VNKBlock& addBlock(const std::vector<std::size_t>& items, std::int32_t column) {
    VNKBlock& block = page_.blocks.emplace_back();
    block.column = column;
    block.box = items_[items.front()].box;
    for (const std::size_t i : items) {
      const Item& item = items_[i];
      block.box = rectUnion(block.box, item.box);
      if (item.line >= 0) block.lines.push_back(static_cast<std::uint32_t>(item.line));
      if (item.visual) block.drawn.push_back(item.visual);
      if (const auto pieces = pieces_.find(i); pieces != pieces_.end())
        block.drawn.insert(block.drawn.end(), pieces->second.begin(), pieces->second.end());
      const auto within = within_.find(i);
      if (within != within_.end()) block.lines.insert(block.lines.end(), within->second.begin(), within->second.end());
    }
    if (column >= 0)
      page_.columns[static_cast<std::size_t>(column)].blocks.push_back(
          static_cast<std::uint32_t>(page_.blocks.size() - 1));
    return block;
  }

  void finish(VNKBlock& block) const {
    std::size_t cells = 0;
    for (const std::uint32_t i : block.lines) {
      const std::uint32_t galley = galleyOf_.at(i);
      cells += page_.galleys[galley].cell;
      if (std::find(block.galleys.begin(), block.galleys.end(), galley) == block.galleys.end())
        block.galleys.push_back(galley);
    }
    if (block.kind == VNKBlockKind::Running) return;
    // A column of short paragraphs is none.
    std::size_t beside = 0;
    for (std::size_t i = 1; i < block.lines.size(); ++i)
      beside += std::abs(page_.lines[block.lines[i]].base - page_.lines[block.lines[i - 1]].base) < 0.3 * size_;
    if (cells > 1 && 2 * cells > block.lines.size() && beside > 0) block.kind = VNKBlockKind::Table;
  }

  VNKPage& page_;
  const VNKSurroundings& around_;
  DKMatrix upright_;  ///< from page space
  double size_ = 0;   ///< of most letters
  double own_ = 0;    ///< likewise, on this page: an index has smaller ones
  std::vector<Item> items_;
  std::unordered_map<std::size_t, std::vector<std::uint32_t>> within_;  ///< lines in forms, by item
  std::unordered_map<std::size_t, std::vector<DKVisual*>> pieces_;      ///< drawn ones that belong to an item
  std::unordered_map<std::uint32_t, std::uint32_t> galleyOf_;           ///< by line
  std::unordered_map<std::uint32_t, std::uint32_t> paraOf_;             ///< first line of its paragraph, by line
};

}  // namespace

void vnkPageFindBlocks(VNKPage& page, const VNKSurroundings& around) {
  const double size = BlockFinder(page, around).Run();
  vnkPageFindKinds(page, size);
  vnkPageFindCaptions(page, size);
}
