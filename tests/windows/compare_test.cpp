// Two versions of a document side by side: what is listed, how both keep in step, and what edits make of it.
#include <QDialogButtonBox>
#include <QDropEvent>
#include <QMimeData>
#include <QPushButton>
#include <QRadioButton>
#include <QRegularExpression>
#include <QScrollBar>
#include <QTest>
#include <QTreeWidget>
#include <QWheelEvent>
#include <filesystem>
#include <random>

#include "commandnames.h"
#include "dkd/document/dkdocpages.h"
#include "editor/compare/comparisonview.h"
#include "editor/compare/dropfileedit.h"
#include "platform/profile.h"
#include "tests/support/pdfbuilder.h"
#include "tests/windows/editorwindow.h"
#include "utils/appservices.h"

namespace {

// Runs comparisons of two PDF files through the window itself and reads the results back from the
// list of differences. Each test writes small files of its own, answers the dialogs that a command
// brings up, and then looks at the second view, the list or the layout. Edits go to the document
// in the main view, while the second view shows the file it is compared with and is looked up anew
// because it comes and goes. Updates may arrive later than the edit, so many checks wait for a
// condition.
class Compare : public EditorWindow {
 protected:
  void SetUp() override {
    EditorWindow::SetUp();
    frame().resize(1200, 800);
    frame().show();
  }
  void TearDown() override {
    EditorWindow::TearDown();
    profile().clear();  // other tests begin with their own choices
  }

  // Pages of ten lines, from their texts.
  static QString write(const char* name, const std::vector<std::string>& lines) {
    constexpr std::size_t kLines = 10;
    PdfBuilder pdf;
    pdf.Add("<</Type/Catalog/Pages 2 0 R>>");
    // Object 2, the page tree, is only reserved here. Its list needs the numbers of pages that are
    // added later, while each page already names 2 as its parent.
    pdf.Add("");
    pdf.Add("<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>");
    std::string kids;
    for (std::size_t first = 0; first < lines.size(); first += kLines) {
      std::string content = "BT /F 12 Tf 14 TL 50 700 Td";
      // The second bound ends a last page that is not full. Texts enter the PDF string as they
      // are, so they must have no backslash or unpaired bracket. With T* given twice, lines are 28
      // points apart, from 700 down to 448 for the tenth.
      for (std::size_t i = first; i < std::min(first + kLines, lines.size()); ++i)
        content += " (" + lines[i] + ") Tj T* T*";
      const int stream = pdf.AddStream("", content + " ET");
      const int page =
          pdf.Add("<</Type/Page/Parent 2 0 R/MediaBox[0 0 600 800]/Resources<</Font<</F 3 0 R>>>>/Contents " +
                  std::to_string(stream) + " 0 R>>");
      kids += std::to_string(page) + " 0 R ";
    }
    // The count is rounded up: 60 lines give 69 / 10 = 6 pages, and 9 lines give 18 / 10 = 1.
    pdf.Replace(
        2, "<</Type/Pages/Kids[" + kids + "]/Count " + std::to_string((lines.size() + kLines - 1) / kLines) + ">>");
    return QString::fromStdString(folder().write(name, pdf.File()));
  }
  static std::vector<std::string> text(int count) {
    static constexpr const char* kWords[] = {"apples", "bridges", "clouds", "doors", "engines", "fields", "gardens"};
    std::vector<std::string> lines;
    for (int i = 0; i < count; ++i)
      lines.push_back("Line " + std::to_string(i * 37 + 100) + " is about " + kWords[i % 7] + " and " + kWords[i % 5]);
    return lines;
  }

