/*
 * Lets people choose the language, the output style and the pages before text is recognised.
 * RecogniseControls fills the language list once, and check tells the dialog through ready_
 * whether it may go on. While a package is missing, a timer reads the languages anew every two
 * seconds until it is there. The choices are stored in the profile when the dialog is accepted.
 */
#include "editor/scan/recognisedlg.h"

#include <QAbstractButton>
#include <QComboBox>
#include <QLabel>

#include "platform/profile.h"
#include "platform/resource.h"
#include "sevo/shell/languages.h"

namespace {

constexpr int kLookAgain = 2000;  // milliseconds; somebody installs a package meanwhile
const QString kLanguage = QStringLiteral("OCRDlg/OCR Language"), kRange = QStringLiteral("OCRPDFDlg/Range");

// The language of the interface, else English.
int usualLanguage(const std::vector<VNKOCRLanguage>& languages) {
  const std::string_view own = GetUILanguage().name;
  // Stays 0, the first language, when the list has no "eng".
  int english = 0;
  for (std::size_t i = 0; i < languages.size(); ++i) {
    // The interface's name may be longer than the language's and still match.
    if (own.starts_with(languages[i].name)) return static_cast<int>(i);
    if (std::string_view(languages[i].code) == "eng") english = static_cast<int>(i);
  }
  return english;
}

int languageIndex(const std::vector<VNKOCRLanguage>& languages) {
  // An index is stored, not a code; one that no longer fits the list gives way to the usual
  // language.
  const int stored = profile().value(kLanguage, -1).toInt();
  return stored >= 0 && stored < static_cast<int>(languages.size()) ? stored : usualLanguage(languages);
}

}  // namespace

const VNKOCRLanguage& GetRecognisedLanguage(const std::vector<VNKOCRLanguage>& languages) {
  // The reference points into the caller's list, which must not be empty and has to outlive it.
  return languages[static_cast<std::size_t>(languageIndex(languages))];
}

RecogniseControls::RecogniseControls(CDialog& dialog, std::function<void(bool)> ready)
    : dialog_(dialog), ready_(std::move(ready)), languages_(vnkOCRLanguages()) {
  auto* list = dialog.Item<QComboBox>("language");
  for (const VNKOCRLanguage& language : languages_) list->addItem(translated(language.name));
  language_ = languageIndex(languages_);
  dialog.Bind("language", language_);
  dialog.Bind("style", style_, "OCRDlg/PDF Output Style");
  dialog.OnUser("language", [this] {
    // The form's choice has to reach language_ before check looks at it.
    dialog_.Read();
    check();
  });
  QObject::connect(&dialog, &QDialog::accepted, &dialog, [this] { profile().setValue(kLanguage, language_); });
  QObject::connect(&look_, &QTimer::timeout, &dialog, [this] {
    languages_ = vnkOCRLanguages();
    showLanguages();
    check();
  });
  showLanguages();
  check();
}

std::string RecogniseControls::GetCodes() const {
  return languages_[static_cast<std::size_t>(language_)].code;
}

void RecogniseControls::SetWanted(bool wanted) {
  wanted_ = wanted;
  dialog_.Enable({"language", "style"}, wanted);
  check();
}

void RecogniseControls::showLanguages() {
  auto* list = dialog_.Item<QComboBox>("language");
  const QBrush pale = list->palette().brush(QPalette::Disabled, QPalette::Text);
  // The entries were made once, so a list read later must have the same languages in the same
  // order.
  for (int i = 0; i < list->count(); ++i)
    list->setItemData(i, languages_[static_cast<std::size_t>(i)].installed ? QVariant() : pale, Qt::ForegroundRole);
}

void RecogniseControls::check() {
  // When no recognition is wanted, nothing is missing: the line is cleared, the dialog may go on
  // and the timer stops.
  const std::string package = wanted_ ? vnkOCRMissingPackage(GetCodes()) : std::string();
  dialog_.Item<QLabel>("missing")->setText(
      package.empty() ? QString()
                      : translated("To recognise this language, install the package %1").arg(package.c_str()));
  ready_(package.empty());
  package.empty() ? look_.stop() : look_.start(kLookAgain);
}

RecogniseTextDialog::RecogniseTextDialog(int pageCount, const PageSelection& selection, QWidget* parent)
    : PageRangeDialog("RecogniseText", pageCount, selection, parent),
      options_(*this, [this](bool ready) { Enable({"ok"}, ready); }) {
  choice_ = profile().value(kRange, choice_).toInt();
  // With two or more pages selected, the choice made by the base dialog stands.
  if (choice_ == PageRangeControls::All && selection.pages.size() < 2) range_.ChooseAll();
}

void RecogniseTextDialog::OnOK() {
  for (const auto& [name, choice] : {std::pair{"range.current", PageRangeControls::Current},
                                     {"range.all", PageRangeControls::All},
                                     {"range.pages", PageRangeControls::Range}}) {
    // Another choice than these three leaves the stored one as it was.
    if (Item<QAbstractButton>(name)->isChecked()) profile().setValue(kRange, static_cast<int>(choice));
  }
  PageRangeDialog::OnOK();
}
