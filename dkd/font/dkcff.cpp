/*
 * Builds, reads, thins out and writes compact font programs. Create fills the fields from
 * outlines, Read fills them from the bytes of a program, and both leave glyph programs, charset,
 * strings and dictionaries in the same shape, so Empty and Write need not know which one ran. A
 * glyph's index ties glyphs_ and charset_ together, and codes_ as well where the font has its own
 * codes; index 0 is the glyph for what is lacking. Dictionaries keep their operands as raw bytes,
 * and only the entries that hold places are decoded and set anew. Write computes those places by
 * laying out the file repeatedly.
 */
#include "dkd/font/dkcff.h"

#include <algorithm>
#include <cmath>

#include "dkd/font/dkfontbytes.h"
#include "dkd/font/dkfontface.h"

namespace {

constexpr std::uint32_t kStandardStrings = 391;  // names have these numbers before those of the font itself

// A number of a drawing.
void addOperand(std::string& bytes, int value) {
  // The short forms come first, as small steps are common in outlines. One byte holds -107 to 107,
  // so 0 becomes 139.
  if (value >= -107 && value <= 107) {
    dkFontAddNumber(bytes, static_cast<std::uint32_t>(value + 139), 1);
  } else if (std::abs(value) >= 108 && std::abs(value) <= 1131) {
    // Two bytes hold sizes from 108 to 1131, and the first byte carries the sign. For 500 the rest
    // is 392, which gives 248 and 136; for -500 it gives 252 and 136.
    const int rest = std::abs(value) - 108;
    dkFontAddNumber(bytes, static_cast<std::uint32_t>((value > 0 ? 247 : 251) + rest / 256), 1);
    dkFontAddNumber(bytes, static_cast<std::uint32_t>(rest % 256), 1);
  } else {
    bytes += '\x1C';
    // A value beyond 16 bits is cut to the nearest end of the range instead of wrapping to the
    // other sign: 40000 is written as 32767.
    dkFontAddNumber(bytes, static_cast<std::uint32_t>(std::clamp(value, -32768, 32767)), 2);
  }
}

// A drawing in thousandths of the size. Each number is the way from the point before, as it was rounded.
class GlyphWriter {
 public:
  explicit GlyphWriter(const DKCompactGlyph& glyph) : glyph_(glyph) {
    // The width goes in as an extra operand ahead of the first operator, which is where Type 2
    // programs expect it. It is counted from a nominal width in the private dictionary; Create
    // leaves that dictionary empty, so the nominal width is 0 and the number is the full width.
    addOperand(bytes_, static_cast<int>(std::lround(glyph.width * 1000)));
  }

  std::string Write() {
    constexpr char kMove = 21, kLine = 5, kCurve = 8, kEnd = 14;
    constexpr std::size_t kMostOperands = 48;
    const DKGlyphOutline* outline = glyph_.outline;
    std::size_t point = 0;
    for (std::size_t i = 0; outline && i < outline->ops.size(); ++i) {
      const DKGlyphOutline::Op op = outline->ops[i];
      if (op == DKGlyphOutline::Close) continue;  // the next part begins, or the end comes
      const char word = op == DKGlyphOutline::Move ? kMove : op == DKGlyphOutline::Line ? kLine : kCurve;
      const std::size_t points = op == DKGlyphOutline::Curve ? 3 : 1;
      // Lines in a row share one operator, and so do curves, until the 48 operands that a Type 2
      // stack takes are used up: 24 lines or 8 curves. A move takes just one point, so it gets its
      // own operator.
      if (word != open_ || word == kMove || operands_ + 2 * points > kMostOperands) finish();
      open_ = word;
      for (std::size_t k = 0; k < points && point < outline->points.size(); ++k) go(outline->points[point++]);
    }
    finish();
    return bytes_ += kEnd;
  }

