/*
 * Keeps the dictionaries that describe paragraphs and the named styles they build on, so that
 * equal ones are shared within a document. dkDocGetParaDict looks a dictionary up by its written
 * text, and dkDocLinkParaDict gives it a parent, which dkDocGetParaStyle finds or makes. Both
 * stores are caches of the document; stylesOf fills the one for named styles at its first use.
 */
#include "dkd/layout/dkstylestore.h"

#include <cmath>
#include <map>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "dkd/document/dkchanges.h"
#include "dkd/document/dkdoc.h"
#include "dkd/file/dkscan.h"
#include "dkd/file/dkserialiser.h"
#include "dkd/font/dkfontlist.h"
#include "dkd/layout/dkgalleyio.h"
#include "dkd/object/dknames.h"

namespace {

constexpr int kMostParents = 32;  // more are a circle
constexpr std::size_t kLongestName = 100;

const DKName kNamedStyles = dkNameCreate("NamedStyles"), kPara = dkNameCreate("Para"),
             kFontSize = dkNameCreate("FontSize"), kLeadingMode = dkNameCreate("LeadingMode"),
             kLeading = dkNameCreate("Leading"), kAuto = dkNameCreate("Auto");

// What paragraphs of the document say, by its text.
struct ParaDicts {
  std::unordered_map<std::string, const DKDict*> byText;
};

// The named styles of paragraphs.
struct ParaStyles {
  std::map<std::pair<DKName, std::int64_t>, DKRef> byFont;  // and size in thousandths
  std::unordered_set<DKName> names;
  bool read = false;
};

// Sizes that differ by rounding only get the same key: 11.9996 and 12 both give 12000.
std::int64_t sizeKey(double size) {
  return std::llround(size * 1000);
}

ParaStyles& stylesOf(DKDoc* doc) {
  ParaStyles& styles = dkDocCache<ParaStyles>(doc);
  if (std::exchange(styles.read, true)) return styles;
  const DKArray* known = dkDictGetArray(dkDictGetDict(dkDocGetPrivateDict(doc, false), kNamedStyles), kPara);
  for (std::uint32_t i = 0; i < dkArrayGetCount(known); ++i) {
    const DKDict* style = dkArrayGet(known, i).asDict();
    if (!style) continue;
    styles.names.insert(dkDictGetName(style, DKN.Name));
    const DKName font = dkDictGetName(style, DKN.FontName);
    const double size = dkDictGetReal(style, kFontSize);
    // Only a style with a reference can be a parent, and one that builds on another may say more
    // than font and size. Of several that fit, the first stays, as emplace replaces nothing.
    if (style->ref && font && size > 0 && size < 1e6 && !dkDictFind(style, DKN.Parent))
      styles.byFont.emplace(std::pair(font, sizeKey(size)), style->ref);
  }
  return styles;
}

}  // namespace

// A null value counts as missing, and the search goes on in the parent. A circle of parents ends
// after kMostParents steps with a null value.
DKObj dkStyleGetValue(const DKDict* style, DKName key) {
  for (int i = 0; style && i < kMostParents; ++i, style = dkDictGetDict(style, DKN.Parent)) {
    const DKObj value = dkDictGet(style, key);
    if (!value.isNull()) return value;
  }
  return {};
}

const DKDict* dkDocGetParaDict(DKDoc* doc, const DKTLParaProps& props, const DKFont* font, double size,
                               const DKDict* like) {
  // Holds the copy only until its text is written; what is returned is read anew into the
  // document.
  VNKChain scratch;
  DKDict* dict = dkDictCopy(doc, scratch, like);
  dkDictPut(dict, DKN.Type, DKObj(kPara));
  std::string fontName = font ? dkFontGetName(font).substr(0, kLongestName) : std::string();
  std::erase(fontName, '\0');  // no name may have it
  if (!fontName.empty()) {
    const DKName name = dkNameCreate(fontName);
    // The parent stands for the old font and size, so it goes when either changes. Without a font
    // name, those from `like` stay, and so does the parent.
    if (name != dkDictGetName(dict, DKN.FontName) || sizeKey(size) != sizeKey(dkDictGetReal(dict, kFontSize)))
      dkDictRemove(dict, DKN.Parent);
    dkDictPut(dict, DKN.FontName, DKObj(name));
    dkDictPut(dict, kFontSize, DKObj(static_cast<double>(sizeKey(size)) / 1000));
  }
  dkParaPropsWrite(props, dict);
  std::string text;
  DKValueWriter().AppendDict(text, dict);
  // The text is the key, so the size is rounded before it is written; otherwise sizes that count
  // as equal would make two dictionaries.
  const DKDict*& known = dkDocCache<ParaDicts>(doc).byText[text];
  if (!known) known = dkDocReadValue(doc, text).asDict();
  return known;
}

DKRef dkDocGetParaStyle(DKDoc* doc, DKName font, double size) {
  ParaStyles& styles = stylesOf(doc);
  // Makes an empty entry when there is none. The reference stays valid while the style is built,
  // and is filled below.
  DKRef& known = styles.byFont[{font, sizeKey(size)}];
  if (known) return known;
  DKName name = nullptr;
  // Counts on until a name is free: if PStyle2 is the only one known, it is tried first, is taken,
  // and PStyle3 is used. The insert also reserves the name.
  for (std::size_t i = styles.names.size() + 1; !name || !styles.names.insert(name).second; ++i)
    name = dkNameCreate("PStyle" + std::to_string(i));
  DKDict* style = dkDictCreate(doc, doc->pool);
  dkDictPut(style, DKN.Type, DKObj(kPara));
  dkDictPut(style, DKN.Name, DKObj(name));
  dkDictPut(style, DKN.FontName, DKObj(font));
  dkDictPut(style, kFontSize, DKObj(size));
  dkDictPut(style, kLeadingMode, DKObj(kAuto));
  dkDictPut(style, kLeading, DKObj(1.2));
  known = dkDocAddObj(doc, DKObj(style));
  dkArrayAppend(dkDictMakeArray(dkDictMakeDict(dkDocGetPrivateDict(doc, true), kNamedStyles), kPara),
                DKObj::Ref(known));
  return known;
}

void dkDocLinkParaDict(DKDoc* doc, const DKDict* para) {
  const DKName font = dkDictGetName(para, DKN.FontName);
  if (!font || dkDictFind(para, DKN.Parent)) return;
  // Changes the shared dictionary itself, so all paragraphs that use it get the parent. One that
  // has a parent already was left alone above.
  dkDictPut(const_cast<DKDict*>(para), DKN.Parent,
            DKObj::Ref(dkDocGetParaStyle(doc, font, dkDictGetReal(para, kFontSize))));
}
