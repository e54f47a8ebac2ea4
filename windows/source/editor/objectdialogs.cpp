/*
 * Connects the controls of small object dialogs with members that the caller reads after the
 * dialog closes. Where two controls depend on each other, a change by the user is read into the
 * members, carried over to the partner and shown again.
 */
#include "editor/objectdialogs.h"

#include <QDoubleSpinBox>

#include "utils/colourbutton.h"

COpacityDialog::COpacityDialog(int percent, QWidget* parent)
    : CDialog("Opacity", parent), opacity(percent), slider_(percent) {
  Bind("slider", slider_);
  Bind("opacity", opacity);
  // Read has to come first: it fetches what the user has just set, and Show would otherwise put
  // the old value back.
  OnUser("slider", [this] {
    Read();
    opacity = slider_;
    Show();
  });
  OnUser("opacity", [this] {
    Read();
    slider_ = opacity;
    Show();
  });
}

CRotateObjectDialog::CRotateObjectDialog(QWidget* parent) : CDialog("RotateObjects", parent) {
  Bind("angle", angle);
  Item<QDoubleSpinBox>("angle")->selectAll();
}

CScaleObjectDialog::CScaleObjectDialog(bool proportional, QWidget* parent) : CDialog("ScaleObjects", parent) {
  Bind("width", width);
  Bind("height", height);
  if (proportional)
    Bind("tied", tied_);
  else
    Bind("tied", tied_, "tied");
  item("tied")->setEnabled(!proportional);
  // Pointers to members let one function serve both directions: with tied_ set, a width of 50
  // makes the height 50 as well.
  const auto tie = [this](double CScaleObjectDialog::*from, double CScaleObjectDialog::*to) {
    Read();
    if (tied_) this->*to = this->*from;
    Show();
  };
  OnUser("width", [=] { tie(&CScaleObjectDialog::width, &CScaleObjectDialog::height); });
  OnUser("height", [=] { tie(&CScaleObjectDialog::height, &CScaleObjectDialog::width); });
}

ObjectColourDialog::ObjectColourDialog(const ColourValue& fill, const ColourValue& line, double lineWidth,
                                       QWidget* parent)
    : CDialog("ObjectColour", parent), width(lineWidth), fill_(fill.HasColour()), line_(line.HasColour()) {
  Bind("fill", fill_);
  Bind("line", line_);
  Bind("width", width);
  // A button whose part has no colour keeps the one it started with.
  if (fill_) Item<CColourButton>("fillColour")->SetColour(fill);
  if (line_) Item<CColourButton>("lineColour")->SetColour(line);
}

ColourValue ObjectColourDialog::GetFill() const {
  // An unticked box means None, whatever colour its button shows.
  return fill_ ? Item<CColourButton>("fillColour")->colour() : ColourValue(ColourValue::State::None);
}

ColourValue ObjectColourDialog::GetLine() const {
  return line_ ? Item<CColourButton>("lineColour")->colour() : ColourValue(ColourValue::State::None);
}

BorderWidthDlg::BorderWidthDlg(QWidget* parent) : CDialog("BorderWidth", parent) {
  Bind("width", width);
}
