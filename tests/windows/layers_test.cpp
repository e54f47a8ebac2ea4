// The pane of layers: its boxes show and hide what lies on them, and that outlasts saving.
#include <QTest>
#include <QTreeWidget>

#include "commandnames.h"
#include "dkd/document/dkdocoptions.h"
#include "dkd/document/dkguides.h"
#include "dkd/form/dklayer.h"
#include "sevo/view/viewswitches.h"
#include "tests/support/pdfbuilder.h"
#include "tests/windows/editorwindow.h"

class Layers : public EditorWindow {
 protected:
  // The left half of the page lies on the layer Left, the right half on Right, both below the heading Halves.
  void openHalves() {
    // The properties tie L to object 5 and R to object 6. The two Adds below have to stay in this
    // order, because they supply just these numbers.
    PdfBuilder pdf = PdfBuilder::Page("1 0 0 rg /OC/L BDC 0 0 100 100 re f EMC /OC/R BDC 100 0 100 100 re f EMC",
                                      "/Properties<</L 5 0 R/R 6 0 R>>");
    // Right is listed under OFF and so starts hidden. A string at the head of a nested Order array
    // becomes a heading that is no layer itself.
    pdf.Replace(1,
                "<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[5 0 R 6 0 R]/D<</OFF[6 0 R]"
                "/Order[[(Halves) 5 0 R 6 0 R]]>>>>>>");
    pdf.Add("<</Type/OCG/Name(Left)>>");
    pdf.Add("<</Type/OCG/Name(Right)>>");
    ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("halves.pdf", pdf.File()))));
    frame().show();
    view().SetZoom(1, CTalvekSevoView::Custom);
  }

  // Looks at one pixel in the middle of each half, at x 50 and x 150, in a picture of the
  // viewport. Painting follows a change with some delay, so it tries again for up to three seconds
  // until both halves are as wanted.
  bool shows(bool left, bool right) {
    const auto red = [&](QPointF point) {
      const QPoint place = view().DocToClient(view().column().FromPage(0, point).toPoint());
      return view().viewport()->grab().toImage().pixelColor(place) == QColor(Qt::red);
    };
    return QTest::qWaitFor([&] { return red({50, 50}) == left && red({150, 50}) == right; }, 3000);
  }

  // The item is looked up at each call, so that no test holds a pointer across a save, an undo or
  // a newly opened file, after which the tree may have been filled anew.
  QTreeWidgetItem* heading() { return frame().GetPane(Cmd::Layers)->findChild<QTreeWidget*>()->topLevelItem(0); }
};

TEST_F(Layers, BoxesShowAndHideAtOnce) {
  openHalves();
  ASSERT_TRUE(run(Cmd::Layers));
  ASSERT_EQ(heading()->childCount(), 2);
  // Left is on and Right is off, which gives the heading its third state.
  EXPECT_EQ(heading()->checkState(0), Qt::PartiallyChecked);
  EXPECT_TRUE(shows(true, false));
  heading()->child(0)->setCheckState(0, Qt::Unchecked);
  heading()->child(1)->setCheckState(0, Qt::Checked);
  EXPECT_TRUE(shows(false, true));
  // Switching a layer is a matter of viewing and must not make the document ask to be saved.
  EXPECT_FALSE(document().IsModified());

  ASSERT_TRUE(document().DoSave());
  EXPECT_EQ(heading()->child(0)->checkState(0), Qt::Unchecked);
  EXPECT_TRUE(shows(false, true)) << "a save changes nothing of what is seen";
  heading()->setCheckState(0, Qt::Checked);
  EXPECT_TRUE(shows(true, true)) << "a heading switches all below it";

  // The file was saved while Left was hidden and Right shown, yet it opens with Left shown and
  // Right hidden: the boxes are not written into it.
  ASSERT_TRUE(document().OnOpenDocument(document().GetPathName()));
  EXPECT_TRUE(shows(true, false)) << "the file still says how it starts";
}

