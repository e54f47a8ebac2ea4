// JBIG2 data are a chain of segments: dictionaries of letters and patterns, tables of codes, and regions, which are put
// onto the page one after the other. A segment names those that it builds on.
#include <algorithm>
#include <cstring>
#include <map>

#include "dkd/file/dkfilters.h"
#include "dkd/file/dkjbig2symbols.h"
#include "global/vnkerror.h"

namespace {

constexpr std::int64_t kLargestPage = std::int64_t{1} << 28;  // pixels
constexpr std::int64_t kMostWork = 3 * kLargestPage;
constexpr std::int64_t kMostOfByte = 1 << 18;                     // pixels: as many as all are white
constexpr std::size_t kLeastBytes = 256;                          // blank pages can repeat their rows with hardly any
constexpr std::int64_t kLargestPatterns = std::int64_t{1} << 24;  // pixels; usual ones have a thousand
constexpr std::int64_t kEachPattern = 64;                         // counts as so many more
constexpr std::uint32_t kUnknown = 0xFFFFFFFF;
constexpr std::uint32_t kMostReferences = 1 << 16;

// Numbers of a segment. Behind the end they are 0, and `failed` tells.
class Reader {
 public:
  explicit Reader(std::string_view bytes) : rest(bytes) {}
  std::uint32_t Number(std::size_t size) {
    if (size > rest.size()) {
      failed = true;
      rest = {};
      return 0;
    }
    std::uint32_t value = 0;
    for (const char byte : rest.substr(0, size)) value = value << 8 | static_cast<std::uint8_t>(byte);
    rest.remove_prefix(size);
    return value;
  }
  JBPlace Place() {
    const auto x = static_cast<std::int8_t>(Number(1));
    return {x, static_cast<std::int8_t>(Number(1))};
  }
  std::string_view rest;
  bool failed = false;
};

struct Segment {
  std::uint32_t number = 0;
  int type = 0;
  std::vector<std::uint32_t> references;
  std::string_view data;
};

// What a segment leaves for others.
struct Result {
  JBSymbols symbols;  // or patterns
  bool patterns = false;
  JBTable table;
  JBBitmap region;
  JBLearnt learnt;
};

struct RegionInfo {
  int width, height;
  std::int64_t x, y;
  JBCombine combine;
  bool known;  // how it is combined
};

class Decoder {
 public:
  explicit Decoder(std::size_t bytes)
      : budget_(std::min(kMostWork, kMostOfByte * static_cast<std::int64_t>(std::min<std::size_t>(bytes, kMostWork) +
                                                                            kLeastBytes))) {}

  // Returns whether all segments were sound, of one page, and of kinds that all programs know.
  bool Read(std::string_view data) {
    bool whole = true;
    while (!data.empty()) {
      Segment segment;
      if (!readHead(data, segment)) return false;
      if (segment.type == EndOfFile) break;
      if (!run(segment)) whole = false;
    }
    return whole;
  }
  JBBitmap& page() { return page_; }

 private:
  enum Type {
    Symbols = 0,
    Text = 4,
    Patterns = 16,
    Halftone = 20,
    Generic = 36,
    Refinement = 40,
    PageInfo = 48,
    EndOfPage = 49,
    EndOfStripe = 50,
    EndOfFile = 51,
    Tables = 53,
    Extension = 62
  };

  static bool readHead(std::string_view& data, Segment& segment) {
    Reader reader(data);
    segment.number = reader.Number(4);
    const std::uint32_t flags = reader.Number(1);
    segment.type = flags & 63;
    std::uint32_t count = reader.Number(1) >> 5;
    if (count == 7) {
      reader.rest = std::string_view(data).substr(5);
      count = reader.Number(4) & 0x1FFFFFFF;
      if (count > kMostReferences) return false;
      for (std::uint32_t i = 0; i < (count + 8) / 8; ++i) reader.Number(1);
    }
    const std::size_t size = segment.number <= 256 ? 1 : segment.number <= 65536 ? 2 : 4;
    for (std::uint32_t i = 0; i < count && !reader.failed; ++i) segment.references.push_back(reader.Number(size));
    reader.Number(flags & 64 ? 4 : 1);  // the page
    std::size_t length = reader.Number(4);
    if (reader.failed) return false;
    if (length == kUnknown) length = findEnd(reader.rest);
    segment.data = reader.rest.substr(0, length);
    data = reader.rest.substr(segment.data.size());
    return true;
  }

