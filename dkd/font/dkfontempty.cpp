#include "dkd/font/dkfontempty.h"

#include <algorithm>
#include <charconv>
#include <cstdint>
#include <map>
#include <string_view>
#include <vector>

#include "dkd/font/dkfontface.h"
#include "global/vnkutils.h"

namespace {

using Glyphs = std::set<unsigned>;

// Numbers with their highest byte first. What lies behind the end reads as 0.
std::uint32_t readNumber(std::string_view bytes, std::size_t at, int size) {
  std::uint32_t value = 0;
  for (int i = 0; i < size; ++i, ++at)
    value = value << 8 | (at < bytes.size() ? static_cast<unsigned char>(bytes[at]) : 0);
  return value;
}
void addNumber(std::string& bytes, std::uint32_t value, int size) {
  for (int i = size; i-- > 0;) bytes += static_cast<char>(value >> (8 * i));
}
void putNumber(std::string& bytes, std::size_t at, std::uint32_t value, int size) {
  for (int i = size; i-- > 0; ++at) {
    if (at < bytes.size()) bytes[at] = static_cast<char>(value >> (8 * i));
  }
}

// ---- TrueType: tables behind a directory

class TrueType {
 public:
  bool Read(std::string_view program) {
    kind_ = readNumber(program, 0, 4);
    if (program.size() < 12 || (kind_ != 0x00010000 && kind_ != 0x74727565)) return false;
    const std::uint32_t count = readNumber(program, 4, 2);
    std::size_t left = 2 * program.size();  // tables may share a little, but not fill the memory with copies
    for (std::uint32_t i = 0; i < count; ++i) {
      const std::size_t entry = 12 + std::size_t{16} * i, offset = readNumber(program, entry + 8, 4);
      if (entry + 16 > program.size()) return false;
      const std::string_view table =
          program.substr(std::min(offset, program.size()), readNumber(program, entry + 12, 4));
      if (table.size() > left) return false;
      left -= table.size();
      tables_[std::string(program.substr(entry, 4))] = table;
    }
    return tables_.contains("glyf") && tables_.contains("loca") && tables_.contains("head") && tables_.contains("maxp");
  }

  bool Empty(const Glyphs& gone) {
    if (!emptyOutlines(gone)) return false;
    emptyMetrics(gone);
    emptyNames(gone);
    emptyCharacters(gone);
    emptySummaries();
    // Widths in pixels, and seals over what has changed.
    for (const char* table : {"hdmx", "LTSH", "DSIG"}) tables_.erase(table);
    return true;
  }

  std::string Write() const {
    std::string file, data;
    addNumber(file, kind_, 4);
    const auto count = static_cast<std::uint32_t>(tables_.size());
    std::uint32_t power = 1, log = 0;
    for (; power * 2 <= count; power *= 2) ++log;
    for (const std::uint32_t value : {count, power * 16, log, (count - power) * 16}) addNumber(file, value, 2);
    const std::size_t start = 12 + std::size_t{16} * count;
    for (const auto& [tag, table] : tables_) {
      std::uint32_t sum = 0;
      for (std::size_t at = 0; at < table.size(); at += 4) sum += readNumber(table, at, 4);
      file += tag;
      for (const std::size_t value : {std::size_t{sum}, start + data.size(), table.size()})
        addNumber(file, static_cast<std::uint32_t>(value), 4);
      data += table;
      data.resize((data.size() + 3) / 4 * 4);
    }
    // The whole has a sum of its own, which would tell which bytes there were before.
    std::uint32_t all = 0;
    file += data;
    for (std::size_t at = 0; at < file.size(); at += 4) all += readNumber(file, at, 4);
    std::size_t head = start;
    for (auto each = tables_.begin(); each->first != "head"; ++each) head += (each->second.size() + 3) / 4 * 4;
    putNumber(file, head + kSumPlace, 0xB1B0AFBA - all, 4);
    return file;
  }

 private:
  static constexpr std::size_t kSumPlace = 8;  // in the table "head"

