// Links, highlights and notes stay on their words while text flows on.
#include "dkd/form/dkannotfollow.h"

#include "dkd/document/dkdocstates.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dklink.h"
#include "dkd/object/dknames.h"
#include "tests/layout/flowingpage.h"

namespace {

// Types and deletes text in a small flowing page and checks where its annotations end up. Add puts
// an annotation around words as they are laid out at that moment, Type and Delete change the text,
// and Under tells which words the annotations cover afterwards. Links, highlights, notes and form
// fields follow different rules, and the tests take them one by one. Pointers to annotations are
// kept across edits, so the tests also expect an annotation that stays to remain the same object.
const std::vector<std::string> kText = {"The quick brown fox jumps over the", "lazy dog and sleeps.\n",
                                        "Another paragraph stands here.\n"};

class FollowedPage : public FlowingPage {
 public:
  FollowedPage() : FlowingPage(kText) {}

  // Around words as they stand now, a point beyond them.
  DKDict* Add(istrview words, DKName subtype) {
    const DKTLSelection end = Behind(words);
    // Looks up the line by the last letter, not by the position behind it, which could belong to
    // the next line. The words must stand on one line, since the quad is taken from this line
    // alone.
    const DKTLLine& line = story.lines[dkTLLineOf(story, {end.last - 1})];
    const auto count = static_cast<std::uint32_t>(words.size());
    Rect rect = rectFromQuad(dkTLLineGetQuad(story, line, end.last - count, end.last));
    rectGrow(rect, 1, 1);
    DKDict* annot = subtype == DKN.Link ? dkDocCreateLinkAnnot(doc(), rect) : dkAnnotCreate(page(), rect, subtype);
    if (subtype == DKN.Link) dkAnnotSetURL(dkAnnotAddAction(annot, "URI") ? annot : nullptr, "example.org");
    EXPECT_EQ(dkPageAddAnnot(page(), annot), 0);
    return annot;
  }

  // What lies under the annotations where they are now, whatever is known of them.
  std::string Under() {
    // Drops what the story remembers of its annotations, so the answer rests on their places on
    // the page. Edits made after this call start from there as well.
    story.followers = nullptr;
    std::string all;
    for (const DKTLUnder& each : dkTLGetUnder(story)) all += istrtoUTF8(each.text) + "|";
    return all;
  }

  int Count() const { return dkPageGetAnnotCount(page()); }
  static Rect RectOf(const DKDict* annot) {
    Rect rect;
    EXPECT_TRUE(dkAnnotGetRect(annot, rect));
    return rect;
  }
};

}  // namespace

TEST(AnnotFollow, ALinkThatIsPartedBecomesTwoAndOneAgain) {
  FollowedPage page;
  const DKDict* link = page.Add(u"fox jumps", DKN.Link);
  EXPECT_EQ(page.Under(), "fox jumps|");
  page.Type(u"quick", u" little and red");
  ASSERT_EQ(page.Count(), 2);
  const Rect first = page.RectOf(dkPageGetAnnot(page.page(), 0)), second = page.RectOf(dkPageGetAnnot(page.page(), 1));
  // The second part lies one line lower, and lines are 12 points apart.
  EXPECT_NEAR(first.top - second.top, 12, 1e-6);
  EXPECT_NEAR(second.left, 19, 1e-6);
  // The new part must lead to the same place as the link it came from.
  EXPECT_EQ(dkAnnotGetDisplayText(dkPageGetAnnot(page.page(), 1), DKAnnotPrefix::None),
            dkAnnotGetDisplayText(link, DKAnnotPrefix::None));
  EXPECT_EQ(page.Under(), "fox jumps|");  // also for somebody who only sees the page
  // The number counts back from the end of the words: 15 is the length of the whole insertion,
  // leading space included.
  page.Delete(u" little and red", 15);
  EXPECT_EQ(page.Count(), 1);
  EXPECT_EQ(page.Under(), "fox jumps|");
}

TEST(AnnotFollow, WhatComesBackHasTheValuesThatItHad) {
  FollowedPage page;
  const DKDict* link = page.Add(u"dog", DKN.Link);
  // Keeps the array itself, not its numbers. The checks compare pointers: a move must put a new
  // array in place, and the way back must restore the old one instead of computing an equal one.
  const DKArray* rect = dkDictGetArray(link, DKN.Rect);
  page.Type(u"quick", u" little and");
  EXPECT_NE(dkDictGetArray(link, DKN.Rect), rect);
  page.Delete(u" little and", 11);
  EXPECT_EQ(dkDictGetArray(link, DKN.Rect), rect);
}

