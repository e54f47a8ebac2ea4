#include "corvan2/flow/net/waysathome.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "corvan2/flow/frames/showstory.h"
#include "corvan2/flow/net/framewhite.h"
#include "corvan2/flow/net/nearwhite.h"
#include "corvan2/flow/net/whitebelow.h"
#include "corvan2/flow/state/flowtext.h"
#include "corvan2/flow/state/pagekinds.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/namedmarks.h"
#include "corvan2/page/basics/rules.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dkautofit.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dkreflow.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlshow.h"
#include "global/vnkerror.h"

// Whether its author broke none of its paragraphs.
static bool isSingle(const DKTLStory& story) {
  if (story.flow && !story.flow->first.empty()) return std::ranges::all_of(story.flow->first, &VNKFlowMark::begins);
  return std::ranges::all_of(story.lines, [](const DKTLLine& line) { return line.flags & DKTL_LINE_FIRST; });
}

// Whether its row may stay as high as the last edit has made it: nothing else has been done for the text.
static bool mayStayGrown(DKTLStory& story) {
  if (dkTLCheckEditable(story)) return vnkErrorClear(), false;  // the edit tells why
  return vnkStoryHasWhiteBelow(story) && story.galleys.size() == 1 && !story.freeFoot && story.flow &&
         !vnkStoryIsFittedToForm(story);
}

VNKWaysAtHome::VNKWaysAtHome(DKTLStory& story)
    : story_(story),
      guard_(story),
      staysGrown_(mayStayGrown(story)),
      grown_(staysGrown_ || vnkStoryLowerRow(story)),
      isMap_(vnkPageIsMap(story.galleys.front().page)),
      single_(vnkStoryIsWider(story) || isSingle(story)),
      white_(vnkStoryLeaveWhite(story)),
      fit_(story) {}

// The letters of lines that somebody typed in, as far as these go on beyond something beside them.
static int countBeyond(const DKTLStory& story, const std::function<const VNKNeighbours&()>& findOthers) {
  constexpr double kLetter = 0.5;  // ems
  const auto isTyped = [](const DKTLChar& c) { return (c.flags & DKTL_TYPED) != 0; };
  const auto firstTyped = [&](const DKTLLine& line) {
    const auto begin = story.chars.begin();
    return static_cast<std::uint32_t>(std::find_if(begin + line.first, begin + line.end, isTyped) - begin);
  };
  // What its author wrote behind them may have stood beyond tick boxes before.
  const auto behindTyped = [&](const DKTLLine& line) {
    std::uint32_t end = line.end;
    while (end > line.first && !isTyped(story.chars[end - 1])) --end;
    return end;
  };
  if (std::ranges::none_of(story.chars, isTyped)) return 0;
  const VNKNeighbours& others = findOthers();
  double beyond = 0;
  for (const DKTLLine& line : story.lines) {
    const std::uint32_t typed = firstTyped(line);
    if (typed == line.end || line.flags & DKTL_LINE_OVERSET) continue;
    const auto extent = dkTLLineGetExtent(story, line, typed, behindTyped(line));
    const double from = extent.left, right = std::min(extent.right, line.x + line.width);  // without the last blank
    double wall = right;
    for (const Rect& each : others.drawn)
      if (each.left > from && each.height() > each.width() && vnkStandsBeside(line, each))
        wall = std::min(wall, each.left);
    beyond += (right - wall) / (kLetter * static_cast<double>(line.size));
  }
  return static_cast<int>(std::ceil(beyond));
}

// The letters of new lines that stand below a line which its author had below the text, such as that of its cell.
static int countBelowEdge(const DKTLStory& story, const VNKNeighbours& others) {
  constexpr double kLetter = 0.5;  // ems
  const std::vector<VNKFlowMark>& first = story.flow->first;
  if (first.empty()) return 0;
  const double last = first.back().y + story.lines.front().y - first.front().y;  // it may have gone up
  double letters = 0;
  for (const DKTLLine& line : story.lines) {
    const auto parts = [&](const Rect& rule) {
      return rule.height() < kVNKRuleThin && rule.top < last && rule.bottom > line.y &&
             rule.left < line.x + kVNKSamePlace && rule.right > line.x + line.width - kVNKSamePlace;
    };
    if (line.galley == first.back().galley && !(line.flags & DKTL_LINE_OVERSET) && line.y < last - kVNKSamePlace &&
        std::ranges::any_of(others.drawn, parts))
      letters += line.width / (kLetter * static_cast<double>(line.size));
  }
  return static_cast<int>(std::ceil(letters));
}

