// What people note about text boxes as a whole: the attributes of an edition, and the order in which translators get
// them. It stands in the dictionary of their frame, and so in the file.
#pragma once

#include <functional>
#include <vector>

#include "dkd/layout/dktlstory.h"

class VNKProgress;

struct VNKFrame {
  DKTLStory* story = nullptr;  ///< nullptr: there is none
  std::uint32_t galley = 0;
  const DKDict* GetNotes() const { return story->galleys[galley].dict; }
};
/// The frame whose text is nearest to a point in page space, within `reach`; or the one that an object stands in.
VNKFrame vnkPageFindFrame(DKPage* page, Point point, double reach);
VNKFrame vnkPageFindFrame(DKPage* page, const DKVisual* text);
/// Changes what is noted. The story has to be looked for anew afterwards.
void vnkFrameNote(VNKFrame frame, const std::function<void(DKDict* notes)>& change);

/// Text boxes that are marked for translators, in the order of their numbers.
struct VNKMarkedFrame {
  std::int64_t number = 0;
  Quad quad;  ///< in page space
};
std::vector<VNKMarkedFrame> vnkPageGetMarkedFrames(DKPage* page);
std::int64_t vnkFrameGetMark(VNKFrame frame);          ///< 0 for none
std::int64_t vnkStoryGetMark(const DKTLStory& story);  ///< of the first box that has one
/// 0 takes the mark away.
void vnkFrameMark(VNKFrame frame, std::int64_t number);
/// Of all pages. Returns 0 or an error code.
int vnkDocUnmarkFrames(DKDoc* doc, VNKProgress* progress);