TEST(AnnotFollow, AHighlightHasAQuadForEachLineAndANewLook) {
  FollowedPage page;
  DKDict* mark = page.Add(u"fox jumps", dkNameCreate("Highlight"));
  dkAnnotSetColour(mark, {1, 1, 0});
  const Rect box = page.RectOf(mark);
  DKArray* quads = dkArrayCreate(page.doc(), page.doc()->pool);
  // A quad is eight numbers, in the order upper left, upper right, lower left, lower right.
  for (const double each : {box.left, box.top, box.right, box.top, box.left, box.bottom, box.right, box.bottom})
    dkArrayAppend(quads, DKObj(each));
  dkDictPut(mark, DKN.QuadPoints, DKObj(quads));
  // An empty appearance, so that the stream found below can only come from the edit.
  dkDictPut(mark, DKN.AP, DKObj(dkDictCreate(page.doc(), page.doc()->pool)));
  page.Type(u"quick", u" little and red");
  EXPECT_EQ(page.Count(), 1);
  // Two quads of eight numbers: a highlight stays one annotation over two lines, where a link
  // becomes two.
  EXPECT_EQ(dkArrayGetCount(dkDictGetArray(mark, DKN.QuadPoints)), 16);
  EXPECT_TRUE(dkDictGet(dkDictGetDict(mark, DKN.AP), DKN.N).asStream());
  EXPECT_EQ(page.Under(), "fox jumps|");
}

TEST(AnnotFollow, WordsInPlaceOfOthersKeepTheLink) {
  FollowedPage page;
  page.Add(u"brown fox", DKN.Link);
  DKTLSelection at = page.Behind(u"brown fox");
  // Selects the nine characters of the words, so that the insertion replaces them.
  at.first = at.last - 9;
  ASSERT_EQ(dkTLInsertText(at, u"black cat"), 0);
  // Inserting changes the story; showing it is a step of its own here, before the page is asked.
  ASSERT_EQ(dkTLShow(page.story), 0);
  EXPECT_EQ(page.Under(), "black cat|");
  page.Type(u"black cat", u"s run");  // only the word that stands there grows
  EXPECT_EQ(page.Under(), "black cats|");
  // Removes all ten letters under the link, and a link without words goes away.
  page.Delete(u"black cats", 10);
  EXPECT_EQ(page.Count(), 0);
}

// Words that are the address of their link lead where they say.
TEST(AnnotFollow, LinksLeadWhereTheirWordsSay) {
  FollowedPage page;
  page.Type(u"quick", u" and.red");
  const DKDict* named = page.Add(u"and.red", DKN.Link);
  // A second link over the same words. The first keeps the address that Add gave it, which differs
  // from the words, and so serves as the counterexample.
  DKDict* link = page.Add(u"and.red", DKN.Link);
  dkAnnotSetURL(link, "https://and.red/");
  const auto targetOf = [&page](const DKDict* annot) { return dkDictReadLink(page.doc(), annot).target; };
  const std::string other = targetOf(named);
  page.Type(u"and.red", u"dish");
  // The words hold neither the scheme nor the final slash; both have to survive the change.
  EXPECT_EQ(targetOf(link), "https://and.reddish/");
  EXPECT_EQ(targetOf(named), other) << "its words are no address of it";
  // This leaves "and.", which is no address, so the last good target must stay.
  page.Delete(u"reddish", 7);
  EXPECT_EQ(targetOf(link), "https://and.reddish/") << "until there is a whole one again";
  page.Type(u"and.", u"red");
  EXPECT_EQ(targetOf(link), "https://and.red/");
}

TEST(AnnotFollow, NotesMoveWithTheNearestWordAndStay) {
  FollowedPage page;
  const DKDict* note = page.Add(u"dog", DKN.Text);
  const Rect before = page.RectOf(note);
  page.Type(u"quick", u" little and very slow");
  EXPECT_GT(page.RectOf(note).left, before.left + 5);
  // Takes away the very word the note was placed on. Unlike a link, the note has to survive this.
  page.Delete(u"dog and", 7);
  EXPECT_EQ(page.Count(), 1);
}

