// What is seen of a text that is being edited: the outlines of its frames, what is selected, and the caret, which
// blinks. All of it is known by places, so painting never asks the engine.
#pragma once

#include <QPointF>
#include <QString>
#include <QTimer>
#include <vector>

#include "dkd/edit/dksel.h"

class CTalvekSevoView;
class QPainter;
class QRect;

class TextCaret {
 public:
  /// Around a frame or a piece of text, in page space.
  struct Area {
    int page;
    Quad quad;
    bool overset = false;
  };
  static constexpr double kFrameGap = 3;  ///< points between text and its outline

  struct Shape {
    std::vector<Area> frames, marked;
    int frame = -1;  ///< with the caret
    int page = -1;   ///< of the caret; -1 where it is not seen
    Point foot, head;
  };

  explicit TextCaret(CTalvekSevoView& view);

  const Shape& shape() const { return shape_; }
  /// Shows a selection, and the frames of its story.
  void Take(const DKTLSelection& selection);
  void Take(Shape shape) { shape_ = std::move(shape); }
  /// Shows nothing any longer.
  void Clear();

  /// It is lit while it moves, and blinks when it rests.
  void Light();
  /// The same, and the page goes along as little as it must.
  void Show();
  /// In the window; empty where it isn't seen.
  QRect GetPlace() const;
  /// With the marked text.
  QRect GetSubject() const;
  void Paint(QPainter& painter, int page) const;

  QString composed;  ///< by an input method, and not typed yet: it covers the page at the caret

 private:
  void blink();
  void paintComposed(QPainter& painter, QPointF foot, QPointF head) const;

  CTalvekSevoView& view_;
  Shape shape_;
  QTimer blinkTimer_;
  bool lit_ = true;
};
