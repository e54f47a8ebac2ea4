#include "corvan2/flow/net/partedmarks.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <unordered_map>
#include <utility>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/namedmarks.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/unseen.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/visual/dktextchars.h"

namespace {

constexpr double kBeside = 1;  // ems from one entry of a row to the next

// Of the first letter of a word.
Point middleOf(Point begin, double size) {
  constexpr double kMiddle = 0.3;  // of the size
  return {begin.x + kMiddle * size, begin.y + kMiddle * size};
}

double heightOf(const VNKTextPiece& piece) {
  return piece.words.begin.y;
}

istr lettersOf(const DKTLStory& story) {
  istr letters;
  letters.reserve(story.chars.size());
  for (const DKTLChar& each : story.chars)
    if (vnkStoryCounts(each)) letters += each.unit;
  return letters;
}

}  // namespace

VNKMarksBefore::VNKMarksBefore(const DKTLStory& story, std::vector<VNKTextPiece> pieces,
                               const std::vector<VNKDrawn>& drawn)
    : letters_(lettersOf(story)) {
  for (const VNKDrawn& each : drawn) findWords(each, pieces, drawn);
  findValues(pieces);
}

// Programs draw the ground of a cell in strips, one for each line.
static bool isStrip(const VNKDrawn& ground, const std::vector<VNKDrawn>& drawn) {
  return std::ranges::any_of(drawn, [&ground](const VNKDrawn& other) {
    return other.visual->kind == DKVisualKind::Path && other.box.height() > kVNKRuleThin &&
           (vnkIsSamePlace(other.box.top, ground.box.bottom) || vnkIsSamePlace(other.box.bottom, ground.box.top)) &&
           rectOverlapX(other.box, ground.box) &&
           dkColourEqual(other.visual->gstate->fill, ground.visual->gstate->fill);
  });
}

// The first word on a ground that is no higher than a line with white around it, or the one right behind a mark.
void VNKMarksBefore::findWords(const VNKDrawn& mark, const std::vector<VNKTextPiece>& pieces,
                               const std::vector<VNKDrawn>& drawn) {
  constexpr double kGround = 2.4, kLowest = 0.7;  // ems that it is high
  constexpr double kSmall = 1.6, kApart = 3;      // ems that another mark is large, and from there to the word
  constexpr double kSquare = 0.6;                 // of its longer side; what is narrower is the edge of something
  const Rect& box = mark.box;
  const double large = std::max(box.width(), box.height()), narrow = std::min(box.width(), box.height());
  const VNKTextPiece* word = nullptr;
  bool beneath = false;
  const auto end = std::ranges::upper_bound(pieces, box.top, {}, heightOf);
  for (auto piece = std::ranges::lower_bound(pieces, box.bottom - box.height(), {}, heightOf); piece != end; ++piece) {
    const double size = piece->words.size, apart = piece->words.begin.x - box.right;
    const Point letter = middleOf(piece->words.begin, size);
    const bool on = box.height() > kLowest * size && box.height() < kGround * size && rectHasPoint(box, letter);
    const bool behind = large < kSmall * size && narrow > kSquare * large && apart > -kVNKAligned * size &&
                        apart < kApart * size && vnkIsInRow((box.top + box.bottom) / 2, letter.y, size);
    if ((!on && !behind) || (beneath && !on)) continue;
    if (!word || on > beneath || piece->words.begin.x < word->words.begin.x) word = &*piece;
    beneath = on;
  }
  if (word && !(beneath && isStrip(mark, drawn)) && !vnkIsUnseen(mark, drawn))
    pairs_.push_back({beneath ? Bond::Beneath : Bond::Before, mark.visual, box, word->words});
}

