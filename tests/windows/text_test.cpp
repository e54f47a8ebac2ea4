// Text on pages: finding, replacing, typing, marking.
#include <QClipboard>
#include <QLabel>
#include <QLineEdit>
#include <QTest>

#include "commandnames.h"
#include "corvan2/page/vnkpagetext.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkbookmark.h"
#include "dkd/security/dksecurity.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpagetext.h"
#include "editor/find/finddlg.h"
#include "sevo/document/restrictions.h"
#include "sevo/shell/wishes.h"
#include "tests/support/pdfbuilder.h"
#include "tests/windows/editorwindow.h"

namespace {

// Finds, replaces, types and marks text in the editor window and compares the page's text or the
// clipboard after each step. The tests build a small PDF whose text stands at known points, open
// it, and send keys and mouse events to the view. Page points become pixels through
// column().FromPage and DocToClient, so a test that sets the zoom does so before it computes a
// place. After the text tool is chosen, short waits let pending events run before the mouse is
// used.
class Text : public EditorWindow {
 protected:
  // Needs the dialog to exist, so FindText or FindAndReplace has to run first. The first child of
  // the frame that is a CFindDialog is taken, and later ones are passed over.
  CFindDialog& findDialog() {
    CFindDialog* find = nullptr;
    for (QDialog* each : frame().findChildren<QDialog*>()) find = find ? find : dynamic_cast<CFindDialog*>(each);
    return *find;
  }
};

}  // namespace

TEST_F(Text, TextIsFoundAndShown) {
  const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
  const PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf 10 50 Td (One word and one more) Tj ET", fonts);
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("words.pdf", pdf.File()))));
  ASSERT_TRUE(run(Cmd::FindText));
  CFindDialog& find = findDialog();
  const auto search = [&](const char* text) {
    find.findChild<QComboBox*>("text")->setEditText(text);
    find.FindNext();
    return find.findChild<QLabel*>("status")->text();
  };
  // Case is ignored, so "ONE" finds both One and one, and FindAgain then goes on to the second.
  EXPECT_EQ(search("ONE"), "Page 1: 1 of 2");
  EXPECT_TRUE(run(Cmd::FindAgain));
  EXPECT_EQ(find.findChild<QLabel*>("status")->text(), "Page 1: 2 of 2");
  EXPECT_EQ(search("two"), "'two' was not found.");
  // QString::isRightToLeft goes by the first character with a strong direction. The sentence
  // begins with the quoted word, so without some provision the Hebrew letters would turn the whole
  // of it round.
  EXPECT_FALSE(search("\u05D2\u05D2").isRightToLeft()) << "the sentence is English, whatever it is about";
}

TEST_F(Text, TextIsReplaced) {
  const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
  PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf 10 70 Td (old and old) Tj 0 -40 Td (older) Tj ET", fonts);
  // The new objects get the next free numbers: the second page becomes 5 and its content 6, as
  // Kids and Contents name them. The MediaBox stands here so that both pages inherit it.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 100]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Contents 6 0 R/Resources<<" + fonts + ">>>>");
  pdf.AddStream("", "BT /F 10 Tf 10 70 Td (old) Tj ET");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("replace.pdf", pdf.File()))));
  const auto text = [&](int page) {
    return istrtoUTF8(vnkPageGetText(dkDocGetPage(document().GetDKDoc(), page)).text);
  };
  ASSERT_TRUE(run(Cmd::FindAndReplace));
  CFindDialog& dialog = findDialog();
  // The replacement contains the searched word itself, so a search that went back over its own
  // result would never get past the first place.
  dialog.findChild<QComboBox*>("replacement")->setEditText("old one");
  const auto click = [&](const char* button) { dialog.findChild<QAbstractButton*>(button)->click(); };
  dialog.findChild<QComboBox*>("text")->setEditText("");
  click("next");
  EXPECT_TRUE(dialog.findChild<QComboBox*>("replacement")->isVisible()) << "without a text it goes on asking for both";
  dialog.findChild<QComboBox*>("text")->setEditText("old");
  click("replace");  // finds the first one
  click("replace");
  EXPECT_EQ(text(0), "old one and old older");
  click("replace");
  EXPECT_EQ(text(0), "old one and old one older") << "what was just written is not found again";
  // From here on older no longer counts as a hit, which is why it survives replaceAll and the
  // later replacement.
  dialog.findChild<QAbstractButton*>("wholeWords")->click();
  dialog.findChild<QComboBox*>("replacement")->setEditText("new");
  // Viewing mode forbids the edit, so replaceAll has to bring up a message. Editing is restored
  // before the next click, which then changes both pages.
  GetRestrictions().SetWorkMode(WorkMode::Viewing);
  EXPECT_NE(messageOf([&] { click("replaceAll"); }), "") << "says why not";
  GetRestrictions().SetWorkMode(WorkMode::Editing);
  click("replaceAll");
  EXPECT_EQ(text(0), "new one and new one older");
  EXPECT_EQ(text(1), "new");
  ASSERT_TRUE(run(Cmd::Undo));
  // One Undo restores both pages. The two texts are joined without a blank, hence "olderold".
  EXPECT_EQ(text(0) + text(1), "old one and old one olderold") << "one step for Undo";

  click("replace");
  // Opens the first line for typing. Home and Shift+End then mark all of it, so the typed words
  // take its place.
  GetWishes().EditTextAt(view().DocToClient(view().column().FromPage(0, {15, 73}).toPoint()));
  QTest::keyClick(&view(), Qt::Key_Home);
  QTest::keyClick(&view(), Qt::Key_End, Qt::ShiftModifier);
  QTest::keyClicks(&view(), "this is old");
  QTest::keyClick(&view(), Qt::Key_Home);  // a search begins at the caret
  // The line was written anew after the last search, so this press looks for old again from the
  // caret and changes nothing yet. The next press replaces it.
  click("replace");
  EXPECT_EQ(text(0), "this is old older") << "what was typed meanwhile comes first";
  click("replace");
  EXPECT_EQ(text(0), "this is new older");
  dialog.reject();
}

