/*
 * Builds the preferences sheet from one page for each subject and puts its results into effect.
 * Most pages bind their controls to fields of a shared copy of the preferences; values that need
 * converting sit in members of the page until OnOK writes them into the copy. What lies outside
 * the copy, such as the looks, the user's name or the document's initial view, is written in
 * OnApply. ShowPreferences makes the copy, runs the sheet and, once it is accepted, replaces the
 * global preferences, brings the open document and the view up to date and saves.
 */
#include "sevo/shell/prefssheet.h"

#include <QCheckBox>
#include <QFileInfo>
#include <QUrl>
#include <cmath>

#include "corvan2/flow/frames/beginedit.h"
#include "dkd/document/dkdocoptions.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/document/dksettings.h"
#include "dkd/security/dksecurity.h"
#include "global/vnkfile.h"
#include "platform/resource.h"
#include "sevo/document/restrictions.h"
#include "sevo/shell/languages.h"
#include "sevo/shell/mainframe.h"
#include "sevo/shell/updates.h"
#include "sevo/shell/wishes.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/desktop.h"
#include "utils/filedialogs.h"
#include "utils/msgbox.h"
#include "utils/pagecontrols.h"
#include "utils/prefs.h"
#include "utils/spelllanguage.h"
#include "utils/taskdialog.h"

namespace {

// What an edition has taken from its documents can't be prepared for them, either.
bool isDisabled(const char* command) {
  // Without an open document the answer is false, so the pages leave their controls usable then.
  return GetActiveDKDoc() && GetRestrictions().IsDisabled(command);
}

class AppearancePage : public CPropertyPage {
 public:
  AppearancePage() : CPropertyPage("PrefsAppearance"), looks_(static_cast<int>(GetChosenLooks())) {
    Bind("looks", looks_);
    Bind("language", language_);
    const auto languages = GetAvailableLanguages();
    for (const UILanguage* language : languages) {
      // The count before the item is added is the index it will get: for the third language it is
      // 2.
      if (language == &GetNextUILanguage()) language_ = Item<QComboBox>("language")->count();
      Item<QComboBox>("language")->addItem(QString::fromUtf8(language->nativeName), language->code);
    }
    for (const char* control : {"language", "languageLabel"}) item(control)->setVisible(languages.size() > 1);
    OnUser("askAgain", [this] {
      // Happens on the click and not on OK, so cancelling the sheet doesn't take it back.
      askEverythingAgain();
      Enable({"askAgain"}, false);
    });
  }
  void OnInitDialog() override { Enable({"askAgain"}, hasRememberedAnswers()); }
  void OnApply() override {
    SetChosenLooks(static_cast<Looks>(looks_));
    const QString code = Item<QComboBox>("language")->itemData(language_).toString();
    // Compares with the language chosen for the next start, not with the running one. Someone who
    // runs English, has chosen German and now returns to English gets past this line, but sees no
    // message below, because the next start brings no change.
    if (code == QLatin1String(GetNextUILanguage().code)) return;
    SetLanguageCode(code);
    if (&GetNextUILanguage() != &GetUILanguage())
      showDone(translated("The user interface language will change next time you start the application."));
  }

