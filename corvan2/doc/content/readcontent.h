// Reads pages as what exports write.
#pragma once

#include "corvan2/doc/items/ditem.h"
#include "corvan2/doc/items/readoptions.h"

class VNKProgress;

/// Reads these pages, counted from 0, and changes nothing. Returns 0 or an error code.
int vnkDocReadContent(DKDoc* doc, const std::vector<int>& pages, const VNKReadOptions& options, VNKProgress& progress,
                      VNKContent& content);
