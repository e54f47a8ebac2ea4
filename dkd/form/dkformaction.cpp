#include "dkd/form/dkformaction.h"

#include <algorithm>
#include <unordered_set>

#include "dkd/form/dkannot.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/object/dknames.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"

namespace {

constexpr std::size_t kMostActions = 100;                                    // in a chain, which can be a ring
constexpr std::int64_t kExclude = 1, kQuery = 4, kXML = 0x20, kPDF = 0x100;  // bits of Flags
const DKName kNext = dkNameCreate("Next"), kFS = dkNameCreate("FS"), kFilespec = dkNameCreate("Filespec");

struct Kind {
  std::string_view name;
  DKFormAction kind;
};
constexpr Kind kKinds[] = {{"SubmitForm", DKFormAction::Submit},
                           {"ImportData", DKFormAction::Import},
                           {"ResetForm", DKFormAction::Reset},
                           {"Hide", DKFormAction::Hide},
                           {"JavaScript", DKFormAction::JavaScript}};

DKFormAction kindOf(const DKDict* action) {
  const DKName name = dkDictGetName(action, DKN.S);
  if (!name) return DKFormAction::None;
  const auto* known = std::ranges::find(kKinds, name->view(), &Kind::name);
  return known == std::end(kKinds) ? DKFormAction::Other : known->kind;
}

// The actions of a kind, in their order.
std::vector<const DKDict*> actionsOf(const DKDict* widget, DKFormAction kind) {
  std::vector<const DKDict*> all{dkDictGetDict(widget, DKN.A)}, wanted;
  for (std::size_t i = 0; i < all.size() && i < kMostActions; ++i) {
    if (kindOf(all[i]) == kind) wanted.push_back(all[i]);
    const DKObj next = dkDictGet(all[i], kNext);
    if (next.asDict()) all.push_back(next.asDict());
    for (std::uint32_t j = 0; j < std::min<std::size_t>(dkArrayGetCount(next.asArray()), kMostActions); ++j)
      all.push_back(dkArrayGet(next.array, j).asDict());
  }
  return wanted;
}

DKFormSelection fieldsOf(const DKDict* action) {
  DKFormSelection selection;
  selection.fields = dkDictGetArray(action, DKN.Fields);
  selection.exclude = dkDictGetInt(action, DKN.Flags) & kExclude;
  return selection;
}

const DKDict* firstOf(const DKDict* widget, DKFormAction kind) {
  const std::vector<const DKDict*> actions = actionsOf(widget, kind);
  return actions.empty() ? nullptr : actions[0];
}

// A file spec, or its name alone.
std::string fileOf(const DKDict* action) {
  const DKObj file = dkDictGet(action, DKN.F);
  return std::string(file.asDict() ? dkDictGet(file.asDict(), DKN.F).asString() : file.asString());
}

DKDict* addAction(DKDict* widget, std::string_view kind, const std::vector<istr>* names) {
  DKDict* action = dkAnnotAddAction(widget, kind);
  if (!action || !names) return action;
  DKArray* fields = dkArrayCreate(action->doc, *action->pool);
  for (const istr& name : *names) dkArrayAppend(fields, DKObj(dkStringCreateText(*action->pool, name)));
  dkDictPut(action, DKN.Fields, DKObj(fields));
  if (names->empty()) dkDictPut(action, DKN.Flags, DKObj(kExclude));
  return action;
}

void putFile(DKDoc* doc, DKDict* action, DKName key, DKName kind, std::string_view name) {
  DKDict* file = dkDictCreate(doc, doc->pool);
  dkDictPut(file, key, DKObj(kind));
  dkDictPut(file, DKN.F, DKObj(dkStringCreate(doc->pool, name)));
  dkDictPut(action, DKN.F, DKObj::Ref(dkDocAddObj(doc, DKObj(file))));
}

}  // namespace

DKFormAction dkAcroFormGetActionKind(const DKDict* widget) {
  return kindOf(dkDictGetDict(widget, DKN.A));
}

bool dkAcroFormHasAction(const DKDict* widget, DKFormAction kind) {
  return firstOf(widget, kind) != nullptr;
}

DKFormFormat dkAcroFormGetSubmitFormat(const DKDict* widget) {
  const DKDict* action = firstOf(widget, DKFormAction::Submit);
  const std::int64_t flags = dkDictGetInt(action, DKN.Flags);
  return !action          ? DKFormFormat::None
         : flags & kPDF   ? DKFormFormat::PDF
         : flags & kXML   ? DKFormFormat::XML
         : flags & kQuery ? DKFormFormat::Query
                          : DKFormFormat::FDF;
}

std::string dkAcroFormGetSubmitURL(const DKDict* widget) {
  return fileOf(firstOf(widget, DKFormAction::Submit));
}

std::string dkAcroFormGetImportFile(const DKDict* widget) {
  return fileOf(firstOf(widget, DKFormAction::Import));
}

DKFormSelection dkAcroFormGetActionFields(const DKDict* widget) {
  return fieldsOf(dkDictGetDict(widget, DKN.A));
}

