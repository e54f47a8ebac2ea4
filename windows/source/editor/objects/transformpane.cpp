/*
 * Shows place, size, scale, angle and skew of the selected objects as numbers, and makes a matrix
 * from each number the user enters. Refresh() reads the frame and summary from tool_ and fills the
 * form. The handlers that build() attaches work the other way: they measure the frame again,
 * compute a matrix and give it to TransformEach(). scale_ and angle_ carry what was last shown
 * from Refresh() to rescale() and rotate(), so those two depend on a Refresh() since the selection
 * changed. Lengths are points inside and the preferred unit on the form.
 */
#include "editor/objects/transformpane.h"

#include <QCheckBox>
#include <QVBoxLayout>
#include <cmath>

#include "dkd/document/dkpage.h"
#include "editor/objects/objecttool.h"
#include "global/quaddrag.h"
#include "platform/resource.h"
#include "sevo/document/docrestrictions.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/prefs.h"
#include "utils/valueedit.h"

namespace {

// Looked up at each call, so another unit in the preferences shows at the next Refresh(). `points`
// is how many points one unit has.
const UnitName& unit() {
  return kUnitNames[GetTalvekPreferences().GetUnitIndex()];
}

QStringList listOf(std::initializer_list<int> values, const QString& sign) {
  QStringList list;
  for (const int value : values) list << QString::number(value) + sign;
  return list;
}

const QString kPercent = QStringLiteral("%"), kDegrees = QStringLiteral("\u00b0");

// Empty unless all the objects share the value, so that the field of a mixed selection shows no
// number. The factor makes percents: 1.5 with 100 gives 150.
std::optional<double> common(const DKCommon<double>& value, double factor = 1) {
  return value.state == DKCommon<double>::Same ? std::optional(value.value * factor) : std::nullopt;
}

}  // namespace

TransformPane::TransformPane(CMainFrame& frame, ObjectTool& tool)
    : CDockablePane("Transform", translated("Transform"), &frame), tool_(tool) {
  setAllowedAreas(Qt::RightDockWidgetArea);  // it is used with the page, not in place of another pane
  // Idle catches what has no signal connected here, such as another selection or unit. Refresh()
  // therefore runs often and has to stay cheap.
  connect(&frame, &CMainFrame::Idle, this, &TransformPane::Refresh);
  // Refresh() does nothing while the pane is hidden, so it has to run again when the pane appears;
  // the first such run also builds the form.
  connect(this, &QDockWidget::visibilityChanged, this, &TransformPane::Refresh);
  connect(&frame.GetActiveDocument(), &CTalvekSevoDoc::Edited, this, &TransformPane::Refresh);
}

// When it is first seen: most people start the program for other things.
void TransformPane::build() {
  form_ = new CPropertyPage("Transform");
  auto* content = new QWidget;
  auto* column = new QVBoxLayout(content);
  column->setContentsMargins({});
  column->addWidget(form_);
  column->addStretch();
  setWidget(content);
  const auto number = [this](const char* name, const auto& apply) { form_->Item<CValueEdit>(name)->OnValue(apply); };
  const auto box = [this](const char* name, const QStringList& values, const auto& apply) {
    auto* box = form_->Item<CValueBox>(name);
    box->addItems(values);
    box->setCurrentIndex(-1);  // there is no value yet
    box->edit().OnValue(apply);
  };
  // Entries arrive in the shown unit and go on in points: with a unit of 72 points, 2 becomes 144.
  number("x", [this](double value) { moveTo(Across, value * unit().points); });
  number("y", [this](double value) { moveTo(Upward, value * unit().points); });
  number("width", [this](double value) { resize(Across, value * unit().points); });
  number("height", [this](double value) { resize(Upward, value * unit().points); });
  const QStringList scales = listOf({25, 50, 75, 90, 100, 110, 125, 150, 175, 200}, kPercent);
  box("scaleX", scales, [this](double value) { rescale(Across, value); });
  box("scaleY", scales, [this](double value) { rescale(Upward, value); });
  box("angle", listOf({-180, -150, -120, -90, -60, -45, -30, 0, 30, 45, 60, 90, 120, 150, 180}, kDegrees),
      [this](double value) { rotate(value); });
  box("skew", listOf({-60, -45, -30, -20, -10, 0, 10, 20, 30, 45, 60}, kDegrees),
      [this](double value) { skew(value); });
  // Another reference point changes the x and y that are shown; the objects stay where they are.
  form_->Item<COriginButton>("reference")->OnPoint([this] { Refresh(); });
  form_->Item<QCheckBox>("tied")->setChecked(true);
}

