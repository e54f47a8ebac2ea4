// Pictures as documents: they show what their files hold.
#include <QCheckBox>
#include <QClipboard>
#include <QComboBox>
#include <QDir>
#include <QDoubleSpinBox>
#include <QImage>
#include <QLineEdit>
#include <QPushButton>
#include <QTabWidget>
#include <QTest>
#include <QTreeWidget>

#include "commandnames.h"
#include "dkd/content/dkimageinfo.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/file/dkstream.h"
#include "editor/export/exportformatdlg.h"
#include "editor/export/pageexport.h"
#include "editor/pages/joinfilesdlg.h"
#include "global/vnkfile.h"
#include "global/vnkimagein.h"
#include "global/vnkprogress.h"
#include "platform/profile.h"
#include "rip/rip.h"
#include "tests/support/pdfbuilder.h"
#include "tests/windows/editorwindow.h"
#include "utils/prefs.h"

namespace {

// Renders the page from the document itself, so the answer doesn't depend on zoom, scrolling or
// what the view has drawn so far. Pages count from 0. A pixel is a point here, and y runs down
// from the top, against the direction of PDF coordinates.
QColor colourAt(DKDoc* doc, int page, double x, double y) {
  RipParams params;
  params.page = dkDocGetPage(doc, page);
  std::unique_ptr<RipSurface> surface;
  EXPECT_EQ(ripRender(params, surface), 0);
  const std::uint8_t* pixel = surface->at(static_cast<int>(x), static_cast<int>(y));
  return {pixel[0], pixel[1], pixel[2]};
}

// Red above green; the lower half lets the paper through when the format knows opacity.
QString picture(const TempFolder& folder, const char* name, int width, int height) {
  // Goes by the last letters of the name as they are written, and save picks the file format by
  // the suffix too.
  const bool opacity = QString(name).endsWith("png");
  QImage image(width, height, opacity ? QImage::Format_ARGB32 : QImage::Format_RGB32);
  // The green of a PNG has no opacity. On a page the white paper is seen there, while the other
  // formats show the green.
  image.fill(opacity ? QColor(0, 255, 0, 0) : QColor(0, 255, 0));
  for (int y = 0; y < height / 2; ++y) {
    for (int x = 0; x < width; ++x) image.setPixelColor(x, y, Qt::red);
  }
  const QString path = QString::fromStdString(folder.file(name));
  // The highest quality keeps the colours of a JPEG near enough for isNear.
  EXPECT_TRUE(image.save(path, nullptr, 100));
  return path;
}

// Adds up the differences of the three channels. The small errors of JPEG stay below 30, while red
// and green are 510 apart and white and red as well.
bool isNear(const QColor& a, const QColor& b) {
  return std::abs(a.red() - b.red()) + std::abs(a.green() - b.green()) + std::abs(a.blue() - b.blue()) < 30;
}

}  // namespace

class Images : public EditorWindow {};

TEST_F(Images, APictureBecomesThePageOfANewDocument) {
  const struct {
    const char* name;
    QColor below;
  } cases[] = {{"photo.jpg", Qt::green}, {"drawing.png", Qt::white}, {"old.BMP", Qt::green}};
  for (const auto& each : cases) {
    // 1188 pixels become 594 points and 400 become 200. Red therefore ends at 100 from the top,
    // and the heights 50 and 150 lie in the middle of the two halves.
    ASSERT_TRUE(frame().OpenFile(picture(folder(), each.name, 1188, 400)));
    EXPECT_EQ(document().GetTitle(), "Untitled") << each.name;
    // Without its last three letters "photo.jpg" is "photo.", hence the dot that is added on the
    // left side.
    EXPECT_EQ(document().GetBaseName() + '.', QString(each.name).chopped(3));
    EXPECT_FALSE(document().IsModified());
    DKDoc* doc = document().GetDKDoc();
    ASSERT_EQ(dkDocGetPageCount(doc), 1);
    // At half its size it is as wide as paper.
    EXPECT_TRUE(isNear(colourAt(doc, 0, 297, 50), Qt::red)) << each.name;
    EXPECT_TRUE(isNear(colourAt(doc, 0, 297, 150), each.below)) << each.name;
    EXPECT_EQ(dkPageGetShownHeight(dkDocGetPage(doc, 0)), 200);
  }
  // A file that is a picture by name only. The message has to say which one it was, and the
  // document opened last must not be closed for it.
  const std::string broken = folder().write("broken.png", "no picture");
  const QString message = messageOf([&] { EXPECT_FALSE(frame().OpenFile(QString::fromStdString(broken))); });
  EXPECT_TRUE(message.contains("broken.png")) << message.toStdString();
  EXPECT_TRUE(frame().IsDocumentOpen()) << "what was open stays";
}

TEST_F(Images, PicturesAndDocumentsAreJoined) {
  const QString pages = QString::fromStdString(pagesFile("joined-with.pdf", 2));
  const QString target = QString::fromStdString(folder().file("album.pdf"));
  VNKProgress progress(100);
  // One page for the picture and two of the document make three. That the first one is red shows
  // the order of the list was kept.
  ASSERT_EQ(joinFiles({picture(folder(), "first.jpg", 100, 100), pages}, target, progress), 0);
  ASSERT_TRUE(frame().OpenFile(target));
  EXPECT_EQ(dkDocGetPageCount(document().GetDKDoc()), 3);
  EXPECT_TRUE(isNear(colourAt(document().GetDKDoc(), 0, 50, 20), Qt::red));
}

