/*
 * Finds columns by the tree that is made of what is on the page, and not by white alone. From the
 * root down, rows with running text side by side become columns, stacks are followed downwards,
 * and what nothing parts gathers in whole_ until it is flushed. A flush may still cut it, where
 * two running texts stand beside each other. The columns of a row share a number above 0, and 0 is
 * for what stands in no row. At the end, parts in which the frame of an earlier column goes on are
 * added to that column.
 */
#include "corvan2/page/columns/treecolumns.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <optional>
#include <ranges>
#include <tuple>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/textbands.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/sheet/surroundings.h"
#include "corvan2/page/tree/pagetree.h"

namespace {

using Numbers = std::vector<std::size_t>;

constexpr double kNarrowest = 8;      // ems of a line that runs on
constexpr std::size_t kFewLines = 3;  // that a column has, at least
constexpr std::size_t kOfCell = 8;    // and more than a cell has
constexpr double kCrosses = 3;        // points that something reaches into a column which it isn't of

class ColumnParter {
 public:
  ColumnParter(const VNKPage& page, std::span<const VNKBlockItem> items, const VNKSurroundings& around, double size)
      : page_(page), items_(items), around_(around), size_(size) {
    // Each line of text that is looked at must be in a galley: galleyAt() uses at(), which throws
    // for a missing one.
    for (const VNKGalley& galley : page.galleys)
      for (const std::uint32_t i : galley.lines) galleyOf_[i] = &galley;
  }

  std::vector<VNKColumnPart> Run(const Numbers& numbers) {
    std::unordered_set<const DKVisual*> own, others;
    for (const std::size_t i : numbers) {
      own.insert(items_[i].visual);
      if (isText(i) && items_[i].size > 0)  // turned words stand where they like
        for (const std::uint32_t word : line(i).words) own.insert(page_.words[word].text);
    }
    // What is on the page but not in `numbers` is collected by word and by item, since an item
    // names just one visual while its line may have words from several.
    for (const VNKWord& word : page_.words)
      if (!own.contains(word.text)) others.insert(word.text);
    for (const VNKBlockItem& item : items_)
      if (item.visual && !own.contains(item.visual)) others.insert(item.visual);
    const VNKPageTree tree = vnkPageMakeTree(page_.page, others);
    // Has to come before part(), which looks up each number with at().
    for (const std::size_t i : numbers) nodes_[i] = findNode(tree, i);
    // Fewer than 12 lines. areColumns() then asks the surroundings even if no part has running
    // text.
    few_ = std::ranges::count_if(numbers, [this](std::size_t i) { return isText(i); }) < 4 * std::ptrdiff_t{kFewLines};
    part(*tree.root, numbers);
    // What follows the last row is still in whole_, and joinFrames() must see all parts.
    addWhole(0);
    joinFrames();
    return std::move(parts_);
  }

 private:
  bool isText(std::size_t i) const { return items_[i].line >= 0; }
  const VNKLine& line(std::size_t i) const { return page_.lines[static_cast<std::size_t>(items_[i].line)]; }

  // Of a line the smallest node that holds all of it: words of two columns may be read as one.
  const VNKNode* findNode(const VNKPageTree& tree, std::size_t i) const {
    // Climbs from the node of the first word until the last word lies in it too.
    const VNKNode* node = tree.Find(isText(i) ? page_.words[line(i).words.front()].text : items_[i].visual);
    const VNKNode* last = isText(i) ? tree.Find(page_.words[line(i).words.back()].text) : nullptr;
    while (node && last && !isIn(last, node)) node = node->up;
    if (node) return node;
    // Where the tree gives no node, the place decides: the centre of the item is turned into the
    // space of the tree, and followed from the root down to the last node that holds it.
    DKMatrix back;
    calcInverseMatrix(back, tree.turn);
    if (page_.mainTurn < page_.turns.size()) back = dkMatrixConcat(page_.turns[page_.mainTurn], back);
    const Point middle = rectCentre(dkRectTransform(items_[i].box, back));
    node = tree.root.get();
    for (const VNKNode* next = node; next; node = next ? next : node) {
      const auto kid =
          std::ranges::find_if(node->kids, [&](const auto& each) { return rectHasPoint(each->box, middle); });
      next = kid == node->kids.end() ? nullptr : kid->get();
    }
    return node;
  }

