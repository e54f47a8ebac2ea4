// Pages whose design says as much as their words: posters, flyers, cards side by side. Text that flows loses it.
#pragma once

#include <map>
#include <span>
#include <utility>

#include "global/quad.h"

struct VNKContent;
struct VNKTextGround;

/// Sets VNKPageLook::designed and VNKPageLook::runs. All items have their places by now, and letters their own colours
/// still. `lost`: how many signs no item shows, by page. `grounds`: those of texts. `frames`: lines around these, by
/// page.
void vnkContentFindDesigned(VNKContent& content, const std::map<int, int>& lost = {},
                            std::span<const VNKTextGround> grounds = {},
                            std::span<const std::pair<int, Rect>> frames = {});
