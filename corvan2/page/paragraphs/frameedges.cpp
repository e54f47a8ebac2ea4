#include "corvan2/page/paragraphs/frameedges.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <optional>
#include <set>
#include <tuple>
#include <utility>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/paragraphs/entrylines.h"
#include "corvan2/page/paragraphs/headtitles.h"
#include "corvan2/page/paragraphs/linebegins.h"
#include "corvan2/page/paragraphs/lineblanks.h"
#include "dkd/document/dkpage.h"
#include "dkd/document/dksettings.h"
#include "dkd/layout/dkwordparts.h"
#include "global/ichartype.h"
#include "global/vnkmiddle.h"

namespace {

constexpr double kHangs = 0.3;      // ems that a hyphen or a full stop may hang over the edge of justified text
constexpr double kLongestWord = 6;  // ems; more room tells nothing of the edge
constexpr double kNarrowest = 12;   // ems of running text; shorter lines are entries of a list
constexpr double kTitle = 4;        // ems before and behind the title of a table
constexpr double kOffMiddle = 0.1;  // of that white

}  // namespace

VNKFrameEdges::VNKFrameEdges(const VNKParaFacts& facts, VNKGalley& galley)
    : facts_(facts), galley_(galley), room_(facts.cells.Get(galley)) {
  Rect& box = galley.box;
  if (room_) {
    if (!facts.beside.HasTextBeforeInCell(galley)) box.left = std::min(box.left, room_->left);
    edge_ = std::max(std::min(room_->right, facts.beside.FindInCell(galley)), box.right);
  } else {
    // Two lines in a card or panel say little of it: that shows how far they could have gone.
    constexpr std::size_t kFew = 2;
    const double shape = facts.beside.FindInShape(galley);
    const bool told = galley.lines.size() == kFew && !line(1).lower && vnkIsSamePlace(line(0).left, line(1).left) &&
                      shape < HUGE_VAL && !facts.linesAround.edge();
    edge_ = facts.columns.Keep(galley, std::min({told ? std::max(findEdge(), shape) : findEdge(), shape,
                                                 facts.beside.FindRight(galley), facts.beside.FindPicture(galley)}));
  }
  if (galley.place.isZone()) limit_ = vnkGalleyGetZone(facts.page, galley).right;
  edge_ = std::min(edge_, std::max(limit_, box.right));
}

void VNKFrameEdges::GiveRoom(bool verses) {
  Rect& box = galley_.box;
  std::optional<std::pair<double, double>> middle;
  if (const Rect* picture = facts_.beside.FindCaptioned(galley_))
    middle = {picture->left, picture->right};
  else if (galley_.lines.size() == 1)
    middle = vnkLineFindHead(facts_.page, line(0), facts_.around.size);
  if (middle) {
    std::tie(box.left, box.right) = *middle;
    DKTLParaProps& props = galley_.paras.front().props;
    props.align = DKTLAlign::Centre;
    props.start = props.first = props.end = 0;
    return;
  }
  box.right = std::max(edge_, box.left);
  // A title and what stands below it have one middle, wherever their cell has its own.
  const auto isOfTitle = [this](std::uint32_t i) {
    return vnkLineIsInMiddleOfTitle(facts_.page, facts_.page.lines[i], facts_.around.size);
  };
  const auto isCentred = [](const VNKPara& para) { return para.props.align == DKTLAlign::Centre; };
  const bool cell =
      room_ && !(std::ranges::all_of(galley_.paras, isCentred) && std::ranges::all_of(galley_.lines, isOfTitle));
  if (cell) {
    alignInCell();
    takeWhiteBehind();
  } else {
    keepMiddle();
    widen();
    if (verses) widenVerses();
  }
  box.right = std::min(box.right, std::max(limit_, edge_));
  if (!cell) setIn();
  if (facts_.browser.isTold() && !(cell && facts_.browser.IsInTable(line(0)))) setAsBrowser();
}

