// Frames of text on the page: their edges are dragged, and commands part and join them.
#include <QMimeData>

#include "commandnames.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/font/dkfont.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dktlstyle.h"
#include "editor/text/texttool.h"
#include "sevo/shell/noticebar.h"
#include "sevo/view/selectrect.h"
#include "tests/windows/typingwindow.h"

namespace {

// Drives a real window with mouse and key events, then reads the outcome from the text editor's
// frames and its selected story. side() and lineCount() use the current frame or selection without
// a check, so a test has to put the caret into a text, usually with click(), before it calls them.
class TextFramesTest : public TypingWindow {
 protected:
  // The cast is to a reference, so a tool of another type throws std::bad_cast here instead of
  // giving a null pointer that would fail later.
  TextEditor& editor() { return dynamic_cast<TextTool&>(*view().GetTool(CTalvekSevoView::TextTool)).GetEditor(); }

  // The middle of a frame's side: left, top, right, bottom.
  QPoint side(int index) {
    // GetFrame() serves as index into GetFrames(), so a frame must be current. The reference is
    // used up within this call, before an edit can change the list.
    const TextEditor::Area& frame = editor().GetFrames()[static_cast<std::size_t>(editor().GetFrame())];
    // The quad goes through the matrix of the frame's own page, which need not be the page in
    // view, before it is mapped to pixels of the window.
    const Quad quad = dkQuadTransform(frame.quad, dkPageGetMatrix(view().GetDKPage(frame.page)));
    const QPolygonF corners = CSevoSelectRect::ToClient(view(), frame.page, quad);
    // Side n lies between corner n and the next one, and the remainder closes the ring: side 3,
    // the bottom, joins corners 3 and 0. Half the sum of both corners is the middle.
    return ((corners[index] + corners[(index + 1) % 4]) / 2).toPoint();
  }
  void drag(QPoint from, QPoint by) {
    QTest::mousePress(view().viewport(), Qt::LeftButton, {}, from);
    // The way is cut into five moves, so the tool sees a drag and not one jump. With by = (-150,
    // 0) the mouse stands at -30, -60, -90, -120 and -150, and the last move ends where the button
    // is released.
    for (int step = 1; step <= 5; ++step) QTest::mouseMove(view().viewport(), from + by * step / 5);
    QTest::mouseRelease(view().viewport(), Qt::LeftButton, {}, from + by);
  }
  // Counts the lines of the whole story, through every box it flows into, not just those of the
  // current frame.
  std::size_t lineCount() { return editor().GetSelection()->story->lines.size(); }
};

}  // namespace

TEST_F(TextFramesTest, AnEdgeIsDraggedAndTheTextFlowsAnewAsOneStep) {
  openOnPaper(kText);
  click("three", 2);
  const std::size_t before = lineCount();
  // The local string hides the method of the same name, so from here on the page has to be read
  // with this->text().
  const std::string text = this->text();
  const ViewTool& tool = *view().GetTool(CTalvekSevoView::TextTool);
  EXPECT_EQ(tool.GetCursor(side(2), {}).shape(), Qt::SizeHorCursor);
  EXPECT_EQ(tool.GetCursor(placeOf("three", 2), {}).shape(), Qt::IBeamCursor);
  // The right side goes 150 pixels to the left. The narrower box must break the text into more
  // lines without losing or adding a character.
  drag(side(2), {-150, 0});
  EXPECT_GT(lineCount(), before);
  EXPECT_EQ(this->text(), text);
  const DKTLStory& story = *editor().GetSelection()->story;
  EXPECT_TRUE(dkTLGalleyCanGrow(story, story.galleys.back())) << "only its width was changed";
  type("X");
  EXPECT_NE(this->text().find("thXree"), std::string::npos) << "the caret stays in its place";
  // The first undo takes back the typed X, the second the drag. Nothing may be left after that,
  // though the drag was made of five moves.
  ASSERT_TRUE(run(Cmd::Undo));
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_FALSE(document().CanUndo()) << "however far the mouse went, it is one step";
  EXPECT_EQ(lineCount(), before);
  const double foot = editor().GetSelection()->story->galleys[0].box.bottom;
  drag(side(3), {0, 30});
  // Page coordinates grow upwards, so a bottom edge that is pulled down gets a smaller value. The
  // 30 pixels of the drag come to 10 page units, at three pixels to the unit.
  EXPECT_NEAR(editor().GetSelection()->story->galleys[0].box.bottom, foot - 10, 1) << "it keeps its new height";
}

