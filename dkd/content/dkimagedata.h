// The streams of images that we make: picture, opacity and filter together.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "dkd/object/dkobj.h"

/// Data for a stream, in the code that its filter undoes.
struct DKPackedData {
  std::string bytes;
  DKName filter = nullptr;  ///< none: the bytes are plain, and are deflated where that makes them smaller
  std::vector<DKDictEntry> parameters = {};  ///< of the filter; null values are left out
};
void dkStreamSetPacked(DKStream* stream, const DKPackedData& data);

/// Black and white as a fax of Group 4, or of Group 3. Rows are filled to whole bytes, 1 is white.
DKPackedData dkFaxPack(std::string_view rows, int width, int height, bool group4 = true);

struct DKImageData {
  int width = 0, height = 0, bits = 8;
  DKObj colours;  ///< a colour space
  DKPackedData data = {};
  std::vector<std::uint8_t> alpha = {};  ///< a byte for each pixel, or empty
};

/// A new image, as an object of the document.
DKStream* dkImageCreate(DKDoc* doc, const DKImageData& image);
/// Gives an image other data. Its mask stays, unless the new ones bring their opacity; and so does its colour space
/// where they name none.
void dkImageSetData(DKStream* stream, const DKImageData& image);
