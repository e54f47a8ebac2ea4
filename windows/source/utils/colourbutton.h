// A button that shows a colour and lets the user choose another one.
#pragma once

#include <QColor>
#include <QPushButton>

class CColourButton : public QPushButton {
 public:
  CColourButton();
  QColor colour() const { return colour_; }
  void SetColour(const QColor& colour);

  /// Makes `colour` a kind of control that forms can have.
  static void Register();

 private:
  QColor colour_ = Qt::black;
};
