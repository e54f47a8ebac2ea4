/*
 * Runs the program around its main window. The constructor names the product, loads the OEM
 * library and ties commands to handlers; InitInstance loads settings and restrictions, builds
 * frame_ and opens the first document; ExitInstance saves the preferences and takes the frame
 * down. The command handlers work on frame_ and its active document, so they need the time between
 * those two, and their update handlers decide what is grey. Further windows are processes of their
 * own, which get their task and position through the command line.
 */
#include "sevo/shell/app.h"

#include <QApplication>
#include <QFileInfo>
#include <QProcess>
#include <QProxyStyle>
#include <QTemporaryDir>
#include <algorithm>

#include "commandnames.h"
#include "dkd/document/dkautosave.h"
#include "dkd/document/dksettings.h"
#include "dkd/font/dkinstalledfonts.h"
#include "dkd/form/dkbookmark.h"
#include "dkd/security/dksecurity.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "platform/accessiblelists.h"
#include "platform/profile.h"
#include "platform/resource.h"
#include "sevo/document/restrictions.h"
#include "sevo/shell/aboutdlg.h"
#include "sevo/shell/commandline.h"
#include "sevo/shell/customisedlg.h"
#include "sevo/shell/gating.h"
#include "sevo/shell/help.h"
#include "sevo/shell/languages.h"
#include "sevo/shell/mainframe.h"
#include "sevo/shell/newdocumentdlg.h"
#include "sevo/shell/oemdll.h"
#include "sevo/shell/prefssheet.h"
#include "sevo/shell/printing.h"
#include "sevo/shell/updates.h"
#include "sevo/shell/wishes.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/colourbutton.h"
#include "utils/colourpicker.h"
#include "utils/desktop.h"
#include "utils/filedialogs.h"
#include "utils/fontlist.h"
#include "utils/glyphgrid.h"
#include "utils/msgbox.h"
#include "utils/objectcolour.h"
#include "utils/openfile.h"
#include "utils/pagenumber.h"
#include "utils/prefs.h"
#include "utils/taskdialog.h"
#include "utils/valueedit.h"

CTalvekSevoApp::CTalvekSevoApp(const QString& product) {
  SetProductName(product);
  // The library has to be loaded before it is asked for the company name, and that name is needed
  // for the registry key. Without an answer the company is kProductName.
  LoadOEMDLL(QString::fromStdString(GetProgramFolder()), product);
  QString company = QString::fromLatin1(kProductName);
  GetOEMDLL().GetCompanyName(company);
  SetRegistryKey(company, product);
  using App = CTalvekSevoApp;
  Command(Cmd::NewDocument, &App::OnFileNew);
  Command(Cmd::Open, &App::OnFileOpen);
  Command(Cmd::OpenInNewWindow, &App::OnOpenInNewWindow);
  CommandRange(Cmd::RecentFile1, Cmd::RecentFile4, &App::OnRecentFile, &App::OnUpdateRecentFile);
  Command(Cmd::Save, &App::OnFileSave, &App::OnUpdateFileSave);
  Command(Cmd::SaveAs, &App::OnFileSaveAs, &App::OnUpdateOpen);
  Command(Cmd::SaveFinal, &App::OnSaveFinal, &App::OnUpdateOpen);
  Command(Cmd::AttachToEmail, &App::OnAttachToEmail, &App::OnUpdateOpen);
  Command(Cmd::Close, &App::OnFileClose, &App::OnUpdateOpen);
  Command(Cmd::RevertToSaved, &App::OnRevert, &App::OnUpdateRevert);
  Command(Cmd::Print, &App::OnFilePrint, &App::OnUpdateOpen);
  Command(Cmd::Undo, &App::OnEditUndo, &App::OnUpdateEditUndo);
  Command(Cmd::Redo, &App::OnEditRedo, &App::OnUpdateEditRedo);
  Command(Cmd::Exit, &App::OnAppExit);
  Command(Cmd::Preferences, &App::OnPreferences);
  Command(Cmd::QuickStartGuide, &App::OnQuickStart);
  Command(Cmd::UserManual, &App::OnUserManual);
  // A range of one command each, since range handlers are given the id: one handler serves both
  // pages, and their ids need not be neighbours.
  for (const int page : {Cmd::Tutorials, Cmd::FrequentlyAskedQuestions})
    CommandRange(page, page, &App::OnServicePage, &App::OnUpdateServicePage);
  Command(Cmd::About, &App::OnAppAbout, &App::OnUpdateAppAbout);
}

