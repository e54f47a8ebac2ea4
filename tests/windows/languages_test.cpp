// Languages of the interface: which one is taken, and what their tables must hold.
#include <gtest/gtest.h>

#include <QDir>
#include <QSet>

#include "global/vnkerror.h"
#include "platform/profile.h"
#include "platform/resource.h"
#include "sevo/shell/languages.h"
#include "tests/support/qtapplication.h"
#include "tests/support/tempfolder.h"
#include "utils/msgbox.h"

namespace {

// The language is shared by the whole process, so each test leaves a trace that has to be wiped
// out. A code is stored first, and LoadGUILanguage then loads the tables for it.
class Languages : public testing::Test {
 protected:
  static void SetUpTestSuite() { startApplication(); }
  // Loading again is needed besides the code, because the later tests point the tables at folders
  // of their own.
  void TearDown() override {
    SetLanguageCode("en");
    LoadGUILanguage();
  }
};

}  // namespace

TEST_F(Languages, TheStoredLanguageIsTakenAndAnUnknownOneIsEnglish) {
  // Case does not matter in a stored code. For "xyz" the loading still succeeds and gives English.
  const struct {
    const char *stored, *shortCode, *file;
  } cases[] = {{"deu", "de", "&Datei"}, {"DEU", "de", "&Datei"}, {"FRA", "fr", "&Fichier"}, {"xyz", "en", "&File"}};
  for (const auto& each : cases) {
    SetLanguageCode(each.stored);
    ASSERT_TRUE(LoadGUILanguage());
    EXPECT_STREQ(GetUILanguage().shortCode, each.shortCode);
    EXPECT_EQ(translated("&File"), each.file) << each.stored;
  }
}

TEST_F(Languages, TheEngineSpeaksThemToo) {
  SetLanguageCode("deu");
  ASSERT_TRUE(LoadGUILanguage());
  // The text with its %s is what a table can hold, as file names differ; the name has to go in
  // afterwards.
  vnkErrorSet(VNK_OPEN_FAILED, "'%s' does not exist", "x.pdf");
  EXPECT_TRUE(lastErrorText().contains("'x.pdf' gibt es nicht")) << lastErrorText().toStdString();
  SetLanguageCode("en");
  ASSERT_TRUE(LoadGUILanguage());
  vnkErrorSet(VNK_OPEN_FAILED, "'%s' does not exist", "x.pdf");
  EXPECT_TRUE(lastErrorText().contains("'x.pdf' does not exist"));
  // The error is shared state as well and would otherwise be left for the next test.
  vnkErrorClear();
}

TEST_F(Languages, TheNearestOneServesTheDesktop) {
  // The desktop lists its languages by preference. An exact region wins (en-US gives enu), else
  // the language alone counts (de-AT gives deu). An unknown entry is passed over, so fr-CA is
  // reached before de, and with no match at all the result is null.
  const struct {
    QStringList desktop;
    const char* code;
  } cases[] = {{{"en-GB"}, "en"},
               {{"en-US"}, "enu"},
               {{"en"}, "en"},
               {{"de-AT"}, "deu"},
               {{"xx-YY", "fr-CA", "de"}, "FRA"},
               {{"xx-Latn-YY"}, nullptr}};
  for (const auto& each : cases) {
    const UILanguage* found = FindUILanguage(each.desktop);
    EXPECT_STREQ(found ? found->code : nullptr, each.code) << each.desktop.join(' ').toStdString();
  }
}

TEST_F(Languages, ATextWhosePlaceholdersDifferStaysEnglish) {
  const TempFolder folder;
  // Order and the L of %L1 make no difference, so the first line is taken. The second lacks %1 and
  // the third has three texts instead of two; both are skipped.
  folder.write("own.txt", "\"%1 of %2\" \"%2: %L1\"\n\"Page %1\" \"Seite\"\n\"Broken\" \"line\" \"here\"\n");
  setResourceLanguage(QString::fromStdString(folder.path()));
  EXPECT_EQ(translated("%1 of %2").arg(1).arg(2), "2: 1");
  EXPECT_EQ(translated("Page %1"), "Page %1");
  EXPECT_EQ(translated("Broken"), "Broken");
}

// A line that the program would skip is a mistake of whoever wrote it. Two features may have the same text.
TEST_F(Languages, EveryLineOfTheTablesCounts) {
  for (const QString& language : QDir(":/languages").entryList()) {
    const QDir folder(":/languages/" + language);
    EXPECT_FALSE(folder.isEmpty());
    for (const QString& name : folder.entryList()) {
      SCOPED_TRACE((language + "/" + name).toStdString());
      // No table is set while the file is read, so the lines do not depend on the round before.
      setResourceLanguage({});
      const QVector<ResLine> lines = readResource(folder.filePath(name));
      setResourceLanguage(folder.path());
      QSet<QString> seen;
      for (const ResLine& line : lines) {
        ASSERT_EQ(line.tokens.size(), 2) << line.number;
        const QString& english = line.tokens[0].text;
        // This fails when the loader dropped the line. Seen starts empty for each file, so two
        // files may share an English text, but then their translations must agree.
        EXPECT_EQ(translated(english), line.tokens[1].text) << line.number;
        EXPECT_FALSE(seen.contains(english)) << line.number;
        seen << english;
      }
    }
  }
}
