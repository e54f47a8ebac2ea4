// Both trees are walked side by side, the new one passing over what was added. Programs that sign add elements for
// their fields, and so give other elements and lists new kids; what these said before has to stay.
#include "dkd/document/dktagchanges.h"

#include <algorithm>
#include <map>
#include <set>
#include <unordered_map>

#include "dkd/document/dkdoc.h"
#include "dkd/object/dknames.h"
#include "dkd/object/dknumtree.h"

namespace {

constexpr int kDeepest = 500;

class Speech {
 public:
  using Compare = std::function<bool(const DKObj&, const DKObj&)>;

  Speech(DKDoc* before, DKDoc* now, const Compare& isSameValue)
      : before_(before), now_(now), isSameValue_(isSameValue) {}

  bool IsSame() {
    const DKDict *before = treeOf(before_), *now = treeOf(now_);
    if (!before) return hasSameKids(Kids(nullptr), Kids(now), 0);
    return isSame(before, now, 0) && hasSameParents(before, now) && hasSameRoles(before, now) &&
           hasSameClasses(before, now);
  }

 private:
  // Some writers name a generation that no object has, and other programs find no tags then.
  static const DKDict* treeOf(const DKDoc* doc) {
    static const DKName kTree = dkNameCreate("StructTreeRoot");
    const DKObj* named = dkDictFind(doc->catalog, kTree);
    const DKDict* tree = dkDictGetDict(doc->catalog, kTree);
    const bool found = tree && (named->type != DKType::Ref ||
                                doc->xref.entries[dkRefNumber(named->ref)].generation == dkRefGeneration(named->ref));
    return found ? tree : nullptr;
  }

  // Elements, and references to marked content or to objects.
  bool isSame(const DKDict* before, const DKDict* now, int depth) {
    if (!now || depth > kDeepest) return false;
    if (!before->ref) return saysTheSame(before, now, depth);
    const auto [known, fresh] = same_.try_emplace(before->ref, true);  // those that hold themselves are the same
    if (!fresh) return known->second;
    return same_[before->ref] = saysTheSame(before, now, depth);
  }

  bool saysTheSame(const DKDict* before, const DKDict* now, int depth) {
    static const DKName
        kSpoken[] = {dkNameCreate("ActualText"), dkNameCreate("Alt"), dkNameCreate("E"), DKN.Lang},
        kLeadsTo[] = {DKN.MCID, DKN.Pg, dkNameCreate("Obj")},
        // Summaries of tables are among the attributes, and what a role stands for hangs on its namespace.
        kDescribes[] = {DKN.A, DKN.C, dkNameCreate("NS"), dkNameCreate("Phoneme")};
    const DKName role = dkDictGetName(before, DKN.S);
    if (dkDictGetName(now, DKN.S) != role) return false;
    if (role) roles_.insert(role);
    for (const DKName key : kSpoken)
      if (dkDictGet(before, key).asString() != dkDictGet(now, key).asString()) return false;
    for (const DKName key : kLeadsTo) {
      const DKObj *a = dkDictFind(before, key), *b = dkDictFind(now, key);
      if (a ? !b || !dkObjEqual(*a, *b) : b != nullptr) return false;
    }
    for (const DKName key : kDescribes)
      if (!isSameValue_(dkDictGet(before, key), dkDictGet(now, key))) return false;
    return hasSameKids(Kids(before), Kids(now), depth + 1);
  }

  // Some programs begin with the text of a page, and ask for the element that it belongs to.
  bool hasSameParents(const DKDict* before, const DKDict* now) {
    static const DKName kParents = dkNameCreate("ParentTree");
    std::map<std::int64_t, DKObj> known;
    for (const DKNumTreeEntry& each : dkNumTreeRead(dkDictGetDict(now, kParents))) known.emplace(each.key, each.value);
    const auto isSameParent = [&](const DKNumTreeEntry& entry) {
      const DKObj value = dkDocResolve(before_, entry.value), other = dkDocResolve(now_, known[entry.key]);
      if (value.type != DKType::Array) return isSameKid(entry.value, known[entry.key], 0);
      return other.type == DKType::Array && value.array->count == other.array->count &&
             std::equal(value.array->begin(), value.array->end(), other.array->begin(),
                        [&](const DKObj& a, const DKObj& b) { return isSameKid(a, b, 0); });
    };
    return std::ranges::all_of(dkNumTreeRead(dkDictGetDict(before, kParents)), isSameParent);
  }

