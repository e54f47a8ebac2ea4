// Edits of the tree of page objects last: the saved page has the same objects and looks as it did after the edit.
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvisquery.h"

#include "dkd/object/dknames.h"
#include "dkd/visual/dksigngroup.h"
#include "dkd/visual/dkvislayers.h"
#include "dkd/visual/dkvistransform.h"
#include "tests/visual/editedpage.h"

namespace {

// Red, green and blue squares of 60, each 20 further up and right, painted in this order. So (10,
// 10) shows red alone, (50, 50) lies in all three and tells which is on top, (70, 70) lies in
// green and blue, and (95, 95) in blue alone.
constexpr char kSquares[] = "1 0 0 rg 0 0 60 60 re f 0 1 0 rg 20 20 60 60 re f 0 0 1 rg 40 40 60 60 re f";
// The names of the layers that each object lies on, innermost first.
std::string layersOf(const EditedPage& edited) {
  std::string names;
  for (int i = 0; const DKVisual* each = edited.At(i); ++i) {
    names += ' ';
    // Each object starts with a blank, even without a layer, and names follow without a separator.
    // " A CA " is thus one on A, one on C within A, and one on none.
    for (const DKLayerLink* link = each->layer; link; link = link->outer)
      names += dkDictGet(link->layer.asDict(), DKN.Name).asString();
  }
  return names;
}

// The layers "Left" and "Right" as objects 5 and 6; the second one is off.
void addTwoLayers(PdfBuilder& pdf) {
  // Has to run before anything else is added to the builder, since the catalogue already names 5
  // and 6.
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[5 0 R 6 0 R]/D<</OFF[6 0 R]>>>>>>");
  pdf.Add("<</Type/OCG/Name(Left)>>");
  pdf.Add("<</Type/OCG/Name(Right)>>");
}

constexpr char kRed[] = "FF0000", kGreen[] = "00FF00", kBlue[] = "0000FF", kWhite[] = "FFFFFF";

}  // namespace

TEST(TreeEdits, OrderAndRemoval) {
  EditedPage edited(PdfBuilder::Page(kSquares));
  DKVisual* red = edited.At(0);
  DKVisual* blue = edited.At(2);
  EXPECT_EQ(dkVisGetPrevInTree(blue, edited.root()), edited.At(1));
  // The arguments are the parent, the object to stand behind, and the two ends of the chain that
  // moves. Red alone goes above blue: green, blue, red.
  ASSERT_EQ(dkVisMoveChainAfter(edited.page(), edited.root(), blue, red, red), 0);
  edited.SaveAndReopen();
  EXPECT_EQ(edited.Colour(50, 50), kRed);
  // Index 2 is red by now. Green and blue are left, so the corner that red alone covered turns
  // white.
  ASSERT_EQ(dkPageRemoveVisObject(edited.page(), edited.At(2)), 0);
  edited.SaveAndReopen();
  EXPECT_EQ(edited.Tree(), "PP");
  EXPECT_EQ(edited.Colour(10, 10), kWhite);
  EXPECT_EQ(edited.Colour(50, 50), kBlue);
  ASSERT_EQ(dkVisBringForward(edited.page(), edited.At(0)), 0);
  EXPECT_EQ(edited.Colour(50, 50), kGreen);
  ASSERT_EQ(dkVisBringForward(edited.page(), edited.At(1)), 0) << "it is on top already";
  // Green, brought forward just before, goes below blue again.
  ASSERT_EQ(dkVisSendBackward(edited.page(), edited.At(1)), 0);
  edited.SaveAndReopen();
  EXPECT_EQ(edited.Colour(50, 50), kBlue);
}

