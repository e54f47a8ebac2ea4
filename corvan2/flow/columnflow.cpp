// The story's lines have two places: where their paragraphs leave them, in frames without an end, and where they are
// seen. Edits know only the first. What stands around them has its place on the page, how far the text above has pushed
// it, and where it is seen.
#include "corvan2/flow/columnflow.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <iterator>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "corvan2/flow/beginedit.h"
#include "corvan2/flow/flownotes.h"
#include "corvan2/flow/stories.h"
#include "corvan2/page/labels.h"
#include "corvan2/page/rules.h"
#include "corvan2/page/surroundings.h"
#include "corvan2/page/vnkpage.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkannotfollow.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkplaces.h"
#include "dkd/layout/dkautofit.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dkgalleyio.h"
#include "dkd/layout/dkreflow.h"
#include "dkd/layout/dkrunaround.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkattached.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dktextreplace.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvismove.h"
#include "dkd/visual/dkvisquery.h"
#include "dkd/visual/dkvistransform.h"
#include "global/vnkerror.h"

namespace {

constexpr double kSame = 0.01, kSpare = 1.5;  // points
constexpr double kUp = 0.7, kDown = 0.2;      // of the size, that letters take from their baseline
// Of the white that is more than between lines. Pages look alike with the first; the others are better than lost text.
constexpr double kGives[] = {0.3, 0.6, 0.85};
constexpr int kMostLower = 2;         // lines below the last one of a full page, where nothing else helps
constexpr double kMoreWhite = 1.5;    // points beyond the gap between lines, that part blocks
constexpr double kThin = 3.5;         // points; lines are no higher
constexpr double kSameLeft = 1;       // points between columns that begin alike on their pages
constexpr double kSameColumn = 0.12;  // of their width
constexpr int kMostColumns = 120;
constexpr int kMostPages = 3;  // without running text, that text passes

// Text passes what stands at the head or at the foot of its column.
enum class Placed : std::uint8_t { Nowhere, Head, Foot };

// What moves as one, and is none of the story's lines.
struct Item {
  std::vector<DKVisual*> objects;
  std::vector<DKDict*> annots;
  Rect box;  ///< in its column at first
  double base = 0, size = 0;
  bool text = false, whole = false;  ///< the second: it belongs to a block that isn't parted
  Placed placed = Placed::Nowhere;
  double down = 0;       ///< how far the text above has pushed it
  double longer = 0;     ///< a ground, border or the lines of a form: how far its end has gone down with the text on it
  double stretched = 0;  ///< of that, so much is seen
  std::map<double, double, std::greater<>> longerAt;  ///< by how much, from which of its heights on
  std::vector<Point> points;                          ///< of its path at first

  DKPage* from = nullptr;                   ///< the page of its column
  Point off;                                ///< from where its objects stood at first to `box`
  DKPage *home = nullptr, *page = nullptr;  ///< where its objects are, and where it is seen
  Point moved, own;  ///< from its place at first; the second: its own objects, which may have stayed behind
  std::vector<DKVisual*> copies;                                     ///< on another page than its own
  std::vector<std::pair<const DKTextPiece*, std::uint32_t>> pieces;  ///< of the objects that these stand for
};

struct Column {
  Rect box;
  double bottom = 0;  ///< down to there it has room
  double floor = 0;   ///< and down to there where text would be lost otherwise
  double lowest = 0;  ///< where all that stands in it ends at first
  double left = 0;    ///< where most of its lines begin
  std::deque<Item> items;
  std::vector<std::uint32_t> galleys;                  ///< of the story
  std::unordered_map<const DKVisual*, double> placed;  ///< texts of the story that others pass, with their baselines
  bool isLoose = false;  ///< somebody types among what is placed at its head: now that moves like everything else
  double foot = -1e9;    ///< where what is placed at its foot begins
  double lift = 0;       ///< how far that goes up, for somebody types there
  std::map<std::uint32_t, double> grown;  ///< how far the text above has pushed it in frames that have both
  bool running = false;                   ///< it has running text
  std::vector<std::size_t> below;         ///< columns under one that stands across them

  bool Moves(const Item& item) const {
    return item.placed == Placed::Nowhere || (item.placed == Placed::Head && isLoose);
  }
};

struct Sheet {
  DKPage* page = nullptr;
  std::uint32_t changeCount = 0;
  std::weak_ptr<const void> life;
  std::vector<Column> columns;  ///< in reading order
  VNKSurroundings around;
  double top = 0;
  bool fields = false;  ///< a form: all that stands on it stays there
  bool added = false;   ///< behind the last page, for text that had no room any more
};

struct Place {
  std::uint32_t galley = 0;
  double x = 0, y = 0;
};
struct Mark {
  std::uint32_t galley, length;
  double y;
};

// On its way through the columns: an item, or a line of the story.
struct Row {
  Rect box;
  double base = 0, size = 0;
  bool text = false, plain = false;
  Item* item = nullptr;
  std::uint32_t line = 0;
  Point by;
  double up = 0;  ///< so much it stays behind the text above it
  void Move(double x, double y) {
    box = {box.top + y, box.left + x, box.bottom + y, box.right + x};
    base += y;
    by = {by.x + x, by.y + y};
  }
};

// What overlaps in height; a line of text, or more.
struct Band {
  Rect box;
  double base = 0, size = 0;
  bool plain = true;   ///< one line of readable text
  bool drawn = false;  ///< a picture or table
  std::vector<std::size_t> rows;
};

struct Spot {
  std::size_t sheet, column;
  auto operator<=>(const Spot&) const = default;
};

bool isUpright(const DKMatrix& turn) {
  const auto same = [](double a, double b) { return std::fabs(a - b) < 1e-3; };
  return same(turn.a, 1) && same(turn.b, 0) && same(turn.c, 0) && same(turn.d, 1) && same(turn.e, 0) && same(turn.f, 0);
}

bool isField(const DKDict* annot) {
  return dkDictGetName(annot, DKN.Subtype) == DKN.Widget;
}
bool hasFields(const DKPage* page) {
  for (int i = 0; i < dkPageGetAnnotCount(page); ++i)
    if (isField(dkPageGetAnnot(page, i))) return true;
  return false;
}

}  // namespace

struct VNKColumnFlow {
  bool runs = false;                                       ///< this text goes through columns
  bool cells = false;                                      ///< it stands in a table
  bool full = false;                                       ///< it did, until there was no room any more
  double size = 0, leading = 0;                            ///< of most of it
  std::unordered_map<const DKVisual*, std::uint32_t> own;  ///< its objects before the last edit, with their frames
  std::deque<Sheet> sheets;                                ///< that were needed so far
  std::vector<Place> places;                               ///< of the story's lines, where these are seen elsewhere
  std::vector<Mark> before;                                ///< the last edit
  std::vector<Mark> first;                                 ///< its lines then
  std::size_t galleys = 0;                 ///< of the story itself; the others are on pages that its lines have come to
  std::map<std::uint32_t, double> begins;  ///< frames that begin elsewhere now: where they did when they were read
  std::map<std::uint32_t, double> tops;    ///< of its frames, when they were read
};

namespace {

bool isIn(const VNKMoved& note, const Rect& box) {
  Rect area = note.box;  // perhaps that of a line
  rectGrow(area, 0.1, 0.1);
  return rectHasPoint(area, rectCentre(box));
}

// The one on a page that is nearest to a place above or below it.
Column* columnAt(Sheet& sheet, const Point& place) {
  constexpr double kBeside = 3;  // points
  Column* nearest = nullptr;
  double least = 1e9;
  for (Column& column : sheet.columns) {
    if (place.x < column.box.left - kBeside || place.x > column.box.right + kBeside) continue;
    const double off = std::max({column.box.bottom - place.y, place.y - column.box.top, 0.0});
    const bool closer = off < least || (off == least && column.box.width() < nearest->box.width());
    if (closer) least = off, nearest = &column;
  }
  return nearest;
}

// ---- What is on a page

class SheetReader {
 public:
  SheetReader(const DKTLStory& story, const VNKColumnFlow& state, DKPage* page)
      : story_(story), reading_(*vnkPageRead(page)), own_(state.own) {
    sheet_.page = page;
    sheet_.changeCount = page->changeCount;
    sheet_.life = dkPageGetContent(page)->life;
  }

  Sheet Run() {
    sheet_.around = vnkPageLookAround(reading_, kPagesAround);
    vnkPageFindBlocks(reading_, sheet_.around);
    for (const DKTLLine& line : story_.lines)
      for (const DKText* text : line.texts) own_.emplace(text, line.galley);
    for (const DKTLMark& mark : story_.marks) marks_.insert(mark.path);
    for (const VNKColumn& column : reading_.columns) addColumn(column);
    addArrived();
    findBelow();
    addFields();
    findFloors();
    bindAnnots();
    for (const VNKLine& line : reading_.lines)
      if (!line.running) sheet_.top = std::max(sheet_.top, line.top);
    return std::move(sheet_);
  }

 private:
  void addColumn(const VNKColumn& from) {
    Column& column = sheet_.columns.emplace_back();
    column.box = from.box;
    column.bottom = from.box.bottom;
    double lowest = 1e9;
    column.lowest = from.box.bottom;
    begins_.clear();
    for (const std::uint32_t i : from.blocks) {
      const VNKBlock& block = reading_.blocks[i];
      const bool foot = block.placed && lowest < 1e8 && block.box.top < lowest;
      if (!foot) column.lowest = std::min(column.lowest, block.box.bottom);
      if (foot) column.foot = std::max(column.foot, block.box.top);
      if (!block.placed) lowest = std::min(lowest, block.box.bottom);
      addBlock(column, block, !block.placed ? Placed::Nowhere : foot ? Placed::Foot : Placed::Head);
    }
    const auto fewer = [](const auto& a, const auto& b) { return a.second < b.second; };
    const auto most = std::max_element(begins_.begin(), begins_.end(), fewer);
    column.left = most == begins_.end() ? from.box.left : most->first / 4.0;
    if (column.foot > -1e8) column.bottom = std::max(column.bottom, lowest);
  }

