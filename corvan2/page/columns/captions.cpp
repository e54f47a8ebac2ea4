// A text that says "Figure 3:" is a caption, whatever it looks like. Any other one has to stand alone beside a picture,
// be short, and be smaller or narrower than the text of the page.
//
// All texts around a picture are weighed: below it, above, left and right. Then each caption goes to one picture, so
// that all weights together are as high as can be: the text between two pictures belongs to the nearer one, unless that
// leaves the other without.
#include "corvan2/page/columns/captions.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <unordered_set>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/labels.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "dkd/document/dkpage.h"
#include "dkd/visual/dkvisquery.h"

namespace {

constexpr std::size_t kMostWords = 50;     // of a caption that has no label
constexpr double kOfTable = 4;             // the most that one of a table weighs: few have one without a label
constexpr double kLeast = 0.75;            // of such a caption's weight
constexpr double kSmall = 0.95;            // times the size of the text
constexpr double kFar = 8;                 // ems between a picture and what has its label
constexpr double kNear = 3;                // ems below a low picture
constexpr double kBackground = 0.65;       // of the page; such a picture has no caption
constexpr double kApart = 0.5, kWide = 3;  // ems between what stands side by side, and across it

struct Match {
  std::size_t caption;  ///< into the list of candidates
  double weight;
};

class CaptionFinder {
 public:
  CaptionFinder(VNKPage& page, double size) : page_(page), size_(size) {}

  void Run() {
    findBeside();
    findInBlock();
    for (std::uint32_t i = 0; i < page_.blocks.size(); ++i) {
      VNKBlock& block = page_.blocks[i];
      if (block.kind == VNKBlockKind::Running || block.column < 0 || !block.parts.empty() || block.entity == "Caption")
        continue;
      const bool labelled = !block.lines.empty() && vnkGetCaptionLabel(vnkLineText(page_, first(block))) > 0;
      if (labelled) {
        if (block.kind != VNKBlockKind::Table) block.kind = VNKBlockKind::Text;
        block.entity = "Caption";
      }
      if (labelled || ((block.kind == VNKBlockKind::Text || block.kind == VNKBlockKind::Heading) && isShort(block)))
        candidates_.push_back({i, labelled});
      else if (takesCaption(block))
        pictures_.push_back(i);
    }
    weigh();
    assign();
    for (const VNKColumn& column : page_.columns) findPlaced(column);
  }

 private:
  struct Candidate {
    std::uint32_t block;
    bool labelled;
  };

  const VNKLine& first(const VNKBlock& block) const { return page_.lines[block.lines.front()]; }
  std::size_t wordsOf(const VNKBlock& block) const {
    std::size_t words = 0;
    for (const std::uint32_t i : block.lines) words += page_.lines[i].words.size();
    return words;
  }
  bool isShort(const VNKBlock& block) const { return !block.lines.empty() && wordsOf(block) <= kMostWords; }

  bool takesCaption(const VNKBlock& block) const {
    if (block.kind == VNKBlockKind::Text || block.kind == VNKBlockKind::Heading || block.kind == VNKBlockKind::Note)
      return false;
    const Rect& page = page_.page->cropBox;
    return block.box.height() > size_ && rectArea(block.box) < kBackground * rectArea(page);
  }

  // ---- What stands side by side

  struct Group {
    Rect box;
    std::vector<std::uint32_t> lines;
  };

  // Pictures in a row with a text below each are pairs, though the row moves as one. These texts may be as high as each
  // other or not, so they are in the picture's own block, in the next one or in several.
  void findBeside() {
    for (std::size_t c = 0; c < page_.columns.size(); ++c) {
      std::vector<std::uint32_t> blocks = page_.columns[c].blocks;
      // What stands across the page may have its captions at the head of the columns below.
      for (std::size_t below = c + 1; below < page_.columns.size(); ++below)
        if (page_.columns[below].box.top < page_.columns[c].box.bottom)
          blocks.push_back(page_.columns[below].blocks[0]);
      for (std::size_t at = 0; at < blocks.size(); ++at) {
        if (page_.blocks[blocks[at]].kind != VNKBlockKind::Picture) continue;
        const std::vector<Group> pictures = picturesOf(page_.blocks[blocks[at]]);
        if (pictures.size() < 2) continue;
        for (const int way : {1, -1})
          if (pair(blocks, at, way, pictures)) break;
      }
    }
  }

