// Watermarks, and headers with numbers, as people put them on pages.
#include <QComboBox>
#include <QDir>
#include <QLineEdit>
#include <QTest>

#include "commandnames.h"
#include "corvan2/page/vnkpagetext.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/form/dkheaderfooter.h"
#include "dkd/save/dksave.h"
#include "dkd/visual/dkpagecontent.h"
#include "tests/windows/editorwindow.h"
#include "utils/multifiledlg.h"

namespace {

// Stamps watermarks, headers and page numbers on generated PDFs by running the commands with
// scripted dialogs, then looks at the pages. The handlers given to answering follow the order of
// the dialogs, and one of them may open the dialog that the next one answers. The pages from
// pagesFile begin blank, so drawnPages shows where a stamp landed or was taken off, while
// vnkPageGetText gives its words. The dialogs begin with earlier choices, which some tests check
// and others have to overwrite.
class Stamping : public EditorWindow {
 protected:
  /// The numbers of the pages on which something is drawn.
  std::vector<int> drawnPages() {
    std::vector<int> pages;
    DKDoc* doc = document().GetDKDoc();
    for (int i = 0; i < dkDocGetPageCount(doc); ++i) {
      // A page counts as soon as its content root has a first object. Indexes start at 0 and the
      // result at 1, so marks on indexes 0, 2 and 4 are reported as 1, 3, 5.
      if (dkPageGetContent(dkDocGetPage(doc, i))->root->first) pages.push_back(i + 1);
    }
    return pages;
  }
};

std::function<void(QDialog&)> watermark(const QString& file, std::vector<FormEntry> entries) {
  // The file and the entries are captured by copy, because the handler runs after this function
  // has returned.
  return [=](QDialog& dialog) {
    dialog.findChild<QComboBox*>("file")->setCurrentText(file);
    fill(entries)(dialog);
  };
}

}  // namespace

TEST_F(Stamping, AWatermarkComesAndGoesInOneStep) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("marked.pdf", 5))));
  const QString draft = QString::fromStdString(GetDataFolder() + "/watermarks/en/Draft.pdf");
  ASSERT_TRUE(QFileInfo::exists(draft));
  // With restriction at 2 the odd pages are stamped, which for five pages are 1, 3 and 5.
  answering({watermark(draft, {{"restriction", 2}, {"opacity", 2}})}, [&] { EXPECT_TRUE(run(Cmd::AddWatermark)); });
  EXPECT_EQ(drawnPages(), (std::vector{1, 3, 5}));
  document().Undo();
  EXPECT_EQ(drawnPages(), std::vector<int>());
  // Nothing is left to undo after one step, so the three stamped pages were a single edit.
  EXPECT_FALSE(document().CanUndo());
  document().Redo();
  // The save comes before the removal, so the watermark must still be recognised as one
  // afterwards.
  ASSERT_TRUE(document().DoSave());
  EXPECT_TRUE(run(Cmd::RemoveWatermark));
  EXPECT_EQ(drawnPages(), std::vector<int>());
  messageOf([&] { run(Cmd::RemoveWatermark); });  // there is none

  // The next one begins with the last choices, the pages among them.
  answering({watermark(draft, {})}, [&] { EXPECT_TRUE(run(Cmd::AddWatermark)); });
  EXPECT_EQ(drawnPages(), (std::vector{1, 3, 5}));
}

TEST_F(Stamping, OwnWordsBecomeAWatermark) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("plain.pdf", 2))));
  const auto write = [](QDialog& dialog) {
    dialog.findChild<QLineEdit*>("words")->setText("Für Žofie");
    // The dialog may begin with a restriction chosen earlier, so it is set here; 0 stamps both
    // pages.
    fill({{"restriction", 0}})(dialog);
  };
  answering({write}, [&] { EXPECT_TRUE(run(Cmd::AddWatermark)); });
  EXPECT_EQ(drawnPages(), (std::vector{1, 2}));
  for (int i = 0; i < 2; ++i) {
    const DKPage* page = dkDocGetPage(document().GetDKDoc(), i);
    EXPECT_LE(page->content->root->first->bbox.width(), page->cropBox.width() + 0.01) << "all of them can be read";
  }
  EXPECT_EQ(istrtoUTF8(vnkPageGetText(dkDocGetPage(document().GetDKDoc(), 1)).text), "Für Žofie");
  const auto read = [](QDialog& dialog) {
    EXPECT_EQ(dialog.findChild<QLineEdit*>("words")->text(), "Für Žofie") << "the next one begins with them";
    dialog.reject();
  };
  answering({read}, [&] { run(Cmd::AddWatermark); });
}

TEST_F(Stamping, AWatermarkThatCannotBeReadLeavesTheDialogOpen) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("plain.pdf", 2))));
  const auto close = [](QDialog& dialog) { dialog.reject(); };
  // The third handler meets the first dialog again: the unreadable file brings a message, and
  // after its Ok the watermark dialog is still open and has to be rejected.
  answering({watermark("/nowhere.pdf", {}), press(QMessageBox::Ok), close}, [&] { run(Cmd::AddWatermark); });
  EXPECT_FALSE(document().IsModified());
}