  // A generic region of unknown length ends with a mark, behind which stands the number of its rows.
  static std::size_t findEnd(std::string_view data) {
    constexpr std::size_t kFlags = 17, kRows = 4;
    if (data.size() <= kFlags) return data.size();
    const bool fax = data[kFlags] & 1;
    const std::size_t mark = data.find(fax ? std::string_view("\0\0", 2) : std::string_view("\xFF\xAC", 2), kFlags + 1);
    return mark == data.npos ? data.size() : mark + 2 + kRows;
  }

  bool run(const Segment& segment) {
    Reader reader(segment.data);
    switch (segment.type) {
      case Symbols:
        return readSymbols(segment, reader);
      case Patterns:
        return readPatterns(segment, reader);
      case Tables:
        return readTable(segment, reader);
      case PageInfo:
        return beginPage(reader);
      case EndOfStripe:
        if (grows_) growTo(std::int64_t{reader.Number(4)} + 1);
        return !reader.failed;
      default:
        break;
    }
    // Regions: the last two bits say whether they go onto the page.
    const int kind = segment.type & ~3;
    if (kind != Text && kind != Halftone && kind != Generic && kind != Refinement)
      return segment.type == EndOfPage || (segment.type == Extension && !(reader.Number(1) & 128));
    RegionInfo info = readRegionInfo(reader);
    if (reader.failed || !fitsPage(info) || !budget_.Take(info.width, info.height)) return false;
    JBBitmap bitmap;
    const bool whole = kind == Text       ? readText(segment, reader, info, bitmap)
                       : kind == Halftone ? readHalftone(segment, reader, info, bitmap)
                       : kind == Generic  ? readGeneric(segment, reader, info, bitmap)
                                          : readRefinement(segment, reader, info, bitmap);
    if (!(segment.type & 3)) {
      results_[segment.number].region = std::move(bitmap);
      return false;  // few programs know these
    }
    if (grows_) growTo(info.y + bitmap.height);
    JBPut(page_, bitmap, info.x, info.y, info.combine);
    return whole && info.known && info.x >= 0 && info.y >= 0;
  }

  // ---- The page

  bool beginPage(Reader& reader) {
    const std::uint32_t width = reader.Number(4), height = reader.Number(4);
    if (page_.width > 0) return false;  // some programs show the first page, and some the last
    reader.Number(4);
    reader.Number(4);
    black_ = reader.Number(1) & 4;
    grows_ = height == kUnknown;
    const std::uint32_t rows = grows_ ? 0 : height;
    if (reader.failed || width == 0 || width > kLargestPage || std::int64_t{width} * rows > kLargestPage) return false;
    page_ = JBBitmap(static_cast<int>(width), static_cast<int>(rows), black_);
    return !grows_;
  }

  // Nobody would see most of one that is much larger, or of any without a page.
  bool fitsPage(const RegionInfo& info) const {
    return info.width <= 2 * std::int64_t{page_.width} && (grows_ || info.height <= 2 * std::int64_t{page_.height});
  }

  void growTo(std::int64_t height) {
    if (height > page_.height && height * page_.width <= kLargestPage) page_.Grow(static_cast<int>(height), black_);
  }

  static RegionInfo readRegionInfo(Reader& reader) {
    RegionInfo info;
    info.width = static_cast<int>(std::min(reader.Number(4), kUnknown / 4));
    info.height = static_cast<int>(std::min(reader.Number(4), kUnknown / 4));
    info.x = static_cast<std::int32_t>(reader.Number(4));
    info.y = static_cast<std::int32_t>(reader.Number(4));
    const std::uint32_t combine = reader.Number(1) & 7, last = 4;
    info.known = combine <= last;
    info.combine = static_cast<JBCombine>(std::min(combine, last));
    return info;
  }

  // ---- Pixels

  static std::vector<JBPlace> readPlaces(Reader& reader, int pattern, bool twelve = false) {
    std::vector<JBPlace> places(pattern != 0 ? 1 : twelve ? 12 : 4);
    for (JBPlace& each : places) each = reader.Place();
    return places;
  }

