// The Text Format bar and its keys, on text and on selected objects.
#include <QCheckBox>
#include <QComboBox>
#include <QDoubleSpinBox>
#include <QLineEdit>
#include <QListWidget>
#include <QTabBar>
#include <QToolBar>

#include "commandnames.h"
#include "dkd/edit/dkselformat.h"
#include "dkd/font/dkfont.h"
#include "dkd/visual/dkpagecontent.h"
#include "tests/driver/findwords.h"
#include "tests/windows/typingwindow.h"

namespace {

// Fixture that works the window as a person would, by mouse clicks, keys and the fields of the
// bar, and then reads the result from the page's stories and not from the bar. Tests name a place
// by a word and an offset in its letters, so a word has to be asked for as it is spelled at that
// moment: once an X is typed into "three", it is found as "thXree".
class Formatting : public TypingWindow {
 protected:
  // What a word looks like now.
  DKTLFormat formatOf(istrview word) {
    // Asked for anew at each call, so that the answer tells what the last command left on the
    // page.
    std::vector<DKTLStory*> stories;
    EXPECT_EQ(vnkPageBeginEdit(view().GetCurrentDKPage(), stories), 0);
    const DKTLSelection found = findWords(stories, word);
    EXPECT_TRUE(found.story) << istrtoUTF8(word) << " is not there";
    // A word that isn't there has failed the test by now. The empty format keeps the test running
    // without reading from a null story.
    return found.story ? dkTLSelectGetFormat(found) : DKTLFormat();
  }
  // The value is empty when the letters differ, so a word that is bold in part counts as not bold
  // here, like a plain one.
  bool isBold(istrview word) { return formatOf(word).bold.value_or(false); }
  // The wait lets pending events run first. The action is then updated by hand, so its checked
  // state belongs to the present selection and not to an earlier one.
  bool isLit(int command) {
    QAction* action = CommandRouter::get().Action(command);
    QTest::qWait(1);
    CommandRouter::get().Update(*action);
    return action->isChecked();
  }
  void select(const char* word) { QTest::mouseDClick(view().viewport(), Qt::LeftButton, {}, placeOf(word, 1)); }
  // The cast gives null for a control that is missing as well as for one of another kind. The
  // expectation then names the control that was looked for.
  QComboBox* box(const char* name) {
    auto* control = qobject_cast<QComboBox*>(frame().GetBarControl("TextFormatBar", QStringLiteral("widget:") + name));
    EXPECT_TRUE(control) << name;
    return control;
  }
  // Return at the end is what puts the value into effect. The assertion leaves this helper alone,
  // so a test goes on after it even when the field was never enabled.
  void enter(const char* name, const QString& text) {
    QLineEdit* field = box(name)->lineEdit();
    ASSERT_TRUE(QTest::qWaitFor([&] { return field->isEnabled(); })) << "a moment behind the click";
    field->setFocus();
    // What is typed replaces the old value; otherwise "14.5" would be added to the "10" that is
    // there.
    field->selectAll();
    QTest::keyClicks(field, text);
    QTest::keyClick(field, Qt::Key_Return);
  }
};

}  // namespace

TEST_F(Formatting, KeysChangeTheSelectionInOneStep) {
  open(kText);
  select("three");
  key(Qt::Key_B, Qt::ControlModifier);
  EXPECT_TRUE(isBold(u"three"));
  EXPECT_FALSE(isBold(u"two"));
  EXPECT_TRUE(isLit(Cmd::Bold));
  EXPECT_EQ(copied(), "three") << "it stays selected";
  // One step back has to bring the old look and leave nothing more to undo, which shows that the
  // key made a single step.
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_FALSE(isBold(u"three"));
  EXPECT_FALSE(isLit(Cmd::Bold));
  EXPECT_EQ(copied(), "three") << "Undo gives the selection back";
  EXPECT_FALSE(document().CanUndo());
}