// A clip around several objects is no reason to stay below what lies above it.
TEST(TreeEdits, ObjectsPassOthersOutsideTheirClip) {
  // Both squares reach to 70 and 80, but the clip ends at x 50. The blue one covers a part of them
  // from outside.
  EditedPage edited(
      PdfBuilder::Page("0 0 0 rg 0 0 30 30 re f q 0 0 50 100 re W n 1 0 0 rg 10 10 60 60 re f "
                       "0 1 0 rg 20 20 60 60 re f Q 0 0 1 rg 15 15 20 20 re f"));
  ASSERT_EQ(edited.Tree(), "Pclip(PP)P");
  // Indices count the objects in tree order, groups included: 0 black, 1 clip, 2 red, 3 green, 4
  // blue. Green passes blue by leaving the shared clip and taking one of its own along, while red
  // stays below.
  ASSERT_EQ(dkVisBringForward(edited.page(), edited.At(3)), 0);
  EXPECT_EQ(edited.Tree(), "Pclip(P)Pclip(P)");
  EXPECT_EQ(edited.Colour(25, 25), kGreen);
  EXPECT_EQ(edited.Colour(60, 25), kWhite) << "it is still clipped";
  ASSERT_EQ(dkVisListBringToFront(edited.page(), {edited.At(2)}), 0);
  edited.SaveAndReopen();
  EXPECT_EQ(edited.Tree(), "PPclip(P)clip(P)");
  EXPECT_EQ(edited.Colour(25, 25), kRed);
  // Index 5 is the red square within the last clip, and it takes that clip to the back with it.
  ASSERT_EQ(dkVisListSendToBack(edited.page(), {edited.At(5)}), 0);
  ASSERT_EQ(dkVisListSendToBack(edited.page(), {edited.At(0)}), 0) << "it is there already";
  edited.SaveAndReopen();
  EXPECT_EQ(edited.Tree(), "clip(P)PPclip(P)");
  EXPECT_EQ(edited.Colour(5, 5), "000000");
}

TEST(TreeEdits, GroupsOfTheUserLast) {
  EditedPage edited(PdfBuilder::Page(kSquares));
  DKGroup* group;
  // The group takes in the chain from the first to the last object given, here green and blue.
  ASSERT_EQ(dkGroupCreate(edited.page(), edited.At(1), edited.At(2), group), 0);
  EXPECT_EQ(edited.Tree(), "Pgroup(PP)");
  EXPECT_NE(dkVisMoveChainAfter(edited.page(), group, nullptr, group, group), 0) << "a group into itself";
  edited.SaveAndReopen();

  // A copy is independent, and moving the last object out of a group makes the group smaller.
  DKVisual* copy = dkVisCopy(edited.page(), edited.At(1));
  // With no object to stand behind, the copy becomes the first child and so lies lowest.
  ASSERT_EQ(dkVisInsertAfter(edited.page(), edited.root(), nullptr, copy), 0);
  // Index 2 is the blue square in the copy. It goes behind the last object of the page.
  ASSERT_EQ(dkVisMoveChainAfter(edited.page(), edited.root(), edited.root()->last, edited.At(2), edited.At(2)), 0);
  // Blue reached to 100 and green to 80, so the box of the copy must shrink as soon as blue is
  // gone.
  EXPECT_NEAR(copy->bbox.right, 80, 1);
  edited.SaveAndReopen();
  EXPECT_EQ(edited.Tree(), "group(P)Pgroup(PP)P");

  ASSERT_EQ(dkGroupDissolve(edited.page(), static_cast<DKGroup*>(edited.At(0))), 0);
  edited.SaveAndReopen();
  EXPECT_EQ(edited.Tree(), "PPgroup(PP)P");
}

TEST(TreeEdits, Clips) {
  EditedPage edited(PdfBuilder::Page(kSquares));
  DKGroup* clip;
  // The rectangle covers 0 to 45 both ways. At (30, 30) green still shows, but at (55, 55) green
  // and blue are cut away and red, outside the clip, comes to light.
  ASSERT_EQ(dkVisClipToRect(edited.page(), edited.At(1), edited.At(2), {45, 0, 0, 45}, clip), 0);
  edited.SaveAndReopen();
  EXPECT_EQ(edited.Tree(), "Pclip(PP)");
  EXPECT_EQ(edited.Colour(30, 30), kGreen);
  EXPECT_EQ(edited.Colour(55, 55), kRed);
  ASSERT_EQ(dkGroupDissolve(edited.page(), static_cast<DKGroup*>(edited.At(1))), 0);
  edited.SaveAndReopen();
  EXPECT_EQ(edited.Colour(55, 55), kBlue);
}