 private:
  int looks_, language_ = 0;
};

class EditingPage : public CPropertyPage {
 public:
  // Fields bound through `preferences` change the sheet's copy directly. The units, the paste
  // setting and the stamps folder have another form in the controls than in the preferences, so
  // they go through members and OnOK.
  explicit EditingPage(TalvekPreferences& preferences)
      : CPropertyPage("PrefsEditing"), preferences_(preferences), units_(preferences.GetUnitIndex()) {
    Bind("units", units_);
    Bind("tool", preferences.defaultTool);
    Bind("showChanges", preferences.showChanges);
    Bind("changeColour", preferences.changeColour);
    Bind("smartQuotes", preferences.smartQuotes);
    Bind("detectBold", preferences.detectBold);
    Bind("detectTabs", preferences.detectTabs);
    Bind("detectLines", preferences.detectUnderlines);
    Bind("croppedText", preferences.includeCroppedText);
    Bind("textPopups", preferences.showTextPopups);
    Bind("diagnostic", preferences.diagnostic);
    Bind("pasteFormats", pasteFormats_);
    Bind("smoothLines", preferences.smoothLines);
    Bind("stamps", stamps_);
    OnUser("diagnostic", [this] { enableDetecting(); });
    OnUser("log", [] {
      const QString path = QString::fromStdString(vnkLogGetPath());
      // A log can have a path before there is a file, and the desktop would have nothing to open.
      if (!QFileInfo::exists(path)) return showDone(translated("The log is still empty."));
      OpenOnDesktop(QUrl::fromLocalFile(path), translated("No program could be started for '%1'.").arg(path));
    });
    OnUser("showChanges", [this] { enableColour(); });
    OnUser("browse", [this] { chooseStamps(); });
  }
  void OnInitDialog() override {
    enableColour();
    enableDetecting();
    // Has to follow enableColour, which would enable the colour again when changes are shown.
    if (isDisabled("ShowChanges")) Enable({"showChanges", "changeColour"}, false);
  }
  bool OnOK() override {
    preferences_.pasteWithFormatting = pasteFormats_;
    preferences_.rulerUnits = kUnitNames[units_].name;
    // A folder that wasn't touched is not written, so the preference keeps what it held, even if
    // that differs from the folder in use.
    if (stamps_.toStdString() != GetUserStampsFolder()) preferences_.stampsFolder = stamps_.toStdString();
    return true;
  }

 private:
  void enableColour() { Enable({"changeColour"}, Item<QCheckBox>("showChanges")->isChecked()); }

  // Editions can keep all of that to themselves.
  void enableDetecting() {
    // While the diagnostic box is checked the detection options are greyed out and the log can be
    // opened, provided it has a path. Without the feature level all of these controls are off,
    // whatever the box says.
    const bool open = GetRestrictions().HasFeatureLevel(3), raw = Item<QCheckBox>("diagnostic")->isChecked();
    Enable({"smoothLines", "diagnostic"}, open);
    Enable({"detectBold", "detectTabs", "detectLines", "croppedText"}, open && !raw);
    Enable({"log"}, open && raw && !vnkLogGetPath().empty());
  }

  void chooseStamps() {
    const QString folder =
        askFolder(this, translated("Please select a folder containing user-defined stamp annotations:"), {});
    if (folder.isEmpty()) return;
    // Takes over what the user has entered in the other controls so far; Show would otherwise put
    // their older values back.
    Read();
    stamps_ = folder;
    Show();
  }

  // Must stay ahead of pasteFormats_, whose initialiser reads through this reference: members are
  // initialised in the order of their declaration.
  TalvekPreferences& preferences_;
  int units_;
  bool pasteFormats_ = preferences_.pasteWithFormatting != 0;
  QString stamps_ = QString::fromStdString(GetUserStampsFolder());
};

class SpellingPage : public CPropertyPage {
 public:
  explicit SpellingPage(TalvekPreferences& preferences)
      : CPropertyPage("PrefsSpelling"), preferences_(preferences), language_(GetSpellLanguageIndex()) {
    for (const SpellLanguage& each : kSpellLanguages) Item<QComboBox>("spelling")->addItem(translated(each.name));
    Bind("spelling", language_);
    Bind("hyphenation", preferences.hyphenation);
    Bind("upperCase", preferences.ignoreUppercase);
    Bind("numbers", preferences.ignoreNumbers);
    Bind("nonLatin", preferences.ignoreNonLatin);
    // Connected after the list is filled, because adding the first item already changes the
    // current index. The language the page begins with therefore needs the direct call below.
    connect(Item<QComboBox>("spelling"), &QComboBox::currentIndexChanged, this, &SpellingPage::showDictionary);
    showDictionary(language_);
    if (isDisabled("OnToolsSpelling")) Enable({"spelling", "hyphenation", "upperCase", "numbers", "nonLatin"}, false);
  }
  bool OnOK() override {
    preferences_.language = kSpellLanguages[language_].code;
    return true;
  }

 private:
  void showDictionary(int language) {
    // The index is tested before the table is read, since a combo box without a selection reports
    // -1. In that case the label stays empty, as it does for a language whose dictionary is there.
    const bool known = language >= 0 && SpellerAvailable(kSpellLanguages[language]);
    const QString missing = translated("Its words can't be checked: the package %1 isn't installed.");
    Item<QLabel>("dictionary")
        ->setText(known || language < 0 ? QString() : missing.arg(GetSpellPackage(kSpellLanguages[language])));
  }

