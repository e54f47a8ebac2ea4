// What stands in the columns of a page, for text that grows or shrinks there: each thing that moves as one, with its
// place at first, how far the text above has pushed it, and where it is seen.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "corvan2/flow/state/rowparts.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/columns/columnspeech.h"
#include "dkd/visual/dkvismove.h"
#include "global/quad.h"

struct DKDict;
struct DKPage;
struct DKVisual;

// In points.
constexpr double kFlowSame = kVNKRounding, kFlowSpare = 1.5;
constexpr double kFlowSameLeft = kVNKNear;  // between columns that begin alike on their pages
constexpr double kFlowThin = 3.5;           // lines are no higher
constexpr double kFlowMoreWhite = 1.5;      // beyond the gap between lines, that parts blocks

constexpr double kFlowUp = kVNKBlockUp, kFlowDown = kVNKBlockDown;
constexpr double kFlowSameColumn = 0.12;  // of their width, between columns that text goes on in

/// Text passes what stands at the head or at the foot of its column.
enum class VNKFlowPlaced : std::uint8_t { Nowhere, Head, Foot };

/// How much longer a ground, a border or the lines of a form are than at first: their end goes down with the text on
/// them.
class VNKFlowLonger {
 public:
  /// All of them below a height, as it is now, goes down by so much.
  void Add(double at, double by);
  void Clear() { *this = {}; }
  double all() const { return all_; }
  /// By how much, from which height of the item's box on.
  const std::map<double, double, std::greater<>>& steps() const { return steps_; }

 private:
  double all_ = 0;  ///< the sum of the steps
  std::map<double, double, std::greater<>> steps_;
};

/// What was read of a thing in a column. It changes only when what earlier sessions have moved goes back to its place.
struct VNKFlowThing {
  std::vector<DKVisual*> objects;
  std::vector<DKDict*> annots;
  DKPage* from = nullptr;  ///< the page of its column
  Rect box;                ///< in its column at first
  Point off;               ///< from where its objects stood at first to `box`
  VNKFlowPlaced placed = VNKFlowPlaced::Nowhere;
  VNKBlockKind kind = VNKBlockKind::Text;  ///< of its block
  bool whole = false;                      ///< it belongs to a block that isn't parted
  int tableRow = -1;                       ///< but between rows, see VNKPartedRows
  int together = -1;                       ///< a number of its picture, table or formula, and of the caption of that
  std::uint32_t drawing = UINT32_MAX;      ///< that it is part of, among the page's blocks

  // Of a line.
  bool text = false;
  double base = 0, size = 0;
  double over = 0;                     ///< it is too wide for its column: so much of it lies on the text beside that
  bool begins = false, ends = false;   ///< its paragraph
  bool bold = false, program = false;  ///< all of it; the second: in letters as wide as each other
  bool cell = false;                   ///< it stands in a row with those beside it
  bool name = false;                   ///< it stands in the margin, beside the text that it belongs to
  std::uint32_t frame = UINT32_MAX;    ///< of the page in which it stands
};

/// Where an edit wants it.
struct VNKFlowPushed {
  double down = 0;       ///< how far the text above has pushed it
  VNKFlowLonger longer;  ///< and how far its end
};

/// Where its objects are, and where people see it: flowitems alone changes that.
struct VNKFlowSeen {
  DKPage *home = nullptr, *page = nullptr;  ///< of its objects, and where it is seen; the same until it goes away
  Point moved, own;           ///< from its place at first; the second: its own objects, which may have stayed behind
  DKVisAway away;             ///< on another page than its own
  double stretched = 0;       ///< so much longer it is drawn on its own page
  double copied = 0;          ///< and on another one
  std::vector<Point> points;  ///< of its path at first
};

