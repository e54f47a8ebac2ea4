// Opening, creating and closing documents.
#include <QFileInfo>
#include <QSettings>
#include <QTimer>
#include <QWidget>
#include <cmath>
#include <utility>

#include "commandnames.h"
#include "dkd/document/dkautosave.h"
#include "dkd/document/dkchanges.h"
#include "dkd/document/dkdoccollection.h"
#include "dkd/document/dkdocoptions.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/document/dklayoutinfo.h"
#include "dkd/document/dkpagetree.h"
#include "dkd/document/dkrespages.h"
#include "dkd/document/dksettings.h"
#include "dkd/security/dksecurity.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkhold.h"
#include "platform/profile.h"
#include "platform/resource.h"
#include "sevo/document/docsignatures.h"
#include "sevo/document/document.h"
#include "sevo/document/passworddlg.h"
#include "sevo/document/restrictions.h"
#include "utils/appservices.h"
#include "utils/filedialogs.h"
#include "utils/msgbox.h"
#include "utils/openfile.h"
#include "utils/prefs.h"
#include "utils/spelllanguage.h"
#include "utils/taskdialog.h"

CTalvekSevoDoc::CTalvekSevoDoc(QWidget* window) : window_(window), signatures_(std::make_unique<DocSignatures>()) {
  lastAutoSave_.start();
}

// Defined here, where DocSignatures is a complete type, as its unique_ptr needs for deleting it.
CTalvekSevoDoc::~CTalvekSevoDoc() = default;

QString CTalvekSevoDoc::GetTitle() const {
  return GetPortfolioItem() < 0 ? fileTitle() : QString::fromStdString(doc_->path);
}

// A document made from a picture has no path, so the picture's name serves: scan.v2.png gives
// "scan.v2", since completeBaseName() cuts off just the last suffix.
QString CTalvekSevoDoc::GetBaseName() const {
  return QFileInfo(path_.isEmpty() && !picture_.isEmpty() ? picture_ : GetTitle()).completeBaseName();
}

QString CTalvekSevoDoc::fileTitle() const {
  return path_.isEmpty() ? translated("Untitled") : QFileInfo(path_).fileName();
}

// Asks the portfolio as a whole, not just the file that is shown of it.
bool CTalvekSevoDoc::IsModified() const {
  return doc_ && (dkDocIsModified(wholeDoc()) || dkDocCollectionIsModified(wholeDoc()));
}

// What cannot be done in a work mode, whatever the document allows.
static int deniedIn(WorkMode mode) {
  switch (mode) {
    case WorkMode::Viewing:
      return DK_PERM_MODIFY | DK_PERM_ANNOTATE | DK_PERM_FILL_FORMS | DK_PERM_ASSEMBLE;
    case WorkMode::Commenting:
      return DK_PERM_MODIFY | DK_PERM_ASSEMBLE;
    case WorkMode::Editing:
      break;
  }
  return 0;
}

// The work mode comes first and overrules the document: one denied bit in `permission` is enough
// to refuse. The fallback to DK_PERM_MODIFY below works for a single flag, not for several joined
// in one value.
bool CTalvekSevoDoc::CheckPermission(int permission) const {
  if (!doc_ || deniedIn(GetRestrictions().GetWorkMode()) & permission) return false;
  // Whoever may change the pages may also arrange them, and fill in their fields.
  return dkDocIsAllowed(doc_.get(), permission) ||
         ((permission == DK_PERM_ASSEMBLE || permission == DK_PERM_FILL_FORMS) &&
          dkDocIsAllowed(doc_.get(), DK_PERM_MODIFY));
}

