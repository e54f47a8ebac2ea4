// Scans get text that is found, and give it back on Undo.
#include <QComboBox>
#include <QDeadlineTimer>
#include <QGroupBox>
#include <QLabel>
#include <QPushButton>

#include "corvan2/page/vnkpagetext.h"
#include "dkd/document/dkimagepage.h"
#include "global/vnkfile.h"
#include "rip/ripfile.h"
#include "tests/support/pdfbuilder.h"
#include "tests/windows/editorwindow.h"

class Scans : public EditorWindow {
 protected:
  /// Opens a picture of a page with these words.
  void openScan() {
    const PdfBuilder pdf = PdfBuilder::Page(
        "BT /F 8 Tf 14 TL 20 80 Td (Five judges from Quebec were brown) Tj (A table lay quietly in the "
        "room) ' (while nobody asked for more paper) ' ET",
        "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>");
    std::unique_ptr<DKDoc> printed;
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, printed), 0);
    RipParams params;
    params.page = dkDocGetPage(printed.get(), 0);
    params.scaleX = params.scaleY = 300.0 / 72;
    RipImageFile file;
    file.path = folder().file("scan.png");
    file.dotsPerInch = 300;
    ASSERT_EQ(ripRenderImage(params, file), 0);
    ASSERT_TRUE(frame().OpenFile(QString::fromStdString(file.path)));
  }
  std::string text() { return istrtoUTF8(vnkPageGetText(dkDocGetPage(document().GetDKDoc(), 0)).text); }
};

TEST_F(Scans, TextIsRecognisedAsOneStepAndAskedForBeforeItIsReplaced) {
  openScan();
  const auto recognise = [](QDialog& dialog) {
    auto* language = dialog.findChild<QComboBox*>("language");
    ASSERT_EQ(language->count(), 26);
    language->setCurrentIndex(6);
    Q_EMIT language->activated(6);
    dialog.accept();
  };
  answering({recognise}, [&] { EXPECT_TRUE(run(4726)); });
  EXPECT_NE(text().find("judges from Quebec"), std::string::npos) << text();
  EXPECT_EQ(document().GetUndoName(), "Recognise Text");
  answering({recognise, [](QDialog& dialog) { dialog.findChild<QPushButton*>("choice7")->click(); }},
            [&] { EXPECT_TRUE(run(4726)); });
  EXPECT_TRUE(run(57643));
  EXPECT_EQ(text(), "");
  EXPECT_FALSE(document().CanUndo());
}

TEST_F(Scans, AMissingLanguageIsNamedWithItsPackage) {
  openScan();
  const auto choose = [](QDialog& dialog) {
    auto* language = dialog.findChild<QComboBox*>("language");
    int missing = -1;
    for (int i = 0; i < language->count(); ++i) {
      if (language->itemData(i, Qt::ForegroundRole).isValid()) missing = i;
    }
    ASSERT_GE(missing, 0) << "every language is installed here";
    language->setCurrentIndex(missing);
    Q_EMIT language->activated(missing);
    EXPECT_TRUE(dialog.findChild<QLabel*>("missing")->text().contains("tesseract-ocr-"));
    dialog.reject();
  };
  answering({choose}, [&] { run(4726); });
  EXPECT_FALSE(document().CanUndo());
}

class ScannerWindow : public Scans {
 protected:
  void SetUp() override {
    folder().write("dll.conf", "test\n");
    setenv("SANE_CONFIG_DIR", folder().path().c_str(), 1);
    Scans::SetUp();
  }
  void TearDown() override {
    Scans::TearDown();
    unsetenv("SANE_CONFIG_DIR");
  }
  /// Waits for the scanners, and scans from the feeder, which gives ten sheets, or from the flatbed.
  static std::function<void(QDialog&)> scanFrom(int source) {
    return [source](QDialog& dialog) {
      auto* device = dialog.findChild<QComboBox*>("device");
      for (const QDeadlineTimer patience(10000); device->count() == 0 && !patience.hasExpired();)
        QCoreApplication::processEvents(QEventLoop::AllEvents, 50);
      dialog.findChild<QComboBox*>("source")->setCurrentIndex(source);
      if (auto* box = dialog.findChild<QGroupBox*>("recognise"); box->isChecked()) {
        box->setChecked(false);
        Q_EMIT box->clicked(false);
      }
      dialog.accept();
    };
  }
};

TEST_F(ScannerWindow, StacksBecomeADocumentAndComeBehindEachOther) {
  answering({scanFrom(1), press(QMessageBox::Yes), press(QMessageBox::No)}, [&] { EXPECT_TRUE(run(4727)); });
  ASSERT_TRUE(frame().IsDocumentOpen());
  EXPECT_EQ(document().GetTitle(), "Untitled");
  EXPECT_TRUE(document().IsModified());
  EXPECT_EQ(dkDocGetPageCount(document().GetDKDoc()), 20);

  answering({press(QMessageBox::Discard)},
            [&] { ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("three.pdf", 3)))); });
  const auto atBegin = [](QDialog& dialog) {
    dialog.findChild<QAbstractButton*>("position.first")->click();
    dialog.findChild<QComboBox*>("placement")->setCurrentIndex(1);
    scanFrom(0)(dialog);
  };
  answering({atBegin, press(QMessageBox::Yes), press(QMessageBox::No)}, [&] { EXPECT_TRUE(run(4728)); });
  const std::vector<int> widths = pageWidths();
  ASSERT_EQ(widths.size(), 5u);
  EXPECT_EQ(widths[3], 2);
  EXPECT_TRUE(run(57643));
  EXPECT_EQ(pageWidths(), (std::vector{1, 2, 3})) << "all that was scanned is one step";
}