// Destroying frame_ needs the complete CMainFrame, which is known here.
CTalvekSevoApp::~CTalvekSevoApp() = default;

// ---- Start and end

bool CTalvekSevoApp::InitInstance(const CSevoCommandLineInfo& commandLine) {
  vnkLogSetPath(GetUserDataFolder(), static_cast<unsigned>(QCoreApplication::applicationPid()));
  NoteOpening({});
  // Each failure up to the restrictions returns false before the frame exists, so there is no
  // window to take down.
  if (GetOEMDLL().IsMissing()) {
    showMessage(translated("Cannot run! required component is missing or invalid"));
    return false;
  }
  if (!LoadGUILanguage()) return false;
  QStyle* style = nullptr;
  auto* own = qobject_cast<QProxyStyle*>(QApplication::style());
  // The OEM style goes beneath the program's own proxy style, so what the proxy overrides stays in
  // force. The proxy takes ownership of it.
  if (GetOEMDLL().GetVisualManager(style) == OEM_HANDLED && own) own->setBaseStyle(style);
  if (initTalvekPreferences()) {
    showErrorMessage(translated("The settings can't be read"));
    return false;
  }
  if (const std::string names = vnkPathJoin(GetDataFolder(), "fontnames.txt"); vnkFileExists(names))
    dkLoadFontNameMap(names);
  QString productFile = QStringLiteral("product.xml");
  GetOEMDLL().GetProductFile(productFile);
  const std::string product = vnkPathJoin(GetDataFolder(), productFile.toStdString());
  // A missing product file is no error; only one that is there and can't be loaded stops the
  // start. The library may have given another file name above.
  if (vnkFileExists(product) && GetRestrictions().LoadRestrictions(product)) {
    showErrorMessage(
        translated("Unable to initialise.\n\nPlease contact support with the details of the\n"
                   "error message shown below."));
    return false;
  }
  SetTemplateExtension(GetRestrictions().GetText("TemplateExtension"));
  UseDesktopColourDialog(GetRestrictions().IsNewFeatureEnabled("OnSimplePickers"));
  OfferSwatches(!GetRestrictions().IsDisabled("OnUpdateSwatches"));
  // Without a title in the restrictions the product name serves.
  QString title = GetRestrictions().GetText("ApplicationTitle");
  if (title.isEmpty()) title = GetProductName();
  GetOEMDLL().SetAppName(title);
  SetApplicationTitle(title);
  GetRestrictions().SetWorkMode(
      static_cast<WorkMode>(profile().value("DovraPrefs/WorkMode", static_cast<int>(WorkMode::Editing)).toInt()));
  DKSettings& settings = dkSettings();
  settings.appName = GetProductName().toStdString();
  settings.appVersion = kProductVersion;
  settings.appPlatform = "Linux";
  settings.showInvisibles = GetTalvekPreferences().showInvisibles;
  ApplyPreferences(GetTalvekPreferences(), GetTalvekPreferences());
  settings.assignObjectIds = false;
  // The engine calls this for its own texts, so they come in the language of the interface.
  settings.translate = [](const char* english) { return translated(english).toStdString(); };
  settings.cmapFolder = vnkPathJoin(GetDataFolder(), "cmaps");

  CommandRouter& router = CommandRouter::get();
  router.Load(":/commands.txt");
  PageNumberBox::Register();
  CDialog::SetHelp(ShowHelpTopic);
  CColourButton::Register();
  CCustFontComboBox::Register();
  GlyphGrid::Register();
  COriginButton::Register();
  CustomiseDialog::Register();
  nameAccessibleLists();
  router.SetGate(GetCommandGate, GetWorkModeMark);
  frame_ = std::make_unique<CMainFrame>();
  frame_->AddCommandTarget(this);
  auto updates = std::make_unique<UpdateCheck>(*frame_);
  // Both calls have to come before the object is moved into the frame, as `updates` is empty
  // afterwards.
  updates->CheckDaily();
  updates->ReportInstallation();
  frame_->AddCommands(std::move(updates));
  router.UpdateAll();
  // The values come from launch() in the window that started this one: if that stands at 200, 100,
  // this one goes to 250, 150 and doesn't cover it. A negative left edge means that no position
  // was given.
  if (commandLine.windowLeft >= 0) frame_->move(commandLine.windowLeft + 50, commandLine.windowTop + 50);
  frame_->show();
  // The first document is opened before the copies are listed, because showLeftCopies leaves out
  // the one that is open.
  openFirstDocument(commandLine);
  showLeftCopies();
  return GetOEMDLL().GetMainFrameOD().OnStarted(*frame_);
}

