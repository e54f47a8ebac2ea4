// Layers: what the file says about them, switching them, and lists that mean harm.
#include <gtest/gtest.h>

#include "dkd/document/dkdoc.h"
#include "dkd/form/dklayer.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dksave.h"
#include "global/vnkfile.h"
#include "tests/support/pdfbuilder.h"

namespace {

// Groups A, B and C are the objects 5 to 7; `more` are the objects from 8 on.
std::unique_ptr<DKDoc> open(const std::string& configuration, const std::vector<std::string>& more = {}) {
  // The configuration goes into the default one, D. The three groups follow as the next objects,
  // so the numbers used in the tests depend on this order.
  PdfBuilder pdf = PdfBuilder::Page("");
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[5 0 R 6 0 R 7 0 R]/D<<" + configuration + ">>>>>>");
  for (const char* name : {"A", "B", "C"}) pdf.Add("<</Type/OCG/Name(" + std::string(name) + ")>>");
  for (const std::string& each : more) pdf.Add(each);
  std::unique_ptr<DKDoc> doc;
  EXPECT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
  return doc;
}

// The reference is followed to the object itself; the result is null if that is no dictionary.
DKDict* object(DKDoc* doc, int number) {
  return dkDocResolve(doc, DKObj::Ref(dkRefMake(static_cast<std::uint32_t>(number), 0))).asDict();
}

// "Maps(A(B C))" for the heading Maps with A below it, and B and C below A.
std::string shape(DKDoc* doc) {
  std::string text;
  int level = 0;
  for (const DKLayer& each : dkDocGetLayers(doc)) {
    for (; level < each.level; ++level) text += '(';
    for (; level > each.level; --level) text += ')';
    // A space separates neighbours, but none goes in front of the first name or right after an
    // opening bracket.
    if (!text.empty() && text.back() != '(') text += ' ';
    text += istrtoUTF8(each.name);
  }
  return text + std::string(static_cast<std::size_t>(level), ')');
}

std::string onOnes(DKDoc* doc) {
  std::string text;
  // Object 5 + i is group A + i, so the letters come in the order of the groups, whatever the
  // file's lists say.
  for (int i = 0; i < 3; ++i) {
    if (dkLayerIsVisible(doc, object(doc, 5 + i))) text += static_cast<char>('A' + i);
  }
  return text;
}

}  // namespace

TEST(Layers, AreListedAsTheFileOrdersThem) {
  // A string at the start of an array is a heading for the rest, and an array after a group goes
  // below that group. Numbers, null and strings elsewhere are skipped. An empty order lists
  // nothing, while one that is no array falls back to all groups.
  const struct {
    const char *order, *shape;
  } cases[] = {
      {"[(Maps) 5 0 R [6 0 R 7 0 R]]", "Maps(A(B C))"},
      {"[[(One) 5 0 R 6 0 R] [(Two) 7 0 R]]", "One(A B) Two(C)"},
      {"[7 0 R 3 (text) null [[5 0 R]] 6 0 R]", "C(A) B"},
      {"[5 0 R 8 0 R]", "A OCMD"},
      {"9 0 R", "A(B)"},  // the array holds itself
      {"[]", ""},
      {"/None", "A B C"},
  };
  for (const auto& each : cases) {
    const auto doc =
        open(std::string("/Order ") + each.order, {"<</Type/OCMD/OCGs 5 0 R>>", "[5 0 R 9 0 R [6 0 R 9 0 R]]"});
    EXPECT_EQ(shape(doc.get()), each.shape) << each.order;
  }
}

TEST(Layers, ListsOfAnyDepthAreReadAsFarAsIsSane) {
  std::string order;
  // Each array adds one group and one level, so the number of layers tells how deep the reader
  // went before it stopped.
  for (int i = 0; i < 400; ++i) order += "[5 0 R ";
  const auto doc = open("/Order " + order + std::string(400, ']'));
  EXPECT_LE(dkDocGetLayers(doc.get()).size(), 101u);
}

