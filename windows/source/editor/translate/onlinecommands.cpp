/*
 * Carries out the menu commands that send a document to the online translation service, fetch its
 * text as XLIFF, return the translated XLIFF and download the PDF built from it. These transfers
 * share one session, service_, which ensureLogin provides beforehand and which remembers the
 * translation last worked on. Previews and final PDFs both go through downloadPdf, which saves,
 * opens and then offers a comparison with the original. Downloads land in a temporary file and are
 * copied to where the user wants them. A PDF's private dictionary can name its translation and
 * server, so work can go on in a later session.
 */
#include "editor/translate/onlinecommands.h"

#include <QDesktopServices>
#include <QFileInfo>
#include <QUrl>
#include <charconv>

#include "commandnames.h"
#include "dkd/document/dkchanges.h"
#include "editor/translate/onlinedialogs.h"
#include "editor/translate/translationsetup.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "platform/resource.h"
#include "sevo/shell/dropfiledlg.h"
#include "sevo/shell/mainframe.h"
#include "sevo/shell/wishes.h"
#include "sevo/view/view.h"
#include "talvek3/translate/transtext.h"
#include "utils/appservices.h"
#include "utils/filedialogs.h"
#include "utils/msgbox.h"
#include "utils/progress.h"
#include "utils/taskdialog.h"

namespace {

// What the service wrote into a document that it made.
std::string said(const char* key) {
  return istrtoUTF8(
      dkString2ichar(dkDictGet(dkDocGetPrivateDict(GetActiveDKDoc(), false), dkNameCreate(key)).asString()));
}
// The translation that it is.
int translationOf() {
  const std::string number = said("TargetLang");
  int translation = 0;
  // from_chars leaves translation at 0 when the text is empty, doesn't begin with a number or
  // holds one too large, so 0 means that no translation is named. What follows the digits is
  // ignored: "57x" gives 57.
  std::from_chars(number.data(), number.data() + number.size(), translation);
  return translation;
}

bool isXliff(const QString& path) {
  const QString ending = QFileInfo(path).suffix().toLower();
  return ending == "xlf" || ending == "xlif" || ending == "xliff";
}

// A finished file of the service, which goes where the user wants it.
int moveTo(const std::string& from, const QString& to) {
  const int error = vnkCopyFile(from, to.toStdString());
  // The temporary file goes even when the copy failed, so the caller has nothing to clean up and
  // just reports the error.
  vnkUnlink(from);
  return error;
}

}  // namespace

OnlineCommands::OnlineCommands(CMainFrame& frame) : frame_(frame) {
  using Me = OnlineCommands;
  Command(Cmd::ExportTextForTranslation, &Me::OnExportXliff, &Me::OnUpdateExport);
  Command(Cmd::ImportTranslatedText, &Me::OnImportXliff, &Me::OnUpdateOnline);
  Command(Cmd::DownloadTranslatedPDF, &Me::OnDownloadFinal, &Me::OnUpdateFinal);
  Command(Cmd::GoToYourAccount, &Me::OnGotoAccount, &Me::OnUpdateOnline);
  Command(Cmd::FixFontProblems, &Me::OnFontIssues, &Me::OnUpdateFontIssues);
  // The size is tested before paths[0] is read, and two files dropped together are refused. The
  // handler keeps a pointer to this object, which therefore has to live as long as the frame may
  // pass drops on.
  frame.TakeDropped(
      nullptr, [](const DroppedFiles& files) { return files.paths.size() == 1 && isXliff(files.paths[0]); },
      [this](const DroppedFiles& files) { ImportXliff(files.paths[0]); });
}

// Defined here because the header just declares OnlineService, and unique_ptr needs the complete
// type to delete it.
OnlineCommands::~OnlineCommands() = default;

// Without a server there is no such service.
void OnlineCommands::OnUpdateOnline(CCmdUI& ui) {
  ui.SetVisible(!GetOnlineAddress().isEmpty());
  ui.Enable(ui.visible());
}
void OnlineCommands::OnUpdateExport(CCmdUI& ui) {
  // This has to come first: it sets the visibility that the next line reads, and its own Enable
  // must be overridden by the narrower condition.
  OnUpdateOnline(ui);
  ui.Enable(ui.visible() && frame_.IsDocumentOpen());
}
void OnlineCommands::OnUpdateFinal(CCmdUI& ui) {
  OnUpdateOnline(ui);
  ui.Enable(ui.visible() && findTranslation() >= 0);
}
void OnlineCommands::OnUpdateFontIssues(CCmdUI& ui) {
  OnUpdateOnline(ui);
  // OnFontIssues uses service_ without testing it, so the command has to stay disabled until there
  // is a session.
  ui.Enable(ui.visible() && service_ && frame_.IsDocumentOpen() && findTranslation() >= 0);
}

