/*
 * Lets the user choose how a text and its box are fitted to each other, applies that to the text
 * at the caret, and remembers it for the next box. The dialog works on its own copy of the
 * settings; on OK it turns the chosen reduction into a limit and writes everything to the profile
 * before it closes. The command then sets the settings on the story and fits it within one change.
 * Others who ask through Wishes get their settings filled in from the profile instead. Vertical
 * alignment goes straight to the story, without dialog or profile.
 */
#include "editor/text/textfitting.h"

#include <QCheckBox>
#include <QGroupBox>
#include <algorithm>
#include <cmath>

#include "commandnames.h"
#include "editor/text/texteditor.h"
#include "platform/profile.h"
#include "sevo/shell/mainframe.h"
#include "sevo/shell/wishes.h"

namespace {

constexpr int kMostReduced = 9;  // tenths

// ---- What the program remembers

using Settings = DKTLAutofitSettings;
using Limits = DKTLAutofitLimits;

// Whoever ticks "Fit text" for the first time wants smaller letters.
constexpr Settings kProposed = {
    .shrink = true, .shrinkFonts = true, .limits = {.maxFontSize = 1.3, .minLeading = 0.6, .maxLeading = 2}};

// Loading and saving both run through these tables, so a new setting needs just a row here. A
// changed key loses what was remembered under the old one.
const struct {
  const char* key;
  bool Settings::*value;
} kSwitches[] = {{"shrinkEnable", &Settings::shrink},
                 {"shrinkDoFonts", &Settings::shrinkFonts},
                 {"shrinkDoLeading", &Settings::shrinkLeading},
                 {"stretchEnable", &Settings::stretch},
                 {"stretchDoFonts", &Settings::stretchFonts},
                 {"stretchDoLeading", &Settings::stretchLeading},
                 {"onlyFitIfOverset", &Settings::onlyIfOverset},
                 {"doLeading", &Settings::leading},
                 {"doFontSize", &Settings::fontSize},
                 {"doWordSpace", &Settings::wordSpace},
                 {"doCharSpace", &Settings::charSpace},
                 {"doParaSpace", &Settings::paraSpace}};
// Stored as whole numbers: 1.3 becomes 1300.
const struct {
  const char* key;
  double Limits::*value;
} kThousandths[] = {{"minParaSpace", &Limits::minParaSpace}, {"maxParaSpace", &Limits::maxParaSpace},
                    {"minFontSize", &Limits::minFontSize},   {"maxFontSize", &Limits::maxFontSize},
                    {"minLeading", &Limits::minLeading},     {"maxLeading", &Limits::maxLeading}};
// The sign stands apart.
const struct {
  const char *key, *negative;
  int Limits::*value;
} kSpaces[] = {{"minWordSpace", "minWordIsNegative", &Limits::minWordSpace},
               {"maxWordSpace", "maxWordIsNegative", &Limits::maxWordSpace},
               {"minCharSpace", "minCharIsNegative", &Limits::minCharSpace},
               {"maxCharSpace", "maxCharIsNegative", &Limits::maxCharSpace}};

// Adjusted text is aligned to the top and to the bottom.
constexpr char kAlignment[] = "alignment";
// The codes of these letters are what is stored, as numbers.
constexpr int kToTop = 'T', kToBoth = 'F';

QString keyOf(const char* key) {
  return QStringLiteral("CGalleyFittingSimple/") + QLatin1String(key);
}

void saveSettings(const Settings& settings) {
  const auto put = [](const char* key, int value) { profile().setValue(keyOf(key), value); };
  for (const auto& each : kSwitches) put(each.key, settings.*each.value ? 1 : 0);
  // Rounded, not cut off, since a product may come out slightly below the whole number that is
  // meant.
  for (const auto& each : kThousandths)
    put(each.key, static_cast<int>(std::lround(settings.limits.*each.value * 1000)));
  for (const auto& each : kSpaces) {
    put(each.key, std::abs(settings.limits.*each.value));
    put(each.negative, settings.limits.*each.value < 0 ? 1 : 0);
  }
  // Has no row in kSwitches, because it is remembered as an alignment.
  put(kAlignment, settings.adjust ? kToBoth : kToTop);
}

}  // namespace

// Each key that is missing falls back on its own to the proposal, and limits that the proposal
// doesn't name keep the defaults of their type.
DKTLAutofitSettings LoadGalleyFittingSettings() {
  const auto get = [](const char* key, int otherwise) { return profile().value(keyOf(key), otherwise).toInt(); };
  Settings settings = kProposed;
  Limits& limits = settings.limits;
  for (const auto& each : kSwitches) settings.*each.value = get(each.key, settings.*each.value ? 1 : 0) != 0;
  for (const auto& each : kThousandths) {
    const double usual = limits.*each.value * 1000;
    limits.*each.value = get(each.key, static_cast<int>(std::lround(usual))) / 1000.0;
  }
  for (const auto& each : kSpaces) {
    // Size and sign are read apart and put together again: 25 with its negative key set gives -25.
    const int usual = limits.*each.value, value = std::abs(get(each.key, std::abs(usual)));
    limits.*each.value = get(each.negative, usual < 0 ? 1 : 0) ? -value : value;
  }
  settings.adjust = get(kAlignment, kToTop) == kToBoth;
  return settings;
}

