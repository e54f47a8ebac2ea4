#include "corvan2/flow/tree/stripcut.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>
#include <utility>

namespace {

constexpr double kHair = 0.6;  // points
using Things = std::vector<VNKStripThing*>;

bool overlapX(const VNKStripThing& a, const VNKStripThing& b) {
  return a.left < b.right && b.left < a.right;
}

// Whether they stand beside each other, as cells of a row do, or lines of a drawing.
bool areLevel(const VNKStripThing& a, const VNKStripThing& b) {
  return a.from < b.to && b.from < a.to &&
         2 * (std::min(a.to, b.to) - std::max(a.from, b.from)) >= std::min(a.to - a.from, b.to - b.from);
}

bool areInOneFrame(const VNKStripThing& a, const VNKStripThing& b) {
  return a.frame >= 0 && a.frame == b.frame;
}

// Whether an upright line stands within the width of a level one, or at its end.
bool isUprightAt(const VNKStripThing& side, const VNKStripThing& rule) {
  return side.right - side.left < kVNKNodeThin && side.left > rule.left - kVNKNodeThin &&
         side.right < rule.right + kVNKNodeThin;
}

// Whether a text stands right below a picture.
bool isCaption(const VNKStripThing& picture, const VNKStripThing& text) {
  constexpr double kHigh = 3, kNear = 2;  // ems
  return picture.kind == VNKStripKind::Whole && text.kind == VNKStripKind::Line &&
         picture.to - picture.from > kHigh * text.size && text.from - picture.to < kNear * text.size;
}

class Cutter {
 public:
  Cutter(std::vector<VNKStripThing>& things, const std::vector<double>& heights, VNKStripHabits habits)
      : heights_(heights), habits_(habits) {
    for (VNKStripThing& thing : things) (thing.kind == VNKStripKind::Ground ? grounds_ : rest_).push_back(&thing);
    std::ranges::stable_sort(rest_, {}, &VNKStripThing::from);
    std::ranges::stable_sort(grounds_, {}, &VNKStripThing::from);
    all_ = rest_;
    if (habits_.feet)
      for (const VNKStripThing* ground : grounds_)
        if (!ground->footless) findLast(*ground);
  }

  std::vector<double> Run() {
    begins_.push_back(0);
    while (!rest_.empty()) {
      begin_ = begins_.back();
      head_ = std::max(rest_.front()->from, begin_);
      const double next = keepTogether(findNext());
      begins_.push_back(fill(next));
    }
    begins_.pop_back();
    for (VNKStripThing* ground : grounds_) place(*ground);
    return std::move(begins_);
  }

 private:
  double heightOf(std::size_t page) const { return heights_[std::min(page, heights_.size() - 1)]; }
  double end() const { return begin_ + heightOf(begins_.size() - 1); }
  // The lines of office programs are known exactly, but for columns that end at one height.
  double over() const { return habits_.strict ? kHair / 10 : habits_.feet || habits_.level > 0 ? kHair : kHair / 3; }

  // The last thing in a box needs room for its foot, too. More white than that is no padding.
  void findLast(const VNKStripThing& ground) {
    constexpr double kMost = 45;  // points
    const VNKStripThing* last = nullptr;
    const auto begin = std::ranges::lower_bound(all_, ground.from - kHair, {}, &VNKStripThing::from);
    // A line at its side is as high as the box.
    const bool side = ground.right - ground.left < kVNKNodeThin;
    for (auto each = begin; each != all_.end() && (*each)->from < ground.to; ++each) {
      if (vnkStripIsRule(**each) && (*each)->to > ground.to - kVNKNodeThin) continue;  // its own
      const bool left = (*each)->left > ground.left - kHair, right = (*each)->right < ground.right + kHair;
      if ((*each)->to < ground.to + kHair && (side ? left || right : left && right) &&
          (!last || (*each)->to > last->to))
        last = *each;
    }
    if (!last || last->footless || ground.to - last->to > kMost) return;
    double& foot = feet_.try_emplace(last, ground.to).first->second;
    foot = std::max(foot, ground.to);
  }

  double footOf(const VNKStripThing& thing) const {
    const auto foot = feet_.find(&thing);
    return std::min(thing.from + thing.fits, std::max(thing.from + std::max(thing.needs, thing.keeps),
                                                      foot == feet_.end() ? thing.to - thing.spare : foot->second));
  }

  // The first thing that has no room.
  double findNext() {
    for (const VNKStripThing* each : rest_)
      if (each->from > head_ + kHair && footOf(*each) > end() + over()) {
        fits_ = each->to - each->spare < end() + over();
        return each->from;
      }
    return HUGE_VAL;
  }

