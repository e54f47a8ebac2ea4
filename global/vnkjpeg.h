// What all who work with JPEG data need: libjpeg's errors, and the segments of a stream.
#pragma once

#include <csetjmp>
#include <cstdio>

#include <jpeglib.h>

#include <string_view>

/// The library leaves a failed call by a jump, so each call stands in a function that begins with
/// `if (setjmp(errors.escape)) return false;` and in which nothing needs a destructor. It prints nothing.
struct VNKJPEGErrors {
  VNKJPEGErrors();
  VNKJPEGErrors(const VNKJPEGErrors&) = delete;
  VNKJPEGErrors& operator=(const VNKJPEGErrors&) = delete;

  jpeg_error_mgr manager;  ///< for `err` of the library's records
  std::jmp_buf escape;
  char message[JMSG_LENGTH_MAX] = "";
};

struct VNKJPEGSegment {
  unsigned mark = 0;       ///< that it begins with, without its 0xFF
  std::string_view bytes;  ///< all of it, with the mark and its length
};

/// Goes through the segments of a stream up to the first one that picture data follow. `at` is 0 for the first, and
/// then behind the segment. False where there is no further one, or where the stream is damaged.
bool vnkJPEGNextSegment(std::string_view stream, std::size_t& at, VNKJPEGSegment& segment);
