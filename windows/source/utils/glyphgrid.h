// The signs of a font in a grid, drawn from the font itself. Only those that are seen are drawn.
#pragma once

#include <QAbstractScrollArea>
#include <QColor>
#include <functional>
#include <unordered_map>
#include <vector>

#include "dkd/font/dkfontsigns.h"

class GlyphGrid : public QAbstractScrollArea {
  Q_OBJECT

 public:
  GlyphGrid();
  ~GlyphGrid() override;

  /// Shows these of a font's signs, by their places in its list. The first one is selected.
  void Show(const DKFontSigns* signs, std::vector<std::size_t> shown);
  /// The place of the selected sign in the font's list; -1 when none is.
  int GetSelected() const { return selected_ < 0 ? -1 : static_cast<int>(shown_[static_cast<std::size_t>(selected_)]); }
  /// The next one, as far as there is one.
  void SelectNext();
  void SetInverted(bool on);

  /// What stands in the corner of a cell, and its colour: for people who say what signs mean.
  struct Note {
    QString text;
    QColor colour;
  };
  std::function<Note(std::size_t place)> getNote;
  /// Takes keys that make letters, where it is set.
  std::function<void(const QString& text)> type;

  /// Makes `glyphs` a kind of control that forms can have.
  static void Register();

  QSize sizeHint() const override;

 Q_SIGNALS:
  void Selected();
  void Chosen();  ///< by a double click or Return

 protected:
  void paintEvent(QPaintEvent* event) override;
  void resizeEvent(QResizeEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;
  void mouseDoubleClickEvent(QMouseEvent* event) override;
  void keyPressEvent(QKeyEvent* event) override;
  void focusInEvent(QFocusEvent* event) override;
  void focusOutEvent(QFocusEvent* event) override;
  bool event(QEvent* event) override;

 private:
  int cellSize() const;
  int columns() const;
  int cellAt(QPoint place) const;
  QRect cellRect(int cell) const;
  void select(int cell);
  void layOut();
  void drawSign(QPainter& painter, const QRect& cell, const DKFontSign& sign, const QColor& colour);
  QImage drawLittlePage(const DKFontSign& sign, QSize size, const QColor& colour);

  const DKFontSigns* signs_ = nullptr;
  std::vector<std::size_t> shown_;
  int selected_ = -1;
  bool inverted_ = false;
  double highest_ = 1, lowest_ = 0;                        ///< of the font's letters, in parts of its size
  std::unordered_map<std::uint64_t, QImage> littlePages_;  ///< of Type 3 glyphs
};
