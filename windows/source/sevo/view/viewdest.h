// What the window shows, as a place that links and bookmarks lead to.
#pragma once

#include "dkd/form/dklink.h"

class CTalvekSevoView;

/// The current page as a whole, its upper left corner with the zoom, or the part that is visible.
DKDest GetDestOfView(const CTalvekSevoView& view, DKDest::Fit fit);
