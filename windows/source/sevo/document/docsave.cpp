// Saving: the questions before it, the backup, the new file, and its reading back.
#include <QFileInfo>
#include <QMessageBox>
#include <QPushButton>
#include <QScopedValueRollback>
#include <algorithm>

#include "commandnames.h"
#include "corvan2/doc/dkflightcheck.h"
#include "corvan2/doc/replace/vnkredact.h"
#include "dkd/document/dkautosave.h"
#include "dkd/document/dkdoc.h"
#include "dkd/document/dkdoccollection.h"
#include "dkd/document/dkrespages.h"
#include "dkd/document/dksettings.h"
#include "dkd/form/dkapproval.h"
#include "dkd/save/dklayoutless.h"
#include "dkd/save/dkpdfa.h"
#include "dkd/save/dkredact.h"
#include "dkd/security/dkprotection.h"
#include "dkd/security/dksecurity.h"
#include "dkd/security/dksign.h"
#include "global/vnkbackup.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkprogress.h"
#include "platform/busy.h"
#include "platform/command.h"
#include "platform/resource.h"
#include "sevo/document/docrestrictions.h"
#include "sevo/document/docsignatures.h"
#include "sevo/document/document.h"
#include "sevo/document/restrictions.h"
#include "sevo/document/securitydlg.h"
#include "utils/appservices.h"
#include "utils/filedialogs.h"
#include "utils/msgbox.h"
#include "utils/pagenumber.h"
#include "utils/prefs.h"
#include "utils/progress.h"
#include "utils/taskdialog.h"

namespace {

// The bytes that a file holds now, which stay readable when another file takes its place.
std::shared_ptr<VNKSource> holdContent(const std::string& path) {
  const VNKErrorGuard guard;
  std::shared_ptr<VNKSource> source;
  if (vnkFileExists(path)) VNKSource::Open(path, source);
  return source;
}

// Text that has no room is not seen in the file. False when the user wants to see to it, or has stopped the search.
// Documents can ask for the check, too.
bool checkBeforeSave(DKDoc* doc, QWidget* window) {
  // True lets the save go on. When the check isn't wanted, or its command is disabled, nothing is
  // searched at all.
  const bool wanted = GetTalvekPreferences().checkForOverset || GetDocUserRestriction("FlightCheckDocs");
  if (!wanted || GetRestrictions().IsDisabled("OnFlightCheck")) return true;
  std::vector<DKFlightCheckItem> items;
  {
    CProgressDialog progress(translated("Preparing to Save"), window);
    const int error = dkFlightCheckRun(doc, true, &progress.progress(), items);
    vnkErrorClear();  // a page that can't be checked can be saved all the same
    if (error == VNK_CANCEL) return false;
  }
  const bool hides =
      std::any_of(items.begin(), items.end(), [](const auto& item) { return item.kind == DKFlightCheckItem::Overset; });
  if (!hides) return true;
  // True opens the problem report and holds the save back, false saves in spite of the findings,
  // and an empty answer saves nothing either: the comparison below holds for a given false alone.
  const std::optional<bool> looks = showTextProblemsTaskDlg(window);
  if (looks.value_or(false)) CommandRouter::get().Run(Cmd::ProblemReport);
  return looks == false;
}

// An edited file for archives may have got something that its level doesn't allow.
void tellLostLevel(DKDoc* doc, const DKPDFALoss& loss) {
  constexpr std::pair<const char*, const char*> kReasons[] = {
      {"transparent object", "it has a transparent object."},
      {"transparent comment", "it has a transparent comment."},
      {"attachment", "it has an attachment."},
      {"script", "it has a script."},
      {"action", "a link or a bookmark runs something."},
      {"action of a field", "a field runs something."},
      {"hidden comment", "it has a hidden comment."},
      {"hidden field", "it has a hidden field."},
  };
  if (loss.level == DKPDFALevel::None) return;
  const std::string what = istrtoUTF8(loss.reason.what);
  const auto known = std::ranges::find(kReasons, std::string_view(what),
                                       [](const auto& each) { return std::string_view(each.first); });
  QString reason = known == std::end(kReasons) ? QString::fromStdString(what) : translated(known->second);
  if (loss.reason.page >= 0) reason = translated("Page %1: %2").arg(GetPageName(doc, loss.reason.page), reason);
  ShowNotice(
      translated("This file is no longer %1: %2").arg(QString::fromStdString(dkPDFALevelName(loss.level)), reason),
      {Cmd::SavePDFA});
}

// What was redacted is looked for in the new file. Empty when it is gone.
QString describeRedactedLeft(DKDoc* redacted, DKDoc* saved) {
  // Compares the redacted document in memory with the one read back from the new file, so saveBy
  // has to call it before takeContent replaces the old one.
  const VNKRedactedLeft left = vnkFindRedacted(redacted, saved);
  if (left.IsEmpty()) return {};
  QStringList message{
      translated("The document is saved, but something that you have redacted can still be found in it.")};
  if (!left.pages.empty()) message << translated("On these pages: %1").arg(GetPageNames(saved, left.pages));
  if (left.attached) message << translated("In attached files.");
  if (left.elsewhere) message << translated("In data that no page shows, such as the names of fonts.");
  return message.join(QStringLiteral("\n\n"));
}

int copyContent(const std::string& path, VNKSource& source) {
  const unsigned char* bytes = source.Data(0, source.size());
  return bytes ? vnkWriteFile(path, {reinterpret_cast<const char*>(bytes), source.size()})
               : vnkErrorSet(VNK_READ_FAILED);
}

void putBack(const std::string& path, VNKSource* previous) {
  const VNKErrorGuard guard;
  if (previous) copyContent(path, *previous);
}

}  // namespace

