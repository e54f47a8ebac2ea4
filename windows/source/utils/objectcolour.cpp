/*
 * Runs the window in which fill, line and line width are chosen, and makes names and icons for
 * colours. The state is kept twice: now_ holds what is shown, chosen_ what the user has touched.
 * Buttons and swatches go through take() and the mixer through its own handler, each changing the
 * part that is active in the pair. Callers read the result from chosen_, where an untouched part
 * has no value.
 */
#include "utils/objectcolour.h"

#include <QCheckBox>
#include <QComboBox>
#include <QDoubleSpinBox>
#include <QLabel>
#include <QPushButton>
#include <QTreeWidget>
#include <algorithm>
#include <utility>

#include "platform/profile.h"
#include "platform/resource.h"
#include "utils/appservices.h"
#include "utils/msgbox.h"
#include "utils/progress.h"

namespace {

constexpr char kSwatchesOpen[] = "ColourPickerDialog/SwatchesOpen", kPage[] = "ColourPickerDialog/Page";
// Index of the added page. The mixer's own ones take 0 to 3, so a remembered page is clamped to
// stay below this.
constexpr int kSwatchTab = 4;
bool offersSwatches = true;

}  // namespace

void OfferSwatches(bool offer) {
  offersSwatches = offer;
}

QIcon GetColourIcon(const ColourValue& colour) {
  QPixmap picture(32, 16);
  picture.fill(toQColor(colour));
  return picture;
}

std::vector<DKSwatch> ReadSwatches(QWidget* parent) {
  CProgressDialog progress(translated("Building swatches catalogue..."), parent);
  return dkDocGetColourCatalogue(GetActiveDKDoc(), &progress.progress());
}

QString GetSwatchName(const DKSwatch& swatch) {
  return QString::fromUtf8(dkColourGetText(GetActiveDKDoc(), swatch.colour)).simplified();
}

QString GetColourSpaceName(const DKColourSpace& space) {
  using Family = DKColourSpace::Family;
  // Only device and ICC spaces are named by their number of components. Three components in some
  // other family give "3 components", not "RGB".
  const bool usual = space.isDevice() || space.family == Family::ICC;
  if (space.family == Family::Indexed) return translated("Palette");
  if (space.family == Family::Pattern) return translated("Pattern");
  if (space.family == Family::Separation) return translated("Spot colour");
  if (usual && space.components == 1) return translated("Greyscale");
  if (usual && space.components == 3) return translated("RGB");
  if (usual && space.components == 4) return translated("CMYK");
  return translated("%1 components").arg(space.components);
}

// ---- Fill and line

ObjectColourDialog::ObjectColourDialog(const ColourPair& colours, std::optional<double> width, bool onlySwatches,
                                       QWidget* parent)
    : CDialog("ObjectColour", parent), before_(colours), now_(colours), mixer_(*this) {
  auto* number = Item<QDoubleSpinBox>("width");
  number->setSpecialValueText(" ");  // there is none, or several that differ
  // Without a width the box stands at its minimum, where it shows the blank text. widthBefore_
  // keeps the same number, so GetWidth() can tell that nothing was entered.
  width_ = widthBefore_ = width.value_or(number->minimum());
  Bind("width", width_);
  auto* pair = Item<ColourPairCtrl>("pair");
  // What has only a line is to get another one, and no ground over what lies beneath.
  if (colours.fill.state() == ColourValue::State::None && colours.line.HasColour()) pair->SetPart(ColourPairCtrl::Line);
  pair->chosen = [this](ColourPairCtrl::Part) { showColour(); };
  pair->swapped = [this] { swap(); };
  OnUser("none", [this] { take(ColourValue(ColourValue::State::None)); });
  // Grey counts ink in percent: 0 is white, and 100 in the next button is black.
  OnUser("white", [this] { take({ColourModel::Grey, {0, 0, 0, 0}}); });
  OnUser("black", [this] { take({ColourModel::Grey, {100, 0, 0, 0}}); });
  OnUser("reset", [this] { reset(); });
  OnUser("changeAll", [this] {
    changesAll = true;
    accept();
  });
  mixer_.changed = [this] {
    // HSL serves only for mixing, and its colours are kept as RGB. The empty swatch makes this a
    // mixed colour, even if a swatch was taken before. showPair() is enough, as showColour() would
    // set the mixer in the middle of its own change.
    const ColourModel model = mixer_.model() == ColourModel::HSL ? ColourModel::RGB : mixer_.model();
    current() = {model, convertColour(mixer_.model(), mixer_.channels(), model)};
    chosen_[GetPart()] = {current(), {}};
    showPair();
  };

  auto* list = Item<QTreeWidget>("swatches");
  list->setHeaderHidden(true);
  list->setIconSize({32, 16});
  connect(list, &QTreeWidget::itemClicked, list, [this](const QTreeWidgetItem* row) {
    const DKColour& colour = swatches_[row->data(0, Qt::UserRole).toUInt()].colour;
    take(makeColourValue(colour), colour);
  });
  connect(list, &QTreeWidget::itemActivated, this, [this, list](QTreeWidgetItem* row) {
    // A row activated by the keyboard has had no click, so its colour is taken first, before the
    // window closes.
    Q_EMIT list->itemClicked(row, 0);
    accept();
  });
  OnUser("textColours", [this] { fillSwatches(); });
  const bool swatches = onlySwatches || offersSwatches;
  if (swatches) mixer_.AddTab(translated("Swatches"));
  mixer_.tabChanged = [this] { showTab(); };
  if (onlySwatches) {
    // With "model" hidden, OnOK() leaves the remembered page as it was.
    for (const char* name : {"usual", "model", "white", "black", "widthLabel", "width", "changeAll"})
      item(name)->hide();
    setWindowTitle(translated("Swatches"));
  }
  // It opens on the page that was used last; at first, on that of the colour's own model.
  keepsPage_ = profile().contains(kPage);
  if (keepsPage_) mixer_.ChooseTab(std::clamp(profile().value(kPage).toInt(), 0, kSwatchTab - 1));
  if (onlySwatches || (swatches && profile().value(kSwatchesOpen).toBool())) mixer_.ChooseTab(kSwatchTab);
  ShowSpaces(nullptr, nullptr);
  showColour();
  showTab();
}