  // A line that has come to the head of a page by itself looks like a running head.
  void addArrived() {
    const std::vector<VNKMoved> notes = vnkPageGetMoved(sheet_.page);
    for (const VNKBlock& block : reading_.blocks) {
      const auto isHere = [&block](const VNKMoved& note) { return isIn(note, block.box); };
      Column* column =
          block.column < 0 && std::ranges::any_of(notes, isHere) ? columnAt(sheet_, rectCentre(block.box)) : nullptr;
      if (column) addBlock(*column, block, Placed::Nowhere);
    }
  }

  void addBlock(Column& column, const VNKBlock& block, Placed placed) {
    // Long lists with numbers or answers beside them look like tables, and go on as text does.
    constexpr std::size_t kLongList = 12;  // lines
    const bool table = block.kind == VNKBlockKind::Table && (!block.drawn.empty() || block.lines.size() < kLongList);
    const bool whole = table || block.kind == VNKBlockKind::Picture || block.kind == VNKBlockKind::Formula ||
                       block.kind == VNKBlockKind::Box;
    const std::unordered_set<const DKVisual*> drawn(block.drawn.begin(), block.drawn.end());
    for (const std::uint32_t i : block.lines) {
      const VNKLine& line = reading_.lines[i];
      begins_[static_cast<int>(std::lround(line.left * 4))] += line.right - line.left;
      Item item;
      for (const std::uint32_t word : line.words) {
        DKText* text = reading_.words[word].text;
        const auto own = own_.find(text);
        if (own != own_.end()) {
          if (std::find(column.galleys.begin(), column.galleys.end(), own->second) == column.galleys.end())
            column.galleys.push_back(own->second);
          if (placed == Placed::Head) column.placed.emplace(text, line.base);
          column.running |= !block.placed;
          item.objects.clear();
          break;
        }
        bool goesWithOther = marks_.contains(text);
        for (const DKGroup* group = text->parent; group; group = group->parent) goesWithOther |= drawn.contains(group);
        if (!goesWithOther && std::find(item.objects.begin(), item.objects.end(), text) == item.objects.end())
          item.objects.push_back(text);
      }
      if (item.objects.empty()) continue;
      item.text = line.turn == reading_.mainTurn;
      item.base = line.base;
      item.size = line.size;
      item.box = {line.base + kUp * line.size, line.left, line.base - kDown * line.size, line.right};
      item.whole = whole;
      item.placed = placed;
      if (!item.text) {
        item.box = item.objects.front()->bbox;
        item.size = 0;
      }
      column.running |= item.text && !block.placed && line.right - line.left > 0.5 * column.box.width();
      add(column, std::move(item));
    }
    for (DKVisual* visual : block.drawn) {
      Item item;
      if (marks_.contains(visual) || !findBox(visual, item.box) || isOnEdge(item.box)) continue;
      item.objects = {visual};
      item.whole = whole;
      item.placed = placed;
      add(column, std::move(item));
    }
  }
  // Marks for folding and punching belong to the paper.
  bool isOnEdge(const Rect& box) const {
    constexpr double kEdge = 30;  // points
    const Rect& paper = sheet_.page->cropBox;
    return box.width() > 0 && box.width() < kEdge &&
           (box.right < paper.left + kEdge || box.left > paper.right - kEdge) && paper.width() > 10 * kEdge;
  }
  bool findBox(const DKVisual* visual, Rect& box) const {
    if (visual->kind == DKVisualKind::Text) return dkTextGetInk(static_cast<const DKText*>(visual), box);
    return vnkGetSeenBox(sheet_.page, visual, box);
  }
  void add(Column& column, Item item) {
    item.from = item.home = item.page = sheet_.page;
    column.items.push_back(std::move(item));
  }

  // A title stands across the columns of its page.
  void findBelow() {
    std::vector<Column>& columns = sheet_.columns;
    for (std::size_t i = 0; i < columns.size(); ++i) {
      for (std::size_t j = i + 1; j < columns.size(); ++j) {
        const bool under = columns[j].box.top < columns[i].box.bottom + kSpare &&
                           columns[j].box.left < columns[i].box.right && columns[j].box.right > columns[i].box.left;
        if (under && columns[j].box.width() < 0.7 * columns[i].box.width()) columns[i].below.push_back(j);
      }
    }
  }

  // Half of the white below the text, as far as nothing stands there.
  void findFloors() {
    constexpr double kApart = 8;  // points
    const std::vector<Column>& columns = sheet_.columns;
    const double page = sheet_.page->cropBox.bottom;
    for (Column& column : sheet_.columns) {
      column.floor = (column.bottom + page) / 2;
      const auto keepOff = [&column](const Rect& box) {
        if (box.left < column.box.right && box.right > column.box.left && box.bottom < column.bottom)
          column.floor = std::max(column.floor, box.top + kApart);
      };
      for (const VNKBlock& block : reading_.blocks)
        if (block.column < 0) keepOff(block.box);
      for (const Column& other : columns)
        if (&other != &column) keepOff(other.box);
      // A line below all of it closes the page.
      double last = 1e9;
      for (const std::uint32_t i : reading_.columns[static_cast<std::size_t>(&column - columns.data())].blocks)
        last = std::min(last, reading_.blocks[i].box.bottom);
      const bool closed = std::any_of(column.items.begin(), column.items.end(),
                                      [last](const Item& item) { return !item.text && item.box.bottom < last + 1; });
      if (closed || column.foot > -1e8) column.floor = column.bottom;
      column.floor = std::min(column.floor, column.bottom);
    }
  }

  // Fields stand among the texts that say what belongs into them.
  void addFields() {
    for (int i = 0; i < dkPageGetAnnotCount(sheet_.page); ++i) {
      DKDict* annot = dkPageGetAnnot(sheet_.page, i);
      Item item;
      if (!isField(annot) || !dkAnnotGetRect(annot, item.box) || rectArea(item.box) < 1) continue;
      sheet_.fields = true;
      Column* nearest = nullptr;
      double least = 1e9;
      for (Column& column : sheet_.columns) {
        const Point middle = rectCentre(item.box);
        const double off = std::max({column.box.left - middle.x, middle.x - column.box.right, 0.0}) +
                           std::max({column.box.bottom - middle.y, middle.y - column.box.top, 0.0});
        if (off < least) least = off, nearest = &column;
      }
      if (!nearest) continue;
      item.annots = {annot};
      nearest->bottom = std::min(nearest->bottom, item.box.bottom);
      nearest->lowest = std::min(nearest->lowest, item.box.bottom);
      add(*nearest, std::move(item));
    }
  }

  // Links, notes and highlights lie on what their middle lies on.
  void bindAnnots() {
    for (int i = 0; i < dkPageGetAnnotCount(sheet_.page); ++i) {
      DKDict* annot = dkPageGetAnnot(sheet_.page, i);
      Rect rect;
      if (!annot || isField(annot) || !dkAnnotGetRect(annot, rect)) continue;
      Item* nearest = nullptr;
      for (Column& column : sheet_.columns) {
        for (Item& item : column.items)
          if (rectHasPoint(item.box, rectCentre(rect)) && (!nearest || rectArea(item.box) < rectArea(nearest->box)))
            nearest = &item;
      }
      if (nearest) nearest->annots.push_back(annot);
    }
  }

  const DKTLStory& story_;
  VNKPage reading_;
  Sheet sheet_;
  std::unordered_map<const DKVisual*, std::uint32_t> own_;
  std::unordered_set<const DKVisual*> marks_;
  std::map<int, double> begins_;  ///< how wide the lines are that begin at a place, in quarters of points
};

// ---- Finding room

class Flow {
 public:
  Flow(DKTLStory& story, VNKColumnFlow& state)
      : story_(story), state_(state), size_(state.size), leading_(state.leading) {}

  /// Where lines of the story belong that its pages say have moved.
  void FindPlaces();
  /// Notes how far the last edit has pushed what is below it. False when the story is no text of columns.
  bool Push() {
    for (std::uint32_t i = 0; i < state_.galleys; ++i)
      if (!push(i)) return false;
    return true;
  }

  /// `gives`: how much of the white that is more than between lines. `lower`: how many lines columns may have more.
  /// `adds`: text may go on behind the last page of the document.
  bool Run(double gives, int lower, bool adds = false) {
    gives_ = gives;
    lower_ = lower;
    adds_ = adds;
    rows_.clear();
    fixed_.clear();
    open_.clear();
    for (std::size_t s = 0; s < state_.sheets.size(); ++s)
      for (std::size_t c = 0; c < state_.sheets[s].columns.size(); ++c) open_.insert({s, c});
    for (int count = 0; !open_.empty(); ++count) {
      const Spot spot = *open_.begin();
      open_.erase(open_.begin());
      if (count > kMostColumns || !settle(spot)) return false;
    }
    return true;
  }

  /// Brings all to the pages. Returns 0 or an error code.
  int Show();
  /// What stands around the story goes back to where it was at first.
  void GiveUp();

