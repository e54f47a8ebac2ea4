// A font or a size is exchanged in the whole document.
#include <QComboBox>
#include <QLabel>
#include <QPushButton>
#include <QTreeWidget>

#include "commandnames.h"
#include "dkd/document/dkportfolio.h"
#include "dkd/edit/dkselformat.h"
#include "dkd/font/dkfont.h"
#include "tests/windows/typingwindow.h"
#include "utils/fontlist.h"
#include "utils/fontsample.h"

namespace {

// Exchanges a font family or a font size in a whole document through the replacement dialogs and
// reads the result back from the text. A test opens a small page, runs a command, fetches the
// dialog among the top-level windows by its object name, fills in its fields and presses its
// button. looksOf then clicks a word and reads the format of its first letter. The dialogs stay
// reachable after their command has returned, so the page can be clicked and a second command run
// while one is open.
constexpr char kTwoFonts[] =
    "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/B<</Type/Font/Subtype/Type1/BaseFont/Helvetica-Bold>>"
    "/T<</Type/Font/Subtype/Type1/BaseFont/Times-Roman>>>>";
// The size 11.955 is deliberately uneven: looksOf prints it as 12.0 and the size dialog offers it
// as 12. The Times word at 8 is the control that neither replacement may touch.
constexpr char kTwoFontText[] = "BT /F 11.955 Tf 10 80 Td (Plain ) Tj /B 11.955 Tf (strong ) Tj /T 8 Tf (other) Tj ET";

class ReplaceFonts : public TypingWindow {
 protected:
  // The name must belong to a top-level CDialog; a window of another type makes the reference cast
  // throw.
  CDialog& dialog(const char* name) {
    for (QWidget* window : QApplication::topLevelWidgets()) {
      if (window->objectName() == QLatin1String(name)) return dynamic_cast<CDialog&>(*window);
    }
    // ADD_FAILURE only records the name and goes on, and there is no object to return a reference
    // to, so the program has to end here.
    ADD_FAILURE() << name;
    std::abort();
  }
  // Gives font name and size with one decimal, such as "Times-Roman 8.0". The word has to stand in
  // the first story of the page, since no other is searched, and the click moves the caret as a
  // side effect.
  std::string looksOf(const char* word) {
    click(word, 1);
    std::vector<DKTLStory*> stories;
    EXPECT_EQ(vnkPageBeginEdit(view().GetCurrentDKPage(), stories), 0);
    const istr read = dkTLGetStr(*stories[0], 0, dkTLStoryEnd(*stories[0]));
    const auto at = static_cast<std::uint32_t>(read.find(utf8toistr(word)));
    // One letter has one font and one size, so the answer does not depend on how a mixed selection
    // would be reported.
    const DKTLFormat format = dkTLSelectGetFormat({stories[0], at, at + 1});
    return (*format.font)->wish().name + " " + QString::number(*format.size, 'f', 1).toStdString();
  }
};

}  // namespace

TEST_F(ReplaceFonts, AFamilyKeepsItsStylesAndSizesAreThoseThatPeopleRead) {
  open(kTwoFontText, kTwoFonts);
  // The second argument is the number of letters before the caret, here after "st".
  click("strong", 2);
  ASSERT_TRUE(run(Cmd::ReplaceFonts));
  CDialog& fonts = dialog("ReplaceFont");
  // The dialog deals in families: the caret stands in Helvetica-Bold, yet plain Helvetica is
  // offered, and the replacement maps bold to bold.
  EXPECT_EQ(fonts.Item<QComboBox>("old")->currentText(), "Helvetica");
  fonts.Item<QComboBox>("new")->setEditText("DejaVu Sans");
  fonts.Item<QPushButton>("replaceAll")->click();
  EXPECT_EQ(looksOf("Plain"), "DejaVuSans 12.0");
  EXPECT_EQ(looksOf("strong"), "DejaVuSans-Bold 12.0");
  EXPECT_EQ(looksOf("other"), "Times-Roman 8.0");
  if (const char* pictures = std::getenv("DOVRA_PICTURES")) fonts.grab().save(QString(pictures) + "/replacefont.png");

  // The last looksOf left the caret in the Times word of size 8, so it must return to a word of
  // size 12 before the next dialog takes its size from there.
  click("strong", 2);
  ASSERT_TRUE(run(Cmd::ReplaceFontSize));
  CDialog& sizes = dialog("ReplaceFontSize");
  EXPECT_EQ(sizes.Item<QComboBox>("oldSize")->currentText(), "12");
  sizes.Item<QComboBox>("old")->setCurrentIndex(0);
  // A decimal comma is accepted and read as 9.5.
  sizes.Item<QComboBox>("newSize")->setEditText("9,5");
  sizes.Item<QPushButton>("replaceAll")->click();
  EXPECT_EQ(looksOf("Plain"), "DejaVuSans 9.5");
  EXPECT_EQ(looksOf("other"), "Times-Roman 8.0");
  // The first Undo takes back the size and the second the family. A step for each changed word
  // would leave "strong" short of its first look.
  ASSERT_TRUE(run(Cmd::Undo));
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(looksOf("strong"), "Helvetica-Bold 12.0") << "a step for each";
}

