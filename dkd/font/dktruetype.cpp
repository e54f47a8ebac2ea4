/*
 * Removes glyphs from a TrueType program without renumbering the others. Read copies the tables
 * into `tables_`, Empty changes them there, and Write builds a new file with fresh offsets and
 * sums. They have to be called in this order: Empty relies on the tables that Read has insisted
 * on, and Write on the zero that Empty leaves in the sum of "head". Character maps are filtered in
 * their own format, where those of segments and groups are split around the glyphs that go.
 */
#include "dkd/font/dktruetype.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "dkd/font/dkfontbytes.h"

namespace {

constexpr std::size_t kSumPlace = 8;     // in the table "head"
constexpr std::uint32_t kMostMaps = 32;  // from characters to glyphs; fonts have a handful

}  // namespace

bool DKTrueType::Read(std::string_view program) {
  kind_ = dkFontReadNumber(program, 0, 4);
  if (program.size() < 12 || (kind_ != 0x00010000 && kind_ != 0x74727565)) return false;
  const std::uint32_t count = dkFontReadNumber(program, 4, 2);
  // In a program of 1000 bytes, tables of 900, 900 and 200 bytes use this up exactly; one more
  // byte is refused.
  std::size_t left = 2 * program.size();  // tables may share a little, but not fill the memory with copies
  for (std::uint32_t i = 0; i < count; ++i) {
    const std::size_t entry = 12 + std::size_t{16} * i, offset = dkFontReadNumber(program, entry + 8, 4);
    if (entry + 16 > program.size()) return false;
    // A table that reaches past the end is cut there, and one that begins behind it is empty. Of
    // two with the same tag the later one stays.
    const std::string_view table =
        program.substr(std::min(offset, program.size()), dkFontReadNumber(program, entry + 12, 4));
    if (table.size() > left) return false;
    left -= table.size();
    tables_[std::string(program.substr(entry, 4))] = table;
  }
  return tables_.contains("glyf") && tables_.contains("loca") && tables_.contains("head") && tables_.contains("maxp");
}

bool DKTrueType::Empty(const std::set<unsigned>& gone) {
  // Goes first because it alone can fail, and it replaces its tables only at its end: after false,
  // nothing has changed.
  if (!emptyOutlines(gone)) return false;
  emptyMetrics(gone);
  emptyNames(gone);
  emptyCharacters(gone);
  emptySummaries();
  // Widths in pixels, and seals over what has changed.
  for (const char* table : {"hdmx", "LTSH", "DSIG"}) tables_.erase(table);
  return true;
}

std::string DKTrueType::Write() const {
  std::string file, data;
  dkFontAddNumber(file, kind_, 4);
  const auto count = static_cast<std::uint32_t>(tables_.size());
  std::uint32_t power = 1, log = 0;
  for (; power * 2 <= count; power *= 2) ++log;
  // Numbers for a search by halves in the directory: 10 tables give a power of 8 and a log of 3,
  // so 128, 3 and 32 follow the count.
  for (const std::uint32_t value : {count, power * 16, log, (count - power) * 16}) dkFontAddNumber(file, value, 2);
  const std::size_t start = 12 + std::size_t{16} * count;
  // The map yields the tags in byte order, which such a search needs. The directory takes the true
  // length of a table, while its data is filled up to a multiple of 4, so that the next one begins
  // at such a place.
  for (const auto& [tag, table] : tables_) {
    std::uint32_t sum = 0;
    for (std::size_t at = 0; at < table.size(); at += 4) sum += dkFontReadNumber(table, at, 4);
    file += tag;
    for (const std::size_t value : {std::size_t{sum}, start + data.size(), table.size()})
      dkFontAddNumber(file, static_cast<std::uint32_t>(value), 4);
    data += table;
    data.resize((data.size() + 3) / 4 * 4);
  }
  // The whole has a sum of its own, which would tell which bytes there were before.
  std::uint32_t all = 0;
  file += data;
  for (std::size_t at = 0; at < file.size(); at += 4) all += dkFontReadNumber(file, at, 4);
  // Has to walk the tables in the same order and with the same filling as the data above, or the
  // sum lands in another table.
  std::size_t head = start;
  for (auto each = tables_.begin(); each->first != "head"; ++each) head += (each->second.size() + 3) / 4 * 4;
  // The sum was taken while these four bytes were zero. The subtraction may wrap round, as all
  // sums here count modulo 2^32.
  dkFontPutNumber(file, head + kSumPlace, 0xB1B0AFBA - all, 4);
  return file;
}

