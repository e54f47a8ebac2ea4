/*
 * Runs the translation commands of the main window: a page translated in place by a machine, the
 * document translated into a new file, paragraphs exported for people to translate, and their file
 * imported again. The handlers ask in a dialog, then run the work behind a progress window.
 * Changes to the open document go through EditSlowly and so become undo steps; a run that fails
 * halfway is taken back with ForgetUndoStep. An import stores its file and options in the
 * document's private dictionary, where OnRefreshStory finds them to repeat it for one story
 * without asking.
 */
#include "editor/translate/translatecommands.h"

#include <QFileInfo>
#include <QLocale>
#include <utility>

#include "commandnames.h"
#include "corvan2/flow/frames/beginedit.h"
#include "dkd/document/dkchanges.h"
#include "dkd/font/dkreplacedict.h"
#include "dkd/layout/dkfitsettings.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/security/dksecurity.h"
#include "editor/translate/autotranslatedlg.h"
#include "editor/translate/onlinecommands.h"
#include "editor/translate/transdialogs.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"
#include "sevo/shell/wishes.h"
#include "sevo/view/view.h"
#include "talvek3/macros/vnkstyle.h"
#include "talvek3/translate/transfile.h"
#include "talvek3/translate/translatedoc.h"
#include "utils/appservices.h"
#include "utils/filedialogs.h"
#include "utils/msgbox.h"
#include "utils/prefs.h"
#include "utils/progress.h"