  // What programs that make subsets note of all characters: the mean width, the blocks, the first and the last one.
  void emptySummaries() {
    putNumber(tables_["head"], kSumPlace, 0, 4);
    const auto found = tables_.find("OS/2");
    if (found == tables_.end()) return;
    constexpr std::pair<std::size_t, std::size_t> kSummaries[] = {{2, 4}, {42, 58}, {64, 66}};
    for (const auto& [from, to] : kSummaries)
      for (std::size_t at = from; at < to; ++at) putNumber(found->second, at, 0, 1);
    putNumber(found->second, 66, 0xFFFF, 2);
  }

  std::uint32_t glyphCount() const { return readNumber(tables_.at("maxp"), 4, 2); }

  bool emptyOutlines(const Glyphs& gone) {
    const bool isLong = readNumber(tables_["head"], 50, 2) != 0;
    const std::string &loca = tables_["loca"], &glyf = tables_["glyf"];
    const auto offsetOf = [&](std::uint32_t glyph) {
      return isLong ? readNumber(loca, std::size_t{4} * glyph, 4) : 2 * readNumber(loca, std::size_t{2} * glyph, 2);
    };
    const std::uint32_t count = glyphCount();
    if (loca.size() < (std::size_t{count} + 1) * (isLong ? 4 : 2)) return false;
    std::string newLoca, newGlyf;
    for (std::uint32_t glyph = 0; glyph <= count; ++glyph) {
      const auto at = static_cast<std::uint32_t>(newGlyf.size());
      addNumber(newLoca, isLong ? at : at / 2, isLong ? 4 : 2);
      if (glyph == count || gone.contains(glyph)) continue;
      const std::uint32_t begin = offsetOf(glyph), end = offsetOf(glyph + 1);
      if (begin > end || end > glyf.size()) return false;
      newGlyf.append(glyf, begin, end - begin);
      newGlyf.resize((newGlyf.size() + 3) / 4 * 4);
    }
    if (!isLong && newGlyf.size() > 0x1FFFE) return false;  // it was packed closer
    tables_["loca"] = newLoca;
    tables_["glyf"] = newGlyf;
    return true;
  }

  void emptyMetrics(const Glyphs& gone) {
    for (const auto& [header, metrics] : {std::pair{"hhea", "hmtx"}, std::pair{"vhea", "vmtx"}}) {
      if (!tables_.contains(header) || !tables_.contains(metrics)) continue;
      const std::uint32_t full = readNumber(tables_[header], 34, 2);
      for (const unsigned glyph : gone) {
        // The last width holds for all glyphs behind it.
        if (glyph + 1 < full) putNumber(tables_[metrics], std::size_t{4} * glyph, 0, 4);
        if (glyph >= full) putNumber(tables_[metrics], std::size_t{4} * full + std::size_t{2} * (glyph - full), 0, 2);
      }
    }
  }

  void emptyNames(const Glyphs& gone) {
    constexpr std::uint32_t kStandardNames = 258;
    const auto found = tables_.find("post");
    if (found == tables_.end() || readNumber(found->second, 0, 4) != 0x00020000) return;
    std::string& post = found->second;
    const std::uint32_t count = readNumber(post, 32, 2);
    std::set<std::uint32_t> custom;
    for (const unsigned glyph : gone) {
      const std::uint32_t name = glyph < count ? readNumber(post, 34 + std::size_t{2} * glyph, 2) : 0;
      if (name >= kStandardNames) custom.insert(name - kStandardNames);
      if (glyph < count) putNumber(post, 34 + std::size_t{2} * glyph, 0, 2);
    }
    std::string names;
    std::uint32_t number = 0;
    for (std::size_t at = 34 + std::size_t{2} * count; at < post.size(); ++number) {
      const std::size_t length = readNumber(post, at, 1) + 1;
      names += custom.contains(number) ? std::string(1, '\0') : post.substr(at, length);
      at += length;
    }
    post.resize(std::min(post.size(), 34 + std::size_t{2} * count));
    post += names;
  }

  // ---- From characters to glyphs

  static constexpr std::uint32_t kMostMaps = 32;  // fonts have a handful

