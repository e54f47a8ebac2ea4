// Asks for another font when the chosen one lacks letters of the text.
#pragma once

#include "global/ichar.h"
#include "platform/dialog.h"
#include "utils/fontlist.h"

class DKFont;

class MissingCharsDlg : public CDialog {
 public:
  /// What "Ignore" returns: the letters that the font has are changed, the others stay as they are.
  static constexpr int kIgnore = 5;

  /// `missing`: the letters that the font lacks. The alternative has to have them.
  MissingCharsDlg(const DKFont* font, istrview missing, QWidget* parent);
  DKFont* GetFont() const { return chosen_; }

 private:
  void test();

  const istr missing_;
  CCustFontComboBox* fonts_;
  DKFont* chosen_ = nullptr;
};
