/*
 * Lets the user pick what happens to dropped files, by way of radio buttons that the form names
 * "action." and the name of a choice. The constructor leaves those of the given choices visible
 * and checks one; GetChoice finds the choice of the checked button, and OnOK stores its name for
 * the next dialog.
 */
#include "sevo/shell/dropfiledlg.h"

#include <QRadioButton>
#include <algorithm>

#include "platform/profile.h"
#include "utils/openfile.h"

static constexpr char kPrefix[] = "action.";

bool DroppedFiles::AreDocuments() const {
  // True for an empty list as well, so both callers in the header compare the count first.
  return std::ranges::all_of(paths, IsDocumentFile);
}

DropFileDialog::DropFileDialog(bool single, const std::vector<const DropChoice*>& choices, QWidget* parent)
    : CDialog(single ? "DropFile" : "DropFiles", parent),
      key_(single ? "DropFile/lastAction" : "DropFiles/lastAction"),
      choices_(choices) {
  for (QRadioButton* button : findChildren<QRadioButton*>()) button->hide();
  const QString last = profile().value(key_).toString();
  const auto buttonOf = [this](const DropChoice* choice) {
    return Item<QRadioButton>((kPrefix + std::string(choice->name)).c_str());
  };
  // In the order of the form the first one stands for what is usual.
  for (const DropChoice* each : choices_) buttonOf(each)->show();
  for (QRadioButton* button : findChildren<QRadioButton*>()) {
    if (button->isHidden()) continue;
    button->setChecked(true);
    break;
  }
  // A stored name that is not offered now matches nothing, and the first visible button stays
  // checked.
  for (const DropChoice* each : choices_) {
    if (last == QLatin1String(each->name)) buttonOf(each)->setChecked(true);
  }
}

const DropChoice& DropFileDialog::GetChoice() const {
  const auto chosen = std::ranges::find_if(choices_, [this](const DropChoice* each) {
    return Item<QRadioButton>((kPrefix + std::string(each->name)).c_str())->isChecked();
  });
  return chosen == choices_.end() ? *choices_.front() : **chosen;
}

void DropFileDialog::OnOK() {
  profile().setValue(key_, QString::fromLatin1(GetChoice().name));
  CDialog::OnOK();
}
