/*
 * Puts a copy of an open document into the state folder in two steps: the content is laid out on
 * the calling thread, then a background task writes it to disk with a note beside it that names
 * the original. Collecting the result also takes over a hold on the file. That hold tells the
 * copies of live windows from those of broken-off sessions: a copy that can be held counts as
 * abandoned, and may be offered, overwritten or removed. The record of all this sits in the
 * document's cache, and its destructor deletes the files.
 */
#include "dkd/document/dkautosave.h"

#include <algorithm>
#include <cstring>
#include <future>
#include <utility>

#include "dkd/document/dkdoc.h"
#include "dkd/save/dksave.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkhold.h"
#include "global/vnklater.h"

namespace {

constexpr char kNote[] = ".path";  // ends the name of the file beside a copy that says whose it is
constexpr int kWindows = 20;       // on one file, each with a copy of its own

void removeCopy(const std::string& copy) {
  vnkUnlink(copy);
  vnkUnlink(copy + kNote);
}

// What the background task hands back. The reason travels as text, so that dkDocAutosaveEnd can
// set the error anew for its own caller.
struct Written {
  int error = 0;
  std::string reason;
  std::shared_ptr<void> hold;  // tells other windows that this one is alive
};

// The copy that a document wrote; it goes with the document.
struct AutosaveCopy {
  std::string original, path;
  std::shared_ptr<void> hold;
  std::string former;  // under the name that the document had before, until the new one is written
  std::future<Written> writing;

  AutosaveCopy() = default;
  ~AutosaveCopy() {
    // The task may still be creating the files; removed before it ends, they would come back and
    // stay.
    if (writing.valid()) writing.wait();
    for (const std::string& each : {path, former}) {
      if (!each.empty()) removeCopy(each);
    }
  }
};

// Runs on the background thread. The note follows only once the copy is committed, so a failed
// write leaves no new note. A document without a file gets none, and dkDocListNewerAutosaves,
// which goes by notes, doesn't list it.
Written writeCopy(VNKLaterOutput& content, const std::string& copy, const std::string& original) {
  const auto write = [&] {
    VNKFileReplacement file;
    if (const int error = file.Open(copy)) return error;
    if (const int error = content.WriteTo(file)) return error;
    if (const int error = file.Commit()) return error;
    return original.empty() ? 0 : vnkWriteFile(copy + kNote, vnkAbsolutePath(original));
  };
  if (const int error = write()) return {error, vnkErrorMessage(), {}};
  return {0, {}, vnkHoldFile(copy)};
}

// The first place where no other window has its copy. What a session left that broke off was offered when the document
// was opened.
std::string freePlace(const std::string& path) {
  const VNKErrorGuard guard;
  for (int window = 1; window <= kWindows; ++window) {
    const std::string copy = dkDocAutosavePath(path, window);
    // The hold taken here is only a test and is dropped at once. With windows 1 and 2 alive, the
    // third name is returned; with all 20 taken, the result is empty and dkDocAutosaveBegin
    // reports an error.
    if (!vnkFileExists(copy) || vnkHoldFile(copy)) return copy;
  }
  return {};
}

}  // namespace

// Cutting the stem to 200 bytes leaves 55 for the dash, the hash, a mark of up to 17 bytes as in
// "(autosave 20).pdf", and the 5 of the note's ending.
std::string dkDocAutosavePath(const std::string& path, int window) {
  const std::string place = vnkStateFolder("autosave");
  if (place.empty()) return {};
  std::string folder, name, stem, extension;
  splitPath(path, folder, name);
  splitExtension(name, stem, extension);
  // The longest file name has 255 bytes.
  const std::string mark = window > 1 ? "(autosave " + std::to_string(window) + ").pdf" : "(autosave).pdf";
  if (path.empty()) return vnkPathJoin(place, "new" + mark);
  // Documents of one name in different folders have different copies.
  return vnkPathJoin(place, stem.substr(0, 200) + "-" + vnkPathHash(vnkAbsolutePath(path)) + mark);
}

int dkDocAutosaveBegin(DKDoc* doc, const std::string& path, VNKProgress* progress) {
  AutosaveCopy& record = dkDocCache<AutosaveCopy>(doc);
  // The hold is up to date only after this. An error of the previous write comes out here and
  // nothing new is begun; the call after that gets past it.
  if (const int error = dkDocAutosaveEnd(doc)) return error;
  // Its own held copy would look taken to freePlace, so the document goes back to it directly.
  // Another name, or a hold that could not be had, leads to a new search.
  const bool again = record.hold && record.original == path;
  const std::string copy = again ? record.path : freePlace(path);
  if (copy.empty()) return vnkErrorSet(VNK_CREATE_FAILED, "No folder for the copy of '%s'", path.c_str());
  const DKModifyLock lock(doc);
  DKSaveOptions options;
  options.touchInfo = false;
  // Shared, because the task goes on using the content after this function has returned.
  const auto content = std::make_shared<VNKLaterOutput>();
  if (const int error = dkDocWrite(doc, *content, progress, options)) return error;
  if (record.path != copy) record.former = std::exchange(record.path, copy);
  record.original = path;
  record.writing = std::async(std::launch::async, [content, copy, path] { return writeCopy(*content, copy, path); });
  return 0;
}