bool CTalvekSevoDoc::SaveModified() {
  // Editing is left before IsModified is asked, because what is being edited may count as a change
  // only then. True at the end means that the caller may go on, with the changes saved or
  // discarded.
  if (leaveEditingState && !leaveEditingState()) return false;
  if (!IsModified()) return true;
  const auto answer = askMessage(translated("Save changes to %1?").arg(fileTitle()),
                                 QMessageBox::Save | QMessageBox::Discard | QMessageBox::Cancel, QMessageBox::Save);
  return answer == QMessageBox::Discard || (answer == QMessageBox::Save && DoSave());
}

// The path can come back empty with the result true: no document is open, or one without a file
// was discarded. After Discard it names a file that lacks the latest changes.
bool CTalvekSevoDoc::SaveForReading(QString& path) {
  if (doc_ && !SaveModified()) return false;
  path = doc_ ? path_ : QString();
  return true;
}

bool CTalvekSevoDoc::DoSave() {
  return path_.isEmpty() ? DoSaveAs() : OnSaveDocument(path_);
}

bool CTalvekSevoDoc::DoSaveAs(const DKSaveOptions& options) {
  if (!doc_) return false;
  const QString path = askSaveName();
  return !path.isEmpty() && OnSaveDocument(path, options);
}

// Without the extension.
QString CTalvekSevoDoc::proposePath() const {
  // For C:/offers/offer.v2.pdf this gives C:/offers/offer.v2, as completeBaseName drops the last
  // ending alone. With redactions that don't touch the name, " - Redacted" follows.
  const QString folder = path_.isEmpty() ? GetDialogStartFolder() : QFileInfo(path_).absolutePath();
  QString name = path_.isEmpty() ? GetBaseName() : QFileInfo(path_).completeBaseName();
  const QString redacted = translated("Redacted");
  if (dkDocHasRedactions(doc_.get())) {
    istr plain = name.toStdU16String();  // the file can be named after what was redacted
    dkTextRedact(doc_.get(), plain);
    name = QString::fromStdU16String(plain);
    if (!name.contains(redacted)) name += QStringLiteral(" - ") + redacted;
  }
  return folder + u'/' + name;
}

QString CTalvekSevoDoc::askSaveName() {
  return askSaveFile(window_, translated("Save As"), proposePath(), kPdfFilter);
}

