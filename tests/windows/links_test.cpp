// Links, marked areas and articles are made, changed and deleted with their tools.
#include <QAbstractButton>
#include <QComboBox>
#include <QDoubleSpinBox>
#include <QLabel>
#include <QLineEdit>
#include <QTest>
#include <QTreeWidget>

#include "commandnames.h"
#include "corvan2/page/basics/annots.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkthread.h"
#include "dkd/object/dknames.h"
#include "dkd/security/dksecurity.h"
#include "global/vnkfile.h"
#include "sevo/document/restrictions.h"
#include "tests/support/pdfbuilder.h"
#include "tests/windows/editorwindow.h"

namespace {

// Each test starts with ten pages of 200 by 300 points, page 0 in view. Places are given in page
// coordinates, with y growing upwards, and are turned into viewport pixels, so the tools get the
// mouse events a person would cause. What they made is then read back from the annotations of the
// page.
class Links : public EditorWindow {
 protected:
  void SetUp() override {
    EditorWindow::SetUp();
    ASSERT_TRUE(document().OnNewDocument(200, 300, 10));
    view().SetZoom(2, CTalvekSevoView::Custom);
    view().GoToPageIndex(0);
  }
  QPoint at(double x, double y, int page = 0) { return view().PageRectToClient(page, {x, y, 0, 0}).topLeft(); }
  // Passes through the middle before the end, so the tool sees movement and not just a jump.
  void drag(QPoint from, QPoint to) {
    QTest::mousePress(view().viewport(), Qt::LeftButton, {}, from);
    for (const QPoint place : {(from + to) / 2, to}) {
      // Built by hand so that the event carries the held left button; a tool could not tell it
      // from mere hovering otherwise.
      QMouseEvent move(QEvent::MouseMove, place, view().viewport()->mapToGlobal(place), Qt::NoButton, Qt::LeftButton,
                       {});
      QApplication::sendEvent(view().viewport(), &move);
    }
    QTest::mouseRelease(view().viewport(), Qt::LeftButton, {}, to);
  }
  void click(double x, double y) { QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, at(x, y)); }
  void doubleClick(double x, double y) {
    click(x, y);
    QTest::mouseDClick(view().viewport(), Qt::LeftButton, {}, at(x, y));
  }
  void key(Qt::Key key) { QTest::keyClick(&view(), key); }

  // The link dialog does not block the window, so tests go on using the view while it is open. A
  // closed dialog may still exist as a hidden child, therefore being visible decides.
  QDialog* properties() {
    auto* dialog = frame().findChild<QDialog*>("LinkProperties");
    return dialog && dialog->isVisible() ? dialog : nullptr;
  }
  // Setting the index from code does not emit activated, which Qt sends just for a choice by the
  // user, so it is emitted here. The dialog must be open.
  void choose(const char* list, int index) {
    auto* box = properties()->findChild<QComboBox*>(list);
    box->setCurrentIndex(index);
    Q_EMIT box->activated(index);
  }
  void write(const char* control, const char* text) { properties()->findChild<QLineEdit*>(control)->setText(text); }

  int count(int page = 0) { return dkPageGetAnnotCount(view().GetDKPage(page)); }
  // Reads the annotation back into the form the dialogs work with. Index 0 is the first annotation
  // of the page.
  VNKAnnotSetup setup(int index = 0, int page = 0) {
    return vnkAnnotGetSetup(dkPageGetAnnot(view().GetDKPage(page), index));
  }
};

}  // namespace