bool CTalvekSevoDoc::MayEdit(int permission) const {
  // Without a document this is false and silent; the messages below are for a document that is
  // there but can't be edited.
  if (!doc_ || CheckPermission(permission)) return doc_ != nullptr;
  // When both the mode and the document refuse, the mode is named.
  const bool mode = deniedIn(GetRestrictions().GetWorkMode()) & permission;
  showMessage(translated(mode ? "This operation is not available in the current Work Mode.\nPlease change modes using "
                                "Edit->Work Mode->Editing"
                              : "The permissions set for this document do not allow editing.\nChoose "
                                "Document->Security... to modify the permissions."));
  return false;
}

bool CTalvekSevoDoc::OnOpenDocument(const QString& name) {
  QString path = name;
  while (!path.isEmpty() && path.back() <= u' ') path.chop(1);
  path = QFileInfo(path).absoluteFilePath();
  // A settings file is no document itself, so it branches off before autosaves are looked for.
  if (path.endsWith(QStringLiteral(".ini"))) return openHandOff(path);
  bool opened = false;
  // True means that the user took the backup, whether or not it could be opened; false goes on
  // with the original.
  if (recoverAutosave(path, true, opened)) return opened;

  SetStatusText(translated("Loading..."));
  std::unique_ptr<DKDoc> doc;
  const int error = loadPDF(path, doc);
  SetStatusText({});
  if (error) {
    showErrorMessage(translated("Cannot open PDF file:\n\"%1\"").arg(path));
    return false;
  }
  // What is made from a template or a picture is a new document.
  const bool created = dkDocIsTemplate(doc.get()) || IsImageFile(path);
  takeContent(std::move(doc), created ? QString() : path, Load::Opened);
  // Has to follow takeContent(), which clears picture_ for a document just opened.
  if (IsImageFile(path)) picture_ = path;
  if (const int lost = dkDocCountLostPages(doc_.get()))
    ShowNotice(translated("This file is damaged. %1 of its %2 pages can't be read.")
                   .arg(lost)
                   .arg(dkDocGetPageCount(doc_.get())));
  SetDialogStartFolder(path);
  // Viewing and Commenting deny DK_PERM_MODIFY by themselves, so a refusal tells of the document's
  // own restrictions only in Editing.
  const bool locked = !CheckPermission(DK_PERM_MODIFY) && GetRestrictions().GetWorkMode() == WorkMode::Editing;
  if (locked && dkDictFind(dkDocGetPrivateDict(doc_.get(), false), dkNameCreate("DocUid"))) {  // of a translation
    restricted_ = ShowNotice(translated("This is a preview and cannot be modified in any way."));
  } else if (locked) {
    const bool fills = dkDocHasFormFields(doc_.get()) && CheckPermission(DK_PERM_FILL_FORMS);
    restricted_ =
        ShowNotice(translated(fills ? "Editing this document is restricted. You may fill in its form."
                                    : "You will be unable to edit this document unless you know the password."),
                   {Cmd::DocumentSecurity});
  }
  if (dkDocHasXFA(doc_.get()) && showXFAFormTaskDlg(window_)) dkDocRemoveXFA(doc_.get());
  // Comes after the offer to remove the XFA form, since the answer can decide whether it is still
  // there.
  if (dkDocHasFormFields(doc_.get()) && !dkDocHasXFA(doc_.get()) && dkDocHasJavaScript(doc_.get()))
    ShowNotice(translated(
        "This form has scripts, which are not run here: nothing that you fill in is checked or worked out."));
  return true;
}

// What a program has printed tells of that program, and of the paper it was meant for.
static void noteAsPrinted(DKDoc* doc) {
  for (const char* key : {"Title", "Subject", "Keywords", "ModDate", "Trapped"}) dkDocSetInfo(doc, key, {});
  dkDocSetInfo(doc, "Creator", u"Dovra PDF Printer");
  dkDocSetInfo(doc, "Author", getUserName().toStdU16String());
}