// Lines that part texts harm, too, where they run between two letters.
VNKHarm VNKWaysAtHome::look() const {
  VNKHarm harm = guard_.Look(story_);
  if (!story_.freeFoot && !isMap_ && story_.galleys.size() == 1)
    harm.crossed += countBeyond(story_, [this]() -> const VNKNeighbours& { return others(); });
  if (!story_.freeFoot && !isMap_ && story_.flow && story_.flow->first.size() < story_.lines.size())
    harm.crossed += countBelowEdge(story_, others());
  return harm;
}

// Found again only when some of them have moved.
const VNKNeighbours& VNKWaysAtHome::others() const {
  const DKTLGalley& galley = story_.galleys.back();
  if (!others_ || othersFree_ || story_.freeFoot) others_ = vnkGalleyFindNeighbours(story_, galley);
  othersFree_ = story_.freeFoot;
  return *others_;
}

bool VNKWaysAtHome::isBetter(const VNKHarm& now, const VNKHarm& before) const {
  // Text that ends before something may have no room there at first, but moves nothing for that.
  if (!clean_ && !story_.freeFoot && before.Beside() && !now.Beside()) return true;
  return clean_ ? !now.Any() : now.Sum() < before.Sum();
}

// Of the last frame.
Rect VNKWaysAtHome::findWhite() const {
  const DKTLGalley& galley = story_.galleys.back();
  return vnkGalleyFindWhite(story_, galley, others());
}

// Above which smaller letters end. Lines that its author set near to what is below them stay there.
double VNKWaysAtHome::findGround() const {
  const double white = findWhite().bottom;
  if (!story_.flow || story_.flow->first.empty() || story_.flow->first.back().galley + 1 != story_.galleys.size())
    return white;
  return std::min(white, vnkStoryFindFoot(story_, story_.flow->first.back()));
}

// What does no less harm is taken back.
int VNKWaysAtHome::tryWay(const Step& way, const Step& back) {
  const int error = vnkStoryBring(story_, way);
  if (error && error != VNK_NOT_IN_SCOPE) return error;
  if (error) vnkErrorClear();
  const VNKHarm now = look();
  if (!error && isBetter(now, harm_)) return harm_ = now, 0;
  if (!error) left_ = now.Sum();
  const int failed = vnkStoryBring(story_, back);
  if (!failed) harm_ = look();
  return failed;
}

int VNKWaysAtHome::takeRowsBack(VNKWhiteFor what) {
  vnkStoryNoteWhite(story_);
  vnkStoryLowerRow(story_);
  vnkStoryRefuseWhite(story_, what);
  others_.reset();
  harm_ = look();
  return 0;
}

constexpr double kAlike = 0.9, kLabel = 2.0 / 3;  // times the size

// Times its own size. People read a form on paper, too; titles may become as small as running text.
double VNKWaysAtHome::getLeastSize() const {
  constexpr double kSmaller = 2.0 / 3, kSmallest = 0.5;  // times the size
  constexpr double kLegible = 5, kEasy = 9;              // points
  const double size = story_.lines.front().size;
  return std::min(std::max({std::min(kSmaller, kEasy / size), kSmallest, kLegible / size}), kAlike);
}

// Where nothing else is left: letters that one can just make out.
double VNKWaysAtHome::getSpeckSize() const {
  constexpr double kSpeck = 4;  // points
  return std::min(kSpeck / static_cast<double>(story_.lines.front().size), 1.0);
}

int VNKWaysAtHome::fitFrame() {
  const DKTLGalley& galley = story_.galleys.back();
  if (!galley.overset || story_.galleys.size() > 1 || vnkGalleyIsGiven(story_, galley)) return 0;
  if (const int error = fit_.Shrink(getLeastSize(), galley.lowest)) return error;
  return story_.galleys.back().overset ? fit_.TakeBack() : 0;
}

