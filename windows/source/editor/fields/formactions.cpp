/*
 * Carries out what a form's push buttons ask for, and the commands that export, import, reset and
 * flatten the form. A button's link is followed at once; otherwise its changes to the form run as
 * one edit, with sending before or after them. Sending goes from runSubmitAction, which checks and
 * asks, to submitForm, which picks the way by format and address scheme. The commands work on the
 * active document, and those that change it go through its Edit or EditSlowly.
 */
#include "editor/fields/formactions.h"

#include <QFileInfo>
#include <QMessageBox>
#include <QPushButton>
#include <QTemporaryDir>
#include <QUrl>

#include "commandnames.h"
#include "dkd/document/dkdocoptions.h"
#include "dkd/form/dkannotmerge.h"
#include "dkd/form/dkfieldlook.h"
#include "dkd/form/dkformaction.h"
#include "dkd/form/dklink.h"
#include "dkd/security/dksecurity.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkutils.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/desktop.h"
#include "utils/filedialogs.h"
#include "utils/msgbox.h"
#include "utils/progress.h"
#include "utils/qttext.h"
#include "utils/webaccess.h"

namespace {

DocChange wholeForm() {
  // Fields may lie on any page, so the change covers them all: 5 pages give 0 to 4.
  return {DocChange::Values | DocChange::Annots, 0, dkDocGetPageCount(GetActiveDKDoc()) - 1};
}

// ---- Sending

const char* extensionOf(DKFormFormat format) {
  switch (format) {
    case DKFormFormat::FDF:
      return "fdf";
    case DKFormFormat::XML:
      return "xml";
    case DKFormFormat::PDF:
      return "pdf";
    default:
      return "txt";
  }
}

// The file that is sent. Whoever gets it needs it for longer than this call, so it goes with the program.
int exportFormForSubmit(DKDoc* doc, const DKDict* widget, DKFormFormat format, QString& path) {
  // For PDF the document's own file is sent as it lies on disk, and nothing is written. It must
  // therefore exist and be up to date; runSubmitAction sees to that, so another caller of
  // submitForm has to do the same.
  if (format == DKFormFormat::PDF) {
    path = QString::fromStdString(doc->path);
    return 0;
  }
  QTemporaryDir folder(QString::fromStdString(vnkPathJoin(vnkTmpDir(), "form-XXXXXX")));
  if (!folder.isValid()) return vnkErrorSet(VNK_SYSTEM, "%s", folder.errorString().toUtf8().constData());
  // Without this the folder would be deleted when the object goes out of scope at the return,
  // before a mail program could read the file.
  folder.setAutoRemove(false);
  path = folder.filePath(QStringLiteral("form.") + QLatin1String(extensionOf(format)));
  return dkDocExtractFormToFile(doc, path.toStdString(), format, dkAcroFormGetSubmitFieldArray(widget));
}

// Only the address counts: the rest could name other files to be sent.
int sendByMail(CMainFrame& frame, const QUrl& address, const QString& path) {
  // The path of a mailto address ends before the question mark, so a query with its own subject or
  // attachments is dropped.
  return BeginMail(&frame, {QStringLiteral("--subject"), translated("Exported Form Data"), QStringLiteral("--attach"),
                            path, QStringLiteral("mailto:") + address.path()});
}

// Documents leave out what their authors left out: "info@example.org".
QUrl submitAddress(const DKDict* widget) {
  const std::string address = dkAcroFormGetSubmitURL(widget);
  // An empty address is not completed, so that callers can still tell by isEmpty that the button
  // names no place.
  return address.empty() ? QUrl() : QUrl(QString::fromStdString(vnkCompleteAddress(address)));
}

}  // namespace

int submitForm(CMainFrame& frame, const DKDict* widget) {
  DKDoc* doc = GetActiveDKDoc();
  const DKFormFormat format = dkAcroFormGetSubmitFormat(widget);
  const QUrl address = submitAddress(widget);
  const QString scheme = address.scheme().toLower();
  if (address.isEmpty()) return vnkErrorSet(VNK_DOES_NOT_EXIST, "The button doesn't say where to send the form");
  // Other schemes, such as file, are turned down here, before any form data is written or sent.
  if (scheme != u"http" && scheme != u"https" && scheme != u"mailto")
    return vnkErrorSet(VNK_INVALID_ARGUMENT, "Forms can't be sent to '%s'", address.toString().toUtf8().constData());
  const CWebAccess web(&frame);
  // Query text for a web server is the body of the request and needs no file. The same format sent
  // by mail goes on below and is attached as form.txt.
  if (format == DKFormFormat::Query && scheme != u"mailto")
    return web.Post(
        address, QByteArray::fromStdString(dkDocExtractFormText(doc, format, dkAcroFormGetSubmitFieldArray(widget))));
  QString path;
  if (const int error = exportFormForSubmit(doc, widget, format, path)) return error;
  return scheme == u"mailto" ? sendByMail(frame, address, path)
                             : web.UploadFile(address, path, QFileInfo(path).fileName());
}

