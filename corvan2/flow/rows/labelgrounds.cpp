#include "corvan2/flow/rows/labelgrounds.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <optional>
#include <ranges>
#include <vector>

#include "corvan2/flow/rows/fillinline.h"
#include "corvan2/flow/rows/sharedtable.h"
#include "corvan2/flow/rows/sidemoves.h"
#include "corvan2/flow/state/knownstories.h"
#include "corvan2/flow/state/pagekinds.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/frames/spacedrows.h"
#include "corvan2/page/readpage.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktreeedit.h"

namespace {

// One ground with what stands on it.
struct Plate {
  Rect box;
  std::vector<DKVisual*> drawn;
  std::vector<std::shared_ptr<DKTLStory>> texts;
};

// The boxes of diagrams: lines tie them to others, and end at their edges. So each keeps its place and its width.
bool isTied(const Rect& box, const std::vector<VNKDrawn>& drawn) {
  return std::ranges::any_of(drawn, [&box](const VNKDrawn& each) {
    const Rect& line = each.box;
    const bool beside = line.bottom > box.bottom && line.top < box.top && 2 * line.height() < box.height();
    const bool over = line.left > box.left && line.right < box.right && 4 * line.width() < box.width();
    return (beside && (vnkIsNear(line.right, box.left) || vnkIsNear(line.left, box.right))) ||
           (over && (vnkIsNear(line.bottom, box.top) || vnkIsNear(line.top, box.bottom)));
  });
}

bool isUpright(const DKTLStory& story) {
  return story.galleys.size() == 1 && !story.lines.empty() && dkMatrixIsIdentity(story.galleys.front().turn) &&
         !story.galleys.front().running;
}
bool isUprightLine(const DKTLStory& story) {
  return isUpright(story) && story.lines.size() == 1;
}
// Such as the labels of a form below each other.
bool areSingleLines(const DKTLStory& story) {
  constexpr std::size_t kMost = 40;
  return isUpright(story) && story.lines.size() <= kMost && story.lines.size() == story.paras.size();
}
// A few short paragraphs that begin at one place, such as a name and its value.
bool isEntry(const DKTLStory& story) {
  constexpr std::size_t kMost = 4;
  const auto beginsThere = [&story](const DKTLLine& line) { return vnkIsNear(line.x, story.lines.front().x); };
  return areSingleLines(story) && story.lines.size() <= kMost && std::ranges::all_of(story.lines, beginsThere);
}
Rect boxOf(const DKTLLine& line) {
  return {line.y + static_cast<double>(line.ascent), line.x, line.y + static_cast<double>(line.descent),
          line.x + line.width};
}
Rect boxOf(const DKTLStory& story) {
  Rect box = boxOf(story.lines.front());
  for (const DKTLLine& line : story.lines) box = rectUnion(box, boxOf(line));
  return box;
}

}  // namespace

struct VNKLabel {
  Plate own;
  double white = 0;  ///< at each side of its text, on average
  double least = 0;  ///< width that it needs for others on it
  std::vector<Plate> before, behind;
  VNKSide side = VNKSide::Left;  ///< at which the row stands in what is around it
  double left = 0, right = 0;    ///< so far it may go
  bool spread = false;           ///< it is always as wide as that, with equal gaps
  std::optional<double> start;   ///< of its frame, which stays; the white behind its text may be wider
  bool begun = false;            ///< it is new, and has the ground of the one above it

  std::vector<VNKFillInLine> fillIn;  ///< all that makes room for it, if anything does

  // Where labels run on from row to row, as words do:
  std::vector<Plate> run;  ///< all of them, with an empty place for the own one
  std::size_t at = 0;      ///< where that is
  double gap = 0;          ///< between two of them
  double pitch = 0;        ///< from row to row
  double top = 0;          ///< of the first row
  double base = 0;         ///< of the own text, over the top of its ground
  int rows = 0;
  bool gone = false;  ///< it has been emptied, and the others have closed up
};

