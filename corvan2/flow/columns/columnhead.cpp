#include "corvan2/flow/columns/columnhead.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <optional>
#include <span>

#include "corvan2/flow/columns/flowback.h"
#include "corvan2/flow/state/flowtext.h"
#include "corvan2/flow/state/whitearound.h"
#include "corvan2/page/basics/alike.h"
#include "dkd/layout/dktlstory.h"

bool vnkFlowHaveSameEdge(const VNKFlowColumn& a, const VNKFlowColumn& b) {
  const auto same = [](double one, double other) { return std::fabs(one - other) < kFlowSameLeft; };
  return same(a.box.left, b.box.left) || same(a.left, b.left) || same(a.box.left, b.left) || same(a.left, b.box.left);
}

// Which part of their lines begins at the same places when those of the first one go aside `by` so much.
static double getShared(const VNKFlowColumn& from, const VNKFlowColumn& to, double by) {
  double same = 0;
  for (const VNKFlowEdge& a : from.begins)
    for (const VNKFlowEdge& b : to.begins)
      if (std::fabs(a.at + by - b.at) < kFlowSameLeft) same += std::min(a.share, b.share);
  return same;
}

// Which part of the lines of one column would begin left of all text of the other one.
static double getHanging(const VNKFlowColumn& from, const VNKFlowColumn& to, double by) {
  double hanging = 0;
  for (const VNKFlowEdge& each : from.begins)
    if (each.at + by < to.box.left - kFlowSameLeft) hanging += each.share;
  return hanging;
}

// The most lines begin at the same places then, and the fewest hang out. Pages mostly have the same margins, though one
// may show nothing but indented lines. Where text would leave the paper, lines of tables and lists were the most.
double vnkFlowFindAside(const VNKFlowColumn& from, const VNKFlowColumn& to, const Rect& paper) {
  constexpr double kSamePage = 0.3;  // of all lines: so much more counts a place that needs no other margins
  constexpr double kHangs = 3;       // so much more a line that hangs out tells than one that begins where others do
  const double aside = to.box.left - from.box.left;
  if (std::fabs(aside) < kFlowSameLeft) return 0;
  if (std::fabs(to.box.width() - from.box.width()) < kFlowSameLeft) return aside;
  if (vnkFlowHaveSameEdge(from, to)) return 0;
  // A paragraph that runs from one to the other tells it best.
  if (from.goesAt && to.comesAt) return *to.comesAt - *from.goesAt;
  if (from.comesAt && to.goesAt) return *to.goesAt - *from.comesAt;
  const auto count = [&](double by) {
    return getShared(from, to, by) - kHangs * (getHanging(from, to, by) + getHanging(to, from, -by));
  };
  double best = to.left - from.left, most = count(best);
  const bool below = to.left < from.box.right && from.left < to.box.right;
  if (below && count(0) + kSamePage > most) best = 0, most = count(0) + kSamePage;
  for (const VNKFlowEdge& a : from.begins) {
    for (const VNKFlowEdge& b : to.begins) {
      const double same = count(b.at - a.at);
      if (same > most + kFlowSame) best = b.at - a.at, most = same;
    }
  }
  return from.box.right + best < paper.right ? best : 0;
}

