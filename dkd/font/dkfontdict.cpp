#include "dkd/font/dkfontdict.h"

#include <algorithm>
#include <string_view>

#include "dkd/document/dkdoc.h"
#include "dkd/file/dkstream.h"
#include "dkd/font/dkfontaliases.h"
#include "dkd/object/dknames.h"

// Variable fonts are called by the weight that their file begins with, whichever is shown: "Inter" and "Inter-Regular"
// also with 700.
static std::string nameOfWeight(std::string_view name, double weight) {
  static constexpr std::string_view kWeights[] = {"Thin",     "ExtraLight", "Light",     "Regular", "Medium",
                                                  "SemiBold", "Bold",       "ExtraBold", "Black"};
  constexpr std::string_view kRegular = kWeights[3], kItalic = "Italic";
  const std::size_t hyphen = std::min(name.rfind('-'), name.size());
  std::string_view style = name.substr(std::min(hyphen + 1, name.size()));
  const bool italic = style.ends_with(kItalic);
  if (italic) style.remove_suffix(kItalic.size());
  if (style.empty()) style = kRegular;
  const std::size_t number = static_cast<std::size_t>(std::clamp(weight / 100, 0., 10.)) - 1;
  if (number >= std::size(kWeights) || kWeights[number] == style ||
      std::ranges::find(kWeights, style) == std::end(kWeights))
    return std::string(name);
  const std::string_view shown = italic && kWeights[number] == kRegular ? std::string_view() : kWeights[number];
  return std::string(name.substr(0, hyphen)) + '-' + std::string(shown) + std::string(italic ? kItalic : "");
}

// BaseFont, which some files have as a string, else Name. Fonts whose letters are drawn have only a descriptor's.
std::string dkFontGetNameInFile(const DKDict* font) {
  for (const DKName key : {DKN.BaseFont, DKN.Name}) {
    const DKObj value = dkDictGet(font, key);
    const std::string_view name = value.asName() ? value.name->view() : value.asString();
    if (!name.empty()) return dkFontConvertCJKName(name);
  }
  const DKDict* descriptor = dkDictGetDict(font, DKN.FontDescriptor);
  const DKName name = dkDictGetName(descriptor, DKN.FontName);
  return name ? nameOfWeight(name->view(), dkDictGetReal(descriptor, DKN.FontWeight)) : std::string();
}

bool dkFontIsTraced(const DKDict* font) {
  return dkDictGetName(font, DKN.Subtype) == DKN.Type3 && dkDictGetDict(font, DKN.FontDescriptor);
}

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
