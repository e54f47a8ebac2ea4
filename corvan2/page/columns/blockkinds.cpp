#include "corvan2/page/columns/blockkinds.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <ranges>
#include <vector>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/labels.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/lines/formulas.h"
#include "corvan2/page/lines/linefacts.h"
#include "dkd/document/dkpage.h"
#include "dkd/font/dkfont.h"
#include "dkd/font/dkknownfonts.h"
#include "dkd/visual/dkcolourlike.h"
#include "dkd/visual/dkpathshape.h"
#include "dkd/visual/dkvisquery.h"
#include "global/ichartype.h"

namespace {

constexpr double kSmall = 0.93, kLarge = 1.06;  // times the size of the text
constexpr double kThin = 3.5;                   // points; lines are no higher
constexpr double kFull = 0.25;                  // of its height, that a ground has text on it
constexpr double kCell = 5;                     // ems; what is drawn larger is no cell's ground
constexpr std::size_t kMostWords = 30;          // of a heading

class KindFinder {
 public:
  KindFinder(VNKPage& page, double size) : page_(page), size_(size), formulas_(page) {}

  void Run() {
    findText();
    findMiddle();
    for (std::size_t i = 0; i < page_.columns.size(); ++i) {
      const VNKColumn& column = page_.columns[i];
      const std::size_t foot = findFoot(i);
      bool notes = false;
      for (std::size_t at = 0; at < column.blocks.size(); ++at) {
        notes |= at >= foot;
        VNKBlock& block = page_.blocks[column.blocks[at]];
        const VNKBlock* below = at + 1 < column.blocks.size() ? &page_.blocks[column.blocks[at + 1]] : nullptr;
        notes = isNote(block, column, notes) || isRuleOfNoNotes(column, at);
        block.kind = kindOf(block, column, below, notes);
      }
    }
  }

 private:
  const VNKLine& line(std::uint32_t i) const { return page_.lines[i]; }

  bool isSmall(const VNKBlock& block) const {
    return !block.lines.empty() && block.kind != VNKBlockKind::Table &&
           std::ranges::all_of(block.lines, [this](std::uint32_t i) { return line(i).size < kSmall * size_; });
  }
  bool isFixed(const VNKBlock& block) const {
    return !block.lines.empty() && std::ranges::all_of(block.lines, [this](std::uint32_t i) { return line(i).fixed; });
  }
  // Where small letters end a column, and the text goes on in the next one. Without any: behind the last block. Program
  // text is often small, too.
  std::size_t findFoot(std::size_t number) const {
    constexpr double kHighest = 0.35;  // of the column
    constexpr double kWhite = 1.4;     // ems from the text's last baseline to theirs; closer stands what belongs to it
    const VNKColumn& column = page_.columns[number];
    std::size_t foot = column.blocks.size();
    const auto isNoteText = [this](const VNKBlock& block) { return isSmall(block) && !isFixed(block); };
    while (foot > 0 && isNoteText(page_.blocks[column.blocks[foot - 1]])) --foot;
    const auto isText = [this](const VNKBlock& block) { return !block.lines.empty() && !isSmall(block); };
    const auto goesOn = [&](const VNKColumn& next) {
      return next.box.left > column.box.right && !next.blocks.empty() && isText(page_.blocks[next.blocks.front()]);
    };
    const auto isApart = [this](const VNKBlock& text, const VNKBlock& note) {
      if (text.lines.empty()) return text.box.bottom - note.box.top > size_;  // a caption is nearer to its picture
      const VNKLine& last = line(text.lines.back());
      return last.base - line(note.lines.front()).base > kWhite * last.size;
    };
    const bool notes = foot > 0 && foot < column.blocks.size() && number + 1 < page_.columns.size() &&
                       goesOn(page_.columns[number + 1]) &&
                       isApart(page_.blocks[column.blocks[foot - 1]], page_.blocks[column.blocks[foot]]) &&
                       page_.blocks[column.blocks[foot]].box.top - column.box.bottom < kHighest * column.box.height();
    return notes ? foot : column.blocks.size();
  }