// Asks until the user cancels, which gives an empty path, or picks a file other than the open one.
// QFileInfo compares locations and not spellings, so the same file written differently is noticed
// too.
QString CTalvekSevoDoc::AskCopyName(const QString& title, const QString& ending) {
  for (;;) {
    const QString path = askSaveFile(window_, title, proposePath() + ending, kPdfFilter);
    if (path.isEmpty() || path_.isEmpty() || QFileInfo(path) != QFileInfo(path_)) return path;
    showMessage(translated("This is the file of the open document. Please choose another name for the copy."));
  }
}

// Such a password would lock its owner out of some readers. True when the user gave up the save.
bool CTalvekSevoDoc::hasShortPassword() {
  // Lengths 1 to 3 are refused when the encryption version is above 1; an empty password passes,
  // and so does one of 4. The security dialog can change password and version, so both are looked
  // up anew in each round.
  const auto isShort = [this] {
    const std::size_t length = dkDocGetSaveUserPassword(doc_.get()).size();
    return dkDocGetEncryptionVersion(doc_.get()) > 1 && length > 0 && length < 4;
  };
  while (isShort()) {
    CMessageBox box(QMessageBox::Warning,
                    translated("Cannot save a document encrypted with a 128-bit password of less than 4 letters."),
                    QMessageBox::Ok | QMessageBox::Cancel, window_);
    box.setInformativeText(
        translated("Please choose a User Password longer than 3 characters\n"
                   "or choose a different Security Level."));
    if (box.exec() != QMessageBox::Ok) return true;
    if (SecurityDlg(*this, window_).DoModal() != QDialog::Accepted) return true;
  }
  return false;
}

// What somebody else has saved meanwhile isn't wiped out unasked. `path` may become another one. False: do not save.
bool CTalvekSevoDoc::mayReplaceFile(QString& path) {
  const std::string file = path.toStdString();
  if (path != path_ || !onDisk_ || onDisk_->Compare(file) != VNKFileState::Changed) return true;
  CMessageBox box(QMessageBox::Warning, translated("This file was changed by another program since you opened it."),
                  QMessageBox::Cancel, window_);
  box.setInformativeText(translated("If you save it now, those changes are lost."));
  QPushButton* other = box.addButton(translated("Save &As..."), QMessageBox::AcceptRole);
  const QAbstractButton* anyway = box.addButton(translated("Save An&yway"), QMessageBox::DestructiveRole);
  box.setDefaultButton(other);
  box.exec();
  // An empty name is a cancelled file dialog and ends in false. Otherwise the new path goes back
  // through the reference, and saveBy works with that one.
  if (box.clickedButton() == other) path = askSaveName();
  return (box.clickedButton() == other && !path.isEmpty()) || box.clickedButton() == anyway;
}

// The backup would keep what the user has redacted. False: do not save. `wanted` is for this save only: afterwards the
// file has nothing left to hide.
bool CTalvekSevoDoc::confirmBackup(bool& wanted) {
  wanted = GetTalvekPreferences().backupOnSave;
  const bool redacted = countRedactions() > 0;
  const DKDoc* doc = wholeDoc();
  // The backup is the old file, so what counts is whether that one opens more easily than the new
  // one. A document that already had a user password raises no question here, since its old file
  // asks for one too.
  const bool opened = !doc->security || doc->security->userPassword == istr();  // without a password, until now
  const bool locked = opened && dkDocGetEncryptionVersion(doc) > 0 && !dkDocHasEmptyUserPassword(doc);
  if (!wanted || (!redacted && !locked)) return true;
  constexpr int kWith = 1, kWithout = 10, kCancel = 40146;
  const QString question = translated("Saving with redactions - security warning");
  const QString content = translated(redacted ? "Saving now will also save a backup copy of the document, which still "
                                                "holds what was redacted.\n\nWhat do you want to do?"
                                              : "Saving now will also save a backup copy of the document, which opens "
                                                "without the new password.\n\nWhat do you want to do?") +
                          QStringLiteral("\n\n") +
                          translated("Note that there may already be backups of this file on your system.");
  const std::vector<TaskChoice> choices = {{kWithout, translated("Save &without backups"), {}},
                                           {kWith, translated("Save with a &backup"), {}},
                                           {kCancel, translated("Cancel"), {}, true}};
  const int chosen = redacted ? runTaskDialog(window_, "redactTaskDlg", question, content, choices)
                              : runTaskDialog(window_, translated("Saving with a new password"), content, choices);
  // Saving without a backup clears wanted and still returns true, so the save goes on.
  wanted = chosen == kWith;
  return chosen != kCancel;
}