// Each paragraph has a box of its own, and the frame holds them all.
void VNKFrameEdges::setAsBrowser() {
  if (!galley_.around.empty()) return;
  const double left = facts_.beside.FindLeft(galley_), right = facts_.beside.FindRight(galley_);
  const double width = galley_.box.width(), edge = galley_.box.right;
  std::vector<std::pair<double, double>> places;  // of each paragraph
  double justified = 0;                           // where those end that tell
  for (const VNKPara& para : galley_.paras)
    if (para.props.align == DKTLAlign::Justify && para.end - para.first > 1)
      justified = std::max(justified, line(para.first).right);
  const auto isWithin = [&](std::uint32_t i) { return facts_.page.lines[i].right < justified + kVNKSamePlace; };
  for (const VNKPara& para : galley_.paras) {
    const std::span<const std::uint32_t> lines = std::span(galley_.lines).subspan(para.first, para.end - para.first);
    const VNKLine& head = line(para.first);
    if (para.props.align == DKTLAlign::Justify && lines.size() > 1) {
      places.emplace_back(galley_.box.left, head.right);
    } else if (para.props.align == DKTLAlign::Left && justified > 0 && std::ranges::all_of(lines, isWithin)) {
      places.emplace_back(galley_.box.left, justified);
    } else if ((para.props.align == DKTLAlign::Left || para.props.align == DKTLAlign::Justify) &&
               !para.props.keepLines) {
      places.emplace_back(galley_.box.left, facts_.browser.FindEdge(lines, facts_.linesAround, false, edge, right));
    } else if (para.props.align == DKTLAlign::Centre) {
      const double middle = (head.left + head.right) / 2, free = 2 * std::min(right - middle, middle - left);
      const double half = facts_.browser.FindEdge(lines, facts_.linesAround, true, width, free) / 2;
      places.emplace_back(middle - half, middle + half);
    } else {
      places.emplace_back(galley_.box.left, 0);
    }
  }
  double most = 0, least = galley_.box.left;
  for (const auto& [from, to] : places) least = std::min(least, from), most = std::max(most, to);
  if (most == 0) return;
  const auto isCentred = [](const VNKPara& para) { return para.props.align == DKTLAlign::Centre; };
  // Items of a list may begin a page, and what comes to them from the page before begins elsewhere.
  const double first = facts_.linesAround.first();
  if (std::ranges::all_of(galley_.paras, isCentred))
    galley_.box.left = least = std::ranges::min_element(places)->first;
  else if (first < least && first > left && !vnkGalleyFindShape(facts_.page, galley_))
    least = first;
  moveLeft(least);
  for (std::size_t i = 0; i < places.size(); ++i)
    if (places[i].second == 0) most = std::max(most, galley_.box.right);
  galley_.box.right = most;
  setIn();
  for (std::size_t i = 0; i < places.size(); ++i) {
    if (places[i].second == 0) continue;
    DKTLParaProps& props = galley_.paras[i].props;
    props.end = most - places[i].second;
    if (props.align == DKTLAlign::Centre) props.start = props.first = places[i].first - least;
  }
}

// The text of a row begins behind its number, however dots fill its cell. Amounts stand behind a number, too.
bool VNKFrameEdges::isOfRow(const VNKLine& head) const {
  constexpr std::ptrdiff_t kFewest = 4;  // dots that lead on to a box
  const istr text = vnkLineText(facts_.page, head);
  if (!vnkHasLetter(text)) return false;
  const std::size_t last = text.find_last_not_of(u". ");
  return facts_.rows.IsCounted(head) ||
         (!facts_.page.fields.empty() &&
          std::count(text.begin() + static_cast<std::ptrdiff_t>(last), text.end(), u'.') >= kFewest);
}

// Short lines show how they are set by those above and below them.
void VNKFrameEdges::alignInCell() {
  const double same = kVNKAligned * line(0).size;
  const VNKInset& inset = *room_->inset;
  // Digits below each other begin at one place, too, but far from the left.
  const bool right = inset.mostRight - inset.right < same &&
                     (inset.mostLeft - inset.left > 2 * same || inset.left > 4 * std::max(inset.right, same));
  const bool ruled = facts_.page.grids[static_cast<std::size_t>(galley_.place.grid)].ruled;
  const bool spread = inset.mostLeft - inset.left > 2 * same || (ruled && inset.lines > 1 && inset.left > 4 * same);
  const bool centred = !right && ((inset.offMiddle < same && spread) || (!ruled && inset.HaveOneMiddle(same)));
  for (VNKPara& para : galley_.paras) {
    if (isOfRow(line(para.first))) continue;
    if (para.end - para.first > 1 && !right && !centred) {
      double end = 0;
      for (std::size_t i = para.first; i < para.end; ++i) end = std::max(end, line(i).right);
      const bool full = para.end - para.first > 2 && room_->right - end < same;
      if (para.props.align == DKTLAlign::Justify && !full) para.props.align = DKTLAlign::Left;
      continue;
    }
    // Alone it may stand at the right, as a sum does.
    const VNKLine& only = line(para.first);
    const double before = only.left - room_->left, behind = room_->right - only.right;
    const bool alone = inset.lines == 1 || !(inset.mostLeft - inset.left < same);
    // The only amount below a heading may have more white behind it.
    const bool endsBelow = !ruled && inset.lines == 1 && facts_.tables.GetAlignAmongOthers(only) == DKTLAlign::Right;
    const bool figure = !right && facts_.figures.EndsAtRight(only);
    // The blanks of a title that was centred push it a little aside.
    const bool nearMiddle = ruled && inset.lines == 1 && std::min(before, behind) > kTitle * only.size &&
                            std::abs(before - behind) < kOffMiddle * (before + behind);
    if (right || figure || endsBelow || (alone && behind < same && before > 4 * same))
      para.props.align = DKTLAlign::Right;
    else if ((centred || (alone && std::abs(before - behind) < same && before > 4 * same) || nearMiddle) &&
             !vnkLineBeginsWithNext(facts_.page, galley_, only))
      para.props.align = DKTLAlign::Centre;
    else if (std::exchange(para.props.align, DKTLAlign::Left) != DKTLAlign::Left) {
      para.props.start = para.props.first = only.left - galley_.box.left;
      para.props.end = 0;
    }
    if (para.props.align == DKTLAlign::Left) continue;
    const double cut = std::max(room_->right - galley_.box.right, 0.0);  // by what stands in the cell behind it
    para.props.start = para.props.first = para.props.align == DKTLAlign::Centre ? cut : 0;
    para.props.end = para.props.align == DKTLAlign::Right ? std::max(behind - cut, 0.0) : 0;
    if (!nearMiddle || para.props.align != DKTLAlign::Centre) continue;
    para.props.start = para.props.first = cut + std::max(before - behind, 0.0);
    para.props.end = std::max(behind - before, 0.0);
  }
}

