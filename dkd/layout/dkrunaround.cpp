/*
 * Works out which places in a frame its lines must keep out of, and how far these push a line.
 * dkPageFindBoxesOver measures the text boxes put over a page, brings them into the space of each
 * frame below, and lets dkTLFindPlaceFor decide how much room they take, if any. The places end up
 * in the galley's `around`, which dkTLGalleyGetPush reads for one baseline at a time, so they must
 * be found before the lines are set.
 */
#include "dkd/layout/dkrunaround.h"

#include <algorithm>
#include <utility>

#include "dkd/document/dkdoc.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/visual/dkborder.h"
#include "dkd/visual/dkvismove.h"
#include "global/ichartype.h"

namespace {

constexpr double kTouches = 1;      // points
constexpr double kLeastBeside = 5;  // points; a line has no room there
const DKName kRunaround = dkNameCreate("Runaround"), kTextPlus = dkNameCreate("TextPlus");

// What is seen of a frame's text, with its ground and border, in the space of `to`.
Rect seenOver(const DKTLStory& story, std::uint32_t number, const DKTLGalley& to) {
  // The galley's turn takes its lines to the page, and the inverse of the other turn takes them
  // from there to `to`. The parent's bbox needs only the second step.
  const DKTLGalley& galley = story.galleys[number];
  DKMatrix upright;
  if (!calcInverseMatrix(upright, to.turn)) return {};
  Rect seen;
  const DKVisual* home = nullptr;
  for (const DKTLLine& line : dkTLGalleyGetLines(story, number)) {
    if (line.flags & DKTL_LINE_OVERSET || line.width <= 0) continue;
    seen = rectAddRect(seen, dkRectTransform(dkTLLineGetBox(line), dkMatrixConcat(galley.turn, upright)));
    home = story.homes[story.chars[line.first].home];
  }
  const bool grounded =
      home && home->parent &&
      (dkVisHasBorderBackground(home, DKFrame::Border) || dkVisHasBorderBackground(home, DKFrame::Background));
  return grounded ? rectAddRect(seen, dkRectTransform(home->parent->bbox, upright)) : seen;
}

// Only letters and digits count, and only when their middle lies between the edges, so a box over
// underscores or blanks hides nothing. Height is not looked at: dkTLFindPlaceFor asks only about
// lines that the box crosses.
bool hidesLetters(const DKTLStory& story, const DKTLLine& line, const Rect& box) {
  for (std::uint32_t i = line.first; i < line.end; ++i) {
    if (!vnkIsAlnum(story.chars[i].unit)) continue;
    const DKTLExtent letter = dkTLLineGetExtent(story, line, i, i + 1);
    const double middle = (letter.left + letter.right) / 2;
    if (middle > box.left && middle < box.right) return true;
  }
  return false;
}

Rect placeIn(const DKTLStory& story, std::uint32_t number, const Rect& box) {
  std::vector<DKTLStanding> lines;
  // Runs parallel to `lines`: overset lines are left out of both, so the index that `hides` gets
  // fits only this row.
  std::vector<const DKTLLine*> own;
  for (const DKTLLine& line : dkTLGalleyGetLines(story, number)) {
    if (line.flags & DKTL_LINE_OVERSET) continue;
    lines.push_back({line.x, line.x + line.width, line.y, static_cast<double>(line.size)});
    own.push_back(&line);
  }
  return dkTLFindPlaceFor(lines, box, [&](std::size_t i) { return hidesLetters(story, *own[i], box); });
}

}  // namespace

DKTLPush dkTLGalleyGetPush(const DKTLGalley& galley, double baseline, double size) {
  DKTLPush push;
  const double middle = baseline + kMiddleOfLetters * size;
  for (const Rect& place : galley.around) {
    // Letters of 10 points on a baseline at 100 have their middle at 103; a place whose top is 103
    // no longer pushes them.
    if (middle >= place.top || middle <= place.bottom) continue;
    const double left = place.left - galley.box.left, right = galley.box.right - place.right;
    if (std::max(left, right) < kLeastBeside) continue;
    // In a frame from 0 to 200, a place from 120 to 180 leaves 120 on the left and 20 on the
    // right, so the line ends 80 before the right edge. With equal room it goes to the right. Of
    // several places the farthest push on each side counts; they are not added up.
    if (left > right)
      push.right = std::max(push.right, galley.box.right - place.left);
    else
      push.left = std::max(push.left, place.right - galley.box.left);
  }
  return push;
}

const DKDict* dkTLFramePutOver(DKDoc* doc, const DKDict* dict) {
  DKDict* own = dkDictCopyToDoc(doc, dict);
  dkDictPut(own, kRunaround, DKObj(1));
  return own;
}

// A TextPlus other than 0 outweighs Runaround: such a frame pushes no others.
bool dkTLFrameIsPutOver(const DKDict* dict) {
  return dkDictGetInt(dict, kRunaround) != 0 && dkDictGetInt(dict, kTextPlus) == 0;
}

// It keeps as far away as letters are high, but no farther than lines that stood beside it already.
Rect dkTLFindPlaceFor(std::span<const DKTLStanding> lines, const Rect& box,
                      const std::function<bool(std::size_t line)>& hides) {
  if (lines.empty()) return {};
  const double size = lines[0].size;
  double distance = size;
  for (std::size_t i = 0; i < lines.size(); ++i) {
    const DKTLStanding& line = lines[i];
    const double middle = line.base + kMiddleOfLetters * line.size;
    if (middle >= box.top || middle <= box.bottom) continue;
    // With letters of 12 points and a line that ends 5 before the box, the distance shrinks from
    // 12 to 5. An overlap of up to a point still counts as beside and makes it 0.
    if (line.left > box.right - kTouches || line.right < box.left + kTouches)
      distance = std::clamp(std::max(box.left - line.right, line.left - box.right), 0.0, distance);
    else if (!hides(i))
      return {};
  }
  // At a size of 12 a box with its top at 500 gets a place up to 506. The first line's size stands
  // for all.
  return {box.top + kClearAbove * size, box.left - distance, box.bottom - kClearBelow * size, box.right + distance};
}

void dkPageFindBoxesOver(const DKPage* page, std::span<DKTLStory* const> stories) {
  struct Box {
    const DKTLStory* story;
    std::uint32_t galley;
  };
  std::vector<Box> boxes;
  for (DKTLStory* story : stories) {
    for (std::uint32_t i = 0; i < story->galleys.size(); ++i) {
      DKTLGalley& galley = story->galleys[i];
      if (galley.page != page) continue;
      // Takes off what the last call has added and sets the count to 0, so that calling again
      // piles nothing up. This relies on those places being the last in `around`; what stands
      // before them stays.
      galley.around.resize(galley.around.size() - std::exchange(galley.boxesOver, 0));
      if (dkTLFrameIsPutOver(galley.dict)) boxes.push_back({story, i});
    }
  }
  for (const Box& each : boxes) {
    for (DKTLStory* story : stories) {
      for (std::uint32_t i = 0; i < story->galleys.size(); ++i) {
        DKTLGalley& galley = story->galleys[i];
        // Frames of one story never push each other.
        if (story == each.story || galley.page != page) continue;
        const Rect box = seenOver(*each.story, each.galley, galley);
        if (!rectOverlap(box, galley.box)) continue;
        const Rect place = placeIn(*story, i, box);
        if (rectIsEmpty(place)) continue;
        galley.around.push_back(place);
        ++galley.boxesOver;
      }
    }
  }
}
