// Scans get text that is found, and give it back on Undo.
#include <QComboBox>
#include <QDeadlineTimer>
#include <QGroupBox>
#include <QLabel>
#include <QPushButton>

#include "commandnames.h"
#include "corvan2/page/vnkpagetext.h"
#include "dkd/document/dkimagepage.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dksave.h"
#include "global/vnkfile.h"
#include "rip/ripfile.h"
#include "tests/support/drawnpage.h"
#include "tests/support/pdfbuilder.h"
#include "tests/windows/typingwindow.h"

// Turns pictures of pages into text that can be found and corrected, and takes in sheets from a
// scanner. openScan draws a page of words into a PNG file and opens it, so a test begins with a
// page that has no text. The tests then run recognition through its dialog, read the result with
// text() and compare drawn pages or stored bytes to see what changed. ScannerWindow builds on this
// and uses the test devices of SANE in place of a real scanner.
class Scans : public TypingWindow {
 protected:
  /// Opens a picture of a page with these words.
  void openScan() {
    // Three lines of 8 point text; the ' operator moves down by the 14 set with TL before it shows
    // its string.
    const PdfBuilder pdf = PdfBuilder::Page(
        "BT /F 8 Tf 14 TL 20 80 Td (Five judges from Quebec were brown) Tj (A table lay quietly in the "
        "room) ' (while nobody asked for more paper) ' ET",
        "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>");
    std::unique_ptr<DKDoc> printed;
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, printed), 0);
    RipParams params;
    params.page = dkDocGetPage(printed.get(), 0);
    // Pixels per point: 300 / 72 is about 4.17, so 8 point letters are drawn about 33 pixels high.
    // The 300.0 matters, as whole numbers would give 4.
    params.scaleX = params.scaleY = 300.0 / 72;
    RipImageFile file;
    file.path = folder().file("scan.png");
    // Has to agree with the scale above, so that the picture opens at the size of the page it was
    // drawn from.
    file.dotsPerInch = 300;
    ASSERT_EQ(ripRenderImage(params, file), 0);
    ASSERT_TRUE(frame().OpenFile(QString::fromStdString(file.path)));
  }
  std::string text() { return istrtoUTF8(vnkPageGetText(dkDocGetPage(document().GetDKDoc(), 0)).text); }
  /// What the file has for the page, as it stands there.
  std::string stored() {
    // The bytes are taken as stored, without decoding, so equal results mean that the very same
    // stream is back. Contents must be a single stream here, not an array.
    std::string bytes;
    const DKObj contents = dkDictGet(dkDocGetPage(document().GetDKDoc(), 0)->dict, DKN.Contents);
    EXPECT_EQ(dkStreamGetRaw(contents.asStream(), bytes), 0);
    return bytes;
  }
  static void look(QDialog& dialog, const char* name) {
    if (const char* pictures = std::getenv("DOVRA_PICTURES"))
      dialog.grab().save(QString(pictures) + "/scans-" + name + ".png");
  }
};

TEST_F(Scans, TextIsRecognisedAsOneStepAndAskedForBeforeItIsReplaced) {
  openScan();
  // Taken before recognition, as the state to which Undo must return.
  const std::string before = stored();
  const auto recognise = [](QDialog& dialog) {
    auto* language = dialog.findChild<QComboBox*>("language");
    ASSERT_EQ(language->count(), 26);
    language->setCurrentIndex(6);
    // setCurrentIndex does not send activated, which Qt keeps for choices made by the user, so it
    // is sent by hand.
    Q_EMIT language->activated(6);
    dialog.accept();
  };
  answering({recognise}, [&] { EXPECT_TRUE(run(Cmd::RecogniseText)); });
  EXPECT_NE(text().find("judges from Quebec"), std::string::npos) << text();
  EXPECT_EQ(document().GetUndoName(), "Recognise Text");
  // The page has text by now, so a question follows the dialog. The answer given here adds no
  // step, as the single Undo below shows.
  answering({recognise, [](QDialog& dialog) { dialog.findChild<QPushButton*>("choice7")->click(); }},
            [&] { EXPECT_TRUE(run(Cmd::RecogniseText)); });
  EXPECT_TRUE(run(Cmd::Undo));
  // One Undo leads back to the bare picture, with nothing left to undo.
  EXPECT_EQ(text(), "");
  EXPECT_EQ(stored(), before);
  EXPECT_FALSE(document().CanUndo());
}

