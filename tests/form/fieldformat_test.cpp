// Numbers are shown as their field says, and other letters stay out of it.
#include "dkd/form/dkfieldformat.h"

#include <gtest/gtest.h>

#include "dkd/file/dkstream.h"
#include "dkd/form/dkfield.h"
#include "dkd/object/dknames.h"
#include "tests/support/drawnpage.h"
#include "tests/support/tempfolder.h"

namespace {

/// A text field whose format and rule for typing are objects of their own, in the field above its widget.
class NumberField {
 public:
  // The objects added here are numbered from 5: the field, its widget 6, the actions 7 and 8, and
  // the stream 9. The format script is a string and the keystroke script a stream, so both ways of
  // storing a script are read. Parentheses of the call are escaped in the string, where they would
  // otherwise count as its delimiters.
  explicit NumberField(const std::string& arguments, const std::string& kind = "AFNumber",
                       const std::string& end = "") {
    PdfBuilder pdf = PdfBuilder::Page("");
    pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[5 0 R]/DA(/Helv 12 Tf 0 g)>>>>");
    pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Annots[6 0 R]>>");
    pdf.Add("<</FT/Tx/T(sum)/Kids[6 0 R]/AA<</F 7 0 R/K 8 0 R>>>>");
    pdf.Add("<</Subtype/Widget/Parent 5 0 R/F 4/Rect[10 10 150 30]>>");
    pdf.Add("<</S/JavaScript/JS(" + kind + "_Format" + end + "\\(" + arguments + "\\);)>>");
    pdf.Add("<</S/JavaScript/JS 9 0 R>>");
    pdf.AddStream("", kind + "_Keystroke" + end + "(" + arguments + ")");
    EXPECT_EQ(dkDocOpen(folder_.write("form.pdf", pdf.File()), {}, doc_), 0);
  }
  DKDoc* doc() const { return doc_.get(); }
  DKDict* widget() const { return dkDocGetObj(doc(), dkRefMake(6, 0)).asDict(); }
  // This only works out the text to show; the field's value is not set.
  std::string Shows(const char* value) const { return istrtoUTF8(dkFieldFormatValue(widget(), utf8toistr(value))); }
  /// The text after something was typed or pasted at its end.
  std::string Typed(const char* before, const char* more) const {
    // The two equal positions are an empty selection at the end of the text. The result is what is
    // to be inserted, which can differ from what was typed, and no result means a refusal.
    const istr text = utf8toistr(before);
    const std::optional<istr> taken = dkFieldTakeTyped(widget(), text, text.size(), text.size(), utf8toistr(more));
    return taken ? istrtoUTF8(text + *taken) : "refused";
  }

 private:
  // Members are destroyed in reverse order, so the document goes before the folder that holds its
  // file.
  TempFolder folder_;
  std::unique_ptr<DKDoc> doc_;
};

// The object is built straight in the caller's place, so its folder and document need not be
// copied.
NumberField DateField(const std::string& pattern) {
  return NumberField('"' + pattern + '"', "AFDate", "Ex");
}

}  // namespace

TEST(FieldFormats, NumbersAreShownAsTheFieldSays) {
  // The arguments are the decimals, the style of separators, the style of negative numbers, the
  // style of the currency, its sign, and whether the sign goes in front. Separator style 0 gives
  // 1,234.50, style 1 gives 1234.50 and style 2 gives 1.234,50.
  const struct {
    // Halves round away from zero, and the carry can add a group: 999.995 becomes 1,000.00. The
    // number of twenty digits has more than a double can hold, so the digits must be kept exactly.
    // A value that rounds to zero loses its minus: -0.2 becomes 0.
    const char *arguments, *value, *shown;
  } cases[] = {
      {"0, 0, 0, 0, \"\", true", "12000", "12,000"},
      {"2, 0, 0, 0, \"\", true", "1500", "1,500.00"},
      {"2,0,0,0,'',true", "-1234567.005", "-1,234,567.01"},
      {"2, 0, 0, 0, \"\", true", "999.995", "1,000.00"},
      {"2, 0, 0, 0, \"\", true", "12345678901234567890.1", "12,345,678,901,234,567,890.10"},
      {"0, 0, 0, 0, \"\", true", "-0.2", "0"},
      {"2, 0, 0, 0, \"\", true", "1,234.5", "1,234.50"},
      {"2, 0, 2, 0, \"$\", true", "-5", "($5.00)"},
      {"2, 2, 0, 0, \" \\\\u20ac\", false", "1234,5", "1.234,50 \xe2\x82\xac"},
      {"2, 2, 0, 0, \"\", false", "1234.5", "1.234,50"},  // as programs store it
      {"2, 1, 0, 0, \"\", false", "1234", "1234.00"},
      {"2, 0, 0, 0, \"\", true", "see page 2", "see page 2"},
      {"2, 0, 0, 0, \"\", true", "-", "-"},
      {"2, 0, 0, 0, \"\", true", "", ""},
      {"event.value", "12000", "12000"},        // is worked out
      {"2, 0, 0, 0, \"", "12000", "12000"},     // is damaged
      {"99999999999999, 77", "1500", "1,500"},  // no number that fits
  };
  // A value that is no number, or a script that can't be read as a plain call, leaves the value as
  // it is. Arguments too large to fit count as 0 instead, hence 1,500 without decimals.
  for (const auto& each : cases) EXPECT_EQ(NumberField(each.arguments).Shows(each.value), each.shown) << each.arguments;
  // Percentages are multiplied by 100 before rounding: 0.0725 is 7.25, with one decimal 7.3.
  EXPECT_EQ(NumberField("1, 0", "AFPercent").Shows("0.0725"), "7.3%");
  EXPECT_EQ(NumberField("0, 0", "AFPercent").Shows("2"), "200%");
  EXPECT_EQ(NumberField("2", "AFSpecial").Shows("2025550147"), "(202) 555-0147");
  // Only the digits count, so a hyphen that is already there does no harm. The next case has five
  // digits where nine are needed and stays as it is.
  EXPECT_EQ(NumberField("3", "AFSpecial").Shows("078-051120"), "078-05-1120");
  EXPECT_EQ(NumberField("3", "AFSpecial").Shows("07805"), "07805");
}

