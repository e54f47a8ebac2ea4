/*
 * Connects groups of form fields with members and turns them into page indices, sizes and margins.
 * Forms count pages from 1 and use the user's unit, while results count from 0 and are in points,
 * or are factors where pages are resized in percent. Most handlers call Read(), correct the
 * members and write them back with Show(). The dialog keeps references to the members, so these
 * objects have to stay in place as long as it is used.
 */
#include "utils/pagecontrols.h"

#include <QAbstractButton>
#include <QCheckBox>
#include <QComboBox>
#include <QDoubleSpinBox>
#include <QLabel>
#include <QLocale>
#include <numeric>
#include <utility>

#include "platform/profile.h"
#include "platform/resource.h"
#include "utils/appservices.h"
#include "utils/msgbox.h"
#include "utils/pagenumber.h"
#include "utils/prefs.h"

void limitPageNumber(Form& form, const char* number, const char* count, int pageCount) {
  auto* box = form.Item<QDoubleSpinBox>(number);
  box->setMaximum(pageCount);
  box->setKeyboardTracking(false);  // "12" is not the page 1 on its way
  if (count) form.Item<QLabel>(count)->setText(translated("of %1").arg(pageCount));
}

// ---- Which pages

QString PageSelection::GetText() const {
  constexpr std::size_t kMost = 10;
  QStringList numbers;
  for (std::size_t i = 0; i < std::min(pages.size(), kMost); ++i) numbers << GetPageName(GetActiveDKDoc(), pages[i]);
  if (pages.size() > kMost) numbers << QStringLiteral("…");
  return translated("Selected Pages: %1").arg(numbers.join(QStringLiteral(", ")));
}

// Starts from the selection: pages with gaps give Selected, a single page Current, and a run a
// Range. Indices 2 to 4 stand in the form as 3 to 5.
PageRangeControls::PageRangeControls(CDialog& dialog, int pageCount, const PageSelection& selection)
    : dialog_(dialog),
      pageCount_(pageCount),
      selection_(selection),
      choice_(selection.IsParted()                          ? Selected
              : selection.GetFirst() == selection.GetLast() ? Current
                                                            : Range),
      from_(selection.GetFirst() + 1),
      to_(selection.GetLast() + 1) {
  auto* selected = dialog.Item<QAbstractButton>("range.selected");
  selected->setVisible(selection.IsParted());
  selected->setText(selection.GetText());
  dialog.Bind("range", choice_);
  dialog.Bind("from", from_);
  dialog.Bind("to", to_);
  dialog.Bind("restriction", restriction_);
  limitPageNumber(dialog, "from", nullptr, pageCount);
  limitPageNumber(dialog, "to", "count", pageCount);
  // Whoever goes on to a first page behind the last one hasn't come to that yet.
  const auto react = [this](bool range, bool begins) {
    dialog_.Read();
    if (range) choice_ = Range;
    // Only a change of the first number pulls the last one along: with 3 to 5, entering 8 as the
    // first gives 8 to 8.
    if (begins && to_ > 0) to_ = std::max(from_, to_);  // else what stands there is no page, and OK tells so
    dialog_.Show();
    dialog_.Enable({"restriction", "restrictLabel"}, choice_ != Current && pageCount_ > 1);
  };
  dialog.OnUser("range", [=] { react(false, false); });
  dialog.OnUser("from", [=] { react(true, true); });
  dialog.OnUser("to", [=] { react(true, false); });
  dialog.Enable({"restriction", "restrictLabel"}, choice_ != Current);
  dialog.Enable({"range.pages", "range.all", "from", "to"}, pageCount > 1);
}

void PageRangeControls::ChooseAll() {
  if (pageCount_ == 1) return;
  choice_ = All;
  // from_ stays, so that changing to a range afterwards offers the rest: on page 3 of 10 that is 3
  // to 10.
  if (selection_.pages.size() < 2) to_ = pageCount_;
  dialog_.Enable({"restriction", "restrictLabel"}, true);
}

// The numbers were those of another document.
void PageRangeControls::ChooseLast() {
  ChooseAll();
  if (pageCount_ == 1 || selection_.pages.size() > 1) return;
  // Bound again, now with keys, so that Load() can bring back what was remembered. The page
  // numbers get no key. A selection of several pages never comes this far.
  dialog_.Bind("range", choice_, "range");
  dialog_.Bind("restriction", restriction_, "restriction");
  dialog_.Load();
  dialog_.Enable({"restriction", "restrictLabel"}, choice_ != Current);
}

