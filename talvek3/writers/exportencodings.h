// The encodings that texts can be exported in.
#pragma once

#include <span>
#include <string>

struct ExportEncoding {
  const char* name;       ///< as lists show it
  const char* converter;  ///< as ICU knows it
  const char* charset;    ///< as web pages name it
};

/// In the order in which the setting counts them, from 0.
std::span<const ExportEncoding> exportGetEncodings();

/// UTF-8 text in the encoding that the setting counts, with "?" for what it lacks. `usual`: ICU's name of that which
/// holds while people have chosen none; nullptr for UTF-8.
std::string exportEncode(const std::string& utf8, int setting, const char* usual = nullptr);
