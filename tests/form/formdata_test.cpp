// Values of forms go out and come back.
#include <gtest/gtest.h>

#include "dkd/form/dkformdata.h"
#include "dkd/object/dknames.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "tests/support/pdfbuilder.h"
#include "tests/support/tempfolder.h"

namespace {

// Two fields with the same last part, a list and a box.
std::unique_ptr<DKDoc> open(const TempFolder& folder) {
  PdfBuilder pdf = PdfBuilder::Page("");
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[5 0 R 6 0 R 9 0 R 10 0 R]>>>>");
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Annots[7 0 R 8 0 R 9 0 R 10 0 R]>>");
  pdf.Add("<</T(a b)/Kids[7 0 R]>>");
  pdf.Add("<</T(b)/Kids[8 0 R]>>");
  const std::string widget = "<</Subtype/Widget/Rect[0 0 50 20]";
  pdf.Add(widget + "/Parent 5 0 R/FT/Tx/T(name)/V(one)>>");
  pdf.Add(widget + "/Parent 6 0 R/FT/Tx/T(name)/V(two)>>");
  pdf.Add(widget + "/FT/Ch/Ff 2097152/T(list)/Opt[[(1)(x)][(2)(y)][(3)(z)]]/V[(1)(3)]>>");
  pdf.Add(widget + "/FT/Btn/T(box)/AS/Off>>");
  std::unique_ptr<DKDoc> doc;
  EXPECT_EQ(dkDocOpen(folder.write("form.pdf", pdf.File()), {}, doc), 0);
  return doc;
}

}  // namespace

TEST(FormData, AllValuesComeBack) {
  const TempFolder folder;
  const auto doc = open(folder), other = open(folder);
  const auto widgets = dkPageGetWidgets(dkDocGetPage(doc.get(), 0));
  const istr hard = u"(a\\b) ]>>\r\né 東京 & <b>";
  ASSERT_EQ(dkAcroFormSetValue(doc.get(), widgets[0], hard), 0);
  ASSERT_EQ(dkAcroFormSetOn(doc.get(), widgets[3], true), 0);
  ASSERT_EQ(dkDocExtractFormToFile(doc.get(), folder.file("a.fdf"), DKFormFormat::FDF), 0);
  bool changed = false;
  ASSERT_EQ(dkDocImportForm(other.get(), folder.file("a.fdf"), changed), 0);
  EXPECT_TRUE(changed);
  const auto filled = dkPageGetWidgets(dkDocGetPage(other.get(), 0));
  EXPECT_EQ(dkAcroFormGetValue(filled[0]), hard);
  EXPECT_EQ(dkAcroFormGetValue(filled[1]), u"two") << "fields of one last part stay apart";
  EXPECT_EQ(dkAcroFormGetSelectedIndexes(filled[2]), (std::vector{0, 2}));
  EXPECT_TRUE(dkAcroFormIsOn(other.get(), filled[3]));
}

TEST(FormData, XMLAndQueriesEscapeWhatTheyMust) {
  const TempFolder folder;
  const auto doc = open(folder);
  ASSERT_EQ(dkAcroFormSetValue(doc.get(), dkPageGetWidgets(dkDocGetPage(doc.get(), 0))[0], u"é&=\"<"), 0);
  EXPECT_EQ(dkDocExtractFormText(doc.get(), DKFormFormat::Query),
            "a%20b.name=%C3%A9%26%3D%22%3C&b.name=two&list=1&list=3&box=Off");
  const std::string xml = dkDocExtractFormText(doc.get(), DKFormFormat::XML);
  EXPECT_NE(xml.find("\t<ab.name xfdf:original=\"a b.name\">é&amp;=&quot;&lt;</ab.name>\n\t<b.name>two</b.name>\n"),
            xml.npos);
  EXPECT_NE(xml.find("<list>\n\t\t<value>1</value>\n\t\t<value>3</value>\n\t</list>\n"), xml.npos);
}

TEST(FormData, DataOfOtherProgramsAreRead) {
  const TempFolder folder;
  const auto doc = open(folder);
  const auto widgets = dkPageGetWidgets(dkDocGetPage(doc.get(), 0));
  const std::string data =
      "%FDF-1.2\n1 0 obj <</FDF <</Fields 2 0 R>> >> endobj 2 0 obj [<</T (b) /Kids [<</T (name) /V (new)>> 2 0 R]>>"
      "<</T(name)/V(nobody)>><</T(list)/V(y)>>] endobj\ntrailer <</Root 1 0 R>>\n%%EOF";
  bool changed = false;
  ASSERT_EQ(dkDocImportForm(doc.get(), folder.write("a.fdf", data), changed), 0);
  EXPECT_EQ(dkAcroFormGetValue(widgets[0]), u"one") << "a part that two fields have names neither";
  EXPECT_EQ(dkAcroFormGetValue(widgets[1]), u"new");
  EXPECT_EQ(dkAcroFormGetSelectedIndexes(widgets[2]), std::vector{1});
  for (std::size_t length = 0; length < data.size(); ++length)
    dkDocImportForm(doc.get(), folder.write("cut.fdf", std::string_view(data).substr(0, length)), changed);
  EXPECT_NE(dkDocImportForm(doc.get(), folder.write("b.fdf", "%FDF-1.2\n1 0 obj<</FDF<<>>>>endobj"), changed), 0);
}