/// What moves as one, and is none of the story's lines.
struct VNKFlowItem : VNKFlowThing, VNKFlowPushed, VNKFlowSeen {
  /// It was read there, and nothing has moved it yet.
  void ReadOn(DKPage* sheet) { from = home = page = sheet; }
  bool IsLongerBy(double by) const { return std::fabs(longer.all() - by) < kFlowSame; }
  /// What people see of it: its own texts have no letters while it is on another page.
  const std::vector<DKVisual*>& Shown() const { return page == home ? objects : away.copies; }
  /// Pages count their frames by themselves, and lines may have come back from the next one.
  bool IsInFrameOf(const VNKFlowItem& other) const { return frame == other.frame && home == other.home; }
};

/// A place where lines begin or end, and how much of all lines does so.
struct VNKFlowEdge {
  double at = 0, share = 0;
};

/// Whether lines begin at hardly any place together, by their most frequent edges. Lists within justified text begin at
/// a few, and most lines at two of them.
bool vnkFlowBeginAnywhere(const std::vector<VNKFlowEdge>& begins);

/// What was read of a column: where its text stands, and how that comes and goes on. An edit changes nothing of it.
struct VNKFlowSides {
  Rect box;
  double lowest = 0;                ///< where all that stands in it ends at first
  double foot = -1e9;               ///< where what is placed at its foot begins
  double left = 0;                  ///< where most of its lines begin
  std::vector<VNKFlowEdge> begins;  ///< the most frequent ones first
  std::optional<double> end;        ///< of text that is set against the right edge
  std::optional<double> right;      ///< where most of its lines end, if they fill it
  bool comesOn = false;             ///< it begins within a sentence
  bool goesOn = false;              ///< and ends so
  std::optional<double> comesAt;    ///< where the lines of that paragraph begin at its head
  std::optional<double> goesAt;     ///< and at its foot
  const DKText* first = nullptr;    ///< that begins it
  double firstWord = 0;             ///< how wide its first word is, with a blank
  double lastEnd = 0;               ///< where its last line ends
  bool running = false;             ///< it has running text
  bool free = false;                ///< or it would have some: nothing stands there
  bool notes = false;               ///< it has nothing else, and stands under the columns that these belong to
  bool ownNotes = false;            ///< lines of the story are among what is placed at its foot
  bool across = false;              ///< it is a title over all columns below it
  std::vector<std::size_t> below;   ///< columns under one that stands across them
  VNKColumnSpeech speech = {};      ///< only where several stand beside each other
};

/// Where the text of a column ends. Columns that are made level change that while room is looked for, and take it back:
/// who saves this record has all of it.
struct VNKFlowEnd {
  double bottom = 0;          ///< down to there it has room
  double floor = 0;           ///< and down to there where text would be lost otherwise; never above `bottom`
  double spare = kFlowSpare;  ///< so much farther, if it makes no difference; less where that has been done before
  double reached = 1e9;       ///< so far down it was filled, but for what is placed at its foot
  double lowered = 0;         ///< so far all of it goes down with the end of the columns above it
  bool strict = false;        ///< it ends where it does, and no white gives way to more text
  bool closed = false;        ///< text neither goes on behind it nor comes back to it
};

/// How far text has pushed what stands in its column.
struct VNKFlowGrown {
  std::map<std::uint32_t, double> grown;  ///< in frames that have both
  bool isLoose = false;  ///< somebody types among what is placed at its head: now that moves like everything else
  double lift = 0;       ///< how far what is placed at its foot goes up, for somebody types there
};

struct VNKFlowColumn : VNKFlowSides, VNKFlowEnd, VNKFlowGrown {
  std::deque<VNKFlowItem> items;
  std::vector<std::uint32_t> galleys;                  ///< of the story
  std::unordered_map<const DKVisual*, double> placed;  ///< texts of the story that others pass, with their baselines
  bool filled = false;                                 ///< text of the next one has come back to its foot

