#include "dkd/layout/dkgalley.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "dkd/document/dkpage.h"
#include "dkd/document/dksettings.h"
#include "dkd/layout/dkautofit.h"
#include "dkd/layout/dkreflow.h"
#include "dkd/layout/dkrunaround.h"
#include "dkd/layout/dktlbefore.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/visual/dkvismove.h"
#include "global/vnkerror.h"

namespace {

constexpr double kLeastWidth = 10, kMost = 14'400;  // points
constexpr double kSame = 0.01;

int check(DKTLStory& story, std::uint32_t galley) {
  if (galley >= story.galleys.size()) return vnkErrorSet(VNK_OUT_OF_RANGE, "There is no such text box");
  return dkTLCheckEditable(story);
}

double heightOf(const DKTLLine& line) {
  return static_cast<double>(line.ascent - line.descent);
}

// Text stands as high below the upper edge, and as far from the left one, as before.
void moveLines(DKTLStory& story, const DKTLLineRange& lines, double dx) {
  for (std::uint32_t i = lines.first; i < lines.end; ++i) {
    DKTLLine& line = story.lines[i];
    if (story.paras[dkTLParaOf(story, line.first)].props.align != DKTLAlign::Left) dkTLLineTouch(story, line);
    line.x += dx;
    line.flags |= DKTL_LINE_MOVED;
  }
}

}  // namespace

// What is set against the edge of the frame stays there.
static void moveEdgeStops(DKTLParaProps& props, double before, double now) {
  constexpr double kAtEdge = 2;  // points
  if (!props.tabs) return;
  for (DKTLTab& tab : *props.tabs) {
    if (tab.kind == DKTLTabKind::End && std::fabs(tab.at - before) < kAtEdge) tab.at += now - before;
  }
}

int dkTLGalleyResize(DKTLStory& story, std::uint32_t number, const Rect& wanted) {
  if (const int error = check(story, number)) return error;
  const DKTLLineRange lines = dkTLGalleyGetLineRange(story, number);
  DKTLGalley& galley = story.galleys[number];
  const Rect before = galley.box;
  Rect box = wanted;
  for (const double edge : {box.left, box.right, box.top, box.bottom}) {
    if (!(std::fabs(edge) < kMost * 2)) return vnkErrorSet(VNK_OUT_OF_RANGE, "A text box can't be that large");
  }
  const bool leftMoved = std::fabs(box.left - before.left) > kSame,
             rightMoved = std::fabs(box.right - before.right) > kSame;
  if (box.width() < kLeastWidth) leftMoved ? box.left = box.right - kLeastWidth : box.right = box.left + kLeastWidth;
  const double least = lines.first < lines.end ? heightOf(story.lines[lines.first]) : kLeastWidth;
  const bool topMoved = std::fabs(box.top - before.top) > kSame,
             bottomMoved = std::fabs(box.bottom - before.bottom) > kSame;
  if (box.height() < least) topMoved ? box.top = box.bottom + least : box.bottom = box.top - least;

  const std::uint32_t first = lines.first < lines.end ? story.lines[lines.first].first : 0;
  const std::uint32_t last = lines.first < lines.end ? story.lines[lines.end - 1].first : first;
  const std::uint32_t endPara = dkTLParaOf(story, last) + 1;
  if (leftMoved || rightMoved) {
    for (std::uint32_t para = dkTLParaOf(story, first); para < endPara; ++para) {
      dkTLParaTouch(story, para);
      moveEdgeStops(story.paras[para].props, before.width(), box.width());
    }
    moveLines(story, lines, box.left - before.left);
  }
  galley.top += box.top - before.top;
  galley.box = box;
  dkTLGalleyNoteWider(galley, {});
  if (topMoved || bottomMoved) dkTLGalleyKeepHeight(story, number);
  story.edited = true;
  return dkTLReflow(story, first, endPara);
}

static const DKName kCanGrow = dkNameCreate("CanGrow");

bool dkTLGalleyKeepsHeight(const DKTLGalley& galley) {
  const DKObj stored = dkDictGet(galley.dict, kCanGrow);
  return !stored.isNull() && !stored.asBool();
}

