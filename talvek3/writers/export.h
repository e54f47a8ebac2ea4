// What all writers of exports have in common: they get pages as people read them, settings, and the path of the file.
//
// A writer puts its file in place when it is complete (VNKFileReplacement), and leaves nothing behind after an error or
// a cancel. What comes from the document is escaped, links lead to nothing but the web, mail, files and places.
#pragma once

#include <string>

#include "corvan2/doc/items/ditem.h"
#include "talvek3/writers/exportsettings.h"

struct DKDoc;
class VNKProgress;

/// Writes a file, for which `doc` gives the pictures. Returns 0 or an error code.
using ExportWriter = int (*)(DKDoc* doc, const VNKContent& content, const ExportSettings& settings,
                             const std::string& path, VNKProgress& progress);
