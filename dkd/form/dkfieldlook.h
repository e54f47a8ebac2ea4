// Form fields: their kinds, and the looks of those whose file gives them none (values as text, check boxes, radio
// buttons).
#pragma once

#include "dkd/document/dkpage.h"
#include "dkd/form/dkboxtext.h"

/// Tx, Btn, Ch or Sig, which a widget can have from the field above it; nullptr without one.
DKName dkFieldGetType(const DKDict* widget);
/// Content for a form of the field's size, with its lower left corner at the origin; empty for what shows nothing.
DKLookContent dkFieldBuildLook(DKDoc* doc, const DKDict* widget, double width, double height);