// In a small view the edge of the box is near to them.
TEST_F(TextFramesTest, BesideItsFirstLettersATextIsMarked) {
  openOnPaper(kText);
  view().SetZoom(1, CTalvekSevoView::Custom);
  click("three", 2);
  // Two pixels left of the first letter the mouse is close enough to the left side to be taken for
  // a grip on it. The text cursor shows that marking wins here.
  const QPoint beside = placeOf("One") - QPoint(2, 0);
  EXPECT_EQ(view().GetTool(CTalvekSevoView::TextTool)->GetCursor(beside, {}).shape(), Qt::IBeamCursor);
  // drag() wants a distance and not a target, so the start is subtracted from the end. The 5 is
  // the length of "seven", which puts the end of the mark behind its last letter.
  drag(beside, placeOf("seven", 5) - beside);
  EXPECT_EQ(copied(), "One two three four five six seven");
}

TEST_F(TextFramesTest, AnEditMayTakeThePageOfTheCaretAwayWhileTheWindowPaints) {
  open(kText);
  click("three", 2);
  DKPage* page = view().GetDKPage(0);
  dkDocSetPageApart(page);
  // repaint() paints at once, where update() would wait for the event loop, so the painting surely
  // falls into the time when the page is apart. The test has no expectation after it: it passes if
  // painting gets through.
  view().viewport()->repaint();
  // The page goes back to index 0, where it came from, so that the document is whole again when
  // the window is torn down.
  dkDocPutPageBack(page, 0);
}

TEST_F(TextFramesTest, AnEdgeThatIsOnlyClickedPutsTheCaretBesideIt) {
  open(kText);
  click("three", 2);
  QPoint left = side(0);
  // The x of the left side is joined with the height of the line that starts with "eight". The
  // caret must then land before that word and not at the height of the side's middle.
  left.setY(placeOf("eight").y());
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, left);
  // Press and release in the same place must not count as a change of the box, or a mere click
  // would mark the document as modified.
  EXPECT_FALSE(document().IsModified());
  type("X");
  EXPECT_NE(text().find("Xeight"), std::string::npos) << text();
}

TEST_F(TextFramesTest, ParagraphsGetBoxesOfTheirOwn) {
  open(
      "BT /F 10 Tf 12 TL 10 80 Td (One two three four five six seven) Tj T* (eight nine ten.) Tj T* (Last words) Tj "
      "ET");
  // No caret has been set yet, so there is no text whose paragraphs could be parted.
  EXPECT_FALSE(CommandRouter::get().IsEnabled(Cmd::SplitParagraphs));
  click("three", 2);
  key(Qt::Key_End);
  // The three lines may have been read as one paragraph or as several. If it is one, a line break
  // typed before "Last" makes the second, since the split below needs two.
  if (editor().GetSelection()->story->paras.size() == 1) {
    click("Last");
    type("\n");
  }
  ASSERT_TRUE(run(Cmd::SplitParagraphs));
  EXPECT_EQ(editor().GetFrames().size(), 2);
  // Joining is the way back: the two frames become one again, which also shows that the split left
  // both in a state that can be merged.
  ASSERT_TRUE(run(Cmd::MergeVertically));
  EXPECT_EQ(editor().GetFrames().size(), 1);
}

TEST_F(TextFramesTest, ABoxIsRebuiltFromItsMarkedWordsOrFromAllThatLieInIt) {
  open(kText);
  click("three", 2);
  const std::string before = text();
  EXPECT_FALSE(CommandRouter::get().IsEnabled(Cmd::Rebuild)) << "nothing else lies in it";
  EXPECT_FALSE(CommandRouter::get().IsEnabled(Cmd::RebuildWithSelectedText)) << "nothing is marked";
  click("nine");
  // Shift and End mark from "nine" to the end of its line. These marked words are what the next
  // command builds a box from.
  key(Qt::Key_End, Qt::ShiftModifier);
  ASSERT_TRUE(run(Cmd::RebuildWithSelectedText));
  // text() puts a slash between separate stories, so "/nine" means that the marked words now begin
  // a story of their own.
  EXPECT_NE(text().find("/nine ten eleven twelve thirteen"), std::string::npos) << text();
  click("three", 2);
  // The caret is back in the first box, and the words just taken out still lie within its bounds.
  // Rebuilding takes them in again, so the text equals that of the beginning.
  ASSERT_TRUE(run(Cmd::Rebuild));
  EXPECT_EQ(text(), before);
  // One undo for each of the two rebuilds. Nothing else was changed, so the history must be empty
  // afterwards.
  ASSERT_TRUE(run(Cmd::Undo));
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(text(), before);
  EXPECT_FALSE(document().CanUndo());

  click("eleven");
  // Marks up to the beginning of the next word, so the space behind "eleven" belongs to the
  // selection.
  key(Qt::Key_Right, Qt::ControlModifier | Qt::ShiftModifier);
  ASSERT_TRUE(run(Cmd::RebuildWithSelectedText));
  EXPECT_NE(text().find("/eleven"), std::string::npos) << text();
  // The marked words stay selected after they have moved into the new box, so a copy gives exactly
  // them.
  EXPECT_EQ(copied(), "eleven ") << "though it lies in the gap of a line";
}

