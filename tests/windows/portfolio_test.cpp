// Portfolios in the window: each file keeps its changes and its Undo, whatever happens to the others.
#include <QLabel>
#include <QListWidget>
#include <QTest>
#include <QTreeWidget>
#include <map>
#include <random>

#include "commandnames.h"
#include "dkd/document/dkdoccollection.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/document/dkportfolio.h"
#include "dkd/save/dksave.h"
#include "editor/portfolio/collectionpane.h"
#include "sevo/shell/statusbar.h"
#include "tests/support/pdfbuilder.h"
#include "tests/windows/editorwindow.h"
#include "utils/multifiledlg.h"

namespace {

// Opens portfolios in the editor window and checks that changes and Undo steps stay with the file
// they belong to, through switching, adding, removing, moving and saving. openPortfolio makes and
// opens the case, and choosing a row in list() shows that file, so document(), view() and pages()
// then speak of it. There are two kinds of Undo: the shown file has its own, and the portfolio has
// one for its list, reached when the list has the focus. Page counts serve as the record of what
// was done to a file.
class Portfolio : public EditorWindow {
 protected:
  /// Opens a portfolio of the files one.pdf, two.pdf ... with so many pages, and a text.
  void openPortfolio() {
    // Three PDFs with 1, 2 and 3 pages, so the count alone tells them apart at first, and a text
    // that cannot be shown as a document.
    std::vector<std::string> files;
    for (const auto& [name, pages] : {std::pair{"one.pdf", 1}, {"two.pdf", 2}, {"three.pdf", 3}})
      files.push_back(pagesFile(name, pages));
    files.push_back(folder().write("notes.txt", "Notes"));
    std::unique_ptr<DKDoc> doc;
    ASSERT_EQ(dkDocCreatePortfolio(files, nullptr, doc), 0);
    ASSERT_EQ(dkDocSave(doc.get(), folder().file("case.pdf")), 0);
    ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().file("case.pdf"))));
  }

  QListWidget& list() { return *frame().GetPane(Cmd::Portfolio)->findChild<QListWidget*>(); }
  std::string names() {
    QStringList names;
    for (int i = 0; i < list().count(); ++i) names << list().item(i)->text();
    return names.join(' ').toStdString();
  }
  /// Page counts tell what was done to a file.
  int pages() { return dkDocGetPageCount(document().GetDKDoc()); }
  void addPage() {
    // The comma drops the result of the insertion and returns 0, which Edit takes for success.
    const auto add = [&] { return dkDocInsertBlankPage(document().GetDKDoc(), 0, 100, 100), 0; };
    EXPECT_TRUE(document().Edit("Insert New Page", 0, {DocChange::PageList, 0, 0}, add));
  }
  void addFile(const std::string& path) {
    answering({chooseFile(QString::fromStdString(path))}, [&] { EXPECT_TRUE(run(Cmd::AddPortfolioItems)); });
  }
  // Undo goes to the portfolio only while the list has the focus, and widgets get the focus only
  // in an active window. Afterwards the view has it again, so later commands reach the shown file.
  void undoInList() {
    frame().activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&frame()));
    list().setFocus();
    EXPECT_TRUE(run(Cmd::Undo));
    view().setFocus();
  }
};

}  // namespace

TEST_F(Portfolio, EachFileKeepsItsChangesAndItsUndo) {
  openPortfolio();
  EXPECT_EQ(names(), "one.pdf two.pdf three.pdf notes.txt");
  EXPECT_EQ(pages(), 1);
  EXPECT_TRUE(frame().windowTitle().startsWith("case.pdf: one.pdf")) << frame().windowTitle().toStdString();
  view().SetToolMode(CTalvekSevoView::ObjectTool);
  addPage();
  list().setCurrentRow(1);
  EXPECT_EQ(pages(), 2);
  EXPECT_EQ(view().GetToolMode(), CTalvekSevoView::ObjectTool);
  // The step just made belongs to the first file. The second has none yet, although the portfolio
  // as a whole counts as modified.
  EXPECT_FALSE(document().CanUndo());
  EXPECT_TRUE(document().IsModified());
  addPage();
  addPage();
  // Leaves 3 of 4 pages here and one step to redo, which must still be there after the visit to
  // the other files.
  document().Undo();
  list().setCurrentRow(3);  // no document: the one before stays
  EXPECT_EQ(pages(), 3);
  list().setCurrentRow(0);
  EXPECT_EQ(pages(), 2);
  document().Undo();
  EXPECT_EQ(pages(), 1);
  list().setCurrentRow(1);
  // Redoes the step in the second file, from 3 pages back to 4, although an Undo in the first file
  // came in between.
  document().Redo();
  EXPECT_EQ(pages(), 4);
}

