// Icons with words of their own, such as "TIP", or "!" above "CAUTION": the text beside one goes on below it.
#pragma once

#include "corvan2/page/tree/pagenode.h"

/// The icon that a text stands in; nullptr for any other.
const VNKNode* vnkTextFindIcon(const VNKNode& text);