  bool readGeneric(const Segment&, Reader& reader, const RegionInfo& info, JBBitmap& bitmap) {
    const std::uint32_t flags = reader.Number(1);
    if (flags & 1) return JBDecodeFax(reader.rest, info.width, info.height, bitmap) > 0;
    JBGenericRegion region{info.width, info.height, static_cast<int>(flags >> 1 & 3), (flags & 8) != 0};
    region.moved = readPlaces(reader, region.pattern, flags & 16);
    JBArithmetic arithmetic(reader.rest);
    JBContexts contexts;
    return JBDecodeGeneric(arithmetic, contexts, region, bitmap);
  }

  // Changes what an earlier region left, or what stands on the page already.
  bool readRefinement(const Segment& segment, Reader& reader, RegionInfo& info, JBBitmap& bitmap) {
    const std::uint32_t flags = reader.Number(1);
    JBRefinement region;
    region.width = info.width;
    region.height = info.height;
    region.pattern = flags & 1;
    region.repeats = flags & 2;
    if (region.pattern == 0) {
      for (JBPlace& each : region.moved) each = reader.Place();
    }
    region.old = &page_;
    region.dx = static_cast<int>(-info.x);
    region.dy = static_cast<int>(-info.y);
    for (const std::uint32_t number : segment.references) {
      const auto found = results_.find(number);
      if (found == results_.end() || found->second.region.width == 0) continue;
      region.old = &found->second.region;
      region.dx = region.dy = 0;
    }
    JBArithmetic arithmetic(reader.rest);
    JBContexts contexts;
    return JBDecodeRefinement(arithmetic, contexts, region, bitmap);
  }

  // ---- Letters

  // Those of all dictionaries that a segment names, in their order.
  JBSymbols gatherSymbols(const Segment& segment) const {
    JBSymbols symbols;
    for (const std::uint32_t number : segment.references) {
      const auto found = results_.find(number);
      if (found == results_.end() || found->second.patterns) continue;
      symbols.insert(symbols.end(), found->second.symbols.begin(), found->second.symbols.end());
    }
    return symbols;
  }

  // Tables that segments bring themselves are used in the order in which they are named.
  class TableChoice {
   public:
    TableChoice(const Decoder& decoder, const Segment& segment) {
      for (const std::uint32_t number : segment.references) {
        const auto found = decoder.results_.find(number);
        if (found != decoder.results_.end() && !found->second.table.empty()) own_.push_back(&found->second.table);
      }
    }
    // `choice` counts the standard ones from `first`; `last` means one of the file's own.
    const JBTable* Take(std::uint32_t choice, int first, std::uint32_t last) {
      constexpr int kStandard = 15;  // tables; some choices are kept for later ones
      const int number = first + static_cast<int>(choice);
      if (choice != last && number <= kStandard) return &JBTable::Standard(number);
      if (choice == last && next_ < own_.size()) return own_[next_++];
      failed = true;
      return &JBTable::Standard(1);
    }
    bool failed = false;

   private:
    std::vector<const JBTable*> own_;
    std::size_t next_ = 0;
  };

  bool readSymbols(const Segment& segment, Reader& reader) {
    const std::uint32_t flags = reader.Number(2);
    JBSymbolDictionary dictionary;
    dictionary.prefixCodes = flags & 1;
    dictionary.refines = flags & 2;
    TableChoice tables(*this, segment);
    if (dictionary.prefixCodes) {
      dictionary.height = tables.Take(flags >> 2 & 3, 4, 3);
      dictionary.width = tables.Take(flags >> 4 & 3, 2, 3);
      dictionary.size = tables.Take(flags >> 6 & 1, 1, 1);
      dictionary.instances = tables.Take(flags >> 7 & 1, 1, 1);
    }
    dictionary.pattern = flags >> 10 & 3;
    dictionary.refinementPattern = flags >> 12 & 1;
    if (!dictionary.prefixCodes) dictionary.moved = readPlaces(reader, dictionary.pattern);
    if (dictionary.refines && dictionary.refinementPattern == 0) {
      for (JBPlace& each : dictionary.refinementMoved) each = reader.Place();
    }
    dictionary.exported = reader.Number(4);
    dictionary.fresh = reader.Number(4);
    // A symbol takes at least a bit.
    if (reader.failed || tables.failed || dictionary.fresh > reader.rest.size() * 8 + 64) return false;

    Result& result = results_[segment.number];
    if (flags & 256) {  // goes on with what another dictionary has learnt
      for (const std::uint32_t number : segment.references) {
        const auto found = results_.find(number);
        if (found == results_.end() || found->second.patterns || &found->second == &result) continue;
        result.learnt.pixels = found->second.learnt.pixels;
        result.learnt.refinement = found->second.learnt.refinement;
      }
    }
    return JBDecodeSymbols(reader.rest, result.learnt, dictionary, gatherSymbols(segment), budget_, result.symbols);
  }

