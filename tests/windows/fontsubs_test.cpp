// Substitutes for fonts: the table, and the questions before a text comes that needs them.
#include <QComboBox>
#include <QLabel>
#include <QPushButton>
#include <QTreeWidget>

#include "commandnames.h"
#include "dkd/document/dkdoc.h"
#include "dkd/edit/dkselformat.h"
#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontaudit.h"
#include "dkd/font/dkreplacedict.h"
#include "global/vnkfile.h"
#include "sevo/shell/wishes.h"
#include "tests/windows/typingwindow.h"

namespace {
class FontSubstitutions : public TypingWindow {
 protected:
  static void press(QDialog& dialog, const char* button) { dialog.findChild<QPushButton*>(button)->click(); }
  // Fills both boxes as typed text, so a name need not be in their lists, then presses the button
  // that also serves as Change.
  static void add(QDialog& dialog, const char* old, const char* by) {
    dialog.findChild<QComboBox*>("old")->setEditText(old);
    dialog.findChild<QComboBox*>("new")->setEditText(by);
    press(dialog, "add");
  }
  // Reads the active document rather than the dialog, so it shows what was really stored.
  std::vector<DKFontReplacement> table() { return dkReplaceDictGet(GetActiveDKDoc()); }
};
}  // namespace

TEST_F(FontSubstitutions, AreKeptByOKAndNotByCancel) {
  open(kText);
  // Three entries leave two pairs: the second one for Helvetica replaces Carlito with Caladea.
  const auto change = [](QDialog& dialog) {
    add(dialog, "Helvetica", "Carlito");
    add(dialog, "Arial", "DejaVuSans");
    dialog.findChild<QTreeWidget*>("pairs")->topLevelItem(1)->setSelected(true);
    // Qt marks a shortcut letter in the button's text with '&', so it is taken out before
    // comparing.
    EXPECT_EQ(dialog.findChild<QPushButton*>("add")->text().remove('&'), "Change");
    add(dialog, "Helvetica", "Caladea");
    if (const char* pictures = std::getenv("DOVRA_PICTURES")) dialog.grab().save(QString(pictures) + "/fontsubs.png");
  };
  answering({[&](QDialog& dialog) {
              change(dialog);
              dialog.reject();
            }},
            [&] { ASSERT_TRUE(run(Cmd::FontSubstitutions)); });
  EXPECT_TRUE(table().empty());
  // Cancel must not even count as a change to the document.
  EXPECT_EQ(GetActiveDKDoc()->changes, 0U);
  answering({[&](QDialog& dialog) {
              change(dialog);
              dialog.accept();
            }},
            [&] { ASSERT_TRUE(run(Cmd::FontSubstitutions)); });
  // Helvetica was entered first but comes second here: the order is not that of entry.
  const std::vector<DKFontReplacement> expected{{"Arial", "DejaVuSans"}, {"Helvetica", "Caladea"}};
  EXPECT_EQ(table(), expected);
  // OK stores both pairs as one step, so a single Undo empties the table.
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_TRUE(table().empty());
}

TEST_F(FontSubstitutions, GoFromDocumentToDocumentInAFileThatPeopleEdit) {
  const std::string path = folder().file("list.txt");
  open(kText);
  // Save brings up a file dialog while this handler is still running; the next answer in the list
  // is for that one. The file stays although the substitutions are then cancelled.
  answering({[&](QDialog& dialog) {
               add(dialog, "Helvetica", "DejaVuSansMono");
               press(dialog, "save");
               dialog.reject();
             },
             chooseFile(QString::fromStdString(path))},
            [&] { ASSERT_TRUE(run(Cmd::FontSubstitutions)); });
  std::string list;
  ASSERT_EQ(vnkReadFile(path, list), 0);
  ASSERT_TRUE(list.ends_with("Helvetica -> DejaVuSansMono\n")) << list;
  // A second line for Helvetica, with the loose spaces of a hand edit. It must be read despite
  // them and win over the line before it.
  ASSERT_EQ(vnkWriteFile(path, list + "Helvetica  ->  DejaVuSerif-Bold \n"), 0);

  open(kText);
  // Cancel goes first, while the document has no changes; after the OK round its count could no
  // longer show that a cancelled load leaves it alone.
  for (const bool takes : {false, true}) {
    answering({[&](QDialog& dialog) {
                 press(dialog, "load");
                 takes ? dialog.accept() : dialog.reject();
               },
               chooseFile(QString::fromStdString(path))},
              [&] { ASSERT_TRUE(run(Cmd::FontSubstitutions)); });
    EXPECT_EQ(GetActiveDKDoc()->changes != 0, takes);
  }
  click("two", 3);
  // The letter travels as the event's text, with no key code of its own.
  QTest::sendKeyEvent(QTest::Click, &view(), Qt::Key_unknown, QStringLiteral("\u0416"), Qt::NoModifier);
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(view().GetCurrentDKPage(), stories), 0);
  // The range from at to at + 1 covers just the typed letter, so the format is not mixed with that
  // of its neighbours.
  const auto at = static_cast<std::uint32_t>(dkTLGetStr(*stories[0], 0, dkTLStoryEnd(*stories[0])).find(u'\u0416'));
  const DKTLFormat format = dkTLSelectGetFormat({stories[0], at, at + 1});
  ASSERT_TRUE(format.font);
  // The name from the line added by hand, not DejaVuSansMono, shows which pair was used.
  EXPECT_EQ((*format.font)->wish().name, "DejaVuSerif-Bold") << text();
}

TEST_F(FontSubstitutions, AreAskedForWhenATextNeedsThem) {
  open(kText);
  std::vector<DKFontNeed> needs{{.font = "Helvetica", .letters = u"aЖ"}};
  // The questions below are asked with the needs that this call leaves in the list.
  ASSERT_TRUE(dkFontAuditNeeds(GetActiveDKDoc(), needs));
  std::vector<DKFontReplacement> chosen;
  bool goOn = false;
  answering({[&](QDialog& dialog) {
              auto& substitute = *dialog.findChild<QComboBox*>("substitute");
              EXPECT_FALSE(substitute.currentText().isEmpty()) << "a font that has the letters";
              substitute.setEditText("D050000L");
              // The first choice is turned down: the status names a letter by its code and the
              // dialog stays open for another try.
              press(dialog, "change");
              EXPECT_TRUE(dialog.findChild<QLabel*>("status")->text().contains("U+"));
              // Typed with a space, but the pair handed back holds the name DejaVuSans.
              substitute.setEditText("DejaVu Sans");
              if (const char* pictures = std::getenv("DOVRA_PICTURES"))
                dialog.grab().save(QString(pictures) + "/fontproblems.png");
              press(dialog, "change");
            }},
            [&] { Q_EMIT GetWishes().AskFonts(needs, nullptr, chosen, goOn); });
  EXPECT_TRUE(goOn);
  EXPECT_EQ(chosen, (std::vector<DKFontReplacement>{{"Helvetica", "DejaVuSans"}}));
  EXPECT_FALSE(document().CanUndo()) << "the text that needs them remembers them";
}
