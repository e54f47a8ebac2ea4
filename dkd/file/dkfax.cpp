// CCITT fax data. A row is a list of changing elements: the places where the colour changes, beginning with white. In
// two-dimensional rows these are coded by their distance to those of the row above.
#include <tiffio.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <vector>

#include "dkd/file/dkfilters.h"
#include "dkd/object/dknames.h"
#include "global/vnkprogress.h"

namespace {

// Decodes fax rows into packed pixels of one bit, and encodes such rows through libtiff. The code
// lists are spread into lookup tables, by which Run reads lengths from the bit reader. FaxDecoder
// takes one row at a time: it passes over marks, collects the colour changes in changes_, paints
// them, and swaps them into above_ as the reference for the next row. A decoder serves one image,
// as its position and end flag are not reset, and the bytes used are known only after decoding.
struct RunCode {
  std::uint8_t bits;
  std::uint16_t code, run;
};
// clang-format off
constexpr RunCode kWhiteCodes[] = {{8, 0x35, 0}, {6, 0x7, 1}, {4, 0x7, 2}, {4, 0x8, 3}, {4, 0xB, 4}, {4, 0xC, 5}, {4, 0xE, 6}, {4, 0xF, 7}, {5, 0x13, 8}, {5, 0x14, 9}, {5, 0x7, 10}, {5, 0x8, 11}, {6, 0x8, 12}, {6, 0x3, 13}, {6, 0x34, 14}, {6, 0x35, 15}, {6, 0x2A, 16}, {6, 0x2B, 17}, {7, 0x27, 18}, {7, 0xC, 19}, {7, 0x8, 20}, {7, 0x17, 21}, {7, 0x3, 22}, {7, 0x4, 23}, {7, 0x28, 24}, {7, 0x2B, 25}, {7, 0x13, 26}, {7, 0x24, 27}, {7, 0x18, 28}, {8, 0x2, 29}, {8, 0x3, 30}, {8, 0x1A, 31}, {8, 0x1B, 32}, {8, 0x12, 33}, {8, 0x13, 34}, {8, 0x14, 35}, {8, 0x15, 36}, {8, 0x16, 37}, {8, 0x17, 38}, {8, 0x28, 39}, {8, 0x29, 40}, {8, 0x2A, 41}, {8, 0x2B, 42}, {8, 0x2C, 43}, {8, 0x2D, 44}, {8, 0x4, 45}, {8, 0x5, 46}, {8, 0xA, 47}, {8, 0xB, 48}, {8, 0x52, 49}, {8, 0x53, 50}, {8, 0x54, 51}, {8, 0x55, 52}, {8, 0x24, 53}, {8, 0x25, 54}, {8, 0x58, 55}, {8, 0x59, 56}, {8, 0x5A, 57}, {8, 0x5B, 58}, {8, 0x4A, 59}, {8, 0x4B, 60}, {8, 0x32, 61}, {8, 0x33, 62}, {8, 0x34, 63}, {5, 0x1B, 64}, {5, 0x12, 128}, {6, 0x17, 192}, {7, 0x37, 256}, {8, 0x36, 320}, {8, 0x37, 384}, {8, 0x64, 448}, {8, 0x65, 512}, {8, 0x68, 576}, {8, 0x67, 640}, {9, 0xCC, 704}, {9, 0xCD, 768}, {9, 0xD2, 832}, {9, 0xD3, 896}, {9, 0xD4, 960}, {9, 0xD5, 1024}, {9, 0xD6, 1088}, {9, 0xD7, 1152}, {9, 0xD8, 1216}, {9, 0xD9, 1280}, {9, 0xDA, 1344}, {9, 0xDB, 1408}, {9, 0x98, 1472}, {9, 0x99, 1536}, {9, 0x9A, 1600}, {6, 0x18, 1664}, {9, 0x9B, 1728}, {11, 0x8, 1792}, {11, 0xC, 1856}, {11, 0xD, 1920}, {12, 0x12, 1984}, {12, 0x13, 2048}, {12, 0x14, 2112}, {12, 0x15, 2176}, {12, 0x16, 2240}, {12, 0x17, 2304}, {12, 0x1C, 2368}, {12, 0x1D, 2432}, {12, 0x1E, 2496}, {12, 0x1F, 2560}};
constexpr RunCode kBlackCodes[] = {{10, 0x37, 0}, {3, 0x2, 1}, {2, 0x3, 2}, {2, 0x2, 3}, {3, 0x3, 4}, {4, 0x3, 5}, {4, 0x2, 6}, {5, 0x3, 7}, {6, 0x5, 8}, {6, 0x4, 9}, {7, 0x4, 10}, {7, 0x5, 11}, {7, 0x7, 12}, {8, 0x4, 13}, {8, 0x7, 14}, {9, 0x18, 15}, {10, 0x17, 16}, {10, 0x18, 17}, {10, 0x8, 18}, {11, 0x67, 19}, {11, 0x68, 20}, {11, 0x6C, 21}, {11, 0x37, 22}, {11, 0x28, 23}, {11, 0x17, 24}, {11, 0x18, 25}, {12, 0xCA, 26}, {12, 0xCB, 27}, {12, 0xCC, 28}, {12, 0xCD, 29}, {12, 0x68, 30}, {12, 0x69, 31}, {12, 0x6A, 32}, {12, 0x6B, 33}, {12, 0xD2, 34}, {12, 0xD3, 35}, {12, 0xD4, 36}, {12, 0xD5, 37}, {12, 0xD6, 38}, {12, 0xD7, 39}, {12, 0x6C, 40}, {12, 0x6D, 41}, {12, 0xDA, 42}, {12, 0xDB, 43}, {12, 0x54, 44}, {12, 0x55, 45}, {12, 0x56, 46}, {12, 0x57, 47}, {12, 0x64, 48}, {12, 0x65, 49}, {12, 0x52, 50}, {12, 0x53, 51}, {12, 0x24, 52}, {12, 0x37, 53}, {12, 0x38, 54}, {12, 0x27, 55}, {12, 0x28, 56}, {12, 0x58, 57}, {12, 0x59, 58}, {12, 0x2B, 59}, {12, 0x2C, 60}, {12, 0x5A, 61}, {12, 0x66, 62}, {12, 0x67, 63}, {10, 0xF, 64}, {12, 0xC8, 128}, {12, 0xC9, 192}, {12, 0x5B, 256}, {12, 0x33, 320}, {12, 0x34, 384}, {12, 0x35, 448}, {13, 0x6C, 512}, {13, 0x6D, 576}, {13, 0x4A, 640}, {13, 0x4B, 704}, {13, 0x4C, 768}, {13, 0x4D, 832}, {13, 0x72, 896}, {13, 0x73, 960}, {13, 0x74, 1024}, {13, 0x75, 1088}, {13, 0x76, 1152}, {13, 0x77, 1216}, {13, 0x52, 1280}, {13, 0x53, 1344}, {13, 0x54, 1408}, {13, 0x55, 1472}, {13, 0x5A, 1536}, {13, 0x5B, 1600}, {13, 0x64, 1664}, {13, 0x65, 1728}, {11, 0x8, 1792}, {11, 0xC, 1856}, {11, 0xD, 1920}, {12, 0x12, 1984}, {12, 0x13, 2048}, {12, 0x14, 2112}, {12, 0x15, 2176}, {12, 0x16, 2240}, {12, 0x17, 2304}, {12, 0x1C, 2368}, {12, 0x1D, 2432}, {12, 0x1E, 2496}, {12, 0x1F, 2560}};
// clang-format on
constexpr unsigned kLongestCode = 13;

// What the next 13 bits begin with.
struct RunEntry {
  // -1 stays where no code begins with these bits. Zeros alone are such a case, so reading on
  // behind the end of the data fails instead of going on for ever.
  std::int16_t run = -1;
  std::uint8_t bits = 0;
};
using RunTable = std::array<RunEntry, 1u << kLongestCode>;

template <std::size_t N>
RunTable makeTable(const RunCode (&codes)[N]) {
  RunTable table;
  for (const RunCode& each : codes) {
    // A code shorter than 13 bits fills every index that begins with it, so one look-up finds it
    // whatever follows. White run 2 has 4 bits of value 7, which leaves 9 free bits and fills 7 <<
    // 9 = 3584 to 4095.
    const unsigned free = kLongestCode - each.bits;
    for (unsigned i = 0; i < 1u << free; ++i)
      table[static_cast<std::size_t>(each.code) << free | i] = {static_cast<std::int16_t>(each.run), each.bits};
  }
  return table;
}

class Bits {
 public:
  explicit Bits(std::string_view bytes) : bytes_(bytes) {}
  // The next `count` bits (at most 24), with zeros behind the end.
  unsigned Peek(unsigned count) const {
    std::uint64_t value = 0;
    const std::size_t first = at_ / 8;
    for (std::size_t i = 0; i < 5; ++i)
      value = value << 8 | (first + i < bytes_.size() ? static_cast<unsigned char>(bytes_[first + i]) : 0);
    // Five bytes are enough: 7 bits already read and 24 wanted make 31 of 40. At bit 5 of a byte,
    // 13 bits need a shift by 40 - 5 - 13 = 22.
    return static_cast<unsigned>(value >> (40 - at_ % 8 - count)) & ((1u << count) - 1);
  }
  void Skip(std::size_t count) { at_ += count; }
  void Align() { at_ = (at_ + 7) / 8 * 8; }
  // Skip may move the position behind the end, so the count is held to the size. A byte that was
  // begun counts as read.
  std::size_t bytesRead() const { return std::min((at_ + 7) / 8, bytes_.size()); }
  bool atEnd() const { return at_ >= bytes_.size() * 8; }

