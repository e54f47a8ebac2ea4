// Document text: 16-bit code units, and every conversion between them, UTF-8 and bytes.
//
// A character beyond U+FFFF is two surrogate code units. Files of this program and file names are UTF-8; older data of
// ours may hold such a character as two three-byte sequences, which read back as the same two code units.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

using ichar = char16_t;
using istr = std::u16string;
using istrview = std::u16string_view;

/// UTF-8 of a text. An unpaired surrogate is written by itself as three bytes, so that every text comes back.
std::string istrtoUTF8(istrview text);

/// The text of UTF-8 bytes. Bytes that begin no sound sequence stand for themselves, as in Latin-1.
istr utf8toistr(std::string_view text);

/// Bytes as code units: UTF-16 behind a byte-order mark, else one unit a byte. For data that is no PDF text string.
istr istrFromBytes(std::string_view bytes);

/// Each byte is a code unit.
istr istrFromLatin1(std::string_view bytes);

/// Printable ASCII, everything else as <04x>: for messages and dumps.
std::string istrtoDump(istrview text);

/// Text in a named 8-bit encoding (ICU's names). Returns 0 or an error code.
int istrFromEncoding(std::string_view bytes, const char* encoding, istr& text);

bool istrEqualNoCase(istrview a, istrview b);

/// Negative, 0 or positive, like the difference of the first code units that differ, both in lower case.
int istricmp(istrview a, istrview b);

/// The first place of `part` ignoring case; npos when there is none or `part` is empty.
std::size_t istristr(istrview text, istrview part, std::size_t from = 0);

constexpr bool isHighSurrogate(ichar c) {
  return (c & 0xFC00) == 0xD800;
}
constexpr bool isLowSurrogate(ichar c) {
  return (c & 0xFC00) == 0xDC00;
}

/// Appends a character as one or two code units; values above U+10FFFF become U+FFFD.
void istrAppend(istr& text, char32_t character);

/// The character at `at`, which moves behind it.
char32_t istrNext(istrview text, std::size_t& at);
