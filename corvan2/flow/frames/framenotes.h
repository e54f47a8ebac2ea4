// What people note about a text box as a whole stands in the dictionary of its frame, and so in the file.
#pragma once

#include <functional>

#include "dkd/layout/dktlstory.h"

struct VNKFrame {
  DKTLStory* story = nullptr;  ///< nullptr: there is none
  std::uint32_t galley = 0;
  const DKDict* GetNotes() const { return story->galleys[galley].dict; }
};
/// The one that an object stands in.
VNKFrame vnkPageFindFrame(DKPage* page, const DKVisual* text);
/// Changes what is noted. The story has to be looked for anew afterwards.
void vnkFrameNote(VNKFrame frame, const std::function<void(DKDict* notes)>& change);