namespace {

// What an edition shows its users at their first start; as a rule there is none.
QString welcomeDocument() {
  const QString path = QStringLiteral("%1/welcome-%2.pdf")
                           .arg(QString::fromStdString(GetDataFolder()), QLatin1String(GetUILanguage().code));
  // The mark is set only when the file exists, so one that is installed later is still shown. It
  // is set before the document is opened, so a failure doesn't bring it back at the next start.
  if (profile().value("FirstBoot/Welcomed").toBool() || !QFileInfo::exists(path)) return {};
  profile().setValue("FirstBoot/Welcomed", true);
  return path;
}

// Help is read, so all of its lines are to be seen.
void showTopic(CMainFrame& frame, const QString& title, const QString& target) {
  // An empty target means a bookmark too; other kinds are reported and not followed.
  if (!target.isEmpty() && target != u"bookmark")
    return void(showMessage(translated("Unsupported target type '%1'").arg(target)));
  const std::vector<DKBookmark> bookmarks = dkDocGetBookmarks(GetActiveDKDoc());
  // Takes the first bookmark whose whole title matches, regardless of case.
  const auto found = std::ranges::find_if(bookmarks, [&](const DKBookmark& each) {
    return title.compare(QString::fromStdU16String(each.title), Qt::CaseInsensitive) == 0;
  });
  if (found == bookmarks.end()) return void(showMessage(translated("Help topic '%1' not found").arg(title)));
  frame.GetSevoView().FollowLink(dkBookmarkGetLink(GetActiveDKDoc(), found->item));
  // Comes after the link, which can bring a zoom of its own.
  frame.GetSevoView().SetZoom(1, CTalvekSevoView::FitVisible);
}

}  // namespace

// What was being edited when the program broke off. Opening one of these documents offers its copy.
void CTalvekSevoApp::showLeftCopies() {
  std::vector<NoticeButton> documents;
  for (const std::string& each : dkDocListNewerAutosaves()) {
    const QString path = QString::fromStdString(each);
    if (path == frame_->GetActiveDocument().GetPathName()) continue;
    // The button is pressed long after this function has returned, so it holds its own copy of the
    // path.
    documents.emplace_back(QFileInfo(path).fileName(), [this, path] {
      CTalvekSevoDoc& document = frame_->GetActiveDocument();
      // The user can still keep the current document here; if SaveModified refuses, nothing is
      // recovered. After a recovery the notice is built again without the document that is now
      // open.
      if (document.SaveModified() && document.RecoverDocument(path)) showLeftCopies();  // the others are still there
    });
  }
  if (!documents.empty())
    ShowNotice(
        translated("The program broke off before these documents were saved. Open them to get your changes back:"),
        documents);
}

void CTalvekSevoApp::openFirstDocument(const CSevoCommandLineInfo& commandLine) {
  CTalvekSevoDoc& document = frame_->GetActiveDocument();
  // The cases exclude each other, in this order: a new document, two files side by side, several
  // files, one file, none. Page, topic and commands apply only to a single file.
  if (commandLine.newDocument) {
    document.OnNewDocument(commandLine.width, commandLine.height, commandLine.newPages);
    return;
  }
  const bool beside = commandLine.view == Cmd::CompareHorizontal || commandLine.view == Cmd::CompareVertical;
  if (beside && commandLine.files.size() == 2) {
    // The second file is compared only once the first is open.
    if (!document.OnOpenDocument(commandLine.files[0])) return;
    Q_EMIT GetWishes().CompareWith(commandLine.files[1],
                                   commandLine.view == Cmd::CompareHorizontal ? Qt::Horizontal : Qt::Vertical);
    return;
  }
  if (commandLine.files.size() > 1) return openSeveral(commandLine.files);
  const QString file = commandLine.files.isEmpty() ? welcomeDocument() : commandLine.files[0];
  // Only a start without any file, the welcome document included, brings back a new document that
  // was never saved.
  if (file.isEmpty() && document.RecoverNewDocument()) return;
  if (file.isEmpty() || !document.OnOpenDocument(file)) return;
  if (!commandLine.topic.isEmpty()) showTopic(*frame_, commandLine.topic, commandLine.target);
  // The command line counts pages from 1, the view from 0.
  if (commandLine.page > 0) frame_->GetSevoView().GoToPageIndex(commandLine.page - 1);
  CommandRouter::get().UpdateAll();
  // The view comes first, so the command runs in it. Values of 0 or less mean that none was given.
  for (const int command : {commandLine.view, commandLine.command}) {
    if (command > 0) CommandRouter::get().Run(command);
  }
}

