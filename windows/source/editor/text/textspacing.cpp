/*
 * Shows the spacing of the text that a ParaTarget stands for and writes what the user enters back
 * to it. refresh() is the way in: it runs at idle times while the window is visible, and fills the
 * fields with their signals blocked. The setters are the way out: each reads its field, converts
 * it and calls the target. Between the two, mode_ remembers which kind of line spacing the number
 * in the leading field belongs to. A field at its minimum means that there is no single value, and
 * the setters then change nothing.
 */
#include "editor/text/textspacing.h"

#include <QComboBox>
#include <QDoubleSpinBox>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <algorithm>
#include <cmath>

#include "editor/text/paratarget.h"
#include "platform/resource.h"
#include "platform/windowplace.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/prefs.h"

namespace {

constexpr double kSmallest = 1, kMost = 1000;  // points
constexpr double kFewestLines = 0.1, kMostLines = 100;
// Letter and word space are shown in thousandths of the stored value: 25 in the field is 0.025 in
// the format.
constexpr double kThousandth = 0.001, kTightest = -500;

// A value below all others is shown as nothing: then the text has several.
constexpr double kBelow = 0.01;
// The constructor sets each minimum to least - kBelow, so -0.01 for spaceAfter. QDoubleSpinBox
// rounds that to its decimals, so the fields need at least two of them.
constexpr struct {
  const char* name;
  double least;
} kFields[] = {{"letterSpace", kTightest}, {"wordSpace", kTightest}, {"spaceAfter", 0}, {"leading", 0}};

// The modes in the order of the list.
constexpr DKTLLeading kModes[] = {DKTLLeading::AtLeast, DKTLLeading::Exactly, DKTLLeading::Multiple};

// What stands in a field that somebody is typing into stays.
void fill(QDoubleSpinBox& field, std::optional<double> value) {
  const double shown = value.value_or(field.minimum());
  const auto* edit = field.findChild<QLineEdit*>();
  // Differences under half a hundredth do not show with two decimals, so the field is left alone
  // at every idle refresh.
  if ((field.hasFocus() && edit->isModified()) || std::abs(field.value() - shown) < 0.005) return;
  field.setValue(shown);
}

double pointsInUnit() {
  return kUnitNames[GetTalvekPreferences().GetUnitIndex(true)].points;
}

}  // namespace

TextSpacingDlg::TextSpacingDlg(CMainFrame& frame, ParaTarget& target)
    : CDialog("TextSpacing", &frame), frame_(frame), target_(target) {
  for (const auto& [name, least] : kFields) {
    auto* field = Item<QDoubleSpinBox>(name);
    field->setMinimum(least - kBelow);
    // A blank and not an empty string, because Qt takes an empty one as having no special text and
    // would show the number.
    field->setSpecialValueText(QStringLiteral(" "));
    // A value is then reported when it is complete, on Return or when the focus leaves, and not
    // for each digit.
    field->setKeyboardTracking(false);
  }
  auto* unit = Item<QComboBox>("unit");
  for (const UnitName& each : kUnitNames) unit->addItem(translated(each.caption));
  unit->setCurrentIndex(GetTalvekPreferences().GetUnitIndex(true));
  OnUser("unit", [this, unit] {
    GetTalvekPreferences().paraUnits = kUnitNames[unit->currentIndex()].name;
    refresh();
  });
  OnUser("letterSpace", [this] { setLetters("letterSpace"); });
  OnUser("wordSpace", [this] { setLetters("wordSpace"); });
  OnUser("reset", [this] { reset(); });
  OnUser("spaceAfter", [this] { setSpaceAfter(); });
  OnUser("leadingMode", [this] { setLeadingMode(); });
  OnUser("leading", [this] { setLeading(); });
  connect(&frame, &CMainFrame::Idle, this, [this] {
    if (isVisible()) refresh();
  });
}

void TextSpacingDlg::Open() {
  if (!isVisible()) {
    // The width is needed to place the window at the right edge of the view, so its size is
    // settled first.
    adjustSize();
    const CTalvekSevoView& view = frame_.GetSevoView();
    move(view.mapToGlobal(QPoint(view.width() - width() - 24, 8)));
  }
  refresh();
  QDialog::show();
  activateWindow();
  auto* first = Item<QDoubleSpinBox>("letterSpace");
  first->setFocus();
  first->selectAll();
}

// Only hides the window, so Open() can show the same one again.
void TextSpacingDlg::OnCancel() {
  keepWindowPlace(*this, objectName());
  hide();
  frame_.GetSevoView().setFocus();
}

void TextSpacingDlg::keyPressEvent(QKeyEvent* event) {
  // Other keys go to the base class. Return does not, since a QDialog would press its default
  // button.
  if (event->key() != Qt::Key_Return && event->key() != Qt::Key_Enter) return CDialog::keyPressEvent(event);
  focusNextChild();
  if (auto* next = qobject_cast<QDoubleSpinBox*>(focusWidget())) next->selectAll();
}

