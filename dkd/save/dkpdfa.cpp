/*
 * Makes PDF/A files out of copies of a document, and decides whether an edited archive may go on
 * saying that it is one. The document is written into memory and opened again as a copy, on which
 * the conversion steps run in a fixed order, sharing one `DKPDFARun` and noting what they change.
 * Looking ends there and only hands over the notes, saving also writes the copy. For an edited
 * archive a change that would be seen counts as failure: then the copy is dropped, the claim is
 * usually withdrawn and the document itself is written. The reason stays in the document's cache
 * until the next such save.
 */
#include "dkd/save/dkpdfa.h"

#include <algorithm>
#include <string>

#include "dkd/document/dkdoc.h"
#include "dkd/document/dkmetadata.h"
#include "dkd/document/dkrevision.h"
#include "dkd/file/dkscan.h"
#include "dkd/file/dkserialiser.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dkappend.h"
#include "dkd/save/dkpdfarun.h"
#include "dkd/save/dksave.h"
#include "dkd/security/dksecurity.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"

namespace {

// Any kind with "PDFA" in it counts, such as GTS_PDFA1; an intent for PDF/X doesn't.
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
// Part 1 has no row with `unicode`, so whoever looks up a row by part and `unicode` must ask for
// false there. No two names share their last two characters, which the search by "2b" relies on.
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

// PDF/A-1 builds on PDF 1.4, which knows no cross-reference streams, hence the table. Without
// `touchInfo`, `dkDocWriteKeepingPDFA` writes a document directly, so a converted copy isn't
// converted a second time.
DKSaveOptions formOf(DKPDFALevel level) {
  DKSaveOptions options;
  options.touchInfo = false;
  options.form = level == DKPDFALevel::A1b ? DKSaveOptions::Form::Table : DKSaveOptions::Form::Stream;
  return options;
}

// As the file had them: what the document's colours mean.
void keepIntents(const DKDoc* file, DKDoc* copy) {
  const DKObj* intents = dkDictFind(file->catalog, DKN.OutputIntents);
  if (!intents) {
    dkDictRemove(copy->catalog, DKN.OutputIntents);
    return;
  }
  std::string text;
  // The value goes over as text, because objects of one document can't hang in another. References
  // in it still fit: the copy was opened from the same file with an addition, where numbers stay
  // the same.
  DKValueWriter().Append(text, *intents);
  dkDictPut(copy->catalog, DKN.OutputIntents, dkDocReadValue(copy, text));
}

}  // namespace

// Goes by the output intents alone, while `dkDocGetPDFALevel` goes by the claim in the metadata. A
// file that has just one of the two gets different answers from them.
bool dkDocIsPDFA(DKDoc* doc) {
  const DKArray* intents = dkDictGetArray(doc->catalog, DKN.OutputIntents);
  for (std::uint32_t i = 0; i < dkArrayGetCount(intents); ++i) {
    if (isForPDFA(dkArrayGet(intents, i).asDict())) return true;
  }
  return false;
}

// The claim in the metadata goes in any case, even if no intent speaks of PDF/A. Of the intents,
// those for other purposes stay: a list of GTS_PDFA1 and GTS_PDFX keeps the second, and a list
// that would be empty is removed.
void dkDocDropPDFAIntent(DKDoc* doc) {
  dkDocDropArchiveClaim(doc);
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
}

std::string dkPDFALevelName(DKPDFALevel level) {
  const auto found = std::ranges::find(kLevels, level, &LevelName::level);
  return found == std::end(kLevels) ? "" : found->name;
}

DKPDFALevel dkPDFALevelByName(std::string_view name) {
  for (const LevelName& each : kLevels) {
    // Each name ends with an empty text, and several end with "b". Without the minimum of two
    // characters both would give the first row, A1b.
    if (name.size() >= 2 && std::string_view(each.name).ends_with(name)) return each.level;
  }
  return DKPDFALevel::None;
}

DKPDFALevel dkDocGetPDFALevel(DKDoc* doc) {
  const DKArchiveClaim claim = dkDocGetArchiveClaim(doc);
  if (claim.part < 1 || claim.part > 3) return DKPDFALevel::None;
  // Part 1 is always A1b, whatever letter it has. For parts 2 and 3 any letter but B counts as
  // `unicode`: 2 with A or U gives A2u, 2 with B gives A2b.
  const bool unicode = claim.part > 1 && claim.conformance != 'B';
  for (const LevelName& each : kLevels) {
    if (each.part == claim.part && each.unicode == unicode) return each.level;
  }
  return DKPDFALevel::None;
}