TEST_F(Formatting, WithoutASelectionItIsTheWordOrWhatComesNext) {
  open(kText);
  // Offset 2 puts the caret between "th" and "ree". No letter is selected, so the command takes
  // the whole word around the caret.
  click("three", 2);
  ASSERT_TRUE(run(Cmd::Italic));
  EXPECT_EQ(formatOf(u"three").italic, true);
  // Two words that differ give no value at all, neither true nor false. This also shows that "two"
  // was left as it was.
  EXPECT_EQ(formatOf(u"two three").italic, std::nullopt);
  type("X");
  EXPECT_EQ(formatOf(u"thXree").italic, true) << "the caret is where it was";

  // Offset 4 is the end of "five", and one step to the right takes the caret out of the word. Bold
  // then has no letters to change and waits for the next ones that are typed.
  click("five", 4);
  key(Qt::Key_Right);
  // The italics and the X above have left steps to undo, so the state before is kept for
  // comparison. A choice for later letters must not add a step of its own.
  const bool couldUndo = document().CanUndo();
  ASSERT_TRUE(run(Cmd::Bold));
  EXPECT_TRUE(isLit(Cmd::Bold));
  EXPECT_EQ(document().CanUndo(), couldUndo);
  type("new ");
  EXPECT_TRUE(isBold(u"new"));
  EXPECT_FALSE(isBold(u"five"));
  EXPECT_FALSE(isBold(u"six"));

  click("words", 5);
  ASSERT_TRUE(run(Cmd::Bold));
  type(" in bold");
  EXPECT_TRUE(isBold(u"in bold")) << "though a blank came first";
  // Switches bold off for what comes next. The new line is typed between the choice and the
  // letters, and the choice has to outlast it.
  ASSERT_TRUE(run(Cmd::Bold));
  key(Qt::Key_Return);
  type("Plain");
  EXPECT_FALSE(isBold(u"Plain")) << "though a new line came first";
}

TEST_F(Formatting, NewTextBeginsAsItWasChosen) {
  open(kText);
  view().SetScrollPosition({0, 0});
  // Page coordinates become a place in the column of pages and then a pixel of the viewport. The
  // view was scrolled to the start before, so that this place is in sight.
  const QPointF empty = view().column().FromPage(0, {150, 95});
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, view().DocToClient(empty.toPoint()));
  // Size, slant, colour and alignment are all chosen before there is a letter to carry them. They
  // have to be kept until "New" is typed and then show in its format.
  enter("fontSize", "7");
  ASSERT_TRUE(run(Cmd::Italic));
  EXPECT_TRUE(isLit(Cmd::Italic));
  // The functions in the list answer the dialogs that open while the last argument runs, one each
  // and in that order.
  answering({[](QDialog& dialog) { dialog.findChild<QAbstractButton*>("white")->click(), dialog.accept(); }},
            [this] { EXPECT_TRUE(run(Cmd::ObjectColours)); });
  ASSERT_TRUE(run(Cmd::CentreText));
  EXPECT_TRUE(isLit(Cmd::CentreText));
  type("New");
  // Black has 0 here and white has 1, so a high green is enough to tell that the chosen white was
  // taken.
  EXPECT_GT(formatOf(u"New").fill->colour.rgb().g, 0.9);
  EXPECT_TRUE(isLit(Cmd::CentreText)) << "also of paragraphs";
  EXPECT_NE(text().find("New"), std::string::npos) << text();
  EXPECT_NEAR(formatOf(u"New").size.value_or(0), 7, 1e-6);
  EXPECT_EQ(formatOf(u"New").italic, true);
}

