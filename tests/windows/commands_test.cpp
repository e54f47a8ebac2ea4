// Commands of the window: what they do to pages, when they are grey, and who may forbid them.
#include <QClipboard>
#include <QDir>
#include <QDoubleSpinBox>
#include <QKeySequenceEdit>
#include <QLabel>
#include <QLineEdit>
#include <QListView>
#include <QListWidget>
#include <QMenuBar>
#include <QPrinter>
#include <QTest>
#include <QTimer>
#include <QTreeWidget>

#include "dkd/document/dkpage.h"
#include "dkd/document/dksettings.h"
#include "dkd/font/dkfontremap.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkbookmark.h"
#include "dkd/object/dknames.h"
#include "dkd/security/dkprotection.h"
#include "dkd/security/dksecurity.h"
#include "dkd/visual/dkarrows.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpagetext.h"
#include "dkd/visual/dkpathshape.h"
#include "dkd/visual/dkvispaint.h"
#include "dkd/visual/dkvisquery.h"
#include "editor/pages/docreports.h"
#include "editor/pages/joinfilesdlg.h"
#include "editor/pages/pageops.h"
#include "editor/pages/thumbnailpane.h"
#include "editor/text/finddlg.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkprogress.h"
#include "sevo/document/restrictions.h"
#include "sevo/shell/commandline.h"
#include "sevo/shell/languages.h"
#include "sevo/shell/printing.h"
#include "tests/support/pdfbuilder.h"
#include "tests/windows/editorwindow.h"
#include "utils/appservices.h"
#include "utils/colourpicker.h"
#include "utils/prefs.h"

namespace {

// Tests the window's commands as a user meets them, by number. A typical test writes a small PDF,
// opens it, runs commands while callbacks answer the dialogs in the order they appear, and reads
// pages, objects, text or clipboard back from the engine. Pages of the plain test files differ in
// width, so pageWidths() tells which page stands where. Undo, saving, the selection and the work
// mode are state that commands share, so many tests run several commands in a row, and their order
// matters. Some tests call page functions, the command line or the preferences directly.
struct Entry {
  // The object name of a widget in the form. It has to exist there, because the last branch of
  // fill() uses what it finds unchecked.
  const char* control;
  double value;  // of a number; a radio button or box is clicked
};

// Fills in a dialog and closes it with OK.
std::function<void(QDialog&)> fill(std::vector<Entry> entries) {
  // The entries are captured by value, because the dialog opens long after fill() has returned.
  // They are applied in their order in the list; an empty list just accepts what the dialog has
  // preset.
  return [entries](QDialog& dialog) {
    for (const Entry& entry : entries) {
      // A name is tried as a number first, then as a list, where the value is an index. Whatever
      // is left is a button and is clicked, so a check box is toggled and not set to the value.
      if (auto* number = dialog.findChild<QDoubleSpinBox*>(entry.control))
        number->setValue(entry.value);
      else if (auto* list = dialog.findChild<QComboBox*>(entry.control))
        list->setCurrentIndex(static_cast<int>(entry.value));
      else
        dialog.findChild<QAbstractButton*>(entry.control)->click();
    }
    dialog.accept();
  };
}

// Goes down into submenus. The entry that opens a submenu is not visited itself, and neither are
// separators.
void eachAction(const QMenu& menu, const std::function<void(QAction&)>& visit) {
  for (QAction* action : menu.actions()) {
    if (action->menu())
      eachAction(*action->menu(), visit);
    else if (!action->isSeparator())
      visit(*action);
  }
}

}  // namespace

class Commands : public EditorWindow {};

TEST_F(Commands, PageCommandsChangeTheDocumentAsTheirDialogsSay) {
  const QString path = QString::fromStdString(pagesFile("pages.pdf", 6));
  // Removing 2 to 3 of six pages leaves 1, 4, 5, 6; with restriction 1 only the even pages go.
  // Moving 2 to 3 to page 5 puts them behind it: 1, 4, 5, 2, 3, 6. New blank pages take the size
  // of the current page, here the first, and so show up as two more pages of width 1.
  const struct {
    int command;
    std::vector<Entry> entries;
    // Numbers of the pages afterwards, as pageWidths() tells them.
    std::vector<int> pages;
    // Index, from 0, of the page shown afterwards: the first one that was moved or added, or the
    // place where pages went.
    int current;
  } cases[] = {
      {3145, {{"from", 2}, {"to", 3}}, {1, 4, 5, 6}, 1},
      {3145, {{"range.all", 0}, {"restriction", 1}}, {1, 3, 5}, 1},
      {3168, {{"from", 2}, {"to", 3}, {"page", 5}}, {1, 4, 5, 2, 3, 6}, 3},
      {3168, {{"from", 5}, {"to", 5}, {"placement", 1}, {"position.first", 0}}, {5, 1, 2, 3, 4, 6}, 0},
      {3180, {{"pages", 2}, {"size.current", 0}, {"position.last", 0}}, {1, 2, 3, 4, 5, 6, 1, 1}, 6},
  };
  for (const auto& each : cases) {
    // Every case starts from the file again, since the one before has changed the document.
    ASSERT_TRUE(document().OnOpenDocument(path));
    answering({fill(each.entries)}, [&] { EXPECT_TRUE(run(each.command)); });
    EXPECT_EQ(pageWidths(), each.pages) << each.command;
    EXPECT_EQ(view().GetCurrentPage(), each.current) << each.command;
    EXPECT_TRUE(document().IsModified());
  }
  ASSERT_TRUE(document().OnOpenDocument(path));
  // Restriction 2 keeps to the odd pages: index 0 is turned by two quarters, index 1 is left as it
  // was.
  answering({fill({{"direction.half", 0}, {"range.all", 0}, {"restriction", 2}})}, [&] { EXPECT_TRUE(run(3147)); });
  EXPECT_EQ(dkDocGetPage(document().GetDKDoc(), 0)->rotation, 2);
  EXPECT_EQ(dkDocGetPage(document().GetDKDoc(), 1)->rotation, 0);
  answering({fill({{"size.standard", 0}, {"standard", 1}})}, [&] { EXPECT_TRUE(run(3148)); });
  // 595 by 842 points is A4. A half turn does not swap width and height, so the shown size can be
  // compared directly.
  EXPECT_NEAR(dkPageGetShownWidth(dkDocGetPage(document().GetDKDoc(), 0)), 595, 0.1);
  EXPECT_NEAR(dkPageGetShownHeight(dkDocGetPage(document().GetDKDoc(), 0)), 842, 0.1);
}

TEST_F(Commands, PagesKeepTheirOrderWhenTheyAreMovedTogether) {
  const QString path = QString::fromStdString(pagesFile("moved.pdf", 6));
  const struct {
    std::vector<int> moved;
    // An index counted before anything is moved; the pages land in front of the page that stands
    // there. Moving {0, 5} to 3 puts pages 1 and 6 before page 4: 2, 3, 1, 6, 4, 5. A target among
    // the moved pages themselves, as in the last case, changes nothing.
    int target;
    std::vector<int> pages;
  } cases[] = {{{0, 2}, 5, {2, 4, 5, 1, 3, 6}},
               {{3, 5}, 0, {4, 6, 1, 2, 3, 5}},
               {{0, 5}, 3, {2, 3, 1, 6, 4, 5}},
               {{1, 2}, 2, {1, 2, 3, 4, 5, 6}}};
  for (const auto& each : cases) {
    ASSERT_TRUE(document().OnOpenDocument(path));
    EXPECT_EQ(MovePages(document().GetDKDoc(), each.moved, each.target), 0);
    EXPECT_EQ(pageWidths(), each.pages);
  }
}

TEST_F(Commands, BackReturnsToWhereOneWasAndForwardComesAgain) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("history.pdf", 6))));
  // GoToPage() makes an entry in the history, GoToPageIndex() does not. From index 4, Back
  // therefore leads to 5, the last recorded place, then to 3 and to the start at 0; Forward goes
  // to 3 and 5 again, and 4 never comes up.
  frame().GoToPage(3);
  frame().GoToPage(5);
  view().GoToPageIndex(4);  // as by scrolling
  std::vector<int> pages;
  for (const int command : {3401, 3401, 3401, 3402, 3402}) {
    EXPECT_TRUE(run(command));
    pages.push_back(view().GetCurrentPage());
  }
  EXPECT_EQ(pages, (std::vector{5, 3, 0, 3, 5}));

  const double zoom = view().GetZoomScale();
  // Zooming into a rectangle is a step of the history too, and Back has to restore the exact zoom
  // as well as the page.
  view().ZoomToRect(QRect(view().GetScrollPosition(), QSize(30, 30)));
  EXPECT_GT(view().GetZoomScale(), 2 * zoom);
  EXPECT_TRUE(run(3401));
  EXPECT_EQ(view().GetZoomScale(), zoom);
  EXPECT_EQ(view().GetCurrentPage(), 5);
}

TEST_F(Commands, PanesFollowTheDocumentAndPresetTheDialogs) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("panes.pdf", 6))));
  ASSERT_TRUE(run(40334));
  auto* list = frame().GetThumbnailPane().findChild<QListView*>();
  view().GoToPageIndex(2);
  EXPECT_EQ(list->currentIndex().row(), 2);
  // Row 4 is added to the current row 2, without clearing it. The dialog then presets the range
  // from the first to the last of them, so accepting it removes pages 3 to 5, page 4 included.
  list->selectionModel()->select(list->model()->index(4, 0), QItemSelectionModel::Select);
  answering({fill({})}, [&] { EXPECT_TRUE(run(3145)); });
  EXPECT_EQ(pageWidths(), (std::vector{1, 2, 6}));
  // The list has to follow the document: three of six pages are left.
  EXPECT_EQ(list->model()->rowCount(), 3);

  ASSERT_TRUE(run(3201));
  // The new bookmark gets the page in view, index 2, as its target. That is why the view goes to
  // page 0 before the click below, which otherwise would prove nothing.
  ASSERT_TRUE(run(3424));
  auto* tree = frame().GetPane(3201)->findChild<QTreeWidget*>();
  ASSERT_EQ(tree->topLevelItemCount(), 1);
  // Setting the text stands for renaming the bookmark in the tree; the title has to arrive in the
  // document, which is checked further down.
  tree->topLevelItem(0)->setText(0, "Here");
  view().GoToPageIndex(0);
  Q_EMIT tree->itemClicked(tree->topLevelItem(0), 0);
  EXPECT_EQ(view().GetCurrentPage(), 2);
  EXPECT_EQ(dkDocGetBookmarks(document().GetDKDoc()).at(0).title, u"Here");
  // Deleting asks first, and the answer is Yes.
  answering({press(QMessageBox::Yes)}, [&] { EXPECT_TRUE(run(3425)); });
  EXPECT_EQ(tree->topLevelItemCount(), 0);
}