 private:
  Sheet* findSheet(const DKPage* page) {
    const auto found = std::ranges::find(state_.sheets, page, &Sheet::page);
    return found == state_.sheets.end() ? nullptr : &*found;
  }
  Sheet& sheetOf(DKPage* page);
  bool bringHome(const std::vector<DKPage*>& pages);
  void noteMoved();
  std::optional<std::uint32_t> findGalley(const DKPage* page, std::uint32_t from, Point by) const;
  void pushNotes(const std::vector<DKTLLine*>& moved, std::vector<Place>& places);
  void beginAt(std::uint32_t number, double base);
  Column* columnOf(std::uint32_t galley) {
    for (Column& column : sheetOf(story_.galleys[galley].page).columns)
      if (std::find(column.galleys.begin(), column.galleys.end(), galley) != column.galleys.end()) return &column;
    return nullptr;
  }

  bool push(std::uint32_t number);
  bool spans(const Item& item, const DKTLGalley& galley, double edited) const;
  std::unordered_map<const Item*, double> findBeside(const Column& column, const DKTLGalley& galley,
                                                     const std::vector<Mark>& lines) const;
  static bool hasPartner(const Column& column, const Item& cell, const DKTLGalley& galley);
  bool settle(const Spot& spot);
  bool goesOn(const std::vector<Row>& rows, const Band& band) const;
  bool leaveApart(std::vector<Row>& rows, const std::vector<Band>& bands) const;
  bool findNext(const Spot& spot, Spot& next);
  DKPage* findPageBehind(const Spot& spot, DKPage* page);
  bool fillsPage(const Spot& spot, const DKPage* page);
  DKPage* addPage(const Spot& spot);
  static void layOut(Sheet& sheet, const Sheet& from, const Column& first);
  void takePagesOut();

  std::vector<Row>& rowsOf(const Spot& spot);
  void addOwn(const Spot& spot, std::vector<Row>& rows);
  static std::optional<double> findPlaced(const Column& column, const DKTLLine& line);

  void damage(DKPage* page, const DKVisual* visual);
  void transform(DKPage* page, DKVisual* visual, Point by);
  void leave(Item& item);
  void comeBack(Item& item);
  void put(Item& item, DKPage* page, Point by);
  static Point placeOf(const Row& row) { return {row.by.x + row.item->off.x, row.by.y + row.item->off.y}; }
  static void lengthen(Item& item, double at, double growth);
  void stretch(Item& item);
  bool copyTo(Item& item, DKPage* page);
  static void moveToPage(DKDict* annot, DKPage* from, DKPage* to);
  std::uint32_t galleyOn(const Spot& spot, std::uint32_t from, double dx);
  void addHome(DKPage* page);
  void placeLine(const Spot& spot, const Row& row);
  void fitGalleys();
  void dropGalleys(std::size_t count);
  static Rect boxOf(const DKTLLine& line);
  void tellOthers();

  // ---- Bands and blocks

  std::vector<Band> bandsOf(const std::vector<Row>& rows) const;
  double whiteBetweenLines() const { return leading_ - (kUp + kDown) * size_; }
  static double whiteOf(const Band& above, const Band& below) { return above.box.bottom - below.box.top; }
  std::vector<std::size_t> blocksOf(const std::vector<Band>& bands) const;
  istr textOf(const std::vector<Row>& rows, const Band& band) const;
  bool isHeading(const std::vector<Row>& rows, const std::vector<Band>& bands, std::size_t first, std::size_t end,
                 double width) const;
  bool isCaption(const std::vector<Row>& rows, const Band& band) const {
    return vnkGetCaptionLabel(textOf(rows, band)) > 0;
  }