bool dkTLGalleyCanGrow(const DKTLStory& story, const DKTLGalley& galley) {
  if (dkTLStoryIsFitted(story)) return false;  // its letters have to find room in it
  return !dkTLGalleyKeepsHeight(galley) ||
         (dkSettings().growAllBoxes && dkTLGalleyGetVAlign(galley) == DKTLVAlign::Top);
}

bool dkTLGalleyHasGivenWidth(const DKTLGalley& galley) {
  return galley.ruled || dkTLFrameIsPutOver(galley.dict);
}

void dkTLGalleyKeepHeight(DKTLStory& story, std::uint32_t number) {
  const DKTLLineRange lines = dkTLGalleyGetLineRange(story, number);
  DKTLGalley& galley = story.galleys[number];
  if (!dkTLGalleyKeepsHeight(galley)) dkDictPut(dkTLGalleyOwnDict(galley), kCanGrow, DKObj(false));
  galley.foot = galley.box.bottom;
  galley.lowest = dkTLGalleyCanGrow(story, galley) ? std::min(galley.lowest, galley.foot) : galley.foot;
  galley.filled = galley.lowest;
  if (lines.first < lines.end) galley.filled -= static_cast<double>(story.lines[lines.first].descent);
}

void dkTLGalleyLetGrow(DKTLGalley& galley) {
  dkDictRemove(dkTLGalleyOwnDict(galley), kCanGrow);
}

int dkTLGalleyMoveDown(DKTLStory& story, std::uint32_t number, double by) {
  if (const int error = check(story, number)) return error;
  DKTLGalley& galley = story.galleys[number];
  galley.top -= by;
  galley.box.top -= by;
  if (dkTLGalleyCanGrow(story, galley)) galley.foot -= by;
  return dkTLReflowFrames(story);
}

// ---- Frames that are parted and joined

int dkTLGalleySplitAfter(DKTLStory& story, std::uint32_t line) {
  if (line + 1 >= story.lines.size() || story.lines[line].galley != story.lines[line + 1].galley)
    return vnkErrorSet(VNK_OUT_OF_RANGE, "Nothing stands behind this line");
  const std::uint32_t number = story.lines[line].galley;
  if (const int error = check(story, number)) return error;
  DKTLGalley rest = story.galleys[number];
  rest.id = 0;
  rest.dict = nullptr;
  const DKTLLine &last = story.lines[line], &next = story.lines[line + 1];
  rest.top = next.y;
  rest.topSize = static_cast<double>(next.size);
  rest.box.top = next.y + static_cast<double>(next.ascent);
  DKTLGalley& galley = story.galleys[number];
  galley.box.bottom = galley.foot = galley.lowest = last.y + static_cast<double>(last.descent);
  galley.filled = last.y;
  galley.overset = false;
  story.galleys.insert(story.galleys.begin() + number + 1, rest);
  for (std::uint32_t i = line + 1; i < story.lines.size(); ++i) ++story.lines[i].galley;
  dkTLForgetOriginals(story);
  dkTLSetChanged(story);
  return 0;
}

int dkTLGalleySplitParas(DKTLStory& story, std::uint32_t galley) {
  bool any = false;
  const auto isEmpty = [&story](std::uint32_t line) { return story.lines[line].end - story.lines[line].first <= 1; };
  const DKTLLineRange lines = dkTLGalleyGetLineRange(story, galley);
  for (std::uint32_t i = lines.first; i + 1 < lines.end; ++i) {
    const bool ends = story.chars[story.lines[i].end - 1].flags & DKTL_PARA_END;
    if (!ends || (isEmpty(i) && isEmpty(i + 1))) continue;
    if (const int error = dkTLGalleySplitAfter(story, i)) return error;
    any = true;
  }
  return any ? 0 : vnkErrorSet(VNK_NOT_IN_SCOPE, "The text box has a single paragraph");
}

