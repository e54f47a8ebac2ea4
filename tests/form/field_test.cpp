// Fields are filled in, and all their widgets show it.
#include <gtest/gtest.h>

#include "dkd/file/dkstream.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkfield.h"
#include "dkd/form/dkfieldadd.h"
#include "dkd/form/dkfieldlook.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dksave.h"
#include "global/vnkerror.h"
#include "tests/support/drawnpage.h"
#include "tests/support/tempfolder.h"

namespace {

// A page of 200 by 100 points with these fields, which are objects 5 and up.
class Form {
 public:
  // Objects are numbered from 5 in the order given, and the references in them rely on it. The
  // defaults fit two widgets that are fields themselves; a test with parents or more fields must
  // name its own lists. The form's /DA applies where a field has none.
  explicit Form(const std::vector<std::string>& objects, const std::string& annots = "5 0 R 6 0 R",
                const std::string& form = "/Fields[5 0 R 6 0 R]") {
    PdfBuilder pdf = PdfBuilder::Page("");
    pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/AcroForm<<" + form + "/DA(/Helv 12 Tf 0 0 1 rg)>>>>");
    pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Annots[" + annots + "]>>");
    for (const std::string& object : objects) pdf.Add(object);
    EXPECT_EQ(dkDocOpen(folder_.write("form.pdf", pdf.File()), {}, doc_), 0);
  }
  DKDoc* doc() const { return doc_.get(); }
  DKDict* field(int number) const {
    return dkDocGetObj(doc(), dkRefMake(static_cast<std::uint32_t>(number), 0)).asDict();
  }
  // Saves and reads back, so that a test sees what is in the file. Pointers into the old document
  // are dead afterwards and must be fetched again. If a step fails, only this method ends, and the
  // test goes on with the old document.
  void Reopen() {
    ASSERT_EQ(dkDocSave(doc(), folder_.file("saved.pdf")), 0);
    std::unique_ptr<DKDoc> saved;
    ASSERT_EQ(dkDocOpen(folder_.file("saved.pdf"), {}, saved), 0);
    doc_ = std::move(saved);
  }
  std::vector<DKDict*> widgets() const { return dkPageGetWidgets(dkDocGetPage(doc(), 0)); }

 private:
  // Stands before doc_, so that the document is closed before the folder goes.
  TempFolder folder_;
  std::unique_ptr<DKDoc> doc_;
};

const std::string kLeft = "/Subtype/Widget/Rect[0 0 100 100]", kRight = "/Subtype/Widget/Rect[100 0 200 100]";

}  // namespace

TEST(Fields, ATextStandsInTheFieldAndInAllItsWidgets) {
  // Objects 5 and 6 are widgets of field 7, whose parent 8 gives the first part of the name.
  // Widget 6 starts with a value of its own and the field with a rich text; both would go on
  // saying "old" if only the field's /V were written.
  Form form({"<<" + kLeft + "/Parent 7 0 R>>", "<<" + kRight + "/Parent 7 0 R/V(old)>>",
             "<</FT/Tx/T(town)/Parent 8 0 R/RV(<p>old</p>)/Kids[5 0 R 6 0 R]>>", "<</T(person)/Kids[7 0 R]>>"},
            "5 0 R 6 0 R", "/Fields[8 0 R]");
  EXPECT_EQ(dkFieldGetName(form.field(5)), u"person.town");
  EXPECT_EQ(dkFieldGetWidgets(form.doc(), form.field(6)).size(), 2u);
  ASSERT_EQ(dkAcroFormSetValue(form.doc(), form.field(6), u"Łódź (PL)\nII"), 0);
  form.Reopen();
  const auto widgets = form.widgets();
  ASSERT_EQ(widgets.size(), 2u);
  for (const DKDict* widget : widgets) {
    EXPECT_EQ(dkAcroFormGetValue(widget), u"Łódź (PL)\nII");
    EXPECT_FALSE(dkDictFind(widget, DKN.V));
    EXPECT_TRUE(dkDictGet(dkDictGetDict(widget, DKN.AP), DKN.N).asStream());
  }
  EXPECT_FALSE(dkDictFind(dkDictGetDict(widgets[0], DKN.Parent), DKN.RV));
  EXPECT_NE(dkAcroFormSetSelectedIndexes(form.doc(), widgets[0], {0}), 0) << "a text has no items";
}

