// The encodings that texts can be exported in.
#pragma once

#include <span>

struct ExportEncoding {
  const char* name;       ///< as lists show it
  const char* converter;  ///< as ICU knows it
  const char* charset;    ///< as web pages name it
};

/// In the order in which the setting counts them, from 0.
std::span<const ExportEncoding> exportGetEncodings();
