// How a text has to look to be found: its font, its size and its colours, as far as they are to count.
#pragma once

#include <string>
#include <vector>

#include "dkd/visual/dktextformat.h"
#include "platform/dialog.h"

class CFindRepFormatDialog : public CDialog {
 public:
  /// Begins with the looks of the marked text where there is no format yet.
  CFindRepFormatDialog(const DKTextFormat& format, QWidget* parent);
  DKTextFormat GetFormat() const;
  /// "Arial, 12 pt, #ff0000"; empty for any format.
  QString GetText() const;

 private:
  void listFonts();
  std::string fontKey() const;
  void enableColours();

  std::vector<std::string> fonts_;  ///< the keys of their names, in the order of the list
  bool fill_, line_;
};