  DKTLStory& story_;
  VNKColumnFlow& state_;
  std::map<Spot, std::vector<Row>> rows_;
  std::set<Spot> open_;
  std::vector<DKPage*> homes_;                           ///< of the story's lines
  std::vector<std::pair<std::uint32_t, double>> fixed_;  ///< lines of the story that stay at their baselines
  const double size_, leading_;
  double gives_ = 0;
  int lower_ = 0;
  bool adds_ = false;
  std::unordered_map<const DKVisual*, Point> moved_;  ///< now, on their pages
  std::unordered_set<const DKVisual*> gone_;          ///< from their pages, or back
};

// ---- What has moved before

Sheet& Flow::sheetOf(DKPage* page) {
  if (Sheet* known = findSheet(page)) return *known;
  std::vector<DKPage*> pages = vnkPageFindMovedTogether(page);
  const bool any = !pages.empty() && std::ranges::none_of(pages, [this](auto* each) { return findSheet(each); });
  if (!any) pages = {page};
  const std::size_t first = state_.sheets.size();
  for (DKPage* each : pages) state_.sheets.push_back(SheetReader(story_, state_, each).Run());
  if (any && bringHome(pages)) {
    for (std::size_t s = first; s < state_.sheets.size(); ++s)
      for (std::size_t c = 0; c < state_.sheets[s].columns.size(); ++c) open_.insert({s, c});
  } else {
    vnkPageForgetMoved(page);
  }
  return *findSheet(page);
}

// False when other things stand there now.
bool Flow::bringHome(const std::vector<DKPage*>& pages) {
  constexpr double kNear = 2;  // points
  struct Moving {
    DKPage* page;
    Column* from;
    std::size_t item;
    const VNKMoved* note;
    Column* to;
  };
  std::deque<std::vector<VNKMoved>> notes;
  std::vector<Moving> moving;
  for (DKPage* page : pages) {
    notes.push_back(vnkPageGetMoved(page));
    std::vector<Rect> seen(notes.back().size());
    std::vector<bool> any(seen.size());
    const auto find = [&](const Rect& box) -> const VNKMoved* {
      const VNKMoved* found = nullptr;
      for (std::size_t i = 0; i < seen.size(); ++i) {
        const VNKMoved& each = notes.back()[i];
        if (!isIn(each, box)) continue;
        seen[i] = any[i] ? rectUnion(seen[i], box) : box;
        any[i] = true;
        if (!found || rectArea(each.box) < rectArea(found->box)) found = &each;
      }
      return found;
    };
    for (const DKTLLine& line : story_.lines) {
      if (story_.galleys[line.galley].page == page && !(line.flags & DKTL_LINE_OVERSET)) find(boxOf(line));
    }
    for (Column& column : findSheet(page)->columns) {
      for (std::size_t i = 0; i < column.items.size(); ++i) {
        const Item& item = column.items[i];
        const VNKMoved* note = item.placed != Placed::Foot ? find(item.box) : nullptr;
        if (!note) continue;
        Sheet* home = findSheet(note->home);
        const Point middle = rectCentre(item.box);
        const bool stays = note->home == page && std::fabs(note->by.x) < kSameLeft;
        Column* to = stays ? &column : home ? columnAt(*home, {middle.x + note->by.x, middle.y + note->by.y}) : nullptr;
        if (!to) return false;
        moving.push_back({page, &column, i, note, to});
      }
    }
    for (std::size_t i = 0; i < seen.size(); ++i) {
      const Rect &was = notes.back()[i].box, &is = seen[i];
      if (!any[i] && was.height() < kThin) continue;  // the line under a word, which goes with it
      if (!any[i] || std::fabs(was.top - is.top) > kNear || std::fabs(was.bottom - is.bottom) > kNear) return false;
    }
  }
  std::unordered_map<Column*, std::deque<Item>> stay;
  for (DKPage* page : pages)
    for (Column& column : findSheet(page)->columns) stay[&column] = std::exchange(column.items, {});
  for (const Moving& each : moving) {
    Item& item = stay[each.from][each.item];
    item.placed = Placed::Nowhere;
    item.off = each.note->by;
    item.from = each.note->home;
    item.box = {item.box.top + item.off.y, item.box.left + item.off.x, item.box.bottom + item.off.y,
                item.box.right + item.off.x};
    item.base += item.off.y;
    each.to->items.push_back(std::move(item));
    item.objects.clear();
  }
  for (auto& [column, items] : stay)
    for (Item& item : items)
      if (!item.objects.empty() || !item.annots.empty()) column->items.push_back(std::move(item));
  for (DKPage* page : pages) {
    Sheet& sheet = *findSheet(page);
    const auto isEmpty = [](const Column& column) { return column.items.empty() && column.placed.empty(); };
    sheet.added = vnkPageIsAdded(page) && std::ranges::all_of(sheet.columns, isEmpty);
    const auto arrived = std::ranges::find(moving, page, &Moving::page);
    if (sheet.added && arrived != moving.end()) layOut(sheet, *findSheet(arrived->note->home), *arrived->to);
  }
  return true;
}

Rect Flow::boxOf(const DKTLLine& line) {
  const double size = static_cast<double>(line.size);
  return {line.y + kUp * size, line.x, line.y - kDown * size, line.x + line.width};
}

void Flow::FindPlaces() {
  std::vector<Place> places;
  std::vector<DKTLLine*> moved;
  const auto leaveAll = [this](DKPage* page) {
    vnkPageForgetMoved(page);
    state_.sheets.clear();
  };
  for (DKTLLine& line : story_.lines) {
    Place& place = places.emplace_back(line.galley, line.x, line.y);
    DKPage* page = story_.galleys[line.galley].page;
    if (line.flags & DKTL_LINE_OVERSET || vnkPageFindMovedTogether(page).empty()) continue;
    sheetOf(page);
    const std::vector<VNKMoved> notes = vnkPageGetMoved(page);
    const VNKMoved* found = nullptr;
    for (const VNKMoved& each : notes)
      if (isIn(each, boxOf(line)) && (!found || rectArea(each.box) < rectArea(found->box))) found = &each;
    if (!found) continue;
    const std::optional<std::uint32_t> galley = findGalley(found->home, line.galley, found->by);
    const Point middle{line.x + line.width / 2 + found->by.x, line.y + found->by.y};
    if (!galley || !columnAt(sheetOf(found->home), middle)) return leaveAll(page);
    place = {*galley, line.x + found->by.x, line.y + found->by.y};
    moved.push_back(&line);
  }
  if (moved.empty()) return;
  // Text runs through its frames in their order.
  if (!std::ranges::is_sorted(places, {}, &Place::galley)) return leaveAll(story_.galleys.front().page);
  for (DKTLLine* line : moved) {
    DKPage* page = story_.galleys[line->galley].page;
    for (Column& column : sheetOf(page).columns)
      for (const DKText* text : line->texts) column.placed.erase(text);
    const Place& place = places[static_cast<std::size_t>(line - story_.lines.data())];
    DKPage* home = story_.galleys[place.galley].page;
    Column* column = columnAt(sheetOf(home), {place.x + line->width / 2, place.y});
    if (std::ranges::find(column->galleys, place.galley) == column->galleys.end())
      column->galleys.push_back(place.galley);
    if (place.y < column->foot) {
      double& grown = column->grown[place.galley];
      grown = std::max(grown, column->foot + kSpare - place.y);
    }
    // What it shows there is known by that frame.
    if (home != page) dkTLLineTouch(story_, *line);
  }
  pushNotes(moved, places);
  // Text that is set anew begins where its frame does.
  for (std::uint32_t i = 0; i < story_.galleys.size(); ++i) {
    const auto first = std::ranges::find(places, i, &Place::galley);
    if (first != places.end()) beginAt(i, first->y);
  }
  state_.places = std::move(places);
}

// Notes at the foot that stand in one frame with text are below all of it, wherever that ends.
void Flow::pushNotes(const std::vector<DKTLLine*>& moved, std::vector<Place>& places) {
  for (std::size_t i = 0; i < places.size(); ++i) {
    DKTLLine& line = story_.lines[i];
    Sheet* sheet = findSheet(story_.galleys[line.galley].page);
    if (!sheet || std::ranges::find(moved, &line) != moved.end()) continue;
    const Column* column = columnAt(*sheet, {line.x + line.width / 2, line.y});
    if (!column || line.y >= column->foot) continue;
    const auto grown = column->grown.find(line.galley);
    if (grown != column->grown.end()) places[i].y -= grown->second;
  }
}

void Flow::beginAt(std::uint32_t number, double base) {
  DKTLGalley& galley = story_.galleys[number];
  const double by = base - galley.top;
  if (std::fabs(by) < kSame) return;
  state_.begins.try_emplace(number, galley.top);
  galley.top += by;
  galley.filled += by;
  galley.foot += by;
}

// The frame there that lines of another one belong to; none when their text is all on this page.
std::optional<std::uint32_t> Flow::findGalley(const DKPage* page, std::uint32_t from, Point by) const {
  const DKTLGalley& own = story_.galleys[from];
  if (own.page == page && std::fabs(by.x) < kSameLeft) return from;
  for (std::uint32_t i = from; i-- > 0;) {
    const DKTLGalley& each = story_.galleys[i];
    if (each.page == page && std::fabs(each.box.left - own.box.left - by.x) < std::fabs(own.box.width()) / 2) return i;
  }
  return {};
}

void Flow::noteMoved() {
  constexpr double kStays = 0.005;
  for (std::size_t s = 0; s < state_.sheets.size(); ++s) {
    const Sheet& sheet = state_.sheets[s];
    std::vector<VNKMoved> moved;
    bool any = false;
    for (const auto& [spot, rows] : rows_) {
      if (spot.sheet != s) continue;
      std::vector<const Row*> order;
      for (const Row& row : rows) order.push_back(&row);
      std::ranges::stable_sort(order, std::greater<>(), [](const Row* row) { return row->box.top; });
      bool goesOn = false;
      for (const Row* row : order) {
        any = true;
        const double down = row->item ? row->item->down : 0;
        const double stays = row->up > 0 ? std::min(row->up, std::max(down, 0.0)) : row->up;
        VNKMoved note{
            row->box, {-row->by.x, stays - down - row->by.y}, row->item ? row->item->from : homes_[row->line]};
        const bool moves = note.home != sheet.page || std::hypot(note.by.x, note.by.y) > kStays;
        const auto goesAlong = [&note](const VNKMoved& other) {
          return note.home == other.home && pointsNear(note.by, other.by, kStays);
        };
        if (moves && goesOn && goesAlong(moved.back()))
          moved.back().box = rectUnion(moved.back().box, note.box);
        else if (moves)
          moved.push_back(note);
        goesOn = moves;
      }
    }
    vnkPageNoteMoved(sheet.page, moved, sheet.added && any);
  }
}

// ---- The edit

// What stands below the edited place in the same column goes as far as the text there.
bool Flow::push(std::uint32_t number) {
  std::vector<Mark> before, now;
  for (const Mark& mark : state_.before)
    if (mark.galley == number) before.push_back(mark);
  for (const DKTLLine& line : story_.lines)
    if (line.galley == number) now.push_back({number, line.end - line.first, line.y});
  if (before.empty()) return now.empty();
  const DKTLGalley& galley = story_.galleys[number];
  const double leading = now.empty() ? 0 : leading_;
  const double growth = now.empty() ? before.back().y - before.front().y - leading : before.back().y - now.back().y;
  if (std::fabs(growth) < kSame) return true;
  double edited = before.front().y;  // the last line that isn't only moved
  for (std::size_t k = 0; k < before.size(); ++k) {
    const Mark& was = before[before.size() - 1 - k];
    const Mark* is = k < now.size() ? &now[now.size() - 1 - k] : nullptr;
    if (is && is->length == was.length && std::fabs(was.y - is->y - growth) < kSame) continue;
    edited = was.y;
    break;
  }
  Column* column = columnOf(number);
  if (!column) return false;
  const double above = column->grown[number];
  if (edited + above < column->foot) {
    // A longer note begins higher up.
    column->lift += growth;
    column->bottom += growth;
    for (Item& item : column->items)
      if (item.placed == Placed::Foot && (item.box.top + item.box.bottom) / 2 - item.down < edited + above)
        item.down += growth;
    return true;
  }
  column->grown[number] += growth;
  column->isLoose |= std::any_of(column->placed.begin(), column->placed.end(),
                                 [edited](const auto& each) { return std::fabs(each.second - edited) < 1; });
  if (column->isLoose) column->bottom = std::min(column->bottom, column->lowest);
  const std::unordered_map<const Item*, double> beside = findBeside(*column, galley, before);
  for (Item& item : column->items) {
    if (!column->Moves(item)) continue;
    if (spans(item, galley, edited)) {
      lengthen(item, edited + item.down, growth);
      continue;
    }
    const auto own = beside.find(&item);
    if ((own == beside.end() ? (item.box.top + item.box.bottom) / 2 - item.down : own->second) > edited) continue;
    item.down += growth;
    if (std::fabs(item.down) < kSame) item.down = 0;
  }
  return true;
}

void Flow::lengthen(Item& item, double at, double growth) {
  for (const auto& [from, by] : item.longerAt)
    if (at + by <= from) at += by;
  item.longerAt[at] += growth;
  item.longer += growth;
  if (std::fabs(item.longer) >= kSame) return;
  item.longer = 0;
  item.longerAt.clear();
}

// Lines and boxes, perhaps all those of a form.
bool isRuled(const DKVisual* visual) {
  constexpr double kUpright = 2;  // points; scanned forms are crooked
  constexpr std::uint32_t kRectangle = 5;
  if (visual->kind != DKVisualKind::Path) return false;
  const DKPath& path = static_cast<const DKPathObject*>(visual)->path;
  if (path.opCount <= kRectangle) return true;
  for (std::uint32_t op = 0, point = 0; op < path.opCount; ++op) {
    if (path.ops[op] == DKPath::Curve) return false;
    if (path.ops[op] == DKPath::Close) continue;
    const Point to = path.points[point++];
    if (path.ops[op] == DKPath::Move) continue;
    const Point from = path.points[point - 2];
    if (std::fabs(to.x - from.x) > kUpright && std::fabs(to.y - from.y) > kUpright) return false;
  }
  return true;
}

// The ground under a text, or a box around it. In a table its upright lines too.
bool Flow::spans(const Item& item, const DKTLGalley& galley, double edited) const {
  const double top = item.box.top - item.down, bottom = item.box.bottom - item.down - item.longer;
  if (item.text || item.objects.size() != 1 || top < edited + 2 || bottom > edited - 1 || !isRuled(item.objects[0]))
    return false;
  // What covers a few words of one line, such as a redaction, is no ground.
  const bool words = top - bottom < 1.6 * leading_ && item.box.width() < 0.5 * galley.box.width();
  const bool covers = !words && item.box.left < galley.box.left + size_ && item.box.right > galley.box.left + 2 * size_;
  return covers || (state_.cells && item.box.width() < kThin);
}

// Lines beside a text stand in rows with its own, as answers beside questions do, and move one by one. Else they are a
// text of their own, such as a note in the margin, which moves as a whole: for its lines, where the first one stands.
std::unordered_map<const Item*, double> Flow::findBeside(const Column& column, const DKTLGalley& galley,
                                                         const std::vector<Mark>& lines) const {
  constexpr double kMostInRows = 0.7, kFull = 0.8, kWide = 14;  // the last: ems
  constexpr std::size_t kFew = 3;
  struct Text {
    std::vector<const Item*> items;
    Rect box;
    std::size_t inRows = 0;
  };
  std::vector<const Item*> order;
  for (const Item& item : column.items) {
    const bool beside = item.box.right < galley.box.left - 3 || item.box.left > galley.box.right + 3;
    if (item.text && beside && column.Moves(item)) order.push_back(&item);
  }
  std::stable_sort(order.begin(), order.end(), [](const Item* a, const Item* b) { return a->box.top > b->box.top; });
  std::vector<Text> texts;
  for (const Item* item : order) {
    const auto goesOn = [&](const Text& text) {
      const double white = text.items.back()->box.bottom - item->box.top;
      return rectOverlapX(text.box, item->box) && white < whiteBetweenLines() + kMoreWhite && white > -0.5 * item->size;
    };
    const auto known = std::find_if(texts.begin(), texts.end(), goesOn);
    Text& text = known == texts.end() ? texts.emplace_back(Text{{}, item->box}) : *known;
    text.items.push_back(item);
    text.box = rectUnion(text.box, item->box);
    const auto isInRow = [item](const Mark& line) { return std::fabs(line.y - item->base + item->down) < 1; };
    text.inRows +=
        std::any_of(lines.begin(), lines.end(), isInRow) || (state_.cells && hasPartner(column, *item, galley));
  }
  std::unordered_map<const Item*, double> found;
  for (const Text& text : texts) {
    const auto full =
        static_cast<std::size_t>(std::count_if(text.items.begin(), text.items.end(), [&text](const Item* item) {
          return item->box.width() > kFull * text.box.width();
        }));
    const bool prose = text.items.size() > kFew && 2 * full > text.items.size() && text.box.width() > kWide * size_;
    if (!prose && static_cast<double>(text.inRows) >= kMostInRows * static_cast<double>(text.items.size())) continue;
    const Item& first = *text.items.front();
    for (const Item* item : text.items) found[item] = (first.box.top + first.box.bottom) / 2 - first.down;
  }
  return found;
}

// Whether something stands at the same height below the text: they are cells of one row.
bool Flow::hasPartner(const Column& column, const Item& cell, const DKTLGalley& galley) {
  return std::any_of(column.items.begin(), column.items.end(), [&](const Item& item) {
    return item.text && std::fabs(item.base - item.down - cell.base + cell.down) < 1 &&
           item.box.left < galley.box.right && item.box.right > galley.box.left;
  });
}

// The baseline of a line that text passes, as of a caption.
std::optional<double> Flow::findPlaced(const Column& column, const DKTLLine& line) {
  const auto grown = column.grown.find(line.galley);
  const double foot = grown == column.grown.end() ? line.y : line.y + grown->second;
  if (foot < column.foot) return foot + column.lift;
  if (column.isLoose) return {};
  const auto known = line.texts.empty() ? column.placed.end() : column.placed.find(line.texts.front());
  if (known != column.placed.end()) return known->second;
  for (const auto& [text, base] : column.placed)  // something in it was changed
    if (std::fabs(base - line.y) < 0.5) return line.y;
  return {};
}

void Flow::addOwn(const Spot& spot, std::vector<Row>& rows) {
  const Column& column = state_.sheets[spot.sheet].columns[spot.column];
  const std::vector<std::uint32_t>& galleys = column.galleys;
  for (std::uint32_t i = 0; i < story_.lines.size(); ++i) {
    const DKTLLine& line = story_.lines[i];
    if (std::find(galleys.begin(), galleys.end(), line.galley) == galleys.end()) continue;
    if (const std::optional<double> place = findPlaced(column, line)) {
      fixed_.push_back({i, *place});
      continue;
    }
    const double size = static_cast<double>(line.size);
    Row row;
    row.box = {line.y + kUp * size, line.x, line.y - kDown * size, line.x + line.width};
    row.base = line.y;
    row.size = size;
    row.text = row.plain = true;
    row.line = i;
    rows.push_back(row);
  }
}

std::vector<Row>& Flow::rowsOf(const Spot& spot) {
  const auto [place, fresh] = rows_.try_emplace(spot);
  if (!fresh) return place->second;
  Column& column = state_.sheets[spot.sheet].columns[spot.column];
  for (Item& item : column.items) {
    if (!column.Moves(item)) continue;
    Row row;
    row.box = item.box;
    row.box.bottom -= item.longer;
    row.base = item.base;
    row.size = item.size;
    row.text = item.text;
    row.plain = item.text && !item.whole;
    row.item = &item;
    row.Move(0, -item.down);
    place->second.push_back(row);
  }
  addOwn(spot, place->second);
  return place->second;
}

std::vector<Band> Flow::bandsOf(const std::vector<Row>& rows) const {
  std::vector<std::size_t> order(rows.size());
  for (std::size_t i = 0; i < rows.size(); ++i) order[i] = i;
  std::stable_sort(order.begin(), order.end(),
                   [&](std::size_t a, std::size_t b) { return rows[a].box.top > rows[b].box.top; });
  std::vector<Band> bands;
  for (const std::size_t i : order) {
    const Row& row = rows[i];
    if (bands.empty() || row.box.top < bands.back().box.bottom + 0.05) bands.emplace_back().box = row.box;
    Band& band = bands.back();
    band.box = rectUnion(band.box, row.box);
    const double height = row.box.height();
    if (row.text && row.size > band.size) band.base = row.base, band.size = row.size;
    band.plain &= row.text ? row.plain : height < kThin && !row.item->whole;
    band.drawn |= !row.text && height > 12;
    band.rows.push_back(i);
  }
  for (Band& band : bands) band.plain &= band.size > 0 && band.box.height() < 1.6 * band.size;
  return bands;
}

// Behind each block.
std::vector<std::size_t> Flow::blocksOf(const std::vector<Band>& bands) const {
  std::vector<std::size_t> ends;
  for (std::size_t i = 1; i < bands.size(); ++i)
    if (whiteOf(bands[i - 1], bands[i]) > whiteBetweenLines() + kMoreWhite) ends.push_back(i);
  if (!bands.empty()) ends.push_back(bands.size());
  return ends;
}

istr Flow::textOf(const std::vector<Row>& rows, const Band& band) const {
  std::vector<std::size_t> order = band.rows;
  std::sort(order.begin(), order.end(),
            [&](std::size_t a, std::size_t b) { return rows[a].box.left < rows[b].box.left; });
  istr text;
  for (const std::size_t i : order) {
    const Row& row = rows[i];
    if (!row.text) continue;
    if (!text.empty() && text.back() != u' ') text += u' ';
    if (!row.item) {
      text += dkTLGetStr(story_, story_.lines[row.line].first, story_.lines[row.line].end);
      continue;
    }
    for (const DKVisual* each : row.item->objects)
      if (each->kind == DKVisualKind::Text) text += dkTextGetString(static_cast<const DKText*>(each));
  }
  while (!text.empty() && (text.back() == u' ' || text.back() == u'\n')) text.pop_back();
  return text;
}

// A short line or two by themselves that end no sentence.
bool Flow::isHeading(const std::vector<Row>& rows, const std::vector<Band>& bands, std::size_t first, std::size_t end,
                     double width) const {
  if (end - first > 2 || first == end) return false;
  for (std::size_t i = first; i < end; ++i)
    if (!bands[i].plain || bands[i].size < 0.95 * size_) return false;
  const istr text = textOf(rows, bands[end - 1]);
  return bands[end - 1].box.width() < 0.9 * width && !text.empty() &&
         istrview(u".:;,)").find(text.back()) == istrview::npos;
}

// What stands far below the text, such as a box or the line of a footer, stays until the text comes near.
bool Flow::leaveApart(std::vector<Row>& rows, const std::vector<Band>& bands) const {
  constexpr double kFar = 4, kNear = 3;  // lines
  bool any = false;
  for (std::size_t i = bands.size(); i-- > 1;) {
    const double white = whiteOf(bands[i - 1], bands[i]) - whiteBetweenLines();
    if (white < kFar * leading_) continue;
    double pushed = 1e9;
    for (std::size_t j = i; j < bands.size(); ++j)
      for (const std::size_t row : bands[j].rows) pushed = std::min(pushed, rows[row].item ? -rows[row].by.y : 0);
    const double up = pushed > 0 ? std::min(pushed, white - kNear * leading_) : pushed;
    if (std::fabs(up) < kSame) continue;
    for (std::size_t j = i; j < bands.size(); ++j)
      for (const std::size_t row : bands[j].rows) rows[row].Move(0, up), rows[row].up += up;
    any = true;
  }
  return any;
}

// Lines of a paragraph stand apart as its leading says.
bool Flow::goesOn(const std::vector<Row>& rows, const Band& band) const {
  return std::any_of(band.rows.begin(), band.rows.end(), [&](std::size_t row) {
    return !rows[row].item && !(story_.lines[rows[row].line].flags & DKTL_LINE_FIRST);
  });
}

// Line numbers and names in the margin make columns wider on some pages, and indented lines are the most on others.
static bool haveSameEdge(const Column& a, const Column& b) {
  const auto same = [](double one, double other) { return std::fabs(one - other) < kSameLeft; };
  return same(a.box.left, b.box.left) || same(a.left, b.left) || same(a.box.left, b.left) || same(a.left, b.box.left);
}

bool Flow::settle(const Spot& spot) {
  Sheet& sheet = state_.sheets[spot.sheet];
  Column& column = sheet.columns[spot.column];
  std::vector<Row>& rows = rowsOf(spot);
  std::vector<Band> bands = bandsOf(rows);
  if (bands.empty()) return true;
  if (leaveApart(rows, bands)) bands = bandsOf(rows);
  const double bottom = lower_ ? std::max(column.floor, column.bottom - lower_ * leading_) : column.bottom;
  const double excess = bottom - bands.back().box.bottom;
  if (excess < kSpare) return true;

  std::vector<double> gives(bands.size());  // above each band
  double all = 0;
  const std::vector<std::size_t> ends = blocksOf(bands);
  std::vector<bool> nearCaption(bands.size() + 1);
  for (std::size_t block = 0; block < ends.size(); ++block) {
    const std::size_t first = block ? ends[block - 1] : 0;
    if (isCaption(rows, bands[first])) nearCaption[first] = nearCaption[ends[block]] = true;
  }
  for (std::size_t i = 1; i < bands.size(); ++i) {
    const double beyond = whiteOf(bands[i - 1], bands[i]) - whiteBetweenLines();
    if (goesOn(rows, bands[i])) continue;
    if (beyond > 0.1 * leading_ && beyond < 6 * leading_) gives[i] = gives_ * beyond;
    if (nearCaption[i]) gives[i] = std::min(gives[i], 1.5);
    all += gives[i];
  }
  const auto shrink = [&](double by, std::size_t end, double most) {
    double up = 0;
    for (std::size_t i = 1; i < end; ++i) {
      up += most > 0 ? gives[i] * std::min(by, most) / most : 0;
      for (const std::size_t row : bands[i].rows) rows[row].Move(0, up);
    }
  };
  if (excess - kSpare < all) {
    shrink(excess, bands.size(), all);
    return true;
  }

  if (!column.below.empty()) {
    for (const std::size_t under : column.below) {
      for (Row& row : rowsOf({spot.sheet, under})) row.Move(0, -excess);
      open_.insert({spot.sheet, under});
    }
    return true;
  }

  // The last lines go on.
  if (sheet.fields) return false;
  const double width = column.box.width();
  std::size_t cut = bands.size();
  double rest = all;
  for (std::size_t block = ends.size(); block-- > 0;) {
    const std::size_t first = block ? ends[block - 1] : 0;
    for (std::size_t i = ends[block]; i-- > first && i > 0;) {
      rest -= gives[i];
      const Band &above = bands[i - 1], &below = bands[i];
      const bool parts = above.plain && below.plain && above.base - below.base > 0.9 * leading_;
      if (i > first && !parts) continue;
      if (bottom - above.box.bottom - kSpare > rest) continue;
      if (i == first && block > 0 && isHeading(rows, bands, block > 1 ? ends[block - 2] : 0, first, width)) continue;
      cut = i;
      break;
    }
    if (cut < bands.size()) break;
  }
  if (cut == bands.size()) return false;
  const double left = bottom - bands[cut - 1].box.bottom;
  if (left > kSpare) shrink(left, cut, rest);
  std::vector<Row> going, staying;
  std::vector<bool> gone(rows.size());
  for (std::size_t i = cut; i < bands.size(); ++i)
    for (const std::size_t row : bands[i].rows) gone[row] = true;
  for (std::size_t i = 0; i < rows.size(); ++i) (gone[i] ? going : staying).push_back(rows[i]);
  rows = std::move(staying);

  Spot next{};
  if (!findNext(spot, next)) return false;
  const Column& to = state_.sheets[next.sheet].columns[next.column];
  std::vector<Row>& there = rowsOf(next);
  const std::vector<Band> known = bandsOf(there), arriving = bandsOf(going);
  const Band &first = arriving.front(), &last = arriving.back();
  if (known.empty()) {
    for (Row& row : going) row.Move(to.left - column.left, to.box.top - first.box.top);
    there = std::move(going);
    open_.insert(next);
    return true;
  }
  const bool lines = first.plain && known.front().plain;
  // Of a column that is one long list most lines are indented.
  const bool below = std::fabs(to.box.left - column.box.left) < kSameLeft;
  const bool asWide = std::fabs(to.box.width() - column.box.width()) < kSameLeft;
  const double dx = below || (!asWide && haveSameEdge(column, to)) ? 0
                    : asWide                                       ? to.box.left - column.box.left
                                                                   : to.left - column.left;
  const double dy = lines ? known.front().base - first.base : known.front().box.top - first.box.top;
  const std::vector<std::size_t> theirs = blocksOf(known);
  double push = first.box.top - last.box.bottom + whiteBetweenLines();
  if (lines && last.plain) push = first.base - last.base + leading_;
  if (theirs.size() > 1 && isHeading(there, known, 0, theirs[0], to.box.width())) push += 0.8 * leading_;
  for (Row& row : there) row.Move(0, -push);
  for (Row& row : going) {
    row.Move(dx, dy);
    there.push_back(row);
  }
  open_.insert(next);
  return true;
}

// The next column of the page or of one behind it where text goes on, but not in another chapter.
bool Flow::findNext(const Spot& spot, Spot& next) {
  constexpr double kTitle = 1.4, kWhiteHead = 5;  // times the size of the text; lines
  const Column& own = state_.sheets[spot.sheet].columns[spot.column];
  // Beside the text of one there may be notes in the margin.
  const auto isOnly = [](const Sheet& sheet) { return std::ranges::count_if(sheet.columns, &Column::running) == 1; };
  const bool only = isOnly(state_.sheets[spot.sheet]);
  const auto isAsWide = [&, width = own.box.width(), text = own.box.right - own.left](const Sheet& sheet,
                                                                                      const Column& column) {
    // Long lines of program text stick out.
    return std::fabs(column.box.width() - width) <= kSameColumn * width ||
           std::fabs(column.box.right - column.left - text) <= kSameColumn * text ||
           (only && isOnly(sheet) && haveSameEdge(own, column));
  };
  DKPage* page = state_.sheets[spot.sheet].page;
  std::size_t from = spot.column + 1;
  for (int pages = 0; pages <= kMostPages; ++pages, from = 0) {
    if (pages > 0) {
      if (story_.keepsPages) return false;
      page = findPageBehind(spot, page);
      if (!page || hasFields(page) || !dkPageIsEditable(page)) return vnkErrorClear(), false;
    }
    const Sheet& sheet = sheetOf(page);
    const auto number = static_cast<std::size_t>(std::find_if(state_.sheets.begin(), state_.sheets.end(),
                                                              [page](const Sheet& each) { return each.page == page; }) -
                                                 state_.sheets.begin());
    bool running = false;
    for (std::size_t i = from; i < sheet.columns.size(); ++i) {
      const Column& column = sheet.columns[i];
      const std::vector<Row>& rows = rowsOf({number, i});
      running |= column.running;
      if (!column.running || (rows.empty() && !sheet.added) || !isAsWide(sheet, column)) continue;
      next = {number, i};
      if (rows.empty()) return true;
      const Band first = bandsOf(rows).front();
      const double white = state_.sheets[spot.sheet].top - sheet.top;
      if (pages > 0 && (first.size > kTitle * size_ || white > kWhiteHead * leading_)) return false;
      return true;
    }
    if (pages > 0 && running) return false;  // text passes pictures, but no text that it would have to be read before
  }
  return false;
}

// Behind the last one comes a new one, where nothing else helps.
DKPage* Flow::findPageBehind(const Spot& spot, DKPage* page) {
  DKPage* next = dkDocGetPage(page->doc, dkDocFindPage(page->doc, page->ref) + 1);
  if (!next) return vnkErrorClear(), adds_ && fillsPage(spot, page) ? addPage(spot) : nullptr;
  const bool added = std::ranges::any_of(state_.sheets, [next](auto& each) { return each.page == next && each.added; });
  return added && !adds_ ? nullptr : next;
}

// Few lines, or such that end higher up, are a card or a box of its own. Nor does text pass other pages on its way.
bool Flow::fillsPage(const Spot& spot, const DKPage* page) {
  constexpr double kFoot = 1.0 / 3;  // of the page
  constexpr int kLines = 8;
  const Sheet& sheet = state_.sheets[spot.sheet];
  return sheet.page == page &&
         sheet.columns[spot.column].bottom < page->cropBox.bottom + kFoot * page->cropBox.height() &&
         std::ranges::count_if(rowsOf(spot), &Row::text) >= kLines;
}

DKPage* Flow::addPage(const Spot& spot) {
  const Sheet& from = state_.sheets[spot.sheet];
  DKDoc* doc = from.page->doc;
  const int end = dkDocGetPageCount(doc);
  for (const Sheet& each : state_.sheets) {
    if (!each.added || dkDocFindPage(doc, each.page->ref) >= 0) continue;
    dkDocPutPageBack(each.page, end);
    return each.page;
  }
  Sheet sheet;
  sheet.page = dkDocInsertPageLike(doc, end, from.page);
  sheet.changeCount = sheet.page->changeCount;
  sheet.life = dkPageGetContent(sheet.page)->life;
  sheet.added = true;
  layOut(sheet, from, from.columns[spot.column]);
  return state_.sheets.emplace_back(std::move(sheet)).page;
}

// A page that was made for text has the columns of another one.
void Flow::layOut(Sheet& sheet, const Sheet& from, const Column& first) {
  const std::vector<Column> own = std::exchange(sheet.columns, {});
  sheet.top = from.top;
  double top = -1e9;
  for (const Column& column : from.columns) top = std::max(top, column.box.top);
  const auto add = [&](const Column& like) {
    const auto isBeside = [&like](const Column& each) {
      return each.box.right <= like.box.left || each.box.left >= like.box.right;
    };
    if (!std::ranges::all_of(sheet.columns, isBeside)) return;
    Column& column = sheet.columns.emplace_back();
    column.box = like.box;
    column.box.top = top;
    column.bottom = column.lowest = like.box.bottom;
    column.floor = like.floor;
    column.left = like.left;
    column.running = true;
    for (const Column& each : own)
      if (!isBeside(each)) column.galleys.insert(column.galleys.end(), each.galleys.begin(), each.galleys.end());
  };
  add(first);
  // Those that are as wide come first: titles reach over several.
  const auto isAsWide = [&first](const Column& each) {
    return std::fabs(each.box.width() - first.box.width()) <= kSameColumn * first.box.width();
  };
  for (const bool wide : {true, false})
    for (const Column& each : from.columns)
      if (each.running && isAsWide(each) == wide) add(each);
  std::ranges::sort(sheet.columns, {}, [](const Column& each) { return each.box.left; });
}

// Those that have no text any more.
void Flow::takePagesOut() {
  std::unordered_set<std::size_t> used;
  for (const auto& [spot, rows] : rows_)
    if (!rows.empty()) used.insert(spot.sheet);
  for (std::size_t i = 0; i < state_.sheets.size(); ++i) {
    DKPage* page = state_.sheets[i].page;
    if (!state_.sheets[i].added || used.contains(i) || dkDocFindPage(page->doc, page->ref) < 0) continue;
    dkDocSetPageApart(page);
    std::erase_if(story_.damage, [page](const DKTLDamage& each) { return each.page == page; });
  }
}

// ---- To the pages

DKVisual* rootOf(DKVisual* visual) {
  while (visual->parent) visual = visual->parent;
  return visual;
}

void Flow::damage(DKPage* page, const DKVisual* visual) {
  Rect area = visual->bbox;
  rectGrow(area, 2, 2);
  dkTLAddDamage(story_, page, area);
}

void Flow::transform(DKPage* page, DKVisual* visual, Point by) {
  damage(page, visual);
  if (dkVisualTransform(page, visual, dkMatrixTranslation(by.x, by.y))) return vnkErrorClear();
  damage(page, visual);
}

// Texts stay where they were, without letters, and other objects without being seen.
void Flow::leave(Item& item) {
  for (DKVisual* each : item.objects) {
    damage(item.home, each);
    each->excluded = true;
    if (each->kind == DKVisualKind::Text) {
      auto* text = static_cast<DKText*>(each);
      item.pieces.emplace_back(std::exchange(text->pieces, nullptr), std::exchange(text->pieceCount, 0));
    }
    dkVisSetChanged(item.home, each);
    gone_.insert(each);
  }
}
void Flow::comeBack(Item& item) {
  for (DKVisual* copy : std::exchange(item.copies, {})) {
    damage(item.page, copy);
    if (dkPageRemoveVisObject(item.page, copy)) vnkErrorClear();
    gone_.insert(copy);
  }
  auto pieces = item.pieces.begin();
  for (DKVisual* each : item.objects) {
    each->excluded = false;
    if (each->kind == DKVisualKind::Text) {
      auto* text = static_cast<DKText*>(each);
      std::tie(text->pieces, text->pieceCount) = *pieces++;
    }
    dkVisSetChanged(item.home, each);
    damage(item.home, each);
  }
  item.pieces.clear();
}

void Flow::put(Item& item, DKPage* page, Point by) {
  const Point step{by.x - item.moved.x, by.y - item.moved.y};
  const bool stays = item.page == page;
  if (item.page == item.home) stretch(item);
  if (stays && std::hypot(step.x, step.y) < kSame) return;
  if (!stays) {
    if (item.page != item.home) comeBack(item);
    if (page != item.home && !copyTo(item, page)) return;
    if (page != item.home) leave(item);
  }
  const bool own = page == item.home;
  for (DKVisual* each : own ? item.objects : item.copies) {
    transform(page, each, stays ? step : Point{by.x - item.own.x, by.y - item.own.y});
    moved_[each] = step;
  }
  for (DKDict* annot : item.annots) {
    dkAnnotMove(annot, dkMatrixTranslation(step.x, step.y));
    if (!stays) moveToPage(annot, item.page, page);
    Rect rect;
    if (dkAnnotGetRect(annot, rect)) dkTLAddDamage(story_, page, rect, true);
  }
  if (own) item.own = by;
  item.page = page;
  item.moved = by;
}

// What stands above the text that grew stays.
void Flow::stretch(Item& item) {
  if (std::fabs(item.longer - item.stretched) < kSame) return;
  auto* path = static_cast<DKPathObject*>(item.objects[0]);
  const std::uint32_t count = path->path.pointCount;
  if (item.points.size() != count) {
    item.points.assign(path->path.points, path->path.points + count);
    for (Point& point : item.points) point = {point.x - item.own.x, point.y - item.own.y};
  }
  damage(item.home, path);
  const DKAttachedOff attached(item.home, path);
  auto* points = dkPageGetContent(item.home)->pool.NewArray<Point>(count);
  for (std::uint32_t i = 0; i < count; ++i) {
    const Point& from = item.points[i];
    points[i] = {from.x + item.own.x, from.y + item.own.y};
    for (const auto& [at, by] : item.longerAt)
      if (from.y + item.off.y < at) points[i].y -= by;
  }
  path->path.points = points;
  dkVisUpdateBounds(path);
  dkVisSetChanged(item.home, path);
  damage(item.home, path);
  item.stretched = item.longer;
}

// Tags belong to the page that they were made for.
static void dropMarks(DKVisual* copy) {
  while (copy && copy->kind == DKVisualKind::Group && static_cast<DKGroup*>(copy)->type == DKGroup::Type::Clip) {
    DKVisual* inside = nullptr;
    for (DKVisual *each = static_cast<DKGroup*>(copy)->first, *next; each; each = next) {
      next = each->next;
      each->kind == DKVisualKind::Mark ? dkVisRemove(each) : void(inside = each);
    }
    copy = inside;
  }
}

bool Flow::copyTo(Item& item, DKPage* page) {
  DKGroup* root = dkPageGetContent(page)->root;
  // What a clip cuts is cut there too.
  std::vector<DKVisual*> objects = item.objects;
  if (dkVisListLeaveClips(item.home, objects)) return vnkErrorClear(), false;
  // Lines of the story may have come there first, which stand on grounds and not under them.
  const auto known = std::find(story_.homePages.begin(), story_.homePages.end(), page);
  const DKVisual* home = nullptr;
  if (known != story_.homePages.end() && !item.text) home = story_.homes[known - story_.homePages.begin()];
  for (const DKVisual* each : objects) {
    DKVisual* copy = dkVisCopyToPage(page, each);
    dropMarks(copy);
    if (dkVisInsertAfter(page, root, home && home->parent == root ? home->prev : root->last, copy))
      return vnkErrorClear(), false;
    item.copies.push_back(copy);
  }
  return true;
}

void Flow::moveToPage(DKDict* annot, DKPage* from, DKPage* to) {
  const int index = dkPageFindAnnot(from, annot);
  if (index >= 0) dkPageDeleteAnnot(from, index, true);
  if (!annot->ref) dkDocAddObj(to->doc, DKObj(annot));
  dkPageAddAnnot(to, annot);
  if (dkDictFind(annot, DKN.P)) dkDictPut(annot, DKN.P, DKObj::Ref(to->ref));
}

// The frame of the story that a line comes to. Those of other pages are made when lines need them.
std::uint32_t Flow::galleyOn(const Spot& spot, std::uint32_t from, double dx) {
  const Sheet& sheet = state_.sheets[spot.sheet];
  const Column& column = sheet.columns[spot.column];
  if (std::find(column.galleys.begin(), column.galleys.end(), from) != column.galleys.end()) return from;
  if (!column.galleys.empty()) return *std::min_element(column.galleys.begin(), column.galleys.end());
  const DKTLGalley& own = story_.galleys[from];
  for (std::size_t i = state_.galleys; i < story_.galleys.size(); ++i) {
    const DKTLGalley& each = story_.galleys[i];
    if (each.page == sheet.page && std::fabs(each.box.left - own.box.left - dx) < 1)
      return static_cast<std::uint32_t>(i);
  }
  DKTLGalley galley = own;
  galley.id = galley.previous = galley.next = 0;
  galley.page = sheet.page;
  galley.stored = nullptr;
  galley.box.left += dx;
  galley.box.right += dx;
  story_.galleys.push_back(std::move(galley));
  dkTLNotePage(story_, sheet.page);
  addHome(sheet.page);
  return static_cast<std::uint32_t>(story_.galleys.size() - 1);
}

// New lines need an object of their page to stand behind.
void Flow::addHome(DKPage* page) {
  if (std::find(story_.homePages.begin(), story_.homePages.end(), page) != story_.homePages.end()) return;
  auto* home = static_cast<DKText*>(dkVisCopyToPage(page, story_.homes.front()));
  home->pieces = nullptr;
  home->pieceCount = 0;
  home->excluded = true;
  DKGroup* root = dkPageGetContent(page)->root;
  dkVisLinkAfter(root, root->last, home);
  story_.homes.push_back(home);
  story_.homePages.push_back(page);
}

void Flow::placeLine(const Spot& spot, const Row& row) {
  DKTLLine& line = story_.lines[row.line];
  const std::uint32_t galley = galleyOn(spot, line.galley, row.by.x);
  DKPage* page = story_.galleys[galley].page;
  if (!line.texts.empty() && rootOf(line.texts.front()) != dkPageGetContent(page)->root) dkTLLineTouch(story_, line);
  line.galley = galley;
  line.x += row.by.x;
  line.y += row.by.y;
  line.flags |= DKTL_LINE_MOVED;
}

// Frames are as high as the lines that they have got.
void Flow::fitGalleys() {
  std::vector<bool> used(story_.galleys.size());
  for (const DKTLLine& line : story_.lines) {
    DKTLGalley& galley = story_.galleys[line.galley];
    const double top = line.y + static_cast<double>(line.ascent), bottom = line.y + static_cast<double>(line.descent);
    const bool first = !used[line.galley];
    used[line.galley] = true;
    if (first && line.galley >= state_.galleys) galley.box.top = top;
    // White above a text may have given way to it.
    if (first && line.galley < state_.galleys)
      galley.box.top = std::max(state_.tops.try_emplace(line.galley, galley.box.top).first->second, top);
    galley.box.bottom = first ? bottom : std::min(galley.box.bottom, bottom);
  }
  std::size_t count = story_.galleys.size();
  while (count > state_.galleys && !used[count - 1]) --count;
  dropGalleys(count);
}

void Flow::dropGalleys(std::size_t count) {
  for (DKTLMark& mark : story_.marks) {
    if (mark.galley < count) continue;
    const auto end = story_.galleys.begin() + static_cast<std::ptrdiff_t>(count);
    const auto same =
        std::find_if(story_.galleys.begin(), end,
                     [page = story_.galleys[mark.galley].page](const DKTLGalley& each) { return each.page == page; });
    mark.galley = same == end ? 0 : static_cast<std::uint32_t>(same - story_.galleys.begin());
  }
  story_.galleys.erase(story_.galleys.begin() + static_cast<std::ptrdiff_t>(count), story_.galleys.end());
}

static void sortAsDrawn(std::vector<std::pair<const Row*, DKPage*>>& going) {
  std::unordered_map<const DKVisual*, std::size_t> order;
  std::unordered_set<const DKPage*> known;
  for (const auto& [row, page] : going) {
    if (!known.insert(row->item->home).second) continue;
    const DKGroup* root = dkPageGetContent(row->item->home)->root;
    for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) order.emplace(each, order.size());
  }
  std::stable_sort(going.begin(), going.end(), [&order](const auto& a, const auto& b) {
    return order[a.first->item->objects.front()] < order[b.first->item->objects.front()];
  });
}

