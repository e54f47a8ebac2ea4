// The story's lines have two places: where their paragraphs leave them, in frames without an end, and where they are
// seen. Edits know only the first. What stands around them has its place on the page, how far the text above has pushed
// it, and where it is seen.
//
// An edit goes through these steps: flowstate knows where all was at first, flowpush pushes what is below the edited
// place, flowroom finds places for all of it, flowlines and flowitems bring it there, and the pages note what has
// moved.
#include "corvan2/flow/columns/columnflow.h"
#include "corvan2/flow/state/flowstate.h"
#include "corvan2/flow/state/knownstories.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/readpage.h"

#include <algorithm>
#include <cmath>
#include <set>
#include <unordered_set>

#include "corvan2/flow/columns/flowclash.h"
#include "corvan2/flow/columns/flowitems.h"
#include "corvan2/flow/columns/flowlines.h"
#include "corvan2/flow/columns/flowplaces.h"
#include "corvan2/flow/columns/flowpush.h"
#include "corvan2/flow/columns/flowroom.h"
#include "corvan2/flow/columns/levelcolumns.h"
#include "corvan2/flow/state/flownotes.h"
#include "corvan2/flow/state/flowpages.h"
#include "corvan2/flow/state/pagekinds.h"
#include "corvan2/flow/state/pagerooms.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/sheet/surroundings.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkannotfollow.h"
#include "dkd/layout/dkautofit.h"
#include "dkd/layout/dkframelines.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dkgalleyio.h"
#include "dkd/layout/dkparalines.h"
#include "dkd/layout/dkreflow.h"
#include "dkd/layout/dkrunaround.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/visual/dkvistransform.h"
#include "global/vnkerror.h"

namespace {

bool isUpright(const DKMatrix& turn) {
  const auto same = [](double a, double b) { return std::fabs(a - b) < 1e-3; };
  return same(turn.a, 1) && same(turn.b, 0) && same(turn.c, 0) && same(turn.d, 1) && same(turn.e, 0) && same(turn.f, 0);
}

bool isCurrent(const VNKColumnFlow& flow) {
  return std::all_of(flow.sheets.begin(), flow.sheets.end(), [](const VNKFlowSheet& sheet) {
    return !sheet.life.expired() && sheet.page->changeCount == sheet.changeCount;
  });
}

// Landscape pages may lie on their side. The space of text that is read from the right mirrors the page.
bool isQuarterTurn(const DKMatrix& turn) {
  const auto same = [](double a, double b) { return std::fabs(a - b) < 1e-3; };
  const double way = turn.a * turn.d < turn.b * turn.c ? -1 : 1;
  return same(way * turn.a, turn.d) && same(way * turn.b, -turn.c) && same(turn.a * turn.b, 0) && turn.e == 0 &&
         turn.f == 0;
}

// Text in columns of which nothing is known that would keep it where it is.
bool canFlow(const DKTLStory& story, bool& cells) {
  if (dkTLStoryIsFitted(story)) return false;
  const DKMatrix& turn = story.galleys.front().turn;
  if (!isQuarterTurn(turn)) return false;
  const auto isTurnedAlike = [&turn, upright = isUpright(turn)](const DKTLGalley& galley) {
    return galley.turn == turn || (upright && isUpright(galley.turn));
  };
  for (const DKTLGalley& galley : story.galleys) {
    if (!isTurnedAlike(galley) || galley.overset || !dkTLGalleyCanGrow(story, galley) || galley.boxesOver > 0 ||
        dkTLGalleyIsTextPlus(galley) || dkTLFrameIsPutOver(galley.dict) ||
        dkTLGalleyGetVAlign(galley) != DKTLVAlign::Top)
      return false;
    // Running heads have their own places, and so have cells that lines part: see rowflow.h. On pages that are turned
    // they grow as those of tables without lines do.
    if (galley.running || (galley.ruled && turn.d > 0.999)) return false;
    cells |= galley.cell;
  }
  return true;
}

}  // namespace

