#include "editor/objects/objectdialogs.h"

#include <QDoubleSpinBox>
#include <algorithm>

#include "utils/opacityrow.h"

// A number that several objects have may be none: an empty field stands for -1.
static void allowNoValue(CDialog& dialog, const char* control) {
  auto* field = dialog.Item<QDoubleSpinBox>(control);
  field->setMinimum(-1);
  field->setSpecialValueText(QStringLiteral(" "));
}

COpacityDialog::COpacityDialog(std::optional<int> percent, QWidget* parent)
    : CDialog("Opacity", parent), opacity_(percent.value_or(-1)), before_(opacity_) {
  if (!percent) allowNoValue(*this, "opacity");
  BindOpacity(*this, opacity_);
}

CopyDialog::CopyDialog(const QString& form, QWidget* parent) : CDialog(form, parent) {
  OnUser("copy", [this] {
    copy = true;
    accept();
  });
}

CRotateObjectDialog::CRotateObjectDialog(QWidget* parent) : CopyDialog("RotateObjects", parent) {
  Bind("turn", turn_);
  Bind("angle", angle_);
  OnUser("angle", [this] {
    Read();
    turn_ = 0;
    Show();
  });
}

double CRotateObjectDialog::GetAngle() const {
  const double angles[] = {angle_, -90, 90, 180};
  return angles[turn_];
}

CScaleObjectDialog::CScaleObjectDialog(bool proportional, QWidget* parent) : CopyDialog("ScaleObjects", parent) {
  Bind("width", width);
  Bind("height", height);
  Bind("lineWidth", lineWidth, "lineWidth");
  if (proportional)
    Bind("tied", tied_);
  else
    Bind("tied", tied_, "tied");
  item("tied")->setEnabled(!proportional);
  const auto tie = [this](double CScaleObjectDialog::*from, double CScaleObjectDialog::*to) {
    Read();
    if (tied_) this->*to = this->*from;
    Show();
  };
  OnUser("width", [=] { tie(&CScaleObjectDialog::width, &CScaleObjectDialog::height); });
  OnUser("height", [=] { tie(&CScaleObjectDialog::height, &CScaleObjectDialog::width); });
}

LineWidthDlg::LineWidthDlg(std::optional<double> width, QWidget* parent)
    : CDialog("LineWidth", parent), width_(width.value_or(-1)) {
  if (!width) allowNoValue(*this, "width");
  Bind("width", width_);
}

BorderWidthDlg::BorderWidthDlg(QWidget* parent) : CDialog("BorderWidth", parent) {
  Bind("width", width);
}

static constexpr const char* kDashControls[] = {"dash1", "gap1", "dash2", "gap2", "dash3"};

LineDashDlg::LineDashDlg(const std::vector<double>& lengths, QWidget* parent) : CDialog("LineDash", parent) {
  for (std::size_t i = 0; i < lengths_.size(); ++i) {
    if (i < lengths.size()) lengths_[i] = qRound(lengths[i]);
    Bind(kDashControls[i], lengths_[i]);
    OnUser(kDashControls[i], [this] { enableNext(); });
  }
  before_ = lengths_;
}

// The pattern ends where a length is missing.
void LineDashDlg::enableNext() {
  Read();
  bool on = true;
  for (std::size_t i = 0; i < lengths_.size(); ++i) {
    Enable({kDashControls[i]}, on);
    on &= lengths_[i] > 0;
  }
}

std::vector<double> LineDashDlg::GetLengths() const {
  return {lengths_.begin(), std::find(lengths_.begin(), lengths_.end(), 0)};
}