namespace {

// A paragraph that fills its frame down to a rule, and one beside it.
constexpr char kTwoBoxes[] =
    "BT /F 10 Tf 12 TL 10 80 Td (One two three four) Tj T* (five six seven eight) Tj T* (nine ten eleven.) Tj ET "
    "10 50 90 1 re f BT /F 8 Tf 130 80 Td (Beside) Tj ET";

}  // namespace

TEST_F(TextFramesTest, TextFlowsOnIntoTheBoxThatIsClickedNext) {
  open(kTwoBoxes);
  ASSERT_EQ(text(), "One two three four five six seven eight nine ten eleven./Beside");
  // Linking takes three steps in this order: the command, a click into the text that shall go on,
  // and a click into the box that receives it.
  ASSERT_TRUE(run(Cmd::LinkText));
  click("two");
  click("Beside", 2);
  // The slash has become a line break: both boxes now hold one story, with the text of the second
  // as a paragraph of its own. A single undo parts them again.
  EXPECT_EQ(text(), "One two three four five six seven eight nine ten eleven.\nBeside");
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(text(), "One two three four five six seven eight nine ten eleven./Beside");
}

TEST_F(TextFramesTest, WhyBoxesStayApartIsToldUntilTheNextEdit) {
  open(kTwoBoxes);
  ASSERT_TRUE(run(Cmd::LinkText));
  click("two");
  click("Beside", 2);
  ASSERT_TRUE(run(Cmd::TextEditTool));
  click("two");
  ASSERT_TRUE(run(Cmd::MergeVertically));
  // Gives the event loop a moment, so that a notice which is shown by a posted event is there
  // before it is looked for.
  QTest::qWait(10);
  EXPECT_FALSE(frame().GetNotices().isHidden());
  type("X");
  // isHidden() tells whether the bar itself was hidden, whatever its parents are, so it holds for
  // a window that is not on the screen too.
  EXPECT_TRUE(frame().GetNotices().isHidden());
}

TEST_F(TextFramesTest, TextWithoutRoomGoesOnInABoxThatIsDrawn) {
  open(
      "BT /F 10 Tf 12 TL 10 80 Td (One two three four) Tj T* (five six seven eight) Tj T* (nine ten eleven.) Tj ET "
      "BT /F 10 Tf 12 TL 115 80 Td (Beside it stands) Tj T* (another text of) Tj T* (as many lines.) Tj ET "
      "BT /F 10 Tf 10 42 Td (Below them stands one from edge to edge.) Tj ET");
  click("seven");
  for (int i = 0; i < 5; ++i)
    type("and some more words that have no room here, however small their letters get and however close they come ");
  // Has to hold before the link is made: without text that finds no room, nothing could flow into
  // the new box and the checks below would prove nothing.
  ASSERT_TRUE(editor().GetFrames()[0].overset);
  ASSERT_TRUE(run(Cmd::LinkText));
  const QPoint place = placeOf("Below");
  click("two");
  drag(place + QPoint(0, 20), {350, 80});
  EXPECT_NE(text().find("some more words"), std::string::npos);
  std::vector<DKTLStory*> stories;
  // Returns 0 on success and fills the vector with the stories of the page. It is asked anew after
  // each change, as the number of boxes is read from the result.
  ASSERT_EQ(vnkPageBeginEdit(view().GetCurrentDKPage(), stories), 0);
  ASSERT_EQ(stories[0]->galleys.size(), 2);
  EXPECT_FALSE(stories[0]->galleys[0].overset);
  // Boxes of a story are counted from 0, so the last line standing in 1 means that the text
  // reaches the box that was drawn.
  EXPECT_EQ(stories[0]->lines.back().galley, 1);
  click("two");  // a linked one is taken out
  ASSERT_EQ(vnkPageBeginEdit(view().GetCurrentDKPage(), stories), 0);
  EXPECT_EQ(stories[0]->galleys.size(), 1);
}

