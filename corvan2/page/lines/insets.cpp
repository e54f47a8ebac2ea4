// Programs draw a text from its first line to its last one. Where another text stands in a gap that the lines of one
// leave, and its sentence goes on above or below the gap, it runs around that other text.
#include "corvan2/page/lines/insets.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <span>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/tree/pagetree.h"
#include "corvan2/page/tree/texticons.h"
#include "dkd/layout/dkgalleyio.h"
#include "global/ichartype.h"

namespace {

constexpr double kNextRow = 2.2;      // ems to the next row of a text
constexpr double kWidestBlank = 2.5;  // ems within a row
constexpr double kAcross = 2;         // ems of a row that runs over the gap
constexpr double kTouches = 1;        // points

struct Row {
  double left, right, base, size;
  // Width of the word that opened the row; areBroken sets it against the room that was left in the
  // row above.
  double firstWord;
  bool goesOn = false;  ///< its sentence does
};

// As high as its letters.
template <typename Line>
Rect boxOf(const Line& line) {
  constexpr double kUp = 0.75, kDown = 0.2;  // ems
  return {line.base + kUp * line.size, line.left, line.base - kDown * line.size, line.right};
}

// What was drawn from top to bottom.
struct Text {
  std::uint16_t turn = 0;
  std::vector<std::uint32_t> words;
  std::vector<Row> rows;
  Rect box;
};

// Numbers what a text runs around. Run puts the words together into texts, looks within each text
// of enough rows for others that stand in a gap of it, and turns to icons last, since findIcons
// passes over words that mark has numbered. Both count on in count_, so icons begin where the
// texts left off.
class InsetFinder {
 public:
  explicit InsetFinder(VNKPage& page) : page_(page) {}

  void Run() {
    for (VNKWord& word : page_.words) word.inset = 0;  // lines are found once more when the tables are known
    readTexts();
    for (const Text& text : texts_) {
      // runsAround cannot succeed without two rows beside the gap and one across it; this asks for
      // one row more.
      constexpr std::size_t kFewestRows = 4;
      if (text.rows.size() < kFewestRows) continue;
      for (const std::vector<const Text*>& group : findWithin(text))
        if (runsAround(text, group)) mark(group);
    }
    findIcons();
  }

 private:
  // Splits the words in the order they come. Those of a stored layout go to the text of their
  // frame, however far apart they come. The others go on with the latest text or begin a new one,
  // so a text that was left for another is not taken up again.
  void readTexts() {
    // Holds places in texts_, not pointers, because emplace_back may move the texts.
    std::map<const DKTextFrame*, std::size_t> stored;
    for (std::uint32_t i = 0; i < page_.words.size(); ++i) {
      const VNKWord& word = page_.words[i];
      if (word.blank || word.countsLines || word.size <= 0) continue;
      Text* text = texts_.empty() ? nullptr : &texts_.back();
      if (word.text->layout) {
        const auto [place, fresh] = stored.try_emplace(word.text->layout->frame, texts_.size());
        text = fresh ? nullptr : &texts_[place->second];
      } else if (text && (page_.words[text->words.back()].text->layout || !goesOn(*text, word))) {
        text = nullptr;
      }
      if (!text) text = &texts_.emplace_back();
      text->turn = word.turn;
      add(*text, i);
    }
    for (Text& text : texts_) {
      // Bases fall from row to row after this; runsAround needs that to find the gap and the
      // leading.
      const auto above = [](const Row& a, const Row& b) { return a.base > b.base; };
      std::ranges::stable_sort(text.rows, above);
      for (const Row& row : text.rows) text.box = rectAddRect(text.box, boxOf(row));
    }
  }

  static bool isInRow(const Row& row, const VNKWord& word) {
    return vnkIsInRow(word.base, row.base, std::max(row.size, word.size));
  }
  // On its last row or on the next one.
  bool goesOn(const Text& text, const VNKWord& word) const {
    const Row& row = text.rows.back();
    if (word.turn != text.turn) return false;
    // At size 10, behind a row that ends at 200, the word must begin between 190 and 225.
    if (isInRow(row, word)) return word.left > row.right - row.size && word.left < row.right + kWidestBlank * row.size;
    const double down = row.base - word.base;
    return down > 0 && down < kNextRow * row.size && vnkIsSameSize(word.size, row.size) && word.left < row.right &&
           word.right > row.left;
  }
  void add(Text& text, std::uint32_t i) {
    const VNKWord& word = page_.words[i];
    text.words.push_back(i);
    const istrview letters = vnkWordText(page_, word);
    // A letter, number or comma at the end leaves the sentence open; a full stop does not.
    const bool goesOn = !letters.empty() && (vnkIsAlnum(char32_t{letters.back()}) || letters.back() == u',');
    // Edited text may be drawn in another order.
    const auto known =
        std::find_if(text.rows.rbegin(), text.rows.rend(), [&](const Row& row) { return isInRow(row, word); });
    if (known == text.rows.rend()) {
      text.rows.push_back({word.left, word.right, word.base, word.size, word.right - word.left, goesOn});
      return;
    }
    Row& row = *known;
    row.left = std::min(row.left, word.left);
    // The rightmost word decides, so this has to be asked before the next line moves the edge.
    if (word.right > row.right) row.goesOn = goesOn;
    row.right = std::max(row.right, word.right);
  }

