// Pictures for files that hold them.
#pragma once

#include <string>
#include <vector>

#include "corvan2/doc/items/ditem.h"
#include "talvek3/writers/exportsettings.h"

class VNKProgress;

struct ExportPicture {
  std::string bytes;
  const char *type = "image/png", *suffix = "png";
  int width = 0, height = 0;  ///< in pixels
};

/// Dots an inch, in the order of the lists that offer them.
constexpr int kExportResolutions[] = {72, 100, 150, 300, 400, 600, 720, 800, 1200};

/// In place of ExportSettings::imageFormat: JPEG where the document has it so, else PNG.
constexpr int kExportAsStored = -1;

/// The picture that an item tells of, as people see it and in the form that they chose. Returns 0 or an error code.
int exportLoadPicture(DKDoc* doc, const DItem& item, const ExportSettings& settings, VNKProgress& progress,
                      ExportPicture& picture);

/// How the text of a page is written over the picture of the rest.
enum class ExportOver {
  Words,   ///< each in its place; lines under and through them stay in the picture
  Frames,  ///< with these lines, however they are turned
  Upright  ///< or only upright and on their side: what is slanted stays in the picture
};
/// In degrees, of a frame: nearly upright ones are set upright.
bool exportIsSlanted(double turn);

/// What a page shows besides its text, as large as the page; nothing for a page of text alone. Letters that nobody can
/// read are part of it. Returns 0 or an error code.
int exportDrawGround(DKDoc* doc, int page, ExportOver over, VNKProgress& progress, ExportPicture& picture);

/// Of the shown page, what a picture of it shows: all, or what is drawn there when "TalvekX.cfg" says so.
Rect exportGetPageArea(DKPage* page, const ExportSettings& settings);

/// All pages in one TIFF file. Returns 0 or an error code.
int exportDrawPages(DKDoc* doc, const std::vector<int>& pages, const ExportSettings& settings, const std::string& path,
                    VNKProgress& progress);
