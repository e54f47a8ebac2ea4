// Annotations of a page are made, changed and removed, and a saved file holds what was set.
#include <gtest/gtest.h>

#include "dkd/document/dkdocpages.h"
#include "dkd/form/dkannotborder.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dksave.h"
#include "global/vnkerror.h"
#include "tests/support/tempfolder.h"

namespace {

// Puts annotations on small documents made in memory and reads them back, mostly from a copy that
// reopen() has saved and opened again. Page and annotation pointers belong to one document, so
// they are looked up anew in the copy. addLink() gives the link its action first and then adds it
// to the page, so links stand in the page's list in the order of the calls and are found by index
// later. Rectangles are written as top, left, bottom, right.
std::unique_ptr<DKDoc> reopen(DKDoc* doc) {
  const TempFolder folder;
  std::unique_ptr<DKDoc> saved;
  EXPECT_EQ(dkDocSave(doc, folder.file("saved.pdf")), 0);
  EXPECT_EQ(dkDocOpen(folder.file("saved.pdf"), {}, saved), 0);
  return saved;
}

DKDict* addLink(DKPage* page, const Rect& rect, const char* action) {
  DKDict* link = dkDocCreateLinkAnnot(page->doc, rect);
  // With nullptr the link has no action dictionary at all, the case in which setting a URL has to
  // fail.
  if (action) dkAnnotAddAction(link, action);
  EXPECT_EQ(dkPageAddAnnot(page, link), 0);
  return link;
}

}  // namespace

TEST(Annots, ANoteKeepsAllThatWasSet) {
  auto doc = dkDocCreate(200, 100);
  DKPage* page = dkDocGetPage(doc.get(), 0);
  const DKPopup popup{{90, 100, 40, 180}, true};
  DKDict* note = dkAnnotCreate(page, {50, 10, 30, 28}, DKN.Text, &popup);
  ASSERT_EQ(dkPageAddAnnot(page, note), 0);
  dkAnnotSetIconName(note, "Help");
  dkAnnotSetColour(note, {0.2f, 0.4f, 1});
  dkAnnotSetBorderWidth(note, 3);
  dkDictSetText(note, DKN.T, u"Zoë");
  dkDictSetText(note, DKN.Contents, u"Прочти\nэто");

  auto saved = reopen(doc.get());
  page = dkDocGetPage(saved.get(), 0);
  // One dkPageAddAnnot() made two entries: the window comes first, at index 0, and the note
  // follows at 1. The two dictionaries point at each other through Popup and Parent.
  ASSERT_EQ(dkPageGetAnnotCount(page), 2);
  EXPECT_TRUE(dkDictGet(dkPageGetAnnot(page, 0), DKN.Subtype).isName(DKN.Popup));
  note = dkPageGetAnnot(page, 1);
  EXPECT_EQ(dkDictGetDict(note, DKN.Popup), dkPageGetAnnot(page, 0));
  EXPECT_EQ(dkDictGetDict(dkPageGetAnnot(page, 0), DKN.Parent), note);
  Rect rect;
  ASSERT_TRUE(dkAnnotGetRect(note, rect));
  EXPECT_EQ(rect.right, 28);
  EXPECT_EQ(rect.top, 50);
  // No flags were set above, so these come from making the note: 4 (print) + 8 (no zoom) + 16 (no
  // rotation) = 28.
  EXPECT_EQ(dkDictGetInt(note, DKN.F), 28);
  EXPECT_EQ(dkDictGetName(note, DKN.Name)->view(), "Help");
  EXPECT_EQ(dkAnnotGetColour(note), (DKRGB{0.2f, 0.4f, 1}));
  EXPECT_EQ(dkAnnotGetBorder(note).width, 3);
  EXPECT_EQ(dkAnnotGetTitle(note), u"Zoë");
  EXPECT_EQ(dkAnnotGetContents(note), u"Прочти\nэто");
  // The line break in the contents becomes a blank here, while dkAnnotGetContents() keeps it.
  EXPECT_EQ(dkAnnotGetDisplayText(note, DKAnnotPrefix::Subtype), u"Text: Прочти это");

  // With its window it leaves the page and the file.
  const DKRef ref = note->ref;
  EXPECT_EQ(dkAnnotItemDeletePopup(page, note), 0);
  // The index is asked for only now: taking out the window at 0 has moved the note from 1 to 0.
  EXPECT_EQ(dkPageDeleteAnnot(page, dkPageFindAnnot(page, note)), 0);
  EXPECT_EQ(dkPageGetAnnotCount(page), 0);
  EXPECT_TRUE(dkDocGetObj(saved.get(), ref).isNull());
  EXPECT_EQ(dkPageDeleteAnnot(page, 0), VNK_OUT_OF_RANGE);
  // The reopened document is a temporary that lives to the end of the statement, just long enough
  // for its page to be counted.
  EXPECT_EQ(dkPageGetAnnotCount(dkDocGetPage(reopen(saved.get()).get(), 0)), 0);
}