TEST_F(Commands, EditsAreUndoneOneAfterTheOther) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("undo.pdf", 5))));
  EXPECT_FALSE(run(57643));
  answering({fill({{"from", 2}, {"to", 3}})}, [&] { EXPECT_TRUE(run(3145)); });
  answering({fill({{"direction.half", 0}})}, [&] { EXPECT_TRUE(run(3147)); });
  // Texts and states of the actions are brought up to date by UpdateAll(); the text of Undo names
  // the edit that it would take back.
  CommandRouter::get().UpdateAll();
  EXPECT_EQ(CommandRouter::get().Action(57643)->text(), "&Undo Rotate Pages");
  EXPECT_TRUE(run(57643));
  // Only the rotation is undone by the first step; the pages removed before it stay away until the
  // second.
  EXPECT_EQ(dkDocGetPage(document().GetDKDoc(), 1)->rotation, 0);
  EXPECT_EQ(pageWidths(), (std::vector{1, 4, 5}));
  EXPECT_TRUE(document().IsModified());
  EXPECT_TRUE(run(57643));
  EXPECT_EQ(pageWidths(), (std::vector{1, 2, 3, 4, 5}));
  EXPECT_FALSE(document().IsModified()) << "it is what the file holds";
  EXPECT_FALSE(run(57643));

  answering({fill({{"from", 2}, {"to", 3}})}, [&] { EXPECT_TRUE(run(3145)); });
  ASSERT_TRUE(document().DoSave());
  EXPECT_TRUE(run(57643)) << "a save does not take the way back";
  EXPECT_EQ(pageWidths(), (std::vector{1, 2, 3, 4, 5}));
  // After the save the file holds three pages. Undo brings back five, so the document differs from
  // its file and counts as modified.
  EXPECT_TRUE(document().IsModified());
}

TEST_F(Commands, TextIsFoundAndShown) {
  const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
  const PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf 10 50 Td (One word and one more) Tj ET", fonts);
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("words.pdf", pdf.File()))));
  ASSERT_TRUE(run(57636));
  auto& find = frame().GetFindDialog();
  // Types a text into the find dialog, looks for the next place and gives back what the status
  // line says.
  const auto search = [&](const char* text) {
    find.findChild<QComboBox*>("text")->setEditText(text);
    find.FindNext();
    return find.findChild<QLabel*>("status")->text();
  };
  // Capitals make no difference by default: ONE finds both One and one.
  EXPECT_EQ(search("ONE"), "Page 1: 1 of 2");
  EXPECT_TRUE(run(57640));
  EXPECT_EQ(find.findChild<QLabel*>("status")->text(), "Page 1: 2 of 2");
  EXPECT_EQ(search("two"), "'two' was not found.");
}

TEST_F(Commands, TextIsReplaced) {
  const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
  PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf 10 70 Td (old and old) Tj 0 -20 Td (older) Tj ET", fonts);
  // The builder's page uses objects 1 to 4: catalog, page tree, page and contents. What is added
  // gets the numbers from 5 on, so the second page is 5 and its contents 6. The size stands in the
  // page tree, from which both pages inherit it.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 100]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Contents 6 0 R/Resources<<" + fonts + ">>>>");
  pdf.AddStream("", "BT /F 10 Tf 10 70 Td (old) Tj ET");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("replace.pdf", pdf.File()))));
  // Reads the text from the engine each time, so that it shows what the last click has done to the
  // page.
  const auto text = [&](int page) { return istrtoUTF8(dkPageGetText(dkDocGetPage(document().GetDKDoc(), page)).text); };
  ASSERT_TRUE(run(3071));
  CFindDialog& dialog = frame().GetFindDialog();
  dialog.findChild<QComboBox*>("replacement")->setEditText("old one");
  const auto click = [&](const char* button) { dialog.findChild<QAbstractButton*>(button)->click(); };
  dialog.findChild<QComboBox*>("text")->setEditText("");
  click("next");
  EXPECT_TRUE(dialog.findChild<QComboBox*>("replacement")->isVisible()) << "without a text it goes on asking for both";
  dialog.findChild<QComboBox*>("text")->setEditText("old");
  click("replace");  // finds the first one
  // With a place found, this replaces it and goes on to the next one.
  click("replace");
  EXPECT_EQ(text(0), "old one and old older");
  click("replace");
  EXPECT_EQ(text(0), "old one and old one older") << "what was just written is not found again";
  // With whole words only, the "old" in "older" is no longer a match, so the second line stays as
  // it is.
  dialog.findChild<QAbstractButton*>("wholeWords")->click();
  dialog.findChild<QComboBox*>("replacement")->setEditText("new");
  // While the mode is Viewing, replacing must change nothing and show a message; the mode is put
  // back before the real try.
  GetRestrictions().SetWorkMode(WorkMode::Viewing);
  EXPECT_NE(messageOf([&] { click("replaceAll"); }), "") << "says why not";
  GetRestrictions().SetWorkMode(WorkMode::Editing);
  // Covers all pages, not only the one in view; the second page has its "old" replaced too.
  click("replaceAll");
  EXPECT_EQ(text(0), "new one and new one older");
  EXPECT_EQ(text(1), "new");
  ASSERT_TRUE(run(57643));
  EXPECT_EQ(text(0) + text(1), "old one and old one olderold") << "one step for Undo";

  // Finds the first "old" again after the undo. The next lines then change that very line in a
  // text field, so the place just found no longer fits the page.
  click("replace");
  // The point is in the first line, whose baseline is at y = 70; a field opens over it with the
  // text of the line.
  frame().EditTextAt(view().DocToClient(view().column().FromPage(0, {15, 73}).toPoint()));
  auto* typed = view().viewport()->findChild<QLineEdit*>();
  ASSERT_TRUE(typed);
  typed->setText("this is old");
  // The typed text has to be put into the page first. Only the click after this one replaces the
  // "old" in it.
  click("replace");
  EXPECT_EQ(text(0), "this is old older") << "what was typed meanwhile comes first";
  click("replace");
  EXPECT_EQ(text(0), "this is new older");
  dialog.reject();
}

// A fault in a form ends the program.
TEST_F(Commands, EveryFormCanBeLaidOut) {
  // The forms are built in as resources, one text file each; the name before the dot is the name
  // of the dialog.
  const QStringList forms = QDir(":/forms").entryList({"*.txt"});
  EXPECT_GT(forms.size(), 30);
  // Each dialog is built and thrown away at once. Building it reads the form and lays it out,
  // which is all that is tested.
  for (const QString& form : forms) CDialog(form.section('.', 0, 0));
}

TEST(WordCount, WordsHoldLettersOrDigits) {
  // The words are It's, 3.5, m, not and the Chinese one; the dash has no letter or digit and is
  // none. Only letters and digits count as characters: 3 + 2 + 1 + 3 + 2 = 11.
  const WordCount count = countWords(u"It's 3.5 m - not \u4e2d\u6587!");
  EXPECT_EQ(count.words, 5);
  EXPECT_EQ(count.characters, 11);
  // A slash divides words, while the apostrophe and the decimal point above do not.
  EXPECT_EQ(countWords(u"and/or").words, 2);
  EXPECT_EQ(countWords(u"\u4eca\u5929\u5929\u6c14\u5f88\u597d\u3002").words, 4)
      << "scripts without blanks have words too";
}

TEST_F(Commands, AMarkedAreaIsCopiedOrKept) {
  const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
  const PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf 10 70 Td (Above) Tj 0 -50 Td (Below) Tj ET", fonts);
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("area.pdf", pdf.File()))));
  // In points of the page, with y going up from the lower edge: this is y = 50 to 100, which holds
  // "Above" at 70 but not "Below" at 20.
  const QRectF upperHalf(0, 50, 200, 50);
  const auto copy = [](QDialog& dialog) { dialog.findChild<QAbstractButton*>("copy")->click(); };
  // The signal is sent as if the area had been drawn with the mouse; its first argument says with
  // which tool and so what happens to the area.
  answering({copy}, [&] { Q_EMIT view().AreaMarked(CTalvekSevoView::SnapshotTool, 0, upperHalf); });
  EXPECT_EQ(QApplication::clipboard()->text(), "Above");
  // 50 / 72 * 150 = 104.2, and the part of a pixel that is begun counts as a whole one.
  EXPECT_EQ(QApplication::clipboard()->image().height(), 105) << "50 points at 150 dpi";

  CommandRouter::get().UpdateAll();
  // Accepts the dialog as it comes up, so the crop box shows that the marked area was preset in
  // it.
  answering({fill({})}, [&] { Q_EMIT view().AreaMarked(CTalvekSevoView::CropTool, 0, upperHalf); });
  const DKPage* page = view().GetCurrentDKPage();
  EXPECT_NEAR(page->cropBox.bottom, 50, 0.5);
  EXPECT_NEAR(page->cropBox.top, 100, 0.5);
}

TEST_F(Commands, ObjectsAreSelectedMovedAndDeleted) {
  const PdfBuilder pdf = PdfBuilder::Page("1 0 0 rg 20 20 40 40 re f 0 0 1 rg 120 20 40 40 re f");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("objects.pdf", pdf.File()))));
  ASSERT_TRUE(run(3163));
  QTest::qWait(50);
  // Turns a point of the first page into a place in the window, where the mouse events go.
  const auto at = [&](double x, double y) { return view().DocToClient(view().column().FromPage(0, {x, y}).toPoint()); };
  // The left edges of all selectable objects, in the order they are painted. Groups are walked
  // through, as the loop goes on to the next element in the tree.
  const auto boxes = [&] {
    std::vector<int> lefts;
    const DKGroup* root = dkPageGetContent(view().GetCurrentDKPage())->root;
    for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
      if (dkVisIsSelectable(each)) lefts.push_back(qRound(each->bbox.left));
    }
    return lefts;
  };
  QTest::mousePress(view().viewport(), Qt::LeftButton, {}, at(40, 40));
  QTest::mouseMove(view().viewport(), at(50, 45));
  // The place of the release counts: from x = 40 to 70 are 30 points, so the left edge goes from
  // 20 to 50, although the last move was at 50 only.
  QTest::mouseRelease(view().viewport(), Qt::LeftButton, {}, at(70, 40));
  EXPECT_EQ(boxes(), (std::vector{50, 120}));
  // With Shift an arrow key moves by 10 points, without it by 1.
  QTest::keyClick(&view(), Qt::Key_Right, Qt::ShiftModifier);
  EXPECT_EQ(boxes(), (std::vector{60, 120}));
  // One press and two repeats of a key held down: 60 + 3 = 63. The repeats join the first press,
  // so one Undo takes back all three.
  for (const bool held : {false, true, true}) {
    QKeyEvent key(QEvent::KeyPress, Qt::Key_Right, {}, {}, held);
    QApplication::sendEvent(&view(), &key);
  }
  EXPECT_EQ(boxes(), (std::vector{63, 120}));
  EXPECT_TRUE(run(57643));
  EXPECT_EQ(boxes(), (std::vector{60, 120})) << "a key held down is one step";
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, at(80, 40));
  // A click without Shift selects this object instead of the first one, so Delete takes only the
  // blue one.
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, at(140, 40));
  QTest::keyClick(&view(), Qt::Key_Delete);
  EXPECT_EQ(boxes(), (std::vector{60}));
  ASSERT_TRUE(document().DoSave());
  EXPECT_EQ(boxes(), (std::vector{60}));
  // The deletion came before the save, and it can be undone after it.
  EXPECT_TRUE(run(57643));
  EXPECT_EQ(boxes(), (std::vector{60, 120}));
}

