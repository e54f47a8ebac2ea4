#include "utils/colourbutton.h"

#include <QColorDialog>
#include <QPainter>

#include "platform/form.h"
#include "platform/resource.h"

CColourButton::CColourButton() {
  setAutoDefault(false);
  SetColour(colour_);
  connect(this, &QPushButton::clicked, this, [this] {
    const QColor chosen = QColorDialog::getColor(colour_, this, translated("Colour"));
    if (chosen.isValid()) SetColour(chosen);
  });
}

void CColourButton::SetColour(const QColor& colour) {
  colour_ = colour;
  QPixmap picture(QSize(40, 16) * devicePixelRatioF());
  picture.setDevicePixelRatio(devicePixelRatioF());
  picture.fill(colour);
  setIconSize({40, 16});
  setIcon(picture);
  setText(colour.name());
}

void CColourButton::Register() {
  Form::RegisterKind("colour", [] { return new CColourButton; });
}
