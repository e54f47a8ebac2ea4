// The box in which a font is chosen: the families of the open document first, then the installed ones, each in its own
// letters.
#pragma once

#include <QComboBox>
#include <cstdint>
#include <string_view>

#include "utils/fontsample.h"

/// Shows a text in a list that can be typed into; the list opens at it if it has it.
void ShowChoice(QComboBox* list, const QString& text);

class CCustFontComboBox : public QComboBox {
 public:
  CCustFontComboBox();

  /// Shows the family of a font by its name, as files have it; nothing for an empty one.
  void SelectFont(std::string_view name);
  /// The usual font of the family that stands in the field, chosen or typed; one without a name when there is none.
  FontVariation GetChoice();

  /// Makes `fonts` a kind of control that forms can have.
  static void Register();

 protected:
  void focusInEvent(QFocusEvent* event) override;
  void showPopup() override;

 private:
  void fill();
  std::uint64_t document_ = 0, changes_ = 0;  ///< whose fonts are listed
};
