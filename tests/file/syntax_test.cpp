/*
 * Reads PDF values from text and writes them out again, so that one table shows both how odd input
 * is understood and how values are written. Scanner and writer meet in one helper, and text
 * strings are tested apart from it.
 */
#include <gtest/gtest.h>

#include "dkd/file/dkscan.h"
#include "dkd/file/dkserialiser.h"
#include "dkd/object/dknames.h"

namespace {

std::string again(std::string_view source) {
  VNKChain pool;
  DKScanner scanner(source);
  scanner.SetTarget(nullptr, pool);
  DKObj value;
  if (!scanner.Value(value)) return "nothing";
  std::string text;
  DKValueWriter().Append(text, value);
  return text;
}

}  // namespace

TEST(Syntax, ValuesComeOutAsTheyWentIn) {
  const struct {
    // 9007199254740993 is 2^53 + 1, which a double can't hold, so whole numbers must stay whole.
    // Of equal keys the last one counts.
    std::string_view source, text;
  } cases[] = {
      {"[1 -2 +3 4. .5 -.5 0.00049 9007199254740993]", "[1 -2 3 4 0.5 -0.5 0.00049 9007199254740993]"},
      {"<</B 2/A 1/A 9>>", "<</A 9/B 2>>"},
      {"(a\\(b\\)\\\\\\101\\\r\nc(d)\r\n)", "(a\\(b\\)\\\\Ac\\(d\\)\n)"},
      {"<4 1 4>", "<4140>"},
      {"/A#20B#zz", "/A#20B#23zz"},
      {"[1 0 R 2 0 R 3 4]", "[1 0 R 2 0 R 3 4]"},
      {"[null true false%comment\n/X]", "[null true false/X]"},
      {"[--5 1.5e-3 12-34 . -]", "[-5 0.0015 12 0 0]"},
      {"<</A/B /C>>", "<</A/B>>"},
      {"<</A[1 2 /B 3>>", "<</A[1 2/B 3]>>"},
      {"<</> /B 1>>", "<</B 1>>"},
      {"[1 > 2]", "[1 2]"},
  };
  for (const auto& c : cases) EXPECT_EQ(again(c.source), c.text) << c.source;
}

TEST(Syntax, EndlessNestingEnds) {
  // Either answer will do, a cut value or "nothing", as long as the deep nesting doesn't exhaust
  // the stack.
  EXPECT_FALSE(again(std::string(1000000, '[')).empty());
  std::string dicts;
  for (int i = 0; i < 100000; ++i) dicts += "<</A";
  EXPECT_FALSE(again(dicts).empty());
}

TEST(Syntax, TextStringsKeepEveryCharacter) {
  VNKChain pool;
  // The last text would begin with the bytes FE FF if written a byte each, which is the mark of
  // UTF-16.
  for (const istr& text :
       {istr(u"plain"), istr(u"\u2022 \u201cquoted\u201d \u20ac"), istr(u"\u4e2d\U0001F600"), istr(u"\u00fe\u00ff")})
    EXPECT_EQ(dkString2ichar(dkStringCreateText(pool, text)->view()), text);
  EXPECT_EQ(dkString2ichar("\xEF\xBB\xBF\xC3\xA9"), u"\u00e9");
}
