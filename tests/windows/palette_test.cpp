// The Character Palette, from the text to a sign and back.
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>

#include "commandnames.h"
#include "tests/windows/typingwindow.h"
#include "utils/glyphgrid.h"

namespace {

// Drives the Character Palette with keys and checks the page's text after it. A test opens a text,
// sets the caret by a click and runs the command, then searches in the palette and inserts with
// Return. The palette is a window of its own, so the fixture finds it among the top-level widgets
// by its object name.
class CharacterPalette : public TypingWindow {
 protected:
  // Hidden windows are found too, so it can still be asked after Escape closed it. With none there
  // is nothing to refer to, and the run is aborted once the failure is noted.
  CDialog& palette() {
    for (QWidget* window : QApplication::topLevelWidgets()) {
      if (window->objectName() == u"CharacterPalette") return dynamic_cast<CDialog&>(*window);
    }
    ADD_FAILURE() << "no palette";
    std::abort();
  }
  // Saves a picture only if the environment variable names a folder for it; otherwise it just
  // waits a moment.
  void look(const char* name) {
    QTest::qWait(20);
    if (const char* pictures = std::getenv("DOVRA_PICTURES"))
      palette().grab().save(QString(pictures) + "/palette-" + name + ".png");
  }
};

}  // namespace

TEST_F(CharacterPalette, FromTheTextToASignAndBackWithoutTheMouse) {
  open(kText);
  ASSERT_TRUE(run(Cmd::CharacterPalette));
  EXPECT_FALSE(palette().item("insert")->isEnabled());
  EXPECT_EQ(palette().Item<QLabel>("status")->text(), "Click into a text first");
  click("two", 3);
  ASSERT_TRUE(run(Cmd::CharacterPalette));
  look("helvetica");
  auto& search = *palette().Item<QLineEdit>("search");
  QTest::keyClicks(&search, "right arrow");
  look("missing");
  QLabel& status = *palette().Item<QLabel>("status");
  // The font at the caret lacks the arrow, so the palette names one that has it. The first Return
  // goes to that font, and the next two insert a sign each.
  EXPECT_TRUE(status.text().contains("DejaVu")) << status.text().toStdString();
  QTest::keyClick(&search, Qt::Key_Return);  // goes there
  look("found");
  QTest::keyClick(&search, Qt::Key_Return);
  QTest::keyClick(&search, Qt::Key_Return);
  EXPECT_NE(text().find("two\u2192\u2192 three"), std::string::npos) << text();
  QTest::keyClick(&search, Qt::Key_Escape);
  EXPECT_FALSE(palette().isVisible());
  type("!");
  EXPECT_NE(text().find("\u2192\u2192! three"), std::string::npos) << text();
  // One step for the typed mark and one for each arrow.
  for (int i = 0; i < 3; ++i) ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(text().find("\u2192"), std::string::npos) << "a step for each: " << text();
}

TEST_F(CharacterPalette, SignsBeginATextToo) {
  open(kText);
  view().SetScrollPosition({0, 0});
  const QPointF empty = view().column().FromPage(0, {150, 95});
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, view().DocToClient(empty.toPoint()));
  const std::string before = text();
  ASSERT_TRUE(run(Cmd::CharacterPalette));
  auto& search = *palette().Item<QLineEdit>("search");
  search.setText("2192");
  // The first Return goes to the sign, the second inserts it. One Undo must then take the begun
  // text away as well.
  for (int i = 0; i < 2; ++i) QTest::keyClick(&search, Qt::Key_Return);
  EXPECT_NE(text().find("\u2192"), std::string::npos) << text();
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(text(), before);
}

TEST_F(CharacterPalette, LettersThatAreNoNameAreLookedForOneByOne) {
  open(kText);
  click("two", 3);
  ASSERT_TRUE(run(Cmd::CharacterPalette));
  auto& search = *palette().Item<QLineEdit>("search");
  search.setText("qzx");
  const QLabel& character = *palette().Item<QLabel>("character");
  // No character has such a name, so the first letter is shown. The font has it, and a single
  // Return inserts it.
  EXPECT_TRUE(character.text().startsWith("LATIN SMALL LETTER Q (")) << character.text().toStdString();
  QTest::keyClick(&search, Qt::Key_Return);
  EXPECT_NE(text().find("twoq three"), std::string::npos) << text();
  palette().reject();
}

TEST_F(CharacterPalette, TheFontThatItShowsIsRemapped) {
  open("BT /F 10 Tf 10 80 Td (Helvetica) Tj /G 10 Tf 0 -20 Td (Courier) Tj ET",
       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/G<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>");
  click("Helvetica", 3);
  ASSERT_TRUE(run(Cmd::CharacterPalette));
  auto& font = *palette().Item<QComboBox>("font");
  ASSERT_EQ(font.currentText(), "Helvetica");
  // Differs from the font at the caret, so the dialog's choice can only come from the palette.
  font.setCurrentIndex(font.findText("Courier"));
  QString remapped;
  const auto look = [&](QDialog& dialog) {
    remapped = dialog.findChild<QComboBox*>("font")->currentText();
    dialog.reject();
  };
  answering({look}, [&] { palette().Item<QPushButton>("remap")->click(); });
  EXPECT_EQ(remapped, "Courier");
  palette().reject();
}