void ObjectColourDialog::ShowForText() {
  item("changeAll")->hide();
}

void ObjectColourDialog::ShowSpaces(const DKColourSpace* fill, const DKColourSpace* line) {
  QStringList spaces;
  if (fill) spaces << translated("Fill: %1").arg(GetColourSpaceName(*fill));
  if (line) spaces << translated("Line: %1").arg(GetColourSpaceName(*line));
  Item<QLabel>("spaces")->setText(spaces.join(QStringLiteral(", ")));
  item("spaces")->setVisible(!spaces.isEmpty());
}

// It was kept as high as the swatches, when they were seen last.
void ObjectColourDialog::showEvent(QShowEvent* event) {
  CDialog::showEvent(event);
  showTab();
}

ColourPairCtrl::Part ObjectColourDialog::GetPart() const {
  return Item<ColourPairCtrl>("pair")->part();
}

ColourValue& ObjectColourDialog::current() {
  return GetPart() == ColourPairCtrl::Fill ? now_.fill : now_.line;
}

void ObjectColourDialog::take(const ColourValue& value, const DKColour& swatch) {
  current() = value;
  chosen_[GetPart()] = {value, swatch};
  showColour();
}

void ObjectColourDialog::swap() {
  std::swap(now_.fill, now_.line);
  // The choices move along, so a swatch taken for the fill keeps its ink as the line. With a red
  // fill and no line, both untouched, the result is an explicit fill of none and a red line.
  std::swap(chosen_[0], chosen_[1]);
  // Both count now, also those that were there before.
  if (!chosen_[ColourPairCtrl::Fill].IsSwatch()) chosen_[ColourPairCtrl::Fill].value = now_.fill;
  if (!chosen_[ColourPairCtrl::Line].IsSwatch()) chosen_[ColourPairCtrl::Line].value = now_.line;
  showColour();
}

void ObjectColourDialog::reset() {
  now_ = before_;
  chosen_[0] = chosen_[1] = {};
  width_ = widthBefore_;
  Show();
  showColour();
}

void ObjectColourDialog::showPair() {
  Item<ColourPairCtrl>("pair")->SetColours(now_);
  Enable({"width"}, now_.line.state() != ColourValue::State::None);  // else it would be the width of nothing
}

void ObjectColourDialog::showColour() {
  showPair();
  // The second argument lets the mixer turn to the page of the colour's model. It is false once a
  // page was remembered, which then stays open.
  mixer_.SetValue(current(), current().HasColour() && !keepsPage_);
}

void ObjectColourDialog::showTab() {
  const bool own = mixer_.IsOwnTab();
  item("swatches")->setVisible(own);
  item("textColours")->setVisible(own);
  item("count")->setVisible(own);
  // The catalogue is read once, when its page is first shown. The flag is set before reading, so
  // that a call arriving meanwhile doesn't start it again.
  if (own && !std::exchange(filled_, true)) {
    swatches_ = ReadSwatches(this);
    fillSwatches();
  }
  if (own || !isVisible()) return;
  // The layout has to be worked out anew first, or sizeHint() would still count the list just
  // hidden.
  layout()->activate();
  resize(width(), sizeHint().height());  // the list was high
}

void ObjectColourDialog::fillSwatches() {
  auto* list = Item<QTreeWidget>("swatches");
  const bool onlyTexts = Item<QCheckBox>("textColours")->isChecked();
  list->clear();
  for (std::size_t i = 0; i < swatches_.size(); ++i) {
    if (onlyTexts && !swatches_[i].text) continue;
    auto* row = new QTreeWidgetItem(list, {GetSwatchName(swatches_[i])});
    row->setIcon(0, GetColourIcon(makeColourValue(swatches_[i].colour)));
    // Rows keep the index in swatches_, since the filter leaves gaps: if only colours 0 and 2 are
    // used by text, the second row holds 2.
    row->setData(0, Qt::UserRole, static_cast<unsigned>(i));
  }
  Item<QLabel>("count")->setText(translated("No of Colours : %1").arg(swatches_.size()));
}

std::optional<double> ObjectColourDialog::GetWidth() const {
  // A width counts only if it was changed and isn't negative. From 1 to 2.5 gives 2.5; left at 1
  // it gives nothing, and the objects keep theirs.
  return width_ != widthBefore_ && width_ >= 0 ? std::optional(width_) : std::nullopt;
}

void ObjectColourDialog::OnOK() {
  using State = ColourValue::State;
  // Objects that had neither fill nor line may stay so while nothing is chosen. Only a choice that
  // ends with both at none is refused, and the window stays open.
  const bool chosen = GetFill().value.state() != State::NoValue || GetLine().value.state() != State::NoValue;
  if (chosen && now_.fill.state() == State::None && now_.line.state() == State::None)
    return void(showMessage(translated("You must have a stroke colour or a fill colour")));
  if (!item("model")->isHidden()) {
    // Two entries, so that closing on the swatches doesn't lose which page of the mixer was used
    // last.
    profile().setValue(kSwatchesOpen, mixer_.IsOwnTab());
    if (!mixer_.IsOwnTab()) profile().setValue(kPage, mixer_.tab());
  }
  End(Accepted);
}
