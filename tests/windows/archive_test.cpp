// File > Save As Other > PDF/A in the window.
#include <QPlainTextEdit>
#include <QPushButton>
#include <QTest>

#include "commandnames.h"
#include "dkd/save/dkpdfa.h"
#include "dkd/security/dkprotection.h"
#include "dkd/security/dksecurity.h"
#include "global/vnkfile.h"
#include "tests/support/pdfbuilder.h"
#include "tests/windows/editorwindow.h"

using Archive = EditorWindow;

// Checks saving as PDF/A from two sides. The first test runs the window's command on an edited
// document with scripted dialog answers, then shows that the open document keeps its path, its
// unsaved edit and its level, while the written copy has the new title and level A2b. The second
// makes an archive with the engine, opens it in the window and compares the bytes of what the
// window saves before and after an edit.
TEST_F(Archive, SavesACopyAndLeavesTheDocumentAsItIs) {
  PdfBuilder pdf = PdfBuilder::Page("BT /F 12 Tf 20 20 Td (Words) Tj ET");
  // The catalog gets a JavaScript name tree, so that the dialog has scripts to report; the answer
  // below waits for that very sentence.
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/Names<</JavaScript<<>>>>>>");
  const std::string path = folder().write("report.pdf", pdf.File());
  ASSERT_TRUE(document().OnOpenDocument(QString::fromStdString(path)));
  ASSERT_TRUE(document().Edit("Title", 0, {DocChange::Facts}, [&] {
    dkDocSetInfo(GetActiveDKDoc(), "Title", u"New");
    return 0;
  }));
  const QString copy = QString::fromStdString(folder().file("report-pdfa.pdf"));
  const auto choose = [](QDialog& dialog) {
    auto* changes = dialog.findChild<QPlainTextEdit*>();
    // The list of changes may be filled after the dialog has opened, so the answer keeps the event
    // loop running until the text is there.
    EXPECT_TRUE(QTest::qWaitFor([&] { return changes->toPlainText().contains("Scripts are left out."); }));
    dialog.findChild<QAbstractButton*>("level.2")->click();
    dialog.accept();
  };
  answering({choose, chooseFile(copy)}, [&] { EXPECT_TRUE(run(Cmd::SavePDFA)); });
  EXPECT_TRUE(document().IsModified());
  EXPECT_EQ(document().GetPathName().toStdString(), path);
  EXPECT_EQ(dkDocGetPDFALevel(GetActiveDKDoc()), DKPDFALevel::None);
  std::unique_ptr<DKDoc> saved;
  ASSERT_EQ(dkDocOpen(copy.toStdString(), {}, saved), 0);
  EXPECT_EQ(dkDocGetPDFALevel(saved.get()), DKPDFALevel::A2b);
  EXPECT_EQ(dkDocGetInfo(saved.get(), "Title"), u"New");
  dkDocSetUnmodified(GetActiveDKDoc());
}

TEST_F(Archive, SavesWhatNobodyEditedToTheByte) {
  const std::string plain = folder().write("a.pdf", PdfBuilder::Page("BT /F 12 Tf 20 20 Td (Words) Tj ET").File());
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpen(plain, {}, doc), 0);
  const std::string path = folder().file("archive.pdf"), copy = folder().file("copy.pdf");
  std::vector<DKPDFAChange> changes;
  ASSERT_EQ(dkDocSavePDFA(doc.get(), path, DKPDFALevel::A2b, changes, nullptr, {}), 0);
  const auto bytesOf = [](const std::string& file) {
    std::string bytes;
    EXPECT_EQ(vnkReadFile(file, bytes), 0);
    return bytes;
  };
  ASSERT_TRUE(document().OnOpenDocument(QString::fromStdString(path)));
  ASSERT_TRUE(document().OnSaveDocument(QString::fromStdString(copy)));
  // Nothing may be renewed while nothing was edited; one new title is enough to make the files
  // differ below.
  EXPECT_EQ(bytesOf(copy), bytesOf(path));
  ASSERT_TRUE(document().Edit("Title", 0, {DocChange::Facts}, [&] {
    dkDocSetInfo(GetActiveDKDoc(), "Title", u"New");
    return 0;
  }));
  ASSERT_TRUE(document().OnSaveDocument(QString::fromStdString(copy)));
  EXPECT_NE(bytesOf(copy), bytesOf(path));
  EXPECT_EQ(dkDocGetPDFALevel(GetActiveDKDoc()), DKPDFALevel::A2b);
}
