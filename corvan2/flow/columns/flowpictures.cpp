/*
 * Keeps pictures that lines run around beside the paragraph they stood next to. Before an edit,
 * vnkFlowTakePicturesHome brings the places left free in the lines to where the text belongs.
 * After it, vnkFlowCarryPictures compares the paragraphs with the marks in `flow->before`, shifts
 * the places and breaks lines anew; once room is found, vnkFlowShowPictures shifts them to where
 * the pictures are shown. `flow->pictures` links both halves: its `up` tells how far a place
 * stands above where it belongs, and is what the next edit takes back.
 */
#include "corvan2/flow/columns/flowpictures.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "corvan2/flow/state/flowrows.h"
#include "corvan2/flow/state/flowstate.h"
#include "dkd/layout/dkreflow.h"
#include "dkd/layout/dkrunaround.h"

namespace {

// Names a paragraph by number and first character, so that it can be found again among the lines
// after an edit.
struct Paragraph {
  std::size_t number = 0;   ///< from 1; text may go on from an earlier page
  std::uint32_t first = 0;  ///< its first character
  double y = 0;             ///< where it begins in its frame
};

// One drawn item may have several places, for instance when lines on both sides of it leave room;
// they all move together.
struct Picture {
  std::uint32_t galley;
  std::vector<std::size_t> places;  ///< that its lines leave to it
  Rect box;                         ///< of these
  std::vector<VNKFlowItem*> items;  ///< it, its frame and its caption
  Paragraph beside = {};            ///< its upper edge, before the edit
  double by = 0;                    ///< how far it goes down
};

void moveDown(Rect& rect, double by) {
  rect.top -= by;
  rect.bottom -= by;
}

Rect boxNow(const VNKFlowItem& item) {
  Rect box = item.box;
  moveDown(box, item.down);
  return box;
}

template <class Visit>
void forEachItem(DKTLStory& story, const DKTLGalley& galley, const Visit& visit) {
  for (VNKFlowColumn& column : vnkFlowGetSheet(story, galley.page).columns)
    for (VNKFlowItem& item : column.items)
      if (column.Moves(item) && item.home == galley.page) visit(item);
}

Rect boxOnPage(const VNKFlowItem& item) {  // when that was read
  Rect box = item.box;
  moveDown(box, item.off.y);
  return box;
}

// What is drawn in a place. Grounds reach over all of the frame.
VNKFlowItem* findDrawn(DKTLStory& story, const DKTLGalley& galley, const Rect& place,
                       Rect (*boxOf)(const VNKFlowItem&)) {
  VNKFlowItem* found = nullptr;
  forEachItem(story, galley, [&](VNKFlowItem& item) {
    const Rect box = boxOf(item);
    // What reaches both sides of the frame counts as ground, even if it is a picture.
    const bool ground = box.left < galley.box.left + kFlowSpare && box.right > galley.box.right - kFlowSpare;
    const bool isThere = rectHasPoint(box, rectCentre(place)) || rectHasPoint(place, rectCentre(box));
    // Either centre within the other box is enough, as place and picture may differ in size. The
    // largest match wins, so a frame is preferred to something small within it.
    if (!item.text && !ground && isThere && (!found || rectArea(box) > rectArea(found->box))) found = &item;
  });
  return found;
}

void takeWhatBelongsToIt(DKTLStory& story, Picture& picture) {
  const DKTLGalley& galley = story.galleys[picture.galley];
  std::vector<VNKFlowItem*> near;
  forEachItem(story, galley, [&](VNKFlowItem& item) {
    const Rect box = boxNow(item);
    if (&item != picture.items.front() && box.left > picture.box.left - kFlowSpare &&
        box.right < picture.box.right + kFlowSpare)
      near.push_back(&item);
  });
  // Going from top to bottom lets each thing found carry `end` further down, so that a caption of
  // several lines is taken line by line.
  std::ranges::stable_sort(near, std::greater<>(), [](const VNKFlowItem* item) { return boxNow(*item).top; });
  double end = picture.box.bottom;
  for (VNKFlowItem* item : near) {
    const Rect box = boxNow(*item);
    // Texts may leave a gap as large as their size. Under a picture that ends at 400, a text of
    // size 10 with its top at 392 joins; if it ends at 382, the next may begin at 372 or higher,
    // but not at 370.
    if (rectCentre(box).y > picture.box.top || box.top < end - (item->text ? item->size : 0)) continue;
    picture.items.push_back(item);
    end = std::min(end, box.bottom);
  }
}

// The paragraph that stands beside a height of a frame.
Paragraph findBeside(const std::vector<VNKFlowMark>& lines, std::uint32_t galley, double height) {
  Paragraph found, current;
  std::uint32_t first = 0;
  bool any = false;
  for (const VNKFlowMark& line : lines) {
    if (line.begins) current = {current.number + 1, first};
    first += line.length;
    if (line.galley != galley) continue;
    // A paragraph that goes on from another frame counts as beginning at the first line here.
    // `found` is set before the test below, so it includes the first line whose middle lies under
    // the height.
    if (line.begins || !any) found = {current.number, current.first, line.y};
    any = true;
    if (line.y + kMiddleOfLetters * line.size < height) break;
  }
  return found;
}

// Where a paragraph begins in a frame now.
double findNow(const std::vector<VNKFlowMark>& before, const std::vector<VNKFlowMark>& now, std::uint32_t galley,
               const Paragraph& paragraph) {
  const auto begins = [](const VNKFlowMark& line) { return line.begins; };
  // Paragraphs were put in or taken out before it, unless it begins with the same character.
  std::size_t wanted = paragraph.number + std::ranges::count_if(now, begins) - std::ranges::count_if(before, begins);
  std::size_t number = 0;
  std::uint32_t first = 0;
  for (const VNKFlowMark& line : now) {
    number += line.begins;
    if (line.begins && number == paragraph.number && first == paragraph.first) wanted = number;
    first += line.length;
  }
  number = 0;
  for (const VNKFlowMark& line : now) {
    number += line.begins;
    if (number == wanted && line.galley == galley) return line.y;
  }
  // A paragraph that is no longer in the frame gives its old height, so the picture is not
  // carried.
  return paragraph.y;
}

std::vector<Picture> findPictures(DKTLStory& story) {
  std::vector<Picture> pictures;
  for (std::uint32_t number = 0; number < story.flow->galleys; ++number) {
    const DKTLGalley& galley = story.galleys[number];
    for (std::size_t i = 0; i < galley.around.size(); ++i) {
      const Rect& place = galley.around[i];
      VNKFlowItem* drawn = findDrawn(story, galley, place, boxNow);
      if (!drawn) continue;
      const auto known = std::ranges::find_if(
          pictures, [&](const Picture& each) { return each.galley == number && each.items.front() == drawn; });
      // Places that show the same item in the same frame share one Picture, whose box grows around
      // them.
      Picture& picture = known == pictures.end() ? pictures.emplace_back(Picture{number, {}, place, {drawn}}) : *known;
      picture.places.push_back(i);
      picture.box = rectUnion(picture.box, place);
    }
  }
  // This waits until the boxes are complete, because what belongs to a picture and what it stands
  // beside both depend on them.
  for (Picture& picture : pictures) {
    takeWhatBelongsToIt(story, picture);
    picture.beside = findBeside(story.flow->before, picture.galley, picture.box.top);
  }
  return pictures;
}

}  // namespace

