// Commands on pages: what they do to the document, and what its panes show of them.
#include <QClipboard>
#include <QLabel>
#include <QListView>
#include <QPushButton>
#include <QTest>
#include <QTreeWidget>

#include "commandnames.h"
#include "dkd/document/dkchanges.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkbookmark.h"
#include "dkd/object/dknames.h"
#include "editor/pages/docreports.h"
#include "editor/pages/joinfilesdlg.h"
#include "editor/pages/pageops.h"
#include "global/vnkprogress.h"
#include "sevo/document/restrictions.h"
#include "tests/support/pdfbuilder.h"
#include "tests/windows/editorwindow.h"

namespace {

// Runs page commands in an editor window, and functions such as MovePages, CropPages and
// joinFiles, then compares the document and the panes with what is expected. A test writes a small
// PDF, opens it and starts a command inside answering, which gets a handler for each dialog in the
// order in which they come up. The pages made by pagesFile are 100, 200, 300 points wide and so
// on, and pageWidths reads them back as 1, 2, 3, so a list of widths tells which page went where.
class Pages : public EditorWindow {};

}  // namespace

TEST_F(Pages, PageCommandsChangeTheDocumentAsTheirDialogsSay) {
  const QString path = QString::fromStdString(pagesFile("pages.pdf", 6));
  const struct {
    int command;
    std::vector<FormEntry> entries;
    // Expected widths in hundreds of points, in page order. With all pages chosen, restriction 1
    // deletes the even ones, which leaves 1, 3, 5. Blank pages of the current size come out as 1,
    // because the first page is current.
    std::vector<int> pages;
    // Index from 0, while the dialogs count pages from 1. With page 5 put in front it is 1, as the
    // reader stays on the old first page; two blank pages behind six give 6, the first of the new
    // ones.
    int current;
  } cases[] = {
      {Cmd::DeletePages, {{"from", 2}, {"to", 3}}, {1, 4, 5, 6}, 0},
      {Cmd::DeletePages, {{"range.all", 0}, {"restriction", 1}}, {1, 3, 5}, 0},
      {Cmd::ReorderPages, {{"from", 2}, {"to", 3}, {"page", 5}}, {1, 4, 5, 2, 3, 6}, 0},
      {Cmd::ReorderPages, {{"from", 5}, {"to", 5}, {"placement", 1}, {"position.first", 0}}, {5, 1, 2, 3, 4, 6}, 1},
      {Cmd::InsertBlankPages, {{"pages", 2}, {"size.current", 0}, {"position.last", 0}}, {1, 2, 3, 4, 5, 6, 1, 1}, 6},
  };
  for (const auto& each : cases) {
    // Opened anew for each case, or the second one would count from the pages that the first one
    // left.
    ASSERT_TRUE(document().OnOpenDocument(path));
    answering({fill(each.entries)}, [&] { EXPECT_TRUE(run(each.command)); });
    EXPECT_EQ(pageWidths(), each.pages) << each.command;
    EXPECT_EQ(view().GetCurrentPage(), each.current) << each.command;
    EXPECT_TRUE(document().IsModified());
  }
  ASSERT_TRUE(document().OnOpenDocument(path));
  // Restriction 2 takes the odd pages: the page at index 0 is turned by two quarters, the one at
  // index 1 stays at 0.
  answering({fill({{"direction.half", 0}, {"range.all", 0}, {"restriction", 2}})},
            [&] { EXPECT_TRUE(run(Cmd::RotatePages)); });
  EXPECT_EQ(dkDocGetPage(document().GetDKDoc(), 0)->rotation, 2);
  EXPECT_EQ(dkDocGetPage(document().GetDKDoc(), 1)->rotation, 0);
  answering({fill({{"size.standard", 0}, {"standard", 1}})}, [&] { EXPECT_TRUE(run(Cmd::ResizePages)); });
  // 595 by 842 points is A4. Half a turn leaves width and height where they were, so the shown
  // size can be compared directly.
  EXPECT_NEAR(dkPageGetShownWidth(dkDocGetPage(document().GetDKDoc(), 0)), 595, 0.1);
  EXPECT_NEAR(dkPageGetShownHeight(dkDocGetPage(document().GetDKDoc(), 0)), 842, 0.1);
}