// ---- Buttons

// A document can come from anybody, and its buttons need not say what they do. Mail shows itself before it goes.
static bool mayBeSent(CMainFrame& frame, const DKDict* widget) {
  const QString host = submitAddress(widget).host();
  // Mail addresses have no host and pass without a question. So does a missing address, which
  // submitForm then reports as an error.
  if (host.isEmpty()) return true;
  const bool whole = dkAcroFormGetSubmitFormat(widget) == DKFormFormat::PDF;
  const QString question =
      (whole ? translated("Send this document to %1?") : translated("Send the values of this form to %1?")).arg(host);
  // The question itself is the key, and it holds both the host and what is sent. Having agreed to
  // send the values to one host covers neither the whole document nor another host.
  std::set<QString>& agreed = frame.GetActiveDocument().agreed;
  if (agreed.contains(question)) return true;
  QMessageBox box(QMessageBox::Question, GetApplicationTitle(), question, QMessageBox::Cancel, &frame);
  const QAbstractButton* send = box.addButton(translated("&Send"), QMessageBox::AcceptRole);
  box.exec();
  // Only a click on Send agrees; closing the box in any other way sends nothing and is not
  // remembered, so the question comes again next time.
  if (box.clickedButton() != send) return false;
  agreed.insert(question);
  return true;
}

static void runSubmitAction(CMainFrame& frame, const DKDict* widget) {
  static int told = 0;
  HideNotice(told);  // it was about the last time
  const CTalvekSevoDoc& document = frame.GetActiveDocument();
  // Checked before the user is asked, because PDF sends the saved file: changes not yet saved
  // would be missing from it, and a document without a path has no file at all.
  if (dkAcroFormGetSubmitFormat(widget) == DKFormFormat::PDF &&
      (document.IsModified() || document.GetPathName().isEmpty())) {
    showMessage(
        translated("The Document has been modified.\nYou must save the document before you can submit the form."));
  } else if (!mayBeSent(frame, widget)) {
    return;
  } else if (submitForm(frame, widget)) {
    showErrorMessage(translated("Unable to Submit Form"));
  } else {
    told = ShowNotice(translated("The Form has been successfully submitted."));
  }
}

// What is sent first was not reset yet.
void PerformButtonAction(CMainFrame& frame, DKDict* widget) {
  DKDoc* doc = GetActiveDKDoc();
  // A link ends the matter: no other action of the button is run after it.
  if (const DKLink link = dkDictReadLink(doc, widget, frame.GetSevoView().GetCurrentPage()); link.kind != DKLink::None)
    return frame.GetSevoView().FollowLink(link);
  // A web address counts only when the button has no action kind of its own.
  if (const std::string address = dkFieldGetWebAddress(widget);
      !address.empty() && dkAcroFormGetActionKind(widget) == DKFormAction::None) {
    DKLink link;
    link.kind = DKLink::URI;
    link.target = vnkCompleteAddress(address);
    return frame.GetSevoView().FollowLink(link);
  }
  const auto has = [widget](DKFormAction kind) { return dkAcroFormHasAction(widget, kind); };
  // The order matters for what is sent. A button that submits and then resets sends the filled
  // values; one that resets and then submits sends the form after the reset.
  const bool sendsFirst = dkAcroFormGetActionKind(widget) == DKFormAction::Submit;
  const bool changes = has(DKFormAction::Import) || has(DKFormAction::Reset) || has(DKFormAction::Hide);
  if (sendsFirst) runSubmitAction(frame, widget);
  std::vector<std::string> files = dkAcroFormGetImportPaths(doc, widget);
  for (std::string& file : files) {
    // An empty path means that the user has to choose the file. The answer takes the place of the
    // empty entry, so the order of the imports stays. Cancelling returns before the edit below,
    // with the form unchanged.
    if (!file.empty()) continue;
    file = askOpenFile(&frame, translated("Import form"), translated("Form data (*.fdf)")).toStdString();
    if (file.empty()) return;
  }
  // With nothing to import, reset or hide there is no edit, and that counts as done. If an edit
  // fails, the later sending is left out, so a form that was not changed as asked does not go out.
  const bool done =
      !changes || frame.GetActiveDocument().Edit(
                      "Form Action", DK_PERM_FILL_FORMS, wholeForm(),
                      [&] { return dkAcroFormExecuteActions(doc, widget, files); }, "Unable to perform Form's Action.");
  if (!sendsFirst && done && has(DKFormAction::Submit)) runSubmitAction(frame, widget);
  if (has(DKFormAction::JavaScript)) SetStatusText(translated("This button has a script. Scripts are not run here."));
}

