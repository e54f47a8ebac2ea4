#include "dkd/form/dkfieldnames.h"

#include <algorithm>
#include <optional>
#include <unordered_map>
#include <unordered_set>

#include "dkd/file/dkstream.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkfield.h"
#include "dkd/form/dkscriptnames.h"
#include "dkd/object/dknames.h"
#include "dkd/object/dkpdfdoc.h"

namespace {

constexpr int kMostActions = 1000;  // that hang on one annotation, and can be a ring
constexpr int kDeepest = 64;        // fields within fields
constexpr std::int64_t kExclude = 1;

const DKName kNext = dkNameCreate("Next"), kHide = dkNameCreate("Hide"), kJS = dkNameCreate("JS"),
             kResetForm = dkNameCreate("ResetForm"), kSubmitForm = dkNameCreate("SubmitForm");

using Names = std::unordered_map<istr, istr>;

istr nameOf(const DKDict* field) {
  return dkString2ichar(dkDictGet(field, DKN.T).asString());
}

istr numbered(const istr& name, int number) {
  return name + u" " + utf8toistr(std::to_string(number));
}

// The actions on pages, which name fields. The changed ones are copies: a button elsewhere may share the old ones.
class ActionNames {
 public:
  /// `form` are the pages with the fields that "all" means.
  ActionNames(DKDoc* doc, const std::vector<DKRef>& form, const Names& names) : doc_(doc), form_(form), names_(names) {}

  void Rename(const std::vector<DKRef>& pages) {
    for (const DKRef ref : pages) {
      DKDict* page = dkDocGetObj(doc_, ref).asDict();
      renameOf(page);
      const DKArray* annots = dkDictGetArray(page, DKN.Annots);
      for (std::uint32_t i = 0; i < dkArrayGetCount(annots); ++i) {
        DKDict* annot = dkArrayGet(annots, i).asDict();
        // What is done when a field changes can stand above its widgets.
        for (int depth = 0; annot && depth < kDeepest; ++depth, annot = dkDictGetDict(annot, DKN.Parent)) {
          if (!done_.insert(annot).second) break;
          renameOf(annot);
        }
      }
    }
  }

 private:
  void renameOf(DKDict* owner) {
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
    changed |= change(copy, kJS, [this](const DKObj& text) { return script(text); });
    changed |= change(copy, kNext, [this](const DKObj& next) { return action(next); });
    changed |= nameAll(copy);
    return changed ? DKObj(copy) : DKObj();
  }

  DKObj target(const DKObj& value) {
    if (left_-- <= 0) return {};
    if (const DKArray* several = value.asArray())
      return each(several, [this](const DKObj& one) { return target(one); });
    const istr name = value.type == DKType::String ? renamed(dkString2ichar(value.asString())) : istr();
    return name.empty() ? DKObj() : DKObj(dkStringCreateText(doc_->pool, name));
  }

  // "person.town" follows "person".
  istr renamed(istrview name) const {
    const std::size_t end = std::min(name.find(u'.'), name.size());
    const auto known = names_.find(istr(name.substr(0, end)));
    return known == names_.end() ? istr() : known->second + istr(name.substr(end));
  }

  DKObj script(const DKObj& value) {
    std::string bytes(value.asString());
    if (const DKStream* stream = value.asStream()) {
      DKStreamData data;
      if (dkStreamDecode(stream, data) == 0) bytes = std::move(data.bytes);
    }
    const istr before = dkString2ichar(bytes);
    const istr after = dkScriptRenameFields(
        before, [this](istrview name) { return renamed(name); }, [this] { return allAsScript(); });
    return after == before ? DKObj() : DKObj(dkStringCreateText(doc_->pool, after));
  }

  istr allAsScript() {
    istr list;
    for (const istr& name : all()) list += (list.empty() ? u"" : u", ") + dkScriptQuote(name);
    return u"[" + list + u"]";
  }