TEST_F(Portfolio, FilesComeBackWithWhatWasDoneToThem) {
  openPortfolio();
  list().setCurrentRow(1);
  addPage();
  addFile(pagesFile("four.pdf", 4));
  EXPECT_EQ(names(), "one.pdf two.pdf three.pdf notes.txt four.pdf");
  EXPECT_EQ(pages(), 3);
  answering({press(QMessageBox::Yes)}, [&] { EXPECT_TRUE(run(Cmd::RemovePortfolioItems)); });
  EXPECT_EQ(names(), "one.pdf three.pdf notes.txt four.pdf");
  // These 3 pages are those of three.pdf, which never changed; hence there is nothing to undo in
  // it.
  EXPECT_EQ(pages(), 3) << "a neighbour is shown";
  EXPECT_FALSE(document().CanUndo());
  undoInList();
  EXPECT_EQ(names(), "one.pdf two.pdf three.pdf notes.txt four.pdf");
  list().setCurrentRow(1);
  // The removed file comes back with its added page, 2 + 1 = 3, and with the step that added it.
  EXPECT_EQ(pages(), 3);
  EXPECT_TRUE(document().CanUndo());

  // What was saved in the meantime is not lost with the state before it.
  answering({[](QDialog& dialog) { dialog.accept(); }}, [&] { ASSERT_TRUE(document().DoSave()); });
  // Takes back the adding of four.pdf, which was done before the save. The page saved in two.pdf
  // must survive that, as the count after Revert shows.
  undoInList();
  EXPECT_EQ(names(), "one.pdf two.pdf three.pdf notes.txt");
  answering({[](QDialog& dialog) { dialog.accept(); }}, [&] { ASSERT_TRUE(document().DoSave()); });
  // Reads the file again, so the count below comes from what was written and not from memory.
  ASSERT_TRUE(document().Revert());
  list().setCurrentRow(1);
  EXPECT_EQ(pages(), 3);
}

TEST_F(Portfolio, OnlyTickedFilesAreSaved) {
  openPortfolio();
  addPage();
  list().setCurrentRow(1);
  addPage();
  const auto leaveSecond = [](QDialog& dialog) {
    auto* files = dialog.findChild<QListWidget*>("files");
    // Only the two changed files are offered. Unticking the second leaves it unsaved, so the
    // document still counts as modified and still shows 3 pages.
    ASSERT_EQ(files->count(), 2);
    files->item(1)->setCheckState(Qt::Unchecked);
    dialog.accept();
  };
  answering({leaveSecond}, [&] { ASSERT_TRUE(document().DoSave()); });
  EXPECT_TRUE(document().IsModified());
  EXPECT_EQ(pages(), 3);
  std::unique_ptr<DKDoc> saved;
  ASSERT_EQ(dkDocOpen(folder().file("case.pdf"), {}, saved), 0);
  // Index and expected pages. The first file was saved with its new page, 1 + 1 = 2; the second
  // still has the 2 it started with.
  for (const auto& [index, count] : {std::pair<std::size_t, int>{0, 2}, {1, 2}}) {
    DKDoc* member = nullptr;
    ASSERT_EQ(dkDocOpenCollectionFile(saved.get(), index, {}, member), 0);
    EXPECT_EQ(dkDocGetPageCount(member), count) << index;
  }
}

TEST_F(Portfolio, FilesAreCollectedAndComeOutAsTheyWentIn) {
  const QString made = QString::fromStdString(folder().file("made.pdf"));
  const std::vector<std::string> files{pagesFile("in.pdf", 2), folder().write("in.txt", "some text")};
  const auto choose = [&](QDialog& dialog) {
    dynamic_cast<CMultiFileDialog&>(dialog).AddFiles(
        {QString::fromStdString(files[0]), QString::fromStdString(files[1])});
    dialog.accept();
  };
  // The handlers answer in order: the files to collect, the place for the portfolio, and a
  // question.
  answering({choose, chooseFile(made), press(QMessageBox::Yes)}, [&] { EXPECT_TRUE(run(Cmd::NewPortfolio)); });
  EXPECT_EQ(names(), "in.pdf in.txt");
  const QString out = QString::fromStdString(folder().file("out"));
  QDir().mkpath(out);
  answering({[](QDialog& dialog) { dialog.accept(); }, chooseFile(out)},
            [&] { EXPECT_TRUE(run(Cmd::ExportPortfolioItems)); });
  for (const std::string& file : files) {
    // Files are matched by name and compared byte by byte, the text as well as the PDF.
    QFile before(QString::fromStdString(file)), after(out + '/' + QFileInfo(before).fileName());
    ASSERT_TRUE(before.open(QFile::ReadOnly) && after.open(QFile::ReadOnly));
    EXPECT_EQ(before.readAll(), after.readAll());
  }
}

