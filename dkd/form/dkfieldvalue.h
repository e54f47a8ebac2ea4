// Whether people read in a field what it holds.
#pragma once

struct DKDict;
struct DKDoc;

/// Whether the picture of a field that somebody has filled in shows its value and nothing else but a frame, a ground
/// and the lines between cells. `before` is the field as it was, whose colour, size and frame hold. True for boxes and
/// for fields without a look, too. False for lists that hold what is none of their items.
bool dkFieldShowsItsValue(DKDoc* doc, const DKDict* widget, const DKDict* before);
