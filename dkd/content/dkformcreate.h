// Forms that we make: content with a box and resources of its own.
#pragma once

#include <string_view>

#include "dkd/object/dkobj.h"
#include "global/quad.h"

/// A form without a number, for dkDocAddObj. The matrix leads from its space to that of the content that draws it.
DKStream* dkFormCreate(DKDoc* doc, const Rect& box, const DKMatrix& matrix, const DKObj& resources,
                       std::string_view content, bool compress = true);
