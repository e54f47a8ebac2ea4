// Texts that were made to have one digest, for which one signature would do.
#include "dkd/security/dksha1collision.h"

#include <gtest/gtest.h>

#include <string>
#include <string_view>

#include "global/vnkutils.h"

namespace {

// The beginning of one of the first two such files (SHAttered, 2017).
constexpr std::string_view kMade =
    "255044462d312e330a25e2e3cfd30a0a0a312030206f626a0a3c3c2f57696474682032203020522f4865696768742033203020522f54"
    "7970652034203020522f537562747970652035203020522f46696c7465722036203020522f436f6c6f7253706163652037203020522f"
    "4c656e6774682038203020522f42697473506572436f6d706f6e656e7420383e3e0a73747265616d0affd8fffe00245348412d312069"
    "7320646561642121212121852fec092339759c39b1a1c63c4c97e1fffe017346dc9166b67e118f029ab621b2560ff9ca67cca8c7f85b"
    "a84c79030c2b3de218f86db3a90901d5df45c14f26fedfb3dc38e96ac22fe7bd728f0e45bce046d23c570feb141398bb552ef5a0a82b"
    "e331fea48037b8b5d71f0e332edf93ac3500eb4ddc0decc1a864790c782c76215660dd309791d06bd0af3f98cda4bc4629b1";

// Two digits make one byte, the first counting sixteen times: "25" becomes hexadecimal 25, the
// percent sign. The number of digits has to be even.
std::string made() {
  std::string bytes;
  for (std::size_t i = 0; i < kMade.size(); i += 2)
    bytes += static_cast<char>(hexDigitValue(static_cast<unsigned char>(kMade[i])) * 16 +
                               hexDigitValue(static_cast<unsigned char>(kMade[i + 1])));
  return bytes;
}

bool isFound(const std::string& text, std::size_t piece) {
  DKSha1Collision collision;
  for (std::size_t at = 0; at < text.size(); at += piece)
    collision.Add(reinterpret_cast<const unsigned char*>(text.data()) + at, std::min(piece, text.size() - at));
  return collision.Found();
}

}  // namespace

TEST(Sha1Collision, IsFoundInATextThatHasATwin) {
  std::string text = made();
  // SHA-1 works in blocks of 64 bytes. Pieces of 7 run across them, pieces of 64 match them, and
  // 1000 takes the 320 bytes at once, so buffering mustn't matter. Without its last byte the fifth
  // block is never complete, and nothing may be found.
  for (const std::size_t piece : {7U, 64U, 1000U}) {
    EXPECT_TRUE(isFound(text, piece));
    EXPECT_TRUE(isFound(text + "and whatever follows", piece));
    EXPECT_FALSE(isFound(text.substr(0, text.size() - 1), piece));
  }
  // One bit is changed in the last block, nine bytes from the end, which breaks the pattern that
  // the block needs to have a twin.
  text[text.size() - 9] ^= 1;
  EXPECT_FALSE(isFound(text, text.size()));
}