CGalleyFittingSimple::CGalleyFittingSimple(const DKTLAutofitSettings& now, QWidget* parent)
    : CDialog("TextFitting", parent), settings(now), wasAdjusted_(now.adjust) {
  // Adjusted text has limits of its own, which say nothing about a reduction, so the list then
  // starts from the usual one.
  const double least = now.adjust ? DKTLAutofitLimits().minFontSize : now.limits.minFontSize;
  // From the smallest size to a row of the list: 0.7 means reduced by 3 tenths, which is row 2. A
  // limit of 1 would be no reduction, and is shown as the first row, one tenth.
  reduceBy_ = std::clamp(static_cast<int>(std::lround(10 * (1 - least))), 1, kMostReduced) - 1;
  Bind("shrink", settings.shrink);
  Bind("shrinkFonts", settings.shrinkFonts);
  Bind("shrinkLeading", settings.shrinkLeading);
  Bind("reduceBy", reduceBy_);
  Bind("stretch", settings.stretch);
  Bind("stretchFonts", settings.stretchFonts);
  Bind("stretchLeading", settings.stretchLeading);
  Bind("adjust", settings.adjust);
  Bind("wordSpace", settings.wordSpace);
  Bind("charSpace", settings.charSpace);
  Bind("leading", settings.leading);
  Bind("paraSpace", settings.paraSpace);
  Bind("fontSize", settings.fontSize);
  Bind("onlyIfOverset", settings.onlyIfOverset);
  // Whoever picks a reduction wants smaller letters, so that box gets ticked along with it.
  OnUser("reduceBy", [this] { Item<QCheckBox>("shrinkFonts")->setChecked(true); });
}

void CGalleyFittingSimple::OnInitDialog() {
  // Whoever only says that text is to be fitted means its letters.
  const auto chooseFonts = [this](const char* option, const char* fonts, const char* leading) {
    // The names are captured by value, because the handler runs long after chooseFonts has
    // returned.
    OnUser(option, [=, this] {
      // Where line spacing is already chosen, that is enough, and letters are left as they are.
      if (!Item<QCheckBox>(leading)->isChecked()) Item<QCheckBox>(fonts)->setChecked(true);
      // Adjusting excludes the other two, which may well be on together. The handler for "adjust"
      // below does the same the other way round.
      if (Item<QGroupBox>(option)->isChecked()) Item<QGroupBox>("adjust")->setChecked(false);
    });
  };
  chooseFonts("shrink", "shrinkFonts", "shrinkLeading");
  chooseFonts("stretch", "stretchFonts", "stretchLeading");
  OnUser("adjust", [this] {
    if (!Item<QGroupBox>("adjust")->isChecked()) return;
    for (const char* other : {"shrink", "stretch"}) Item<QGroupBox>(other)->setChecked(false);
  });
}

void CGalleyFittingSimple::OnOK() {
  // Limits are replaced only when adjusting was switched on or off; otherwise those of the text
  // stay. This has to come before the next line, whose value it would overwrite.
  if (settings.adjust != wasAdjusted_) settings.limits = settings.adjust ? kDKTLAdjustLimits : DKTLAutofitLimits();
  // The constructor's reckoning backwards: row 2 gives 1 - 3 / 10 = 0.7. Adjusted text keeps its
  // own limit.
  if (!settings.adjust) settings.limits.minFontSize = 1 - (reduceBy_ + 1) / 10.0;
  saveSettings(settings);
  End(Accepted);
}

FittingCommands::FittingCommands(CMainFrame& frame, TextEditor& editor) : frame_(frame), editor_(editor) {
  using Me = FittingCommands;
  Command(Cmd::TextFitting, &Me::OnFitting, &Me::OnUpdate);
  // OnVAlign and OnUpdateVAlign subtract the first command from the id, so these commands must be
  // numbered in the order of DKTLVAlign.
  CommandRange(Cmd::AlignTextTop, Cmd::AlignTextBottom, &Me::OnVAlign, &Me::OnUpdateVAlign);
  // Bound to the frame, and ends with it. The handler captures nothing, so it doesn't depend on
  // this object.
  QObject::connect(&GetWishes(), &Wishes::AskFitting, &frame, [](DKTLAutofitSettings& settings, QWidget* parent) {
    // Settings equal to the defaults count as never chosen, and the dialog then opens with what is
    // remembered.
    const bool known = settings != DKTLAutofitSettings();
    CGalleyFittingSimple dialog(known ? settings : LoadGalleyFittingSettings(), parent);
    // After OK the profile already holds the choice, so it is read from there. Cancel leaves known
    // settings alone, but unknown ones still get what is remembered.
    if (dialog.DoModal() == QDialog::Accepted || !known) settings = LoadGalleyFittingSettings();
  });
}

void FittingCommands::OnUpdate(CCmdUI& ui) {
  ui.Enable(editor_.CanChange());
}

void FittingCommands::OnUpdateVAlign(CCmdUI& ui) {
  const DKTLSelection* selection = editor_.GetSelection();
  // Without text at the caret nothing is checked, and the story isn't touched. The first galley
  // stands for the whole text.
  ui.SetCheck(selection &&
              static_cast<int>(dkTLGalleyGetVAlign(selection->story->galleys.front())) == ui.m_nID - Cmd::AlignTextTop);
  OnUpdate(ui);
}

void FittingCommands::OnFitting() {
  CGalleyFittingSimple dialog(dkTLStoryGetAutofitSettings(*editor_.GetSelection()->story), &frame_);
  if (dialog.DoModal() != QDialog::Accepted) return;
  // Works on the story that Change hands over, not on the one read before the dialog. If the
  // settings are refused, their error is returned and nothing is fitted.
  editor_.Change("Text Fitting", [&](DKTLSelection& range) {
    const int error = dkTLStorySetAutofitSettings(*range.story, dialog.settings);
    return error ? error : dkTLAutofit(*range.story);
  });
}

void FittingCommands::OnVAlign(int id) {
  editor_.Change("Alignment", [id](DKTLSelection& range) {
    return dkTLStorySetVAlign(*range.story, static_cast<DKTLVAlign>(id - Cmd::AlignTextTop));
  });
}
