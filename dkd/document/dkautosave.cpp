#include "dkd/document/dkautosave.h"

#include "dkd/document/dkdoc.h"
#include "dkd/file/dksave.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkhold.h"

namespace {

// The copy that a document wrote; it goes with the document.
struct AutosaveCopy {
  std::string path;
  std::shared_ptr<void> hold;  // tells other windows that this one is alive
  ~AutosaveCopy() {
    if (!path.empty()) vnkUnlink(path);
  }
};

// Documents of one name in different folders have different copies. FNV-1a: the name must be the same in every run.
std::string pathHash(std::string_view path) {
  std::uint64_t hash = 0xCBF29CE484222325;
  for (const char c : path) hash = (hash ^ static_cast<unsigned char>(c)) * 0x100000001B3;
  std::string text;
  for (int shift = 60; shift >= 0; shift -= 4) text += "0123456789abcdef"[hash >> shift & 15];
  return text;
}

}  // namespace

std::string dkDocAutosavePath(const std::string& path) {
  const std::string place = vnkStateFolder("autosave");
  if (place.empty()) return {};
  std::string folder, name, stem, extension;
  splitPath(path, folder, name);
  splitExtension(name, stem, extension);
  // The longest file name has 255 bytes.
  return vnkPathJoin(place, stem.substr(0, 200) + "-" + pathHash(vnkAbsolutePath(path)) + "(autosave).pdf");
}

int dkDocAutosave(DKDoc* doc, const std::string& path, VNKProgress* progress) {
  const std::string copy = dkDocAutosavePath(path);
  if (copy.empty()) return vnkErrorSet(VNK_CREATE_FAILED, "No folder for the copy of '%s'", path.c_str());
  const DKModifyLock lock(doc);
  VNKFileReplacement file;
  if (const int error = file.Open(copy)) return error;
  DKSaveOptions options;
  options.touchInfo = false;
  if (const int error = dkDocWrite(doc, file, progress, options)) return error;
  if (const int error = file.Commit()) return error;
  AutosaveCopy& record = dkDocCache<AutosaveCopy>(doc);
  record.path = copy;
  record.hold = vnkHoldFile(copy);
  return 0;
}

void dkDocPassAutosave(DKDoc* from, DKDoc* to) {
  AutosaveCopy &one = dkDocCache<AutosaveCopy>(from), &other = dkDocCache<AutosaveCopy>(to);
  std::swap(one.path, other.path);
  std::swap(one.hold, other.hold);
}

bool dkDocHasNewerAutosave(const std::string& path) {
  const VNKErrorGuard guard;
  const std::string copy = dkDocAutosavePath(path);
  std::int64_t ofCopy = 0, ofDocument = 0;
  return !copy.empty() && vnkHoldFile(copy) && vnkFileModTime(copy, ofCopy) == 0 &&
         vnkFileModTime(path, ofDocument) == 0 && ofDocument < ofCopy;
}

void dkDocRemoveAutosave(const std::string& path) {
  const std::string copy = dkDocAutosavePath(path);
  if (!copy.empty()) vnkUnlink(copy);
}