TEST_F(Portfolio, ThePaneIsThereForPortfoliosOnly) {
  const auto isThere = [&] { return frame().GetPane(Cmd::Portfolio)->isVisible(); };
  openPortfolio();
  EXPECT_TRUE(isThere());
  start({});
  // The pane may go a little later, so the test waits for it.
  EXPECT_TRUE(QTest::qWaitFor([&] { return !isThere(); }));
  openPortfolio();
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("plain.pdf", 1))));
  EXPECT_FALSE(isThere());
  EXPECT_FALSE(CommandRouter::get().IsEnabled(Cmd::Portfolio));
}

TEST_F(Portfolio, PanesThatADocumentAsksForGoWithIt) {
  PdfBuilder pdf = PdfBuilder::Page("");
  // UseOutlines asks for the bookmarks to be shown on opening. The only bookmark names a
  // destination that the file does not define, so a click must tell that it leads nowhere.
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/PageMode/UseOutlines/Outlines 5 0 R>>");
  pdf.Add("<</First 6 0 R/Last 6 0 R/Count 1>>");
  pdf.Add("<</Title(Lost)/Parent 5 0 R/Dest(gone)>>");
  const std::string asking = folder().write("asking.pdf", pdf.File());
  CDockablePane* bookmarks = frame().GetPane(Cmd::Bookmarks);
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(asking)));
  EXPECT_TRUE(bookmarks->isVisible());
  auto* tree = bookmarks->findChild<QTreeWidget*>();
  const QList<QLabel*> told = frame().GetStatusBar().findChildren<QLabel*>();
  EXPECT_TRUE(QTest::qWaitFor([&] {  // what was said just before stays for a moment
    // Clicked again at each try, because the message may be held back by the one before it.
    Q_EMIT tree->itemClicked(tree->topLevelItem(0), 0);
    return std::ranges::any_of(told, [](QLabel* each) { return each->text().contains("leads nowhere"); });
  }));
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("plain.pdf", 1))));
  EXPECT_FALSE(bookmarks->isVisible());

  std::unique_ptr<DKDoc> doc;
  // The file that asks for bookmarks comes first and so is the one shown, yet the portfolio pane
  // must win.
  ASSERT_EQ(dkDocCreatePortfolio({asking, pagesFile("one.pdf", 1)}, nullptr, doc), 0);
  ASSERT_EQ(dkDocSave(doc.get(), folder().file("case.pdf")), 0);
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().file("case.pdf"))));
  // A pane that is covered by another has an empty visible region, so this asks for more than
  // isVisible.
  EXPECT_TRUE(QTest::qWaitFor([&] { return !frame().GetPane(Cmd::Portfolio)->visibleRegion().isEmpty(); }));
}

