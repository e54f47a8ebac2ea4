// Texts and small tools, compared with the system's own programs where there is one.
#include <gtest/gtest.h>

#include <cstdlib>
#include <ctime>
#include <fstream>

#include "global/gstr.h"
#include "global/ichar.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkprogram.h"
#include "global/vnkprogress.h"
#include "global/vnkutils.h"
#include "tests/support/tempfolder.h"

namespace {

// Every kind of character: ASCII, Latin, three bytes, beyond U+FFFF, and a lone surrogate at the end.
const istr kSample = u"A\u00e9\u0416\u4e2d\ufb01\U0001F600\U00020000z";

// Runs the command and returns what it prints. Each call writes over the same file "out", so a
// result has to be taken as a string before the next call. A failing command fails the test but
// does not stop it.
std::string shell(const TempFolder& folder, const std::string& command) {
  const std::string out = folder.file("out");
  EXPECT_EQ(std::system((command + " > '" + out + "'").c_str()), 0) << command;
  return readWholeFile(out);
}

}  // namespace

TEST(Text, ConversionsAgreeWithIconv) {
  const TempFolder folder;
  const std::string utf8 = folder.write("utf8", istrtoUTF8(kSample));
  const std::string utf16 = shell(folder, "iconv -f UTF-8 -t UTF-16BE '" + utf8 + "'");
  // iconv writes UTF-16BE without a byte order mark, so the mark is put before it here for
  // istrFromBytes to go by.
  EXPECT_EQ(istrFromBytes("\xFE\xFF" + utf16), kSample);
  EXPECT_EQ(utf8toistr(readWholeFile(utf8)), kSample);

  istr text;
  ASSERT_EQ(istrFromEncoding("\x83\x65\x83\x58", "Shift_JIS", text), 0);
  folder.write("sjis", "\x83\x65\x83\x58");
  EXPECT_EQ(istrtoUTF8(text), shell(folder, "iconv -f SHIFT_JIS -t UTF-8 '" + folder.file("sjis") + "'"));
}

TEST(Text, DamagedUTF8LosesNothing) {
  // A byte that begins no whole sequence becomes the character of the same number: E4 before a
  // blank is U+00E4, and the cut sequence E4 B8 below gives two characters. Two surrogates of
  // three bytes each are joined into one pair, while a lone one survives the way there and back.
  EXPECT_EQ(utf8toistr("a\xE4 b"), u"a\u00e4 b");
  EXPECT_EQ(utf8toistr("\xED\xA0\xBD\xED\xB8\x80"), u"\U0001F600") << "as older files of ours hold it";
  const istr lone{0xD83D, u'x'};
  EXPECT_EQ(utf8toistr(istrtoUTF8(lone)), lone);
  EXPECT_EQ(utf8toistr("\xE4\xB8"), u"\u00e4\u00b8");
}

TEST(Utils, Base64AgreesWithTheProgram) {
  const TempFolder folder;
  // Lengths 0 to 3 meet every kind of padding. 100 bytes become 136 characters, which the program
  // breaks after 76, so decoding has to skip newlines; encoding makes one line and is compared
  // with -w0.
  for (std::size_t length : {0, 1, 2, 3, 100}) {
    std::string bytes(length, '\0');
    vnkRandomBytes(bytes.data(), bytes.size());
    const std::string text = shell(folder, "base64 '" + folder.write("in", bytes) + "'");
    std::string back;
    ASSERT_EQ(base64_decode(text, back), 0);
    EXPECT_EQ(back, bytes);
    EXPECT_EQ(base64_encode(bytes), shell(folder, "base64 -w0 '" + folder.file("in") + "'"));
  }
  std::string ignored;
  // Nothing but padding may follow a padding sign.
  EXPECT_EQ(base64_decode("QQ=A", ignored), VNK_INVALID_DATA);
}

TEST(Utils, DatesAgreeWithTheProgram) {
  const TempFolder folder;
  std::int64_t seconds;
  // The offset is east of UTC, so noon at +01'30' is 10:30 UTC. Parts left out, as in D:1999
  // below, mean the first of January, midnight, UTC.
  ASSERT_TRUE(pdDateParse("D:20240131120000+01'30'", seconds));
  EXPECT_EQ(std::to_string(seconds) + "\n", shell(folder, "date -d '2024-01-31 12:00:00 +0130' +%s"));
  ASSERT_TRUE(pdDateParse("D:1999", seconds));
  EXPECT_EQ(std::to_string(seconds) + "\n", shell(folder, "date -d '1999-01-01 00:00:00 UTC' +%s"));
  ASSERT_TRUE(pdDateParse(pdDateNow(), seconds));
  EXPECT_NEAR(static_cast<double>(seconds), static_cast<double>(std::time(nullptr)), 2);
  for (const char* bad : {"", "D:", "yesterday", "D:20241399"}) EXPECT_FALSE(pdDateParse(bad, seconds)) << bad;
}

TEST(Utils, PatternsMatchWholeNames) {
  EXPECT_TRUE(vnkWildMatch("Report.PDF", "*.pdf"));
  EXPECT_TRUE(vnkWildMatch("aXbXc", "a*b?c"));
  // A backslash takes the meaning from the star, so only a real star matches.
  EXPECT_TRUE(vnkWildMatch("a*", "a\\*"));
  EXPECT_FALSE(vnkWildMatch("ab", "a\\*"));
  EXPECT_FALSE(vnkWildMatch("a.pdf.txt", "*.pdf"));
}