TEST_F(Pages, TheWholeDocumentIsCroppedUnlessPagesAreSelected) {
  ASSERT_TRUE(document().OnOpenDocument(QString::fromStdString(pagesFile("cropped.pdf", 3))));
  answering({fill({{"left", 1}})}, [&] { EXPECT_TRUE(run(Cmd::CropExact)); });
  // Only a left inset was entered and no page was selected, so each of the three pages must have
  // got one.
  for (int i = 0; i < 3; ++i) EXPECT_GT(dkDocGetPage(document().GetDKDoc(), i)->cropBox.left, 0) << i;
}

// Whoever arranges pages goes on reading where he was.
TEST_F(Pages, WhatIsSeenStaysInSight) {
  const QString path = QString::fromStdString(pagesFile("seen.pdf", 6));
  const struct {
    int command;
    std::vector<FormEntry> entries;
    // Where the page from index 3 is expected afterwards. Deleting the two pages before it brings
    // it to 1, putting the last page in front brings it to 4, and margins leave it at 3.
    int page;
  } cases[] = {{Cmd::DeletePages, {{"from", 1}, {"to", 2}}, 1},
               {Cmd::ReorderPages, {{"from", 6}, {"to", 6}, {"placement", 1}, {"position.first", 0}}, 4},
               {Cmd::PageMargins, {}, 3}};
  for (const auto& each : cases) {
    ASSERT_TRUE(document().OnOpenDocument(path));
    view().SetZoom(1, CTalvekSevoView::Custom);
    view().GoToPageIndex(3);
    // A place further down in the page, so that a view which merely jumps to the top of the right
    // page fails.
    view().SetScrollPosition(view().GetScrollPosition() + QPoint(0, 200));
    // Measured from the top of the page and not of the document, because the pages before it come
    // and go.
    const int down = view().GetScrollPosition().y() - view().column().page(3).top();
    answering({fill(each.entries)}, [&] { EXPECT_TRUE(run(each.command)); });
    EXPECT_EQ(view().GetScrollPosition().y() - view().column().page(each.page).top(), down) << each.command;
  }
}

TEST_F(Pages, PagesKeepTheirOrderWhenTheyAreMovedTogether) {
  const QString path = QString::fromStdString(pagesFile("moved.pdf", 6));
  const struct {
    std::vector<int> moved;
    // A gap in the old order, counted before anything is moved: with 5, pages 1 and 3 end up in
    // front of page 6, which had index 5. A gap between the moved pages themselves, as in the last
    // case, changes nothing.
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

// Each for itself, they would lose the links between them and bring their bookmarks one by one.
TEST_F(Pages, PartedPagesOfAFileAreInsertedTogether) {
  // The added objects are numbered from 5 in the order of the Add calls: two pages, the link, the
  // outline and its two entries. The references in the strings rely on that order.
  PdfBuilder pdf = PdfBuilder::Page("");
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/Outlines 8 0 R>>");
  // The first two pages have no box of their own and take 200 by 100 from here. A copied page must
  // bring that size along, as it gets another parent.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R 6 0 R]/Count 3/MediaBox[0 0 200 100]>>");
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Annots[7 0 R]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 100]>>");
  // Leads from the first page to the third, the two that are inserted below.
  pdf.Add("<</Type/Annot/Subtype/Link/Rect[10 10 30 30]/Dest[6 0 R/Fit]>>");
  pdf.Add("<</Type/Outlines/First 9 0 R/Last 10 0 R/Count 2>>");
  pdf.Add("<</Title(One)/Parent 8 0 R/Next 10 0 R/Dest[3 0 R/Fit]>>");
  pdf.Add("<</Title(Three)/Parent 8 0 R/Prev 9 0 R/Dest[6 0 R/Fit]>>");
  std::unique_ptr<DKDoc> source;
  ASSERT_EQ(dkDocOpen(folder().write("source.pdf", pdf.File()), {}, source), 0);
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("target.pdf", 1))));
  DKDoc* doc = document().GetDKDoc();
  DKDict* own = dkDocGetPrivateDict(doc, true);
  // Put in so that the insertion has something to remove; the entry must be gone afterwards.
  dkDictPut(own, dkNameCreate("DocUid"), DKObj(dkStringCreate(doc->pool, "of a translation")));
  ASSERT_EQ(InsertPagesFromFile(doc, 1, source.get(), {0, 2}, nullptr), 0);
  EXPECT_FALSE(dkDictFind(own, dkNameCreate("DocUid")));
  EXPECT_EQ(pageWidths(), (std::vector{1, 2, 3}));
  std::vector<int> levels, pages;
  for (const DKBookmark& each : dkDocGetBookmarks(doc)) {
    levels.push_back(each.level);
    // The heading at level 0 is passed over, and the bookmarks beneath it must lead to the
    // inserted pages at 1 and 2.
    if (each.level) pages.push_back(dkBookmarkGetLink(doc, each.item).dest.page);
  }
  EXPECT_EQ(levels, (std::vector{0, 1, 1})) << "one heading for all";
  EXPECT_EQ(pages, (std::vector{1, 2}));
  const DKDict* link = dkArrayGet(dkDictGetArray(dkDocGetPage(doc, 1)->dict, DKN.Annots), 0).asDict();
  // A destination within a file refers to the page object itself, so comparing the dictionaries
  // shows that the link reaches the inserted page and not another copy of it.
  EXPECT_EQ(dkArrayGet(dkDictGetArray(link, DKN.Dest), 0).asDict(), dkDocGetPage(doc, 2)->dict);
}