// Notes why the conversion can't be done and returns the error, so that a step can end with this
// call. Must be called while the message still stands.
int DKPDFARun::Refuse(int page, int error) {
  const std::string reason = vnkErrorMessage();  // behind the text of its code
  // Of "code: reason" only "reason" is kept. A message without ": " is taken whole; adding 2 to
  // `npos` would wrap around to 1 and cut off its first letter.
  Note(DKPDFAChange::Impossible, page,
       utf8toistr(reason.substr(reason.find(": ") == reason.npos ? 0 : reason.find(": ") + 2)));
  return error;
}

int dkDocConvertToPDFA(DKDoc* copy, DKPDFALevel level, const std::set<int>* edited, std::vector<DKPDFAChange>& changes,
                       VNKProgress* progress, const DKPDFADraw& draw) {
  const auto found = std::ranges::find(kLevels, level, &LevelName::level);
  if (found == std::end(kLevels)) return vnkErrorSet(VNK_INVALID_ARGUMENT, "No level of PDF/A");
  DKPDFARun run{copy, level, found->part, found->unicode, edited, changes, progress, draw};
  // Comments come first, because some of them become page content that later steps have to see.
  // The catalog comes last: its colours depend on the inks and resource sets in the run, which it
  // only reads. After an error the copy is left half converted and is of no use for writing.
  for (const auto step : {dkPDFAConvertAnnots, dkPDFAConvertPages, dkPDFAConvertContent, dkPDFAConvertFonts,
                          dkPDFAConvertObjects, dkPDFAConvertCatalog}) {
    if (const int error = step(run)) return error;
  }
  return 0;
}

