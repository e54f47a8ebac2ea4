/*
 * Keeps a sorted list of the field numbers used by a page's text in the page's dictionary, and
 * carries fields along when pages come from another document. The numbers are read from the stored
 * list or, where that cannot answer, from the visuals of the page's content. An import fills one
 * map from old to new numbers, which its pages share. Where a number of a page changes, its
 * content streams and the forms below its resources are written anew with that map, and its list
 * is stored again.
 */
#include "dkd/edit/dkfieldpages.h"

#include <algorithm>
#include <map>

#include "dkd/content/dkmarks.h"
#include "dkd/document/dkcopy.h"
#include "dkd/document/dklayoutinfo.h"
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
  // Sorting brings equal numbers together and puts 0 in front, so one look at the first is enough
  // to drop it: 3, 0, 3 becomes 3.
  std::sort(numbers.begin(), numbers.end());
  numbers.erase(std::unique(numbers.begin(), numbers.end()), numbers.end());
  if (!numbers.empty() && numbers.front() == 0) numbers.erase(numbers.begin());  // no field
  return numbers;
}

Numbers numbersOf(const DKDict* page) {
  Numbers numbers;
  const DKArray* stored = dkDictGetArray(page, kFIDArray);
  // A negative entry becomes 0, which unique() drops; without the clamp the cast would turn -1
  // into a huge number.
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

// Files of earlier versions list no fields; there only pages with frames can have any.
Numbers numbersOf(DKPage* page) {
  // A missing list does not prove that there are no fields, since store() takes the key away when
  // there are none. So a page with frames is then read in full. Content that is already loaded
  // goes before the list, as it may have been edited since the list was written.
  const bool listed = dkDictFind(page->dict, kFIDArray) || !dkPageHasFrames(page->dict);
  return listed && !page->content ? numbersOf(page->dict) : numbersOf(*dkPageGetContent(page));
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
  // Whatever cannot be decoded or needs no change comes back as the same object, so callers can
  // store the result without asking.
  if (!stream || dkStreamDecode(stream, data) || !dkContentRenumberFields(data.bytes, numbers)) return content;
  return DKObj::Ref(dkDocAddObj(doc, DKObj(dkStreamCreate(doc, doc->pool, nullptr, data.bytes))));
}

// Forms below a page's resources. Other pages may draw them too, so those that change become new ones.
class FormRenumberer {
 public:
  FormRenumberer(DKDoc* doc, const std::map<std::uint32_t, std::uint32_t>& numbers) : doc_(doc), numbers_(numbers) {}

  /// The resources with other forms; nullptr when all stay.
  DKDict* Run(const DKDict* resources, int depth = 0) {
    const DKDict* objects = dkDictGetDict(resources, DKN.XObject);
    DKDict* changed = nullptr;
    for (std::uint32_t i = 0; objects && i < objects->count; ++i) {
      const DKObj &form = objects->entries[i].value, now = renumber(form, depth);
      // The same reference means that nothing changed below this entry. The dictionary is copied
      // at the first real change, so the loop goes on reading the old one while the copy is
      // altered.
      if (now.type != DKType::Ref || (form.type == DKType::Ref && form.ref == now.ref)) continue;
      if (!changed) changed = dkDictCopy(doc_, doc_->pool, objects);
      dkDictPut(changed, objects->entries[i].key, now);
    }
    if (!changed) return nullptr;
    DKDict* own = dkDictCopy(doc_, doc_->pool, resources);
    dkDictPut(own, DKN.XObject, DKObj(changed));
    return own;
  }

 private:
  DKObj renumber(const DKObj& form, int depth) {
    constexpr int kDeepest = 100;
    const DKStream* stream = dkDocResolve(doc_, form).asStream();
    if (!stream || depth == kDeepest || !dkDictGet(stream->dict, DKN.Subtype).isName(DKN.Form)) return form;
    // A form that is met again gets the answer of the first time, so it is copied once however
    // many names lead to it. The entry stands before its resources are walked, which ends the
    // recursion.
    const auto [known, fresh] = known_.try_emplace(stream, form);  // one that draws itself stays within itself
    if (!fresh) return known->second;
    DKStreamData data;
    if (dkStreamDecode(stream, data)) return form;
    DKDict* resources = Run(dkDictGetDict(stream->dict, DKN.Resources), depth + 1);
    // The bytes are renumbered first in this condition on purpose: after the test of the
    // resources, && would skip them when a nested form had changed, and the new form would keep
    // old numbers.
    if (!dkContentRenumberFields(data.bytes, numbers_) && !resources) return form;
    DKDict* dict = dkDictCopy(doc_, doc_->pool, stream->dict);
    if (resources) dkDictPut(dict, DKN.Resources, DKObj(resources));
    const DKRef ref = dkDocAddObj(doc_, DKObj(dkStreamCreate(doc_, doc_->pool, dict, data.bytes)));
    return known_[stream] = DKObj::Ref(ref);
  }

  DKDoc* doc_;
  const std::map<std::uint32_t, std::uint32_t>& numbers_;
  // What to draw instead of each stream. It lasts for one page, so a form that two changed pages
  // share is copied for each.
  std::map<const DKStream*, DKObj> known_;
};

void renumber(DKDoc* doc, DKDict* page, const std::map<std::uint32_t, std::uint32_t>& numbers) {
  if (DKDict* resources = FormRenumberer(doc, numbers).Run(dkDictGetDict(page, DKN.Resources)))
    dkDictPut(page, DKN.Resources, DKObj(resources));
  const DKObj* contents = dkDictFind(page, DKN.Contents);
  if (!contents) return;
  // The contents are one stream or an array of them. The array is built anew and not altered in
  // place, as it may be an object of its own.
  const DKArray* parts = dkDocResolve(doc, *contents).asArray();
  if (!parts) return dkDictPut(page, DKN.Contents, renumbered(doc, *contents, numbers));
  DKArray* changed = dkArrayCreate(doc, doc->pool);
  for (const DKObj& part : *parts) dkArrayAppend(changed, renumbered(doc, part, numbers));
  dkDictPut(page, DKN.Contents, DKObj(changed));
}

}  // namespace