TEST_F(Pages, PanesFollowTheDocumentAndPresetTheDialogs) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("panes.pdf", 6))));
  ASSERT_TRUE(run(Cmd::Thumbnails));
  auto* list = frame().GetPane(Cmd::Thumbnails)->findChild<QListView*>();
  view().GoToPageIndex(2);
  EXPECT_EQ(list->currentIndex().row(), 2);
  QTest::keyClick(list, Qt::Key_Right);
  EXPECT_EQ(view().GetCurrentPage(), 3);
  QTest::keyClick(list, Qt::Key_Left);
  EXPECT_EQ(view().GetCurrentPage(), 2);
  // The key goes to the window, which hands it on by focus, so the view is given the focus before
  // this is used.
  const auto press = [&](Qt::Key key) { QTest::keyClick(frame().windowHandle(), key, Qt::ControlModifier); };
  view().setFocus();
  press(Qt::Key_End);
  EXPECT_EQ(view().GetCurrentPage(), 5);
  EXPECT_EQ(list->selectionModel()->selectedIndexes().size(), 1) << "Delete would take both pages";
  view().GoToPageIndex(2);
  // Joins index 2, which the view has marked already. These are pages 3 and 5, and the dialog,
  // accepted as it was preset, leaves 1, 2, 4 and 6.
  list->selectionModel()->select(list->model()->index(4, 0), QItemSelectionModel::Select);
  answering({fill({})}, [&] { EXPECT_TRUE(run(Cmd::DeletePages)); });
  EXPECT_EQ(pageWidths(), (std::vector{1, 2, 4, 6})) << "those in between were not selected";
  EXPECT_EQ(list->model()->rowCount(), 4);

  ASSERT_TRUE(run(Cmd::Bookmarks));
  // Set before the bookmark is made, because the bookmark takes down the zoom of that moment.
  view().SetZoom(1.5, CTalvekSevoView::Custom);
  ASSERT_TRUE(run(Cmd::InsertNewBookmark));
  const DKDest dest =
      dkBookmarkGetLink(document().GetDKDoc(), dkDocGetBookmarks(document().GetDKDoc()).at(0).item).dest;
  EXPECT_NEAR(dest.zoom, view().GetZoomScale(), 0.01);
  EXPECT_TRUE(dest.hasLeft);
  auto* tree = frame().GetPane(Cmd::Bookmarks)->findChild<QTreeWidget*>();
  ASSERT_EQ(tree->topLevelItemCount(), 1);
  tree->topLevelItem(0)->setText(0, "Here");
  // Away from the bookmark's page, or the click would prove nothing.
  view().GoToPageIndex(0);
  Q_EMIT tree->itemClicked(tree->topLevelItem(0), 0);
  EXPECT_EQ(view().GetCurrentPage(), 2);
  EXPECT_EQ(dkDocGetBookmarks(document().GetDKDoc()).at(0).title, u"Here");
  ASSERT_TRUE(document().DoSave());
  ASSERT_TRUE(tree->currentItem()) << "what is selected stays so";
  // Turned down first, so the bookmark must stay; only the second run may remove it. The command
  // acts on the selected item, which is why saving must not lose the selection.
  answering({[](QDialog& dialog) { dialog.reject(); }}, [&] { EXPECT_TRUE(run(Cmd::DeleteSelectedBookmark)); });
  EXPECT_EQ(tree->topLevelItemCount(), 1);
  answering({choose(1)}, [&] { EXPECT_TRUE(run(Cmd::DeleteSelectedBookmark)); });
  EXPECT_EQ(tree->topLevelItemCount(), 0);
}