namespace {

bool canJoin(const DKTLStory& story, std::uint32_t galley) {
  if (galley + 1 >= story.galleys.size()) return false;
  const DKTLGalley &upper = story.galleys[galley], &lower = story.galleys[galley + 1];
  const DKMatrix &a = upper.turn, &b = lower.turn;
  const auto same = [](double one, double other) { return std::fabs(one - other) < kSame; };
  if (upper.page != lower.page || !same(a.a, b.a) || !same(a.b, b.b) || !same(a.e, b.e) || !same(a.f, b.f))
    return false;
  const DKTLLineRange above = dkTLGalleyGetLineRange(story, galley), below = dkTLGalleyGetLineRange(story, galley + 1);
  if (above.first == above.end || below.first == below.end) return true;
  return story.lines[below.first].y < story.lines[above.end - 1].y;
}

}  // namespace

int dkTLGalleyJoinNext(DKTLStory& story, std::uint32_t number) {
  if (const int error = check(story, number)) return error;
  if (!canJoin(story, number)) return vnkErrorSet(VNK_NOT_IN_SCOPE, "The next text box does not lie below this one");
  const DKTLLineRange above = dkTLGalleyGetLineRange(story, number), below = dkTLGalleyGetLineRange(story, number + 1);
  DKTLGalley &upper = story.galleys[number], lower = story.galleys[number + 1];
  const Rect box = rectUnion(upper.box, lower.box);
  // Each paragraph keeps its edges.
  const auto indent = [&](const DKTLLineRange& lines, const Rect& from) {
    std::uint32_t known = static_cast<std::uint32_t>(story.paras.size());
    for (std::uint32_t i = lines.first; i < lines.end; ++i) {
      const std::uint32_t para = dkTLParaOf(story, story.lines[i].first);
      if (para == std::exchange(known, para) || !(story.lines[i].flags & DKTL_LINE_FIRST)) continue;
      DKTLParaProps& props = story.paras[para].props;
      props.start += from.left - box.left;
      props.first += from.left - box.left;
      props.end += box.right - from.right;
    }
  };
  indent(above, upper.box);
  indent(below, lower.box);
  if (above.first < above.end && below.first < below.end && story.lines[below.first].flags & DKTL_LINE_FIRST) {
    const std::uint32_t para = dkTLParaOf(story, story.lines[above.end - 1].first);
    DKTLParaProps& props = story.paras[para].props;
    const double drop = story.lines[above.end - 1].y - story.lines[below.first].y;
    if (props.leading > 0) props.spaceAfter = std::max(drop - props.leading, 0.0);
  }
  upper.box = box;
  upper.foot = std::min(upper.foot, lower.foot);
  upper.lowest = std::min(upper.lowest, lower.lowest);
  upper.filled = std::min(upper.filled, lower.filled);
  upper.overset = lower.overset;
  story.galleys.erase(story.galleys.begin() + number + 1);
  for (std::uint32_t i = below.first; i < story.lines.size(); ++i) --story.lines[i].galley;
  dkTLForgetOriginals(story);
  dkTLSetChanged(story);
  return 0;
}

int dkTLChainJoinGalleys(DKTLStory& story, int& apart) {
  apart = 0;
  bool any = false;
  for (std::uint32_t i = 0; i + 1 < story.galleys.size();) {
    if (canJoin(story, i)) {
      if (const int error = dkTLGalleyJoinNext(story, i)) return error;
      any = true;
    } else {
      ++apart;
      ++i;
    }
  }
  return any ? 0 : vnkErrorSet(VNK_NOT_IN_SCOPE, "Failed to join %d Galley/s", apart);
}

// ---- Dictionaries

DKDict* dkTLGalleyOwnDict(DKTLGalley& galley) {
  DKDict* dict = dkDictCopyToDoc(galley.page->doc, galley.dict);
  galley.dict = dict;
  return dict;
}

static const DKName kTextPlus = dkNameCreate("TextPlus"), kCheckBox = dkNameCreate("CheckBox");