  bool readText(const Segment& segment, Reader& reader, const RegionInfo& info, JBBitmap& bitmap) {
    const std::uint32_t flags = reader.Number(2);
    JBTextRegion region;
    region.width = info.width;
    region.height = info.height;
    region.refines = flags & 2;
    region.stripBits = flags >> 2 & 3;
    region.corner = static_cast<JBTextRegion::Corner>(flags >> 4 & 3);
    region.transposed = flags & 64;
    region.combine = static_cast<JBCombine>(flags >> 7 & 3);
    region.black = flags & 512;
    region.offset = static_cast<int>(flags >> 10 & 31);
    if (region.offset > 15) region.offset -= 32;
    region.refinementPattern = flags >> 15 & 1;
    const bool prefixCodes = flags & 1;
    TableChoice tables(*this, segment);
    if (prefixCodes) {
      const std::uint32_t choices = reader.Number(2);
      region.first = tables.Take(choices & 3, 6, 3);
      region.next = tables.Take(choices >> 2 & 3, 8, 3);
      region.stripDelta = tables.Take(choices >> 4 & 3, 11, 3);
      region.refinedWidth = tables.Take(choices >> 6 & 3, 14, 3);
      region.refinedHeight = tables.Take(choices >> 8 & 3, 14, 3);
      region.refinedX = tables.Take(choices >> 10 & 3, 14, 3);
      region.refinedY = tables.Take(choices >> 12 & 3, 14, 3);
      region.refinedSize = tables.Take(choices >> 14 & 1, 1, 1);
    }
    if (region.refines && region.refinementPattern == 0) {
      for (JBPlace& each : region.moved) each = reader.Place();
    }
    region.instances = reader.Number(4);
    const JBSymbols symbols = gatherSymbols(segment);
    region.codeLength = JBCodeLength(symbols.size());
    bitmap = JBBitmap(info.width, info.height, region.black);
    if (reader.failed || tables.failed) return false;

    JBLearnt learnt;
    if (!prefixCodes) {
      JBArithmetic arithmetic(reader.rest);
      return JBDecodeText({&arithmetic, nullptr}, learnt, region, symbols, budget_, bitmap);
    }
    JBBits bits(reader.rest);
    const JBTable identifiers = readIdentifiers(bits, symbols.size());
    region.identifiers = &identifiers;
    return JBDecodeText({nullptr, &bits}, learnt, region, symbols, budget_, bitmap);
  }

  // The lengths of the codes for symbols are packed themselves: 32 repeats the one before, 33 and 34 say "no code".
  static JBTable readIdentifiers(JBBits& bits, std::size_t count) {
    std::vector<JBTable::Line> runs(35);
    for (std::size_t i = 0; i < runs.size(); ++i)
      runs[i] = {static_cast<std::uint8_t>(bits.Read(4)), 0, static_cast<std::int32_t>(i)};
    const JBTable table(std::move(runs));
    std::vector<JBTable::Line> lines;
    while (lines.size() < count && !bits.exhausted()) {
      const int code = table.Read(bits).value_or(0);
      std::uint8_t length = static_cast<std::uint8_t>(code);
      std::uint32_t times = 1;
      if (code >= 32) {
        length = code == 32 && !lines.empty() ? lines.back().prefix : 0;
        times = code == 32 ? bits.Read(2) + 3 : code == 33 ? bits.Read(3) + 3 : bits.Read(7) + 11;
      }
      for (; times > 0 && lines.size() < count; --times)
        lines.push_back({length, 0, static_cast<std::int32_t>(lines.size())});
    }
    bits.Align();
    return JBTable(std::move(lines));
  }

