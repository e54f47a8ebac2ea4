#include "corvan2/page/paragraphs/taggedlines.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <utility>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/pagetags.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/tree/pagetree.h"
#include "dkd/document/dkpage.h"
#include "dkd/document/dktag.h"
#include "dkd/object/dknames.h"

// How wide a line would be with the first word of the next one.
double VNKTaggedLines::widthWithNext(const VNKLine& above, const VNKLine& next) const {
  double end = next.left;
  for (const std::uint32_t i : next.words) {
    end = page_.words[i].right;
    if (page_.words[i].blankBehind) break;
  }
  return above.right - above.left + (above.hyphen ? 0 : above.blank) + end - next.left;
}

static std::vector<const DKVisual*> getTexts(const VNKPage& page) {
  std::vector<const DKVisual*> texts;
  if (vnkDocIsFromBrowser(page.page->doc))
    for (const VNKWord& word : page.words) texts.push_back(word.text);
  return texts;
}

VNKTaggedLines::VNKTaggedLines(const VNKPage& page) : page_(page), heights_(getTexts(page)) {
  if (!vnkDocIsFromBrowser(page.page->doc)) return;
  for (const auto& [visual, elements] : vnkPageReadTags(page.page)) elements_[visual] = elements.back();
  findBreaks();
  heights_.Settle();
  if (!hasHeights_) compareItems();
}

const DKDict* VNKTaggedLines::elementOf(const VNKLine& line, bool last) const {
  const auto found = elements_.find(page_.words[last ? line.words.back() : line.words.front()].text);
  return found == elements_.end() ? nullptr : found->second;
}

// A browser keeps the lines of program text. Some of those would have had room for more.
void VNKTaggedLines::findBreaks() {
  constexpr double kLeastPitch = 0.9, kMostPitch = 2.5;  // times the size; more leads to another column
  std::map<const DKDict*, std::vector<const VNKLine*>> texts;
  std::vector<const DKDict*> elements;  // in the order of the page
  for (const VNKLine& line : page_.lines)
    for (const bool last : {false, true})
      if (const DKDict* element = elementOf(line, last); element && (!last || element != elementOf(line, false))) {
        if (texts[element].empty()) elements.push_back(element);
        texts[element].push_back(&line);
      }
  for (const DKDict* element : elements) {
    std::vector<const VNKLine*>& lines = texts[element];
    std::ranges::stable_sort(lines, std::greater<>(), &VNKLine::base);
    std::vector<Break> breaks;
    double longest = 0;
    for (std::size_t i = 1; i < lines.size(); ++i) {
      const VNKLine &above = *lines[i - 1], &next = *lines[i];
      longest = std::max({longest, above.right - above.left, next.right - next.left});
      if (elementOf(above, true) != element || elementOf(next, false) != element) continue;
      if (const double pitch = above.base - next.base;
          pitch > kLeastPitch * next.size && pitch < kMostPitch * next.size)
        if (const auto style = styleOf(next)) heights_.Add(*style, pitch / heights_.pixel()), hasHeights_ = true;
      breaks.push_back({std::min(above.left, next.left), (above.left + above.right) / 2, above.right - above.left,
                        widthWithNext(above, next)});
    }
    if (std::ranges::any_of(breaks, [&](const Break& each) { return each.next < longest - kVNKNear; }))
      kept_.insert(element);
    else
      std::ranges::copy(breaks, std::back_inserter(breaks_));
  }
}

// Single lines of items tell how high lines are, too.
void VNKTaggedLines::compareItems() {
  constexpr double kMostPitch = 2.5;  // times the size
  const auto findItem = [&](const VNKLine& line) { return vnkTagFindItem(page_.page->doc, elementOf(line, true)); };
  for (std::size_t i = 1; i < page_.lines.size(); ++i) {
    const VNKLine &above = page_.lines[i - 1], &next = page_.lines[i];
    const DKDict *own = findItem(above), *other = findItem(next);
    const double pitch = above.base - next.base;
    if (!own || !other || own == other || dkDictGetDict(own, DKN.P) != dkDictGetDict(other, DKN.P) || pitch <= 0 ||
        pitch > kMostPitch * next.size)
      continue;
    if (const auto style = styleOf(next)) heights_.Add(*style, pitch / heights_.pixel());
  }
}

