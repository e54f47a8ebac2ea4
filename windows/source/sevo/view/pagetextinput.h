// Typing into a text that a page draws: the keyboard, the caret and the marked part of a form field or a text box. The
// letters are the page's, so none of them changes or jumps when somebody comes in.
//
// It holds the text, knows the keys for it, and shows nothing. What lies over the text on the page, its parent, has the
// mouse and paints what `Paint` gives.
#pragma once

#include <QElapsedTimer>
#include <QPlainTextEdit>
#include <QTimer>
#include <vector>

#include "dkd/form/dkboxtext.h"

/// A key without Ctrl or Alt that is none of the window's.
bool IsPlainKey(const QKeyEvent& event);

class PageTextInput : public QPlainTextEdit {
 public:
  explicit PageTextInput(QWidget& over);

  /// As it was typed: the plain text of Qt has blanks in the place of those that keep words together.
  QString GetText() const;
  /// Where the caret can stand in the text as it is drawn now, in page space.
  void SetPlaces(std::vector<DKCaretPlace> places);
  bool HasPlaces() const { return !places_.empty(); }

  /// The mouse at a point of the page: a click sets the caret, a second one there marks the word, a third one the line
  /// up to its Returns.
  void Click(Point point, bool extend);
  void DoubleClick();
  void DragTo(Point point);
  /// Up, Down, Home and the like: lines are those of the page. False for other keys.
  bool MoveByKey(const QKeyEvent& event);

  /// Anchor and caret.
  std::pair<int, int> GetMarked() const;
  void SetMarked(std::pair<int, int> marked);

  /// In the widget over the text.
  QRectF GetCaretRect() const;
  void Paint(QPainter& painter) const;

 protected:
  /// From page space to the widget over the text.
  virtual QPointF toParent(Point point) const = 0;
  /// True for a key that means something else here.
  virtual bool onKey(QKeyEvent& event) = 0;
  virtual void onFocusOut(QFocusEvent* event) = 0;
  virtual bool takesLines() const = 0;

  bool event(QEvent* event) override;
  /// Tab is a key like others, also where nothing can be typed.
  bool focusNextPrevChild(bool) override { return false; }
  void keyPressEvent(QKeyEvent* event) override;
  void focusInEvent(QFocusEvent* event) override;
  void focusOutEvent(QFocusEvent* event) override;
  void paintEvent(QPaintEvent*) override {}
  void insertFromMimeData(const QMimeData* source) override;
  void inputMethodEvent(QInputMethodEvent* event) override;
  QVariant inputMethodQuery(Qt::InputMethodQuery query) const override;

 private:
  /// The place of the caret nearest to a point of the page.
  std::size_t positionAt(Point point) const;
  void moveTo(std::size_t at, bool extend);
  bool isMarked(std::size_t at) const;
  const DKCaretPlace* placeOf(int position) const;
  std::size_t positionIn(int line, Point point) const;

  std::vector<DKCaretPlace> places_;
  QString composed_;  ///< by an input method, and not typed yet
  QTimer blink_;      ///< runs while it has the keyboard
  QElapsedTimer doubled_;
  bool whole_ = false;  ///< the last clicks have marked a word or a line
  bool lit_ = true;
};