 private:
  // Operators stand behind their operands, so one is written only when its run is over. The first
  // call finds no open operator and writes nothing, which leaves the width waiting for the first
  // real one.
  void finish() {
    if (open_) bytes_ += open_;
    open_ = 0;
    operands_ = 0;
  }
  // Positions are rounded before the difference is taken, so rounding errors do not add up. Points
  // at 0.4, 0.8 and 1.2 thousandths round to 0, 1 and 1 and give the steps 0, 1 and 0; rounding
  // the steps themselves would give 0 three times. The limit of 16000 keeps a step within 32000,
  // which fits the 16 bits of addOperand.
  void go(Point to) {
    const int x = static_cast<int>(std::lround(std::clamp(to.x * glyph_.stretch * 1000, -16000.0, 16000.0)));
    const int y = static_cast<int>(std::lround(std::clamp(to.y * 1000, -16000.0, 16000.0)));
    addOperand(bytes_, x - x_);
    addOperand(bytes_, y - y_);
    x_ = x;
    y_ = y;
    operands_ += 2;
  }

  const DKCompactGlyph& glyph_;
  std::string bytes_;
  char open_ = 0;  ///< the operator whose operands are being written
  std::size_t operands_ = 0;
  int x_ = 0, y_ = 0;
};

}  // namespace

void DKCompactFont::Create(const std::string& name, const std::vector<DKCompactGlyph>& glyphs,
                           const std::string& collection, int supplement) {
  *this = {};
  isCid_ = !collection.empty();
  // Version 1.0, a header of four bytes, and offsets of four bytes.
  head_ = std::string("\1\0\4\4", 4);
  names_ = {name};
  std::ranges::replace_if(
      names_[0], [](char c) { return c <= ' ' || c >= 0x7F; }, '-');  // programs have no others
  // The first glyph has no outline and no width: the bytes 139 and 14, a zero and the end.
  glyphs_ = {GlyphWriter(DKCompactGlyph{}).Write()};
  charset_ = {0};
  Rect box;
  for (const DKCompactGlyph& glyph : glyphs) {
    glyphs_.push_back(GlyphWriter(glyph).Write());
    // The number is taken before the name is added, so it points at this glyph's own name: the
    // first gets 391, the second 392. Swapping the two lines would shift them all by one.
    charset_.push_back(isCid_ ? glyph.cid : kStandardStrings + static_cast<std::uint32_t>(strings_.size()));
    if (!isCid_) strings_.push_back(glyph.name);
    // The points that steer curves count too, so the box can be larger than what is drawn.
    for (std::size_t i = 0; glyph.outline && i < glyph.outline->points.size(); ++i) {
      const Point& point = glyph.outline->points[i];
      box.left = std::min(box.left, point.x * glyph.stretch);
      box.right = std::max(box.right, point.x * glyph.stretch);
      box.bottom = std::min(box.bottom, point.y);
      box.top = std::max(box.top, point.y);
    }
  }
  // In their short form: FreeType takes negative numbers of four bytes for huge ones, and places such letters coarsely.
  for (const double side : {box.left, box.bottom, box.right, box.top})
    addOperand(top_[kBox], static_cast<int>(std::lround(side * 1000)));
  // The dictionary stays empty, but the entry has to exist: Write loops over these to set kPrivate
  // in the owner.
  privates_.emplace_back();
  if (!isCid_) return;
  const std::size_t dash = collection.find('-');
  // "Adobe-Japan1" becomes "Adobe" and "Japan1", and they are the only strings here, with the
  // numbers 391 and 392 that kRos refers to. Without a dash the whole name is the first part.
  strings_ = {collection.substr(0, dash), dash == collection.npos ? "Identity" : collection.substr(dash + 1)};
  put(top_, kRos, {kStandardStrings, kStandardStrings + 1, static_cast<std::size_t>(supplement)});
  // One more than the highest CID. This relies on the CIDs ascending; without glyphs the last
  // entry is 0 and the count is 1.
  put(top_, kCidCount, {charset_.back() + std::size_t{1}});
  fonts_.emplace_back();
  // Format 3 with one range: it starts at glyph 0 and uses font 0. The number of glyphs follows as
  // the end of the range.
  select_ = std::string("\3\0\1\0\0\0", 6);  // one font draws them all
  dkFontAddNumber(select_, static_cast<std::uint32_t>(glyphs_.size()), 2);
}