namespace {

// Finds the ground of a text, and the row that it stands in.
class LabelReader {
 public:
  LabelReader(const DKTLStory& story, VNKLabel& label)
      : story_(story), line_(story.lines.front()), page_(story.galleys.front().page), label_(label) {
    for (const VNKDrawn& each : vnkPageFindDrawn(page_))
      if (each.visual->kind == DKVisualKind::Path) drawn_.push_back(each);
  }

  bool Run() {
    if (findFillIn()) return true;
    if (!isEntry(story_)) return false;
    if (isUprightLine(story_) && findBegun()) return true;
    label_ = {};
    if (isUprightLine(story_) && findOwn())
      return !isTied(label_.own.box, drawn_) && findRow() && (findRun() || findAround());
    return findSpaced() && findAround();
  }
  // Nothing else of a form makes room to the side.
  bool RunInForm() {
    if (isUprightLine(story_) && findOwn(false) && findTitle()) return true;
    label_ = {};
    return findFillIn();
  }

 private:
  static bool isSame(const Rect& a, const Rect& b) {
    return rectInsideTol(a, b, kVNKNear) && rectInsideTol(b, a, kVNKNear);
  }
  // A button may have one that looks out below it.
  bool isShadow(const Rect& box, const Rect& ground) const {
    constexpr double kDeep = 0.5;  // ems
    const double down = ground.top - box.top;
    return std::fabs(down) < kDeep * static_cast<double>(line_.size) &&
           isSame({box.top + down, box.left, box.bottom + down, box.right}, ground);
  }

  bool findFillIn() {
    std::vector<Rect> texts;
    forEachLine([&](const std::shared_ptr<DKTLStory>& story, const DKTLLine& line) {
      if (story.get() != &story_) texts.push_back(boxOf(line));
    });
    for (std::size_t i = 0; i < story_.lines.size(); ++i)
      if (const auto line = VNKFillInLine::Find(story_, i, drawn_, texts)) label_.fillIn.push_back(*line);
    return !label_.fillIn.empty();
  }

  // It is as far from the first letter as from the last one, and not much higher than they are. `even`: else it need
  // only be near to both.
  bool findOwn(bool even = true) {
    constexpr double kHighest = 3.2, kWidest = 2.2, kLeast = 0.15;  // ems
    const double size = line_.size, width = vnkStoryGetNeeds(story_).most, right = line_.x + width;
    const VNKDrawn* ground = nullptr;
    for (const VNKDrawn& each : drawn_) {
      const double before = line_.x - each.box.left, behind = each.box.right - right, widest = kWidest * size;
      if (each.box.height() > kHighest * size || each.box.top < line_.y + size / 2 || each.box.bottom > line_.y ||
          std::max(before, behind) > widest || std::min(before, behind) < (even ? kLeast * size : -kVNKSamePlace) ||
          (even && !vnkIsNear(before, behind)))
        continue;
      if (!ground || each.box.width() < ground->box.width()) ground = &each;
    }
    if (!ground) return false;
    label_.own.box = ground->box;
    label_.white = (ground->box.width() - width) / 2;
    fill(label_.own);
    addBorders(label_.own);
    return label_.own.texts.empty();
  }
  void addBorders(Plate& plate) const {
    for (const VNKDrawn& each : drawn_)
      if (isBorder(each.box, plate.box)) plate.drawn.push_back(each.visual);
  }

  // Buttons may have a wide border of their colour, and a shadow.
  bool isBorder(const Rect& box, const Rect& ground) const {
    constexpr double kWidest = 1.2;  // ems
    const double widest = kWidest * static_cast<double>(line_.size), before = ground.left - box.left,
                 behind = box.right - ground.right;
    return before > kVNKNear && vnkIsNear(before, behind) && before < widest && box.top > ground.top - kVNKNear &&
           box.top < ground.top + widest && box.bottom < ground.bottom + kVNKNear &&
           box.bottom > ground.bottom - widest;
  }

  // All grounds that are the same, one over the other, and the texts on them but the edited one.
  void fill(Plate& plate) const {
    for (const VNKDrawn& each : drawn_)
      if (isShadow(each.box, plate.box)) plate.drawn.push_back(each.visual);
    forEachLine([&](const std::shared_ptr<DKTLStory>& story, const DKTLLine& line) {
      const Point middle{line.x + line.width / 2, line.y + static_cast<double>(line.size) / 4};
      if (story.get() != &story_ && &line == &story->lines.front() && rectHasPoint(plate.box, middle))
        plate.texts.push_back(story);
    });
  }