// What programs that make subsets note of all characters: the mean width, the blocks, the first and the last one.
void DKTrueType::emptySummaries() {
  // The old sum would otherwise go into the new sums of the table and of the whole file.
  dkFontPutNumber(tables_["head"], kSumPlace, 0, 4);
  const auto found = tables_.find("OS/2");
  if (found == tables_.end()) return;
  constexpr std::pair<std::size_t, std::size_t> kSummaries[] = {{2, 4}, {42, 58}, {64, 66}};
  // `to` is the first byte that stays.
  for (const auto& [from, to] : kSummaries)
    for (std::size_t at = from; at < to; ++at) dkFontPutNumber(found->second, at, 0, 1);
  // With the first character at 0, this is the widest range there is, and it tells nothing about
  // which characters are left.
  dkFontPutNumber(found->second, 66, 0xFFFF, 2);
}

bool DKTrueType::emptyOutlines(const std::set<unsigned>& gone) {
  const bool isLong = dkFontReadNumber(tables_["head"], 50, 2) != 0;
  const std::string &loca = tables_["loca"], &glyf = tables_["glyf"];
  const auto offsetOf = [&](std::uint32_t glyph) {
    return isLong ? dkFontReadNumber(loca, std::size_t{4} * glyph, 4)
                  : 2 * dkFontReadNumber(loca, std::size_t{2} * glyph, 2);
  };
  const std::uint32_t count = dkFontReadNumber(tables_["maxp"], 4, 2);
  // There is one offset more than there are glyphs, since a glyph ends where the next one begins.
  if (loca.size() < (std::size_t{count} + 1) * (isLong ? 4 : 2)) return false;
  std::string newLoca, newGlyf;
  for (std::uint32_t glyph = 0; glyph <= count; ++glyph) {
    const auto at = static_cast<std::uint32_t>(newGlyf.size());
    // A glyph that goes has an offset but adds no bytes, so it ends where it begins. Long offsets
    // for lengths of 20, 32 and 12 become 0, 20, 20 and 32 without the middle glyph; short ones
    // hold half of that.
    dkFontAddNumber(newLoca, isLong ? at : at / 2, isLong ? 4 : 2);
    if (glyph == count || gone.contains(glyph)) continue;
    const std::uint32_t begin = offsetOf(glyph), end = offsetOf(glyph + 1);
    if (begin > end || end > glyf.size()) return false;
    // The bytes are copied unread. Parts that a kept composite glyph is built from must therefore
    // not be in `gone`.
    newGlyf.append(glyf, begin, end - begin);
    newGlyf.resize((newGlyf.size() + 3) / 4 * 4);
  }
  // Short offsets count in steps of two bytes and reach up to 2 * 0xFFFF.
  if (!isLong && newGlyf.size() > 0x1FFFE) return false;  // it was packed closer
  // `loca` and `glyf` refer to these very strings, so they may only be replaced when all glyphs
  // are copied.
  tables_["loca"] = newLoca;
  tables_["glyf"] = newGlyf;
  return true;
}

void DKTrueType::emptyMetrics(const std::set<unsigned>& gone) {
  for (const auto& [header, metrics] : {std::pair{"hhea", "hmtx"}, std::pair{"vhea", "vmtx"}}) {
    if (!tables_.contains(header) || !tables_.contains(metrics)) continue;
    // So many glyphs have a width and a bearing, 4 bytes together; those behind them have only a
    // bearing of 2 bytes. With 3 full entries, glyph 5 has its bearing at 12 + 4 = 16, and glyph 2
    // is left as it is.
    const std::uint32_t full = dkFontReadNumber(tables_[header], 34, 2);
    for (const unsigned glyph : gone) {
      // The last width holds for all glyphs behind it.
      if (glyph + 1 < full) dkFontPutNumber(tables_[metrics], std::size_t{4} * glyph, 0, 4);
      if (glyph >= full)
        dkFontPutNumber(tables_[metrics], std::size_t{4} * full + std::size_t{2} * (glyph - full), 0, 2);
    }
  }
}