  // False when nobody sees it.
  bool findBox(const DKVisual* visual, Rect& box) const {
    DKMatrix upright;
    if (!calcInverseMatrix(upright, page_.turns[page_.mainTurn]) || !vnkGetSeenBox(page_.page, visual, box))
      return false;
    box = dkRectTransform(box, upright);
    return true;
  }

  // Into groups from left to right with white space between them.
  std::vector<Group> part(std::vector<Group> each) const {
    std::sort(each.begin(), each.end(), [](const Group& a, const Group& b) { return a.box.left < b.box.left; });
    std::vector<Group> groups;
    for (Group& next : each) {
      if (groups.empty() || next.box.left > groups.back().box.right + kApart * size_) {
        groups.push_back(std::move(next));
      } else {
        groups.back().box = rectUnion(groups.back().box, next.box);
        groups.back().lines.insert(groups.back().lines.end(), next.lines.begin(), next.lines.end());
      }
    }
    return groups;
  }
  std::vector<Group> picturesOf(const VNKBlock& block) const {
    std::vector<Group> drawn;
    for (const DKVisual* visual : block.drawn)
      if (Rect box; findBox(visual, box)) drawn.push_back({box, {}});
    std::vector<Group> groups = part(std::move(drawn));
    std::erase_if(groups, [this](const Group& group) { return group.box.width() < kWide * size_; });
    return groups;
  }

  // The next row of cards, each with a picture of its own, says nothing of those above.
  bool isDrawn(const VNKBlock& block) const {
    return std::ranges::any_of(picturesOf(block),
                               [this](const Group& picture) { return picture.box.height() > kWide * size_; });
  }

  bool pair(const std::vector<std::uint32_t>& blocks, std::size_t at, int way, const std::vector<Group>& pictures) {
    constexpr std::size_t kMostBlocks = 4;
    std::vector<Group> lines;
    std::vector<std::uint32_t> taken;
    for (std::size_t i = at; i < blocks.size() && taken.size() < kMostBlocks; i += static_cast<std::size_t>(way)) {
      const VNKBlock& block = page_.blocks[blocks[i]];
      if (!block.parts.empty() || (i != at && (wordsOf(block) > kMostWords * pictures.size() || isDrawn(block))))
        return false;
      taken.push_back(blocks[i]);
      for (const std::uint32_t number : block.lines) {
        const VNKLine& line = page_.lines[number];
        const Rect box{line.base + line.size, line.left, line.base, line.right};
        const bool inside = std::ranges::any_of(pictures, [&](const Group& each) { return isWithin(each.box, box); });
        if (line.turn == page_.mainTurn && !inside) lines.push_back({box, {number}});
      }
      const std::vector<Group> texts = part(lines);
      if (texts.size() > pictures.size()) return false;
      if (!areBelowEachOther(texts, pictures)) continue;
      for (std::size_t k = 0; k < texts.size(); ++k) {
        const std::uint32_t caption = addPart(taken.back(), texts[k], VNKBlockKind::Text);
        page_.blocks[caption].entity = "Caption";
        const std::uint32_t picture = addPart(blocks[at], pictures[k], VNKBlockKind::Picture);
        page_.blocks[picture].captions = {caption};
      }
      for (const std::uint32_t text : taken) {
        if (text == blocks[at]) continue;
        page_.blocks[text].kind = VNKBlockKind::Text;
        page_.blocks[text].entity = "Caption";
        page_.blocks[blocks[at]].captions.push_back(text);
      }
      return true;
    }
    return false;
  }
  static bool areBelowEachOther(const std::vector<Group>& texts, const std::vector<Group>& pictures) {
    if (texts.size() != pictures.size()) return false;
    for (std::size_t i = 0; i < texts.size(); ++i) {
      const double middle = (texts[i].box.left + texts[i].box.right) / 2;
      if (middle < pictures[i].box.left || middle > pictures[i].box.right) return false;
    }
    return true;
  }