// That of most of its letters.
std::optional<VNKLineHeights::Style> VNKTaggedLines::styleOf(const VNKLine& line) const {
  const auto isOfMost = [&](std::uint32_t i) { return page_.words[i].text->font == line.font; };
  const auto word = std::ranges::find_if(line.words, isOfMost);
  return word == line.words.end() ? std::nullopt : heights_.FindStyle(page_.words[*word].text);
}

double VNKTaggedLines::GetLeading(const VNKLine& line, const VNKSurroundings& around) const {
  const auto style = styleOf(line);
  if (!style) return around.Leading(line.size);
  if (!heights_.Knows(*style)) {  // other pages may have such a text with several lines
    if (const std::optional<double> there = around.FindLeading(line.size)) return *there;
    if (!hasHeights_)
      return around.FindLeadingOfBrowser(line.size).value_or(VNKLineHeights::GetUsual(*style) * heights_.pixel());
  }
  return heights_.Find(*style) * heights_.pixel();
}

// Whether neither of them stands in the box around the other, as words in a sentence do.
static bool areInTwoBoxes(const DKDict* own, const DKDict* other) {
  const auto holds = [](const DKDict* box, const DKDict* words) {
    while (words && words != box) words = dkDictGetDict(words, DKN.P);
    return words == box;
  };
  return !holds(vnkTagFindBox(own), other) && !holds(vnkTagFindBox(other), own);
}

std::optional<bool> VNKTaggedLines::GoesOn(const VNKLine& above, const VNKLine& next) const {
  const DKDict *own = elementOf(above, true), *other = elementOf(next, false);
  if (!own || !other || kept_.contains(own) || kept_.contains(other)) return {};
  if (own == other) return true;
  DKDoc* doc = page_.page->doc;
  if (vnkTagFindBlock(doc, own) != vnkTagFindBlock(doc, other) || areInTwoBoxes(own, other) ||
      (above.sentenceEnd && !next.lower && areNeighbours(own, other)))
    return false;
  return {};
}

// Whether two texts have nothing between them, as those before and behind the end of a line that somebody has set.
bool VNKTaggedLines::areNeighbours(const DKDict* own, const DKDict* other) const {
  const DKDict* up = dkDictGetDict(own, DKN.P);
  if (!up || up != dkDictGetDict(other, DKN.P)) return false;
  const std::vector<DKObj> kids = dkTagGetKids(page_.page->doc, up);
  const auto found = std::ranges::find(kids, own, [](const DKObj& kid) { return kid.asDict(); });
  return found != kids.end() && std::next(found) != kids.end() && std::next(found)->asDict() == other;
}

// Lines of justified text have wider blanks, but for the last line of each paragraph. Beside an icon some are wider in
// any text.
bool VNKTaggedLines::isStretched(const VNKLine& line) const {
  constexpr std::size_t kWords = 3;                // fewer don't tell how wide blanks are
  constexpr double kStep = 0.01, kWider = 0.0151;  // ems
  std::map<long, int> blanks;                      // how many lines have which
  for (const VNKLine& other : page_.lines)
    if (other.font == line.font && vnkIsSameSize(other.size, line.size) && other.words.size() >= kWords)
      ++blanks[std::lround(other.blank / (kStep * line.size))];
  const auto usual = std::ranges::max_element(blanks, {}, &std::pair<const long, int>::second);
  std::vector<double> gaps;
  for (std::size_t i = 1; i < line.words.size(); ++i) {
    const VNKWord &word = page_.words[line.words[i - 1]], &next = page_.words[line.words[i]];
    if (word.blankBehind && next.left > word.right) gaps.push_back(next.left - word.right);
  }
  const auto middle = gaps.begin() + (std::ssize(gaps) - 1) / 2;
  if (!gaps.empty()) std::ranges::nth_element(gaps, middle);
  const double blank = gaps.empty() ? line.blank : std::min(line.blank, *middle);
  return usual != blanks.end() && blank > (static_cast<double>(usual->first) * kStep + kWider) * line.size;
}

