// Pictures that lines run around go where the paragraph goes that they stand beside.
#pragma once

struct DKTLStory;

/// After an edit, when all lines are where they belong: notes how far pictures have gone, and breaks lines anew that
/// have come beside one or left it.
void vnkFlowCarryPictures(DKTLStory& story);