 private:
  std::string_view bytes_;
  std::size_t at_ = 0;
};

class FaxDecoder {
 public:
  // The bytes are viewed and the parameters referred to, so both must outlive the decoder.
  FaxDecoder(std::string_view in, const DKFaxParameters& p) : bits_(in), p_(p), columns_(p.columns) {}

  bool Decode(std::string& out, std::size_t limit, VNKProgress* progress) {
    if (columns_ <= 0) return false;
    const std::size_t rowBytes = (static_cast<std::size_t>(columns_) + 7) / 8;
    // The row above the first one is white: its only change is the right edge.
    above_ = {columns_};
    for (int row = 0; p_.rows == 0 || row < p_.rows; ++row) {
      // Room for the whole row is tested beforehand, so that no row takes `out` past the limit.
      if (out.size() + rowBytes > limit || (progress && progress->PollStep())) return false;
      if (p_.byteAlign) bits_.Align();
      bool twoDimensional = p_.k < 0;
      SkipEndOfLine();
      if (ended_ || bits_.atEnd()) break;
      // In mixed data a tag bit tells how the row is coded: 1 for one dimension, 0 for two.
      if (p_.k > 0) {
        twoDimensional = bits_.Peek(1) == 0;
        bits_.Skip(1);
      }
      changes_.clear();
      const bool sound = twoDimensional ? TwoDimensionalRow() : OneDimensionalRow();
      // With negative k, a row that fails before its first change is taken as the end of the data
      // and is not painted.
      if (!sound && changes_.empty() && p_.k < 0) break;
      changes_.push_back(columns_);
      AppendRow(out, rowBytes);
      // What was read of a damaged row is painted already. With negative k decoding stops here,
      // since each row hangs on the one above. Otherwise it goes on at the next mark, with the
      // damaged row as the reference.
      if (!sound) {
        if (p_.k < 0 || !FindEndOfLine()) return Finish(out, rowBytes, row + 1, limit);
      }
      above_.swap(changes_);
    }
    return Finish(out, rowBytes, static_cast<int>(out.size() / rowBytes), limit);
  }