  std::uint32_t addPart(std::uint32_t of, const Group& group, VNKBlockKind kind) {
    const auto number = static_cast<std::uint32_t>(page_.blocks.size());
    VNKBlock part;
    const VNKBlock& whole = page_.blocks[of];
    part.kind = kind;
    part.column = whole.column;
    part.box = group.box;
    part.lines = group.lines;
    for (DKVisual* visual : whole.drawn)
      if (Rect seen; kind == VNKBlockKind::Picture && findBox(visual, seen) && seen.left >= group.box.left - 1 &&
                     seen.right <= group.box.right + 1)
        part.drawn.push_back(visual);
    for (std::uint32_t i = 0; i < page_.galleys.size(); ++i) {
      const std::vector<std::uint32_t>& lines = page_.galleys[i].lines;
      if (std::any_of(part.lines.begin(), part.lines.end(),
                      [&](std::uint32_t line) { return std::find(lines.begin(), lines.end(), line) != lines.end(); }))
        part.galleys.push_back(i);
    }
    page_.blocks.push_back(std::move(part));
    page_.blocks[of].parts.push_back(number);
    return number;
  }

  // Letters of a caption right below a picture may reach up into it.
  static bool isWithin(const Rect& picture, const Rect& line) { return rectHasPoint(picture, rectCentre(line)); }

  // A few short lines beside a picture or right below it are in its block. Narrow ones that are set towards it tell
  // what it shows, and so does what says "Figure 3".
  void findInBlock() {
    const std::size_t count = page_.blocks.size();
    for (std::uint32_t i = 0; i < count; ++i) {
      const VNKBlock& block = page_.blocks[i];
      if (block.kind != VNKBlockKind::Picture || block.column < 0 || !block.parts.empty() || !takesCaption(block))
        continue;
      const std::vector<Group> pictures = picturesOf(block);
      if (pictures.size() != 1) continue;
      std::vector<Group> lines;
      bool written = false;  // as frames are that stand around words, and drawings with labels
      for (const std::uint32_t number : block.lines) {
        const VNKLine& line = page_.lines[number];
        const Rect box{line.base + line.size, line.left, line.base, line.right};
        written |= isWithin(pictures[0].box, box);
        if (line.turn == page_.mainTurn) lines.push_back({box, {number}});
      }
      const std::vector<Group> texts = part(std::move(lines));
      if (written || texts.size() != 1) continue;
      if (!isSetTowards(pictures[0].box, texts[0]) && !isRightBelow(pictures[0], texts[0], block.column)) continue;
      const std::uint32_t caption = addPart(i, texts[0], VNKBlockKind::Text);
      page_.blocks[caption].entity = "Caption";
      const std::uint32_t picture = addPart(i, pictures[0], VNKBlockKind::Picture);
      page_.blocks[picture].captions = {caption};
    }
  }

  bool isRightBelow(const Group& picture, const Group& text, std::int32_t column) const {
    VNKBlock above, below;
    above.box = picture.box;
    below.box = text.box;
    below.lines = text.lines;
    below.column = column;
    const bool tells = first(below).size < kSmall * size_ || vnkGetCaptionLabel(vnkLineText(page_, first(below))) > 0;
    return tells && isShort(below) && text.box.top < picture.box.bottom + size_ && weightBelow(above, below) > kLeast;
  }

  bool isSetTowards(const Rect& picture, const Group& text) const {
    const Rect& box = text.box;
    const bool right = box.left >= picture.right;
    if ((!right && box.right > picture.left) || box.top > picture.top + size_ || box.bottom < picture.bottom - size_)
      return false;
    std::size_t words = 0;
    for (const std::uint32_t line : text.lines) words += page_.lines[line].words.size();
    if (words > kMostWords) return false;
    if (vnkGetCaptionLabel(vnkLineText(page_, page_.lines[text.lines[0]])) > 0) return true;
    const bool even = std::ranges::all_of(text.lines, [&](std::uint32_t i) {
      const VNKLine& line = page_.lines[i];
      return right ? vnkIsNear(line.left, box.left) : vnkIsNear(line.right, box.right);
    });
    const double off = right ? (box.left + box.right) / 2 - picture.right : picture.left - (box.left + box.right) / 2;
    const double near = 1 - off / picture.width();
    return even && near * box.height() / box.width() * sizeFactor(page_.lines[text.lines[0]]) > kLeast;
  }

  // ---- Weights

