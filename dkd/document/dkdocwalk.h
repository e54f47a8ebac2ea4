// Looking through all objects of a document.
#pragma once

#include <functional>

#include "dkd/object/dkobj.h"

class VNKProgress;

/// Calls `visit` with each array, dictionary and stream of a document, also with those that stand within others, which
/// come behind them. It may change what it gets; objects that are added meanwhile come too. Returns 0, or VNK_CANCEL
/// when the progress object stopped it.
int dkDocForEachContainer(DKDoc* doc, const std::function<void(const DKObj& container)>& visit,
                          VNKProgress* progress = nullptr);
