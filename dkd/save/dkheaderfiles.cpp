#include "dkd/save/dkheaderfiles.h"

#include <filesystem>
#include <unordered_set>

#include "dkd/document/dkdoccollection.h"
#include "dkd/save/dksave.h"
#include "dkd/security/dksecurity.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkprogress.h"

namespace {

int stamp(DKDoc* doc, HeaderFooterRun& run) {
  if (!dkDocIsAllowed(doc, DK_PERM_MODIFY)) return vnkErrorSet(VNK_NOT_AVAILABLE, "The file is protected from changes");
  if (!dkDocHasCollectionFiles(doc)) return dkDocAddHeaderFooter(doc, run, nullptr);
  const std::size_t count = dkDocGetCollectionFiles(doc).size();
  for (std::size_t i = 0; i < count; ++i) {
    if (dkDocGetCollectionFiles(doc)[i].kind != DKCollectionFile::Kind::PDF) continue;
    DKDoc* member = nullptr;
    if (const int error = dkDocOpenCollectionFile(doc, i, {}, member)) return error;
    if (const int error = stamp(member, run)) return error;
    ++run.docNumber;
  }
  return 0;
}

// The files of a portfolio count one by one.
int countDocuments(const std::string& path) {
  const VNKErrorGuard guard;
  std::unique_ptr<DKDoc> doc;
  if (dkDocOpen(path, {}, doc) || !dkDocHasCollectionFiles(doc.get())) return 1;
  int count = 0;
  for (const DKCollectionFile& file : dkDocGetCollectionFiles(doc.get()))
    count += file.kind == DKCollectionFile::Kind::PDF;
  return count;
}

std::string targetFor(const std::string& path, const std::string& folder, std::unordered_set<std::string>& taken) {
  const std::string name = std::filesystem::path(path).filename(), stem = std::filesystem::path(path).stem();
  std::string target = vnkPathJoin(folder, name);
  for (int i = 2; !taken.insert(target).second; ++i)
    target = vnkPathJoin(folder, stem + "-" + std::to_string(i) + ".pdf");
  return target;
}

int process(HeaderFooterFile& file, const std::string& target, HeaderFooterRun& run, VNKProgress* progress) {
  std::unique_ptr<DKDoc> doc;
  if (const int error = dkDocOpen(file.path, {}, doc)) return error;
  if (const int error = stamp(doc.get(), run)) return error;
  if (progress) progress->Status(1, "Saving File...");
  return dkDocSave(doc.get(), target, nullptr);
}

}  // namespace

int vnkAddHeaderFooterToFiles(std::vector<HeaderFooterFile>& files, const std::string& folder, HeaderFooterRun& run,
                              VNKProgress* progress) {
  run.docNumber = 1;
  run.docCount = 0;
  for (const HeaderFooterFile& file : files) run.docCount += countDocuments(file.path);

  std::unordered_set<std::string> taken;
  for (std::size_t i = 0; i < files.size(); ++i) {
    if (progress) {
      progress->Status(
          0, "Adding Header/Footer to File " + std::to_string(i + 1) + " of " + std::to_string(files.size()) + "...");
      if (progress->Add(progress->total() / static_cast<double>(files.size()))) return VNK_CANCEL;
    }
    HeaderFooterFile& file = files[i];
    const HeaderFooterRun before = run;
    const std::string target = targetFor(file.path, folder, taken);
    const VNKErrorGuard guard;
    file.error = process(file, target, run, progress);
    if (file.error) {
      file.message = vnkErrorMessage();
      run = before;
    } else {
      file.saved = target;
    }
    run.docNumber = before.docNumber + 1;
  }
  return 0;
}