TEST_F(Commands, ObjectCommandsChangeTheSelection) {
  const PdfBuilder pdf = PdfBuilder::Page("1 0 0 rg 20 10 20 20 re f 60 20 20 40 re f 150 50 20 20 re f");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("commands.pdf", pdf.File()))));
  ASSERT_TRUE(run(3163));
  QTest::qWait(50);
  // Collects the paths anew after each command, in paint order; pointers from before a command or
  // a save are not kept.
  const auto objects = [&] {
    std::vector<const DKVisual*> all;
    const DKGroup* root = dkPageGetContent(view().GetCurrentDKPage())->root;
    for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
      if (dkVisIsSelectable(each) && each->kind == DKVisualKind::Path) all.push_back(each);
    }
    return all;
  };
  ASSERT_TRUE(run(3203));
  // The upper edges are at 30, 60 and 70, and all objects go up to the highest.
  ASSERT_TRUE(run(3221));  // top
  for (const DKVisual* each : objects()) EXPECT_NEAR(each->bbox.top, 70, 1);
  ASSERT_TRUE(run(4786));  // across
  // The outer two stay at 20 and 170, a span of 150. Less three widths of 20 that leaves 90, or 45
  // for each gap, so the middle one starts at 20 + 20 + 45 = 85.
  EXPECT_NEAR(objects()[1]->bbox.left, 85, 1);
  answering({[](QDialog& dialog) {
              dialog.findChild<QDoubleSpinBox*>("angle")->setValue(90);
              dialog.accept();
            }},
            [&] { EXPECT_TRUE(run(3021)); });
  // The middle object is 20 wide and 40 high; turned by 90 degrees it is 40 wide.
  EXPECT_NEAR(objects()[1]->bbox.width(), 40, 1);
  answering({fill({{"opacity", 50}})}, [&] { EXPECT_TRUE(run(4136)); });
  EXPECT_NEAR(dkVisGetOpacity(objects()[0]), 0.5, 0.01);
  ASSERT_TRUE(run(3046));
  EXPECT_FALSE(run(3046)) << "one object is no group";
  // The mark for a page whose content could not be read completely. Ungrouping must refuse with a
  // message then and keep the selection, since the same command has to work as soon as the mark is
  // back.
  dkPageGetContent(view().GetCurrentDKPage())->complete = false;
  EXPECT_NE(messageOf([&] { run(3047); }), "");
  dkPageGetContent(view().GetCurrentDKPage())->complete = true;
  ASSERT_TRUE(run(3047)) << "what was refused stays selected as it was";
  EXPECT_EQ(objects().size(), 3);
  ASSERT_TRUE(document().DoSave());
  EXPECT_NEAR(objects()[1]->bbox.width(), 40, 1);
  // Six edits were made: aligned, distributed, turned, opacity, grouped, ungrouped. What was
  // refused made no step, so exactly six undos bring the first object back to its upper edge of
  // 30.
  for (int steps = 0; steps < 6; ++steps) EXPECT_TRUE(run(57643));
  EXPECT_NEAR(objects()[0]->bbox.top, 30, 1);
}

TEST_F(Commands, LinesAreScaledWithTheirObjectOrKeepTheirWidth) {
  ASSERT_TRUE(frame().OpenFile(
      QString::fromStdString(folder().write("lines.pdf", PdfBuilder::Page("4 w 40 20 m 80 20 l 80 60 l S").File()))));
  ASSERT_TRUE(run(3163));
  ASSERT_TRUE(run(3203));
  // Looks up the first object each time, as the commands between may have put another one in its
  // place.
  const auto width = [&] { return dkVisGetLineWidth(dkPageGetContent(view().GetCurrentDKPage())->root->first); };
  // The line width grows with the object here, from 4 to 8. The first 50 % keeps it at 8, the
  // second one halves it to 4.
  answering({fill({{"width", 200}})}, [&] { EXPECT_TRUE(run(3023)); });
  EXPECT_NEAR(width(), 8, 0.01);
  answering({fill({{"width", 50}, {"lineWidth", 0}})}, [&] { EXPECT_TRUE(run(3023)); });
  EXPECT_NEAR(width(), 8, 0.01);
  answering({fill({{"width", 50}, {"lineWidth", 1}})}, [&] { EXPECT_TRUE(run(3023)); });
  EXPECT_NEAR(width(), 4, 0.01) << "the choice was remembered";
}

TEST_F(Commands, ObjectsInOnePlaceAreDistributedToo) {
  const PdfBuilder pdf =
      PdfBuilder::Page("1 0 0 rg 0 10 10 10 re f 90 10 10 10 re f 60 10 10 10 re f 60 30 10 10 re f");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("distributed.pdf", pdf.File()))));
  ASSERT_TRUE(run(3163));
  ASSERT_TRUE(run(3203));
  for (int times = 0; times < 2; ++times) {
    // Sorted from left to right the edges are 0, 60, 60, 90. The span of 100 less four widths of
    // 10 leaves three gaps of 20, so they go to 0, 30, 60, 90. The two in one place keep their
    // paint order, or a second run could swap them.
    ASSERT_TRUE(run(4786));
    std::vector<int> lefts;
    for (const DKVisual* each = dkPageGetContent(view().GetCurrentDKPage())->root->first; each; each = each->next)
      lefts.push_back(qRound(each->bbox.left));
    EXPECT_EQ(lefts, (std::vector{0, 90, 30, 60})) << "doing it again changes nothing";
  }
}

TEST_F(Commands, DistributedObjectsGetEqualGaps) {
  const PdfBuilder pdf = PdfBuilder::Page("1 0 0 rg 0 10 10 10 re f 20 10 60 10 re f 150 10 30 10 re f");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("gaps.pdf", pdf.File()))));
  ASSERT_TRUE(run(3163));
  ASSERT_TRUE(run(3203));
  ASSERT_TRUE(run(4786));
  // The gaps are made equal, not the distances of the centres: 180 - 10 - 60 - 30 = 80 makes two
  // gaps of 40, and the middle object starts at 10 + 40 = 50. Equal centres would put it at 55.
  EXPECT_NEAR(dkPageGetContent(view().GetCurrentDKPage())->root->first->next->bbox.left, 50, 0.1);
}

TEST_F(Commands, LinesGetArrowHeadsAndDashes) {
  const PdfBuilder pdf = PdfBuilder::Page("4 w 20 50 m 120 50 l S");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("lines.pdf", pdf.File()))));
  ASSERT_TRUE(run(3163));
  QTest::qWait(50);
  // Has to be asked for again after each command: with a head the line becomes a group, and
  // without heads a path again.
  const auto first = [&] { return dkPageGetContent(view().GetCurrentDKPage())->root->first; };
  ASSERT_TRUE(run(3203));
  ASSERT_TRUE(run(4307));  // a triangle at the start
  ASSERT_TRUE(run(4202));  // a square at the end of what is still selected
  ASSERT_EQ(first()->kind, DKVisualKind::Group);
  // The first element of the group is the line itself, and the styles of both ends can be read
  // from it.
  const DKArrowStyles styles = dkPathGetArrowStyles(static_cast<DKGroup*>(first())->first);
  EXPECT_EQ(styles.start, 8);
  EXPECT_EQ(styles.end, 3);
  ASSERT_TRUE(run(40366));
  EXPECT_EQ(dkVisGetLineDash(first()), (std::vector<double>{2, 2}));
  // The dialog starts with the dashes the line has, 2 and 2. Only the gap and a second dash are
  // entered, and the first dash stays 2.
  answering({fill({{"gap1", 3}, {"dash2", 1}})}, [&] { EXPECT_TRUE(run(40368)); });
  EXPECT_EQ(dkVisGetLineDash(first()), (std::vector<double>{2, 3, 1}));
  ASSERT_TRUE(run(4299));
  ASSERT_TRUE(run(4199));
  ASSERT_EQ(first()->kind, DKVisualKind::Path) << "a line without heads is no group";
  // Without its heads the line reaches to x = 120 again, where it was drawn to.
  EXPECT_NEAR(static_cast<DKPathObject*>(first())->path.points[1].x, 120, 0.01);
}

TEST_F(Commands, ObjectsAreHiddenAndLocked) {
  const PdfBuilder pdf = PdfBuilder::Page("1 0 0 rg 20 20 40 40 re f 0 0 1 rg 120 20 40 40 re f");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("flags.pdf", pdf.File()))));
  ASSERT_TRUE(run(3163));
  QTest::qWait(50);
  // Clicks on the page and tells whether that selected something. It does so by running a command,
  // which moves the object to the front as well; the two objects do not overlap, so this does no
  // harm to the clicks that follow.
  const auto click = [&](double x) {
    const QPoint place = view().DocToClient(view().column().FromPage(0, {x, 40}).toPoint());
    QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, place);
    CommandRouter::get().UpdateAll();
    return run(3052);  // to the front: only with something selected
  };
  EXPECT_FALSE(run(3045)) << "nothing is hidden";
  EXPECT_TRUE(click(40));
  // Hides the red object. From here on a click on its place must find nothing, before and after a
  // save.
  ASSERT_TRUE(run(3044));
  EXPECT_FALSE(click(40));
  ASSERT_TRUE(document().DoSave());
  EXPECT_FALSE(click(40)) << "a save changes nothing of what is seen";
  EXPECT_TRUE(click(140));
  // Locks the blue one: it can still be seen, but a click does not select it.
  ASSERT_TRUE(run(3028));
  EXPECT_FALSE(click(140));
  ASSERT_TRUE(document().DoSave());
  EXPECT_FALSE(click(140));
  ASSERT_TRUE(run(3029));
  EXPECT_TRUE(run(3052)) << "what was locked is selected";
  ASSERT_TRUE(run(3045));
  EXPECT_TRUE(click(40));
  // Undoes until nothing is left to undo, so the steps that the clicks have added need not be
  // counted.
  while (run(57643)) {
  }
  EXPECT_TRUE(click(40)) << "undone, hiding included";
}

TEST_F(Commands, SelectedObjectsKeepTheirOrder) {
  const PdfBuilder pdf = PdfBuilder::Page("0 0 9 9 re f 10 0 9 9 re f 20 0 9 9 re f /P BMC 30 0 9 9 re f EMC");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("order.pdf", pdf.File()))));
  ASSERT_TRUE(run(3163));
  QTest::qWait(50);
  // Names the paths by where they stand, not by their order: left edge 0 is a, 10 is b, 20 is c,
  // 30 is d. Other elements on the same level are passed over, as the fourth path lies in marked
  // content.
  const auto order = [&] {
    QString text;
    const DKGroup* root = dkPageGetContent(view().GetCurrentDKPage())->root;
    for (const DKVisual* each = root->first; each; each = each->next) {
      if (each->kind == DKVisualKind::Path) text += QChar('a' + qRound(each->bbox.left / 10));
    }
    return text;
  };
  const auto click = [&](double x, Qt::KeyboardModifiers keys) {
    const QPoint place = view().DocToClient(view().column().FromPage(0, {x, 4}).toPoint());
    QTest::mouseClick(view().viewport(), Qt::LeftButton, keys, place);
  };
  // The second object is clicked first, then the first one with Shift. The order of the clicks
  // must not matter: they go on as a, b and never as b, a.
  click(14, {});
  click(4, Qt::ShiftModifier);
  CommandRouter::get().UpdateAll();
  // From abcd, one step forward takes a and b past c, then past d; a third step finds them in
  // front and changes nothing. The steps back work the same way, and the last two commands go all
  // the way at once.
  const std::pair<int, const char*> steps[] = {{4655, "cabd"}, {4655, "cdab"}, {4655, "cdab"}, {4657, "cabd"},
                                               {4657, "abcd"}, {4657, "abcd"}, {3052, "cdab"}, {3053, "abcd"}};
  for (const auto& [command, expected] : steps) {
    EXPECT_TRUE(run(command));
    EXPECT_EQ(order(), expected) << command;
  }
}