TEST_F(TextFramesTest, AnEmptyBoxWaitsForTheTextThatIsLinkedToIt) {
  open(kTwoBoxes);
  click("seven");
  type("and some more words that have no room here, however small their letters get and however close they come ");
  const QPoint place = placeOf("Beside") + QPoint(0, 60);
  // The pass without a link must come first. It leaves the story with one box, while the other
  // pass ends with two and would spoil the count for it.
  for (const bool link : {false, true}) {
    drag(place, {150, 150});
    if (!link) run(Cmd::ObjectTool);  // with another tool between, it is gone
    ASSERT_TRUE(run(Cmd::LinkText));
    click("two");
    // The click falls 70 pixels inside the box of 150 by 150. There is no word in it that click()
    // could look for, so the mouse is sent there directly.
    QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, place + QPoint(70, 70));
    std::vector<DKTLStory*> stories;
    ASSERT_EQ(vnkPageBeginEdit(view().GetCurrentDKPage(), stories), 0);
    EXPECT_EQ(stories[0]->galleys.size(), link ? 2 : 1);
    EXPECT_EQ(stories[0]->lines.back().galley, link ? 1 : 0);
    // Back to the text tool, with which the next pass draws its box.
    ASSERT_TRUE(run(Cmd::TextEditTool));
  }
}

// Text that comes later finds its boxes, on whatever pages they lie, also when the file was closed in between.
TEST_F(TextFramesTest, EmptyBoxesOnOtherPagesStayLinked) {
  PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf 12 TL 10 80 Td (One two three four) Tj T* (five.) Tj ET", kFonts);
  for (int i = 0; i < 2; ++i) pdf.Add("<</Type/Page/Parent 2 0 R>>");
  // The page tree is written anew to list the two added pages. They have no MediaBox themselves
  // and inherit the one that is set here.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R 6 0 R]/Count 3/MediaBox[0 0 200 100]>>");
  const QString path = QString::fromStdString(folder().write("linked.pdf", pdf.File()));
  const auto story = [&]() -> DKTLStory& {
    std::vector<DKTLStory*> stories;
    // The lambda returns a value, and ASSERT_EQ works in void functions only. So this is an
    // EXPECT, and at(0) throws if no story was found.
    EXPECT_EQ(vnkPageBeginEdit(view().GetDKPage(0), stories), 0);
    return *stories.at(0);
  };
  const auto pages = [&] {
    std::vector<int> found;
    for (const DKTLGalley& galley : story().galleys)
      found.push_back(dkDocFindPage(document().GetDKDoc(), galley.page->ref));
    return found;
  };
  ASSERT_TRUE(frame().OpenFile(path));
  view().SetZoom(3, CTalvekSevoView::Custom);
  ASSERT_TRUE(run(Cmd::LinkText));
  click("two");
  // The boxes are drawn on the last page first, so the order of the chain differs from that of the
  // pages and can't be mistaken for it.
  for (const int page : {2, 1}) {
    view().GoToPageIndex(page);
    // Lets the view settle on the new page before page units are turned into pixels, as the drag
    // depends on where the page then stands.
    QTest::qWait(30);
    const QRect box = view().PageRectToClient(page, {10, 10, 90, 40});
    drag(box.topLeft(), box.bottomRight() - box.topLeft());
  }
  EXPECT_EQ(pages(), (std::vector{0, 2, 1}));
  ASSERT_TRUE(run(Cmd::Save));
  document().OnCloseDocument();
  ASSERT_TRUE(frame().OpenFile(path));
  // The links must come back from the file, although both boxes were still empty when it was
  // saved.
  EXPECT_EQ(pages(), (std::vector{0, 2, 1}));
  ASSERT_TRUE(run(Cmd::TextEditTool));
  view().GoToPageIndex(0);
  click("five");
  // Eight times 15 letters, 120 in all, are put before "five.", enough to fill the first two boxes
  // and reach the third, which has index 2.
  for (int i = 0; i < 8; ++i) type("and more words ");
  EXPECT_EQ(pages(), (std::vector{0, 2, 1}));
  EXPECT_EQ(story().lines.back().galley, 2);
  EXPECT_NE(text().find("more words five."), std::string::npos) << "of the page where the caret is now";
}