  // Two marks may stand behind the last row.
  std::size_t BytesUsed() {
    // 0x001001 is twice eleven zeros and a 1. These marks are still unread when the number of rows
    // has ended the loop.
    if (bits_.Peek(24) == 0x001001) bits_.Skip(24);
    return bits_.bytesRead();
  }

 private:
  // Missing rows are white.
  bool Finish(std::string& out, std::size_t rowBytes, int rows, std::size_t limit) const {
    // Without a known height any number of rows is enough. Otherwise, 60 of 100 rows with 1728
    // columns are filled up from 12960 to 21600 bytes, as far as the limit lets them, and the
    // result is false.
    if (p_.rows == 0 || rows >= p_.rows) return true;
    const std::size_t whole = static_cast<std::size_t>(p_.rows) * rowBytes;
    out.resize(std::max(out.size(), std::min(whole, limit)), p_.blackIs1 ? '\0' : '\xFF');
    return false;
  }

  // Passes over end-of-line marks; several in a row end the image.
  void SkipEndOfLine() {
    int marks = 0;
    for (;;) {
      unsigned fill = 0;
      // Zeros of any number may stand before the mark's 1.
      if (bits_.Peek(11) != 0) break;
      // A copy looks ahead, so that zeros running to the end of the data without a 1 leave the
      // position before them.
      Bits probe = bits_;
      probe.Skip(11);
      while (!probe.atEnd() && probe.Peek(1) == 0 && fill < 100000) {
        probe.Skip(1);
        ++fill;
      }
      if (probe.atEnd()) {
        ended_ = true;
        return;
      }
      probe.Skip(1);
      bits_ = probe;
      ++marks;
      // A single mark only separates rows. With negative k, a mark with another right behind it is
      // the end already. Without endOfBlock two marks do not end the image, but a third one does.
      if (marks > 1 || (p_.k < 0 && marks == 1 && bits_.Peek(12) == 1)) {
        ended_ = p_.endOfBlock || marks > 2;
        if (ended_) return;
      }
      // It is dropped only if a mark follows. Otherwise it belongs to the next row, and Decode
      // reads it.
      if (p_.k > 0 && (bits_.Peek(13) & 0xFFF) == 1) bits_.Skip(1);  // the tag bit between two marks
    }
  }