// Expects an object that holds nothing yet, since the lists of fonts, private dictionaries and
// supplementary codes are appended to. After false the fields may be partly filled.
bool DKCompactFont::Read(std::string_view program) {
  program_ = program;
  // The third byte tells how long the header is, so the lists are found behind a longer one too.
  std::size_t at = dkFontReadNumber(program, 2, 1);
  if (program.size() < 4 || program[0] != 1) return false;
  head_ = program.substr(0, at);
  Items tops;
  // The four lists follow one another without offsets, so each call needs the position that the
  // one before left behind. A set of several fonts is refused.
  if (!readIndex(at, names_) || !readIndex(at, tops) || tops.size() != 1 || !readIndex(at, strings_) ||
      !readIndex(at, shared_))
    return false;
  top_ = readDict(tops[0]);
  std::size_t place = offsetOf(top_, kCharStrings);
  if (place == 0 || !readIndex(place, glyphs_) || glyphs_.empty()) return false;
  isCid_ = top_.contains(kRos);
  // The glyphs have to be known by now, because readCharset reads as many names as there are
  // glyphs, and isCid_ decides what the other two look for.
  return readCharset() && readEncoding() && readPrivates();
}

std::vector<std::uint32_t> DKCompactFont::GetCids() const {
  std::vector<std::uint32_t> cids = charset_;
  for (std::uint32_t glyph = 0; !isCid_ && glyph < cids.size(); ++glyph) cids[glyph] = glyph;
  return cids;
}

bool DKCompactFont::isPlain() const {
  constexpr std::size_t kExpertCodes = 1;
  const auto hasEmptyNumber = [](const Dict& dict) {  // an F ends them
    return std::ranges::any_of(dict, [](const auto& entry) {
      const std::string& operands = entry.second;
      const std::size_t real = operands.find('\x1E');
      return real + 1 < operands.size() && (operands[real + 1] & 0xF0) == 0xF0;
    });
  };
  // A missing kEncoding reads as 0, the usual encoding, and passes.
  return top_.contains(kCharset) && (isCid_ || offsetOf(top_, kEncoding) != kExpertCodes) && !hasEmptyNumber(top_) &&
         std::ranges::none_of(privates_, [&](const Private& each) { return hasEmptyNumber(each.dict); });
}

void DKCompactFont::Empty(const std::set<unsigned>& gone) {
  // Copied before the loop, because the loop sets entries of charset_ to 0.
  const std::vector<std::uint32_t> numbers = GetCids();
  // Starts at 1: the glyph for what is lacking stays even if its number is in the set.
  for (std::size_t glyph = 1; glyph < glyphs_.size(); ++glyph) {
    if (!gone.contains(numbers[glyph])) continue;
    glyphs_[glyph] = std::string(1, '\x0E');  // ends at once
    std::uint32_t& name = charset_[glyph];
    // The string is emptied rather than erased, so the numbers of later strings hold. It stays
    // while another glyph has the same name: if two glyphs share name 400 and both go, the first
    // finds a count of 2 and leaves it, the second finds 1 and clears it.
    if (!isCid_ && name >= kStandardStrings && name - kStandardStrings < strings_.size() &&
        std::count(charset_.begin(), charset_.end(), name) == 1)
      strings_[name - kStandardStrings].clear();
    std::erase_if(supplement_, [name](const auto& each) { return each.second == name; });
    // Has to come after the lines that still need the old name.
    name = 0;
    if (glyph < codes_.size()) codes_[glyph] = kNoCode;
  }
}