  // What can't be parted from it begins the next page, too.
  double keepTogether(double next) const {
    while (next < HUGE_VAL) {
      const double earlier = findEarlier(next);
      const auto stays = [=](const VNKStripThing* each) {
        return each->parts && each->from > earlier - kHair && each->from < next - kHair;
      };
      if (earlier > next - kHair || std::ranges::any_of(rest_, stays)) break;
      if (earlier < head_ + kHair) return next;  // that fills the page
      next = earlier;
    }
    return next;
  }

  // Whether a thing stands below a cut. The letters of a row may begin a hair below the upper end of the line above it,
  // which closes the other row.
  bool isBelow(const VNKStripThing& thing, double cut) const {
    return thing.from > cut - kHair && !(thing.from < cut - kHair / 6 && endsRow(thing));
  }

  double findEarlier(double next) const {
    const auto first = std::ranges::find_if(rest_, [&](const auto* each) { return isBelow(*each, next); });
    if ((*first)->needs == HUGE_VAL) return next;
    double earlier = next;
    const VNKStripThing* above = nullptr;
    for (const VNKStripThing* each : rest_) {
      if (isBelow(*each, next)) break;
      const double end = each->to - each->spare;  // that white may lie beside the next line
      if ((end > next + kHair && areLevel(*each, **first)) || (each->row && each->row == (*first)->row) ||
          areInOneFrame(*each, **first))
        earlier = std::min(earlier, each->from);
      if (end < next + kHair && overlapX(*each, **first) && (!above || each->to > above->to)) above = each;
    }
    const auto isBetween = [&](const VNKStripThing* each) {
      return each->from > above->to - kHair && each->to < next + kHair;
    };
    const bool hasTitle = above && above->title && ((*first)->title || above->para != (*first)->para) &&
                          std::ranges::none_of(rest_, isBetween);
    if (hasTitle || (above && !habits_.pictures && isCaption(*above, **first)))
      earlier = std::min(earlier, above->from);
    if (above && ((endsRow(**first) && !isSecondRule(*above, **first)) || beginsText(*above, **first)))
      earlier = std::min(earlier, isHigherThanText(**first, *above) ? findHeadOfRow(**first, *above) : above->from);
    if (!fits_ || habits_.feet) earlier = std::min(earlier, findLone(next));
    if (!habits_.feet) earlier = std::min(earlier, findRow(**first));  // browsers part them
    // A line between two rows stays with the upper one, though the sides of the lower one begin there. Each cell may
    // have its own piece of it.
    const bool isParted = above && endsRow(*above);
    const auto beginsThere = [=](const VNKStripThing& side) {
      return side.right - side.left < kVNKNodeThin && std::fabs(side.from - above->from) < kVNKNodeThin;
    };
    for (const VNKStripThing* ground : grounds_)
      if (!(isParted && (isUprightAt(*ground, *above) || beginsThere(*ground))) && !ground->empty &&
          ground->from > begin_ + kHair && ground->from < next - kHair && ground->to > next + kHair &&
          beginsWith(*ground, **first))
        earlier = std::min(earlier, ground->from);
    return earlier;
  }

  // Whether an office program draws a level line above a text, such as a title, and none of a table.
  bool beginsText(const VNKStripThing& rule, const VNKStripThing& text) const {
    if (habits_.feet || !vnkStripIsRule(rule) || text.kind != VNKStripKind::Line || text.from - rule.to > text.size)
      return false;
    const auto isSide = [&rule](const VNKStripThing* side) {
      return isUprightAt(*side, rule) && side->from < rule.to + kVNKNodeThin && side->to > rule.from - kVNKNodeThin;
    };
    const auto standsOn = [&rule, &text](const VNKStripThing* each) {
      return each->from < rule.from && each->to > rule.from - (text.from - rule.to) - kHair && overlapX(*each, rule);
    };
    return std::ranges::none_of(grounds_, isSide) && std::ranges::none_of(rest_, standsOn);
  }

  // Where a page has parted two rows, the upper one has its own line right above that of the lower one.
  static bool isSecondRule(const VNKStripThing& above, const VNKStripThing& rule) {
    return vnkStripIsRule(above) && rule.from - above.to < kVNKNodeThin;
  }

  // Whether its author has given a row that height, and no text of it would go on.
  bool isHigherThanText(const VNKStripThing& rule, const VNKStripThing& last) const {
    return !habits_.feet && last.kind == VNKStripKind::Line && rule.from - last.to > last.size;
  }

  // The upper end of the row around a text, which a level line closes.
  double findHeadOfRow(const VNKStripThing& rule, const VNKStripThing& last) const {
    double head = last.from;
    for (const VNKStripThing* each : all_)
      if (vnkStripIsRule(*each) && each->to < last.from + kVNKNodeThin &&
          std::fabs(each->left - rule.left) < kVNKNodeThin && std::fabs(each->right - rule.right) < kVNKNodeThin)
        head = each->from;
    return head;
  }

