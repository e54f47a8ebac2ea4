#include "dkd/layout/dktlreading.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>

#include "dkd/font/dkfont.h"
#include "dkd/layout/dkbidi.h"
#include "dkd/layout/dkgalleyio.h"
#include "dkd/layout/dktlbefore.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlstyle.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dktextsplit.h"

namespace {

// What comes near to the least blank is said.
constexpr double kSurelyNone = kDKLeastBlank - 0.04, kSurelyGap = kDKLeastBlank + 0.06;  // ems
constexpr double kFar = 0.3, kNear = 0.01;                                               // of the line's size
constexpr std::uint16_t kEnd = DKTL_PARA_END | DKTL_LINE_BREAK;

// The texts of a line show its codes one after the other.
class CodePlaces {
 public:
  struct Place {
    std::size_t text;
    std::int32_t code;
  };
  explicit CodePlaces(std::span<DKText* const> texts) : texts_(texts) { count(); }

  std::optional<Place> Take() {
    if (next_.code == count_) nextText();
    if (next_.text == texts_.size()) return {};
    const Place place = next_;
    ++next_.code;
    return place;
  }
  void PassTab(const DKTLChar& tab) {
    if (next_.code > 0) nextText();
    if (tab.length > 0) nextText();  // the signs that fill it
  }

 private:
  void nextText() {
    next_ = {std::min(next_.text + 1, texts_.size()), 0};
    count();
  }
  void count() {
    count_ = next_.text < texts_.size() ? static_cast<std::int32_t>(dkTextGetCodeCount(texts_[next_.text])) : 0;
  }

  std::span<DKText* const> texts_;
  Place next_{0, 0};
  std::int32_t count_ = 0;
};

class Reading {
 public:
  Reading(const DKTLStory& story, const DKTLLine& line, std::uint32_t end)
      : story_(story),
        line_(line),
        end_(end),
        fromRight_(dkTLGalleyIsFromRight(story.galleys[line.galley])),
        cells_(dkTLLineGetCells(story, line)),
        found_(line.texts.size()) {}

  void Run() {
    if (isPlain())
      findGaps(), findAuthored();
    else
      findOrder();
    findPlaces();
    if (story_.chars[line_.end - 1].flags & kEnd)
      found_.back().blanksBehind = static_cast<int>(std::min(line_.end - 1 - end_, 100U));
    store();
  }
  void RunForPlaces() {
    findPlaces();
    store();
  }

 private:
  // Whether its characters follow each other from left to right.
  bool isPlain() const { return cells_.empty() && !fromRight_; }

  VNKChain& pool() const { return dkPageGetContent(story_.galleys[line_.galley].page)->pool; }
  std::span<const std::int32_t> keep(const std::vector<std::int32_t>& numbers) const {
    auto* kept = pool().NewArray<std::int32_t>(numbers.size());
    std::copy(numbers.begin(), numbers.end(), kept);
    return {kept, numbers.size()};
  }
  void store() const {
    for (std::size_t i = 0; i < found_.size(); ++i) {
      const DKTextReading& reading = found_[i];
      if (reading.rise == 0 && reading.number == 0 && !reading.gaps && reading.order.empty() &&
          reading.blanksBehind == 0 && reading.before.letters == 0 && reading.typed.empty() && reading.ends.empty() &&
          reading.uneven.empty())
        continue;
      DKText* text = line_.texts[i];
      if (!text->layout) text->layout = pool().New<DKTextLayout>();
      text->layout->reading = pool().New<DKTextReading>(reading);
    }
  }

