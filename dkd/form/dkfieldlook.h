// Form fields whose file gives them no appearance: their values as text, and check boxes and radio buttons.
#pragma once

#include <string>

#include "dkd/document/dkpage.h"

class DKFont;

/// Content for a form of the field's size, with its lower left corner at the origin.
struct DKFieldLook {
  std::string content;     ///< empty for what shows nothing
  DKFont* font = nullptr;  ///< that the content calls "F"; nullptr when it needs none
};
DKFieldLook dkFieldBuildLook(DKDoc* doc, const DKDict* widget, double width, double height);
