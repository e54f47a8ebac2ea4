/*
 * Collects files, asks where to save, and builds and saves a portfolio of them while progress is
 * shown. A file is accepted when a MIME type can be found for its path. The dialog stays open when
 * no target is chosen or the work fails, so that the user can try again.
 */
#include "editor/portfolio/createcollectiondlg.h"

#include <QPushButton>

#include "dkd/document/dkportfolio.h"
#include "dkd/save/dksave.h"
#include "platform/resource.h"
#include "utils/appservices.h"
#include "utils/filedialogs.h"
#include "utils/msgbox.h"

// The files go in as they are, also those that are protected or damaged.
CreateCollectionDlg::CreateCollectionDlg(QWidget* parent)
    : CMultiFileDialog("CreatePortfolio", {.filter = kPortfolioFilter, .unopened = true}, parent) {
  Item<QPushButton>("ok")->setText(translated("Create"));
}

bool CreateCollectionDlg::IsAcceptableFile(const QString& path) const {
  return !collectionPathMimeType(path.toStdString()).empty();
}

void CreateCollectionDlg::OnOK() {
  const QString target = askSaveFile(this, translated("Save Portfolio As..."),
                                     GetDialogStartFolder() + u'/' + translated("portfolio"), kPdfFilter);
  if (target.isEmpty()) return;
  const int error = Run([&](VNKProgress& progress) {
    std::vector<std::string> files;
    for (const QString& path : GetFiles()) files.push_back(path.toStdString());
    std::unique_ptr<DKDoc> doc;
    const int failed = dkDocCreatePortfolio(files, &progress, doc);
    // A portfolio that could not be built is not saved, and its error is the one reported.
    return failed ? failed : dkDocSave(doc.get(), target.toStdString(), &progress);
  });
  if (error) return showErrorMessage(translated("The portfolio could not be made."));
  // The result is set on a yes alone; callers open the file it names.
  if (showMessage(translated("Document creation complete.\nWould you like to open the new document?"), true))
    result = target;
  End(Accepted);
}