namespace {

// Some books set the text of their right pages against the outer edge.
double findAsideOf(const VNKFlowBand& band, const VNKFlowColumn& from, const VNKFlowColumn& to) {
  if (to.end) return *to.end - from.end.value_or(band.box.right);
  return to.left - band.box.left;
}

// Who types in a caption moves the pictures at the head of its column; what arrives there goes on below them.
std::vector<VNKFlowRow> takePlaced(std::vector<VNKFlowRow>& rows) {
  double top = -HUGE_VAL;  // of the running text
  for (const VNKFlowRow& row : rows)
    if (row.item && row.item->text && row.item->placed == VNKFlowPlaced::Nowhere) top = std::max(top, row.box.top);
  const auto text = std::stable_partition(rows.begin(), rows.end(),
                                          [top](const VNKFlowRow& row) { return row.box.bottom < top - kFlowSame; });
  std::vector<VNKFlowRow> placed;
  if (top == -HUGE_VAL) return placed;
  placed.assign(std::make_move_iterator(text), std::make_move_iterator(rows.end()));
  rows.erase(text, rows.end());
  return placed;
}

// How far the first lines of paragraphs stand below the last ones of those above them, where that is more than `least`.
// White between text and a listed program, which has another size, is none between paragraphs.
double findParaLeading(std::span<const VNKFlowBand> arriving, std::span<const VNKFlowBand> known, double least) {
  constexpr double kMost = 2.5;  // times that; more is white for another reason
  double found = kMost * least;
  for (const std::span<const VNKFlowBand> bands : {arriving, known})
    for (std::size_t i = 1; i < bands.size(); ++i)
      if (bands[i].begins && bands[i - 1].ends && bands[i].plain && bands[i - 1].plain &&
          vnkIsSameSize(bands[i].size, bands[i - 1].size))
        found = std::min(found, bands[i - 1].base - bands[i].base);
  return found < kMost * least ? std::max(found, least) : least;
}

// From line to line of the text there: that of a title, which has pushed it, may have another.
double findLeading(const std::vector<VNKFlowBand>& bands, double usual) {
  constexpr double kLeast = 0.9, kMost = 1.8;  // times the size
  for (std::size_t i = 1; i < bands.size(); ++i) {
    const VNKFlowBand &above = bands[i - 1], &below = bands[i];
    const double leading = above.base - below.base;
    if (above.plain && below.plain && !above.ends && !below.begins && above.size == below.size &&
        leading > kLeast * below.size && leading < kMost * below.size)
      return vnkIsSamePlace(leading, usual) ? usual : leading;
  }
  return usual;
}

// What others of its look have above them in the column, beyond the white between lines.
double findWhiteAbove(const VNKFlowBand& heading, const std::vector<VNKFlowBand>& bands, double usual, double leading) {
  constexpr double kUsual = 0.8, kLeast = 0.3, kMost = 3;  // lines
  for (std::size_t i = 1; i < bands.size(); ++i) {
    const VNKFlowBand& other = bands[i];
    const double white = bands[i - 1].WhiteTo(other) - usual;
    if (other.bold == heading.bold && vnkIsSameSize(other.size, heading.size) && !bands[i - 1].bold && other.ends &&
        white > kLeast * leading && white < kMost * leading)
      return white;
  }
  return kUsual * leading;
}

bool isLine(const VNKFlowBand& band) {
  return band.size == 0 && band.box.height() < kFlowThin;
}

std::size_t skipLines(const std::vector<VNKFlowBand>& bands, std::size_t at) {
  while (at < bands.size() && bands[at].tableRow < 0 && isLine(bands[at])) ++at;
  return at;
}

// Behind which band of another column a table goes on there: its heading when that is written again, with the lines
// above and below it. Nothing when no table begins there. `dx`: how far its last row goes aside.
std::optional<std::size_t> findTable(const DKTLStory& story, const VNKFlowBand& last, double dx,
                                     const std::vector<VNKFlowRow>& there, const std::vector<VNKFlowBand>& known,
                                     const std::vector<istr>& headings) {
  if (last.tableRow < 0) return {};
  const std::size_t title = skipLines(known, 0);
  if (title < known.size() && vnkFlowIsTableHeading(story, there, known[title], headings))
    return skipLines(known, title + 1);
  // A single row is drawn as a table is, but is none by itself.
  const Rect &row = last.box, &head = known.front().box;
  const bool drawnAlike = known.front().drawn &&
                          std::fabs(row.width() - head.width()) < kFlowSameColumn * row.width() &&
                          std::fabs(row.left + dx - head.left) < kFlowSameLeft;
  return known.front().tableRow >= 0 || drawnAlike ? std::optional<std::size_t>(0) : std::nullopt;
}

// How far two looks stand apart elsewhere, such as a heading and its text: these had a column each.
std::optional<double> findWhiteBetween(VNKColumnFlow& flow, const VNKFlowBand& above, const VNKFlowBand& below) {
  const bool alike = above.bold == below.bold && vnkIsSameSize(above.size, below.size);
  if (alike || !above.plain || !below.plain || !above.ends || !below.begins) return {};
  const std::vector<double>& whites = vnkFlowGetWhiteAround(flow, above, below);
  return whites.empty() ? std::nullopt : std::optional(whites[whites.size() / 2]);
}

// What most paragraphs of running text have above them where they follow one that looks like them. Items and lines of
// programs have columns of their own to tell it.
std::optional<double> findWhiteBetweenParas(VNKColumnFlow& flow, const VNKFlowBand& above, const VNKFlowBand& below) {
  constexpr std::size_t kFewest = 4;
  if (below.ends || above.bold != below.bold || !vnkIsSameSize(above.size, below.size)) return {};
  const std::vector<double>& whites = vnkFlowGetWhiteAround(flow, above, below);
  return whites.size() < kFewest ? std::nullopt : std::optional(whites[whites.size() / 2]);
}

// A name or date at the right edge of a column, as under an article. It follows its text as closely as lines do.
bool isSetRight(const VNKFlowBand& band, const VNKFlowColumn& column) {
  return !column.end && band.box.left > column.box.left + band.size &&
         std::fabs(band.box.right - column.box.right) < kFlowSameLeft;
}

// How far what is there goes down, so that it follows the last line that arrives as text follows such a line elsewhere.
// `up`: how far that one goes up.
double findPush(const DKTLStory& story, const std::vector<VNKFlowRow>& going, const std::vector<VNKFlowBand>& arriving,
                const std::vector<VNKFlowRow>& there, const std::vector<VNKFlowBand>& known, double up,
                const VNKFlowColumn& column) {
  constexpr double kAboveTable = 0.8, kAbovePicture = 0.5;  // lines of white; the first: below it, too
  VNKColumnFlow& flow = *story.flow;
  const VNKFlowBand &last = arriving.back(), &next = known.front();
  const double usual = flow.WhiteBetweenLines(), below = next.box.top - up - last.lowest;  // without any white
  const bool lines = arriving.front().plain && last.plain && next.plain;
  const double leading = findLeading(known, flow.leading);
  const double push = lines ? next.base - up - last.base + leading : below + usual;
  if (next.tableRow >= 0 || (last.tableRow >= 0 && last.drawn)) return push + kAboveTable * flow.leading;
  if (last.plain && !next.plain) return push + kAbovePicture * flow.leading;
  if (const std::optional<double> white = findWhiteBetween(flow, last, next)) return below + *white;
  const std::size_t block = vnkFlowFindBlockEnds(known, usual).front();
  if (!isSetRight(next, column) && vnkFlowBeginsWithHeading(story, there, known, block, column.box.width()))
    return push + findWhiteAbove(next, known, usual, flow.leading);
  if (lines && last.ends && next.begins && vnkFlowEndsSentence(story, going, last)) {
    const double near = push + findParaLeading(arriving, known, leading) - leading;
    return std::max(near, below + findWhiteBetweenParas(flow, last, next).value_or(0));
  }
  return push;
}

bool isLine(const VNKFlowRow& row) {
  return row.item && !row.text && row.box.height() < kFlowThin;
}

// The lines above the first row of a table belong to that where the heading was read as a text above it.
std::vector<std::size_t> findLinesAbove(const std::vector<VNKFlowRow>& rows, const VNKFlowBand& band) {
  std::vector<std::size_t> lines;
  std::ranges::copy_if(band.rows, std::back_inserter(lines),
                       [&](std::size_t i) { return isLine(rows[i]) && rows[i].box.bottom > band.box.top - kFlowThin; });
  return lines;
}

double topWithout(const std::vector<std::size_t>& lines, const std::vector<VNKFlowRow>& rows, const VNKFlowBand& band) {
  double top = band.box.bottom;
  for (const std::size_t i : band.rows)
    if (std::ranges::find(lines, i) == lines.end()) top = std::max(top, rows[i].box.top);
  return top;
}

// The row of a table that stays above those that leave, if any does.
const VNKFlowBand* findRowAbove(const std::vector<VNKFlowBand>& staying, const std::vector<VNKFlowBand>& leaving) {
  const int row = leaving.front().tableRow;
  return row >= 0 && !staying.empty() && staying.back().tableRow == row - 1 ? &staying.back() : nullptr;
}

// Where a row of a table stood before the edit: the room for another row may have come between it and the next one.
double baseAtFirst(const std::vector<VNKFlowRow>& rows, const VNKFlowBand& band) {
  const auto text = std::ranges::find_if(band.rows, [&rows](std::size_t i) { return rows[i].text && rows[i].item; });
  return text == band.rows.end() ? band.base : rows[*text].base - rows[*text].by.y;
}

// From one row of a table to the next, where all that meet have one line each. Grounds may lie behind every other row
// only: then boxes say nothing of the white between them. Where only one row is there, those that it has left tell.
std::optional<double> findPitch(const VNKFlowLeaving& from, const std::vector<VNKFlowBand>& arriving,
                                const std::vector<VNKFlowBand>& known, const std::vector<VNKFlowRow>& there,
                                std::size_t first) {
  constexpr double kSameLine = 0.3;  // of the size
  const auto isLineOfText = [](const std::vector<VNKFlowRow>& rows, const VNKFlowBand& band) {
    return band.tableRow >= 0 && band.size > 0 && std::ranges::all_of(band.rows, [&](std::size_t i) {
             return !rows[i].text || std::fabs(rows[i].base - band.base) < kSameLine * band.size;
           });
  };
  if (first >= known.size() || !isLineOfText(there, known[first]) ||
      !std::ranges::all_of(arriving, [&](const VNKFlowBand& band) { return isLineOfText(from.going, band); }))
    return {};
  if (first + 1 < known.size() && known[first + 1].tableRow >= 0)
    return isLineOfText(there, known[first + 1]) ? std::optional(known[first].base - known[first + 1].base)
                                                 : std::nullopt;
  const std::vector<VNKFlowBand> staying = vnkFlowFindBands(from.staying);
  const VNKFlowBand* above = findRowAbove(staying, arriving);
  if (!above || !isLineOfText(from.staying, *above)) return {};
  return baseAtFirst(from.staying, *above) - baseAtFirst(from.going, arriving.front());
}

// Rows of a table come to the others there, behind the first `heading` bands, which stay where they are. Returns how
// far the rest goes down; `up`: how far those that arrive go up.
double joinTable(const VNKFlowLeaving& from, const std::vector<VNKFlowBand>& arriving, std::vector<VNKFlowRow>& there,
                 const std::vector<VNKFlowBand>& known, std::size_t heading, double& up) {
  const double top = arriving.front().box.top;
  double push = top - arriving.back().lowest;
  std::vector<std::size_t> lines;
  if (heading > 0 && heading < known.size() && known[heading - 1].tableRow < 0)
    lines = findLinesAbove(there, known[heading]);
  if (heading > 0)
    up = heading < known.size() ? topWithout(lines, there, known[heading]) - top : up - known.front().box.height();
  const bool rowsFollow = heading + 1 < known.size() && known[heading + 1].tableRow >= 0 &&
                          (heading > 0 || (known[0].tableRow >= 0 && known[1].tableRow == known[0].tableRow + 1));
  if (rowsFollow) push += std::max(known[heading].WhiteTo(known[heading + 1]), 0.0);  // without lines
  if (const std::optional<double> pitch = findPitch(from, arriving, known, there, heading)) {
    up = known[heading].base - arriving.front().base;
    push = arriving.front().base - arriving.back().base + *pitch;
  }
  for (std::size_t i = 0; i < heading; ++i) lines.insert(lines.end(), known[i].rows.begin(), known[i].rows.end());
  for (const std::size_t row : lines) there[row].Move(0, push);
  return push;
}

double putAtHead(const DKTLStory& story, VNKFlowLeaving& from, const VNKFlowReached& to) {
  std::vector<VNKFlowRow>&going = from.going, &there = to.rows;
  const std::vector<VNKFlowBand> known = vnkFlowFindBands(there);
  const double aside = vnkFlowFindAside(from.column, to.column, to.paper);
  std::vector<VNKFlowBand> arriving = vnkFlowFindBands(going);
  std::optional<std::size_t> table;
  if (!known.empty()) table = findTable(story, arriving.back(), aside, there, known, from.headings);
  if (table) {
    vnkFlowKeepClosing(from.staying, going);
    arriving = vnkFlowFindBands(going);
  }
  if (known.empty()) {
    const double up = to.column.box.top - arriving.front().box.top;
    for (VNKFlowRow& row : going) row.Move(to.column.left - from.column.left, up);
    there = std::move(going);
    return 0;
  }
  double up = vnkFlowGetWay(arriving.front(), known.front());
  const double push = table ? joinTable(from, arriving, there, known, *table, up)
                            : findPush(story, going, arriving, there, known, up, to.column);
  for (VNKFlowRow& row : there) row.Move(0, -push);
  for (std::vector<VNKFlowRow>* other : to.others)
    for (VNKFlowRow& row : *other) row.Move(0, -push);
  for (const VNKFlowBand& band : arriving) {
    const bool atEnd = from.column.end || to.column.end;
    const double by = atEnd ? findAsideOf(band, from.column, to.column) : aside;
    for (const std::size_t i : band.rows) {
      going[i].Move(by, up);
      there.push_back(going[i]);
    }
  }
  return push;
}

}  // namespace

bool vnkFlowBeginsWithTableHeading(const DKTLStory& story, const std::vector<VNKFlowRow>& rows,
                                   const std::vector<istr>& headings) {
  const std::vector<VNKFlowBand> bands = vnkFlowFindBands(rows);
  const std::size_t title = skipLines(bands, 0);
  return title < bands.size() && vnkFlowIsTableHeading(story, rows, bands[title], headings);
}

double vnkFlowPutAtHead(const DKTLStory& story, VNKFlowLeaving from, const VNKFlowReached& to) {
  std::vector<VNKFlowRow> placed;
  if (to.column.isLoose) placed = takePlaced(to.rows);
  const double push = putAtHead(story, from, to);
  std::ranges::move(placed, std::back_inserter(to.rows));
  return push;
}