// Lists below each other, with a heading above each, may be read as one table. Their columns needn't be the same.
// Returns the baselines of the headings above and below the text.
std::pair<double, double> VNKFrameEdges::findHeadingsAround() const {
  constexpr double kLarger = 1.1;  // times the size of the text
  std::pair<double, double> found{HUGE_VAL, -HUGE_VAL};
  const VNKLine& own = line(0);
  const auto isOfTable = [this](const VNKLine& each) { return each.place.grid == galley_.place.grid; };
  for (const VNKLine& each : facts_.page.lines) {
    const bool stands = each.size > kLarger * own.size || (each.bold && !own.bold);
    if (!isOfTable(each) || !stands || each.base >= found.first || each.base <= found.second) continue;
    const auto isBeside = [&](const VNKLine& other) {
      return &other != &each && isOfTable(other) && vnkIsInRow(other.base, each.base, each.size);
    };
    if (std::ranges::any_of(facts_.page.lines, isBeside)) continue;
    (each.base > own.base ? found.first : found.second) = each.base;
  }
  return found;
}

// The last column of a table without lines may be as wide as what is drawn across it, or as the text of its page.
void VNKFrameEdges::takeWhiteBehind() {
  constexpr double kApart = 1, kNear = 4;  // ems; points
  const VNKGrid& grid = facts_.page.grids[static_cast<std::size_t>(galley_.place.grid)];
  const VNKGridCell& cell = vnkPageGetCell(facts_.page, galley_.place);
  const auto isLeft = [](const VNKPara& para) { return para.props.align == DKTLAlign::Left; };
  const auto isRight = [](const VNKPara& para) { return para.props.align == DKTLAlign::Right; };
  if (!grid.ruled && std::ranges::all_of(galley_.paras, isRight))
    galley_.box.left =
        std::min(galley_.box.left, std::max(facts_.beside.FindLeft(galley_), facts_.margins[galley_.turn].left));
  if (grid.ruled || !std::ranges::all_of(galley_.paras, isLeft)) return;
  if (cell.column + cell.columnSpan + 1 < std::ssize(grid.columns)) {  // what stands behind it may end at the right
    const auto [above, below] = findHeadingsAround();
    double begin = HUGE_VAL;
    for (const VNKLine& line : facts_.page.lines)
      if (line.place.grid == galley_.place.grid && line.left > cell.box.right - 1 && line.base < above &&
          line.base > below)
        begin = std::min(begin, line.left);
    if (begin < HUGE_VAL) galley_.box.right = std::max(galley_.box.right, begin - kApart * line(0).size);
    return;
  }
  double drawn = 0, text = 0, free = HUGE_VAL;
  const auto isAcross = [&](const Rect& box) {
    return box.left < grid.columns[1] && box.right > grid.columns.back() - kNear && box.bottom < grid.box.top + kNear &&
           box.top > grid.box.bottom - kNear;
  };
  const VNKObstacles& obstacles = vnkPageGetObstacles(facts_.page, galley_.turn);
  for (const Rect& rule : obstacles.rules)
    if (isAcross(rule)) drawn = std::max(drawn, rule.right - kNear);
  for (const Rect& ground : obstacles.pictures)
    if (isAcross(ground)) drawn = std::max(drawn, ground.right - kNear);
  for (const VNKLine& line : facts_.page.lines)
    if (!line.running && line.turn == galley_.turn) text = std::max(text, line.right);
  text = std::max(text, facts_.margins[galley_.turn].right);
  const auto standsBeside = [&grid](const Rect& box) {  // the text above and below it may touch it
    return std::min(box.top, grid.box.top) - std::max(box.bottom, grid.box.bottom) > kNear;
  };
  for (const VNKBeside::Ink& ink : facts_.beside.inks())  // what begins before the column is the ground of its cells
    if (ink.turn == galley_.turn && standsBeside(ink.box) && ink.box.right > grid.box.right + 1 &&
        ink.box.left > galley_.box.left)
      free = std::min(free, ink.box.left - kApart * line(0).size);
  const double right = std::min(drawn > 0 ? drawn : text, free);
  galley_.box.right = std::max(galley_.box.right, facts_.columns.Keep(galley_, right));
}