  bool readTable(const Segment& segment, Reader& reader) {
    const std::uint32_t flags = reader.Number(1);
    const int prefixBits = static_cast<int>(flags >> 1 & 7) + 1, rangeBits = static_cast<int>(flags >> 4 & 7) + 1;
    const auto low = static_cast<std::int32_t>(reader.Number(4)), high = static_cast<std::int32_t>(reader.Number(4));
    if (reader.failed) return false;
    JBBits bits(reader.rest);
    std::vector<JBTable::Line> lines;
    const auto prefix = [&] { return static_cast<std::uint8_t>(bits.Read(prefixBits)); };
    for (std::int64_t at = low; at < high;) {
      if (bits.exhausted()) return false;
      const std::uint8_t length = prefix();
      const std::uint32_t range = std::min<std::uint32_t>(bits.Read(rangeBits), 32);
      lines.push_back({length, static_cast<std::uint8_t>(range), static_cast<std::int32_t>(at)});
      at += std::int64_t{1} << range;
    }
    lines.push_back({prefix(), 32, low - (low > INT32_MIN ? 1 : 0), JBTable::Line::Down});
    lines.push_back({prefix(), 32, high});
    if (flags & 1) lines.push_back({prefix(), 0, 0, JBTable::Line::OutOfBand});
    results_[segment.number].table = JBTable(std::move(lines));
    return true;
  }

  // ---- Grey made of patterns

  bool readPatterns(const Segment& segment, Reader& reader) {
    const std::uint32_t flags = reader.Number(1);
    const int width = static_cast<int>(reader.Number(1)), height = static_cast<int>(reader.Number(1));
    const std::int64_t count = std::int64_t{reader.Number(4)} + 1;
    if (reader.failed || width == 0 || height == 0 || count * (width * height + kEachPattern) > kLargestPatterns)
      return false;
    if (!budget_.Take(count * width, height)) return false;
    JBBitmap together;
    const int columns = static_cast<int>(count) * width;
    bool whole;
    if (flags & 1) {
      whole = JBDecodeFax(reader.rest, columns, height, together) > 0;
    } else {
      JBGenericRegion region{columns, height, static_cast<int>(flags >> 1 & 3)};
      region.moved = JBUsualPlaces(region.pattern);
      region.moved[0] = {static_cast<std::int8_t>(-width), 0};
      JBArithmetic arithmetic(reader.rest);
      JBContexts contexts;
      whole = JBDecodeGeneric(arithmetic, contexts, region, together);
    }
    Result& result = results_[segment.number];
    result.patterns = true;
    for (int x = 0; x < columns; x += width)
      result.symbols.push_back(std::make_shared<JBBitmap>(together.Cut(x, width)));
    return whole;
  }

  bool readHalftone(const Segment& segment, Reader& reader, const RegionInfo& info, JBBitmap& bitmap) {
    const std::uint32_t flags = reader.Number(1);
    const std::uint32_t columns = reader.Number(4), rows = reader.Number(4);
    const auto left = static_cast<std::int32_t>(reader.Number(4)), top = static_cast<std::int32_t>(reader.Number(4));
    const std::int64_t stepX = reader.Number(2), stepY = reader.Number(2);
    bitmap = JBBitmap(info.width, info.height, flags & 128);
    const JBSymbols* patterns = nullptr;
    for (const std::uint32_t number : segment.references) {
      const auto found = results_.find(number);
      if (found != results_.end() && found->second.patterns) patterns = &found->second.symbols;
    }
    if (reader.failed || !patterns || patterns->empty() || !budget_.Take(columns, rows)) return false;
    if (std::int64_t{columns} * rows > kLargestPage / 4) return false;  // each takes as much as four pixels
    const int width = patterns->front()->width, height = patterns->front()->height;
    const auto placeOf = [&](std::int64_t column, std::int64_t row) {
      return std::pair((left + row * stepY + column * stepX) >> 8, (top + row * stepX - column * stepY) >> 8);
    };

    JBBitmap skip;
    if (flags & 8) {
      skip = JBBitmap(static_cast<int>(columns), static_cast<int>(rows));
      for (int row = 0; row < skip.height; ++row) {
        for (int column = 0; column < skip.width; ++column) {
          const auto [x, y] = placeOf(column, row);
          skip.Row(row)[column] = x + width <= 0 || x >= info.width || y + height <= 0 || y >= info.height;
        }
      }
    }
    std::vector<std::uint32_t> greys;
    const bool whole = readGreys(reader.rest, flags, static_cast<int>(columns), static_cast<int>(rows),
                                 JBCodeLength(patterns->size()), skip.width ? &skip : nullptr, greys);
    const auto combine = static_cast<JBCombine>(std::min<std::uint32_t>(flags >> 4 & 7, 4));
    for (std::size_t i = 0; i < greys.size(); ++i) {
      if (!budget_.Take(width, height)) return false;
      const auto [x, y] = placeOf(static_cast<std::int64_t>(i % columns), static_cast<std::int64_t>(i / columns));
      JBPut(bitmap, *(*patterns)[std::min<std::size_t>(greys[i], patterns->size() - 1)], x, y, combine);
    }
    return whole;
  }

