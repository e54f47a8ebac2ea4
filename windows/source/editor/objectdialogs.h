// Dialogs that ask how selected objects are to be changed.
#pragma once

#include <QColor>

#include "platform/dialog.h"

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
  explicit CScaleObjectDialog(QWidget* parent);
  double width = 100, height = 100;  ///< percent

 private:
  bool tied_ = true;
};

class ObjectColourDialog : public CDialog {
 public:
  /// An invalid colour stands for none.
  ObjectColourDialog(const QColor& fill, const QColor& line, double width, QWidget* parent);
  QColor GetFill() const;
  QColor GetLine() const;
  double width;

 private:
  bool fill_, line_;
};

class BorderWidthDlg : public CDialog {
 public:
  explicit BorderWidthDlg(QWidget* parent);
  double width = 1;
};