  void emptyCharacters(const Glyphs& gone) {
    const auto found = tables_.find("cmap");
    if (found == tables_.end()) return;
    const std::string old = found->second;
    const std::uint32_t count = std::min(readNumber(old, 2, 2), kMostMaps);
    std::string head = old.substr(0, 2), data;
    addNumber(head, count, 2);
    std::map<std::uint32_t, std::size_t> written;  // several may share one
    for (std::uint32_t i = 0; i < count; ++i) {
      const std::size_t entry = 4 + std::size_t{8} * i;
      const std::uint32_t offset = readNumber(old, entry + 4, 4);
      const auto [place, fresh] = written.try_emplace(offset, data.size());
      if (fresh) data += withoutGlyphs(std::string_view(old).substr(std::min<std::size_t>(offset, old.size())), gone);
      head += old.substr(std::min(entry, old.size()), 4);
      addNumber(head, static_cast<std::uint32_t>(4 + std::size_t{8} * count + place->second), 4);
    }
    found->second = head + data;
  }

  static std::string withoutGlyphs(std::string_view table, const Glyphs& gone) {
    const std::uint32_t format = readNumber(table, 0, 2);
    std::string text(table.substr(0, readNumber(table, format >= 8 ? 4 : 2, format >= 8 ? 4 : 2)));
    if (format == 0) {
      for (std::size_t at = 6; at < text.size(); ++at) {
        if (gone.contains(static_cast<unsigned char>(text[at]))) text[at] = 0;
      }
    } else if (format == 6) {
      for (std::size_t at = 10; at + 1 < text.size(); at += 2) {
        if (gone.contains(readNumber(text, at, 2))) putNumber(text, at, 0, 2);
      }
    } else if (format == 4) {
      return writeSegments(readSegments(text), gone, readNumber(text, 4, 2));
    } else if (format == 12) {
      return writeGroups(text, gone);
    }
    return text;
  }

  static std::map<std::uint32_t, std::uint32_t> readSegments(std::string_view text) {
    std::map<std::uint32_t, std::uint32_t> glyphs;
    const std::size_t count = readNumber(text, 6, 2) / 2, ends = 14, starts = ends + 2 * count + 2;
    std::uint32_t left = 4 * 0x10000;  // characters; segments that overlap more only take time
    for (std::size_t i = 0; i < count; ++i) {
      const std::uint32_t end = readNumber(text, ends + 2 * i, 2), start = readNumber(text, starts + 2 * i, 2),
                          delta = readNumber(text, starts + 2 * (count + i), 2);
      const std::size_t place = starts + 2 * (2 * count + i);
      const std::uint32_t offset = readNumber(text, place, 2);
      for (std::uint32_t code = start; code <= end && code != 0xFFFF && left > 0; ++code, --left) {
        std::uint32_t glyph = offset ? readNumber(text, place + offset + 2 * std::size_t{code - start}, 2) : code;
        if (glyph || !offset) glyph = (glyph + delta) & 0xFFFF;
        if (glyph) glyphs.emplace(code, glyph);
      }
    }
    return glyphs;
  }

  // Runs of characters whose glyphs follow each other too.
  static std::string writeSegments(const std::map<std::uint32_t, std::uint32_t>& glyphs, const Glyphs& gone,
                                   std::uint32_t language) {
    struct Run {
      std::uint32_t first, last, glyph;
    };
    std::vector<Run> runs;
    for (const auto& [code, glyph] : glyphs) {
      if (gone.contains(glyph)) continue;
      const bool goesOn =
          !runs.empty() && runs.back().last + 1 == code && runs.back().glyph + code - runs.back().first == glyph;
      if (goesOn)
        runs.back().last = code;
      else
        runs.push_back({code, code, glyph});
    }
    runs.push_back({0xFFFF, 0xFFFF, 0});
    const auto count = static_cast<std::uint32_t>(runs.size());
    std::uint32_t power = 1, log = 0;
    for (; power * 2 <= count; power *= 2) ++log;
    std::string text;
    for (const std::uint32_t value :
         {std::uint32_t{4}, 16 + 8 * count, language, 2 * count, 2 * power, log, 2 * (count - power)})
      addNumber(text, value, 2);
    for (const Run& run : runs) addNumber(text, run.last, 2);
    addNumber(text, 0, 2);
    for (const Run& run : runs) addNumber(text, run.first, 2);
    for (const Run& run : runs) addNumber(text, run.first == 0xFFFF ? 1 : run.glyph - run.first, 2);
    text.resize(text.size() + std::size_t{2} * count);
    return text;
  }