TEST(Annots, LinksLeadWhereTheyWereSet) {
  auto doc = dkDocCreate(200, 100);
  dkDocInsertBlankPage(doc.get(), 1, 200, 100);
  DKPage* page = dkDocGetPage(doc.get(), 0);
  // Boxes are stacked upwards without overlap, 10 points each: box(3) reaches from 30 to 40.
  const auto box = [](double i) { return Rect{i * 10 + 10, 0, i * 10, 10}; };
  EXPECT_EQ(dkAnnotSetURL(addLink(page, box(0), "URI"), "example.org/a ü"), 0);
  EXPECT_EQ(dkAnnotSetURL(addLink(page, box(1), "URI"), "mailto:a@example.org"), 0);
  EXPECT_EQ(dkAnnotSetActionFile(addLink(page, box(2), "Launch"), "C:\\Übung\\a.pdf"), 0);
  DKDest dest;
  dest.page = 1;
  dest.fit = DKDest::Rectangle;
  dest.view = {80, 20, 30, 90};
  EXPECT_EQ(dkAnnotSetDest(addLink(page, box(3), "GoTo"), dest), 0);
  // Pages count from 0, so with two pages 1 is the last. The refused call must leave the earlier
  // destination alone, which read(3) shows below.
  dest.page = 2;
  EXPECT_NE(dkAnnotSetDest(dkPageGetAnnot(page, 3), dest), 0) << "there is no such page";
  EXPECT_NE(dkAnnotSetURL(addLink(page, box(4), nullptr), "example.org"), 0) << "without an action";

  const auto saved = reopen(doc.get());
  page = dkDocGetPage(saved.get(), 0);
  const auto read = [&](int i) { return dkDictReadLink(saved.get(), dkPageGetAnnot(page, i)); };
  EXPECT_EQ(read(0).target, "http://example.org/a%20%C3%BC");
  EXPECT_EQ(read(1).target, "mailto:a@example.org");
  EXPECT_EQ(read(2).target, "C:/Übung/a.pdf");
  EXPECT_EQ(read(2).kind, DKLink::File);
  ASSERT_EQ(read(3).kind, DKLink::Place);
  EXPECT_EQ(read(3).dest.page, 1);
  EXPECT_EQ(read(3).dest.view.right, 90);
  EXPECT_EQ(dkAnnotGetDisplayText(dkPageGetAnnot(page, 1), DKAnnotPrefix::None), u"mailto:a@example.org");

  // Calls above failed on purpose, so the error is cleared to make sure that the code read below
  // comes from dkAnnotGetActionType().
  vnkErrorClear();
  EXPECT_EQ(dkAnnotGetActionType(dkPageGetAnnot(page, 4)), nullptr);
  EXPECT_EQ(vnkErrorCode(), VNK_SYNTAX);
  // A Dest entry alone makes the link a GoTo, without an action dictionary and whatever its value
  // is.
  dkDictPut(dkPageGetAnnot(page, 4), DKN.Dest, DKObj(DKN.A));
  EXPECT_EQ(dkAnnotGetActionType(dkPageGetAnnot(page, 4))->view(), "GoTo");
}

TEST(Annots, ArrowsOnSlidesTurnThePages) {
  auto doc = dkDocCreate(200, 100);
  dkDocInsertBlankPage(doc.get(), 1, 200, 100);
  DKPage* page = dkDocGetPage(doc.get(), 0);
  DKDict* arrow = addLink(page, {10, 0, 0, 10}, "Named");
  // Renames the action of the one link, then looks it up by a point inside its box as if page
  // "from" were shown. Whatever does not end at a page gives -1.
  const auto leads = [&](const char* turn, int from) {
    dkDictPut(dkDictGetDict(arrow, DKN.A), dkNameCreate("N"), DKObj(dkNameCreate(turn)));
    const DKLink link = dkPageFindLink(page, {5, 5}, from);
    return link.kind == DKLink::Place ? link.dest.page : -1;
  };
  EXPECT_EQ(leads("NextPage", 0), 1);
  EXPECT_EQ(leads("NextPage", 1), -1) << "there is none";
  EXPECT_EQ(leads("PrevPage", 1), 0);
  EXPECT_EQ(leads("PrevPage", 0), -1);
  EXPECT_EQ(leads("LastPage", 0), 1);
  EXPECT_EQ(leads("FirstPage", 1), 0);
  EXPECT_EQ(leads("Print", 0), -1);
  // Simply adding one to -1 would lead to page 0, so an unknown start has to be told apart.
  EXPECT_EQ(leads("NextPage", -1), -1) << "nobody knows from where";
}