TEST_F(Images, PagesAreExportedAsPicturesAndText) {
  const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
  PdfBuilder pdf = PdfBuilder::Page("1 0 0 rg 0 0 200 50 re f BT 0 g /F 10 Tf 10 70 Td (Words) Tj ET", fonts);
  // Object 2 is the tree of pages and is replaced to name a second page, which becomes object 5 as
  // it is added next. Both pages take their size from the tree.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 100]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R>>");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("report.pdf", pdf.File()))));
  // Answers the export dialog with fixed choices, as it may open with what was used last. The
  // first resolution gives one pixel a point, so a page of 200 by 100 points has as many pixels.
  const auto pick = [](const char* format) {
    return [=](QDialog& dialog) {
      dialog.findChild<QComboBox*>("format")->setCurrentText(format);
      dialog.findChild<QComboBox*>("depth")->setCurrentIndex(3);
      dialog.findChild<QComboBox*>("resolution")->setCurrentIndex(0);
      dialog.accept();
    };
  };
  const auto choose = [&](const char* name) { return chooseFile(QString::fromStdString(folder().file(name))); };
  const std::string pictures = folder().file("pictures");
  // Single pictures go into a folder, one file a page, numbered from 001. The folder has to be
  // there before it can be chosen.
  QDir().mkpath(QString::fromStdString(pictures));
  answering({pick("PNG"), choose("pictures")}, [&] { EXPECT_TRUE(run(Cmd::ExportPages)); });
  const QImage first(QString::fromStdString(pictures + "/report-001.png"));
  ASSERT_EQ(first.size(), QSize(200, 100));
  // The rectangle covers the lower half of the page. From the top that is 50 to 100, so 90 is
  // inside.
  EXPECT_TRUE(isNear(first.pixelColor(100, 90), Qt::red));
  EXPECT_TRUE(vnkFileExists(pictures + "/report-002.png"));

  answering({pick("TIFF (multipage)"), choose("both.tif")}, [&] { EXPECT_TRUE(run(Cmd::ExportPages)); });
  VNKImage image;
  ASSERT_EQ(vnkImageRead(folder().file("both.tif"), image), 0);
  EXPECT_EQ(image.width, 200);

  // The name is chosen without a suffix, and the export adds the one of the format.
  answering({pick("Plain Text"), choose("words")}, [&] { EXPECT_TRUE(run(Cmd::ExportPages)); });
  // The second page is empty and adds nothing to the text.
  EXPECT_EQ(readWholeFile(folder().file("words.txt")), "Words\n\n");
}

TEST_F(Images, WhatAFormatCanHaveIsChosenBesideIt) {
  const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
  PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf 10 70 Td (Words) Tj ET", fonts);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 100]>>");
  // The second page has the contents of the first, so the words appear twice and the break between
  // them can be seen.
  pdf.Add("<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + fonts + ">>>>");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("report.pdf", pdf.File()))));
  // The settings chosen below outlive the dialog. They are put back before the result is compared,
  // so that later tests find them unchanged.
  const TalvekPreferences before = GetTalvekPreferences();
  const auto choose = [](QDialog& dialog) {
    dialog.findChild<QComboBox*>("format")->setCurrentText("Plain Text");
    // The last entry is a format without settings, so the button has to be off. Going up again by
    // key until the old entry is reached has to bring it back.
    QTest::keyClick(dialog.findChild<QComboBox*>("format"), Qt::Key_End);  // pictures have nothing of it
    EXPECT_FALSE(dialog.findChild<QAbstractButton*>("settings")->isEnabled());
    while (dialog.findChild<QComboBox*>("format")->currentText() != u"Plain Text")
      QTest::keyClick(dialog.findChild<QComboBox*>("format"), Qt::Key_Up);
    // The settings open in a dialog of their own while this one is still there. It is answered by
    // the next function in the list, and the export dialog is accepted afterwards.
    dialog.findChild<QAbstractButton*>("settings")->click();
    dialog.accept();
  };
  const auto change = [](QDialog& dialog) {
    auto* pages = dialog.findChild<QTabWidget*>("pages");
    constexpr int kText = 1, kWeb = 3;
    EXPECT_FALSE(pages->isTabVisible(kWeb));
    pages->setCurrentIndex(0);
    // The first step goes from the first page to the second. The next one comes back to the first,
    // as the pages after it are hidden for plain text.
    for (const int page : {kText, 0}) {  // keys pass what isn't there
      QTest::keyClick(pages, Qt::Key_Tab, Qt::ControlModifier);
      EXPECT_EQ(pages->currentIndex(), page);
    }
    pages->setCurrentIndex(kText);
    QTest::keyClicks(dialog.findChild<QWidget*>("pageBreakText"), "=");
    dialog.accept();
  };
  answering({choose, change, chooseFile(QString::fromStdString(folder().file("parted.txt")))},
            [&] { EXPECT_TRUE(run(Cmd::ExportPages)); });
  GetTalvekPreferences() = before;
  // The sign stands between the two pages and not after the last one.
  EXPECT_EQ(readWholeFile(folder().file("parted.txt")), "Words\n\n=Words\n\n");
}