TEST_F(Commands, ObjectsAreCopiedCutAndPasted) {
  const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
  const PdfBuilder pdf = PdfBuilder::Page("1 0 0 rg 20 20 40 40 re f BT /F 10 Tf 100 50 Td (Copied) Tj ET", fonts);
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("paste.pdf", pdf.File()))));
  ASSERT_TRUE(run(3163));
  QTest::qWait(50);
  // Left edges of the elements on the top level in paint order; what is pasted comes last.
  const auto lefts = [&] {
    std::vector<int> all;
    const DKGroup* root = dkPageGetContent(view().GetCurrentDKPage())->root;
    for (const DKVisual* each = root->first; each; each = each->next) all.push_back(qRound(each->bbox.left));
    return all;
  };
  ASSERT_TRUE(run(3203));
  ASSERT_TRUE(run(57634));
  EXPECT_EQ(QApplication::clipboard()->text(), "Copied");
  // This command pastes onto the same place, and the left edges are simply repeated.
  ASSERT_TRUE(run(40073));
  EXPECT_EQ(lefts(), (std::vector{20, 100, 20, 100}));
  ASSERT_TRUE(run(57643));
  // The usual paste moves the objects by 12 points, so that they do not hide the ones they were
  // copied from: 20 becomes 32 and 100 becomes 112.
  ASSERT_TRUE(run(57637));
  EXPECT_EQ(lefts(), (std::vector{20, 100, 32, 112}));
  dkPageGetContent(view().GetCurrentDKPage())->complete = false;
  // The refusal shows a message, which messageOf() answers.
  messageOf([&] { run(57635); });
  dkPageGetContent(view().GetCurrentDKPage())->complete = true;
  EXPECT_EQ(lefts(), (std::vector{20, 100, 32, 112})) << "a damaged page is not changed";
  ASSERT_TRUE(run(57635)) << "what was pasted is selected, and stayed so when it was refused";
  EXPECT_EQ(lefts(), (std::vector{20, 100}));
  while (run(57643)) {
  }
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("target.pdf", 1))));
  // What was cut stood at 32 and 112. Pasted into another document, it stays there and is not
  // moved by another 12 points.
  ASSERT_TRUE(run(57637));
  EXPECT_EQ(lefts().size(), 2u);
  ASSERT_TRUE(document().DoSave());
  // The pasted objects are there after the save as before, and the undo below still takes both
  // away in one step.
  EXPECT_EQ(lefts(), (std::vector{32, 112}));
  ASSERT_TRUE(run(57643));
  EXPECT_TRUE(lefts().empty());
}

TEST_F(Commands, PathsClipOtherObjects) {
  const PdfBuilder pdf =
      PdfBuilder::Page("q 0 0 125 99 re W n 1 0 0 rg 20 20 40 40 re f 0 0 1 rg 120 20 40 40 re f 30 30 100 10 re f Q");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("clips.pdf", pdf.File()))));
  ASSERT_TRUE(run(3163));
  QTest::qWait(50);
  const auto root = [&] { return dkPageGetContent(view().GetCurrentDKPage())->root; };
  const auto first = [&] { return static_cast<const DKGroup*>(root()->first)->first; };  // in the page's own clip
  ASSERT_TRUE(run(3203));
  // The topmost of the selected paths becomes the clip of the others. It reaches from y = 30 to
  // 40, so the red square, which is 60 high at its top, now ends at 40.
  ASSERT_TRUE(run(3054));
  EXPECT_EQ(first()->kind, DKVisualKind::Group);
  EXPECT_NEAR(first()->bbox.top, 40, 0.1);
  EXPECT_FALSE(run(3088)) << "both are in the clip already";
  // Takes away every clip, the page's own included, so that the objects stand on the top level.
  // The path that served as the clip does not come back, which makes the blue one the last.
  ASSERT_TRUE(run(3173));
  EXPECT_FALSE(run(3055)) << "nothing is clipped";
  EXPECT_NEAR(root()->last->bbox.left, 120, 0.1) << "they keep their order";
  ASSERT_TRUE(run(57643));
  ASSERT_TRUE(run(3203));
  // This one takes away one clip only. After the undo there are two around the objects, and the
  // page's own has to stay.
  ASSERT_TRUE(run(3055));
  ASSERT_EQ(root()->first->kind, DKVisualKind::Group) << "only the innermost clip goes";
  EXPECT_EQ(first()->kind, DKVisualKind::Path);
}

TEST_F(Commands, CroppedObjectsAreGroupedAndStaySelected) {
  // Two squares of 60 points, each in a clip that shows 40 of them.
  const PdfBuilder pdf =
      PdfBuilder::Page("q 0 0 40 40 re W n 1 0 0 rg 0 0 60 60 re f Q q 100 0 40 40 re W n 0 0 1 rg 100 0 60 60 re f Q");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("cropped.pdf", pdf.File()))));
  ASSERT_TRUE(run(3163));
  ASSERT_TRUE(run(3203));
  ASSERT_TRUE(run(3046));
  const auto* group = static_cast<const DKGroup*>(dkPageGetContent(view().GetCurrentDKPage())->root->first);
  ASSERT_EQ(group->type, DKGroup::Type::Select);
  // Nothing may follow the group: both clipped objects have to be inside it.
  EXPECT_FALSE(group->next);
  // What is clipped off does not count: the second square ends at 140, not at 160.
  EXPECT_NEAR(group->bbox.right, 140, 0.1);
  ASSERT_TRUE(run(3047));
  EXPECT_TRUE(run(3046)) << "both are selected again";
}

TEST_F(Commands, ShapesAreDrawnInTheChosenColours) {
  const PdfBuilder pdf = PdfBuilder::Page("1 0 0 rg 0 0 1 RG 3 w 20 20 40 40 re B");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("shapes.pdf", pdf.File()))));
  QTest::qWait(50);
  QWidget* window = view().viewport();
  const auto at = [&](double x, double y) { return view().DocToClient(view().column().FromPage(0, {x, y}).toPoint()); };
  const auto last = [&] {
    return static_cast<const DKPathObject*>(dkPageGetContent(view().GetCurrentDKPage())->root->last);
  };
  ASSERT_TRUE(run(3165));  // the pipette
  // Takes over the look of the square: red to fill, blue for the line, 3 points wide. The shapes
  // below have to be drawn with it.
  QTest::mouseClick(window, Qt::LeftButton, {}, at(40, 40));
  // The first two draw areas and the last two only lines. The last is the pencil, whose line stays
  // the topmost path on the page; this is used further down.
  for (const int tool : {3404, 3406, 3405, 3403}) {
    ASSERT_TRUE(run(tool)) << tool;
    QTest::mousePress(window, Qt::LeftButton, {}, at(100, 30));
    // A move on the way and one to the end, since a line drawn freely is made of the places the
    // mouse passes.
    QTest::mouseMove(window, at(120, 50));
    QTest::mouseMove(window, at(160, 70));
    QTest::mouseRelease(window, Qt::LeftButton, {}, at(160, 70));
    const bool area = tool == 3404 || tool == 3406;
    EXPECT_NEAR(dkPathComputeBBoxes(last()->path).at(0).width(), 60, 1) << tool;
    EXPECT_EQ(last()->fill, area) << tool;
    EXPECT_TRUE(last()->stroke) << tool;
    EXPECT_EQ(last()->gstate->stroke.rgb().b, 1) << tool;
    EXPECT_EQ(last()->gstate->lineWidth, 3) << tool;
  }
  ASSERT_TRUE(run(3407));  // the pen: a triangle, closed at its first corner
  for (const QPoint corner : {at(20, 80), at(60, 80), at(40, 95), at(20, 80)})
    QTest::mouseClick(window, Qt::LeftButton, {}, corner);
  EXPECT_TRUE(last()->fill);
  // The fourth click falls on the first corner. It closes the path and does not add a point of its
  // own.
  EXPECT_EQ(last()->path.pointCount, 3U);
  // Deletes the triangle, so that last() is the pencil's line again.
  ASSERT_TRUE(run(3123)) << "what was drawn is selected";
  ASSERT_TRUE(run(3407));
  QTest::mouseClick(window, Qt::LeftButton, {}, at(20, 80));
  QTest::keyClick(&view(), Qt::Key_Escape);
  EXPECT_FALSE(last()->fill) << "given up: the pencil's line is still the last";
  // Begins another path and leaves it open. Choosing another tool has to give it up, just as
  // Escape did above.
  QTest::mouseClick(window, Qt::LeftButton, {}, at(20, 80));
  ASSERT_TRUE(run(3404)) << "so is what another tool finds";
  QTest::mousePress(window, Qt::LeftButton, {}, at(100, 30));
  QTest::mouseMove(window, at(110, 40));
  QTest::mouseRelease(window, Qt::LeftButton, {}, at(120, 50));
  // The new shape runs from x = 100 to 120; a width of 20 tells it from the earlier ones of 60.
  EXPECT_NEAR(dkPathComputeBBoxes(last()->path).at(0).width(), 20, 1);
}

TEST_F(Commands, ColoursThatWereNotChosenAnewStay) {
  // A spot colour, with an RGB replacement for the screen. If the dialog wrote back the colour it
  // shows, the ink would be lost.
  const std::string inks =
      "/ColorSpace<</S[/Separation/Gold/DeviceRGB<</FunctionType 2/Domain[0 1]/N 1/C0[1 1 1]/C1[1 .8 0]>>]>>";
  const PdfBuilder pdf = PdfBuilder::Page("/S cs 1 scn 0 0 1 RG 3 w 20 20 40 40 re B", inks);
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("inks.pdf", pdf.File()))));
  view().SetToolMode(CTalvekSevoView::ObjectTool);
  ASSERT_TRUE(run(3203));
  // Only the width is entered. The fill must still be in its Separation space afterwards, not
  // converted to what was shown.
  answering({fill({{"width", 5}})}, [&] { EXPECT_TRUE(run(3206)); });
  const auto* object = static_cast<const DKPathObject*>(dkPageGetContent(view().GetCurrentDKPage())->root->last);
  EXPECT_EQ(object->gstate->lineWidth, 5);
  EXPECT_EQ(object->gstate->fill.space->family, DKColourSpace::Family::Separation);
  answering({fill({{"fill", 0}})}, [&] { EXPECT_TRUE(run(3206)); });
  EXPECT_FALSE(object->fill);
}

