#include "dkd/file/dkstream.h"

#include <algorithm>

#include "dkd/document/dkdoc.h"
#include "dkd/file/dkfilters.h"
#include "dkd/file/dkplainfilters.h"
#include "dkd/object/dknames.h"
#include "dkd/security/dksecurity.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkprogress.h"
#include "global/vnkscramble.h"

namespace {

// No sound data grow more than this in one filter; a chain of filters may not multiply it.
constexpr std::size_t kGrowth = 1100, kSmallOutput = std::size_t{64} << 20;

constexpr std::uint64_t kPiece = 1 << 20;  // bytes that are read from the file without asking whether to go on

const DKName kScrambled = dkNameCreate("VelnoDecrypt");  // a filter of our own, which only older files have

DKName fullName(DKName name) {
  static const std::pair<std::string_view, DKName> kShort[] = {
      {"Fl", DKN.FlateDecode},     {"LZW", DKN.LZWDecode},      {"AHx", DKN.ASCIIHexDecode}, {"A85", DKN.ASCII85Decode},
      {"RL", DKN.RunLengthDecode}, {"CCF", DKN.CCITTFaxDecode}, {"DCT", DKN.DCTDecode}};
  for (const auto& [shortName, full] : kShort) {
    if (name && name->view() == shortName) return full;
  }
  return name;
}

}  // namespace

bool dkIsImageFilter(DKName name) {
  return name == DKN.DCTDecode || name == DKN.JPXDecode || name == DKN.JBIG2Decode || name == DKN.CCITTFaxDecode;
}

std::vector<DKFilterStep> dkStreamFilters(const DKDict* dict) {
  DKObj filter = dkDictGet(dict, DKN.Filter), parameters = dkDictGet(dict, DKN.DecodeParms);
  if (filter.isNull()) filter = dkDictGet(dict, DKN.F);  // inline images
  if (parameters.isNull()) parameters = dkDictGet(dict, DKN.DP);
  std::vector<DKFilterStep> steps;
  if (const DKArray* filters = filter.asArray()) {
    for (std::size_t i = 0; i < filters->count && i < 32; ++i) {
      const DKObj own = parameters.asArray() ? dkArrayGet(parameters.asArray(), i) : i == 0 ? parameters : DKObj();
      if (const DKName name = dkArrayGet(filters, i).asName()) steps.push_back({fullName(name), own.asDict()});
    }
  } else if (filter.asName()) {
    if (parameters.asArray()) parameters = dkArrayGet(parameters.asArray(), 0);
    steps.push_back({fullName(filter.asName()), parameters.asDict()});
  }
  return steps;
}

int dkStreamGetRaw(const DKStream* stream, std::string& bytes, VNKProgress* progress, bool* forgave) {
  if (!stream) return vnkErrorSet(VNK_NO_SUCH_OBJECT, "Not a stream");
  const DKSecurity* security = stream->cryptRef ? stream->doc->security.get() : nullptr;
  if (security && !dkSecurityHasKey(*security, stream->dict))
    return vnkErrorSet(VNK_PERMISSION, "The password of the attached files is needed");
  bytes.clear();
  bytes.reserve(stream->length);
  for (std::uint64_t at = 0; at < stream->length; at += kPiece) {
    const std::uint64_t size = std::min(stream->length - at, kPiece);
    const char* data = stream->bytes
                           ? stream->bytes + at
                           : reinterpret_cast<const char*>(stream->doc->source->Data(stream->offset + at, size));
    if (!data) return vnkErrorSet(VNK_READ_FAILED, "Cannot read a stream");
    bytes.append(data, size);
    if (progress && progress->PollStep()) return VNK_CANCEL;
  }
  if (security) dkSecurityDecryptStream(*security, stream->cryptRef, stream->dict, bytes, forgave);
  return 0;
}

