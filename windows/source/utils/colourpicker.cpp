#include "utils/colourpicker.h"

#include <QComboBox>
#include <QDoubleSpinBox>
#include <QLabel>
#include <QPainter>
#include <QPushButton>
#include <QStyleOptionSlider>
#include <cmath>

#include "platform/resource.h"

namespace {

struct Channel {
  const char *name, *unit;
  int most;
};
struct Tab {
  ColourModel model;
  std::vector<Channel> channels;
};

// In the order of the form's list.
const Tab kTabs[] = {
    {ColourModel::Grey, {{"Black:", " %", 100}}},
    {ColourModel::HSL, {{"Hue:", "\u00b0", 360}, {"Saturation:", " %", 100}, {"Brightness:", " %", 100}}},
    {ColourModel::RGB, {{"Red:", "", 255}, {"Green:", "", 255}, {"Blue:", "", 255}}},
    {ColourModel::CMYK, {{"Cyan:", " %", 100}, {"Magenta:", " %", 100}, {"Yellow:", " %", 100}, {"Black:", " %", 100}}},
};
constexpr int kChannels = 4;
constexpr int kSteps = 12;  // colours that a slider's groove is made of

constexpr const char* kLabels[] = {"label1", "label2", "label3", "label4"};
constexpr const char* kSliders[] = {"slider1", "slider2", "slider3", "slider4"};
constexpr const char* kNumbers[] = {"number1", "number2", "number3", "number4"};

QColor toQColor(ColourModel model, const ColourChannels& channels) {
  const ColourChannels rgb = convertColour(model, channels, ColourModel::RGB);
  const auto level = [](float value) { return std::clamp(static_cast<int>(std::lround(value)), 0, 255); };
  return {level(rgb[0]), level(rgb[1]), level(rgb[2])};
}

int tabOf(const ColourValue& value) {
  for (int i = 0; i < static_cast<int>(std::size(kTabs)); ++i) {
    if (kTabs[i].model == value.model()) return i;
  }
  return 2;
}

}  // namespace

QColor toQColor(const ColourValue& value) {
  return toQColor(ColourModel::RGB, value.Get(ColourModel::RGB));
}

// ---- The slider

void CColourSliderCtrl::SetColours(const QGradientStops& colours) {
  colours_ = colours;
  update();
}

void CColourSliderCtrl::paintEvent(QPaintEvent*) {
  QStyleOptionSlider option;
  initStyleOption(&option);
  const QRect handle = style()->subControlRect(QStyle::CC_Slider, &option, QStyle::SC_SliderHandle, this);
  const qreal end = handle.width() / 2.0;
  const QRectF groove(end, height() / 2.0 - 5, width() - 2 * end, 10);
  QLinearGradient gradient(groove.topLeft(), groove.topRight());
  gradient.setStops(colours_);
  QPainter painter(this);
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setPen(palette().color(QPalette::Mid));
  painter.setBrush(gradient);
  painter.drawRoundedRect(groove, 3, 3);
  option.subControls = QStyle::SC_SliderHandle;
  style()->drawComplexControl(QStyle::CC_Slider, &option, &painter, this);
}

void CColourPicker::Register() {
  Form::RegisterKind("colourslider", [] { return new CColourSliderCtrl; });
}

// ---- The dialog

CColourPicker::CColourPicker(const ColourValue& begin, QWidget* parent)
    : CDialog("ColourPicker", parent), value(begin), tab_(tabOf(begin)), channels_(begin.Get(model())) {
  Bind("model", tab_);
  OnUser("model", [this] { changeModel(); });
  for (int i = 0; i < kChannels; ++i) {
    OnUser(kSliders[i], [=, this] { changeChannel(i, Item<QSlider>(kSliders[i])->value()); });
    OnUser(kNumbers[i], [=, this] { changeChannel(i, Item<QDoubleSpinBox>(kNumbers[i])->value()); });
  }
  connect(Item<QPushButton>("white"), &QPushButton::clicked, this, [this] { choose(ColourModel::Grey, {0, 0, 0, 0}); });
  connect(Item<QPushButton>("black"), &QPushButton::clicked, this, [this] {
    choose(ColourModel::Grey, {100, 0, 0, 0});
  });
  Item<QLabel>("preview")->setMinimumHeight(40);
  showColours();
}

ColourModel CColourPicker::model() const {
  return kTabs[tab_].model;
}

void CColourPicker::choose(ColourModel from, const ColourChannels& channels) {
  channels_ = convertColour(from, channels, model());
  showColours();
}

void CColourPicker::changeModel() {
  const ColourModel before = model();
  Read();
  choose(before, channels_);
}

void CColourPicker::changeChannel(int channel, double amount) {
  channels_[static_cast<std::size_t>(channel)] = static_cast<float>(amount);
  showColours();
}

void CColourPicker::showColours() {
  const std::vector<Channel>& shown = kTabs[tab_].channels;
  for (int i = 0; i < kChannels; ++i) {
    const auto at = static_cast<std::size_t>(i);
    auto* slider = Item<CColourSliderCtrl>(kSliders[i]);
    auto* number = Item<QDoubleSpinBox>(kNumbers[i]);
    auto* label = Item<QLabel>(kLabels[i]);
    for (QWidget* widget : std::initializer_list<QWidget*>{slider, number, label})
      widget->setVisible(at < shown.size());
    if (at >= shown.size()) continue;
    const QSignalBlocker quietSlider(slider), quietNumber(number);
    label->setText(translated(shown[at].name));
    number->setAccessibleName(label->text());
    slider->setRange(0, shown[at].most);
    number->setRange(0, shown[at].most);
    number->setSuffix(QString::fromUtf8(shown[at].unit));
    slider->setValue(qRound(channels_[at]));
    number->setValue(std::round(channels_[at]));
    QGradientStops colours;
    for (int step = 0; step <= kSteps; ++step) {
      ColourChannels there = channels_;
      there[at] = static_cast<float>(shown[at].most * step) / kSteps;
      colours << QGradientStop(static_cast<qreal>(step) / kSteps, toQColor(model(), there));
    }
    slider->SetColours(colours);
  }
  QPixmap colour(64, 64);
  colour.fill(toQColor(model(), channels_));
  auto* preview = Item<QLabel>("preview");
  preview->setScaledContents(true);
  preview->setPixmap(colour);
}

void CColourPicker::OnOK() {
  value.Set(model(), ColourValue::State::Colour, channels_);
  End(Accepted);
}