TEST_F(Commands, TheRotateToolTurnsWhatTheObjectToolSelected) {
  const PdfBuilder pdf = PdfBuilder::Page("60 40 80 20 re f");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("turned.pdf", pdf.File()))));
  ASSERT_TRUE(run(3163));
  QTest::qWait(50);
  const auto at = [&](double x, double y) { return view().DocToClient(view().column().FromPage(0, {x, y}).toPoint()); };
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, at(100, 50));
  ASSERT_TRUE(run(3164));
  // The object reaches from 60 to 140 and from 40 to 60, with its centre at (100, 50). The drag
  // starts 40 right of and 10 above the centre and ends 10 left of and 40 above it, which is a
  // quarter turn to the left.
  QTest::mousePress(view().viewport(), Qt::LeftButton, {}, at(140, 60));
  QTest::mouseMove(view().viewport(), at(100, 90));
  QTest::mouseRelease(view().viewport(), Qt::LeftButton, {}, at(90, 90));  // a quarter
  const Rect box = dkPageGetContent(view().GetCurrentDKPage())->root->last->bbox;
  EXPECT_NEAR(box.width(), 20, 1.5);
  EXPECT_NEAR(box.height(), 80, 1.5);
  // The object turns around its own centre, so its middle stays at x = 100 while width and height
  // change places.
  EXPECT_NEAR((box.left + box.right) / 2, 100, 1);
}

TEST_F(Commands, TextIsTypedInItsPlace) {
  const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
  const PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf 10 50 Td (Old words) Tj ET", fonts);
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("typing.pdf", pdf.File()))));
  ASSERT_TRUE(run(3166));
  QTest::qWait(50);
  // Clicks into the line of text and gives back the field that opens over it, or null when there
  // is none.
  const auto click = [&] {
    const QPoint place = view().DocToClient(view().column().FromPage(0, {20, 53}).toPoint());
    QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, place);
    return view().viewport()->findChild<QLineEdit*>();
  };
  const auto text = [&] { return istrtoUTF8(dkPageGetText(view().GetCurrentDKPage()).text); };
  QLineEdit* editor = click();
  ASSERT_TRUE(editor);
  EXPECT_EQ(editor->text(), "Old words");
  const int width = editor->width();
  QTest::keyClicks(editor, " and many new ones");
  EXPECT_GT(editor->width(), width) << "all that is typed can be seen";
  editor->setText("New words here");
  QTest::keyClick(editor, Qt::Key_Return);
  EXPECT_EQ(text(), "New words here");
  // Gives the event loop a turn, so that the field just closed is out of the way before the next
  // one is looked for.
  QTest::qWait(20);
  editor = click();
  // While a field is open, selecting all and copying concern the text in it, not objects on the
  // page.
  ASSERT_TRUE(run(3203)) << "the menu acts on the field";
  ASSERT_TRUE(run(57634));
  EXPECT_EQ(QApplication::clipboard()->text(), "New words here");
  // Changing to the object tool closes the field and leaves its text selected as an object, which
  // the next command deletes.
  ASSERT_TRUE(run(3163));
  ASSERT_TRUE(run(3123)) << "the text is selected as an object now";
  EXPECT_EQ(text(), "");
  ASSERT_TRUE(run(57643));
  ASSERT_TRUE(run(3166));
  QTest::qWait(20);
  editor = click();
  ASSERT_TRUE(editor);
  editor->setText("Saved too");
  ASSERT_TRUE(document().DoSave()) << "what is being typed belongs to the document";
  EXPECT_EQ(text(), "Saved too");
  // The text typed before the save is an edit like any other, with its own step for Undo.
  EXPECT_TRUE(run(57643));
  EXPECT_EQ(text(), "New words here");
}

TEST_F(Commands, TypingGoesOnWhereThePageIsScrolled) {
  const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
  const PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf 90 50 Td (Old) Tj ET", fonts);
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("scrolled.pdf", pdf.File()))));
  ASSERT_TRUE(run(3166));
  // Makes the page larger than the window, or there would be nothing to scroll.
  view().SetZoom(12, CTalvekSevoView::Custom);
  QTest::qWait(50);
  const QPoint place = view().DocToClient(view().column().FromPage(0, {95, 53}).toPoint());
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, place);
  auto* editor = view().viewport()->findChild<QLineEdit*>();
  ASSERT_TRUE(editor);
  editor->setText("New");
  const QPoint before = editor->pos(), scroll = view().GetScrollPosition();
  view().SetScrollPosition(scroll - QPoint(0, 30));
  EXPECT_EQ(view().GetScrollPosition(), scroll - QPoint(0, 30));
  // Scrolling up by 30 pixels moves the page down by 30, and the open field has to go with it.
  // Otherwise it would stand over other text.
  EXPECT_EQ(editor->pos(), before + QPoint(0, 30));
  // Opening a field and scrolling are no edits; the text comes into the page with Return.
  EXPECT_FALSE(document().IsModified()) << "the page may just be drawn";
  QTest::keyClick(editor, Qt::Key_Return);
  EXPECT_EQ(istrtoUTF8(dkPageGetText(view().GetCurrentDKPage()).text), "New");
}

// The box around a watermark is as high as the page, its letters are not.
TEST_F(Commands, TurnedTextIsTypedLevelInItsOwnSize) {
  const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
  // The text matrices for level text and for turns of 45, 90 and 180 degrees, each placed so that
  // the words stay on the page.
  const char* const turns[] = {"1 0 0 1 40 40", ".707 .707 -.707 .707 60 10", "0 1 -1 0 100 10", "-1 0 0 -1 160 50"};
  QSize level;
  for (const char* turn : turns) {
    const PdfBuilder pdf = PdfBuilder::Page("BT /F 20 Tf " + std::string(turn) + " Tm (Draft copy) Tj ET", fonts);
    ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("turned.pdf", pdf.File()))));
    ASSERT_TRUE(run(3166));
    view().SetZoom(4, CTalvekSevoView::Custom);
    const Rect text = dkPageGetContent(view().GetCurrentDKPage())->root->last->bbox;
    const QPointF middle((text.left + text.right) / 2, (text.bottom + text.top) / 2);
    // At this zoom only part of the page fits into the window, so the middle of the text is
    // brought into view before it is clicked.
    view().EnsureRectVisible(0, QRectF(middle, QSizeF(1, 1)));
    QTest::qWait(50);
    const QPoint place = view().DocToClient(view().column().FromPage(0, middle).toPoint());
    QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, place);
    auto* editor = view().viewport()->findChild<QLineEdit*>();
    ASSERT_TRUE(editor) << turn;
    // The level text comes first and sets the size; the fields of the turned ones may differ from
    // it by 2 pixels.
    if (level.isEmpty()) level = editor->size();
    EXPECT_LE(std::abs(editor->width() - level.width()), 2) << turn;
    EXPECT_LE(std::abs(editor->height() - level.height()), 2) << turn;
    EXPECT_TRUE(editor->geometry().contains(place)) << turn;
    // "Draft copy" has ten characters, so a click in its middle puts the caret at about the fifth,
    // whichever way the text runs.
    EXPECT_NEAR(editor->cursorPosition(), 5, 1) << "the caret stands where the text was clicked: " << turn;
    // Escape leaves the text as it was, and the next file can be opened without an edit pending.
    QTest::keyClick(editor, Qt::Key_Escape);
    QTest::qWait(1);
  }
}

TEST_F(Commands, TextIsMarkedAndCopiedOverPages) {
  const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
  PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf 10 70 Td (One two) Tj 0 -20 Td (three) Tj ET", fonts);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 100]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Rotate 90/Contents 6 0 R/Resources<<" + fonts + ">>>>");
  pdf.AddStream("", "BT /F 10 Tf 10 70 Td (lying) Tj ET");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("marked.pdf", pdf.File()))));
  view().SetZoom(1, CTalvekSevoView::Custom);
  ASSERT_TRUE(run(3166));
  QTest::qWait(50);
  // Points are those of the page as it is shown, with y going up. The second page is turned and
  // 200 high, so (73, 160) is 40 points below its upper edge, just past the end of its word.
  const auto at = [&](int page, double x, double y) {
    return view().DocToClient(view().column().FromPage(page, {x, y}).toPoint());
  };
  // Drags from one place to the other, copies and gives back the text of the clipboard.
  const auto copied = [&](QPoint from, QPoint to) {
    QTest::mousePress(view().viewport(), Qt::LeftButton, {}, from);
    QTest::mouseMove(view().viewport(), to);
    QTest::mouseRelease(view().viewport(), Qt::LeftButton, {}, to);
    EXPECT_TRUE(run(57634));
    return QApplication::clipboard()->text();
  };
  // x = 31 is the gap before "two", so "One" is left out. Dragging in the other direction has to
  // mark the same text.
  EXPECT_EQ(copied(at(0, 31, 73), at(0, 100, 53)), "two\nthree");
  EXPECT_EQ(copied(at(0, 100, 53), at(0, 31, 73)), "two\nthree") << "backwards";
  // As it is shown, the text of the last page runs down from its upper edge.
  EXPECT_EQ(copied(at(0, 0, 53), at(1, 73, 160)), "three\nlying");
  view().GoToPageIndex(0);
  // Selecting all with the text tool marks the page in view, not the whole document: "lying" on
  // the second page is not copied.
  EXPECT_TRUE(run(3203));
  EXPECT_TRUE(run(57634));
  EXPECT_EQ(QApplication::clipboard()->text(), "One two\nthree");
  // Takes the marking away, after which there is nothing to copy.
  EXPECT_TRUE(run(3059));
  EXPECT_FALSE(run(57634));
}

TEST_F(Commands, SidesAreCutOffAsThePageIsShown) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("crop.pdf", 2))));
  DKPage* page = dkDocGetPage(document().GetDKDoc(), 1);  // 200 by 500 points
  for (int quadrants = 0; quadrants < 4; ++quadrants) {
    dkPageSetRotation(page, quadrants);
    // The four values are left, top, right and bottom as one sees the page, whatever its rotation.
    // They are measured from the whole page, so cropping again in the next round does not add up.
    EXPECT_EQ(CropPages(document().GetDKDoc(), {1}, {10, 20, 30, 40}), 0);
    EXPECT_EQ(GetCropInsets(page), QMarginsF(10, 20, 30, 40)) << quadrants;
    // With an odd number of quarter turns the page lies on its side and is shown 500 wide. Left
    // and right take 10 + 30 = 40 off it.
    const double width = quadrants % 2 ? 500 : 200;
    EXPECT_NEAR(dkPageGetShownWidth(page), width - 40, 0.01);
    EXPECT_EQ(SetMargins(document().GetDKDoc(), {1}, {5, 6, 7, 8}), 0);
    EXPECT_EQ(GetMargins(page), QMarginsF(5, 6, 7, 8)) << quadrants;
  }
  EXPECT_EQ(RemoveCrop(document().GetDKDoc(), {1}), 0);
  EXPECT_EQ(GetCropInsets(page), QMarginsF());
  dkPageSetRotation(page, 0);
  const QMarginsF margins = GetMargins(page);
  // 60 from each side are 120 points. The page of 200 could spare them, but not the other one, so
  // the call has to fail before it changes either.
  EXPECT_NE(CropPages(document().GetDKDoc(), {1, 0}, {60, 0, 60, 0}), 0) << "the other page is narrower";
  EXPECT_NE(SetMargins(document().GetDKDoc(), {1, 0}, {60, 0, 60, 0}), 0);
  EXPECT_EQ(GetCropInsets(page), QMarginsF()) << "none is changed when one cannot be";
  EXPECT_EQ(GetMargins(page), margins);
}