// Values stand alone in their row. Those of a column all have a name beside them there; where lines of two columns are
// at one height by chance, some have none.
void VNKMarksBefore::findValues(std::vector<VNKTextPiece>& pieces) {
  struct Value {
    const VNKTextPiece *value, *name;
  };
  std::vector<Value> values;
  // A telephone number below the name and street of an address is no value, whatever stands beside it.
  const auto isOfText = [&pieces](const VNKTextPiece& value) {
    constexpr double kNearest = 0.7, kFarthest = 2;  // ems between lines of one text
    return !value.words.text && std::ranges::any_of(pieces, [&value](const VNKTextPiece& other) {
      const double apart = std::fabs(other.words.begin.y - value.words.begin.y) / value.words.size;
      return !other.words.text && apart > kNearest && apart < kFarthest && other.right > value.words.begin.x &&
             other.words.begin.x < value.right && !vnkTextIsValue(other.text);
    });
  };
  for (auto row = pieces.begin(); row != pieces.end();) {
    auto next = row + 1;
    while (next != pieces.end() && vnkIsSamePlace(next->words.begin.y, row->words.begin.y)) ++next;
    std::sort(row, next,
              [](const VNKTextPiece& a, const VNKTextPiece& b) { return a.words.begin.x < b.words.begin.x; });
    for (auto value = row; value != next; ++value) {
      const double apart = kBeside * value->words.size;
      if ((value != row && value->words.begin.x - (value - 1)->right < apart) ||
          (value + 1 != next && (value + 1)->words.begin.x - value->right < apart) ||
          !vnkTextIsValue(value->text, value == row) || isOfText(*value))
        continue;
      auto name = value;
      while (name != row && vnkTextIsValue(name->text)) --name;
      if (name == row && vnkTextIsValue(name->text)) name = value + 1;
      const bool any = name != next && !vnkTextIsValue(name->text);
      values.push_back({&*value, any ? &*name : nullptr});
    }
    row = next;
  }
  constexpr std::ptrdiff_t kLeast = 3;  // in a column
  const auto takeColumns = [&](const auto& edgeOf) {
    std::ranges::sort(values, {}, edgeOf);
    for (auto column = values.begin(); column != values.end();) {
      const auto end = std::find_if(column, values.end(),
                                    [&](const Value& each) { return edgeOf(each) - edgeOf(*column) > kVNKSamePlace; });
      if (end - column >= kLeast && std::all_of(column, end, [](const Value& each) { return each.name != nullptr; }))
        for (; column != end; ++column) {
          const bool own = !column->value->words.text;
          const VNKTextPiece &mark = own ? *column->name : *column->value,
                             &words = own ? *column->value : *column->name;
          if (mark.words.text) pairs_.push_back({Bond::Row, mark.text, mark.text->bbox, words.words});
        }
      column = end;
    }
  };
  takeColumns([](const Value& each) { return each.value->right; });
  takeColumns([](const Value& each) { return each.value->words.begin.x; });
}

void VNKMarksBefore::FindNamed(const DKTLStory& story, const std::vector<VNKTextPiece>& pieces,
                               const std::vector<VNKDrawn>& drawn) {
  std::vector<VNKLabelPlace> labels;
  std::vector<VNKWords> words;
  for (const VNKTextPiece& piece : pieces) {
    const auto& [text, at, begin, size] = piece.words;
    if (text) continue;
    if (labels.empty() || !vnkIsSamePlace(labels.back().base, begin.y)) {
      labels.push_back({begin.x, piece.right, begin.y, size});
      words.push_back(piece.words);
    }
    if (begin.x < labels.back().left) labels.back().left = begin.x, words.back() = piece.words;
    labels.back().right = std::max(labels.back().right, piece.right);
  }
  const auto isOwn = [](const DKTLLine& line) { return (line.flags & DKTL_LINE_FIRST) != 0; };
  if (labels.size() < 2 || !std::ranges::all_of(story.lines, isOwn)) return;
  std::vector<Rect> boxes;
  boxes.reserve(drawn.size());
  for (const VNKDrawn& each : drawn) boxes.push_back(each.box);
  for (const bool behind : {true, false}) {
    const std::vector<std::size_t> marks = vnkFindNamedMarks(labels, boxes, behind);
    for (std::size_t i = 0; i < marks.size(); ++i)
      if (const VNKDrawn& mark = drawn[marks[i]]; !vnkIsUnseen(mark, drawn))
        pairs_.push_back({Bond::Named, mark.visual, mark.box, words[i]});
  }
}

namespace {

// Where characters of a text stand that has been edited: what was typed or replaced lies between what was there before
// and behind it. Where the same was typed once more, as "1" below "1", nobody can tell which was there: `first` says
// that it was the one above.
class Edited {
 public:
  Edited(const DKTLStory& story, const DKPage* page, const istr& letters, bool first)
      : story_(story), page_(page), letters_(letters), now_(lettersOf(story)) {
    const auto begin = std::mismatch(letters.begin(), letters.end(), now_.begin(), now_.end());
    const auto rest = first ? begin : std::pair(letters.begin(), now_.begin());
    const auto same = std::mismatch(letters.rbegin(), std::reverse_iterator(rest.first), now_.rbegin(),
                                    std::reverse_iterator(rest.second));
    behind_ = same.first.base() - letters.begin(), behindNow_ = same.second.base() - now_.begin();
    before_ = std::min({begin.first - letters.begin(), behind_, behindNow_});
  }

