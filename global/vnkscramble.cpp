#include "global/vnkscramble.h"

#include <cstdint>

#include "global/vnkerror.h"
#include "global/vnkfile.h"

static constexpr std::string_view kMark = "<:VELNO ENCRYPTED:>";

void vnkScrambleBytes(std::string& bytes) {
  // Each byte is changed by its place alone, so that a reader can begin anywhere.
  for (std::size_t i = 0; i < bytes.size(); ++i) {
    const std::uint32_t mixed = (static_cast<std::uint32_t>(i) + 1) * 0x9E3779B1u;
    bytes[i] = static_cast<char>(bytes[i] ^ (mixed >> 24));
  }
}

bool vnkUnscrambleText(std::string& text) {
  if (!text.starts_with(kMark)) return false;
  text.erase(0, kMark.size());
  vnkScrambleBytes(text);
  return true;
}