// In points of the page as it is shown.
Point TransformPane::reference() const {
  // The frame's corners are used, not an upright box, so the point turns with the frame.
  const Quad quad = tool_.GetFrame();
  // The button counts from 1, row by row from the top left. Point 6 becomes 5, so x = (5 % 3) / 2
  // = 1 and y = 1 - (5 / 3) / 2 = 0.5: the middle of the right side. Point 5 gives 0.5 and 0.5,
  // the centre.
  const int point = form_->Item<COriginButton>("reference")->point() - 1;
  const double x = (point % 3) / 2.0, y = 1 - (point / 3) / 2.0;  // NOLINT(bugprone-integer-division): whole rows
  const Point corner = quad.p[0], right = quad.p[3], up = quad.p[1];
  // Walks from the first corner along both sides by the shares x and y.
  return {corner.x + x * (right.x - corner.x) + y * (up.x - corner.x),
          corner.y + x * (right.y - corner.y) + y * (up.y - corner.y)};
}

void TransformPane::Refresh() {
  if (!isVisible()) return;
  // After the check for visibility, so a pane that nobody opens costs nothing. The code below and
  // all the entry handlers rely on form_ being there.
  if (!form_) build();
  const bool any = !tool_.GetChangeable().empty(), scales = any && tool_.MayScale();
  // The document can demand that proportions are kept. The box is then ticked and locked, and
  // scale() needs no check of its own because it reads the box.
  const bool tied = GetDocUserRestriction("PreserveAspectRatio");
  form_->Enable({"reference", "x", "y", "angle", "skew"}, any);
  form_->Enable({"width", "height", "scaleX", "scaleY"}, scales);
  form_->Enable({"tied"}, scales && !tied);
  if (tied) form_->Item<QCheckBox>("tied")->setChecked(true);
  std::optional<double> x, y, width, height;
  // Cleared first, so that nothing of an earlier selection is left for rescale() and rotate() when
  // none is there now.
  angle_ = skew_ = scale_[Across] = scale_[Upward] = {};
  if (any) {
    const Point at = reference();
    double across, up;
    quadGetSize(tool_.GetFrame(), across, up);
    x = at.x / unit().points;
    // Page coordinates grow upwards, but the form counts from the upper edge: on a page 842 points
    // high, a point at 742 is shown as 100 points. moveTo() turns this round again.
    y = (dkPageGetShownHeight(tool_.page()) - at.y) / unit().points;
    width = across / unit().points;
    height = up / unit().points;
    const DKVisSummary& summary = tool_.GetSummary();
    angle_ = summary.angle;
    skew_ = summary.skew;
    scale_[Across] = summary.scaleX;
    scale_[Upward] = summary.scaleY;
  }
  const QString sign = QStringLiteral(" ") + unit().abbreviation;
  const auto show = [&](const char* name, const std::optional<double>& value) {
    // At least one decimal, even for a unit that asks for none.
    form_->Item<CValueEdit>(name)->SetValue(value, std::max(unit().decimals, 1), sign);
  };
  show("x", x);
  show("y", y);
  show("width", width);
  show("height", height);
  // The field gets whole percents, while scale_ keeps the exact value, which rescale() divides by.
  form_->Item<CValueBox>("scaleX")->edit().SetValue(common(scale_[Across], 100), 0, kPercent);
  form_->Item<CValueBox>("scaleY")->edit().SetValue(common(scale_[Upward], 100), 0, kPercent);
  form_->Item<CValueBox>("angle")->edit().SetValue(common(angle_), 0, kDegrees);
  form_->Item<CValueBox>("skew")->edit().SetValue(common(skew_), 0, kDegrees);
}

