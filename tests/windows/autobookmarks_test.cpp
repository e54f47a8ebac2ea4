// Bookmarks, as their pane makes them: of headings, and of what people see.
#include <QLabel>
#include <QListWidget>
#include <QPushButton>
#include <QTest>

#include "commandnames.h"
#include "dkd/form/dkbookmark.h"
#include "platform/dialog.h"
#include "sevo/shell/wishes.h"
#include "tests/support/pdfbuilder.h"
#include "tests/windows/editorwindow.h"

namespace {

// Opens a page with one bold 18 point line over twelve lines of 10 point text and makes bookmarks
// from it, by the automatic command or from what is marked. The dialogs are answered by callbacks,
// and the results are read from the engine's bookmark list. The tests cover the question before
// bookmarks are made, the choice of fonts, and the title and target of a new bookmark.
class AutoBookmarks : public EditorWindow {
 protected:
  void SetUp() override {
    EditorWindow::SetUp();
    // The heading stands at y = 360; the text starts 30 below it and goes down by 12 a line, from
    // 330 to 198, so all of it fits on the page of 400 points.
    std::string text = "BT /B 18 Tf 40 360 Td (A chapter of it) Tj /F 10 Tf 12 TL 0 -30 Td ";
    for (int i = 0; i < 12; ++i) text += "(A line of the text that goes on and on until it ends) Tj T* ";
    const PdfBuilder pdf =
        PdfBuilder::Page(text + "ET",
                         "/MediaBox[0 0 400 400]/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Times-Roman>>"
                         "/B<</Type/Font/Subtype/Type1/BaseFont/Helvetica-Bold>>>>");
    ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("chapter.pdf", pdf.File()))));
  }
  std::size_t count() { return dkDocGetBookmarks(document().GetDKDoc()).size(); }
};

TEST_F(AutoBookmarks, AreMadeAfterAQuestionAndUndone) {
  answering({press(QMessageBox::No)}, [&] { run(Cmd::AutomaticBookmarks); });
  EXPECT_EQ(count(), 0u);
  answering({press(QMessageBox::Yes)}, [&] { run(Cmd::AutomaticBookmarks); });
  ASSERT_EQ(count(), 1u);
  EXPECT_EQ(dkDocGetBookmarks(document().GetDKDoc())[0].title, u"A chapter of it");
  EXPECT_TRUE(messageOf([&] { run(Cmd::AutomaticBookmarks); }).contains("Existing bookmarks will be replaced"));
  document().Undo();  // that message was answered, too
  // The first step takes back the replacing set, this one the first set; after a single Undo there
  // would still be a bookmark.
  document().Undo();
  EXPECT_EQ(count(), 0u);
}

TEST_F(AutoBookmarks, KeepToTheFontsThatWereChosen) {
  const auto add = [](QDialog& dialog) {
    EXPECT_EQ(dialog.findChild<QLabel*>("current")->text(), "Helvetica Bold");
    auto* list = dialog.findChild<QListWidget*>("fonts");
    EXPECT_EQ(list->item(0)->text(), "All fonts");
    EXPECT_FALSE(dialog.findChild<QPushButton*>("delete")->isEnabled());
    auto* add = dialog.findChild<QPushButton*>("add");
    add->click();
    EXPECT_EQ(list->item(0)->text(), "Helvetica Bold");
    EXPECT_FALSE(add->isEnabled()) << "a font is listed once";
    dialog.findChild<QPushButton*>("delete")->click();
    EXPECT_EQ(list->item(0)->text(), "All fonts");
    add->click();
    dialog.accept();
  };
  // The point lies just above the heading's baseline at 360, so the bold font is the current one
  // when the dialog opens.
  Q_EMIT GetWishes().EditTextAt(view().DocToClient(view().column().FromPage(0, {60, 364}).toPoint()));
  answering({add}, [&] { run(Cmd::AddFontFilter); });
  answering({press(QMessageBox::Yes)}, [&] { run(Cmd::AutomaticBookmarks); });
  EXPECT_EQ(count(), 1u);
}

TEST_F(AutoBookmarks, NewOnesLeadToMarkedTextOnlyWhileItIsSeen) {
  answering({fill({{"pages", 8}, {"position.last", 0}})}, [&] { ASSERT_TRUE(run(Cmd::InsertBlankPages)); });
  view().SetZoom(2, CTalvekSevoView::Custom);
  view().GoToPageIndex(0);
  ASSERT_TRUE(run(Cmd::TextEditTool));
  const QPoint chapter = view().DocToClient(view().column().FromPage(0, {80, 364}).toPoint());
  QTest::mouseDClick(view().viewport(), Qt::LeftButton, {}, chapter);
  // Eight pages were added behind the first, so index 8 is the last. There the marked word is out
  // of sight, and the bookmark gets the general title and the page in view.
  const std::pair<int, istr> places[] = {{0, u"chapter"}, {8, u"New Bookmark"}};
  for (const auto& [page, title] : places) {
    view().GoToPageIndex(page);
    ASSERT_TRUE(run(Cmd::InsertNewBookmark));
    const DKBookmark added = dkDocGetBookmarks(document().GetDKDoc()).back();
    EXPECT_EQ(added.title, title);
    EXPECT_EQ(dkBookmarkGetLink(document().GetDKDoc(), added.item).dest.page, page);
  }
}

}  // namespace
