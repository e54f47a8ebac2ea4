#include "corvan2/flow/columns/flowback.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <tuple>

#include "corvan2/flow/state/flowtext.h"
#include "corvan2/flow/state/whitearound.h"
#include "corvan2/page/basics/alike.h"
#include "dkd/layout/dktlstory.h"

namespace {

constexpr double kPassed = 1;        // line of white at the foot, above which text goes on behind a picture
constexpr double kSpare = 0.8;       // lines of white that are no reason to look for one
constexpr double kSpareOn = 2.5;     // likewise, before a paragraph that goes on: it has no other
constexpr double kFits = 0.3;        // points below the foot, which is known no better
constexpr double kExact = 0.2;       // points between things of one column
constexpr double kThingFits = 0.3;   // lines: it needn't end where lines do
constexpr double kMostForNote = 12;  // lines of white where the next line had no room for its footnote
constexpr double kTitleWhite = 0.8;  // lines above what begins a column, where nothing like it stands below other text

/// With how far it begins behind the edge of its column, as items of lists do.
struct Indented {
  const VNKFlowBand& band;
  double left;
};

// How much white is above things like this one elsewhere: set alike, best below something that is alike too.
double findWhiteAbove(VNKColumnFlow& state, const Indented& above, const Indented& band,
                      const std::vector<VNKFlowFilled>& others) {
  constexpr int kOtherKind = 2, kOther = 4;  // a table for a picture, or for text
  const auto isAlike = [](const VNKFlowBand& a, const VNKFlowBand& b) {
    return a.plain == b.plain && a.bold == b.bold && (!a.plain || vnkIsSameSize(a.size, b.size));
  };
  const auto unlike = [&](const Indented& a, const VNKFlowBand& b, const VNKFlowColumn& column) {
    const int look = !isAlike(a.band, b) ? kOther : !a.band.plain && a.band.kind != b.kind ? kOtherKind : 0;
    return look + (std::fabs(b.box.left - column.left - a.left) > kFlowSameLeft);
  };
  // A list may end with an item of one line, which begins with its label, or with a line behind that.
  const auto unlikeAbove = [&](const VNKFlowBand& b, const VNKFlowColumn& column) {
    const bool bothSetIn = above.left > kFlowSameLeft && b.box.left - column.left > kFlowSameLeft;
    return above.band.plain && isAlike(above.band, b) && bothSetIn ? 0 : unlike(above, b, column);
  };
  const auto isProgram = [](const VNKFlowBand& each) { return each.kind == VNKBlockKind::Listing; };
  const bool program = isProgram(above.band) && isProgram(band.band);  // parted by the end of a column
  const auto isInside = [program](const VNKFlowBand& upper, const VNKFlowBand& lower) {
    return lower.tableRow > 0 || (!program && lower.together >= 0 && lower.together == upper.together);
  };
  std::vector<std::tuple<int, int, double>> found;
  for (const VNKFlowFilled& each : others) {
    const std::vector<VNKFlowBand> bands = vnkFlowFindBands(each.rows);
    for (std::size_t i = 1; i < bands.size(); ++i) {
      const int own = unlike(band, bands[i], each.column);
      if (own >= kOther || (band.band.plain && !bands[i].begins) || isInside(bands[i - 1], bands[i])) continue;
      found.emplace_back(unlikeAbove(bands[i - 1], each.column), own, bands[i - 1].WhiteTo(bands[i]));
    }
  }
  const auto isBest = [](const auto& each) { return std::get<0>(each) + std::get<1>(each) == 0; };
  if (band.band.plain && above.band.plain && std::ranges::none_of(found, isBest))
    if (const std::vector<double>& whites = vnkFlowGetWhiteAround(state, above.band, band.band); !whites.empty())
      return whites[whites.size() / 2];
  if (found.empty()) {
    const bool title = !band.band.plain || band.band.size > above.band.size + kVNKSameSize || band.band.bold;
    return state.WhiteBetweenLines() + (title ? kTitleWhite * state.leading : 0);
  }
  std::ranges::sort(found);
  const auto behind = std::ranges::find_if(found, [&](const auto& each) {
    return std::get<0>(each) != std::get<0>(found[0]) || std::get<1>(each) != std::get<1>(found[0]);
  });
  return std::get<2>(found[static_cast<std::size_t>(behind - found.begin()) / 2]);
}

// Whether a column still begins as it did. What is known of its first sentence holds for no other one.
bool beginsAsAtFirst(const DKTLStory& story, const VNKFlowFilled& column, const VNKFlowBand& first) {
  return std::ranges::any_of(first.rows, [&](std::size_t i) {
    const VNKFlowRow& row = column.rows[i];
    if (row.item) return std::ranges::count(row.item->objects, column.column.first) > 0;
    return story.lines[row.line].first == 0 && story.flow->first.front().text == column.column.first;
  });
}

// Whether a paragraph may go on at the head of the next column, though a sentence begins there: its first word had no
// room in the line before it, which reaches the edge if the others do, and it is set as text is.
bool mayRunOn(const VNKColumnFlow& state, const VNKFlowColumn& column, const VNKFlowFilled& next,
              const std::vector<VNKFlowBand>& bands) {
  if (bands.front().bold || !vnkIsSameSize(bands.front().size, state.size)) return false;
  if (bands.front().box.left > next.column.left + kFlowSameLeft) return false;
  return column.right ? column.lastEnd > *column.right - kFlowSameLeft
                      : column.lastEnd + next.column.firstWord > column.box.right;
}

bool hasImage(const std::vector<VNKFlowRow>& rows, const VNKFlowBand& band) {
  return std::ranges::any_of(band.rows, [&](std::size_t i) {
    return rows[i].item && std::ranges::any_of(rows[i].item->Shown(),
                                               [](const DKVisual* each) { return each->kind == DKVisualKind::Image; });
  });
}

// What tells whether a drawn table is the rest of another one.
struct TableLook {
  std::vector<double> uprights;              // beside its columns, from its left
  bool firstBold = false, lastBold = false;  // its rows
};

TableLook lookAtTable(const std::vector<VNKFlowRow>& rows, int together) {
  TableLook look;
  double top = -HUGE_VAL, bottom = HUGE_VAL;
  for (const VNKFlowRow& row : rows) {
    if (row.together != together) continue;
    if (!row.text && row.box.width() < kFlowThin && row.box.height() > kFlowThin)
      look.uprights.push_back(rectCentre(row.box).x);
    if (row.text && row.base > top) top = row.base, look.firstBold = row.bold;
    if (row.text && row.base < bottom) bottom = row.base, look.lastBold = row.bold;
  }
  std::ranges::sort(look.uprights);
  if (!look.uprights.empty())
    for (const double left = look.uprights.front(); double& each : look.uprights) each -= left;
  return look;
}

// Whether a table goes on in another column: with the same lines, and with a row that is no heading.
bool isTableParted(const VNKFlowFilled& column, const VNKFlowBand& above, const VNKFlowFilled& next,
                   const VNKFlowBand& below) {
  constexpr std::size_t kTwoColumns = 3;
  if (above.kind != VNKBlockKind::Table || below.kind != VNKBlockKind::Table) return false;
  if (above.together < 0 || below.together < 0) return false;
  const TableLook own = lookAtTable(column.rows, above.together), rest = lookAtTable(next.rows, below.together);
  const auto isSame = [](double a, double b) { return std::fabs(a - b) < kFlowSameLeft; };
  return own.uprights.size() >= kTwoColumns && std::ranges::equal(own.uprights, rest.uprights, isSame) &&
         own.lastBold == rest.firstBold;
}

}  // namespace

