// The looks of form fields: frames, texts, lists, the marks of check boxes and radio buttons.
#pragma once

#include "dkd/form/dkboxtext.h"
#include "dkd/form/dkfield.h"

/// How a field is turned on its page, in quadrants counterclockwise.
int dkFieldGetTurn(const DKDict* widget);

/// Content for a form of the field's size as one reads it, with its lower left corner at the origin; empty for what
/// shows nothing. Of a check box or radio button it is the state that it is in.
DKLookContent dkFieldBuildLook(DKDoc* doc, const DKDict* widget, double width, double height);

/// Stores a new look with the widget, of check boxes and radio buttons one for each state. Buttons with pictures keep
/// theirs. Returns 0 or an error code.
int dkAcroFormUpdateAppearanceStream(DKDoc* doc, DKDict* widget);

/// Stores the states of a check box or radio button in its colours and with its mark, on, off and pressed.
int dkCheckBoxCreateAppearance(DKDoc* doc, DKDict* widget, DKName onState);
