#include "editor/text/textspacing.h"

#include <QComboBox>
#include <QDoubleSpinBox>
#include <QLabel>
#include <QLineEdit>
#include <algorithm>
#include <cmath>

#include "editor/text/paratarget.h"
#include "platform/profile.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/prefs.h"

namespace {

constexpr char kPlaceKey[] = "Places/TextSpacing";
constexpr double kMixed = -0.01;               // shown as nothing
constexpr double kSmallest = 1, kMost = 1000;  // points

enum LeadingUnit { Points, Lines };

// What stands in a field that somebody is typing into stays.
void fill(QDoubleSpinBox& field, std::optional<double> value) {
  const double shown = value.value_or(kMixed);
  const auto* edit = field.findChild<QLineEdit*>();
  if ((field.hasFocus() && edit->isModified()) || std::abs(field.value() - shown) < 0.005) return;
  field.setValue(shown);
}

double pointsInUnit() {
  return kUnitNames[GetTalvekPreferences().GetUnitIndex(true)].points;
}

}  // namespace

CTextSpacingDialog::CTextSpacingDialog(CMainFrame& frame, ParaTarget& target)
    : CDialog("TextSpacing", &frame), frame_(frame), target_(target) {
  for (const char* name : {"spaceAfter", "leading"}) {
    auto* field = Item<QDoubleSpinBox>(name);
    field->setMinimum(kMixed);
    field->setSpecialValueText(QStringLiteral(" "));
    field->setKeyboardTracking(false);
  }
  auto* unit = Item<QComboBox>("unit");
  for (const UnitName& each : kUnitNames) unit->addItem(translated(each.name));
  unit->setCurrentIndex(GetTalvekPreferences().GetUnitIndex(true));
  OnUser("unit", [this, unit] {
    GetTalvekPreferences().paraUnits = kUnitNames[unit->currentIndex()].name;
    refresh();
  });
  OnUser("leadingUnit", [this] { refresh(); });
  OnUser("spaceAfter", [this] { setSpaceAfter(); });
  OnUser("leading", [this] { setLeading(); });
  connect(&frame, &CMainFrame::Idle, this, [this] {
    if (isVisible()) refresh();
  });
}

void CTextSpacingDialog::Open() {
  if (!isVisible()) {
    adjustSize();
    const CTalvekSevoView& view = frame_.GetSevoView();
    move(view.mapToGlobal(QPoint(view.width() - width() - 24, 8)));
    restoreGeometry(profile().value(kPlaceKey).toByteArray());
  }
  refresh();
  QDialog::show();
  activateWindow();
  auto* first = Item<QDoubleSpinBox>("spaceAfter");
  first->setFocus();
  first->selectAll();
}

void CTextSpacingDialog::OnCancel() {
  profile().setValue(kPlaceKey, saveGeometry());
  hide();
  frame_.GetSevoView().setFocus();
}

void CTextSpacingDialog::refresh() {
  const bool open = target_.CanChange();
  Enable({"spaceAfter", "unit", "leading", "leadingUnit"}, open);
  Item<QLabel>("status")->setText(open ? QString() : translated("Click into a text to see and change its spacing."));
  const DKTLParaFormat& format = target_.GetFormat();
  const auto in = [](std::optional<double> points, double unit) {
    return points ? std::optional(std::max(*points, 0.0) / unit) : std::nullopt;
  };
  const bool lines = Item<QComboBox>("leadingUnit")->currentIndex() == Lines;
  const QSignalBlocker quiet(Item<QDoubleSpinBox>("spaceAfter")), silent(Item<QDoubleSpinBox>("leading"));
  fill(*Item<QDoubleSpinBox>("spaceAfter"), in(format.spaceAfter, pointsInUnit()));
  fill(*Item<QDoubleSpinBox>("leading"), in(format.leading, lines ? target_.GetLineHeight() : 1));
}

void CTextSpacingDialog::setSpaceAfter() {
  const double value = Item<QDoubleSpinBox>("spaceAfter")->value();
  if (value < 0) return refresh();
  const double points = std::min(value * pointsInUnit(), kMost);
  target_.Change("Paragraph Spacing",
                 [points](DKTLSelection& range) { return dkTLSelectSetParaFormat(range, {.spaceAfter = points}); });
}

void CTextSpacingDialog::setLeading() {
  const double value = Item<QDoubleSpinBox>("leading")->value();
  if (value <= 0) return refresh();
  const bool lines = Item<QComboBox>("leadingUnit")->currentIndex() == Lines;
  const double points = std::clamp(lines ? value * target_.GetLineHeight() : value, kSmallest, kMost);
  target_.Change("Line Spacing",
                 [points](DKTLSelection& range) { return dkTLSelectSetParaFormat(range, {.leading = points}); });
}
