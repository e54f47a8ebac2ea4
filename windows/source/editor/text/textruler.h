// The paragraphs at the caret on the ruler: indents and tab stops are dragged there.
#pragma once

#include <QRubberBand>
#include <optional>

#include "dkd/edit/dkparaformat.h"
#include "sevo/view/pagerulers.h"

class CMainFrame;
class TextEditor;

class TextRuler : public QObject, public RulerGuest {
 public:
  TextRuler(CMainFrame& frame, TextEditor& editor);
  ~TextRuler() override;

  bool GetFrame(int& page, QRectF& frame) const override;
  bool IsFromRight() const override { return fromRight_; }
  void Paint(QPainter& painter, double zoom) const override;
  bool OnMouse(const QMouseEvent& event, QPointF place, double zoom) override;

 private:
  /// What is dragged, and which mark of the ruler is meant.
  enum class Mark { None, First, Start, Both, End, Tab, NewTab };

  void refresh();
  double width() const { return frame_.width(); }
  double placeOf(Mark mark) const;
  Mark markAt(QPointF place, double zoom);
  void drag(const QMouseEvent& event, QPointF place, double zoom);
  void drop();
  void applyIndent();
  void changeTab(const DKTLTab* old, const DKTLTab* now);
  void showMenu(QPoint screen);

  CMainFrame& window_;
  TextEditor& editor_;
  int page_ = -1;
  QRectF frame_;
  bool fromRight_ = false;  ///< what its text is read from, and all places count from
  DKTLParaFormat format_;
  Mark dragged_ = Mark::None;
  DKTLTab tab_;       ///< the one that is dragged or changed, as it was
  double place_ = 0;  ///< of what is dragged, in points from the frame's left edge
  bool off_ = false;  ///< it was dragged off the ruler
  QRubberBand line_;  ///< shows on the page where it is
};
