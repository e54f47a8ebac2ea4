// Marks in page content are taken out where the stream is written (dkContentDropPoints). Here go the entries beside it.
#include "dkd/save/dklayoutless.h"

#include <algorithm>

#include "dkd/content/dkmarks.h"
#include "dkd/document/dkchanges.h"
#include "dkd/document/dkguides.h"
#include "dkd/document/dklayoutinfo.h"
#include "dkd/document/dkpage.h"
#include "dkd/file/dkfilters.h"
#include "dkd/file/dkstream.h"
#include "dkd/font/dkfont.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dkkept.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"

namespace {

const DKName kFields = dkNameCreate("FIDArray"), kPara = dkNameCreate("Para");

// Does nothing to a dictionary that has none of the keys, so only those that really change are
// kept. `Keep` must come before the first removal, or what is put back later would lack the
// entries too.
void take(DKDict* dict, std::initializer_list<DKName> keys, DKKeptObjects& kept) {
  if (!dict || std::ranges::none_of(keys, [dict](DKName key) { return dkDictFind(dict, key); })) return;
  kept.Keep(dict);
  for (const DKName key : keys) dkDictRemove(dict, key);
}

class LayoutHider {
 public:
  LayoutHider(bool all, DKKeptObjects& kept) : all_(all), kept_(kept) {}

  // Removes from the page itself what belongs to the layout, then goes on to its resources.
  // Margins go only with `all_`, as do guides and the font entries further down.
  void HideIn(DKDict* page) {
    static const DKName kFrames = dkNameCreate("GIDArray"), kOverset = dkNameCreate("Overset"),
                        kEmpty = dkNameCreate("EmptyFrames"), kShift = dkNameCreate("GIDShift"),
                        kValid = dkNameCreate("VNKValidStructure"), kMargins = dkNameCreate("Margins");
    take(page, {kFrames, kFields, kOverset, kEmpty, kShift, kValid}, kept_);
    if (all_) take(page, {kMargins}, kept_);
    hideInResources(dkDictGetDict(page, DKN.Resources), 0);
  }

 private:
  // Goes through resources and those of the forms in them. Pages often share resources, and a
  // damaged form can lead back to itself, so `seen_` lets each dictionary through once for the
  // whole save, and depth ends at 30.
  void hideInResources(DKDict* resources, int depth) {
    constexpr int kDeepest = 30;
    if (!resources || depth > kDeepest || !seen_.insert(resources).second) return;
    take(resources, {kPara}, kept_);
    if (all_) take(resources, {kGuideResources}, kept_);
    if (const DKDict* fonts = all_ ? dkDictGetDict(resources, DKN.Font) : nullptr) {
      for (const DKDictEntry& entry : *fonts) take(dkDictGetDict(fonts, entry.key), {dkFontGrowsKey()}, kept_);
    }
    const DKDict* forms = dkDictGetDict(resources, DKN.XObject);
    if (!forms) return;
    for (const DKDictEntry& entry : *forms) {
      const DKStream* form = dkDictGet(forms, entry.key).asStream();
      if (form) hideInResources(dkDictGetDict(form->dict, DKN.Resources), depth + 1);
    }
  }

  bool all_;
  DKKeptObjects& kept_;
  std::unordered_set<const DKDict*> seen_;
};

// `Contents` may be a single stream or an array of them. For a single one the array is none, its
// count 0 and the loop idle. Elements that are no streams are passed over.
std::vector<const DKStream*> contentsOf(const DKDict* page) {
  std::vector<const DKStream*> streams;
  const DKObj contents = dkDictGet(page, DKN.Contents);
  if (const DKStream* one = contents.asStream()) streams.push_back(one);
  for (std::uint32_t i = 0; i < dkArrayGetCount(contents.asArray()); ++i) {
    if (const DKStream* one = dkArrayGet(contents.asArray(), i).asStream()) streams.push_back(one);
  }
  return streams;
}

}  // namespace

std::unordered_set<const DKStream*> dkDocHideLayout(DKDoc* doc, bool all, DKKeptObjects& kept) {
  std::unordered_set<const DKStream*> whole;
  LayoutHider hider(all, kept);
  for (const DKPageSlot& slot : doc->pages) {
    DKDict* page = dkDocGetObj(doc, slot.ref).asDict();
    if (!page) continue;
    // With three pages of which the second has a `FIDArray`, and without `all`, pages 1 and 3 are
    // stripped and the streams of page 2 go into `whole`. With `all` each page is stripped and
    // `whole` stays empty.
    if (all || !dkDictFind(page, kFields)) {
      hider.HideIn(page);
    } else {
      for (const DKStream* stream : contentsOf(page)) whole.insert(stream);
    }
  }
  // Without a date nothing counts that still stands there.
  if (whole.empty()) take(dkDocGetPrivateDict(doc, false), {DKN.ModDate, dkNameCreate("NamedStyles")}, kept);
  return whole;
}

// Packs each stream with and without its layout marks and adds up the differences. With 250,000
// bytes of marks and a source of 400,000, the share is measured against 650,000: 30 % are 195,000,
// so the answer is yes. With a source of 700,000 the limit is 285,000, and it is no.
bool dkDocLayoutIsLarge(DKDoc* doc) {
  constexpr double kMost = 200'000, kShare = 0.3;
  const VNKErrorGuard guard;
  double layout = 0;
  for (const DKPageSlot& slot : doc->pages) {
    const DKDict* page = dkDocGetObj(doc, slot.ref).asDict();
    if (!dkPageHasFrames(page)) continue;
    for (const DKStream* stream : contentsOf(page)) {
      DKStreamData data;
      if (dkStreamDecode(stream, data) != 0) continue;
      // Has to be measured first, because `dkContentDropPoints` takes the marks out of these same
      // bytes.
      const std::size_t packed = dkFlateEncode(data.bytes).size();
      if (dkContentDropPoints(data.bytes)) layout += static_cast<double>(packed - dkFlateEncode(data.bytes).size());
    }
  }
  return layout > kMost && layout > kShare * (static_cast<double>(doc->source->size()) + layout);
}