TEST_F(Commands, DocumentsAreSplitAndJoinedAgain) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("whole.pdf", 5))));
  // Five pages in twos make 1 to 2, 3 to 4 and 5 alone. The names hold the first and last page
  // with three digits, as used below.
  const std::vector<PagesFile> files = GetSplitPages(5, 2, "part");
  EXPECT_EQ(files.size(), 3u);
  ASSERT_EQ(WritePagesFiles(document().GetDKDoc(), folder().path(), files, nullptr), 0);
  std::vector<JoinedFile> parts;
  // Out of order, and one file twice: they are joined as listed, not sorted or made unique.
  for (const char* name : {"part-005-005.pdf", "part-001-002.pdf", "part-003-004.pdf", "part-001-002.pdf"})
    parts.push_back({QString::fromStdString(folder().file(name)), {}});
  const QString joined = QString::fromStdString(folder().file("joined.pdf"));
  VNKProgress progress;
  ASSERT_EQ(joinFiles(parts, joined, progress), 0);
  ASSERT_TRUE(frame().OpenFile(joined));
  EXPECT_EQ(pageWidths(), (std::vector{5, 1, 2, 3, 4, 1, 2}));
}

TEST_F(Commands, PagesArePrintedAsTheyAreChosen) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("print.pdf", 5))));
  QPrinter printer;
  printer.setOutputFormat(QPrinter::PdfFormat);
  printer.setOutputFileName(QString::fromStdString(folder().file("printed.pdf")));
  printer.setPrintRange(QPrinter::PageRange);
  // Pages count from 1 here and both ends are printed, so three pages come out. They are printed
  // into a file, which is then opened to count them.
  printer.setFromTo(2, 4);
  ASSERT_EQ(printPages(document(), 0, printer, {}, &frame()), 0);
  ASSERT_TRUE(document().OnOpenDocument(printer.outputFileName()));
  EXPECT_EQ(dkDocGetPageCount(document().GetDKDoc()), 3);
}

TEST_F(Commands, ADocumentKeepsItsLastPage) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("few.pdf", 2))));
  // Three answers in turn: all pages are chosen, the message that refuses this is confirmed, and
  // the dialog, which is there again, is given up.
  answering({fill({{"range.all", 0}}), press(QMessageBox::Ok), [](QDialog& dialog) { dialog.reject(); }},
            [&] { EXPECT_TRUE(run(3145)); });
  EXPECT_EQ(pageWidths(), (std::vector{1, 2}));
  EXPECT_FALSE(document().IsModified());
}

TEST_F(Commands, EveryMenuEntryDoesSomethingOrIsGrey) {
  int enabledWithout = 0, enabledWith = 0;
  // The states are brought up to date first; after that the entries of all menus are counted,
  // submenus included.
  const auto count = [&](int& enabled) {
    CommandRouter::get().UpdateAll();
    for (QAction* top : frame().menuBar()->actions()) {
      eachAction(*top->menu(), [&](QAction& action) {
        EXPECT_FALSE(action.text().isEmpty());
        enabled += action.isEnabled();
      });
    }
  };
  count(enabledWithout);
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("menus.pdf", 3))));
  count(enabledWith);
  // Opening a document has to make more than 20 further entries usable, so a router that greys
  // nothing or everything would fail.
  EXPECT_GT(enabledWith, enabledWithout + 20);
  EXPECT_FALSE(CommandRouter::get().Action(4726)->isEnabled()) << "recognising text is not built";
}

TEST_F(Commands, AWorkModeGreysWhatItDoesNotAllow) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("modes.pdf", 3))));
  ASSERT_EQ(GetRestrictions().LoadRestrictions(DOVRA_PRODUCT_FILE), 0);
  QAction* rotate = CommandRouter::get().Action(3147);
  // Changes to the mode for viewing. The entry then says in front of its text why it is grey, and
  // running the command by its number is refused as well.
  ASSERT_TRUE(run(4745));
  CommandRouter::get().UpdateAll();
  EXPECT_FALSE(rotate->isEnabled());
  EXPECT_EQ(rotate->text(), "(View Mode) &Rotate...");
  EXPECT_FALSE(run(3147));
  EXPECT_TRUE(CommandRouter::get().Action(57604)->isEnabled());
  ASSERT_TRUE(run(4747));
  CommandRouter::get().UpdateAll();
  EXPECT_TRUE(rotate->isEnabled());
  // The note has to go again without leaving a trace in the text.
  EXPECT_EQ(rotate->text(), "&Rotate...");
}

TEST_F(Commands, WhatAProtectedDocumentForbidsIsGrey) {
  const PdfBuilder pdf = PdfBuilder::Page("0 0 50 50 re f 60 0 50 50 re f 0 60 m 50 60 l S");
  const QString path = QString::fromStdString(folder().write("protected.pdf", pdf.File()));
  ASSERT_TRUE(frame().OpenFile(path));
  ASSERT_TRUE(run(3163));
  ASSERT_TRUE(run(3203));
  // Commands that change pages or objects. Everything is selected before they are checked, so none
  // is grey for want of a selection.
  const int changes[] = {3021, 3046, 3052, 3123, 3145, 3157, 3180, 3206, 3404, 4150, 4307, 4638, 40366, 57635};
  // 3145 removes pages, and this document has only one, which it must keep; so that command may be
  // grey already.
  for (const int id : changes) EXPECT_TRUE(CommandRouter::get().IsEnabled(id) || id == 3145) << id;
  DKDoc* doc = document().GetDKDoc();
  // The protection is written by the save and takes effect when the file is opened again without
  // the owner password.
  dkDocSetEncryptionVersion(doc, 5);
  dkDocSetSaveOwnerPassword(doc, u"owner");
  dkDocSetChangesAllowed(doc, DKChangesAllowed::None);
  ASSERT_TRUE(document().DoSave());
  ASSERT_TRUE(frame().OpenFile(path));
  ASSERT_TRUE(run(3163));
  // Selecting still works. This also shows that the commands below are grey because of the
  // protection and not because nothing is selected.
  ASSERT_TRUE(run(3203)) << "one can still look";
  for (const int id : changes) EXPECT_FALSE(CommandRouter::get().IsEnabled(id)) << id;
}

TEST_F(Commands, TheConfigurationDisablesByWholeNames) {
  // The second file is drawn in by the #include line, by its name alone, and lies in the same
  // folder as the first.
  folder().write("more.xml", "<Greyed>OnSecurity</Greyed>");
  const std::string path = folder().write(
      "product.xml", "<DovraSetup>\n<Disabled>OnResizePages, OnRotate</Disabled>\n#include more.xml\n</DovraSetup>");
  DovraRestrictions restrictions;
  // A file that cannot be opened and one that breaks off give different errors; the good file is
  // loaded into the same object afterwards.
  EXPECT_EQ(restrictions.LoadRestrictions(folder().file("none.xml")), VNK_OPEN_FAILED);
  EXPECT_EQ(restrictions.LoadRestrictions(folder().write("bad.xml", "<DovraSetup><Disabled>")), VNK_SYNTAX);
  ASSERT_EQ(restrictions.LoadRestrictions(path), 0);
  EXPECT_TRUE(restrictions.IsDisabled("OnResizePages"));
  // What is disabled counts as greyed too, but not the other way round: OnSecurity is greyed and
  // not disabled.
  EXPECT_TRUE(restrictions.IsGreyed("OnResizePages"));
  // The list holds "OnRotate", which must not reach a command that only begins with the same
  // letters.
  EXPECT_FALSE(restrictions.IsDisabled("OnRotatePages"));
  EXPECT_TRUE(restrictions.IsGreyed("OnSecurity"));
  EXPECT_FALSE(restrictions.IsDisabled("OnSecurity"));
}

TEST(CommandLine, PathsAndSwitchesBothBeginWithASlash) {
  const TempFolder folder;
  // A file that looks like a switch by its name. It has to be taken as a file, although its path
  // begins with a slash and holds "page=3".
  const QString odd = QString::fromStdString(folder.write("page=3", ""));
  CSevoCommandLineInfo info;
  info.ParseCommandLine({"/work/a file.pdf", odd, "/page=7", "/wleft=100", "/wtop=20", "/newDoc=0", "/view=Width"});
  EXPECT_EQ(info.files, (QStringList{"/work/a file.pdf", odd}));
  EXPECT_EQ(info.page, 7);
  // The word "Width" has been turned into the number of a command.
  EXPECT_EQ(info.view, 3396);
  EXPECT_EQ(info.windowLeft, 100);
  CSevoCommandLineInfo place;
  // Asterisks divide the file from what to do with it: open page 3 and run the command for
  // cropping.
  place.ParseCommandLine({"file.pdf*page=3*Crop"});
  EXPECT_EQ(place.files, QStringList{"file.pdf"});
  EXPECT_EQ(place.page, 3);
  EXPECT_EQ(place.command, 3157);
}

TEST(Preferences, ValuesAreReadAsTheFileMeansThem) {
  // Puts the lines of a test into a complete file with header and end mark, and loads it into the
  // given preferences, which take over the file.
  const auto load = [](const char* text, TalvekPreferences& preferences) {
    auto file = std::make_unique<Prefs>("DOVRA", 100);
    EXPECT_EQ(
        prefsParse(*file, std::string("VELNO PREFS\nOWNER:DOVRA\nVERSION:100\n\n[PREFS]\n") + text + "\n[-- END --]\n"),
        0);
    return AppPrefsLoad(preferences, std::move(file));
  };
  TalvekPreferences preferences;
  // An empty section is valid; the values checked next are the ones that hold when the file says
  // nothing.
  ASSERT_EQ(load("", preferences), 0);
  EXPECT_EQ(preferences.GetUnitIndex(), 1);
  EXPECT_EQ(preferences.GetUnitIndex(true), 2);
  EXPECT_EQ(preferences.autoSaveInterval, 15);
  ASSERT_EQ(load("Ruler Units =inches;\nNum Batch Pages =0;\nCharacter Encoding =0x21;\nHyphenation =yes;\n"
                 "Show Outlines =true;\nSubset Fonts =false;\nBackground color in HTML =(null);\nStranger =kept;",
                 preferences),
            0);
  // An unknown unit gives centimetres, and 0 pages in a batch give 150. The encoding is read as a
  // hexadecimal number: 0x21 is 33. The words yes, true and false do not count as settings:
  // outlines stay off and subsetting stays on.
  EXPECT_EQ(preferences.GetUnitIndex(), 1);
  EXPECT_EQ(preferences.rulerUnits, "Centimeters");
  EXPECT_EQ(preferences.batchPages, 150);
  EXPECT_EQ(preferences.characterEncoding, 33);
  EXPECT_FALSE(preferences.hyphenation);
  EXPECT_FALSE(preferences.showOutlines);
  EXPECT_TRUE(preferences.subsetFonts);
  EXPECT_EQ(preferences.backgroundColour, "");
  AppPrefsSave(preferences);
  // An entry that the program does not know must survive loading and saving, while the unknown
  // unit is replaced by the one in use.
  EXPECT_EQ(prefsGetStr(*preferences.file, "PREFS", "Stranger"), "kept");
  EXPECT_EQ(prefsGetStr(*preferences.file, "PREFS", "Ruler Units"), "Centimeters");
  auto newer = std::make_unique<Prefs>("DOVRA", 101);
  // The number of the file is one above the 100 used before, and loading it is refused.
  EXPECT_EQ(AppPrefsLoad(preferences, std::move(newer)), VNK_BAD_FILENAME);
}