TEST(Fields, FieldsOfOneNameAreOne) {
  Form form({"<<" + kLeft + "/FT/Tx/T(a)>>", "<<" + kRight + "/FT/Tx/T(a)>>"});
  ASSERT_EQ(dkAcroFormSetValue(form.doc(), form.field(5), u"Oslo"), 0);
  EXPECT_EQ(dkAcroFormGetValue(form.field(6)), u"Oslo");
}

TEST(Fields, WidgetsThatTheFormDoesNotKnowAreFieldsToo) {
  // Annots lists 5 twice and the form lists no field. The widget must be found once only, and the
  // one without a name must not share its value with the other.
  Form form({"<<" + kLeft + "/FT/Tx/T(a)>>", "<<" + kRight + "/FT/Tx>>"}, "5 0 R 6 0 R 5 0 R", "");
  EXPECT_EQ(form.widgets().size(), 2u);
  EXPECT_EQ(dkAcroFormSetValue(form.doc(), form.field(6), u"Oslo"), 0);
  EXPECT_EQ(dkAcroFormGetValue(form.field(5)), u"");
}

TEST(Fields, TabGoesByRowsOrColumnsWhereThePageSaysSo) {
  const auto at = [](const char* name, const char* rect) {
    return std::string("<</Subtype/Widget/FT/Tx/T(") + name + ")/Rect[" + rect + "]>>";
  };
  const std::string all = "5 0 R 6 0 R 7 0 R 8 0 R";
  // b stands 2 points higher than a, and rows must still take a first: R gives a b c d. C goes
  // down the left column and then the right, a c b d. Otherwise the order in Annots stays, which
  // is d b c a.
  Form form({at("d", "60 10 90 30"), at("b", "60 52 90 70"), at("c", "10 10 40 30"), at("a", "10 50 40 68")}, all,
            "/Fields[" + all + "]");
  for (const auto& [order, names] : {std::pair{"", u"dbca"}, {"R", u"abcd"}, {"C", u"acbd"}}) {
    dkDictPut(dkDocGetPage(form.doc(), 0)->dict, dkNameCreate("Tabs"), DKObj(dkNameCreate(order)));
    istr found;
    for (const DKDict* widget : form.widgets()) found += dkFieldGetName(widget);
    EXPECT_EQ(found, names) << order;
  }
}

TEST(Fields, RadioButtonsGoOffWhenAnotherGoesOn) {
  // The string stops where each button adds the name of its own state. All states share object 8,
  // so the last check can tell that a look was not replaced.
  const std::string looks = "/AP<</N<</Off 8 0 R/";
  Form form({"<<" + kLeft + "/Parent 7 0 R/AS/Off" + looks + "one 8 0 R>>>>>>",
             "<<" + kRight + "/Parent 7 0 R/AS/two" + looks + "two 8 0 R>>>>>>",
             "<</FT/Btn/Ff 32768/T(r)/V/two/Kids[5 0 R 6 0 R]>>", "<</BBox[0 0 1 1]/Length 0>>\nstream\n\nendstream"},
            "5 0 R 6 0 R", "/Fields[7 0 R]");
  DKDict *one = form.field(5), *two = form.field(6);
  EXPECT_EQ(dkAcroFormSetOn(form.doc(), one, false), 0);
  EXPECT_TRUE(dkAcroFormIsOn(form.doc(), two)) << "it was off, and is no reason for another to go off";
  EXPECT_EQ(dkAcroFormSetOn(form.doc(), one, true), 0);
  EXPECT_TRUE(dkAcroFormIsOn(form.doc(), one));
  EXPECT_FALSE(dkAcroFormIsOn(form.doc(), two));
  EXPECT_EQ(dkAcroFormGetValue(two), u"one");
  EXPECT_EQ(dkRefNumber(dkDictFind(dkDictGetDict(dkDictGetDict(one, DKN.AP), DKN.N), dkNameCreate("one"))->ref), 8u)
      << "the marks of others stay";
}