TEST_F(Images, ADocumentBecomesAWordFileByTwoKeys) {
  const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
  const PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf 10 70 Td (Words) Tj ET", fonts);
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("report.pdf", pdf.File()))));
  // With a remembered format the dialog would open on that one, and the result would depend on
  // tests that ran before.
  profile().remove("Export/Format");  // nobody has chosen anything yet
  const auto pressReturn = [](QDialog& dialog) { QTest::keyClick(&dialog, Qt::Key_Return); };
  // The first Return takes the format that is offered and the second the file name, which is made
  // from that of the document.
  answering({pressReturn, pressReturn}, [&] { EXPECT_TRUE(run(Cmd::ExportPages)); });
  EXPECT_TRUE(vnkFileExists(folder().file("report.docx")));
}

TEST_F(Images, FilesOfSomePagesSayWhich) {
  PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf 10 70 Td (Words) Tj ET",
                                    "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R 6 0 R]/Count 3/MediaBox[0 0 200 100]>>");
  // Both new pages use the contents of the first one. They become objects 5 and 6, as the tree
  // above expects.
  for (int i = 0; i < 2; ++i) pdf.Add("<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources 3 0 R>>");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("report.pdf", pdf.File()))));
  profile().remove("Export/Format");
  const auto pressReturn = [](QDialog& dialog) { QTest::keyClick(&dialog, Qt::Key_Return); };
  answering({fill({{"from", 2}, {"to", 3}}), pressReturn}, [&] { EXPECT_TRUE(run(Cmd::ExportPages)); });
  // The numbers count from 1 as in the dialog and have three digits, like those of single
  // pictures.
  EXPECT_TRUE(vnkFileExists(folder().file("report-002-003.docx")));
}

TEST(ExportSummary, SaysAllThatIsSet) {
  // Begins with the default settings and applies the changes by name. A name that isn't known
  // fails the test, so a misspelled one can't pass as a default. The kind has to exist, as it is
  // used without a check.
  const auto summaryOf = [](const char* kind, const std::vector<std::pair<const char*, const char*>>& changes) {
    ExportSettings settings;
    for (const auto& [key, value] : changes) EXPECT_TRUE(exportSetSetting(settings, key, value)) << key;
    return GetExportSummary(*exportFindKind(kind), settings).toStdString();
  };
  EXPECT_EQ(summaryOf("docx", {}), "Microsoft Word, hyperlinks.");
  // The part on text and the part on pictures are joined by a plus. In the next case the text is
  // switched off, so its part goes together with the plus, and the height that was not set appears
  // as a star.
  EXPECT_EQ(summaryOf("HTML 4", {{"File Per Page", "1"}, {"Image Format", "5"}, {"Scale Mode", "4"}}),
            "HTML 4, create file for every page/article, hyperlinks, bookmarks, page to page links + PNG, artwork "
            "included, resampled to 100 dpi.");
  EXPECT_EQ(summaryOf("HTML 4", {{"Output Text", "0"}, {"Scale Mode", "2"}, {"XScale", "200"}, {"Render Depth", "3"}}),
            "JPEG, artwork included, max size 200,* pixels, greyscale rendering.");
  // Without illustrations the words about artwork are left out, while the scale is still told.
  EXPECT_EQ(summaryOf("rtf", {{"Scale Mode", "3"}, {"XScale", "50"}, {"YScale", "40"}, {"Illustrations", "0"}}),
            "Rich Text, hyperlinks + images, scaled by 50%,40%.");
}

TEST_F(Images, SelectedImagesAreExtractedAndNamed) {
  // The JPEG has to come back with equal pixels too, which shows that it was not compressed a
  // second time with loss.
  for (const char* name : {"stored.jpg", "stored.png"}) {
    const QString original = picture(folder(), name, 80, 60);
    ASSERT_TRUE(frame().OpenFile(original));
    view().SetToolMode(CTalvekSevoView::ObjectTool);
    ASSERT_TRUE(run(Cmd::SelectAll));
    const std::string copy = folder().file(std::string("copy-") + name);
    const auto choose = chooseFile(QString::fromStdString(copy));
    answering({choose}, [&] { EXPECT_TRUE(run(Cmd::ExtractToFile)); });
    const QImage before(original), after(QString::fromStdString(copy));
    // In the lower half of the PNG the green has an opacity of 0. Multiplied by it the hidden
    // colour becomes 0 in both pictures, so a difference that can't be seen doesn't count.
    EXPECT_EQ(after.convertToFormat(QImage::Format_ARGB32_Premultiplied),
              before.convertToFormat(QImage::Format_ARGB32_Premultiplied))
        << name;
  }
  // Taking images out leaves the document as it was. The name given below is a change to it.
  EXPECT_FALSE(document().IsModified());
  const auto name = [](QDialog& dialog) {
    dialog.findChild<QLineEdit*>("name")->setText("logo");
    dialog.accept();
  };
  // Works on what is still selected in the document opened last, the PNG.
  answering({name}, [&] { EXPECT_TRUE(run(Cmd::TagProperties)); });
  EXPECT_TRUE(document().IsModified());
  const auto check = [](QDialog& dialog) {
    const auto* list = dialog.findChild<QTreeWidget*>("properties");
    EXPECT_EQ(list->topLevelItem(0)->text(1), "80 x 60");
    // Searches the second column, where the values are. The first one has their labels.
    EXPECT_FALSE(list->findItems("logo", Qt::MatchExactly, 1).isEmpty());
    dialog.reject();
  };
  answering({check}, [&] { EXPECT_TRUE(run(Cmd::ImageProperties)); });
}