  // A node counts as being in itself.
  static bool isIn(const VNKNode* node, const VNKNode* other) {
    while (node && node != other) node = node->up;
    return node;
  }

  // ---- As the tree has them

  void part(const VNKNode& node, const Numbers& numbers) {
    std::vector<Numbers> parts(node.kids.size());
    Numbers own;  // such as the ground of a card
    // Each item climbs from its node to the kid of this one that it hangs under. If it belongs to
    // this node itself, the climb ends at null, which is no kid, and it goes to `own`.
    for (const std::size_t i : numbers) {
      const VNKNode* kid = nodes_.at(i);
      while (kid && kid->up != &node) kid = kid->up;
      const auto place = std::ranges::find(node.kids, kid, &std::unique_ptr<VNKNode>::get);
      (place == node.kids.end() ? own : parts[static_cast<std::size_t>(place - node.kids.begin())]).push_back(i);
    }
    // Leaves, heaps and tables are taken whole. So is a row whose parts are no columns: they stay
    // together, and the flush sorts them by height.
    if (node.kids.empty() || node.kind == VNKNodeKind::Heap || node.table)
      addAll(numbers);
    else if (node.kind == VNKNodeKind::Row)
      areColumns(parts) ? partRow(node, parts, own) : addAll(numbers);
    else
      partStack(node, parts, own);
  }

  void addAll(const Numbers& numbers) { whole_.insert(whole_.end(), numbers.begin(), numbers.end()); }

  // What stands between two running texts is one column: the parts of a figure, for one.
  void partRow(const VNKNode& row, const std::vector<Numbers>& parts, const Numbers& own) {
    // Flushes what came before the row, or it would end up in the first column.
    addWhole(0);
    // Kept here, since rows further down count rows_ on.
    const int number = ++rows_;
    const bool mixed = std::ranges::any_of(parts, [this](const Numbers& each) { return isRunning(each, kFewLines); });
    bool before = false;
    for (std::size_t i = 0; i < parts.size(); ++i) {
      if (takeLineBetween(parts[i])) continue;
      const bool text = !mixed || isRunning(parts[i], kFewLines);
      // Flushes before each running text and after it, so that neighbours without any stay in one
      // column. With text A, picture B, caption C and text D, A is flushed at B, nothing at C, and
      // B with C at D: three columns. If no part has running text, each is a column.
      if (text || before) addWhole(number);
      part(*row.kids[i], parts[i]);
      before = text;
    }
    addWhole(number);
    // After the last flush, so that it gets into none of the columns; it waits for what follows
    // the row.
    addAll(own);
  }

  void partStack(const VNKNode& stack, const std::vector<Numbers>& parts, const Numbers& own) {
    addAll(own);
    // Kids are joined as long as each goes on in the next. With A, B, C and D, and a text that
    // runs on from B to C, A and D are parted by themselves, and B and C are cut into strips
    // together.
    for (std::size_t i = 0, end; i < parts.size(); i = end) {
      for (end = i + 1; end < parts.size() && goesOn(parts[end - 1], parts[end]);) ++end;
      if (end == i + 1)
        part(*stack.kids[i], parts[i]);
      else
        addStrips(std::span(parts).subspan(i, end - i));
    }
  }

  // Whether white runs by chance through columns: the text of a frame goes on right below it.
  bool goesOn(const Numbers& above, const Numbers& below) const {
    constexpr double kNear = 1.5, kSame = 0.05;  // ems
    // One pair of lines is enough. With a size of 10 the other must have more than 9.5 and less
    // than 10.5, and begin less than 15 points below. Lines in cells don't count for this.
    return std::ranges::any_of(above, [&](std::size_t i) {
      return isText(i) && !galleyAt(i)->cell && std::ranges::any_of(below, [&](std::size_t next) {
               const VNKBlockItem &one = items_[i], &other = items_[next];
               return isText(next) && galleyAt(next) == galleyAt(i) &&
                      std::fabs(one.size - other.size) < kSame * one.size &&
                      one.box.bottom - other.box.top < kNear * one.size;
             });
    });
  }

