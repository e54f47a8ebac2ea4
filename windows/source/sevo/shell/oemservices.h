// What a customisation library can do for single features, besides what it changes in the window: see oemplugin.h.
#pragma once

#include "sevo/shell/oemplugin.h"

extern "C" {

/// The key for the machine translation of the edition; "UUID" stands for one that each computer has of its own.
Q_DECL_EXPORT int OEMGetOEMTransAPIKey(QString* key);
/// Whether the thumbnails have buttons for pages above them.
Q_DECL_EXPORT int OEMThumbnailToolbar();
}
