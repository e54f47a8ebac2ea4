// The looks of form fields: frames, texts, lists, the marks of check boxes and radio buttons.
#pragma once

#include "dkd/form/dkboxtext.h"
#include "dkd/form/dkfield.h"

/// How a field is turned on its page, in quadrants counterclockwise.
int dkFieldGetTurn(const DKDict* widget);

/// The address that a push button leads to by its tip; empty when it is none.
std::string dkFieldGetWebAddress(const DKDict* widget);

/// Content for a form of the field's size as one reads it, with its lower left corner at the origin; empty for what
/// shows nothing. Of a check box or radio button it is the state that it is in. With `scroll` texts and lists show what
/// lies as far to the right and below their beginning, and numbers as they were typed.
DKLookContent dkFieldBuildLook(DKDoc* doc, const DKDict* widget, double width, double height,
                               const Point* scroll = nullptr);

/// A text that somebody types into a field: the places of the caret on the page, and what the field has to be scrolled
/// by so that it shows one of them.
struct DKFieldText {
  std::vector<DKCaretPlace> places;
  Point scroll;
};
/// `caret` is to be seen; `scroll` is what the field was scrolled by before.
DKFieldText dkFieldLayText(DKDoc* doc, const DKDict* widget, istrview text, std::size_t caret, Point scroll);

/// The items that a list shows.
struct DKFieldRows {
  int first = 0, seen = 0, count = 0;
  double height = 1;  ///< of each, in points
};
DKFieldRows dkFieldGetRows(DKDoc* doc, const DKDict* widget, const Point* scroll = nullptr);
/// The item at a point of the page; -1 where there is none.
int dkFieldGetItemAt(DKDoc* doc, const DKDict* widget, Point point, const Point* scroll = nullptr);

/// Stores a new look with the widget, of check boxes and radio buttons one for each state. Buttons with pictures keep
/// theirs. Returns 0 or an error code.
int dkAcroFormUpdateAppearanceStream(DKDoc* doc, DKDict* widget);

/// Stores what is seen of a widget without a look. Buttons that say nothing of theirs lie over something drawn and get
/// none. Returns 0 or an error code.
int dkFieldStoreSeenLook(DKDoc* doc, DKDict* widget);

/// Stores the states of a check box or radio button in its colours and with its mark, on, off and pressed.
int dkCheckBoxCreateAppearance(DKDoc* doc, DKDict* widget, DKName onState);