// ---- What the user entered

void TransformPane::moveTo(Way way, double place) {
  const Point at = reference();
  // For Upward the entry is a distance from the upper edge. With a height of 842, an entry of 100
  // and the point at 700, the objects go up by 842 - 100 - 700 = 42.
  const double by = way == Across ? place - at.x : dkPageGetShownHeight(tool_.page()) - place - at.y;
  // One matrix for all objects, so their distances from each other stay the same.
  const DKMatrix move = way == Across ? dkMatrixTranslation(by, 0) : dkMatrixTranslation(0, by);
  tool_.TransformEach("Move Objects", [&](const DKVisual*) { return move; });
}

void TransformPane::resize(Way way, double size) {
  double now[2];
  quadGetSize(tool_.GetFrame(), now[Across], now[Upward]);
  // A frame without extent this way, such as that of a level line, has no factor that leads to the
  // new size; the entry is then ignored. From 50 to 75 points the factor is 1.5.
  if (now[way] > 0) scale(way, size / now[way]);
}

// Objects that differ are all scaled by the same amount.
void TransformPane::rescale(Way way, double percent) {
  // The entry is the scale to reach, so the present one is divided out: from 200% to 50% is 50 /
  // 100 / 2 = 0.25. If the objects differ, 1 stands in, and 50% halves each of them.
  const double now = common(scale_[way]).value_or(1);
  if (now > 0) scale(way, percent / 100 / now);
}

void TransformPane::scale(Way way, double factor) {
  // Written with ! so that a value that is not a number is caught along with zero and less.
  // Refresh() puts the real numbers back into the fields.
  if (!(factor > 0)) return Refresh();  // nothing can become flat
  // With the box ticked, the factor for one direction counts for both.
  const bool both = form_->Item<QCheckBox>("tied")->isChecked();
  // Computed once, from the frame of the whole selection, before any object changes. The reference
  // point stays in place, and the gaps between the objects are scaled with them.
  const DKMatrix matrix =
      quadScale(tool_.GetFrame(), reference(), way == Across || both ? factor : 1, way == Upward || both ? factor : 1);
  tool_.TransformEach("Scale Objects", [&](const DKVisual*) { return matrix; });
}

// All together while they are turned alike, else each about its own centre.
void TransformPane::rotate(double degrees) {
  // Tells whether angle_.value holds for all of them; `by` is used in that case alone.
  const bool together = angle_.state == DKCommon<double>::Same;
  const Point middle = quadCentre(tool_.GetFrame());
  // The shorter way round, between -180 and 180: from 170 to -170 the difference is -340, which
  // becomes 20.
  const double by = std::remainder(degrees - angle_.value, 360);
  tool_.TransformEach("Rotate Objects", [&](const DKVisual* each) {
    // Objects with different angles each get a matrix of their own, from their own frame, so that
    // all end at the angle entered.
    const Quad frame = tool_.GetFrameOf(each);
    return together ? dkMatrixRotateAbout(degToRad(by), middle)
                    : dkMatrixRotateAbout(degToRad(degrees - quadGetAngle(frame)), quadCentre(frame));
  });
}

// The matrix depends on each object's own frame, so objects with different skews all get the one
// entered. A skew repeats after 180 degrees: 200 counts as 20, and 100 as -80.
void TransformPane::skew(double degrees) {
  tool_.TransformEach(
      "Skew Objects",
      [&](const DKVisual* each) { return quadSkewTo(tool_.GetFrameOf(each), std::remainder(degrees, 180)); },
      ObjectTool::KeepLines);
}
