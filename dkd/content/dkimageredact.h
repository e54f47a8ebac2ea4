// Takes parts of pictures away for good.
//
// Only the samples below the parts change: JPEG data keep all other blocks as they are, fax data stay fax. What a
// picture holds besides (other versions of it, notes, thumbnails within its data) goes.
#pragma once

#include <span>

#include "dkd/visual/dkvisual.h"

/// The image without what lies in these places, which are in page space: its stream is a new one, for others may draw
/// the old one too. Where nothing lies in them it is the same. Returns 0, or an error code when its data cannot be
/// read. The places become blank, or get a colour each where `papers` has them and the picture's own code can tell it.
int dkImageRedact(DKDoc* doc, const DKImage* image, std::span<const Quad> places, DKImage& redacted,
                  std::span<const DKRGB> papers = {});
