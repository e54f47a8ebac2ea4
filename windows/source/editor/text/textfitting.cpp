#include "editor/text/textfitting.h"

#include <QCheckBox>
#include <QGroupBox>
#include <algorithm>
#include <cmath>

#include "editor/text/texteditor.h"
#include "sevo/shell/mainframe.h"

namespace {

constexpr int kTop = 3264, kBottom = 3266, kFitting = 3267;  // commands
constexpr int kMostReduced = 9;                              // tenths

}  // namespace

CGalleyFittingSimple::CGalleyFittingSimple(const DKTLAutofitSettings& now, QWidget* parent)
    : CDialog("TextFitting", parent), settings(now), wasAdjusted_(now.adjust) {
  const double least = now.adjust ? DKTLAutofitLimits().minFontSize : now.limits.minFontSize;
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
  OnUser("reduceBy", [this] { Item<QCheckBox>("shrinkFonts")->setChecked(true); });
}

void CGalleyFittingSimple::OnInitDialog() {
  // Whoever only says that text is to be fitted means its letters.
  const auto chooseFonts = [this](const char* option, const char* fonts, const char* leading) {
    OnUser(option, [=, this] {
      if (!Item<QCheckBox>(leading)->isChecked()) Item<QCheckBox>(fonts)->setChecked(true);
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
  if (settings.adjust != wasAdjusted_) settings.limits = settings.adjust ? kDKTLAdjustLimits : DKTLAutofitLimits();
  if (!settings.adjust) settings.limits.minFontSize = 1 - (reduceBy_ + 1) / 10.0;
  End(Accepted);
}

FittingCommands::FittingCommands(CMainFrame& frame, TextEditor& editor) : frame_(frame), editor_(editor) {
  using Me = FittingCommands;
  Command(kFitting, nullptr, &Me::OnFitting, &Me::OnUpdate);
  CommandRange(kTop, kBottom, nullptr, &Me::OnVAlign, &Me::OnUpdateVAlign);
  QObject::connect(&frame, &CMainFrame::AskFitting, &frame, [](DKTLAutofitSettings& settings, QWidget* parent) {
    CGalleyFittingSimple dialog(settings, parent);
    if (dialog.DoModal() == QDialog::Accepted) settings = dialog.settings;
  });
}

void FittingCommands::OnUpdate(CCmdUI& ui) {
  ui.Enable(editor_.CanChange());
}

void FittingCommands::OnUpdateVAlign(CCmdUI& ui) {
  const DKTLSelection* selection = editor_.GetSelection();
  ui.SetCheck(selection && static_cast<int>(dkTLGalleyGetVAlign(selection->story->galleys.front())) == ui.m_nID - kTop);
  OnUpdate(ui);
}

void FittingCommands::OnFitting() {
  CGalleyFittingSimple dialog(dkTLStoryGetAutofitSettings(*editor_.GetSelection()->story), &frame_);
  if (dialog.DoModal() != QDialog::Accepted) return;
  editor_.Change("Text Fitting", [&](DKTLSelection& range) {
    const int error = dkTLStorySetAutofitSettings(*range.story, dialog.settings);
    return error ? error : dkTLAutofit(*range.story);
  });
}

void FittingCommands::OnVAlign(int id) {
  editor_.Change("Alignment", [id](DKTLSelection& range) {
    return dkTLStorySetVAlign(*range.story, static_cast<DKTLVAlign>(id - kTop));
  });
}
