// Text boxes without room for their text: listed, gone to, and asked about before a save.
#include <QCheckBox>
#include <QComboBox>
#include <QCommandLinkButton>
#include <QLabel>
#include <QPushButton>
#include <QScopedValueRollback>
#include <QTreeWidget>

#include "commandnames.h"
#include "dkd/document/dkportfolio.h"
#include "dkd/document/dkrespages.h"
#include "dkd/layout/dkautofit.h"
#include "dkd/save/dksave.h"
#include "editor/text/textfitting.h"
#include "editor/text/texttool.h"
#include "platform/dialog.h"
#include "platform/profile.h"
#include "tests/windows/typingwindow.h"
#include "utils/prefs.h"

namespace {

// Others leave the first text no room to grow.
constexpr char kNarrow[] =
    "BT /F 10 Tf 12 TL 10 80 Td (One two three four) Tj T* (five six seven eight) Tj T* (nine ten eleven.) Tj ET "
    "BT /F 10 Tf 12 TL 115 80 Td (Beside it stands) Tj T* (another text of) Tj T* (as many lines.) Tj ET "
    "BT /F 10 Tf 10 42 Td (Below them stands one from edge to edge.) Tj ET";

// The word "eleven" is in this text as well as in kNarrow, so tests that look for it can meet
// either. "xyz" and "even more" are in neither, which lets tests tell later typing apart.
constexpr char
    kTooMuch[] =  // for typing, which makes letters as small as can be read, and little enough for Text Fitting
    "and some more words that have no room here, however small their letters get and however close they come to each "
    "other, for somebody wants to say everything in a box that was made for eleven words, and goes on and on until "
    "the letters would be so small that nobody could read them without a glass, which is when the rest is hidden, "
    "and told with a red square, as people know it from other programs that set text in boxes with edges of their own ";

// Gives the tests a page whose first text has more words than room, and short ways to the report
// and to the answers in a question.
class ProblemsTest : public TypingWindow {
 protected:
  // The note about hidden text is switched off before typing, so that it doesn't come up in tests
  // about other things. The words go in at "seven", in the middle of the text, and push its end
  // out of the box.
  void overfill() {
    profile().setValue("OversetWarning/DontAskAgain", 1);
    open(kNarrow);
    click("seven");
    type(kTooMuch);
  }
  // The report has to exist already, opened by its command or by an answer before a save;
  // findChild() gives null otherwise, and this follows the pointer.
  CDialog& report() { return *frame().findChild<CDialog*>("ProblemReport"); }
  QTreeWidget& results() { return *report().Item<QTreeWidget>("results"); }
  // Makes a handler that presses the button named after the id: 6 presses "choice6". The id is
  // captured by value, because the handler runs after this method has returned.
  std::function<void(QDialog&)> choose(int id) {
    return
        [id](QDialog& dialog) { dialog.findChild<QCommandLinkButton*>(QStringLiteral("choice%1").arg(id))->click(); };
  }
};

}  // namespace

TEST_F(ProblemsTest, AreListedAndGoneTo) {
  overfill();
  ASSERT_TRUE(run(Cmd::HandTool));  // the hand
  ASSERT_TRUE(run(Cmd::ProblemReport));
  ASSERT_TRUE(report().isVisible());
  ASSERT_EQ(results().topLevelItemCount(), 1);
  // These are the six words in front of the one where typing went in.
  EXPECT_EQ(results().topLevelItem(0)->text(1), "One two three four five six");
  EXPECT_TRUE(copied().starts_with("One two three")) << "what is seen of the text is selected";
  // "eleven" ends the original text and is also among the typed words, so its absence shows that
  // hidden text isn't taken along with what is seen.
  EXPECT_FALSE(QApplication::clipboard()->text().contains("eleven"));

  // One undo takes all the typed words away, and the list is then filled anew with its button
  // before it is counted.
  ASSERT_TRUE(run(Cmd::Undo));
  report().Item<QPushButton>("refresh")->click();
  EXPECT_EQ(results().topLevelItemCount(), 0);
  EXPECT_FALSE(report().Item<QLabel>("count")->text().isEmpty());
}

// A word that is hidden has no place on the page to go to, so the search tells where it went and
// selects the visible part of its text instead.
TEST_F(ProblemsTest, AreFoundByTheirBox) {
  overfill();
  ASSERT_TRUE(run(Cmd::FindText));
  auto& find = *frame().findChild<CDialog*>("Find");
  find.Item<QComboBox>("text")->setEditText("eleven");
  find.Item<QPushButton>("next")->click();
  const QString said = find.Item<QLabel>("status")->text();
  EXPECT_TRUE(said.contains("flows off the bottom of a text box")) << said.toStdString();
  find.reject();
  EXPECT_TRUE(copied().starts_with("One two three")) << "what is seen of the text is marked in its place";
}