  // White strips part them then.
  void addStrips(std::span<const Numbers> bands) {
    Numbers all;
    for (const Numbers& band : bands) all.insert(all.end(), band.begin(), band.end());
    Numbers sorted = all;
    std::ranges::stable_sort(sorted, {}, [this](std::size_t i) { return items_[i].box.left; });
    std::vector<Numbers> strips;
    // So the first item opens a strip, before back() is asked for. After an item that ends at 250,
    // one at 252 still belongs to its strip, and one at 254 begins a new one.
    double right = -HUGE_VAL;
    for (const std::size_t i : sorted) {
      if (items_[i].box.left > right + kCrosses) strips.emplace_back();
      strips.back().push_back(i);
      right = std::max(right, items_[i].box.right);
    }
    // What can't be parted goes back to whole_. The order from left to right does no harm there,
    // since addWhole() sorts by height.
    if (strips.size() == 1 || !areColumns(strips)) return addAll(all);
    addWhole(0);
    const int number = ++rows_;
    for (const Numbers& strip : strips) {
      if (takeLineBetween(strip)) continue;
      addAll(strip);
      addWhole(number);
    }
  }

  bool isLineBetween(const Numbers& part) const {
    // all_of() would hold for an empty part too, but parts_ must have none: boxOf() needs an item.
    return !part.empty() && std::ranges::all_of(part, [this](std::size_t i) {
      const Rect& box = items_[i].box;
      return !isText(i) && box.width() < kVNKRuleThin && box.height() > 2 * kVNKRuleThin;
    });
  }

  bool takeLineBetween(const Numbers& part) {
    if (!isLineBetween(part)) return false;
    // With row 0 and the mark that it stands between, joinFrames() neither adds to it nor moves
    // it.
    parts_.push_back({part, 0, true});
    return true;
  }

  // Running text beside running text or a picture.
  bool areColumns(const std::vector<Numbers>& parts) const {
    const auto isText = [this](const Numbers& part) { return isRunning(part, kFewLines); };
    const auto isLongText = [this](const Numbers& part) { return isRunning(part, 2 * kFewLines); };
    const auto isOther = [&](const Numbers& part) { return !isText(part) && isPicture(part); };
    const auto texts = std::ranges::count_if(parts, isText);
    // Two running texts are enough. A single one needs to be longer and have a picture beside it,
    // or all parts must begin where the columns around do; on a page with few lines that will do
    // without any running text. Lists of short lines pass only if the surroundings are read in
    // turn.
    return texts > 1 || (std::ranges::any_of(parts, isLongText) && std::ranges::any_of(parts, isOther)) ||
           ((texts == 1 || few_) && areAsAround(parts)) || (around_.inTurn && areInTurn(parts));
  }

  // The last page may have a few lines in each column, which begin where those of the other pages do.
  bool areAsAround(const std::vector<Numbers>& parts) const {
    constexpr double kSame = 1.5;  // points
    constexpr std::ptrdiff_t kEnough = 6;
    double before = HUGE_VAL;  // where the next column begins
    // From right to left, so that it is known where the next column begins: lines of the
    // surroundings count only if they end before that.
    for (const Numbers& part : parts | std::views::reverse) {
      double left = HUGE_VAL;
      for (const std::size_t i : part) {
        if (!isText(i) || galleyAt(i)->cell) return false;
        left = std::min(left, items_[i].box.left);
      }
      const auto isLike = [&](const VNKSurroundings::Extent& line) {
        const double begin = line.left, end = line.right;
        return std::fabs(begin - left) < kSame && end < before && end > left + kNarrowest * size_;
      };
      // An empty part still has its left at infinity, so no line is like it and the answer is no.
      if (std::ranges::count_if(around_.extents, isLike) < kEnough) return false;
      before = left;
    }
    return true;
  }