  bool FindEndOfLine() {
    while (!bits_.atEnd()) {
      // The mark is found but not taken: that is left to SkipEndOfLine before the next row.
      if (bits_.Peek(12) == 1) return true;
      bits_.Skip(1);
    }
    return false;
  }

  int Run(bool black) {
    static const RunTable white = makeTable(kWhiteCodes), dark = makeTable(kBlackCodes);
    const RunTable& table = black ? dark : white;
    int total = 0;
    for (;;) {
      const RunEntry entry = table[bits_.Peek(kLongestCode)];
      if (entry.run < 0) return -1;
      bits_.Skip(entry.bits);
      total += entry.run;
      // Lengths from 64 on are multiples of 64 and need another code behind them: 200 is 192 and
      // then 8, and 64 is 64 and then 0.
      if (entry.run < 64) return total;
      // Without this test a long chain of such codes could add up to more than an int holds.
      if (total > columns_) return -1;
    }
  }

  bool OneDimensionalRow() {
    int at = 0;
    for (bool black = false; at < columns_; black = !black) {
      const int run = Run(black);
      // A run of 0 is valid: a row that begins with black has it as its first white run, and its
      // first change is 0.
      if (run < 0 || at + run > columns_) return false;
      at += run;
      changes_.push_back(at);
    }
    return true;
  }

  // The first change of the row above that lies right of `at` and goes to the colour opposite to `black`.
  std::size_t FindAbove(int at, bool black) {
    // `at` does not move left within a row, so the search goes on near the last find. It steps
    // back because the colour may have turned, and a change between `at` and that find may now be
    // the right one. Even entries turn to black and odd ones to white, which steps of two
    // preserve.
    std::size_t i = reference_ > 1 ? reference_ - 2 : 0;
    i = (i & ~std::size_t{1}) | (black ? 1u : 0u);
    while (i < above_.size() && above_[i] <= at) i += 2;
    reference_ = i;
    return i;
  }
  int Above(std::size_t i) const { return i < above_.size() ? above_[i] : columns_; }

