#include "editor/text/formatdialogs.h"

#include <QLineEdit>
#include <QLocale>
#include <QToolTip>
#include <QTreeWidget>
#include <algorithm>
#include <cmath>

#include "platform/resource.h"
#include "utils/colourbutton.h"

namespace {

QString textOf(double number) {
  QLocale locale;
  locale.setNumberOptions(QLocale::OmitGroupSeparator);
  return locale.toString(std::round(number * 100) / 100, 'g', QLocale::FloatingPointShortest);
}

}  // namespace

CLetterNumbersDialog::CLetterNumbersDialog(const char* form, std::vector<Field> fields, QWidget* parent)
    : CDialog(form, parent), fields_(std::move(fields)) {
  for (const Field& each : fields_) {
    if (each.value) Item<QLineEdit>(each.control)->setText(textOf(*each.value));
  }
}

std::optional<double> CLetterNumbersDialog::Get(std::size_t field) const {
  const Field& asked = fields_[field];
  const QString typed = Item<QLineEdit>(asked.control)->text();
  const bool asBefore = asked.value && typed == textOf(*asked.value);
  if (typed.isEmpty() || asBefore) return {};
  return QLocale().toDouble(typed);
}

// Whether there is such a number or nothing; else the field says what it takes.
static bool check(QLineEdit& edit, double least, double most) {
  bool isNumber = false;
  const double number = QLocale().toDouble(edit.text(), &isNumber);
  if (edit.text().isEmpty() || (isNumber && number >= least && number <= most)) return true;
  edit.setFocus();
  edit.selectAll();
  const QString limits = translated("Enter a number from %1 to %2.").arg(textOf(least), textOf(most));
  QToolTip::showText(edit.mapToGlobal(QPoint(0, edit.height())), limits, &edit);
  return false;
}

void CLetterNumbersDialog::OnOK() {
  const auto isRight = [this](const Field& each) {
    return check(*Item<QLineEdit>(each.control), each.least, each.most);
  };
  if (std::all_of(fields_.begin(), fields_.end(), isRight)) End(Accepted);
}

// ---- Lines under letters and through them

CDecorationDlg::CDecorationDlg(const DKTLLineStyle& style, bool strike, double size, const ColourValue& text,
                               QWidget* parent)
    : CDialog("TextDecoration", parent),
      size_(size),
      label_(style.label),
      autoWeight_(!style.weight),
      autoOffset_(!style.offset),
      sameColour_(!style.colour) {
  setWindowTitle(translated(strike ? "Strikethrough Options" : "Underline Options"));
  Bind("autoWeight", autoWeight_);
  Bind("autoOffset", autoOffset_);
  Bind("sameColour", sameColour_);
  for (const char* box : {"autoWeight", "autoOffset", "sameColour"}) OnUser(box, [this] { enable(); });
  Item<QLineEdit>("weight")->setText(textOf(style.weight.value_or(kUsualLineWeight) * size));
  Item<QLineEdit>("offset")->setText(textOf(style.offset.value_or(strike ? kUsualStrike : kUsualUnderline) * size));
  Item<CColourButton>("colour")->SetColour(style.colour ? makeColourValue(*style.colour) : text);
}

void CDecorationDlg::enable() {
  Read();
  Enable({"weight"}, !autoWeight_);
  Enable({"offset"}, !autoOffset_);
  Enable({"colour"}, !sameColour_);
}

void CDecorationDlg::OnOK() {
  if (check(*Item<QLineEdit>("weight"), 0, size_) && check(*Item<QLineEdit>("offset"), -2 * size_, 2 * size_))
    End(Accepted);
}

DKTLLineStyle CDecorationDlg::GetStyle(DKPage* page) const {
  const auto partOf = [this](const char* field) { return QLocale().toDouble(Item<QLineEdit>(field)->text()) / size_; };
  DKTLLineStyle style{.on = true, .label = label_};
  if (!autoWeight_) style.weight = partOf("weight");
  if (!autoOffset_) style.offset = partOf("offset");
  if (!sameColour_) style.colour = toDKColour(page, Item<CColourButton>("colour")->colour());
  return style;
}

CShortcuts::CShortcuts(QWidget* parent) : CDialog("Shortcuts", parent) {
  static constexpr const char* kRows[][2] = {
      {"Ctrl + Shift + ;", "Decrease Line Space"},   {"Ctrl + Shift + '", "Increase Line Space"},
      {"Ctrl + Shift + [", "Decrease Letter Space"}, {"Ctrl + Shift + ]", "Increase Letter Space"},
      {"Ctrl + Shift + <", "Decrease Font Size"},    {"Ctrl + Shift + >", "Increase Font Size"}};
  auto* list = Item<QTreeWidget>("shortcuts");
  for (const auto& [keys, operation] : kRows) new QTreeWidgetItem(list, {translated(keys), translated(operation)});
  list->setSelectionMode(QAbstractItemView::NoSelection);
  list->resizeColumnToContents(0);
}
