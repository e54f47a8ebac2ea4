#include "dkd/font/dkfontdict.h"

#include <algorithm>

#include "dkd/document/dkdoc.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"

std::vector<DKStream*> dkFontGetPrograms(const DKDict* descriptor) {
  std::vector<DKStream*> programs;
  for (const DKName key : {DKN.FontFile2, DKN.FontFile3, DKN.FontFile}) {
    if (DKStream* program = dkDictGet(descriptor, key).asStream()) programs.push_back(program);
  }
  return programs;
}

// "65 /A /B 97 /a": names follow each other until the next number.
std::map<std::uint32_t, DKName> dkFontReadDifferences(const DKDict* encoding) {
  std::map<std::uint32_t, DKName> names;
  const DKArray* list = dkDictGetArray(encoding, DKN.Differences);
  std::int64_t code = 0;
  for (std::uint32_t i = 0; i < dkArrayGetCount(list); ++i) {
    const DKObj item = dkArrayGet(list, i);
    if (item.isNumber())
      code = item.asInt();
    else if (item.asName() && code >= 0 && code < 256)
      names[static_cast<std::uint32_t>(code++)] = item.name;
  }
  return names;
}

DKArray* dkFontMakeDifferences(DKDoc* doc, const std::map<std::uint32_t, DKName>& names) {
  DKArray* list = dkArrayCreate(doc, doc->pool);
  std::uint32_t next = UINT32_MAX;
  for (const auto& [code, name] : names) {
    if (code != next) dkArrayAppend(list, DKObj(std::int64_t{code}));
    dkArrayAppend(list, DKObj(name));
    next = code + 1;
  }
  return list;
}

// "first [width width ...]" and "first last width".
void dkFontForEachCidWidth(const DKArray* list, std::size_t size, const DKCidWidthVisit& visit) {
  const auto cidOf = [](const DKObj& value) {
    return static_cast<std::uint32_t>(std::clamp<std::int64_t>(value.asInt(), 0, 0xFFFF));
  };
  const std::size_t count = dkArrayGetCount(list);
  for (std::size_t i = 0; i + 1 < count;) {
    const std::uint32_t first = cidOf(dkArrayGet(list, i));
    const DKObj next = dkArrayGet(list, i + 1);
    if (const DKArray* each = next.asArray()) {
      std::uint32_t cid = first;
      for (std::size_t at = 0; at + size <= each->count && cid <= 0xFFFF; at += size, ++cid) visit(cid, cid, each, at);
      i += 2;
    } else {
      const std::uint32_t last = cidOf(next);
      if (first <= last && i + 2 + size <= count) visit(first, last, list, i + 2);
      i += 2 + size;
    }
  }
}

std::string dkFontReadCidToGlyph(const DKDict* descendant) {
  DKStreamData data;
  const DKStream* map = dkDictGet(descendant, DKN.CIDToGIDMap).asStream();
  return map && dkStreamDecode(map, data) == 0 ? std::move(data.bytes) : std::string();
}