// Whether the text is as short again as it was before it found no room.
static bool isShortAgain(const DKTLStory& story) {
  const std::vector<VNKFlowMark>& first = story.flow->first;
  const DKTLGalley& last = story.galleys.back();
  return !last.overset && story.lines.size() <= first.size() && story.lines.back().galley == first.back().galley &&
         story.lines.back().y > first.back().y - kFlowSame;
}

// Of its last frame.
template <class Line>
static DKTLAlone measure(const std::vector<Line>& lines) {
  const auto first = std::ranges::find(lines, lines.back().galley, &Line::galley);
  return {static_cast<int>(lines.end() - first), first->y - lines.back().y};
}

// Whether it has found no place there, perhaps in an earlier session.
static bool isAlone(const DKTLStory& story) {
  const DKTLAlone first = dkTLGalleyGetAlone(story.galleys.back()), now = measure(story.lines);
  return first.lines > 0 && (now.lines > first.lines || now.height > first.height + kFlowSame);
}

// How many lines a paragraph had before its first edit.
static int countLines(const DKTLStory& story, std::uint32_t para) {
  const std::uint32_t begin = dkTLParaStart(story, para), end = story.paras[para].end;
  if (story.paras[para].before.letters == 0) {
    const auto lineAt = [&](std::uint32_t at) {
      return std::ranges::lower_bound(story.lines, at, {}, &DKTLLine::first);
    };
    return static_cast<int>(lineAt(end) - lineAt(begin));
  }
  int lines = 0;
  const auto ended = [&](std::uint32_t i) { return (story.chars[i].flags & DKTL_ENDED_LINE) != 0; };
  for (std::uint32_t i = begin; i < end; ++i) lines += ended(i) && (i == begin || !ended(i - 1));
  return lines;
}

static bool isProse(const DKTLStory& story) {
  constexpr int kLong = 3, kSeveral = 3;  // lines of one paragraph; paragraphs of two lines
  int several = 0;
  for (std::uint32_t para = 0; para < story.paras.size(); ++para) {
    const int lines = countLines(story, para);
    several += lines > 1;
    if (lines >= kLong || several >= kSeveral) return true;
  }
  return false;
}

static void begin(DKTLStory& story) {
  story.flow = std::make_shared<VNKColumnFlow>();
  VNKColumnFlow& flow = *story.flow;
  flow.prose = isProse(story);
  if (const DKMatrix& turn = story.galleys.front().turn; !isUpright(turn) && calcInverseMatrix(flow.upright, turn))
    flow.turn = turn;
  const VNKPageMoves moves = vnkPageGetMoves(story.galleys.front().page);
  flow.runs =
      canFlow(story, flow.cells) && (moves == VNKPageMoves::Below || (moves == VNKPageMoves::Clauses && flow.prose));
  flow.full = flow.runs && isAlone(story);
  flow.runs &= !flow.full;
  flow.galleys = story.galleys.size();
  flow.first = vnkFlowGetMarks(story);
  std::map<int, double> widths;  // by size in quarters of points
  for (const DKTLLine& line : story.lines) {
    widths[static_cast<int>(std::lround(line.size * 4))] += line.width;
  }
  vnkFlowNoteSeen(story);
  const auto less = [](const auto& a, const auto& b) { return a.second < b.second; };
  flow.size = std::max_element(widths.begin(), widths.end(), less)->first / 4.0;
  if (flow.runs && !vnkFlowStandsTogether(story)) vnkFlowFindPlaces(story);
}

// Lines go to where they would stand if their column had room for all of them.
static void takeHome(DKTLStory& story) {
  const std::vector<VNKFlowPlace> places = std::exchange(story.flow->places, {});
  for (std::size_t i = 0; i < places.size() && places.size() == story.lines.size(); ++i) {
    DKTLLine& line = story.lines[i];
    line.galley = places[i].galley;
    line.x = places[i].x;
    line.y = places[i].y;
    line.flags |= DKTL_LINE_MOVED;
  }
}