  void weigh() {
    matches_.resize(pictures_.size());
    for (std::size_t p = 0; p < pictures_.size(); ++p) {
      const VNKBlock& picture = page_.blocks[pictures_[p]];
      for (std::size_t c = 0; c < candidates_.size(); ++c) {
        const VNKBlock& text = page_.blocks[candidates_[c].block];
        const double weight = candidates_[c].labelled ? weightOfLabelled(picture, text) : weightOf(picture, text);
        if (weight > 0) matches_[p].push_back({c, weight});
      }
      std::stable_sort(matches_[p].begin(), matches_[p].end(),
                       [](const Match& a, const Match& b) { return a.weight > b.weight; });
      constexpr std::size_t kMostEach = 3;
      if (matches_[p].size() > kMostEach) matches_[p].resize(kMostEach);
    }
  }

  // Whether no other text lies between two boxes above each other.
  bool isFree(const VNKBlock& above, const VNKBlock& below) const {
    return std::none_of(page_.blocks.begin(), page_.blocks.end(), [&](const VNKBlock& other) {
      if (&other == &above || &other == &below || other.lines.empty() || other.kind == VNKBlockKind::Running)
        return false;
      const double middle = (other.box.top + other.box.bottom) / 2;
      return middle < above.box.bottom && middle > below.box.top &&
             std::min(other.box.right, above.box.right) - std::max(other.box.left, above.box.left) > size_;
    });
  }

  double weightOfLabelled(const VNKBlock& picture, const VNKBlock& text) const {
    const Rect &p = picture.box, &t = text.box;
    const double across = std::min(p.right, t.right) - std::max(p.left, t.left);
    const double tall = std::min(p.top, t.top) - std::max(p.bottom, t.bottom);
    const double least = std::min(p.width(), t.width());
    const double gap = across > 0.3 * least      ? std::max(p.bottom - t.top, t.bottom - p.top)
                       : tall > 0.5 * t.height() ? std::max(t.left - p.right, p.left - t.right)
                                                 : std::numeric_limits<double>::infinity();
    if (gap > kFar * size_) return 0;
    if (across > 0 && (t.top < p.top ? !isFree(picture, text) : !isFree(text, picture))) return 0;
    const bool table = picture.kind == VNKBlockKind::Table;
    const istr label = vnkLineText(page_, first(text)).substr(0, 3);
    const bool says = label == u"Tab" || label == u"TAB" || label == u"Таб";
    return 10 - std::max(gap, 0.0) / size_ + (says == table ? 3 : 0) + (picture.kind == VNKBlockKind::Picture ? 1 : 0);
  }

  double sizeFactor(const VNKLine& line) const {
    return line.size > 2 * size_ ? 0 : 1 / std::max(0.2, line.size - size_);
  }

  // The best of the places around a picture.
  double weightOf(const VNKBlock& picture, const VNKBlock& text) const {
    if (picture.box.height() < 3 * size_) return 0;
    if (picture.kind == VNKBlockKind::Table) {  // these stand above it as well
      VNKBlock turned = text, table = picture;
      turned.box = {-text.box.bottom, text.box.left, -text.box.top, text.box.right};
      table.box = {-picture.box.bottom, picture.box.left, -picture.box.top, picture.box.right};
      const bool small = first(text).size < kSmall * size_;
      const double best = small ? std::max(weightBelow(picture, text), weightBelow(table, turned)) : 0;
      return best > kLeast && (text.box.top < picture.box.top ? isFree(picture, text) : isFree(text, picture))
                 ? std::min(best, kOfTable)
                 : 0;
    }
    if (picture.kind != VNKBlockKind::Picture) return 0;
    const double best = std::max({isFree(picture, text) ? weightBelow(picture, text) : 0, weightBeside(picture, text),
                                  weightAtTop(picture, text)});
    return best > kLeast ? std::min(best, 9.0) : 0;
  }

  // Beside its last line there may be a label in the margin.
  bool tellsWhatFollows(const VNKBlock& text) const {
    const double last = page_.lines[text.lines.back()].base + size_ / 2;
    return std::ranges::any_of(text.lines, [&](std::uint32_t i) {
      return page_.lines[i].base < last && vnkLineText(page_, page_.lines[i]).ends_with(u':');
    });
  }

