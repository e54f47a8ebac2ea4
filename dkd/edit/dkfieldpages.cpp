#include "dkd/edit/dkfieldpages.h"

#include <algorithm>
#include <map>

#include "dkd/content/dkmarks.h"
#include "dkd/document/dkcopy.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dkfields.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"

namespace {

const DKName kFIDArray = dkNameCreate("FIDArray");

using Numbers = std::vector<std::uint32_t>;

// Each once. There may be as many as somebody likes.
Numbers unique(Numbers numbers) {
  std::sort(numbers.begin(), numbers.end());
  numbers.erase(std::unique(numbers.begin(), numbers.end()), numbers.end());
  if (!numbers.empty() && numbers.front() == 0) numbers.erase(numbers.begin());  // no field
  return numbers;
}

Numbers numbersOf(const DKDict* page) {
  Numbers numbers;
  const DKArray* stored = dkDictGetArray(page, kFIDArray);
  for (std::uint32_t i = 0; i < dkArrayGetCount(stored); ++i)
    numbers.push_back(
        static_cast<std::uint32_t>(std::clamp<std::int64_t>(dkArrayGet(stored, i).asInt(), 0, INT32_MAX)));
  return unique(std::move(numbers));
}

Numbers numbersOf(const DKPageContent& content) {
  Numbers numbers;
  for (const DKVisual* each = content.root->first; each; each = dkVisGetNextInTree(each, content.root))
    if (each->kind == DKVisualKind::Text) numbers.push_back(static_cast<const DKText*>(each)->field);
  return unique(std::move(numbers));
}

void store(DKDoc* doc, DKDict* page, const Numbers& numbers) {
  if (numbers.empty()) return void(dkDictRemove(page, kFIDArray));
  DKArray* array = dkArrayCreate(doc, doc->pool);
  for (const std::uint32_t id : numbers) dkArrayAppend(array, DKObj(static_cast<std::int64_t>(id)));
  dkDictPut(page, kFIDArray, DKObj(array));
}

// A new stream: pages that are alike may share the old one.
DKObj renumbered(DKDoc* doc, const DKObj& content, const std::map<std::uint32_t, std::uint32_t>& numbers) {
  DKStreamData data;
  const DKStream* stream = dkDocResolve(doc, content).asStream();
  if (!stream || dkStreamDecode(stream, data) || !dkContentRenumberFields(data.bytes, numbers)) return content;
  return DKObj::Ref(dkDocAddObj(doc, DKObj(dkStreamCreate(doc, doc->pool, nullptr, data.bytes))));
}

void renumber(DKDoc* doc, DKDict* page, const std::map<std::uint32_t, std::uint32_t>& numbers) {
  const DKObj* contents = dkDictFind(page, DKN.Contents);
  if (!contents) return;
  const DKArray* parts = dkDocResolve(doc, *contents).asArray();
  if (!parts) return dkDictPut(page, DKN.Contents, renumbered(doc, *contents, numbers));
  DKArray* changed = dkArrayCreate(doc, doc->pool);
  for (const DKObj& part : *parts) dkArrayAppend(changed, renumbered(doc, part, numbers));
  dkDictPut(page, DKN.Contents, DKObj(changed));
}

}  // namespace

std::vector<std::uint32_t> dkPageGetFieldIDs(DKDoc* doc, int page) {
  const DKPageSlot& slot = doc->pages[static_cast<std::size_t>(page)];
  const bool edited = slot.page && slot.page->changed && slot.page->content;
  return edited ? numbersOf(*slot.page->content) : numbersOf(dkDocGetObj(doc, slot.ref).asDict());
}

void dkPageStoreFieldIDs(DKPage* page) {
  store(page->doc, page->dict, numbersOf(*dkPageGetContent(page)));
}

void dkDocImportFields(DKDoc* target, DKDoc* source, std::span<const DKRef> copies) {
  std::map<std::uint32_t, std::uint32_t> numbers;
  for (const DKRef ref : copies) {
    DKDict* page = dkDocGetObj(target, ref).asDict();
    Numbers now;
    bool changed = false;
    for (const std::uint32_t id : numbersOf(page)) {
      const auto [known, fresh] = numbers.try_emplace(id, 0);
      if (fresh) known->second = dkDocImportField(target, source, id);
      changed |= known->second != id;
      now.push_back(known->second);
    }
    if (!changed) continue;
    renumber(target, page, numbers);
    store(target, page, unique(std::move(now)));
  }
}