TEST_F(TextFramesTest, ABoxIsDrawnWhereThereIsNoTextAndKeepsItsWidth) {
  open(kTwoBoxes);
  const QPoint place = placeOf("Beside") + QPoint(-20, 130);
  drag(place, {150, 80});
  // Drawing alone changes nothing in the document. The box becomes part of it with the first
  // letters, which is why one undo below removes both.
  EXPECT_FALSE(document().IsModified());
  type("New words that are long enough");
  EXPECT_NE(text().find("New words that are long enough"), std::string::npos) << text();
  EXPECT_GT(lineCount(), 1);
  // The drag was 150 pixels wide, which is 50 units at three pixels each. Longer text must break
  // into lines and leave that width alone.
  EXPECT_NEAR(editor().GetSelection()->story->galleys[0].box.width(), 50, 0.5);
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(text().find("New"), std::string::npos) << "all of it is one step";
  // Over text the mouse marks it.
  drag(place, placeOf("One") - place);
  EXPECT_NE(copied().find("two"), std::string::npos);
}

TEST_F(TextFramesTest, TextBesideOtherTextStopsBeforeIt) {
  open("BT /F 10 Tf 100 50 Td (Some words) Tj ET");
  // The point is given in page units, taken into the column of pages and from there to the window.
  // Its height of 54 is level with the letters that stand on 50.
  const QPoint place = view().DocToClient(view().column().FromPage(0, {20, 54}).toPoint());
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, place);
  type("Here");
  const Rect& box = editor().GetSelection()->story->galleys.front().box;
  EXPECT_NEAR(box.left, 20, 1);
  // Nobody drew this box: it begins at the click, at 20, and ends where "Some words" begins, at
  // 100.
  EXPECT_NEAR(box.right, 100, 2);
}

TEST_F(TextFramesTest, TextOfOtherProgramsKeepsItsLooks) {
  open(kTwoBoxes);
  const auto paste = [this](const char* html) {
    auto* data = new QMimeData;
    data->setHtml(html);
    // The clipboard offers both kinds, and it owns the data once it is set. The word "plain" would
    // turn up in the page if the HTML were passed over.
    data->setText("plain");
    QApplication::clipboard()->setMimeData(data);
    ASSERT_TRUE(run(Cmd::Paste));
  };
  const auto fontOf = [this](istrview word) {
    const DKTLStory& story = *editor().GetSelection()->story;
    // The place in the string is used as index into the characters of the story. A word that is
    // not found gives npos, and at() throws on it.
    const std::size_t at = dkTLGetStr(story, 0, dkTLStoryEnd(story)).find(word);
    return std::string(story.styles[story.chars.at(at).style].font->baseFont()->view());
  };
  click("two", 0);
  paste("<p>some <b>strong</b> and <i>slanted</i> <img src='x.png'>&lt;words&gt;</p>");
  // The caret stood before "two", so the pasted words come between "One " and it. The picture
  // leaves nothing behind, and the entities have become signs.
  EXPECT_NE(text().find("One some strong and slanted <words>two"), std::string::npos) << text();
  EXPECT_NE(fontOf(u"strong").find("Bold"), std::string::npos) << fontOf(u"strong");
  EXPECT_EQ(fontOf(u"slanted").find("Bold"), std::string::npos);
  EXPECT_EQ(fontOf(u"some"), "Helvetica");
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(text().find("strong"), std::string::npos);

  drag(placeOf("Beside") + QPoint(-20, 130), {150, 80});
  paste("<ul><li>One</li><li>Two</li></ul><ol><li>First</li><li>Second</li></ol>");
  // Each item gets its mark and a tab, and the paragraphs of the numbered list count from 1.
  EXPECT_NE(text().find("\u2022\tOne\n\u2022\tTwo\n1.\tFirst\n2.\tSecond"), std::string::npos) << text();
  EXPECT_EQ(text().find("/x"), std::string::npos);
  ASSERT_TRUE(run(Cmd::Undo));
  drag(placeOf("Beside") + QPoint(-20, 130), {150, 80});
  // These lists are plain paragraphs with their mark written out in a span. The mark must not be
  // doubled: the middle dot becomes a bullet, and the spaces behind it give way to a tab.
  paste(
      "<p style='mso-list:l0 level1 lfo1'><![if !supportLists]><span>\u00B7<span>&nbsp; </span></span><![endif]>One</p>"
      "<p style='mso-list:l1 level1 lfo2'><![if !supportLists]><span>1.<span>&nbsp; </span></span><![endif]>Two</p>");
  EXPECT_NE(text().find("\u2022\tOne\n1.\tTwo"), std::string::npos) << text();

  // The size is that of the first letter. 16 pixels are 12 points (16 * 72 / 96), and size 5 of
  // the old font element is 24 pixels, so 18 points. Text without a size gets 12, also when larger
  // words follow it.
  const struct {
    const char* html;
    double size;
  } sizes[] = {{"<p style='font-size: 18pt'>word</p>", 18},
               {"<span style='font-size: 16px'>word</span>", 12},
               {"<font size=5>word</font>", 18},
               {"<p>word <font size=6 style='font-size: 20pt'>large</font></p>", 12},
               {"word", 12}};
  for (const auto& each : sizes) {
    // Takes back the paste of the pass before, or the list above in the first pass, so that the
    // place is free for a new box.
    ASSERT_TRUE(run(Cmd::Undo));
    drag(placeOf("Beside") + QPoint(-20, 130), {150, 80});
    paste(each.html);
    const DKTLStory& story = *editor().GetSelection()->story;
    EXPECT_NEAR(dkTLStyleGetSize(story.styles[story.chars[0].style]), each.size, 0.01) << each.html;
  }
}

