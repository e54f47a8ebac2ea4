// ASCIIHex, ASCII85, RunLength and LZW. Of the first three many writers leave out the end mark: their data end with
// their source.
#include <vector>

#include "dkd/file/dkfilters.h"
#include "dkd/file/dkscan.h"
#include "global/vnkprogress.h"
#include "global/vnkutils.h"

// Four decoders turn encoded data back into plain bytes. They share no state: each clears `out`
// and reads `in` once from front to back. False means that `limit` was reached, that run-length or
// LZW data were cut or damaged, or that the caller stopped LZW; what was decoded until then stays
// in `out`. Only LZW keeps a table, and only there is a missing end mark a failure.
bool dkASCIIHexDecode(std::string_view in, std::string& out, std::size_t limit) {
  out.clear();
  int high = -1;
  for (const char c : in) {
    if (c == '>') break;
    const int digit = hexDigitValue(static_cast<unsigned char>(c));
    if (digit < 0) continue;
    if (high < 0) {
      high = digit;
      continue;
    }
    if (out.size() >= limit) return false;
    out += static_cast<char>(high * 16 + digit);
    high = -1;
  }
  // An odd last digit counts as the high half: "4>" gives 0x40.
  if (high >= 0) out += static_cast<char>(high * 16);
  return true;
}

bool dkASCII85Decode(std::string_view in, std::string& out, std::size_t limit) {
  out.clear();
  std::uint32_t group = 0;
  int count = 0;
  const auto flush = [&](int bytes) {
    for (int i = 0; i < bytes; ++i) out += static_cast<char>(group >> (24 - 8 * i));
    group = 0;
    count = 0;
  };
  if (in.starts_with("<~")) in.remove_prefix(2);
  for (const char c : in) {
    if (c == '~') break;
    if (out.size() >= limit) return false;
    if (c == 'z' && count == 0) {
      out.append(4, '\0');
    } else if (c >= '!' && c <= 'u') {
      group = group * 85 + static_cast<std::uint32_t>(c - '!');
      if (++count == 5) flush(4);
    }
  }
  // A cut group of n digits holds n - 1 bytes, so a single digit gives none. Filling up with 84,
  // the highest digit, makes up for what was cut off: 24 and 63 give 1292118999 with the top byte
  // 77, where zeros would give 76.
  if (count > 1) {
    const int bytes = count - 1;
    for (; count < 5; ++count) group = group * 85 + 84;
    flush(bytes);
  }
  return true;
}

bool dkRunLengthDecode(std::string_view in, std::string& out, std::size_t limit) {
  out.clear();
  for (std::size_t at = 0; at < in.size();) {
    const int length = static_cast<unsigned char>(in[at++]);
    if (length == 128) break;
    if (out.size() >= limit) return false;
    // A length of 2 copies the next 3 bytes; 254 repeats one byte 257 - 254 = 3 times.
    const std::size_t taken = length < 128 ? static_cast<std::size_t>(length) + 1 : 1;
    const bool isCut = in.size() - at < taken;
    if (length < 128)
      out.append(in.substr(at, taken));
    else if (!isCut)
      out.append(static_cast<std::size_t>(257 - length), in[at]);
    if (isCut) return false;
    at += taken;
  }
  return true;
}

bool dkLZWDecode(std::string_view in, std::string& out, std::size_t limit, bool earlyChange, VNKProgress* progress) {
  // An entry is a place in the output and a length: every text of the table was written there once.
  struct Entry {
    std::size_t start, length;
  };
  constexpr unsigned kClear = 256, kEnd = 257, kFirst = 258, kFull = 4096;
  std::vector<Entry> table;
  table.reserve(kFull);
  out.clear();
  std::uint32_t buffer = 0;
  unsigned bits = 0, width = 9;
  bool first = true;
  std::size_t at = 0, previousStart = 0, previousLength = 0;
  for (;;) {
    while (bits < width && at < in.size()) {
      buffer = buffer << 8 | static_cast<unsigned char>(in[at++]);
      bits += 8;
    }
    if (bits < width) return false;
    const unsigned code = buffer >> (bits - width) & ((1u << width) - 1);
    bits -= width;
    if (code == kEnd) return true;
    if (code == kClear) {
      table.clear();
      width = 9;
      first = true;
      continue;
    }
    if (out.size() >= limit || (progress && progress->Poll())) return false;
    const std::size_t start = out.size();
    if (code < 256) {
      out += static_cast<char>(code);
    } else {
      // The code right behind the table names the entry about to be made: the previous text and
      // its own first byte. After "a", code 258 has start 0 and length 2, and its second byte is
      // the one just copied.
      const unsigned index = code - kFirst;
      Entry entry;
      if (index < table.size())
        entry = table[index];
      else if (index == table.size() && !first)
        entry = {previousStart, previousLength + 1};
      else
        return false;
      // The text may overlap what is being written, so it is copied byte by byte.
      for (std::size_t i = 0; i < entry.length; ++i) {
        const char c = out[entry.start + i];
        out += c;
      }
    }
    // The entry is one longer than the previous text, so it ends with the first byte of the text
    // just written. After a clear there is no previous text to lengthen.
    if (!first && table.size() + kFirst < kFull) table.push_back({previousStart, previousLength + 1});
    first = false;
    previousStart = start;
    previousLength = out.size() - start;
    // With earlyChange, 253 entries give 253 + 258 + 1 = 512 and so 10 bits, one entry sooner than
    // without it.
    const std::size_t next = table.size() + kFirst + (earlyChange ? 1 : 0);
    width = next >= 2048 ? 12 : next >= 1024 ? 11 : next >= 512 ? 10 : 9;
  }
}