  static std::function<void(QDialog&)> choose(const QString& second) {
    // The path is captured by value, since the function runs only when the dialog is up. Path and
    // kind have to be set before OK is clicked.
    return [second](QDialog& dialog) {
      dialog.findChild<CDropFileEdit*>("second")->SetPath(second);
      dialog.findChild<QRadioButton*>("kind.text")->click();
      dialog.findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Ok)->click();
    };
  }
  CComparisonView* other() { return frame().findChild<CComparisonView*>(); }
  QTreeWidget* list() { return frame().GetPane(Cmd::Differences)->findChild<QTreeWidget*>(); }
  QStringList rows() {
    QStringList all;
    // The iterator visits a parent before its children, so page headings are counted too: a single
    // difference on one page makes two rows.
    for (QTreeWidgetItemIterator each(list()); *each; ++each) all << (*each)->text(0);
    return all;
  }
};

}  // namespace

// Twenty lines put in after the fifth shift the later text by exactly two pages. Counted from 0,
// the changed line is on page 32 / 10 = 3 of the old file and on page 52 / 10 = 5 of the new one.
TEST_F(Compare, ChangesAreListedAndTheListFollowsEdits) {
  std::vector<std::string> lines = text(60);
  const QString before = write("before.pdf", lines);
  lines[32] = "Line 1284 is about nothing and engines";
  for (int i = 0; i < 20; ++i) lines.insert(lines.begin() + 5, "New words stand here now " + std::to_string(i * i));
  // The row ends with words of the line that follows, 33 * 37 + 100 = 1321.
  const QString kRow = "1.  1284 is about engines and clouds → nothing and engines Line 1321 is";
  ASSERT_TRUE(frame().OpenFile(write("now.pdf", lines)));
  EXPECT_FALSE(CommandRouter::get().IsEnabled(Cmd::Differences));
  answering({choose(before)}, [&] { run(Cmd::CompareWithAnotherPDF); });
  ASSERT_TRUE(other());
  EXPECT_TRUE(frame().GetPane(Cmd::Differences)->isVisible());
  EXPECT_TRUE(rows().contains(kRow)) << rows().join('\n').toStdString();
  EXPECT_TRUE(QTest::qWaitFor([&] { return std::abs(other()->width() - view().width()) <= 1; }));

  // The same line has the same height, whoever of both is scrolled.
  const auto heightOf = [](const PageCanvas& canvas, int page) {
    return canvas.viewport()->mapToGlobal(canvas.PageRectToClient(page, {50, 700, 10, 10}).topLeft()).y();
  };
  const auto heights = [&] { return std::pair(heightOf(*other(), 4), heightOf(view(), 6)); };
  // Rulers are switched twice, so both states are tested and the window ends as it began.
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(heightOf(*other(), 0), heightOf(view(), 0)) << "with rulers and without";
    ASSERT_TRUE(run(Cmd::Rulers));
    QCoreApplication::processEvents();
  }
  view().SetScrollPosition({0, view().column().page(6).top() - 100});
  EXPECT_NEAR(heights().first, heights().second, 3);
  other()->SetScrollPosition({0, other()->column().page(4).top() - 50});
  EXPECT_NEAR(heights().first, heights().second, 3);
  QWheelEvent zoom({100, 100}, other()->viewport()->mapToGlobal(QPointF(100, 100)), {}, {0, 120}, Qt::NoButton,
                   Qt::ControlModifier, Qt::NoScrollPhase, false);
  QApplication::sendEvent(other()->viewport(), &zoom);
  EXPECT_EQ(other()->column().zoom(), view().column().zoom());

  // A row leads to its place on both sides, and pages that go take their rows along.
  list()->setCurrentItem(list()->topLevelItem(list()->topLevelItemCount() - 1)->child(0));
  EXPECT_EQ(view().GetCurrentPage(), 5);
  const int all = static_cast<int>(rows().size());
  ASSERT_TRUE(document().Edit("Delete", 0, {DocChange::PageList, 4, 4},
                              [&] { return dkDocDeletePages(document().GetDKDoc(), 5, 5); }));
  EXPECT_TRUE(QTest::qWaitFor([&] { return list()->isEnabled(); }));
  EXPECT_FALSE(rows().contains(kRow));
  document().Undo();
  EXPECT_TRUE(QTest::qWaitFor([&] { return list()->isEnabled() && rows().size() == all; }));

  // Saving keeps the comparison, and pages that are deleted afterwards are still told apart.
  ASSERT_TRUE(document().DoSave());
  ASSERT_TRUE(other());
  QTest::qWait(50);
  // Page 0 lies before the changed line, so the row must keep its text although its page moves
  // from 5 to 4.
  ASSERT_TRUE(document().Edit("Delete", 0, {DocChange::PageList, 0, 0},
                              [&] { return dkDocDeletePages(document().GetDKDoc(), 0, 0); }));
  EXPECT_TRUE(QTest::qWaitFor([&] { return list()->isEnabled(); }));
  EXPECT_TRUE(rows().contains(kRow)) << rows().join('\n').toStdString();

  run(Cmd::CompareVertical);
  EXPECT_TRUE(QTest::qWaitFor([&] { return std::abs(other()->height() - view().height()) <= 1; }));
  // Asking again for the layout already in use ends the comparison, and then there is nothing to
  // refresh.
  run(Cmd::CompareVertical);
  EXPECT_TRUE(QTest::qWaitFor([&] { return !other(); }));
  EXPECT_FALSE(CommandRouter::get().IsEnabled(Cmd::Refresh));
}

