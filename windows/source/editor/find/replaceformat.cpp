/*
 * Lets the user choose how replaced text looks and how the text around it moves, and turns that
 * into a DKReplaceInfo. ReplaceFields holds the one ReplaceFormat; its two dialogs work on copies,
 * which are taken over only after OK, and the format's button then shows a summary. GetInfo
 * resolves the format anew for each document it is given, since the font is loaded there and
 * colours are converted with one of its pages.
 */
#include "editor/find/replaceformat.h"

#include <QAbstractButton>
#include <QCheckBox>
#include <QComboBox>
#include <QPushButton>

#include "dkd/document/dkpage.h"
#include "global/vnkerror.h"
#include "platform/profile.h"
#include "platform/resource.h"
#include "platform/typednumber.h"
#include "sevo/document/docrestrictions.h"
#include "sevo/shell/mainframe.h"
#include "sevo/shell/wishes.h"
#include "utils/colourbutton.h"
#include "utils/colourpicker.h"
#include "utils/fontlist.h"
#include "utils/objectcolour.h"

namespace {

constexpr char kStyleKey[] = "Replace Format/Use Style";

// Works on a copy of the format, which the caller fetches after OK. Bind ties most controls to
// fields of the copy; font, size and colours are not bound and are read in OnOK.
class CRepFormatDialog : public CDialog {
 public:
  CRepFormatDialog(const ReplaceFormat& now, CMainFrame& frame, QWidget* parent)
      : CDialog("ReplaceFormat", parent), format(now), frame_(frame) {
    auto* fonts = Item<CCustFontComboBox>("font");
    fonts->SelectFont(format.font.name);
    // OnOK knows this word again, so both places must use the same translated string.
    if (format.font.name.empty()) fonts->setEditText(translated("Unchanged"));
    if (format.size > 0) Item<QComboBox>("size")->setEditText(QLocale().toString(format.size));
    Item<CColourButton>("fillColour")->SetColour(format.fillColour);
    Item<CColourButton>("lineColour")->SetColour(format.lineColour);
    Bind("useStyle", format.useStyle);
    Bind("fill", format.fill);
    Bind("line", format.line);
    Bind("resetSpacing", format.resetSpacing);
    Bind("keepText", format.keepText);
    Bind("reflow", format.reflow);
    Bind("lineAlign", format.lineAlign);
    Bind("textAlign", format.textAlign);
    Bind("fit", format.fit);
    for (const char* control : {"useStyle", "fill", "line", "reflow"}) OnUser(control, [this] { enable(); });
    if (GetDocUserRestriction("RestrictColours")) {
      for (const char* button : {"fillColour", "lineColour"})
        Item<CColourButton>(button)->choose = [this](ColourValue& colour) { return chooseSwatch(colour); };
    }
    OnUser("fit", [this] {
      if (Item<QCheckBox>("fit")->isChecked()) Q_EMIT GetWishes().AskFitting(format.fitting, this);
    });
  }
  ReplaceFormat format;

 protected:
  void OnInitDialog() override { enable(); }
  void OnOK() override {
    const auto* fonts = Item<CCustFontComboBox>("font");
    const QString font = fonts->currentText();
    // There are three cases: an empty field or the word for unchanged clears the font, another
    // family takes the choice from the list, and the same family leaves the font as it was, with
    // whatever its name says beyond the family.
    if (font.isEmpty() || font == translated("Unchanged"))
      format.font = {};
    else if (font != GetFamilyName(format.font.name))
      format.font = Item<CCustFontComboBox>("font")->GetChoice();
    format.size = TypedNumber(Item<QComboBox>("size")->currentText()).value_or(0);  // 0 for "Unchanged"
    format.fillColour = Item<CColourButton>("fillColour")->colour();
    format.lineColour = Item<CColourButton>("lineColour")->colour();
    profile().setValue(kStyleKey, format.useStyle);
    End(Accepted);
  }

