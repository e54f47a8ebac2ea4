// Small things that the whole engine uses: texts without locale, base64, dates of PDF files, random bytes, programs.
#pragma once

#include <cstddef>
#include <cstdint>
#include <ctime>
#include <string>
#include <string_view>
#include <vector>

// ---- 8-bit texts; letters are ASCII letters whatever the locale

constexpr bool vnkIsDigit(char c) {
  return c >= '0' && c <= '9';
}
constexpr char vnkToLower(char c) {
  return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c;
}
constexpr char vnkToUpper(char c) {
  return c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c;
}
std::string vnkStrLower(std::string_view text);
int vnkStricmp(std::string_view a, std::string_view b);  ///< negative, 0 or positive
bool strStartsNoCase(std::string_view text, std::string_view start);
std::size_t stristr(std::string_view text, std::string_view part, std::size_t from = 0);  ///< npos when absent
/// Whether a text is an address that was written without its "http://": "www.example.org/x".
bool vnkIsWebAddress(std::string_view text);
/// The same for one to which mail goes: "info@example.org".
bool vnkIsMailAddress(std::string_view text);
/// Whether it says in full where it leads, and to where no harm is done: to the web, mail or a telephone.
bool vnkIsSafeAddress(std::string_view text);
/// What people leave out is put in front: "http://", or "mailto:".
std::string vnkCompleteAddress(std::string_view text);
std::string vnkFtoa(double value, int decimals = 3);  ///< without trailing zeros

/// The value of a hexadecimal digit, -1 for any other character.
constexpr int hexDigitValue(unsigned char c) {
  return c >= '0' && c <= '9'   ? c - '0'
         : c >= 'a' && c <= 'f' ? c - 'a' + 10
         : c >= 'A' && c <= 'F' ? c - 'A' + 10
                                : -1;
}

/// Whether a pattern with * and ? matches the whole text; "\" makes the next character literal. Case is ignored.
bool vnkWildMatch(std::string_view text, std::string_view pattern);

/// A font name without the "ABCDEF+" of a subset.
std::string_view stripSubsetTag(std::string_view fontName);

constexpr std::uint16_t vnkReadU16BE(const unsigned char* p) {
  return static_cast<std::uint16_t>(p[0] << 8 | p[1]);
}

// ---- base64

std::string base64_encode(std::string_view bytes);
/// Bytes that are no base64 characters are skipped. Returns 0 or an error code.
int base64_decode(std::string_view text, std::string& bytes);

// ---- Dates as PDF files hold them: D:YYYYMMDDHHmmSS+HH'mm'

std::string pdDateNow();
/// Seconds since 1970, in UTC; missing parts count as their first value. False for a text that is no date.
bool pdDateParse(std::string_view date, std::int64_t& seconds);

// ---- Random values from the system

void vnkRandomBytes(void* buffer, std::size_t size);
std::uint32_t vnkRandom32();
std::string vnkRandomString(std::size_t length);  ///< letters and "_"

// ---- Memory

/// Memory that was given back stays with the process, up to a limit: asking the system for that of each picture anew
/// takes longer than drawing it. To be called once, when a program starts.
void vnkKeepMemory();
/// Has the system hand out memory for the next pages, on a thread and in large pieces, for which it may have to tidy up
/// first. Afterwards it belongs to whoever asks for some. Wants `vnkKeepMemory`.
void vnkReadyMemory();