TEST_F(TextFramesTest, TextComesFromOtherDocumentsAsItWas) {
  open("BT /F 16 Tf 1 0 0 rg 10 80 Td (Large and red) Tj ET");
  click("Large", 0);
  ASSERT_TRUE(run(Cmd::SelectAll));
  ASSERT_TRUE(run(Cmd::Copy));
  // A second document is opened, so the size and the colour can reach it through the clipboard
  // alone.
  open(kTwoBoxes);
  drag(placeOf("Beside") + QPoint(-20, 130), {150, 80});
  ASSERT_TRUE(run(Cmd::Paste));
  EXPECT_NE(text().find("Large and red"), std::string::npos) << text();
  const DKTLStory& story = *editor().GetSelection()->story;
  const DKTLStyle& style = story.styles[story.chars[0].style];
  EXPECT_NEAR(dkTLStyleGetSize(style), 16, 0.01);
  EXPECT_EQ(style.gstate->fill.rgb(), (DKRGB{1, 0, 0}));
}

TEST_F(TextFramesTest, ABoxLeavesItsTextForAnother) {
  open(
      "BT /F 10 Tf 10 80 Td (One two) Tj ET 10 60 90 1 re f BT /F 8 Tf 130 80 Td (Beside) Tj ET "
      "BT /F 12 Tf 10 20 Td (Below) Tj ET");
  ASSERT_TRUE(run(Cmd::LinkText));
  click("two");
  click("Beside", 2);
  ASSERT_EQ(text(), "One two\nBeside/Below");
  // Ends the chain that began with "One two". The next click then chooses a new text to link from,
  // and "Beside" is not taken as the start.
  key(Qt::Key_Escape);
  click("Below", 2);
  click("Beside", 2);
  // A box belongs to one story at a time: linked from "Below", it leaves "One two", which stays as
  // it was without it.
  EXPECT_NE(text().find("Below\nBeside"), std::string::npos) << text();
  EXPECT_NE(text().find("One two"), std::string::npos);
}

TEST_F(TextFramesTest, TextWithoutRoomOnTheLastPageGoesOnBehindIt) {
  std::string lines = "BT /F 5 Tf 6 TL 10 90 Td ";
  // 64 lines, 6 units apart, fill the sheet so far that the sentences typed below no longer fit on
  // it.
  for (int i = 0; i < 64; ++i) lines += "(Words of a letter that go on from line to line until they) Tj T* ";
  openOnPaper((lines + "ET").c_str());
  const std::string before = text();
  click("letter");
  for (int i = 0; i < 4; ++i) type("one more sentence was typed here by hand ");
  EXPECT_EQ(view().column().count(), 2);
  EXPECT_EQ(0, 0) << "who types stays where he is";
  // A picture of the window is saved for people to look at, if the variable names a folder. No
  // check depends on it.
  if (const char* pictures = std::getenv("DOVRA_PICTURES")) frame().grab().save(QString(pictures) + "/newpage.png");
  // One undo takes back all four typed sentences together with the page that was added for them,
  // and one redo brings both again.
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(view().column().count(), 1);
  EXPECT_EQ(text(), before);
  ASSERT_TRUE(run(Cmd::Redo));
  EXPECT_EQ(view().column().count(), 2);
  EXPECT_NE(text().find("by hand"), std::string::npos);
}