namespace {

// Keys in the document's private dictionary. They are stored with the document, so another
// spelling would no longer find what an earlier import left there. kFitting names a dictionary
// inside that one, and kAlignment is an entry of the inner one.
const DKName kLastFile = dkNameCreate("Last Import XML File"), kFit = dkNameCreate("Import XML Auto-fit"),
             kResetSpacing = dkNameCreate("Import XML Reset Spacing"), kFitting = dkNameCreate("Fitting"),
             kAlignment = dkNameCreate("Alignment");

// What the status bar says of a translation that is done.
QString leftOutText(const TransDone& done) {
  if (done.leftOut.empty()) return {};
  // Starts with a comma because both doneText and importFrom append it to a finished phrase.
  return ", " + translated("without signs that no font has: %1").arg(QString::fromStdU16String(done.leftOut));
}

// The first count is told even when it is zero, the others only when there is something to tell:
// 12 replaced, 0 broken and 2 overset give "12 paragraphs translated, 2 texts without room".
QString doneText(const TransDone& done) {
  QString text = translated("%1 paragraphs translated").arg(QLocale().toString(done.replaced));
  if (done.broken) text += ", " + translated("%1 left as they were").arg(QLocale().toString(done.broken));
  if (done.overset) text += ", " + translated("%1 texts without room").arg(QLocale().toString(done.overset));
  return text + leftOutText(done);
}

// What the document remembers of its last import.
QString storedText(DKName key) {
  const DKDict* own = dkDocGetPrivateDict(GetActiveDKDoc(), false);
  return QString::fromStdU16String(dkString2ichar(dkDictGet(own, key).asString()));
}
void storeText(DKName key, const QString& text) {
  // A text that is stored already is not written again. importFrom calls this within its edit, so
  // Undo takes the stored options back together with the paragraphs.
  if (storedText(key) == text) return;
  DKDict* own = dkDocGetPrivateDict(GetActiveDKDoc(), true);
  dkDictPut(own, key, DKObj(dkStringCreateText(*own->pool, text.toStdU16String())));
}

// How text was fitted when the document got its last translation. An alignment says that it was adjusted.
constexpr int kToBoth = 'F';
DKTLAutofitSettings storedFitting() {
  const DKDict* stored = dkDictGetDict(dkDocGetPrivateDict(GetActiveDKDoc(), false), kFitting);
  // Whether lines are adjusted is not read from the settings themselves but from the alignment
  // beside them. A document without the inner dictionary gets kTransFitting.
  return stored ? dkTLAutofitSettingsRead(stored, dkDictGetInt(stored, kAlignment) == kToBoth) : kTransFitting;
}
void storeFitting(const DKTLAutofitSettings& fitting) {
  // In a document with nothing stored, storedFitting answers kTransFitting, so settings equal to
  // that create no dictionary and still read back the same.
  if (fitting == storedFitting()) return;
  DKDict* stored = dkDictMakeDict(dkDocGetPrivateDict(GetActiveDKDoc(), true), kFitting);
  dkTLAutofitSettingsWrite(stored, fitting);
  dkTLFitPutUnless(stored, kAlignment, fitting.adjust ? kToBoth : 0, 0);
}

// The user's own style by its path, or one that comes with the program.
std::string readStyle(const std::string& setting, const char* usual) {
  std::string text;
  // The usual name with ".cfg" stands for the built-in style, and the disk isn't touched for it.
  // Another setting is looked up from the translation folder, and when it can't be read the
  // built-in style takes its place.
  if (setting != std::string(usual) + ".cfg" &&
      vnkReadFile(vnkPathJoin(GetDataFolder() + "/translation", setting), text) == 0)
    return text;
  // The failed read has been dealt with here, so its error must not turn up later as the reason of
  // something else.
  vnkErrorClear();
  return std::string(vnkStyleFind(usual));
}

// Finds the paragraph numbers of one story by an export that writes no file. The result goes into
// TransHow::only, which narrows an import to this story.
std::unordered_set<std::int32_t> numbersOf(DKDoc* doc, const DKTLStory* story) {
  std::unordered_set<std::int32_t> numbers;
  std::vector<TransStory> stories;
  VNKProgress progress;
  // The export need not go beyond the page where the story ends. Stories are told apart by
  // address, so `story` has to be the very object the export meets, and it must have at least one
  // page.
  const TransWhat what{.last = dkDocFindPage(doc, story->pages.back().page->ref),
                       .wants = [story](const DKTLStory& each) { return &each == story; }};
  if (dkTranslateExport(doc, what, progress, stories)) vnkErrorClear();
  for (const TransStory& each : stories)
    for (const TransPara& para : each.paras) numbers.insert(para.id);
  return numbers;
}

// Counted from 1 on the page where it begins.
int findNumber(const DKTLStory& story) {
  std::vector<DKTLStory*> stories;
  if (vnkPageBeginEdit(story.pages.front().page, stories)) vnkErrorClear();
  // The place in the list starts at 0, hence the 1 added: the third story in the list has index 2
  // and gets number 3. The number goes into the export's file name and the title of the import
  // dialog.
  return static_cast<int>(std::ranges::find(stories, &story) - stories.begin()) + 1;
}

// The caret stays where it was. What was marked isn't there any more, and other words would be instead.
void unmark(const CTalvekSevoDoc& document) {
  DocSelection selection = document.getSelection ? document.getSelection() : DocSelection();
  // The exchange clears the mark and gives its old value in one go. Without a mark, or when nobody
  // is typing, the selection isn't set again.
  if (!selection.typing || std::exchange(selection.marked, 0) == 0) return;
  document.setSelection(selection);
}

}  // namespace

// The commands registered with WhenOpen need no more than an open document to be enabled. Their
// handlers ask for the permission themselves: copying for OnTranslateDocument and OnExport,
// modifying for OnImport.
TranslateCommands::TranslateCommands(CMainFrame& frame) : frame_(frame) {
  using Me = TranslateCommands;
  Command(Cmd::AutoTranslate, &Me::OnAutoTranslate, &Me::OnUpdateAutoTranslate);
  Command(Cmd::TranslateDocument, &Me::OnTranslateDocument, frame_.WhenOpen());
  Command(Cmd::ExportTranslation, &Me::OnExport, frame_.WhenOpen());
  Command(Cmd::ImportTranslation, &Me::OnImport, frame_.WhenOpen());
  Command(Cmd::RefreshStory, &Me::OnRefreshStory, &Me::OnUpdateRefresh);
}