DKFormSelection dkAcroFormGetSubmitFieldArray(const DKDict* widget) {
  return fieldsOf(firstOf(widget, DKFormAction::Submit));
}

int dkAcroFormAddSubmitAction(DKDoc* doc, DKDict* widget, DKFormFormat format, std::string_view url,
                              const std::vector<istr>& names) {
  if (url.empty()) return vnkErrorSet(VNK_INVALID_ARGUMENT, "url invalid for add Submit Action");
  DKDict* action = addAction(widget, "SubmitForm", &names);
  if (!action) return vnkErrorOr(VNK_INVALID_ARGUMENT);
  const std::int64_t bit = format == DKFormFormat::PDF     ? kPDF
                           : format == DKFormFormat::XML   ? kXML
                           : format == DKFormFormat::Query ? kQuery
                                                           : 0;
  dkDictPut(action, DKN.Flags, DKObj(dkDictGetInt(action, DKN.Flags) | bit));
  putFile(doc, action, kFS, dkNameCreate("URL"), url);
  return 0;
}

int dkAcroFormAddResetAction(DKDoc*, DKDict* widget, const std::vector<istr>& names) {
  return addAction(widget, "ResetForm", &names) ? 0 : vnkErrorOr(VNK_INVALID_ARGUMENT);
}

int dkAcroFormAddImportAction(DKDoc* doc, DKDict* widget, std::string_view file) {
  DKDict* action = addAction(widget, "ImportData", nullptr);
  if (!action) return vnkErrorOr(VNK_INVALID_ARGUMENT);
  putFile(doc, action, DKN.Type, kFilespec, file);
  return 0;
}

void dkAcroFormRemoveAction(DKDoc* doc, DKDict* widget) {
  if (dkDictRemove(widget, DKN.A)) dkDocSetModified(doc);
}

int dkFormReset(DKDoc* doc, const DKFormSelection& selection) {
  int result = 0;
  std::unordered_set<const DKDict*> done;  // with the first widget of a field all of them are
  dkFormForEachWidget(doc, selection, [&](int, DKDict* each) {
    if (done.contains(each)) return;
    const std::vector<DKDict*> same = dkFieldGetWidgets(doc, each);
    done.insert(same.begin(), same.end());
    const int error = dkAcroFormApplyValue(doc, each, dkFieldGetValues(each, DKN.DV));
    if (error && !result) result = error;
  });
  return result;
}

int dkAcroFormExecuteResetAction(DKDoc* doc, const DKDict* widget) {
  int result = 0;
  for (const DKDict* action : actionsOf(widget, DKFormAction::Reset)) {
    const int error = dkFormReset(doc, fieldsOf(action));
    if (!result) result = error;
  }
  return result;
}

int dkAcroFormExecuteHideAction(DKDoc* doc, const DKDict* widget) {
  for (const DKDict* action : actionsOf(widget, DKFormAction::Hide)) {
    const DKObj target = dkDictGet(action, DKN.T);
    DKArray* targets = target.asArray();
    if (!targets) dkArrayAppend(targets = dkArrayCreate(doc, doc->pool), target);
    const bool hide = dkDictGet(action, DKN.H).asBool(true);
    dkFormForEachWidget(doc, {targets, false, true}, [&](int, DKDict* each) {
      const std::int64_t flags = dkDictGetInt(each, DKN.F);
      // Fields that wait for a button are often hidden altogether.
      const std::int64_t wanted = hide ? flags | DK_ANNOT_NO_VIEW : flags & ~(DK_ANNOT_NO_VIEW | DK_ANNOT_HIDDEN);
      if (wanted == flags) return;
      dkDictPut(each, DKN.F, DKObj(wanted));
      dkDocSetModified(doc);
    });
  }
  return 0;
}

std::vector<std::string> dkAcroFormGetImportPaths(DKDoc* doc, const DKDict* widget) {
  std::vector<std::string> paths;
  std::string own, folder, file;
  splitPath(vnkAbsolutePath(doc->path), own, file);
  for (const DKDict* action : actionsOf(widget, DKFormAction::Import)) {
    splitPath(fileOf(action), folder, file);
    const bool beside = !file.empty() && (folder.empty() || vnkAbsolutePath(folder) == own);
    paths.push_back(beside ? vnkPathJoin(own, file) : "");
  }
  return paths;
}

int dkAcroFormExecuteImportAction(DKDoc* doc, const std::vector<std::string>& paths) {
  for (const std::string& path : paths) {
    if (!vnkFileExists(path)) return vnkErrorSet(VNK_DOES_NOT_EXIST, "Cannot open file for Import Action");
    int filled = 0;
    std::vector<istr> refused;
    if (const int error = dkDocImportForm(doc, path, filled, refused)) return error;
  }
  return 0;
}

int dkAcroFormExecuteActions(DKDoc* doc, const DKDict* widget, const std::vector<std::string>& paths) {
  if (const int error = dkAcroFormExecuteImportAction(doc, paths)) return error;
  if (const int error = dkAcroFormExecuteResetAction(doc, widget)) return error;
  return dkAcroFormExecuteHideAction(doc, widget);
}
