/*
 * Writes a link's target as an address in which a blank, for example, becomes %20.
 */
#include "talvek3/writers/exportlink.h"

#include <cstdio>

std::string exportGetAddress(const DKLink& link) {
  constexpr std::string_view kEscaped = " \"<>\\^`{|}";
  if (link.kind != DKLink::URI && link.kind != DKLink::File) return {};
  std::string address = link.kind == DKLink::File && link.target.starts_with("/") ? "file://" : "";
  for (const char c : link.target) {
    // "%" is kept, so codes that the target already has aren't escaped twice; bytes above 0x7F
    // pass too.
    if (static_cast<unsigned char>(c) > 0x20 && c != 0x7F && kEscaped.find(c) == std::string_view::npos) {
      address += c;
      continue;
    }
    char code[4];
    std::snprintf(code, sizeof code, "%%%02X", static_cast<unsigned char>(c));
    address += code;
  }
  return address;
}