// Offsets always take five bytes: once all have that size the places are right, and then they are written.
std::string DKCompactFont::Write() {
  std::string file;
  // The top dictionary stands before the things it points to, so a pass writes the places found by
  // the pass before. The first pass brings the offsets to five bytes, the second finds the places
  // that follow from this size, and the third writes them.
  for (int pass = 0; pass < 3; ++pass) {
    file = head_;
    addIndex(file, names_);
    addIndex(file, {writeDict(top_)});
    addIndex(file, strings_);
    addIndex(file, shared_);
    put(top_, kCharset, {file.size()});
    // Format 0: a plain list of two-byte names or CIDs. Glyph 0 is left out, as the format implies
    // it.
    file += '\0';
    for (std::size_t glyph = 1; glyph < charset_.size(); ++glyph) dkFontAddNumber(file, charset_[glyph], 2);
    // Without codes of its own the font keeps its kEncoding entry as it was read, since that is a
    // fixed number and no place.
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
      // The subroutines lie directly behind their dictionary and their offset counts from its
      // start, so the offset equals the dictionary's size. The 0 gives the entry its final length
      // before measuring: with 10 bytes of other entries the size is 10 + 5 + 1 = 16, and writing
      // 16 in place of 0 does not change it.
      if (each.hasSubrs) put(each.dict, kSubrs, {0});
      const std::size_t size = writeDict(each.dict).size();
      if (each.hasSubrs) put(each.dict, kSubrs, {size});
      file += writeDict(each.dict);
      if (each.hasSubrs) addIndex(file, each.subrs);
      put(isCid_ ? fonts_[i] : top_, kPrivate, {size, start});
    }
    if (isCid_) {
      // The font dictionaries come after the private ones, whose places they hold, so these are
      // already right within the same pass.
      put(top_, kFonts, {file.size()});
      Items fonts;
      for (const Dict& font : fonts_) fonts.push_back(writeDict(font));
      addIndex(file, fonts);
    }
  }
  return file;
}

// On success the position is moved behind the list, ready for the next one. An empty list is only
// its count of two bytes.
bool DKCompactFont::readIndex(std::size_t& at, Items& items) const {
  const std::uint32_t count = dkFontReadNumber(program_, at, 2);
  items.clear();
  at += 2;
  if (count == 0) return at <= program_.size();
  const int size = static_cast<int>(dkFontReadNumber(program_, at, 1));
  // Offsets count from 1, so data is the byte before the first item. For a list at 100 with two
  // items and one-byte offsets, the offsets lie at 103 to 105 and data is 105; offset 1 then leads
  // to 106.
  const std::size_t offsets = at + 1, data = offsets + (std::size_t{count} + 1) * static_cast<std::size_t>(size) - 1;
  if (size < 1 || size > 4 || data > program_.size()) return false;
  const auto offset = [&](std::uint32_t i) {
    return data + dkFontReadNumber(program_, offsets + std::size_t{i} * static_cast<std::size_t>(size), size);
  };
  for (std::uint32_t i = 0; i < count; ++i) {
    // Keeps the length from running below zero and the item within the program.
    if (offset(i) > offset(i + 1) || offset(i + 1) > program_.size()) return false;
    items.emplace_back(program_.substr(offset(i), offset(i + 1) - offset(i)));
  }
  at = offset(count);
  return true;
}

void DKCompactFont::addIndex(std::string& file, const Items& items) {
  dkFontAddNumber(file, static_cast<std::uint32_t>(items.size()), 2);
  if (items.empty()) return;
  // Starts at 1 because the last offset is one more than the sum of the sizes: items of 254 bytes
  // still fit one-byte offsets, 255 bytes need two.
  std::size_t total = 1;
  for (const std::string& item : items) total += item.size();
  const int size = total < 0x100 ? 1 : total < 0x10000 ? 2 : total < 0x1000000 ? 3 : 4;
  dkFontAddNumber(file, static_cast<std::uint32_t>(size), 1);
  std::size_t offset = 1;
  dkFontAddNumber(file, 1, size);
  for (const std::string& item : items) dkFontAddNumber(file, static_cast<std::uint32_t>(offset += item.size()), size);
  for (const std::string& item : items) file += item;
}