TEST_F(ProblemsTest, WithoutAnyNothingIsOffered) {
  open("BT /F 10 Tf 20 80 Td (Enough room) Tj ET");
  ASSERT_TRUE(run(Cmd::ProblemReport));
  for (const char* button : {"autoFix", "fitting"}) EXPECT_FALSE(report().Item<QPushButton>(button)->isEnabled());
}

TEST_F(ProblemsTest, AreMendedByMakingTheTextSmaller) {
  overfill();
  ASSERT_TRUE(run(Cmd::ProblemReport));
  auto& autoFix = *report().Item<QPushButton>("autoFix");
  autoFix.click();
  EXPECT_FALSE(autoFix.isEnabled()) << "it is only told that the text is much smaller now";
  // Reads the page anew at each call, so it tells the state of that moment, for the first box of
  // the first text. The check inside is an EXPECT because an ASSERT can't be used in a function
  // that returns a value.
  const auto isOverset = [this] {
    std::vector<DKTLStory*> stories;
    EXPECT_EQ(vnkPageBeginEdit(view().GetCurrentDKPage(), stories), 0);
    return stories[0]->galleys[0].overset;
  };
  EXPECT_FALSE(isOverset());
  // This word can be clicked only now that the smaller letters have brought it back into the box.
  click("eleven");
  type("and now there are even more of them, which have no room in letters of this size ");
  // Straight after typing the text must still be too long; only the wait below lets events run
  // until the fitting has come. Swapping the two checks would lose the first state.
  EXPECT_TRUE(isOverset());
  EXPECT_TRUE(QTest::qWaitFor([&] { return !isOverset(); })) << "it is fitted again when typing rests";
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(text().find("even more"), std::string::npos) << "in one step with what was typed";
}

// Who has switched the question off gets what Text Fitting would do.
TEST_F(ProblemsTest, AreMendedUnaskedWhereNobodyIsToBeAsked) {
  // Puts the preference back when the test ends, also when an ASSERT leaves it early.
  const QScopedValueRollback<bool> unasked(GetTalvekPreferences().oversetAsk, false);
  // The whole group is removed before the one value is set, as the other order would delete that
  // value too. Both come before overfill(), since the typing there is what leads to the fitting.
  profile().remove("CGalleyFittingSimple");
  profile().setValue("CGalleyFittingSimple/minFontSize", 300);  // thousandths
  overfill();
  const auto isOverset = [this] {
    std::vector<DKTLStory*> stories;
    EXPECT_EQ(vnkPageBeginEdit(view().GetCurrentDKPage(), stories), 0);
    return stories[0]->galleys[0].overset;
  };
  EXPECT_TRUE(QTest::qWaitFor([&] { return !isOverset(); }));
  ASSERT_TRUE(run(Cmd::Undo));
  // If the fitting were a step of its own, one undo would leave the typing to be undone.
  EXPECT_FALSE(document().CanUndo()) << "it is one step with what was typed";
}

TEST_F(ProblemsTest, SpacingIsAdjustedInPlaceOfSizes) {
  profile().remove("CGalleyFittingSimple");
  EXPECT_TRUE(LoadGalleyFittingSettings().shrinkFonts);
  overfill();
  // What is stored with the text in the document; LoadGalleyFittingSettings() gives what is
  // proposed for the next one. Both have to agree after the dialog.
  const auto settings = [this] {
    std::vector<DKTLStory*> stories;
    EXPECT_EQ(vnkPageBeginEdit(view().GetCurrentDKPage(), stories), 0);
    return dkTLStoryGetAutofitSettings(*stories[0]);
  };
  const auto tick = [](const char* option) {
    return [option](QDialog& dialog) {
      auto& fitting = dynamic_cast<CDialog&>(dialog);
      // Clicks near the top left corner, where the box and its caption begin, since the middle of
      // a wide widget may be empty. "adjust" and "shrink" exclude each other, so tick("shrink")
      // first chooses "adjust" and then leaves it again.
      for (const char* each : {"adjust", option}) QTest::mouseClick(fitting.item(each), Qt::LeftButton, {}, {12, 8});
      dialog.accept();
    };
  };
  answering({tick("fontSize")}, [this] { run(Cmd::TextFitting); });
  EXPECT_TRUE(settings().adjust && settings().fontSize && !settings().shrink);
  EXPECT_EQ(settings().limits, kDKTLAdjustLimits);
  EXPECT_EQ(LoadGalleyFittingSettings(), settings()) << "it is proposed for other texts";
  answering({tick("shrink")}, [this] { run(Cmd::TextFitting); });
  EXPECT_TRUE(settings().shrink && settings().shrinkFonts && !settings().adjust);
  // The limits go with the choice: leaving "adjust" also brings the default ones back.
  EXPECT_EQ(settings().limits, DKTLAutofitLimits());
  EXPECT_EQ(LoadGalleyFittingSettings(), settings());
}