TEST_F(Images, PicturesArePutOnAPageAndReplaced) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("plain.pdf", 2))));
  // The whole page is in sight, so the middle of the view is also the middle of the page, where
  // the picture goes.
  view().SetZoom(1, CTalvekSevoView::FitPage);
  view().GoToPageIndex(1);  // 200 by 500 points
  const auto choose = [&](const char* name, int width, int height) {
    return chooseFile(picture(folder(), name, width, height));
  };
  // 400 by 200 pixels are too wide for this page and become 200 by 100 points. In the middle they
  // reach from 200 to 300, red down to 250 and green below, so 190 is still paper.
  answering({choose("wide.bmp", 400, 200)}, [&] { EXPECT_TRUE(run(Cmd::InsertImage)); });
  DKDoc* doc = document().GetDKDoc();
  EXPECT_TRUE(isNear(colourAt(doc, 1, 100, 210), Qt::red)) << "half its size, in the middle";
  EXPECT_TRUE(isNear(colourAt(doc, 1, 100, 290), Qt::green));
  EXPECT_TRUE(isNear(colourAt(doc, 1, 100, 190), Qt::white));
  // 10 by 20 pixels have to fit into the old place of 200 by 100 points. The height decides: the
  // picture is 50 by 100 and reaches from 75 to 125 across, so at 20 the paper is seen again.
  answering({choose("high.bmp", 10, 20)}, [&] { EXPECT_TRUE(run(Cmd::ReplaceExisting)); });
  EXPECT_TRUE(isNear(colourAt(doc, 1, 100, 210), Qt::red)) << "it fills the height of the old one";
  EXPECT_TRUE(isNear(colourAt(doc, 1, 20, 210), Qt::white)) << "and keeps its proportions";
  const std::string saved = folder().file("with-picture.pdf");
  ASSERT_TRUE(document().OnSaveDocument(QString::fromStdString(saved)));
  EXPECT_TRUE(isNear(colourAt(document().GetDKDoc(), 1, 100, 290), Qt::green));
}

TEST_F(Images, DroppedPicturesLieWhereTheyFell) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("drops.pdf", 4))));
  view().SetZoom(1, CTalvekSevoView::FitPage);
  view().GoToPageIndex(3);  // 400 by 500 points
  const QStringList files{picture(folder(), "one.bmp", 40, 20), picture(folder(), "two.bmp", 40, 20)};
  // Takes page coordinates, which count from the bottom, while colourOf counts from the top. On
  // this page of 500 points the height 100 here is 400 there.
  const auto at = [&](double x, double y) { return view().PageRectToClient(3, QRectF(x, y, 0, 0)).topLeft(); };
  const auto colourOf = [&](double x, double y) { return colourAt(document().GetDKDoc(), 3, x, y); };
  // Small pictures keep one point a pixel. 40 by 20 around the mouse reach from 390 to 410 from
  // the top, with the change from red to green at 400.
  frame().DropFiles({files[0]}, at(300, 100));
  EXPECT_TRUE(isNear(colourOf(300, 395), Qt::red));
  EXPECT_TRUE(isNear(colourOf(300, 405), Qt::green));
  EXPECT_TRUE(CommandRouter::get().IsEnabled(Cmd::ReplaceExisting)) << "it is selected";
  // Around 399 the picture would stick out to 419. It is moved in and ends at the edge of 400, so
  // 398 is covered.
  frame().DropFiles(files, at(399, 400));
  EXPECT_TRUE(isNear(colourOf(398, 95), Qt::red)) << "whole on the page";
  // Two files were dropped and one step takes both away. The picture that was dropped before them
  // has to stay.
  EXPECT_TRUE(run(Cmd::Undo));
  EXPECT_TRUE(isNear(colourOf(398, 95), Qt::white)) << "one step for both";
  EXPECT_TRUE(isNear(colourOf(300, 395), Qt::red));
  // A dropped PDF may be used in more than one way, so a dialog asks, and placing it is chosen
  // here.
  const auto place = [&](QDialog& dialog) {
    dialog.findChild<QAbstractButton*>("action.place")->click();
    dialog.accept();
  };
  PdfBuilder pdf = PdfBuilder::Page("0 0 1 rg 0 0 200 200 re f");
  answering({place}, [&] { frame().DropFiles({QString::fromStdString(folder().write("blue.pdf", pdf.File()))}); });
  EXPECT_TRUE(isNear(colourOf(200, 250), Qt::blue));
}