void CTalvekSevoApp::openSeveral(const QStringList& files) {
  QStringList there, missing;
  for (const QString& each : files) {
    // Missing files don't keep the others from opening; they are named together in one notice.
    if (QFileInfo::exists(each))
      there << each;
    else
      missing << translated("'%1' was not found.").arg(each);
  }
  if (!there.isEmpty()) frame_->DropFiles(there);
  if (!missing.isEmpty()) ShowNotice(missing.join(u'\n'));
}

// The frame goes while the rest of the program still stands, and the log is closed last, so that
// what happens on the way can still be written to it.
void CTalvekSevoApp::ExitInstance() {
  if (saveTalvekPreferences()) showErrorMessage(translated("Your preferences could not be saved."));
  frame_.reset();
  CommandRouter::get().SetGate({});
  vnkLogClose();
}

// ---- The File menu

void CTalvekSevoApp::OnUpdateOpen(CCmdUI& ui) {
  ui.Enable(frame_->IsDocumentOpen());
}

void CTalvekSevoApp::OnFileNew() {
  NewDocumentDialog dialog(frame_.get());
  if (dialog.DoModal() != QDialog::Accepted) return;
  // A new window leaves this document alone, so only the other way has to ask about unsaved
  // changes first.
  if (dialog.newWindow)
    LaunchNewWindow(dialog.width, dialog.height, dialog.pages);
  else if (frame_->GetActiveDocument().SaveModified())
    frame_->GetActiveDocument().OnNewDocument(dialog.width, dialog.height, dialog.pages);
}

// Templates have an entry of their own where they end otherwise.
static QString askDocument(QWidget* parent) {
  QString filter = translated(kDocumentsFilter);
  if (const QString ending = QStringLiteral("*.") + GetTemplateExtension(); !filter.contains(ending)) {
    // The 5 is the length of "*.pdf". With the template extension abc the first entry becomes
    // "*.pdf *.abc", and an entry for "*.abc" alone is added at the end. If the filter has the
    // extension already, nothing changes.
    filter.replace(filter.indexOf(u"*.pdf"), 5, QStringLiteral("*.pdf ") + ending);
    filter += QStringLiteral(";;") + translated("PDF Template") + QStringLiteral(" (%1)").arg(ending);
  }
  return askOpenFile(parent, translated("Select PDF file to edit"), filter);
}

void CTalvekSevoApp::OnFileOpen() {
  const QString path = askDocument(frame_.get());
  if (!path.isEmpty()) frame_->OpenFile(path);
}

void CTalvekSevoApp::OnRecentFile(int id) {
  const QString path = frame_->GetRecentFiles().value(id - Cmd::RecentFile1);
  // An entry is dropped only when its file is gone. One that failed to open for another reason, or
  // that the user called off, stays in the list.
  if (!frame_->OpenFile(path) && !QFileInfo::exists(path)) frame_->ForgetRecentFile(path);
}

void CTalvekSevoApp::OnUpdateRecentFile(CCmdUI& ui) {
  const int index = ui.m_nID - Cmd::RecentFile1;
  const QString path = frame_->GetRecentFiles().value(index);
  // With no recent files the first entry stays as a grey "Recent File"; the others vanish.
  ui.SetVisible(!path.isEmpty() || index == 0);
  ui.Enable(!path.isEmpty());
  // Menus take & for the mark of a shortcut key, so it is doubled in the path: a&b.pdf as the
  // first file gives "&1 a&&b.pdf".
  ui.SetText(path.isEmpty()
                 ? translated("Recent File")
                 : QStringLiteral("&%1 %2").arg(index + 1).arg(QString(path).replace(u'&', QStringLiteral("&&"))));
}