int Flow::Show() {
  state_.places.clear();
  for (const DKTLLine& line : story_.lines) {
    state_.places.push_back({line.galley, line.x, line.y});
    homes_.push_back(story_.galleys[line.galley].page);
  }
  std::vector<std::pair<const Row*, DKPage*>> going, there;
  std::unordered_set<const DKPage*> fuller;
  for (auto& [spot, rows] : rows_) {
    DKPage* page = state_.sheets[spot.sheet].page;
    for (Row& row : rows) {
      if (!row.item)
        placeLine(spot, row);
      else if (row.item->home == page)
        put(*row.item, page, placeOf(row));
      else if (row.item->page == page)
        there.emplace_back(&row, page);
      else {
        going.emplace_back(&row, page);
        fuller.insert(page);
      }
    }
  }
  // What arrives comes behind or over what is there already, as it was drawn: a ground stays behind its text.
  for (const auto& [row, page] : there) {
    Item& item = *row->item;
    if (fuller.contains(page)) {
      comeBack(item);
      item.page = item.home;
      item.moved = item.own;
    }
    going.emplace_back(row, page);
  }
  if (!fuller.empty()) sortAsDrawn(going);
  for (const auto& [row, page] : going) put(*row->item, page, placeOf(*row));
  for (Sheet& sheet : state_.sheets)
    for (Column& column : sheet.columns)
      for (Item& item : column.items)
        if (item.placed == Placed::Foot) put(item, item.home, {0, column.lift - item.down});
  for (const auto& [line, base] : fixed_) {
    story_.lines[line].y = base;
    story_.lines[line].flags |= DKTL_LINE_MOVED;
  }
  fitGalleys();
  std::vector<Point> seen;
  for (const DKTLLine& line : story_.lines) seen.push_back({line.x, line.y});
  if (const int error = dkTLShow(story_)) return error;
  // What is again as it was in the file stands there to the last digit.
  for (std::size_t i = 0; i < seen.size(); ++i) {
    state_.places[i].x += story_.lines[i].x - seen[i].x;
    state_.places[i].y += story_.lines[i].y - seen[i].y;
  }
  noteMoved();
  tellOthers();
  takePagesOut();
  return 0;
}