  // What the document's own names of elements stand for: paragraphs that become artifacts are read to nobody.
  bool hasSameRoles(const DKDict* before, const DKDict* now) const {
    static const DKName kRoleMap = dkNameCreate("RoleMap");
    const DKDict *a = dkDictGetDict(before, kRoleMap), *b = dkDictGetDict(now, kRoleMap);
    for (DKName role : roles_)
      for (int i = 0; role && i < kDeepest; ++i) {
        const DKName next = dkDictGetName(a, role);
        if (dkDictGetName(b, role) != next) return false;
        role = next;
      }
    return true;
  }

  // Attributes that elements share; there may be new ones.
  bool hasSameClasses(const DKDict* before, const DKDict* now) const {
    static const DKName kClassMap = dkNameCreate("ClassMap");
    const DKDict *a = dkDictGetDict(before, kClassMap), *b = dkDictGetDict(now, kClassMap);
    return !a || std::all_of(a->begin(), a->end(), [&](const DKDictEntry& entry) {
      return isSameValue_(dkDictGet(a, entry.key), dkDictGet(b, entry.key));
    });
  }

  // One kid need not be in a list.
  struct Kids {
    explicit Kids(const DKDict* element) {
      const DKObj* stored = dkDictFind(element, DKN.K);
      if (!stored) return;
      const DKArray* list = dkDictGetArray(element, DKN.K);
      first = list ? list->items : stored;
      count = list ? list->count : 1;
    }
    const DKObj* first = nullptr;
    std::uint32_t count = 0;
  };

  bool hasSameKids(const Kids& before, const Kids& now, int depth) {
    std::uint32_t next = 0;
    for (std::uint32_t i = 0; i < before.count; ++i) {
      const DKObj& kid = before.first[i];
      if (dkDocResolve(before_, kid).isNull()) continue;
      while (next < now.count && !isSameKid(kid, now.first[next], depth)) {
        if (!isForObjects(now.first[next++], depth)) return false;
      }
      if (next++ == now.count) return false;
    }
    for (; next < now.count; ++next)
      if (!isForObjects(now.first[next], depth)) return false;
    return true;
  }

  bool isSameKid(const DKObj& before, const DKObj& now, int depth) {
    if (before.type == DKType::Ref && (now.type != DKType::Ref || before.ref != now.ref)) return false;
    const DKObj a = dkDocResolve(before_, before), b = dkDocResolve(now_, now);
    return a.type == DKType::Dict ? isSame(a.dict, b.asDict(), depth) : dkObjEqual(a, b);
  }

  // Whether an element only tells what a field or a comment is, and says nothing itself.
  bool isForObjects(const DKObj& kid, int depth) {
    const DKObj value = dkDocResolve(now_, kid);
    if (value.isNull()) return true;
    const DKDict* element = value.asDict();
    if (!element || depth > kDeepest || dkDictFind(element, DKN.MCID)) return false;
    for (const char* key : {"ActualText", "Alt", "E"})
      if (dkDictFind(element, dkNameCreate(key))) return false;
    if (element->ref && forObjects_.contains(element->ref)) return true;
    if (dkDictFind(element, dkNameCreate("Obj"))) return true;
    const Kids kids(element);
    for (std::uint32_t i = 0; i < kids.count; ++i)
      if (!isForObjects(kids.first[i], depth + 1)) return false;
    if (element->ref && kids.count > 0) forObjects_.insert(element->ref);
    return kids.count > 0;
  }

  DKDoc *before_, *now_;
  const Compare& isSameValue_;
  std::unordered_map<DKRef, bool> same_;  // elements of both, by their common number
  std::set<DKRef> forObjects_;            // new elements that only tell what objects are: many can share one
  std::set<DKName> roles_;                // that elements have
};

}  // namespace

bool dkDocSaysTheSame(DKDoc* before, DKDoc* now,
                      const std::function<bool(const DKObj& before, const DKObj& now)>& isSame) {
  return Speech(before, now, isSame).IsSame();
}
