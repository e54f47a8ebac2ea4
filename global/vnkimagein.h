// Image files are read for their samples: PNG, TIFF and BMP. What JPEG files hold stays compressed, because documents
// take it as it is.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "global/vnkimageout.h"

/// What compressed data are, which documents can take as they are.
enum class VNKImagePacking : std::uint8_t { None, JPEG, Group4 };

/// How a file describes its colours: white, and red, green and blue, each as x and y.
struct VNKCalibration {
  std::array<double, 2> white = {0.3127, 0.3290};
  std::array<double, 6> primaries = {0.64, 0.33, 0.30, 0.60, 0.15, 0.06};
};

struct VNKImage {
  VNKImageFormat format = VNKImageFormat::PNG;
  int width = 0, height = 0;
  int channels = 0;                           ///< 1 grey, 3 RGB, 4 CMYK; opacity stands apart
  int bits = 8;                               ///< of a sample: 1, 2, 4 or 8
  double dotsPerInchX = 0, dotsPerInchY = 0;  ///< 0 when the file tells none
  std::string rows;  ///< from the top down, each filled to whole bytes, larger values lighter (more ink for CMYK)
  std::vector<std::uint8_t> alpha;  ///< a byte for each pixel, or empty
  std::string profile;              ///< the ICC profile of a TIFF file, or one made of its transfer functions
  std::optional<VNKCalibration> calibration = {};  ///< of a TIFF file without a profile
  /// What the file says of how it was held, from 1 to 8 as photographs and TIFF files count: 1 is upright, 3 on its
  /// head, 6 and 8 are to be turned a quarter clockwise or back, and 2, 4, 5 and 7 are mirrored besides.
  int orientation = 1;
};

/// An image as documents take it: where they know how it is packed, `rows` has the file's own data.
struct VNKPackedImage : VNKImage {
  VNKImagePacking packing = VNKImagePacking::None;
  std::string palette;        ///< red, green and blue of each index; empty where samples are colours themselves
  bool blackIsOne = false;    ///< Group 4: a set bit is black
  bool fax = false;           ///< the file had it as a fax, in a form that documents can't take as it is
  bool differences = false;   ///< behind the first pixel of a row, samples are differences to the one before
  bool plainColours = false;  ///< JPEG: the samples are colours themselves, not brightness and two differences
  bool lightInks = false;     ///< JPEG: larger values are less ink, as the Adobe marker says
};

/// Reads an image file; of a TIFF file one of its pages. Of JPEG files only the size and the colours. Returns 0 or an
/// error code: `VNK_UNSUPPORTED_IMAGE` for an image of a kind that cannot be read, `VNK_UNEXPECTED_FORMAT` for other
/// files, `VNK_INVALID_IMAGE` for damaged and truncated ones.
int vnkImageRead(const std::string& path, VNKImage& image, int page = 0);
/// The same; what is to be compressed again keeps the form that made it small.
int vnkImageReadPacked(const std::string& path, VNKPackedImage& image, int page = 0);

/// The pages of a TIFF file, without small versions of them; 1 for other files.
int vnkImageGetPageCount(const std::string& path);