// A few ragged lines may end below each other, though others in their column reach farther, and the next words would
// have gone over the margin, too.
bool VNKFrameEdges::endsByChance(double edge) const {
  constexpr std::ptrdiff_t kFew = 5;
  const auto endsThere = [&](std::uint32_t i) { return vnkIsSamePlace(facts_.page.lines[i].right, edge); };
  if (std::ranges::count_if(galley_.lines, endsThere) > kFew) return false;
  const double margin = facts_.margins[galley_.turn].right, size = line(0).size;
  bool farther = false;
  for (const VNKSurroundings::Extent& extent : findLike()) {
    const double right = extent.right, next = extent.next;
    if (right < edge - kVNKSamePlace) continue;
    if (right > margin + kVNKSamePlace || (next != 0 && next < margin)) return false;
    farther |= right > edge + size;
  }
  return farther && findNextWord(edge) > margin;
}

// Justified lines show the edge, here or on the pages around. A line can run over it where nothing could be parted.
double VNKFrameEdges::findEdge() const {
  std::vector<double> own, around;
  const auto isProgram = [this](std::uint32_t i) { return facts_.page.lines[i].fixed; };  // it runs over any edge
  const auto runsOffSheet = [this, sheet = findSheet().right](std::uint32_t i) {
    return facts_.page.lines[i].right > sheet;  // no line ends there on purpose, unless the page was cropped
  };
  const bool cropped = 2 * std::ranges::count_if(galley_.lines, runsOffSheet) > std::ssize(galley_.lines);
  const auto tellsNothing = [&](std::uint32_t i) { return isProgram(i) || (!cropped && runsOffSheet(i)); };
  const bool none = std::ranges::all_of(galley_.lines, tellsNothing);
  double hangs = kVNKSamePlace;
  for (const std::uint32_t i : galley_.lines) {
    if (!none && tellsNothing(i)) continue;
    own.push_back(facts_.page.lines[i].right - facts_.page.lines[i].hang);
    hangs = std::max(hangs, kHangs * facts_.page.lines[i].size);
  }
  for (const VNKSurroundings::Extent& extent : facts_.linesAround.BeginningAt(galley_.box.left))
    if (std::abs(static_cast<double>(extent.left) - galley_.box.left) < 1)
      around.push_back(static_cast<double>(extent.right));
  std::sort(own.begin(), own.end());
  std::sort(around.begin(), around.end());
  for (const std::optional<double> edge :
       {VNKLinesAround::FindSharedEdge(around), VNKLinesAround::FindSharedEdge(own)}) {
    // Short lines end below each other by chance, while others run on.
    if (!edge || countBeyond(around, *edge + hangs) * 2 > std::ssize(around)) continue;
    if (endsByChance(*edge)) return raggedEdge(own.back());
    if (countBeyond(own, *edge + hangs) * 4 <= std::ssize(own) && !runOn(*edge)) return *edge;
  }
  // Long lines of program text run over the edge at which all other text ends.
  const auto endsWithOthers = [&](double end) { return vnkIsSamePlace(end, *facts_.linesAround.edge()); };
  if (facts_.linesAround.edge() && std::ranges::any_of(own, endsWithOthers) &&
      countBeyond(own, *facts_.linesAround.edge() + hangs) * 4 <= std::ssize(own) && !runOn(*facts_.linesAround.edge()))
    return *facts_.linesAround.edge();
  // A footnote of two lines has one that tells: it ends where all other text does. So do two full lines of a letter,
  // and one with wide blanks.
  const VNKLine& longest =
      facts_.page
          .lines[*std::ranges::max_element(galley_.lines, {}, [this](auto i) { return facts_.page.lines[i].right; })];
  if ((facts_.linesAround.edge() && vnkIsSamePlace(own.back(), *facts_.linesAround.edge())) || doTwoReach(own.back()) ||
      vnkLineIsStretched(facts_.page, longest))
    return own.back();
  return raggedEdge(own.back());
}

// What runs over an edge is a word that nobody could part. Where whole words stand behind it, and hardly a line with
// several words ends there in mid-sentence, lines have more room.
bool VNKFrameEdges::runOn(double edge) const {
  constexpr double kFar = 2;  // ems
  constexpr std::ptrdiff_t kFew = 1;
  constexpr std::size_t kWords = 4;
  const auto endsThere = [&](std::uint32_t i) {
    const VNKLine& each = facts_.page.lines[i];
    return !each.fixed && !each.sentenceEnd && std::abs(each.right - edge) < kHangs * each.size &&
           each.words.size() >= kWords;
  };
  const auto goesOn = [&](std::uint32_t i) {
    const VNKLine& each = facts_.page.lines[i];
    return !each.fixed && !each.tab && std::ranges::any_of(each.words, [&](std::uint32_t at) {
      const VNKWord& word = facts_.page.words[at];
      return !word.blank && (word.gap || word.follows) && word.left > edge + kFar * each.size;
    });
  };
  return std::ranges::any_of(galley_.lines, goesOn) && std::ranges::count_if(galley_.lines, endsThere) <= kFew;
}

