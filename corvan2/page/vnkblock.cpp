/*
 * Divides a page into columns and blocks by where its lines and drawings lie. Lines and visible
 * drawings become boxes in one list, turned so that the text with the most letters is upright.
 * Galleys of running text beside each other give the ranges of columns; the boxes are then sorted
 * from top to bottom, dealt out to these ranges and cut into blocks where the white is too high.
 * Each step reads members that the earlier ones filled, so their order is fixed. A last pass names
 * the galleys and the kind of each block, and a separate function leads from a block back to the
 * objects of the content tree.
 */
#include "corvan2/page/vnkblock.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <unordered_map>
#include <unordered_set>

#include "corvan2/page/rules.h"
#include "corvan2/page/surroundings.h"
#include "corvan2/page/vnkpage.h"
#include "dkd/document/dkpage.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvisquery.h"

namespace {

// A line of size 10 with its baseline at 100 gets a box from 107 down to 98; coordinates grow
// upwards.
constexpr double kUp = 0.7, kDown = 0.2;  // of their size, that letters take from the baseline
constexpr double kMoreWhite = 1.5;        // points beyond the gap between lines, that part blocks
constexpr double kBackground = 0.6;       // of the page; what is larger lies behind the text
constexpr double kThin = 3.5;             // points; lines are no higher
constexpr double kCrosses = 3;            // points that something reaches into a column which it isn't of
constexpr double kNarrowest = 8;          // ems of a column
// Counts lines, and in findRanges also sizes of shared height: at size 10, galleys must run beside
// each other for more than 30 points.
constexpr std::size_t kFewLines = 3;      // less beside each other are no columns
constexpr std::size_t kMost = 6000;       // a map has more, and no blocks

// A line of text, or something that isn't read.
struct Item {
  Rect box;
  // 0 for drawings and for lines of another turn, so that they have no say in the white that parts
  // blocks.
  double size = 0;
  // An index into the lines of the page; -1 for something drawn, -2 for a line that goes with the
  // form it is in and gets no place of its own.
  std::int64_t line = -1;
  DKVisual* visual = nullptr;
  bool wide = false;  ///< stands across columns
  // The index in ranges_ of the one nearest to its middle; findColumns sets it.
  std::size_t range = 0;
};
struct Range {
  double left, right;
  // What both share must be more than `by`: 100 to 200 and 198 to 300 share 2 points, which is no
  // overlap when `by` is 3.
  bool Overlaps(double from, double to, double by) const { return std::min(right, to) - std::max(left, from) > by; }
};

// For a single run: the members start out empty and are not reset. Page and surroundings are held
// by reference and must outlive it.
class BlockFinder {
 public:
  BlockFinder(VNKPage& page, const VNKSurroundings& around) : page_(page), around_(around) {}

  void Run() {
    page_.blocks.clear();
    page_.columns.clear();
    findMainTurn();
    findItems();
    findRanges();
    findColumns();
    for (VNKBlock& block : page_.blocks) finish(block);
  }

 private:
  const VNKLine& line(const Item& item) const { return page_.lines[static_cast<std::size_t>(item.line)]; }

  // Letters are counted by turn; the extra last place is for text without a turn. On a tie the
  // lower index wins, so a turn comes before none.
  void findMainTurn() {
    std::vector<double> letters(page_.turns.size() + 1);
    for (const VNKGalley& galley : page_.galleys)
      for (const std::uint32_t i : galley.lines)
        for (const std::uint32_t word : page_.lines[i].words) letters[galley.turn] += page_.words[word].length;
    page_.mainTurn = static_cast<std::uint16_t>(std::max_element(letters.begin(), letters.end()) - letters.begin());
    // A matrix without an inverse leaves the default one, as on a page whose main text has no
    // turn.
    if (page_.mainTurn < page_.turns.size() && !calcInverseMatrix(upright_, page_.turns[page_.mainTurn])) upright_ = {};
  }

  // ---- What stands on the page