TEST_F(Formatting, TextIsMarkedFromTheWhiteBesideIt) {
  open(kText);
  // Drags in two moves, by way of the middle, so that the view sees the mouse travel with the
  // button held and not just arrive.
  const auto mark = [this](QPoint from, QPoint to) {
    QTest::mousePress(view().viewport(), Qt::LeftButton, {}, from);
    QTest::mouseMove(view().viewport(), (from + to) / 2);
    QTest::mouseMove(view().viewport(), to);
    QTest::mouseRelease(view().viewport(), Qt::LeftButton, {}, to);
  };
  // 25 pixels to the left of a word's first letter, where no text is under the mouse.
  const QPoint white(25, 0);
  mark(placeOf("Last") - white, placeOf("Last", 4));
  ASSERT_TRUE(run(Cmd::Bold));
  EXPECT_TRUE(isBold(u"Last"));
  EXPECT_FALSE(isBold(u"words"));
  // Typing replaces what is marked, so "Last words" turns into "First words" if exactly the four
  // letters were taken.
  type("First");
  EXPECT_NE(text().find("First words"), std::string::npos) << text();

  mark(placeOf("eight") - white, placeOf("First", 5));
  ASSERT_TRUE(run(Cmd::Italic));
  EXPECT_EQ(formatOf(u"eight").italic, true);
  EXPECT_EQ(formatOf(u"end.").italic, true) << "over several texts, too";
  EXPECT_EQ(formatOf(u"First").italic, true);
  // False and not empty: no letter just before the marked range, or just after it, became italic.
  EXPECT_EQ(formatOf(u"seven").italic, false);
  EXPECT_EQ(formatOf(u"words").italic, false);
}

TEST_F(Formatting, TheFieldsShowAndSetFontAndSize) {
  open(kText);
  click("three", 2);
  // The field follows the caret a moment later, so it is waited for.
  EXPECT_TRUE(QTest::qWaitFor([&] { return box("fontSize")->currentText() == "10"; }));
  select("three");
  enter("fontSize", "14.5");
  EXPECT_NEAR(formatOf(u"three").size.value_or(0), 14.5, 1e-6);
  EXPECT_TRUE(view().hasFocus()) << "typing goes on";
  // What is no number changes nothing, and the field goes back to the size that holds.
  enter("fontSize", "nonsense");
  EXPECT_NEAR(formatOf(u"three").size.value_or(0), 14.5, 1e-6);
  EXPECT_EQ(box("fontSize")->currentText(), "14.5");
  enter("fontName", "DejaVu Sans");
  const DKTLFormat format = formatOf(u"three");
  ASSERT_TRUE(format.font);
  // The name is searched for and not compared whole, as the name of an embedded font may have a
  // prefix.
  EXPECT_NE((*format.font)->baseFont()->view().find("DejaVuSans"), std::string_view::npos);
  // "three" now has 14.5 and the rest still has 10, so there is no one size to show.
  ASSERT_TRUE(run(Cmd::SelectAll));
  EXPECT_TRUE(QTest::qWaitFor([&] { return box("fontSize")->currentText().isEmpty(); })) << "they differ";
}

// The document has the family in bold only.
TEST_F(Formatting, TheFontOfATitleIsNotBoldInAText) {
  // The title is set in G, a bold face of the family, and the words below it in F. When the family
  // is chosen for "three", the face at hand in the document must not be taken just because its
  // family fits.
  open("BT /G 12 Tf 20 170 Td (Title) Tj /F 10 Tf 0 -30 Td (one two three) Tj ET",
       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/G<</Type/Font/Subtype/TrueType/FirstChar 32"
       "/LastChar 33/Widths[348 456]/BaseFont/DejaVuSans-Bold>>>>");
  select("three");
  enter("fontName", "DejaVu Sans");
  const DKTLFormat format = formatOf(u"three");
  ASSERT_TRUE(format.font);
  EXPECT_EQ((*format.font)->baseFont()->view().find("Bold"), std::string_view::npos)
      << (*format.font)->baseFont()->view();
}

