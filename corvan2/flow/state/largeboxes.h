// Boxes around most of a page, as browsers draw them around a mail. They are too large for a block of their text, but
// end with it.
#pragma once

struct DKMatrix;
struct VNKFlowSheet;

/// The column that fills such a box gets it, as one more thing that is drawn there. `upright`: from page space to that
/// of the columns.
void vnkFlowAddLargeBoxes(const DKMatrix& upright, VNKFlowSheet& sheet);
