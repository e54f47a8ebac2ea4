// Dialogs that ask how selected objects are to be changed.
#pragma once

#include "platform/dialog.h"
#include "utils/colourvalue.h"

class COpacityDialog : public CDialog {
 public:
  COpacityDialog(int percent, QWidget* parent);
  int opacity;  ///< percent

 private:
  int slider_;
};

class CRotateObjectDialog : public CDialog {
 public:
  explicit CRotateObjectDialog(QWidget* parent);
  double angle = 0;  ///< degrees, anti-clockwise
};

class CScaleObjectDialog : public CDialog {
 public:
  /// `proportional`: the two always go together.
  CScaleObjectDialog(bool proportional, QWidget* parent);
  double width = 100, height = 100;  ///< percent

 private:
  bool tied_ = true;
};

class ObjectColourDialog : public CDialog {
 public:
  ObjectColourDialog(const ColourValue& fill, const ColourValue& line, double width, QWidget* parent);
  ColourValue GetFill() const;
  ColourValue GetLine() const;
  double width;

 private:
  bool fill_, line_;
};

class BorderWidthDlg : public CDialog {
 public:
  explicit BorderWidthDlg(QWidget* parent);
  double width = 1;
};