  // Nothing for what isn't seen on the page. `lines`: the highest and the lowest baseline of its paragraph.
  std::optional<Point> Find(std::uint32_t was, std::pair<double, double>& lines) const {
    std::ptrdiff_t letters = was < before_ ? was : was < behind_ ? findBetween(was) : was - behind_ + behindNow_;
    std::uint32_t at = 0;
    for (; at < story_.chars.size(); ++at)
      if (vnkStoryCounts(story_.chars[at]) && letters-- == 0) break;
    if (at >= dkTLStoryEnd(story_)) return {};
    const DKTLLine& line = story_.lines[dkTLLineOf(story_, {at})];
    const DKTLGalley& galley = story_.galleys[line.galley];
    if (line.flags & DKTL_LINE_OVERSET || galley.page != page_) return {};
    const Point begin = dkPointTransform({dkTLLineGetExtent(story_, line, at, at + 1).left, line.y}, galley.turn);
    const std::uint32_t para = dkTLParaOf(story_, at);
    lines = {begin.y, begin.y};
    for (const DKTLLine& each : dkTLGalleyGetLines(story_, line.galley)) {
      if (dkTLParaOf(story_, each.first) != para) continue;
      const double base = dkPointTransform({each.x, each.y}, galley.turn).y;
      lines = {std::max(lines.first, base), std::min(lines.second, base)};
    }
    return begin;
  }

 private:
  // Words may have been replaced in several places at once: between these the text is what it was.
  std::ptrdiff_t findBetween(std::ptrdiff_t was) const {
    constexpr std::size_t kMost = 12, kFewest = 3;  // letters that tell a place; the next word may be another one now
    const std::ptrdiff_t longer = behindNow_ - behind_, last = was + std::max<std::ptrdiff_t>(longer, 0),
                         first = std::max(before_, was + std::min<std::ptrdiff_t>(longer, 0));
    for (std::size_t count = kMost; count >= kFewest; count /= 2) {
      const istrview there = istrview(letters_).substr(static_cast<std::size_t>(was), count);
      const std::size_t found = now_.find(there, static_cast<std::size_t>(first));
      if (found != istr::npos && static_cast<std::ptrdiff_t>(found) <= last) return static_cast<std::ptrdiff_t>(found);
    }
    return before_;
  }

  const DKTLStory& story_;
  const DKPage* page_;
  const istr& letters_;
  const istr now_;
  std::ptrdiff_t before_, behind_, behindNow_;
};

}  // namespace

int VNKMarksBefore::CountParted(const DKPage* page, const DKTLStory& story) const {
  if (pairs_.empty()) return 0;
  const Edited last(story, page, letters_, false);
  std::optional<Edited> first;  // hardly ever needed
  const auto goesAlong = [&story](const DKVisual* mark) {
    return std::ranges::find(story.marks, mark, &DKTLMark::path) != story.marks.end();
  };
  const auto isPartedIn = [&](const Pair& pair, const Edited& edited) {
    std::optional<Point> begin;
    std::pair<double, double> lines;
    if (!pair.words.text) {
      begin = edited.Find(pair.words.at, lines);
    } else if (const std::optional<VNKWords> words =
                   vnkVisualIsThere(pair.words.text) ? vnkTextGetWords(pair.words.text) : std::nullopt) {
      begin = words->begin;
      lines = {begin->y, begin->y};
    }
    if (!begin || !vnkVisualIsThere(pair.mark) || goesAlong(pair.mark)) return false;
    const double size = pair.words.size, inRow = kVNKInRow * size;
    if (pair.bond == Bond::Row) {  // the paragraph may have more lines than the value, which stands beside any of them
      const std::optional<VNKWords> value = vnkTextGetWords(static_cast<const DKText*>(pair.mark));
      return value && (value->begin.y > lines.first + inRow || value->begin.y < lines.second - inRow);
    }
    Rect box;
    if (!vnkGetDrawnBox(page, pair.mark, box)) return false;
    if (pair.bond == Bond::Named) {  // a label of several lines has it beside any of them; grounds of rows grow
      const auto isBeside = [&](double moved) {
        const double base = pair.words.begin.y + moved;
        return base < lines.first + inRow && base > lines.second - inRow;
      };
      return !isBeside(box.top - pair.box.top) && !isBeside(box.bottom - pair.box.bottom);
    }
    if (pair.bond == Bond::Beneath && rectHasPointTol(box, middleOf(*begin, size), kVNKNear)) return false;
    // Where it belongs now; another one like it may have gone there.
    const double left = pair.box.left + begin->x - pair.words.begin.x,
                 bottom = pair.box.bottom + begin->y - pair.words.begin.y;
    return std::ranges::none_of(pairs_, [&](const Pair& other) {
      return other.bond == pair.bond && vnkVisualIsThere(other.mark) && vnkGetDrawnBox(page, other.mark, box) &&
             std::fabs(box.bottom - bottom) < inRow && std::fabs(box.left - left) < kBeside * size;
    });
  };
  return static_cast<int>(std::ranges::count_if(pairs_, [&](const Pair& pair) {
    if (!isPartedIn(pair, last)) return false;
    if (!first) first.emplace(story, page, letters_, true);
    return isPartedIn(pair, *first);
  }));
}
