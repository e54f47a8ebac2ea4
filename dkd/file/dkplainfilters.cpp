#include "dkd/file/dkplainfilters.h"

#include <algorithm>

#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"

static bool isBlank(char c) {
  return std::string_view("\0\t\n\f\r ", 6).find(c) != std::string_view::npos;
}

// Some programs take other numbers for the usual ones, and some give up.
static bool hasPlainParameters(const DKFilterStep& step) {
  const auto isWithin = [&step](DKName key, std::int64_t least, std::int64_t most) {
    const DKObj value = dkDictGet(step.parameters, key);
    return value.isNull() || (value.type == DKType::Int && value.integer >= least && value.integer <= most);
  };
  const std::int64_t predictor = dkDictGetInt(step.parameters, DKN.Predictor, 1);
  return isWithin(DKN.Predictor, 1, 15) && (predictor < 3 || predictor > 9) && isWithin(DKN.Columns, 1, 1 << 28) &&
         isWithin(DKN.Colors, 1, 32) && isWithin(DKN.BitsPerComponent, 1, 16) && isWithin(DKN.EarlyChange, 0, 1);
}

bool dkFiltersArePlain(const DKDict* dict) {
  constexpr std::uint32_t kMost = 8;  // for some programs
  const DKObj filter = dkDictGet(dict, DKN.Filter), parameters = dkDictGet(dict, DKN.DecodeParms);
  const auto isKnown = [](const DKObj& value) {
    const std::initializer_list<DKName> known{DKN.FlateDecode,    DKN.DCTDecode,   DKN.JPXDecode,
                                              DKN.CCITTFaxDecode, DKN.JBIG2Decode, DKN.ASCII85Decode,
                                              DKN.ASCIIHexDecode, DKN.LZWDecode,   DKN.RunLengthDecode};
    return std::ranges::find(known, value.asName()) != known.end();
  };
  const auto areParameters = [](const DKObj& value) { return value.isNull() || value.type == DKType::Dict; };
  if (dkDictFind(dict, DKN.DP)) return false;  // a short name that only pictures within a text have
  const DKArray* filters = filter.asArray();
  if (!filters) return filter.isNull() ? !dkDictFind(dict, DKN.Filter) : isKnown(filter) && areParameters(parameters);
  const DKArray* each = parameters.asArray();
  if (filters->count > kMost || (each ? each->count != filters->count : !parameters.isNull())) return false;
  for (std::uint32_t i = 0; i < filters->count; ++i)
    if (!isKnown(dkArrayGet(filters, i)) || !areParameters(each ? dkArrayGet(each, i) : parameters)) return false;
  return true;
}

bool dkIsPlainFor(const DKFilterStep& step, std::string_view data) {
  if (!hasPlainParameters(step)) return false;
  if (data.empty()) return true;
  if (step.name == DKN.FlateDecode) {
    constexpr unsigned kDeflate = 8, kCheck = 31, kOther = 0x20;  // a dictionary that nobody has
    if (data.size() < 2) return false;
    const unsigned method = static_cast<unsigned char>(data[0]), flags = static_cast<unsigned char>(data[1]);
    return method % 16 == kDeflate && (256 * method + flags) % kCheck == 0 && !(flags & kOther);
  }
  if (step.name == DKN.ASCIIHexDecode) {
    const std::string_view digits = data.substr(0, data.find('>'));
    const std::string_view known = "0123456789ABCDEFabcdef";
    return std::ranges::all_of(digits, [known](char c) { return isBlank(c) || known.find(c) != known.npos; });
  }
  if (step.name == DKN.ASCII85Decode) {
    int inGroup = 0;
    const std::size_t end = data.find('~');
    if (end != data.npos && !data.substr(end + 1).starts_with('>')) return false;
    for (const char c : data.substr(0, end)) {
      if (isBlank(c)) continue;
      if (c == 'z' ? inGroup != 0 : c < '!' || c > 'u') return false;
      if (c != 'z') inGroup = (inGroup + 1) % 5;
    }
  }
  return true;
}