TEST_F(Pages, KeysInThePanesLeadOnOrTellWhyNot) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("keys.pdf", 3))));
  DKDoc* doc = document().GetDKDoc();
  // Two bookmarks, to the first and the last page, so that each step with the arrow keys shows in
  // the view. The function returns 0 for success.
  ASSERT_TRUE(document().Edit("New Bookmark", 0, {DocChange::Bookmarks}, [doc] {
    DKDest dest;
    dest.page = 0;
    DKDict* first = dkBookmarkAdd(doc, nullptr, u"One", dest);
    dest.page = 2;
    dkBookmarkAdd(doc, first, u"Three", dest);
    return 0;
  }));
  ASSERT_TRUE(run(Cmd::Bookmarks));
  auto* tree = frame().GetPane(Cmd::Bookmarks)->findChild<QTreeWidget*>();
  tree->setCurrentItem(tree->topLevelItem(0));
  QTest::keyClick(tree, Qt::Key_Down);
  EXPECT_EQ(view().GetCurrentPage(), 2);
  QTest::keyClick(tree, Qt::Key_Up);
  EXPECT_EQ(view().GetCurrentPage(), 0);

  ASSERT_TRUE(run(Cmd::Thumbnails));
  auto* pages = frame().GetPane(Cmd::Thumbnails)->findChild<QListView*>();
  // Select All marks the pages there, not the text of the page that is shown.
  QTest::keyClick(pages, Qt::Key_A, Qt::ControlModifier);
  EXPECT_EQ(pages->selectionModel()->selectedIndexes().size(), 3);
  // In this mode Delete must bring a message in both lists and take nothing, although all pages
  // are selected; three pages are counted at the end.
  GetRestrictions().SetWorkMode(WorkMode::Viewing);
  for (QWidget* list : {static_cast<QWidget*>(tree), static_cast<QWidget*>(pages)})
    EXPECT_TRUE(messageOf([list] { QTest::keyClick(list, Qt::Key_Delete); }).contains("current Work Mode"));
  GetRestrictions().SetWorkMode(WorkMode::Editing);
  EXPECT_EQ(pageWidths().size(), 3U);
}

TEST_F(Pages, WordsBesideThePageArentCounted) {
  PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf 10 70 Td (Three words here) Tj 0 -60 Td (and a printer's note) Tj ET",
                                    "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>");
  // The crop box begins at 40, so the line at height 70 is on the shown page and the one at 10
  // lies below it.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 100]/CropBox[0 40 200 100]>>");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("note.pdf", pdf.File()))));
  const auto count = [](QDialog& dialog) {
    dialog.findChild<QPushButton*>("start")->click();
    // The words have 5, 5 and 4 letters, 14 in all; the blanks between them do not count.
    EXPECT_EQ(dialog.findChild<QLabel*>("words")->text(), "3 (14 chars)");
    dialog.reject();
  };
  answering({count}, [&] { EXPECT_TRUE(run(Cmd::WordCount)); });
}