  static std::string writeGroups(std::string_view text, const Glyphs& gone) {
    constexpr std::uint32_t kMost = 0x110000;
    std::string groups;
    std::uint32_t number = 0;
    const std::uint32_t count = readNumber(text, 12, 4);
    for (std::uint32_t i = 0; i < count && 16 + std::size_t{12} * i < text.size(); ++i) {
      const std::size_t at = 16 + std::size_t{12} * i;
      std::uint32_t first = readNumber(text, at, 4), glyph = readNumber(text, at + 8, 4);
      const std::uint32_t last = std::min(readNumber(text, at + 4, 4), kMost);
      const auto add = [&](std::uint32_t end) {  // up to before this character
        if (end > first) {
          for (const std::uint32_t value : {first, end - 1, glyph}) addNumber(groups, value, 4);
          ++number;
        }
      };
      for (auto each = gone.lower_bound(glyph); each != gone.end() && *each - glyph <= last - first;
           each = gone.lower_bound(glyph)) {
        const std::uint32_t code = first + (*each - glyph);
        add(code);
        glyph = *each + 1;
        first = code + 1;
        if (first > last) break;
      }
      add(last + 1);
    }
    std::string table(text.substr(0, 4));
    addNumber(table, static_cast<std::uint32_t>(16 + groups.size()), 4);
    table += text.substr(8, 4);
    addNumber(table, number, 4);
    return table + groups;
  }

  std::uint32_t kind_ = 0;
  std::map<std::string, std::string> tables_;
};

// ---- Compact fonts: lists of data, and dictionaries that tell where these lie

using Items = std::vector<std::string>;

class Compact {
 public:
  bool Read(std::string_view program) {
    program_ = program;
    std::size_t at = readNumber(program, 2, 1);
    if (program.size() < 4 || program[0] != 1) return false;
    head_ = program.substr(0, at);
    Items tops;
    if (!readIndex(at, names_) || !readIndex(at, tops) || tops.size() != 1 || !readIndex(at, strings_) ||
        !readIndex(at, shared_))
      return false;
    top_ = readDict(tops[0]);
    std::size_t place = offsetOf(top_, kCharStrings);
    if (place == 0 || !readIndex(place, glyphs_) || glyphs_.empty()) return false;
    isCid_ = top_.contains(kRos);
    return readCharset() && readEncoding() && readPrivates();
  }

  void Empty(const Glyphs& gone) {
    constexpr std::uint32_t kStandardStrings = 391;
    for (const unsigned glyph : gone) {
      if (glyph == 0 || glyph >= glyphs_.size()) continue;
      glyphs_[glyph] = std::string(1, '\x0E');  // ends at once
      std::uint32_t& name = charset_[glyph];
      if (!isCid_ && name >= kStandardStrings && name - kStandardStrings < strings_.size() &&
          std::count(charset_.begin(), charset_.end(), name) == 1)
        strings_[name - kStandardStrings].clear();
      std::erase_if(supplement_, [name](const auto& each) { return each.second == name; });
      name = 0;
      if (glyph < codes_.size()) codes_[glyph] = kNoCode;
    }
  }

  // Offsets always take five bytes: once all have that size the places are right, and then they are written.
  std::string Write() {
    std::string file;
    for (int pass = 0; pass < 3; ++pass) {
      file = head_;
      addIndex(file, names_);
      addIndex(file, {writeDict(top_)});
      addIndex(file, strings_);
      addIndex(file, shared_);
      put(top_, kCharset, {file.size()});
      file += '\0';
      for (std::size_t glyph = 1; glyph < charset_.size(); ++glyph) addNumber(file, charset_[glyph], 2);
      if (hasCodes_) {
        put(top_, kEncoding, {file.size()});
        file += writeEncoding();
      }
      if (!select_.empty()) {
        put(top_, kSelect, {file.size()});
        file += select_;
      }
      put(top_, kCharStrings, {file.size()});
      addIndex(file, glyphs_);
      for (std::size_t i = 0; i < privates_.size(); ++i) {
        Private& each = privates_[i];
        const std::size_t start = file.size();
        if (each.hasSubrs) put(each.dict, kSubrs, {0});
        const std::size_t size = writeDict(each.dict).size();
        if (each.hasSubrs) put(each.dict, kSubrs, {size});
        file += writeDict(each.dict);
        if (each.hasSubrs) addIndex(file, each.subrs);
        put(isCid_ ? fonts_[i] : top_, kPrivate, {size, start});
      }
      if (isCid_) {
        put(top_, kFonts, {file.size()});
        Items fonts;
        for (const Dict& font : fonts_) fonts.push_back(writeDict(font));
        addIndex(file, fonts);
      }
    }
    return file;
  }

