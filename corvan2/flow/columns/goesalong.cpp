#include "corvan2/flow/columns/goesalong.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <vector>
#include "corvan2/page/basics/alike.h"

Rect vnkFlowGetTextBox(const DKTLStory& story, std::uint32_t galley) {
  Rect box = story.galleys[galley].box;
  const auto endsThere = [](const DKTLPara& para) { return para.props.align == DKTLAlign::Right; };
  if (!std::ranges::all_of(story.paras, endsThere)) return box;
  double left = box.right;
  for (const DKTLLine& line : story.lines)
    if (line.galley == galley && line.width > 0) left = std::min(left, line.x);
  box.left = std::max(box.left, left);
  return box;
}

VNKGoesAlong::VNKGoesAlong(const DKTLStory& story, const VNKFlowSheet& sheet, const VNKFlowColumn& column,
                           const VNKGrowth& growth)
    : state_(*story.flow),
      column_(column),
      growth_(growth),
      text_(vnkFlowGetTextBox(story, growth.galley)),
      from_(growth.from) {
  const VNKFlowItem* name = findNextName();
  if (name) from_ = std::min(from_, name->box.top - name->down);
  if (sheet.fields) return;  // the labels of a form go with their fields
  findBeside(name != nullptr);
}

bool VNKGoesAlong::Has(const VNKFlowItem& item) const {
  if (isToWriteOn(item) || isInPictureColumn(item)) return false;
  const auto own = beside_.find(&item);
  double place = own == beside_.end() ? -HUGE_VAL : own->second;
  if (own == beside_.end() && !item.text)  // the ground of texts goes with the first one
    for (const auto& [text, height] : beside_)
      if (rectInside(text->box, item.box)) place = std::max(place, height);
  if (place == -HUGE_VAL) place = rectCentre(item.box).y - item.down;
  return place <= from_ || isAtEndOfText(item);
}

// A line to write on before the edited one, as exams have for answers, stands hardly below the letters.
bool VNKGoesAlong::isToWriteOn(const VNKFlowItem& item) const {
  constexpr double kLowest = 0.35;  // ems
  const double below = growth_.edited - rectCentre(item.box).y + item.down;
  return !item.text && item.box.height() < kFlowThin && item.box.right < growth_.left + 1 && below > 0 &&
         below < kLowest * state_.size;
}

// The box that ends a proof is drawn at the right edge, beside the last line of a paragraph, and goes with that.
bool VNKGoesAlong::isAtEndOfText(const VNKFlowItem& item) const {
  constexpr double kSmallest = 2;  // points; the corners of a frame are drawn by themselves, too
  constexpr double kToText = 3;    // ems behind a bullet
  if (item.text || std::max(item.box.width(), item.box.height()) < kSmallest || item.box.height() > state_.size ||
      text_.right - item.box.left > 1.5 * state_.size || item.box.right > text_.right + kFlowThin)
    return false;
  const auto findLast = [&](const std::vector<VNKFlowMark>& lines, double middle) {
    const auto beside = std::ranges::find_if(lines, [&](const VNKFlowMark& line) {
      return line.galley == growth_.galley && middle > line.y - line.size / 3 && middle < line.y + line.size;
    });
    const bool last = beside != lines.end() && (std::next(beside) == lines.end() || std::next(beside)->begins);
    return last ? &*beside : nullptr;
  };
  const double middle = rectCentre(item.box).y;
  const auto isBullet = [&](const VNKFlowItem& other) {  // of the list beside the text
    return other.text && other.box.left > item.box.right && other.box.left < item.box.right + kToText * other.size &&
           other.box.top > middle && other.box.bottom < middle;
  };
  if (std::ranges::any_of(column_.items, isBullet)) return false;
  const VNKFlowMark *first = findLast(state_.first, middle), *now = findLast(growth_.before, middle - item.down);
  return first && growth_.left + first->width < item.box.left && now && std::fabs(now->y - growth_.edited) < 1;
}