// Whatever is done in whatever order: each file holds what its user last saw.
TEST_F(Portfolio, FilesHoldWhatWasLastSeenInThem) {
  // A fixed seed gives the same steps on each run, so a failure can be repeated.
  std::mt19937 dice(2);
  const auto roll = [&](int sides) { return static_cast<int>(dice() % static_cast<unsigned>(sides)); };
  openPortfolio();
  // Page count last seen for each file name. Entries of removed files are kept, because undoing
  // the removal brings the file back with that count.
  std::map<QString, int> seen{{"one.pdf", 1}, {"two.pdf", 2}, {"three.pdf", 3}};
  int added = 0;
  const auto shownName = [&] { return list().item(document().GetPortfolioItem())->text(); };
  // Ticks all files or leaves each to a roll. Saving must not change what is seen, so the map
  // isn't touched, ticked or not.
  const auto save = [&](bool all) {
    const auto tick = [&](QDialog& dialog) {
      auto* files = dialog.findChild<QListWidget*>("files");
      for (int i = 0; i < files->count(); ++i)
        files->item(i)->setCheckState(all || roll(2) ? Qt::Checked : Qt::Unchecked);
      dialog.accept();
    };
    // The dialog only appears when a file has changed. Without one no handler is given, since
    // nothing would use it.
    const bool asks = dkDocCollectionIsModified(document().GetPortfolio());
    answering(asks ? std::vector<std::function<void(QDialog&)>>{tick} : std::vector<std::function<void(QDialog&)>>(),
              [&] { ASSERT_TRUE(document().DoSave()); });
  };
  // Stops at the first failure, as later steps would only repeat it.
  for (int step = 0; step < 150 && !HasFailure(); ++step) {
    const int act = roll(12);
    SCOPED_TRACE(std::to_string(step) + ": " + std::to_string(act) + " " + names());
    if (act < 3) {
      const int row = roll(list().count());
      // A file that is no PDF leaves the one before on show, so only PDFs are chosen.
      if (list().item(row)->text().endsWith(".pdf")) list().setCurrentRow(row);
    } else if (act < 5) {
      addPage();
      ++seen[shownName()];
    } else if (act < 7) {
      // Nothing may be left to undo or redo; the count is therefore read from the document
      // afterwards instead of being worked out.
      act == 5 ? document().Undo() : document().Redo();
      seen[shownName()] = pages();
    } else if (act == 7) {
      // The number goes up each time, so no name comes twice and an entry in the map stands for
      // one file.
      const QString name = QStringLiteral("new%1.pdf").arg(++added);
      const std::string path = pagesFile(name.toUtf8().constData(), 1 + roll(4));
      EXPECT_TRUE(document().EditPortfolio(
          "Add Items", [&] { return dkDocAddToPortfolio(document().GetPortfolio(), {path}, nullptr); }, ""));
      std::unique_ptr<DKDoc> doc;
      ASSERT_EQ(dkDocOpen(path, {}, doc), 0);
      seen[name] = dkDocGetPageCount(doc.get());
    } else if (act == 8 && list().count() > 3) {
      const std::size_t row = static_cast<std::size_t>(roll(list().count()));
      EXPECT_TRUE(document().EditPortfolio(
          "Remove Items", [&] { return dkDocDeletePortfolio(document().GetPortfolio(), row); }, ""));
    } else if (act < 11) {
      // Gets 9 as Undo and 10 as Redo, and also 8 as Undo when three files or fewer are left,
      // which keeps the list from running empty.
      document().UndoPortfolio(act == 10);
    } else {
      save(false);
    }
    EXPECT_EQ(pages(), seen[shownName()]) << shownName().toStdString();
  }
  save(true);
  ASSERT_TRUE(document().Revert());
  // All was ticked and read again, so each PDF must come from the file with the count last seen.
  // Others are skipped, as choosing them would show no new document.
  for (int row = 0; row < list().count(); ++row) {
    if (!list().item(row)->text().endsWith(".pdf")) continue;
    list().setCurrentRow(row);
    EXPECT_EQ(pages(), seen[shownName()]) << shownName().toStdString();
  }
}

TEST_F(Portfolio, OtherFilesTellWhatTheyAre) {
  openPortfolio();
  list().clearSelection();
  // The text file, which isn't shown as a document; selecting it is enough for the command.
  list().item(3)->setSelected(true);
  const auto look = [](QDialog& dialog) {
    EXPECT_EQ(dialog.objectName(), "FileProperties");
    dialog.reject();
  };
  answering({look}, [&] { EXPECT_TRUE(run(Cmd::PortfolioItemProperties)); });
}

TEST_F(Portfolio, SelectedFilesMoveTogether) {
  const struct {
    std::vector<int> rows;
    // A gap in the old order, counted before the move: rows 0 and 3 with target 2 go between the
    // second and the third file. Target 1 for row 0 is the gap right behind it and changes
    // nothing.
    int target;
    const char* names;
  } cases[] = {
      {{0}, 1, "one.pdf two.pdf three.pdf notes.txt"},
      {{0, 2}, 4, "two.pdf notes.txt one.pdf three.pdf"},
      {{0, 3}, 2, "two.pdf one.pdf notes.txt three.pdf"},
      {{1, 3}, 0, "two.pdf notes.txt one.pdf three.pdf"},
  };
  openPortfolio();
  for (const auto& [rows, target, expected] : cases) {
    list().clearSelection();
    for (const int row : rows) list().item(row)->setSelected(true);
    dynamic_cast<CollectionPane&>(*frame().GetPane(Cmd::Portfolio)).MoveItemsTo(target);
    EXPECT_EQ(names(), expected);
    EXPECT_EQ(list().selectedItems().size(), static_cast<qsizetype>(rows.size()));
    // The first case moves nothing and so leaves no step; an Undo is only run when there is one.
    // Each case then starts from the first order again.
    if (!document().GetPortfolioStep(false).isEmpty()) undoInList();
    EXPECT_EQ(names(), "one.pdf two.pdf three.pdf notes.txt");
  }
}