// Its lines are where they belong.
static void noteBefore(DKTLStory& story) {
  VNKColumnFlow& flow = *story.flow;
  flow.before = flow.again ? flow.first : vnkFlowGetMarks(story);
  if (flow.lines.empty())
    for (const DKTLLine& line : story.lines) ++flow.lines[line.galley];
}

void vnkFlowTakeBack(DKTLStory& story) {
  if (dkTLCheckEditable(story)) return vnkErrorClear();  // the edit tells why
  if (story.flow && story.flow->full && isShortAgain(story)) {
    const std::shared_ptr<VNKColumnFlow> before = story.flow;  // a line may be longer yet than its author's
    begin(story);
    story.flow->first = std::move(before->first);
    story.flow->staysFrom = before->staysFrom;
  } else if (!story.flow || (!story.flow->full && !isCurrent(*story.flow))) {
    begin(story);
  }
  VNKColumnFlow& flow = *story.flow;
  story.freeFoot = flow.runs;
  vnkFlowNoteSeen(story);
  if (!flow.runs) return;
  if (flow.sheets.empty() && vnkFlowStandsTogether(story)) {
    flow.standing = story.lines;
    flow.places.clear();
  } else {
    takeHome(story);
  }
  noteBefore(story);
}

// Whether an edit has left all lines as high as they were, and in their places. Pictures go where paragraphs begin.
static bool standsAsBefore(const DKTLStory& story) {
  return std::ranges::equal(story.lines, story.flow->before, [](const DKTLLine& line, const VNKFlowMark& before) {
    return line.galley == before.galley && std::fabs(line.y - before.y) < kFlowSame &&
           std::fabs(line.size - before.size) < kFlowSame && before.begins == ((line.flags & DKTL_LINE_FIRST) != 0);
  });
}

// They have to move after all, from where the lines before the edit belong.
static void takeHomeLate(DKTLStory& story) {
  std::vector<DKTLLine> edited = std::exchange(story.lines, std::exchange(story.flow->standing, {}));
  const DKTLLine& first = story.lines.front();
  const Point stood{first.x, first.y};
  vnkFlowFindPlaces(story);
  takeHome(story);
  noteBefore(story);
  const Point by{first.x - stood.x, first.y - stood.y};
  story.lines = std::move(edited);
  for (DKTLLine& line : story.lines) {
    line.x += by.x;
    line.y += by.y;
    line.flags |= DKTL_LINE_MOVED;
  }
}

// Whether a drawing has the page for itself, but for its title block: the rows of that go nowhere else.
static bool isDrawing(const VNKFlowSheet& sheet) {
  constexpr double kLeast = 0.25;  // of the page
  const auto isLarge = [&sheet](const VNKPageRoom& room) {
    return room.kind == VNKRoomKind::Drawing && rectArea(room.box) > kLeast * rectArea(sheet.paper);
  };
  const auto hasText = [](const VNKFlowColumn& column) {
    return std::ranges::any_of(column.items,
                               [](const VNKFlowItem& item) { return item.text && item.kind == VNKBlockKind::Text; });
  };
  return std::ranges::any_of(sheet.rooms, isLarge) && std::ranges::none_of(sheet.columns, hasText);
}

