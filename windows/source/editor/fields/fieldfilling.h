// Filling in forms: fields answer the mouse, and one of them has the keyboard.
//
// What is typed stands in the document with each key, so a save, Undo or another page finds it there; one visit to a
// field is one step for Undo. Pages draw the fields. What lies over the one with the keyboard (fieldeditor.h) shows
// only where one is in it, so that letters neither jump nor change.
#pragma once

#include <QPointer>
#include <functional>
#include <optional>
#include <utility>

#include "platform/command.h"
#include "sevo/document/docedit.h"
#include "sevo/view/pageitems.h"

class CMainFrame;
class CTalvekSevoView;
class WidgetField;

class FieldFilling : public QObject, public PageItemKind {
 public:
  explicit FieldFilling(CMainFrame& frame);
  ~FieldFilling() override;

  bool Hit(const PageItem& item) const override;
  bool IsFilledIn(const PageItem& item) const override;
  bool Press(const PageItem& item) override;
  void Drag(QPoint client) override;
  bool Click(const PageItem& item) override;
  QString GetObjection(const PageItem& item) const override;
  std::optional<Qt::CursorShape> GetCursor(const PageItem& item) const override;
  QString GetTip(const PageItem& item) const override;
  void Leave() override { Close(); }

  /// Gives a field the keyboard. nullptr, with a word in the status bar, where the document lets nobody fill it in.
  WidgetField* Open(int page, DKDict* widget);
  void Close();
  /// From the field that has the keyboard to the next or last one of its page, and round it.
  void GoOn(bool back);
  /// To the next text field of the document, and round it.
  void GoToNextText();

  /// Changes what fields hold. `change` returns 0 or an error code. All changes of one visit are one step for Undo.
  bool Change(const std::function<int()>& change);
  /// Brings back what the field held before the visit, and ends that.
  void Revert();
  /// The field with the keyboard shows what lies so far to the right and below its beginning; nullptr: as usual.
  void Scroll(const Point* by);

  CMainFrame& frame() const { return frame_; }
  CTalvekSevoView& view() const;

 protected:
  bool eventFilter(QObject* watched, QEvent* event) override;

 private:
  void tellOfFields();
  bool enterSeen(bool back);
  DocChange extentOf(DKDict* widget) const;
  void forgetIdleVisit();
  void enter(int page, DKDict* widget);
  void keepPlace();
  void returnToPlace();

  CMainFrame& frame_;
  QPointer<WidgetField> editor_;
  DocChange extent_;       ///< where the field with the keyboard is seen
  istr before_;            ///< what it held when it got the keyboard
  bool joins_ = false;     ///< the last step for Undo is of this visit
  bool changing_ = false;  ///< the document, right now
  std::optional<Point> scroll_;

  /// A field, whatever becomes of the document's objects.
  struct Place {
    int page = -1, index = -1;
  };
  Place placeOf(int page, const DKDict* widget) const;
  Place last_;                  ///< that had the keyboard
  bool returns_ = false;        ///< there, as soon as the document is back
  std::pair<int, int> marked_;  ///< the selection in its text
};

class FormCommands : public CCmdTarget {
 public:
  FormCommands(CMainFrame& frame, FieldFilling& filling);

 private:
  void OnNextField();
  void OnUpdateNextField(CCmdUI& ui);

  CMainFrame& frame_;
  FieldFilling& filling_;
};