int OnlineCommands::findTranslation() const {
  const int own = frame_.IsDocumentOpen() ? translationOf() : 0;
  // The open document wins over the session: if it says 57 while the session last worked on 60,
  // the result is 57. If it names no translation, 60 is used, and without a session -1.
  return own > 0 ? own : service_ ? service_->target : -1;
}

// The first time people see which account is used, and can take another one.
bool OnlineCommands::ensureLogin(const QString& server) {
  const auto addressOf = [](const QString& each) { return OnlineService(each.toStdString()).address(); };
  // With no server named, a session will do if it is at the user's own server. Otherwise both
  // addresses are compared in the form that OnlineService gives them, so different spellings of
  // one address can match.
  if (service_ && (server.isEmpty() ? !isOthers_ : addressOf(server) == service_->address())) return true;
  DovraOnlineLogin dialog(server, &frame_);
  // AutoLogin is tried only after a login has succeeded since the program began, so the first one
  // shows the dialog. When AutoLogin fails the dialog opens after all, and on Cancel the former
  // session stays.
  if (!(hasAsked_ && dialog.AutoLogin()) && dialog.DoModal() != QDialog::Accepted) return false;
  hasAsked_ = true;
  // The former session goes, and its target and stem with it. Callers that need these have to set
  // them after ensureLogin, as OnDownloadFinal does.
  service_ = std::move(dialog.service);
  isOthers_ = !server.isEmpty() && addressOf(server) != addressOf(GetOnlineAddress());
  return true;
}

// That an account is full says the service by signs in its message. Whether to try again.
bool OnlineCommands::askAboutProblem() {
  const QString message = lastErrorText();
  std::string oldest;
  // The oldest document is asked for only when the message has one of the two signs, and deleting
  // is offered only if a name comes back. The message was fetched before, so this request can't
  // replace it.
  const bool full = (message.contains("[-TMF-]") || message.contains("[-FTL-]")) &&
                    service_->GetOldestDocument(oldest) == 0 && !oldest.empty();
  vnkErrorClear();
  enum { Delete, Account, Cancel };
  std::vector<TaskChoice> choices{
      {Account, translated("Go to your Lantrove account"),
       translated("From there you can see and remove old PDFs and resolve other problems.")},
      {Cancel, translated("Cancel"), {}, true}};
  if (full) choices.insert(choices.begin(), {Delete, translated("Delete oldest PDF"), QString::fromStdString(oldest)});
  const int answer = runTaskDialog(&frame_, translated("There was a problem processing your PDF."), message, choices);
  if (answer == Account) OnGotoAccount();
  if (answer != Delete) return false;
  if (service_->DeleteOldestDocument() == 0) return true;
  showErrorMessage(translated("The document could not be deleted."));
  return false;
}

void OnlineCommands::OnExportXliff() {
  QString path;
  // The login comes last in this chain, so nobody is asked for an account when there is no file to
  // upload.
  if (!frame_.GetActiveDocument().SaveForReading(path) || path.isEmpty() || !ensureLogin()) return;
  std::vector<OnlineLanguage> languages;
  if (service_->GetLanguages(languages)) {
    service_.reset();  // the session may have ended
    return showErrorMessage(translated("Unable to get list of languages from the translation server."));
  }
  DKPage* page = dkDocGetPage(GetActiveDKDoc(), frame_.GetSevoView().GetCurrentPage());
  DovraOnlineExport dialog(languages, *service_, dkPageGetLanguage(page), &frame_);
  if (dialog.DoModal() != QDialog::Accepted) return;
  for (;;) {
    int error = 0;
    {
      CProgressDialog window(translated("Uploading Document"), &frame_);
      error = service_->UploadDocument(path.toStdString(), dialog.from, dialog.to, window.progress());
    }
    // A cancelled upload ends without a message. A failed one is tried again as long as
    // askAboutProblem returns true, which it does after deleting the oldest document.
    if (error == VNK_CANCEL) return vnkErrorClear();
    if (!error) break;
    if (!askAboutProblem()) return;
  }
  std::string made;
  if (vnkTmpName(made, "xlf") || service_->DownloadXliff(made, nullptr))
    return showErrorMessage(translated("Unable to download XLIFF"));
  // Just the last ending is dropped, so "report.v2.pdf" becomes "report.v2" followed by the
  // language in brackets.
  const QString name = QFileInfo(path).completeBaseName() + "_(" + QString::fromStdString(service_->language) + ")";
  const QString target = askSaveFile(&frame_, translated("Save XLIFF"), name, "XLIFF (*.xlf)", "xlf");
  if (target.isEmpty()) return void(vnkUnlink(made));
  if (moveTo(made, target)) return showErrorMessage(translated("Unable to download XLIFF"));
  showDone(translated("You have exported your PDF as XLIFF.\n\nTo get your translated PDF, follow these 3 steps:\n\n"
                      "1. Translate the XLIFF you just saved.\n"
                      "2. Drag && Drop your translation on to Dovra for a PDF preview.\n"
                      "3. Choose Translate > Download Final PDF.")
               .replace("&&", "&"));
  QDesktopServices::openUrl(QUrl::fromLocalFile(QFileInfo(target).absolutePath()));
}

