// Text frames name each other by their numbers, and two documents begin to count at 1. So pages that are copied get
// other numbers for theirs, or text would flow from a copy into the page that it was made of.
//
// Their content keeps the old ones until it is written anew: the page says by how much these are too small.
#pragma once

#include <cstdint>
#include <span>

#include "dkd/object/dkobj.h"

struct DKDoc;

/// Renumbers the frames of pages that were just copied from `source`, all together: they stay linked. The document may
/// be the same.
void dkDocRenumberFrames(DKDoc* doc, DKDoc* source, std::span<const DKRef> pages);

/// What has to be added to the numbers in a page's content; 0 for most.
std::int64_t dkPageGetFrameShift(const DKDict* page);
/// For content that has the right ones.
void dkPageForgetFrameShift(DKDict* page);
