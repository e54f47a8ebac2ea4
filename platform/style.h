// The program's looks: Qt's Fusion style with outlines that stay visible on dark backgrounds, and a light and a dark
// palette of which the desktop's setting chooses one.
#pragma once

#include <QPalette>
#include <QProxyStyle>

class CAppStyle : public QProxyStyle {
 public:
  CAppStyle();
  void drawPrimitive(PrimitiveElement element, const QStyleOption* option, QPainter* painter,
                     const QWidget* widget) const override;
  void drawComplexControl(ComplexControl control, const QStyleOptionComplex* option, QPainter* painter,
                          const QWidget* widget) const override;
  QSize sizeFromContents(ContentsType type, const QStyleOption* option, const QSize& size,
                         const QWidget* widget) const override;
  QIcon standardIcon(StandardPixmap icon, const QStyleOption* option, const QWidget* widget) const override;
  int styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
                QStyleHintReturn* result) const override;
};

enum class Looks { Desktop, Light, Dark };

/// Sets style and palette of the whole application. With `Desktop` the palette goes on following the desktop.
void applyLooks(Looks looks);
