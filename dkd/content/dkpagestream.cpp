#include "dkd/content/dkpagestream.h"

#include <algorithm>

#include "dkd/content/dkcontentwrite.h"
#include "dkd/document/dkpage.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "global/vnkerror.h"

namespace {

// Forms, patterns and glyphs without resources of their own look into the page's.
bool usesPageResources(const DKDict* resources) {
  for (const DKName category : {DKN.XObject, DKN.Pattern, DKN.Font}) {
    const DKDict* entries = dkDictGetDict(resources, category);
    if (!entries) continue;
    for (const DKDictEntry& entry : *entries) {
      const DKDict* dict = dkDictGetDict(entries, entry.key);
      const bool draws = dkDictGet(dict, DKN.Subtype).isName(DKN.Form) || dkDictFind(dict, DKN.PatternType) ||
                         dkDictFind(dict, DKN.CharProcs);
      if (draws && !dkDictGetDict(dict, DKN.Resources)) return true;
    }
  }
  return false;
}

void addMissing(DKDict* resources, const DKDict* old) {
  for (const DKDictEntry& category : *old) {
    DKDict* entries = dkDictGetDict(resources, category.key);
    const DKDict* oldEntries = dkDictGetDict(old, category.key);
    if (!entries || !oldEntries) {
      dkDictPut(resources, category.key, category.value);
      continue;
    }
    for (const DKDictEntry& entry : *oldEntries) {
      if (!dkDictFind(entries, entry.key)) dkDictPut(entries, entry.key, entry.value);
    }
  }
}

// Images may name a device space that the page replaces.
void keepDefaultSpaces(DKDict* resources, const DKDict* old) {
  DKDict* spaces = dkDictGetDict(resources, DKN.ColorSpace);
  for (const DKName key : {DKN.DefaultGray, DKN.DefaultRGB, DKN.DefaultCMYK}) {
    const DKObj* space = dkDictFind(dkDictGetDict(old, DKN.ColorSpace), key);
    if (!space) continue;
    if (!spaces) {
      spaces = dkDictCreate(old->doc, old->doc->pool);
      dkDictPut(resources, DKN.ColorSpace, DKObj(spaces));
    }
    dkDictPut(spaces, key, *space);
  }
}

}  // namespace

int dkPageStreamModify(DKPage* page) {
  const DKPageContent* content = dkPageGetContent(page);
  if (!content->complete) return vnkErrorSet(VNK_PARSING, "The content of a page could not be read to its end");
  DKDoc* doc = page->doc;
  DKDict* resources = dkDictCreate(doc, doc->pool);
  const double size = std::max(page->mediaBox.width(), page->mediaBox.height());
  DKContentWriter writer(doc, page->resources, resources, size < 10 ? 5 : size < 100 ? 4 : 3);
  writer.Write(content->root);
  if (usesPageResources(resources)) addMissing(resources, page->resources);
  keepDefaultSpaces(resources, page->resources);
  DKStream* stream = dkStreamCreate(doc, doc->pool, nullptr, writer.Take());
  dkDictPut(page->dict, DKN.Contents, DKObj::Ref(dkDocAddObj(doc, DKObj(stream))));
  dkDictPut(page->dict, DKN.Resources, DKObj(resources));
  page->resources = resources;
  return 0;
}