double vnkFlowGetWay(const VNKFlowBand& band, const VNKFlowBand& head) {
  constexpr double kAboveBase = 0.8;  // of the size of letters
  if (!band.plain || !head.plain) return head.box.top - band.box.top;
  return head.base + kAboveBase * (head.size - band.size) - band.base;
}

VNKFlowBack vnkFlowFindBack(const DKTLStory& story, const VNKFlowFilled& column, const VNKFlowBand* head,
                            const VNKFlowFilled& next, const std::vector<VNKFlowFilled>& known, double spare) {
  VNKColumnFlow& state = *story.flow;
  std::vector<VNKFlowBand> bands = vnkFlowFindBands(next.rows);
  const std::vector<std::size_t> ends = vnkFlowFindBlockEnds(bands, state.WhiteBetweenLines());
  const bool runsOn = bands.front().plain &&
                      (!bands.front().begins || (beginsAsAtFirst(story, next, bands.front()) &&
                                                 (next.column.comesOn || mayRunOn(state, column.column, next, bands))));
  if (runsOn) bands.front().begins = false;
  VNKFlowBack back;
  // Text passes what stands at the head of a column, unless that may have had no room below it.
  const double white = vnkFlowGetWhite(column.column);
  double foot = column.column.bottom + std::min(white, 0.0);
  const auto isAtHead = [](const VNKFlowItem& item) { return item.placed == VNKFlowPlaced::Head; };
  if (!runsOn && white > kPassed * state.leading && std::ranges::any_of(next.column.items, isAtHead)) return back;
  const bool tableGoesOn =
      !column.rows.empty() && vnkFlowFindBands(column.rows).back().tableRow >= 0 && bands.front().tableRow >= 0;
  double end = 0;  // of what stands there
  if (head) {
    end = head->box.top;
    back.up = vnkFlowGetWay(bands.front(), *head);
  } else {
    const VNKFlowBand above = vnkFlowFindBands(column.rows).back();
    end = above.lowest;
    back.up = end - bands.front().box.top -
              (isTableParted(column, above, next, bands.front()) ? 0
               : runsOn                                          ? state.WhiteBetweenLines()
                        : findWhiteAbove(state, {above, above.box.left - column.column.left},
                                         {bands.front(), bands.front().box.left - next.column.left}, known));
  }
  const auto hasRoom = [&](std::size_t i) {
    const bool isText = bands[i - 1].plain && bands[i - 1].together < 0;
    // Where the foot isn't known to be lower, it is known well.
    const double below = spare > column.column.spare ? spare : std::min(column.column.spare, kFits);
    if (i < bands.size() && hasImage(next.rows, bands[i - 1]))  // the white below it is part of its frame
      return bands[i - 1].lowest + back.up - bands[i - 1].WhiteTo(bands[i]) + state.WhiteBetweenLines() > foot - below;
    const bool isSure = column.column.spare < kFits;  // above notes
    return bands[i - 1].lowest + back.up > foot - (isText || isSure ? below : kThingFits * state.leading);
  };
  for (std::size_t i = 1; i <= bands.size(); ++i) {
    const double lowest = bands[i - 1].lowest + back.up;
    if (lowest < foot - std::max(spare, kThingFits * state.leading)) break;
    if (i < bands.size() &&
        vnkFlowJudgeCut(story, next.rows, bands, ends, i, next.column.box.width()) != VNKFlowCut::Sound)
      continue;
    const bool partsTable =
        i < bands.size() && bands[i - 1].tableRow >= 0 && bands[i].tableRow == bands[i - 1].tableRow + 1;
    if (partsTable && !tableGoesOn) continue;  // it was whole
    if (back.bands == 0) {
      // What would have had room in the white of the file was kept away from there. A little more white than it needs
      // only says that the foot is higher than it looks.
      const double needed = end - lowest, beyond = white - needed;
      const bool noted =
          white < kMostForNote * state.leading && std::ranges::any_of(std::span(bands).first(i), &VNKFlowBand::noted);
      if (!noted && beyond > (runsOn ? kSpareOn : kSpare) * state.leading) {
        if (bands[i - 1].together >= 0) continue;  // a picture that stays with text below it
        break;
      }
      const bool exact = !hasImage(next.rows, bands[i - 1]);  // one has white below it, too
      if (!noted && exact && beyond > -kExact) foot = std::max(foot, column.column.reached - needed + 2 * kExact);
    }
    if (!hasRoom(i)) break;
    back.bands = i;
  }
  return back;
}