// Pages that are read as they are in the file have lines, and no texts that could be translated.
void TranslateCommands::OnUpdateAutoTranslate(CCmdUI& ui) {
  ui.Enable(frame_.GetActiveDocument().CheckPermission(DK_PERM_MODIFY) && !GetTalvekPreferences().diagnostic);
}

void TranslateCommands::OnUpdateRefresh(CCmdUI& ui) {
  const CTalvekSevoDoc& document = frame_.GetActiveDocument();
  // Typing is required because currentStory finds a story by the caret, and there is none to
  // refresh without it.
  ui.Enable(document.CheckPermission(DK_PERM_MODIFY) && document.getSelection && document.getSelection().typing);
}

// Takes the stories of the caret's page and picks the one nearest to the caret, within kReach.
// Without typing, without a page, or when the page can't be prepared for editing, the answer is
// null, so callers must test it.
DKTLStory* TranslateCommands::currentStory() const {
  const CTalvekSevoDoc& document = frame_.GetActiveDocument();
  const DocSelection selection = document.getSelection ? document.getSelection() : DocSelection();
  DKPage* page = selection.typing ? dkDocGetPage(document.GetDKDoc(), selection.page) : nullptr;
  std::vector<DKTLStory*> stories;
  if (!page || vnkPageBeginEdit(page, stories)) return nullptr;
  DKTLPlace place;
  constexpr double kReach = 20;  // points
  return dkTLFindNearest(stories, page, selection.caret, kReach, place);
}

void TranslateCommands::OnAutoTranslate() {
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  const int page = frame_.GetSevoView().GetCurrentPage();
  // MayEditPage also refuses a page that could not be read to its end, and tells the user so.
  // Asking now spares them the dialog for an edit that would be refused.
  if (!document.MayEdit(DK_PERM_MODIFY) || !document.MayEditPage(page)) return;
  // A page without words has nothing to send. Text recognition is offered when that command is
  // enabled, but the translation doesn't go on by itself afterwards: the user starts it again.
  if (!dkPageHasWords(dkDocGetPage(document.GetDKDoc(), page))) {
    const bool canRecognise = CommandRouter::get().IsEnabled(Cmd::RecogniseText);
    const QString none = translated(
        "There is no editable text on this page. \nIf you can see text it may be a scanned image\nor text outlines "
        "(drawings).");
    if (!canRecognise)
      showMessage(none);
    else if (showMessage(none + "\n\n" + translated("Would you like to convert to editable text (OCR)?"), true))
      CommandRouter::get().Run(Cmd::RecogniseText);
    return;
  }
  const ChosenTranslator chosen = GetTranslator(true);
  AutoTranslateDialog dialog(chosen, dkPageGetLanguage(dkDocGetPage(document.GetDKDoc(), page)), &frame_);
  if (dialog.DoModal() != QDialog::Accepted) return;
  TransDone done;
  // Captures by reference, which holds because EditSlowly runs it before returning. `done` is
  // filled along the way, so its counts can also be read after a failure.
  const auto change = [&](VNKProgress* progress) {
    const TransTask task{page, page, dialog.language.code, dialog.flip};
    return dkTranslatePages(document.GetDKDoc(), *chosen.translator, task, *progress, done);
  };
  // First and last page are the same here, which makes Edit treat this as a change of one page and
  // check that page again.
  const bool finished = document.EditSlowly("Translate Page", DK_PERM_MODIFY,
                                            {DocChange::Look | DocChange::Text | DocChange::Annots, page, page}, change,
                                            "The page could not be translated.");
  if (finished) {
    unmark(document);
    SetStatusText(doneText(done));
  } else if (done.replaced > 0) {
    // Paragraphs replaced before the failure have left an undo step, and restoring it removes the
    // half-translated page. With none replaced, Edit may have dropped its step, and this would
    // take back the user's edit before it.
    document.ForgetUndoStep();
  }
}