 private:
  // Some documents allow only the colours that they have.
  bool chooseSwatch(ColourValue& colour) {
    ObjectColourDialog dialog({colour, ColourValue(ColourValue::State::None)}, std::nullopt, true, this);
    dialog.ShowForText();
    if (dialog.DoModal() != Accepted || !dialog.GetFill().value.HasColour()) return false;
    colour = dialog.GetFill().value;
    return true;
  }
  // Runs at the start and whenever the user changes a control on which others depend. Read() comes
  // first, because the tests below look at the fields and not at the controls.
  void enable() {
    static constexpr const char* kTips[] = {"Aligns the New text in the area occupied by the Old text",
                                            "Reflows only the line containing the New Text",
                                            "Reflows the entire paragraph"};
    Read();
    Enable({"font", "fill", "line"}, format.useStyle);
    Enable({"size"}, format.useStyle && !GetDocUserRestriction("NoTextResize"));
    Enable({"fillColour"}, format.useStyle && format.fill);
    Enable({"lineColour"}, format.useStyle && format.line);
    const bool text = format.reflow == ReplaceFormat::NewText;
    // The two alignment lists take turns in the dialog. For a whole paragraph the one for lines is
    // shown, but disabled.
    item("textAlign")->setVisible(text);
    item("lineAlign")->setVisible(!text);
    Enable({"lineAlign"}, format.reflow == ReplaceFormat::Line);
    Enable({"fit"}, format.reflow == ReplaceFormat::Paragraph);
    item("reflow")->setToolTip(translated(kTips[format.reflow]));
  }

  CMainFrame& frame_;
};

// The same reflow in other words, and what else holds for all replacements.
class CReplaceAllDlg : public CDialog {
 public:
  // The choices here run against the order of Reflow: Paragraph (2) becomes 0, Line stays 1 and
  // NewText (0) becomes 2. The same subtraction in GetReflow turns them back.
  CReplaceAllDlg(int reflow, bool collision, bool wildcards, QWidget* parent)
      : CDialog("ReplaceOptions", parent),
        collision(collision),
        wildcards(wildcards),
        choice_(ReplaceFormat::Paragraph - reflow) {
    Bind("reflow", choice_);
    // Without this-> the name would mean the parameter, which is gone after the constructor.
    Bind("collision", this->collision);
    Bind("wildcards", this->wildcards);
  }
  int GetReflow() const { return ReplaceFormat::Paragraph - choice_; }
  bool collision, wildcards;

 private:
  int choice_;
};

// Auto gives no value. The others count from Left, so Right, which is 3, takes entry 2; choice
// must lie between Auto and Full.
std::optional<DKTLAlign> alignOf(int choice) {
  static constexpr DKTLAlign kAligns[] = {DKTLAlign::Left, DKTLAlign::Centre, DKTLAlign::Right, DKTLAlign::Justify};
  if (choice == ReplaceFormat::Auto) return {};
  return kAligns[choice - ReplaceFormat::Left];
}

}  // namespace

QString ReplaceFormat::GetText() const {
  QStringList parts;
  if (useStyle && !font.name.empty()) parts << GetFamilyName(font.name);
  if (useStyle && size > 0) parts << QLocale().toString(size) + QStringLiteral(" pt");
  for (const auto& [on, colour] : {std::pair(fill, fillColour), {line, lineColour}})
    if (useStyle && on) parts << toQColor(colour).name();
  if (reflow != Paragraph) parts << translated(reflow == Line ? "Containing Line" : "New Text Only");
  return parts.join(QStringLiteral(", "));
}