// Another program hands over a PDF with a settings file that names it: [PDF] File0=... It becomes a new document.
bool CTalvekSevoDoc::openHandOff(const QString& path) {
  const QString file = QSettings(path, QSettings::IniFormat).value("PDF/File0").toString();
  std::unique_ptr<DKDoc> doc;
  // A missing entry fails without an attempt to load, and the message then names the settings file
  // instead.
  if (file.isEmpty() || loadPDF(file, doc)) {
    showErrorMessage(translated("Cannot open PDF file:\n\"%1\"").arg(file.isEmpty() ? path : file));
    return false;
  }
  // Only the file that goes with the settings file by its name was left for this purpose.
  const QString own = path.chopped(4) + QStringLiteral(".pdf");
  // For job.ini this needs File0 to be job.pdf in the same folder. Another file, say report.pdf,
  // keeps its own info entries and is not noted for deletion.
  const bool printed = QFileInfo(file) == QFileInfo(own);
  if (printed) noteAsPrinted(doc.get());
  // Nothing was edited yet, but the user has not saved it anywhere either, so it has to count as
  // modified.
  dkDocSetModified(doc.get());
  takeContent(std::move(doc), {}, Load::Created);
  // Set after takeContent(), which empties this list for a new document. dropHandOff() later
  // deletes what is in it.
  if (printed) handOff_ = {path, own};
  // Some want printing to do no more than save: closing the window asks for a name.
  if (profile().value("QuickSave").toString() == u"true") QTimer::singleShot(0, window_, &QWidget::close);
  return true;
}

// What was handed over is stored elsewhere now.
void CTalvekSevoDoc::dropHandOff() {
  // The user may have saved over one of these files; that one is the document now and has to stay.
  for (const QString& file : std::as_const(handOff_)) {
    if (QFileInfo(file) != QFileInfo(path_)) vnkUnlink(file.toStdString());
  }
  handOff_.clear();
}

// Returns 0 for success. `doc` may be filled even on an error, when the file opens but
// checkDocumentAllowed() refuses it, so callers have to go by the return value.
int CTalvekSevoDoc::loadPDF(const QString& path, std::unique_ptr<DKDoc>& doc) {
  const int error = openWithPassword(path, window_, doc);
  return error ? error : checkDocumentAllowed(doc.get());
}

// An edition can be made for its own documents only; those carry restrictions or are templates.
int CTalvekSevoDoc::checkDocumentAllowed(DKDoc* doc) const {
  if (!GetRestrictions().IsSet("NeedRestrictions") || dkDocIsTemplate(doc) || dkDocHasUserRestrictions(doc)) return 0;
  return vnkErrorSet(VNK_OPEN_FAILED, "%s", GetRestrictions().GetText("NoUserRestrictionsMsg").toUtf8().constData());
}

// Skips the question whether to take the backup, but the user still chooses where to save it;
// cancelling there gives false.
bool CTalvekSevoDoc::RecoverDocument(const QString& path) {
  bool opened = false;
  return recoverAutosave(path, false, opened) && opened;
}

// Offers the copy that a session wrote before it broke off. True when the user took it; `opened` then says whether the
// stored copy could be opened.
bool CTalvekSevoDoc::recoverAutosave(const QString& path, bool ask, bool& opened) {
  std::string copy;
  // False leaves the caller free to open the original: when there is no newer backup, after a no,
  // a cancelled file dialog or a failed copy.
  if (!dkDocHasNewerAutosave(path.toStdString(), copy)) return false;
  if (ask && !showMessage(translated("An 'autosave' backup of this file exists from a\nprevious editing session.\n\n"
                                     "Would you like to open the backup instead?"),
                          true)) {
    dkDocRefuseAutosave(copy);
    return false;
  }
  const QString proposed =
      QFileInfo(path).absolutePath() + u'/' + QFileInfo(path).completeBaseName() + QStringLiteral(" (recovered)");
  const QString target =
      askSaveFile(window_, translated("Choose a folder in which to save the recovered file"), proposed, kPdfFilter);
  if (target.isEmpty()) return false;
  if (vnkCopyFile(copy, target.toStdString())) {
    showErrorMessage(translated("Failed to open backup. Opening original instead"));
    return false;
  }
  // The copy is opened like any other file, so the document gets the path chosen in the dialog,
  // not that of the backup.
  opened = OnOpenDocument(target);
  // After a failure the backup is left for another try.
  if (opened) vnkUnlink(copy);
  return true;
}

