// Two texts with one SHA-1 digest can be made, and then a signature over the one holds for the other. That leaves
// traces in either of them.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

class DKSha1Collision {
 public:
  /// The next bytes of the text.
  void Add(const unsigned char* bytes, std::size_t count);
  /// Whether what came until now was made to have a twin.
  bool Found() const { return found_; }

 private:
  using State = std::array<std::uint32_t, 5>;

  void block(const unsigned char* bytes);

  State state_{0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476, 0xC3D2E1F0};
  std::array<unsigned char, 64> rest_{};  // that fills no block yet
  std::size_t left_ = 0;
  bool found_ = false;
};