TEST_F(Images, PicturesInFormsAreFoundAndReplaced) {
  // The page draws a form and the form draws the image, so what is selected on the page is not the
  // image itself. The commands have to look for it inside.
  PdfBuilder pdf = PdfBuilder::Page("/Fm Do", "/XObject<</Fm 5 0 R>>");
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 200 100]/Resources<</XObject<</I 6 0 R>>>>",
                "q 60 0 0 60 20 20 cm /I Do Q");
  pdf.AddStream(
      "/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceRGB/Filter/ASCIIHexDecode"
      "/OPI<</2.0<</Type/OPI/Version 2.0/F(press.tif)/Tags[7(x)]>>>>",
      "0000FF>");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("form.pdf", pdf.File()))));
  ASSERT_TRUE(run(Cmd::ObjectTool));
  ASSERT_TRUE(run(Cmd::SelectAll));
  const auto look = [](QDialog& dialog) {
    const auto* list = dialog.findChild<QTreeWidget*>("properties");
    EXPECT_EQ(list->topLevelItem(0)->text(1), "1 x 1");
    EXPECT_FALSE(list->findItems("press.tif", Qt::MatchExactly, 1).isEmpty());
    // The indent is part of the label: the entry is shown as belonging to the one above it.
    EXPECT_EQ(list->findItems("    Tags", Qt::MatchExactly).size(), 1);
    dialog.reject();
  };
  answering({look}, [&] { EXPECT_TRUE(run(Cmd::ImageProperties)); });
  const QString path = picture(folder(), "inner.bmp", 20, 20);
  const auto choose = chooseFile(path);
  // The second round shows that the form is still selected and that its image, by now a new one,
  // is found again.
  for (int i = 0; i < 2; ++i) {
    answering({choose}, [&] { EXPECT_TRUE(run(Cmd::ReplaceExisting)) << "the form stays selected"; });
    EXPECT_TRUE(isNear(colourAt(document().GetDKDoc(), 0, 50, 30), Qt::red));
  }
  // The new picture has to be in the saved document too, and not only in what is shown.
  ASSERT_TRUE(document().DoSave());
  EXPECT_TRUE(isNear(colourAt(document().GetDKDoc(), 0, 50, 30), Qt::red));
}

TEST_F(Images, ThePictureThatFillsAShapeIsSaved) {
  // The selected object is a rectangle whose fill is a pattern, and the image is among the
  // resources of that pattern. The page itself never draws it.
  PdfBuilder pdf = PdfBuilder::Page("/Pattern cs /P scn 20 20 60 60 re f", "/Pattern<</P 5 0 R>>");
  pdf.AddStream(
      "/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 60 60]/XStep 60/YStep 60/Resources<</XObject"
      "<</I 6 0 R>>>>",
      "q 60 0 0 60 0 0 cm /I Do Q");
  // Two pixels, blue and then red. They differ so that the size, the order and the channels can be
  // checked in the saved file.
  pdf.AddStream("/Subtype/Image/Width 2/Height 1/BitsPerComponent 8/ColorSpace/DeviceRGB/Filter/ASCIIHexDecode",
                "0000FFFF0000>");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("filled.pdf", pdf.File()))));
  ASSERT_TRUE(run(Cmd::ObjectTool));
  ASSERT_TRUE(run(Cmd::SelectAll));
  const QString path = QString::fromStdString(folder().file("filling.png"));
  const auto choose = chooseFile(path);
  answering({choose}, [&] { EXPECT_TRUE(run(Cmd::ExtractToFile)); });
  const QImage saved(path);
  ASSERT_EQ(saved.size(), QSize(2, 1));
  EXPECT_EQ(saved.pixelColor(1, 0), QColor(Qt::red));
}

TEST_F(Images, ACopiedPictureIsPasted) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("pasted.pdf", 1))));
  QImage image(40, 20, QImage::Format_RGB32);
  image.fill(Qt::red);
  QApplication::clipboard()->setImage(image);
  // The page is 100 by 500 points and the picture 40 by 20, so it reaches from 240 to 260 in the
  // middle, and 270 is paper.
  ASSERT_TRUE(run(Cmd::Paste));
  EXPECT_TRUE(isNear(colourAt(document().GetDKDoc(), 0, 50, 250), Qt::red)) << "in the middle";
  EXPECT_TRUE(isNear(colourAt(document().GetDKDoc(), 0, 50, 270), Qt::white));
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_TRUE(isNear(colourAt(document().GetDKDoc(), 0, 50, 250), Qt::white));
}

TEST_F(Images, ImagesAreResampledWhereThatMakesThemSmaller) {
  ASSERT_TRUE(frame().OpenFile(picture(folder(), "large.bmp", 1188, 1000)));
  // Reads the page anew at each call, as the resampled image and the one that Undo brings back
  // need not be the same object.
  const auto lengthOf = [&] { return dkPageGetImageArray(view().GetCurrentDKPage(), false).at(0)->stream->length; };
  const auto before = lengthOf();
  const auto choose = [](QDialog& dialog) {
    // 1188 pixels on 594 points are 144 to the inch. At a limit of 36 a quarter of them is left,
    // which makes 297.
    dialog.findChild<QDoubleSpinBox*>("colourLimit")->setValue(36);
    dialog.findChild<QComboBox*>("colourFormat")->setCurrentIndex(1);
    dialog.accept();
  };
  answering({choose, press(QMessageBox::Ok)}, [&] { EXPECT_TRUE(run(Cmd::Resample)); });
  DKDoc* doc = document().GetDKDoc();
  const DKImage* image = dkPageGetImageArray(view().GetCurrentDKPage(), false).at(0);
  DKImageInfo info;
  ASSERT_TRUE(dkImageGetInfo(doc, image, info));
  EXPECT_EQ(info.columns, 297) << "half a pixel a point";
  EXPECT_LT(lengthOf(), before);
  // The page is 500 points high. Red has to end at 250 as before, though there are fewer pixels.
  EXPECT_TRUE(isNear(colourAt(doc, 0, 297, 100), Qt::red));
  EXPECT_TRUE(isNear(colourAt(doc, 0, 297, 400), Qt::green));
  EXPECT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(lengthOf(), before);
}