  void findText() {
    double bold = 0, all = 0;
    for (const VNKBlock& block : page_.blocks) {
      for (const std::uint32_t i : block.lines) {
        all += line(i).right - line(i).left;
        bold += line(i).bold ? line(i).right - line(i).left : 0;
      }
    }
    bold_ = bold > all / 2;
  }

  void findMiddle() {
    if (page_.columns.empty()) return;
    Rect all = page_.columns.front().box;
    for (const VNKColumn& column : page_.columns) all = rectUnion(all, column.box);
    middle_ = (all.top + all.bottom) / 2;
  }

  VNKBlockKind kindOf(const VNKBlock& block, const VNKColumn& column, const VNKBlock* below, bool note) const {
    if (block.kind == VNKBlockKind::Running) return block.kind;
    const bool fixed = isFixed(block);
    const Drawn drawn = look(block);
    if (block.kind == VNKBlockKind::Table && formulas_.Is(block.lines, column, drawn.bar, true))
      return VNKBlockKind::Formula;
    const bool plan = drawn.lines && isNamed(block);
    if (block.kind == VNKBlockKind::Table || (drawn.rows && !plan))
      return drawn.whole || (drawn.high && isNamed(block)) ? VNKBlockKind::Picture : VNKBlockKind::Table;
    if (note) return VNKBlockKind::Note;
    if (block.lines.empty() || drawn.picture || plan) return VNKBlockKind::Picture;
    if (fixed && (block.lines.size() > 1 || drawn.ground)) return VNKBlockKind::Listing;
    if (drawn.ground) return VNKBlockKind::Box;
    if (formulas_.Is(block.lines, column, drawn.bar || (drawn.unread && !isAnswer(block))))
      return VNKBlockKind::Formula;
    return isHeading(block, column, below) ? VNKBlockKind::Heading : VNKBlockKind::Text;
  }

  // "□ No": a sign that nobody can read may be a box to tick, before what it stands for.
  bool isAnswer(const VNKBlock& block) const {
    const istr answer = vnkLineText(page_, line(block.lines.front()));
    const std::size_t first = std::min(answer.find_first_not_of(u" \t"), answer.size());
    return first + 1 < answer.size() && vnkIsAlpha(char32_t{answer[first]}) && !vnkIsLower(char32_t{answer[first]}) &&
           vnkIsLower(char32_t{answer[first + 1]});
  }