TEST_F(Scans, AMissingLanguageIsNamedWithItsPackage) {
  openScan();
  const auto choose = [](QDialog& dialog) {
    auto* language = dialog.findChild<QComboBox*>("language");
    int missing = -1;
    for (int i = 0; i < language->count(); ++i) {
      // Languages that are not installed have a colour of their own in the list, and this is how
      // they are told apart. The last such entry is taken.
      if (language->itemData(i, Qt::ForegroundRole).isValid()) missing = i;
    }
    ASSERT_GE(missing, 0) << "every language is installed here";
    language->setCurrentIndex(missing);
    Q_EMIT language->activated(missing);
    EXPECT_TRUE(dialog.findChild<QLabel*>("missing")->text().contains("tesseract-ocr-"));
    dialog.reject();
  };
  answering({choose}, [&] { run(Cmd::RecogniseText); });
  EXPECT_FALSE(document().CanUndo());
}

// The first letter of a word is wrong: it is corrected by keys, over its picture.
TEST_F(Scans, RecognisedWordsAreCorrectedAndSaved) {
  openScan();
  const auto recognise = [](QDialog& dialog) {
    look(dialog, "recognise");
    // Return has to start recognition, so this also checks which button is the default.
    QTest::keyClick(&dialog, Qt::Key_Return);
  };
  answering({recognise}, [&] { ASSERT_TRUE(run(Cmd::RecogniseText)); });
  ASSERT_NE(text().find("judges from Quebec"), std::string::npos) << text();
  // Drawn after recognition and before the correction, to show later that the correction changed
  // only the text that is found.
  const DrawnPage before(document().GetDKDoc(), 2);
  const auto begin = [](QDialog& dialog) {
    look(dialog, "corrections");
    QTest::keyClick(&dialog, Qt::Key_Return);
  };
  answering({begin}, [&] { ASSERT_TRUE(run(Cmd::StartCorrections)); });
  // Enlarged so that a click can fall between two letters of 8 points.
  view().SetZoom(3, CTalvekSevoView::Custom);
  QTest::qWait(30);
  // The caret stands after the Q, so Backspace removes it and K takes its place: "Kuebec".
  click("Quebec", 1);
  key(Qt::Key_Backspace);
  type("K");
  EXPECT_TRUE(run(Cmd::FinishCorrections));
  EXPECT_NE(text().find("judges from Kuebec were brown"), std::string::npos) << text();
  const std::string path = folder().file("saved.pdf");
  ASSERT_EQ(dkDocSave(document().GetDKDoc(), path), 0);
  std::unique_ptr<DKDoc> saved;
  ASSERT_EQ(dkDocOpen(path, {}, saved), 0);
  // The picture still shows "Quebec": the corrected letter is not drawn, so the pages are alike to
  // the pixel.
  EXPECT_EQ(before.Difference(DrawnPage(saved.get(), 2)), 0);
  const DKPageText words = vnkPageGetText(dkDocGetPage(saved.get(), 0));
  // Exactly one hit means that the word was changed in place and not added a second time.
  EXPECT_EQ(dkPageTextFind(words, {u"Kuebec"}).size(), 1U);
}

// What is typed there is seen: the line gets letters in the place of its picture. It is one step with the letter.
TEST_F(Scans, RecognisedTextIsTypedIntoWhereItIsSeen) {
  openScan();
  answering({[](QDialog& dialog) { QTest::keyClick(&dialog, Qt::Key_Return); }},
            [&] { ASSERT_TRUE(run(Cmd::RecogniseText)); });
  const DrawnPage before(document().GetDKDoc(), 2);
  // The text tool is used here and not the correction mode, which is why the typed letters become
  // visible.
  view().SetToolMode(CTalvekSevoView::TextTool);
  view().SetZoom(3, CTalvekSevoView::Custom);
  QTest::qWait(30);
  // The caret goes after "Que", so typing "kk" gives "Quekkbec".
  click("Quebec", 3);
  type("kk");
  EXPECT_NE(text().find("judges from Quekkbec were brown"), std::string::npos) << text();
  EXPECT_GT(before.Difference(DrawnPage(document().GetDKDoc(), 2)), 100);
  EXPECT_TRUE(run(Cmd::Undo));
  EXPECT_NE(text().find("judges from Quebec were brown"), std::string::npos) << text();
  // A single Undo removes both letters and brings back the picture of the line.
  EXPECT_EQ(before.Difference(DrawnPage(document().GetDKDoc(), 2)), 0);
}