void CTalvekSevoApp::OnFileSave() {
  frame_->GetActiveDocument().DoSave();
}

void CTalvekSevoApp::OnUpdateFileSave(CCmdUI& ui) {
  const CTalvekSevoDoc& document = frame_->GetActiveDocument();
  // A new document without a path can be saved even before it is changed.
  ui.Enable(document.IsModified() || (frame_->IsDocumentOpen() && document.GetPathName().isEmpty()));
}

void CTalvekSevoApp::OnFileSaveAs() {
  frame_->GetActiveDocument().DoSaveAs();
}

void CTalvekSevoApp::OnSaveFinal() {
  constexpr int kSave = 1, kCancel = 40146;
  if (runTaskDialog(
          frame_.get(), "saveFinalTaskDlg", translated("Save Final Version"),
          translated("This will produce a smaller PDF with all edit-related information removed.\nAll text fielding, "
                     "change history, grids and guide settings etc. will be omitted though all your edits will "
                     "remain.\n\nThis is useful when you intend to publish a PDF after editing or translation."),
          {{kSave, translated("&Save..."), {}}, {kCancel, translated("Cancel"), {}, true}}) == kCancel)
    return;
  DKSaveOptions options;
  // The choice travels only in these options, so later plain saves are not affected.
  options.finalSave = true;
  frame_->GetActiveDocument().DoSaveAs(options);
}

void CTalvekSevoApp::OnOpenInNewWindow() {
  const QString path = askDocument(frame_.get());
  if (!path.isEmpty()) LaunchNewWindow(path);
}

// The mail program takes the file when it likes, so it stays until this program ends.
void CTalvekSevoApp::OnAttachToEmail() {
  // Made at the first call and shared by later ones; its destructor deletes the folder with the
  // copies when the program ends.
  static const QTemporaryDir folder;
  const CTalvekSevoDoc& document = frame_->GetActiveDocument();
  const QString name = document.GetPortfolio() ? document.GetPathName() : document.GetTitle();
  // Only the last ending is replaced: report.v2.docx becomes report.v2.pdf.
  const QString path = folder.filePath(QFileInfo(name).completeBaseName() + QStringLiteral(".pdf"));
  // What is being typed has to reach the document before the copy is written; if editing can't be
  // left, nothing is sent.
  if (!frame_->GetSevoView().LeaveEditingState()) return;
  if (document.SaveCopy(path))
    showErrorMessage(translated("The document could not be written for sending."));
  else if (BeginMail(frame_.get(), {QStringLiteral("--attach"), path})) {
    // The message below says all there is to say, so the recorded error must not turn up again
    // later.
    vnkErrorClear();
    showMessage(
        translated("There is no mail program that could send the document. If you write your mail in the "
                   "browser, save the document and attach its file there."));
  }
}

void CTalvekSevoApp::OnFileClose() {
  if (frame_->GetActiveDocument().SaveModified()) frame_->GetActiveDocument().OnCloseDocument();
}

void CTalvekSevoApp::OnRevert() {
  if (showMessage(translated("Revert to last saved version (all changes will be lost)?"), true))
    frame_->GetActiveDocument().Revert();
}

void CTalvekSevoApp::OnUpdateRevert(CCmdUI& ui) {
  const CTalvekSevoDoc& document = frame_->GetActiveDocument();
  // Without a path there is no saved version to go back to.
  ui.Enable(document.IsModified() && !document.GetPathName().isEmpty());
}

// Whoever works in the list of a portfolio takes back what was done to it; everywhere else the shown document is meant.
static bool isInPortfolioList(CMainFrame& frame) {
  // Without a portfolio there is no list, and undo goes to the document itself.
  const CDockablePane* list = frame.GetActiveDocument().GetPortfolio() ? frame.GetPane(Cmd::Portfolio) : nullptr;
  return list && list->isAncestorOf(QApplication::focusWidget());
}

static void goBack(CMainFrame& frame, bool redo) {
  SetStatusText({});  // what it tells of the edit holds no more
  CTalvekSevoDoc& document = frame.GetActiveDocument();
  if (isInPortfolioList(frame)) return document.UndoPortfolio(redo);
  redo ? document.Redo() : document.Undo();
}

