#include "dkd/document/dkpdfa.h"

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
  bool removed = false;
  for (std::size_t at = metadata.find(kPrefix); at != std::string::npos; at = metadata.find(kPrefix, at)) {
    const std::size_t nameEnd = metadata.find_first_of("=> \t\r\n/", at);
    std::size_t start = at, end = std::string::npos;
    if (at > 0 && metadata[at - 1] == '<' && nameEnd != std::string::npos) {
      const std::string close = "</" + metadata.substr(at, nameEnd - at) + ">";
      start = at - 1;
      end = metadata.find(close, nameEnd);
      if (end != std::string::npos) end += close.size();
    } else if (nameEnd != std::string::npos && metadata[nameEnd] == '=' && nameEnd + 1 < metadata.size()) {
      end = metadata.find(metadata[nameEnd + 1], nameEnd + 2);
      if (end != std::string::npos) ++end;
    }
    if (end == std::string::npos) {
      at += kPrefix.size();
      continue;
    }
    metadata.erase(start, end - start);
    removed = true;
    at = start;
  }
  return removed;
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
