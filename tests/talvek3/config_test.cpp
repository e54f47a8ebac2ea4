// What "TalvekX.cfg" beside the program says of reading pages: a table names each key, and what is in the file then.
#include <gtest/gtest.h>

#include "corvan2/page/basics/annots.h"
#include "global/vnkerror.h"
#include "global/vnkprogress.h"
#include "talvek3/writers/exportkinds.h"
#include "talvek3/writers/exportrules.h"
#include "tests/support/tempfolder.h"
#include "tests/visual/editedpage.h"

namespace {

// Gives content that writes the text with its first baseline at `x`, `y`, and again below for each
// further line, one point more than the size apart: size 9 from 260 with 6 lines ends at 210. The
// text goes into a PDF string as it is, so brackets have to come in pairs and backslashes would
// act as escapes.
std::string at(int size, int x, int y, std::string_view text, int lines = 1, char font = 'F') {
  std::string content = std::string("BT /") + font + ' ' + std::to_string(size) + " Tf " + std::to_string(size + 1) +
                        " TL 1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm ";
  for (int i = 0; i < lines; ++i) content += "(" + std::string(text) + ") Tj T* ";
  return content + "ET ";
}

// Four texts in two columns, of which the file draws the last one first.
std::string column(int x, int y, const std::string& name) {
  // Six lines, 10 points apart, end at y - 50, so the last sentence stands as a seventh line of
  // the same paragraph.
  return at(9, x, y, name + " has words that go on and on", 6) + at(9, x, y - 60, name + " ends.");
}
// On the page One stands above Three on the left, and Two above Four on the right. Drawn are Four,
// One, Two and Three, so the order in the output tells whether it came from the file, from columns
// or from rows.
const std::string kColumns =
    column(160, 190, "Four") + column(10, 280, "One") + column(160, 280, "Two") + column(10, 190, "Three");
// Stands between the upper texts, which end at 220, and the lower ones, which begin at 190.
const std::string kAcross = at(14, 40, 203, "What stands across them all");

// An article with a text that was pulled out of it, and another one.
std::string articles() {
  // The left text breaks off at 210 and goes on at 140, with the quotation at 180 and 167 in
  // between. The other article runs beside all of this from 260 down to 90.
  const std::string text = "words that go on in it and on";
  return at(20, 10, 280, "Headline") + at(9, 10, 260, text, 6) + at(12, 10, 180, "\"Pulled out of it") +
         at(12, 10, 167, "as people say\"") + at(9, 10, 140, text, 6) + at(20, 160, 280, "Another") +
         at(9, 160, 260, text, 18);
}

// Lines are 11 points apart, also before "it ends.", but 22 lie between the paragraphs. The 11
// points more are 220 twentieths of a point, which is the \sa220 that the table looks for.
const std::string kSpaced = at(10, 10, 280, "One paragraph that goes on and on until", 3) +
                            at(10, 10, 247, "it ends.") + at(10, 10, 225, "Another one that goes on and on until", 3);

// One key with a page on which it makes a difference. The page is exported twice, without the file
// and with it. The texts are only pointed to, so they have to outlive the table.
struct Case {
  const char *section, *key, *value, *format;
  std::string page;
  const char *shows, *usual;  ///< with the key, and without it
  const char* setting = "";
  bool marked = false;  ///< as a table, by people
};

const char kLimits[] = "LIMITS", kFeatures[] = "DOCUMENT FEATURES";
// One row keeps a pointer into this text, so it must not become a local of the function below.
const std::string kText = "These are some words that go on and on";

std::vector<Case> cases() {
  // The large T stands at 247 beside two lines that begin at 30, and the lines from 238 on begin
  // at 10 beneath it. Read as one word with what follows it gives "These"; otherwise the T is a
  // paragraph of its own.
  const std::string initial = at(31, 10, 247, "T") + at(10, 30, 260, "hese are some words that go on") +
                              at(10, 30, 249, "and on, as books have them in") +
                              at(10, 10, 238, "their first paragraph, and nowhere") + at(10, 10, 227, "else in them.");
  // The pages are drawn to fall on the other side of a limit once the file sets it. "A large
  // title" has three words, more than the 2 of MaxWordsInHeading, so the heading becomes a
  // paragraph. The raised figure has size 6 beside text of 10, which is 60 percent and too much
  // for a SuperScriptSizeRatio of 50. The askew word is turned by one degree, for which the sine
  // is .0175.
  return {
      {kLimits, "MaxWordsInHeading", "2", "Simple HTML", at(20, 10, 270, "A large title") + at(9, 10, 240, kText, 8),
       "<P>A large", "A large title</H1>"},
      {kLimits, "MinFontSize", "40", "Plain Text", at(10, 10, 270, "Words") + "3 Tr " + at(3, 50, 270, "unseen"),
       "Words", "unseen"},
      {kLimits, "ParaFontDiff", "1", "Simple HTML", at(10, 10, 270, kText, 3) + at(10, 10, 237, "Others go on", 1, 'B'),
       "<P><CODE>Others", "on <CODE>Others"},
      {kLimits, "FontSizeDiff", "6", "Simple HTML",
       at(9, 10, 140, kText + " and on until the line ends", 8) + at(14, 93, 270, "A centred name") +
           at(10, 99, 255, "and what is below it"),
       "name and", "name<"},
      {kLimits, "AngleDiffLimit", "20", "Plain Text",
       at(10, 10, 270, "Level") + "BT /F 10 Tf .9998 .0175 -.0175 .9998 36 270 Tm (askew) Tj ET", "Level askew",
       "Level\n"},
      {kLimits, "SuperScriptSizeRatio", "50", "Simple HTML", at(10, 10, 270, kText) + "BT /F 6 Tf 185 274 Td (2) Tj ET",
       "2</P>", "<SUP>2"},
      {kLimits, "FontSizeGapRatio", "20", "Plain Text", at(10, 10, 270, "TI") + at(10, 22, 270, "TLE"), "TITLE",
       "TI TLE"},
      {kLimits, "PageComplexity", "3", "Simple HTML",
       at(10, 10, 270, kText) + "1 0 0 rg 20 50 m 60 100 l 120 50 l f 0 1 0 rg 130 50 m 150 90 l 170 60 l f "
                                "0 0 1 rg 30 50 m 50 90 l 70 60 l f",
       kText.c_str(), "Image"},
      {kLimits, "BreakOutLines", "1", "Plain Text", articles(), "say\"\n\nwords", "say\"\n\nAnother", "Complex"},
      {kLimits, "BreakOutLen", "2", "Plain Text", articles(), "say\"\n\nwords", "say\"\n\nAnother", "Complex"},
      {kLimits, "MinAnalAccuracy", "90", "Plain Text",
       at(9, 10, 290, "Text before the headline", 8) + at(20, 10, 140, "Headline") + at(9, 10, 120, kText, 6),
       "Low analysis confidence", "Headline", "Complex"},
      {kFeatures, "No Sorting", "true", "Plain Text", kColumns, "Four ends.\n\nOne", "Two ends.\n\nFour"},
      {kFeatures, "Column Sorting", "1", "Plain Text", kColumns + kAcross, "One ends.\n\nWhat", "Two ends.\n\nWhat"},
      {kFeatures, "XY Sorting", "true", "Plain Text", kColumns, "One ends.\n\nTwo", "One ends.\n\nThree"},
      {kFeatures, "Drop Caps", "false", "Simple HTML", initial, "<P>T</P>", "<P>These"},
      {kFeatures, "Collapse Spaces", "false", "Simple HTML", at(10, 10, 270, "One.  Two"), "One.  Two", "One. Two"},
      {kFeatures, "Para Gaps", "0", "RTF", kSpaced, "\\sa0\\qj", "\\sa220"},
      {kFeatures, "Galley Gaps", "0", "RTF", kColumns + kAcross, "\\sa0\\ql", "\\sa60"},
      {kFeatures, "SpanGalleys", "0", "Simple HTML",
       at(9, 10, 280, "One has words that go on and on", 6) + at(9, 160, 280, "two has words that go on and on", 6),
       "<P>two", "One has words that go on and on two"},
      {kFeatures, "Crop white", "0", "HTML 4 - CSS",
       at(10, 10, 270, kText, 3) + "0 g 0 0 300 99 re f 1 g " + at(10, 10, 80, kText, 3), "ffffff",
       "on</P>\n\n<P>These"},
      {kLimits, "BigGapRatio", "1", "RTF", at(10, 10, 270, "Name") + at(10, 45, 270, "Place"), "\\tab", "Name Place",
       "Retain Layout"},
      {kLimits, "GalleyTolerance", "95", "RTF", kSpaced, "shptop1324", "shptop224\\shpright3905\\shpbottom1984",
       "Retain Layout"},
      {kLimits, "TableSpacingFactor", "2", "Simple HTML",
       at(10, 10, 270, "Tea") + at(10, 31, 270, "cups") + at(10, 10, 255, "Tea") + at(10, 31, 255, "pots"), "Tea</TD>",
       "Tea cups", "", true},
      {"DOCUMENT XFEATURES", "List Breaks", "0", "Simple HTML",
       at(10, 10, 270, "1. One thing") + at(10, 10, 255, "2. Another thing") + at(10, 10, 240, "3. The last thing"),
       "<BR>\n2.", "<LI>"},
  };
}

// Gives the exported text, or the error message with its number if the export fails. The searches
// in the test then miss their text and print the message. `config` is the path of the file; an
// empty one means that there is none.
std::string exported(const Case& each, const std::string& config) {
  // The names F and B are those that `at` takes as its font.
  PdfBuilder pdf = PdfBuilder::Page(each.page,
                                    "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>"
                                    "/B<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>");
  // Object 2 holds the size of the page. It has to grow before the page is opened, for the texts
  // begin at heights up to 290 and the usual page is only 100 high.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 300 300]>>");
  const EditedPage page(pdf);
  if (each.marked) {
    VNKAnnotSetup table;
    table.kind = VNKAnnotKind::Table;
    // The table spans the heights from 240 to 290, around the rows at 270 and 255, and must stand
    // on the page before it is exported.
    EXPECT_NE(vnkAnnotCreate(page.page(), {290, 5, 240, 295}, table), nullptr);
  }
  const TempFolder folder;
  ExportSettings settings;
  settings.fontSizeLimit = 10;
  settings.configFile = config;
  if (*each.setting) {
    EXPECT_TRUE(exportSetSetting(settings, each.setting, "1"));
  }
  VNKProgress progress;
  ExportCount count;
  // The format has to be a name that is known, since the result is used without a look.
  const ExportKind& kind = *exportFindKind(each.format);
  if (const int error = exportWritePages(page.doc(), {0}, kind, settings, folder.file("out"), progress, count))
    return vnkErrorMessage() + ("(" + std::to_string(error) + ")");
  return readWholeFile(folder.file("out"));
}

TEST(ExportConfig, EachKeyActs) {
  const TempFolder folder;
  for (const Case& each : cases()) {
    // Written anew for each row under the same name, so that one key alone is in force. The first
    // row gives "[LIMITS]", then "MaxWordsInHeading =2;" and the end mark.
    const std::string config =
        folder.write("TalvekX.cfg", std::string("VELNO PREFS\nOWNER:DOVRA\nVERSION:100\n\n[") + each.section + "]\n" +
                                        each.key + " =" + each.value + ";\n[-- END --]\n");
    const std::string usual = exported(each, ""), changed = exported(each, config);
    // The usual text has to be there without the file and gone with it. Looking only for the new
    // text would not show that the key has changed anything, as it might have been there before.
    EXPECT_NE(usual.find(each.usual), std::string::npos) << each.key << '\n' << usual;
    EXPECT_EQ(changed.find(each.usual), std::string::npos) << each.key << '\n' << changed;
    EXPECT_NE(changed.find(each.shows), std::string::npos) << each.key << '\n' << changed;
  }
}

}  // namespace