// Who only looks at a document doesn't change it by these, either.
static bool mayGoBack(const CTalvekSevoDoc& document) {
  // One of the four permissions is enough, as each allows some kind of edit that could be taken
  // back.
  return document.CheckPermission(DK_PERM_MODIFY) || document.CheckPermission(DK_PERM_ANNOTATE) ||
         document.CheckPermission(DK_PERM_FILL_FORMS) || document.CheckPermission(DK_PERM_ASSEMBLE);
}

static void updateBack(CMainFrame& frame, bool redo, CCmdUI& ui) {
  const CTalvekSevoDoc& document = frame.GetActiveDocument();
  // Must choose by the same test as goBack, or the menu would name one step and the command take
  // back another.
  const QString step = isInPortfolioList(frame) ? document.GetPortfolioStep(redo)
                       : redo                   ? document.GetRedoName()
                                                : document.GetUndoName();
  // A step called "Security" makes the entry "&Undo Security". Without a step it is the bare word
  // in grey; with a step but no permission the name stays, in grey.
  ui.Enable(!step.isEmpty() && mayGoBack(document));
  if (step.isEmpty()) return ui.SetText(translated(redo ? "&Redo" : "&Undo"));
  ui.SetText(translated(redo ? "&Redo %1" : "&Undo %1").arg(step));
}

void CTalvekSevoApp::OnEditUndo() {
  goBack(*frame_, false);
}

void CTalvekSevoApp::OnUpdateEditUndo(CCmdUI& ui) {
  updateBack(*frame_, false, ui);
}

void CTalvekSevoApp::OnEditRedo() {
  goBack(*frame_, true);
}

void CTalvekSevoApp::OnUpdateEditRedo(CCmdUI& ui) {
  updateBack(*frame_, true, ui);
}

void CTalvekSevoApp::OnFilePrint() {
  // The command is enabled for every open document, so the permission is checked here, where the
  // user can be told the reason.
  if (!frame_->GetActiveDocument().CheckPermission(DK_PERM_PRINT))
    return void(showMessage(translated("The security settings on this PDF do not allow printing.")));
  PrintDocument(frame_->GetActiveDocument(), frame_->GetSevoView().GetCurrentPage(), frame_.get());
}

void CTalvekSevoApp::OnAppExit() {
  // Goes through the window's close event, as its own close button does.
  frame_->close();
}

void CTalvekSevoApp::OnPreferences() {
  ShowPreferences(*frame_);
}

void CTalvekSevoApp::OnQuickStart() {
  ShowHelpTopic(QStringLiteral("BasicTextEditing"));
}

void CTalvekSevoApp::OnUserManual() {
  ShowHelpTopic(QStringLiteral("Introduction"));
}

// Each edition has its own addresses; without one the command is grey.
void CTalvekSevoApp::OnUpdateServicePage(CCmdUI& ui) {
  // An address decides both whether the entry is seen and whether it can be used.
  ui.SetVisible(!GetServicePage(ui.m_nID).isEmpty());
  ui.Enable(ui.visible());
}

void CTalvekSevoApp::OnServicePage(int id) {
  const QUrl address = GetServicePage(id);
  OpenOnDesktop(address, translated("The help page could not be opened: %1").arg(address.toDisplayString()));
}

void CTalvekSevoApp::OnUpdateAppAbout(CCmdUI& ui) {
  ui.SetText(translated("&About %1...").arg(GetApplicationTitle()));
}

void CTalvekSevoApp::OnAppAbout() {
  AboutDlg(frame_.get()).DoModal();
}

// ---- Further windows

namespace {

void launch(QStringList arguments) {
  // The position lets InitInstance of the new process set its window a little off this one.
  // Without a main frame it is left out.
  if (const CMainFrame* frame = GetMainFrame())
    arguments << QStringLiteral("/wleft=%1").arg(frame->x()) << QStringLiteral("/wtop=%1").arg(frame->y());
  // Detached, so the new window lives on when this program ends.
  if (!QProcess::startDetached(QCoreApplication::applicationFilePath(), arguments))
    showMessage(translated("A new window could not be opened."));
}

}  // namespace

void LaunchNewWindow(const QString& path) {
  launch({path});
}

void LaunchNewWindow(double width, double height, int pages) {
  // The document is not made here: the new process reads these options and makes it in
  // openFirstDocument.
  launch({QStringLiteral("/newDoc=1"), QStringLiteral("/width=%1").arg(width), QStringLiteral("/height=%1").arg(height),
          QStringLiteral("/numNewPages=%1").arg(pages)});
}
