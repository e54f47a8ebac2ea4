// Asks which two files are to be compared, and what counts.
#pragma once

#include "platform/dialog.h"

struct CompareOptions {
  bool appearance = false;  ///< else the text, to the letter: one new line makes all below it look otherwise
  bool ignoreImages = false, ignoreText = false;
  bool ignoreStyle = false;  ///< of text
  /// Those that were chosen last.
  static CompareOptions Load();
};

class CCompareDialog : public CDialog {
 public:
  /// Empty names stand for the files that were compared last. `untitled` is the name of an open document without a
  /// file, which then comes first.
  CCompareDialog(const QString& first, const QString& second, const QString& untitled, QWidget* parent);

  QString GetFirst() const;  ///< empty: the open document without a file
  QString GetSecond() const;
  const CompareOptions& GetOptions() const { return options_; }

 protected:
  void OnInitDialog() override;
  void OnOK() override;

 private:
  void browse(const char* field);
  void showOptions();
  void showNames();
  bool exists(const char* field);

  QString untitled_;
  CompareOptions options_;
};
