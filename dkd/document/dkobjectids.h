// What two documents have in common: objects that are known again when they come from another document.
//
// Fonts, their parts, images, forms and metadata may carry a private text, the /VKUID, which goes with their copies. An
// object that is changed loses it. Other programs keep it through changes and copy it onto other objects, so it only
// says where to look: one object takes the place of another when their whole contents are the same.
#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "dkd/object/dkobj.h"

struct DKPage;
class VNKProgress;

/// The identity of an indirect dictionary; empty when it has none.
std::string dkDictGetVKUID(const DKDict* dict);
/// From now on the dictionary keeps its identity when it is changed. That is not noted in files.
void dkDictProtectUid(DKDict* dict);

/// The dictionary, or that of a stream, with this identity; nullptr when there is none.
DKDict* dkDocFindObjectByUid(DKDoc* doc, std::string_view uid);

/// Letters by which exports name a page. They are made when they are first asked for, and stay with the page.
std::string dkPageGetOID(const DKPage* page);

/// An object of the document has got a new value: gives it an identity where the settings want that, and makes it known
/// to later searches.
void dkDocNoteObj(DKDoc* doc, DKRef ref, const DKObj& value);

/// Reads what the document's file has, for the searches. They do that themselves otherwise, but cannot be stopped then.
/// Returns 0 or `VNK_CANCEL`.
int dkDocIndexObjs(DKDoc* doc, VNKProgress* progress);

/// Compares objects of other documents with those of one document while things are copied there.
class DKObjMatcher {
 public:
  explicit DKObjMatcher(DKDoc* doc) : doc_(doc) {}

  /// The document's object that says the same as this one of another document, with all that they refer to; 0 when
  /// there is none. Only fonts, larger streams and what has an identity are looked for.
  DKRef Find(const DKObj& foreign);
  /// Whether this object of the document says the same.
  bool IsSame(const DKObj& foreign, const DKObj& own);
  /// Takes the two for the same from now on. Layers are never taken for each other otherwise: each is switched by
  /// itself.
  void Know(const DKDict* foreign, const DKDict* own) { equal_.emplace(foreign, own); }

 private:
  using Pair = std::pair<const DKDict*, const DKDict*>;
  bool same(const DKObj& foreign, const DKObj& own, int depth);
  bool sameDicts(const DKDict* foreign, const DKDict* own, int depth);
  bool sameBytes(const DKStream* foreign, const DKStream* own);

  static constexpr std::int64_t kMostWork = 20'000'000;  // values; files made to waste time get copies instead

  DKDoc* doc_;
  std::int64_t left_ = kMostWork;
  std::set<Pair> equal_;       // known to be the same, or taken for it while the rest is compared
  std::vector<Pair> assumed_;  // of these, the ones that fall with the present comparison
};