  struct Drawn {
    bool picture = false, ground = false, unread = false, bar = false;
    bool whole = false;  ///< an image or a drawing is most of it
    bool high = false;   ///< an image reaches from its head to its foot
    bool rows = false;   ///< lines as wide as all of it part its text
    bool lines = false;  ///< they go around most of it, and little is written there, as in a plan
  };
  Drawn look(const VNKBlock& block) const {
    constexpr double kMostOfIt = 0.7, kFewWords = 0.15, kUpright = 2;  // the last: ems
    constexpr std::size_t kManyDots = 200;                             // some programs draw circles with them
    Drawn drawn;
    DKMatrix toUpright;
    if (!calcInverseMatrix(toUpright, page_.turns[page_.mainTurn])) return drawn;
    double shapes = 0;
    int rules = 0;
    double images = 0;
    Rect outline;
    bool upright = false, across = false;
    std::vector<char> held(block.lines.size());
    for (const DKVisual* visual : block.drawn) {
      Rect box;
      const bool seen = vnkGetSeenBox(page_.page, visual, box) && !isAroundField(box) && !isPaper(visual, box);
      box = dkRectTransform(box, toUpright);
      if (seen) outline = rectAddRect(outline, box);
      if (visual->kind == DKVisualKind::Text)
        drawn.unread |= !dkKnownFontDraws(static_cast<const DKText*>(visual)->font->wish().name);
      if (!seen || visual->kind == DKVisualKind::Text) continue;
      upright |= box.height() > kUpright * size_;
      across |= box.width() > kCell * size_;
      if (box.height() < kThin) {
        drawn.bar |= box.width() > size_ / 2;
        rules += box.width() > 0.95 * block.box.width();
        continue;
      }
      const bool whole = visual->kind != DKVisualKind::Path;
      if (whole) images += rectArea(box);
      drawn.high |= whole && box.height() > kMostOfIt * block.box.height();
      drawn.picture |= whole && box.height() > 2 * size_ && box.width() > 2 * size_;
      if (whole || box.width() < kThin) continue;
      // A ground is as wide as its text, though each line may have a piece of its own; a picture is drawn beside it.
      bool holds = false;
      double text = 0;
      for (std::size_t at = 0; at < block.lines.size() && box.width() > 0.8 * block.box.width(); ++at) {
        const VNKLine& each = line(block.lines[at]);
        if (each.turn != page_.mainTurn || each.left < box.left - 1 || each.right > box.right + 1 ||
            each.base < box.bottom || each.base > box.top)
          continue;
        held[at] = holds = true;
        text += std::min(each.size, 1.5 * size_);  // one large letter is no text
      }
      if (holds && text < kFull * box.height()) {  // a picture with a label or two
        drawn.picture = drawn.whole = true;
        return drawn;
      }
      if (!holds && isCurve(visual, box)) images += rectArea(box);
      if (holds || box.width() >= 0.8 * block.box.width() || isBehindWords(block, box)) continue;
      shapes += rectArea(box);
      if (std::min(box.width(), box.height()) > kCell * size_) images += rectArea(box);
    }
    drawn.ground = 2 * static_cast<std::size_t>(std::count(held.begin(), held.end(), true)) > block.lines.size();
    drawn.whole = images > 0.3 * rectArea(block.box);
    drawn.rows = rules > 1 && block.lines.size() > 2;
    double text = 0;
    for (const std::uint32_t i : block.lines) text += line(i).size * (line(i).right - line(i).left);
    drawn.lines = ((upright && across) || block.drawn.size() > kManyDots) && text < kFewWords * rectArea(outline) &&
                  rectArea(outline) > kMostOfIt * rectArea(block.box);
    drawn.picture |= shapes > 0.2 * rectArea(block.box) && shapes > 16 * size_ * size_;
    return drawn;
  }

  // Marked terms, buttons and program text have grounds as large as they are.
  bool isBehindWords(const VNKBlock& block, const Rect& ground) const {
    constexpr double kHighest = 1.8, kWhite = 2.4;  // ems; the latter: at both ends together
    return std::ranges::any_of(block.lines, [&](std::uint32_t i) {
      const VNKLine& each = line(i);
      if (each.turn != page_.mainTurn || each.base < ground.bottom || each.base > ground.top ||
          ground.height() > kHighest * each.size)
        return false;
      double left = HUGE_VAL, right = -HUGE_VAL;
      for (const std::uint32_t number : each.words) {
        const VNKWord& word = page_.words[number];
        const double middle = (word.left + word.right) / 2;
        if (middle < ground.left || middle > ground.right) continue;
        left = std::min(left, word.left);
        right = std::max(right, word.right);
      }
      return right > left && ground.width() - (right - left) < kWhite * each.size;
    });
  }

  // Office programs lay a white ground under each text box. Nobody sees it where nothing is drawn beneath.
  bool isPaper(const DKVisual* visual, const Rect& box) const {
    const auto* path = visual->kind == DKVisualKind::Path ? static_cast<const DKPathObject*>(visual) : nullptr;
    if (!path || !path->fill || path->stroke || !dkColourIsWhite(path->gstate->fill)) return false;
    if (!drawn_) drawn_ = vnkPageFindDrawn(page_.page);
    const auto own = std::ranges::find(*drawn_, visual, &VNKDrawn::visual);
    return std::none_of(drawn_->begin(), own, [&box](const VNKDrawn& each) { return rectOverlap(each.box, box); });
  }