TEST_F(Links, LeadToWhatTheWindowShowsOnOK) {
  ASSERT_TRUE(run(Cmd::HyperlinkTool));
  drag(at(20, 250), at(120, 270));
  ASSERT_TRUE(properties());
  EXPECT_EQ(count(), 0) << "nothing is made before OK";
  // While the dialog is open, the page in view is the target. Index 6 is shown to the user as page
  // 7.
  view().GoToPageIndex(6);
  EXPECT_TRUE(properties()->findChild<QLabel*>("zoomHint")->text().contains("7"));
  properties()->accept();
  EXPECT_FALSE(properties());
  ASSERT_EQ(count(), 1);
  EXPECT_EQ(setup().link.dest.page, 6);
  EXPECT_EQ(setup().link.dest.fit, DKDest::Page);
  EXPECT_FALSE(setup().visible);

  EXPECT_EQ(view().GetCurrentPage(), 0) << "where the next link will be drawn";

  // A link that is opened for something else keeps its target.
  doubleClick(50, 260);
  ASSERT_TRUE(properties());
  properties()->findChild<QAbstractButton*>("visible")->click();
  properties()->accept();
  EXPECT_EQ(setup().link.dest.page, 6);
  EXPECT_TRUE(setup().visible);

  // A save in between takes nothing from the open dialog.
  doubleClick(50, 260);
  // The dialog has to find its link again after the save; the count of 1 below shows that it
  // changed that one and made no second.
  ASSERT_TRUE(document().OnSaveDocument(QString::fromStdString(folder().file("links.pdf"))));
  ASSERT_TRUE(properties());
  choose("type", 5);
  write("target", "www.example.org");
  properties()->accept();
  ASSERT_EQ(count(), 1);
  // An address without a scheme gets one.
  EXPECT_EQ(setup().link.target, "http://www.example.org");
  EXPECT_TRUE(setup().visible);

  // The steps are the making, the visibility and the new target. The save adds none and does not
  // clear them.
  for (int i = 0; i < 3; ++i) ASSERT_TRUE(run(Cmd::Undo)) << "each was one step";
  EXPECT_EQ(count(), 0);
}

// Slides have buttons that turn the page.
TEST_F(Links, ThoseThatNobodyCanSetUpAnewAreDeletedAsOthers) {
  PdfBuilder pdf = PdfBuilder::Page("");
  // Object 4 becomes the annotation, so the page has to be replaced too, to list it under Annots.
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Annots[4 0 R]>>");
  pdf.Replace(4, "<</Type/Annot/Subtype/Link/Rect[20 20 60 40]/A<</S/Named/N/NextPage>>>>");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("slides.pdf", pdf.File()))));
  ASSERT_TRUE(run(Cmd::HyperlinkTool));
  // The dialog has no choice for a named action, so a message appears instead. The click has
  // selected the link all the same, which is what Delete needs.
  EXPECT_NE(messageOf([&] { doubleClick(40, 30); }), "");
  key(Qt::Key_Delete);
  EXPECT_EQ(count(), 0);
  document().Undo();
  EXPECT_EQ(count(), 1);
}

TEST_F(Links, OpenTheSamePlaceOnTurnedPages) {
  // Four turns times two zoom choices make eight links on page 0.
  for (const int turns : {0, 1, 2, 3}) {
    for (const int zoom : {1, 2}) {
      dkPageSetRotation(dkDocGetPage(GetActiveDKDoc(), 3), turns);
      // The page was turned in the document, behind the back of the view, so the layout has to be
      // worked out again.
      view().RecalcLayout();
      ASSERT_TRUE(run(Cmd::HyperlinkTool));
      view().GoToPageIndex(0);
      // Each link is drawn 20 points below the last, from 250 to 265 down to 110 to 125 for the
      // eighth. Without this the drag would begin on an existing link and move it.
      drag(at(20, 250 - 20 * count()), at(120, 265 - 20 * count()));
      ASSERT_TRUE(properties());
      view().SetZoom(6, CTalvekSevoView::Custom);
      view().GoToPageIndex(3);
      view().SetScrollPosition(view().GetScrollPosition() + QPoint(200, 300));
      // Has to be noted before OK, which brings the view back to page 0.
      const QRectF seen = view().GetSeenPart(3);
      choose("zoom", zoom);
      properties()->accept();
      // A new link is the last annotation of its page.
      const DKDest dest = setup(count() - 1).link.dest;
      // Zoom and page are set back first, so that ShowDest must find the place by itself. Centres
      // are compared, within one point.
      view().SetZoom(2, CTalvekSevoView::Custom);
      view().GoToPageIndex(0);
      view().ShowDest(dest);
      const QRectF now = view().GetSeenPart(3);
      EXPECT_NEAR(now.center().x(), seen.center().x(), 1) << turns << " quarters, choice " << zoom;
      EXPECT_NEAR(now.center().y(), seen.center().y(), 1) << turns << " quarters, choice " << zoom;
    }
  }
}