DKTLAlign VNKTaggedLines::GetAlign(std::span<const std::uint32_t> lines) const {
  const auto areSame = [&](const auto& placeOf) {
    return std::ranges::all_of(lines, [&](std::uint32_t i) {
      return vnkIsSamePlace(placeOf(page_.lines[i]), placeOf(page_.lines[lines.front()]));
    });
  };
  if (!areSame([](const VNKLine& line) { return line.left; })) {
    if (areSame([](const VNKLine& line) { return (line.left + line.right) / 2; })) return DKTLAlign::Centre;
    if (areSame([](const VNKLine& line) { return line.right; })) return DKTLAlign::Right;
  }
  // Words that fill a line by themselves don't stretch it.
  const std::span<const std::uint32_t> full = lines.first(lines.size() - 1);
  const bool even = std::ranges::all_of(
      full, [&](std::uint32_t i) { return vnkIsSamePlace(page_.lines[i].right, page_.lines[lines.front()].right); });
  const bool stretched = std::ranges::any_of(full, [&](std::uint32_t i) { return isStretched(page_.lines[i]); });
  return even && stretched ? DKTLAlign::Justify : DKTLAlign::Left;
}

bool VNKTaggedLines::IsInTable(const VNKLine& line) const {
  const DKDict* element = elementOf(line, false);
  return !element || dkTagFindAncestor(page_.page->doc, element, dkNameCreate("Table"));
}

bool VNKTaggedLines::IsItem(const VNKLine& line) const {
  const DKDict* element = elementOf(line, false);
  return !element || dkTagFindAncestor(page_.page->doc, element, dkNameCreate("LI"));
}

bool VNKTaggedLines::Room::Has(double width) const {
  return width > least - kVNKSamePlace && width < most;
}

// What is drawn around a text, the smallest box first, and at last what its page shows of the browser's.
std::vector<Rect> VNKTaggedLines::findBoxes(const Rect& box, std::uint16_t turn) const {
  const VNKObstacles& obstacles = vnkPageGetObstacles(page_, turn);
  std::vector<Rect> boxes;
  for (const Rect& each : obstacles.pictures)
    if (rectInsideTol(box, each, kVNKNear)) boxes.push_back(each);
  for (const Rect& each : obstacles.frames)
    if (rectInsideTol(box, each, kVNKNear)) boxes.push_back(each);
  std::ranges::sort(boxes, {}, rectArea);
  // Its window is as far from both sides of the paper, but is rounded to whole dots.
  DKMatrix upright;
  if (calcInverseMatrix(upright, page_.turns[turn])) boxes.push_back(dkRectTransform(page_.page->cropBox, upright));
  return boxes;
}