TEST_F(Formatting, TheColourButtonShowsTheLettersThatAreEdited) {
  open("BT /F 12 Tf 20 150 Td 1 0 0 rg (one) Tj 0 0 1 rg ( two) Tj ET");
  const auto shown = [] { return CommandRouter::get().Action(Cmd::ObjectColours)->icon().pixmap(24).toImage(); };
  // Looks for one pixel of exactly this colour. The icon is drawn anew for each question.
  const auto has = [&](QColor colour) {
    const QImage image = shown();
    for (int y = 0; y < image.height(); ++y)
      for (int x = 0; x < image.width(); ++x)
        if (image.pixelColor(x, y) == colour) return true;
    return false;
  };
  select("one");
  // The signal is sent by hand, so that the button is brought up to date now and the test need not
  // wait for the program to be idle.
  Q_EMIT frame().Idle();
  EXPECT_TRUE(has(Qt::red));
  select("two");
  QTest::qWait(1);
  Q_EMIT frame().Idle();
  // Red has to be gone as well, or a button that merely adds colours would pass.
  EXPECT_TRUE(has(Qt::blue) && !has(Qt::red));
}

TEST_F(Formatting, AMixedColourStaysInTheInksOfTheLetters) {
  open("BT /F 12 Tf 20 60 Td 0 0 0 1 k (ink) Tj 0 0 0 rg ( light) Tj ET");
  // Picks the third colour model and sets its first number to 255, the same for both words. The
  // two results can then differ only through the inks that the letters had.
  const auto redden = [](QDialog& dialog) {
    dialog.findChild<QTabBar*>("model")->setCurrentIndex(2);
    dialog.findChild<QDoubleSpinBox*>("number1")->setValue(255);
    dialog.accept();
  };
  // The first pair gives the type, which the second one takes over. "ink" is set with k and has 4
  // channels, "light" with rg and has 3.
  for (const auto& [word, channels] : {std::pair("ink", 4U), {"light", 3U}}) {
    select(word);
    answering({redden}, [&] { EXPECT_TRUE(run(Cmd::ColourOfObjects)); });
    const DKTLFormat format = formatOf(utf8toistr(word));
    ASSERT_TRUE(format.fill && format.fill->colour.space) << word;
    EXPECT_EQ(format.fill->colour.space->components, channels) << word;
    // Not compared with 1, as a red that is turned into four inks need not come back exactly.
    EXPECT_GT(format.fill->colour.rgb().r, 0.8) << word;
  }
}

TEST_F(Formatting, TheObjectToolChangesWholeObjects) {
  open("BT /F 10 Tf 10 80 Td (One two) Tj ET BT /F 10 Tf 10 30 Td (Other) Tj ET");
  ASSERT_TRUE(run(Cmd::ObjectTool));
  // The click falls on "two", but "One" belongs to the same object and has to change with it.
  // "Other" is an object of its own.
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, placeOf("two", 1));
  EXPECT_FALSE(isLit(Cmd::Bold));
  ASSERT_TRUE(run(Cmd::Bold));
  EXPECT_TRUE(isBold(u"One two"));
  EXPECT_FALSE(isBold(u"Other"));
  EXPECT_TRUE(isLit(Cmd::Bold)) << "the object is still selected";
  ASSERT_TRUE(run(Cmd::Bold));
  EXPECT_FALSE(isBold(u"One two"));
  // Bold was switched on and off again, which makes two steps and no more.
  ASSERT_TRUE(run(Cmd::Undo));
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_FALSE(document().CanUndo());
}