TEST(AnnotFollow, FieldsAndMarkedAreasStay) {
  FollowedPage page;
  const DKDict* field = page.Add(u"dog", DKN.Widget);
  DKDict* area = page.Add(u"lazy dog", DKN.Link);
  // With this action the link marks an area of the page, so it must not follow the words it
  // happens to cover.
  dkAnnotAddAction(area, "Velno Image Box");
  const Rect before = page.RectOf(field), marked = page.RectOf(area);
  page.Type(u"quick", u" little and very slow");
  EXPECT_TRUE(rectEqual(page.RectOf(field), before));
  EXPECT_TRUE(rectEqual(page.RectOf(area), marked));
}

TEST(AnnotFollow, WhatHasNoRoomIsHiddenWithItsWords) {
  FollowedPage page;
  // Raises the lower end of the column before the text grows, so that the last paragraph no longer
  // fits.
  page.story.galleys[0].lowest = 60;
  const DKDict* link = page.Add(u"paragraph", DKN.Link);
  page.Type(u"quick", u" and very very very very very very much too small");
  // Bit value 2 of the annotation flags is Hidden. The link stays in the page and must lose the
  // flag when its words return.
  EXPECT_TRUE(dkDictGetInt(link, DKN.F) & 2);
  page.Delete(u"too small", 49);
  EXPECT_FALSE(dkDictGetInt(link, DKN.F) & 2);
  EXPECT_EQ(page.Under(), "paragraph|");
}

TEST(AnnotFollow, UndoBringsThemBack) {
  FollowedPage page;
  const Rect before = page.RectOf(page.Add(u"fox jumps", DKN.Link));
  DKDocStates states(page.doc());
  // The state has to be stored before the edit, as Take hands back a document as it was then.
  ASSERT_EQ(states.Add(page.doc()), 0);
  page.Type(u"quick", u" little and red");
  ASSERT_EQ(page.Count(), 2);
  const std::unique_ptr<DKDoc> undone = states.Take();
  ASSERT_TRUE(undone);
  const DKPage* same = dkDocGetPage(undone.get(), 0);
  ASSERT_EQ(dkPageGetAnnotCount(same), 1);
  // Compares the numbers of the rectangle, since the annotation now comes from another document
  // object.
  EXPECT_TRUE(rectEqual(page.RectOf(dkPageGetAnnot(same, 0)), before));
}

TEST(AnnotFollow, PartsOfAWordAndPlacesInADrawingStayWhatTheyAre) {
  FollowedPage page;
  const DKDict* part = page.Add(u"leep", dkNameCreate("Highlight"));
  DKDict* place = page.Add(u"here", DKN.Link);
  Rect around = page.RectOf(place);
  // Stretches the link 40 points down, more than three lines, so it no longer fits its word and
  // counts as a place, not as text.
  around.bottom -= 40;
  dkDictPut(place, DKN.Rect, DKObj(dkRectToArray(page.doc(), around)));
  const Rect before = page.RectOf(part);
  page.Type(u"quick", u" little");
  // Part of a word stays part of it: the highlight must not grow to "sleeps", and the stretched
  // link isn't listed.
  EXPECT_EQ(page.Under(), "leep|");
  EXPECT_GT(page.RectOf(part).left, before.left);
  EXPECT_EQ(page.RectOf(place).left, around.left);
}

TEST(AnnotFollow, OneBoxAroundSeveralLinesStaysOne) {
  FollowedPage page;
  DKDict* mark = page.Add(u"jumps over the", dkNameCreate("Highlight"));
  // The note is added just to learn where the second line lies; the highlight then gets one box
  // around both lines and no quads.
  Rect both = rectUnion(page.RectOf(mark), page.RectOf(page.Add(u"lazy dog and sleeps", DKN.Text)));
  dkDictPut(mark, DKN.Rect, DKObj(dkRectToArray(page.doc(), both)));
  const std::string under = page.Under();
  ASSERT_TRUE(under.starts_with("The quick brown fox jumps over the lazy dog and sleeps.|")) << under;
  page.Type(u"quick", u", shy and not so very red");
  const Rect now = page.RectOf(mark);
  EXPECT_NEAR(now.top, both.top, 0.5);
  // The paragraph grows from two lines to three, so the lower edge moves by 12 points while the
  // upper one stays.
  EXPECT_NEAR(now.bottom, both.bottom - 12, 0.5) << "there is another line, but no other paragraph";
}