TEST_F(Text, WhatWasTypedStaysSelectedAndIsSaved) {
  const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
  const PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf 10 50 Td (Old words) Tj ET", fonts);
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("typing.pdf", pdf.File()))));
  ASSERT_TRUE(run(Cmd::TextEditTool));
  QTest::qWait(50);
  const auto click = [&] {
    const QPoint place = view().DocToClient(view().column().FromPage(0, {20, 53}).toPoint());
    QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, place);
  };
  const auto text = [&] { return istrtoUTF8(vnkPageGetText(view().GetCurrentDKPage()).text); };
  click();
  // Changing the tool turns the text with the caret into a selected object, so DeleteSelection
  // removes all of it rather than one letter.
  ASSERT_TRUE(run(Cmd::ObjectTool));
  ASSERT_TRUE(run(Cmd::DeleteSelection)) << "the text is selected as an object now";
  EXPECT_EQ(text(), "");
  ASSERT_TRUE(run(Cmd::Undo));
  ASSERT_TRUE(run(Cmd::TextEditTool));
  QTest::qWait(20);
  click();
  QTest::keyClick(&view(), Qt::Key_End);
  QTest::keyClicks(&view(), " here");
  ASSERT_TRUE(document().DoSave());
  EXPECT_EQ(text(), "Old words here");
  QTest::keyClicks(&view(), " too");
  EXPECT_EQ(text(), "Old words here too") << "a save leaves the caret where it is";
  // Typing after the save is a step of its own: Undo takes back " too" and leaves the saved "
  // here".
  EXPECT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(text(), "Old words here");
}

// Who has clicked a text goes on reading with the keys that did it before.
TEST_F(Text, PagesAreTurnedFromTheLastLineOfAText) {
  const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
  // The page is 2000 points high with its text at the very top, so a PageDown that scrolls has
  // plenty of room. The two further pages are blank.
  PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf 10 1970 Td (A line) Tj 0 -12 Td (and the last) Tj ET", fonts);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R 6 0 R]/Count 3/MediaBox[0 0 200 2000]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R>>");
  pdf.Add("<</Type/Page/Parent 2 0 R>>");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("long.pdf", pdf.File()))));
  view().SetZoom(1, CTalvekSevoView::Custom);
  ASSERT_TRUE(run(Cmd::TextEditTool));
  QTest::qWait(50);
  const QPoint place = view().DocToClient(view().column().FromPage(0, {20, 1973}).toPoint());
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, place);
  const auto press = [&](Qt::KeyboardModifiers modifiers = {}) {
    const int before = view().GetScrollPosition().y();
    QTest::keyClick(&view(), Qt::Key_PageDown, modifiers);
    // At zoom 1 a real page turn moves by far more than 50 pixels; a small adjustment to keep the
    // caret in view does not count.
    return view().GetScrollPosition().y() > before + 50;
  };
  EXPECT_FALSE(press()) << "to the text's end first";
  EXPECT_TRUE(press());
  EXPECT_TRUE(press());
  EXPECT_TRUE(press(Qt::ControlModifier));
  // The first PageDown took the caret to the last line at the same distance from the left. The
  // click was at x 20, and in Helvetica "an" ends near 10 + 11.1 = 21.1, so the sign goes in after
  // it. Scrolling on has not moved the caret.
  QTest::keyClicks(&view(), "!");
  EXPECT_EQ(istrtoUTF8(vnkPageGetText(view().GetCurrentDKPage()).text), "A line an!d the last") << "the caret waited";
}