 private:
  // By operator; the operands as they stand.
  using Dict = std::map<int, std::string>;
  enum Operator {
    kCharset = 15,
    kEncoding = 16,
    kCharStrings = 17,
    kPrivate = 18,
    kSubrs = 19,
    kRos = 0xC00 + 30,
    kFonts = 0xC00 + 36,
    kSelect = 0xC00 + 37
  };
  static constexpr int kNoCode = -1;
  struct Private {
    Dict dict;
    bool hasSubrs = false;
    Items subrs;
  };

  bool readIndex(std::size_t& at, Items& items) const {
    const std::uint32_t count = readNumber(program_, at, 2);
    items.clear();
    at += 2;
    if (count == 0) return at <= program_.size();
    const int size = static_cast<int>(readNumber(program_, at, 1));
    const std::size_t offsets = at + 1, data = offsets + (std::size_t{count} + 1) * static_cast<std::size_t>(size) - 1;
    if (size < 1 || size > 4 || data > program_.size()) return false;
    const auto offset = [&](std::uint32_t i) {
      return data + readNumber(program_, offsets + std::size_t{i} * static_cast<std::size_t>(size), size);
    };
    for (std::uint32_t i = 0; i < count; ++i) {
      if (offset(i) > offset(i + 1) || offset(i + 1) > program_.size()) return false;
      items.emplace_back(program_.substr(offset(i), offset(i + 1) - offset(i)));
    }
    at = offset(count);
    return true;
  }

  static void addIndex(std::string& file, const Items& items) {
    addNumber(file, static_cast<std::uint32_t>(items.size()), 2);
    if (items.empty()) return;
    std::size_t total = 1;
    for (const std::string& item : items) total += item.size();
    const int size = total < 0x100 ? 1 : total < 0x10000 ? 2 : total < 0x1000000 ? 3 : 4;
    addNumber(file, static_cast<std::uint32_t>(size), 1);
    std::size_t offset = 1;
    addNumber(file, 1, size);
    for (const std::string& item : items) addNumber(file, static_cast<std::uint32_t>(offset += item.size()), size);
    for (const std::string& item : items) file += item;
  }

  static Dict readDict(std::string_view bytes) {
    Dict dict;
    std::size_t begin = 0;
    for (std::size_t at = 0; at < bytes.size();) {
      const auto first = static_cast<unsigned char>(bytes[at]);
      if (first <= 21) {
        const int key = first == 12 ? 0xC00 + static_cast<int>(readNumber(bytes, at + 1, 1)) : first;
        dict[key] = bytes.substr(begin, at - begin);
        begin = at += first == 12 ? 2 : 1;
      } else if (first == 30) {  // two digits a byte, up to an F
        do ++at;
        while (at < bytes.size() && (bytes[at] & 0xF) != 0xF && (bytes[at] & 0xF0) != 0xF0);
        ++at;
      } else {
        at += first == 28 ? 3 : first == 29 ? 5 : first >= 247 && first <= 254 ? 2 : 1;
      }
    }
    return dict;
  }

  // The names of a font's complement have to come first.
  static std::string writeDict(const Dict& dict) {
    std::string bytes;
    const auto add = [&bytes](int key, const std::string& operands) {
      bytes += operands;
      addNumber(bytes, static_cast<std::uint32_t>(key), key > 0xFF ? 2 : 1);
    };
    if (const auto first = dict.find(kRos); first != dict.end()) add(first->first, first->second);
    for (const auto& [key, operands] : dict) {
      if (key != kRos) add(key, operands);
    }
    return bytes;
  }

