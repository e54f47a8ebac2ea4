// What lies over the form field that has the keyboard: the frame around it, the caret, the list of a combo box.
//
// There is one class for each kind of field. None of them draws what the field holds; that is the page's.
#pragma once

#include <QElapsedTimer>
#include <QPointer>
#include <QWidget>

#include "dkd/form/dkfieldlook.h"

class FieldFilling;
class QListWidget;

class WidgetField : public QWidget {
 public:
  WidgetField(FieldFilling& filling, int page, DKDict* widget);
  /// The right one for the kind of the field.
  static WidgetField* Create(FieldFilling& filling, int page, DKDict* widget);

  int page() const { return page_; }
  DKDict* widget() const { return widget_; }
  /// Lies over the field wherever that is now.
  void Place();

  /// A click at a point of the page's space.
  virtual void Click(Point point, Qt::KeyboardModifiers keys) = 0;
  /// The mouse goes on from there with its button down, to a point of this widget.
  void DragTo(QPoint local);
  /// It was reached by the keyboard.
  virtual void Enter() {}
  /// Somebody else has changed the field.
  virtual void Refresh() {}
  /// The marked part of a text: anchor and caret.
  virtual std::pair<int, int> GetMarked() const { return {}; }
  virtual void SetMarked(std::pair<int, int>) {}

 protected:
  bool event(QEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;
  void mouseMoveEvent(QMouseEvent* event) override;
  void contextMenuEvent(QContextMenuEvent* event) override;
  void paintEvent(QPaintEvent* event) override;
  void focusOutEvent(QFocusEvent* event) override;

  virtual void Drag(Point) {}
  /// Plain keys come here before they are shortcuts of the window. True for one that means something.
  virtual bool OnKey(QKeyEvent& event) = 0;
  bool pagePoint(QPoint local, Point& point) const;
  QPointF toLocal(Point point) const;
  DKDoc* doc() const { return widget_->doc; }

  FieldFilling& filling_;

 private:
  const int page_;
  DKDict* const widget_;
};

/// Space and Return do what a click does.
class WidgetButtonField : public WidgetField {
 public:
  using WidgetField::WidgetField;
  void Click(Point, Qt::KeyboardModifiers) override;

 protected:
  bool OnKey(QKeyEvent& event) override;
};

/// Check boxes and radio buttons.
class WidgetRadioField : public WidgetButtonField {
 public:
  using WidgetButtonField::WidgetButtonField;
  void Click(Point, Qt::KeyboardModifiers) override;
};

class WidgetListBoxField : public WidgetField {
 public:
  WidgetListBoxField(FieldFilling& filling, int page, DKDict* widget);
  void Click(Point point, Qt::KeyboardModifiers keys) override;

 protected:
  bool OnKey(QKeyEvent& event) override;
  void Drag(Point point) override;
  void wheelEvent(QWheelEvent* event) override;

 private:
  void choose(int item, Qt::KeyboardModifiers keys);
  void scrollTo(int first);

  int current_ = 0, anchor_ = 0;  ///< items that the keys go on from
  Point scroll_;
};

class WidgetTextField : public WidgetField {
 public:
  WidgetTextField(FieldFilling& filling, int page, DKDict* widget);
  void Click(Point point, Qt::KeyboardModifiers keys) override;
  void Enter() override;
  void Refresh() override;
  std::pair<int, int> GetMarked() const override;
  void SetMarked(std::pair<int, int> marked) override;

 protected:
  void Drag(Point point) override;
  void mouseDoubleClickEvent(QMouseEvent* event) override;
  void paintEvent(QPaintEvent* event) override;
  bool OnKey(QKeyEvent& event) override;

  class Input;
  Input* input_;
  bool typable_ = true;

 private:
  friend class Input;
  void takeText();
  void keepToNumbers();
  void takeCaret();
  void layOut();

  QString text_;  ///< that the field holds
  Point scroll_;
  bool loading_ = false;
};

/// A list that drops down, and a text where the form allows others.
class WidgetComboField : public WidgetTextField {
 public:
  WidgetComboField(FieldFilling& filling, int page, DKDict* widget);
  void Click(Point point, Qt::KeyboardModifiers keys) override;

 protected:
  void paintEvent(QPaintEvent* event) override;
  bool OnKey(QKeyEvent& event) override;

 private:
  QRect arrow() const;
  void dropDown();
  void choose(int item);
  bool isTyping() const;
  int findTyped(const QString& letter, int item);

  QPointer<QListWidget> list_;
  QString typed_;  ///< letters one behind the other, with which an item begins
  QElapsedTimer sinceLetter_;
};
