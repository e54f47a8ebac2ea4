// Books for pocket readers.
#include "talvek3/writers/palmdoc.h"

#include <gtest/gtest.h>

TEST(PalmDoc, RecordsHoldWhatTheHeaderSays) {
  // The text is 1 + 4095 + 5 = 4101 bytes. Dropping \x01 and turning each of \r\n and \r into one
  // \n leaves 4099, so the first text record is full with 4095 letters and a \n, and "b\nc" goes
  // into the second.
  const std::string book =
      palmDocMake("A title that is much too long for it", "\x01" + std::string(4095, 'a') + "\r\nb\rc");
  EXPECT_EQ(book.substr(0, 32), std::string("A title that is much too lon...") + '\0');
  EXPECT_EQ(book.substr(60, 8), "TEXtREAd");
  // Reads big-endian: bytes 0x10 0x03 give 16 * 256 + 3 = 4099.
  const auto number = [&](std::size_t at, int bytes) {
    std::size_t value = 0;
    while (bytes-- > 0) value = value * 256 + static_cast<unsigned char>(book[at++]);
    return value;
  };
  ASSERT_EQ(number(76, 2), 3u) << "the first one tells of the text";
  const std::size_t about = number(78, 4), first = number(86, 4), second = number(94, 4);
  EXPECT_EQ(number(about + 4, 4), 4099u) << "without signs for machines";
  EXPECT_EQ(number(about + 8, 2), 2u);
  EXPECT_EQ(second - first, 4096u);
  EXPECT_EQ(book.substr(second), "b\nc");
}