  // Without names, or with those that are left out, an action is for the whole form.
  bool nameAll(DKDict* action) {
    const DKName kind = dkDictGetName(action, DKN.S);
    if (kind != kResetForm && kind != kSubmitForm) return false;
    const std::int64_t flags = dkDictGetInt(action, DKN.Flags);
    const DKArray* listed = dkDictGetArray(action, DKN.Fields);
    if (listed && !(flags & kExclude)) return false;
    std::unordered_set<istr> besides;
    for (std::uint32_t i = 0; i < dkArrayGetCount(listed); ++i) {
      const DKObj field = dkArrayGet(listed, i);
      besides.insert(field.asDict() ? dkFieldGetName(field.asDict()) : dkString2ichar(field.asString()));
    }
    besides.erase(istr());
    const auto isLeftOut = [&besides](const istr& name) {
      for (std::size_t end = name.size(); end != name.npos && end > 0; end = name.rfind(u'.', end - 1)) {
        if (besides.contains(name.substr(0, end))) return true;
      }
      return false;
    };
    DKArray* names = dkArrayCreate(doc_, doc_->pool);
    for (const istr& name : all()) {
      if (!isLeftOut(name)) dkArrayAppend(names, DKObj(dkStringCreateText(doc_->pool, name)));
    }
    dkDictPut(action, DKN.Fields, DKObj(names));
    dkDictPut(action, DKN.Flags, DKObj(flags & ~kExclude));
    return true;
  }

  // The fields that can be reset or sent.
  const std::vector<istr>& all() {
    if (all_) return *all_;
    all_.emplace();
    std::unordered_set<istr> known{istr()};
    for (const DKRef ref : form_) {
      const DKArray* annots = dkDictGetArray(dkDocGetObj(doc_, ref).asDict(), DKN.Annots);
      for (std::uint32_t i = 0; i < dkArrayGetCount(annots); ++i) {
        const DKDict* widget = dkArrayGet(annots, i).asDict();
        const DKFieldKind kind = dkAcroFormGetKind(widget);
        if (kind == DKFieldKind::None || kind == DKFieldKind::Button) continue;
        if (const istr name = dkFieldGetName(widget); known.insert(name).second) all_->push_back(name);
      }
    }
    return *all_;
  }

  DKDoc* doc_;
  const std::vector<DKRef>& form_;
  const Names& names_;
  std::unordered_set<const DKDict*> done_;
  std::optional<std::vector<istr>> all_;
  int left_ = 0;
};

// Pages whose actions name their fields by now: whoever joins a thousand files doesn't look through all of them each
// time.
struct PagesApart {
  std::unordered_set<DKRef> pages;
};

// Names that are taken, and the new ones for them.
Names freeNames(DKDoc* doc, const DKArray* known, const std::vector<DKRef>& fields) {
  std::unordered_set<istr> taken;
  for (std::uint32_t i = 0; i < dkArrayGetCount(known); ++i) taken.insert(nameOf(dkArrayGet(known, i).asDict()));
  taken.erase(istr());
  Names names;
  std::vector<istr> own;
  for (const DKRef field : fields) own.push_back(nameOf(dkDocGetObj(doc, field).asDict()));
  for (const istr& name : own) {
    if (taken.contains(name)) names[name];
  }
  taken.insert(own.begin(), own.end());
  int number = 2;
  while (std::ranges::any_of(names, [&](const auto& each) { return taken.contains(numbered(each.first, number)); }))
    ++number;
  for (auto& [old, free] : names) free = numbered(old, number);
  return names;
}

}  // namespace

void dkFormSetApart(DKDoc* doc, const std::vector<DKRef>& fields, const std::vector<DKRef>& pages) {
  const DKArray* known = dkDictGetArray(dkDictGetDict(doc->catalog, DKN.AcroForm), DKN.Fields);
  if (dkArrayGetCount(known) == 0 || fields.empty()) return;
  std::unordered_set<DKRef>& apart = dkDocCache<PagesApart>(doc).pages;
  std::vector<DKRef> before, fresh;
  for (const DKPageSlot& slot : doc->pages) {
    before.push_back(slot.ref);
    if (apart.insert(slot.ref).second) fresh.push_back(slot.ref);
  }
  ActionNames(doc, before, {}).Rename(fresh);
  const Names names = freeNames(doc, known, fields);
  for (const DKRef ref : fields) {
    DKDict* field = dkDocGetObj(doc, ref).asDict();
    if (const auto renamed = names.find(nameOf(field)); renamed != names.end())
      dkDictSetText(field, DKN.T, renamed->second);
  }
  ActionNames(doc, pages, names).Rename(pages);
  apart.insert(pages.begin(), pages.end());
}
