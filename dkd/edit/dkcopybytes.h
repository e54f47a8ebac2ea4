// Copied text as bytes: for another window, or for later, when its document is closed.
#pragma once

#include <string>

#include "dkd/edit/dkselcopy.h"

/// Returns 0 or an error code.
int dkTLCopyWrite(const DKTLCopy& copy, std::string& bytes);

/// The same text for a document, which gets the fonts that it lacks. The bytes may be anybody's. Returns 0 or an error
/// code.
int dkTLCopyRead(DKDoc* doc, const std::string& bytes, DKTLCopy& copy);
