// Properties of fields, groups of radio buttons, and copies.
#include <gtest/gtest.h>

#include "dkd/document/dkdocpages.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkfieldadd.h"
#include "dkd/form/dkfieldedit.h"
#include "dkd/object/dknames.h"

namespace {

// The document has two pages, so tests can tell a rule for one page from a rule for the whole
// document. The initialiser of doc runs before the constructor's body, which is why the body can
// already insert the second page.
class FieldEdit : public testing::Test {
 protected:
  FieldEdit() { dkDocInsertBlankPage(doc.get(), 1, 200, 200); }

  DKPage* page(int index) { return dkDocGetPage(doc.get(), index); }
  // Without join, a radio button begins a group of its own; with it, the new button goes into the
  // group of join. The check is an EXPECT because ASSERT works only in functions that return
  // nothing.
  DKDict* add(DKFieldKind kind, DKDict* join = nullptr, int on = 0) {
    DKDict* widget = dkPageAddWidget(page(on), {}, kind, {30, 10, 10, 50}, join);
    EXPECT_TRUE(widget);
    return widget;
  }
  static std::string name(const DKDict* widget) { return istrtoUTF8(dkFieldGetName(widget)); }

  std::unique_ptr<DKDoc> doc = dkDocCreate(200, 200);
};

}  // namespace

TEST_F(FieldEdit, NamesAreOnesOwn) {
  DKDict *town = add(DKFieldKind::Text), *street = add(DKFieldKind::Text);
  EXPECT_EQ(dkAcroFormSetFieldName(doc.get(), town, u"town"), 0);
  EXPECT_EQ(name(town), "town");
  // All three names are refused and change nothing: one in use, one with the period that separates
  // the parts of a full name, and an empty one. So street keeps the name it was made with.
  EXPECT_NE(dkAcroFormSetFieldName(doc.get(), street, u"town"), 0);
  EXPECT_NE(dkAcroFormSetFieldName(doc.get(), street, u"a.b"), 0);
  EXPECT_NE(dkAcroFormSetFieldName(doc.get(), street, u""), 0);
  EXPECT_EQ(name(street), "Text-1-2");
}

TEST_F(FieldEdit, RadioButtonsChangeTheirGroup) {
  DKDict* first = add(DKFieldKind::Radio);
  DKDict *second = add(DKFieldKind::Radio, first), *other = add(DKFieldKind::Radio);
  EXPECT_EQ(name(second), name(first));
  EXPECT_NE(name(other), name(first));
  // For a radio button this sets the name of its on state, which must differ within the group; the
  // field's name, shared by the group, stays.
  EXPECT_NE(dkAcroFormSetFieldName(doc.get(), second, u"Choice1"), 0) << "the first one has it";
  ASSERT_EQ(dkAcroFormSetOn(doc.get(), second, true), 0);
  // The second button is on, so the group's value has to follow its new state name. Reading it
  // through the first shows that the value belongs to the group.
  ASSERT_EQ(dkAcroFormSetFieldName(doc.get(), second, u"land"), 0);
  EXPECT_EQ(dkAcroFormGetValue(first), u"land");

  ASSERT_EQ(dkAcroFormMoveToRadioGroup(page(0), second, dkFieldGetName(other)), 0);
  EXPECT_EQ(name(second), name(other));
  // The button that was on has left, so its old group falls back to Off.
  EXPECT_EQ(dkAcroFormGetValue(first), u"Off");
  ASSERT_EQ(dkAcroFormSetOn(doc.get(), second, true), 0);
  EXPECT_FALSE(dkAcroFormIsOn(doc.get(), other));
  // The last one of a group takes it along.
  ASSERT_EQ(dkAcroFormMoveToRadioGroup(page(0), first, u"way"), 0);
  EXPECT_EQ(dkPageGetAcroFormRadioGroups(page(0)), (std::vector<istr>{u"way", dkFieldGetName(other)}));
  // Two groups, two fields: first was alone, so its move leaves no empty field behind.
  EXPECT_EQ(dkArrayGetCount(dkDictGetArray(dkDictGetDict(doc->catalog, DKN.AcroForm), DKN.Fields)), 2u);
}

TEST_F(FieldEdit, CopiesHaveNamesOfTheirOwn) {
  DKDict *text = add(DKFieldKind::Text), *radio = add(DKFieldKind::Radio);
  ASSERT_EQ(dkAcroFormSetValue(doc.get(), text, u"Oslo"), 0);
  const DKFieldCopy copiedText = dkAcroFormCopyWidgetDict(doc.get(), text);
  const DKFieldCopy copiedRadio = dkAcroFormCopyWidgetDict(doc.get(), radio);
  const DKDict* copy = dkDocPasteWidget(page(0), copiedText, {100, 100});
  ASSERT_TRUE(copy);
  EXPECT_EQ(name(copy), "Text-1-2");
  EXPECT_EQ(dkAcroFormGetValue(copy), u"Oslo");
  Rect rect;
  ASSERT_TRUE(dkAnnotGetRect(copy, rect));
  // The given point is the middle of the copy. The widget measures 30 - 10 = 20 by 50 - 10 = 40,
  // which gives 100 + 10, 100 - 20, 100 - 10 and 100 + 20.
  EXPECT_TRUE(rectEqual(rect, {110, 80, 90, 120}));

  DKDict *here = dkDocPasteWidget(page(0), copiedRadio, {100, 100}),
         *there = dkDocPasteWidget(page(1), copiedRadio, {100, 100});
  ASSERT_TRUE(here && there);
  // On its own page the copy joins the group, but with another on state, so that the two can be
  // told apart.
  EXPECT_EQ(name(here), name(radio));
  EXPECT_NE(dkAcroFormGetOnState(doc.get(), here), dkAcroFormGetOnState(doc.get(), radio));
  EXPECT_NE(name(there), name(radio)) << "on another page it begins a group";
  const auto target = dkDocCreate(200, 200);
  // The copies must hold all they need by themselves. From here on page() can't be used, as doc is
  // empty.
  doc.reset();
  EXPECT_TRUE(dkDocPasteWidget(dkDocGetPage(target.get(), 0), copiedText, {100, 100})) << "without its document";
}

TEST_F(FieldEdit, DefaultsAreItemsAsTheyAreSent) {
  DKDict* list = add(DKFieldKind::List);
  EXPECT_TRUE(dkAcroFormSetOptions(doc.get(), list, {{u"Oslo", u"o"}, {u"Rome", u"r"}}));
  // The result says whether something changed, so the same items a second time give false.
  EXPECT_FALSE(dkAcroFormSetOptions(doc.get(), list, {{u"Oslo", u"o"}, {u"Rome", u"r"}}));
  EXPECT_TRUE(dkAcroFormSetDefaultValue(doc.get(), list, u"Rome"));
  // DV holds the value that is sent, r, while the setter takes and the getter returns the shown
  // text, Rome.
  EXPECT_EQ(dkFieldGetValues(list, DKN.DV), std::vector<istr>{u"r"});
  EXPECT_EQ(dkAcroFormGetDefaultValue(list), u"Rome");
}