TEST_F(Compare, TheListOfDifferencesDoesNotOutliveThem) {
  const QString first = write("longer.pdf", text(10)), second = write("shorter.pdf", text(9));
  ASSERT_TRUE(frame().OpenFile(first));
  answering({choose(second)}, [&] { ASSERT_TRUE(run(Cmd::CompareWithAnotherPDF)); });
  EXPECT_TRUE(frame().GetPane(Cmd::Differences)->isVisible());
  start({first});
  EXPECT_FALSE(frame().GetPane(Cmd::Differences)->isVisible());
  frame().GetPane(Cmd::Differences)->show();  // as after a session that was cut off
  ASSERT_TRUE(frame().OpenFile(second));
  EXPECT_FALSE(frame().GetPane(Cmd::Differences)->isVisible());
}

TEST_F(Compare, FilesBesideEachOtherAreComparedWhenSomebodyOpensTheList) {
  ASSERT_TRUE(frame().OpenFile(write("shown.pdf", text(10))));
  answering({chooseFile(write("beside.pdf", text(9)))}, [&] { ASSERT_TRUE(run(Cmd::CompareWithAnotherFile)); });
  ASSERT_TRUE(other());
  EXPECT_TRUE(rows().isEmpty());
  // Placing a file beside the other does not compare them yet; opening the list does. The missing
  // tenth line then gives one heading and one difference.
  ASSERT_TRUE(run(Cmd::Differences));
  EXPECT_TRUE(QTest::qWaitFor([&] { return rows().size() == 2; })) << rows().join('\n').toStdString();
}

TEST_F(Compare, AFileWrittenAnewIsReadAgain) {
  std::vector<std::string> lines = text(20);
  ASSERT_TRUE(frame().OpenFile(write("open.pdf", lines)));
  const QString same = write("same.pdf", lines);
  // OK on a path that does not exist brings a message, which the first press below answers, and
  // the dialog must stay open for another try. The second press answers the message that both
  // files are the same.
  const auto mistype = [&](QDialog& dialog) {
    choose("/nowhere.pdf")(dialog);
    EXPECT_TRUE(dialog.isVisible());
    choose(same)(dialog);
  };
  answering({mistype, press(QMessageBox::Ok), press(QMessageBox::Ok)}, [&] { run(Cmd::CompareWithAnotherPDF); });
  EXPECT_FALSE(other()) << "they are the same";
  lines[3] = "Something else";
  const QString path = write("other.pdf", lines);
  answering({choose(path)}, [&] { run(Cmd::CompareWithAnotherPDF); });
  ASSERT_TRUE(other());
  EXPECT_EQ(rows().size(), 2);
  run(Cmd::ShowDifferences);
  lines[17] = "And another one";
  write("other.pdf", lines);
  run(Cmd::Refresh);
  EXPECT_EQ(rows().size(), 4) << rows().join('\n').toStdString();
  ASSERT_TRUE(frame().OpenFile(same));
  EXPECT_TRUE(QTest::qWaitFor([&] { return !other(); }));
}

