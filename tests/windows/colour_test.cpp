// Colours in the models that people choose them in.
#include <QDoubleSpinBox>
#include <QTabBar>
#include <QToolButton>

#include "dkd/document/dkdocpages.h"
#include "dkd/visual/dkgstate.h"
#include "tests/windows/editorwindow.h"
#include "utils/colourpicker.h"
#include "utils/colourvalue.h"
#include "utils/objectcolour.h"

namespace {
// Checks the colour values, their way into the engine and back, and the dialogs that people choose
// colours in. Grey and CMYK channels are percentages of ink, so Grey 0 is white and 100 black,
// while RGB runs from 0 to 255. A value remembers the model it was given in, and several tests are
// about that model surviving the engine, a change of tabs or a new choice.
constexpr auto Grey = ColourModel::Grey, HSL = ColourModel::HSL, RGB = ColourModel::RGB, CMYK = ColourModel::CMYK,
               Lab = ColourModel::Lab;

class ColourPicker : public EditorWindow {};
}  // namespace

TEST(ColourValue, ModelsAreConvertedIntoEachOther) {
  // Grey 25 leaves 75 % of the light: 255 * 0.75 = 191.25 in each RGB channel. Red has the hue 360
  // here, not 0, and HSL grey 50 gives 127, not 127.5.
  const struct {
    ColourModel from;
    ColourChannels channels;
    ColourModel to;
    ColourChannels expected;
  } cases[] = {
      {RGB, {0, 0, 0}, CMYK, {0, 0, 0, 100}},         {CMYK, {30, 40, 50, 100}, RGB, {0, 0, 0}},
      {RGB, {255, 0, 0}, HSL, {360, 100, 50}},        {RGB, {255, 255, 255}, Grey, {0}},
      {HSL, {0, 0, 50}, RGB, {127, 127, 127}},        {HSL, {120, 100, 50}, RGB, {0, 255, 0}},
      {Grey, {25}, RGB, {191.25F, 191.25F, 191.25F}}, {Grey, {100}, CMYK, {0, 0, 0, 100}},
      {RGB, {255, 255, 255}, CMYK, {0, 0, 0, 0}},
  };
  for (const auto& each : cases) {
    const ColourChannels result = convertColour(each.from, each.channels, each.to);
    // All four channels are compared, also for models with fewer, so the unused ones count too.
    for (std::size_t i = 0; i < 4; ++i)
      EXPECT_NEAR(result[i], each.expected[i], 0.01)
          << static_cast<int>(each.from) << " to " << static_cast<int>(each.to);
  }
  for (const ColourModel model : {CMYK, Lab, HSL}) {
    const ColourChannels back = convertColour(model, convertColour(RGB, {200, 120, 60}, model), RGB);
    // Going through another model and back may cost some precision, but no more than 8 of 255
    // steps.
    EXPECT_NEAR(back[0], 200, 8);
    EXPECT_NEAR(back[1], 120, 8);
    EXPECT_NEAR(back[2], 60, 8);
  }
}

TEST(ColourValue, ItGoesToTheEngineAndComesBack) {
  const auto doc = dkDocCreate(100, 100);
  DKPage* page = dkDocGetPage(doc.get(), 0);
  for (const ColourValue& value :
       {ColourValue(Grey, {75}), ColourValue(RGB, {128, 0, 255}), ColourValue(CMYK, {10, 20, 30, 40})}) {
    const ColourValue back = makeColourValue(toDKColour(page, value));
    EXPECT_EQ(back.model(), value.model());
    // Compared without a tolerance: the way through the engine must give back the very same
    // channels.
    EXPECT_EQ(back.Get(value.model()), value.Get(value.model()));
  }
  EXPECT_FALSE(toDKColour(page, ColourValue(ColourValue::State::None)).space);
  ColourValue value(Grey, {50});
  value.Set(RGB, ColourValue::State::Colour, {1, 2, 3});
  EXPECT_EQ(value.model(), RGB);
}

TEST_F(ColourPicker, HalvesOfInkAreShown) {
  for (const auto& [black, text] : {std::pair(12.5F, "12.5 %"), {30, "30 %"}}) {
    CColourPicker picker({ColourModel::Grey, {black}}, nullptr);
    const auto* number = picker.findChild<QDoubleSpinBox*>("number1");
    EXPECT_EQ(number->text().toStdString(), text);
    // Going to another model and back must not round 12.5 to 12 or 13.
    picker.findChild<QTabBar*>("model")->setCurrentIndex(3);
    picker.findChild<QTabBar*>("model")->setCurrentIndex(0);
    EXPECT_EQ(number->value(), black);
  }
}

// Or the next click would fall on something else.
TEST_F(ColourPicker, ItsButtonsStayWhereTheyAreWhenTheModelChanges) {
  CColourPicker picker({ColourModel::Grey, {50}}, nullptr);
  const int height = picker.sizeHint().height();
  picker.findChild<QTabBar*>("model")->setCurrentIndex(3);
  EXPECT_EQ(picker.sizeHint().height(), height);
}

TEST_F(ColourPicker, AChosenColourStaysInTheInksOfTheOldOne) {
  // One starts as black in CMYK, the other as white in Grey. Both get red typed in as RGB: the
  // first turns it into inks again, the second becomes RGB, since Grey cannot hold a red.
  CColourPicker ink({ColourModel::CMYK, {0, 0, 0, 100}}, nullptr), light({ColourModel::Grey, {0, 0, 0, 0}}, nullptr);
  for (CColourPicker* picker : {&ink, &light}) {
    picker->findChild<QTabBar*>("model")->setCurrentIndex(2);
    const double rgb[] = {255, 0, 0};
    const char* numbers[] = {"number1", "number2", "number3"};
    for (int i = 0; i < 3; ++i) picker->findChild<QDoubleSpinBox*>(numbers[i])->setValue(rgb[i]);
    picker->accept();
  }
  EXPECT_EQ(ink.value.model(), ColourModel::CMYK);
  EXPECT_GT(ink.value.Get(ColourModel::CMYK)[1], 80) << "red is printed with magenta";
  EXPECT_EQ(light.value.model(), ColourModel::RGB);
  EXPECT_EQ(light.value.Get(ColourModel::RGB)[0], 255);
}

// Else it would get a ground over what lies beneath, and stay as black as it was.
TEST_F(ColourPicker, WhatHasOnlyALineGetsARedOneByOneClick) {
  const ColourValue none(ColourValue::State::None), black(Grey, {100});
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("line.pdf", 1))));
  for (const bool filled : {false, true}) {
    // The fill comes first, the line second. Without a fill the click on Red goes to the line,
    // with one it goes to the fill.
    ObjectColourDialog dialog({filled ? black : none, black}, 1.0, false, &frame());
    for (QToolButton* each : dialog.Item<UsualColours>("usual")->findChildren<QToolButton*>())
      if (each->toolTip() == "Red") each->click();
    const ChosenColour &chosen = filled ? dialog.GetFill() : dialog.GetLine(),
                       &other = filled ? dialog.GetLine() : dialog.GetFill();
    EXPECT_EQ(chosen.value, ColourValue(RGB, {255, 0, 0})) << filled;
    // NoValue marks the side that was not chosen, so what the object has there can stay.
    EXPECT_EQ(other.value.state(), ColourValue::State::NoValue) << filled;
  }
}