// Reflow, fitting and spacing hold without a style too, so they are set before the early return.
// After an error info is already partly filled.
int ReplaceFormat::GetInfo(DKDoc* doc, DKReplaceInfo& info) const {
  info.reflow = reflow == NewText ? DKReflowMode::Text : reflow == Line ? DKReflowMode::Line : DKReflowMode::Para;
  // textAlign counts from 0 for Left, so adding Left (1) brings it to the scale of lineAlign: 2
  // becomes 3, which is Right.
  if (reflow != Paragraph) info.align = alignOf(reflow == Line ? lineAlign : textAlign + Left);
  if (reflow == Paragraph && fit) info.fit = fitting;
  info.keepClear = keepClear;
  if (resetSpacing) info.format.letterSpace = info.format.wordSpace = 0;
  if (!useStyle) return 0;
  if (!font.name.empty()) {
    DKFont* loaded = LoadFont(doc, font);
    if (!loaded) return vnkErrorSet(VNK_NOT_AVAILABLE, "Font '%s' not available", font.name.c_str());
    info.format.font = loaded;
  }
  // Tested here as well, because the dialog only disables the field and a size chosen earlier
  // stays in the format.
  if (size > 0 && !GetDocUserRestriction("NoTextResize")) info.format.size = size;
  DKPage* page = dkDocGetPage(doc, 0);
  if (!page) return 0;  // there is no text either
  if (fill) info.format.fill = {.colour = toDKColour(page, fillColour)};
  if (line) info.format.stroke = {.colour = toDKColour(page, lineColour)};
  return 0;
}

// ---- In dialogs

ReplaceFields::ReplaceFields(CDialog& dialog, CMainFrame& frame)
    : dialog_(dialog), frame_(frame), caption_(dialog.Item<QPushButton>("replaceFormat")->text()) {
  format_.useStyle = profile().value(kStyleKey).toBool();
  QWidget::setTabOrder(dialog.item("text"), dialog.item("replacement"));  // most people want nothing of the rest
  dialog.OnUser("replaceFormat", [this] { chooseFormat(); });
  dialog.OnUser("options", [this] { chooseOptions(); });
}

// An escape takes two characters and the second is skipped, so a doubled backslash before an n
// gives one backslash and an n, not a new line. An escaped r gives a line feed as well. A
// backslash before anything else, or at the end, stays as typed.
istr ReplaceFields::GetText() const {
  const QString typed = dialog_.Item<QComboBox>("replacement")->currentText();
  QString text;
  for (qsizetype i = 0; i < typed.size(); ++i) {
    const QChar next = i + 1 < typed.size() ? typed[i + 1] : QChar();
    const bool escape = typed[i] == u'\\' && (next == u'n' || next == u'r' || next == u'\\');
    text += escape ? (next == u'\\' ? QChar(u'\\') : QChar(u'\n')) : typed[i];
    if (escape) ++i;
  }
  return text.toStdU16String();
}

int ReplaceFields::GetInfo(DKDoc* doc, DKReplaceInfo& info) const {
  info.keepLetters = format_.keepText;
  return format_.GetInfo(doc, info);
}

void ReplaceFields::chooseFormat() {
  CRepFormatDialog dialog(format_, frame_, &dialog_);
  if (opens) opens(dialog);
  if (dialog.DoModal() != QDialog::Accepted) return;
  format_ = dialog.format;
  // With only the format to be changed, there is nothing to type.
  dialog_.Enable({"replacement"}, !format_.keepText);
  showFormat();
  if (changed) changed();
}

void ReplaceFields::chooseOptions() {
  auto* wildcards = dialog_.Item<QCheckBox>("wildcards");
  CReplaceAllDlg dialog(format_.reflow, format_.keepClear, wildcards->isChecked(), &dialog_);
  if (opens) opens(dialog);
  if (dialog.DoModal() != QDialog::Accepted) return;
  format_.reflow = dialog.GetReflow();
  format_.keepClear = dialog.collision;
  showFormat();
  // Clicked and not just set, so that what reacts to a click of the user runs too. The check box
  // stays the place where this option is kept.
  if (wildcards->isChecked() != dialog.wildcards) wildcards->click();
}

// As the other one, for what is looked for.
void ReplaceFields::showFormat() {
  const QString text = format_.GetText();
  const QString plain = QString(caption_).remove(QStringLiteral("..."));
  // Built from the first caption each time, so summaries don't pile up. An ampersand is doubled,
  // because a button takes a single one as the mark of a shortcut key: A&B is written A&&B.
  dialog_.Item<QPushButton>("replaceFormat")
      ->setText(text.isEmpty() ? caption_
                               : plain + QStringLiteral(": ") + QString(text).replace(u'&', QStringLiteral("&&")));
}
