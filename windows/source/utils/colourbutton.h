// A button that shows a colour and lets the user choose another one. The box that switches it on in its form is
// unticked when the user wants none.
#pragma once

#include <QPushButton>
#include <functional>

#include "utils/colourvalue.h"

class CColourButton : public QPushButton {
 public:
  CColourButton();
  const ColourValue& colour() const { return colour_; }
  void SetColour(const ColourValue& colour);
  /// Where the desktop's colours are offered, the width of a line can be chosen with them: points, 0 for the usual one.
  void OfferWidth(double& width) { width_ = &width; }
  /// Whether the user chose one, be it the same again.
  bool chosen() const { return chosen_; }

  /// Asks for another colour in place of the usual dialog; false when nothing was chosen.
  std::function<bool(ColourValue& colour)> choose;

  /// Makes `colour` a kind of control that forms can have.
  static void Register();

 private:
  bool chosen_ = false;
  double* width_ = nullptr;
  ColourValue colour_{ColourModel::Grey, {100, 0, 0, 0}};
};