std::ptrdiff_t VNKFrameEdges::countBeyond(const std::vector<double>& ends, double edge) {
  return ends.end() - std::ranges::upper_bound(ends, edge);
}

// Ragged lines below each other hardly end at the very same place, unless they are short.
bool VNKFrameEdges::doTwoReach(double edge) const {
  const auto reaches = [&](std::uint32_t i) {
    const VNKLine& each = facts_.page.lines[i];
    return !each.fixed && vnkIsExactly(each.right, edge) && each.right - each.left > kNarrowest * each.size;
  };
  return std::ranges::adjacent_find(galley_.lines, [&](std::uint32_t above, std::uint32_t below) {
           return reaches(above) && reaches(below);
         }) != galley_.lines.end();
}

// Where all is centred, there is as much white at the left as at the right.
void VNKFrameEdges::keepMiddle() {
  const auto isCentred = [](const VNKPara& para) { return para.props.align == DKTLAlign::Centre; };
  if (!std::ranges::all_of(galley_.paras, isCentred)) return;
  std::vector<double> middles;
  double half = 0;
  for (const std::uint32_t i : galley_.lines)
    middles.push_back((facts_.page.lines[i].left + facts_.page.lines[i].right) / 2);
  const double middle = vnkGetMiddle(middles);
  for (const std::uint32_t i : galley_.lines)
    half = std::max({half, middle - facts_.page.lines[i].left, facts_.page.lines[i].right - middle});
  galley_.box.left = middle - half;
  galley_.box.right = middle + half;
}

// What is centred or ends at the right stays there, however far other text of the frame reaches. Program text runs
// over the edge of that, but no farther than the frame has room.
void VNKFrameEdges::setIn() {
  for (VNKPara& para : galley_.paras) {
    if (para.props.keepLines && para.props.end < 0)
      para.props.end = std::min(para.props.end + galley_.box.right - edge_, 0.0);
    if (para.props.align != DKTLAlign::Centre && para.props.align != DKTLAlign::Right) continue;
    double left = HUGE_VAL, right = -HUGE_VAL;
    for (std::size_t i = para.first; i < para.end; ++i) {
      left = std::min(left, line(i).left);
      right = std::max(right, line(i).right);
    }
    const double before = left - galley_.box.left, behind = galley_.box.right - right;
    if (para.props.align == DKTLAlign::Right)
      para.props.end = behind;
    else if (!vnkIsSamePlace(before, behind))
      (before > behind ? para.props.start : para.props.end) = std::abs(before - behind);
    para.props.first = para.props.start;
  }
}