int VNKWaysAtHome::fitAtHome(const VNKHarm& first, const std::function<int()>& below) {
  if (const int error = endAbove()) return error;
  const double least = getLeastSize();
  const bool tooLong = story_.flow && story_.chars.size() > story_.flow->tooLongFrom;  // it was tried before
  bool isBelow = false;
  const auto goOnBelow = [&] {
    if (harm_.hidden == 0 || !vnkStoryBeginsLine(story_)) return 0;
    const int error = below();
    isBelow = vnkStoryIsInWhite(story_);
    return error;
  };
  struct {
    std::function<int()> take;
    bool resizes;
    int left = kNotTried;  ///< harm, by itself
  } ways[] = {{[&] { return widen(); }, false},
              {[&] { return fitName(least); }, true},
              {[&] { return reachLower(); }, false},
              {[&] { return shrinkLabel(least); }, true},
              {[&] { return goUp(); }, false},
              {[&] { return closeUp(); }, true},
              {[&] { return shrink(kAlike); }, true},
              {[&] { return growRow(1); }, false},
              {goOnBelow, false},
              {[&] { return goOnBehind(); }, false},
              {[&] { return shrink(least); }, true},
              {[&] { return growRow(least); }, true}};
  // What leaves no harm at all by itself is best. Else all the white is taken together, before letters get smaller yet.
  for (const bool alone : {true, false}) {
    const int before = harm_.Sum();
    for (auto& way : ways) {
      if (!harm_.Any() || isBelow) return 0;
      if (!alone && harm_.Sum() == before && way.left >= before) continue;  // all is as it was when that didn't help
      if (way.resizes && tooLong) continue;
      clean_ = alone || way.resizes;
      left_ = kNotTried;
      if (const int error = way.take()) return error;
      way.left = left_;
    }
  }
  clean_ = false;
  if (harm_.Any() && !tooLong)
    if (const int error = shrink(least)) return error;
  if (harm_.hidden > 0 && story_.flow && !tooLong) story_.flow->tooLongFrom = story_.chars.size();
  const bool hidesMore = harm_.hidden > first.hidden && harm_.Sum() >= first.Sum();
  if (!hidesMore || (story_.leftFree.empty() && !(story_.flow && story_.flow->lowest))) return 0;
  if (const int error = fit_.TakeBack()) return error;
  const int error = vnkStoryBring(story_, vnkStoryBeginAnew);
  harm_ = look();
  return error;
}

int VNKWaysAtHome::goOnBehind() {
  if (harm_.hidden == 0 || story_.galleys.size() > 1 || vnkGalleyIsGiven(story_, story_.galleys.front())) return 0;
  if (const int error = vnkStoryGoOnBehind(story_, others())) return error;
  if (!vnkStoryIsInWhite(story_)) return 0;
  if (const int error = vnkStoryShowInPlace(story_)) return error;
  if (const VNKHarm now = look(); !now.Any()) return harm_ = now, 0;
  vnkStoryLeaveWhite(story_);
  const int error = vnkStoryShowInPlace(story_);
  harm_ = look();
  return error;
}

int VNKWaysAtHome::shrinkToSpecks() {
  return shrink(getSpeckSize());
}

// Where no line can end, such as in an amount: the word gets the white up to its neighbours, and then smaller letters.
int VNKWaysAtHome::fitWord() {
  const DKTLGalley& galley = story_.galleys.front();
  const DKTLLine& line = story_.lines.front();
  // Dots may have led a little beyond the frame before.
  const std::optional<std::vector<DKTLTab>>& tabs = story_.paras.front().props.tabs;
  const bool leads = tabs && std::ranges::any_of(*tabs, [](const DKTLTab& tab) { return tab.leader != 0; });
  if (story_.galleys.size() > 1 || story_.lines.size() > 1 || vnkGalleyIsGiven(story_, galley) || leads ||
      !dkTLStoryHasLongWord(story_))
    return 0;
  if (story_.flow && !story_.flow->first.empty() && line.width < story_.flow->first.front().width + kVNKSamePlace)
    return 0;
  const double apart = kVNKPad * static_cast<double>(line.size), begin = galley.box.left, end = galley.box.right;
  double left = -HUGE_VAL, right = HUGE_VAL;
  for (const std::vector<Rect>* boxes : {&others().texts, &others().drawn})
    for (const Rect& box : *boxes) {
      if (!vnkStandsBeside(line, box)) continue;
      if (box.left > end - kVNKSamePlace) right = std::min(right, box.left - apart);
      if (box.right < begin + kVNKSamePlace) left = std::max(left, box.right + apart);
    }
  if (line.x + line.width < right && line.x > left) return 0;
  const double needed = line.width + kVNKSamePlace - (end - begin);
  DKTLPush wider{std::clamp(begin - left, 0.0, needed), std::clamp(right - end, 0.0, needed)};
  // It begins or ends where it did, as far as there is white.
  if (story_.paras.front().props.align == DKTLAlign::Right)
    wider.right = std::min(wider.right, needed - wider.left);
  else
    wider.left = std::min(wider.left, needed - wider.right);
  if (const int error = vnkStoryBring(story_, [&wider](DKTLStory& story) { return vnkStoryWiden(story, wider); }))
    return error;
  constexpr double kSmallest = 0.5;  // times the size: whoever reads half of an amount takes it for another one
  for (const double least : {getLeastSize(), std::min(getSpeckSize(), kSmallest)})
    if (dkTLStoryHasLongWord(story_))
      if (const int error = fit_.Shrink(least, findGround(), true)) return error;
  harm_ = look();
  return 0;
}

