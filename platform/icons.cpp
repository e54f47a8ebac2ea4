/*
 * Makes icons that take their colour when they are drawn. The engine loads the SVG text once, when
 * the icon is made, and draw() puts the current palette colour into a copy of it. paint() draws
 * straight to the given painter, while pixmap() goes through scaledPixmap(), which keeps its
 * pictures in the pixmap cache.
 */
#include "platform/icons.h"

#include <QFile>
#include <QGuiApplication>
#include <QIconEngine>
#include <QPainter>
#include <QPalette>
#include <QPixmapCache>
#include <QSvgRenderer>

namespace {

class ThemedIconEngine : public QIconEngine {
 public:
  explicit ThemedIconEngine(const QString& name) : name_(name), mirrored_(name.endsWith(u'<')) {
    QFile file(QStringLiteral(":/icons/%1.svg").arg(mirrored_ ? name.chopped(1) : name));
    if (!file.open(QIODevice::ReadOnly)) qFatal("There is no icon %s", qPrintable(name));
    svg_ = file.readAll();
  }

  QIconEngine* clone() const override { return new ThemedIconEngine(*this); }

  void paint(QPainter* painter, const QRect& area, QIcon::Mode mode, QIcon::State) override {
    draw(*painter, area, mode);
  }

  QPixmap pixmap(const QSize& size, QIcon::Mode mode, QIcon::State state) override {
    return scaledPixmap(size, mode, state, 1);
  }

  QPixmap scaledPixmap(const QSize& size, QIcon::Mode mode, QIcon::State, qreal) override {
    // The colour is part of the key, so after a change of palette the old pictures are not found
    // again. The name keeps its '<', so each direction has entries of its own.
    const QString key =
        QStringLiteral("icon/%1/%2x%3/%4").arg(name_).arg(size.width()).arg(size.height()).arg(colour(mode).rgba());
    QPixmap picture;
    if (QPixmapCache::find(key, &picture)) return picture;
    picture = QPixmap(size);
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    draw(painter, QRect({}, size), mode);
    painter.end();
    QPixmapCache::insert(key, picture);
    return picture;
  }

 private:
  static QColor colour(QIcon::Mode mode) {
    const auto group = mode == QIcon::Disabled ? QPalette::Disabled : QPalette::Active;
    const auto role = mode == QIcon::Selected ? QPalette::HighlightedText : QPalette::ButtonText;
    return QGuiApplication::palette().color(group, role);
  }

  void draw(QPainter& painter, const QRect& area, QIcon::Mode mode) const {
    QByteArray svg = svg_;
    svg.replace("currentColor", colour(mode).name().toLatin1());
    painter.save();
    // Maps x to 2 * left + width - x, which flips the picture within its own area: with left 10
    // and width 16, 10 becomes 26 and 26 becomes 10.
    if (mirrored_) painter.setTransform(QTransform(-1, 0, 0, 1, 2 * area.left() + area.width(), 0), true);
    QSvgRenderer(svg).render(&painter, area);
    painter.restore();
  }

  QString name_;
  bool mirrored_;
  QByteArray svg_;
};

}  // namespace

QIcon themedIcon(const QString& name) {
  return QIcon(new ThemedIconEngine(name));
}
