// Lengths as macros write them.
#pragma once

#include "talvek3/macros/srep.h"

/// Appends a length in points. The arguments from this one on say in which unit ("cm", "mm", "in", "tw", "px"), or
/// times what. Returns 0 or an error code.
int macroAppendLength(double points, const Srep::Arguments& arguments, std::string& out, std::size_t from = 0);