// Its lines don't reach what stands below it: what has no room above that is hidden, until another way finds some.
int VNKWaysAtHome::endAbove() {
  DKTLGalley& galley = story_.galleys.back();
  if (story_.galleys.size() > 1 || vnkGalleyIsGiven(story_, galley)) return 0;
  const std::vector<VNKFlowMark> first = story_.flow ? story_.flow->first : std::vector<VNKFlowMark>();
  if (first.empty() || story_.lines.size() <= first.size()) return 0;
  const double widest = std::ranges::max(first, {}, &VNKFlowMark::width).width, left = story_.lines.front().x;
  const double white = harm_.pressed > 0 ? kVNKPad * first.back().size : 0;
  const VNKFlowMark& last = first.back();
  const double floor = std::min(vnkFindFloor(others(), last.y, left, left + widest) + white,
                                vnkStoryFindFoot(story_, last));  // the author's own lines stay
  if (floor <= galley.lowest || dkTLLineGetBox(story_.lines.back()).bottom > floor) return 0;
  const int error = vnkStoryBring(story_, [floor](DKTLStory& story) {
    if (!story.flow->lowest) story.flow->lowest = story.galleys.back().lowest;
    story.galleys.back().lowest = floor;
    return dkTLReflowFrames(story);
  });
  harm_ = look();
  return error;
}

int VNKWaysAtHome::endBefore() {
  constexpr int kMost = 4;  // times; lines that go on come beside others
  for (int i = 0; i < kMost && harm_.Beside(); ++i) {
    const std::vector<VNKLineStop> beside = vnkStoryFindStops(story_);
    if (beside.empty()) return 0;
    const int before = harm_.Sum();
    const auto way = [&beside](DKTLStory& story) { return vnkStoryLeaveFree(story, beside); };
    const auto back = [](DKTLStory& story) { return vnkStoryForgetFree(story), vnkStoryBreakAnew(story); };
    if (const int error = tryWay(way, back)) return error;
    if (harm_.Sum() >= before) return 0;
  }
  return 0;
}

// Whether each line names an arrow, a tick or a bar at one of its sides. None of them goes down for a longer one.
static bool namesWhatIsBeside(const DKTLStory& story, const VNKNeighbours& others, bool behind) {
  if (!story.flow || story.flow->first.size() < 2) return false;
  const Rect& box = story.galleys.front().box;
  const DKTLAlign align = story.paras.front().props.align;
  const double part = align == DKTLAlign::Centre ? 0.5 : align == DKTLAlign::Right ? 1 : 0;
  std::vector<VNKLabelPlace> labels;
  for (const VNKFlowMark& line : story.flow->first) {
    const double left = box.left + part * (box.width() - line.width);
    labels.push_back({left, left + line.width, line.y, line.size});
  }
  return !vnkFindNamedMarks(labels, others.drawn, behind).empty();
}

// How much wider its frame could get, up to what it needs.
DKTLPush VNKWaysAtHome::findWider() const {
  const DKTLGalley& galley = story_.galleys.front();
  if (story_.galleys.size() > 1 || vnkGalleyIsGiven(story_, galley)) return {};
  double needed = kVNKSamePlace;
  for (std::uint32_t para = 0; para < story_.paras.size(); ++para)
    needed = std::max(needed, vnkParaFindWidth(story_, para) + kVNKSamePlace - galley.box.width());
  const Rect white = findWhite();
  DKTLPush wider{galley.box.left - white.left, std::clamp(white.right - galley.box.right, 0.0, needed)};
  const bool right =
      std::ranges::all_of(story_.paras, [](const DKTLPara& para) { return para.props.align == DKTLAlign::Right; });
  if (right && wider.left > needed) wider.right = 0;  // it ends where it did
  const bool centred =
      std::ranges::all_of(story_.paras, [](const DKTLPara& para) { return para.props.align == DKTLAlign::Centre; });
  // A name goes where its white is, but not the ones above and below it. Labels begin farther away from a drawing.
  const bool alone = story_.paras.size() == 1 && !vnkStoryBeginsWithOthers(story_, others().texts),
             leaves = single_ && (right || alone || namesWhatIsBeside(story_, others(), true));
  if (centred)  // its middle stays where it is
    wider.left = wider.right = std::clamp(std::min(galley.box.left - white.left, wider.right), 0.0, needed / 2);
  else
    wider.left = leaves ? std::min(needed - wider.right, wider.left) : 0;
  return wider;
}

int VNKWaysAtHome::widen() {
  const DKTLPush wider = findWider();
  if (wider.left + wider.right < kVNKSamePlace) return 0;
  return tryWay([&](DKTLStory& story) { return vnkStoryWiden(story, wider); },
                [](DKTLStory& story) { return vnkStoryWiden(story, {}); });
}