// A few words in a drawing: it doesn't move for them. Larger ones are the title of a flyer, and those of several sizes
// say something on a card.
static bool isLabel(DKTLStory& story) {
  constexpr std::size_t kMostLines = 4, kMostParas = 2;
  constexpr double kWidest = 14, kLargest = 1.8;  // ems; times the size of most text
  const std::vector<VNKFlowMark>& before = story.flow->before;
  DKPage* page = story.galleys.front().page;
  if (story.flow->row) return isDrawing(vnkFlowGetSheet(story, page));
  if (before.size() > kMostLines || story.paras.size() > kMostParas) return false;
  const VNKFlowSheet& sheet = vnkFlowGetSheet(story, page);
  const VNKPageRoom* drawing = before.empty() ? nullptr : vnkFlowFindDrawing(sheet, before.front().text);
  if (!before.empty() && !drawing) return false;  // beside a ground that stands in no column, such as a bar
  if (drawing && drawing->kind == VNKRoomKind::Cards) return false;
  return std::ranges::all_of(before, [&, largest = kLargest * vnkPageRead(page)->mainSize](const VNKFlowMark& line) {
    return sheet.labels.contains(line.text) && line.width < kWidest * line.size && line.size < largest &&
           vnkIsSameSize(line.size, before.front().size);
  });
}

static void tellOthers(DKTLStory& story, const VNKFlowSteps& steps) {
  auto& known = dkDocCache<VNKKnownStories>(story.pages.front().page->doc).pages;
  for (const DKPage* page : steps.reached)
    if (const auto of = known.find(page->ref); of != known.end()) of->second.moreTexts = true;
  if (!steps.moved.empty() || !steps.gone.empty()) vnkStoriesFollow(story, steps.moved, steps.gone);
  dkTLNoteFollowers(story);
  for (VNKFlowSheet& sheet : story.flow->sheets) sheet.changeCount = sheet.page->changeCount;
  for (DKTLPageSeen& seen : story.pages) seen.changeCount = seen.page->changeCount;
}

// Words in a drawing may lie in its group, and have gone with it. Those beside them on a line follow.
static void noteCarried(DKTLStory& story, const VNKFlowSteps& steps) {
  const auto isCarried = [&steps](const DKText* text) { return steps.moved.contains(text); };
  for (DKTLLine& line : story.lines) {
    const auto carried = std::ranges::find_if(line.texts, isCarried);
    if (carried == line.texts.end()) continue;
    const Point way = steps.moved.at(*carried), by = dkVectorTransform(way, story.flow->upright);
    for (DKText* text : line.texts)
      if (!isCarried(text) &&
          dkVisualTransform(story.galleys[line.galley].page, text, dkMatrixTranslation(way.x, way.y)))
        vnkErrorClear();
    line.shown = {line.shown.x + by.x, line.shown.y + by.y};
    line.flags |= DKTL_LINE_MOVED;
  }
  for (DKTLMark& mark : story.marks) {
    const auto found = steps.moved.find(mark.path);
    if (found != steps.moved.end()) mark.place = {mark.place.x + found->second.x, mark.place.y + found->second.y};
  }
}

// The lines that stand below the room of their frames.
static std::size_t countBelow(const DKTLStory& story) {
  return static_cast<std::size_t>(std::ranges::count_if(story.lines, [&story](const DKTLLine& line) {
    return line.y + static_cast<double>(line.descent) < story.galleys[line.galley].lowest - kFlowSpare;
  }));
}

static bool findRoom(DKTLStory& story, VNKFlowRoom& room) {
  constexpr std::size_t kLostForClash = 3;  // lines
  // Of the white that is more than between lines. Pages look alike with the first; the others are better than lost
  // text.
  constexpr double kGives[] = {0.3, 0.6, 0.85};
  constexpr int kMostLower = 2;  // lines below the last one of a full page, where nothing else helps
  const auto find = [&](VNKFlowWays ways) {
    while (vnkFlowFindLevelRoom(story, ways, room)) {
      const VNKFlowClashes clashes = vnkFlowFindClashes(story, room);
      if (clashes.count == 0) return true;
      // What comes back has no sound place there, or nothing can come to what stands there.
      if (clashes.first >= ways.staying) return false;
      ways.staying = std::min(clashes.first + 1, ways.staying - 1);
    }
    return false;
  };
  if (find({kGives[0]})) return true;
  const bool even = story.flow->evenWhite.value_or(false);  // else white has given so much already
  for (const double gives : kGives)
    if ((even || gives > kGives[0]) && find({gives, 0, false, true})) return true;
  for (int lower = 1; lower <= kMostLower; ++lower)
    if (find({kGives[0], lower, false, true})) return true;
  constexpr int kAllLower = 1000;  // lines, where no text goes on
  if (vnkFlowGetSheet(story, story.galleys.front().page).ends && find({kGives[2], kAllLower})) return true;
  if (find({kGives[0], 0, true})) return true;
  if (story.onlyWithRoom) return false;
  // Some words on each other are better than many lines without room.
  const std::size_t most = countBelow(story) / kLostForClash;
  return most > 0 && vnkFlowFindLevelRoom(story, {kGives[0], 0, true}, room) &&
         vnkFlowFindClashes(story, room).count <= most;
}

