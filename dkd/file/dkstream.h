// Streams: a dictionary and bytes that went through filters. A stream is decoded once, into memory.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "dkd/object/dkobj.h"

class VNKProgress;

struct DKStream {
  DKDict* dict;  ///< stays the first member: DKObj::asDict reads it
  DKDoc* doc;
  /// The encoded bytes: in the document's file, or in the pool for a stream that was made or changed.
  const char* bytes;
  std::uint64_t offset, length;
  DKRef cryptRef;  ///< the object whose key encrypts the bytes in the file; 0 when they stand in the clear
};

/// A stream with new content, which is deflated when that makes it smaller. Sets Length and Filter.
DKStream* dkStreamCreate(DKDoc* doc, VNKChain& pool, DKDict* dict, std::string_view content, bool compress = true);
void dkStreamSetContent(DKStream* stream, std::string_view content, bool compress = true);

/// The bytes as they stand behind the encryption, still encoded. Returns 0 or an error code, `VNK_CANCEL` when the
/// progress object stopped it. `forgave` is set where other programs may decrypt them otherwise.
int dkStreamGetRaw(const DKStream* stream, std::string& bytes, VNKProgress* progress = nullptr,
                   bool* forgave = nullptr);

/// What a decoded stream holds. Image codecs are left to the reader of images, who needs their colours.
struct DKStreamData {
  std::string bytes;
  /// Set by the caller: no filter gives more, and data that would are damaged.
  std::size_t most = std::size_t{1} << 30;
  DKName imageFilter = nullptr;  ///< DCTDecode, JPXDecode, JBIG2Decode or CCITTFaxDecode still to be undone
  const DKDict* imageParameters = nullptr;
  bool damaged = false;  ///< the end is missing; what there was has been kept
  bool forgave = false;  ///< other programs may decode it otherwise, or not at all
};

/// Decodes up to an image codec. Damaged data give what can be read of them. Returns 0 or an error code, `VNK_CANCEL`
/// when the progress object stopped it.
int dkStreamDecode(const DKStream* stream, DKStreamData& data, VNKProgress* progress = nullptr);

/// The filters of a dictionary by their full names, with their parameters (an entry may be nullptr).
struct DKFilterStep {
  DKName name;
  const DKDict* parameters;
};
std::vector<DKFilterStep> dkStreamFilters(const DKDict* dict);
/// Whether a filter gives the samples of an image.
bool dkIsImageFilter(DKName name);
