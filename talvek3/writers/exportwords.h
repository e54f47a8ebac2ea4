// Words that exports replace, as a file of the user's says: a line for each, with what comes in its place behind a
// colon.
//
//   color:colour
//   Ltd:Limited
//
// Words count in any case, and also as a plural; who replaces "color" replaces "Color" by "Colour". The program brings
// no such file.
#pragma once

#include <vector>

#include "corvan2/doc/content/readcontent.h"
#include "talvek3/writers/exportsettings.h"

/// Reads pages for a writer, with the words of ExportSettings::wordsFile replaced. Returns 0 or an error code.
int exportReadContent(DKDoc* doc, const std::vector<int>& pages, const VNKReadOptions& options,
                      const ExportSettings& settings, VNKProgress& progress, VNKContent& content);