  // One picture for each bit, the highest first, in Gray code.
  bool readGreys(std::string_view data, std::uint32_t flags, int columns, int rows, int bits, const JBBitmap* skip,
                 std::vector<std::uint32_t>& greys) {
    JBGenericRegion region{columns, rows, static_cast<int>(flags >> 1 & 3)};
    region.moved = JBUsualPlaces(region.pattern);
    region.skip = skip;
    JBArithmetic arithmetic(data);
    JBContexts contexts;
    greys.assign(static_cast<std::size_t>(columns) * static_cast<std::size_t>(rows), 0);
    for (; bits > 0; --bits) {
      JBBitmap plane;
      if (!budget_.Take(columns, rows)) return false;
      if (flags & 1) {
        const std::size_t used = JBDecodeFax(data, columns, rows, plane);
        if (used == 0) return false;
        data.remove_prefix(used);
      } else if (!JBDecodeGeneric(arithmetic, contexts, region, plane)) {
        return false;
      }
      for (std::size_t i = 0; i < greys.size(); ++i) {
        const std::uint32_t bit = plane.Row(0)[i];
        greys[i] = greys[i] << 1 | (bit ^ (greys[i] & 1));
      }
    }
    return true;
  }

  std::map<std::uint32_t, Result> results_;
  JBBitmap page_;
  bool black_ = false, grows_ = false;
  JBBudget budget_;
};

// Eight pixels as a byte, the first one highest, 1 for white: the factor brings the lowest bit of each to its place.
char packEight(const std::uint8_t* pixels) {
  std::uint64_t eight;
  std::memcpy(&eight, pixels, sizeof eight);
  return static_cast<char>(~(eight * 0x8040201008040201 >> 56));
}

}  // namespace

int dkJBIG2Decode(std::string_view in, std::string_view globals, std::string& out, int& width, int& height, bool* whole,
                  VNKProgress* progress) {
  const JBStopScope scope(progress);
  Decoder decoder(globals.size() + in.size());
  const bool sound = decoder.Read(globals) && decoder.page().width == 0 && decoder.Read(in);
  if (whole) *whole = sound;
  if (progress && progress->cancelled()) return VNK_CANCEL;
  const JBBitmap& page = decoder.page();
  if (page.width == 0 || page.height == 0) return vnkErrorSet(VNK_INVALID_IMAGE, "JBIG2 data are damaged");
  width = page.width;
  height = page.height;
  const std::size_t stride = (static_cast<std::size_t>(width) + 7) / 8;
  out.assign(stride * static_cast<std::size_t>(height), '\xFF');
  for (int y = 0; y < height; ++y) {
    const std::uint8_t* row = page.Row(y);
    char* packed = out.data() + static_cast<std::size_t>(y) * stride;
    int x = 0;
    for (; x + 8 <= width; x += 8) packed[x / 8] = packEight(row + x);
    for (; x < width; ++x) {
      if (row[x]) packed[x / 8] = static_cast<char>(packed[x / 8] & ~(0x80 >> x % 8));
    }
  }
  return 0;
}