  TalvekPreferences& preferences_;
  int language_;
};

class SavingPage : public CPropertyPage {
 public:
  explicit SavingPage(TalvekPreferences& preferences) : CPropertyPage("PrefsSaving"), name_(getUserName()) {
    Bind("userName", name_);
    Bind("backup", preferences.backupOnSave);
    Bind("autoSave", preferences.doAutoSave);
    Bind("minutes", preferences.autoSaveInterval);
    Bind("pdf14", preferences.savePDF14);
    Bind("overset", preferences.checkForOverset);
    Bind("layoutInfo", preferences.addDovraInfo);
    // Asks the restrictions directly and not through isDisabled, so the box is hidden even when no
    // document is open.
    item("overset")->setHidden(GetRestrictions().IsDisabled("OnFlightCheck"));
  }
  void OnApply() override { setUserName(name_); }

 private:
  QString name_;
};

// The zooms that a document can open with, in the order of the form's list.
struct InitialZoom {
  DKOpenAction::Fit fit;
  // Counts for DKOpenAction::Zoom alone, as a factor with 1 for full size; the other fits carry 0.
  double zoom;
};
constexpr InitialZoom kInitialZooms[] = {
    {DKOpenAction::Default, 0},      {DKOpenAction::Zoom, 1},    {DKOpenAction::Page, 0},   {DKOpenAction::Width, 0},
    {DKOpenAction::VisibleWidth, 0}, {DKOpenAction::Zoom, .25},  {DKOpenAction::Zoom, .5},  {DKOpenAction::Zoom, .75},
    {DKOpenAction::Zoom, 1},         {DKOpenAction::Zoom, 1.25}, {DKOpenAction::Zoom, 1.5}, {DKOpenAction::Zoom, 2},
    {DKOpenAction::Zoom, 4},         {DKOpenAction::Zoom, 8},    {DKOpenAction::Zoom, 16},  {DKOpenAction::Zoom, 24},
    {DKOpenAction::Zoom, 32},        {DKOpenAction::Zoom, 64}};
// Indexed by the position in the form's list. The constructor of LoadingPage goes the other way: 4
// becomes position 3, and a value that isn't listed here becomes position 1.
constexpr int kDefaultZooms[] = {0, 1, 2, 4};  // values of the preference

// Finds the list entry for a document's open action, which may hold a zoom that the list lacks. A
// fit without a number matches by its kind; an unknown fit or a zoom of 0 or less gives entry 0,
// the default.
int nearestZoom(const DKOpenAction& action) {
  int best = 0;
  double distance = HUGE_VAL;
  for (int i = 0; i < static_cast<int>(std::size(kInitialZooms)); ++i) {
    if (kInitialZooms[i].fit != action.fit) continue;
    if (action.fit != DKOpenAction::Zoom) return i;
    if (action.zoom <= 0) return 0;
    // Measures by ratio, not by difference. A zoom of 3 lies as far from 2 as from 4 by
    // difference, but the logarithms give 0.41 and 0.29, so entry 12 with zoom 4 wins. On a tie
    // the earlier entry stays: zoom 1 gives entry 1, not 8.
    const double away = std::abs(std::log(kInitialZooms[i].zoom / action.zoom));
    if (away < distance) {
      distance = away;
      best = i;
    }
  }
  return best;
}

class LoadingPage : public CPropertyPage {
 public:
  LoadingPage(TalvekPreferences& preferences, DKDoc* doc)
      : CPropertyPage("PrefsLoading"), preferences_(preferences), doc_(doc) {
    zoom_ = preferences.defaultZoom == 4                                   ? 3
            : preferences.defaultZoom == 0 || preferences.defaultZoom == 2 ? preferences.defaultZoom
                                                                           : 1;
    Bind("zoom", zoom_);
    Bind("override", preferences.overrideOpenAction);
    // The box means the opposite of the preference: updates_ is the negated updateCheck, and OnOK
    // negates it back.
    Bind("updates", updates_);
    item("updates")->setVisible(!UpdateCheck::GetAddress().isEmpty());
    Bind("view", view_);
    Bind("initialZoom", initialZoom_);
    Bind("page", page_);
    Enable({"view", "initialZoom", "page"}, doc);
    item("count")->setVisible(doc);
    if (!doc) return;
    const DKOpenAction action = dkDocGetOpenAction(doc);
    view_ = static_cast<int>(dkDocGetPageMode(doc));
    // The shown values are kept beside the bound ones, so that changesDocument can tell a user's
    // choice from a rounding by nearestZoom.
    shownZoom_ = initialZoom_ = nearestZoom(action);
    shownPage_ = page_ = action.page + 1;
    shownView_ = view_;
    limitPageNumber(*this, "page", "count", dkDocGetPageCount(doc));
  }
  bool OnOK() override {
    preferences_.defaultZoom = kDefaultZooms[zoom_];
    preferences_.updateCheck = !updates_;
    // Permission is asked for here, before OnApply writes to the document, and just when the view,
    // zoom or page was changed.
    return !changesDocument() || GetActiveDocument().MayEdit(DK_PERM_MODIFY);
  }
  void OnApply() override {
    if (!changesDocument()) return;
    GetActiveDocument().Edit("Initial View", DK_PERM_MODIFY, {DocChange::Facts}, [this] {
      DKOpenAction action = dkDocGetOpenAction(doc_);  // may have a zoom that the list lacks
      action.page = page_ - 1;
      // A document with zoom 3 is shown as 4. If the user changes just the page, this test keeps
      // the 3; without it the rounded value would be written.
      if (initialZoom_ != shownZoom_) {
        action.fit = kInitialZooms[initialZoom_].fit;
        action.zoom = kInitialZooms[initialZoom_].zoom;
      }
      dkDocSetOpenAction(doc_, action, static_cast<DKPageMode>(view_));
      return 0;
    });
  }

