// Dialogs that ask how selected objects are to be changed.
#pragma once

#include <array>
#include <vector>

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
  bool lineWidth = true;             ///< lines grow with their object

 private:
  bool tied_ = true;
};

class ObjectColourDialog : public CDialog {
 public:
  ObjectColourDialog(const ColourValue& fill, const ColourValue& line, double width, QWidget* parent);
  ColourValue GetFill() const;
  ColourValue GetLine() const;
  double width;

  // Objects differ: what the user left alone stays as each of them has it.
  bool IsFillChosen() const;
  bool IsLineChosen() const;
  bool IsWidthChosen() const { return width != widthBefore_; }

 protected:
  void OnOK() override;

 private:
  bool fill_, line_, fillBefore_, lineBefore_;
  double widthBefore_;
};

class BorderWidthDlg : public CDialog {
 public:
  explicit BorderWidthDlg(QWidget* parent);
  double width = 1;
};

/// The first five lengths of a dashed line, in whole points.
class LineDashDlg : public CDialog {
 public:
  LineDashDlg(const std::vector<double>& lengths, QWidget* parent);
  std::vector<double> GetLengths() const;  ///< none for a solid line
  /// Without a change the line may keep what is not shown here.
  bool IsChanged() const { return lengths_ != before_; }

 protected:
  void OnInitDialog() override { enableNext(); }

 private:
  void enableNext();
  std::array<int, 5> lengths_{}, before_;
};
