// Pages that are read side by side, on threads with copies of the document of their own. For work that gives
// values: nothing of such a document may stay behind.
#pragma once

#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "corvan2/flow/frames/beginedit.h"
#include "dkd/document/dkdoc.h"
#include "global/vnkprogress.h"

struct VNKPageWorker {
  std::vector<std::unique_ptr<DKDoc>> docs;          ///< in the order of the given ones
  std::vector<std::unique_ptr<VNKPagesRead>> reads;  ///< of each; pages have to leave when they are done
  VNKProgress progress;                              ///< tells when to stop
};

/// Calls `work(worker, i)` for each number below `count`, in any order. `share` is the part of the progress object's
/// length that this takes. False when it isn't worth it or can't be done, as for files that memory has no room for:
/// then nothing was called. Else `error` is 0 or VNK_CANCEL.
bool vnkWorkOnPages(std::span<DKDoc* const> docs, std::size_t count, VNKProgress* progress, double share,
                    const std::function<void(VNKPageWorker& worker, std::size_t i)>& work, int& error);