// Puts lines and grounds of tables together again that were cut so that rows could part. False when there are none.
static bool joinRows(VNKColumnFlow& flow) {
  bool any = false;
  for (VNKFlowSheet& sheet : flow.sheets) {
    if (sheet.cuts.empty() || sheet.life.expired()) continue;
    vnkPageJoinRows(sheet.page, std::exchange(sheet.cuts, {}));
    any = true;
  }
  return any;
}

static bool standsAsAtFirst(const VNKColumnFlow& flow) {
  const auto isHome = [](const VNKFlowItem& item) {
    return item.page == item.home && std::hypot(item.moved.x, item.moved.y) < kFlowSame &&
           std::fabs(item.longer.all()) < kFlowSame;
  };
  return std::ranges::all_of(flow.sheets, [&](const VNKFlowSheet& sheet) {
    return std::ranges::all_of(sheet.columns,
                               [&](const VNKFlowColumn& column) { return std::ranges::all_of(column.items, isHome); });
  });
}

// Brings all to the pages.
static int show(DKTLStory& story, VNKFlowRoom& room) {
  VNKColumnFlow& state = *story.flow;
  std::vector<DKPage*> homes;
  state.places.clear();
  for (const DKTLLine& line : story.lines) {
    state.places.push_back({line.galley, line.x, line.y});
    homes.push_back(story.galleys[line.galley].page);
  }
  vnkFlowPlaceLines(story, room);
  const VNKFlowSteps steps = vnkFlowMoveItems(story, room);
  noteCarried(story, steps);
  vnkFlowFitGalleys(story);
  std::vector<Point> seen;
  for (const DKTLLine& line : story.lines) seen.push_back({line.x, line.y});
  if (const int error = dkTLShow(story)) return error;
  // What is again as it was in the file stands there to the last digit.
  for (std::size_t i = 0; i < seen.size(); ++i) {
    state.places[i].x += story.lines[i].x - seen[i].x;
    state.places[i].y += story.lines[i].y - seen[i].y;
  }
  vnkFlowNoteMoved(story, room, homes);
  const bool joined = standsAsAtFirst(state) && joinRows(state);
  tellOthers(story, steps);
  vnkFlowTakePagesOut(story, room);
  if (joined) story.flow = nullptr, story.freeFoot = false;  // the next edit begins anew
  return 0;
}

static int showInPlace(DKTLStory& story) {
  story.flow->standing.clear();
  vnkFlowFitGalleys(story);
  if (const int error = dkTLShow(story)) return error;
  tellOthers(story, {});
  return 0;
}