TEST(WordCount, WordsHoldLettersOrDigits) {
  // The words are It's, 3.5, m, not and the Chinese one; the dash is none. Characters are letters
  // and digits alone: 3 + 2 + 1 + 3 + 2 = 11.
  const WordCount count = countWords(u"It's 3.5 m - not \u4e2d\u6587!");
  EXPECT_EQ(count.words, 5);
  EXPECT_EQ(count.characters, 11);
  EXPECT_EQ(countWords(u"and/or").words, 2);
  // Six characters and a full stop. Two to five words are accepted, so neither one long run nor a
  // word for each character passes.
  const int chinese = countWords(u"\u4eca\u5929\u5929\u6c14\u5f88\u597d\u3002").words;
  EXPECT_TRUE(chinese > 1 && chinese < 6) << chinese << ": scripts without blanks have words too";
}

TEST_F(Pages, AMarkedAreaIsCopiedOrKept) {
  const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
  const PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf 10 70 Td (Above) Tj 0 -50 Td (Below) Tj ET", fonts);
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("area.pdf", pdf.File()))));
  // Page coordinates rise from the lower edge, so this is 50 to 100. One word stands at 70 and is
  // inside, the other at 70 - 50 = 20 and is not.
  const QRectF upperHalf(0, 50, 200, 50);
  const auto copy = [](QDialog& dialog) { dialog.findChild<QAbstractButton*>("copy")->click(); };
  answering({copy}, [&] { mark(CTalvekSevoView::SnapshotTool, upperHalf); });
  EXPECT_EQ(QApplication::clipboard()->text(), "Above");
  // 50 / 72 * 150 is 104.2, and the picture has the next whole number of pixels.
  EXPECT_EQ(QApplication::clipboard()->image().height(), 105) << "50 points at 150 dpi";

  CommandRouter::get().UpdateAll();
  ASSERT_TRUE(run(Cmd::CropTool));
  const auto key = [&](Qt::Key key, Qt::KeyboardModifiers with = {}) { QTest::keyClick(&view(), key, with); };
  mark(CTalvekSevoView::CropTool, upperHalf);
  key(Qt::Key_Escape);
  EXPECT_TRUE(view().GetSubject().isEmpty());
  key(Qt::Key_Return);  // around the whole page
  // With the four below these are five steps, which raise the lower edge of the frame from 0 to
  // 50, 10 points each, while the upper edge stays at 100.
  key(Qt::Key_Up, Qt::ControlModifier | Qt::ShiftModifier);
  for (int i = 0; i < 4; ++i) key(Qt::Key_Up, Qt::ControlModifier | Qt::ShiftModifier);
  EXPECT_FALSE(view().GetSubject().isEmpty());
  answering({fill({})}, [&] { key(Qt::Key_Return); });
  const DKPage* page = view().GetCurrentDKPage();
  EXPECT_NEAR(page->cropBox.bottom, 50, 0.5);
  EXPECT_NEAR(page->cropBox.top, 100, 0.5);
  EXPECT_TRUE(view().GetSubject().isEmpty()) << "the frame is gone";
}

TEST_F(Pages, InPercentEachPageIsMeasuredByItself) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("percent.pdf", 4))));
  DKDoc* doc = document().GetDKDoc();
  dkPageSetRotation(dkDocGetPage(doc, 1), 1);  // 500 by 200 points
  const auto half = [](QDialog& dialog) {
    const auto *width = dialog.findChild<QDoubleSpinBox*>("width"),
               *height = dialog.findChild<QDoubleSpinBox*>("height");
    EXPECT_EQ(width->value(), 100);
    dialog.findChild<QAbstractButton*>("range.all")->click();
    dialog.findChild<QDoubleSpinBox*>("width")->setValue(50);
    EXPECT_EQ(height->value(), 50) << "they are tied";
    dialog.findChild<QComboBox*>("units")->setCurrentIndex(4);
    // Qt sends activated only for a choice made by the user, not for setCurrentIndex, so the test
    // sends it for the dialog to convert its numbers.
    Q_EMIT dialog.findChild<QComboBox*>("units")->activated(4);
    EXPECT_NEAR(width->value(), 50, 0.01) << "points of the current page";
    EXPECT_NEAR(height->value(), 250, 0.01);
    // Back to percent before accepting. Left in points, the entry would ask for 50 by 250 on all
    // pages alike.
    dialog.findChild<QComboBox*>("units")->setCurrentIndex(0);
    Q_EMIT dialog.findChild<QComboBox*>("units")->activated(0);
    dialog.accept();
  };
  answering({half}, [&] { EXPECT_TRUE(run(Cmd::ResizePages)); });
  for (int i = 0; i < 4; ++i) {
    const DKPage* page = dkDocGetPage(document().GetDKDoc(), i);
    // Half of its own size for each page: 50, 150 and 200 wide and 250 high, but 250 by 100 for
    // the one that lies on its side.
    EXPECT_NEAR(dkPageGetShownWidth(page), i == 1 ? 250 : 50 * (i + 1), 0.1) << i;
    EXPECT_NEAR(dkPageGetShownHeight(page), i == 1 ? 100 : 250, 0.1) << i;
  }
  const auto again = [](QDialog& dialog) {
    EXPECT_TRUE(dialog.findChild<QAbstractButton*>("size.custom")->isChecked()) << "as it was chosen last";
    EXPECT_EQ(dialog.findChild<QDoubleSpinBox*>("width")->value(), 50);
    dialog.reject();
  };
  answering({again}, [&] { EXPECT_TRUE(run(Cmd::ResizePages)); });
}