// Whoever hides a price and sends the file sends the price. Asked once for each document. False: do not save.
bool CTalvekSevoDoc::confirmHidden() {
  const QString question = translated(
      "Some objects are hidden on the screen only. Everybody who opens the saved file will see them.\n\n"
      "Delete what is not to be seen.");
  // The text of the question is the key in agreed. It gets there after a yes alone, so whoever
  // cancels is asked again.
  if (agreed.contains(question) || dkDocGetHiddenObjects(doc_.get()).empty()) return true;
  if (askMessage(question, QMessageBox::Save | QMessageBox::Cancel, QMessageBox::Save) != QMessageBox::Save)
    return false;
  agreed.insert(question);
  return true;
}

// Where there is an old file, it can become the backup. Returns 0 or an error code.
int CTalvekSevoDoc::backupOnSave(VNKBackup& backup) const {
  // Has to run before the write, while the path still leads to the old content. A missing file is
  // no error, as there is nothing to keep.
  const std::string path = path_.toStdString();
  if (!vnkFileExists(path)) return 0;
  SetStatusText(translated("Creating Backup..."));
  return backup.Keep(path);
}

// The common frame for the writers given to saveBy, be it a save or a signature. It settles the
// approval mark first; an error there is returned before the writer runs, so the target isn't
// touched.
int CTalvekSevoDoc::runWriter(const std::string& target, const Writer& write) {
  SetStatusText(translated("Saving..."));
  CProgressDialog progress(translated("Saving document"), window_);
  const DKSettingsScope settings;
  dkSettings().userName = getUserName().toStdString();
  dkSettings().savePDF14 = GetTalvekPreferences().savePDF14;
  // Whoever may approve changes does so by saving.
  const int error = IsApprovalLocked(doc_.get()) ? markForApproval() : dkDocSetApprovalMark(doc_.get(), {});
  return error ? error : write(target, &progress.progress());
}

// Signatures are over the bytes of a file, and archives compare these. So what nobody has edited is copied, and what
// signatures allow is put behind them.
int CTalvekSevoDoc::write(const std::string& target, VNKProgress* progress, const DKSaveOptions& options) const {
  // A member of a portfolio is saved within that one's file.
  const bool asItIs = !options.finalSave && !savesTemplate_ && !IsApprovalLocked(doc_.get()) && !portfolio_;
  const bool isExact = dkDocGetPDFALevel(doc_.get()) != DKPDFALevel::None || signatures_->AreIntact();
  // From the strictest way to the loosest: the same bytes, an addition behind them, a file written
  // anew. A final save, a template, a document locked for approval and a member of a portfolio go
  // straight to the last.
  if (asItIs && !IsModified() && isExact) return copyContent(target, *doc_->source);
  if (asItIs && signatures_->AreKept()) return dkDocSaveAddition(doc_.get(), target, progress);
  // Preference 0 drops the layout, 1 drops it when it is large, other values keep it. The |= can
  // switch dropping on but not off, so a caller who asked for it gets it.
  const int info = GetTalvekPreferences().addDovraInfo;
  DKSaveOptions chosen = options;
  chosen.dropLayout |= info == 0 || (info == 1 && dkDocLayoutIsLarge(doc_.get()));
  return dkDocSave(doc_.get(), target, progress, chosen);
}