 private:
  bool changesDocument() const {
    return doc_ && (view_ != shownView_ || initialZoom_ != shownZoom_ || page_ != shownPage_);
  }

  TalvekPreferences& preferences_;
  DKDoc* doc_;
  bool updates_ = !preferences_.updateCheck;
  int zoom_ = 1, view_ = 0, initialZoom_ = 0, page_ = 1;
  int shownView_ = 0, shownZoom_ = 0, shownPage_ = 1;
};

// The document is measured in it by whoever opens it next. That alone is no reason to save it.
void storeUnit(DKDoc* doc, const std::string& name) {
  // Reads all options and writes them back with one changed, so the others keep their values.
  DKDocOptions options = dkDocReadOptions(doc);
  options.displayUnits = name;
  dkDocWriteOptions(doc, options);
}

}  // namespace

// Pages bind to a copy, so that nothing counts before all of them agree.
void ShowPreferences(CMainFrame& frame, const QString& first) {
  const TalvekPreferences before = GetTalvekPreferences();
  // Declared before the sheet because its pages hold references to it and must not outlive it. On
  // Cancel it is simply dropped.
  TalvekPreferences now = before;
  DKDoc* doc = GetActiveDKDoc();
  CPropertySheet sheet(translated("Preferences"), "DovraPrefs", &frame);
  sheet.AddPage(new AppearancePage);
  sheet.AddPage(new EditingPage(now));
  sheet.AddPage(new SpellingPage(now));
  sheet.AddPage(new SavingPage(now));
  sheet.AddPage(new LoadingPage(now, doc));
  for (const auto& makePage : frame.GetPreferencePages()) sheet.AddPage(makePage(now));
  if (sheet.DoModal(first) != QDialog::Accepted) return;
  GetTalvekPreferences() = now;
  if (ApplyPreferences(before, now) && doc) vnkDocRereadTexts(doc);
  // Kept from before SetHyphenationDictionary, which can change the patterns. Hyphenation is
  // announced anew when either they or the switch differ, for instance when another spelling
  // language brings other patterns while the switch stays on.
  const std::string patterns = dkSettings().hyphenation;
  if (doc) SetHyphenationDictionary(doc);
  if (dkSettings().hyphenation != patterns || now.hyphenation != before.hyphenation)
    Q_EMIT GetWishes().HyphenationChanged();
  if (doc && now.rulerUnits != before.rulerUnits) storeUnit(doc, now.rulerUnits);
  frame.UpdateDocumentIndicators();
  frame.GetSevoView().Redraw();
  // Windows that are opened now begin with them.
  if (saveTalvekPreferences()) showErrorMessage(translated("Your preferences could not be saved."));
}