TEST(Utils, ProgramsTellTheirExitStatusAndEndInTime) {
  EXPECT_EQ(vnkRunCommand({"sh", "-c", "exit 3"}, 10), 3);
  // The time limit is in seconds. Both a program that runs too long and one that cannot be started
  // give -1, and vnkErrorCode tells the reason.
  EXPECT_EQ(vnkRunCommand({"sleep", "30"}, 1), -1);
  EXPECT_EQ(vnkErrorCode(), VNK_TIMEOUT);
  EXPECT_EQ(vnkRunCommand({"no-such-program-here"}, 1), -1);
}

TEST(Utils, AProgramIsHeardWhileItRunsAndStopsWithAllThatItStarted) {
  VNKProgram program;
  // cat ends only if its input is at its end. The 300000 bytes are more than a pipe holds by
  // default, so the program can finish only when its output is taken while it runs. With "hi" and
  // its newline that makes 300003.
  ASSERT_EQ(program.Start({"sh", "-c", "echo $GREETING; echo odd >&2; cat; head -c 300000 /dev/zero"}, {"GREETING=hi"}),
            0);
  while (!program.Wait(1000)) continue;
  EXPECT_EQ(program.status(), 0);
  EXPECT_EQ(program.output.size(), 300003u);
  EXPECT_TRUE(program.output.starts_with("hi\n"));
  EXPECT_EQ(program.complaints, "odd\n");

  // In the second round the shell ignores the interrupt signal, so Stop must end it by other
  // means. The script prints the number of its own child, which has to end as well.
  for (const char* trap : {"", "trap '' INT; "}) {
    ASSERT_EQ(program.Start({"sh", "-c", trap + std::string("sleep 1000 & echo $!; wait; sleep 1000")}), 0);
    while (program.output.empty()) EXPECT_FALSE(program.Wait(1000));
    program.Stop();
    EXPECT_TRUE(program.Poll());
    EXPECT_EQ(program.status(), -1);
    const int child = std::atoi(program.output.c_str());
    ASSERT_GT(child, 0);
    char state = 'S';  // what is dead may still wait for somebody to look after it
    // Waits for up to a second, 100 times 10 ms, as the child may end a little after Stop returns.
    // A stat file that cannot be read means that the process is gone and counts as Z.
    for (int i = 0; i < 100 && state != 'Z'; ++i) {
      std::ifstream file("/proc/" + std::to_string(child) + "/stat");
      std::string number, name;
      if (!(file >> number >> name >> state)) state = 'Z';
      if (state != 'Z') usleep(10000);
    }
    EXPECT_EQ(state, 'Z');
  }
}

TEST(Errors, AFailingPathNeverReturnsZero) {
  // vnkErrorOr prefers an error that is already set, so one left from another test would hide the
  // fallback.
  vnkErrorClear();
  EXPECT_EQ(vnkErrorOr(VNK_PARSING), VNK_PARSING);
  EXPECT_EQ(vnkErrorSet(0, "odd"), VNK_SYSTEM);
  {
    const VNKErrorGuard guard;
    vnkErrorSet(VNK_CANCEL, "inner");
  }
  // The guard brought back the error that was set before its block, so "inner" is gone.
  EXPECT_EQ(vnkErrorMessage(), "odd");
  EXPECT_STREQ(vnkErrorText(1000), "(Unknown)");
}

TEST(EngineTexts, TranslationsNeedTheSameConversions) {
  const TempFolder folder;
  // Each line is a text, a tab and its translation, where \n stands for a line end. The second
  // translation has a %s that its text lacks; it is refused, because a format with no argument to
  // match would read one that is not there.
  const std::string path =
      folder.write("gstr-de.txt", "Cannot load '%s'\tKann '%s' nicht\\nladen\r\n\r\nOut of memory\tLeer %s\n");
  ASSERT_EQ(dkGStrInit(path), 0);
  EXPECT_STREQ(dkGStrLookup("cannot load '%s'"), "Kann '%s' nicht\nladen");
  EXPECT_STREQ(vnkErrorText(4), "Out of memory");
  vnkErrorSet(VNK_SYNTAX, "Cannot load '%s'", "x");
  EXPECT_EQ(vnkErrorMessage(), "Kann 'x' nicht\nladen");
  VNKProgress progress;
  std::string said;
  progress.SetCallbacks({[&](int, const std::string& text) { said = text; }, {}, {}});
  progress.Status(0, "Cannot load '%s'", "50% of it");
  // The percent sign in the argument stays as it is: the finished text is not formatted a second
  // time.
  EXPECT_EQ(said, "Kann '50% of it' nicht\nladen");
  progress.Percent(1, "Translated", 4, 1);
  EXPECT_EQ(said, "Translated 25%");
  // The translations are shared by the whole program, so they are dropped here before other tests
  // run.
  dkGStrFree();
  EXPECT_STREQ(dkGStrLookup("Cannot load '%s'"), "Cannot load '%s'");
}