  // Others beside it are as wide as their words, too. Cells touch each other, and tiles have one width.
  bool findRow() {
    constexpr double kApart = 2;  // ems
    const double most = kApart * static_cast<double>(line_.size);
    const std::vector<Plate> row = rowAt(label_.own.box.top);
    double edge = label_.own.box.right;
    for (const Plate& plate : row) {
      if (plate.box.left < label_.own.box.right - kVNKNear) continue;
      if (plate.box.left - edge > most) break;
      if (plate.box.left - edge < kVNKNear || !isAsWideAsText(plate)) return false;
      edge = plate.box.right;
      label_.behind.push_back(plate);
    }
    edge = label_.own.box.left;
    for (const Plate& plate : std::views::reverse(row)) {
      if (plate.box.right > label_.own.box.left + kVNKNear) continue;
      if (edge - plate.box.right > most) break;
      if (edge - plate.box.right < kVNKNear || !isAsWideAsText(plate)) return false;
      edge = plate.box.left;
      label_.before.push_back(plate);
    }
    return true;
  }
  bool isAsWideAsText(const Plate& plate) const {
    if (plate.texts.size() != 1 || !isUprightLine(*plate.texts.front())) return false;
    return std::fabs(plate.box.width() - plate.texts.front()->lines.front().width - 2 * label_.white) < 2 * kVNKNear;
  }

  // One of a new row, which has its grounds already: the row above tells that these are as wide as their words. It
  // stays as wide as the one above it until it needs more.
  bool findBegun() {
    constexpr double kFarthest = 4, kApart = 2;  // ems
    const double size = line_.size, farthest = kFarthest * size;
    const auto isBehind = [&](const VNKDrawn& each) {
      return each.box.left < line_.x && each.box.right > line_.x && each.box.bottom < line_.y &&
             each.box.top > line_.y + size / 2 && each.box.height() < farthest;
    };
    const VNKDrawn* ground = nullptr;
    for (const VNKDrawn& each : drawn_)
      if (isBehind(each) && (!ground || each.box.width() < ground->box.width())) ground = &each;
    if (!ground) return false;
    const Rect& own = label_.own.box = ground->box;
    label_.white = line_.x - own.left;
    if (vnkIsNear(own.right - line_.x - vnkStoryGetNeeds(story_).most, label_.white)) return false;  // it is written
    double up = farthest;
    for (const VNKDrawn& each : drawn_)
      if (const double away = each.box.top - own.top; away > size && vnkIsNear(each.box.height(), own.height()))
        up = std::min(up, away);
    std::vector<Plate> row = rowAt(own.top);
    const std::vector<Plate> above = rowAt(own.top + up);
    if (row.size() < 2 || row.size() != above.size() ||
        !std::ranges::all_of(above, [this](const Plate& plate) { return isAsWideAsWords(plate.box); }))
      return false;
    for (std::size_t i = 1; i < row.size(); ++i)
      if (const double gap = row[i].box.left - row[i - 1].box.right; gap < kVNKNear || gap > kApart * size)
        return false;
    for (Plate& plate : row) addBorders(plate);
    for (const Plate& plate : row)
      if (isSame(plate.box, own))
        label_.own.drawn = plate.drawn;
      else if (plate.box.left < own.left)
        label_.before.insert(label_.before.begin(), plate);
      else
        label_.behind.push_back(plate);
    label_.begun = true;
    label_.least = own.width();
    return findAround();
  }
  // Several of them may have been read as one line.
  bool isAsWideAsWords(const Rect& box) const {
    double left = HUGE_VAL, right = -HUGE_VAL;
    for (const VNKWord& word : vnkPageRead(page_)->words)
      if (!word.blank && rectHasPoint(box, {(word.left + word.right) / 2, word.base}))
        left = std::min(left, word.left), right = std::max(right, word.right);
    return vnkIsNear(left - box.left, label_.white) && vnkIsNear(box.right - right, label_.white);
  }

