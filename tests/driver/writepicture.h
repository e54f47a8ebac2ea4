// Pictures of pages for people to look at, as PPM files.
#pragma once

#include <cstdio>
#include <string>

#include "rip/rip.h"

inline void writePicture(const RipSurface& surface, const std::string& path) {
  const RipBox& box = surface.box();
  std::FILE* file = std::fopen(path.c_str(), "wb");
  if (!file) return;
  std::fprintf(file, "P6 %d %d 255\n", box.width(), box.height());
  for (int y = box.top; y < box.bottom; ++y) {
    for (int x = box.left; x < box.right; ++x) std::fwrite(const_cast<RipSurface&>(surface).at(x, y), 1, 3, file);
  }
  std::fclose(file);
}