// Up to the margin that the page has at its other side: nothing else need stand there, as behind the legend of a chart.
double VNKWaysAtHome::findWhiteBehind() const {
  const DKTLGalley& galley = story_.galleys.front();
  const Rect& paper = galley.page->cropBox;
  double left = galley.box.left, right = HUGE_VAL;
  for (const Rect& text : others().texts) left = std::min(left, text.left);
  for (const std::vector<Rect>* boxes : {&others().texts, &others().drawn})
    for (const Rect& box : *boxes)
      for (const DKTLLine& line : story_.lines)
        if (box.left > line.x && vnkStandsBeside(line, box))
          right = std::min(right, box.left - kVNKApart * static_cast<double>(line.size));
  double needed = 0;
  for (std::uint32_t para = 0; para < story_.paras.size(); ++para)
    needed = std::max(needed, vnkParaFindWidth(story_, para) + kVNKSamePlace - galley.box.width());
  return std::min(needed, std::min(right, paper.right - std::max(left - paper.left, 0.0)) - galley.box.right);
}

// The longer one gets the white and smaller letters together, and all end where they did.
int VNKWaysAtHome::fitName(double least) {
  if (harm_.torn + harm_.hidden == 0 || story_.galleys.size() > 1 || vnkGalleyIsGiven(story_, story_.galleys.front()) ||
      (!namesWhatIsBeside(story_, others(), true) && !namesWhatIsBeside(story_, others(), false)))
    return 0;
  const VNKHarm before = harm_;
  // A line that is hidden meanwhile comes back to where it was seen last, so they go to the side first.
  DKTLPush wider = findWider();
  DKTLGalley& galley = story_.galleys.front();
  if (dkMatrixIsIdentity(galley.turn) && story_.paras.front().props.align == DKTLAlign::Left &&
      namesWhatIsBeside(story_, others(), false))
    wider.right = std::max(wider.right, findWhiteBehind());
  const auto widen = [&wider](DKTLStory& story) { return vnkStoryWiden(story, wider); };
  if (const int error = vnkStoryBring(story_, widen)) return error;
  const double foot = vnkStoryFindFoot(story_, story_.flow->first.back());
  if (!story_.flow->lowest) story_.flow->lowest = galley.lowest;
  galley.lowest = std::max(galley.lowest, foot);
  if (const int error = dkTLReflowFrames(story_)) return error;
  if (const int error = fit_.Shrink(least, foot)) return error;
  harm_ = look();
  if (isBetter(harm_, before)) return 0;
  if (const int error = fit_.TakeBack()) return error;
  const int error = vnkStoryBring(story_, vnkStoryBeginAnew);
  harm_ = look();
  return error;
}

int VNKWaysAtHome::reachLower() {
  const DKTLGalley& galley = story_.galleys.back();
  const double before = galley.lowest;
  if (vnkGalleyIsGiven(story_, galley)) return 0;
  const double lowest = findWhite().bottom, size = story_.lines.back().size;
  if (lowest > before - size / 2) return 0;
  const auto reach = [](double to) {
    return [to](DKTLStory& story) { return story.galleys.back().lowest = to, dkTLReflowFrames(story); };
  };
  return tryWay(reach(lowest), reach(before));
}

// Whether another text stands beside its lines, with no line between them: a label keeps the height of its number, or
// of its box to tick.
static bool isInRow(const DKTLStory& story, const DKTLGalley& galley) {
  constexpr double kBox = 1.4;  // ems that such a box is high at most; cells of that height have one line
  const VNKNeighbours others = vnkGalleyFindNeighbours(story, galley);
  return std::ranges::any_of(story.lines, [&](const DKTLLine& line) {
    const double right = line.x + line.width;
    const auto isParted = [&](const Rect& text) {
      return std::ranges::any_of(others.drawn, [&](const Rect& wall) {
        const double size = line.size;
        return wall.height() > kBox * size && wall.top > line.y && wall.bottom < line.y + size / 2 &&
               wall.right > std::min(text.right, right) - kVNKSamePlace &&
               wall.left < std::max(text.left, line.x) + kVNKSamePlace;
      });
    };
    return std::ranges::any_of(others.texts, [&](const Rect& text) {
      return (text.right < line.x || text.left > right) && vnkStandsBeside(line, text) && !isParted(text);
    });
  });
}