bool CTalvekSevoDoc::RecoverNewDocument() {
  std::string copy, bytes;
  // The empty path stands for a document that has no name yet.
  if (!dkDocHasNewerAutosave({}, copy)) return false;
  const bool wanted = showMessage(translated("A new document was not saved when the program broke off.\n\n"
                                             "Would you like to open its backup? Otherwise it will be deleted."),
                                  true);
  std::unique_ptr<DKDoc> doc;
  // The bytes are read into memory, so the document does not depend on the backup file, which may
  // be deleted below. A no skips the reading and leaves `opened` false, hence the two separate
  // checks that follow.
  const bool opened =
      wanted && vnkReadFile(copy, bytes) == 0 && dkDocOpenSource(VNKSource::FromMemory(std::move(bytes)), {}, doc) == 0;
  if (wanted && !opened) {
    showErrorMessage(translated("Cannot open PDF file:\n\"%1\"").arg(QString::fromStdString(copy)));
    return false;
  }
  if (!wanted) {
    vnkUnlink(copy);
    return false;
  }
  dkDocSetModified(doc.get());
  takeContent(std::move(doc), {}, Load::Created);
  // The backup stays until there is another one, which mostly takes its place.
  const VNKErrorGuard guard;
  if (dkDocAutosave(doc_.get(), {}) == 0 && vnkHoldFile(copy)) vnkUnlink(copy);
  return true;
}

bool CTalvekSevoDoc::OnNewDocument(double width, double height, int pages) {
  auto doc = dkDocCreate(width, height);
  // For 3 pages, blank ones go in at 1 and 2; for 1 or fewer, none are added.
  for (int i = 1; i < pages; ++i) dkDocInsertBlankPage(doc.get(), i, width, height);
  TakeNewDocument(std::move(doc));
  // Comes last, since adding pages and info entries can count as changes; a new document that
  // nobody touched should not be modified.
  dkDocSetUnmodified(doc_.get());
  return true;
}

// Does not clear the modified state; OnNewDocument() does that itself afterwards.
void CTalvekSevoDoc::TakeNewDocument(std::unique_ptr<DKDoc> doc) {
  const QString& title = GetApplicationTitle();
  const bool own = title == QLatin1String(kProductName);
  dkDocSetInfo(doc.get(), "Creator", own ? u"Dovra PDF Editor" : title.toStdU16String());
  dkDocSetInfo(doc.get(), "Author", getUserName().toStdU16String());
  takeContent(std::move(doc), {}, Load::Created);
}

// The old engine document goes only now, when there is a new one.
void CTalvekSevoDoc::takeContent(std::shared_ptr<DKDoc> doc, const QString& path, Load how) {
  // Read while the old document is still in place, before ContentGoing is sent. It is given back
  // at the very end, after ContentLoaded.
  const DocSelection selected = doc_ && how == Load::Again && getSelection ? getSelection() : DocSelection();
  Q_EMIT ContentGoing();
  // Has to run before doc_ changes: it compares with doc_, and for Load::Again it looks up which
  // member is shown. For a portfolio it can return one of the files in it, so doc_ and wholeDoc()
  // may differ from here on.
  doc = placeInPortfolio(std::move(doc), how);
  SetHyphenationDictionary(doc.get());
  if (doc_ && how == Load::Again) dkDocSetOCRCorrectionMode(doc.get(), dkDocGetOCRCorrectionMode(doc_.get()));
  doc_ = std::move(doc);
  // Load::Again and Load::Member leave the source as it was, which is why Revert() sets it itself.
  if (how == Load::Opened || how == Load::Created) onDisk_ = wholeDoc()->source;
  path_ = path;
  if (how == Load::Opened || how == Load::Created) picture_.clear();
  mark_ = vnkMarkOpen(path_.toStdString());
  signatures_->SetDocument(doc_.get());
  autoSavedChanges_ = -1;
  dkSettings().noSystemFonts = dkDocGetUserRestriction(doc_.get(), "NoSystemFonts");
  // Load::Again brings the same document in another state, so its steps of Undo stay. Load::Member
  // clears them as well: showMember() moves the steps away before the call and puts in those of
  // the other file after it.
  if (how != Load::Again) {
    undo_.clear();
    prepared_.reset();
    redo_.clear();
    handOff_.clear();
    agreed.clear();
    history_ = {};
    remembered_ = {};
    lastAutoSave_.restart();
  }
  Q_EMIT ContentLoaded(how);
  // What was unlocked and saved is restricted no more.
  if (how == Load::Again && CheckPermission(DK_PERM_MODIFY)) HideNotice(std::exchange(restricted_, 0));
  if (how == Load::Again && setSelection) setSelection(selected);
}