// What stands around the story goes back to where it was at first, and frames make room for it.
static void giveUp(DKTLStory& story) {
  VNKColumnFlow& state = *story.flow;
  for (DKTLLine& line : story.lines) line.galley = std::min(line.galley, static_cast<std::uint32_t>(state.galleys - 1));
  vnkFlowDropGalleys(story, state.galleys);
  for (const auto& [number, line] : std::exchange(state.begins, {}))
    if (number < state.galleys) vnkFlowBeginAt(story, number, line);
  for (const auto& [number, top] : std::exchange(state.tops, {}))
    if (number < state.galleys) story.galleys[number].box.top = top;
  const VNKFlowSteps steps = vnkFlowMoveItemsBack(story);
  noteCarried(story, steps);
  joinRows(state);
  tellOthers(story, steps);
  vnkFlowTakePagesOut(story, {});
  state.runs = story.freeFoot = false;
  state.full = true;
  dkTLGalleyNoteAlone(story.galleys.back(), measure(state.first));
  dkTLReflowFrames(story);
}

// Frames move what stands below them from now on. What pages noted before says nothing of that: the next text would
// bring some of it back, onto the rest.
static void giveUpForGood(DKTLStory& story) {
  giveUp(story);
  for (const DKTLGalley& galley : story.galleys) vnkPageForgetMoved(galley.page);
}

// Nothing has been brought to the pages yet, but the search for room may have added some behind the `known` ones.
static int refuse(const DKTLStory& story, std::size_t known) {
  joinRows(*story.flow);
  for (std::size_t i = known; i < story.flow->sheets.size(); ++i)
    if (const VNKFlowSheet& sheet = story.flow->sheets[i]; sheet.added && !sheet.brought) dkDocSetPageApart(sheet.page);
  return vnkErrorSet(VNK_NOT_IN_SCOPE, "The page has no room for this text");
}

bool vnkFlowOn(DKTLStory& story, int& error) {
  if (!story.flow) return false;
  if (story.flow->full && !isAlone(story)) dkTLGalleyNoteAlone(story.galleys.back(), {});
  if (!story.flow->runs) return false;
  const VNKErrorGuard guard;
  if (story.flow->sheets.empty() && !story.flow->row && standsAsBefore(story)) return error = showInPlace(story), true;
  if (!story.flow->standing.empty()) takeHomeLate(story);
  if (vnkFlowStays(story) || isLabel(story)) return giveUp(story), false;
  VNKFlowRoom room;
  const std::size_t sheets = story.flow->sheets.size();
  if (!vnkFlowPush(story) || !findRoom(story, room)) {
    if (story.onlyWithRoom) return error = refuse(story, sheets), true;
    return giveUpForGood(story), false;
  }
  story.flow->again = false;
  error = show(story, room);
  return true;
}

void vnkFlowStay(DKTLStory& story) {
  story.flow->staysFrom = story.chars.size();
}

// It runs from where things stood at first.
static void runAgain(DKTLStory& story) {
  VNKColumnFlow& state = *story.flow;
  state.runs = story.freeFoot = state.again = true;
  state.sheets.clear();
}

bool vnkFlowGoOn(DKTLStory& story) {
  VNKColumnFlow& state = *story.flow;
  if (std::exchange(state.staysFrom, SIZE_MAX) == SIZE_MAX) return false;
  if (!state.full) return true;  // its row knows where all stood
  dkTLGalleyNoteAlone(story.galleys.back(), {});
  state.full = false;
  if (std::exchange(state.row, {})) return story.row = nullptr, true;
  runAgain(story);
  return true;
}

void vnkFlowLeave(DKTLStory& story) {
  if (story.flow && !story.flow->standing.empty()) takeHomeLate(story);
  if (story.flow && story.flow->runs) giveUp(story);
  story.flow = nullptr;
}

bool vnkFlowKnowsPage(const DKTLStory& story, const DKPage* page) {
  return story.flow && story.flow->FindSheet(page);
}

bool vnkFlowRow(DKTLStory& story, const VNKRowEdge& row, int& error) {
  if (!story.flow || story.flow->runs || story.flow->full) return false;
  VNKColumnFlow& flow = *story.flow;
  DKPage* page = story.galleys.front().page;
  vnkPageForgetMoved(page);  // rows stay where other texts have moved them
  flow.row = row;
  flow.runs = true;
  return vnkFlowOn(story, error);
}