  bool isRunning(const Numbers& part, std::size_t least) const {
    std::size_t lines = 0, cells = 0;
    // With a size of 10 only lines wider than 80 points count, which leaves out labels and
    // figures. Lines in cells are counted apart, and more than kOfCell are needed whatever `least`
    // is.
    for (const std::size_t i : part)
      if (isText(i) && items_[i].box.width() > kNarrowest * size_) ++(galleyAt(i)->cell ? cells : lines);
    return lines >= least || cells > kOfCell;
  }

  bool isPicture(const Numbers& part) const {
    constexpr double kLeast = 4;  // ems
    return std::ranges::any_of(part, [this](std::size_t i) {
      // The shorter side counts, so long thin rules are no pictures: with a size of 10 it must be
      // more than 40 points.
      return !isText(i) && std::min(items_[i].box.width(), items_[i].box.height()) > kLeast * size_;
    });
  }

  // Amounts stand beside their names.
  bool areInTurn(const std::vector<Numbers>& parts) const {
    return std::ranges::all_of(parts, [this](const Numbers& part) {
      const auto isFigure = [this](std::size_t i) { return isText(i) && vnkIsValue(vnkLineText(page_, line(i))); };
      const auto texts = std::ranges::count_if(part, [this](std::size_t i) { return isText(i); });
      // Of four lines two may be figures. With three the part is a column of amounts, and the row
      // stays whole so that each amount is read with its name.
      return isLineBetween(part) || (texts > 1 && 2 * std::ranges::count_if(part, isFigure) <= texts);
    });
  }

  // ---- Where the file draws all lines from top to bottom

  // The edge between two running texts beside each other.
  std::optional<double> findEdge(const Numbers& numbers) const {
    std::unordered_map<const VNKGalley*, Numbers> texts;
    for (const std::size_t i : numbers)
      if (isText(i) && items_[i].size > 0) texts[galleyAt(i)].push_back(i);
    std::vector<Rect> running;
    for (const auto& [galley, text] : texts) {
      if (isRunning(text, kFewLines)) running.push_back(boxOf(text));
    }
    // The map goes by pointers and has no order to rely on; sorted boxes give the same edge each
    // time.
    std::ranges::sort(running, {}, [](const Rect& each) { return std::tuple(each.right, each.left, -each.top); });
    // Both must share more than three ems of height. If the left one ends at 290 and the right one
    // begins at 310, the edge is at 300.
    for (const Rect& left : running)
      for (const Rect& right : running)
        if (right.left > left.right && std::min(left.top, right.top) - std::max(left.bottom, right.bottom) >
                                           static_cast<double>(kFewLines) * size_)
          return (left.right + right.left) / 2;
    return std::nullopt;
  }

  // What crosses the edge and has nothing beside it stands above or below both columns. A formula that is too wide for
  // its own lies on the text of the other one, or right beside it.
  void addWhole(int row) {
    if (whole_.empty()) return;
    // whole_ must be empty from here on, because `add` below fills it again for a call of this
    // same method. That comes to an end: of the two texts that made the edge, `left` and `right`
    // have one each and `across` has neither, so each call gets fewer items.
    Numbers numbers = std::exchange(whole_, {});
    std::ranges::stable_sort(numbers, std::greater(), [this](std::size_t i) { return items_[i].box.top; });
    const std::optional<double> edge = findEdge(numbers);
    if (!edge) {
      parts_.push_back({std::move(numbers), row});
      return;
    }
    const auto isAcross = [&](std::size_t i) {
      const Rect& box = items_[i].box;
      const double middle = rectCentre(box).y;
      return box.left < *edge - kCrosses && box.right > *edge + kCrosses &&
             std::ranges::none_of(numbers, [&](std::size_t other) {
               const Rect& beside = items_[other].box;
               return isText(other) && beside.top > middle && beside.bottom < middle &&
                      (beside.left > *edge || beside.right < *edge);
             });
    };
    Numbers across, left, right;
    const auto add = [&](Numbers& part, int number) {
      whole_ = std::exchange(part, {});
      addWhole(number);
    };
    const auto addBeside = [&] {
      const int number = ++rows_;
      add(left, number);
      add(right, number);
    };
    // Either `across` or the two sides are being filled, never both: an item across flushes the
    // columns above it, and the next one in a column flushes what stood across. A headline, two
    // columns and a wide note below give four parts: the headline with 0, the columns with a new
    // number, and the note with `row`.
    for (const std::size_t i : numbers) {
      if (isAcross(i)) {
        addBeside();
        across.push_back(i);
        continue;
      }
      add(across, 0);
      (items_[i].box.left < *edge ? left : right).push_back(i);
    }
    addBeside();
    add(across, row);
  }