// Where the lines end that part it from what stands at both its sides; HUGE_VAL without any.
static double findTopOfWalls(const DKTLStory& story, const VNKNeighbours& others) {
  const DKTLLine& head = story.lines.front();
  double left = -HUGE_VAL, right = -HUGE_VAL;
  for (const Rect& each : others.drawn) {
    if (each.width() > kVNKRuleThin || each.height() < head.size / 2 || !vnkStandsBeside(head, each)) continue;
    double& top = each.left < head.x ? left : right;
    top = std::max(top, each.top);
  }
  const double top = std::min(left, right);
  return top == -HUGE_VAL ? HUGE_VAL : top;
}

// What stands beside it, such as the number of a form and its year, was drawn for one height of the head. Cards beside
// each other have titles alike, and grow.
static bool isTitleInHead(const DKTLStory& story, const VNKNeighbours& others) {
  constexpr double kLarger = 1.1;  // times the size of the page's text
  const double least = kLarger * vnkPageGetTextSize(story.galleys.front().page);
  const auto isTitle = [&](const DKTLLine& line) {
    const std::uint32_t para = dkTLParaOf(story, line.first);
    return story.paras[para].props.align == DKTLAlign::Centre && dkTLParaGetSize(story, para) > least;
  };
  const auto title = std::ranges::find_if(story.lines, isTitle);
  if (title == story.lines.end()) return false;
  const Rect own = dkTLLineGetBox(*title);
  const auto isBeside = [&](const Rect& text) { return vnkStandsBeside(*title, text) && !rectOverlapX(text, own); };
  return findTopOfWalls(story, others) < HUGE_VAL && std::ranges::any_of(others.texts, isBeside) &&
         std::ranges::none_of(others.texts, [&own](const Rect& text) {
           return vnkIsSamePlace(text.top, own.top) && vnkIsSamePlace(text.bottom, own.bottom);
         });
}

// The small print there, such as the office that a form comes from: a line parts it from the larger title.
static bool isBesideTitleInHead(const DKTLStory& story, const VNKNeighbours& others) {
  constexpr double kHead = 0.2, kLarger = 1.4, kHigh = 3;  // of the page; times its size, and the same for the line
  const DKTLGalley& galley = story.galleys.front();
  const DKTLLine& line = story.lines.front();
  const Rect& sheet = galley.page->cropBox;
  const double size = line.size, high = dkTLLineGetBox(line).height();
  if (!vnkPageHasFields(galley.page) || line.y < sheet.top - kHead * sheet.height()) return false;
  return std::ranges::any_of(others.drawn, [&](const Rect& wall) {
    if (wall.width() > kVNKRuleThin || wall.height() < kHigh * size || !vnkStandsBeside(line, wall)) return false;
    const bool behind = wall.left > line.x;
    return std::ranges::any_of(others.texts, [&](const Rect& text) {
      return text.height() > kLarger * high && text.bottom > wall.bottom && text.bottom < wall.top &&
             (behind ? text.left > wall.right : text.right < wall.left);
    });
  });
}

bool VNKWaysAtHome::isInHead() const {
  return isTitleInHead(story_, others()) || isBesideTitleInHead(story_, others());
}

int VNKWaysAtHome::shrinkLabel(double least) {
  if (isInHead()) return shrink(least);
  return isLabelOfForm() ? shrink(std::max(least, kLabel)) : 0;
}

// A few words: people know a form by its places, and wouldn't have all of it go down for these.
bool VNKWaysAtHome::isLabelOfForm() const {
  constexpr std::size_t kLines = 2;
  constexpr double kWide = 30;  // ems
  const auto isShort = [](const VNKFlowMark& line) { return line.width < kWide * line.size; };
  return story_.flow && !story_.flow->first.empty() && story_.flow->first.size() <= kLines &&
         std::ranges::all_of(story_.flow->first, isShort) && vnkPageIsForm(story_.galleys.front().page);
}

int VNKWaysAtHome::goUp() {
  const DKTLGalley& galley = story_.galleys.front();
  if (story_.galleys.size() > 1 || !(galley.cell || vnkPageHasFields(galley.page))) return 0;
  const double lacking = galley.lowest - dkTLLineGetBox(story_.lines.back()).bottom,
               top = std::min(findWhite().top, findTopOfWalls(story_, others())),
               by = std::min(lacking, top - vnkGalleyGetCapitals(story_, galley));
  if (by < kVNKSamePlace || isInRow(story_, galley)) return 0;
  return tryWay([by](DKTLStory& story) { return vnkStoryRaise(story, by); }, vnkStoryComeDown);
}

// The edge of what stands next below its row; nothing where that can't go down.
std::optional<double> VNKWaysAtHome::findRowFloor() const {
  const DKTLGalley& galley = story_.galleys.front();
  if (!clean_ || story_.galleys.size() > 1 || !vnkGalleyIsSquare(galley) || vnkGalleyIsGiven(story_, galley) ||
      story_.freeFoot || !story_.flow || story_.flow->first.empty() || harm_.hidden == 0)
    return {};
  const double next = vnkFindFloor(others(), story_.flow->first.back().y, galley.box.left, galley.box.right);
  return std::max(next + kVNKPad / 2 * story_.lines.front().size, findWhite().bottom);
}