TEST_F(Commands, WindowsKeepEachOthersPreferences) {
  const std::string path = GetUserDataFolder() + "/Dovra.cfg";
  TalvekPreferences& mine = GetTalvekPreferences();
  // Stands for a second window: it reads the same file, changes it and writes it back while this
  // one still has its older values in memory.
  Prefs other;
  ASSERT_EQ(prefsReadFile(other, path), 0);
  prefsSetUTF8(other, "PREFS", "Ruler Units", "Points");
  // Four ways to write a character code: in quotes, decimal after d, hexadecimal after x, and
  // octal. They give 65, 66, 67 and 68, that is A to D.
  for (const char* code : {"'A'", "d66", "x43", "104", "Symbol"}) prefsSetUTF8(other, "FONT MAP: Odd", code, "ß");
  ASSERT_EQ(prefsWrite(other, path), 0);
  mine.defaultZoom = 2;
  // Only what was changed here may be written over the file. If all values were saved, the other
  // window's unit would be lost.
  ASSERT_EQ(saveTalvekPreferences(), 0);
  // Reads the file again, which now has to hold the changes of both.
  ASSERT_EQ(initTalvekPreferences(), 0);
  EXPECT_EQ(mine.rulerUnits, "Points");
  EXPECT_EQ(mine.defaultZoom, 2);
  const DKCodeTexts* texts = dkSettings().fontEncodingMap->Find("Odd");
  ASSERT_TRUE(texts);
  for (std::uint32_t code = 'A'; code <= 'D'; ++code) EXPECT_EQ(texts->at(code), u"ß") << code;

  // The file breaks off in the middle of a name, as after a write that did not finish.
  ASSERT_EQ(vnkWriteFile(path, "VELNO PREFS\nOWNER:DOVRA\nVERSION:100\n[PREFS]\nRuler Un"), 0);
  start({});
  EXPECT_EQ(mine.rulerUnits, "Centimeters") << "a damaged file does not keep the program from starting";
  mine.defaultTool = 1;
  // Saving has to work again too, so the damaged file does not stay a hindrance for good.
  EXPECT_EQ(saveTalvekPreferences(), 0);
}

// The first one has an object.
static PdfBuilder twoPages() {
  PdfBuilder pdf = PdfBuilder::Page("0 0 50 50 re f");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 100]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R>>");
  return pdf;
}

// What the object tool holds of a page must not outlive the page.
TEST_F(Commands, SelectedObjectsGoWithTheirPage) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("selected.pdf", twoPages().File()))));
  view().SetToolMode(CTalvekSevoView::ObjectTool);
  ASSERT_TRUE(run(3203));
  // Removes the page that holds the only selected object; the second page has none.
  answering({fill({{"from", 1}, {"to", 1}})}, [&] { EXPECT_TRUE(run(3145)); });
  EXPECT_EQ(dkDocGetPageCount(document().GetDKDoc()), 1);
  EXPECT_FALSE(run(3123)) << "nothing is selected any more";
}

TEST_F(Commands, KeysLeaveAloneWhatIsOutOfSight) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("unseen.pdf", twoPages().File()))));
  view().SetToolMode(CTalvekSevoView::ObjectTool);
  view().SetZoom(8, CTalvekSevoView::Custom);
  // Only the first page is in sight at this zoom, with the object that is selected next.
  view().GoToPageIndex(0);
  ASSERT_TRUE(run(3203));
  QTest::qWait(200);
  CommandRouter::get().UpdateAll();
  EXPECT_TRUE(CommandRouter::get().Action(3123)->isEnabled()) << "it can still be seen";
  view().GoToPageIndex(1);
  // The command becomes grey a while after the page has gone out of sight, so the test waits up to
  // three seconds instead of looking once.
  EXPECT_TRUE(QTest::qWaitFor([] { return !CommandRouter::get().Action(3123)->isEnabled(); }, 3000));
}

TEST_F(Commands, TextFieldsAreGoneToOneAfterTheOther) {
  PdfBuilder pdf = PdfBuilder::Page("");
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[5 0 R 6 0 R 7 0 R 9 0 R]>>>>");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 8 0 R]/Count 2/MediaBox[0 0 200 100]>>");
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Annots[5 0 R 6 0 R 7 0 R]>>");
  // The page has been replaced by one without contents, so object 4 is no longer needed.
  pdf.Replace(4, "null");
  pdf.Add("<</Type/Annot/Subtype/Widget/FT/Tx/T(Left)/Rect[10 10 20 20]>>");
  pdf.Add("<</Type/Annot/Subtype/Widget/FT/Btn/T(Middle)/Rect[100 10 110 20]>>");
  pdf.Add("<</Type/Annot/Subtype/Widget/FT/Tx/T(Right)/Rect[180 10 190 20]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Annots[9 0 R]>>");
  pdf.Add("<</Type/Annot/Subtype/Widget/FT/Tx/T(Next)/Rect[10 10 20 20]>>");
  const auto open = [&](const char* name) {
    ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write(name, pdf.File()))));
    // So large that the fields at x = 10, 100 and 180 do not fit into the window together; a field
    // that is shown was really gone to.
    view().SetZoom(16, CTalvekSevoView::Custom);
    view().GoToPageIndex(0);
  };
  const auto shows = [&](int page, double left) {
    return view().viewport()->rect().contains(view().PageRectToClient(page, {left, 10, 10, 10}));
  };
  open("fields.pdf");
  // The button between the two text fields is passed over. The way leads on to the next page and,
  // after the last field, back to the first.
  for (const auto& [page, left] : std::vector<std::pair<int, double>>{{0, 10}, {0, 180}, {1, 10}, {0, 10}}) {
    ASSERT_TRUE(run(3298));
    EXPECT_TRUE(shows(page, left)) << page << ", " << left;
  }
  // The same content under another name. The first document was left at its first field, so a
  // place carried over would lead to the one at x = 180.
  open("others.pdf");
  ASSERT_TRUE(run(3298));
  EXPECT_TRUE(shows(0, 10)) << "another document begins with its first one";
}

TEST_F(Commands, ThePipetteGivesColoursToTheSelectedObjects) {
  const PdfBuilder pdf = PdfBuilder::Page("1 0 0 rg 20 20 40 40 re f 0 0 1 rg 120 20 40 40 re f");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("pipette.pdf", pdf.File()))));
  QTest::qWait(50);
  const auto click = [&](int tool, double x) {
    ASSERT_TRUE(run(tool));
    const QPoint place = view().DocToClient(view().column().FromPage(0, {x, 40}).toPoint());
    QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, place);
  };
  // Looks at the object painted last, the one that is blue at first: its red part is 0 until it
  // gets the other colour.
  const auto red = [&] { return dkPageGetContent(view().GetCurrentDKPage())->root->last->gstate->fill.rgb().r; };
  click(3163, 140);
  // With an object selected, the pipette gives it the colour it is clicked on, and that is an edit
  // which can be undone.
  click(3165, 40);
  EXPECT_EQ(red(), 1);
  EXPECT_TRUE(run(57643));
  EXPECT_EQ(red(), 0);
  // After this command no object is selected, and the pipette changes nothing on the page.
  ASSERT_TRUE(run(3155));
  click(3165, 40);
  EXPECT_EQ(red(), 0) << "nothing is selected any more";

  const PdfBuilder group =
      PdfBuilder::Page("1 0 0 rg 20 20 40 40 re f 0 g 4 w 120 40 m 160 40 l S BT /F 20 Tf 120 60 Td (MMM) Tj ET",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("group.pdf", group.File()))));
  QTest::qWait(50);
  click(3163, 140);
  // The line gets a head and so becomes a group. The text is added with Shift, and all is grouped
  // once more, so the colour has to reach objects at different depths.
  ASSERT_TRUE(run(4307));
  const QPoint text = view().DocToClient(view().column().FromPage(0, {145, 67}).toPoint());
  QTest::mouseClick(view().viewport(), Qt::LeftButton, Qt::ShiftModifier, text);
  ASSERT_TRUE(run(3046));
  click(3165, 40);
  auto* both = static_cast<DKGroup*>(dkPageGetContent(view().GetCurrentDKPage())->root->last);
  ASSERT_EQ(both->kind, DKVisualKind::Group);
  // The heads are not counted as lines, so only the line itself is left. The red square has no
  // line of its own; its fill colour has to go to the stroke here.
  const std::vector<DKPathObject*> lines = dkVisGetLines(both);
  ASSERT_EQ(lines.size(), 1u) << "a line that is only filled could not be seen";
  EXPECT_EQ(lines[0]->gstate->stroke.rgb().r, 1);
  ASSERT_EQ(both->last->kind, DKVisualKind::Text);
  // Text is the other way round: it takes the colour as its fill and gets no outline.
  EXPECT_TRUE(dkVisIsFilled(both->last) && !dkVisIsStroked(both->last));
  EXPECT_EQ(both->last->gstate->fill.rgb().r, 1);
}

TEST_F(Commands, UsersHaveTheirOwnKeys) {
  CommandRouter& router = CommandRouter::get();
  const QKeySequence save("Ctrl+S"), table = router.Action(3159)->shortcut();
  ASSERT_FALSE(table.isEmpty());
  const auto assign = [](QDialog& dialog, int command, const QKeySequence& key) {
    auto* list = dialog.findChild<QTreeWidget*>("commands");
    for (int i = 0; i < list->topLevelItemCount(); ++i) {
      // The commands are found by the number kept with each row; one that is not in the list
      // leaves the current row as it was.
      if (list->topLevelItem(i)->data(0, Qt::UserRole).toInt() == command) list->setCurrentItem(list->topLevelItem(i));
    }
    dialog.findChild<QKeySequenceEdit*>("key")->setKeySequence(key);
    // Has to be read before the button is clicked: until then the label names the command that has
    // the key now.
    const QString owner = dialog.findChild<QLabel*>("owner")->text();
    dialog.findChild<QAbstractButton*>("assign")->click();
    return owner;
  };
  const auto choose = [&](QDialog& dialog) {
    // Ctrl+S belongs to another command at this point, and the dialog says so. Assigning it takes
    // it away from there.
    EXPECT_TRUE(assign(dialog, 57604, save).contains("Save"));
    assign(dialog, 3149, table);
    dialog.accept();
  };
  answering({choose}, [&] { EXPECT_TRUE(run(3325)); });
  EXPECT_EQ(router.Action(57604)->shortcut(), save);
  EXPECT_TRUE(router.Action(57603)->shortcut().isEmpty()) << "a key has one command";
  EXPECT_EQ(router.Action(3149)->shortcut(), table);
  EXPECT_TRUE(router.Action(3159)->shortcut().isEmpty()) << "also when the list does not show that command";
  // The router is one object for the whole program, so other tests would find the changed keys if
  // they were not put back.
  router.ResetKeys();
  EXPECT_EQ(router.Action(57603)->shortcut(), save);
  EXPECT_EQ(router.Action(57604)->shortcut(), QKeySequence("Ctrl+Shift+S"));
}