TEST_F(Text, ArrowsAndDeletingFollowLinesFromTheRight) {
  // The Differences array makes the codes of A, B and C draw alef, bet and gimel, so the stream
  // stays plain ASCII while the page holds Hebrew.
  const std::string fonts =
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica"
      "/Encoding<</Differences[65/afii57664/afii57665/afii57666]>>>>>>";
  const PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf 90 50 Td (ABC) Tj ET", fonts);  // read from C to A
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("right.pdf", pdf.File()))));
  ASSERT_TRUE(run(Cmd::TextEditTool));
  view().SetZoom(12, CTalvekSevoView::Custom);
  QTest::qWait(50);
  const QPoint place = view().DocToClient(view().column().FromPage(0, {95, 53}).toPoint());
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, place);
  const auto text = [&] { return vnkPageGetText(view().GetCurrentDKPage()).text; };
  QTest::keyClick(&view(), Qt::Key_Home);
  // Home puts the caret at the right, before the gimel. Left moves on in reading direction, past
  // that letter, so Backspace removes it and leaves bet and alef.
  QTest::keyClick(&view(), Qt::Key_Left);
  QTest::keyClick(&view(), Qt::Key_Backspace);
  EXPECT_EQ(text(), u"\u05D1\u05D0") << "the first letter stands at the right";
  QTest::keyClick(&view(), Qt::Key_End);
  // The Hebrew letter is sent as the event's text with key code 0, so typing must go by the text
  // and not by the key. It lands after the alef, at the left end.
  QKeyEvent gimel(QEvent::KeyPress, 0, {}, QString(QChar(0x5D2)));
  QApplication::sendEvent(&view(), &gimel);
  EXPECT_EQ(text(), u"\u05D1\u05D0\u05D2");
}

TEST_F(Text, TurnedTextIsTypedWhereItStands) {
  const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
  // Text matrices for upright text and for turns by 45, 90 and 180 degrees, each moved so that the
  // words stay on the page.
  const char* const turns[] = {"1 0 0 1 40 40", ".707 .707 -.707 .707 60 10", "0 1 -1 0 100 10", "-1 0 0 -1 160 50"};
  for (const char* turn : turns) {
    const PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf " + std::string(turn) + " Tm (Draft copy) Tj ET", fonts);
    // Each round writes the same turned.pdf, so the document of the last round is closed before
    // its file is replaced.
    document().OnCloseDocument();
    ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("turned.pdf", pdf.File()))));
    ASSERT_TRUE(run(Cmd::TextEditTool));
    view().SetZoom(4, CTalvekSevoView::Custom);
    const Rect text = dkPageGetContent(view().GetCurrentDKPage())->root->last->bbox;
    const QPointF middle((text.left + text.right) / 2, (text.bottom + text.top) / 2);
    // At zoom 4 the middle of the text can lie outside the viewport, where a click would miss it.
    // It is brought into view before its pixel is computed.
    view().EnsureRectVisible(0, QRectF(middle, QSizeF(1, 1)));
    QTest::qWait(50);
    const QPoint place = view().DocToClient(view().column().FromPage(0, middle).toPoint());
    QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, place);
    QTest::keyClicks(&view(), "X");
    // By Helvetica's widths the words are about 45.6 points long and "Draft" 21.7. The middle,
    // near 22.8, is closer to the gap after the t than to the one after the blank, near 24.5.
    EXPECT_EQ(istrtoUTF8(vnkPageGetText(view().GetCurrentDKPage()).text), "DraftX copy") << turn;
  }
}