void Flow::GiveUp() {
  for (DKTLLine& line : story_.lines)
    line.galley = std::min(line.galley, static_cast<std::uint32_t>(state_.galleys - 1));
  dropGalleys(state_.galleys);
  for (const auto& [number, base] : std::exchange(state_.begins, {}))
    if (number < state_.galleys) beginAt(number, base);
  for (const auto& [number, top] : std::exchange(state_.tops, {}))
    if (number < state_.galleys) story_.galleys[number].box.top = top;
  for (Sheet& sheet : state_.sheets)
    for (Column& column : sheet.columns)
      for (Item& item : column.items) {
        item.longer = 0;
        item.longerAt.clear();
        put(item, item.home, {});
      }
  tellOthers();
  takePagesOut();
}

void Flow::tellOthers() {
  if (!moved_.empty() || !gone_.empty()) vnkStoriesFollow(story_, moved_, gone_);
  dkTLNoteFollowers(story_);
  for (Sheet& sheet : state_.sheets) sheet.changeCount = sheet.page->changeCount;
  for (DKTLPageSeen& seen : story_.pages) seen.changeCount = seen.page->changeCount;
}

bool isCurrent(const VNKColumnFlow& flow) {
  return std::all_of(flow.sheets.begin(), flow.sheets.end(), [](const Sheet& sheet) {
    return !sheet.life.expired() && sheet.page->changeCount == sheet.changeCount;
  });
}

