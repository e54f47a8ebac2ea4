// Numbers in font programs: their highest byte comes first.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

/// What lies behind the end reads as 0.
inline std::uint32_t dkFontReadNumber(std::string_view bytes, std::size_t at, int size) {
  std::uint32_t value = 0;
  for (int i = 0; i < size; ++i, ++at)
    value = value << 8 | (at < bytes.size() ? static_cast<unsigned char>(bytes[at]) : 0);
  return value;
}
inline void dkFontAddNumber(std::string& bytes, std::uint32_t value, int size) {
  for (int i = size; i-- > 0;) bytes += static_cast<char>(value >> (8 * i));
}
/// Overwrites bytes, as far as there are any.
inline void dkFontPutNumber(std::string& bytes, std::size_t at, std::uint32_t value, int size) {
  for (int i = size; i-- > 0; ++at) {
    if (at < bytes.size()) bytes[at] = static_cast<char>(value >> (8 * i));
  }
}