// Whether its lines have hardly a word, but had more.
bool VNKWaysAtHome::isShredded() const {
  constexpr double kWord = 4, kLess = 0.5;  // letters in a line; of what its author's had
  if (story_.lines.size() < 3) return false;
  double letters = 0, old = 0;
  for (const DKTLChar& c : story_.chars) {
    if (c.flags & (DKTL_BLANK | DKTL_PARA_END | DKTL_LINE_BREAK)) continue;
    ++letters;
    old += !(c.flags & DKTL_TYPED);
  }
  const double perLine = letters / static_cast<double>(story_.lines.size());
  return perLine < kWord && perLine < kLess * old / static_cast<double>(story_.flow->first.size());
}

// What stands below it goes down, as far as white below that can give room. Where there is too little, letters get
// smaller as well, down to `least` times their size.
int VNKWaysAtHome::growRow(double least) {
  constexpr double kMost = 9, kBetweenRows = 0.3;  // ems
  constexpr double kSpare = 0.5;                   // points
  const std::optional<double> floor = findRowFloor();
  if (!floor || (least < 1 && tooDeep_)) return 0;
  DKTLGalley& galley = story_.galleys.front();
  const DKTLGalley before = galley;
  const double size = story_.lines.front().size, deepest = before.lowest - kMost * size;
  const auto reach = [&](double lowest) {
    galley.lowest = lowest;
    return dkTLReflowFrames(story_);
  };
  if (least < 1) {
    const double ground = std::max(*floor - vnkStoryGetSpareWhite(story_) + 2 * kSpare, deepest),
                 top = vnkGalleyGetCapitals(story_, galley);
    if (ground > *floor - 2 * kSpare || top - ground < least * least * (top - grownTo_)) return 0;
    if (const int error = reach(ground)) return error;
    if (const int error = fit_.ShrinkOnly(least, ground)) return error;
  } else if (const int error = reach(deepest)) {
    return error;
  }
  const auto goBack = [&] {
    if (const int error = fit_.TakeBackOnly()) return error;
    galley.box.bottom = before.box.bottom, galley.foot = before.foot, galley.filled = before.filled;
    return reach(before.lowest);
  };
  const double foot = dkTLLineGetBox(story_.lines.back()).bottom - kSpare;
  if (least == 1) grownTo_ = foot, tooDeep_ = galley.overset;
  // Rows that touch each other are hard to read.
  const auto takeWhite = [&](double more) {
    return vnkStoryTakeWhiteBelow(story_, vnkStoryFindEditedBase(story_), *floor - foot + more);
  };
  if (galley.overset || foot >= *floor || isShredded() || !(takeWhite(kBetweenRows * size) || takeWhite(0)))
    return goBack();
  const std::optional<double> lowest = story_.flow->lowest;
  if (!lowest) story_.flow->lowest = before.lowest;
  const int error = vnkStoryShowInPlace(story_);
  others_.reset();
  const VNKHarm now = look();
  if (!error && isBetter(now, harm_)) return harm_ = now, 0;
  if (const int failed = takeRowsBack(VNKWhiteFor::Row)) return failed;
  story_.flow->lowest = lowest;
  if (const int failed = goBack()) return failed;
  if (const int failed = vnkStoryShowInPlace(story_)) return failed;
  harm_ = look();
  return error;
}

// A narrow cell, below which there is no room for a line of its own: its row gets as high as smaller letters need.
int VNKWaysAtHome::growNarrowRow() {
  constexpr double kAll = 1e5;  // points; that is refused, but tells how much there is
  if (!tooDeep_) return 0;
  if (const int error = fit_.TakeBack()) return error;
  harm_ = look();
  vnkStoryTakeWhiteBelow(story_, vnkStoryFindEditedBase(story_), kAll);
  tooDeep_ = false;
  clean_ = true;
  const int error = growRow(getLeastSize());
  clean_ = false;
  return error;
}

static bool isTyped(const DKTLStory& story, std::uint32_t para) {
  return std::any_of(story.chars.begin() + dkTLParaStart(story, para), story.chars.begin() + story.paras[para].end,
                     [](const DKTLChar& c) { return (c.flags & DKTL_TYPED) != 0; });
}