  void findItems() {
    // Rounding to quarters puts 10 and 10.1 points together under 40, so that small differences
    // don't split the main size.
    std::map<int, double> widths;  // by size in quarters of points
    std::unordered_set<const DKVisual*> read;
    for (std::uint32_t number = 0; number < page_.galleys.size(); ++number) {
      const VNKGalley& galley = page_.galleys[number];
      for (const std::uint32_t i : galley.lines) {
        const VNKLine& each = page_.lines[i];
        // Comes before the test for overset lines: these get no item, but findDrawn must not take
        // their text for unread letters either.
        for (const std::uint32_t word : each.words) read.insert(page_.words[word].text);
        if (vnkLineIsOverset(page_, each)) continue;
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
    // The size with the widest lines in sum wins, the smaller one on a tie: 300 points of width at
    // 9 and 900 at 10 make size_ 10. It stays 0 where all text is running heads or there is none.
    for (const auto& [size, width] : widths)
      if (size_ == 0 || width > widths[static_cast<int>(std::lround(size_ * 4))]) size_ = size / 4.0;
    findDrawn(read);
  }

  // Walks the whole tree once. A form taken as a picture is one item and its contents are skipped;
  // the contents of other forms are visited one by one.
  void findDrawn(const std::unordered_set<const DKVisual*>& read) {
    const double most = kBackground * rectArea(page_.page->cropBox);
    const DKGroup* root = dkPageGetContent(page_.page)->root;
    std::unordered_map<const DKVisual*, std::size_t> inForms;
    for (DKVisual* each = root->first; each;) {
      DKVisual* next = dkVisGetNextInTree(each, root);
      Rect box;
      if (dkVisIsForm(each) && dkVisGetVisibleRect(page_.page, each, box) && rectArea(box) < most && isPicture(each)) {
        // Notes the index that the form is about to get, so this must come before the push_back.
        // `next` ends up at the first node behind the form.
        for (; next && dkVisHasAncestor(next, static_cast<DKGroup*>(each)); next = dkVisGetNextInTree(next, root))
          inForms[next] = items_.size();
        items_.push_back({dkRectTransform(box, upright_), 0, -1, each});
      } else if (isSeen(each, read, box) && rectArea(box) < most) {
        items_.push_back({dkRectTransform(box, upright_), 0, -1, each});
      }
      // Lines count, too. Without items the later steps find nothing to place, so the page ends up
      // with neither blocks nor columns.
      if (items_.size() > kMost) return items_.clear();
      each = next;
    }
    // What is read in a form goes where the form does.
    for (Item& item : items_) {
      if (item.line < 0) continue;
      const auto form = inForms.find(page_.words[line(item).words.front()].text);
      // The line number is saved before -2 replaces it. Only the first word of a line decides
      // whether it is in the form.
      if (form != inForms.end()) within_[form->second].push_back(static_cast<std::uint32_t>(item.line)), item.line = -2;
    }
  }

  // Some programs write text into forms; those that draw something are pictures.
  static bool isPicture(const DKVisual* form) {
    const auto* group = static_cast<const DKGroup*>(form);
    // The walk goes into nested groups, so a path deep inside makes the outer form a picture.
    for (const DKVisual* each = group->first; each; each = dkVisGetNextInTree(each, group))
      if (each->kind == DKVisualKind::Path || each->kind == DKVisualKind::Image || each->kind == DKVisualKind::Shading)
        return true;
    return false;
  }

  // Whether something is drawn there, or letters that nobody can read.
  bool isSeen(DKVisual* visual, const std::unordered_set<const DKVisual*>& read, Rect& box) const {
    if (visual->kind != DKVisualKind::Text) return vnkGetDrawnBox(page_.page, visual, box);
    const auto* text = static_cast<const DKText*>(visual);
    // Both low bits are set in modes 3 and 7, the ones that paint no letters.
    if (read.contains(text) || text->hidden || text->excluded || (text->mode & 3) == 3) return false;
    bool blank = true;
    // One character other than a space is enough to clear `blank`; a text without characters stays
    // blank and isn't seen.
    dkTextForEachChar(text,
                      [&](const DKPlacedChar& c) { blank &= dkTextOfCode(text->font, c.code, c.length) == u" "; });
    box = text->bbox;
    return !blank && dkTextGetInk(text, box);
  }

  // ---- Columns

  // Running text beside running text tells how wide they are.
  void findRanges() {
    struct Body {
      Range range;
      double top, bottom, weight;
    };
    std::vector<Body> bodies;
    for (const VNKGalley& galley : page_.galleys) {
      // Cells of tables stand beside each other as well, but would pass for narrow columns.
      if (galley.running || galley.cell || galley.turn != page_.mainTurn) continue;
      Body body{{1e9, -1e9}, galley.box.top, galley.box.bottom, 0};
      std::size_t count = 0;
      for (const std::uint32_t i : galley.lines) {
        const VNKLine& each = page_.lines[i];
        // Every line widens the range, even a short or a larger one; only lines near the main size
        // and wide enough count below. At size 10 these have 9 to 11 points and are at least 80
        // wide.
        body.range = {std::min(body.range.left, each.left), std::max(body.range.right, each.right)};
        if (std::abs(each.size - size_) > 0.1 * size_ || each.right - each.left < kNarrowest * size_) continue;
        body.weight += each.right - each.left;
        ++count;
      }
      if (count >= kFewLines) bodies.push_back(body);
    }
    std::vector<Body> beside;
    for (const Body& body : bodies) {
      const bool any = std::any_of(bodies.begin(), bodies.end(), [&](const Body& other) {
        return !body.range.Overlaps(other.range.left, other.range.right, 0) &&
               std::min(body.top, other.top) - std::max(body.bottom, other.bottom) > kFewLines * size_;
      });
      if (any) beside.push_back(body);
    }
    // The first bodies set the ranges and later ones can only widen them, so those with the most
    // text go first.
    std::stable_sort(beside.begin(), beside.end(), [](const Body& a, const Body& b) { return a.weight > b.weight; });
    for (const Body& body : beside) {
      Range* same = nullptr;
      int count = 0;
      for (Range& range : ranges_)
        if (range.Overlaps(body.range.left, body.range.right, kCrosses)) same = &range, ++count;
      if (count == 0) ranges_.push_back(body.range);
      // With no match the range was just added and `same` is null; with several the body lies
      // across columns and says nothing of their width.
      if (count != 1) continue;
      // Widening must not run into a neighbour. With ranges 50 to 290 and 310 to 550, a body from
      // 50 to 305 widens the first; one from 50 to 312 still matches only the first, but is
      // dropped as it would reach 2 points into the second.
      const Range both{std::min(same->left, body.range.left), std::max(same->right, body.range.right)};
      const bool free = std::none_of(ranges_.begin(), ranges_.end(), [&](const Range& other) {
        return &other != same && other.Overlaps(both.left, both.right, 0);
      });
      if (free) *same = both;
    }
    std::sort(ranges_.begin(), ranges_.end(), [](const Range& a, const Range& b) { return a.left < b.left; });
    // A single range as wide as can be: no item counts as wide then, and hasColumns refuses at
    // once.
    if (ranges_.size() < 2) ranges_.assign(1, {-1e9, 1e9});
  }

  void findColumns() {
    std::vector<std::size_t> order;
    for (std::size_t i = 0; i < items_.size(); ++i) {
      Item& item = items_[i];
      if (item.line == -2) continue;
      if (item.line >= 0 && line(item).running) {
        // Running lines get their blocks before all others and belong to no column. The kind is
        // set at once, as the reference holds only until the next block is added.
        addBlock({i}, -1).kind = VNKBlockKind::Running;
        continue;
      }
      order.push_back(i);
      std::size_t count = 0;
      double nearest = 1e9;
      for (std::size_t r = 0; r < ranges_.size(); ++r) {
        count += ranges_[r].Overlaps(item.box.left, item.box.right, kCrosses);
        const double middle = (item.box.left + item.box.right) / 2;
        // 0 where the middle lies in the range, else the distance to its nearer side. With ranges
        // 50 to 290 and 310 to 550, an item from 100 to 400 has its middle at 250: it goes to the
        // first, and is wide because it reaches into both.
        const double off = std::max({ranges_[r].left - middle, middle - ranges_[r].right, 0.0});
        if (off < nearest) nearest = off, item.range = r;
      }
      item.wide = count > 1;
    }
    std::stable_sort(order.begin(), order.end(),
                     [&](std::size_t a, std::size_t b) { return items_[a].box.top > items_[b].box.top; });

    // What stands across columns takes what is beside it; the rest lies between such things.
    std::vector<std::pair<double, double>> across;  // top, bottom
    // Wide items that overlap in height merge into one band: 700 to 650 and 660 to 600 become 700
    // to 600. Comparing with the last band is enough because the items come sorted by their tops.
    for (const std::size_t i : order) {
      const Rect& box = items_[i].box;
      if (!items_[i].wide) continue;
      if (!across.empty() && box.top > across.back().second)
        across.back().second = std::min(across.back().second, box.bottom);
      else
        across.emplace_back(box.top, box.bottom);
    }
    // Two bands make five regions: above, first band, between, second band, below.
    std::vector<std::vector<std::size_t>> regions(2 * across.size() + 1);  // odd ones stand across
    for (const std::size_t i : order) {
      const Rect& box = items_[i].box;
      const double middle = (box.top + box.bottom) / 2;
      std::size_t region = 0;
      while (region < across.size() && middle < across[region].second) ++region;
      // With one band from 700 to 600, an item with its middle at 650 goes to region 1, one at 500
      // to region 2. Wide items belong to a band by definition.
      const bool inside = items_[i].wide || (region < across.size() && middle <= across[region].first);
      regions[2 * region + inside].push_back(i);
    }
    std::vector<std::size_t> whole;  // that is in no columns, for now
    for (std::size_t region = 0; region < regions.size(); ++region) {
      if (region % 2 || !hasColumns(regions[region])) {
        whole.insert(whole.end(), regions[region].begin(), regions[region].end());
        continue;
      }
      // What was gathered above goes out first, so that page_.columns keeps the order of reading.
      // It is cleared afterwards because a moved vector has no certain contents.
      addColumns({std::move(whole)});
      whole.clear();
      std::vector<std::vector<std::size_t>> columns(ranges_.size());
      for (const std::size_t i : regions[region]) columns[items_[i].range].push_back(i);
      addColumns(columns);
    }
    addColumns({std::move(whole)});
    // addColumns gave columns beside each other the very same bottom, so an exact comparison finds
    // the neighbours of the last one. That one is changed last, which keeps the value to compare
    // with intact.
    if (!page_.columns.empty()) {
      // Text may go on down to where it ends on other pages.
      for (VNKColumn& column : page_.columns)
        if (column.box.bottom == page_.columns.back().box.bottom)
          column.box.bottom = std::min(column.box.bottom, around_.lowest);
    }
  }

  // A heading above wide text is none, nor is what stands alone.
  bool hasColumns(const std::vector<std::size_t>& region) const {
    if (ranges_.size() < 2) return false;
    std::vector<std::size_t> lines(ranges_.size());
    for (const std::size_t i : region) {
      const Item& item = items_[i];
      const Range& range = ranges_[item.range];
      // In a range 240 points wide a line must be wider than 192 to count; three of them in one
      // range are enough for the whole region.
      lines[item.range] += item.line >= 0 && item.box.width() > 0.8 * (range.right - range.left);
    }
    return *std::max_element(lines.begin(), lines.end()) >= kFewLines;
  }

  // Beside each other, and as high.
  void addColumns(const std::vector<std::vector<std::size_t>>& columns) {
    double bottom = 1e9;
    const std::size_t first = page_.columns.size();
    for (const std::vector<std::size_t>& column : columns) {
      if (column.empty()) continue;
      // Must exist before addBlocks, which takes the last column as its own. Its box starts from a
      // real item, so that the union doesn't take in an empty rectangle.
      page_.columns.emplace_back().box = items_[column.front()].box;
      addBlocks(column);
      for (const std::size_t i : column) {
        Rect& box = page_.columns.back().box;
        box = rectUnion(box, items_[i].box);
        bottom = std::min(bottom, box.bottom);
      }
    }
    // The tops stay as they are; the bottoms all become the lowest one of this call.
    for (std::size_t i = first; i < page_.columns.size(); ++i) page_.columns[i].box.bottom = bottom;
  }

  // ---- Blocks

  double whiteBetweenLines(double size) const { return around_.Leading(size) - (kUp + kDown) * size; }

  // `column` is in order from top to bottom.
  void addBlocks(const std::vector<std::size_t>& column) {
    const auto number = static_cast<std::int32_t>(page_.columns.size() - 1);
    std::vector<std::size_t> block;
    double bottom = 0, size = 0;  // of what is above
    for (const std::size_t i : column) {
      const Item& item = items_[i];
      // Goes by the larger of both sizes, or by the main one between two drawings. At size 10 with
      // a leading of 12 the usual white is 12 - 9 = 3 points, so a block ends where more than 4.5
      // are free.
      const double usual = whiteBetweenLines(std::max({size, item.size, size > 0 || item.size > 0 ? 0 : size_}));
      if (!block.empty() && bottom - item.box.top > usual + kMoreWhite) {
        addBlock(block, number);
        block.clear();
      }
      // Keeps the lowest edge so far, not that of the last item: lines beside a tall picture stay
      // in its block until something lies well below the picture.
      if (block.empty() || item.box.bottom < bottom) bottom = item.box.bottom, size = item.size;
      block.push_back(i);
    }
    if (!block.empty()) addBlock(block, number);
  }

  // `items` must not be empty. A column of -1 leaves the block outside of all columns. Blocks are
  // referred to by index, since adding more may move them in memory.
  VNKBlock& addBlock(const std::vector<std::size_t>& items, std::int32_t column) {
    VNKBlock& block = page_.blocks.emplace_back();
    block.column = column;
    block.box = items_[items.front()].box;
    for (const std::size_t i : items) {
      const Item& item = items_[i];
      block.box = rectUnion(block.box, item.box);
      if (item.line >= 0) block.lines.push_back(static_cast<std::uint32_t>(item.line));
      if (item.visual) block.drawn.push_back(item.visual);
      // Lines within a form follow the form into its block, though their own items were left out
      // of the columns.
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
      // at() would throw for an unknown line, but each line in a block came from an item, and
      // findItems noted its galley before making that.
      const std::uint32_t galley = galleyOf_.at(i);
      cells += page_.galleys[galley].cell;
      if (std::find(block.galleys.begin(), block.galleys.end(), galley) == block.galleys.end())
        block.galleys.push_back(galley);
    }
    // Stands behind the loop so that running blocks get their galleys, too, but keep their kind.
    if (block.kind == VNKBlockKind::Running) return;
    // More than half of the lines must be in cells: 3 of 5 make a table, 2 of 4 don't, nor does a
    // single one.
    if (cells > 1 && 2 * cells > block.lines.size()) {
      block.kind = VNKBlockKind::Table;
      return;
    }
    // Only forms and images higher than two lines' size count, so a small icon or a rule leaves a
    // block with text as it is. A block without lines is a picture whatever is drawn in it.
    const bool picture = std::any_of(block.drawn.begin(), block.drawn.end(), [&](const DKVisual* visual) {
      Rect box;
      return visual->kind != DKVisualKind::Text && (dkVisIsForm(visual) || visual->kind == DKVisualKind::Image) &&
             dkVisGetVisibleRect(page_.page, visual, box) && box.height() > 2 * size_;
    });
    if (picture || block.lines.empty()) block.kind = VNKBlockKind::Picture;
  }

  VNKPage& page_;
  const VNKSurroundings& around_;
  // Leads to the space in which the main text is upright; boxes of drawings pass through it, lines
  // of the main turn are there already.
  DKMatrix upright_;  ///< from page space
  double size_ = 0;   ///< of most letters
  // Their positions are keys of within_ and are kept in other lists, so sorting is done on lists
  // of indices and nothing is erased singly.
  std::vector<Item> items_;
  std::unordered_map<std::size_t, std::vector<std::uint32_t>> within_;  ///< lines in forms, by item
  std::unordered_map<std::uint32_t, std::uint32_t> galleyOf_;           ///< by line
  std::vector<Range> ranges_;                                           ///< of columns, from left to right
};

}  // namespace

void vnkPageFindBlocks(VNKPage& page, const VNKSurroundings& around) {
  BlockFinder(page, around).Run();
}

// Drawings come first, then each text object once, however many words of the block it holds. A
// text with words in two blocks is returned for both.
std::vector<DKVisual*> vnkBlockGetObjects(const VNKPage& page, const VNKBlock& block) {
  std::vector<DKVisual*> objects = block.drawn;
  std::unordered_set<const DKVisual*> known(objects.begin(), objects.end());
  for (const std::uint32_t i : block.lines) {
    for (const std::uint32_t word : page.lines[i].words) {
      DKText* text = page.words[word].text;
      bool inForm = false;
      // Looks at all groups above, since the form may be several levels up. Its texts are left out
      // because the form in the result already contains them; listing both would handle them
      // twice.
      for (const DKGroup* group = text->parent; group; group = group->parent) inForm |= known.contains(group);
      if (!inForm && known.insert(text).second) objects.push_back(text);
    }
  }
  return objects;
}
