// "See clause 4.1": texts that refer to numbers.
#include "corvan2/doc/replace/numberreferences.h"

#include <gtest/gtest.h>

TEST(NumberReferences, AreFoundWhereTheyMeanTheDocumentItself) {
  // `found` has the numbers alone, with a blank between them; empty means none. A law named behind
  // a number takes it out, while "of this agreement" and "of the lease" don't. Of "4 Abs. 2" just
  // the 4 is found, and "4b" or "3 steps" give nothing.
  const struct {
    istrview text, found;
  } kCases[] = {{u"as clause 4.1 says", u"4.1"},
                {u"If not, go to question 12.", u"12"},
                {u"(see Sections 3, 4 and 7)", u"3 4 7"},
                {u"Clause 5 of this agreement, clause 6 of the lease", u"5 6"},
                {u"wie in \u00a7 4 Abs. 2 vereinbart", u"4"},
                {u"nach \u00a7 4 Abs. 2 BGB und \u00a7 9 UStG", u""},
                {u"section 21 of the Housing Act 1988", u""},
                {u"Article 6(1)(f) GDPR", u""},
                {u"12 items 4 kg each, section A", u""},
                {u"step 4b, in 3 steps", u""}};
  for (const auto& [text, wanted] : kCases) {
    istr found;
    for (const DKTextRange& range : vnkFindNumberReferences(text))
      found += (found.empty() ? u"" : u" ") + istr(text.substr(range.first, range.length));
    EXPECT_EQ(istrtoUTF8(found), istrtoUTF8(wanted)) << istrtoUTF8(text);
  }
}