  // Whether a level line closes a row: the upright ones end there, or go on beside the next row.
  bool endsRow(const VNKStripThing& rule) const {
    if (!vnkStripIsRule(rule)) return false;
    bool ends = false, begins = false;
    for (const VNKStripThing* side : grounds_) {
      if (!isUprightAt(*side, rule)) continue;
      ends |= std::fabs(side->to - rule.to) < kVNKNodeThin;
      ends |= !habits_.feet && side->from < rule.from - kVNKNodeThin && side->to > rule.to;
      begins |= std::fabs(side->from - rule.from) < kVNKNodeThin;
    }
    // Rows of a browser share it, and the lower one has it on the next page.
    return habits_.rules || (ends && !(habits_.feet && begins));
  }

  // Whether a box has nothing above a thing, or an upright line stands beside that row alone.
  bool beginsWith(const VNKStripThing& ground, const VNKStripThing& first) const {
    const bool thin = ground.right - ground.left < kVNKNodeThin;
    if (!thin && (first.left < ground.left - kHair || first.right > ground.right + kHair)) return false;
    return std::ranges::none_of(rest_, [&](const VNKStripThing* each) {
      const bool isRule = each->to - each->from < kVNKNodeThin;  // perhaps its own
      return each->from > ground.from + (isRule ? kHair : -kHair) && each->from < first.from - kHair &&
             (thin || overlapX(*each, ground));
    });
  }

  // Where the row of a ruled table begins that a cut would part. One of many lines may be.
  double findRow(const VNKStripThing& first) const {
    const double few = habits_.whole ? 40 : 4;  // ems
    const VNKStripThing *above = nullptr, *below = nullptr;
    const double farthest = first.from - few * first.size - kHair;
    for (auto each = std::ranges::lower_bound(all_, farthest, {}, &VNKStripThing::from); each != all_.end(); ++each) {
      const VNKStripThing* rule = *each;
      if (below && rule->from > first.from + kHair) break;
      if (!vnkStripIsRule(*rule) || rule->left > first.left + kHair || rule->right < first.right - kHair) continue;
      if (rule->to < first.from + kHair) above = rule;
      if (rule->from > first.to - kHair && !below) below = rule;
    }
    double begin = first.from;
    if (!above || !below || below->to - above->from > few * first.size) return begin;
    for (const VNKStripThing* each : rest_)
      if (each->from + each->to > 2 * above->to && each->left > above->left - kHair &&
          each->right < above->right + kHair)
        begin = std::min(begin, each->from);
    return begin;
  }

  // The line that goes along so that none of a paragraph stands alone.
  double findLone(double next) const {
    double earlier = next;
    for (const VNKStripThing* line : rest_) {
      if (line->para < 0 || line->from < next - kHair) continue;
      if (line->from > next + kHair) break;
      std::vector<double> above;
      int below = 0;
      double before = -HUGE_VAL;
      for (const VNKStripThing* each : all_) {
        if (each->para != line->para || each->from < std::max(begin_ - kHair, before + kHair)) continue;
        before = each->from;
        if (each->from < next - kHair)
          above.push_back(before);
        else
          ++below;
      }
      const int few = habits_.feet ? line->together : 2, own = static_cast<int>(above.size());
      // Browsers rather leave the last lines alone than the first ones.
      const int stay = own < few ? 0 : std::max(own - std::max(few - below, 0), habits_.feet ? few : 1);
      if (own > stay && !(own < few ? fits_ || habits_.first : habits_.last))
        earlier = std::min(earlier, above[static_cast<std::size_t>(stay)]);
    }
    return earlier;
  }

  // Returns where the next page begins.
  double fill(double next) {
    constexpr double kMargin = 40;  // points; more white than that is no margin, and doesn't go
    Things over;
    double last = begin_;
    for (VNKStripThing* each : rest_) {
      const bool belongs = isBelow(*each, next) && (each->needs == HUGE_VAL || !staysBeside(*each, over));
      if (belongs) {
        over.push_back(each);
        continue;
      }
      each->page = each->last = static_cast<int>(begins_.size()) - 1;
      each->at = each->from - begin_;
      each->end = each->to - begin_;
      last = std::max(last, each->to);
    }
    rest_ = std::move(over);
    if (rest_.empty()) return HUGE_VAL;
    VNKStripThing& first = *rest_.front();
    if (first.begins) return first.from - first.inset;
    if (first.blanks > 0) first.inset = findBlankOver(first);
    if (first.blanks == 0 && first.inset == 0 && first.from > end() && first.from - last > kMargin) return end();
    const double white = first.inset > 0 ? first.inset : findRowHead(first);
    return std::min(first.from - white, next);  // or with the box around it
  }