  // The texts that stand between the first and the last row of another one, those below each other together.
  std::vector<std::vector<const Text*>> findWithin(const Text& text) const {
    // Another text counts if its top and bottom lie within those of this one, give or take a
    // point, and it shares some of the width. It must have fewer words, so two texts cannot each
    // be an inset of the other.
    std::vector<const Text*> within;
    for (const Text& other : texts_)
      if (&other != &text && other.turn == text.turn && other.box.top < text.box.top + kTouches &&
          other.box.bottom > text.box.bottom - kTouches && other.box.left < text.box.right &&
          other.box.right > text.box.left && other.words.size() < text.words.size())
        within.push_back(&other);
    // From the top, so that the last text of a group is the one to measure the white from.
    std::ranges::stable_sort(within, [](const Text* a, const Text* b) { return a->box.top > b->box.top; });
    std::vector<std::vector<const Text*>> groups;
    for (const Text* each : within) {
      const auto isNear = [each](const std::vector<const Text*>& group) {
        const Text& last = *group.back();
        return last.box.bottom - each->box.top < kNextRow * last.rows.back().size && last.box.left < each->box.right &&
               last.box.right > each->box.left;
      };
      const auto group = std::ranges::find_if(groups, isNear);
      group == groups.end() ? groups.push_back({each}) : group->push_back(each);
    }
    return groups;
  }

  // All rows at the height of the group must keep clear of it on the same side. Then a row next to
  // them has to run across the gap, with the sentence going on at the same leading, and the rows
  // beside must break where the gap makes them.
  static bool runsAround(const Text& text, const std::vector<const Text*>& group) {
    constexpr std::size_t kFewestWords = 3, kFewestBeside = 2;
    constexpr std::size_t kClear = 2;  // rows that also end before it, for there is white above and below it
    Rect box = group.front()->box;
    std::size_t words = 0;
    for (const Text* each : group) box = rectUnion(box, each->box), words += each->words.size();
    if (words < kFewestWords) return false;
    const std::vector<Row>& rows = text.rows;
    const auto isBeside = [&box](const Row& row) {
      return row.right < box.left + kTouches || row.left > box.right - kTouches;
    };
    const auto isAcross = [&box](const Row& row) {
      return std::min(row.right, box.right) - std::max(row.left, box.left) > kAcross * row.size;
    };
    // These values stay if no row stands at that height, and the check below then refuses the
    // group.
    std::size_t first = rows.size(), end = 0;
    for (std::size_t i = 0; i < rows.size(); ++i) {
      const double middle = rows[i].base + 0.3 * rows[i].size;
      if (middle > box.top || middle < box.bottom) continue;
      if (!isBeside(rows[i])) return false;
      first = std::min(first, i);
      end = i + 1;
    }
    if (first >= end || end - first < kFewestBeside) return false;
    const bool before = rows[first].right < box.left + kTouches;
    for (std::size_t i = first; i < end; ++i)
      if ((rows[i].right < box.left + kTouches) != before) return false;
    // The check above makes sure of a second row. This comes before the range grows, to measure
    // rows beside the box itself.
    const double leading = rows[first].base - rows[first + 1].base;
    for (std::size_t i = 0; i < kClear && first > 0 && isBeside(rows[first - 1]); ++i) --first;
    for (std::size_t i = 0; i < kClear && end < rows.size() && isBeside(rows[end]); ++i) ++end;
    // Also reads the row after `above`, so those who call it first check that there is one.
    const auto flows = [&](std::size_t above) {
      return rows[above].goesOn && vnkIsAligned(rows[above].base - rows[above + 1].base, leading, rows[above].size);
    };
    const bool above = first > 0 && isAcross(rows[first - 1]) && flows(first - 1);
    const bool below = end < rows.size() && isAcross(rows[end]) && flows(end - 1);
    return (above || below) && areBroken(std::span(rows).subspan(first, end - first), before);
  }

