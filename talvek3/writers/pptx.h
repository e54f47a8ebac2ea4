// Microsoft PowerPoint files.
#pragma once

#include "talvek3/writers/export.h"

/// A slide for each page, of a content that was read with VNKReadOptions::layout: each frame is a text box in its
/// place, what is no text lies behind as a picture, and comments are the speaker's notes.
int exportWritePptx(DKDoc* doc, const VNKContent& content, const ExportSettings& settings, const std::string& path,
                    VNKProgress& progress);