TEST(ExportConfig, TurnsPagesIntoPicturesOfWhatIsDrawnThere) {
  const EditedPage page(PdfBuilder::Page("0 0 1 rg 50 20 100 40 re f", ""));
  const TempFolder folder;
  ExportSettings settings;
  // With this the pictures come as PNG, which is read below.
  settings.imageFormat = 5;
  // Both rounds write into the same folder, so the second picture takes the place of the first
  // after that has been measured.
  for (const bool cropped : {false, true}) {
    settings.configFile =
        folder.write("TalvekX.cfg", std::string("VELNO PREFS\nOWNER:DOVRA\nVERSION:100\n\n[DOCUMENT FEATURES]\n") +
                                        "Full Page Render Zone =true;\nAuto Crop Render =" + (cropped ? "1" : "0") +
                                        ";\n[-- END --]\n");
    VNKProgress progress;
    ExportCount count;
    ASSERT_EQ(exportWritePages(page.doc(), {0}, *exportFindKind("HTML 4"), settings, folder.file("out.html"), progress,
                               count),
              0);
    const std::string picture = readWholeFile(folder.file("out0001-01.png"));
    // A PNG begins with 8 bytes of signature and 8 of chunk length and name; then come the width
    // at 16 and the height at 20, with four bytes each.
    ASSERT_GT(picture.size(), 24U);
    // Numbers in a PNG have their highest byte first. The lower two bytes are enough for sides
    // below 65536.
    const auto side = [&picture](std::size_t at) {
      return static_cast<unsigned char>(picture[at + 2]) << 8 | static_cast<unsigned char>(picture[at + 3]);
    };
    // The whole page is 200 by 100, a ratio of 2; the blue box alone is 100 by 40, a ratio of 2.5.
    // The limit of 2.4 lies between them and does not depend on the resolution.
    EXPECT_EQ(side(16) > 2.4 * side(20), cropped) << side(16) << " x " << side(20);
  }
}

TEST(ExportConfig, TurnsPagesIntoRowsAndColumnsOfText) {
  const TempFolder folder;
  ExportSettings settings;
  settings.configFile = folder.write(
      "TalvekX.cfg", "VELNO PREFS\nOWNER:DOVRA\nVERSION:100\n\n[DOCUMENT FEATURES]\nTab Table =true;\n[-- END --]\n");
  // Asks only for the settings that would be in force; no page is exported here.
  EXPECT_TRUE(exportGetEffective(*exportFindKind("HTML 4"), settings).tabTable);
  // Without the file the same settings give false again, so the true above came from it.
  settings.configFile.clear();
  EXPECT_FALSE(exportGetEffective(*exportFindKind("HTML 4"), settings).tabTable);
}