// An array that follows a layer in Order holds the children of that layer. Side roads therefore
// lies below Roads, two levels under Map, and the heading has to look deeper than its own
// children.
TEST_F(Layers, AHeadingTellsOfAllBelowIt) {
  PdfBuilder pdf = PdfBuilder::Page("");
  pdf.Replace(1,
              "<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[5 0 R 6 0 R]/D<</OFF[6 0 R]"
              "/Order[[(Map) 5 0 R[6 0 R]]]>>>>>>");
  pdf.Add("<</Type/OCG/Name(Roads)>>");
  pdf.Add("<</Type/OCG/Name(Side roads)>>");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("map.pdf", pdf.File()))));
  ASSERT_TRUE(run(Cmd::Layers));
  ASSERT_EQ(heading()->child(0)->childCount(), 1);
  EXPECT_EQ(heading()->checkState(0), Qt::PartiallyChecked);
  heading()->child(0)->child(0)->setCheckState(0, Qt::Checked);
  EXPECT_EQ(heading()->checkState(0), Qt::Checked);
}

TEST_F(Layers, ARenamedLayerCanBeUndone) {
  openHalves();
  // A blank name is refused before it reaches the document, so there is no step to undo.
  heading()->child(0)->setText(0, " ");
  EXPECT_FALSE(document().IsModified());
  heading()->child(0)->setText(0, "West");
  // Left is entry 1 of this list, although it is child 0 of the heading.
  EXPECT_EQ(dkDocGetLayers(document().GetDKDoc()).at(1).name, u"West");
  EXPECT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(heading()->child(0)->text(0), "Left");
}

TEST_F(Layers, GuidesStayOnTheirLayerWhenTheyAreMoved) {
  openHalves();
  DKPage* page = dkDocGetPage(document().GetDKDoc(), 0);
  DKDocOptions options;
  options.showGuides = true;
  dkDocWriteOptions(document().GetDKDoc(), options);
  // Object 6 is Right, which is hidden at the start.
  const DKObj layer = DKObj::Ref(dkRefMake(6, 0));
  // The guide stands upright at x 50. It is stored although its layer is off, but the list of
  // guides leaves it out until the layer is shown.
  dkPageAddGuide(page, {50, 0}, true, layer);
  EXPECT_TRUE(dkPageGetGuides(page).x.empty()) << "that layer is off";
  const QPoint target = view().DocToClient(view().column().FromPage(0, {80, 50}).toPoint());
  // The guide is named by page 0, upright, position 50, and is dropped at x 80.
  frame().GetSwitches().ShowGuide({0, true, 50}, target);
  ASSERT_TRUE(frame().GetSwitches().PlaceGuide({0, true, 50}, target));
  // Had the move taken the guide off its layer, it would show up here. Once Right is switched on,
  // exactly one appears, so it was moved and not copied.
  EXPECT_TRUE(dkPageGetGuides(page).x.empty());
  heading()->child(1)->setCheckState(0, Qt::Checked);
  EXPECT_EQ(dkPageGetGuides(page).x.size(), 1u);
}

TEST_F(Layers, TheSelectedObjectsLayerIsSelected) {
  openHalves();
  auto* tree = heading()->treeWidget();
  view().SetToolMode(CTalvekSevoView::ObjectTool);
  const QPoint place = view().DocToClient(view().column().FromPage(0, {50, 50}).toPoint());
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, place);
  // The tree follows the selection with some delay, hence the wait. The point (50, 50) lies in the
  // left half, whose layer is the first child.
  EXPECT_TRUE(QTest::qWaitFor([&] { return tree->currentItem() == heading()->child(0); }, 2000));
}

// Three states in turn: no file opened yet, a file without layers, and one with them. The command
// has to follow each change of document.
TEST_F(Layers, WithoutLayersTheCommandIsGrey) {
  EXPECT_FALSE(run(Cmd::Layers));
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("none.pdf", 1))));
  EXPECT_FALSE(run(Cmd::Layers));
  openHalves();
  EXPECT_TRUE(run(Cmd::Layers));
}