// Changes that somebody else has to approve go into files with a text across their pages.
int CTalvekSevoDoc::markForApproval() const {
  // Without a lock the mark stays as it is. SaveCopy and CheckAutoSave don't pass through
  // runWriter and call this themselves, so that their files carry the text too.
  if (!IsApprovalLocked(doc_.get())) return 0;
  const QString text = GetRestrictions().GetText("Watermark");
  return dkDocSetApprovalMark(doc_.get(), (text.isEmpty() ? translated("Not approved") : text).toStdU16String());
}

bool CTalvekSevoDoc::OnSaveDocument(const QString& path, const DKSaveOptions& options) {
  // A final save writes the file anew, which signatures don't survive, so the user is asked about
  // them before all other questions.
  if (doc_ && options.finalSave && !signatures_->AllowEdit(DK_PERM_MODIFY)) return false;
  return saveBy(path,
                [&](const std::string& target, VNKProgress* progress) { return write(target, progress, options); });
}

// Undo takes the signature off again.
bool CTalvekSevoDoc::Sign(int page, const Rect& rect, const DKIdentity& identity, const DKSignLook& look) {
  if (portfolio_) {
    showMessage(translated("A file in a portfolio can't be signed. Export it first."));
    return false;
  }
  if (!MayEdit(DK_PERM_FILL_FORMS) || (leaveEditingState && !leaveEditingState())) return false;
  const QString path = path_.isEmpty() ? askSaveName() : path_;
  if (path.isEmpty()) return false;
  const DKSignRoad road =
      signatures_->AreIntact() ? dkDocGetSignRoad(doc_.get(), signatures_->Get()) : DKSignRoad::Whole;
  if (road == DKSignRoad::Lose &&
      !showMessage(translated("The signatures that this document has will lose their value when you sign it now.\n\n"
                              "Do you want to go on?"),
                   true))
    return false;
  const bool noted = noteState(undo_, translated("Digital Signature"), {DocChange::Annots, page, page});
  // dkDocSign takes the place of write, so signing gets the same questions, backup and reading
  // back as a save.
  const bool done = saveBy(path, [&](const std::string& target, VNKProgress* progress) {
    return dkDocSign(dkDocGetPage(doc_.get(), page), rect, identity, target, look, progress, road);
  });
  // When nothing was saved, the noted step is taken off the list and applied, so the page is as
  // before and Undo isn't left with a step for a signature that never came.
  if (!done && noted) {
    const UndoStep before = std::move(undo_.back());
    undo_.pop_back();
    restore(before);
  }
  return done;
}

// A folder can be read-only, or its disk full.
bool CTalvekSevoDoc::saveElsewhere(const QString& failed, const Writer& write) {
  if (vnkErrorCode() == VNK_CANCEL) return showErrorMessage({}), false;
  CMessageBox box(QMessageBox::Critical,
                  translated("Error saving document: %1\n\nThe file on the disk has not been changed.").arg(failed) +
                      QStringLiteral("\n\n") + lastErrorText(),
                  QMessageBox::Ok, window_);
  const QAbstractButton* elsewhere = box.addButton(translated("Save &As..."), QMessageBox::AcceptRole);
  vnkErrorClear();
  box.exec();
  const QString path = box.clickedButton() == elsewhere ? askSaveName() : QString();
  // The next try passes through the whole of saveBy with the same writer. If that fails too, this
  // box comes again.
  return !path.isEmpty() && saveBy(path, write);
}