// Titles, labels, cells and program text are as wide as their lines, but people go on typing: they get the room
// around them. Lines beside a shape were broken there, whatever their font.
void VNKFrameEdges::widen() {
  const auto isShort = [this](const VNKPara& para) {
    return para.end - para.first == 1 || para.props.align == DKTLAlign::Centre ||
           (para.props.keepLines && galley_.around.empty());
  };
  if (!std::all_of(galley_.paras.begin(), galley_.paras.end(), isShort)) return;
  if (dkSettings().wrapSingleLines) {
    galley_.box.right = galley_.box.left;
    for (const std::uint32_t i : galley_.lines)
      galley_.box.right = std::max(galley_.box.right, facts_.page.lines[i].right + kVNKSamePlace);
    return;
  }
  const auto hasLeader = [&](std::uint32_t i) { return facts_.page.lines[i].leader; };  // it shows how far lines reach
  if (std::any_of(galley_.lines.begin(), galley_.lines.end(), hasLeader)) return;
  Rect& box = galley_.box;
  double left = std::min(box.left, facts_.linesAround.first()), right = std::max(box.right, facts_.linesAround.last());
  if (facts_.linesAround.edge() && box.right < *facts_.linesAround.edge() + kVNKSamePlace)
    right = *facts_.linesAround.edge();  // a few lines run over it
  // Where no text around shows a column the sheet does, with margins as wide as each other.
  const VNKMargins& margins = facts_.margins[galley_.turn];
  const auto isProgram = [](const VNKPara& para) { return para.props.keepLines; };
  const bool isOpen = facts_.linesAround.CountEndsAt(right) < 2 && std::ranges::none_of(galley_.paras, isProgram);
  left = std::min(left, margins.left);
  if (right - left < findSheet().width() / 2 || isOpen || isInMiddle(findSheet()))
    right = std::max(right, margins.right);
  right -= facts_.tables.GetInset(line(0), margins.left);
  // A date that fills its room may need a little more for other digits.
  constexpr double kDigit = 0.5;    // ems
  constexpr std::size_t kDate = 3;  // lines, with its label
  const auto isLeft = [](const VNKPara& para) { return para.props.align == DKTLAlign::Left; };
  if (galley_.lines.size() <= kDate && box.left > (margins.left + margins.right) / 2 &&
      std::ranges::all_of(galley_.paras, isLeft))
    right = std::max(right, box.right + kDigit * line(0).size);
  right = std::min({right, facts_.beside.FindRight(galley_), facts_.beside.FindPicture(galley_)});
  if (std::ranges::all_of(galley_.paras, isLeft)) right = std::min(right, findBreakOfLike());
  right = facts_.columns.Keep(galley_, right);
  const VNKLinesAround::Column* column = facts_.linesAround.FindColumn(box.left, box.right);
  if (column && isInMiddle({0, column->left, 0, column->right})) {
    left = std::max(left, column->left);
    right = std::max(std::min(right, column->right), box.right);
  }
  const Rect* shape = vnkGalleyFindShape(facts_.page, galley_);
  if (shape) {
    left = std::max(left, shape->left + VNKBeside::kInShape * line(0).size);
    right = std::min(right, facts_.beside.FindInShape(galley_));
  }
  const auto count = [&](DKTLAlign align) {
    return std::count_if(galley_.paras.begin(), galley_.paras.end(),
                         [&](const VNKPara& para) { return para.props.align == align; });
  };
  const auto all = static_cast<std::ptrdiff_t>(galley_.paras.size());
  if (count(DKTLAlign::Right) == all) {
    box.left = std::min(box.left, std::max(left, facts_.beside.FindLeft(galley_)));
  } else if (count(DKTLAlign::Centre) == all) {  // the middle stays where it is
    const double shared = shape ? 0 : findSharedHalf();
    const double free = std::min(std::min(right, facts_.beside.FindRight(galley_)) - box.right,
                                 box.left - std::max(left, facts_.beside.FindLeft(galley_)));
    const double more = std::max(
        0.0, std::min(shared > box.width() / 2 ? shared - box.width() / 2 : free, (findMostWidth() - box.width()) / 2));
    box.left -= more;
    box.right += more;
  } else {  // see setIn
    box.right = std::max(box.right, right);
    if (count(DKTLAlign::Centre) > 0 || count(DKTLAlign::Right) > 0)
      moveLeft(std::max(left, facts_.beside.FindLeft(galley_)));
  }
}

// Texts that begin below each other, in letters of one size, are entries of one list: where some of them break, a short
// one would, too. HUGE_VAL where none does in mid-sentence, or one runs past that place.
double VNKFrameEdges::findBreakOfLike() const {
  constexpr std::size_t kMost = 1000;  // lines; maps have more, and no such lists
  if (facts_.page.lines.size() > kMost) return HUGE_VAL;
  const VNKLine& own = line(0);
  const auto isLike = [&](const VNKLine& each) {
    return each.turn == own.turn && vnkIsSamePlace(each.left, own.left) && vnkIsSameSize(each.size, own.size);
  };
  double longest = galley_.box.right, next = HUGE_VAL;
  for (const VNKLine& each : facts_.page.lines)
    if (isLike(each)) longest = std::max(longest, each.right);
  for (const VNKGalley& galley : facts_.page.galleys)
    for (std::size_t i = 1; &galley != &galley_ && i < galley.lines.size(); ++i) {
      const VNKLine &above = facts_.page.lines[galley.lines[i - 1]], &below = facts_.page.lines[galley.lines[i]];
      if (isLike(above) && isLike(below) && below.lower && !below.label && !above.hyphen && !above.sentenceEnd)
        next = std::min(next, above.right + above.blank + below.firstWord);
    }
  return next == HUGE_VAL || next < longest ? HUGE_VAL : (longest + next) / 2;
}

// They often stand in the middle of a page without any text that shows how wide it is. The addresses of a letter may
// look like verses, but its paragraphs show that.
void VNKFrameEdges::widenVerses() {
  constexpr double kMargin = 0.1;   // of the sheet
  constexpr std::size_t kFull = 3;  // lines
  const auto isFull = [](const VNKPara& para) { return para.end - para.first >= kFull && !para.props.keepLines; };
  if (facts_.linesAround.edge() || std::ranges::any_of(galley_.paras, isFull)) return;
  const Rect sheet = findSheet();
  galley_.box.right =
      std::max(galley_.box.right, std::min({sheet.right - kMargin * sheet.width(), facts_.beside.FindRight(galley_),
                                            facts_.beside.FindPicture(galley_), facts_.beside.FindInShape(galley_)}));
}

