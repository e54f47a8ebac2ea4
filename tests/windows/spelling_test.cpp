// The check of spelling, from the key to the text.
#include <QLabel>
#include <QLineEdit>
#include <QMessageBox>
#include <QPushButton>

#include "commandnames.h"
#include "global/vnkspell.h"
#include "tests/windows/typingwindow.h"
#include "utils/prefs.h"

namespace {

// Runs the spelling command in the editor window with scripted dialogs and compares the page's
// text afterwards. A test opens a short content stream, hands answering its handlers in the order
// in which the dialogs come, and starts the command in the last argument. The handlers find
// widgets by object name and use them as a user would. SetUp fixes the language first, so the
// expected words do not hang on earlier preferences.
constexpr char kWrong[] =
    "BT /F 10 Tf 12 TL 10 80 Td (Some wrods are wrong, and XYZZY is a name) Tj T* (but the others are right. See "
    "a@b.zzz) Tj 0 -40 Td (More wrods and one eror.) Tj ET";

class Spelling : public TypingWindow {
 protected:
  void SetUp() override {
    TypingWindow::SetUp();
    qputenv("ENCHANT_CONFIG_DIR", QByteArray::fromStdString(folder().path()));  // the user's own words stay out
    GetTalvekPreferences().language = "en_GB";
  }
  static std::string wordIn(QDialog& dialog) { return dialog.findChild<QLabel*>("suspect")->text().toStdString(); }
  static std::function<void(QDialog&)> answer(QMessageBox::StandardButton button) {
    return [button](QDialog& dialog) { dynamic_cast<QMessageBox&>(dialog).button(button)->click(); };
  }
  static void press(QDialog& dialog, const char* button) { dialog.findChild<QPushButton*>(button)->click(); }
};

}  // namespace

TEST_F(Spelling, WordsAreChangedOneByOneAndEverywhere) {
  open(kWrong);
  click("others", 1);
  // From the caret on there is none; then comes the beginning of its text, and the rest of the document.
  answering({[&](QDialog& dialog) {
               EXPECT_EQ(wordIn(dialog), "wrods");
               EXPECT_TRUE(dialog.findChild<QPushButton*>("changeAll")->isEnabled());
               dialog.findChild<QLineEdit*>("replacement")->setText("words");
               press(dialog, "changeAll");
               EXPECT_EQ(wordIn(dialog), "eror");
               dialog.findChild<QLineEdit*>("replacement")->setText("error");
               press(dialog, "change");
             },
             answer(QMessageBox::Yes), answer(QMessageBox::Ok)},
            [&] { run(Cmd::CheckSpelling); });
  EXPECT_EQ(
      text(),
      "Some words are wrong, and XYZZY is a name but the others are right. See a@b.zzz\nMore words and one error.");
  // Steps come back in reverse: first the single change of eror, then changeAll.
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_NE(text().find("eror"), std::string::npos);
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_NE(text().find("More wrods"), std::string::npos) << "one step: " << text();
}

TEST_F(Spelling, AWordUnderAnotherTextIsChangedItself) {
  // Twelve small lines, 6 points apart from y 90 down to 24, lie over the 50-point word on
  // baseline 30. Looking the word up by its place alone could hit the text on top.
  std::string content = "BT /F 50 Tf 10 30 Td (wrods) Tj ET BT /F 5 Tf 6 TL 8 90 Td ";
  for (int i = 0; i < 12; ++i) content += "(Small letters lie on large ones) Tj T* ";
  open((content + "ET").c_str());
  answering({[&](QDialog& dialog) {
               EXPECT_EQ(wordIn(dialog), "wrods");
               dialog.findChild<QLineEdit*>("replacement")->setText("words");
               press(dialog, "change");
             },
             answer(QMessageBox::Ok)},
            [&] { run(Cmd::CheckSpelling); });
  EXPECT_NE(text().find("words"), std::string::npos) << text();
  EXPECT_EQ(text().find("wrods"), std::string::npos) << text();
}

TEST_F(Spelling, ATextInAnotherLanguageIsCheckedInThatOne) {
  if (!vnkSpellGet("de_DE")) GTEST_SKIP() << "hunspell-de-de is not installed";
  open(
      "BT /F 6 Tf 8 TL 10 80 Td (Dieser Text ist auf Deutsch geschrieben, und niemand hat das dem) Tj T* "
      "(Programm gesagt, das sonst nur englische W\\366rter kennt und alle anderen f\\374r) Tj T* "
      "(Feler h\\344lt, auch wenn sie keine sind.) Tj ET",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>>>");
  // The last handler is put behind the caller's. So the first run expects a question and then the
  // spelling dialog, the second the spelling dialog at once.
  const auto check = [&](std::vector<std::function<void(QDialog&)>> answers) {
    answers.emplace_back([](QDialog& dialog) {
      EXPECT_EQ(wordIn(dialog), "Feler");
      dialog.reject();
    });
    answering(std::move(answers), [&] { run(Cmd::CheckSpelling); });
  };
  check({choose(1)});
  check({});  // the answer holds for the document
  // Once the preference is set anew, the dialog names that language: after the return to en_GB it
  // is English (UK), although the document was answered otherwise before.
  for (const auto& [code, name] : {std::pair("de_DE", "German"), std::pair("en_GB", "English (UK)")}) {
    GetTalvekPreferences().language = code;
    answering({[name = name](QDialog& dialog) {
                EXPECT_TRUE(dialog.findChild<QLabel*>("language")->text().contains(name)) << "until another is chosen";
                dialog.reject();
              }},
              [&] { run(Cmd::CheckSpelling); });
  }
}