std::vector<int> PageRangeControls::GetPages() const {
  std::vector<int> pages = selection_.pages;
  if (choice_ != Selected) {
    const int first = choice_ == Current ? selection_.current : choice_ == All ? 0 : from_ - 1;
    const int last = choice_ == Current ? selection_.current : choice_ == All ? pageCount_ - 1 : to_ - 1;
    // A last page before the first gives an empty list, which ends in the message below. Callers
    // need only stop when they get no pages.
    pages.resize(static_cast<std::size_t>(std::max(last - first + 1, 0)));
    std::iota(pages.begin(), pages.end(), first);
  }
  // Indices count from 0, so the even pages have odd indices. From 3 to 6 the indices are 2, 3, 4,
  // 5; even pages leave 3 and 5, which are pages 4 and 6. The current page alone is never
  // filtered.
  const bool evenOnly = restriction_ == 1;
  if (choice_ != Current && restriction_ != 0)
    std::erase_if(pages, [=](int page) { return (page % 2 == 1) != evenOnly; });
  if (pages.empty()) showMessage(translated("Please enter a valid page range"));
  return pages;
}

PageRangeDialog::PageRangeDialog(const QString& form, int pageCount, const PageSelection& selection, QWidget* parent)
    : CDialog(form, parent), range_(*this, pageCount, selection) {}

void PageRangeDialog::OnOK() {
  pages = range_.GetPages();
  if (!pages.empty()) End(Accepted);
}

// ---- How large

const PageSizeEntry kPageSizes[7] = {{"A3", 842, 1191},
                                     {"A4", 595, 842},
                                     {"A5", 420, 595},
                                     {"Envelope #10", 296.64, 684.07},
                                     {"Envelope DL", 311.76, 624.24},
                                     {"Legal", 612, 1008},
                                     {"US Letter", 612, 792}};

static constexpr char kResized[] = "ResizePageDialog/init%1";  // what is remembered of it

// Begins with the size that the pages have now, and in the user's unit.
PageSizeControls::PageSizeControls(CDialog& dialog, QSizeF now)
    : dialog_(dialog), now_(now), choice_(CurrentSize), units_(GetTalvekPreferences().GetUnitIndex()) {
  const QLocale locale = QLocale::system();
  const bool letter = locale.territory() == QLocale::UnitedStates || locale.territory() == QLocale::Canada;
  // Indices into kPageSizes: 6 is US Letter and 1 is A4. They have to follow any change in the
  // order of that table.
  standard_ = letter ? 6 : 1;
  if (resizes()) {
    beginResizing();
  } else {
    // Has to come before the binding below, so that the remembered numbers are already in the
    // user's unit when they are loaded.
    rememberIn(units_);
    width_ = kPageSizes[standard_].width / unit().width();
    height_ = kPageSizes[standard_].height / unit().height();
  }
  // When resizing, no keys are given: Remember() and beginResizing() keep those values in entries
  // of their own.
  const auto key = [this](const char* name) { return resizes() ? nullptr : name; };
  dialog.Bind("size", choice_, key("choice"));
  dialog.Bind("standard", standard_, key("size"));
  dialog.Bind("orientation", orientation_, key("orientation"));
  dialog.Bind("units", units_, key("units"));
  dialog.Bind("width", width_, key("width"));
  dialog.Bind("height", height_, key("height"));
  for (const char* control : {"standard", "orientation"}) dialog.OnUser(control, [this] { chooseStandard(); });
  dialog.OnUser("units", [this] { changeUnit(); });
  for (const char* side : {"width", "height"}) dialog.OnUser(side, [this, side] { enterSide(side); });
  shownUnit_ = unit();
  limit();
}

// How many points across and up.
QSizeF PageSizeControls::unit() const {
  // One percent of the present size, separately for each side: for a page of 600 by 800 points the
  // unit is 6 by 8, and 50 means 300 by 400. As percent takes index 0 when resizing, the units of
  // the table move up by one there.
  if (resizes() && units_ == 0) return now_ / 100;
  const double points = kUnitNames[units_ - resizes()].points;
  return {points, points};
}