  // Whether most rows ended there because the next word had no room before the gap, or began where it ends.
  static bool areBroken(std::span<const Row> rows, bool before) {
    constexpr double kBlank = 0.25;  // ems
    // The farthest right end stands for the edge. With an edge of 200 and a size of 10, a row
    // ending at 180 is broken if the next word is 25 wide (180 + 2.5 + 25 = 207.5), but not if it
    // is 15 wide (197.5).
    const double edge = std::ranges::max(rows, {}, &Row::right).right;
    std::size_t broken = 0;
    for (std::size_t i = 0; i + 1 < rows.size(); ++i)
      broken += before ? rows[i].right + kBlank * rows[i].size + rows[i + 1].firstWord > edge
                       : vnkIsSamePlace(rows[i].left, rows[i + 1].left);
    // Two thirds of the pairs: five rows make four pairs, of which three must be broken.
    return 3 * broken >= 2 * (rows.size() - 1);
  }

  // Numbers begin with 1, as 0 stands for no inset. A text found within two others keeps the later
  // number.
  void mark(const std::vector<const Text*>& group) {
    ++count_;
    for (const Text* text : group)
      for (const std::uint32_t i : text->words) page_.words[i].inset = count_;
  }

  // Takes two passes: words on small drawings lead to the icons, then every word whose middle lies
  // on an icon gets its number, also blanks and words that mark had numbered. Boxes are in page
  // space, hence the transforms.
  void findIcons() {
    page_.icons.clear();
    std::vector<Rect> icons = findSmallDrawings();
    std::optional<VNKPageTree> tree;
    for (const VNKWord& word : page_.words) {
      const Point middle = dkPointTransform(vnkWordGetMiddle(word), page_.turns[word.turn]);
      const auto isThere = [&middle](const Rect& box) { return rectHasPoint(box, middle); };
      if (word.blank || word.inset > 0 || std::ranges::none_of(icons, isThere) ||
          std::ranges::any_of(page_.icons, isThere))
        continue;
      if (!tree) tree = vnkPageMakeTree(page_.page);
      const VNKNode* text = tree->Find(word.text);
      const VNKNode* icon = text ? vnkTextFindIcon(*text) : nullptr;
      if (icon) page_.icons.push_back(dkRectTransform(icon->box, tree->turn));
    }
    for (const Rect& icon : page_.icons) {
      ++count_;
      for (VNKWord& word : page_.words)
        if (rectHasPoint(icon, dkPointTransform(vnkWordGetMiddle(word), page_.turns[word.turn]))) word.inset = count_;
    }
  }
  // With the room for a word below each.
  std::vector<Rect> findSmallDrawings() const {
    constexpr double kLeast = 10, kMost = 60, kBelow = 6;  // points
    constexpr std::size_t kMostDrawn = 500;                // maps and charts have more
    std::vector<Rect> boxes;
    const std::vector<VNKDrawn> drawn = vnkPageFindDrawn(page_.page, kLeast, kMostDrawn);
    // The longer side must stay under 60 and the shorter one exceed 10: 40 by 20 counts, 40 by 8
    // does not.
    for (const VNKDrawn& each : drawn)
      if (std::max(each.box.width(), each.box.height()) < kMost &&
          std::min(each.box.width(), each.box.height()) > kLeast)
        boxes.push_back({each.box.top, each.box.left - kBelow, each.box.bottom - kBelow, each.box.right + kBelow});
    // With that many drawings on the page none is taken for an icon.
    return drawn.size() < kMostDrawn ? boxes : std::vector<Rect>();
  }

  VNKPage& page_;
  // Must not change after readTexts, for findWithin hands out pointers into it.
  std::vector<Text> texts_;
  std::uint16_t count_ = 0;
};

}  // namespace

// readTexts leaves blanks out, so they take their number here; going forward, several blanks in a
// row pass it on.
void vnkPageFindInsets(VNKPage& page) {
  InsetFinder(page).Run();
  // White belongs to the word before it.
  for (std::size_t i = 1; i < page.words.size(); ++i)
    if (page.words[i].blank && page.words[i].text == page.words[i - 1].text)
      page.words[i].inset = page.words[i - 1].inset;
}

// Needs lines that already carry their inset numbers. There is one box for each direction and
// number, since directions do not share coordinates.
void vnkPageAddInsets(const VNKPage& page, std::map<std::uint16_t, VNKObstacles>& obstacles) {
  std::map<std::pair<std::uint16_t, std::uint16_t>, Rect> boxes;  // by direction and number
  for (const VNKLine& line : page.lines) {
    if (line.inset == 0) continue;
    Rect& box = boxes[{line.turn, line.inset}];
    box = rectAddRect(box, boxOf(line));
  }
  for (const auto& [inset, box] : boxes) obstacles[inset.first].pictures.push_back({box, nullptr, true, {}});
}