void TextSpacingDlg::refresh() {
  const bool open = target_.CanChange();
  Enable({"letterSpace", "wordSpace", "reset", "spaceAfter", "unit", "leading", "leadingMode"}, open);
  Item<QLabel>("status")->setText(open ? QString() : translated("Click into a text to see and change its spacing."));
  const DKTLParaFormat& format = target_.GetFormat();
  const DKTLFormat& letters = target_.GetLetters();
  const auto show = [this](const char* name, std::optional<double> value, double unit) {
    auto* field = Item<QDoubleSpinBox>(name);
    // Filling a field must not look like an entry by the user, which would change the text.
    const QSignalBlocker quiet(field);
    fill(*field, value ? std::optional(*value / unit) : std::nullopt);
  };
  show("letterSpace", letters.letterSpace, kThousandth);
  show("wordSpace", letters.wordSpace, kThousandth);
  // A negative value would be held at the field's minimum and look as if there were several, so it
  // is shown as 0.
  const auto notBelow = [](std::optional<double> value) {
    return value ? std::optional(std::max(*value, 0.0)) : value;
  };
  show("spaceAfter", notBelow(format.spaceAfter), pointsInUnit());
  // Paragraphs with different modes give none, and the last known one stays for the number and its
  // unit.
  if (format.leadingMode) mode_ = *format.leadingMode;
  show("leading", notBelow(mode_ == DKTLLeading::Multiple ? format.lines : format.leading), 1);
  const auto* mode = std::find(std::begin(kModes), std::end(kModes), mode_);
  const QSignalBlocker quiet(Item<QComboBox>("leadingMode"));
  Item<QComboBox>("leadingMode")->setCurrentIndex(open && format.leadingMode ? static_cast<int>(mode - kModes) : -1);
  Item<QLabel>("leadingUnit")->setText(translated(mode_ == DKTLLeading::Multiple ? "lines" : "pts"));
}

void TextSpacingDlg::setLetters(const char* name) {
  const auto* field = Item<QDoubleSpinBox>(name);
  // The box itself holds its value at the minimum, so an exact comparison finds the blank state.
  if (field->value() == field->minimum()) return refresh();
  const double value = field->value() * kThousandth;
  DKTLFormat format;
  (field == Item<QDoubleSpinBox>("letterSpace") ? format.letterSpace : format.wordSpace) = value;
  target_.ChangeLetters("Letter Spacing", format);
}

void TextSpacingDlg::reset() {
  target_.ChangeLetters("Letter Spacing", {.letterSpace = 0, .wordSpace = 0});
  refresh();
}

void TextSpacingDlg::setSpaceAfter() {
  const double value = Item<QDoubleSpinBox>("spaceAfter")->value();
  if (value < 0) return refresh();
  // The limit is in points whatever the unit: 20 in a unit of 72 points would be 1440 and becomes
  // 1000.
  const double points = std::min(value * pointsInUnit(), kMost);
  target_.Change("Paragraph Spacing",
                 [points](DKTLSelection& range) { return dkTLSelectSetParaFormat(range, {.spaceAfter = points}); });
}

// The lines stay where they are until there is another number.
void TextSpacingDlg::setLeadingMode() {
  // With nothing chosen the index is -1, which counts as the first mode.
  const DKTLLeading mode = kModes[std::max(Item<QComboBox>("leadingMode")->currentIndex(), 0)];
  target_.Change("Line Spacing",
                 [mode](DKTLSelection& range) { return dkTLSelectSetParaFormat(range, {.leadingMode = mode}); });
  // Has to come before the focus and the selection: it brings the number and unit of the new mode,
  // and fill() may pass over a field that has the focus.
  refresh();
  auto* field = Item<QDoubleSpinBox>("leading");
  field->setFocus();
  field->selectAll();
}

void TextSpacingDlg::setLeading() {
  const double value = Item<QDoubleSpinBox>("leading")->value();
  // Neither the blank state nor 0 is a usable line distance, so the old number is shown again.
  if (value <= 0) return refresh();
  // The mode goes along with its number, so paragraphs that had different modes end up with the
  // same one. Small numbers are raised: 0.5 points become 1, and 0.05 lines become 0.1.
  DKTLParaFormat format{.leadingMode = mode_};
  if (mode_ == DKTLLeading::Multiple)
    format.lines = std::clamp(value, kFewestLines, kMostLines);
  else
    format.leading = std::clamp(value, kSmallest, kMost);
  target_.Change("Line Spacing", [&format](DKTLSelection& range) { return dkTLSelectSetParaFormat(range, format); });
}