TEST_F(ReplaceFonts, BeginsWithTheFontThatPeopleSee) {
  open("BT /F 10 Tf 10 80 Td (One ) Tj /T 10 Tf (and many more words) Tj ET", kTwoFonts);
  ASSERT_TRUE(run(Cmd::ReplaceFonts));
  // The pointer is used again after the second run, so the dialog must be the same object, filled
  // anew.
  const auto* old = dialog("ReplaceFont").Item<QComboBox>("old");
  // Times has 19 characters here and Helvetica 4, so the amount of text decides and not the order
  // on the page.
  EXPECT_EQ(old->currentText(), "Times") << "most of the page";
  click("One", 1);
  key(Qt::Key_A, Qt::ControlModifier);
  ASSERT_TRUE(run(Cmd::ReplaceFonts));
  EXPECT_EQ(old->currentText(), "Helvetica") << "the first one of several";
}

TEST_F(ReplaceFonts, TheListOfFontsLeadsToTheReplacementOfOne) {
  open(kTwoFontText, kTwoFonts);
  // Picks a row in the modal list of fonts and presses its button, which leads on to the
  // replacement dialog.
  const auto choose = [&](int row) {
    answering({[&, row](QDialog& dialog) {
                auto& table = *dialog.findChild<QTreeWidget*>("fonts");
                // Here each font has its own row, so Helvetica and Helvetica-Bold are separate,
                // unlike in the family dialog.
                ASSERT_EQ(table.topLevelItemCount(), 3);
                table.setCurrentItem(table.topLevelItem(row));
                if (const char* pictures = std::getenv("DOVRA_PICTURES"))
                  dialog.grab().save(QString(pictures) + "/documentfonts.png");
                dialog.findChild<QPushButton*>("replace")->click();
              }},
              [&] { ASSERT_TRUE(run(Cmd::RemapDocumentFonts)); });
  };
  choose(2);
  CDialog& fonts = dialog("ReplaceFont");
  EXPECT_TRUE(fonts.isVisible());
  EXPECT_EQ(fonts.Item<QComboBox>("old")->currentText(), "Times");
  // The replacement dialog is still open from the first choice and has to take over the new one.
  choose(1);
  fonts.Item<CCustFontComboBox>("new")->SelectFont("DejaVuSans");
  fonts.Item<QPushButton>("replaceAll")->click();
  // Six letters are compared, so it does not matter which DejaVu style is taken.
  EXPECT_EQ(looksOf("strong").substr(0, 6), "DejaVu");
  EXPECT_EQ(looksOf("Plain"), "Helvetica 12.0") << "the bold one was chosen";
}

TEST_F(ReplaceFonts, AllFilesOfAPortfolioAreChanged) {
  std::vector<std::string> files;
  for (const char* name : {"one", "two", "three"}) {  // the second has nothing to be changed
    // The name is wrapped in a string because two character pointers would be compared by address.
    const std::string words =
        std::string(name == std::string("two") ? "BT /T" : "BT /B") + " 12 Tf 10 70 Td (Text) Tj ET";
    files.push_back(folder().write((std::string(name) + ".pdf").c_str(), PdfBuilder::Page(words, kTwoFonts).File()));
  }
  std::unique_ptr<DKDoc> portfolio;
  ASSERT_EQ(dkDocCreatePortfolio(files, nullptr, portfolio), 0);
  ASSERT_EQ(dkDocSave(portfolio.get(), folder().file("case.pdf")), 0);
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().file("case.pdf"))));
  ASSERT_TRUE(document().OpenPortfolioItem(2));
  ASSERT_TRUE(run(Cmd::ReplaceFonts));
  CDialog& fonts = dialog("ReplaceFont");
  fonts.Item<QComboBox>("new")->setEditText("DejaVu Sans");
  fonts.Item<QPushButton>("replaceAll")->click();
  // "Text" has four letters and is changed in the first and third file: 4 + 0 + 4 = 8.
  EXPECT_EQ(fonts.Item<QLabel>("status")->text(), "8 letters have been changed.");
  EXPECT_EQ(document().GetPortfolioItem(), 2);
  // Reads whichever item is open at the time, so it must be called after OpenPortfolioItem.
  const auto usedFonts = [&] {
    std::string names;
    for (const FontFamily& each : GetDocumentFamilies(document().GetDKDoc())) names += each.name.toStdString() + ",";
    return names;
  };
  // The first pair is spelled out because the type of the list is deduced from it. Items count
  // from 0, so 1 is the file that has only Times.
  for (const auto& [member, changed] : {std::pair(2, true), {0, true}, {1, false}}) {
    ASSERT_TRUE(document().OpenPortfolioItem(member));
    EXPECT_EQ(document().CanUndo(), changed) << member;
    EXPECT_EQ(usedFonts().find("DejaVu") != std::string::npos, changed) << usedFonts();
    // Undo comes last in each turn, since the two checks before it need the changed state.
    EXPECT_EQ(run(Cmd::Undo), changed) << "each has its own step";
  }
}