  // The white between the text of a row and the line above it, where its table goes on on the next page.
  double findRowHead(const VNKStripThing& first) const {
    if (habits_.feet || habits_.rules || first.kind != VNKStripKind::Line) return 0;
    const VNKStripThing* head = nullptr;
    for (const VNKStripThing* each : all_) {
      if (each->from > first.from + kVNKNodeThin) break;
      if (each != &first && overlapX(*each, first)) head = each;
    }
    if (!head || !vnkStripIsRule(*head) || head->from > first.from - kHair) return 0;
    const bool goesOn = std::ranges::any_of(grounds_, [&](const VNKStripThing* side) {
      return isUprightAt(*side, *head) && side->from < head->from - kVNKNodeThin && side->to > first.from;
    });
    return goesOn ? first.from - head->from : 0;
  }

  // Blank lines have room on the page above, or go along with all that is behind them.
  double findBlankOver(const VNKStripThing& first) const {
    int over = first.blanks;
    const auto whiteOf = [&first](int lines) { return first.blank * lines / first.blanks; };
    while (over > 0 && first.from - whiteOf(over) + first.line < end() + kHair) --over;
    return whiteOf(over);
  }

  // In another column than all that has no room.
  bool staysBeside(const VNKStripThing& thing, const Things& over) const {
    return thing.to - thing.spare < end() + kHair && !over.empty() &&
           std::ranges::none_of(over, [&thing](const auto* each) {
             return overlapX(*each, thing) || areLevel(*each, thing) || areInOneFrame(*each, thing) ||
                    (thing.para >= 0 && each->para == thing.para);
           });
  }

  // From its first content to its last, and as far as it goes on without any.
  void place(VNKStripThing& ground) const {
    const auto lastBegin = [this](double from) {
      const auto behind = std::ranges::find_if(begins_, [from](double begin) { return begin > from + kHair; });
      return std::max<int>(static_cast<int>(behind - begins_.begin()) - 1, 0);
    };
    ground.page = ground.last = lastBegin(ground.from);
    const auto begin = std::ranges::upper_bound(all_, ground.from - kHair, {}, &VNKStripThing::from);
    for (auto each = begin; each != all_.end() && (*each)->from < ground.to + kHair; ++each)
      if ((*each)->to < ground.to + kHair && (*each)->left > ground.left - kHair &&
          (*each)->right < ground.right + kHair)
        ground.last = std::max(ground.last, (*each)->page);
    while (ground.to - begins_[static_cast<std::size_t>(ground.last)] >
               heightOf(static_cast<std::size_t>(ground.last)) + kHair &&
           ground.last + 1 < std::ssize(begins_))
      ++ground.last;
    ground.at = ground.from - begins_[static_cast<std::size_t>(ground.page)];
    const auto last = static_cast<std::size_t>(ground.last);
    ground.end = ground.footless ? heightOf(last) : std::min(ground.to - begins_[last], heightOf(last));
  }

  const std::vector<double>& heights_;
  VNKStripHabits habits_;
  std::unordered_map<const VNKStripThing*, double> feet_;  ///< of the boxes that end with a thing
  bool fits_ = false;            ///< what begins the next page has room itself, but not the foot of its box
  double begin_ = 0, head_ = 0;  ///< of the page, and of what stands first on it, room or not
  std::vector<double> begins_;   ///< of the pages
  Things all_, rest_, grounds_;
};

}  // namespace

// The last columns are as low as they can be. Of those that are equally low the first ones have more lines.
static std::vector<double> cutLevel(std::vector<VNKStripThing>& things, std::vector<double> heights,
                                    VNKStripHabits habits, std::size_t count) {
  constexpr double kExact = 0.2, kRounded = 0.3;  // points; the latter: between columns of as many lines
  const auto level = static_cast<std::size_t>(habits.level), first = (count - 1) / level * level;
  while (heights.size() < first + level) heights.push_back(heights.back());
  heights.resize(first + level + 1);
  const auto cut = [&](double height) {
    std::vector<double> lower = heights;
    for (std::size_t i = first; i < lower.size(); ++i) lower[i] = std::min(heights[i], height);
    return Cutter(things, lower, habits).Run();
  };
  double least = 0, most = *std::max_element(heights.begin() + static_cast<std::ptrdiff_t>(first), heights.end());
  while (most - least > kExact) {
    const double middle = (least + most) / 2;
    (cut(middle).size() > first + level ? least : most) = middle;
  }
  return cut(most + kRounded);
}

std::vector<double> vnkStripCut(std::vector<VNKStripThing>& things, const std::vector<double>& heights,
                                VNKStripHabits habits) {
  std::vector<double> begins = Cutter(things, heights, habits).Run();
  return habits.level > 0 && !begins.empty() ? cutLevel(things, heights, habits, begins.size()) : begins;
}