TEST_F(Images, ASmallerCopyLeavesTheOpenDocumentAsItIs) {
  ASSERT_TRUE(frame().OpenFile(picture(folder(), "scan.bmp", 1188, 1000)));
  const QString original = QString::fromStdString(folder().file("scan.pdf")),
                small = QString::fromStdString(folder().file("scan-small.pdf"));
  // The picture has to become a PDF with a path first, as a copy is compared with its file and
  // named after it.
  ASSERT_TRUE(document().OnSaveDocument(original));
  const std::string before = readWholeFile(original.toStdString());
  const auto choose = [](QDialog& dialog) {
    dialog.findChild<QDoubleSpinBox*>("colourLimit")->setValue(36);
    dialog.accept();
  };
  // Accepts the name that the file dialog offers, which is that of the document with "-small"
  // added.
  const auto takeProposed = [](QDialog& dialog) { dialog.accept(); };
  answering({choose, takeProposed}, [&] { EXPECT_TRUE(run(Cmd::ReducedSize)); });
  EXPECT_FALSE(document().IsModified());
  EXPECT_EQ(document().GetPathName(), original);
  // The file is compared byte for byte, so that not even an equal document written anew would
  // pass.
  EXPECT_EQ(readWholeFile(original.toStdString()), before);
  std::unique_ptr<DKDoc> copy;
  // The copy is opened on its own, beside the document in the window, to see that the limit was
  // applied to it.
  ASSERT_EQ(dkDocOpen(small.toStdString(), {}, copy), 0);
  DKImageInfo info;
  ASSERT_TRUE(dkImageGetInfo(copy.get(), dkPageGetImageArray(dkDocGetPage(copy.get(), 0), false).at(0), info));
  EXPECT_EQ(info.columns, 297);
  // The copy can't take the document's own place.
  ASSERT_TRUE(QFile::remove(small));  // else it is proposed again, and marked in the list
  // After the limit the document's own path is chosen and its replacement confirmed. The message
  // that follows is acknowledged, and the last function turns down the dialog that comes then. The
  // file must be the same as before.
  answering({choose, chooseFile(original), press(QMessageBox::Yes), press(QMessageBox::Ok),
             [](QDialog& dialog) { dialog.reject(); }},
            [&] { EXPECT_TRUE(run(Cmd::ReducedSize)); });
  EXPECT_EQ(readWholeFile(original.toStdString()), before);
}

TEST_F(Images, ImagesThatBecomeGreyAreShownSo) {
  ASSERT_TRUE(frame().OpenFile(picture(folder(), "red.bmp", 1188, 1000)));
  DKDoc* doc = document().GetDKDoc();
  EXPECT_TRUE(isNear(colourAt(doc, 0, 297, 100), Qt::red));
  const auto choose = [](QDialog& dialog) {
    // A click toggles, so the boxes are clicked only if they don't stand as wanted. What they show
    // at first may come from an earlier use of the dialog.
    if (auto* limited = dialog.findChild<QAbstractButton*>("colourLimited"); limited->isChecked()) limited->click();
    dialog.findChild<QComboBox*>("colourFormat")->setCurrentIndex(2);
    if (auto* grey = dialog.findChild<QAbstractButton*>("toGrey"); !grey->isChecked()) grey->click();
    dialog.accept();
  };
  answering({choose, press(QMessageBox::Ok)}, [&] { EXPECT_TRUE(run(Cmd::Resample)); });
  const QColor shown = colourAt(doc, 0, 297, 300);
  EXPECT_EQ(shown.red(), shown.blue());
}

TEST_F(Images, ExportedPagesDoNotStayInMemory) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("many.pdf", 9))));
  DKDoc* doc = document().GetDKDoc();
  for (const ExportFormat format : {ExportFormat::JPEG, ExportFormat::PNG}) {
    PageFileSettings settings;
    settings.format = format;
    // The index 8 is the last of the nine pages, one that the view doesn't need at the start.
    VNKProgress progress;
    ASSERT_EQ(ExportPages(
                  doc, {8}, settings, [](int) { return folder().file("exported"); }, progress),
              0);
    // Either the page was let go altogether or it is there without its content. Both keep a long
    // export from filling the memory.
    const DKPageSlot& last = doc->pages[8];
    EXPECT_TRUE(!last.page || !last.page->content);
  }
}

