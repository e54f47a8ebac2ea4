#include "global/vnkutils.h"

#include <malloc.h>
#include <sys/mman.h>
#include <sys/random.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <thread>

#include "global/vnkerror.h"
#include "global/vnknumbers.h"

std::string vnkStrLower(std::string_view text) {
  std::string lower(text);
  std::transform(lower.begin(), lower.end(), lower.begin(), vnkToLower);
  return lower;
}

int vnkStricmp(std::string_view a, std::string_view b) {
  for (std::size_t i = 0; i < a.size() && i < b.size(); ++i) {
    const int difference = static_cast<unsigned char>(vnkToLower(a[i])) - static_cast<unsigned char>(vnkToLower(b[i]));
    if (difference) return difference;
  }
  return a.size() == b.size() ? 0 : a.size() < b.size() ? -1 : 1;
}

bool strStartsNoCase(std::string_view text, std::string_view start) {
  return text.size() >= start.size() && vnkStricmp(text.substr(0, start.size()), start) == 0;
}

std::size_t stristr(std::string_view text, std::string_view part, std::size_t from) {
  const char first = part.empty() ? '\0' : vnkToLower(part[0]);
  for (std::size_t at = from; at + part.size() <= text.size(); ++at) {
    if (part.empty() || (vnkToLower(text[at]) == first && strStartsNoCase(text.substr(at), part))) return at;
  }
  return std::string_view::npos;
}

bool vnkIsWebAddress(std::string_view text) {
  const std::string lower = vnkStrLower(text);
  return text.size() >= 10 && text.size() <= 511 && lower.starts_with("www") &&
         lower.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789-./_") == std::string::npos &&
         std::count(lower.begin(), lower.end(), '.') >= 2;
}

bool vnkIsMailAddress(std::string_view text) {
  const std::size_t at = text.find('@');
  return at != 0 && at < text.size() - 1 && text.find('@', at + 1) == text.npos &&
         text.find_first_of("/:?# ") == text.npos;
}

bool vnkIsSafeAddress(std::string_view text) {
  constexpr std::string_view kBeginnings[] = {"http://", "https://", "ftp://", "mailto:", "tel:", "sms:"};
  return std::ranges::any_of(kBeginnings, [text](std::string_view each) { return strStartsNoCase(text, each); });
}

std::string vnkCompleteAddress(std::string_view text) {
  const bool whole = text.find("://") != text.npos || vnkIsSafeAddress(text);
  return (whole ? "" : vnkIsMailAddress(text) ? "mailto:" : "http://") + std::string(text);
}

std::string vnkFtoa(double value, int decimals) {
  std::string text;
  vnkAppendFixed(text, value, decimals);
  return text;
}

bool vnkWildMatch(std::string_view text, std::string_view pattern) {
  // The last "*" takes one character more each time that what follows it does not match.
  std::size_t t = 0, p = 0, star = std::string_view::npos, resume = 0;
  while (t < text.size()) {
    const bool literal = p + 1 < pattern.size() && pattern[p] == '\\';
    const std::size_t at = p + literal;
    if (p < pattern.size() && !literal && pattern[p] == '*') {
      star = p++;
      resume = t;
    } else if (at < pattern.size() &&
               ((!literal && pattern[at] == '?') || vnkToLower(pattern[at]) == vnkToLower(text[t]))) {
      p = at + 1;
      ++t;
    } else if (star != std::string_view::npos) {
      p = star + 1;
      t = ++resume;
    } else {
      return false;
    }
  }
  while (p < pattern.size() && pattern[p] == '*') ++p;
  return p == pattern.size();
}

std::string_view stripSubsetTag(std::string_view name) {
  const bool tagged = name.size() > 7 && name[6] == '+' && name.substr(6) != "+FPEF" &&
                      std::all_of(name.begin(), name.begin() + 6, [](char c) { return c >= 'A' && c <= 'Z'; });
  return tagged ? name.substr(7) : name;
}

// ---- base64