// Neither may vanish behind the other one's clip, nor come out of its own.
TEST(TreeEdits, CroppedObjectsAreGrouped) {
  struct Case {
    const char* content;
    std::vector<int> chosen;
    const char* tree;
  };
  // In the first case the two chosen paths have clips of their own and keep them. In the second
  // the whole content of a clip is chosen, so the clip joins as it is. In the third one path is
  // left behind, and the clip is needed twice.
  const Case cases[] = {
      {"q 0 0 20 20 re W n 1 0 0 rg 0 0 40 40 re f Q 0 0 0 rg 90 0 9 9 re f "
       "q 50 0 20 20 re W n 0 0 1 rg 50 0 40 40 re f Q",
       {1, 4},
       "Pgroup(clip(P)clip(P))"},
      {"q 0 0 50 20 re W n 1 0 0 rg 0 0 20 40 re f 30 0 10 40 re f Q 0 0 1 rg 50 0 40 40 re f",  // the whole clip
       {1, 2, 3},
       "group(clip(PP)P)"},
      {"q 0 0 70 20 re W n 1 0 0 rg 0 0 20 40 re f 30 0 10 40 re f 50 0 10 40 re f Q 0 0 1 rg 80 0 40 40 re f",
       {1, 2, 4},
       "clip(P)group(clip(PP)P)"}};
  for (const Case& each : cases) {
    SCOPED_TRACE(each.tree);
    EditedPage edited(PdfBuilder::Page(each.content));
    const DrawnPage before(edited.doc(), 2);
    std::vector<DKVisual*> objects;
    for (const int index : each.chosen) objects.push_back(edited.At(index));
    // Gathering comes first, because a group is made of one chain of neighbours and the chosen
    // objects may lie apart or in different clips. The ends of that chain are read from the list
    // afterwards.
    ASSERT_EQ(dkVisListGather(edited.page(), objects), 0);
    DKGroup* group;
    ASSERT_EQ(dkGroupCreate(edited.page(), objects.front(), objects.back(), group), 0);
    EXPECT_EQ(edited.Tree(), each.tree);
    edited.SaveAndReopen();
    // Grouping may change the order of objects in the tree, but the page must look the same.
    EXPECT_LE(before.Difference(DrawnPage(edited.doc(), 2)), 3);
  }
}

TEST(TreeEdits, AGroupStandsWhereItsTopmostObjectStood) {
  EditedPage edited(PdfBuilder::Page(kSquares));
  std::vector<DKVisual*> objects{edited.At(0), edited.At(2)};
  // Green lies between the chosen two and isn't chosen. Red comes up to blue, so green ends below
  // the group.
  ASSERT_EQ(dkVisListGather(edited.page(), objects), 0);
  DKGroup* group;
  ASSERT_EQ(dkGroupCreate(edited.page(), objects.front(), objects.back(), group), 0);
  edited.SaveAndReopen();
  EXPECT_EQ(edited.Tree(), "Pgroup(PP)");
  EXPECT_EQ(edited.Colour(70, 70), kBlue) << "it does not vanish under what it covered";
}

// A drawing lies in a clip, and one of its parts sticks out of that.
TEST(TreeEdits, MovedObjectsStayAsLargeAsTheyWereSeen) {
  const PdfBuilder pdf = PdfBuilder::Page(
      "q 0 0 50 50 re W n 1 0 0 rg 0 -9 20 29 re f 0 1 0 rg 10 10 20 20 re f 0 0 1 rg 30 30 40 10 re f Q");
  EditedPage edited(pdf);
  // Green lies wholly inside the clip, so it needs none after the move. It stood between red and
  // blue, so the clip parts in two around it, and blue is at index 4 from here on.
  ASSERT_EQ(dkVisualTransform(edited.page(), edited.At(2), dkMatrixTranslation(90, 0)), 0);
  EXPECT_EQ(edited.Colour(110, 20), kGreen) << "it left the clip";
  // Blue reached from 30 to 70 but was seen up to 50. Moved by 90 it covers 120 to 160 and is seen
  // up to 140, which is why (130, 75) is blue and (150, 75) is white.
  ASSERT_EQ(dkVisualTransform(edited.page(), edited.At(4), dkMatrixTranslation(90, 40)), 0);
  edited.SaveAndReopen();
  EXPECT_EQ(edited.Tree(), "clip(P)Pclip(P)");
  EXPECT_EQ(edited.Colour(130, 75), kBlue);
  EXPECT_EQ(edited.Colour(150, 75), kWhite) << "what its clip hid stays hidden";
  // Green comes back to x 15 to 35, where it overlaps red again. It must not have lost its place
  // above red on the way.
  ASSERT_EQ(dkVisualTransform(edited.page(), edited.At(2), dkMatrixTranslation(-85, 0)), 0);
  EXPECT_EQ(edited.Colour(18, 18), kGreen) << "still above the red one";

  EditedPage whole(pdf);
  // Moved in one call, the three keep their shared clip, which goes along by 90. Blue then ends at
  // 140 as before.
  ASSERT_EQ(dkVisListTransform(whole.page(), {whole.At(1), whole.At(2), whole.At(3)}, dkMatrixTranslation(90, 0)), 0);
  EXPECT_EQ(whole.Tree(), "clip(PPP)") << "all of it moves with one clip";
  EXPECT_EQ(whole.Colour(135, 35), kBlue);
  EXPECT_EQ(whole.Colour(145, 35), kWhite);
}