void DKTrueType::emptyNames(const std::set<unsigned>& gone) {
  constexpr std::uint32_t kStandardNames = 258;
  const auto found = tables_.find("post");
  if (found == tables_.end() || dkFontReadNumber(found->second, 0, 4) != 0x00020000) return;
  std::string& post = found->second;
  const std::uint32_t count = dkFontReadNumber(post, 32, 2);
  std::set<std::uint32_t> custom;
  for (const unsigned glyph : gone) {
    // Has to be read before the number is overwritten below. Numbers from 258 on count the strings
    // at the end of the table, so 260 is the third of them.
    const std::uint32_t name = glyph < count ? dkFontReadNumber(post, 34 + std::size_t{2} * glyph, 2) : 0;
    if (name >= kStandardNames) custom.insert(name - kStandardNames);
    if (glyph < count) dkFontPutNumber(post, 34 + std::size_t{2} * glyph, 0, 2);
  }
  std::string names;
  std::uint32_t number = 0;
  for (std::size_t at = 34 + std::size_t{2} * count; at < post.size(); ++number) {
    const std::size_t length = dkFontReadNumber(post, at, 1) + 1;
    // An empty string takes the place of a name, because the numbers of kept glyphs count the
    // strings before theirs. The length includes its own byte, so the loop moves on even at an
    // empty one.
    names += custom.contains(number) ? std::string(1, '\0') : post.substr(at, length);
    at += length;
  }
  post.resize(std::min(post.size(), 34 + std::size_t{2} * count));
  post += names;
}

void DKTrueType::emptyCharacters(const std::set<unsigned>& gone) {
  const auto found = tables_.find("cmap");
  if (found == tables_.end()) return;
  const std::string old = found->second;
  const std::uint32_t count = std::min(dkFontReadNumber(old, 2, 2), kMostMaps);
  std::string head = old.substr(0, 2), data;
  dkFontAddNumber(head, count, 2);
  std::map<std::uint32_t, std::size_t> written;  // several may share one
  for (std::uint32_t i = 0; i < count; ++i) {
    const std::size_t entry = 4 + std::size_t{8} * i;
    const std::uint32_t offset = dkFontReadNumber(old, entry + 4, 4);
    // Keyed by the old offset, so that maps which shared a table share the new one. Where two
    // entries both pointed to one table, both get 4 + 8 * 2 = 20, right behind the entries.
    const auto [place, fresh] = written.try_emplace(offset, data.size());
    if (fresh) data += withoutGlyphs(std::string_view(old).substr(std::min<std::size_t>(offset, old.size())), gone);
    head += old.substr(std::min(entry, old.size()), 4);
    dkFontAddNumber(head, static_cast<std::uint32_t>(4 + std::size_t{8} * count + place->second), 4);
  }
  found->second = head + data;
}

std::string DKTrueType::withoutGlyphs(std::string_view table, const std::set<unsigned>& gone) {
  const std::uint32_t format = dkFontReadNumber(table, 0, 2);
  // The view runs to the end of "cmap", so the table is cut to the length it states, which is
  // wider and further back from format 8 on.
  std::string text(table.substr(0, dkFontReadNumber(table, format >= 8 ? 4 : 2, format >= 8 ? 4 : 2)));
  if (format == 0) {
    for (std::size_t at = 6; at < text.size(); ++at) {
      if (gone.contains(static_cast<unsigned char>(text[at]))) text[at] = 0;
    }
  } else if (format == 6) {
    for (std::size_t at = 10; at + 1 < text.size(); at += 2) {
      if (gone.contains(dkFontReadNumber(text, at, 2))) dkFontPutNumber(text, at, 0, 2);
    }
  } else if (format == 4) {
    return writeSegments(readSegments(text), gone, dkFontReadNumber(text, 4, 2));
  } else if (format == 12) {
    return writeGroups(text, gone);
  }
  return text;
}

std::map<std::uint32_t, std::uint32_t> DKTrueType::readSegments(std::string_view text) {
  std::map<std::uint32_t, std::uint32_t> glyphs;
  const std::size_t count = dkFontReadNumber(text, 6, 2) / 2, ends = 14, starts = ends + 2 * count + 2;
  std::uint32_t left = 4 * 0x10000;  // characters; segments that overlap more only take time
  for (std::size_t i = 0; i < count; ++i) {
    const std::uint32_t end = dkFontReadNumber(text, ends + 2 * i, 2),
                        start = dkFontReadNumber(text, starts + 2 * i, 2),
                        delta = dkFontReadNumber(text, starts + 2 * (count + i), 2);
    const std::size_t place = starts + 2 * (2 * count + i);
    const std::uint32_t offset = dkFontReadNumber(text, place, 2);
    for (std::uint32_t code = start; code <= end && code != 0xFFFF && left > 0; ++code, --left) {
      // The offset counts from the place where it is stored itself. Without one, the code takes
      // the part of the glyph: code 65 with a delta of 65475 gives 65540, which is glyph 4 modulo
      // 65536.
      std::uint32_t glyph = offset ? dkFontReadNumber(text, place + offset + 2 * std::size_t{code - start}, 2) : code;
      // A 0 from the list means that there is no glyph, and the delta must not turn it into one.
      if (glyph || !offset) glyph = (glyph + delta) & 0xFFFF;
      // Where segments overlap, the first that has a glyph for the code keeps it.
      if (glyph) glyphs.emplace(code, glyph);
    }
  }
  return glyphs;
}