// Two scans are never the same because they have no words.
TEST_F(Compare, PagesWithoutTextAreComparedByTheirLooks) {
  const auto draw = [](const char* name, const char* content) {
    return QString::fromStdString(folder().write(name, PdfBuilder::Page(content).File()));
  };
  const QString square = draw("square.pdf", "20 20 30 30 re f"),
                both = draw("both.pdf", "20 20 30 30 re 84 24 12 12 re f");
  ASSERT_TRUE(frame().OpenFile(both));
  answering({choose(square), press(QMessageBox::Yes)}, [&] { run(Cmd::CompareWithAnotherPDF); });
  ASSERT_TRUE(other());
  // The expression drops the digit right before the percent sign, so 0.72% is read as 0.7% and
  // hundredths do not matter.
  EXPECT_EQ(rows().join("/").remove(QRegularExpression("\\d(?=%)")).toStdString(),
            "Page 1: 0.7% different/Difference 1");
  document().OnCloseDocument();
  EXPECT_TRUE(QTest::qWaitFor([&] { return !other(); }));
  const auto beside = [](QDialog& dialog) {
    dialog.findChild<QRadioButton*>("action.compare")->click();
    dialog.findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Ok)->click();
  };
  answering({beside}, [&] { frame().DropFiles({both, square}); });
  EXPECT_TRUE(other()) << "two files on an empty window";
  start({"/view=CompareVert", both, square});
  ASSERT_TRUE(other());
  EXPECT_TRUE(QTest::qWaitFor([&] { return other()->y() < view().y(); }));
}

TEST_F(Compare, TheSameTextDoesNotMakeFilesTheSame) {
  const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>",
                    words = "BT /F 9 Tf 9 70 Td (Words) Tj ET";
  const auto file = [&](const char* name, const std::string& content) {
    return QString::fromStdString(folder().write(name, PdfBuilder::Page(content, fonts).File()));
  };
  ASSERT_TRUE(frame().OpenFile(file("plain.pdf", words)));
  const QString boxed = file("boxed.pdf", words + " 20 20 30 30 re f");
  // Equal words bring up a question instead of an end. Yes goes on to compare the pages
  // themselves, where the added box counts as one difference.
  answering({choose(boxed),
             [](QDialog& dialog) {
               EXPECT_TRUE(dynamic_cast<QMessageBox&>(dialog).text().contains("The text of both files is the same."));
               press(QMessageBox::Yes)(dialog);
             }},
            [&] { run(Cmd::CompareWithAnotherPDF); });
  ASSERT_TRUE(other());
  EXPECT_EQ(rows().size(), 2);
}

TEST_F(Compare, FieldsTakeDocumentsOnly) {
  CDropPDFEdit field;
  // A drop needs the entering event first. Both events are handled before sendEvent returns, so
  // the data can live on the stack.
  const auto drop = [&field](const QString& path) {
    QMimeData data;
    data.setUrls({QUrl::fromLocalFile(path)});
    QDragEnterEvent enter({5, 5}, Qt::CopyAction, &data, Qt::LeftButton, Qt::NoModifier);
    QApplication::sendEvent(&field, &enter);
    QDropEvent event({5, 5}, Qt::CopyAction, &data, Qt::LeftButton, Qt::NoModifier);
    QApplication::sendEvent(&field, &event);
  };
  const QString file = write("A.PDF", text(3));
  drop(file);
  EXPECT_EQ(field.text(), "A.PDF");
  EXPECT_EQ(field.GetPath(), file);
  // The first file has the right ending but no PDF inside, the second has .pdf only in the middle
  // of its name. Neither may replace the path.
  drop(QString::fromStdString(folder().write("damaged.pdf", "no document")));
  drop(QString::fromStdString(folder().write("a.pdf.txt", "text")));
  EXPECT_EQ(field.GetPath(), file);
  SetDialogStartFolder(file);
  field.setText("b.pdf");
  EXPECT_EQ(field.GetPath(), QFileInfo(file).absolutePath() + "/b.pdf");
}