void vnkFlowCarryPictures(DKTLStory& story) {
  constexpr int kMostPasses = 8;
  for (VNKFlowSheet& sheet : story.flow->sheets)
    for (VNKFlowColumn& column : sheet.columns)
      for (VNKFlowItem& item : column.items) item.beside = false;
  std::vector<Picture> pictures = findPictures(story);
  bool moved = !pictures.empty();
  // Lines above a picture need less room once that has left them.
  for (int pass = 0; moved && pass < kMostPasses; ++pass) {
    const std::vector<VNKFlowMark> now = vnkFlowGetMarks(story);
    moved = false;
    for (Picture& picture : pictures) {
      // Only what is still missing is added. If the paragraph went from 500 to 470, the first pass
      // gives 30; if breaking lines anew brings it to 465, the next gives 5. It ends when nothing
      // moves by more than a trifle, or after the last pass.
      const double by =
          picture.beside.y - findNow(story.flow->before, now, picture.galley, picture.beside) - picture.by;
      if (std::fabs(by) < kFlowSame) continue;
      for (const std::size_t place : picture.places) moveDown(story.galleys[picture.galley].around[place], by);
      picture.by += by;
      moved = true;
    }
    if (moved) dkTLReflowFrames(story);
  }
  for (const Picture& picture : pictures) {
    for (const std::size_t place : picture.places)
      story.flow->pictures.push_back({picture.galley, place, picture.items.front()});
    for (VNKFlowItem* item : picture.items)
      if (!std::exchange(item->beside, true)) item->down += picture.by;
  }
}

void vnkFlowShowPictures(DKTLStory& story, const VNKFlowRoom& room) {
  for (VNKFlowAround& each : story.flow->pictures) {
    for (const auto& [spot, rows] : room.rows) {
      const auto row = std::ranges::find(rows, each.picture, &VNKFlowRow::item);
      // The place has already gone down with its picture, while `by` still counts from before
      // that. With `down` 30 and `by` -20, `up` is 10: the place rises by 10 and ends 20 below its
      // start.
      if (row != rows.end() && story.flow->sheets[spot.sheet].page == story.galleys[each.galley].page)
        each.up = row->by.y + each.picture->down;
    }
    moveDown(story.galleys[each.galley].around[each.place], -each.up);
  }
}

void vnkFlowFindPictures(DKTLStory& story) {
  for (std::uint32_t number = 0; number < story.flow->galleys; ++number) {
    const DKTLGalley& galley = story.galleys[number];
    for (std::size_t i = 0; i < galley.around.size(); ++i)
      if (const VNKFlowItem* drawn = findDrawn(story, galley, galley.around[i], boxOnPage))
        story.flow->pictures.push_back({number, i, drawn, -drawn->off.y});
  }
}

void vnkFlowTakePicturesHome(DKTLStory& story) {
  for (const VNKFlowAround& each : std::exchange(story.flow->pictures, {}))
    moveDown(story.galleys[each.galley].around[each.place], each.up);
}