  double weightBelow(const VNKBlock& picture, const VNKBlock& text) const {
    const Rect &p = picture.box, &t = text.box;
    const double half = std::max(p.height() / 2, kNear * size_), middle = (t.top + t.bottom) / 2,
                 off = p.bottom - middle;
    const double across = std::min(p.right, t.right) - std::max(p.left, t.left);
    const double left = t.left - p.left, right = p.right - t.right, width = p.width();
    const bool centred = std::abs(left - right) < 0.05 * t.width();
    if (across < (centred ? 0.3 : 0.5) * t.width() || middle > p.bottom || off > half) return 0;
    // Running text is as wide as its column and as large as all other text.
    const double column = page_.columns[static_cast<std::size_t>(text.column)].box.width();
    const bool small = first(text).size < kSmall * size_;
    if (!small && t.width() > 0.9 * column && text.lines.size() > 1) return 0;
    if (text.kind == VNKBlockKind::Heading || first(text).label) return 0;
    const bool out = left < -0.05 * width || right < -0.05 * width;
    const bool uneven = left > 0.09 * width && right > 0.09 * width && std::abs(left - right) > 0.05 * std::abs(left);
    if ((!small && (out || uneven)) || tellsWhatFollows(text)) return 0;
    const double near = std::pow(1 - off / half, 2),
                 wide = t.width() > width ? std::pow(width / t.width(), 3) : across / width;
    return 10 * near * wide / static_cast<double>(text.lines.size()) * sizeFactor(first(text));
  }

  double weightBeside(const VNKBlock& picture, const VNKBlock& text) const {
    const Rect &p = picture.box, &t = text.box;
    const double tall = std::min(p.top, t.top) - std::max(p.bottom, t.bottom);
    if (tall < 0.8 * t.height() || (t.left < p.right && t.right > p.left)) return 0;
    const double gap = t.left >= p.right ? t.left - p.right : p.left - t.right;
    if (first(text).size > kSmall * size_ || gap > p.width() / 2) return 0;
    return (1 - gap / p.width()) * std::min(t.height() / t.width(), 1.0) * sizeFactor(first(text));
  }

  double weightAtTop(const VNKBlock& picture, const VNKBlock& text) const {
    const Rect &p = picture.box, &t = text.box;
    const double middle = (t.top + t.bottom) / 2;
    if (text.lines.size() != 1 || t.left < p.left - 5 || t.right > p.right + 5 || middle < p.top ||
        middle > p.top + p.height() / 20 + size_)
      return 0;
    return 2 * std::max(0.0, size_ - first(text).size);
  }

  // ---- Which caption goes where

  void assign() {
    owner_.assign(candidates_.size(), -1);
    best_.assign(pictures_.size(), -1);
    for (std::size_t p = 0; p < pictures_.size(); ++p) serve(p);
    for (std::size_t p = 0; p < pictures_.size(); ++p) {
      if (best_[p] < 0) continue;
      const std::uint32_t text = candidates_[static_cast<std::size_t>(best_[p])].block;
      page_.blocks[pictures_[p]].captions.push_back(text);
      page_.blocks[text].entity = "Caption";
      page_.blocks[text].kind = VNKBlockKind::Text;
      // Program text with a note below it looks like that, and stands where it was written.
      if (!candidates_[static_cast<std::size_t>(best_[p])].labelled && page_.blocks[pictures_[p]].drawn.empty())
        unsure_.insert({text, pictures_[p]});
    }
  }

  // What its caption weighs for a picture; 0 without one.
  double heldWeight(std::size_t picture) const {
    const auto held = std::ranges::find(matches_[picture], best_[picture],
                                        [](const Match& match) { return static_cast<int>(match.caption); });
    return held == matches_[picture].end() ? 0 : held->weight;
  }

  // Finds a caption for one more picture. It may take that of another one, which then looks for the next best or goes
  // without: whatever makes the weights together highest. So they are as high as can be when all pictures had their
  // turn.
  void serve(std::size_t added) {
    constexpr double kMore = 1e-9;
    struct Step {
      double gain = -std::numeric_limits<double>::infinity();  ///< of all until this picture has lost its caption
      std::size_t taker = 0;                                   ///< the picture that took it
    };
    std::vector<Step> steps(pictures_.size());
    steps[added].gain = 0;
    double most = 0;
    std::size_t last = added;
    int caption = -1;  // that the last one takes
    std::vector<std::size_t> waiting{added};
    for (std::size_t i = 0; i < waiting.size(); ++i) {
      const std::size_t picture = waiting[i];
      if (steps[picture].gain > most + kMore) most = steps[picture].gain, last = picture, caption = -1;
      for (const Match& match : matches_[picture]) {
        const double gain = steps[picture].gain + match.weight;
        const int owner = owner_[match.caption];
        if (owner < 0) {
          if (gain > most + kMore) most = gain, last = picture, caption = static_cast<int>(match.caption);
          continue;
        }
        const auto other = static_cast<std::size_t>(owner);
        const double left = gain - heldWeight(other);
        if (other == picture || left <= steps[other].gain + kMore) continue;
        steps[other] = {left, picture};
        waiting.push_back(other);
      }
    }
    for (std::size_t picture = last;; picture = steps[picture].taker) {
      std::swap(best_[picture], caption);
      if (best_[picture] >= 0) owner_[static_cast<std::size_t>(best_[picture])] = static_cast<int>(picture);
      if (picture == added) return;
    }
  }