void TranslateCommands::OnTranslateDocument() {
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  // Permission to copy is enough, since the translation goes into another file and the open
  // document stays as it is.
  if (!document.MayEdit(DK_PERM_COPY)) return;
  const ChosenTranslator chosen = GetTranslator(false);
  const std::string textIn =
      dkPageGetLanguage(dkDocGetPage(document.GetDKDoc(), frame_.GetSevoView().GetCurrentPage()));
  TranslateDocumentDialog dialog(chosen, textIn, &frame_);
  if (dialog.DoModal() != QDialog::Accepted) return;
  const std::string name = QFileInfo(document.GetTitle()).completeBaseName().toStdString();
  const QString target = askSaveFile(&frame_, translated("Save Translation As"),
                                     QString::fromStdString(transProposeName(name, dialog.language.code)), kPdfFilter);
  if (target.isEmpty()) return;
  // `chosen` is const, but that covers the pointer and not the translator behind it, so the
  // language can still be set.
  chosen.translator->from = dialog.from;
  const int page = frame_.GetSevoView().GetCurrentPage();
  TransFileTask task;
  task.to = dialog.language.code;
  task.sideBySide = dialog.sideBySide;
  // A preview is the current page alone: with page index 4, first and last both become 4.
  // Otherwise the task keeps its default range.
  if (dialog.preview) task.first = task.last = page;
  TransDone done;
  std::string copy;
  // Each step runs only when the one before gave 0, and the first error is the one that counts.
  // The translator reads a temporary copy, not the open document.
  int error = vnkTmpName(copy, "pdf");
  if (!error) error = document.SaveCopy(QString::fromStdString(copy));
  if (!error) {
    // Lives in this block, so the progress window is gone before a message appears or the new file
    // opens.
    CProgressDialog window(translated("Translate Document"), &frame_);
    error = dkTranslateToFile(copy, target.toStdString(), *chosen.translator, task, window.progress(), done);
  }
  // The temporary copy goes whether the translation worked or not. The name is empty when none
  // could be made.
  if (!copy.empty()) vnkUnlink(copy);
  if (error) return showErrorMessage(translated("The document could not be translated."));
  // The counts are shown only once the translated file is open.
  if (frame_.OpenFile(target)) SetStatusText(doneText(done));
}

// ---- Files for translators

void TranslateCommands::OnExport() {
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  if (!document.MayEdit(DK_PERM_COPY)) return;
  const DKTLStory* story = currentStory();
  // `story` is null without a caret in a text, and the dialog is told so. The code below follows
  // the pointer whenever wholeStory is set, so the dialog must not allow that choice without a
  // story.
  TransExportDlg dialog(frame_, story != nullptr);
  if (dialog.DoModal() != QDialog::Accepted) return;
  DKDoc* doc = document.GetDKDoc();
  TransWhat what{.first = dialog.first, .last = dialog.last, .markedOnly = dialog.markedOnly};
  QString name = QFileInfo(document.GetTitle()).completeBaseName();
  if (dialog.wholeStory) {
    // For a whole story the page range of the dialog gives way to one from the first page to the
    // page where the story ends, and the filter lets no other story through.
    what.first = 0;
    what.last = dkDocFindPage(doc, story->pages.back().page->ref);
    what.wants = [story](const DKTLStory& each) { return &each == story; };
    const int page = dkDocFindPage(doc, story->pages.front().page->ref);
    // Page numbers in the name count from 1 and have three digits: the second story on page index
    // 4 adds " pge-005 stry-002".
    name +=
        QStringLiteral(" pge-%1 stry-%2").arg(page + 1, 3, 10, QChar('0')).arg(findNumber(*story), 3, 10, QChar('0'));
  }
  const QString path =
      askSaveFile(&frame_, translated(dialog.wholeStory ? "Export Current Story" : "Save Exported Text As"), name,
                  dialog.isXML ? "XML (*.xml)" : "Plain Text (*.txt)", dialog.isXML ? "xml" : "txt");
  if (path.isEmpty()) return;
  const TalvekPreferences& preferences = GetTalvekPreferences();
  const std::string style = dialog.isXML ? readStyle(preferences.transXMLConfig, kTransXML)
                                         : readStyle(preferences.transTextConfig, kTransText);
  int count = 0, error = 0;
  {
    // The block closes the progress window before a message or the status text follows.
    CProgressDialog window(translated(dialog.wholeStory ? "Exporting Story" : "Exporting Document"), &frame_);
    error = dkTranslateWriteFile(doc, document.GetTitle().toStdString(), style, what, path.toStdString(),
                                 window.progress(), count);
  }
  if (error) return showErrorMessage(translated("Unable to export selection for translation"));
  SetStatusText(translated("%1 paragraphs exported").arg(QLocale().toString(count)));
}