  // The number of a part of a form, with the title of that part right behind it. That goes aside, as far as white lies
  // behind it, for a number that gets longer; when that is short again, both stand where they stand in other parts.
  bool findTitle() {
    constexpr double kNear = 2.8;  // ems
    const Rect& own = label_.own.box;
    const double near = own.right + kNear * static_cast<double>(line_.size);
    const auto isBehind = [&own](const Rect& box) {
      return box.left > own.right - kVNKNear && box.bottom < own.top - kVNKNear && box.top > own.bottom + kVNKNear;
    };
    Plate title{{own.top, HUGE_VAL, own.bottom, -HUGE_VAL}, {}, {}};
    bool another = false;  // runs below the number, too
    forEachLine([&](const std::shared_ptr<DKTLStory>& story, const DKTLLine& line) {
      if (!isBehind(boxOf(line)) || std::ranges::count(title.texts, story) > 0) return;
      const Rect box = boxOf(*story);
      another = another || !isUpright(*story) || box.left < own.right;
      title.texts.push_back(story);
      title.box.left = std::min(title.box.left, box.left);
      title.box.right = std::max(title.box.right, box.right);
    });
    // Cells have edges between them.
    const auto parts = [&](const VNKDrawn& each) {
      const auto isBetween = [&](double edge) {
        return edge > own.right - kVNKNear && edge < title.box.left + kVNKNear;
      };
      return each.box.height() > own.height() / 2 && each.box.top > own.bottom + kVNKNear &&
             each.box.bottom < own.top - kVNKNear && !isSame(each.box, own) &&
             (isBetween(each.box.left) || isBetween(each.box.right));
    };
    if (another || title.texts.empty() || title.box.left > near || std::ranges::any_of(drawn_, parts)) return false;
    label_.side = VNKSide::Left;
    label_.start = story_.galleys.front().box.left;
    label_.least = own.width();
    label_.left = own.left;
    label_.right = page_->cropBox.right - (own.left - page_->cropBox.left);
    const auto endBefore = [&](const Rect& box) {
      if (isBehind(box) && box.left > title.box.left) label_.right = std::min(label_.right, box.left - kVNKNear);
    };
    for (const VNKDrawn& each : drawn_) endBefore(each.box);
    for (int i = 0; i < dkPageGetAnnotCount(page_); ++i)
      if (Rect field; dkAnnotGetRect(dkPageGetAnnot(page_, i), field)) endBefore(field);
    label_.behind.push_back(std::move(title));
    return true;
  }

  // Rows of such labels below each other that begin at one place.
  bool findRun() {
    constexpr double kMostApart = 2.5;  // times their height
    const Rect& own = label_.own.box;
    std::vector<std::vector<Plate>> rows{rowAt(own.top)};
    const double left = rows.front().front().box.left;
    double pitch = 0;
    for (const bool up : {true, false})
      while (true) {
        const double from = up ? rows.front().front().box.top : rows.back().front().box.top;
        double away = kMostApart * own.height();
        for (const VNKDrawn& each : drawn_)
          if (const double to = up ? each.box.top - from : from - each.box.top;
              to > own.height() && vnkIsNear(each.box.height(), own.height()))
            away = std::min(away, to);
        if (pitch > 0 && !vnkIsNear(away, pitch)) break;
        std::vector<Plate> row = rowAt(up ? from + away : from - away);
        if (row.empty() || !vnkIsNear(row.front().box.left, left) ||
            !std::ranges::all_of(row, [this](const Plate& each) { return isAsWideAsText(each); }))
          break;
        pitch = away;
        rows.insert(up ? rows.begin() : rows.end(), std::move(row));
      }
    if (rows.size() == 1) return false;
    label_.gap = HUGE_VAL;
    double ends = 0, next = HUGE_VAL;  // the column ends between these: the first label of each row had no room above
    for (std::size_t i = 0; i < rows.size(); ++i) {
      const std::vector<Plate>& row = rows[i];
      for (std::size_t k = 1; k < row.size(); ++k)
        label_.gap = std::min(label_.gap, row[k].box.left - row[k - 1].box.right);
      ends = std::max(ends, row.back().box.right);
      if (i + 1 < rows.size()) next = std::min(next, row.back().box.right + rows[i + 1].front().box.width());
    }
    if (label_.gap == HUGE_VAL) return false;
    for (const std::vector<Plate>& row : rows) label_.run.insert(label_.run.end(), row.begin(), row.end());
    label_.at = static_cast<std::size_t>(
        std::ranges::find_if(label_.run, [&own](const Plate& each) { return isSame(each.box, own); }) -
        label_.run.begin());
    label_.pitch = pitch;
    label_.base = line_.y - own.top;
    label_.top = rows.front().front().box.top;
    label_.rows = static_cast<int>(rows.size());
    label_.left = left;
    label_.right = ends;
    for (const VNKDrawn& each : drawn_)  // such as the line behind their heading
      if (each.box.left > left - kVNKNear && each.box.right < next + label_.gap)
        label_.right = std::max(label_.right, each.box.right);
    return true;
  }
  // From left to right, with the own one.
  std::vector<Plate> rowAt(double top) const {
    std::vector<Plate> row;
    for (const VNKDrawn& each : drawn_)
      if (vnkIsNear(each.box.top, top) && vnkIsNear(each.box.height(), label_.own.box.height()) &&
          std::ranges::none_of(row, [&each](const Plate& plate) { return isSame(plate.box, each.box); }))
        row.push_back({each.box, {}, {}});
    for (Plate& plate : row) fill(plate);
    std::ranges::sort(row, {}, [](const Plate& plate) { return plate.box.left; });
    return row;
  }