TEST(Annots, TheLinkUnderARectangleCoversMostOfIt) {
  auto doc = dkDocCreate(200, 100);
  DKPage* page = dkDocGetPage(doc.get(), 0);
  const Rect asked{10, 0, 0, 100};
  addLink(page, {10, 0, 0, 50}, "URI");
  EXPECT_EQ(dkPageFindLinkAt(page, asked), nullptr) << "half is not enough";
  addLink(page, {10, 0, 0, 60}, "URI");
  DKDict* best = addLink(page, {10, 0, 0, 80}, "Velno Table Box");
  // It covers 80 of the 100 points, as much as the best one, and the Named link after it covers
  // them all; neither may take its place.
  addLink(page, {10, 20, 0, 100}, "GoTo");
  addLink(page, asked, "Named");
  EXPECT_EQ(dkPageFindLinkAt(page, asked), best);
}

TEST(Annots, MarkedAreasKeepTheirSettings) {
  auto doc = dkDocCreate(200, 100);
  DKDict* area = addLink(dkDocGetPage(doc.get(), 0), {10, 0, 0, 10}, "Velno Image Box");
  DKImageBoxSettings settings;
  settings.format = 2;
  settings.resolution = 300;
  dkAnnotSetImageBoxSettings(area, settings);
  dkAnnotSetIID(area, "box-1");
  EXPECT_EQ(dkLinkSetActionFlags(area, 1), 0);
  EXPECT_EQ(dkLinkSetActionEnd(area, 3), 0);

  const auto saved = reopen(doc.get());
  area = dkPageGetAnnot(dkDocGetPage(saved.get(), 0), 0);
  EXPECT_EQ(dkAnnotGetImageBoxSettings(area), settings);
  EXPECT_EQ(dkAnnotGetIID(area), "box-1");
  int flags = 0;
  EXPECT_EQ(dkLinkGetActionFlags(area, flags), 0);
  EXPECT_EQ(flags, 1);
  // The end is kept in the action's dictionary, not in the annotation itself.
  EXPECT_EQ(dkDictGetInt(dkDictGetDict(area, DKN.A), dkNameCreate("End")), 3);
  // A note is no link, so it is refused by its type. It need not be on the page for that.
  EXPECT_EQ(dkLinkSetActionFlags(dkAnnotCreate(dkDocGetPage(saved.get(), 0), {}, DKN.Text), 1), VNK_TYPE_CHECK);
}

TEST(Annots, LinksHaveTheBorderThatReadersDraw) {
  const auto doc = dkDocCreate(200, 100);
  DKDict* link = dkDocCreateLinkAnnot(doc.get(), {40, 10, 20, 60});
  // Look and place are made afresh for each call, so nothing drawn earlier can be found in a later
  // result.
  const auto drawn = [&] {
    DKLookContent look;
    Rect place{40, 10, 20, 60};
    return dkAnnotDrawBorder(link, look, place) ? look.content : "";
  };
  // Left 10, bottom 20, then width 60 - 10 = 50 and height 40 - 20 = 20.
  EXPECT_NE(drawn().find("10 20 50 20 re"), std::string::npos);
  DKDict* style = dkDictMakeDict(link, DKN.BS);
  dkDictPut(style, DKN.S, DKObj(DKN.D));
  EXPECT_NE(drawn().find("[3 ] 0 d"), std::string::npos) << "the style counts, and has dashes of 3 points";
  // The Border entry is still there, but a BS entry goes before it, so a width of 0 there means no
  // line.
  dkDictPut(style, DKN.W, DKObj(0));
  EXPECT_EQ(drawn(), "");
  dkDictRemove(link, DKN.BS);
  dkDictRemove(link, DKN.Border);
  EXPECT_EQ(drawn(), "") << "without either there is none";
}