TEST_F(Formatting, DialogsLeaveAloneWhatStaysEmpty) {
  open(kText);
  select("three");
  // Fills the named fields and accepts. The list is captured by value, since the returned function
  // runs after the argument is gone.
  const auto enterNumbers = [](std::vector<std::pair<const char*, const char*>> numbers) {
    return [numbers](QDialog& dialog) {
      for (const auto& [name, text] : numbers) dialog.findChild<QLineEdit*>(name)->setText(text);
      dialog.accept();
    };
  };
  // Letter spacing is entered in thousandths: 100 comes back as 0.1. Rise and scale below are in
  // hundredths, so -30 gives -0.3 and 80 gives 0.8.
  answering({enterNumbers({{"letters", "100"}})}, [&] { run(Cmd::LetterSpacing); });
  EXPECT_NEAR(formatOf(u"three").letterSpace.value_or(0), 0.1, 1e-6);
  // Zero is expected here, so the substitute is 1: a missing value fails instead of passing as
  // zero.
  EXPECT_NEAR(formatOf(u"three").wordSpace.value_or(1), 0, 1e-6);
  answering({enterNumbers({{"rise", "-30"}})}, [&] { run(Cmd::TextRise); });
  EXPECT_NEAR(formatOf(u"three").rise.value_or(0), -0.3, 1e-6);
  answering({enterNumbers({{"scale", "80"}})}, [&] { run(Cmd::HorizontalScale); });
  EXPECT_NEAR(formatOf(u"three").scale.value_or(0), 0.8, 1e-6);
  EXPECT_NEAR(formatOf(u"three").letterSpace.value_or(0), 0.1, 1e-6);

  ASSERT_TRUE(run(Cmd::SelectAll));
  // Only "three" is raised, so the field has nothing to show. Accepting it empty must not set the
  // others, or "three" itself, to zero.
  answering({[](QDialog& dialog) {
              EXPECT_EQ(dialog.findChild<QLineEdit*>("rise")->text(), "") << "they differ";
              dialog.accept();
            }},
            [&] { run(Cmd::TextRise); });
  EXPECT_NEAR(formatOf(u"three").rise.value_or(0), -0.3, 1e-6);
}

TEST_F(Formatting, KeysStepSizesAndSpacingAndCaseChanges) {
  open(kText);
  select("three");
  key(Qt::Key_BraceRight, Qt::ControlModifier | Qt::ShiftModifier);
  EXPECT_NEAR(formatOf(u"three").letterSpace.value_or(0), 0.01, 1e-6);
  ASSERT_TRUE(run(Cmd::IncreaseFontSize));
  EXPECT_NEAR(formatOf(u"three").size.value_or(0), 11, 1e-6);
  ASSERT_TRUE(run(Cmd::UpperCase));
  EXPECT_NE(text().find("One two THREE four"), std::string::npos) << text();
  // The letters were replaced by others, yet the selection covers the new ones, and they keep the
  // size of 11.
  EXPECT_EQ(copied(), "THREE");
  EXPECT_NEAR(formatOf(u"THREE").size.value_or(0), 11, 1e-6);
  ASSERT_TRUE(run(Cmd::SelectAll));
  ASSERT_TRUE(run(Cmd::TitleCase));
  EXPECT_NE(text().find("One Two Three Four"), std::string::npos) << text();
  EXPECT_NE(text().find("Eight Nine"), std::string::npos) << text();
}

TEST_F(Formatting, LinesUnderLettersHaveTheirOptions) {
  open(kText);
  select("three");
  EXPECT_FALSE(run(Cmd::UnderlineOptions)) << "there is no line yet";
  key(Qt::Key_U, Qt::ControlModifier);
  EXPECT_TRUE(isLit(Cmd::Underline));
  EXPECT_FALSE(isLit(Cmd::Strikethrough));
  answering({[](QDialog& dialog) {
              // The click takes the weight out of automatic, so that the number entered next
              // counts. At a size of 10 an entered 1 comes back as 0.1, a share of the size.
              dialog.findChild<QAbstractButton*>("autoWeight")->click();
              dialog.findChild<QLineEdit*>("weight")->setText("1");
              dialog.accept();
            }},
            [&] { run(Cmd::UnderlineOptions); });
  const DKTLFormat format = formatOf(u"three");
  ASSERT_TRUE(format.underline && format.underline->weight);
  EXPECT_NEAR(*format.underline->weight, 0.1, 1e-6);
  // The offset was left on automatic, which is kept as no value.
  EXPECT_FALSE(format.underline->offset);
  ASSERT_TRUE(run(Cmd::Underline));
  EXPECT_FALSE(isLit(Cmd::Underline));
}