  // All upright lines of the page.
  void forEachLine(const std::function<void(const std::shared_ptr<DKTLStory>&, const DKTLLine&)>& each) const {
    const VNKKnownStories& known = dkDocCache<VNKKnownStories>(page_->doc);
    const auto found = known.pages.find(page_->ref);
    if (found == known.pages.end()) return;
    for (const std::shared_ptr<DKTLStory>& story : found->second.stories)
      for (const DKTLLine& line : story->lines)
        if (const DKTLGalley& galley = story->galleys[line.galley];
            galley.page == page_ && dkMatrixIsIdentity(galley.turn) && line.width > 0)
          each(story, line);
  }

  // Texts without grounds that have one gap between all of them. Each may have a name above it, or its value below.
  bool findSpaced() {
    std::vector<Plate> row;
    forEachLine([&](const std::shared_ptr<DKTLStory>& story, const DKTLLine& line) {
      if (!vnkIsNear(line.y, line_.y) || &line != &story->lines.front() || !isEntry(*story)) return;
      row.push_back({boxOf(*story), {}, {}});
      if (story.get() != &story_) row.back().texts.push_back(story);
    });
    std::ranges::sort(row, {}, [](const Plate& plate) { return plate.box.left; });
    const auto own = std::ranges::find_if(row, [](const Plate& plate) { return plate.texts.empty(); });
    if (own == row.end()) return false;
    const auto at = static_cast<std::size_t>(own - row.begin());
    for (std::size_t i = 0; i < row.size(); ++i)
      addPartners(row[i], i + 1 < row.size() ? row[i + 1].box.left : HUGE_VAL);
    std::vector<Rect> texts, others;
    for (const Plate& plate : row) texts.push_back(plate.box);
    forEachLine([&](const std::shared_ptr<DKTLStory>& story, const DKTLLine& line) {
      const auto has = [&story](const Plate& plate) { return std::ranges::count(plate.texts, story) > 0; };
      if (story.get() != &story_ && std::ranges::none_of(row, has)) others.push_back(boxOf(line));
    });
    for (const VNKDrawn& each : drawn_) others.push_back(each.box);
    const std::optional<VNKSpacedRow> spaced = vnkFindSpacedRow(texts, at, line_.size, others);
    if (!spaced) return false;
    label_.gap = spaced->gap;
    label_.own = row[at];
    for (const std::shared_ptr<DKTLStory>& text : label_.own.texts)
      for (const DKTLLine& line : text->lines) label_.least = std::max(label_.least, line.width);
    for (std::size_t i = at; i-- > spaced->first;) label_.before.push_back(row[i]);
    for (std::size_t i = at + 1; i < spaced->end; ++i) label_.behind.push_back(row[i]);
    return true;
  }
  // Texts that begin where it does, right above or below it. What reaches over the `next` one is no name of this.
  void addPartners(Plate& plate, double next) const {
    constexpr double kNear = 0.7;  // ems between them
    const Rect box = plate.box;
    const double near = kNear * static_cast<double>(line_.size);
    forEachLine([&](const std::shared_ptr<DKTLStory>& story, const DKTLLine& line) {
      const Rect other = boxOf(line);
      if (std::ranges::count(plate.texts, story) > 0 || story.get() == &story_ || !isUprightLine(*story) ||
          !vnkIsNear(other.left, box.left) || other.right > next || other.bottom > box.top + near ||
          other.top < box.bottom - near)
        return;
      plate.texts.push_back(story);
      plate.box = rectUnion(plate.box, other);
    });
  }