// What begins at the left edge of the frame stays where it is.
void VNKFrameEdges::moveLeft(double left) {
  const double more = galley_.box.left - left;
  if (more <= 0) return;
  galley_.box.left = left;
  for (VNKPara& para : galley_.paras) {
    if (para.props.align == DKTLAlign::Centre || para.props.align == DKTLAlign::Right) continue;  // see setIn
    para.props.start += more;
    para.props.first += more;
    if (para.props.tabs)
      for (DKTLTab& tab : *para.props.tabs) tab.at += more;
  }
}

// Of texts that stand beside each other, each in the middle of its part of the sheet, as names below a certificate
// do: half the width of such a part; 0 for others.
double VNKFrameEdges::findSharedHalf() const {
  constexpr double kOff = 1, kInset = 3;  // points
  const auto middleOf = [this](const VNKGalley& galley) {
    const VNKLine& head = facts_.page.lines[galley.lines.front()];
    const double middle = (head.left + head.right) / 2;
    const auto isThere = [&](std::uint32_t i) {
      return std::abs(facts_.page.lines[i].left + facts_.page.lines[i].right - 2 * middle) < kOff;
    };
    return std::ranges::all_of(galley.lines, isThere) ? middle : HUGE_VAL;
  };
  const double own = middleOf(galley_), both = findSheet().left + findSheet().right;
  double nearest = HUGE_VAL;
  bool mirrored = std::abs(2 * own - both) < kOff;
  facts_.beside.ForEach(galley_, [&](std::uint32_t i) {
    if (i >= facts_.page.galleys.size() || &facts_.page.galleys[i] == &galley_) return;
    const double other = middleOf(facts_.page.galleys[i]);
    nearest = std::min(nearest, std::abs(other - own));
    mirrored |= std::abs(own + other - both) < kOff;
  });
  return mirrored && nearest < HUGE_VAL ? nearest / 2 - kInset : 0;
}

// Titles stand there, and captions in that of their column.
bool VNKFrameEdges::isInMiddle(const Rect& sheet) const {
  constexpr double kOff = 1;  // points
  const auto isCentred = [](const VNKPara& para) { return para.props.align == DKTLAlign::Centre; };
  return std::ranges::all_of(galley_.paras, isCentred) &&
         std::abs(line(0).left + line(0).right - sheet.left - sheet.right) < 2 * kOff;
}

// Lines of its size that begin where the frame does. Where running text ends before the next column, the few others
// are titles and footers that run across it.
std::vector<VNKSurroundings::Extent> VNKFrameEdges::findLike() const {
  constexpr std::ptrdiff_t kOneIn = 5;
  std::set<long> sizes;  // quarters of points
  for (const std::uint32_t i : galley_.lines) sizes.insert(std::lround(4 * facts_.page.lines[i].size));
  std::vector<VNKSurroundings::Extent> like;
  const auto near = facts_.linesAround.BeginningAt(galley_.box.left);
  std::ranges::copy_if(near, std::back_inserter(like), [&](const VNKSurroundings::Extent& extent) {
    return !extent.fixed && std::abs(static_cast<double>(extent.left) - galley_.box.left) < 1 &&
           sizes.contains(std::lround(4 * extent.size));
  });
  const auto runsAcross = [most = facts_.beside.FindRight(galley_) +
                                  kVNKSamePlace](const VNKSurroundings::Extent& extent) {
    return static_cast<double>(extent.right) > most;
  };
  if (std::ranges::count_if(like, runsAcross) * kOneIn < std::ranges::count_if(like, VNKLinesAround::IsRunningText))
    std::erase_if(like, runsAcross);
  return like;
}

// Beyond the longest line, before the place to which the next word would have reached. Where a line was ended by hand
// that word is nearer, and tells nothing. Of many lines the longest one comes near to the edge.
double VNKFrameEdges::raggedEdge(double longest) const {
  constexpr double kUsualWord = 3;  // ems
  constexpr std::ptrdiff_t kEnough = 12;
  const std::vector<VNKSurroundings::Extent> like = findLike();
  for (const VNKSurroundings::Extent& extent : like) longest = std::max(longest, static_cast<double>(extent.right));
  double next = 1e9;
  for (const VNKSurroundings::Extent& extent : like)
    if (const double reached = static_cast<double>(extent.next); reached != 0 && reached > longest)
      next = std::min(next, reached);
  if (next == 1e9) next = findNextWord(longest);
  if (const double drawn = findDrawnEdge(longest, next); drawn < HUGE_VAL) return drawn;
  // Cards have as much white behind their text as before it.
  const double shape = facts_.beside.FindInShape(galley_);
  if (next < 1e9 && shape > longest - kVNKSamePlace && shape < next) return std::max(shape, longest);
  const double size = facts_.page.lines[galley_.lines.front()].size;
  const auto isFull = [this](std::uint32_t i) { return facts_.page.lines[i].full; };
  if (std::ranges::count_if(galley_.lines, isFull) * 2 > std::ssize(galley_.lines)) {
    const double end = facts_.margins[galley_.turn].right;  // one more letter would reach beyond it
    return end > longest && end < longest + size ? end : longest;
  }
  const std::ptrdiff_t lines = std::ranges::count_if(like, VNKLinesAround::IsRunningText);
  // Both margins may be as wide as each other. That counts for paragraphs of one line each, too, if there are
  // several.
  constexpr std::ptrdiff_t kSeveral = 3;
  const double end =
      facts_.margins[galley_.turn].right - facts_.tables.GetInset(line(0), facts_.margins[galley_.turn].left);
  if (lines < kSeveral && isBrokenByHand(longest)) return std::max(facts_.linesAround.edge().value_or(end), longest);
  const bool byHand = lines < kSeveral && longest < (findSheet().left + findSheet().right) / 2 && areEntries();
  const bool shown = end < next + kVNKSamePlace && (next < 1e9 || lines >= kSeveral);
  if (lines < kEnough && end > longest - kVNKSamePlace && (byHand || shown))
    return std::max(byHand ? end : std::min(end, next - kVNKExactly), longest);
  if (next > longest + kLongestWord * size) return longest;
  const double most = lines < kEnough ? kLongestWord : kUsualWord / static_cast<double>(lines);
  return longest + std::min((next - longest) / 2, most * size);
}

