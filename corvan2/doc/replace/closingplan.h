// What a page looks like when marked lines have gone with all that is drawn for them alone. What stands below them in
// their column comes up by one distance. Where columns end, the rest comes up as far as the longest one lets it; boxes
// around the lines get lower, and what stands below those follows in turn.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "corvan2/doc/replace/markedplaces.h"
#include "corvan2/page/basics/listsbeside.h"
#include "global/quad.h"

struct DKPage;
struct DKVisual;
struct VNKLine;
struct VNKPage;

class VNKClosingPlan {
 public:
  VNKClosingPlan(DKPage* page, const DKPageText& text, const DKTextRange& range);

  /// False where the place is to stay, as in forms, and where something else stands in it.
  bool Find();
  /// What was drawn for the marked lines alone: bullets, grounds, rules, pictures.
  const std::vector<DKVisual*>& gone() const { return gone_; }
  /// Whether there are pictures, grounds or boxes among that.
  bool HasDrawn() const { return drawn_; }
  /// Whether they have a bullet of their own, a rule as other entries have it, or a box with nothing beside it.
  bool HasSign() const { return sign_; }
  /// Whether a letter is one of their numbers, which needn't be marked themselves.
  bool HasLabel(const Rect& letter) const;

  /// By how much something goes up that stands there.
  double GetShift(const Rect& thing) const;
  /// Likewise the lower end alone of a box or line around the marked lines; nothing for all other things.
  std::optional<double> GetShiftOfEnd(const DKVisual* visual) const;
  /// All that goes.
  const Rect& place() const { return place_; }

 private:
  struct Thing {
    Rect box;
    DKVisual* visual = nullptr;     ///< nullptr for a line of text
    const VNKLine* line = nullptr;  ///< nullptr for what is drawn
    bool around = false;            ///< stands around the place or beside it, and other text does so, too
    double shift = 0;

    bool IsRule() const { return !line && box.height() < 3 && box.width() > 12; }
  };
  struct Zone {
    Rect box;
    double shift;
  };

  bool readLines();
  void takeLabels();
  void takeValues();
  void readDrawn();
  bool goesOnWithDots(const Rect& dot, DKVisual* visual);
  bool isLabel(const Thing& thing) const;
  bool isNumbered(const Thing& thing) const;
  bool isFree(const Rect& room) const;
  bool isApart(const Thing& thing, const Rect& place) const;
  void findColumns();
  bool isInNextColumn(const VNKLine& line, const VNKLine& own) const;
  bool isCard(const Thing& box, const Thing& line) const;
  bool isSignOf(const Thing& sign, const Thing& text) const;
  double findBegin(const Thing& thing, const Rect& place) const;
  Rect widen(const Rect& place, const Rect& room) const;
  bool takeOwn(const Rect& column);
  void takeBars(const Rect& column);
  void takeRule(const Rect& column);
  void take(const Thing* thing);
  bool findHeight(const Rect& column);
  const Thing* findNext(const Rect& column, bool above, bool lines) const;
  const Thing* findRoom(const Rect& place) const;
  double close(const Rect& place, const Rect& room, double height);
  double findSection(const Rect& room, const Rect& column) const;
  double findShift(const Rect& room, double top, double place, double most) const;
  double shorten(const Thing& room, double most, Rect& all);
  void keepFoot(const Thing& card);

  DKPage* page_;
  const std::shared_ptr<const VNKPage> read_;
  const VNKListsBeside lists_;
  const VNKMarkedPlaces places_;
  std::vector<int> columns_;  ///< of the lines of text that flows; -1 for all others
  std::map<int, Rect> columnBoxes_;
  std::vector<const VNKLine*> marked_;  ///< from top to bottom
  std::vector<Thing> things_;           ///< all that stays
  std::vector<DKVisual*> gone_;
  std::map<const DKVisual*, std::vector<DKVisual*>> dots_;  ///< that go on from the first one of a rule
  std::vector<Rect> labels_;
  std::vector<Zone> zones_;
  std::map<const DKVisual*, double> ends_;
  Rect place_;
  double height_ = 0, foot_ = 0;
  bool drawn_ = false, bullet_ = false, sign_ = false;
};