// Runs of characters whose glyphs follow each other too.
std::string DKTrueType::writeSegments(const std::map<std::uint32_t, std::uint32_t>& glyphs,
                                      const std::set<unsigned>& gone, std::uint32_t language) {
  struct Run {
    std::uint32_t first, last, glyph;
  };
  std::vector<Run> runs;
  for (const auto& [code, glyph] : glyphs) {
    if (gone.contains(glyph)) continue;
    // Codes 65, 66 and 67 with glyphs 4, 5 and 7 make two runs, 65 to 66 and 67 alone. A glyph
    // that was skipped leaves a gap in the codes and so ends a run too.
    const bool goesOn =
        !runs.empty() && runs.back().last + 1 == code && runs.back().glyph + code - runs.back().first == glyph;
    if (goesOn)
      runs.back().last = code;
    else
      runs.push_back({code, code, glyph});
  }
  // The format wants a last segment that ends at 0xFFFF. readSegments leaves this code out, so it
  // can't appear twice.
  runs.push_back({0xFFFF, 0xFFFF, 0});
  const auto count = static_cast<std::uint32_t>(runs.size());
  std::uint32_t power = 1, log = 0;
  for (; power * 2 <= count; power *= 2) ++log;
  std::string text;
  for (const std::uint32_t value :
       {std::uint32_t{4}, 16 + 8 * count, language, 2 * count, 2 * power, log, 2 * (count - power)})
    dkFontAddNumber(text, value, 2);
  for (const Run& run : runs) dkFontAddNumber(text, run.last, 2);
  dkFontAddNumber(text, 0, 2);
  for (const Run& run : runs) dkFontAddNumber(text, run.first, 2);
  // Deltas count modulo 65536: 4 - 65 stands for 65475. The closing segment gets 1, which takes
  // 0xFFFF to glyph 0.
  for (const Run& run : runs) dkFontAddNumber(text, run.first == 0xFFFF ? 1 : run.glyph - run.first, 2);
  // Offsets of zero: each glyph comes from its delta alone, and no list of glyphs has to follow.
  text.resize(text.size() + std::size_t{2} * count);
  return text;
}

std::string DKTrueType::writeGroups(std::string_view text, const std::set<unsigned>& gone) {
  constexpr std::uint32_t kMost = 0x110000;
  std::string groups;
  std::uint32_t number = 0;
  const std::uint32_t count = dkFontReadNumber(text, 12, 4);
  for (std::uint32_t i = 0; i < count && 16 + std::size_t{12} * i < text.size(); ++i) {
    const std::size_t at = 16 + std::size_t{12} * i;
    std::uint32_t first = dkFontReadNumber(text, at, 4), glyph = dkFontReadNumber(text, at + 8, 4);
    // The limit also keeps `last + 1` below from wrapping round to 0.
    const std::uint32_t last = std::min(dkFontReadNumber(text, at + 4, 4), kMost);
    const auto add = [&](std::uint32_t end) {  // up to before this character
      if (end > first) {
        for (const std::uint32_t value : {first, end - 1, glyph}) dkFontAddNumber(groups, value, 4);
        ++number;
      }
    };
    // Cuts the group at each glyph that goes. For 65 to 70 from glyph 10 on, without glyph 12,
    // this writes 65 to 66 from glyph 10, and the call behind the loop writes 68 to 70 from glyph
    // 13.
    for (auto each = gone.lower_bound(glyph); each != gone.end() && *each - glyph <= last - first;
         each = gone.lower_bound(glyph)) {
      const std::uint32_t code = first + (*each - glyph);
      add(code);
      glyph = *each + 1;
      first = code + 1;
      // Behind the last character `last - first` would wrap round to a huge number, and glyphs
      // outside of this group would count as part of it.
      if (first > last) break;
    }
    add(last + 1);
  }
  std::string table(text.substr(0, 4));
  dkFontAddNumber(table, static_cast<std::uint32_t>(16 + groups.size()), 4);
  table += text.substr(8, 4);
  dkFontAddNumber(table, number, 4);
  return table + groups;
}