// Settles the questions, holds the old content, writes, reads the new file back and then lets the
// document go on from it. Until the reading back has worked, doc_ stays the one in memory, so a
// failure loses no edits. The path is copied because mayReplaceFile may exchange it; target is
// built after that.
bool CTalvekSevoDoc::saveBy(const QString& wanted, const Writer& write) {
  QString path = wanted;
  // The order matters: editing is left first, so that its result is saved, and chooseMembers comes
  // last, because the guard below takes its choice back from there on.
  if (!doc_ || (leaveEditingState && !leaveEditingState()) || !confirmHidden() || !mayReplaceFile(path) ||
      hasShortPassword() || !chooseMembers())
    return false;
  const auto later = qScopeGuard([this] { selectAllMembers(); });  // copies for recovery have everything
  if (!checkBeforeSave(doc_.get(), window_)) return false;
  const std::string target = path.toStdString();
  if (IsApprovalLocked(doc_.get()))
    showMessage(translated("This document requires approval and will be saved with a watermark"));
  VNKBackup backup;
  QString noBackup;  // why there is none
  if (path == path_) {
    bool wanted = false;
    if (!confirmBackup(wanted)) return false;
    // A backup that fails doesn't stop the save. The reason is kept for the message at the end, as
    // later steps may change the last error.
    if (wanted && backupOnSave(backup)) noBackup = lastErrorText();
  }
  // An ordinary save takes the mark of a template off; during SaveAsTemplate it has to stay.
  if (!savesTemplate_) dkDocClearTemplate(doc_.get());

  const std::shared_ptr<VNKSource> previous = holdContent(target);
  const int error = runWriter(target, write);
  if (!error && backup.Place(translated("backup").toStdString())) {
    noBackup = lastErrorText();
    vnkErrorClear();
  }
  SetStatusText({});
  if (error) return saveElsewhere(path, write);
  std::unique_ptr<DKDoc> saved;
  // A writer can report success and still leave a file that doesn't open. Then the old bytes go
  // back, and the document counts as modified, so SaveModified will ask about it again.
  if (openAgain([&](istrview password) { return dkDocOpen(target, password, saved); })) {
    putBack(target, previous.get());
    dkDocSetModified(doc_.get());
    showErrorMessage(
        translated("Error during save '%1'.\nRestoring previously un-modified file.").arg(QFileInfo(path).fileName()));
    return false;
  }
  dkDocKeepPasswords(wholeDoc(), saved.get());
  // The steps lead to states that the new file doesn't hold. Change a word, save, undo: the
  // document differs from its file again, even if that state was unmodified when it was noted.
  for (std::deque<UndoStep>* steps : {&undo_, &redo_}) {
    for (UndoStep& step : *steps) step.modified = true;
  }
  const QString left = describeRedactedLeft(doc_.get(), saved.get());
  // Hiding concerns the screen and isn't in the file, so the list is handed over; otherwise the
  // objects would reappear after the save.
  dkDocSetHiddenObjects(saved.get(), dkDocGetHiddenObjects(doc_.get()));
  onDisk_ = saved->source;
  const DKPDFALoss loss = dkDocGetPDFALoss(doc_.get());
  portfolioSaved(path);
  dkDocRemoveOldAutosaves(target);
  // With a portfolio the open member stays as it is. Otherwise the document read back takes over,
  // and a later save can copy its bytes or add to them. Whatever is needed from the old document
  // has to be fetched above.
  takeContent(portfolio_ ? doc_ : std::move(saved), path, Load::Again);
  dropHandOff();
  tellLostLevel(doc_.get(), loss);
  if (!left.isEmpty()) showMessage(left);
  if (!noBackup.isEmpty())
    showMessage(translated("The backup of this document could not be made. It is saved without one.") +
                QStringLiteral("\n\n") + noBackup);
  return true;
}

// The mark is set on the open document itself, because that is what gets written. So a failure has
// to put back both the mark and the modified state.
bool CTalvekSevoDoc::SaveAsTemplate(const QString& path) {
  if (!doc_) return false;
  const bool modified = IsModified(), wasTemplate = dkDocIsTemplate(doc_.get());
  // While this is true, write makes a whole new file and saveBy leaves the mark alone. The old
  // value returns on every way out.
  const QScopedValueRollback<bool> saving(savesTemplate_, true);
  dkDocSetUserRestriction(doc_.get(), "Template", true);
  if (OnSaveDocument(path)) return true;
  if (!wasTemplate) dkDocClearTemplate(doc_.get());
  modified ? dkDocSetModified(doc_.get()) : dkDocSetUnmodified(doc_.get());
  return false;
}