// Both squares have the same red, and the list has a row for each colour and not for each object.
// So there is one row, and viewing it selects two places.
TEST_F(ProblemsTest, ColoursAndPicturesAreListedOnDemand) {
  open("1 0 0 rg 10 10 5 5 re f 30 10 5 5 re f");
  ASSERT_TRUE(run(Cmd::ProblemReport));
  EXPECT_EQ(results().topLevelItemCount(), 0);
  report().Item<QCheckBox>("colourSpace")->click();
  ASSERT_EQ(results().topLevelItemCount(), 1);
  report().Item<QPushButton>("view")->click();
  EXPECT_EQ(document().getSelection().places.size(), 2) << "all that have the colour are selected";
  EXPECT_FALSE(report().Item<QPushButton>("fitting")->isEnabled());
}

TEST_F(ProblemsTest, OfOtherFilesOfAPortfolioAreGoneToAsWell) {
  std::vector<std::string> files;
  for (const char* name : {"one.pdf", "two.pdf"})
    files.push_back(folder().write(name, PdfBuilder::Page("1 0 0 rg 10 10 5 5 re f").File()));
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocCreatePortfolio(files, nullptr, doc), 0);
  ASSERT_EQ(dkDocSave(doc.get(), folder().file("case.pdf")), 0);
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().file("case.pdf"))));
  ASSERT_EQ(document().GetPortfolioItem(), 0);
  ASSERT_TRUE(run(Cmd::ProblemReport));
  // Unticked first, so that the click ends with a tick whatever the box showed before. The click
  // is needed because setChecked() doesn't emit clicked().
  report().Item<QCheckBox>("colourSpace")->setChecked(false);
  report().Item<QCheckBox>("colourSpace")->click();
  ASSERT_EQ(results().topLevelItemCount(), 2);
  EXPECT_EQ(results().topLevelItem(1)->text(3), "two.pdf");
  // The second row belongs to the second file while the first is open, so viewing it has to switch
  // files and leave the report open.
  results().setCurrentItem(results().topLevelItem(1));
  report().Item<QPushButton>("view")->click();
  EXPECT_EQ(document().GetPortfolioItem(), 1);
  EXPECT_TRUE(report().isVisible());
  // Pictures are saved only when the environment asks for them. Within this line, folder is the
  // path and hides the method of the same name.
  if (const char* folder = std::getenv("DOVRA_PICTURES")) report().grab().save(QString(folder) + "/report.png");
}

TEST_F(ProblemsTest, AreAskedAboutBeforeASave) {
  // Ids of the answers, which choose() turns into "choice6" and "choice7".
  constexpr int kSave = 6, kView = 7;
  overfill();
  // Going to look at the problem gives up the save: DoSave() returns false, the document stays
  // modified and the report is open.
  answering({choose(kView)}, [this] { EXPECT_FALSE(document().DoSave()); });
  EXPECT_TRUE(report().isVisible());
  EXPECT_TRUE(document().IsModified());
  // With the preference off, the restriction in the document itself is set, and an answer stands
  // ready for the question. It is switched on again by hand below, for other tests share the
  // preferences.
  GetTalvekPreferences().checkForOverset = false;
  dkDocSetUserRestriction(document().GetDKDoc(), "FlightCheckDocs", true);
  answering({choose(kSave)}, [this] { EXPECT_TRUE(document().DoSave()); });
  GetTalvekPreferences().checkForOverset = true;
  EXPECT_FALSE(document().IsModified());
}

TEST_F(ProblemsTest, TheRedSquareIsExplainedOnce) {
  overfill();
  // overfill() has switched the note off, so the setting is removed, and the same words are undone
  // and typed again to make it appear.
  profile().remove("OversetWarning/DontAskAgain");
  ASSERT_TRUE(run(Cmd::Undo));
  type(kTooMuch);
  // Finds the visible note by the link that ends its text, or gives null. It is looked up at each
  // use, as the label may be another one by then.
  const auto links = [this]() -> QLabel* {
    for (QLabel* each : frame().findChildren<QLabel*>())
      if (each->isVisible() && each->text().contains("again</a>")) return each;
    return nullptr;
  };
  EXPECT_TRUE(QTest::qWaitFor([&] { return links(); }));
  EXPECT_FALSE(QApplication::activeModalWidget()) << "letters go on into the text";
  type("xyz");
  EXPECT_NE(text().find("xyz"), std::string::npos);
  if (const char* pictures = std::getenv("DOVRA_PICTURES")) frame().grab().save(QString(pictures) + "/overset.png");
  // One undo is enough, because "xyz" went on with the same typing.
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_FALSE(links()) << "there is room again";
  type(kTooMuch);
  ASSERT_TRUE(QTest::qWaitFor([&] { return links(); }));
  // The signal is sent by hand, which spares finding the place of the link within the label.
  Q_EMIT links()->linkActivated("5");
  EXPECT_TRUE(QTest::qWaitFor([&] { return !links(); }));
  EXPECT_EQ(profile().value("OversetWarning/DontAskAgain").toInt(), 1);
}