  void findGaps() {
    std::vector<std::vector<std::int32_t>> gaps(found_.size());
    CodePlaces places(line_.texts);
    const double size = static_cast<double>(line_.size);
    double away = 0, spacing = 0;                      // the latter is what its letters are all set wide or close by
    bool gap = false, apart = true, doubtful = false;  // since the code before
    for (std::uint32_t i = line_.first; i < end_; ++i) {
      const DKTLChar& c = story_.chars[i];
      if (dkTLCharIsLeftOut(story_, line_, i)) continue;
      const double behind = dkTLCharGetWidth(story_, line_, i) - static_cast<double>(c.length ? c.advance : 0);
      if (c.flags & DKTL_TAB) {
        places.PassTab(c);
        apart = true;
        continue;
      }
      if (c.length == 0) {
        gap |= (c.flags & DKTL_GAP) != 0;
        away += behind;
        continue;
      }
      const std::optional<CodePlaces::Place> place = places.Take();
      if (!place) break;
      const bool blank = c.flags & DKTL_BLANK;
      if (gap && !apart && !blank) gaps[place->text].push_back(place->code);
      if (!apart && !blank) {
        const double own = dkTLStyleGetSize(story_.styles[c.style]);
        doubtful |= gap ? away + std::min(spacing, 0.0) < kSurelyGap * size
                        : away + std::max(spacing, 0.0) > kSurelyNone * std::min(own, size);
      }
      away = behind;
      spacing = dkTLStyleAdvance(story_.styles[c.style], 0);
      gap = false;
      apart = blank;
    }
    if (!doubtful) return;
    for (std::size_t i = 0; i < found_.size(); ++i) found_[i].gaps = keep(gaps[i]);
  }

  // What the author's lines were: who deletes the typed words some day wants them back.
  void findAuthored() {
    const std::uint32_t para = dkTLParaOf(story_, line_.first);
    if (story_.paras[para].before.letters == 0) return;
    const auto isBeside = [](const DKTLChar& c) { return (c.flags & (DKTL_TYPED | DKTL_BESIDE)) == DKTL_BESIDE; };
    const bool beside = std::any_of(story_.chars.begin() + line_.first, story_.chars.begin() + line_.end, isBeside) &&
                        !dkTLParaHasAllLetters(story_, para);
    const std::uint16_t typed = beside ? DKTL_TYPED | DKTL_BESIDE : DKTL_TYPED;
    std::vector<std::vector<std::int32_t>> others(found_.size()), ends(found_.size()), uneven(found_.size());
    CodePlaces places(line_.texts);
    std::optional<CodePlaces::Place> place;
    for (std::uint32_t i = line_.first; i < line_.end; ++i) {
      const DKTLChar& c = story_.chars[i];
      const bool shown = i < end_ && c.length > 0 && !dkTLCharIsLeftOut(story_, line_, i);
      if (c.flags & DKTL_TAB) {
        places.PassTab(c);
        place.reset();
      } else if (shown) {
        place = places.Take();
      }
      if (!place) continue;
      const auto& [text, code] = *place;
      if (shown && c.flags & typed) {
        if (others[text].empty() || others[text].back() != code) others[text].insert(others[text].end(), {code, code});
        ++others[text].back();
      }
      if (c.flags & DKTL_ENDED_LINE && (ends[text].empty() || ends[text].back() != code)) ends[text].push_back(code);
      if (c.uneven != 0) uneven[text].insert(uneven[text].end(), {code, c.uneven});
    }
    for (std::size_t i = 0; i < found_.size(); ++i) {
      found_[i].typed = keep(others[i]);
      found_[i].ends = keep(ends[i]);
      found_[i].uneven = keep(uneven[i]);
    }
    found_.front().before = story_.paras[para].before;
    found_.front().letterGap = static_cast<double>(line_.letterGap);
  }

  // What it reads as by itself.
  char16_t readAlone(const DKTLChar& c) const {
    if (c.flags & DKTL_SAID) return c.unit;
    const istr text = c.length ? dkTextOfCode(story_.styles[c.style].font, c.code, c.length) : istr(1, c.unit);
    return text.empty() ? u'\0' : text[0];
  }

  // Where who reads the file will look for a character of the line. From the right that is its middle, for the lam and
  // alef of some fonts lie over each other.
  double placeOf(std::uint32_t at) const {
    const DKTLChar& c = story_.chars[line_.first + at];
    return cells_[at].left + (fromRight_ && c.length > 0 ? static_cast<double>(c.advance) / 2 : 0);
  }

