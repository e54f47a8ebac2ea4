// Looking through all objects of a document.
#pragma once

#include <functional>
#include <vector>

#include "dkd/object/dkobj.h"

class VNKProgress;

/// Calls `visit` with each array, dictionary and stream of a document, also with those that stand within others, which
/// come behind them. It may change what it gets; objects that are added meanwhile come too. Returns 0, or VNK_CANCEL
/// when the progress object stopped it.
int dkDocForEachContainer(DKDoc* doc, const std::function<void(const DKObj& container)>& visit,
                          VNKProgress* progress = nullptr);

/// Where the way goes on from a value.
enum class DKWay { Into, Past, Out };
/// Goes to all that some values lead to. References come before what lies there, which comes only once. Returns whether
/// `visit` never led it out.
bool dkDocFollow(DKDoc* doc, std::vector<DKObj> open, const std::function<DKWay(const DKObj& value)>& visit);
