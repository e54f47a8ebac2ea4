/*
 * Converts between 8-bit PDF text codes and Unicode. Two tables cover the codes that differ from
 * Latin-1, and encoding searches them backwards, so both directions rest on the same data.
 */
#include "dkd/object/dkpdfdoc.h"

#include <iterator>

namespace {

// Codes 0x18 to 0x1F and 0x80 to 0xA0; all others are Latin-1.
constexpr ichar kAccents[] = {0x02D8, 0x02C7, 0x02C6, 0x02D9, 0x02DD, 0x02DB, 0x02DA, 0x02DC};
constexpr ichar kSigns[] = {0x2022, 0x2020, 0x2021, 0x2026, 0x2014, 0x2013, 0x0192, 0x2044, 0x2039, 0x203A, 0x2212,
                            0x2030, 0x201E, 0x201C, 0x201D, 0x2018, 0x2019, 0x201A, 0x2122, 0xFB01, 0xFB02, 0x0141,
                            0x0152, 0x0160, 0x0178, 0x017D, 0x0131, 0x0142, 0x0153, 0x0161, 0x017E, 0xFFFD, 0x20AC};

}  // namespace

ichar dkPDFDocToUnicode(unsigned char code) {
  if (code >= 0x18 && code < 0x20) return kAccents[code - 0x18];
  if (code >= 0x80 && code <= 0xA0) return kSigns[code - 0x80];
  return code == 0x7F || code == 0xAD ? 0xFFFD : code;
}

bool dkTextToPDFDoc(istrview text, std::string& bytes) {
  bytes.clear();
  for (const ichar c : text) {
    unsigned code = c;
    // A character that decodes to itself keeps its code. Others are searched for, with 0x100
    // meaning not found: U+20AC is at index 32 and becomes 0xA0.
    if (c >= 0x100 || dkPDFDocToUnicode(static_cast<unsigned char>(c)) != c) {
      code = 0x100;
      for (std::size_t i = 0; i < std::size(kSigns) && code == 0x100; ++i) {
        // U+FFFD in the table marks a code without a character, so it must not be encoded.
        if (kSigns[i] == c && c != 0xFFFD) code = static_cast<unsigned>(0x80 + i);
      }
      for (std::size_t i = 0; i < std::size(kAccents) && code == 0x100; ++i) {
        if (kAccents[i] == c) code = static_cast<unsigned>(0x18 + i);
      }
      if (code == 0x100) return false;
    }
    bytes += static_cast<char>(code);
  }
  // Text such as U+00FE U+00FF would be taken for a byte-order mark when read back.
  return !bytes.starts_with("\xFE\xFF") && !bytes.starts_with("\xFF\xFE") && !bytes.starts_with("\xEF\xBB\xBF");
}