TEST_F(Stamping, HeadersAreDeletedAcrossPages) {
  const std::string path = pagesFile("headed.pdf", 3);
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpen(path, {}, doc), 0);
  // This local hides the fixture's run(), which is why the commands below are called as
  // EditorWindow::run.
  HeaderFooterRun run;
  run.items.emplace_back().text = u"Page [PAGENUM]";
  ASSERT_EQ(dkDocAddHeaderFooter(doc.get(), run, nullptr), 0);
  ASSERT_EQ(dkDocSave(doc.get(), path), 0);
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(path)));
  ASSERT_EQ(drawnPages(), (std::vector{1, 2, 3}));
  // The order counts: the object tool makes SelectAll take objects, the unlocking comes before the
  // selection, and DeleteAcrossPages works from what is selected.
  view().SetToolMode(CTalvekSevoView::ObjectTool);
  ASSERT_TRUE(EditorWindow::run(Cmd::UnlockAllObjects));
  ASSERT_TRUE(EditorWindow::run(Cmd::SelectAll));
  answering({fill({}), press(QMessageBox::Yes)}, [&] { EXPECT_TRUE(EditorWindow::run(Cmd::DeleteAcrossPages)); });
  EXPECT_EQ(drawnPages(), std::vector<int>());
  document().Undo();
  EXPECT_EQ(drawnPages(), (std::vector{1, 2, 3}));
}

// The open document itself gets them when it is alone, and Undo takes them off.
TEST_F(Stamping, TheOpenDocumentGetsPageNumbers) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("plain.pdf", 3))));
  const auto write = [](QDialog& dialog) {
    ASSERT_TRUE(QTest::qWaitForWindowActive(&dialog));
    auto* text = dialog.findChild<QLineEdit*>("text4");
    // The focus goes to text4 before the button is clicked, so that the placeholder lands in this
    // line, between the typed "Page " and " of 3". On the page with index 2 this gives "Page 3 of
    // 3".
    text->setFocus();
    QTest::keyClicks(text, "Page ");
    QTest::mouseClick(dialog.findChild<QAbstractButton*>("pageNumber"), Qt::LeftButton);
    QTest::keyClicks(text, " of 3");
    dialog.accept();
  };
  answering({fill({}), write}, [&] { EXPECT_TRUE(run(Cmd::PageAndBatesNumbersHeadersFooters)); });
  EXPECT_EQ(istrtoUTF8(vnkPageGetText(dkDocGetPage(document().GetDKDoc(), 2)).text), "Page 3 of 3");
  EXPECT_TRUE(run(Cmd::RemoveHeadersFooters));
  EXPECT_EQ(drawnPages(), std::vector<int>());
  messageOf([&] { run(Cmd::RemoveHeadersFooters); });  // there are none
  document().Undo();
  EXPECT_EQ(drawnPages(), (std::vector{1, 2, 3}));
  ASSERT_TRUE(document().IsModified());
  answering({write}, [&] { EXPECT_TRUE(run(Cmd::HeadersAndFooters)) << "nothing is saved"; });
  // Two steps are left: the headers just added, and those of the first command, whose removal has
  // already been undone. Taking back both leaves the pages blank.
  document().Undo();
  document().Undo();
  EXPECT_EQ(drawnPages(), std::vector<int>());
}

// ---- Numbers on many files

TEST_F(Stamping, FilesAreNumberedWithoutAGap) {
  const QString results = QString::fromStdString(folder().file("numbered"));
  QDir().mkpath(results);
  const QStringList files{QString::fromStdString(pagesFile("first.pdf", 2)),
                          QString::fromStdString(pagesFile("second.pdf", 3))};
  const auto choose = [&](QDialog& dialog) {
    dynamic_cast<CMultiFileDialog&>(dialog).AddFiles(files);
    dialog.accept();
  };
  const auto write = [](QDialog& dialog) {
    ASSERT_TRUE(QTest::qWaitForWindowActive(&dialog));
    dialog.findChild<QLineEdit*>("text4")->clear();  // of the last time
    auto* text = dialog.findChild<QLineEdit*>("text5");
    auto* options = dialog.findChild<QAbstractButton*>("options");
    text->setFocus();
    text->setText("No. ");
    // The options belong to the Bates number, so the button stays disabled until the placeholder
    // is in the text.
    EXPECT_FALSE(options->isEnabled());
    QTest::mouseClick(dialog.findChild<QAbstractButton*>("bates"), Qt::LeftButton);
    EXPECT_EQ(text->text(), "No. [BATES]");
    EXPECT_TRUE(options->isEnabled());
    QTest::mouseClick(options, Qt::LeftButton);
    dialog.accept();
  };
  QString message;
  const auto read = [&](QDialog& dialog) {
    message = dynamic_cast<QMessageBox&>(dialog).text();
    dialog.accept();
  };
  // The handler with digits and start answers the dialog that write opens by clicking options;
  // write then goes on and accepts its own.
  answering({choose, chooseFile(results), write, fill({{"digits", 4}, {"start", 98}}), read},
            [&] { EXPECT_TRUE(run(Cmd::PageAndBatesNumbersHeadersFooters)); });
  EXPECT_TRUE(message.contains("Processed 2 files")) << message.toStdString();
  ASSERT_TRUE(frame().OpenFile(results + "/second.pdf"));
  // The count runs on from file to file: first.pdf takes 98 and 99, second.pdf takes 100 to 102.
  // Its third page therefore has 102, filled up to four digits.
  EXPECT_EQ(istrtoUTF8(vnkPageGetText(dkDocGetPage(document().GetDKDoc(), 2)).text), "No. 0102");
}
