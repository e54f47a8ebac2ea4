/*
 * Recognises text in pictures and compares words, positions and angles with what was drawn.
 * drawPage writes a PDF of one page by hand and has pdftoppm turn it into a grey PNG picture;
 * recognise then takes a picture through Start, Wait and Finish of VNKOCR. Results are in pixels,
 * so the first test divides by 200 / 72 where it expects points. The tests rely on installed
 * programs, apart from the last one, which puts a script named tesseract in front of them.
 */
#include <gtest/gtest.h>

#include <cstdlib>

#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkocr.h"
#include "global/vnkprogram.h"
#include "tests/support/tempfolder.h"

namespace {

// A page of 400 by 200 points, 200 dots to the inch, whose lines begin at 40, 150 and below. Fewer letters don't tell
// how they are turned.
constexpr const char* kLines =
    "BT /F 14 Tf 20 TL 40 150 Td (Five judges from Quebec were brown) Tj (A table lay quietly in the room) ' "
    "(while nobody had asked for more paper) ' (because the other printer stood still.) ' ET";

std::string drawPage(int rotate, const std::string& content = kLines) {
  std::string pdf, page;
  vnkTmpName(pdf, ".pdf");
  vnkTmpName(page, ".png");
  vnkUnlink(page);
  // There is no table of offsets; the reader finds the objects by itself, so the content can vary
  // in length. Only /Length has to agree with it.
  vnkWriteFile(pdf,
               "%PDF-1.4\n1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj\n2 0 obj<</Type/Pages/Count 1/Kids[3 0 R]>>"
               "endobj\n3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 400 200]/Rotate " +
                   std::to_string(rotate) +
                   "/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>/Contents 4 0 R>>"
                   "endobj\n4 0 obj<</Length " +
                   std::to_string(content.size()) + ">>stream\n" + content +
                   "\nendstream endobj\ntrailer<</Root 1 0 R>>\n");
  // pdftoppm adds .png itself, so the name is passed without its last four characters and the
  // picture lands at `page`.
  EXPECT_EQ(vnkRunCommand(
                {"pdftoppm", "-r", "200", "-gray", "-png", "-singlefile", pdf, page.substr(0, page.size() - 4)}, 20),
            0);
  return page;
}

int recognise(const std::string& picture, const char* codes, VNKOCRLayout layout, std::vector<VNKOCRLine>& lines) {
  VNKOCR ocr;
  // The 200 is the resolution that drawPage uses. Finish is called only after Wait has returned
  // true.
  if (const int error = ocr.Start(picture, 200, codes, layout)) return error;
  while (!ocr.Wait(1000)) continue;
  return ocr.Finish(lines);
}

}  // namespace

TEST(Ocr, WordsAndBaselinesStandWhereThePictureHasThemHoweverItIsTurned) {
  constexpr double kPixels = 200 / 72.0;
  // A quarter turn clockwise takes (x, y) on the page 400 points wide to (y, 400 - x), so (40,
  // 150) becomes (150, 360). Angles count counterclockwise, hence 270 for that turn.
  const struct {
    int rotate;
    double angle;
    Point base;  // of the first line, in points from the lower left corner of the turned page
  } cases[] = {{0, 0, {40, 150}}, {90, 270, {150, 360}}, {180, 180, {360, 50}}, {270, 90, {50, 40}}};
  for (const auto& each : cases) {
    SCOPED_TRACE(each.rotate);
    std::vector<VNKOCRLine> lines;
    ASSERT_EQ(recognise(drawPage(each.rotate), "eng", VNKOCRLayout::Page, lines), 0) << vnkErrorMessage();
    ASSERT_EQ(lines.size(), 4u);
    ASSERT_EQ(lines[0].words.size(), 6u);
    EXPECT_EQ(istrtoUTF8(lines[0].words[0].text), "Five");
    EXPECT_EQ(istrtoUTF8(lines[0].words[1].text), "judges");
    EXPECT_EQ(istrtoUTF8(lines[3].words[5].text), "still.");
    EXPECT_GT(lines[0].words[0].confidence, 80);
    EXPECT_NEAR(lines[0].angle, each.angle, 1);
    EXPECT_NEAR(lines[0].base.x / kPixels, each.base.x, 2);
    EXPECT_NEAR(lines[0].base.y / kPixels, each.base.y, 2);
    EXPECT_NEAR(lines[0].size / kPixels, 13, 2);
    EXPECT_TRUE(rectHasPointTol(lines[0].words[0].box, lines[0].base, 5));
  }
}