TEST(Fields, BoxesWithoutLooksGetThemWithTheirFirstMark) {
  Form form({"<<" + kLeft + "/FT/Btn/T(a)>>", "<<" + kRight + "/FT/Btn/Ff 32768/T(b)>>"});
  // Drawn before the first mark. Switching off again must come back to this page, within a small
  // tolerance, although looks have been made in between.
  const DrawnPage before(form.doc(), 1);
  for (const int number : {5, 6}) ASSERT_EQ(dkAcroFormSetOn(form.doc(), form.field(number), true), 0);
  const DrawnPage marked(form.doc(), 1);
  EXPECT_NE(marked.At(50, 50), before.At(50, 50));
  EXPECT_EQ(marked.At(150, 50), "000000");
  for (const int number : {5, 6}) ASSERT_EQ(dkAcroFormSetOn(form.doc(), form.field(number), false), 0);
  EXPECT_LE(DrawnPage(form.doc(), 1).Difference(before), 2);
}

// Some writers name the states of a box and draw none of them; most say how it is to look.
TEST(Fields, BoxesAndButtonsWithoutLooksShowWhatTheyAreMeantToShow) {
  const std::string own = "/MK<</BG[1 1 0]/BC[1 0 0]/CA(u)>>/BS<</W 10>>";
  // Yes and Off are empty dictionaries and not streams, so the box has names for its states and
  // nothing to draw. Flag 65536 makes the other a push button.
  Form form({"<<" + kLeft + "/FT/Btn/T(a)" + own + "/AP<</N<</Yes<<>>/Off<<>>>>>>>>",
             "<<" + kRight + "/FT/Btn/Ff 65536/T(b)" + own + ">>"});
  const DrawnPage before(form.doc(), 1);
  EXPECT_EQ(before.At(50, 50), "FFFF00");
  // The frame is 10 wide and the widget ends at y 100, so 94 lies inside the frame.
  EXPECT_EQ(before.At(150, 94), "FF0000") << "the frame of the push button";
  ASSERT_EQ(dkAcroFormSetOn(form.doc(), form.field(5), true), 0);
  EXPECT_EQ(DrawnPage(form.doc(), 1).At(50, 50), "000000") << "a diamond";
  EXPECT_EQ(dkAcroFormGetOnState(form.doc(), form.field(5))->view(), "Yes");
  // Clear buttons lie over things that are drawn already.
  Form clear({"<<" + kLeft + "/FT/Btn/Ff 65536/T(a)>>", "<<" + kRight + "/FT/Btn/Ff 65536/T(b)/TU(www.example.org)>>"});
  const DrawnPage drawn(clear.doc(), 1);
  EXPECT_EQ(drawn.At(3, 50), "FFFFFF");
  EXPECT_EQ(dkFieldGetWebAddress(clear.field(6)), "www.example.org");
  EXPECT_EQ(dkFieldGetWebAddress(clear.field(5)), "");
}

// A form that left its looks to readers has them all from its first value on, and shows what it showed before.
TEST(Fields, ButtonsWithoutLooksStayClearWhenOthersAreFilledIn) {
  Form form({"<<" + kLeft + "/FT/Tx/T(a)>>", "<<" + kRight + "/FT/Btn/Ff 65536/T(b)>>"});
  dkDictPut(dkDictGetDict(form.doc()->catalog, DKN.AcroForm), dkNameCreate("NeedAppearances"), DKObj(true));
  ASSERT_EQ(dkAcroFormSetValue(form.doc(), form.field(5), u"words"), 0);
  EXPECT_NE(dkDictGetDict(form.field(5), DKN.AP), nullptr);
  EXPECT_EQ(dkDictGetDict(form.field(6), DKN.AP), nullptr);
}