void PageSizeControls::beginResizing() {
  const auto remembered = [](const char* key, int usual) {
    return profile().value(QString(kResized).arg(key), usual).toInt();
  };
  HideCurrent();
  dialog_.Item<QComboBox>("units")->insertItem(0, translated("percent"));
  dialog_.Bind("tied", tied_);
  dialog_.OnUser("tied", [this] { tie(); });
  choice_ = remembered("CustomSize", 0) ? Custom : Standard;
  standard_ = std::clamp(remembered("SizeIndex", standard_), 0, static_cast<int>(std::size(kPageSizes)) - 1);
  orientation_ = remembered("Portrait", 1) ? 0 : 1;
  // The upper end is the full size of the table, not one less, because percent was put in front.
  units_ = std::clamp(remembered("UnitIndex", 0), 0, static_cast<int>(std::size(kUnitNames)));
  // Stored as whole hundredths: 10000 is 100. At least 0.01 remains, so the ratio below can't
  // divide by zero.
  width_ = std::max(remembered("Width", 10000), 1) / 100.0;
  height_ = std::max(remembered("Height", 10000), 1) / 100.0;
  tied_ = remembered("Constrain", 1) != 0;
  ratio_ = height_ / width_;
}

void PageSizeControls::Remember() const {
  const auto remember = [](const char* key, double value) {
    profile().setValue(QString(kResized).arg(key), qRound(value));
  };
  remember("CustomSize", choice_ == Custom);
  remember("SizeIndex", standard_);
  remember("Portrait", orientation_ == 0);
  remember("UnitIndex", units_);
  remember("Width", 100 * width_);
  remember("Height", 100 * height_);
  remember("Constrain", tied_);
}

// What the profile remembers follows the user's unit.
void PageSizeControls::rememberIn(int units) {
  const QString section = dialog_.objectName() + u'/';
  const int before = profile().value(section + QStringLiteral("units"), units).toInt();
  // With no unit stored, the default equals `units` and nothing is converted. Otherwise a width of
  // 10 in inches becomes 720 points, and 25.4 in centimetres.
  if (before == units || before < 0 || before >= static_cast<int>(std::size(kUnitNames))) return;
  for (const char* number : {"width", "height"}) {
    const QString key = section + QLatin1String(number);
    const double points = profile().value(key).toDouble() * kUnitNames[before].points;
    if (profile().contains(key)) profile().setValue(key, points / kUnitNames[units].points);
  }
  profile().setValue(section + QStringLiteral("units"), units);
}

// The largest page that other programs show.
void PageSizeControls::limit() {
  constexpr double kLargestPage = 14400;  // points
  // The limit is in points, the box in units: in percent of a page 600 points wide it is 14400 / 6
  // = 2400.
  dialog_.Item<QDoubleSpinBox>("width")->setMaximum(kLargestPage / unit().width());
  dialog_.Item<QDoubleSpinBox>("height")->setMaximum(kLargestPage / unit().height());
}

void PageSizeControls::HideCurrent() {
  dialog_.item("size.current")->hide();
  if (choice_ == CurrentSize) choice_ = Standard;
}

// Shows the numbers of the chosen size too.
void PageSizeControls::chooseStandard() {
  dialog_.Read();
  // Set before GetSize() is asked, which would otherwise still answer for the former choice.
  choice_ = Standard;
  const QSizeF size = GetSize();
  width_ = size.width() / unit().width();
  height_ = size.height() / unit().height();
  ratio_ = height_ / width_;
  dialog_.Show();
}

void PageSizeControls::changeUnit() {
  dialog_.Read();
  // After Read(), unit() is already the new one, while shownUnit_ is still that of the numbers.
  // From percent to inches, 50 on a page 600 points wide is 50 * 6 / 72, about 4.17.
  width_ *= shownUnit_.width() / unit().width();
  height_ *= shownUnit_.height() / unit().height();
  shownUnit_ = unit();
  // The new maximum comes before the new numbers, or the box would cut them: 300 points don't fit
  // under the 200 that are the limit in inches.
  limit();
  dialog_.Show();
  tie();
}

