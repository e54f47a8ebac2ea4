#include "editor/text/formatdialogs.h"

#include <QLineEdit>
#include <QLocale>
#include <QToolTip>
#include <cmath>

#include "platform/resource.h"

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

void CLetterNumbersDialog::OnOK() {
  for (const Field& each : fields_) {
    auto* edit = Item<QLineEdit>(each.control);
    bool isNumber = false;
    const double number = QLocale().toDouble(edit->text(), &isNumber);
    if (edit->text().isEmpty() || (isNumber && number >= each.least && number <= each.most)) continue;
    edit->setFocus();
    edit->selectAll();
    const QString limits = translated("Enter a number from %1 to %2.").arg(textOf(each.least), textOf(each.most));
    return QToolTip::showText(edit->mapToGlobal(QPoint(0, edit->height())), limits, edit);
  }
  End(Accepted);
}
