// Pages whose design says as much as their words: posters, flyers, cards side by side. Text that flows loses it.
#pragma once

struct VNKContent;

/// Sets VNKPageLook::designed. All items have their places by now, and letters their own colours still.
void vnkContentFindDesigned(VNKContent& content);