  static void put(Dict& dict, int key, std::initializer_list<std::size_t> values) {
    std::string operands;
    for (const std::size_t value : values) {
      operands += '\x1D';
      addNumber(operands, static_cast<std::uint32_t>(value), 4);
    }
    dict[key] = operands;
  }

  static std::vector<std::size_t> numbersOf(const Dict& dict, int key) {
    std::vector<std::size_t> numbers;
    const auto found = dict.find(key);
    if (found == dict.end()) return numbers;
    const std::string& bytes = found->second;
    for (std::size_t at = 0; at < bytes.size();) {
      const auto first = static_cast<unsigned char>(bytes[at]);
      if (first == 28 || first == 29) {
        numbers.push_back(readNumber(bytes, at + 1, first == 28 ? 2 : 4));
        at += first == 28 ? 3 : 5;
      } else if (first >= 247 && first <= 250) {
        numbers.push_back((first - 247u) * 256 + readNumber(bytes, at + 1, 1) + 108);
        at += 2;
      } else {
        numbers.push_back(first >= 139 && first <= 246 ? first - 139u : 0);
        ++at;
      }
    }
    return numbers;
  }
  static std::size_t offsetOf(const Dict& dict, int key) {
    const std::vector<std::size_t> numbers = numbersOf(dict, key);
    return numbers.empty() ? 0 : numbers.back();
  }

  bool readCharset() {
    constexpr std::size_t kIsoAdobe = 0, kLastPredefined = 2;
    std::size_t at = offsetOf(top_, kCharset);
    charset_ = {0};
    if (at == kIsoAdobe) {
      while (charset_.size() < glyphs_.size()) charset_.push_back(static_cast<std::uint32_t>(charset_.size()));
      return true;
    }
    if (at <= kLastPredefined) return false;
    const std::uint32_t format = readNumber(program_, at++, 1);
    if (format > 2) return false;
    while (charset_.size() < glyphs_.size() && at < program_.size()) {
      std::uint32_t name = readNumber(program_, at, 2), more = 0;
      at += 2;
      if (format > 0) {
        more = readNumber(program_, at, static_cast<int>(format));
        at += format;
      }
      for (++more; more > 0 && charset_.size() < glyphs_.size(); --more) charset_.push_back(name++);
    }
    return charset_.size() == glyphs_.size();
  }

  bool readEncoding() {
    std::size_t at = offsetOf(top_, kEncoding);
    hasCodes_ = !isCid_ && at > 1;
    if (!hasCodes_) return true;
    const std::uint32_t format = readNumber(program_, at, 1), count = readNumber(program_, at + 1, 1);
    if ((format & 0x7F) > 1) return false;
    codes_ = {kNoCode};
    at += 2;
    for (std::uint32_t i = 0; i < count; ++i) {
      int code = static_cast<int>(readNumber(program_, at++, 1));
      std::uint32_t more = (format & 0x7F) == 1 ? readNumber(program_, at++, 1) + 1 : 1;
      for (; more > 0; --more) codes_.push_back(code++);
    }
    if (format & 0x80) {
      const std::uint32_t extra = readNumber(program_, at++, 1);
      for (std::uint32_t i = 0; i < extra; ++i, at += 3)
        supplement_.emplace_back(readNumber(program_, at, 1), readNumber(program_, at + 1, 2));
    }
    return codes_.size() <= 256;
  }

  // Each glyph has a code in this form: those that are gone get one that nobody uses.
  std::string writeEncoding() const {
    std::string bytes;
    addNumber(bytes, supplement_.empty() ? 0 : 0x80, 1);
    addNumber(bytes, static_cast<std::uint32_t>(codes_.size() - 1), 1);
    int unused = 0;
    while (std::find(codes_.begin(), codes_.end(), unused) != codes_.end()) ++unused;
    for (std::size_t glyph = 1; glyph < codes_.size(); ++glyph)
      addNumber(bytes, static_cast<std::uint32_t>(codes_[glyph] == kNoCode ? unused : codes_[glyph]), 1);
    if (supplement_.empty()) return bytes;
    addNumber(bytes, static_cast<std::uint32_t>(supplement_.size()), 1);
    for (const auto& [code, name] : supplement_) {
      addNumber(bytes, code, 1);
      addNumber(bytes, name, 2);
    }
    return bytes;
  }