  // The row keeps to the side of the card or page at which it stands.
  bool findAround() {
    const double higher = label_.own.drawn.empty() ? 1.2 : 2;
    Rect row = label_.own.box;
    for (const std::vector<Plate>& plates : {label_.before, label_.behind})
      for (const Plate& plate : plates) row = rectUnion(row, plate.box);
    const Rect& sheet = page_->cropBox;
    Rect around = sheet;
    const Point middle = rectCentre(row);
    for (const VNKDrawn& each : drawn_)
      if (each.box.left < row.left - kVNKNear && each.box.right > row.right + kVNKNear &&
          each.box.height() > higher * row.height() && each.box.bottom < middle.y + row.height() &&
          each.box.top > middle.y - row.height() && each.box.width() < around.width())
        around = each.box;
    const double before = row.left - around.left, behind = around.right - row.right;
    label_.spread = label_.own.drawn.empty() && vnkIsNear(before, behind) && before < label_.gap;
    if (label_.spread) return label_.left = row.left, label_.right = row.right, true;
    if (findColumn(row, around)) return true;
    label_.side = std::fabs(before - behind) < 2 * kVNKNear ? VNKSide::Centre
                  : before < behind                         ? VNKSide::Left
                                                            : VNKSide::Right;
    const double white = std::min(before, behind);
    label_.left = around.left + white;
    label_.right = around.right - white;
    if (label_.side == VNKSide::Centre) label_.left = around.left, label_.right = around.right;
    return true;
  }

  // Texts and labels above and below the row that begin, end or have their middle where it does tell its side, too:
  // a column may stand anywhere on its page. Then the row may grow as far as they do.
  bool findColumn(const Rect& row, const Rect& around) {
    std::ptrdiff_t lefts = 0, rights = 0;
    std::vector<Rect> centred;
    double margin = HUGE_VAL;                            // of all that is written there
    double before = around.left, behind = around.right;  // what stands beside the row
    const auto look = [&](const Rect& other) {
      if (!rectInsideTol(other, around, kVNKNear)) return;
      margin = std::min({margin, other.left - around.left, around.right - other.right});
      if (other.bottom < row.top && other.top > row.bottom) {
        if (other.right < row.left) before = std::max(before, other.right);
        if (other.left > row.right) behind = std::min(behind, other.left);
        return;
      }
      if (std::fabs(other.width() - row.width()) < 2 * kVNKNear) return;
      lefts += vnkIsNear(other.left, row.left), rights += vnkIsNear(other.right, row.right);
      if (vnkIsNear(rectCentre(other).x, rectCentre(row).x)) centred.push_back(other);
    };
    forEachLine([&](const std::shared_ptr<DKTLStory>&, const DKTLLine& line) { look(boxOf(line)); });
    for (const VNKDrawn& each : drawn_)
      if (vnkIsNear(each.box.height(), label_.own.box.height())) look(each.box);
    // Amounts below each other end at one place, and have their middle there only by chance.
    const auto endsWithFirst = [&centred](const Rect& other) { return vnkIsNear(other.right, centred.front().right); };
    if (centred.size() > 1 && std::ranges::all_of(centred, endsWithFirst)) centred.clear();
    const std::ptrdiff_t centres = std::ssize(centred), most = std::max({lefts, centres, rights});
    if (most == 0 || (lefts == most) + (centres == most) + (rights == most) > 1) return false;
    label_.side = lefts == most ? VNKSide::Left : rights == most ? VNKSide::Right : VNKSide::Centre;
    const double apart = static_cast<double>(line_.size) / 2;
    label_.left = std::max(around.left + margin, before + apart);
    label_.right = std::min(around.right - margin, behind - apart);
    return true;
  }

