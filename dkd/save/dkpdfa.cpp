#include "dkd/save/dkpdfa.h"

#include <algorithm>
#include <string>

#include "dkd/document/dkdoc.h"
#include "dkd/document/dkmetadata.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dkpdfarun.h"
#include "dkd/save/dksave.h"
#include "dkd/security/dksecurity.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"

namespace {

bool isForPDFA(const DKDict* intent) {
  const DKName kind = dkDictGetName(intent, DKN.S);
  return kind && kind->view().find("PDFA") != std::string_view::npos;
}

struct LevelName {
  DKPDFALevel level;
  const char* name;
  int part;
  bool unicode;
};
constexpr LevelName kLevels[] = {{DKPDFALevel::A1b, "PDF/A-1b", 1, false},
                                 {DKPDFALevel::A2b, "PDF/A-2b", 2, false},
                                 {DKPDFALevel::A2u, "PDF/A-2u", 2, true},
                                 {DKPDFALevel::A3b, "PDF/A-3b", 3, false},
                                 {DKPDFALevel::A3u, "PDF/A-3u", 3, true}};

int copyOf(DKDoc* doc, std::unique_ptr<DKDoc>& copy, VNKProgress* progress) {
  std::string file;
  const int error = dkDocWriteForPDFA(doc, file, progress);
  return error ? error : dkDocOpenSource(VNKSource::FromMemory(std::move(file)), {}, copy);
}

}  // namespace

bool dkDocIsPDFA(DKDoc* doc) {
  const DKArray* intents = dkDictGetArray(doc->catalog, DKN.OutputIntents);
  for (std::uint32_t i = 0; i < dkArrayGetCount(intents); ++i) {
    if (isForPDFA(dkArrayGet(intents, i).asDict())) return true;
  }
  return false;
}

void dkDocDropPDFAIntent(DKDoc* doc) {
  if (!dkDocIsPDFA(doc)) return;
  const DKArray* old = dkDictGetArray(doc->catalog, DKN.OutputIntents);
  DKArray* kept = dkArrayCreate(doc, doc->pool, old->count);
  for (std::uint32_t i = 0; i < old->count; ++i) {
    if (!isForPDFA(dkArrayGet(old, i).asDict())) dkArrayAppend(kept, old->items[i]);
  }
  if (kept->count)
    dkDictPut(doc->catalog, DKN.OutputIntents, DKObj(kept));
  else
    dkDictRemove(doc->catalog, DKN.OutputIntents);

  dkDocDropArchiveClaim(doc);
}

std::string dkPDFALevelName(DKPDFALevel level) {
  const auto found = std::ranges::find(kLevels, level, &LevelName::level);
  return found == std::end(kLevels) ? "" : found->name;
}

DKPDFALevel dkPDFALevelByName(std::string_view name) {
  for (const LevelName& each : kLevels) {
    if (name.size() >= 2 && std::string_view(each.name).ends_with(name)) return each.level;
  }
  return DKPDFALevel::None;
}

DKPDFALevel dkDocGetPDFALevel(DKDoc* doc) {
  const DKArchiveClaim claim = dkDocGetArchiveClaim(doc);
  if (claim.part < 1 || claim.part > 3) return DKPDFALevel::None;
  const bool unicode = claim.part > 1 && claim.conformance != 'B';
  for (const LevelName& each : kLevels) {
    if (each.part == claim.part && each.unicode == unicode) return each.level;
  }
  return DKPDFALevel::None;
}

int DKPDFARun::Refuse(int page, int error) {
  const std::string reason = vnkErrorMessage();  // behind the text of its code
  Note(DKPDFAChange::Impossible, page,
       utf8toistr(reason.substr(reason.find(": ") == reason.npos ? 0 : reason.find(": ") + 2)));
  return error;
}

int dkDocConvertToPDFA(DKDoc* copy, DKPDFALevel level, const std::set<int>* edited, std::vector<DKPDFAChange>& changes,
                       VNKProgress* progress) {
  const auto found = std::ranges::find(kLevels, level, &LevelName::level);
  if (found == std::end(kLevels)) return vnkErrorSet(VNK_INVALID_ARGUMENT, "No level of PDF/A");
  DKPDFARun run{copy, level, found->part, found->unicode, edited, changes, progress};
  for (const auto step :
       {dkPDFAConvertAnnots, dkPDFAConvertContent, dkPDFAConvertFonts, dkPDFAConvertObjects, dkPDFAConvertCatalog}) {
    if (const int error = step(run)) return error;
  }
  return 0;
}

int dkDocWriteForPDFA(DKDoc* doc, std::string& file, VNKProgress* progress) {
  const bool sealed = doc->saveSecurity ? doc->saveSecurity->version != 0 : doc->security != nullptr;
  if (sealed)
    return vnkErrorSet(VNK_TYPE_CHECK,
                       "This document is Encrypted, please remove the encryption before saving as PDF/A");
  VNKMemoryOutput out;
  DKSaveOptions options;
  options.touchInfo = false;
  options.finalSave = true;
  options.alone = true;
  const int error = dkDocWrite(doc, out, progress, options);
  if (!error) file = out.Take();
  return error;
}

int dkDocLookPDFA(DKDoc* doc, DKPDFALevel level, std::vector<DKPDFAChange>& changes, VNKProgress* progress) {
  std::unique_ptr<DKDoc> copy;
  if (const int error = copyOf(doc, copy, progress)) return error;
  return dkDocConvertToPDFA(copy.get(), level, nullptr, changes, progress);
}

int dkDocSavePDFA(DKDoc* doc, const std::string& path, DKPDFALevel level, std::vector<DKPDFAChange>& changes,
                  VNKProgress* progress) {
  std::unique_ptr<DKDoc> copy;
  if (const int error = copyOf(doc, copy, progress)) return error;
  if (const int error = dkDocConvertToPDFA(copy.get(), level, nullptr, changes, progress)) return error;
  DKSaveOptions options;
  options.touchInfo = false;
  options.finalSave = true;
  options.form = level == DKPDFALevel::A1b ? DKSaveOptions::Form::Table : DKSaveOptions::Form::Stream;
  return dkDocSave(copy.get(), path, progress, options);
}