  bool TwoDimensionalRow() {
    // Starting at 0 would pass over a change at column 0 of the row above, since FindAbove wants
    // one right of `at`.
    int at = -1;  // before the first pixel
    bool black = false;
    reference_ = 0;
    while (at < columns_) {
      const std::size_t i = FindAbove(at, black);
      const int b1 = Above(i), b2 = Above(i + 1);
      const unsigned next = bits_.Peek(7);
      int offset = 0;
      if (next & 0x40) {
        bits_.Skip(1);
      } else if (next >> 4 == 3) {
        bits_.Skip(3);
        offset = 1;
      } else if (next >> 4 == 2) {
        bits_.Skip(3);
        offset = -1;
      } else if (next >> 4 == 1) {
        bits_.Skip(3);
        // Two runs are read, the first in the present colour, so the colour is the same
        // afterwards.
        const int first = Run(black), second = first < 0 ? -1 : Run(!black);
        if (second < 0) return false;
        const int start = std::max(at, 0);
        if (start + first + second > columns_) return false;
        changes_.push_back(start + first);
        changes_.push_back(start + first + second);
        at = start + first + second;
        continue;
      } else if (next >> 3 == 1) {
        bits_.Skip(4);
        // A run of the row above has no counterpart here: no change is noted, and the present
        // colour goes on to below b2.
        at = b2;
        continue;
      } else if (next >> 1 == 3 || next >> 1 == 2) {
        offset = next >> 1 == 3 ? 2 : -2;
        bits_.Skip(6);
      } else if (next == 3 || next == 2) {
        offset = next == 3 ? 3 : -3;
        bits_.Skip(7);
      } else {
        return false;  // an end mark, the uncompressed mode, or damage
      }
      const int change = b1 + offset;
      // With b1 at 20, the bits 0000010 give the offset -3 and a change at 17. Changes may not
      // fall or pass the right edge: AppendRow tests no bounds and would otherwise write outside
      // its row.
      if (change < std::max(at, 0) || change > columns_) return false;
      changes_.push_back(change);
      at = change;
      black = !black;
    }
    return true;
  }

  void AppendRow(std::string& out, std::size_t rowBytes) const {
    const std::size_t start = out.size();
    out.resize(start + rowBytes, p_.blackIs1 ? '\0' : '\xFF');
    auto* row = reinterpret_cast<unsigned char*>(out.data()) + start;
    // Even entries begin black and odd ones end it: in a row of 16 columns, {3, 10, 16} paints
    // columns 3 to 9. The row was filled with white, so turning bits over gives black for either
    // value of blackIs1.
    for (std::size_t i = 0; i < changes_.size(); i += 2) {
      const int from = changes_[i], to = i + 1 < changes_.size() ? changes_[i + 1] : columns_;
      for (int x = from; x < to;) {
        if (x % 8 == 0 && to - x >= 8) {
          row[x / 8] = static_cast<unsigned char>(~row[x / 8]);
          x += 8;
        } else {
          row[x / 8] = static_cast<unsigned char>(row[x / 8] ^ 0x80 >> x % 8);
          ++x;
        }
      }
    }
  }

  Bits bits_;
  const DKFaxParameters& p_;
  const int columns_;
  std::vector<int> above_, changes_;
  std::size_t reference_ = 0;
  bool ended_ = false;
};

constexpr std::size_t kTIFFHeader = 8;

// A TIFF file that libtiff writes into memory.
struct MemoryFile {
  static tmsize_t Read(thandle_t, void*, tmsize_t) { return 0; }
  static tmsize_t Write(thandle_t handle, void* data, tmsize_t size) {
    auto* file = static_cast<MemoryFile*>(handle);
    const auto count = static_cast<std::size_t>(size);
    // A write may go back over earlier bytes, so the size grows only if it ends behind them.
    file->bytes.resize(std::max(file->bytes.size(), file->at + count));
    std::memcpy(&file->bytes[file->at], data, count);
    file->at += count;
    return size;
  }
  static toff_t Seek(thandle_t handle, toff_t offset, int whence) {
    auto* file = static_cast<MemoryFile*>(handle);
    file->at = offset + (whence == SEEK_CUR ? file->at : whence == SEEK_END ? file->bytes.size() : 0);
    return file->at;
  }
  static toff_t Size(thandle_t handle) { return static_cast<MemoryFile*>(handle)->bytes.size(); }
  static int Close(thandle_t) { return 0; }

