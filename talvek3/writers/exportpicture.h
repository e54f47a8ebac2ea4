// Pictures for files that hold them.
#pragma once

#include <string>

#include "corvan2/doc/ditem.h"

class VNKProgress;

struct ExportPicture {
  std::string bytes;
  const char *type = "image/png", *suffix = "png";
};

/// The picture that an item tells of, as people see it. Returns 0 or an error code.
int exportLoadPicture(DKDoc* doc, const DItem& item, VNKProgress& progress, ExportPicture& picture);
