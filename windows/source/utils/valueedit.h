// Controls that change what is selected while their window stays open. A number counts as soon as its field is left or
// Return is pressed; Escape brings the old one back. What nobody touched never counts.
#pragma once

#include <QComboBox>
#include <QLineEdit>
#include <functional>
#include <optional>

class CValueEdit : public QLineEdit {
 public:
  CValueEdit() { connect(this, &QLineEdit::editingFinished, this, &CValueEdit::Commit); }
  /// Without a value the field is empty: there is none, or several that differ.
  void SetValue(std::optional<double> value, int decimals, const QString& unit);
  /// Gets what the user entered.
  void OnValue(std::function<void(double value)> apply) { apply_ = std::move(apply); }
  void Commit();

 protected:
  void keyPressEvent(QKeyEvent* event) override;

 private:
  void restore();

  std::function<void(double)> apply_;
  QString shown_;
};

/// The same with a list of usual values.
class CValueBox : public QComboBox {
 public:
  CValueBox();
  CValueEdit& edit() const { return *static_cast<CValueEdit*>(lineEdit()); }
};

/// Nine points, of which one is chosen: the corners of a box, the middles of its sides and its centre.
class COriginButton : public QWidget {
 public:
  COriginButton();
  /// From 1 at the upper left, row by row, to 9 at the lower right.
  int point() const { return point_; }
  void SetPoint(int point);
  void OnPoint(std::function<void()> changed) { changed_ = std::move(changed); }
  QSize sizeHint() const override { return {46, 46}; }

  /// Makes `value`, `valuebox` and `origin` kinds of controls that forms can have.
  static void Register();

 protected:
  void paintEvent(QPaintEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;
  void keyPressEvent(QKeyEvent* event) override;

 private:
  void choose(int column, int row);
  int point_ = 5;
  std::function<void()> changed_;
};