TEST_F(Links, MoveWithTheMouseAndGoWithAKey) {
  ASSERT_TRUE(run(Cmd::HyperlinkTool));
  drag(at(20, 250), at(120, 270));
  properties()->accept();
  drag(at(50, 260), at(70, 200));
  Rect rect;
  ASSERT_TRUE(dkAnnotGetRect(dkPageGetAnnot(view().GetDKPage(0), 0), rect));
  // The drag goes 20 to the right and 60 down, so left moves from 20 to 40 and bottom from 250 to
  // 190.
  EXPECT_NEAR(rect.left, 40, 1);
  EXPECT_NEAR(rect.bottom, 190, 1);
  key(Qt::Key_Delete);
  EXPECT_EQ(count(), 0);
  // The link that undo brings back can be deleted with no click in between.
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(count(), 1);
  key(Qt::Key_Delete);
  EXPECT_EQ(count(), 0) << "what came back is selected";

  // Who may only look changes nothing.
  ASSERT_TRUE(run(Cmd::Undo));
  // The undo before this matters: with no link there, deleting would be disabled anyway.
  ASSERT_TRUE(run(Cmd::ModeViewing));
  EXPECT_FALSE(CommandRouter::get().IsEnabled(Cmd::HyperlinkTool));
  EXPECT_FALSE(CommandRouter::get().IsEnabled(Cmd::DeleteSelection));
  ASSERT_TRUE(run(Cmd::ModeEditing));
}

TEST_F(Links, MarkedAreasHoldForTheirPages) {
  view().GoToPageIndex(2);
  ASSERT_TRUE(run(Cmd::TableBoxTool));
  const auto toTheEnd = [](QDialog& dialog) {
    for (const char* control : {"pages.end", "ignoreBorders"}) dialog.findChild<QAbstractButton*>(control)->click();
    dialog.accept();
  };
  // The handlers given to answering serve the dialogs that the action opens, one after another.
  answering({toTheEnd}, [&] { drag(at(20, 150, 2), at(120, 270, 2)); });
  ASSERT_EQ(count(2), 1);
  // The range lies in the action of the annotation. Its end is a special value and not 9, the last
  // index now, so it need not change when pages are added.
  const DKDict* action = dkDictGetDict(dkPageGetAnnot(view().GetDKPage(2), 0), DKN.A);
  EXPECT_EQ(dkDictGetInt(action, dkNameCreate("End")), VNKAnnotSetup::kToEnd) << "pages that come later count, too";
  EXPECT_EQ(dkDictGetInt(action, DKN.Flags), 1);

  // It is taken hold of on any of them.
  view().GoToPageIndex(5);
  // The area is stored on page 2 but holds for page 5 as well. A click there selects it, and
  // Delete removes it from page 2.
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, at(50, 200, 5));
  key(Qt::Key_Delete);
  EXPECT_EQ(count(2), 0);
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(count(2), 1);
}

TEST_F(Links, ASmallBoxIsHadWithinALargeOne) {
  // Rectangles are given as top, left, bottom, right. The click at (70, 200) lies in both boxes,
  // and the large one was made later. The smaller is taken nevertheless, since a top of 280
  // remains.
  VNKAnnotSetup image;
  image.kind = VNKAnnotKind::Image;
  ASSERT_NE(vnkAnnotCreate(view().GetDKPage(0), {220, 50, 180, 90}, image), nullptr);
  ASSERT_NE(vnkAnnotCreate(view().GetDKPage(0), {280, 10, 100, 190}, image), nullptr);
  ASSERT_TRUE(run(Cmd::ImageBoxTool));
  click(70, 200);
  key(Qt::Key_Delete);
  ASSERT_EQ(count(), 1);
  Rect rect;
  ASSERT_TRUE(dkAnnotGetRect(dkPageGetAnnot(view().GetDKPage(0), 0), rect));
  EXPECT_EQ(rect.top, 280);
}