  // ---- What text passes

  // Lines as wide as their column, or several of them. Labels in the margin make it wider.
  bool isRunningText(const VNKBlock& block, const VNKColumn& column) const {
    if (block.kind == VNKBlockKind::Heading) return true;
    if (block.kind != VNKBlockKind::Text || block.entity == "Caption") return false;
    constexpr double kWide = 0.85, kWideText = 0.75;     // of the column
    constexpr double kSmallest = 0.94, kLargest = 1.15;  // times most letters, which may be those of program text
    std::size_t lines = 0;
    bool wide = false;
    const VNKLine* above = nullptr;
    for (const std::uint32_t i : block.lines) {
      const VNKLine& line = page_.lines[i];
      if (line.size < kSmallest * size_ || line.size > kLargest * size_) continue;
      ++lines;
      wide |= line.right - line.left > (line.tab ? kWide : kWideText) * column.box.width();
      // Ragged lines are full where the next word has no room behind them.
      wide |= above && above->right + line.blank + line.firstWord > column.box.right;
      above = &line;
    }
    return wide || lines > 2;
  }

  // One that began in the column before.
  bool endsSentence(const VNKBlock& block) const {
    if (block.kind != VNKBlockKind::Text || block.entity == "Caption" || block.lines.empty()) return false;
    const VNKLine& first = page_.lines[block.lines.front()];
    return first.lower && page_.lines[block.lines.back()].sentenceEnd && std::abs(first.size - size_) < 0.06 * size_;
  }

  bool beginsWithin(const VNKBlock& block) const {
    return !block.lines.empty() && page_.lines[block.lines.front()].lower;
  }

  // Running text, and below it a caption of nothing that is there: what it names begins the next column. It goes there,
  // too, when it is pushed down. Figures may be made of text, but hardly of whole lines.
  bool endsBeforeTable(const VNKColumn& column) const {
    const std::size_t count = column.blocks.size();
    if (count < 2) return false;
    const VNKBlock& last = page_.blocks[column.blocks[count - 1]];
    if (last.entity != "Caption" || last.kind == VNKBlockKind::Table) return false;
    const VNKBlock& above = page_.blocks[column.blocks[count - 2]];
    const bool whole = std::ranges::any_of(above.lines, [&](std::uint32_t i) {
      return page_.lines[i].right - page_.lines[i].left > 0.95 * column.box.width();
    });
    return whole && above.drawn.empty() && isRunningText(above, column) &&
           std::ranges::none_of(page_.blocks, [number = column.blocks[count - 1]](const VNKBlock& block) {
             return std::ranges::find(block.captions, number) != block.captions.end();
           });
  }

  // A picture that lines run around goes with them, and its caption with it. Labels within it may run around its parts.
  bool isRunAround(const VNKBlock& block) const {
    return std::ranges::any_of(page_.galleys, [&](const VNKGalley& galley) {
      return galley.turn == page_.mainTurn && !rectInside(galley.box, block.box) &&
             std::ranges::any_of(galley.around,
                                 [&block](const Rect& place) { return rectHasPoint(block.box, rectCentre(place)); });
    });
  }

  bool isSmallPrint(const VNKBlock& block) const {
    const auto isSmall = [this](std::uint32_t i) { return page_.lines[i].size < kSmall * size_; };
    return !block.lines.empty() && std::ranges::all_of(block.lines, isSmall);
  }