TEST(FieldFormats, DatesAreShownAsTheFieldSays) {
  // The pattern gives the order of the parts and their padding, while the separators of the value
  // may differ: 1-2-2013 fits mm/dd/yyyy. A single d or m also drops a zero that was typed.
  const struct {
    const char *pattern, *value, *shown;
  } cases[] = {{"mm/dd/yyyy", "1/2/2013", "01/02/2013"},
               {"mm/dd/yyyy", "1-2-2013", "01/02/2013"},
               {"d.m.yyyy", "03.04.2013", "3.4.2013"},
               {"mm/dd/yyyy", "13/2/2013", "13/2/2013"},
               {"mm/dd/yyyy", "1/2/13", "1/2/13"},
               {"mm/dd/yyyy", "May 2, 2013", "May 2, 2013"},
               {"mm/dd/yyyy", "1/2", "1/2"},
               {"mm/dd/yyyy", "\u0661/\u0662/\u0662\u0660\u0662\u0666",
                "\u0661/\u0662/\u0662\u0660\u0662\u0666"},  // Arabic digits
               {"mm/dd/yyyy", "1/2/2013 3", "1/2/2013 3"},
               {"mmm d, yyyy", "1/2/2013", "1/2/2013"},
               {"mm/dd/yyyy", "", ""},
               {"yyyy-mm-dd", "2013-1-99999999999999", "2013-1-99999999999999"}};
  // What doesn't fit is shown unchanged: a month 13, a year of two digits, a missing or additional
  // number, or one too long to hold. A pattern with mmm leaves the value alone too.
  for (const auto& each : cases) EXPECT_EQ(DateField(each.pattern).Shows(each.value), each.shown) << each.pattern;
}

TEST(FieldFormats, OnlyWhatCanBecomeANumberIsTyped) {
  const NumberField plain("2, 0, 0, 0, \"\", true"), comma("2, 2, 0, 0, \"\", true"), place("0", "AFSpecial"),
      other("", "AFSomething");
  const struct {
    // A reference, because the field owns a folder and a document; the four fields above outlive
    // the table.
    const NumberField& field;
    const char *before, *more, *after;
  } cases[] = {
      {plain, "", "a", "refused"},        {plain, "", "-", "-"},
      {plain, "12", ".", "12."},          {plain, "12.", ".", "refused"},
      {plain, "12", ",", "refused"},      {plain, "", "12,000.50", "12000.50"},
      {plain, "", "12,5", "refused"},     {plain, "1,234.", "5", "1,234.5"},
      {comma, "12", ",", "12,"},          {comma, "12", ".", "refused"},
      {comma, "", "12.000,5", "12000,5"}, {comma, "12.3", "4", "12.34"},
      {place, "1234", "5", "12345"},      {place, "12345", "6", "refused"},
      {place, "12", "b", "refused"},      {other, "", "a", "a"},
  };
  // A group separator typed alone is refused, but a pasted number may have them where they belong:
  // 12,000.50 goes in as 12000.50, while 12,5 is refused. With a decimal comma, text that already
  // has a point, like 12.3, can still be continued. An unknown script refuses nothing.
  for (const auto& each : cases) EXPECT_EQ(each.field.Typed(each.before, each.more), each.after) << each.more;
}

TEST(FieldFormats, TheValueStaysAsItWasTyped) {
  const NumberField field("0, 0, 0, 0, \"\", true");
  ASSERT_EQ(dkAcroFormSetValue(field.doc(), field.widget(), u"12000"), 0);
  EXPECT_EQ(dkAcroFormGetValue(field.widget()), u"12000");
  const DKStream* look = dkDictGet(dkDictGetDict(field.widget(), DKN.AP), DKN.N).asStream();
  DKStreamData data;
  ASSERT_TRUE(look);
  // The stream may be compressed, so it has to be decoded before its text can be searched.
  ASSERT_EQ(dkStreamDecode(look, data), 0);
  EXPECT_NE(data.bytes.find("12,000"), std::string::npos) << data.bytes;
}
