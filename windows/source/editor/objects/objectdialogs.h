// Dialogs that ask how selected objects are to be changed.
#pragma once

#include <array>
#include <optional>
#include <vector>

#include "platform/dialog.h"

class COpacityDialog : public CDialog {
 public:
  /// Without a value the objects differ: the field is empty, and they keep what they have until one is chosen.
  COpacityDialog(std::optional<int> percent, QWidget* parent);
  std::optional<int> GetChosen() const { return opacity_ == before_ ? std::nullopt : std::optional(opacity_); }

 private:
  int opacity_, before_;  // percent
};

/// A change that can as well be made to a copy, while the objects stay as they are.
class CopyDialog : public CDialog {
 public:
  bool copy = false;

 protected:
  CopyDialog(const QString& form, QWidget* parent);
};

class CRotateObjectDialog : public CopyDialog {
 public:
  explicit CRotateObjectDialog(QWidget* parent);
  double GetAngle() const;  ///< degrees, anti-clockwise

 protected:
  void OnInitDialog() override { item("angle")->setFocus(); }  // most people come to type one

 private:
  int turn_ = 0;
  double angle_ = 0;
};

class CScaleObjectDialog : public CopyDialog {
 public:
  /// `proportional`: the two always go together.
  CScaleObjectDialog(bool proportional, QWidget* parent);
  double width = 100, height = 100;  ///< percent
  bool lineWidth = true;             ///< lines grow with their object

 private:
  bool tied_ = true;
};

/// Objects that differ open it empty, and an empty field changes nothing.
class LineWidthDlg : public CDialog {
 public:
  LineWidthDlg(std::optional<double> width, QWidget* parent);
  std::optional<double> GetWidth() const { return width_ < 0 ? std::nullopt : std::optional(width_); }

 private:
  double width_;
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
