// Rectangles on pages as they are shown, for Qt and for the engine. The axis points upward there, so what Qt calls the
// top is the lower edge.
#pragma once

#include <QRectF>

#include "global/quad.h"

inline Rect toRect(const QRectF& rect) {
  return {rect.bottom(), rect.left(), rect.top(), rect.right()};
}

inline QRectF toQRectF(const Rect& rect) {
  return {rect.left, rect.bottom, rect.width(), rect.height()};
}