  std::string bytes;
  std::size_t at = 0;
};

}  // namespace

DKFaxParameters dkFaxParameters(const DKDict* dict, int imageHeight) {
  DKFaxParameters p;
  const auto number = [&](DKName key, std::int64_t otherwise) {
    // The decoder looks only at the sign of k, so -1 can stand for all negative values. The upper
    // bound keeps sums of columns and runs within an int.
    return static_cast<int>(std::clamp<std::int64_t>(dkDictGetInt(dict, key, otherwise), -1, 1 << 20));
  };
  p.k = number(DKN.K, 0);
  p.columns = std::max(1, number(DKN.Columns, 1728));
  p.rows = std::max(0, number(DKN.Rows, 0));
  // Rows of 2000 in an image of 1200 become 1200, while Rows of 800 stay. If neither height is
  // known, 0 lets decoding go on until the data end.
  if (p.rows == 0 || (imageHeight > 0 && imageHeight < p.rows)) p.rows = imageHeight;
  p.endOfLine = dkDictGet(dict, DKN.EndOfLine).asBool();
  p.byteAlign = dkDictGet(dict, DKN.EncodedByteAlign).asBool();
  p.endOfBlock = dkDictGet(dict, DKN.EndOfBlock).asBool(true);
  p.blackIs1 = dkDictGet(dict, DKN.BlackIs1).asBool();
  return p;
}

// On false, `out` still holds the rows decoded so far, and `used` is set all the same.
bool dkFaxDecode(std::string_view in, std::string& out, std::size_t limit, const DKFaxParameters& parameters,
                 VNKProgress* progress, std::size_t* used) {
  out.clear();
  FaxDecoder decoder(in, parameters);
  const bool whole = decoder.Decode(out, limit, progress);
  if (used) *used = decoder.BytesUsed();
  return whole;
}

// The data are what the library puts into the only strip of a file.
std::string dkFaxEncode(std::string_view rows, int columns, int k) {
  MemoryFile file;
  TIFF* tiff = TIFFClientOpen("fax", "wm", &file, MemoryFile::Read, MemoryFile::Write, MemoryFile::Seek,
                              MemoryFile::Close, MemoryFile::Size, nullptr, nullptr);
  if (!tiff) return {};
  // `columns` must be at least 1, or this divides by zero.
  const std::size_t height = rows.size() / ((static_cast<std::size_t>(columns) + 7) / 8);
  TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, columns);
  TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, static_cast<std::uint32_t>(height));
  TIFFSetField(tiff, TIFFTAG_ROWSPERSTRIP, static_cast<std::uint32_t>(height));
  TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, 1);
  TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, 1);
  TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISWHITE);
  // No option for two-dimensional rows is set, so a k above 0 also gives group 3 in one dimension.
  TIFFSetField(tiff, TIFFTAG_COMPRESSION, k < 0 ? COMPRESSION_CCITTFAX4 : COMPRESSION_CCITTFAX3);
  std::string black(rows);  // 1 for black there
  for (char& each : black) each = static_cast<char>(~each);
  const bool written = TIFFWriteEncodedStrip(tiff, 0, black.data(), static_cast<tmsize_t>(black.size())) > 0;
  // Taken before TIFFClose, which writes the directory behind the strip. The strip itself begins
  // right after the header.
  const std::string data = written ? file.bytes.substr(kTIFFHeader) : std::string();
  TIFFClose(tiff);
  return data;
}