// Names, addresses and lists: each line begins anew, so their author ended it, wherever that is. Titles may be parted
// between any two words.
bool VNKFrameEdges::areEntries() const {
  constexpr std::size_t kFewest = 3;            // two lines may be one label
  constexpr double kApart = 1.7, kTitle = 1.1;  // ems between lines of one text at most; times the size of the text
  const auto isLarge = [this](std::uint32_t i) {
    return facts_.page.lines[i].size > kTitle * facts_.around.size && facts_.page.lines[i].size > line(0).size - 1;
  };
  if (galley_.lines.size() < kFewest || std::ranges::all_of(galley_.lines, isLarge)) return false;
  for (std::size_t i = 0; i < galley_.lines.size(); ++i) {
    const bool goesOn = i > 0 && line(i).lower && line(i - 1).base - line(i).base < kApart * line(i).size &&
                        !dkTLIsAddress(vnkLineGetFirstWord(facts_.page, line(i)));
    if (line(i).hyphen || goesOn) return false;
  }
  return true;
}

// Each of several lines would have had room for the first word of the next.
bool VNKFrameEdges::isBrokenByHand(double longest) const {
  if (galley_.lines.size() < 2) return false;
  for (std::size_t i = 1; i < galley_.lines.size(); ++i) {
    const VNKLine& above = line(i - 1);
    if (above.hyphen || above.right + above.blank + line(i).firstWord > longest - line(i).size) return false;
  }
  return true;
}

// Lines and boxes that begin where the text does end where it may, too; HUGE_VAL without any. `next`: no text reaches
// it.
double VNKFrameEdges::findDrawnEdge(double longest, double next) const {
  const VNKObstacles& obstacles = vnkPageGetObstacles(facts_.page, galley_.turn);
  double edge = HUGE_VAL;
  const auto add = [&](const Rect& box) {
    if (std::abs(box.left - galley_.box.left) < 1 && box.right > longest - kVNKSamePlace && box.right < next)
      edge = std::min(edge, std::max(box.right, longest));
  };
  std::ranges::for_each(obstacles.rules, add);
  std::ranges::for_each(obstacles.pictures, add);
  return edge;
}

// In a wider frame the first word of some line would have had room in the one above it. Two lines don't tell whether
// their author has parted them.
double VNKFrameEdges::findMostWidth() const {
  constexpr std::uint32_t kSeveral = 3;
  double longest = 0, most = HUGE_VAL;
  for (std::size_t i = 0; i < galley_.lines.size(); ++i) longest = std::max(longest, line(i).right - line(i).left);
  for (const VNKPara& para : galley_.paras)
    for (std::size_t i = para.first + 1; i < para.end && para.end - para.first >= kSeveral; ++i) {
      const VNKLine& above = line(i - 1);
      const double both = above.right - above.left + above.blank + line(i).firstWord;
      if (!above.hyphen && both > longest) most = std::min(most, both - kVNKExactly);
    }
  return most;
}

// How far the nearest first word would have reached that had no room beyond `longest`, in the line above its own. Items
// of a list begin elsewhere than the frame does.
double VNKFrameEdges::findNextWord(double longest) const {
  double nearest = 1e9;
  for (std::size_t i = 1; i < galley_.lines.size(); ++i) {
    const VNKLine &above = line(i - 1), &next = line(i);
    const double reached = above.right + above.blank + next.firstWord;
    // A name may begin a line, too, but so does what was begun by hand.
    const bool below = above.textLeft > above.left && vnkIsSamePlace(next.left, above.textLeft) &&
                       reached > facts_.margins[galley_.turn].right;
    if ((next.lower || below) && !next.label && !above.hyphen && !above.sentenceEnd && reached > longest)
      nearest = std::min(nearest, reached);
  }
  return nearest;
}
