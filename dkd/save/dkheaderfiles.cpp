/*
 * Stamps headers and footers on a list of files and saves the results under distinct names in one
 * folder. A first pass opens the files to count their documents, so the total is known before
 * stamping begins. The HeaderFooterRun then passes from file to file and carries the running
 * numbers. A failed file is recorded and its numbers taken back, while cancelling ends the run.
 */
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

// A portfolio is not stamped itself; its PDF members are, by recursion, and docNumber moves on
// after each. For a plain document the caller moves it on.
int stamp(DKDoc* doc, HeaderFooterRun& run, VNKProgress* progress) {
  if (!dkDocIsAllowed(doc, DK_PERM_MODIFY)) return vnkErrorSet(VNK_NOT_AVAILABLE, "The file is protected from changes");
  if (!dkDocHasCollectionFiles(doc)) return dkDocAddHeaderFooter(doc, run, progress);
  const std::size_t count = dkDocGetCollectionFiles(doc).size();
  for (std::size_t i = 0; i < count; ++i) {
    if (dkDocGetCollectionFiles(doc)[i].kind != DKCollectionFile::Kind::PDF) continue;
    DKDoc* member = nullptr;
    if (const int error = dkDocOpenCollectionFile(doc, i, {}, member)) return error;
    if (const int error = stamp(member, run, progress)) return error;
    ++run.docNumber;
  }
  return 0;
}

// The files of a portfolio count one by one.
int countDocuments(const std::string& path) {
  const VNKErrorGuard guard;
  std::unique_ptr<DKDoc> doc;
  // A file that cannot be opened counts as one document; its error is reported later, when process
  // opens it again.
  if (dkDocOpen(path, {}, doc) || !dkDocHasCollectionFiles(doc.get())) return 1;
  int count = 0;
  for (const DKCollectionFile& file : dkDocGetCollectionFiles(doc.get()))
    count += file.kind == DKCollectionFile::Kind::PDF;
  return count;
}

int process(HeaderFooterFile& file, const std::string& target, HeaderFooterRun& run, VNKProgress* progress) {
  // How far a step is says nothing about the whole run.
  VNKProgress step;
  // Passes on just the question whether to cancel.
  if (progress) step.SetCallbacks({{}, {}, [progress] { return progress->CheckCancel(); }});
  std::unique_ptr<DKDoc> doc;
  if (const int error = dkDocOpen(file.path, {}, doc)) return error;
  if (const int error = stamp(doc.get(), run, &step)) return error;
  if (progress) progress->Status(1, "Saving File...");
  return dkDocSave(doc.get(), target, &step);
}

}  // namespace

std::vector<std::string> vnkHeaderFileNames(const std::vector<HeaderFooterFile>& files, const std::string& folder) {
  namespace fs = std::filesystem;
  std::unordered_set<std::string> wished, given;
  for (const HeaderFooterFile& file : files) wished.insert(fs::path(file.path).filename());
  std::vector<std::string> names(files.size());
  // Files that already lie in the folder choose first and so keep their names; the others must
  // give way.
  for (const bool inside : {true, false}) {
    for (std::size_t i = 0; i < files.size(); ++i) {
      const fs::path path = files[i].path;
      std::error_code none;
      // With an empty or missing folder the comparison fails and gives false, so the files are
      // named in the second round.
      if (fs::equivalent(path.parent_path(), folder, none) != inside) continue;
      names[i] = path.filename();
      // A numbered name must also avoid the names of other input files; the file's own name is not
      // tested for that, being always among them. With a.pdf taken and a-2.pdf in the list, the
      // result is a-3.pdf.
      for (int number = 2; given.contains(names[i]) || (number > 2 && wished.contains(names[i])); ++number)
        names[i] = path.stem().string() + "-" + std::to_string(number) + ".pdf";
      given.insert(names[i]);
    }
  }
  return names;
}

int vnkAddHeaderFooterToFiles(std::vector<HeaderFooterFile>& files, const std::string& folder, HeaderFooterRun& run,
                              VNKProgress* progress) {
  run.docNumber = 1;
  run.docCount = 0;
  std::vector<int> counts;
  for (const HeaderFooterFile& file : files) run.docCount += counts.emplace_back(countDocuments(file.path));

  const std::vector<std::string> names = vnkHeaderFileNames(files, folder);
  for (std::size_t i = 0; i < files.size(); ++i) {
    if (progress) {
      progress->Status(0, "Adding Header/Footer to File %zu of %zu...", i + 1, files.size());
      if (progress->CheckCancel()) return VNK_CANCEL;
    }
    HeaderFooterFile& file = files[i];
    // Kept to undo the numbers that a failing file had used before it failed.
    const HeaderFooterRun before = run;
    const std::string target = vnkPathJoin(folder, names[i]);
    const VNKErrorGuard guard;
    const int error = process(file, target, run, progress);
    if (error == VNK_CANCEL) return error;
    if (error) {
      file.error = error;
      file.message = vnkErrorMessage();
      run = before;
    } else {
      file.saved = target;
    }
    // Set from the count, whether the file succeeded or not: from 3, a portfolio of two leads to
    // 5. This keeps docNumber in step with docCount.
    run.docNumber = before.docNumber + counts[i];
    if (progress) progress->Add(progress->total() / static_cast<double>(files.size()));
  }
  return 0;
}