TEST(Layers, StartAsTheFileSays) {
  // Groups are on unless the base state is OFF. Unchanged counts as on, and a group in both lists
  // is off. Lists may be nested.
  const struct {
    const char *configuration, *on;
  } cases[] = {
      {"", "ABC"},
      {"/BaseState/OFF/ON[5 0 R]", "A"},
      {"/BaseState/OFF/ON[[5 0 R [7 0 R]]]", "AC"},
      {"/BaseState/Unchanged/OFF[6 0 R]", "AC"},
      {"/ON[5 0 R 6 0 R]/OFF[6 0 R]", "AC"},
  };
  for (const auto& each : cases) EXPECT_EQ(onOnes(open(each.configuration).get()), each.on) << each.configuration;
}

TEST(Layers, MembershipsFollowTheirGroups) {
  // A is on and B is off. Without a P, one group that is on is enough. VE is an expression: A and
  // not B is true, B or not A is false.
  const struct {
    const char* membership;
    bool visible;
  } cases[] = {
      {"/OCGs[5 0 R 6 0 R]", true},
      {"/OCGs[5 0 R 6 0 R]/P/AllOn", false},
      {"/OCGs[5 0 R 6 0 R]/P/AnyOff", true},
      {"/OCGs[5 0 R 6 0 R]/P/AllOff", false},
      {"/OCGs 6 0 R", false},
      {"/OCGs 6 0 R/P/AllOff", true},
      {"/VE[/And 5 0 R[/Not 6 0 R]]", true},
      {"/VE[/Or 6 0 R[/Not 5 0 R]]", false},
      {"/VE 9 0 R", true},  // holds itself many times; it only has to end
  };
  for (const auto& each : cases) {
    const auto doc = open("/OFF[6 0 R]", {std::string("<</Type/OCMD") + each.membership + ">>",
                                          "[/And 9 0 R 9 0 R 9 0 R 9 0 R 9 0 R 9 0 R]"});
    const DKLayerLink link{DKObj(object(doc.get(), 8)), nullptr};
    EXPECT_EQ(dkLayerChainIsVisible(doc.get(), &link), each.visible) << each.membership;
    // A link points to the one around it. A is on by itself, so the answer for the inner link
    // depends on the outer one alone.
    const DKLayerLink inner{DKObj(object(doc.get(), 5)), &link};
    EXPECT_EQ(dkLayerChainIsVisible(doc.get(), &inner), each.visible) << "what is around it counts too";
  }
}

TEST(Layers, SwitchingStaysOutOfTheFile) {
  const auto doc = open("/OFF[6 0 R]/Order[5 0 R 6 0 R]");
  const auto written = [&] {
    VNKMemoryOutput out;
    DKSaveOptions options;
    // Saving leaves the document's information as it is, so only the layers can make a difference.
    options.touchInfo = false;
    EXPECT_EQ(dkDocWrite(doc.get(), out, nullptr, options), 0);
    return out.Take();
  };
  std::unique_ptr<DKDoc> saved;
  dkLayerSetState(doc.get(), object(doc.get(), 5), false);
  dkLayerSetState(doc.get(), object(doc.get(), 6), true);
  EXPECT_EQ(onOnes(doc.get()), "BC");
  EXPECT_FALSE(dkDocIsModified(doc.get()));
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(written()), {}, saved), 0);
  // The new file has the states it had at first, A on and B off, not those that were switched.
  EXPECT_EQ(onOnes(saved.get()), "AC");
  EXPECT_EQ(object(saved.get(), 5)->count, 2u) << "nothing but its type and name";

  const DKLayerLink hidden{DKObj(object(saved.get(), 6)), nullptr};
  EXPECT_FALSE(dkLayerChainIsVisible(saved.get(), &hidden));
  // Without layers, nothing can hide the content that belongs to B.
  dkDocRemoveLayers(saved.get());
  EXPECT_TRUE(dkLayerChainIsVisible(saved.get(), &hidden));
  EXPECT_TRUE(dkDocGetLayers(saved.get()).empty());

  dkLayerSetName(doc.get(), object(doc.get(), 5), u"Höhe");
  // An empty name is not taken, so B keeps its own. Renaming, unlike switching, does change the
  // document.
  dkLayerSetName(doc.get(), object(doc.get(), 6), u"");
  EXPECT_TRUE(dkDocIsModified(doc.get()));
  // This replaces the document that was opened before, so the link from above must not be used any
  // more.
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(written()), {}, saved), 0);
  EXPECT_EQ(shape(saved.get()), "Höhe B");
}
