/*
 * Checks that settings survive being written and read back, and which texts are accepted or
 * refused. Values pass from a Prefs through prefsWrite to a file in a TempFolder and by
 * prefsReadFile into another Prefs, while texts written by hand go straight to prefsParse behind a
 * common head. The calls return 0 or an error code, and the getters then show what was stored.
 * Later cases cover numbers, included files and scrambled ones.
 */
#include "global/prefs.h"

#include <gtest/gtest.h>

#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkscramble.h"
#include "tests/support/tempfolder.h"

namespace {

// A text without these lines is refused with VNK_UNEXPECTED_FORMAT, whatever its sections hold.
constexpr std::string_view kHead = "VELNO PREFS\nOWNER:TEST\nVERSION:3\n\n";

int parse(Prefs& prefs, std::string_view sections) {
  return prefsParse(prefs, std::string(kHead) + std::string(sections));
}

}  // namespace

TEST(Prefs, EveryTextReadsBackAsItWasWritten) {
  const TempFolder folder;
  // Each value holds something that the format itself uses or could lose: blanks at the ends, the
  // semicolon that ends a value, backslashes, line ends, a lone surrogate, and lines that look
  // like an include or the end of a section. The runs of 76 and 200 letters force long values to
  // be broken, some of them close to escapes and to a surrogate pair.
  const istr values[] = {
      u"",
      u" x ",
      u"a;b\\;c\\",
      u"C:\\tmp\\new",
      u"one\ntwo\r\nthree\rfour\n",
      u"\u0001abc\t\u0002",
      u"\u00e9\u0416\u4e2d\uFB01\U0001F600\U00020000\U0010FFFD",
      istr{0xD83D, u'x'},
      u"x\n#include /etc/passwd\n[-- END --]\n[PREFS]\n",
      istr(200, u'a'),
      istr(76, u'a') + u";\\\u4e2d\n\n" + istr(76, u'b') + u"\U0001F600\n",
  };
  Prefs written("TEST", 7);
  // Even and odd rows go to two sections, so that values must also come back under the right one.
  // Keys are written as "key 0" and read as "KEY 0", because their case does not count.
  for (std::size_t i = 0; i < std::size(values); ++i)
    ASSERT_EQ(prefsSetIStr(written, i % 2 ? "ODD" : "EVEN", "key " + std::to_string(i), values[i]), 0);
  const std::string path = folder.file("a.cfg");
  ASSERT_EQ(prefsWrite(written, path), 0);
  Prefs read;
  ASSERT_EQ(prefsReadFile(read, path), 0) << vnkErrorMessage();
  EXPECT_EQ(read.owner, "TEST");
  EXPECT_EQ(read.version, 7);
  for (std::size_t i = 0; i < std::size(values); ++i)
    EXPECT_EQ(prefsGetIStr(read, i % 2 ? "ODD" : "EVEN", "KEY " + std::to_string(i)), values[i]) << i;
  // Each pass measures the first line and removes it with its newline. The text has to end with a
  // newline, as npos + 1 is 0 and would remove nothing.
  for (std::string text = readWholeFile(path); !text.empty(); text.erase(0, text.find('\n') + 1))
    EXPECT_LE(text.find('\n'), 90u) << "long lines are broken";
}

TEST(Prefs, FilesOfOtherHandsAreRead) {
  Prefs prefs;
  ASSERT_EQ(parse(prefs,
                  "a remark = with a sign;\r\n[-- END --]\r\n[A]  \r\nanother remark\r\n  Name = x ;  "
                  "behind\r\nname=second;\r\nesc=\\101\\x42"
                  "\\n\\q\\\r\nz;\r\n[-- END --]\r\n\r\n[FILTER:]\nf=1;f=2;\nf=3;\n[-- END --]"),
            0)
      << vnkErrorMessage();
  const PrefsSection* section = prefsFindSection(prefs, "A");
  ASSERT_TRUE(section);
  // Name and name are one key, so the second value took the place of the first; with esc that
  // makes two entries.
  EXPECT_EQ(section->entries().size(), 2u);
  EXPECT_EQ(prefsGetIStr(prefs, "A", "NAME"), u"second");
  // The value is \101 (octal, A), \x42 (hexadecimal, B), \n, then \q, which is just q, and a
  // backslash before the line end, which joins z to the line.
  EXPECT_EQ(prefsGetIStr(prefs, "A", "esc"), u"AB\nqz");
  // The two entries are f=1 and f=3. Here a repeated key is kept, unlike name in section A.
  EXPECT_EQ(prefsFindSection(prefs, "FILTER:")->entries().size(), 2u) << "what follows a ; on its line is a remark";
  EXPECT_EQ(prefsGetValue(prefs, "a", "Name"), nullptr) << "section names are exact";

  EXPECT_EQ(parse(prefs, "[A]\nx=1;\n"), VNK_SYNTAX) << "no end";
  EXPECT_EQ(parse(prefs, "[A]\nx=1;\n[B]\ny=1;\n[-- END --]\n"), VNK_SYNTAX) << "no end before the next section";
  EXPECT_EQ(parse(prefs, "[A]\nx=1\n[-- END --]\n"), VNK_SYNTAX) << "no end of the value";
  EXPECT_EQ(prefsParse(prefs, "[A]\n[-- END --]\n"), VNK_UNEXPECTED_FORMAT);
  EXPECT_EQ(prefsReadFile(prefs, "/no/such/file"), VNK_OPEN_FAILED);
}

