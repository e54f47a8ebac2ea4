// Small dialogs that ask for a size or a distance of letters. Where letters differ a field is empty, and what is left
// empty or as it was changes nothing.
#pragma once

#include <optional>
#include <vector>

#include "dkd/layout/dkdecor.h"
#include "platform/dialog.h"
#include "utils/colourvalue.h"

class CLetterNumbersDialog : public CDialog {
 public:
  /// What the user entered instead of the value that was there.
  std::optional<double> Get(std::size_t field) const;

 protected:
  struct Field {
    const char* control;
    std::optional<double> value;
    double least, most;
  };
  CLetterNumbersDialog(const char* form, std::vector<Field> fields, QWidget* parent);
  void OnOK() override;

 private:
  const std::vector<Field> fields_;
};

class CFontSizeDlg : public CLetterNumbersDialog {
 public:
  CFontSizeDlg(std::optional<double> points, QWidget* parent)
      : CLetterNumbersDialog("FontSize", {{"size", points, 1, 2000}}, parent) {}
};

/// In thousandths of the size.
class CLetterSpaceDlg : public CLetterNumbersDialog {
 public:
  CLetterSpaceDlg(std::optional<double> letters, std::optional<double> words, QWidget* parent)
      : CLetterNumbersDialog("LetterSpacing", {{"letters", letters, -1000, 10000}, {"words", words, -1000, 10000}},
                             parent) {}
};

class CHorizScaleDlg : public CLetterNumbersDialog {
 public:
  CHorizScaleDlg(std::optional<double> percent, QWidget* parent)
      : CLetterNumbersDialog("TextScale", {{"scale", percent, 1, 1000}}, parent) {}
};

class CTextRiseDlg : public CLetterNumbersDialog {
 public:
  CTextRiseDlg(std::optional<double> percent, QWidget* parent)
      : CLetterNumbersDialog("TextRise", {{"rise", percent, -1000, 1000}}, parent) {}
};

/// How thick the lines under letters or through them are, where they lie, and their colour. Where letters differ, they
/// stay so unless the user wants otherwise.
class CDecorationDlg : public CDialog {
 public:
  /// `size`: that of the letters, in points. `text`: their colour.
  CDecorationDlg(const DKTLLineStyle& style, bool strike, double size, const ColourValue& text, QWidget* parent);
  /// The colour comes into the memory of a page.
  DKTLLineStyle GetStyle(DKPage* page) const;

 protected:
  void OnInitDialog() override { enable(); }
  void OnOK() override;

 private:
  /// A box that is neither ticked nor clear stands for letters that differ.
  void showBox(const char* box, DKTLLineStyle::Part part, bool ticked);
  bool isTicked(const char* box) const;
  void enable();

  const DKTLLineStyle before_;
  const double size_;
};

/// The keys that only hold while text is edited.
class CShortcuts : public CDialog {
 public:
  explicit CShortcuts(QWidget* parent);
};
