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

/// What a page shows besides its text, as large as the page; nothing for a page of text alone. Letters that nobody can
/// read are part of it, and with `lines` those under and through words. Returns 0 or an error code.
int exportDrawGround(DKDoc* doc, int page, bool lines, VNKProgress& progress, ExportPicture& picture);