bool dkDocAutosaveIsBusy(DKDoc* doc) {
  // A finished write that nobody has collected is not busy, but its result still waits for
  // dkDocAutosaveEnd.
  const AutosaveCopy& record = dkDocCache<AutosaveCopy>(doc);
  return record.writing.valid() && record.writing.wait_for(std::chrono::seconds(0)) != std::future_status::ready;
}

int dkDocAutosaveEnd(DKDoc* doc) {
  AutosaveCopy& record = dkDocCache<AutosaveCopy>(doc);
  if (!record.writing.valid()) return 0;
  // This empties the future, which is why an error is reported once and the next call returns 0.
  Written written = record.writing.get();
  if (written.error) return vnkErrorSet(written.error, "%s", written.reason.c_str());
  // Reached only when the new copy is on disk. After an error the former copy stays, so there is
  // still something to recover.
  record.hold = std::move(written.hold);
  if (!record.former.empty()) removeCopy(std::exchange(record.former, {}));
  return 0;
}

int dkDocAutosave(DKDoc* doc, const std::string& path, VNKProgress* progress) {
  const int error = dkDocAutosaveBegin(doc, path, progress);
  return error ? error : dkDocAutosaveEnd(doc);
}

// Everything is swapped, not just copied: `from` then removes what the other had when it goes, and
// not the copy still in use. A running write is not disturbed, since the task has its own values.
void dkDocPassAutosave(DKDoc* from, DKDoc* to) {
  AutosaveCopy &one = dkDocCache<AutosaveCopy>(from), &other = dkDocCache<AutosaveCopy>(to);
  std::swap(one.original, other.original);
  std::swap(one.path, other.path);
  std::swap(one.hold, other.hold);
  std::swap(one.former, other.former);
  std::swap(one.writing, other.writing);
}

void dkDocRemoveOldAutosaves(const std::string& path) {
  const VNKErrorGuard guard;
  for (int window = 1; window <= kWindows; ++window) {
    const std::string copy = dkDocAutosavePath(path, window);
    if (vnkHoldFile(copy)) removeCopy(copy);  // those of open windows are held
  }
}

bool dkDocHasNewerAutosave(const std::string& path, std::string& copy) {
  const VNKErrorGuard guard;
  std::int64_t ofDocument = 0, ofCopy = 0;
  // Without a path the document's time stays 0, so a copy with any later time counts as newer. A
  // named document whose time can't be read has nothing to offer.
  if (!path.empty() && vnkFileModTime(path, ofDocument)) return false;
  for (int window = 1; window <= kWindows; ++window) {
    copy = dkDocAutosavePath(path, window);
    // The lowest window number wins, not the latest copy, and equal times don't count as newer. On
    // failure `copy` still holds the last path tried.
    if (vnkHoldFile(copy) && vnkFileModTime(copy, ofCopy) == 0 && ofDocument < ofCopy) return true;
  }
  return false;
}

std::vector<std::string> dkDocListNewerAutosaves() {
  const VNKErrorGuard guard;
  std::vector<std::string> documents;
  const std::string place = vnkStateFolder("autosave");
  if (place.empty()) return documents;
  for (const std::string& note : vnkListFiles(place, std::string("*") + kNote, false)) {
    std::string path, copy;
    // A note whose copy is gone is cleared away. Several windows may have left notes for one
    // document, hence the search before it is added.
    if (!vnkFileExists(note.substr(0, note.size() - std::strlen(kNote))))
      vnkUnlink(note);
    else if (vnkReadFile(note, path) == 0 && !path.empty() && dkDocHasNewerAutosave(path, copy) &&
             std::find(documents.begin(), documents.end(), path) == documents.end())
      documents.push_back(path);
  }
  return documents;
}

void dkDocRefuseAutosave(const std::string& copy) {
  const VNKErrorGuard guard;
  // Only the note goes, so this copy no longer gets its document listed, while
  // dkDocHasNewerAutosave looks at the copies themselves and still finds it.
  vnkUnlink(copy + kNote);
}