TEST_F(Scans, WithoutAScannerOrItsProgramsTheDialogsSayWhatIsMissing) {
  openScan();
  // A dll.conf without entries names no backend, so SANE finds no devices even where a scanner is
  // connected.
  folder().write("dll.conf", "\n");
  setenv("SANE_CONFIG_DIR", folder().path().c_str(), 1);
  const auto says = [](const char* name, const char* label, const QString& words) {
    // The handler runs after this function has returned, so it keeps copies of its arguments.
    return [=](QDialog& dialog) {
      auto* text = dialog.findChild<QLabel*>(label);
      // The search goes on while the dialog is open, so events are processed until the words
      // appear. After ten seconds the loop gives up and the check below reports the text that is
      // there.
      for (const QDeadlineTimer patience(10000); !text->text().contains(words) && !patience.hasExpired();)
        QCoreApplication::processEvents(QEventLoop::AllEvents, 50);
      look(dialog, name);
      EXPECT_TRUE(text->text().contains(words)) << text->text().toStdString();
      EXPECT_FALSE(dialog.findChild<QPushButton*>("ok")->isEnabled());
      dialog.reject();
    };
  };
  answering({says("no-scanner", "search", "No Scanning Devices found")}, [&] { run(Cmd::CreatePDFFromScanner); });
  // Copied into a string, because the pointer from getenv may no longer hold the old value after
  // setenv.
  const std::string path = std::getenv("PATH");
  // The test folder holds none of the programs, so they count as not installed. PATH belongs to
  // the whole process and has to be restored below.
  setenv("PATH", folder().path().c_str(), 1);
  answering({says("no-scanimage", "search", "sane-utils")}, [&] { run(Cmd::InsertFromScanner); });
  answering({says("no-tesseract", "missing", "tesseract-ocr")}, [&] { run(Cmd::RecogniseText); });
  setenv("PATH", path.c_str(), 1);
  unsetenv("SANE_CONFIG_DIR");
}

// Makes the test backend of SANE the only one, so that scans run without hardware and give a known
// number of sheets.
class ScannerWindow : public Scans {
 protected:
  void SetUp() override {
    // The configuration must be in place before the base class sets up, so that a search for
    // devices can find nothing else.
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
        // setChecked does not send clicked, so the signal is sent by hand for code that listens to
        // the user's choice. Scans then come in without recognition.
        box->setChecked(false);
        Q_EMIT box->clicked(false);
      }
      dialog.accept();
    };
  }
};

TEST_F(ScannerWindow, StacksBecomeADocumentAndComeBehindEachOther) {
  // Yes asks for another stack with the same settings and No ends the scanning, so the feeder
  // gives 10 + 10 = 20 pages.
  answering({scanFrom(1), press(QMessageBox::Yes), press(QMessageBox::No)},
            [&] { EXPECT_TRUE(run(Cmd::CreatePDFFromScanner)); });
  ASSERT_TRUE(frame().IsDocumentOpen());
  EXPECT_EQ(document().GetTitle(), "Untitled");
  EXPECT_TRUE(document().IsModified());
  EXPECT_EQ(dkDocGetPageCount(document().GetDKDoc()), 20);

  // The scanned document was never saved, so opening another file first asks what to do with it.
  answering({press(QMessageBox::Discard)},
            [&] { ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("three.pdf", 3)))); });
  const auto atBegin = [](QDialog& dialog) {
    dialog.findChild<QAbstractButton*>("position.first")->click();
    dialog.findChild<QComboBox*>("placement")->setCurrentIndex(1);
    // Comes last, because it accepts the dialog.
    scanFrom(0)(dialog);
  };
  answering({atBegin, press(QMessageBox::Yes), press(QMessageBox::No)},
            [&] { EXPECT_TRUE(run(Cmd::InsertFromScanner)); });
  const std::vector<int> widths = pageWidths();
  ASSERT_EQ(widths.size(), 5u);
  // The two scans went behind the first page: widths 1, scan, scan, 2, 3. Index 3 therefore holds
  // the old second page.
  EXPECT_EQ(widths[3], 2);
  EXPECT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(pageWidths(), (std::vector{1, 2, 3})) << "all that was scanned is one step";
}
