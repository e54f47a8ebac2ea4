// What the look of an annotation is made of.
#pragma once

#include <functional>

#include "dkd/object/dkobj.h"

/// Whether `is` says so of any dictionary or stream that some looks lead to; `paints`: it is a program that draws a
/// form, a pattern, a mask or a letter.
bool dkLookHasPart(DKDoc* doc, const DKObj& looks, const std::function<bool(const DKObj& part, bool paints)>& is);
