// Images of pages as files for other programs: as people see them, and with no pixel lost.
#pragma once

#include <string>

#include "global/vnkimageout.h"

struct DKImage;
struct DKPage;

/// Whether an image is seen whole and stands along the edges of its page, upright, turned or mirrored. All others have
/// to be drawn, and so have stencils.
bool vnkImageIsWhole(DKPage* page, const DKImage* image);

struct VNKPictureFile {
  std::string bytes;
  VNKImageFormat format = VNKImageFormat::PNG;
};
/// Its own pixels, turned as they are seen: JPEG data as they are where they stand upright, else JPEG where the
/// document has it so, and PNG for all others. Returns 0 or an error code.
int vnkImageGetFile(DKPage* page, const DKImage* image, VNKPictureFile& file);
/// Of the file that it becomes: "jpg" or "png".
const char* vnkImageGetSuffix(const DKImage* image);