  // Lines and boxes part cells; what bends or leans over some lines is drawn for itself, like the course of a chart.
  bool isCurve(const DKVisual* visual, const Rect& box) const {
    constexpr double kLeast = 2;  // ems
    return visual->kind == DKVisualKind::Path && std::min(box.width(), box.height()) > kLeast * size_ &&
           pathSegmentStats(static_cast<const DKPathObject*>(visual)->path).curved();
  }

  // By a caption below it.
  bool isNamed(const VNKBlock& drawing) const {
    constexpr double kNear = 4;  // ems
    return std::ranges::any_of(page_.blocks, [&](const VNKBlock& block) {
      const double white = drawing.box.bottom - block.box.top;
      return !block.lines.empty() && white > 0 && white < kNear * size_ && rectOverlapX(block.box, drawing.box) &&
             vnkGetCaptionLabel(vnkLineText(page_, line(block.lines.front()))) > 0;
    });
  }

  // The border of a form field draws nothing.
  bool isAroundField(const Rect& box) const {
    constexpr double kWider = 4;  // points
    return std::ranges::any_of(page_.fields, [&box](const Rect& field) {
      return rectInsideTol(field, box, kWider) && rectInsideTol(box, field, kWider);
    });
  }

  // Titles and authors over the columns of a paper have raised numbers, too.
  bool isAboveColumn(const VNKBlock& block, const VNKColumn& own) const {
    const auto isTextBelow = [&](std::uint32_t i) {
      const VNKBlock& other = page_.blocks[i];
      return other.box.top < block.box.bottom && rectOverlapX(other.box, block.box) && !other.lines.empty() &&
             !isSmall(other);
    };
    return std::ranges::any_of(page_.columns, [&](const VNKColumn& column) {
      return &column != &own && std::ranges::any_of(column.blocks, isTextBelow);
    });
  }

  // A short line at the left, which is no side of a box.
  bool isBelowRule(const VNKBlock& block, const VNKColumn& column, bool numbered) const {
    DKMatrix upright;
    if (!calcInverseMatrix(upright, page_.turns[page_.mainTurn])) return false;
    const VNKLine& first = line(block.lines.front());
    const auto isNear = [&](double left) {
      return std::min(std::abs(left - column.box.left), std::abs(left - first.left)) < 2 * size_;
    };
    bool below = false;
    for (const DKVisual* visual : block.drawn) {
      Rect box;
      if (!vnkGetDrawnBox(page_.page, visual, box)) continue;
      box = dkRectTransform(box, upright);
      if (box.width() < kThin && box.height() > size_) return false;
      below |= box.height() < kThin && box.bottom > first.base && isNear(box.left) &&
               (numbered || box.width() < 0.7 * column.box.width());
    }
    return below;
  }

  // A long note may go on at the foot of the next column.
  bool endsBesideNotes(const VNKBlock& block) const {
    return std::ranges::any_of(page_.blocks, [&](const VNKBlock& other) {
      return other.kind == VNKBlockKind::Note && other.box.right < block.box.left &&
             vnkIsNear(other.box.bottom, block.box.bottom);
    });
  }

  // Word processors draw the line above notes at the foot of a page also where none are left, far below its text.
  bool isRuleOfNoNotes(const VNKColumn& column, std::size_t at) const {
    constexpr double kWhite = 2, kLow = 0.15;  // ems; of the sheet
    if (at == 0 || at + 1 < column.blocks.size()) return false;
    const VNKBlock &rule = page_.blocks[column.blocks[at]], &above = page_.blocks[column.blocks[at - 1]];
    const Rect& sheet = page_.page->cropBox;
    return rule.lines.empty() && rule.box.height() < kThin && above.box.bottom - rule.box.top > kWhite * size_ &&
           rule.box.top < sheet.bottom + kLow * sheet.height();
  }

