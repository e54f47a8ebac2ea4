// What page content says besides its drawings: the names and properties of marks, and comments. Nobody sees them, so no
// search of pages finds a word there.
#pragma once

#include <functional>
#include <string>

#include "dkd/object/dkobj.h"

/// Takes the redacted words out of a content stream. `rename` gives the new name of a mark, a form or a picture, or the
/// same one. False when nothing changed.
bool dkContentRedact(DKDoc* doc, std::string& content, const std::function<DKName(DKName)>& rename);

/// Where a text or dictionary begins that nothing closes, or the whole length: what stands behind is no content any
/// more, though some programs read on in it.
std::size_t dkContentGetSeenLength(std::string_view content);

/// Takes notes with redacted words out of JPEG data, which programs put before the picture. False when there are none.
bool dkJPEGRedactNotes(DKDoc* doc, std::string& jpeg);
/// The same for JPEG 2000, where other bytes take their room.
bool dkJPXRedactNotes(DKDoc* doc, std::string& jpx);
