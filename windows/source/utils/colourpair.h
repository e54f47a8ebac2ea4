// The colours of fill and line as two squares, in dialogs and on buttons.
#pragma once

#include <QIcon>
#include <QWidget>
#include <functional>

#include "utils/colourvalue.h"

/// What several objects have: ColourValue::State::NoValue stands for colours that differ.
struct ColourPair {
  ColourValue fill{ColourValue::State::None}, line{ColourValue::State::None};
  bool operator==(const ColourPair& other) const = default;
};

/// The line as a hollow square behind the fill.
QIcon colourPairIcon(const ColourPair& colours);

/// Chooses which of the two is being edited. The mark at the corner exchanges them.
class ColourPairCtrl : public QWidget {
 public:
  enum Part { Fill, Line };
  ColourPairCtrl();

  void SetColours(const ColourPair& colours);
  void SetPart(Part part);
  Part part() const { return part_; }

  std::function<void(Part part)> chosen;
  std::function<void()> swapped;

  QSize sizeHint() const override { return {64, 56}; }
  /// Makes `colourpair` a kind of control that forms can have.
  static void Register();

 protected:
  void paintEvent(QPaintEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;
  void keyPressEvent(QKeyEvent* event) override;
  bool event(QEvent* event) override;

 private:
  QRect swapMark() const;
  void choose(Part part);

  ColourPair colours_;
  Part part_ = Fill;
};
