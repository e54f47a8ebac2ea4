/*
 * Moves the lines of a story into the columns found for them and keeps its list of frames in step.
 * Frames numbered from `flow->galleys` on are added ones, made when a line comes to a column that
 * has none. Lines are to be placed first and the frames fitted after, which also drops added
 * frames left empty at the end of the list.
 */
#include "corvan2/flow/columns/flowlines.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "corvan2/flow/state/flowstate.h"
#include "corvan2/flow/state/flowtext.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dktabs.h"
#include "dkd/layout/dktlbefore.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/layout/dktlstory.h"
#include "dkd/visual/dkpagecontent.h"

namespace {

DKVisual* rootOf(DKVisual* visual) {
  while (visual->parent) visual = visual->parent;
  return visual;
}

// The frame of the story that a line comes to. Those of other pages are made when lines need them.
std::uint32_t galleyOn(DKTLStory& story, const VNKFlowSpot& spot, std::uint32_t from, double dx) {
  const VNKColumnFlow& state = *story.flow;
  const VNKFlowSheet& sheet = state.sheets[spot.sheet];
  const VNKFlowColumn& column = sheet.columns[spot.column];
  if (std::find(column.galleys.begin(), column.galleys.end(), from) != column.galleys.end()) return from;
  // Of several frames in a column, the one that comes first in the text takes the line.
  if (!column.galleys.empty()) return *std::min_element(column.galleys.begin(), column.galleys.end());
  const DKTLGalley& own = story.galleys[from];
  for (std::size_t i = state.galleys; i < story.galleys.size(); ++i) {
    const DKTLGalley& each = story.galleys[i];
    // An added frame serves again if it begins near enough: from a frame at 72 that is 200 wide, a
    // shift of 240 looks for 312 and accepts lefts between 212 and 412.
    if (each.page == sheet.page && std::fabs(each.box.left - own.box.left - dx) < own.box.width() / 2)
      return static_cast<std::uint32_t>(i);
  }
  DKTLGalley galley = own;
  galley.id = galley.previous = galley.next = 0;
  galley.page = sheet.page;
  galley.stored = nullptr;
  galley.dict = nullptr;  // it is the other page's, and goes with it
  galley.around.clear();
  galley.boxesOver = 0;
  galley.box.left += dx;
  galley.box.right += dx;
  // `own` refers into the list that grows here, so it must not be read after this.
  story.galleys.push_back(std::move(galley));
  dkTLNotePage(story, sheet.page);
  dkTLHomeOn(story, sheet.page);
  return static_cast<std::uint32_t>(story.galleys.size() - 1);
}

void placeLine(DKTLStory& story, const VNKFlowSpot& spot, const VNKFlowRow& row) {
  DKTLLine& line = story.lines[row.line];
  const std::uint32_t galley = galleyOn(story, spot, line.galley, row.by.x);
  DKPage* page = story.galleys[galley].page;
  // Texts drawn on another page are given up before the line gets its new frame.
  if (!line.texts.empty() && rootOf(line.texts.front()) != dkPageGetContent(page)->root) dkTLLineLeave(story, line);
  line.galley = galley;
  // The way is added to where the line is, so placing the same room twice would move it twice.
  line.x += row.by.x;
  line.y += row.by.y;
  line.flags |= DKTL_LINE_MOVED;
}

}  // namespace

void vnkFlowPlaceLines(DKTLStory& story, const VNKFlowRoom& room) {
  for (const auto& [spot, rows] : room.rows)
    for (const VNKFlowRow& row : rows)
      if (!row.item) placeLine(story, spot, row);
  for (const auto& [line, base] : room.fixed) {
    story.lines[line].y = base;
    story.lines[line].flags |= DKTL_LINE_MOVED;
  }
}

void vnkFlowFitGalleys(DKTLStory& story) {
  // The first line met in a frame sets its top, and later ones can only lower its bottom. A frame
  // of the story's own never gets a top below its first one: from 700, a line reaching 710 raises
  // it to 710, and 700 returns when the line goes.
  const std::size_t own = story.flow->galleys;
  std::vector<bool> used(story.galleys.size());
  for (const DKTLLine& line : story.lines) {
    if (vnkFlowIsGone(story, line)) continue;
    DKTLGalley& galley = story.galleys[line.galley];
    const double top = line.y + static_cast<double>(line.ascent), bottom = line.y + static_cast<double>(line.descent);
    const bool first = !used[line.galley];
    used[line.galley] = true;
    if (first && line.galley >= own) galley.box.top = top;
    // White above a text may have given way to it.
    if (first && line.galley < own)
      galley.box.top = std::max(story.flow->tops.try_emplace(line.galley, galley.box.top).first->second, top);
    if (first) galley.box.bottom = line.galley < own && dkTLGalleyKeepsHeight(galley) ? galley.foot : bottom;
    galley.box.bottom = std::min(galley.box.bottom, bottom);
  }
  std::size_t count = story.galleys.size();
  while (count > own && !used[count - 1]) --count;
  // Only the end of the list is cut, because lines know their frames by number.
  vnkFlowDropGalleys(story, count);
}

void vnkFlowDropGalleys(DKTLStory& story, std::size_t count) {
  for (DKTLMark& mark : story.marks) {
    // Marks are moved before the frames go, since the page is read from the frame that is dropped.
    // Without a kept frame on that page they go to frame 0. Lines are not renumbered here, so none
    // in use may point past `count`.
    if (mark.galley < count) continue;
    const auto end = story.galleys.begin() + static_cast<std::ptrdiff_t>(count);
    const auto same =
        std::find_if(story.galleys.begin(), end,
                     [page = story.galleys[mark.galley].page](const DKTLGalley& each) { return each.page == page; });
    mark.galley = same == end ? 0 : static_cast<std::uint32_t>(same - story.galleys.begin());
  }
  story.galleys.erase(story.galleys.begin() + static_cast<std::ptrdiff_t>(count), story.galleys.end());
}