// Pictures below each other at the side of a text are a column of their own, but for those that had text beside them. A
// box to tick may stand a little above the baseline of its answer.
bool VNKGoesAlong::isInPictureColumn(const VNKFlowItem& picture) const {
  const auto isPicture = [](const VNKFlowItem& item) {
    return !item.text && std::min(item.box.width(), item.box.height()) > kFlowThin;
  };
  const Rect& text = text_;
  if (!isPicture(picture) || rectOverlapX(picture.box, text)) return false;
  const auto isAbove = [&](const VNKFlowItem& item) {
    return isPicture(item) && rectCentre(item.box).y - item.down > growth_.from && rectOverlapY(item.box, text) &&
           std::fabs(item.box.left - picture.box.left) < 1 && std::fabs(item.box.right - picture.box.right) < 1;
  };
  const auto isBeside = [&picture](double base, double size) {
    const double middle = rectCentre(picture.box).y;
    return (base < picture.box.top && base > picture.box.bottom) || (base < middle && base + size > middle);
  };
  return std::ranges::any_of(column_.items, isAbove) &&
         std::ranges::none_of(state_.first, [&](const VNKFlowMark& line) { return isBeside(line.y, line.size); }) &&
         std::ranges::none_of(column_.items,
                              [&](const VNKFlowItem& item) { return item.text && isBeside(item.base, item.size); });
}

// Whether something stands at the same height below the text: they are cells of one row.
bool VNKGoesAlong::hasPartner(const VNKFlowItem& cell) const {
  return std::ranges::any_of(column_.items, [&](const VNKFlowItem& item) {
    return item.text && std::fabs(item.base - item.down - cell.base + cell.down) < 1 && item.box.left < text_.right &&
           item.box.right > text_.left;
  });
}

// The name in the margin below the edited one. Text beside them keeps its place down to there, and goes on below with
// its names.
const VNKFlowItem* VNKGoesAlong::findNextName() const {
  const auto first = std::ranges::find(state_.first, growth_.galley, &VNKFlowMark::galley);
  if (!state_.cells || first == state_.first.end()) return nullptr;
  const VNKFlowItem* next = nullptr;
  bool named = false;
  const auto isBelow = [this](const VNKFlowItem& item) {  // a wide price behind a row comes up to its label's frame
    const double middle = rectCentre(item.box).x;
    return middle > text_.left && middle < text_.right;
  };
  for (const VNKFlowItem& item : column_.items) {
    named |= item.text && item.box.left > text_.right && std::fabs(item.base - first->y) < state_.leading / 2;
    if (item.name && column_.Moves(item) && isBelow(item) && item.base < first->y - 1 &&
        (!next || item.base > next->base))
      next = &item;
  }
  return named ? next : nullptr;
}

namespace {

// Beside the edited one.
struct Text {
  std::vector<const VNKFlowItem*> items;  ///< its lines
  Rect box;
  bool IsProse(double size) const {
    constexpr double kFull = 0.8, kWide = 14;  // of the text's width; ems
    constexpr std::size_t kFew = 3;
    const auto full = std::ranges::count_if(
        items, [this](const VNKFlowItem* item) { return item->box.width() > kFull * box.width(); });
    return items.size() > kFew && 2 * full > std::ssize(items) && box.width() > kWide * size;
  }
};

std::vector<Text> findTexts(const VNKColumnFlow& state, std::vector<const VNKFlowItem*> lines) {
  std::ranges::stable_sort(lines, std::ranges::greater(), [](const VNKFlowItem* item) { return item->box.top; });
  std::vector<Text> texts;
  for (const VNKFlowItem* item : lines) {
    const auto goesOn = [&](const Text& text) {
      if (text.items.back()->IsInFrameOf(*item)) return true;
      const double white = text.items.back()->box.bottom - item->box.top;
      return rectOverlapX(text.box, item->box) && white < state.WhiteBetweenLines() + kFlowMoreWhite &&
             white > -0.5 * item->size;
    };
    const auto known = std::ranges::find_if(texts, goesOn);
    Text& text = known == texts.end() ? texts.emplace_back(Text{{}, item->box}) : *known;
    text.items.push_back(item);
    text.box = rectUnion(text.box, item->box);
  }
  return texts;
}

// Where the block of lines ends that the edited one belongs to: a frame may have more of them, with white between.
double findEndOfBlock(const std::vector<VNKFlowMark>& first, const VNKGrowth& growth) {
  constexpr double kApart = 2;  // ems between baselines
  const auto edited = std::ranges::find_if(
      growth.before, [&growth](const VNKFlowMark& line) { return std::fabs(line.y - growth.edited) < 1; });
  // Lines that were typed have others below them, which are those of the author.
  const std::ptrdiff_t below = std::max<std::ptrdiff_t>(growth.before.end() - edited - 1, 0);
  auto line = first.begin() + std::max<std::ptrdiff_t>(std::ssize(first) - 1 - below, 0);
  while (std::next(line) != first.end() && line->y - std::next(line)->y < kApart * line->size) ++line;
  return line->y;
}

}  // namespace