TEST(Ocr, BulletsAreNoOtherSigns) {
  // Octal 267 is the bullet in the standard encoding of the font, while the star and the hyphen
  // must not be taken for one.
  const std::string page =
      drawPage(0,
               "BT /F 14 Tf 20 TL 40 150 Td (\\267 Five judges from Quebec were brown) Tj "
               "(\\267 A table lay quietly in the room) ' (* while nobody had asked for more paper) ' "
               "(- because the other printer stood still.) ' ET");
  std::vector<VNKOCRLine> lines;
  ASSERT_EQ(recognise(page, "eng", VNKOCRLayout::Page, lines), 0) << vnkErrorMessage();
  ASSERT_EQ(lines.size(), 4U);
  EXPECT_EQ(lines[0].words[0].text, u"•");
  EXPECT_EQ(lines[1].words[0].text, u"•");
  EXPECT_NE(lines[2].words[0].text, u"•");
  EXPECT_NE(lines[3].words[0].text, u"•");
  vnkUnlink(page);
}

TEST(Ocr, ALineOnEndAmongFewLettersReadsInTheOrderOfItsWords) {
  std::vector<VNKOCRLine> lines;
  ASSERT_EQ(recognise(drawPage(90, "BT /F 20 Tf 40 150 Td (Brown judges) Tj ET"), "eng", VNKOCRLayout::Page, lines), 0);
  ASSERT_EQ(lines.size(), 1u);
  EXPECT_EQ(istrtoUTF8(lines[0].words[0].text), "Brown");
  EXPECT_NEAR(lines[0].angle, 270, 1);
}

TEST(Ocr, WhatCannotBeReadIsAnErrorAndSoIsAnUnknownLanguage) {
  std::vector<VNKOCRLine> lines;
  EXPECT_NE(recognise("/no/such/picture.png", "eng", VNKOCRLayout::Page, lines), 0);
  EXPECT_NE(recognise(drawPage(0), "xyz", VNKOCRLayout::Line, lines), 0);
  EXPECT_EQ(vnkOCRMissingPackage("eng"), "");
  // Of the codes joined by a plus sign, only the one that isn't installed is named.
  EXPECT_EQ(vnkOCRMissingPackage("eng+xyz"), "tesseract-ocr-xyz");
  const std::vector<VNKOCRLanguage> languages = vnkOCRLanguages();
  ASSERT_EQ(languages.size(), 26u);
  EXPECT_TRUE(languages[6].installed);
}

// What the program writes now and then: the first box reaches to the end of the line, the last one down to a rule. A
// slanting rule by itself is no text.
TEST(Ocr, BoxesEndWhereTheNextWordBeginsAndAboveRules) {
  const TempFolder folder;
  // The script ignores its arguments and prints fixed hOCR, so any.png needn't exist.
  const std::string path = folder.write(
      "tesseract",
      "#!/bin/sh\ncat <<END\n<div class='ocr_page' title='bbox 0 0 900 200'><span class='ocr_line' title='bbox 100 60 "
      "800 130; baseline 0 -30; x_size 40; x_descenders 8; x_ascenders 9'><span class='ocrx_word' title='bbox 100 65 "
      "800 100; x_wconf 90'>Five</span> <span class='ocrx_word' title='bbox 200 65 300 109; x_wconf 90'>judges</span> "
      "<span class='ocrx_word' title='bbox 310 65 400 130; x_wconf 90'>stood</span></span><span class='ocr_line' "
      "title='bbox "
      "100 140 800 160; baseline 0.02 -14; x_size 40'><span class='ocrx_word' title='bbox 100 140 800 160; x_wconf "
      "52'>eee</span></span></div>\nEND\n");
  std::filesystem::permissions(path, std::filesystem::perms::owner_all);
  const std::string before = std::getenv("PATH");
  setenv("PATH", (folder.path().string() + ':' + before).c_str(), 1);
  std::vector<VNKOCRLine> lines;
  // The error is kept and checked later, since a failing ASSERT would leave the test before PATH
  // is restored.
  const int error = recognise("any.png", "eng", VNKOCRLayout::Page, lines);
  setenv("PATH", before.c_str(), 1);
  ASSERT_EQ(error, 0);
  // The second line, eee on a slope of 0.02, is dropped.
  ASSERT_EQ(lines.size(), 1U);
  ASSERT_EQ(lines[0].words.size(), 3U);
  EXPECT_EQ(lines[0].words[0].box.right, 200);
  // hOCR counts downwards from the top of the page, 200 pixels high, and the results count
  // upwards.
  EXPECT_EQ(lines[0].words[1].box.bottom, 200 - 109);
  // The baseline is at 130 - 30 = 100. The second box, down to 109, stays as it is, but 130 is cut
  // to 112.
  EXPECT_EQ(lines[0].words[2].box.bottom, 200 - 112);
}