TEST_F(Images, ExportedPagesHaveNoFramesAroundLinks) {
  PdfBuilder pdf = PdfBuilder::Page("");
  // The page is replaced by one with two annotations, which become objects 5 and 6 in the order
  // they are added.
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Annots[5 0 R 6 0 R]>>");
  pdf.Add("<</Type/Annot/Subtype/Link/Rect[10 10 90 90]/Border[0 0 9]/C[1 0 0]>>");
  pdf.Add("<</Type/Annot/Subtype/Square/Rect[110 10 190 90]/BS<</W 9>>/C[0 0 1]>>");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("link.pdf", pdf.File()))));
  PageFileSettings settings;
  settings.format = ExportFormat::PNG;
  // At 72 dots to the inch a pixel is a point, so the coordinates of the annotations can be used
  // for the picture.
  settings.dotsPerInch = 72;
  VNKProgress progress;
  const std::string path = folder().file("link.png");
  const auto pathOf = [&path](int) { return path; };
  ASSERT_EQ(ExportPages(document().GetDKDoc(), {0}, settings, pathOf, progress), 0);
  const QImage image(QString::fromStdString(path));
  // The frame of the link is 9 wide at the edge of 10, so 14 would be red if it were drawn. The
  // same place in the square, 112, has to be blue, which shows that other annotations are
  // exported.
  EXPECT_EQ(image.pixelColor(14, 50), QColor(Qt::white));
  EXPECT_EQ(image.pixelColor(112, 50), QColor(Qt::blue));
}

TEST_F(Images, APageOfAnotherDocumentIsPlacedOnThePage) {
  PdfBuilder pdf = PdfBuilder::Page("0 0 1 rg 0 0 200 100 re f");
  // The empty page comes first and the blue one second, so that a choice of page that was ignored
  // would be noticed.
  pdf.Replace(2, "<</Type/Pages/Kids[5 0 R 3 0 R]/Count 2/MediaBox[0 0 200 100]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R>>");
  const QString path = QString::fromStdString(folder().write("placed.pdf", pdf.File()));
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("target.pdf", 1))));  // 100 by 500 points
  const auto choose = chooseFile(path);
  const auto second = [](QDialog& dialog) {
    dialog.findChild<QDoubleSpinBox*>("page")->setValue(2);
    dialog.accept();
  };
  answering({choose, second}, [&] { EXPECT_TRUE(run(Cmd::PlacePDF)); });
  // Done twice, before and after saving. 200 by 100 points fit this page at half the size and
  // reach from 225 to 275, so 220 is paper.
  const auto check = [&] {
    DKDoc* doc = document().GetDKDoc();
    EXPECT_TRUE(isNear(colourAt(doc, 0, 50, 250), Qt::blue)) << "half its size, in the middle";
    EXPECT_TRUE(isNear(colourAt(doc, 0, 50, 220), Qt::white));
  };
  check();
  ASSERT_TRUE(document().DoSave());
  check();
  // The step can still be undone after the document was saved.
  EXPECT_TRUE(run(Cmd::Undo));
  EXPECT_TRUE(isNear(colourAt(document().GetDKDoc(), 0, 50, 250), Qt::white));
}

// As a letterhead does, though the upper part of the page alone is in sight.
TEST_F(Images, APageOfTheSameSizeIsPlacedEdgeOnEdge) {
  // A strip along the left edge and one along the bottom, each 10 points wide. A page that is
  // moved or scaled by a few points no longer covers the places checked below.
  PdfBuilder pdf = PdfBuilder::Page("0 0 1 rg 0 0 10 500 re f 0 0 100 10 re f");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 100 500]>>");
  const QString path = QString::fromStdString(folder().write("letterhead.pdf", pdf.File()));
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("target.pdf", 1))));  // 100 by 500 points
  // At this zoom the page is larger than the view, so the middle of what is in sight is not the
  // middle of the page.
  view().SetZoom(4, CTalvekSevoView::Custom);
  // The file has a single page, so no dialog asks which one to take.
  answering({chooseFile(path)}, [&] { EXPECT_TRUE(run(Cmd::PlacePDF)); });
  // 497 from the top is 3 from the bottom and lies in the lower strip, at both of its ends. The
  // other two places are 5 points outside the strips, 15 from the left and 15 from the bottom. The
  // first tuple gives the type for the rest.
  for (const auto& [x, y, colour] :
       {std::tuple(3, 497, Qt::blue), {97, 497, Qt::blue}, {15, 250, Qt::white}, {50, 485, Qt::white}})
    EXPECT_TRUE(isNear(colourAt(document().GetDKDoc(), 0, x, y), colour)) << x << ' ' << y;
}

TEST_F(Images, WhatIsSavedInAnotherProgramIsTakenBack) {
  PdfBuilder pdf = PdfBuilder::Page("q 60 0 0 60 20 20 cm /I Do Q", "/XObject<</I 5 0 R>>");
  // 20 pixels of one bit fill 3 bytes a row, and 20 rows make 60. Zero is black in this colour
  // space, far from the red that is waited for.
  pdf.AddStream("/Subtype/Image/Width 20/Height 20/BitsPerComponent 1/ColorSpace/DeviceGray", std::string(60, '\0'));
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("elsewhere.pdf", pdf.File()))));
  ASSERT_TRUE(run(Cmd::ObjectTool));
  ASSERT_TRUE(run(Cmd::SelectAll));
  // First half of the new picture, then all of it under another name: it is asked for once, when it is whole.
  const QString picture = ::picture(folder(), "new.bmp", 20, 20),
                script = QString::fromStdString(folder().write(
                    "program", "#!/bin/sh\nhead -c 500 '" + picture.toStdString() + "' > \"$1\"\nsleep 1.5\ncp '" +
                                   picture.toStdString() + "' \"$1.new\"\nmv \"$1.new\" \"$1\"\n"));
  // The script is started as a program, so it has to be executable, and the shell must be able to
  // read it.
  QFile::setPermissions(script, QFile::ReadOwner | QFile::ExeOwner);
  const auto isTaken = [&] { return isNear(colourAt(document().GetDKDoc(), 0, 50, 30), Qt::red); };
  const auto other = [](QDialog& dialog) { dialog.findChild<QPushButton*>("other")->click(); };
  // The first two answers choose the program. The third belongs to the question that comes once
  // the file was saved, so the wait has to take place inside, while the answers are still given.
  answering({other, chooseFile(script), press(QMessageBox::Yes)}, [&] {
    ASSERT_TRUE(run(Cmd::EditWith));
    // The script alone sleeps for 1.5 seconds, so the limit is well above that. The wait ends as
    // soon as the picture is taken.
    EXPECT_TRUE(QTest::qWaitFor(isTaken, 8000));
  });
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_FALSE(isTaken());
}