// As LaTeX writes them: the form leaves its looks to readers, and the marks that it has are none.
TEST(Fields, ButtonsOfAChoiceWithoutAStateAreSeen) {
  // Flag 49152 is 32768 for a radio button and 16384 for one that can't be clicked off. The
  // widgets have no /AS, and the looks they name are empty, so the colours must come from /MK.
  const std::string own = "/FT/Btn/Ff 49152/MK<</BC[1 0 0]/BG[1 1 0]/CA(H)>>/BS<</W 10>>/AP<</N<</";
  Form form({"<<" + kLeft + "/T(a)" + own + "one 7 0 R>>>>>>", "<<" + kRight + "/T(b)" + own + "two 7 0 R>>>>>>",
             "<</Type/XObject/Subtype/Form/BBox[0 0 1 1]/Length 0>>stream\n\nendstream"});
  dkDictPut(dkDictGetDict(form.doc()->catalog, DKN.AcroForm), dkNameCreate("NeedAppearances"), DKObj(true));
  EXPECT_EQ(DrawnPage(form.doc(), 1).At(50, 50), "FFFF00");
  ASSERT_EQ(dkAcroFormSetOn(form.doc(), form.field(5), true), 0);
  const DrawnPage marked(form.doc(), 1);
  EXPECT_EQ(marked.At(50, 50), "000000");
  EXPECT_EQ(marked.At(150, 50), "FFFF00");
  // Both are one choice, of which the form lists the first only.
  for (const int number : {5, 6})
    dkDictPut(form.field(number), DKN.T, DKObj(dkStringCreateText(form.doc()->pool, u"c")));
  DKArray* fields = dkDictGetArray(dkDictGetDict(form.doc()->catalog, DKN.AcroForm), DKN.Fields);
  // Shortens the array in place, so that the second button can only be found on the page. The
  // document does not see such a direct write and is told of it next.
  fields->count = 1;
  dkDocSetModified(form.doc());
  // 6 goes on first, so that 5 has to switch off a button the form does not list.
  for (const int number : {6, 5}) ASSERT_EQ(dkAcroFormSetOn(form.doc(), form.field(number), true), 0);
  EXPECT_TRUE(dkAcroFormIsOn(form.doc(), form.field(5)));
  EXPECT_FALSE(dkAcroFormIsOn(form.doc(), form.field(6)));
}

TEST(Fields, ItemsAreChosenByTheirPlaces) {
  // Each pair is the stored value and the shown text. Two items show "same", so only their places
  // tell them apart: with 1 and 2 chosen a reader sees "same" and "three", while /V begins with
  // the stored "2".
  const std::string items = "/Opt[[(1)(same)][(2)(same)](three)]";
  // 2097152 lets the list take more than one item; 393216 is 131072 for a combo box and 262144 for
  // one that takes typed text.
  Form form({"<<" + kLeft + "/FT/Ch/Ff 2097152/T(list)" + items + ">>",
             "<<" + kRight + "/FT/Ch/Ff 393216/T(combo)" + items + ">>"});
  DKDict *list = form.field(5), *combo = form.field(6);
  ASSERT_EQ(dkAcroFormSetSelectedIndexes(form.doc(), list, {2, 1}), 0);
  EXPECT_EQ(dkAcroFormGetSelectedIndexes(list), (std::vector{1, 2}));
  EXPECT_EQ(dkAcroFormGetValue(list), u"same\nthree");
  EXPECT_EQ(dkArrayGet(dkDictGetArray(list, DKN.V), 0).asString(), "2");
  EXPECT_NE(dkAcroFormSetSelectedIndexes(form.doc(), list, {3}), 0);
  EXPECT_NE(dkAcroFormSetValue(form.doc(), list, u"four"), 0);
  EXPECT_EQ(dkAcroFormGetSelectedIndexes(list).size(), 2u) << "a refused value changes nothing";
  EXPECT_NE(dkAcroFormSetSelectedIndexes(form.doc(), combo, {0, 1}), 0);
  ASSERT_EQ(dkAcroFormSetValue(form.doc(), combo, u"four"), 0) << "it takes free texts";
  EXPECT_TRUE(dkAcroFormGetSelectedIndexes(combo).empty());
  ASSERT_EQ(dkAcroFormSetValue(form.doc(), combo, u"three"), 0);
  EXPECT_EQ(dkAcroFormGetSelectedIndexes(combo), std::vector{2});
}

