/*
 * Boils a list of objects down to one set of facts, each of them the same for all, missing or
 * mixed. Colours and lines are gathered from the paths and texts inside groups, while opacity,
 * border, background, angle and scale are asked of the listed objects themselves. Each fact goes
 * through add(), which has to be told when its first object comes; Summary keeps a separate mark
 * of that for paint, lines and arrows.
 */
#include "dkd/visual/dkvissummary.h"

#include <cmath>

#include "dkd/visual/dkarrows.h"
#include "dkd/visual/dkborder.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvispaint.h"
#include "dkd/visual/dkvisquery.h"
#include "global/quaddrag.h"

namespace {

bool isEqual(const DKColour& a, const DKColour& b) {
  return dkColourEqual(a, b);
}
// Doubles prefer this to the template, so widths and angles that differ by rounding still count as
// equal. Dash lists take the template and are compared exactly.
bool isEqual(double a, double b) {
  return std::abs(a - b) < kGeometryTolerance;
}
template <class T>
bool isEqual(const T& a, const T& b) {
  return a == b;
}

// Several objects of one kind of fact; `has` says whether this one has it at all.
template <class T>
void add(DKCommon<T>& common, bool first, bool has, const T& value) {
  using Common = DKCommon<T>;
  // The first object sets Same or None. Later ones make Same mixed by lacking the fact or by
  // another value, and None mixed by having it; Mixed stays. Widths 1, 1, 2 give Same, Same,
  // Mixed.
  if (first) {
    common.state = has ? Common::Same : Common::None;
    common.value = has ? value : T{};
  } else if (common.state == Common::Same ? !has || !isEqual(common.value, value) : has) {
    common.state = Common::Mixed;
  }
}

class Summary {
 public:
  void AddPaint(DKVisual* visual) {
    if (visual->kind == DKVisualKind::Group) {
      for (DKVisual* each = static_cast<DKGroup*>(visual)->first; each; each = each->next) AddPaint(each);
    } else if ((visual->kind == DKVisualKind::Path && !dkPathIsArrowHead(visual) && !dkPathIsBorder(visual)) ||
               visual->kind == DKVisualKind::Text) {
      paint(visual);
      line(visual);
    }
  }

  DKVisSummary result;

 private:
  void paint(const DKVisual* visual) {
    const bool filled = dkVisIsFilled(visual), stroked = dkVisIsStroked(visual);
    // Thousands of neighbours share their state.
    if (painted_ && visual->gstate == painted_ && filled == filled_ && stroked == stroked_) return;
    add(result.fill, !painted_, filled, visual->gstate->fill);
    add(result.line, !painted_, stroked, visual->gstate->stroke);
    // Set after both calls of add(), since a null `painted_` is what marks the first object.
    painted_ = visual->gstate;
    filled_ = filled;
    stroked_ = stroked;
  }

  void line(DKVisual* visual) {
    // Objects without lines are left out, so they do not make the width mixed.
    if (!dkVisIsStroked(visual)) return;
    add(result.width, !lined_, true, dkVisGetLineWidth(visual));
    // Once mixed, the dashes stay so and need not be read again.
    if (result.dash.state != DKCommon<std::vector<double>>::Mixed)
      add(result.dash, !lined_, true, dkVisGetLineDash(visual));
    lined_ = true;
    if (visual->kind != DKVisualKind::Path || dkVisGetLines(visual).empty()) return;
    const DKArrowStyles styles = dkPathGetArrowStyles(visual);
    add(result.arrowStart, !arrowed_, true, styles.start);
    add(result.arrowEnd, !arrowed_, true, styles.end);
    arrowed_ = true;
  }

  const DKGState* painted_ = nullptr;  ///< of the last one
  bool filled_ = false, stroked_ = false, lined_ = false, arrowed_ = false;
};

}  // namespace

DKVisSummary dkVisListSummarise(const std::vector<DKVisual*>& objects, const DKMatrix& shown) {
  Summary summary;
  DKVisSummary& result = summary.result;
  for (DKVisual* each : objects) {
    summary.AddPaint(each);
    // This compares pointers, so the first object must not be listed twice: its facts would start
    // anew.
    const bool first = each == objects.front();
    const Quad frame = dkVisShowQuad(each, dkVisGetQuad(each), shown);
    double scaleX = 1, scaleY = 1;
    if (dkVisIsForm(each)) dkMatrixGetScale(static_cast<DKGroup*>(each)->matrix, scaleX, scaleY);
    add(result.opacity, first, true, dkVisGetOpacity(each));
    add(result.border, first, dkVisHasBorderBackground(each, DKFrame::Border), dkVisGetBorderWidth(each));
    const DKColour* background = dkVisGetBackgroundColour(each);
    add(result.background, first, background != nullptr, background ? *background : DKColour());
    add(result.angle, first, true, quadGetAngle(frame));
    add(result.skew, first, true, quadGetSkew(frame));
    add(result.scaleX, first, true, scaleX);
    add(result.scaleY, first, true, scaleY);
  }
  return result;
}