TEST_F(Images, PicturesTakeTheTurnAndTheFitOfTheOldOne) {
  // Each case places an image of one pixel, replaces it by a picture of 40 by 20 and looks at one
  // point, counted from the top left. In the first the matrix turns the image by a quarter: its
  // top is at x 30 and its bottom at 90, so 70 lies in the lower, green half.
  const struct {
    const char* matrix;
    // With "/VelnoScale 1" in the image the new picture fills the place of 60 by 60 and is
    // cropped. At full height it would be 120 wide and reach from 0 to 120, yet at 20 there has to
    // be paper. The last case has a clip of its own that is wider than the place, and the crop
    // must hold there as well.
    const char* tag;
    double x, y;
    QColor colour;
  } cases[] = {{"0 60 -60 0 90 20", "", 70, 50, Qt::green},  // its top is at the left
               {"60 0 0 60 30 20", "", 60, 22, Qt::white},   // twice as wide as high, so it leaves room
               {"60 0 0 60 30 20", "/VelnoName/a/VelnoScale 1", 60, 22, Qt::red},
               {"60 0 0 60 30 20", "/VelnoName/a/VelnoScale 1", 20, 50, Qt::white},  // cropped
               {"0 0 99 90 re W n 60 0 0 60 30 20", "/VelnoName/a/VelnoScale 1", 20, 50, Qt::white}};
  for (const auto& each : cases) {
    PdfBuilder pdf = PdfBuilder::Page(std::string("q ") + each.matrix + " cm /I Do Q", "/XObject<</I 5 0 R>>");
    pdf.AddStream(std::string("/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray") + each.tag,
                  "x");
    // The cases write to the same file, so the document of the one before is closed first.
    document().OnCloseDocument();
    ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("turned.pdf", pdf.File()))));
    ASSERT_TRUE(run(Cmd::ObjectTool));
    ASSERT_TRUE(run(Cmd::SelectAll));
    answering({chooseFile(picture(folder(), "wide.bmp", 40, 20))}, [&] { EXPECT_TRUE(run(Cmd::ReplaceExisting)); });
    // The difference of the pointers is the index of the case, which tells a failure in one from
    // the others.
    EXPECT_TRUE(isNear(colourAt(document().GetDKDoc(), 0, each.x, each.y), each.colour)) << &each - cases;
  }
}

TEST_F(Images, ImagesGetNamesAsTheyAreSelected) {
  PdfBuilder pdf =
      PdfBuilder::Page("q 40 0 0 40 10 10 cm /I Do Q q 40 0 0 40 80 10 cm /J Do Q", "/XObject<</I 5 0 R/J 6 0 R>>");
  // The two images have different data, so that they can't be taken for one and the same.
  for (const char* pixel : {"x", "y"})
    pdf.AddStream("/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray", pixel);
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("names.pdf", pdf.File()))));
  ASSERT_TRUE(run(Cmd::ObjectTool));
  QTest::qWait(50);
  // The images reach from 10 to 50 and from 80 to 120 across, so 30 hits the first and 100 the
  // second, both at a height of 30 from the bottom.
  const auto click = [&](double x) {
    const QPoint place = view().DocToClient(view().column().FromPage(0, {x, 30}).toPoint());
    QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, place);
  };
  const auto isNamed = [&](const char16_t* name) {
    // The name is given some time after the click, so it is waited for, 3 seconds at most.
    return QTest::qWaitFor([&] { return dkPageImageNameUsed(view().GetCurrentDKPage(), name); }, 3000);
  };
  // The second image is clicked first and gets the number 0. The numbers follow the clicks and not
  // the order on the page.
  click(100);
  answering({[](QDialog& dialog) {
              dialog.findChild<QLineEdit*>("name")->setText("photo");
              dialog.accept();
            }},
            [&] { EXPECT_TRUE(run(Cmd::NameImages)); });
  EXPECT_TRUE(isNamed(u"photo-0"));
  click(30);
  EXPECT_TRUE(isNamed(u"photo-1"));
  // The command works as a switch: the first call asks for the name and names what is selected
  // from then on, and the second stops that.
  EXPECT_TRUE(run(Cmd::NameImages)) << "ends it";
  const QPoint place = view().DocToClient(view().column().FromPage(0, {30, 30}).toPoint());
  // The tip of the object tool shows the name as well, here that of the image which was clicked
  // last.
  EXPECT_TRUE(view().GetTool(CTalvekSevoView::ObjectTool)->GetTip(place).contains("photo-1"));
}