  bool readPrivate(const Dict& owner) {
    const std::vector<std::size_t> place = numbersOf(owner, kPrivate);
    Private& each = privates_.emplace_back();
    if (place.size() != 2 || place[1] > program_.size() || place[0] > program_.size() - place[1]) return false;
    each.dict = readDict(program_.substr(place[1], place[0]));
    if (!each.dict.contains(kSubrs)) return true;
    each.hasSubrs = true;
    std::size_t at = place[1] + offsetOf(each.dict, kSubrs);
    return readIndex(at, each.subrs);
  }

  bool readPrivates() {
    if (!isCid_) return readPrivate(top_);
    std::size_t at = offsetOf(top_, kFonts);
    Items fonts;
    if (at == 0 || !readIndex(at, fonts)) return false;
    for (const std::string& font : fonts) {
      fonts_.push_back(readDict(font));
      if (!readPrivate(fonts_.back())) return false;
    }
    at = offsetOf(top_, kSelect);
    const std::uint32_t format = readNumber(program_, at, 1);
    const std::size_t size = format == 0 ? 1 + glyphs_.size() : 5 + std::size_t{3} * readNumber(program_, at + 1, 2);
    if (at == 0 || (format != 0 && format != 3) || at + size > program_.size()) return false;
    select_ = program_.substr(at, size);
    return true;
  }

  std::string_view program_;
  std::string head_, select_;
  Items names_, strings_, shared_, glyphs_;
  Dict top_;
  std::vector<Dict> fonts_;
  std::vector<Private> privates_;
  std::vector<std::uint32_t> charset_;  ///< the name or CID of each glyph
  std::vector<int> codes_;
  std::vector<std::pair<std::uint32_t, std::uint32_t>> supplement_;  ///< codes and names
  bool isCid_ = false, hasCodes_ = false;
};

// ---- Type 1: a program in plain text, the second half of which is sealed

std::string unseal(std::string_view bytes, bool open) {
  std::uint16_t key = 55665;
  std::string text;
  for (const char c : bytes) {
    const auto byte = static_cast<unsigned char>(c);
    const auto other = static_cast<unsigned char>(byte ^ (key >> 8));
    text += static_cast<char>(other);
    key = static_cast<std::uint16_t>(((open ? byte : other) + key) * 52845 + 22719);
  }
  return text;
}

// "/R 42 RD " and as many bytes, up to the next name.
bool removeCharStrings(std::string& text, const std::set<std::string>& names) {
  const std::size_t list = text.find("/CharStrings");
  if (list == std::string::npos) return false;
  std::string kept = text.substr(0, list);
  std::size_t at = text.find('/', list + 1), number = 0;
  const std::string between = text.substr(list, std::min(at, text.size()) - list);
  std::string entries;
  while (at != std::string::npos && at < text.size() && text[at] == '/') {
    const std::size_t space = text.find(' ', at);
    std::size_t length = 0;
    const char* end = text.data() + text.size();
    if (space == std::string::npos) return false;
    const auto [behind, error] = std::from_chars(text.data() + space + 1, end, length);
    const std::size_t mark = text.find(' ', static_cast<std::size_t>(behind - text.data()) + 1);
    if (error != std::errc() || mark == std::string::npos || length > text.size() - mark - 1) return false;
    std::size_t next = mark + 1 + length;
    while (next < text.size() && text[next] != '/' && text.compare(next, 3, "end") != 0) ++next;
    if (!names.contains(text.substr(at + 1, space - at - 1))) {
      entries.append(text, at, next - at);
      ++number;
    }
    at = next;
  }
  const std::size_t digit = between.find_first_of("0123456789");
  if (digit == std::string::npos || at == std::string::npos) return false;
  const std::size_t digits = between.find_first_not_of("0123456789", digit);
  kept += between.substr(0, digit) + std::to_string(number) + between.substr(std::min(digits, between.size()));
  text = kept + entries + text.substr(at);
  return true;
}

// "dup 82 /R put"
void removeEncoding(std::string& text, const std::set<std::string>& names) {
  for (std::size_t at = text.find("dup "); at != std::string::npos; at = text.find("dup ", at)) {
    const std::size_t slash = text.find_first_not_of("0123456789 ", at + 4), end = text.find(" put", at);
    const bool isEntry = slash != std::string::npos && end != std::string::npos && text[slash] == '/' && end > slash;
    std::string name = isEntry ? text.substr(slash + 1, end - slash - 1) : std::string();
    while (!name.empty() && name.back() == ' ') name.pop_back();
    if (names.contains(name))
      text.erase(at, end + 4 - at);
    else
      at += 4;
  }
}

bool emptyType1(std::string& program, const std::set<std::string>& names) {
  if (!program.starts_with("%!")) return false;
  std::size_t sealed = program.find("eexec");
  if (sealed == std::string::npos) return false;
  sealed += 5;
  while (sealed < program.size() &&
         (program[sealed] == ' ' || program[sealed] == '\t' || program[sealed] == '\r' || program[sealed] == '\n'))
    ++sealed;
  const bool hex = std::all_of(program.begin() + static_cast<std::ptrdiff_t>(sealed),
                               program.begin() + static_cast<std::ptrdiff_t>(std::min(sealed + 4, program.size())),
                               [](char c) { return std::isxdigit(static_cast<unsigned char>(c)); });
  if (hex) return false;
  std::string text = unseal(std::string_view(program).substr(sealed), true);
  // The program closes the sealed part itself; what stands behind is plain again.
  constexpr std::string_view kEnd = "closefile";
  const std::size_t close = text.find(kEnd, std::min(text.find("/CharStrings"), text.size()));
  if (close == std::string::npos) return false;
  const std::size_t end = std::min(close + kEnd.size() + 1, text.size());
  text.resize(end);
  if (!removeCharStrings(text, names)) return false;
  std::string head = program.substr(0, sealed);
  removeEncoding(head, names);
  program = head + unseal(text, false) + program.substr(sealed + end);
  return true;
}

}  // namespace

