// Form fields: their kinds, and the looks of those whose file gives them none (values as text, check boxes, radio
// buttons).
#pragma once

#include <string>

#include "dkd/document/dkpage.h"

class DKFont;

/// Content for a form of the field's size, with its lower left corner at the origin.
struct DKFieldLook {
  std::string content;     ///< empty for what shows nothing
  DKFont* font = nullptr;  ///< that the content calls "F"; nullptr when it needs none
};
/// Tx, Btn, Ch or Sig, which a widget can have from the field above it; nullptr without one.
DKName dkFieldGetType(const DKDict* widget);
DKFieldLook dkFieldBuildLook(DKDoc* doc, const DKDict* widget, double width, double height);