// Other programs show pages by their media box, too.
TEST_F(Pages, WhatAutoCropCutsOffIsGoneForOtherPrograms) {
  // The rectangle reaches from 20 to 60 across and from 30 to 80 upwards, hence left 20 and top 80
  // below.
  const PdfBuilder pdf = PdfBuilder::Page("20 30 40 50 re f");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("autocrop.pdf", pdf.File()))));
  const auto crop = [](bool media) {
    return [media](QDialog& dialog) {
      dialog.findChild<QAbstractButton*>("mediaBox")->setChecked(media);
      dialog.accept();
    };
  };
  answering({crop(false)}, [&] { EXPECT_TRUE(run(Cmd::AutoCrop)); });
  const DKPage* page = view().GetCurrentDKPage();
  EXPECT_NEAR(page->mediaBox.width(), 200, 0.01);
  answering({crop(true)}, [&] { EXPECT_TRUE(run(Cmd::AutoCrop)); });
  for (const Rect& box : {page->mediaBox, page->cropBox}) {
    EXPECT_NEAR(box.left, 20, 0.01);
    EXPECT_NEAR(box.top, 80, 0.01);
  }
}

TEST_F(Pages, SidesAreCutOffAsThePageIsShown) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("crop.pdf", 2))));
  DKPage* page = dkDocGetPage(document().GetDKDoc(), 1);  // 200 by 500 points
  for (int quadrants = 0; quadrants < 4; ++quadrants) {
    dkPageSetRotation(page, quadrants);
    // Left, top, right and bottom as seen on the screen. They count from the whole page and not
    // from the crop of the round before, or the page would shrink with each turn.
    EXPECT_EQ(CropPages(document().GetDKDoc(), {1}, {10, 20, 30, 40}), 0);
    EXPECT_EQ(GetCropInsets(page), QMarginsF(10, 20, 30, 40)) << quadrants;
    // A quarter turn swaps the sides: 500 - 10 - 30 leaves 460 at one or three quarters, 200 - 40
    // leaves 160 otherwise.
    const double width = quadrants % 2 ? 500 : 200;
    EXPECT_NEAR(dkPageGetShownWidth(page), width - 40, 0.01);
    EXPECT_EQ(SetMargins(document().GetDKDoc(), {1}, {5, 6, 7, 8}), 0);
    EXPECT_EQ(GetMargins(page), QMarginsF(5, 6, 7, 8)) << quadrants;
  }
  EXPECT_EQ(RemoveCrop(document().GetDKDoc(), {1}), 0);
  EXPECT_EQ(GetCropInsets(page), QMarginsF());
  dkPageSetRotation(page, 0);
  const QMarginsF margins = GetMargins(page);
  // 120 points fit into the page of 200 but not into that of 100. The page that could be cropped
  // stands first, so changing pages one after the other would show below.
  EXPECT_NE(CropPages(document().GetDKDoc(), {1, 0}, {60, 0, 60, 0}), 0) << "the other page is narrower";
  EXPECT_NE(SetMargins(document().GetDKDoc(), {1, 0}, {60, 0, 60, 0}), 0);
  EXPECT_EQ(GetCropInsets(page), QMarginsF()) << "none is changed when one cannot be";
  EXPECT_EQ(GetMargins(page), margins);
}

