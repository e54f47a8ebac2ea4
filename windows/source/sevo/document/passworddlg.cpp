/*
 * Opens files and asks for passwords on the way. An opener is run by `askForPassword`, which
 * repeats it with each password typed for as long as it returns VNK_MISMATCH. For files that
 * opener is `openWith`: a worker thread reads first, while the caller keeps the progress window
 * alive, and then the engine opens the document on the calling thread. `openForPages` goes through
 * the same path and adds a loop of its own for the master password.
 */
#include "sevo/document/passworddlg.h"

#include <QApplication>
#include <QFileInfo>
#include <QLabel>
#include <QLineEdit>
#include <QScopeGuard>
#include <algorithm>
#include <chrono>
#include <future>
#include <thread>

#include "dkd/document/dkdoc.h"
#include "dkd/document/dksettings.h"
#include "dkd/security/dkprotection.h"
#include "dkd/security/dksecurity.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "platform/resource.h"
#include "utils/openfile.h"
#include "utils/progress.h"

PasswordDlg::PasswordDlg(int attempt, QWidget* parent) : CDialog("Password", parent) {
  Bind("password", password);
  item("again")->setVisible(attempt > 0);
  item("password")->setFocus();
}

void PasswordDlg::SetTexts(const QString& caption, const QString& prompt) {
  if (!caption.isEmpty()) setWindowTitle(caption);
  if (!prompt.isEmpty()) Item<QLabel>("prompt")->setText(prompt);
}

namespace {

// Disks can be far away, or asleep. The file is read on a thread of its own, so that the window paints meanwhile and
// takes a Stop; a read that was given up ends by itself. What is wrong with a file is told when it is opened.
int fetch(const std::string& path, VNKProgress& progress, std::shared_ptr<VNKSource>& source) {
  using namespace std::chrono_literals;
  // The thread owns the promise and a copy of the path, so it may outlive this call. Unlike one
  // from std::async, this future does not block when it is destroyed, which lets a Stop return at
  // once.
  std::promise<std::shared_ptr<VNKSource>> read;
  std::future<std::shared_ptr<VNKSource>> result = read.get_future();
  std::thread([path, read = std::move(read)]() mutable {
    vnkRemoveLeftovers(path);  // a file that a killed save was writing over is finished first
    std::shared_ptr<VNKSource> file;
    constexpr std::uint64_t kEnd = 1 << 16;  // of a large file, where the search for its parts begins
    // The length is capped by the file: 1,000,000 bytes are read from 934,464 on, but a file of
    // 10,000 bytes from 0, as the subtraction would otherwise wrap around.
    if (VNKSource::Open(path, file) == 0)
      file->Data(file->size() - std::min(file->size(), kEnd), std::min(file->size(), kEnd));
    read.set_value(std::move(file));
  }).detach();
  // A read that ends within the first 100 ms never polls; after that the window is served every 10
  // ms.
  for (auto wait = 100ms; result.wait_for(wait) != std::future_status::ready; wait = 10ms) {
    if (progress.Poll()) return vnkErrorSet(VNK_CANCEL);
  }
  source = result.get();
  return 0;
}

int openWith(const QString& path, istrview password, QWidget* window, std::unique_ptr<DKDoc>& doc) {
  QApplication::setOverrideCursor(Qt::WaitCursor);
  const auto restore = qScopeGuard([] { QApplication::restoreOverrideCursor(); });
  CProgressDialog progress(translated("Loading..."), window);
  // Declared after `progress` and so destroyed before it, while the object that `openProgress`
  // points to still exists.
  const DKSettingsScope settings;
  dkSettings().openProgress = &progress.progress();
  std::shared_ptr<VNKSource> source;
  NoteOpening(path);
  if (const int error = fetch(path.toStdString(), progress.progress(), source)) return error;
  // `openPagesFile` gets the path, not the bytes, so a file that gave no source is tried again
  // there and yields its own error.
  if (!source || IsImageFile(path)) return openPagesFile(path, password, doc);
  if (const int error = dkDocOpenSource(std::move(source), password, doc)) return error;
  // The engine was given only a source, so the path has to be added here.
  doc->path = path.toStdString();
  return 0;
}

}  // namespace

int openWithPassword(const QString& path, QWidget* window, std::unique_ptr<DKDoc>& doc, istrview password) {
  if (!vnkFileExists(path.toStdString())) return vnkErrorSet(VNK_OPEN_FAILED, "File does not exist");
  const auto open = [&](istrview word) { return openWith(path, word, window, doc); };
  return askForPassword(QFileInfo(path).fileName(), window, open, password);
}

int askForPassword(const QString& name, QWidget* window, const std::function<int(istrview password)>& open,
                   istrview password) {
  int error = open(password);
  // Only a mismatch asks again; any other error goes straight to the caller. The first dialog has
  // attempt 0 even if a given `password` has just failed, so it doesn't speak of a wrong one.
  for (int attempt = 0; error == VNK_MISMATCH; ++attempt) {
    PasswordDlg dialog(attempt, window);
    dialog.SetTexts(dialog.windowTitle() + QStringLiteral(" - ") + name, {});
    if (dialog.DoModal() != QDialog::Accepted) return vnkErrorSet(VNK_CANCEL);
    error = open(dialog.password.toStdU16String());
  }
  return error;
}

int openForPages(const QString& path, QWidget* window, std::unique_ptr<DKDoc>& doc) {
  if (const int error = openWithPassword(path, window, doc)) return error;
  // Both permissions are needed; if one is missing, only owner access or Cancel ends the loop
  // below.
  if (dkDocIsAllowed(doc.get(), DK_PERM_COPY) && dkDocIsAllowed(doc.get(), DK_PERM_MODIFY)) return 0;
  for (int attempt = 0; !dkDocHasOwnerAccess(doc.get()); ++attempt) {
    PasswordDlg dialog(attempt, window);
    dialog.SetTexts(translated("Master Password") + QStringLiteral(" - ") + QFileInfo(path).fileName(),
                    translated("Enter the password that allows this document to be copied and changed."));
    if (dialog.DoModal() != QDialog::Accepted) {
      // The document is already open here, so it is dropped lest the caller use it despite the
      // error.
      doc.reset();
      return vnkErrorSet(VNK_PERMISSION, "The document may not be copied and changed");
    }
    const istr password = dialog.password.toStdU16String();
    if (dkDocCheckOwnerPassword(doc.get(), password)) doc->password = password;
  }
  return 0;
}