DKCompactFont::Dict DKCompactFont::readDict(std::string_view bytes) {
  Dict dict;
  std::size_t begin = 0;
  for (std::size_t at = 0; at < bytes.size();) {
    const auto first = static_cast<unsigned char>(bytes[at]);
    // Operators go up to 21 and stand behind their operands, so the bytes since the last operator
    // belong to this one. After 12 a second byte follows: 12 and 30 make 0xC1E, which is kRos. If
    // an operator is repeated, the last one holds.
    if (first <= 21) {
      const int key = first == 12 ? 0xC00 + static_cast<int>(dkFontReadNumber(bytes, at + 1, 1)) : first;
      dict[key] = bytes.substr(begin, at - begin);
      begin = at += first == 12 ? 2 : 1;
    } else if (first == 30) {  // two digits a byte, up to an F
      // The F may be in either half of a byte: 1E 2A 5F is the number 2.5, and its last byte ends
      // it.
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
std::string DKCompactFont::writeDict(const Dict& dict) {
  std::string bytes;
  const auto add = [&bytes](int key, const std::string& operands) {
    bytes += operands;
    dkFontAddNumber(bytes, static_cast<std::uint32_t>(key), key > 0xFF ? 2 : 1);
  };
  // The map is sorted by key, which would put kRos behind the operators of one byte.
  if (const auto first = dict.find(kRos); first != dict.end()) add(first->first, first->second);
  for (const auto& [key, operands] : dict) {
    if (key != kRos) add(key, operands);
  }
  return bytes;
}

// Takes five bytes for a value whatever its size, which lets Write change a place without moving
// what follows.
void DKCompactFont::put(Dict& dict, int key, std::initializer_list<std::size_t> values) {
  std::string operands;
  for (const std::size_t value : values) {
    operands += '\x1D';
    dkFontAddNumber(operands, static_cast<std::uint32_t>(value), 4);
  }
  dict[key] = operands;
}

std::vector<std::size_t> DKCompactFont::numbersOf(const Dict& dict, int key) {
  std::vector<std::size_t> numbers;
  const auto found = dict.find(key);
  if (found == dict.end()) return numbers;
  const std::string& bytes = found->second;
  for (std::size_t at = 0; at < bytes.size();) {
    const auto first = static_cast<unsigned char>(bytes[at]);
    if (first == 28 || first == 29) {
      numbers.push_back(dkFontReadNumber(bytes, at + 1, first == 28 ? 2 : 4));
      at += first == 28 ? 3 : 5;
    } else if (first >= 247 && first <= 250) {
      // Undoes what addOperand does: 248 and 136 give 256 + 136 + 108 = 500.
      numbers.push_back((first - 247u) * 256 + dkFontReadNumber(bytes, at + 1, 1) + 108);
      at += 2;
    } else {
      numbers.push_back(first >= 139 && first <= 246 ? first - 139u : 0);
      ++at;
    }
  }
  return numbers;
}

std::size_t DKCompactFont::offsetOf(const Dict& dict, int key) {
  const std::vector<std::size_t> numbers = numbersOf(dict, key);
  // An absent entry reads as 0, which is also the default of the charset and the encoding; other
  // callers take 0 as missing.
  return numbers.empty() ? 0 : numbers.back();
}

bool DKCompactFont::readCharset() {
  constexpr std::size_t kIsoAdobe = 0, kLastPredefined = 2;
  std::size_t at = offsetOf(top_, kCharset);
  charset_ = {0};
  // The standard charset numbers names as the glyphs are numbered, so glyph 5 has name 5.
  if (at == kIsoAdobe) {
    while (charset_.size() < glyphs_.size()) charset_.push_back(static_cast<std::uint32_t>(charset_.size()));
    return true;
  }
  // 1 and 2 stand for built-in charsets and are no places; their lists are not kept here.
  if (at <= kLastPredefined) return false;
  const std::uint32_t format = dkFontReadNumber(program_, at++, 1);
  if (format > 2) return false;
  while (charset_.size() < glyphs_.size() && at < program_.size()) {
    std::uint32_t name = dkFontReadNumber(program_, at, 2), more = 0;
    at += 2;
    // Formats 1 and 2 hold ranges, and the format is also the number of bytes of the count. Name
    // 100 with a count of 4 covers the five names 100 to 104. A range that reaches past the last
    // glyph is cut.
    if (format > 0) {
      more = dkFontReadNumber(program_, at, static_cast<int>(format));
      at += format;
    }
    for (++more; more > 0 && charset_.size() < glyphs_.size(); --more) charset_.push_back(name++);
  }
  return charset_.size() == glyphs_.size();
}

bool DKCompactFont::readEncoding() {
  std::size_t at = offsetOf(top_, kEncoding);
  // 0 and 1 stand for built-in encodings, so only larger numbers are places.
  hasCodes_ = !isCid_ && at > 1;
  if (!hasCodes_) return true;
  const std::uint32_t format = dkFontReadNumber(program_, at, 1), count = dkFontReadNumber(program_, at + 1, 1);
  // The high bit only announces the supplement; the rest has to be 0 for single codes or 1 for
  // ranges.
  if ((format & 0x7F) > 1) return false;
  codes_ = {kNoCode};
  at += 2;
  for (std::uint32_t i = 0; i < count; ++i) {
    int code = static_cast<int>(dkFontReadNumber(program_, at++, 1));
    // A range gives how many codes follow its first: 65 with 2 stands for 65, 66 and 67, for three
    // glyphs in a row.
    std::uint32_t more = (format & 0x7F) == 1 ? dkFontReadNumber(program_, at++, 1) + 1 : 1;
    for (; more > 0; --more) codes_.push_back(code++);
  }
  if (format & 0x80) {
    const std::uint32_t extra = dkFontReadNumber(program_, at++, 1);
    for (std::uint32_t i = 0; i < extra; ++i, at += 3)
      supplement_.emplace_back(dkFontReadNumber(program_, at, 1), dkFontReadNumber(program_, at + 1, 2));
  }
  // The first entry belongs to glyph 0, so up to 255 codes remain, a count that fits the one byte
  // of writeEncoding.
  return codes_.size() <= 256;
}

// Each glyph has a code in this form: those that are gone get one that nobody uses.
std::string DKCompactFont::writeEncoding() const {
  std::string bytes;
  // Writes single codes even if ranges were read, since removed glyphs may have torn the ranges
  // apart.
  dkFontAddNumber(bytes, supplement_.empty() ? 0 : 0x80, 1);
  dkFontAddNumber(bytes, static_cast<std::uint32_t>(codes_.size() - 1), 1);
  // The search ends by 255 at the latest: of at most 256 entries the first is kNoCode, so one of
  // the 256 codes is left over.
  int unused = 0;
  while (std::find(codes_.begin(), codes_.end(), unused) != codes_.end()) ++unused;
  for (std::size_t glyph = 1; glyph < codes_.size(); ++glyph)
    dkFontAddNumber(bytes, static_cast<std::uint32_t>(codes_[glyph] == kNoCode ? unused : codes_[glyph]), 1);
  if (supplement_.empty()) return bytes;
  dkFontAddNumber(bytes, static_cast<std::uint32_t>(supplement_.size()), 1);
  for (const auto& [code, name] : supplement_) {
    dkFontAddNumber(bytes, code, 1);
    dkFontAddNumber(bytes, name, 2);
  }
  return bytes;
}

bool DKCompactFont::readPrivate(const Dict& owner) {
  const std::vector<std::size_t> place = numbersOf(owner, kPrivate);
  Private& each = privates_.emplace_back();
  // The entry holds the size and then the place. Subtracting instead of adding avoids an overflow
  // with huge numbers.
  if (place.size() != 2 || place[1] > program_.size() || place[0] > program_.size() - place[1]) return false;
  each.dict = readDict(program_.substr(place[1], place[0]));
  if (!each.dict.contains(kSubrs)) return true;
  each.hasSubrs = true;
  // This offset counts from the start of the private dictionary, not of the program.
  std::size_t at = place[1] + offsetOf(each.dict, kSubrs);
  return readIndex(at, each.subrs);
}

bool DKCompactFont::readPrivates() {
  if (!isCid_) return readPrivate(top_);
  std::size_t at = offsetOf(top_, kFonts);
  Items fonts;
  if (at == 0 || !readIndex(at, fonts)) return false;
  for (const std::string& font : fonts) {
    // A font and its private dictionary are added in step, because Write pairs them by index.
    fonts_.push_back(readDict(font));
    if (!readPrivate(fonts_.back())) return false;
  }
  at = offsetOf(top_, kSelect);
  const std::uint32_t format = dkFontReadNumber(program_, at, 1);
  // Format 0 has one byte for a glyph. Format 3 has three bytes for a range and five around them,
  // so one range takes 8 bytes, as Create writes it. The table can be copied whole, because glyphs
  // are never renumbered.
  const std::size_t size =
      format == 0 ? 1 + glyphs_.size() : 5 + std::size_t{3} * dkFontReadNumber(program_, at + 1, 2);
  if (at == 0 || (format != 0 && format != 3) || at + size > program_.size()) return false;
  select_ = program_.substr(at, size);
  return true;
}
