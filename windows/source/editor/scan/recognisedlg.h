// What people say before text is recognised.
#pragma once

#include <QTimer>
#include <string>

#include "global/vnkocr.h"
#include "utils/pagecontrols.h"

/// The language, in dialogs whose form includes RecogniseOptions. A language that is not installed can be chosen, too:
/// then a line says what to install, and the dialog goes on by itself when that was done.
class RecogniseControls {
 public:
  /// `ready` is told whether text can be recognised in the chosen language.
  RecogniseControls(CDialog& dialog, std::function<void(bool)> ready);

  std::string GetCodes() const;                    ///< of the chosen language, for VNKOCR
  bool IsEditable() const { return style_ == 1; }  ///< letters take the place of the printed ones
  /// Whether text is to be recognised at all.
  void SetWanted(bool wanted);

 private:
  void showLanguages();
  void check();

  CDialog& dialog_;
  std::function<void(bool)> ready_;
  QTimer look_;
  std::vector<VNKOCRLanguage> languages_;
  int language_ = -1, style_ = 0;
  bool wanted_ = true;
};

/// That was chosen last, else that of the interface.
const VNKOCRLanguage& GetRecognisedLanguage(const std::vector<VNKOCRLanguage>& languages);

class RecogniseTextDialog : public PageRangeDialog {
 public:
  RecogniseTextDialog(int pageCount, const PageSelection& selection, QWidget* parent);

  const RecogniseControls& GetOptions() const { return options_; }

 protected:
  void OnOK() override;

 private:
  RecogniseControls options_;
  int choice_ = PageRangeControls::All;
};