TEST_F(Links, ImageBoxesKeepHowTheyAreExported) {
  ASSERT_TRUE(run(Cmd::ImageBoxTool));
  answering({[](QDialog& dialog) { dialog.accept(); }}, [&] { drag(at(20, 150), at(120, 270)); });
  ASSERT_EQ(count(), 1);
  const QString picture = QString::fromStdString(folder().file("area.jpg"));
  // Choosing the format needs activated to be emitted here as well.
  const auto asJPEG = [](QDialog& dialog) {
    auto* format = dialog.findChild<QComboBox*>("format");
    format->setCurrentIndex(1);
    Q_EMIT format->activated(1);
    dialog.accept();
  };
  // The double click opens two dialogs, first the export settings and then the file, so the order
  // of the handlers matters.
  answering({asJPEG, chooseFile(picture)}, [&] { doubleClick(50, 200); });
  // The box is 100 points wide; at 150 pixels per inch and 72 points per inch that makes about 208
  // pixels.
  EXPECT_NEAR(QImage(picture).width(), 100 * 150 / 72.0, 2);
  // The choice stays with the box itself, for its next export.
  EXPECT_EQ(dkAnnotGetImageBoxSettings(dkPageGetAnnot(view().GetDKPage(0), 0)), (DKImageBoxSettings{0, 4, 2, 0}));
}