TEST(Fields, ListsSayWhatTheyWereScrolledTo) {
  std::string items = "/Opt[";
  for (int i = 0; i < 20; ++i) items += "(" + std::to_string(i) + ")";
  Form form({"<<" + kLeft + "/FT/Ch/T(list)/DA(/Helv 10 Tf 0 g)" + items + "]>>"});
  DKDict* list = form.field(5);
  ASSERT_EQ(dkAcroFormSetSelectedIndexes(form.doc(), list, {18}), 0);
  const int seen = dkFieldGetRows(form.doc(), list).seen;
  // /TI is the first row in sight. Item 18 scrolls the list to its end, so with 8 rows in sight
  // /TI would be 20 - 8 = 12. With 2 rows it would be 18, the item itself, and the test could not
  // tell the two apart.
  ASSERT_GT(seen, 2);
  EXPECT_EQ(dkDictGetInt(list, dkNameCreate("TI")), 20 - seen);
  ASSERT_EQ(dkAcroFormSetSelectedIndexes(form.doc(), list, {3}), 0);
  EXPECT_EQ(dkDictGetInt(list, dkNameCreate("TI")), 3);
}

TEST(Fields, TextsStandUprightInTurnedFields) {
  // The left look is made by setting the value, the right one when the page is drawn, and both
  // must agree. Turned by 90 degrees the text runs upwards from the lower edge, so there may be no
  // ink above the middle.
  Form form({"<<" + kLeft + "/FT/Tx/T(a)/DA(/Helv 40 Tf 0 0 1 rg)/MK<</R 90>>>>",
             "<<" + kRight + "/FT/Tx/T(b)/DA(/Helv 40 Tf 0 0 1 rg)/MK<</R 90>>/V(II)>>"});
  ASSERT_EQ(dkAcroFormSetValue(form.doc(), form.field(5), u"II"), 0);
  const DrawnPage page(form.doc(), 1);
  int inked = 0;
  for (int y = 0; y < 100; ++y) {
    EXPECT_EQ(page.At(50.5, y + 0.5), page.At(150.5, y + 0.5)) << "stored as it is drawn";
    inked += page.At(50.5, y + 0.5) != "FFFFFF";
    EXPECT_TRUE(y <= 50 || page.At(50.5, y + 0.5) == "FFFFFF") << "the text begins below";
  }
  EXPECT_GT(inked, 5);
}

// A font that gets more letters changes all texts in it, and with them what somebody has signed.
TEST(Fields, ThatWereSignedShareNoFontWithLaterOnes) {
  // Gives the first font of a widget's look, or null. Two widgets share a font if this is the same
  // dictionary in memory, so the results are compared as pointers.
  const auto fontOf = [](const DKDict* widget) {
    const DKStream* look = dkDictGet(dkDictGetDict(widget, DKN.AP), DKN.N).asStream();
    const DKDict* fonts = look ? dkDictGetDict(dkDictGetDict(look->dict, DKN.Resources), DKN.Font) : nullptr;
    return fonts && fonts->begin() != fonts->end() ? dkDictGetDict(fonts, fonts->begin()->key) : nullptr;
  };
  for (const bool isSigned : {false, true}) {
    Form form({"<<" + kLeft + "/FT/Tx/T(one)>>", "<<" + kRight + "/FT/Tx/T(two)>>"});
    ASSERT_EQ(dkAcroFormSetValue(form.doc(), form.widgets()[0], u"\u0416"), 0);
    // The widgets must be fetched after this, as it replaces the document.
    form.Reopen();
    const std::vector<DKDict*> widgets = form.widgets();
    if (isSigned) {
      // No real signature: a /V with a /ByteRange is enough here for the form to count as signed.
      DKDict* signature = dkDictCreate(form.doc(), form.doc()->pool);
      dkDictPut(signature, DKN.ByteRange, DKObj(dkArrayCreate(form.doc(), form.doc()->pool)));
      DKDict* field = dkDictCreate(form.doc(), form.doc()->pool);
      dkDictPut(field, DKN.V, DKObj(signature));
      dkArrayAppend(dkDictGetArray(dkDictGetDict(form.doc()->catalog, DKN.AcroForm), DKN.Fields), DKObj(field));
    }
    ASSERT_EQ(dkAcroFormSetValue(form.doc(), widgets[1], u"\u0429"), 0);
    // Without this, two missing fonts would be equal and pass for a shared one.
    ASSERT_TRUE(fontOf(widgets[0]));
    EXPECT_EQ(fontOf(widgets[0]) == fontOf(widgets[1]), !isSigned);
  }
}

