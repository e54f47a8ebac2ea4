// The rulers above and beside the pages. They measure the current page, or every page in sight, from its upper left
// corner in the unit of the preferences. Guides are dragged out of them.
#pragma once

#include <QObject>

class CTalvekSevoView;
class RulerBar;
class ViewSwitches;

class PageRulers : public QObject {
 public:
  PageRulers(CTalvekSevoView& view, ViewSwitches& switches);
  void SetVisible(bool on);

 protected:
  bool eventFilter(QObject* watched, QEvent* event) override;

 private:
  void place();

  CTalvekSevoView& view_;
  RulerBar *across_, *down_;  ///< children of the view
};
