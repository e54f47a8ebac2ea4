// A JPEG stream may have marks in its data at which decoding begins anew, every so many blocks. With the blocks of a
// strip as that number, the data of all strips stand behind each other with such marks between.
#include "global/vnkjpegstrips.h"

#include <algorithm>

#include "global/vnkjpeg.h"

namespace {

enum Mark : unsigned char {
  kTableDHT = 0xC4,
  kRestart = 0xD0,
  kEnd = 0xD9,
  kScan = 0xDA,
  kTableDQT = 0xDB,
  kInterval = 0xDD
};

unsigned byteAt(std::string_view text, std::size_t at) {
  return static_cast<unsigned char>(text[at]);
}

bool isFrame(unsigned mark) {
  return mark >= 0xC0 && mark <= 0xCF && mark != kTableDHT && mark != 0xC8 && mark != 0xCC;
}

void appendNumber(std::string& text, int value) {
  text += static_cast<char>(value >> 8);
  text += static_cast<char>(value);
}

struct Parts {
  std::string tables, frame, scan;  // whole segments
  std::string_view data;            // behind the header of the scan, without the end
  bool intervals = false;
};

bool read(std::string_view stream, Parts& parts) {
  VNKJPEGSegment segment;
  for (std::size_t at = 0; vnkJPEGNextSegment(stream, at, segment);) {
    const unsigned mark = segment.mark;
    if (mark == kTableDHT || mark == kTableDQT) parts.tables += segment.bytes;
    if (mark == kInterval) parts.intervals = true;
    if (isFrame(mark)) parts.frame = segment.bytes;
    if (mark != kScan) continue;
    parts.scan = segment.bytes;
    // Strips may be filled up behind their end. A frame in several scans has more than these data.
    parts.data = stream.substr(at);
    parts.data = parts.data.substr(0, parts.data.find("\xFF\xD9"));
    return parts.frame.size() > 9 && parts.scan.size() > 4 && parts.scan[4] == parts.frame[9];
  }
  return false;
}

// How many blocks a strip has: each covers eight rows and columns of the colour that has the fewest samples.
int blocksIn(const std::string& frame, int width, int height) {
  int across = 1, down = 1;
  for (std::size_t i = 0; i < byteAt(frame, 9) && 11 + 3 * i < frame.size(); ++i) {
    across = std::max<int>(across, static_cast<int>(byteAt(frame, 11 + 3 * i) >> 4));
    down = std::max<int>(down, static_cast<int>(byteAt(frame, 11 + 3 * i) & 15));
  }
  if (byteAt(frame, 9) == 1) across = down = 1;
  if (height % (8 * down) != 0) return 0;
  return (width + 8 * across - 1) / (8 * across) * (height / (8 * down));
}

}  // namespace

std::string vnkJoinJPEGStrips(const VNKJPEGStrips& picture) {
  std::string joined = "\xFF\xD8";
  if (picture.tables.size() > 4) joined += picture.tables.substr(2, picture.tables.size() - 4);
  if (picture.strips.size() == 1 && picture.strips[0].starts_with(joined.substr(0, 2)))
    return joined += picture.strips[0].substr(2);
  std::string tables;
  for (std::size_t i = 0; i < picture.strips.size(); ++i) {
    Parts parts;
    if (!read(picture.strips[i], parts) || parts.intervals) return {};
    if (i == 0) {
      const bool sequential = parts.frame.size() > 11 && byteAt(parts.frame, 1) <= 0xC1;
      const int blocks = sequential ? blocksIn(parts.frame, picture.width, picture.stripHeight) : 0;
      if (blocks == 0 || blocks > 0xFFFF || picture.height > 0xFFFF) return {};
      parts.frame[5] = static_cast<char>(picture.height >> 8);
      parts.frame[6] = static_cast<char>(picture.height);
      joined += tables = parts.tables;
      joined += parts.frame;
      joined += {'\xFF', static_cast<char>(kInterval), 0, 4};
      appendNumber(joined, blocks);
      joined += parts.scan;
    } else {
      if (!parts.tables.empty() && parts.tables != tables) return {};  // there is no place for others within the data
      joined += '\xFF';
      joined += static_cast<char>(kRestart + (i - 1) % 8);
    }
    joined += parts.data;
  }
  joined += '\xFF';
  return joined += static_cast<char>(kEnd);
}
