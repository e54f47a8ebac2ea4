#include "dkd/save/dkpdfa.h"

#include <algorithm>
#include <string>

#include "dkd/document/dkdoc.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"

namespace {

bool isForPDFA(const DKDict* intent) {
  const DKName kind = dkDictGetName(intent, DKN.S);
  return kind && kind->view().find("PDFA") != std::string_view::npos;
}

// The identification stands in elements, <pdfaid:part>1</pdfaid:part>, or in attributes, pdfaid:part="1".
bool removeIdentification(std::string& metadata) {
  constexpr std::string_view kPrefix = "pdfaid:";
  constexpr std::size_t kLongest = 256;  // what is not closed so soon is damaged
  std::string kept;
  std::size_t done = 0;
  for (std::size_t at = metadata.find(kPrefix); at != std::string::npos; at = metadata.find(kPrefix, at)) {
    const std::string_view near = std::string_view(metadata).substr(at, kLongest);
    const std::size_t name = std::min(near.find_first_of("=> \t\r\n/"), near.size());
    const bool element = at > 0 && metadata[at - 1] == '<';
    const std::size_t start = element ? at - 1 : at;
    std::size_t end = near.npos;
    if (element) {
      const std::string close = "</" + std::string(near.substr(0, name)) + ">";
      end = near.find(close, name);
      if (end != near.npos) end += close.size();
    } else if (near.substr(name).starts_with("=\"") || near.substr(name).starts_with("='")) {
      end = near.find(near[name + 1], name + 2);
      if (end != near.npos) ++end;
    }
    if (end == near.npos) {
      at += kPrefix.size();
      continue;
    }
    kept.append(metadata, done, start - done);
    at = done = at + end;
  }
  if (done == 0) return false;
  metadata = kept.append(metadata, done);
  return true;
}

}  // namespace

bool dkDocIsPDFA(DKDoc* doc) {
  const DKArray* intents = dkDictGetArray(doc->catalog, DKN.OutputIntents);
  for (std::uint32_t i = 0; i < dkArrayGetCount(intents); ++i) {
    if (isForPDFA(dkArrayGet(intents, i).asDict())) return true;
  }
  return false;
}

void dkDocDropPDFAIntent(DKDoc* doc) {
  if (!dkDocIsPDFA(doc)) return;
  const DKArray* old = dkDictGetArray(doc->catalog, DKN.OutputIntents);
  DKArray* kept = dkArrayCreate(doc, doc->pool, old->count);
  for (std::uint32_t i = 0; i < old->count; ++i) {
    if (!isForPDFA(dkArrayGet(old, i).asDict())) dkArrayAppend(kept, old->items[i]);
  }
  if (kept->count)
    dkDictPut(doc->catalog, DKN.OutputIntents, DKObj(kept));
  else
    dkDictRemove(doc->catalog, DKN.OutputIntents);

  DKStream* metadata = dkDictGet(doc->catalog, DKN.Metadata).asStream();
  DKStreamData data;
  if (metadata && dkStreamDecode(metadata, data) == 0 && !data.damaged && removeIdentification(data.bytes))
    dkStreamSetContent(metadata, data.bytes, false);
}