TEST(Fields, HostileFormsAreFilledInToo) {
  std::string many = "/Opt[";
  for (int i = 0; i < 300'000; ++i) many += "(x)";
  // Flag 16777216 splits the field into as many cells as /MaxLen says, here a billion, so work per
  // cell needs a limit. Font size, border width and turn are far out of range too.
  const std::string huge =
      "/MaxLen 1000000000/Ff 16777216/DA(/Helv 1000000000 Tf)/MK<</R 77777777777/BC[0]>>/BS<</W 1e9>>";
  // Fields 5 and 6 are each other's parent and child, and 8 is its own, so walks up or down must
  // come to an end. The lists also hold duplicates, a null, the page and the catalog, and /I holds
  // places that don't exist.
  Form form({"<<" + kLeft + "/FT/Tx/Parent 6 0 R/Kids[6 0 R 5 0 R]/T(a)" + huge + ">>",
             "<<" + kRight + "/FT/Tx/Parent 5 0 R/Kids[5 0 R]/T(b)/Rect[5 5 5 5]>>",
             "<<" + kLeft + "/FT/Ch/T(c)/V[(x)(x)(x)(y)]/I[-1 9999999999 7 7]" + many + "]>>",
             "<</Subtype/Widget/FT/Tx/T(d)/Rect[0 0 1e30 1e30]/Parent 8 0 R/Kids 8 0 R>>"},
            "5 0 R 6 0 R 7 0 R 8 0 R 5 0 R null 3 0 R", "/Fields[5 0 R 6 0 R 7 0 R 8 0 R 8 0 R 1 0 R]");
  for (DKDict* widget : form.widgets()) {
    const bool list = dkAcroFormGetKind(widget) == DKFieldKind::List;
    EXPECT_EQ(list ? dkAcroFormSetSelectedIndexes(form.doc(), widget, {299'999})
                   : dkAcroFormSetValue(form.doc(), widget, u"Oslo"),
              0);
  }
  EXPECT_TRUE(DrawnPage(form.doc(), 1).ok());
  form.Reopen();
}

TEST(NewFields, OfEveryKindAreInTheFormAndCanBeFilledIn) {
  const TempFolder folder;
  auto doc = dkDocCreate(200, 200);
  DKPage* page = dkDocGetPage(doc.get(), 0);
  dkPageSetRotation(page, 1);
  using enum DKFieldKind;
  double at = 0;
  // This order gives the indexes used below: 1 is the check box and 3 the text.
  for (const DKFieldKind kind : {Button, CheckBox, Radio, Text, Combo, List}) {
    // The rectangle goes top, left, bottom, right, so each field is 20 high with 5 between them.
    const DKDict* widget = dkPageAddWidget(page, {}, kind, {at + 20, 10, at, 80});
    ASSERT_TRUE(widget);
    EXPECT_EQ(dkAcroFormGetKind(widget), kind);
    at += 25;
  }
  // Top equals bottom, so the field has no height and is refused. It also uses up no name: one
  // text stands on the page, and the next is number 2.
  EXPECT_FALSE(dkPageAddWidget(page, {}, Text, {10, 10, 10, 20}));
  EXPECT_EQ(dkPageGetNewFieldName(page, Text), u"Text-1-2");
  ASSERT_EQ(dkDocSave(doc.get(), folder.file("a.pdf")), 0);
  ASSERT_EQ(dkDocOpen(folder.file("a.pdf"), {}, doc), 0);
  // Opening has replaced the document, so the old page pointer must not be used again.
  page = dkDocGetPage(doc.get(), 0);
  const auto widgets = dkPageGetWidgets(page);
  ASSERT_EQ(widgets.size(), 6u);
  EXPECT_EQ(dkArrayGetCount(dkDictGetArray(dkDictGetDict(doc->catalog, DKN.AcroForm), DKN.Fields)), 6u);
  const DrawnPage before(doc.get(), 1);
  EXPECT_EQ(dkAcroFormSetOn(doc.get(), widgets[1], true), 0);
  EXPECT_GT(DrawnPage(doc.get(), 1).Difference(before), 100);
  EXPECT_EQ(dkAcroFormSetValue(doc.get(), widgets[3], u"Øre"), 0);
}

TEST(NewFields, LeaveTheTextsOfOthersAsTheyWere) {
  Form form({"<<" + kLeft + "/FT/Tx/T(a)/DA(/Helv 60 Tf 0 g)>>", "<<" + kRight + "/FT/Btn/T(b)/Ff 65536>>"});
  // The euro sign is not ASCII, so a new field that changed the form's font or its encoding would
  // show at this size of 60.
  ASSERT_EQ(dkAcroFormSetValue(form.doc(), form.field(5), u"€"), 0);
  const DrawnPage before(form.doc(), 1);
  DKPage* page = dkDocGetPage(form.doc(), 0);
  ASSERT_TRUE(dkPageAddWidget(page, {}, DKFieldKind::Text, {20, 110, 10, 120}));
  form.Reopen();
  EXPECT_LE(DrawnPage(form.doc(), 1).Difference(before), 2);
}

TEST(NewFields, ThatCannotBeMadeStayOutOfTheForm) {
  const auto doc = dkDocCreate(200, 200);
  NewFieldProps props;
  props.checkChar = '?';
  // The mark ? is refused for a radio button, and the form must not keep a half-made field.
  EXPECT_FALSE(dkPageAddWidget(dkDocGetPage(doc.get(), 0), props, DKFieldKind::Radio, {20, 0, 0, 20}));
  EXPECT_EQ(dkArrayGetCount(dkDictGetArray(dkDictGetDict(doc->catalog, DKN.AcroForm), DKN.Fields)), 0u);
}

TEST(NewFields, RadioButtonsJoinAGroupAndLeaveIt) {
  const auto doc = dkDocCreate(200, 200);
  DKPage* page = dkDocGetPage(doc.get(), 0);
  NewFieldProps props;
  DKDict* first = dkPageAddWidget(page, props, DKFieldKind::Radio, {20, 0, 0, 20});
  // first names the group to join. With its own default mark and these five there are six buttons,
  // and the state names count on, so the last one is Choice6.
  for (const char mark : {'4', 'n', 'u', '8', 'H'}) {
    props.checkChar = mark;
    ASSERT_TRUE(dkPageAddWidget(page, props, DKFieldKind::Radio, {20, 30, 0, 50}, first)) << mark;
  }
  const auto group = dkFieldGetWidgets(doc.get(), first);
  ASSERT_EQ(group.size(), 6u);
  EXPECT_EQ(dkAcroFormGetOnState(doc.get(), group[5])->view(), "Choice6");
  ASSERT_EQ(dkAcroFormSetOn(doc.get(), group[5], true), 0);
  ASSERT_EQ(dkAcroFormSetOn(doc.get(), group[1], true), 0);
  EXPECT_FALSE(dkAcroFormIsOn(doc.get(), group[5]));
  DKDict* form = dkDictGetDict(doc->catalog, DKN.AcroForm);
  // /CO, the order of calculation, refers to the group's field too. When the last button goes, the
  // field must leave both lists.
  DKArray* order = dkDictMakeArray(form, dkNameCreate("CO"));
  dkArrayAppend(order, DKObj::Ref(dkDictGetDict(first, DKN.Parent)->ref));
  for (DKDict* button : group) ASSERT_EQ(dkPageRemoveAcroForm(page, button), 0);
  EXPECT_EQ(dkArrayGetCount(dkDictGetArray(form, DKN.Fields)), 0u);
  EXPECT_EQ(order->count, 0u) << "it would keep the field in the file";
  EXPECT_TRUE(dkPageGetWidgets(page).empty());
}
