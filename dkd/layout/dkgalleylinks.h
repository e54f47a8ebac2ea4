// Text that flows from frame to frame: frames join a story and leave it.
#pragma once

#include "dkd/layout/dktlstory.h"

/// Puts the text of another story behind that of a story; `goesOn`: the last paragraph goes on in it. No object
/// changes, and nothing flows yet. The other one is empty afterwards.
int dkTLAppendStory(DKTLStory& story, DKTLStory& next, bool goesOn);

/// Lets text that has no room in a story flow on into the frames of another one, whose text stands behind it then. The
/// other one is empty afterwards.
int dkTLLinkGalleys(DKTLStory& story, DKTLStory& next);

/// Lets it flow on into an empty frame, of which page, space and box are given, and how far down it may grow if it
/// does.
int dkTLAddGalley(DKTLStory& story, DKTLGalley galley);
/// The same for one that it had before: nothing is set anew.
void dkTLPutGalley(DKTLStory& story, DKTLGalley galley);

/// Takes a frame out of a story that has others, together with the text in it, which becomes a story of its own;
/// without any, `own` stays empty.
int dkTLUnlinkGalley(DKTLStory& story, std::uint32_t galley, DKTLStory& own);
