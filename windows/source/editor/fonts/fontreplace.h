// Exchanges a font or a size everywhere in the document. The windows stay open beside the work.
#pragma once

#include "corvan2/doc/replacefonts.h"
#include "platform/command.h"
#include "platform/dialog.h"

class CMainFrame;
class QComboBox;

/// What both windows do.
class FindRepFormatDlg : public CDialog, public CCmdTarget {
 public:
  /// Opens the window with a font to be replaced.
  void OpenWith(const QString& font);

 protected:
  FindRepFormatDlg(const char* form, int command, CMainFrame& frame);

  void OnOK() override { replaceAll(); }
  void OnCancel() override;
  /// Shows what the text at the caret has.
  virtual void begin(const QString& font) = 0;
  /// False, with a reason shown, when nothing can be replaced. `doc` gets the new font by that.
  virtual bool getExchange(DKDoc* doc, VNKFontExchange& what) = 0;

  /// The families of the document with their styles below them; `first` stands before them.
  void listOld(const QString& font, const QString& first = {});
  void takeOld(VNKFontExchange& what) const;
  void say(const QString& text);

  CMainFrame& frame_;

 private:
  void OnOpen();
  void replaceAll();
};

class FindRepFontDlg : public FindRepFormatDlg {
 public:
  explicit FindRepFontDlg(CMainFrame& frame);

 private:
  void begin(const QString& font) override;
  bool getExchange(DKDoc* doc, VNKFontExchange& what) override;
};

class FindRepFontSizeDlg : public FindRepFormatDlg {
 public:
  explicit FindRepFontSizeDlg(CMainFrame& frame);

 private:
  void begin(const QString& font) override;
  bool getExchange(DKDoc* doc, VNKFontExchange& what) override;
  double sizeIn(const char* control) const;  ///< 0 for any
};
