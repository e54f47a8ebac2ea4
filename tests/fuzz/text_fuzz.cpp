// Hostile texts: what reads XML, settings, patterns, dates and encoded bytes ends, and what was read can be written and
// read again. The first byte chooses the reader.
//
//   build/fuzz/bin/text-fuzz -max_len=3000 -timeout=10 CASES
#include <cstdio>
#include <cstdlib>

#include "dkd/file/dkfilters.h"
#include "global/ezxml.h"
#include "global/icharcase.h"
#include "global/icharfind.h"
#include "global/prefs.h"
#include "global/vnkutils.h"

namespace {

constexpr std::size_t kLimit = 1 << 20;

// The fuzzer takes the abort for a crash and keeps the input, so a wrong result is found like a
// bad memory access.
void expect(bool sound, const char* what) {
  if (sound) return;
  std::fprintf(stderr, "%s\n", what);
  std::abort();
}

std::size_t countElements(const ezxml& element) {
  std::size_t count = 1;
  for (const auto& child : element.children) count += countElements(*child);
  return count;
}

void readXML(const std::string& text) {
  const auto root = ezxml_parse_str(text);
  if (!root->error.empty()) return;
  const auto again = ezxml_parse_str(ezxml_toxml(*root));
  // Only the number of elements is compared; names, attributes and texts may differ unnoticed.
  expect(again->error.empty() && countElements(*again) == countElements(*root), "the written tree differs");
}

void readSettings(const std::string& text) {
  Prefs read, again;
  if (prefsParse(read, "VELNO PREFS\nOWNER:a\nVERSION:1\n" + text) == 0)
    expect(prefsParse(again, prefsToText(read)) == 0, "the written settings cannot be read");
}

void replaceTexts(const std::string& utf8) {
  // A text of 10 units gives a pattern of 2, searched in the other 8. Below 4 units the pattern is
  // empty, which has to end too.
  const istr text = utf8toistr(utf8), pattern = text.substr(0, text.size() / 4);
  // The way starts from the decoded text, as bytes that are not valid UTF-8 could not come back
  // unchanged.
  expect(utf8toistr(istrtoUTF8(text)) == text, "UTF-8 changes a text");
  istrChangeCase(text, IstrCase::Title);
  for (int mode = 0; mode < 8; ++mode) {
    istr rest = text.substr(pattern.size());
    istrReplaceAll(rest, pattern, u"xy", {(mode & 1) != 0, (mode & 2) != 0, (mode & 4) != 0});
  }
}

void decode(const std::string& bytes) {
  std::string out;
  dkLZWDecode(bytes, out, kLimit, true);
  dkASCII85Decode(bytes, out, kLimit);
  dkRunLengthDecode(bytes, out, kLimit);
  base64_decode(bytes, out);
  std::int64_t seconds;
  pdDateParse(bytes, seconds);
}

void decodeFax(const std::string& bytes) {
  if (bytes.size() < 4) return;
  DKFaxParameters p;
  // Where char is signed this gives -1, 0 or 1, so negative values are tried as well.
  p.k = bytes[0] % 2;
  p.columns = 1 + static_cast<unsigned char>(bytes[1]) * 16;
  // Up to 1044480 rows of up to 4081 columns would be some 530 million bytes, so kLimit has to
  // stop the decoder.
  p.rows = static_cast<unsigned char>(bytes[2]) << 12;
  p.byteAlign = bytes[3] & 1;
  std::string out;
  dkFaxDecode(std::string_view(bytes).substr(4), out, kLimit, p);
  expect(out.size() <= kLimit, "more rows than allowed");
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  if (size == 0) return 0;
  // A first byte of 7 chooses 7 % 5 = 2, replaceTexts. Another entry changes what stored cases are
  // read as.
  constexpr void (*readers[])(const std::string&) = {readXML, readSettings, replaceTexts, decode, decodeFax};
  readers[data[0] % std::size(readers)](std::string(reinterpret_cast<const char*>(data + 1), size - 1));
  return 0;
}
