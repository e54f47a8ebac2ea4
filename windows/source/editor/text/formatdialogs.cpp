/*
 * Fills small dialogs with numbers and line settings and gives back only what the user changed.
 * Number dialogs write known values as rounded text and end only when all fields pass their
 * limits. The decoration dialog shows fractions of the letter size as points and divides by the
 * size again on the way out; parts on which letters differ travel as flags in `mixed`.
 */
#include "editor/text/formatdialogs.h"

#include <QCheckBox>
#include <QLineEdit>
#include <QLocale>
#include <QToolTip>
#include <QTreeWidget>
#include <algorithm>
#include <cmath>

#include "platform/resource.h"
#include "platform/typednumber.h"
#include "utils/colourbutton.h"

namespace {

// Get compares typed text with this same text, so both must be made here. Two decimals are kept:
// 12.346 becomes 12.35.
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
  // Texts are compared, not numbers, since the field shows a rounded value: 11.996 stands there as
  // 12, and an untouched 12 must not replace it.
  const bool asBefore = asked.value && typed == textOf(*asked.value);
  if (typed.isEmpty() || asBefore) return {};
  return TypedNumber(typed);
}

// Whether there is such a number or nothing; else the field says what it takes.
static bool check(QLineEdit& edit, double least, double most) {
  const std::optional<double> number = TypedNumber(edit.text());
  if (edit.text().isEmpty() || (number && *number >= least && *number <= most)) return true;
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
  // The search stops at the first wrong field, so just one takes the focus and shows its hint.
  if (std::all_of(fields_.begin(), fields_.end(), isRight)) End(Accepted);
}

// ---- Lines under letters and through them

CDecorationDlg::CDecorationDlg(const DKTLLineStyle& style, bool strike, double size, const ColourValue& text,
                               QWidget* parent)
    : CDialog("TextDecoration", parent), before_(style), size_(size) {
  setWindowTitle(translated(strike ? "Strikethrough Options" : "Underline Options"));
  showBox("autoWeight", DKTLLineStyle::Weight, !style.weight);
  showBox("autoOffset", DKTLLineStyle::Offset, !style.offset);
  showBox("sameColour", DKTLLineStyle::Colour, !style.colour);
  // Values are fractions of the letter size: 0.05 at 12 points is shown as 0.6. A mixed part
  // leaves its field empty, which GetStyle reads as unchanged.
  const auto showNumber = [&](const char* edit, DKTLLineStyle::Part part, double value) {
    if (!(style.mixed & part)) Item<QLineEdit>(edit)->setText(textOf(value * size));
  };
  showNumber("weight", DKTLLineStyle::Weight, style.weight.value_or(kUsualLineWeight));
  showNumber("offset", DKTLLineStyle::Offset, style.offset.value_or(strike ? kUsualStrike : kUsualUnderline));
  Item<CColourButton>("colour")->SetColour(style.colour ? makeColourValue(*style.colour) : text);
}

void CDecorationDlg::showBox(const char* name, DKTLLineStyle::Part part, bool ticked) {
  auto* box = Item<QCheckBox>(name);
  box->setCheckState(before_.mixed & part ? Qt::PartiallyChecked : ticked ? Qt::Checked : Qt::Unchecked);
  OnUser(name, [this, box] {
    // The first use of a partly ticked box clears it and takes the third state away; from then on
    // it is either ticked or clear.
    if (box->isTristate()) box->setCheckState(Qt::Unchecked);
    box->setTristate(false);
    enable();
  });
}

bool CDecorationDlg::isTicked(const char* box) const {
  return Item<QCheckBox>(box)->checkState() == Qt::Checked;
}

// A partly ticked box counts as not ticked, so a new value can be entered without touching the
// box.
void CDecorationDlg::enable() {
  Enable({"weight"}, !isTicked("autoWeight"));
  Enable({"offset"}, !isTicked("autoOffset"));
  Enable({"colour"}, !isTicked("sameColour"));
}

void CDecorationDlg::OnOK() {
  // Limits are in points and grow with the letters: at 12 points the weight goes from 0 to 12, the
  // offset from -24 to 24.
  if (check(*Item<QLineEdit>("weight"), 0, size_) && check(*Item<QLineEdit>("offset"), -2 * size_, 2 * size_))
    End(Accepted);
}

DKTLLineStyle CDecorationDlg::GetStyle(DKPage* page) const {
  DKTLLineStyle style{.on = true, .label = before_.label};
  style.mixed = before_.mixed & DKTLLineStyle::Label;
  const auto take = [&](const char* edit, const char* box, DKTLLineStyle::Part part, std::optional<double>& value) {
    const QString typed = Item<QLineEdit>(edit)->text();
    // A ticked box leaves the value unset, whatever number its disabled field still holds.
    // Otherwise 0.6 at 12 points goes back to 0.05.
    if (isTicked(box)) return;
    if (typed.isEmpty())
      style.mixed |= part;
    else
      value = TypedNumber(typed).value_or(0) / size_;
  };
  take("weight", "autoWeight", DKTLLineStyle::Weight, style.weight);
  take("offset", "autoOffset", DKTLLineStyle::Offset, style.offset);
  const auto* colour = Item<CColourButton>("colour");
  // A colour picked while the box is still partly ticked is taken for all letters; without one the
  // colour stays mixed.
  if (Item<QCheckBox>("sameColour")->checkState() == Qt::PartiallyChecked && !colour->chosen())
    style.mixed |= DKTLLineStyle::Colour;
  else if (!isTicked("sameColour"))
    style.colour = toDKColour(page, colour->colour());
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
  // The width is measured from the rows, so they have to be there first.
  list->resizeColumnToContents(0);
}