// ---- Data as files

FormDataCommands::FormDataCommands(CMainFrame& frame) : frame_(frame) {
  Command(Cmd::ExportForm, &FormDataCommands::OnExport, &FormDataCommands::OnUpdateExport);
  Command(Cmd::ImportForm, &FormDataCommands::OnImport, &FormDataCommands::OnUpdateFill);
  Command(Cmd::ResetForm, &FormDataCommands::OnReset, &FormDataCommands::OnUpdateFill);
  Command(Cmd::FlattenForm, &FormDataCommands::OnFlatten, &FormDataCommands::OnUpdateFlatten);
}

void FormDataCommands::OnUpdateExport(CCmdUI& ui) {
  // The open document is tested first, so fields are looked for only when there is one.
  ui.Enable(frame_.IsDocumentOpen() && dkDocHasFormFields(GetActiveDKDoc()));
}

void FormDataCommands::OnUpdateFill(CCmdUI& ui) {
  OnUpdateExport(ui);
  // Only narrows what OnUpdateExport has decided: a command it left disabled stays so.
  if (ui.enabled()) ui.Enable(frame_.GetActiveDocument().CheckPermission(DK_PERM_FILL_FORMS));
}

void FormDataCommands::OnReset() {
  frame_.GetActiveDocument().Edit(
      "Reset Form", DK_PERM_FILL_FORMS, wholeForm(), [] { return dkFormReset(GetActiveDKDoc()); },
      "The form could not be reset.");
}

void FormDataCommands::OnUpdateFlatten(CCmdUI& ui) {
  OnUpdateExport(ui);
  // Flattening asks for the right to modify, not just to fill in, because it changes the pages
  // themselves.
  if (ui.enabled()) ui.Enable(frame_.GetActiveDocument().CheckPermission(DK_PERM_MODIFY));
}

void FormDataCommands::OnFlatten() {
  DocChange what = wholeForm();
  // Beyond values and annotations, the look and the text of the pages change too, so these flags
  // are added for this edit alone.
  what.what |= DocChange::Look | DocChange::Text;
  const bool done = frame_.GetActiveDocument().EditSlowly(
      "Flatten Form", DK_PERM_MODIFY, what,
      [](VNKProgress* progress) { return dkDocFlattenForm(GetActiveDKDoc(), progress); },
      "The form could not be flattened.");
  if (done) SetStatusText(translated("What was filled in is text of the pages now."));
}

void FormDataCommands::OnExport() {
  const QFileInfo file(frame_.GetActiveDocument().GetPathName());
  // Only the last suffix is cut: form.v2.pdf proposes form.v2 in the same folder. A document that
  // was never saved has no name and is proposed as Untitled.
  const QString proposed =
      file.fileName().isEmpty() ? translated("Untitled") : file.path() + u'/' + file.completeBaseName();
  const QString path = askSaveFile(&frame_, translated("Export form"), proposed,
                                   translated("Form data (*.fdf);;XML (*.xml);;Query text (*.txt)"), "fdf");
  if (path.isEmpty()) return;
  // The suffix of the chosen path decides the format, whatever filter was picked. Capitals don't
  // matter: data.XML is written as XML, and data.abc as FDF.
  const QString suffix = QFileInfo(path).suffix().toLower();
  const DKFormFormat format = suffix == u"xml"   ? DKFormFormat::XML
                              : suffix == u"txt" ? DKFormFormat::Query
                                                 : DKFormFormat::FDF;
  if (dkDocExtractFormToFile(GetActiveDKDoc(), path.toStdString(), format))
    showErrorMessage(translated("The form could not be exported."));
}

void FormDataCommands::OnImport() {
  const QString path = askOpenFile(&frame_, translated("Import form"), translated("Form data (*.fdf)"));
  if (path.isEmpty()) return;
  int filled = 0;
  std::vector<istr> refused;
  const bool done = frame_.GetActiveDocument().Edit(
      "Import Form", DK_PERM_FILL_FORMS, wholeForm(),
      [&] { return dkDocImportForm(GetActiveDKDoc(), path.toStdString(), filled, refused); },
      "The form could not be imported.");
  // Whether the edit was done is asked first, since the count is 0 after a failure too, and Edit
  // was already given the message for that.
  if (done && filled == 0)
    return (void)showMessage(translated("No field of this form has a name that the file knows."));
  // Nothing is said when all went well. With 12 filled and two refused, the message gives 12 and
  // the two names, parted by a comma.
  if (!done || refused.empty()) return;
  QStringList names;
  for (const istr& each : refused) names << toQt(each);
  showMessage(translated("%1 fields were filled in. These did not take their value: %2")
                  .arg(filled)
                  .arg(names.join(QStringLiteral(", "))));
}