// The number of a line in a form has no room for a sentence, and its row can't grow.
TEST_F(ProblemsTest, WhereTextGoesOnIsToldAndShown) {
  // Draws a form of four rows that touch, each 14 high, with cells from 40 to 64, 64 to 300 and
  // 300 to 420. Row 0 has its bottom at 700 and row 3 at 700 - 42 = 658; the numbers run from
  // "21a" to "24a".
  std::string cells = "0.5 w ", texts = "BT /F 8 Tf ";
  for (int row = 0; row < 4; ++row) {
    const std::string bottom = std::to_string(700 - 14 * row), foot = std::to_string(704 - 14 * row);
    cells += "40 " + bottom + " 24 14 re S 64 " + bottom + " 236 14 re S 300 " + bottom + " 120 14 re S ";
    texts += "1 0 0 1 43 " + foot + " Tm (" + std::to_string(21 + row) + "a) Tj 1 0 0 1 67 " + foot +
             " Tm (Credit for boats of kind " + std::to_string(row) + ") Tj ";
  }
  // The sheet ends below the rows: they can't grow.
  PdfBuilder pdf = PdfBuilder::Page(cells + texts + "ET", kFonts);
  // The lower edge at 645 leaves 13 below the last row, less than the height of one more. The box
  // stands in the page tree, and the page inherits it.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 645 595 842]>>");
  // Adds a form field in the last cell of the first row: 302 to 418 lies within 300 to 420, and
  // 702 to 712 within 700 to 714.
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + std::string(kFonts) +
                     ">>/Annots[<</Type/Annot/Subtype/Widget/FT/Tx/T(a)/Rect[302 702 418 712]>>]>>");
  document().OnCloseDocument();
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("form.pdf", pdf.File()))));
  ASSERT_TRUE(run(Cmd::TextEditTool));
  view().SetZoom(2, CTalvekSevoView::Custom);
  QTest::qWait(30);
  const auto button = [this](const char* caption) -> QPushButton* {
    for (QPushButton* each : frame().findChildren<QPushButton*>())
      if (each->isVisible() && each->text() == caption) return each;
    return nullptr;
  };
  const QString sentence = " One more sentence was typed here by hand";
  click("22a", 3);
  type(sentence);
  // Kept in a variable so that the picture is also saved when the button didn't come; the check
  // follows after it.
  const bool told = QTest::qWaitFor([&] { return button("Show the Rest"); });
  if (const char* pictures = std::getenv("DOVRA_PICTURES")) frame().grab().save(QString(pictures) + "/white.png");
  ASSERT_TRUE(told);
  // The caret goes to the start, far from the hidden words, so the selection read below can only
  // come from the button. It has to begin after "22a" and reach the end of the sentence.
  key(Qt::Key_Home, Qt::ControlModifier);
  button("Show the Rest")->click();
  QTest::qWait(1);
  const std::string rest = copied();
  EXPECT_TRUE(rest.size() > 10 && rest.ends_with("typed here by hand")) << rest;
  EXPECT_FALSE(rest.starts_with("22a"));
  // Drops the selection first, or the first Backspace would delete all of it. Then one press for
  // each typed character leaves just "22a".
  key(Qt::Key_End, Qt::ControlModifier);
  for (qsizetype i = 0; i < sentence.size(); ++i) key(Qt::Key_Backspace);
  EXPECT_FALSE(button("Show the Rest")) << "all has room again";

  type(sentence);
  ASSERT_TRUE(QTest::qWaitFor([&] { return button("Don't tell me again"); }));
  button("Don't tell me again")->click();
  EXPECT_TRUE(QTest::qWaitFor([&] { return !button("Show the Rest"); }));
  // Its frame there isn't one that people have made, and commands for these do no harm.
  for (const int command : {Cmd::Disconnect, Cmd::SplitParagraphs, Cmd::MergeVertically}) {
    const std::string before = text();
    run(command);
    EXPECT_EQ(text(), before);
  }
}