int CTalvekSevoDoc::SaveCopy(const QString& path) const {
  if (const int error = markForApproval()) return error;
  const DKModifyLock lock(wholeDoc());
  DKSaveOptions options;
  options.touchInfo = false;
  return write(path.toStdString(), nullptr, options);
}

// The change is made to a copy that was written to a temporary file and read back, so it doesn't
// reach the open document. The first error skips the remaining steps.
int CTalvekSevoDoc::SaveChangedCopy(const QString& path,
                                    const std::function<int(std::unique_ptr<DKDoc>& copy)>& change) const {
  std::string file;
  std::unique_ptr<DKDoc> copy;
  int error = vnkTmpName(file, "pdf");
  if (!error) error = SaveCopy(QString::fromStdString(file));
  if (!error) error = openAgain([&](istrview password) { return dkDocOpen(file, password, copy); });
  if (!error) error = change(copy);
  if (!error) error = dkDocSave(copy.get(), path.toStdString());
  // Let go before the file is deleted: the copy may still read from it, and Windows can refuse to
  // delete an open file.
  copy.reset();
  const VNKErrorGuard guard;
  if (!file.empty()) vnkUnlink(file);
  return error;
}

// What was written is read back with the passwords that it was given, the owner's first: it keeps all rights.
int CTalvekSevoDoc::openAgain(const std::function<int(istrview password)>& open) const {
  // VNK_MISMATCH leads to the next password; success or another error ends the loop. The password
  // used for opening is among them because an unedited file may be copied with its old protection.
  DKDoc* whole = wholeDoc();
  int error = VNK_MISMATCH;
  for (const istr& password :
       {dkDocGetSaveOwnerPassword(whole), whole->password, dkDocGetSaveUserPassword(whole), istr()}) {
    error = open(password);
    if (error != VNK_MISMATCH) break;
  }
  return error;
}

// Between two keys there is time to lay a copy out. Its file is written by another thread.
void CTalvekSevoDoc::CheckAutoSave(bool rests) {
  const TalvekPreferences& preferences = GetTalvekPreferences();
  // The clock starts again while there is nothing to save, so the interval runs from about the
  // first change and not from the opening.
  if (!preferences.doAutoSave || !IsModified()) return lastAutoSave_.start();
  DKDoc* doc = wholeDoc();
  if (dkDocAutosaveIsBusy(doc)) return;
  // Tells how the copy begun by an earlier call ended. An error goes past the question of being
  // due, straight to the notice below, and sets autoSavedChanges_ to -1.
  int error = dkDocAutosaveEnd(doc);
  if (!error && countChanges() == autoSavedChanges_) return lastAutoSave_.start();
  // A copy that still has what was redacted since is made anew at once.
  const std::size_t redactions = countRedactions();
  const bool overdue = autoSavedChanges_ >= 0 && redactions > autoSavedRedactions_;
  const qint64 interval = preferences.autoSaveInterval * qint64{60'000}, passed = lastAutoSave_.elapsed();
  // With an interval of 10 minutes a copy is due after 10 in any case, after 8 when the user
  // rests, and at the first rest when it is overdue.
  const bool due = passed >= interval || (rests && (overdue || passed >= interval * 4 / 5));
  if (!error && !due) return;
  SetStatusText(translated("Auto-saving backup..."));
  if (!error) error = markForApproval();
  if (!error) {
    CInputWatch input;  // whoever goes on working doesn't wait: the next moment is taken
    VNKProgress progress;
    progress.SetCallbacks({{}, {}, [&] { return input.Poll(); }});
    error = dkDocAutosaveBegin(doc, path_.toStdString(), &progress);
  }
  // Input stops the laying out with VNK_CANCEL. Then neither the clock nor the counts move, so the
  // copy is still due at the next call.
  if (error != VNK_CANCEL) {
    lastAutoSave_.start();
    autoSavedRedactions_ = redactions;
    autoSavedChanges_ = error ? -1 : countChanges();
  }
  if (error && error != VNK_CANCEL) ShowNotice(translated("The backup could not be saved: %1").arg(lastErrorText()));
  SetStatusText({});
  vnkErrorClear();
}
