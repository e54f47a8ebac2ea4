#include "utils/colourbutton.h"

#include <QPainter>

#include "platform/form.h"
#include "utils/colourpair.h"
#include "utils/colourpicker.h"

CColourButton::CColourButton() {
  setAutoDefault(false);
  SetColour(colour_);
  connect(this, &QPushButton::clicked, this, [this] {
    ColourValue colour = colour_;
    const QString name = property("box").toString();
    auto* box = name.isEmpty() ? nullptr : window()->findChild<QAbstractButton*>(name);
    const Painted what = name == u"fill" ? Painted::Fill : Painted::Line;
    const bool chosen = choose ? choose(colour)
                        : box  ? ChooseColourOrNone(colour, what, this, width_)
                               : ChooseColour(colour, this);
    if (!chosen) return;
    if (box && !colour.HasColour()) return box->click();
    chosen_ = true;
    SetColour(colour);
  });
}

void CColourButton::SetColour(const ColourValue& colour) {
  colour_ = colour;
  const QColor shown = toQColor(colour);
  QPixmap picture(QSize(40, 16) * devicePixelRatioF());
  picture.setDevicePixelRatio(devicePixelRatioF());
  picture.fill(shown);
  setIconSize({40, 16});
  setIcon(picture);
  setText(shown.name());
  setAccessibleDescription(shown.name());
}

void CColourButton::Register() {
  Form::RegisterKind("colour", [] { return new CColourButton; });
  CColourPicker::Register();
  ColourPairCtrl::Register();
}