  const DKTLStory& story_;
  const DKTLLine& line_;
  DKPage* page_;
  VNKLabel& label_;
  std::vector<VNKDrawn> drawn_;
};

// Of the text that was edited last: an emptied label keeps its ground.
struct LastLabel {
  std::weak_ptr<const void> by, life;  ///< of the story and of the page's objects
  std::uint32_t changeCount = 0;       ///< of the page behind the last edit
  std::shared_ptr<VNKLabel> label;
};

void move(VNKSideMoves& moves, Plate& plate, double by, double up = 0) {
  for (DKVisual* each : plate.drawn) moves.Move(each, by, up);
  for (const std::shared_ptr<DKTLStory>& text : plate.texts) moves.MoveText(*text, by, up);
  moves.MoveAnnots(
      plate.box, [by](Point) { return by; }, up);
  plate.box = {plate.box.top + up, plate.box.left + by, plate.box.bottom + up, plate.box.right + by};
}

// Gives each label its place behind the one before, or in the next row. `width`: of the own one. False when that needs
// a row more.
bool setRun(VNKLabel& label, double width, std::vector<Point>& places) {
  double x = label.left;
  int row = 0;
  for (std::size_t i = 0; i < label.run.size(); ++i) {
    const double wide = i == label.at ? width : label.run[i].box.width();
    if (x > label.left && x + wide > label.right + kVNKNear) x = label.left, ++row;
    places.push_back({x, label.top - row * label.pitch});
    if (wide > 0) x += wide + label.gap;
  }
  return row < label.rows;
}

// The text gets the place that its ground has now.
int standOn(DKTLStory& story, const VNKLabel& label) {
  Rect frame = story.galleys.front().box;
  frame.right = label.own.box.right - label.white + kVNKNear;
  if (label.start) return frame.left = *label.start, vnkStoryFitTo(story, VNKSide::Left, frame);
  frame.left = label.own.box.left + label.white;
  DKTLParaProps& props = story.paras.front().props;
  props.start = props.first = props.end = 0;
  return vnkStoryFitTo(story, VNKSide::Left, frame);
}

}  // namespace

VNKLabelGround::VNKLabelGround(const DKTLStory& story) {
  const bool isGone = std::ranges::any_of(story.pages, [](const DKTLPageSeen& seen) { return seen.life.expired(); });
  if (isGone || !areSingleLines(story)) return;
  page_ = story.galleys.front().page;
  LastLabel& last = dkDocCache<LastLabel>(page_->doc);
  if (last.by.lock() != story.life || last.life.lock() != page_->content->life ||
      last.changeCount != page_->changeCount) {
    last = {story.life, page_->content->life, page_->changeCount, nullptr};
    auto label = std::make_shared<VNKLabel>();
    const bool form = vnkPageIsForm(page_);
    if (story.lines.front().width > 0 && (form || !vnkPageKeepsPlaces(page_))) {
      LabelReader reader(story, *label);
      if (form ? reader.RunInForm() : reader.Run()) last.label = std::move(label);
    }
  }
  label_ = last.label;
}

VNKLabelGround::~VNKLabelGround() {
  if (!page_) return;
  LastLabel& last = dkDocCache<LastLabel>(page_->doc);
  if (last.label == label_) last.changeCount = page_->changeCount;
}

