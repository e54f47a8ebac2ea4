// The dialog in which a colour is chosen: as grey, by hue, saturation and brightness, or by the amounts of light or
// ink.
#pragma once

#include <QSlider>

#include "platform/dialog.h"
#include "utils/colourvalue.h"

/// A slider that shows on its groove which colours it leads to.
class CColourSliderCtrl : public QSlider {
 public:
  CColourSliderCtrl() : QSlider(Qt::Horizontal) {}
  void SetColours(const QGradientStops& colours);

 protected:
  void paintEvent(QPaintEvent* event) override;

 private:
  QGradientStops colours_;
};

class CColourPicker : public CDialog {
 public:
  CColourPicker(const ColourValue& value, QWidget* parent);
  /// The chosen colour. It stays a mixture of inks when it was one.
  ColourValue value;

  /// Makes the slider a kind of control that forms can have.
  static void Register();

 protected:
  void OnOK() override;

 private:
  ColourModel model() const;
  void choose(ColourModel model, const ColourChannels& channels);
  void changeModel();
  void changeChannel(int channel, double amount);
  void showColours();

  int tab_;
  ColourChannels channels_;  ///< in the model of the tab
};

/// A colour as the screen shows it.
QColor toQColor(const ColourValue& value);