// Goes by page, mode and zoom alone, so moving about within a page adds no entry.
void CTalvekSevoDoc::RememberViewPosition(const VNKHistoryPos& place) {
  constexpr double kSameZoom = 0.02;
  // With 1.00 remembered, a zoom of 1.02 is the same place (0.02 is within 0.0204), while 1.03 is
  // a new one. remembered_ stays as it is for the same place, so small steps add up until they
  // count.
  if (place.page == remembered_.page && place.mode == remembered_.mode &&
      std::abs(place.zoom - remembered_.zoom) <= kSameZoom * place.zoom)
    return;
  remembered_ = place;
  history_.AddPos(place);
}

const VNKHistoryPos* CTalvekSevoDoc::HistoryStep(bool back) {
  const VNKHistoryPos* place = back ? history_.Back() : history_.Forward();
  // When the view then reports this place, RememberViewPosition() finds it known and adds no
  // second entry. At the end of the history there is no place, and remembered_ stays.
  if (place) remembered_ = *place;
  return place;
}

void CTalvekSevoDoc::OnCloseDocument() {
  if (!doc_) return;
  // Sent first, while the document can still be used by those who have to let go of it.
  Q_EMIT ContentGoing();
  // It was given a plain pointer, so it has to drop that before doc_ lets the document go.
  signatures_->SetDocument(nullptr);
  doc_.reset();
  onDisk_.reset();
  mark_.reset();
  portfolio_.reset();
  path_.clear();
  undo_.clear();
  prepared_.reset();
  redo_.clear();
  history_ = {};
  Q_EMIT ContentClosed();
}

bool CTalvekSevoDoc::Revert() {
  if (!doc_ || path_.isEmpty() || (leaveEditingState && !leaveEditingState())) return false;
  std::unique_ptr<DKDoc> doc;
  // Loaded before anything is cleared, so that a failure leaves the document and its steps of Undo
  // as they were.
  if (loadPDF(path_, doc)) {
    showErrorMessage(translated("Cannot open PDF file:\n\"%1\"").arg(path_));
    return false;
  }
  // Load::Again would keep these steps, but they lead to states of the content that is given up
  // here.
  undo_.clear();
  prepared_.reset();
  redo_.clear();
  // Noted before takeContent(), which sets up the portfolio anew and may show another file.
  const int shown = GetPortfolioItem();
  // Needed for Load::Again, where takeContent() leaves onDisk_ alone, and done before `doc` is
  // moved away.
  onDisk_ = doc->source;
  // A portfolio has to count as opened: with Load::Again, placeInPortfolio() would put the whole
  // file in the place of the member that is shown.
  takeContent(std::move(doc), path_, portfolio_ ? Load::Opened : Load::Again);
  // Goes back to the file at the same place in the list, or to the nearest one that opens without
  // questions.
  if (shown >= 0) showNearestMember(shown);
  return true;
}