TEST(Prefs, NumbersAndSwitches) {
  Prefs prefs;
  // prefsGetInt reads decimal digits and TRUE, and gives 0 for other texts that are there, as for
  // -3 or 0x10; its default 9 serves only an absent key. prefsGetNumber takes a sign and the
  // prefixes of C, so 010 is 8 there and 10 here.
  const struct {
    const char* text;
    int asInt, asNumber;
  } cases[] = {{" 42", 42, 42}, {"TRUE", 1, 0}, {"-3", 0, -3}, {"yes", 0, 0},
               {"0x10", 0, 16}, {"010", 10, 8}, {"", 0, 0}};
  for (const auto& c : cases) {
    ASSERT_EQ(prefsSetUTF8(prefs, "S", "k", c.text), 0);
    EXPECT_EQ(prefsGetInt(prefs, "S", "k", 9), c.asInt) << c.text;
    EXPECT_EQ(prefsGetNumber(prefs, "S", "k"), c.asNumber) << c.text;
  }
  EXPECT_EQ(prefsGetInt(prefs, "S", "absent", 9), 9);
  // Such keys could not be read back: a = would end the key early, a newline would split it, and
  // blanks before a key are dropped on reading.
  for (const char* bad : {"", "a=b", "a\nb", " a", "[-- END --]"})
    EXPECT_EQ(prefsSetIntValue(prefs, "S", bad, 1), VNK_INVALID_ARGUMENT) << bad;
  EXPECT_EQ(prefsSetIntValue(prefs, "a]b", "k", 1), VNK_INVALID_ARGUMENT);
}

TEST(Prefs, IncludedFilesComeFirstAndMayNotGoInCircles) {
  const TempFolder folder;
  std::filesystem::create_directory(folder.file("more"));
  // An included file needs no head of its own.
  folder.write("more/base.cfg", "[S]\na=base;\nb=base;\n[-- END --]\n");
  const std::string path =
      folder.write("top.cfg", std::string(kHead) + "#include more\\base.cfg \n[S]\nb=top;\n[-- END --]\n");
  Prefs prefs;
  ASSERT_EQ(prefsReadFile(prefs, path), 0) << vnkErrorMessage();
  EXPECT_EQ(prefsGetStr(prefs, "S", "a"), "base");
  // Both files set b, and the including file wins because its own entries are applied after those
  // of the included one.
  EXPECT_EQ(prefsGetStr(prefs, "S", "b"), "top");

  const std::string circle =
      folder.write("circle.cfg", std::string(kHead) + "#include circle.cfg\n#include circle.cfg\n");
  // A file that includes itself ends with an error instead of being read without end.
  EXPECT_EQ(prefsReadFile(prefs, circle), VNK_SYNTAX);
  EXPECT_EQ(prefsReadFile(prefs, folder.write("a.cfg", std::string(kHead) + "#include none.cfg\n")), VNK_OPEN_FAILED);
}

// Files of earlier versions have to be read, so their bytes stand here.
TEST(Prefs, ScrambledFilesAreRead) {
  constexpr std::uint8_t kBytes[] = {
      0xC8, 0x79, 0x96, 0x36, 0x58, 0x95, 0x03, 0xA3, 0xCA, 0x68, 0x9F, 0x60, 0x47, 0xF0, 0x0B, 0xA6, 0xD3, 0x25, 0xEA,
      0x19, 0xA9, 0xCC, 0x3C, 0x83, 0x36, 0x43, 0xFC, 0x07, 0xA3, 0xC4, 0x12, 0xF5, 0x6F, 0x09, 0xFA, 0x6C, 0x83, 0x76,
      0x7B, 0x85, 0x95, 0x5C, 0xA8, 0x3B, 0x94, 0x40, 0x21, 0x8A, 0x0D, 0xA8, 0xC1, 0x03, 0xEC, 0x72, 0xA0, 0x96};
  const std::string plain = std::string(kHead) + "[S]\na=\u00e9;\n[-- END --]\n",
                    scrambled = "<:VELNO ENCRYPTED:>" + std::string(std::begin(kBytes), std::end(kBytes));
  const TempFolder folder;
  const std::string path = folder.write("a.cfg", scrambled);
  Prefs prefs;
  // prefsReadFile recognises the mark at the beginning and unscrambles the text by itself; the
  // call below does the same step alone, in place.
  ASSERT_EQ(prefsReadFile(prefs, path), 0) << vnkErrorMessage();
  EXPECT_EQ(prefsGetStr(prefs, "S", "a"), "\u00e9");
  std::string text = scrambled;
  EXPECT_TRUE(vnkUnscrambleText(text));
  EXPECT_EQ(text, plain);
  EXPECT_FALSE(vnkUnscrambleText(text)) << "it is plain already";
}