int dkDocWriteForPDFA(DKDoc* doc, std::string& file, VNKProgress* progress) {
  // Security chosen for the next save outweighs what the document was opened with: version 0 there
  // means that it will be saved without protection, and so isn't refused.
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

int dkDocLookPDFA(DKDoc* doc, DKPDFALevel level, std::vector<DKPDFAChange>& changes, VNKProgress* progress,
                  const DKPDFADraw& draw) {
  std::unique_ptr<DKDoc> copy;
  if (const int error = copyOf(doc, copy, progress)) return error;
  return dkDocConvertToPDFA(copy.get(), level, nullptr, changes, progress, draw);
}

int dkDocSavePDFA(DKDoc* doc, const std::string& path, DKPDFALevel level, std::vector<DKPDFAChange>& changes,
                  VNKProgress* progress, const DKPDFADraw& draw) {
  std::unique_ptr<DKDoc> copy;
  if (const int error = copyOf(doc, copy, progress)) return error;
  if (const int error = dkDocConvertToPDFA(copy.get(), level, nullptr, changes, progress, draw)) return error;
  DKSaveOptions options = formOf(level);
  options.finalSave = true;
  return dkDocSave(copy.get(), path, progress, options);
}

const DKPDFALoss& dkDocGetPDFALoss(DKDoc* doc) {
  return dkDocCache<DKPDFALoss>(doc);
}

// Mends a copy of an edited archive, if nobody sees that. `loss` becomes what would be seen.
static int keepLevel(std::string bytes, DKPDFALevel level, std::unique_ptr<DKDoc>& copy, DKPDFALoss& loss,
                     VNKProgress* progress) {
  std::vector<DKPDFAChange> changes;
  // Empty but given: the steps for comments and the catalog test only whether there is a set, and
  // by that leave alone what an edited archive must keep.
  const std::set<int> edited;
  if (const int error = dkDocOpenSource(VNKSource::FromMemory(std::move(bytes)), {}, copy)) return error;
  const int error = dkDocConvertToPDFA(copy.get(), level, &edited, changes, progress, {});
  // Only cancelling, or a copy that can't be opened, ends the save. Any other error of the
  // conversion just means that the level can't be kept, which the caller sees by the missing copy
  // while the result is 0.
  if (error == VNK_CANCEL) return error;
  // Replaced fonts and `Unseen` changes are accepted. The first of all others decides, and becomes
  // the reason that is reported.
  const auto seen = std::ranges::find_if(changes, [](const DKPDFAChange& each) {
    return each.kind == DKPDFAChange::Pictured || each.kind == DKPDFAChange::LeftOut ||
           each.kind == DKPDFAChange::Recoloured || each.kind == DKPDFAChange::Impossible;
  });
  if (seen != changes.end()) loss = {level, *seen};
  if (error || seen != changes.end()) copy.reset();
  // The caller goes on to write a file, and mustn't find the message of the failed attempt.
  vnkErrorClear();
  return 0;
}

// Three outcomes for an archive: the mended copy is written; or an unmodified document is written
// as it is, claim included; or the claim is withdrawn. Documents without a level, protected ones
// and those saved without `touchInfo` are written directly.
int dkDocWriteKeepingPDFA(DKDoc* doc, VNKOutput& out, VNKProgress* progress, const DKSaveOptions& options) {
  DKPDFALoss& loss = dkDocCache<DKPDFALoss>(doc);
  loss = {};
  const DKPDFALevel level = dkDocGetPDFALevel(doc);
  const bool sealed = doc->saveSecurity ? doc->saveSecurity->version != 0 : doc->security != nullptr;
  if (level == DKPDFALevel::None || sealed || !options.touchInfo) return dkDocWrite(doc, out, progress, options);
  const bool modified = dkDocIsModified(doc);
  VNKMemoryOutput file;
  DKSaveOptions first = options;
  first.keepClaim = true;
  first.form = DKSaveOptions::Form::Table;  // whose objects needn't be packed and unpacked
  if (const int error = dkDocWrite(doc, file, progress, first)) return error;
  std::unique_ptr<DKDoc> copy;
  DKPDFALoss reason;
  if (const int error = keepLevel(file.Take(), level, copy, reason, progress)) return error;
  // The caller's options went into the first write already. This one needs only the form that the
  // level asks for.
  if (copy) return dkDocWrite(copy.get(), out, progress, formOf(level));
  if (!modified) {  // whatever it says, nobody has made it untrue
    first.form = formOf(level).form;
    return dkDocWrite(doc, out, progress, first);
  }
  // Set only here, so that an unmodified document, which keeps its claim, reports no loss. The
  // next call changes the open document, not a copy.
  loss = reason;
  dkDocDropPDFAIntent(doc);
  return dkDocWrite(doc, out, progress, options);
}

int dkDocAppendKeepingPDFA(DKDoc* doc, VNKOutput& out, VNKProgress* progress) {
  DKPDFALoss& loss = dkDocCache<DKPDFALoss>(doc);
  loss = {};
  std::vector<DKRef> changed;
  if (const int error = dkDocGetChangedObjects(doc, changed, progress)) return error;
  const DKPDFALevel level = doc->security ? DKPDFALevel::None : dkDocGetPDFALevel(doc);
  if (level == DKPDFALevel::None) return dkDocAppend(doc, out, changed, progress);
  VNKMemoryOutput file;
  if (const int error = dkDocAppend(doc, file, changed, progress)) return error;
  std::string bytes = file.Take();
  std::unique_ptr<DKDoc> copy;
  // Passes a copy of the bytes, since they are the finished file if nothing needs mending.
  if (const int error = keepLevel(bytes, level, copy, loss, progress)) return error;
  if (!copy) {
    // Colours stay: signatures are over them.
    dkDocDropArchiveClaim(doc);
    // Asked again, because withdrawing the claim has changed the document after the first list was
    // made.
    const int error = dkDocGetChangedObjects(doc, changed, progress);
    return error ? error : dkDocAppend(doc, out, changed, progress);
  }
  // What stood in the file before was valid, and is signed: only the addition is mended, and no colour means another.
  keepIntents(doc, copy.get());
  std::vector<DKRef> mended;
  if (const int error = dkDocGetChangedObjects(copy.get(), mended, progress)) return error;
  // Drops what the conversion changed in objects that stood in the file and that nobody edited.
  // With 5 edited, 12 made since and 3 untouched, a list of 3, 5 and 12 becomes 5 and 12.
  std::erase_if(mended, [&](DKRef ref) {
    const DKXRefEntry& entry = doc->xref.entries[dkRefNumber(ref)];
    return entry.kind != DKXRefEntry::Made && !std::ranges::count(changed, ref);
  });
  if (!mended.empty()) return dkDocAppendAnew(copy.get(), doc, out, mended, progress);
  out.Write(bytes);
  return out.error();
}