TEST_F(Links, TableBoxesAreExportedByADoubleClick) {
  // Td moves from the start of the current line: Pears is at (20, 50), 7 at (80, 50), Plums at
  // (20, 30) and 12 at (80, 30). The box drawn below encloses all four.
  const PdfBuilder pdf =
      PdfBuilder::Page("BT /F 12 Tf 20 50 Td (Pears) Tj 60 0 Td (7) Tj -60 -20 Td (Plums) Tj 60 0 Td (12) Tj ET",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>");
  ASSERT_TRUE(document().OnOpenDocument(QString::fromStdString(folder().write("table.pdf", pdf.File()))));
  view().SetZoom(2, CTalvekSevoView::Custom);
  ASSERT_TRUE(run(Cmd::TableBoxTool));
  answering({[](QDialog& dialog) { dialog.accept(); }}, [&] { drag(at(10, 20), at(150, 90)); });
  ASSERT_EQ(count(), 1);
  const std::string file = folder().file("area.txt");
  answering({chooseFile(QString::fromStdString(file))}, [&] { doubleClick(70, 40); });
  std::string text;
  ASSERT_EQ(vnkReadFile(file, text), 0);
  // Each cell ends with a tab, each row with a line break, and the table with one more.
  EXPECT_EQ(text, "Pears\t7\t\nPlums\t12\t\n\n");
}

// What people can note about an area is the edition's choice, and so is the name of all areas.
TEST_F(Links, AreasHaveTheAttributesOfTheEdition) {
  // The restrictions are shared, so the test ends by loading an empty setup. A failed ASSERT in
  // here leaves just this lambda, not the test.
  const auto configure = [](const char* elements) {
    const std::string setup = std::string("<DovraSetup>") + elements + "</DovraSetup>";
    ASSERT_EQ(GetRestrictions().LoadRestrictions(folder().write("product.xml", setup)), 0);
  };
  configure(
      "<AnnotName>Sample</AnnotName><Attributes><AreaAttributes>"
      "<Integer key=\"Order\" name=\"Reading order\">1</Integer>"
      "<Enum key=\"Use\" name=\"Use\" type=\"Name\"><Value name=\"For print\" selected=\"1\">Print</Value>"
      "<Value name=\"For the screen\">Screen</Value></Enum></AreaAttributes></Attributes>");
  ASSERT_TRUE(run(Cmd::InfoAreaTool));
  const auto choose = [](const char* order, int use) {
    // The handler runs after choose has returned, so it has to copy order and use.
    return [=](QDialog& dialog) {
      auto* rows = dialog.findChild<QTreeWidget*>();
      auto* value = dialog.findChild<QLineEdit*>("value");
      value->selectAll();
      // Typed key by key, because setText would pass by the check of input. Of "1x2" the x is
      // refused and 12 remains.
      QTest::keyClicks(value, order);
      rows->setCurrentItem(rows->topLevelItem(1));
      auto* choice = dialog.findChild<QComboBox*>("choice");
      // The editor depends on the row: a line for the integer, a list for the enumeration.
      EXPECT_TRUE(value->isHidden() && !choice->isHidden());
      choice->setCurrentIndex(use);
      Q_EMIT choice->activated(use);
      EXPECT_EQ(rows->topLevelItem(1)->text(1), choice->currentText());
      dialog.accept();
    };
  };
  const auto attributes = [&] {
    const DKDict* known = dkDictGetDict(dkPageGetAnnot(view().GetDKPage(0), 0), dkNameCreate("AreaAttributes"));
    const DKName use = dkDictGetName(known, dkNameCreate("Use"));
    return std::pair(dkDictGetInt(known, dkNameCreate("Order")), use ? use->view() : "");
  };
  answering({choose("1x2", 0)}, [&] { drag(at(20, 150), at(120, 270)); });
  EXPECT_EQ(attributes(), std::pair(std::int64_t{12}, std::string_view("Print"))) << "only digits are taken";
  answering({choose("3", 1)}, [&] { doubleClick(50, 200); });
  EXPECT_EQ(attributes(), std::pair(std::int64_t{3}, std::string_view("Screen")));
  // Both attributes come back with one undo.
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(attributes(), std::pair(std::int64_t{12}, std::string_view("Print")));

  ASSERT_TRUE(run(Cmd::HyperlinkTool));
  // Drawn beside the area, which ends at x 120, so that a new box begins.
  drag(at(130, 150), at(180, 270));
  ASSERT_TRUE(properties());
  EXPECT_EQ(properties()->findChild<QComboBox*>("type")->itemText(1), "Sample Crop Box");
  properties()->reject();
  configure("");
}

TEST_F(Links, ArticlesGrowWithEachRectangle) {
  ASSERT_TRUE(run(Cmd::ArticleTool));
  drag(at(20, 250), at(90, 290));
  ASSERT_TRUE(document().OnSaveDocument(QString::fromStdString(folder().file("article.pdf"))));
  drag(at(20, 150), at(90, 190));
  // Hits no rectangle. The save between the first two drags, by contrast, did not end the article.
  click(150, 20);
  drag(at(110, 250), at(180, 290));
  // The beads come article by article, each in reading order.
  std::vector<DKBeadPlace> beads = dkDocGetBeads(GetActiveDKDoc());
  ASSERT_EQ(beads.size(), 3u);
  EXPECT_EQ(beads[1].threadIndex, 0);
  EXPECT_EQ(beads[2].threadIndex, 1) << "a click beside them ends the article";

  // The first part goes on with its own article, right behind it.
  click(50, 270);
  // The first click selects the first part. This one goes just inside its lower right corner,
  // where the article is taken up again, so the next rectangle becomes bead 1 and the older second
  // part moves to 2.
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, at(90, 250) + QPoint(-20, -10));
  drag(at(110, 150), at(180, 190));
  beads = dkDocGetBeads(GetActiveDKDoc());
  ASSERT_EQ(beads.size(), 4u);
  EXPECT_NEAR(beads[1].rect.left, 110, 1);
  EXPECT_EQ(beads[1].threadIndex, 0);

  const auto rename = [](QDialog& dialog) {
    dialog.findChild<QLineEdit*>("title")->setText("Harvest");
    dialog.findChild<QAbstractButton*>("duplicate")->click();
    // The new part is repeated on the pages up to the third, indexes 1 and 2, right behind itself.
    // Four beads become six, and bead 3 is the copy on index 2.
    dialog.findChild<QDoubleSpinBox*>("lastPage")->setValue(3);
    dialog.accept();
  };
  answering({rename}, [&] { ASSERT_TRUE(run(Cmd::ArticleProperties)); });
  beads = dkDocGetBeads(GetActiveDKDoc());
  ASSERT_EQ(beads.size(), 6u);
  EXPECT_EQ(beads[3].page, 2);
  EXPECT_EQ(dkThreadGetiInfo(beads[0].thread, DKN.Title), u"Harvest");

  const auto exportAll = [](QDialog& dialog) {
    EXPECT_TRUE(dialog.findChild<QAbstractButton*>("range.all")->isChecked());
    dialog.reject();
  };
  answering({exportAll}, [&] { ASSERT_TRUE(run(Cmd::ExportArticles)); });

  const auto deleteAll = [](QDialog& dialog) {
    // This means all parts of the selected article, not all articles: five beads go, and the
    // second article with its one bead stays.
    dialog.findChild<QAbstractButton*>("scope.all")->click();
    dialog.accept();
  };
  answering({deleteAll}, [&] { ASSERT_TRUE(run(Cmd::DeleteArticle)); });
  EXPECT_EQ(dkDocGetThreadCount(GetActiveDKDoc()), 1);
  EXPECT_FALSE(CommandRouter::get().IsEnabled(Cmd::ArticleProperties)) << "nothing is selected";
  // A single undo brings the whole article back.
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(dkDocGetBeads(GetActiveDKDoc()).size(), 6u);
}