TEST_F(Pages, DocumentsAreSplitAndJoinedAgain) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("whole.pdf", 5))));
  // Five pages by twos make 1-2, 3-4 and 5-5, and the file names carry these numbers with three
  // digits.
  const std::vector<PagesFile> files = GetSplitPages(5, 2, "part");
  EXPECT_EQ(files.size(), 3u);
  ASSERT_EQ(WritePagesFiles(document().GetDKDoc(), folder().path(), files, nullptr), 0);
  QStringList parts;
  // Out of order and with one file twice: the joined pages must follow this list and not the
  // names.
  for (const char* name : {"part-005-005.pdf", "part-001-002.pdf", "part-003-004.pdf", "part-001-002.pdf"})
    parts << QString::fromStdString(folder().file(name));
  const QString joined = QString::fromStdString(folder().file("joined.pdf"));
  VNKProgress progress;
  ASSERT_EQ(joinFiles(parts, joined, progress), 0);
  ASSERT_TRUE(frame().OpenFile(joined));
  EXPECT_EQ(pageWidths(), (std::vector{5, 1, 2, 3, 4, 1, 2}));
}

TEST_F(Pages, ADocumentKeepsItsLastPage) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("few.pdf", 2))));
  // Three answers in turn: the filled dialog asks for both pages, the message is confirmed, and
  // the dialog that is open after it is left without deleting.
  answering({fill({{"range.all", 0}}), press(QMessageBox::Ok), [](QDialog& dialog) { dialog.reject(); }},
            [&] { EXPECT_TRUE(run(Cmd::DeletePages)); });
  EXPECT_EQ(pageWidths(), (std::vector{1, 2}));
  EXPECT_FALSE(document().IsModified());
}

TEST_F(Pages, AListOfFilesIsPutInOrder) {
  const QString all = QString::fromStdString(folder().file("list"));
  QDir().mkpath(all + "/inner");
  // Leads back to the folder above it, so a search that followed it would go round in a circle.
  QFile::link(all, all + "/inner/circle");
  const struct {
    const char* name;
    int pages;
  } files[] = {{"b10.pdf", 3}, {"b9.PDF", 2}, {"inner/c.pdf", 4}};
  for (const auto& [name, pages] : files)
    QFile::rename(QString::fromStdString(pagesFile("made.pdf", pages)), all + '/' + name);
  folder().write("list/.hidden.pdf", "");
  folder().write("list/notes.txt", "");

  CJoinFilesDialog dialog(&frame());
  // The second entry is also inside the folder, yet it must be listed once.
  dialog.AddFiles({all, all + "/b9.PDF"});
  const auto* list = dialog.findChild<QTreeWidget*>("files");
  const auto shown = [&] {
    QStringList rows;
    for (int i = 0; i < list->topLevelItemCount(); ++i)
      rows << list->topLevelItem(i)->text(0) + ' ' + list->topLevelItem(i)->text(2);
    return rows.join(", ").toStdString();
  };
  const auto click = [&](const char* button) { dialog.findChild<QAbstractButton*>(button)->click(); };
  // Numbers in names are ordered by value, so 9 comes before 10, and the ranges run on from file
  // to file: 2, 3 and 4 pages give 1-2, 3-5, 6-9.
  EXPECT_EQ(shown(), "b9.PDF 1-2, b10.pdf 3-5, c.pdf 6-9");
  list->topLevelItem(1)->setSelected(true);
  list->topLevelItem(2)->setSelected(true);
  click("up");
  EXPECT_EQ(shown(), "b10.pdf 1-3, c.pdf 4-7, b9.PDF 8-9");
  // Moving up kept both files selected, so this takes them together.
  click("remove");
  EXPECT_EQ(shown(), "b9.PDF 1-2");
  EXPECT_FALSE(dialog.findChild<QAbstractButton*>("ok")->isEnabled()) << "one file cannot be joined";
}