// Text in columns, upright, of which nothing is known that would keep it where it is.
bool canFlow(const DKTLStory& story, bool& cells) {
  if (dkTLStoryIsFitted(story)) return false;
  for (const DKTLGalley& galley : story.galleys) {
    if (!isUpright(galley.turn) || galley.overset || !dkTLGalleyCanGrow(story, galley) || !galley.around.empty() ||
        dkTLGalleyIsTextPlus(galley) || dkTLFrameIsPutOver(galley.dict) ||
        dkTLGalleyGetVAlign(galley) != DKTLVAlign::Top)
      return false;
    // Running heads have their own places, and so have cells that lines part: see rowflow.h.
    if (galley.running || galley.ruled) return false;
    cells |= galley.cell;
  }
  return true;
}

}  // namespace

static std::vector<Mark> marksOf(const DKTLStory& story) {
  std::vector<Mark> marks;
  for (const DKTLLine& line : story.lines) marks.push_back({line.galley, line.end - line.first, line.y});
  return marks;
}

// Whether the text is as short again as it was before it found no room.
static bool isShortAgain(const DKTLStory& story) {
  const std::vector<Mark>& first = story.flow->first;
  const DKTLGalley& last = story.galleys.back();
  return !last.overset && last.pushed == 0 && story.lines.size() <= first.size() &&
         story.lines.back().galley == first.back().galley && story.lines.back().y > first.back().y - kSame;
}