  // How many blocks stand before the text of a column whose first ones are a picture or a table with its caption: small
  // print right below these, farther from the text, has their source or explains them.
  std::size_t countWithNotes(const VNKColumn& column, std::size_t end) const {
    const auto block = [&](std::size_t i) -> const VNKBlock& { return page_.blocks[column.blocks[i]]; };
    std::size_t next = end;
    while (next < column.blocks.size() && isSmallPrint(block(next)) &&
           block(next - 1).box.bottom - block(next).box.top < kNear * size_)
      ++next;
    if (next == end || next == column.blocks.size()) return next;
    const double above = block(end - 1).box.bottom - block(end).box.top;
    return block(next - 1).box.bottom - block(next).box.top > above ? next : end;
  }

  // Small print at the head of a column belongs to the table that stands right above it, across several columns.
  std::size_t countNotesOfTable(const VNKColumn& column) const {
    if (column.blocks.empty()) return 0;
    const Rect& head = page_.blocks[column.blocks.front()].box;
    const auto isAbove = [&](const VNKBlock& each) {
      const double white = each.box.bottom - head.top;
      return each.placed && each.kind == VNKBlockKind::Table && white > -size_ && white < kNear * size_ &&
             each.box.left < head.left + size_ && each.box.right > column.box.right + size_;
    };
    const auto isNote = [this](std::uint32_t i) { return isSmallPrint(page_.blocks[i]); };
    if (std::ranges::none_of(page_.blocks, isAbove)) return 0;
    return static_cast<std::size_t>(std::ranges::find_if_not(column.blocks, isNote) - column.blocks.begin());
  }

  // At the head and the foot of a column: what stands between its edge and a caption, and what that names behind it.
  void findPlaced(const VNKColumn& column) {
    const std::size_t count = column.blocks.size();
    for (const bool fromTop : {true, false}) {
      const auto numberOf = [&](std::size_t i) { return column.blocks[fromTop ? i : count - 1 - i]; };
      const auto block = [&](std::size_t i) -> VNKBlock& { return page_.blocks[numberOf(i)]; };
      std::size_t end = 0, i = 0;
      if (count > 0 && (fromTop ? endsSentence(block(0)) : endsBeforeTable(column))) continue;
      for (; i < count && !isRunningText(block(i), column); ++i) {
        if (isRunAround(block(i))) {
          while (end > 0 && block(end - 1).entity == "Caption") --end;
          break;
        }
        if (unsure_.contains(numberOf(i))) continue;
        const bool caption = block(i).entity == "Caption" || (!fromTop && block(i).kind == VNKBlockKind::Note);
        const auto isNamed = [this](std::uint32_t part) { return vnkBlockIsNamed(page_, page_.blocks[part]); };
        const bool named = !block(i).captions.empty() || std::ranges::any_of(block(i).parts, isNamed);
        if (caption || named) end = i + 1;
        // Listed programs and boxes that nothing names end the text, perhaps below a picture at the head of the page. A
        // box with one line may be the number of the page.
        const bool inText =
            block(i).kind == VNKBlockKind::Listing || (block(i).kind == VNKBlockKind::Box && block(i).lines.size() > 1);
        if (!fromTop && end == 0 && inText) break;
      }
      // Small print between a picture and a sentence that goes on below it is the picture's, as its source is.
      if (fromTop && end > 0 && i < count && isRunningText(block(i), column) && beginsWithin(block(i))) end = i;
      if (fromTop) end = end == 0 ? countNotesOfTable(column) : countWithNotes(column, end);
      for (i = 0; i < end; ++i) block(i).placed = true;
    }
  }

  VNKPage& page_;
  double size_;
  std::vector<Candidate> candidates_;
  std::vector<std::uint32_t> pictures_;
  std::vector<std::vector<Match>> matches_;   ///< for each picture, the best first
  std::vector<int> owner_;                    ///< for each candidate the picture that has it, -1: none
  std::vector<int> best_;                     ///< for each picture its caption, -1: none
  std::unordered_set<std::uint32_t> unsure_;  ///< blocks: captions by their looks alone, and tables without lines
};

}  // namespace

void vnkPageFindCaptions(VNKPage& page, double size) {
  if (page.mainTurn < page.turns.size()) CaptionFinder(page, size).Run();
}

bool vnkBlockIsNamed(const VNKPage& page, const VNKBlock& block) {
  return std::ranges::any_of(block.captions, [&page](std::uint32_t i) {
    const std::vector<std::uint32_t>& lines = page.blocks[i].lines;
    return !lines.empty() && vnkGetCaptionLabel(vnkLineText(page, page.lines[lines.front()])) > 0;
  });
}
