/*
 * Runs the controls of a dialog that say what is looked for: the text with its history, the
 * options and the format. Options come from the profile under the dialog's section and are written
 * back whenever the user changes them. GetOptions and Get build the search from the controls as
 * they stand at that moment. Optional controls, such as the replacement or the format, are passed
 * over when a dialog lacks them.
 */
#include "editor/find/searchfields.h"

#include <QCheckBox>
#include <QComboBox>
#include <QLineEdit>
#include <QPushButton>
#include <algorithm>

#include "commandnames.h"
#include "editor/find/findformatdlg.h"
#include "global/ichartype.h"
#include "platform/command.h"
#include "platform/profile.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/combohistory.h"

namespace {}

SearchFields::SearchFields(CDialog& dialog, const char* section, const std::string& textKey,
                           const std::string& replacementKey)
    : dialog_(dialog), section_(section), textKey_(textKey), replacementKey_(replacementKey) {
  LoadComboHistory(*dialog.Item<QComboBox>("text"), textKey_.c_str());
  if (dialog.Has("replacement")) {
    LoadComboHistory(*dialog.Item<QComboBox>("replacement"), replacementKey_.c_str());
    dialog.Item<QComboBox>("replacement")->setEditText({});
  }
  bindOption("matchCase", "/Match case");
  bindOption("wildcards", "/Use Wildcards");
  bindOption("regex", "/Regular Expression");
  bindOption("wholeWords", "/Whole Words");
  // What the user wants is kept apart from the box, which allowWholeWords clears while the text
  // can't be a whole word. It is read after bindOption, which has just set the box from the
  // profile.
  wholeWords_ = dialog.Item<QCheckBox>("wholeWords")->isChecked();
  dialog.OnUser("wholeWords", [this] { wholeWords_ = dialog_.Item<QCheckBox>("wholeWords")->isChecked(); });
  QObject::connect(dialog.Item<QComboBox>("text"), &QComboBox::editTextChanged, &dialog, [this] { allowWholeWords(); });
  for (const char* each : {"wildcards", "regex"})
    if (dialog.Has(each)) dialog.OnUser(each, [this] { allowWholeWords(); });
  dialog.OnUser("text", [this] {
    if (changed) changed();
  });
  if (dialog.Has("format")) dialog.OnUser("format", [this] { chooseFormat(); });
  dialog.addAction(CommandRouter::get().Action(Cmd::FindAgain));  // its key works here too
  allowWholeWords();
}

// The handler keeps control as a bare pointer, so it must live as long as the dialog, as a string
// literal does.
void SearchFields::bindOption(const char* control, const char* key) {
  if (!dialog_.Has(control)) return;
  const QString place = section_ + key;
  dialog_.Item<QCheckBox>(control)->setChecked(profile().value(place).toBool());
  dialog_.OnUser(control, [this, control, place] {
    profile().setValue(place, dialog_.Item<QCheckBox>(control)->isChecked());
    if (changed) changed();
  });
}

// Only what could be one.
void SearchFields::allowWholeWords() {
  const istr text = dialog_.Item<QComboBox>("text")->currentText().toStdU16String();
  const bool regex = dialog_.Has("regex") && dialog_.Item<QCheckBox>("regex")->isChecked();
  dialog_.Enable({"wildcards"}, !regex);
  const bool wildcards = dialog_.Item<QCheckBox>("wildcards")->isChecked();
  // An empty text passes. "two words" fails at the blank, and "re*d" passes only with wildcards
  // on.
  const bool word = !regex && std::all_of(text.begin(), text.end(), [&](ichar c) {
    return vnkIsAlnum(static_cast<char32_t>(c)) || (wildcards && (c == u'*' || c == u'+' || c == u'?'));
  });
  dialog_.Enable({"wholeWords"}, word);
  dialog_.Item<QCheckBox>("wholeWords")->setChecked(word && wholeWords_);
}

IstrFindOptions SearchFields::GetOptions() const {
  const auto isOn = [this](const char* control) {
    return dialog_.Has(control) && dialog_.Item<QCheckBox>(control)->isChecked();
  };
  return {isOn("matchCase"), isOn("wildcards"), isOn("wholeWords"), isOn("regex")};
}

DKTextSearch SearchFields::Get() const {
  // The result has no field for regular expressions; whoever offers them must ask GetOptions.
  const IstrFindOptions options = GetOptions();
  return {dialog_.Item<QComboBox>("text")->currentText().toStdU16String(), options.matchCase, options.wholeWords,
          options.wildcards, format_};
}

bool SearchFields::TakeMarked() {
  constexpr qsizetype kLongestWords = 80;
  const QString marked = GetMainFrame()->GetSevoView().GetMarkedText().text.simplified();
  // Too much for a search text: the field stays as it is and the caller is told by false. With
  // nothing marked the field stays too, but the answer is true.
  if (marked.size() > kLongestWords) return false;
  if (!marked.isEmpty()) dialog_.Item<QComboBox>("text")->setEditText(marked);
  return true;
}

void SearchFields::Open() {
  // Placed only when it was hidden, so a dialog that the user has moved stays where it is. Its
  // size is settled first, because the position depends on it: 400 wide over a view of 1000 gives
  // x = 576.
  if (!dialog_.isVisible()) {
    const CTalvekSevoView& view = GetMainFrame()->GetSevoView();
    dialog_.adjustSize();
    dialog_.move(view.mapToGlobal(QPoint(view.width() - dialog_.width() - 24, 8)));
  }
  dialog_.show();
  dialog_.activateWindow();
  dialog_.Item<QComboBox>("text")->setFocus();
  dialog_.Item<QComboBox>("text")->lineEdit()->selectAll();
}

static void keep(QComboBox& text, const std::string& key) {
  // A text that already heads the list is not saved again.
  if (!text.currentText().isEmpty() && text.itemText(0) != text.currentText()) SaveComboHistory(text, key.c_str());
}

void SearchFields::KeepText() {
  keep(*dialog_.Item<QComboBox>("text"), textKey_);
}

void SearchFields::KeepReplacement() {
  keep(*dialog_.Item<QComboBox>("replacement"), replacementKey_);
}

void SearchFields::chooseFormat() {
  CFindRepFormatDialog dialog(format_, &dialog_);
  if (opens) opens(dialog);
  if (dialog.DoModal() != QDialog::Accepted) return;
  format_ = dialog.GetFormat();
  const QString text = dialog.GetText();
  dialog_.Item<QPushButton>("format")->setText(text.isEmpty() ? translated("For&mat...")
                                                              : translated("For&mat: %1").arg(text));
  if (changed) changed();
}
