// Layers (optional content): whether an object is to be seen.
#pragma once

#include "dkd/visual/dkvisual.h"

/// Whether all layers around an object are on, by the document's default configuration.
bool dkLayerIsVisible(DKDoc* doc, const DKLayerLink* layer);