int VNKLabelGround::Fit(DKTLStory& story) {
  if (!label_ || (story.paras.size() > 1 && !label_->own.drawn.empty())) return 0;
  for (VNKFillInLine& each : label_->fillIn)
    if (const int error = each.MakeRoom(story)) return error;
  if (!label_->fillIn.empty()) return 0;
  const double width = vnkStoryGetNeeds(story).most,
               more = std::max(width + 2 * label_->white, label_->least) - label_->own.box.width();
  if (!label_->run.empty()) return fitRun(story, width);
  if (width == 0 || (label_->begun && std::fabs(more) < kVNKExactly)) return 0;
  if (label_->spread) return fitSpread(story, more);
  const double left = label_->side == VNKSide::Right ? more : label_->side == VNKSide::Centre ? more / 2 : 0;
  const Plate &first = label_->before.empty() ? label_->own : label_->before.back(),
              &last = label_->behind.empty() ? label_->own : label_->behind.back();
  // Where the row is full, other ways are better.
  if (more > 0 &&
      (first.box.left - left < label_->left - kVNKNear || last.box.right + more - left > label_->right + kVNKNear))
    return 0;
  VNKSideMoves moves(story, page_);
  Rect& ground = label_->own.box;
  const double middle = rectCentre(ground).x;
  for (DKVisual* each : label_->own.drawn)
    moves.Reshape(each, [=](double x) { return x < middle ? -left : more - left; });
  for (Plate& plate : label_->before) move(moves, plate, -left);
  for (Plate& plate : label_->behind) move(moves, plate, more - left);
  for (const std::shared_ptr<DKTLStory>& text : label_->own.texts) moves.MoveText(*text, -left);
  moves.Tell();
  ground.left -= left;
  ground.right += more - left;
  return standOn(story, *label_);
}

// The row keeps its ends, and its gaps stay alike.
int VNKLabelGround::fitSpread(DKTLStory& story, double more) {
  constexpr double kLeast = 0.6;  // ems between two
  const std::size_t gaps = label_->before.size() + label_->behind.size();
  const double narrower = more / static_cast<double>(gaps);
  if (label_->gap - narrower < kLeast * static_cast<double>(story.lines.front().size)) return 0;
  label_->gap -= narrower;
  VNKSideMoves moves(story, page_);
  std::size_t at = label_->before.size();  // the nearest ones come first
  const double by = -narrower * static_cast<double>(at);
  for (Plate& plate : label_->before) move(moves, plate, -narrower * static_cast<double>(--at));
  at = label_->behind.size();
  for (Plate& plate : label_->behind) move(moves, plate, narrower * static_cast<double>(--at));
  for (const std::shared_ptr<DKTLStory>& text : label_->own.texts) moves.MoveText(*text, by);
  moves.Tell();
  label_->own.box.left += by;
  label_->own.box.right += by + more;
  return standOn(story, *label_);
}

int VNKLabelGround::fitRun(DKTLStory& story, double width) {
  VNKLabel& label = *label_;
  const double own = width > 0 ? width + 2 * label.white : 0;
  std::vector<Point> places;
  if (!setRun(label, own, places)) return 0;
  VNKSideMoves moves(story, page_);
  for (std::size_t i = 0; i < places.size(); ++i)
    if (Plate& plate = label.run[i]; i != label.at)
      move(moves, plate, places[i].x - plate.box.left, places[i].y - plate.box.top);
  if (label.gone != (width == 0)) {
    label.gone = width == 0;
    const DKText* home = story.homes.front();
    for (DKVisual* each : label.own.drawn) {
      const int error =
          label.gone ? dkPageRemoveVisObject(page_, each) : dkVisInsertAfter(page_, home->parent, home->prev, each);
      if (error) return error;
      dkTLAddDamageOf(story, page_, each);
    }
  }
  Rect& ground = label.own.box;
  if (width > 0) {
    const Point to = places[label.at];
    const double by = to.x - ground.left, up = to.y - ground.top, more = own - ground.width(),
                 middle = rectCentre(ground).x + by;
    for (DKVisual* each : label.own.drawn) {
      moves.Move(each, by, up);
      moves.Reshape(each, [=](double x) { return x < middle ? 0 : more; });
    }
    ground = {to.y, to.x, ground.bottom + up, to.x + own};
  }
  moves.Tell();
  if (width == 0) return 0;
  if (const int error = standOn(story, label)) return error;
  const double lower = story.lines.front().y - label.base - ground.top;
  return std::fabs(lower) < kVNKExactly ? 0 : dkTLGalleyMoveDown(story, 0, lower);
}
