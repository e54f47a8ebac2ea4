// Text boxes that people have marked for exports, in the order of marking.
#pragma once

#include <vector>

#include "global/quad.h"

struct DKDoc;
struct DKPage;
class VNKProgress;

struct VNKMarkedBox {
  Quad frame;  ///< in page space
  int mark;
};
std::vector<VNKMarkedBox> vnkPageGetMarked(DKPage* page);

/// Marks the text box at a point of a page, behind all others, or takes its mark off. VNK_DOES_NOT_EXIST where there is
/// none.
int vnkPageToggleMark(DKPage* page, Point point);

/// Takes all marks off and counts them. Returns 0 or an error code.
int vnkDocRemoveMarks(DKDoc* doc, VNKProgress* progress, int& count);
