#include "dkd/form/dkfieldnames.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "dkd/form/dkannotlist.h"
#include "dkd/object/dknames.h"
#include "dkd/object/dkpdfdoc.h"

namespace {

constexpr int kMostActions = 1000;  // that hang on one annotation, and can be a ring

const DKName kNext = dkNameCreate("Next"), kHide = dkNameCreate("Hide");

using Names = std::unordered_map<istr, istr>;

istr nameOf(const DKDict* field) {
  return dkString2ichar(dkDictGet(field, DKN.T).asString());
}

istr numbered(const istr& name, int number) {
  return name + u" " + utf8toistr(std::to_string(number));
}

// Actions name fields. The renamed ones are copies, for a button that was there before may share the old ones.
class ActionNames {
 public:
  ActionNames(DKDoc* doc, const Names& names) : doc_(doc), names_(names) {}

  void Rename(DKDict* owner) {
    left_ = kMostActions;
    change(owner, DKN.A, [this](const DKObj& value) { return action(value); });
    const DKDict* events = dkDictGetDict(owner, DKN.AA);
    if (!events) return;
    DKDict* copy = dkDictCopy(doc_, doc_->pool, events);
    bool changed = false;
    for (const DKDictEntry& event : *events)
      changed |= change(copy, event.key, [this](const DKObj& value) { return action(value); });
    if (changed) dkDictPut(owner, DKN.AA, DKObj(copy));
  }

 private:
  // Each of these answers null when nothing is to be changed.
  template <class Function>
  bool change(DKDict* dict, DKName key, Function renamed) {
    const DKObj* old = dkDictFind(dict, key);
    const DKObj value = old ? renamed(dkDocResolve(doc_, *old)) : DKObj();
    if (value.isNull()) return false;
    dkDictPut(dict, key, value);
    return true;
  }

  template <class Function>
  DKObj each(const DKArray* array, Function renamed) {
    DKArray* copy = dkArrayCreate(doc_, doc_->pool, array->count);
    bool changed = false;
    for (const DKObj& item : *array) {
      const DKObj value = renamed(dkDocResolve(doc_, item));
      changed |= !value.isNull();
      dkArrayAppend(copy, value.isNull() ? item : value);
    }
    return changed ? DKObj(copy) : DKObj();
  }

  DKObj action(const DKObj& value) {
    if (left_-- <= 0) return {};
    if (const DKArray* several = value.asArray())
      return each(several, [this](const DKObj& one) { return action(one); });
    if (value.type != DKType::Dict) return {};
    DKDict* copy = dkDictCopy(doc_, doc_->pool, value.dict);
    const auto rename = [this](const DKObj& names) { return target(names); };
    bool changed = change(copy, DKN.Fields, rename);
    if (dkDictGet(copy, DKN.S).isName(kHide)) changed |= change(copy, DKN.T, rename);
    changed |= change(copy, kNext, [this](const DKObj& next) { return action(next); });
    return changed ? DKObj(copy) : DKObj();
  }

  // "person.town" follows "person".
  DKObj target(const DKObj& value) {
    if (left_-- <= 0) return {};
    if (const DKArray* several = value.asArray())
      return each(several, [this](const DKObj& one) { return target(one); });
    if (value.type != DKType::String) return {};
    const istr name = dkString2ichar(value.asString());
    const std::size_t end = std::min(name.find(u'.'), name.size());
    const auto known = names_.find(name.substr(0, end));
    if (known == names_.end()) return {};
    return DKObj(dkStringCreateText(doc_->pool, known->second + name.substr(end)));
  }

  DKDoc* doc_;
  const Names& names_;
  int left_ = 0;
};

}  // namespace

void dkFormRenameNewcomers(DKDoc* doc, const std::vector<DKRef>& fields, const std::vector<DKRef>& pages) {
  std::unordered_set<istr> taken;
  const DKArray* known = dkDictGetArray(dkDictGetDict(doc->catalog, DKN.AcroForm), DKN.Fields);
  for (std::uint32_t i = 0; i < dkArrayGetCount(known); ++i) taken.insert(nameOf(dkArrayGet(known, i).asDict()));
  taken.erase(istr());
  if (taken.empty()) return;
  Names names;
  std::vector<istr> own;
  for (const DKRef field : fields) own.push_back(nameOf(dkDocGetObj(doc, field).asDict()));
  for (const istr& name : own) {
    if (taken.contains(name)) names[name];
  }
  if (names.empty()) return;
  taken.insert(own.begin(), own.end());
  int number = 2;
  while (std::ranges::any_of(names, [&](const auto& each) { return taken.contains(numbered(each.first, number)); }))
    ++number;
  for (auto& [old, free] : names) free = numbered(old, number);
  for (const DKRef ref : fields) {
    DKDict* field = dkDocGetObj(doc, ref).asDict();
    if (const auto renamed = names.find(nameOf(field)); renamed != names.end())
      dkDictSetText(field, DKN.T, renamed->second);
  }
  ActionNames actions(doc, names);
  for (const DKRef ref : pages) {
    DKDict* page = dkDocGetObj(doc, ref).asDict();
    actions.Rename(page);
    const DKArray* annots = dkDictGetArray(page, DKN.Annots);
    for (std::uint32_t i = 0; i < dkArrayGetCount(annots); ++i) {
      if (DKDict* annot = dkArrayGet(annots, i).asDict()) actions.Rename(annot);
    }
  }
}
