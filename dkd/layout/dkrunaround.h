// Text that runs around pictures, and around text boxes that people have put over it. Lines beside one keep out of its
// place, on the side with more room.
//
// What a page was printed with stands where it stands: one text over another is meant. So only frames that were made or
// moved by hand push others, and their dictionaries say so.
#pragma once

#include <functional>

#include "dkd/layout/dktlstory.h"

struct DKDoc;

/// How high the middle of letters lies over their baseline, in parts of their size. It decides whether a line stands
/// beside a picture.
constexpr double kMiddleOfLetters = 0.3;
/// Ems from the edges of a picture to the middle of letters that clear it.
constexpr double kClearAbove = 0.5, kClearBelow = 0.4;

/// How far a line with letters of this size is pushed from the edges of its frame.
DKTLPush dkTLGalleyGetPush(const DKTLGalley& galley, double baseline, double size);

/// The dictionary of a frame that somebody has put where it stands, with all that was in it.
const DKDict* dkTLFramePutOver(DKDoc* doc, const DKDict* dict);
bool dkTLFrameIsPutOver(const DKDict* dict);

struct DKTLStanding {
  double left, right, base, size;
};
/// The place that the lines of a frame leave to a text box. None when it stands in a gap that one of them has for it:
/// on a row of underscores, between two words of a form. `hides` tells whether it lies on letters of a line.
Rect dkTLFindPlaceFor(std::span<const DKTLStanding> lines, const Rect& box,
                      const std::function<bool(std::size_t line)>& hides);
/// Finds what lies over the frames of a page. Nothing moves: their lines keep out of it when the text is set next.
void dkPageFindBoxesOver(const DKPage* page, std::span<DKTLStory* const> stories);