std::vector<std::uint32_t> dkPageGetFieldIDs(DKDoc* doc, int page) {
  const DKPageSlot& slot = doc->pages[static_cast<std::size_t>(page)];
  // A page that is loaded just for this lives until the end of the whole expression, long enough
  // for its numbers to be read.
  return numbersOf(slot.page ? slot.page.get() : dkPageLoad(doc, slot.ref, slot.parent).get());
}

void dkPageStoreFieldIDs(DKPage* page) {
  // Goes by the content and not by the stored list, which may be out of date at this moment.
  store(page->doc, page->dict, numbersOf(*dkPageGetContent(page)));
}

void dkPageTakeFields(DKPage* page) {
  const DKModifyLock lock(page->doc);  // reading is no change
  // The content must be loaded already; it is not fetched here.
  const DKGroup* root = page->content->root;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    if (each->kind != DKVisualKind::Mark) continue;
    if (const DKDict* field = dkMarkGetField(static_cast<const DKMark*>(each))) dkDocTakeField(page->doc, field);
  }
}

void dkDocImportFields(DKDoc* target, std::span<DKPage* const> pages, std::span<const DKRef> copies) {
  std::map<std::uint32_t, std::uint32_t> numbers;
  for (std::size_t i = 0; i < copies.size(); ++i) {
    // pages[i] is the source of copies[i], so there must be at least as many pages as copies.
    DKDict* page = dkDocGetObj(target, copies[i]).asDict();
    Numbers now;
    bool changed = false;
    for (const std::uint32_t id : numbersOf(pages[i])) {
      // A field is imported when its number is first met. With 4 and 7 on the page and another 7
      // in a target whose greatest number is 9, 4 stays and 7 becomes 10. A field that cannot be
      // imported becomes 0, and unique() leaves it out of the list.
      const auto [known, fresh] = numbers.try_emplace(id, 0);
      if (fresh) known->second = dkDocImportField(target, pages[i]->doc, id);
      changed |= known->second != id;
      now.push_back(known->second);
    }
    if (!changed) continue;
    renumber(target, page, numbers);
    store(target, page, unique(std::move(now)));
  }
}