TEST_F(Text, MarkedTextGoesFromAllItsFrames) {
  const PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf 10 70 Td (One two) Tj 0 -40 Td (three four) Tj ET",
                                          "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("marked.pdf", pdf.File()))));
  view().SetZoom(1, CTalvekSevoView::Custom);
  ASSERT_TRUE(run(Cmd::TextEditTool));
  QTest::qWait(50);
  const auto at = [&](double x, double y) { return view().DocToClient(view().column().FromPage(0, {x, y}).toPoint()); };
  const auto text = [&] { return istrtoUTF8(vnkPageGetText(dkDocGetPage(document().GetDKDoc(), 0)).text); };
  const std::string before = text();
  // The drag runs from before "two", which begins near x 31.7, to after "three", which ends near
  // 32.8 in the lower text. It covers the end of one text object and the beginning of another.
  QTest::mousePress(view().viewport(), Qt::LeftButton, {}, at(31, 73));
  QTest::mouseMove(view().viewport(), at(32, 33));
  QTest::mouseRelease(view().viewport(), Qt::LeftButton, {}, at(32, 33));
  ASSERT_TRUE(run(Cmd::Copy));
  EXPECT_EQ(QApplication::clipboard()->text(), "two\nthree");
  QTest::keyClick(view().viewport(), Qt::Key_Delete);
  // The words left over, One and four, have no t, so one search shows that both marked parts are
  // gone.
  EXPECT_EQ(text().find("t"), std::string::npos) << text();
  EXPECT_NE(text().find("four"), std::string::npos) << text();
  // Both texts come back with one Undo, so the deletion was a single step.
  EXPECT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(text(), before);
}

TEST_F(Text, TextIsMarkedAndCopiedOverPages) {
  const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
  PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf 10 70 Td (One two) Tj 0 -40 Td (three) Tj ET", fonts);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 100]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Rotate 90/Contents 6 0 R/Resources<<" + fonts + ">>>>");
  pdf.AddStream("", "BT /F 10 Tf 10 70 Td (lying) Tj ET");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("marked.pdf", pdf.File()))));
  view().SetZoom(1, CTalvekSevoView::Custom);
  ASSERT_TRUE(run(Cmd::TextEditTool));
  QTest::qWait(50);
  const auto at = [&](int page, double x, double y) {
    return view().DocToClient(view().column().FromPage(page, {x, y}).toPoint());
  };
  const auto copied = [&](QPoint from, QPoint to) {
    QTest::mousePress(view().viewport(), Qt::LeftButton, {}, from);
    QTest::mouseMove(view().viewport(), to);
    QTest::mouseRelease(view().viewport(), Qt::LeftButton, {}, to);
    EXPECT_TRUE(run(Cmd::Copy));
    return QApplication::clipboard()->text();
  };
  EXPECT_EQ(copied(at(0, 31, 73), at(0, 100, 33)), "two\nthree");
  // The order of the copied text follows the page and not the direction of the drag.
  EXPECT_EQ(copied(at(0, 100, 33), at(0, 31, 73)), "two\nthree") << "backwards";
  // As it is shown, the text of the last page runs down from its upper edge.
  EXPECT_EQ(copied(at(0, 0, 33), at(1, 73, 160)), "three\nlying");
  // SelectAll with the text tool marks the current page alone, so the first page is chosen before
  // and "lying" is not among the copied words.
  view().GoToPageIndex(0);
  EXPECT_TRUE(run(Cmd::SelectAll));
  EXPECT_TRUE(run(Cmd::Copy));
  EXPECT_EQ(QApplication::clipboard()->text(), "One two\nthree");
  EXPECT_TRUE(run(Cmd::SelectNone));
  EXPECT_FALSE(run(Cmd::Copy));

  view().GoToPageIndex(1);
  EXPECT_TRUE(run(Cmd::SelectAll));
  CTalvekSevoDoc& document = frame().GetActiveDocument();
  // Deletes the second page, index 1, on which the text is marked. The change is announced as one
  // of the page list, and the marking must not outlive its page.
  ASSERT_TRUE(document.Edit("Delete Pages", DK_PERM_ASSEMBLE, {DocChange::PageList, 0, 0},
                            [&] { return dkDocDeletePages(document.GetDKDoc(), 1, 1); }));
  EXPECT_FALSE(run(Cmd::Copy)) << "the marked text is gone";
}

TEST_F(Text, ANewBookmarkIsCalledLikeTheMarkedText) {
  const PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf 10 70 Td (1 Introduction) Tj ET",
                                          "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("heading.pdf", pdf.File()))));
  ASSERT_TRUE(run(Cmd::TextEditTool));
  ASSERT_TRUE(run(Cmd::SelectAll));
  ASSERT_TRUE(run(Cmd::InsertNewBookmark));
  const DKBookmark made = dkDocGetBookmarks(document().GetDKDoc()).at(0);
  EXPECT_EQ(made.title, u"1 Introduction");
  // The bookmark leads to the upper edge of the marked text: about 9 points above baseline 70 at
  // this size, with room for the font's exact height.
  EXPECT_NEAR(dkBookmarkGetLink(document().GetDKDoc(), made.item).dest.top, 79, 3);
}
