// Whether people read in a field what it holds.
#pragma once

struct DKDict;
struct DKDoc;

/// Whether the picture of a field that somebody has filled in shows its value and nothing else but a frame, a ground
/// and the lines between cells. `before` is the field as it was, whose colour, size and frame hold. True for fields
/// without a look, too. For boxes: whether there is a mark in it.
bool dkFieldShowsItsValue(DKDoc* doc, const DKDict* widget, const DKDict* before);
