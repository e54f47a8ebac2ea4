// All fonts with their variations, to be found by a part of their name and seen with the words that they are for.
#pragma once

#include "platform/dialog.h"
#include "utils/fontsample.h"

class FontDlg : public CDialog {
 public:
  /// `sample`: the selected words. `current`: the font that they have; empty when they have several.
  FontDlg(const QString& sample, const std::string& current, QWidget* parent);
  const FontVariation& GetChoice() const { return choice_; }

 protected:
  void OnInitDialog() override;
  void OnOK() override;

 private:
  void list();
  void showVariations();
  void showPreview();

  const istr sample_;
  const std::string current_;
  std::vector<FontFamily> families_;
  std::size_t own_ = 0;  ///< of the document; the others are installed
  QString style_;        ///< that the user chose last: other families show it too
  FontVariation choice_;
};