// Edits on one side, another program's on the other. DOVRA_STEPS has more of them.
TEST_F(Compare, BearsWhateverHappensToBothFiles) {
  constexpr int kUsualSteps = 60;
  // An unset variable reads as 0, so runs without a seed draw the same numbers.
  std::mt19937 random(static_cast<unsigned>(qEnvironmentVariableIntValue("DOVRA_SEED")));
  const auto pick = [&random](int count) { return static_cast<int>(random() % static_cast<unsigned>(count)); };
  const std::vector<std::string> lines = text(60);
  const QString open = write("open.pdf", lines), path = write("other.pdf", text(40));
  // This name hides the method other(), which is therefore called through this below.
  const std::string other = path.toStdString();
  ASSERT_TRUE(frame().OpenFile(open));
  answering({choose(path)}, [&] { run(Cmd::CompareWithAnotherPDF); });
  ASSERT_TRUE(this->other());
  const auto edit = [&](const std::function<int(DKDoc*)>& what) {
    document().Edit("Pages", 0, {DocChange::PageList}, [&] { return what(GetActiveDKDoc()); });
  };
  bool sound = true, above = false;
  const auto restore = [&] {
    std::vector<std::string> more = lines;
    for (int i = pick(5); i >= 0; --i) more[static_cast<std::size_t>(pick(60))] = "Another line " + std::to_string(i);
    write("other.pdf", more);
    sound = true;
  };
  // The variable can only lengthen the test: 500 gives 500 steps, 10 still gives 60.
  const int steps = std::max(kUsualSteps, qEnvironmentVariableIntValue("DOVRA_STEPS"));
  for (int i = 0; i < steps; ++i) {
    const int pages = dkDocGetPageCount(GetActiveDKDoc()), page = pick(pages);
    switch (pick(10)) {
      case 0:
        // At least two pages remain, so pick(pages) is not given 0, by which it could not divide.
        if (pages > 2) edit([&](DKDoc* doc) { return dkDocDeletePages(doc, page, page); });
        break;
      case 1:
        edit([&](DKDoc* doc) { return dkDocInsertBlankPage(doc, page, 600, 800) ? 0 : 1; });
        break;
      case 2:
        edit([&](DKDoc* doc) { return dkDocMovePages(doc, page, page, 0); });
        break;
      case 3:
        document().Undo();
        break;
      case 4:
        document().OnSaveDocument(open);
        break;
      case 5:
        // An earlier step may have removed the file, and file_size throws for a missing one, so it
        // is written before it is cut.
        restore();
        std::filesystem::resize_file(other, std::filesystem::file_size(other) / 3);
        sound = false;
        break;
      case 6:
        std::filesystem::remove(other);
        sound = false;
        break;
      case 7:
        restore();
        break;
      case 8:
        above = !above;
        // The two layouts take turns, because a second CompareVertical in a row would close the
        // view that is checked after each step.
        run(above ? Cmd::CompareVertical : Cmd::CompareHorizontal);
        break;
      default:
        if (!sound) restore();
        run(Cmd::Refresh);
    }
    QTest::qWait(pick(20));
    ASSERT_TRUE(this->other()) << i;
    this->other()->verticalScrollBar()->setValue(pick(3000));
  }
  // What was followed through all this is what a new comparison finds.
  restore();
  // Both lists are made from the same file and the same edited document. The first view has been
  // through all the steps and the second starts afresh, so leftovers of earlier steps would show
  // as unequal rows.
  run(Cmd::Refresh);
  const QStringList found = rows();
  answering({choose(path)}, [&] { run(Cmd::CompareWithAnotherPDF); });
  EXPECT_EQ(rows(), found);
  dkDocSetUnmodified(GetActiveDKDoc());
}
