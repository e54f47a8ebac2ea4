#include "talvek3/writers/palmdoc.h"

#include <algorithm>
#include <cstdint>

#include "global/icharencode.h"
#include "global/vnkfile.h"
#include "talvek3/writers/exportencodings.h"
#include "talvek3/writers/styledwriter.h"

namespace {

constexpr std::size_t kRecord = 4096, kMostRecords = 0xFFFE;

void append(std::string& out, std::uint64_t number, int bytes) {
  while (bytes-- > 0) out += static_cast<char>(number >> (8 * bytes));
}

std::string clean(std::string_view text) {
  constexpr char kLeast = 9, kFormFeed = 12;
  std::string kept;
  for (std::size_t i = 0; i < text.size(); ++i) {
    const char c = text[i];
    if (static_cast<unsigned char>(c) < kLeast || (c == '\r' && i + 1 < text.size() && text[i + 1] == '\n')) continue;
    kept += c == '\r' || c == kFormFeed ? '\n' : c;
  }
  return kept;
}

std::string nameOf(std::string_view title) {
  constexpr std::size_t kLength = 32, kCut = 28;
  std::string name(title.size() < kLength ? title : title.substr(0, kCut));
  if (title.size() >= kLength) name += "...";
  name.resize(kLength);
  return name;
}

}  // namespace

std::string palmDocMake(std::string_view title, std::string_view original) {
  std::string text = clean(original);
  text.resize(std::min(text.size(), kRecord * kMostRecords));
  const std::uint64_t count = (text.size() + kRecord - 1) / kRecord;
  constexpr std::uint64_t kDate = 0x06D144AE, kAttributes = 0x406F8000;
  constexpr std::size_t kHeader = 78, kEntry = 8, kAbout = 16;
  std::string book = nameOf(title);
  append(book, 0, 4);  // attributes, version
  append(book, kDate, 4);
  append(book, kDate, 4);
  book.append(16, '\0');  // copies, changes, and two things that it lacks
  book += "TEXtREAd";
  append(book, 0, 8);
  append(book, count + 1, 2);
  std::uint64_t place = kHeader + kEntry * (count + 1);
  for (std::uint64_t i = 0; i <= count; ++i) {
    append(book, place, 4);
    append(book, kAttributes + i, 4);
    place += i == 0 ? kAbout : kRecord;
  }
  append(book, 1, 2);  // not compressed
  append(book, 0, 2);
  append(book, text.size(), 4);
  append(book, count, 2);
  append(book, kRecord, 2);
  append(book, 0, 4);
  return book + text;
}

int exportWritePalmDoc(DKDoc* doc, const VNKContent& content, const ExportSettings& settings, const std::string& path,
                       VNKProgress& progress) {
  ExportSettings own = settings;
  own.characterEncoding = -1;
  std::string text;
  const auto drop = [](const std::string&, const ExportPicture&) { return 0; };
  if (const int error = exportMakeStyled("text", doc, content, own, path, progress, drop, text)) return error;
  std::string folder, file, stem, suffix;
  splitPath(path, folder, file);
  splitExtension(file, stem, suffix);
  const std::string title = content.title.empty() ? stem : istrtoUTF8(content.title);
  // These readers know Western letters only, unless people say otherwise.
  const auto encode = [&](const std::string& utf8) {
    return exportEncode(utf8, settings.characterEncoding, "windows-1252");
  };
  return vnkWriteFile(path, palmDocMake(encode(title), encode(text)));
}
