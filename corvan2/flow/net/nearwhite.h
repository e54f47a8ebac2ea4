// Text that has no room in its cell, label or box, and can't get smaller there either, goes on in the nearest white of
// its page, in letters of its own size: whoever typed it sees it, and nothing else moves.
//
// The white is that around all that is printed. Cells and boxes stay free, for people fill them in.
#pragma once

#include <optional>

#include "corvan2/flow/net/framewhite.h"

/// Lets the last frame of a story hand its rest on to a new one. `place`: that of the last time, where it stays as long
/// as it has room; gets the new one. Returns 0 also when there is no such white: then nothing has changed.
int vnkStoryGoOnInWhite(DKTLStory& story, const VNKNeighbours& others, std::optional<Rect>& place);
/// A place for the rest right below the row of a text, and how much white that lacks.
struct VNKPlaceBelow {
  Rect box;
  double lacking;
};
/// Between the lines that run down through its table there, for things below its row can go down but not aside. `base`:
/// where the row ends.
std::optional<VNKPlaceBelow> vnkStoryFindPlaceBelow(const DKTLStory& story, const VNKNeighbours& others, double base);
/// Lets its last frame hand its rest on to that place, if all of it has room there.
int vnkStoryGoOnAt(DKTLStory& story, const Rect& place);
/// Whether what has no room is a line that people have begun with Return: they look for it below.
bool vnkStoryBeginsLine(const DKTLStory& story);
/// Likewise right behind the last word that is seen, on the same line and within its own frame: a new line there costs
/// the page nothing.
int vnkStoryGoOnBehind(DKTLStory& story, const VNKNeighbours& others);
/// Whether some of a text stands there.
bool vnkStoryIsInWhite(const DKTLStory& story);
/// Whether that is right beside or a few lines below what stands at home, with no other text between them: there people
/// find it, but not above. False also when it doesn't go on.
bool vnkStoryIsNearWhite(const DKTLStory& story, const VNKNeighbours& others);
/// Letters there that were made for a dark ground become black, until they come home.
int vnkStoryDarkenInWhite(DKTLStory& story);
/// Takes all of the text home again, and tells where it went on; nothing when it didn't.
std::optional<Rect> vnkStoryLeaveWhite(DKTLStory& story);