static void begin(DKTLStory& story) {
  story.flow = std::make_shared<VNKColumnFlow>();
  VNKColumnFlow& flow = *story.flow;
  flow.runs = canFlow(story, flow.cells);
  flow.galleys = story.galleys.size();
  flow.first = marksOf(story);
  std::map<int, double> widths;  // by size in quarters of points
  for (const DKTLLine& line : story.lines) {
    widths[static_cast<int>(std::lround(line.size * 4))] += line.width;
  }
  for (const DKTLLine& line : story.lines)
    for (const DKText* text : line.texts) flow.own[text] = line.galley;
  const auto less = [](const auto& a, const auto& b) { return a.second < b.second; };
  flow.size = std::max_element(widths.begin(), widths.end(), less)->first / 4.0;
  if (flow.runs)
    flow.leading = vnkPageLookAround(*vnkPageRead(story.galleys.front().page), kPagesAround).Leading(flow.size);
  if (flow.runs) Flow(story, flow).FindPlaces();
}

void vnkFlowTakeBack(DKTLStory& story) {
  if (dkTLCheckEditable(story)) return vnkErrorClear();  // the edit tells why
  if (!story.flow || (story.flow->full ? isShortAgain(story) : !isCurrent(*story.flow))) begin(story);
  VNKColumnFlow& flow = *story.flow;
  story.freeFoot = flow.runs;
  if (!flow.runs) return;
  if (flow.places.size() == story.lines.size()) {
    for (std::size_t i = 0; i < flow.places.size(); ++i) {
      DKTLLine& line = story.lines[i];
      line.galley = flow.places[i].galley;
      line.x = flow.places[i].x;
      line.y = flow.places[i].y;
      line.flags |= DKTL_LINE_MOVED;
    }
  }
  flow.places.clear();
  flow.before = marksOf(story);
  for (const DKTLLine& line : story.lines)
    for (const DKText* text : line.texts) flow.own[text] = line.galley;
}

bool vnkFlowOn(DKTLStory& story, int& error) {
  if (!story.flow || !story.flow->runs) return false;
  VNKColumnFlow& state = *story.flow;
  Flow flow(story, state);
  const VNKErrorGuard guard;
  const auto finds = [&flow] {
    for (const double gives : kGives)
      if (flow.Run(gives, 0)) return true;
    for (int lower = 1; lower <= kMostLower; ++lower)
      if (flow.Run(kGives[0], lower)) return true;
    return flow.Run(kGives[0], 0, true);
  };
  if (flow.Push() && finds()) {
    error = flow.Show();
    return true;
  }
  Flow(story, state).GiveUp();
  state.runs = story.freeFoot = false;
  state.full = true;
  dkTLReflowFrames(story);
  return false;
}
