// Frames around objects, and white or black grounds behind texts.
//
// An object with a frame or a ground lies in a group of its own, the ground below it and the frame above. The mark of
// the group tells both in the file. They follow the object whatever becomes of it, and are no part of its own look: who
// colours it passes them over.
#pragma once

#include "dkd/visual/dkattached.h"

struct DKFrame {
  enum Kind { Border = 1, Background = 2 } kind = Border;  ///< as the file has it
  double width = 1;                                        ///< of the border, in points of the page
  bool white = true;                                       ///< the background; else it is black
};

/// Replaces one that is there. `group` then holds the object with all that it was cropped by. Returns 0 or an error
/// code.
int dkVisAddBorderBackground(DKPage* page, DKVisual* visual, const DKFrame& frame, DKVisual*& group);
/// The same for several objects, from the lowest to the topmost, which get one in common.
int dkVisListAddFrame(DKPage* page, std::vector<DKVisual*> objects, const DKFrame& frame, DKVisual*& group);
/// Gives texts a ground, from the lowest to the topmost. Lines that follow each other have one in common: each of its
/// own would lie over the letters of the line above. `groups` gets what holds them.
int dkVisListAddBackground(DKPage* page, const std::vector<DKVisual*>& texts, const DKFrame& frame,
                           std::vector<DKVisual*>& groups);
/// A text was set anew: what lies around it becomes as large as it is now. False when that has changed nothing; else
/// `area` has to be drawn again.
bool dkVisFitBorder(DKPage* page, const DKVisual* text, Rect& area);
/// `left` is what can be selected afterwards: the group, or the object when nothing else was in it.
int dkVisRemoveBorderBackground(DKPage* page, DKVisual* visual, DKFrame::Kind kind, DKVisual*& left);

/// Whether an object has one; for the group as well as for what it holds.
bool dkVisHasBorderBackground(const DKVisual* visual, DKFrame::Kind kind);
double dkVisGetBorderWidth(const DKVisual* visual);                ///< 0 without a border
const DKColour* dkVisGetBackgroundColour(const DKVisual* visual);  ///< nullptr without a background
/// The object in such a group; other objects are their own.
DKVisual* dkVisWithoutBorder(DKVisual* visual);
/// Whether a path is a border or a background.
bool dkPathIsBorder(const DKVisual* path);

extern const DKAttachedKind kBorders;