  /// Notes, under one of their columns.
  bool IsUnder(const VNKFlowColumn& other) const {
    return notes && !other.notes && other.box.bottom > box.top - 2 * kFlowSpare && other.box.left < box.right &&
           other.box.right > box.left;
  }
  /// Whether what is placed at its foot may follow its text: lines and the rule above them, no boxes and no line of the
  /// story.
  bool HasLooseNotes() const;
  bool Moves(const VNKFlowItem& item) const {
    return item.placed == VNKFlowPlaced::Nowhere || (item.placed == VNKFlowPlaced::Head && isLoose);
  }
};

enum class VNKRoomKind : std::uint8_t {
  Ground,   ///< a card, a box, a banner, a line: its foot goes down with what stands in it
  Picture,  ///< that texts stand on, or a ground as high as the page: nothing makes it longer
  Drawing,  ///< a diagram with its labels: nothing in it moves for them
  Cards,    ///< a drawing whose boxes make room for their texts
};

struct VNKPageRoom {
  VNKRoomKind kind;
  const VNKFlowColumn* column;             ///< that it goes along with; nullptr for what belongs to the paper
  Rect box;                                ///< at first
  std::vector<const VNKFlowItem*> pieces;  ///< that draw it, from top to bottom; none on the paper
  bool soft = false;                       ///< it is a shadow, which reaches beyond its card
  double end = HUGE_VAL;                   ///< of the texts in it, but for the edited one; HUGE_VAL without any
  std::uint32_t drawing = UINT32_MAX;      ///< see VNKFlowItem
  bool framed = false;                     ///< its pieces are lines: the head, both sides and the foot
};

struct VNKFlowSheet {
  DKPage* page = nullptr;
  std::uint32_t changeCount = 0;
  std::weak_ptr<const void> life;
  std::vector<VNKFlowColumn> columns;  ///< in reading order
  std::vector<VNKPageRoom> rooms;      ///< see pagerooms.h
  Rect paper;                          ///< all of the page, as its columns are measured
  bool turned = false;  ///< its text runs in another direction than the story: it has no columns for that
  double top = 0;
  double foot = 0;            ///< where text ends on full pages
  double footer = -HUGE_VAL;  ///< the top of what stands below all text, such as the number of the page
  std::unordered_map<const DKVisual*, std::size_t> columnOf;  ///< texts of the story
  std::unordered_map<const DKVisual*, std::uint32_t> labels;  ///< those in drawings, with VNKFlowItem::drawing
  std::unordered_map<const DKVisual*, int> together;          ///< likewise: see VNKFlowItem
  std::unordered_map<const DKVisual*, double> formulas;       ///< of the story: how far they reach above their line
  std::unordered_set<const DKVisual*> signs;                  ///< in the text, of the footnotes below it
  std::vector<const DKFont*> fixedFonts;                      ///< of its program text
  std::optional<VNKPartedRows> tableRows;                     ///< where its tables may part
  std::vector<VNKCutPath> cuts;                               ///< lines and grounds that went through their rows
  bool fields = false;                                        ///< a form: all that stands on it stays there
  bool ends = false;     ///< a cover or a slide: all of it has room down to its edge, and no text goes on behind it
  bool added = false;    ///< behind the last page, for text that had no room any more
  bool brought = false;  ///< what had moved is back in its place: room has to be found for it anew
};
/// The column of a page that is nearest to a place above or below it, or nullptr.
VNKFlowColumn* vnkFlowColumnAt(VNKFlowSheet& sheet, const Point& place);
/// Likewise, where text belongs that has moved: notes at the foot of the page may stand there. `seen`: its column now,
/// if that is one of these. Nothing has come up to it from columns below.
VNKFlowColumn* vnkFlowHomeAt(VNKFlowSheet& sheet, const Point& place, const VNKFlowColumn* seen = nullptr);
/// What letters take on a line.
inline Rect vnkFlowGetLineBox(double base, double left, double right, double size) {
  return {base + kFlowUp * size, left, base - kFlowDown * size, right};
}
