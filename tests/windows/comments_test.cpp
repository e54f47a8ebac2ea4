// The pane of comments.
#include <QLineEdit>
#include <QTest>
#include <QTreeWidget>

#include "dkd/document/dkpage.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/object/dknames.h"
#include "sevo/document/restrictions.h"
#include "tests/support/pdfbuilder.h"
#include "tests/windows/editorwindow.h"

namespace {

class Comments : public EditorWindow {};

}  // namespace

TEST_F(Comments, CommentsAreListedChangedAndDeleted) {
  PdfBuilder pdf = PdfBuilder::Page("");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 100]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Annots[6 0 R 7 0 R 8 0 R 9 0 R 10 0 R]>>");
  pdf.Add("<</Type/Annot/Subtype/Text/Rect[10 10 30 30]/T(Ada)/Contents(First)/Popup 7 0 R>>");
  pdf.Add("<</Type/Annot/Subtype/Popup/Rect[40 10 90 30]/Parent 6 0 R>>");
  pdf.Add("<</Type/Annot/Subtype/Link/Rect[10 50 30 60]>>");
  pdf.Add("<</Type/Annot/Subtype/Square/Rect[100 10 130 30]/Contents(Second)>>");
  pdf.Add("<</Type/Annot/Subtype/Watermark/Rect[0 0 200 100]/NM(DovraApproval)>>");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("comments.pdf", pdf.File()))));
  ASSERT_TRUE(run(4479));
  auto* tree = frame().GetPane(4479)->findChild<QTreeWidget*>();
  const auto texts = [&] {
    QStringList all;
    for (QTreeWidgetItemIterator row(tree); *row; ++row) all << (*row)->text(0);
    return all.join('|');
  };
  EXPECT_EQ(texts(), "Pages|Page 2|First|Second|Types|Square|Second|Text|First|Authors|Ada|Text: First");
  tree->setCurrentItem(tree->topLevelItem(0)->child(0)->child(0));
  EXPECT_EQ(view().GetCurrentPage(), 1);
  tree->currentItem()->setText(0, "Changed");
  QTest::qWait(5);
  EXPECT_TRUE(texts().endsWith("Ada|Text: Changed"));
  tree->setCurrentItem(tree->topLevelItem(0)->child(0));
  answering({press(QMessageBox::Yes)}, [&] { EXPECT_TRUE(run(40015)); });
  EXPECT_EQ(texts(), "");
  EXPECT_EQ(dkPageGetAnnotCount(view().GetCurrentDKPage()), 2) << "the link and the watermark";
  ASSERT_TRUE(run(57643));
  EXPECT_TRUE(texts().startsWith("Pages|Page 2|Changed|Second"));
  ASSERT_TRUE(run(57643));
  EXPECT_TRUE(texts().startsWith("Pages|Page 2|First|Second"));
  frame().GetPane(4479)->hide();
}

TEST_F(Comments, TheListStaysWhereTheUserIs) {
  PdfBuilder pdf = PdfBuilder::Page("");
  pdf.Replace(2, "<</Type/Pages/Kids[5 0 R]/Count 1/MediaBox[0 0 200 100]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Annots[6 0 R 7 0 R 8 0 R]>>");
  for (const char* text : {"One", "Two", "Three"})
    pdf.Add("<</Type/Annot/Subtype/Text/Rect[10 10 30 30]/Contents(" + std::string(text) + ")>>");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("place.pdf", pdf.File()))));
  ASSERT_TRUE(run(4479));
  auto* tree = frame().GetPane(4479)->findChild<QTreeWidget*>();
  tree->topLevelItem(0)->setExpanded(false);
  tree->topLevelItem(1)->setExpanded(true);
  tree->setCurrentItem(tree->topLevelItem(1)->child(0)->child(1));
  ASSERT_TRUE(run(40015));
  ASSERT_TRUE(tree->currentItem());
  EXPECT_EQ(tree->currentItem()->text(0), "Three") << "the next one";
  ASSERT_TRUE(run(40015));
  ASSERT_TRUE(run(57643));
  ASSERT_TRUE(run(57643));
  EXPECT_EQ(tree->topLevelItem(1)->child(0)->childCount(), 3);
  EXPECT_FALSE(tree->topLevelItem(0)->isExpanded());
  EXPECT_TRUE(tree->topLevelItem(1)->isExpanded());
  frame().GetPane(4479)->hide();
}

TEST_F(Comments, AnEditedCommentKeepsItsLines) {
  PdfBuilder pdf = PdfBuilder::Page("");
  pdf.Replace(2, "<</Type/Pages/Kids[5 0 R]/Count 1/MediaBox[0 0 200 100]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Annots[6 0 R]>>");
  pdf.Add("<</Type/Annot/Subtype/Text/Rect[10 10 30 30]/Contents(One\\nTwo)/RC(<p>One</p><p>Two</p>)>>");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("lines.pdf", pdf.File()))));
  ASSERT_TRUE(run(4479));
  auto* tree = frame().GetPane(4479)->findChild<QTreeWidget*>();
  const auto type = [&](const char* text) {
    QTreeWidgetItem* row = tree->topLevelItem(0)->child(0)->child(0);
    tree->setCurrentItem(row);
    tree->editItem(row);
    const QPointer<QLineEdit> editor = tree->findChild<QLineEdit*>();
    ASSERT_TRUE(editor);
    editor->end(false);
    QTest::keyClicks(editor, text);
    QTest::keyClick(editor, Qt::Key_Return);
    EXPECT_TRUE(QTest::qWaitFor([&] { return !editor; }, 3000));
  };
  const auto annot = [&] { return dkPageGetAnnot(view().GetCurrentDKPage(), 0); };
  GetRestrictions().SetWorkMode(WorkMode::Commenting);
  type(" more");
  EXPECT_EQ(dkAnnotGetContents(annot()), u"One\nTwo more");
  EXPECT_FALSE(dkDictFind(annot(), DKN.RC)) << "where others would find the old text";
  GetRestrictions().SetWorkMode(WorkMode::Viewing);
  EXPECT_NE(messageOf([&] { type(" still"); }), "");
  EXPECT_EQ(dkAnnotGetContents(annot()), u"One\nTwo more");
  GetRestrictions().SetWorkMode(WorkMode::Editing);
  frame().GetPane(4479)->hide();
}