// Tells the import dialog what a file would bring. It reads the file and checks it against the
// document as importFrom does before its edit, but starts no edit itself.
QString TranslateCommands::describe(const QString& file, const TransHow& how) const {
  DKDoc* doc = frame_.GetActiveDocument().GetDKDoc();
  const VNKErrorGuard guard;
  const std::string style = readStyle(GetTalvekPreferences().transTextConfig, kTransText);
  std::vector<TransStory> stories;
  TransDone done;
  std::vector<DKFontNeed> needs;
  CProgressDialog window(translated("Reading Translation"), &frame_);
  // The error text is built before the guard goes out of scope, so it still tells of this reading
  // or check.
  if (dkTranslateReadFile(file.toStdString(), style, stories, &window.progress()) ||
      dkTransFlightCheck(doc, stories, how, window.progress(), done, needs))
    return lastErrorText();
  QString text = translated("%1 paragraphs are new.").arg(QLocale().toString(done.replaced));
  // Paragraphs unknown to the document are told only when `only` doesn't narrow the import.
  if (done.unknown.empty() || !how.only.empty()) return text;
  text += ' ' + translated("%1 are not in the document, or have changed there since the export:")
                    .arg(QLocale().toString(static_cast<qlonglong>(done.unknown.size())));
  // One unknown paragraph is quoted as an example, with white space simplified and cut to 60
  // characters, so that people can recognise the place.
  for (const TransStory& story : stories)
    for (const TransPara& para : story.paras)
      if (para.id == done.unknown.front())
        return text + "\n\"" + QString::fromStdU16String(para.GetText()).simplified().left(60) + "\"";
  return text;
}

void TranslateCommands::OnImport() {
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  if (!document.MayEdit(DK_PERM_MODIFY)) return;
  TransHow how;
  const DKTLStory* story = currentStory();
  // With the caret in a story the import is for that story alone, and the title of the dialog says
  // so.
  if (story) how.only = numbersOf(document.GetDKDoc(), story);
  // The dialog calls describe through a reference to `how`. While it is open `how` holds just the
  // paragraph numbers; fitting and spacing are filled in after it closes.
  CTransImport dialog(frame_,
                      story ? translated("Import Translation for Story %1").arg(findNumber(*story))
                            : translated("Import Document Translation"),
                      [&](const QString& file) { return describe(file, how); });
  dialog.fitting = storedFitting();
  const QString last = storedText(kLastFile);
  if (QFileInfo(last).isFile()) {
    dialog.file = last;
    // Compared with "0" and not with "1", so any other stored text, an empty one included, counts
    // as yes.
    dialog.fit = storedText(kFit) != "0";
    dialog.resetSpacing = storedText(kResetSpacing) != "0";
  }
  if (dialog.DoModal() != QDialog::Accepted) return;
  // Without a fit, how.fitting stays empty, which importFrom stores as "0".
  if (dialog.fit) how.fitting = dialog.fitting;
  how.resetSpacing = dialog.resetSpacing;
  importFrom(dialog.file, how);
}

void TranslateCommands::OnRefreshStory() {
  const QString last = storedText(kLastFile);
  const DKTLStory* story = currentStory();
  // With the last file gone, or no story at the caret, there is nothing to repeat, and the user
  // gets the dialog instead.
  if (!QFileInfo(last).isFile() || !story) return OnImport();
  TransHow how{.only = numbersOf(GetActiveDKDoc(), story), .resetSpacing = storedText(kResetSpacing) != "0"};
  if (storedText(kFit) != "0") how.fitting = storedFitting();
  importFrom(last, how);
}