TEST_F(Commands, UsersChooseWhatStandsOnTheBars) {
  const QStringList before = frame().GetBarItems("NavBar");
  const auto edit = [](QDialog& dialog) {
    auto* bars = dialog.findChild<QComboBox*>("bar");
    bars->setCurrentIndex(bars->findData("NavBar"));
    auto *items = dialog.findChild<QListWidget*>("items"), *available = dialog.findChild<QListWidget*>("available");
    items->setCurrentRow(2);  // the page number
    // Takes the control off the bar, so the entries behind it move up by one.
    dialog.findChild<QAbstractButton*>("take")->click();
    for (int i = 0; i < available->count(); ++i) {
      if (available->item(i)->data(Qt::UserRole) == "57603") available->setCurrentRow(i);
    }
    // A new entry comes behind the current one. With row 0 current it gets index 1, which is where
    // the expected list below has it.
    items->setCurrentRow(0);
    dialog.findChild<QAbstractButton*>("add")->click();
    EXPECT_FALSE(dialog.findChild<QAbstractButton*>("add")->isEnabled()) << "it stands there already";
    dialog.accept();
  };
  answering({edit}, [&] { EXPECT_TRUE(run(3325)); });
  QStringList after = before;
  after.removeAt(2);
  after.insert(1, "57603");
  EXPECT_EQ(frame().GetBarItems("NavBar"), after);
  // Starts the window again, so that the bars come from what was stored.
  start({});
  EXPECT_EQ(frame().GetBarItems("NavBar"), after) << "they are remembered";
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("bars.pdf", 2))));
  frame().ResetBars();
  EXPECT_EQ(frame().GetBarItems("NavBar"), before);
  // The names alone would not prove it: the control that was taken off must be visible on the bar
  // again.
  EXPECT_TRUE(frame().GetBarControl("NavBar", "widget:page")->isVisible());
}

TEST_F(Commands, CommentsAreListedChangedAndDeleted) {
  PdfBuilder pdf = PdfBuilder::Page("");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 100]>>");
  // Five annotations, of which the pane has to list two. The popup belongs to its note, and the
  // link and the watermark are no comments.
  pdf.Add("<</Type/Page/Parent 2 0 R/Annots[6 0 R 7 0 R 8 0 R 9 0 R 10 0 R]>>");
  pdf.Add("<</Type/Annot/Subtype/Text/Rect[10 10 30 30]/T(Ada)/Contents(First)/Popup 7 0 R>>");
  pdf.Add("<</Type/Annot/Subtype/Popup/Rect[40 10 90 30]/Parent 6 0 R>>");
  pdf.Add("<</Type/Annot/Subtype/Link/Rect[10 50 30 60]>>");
  pdf.Add("<</Type/Annot/Subtype/Square/Rect[100 10 130 30]/Contents(Second)>>");
  pdf.Add("<</Type/Annot/Subtype/Watermark/Rect[0 0 200 100]/NM(DovraApproval)>>");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("comments.pdf", pdf.File()))));
  ASSERT_TRUE(run(4479));
  auto* tree = frame().GetPane(4479)->findChild<QTreeWidget*>();
  // All rows from top to bottom, each before the ones under it, joined into one text.
  const auto texts = [&] {
    QStringList all;
    for (QTreeWidgetItemIterator row(tree); *row; ++row) all << (*row)->text(0);
    return all.join('|');
  };
  // The same comments appear by page, by type and by author. The second one names no author and is
  // missing from the last group.
  EXPECT_EQ(texts(), "Pages|Page 2|First|Second|Types|Square|Second|Text|First|Authors|Ada|Text: First");
  tree->setCurrentItem(tree->topLevelItem(0)->child(0)->child(0));
  // Selecting a comment goes to its page, the second one.
  EXPECT_EQ(view().GetCurrentPage(), 1);
  tree->currentItem()->setText(0, "Changed");
  // The tree is filled again from the event loop; after that the comment has its new text in the
  // other groups as well.
  QTest::qWait(5);
  EXPECT_TRUE(texts().endsWith("Ada|Text: Changed"));
  // The row of the page stands for all comments on it, so deleting it takes both.
  tree->setCurrentItem(tree->topLevelItem(0)->child(0));
  answering({press(QMessageBox::Yes)}, [&] { EXPECT_TRUE(run(40015)); });
  EXPECT_EQ(texts(), "");
  // Of five annotations the two comments and the popup of the first are gone.
  EXPECT_EQ(dkPageGetAnnotCount(view().GetCurrentDKPage()), 2) << "the link and the watermark";
  // Both comments return in one step, with the changed text; the next undo takes back that change.
  ASSERT_TRUE(run(57643));
  EXPECT_TRUE(texts().startsWith("Pages|Page 2|Changed|Second"));
  ASSERT_TRUE(run(57643));
  EXPECT_TRUE(texts().startsWith("Pages|Page 2|First|Second"));
  frame().GetPane(4479)->hide();
}

TEST_F(Commands, AnEditedCommentKeepsItsLines) {
  PdfBuilder pdf = PdfBuilder::Page("");
  pdf.Replace(2, "<</Type/Pages/Kids[5 0 R]/Count 1/MediaBox[0 0 200 100]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Annots[6 0 R]>>");
  // The comment has its text twice, plain and as rich text, each with two lines.
  pdf.Add("<</Type/Annot/Subtype/Text/Rect[10 10 30 30]/Contents(One\\nTwo)/RC(<p>One</p><p>Two</p>)>>");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("lines.pdf", pdf.File()))));
  ASSERT_TRUE(run(4479));
  auto* tree = frame().GetPane(4479)->findChild<QTreeWidget*>();
  const auto type = [&](const char* text) {
    QTreeWidgetItem* row = tree->topLevelItem(0)->child(0)->child(0);
    tree->setCurrentItem(row);
    tree->editItem(row);
    // The pointer becomes null when the field is deleted, which the wait at the end relies on.
    const QPointer<QLineEdit> editor = tree->findChild<QLineEdit*>();
    ASSERT_TRUE(editor);
    // Puts the caret at the end and drops any marking, or the first key could replace the whole
    // text.
    editor->end(false);
    QTest::keyClicks(editor, text);
    QTest::keyClick(editor, Qt::Key_Return);
    EXPECT_TRUE(QTest::qWaitFor([&] { return !editor; }, 3000));
  };
  const auto annot = [&] { return dkPageGetAnnot(view().GetCurrentDKPage(), 0); };
  GetRestrictions().SetWorkMode(WorkMode::Commenting);
  type(" more");
  // The field has a single line, but the break between "One" and "Two" must not be lost when the
  // text goes back.
  EXPECT_EQ(dkAnnotGetContents(annot()), u"One\nTwo more");
  EXPECT_FALSE(dkDictFind(annot(), DKN.RC)) << "where others would find the old text";
  GetRestrictions().SetWorkMode(WorkMode::Viewing);
  // While only viewing is allowed, the edit ends with a message and the comment stays as it was.
  EXPECT_NE(messageOf([&] { type(" still"); }), "");
  EXPECT_EQ(dkAnnotGetContents(annot()), u"One\nTwo more");
  // The mode is shared by the whole program and is put back for what comes after.
  GetRestrictions().SetWorkMode(WorkMode::Editing);
  frame().GetPane(4479)->hide();
}

TEST_F(Commands, AnotherLanguageCanBeTakenBackBeforeTheNextStart) {
  const auto choose = [](const char* shown, const char* wanted) {
    return [=](QDialog& dialog) {
      // Brings up the page of the dialog that has the languages.
      dialog.findChild<QListWidget*>()->setCurrentRow(0);
      auto* languages = dialog.findChild<QComboBox*>("language");
      EXPECT_EQ(languages->currentText(), shown);
      languages->setCurrentText(wanted);
      dialog.accept();
    };
  };
  // A new language brings a message after the dialog. Going back to the one in use needs none, so
  // the second call has only one answer.
  answering({choose("English", "Deutsch"), press(QMessageBox::Ok)}, [&] { EXPECT_TRUE(run(3185)); });
  EXPECT_STREQ(GetNextUILanguage().code, "deu");
  answering({choose("Deutsch", "English")}, [&] { EXPECT_TRUE(run(3185)); });
  EXPECT_STREQ(GetNextUILanguage().code, "en");
}

TEST_F(Commands, AChosenColourStaysInTheInksOfTheOldOne) {
  CColourPicker ink({ColourModel::CMYK, {0, 0, 0, 100}}, nullptr), light({ColourModel::Grey, {0, 0, 0, 0}}, nullptr);
  for (CColourPicker* picker : {&ink, &light}) {
    auto* model = picker->findChild<QComboBox*>("model");
    model->setCurrentIndex(2);
    Q_EMIT model->activated(2);
    const double rgb[] = {255, 0, 0};
    const char* numbers[] = {"number1", "number2", "number3"};
    for (int i = 0; i < 3; ++i) picker->findChild<QDoubleSpinBox*>(numbers[i])->setValue(rgb[i]);
    picker->accept();
  }
  EXPECT_EQ(ink.value.model(), ColourModel::CMYK);
  EXPECT_GT(ink.value.Get(ColourModel::CMYK)[1], 80) << "red is printed with magenta";
  EXPECT_EQ(light.value.model(), ColourModel::RGB);
  EXPECT_EQ(light.value.Get(ColourModel::RGB)[0], 255);
}

// What is not grey can be called and left again: with and without selected objects, and when the document was closed.
TEST_F(Commands, EveryCommandThatIsNotGreyCanBeCancelled) {
  const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
  const PdfBuilder pdf = PdfBuilder::Page("0 0 1 rg 20 20 40 40 re f BT /F 10 Tf 10 70 Td (Above) Tj ET", fonts);
  const QString path = QString::fromStdString(folder().write("all.pdf", pdf.File()));
  // These start other programs or end this one.
  const QSet<int> others{3120, 3129, 3199, 3276, 3310, 4682, 4716, 57665};
  // A modal dialog holds up run() until it is closed. Its own event loop still serves this timer,
  // which cancels the dialog in front every 2 milliseconds, also when one follows another.
  QTimer closer;
  QObject::connect(&closer, &QTimer::timeout, [] {
    if (auto* dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget())) dialog->reject();
  });
  closer.start(2);
  CommandRouter& router = CommandRouter::get();
  int called = 0;
  enum { Plain, Selected, Closed };
  for (const int state : {Plain, Selected, Closed}) {
    for (const int id : router.Ids()) {
      if (others.contains(id)) continue;
      // The command before may have changed the document. Without the mark, opening the file again
      // is not held up by a question about saving.
      if (document().GetDKDoc()) document().GetDKDoc()->modified = false;
      // Each command gets the file afresh, so what one has done cannot decide whether the next is
      // grey.
      ASSERT_TRUE(frame().OpenFile(path));
      if (state == Selected) {
        view().SetToolMode(CTalvekSevoView::ObjectTool);
        run(3203);
      } else if (state == Closed) {
        view().SetToolMode(CTalvekSevoView::TextTool);
        document().OnCloseDocument();
      }
      // The state has just been set up, so the action is asked only now whether it is grey.
      router.Update(*router.Action(id));
      if (!router.Action(id)->isEnabled()) continue;
      // Adds the number of the command to every failure reported from here on.
      SCOPED_TRACE(id);
      EXPECT_TRUE(run(id)) << router.Action(id)->text().toStdString();
      ++called;
      run(4747);  // the other work modes forbid most of what follows
    }
  }
  // Guards the test itself: if nearly everything were grey, the loop would skip it all and still
  // pass.
  EXPECT_GT(called, 150);
  router.ResetKeys();
}