TEST_F(Formatting, LinesThatDifferKeepWhatTheirOptionsLeaveOpen) {
  open("BT /F 10 Tf 10 80 Td (One two) Tj ET");
  // Checks how the dialog opens and then changes one option. When the selected lines differ in
  // weight, the field is empty and its box is half checked; otherwise it shows a clear state.
  const auto choose = [this](const char* box, const char* field, const char* value, bool mixed) {
    EXPECT_TRUE(isLit(Cmd::Underline));
    answering({[=](QDialog& dialog) {
                EXPECT_EQ(dialog.findChild<QLineEdit*>("weight")->text().isEmpty(), mixed);
                EXPECT_EQ(dialog.findChild<QCheckBox*>("autoWeight")->checkState() == Qt::PartiallyChecked, mixed);
                dialog.findChild<QAbstractButton*>(box)->click();
                dialog.findChild<QLineEdit*>(field)->setText(value);
                dialog.accept();
              }},
              [] { CommandRouter::get().Run(Cmd::UnderlineOptions); });
  };
  click("One");
  ASSERT_TRUE(run(Cmd::SelectAll));
  key(Qt::Key_U, Qt::ControlModifier);
  select("two");
  choose("autoWeight", "weight", "1", false);
  ASSERT_TRUE(run(Cmd::SelectAll));
  // "two" has a weight of 0.1 and "One" has none, so the weight is mixed. Setting just the offset
  // must give both -0.2 and leave each weight as it was.
  choose("autoOffset", "offset", "-2", true);
  const DKTLFormat one = formatOf(u"One"), two = formatOf(u"two");
  ASSERT_TRUE(one.underline && two.underline);
  EXPECT_FALSE(one.underline->weight);
  EXPECT_NEAR(two.underline->weight.value_or(0), 0.1, 1e-6);
  for (const DKTLFormat& each : {one, two}) EXPECT_NEAR(each.underline->offset.value_or(0), -0.2, 1e-6);
}

TEST_F(Formatting, TheBrowserFindsFontsAndTellsWhatTheyLack) {
  open("BT /F 10 Tf 10 80 Td (One two) Tj ET");
  select("two");
  const auto chooseBold = [](QDialog& dialog) {
    auto* filter = dialog.findChild<QLineEdit*>("filter");
    QTest::keyClicks(filter, "dejavu sans mono");
    auto* families = dialog.findChild<QListWidget*>("families");
    EXPECT_EQ(families->count(), 1);
    auto* variations = dialog.findChild<QListWidget*>("variations");
    // An exact match, so that names which merely contain the word, such as an oblique bold, are
    // not counted.
    const auto bold = variations->findItems("Bold", Qt::MatchExactly);
    ASSERT_EQ(bold.size(), 1);
    variations->setCurrentItem(bold[0]);
    dialog.accept();
  };
  answering({chooseBold}, [&] { run(Cmd::Fonts); });
  EXPECT_TRUE(isBold(u"two"));
  EXPECT_FALSE(isBold(u"One"));

  // A font of symbols shows some of those that it has.
  const auto look = [](QDialog& dialog) {
    QTest::keyClicks(dialog.findChild<QLineEdit*>("filter"), "standard symbols");
    const QImage shown = dialog.findChild<QLabel*>("preview")->pixmap().toImage();
    int inked = 0;
    // Counts the pixels along the middle row that differ from the corner, which stands for the
    // background. More than 10 of them mean that signs were drawn.
    for (int x = 0; x < shown.width(); ++x) inked += shown.pixelColor(x, shown.height() / 2) != shown.pixelColor(0, 0);
    EXPECT_GT(inked, 10);
    dialog.reject();
  };
  answering({look}, [&] { run(Cmd::Fonts); });

  // This font has no Latin letters: people are asked before anything changes.
  const auto refuse = [](QDialog& dialog) {
    EXPECT_FALSE(dialog.findChild<QAbstractButton*>("ok")->isEnabled());
    dialog.reject();
  };
  answering({refuse}, [&] { enter("fontName", "Droid Sans Fallback"); });
  // The refusal leaves "two" in the bold face that was chosen above.
  EXPECT_TRUE(isBold(u"two"));
}