// All that stays has to look as before, also in programs that bend the rules.
static bool looksSame(DKFontFace& before, const std::string& program, const std::set<unsigned>& gone) {
  const std::shared_ptr<DKFontFace> after = DKFontFace::FromMemory(program);
  if (!after) return false;
  const bool byName = after->glyphCount() != before.glyphCount();
  for (unsigned glyph = 0; glyph < before.glyphCount(); ++glyph) {
    if (gone.contains(glyph)) continue;
    const DKGlyphOutline& old = before.Outline(glyph);
    const DKGlyphOutline& now = after->Outline(byName ? after->GlyphByName(before.GlyphName(glyph)) : glyph);
    const auto same = [](Point a, Point b) { return a.x == b.x && a.y == b.y; };
    if (old.ops != now.ops ||
        !std::equal(old.points.begin(), old.points.end(), now.points.begin(), now.points.end(), same))
      return false;
  }
  return true;
}

static bool change(const DKFontFace& face, std::string& program, const std::set<unsigned>& glyphs) {
  if (TrueType font; font.Read(program)) {
    if (!font.Empty(glyphs)) return false;
    program = font.Write();
    return true;
  }
  if (Compact font; font.Read(program)) {
    font.Empty(glyphs);
    program = font.Write();
    return true;
  }
  std::set<std::string> names;
  for (const unsigned glyph : glyphs) names.insert(face.GlyphName(glyph));
  names.erase(std::string());
  return emptyType1(program, names);
}

bool dkFontProgramEmpty(DKFontFace& face, std::string& program, std::set<unsigned> glyphs) {
  glyphs.erase(0);
  for (unsigned glyph = 0; glyph < face.glyphCount(); ++glyph) {
    if (glyphs.contains(glyph)) continue;
    for (const unsigned part : face.GetParts(glyph)) glyphs.erase(part);
  }
  std::string changed = program;
  if (glyphs.empty() || !change(face, changed, glyphs) || !looksSame(face, changed, glyphs)) return false;
  program = std::move(changed);
  return true;
}
