// Values of forms go out and come back, and buttons do what they say.
#include <gtest/gtest.h>

#include "dkd/form/dkannot.h"
#include "dkd/form/dkannotmerge.h"
#include "dkd/form/dkformaction.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpagetext.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "tests/support/pdfbuilder.h"
#include "tests/support/tempfolder.h"

namespace {

// Two fields with the same last part, a list and a box.
std::unique_ptr<DKDoc> open(const TempFolder& folder) {
  // The objects added here are 5 to 10. Annots sets the order in which the tests index the
  // widgets: 0 is a b.name, 1 is b.name, 2 is the list and 3 is the box. A change to that order
  // changes what nearly every test below touches.
  PdfBuilder pdf = PdfBuilder::Page("");
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[5 0 R 6 0 R 9 0 R 10 0 R]>>>>");
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Annots[7 0 R 8 0 R 9 0 R 10 0 R]>>");
  pdf.Add("<</T(a b)/Kids[7 0 R]>>");
  pdf.Add("<</T(b)/Kids[8 0 R]>>");
  const std::string widget = "<</Subtype/Widget/Rect[0 0 50 20]";
  pdf.Add(widget + "/Parent 5 0 R/FT/Tx/T(name)/V(one)>>");
  pdf.Add(widget + "/Parent 6 0 R/FT/Tx/T(name)/V(two)>>");
  // Each pair in Opt is the value that is sent, then the text that is shown. The flag is 2 to the
  // power of 21, multiple selection in PDF, so V may hold two values.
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
  // The value has what a PDF string must escape or encode: unbalanced parentheses, a backslash, a
  // line end of two characters, and letters beyond Latin. The signs that close arrays and
  // dictionaries would show a reader that looks for them inside strings.
  const istr hard = u"(a\\b) ]>>\r\né 東京 & <b>";
  ASSERT_EQ(dkAcroFormSetValue(doc.get(), widgets[0], hard), 0);
  ASSERT_EQ(dkAcroFormSetOn(doc.get(), widgets[3], true), 0);
  ASSERT_EQ(dkDocExtractFormToFile(doc.get(), folder.file("a.fdf"), DKFormFormat::FDF), 0);
  int changed = 0;
  std::vector<istr> refused;
  ASSERT_EQ(dkDocImportForm(other.get(), folder.file("a.fdf"), changed, refused), 0);
  // All four fields count, also b.name and the list, whose values are the same as before. So the
  // number tells which fields took a value, not how many look different.
  EXPECT_EQ(changed, 4);
  EXPECT_TRUE(refused.empty());
  const auto filled = dkPageGetWidgets(dkDocGetPage(other.get(), 0));
  EXPECT_EQ(dkAcroFormGetValue(filled[0]), hard);
  EXPECT_EQ(dkAcroFormGetValue(filled[1]), u"two") << "fields of one last part stay apart";
  // The values 1 and 3 are the first and third items, hence the indexes 0 and 2.
  EXPECT_EQ(dkAcroFormGetSelectedIndexes(filled[2]), (std::vector{0, 2}));
  EXPECT_TRUE(dkAcroFormIsOn(other.get(), filled[3]));
}

TEST(FormData, ButtonsSendWhatTheirStatesStandFor) {
  const TempFolder folder;
  const auto doc = open(folder);
  DKDict* box = dkPageGetWidgets(dkDocGetPage(doc.get(), 0))[3];
  const auto text = [&](const char* value) { return DKObj(dkStringCreate(doc->pool, value)); };
  // With Opt, the name of a state is an index into this array. The state 0 therefore stands for
  // the first entry, 1, and the entries are swapped so that a mix-up of index and value is seen.
  DKArray* sent = dkArrayCreate(doc.get(), doc->pool);
  for (const char* value : {"1", "0"}) dkArrayAppend(sent, text(value));
  dkDictPut(box, DKN.Opt, DKObj(sent));
  // The box has no appearances that would name its on state, so the name 0 is given here.
  dkDictPut(box, DKN.AS, DKObj(dkNameCreate("0")));
  ASSERT_EQ(dkAcroFormSetOn(doc.get(), box, true), 0);
  ASSERT_EQ(dkAcroFormGetValue(box), u"0");
  ASSERT_EQ(dkDocExtractFormToFile(doc.get(), folder.file("a.fdf"), DKFormFormat::FDF), 0);
  // The file has the value from Opt, not the state's name that the line before the export
  // returned.
  EXPECT_NE(readWholeFile(folder.file("a.fdf")).find("/T(box)/V/1>>"), std::string::npos);
  int changed = 0;
  std::vector<istr> refused;
  // The box is switched off first, so only the import can switch it on again. For that it has to
  // turn the 1 in the file back into the state 0.
  ASSERT_EQ(dkAcroFormSetOn(doc.get(), box, false), 0);
  ASSERT_EQ(dkDocImportForm(doc.get(), folder.file("a.fdf"), changed, refused), 0);
  EXPECT_TRUE(dkAcroFormIsOn(doc.get(), box));
}

TEST(FormData, XMLAndQueriesEscapeWhatTheyMust) {
  const TempFolder folder;
  const auto doc = open(folder);
  ASSERT_EQ(dkAcroFormSetValue(doc.get(), dkPageGetWidgets(dkDocGetPage(doc.get(), 0))[0], u"é&=\"<"), 0);
  // Bytes of UTF-8 are escaped one by one, so é becomes %C3%A9. A list gives one pair for each
  // chosen item, and a box that is off is sent as Off.
  EXPECT_EQ(dkDocExtractFormText(doc.get(), DKFormFormat::Query),
            "a%20b.name=%C3%A9%26%3D%22%3C&b.name=two&list=1&list=3&box=Off");
  const std::string xml = dkDocExtractFormText(doc.get(), DKFormFormat::XML);
  // A tag can't have a space, so a b.name becomes ab.name and an attribute keeps the real name.
  // The name b.name fits as it is and needs no attribute.
  EXPECT_NE(xml.find("\t<ab.name xfdf:original=\"a b.name\">é&amp;=&quot;&lt;</ab.name>\n\t<b.name>two</b.name>\n"),
            xml.npos);
  // Several values each get an element of their own; a single value, as above, stands directly in
  // the field's element.
  EXPECT_NE(xml.find("<list>\n\t\t<value>1</value>\n\t\t<value>3</value>\n\t</list>\n"), xml.npos);
}

TEST(FormData, DataOfOtherProgramsAreRead) {
  const TempFolder folder;
  const auto doc = open(folder);
  const auto widgets = dkPageGetWidgets(dkDocGetPage(doc.get(), 0));
  // Fields is an object of its own, and among the Kids of b it refers to itself, so the reader has
  // to stop at the loop. The list is given y, the shown text, instead of the 2 that would be sent.
  const std::string data =
      "%FDF-1.2\n1 0 obj <</FDF <</Fields 2 0 R>> >> endobj 2 0 obj [<</T (b) /Kids [<</T (name) /V (new)>> 2 0 R]>>"
      "<</T(name)/V(nobody)>><</T(list)/V(y)>>] endobj\ntrailer <</Root 1 0 R>>\n%%EOF";
  int changed = 0;
  std::vector<istr> refused;
  ASSERT_EQ(dkDocImportForm(doc.get(), folder.write("a.fdf", data), changed, refused), 0);
  EXPECT_EQ(dkAcroFormGetValue(widgets[0]), u"one") << "a part that two fields have names neither";
  EXPECT_EQ(dkAcroFormGetValue(widgets[1]), u"new");
  EXPECT_EQ(dkAcroFormGetSelectedIndexes(widgets[2]), std::vector{1});
  // The data is cut at each length from nothing to one byte short. Results are ignored, since a
  // cut file may fail or be read in part; it only has to end. The values are checked before this
  // loop because it may change them.
  for (std::size_t length = 0; length < data.size(); ++length)
    dkDocImportForm(doc.get(), folder.write("cut.fdf", std::string_view(data).substr(0, length)), changed, refused);
  // Data without Fields is an error, unlike the empty Fields array that the import test below
  // takes.
  EXPECT_NE(dkDocImportForm(doc.get(), folder.write("b.fdf", "%FDF-1.2\n1 0 obj<</FDF<<>>>>endobj"), changed, refused),
            0);
  // A list that holds itself twice would have more fields than can be counted.
  const std::string rings =
      "%FDF-1.2\n1 0 obj<</FDF<</Fields 2 0 R>>>>endobj 2 0 obj[<</Kids 2 0 R>><</Kids 2 0 R>>]endobj";
  EXPECT_EQ(dkDocImportForm(doc.get(), folder.write("c.fdf", rings), changed, refused), 0);
  // The import sets the count anew, so the numbers of earlier calls are gone.
  EXPECT_FALSE(changed);
}

// The paths that the button would import are asked for first and handed to the run. The result is
// 0 when all went well.
static int press(DKDoc* doc, const DKDict* button) {
  return dkAcroFormExecuteActions(doc, button, dkAcroFormGetImportPaths(doc, button));
}

// A button could read any file of the user and send it in the same click.
TEST(FormActions, ImportTakesFilesBesideTheDocumentOnly) {
  const TempFolder folder, other;
  const auto doc = open(folder);
  DKDict* button = dkPageGetWidgets(dkDocGetPage(doc.get(), 0))[3];
  // The same file is in both folders, so a refusal can't come from a file that is missing.
  for (const TempFolder* each : {&folder, &other})
    each->write("data.fdf", "%FDF-1.2\n1 0 obj<</FDF<</Fields[]>>>>endobj");
  // The file may be named by itself or by its full path, as long as it is beside the document.
  // Neither a full path elsewhere nor one that climbs out with two dots is taken.
  const struct {
    std::string file;
    bool taken;
  } cases[] = {{"data.fdf", true},
               {folder.file("data.fdf"), true},
               {other.file("data.fdf"), false},
               {"../" + other.path().filename().string() + "/data.fdf", false}};
  for (const auto& each : cases) {
    ASSERT_EQ(dkAcroFormAddImportAction(doc.get(), button, each.file), 0);
    EXPECT_EQ(press(doc.get(), button) == 0, each.taken) << each.file;
  }
}

TEST(FormActions, ResetTakesTheFieldsThatItNames) {
  const TempFolder folder;
  const auto doc = open(folder);
  const auto widgets = dkPageGetWidgets(dkDocGetPage(doc.get(), 0));
  // Only b.name gets a default; the other fields show what a reset does without one.
  dkDictPut(widgets[1], DKN.DV, DKObj(dkStringCreate(doc->pool, "default")));
  ASSERT_EQ(dkAcroFormSetOn(doc.get(), widgets[3], true), 0);
  ASSERT_EQ(dkAcroFormAddResetAction(doc.get(), widgets[3], {u"b", u"list"}), 0);
  EXPECT_EQ(dkAcroFormGetActionKind(widgets[3]), DKFormAction::Reset);
  ASSERT_EQ(press(doc.get(), widgets[3]), 0);
  EXPECT_EQ(dkAcroFormGetValue(widgets[0]), u"one");
  EXPECT_EQ(dkAcroFormGetValue(widgets[1]), u"default") << "a name stands for the fields below it";
  // The list has no default, so nothing stays selected. The box was not named and stays on, though
  // it is the button that was pressed.
  EXPECT_TRUE(dkAcroFormGetSelectedIndexes(widgets[2]).empty());
  EXPECT_TRUE(dkAcroFormIsOn(doc.get(), widgets[3]));
  // Without names the action resets all fields, including the box that carries it.
  ASSERT_EQ(dkAcroFormAddResetAction(doc.get(), widgets[3]), 0);
  ASSERT_EQ(press(doc.get(), widgets[3]), 0);
  EXPECT_EQ(dkAcroFormGetValue(widgets[0]), u"");
  EXPECT_FALSE(dkAcroFormIsOn(doc.get(), widgets[3]));
}

TEST(FormActions, HideChangesOneBitAndFollowsTheChain) {
  const TempFolder folder;
  const auto doc = open(folder);
  const auto widgets = dkPageGetWidgets(dkDocGetPage(doc.get(), 0));
  // The number has two bits that have nothing to do with hiding, to show that they survive.
  dkDictPut(widgets[0], DKN.F, DKObj(0x204));
  dkDictPut(widgets[1], DKN.F, DKObj(DK_ANNOT_HIDDEN));
  ASSERT_EQ(dkAcroFormAddImportAction(doc.get(), widgets[3], "missing.fdf"), 0);
  EXPECT_NE(press(doc.get(), widgets[3]), 0);
  // The import action fails for want of its file; its dictionary is then turned into the first
  // action of the chain.
  DKDict* hide = dkDictGetDict(widgets[3], DKN.A);
  DKDict* show = dkDictCreate(doc.get(), doc->pool);
  for (DKDict* action : {hide, show}) dkDictPut(action, DKN.S, DKObj(dkNameCreate("Hide")));
  dkDictPut(hide, DKN.T, DKObj(dkStringCreate(doc->pool, "a b.name")));
  dkDictPut(hide, dkNameCreate("Next"), DKObj(show));
  // The second action leads back to the first, so the chain is a ring and the run has to end by
  // itself.
  dkDictPut(show, dkNameCreate("Next"), DKObj::Ref(hide->ref));
  // Without H an action hides, and with false it shows. The first names its target by the field's
  // full name, the second gives the widget itself.
  dkDictPut(show, DKN.H, DKObj(false));
  dkDictPut(show, DKN.T, DKObj(widgets[1]));
  ASSERT_EQ(press(doc.get(), widgets[3]), 0);
  // Hiding adds the bit for no view and keeps the rest. Showing takes away the hidden bit, which
  // was the only one here.
  EXPECT_EQ(dkDictGetInt(widgets[0], DKN.F), 0x204 | DK_ANNOT_NO_VIEW);
  EXPECT_EQ(dkDictGetInt(widgets[1], DKN.F), 0);
}

TEST(FormActions, SubmitSaysWhereAndHow) {
  const TempFolder folder;
  const auto doc = open(folder);
  DKDict* widget = dkPageGetWidgets(dkDocGetPage(doc.get(), 0))[3];
  // Each action takes the place of the one before, so the format that is read back is the latest.
  for (const DKFormFormat format : {DKFormFormat::FDF, DKFormFormat::XML, DKFormFormat::Query, DKFormFormat::PDF}) {
    ASSERT_EQ(dkAcroFormAddSubmitAction(doc.get(), widget, format, "https://example.org/?a=b"), 0);
    EXPECT_EQ(dkAcroFormGetSubmitFormat(widget), format);
  }
  EXPECT_EQ(dkAcroFormGetSubmitURL(widget), "https://example.org/?a=b");
  EXPECT_NE(dkAcroFormAddSubmitAction(doc.get(), widget, DKFormFormat::FDF, ""), 0);
  dkAcroFormRemoveAction(doc.get(), widget);
  EXPECT_EQ(dkAcroFormGetActionKind(widget), DKFormAction::None);
}

TEST(FormData, AValueThatAFieldCannotTakeKeepsNoOtherOut) {
  const TempFolder folder;
  const auto doc = open(folder);
  // The list has no item nowhere, neither as a value nor as a shown text. The import still returns
  // 0, counts the one field that was filled and names the other as refused.
  const char* data = "%FDF-1.2\n1 0 obj<</FDF<</Fields[<</T(b.name)/V(new)>><</T(list)/V(nowhere)>>]>>>>endobj";
  int filled = 0;
  std::vector<istr> refused;
  EXPECT_EQ(dkDocImportForm(doc.get(), folder.write("a.fdf", data), filled, refused), 0);
  EXPECT_EQ(filled, 1);
  EXPECT_EQ(refused, std::vector<istr>{u"list"});
}

TEST(FormData, FlatFormsKeepWhatTheyShowed) {
  const TempFolder folder;
  const auto doc = open(folder);
  DKPage* page = dkDocGetPage(doc.get(), 0);
  ASSERT_EQ(dkAcroFormSetValue(doc.get(), dkPageGetWidgets(page)[0], u"Seen"), 0);
  ASSERT_EQ(dkDocFlattenForm(doc.get(), nullptr), 0);
  EXPECT_TRUE(dkPageGetWidgets(page).empty());
  // The key itself has to go, not only the fields in it.
  EXPECT_FALSE(dkDictFind(doc->catalog, DKN.AcroForm));
  std::vector<const DKText*> texts;
  const DKGroup* root = dkPageGetContent(page)->root;
  for (const DKVisual* each = root; each; each = dkVisGetNextInTree(each, root))
    if (each->kind == DKVisualKind::Text) texts.push_back(static_cast<const DKText*>(each));
  // The file has no appearances, so they must be drawn before they can become part of the page.
  // The texts come in the order of the widgets; the list gives its rows x and y, and the box,
  // being off, adds nothing.
  EXPECT_EQ(dkTextsRead(texts).text, u"Seen two x y");
}