static constexpr char kBase64[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

std::string base64_encode(std::string_view bytes) {
  std::string text;
  text.reserve((bytes.size() + 2) / 3 * 4);
  for (std::size_t i = 0; i < bytes.size(); i += 3) {
    std::uint32_t group = 0;
    for (std::size_t j = 0; j < 3; ++j)
      group = group << 8 | (i + j < bytes.size() ? static_cast<unsigned char>(bytes[i + j]) : 0);
    for (int j = 0; j < 4; ++j)
      text += i + static_cast<std::size_t>(j) > bytes.size() ? '=' : kBase64[group >> (18 - 6 * j) & 63];
  }
  return text;
}

int base64_decode(std::string_view text, std::string& bytes) {
  static const auto values = [] {
    std::array<signed char, 256> table;
    table.fill(-1);
    for (int i = 0; i < 64; ++i) table[static_cast<unsigned char>(kBase64[i])] = static_cast<signed char>(i);
    return table;
  }();
  bytes.clear();
  std::uint32_t group = 0;
  int count = 0, fill = 0;
  for (const char c : text) {
    const int value = values[static_cast<unsigned char>(c)];
    if (value < 0 && c != '=') continue;
    if (c == '=' ? ++fill > 2 : fill > 0) return vnkErrorSet(VNK_INVALID_DATA, "unable to decode string");
    group = group << 6 | static_cast<std::uint32_t>(std::max(value, 0));
    if (++count < 4) continue;
    for (int i = 0; i < 3 - fill; ++i) bytes += static_cast<char>(group >> (16 - 8 * i));
    group = 0;
    count = 0;
  }
  return count ? vnkErrorSet(VNK_INVALID_DATA, "unable to decode string") : 0;
}

// ---- Dates

std::string pdDateNow() {
  const std::time_t now = std::time(nullptr);
  std::tm parts{};
  localtime_r(&now, &parts);
  const long offset = parts.tm_gmtoff / 60, size = offset < 0 ? -offset : offset;
  char text[64];
  const std::size_t length = std::strftime(text, sizeof text, "D:%Y%m%d%H%M%S", &parts);
  std::snprintf(text + length, sizeof text - length, "%c%02ld'%02ld'", offset < 0 ? '-' : '+', size / 60, size % 60);
  return text;
}

bool pdDateParse(std::string_view date, std::int64_t& seconds) {
  if (date.starts_with("D:")) date.remove_prefix(2);
  std::size_t at = 0;
  const auto number = [&](std::size_t digits, int missing) {
    if (at + digits > date.size() || !std::all_of(date.begin() + at, date.begin() + at + digits, vnkIsDigit))
      return missing;
    int value = 0;
    for (const std::size_t end = at + digits; at < end; ++at) value = value * 10 + (date[at] - '0');
    return value;
  };
  std::tm parts{};
  const int year = number(4, -1);
  if (year < 0) return false;
  parts.tm_year = year - 1900;
  parts.tm_mon = number(2, 1) - 1;
  parts.tm_mday = number(2, 1);
  parts.tm_hour = number(2, 0);
  parts.tm_min = number(2, 0);
  parts.tm_sec = number(2, 0);
  if (parts.tm_mon > 11 || parts.tm_mon < 0 || parts.tm_mday > 31 || parts.tm_hour > 23 || parts.tm_min > 59)
    return false;
  int offset = 0;
  if (at < date.size() && (date[at] == '+' || date[at] == '-')) {
    const int sign = date[at++] == '-' ? -1 : 1;
    offset = number(2, 0) * 60;
    if (at < date.size() && date[at] == '\'') ++at;
    offset = sign * (offset + number(2, 0));
  }
  seconds = timegm(&parts) - offset * 60;
  return true;
}

// ---- Random values

void vnkRandomBytes(void* buffer, std::size_t size) {
  auto* at = static_cast<unsigned char*>(buffer);
  while (size > 0) {
    const ssize_t got = getrandom(at, std::min<std::size_t>(size, 256), 0);
    if (got <= 0) continue;
    at += got;
    size -= static_cast<std::size_t>(got);
  }
}

std::uint32_t vnkRandom32() {
  std::uint32_t value;
  vnkRandomBytes(&value, sizeof value);
  return value;
}

std::string vnkRandomString(std::size_t length) {
  constexpr char letters[] = "_abcdefghjijklmnopqrstuvwxyABCDEFGHIJKLMNOPQRSTUVWXYZ";
  std::string text(length, '_');
  for (char& c : text) c = letters[vnkRandom32() % (sizeof letters - 1)];
  return text;
}

// ---- Memory

void vnkKeepMemory() {
  constexpr int kMost = 64 << 20;
  mallopt(M_MMAP_THRESHOLD, kMost);
  mallopt(M_TRIM_THRESHOLD, kMost);
}

void vnkReadyMemory() {
  constexpr std::size_t kSize = 24 << 20, kHugePage = 2 << 20;
  void* block = std::malloc(kSize);
  if (!block) return;
  std::thread([block] {
    const std::uintptr_t begin = (reinterpret_cast<std::uintptr_t>(block) + kHugePage - 1) / kHugePage * kHugePage;
    madvise(reinterpret_cast<void*>(begin), kSize - kHugePage, MADV_HUGEPAGE);
    // One by one, for others have to wait with their own wishes meanwhile.
    for (std::uintptr_t at = begin; at < begin + kSize - kHugePage; at += kHugePage)
      madvise(reinterpret_cast<void*>(at), kHugePage, MADV_POPULATE_WRITE);
    std::free(block);
  }).detach();
}