  void findOrder() {
    std::vector<std::uint32_t> shown;  // along the line
    for (std::uint32_t i = line_.first; i < end_; ++i) {
      if (story_.chars[i].flags & DKTL_TAB) return;
      if (!dkTLCharIsLeftOut(story_, line_, i)) shown.push_back(i - line_.first);
    }
    std::vector<std::uint32_t> read = shown;
    if (!cells_.empty()) std::ranges::stable_sort(shown, {}, [&](std::uint32_t at) { return placeOf(at); });
    std::vector<DKTLChar> chars;
    for (const std::uint32_t at : shown) {
      chars.push_back(story_.chars[line_.first + at]);
      chars.back().unit = readAlone(chars.back());
      chars.back().home = at;
    }
    dkTLPutInOrder(chars, fromRight_);
    const auto same = [&](const DKTLChar& c, std::uint32_t at) {
      return c.home == at && c.unit == story_.chars[line_.first + at].unit;
    };
    if (std::equal(chars.begin(), chars.end(), read.begin(), same)) return;
    std::vector<std::int32_t> places(line_.end - line_.first), order;
    for (std::size_t i = 0; i < shown.size(); ++i) places[shown[i]] = static_cast<std::int32_t>(i);
    for (const std::uint32_t at : read) {
      const DKTLChar& c = story_.chars[line_.first + at];
      order.push_back(c.unit == readAlone(c) ? places[at] : ~places[at]);
    }
    if (line_.hyphen > 0) order.push_back(static_cast<std::int32_t>(order.size()));
    found_.front().order = keep(order);
  }

  // Signs far above and below the line, and those that don't stand behind the one before them.
  void findPlaces() {
    DKMatrix upright;
    if (!calcInverseMatrix(upright, story_.galleys[line_.galley].turn)) return;
    std::vector<Point> places;
    for (const DKText* text : line_.texts)
      places.push_back(dkPointTransform(dkPointTransform({0, text->rise}, text->matrix), upright));
    const double far = kFar * static_cast<double>(line_.size), near = kNear * static_cast<double>(line_.size);
    const double base = std::fabs(places[0].y - line_.y) > far ? line_.y : places[0].y;  // an initial hangs from it
    bool inOrder = true;
    for (std::size_t i = 0; i < found_.size(); ++i) {
      const double rise = places[i].y - base;
      if (std::fabs(rise) > far) found_[i].rise = rise;
      inOrder &= i == 0 || places[i].x > places[i - 1].x + near;
    }
    for (std::size_t i = 0; i < found_.size() && !inOrder && isPlain(); ++i) found_[i].number = static_cast<int>(i) + 1;
  }

  const DKTLStory& story_;
  const DKTLLine& line_;
  const std::uint32_t end_;
  const bool fromRight_;
  const std::vector<DKTLCell> cells_;
  std::vector<DKTextReading> found_;  ///< of each text
};

}  // namespace

void dkTLNoteReading(const DKTLStory& story, const DKTLLine& line, std::uint32_t end) {
  if (!line.texts.empty()) Reading(story, line, end).Run();
}

void dkTLNotePlaces(const DKTLStory& story, const DKTLLine& line) {
  if (line.texts.size() > 1) Reading(story, line, line.end).RunForPlaces();
}

bool dkTLPutInStoredOrder(std::span<DKTLChar> chars, std::span<DKText* const> texts) {
  const auto says = [&](const DKText* text) {
    return text->layout && text->layout->reading && text->layout->reading->order.size() == chars.size();
  };
  const auto text = std::find_if(texts.begin(), texts.end(), says);
  if (text == texts.end()) return false;
  const std::span<const std::int32_t> order = (*text)->layout->reading->order;
  const std::vector<DKTLChar> shown(chars.begin(), chars.end());
  std::vector<bool> taken(shown.size());
  for (const std::int32_t place : order) {
    const auto at = static_cast<std::size_t>(place < 0 ? ~place : place);
    if (at >= taken.size() || taken[at]) return false;
    taken[at] = true;
  }
  for (std::size_t i = 0; i < chars.size(); ++i) {
    const std::int32_t place = order[i];
    chars[i] = shown[static_cast<std::size_t>(place < 0 ? ~place : place)];
    if (place >= 0) continue;
    chars[i].unit = static_cast<char16_t>(dkTLMirror(char32_t{chars[i].unit}));
    chars[i].level = 1;
  }
  return true;
}