// What is being typed stays as it is.
void PageSizeControls::enterSide(const char* side) {
  auto *width = dialog_.Item<QDoubleSpinBox>("width"), *height = dialog_.Item<QDoubleSpinBox>("height");
  dialog_.Item<QAbstractButton>("size.custom")->setChecked(true);
  if (!resizes() || !dialog_.Item<QCheckBox>("tied")->isChecked()) {
    ratio_ = height->value() / width->value();
    return;
  }
  const bool across = dialog_.item(side) == width;
  // Keeps the other box from reporting its new value as an entry, which would lead back here. With
  // a ratio of 1.5, a width of 200 sets the height to 300.
  const QSignalBlocker quiet(across ? height : width);
  across ? height->setValue(width->value() * ratio_) : width->setValue(height->value() / ratio_);
}

// In percent tied sides are equal: pages keep their proportions then.
void PageSizeControls::tie() {
  dialog_.Read();
  if (tied_ && resizes() && units_ == 0) height_ = width_;
  ratio_ = height_ / width_;
  dialog_.Show();
}

QSizeF PageSizeControls::GetSize() const {
  if (choice_ == CurrentSize) return {};
  // Here the result is a factor, not points: 50 percent gives 0.5. Callers have to ask IsFactor()
  // before they use it.
  if (IsFactor()) return QSizeF(width_, height_) / 100;
  if (choice_ == Custom) return {width_ * unit().width(), height_ * unit().height()};
  const PageSizeEntry& entry = kPageSizes[standard_];
  const QSizeF size(entry.width, entry.height);
  return orientation_ == 0 ? size : size.transposed();
}

// ---- Where to

PagePlaceControls::PagePlaceControls(CDialog& dialog, int pageCount, int currentPage)
    : pageCount_(pageCount), page_(currentPage + 1) {
  dialog.Bind("placement", placement_);
  dialog.Bind("position", position_);
  dialog.Bind("page", page_);
  limitPageNumber(dialog, "page", "pageOf", pageCount);
  dialog.OnUser("page", [&dialog] { dialog.Item<QAbstractButton>("position.page")->setChecked(true); });
}

int PagePlaceControls::GetIndex() const {
  const int page = position_ == 0 ? 0 : position_ == 1 ? pageCount_ - 1 : page_ - 1;
  // The index at which something is put in, with placement_ 0 meaning behind the page. Among 10
  // pages, behind the last is 9 + 1 = 10, and before page 4 is 3.
  return page + (placement_ == 0 ? 1 : 0);
}

// ---- How far from the sides

PageSidesControls::PageSidesControls(CDialog& dialog, const QMarginsF& now) : dialog_(dialog) {
  const UnitName& unit = kUnitNames[GetTalvekPreferences().GetUnitIndex()];
  top_ = now.top() / unit.points;
  left_ = now.left() / unit.points;
  bottom_ = now.bottom() / unit.points;
  right_ = now.right() / unit.points;
  // One is added because qFuzzyCompare() is of no use when a value is 0, as margins often are.
  tied_ =
      qFuzzyCompare(1 + top_, 1 + left_) && qFuzzyCompare(1 + top_, 1 + bottom_) && qFuzzyCompare(1 + top_, 1 + right_);
  const struct {
    const char* name;
    double& value;
  } sides[] = {{"top", top_}, {"left", left_}, {"bottom", bottom_}, {"right", right_}};
  for (const auto& side : sides) {
    dialog.Bind(side.name, side.value);
    dialog.Item<QDoubleSpinBox>(side.name)->setSuffix(QStringLiteral(" ") + unit.abbreviation);
    // The name is copied into the handler, since `sides` is gone when the constructor ends.
    dialog.OnUser(side.name, [this, name = side.name] {
      if (dialog_.Item<QCheckBox>("tied")->isChecked()) tie(dialog_.Item<QDoubleSpinBox>(name)->value());
    });
  }
  dialog.Bind("tied", tied_);
  // Sets all four sides to 0, tied or not.
  dialog.OnUser("reset", [this] { tie(0); });
}

void PageSidesControls::tie(double value) {
  dialog_.Read();
  top_ = left_ = bottom_ = right_ = value;
  dialog_.Show();
}

QMarginsF PageSidesControls::GetSides() const {
  // QMarginsF takes left, top, right, bottom. The unit is asked for again, so it has to be the one
  // that the constructor divided by.
  return QMarginsF(left_, top_, right_, bottom_) * kUnitNames[GetTalvekPreferences().GetUnitIndex()].points;
}