// What programs leave around texts and pictures does not keep people from moving these.
TEST(TreeEdits, ClipsThatCutNothingAreNotInTheWay) {
  // The clip as large as the page, the roomy one around the text and the one around nothing don't
  // show up in the tree. The last one does cut its path, which is 90 wide in a clip of 30.
  EditedPage edited(PdfBuilder::Page(
      "q 0 0 200 100 re W n q 5 5 60 15 re W n BT /F 10 Tf 10 10 Td (Clipped) Tj ET Q /OC /L BDC EMC "
      "q 100 10 20 20 re W n q 20 0 0 20 100 10 cm BI /W 1 /H 1 /BPC 8 /CS /RGB /F /AHx ID 0000ff>EI Q Q "
      "q 150 0 20 20 re W n Q q 0 60 30 30 re W n 1 0 0 rg 10 70 90 10 re f Q Q",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
  // Leaving out needless clips while reading must not make the page count as edited.
  EXPECT_FALSE(edited.page()->changed);
  EXPECT_EQ(edited.Tree(), "Tclip(I)clip(P)");
  // Index 2 is the image. It goes from 100 to 140 and is seen in full there, so its old clip
  // doesn't hold it back.
  ASSERT_EQ(dkVisualTransform(edited.page(), edited.At(2), dkMatrixTranslation(40, 40)), 0);
  edited.SaveAndReopen();
  EXPECT_EQ(edited.Colour(150, 60), kBlue);
  EXPECT_EQ(edited.Colour(50, 75), kWhite) << "still clipped";
}

// Of tags that tell by which change their objects came, only the innermost one counts, and none without objects.
TEST(TreeEdits, ChangeTagsDoNotPileUp) {
  // Three change tags open right before the first path, and one mark is left of them. The pair
  // with 4 and 5 holds no object and goes.
  EditedPage edited(
      PdfBuilder::Page("/Span <</CI 1>> BDC /Span <</CI 2>> BDC /Span <</CI 3>> BDC 0 0 9 9 re f "
                       "/Span <</Lang(en)>> BDC 9 9 9 9 re f EMC EMC EMC 9 0 9 9 re f EMC "
                       "/Span <</CI 4>> BDC /Span <</CI 5>> BDC EMC EMC /Span <</ActualText()>> BDC EMC"));
  EXPECT_EQ(edited.Tree(), "MPMPMMPMM");
  const auto* tag = static_cast<const DKMark*>(edited.root()->first);
  // The mark that stayed is the innermost of the three.
  EXPECT_EQ(dkDictGetInt(tag->properties.asDict(), dkNameCreate("CI")), 3);
  edited.SaveAndReopen();
}

TEST(TreeEdits, PathsBecomeClipsAndBack) {
  EditedPage edited(PdfBuilder::Page(std::string(kSquares) + " 30 0 m 90 0 l 30 90 l h f"));
  DKGroup* clip;
  // The triangle with corners at (30, 0), (90, 0) and (30, 90) stops being an object and becomes
  // the clip of green and blue. (75, 75) lies beyond its slanted side, (35, 30) within it.
  ASSERT_EQ(dkVisClipToPath(edited.page(), edited.At(1), edited.At(2), static_cast<DKPathObject*>(edited.At(3)), clip),
            0);
  edited.SaveAndReopen();
  EXPECT_EQ(edited.Tree(), "Pclip(PP)");
  EXPECT_EQ(edited.Colour(75, 75), kWhite);
  EXPECT_EQ(edited.Colour(35, 30), kGreen);
  // Green leaves the clip and goes above it, so it is seen at (75, 75) while blue, still clipped,
  // isn't.
  ASSERT_EQ(dkVisRemoveFromClip(edited.page(), edited.At(2)), 0);
  EXPECT_EQ(edited.Colour(75, 75), kGreen);
  edited.SaveAndReopen();
  EXPECT_EQ(edited.Tree(), "Pclip(P)P");
  // Blue comes out of the clip whole, and the triangle returns to the tree as a path: four objects
  // again.
  ASSERT_EQ(dkVisRemoveClipPath(edited.page(), static_cast<DKGroup*>(edited.At(1))), 0);
  edited.SaveAndReopen();
  EXPECT_EQ(edited.Tree(), "PPPP") << "the clip is a line again";
  EXPECT_EQ(edited.Colour(95, 95), kBlue);
}

// One end of a marked section stays where it is; an object comes onto the layer of its new place.
TEST(TreeEdits, MarksAndLayersStayInPlace) {
  // The marked section begins outside the clip and ends inside it. At() passes over marks, so
  // index 2 below is the clip.
  EditedPage edited(
      PdfBuilder::Page("0 0 9 9 re f /OC /L BDC 1 0 0 rg 10 10 20 20 re f q 0 0 60 99 re W n 50 50 20 20 re f EMC Q",
                       "/Properties<</L<</Type/OCG/Name(Notes)>>>>"));
  EXPECT_EQ(edited.Tree(), "PMPclip(PM)");
  // The clip goes with its path, but the end mark within it must stay. Without it the section
  // would have no end.
  ASSERT_EQ(dkPageRemoveVisObject(edited.page(), edited.At(2)), 0);
  EXPECT_EQ(edited.Tree(), "PMPM");
  // Moved to the very front, the red square stands before the begin mark and so is on no layer.
  ASSERT_EQ(dkVisMoveChainAfter(edited.page(), edited.root(), nullptr, edited.At(1), edited.At(1)), 0);
  EXPECT_FALSE(edited.At(0)->layer);
  // The last child is the end mark, and the one before it is now the begin mark. What goes behind
  // that lies within the section and takes its layer.
  ASSERT_EQ(dkVisMoveChainAfter(edited.page(), edited.root(), edited.root()->last->prev, edited.At(1), edited.At(1)),
            0);
  EXPECT_TRUE(edited.At(1)->layer);
  edited.SaveAndReopen();
  EXPECT_EQ(edited.Tree(), "PMPM");
  EXPECT_FALSE(edited.At(0)->layer);
  EXPECT_TRUE(edited.At(1)->layer);
}

// Hiding that layer then hides the whole group, and hiding another one no part of it.
TEST(TreeEdits, AGroupLiesOnTheLayerOfItsFirstObject) {
  PdfBuilder pdf = PdfBuilder::Page(
      "/OC /A BDC 1 0 0 rg 0 0 20 20 re f EMC 0 1 0 rg 30 0 20 20 re f /OC /B BDC 0 0 1 rg 60 0 20 20 re f "
      "0 g 90 0 20 20 re f EMC",
      "/Properties<</A 5 0 R/B 6 0 R>>");
  addTwoLayers(pdf);
  EditedPage edited(pdf);
  DKGroup* group;
  // The chain runs from an object on A, over one on none, into the middle of the section of B.
  // Black, the rest of that section, must keep B.
  ASSERT_EQ(dkGroupCreate(edited.page(), edited.At(0), edited.At(2), group), 0);
  // The second round runs on the saved page, as the loop reopens it between the rounds.
  for (int i = 0; i < 2; ++i, edited.SaveAndReopen()) {
    EXPECT_EQ(edited.Colour(10, 10), kRed);
    // Blue was on B, which is off. In the group it lies on A and is seen.
    EXPECT_EQ(edited.Colour(70, 10), kBlue);
    EXPECT_EQ(edited.Colour(100, 10), kWhite) << "it stays on the layer that is off";
    for (const int each : {0, 1, 2, 3}) EXPECT_EQ(edited.At(each)->layer->layer.asDict()->ref, dkRefMake(5, 0)) << each;
  }
}

// Only the chosen objects change their layer, and what else the marks around them tell still holds for them.
TEST(TreeEdits, ObjectsAreSentToAnotherLayer) {
  // The three squares share a layer and a mark that isn't about layers. The image gets its layer
  // from its own dictionary and not from marks.
  PdfBuilder pdf = PdfBuilder::Page(
      "/OC /L BDC /P <</MCID 3>> BDC 1 0 0 rg 0 0 60 60 re f 0 1 0 rg 20 20 60 60 re f 0 0 1 rg 40 40 60 60 re f "
      "EMC EMC 100 0 40 40 re f q 20 0 0 20 150 0 cm /Im Do Q",
      "/Properties<</L 5 0 R>>/XObject<</Im 7 0 R>>");
  addTwoLayers(pdf);
  // Added after the two layers so that it becomes object 7, which the page names.
  pdf.AddStream("/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray/OC 5 0 R", "0");
  EditedPage edited(pdf);
  DKDict* right = dkDocResolve(edited.doc(), DKObj::Ref(dkRefMake(6, 0))).asDict();
  EXPECT_EQ(layersOf(edited), " Left Left Left  Left");
  dkVisListSetLayer(edited.page(), {edited.At(1), edited.At(3), edited.At(4)}, right);
  // Green is the one square that reaches (30, 70), so white here means that it is hidden.
  EXPECT_EQ(edited.Colour(30, 70), kWhite) << "this layer is off";
  edited.SaveAndReopen();
  EXPECT_EQ(layersOf(edited), " Left Right Left Right Right");
  EXPECT_EQ(edited.Tree(), "MMPMMMMPMMMMPMMMPIM");
  // No layer means that the objects are taken off theirs.
  dkVisListSetLayer(edited.page(), {edited.At(0), edited.At(1)}, nullptr);
  edited.SaveAndReopen(false);  // marks around nothing go
  EXPECT_EQ(layersOf(edited), "   Left Right Right");
  int tagged = 0;
  for (DKVisual* each = edited.root()->first; each; each = each->next)
    tagged += each->kind == DKVisualKind::Mark && static_cast<DKMark*>(each)->tag == DKN.P;
  // The mark P held all three squares. The changes of layer cut it into parts, and red, green and
  // blue must each still lie in one.
  EXPECT_GE(tagged, 3);
  EXPECT_EQ(edited.Colour(30, 70), kGreen);
}

// What is brought to the front is hidden with its layer as before, and with no other one.
TEST(TreeEdits, ObjectsKeepTheirLayersWhereTheyGo) {
  PdfBuilder pdf = PdfBuilder::Page(
      "/OC /A BDC 1 0 0 rg 0 0 20 20 re f /OC /C BDC 10 0 20 20 re f EMC EMC /OC /B BDC 0 1 0 rg 30 0 20 20 re f "
      "0 0 1 rg 60 0 20 20 re f EMC 0 g 90 0 20 20 re f",
      "/Properties<</A 5 0 R/B 6 0 R/C 7 0 R>>");
  for (const char* name : {"A", "B", "C"}) pdf.Add("<</Type/OCG/Name(" + std::string(name) + ")>>");
  EditedPage edited(pdf);
  const auto move = [&](int from, int behind) {
    // Made before the move, and it stays alive until the move has returned, so it spans the whole
    // change. Without a name it would be gone before the move began.
    const DKLayersKept kept(edited.page(), {edited.At(from)});
    return dkVisMoveChainAfter(edited.page(), edited.root(), edited.At(behind), edited.At(from), edited.At(from));
  };
  EXPECT_EQ(layersOf(edited), " A CA B B ");
  // The object on C within A lands between two on B and keeps both of its layers.
  ASSERT_EQ(move(1, 2), 0);
  EXPECT_EQ(layersOf(edited), " A B CA B ");
  // This one has no layer and must not pick up A from the object it now stands behind.
  ASSERT_EQ(move(4, 0), 0);
  EXPECT_EQ(layersOf(edited), " A  B CA B");
  edited.SaveAndReopen(false);
  EXPECT_EQ(layersOf(edited), " A  B CA B");
  ASSERT_EQ(move(0, 4), 0);
  edited.SaveAndReopen(false);
  EXPECT_EQ(layersOf(edited), "  B CA B A");
}

// The objects of a form come out as they were drawn, patterns and opacity included.
TEST(TreeEdits, FormsDissolve) {
  PdfBuilder pdf = PdfBuilder::Page("0 0 1 rg 0 0 100 30 re f /G gs q 2 0 0 2 10 10 cm /Fm Do Q",
                                    "/XObject<</Fm 5 0 R>>/ExtGState<</G<</ca 0.5/BM/Multiply>>>>");
  // The two paths don't overlap. Opacity 0.5 laid on a whole group looks the same as on its
  // objects one by one only if none covers another.
  pdf.AddStream(
      "/Type/XObject/Subtype/Form/BBox[0 0 50 40]/Matrix[1 0 0 1 5 0]/Group<</S/Transparency>>/Resources<</Pattern<</P "
      "<</PatternType 2/Shading<</ShadingType 2/ColorSpace/DeviceRGB/Coords[0 0 30 0]/Function<</FunctionType 2/Domain"
      "[0 1]/C0[1 0 0]/C1[0 1 0]/N 1>>>>>>>>>>",
      "/Pattern cs /P scn 0 0 30 30 re f 1 0 0 rg 40 0 30 30 re f");
  EditedPage edited(pdf);
  const DrawnPage before(edited.doc(), 2);
  EXPECT_EQ(edited.Tree(), "Pform(clip(PP))");
  // The box ends at x 50 and cuts the second path, which runs from 40 to 70, so it remains as a
  // clip. Both paths must take over the opacity, the blend mode and the place of the pattern.
  ASSERT_EQ(dkGroupDissolve(edited.page(), static_cast<DKGroup*>(edited.At(1))), 0);
  EXPECT_EQ(edited.Tree(), "Pclip(PP)");
  EXPECT_LE(before.Difference(DrawnPage(edited.doc(), 2)), 3);
  edited.SaveAndReopen();
}

// A form hands its opacity on to what it draws; an object that comes from outside keeps its own.
TEST(TreeEdits, ObjectsMoveIntoForms) {
  // The form is drawn twice as large and half transparent, and its own resources are empty. What
  // moves in must shrink to half its size, cancel the 0.5 and bring its pattern with it.
  PdfBuilder pdf = PdfBuilder::Page("/Pattern cs /P scn 50 0 30 30 re f q /G gs 2 0 0 2 0 0 cm /Fm Do Q",
                                    "/XObject<</Fm 5 0 R>>/ExtGState<</G<</ca 0.5>>>>/Pattern<</P<</PatternType 2"
                                    "/Shading<</ShadingType 2/ColorSpace/DeviceRGB/Coords[50 0 80 0]/Function"
                                    "<</FunctionType 2/Domain[0 1]/C0[1 0 0]/C1[0 1 0]/N 1>>>>>>>>");
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 100 50]/Resources<<>>", "0 0 1 rg 0 0 10 10 re f");
  EditedPage edited(pdf);
  const DrawnPage before(edited.doc(), 2);
  auto* form = static_cast<DKGroup*>(edited.At(1));
  // The path lands inside the clip of the form's box, not beside it. That box covers 200 by 100 on
  // the page, so it cuts nothing off the path.
  ASSERT_EQ(dkVisMoveChainAfter(edited.page(), form, nullptr, edited.At(0), edited.At(0)), 0);
  EXPECT_EQ(edited.Tree(), "form(clip(PP))");
  // The first child is the clip that stands for the box, and a form can't do without it.
  EXPECT_NE(dkPageRemoveVisObject(edited.page(), form->first), 0) << "the form's own box";
  edited.SaveAndReopen();
  EXPECT_LE(before.Difference(DrawnPage(edited.doc(), 2)), 3);
}

// Letters may reach far over their cells, and those of a font of little pages have any unit.
// Lines of a listing that is a form go down one by one.
// The box of a form gets larger for what moves in it. Where that would show what it hides, this leaves the form.
TEST(TreeEdits, AFormCutsNothingThatMovesInIt) {
  // The lines stand at y 70, 58 and 46, in a box that ends at 40. The fourth stands at 21 and is
  // hidden by the box.
  for (const bool hides : {false, true}) {
    PdfBuilder pdf = PdfBuilder::Page("/F Do", "/XObject<</F 5 0 R>>");
    pdf.AddStream(
        "/Type/XObject/Subtype/Form/BBox[0 40 100 80]/Resources<</Font<</F<</Type/Font/Subtype/Type1"
        "/BaseFont/Helvetica>>>>>>",
        std::string("BT /F 10 Tf 10 70 Td (One) Tj 0 -12 Td (two) Tj 0 -12 Td (three) Tj ") +
            (hides ? "0 -25 Td (four) Tj ET" : "ET"));
    EditedPage edited(pdf);
    ASSERT_EQ(edited.Tree(), hides ? "form(clip(TTTT))" : "form(clip(TTT))");
    // The three objects are looked up before the first one moves, so a changed tree can't shift
    // the indices.
    for (DKVisual* each : {edited.At(2), edited.At(3), edited.At(4)})
      ASSERT_EQ(dkVisualTransform(edited.page(), each, dkMatrixTranslation(0, -18)), 0);
    // "three" ends at 46 - 18 = 28. A box that reaches down there would also show parts of the
    // hidden "four", so in that case "three" leaves the form.
    EXPECT_EQ(edited.Tree(), hides ? "form(clip(TTT))T" : "form(clip(TTT))");
    edited.SaveAndReopen();
    Rect seen;
    const DKVisual* last = edited.At(hides ? 5 : 4);
    ASSERT_TRUE(dkVisGetVisibleRect(edited.page(), last, seen));
    // The visible part reaches down to the lower edge of the letters, so no clip cuts them.
    EXPECT_LT(seen.bottom, last->bbox.bottom + 1);
  }
}

// A pale ground gets higher, and is drawn so before its page is written.
TEST(TreeEdits, AFormIsDrawnAsFarAsItsBoxReaches) {
  PdfBuilder pdf = PdfBuilder::Page("/G gs /F Do", "/ExtGState<</G<</ca 0.5>>>>/XObject<</F 5 0 R>>");
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[20 40 80 80]/Group<</S/Transparency>>", "1 0 0 rg 20 40 60 40 re f");
  EditedPage edited(pdf);
  ASSERT_EQ(edited.Tree(), "form(clip(P))");
  auto* ground = static_cast<DKPathObject*>(edited.At(2));
  // Works on a copy of the points, and the new shape must have as many of them as the old one.
  std::vector<Point> points(ground->path.points, ground->path.points + ground->path.pointCount);
  for (Point& each : points)
    if (each.y < 50) each.y = 10;
  dkPathReshape(edited.page(), ground, points.data());
  // Checked without saving. The new part must show the same pale red as the old one, so the area
  // in which the transparent form is drawn has to grow at once.
  EXPECT_EQ(edited.Colour(50, 20), edited.Colour(50, 60));
}

TEST(TreeEdits, AFormCutsNoLetters) {
  PdfBuilder pdf = PdfBuilder::Page("BT /F 0.1 Tf 40 40 Td (a) Tj ET",
                                    "/Font<</F<</Type/Font/Subtype/Type3/FontMatrix[1 0 0 1 0 0]/FontBBox[0 0 0 0]"
                                    "/FirstChar 97/LastChar 97/Widths[100]/Encoding<</Differences[97/a]>>"
                                    "/CharProcs<</a 5 0 R>>>>>>");
  // At size 0.1 the glyph reaches 15 below its baseline and 15 above, so from y 25 to 55 on the
  // page. The font's own box is empty and tells nothing of this.
  pdf.AddStream("", "100 0 d0 1 0 0 rg 0 -150 100 300 re f");
  EditedPage edited(pdf);
  EXPECT_EQ(edited.Colour(45, 27), kRed);
  DKGroup* form;
  // The new form needs a box around what the letter really paints. (45, 27) lies just above its
  // lower end and would be the first to be cut.
  ASSERT_EQ(dkGroupCreateFormGroup(edited.page(), edited.At(0), edited.At(0), form), 0);
  EXPECT_EQ(edited.Colour(45, 27), kRed);
}

TEST(TreeEdits, SignaturesAreFoundAgain) {
  EditedPage edited(PdfBuilder::Page(std::string(kSquares) + " q 0 0 60 60 re W n 9 9 90 90 re f Q"));
  DKGroup* group;
  // Wraps one object in a group and makes that a signature. The new group shifts the indices
  // behind it, so the later object is signed first.
  const auto sign = [&](int index, const char* id) {
    ASSERT_EQ(dkGroupCreate(edited.page(), edited.At(index), edited.At(index), group), 0);
    dkGroupMakeSignature(edited.page(), group, id);
  };
  sign(4, "Ann");  // within the clip
  sign(0, "Bob Ray");
  edited.SaveAndReopen();
  EXPECT_EQ(edited.Tree(), "group(P)PPclip(group(P))");
  // An empty ID matches any signature, and the first one in the tree is returned.
  EXPECT_EQ(dkGroupFindSignature(edited.root(), ""), edited.At(0));
  EXPECT_EQ(dkGroupFindSignature(edited.root(), "Ann"), edited.At(5));
  EXPECT_EQ(dkGroupGetSignatureID(edited.At(0)), "Bob Ray");
  EXPECT_FALSE(dkGroupFindSignature(edited.root(), "ann"));
  EXPECT_TRUE(dkPageHasSignature(edited.page(), "Ann"));

  // Searched for again, since the page was reopened after the group was made.
  group = dkGroupFindSignature(edited.root(), "Ann");
  // A quarter turn with a shift by (30, 40), then a doubling.
  for (const DKMatrix& each : {DKMatrix{0, 1, -1, 0, 30, 40}, DKMatrix{2, 0, 0, 2, 0, 0}})
    ASSERT_EQ(dkVisualTransform(edited.page(), group, each), 0);
  const DKMatrix both = dkGroupTakeTransform(group);
  // (1, 0) turns to (0, 1) and doubles to (0, 2). The shift doesn't appear, so the collected
  // transform holds turning and scaling without the place.
  EXPECT_TRUE(pointsEqual(dkPointTransform({1, 0}, both), {0, 2}));
  // Taking the transform also resets it, so a second call gives the identity.
  EXPECT_TRUE(dkMatrixIsIdentity(dkGroupTakeTransform(group)));
  // A second signature with the same ID makes it ambiguous, and the page then no longer reports
  // it.
  sign(2, "Ann");
  EXPECT_FALSE(dkPageHasSignature(edited.page(), "Ann")) << "which one?";
}