void dkTLGalleySetTextPlus(DKTLGalley& galley, bool cross) {
  DKDict* dict = dkTLGalleyOwnDict(galley);
  dkDictPut(dict, kTextPlus, DKObj(1));
  if (cross) dkDictPut(dict, kCheckBox, DKObj(1));
}

bool dkTLGalleyIsTextPlus(const DKTLGalley& galley) {
  return dkTLFrameIsTextPlus(galley.dict);
}

bool dkTLFrameIsTextPlus(const DKDict* dict) {
  return dkDictGetInt(dict, kTextPlus) != 0;
}

// With where the frame has stood since.
static const DKName kRaised = dkNameCreate("Raised");

// Nothing when the first value is 0.
static void note(DKTLGalley& galley, DKName key, std::initializer_list<double> values) {
  const bool any = *values.begin() != 0;
  if (!any && dkDictGet(galley.dict, key).isNull()) return;
  DKDict* dict = dkTLGalleyOwnDict(galley);
  dkDictRemove(dict, key);
  if (!any) return;
  DKArray* array = dkDictMakeArray(dict, key);
  for (const double value : values) dkArrayAppend(array, DKObj(value));
}

static double noted(const DKTLGalley& galley, DKName key, std::size_t index) {
  return dkArrayGet(dkDictGetArray(galley.dict, key), index).asReal();
}

double dkTLGalleyGetRaised(const DKTLGalley& galley) {
  constexpr double kThere = 0.5;  // points
  return std::fabs(noted(galley, kRaised, 1) - galley.box.top) < kThere ? noted(galley, kRaised, 0) : 0;
}

void dkTLGalleyNoteRaised(DKTLGalley& galley, double by) {
  note(galley, kRaised, {by, galley.box.top});
}

static const DKName kWider = dkNameCreate("Wider");

DKTLPush dkTLGalleyGetWider(const DKTLGalley& galley) {
  const double all = noted(galley, kWider, 0), left = noted(galley, kWider, 1);
  return {left, all - left};
}

void dkTLGalleyNoteWider(DKTLGalley& galley, const DKTLPush& wider) {
  note(galley, kWider, {wider.left + wider.right, wider.left});
}

static const DKName kMarkForExport = dkNameCreate("MarkForExport");

int dkTLGalleyGetMark(const DKTLGalley& galley) {
  return static_cast<int>(std::clamp<std::int64_t>(dkDictGetInt(galley.dict, kMarkForExport), 0, INT32_MAX));
}
void dkTLGalleySetMark(DKTLGalley& galley, int mark) {
  DKDict* dict = dkTLGalleyOwnDict(galley);
  mark > 0 ? dkDictPut(dict, kMarkForExport, DKObj(mark)) : void(dkDictRemove(dict, kMarkForExport));
}

bool dkTLGalleyIsCheckBox(const DKTLGalley& galley) {
  return dkDictGetInt(galley.dict, kCheckBox) != 0;
}

// The space of its frames is mirrored, so that lines follow x again; letters stand upright on the page all the same.
int dkTLStoryTurnDirection(DKTLStory& story) {
  if (const int error = dkTLCheckEditable(story)) return error;
  for (std::uint32_t i = 0; i < story.paras.size(); ++i) dkTLParaTouch(story, i);
  for (DKTLLine& line : story.lines) {
    dkTLLineTouch(story, line);
    const Rect& box = story.galleys[line.galley].box;
    line.x -= box.left + box.right;  // as far from the edge where it begins
  }
  dkTLForgetOriginals(story);  // their places are those of the old space
  const auto mirror = [](Rect& box) { box = {box.top, -box.right, box.bottom, -box.left}; };
  for (DKTLGalley& galley : story.galleys) {
    galley.turn.a = -galley.turn.a;
    galley.turn.b = -galley.turn.b;
    mirror(galley.box);
    for (Rect& each : galley.around) mirror(each);
  }
  for (DKTLStyle& style : story.styles) {
    style.shape.a = -style.shape.a;
    style.shape.c = -style.shape.c;
  }
  story.edited = true;
  return dkTLReflow(story, 0, static_cast<std::uint32_t>(story.paras.size()));
}