void OnlineCommands::OnImportXliff() {
  DovraOnlineUploadXLIFF dialog(&frame_);
  if (dialog.DoModal() == QDialog::Accepted) ImportXliff(dialog.file);
}

void OnlineCommands::ImportXliff(const QString& file) {
  if (!ensureLogin(QString::fromStdString(onlineFindServer(file.toStdString())))) return;
  std::string summary;
  int error = 0;
  {
    CProgressDialog window(translated("Uploading XLIFF"), &frame_);
    error = service_->UploadXliff(file.toStdString(), summary, window.progress());
  }
  if (error) return showErrorMessage(translated("Unable to upload document"));
  const QString question = translated("%1\n\nDo you want to view the (read-only) PDF preview?");
  if (showMessage(question.arg(QString::fromStdString(summary)), true)) downloadPdf(false);
}

void OnlineCommands::OnDownloadFinal() {
  const int translation = findTranslation();
  std::string server = frame_.IsDocumentOpen() ? said("ServerUrl") : std::string();
  // When the document names no server but its translation is the session's, the session's address
  // is used. An empty one would mean the user's own server, and ensureLogin would then give up a
  // session at another.
  if (server.empty() && service_ && translation == service_->target) server = service_->address();
  if (translation < 0 || !ensureLogin(QString::fromStdString(server))) return;
  if (service_->stem.empty())
    service_->stem = QFileInfo(frame_.GetActiveDocument().GetTitle()).completeBaseName().toStdString();
  // Set after ensureLogin, which may have made a new session, and before downloadPdf, which hands
  // no translation number to the service.
  service_->target = translation;
  downloadPdf(true);
}

void OnlineCommands::OnFontIssues() {
  const std::string page = service_->GetFontPage(findTranslation());
  QDesktopServices::openUrl(QUrl::fromEncoded(QByteArray::fromStdString(page)));
}

// What the service made can be read beside what it was made from.
void OnlineCommands::askForOriginal() {
  const std::string uid = said("DocUid");
  if (uid.empty()) return;
  enum { Normal, Beside, Above };
  const int answer = runTaskDialog(
      &frame_, translated("Open Translated Document"), translated("How do you want to view the translated PDF?"),
      {{Normal, translated("Normal View"), translated("Open the document as Dovra normally does.")},
       {Beside, translated("Compare Horizontal"),
        translated("Open the original PDF and this translation side-by-side for comparison purposes.")},
       {Above, translated("Compare Vertical"),
        translated(
            "Open the original PDF and this translation stacked one above the other for comparison purposes.")}});
  if (answer == Normal) return;
  // People read its name below its pages.
  const QString original = QString::fromStdString(vnkTmpDir()) + '/' + translated("Original") + ".pdf";
  int error = 0;
  {
    CProgressDialog window(translated("Downloading Comparison Document"), &frame_);
    error = service_->DownloadOriginal(uid, original.toStdString(), window.progress());
  }
  if (error) return showErrorMessage(translated("Document Comparison"));
  Q_EMIT GetWishes().CompareWith(original, answer == Beside ? Qt::Horizontal : Qt::Vertical);
}

void OnlineCommands::downloadPdf(bool final) {
  std::string made;
  int error = vnkTmpName(made, "pdf");
  if (!error) {
    CProgressDialog window(translated(final ? "Building Final PDF" : "Building PDF Preview"), &frame_);
    error = service_->DownloadPdf(final, made, window.progress());
  }
  if (error) {
    if (!made.empty()) vnkUnlink(made);
    return showErrorMessage(translated("Unable to download PDF"));
  }
  const QString name =
      QString::fromStdString(service_->stem + '-' + service_->language + (final ? "-final" : "-preview"));
  const QString target = askSaveFile(
      &frame_, translated(final ? "Save final PDF from Lantrove" : "Save preview PDF from Lantrove"), name, kPdfFilter);
  if (target.isEmpty()) return void(vnkUnlink(made));
  if (moveTo(made, target)) return showErrorMessage(translated("Unable to download PDF"));
  // askForOriginal reads the active document, so if opening failed it would take the entries of
  // whichever one was open before.
  if (!frame_.OpenFile(target)) return;
  askForOriginal();
  if (final) CommandRouter::get().Run(Cmd::ProblemReport);
}

void OnlineCommands::OnGotoAccount() {
  // The page needs just the user's own address, so a new OnlineService will do and no login is
  // asked for.
  const std::string page = OnlineService(GetOnlineAddress().toStdString()).GetAccountPage();
  QDesktopServices::openUrl(QUrl(QString::fromStdString(page)));
}
