// The row OpacityRow of forms: a number of percent and a slider that show the same.
#pragma once

#include <QDoubleSpinBox>
#include <QSlider>

#include "platform/dialog.h"

inline void BindOpacity(CDialog& dialog, int& percent) {
  dialog.Bind("opacity", percent);
  auto* number = dialog.Item<QDoubleSpinBox>("opacity");
  auto* slider = dialog.Item<QSlider>("slider");
  QObject::connect(number, &QDoubleSpinBox::valueChanged, slider,
                   [=](double value) { slider->setValue(qRound(value)); });
  QObject::connect(slider, &QSlider::valueChanged, number, [=](int value) { number->setValue(value); });
}
