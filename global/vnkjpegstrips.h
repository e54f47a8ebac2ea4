// TIFF files keep a JPEG picture in strips, each a stream of its own, with the tables that they share apart.
#pragma once

#include <string>
#include <string_view>
#include <vector>

struct VNKJPEGStrips {
  std::string_view tables;  ///< a stream of tables only; may be empty
  std::vector<std::string> strips;
  int width = 0, height = 0;  ///< of the whole picture
  int stripHeight = 0;
};

/// One stream with the same picture, none of it coded anew; empty when the strips do not fit together.
std::string vnkJoinJPEGStrips(const VNKJPEGStrips& picture);