// A frame may reach over something beside its lines. Smaller letters would go on there.
int VNKWaysAtHome::endAtWhite() {
  constexpr double kLeast = 0.5;  // of its width
  const DKTLGalley& galley = story_.galleys.front();
  if (story_.galleys.size() > 1 || vnkGalleyIsGiven(story_, galley) || vnkStoryIsWider(story_)) return 0;
  const double over = galley.box.right - findWhite().right;
  if (over < kVNKSamePlace || galley.box.width() - over < kLeast * galley.box.width()) return 0;
  // Other paragraphs would break, and not come back as they were.
  const auto breaks = [this, edge = galley.box.right - over](const DKTLLine& line) {
    return line.x + line.width > edge + kVNKSamePlace && !isTyped(story_, dkTLParaOf(story_, line.first));
  };
  if (std::ranges::any_of(story_.lines, breaks)) return 0;
  return vnkStoryBring(story_, [over](DKTLStory& story) {
    vnkStoryForgetFree(story);
    return vnkStoryWiden(story, {0, -over});
  });
}

// Not where lines keep the height of something: a number, a field, a box to tick.
int VNKWaysAtHome::closeUp() {
  constexpr double kRow = 2.5;  // ems; what is higher stands beside several lines
  if (story_.paras.size() < 2) return 0;
  const VNKNeighbours& neighbours = others();
  const double ground = findGround();
  const auto isHeld = [&](const DKTLLine& line) {
    if (line.y < ground) return false;  // it has yet to come up
    const double foot = dkTLLineGetBox(line).bottom;
    const auto isBeside = [&](const Rect& box) {
      return (box.left > line.x + line.width || box.right < line.x) && box.height() < kRow * line.size &&
             vnkStandsBeside(line, box);
    };
    return std::ranges::any_of(neighbours.drawn, isBeside) ||
           std::ranges::any_of(neighbours.texts,
                               [&](const Rect& text) { return vnkIsSamePlace(text.bottom, foot) && isBeside(text); });
  };
  if (std::any_of(story_.lines.begin() + 1, story_.lines.end(), isHeld)) return 0;
  const VNKHarm before = harm_;
  if (const int error = fit_.CloseUp(ground)) return error;
  harm_ = look();
  if (isBetter(harm_, before)) return 0;
  const int error = fit_.TakeBack();
  harm_ = look();
  return error;
}

// Smaller letters may bring a centred line back to the sign before it, which keeps its place.
int VNKWaysAtHome::shrinkBeside(double least, const VNKHarm& before, std::vector<VNKLineStop> beside) {
  const auto isCentred = [this](const VNKLineStop& each) {
    return story_.paras[dkTLParaOf(story_, each.first)].props.align == DKTLAlign::Centre;
  };
  if (!story_.leftFree.empty() || std::ranges::none_of(beside, isCentred)) return 0;
  const auto way = [&](DKTLStory& story) {
    for (VNKLineStop& each : beside) each.from.x = story.lines[dkTLLineOf(story, {each.first})].x;  // the sign stays
    return vnkStoryLeaveFree(story, beside);
  };
  if (const int error = vnkStoryBring(story_, way)) return error;
  if (const int error = fit_.Shrink(least, findGround())) return error;
  harm_ = look();
  if (isBetter(harm_, before)) return 0;
  if (const int error = fit_.TakeBack()) return error;
  return vnkStoryBring(story_, [](DKTLStory& story) { return vnkStoryForgetFree(story), vnkStoryBreakAnew(story); });
}

int VNKWaysAtHome::shrink(double least) {
  const VNKHarm before = harm_;
  const std::vector<Rect> left = story_.leftFree;  // the narrower frame does without these
  const auto widenAgain = [&left](DKTLStory& story) {
    if (const int error = vnkStoryWiden(story, {})) return error;
    DKTLGalley& galley = story.galleys.front();
    galley.around.insert(galley.around.end() - galley.boxesOver, left.begin(), left.end());
    story.leftFree = left;
    return left.empty() ? 0 : vnkStoryBreakAnew(story);
  };
  const auto isNarrower = [this] { return dkTLGalleyGetWider(story_.galleys.front()).right < 0; };
  if (const int error = endAtWhite()) return error;
  for (const bool narrower : {true, false}) {
    if (narrower && !isNarrower()) continue;
    if (const int error = fit_.Shrink(least, findGround())) return error;
    harm_ = look();
    if (isBetter(harm_, before)) return 0;
    const std::vector<VNKLineStop> beside = harm_.Beside() ? vnkStoryFindStops(story_) : std::vector<VNKLineStop>();
    if (const int error = fit_.TakeBack()) return error;
    if (const int error = shrinkBeside(least, before, beside)) return error;
    if (isBetter(harm_, before)) return 0;
    if (!narrower) break;
    if (const int error = vnkStoryBring(story_, widenAgain)) return error;
  }
  harm_ = look();
  return 0;
}