// Of text that begins below itself the edge is looked for, and of centred text the width. Each place that may be it
// counts for as much as other text says.
double VNKTaggedLines::FindEdge(std::span<const std::uint32_t> lines, const VNKLinesAround& around, bool centred,
                                double edge, double most) const {
  constexpr double kOver = 12;                  // points that text may come nearer to what stands beside it
  constexpr double kFar = 0.02;                 // votes of each line on other pages
  constexpr double kDrawn = -0.5, kEnd = -0.9;  // votes for the ends of boxes and lines that begin where it does
  constexpr double kLess = 0.01;                // of a vote for each place farther away
  constexpr int kSeveral = 3;                   // lines that part texts are as wide as these
  Rect box{-HUGE_VAL, HUGE_VAL, HUGE_VAL, -HUGE_VAL};
  Room own;
  for (const std::uint32_t i : lines) {
    const VNKLine& line = page_.lines[i];
    box = {std::max(box.top, line.top), std::min(box.left, line.left), std::min(box.bottom, line.bottom),
           std::max(box.right, line.right)};
    if (!line.fixed) own.least = std::max(own.least, centred ? line.right - line.left : line.right);
  }
  const double middle = (box.left + box.right) / 2;
  for (std::size_t i = 1; i < lines.size(); ++i) {
    const VNKLine &above = page_.lines[lines[i - 1]], &next = page_.lines[lines[i]];
    const double needed = widthWithNext(above, next) + (centred ? 0 : above.left);
    if (GoesOn(above, next) == true && needed > own.least) own.most = std::min(own.most, needed);
  }
  std::vector<std::pair<Room, double>> others;  // with their votes
  for (const Break& each : breaks_) {
    const auto beginsThere = [&](std::uint32_t i) { return vnkIsSamePlace(page_.lines[i].left, each.left); };
    const double from = centred ? 0 : each.left;
    if ((centred ? vnkIsSamePlace(each.middle, middle) : std::ranges::any_of(lines, beginsThere)))
      others.push_back({{from + each.width, from + each.next}, 1});
  }
  if (!centred)
    for (const VNKLinesAround::Extent& each : around.BeginningAt(box.left))
      if (each.next > each.right && !each.fixed)
        others.push_back({{static_cast<double>(each.right), static_cast<double>(each.next)}, kFar});
  double found = 0, best = -HUGE_VAL;
  const auto add = [&](double place, double votes) {
    if (!own.Has(place) || place > most + kOver) return;
    for (const auto& [room, vote] : others) votes += room.Has(place) ? vote : -vote;
    if (votes > best) best = votes, found = place;
  };
  // Boxes have as much white at the right as at the left, but lists are set in only there.
  const std::uint16_t turn = page_.lines[lines.front()].turn;
  const VNKLine& head = page_.lines[lines.front()];
  const bool isItem = elementOf(head, false) && IsItem(head);
  const std::vector<Rect> shapes = findBoxes(box, turn);
  double vote = 0;
  for (const Rect& shape : shapes) {
    std::vector<double> lefts;
    if (!centred) lefts.push_back(box.left);
    for (const VNKLine& line : page_.lines)
      if (line.turn == turn && line.base < shape.top && line.base > shape.bottom && line.left > shape.left &&
          line.left < box.left - kVNKSamePlace && (isItem || !elementOf(line, false) || !IsItem(line)) &&
          !(centred && vnkIsSamePlace((line.left + line.right) / 2, middle)))  // that is as centred, and tells no edge
        lefts.push_back(line.left);
    if (&shape == &shapes.back() && around.first() > shape.left && around.first() < box.left)
      lefts.push_back(around.first());
    std::ranges::sort(lefts, std::greater<>());
    if (isItem) std::ranges::reverse(lefts);
    for (std::size_t i = 0; i < lefts.size(); ++i) {
      if (i > 0 && vnkIsSamePlace(lefts[i], lefts[i - 1])) continue;
      add(centred ? 2 * (middle - lefts[i]) : shape.right - (lefts[i] - shape.left), vote);
      vote -= kLess;
    }
  }
  const VNKObstacles& obstacles = vnkPageGetObstacles(page_, turn);
  std::map<long, int> drawn;  // how many end at each place, or are so wide
  const auto addDrawn = [&](const Rect& shape) {
    const auto goesOn = [&shape](const Rect& next) {  // as the borders of cells do
      return vnkIsNear(next.left, shape.right) && vnkIsNear(next.bottom, shape.bottom);
    };
    // Under a link such a line is as long as its words.
    const auto isUnder = [&shape](const VNKLine& line) {
      return shape.top < line.base && shape.bottom > line.bottom && vnkIsNear(shape.right, line.right);
    };
    if (rectInsideTol(box, shape, kVNKNear)) return;
    if ((centred ? vnkIsNear((shape.left + shape.right) / 2, middle) : vnkIsNear(shape.left, box.left)) &&
        std::ranges::none_of(obstacles.rules, goesOn) && std::ranges::none_of(page_.lines, isUnder))
      ++drawn[std::lround(centred ? shape.width() : shape.right)];
  };
  if (!centred) std::ranges::for_each(obstacles.pictures, addDrawn);  // names below a portrait are often wider
  std::ranges::for_each(obstacles.rules, addDrawn);
  for (const auto& [place, count] : drawn) add(static_cast<double>(place), count < kSeveral ? kDrawn : kLess);
  for (const auto& [room, votes] : others) add(room.least, kEnd);
  if (best == -HUGE_VAL) return std::clamp(edge, own.least, std::max(own.least, own.most - kVNKSamePlace));
  // The end of a line is only the least that its box may have.
  if (std::ranges::none_of(others, [found](const auto& other) { return other.first.least == found; })) return found;
  for (const auto& [room, votes] : others)
    if (room.Has(found)) own = {std::max(own.least, room.least), std::min(own.most, room.most)};
  return own.most < HUGE_VAL ? (own.least + own.most) / 2 : found;
}