std::vector<const VNKFlowItem*> VNKGoesAlong::findTextsBeside() const {
  constexpr double kBeside = 3;  // points
  std::vector<const VNKFlowItem*> found;
  for (const VNKFlowItem& item : column_.items) {
    const bool beside = item.box.right < text_.left - kBeside || item.box.left > text_.right + kBeside;
    if (item.text && beside && column_.Moves(item)) found.push_back(&item);
  }
  return found;
}

// Lines beside a text stand in rows with its own, as answers beside questions do, and move one by one. Else they are a
// text of their own, such as a note in the margin, which moves as a whole: for its lines, where the first one stands.
// Beside an address or a title, which nobody reads on from, it stays, but the dates of a job go with it.
// `named`: the text is a name, and paragraphs beside it go one by one.
void VNKGoesAlong::findBeside(bool named) {
  constexpr double kMostInRows = 0.65;
  const std::vector<VNKFlowMark> lines = vnkFlowGetFirst(state_, growth_.galley);  // now they may be beside anything
  const auto isInRow = [&](const VNKFlowItem* item) {
    const auto isBeside = [item](const VNKFlowMark& line) {  // empty lines stand beside anything
      return line.length > 1 && std::fabs(line.y - item->base) < 1;
    };
    return (state_.cells || item->cell) &&
           (std::ranges::any_of(lines, isBeside) || (state_.cells && hasPartner(*item)));
  };
  std::vector<Text> texts = findTexts(state_, findTextsBeside());
  const double end = lines.empty() ? 0 : findEndOfBlock(lines, growth_);
  for (const Text& text : texts) {
    const auto inRows = static_cast<double>(std::ranges::count_if(text.items, isInRow));
    const VNKFlowItem& first = *text.items.front();
    if (!text.IsProse(state_.size) && inRows >= kMostInRows * static_cast<double>(text.items.size())) {
      const VNKFlowItem* row = &first;
      for (const VNKFlowItem* item : text.items) {  // the second line of a cell stands beside nothing
        if (item->begins || isInRow(item) || hasPartner(*item)) row = item;
        if (row != item) beside_.emplace(item, rectCentre(row->box).y - row->down);
      }
      continue;
    }
    if (named) {
      const VNKFlowItem* begin = &first;
      for (const VNKFlowItem* item : text.items) {
        if (item->begins) begin = item;
        beside_[item] = rectCentre(begin->box).y - begin->down;
      }
      continue;
    }
    const double place = rectCentre(first.box).y;
    const bool stays = !state_.prose && !state_.cells && !lines.empty() && place > end;
    for (const VNKFlowItem* item : text.items) beside_[item] = stays ? HUGE_VAL : place - first.down;
    // What is drawn among its lines goes with them.
    for (const VNKFlowItem& item : column_.items)
      if (!item.text && column_.Moves(item) && rectInside(item.box, text.box)) beside_[&item] = beside_[&first];
  }
}