  // White may run through all columns by chance, or below the end of one of them, and edited texts are drawn in any
  // order. A frame that goes on there tells that its column does. Pictures without words go on below any text.
  void joinFrames() {
    const auto isText = [this](std::size_t i) { return this->isText(i); };
    for (std::size_t i = 1; i < parts_.size(); ++i) {
      const Numbers& part = parts_[i].items;
      const auto first = std::ranges::find_if(part, isText);
      const Rect box = boxOf(part);
      const auto goesOn = [&](const VNKColumnPart& above) {
        const auto last = std::ranges::find_if(above.items | std::views::reverse, isText);
        // Only columns of a row can go on, and only if they have text. Lines between columns stay
        // by themselves.
        if (above.row == 0 || last == above.items.rend() || parts_[i].between) return false;
        // A part without words must lie under the column, and begin no higher than the column
        // ends. Otherwise the last line above and the first line here must be of one galley.
        if (first == part.end() ? !rectOverlapX(boxOf(above.items), box) || boxOf(above.items).bottom < box.top
                                : galleyAt(*last) != galleyAt(*first))
          return false;
        // It must not reach below another column of the same row. Beside columns from 50 to 200
        // and from 220 to 370, a part from 50 to 200 can join the first, and one from 50 to 370
        // joins neither.
        return std::ranges::none_of(parts_, [&](const VNKColumnPart& other) {
          return &other != &above && other.row == above.row && rectOverlapX(boxOf(other.items), box);
        });
      };
      const auto end = parts_.begin() + static_cast<std::ptrdiff_t>(i);
      const auto column = std::find_if(parts_.begin(), end, goesOn);
      if (column == end) continue;
      column->items.insert(column->items.end(), part.begin(), part.end());
      parts_.erase(end);
      // The next part has moved to this place and is still to be looked at. `part` is not to be
      // used after the erase.
      --i;
    }
  }

  Rect boxOf(const Numbers& numbers) const {
    Rect box = items_[numbers.front()].box;
    for (const std::size_t i : numbers) box = rectUnion(box, items_[i].box);
    return box;
  }
  const VNKGalley* galleyAt(std::size_t i) const { return galleyOf_.at(static_cast<std::uint32_t>(items_[i].line)); }

  const VNKPage& page_;
  const std::span<const VNKBlockItem> items_;
  const VNKSurroundings& around_;
  const double size_;                                             ///< of most text
  std::unordered_map<std::uint32_t, const VNKGalley*> galleyOf_;  ///< by line
  std::unordered_map<std::size_t, const VNKNode*> nodes_;         ///< by item
  Numbers whole_;                                                 ///< that nothing has parted so far
  // The last number given to a row. Some may be missing among the parts, as addWhole() also takes
  // one where both sides are empty.
  int rows_ = 0;
  bool few_ = false;  ///< lines are on the page
  std::vector<VNKColumnPart> parts_;
};

}  // namespace

std::vector<VNKColumnPart> vnkPageFindColumnParts(const VNKPage& page, std::span<const VNKBlockItem> items,
                                                  const std::vector<std::size_t>& numbers,
                                                  const VNKSurroundings& around, double size) {
  return ColumnParter(page, items, around, size).Run(numbers);
}