// Works in two passes. The first reads the file and finds out which fonts are needed, outside any
// edit, so the user can still give up with nothing changed. The second imports as one undo step.
void TranslateCommands::importFrom(const QString& file, const TransHow& how) {
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  std::vector<TransStory> stories;
  const std::string style = readStyle(GetTalvekPreferences().transTextConfig, kTransText);
  constexpr char kFailed[] = "Unable to import for translation";
  DKDoc* doc = document.GetDKDoc();
  std::vector<DKFontReplacement> fonts;
  {
    // Counts of the check are kept apart from `done`, which is to hold those of the real import.
    TransDone found;
    std::vector<DKFontNeed> needs;
    int error = 0;
    {
      CProgressDialog window(translated("Reading Translation"), &frame_);
      error = dkTranslateReadFile(file.toStdString(), style, stories, &window.progress());
      if (!error) error = dkTransFlightCheck(doc, stories, how, window.progress(), found, needs);
    }
    if (error) return showErrorMessage(translated(kFailed));
    bool goOn = true;
    // The receivers answer through `fonts` and `goOn`, so they have to run before the emit
    // returns. Without an answer goOn stays true and the import continues without replacements.
    if (found.replaced > 0 && dkFontAuditNeeds(doc, needs)) Q_EMIT GetWishes().AskFonts(needs, &frame_, fonts, goOn);
    if (!goOn) return;
  }
  TransDone done;
  // Covers the whole document, counted from 0: ten pages give 0 to 9.
  const DocChange all{DocChange::Look | DocChange::Text | DocChange::Annots, 0, dkDocGetPageCount(doc) - 1};
  const auto change = [&](VNKProgress* progress) {
    // Replacements are entered before the import so that it can find them, and within the edit so
    // that Undo removes them too.
    for (const DKFontReplacement& each : fonts) dkReplaceDictAdd(doc, each.font, each.by);
    const int error = dkTranslateImport(doc, stories, how, *progress, done);
    // An import that replaced nothing isn't remembered, so a later refresh still uses the file of
    // the last one that did.
    if (error || done.replaced == 0) return error;
    storeText(kLastFile, file);
    storeText(kFit, how.fitting ? "1" : "0");
    if (how.fitting) storeFitting(*how.fitting);
    storeText(kResetSpacing, how.resetSpacing ? "1" : "0");
    return 0;
  };
  const std::uint64_t before = doc->changes;
  if (!document.EditSlowly("Import Translation", DK_PERM_MODIFY, all, change, kFailed)) {
    // A counter that moved means that Edit kept a step, and restoring it removes the partial
    // import. If it stands still, the newest step belongs to earlier work. Restoring puts another
    // DKDoc in place, so `doc` must not be used afterwards.
    if (doc->changes != before) document.ForgetUndoStep();
    return;
  }
  unmark(document);
  QString text = translated("%1 paragraphs imported").arg(QLocale().toString(done.replaced));
  if (!done.fonts.empty()) text += "  (" + QString::fromStdString(done.fonts.front()) + ")";
  SetStatusText(text + leftOutText(done));
}

// Over a translated paragraph stands what it was before.
static QString originalAt(DKPage* page, Point point) {
  // Asked at every call, so a changed preference takes effect without registering the tip again.
  if (!GetTalvekPreferences().showTextPopups) return {};
  return MakeTip(QString::fromStdU16String(dkTranslateGetOriginal(page, point)));
}

// Hooks translation into the main window. The frame receives the command objects by unique_ptr,
// and TranslateCommands keeps a reference to the frame, which therefore has to outlive it.
void AddTranslate(CMainFrame& frame) {
  frame.GetSevoView().AddTip(originalAt);
  frame.AddCommands(std::make_unique<TranslateCommands>(frame));
  frame.AddCommands(std::make_unique<OnlineCommands>(frame));
  AddTranslationPreferences(frame);
}
