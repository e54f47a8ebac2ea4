// Images of pages as files for other programs: as people see them, and with no pixel lost.
#pragma once

#include <optional>
#include <string>

#include "global/vnkimageout.h"

struct DKImage;
struct DKPage;

/// Whether an image is seen whole and stands along the edges of its page, upright, turned or mirrored. All others have
/// to be drawn, and so have stencils.
bool vnkImageIsWhole(DKPage* page, const DKImage* image);

struct VNKPictureFile {
  std::optional<VNKImageFormat> wanted = {};  ///< else JPEG where the document has it so, and PNG for all others
  int quality = 95;                           ///< of JPEG data that have to be written anew
  bool progressive = false;                   ///< JPEG data that show themselves in steps
  std::string comment = {}, copyright = {};   ///< for files that can tell them
  VNKImageSource source = {};                 ///< likewise

  std::string bytes = {};
  VNKImageFormat format = VNKImageFormat::PNG;
  int width = 0, height = 0;  ///< in pixels
};
/// Its own pixels, turned as they are seen. JPEG data that stand upright are copied. Returns 0 or an error code.
int vnkImageGetFile(DKPage* page, const DKImage* image, VNKPictureFile& file);
/// Whether it lies in the document as a JPEG file does.
bool vnkImageIsJPEG(const DKImage* image);
/// Of the file that it becomes: "jpg" or "png".
const char* vnkImageGetSuffix(const DKImage* image);