  // Whether a raised sign in the text above a place has the name of a note.
  bool isNamedAbove(istrview name, double base) const {
    return std::ranges::any_of(page_.lines, [&](const VNKLine& above) {
      return above.base > base && std::ranges::any_of(above.words | std::views::drop(1), [&](std::uint32_t word) {
               return vnkWordText(page_, page_.words[word]) == name && vnkLineHasNote(page_, above, word);
             });
    });
  }

  // Under a short line at the foot, or in small letters behind a raised number; and all that is small below one.
  bool isNote(const VNKBlock& block, const VNKColumn& column, bool behindNote) const {
    constexpr double kMostNotes = 0.75;  // of the column: papers of lawyers have more notes than text
    if (!isSmall(block) || isAboveColumn(block, column)) return false;
    if (behindNote) return true;
    const VNKLine& first = line(block.lines.front());
    const VNKWord& mark = page_.words[first.words.front()];
    const istrview name = vnkWordText(page_, mark);
    // Where notes are numbered their line may be as wide as the text.
    const bool numbered = !name.empty() && name.size() < 4 && std::all_of(name.begin(), name.end(), [](ichar c) {
      return (c >= '0' && c <= '9') || istrview(u"*\u2217\u2020\u2021\u00A7").find(c) != istrview::npos;
    });
    // Below something wide a column may be a short one.
    const double middle = column.blocks.size() > 1 ? (column.box.top + column.box.bottom) / 2 : middle_;
    double highest = numbered ? std::max(middle, middle_) : middle;
    const bool ruled = isBelowRule(block, column, numbered || endsBesideNotes(block));
    if (numbered && ruled) highest = std::max(highest, column.box.bottom + kMostNotes * column.box.height());
    if (block.box.top > highest) return false;
    if (ruled || (numbered && isNamedAbove(name, first.base))) return true;
    // A number or a sign that is raised.
    return mark.length < 4 && mark.size < 0.85 * first.size && mark.base > first.base + 0.1 * first.size;
  }

  bool isHeading(const VNKBlock& block, const VNKColumn& column, const VNKBlock* below) const {
    if (block.lines.empty() || block.lines.size() > 4 || !below) return false;
    std::size_t words = 0, letters = 0;
    bool bold = true, large = true;
    for (const std::uint32_t i : block.lines) {
      bold &= line(i).bold;
      large &= line(i).size > kLarge * size_;
      for (const std::uint32_t word : line(i).words) {
        words += !page_.words[word].blank;
        for (const ichar c : vnkWordText(page_, page_.words[word])) letters += vnkIsAlpha(char32_t{c});
      }
    }
    const VNKLine& last = line(block.lines.back());
    const VNKLine& first = line(block.lines.front());
    const istr text = vnkLineText(page_, first);
    if (first.fixed || first.endsAtEdge || (first.lower && first.size < 1.3 * size_)) return false;
    if (words > kMostWords || letters < 3 || last.right - last.left > 0.95 * column.box.width() ||
        vnkGetCaptionLabel(text) > 0)
      return false;
    if (large) return true;
    const bool sized = line(block.lines.front()).size > kSmall * size_;
    return sized && !last.sentenceEnd && ((bold && !bold_) || vnkGetHeadingNumber(text).depth > 1);
  }

  VNKPage& page_;
  double size_;
  const VNKFormulas formulas_;
  mutable std::optional<std::vector<VNKDrawn>> drawn_;  ///< on all of the page, once somebody has asked
  bool bold_ = false;                                   ///< most of the text is
  double middle_ = 0;                                   ///< between the highest and the lowest column
};

}  // namespace

void vnkPageFindKinds(VNKPage& page, double size) {
  if (page.mainTurn < page.turns.size()) KindFinder(page, size).Run();
}
