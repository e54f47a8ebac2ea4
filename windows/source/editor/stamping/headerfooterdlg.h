// Asks for the texts of headers and footers, and for all that belongs to them.
#pragma once

#include <memory>

#include "editor/stamping/headeroptions.h"

class QLineEdit;

class HeaderFooterDlg : public CDialog {
 public:
  explicit HeaderFooterDlg(QWidget* parent);

  HeaderFooterRun GetRun() const;

 protected:
  void OnOK() override;
  bool eventFilter(QObject* watched, QEvent* event) override;

 private:
  /// What the caret is in, or the only kind of field that is marked.
  enum Field { None = -1, Bates, PageNumber, Date };
  Field fieldAtCaret() const;

  void insertField(Field field);
  void showOptions();
  template <class Dialog>
  void ask(std::unique_ptr<Dialog>& dialog);
  void update();

  QLineEdit* active_;  ///< where somebody typed last
  QString texts_[6];
  std::unique_ptr<CPageRangeFile> range_;
  std::unique_ptr<HeaderFontColour> font_;
  std::unique_ptr<HeaderMargin> margins_;
  std::unique_ptr<CBatesOptions> bates_;
  std::unique_ptr<CPageNumDateFormat> pageNumber_;
  std::unique_ptr<CPageDateFormat> date_;
};