// About how many bytes an image's samples take, predictor bytes included; 0 for other streams.
static std::size_t sizeOfSamples(const DKDict* dict, const DKDict* parameters) {
  const std::int64_t width = dkDictGetInt(dict, DKN.Width), height = dkDictGetInt(dict, DKN.Height);
  if (width <= 0 || height <= 0 || width > 1 << 20 || height > 1 << 20) return 0;
  const std::int64_t bits = std::clamp<std::int64_t>(dkDictGetInt(dict, DKN.BitsPerComponent, 1), 1, 16);
  const DKObj space = dkDictGet(dict, DKN.ColorSpace);
  const DKStream* profile = dkArrayGet(space.asArray(), 1).asStream();
  const std::int64_t usual = space.isNull() || space.isName(DKN.DeviceGray) || bits < 8 ? 1
                             : space.isName(DKN.DeviceCMYK)                             ? 4
                             : profile ? dkDictGetInt(profile->dict, DKN.N, 3)
                                       : 3;
  const std::int64_t colours = std::clamp<std::int64_t>(dkDictGetInt(parameters, DKN.Colors, usual), 1, 4);
  return static_cast<std::size_t>(((width * colours * bits + 7) / 8 + 1) * height);
}

int dkStreamDecode(const DKStream* stream, DKStreamData& data, VNKProgress* progress) {
  if (const int error = dkStreamGetRaw(stream, data.bytes, progress, &data.forgave)) return error;
  const std::size_t limit = std::min(data.most, kSmallOutput + data.bytes.size() * kGrowth);
  std::string out;
  data.forgave |= !dkFiltersArePlain(stream->dict);
  for (const DKFilterStep& step : dkStreamFilters(stream->dict)) {
    // The first is undone with the encryption. The second is none, but some write it.
    if (step.name == DKN.Crypt || step.name == DKN.Identity) continue;
    if (data.imageFilter)
      return vnkErrorSet(VNK_UNEXPECTED_FORMAT, "Filter '%s' after an image filter", step.name->text);
    if (dkIsImageFilter(step.name)) {
      data.imageFilter = step.name;
      data.imageParameters = step.parameters;
      continue;
    }
    if (step.name == kScrambled) {
      vnkScrambleBytes(data.bytes);
      continue;
    }
    bool whole = true;
    data.forgave |= !dkIsPlainFor(step, data.bytes);
    if (step.name == DKN.FlateDecode)
      whole = dkFlateDecode(data.bytes, out, limit, sizeOfSamples(stream->dict, step.parameters), progress);
    else if (step.name == DKN.LZWDecode)
      whole = dkLZWDecode(data.bytes, out, limit, dkDictGetInt(step.parameters, DKN.EarlyChange, 1) != 0, progress);
    else if (step.name == DKN.ASCIIHexDecode)
      whole = dkASCIIHexDecode(data.bytes, out, limit);
    else if (step.name == DKN.ASCII85Decode)
      whole = dkASCII85Decode(data.bytes, out, limit);
    else if (step.name == DKN.RunLengthDecode)
      whole = dkRunLengthDecode(data.bytes, out, limit);
    else
      return vnkErrorSet(VNK_UNEXPECTED_FORMAT, "Unknown filter '%s'", step.name->text);
    data.damaged |= !whole;
    data.bytes.swap(out);
    if (step.name == DKN.FlateDecode || step.name == DKN.LZWDecode)
      data.damaged |= !dkPredictorDecode(step.parameters, data.bytes, progress, &data.forgave);
    if (progress && progress->cancelled()) return VNK_CANCEL;
  }
  return 0;
}

// Much content is packed in a quarter of the time, and gets three percent larger by that.
void dkStreamSetContent(DKStream* stream, std::string_view content, bool compress) {
  constexpr std::size_t kMuch = std::size_t{1} << 18;
  VNKChain& pool = *stream->dict->pool;
  std::string packed = compress ? dkFlateEncode(content, content.size() > kMuch ? 4 : 6) : std::string();
  const bool smaller = !packed.empty() && packed.size() < content.size();
  const std::string_view bytes = smaller ? std::string_view(packed) : content;
  stream->bytes = pool.Strdup(bytes);
  stream->length = bytes.size();
  stream->cryptRef = 0;
  dkDictRemove(stream->dict, DKN.DecodeParms);
  dkDictRemove(stream->dict, DKN.Filter);
  if (smaller) dkDictPut(stream->dict, DKN.Filter, DKObj(DKN.FlateDecode));
  dkDictPut(stream->dict, DKN.Length, DKObj(static_cast<std::int64_t>(bytes.size())));
}

DKStream* dkStreamCreate(DKDoc* doc, VNKChain& pool, DKDict* dict, std::string_view content, bool compress) {
  if (!dict) dict = dkDictCreate(doc, pool);
  DKStream* stream = pool.New<DKStream>(dict, doc, nullptr, std::uint64_t{0}, std::uint64_t{0}, DKRef{0});
  dkStreamSetContent(stream, content, compress);
  return stream;
}
