// Exchanges a font or a size everywhere in the document, or in all files of a portfolio. The windows stay open beside
// the work.
#pragma once

#include "corvan2/doc/replace/replacefonts.h"
#include "platform/command.h"
#include "platform/dialog.h"

class CMainFrame;
class QComboBox;

/// What both windows do.
class FindRepFormatDlg : public CDialog, public CCmdTarget {
 public:
  /// Opens the window with a font to be replaced, alone: others of its family stay.
  void OpenWith(const QString& font);

 protected:
  FindRepFormatDlg(const char* form, int command, CMainFrame& frame);

  void OnOK() override { replaceAll(); }
  void OnCancel() override;
  /// Shows what the text at the caret has.
  virtual void begin(const QString& font) = 0;
  /// False, with a reason shown, when the new look isn't chosen.
  virtual bool takeNew(VNKFontExchange& what) = 0;
  /// A document gets the new font by that; false when there is none for it.
  virtual bool loadNew(DKDoc*, VNKFontExchange&) { return true; }

  /// The families of the document with their styles below them; `first` stands before them.
  void listOld(const QString& font, const QString& first = {});
  void takeOld(VNKFontExchange& what) const;
  void say(const QString& text);

  CMainFrame& frame_;

 private:
  void OnOpen();
  void open(const QString& font);
  void chooseAlone(const QString& font);
  void replaceAll();
  void sayDone(const VNKExchanged& done, const QStringList& unread);
};

class FindRepFontDlg : public FindRepFormatDlg {
 public:
  explicit FindRepFontDlg(CMainFrame& frame);

 private:
  void begin(const QString& font) override;
  bool takeNew(VNKFontExchange& what) override;
  bool loadNew(DKDoc* doc, VNKFontExchange& what) override;
};

class FindRepFontSizeDlg : public FindRepFormatDlg {
 public:
  explicit FindRepFontSizeDlg(CMainFrame& frame);

 private:
  void begin(const QString& font) override;
  bool takeNew(VNKFontExchange& what) override;
  double sizeIn(const char* control) const;  ///< 0 for any
};
