// Each setting of exports changes what is written: a table names the key, and what is there then.
#include <gtest/gtest.h>

#include <filesystem>
#include <map>
#include <set>
#include <tuple>

#include "global/vnkerror.h"
#include "global/vnkprogress.h"
#include "talvek3/writers/exportkinds.h"
#include "talvek3/writers/exportpieces.h"
#include "talvek3/writers/exportrules.h"
#include "tests/support/tempfolder.h"
#include "tests/visual/editedpage.h"

namespace {

// The font is named F, as the content streams call it. WinAnsiEncoding is what makes the octal
// codes \223 and \224 in the sample curly quotes.
const std::string kFonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>>>";

// Two pages, with a parted word, somebody who speaks, tiny letters, a link, an image below its caption, a drawing with
// a label, and bookmarks.
PdfBuilder sample() {
  // Places matter here. The caption has its baseline at 194, just above the image, which reaches
  // from 140 to 190. "label" starts at 60 60, inside the first triangle. "tiny" has 1.5 points and
  // text mode 3, which paints nothing, so an export shows it only if it does not drop small
  // letters.
  PdfBuilder pdf = PdfBuilder::Page(
      "BT /F 10 Tf 12 TL 20 270 Td (These are some words that go on in a sen-) Tj T* (tence, which fills "
      "its "
      "lines "
      "and then it ends.) Tj T* (\223Who speaks there?\224) Tj 3 TL /F 1.5 Tf 0 -30 Td "
      "3 Tr (tiny) Tj 0 Tr ET "
      "BT /F 10 Tf 20 194 Td (Figure 1: A picture) Tj ET q 100 0 0 50 20 140 cm /I Do Q "
      "0 0.5 0 rg 20 50 m 60 100 l 120 50 l f 130 50 m 150 90 l 170 60 l f 0 g BT /F 8 Tf 60 60 Td (label) Tj ET",
      kFonts + "/XObject<</I 11 0 R>>");
  // Objects refer to each other by number. Those that are added below get 5 to 11 in the order of
  // their calls: second page, its content, outlines, two bookmarks, link, image. Another call in
  // between would shift the numbers and break the references.
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/Outlines 7 0 R>>");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 300 300]>>");
  pdf.Replace(
      3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Annots[10 0 R]/Resources<<" + kFonts + "/XObject<</I 11 0 R>>>>>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Contents 6 0 R/Resources<<" + kFonts + ">>>>");
  pdf.AddStream("", "BT /F 10 Tf 20 270 Td (The second page) Tj ET");
  pdf.Add("<</Type/Outlines/First 8 0 R/Last 9 0 R/Count 2>>");
  pdf.Add("<</Title(First mark)/Parent 7 0 R/Next 9 0 R/Dest[3 0 R/Fit]>>");
  pdf.Add("<</Title(Second mark)/Parent 7 0 R/Prev 8 0 R/Dest[5 0 R/Fit]>>");
  // The rectangle lies over the start of the first line, whose baseline is at 270, so the link
  // belongs to its first words.
  pdf.Add("<</Type/Annot/Subtype/Link/Rect[20 266 60 280]/A<</S/URI/URI(http://www.example.org)>>>>");
  std::string pixels;
  // 60 * 30 pixels of three colours need exactly 5400 bytes, as the dictionary below tells. The
  // squares make neighbouring pixels differ.
  for (int i = 0; i < 60 * 30 * 3; ++i) pixels += static_cast<char>(i * i / 7);
  // The OPI entry names press.tif, a name that occurs nowhere else in the sample, so finding it
  // shows that "OPI Names" was followed.
  pdf.AddStream(
      "/Type/XObject/Subtype/Image/Width 60/Height 30/BitsPerComponent 8/ColorSpace/DeviceRGB"
      "/OPI<</2.0<</Type/OPI/Version 2.0/F(press.tif)>>>>",
      pixels);
  return pdf;
}

// Two columns of text that a reader of Hebrew begins at the right.
PdfBuilder columns() {
  std::string text = "BT /F 8 Tf 10 TL 20 280 Td ";
  // Ten T* of 10 points lead from 280 down to 180. The first shift then moves by 150 and 95 to the
  // top of the right column at x 170, y 275. The empty second shift ends the text and also tells
  // which word to write.
  for (const char* shift : {"150 95 Td ", ""}) {
    for (int i = 0; i < 10; ++i) text += std::string("(") + (*shift ? "left" : "right") + " words that fill it) Tj T* ";
    text += shift;
  }
  PdfBuilder pdf = PdfBuilder::Page(text + "ET", kFonts);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 300 300]>>");
  return pdf;
}

// One row is one comparison: the sample is exported without and then with KEY=VALUE, and the two
// must differ. A key may have several rows, as "Page Breaks" has for HTML and for plain text.
struct Case {
  const char *key, *value;
  const char* format;
  const char* shows;  ///< is in a file, or its name, only with this value; nullptr: something else differs
  // Settings that both exports get, for keys that act only together with others. "PageBreakText"
  // for one needs "Page Breaks=1" in both, or neither would write the text and there would be no
  // difference.
  const char* others = "";
  // eachPage allows one file for each page where the settings ask for it, and columns takes the
  // sample with two columns instead of the usual one.
  bool eachPage = false, columns = false;
};

// "Output Format" is the choice of the dialog, and says which of these formats comes first there.
const Case kCases[] = {
    {"JPEG Quality", "5", "HTML 4", nullptr, "RenderPage=1"},
    {"Output Text", "0", "HTML 4", nullptr},
    {"Right2Left Reading", "1", "Plain Text", nullptr, "", false, true},
    {"Output Images", "0", "HTML 4", nullptr},
    {"Image Format", "5", "HTML 4", ".png"},
    {"RenderPage", "1", "HTML 4", nullptr},
    {"ImageSubfolder", "1", "HTML 4", "images/"},
    {"Include Captions", "1", "HTML 4", "<CAPTION"},
    {"Retain Layout", "1", "HTML 4 - CSS", "left: 20pt"},
    {"Ignore Text", "0", "HTML 4", ">label"},
    {"Interpret as a book", "1", "Simple HTML", "<P>\xE2\x80\x9CWho"},
    {"Preserve Line Breaks", "1", "Plain Text", "sen-\n"},
    {"Dehyphenation", "0", "Plain Text", "sen-"},
    {"File Per Page", "1", "HTML 4", nullptr, "", true},
    {"Hyperlinks", "0", "HTML 4", nullptr},
    {"Bookmarks", "0", "HTML 4", nullptr},
    {"Page Breaks", "1", "HTML 4", "<HR>"},
    {"Page Breaks", "1", "Plain Text", "PAGE END\n------"},
    {"PageBreakText", "-next-", "Plain Text", "-next-", "Page Breaks=1"},
    {"Character Encoding", "35", "HTML 4", "iso-8859-1"},
    {"Font Size Limit", "10", "Plain Text", "tiny"},
    {"Illustrations", "0", "HTML 4", nullptr},
    {"OPI Names", "1", "HTML 4", "press.tif"},
    {"Render Rez", "0", "HTML 4", nullptr, "Scale Mode=4 RenderPage=1"},
    {"Scale Mode", "2", "HTML 4", nullptr, "XScale=40 YScale=40 RenderPage=1"},
    {"XScale", "30", "HTML 4", nullptr, "Scale Mode=3 YScale=200 RenderPage=1"},
    {"YScale", "30", "HTML 4", nullptr, "Scale Mode=3 XScale=200 RenderPage=1"},
    {"Render Depth", "3", "HTML 4", nullptr, "RenderPage=1"},
    {"Tab Table", "1", "HTML 4", nullptr, "Retain Layout=1"},
    {"Page Header", "1", "HTML 4", "<!--above-->", "Page Header File=@"},
    {"Page Header File", "@", "HTML 4", "<!--above-->", "Page Header=1"},
    {"Page Footer", "1", "HTML 4", "<!--above-->", "Page Footer File=@"},
    {"Page Footer File", "@", "HTML 4", "<!--above-->", "Page Footer=1"},
    {"Add Page links", "0", "HTML 4", nullptr, "File Per Page=1", true},
    {"Link text for previous", "back", "HTML 4", "back", "File Per Page=1", true},
    {"Link text for first", "start", "HTML 4", ">start<", "File Per Page=1", true},
    {"Link text for next", "forward", "HTML 4", "forward", "File Per Page=1", true},
    {"Image borders in HTML", "1", "HTML 4", "BORDER=\"1\" SRC"},
    {"Background color in HTML", "#ddeeff", "HTML 4", "#ddeeff"},
    {"Background image in HTML", "sky.png", "HTML 4", "sky.png"},
    {"Use Frames", "1", "HTML 4", "FRAMESET"},
};
// No format has anything that they could change.
const std::set<std::string_view> kWithoutEffect = {"Subfolder", "HTML 4.0 Tab.", "Use Threads if Found"};
// Shown by tests of their own.
const std::set<std::string_view> kElsewhere = {"Output Format", "Complex"};

// All files of an export with their names.
std::string exported(const Case& each, const EditedPage& page, bool with) {
  const TempFolder folder;
  // This file lies beside the folder "out" and not in it, so it is not collected as a part of the
  // export. The value "@" in the table stands for its path, which is known only here.
  const std::string above = folder.write("above", "<!--above-->");
  std::filesystem::create_directory(folder.path() / "out");
  ExportSettings settings;
  const auto set = [&](std::string_view key, std::string_view value) {
    // Fails if the export does not know the key or refuses the value, so a misspelt row is told by
    // its key.
    EXPECT_TRUE(exportSetSetting(settings, key, value == "@" ? above : value)) << key;
  };
  // "KEY=VALUE KEY=VALUE": keys have blanks, values have none.
  std::string_view others = each.others;
  while (!others.empty()) {
    // The sign is sought first and the blank behind it, as keys may have blanks. With "Scale
    // Mode=4 RenderPage=1" the sign is at 10 and the blank at 12, which sets "Scale Mode" to "4".
    const std::size_t sign = others.find('='), end = std::min(others.find(' ', sign), others.size());
    set(others.substr(0, sign), others.substr(sign + 1, end - sign - 1));
    // Skips the blank, too. Behind the last pair there is none, and min() keeps the count within
    // the rest: for "RenderPage=1" it is 12 and not 13, which empties the view and ends the loop.
    others.remove_prefix(std::min(end + 1, others.size()));
  }
  if (with) set(each.key, each.value);
  const ExportKind& kind = *exportFindKind(each.format);
  std::vector<int> pages;
  for (int i = 0; i < dkDocGetPageCount(page.doc()); ++i) pages.push_back(i);
  VNKProgress progress;
  ExportCount count;
  const std::string out = (folder.path() / "out").string(), file = out + "/out." + kind.suffix;
  // The settings have the last word. In the row for "File Per Page" the export without it goes
  // into one file and the one with it into a file for each page.
  const int error = each.eachPage && exportGetEffective(kind, settings).filePerPage
                        ? exportWriteEachPage(page.doc(), pages, kind, settings, out, "out", progress, count)
                        : exportWritePages(page.doc(), pages, kind, settings, file, progress, count);
  EXPECT_EQ(error, 0) << each.key << ": " << vnkErrorMessage();
  std::string all;
  // Directories are listed in no fixed order. The sorted set makes two exports of the same content
  // give the same string.
  std::set<std::filesystem::path> files;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(out))
    if (entry.is_regular_file()) files.insert(entry.path());
  // The path is cut to the part behind "out", as the temporary folder has another name each time.
  // What is left of it counts as output, so rows can look for ".png" or "images/".
  for (const auto& path : files) all += path.string().substr(out.size()) + '\n' + readWholeFile(path.string()) + '\n';
  return all;
}

}  // namespace

TEST(ExportSettings, EachOfThemActs) {
  const EditedPage usual(sample()), beside(columns());
  std::set<std::string_view> tried = kElsewhere;
  // An export without the tested key depends on these four values alone, so rows that share them
  // share the result, as the many rows for "HTML 4" without other settings do.
  std::map<std::tuple<std::string_view, bool, bool, std::string_view>, std::string> without;
  for (const Case& each : kCases) {
    tried.insert(each.key);
    const EditedPage& page = each.columns ? beside : usual;
    std::string& before = without[{each.others, each.eachPage, each.columns, each.format}];
    // Empty means not exported yet: a finished export has at least the name of its file in the
    // string.
    if (before.empty()) before = exported(each, page, false);
    const std::string after = exported(each, page, true);
    EXPECT_NE(before, after) << each.key;
    if (!each.shows) continue;
    // Both halves are needed. A text that is there without the setting as well would prove nothing
    // about it.
    EXPECT_EQ(before.find(each.shows), std::string::npos) << each.key << before;
    EXPECT_NE(after.find(each.shows), std::string::npos) << each.key << after.substr(0, 3000);
  }
  for (const std::string_view key : kWithoutEffect) {
    tried.insert(key);
    // key.data() can serve as a C string because the views in the set are made from literals,
    // which end with a zero.
    const Case each{key.data(), "1", "HTML 4", nullptr};
    // These keys are accepted but must not change a single byte. Should one of them begin to act,
    // the test fails and the key has to move to the table.
    EXPECT_EQ(exported(each, usual, false), exported(each, usual, true)) << key;
  }
  // A key that the export offers and that is in none of the three lists fails here, so each new
  // setting needs a row or an entry.
  for (const ExportKey& key : exportGetKeys()) EXPECT_TRUE(tried.contains(key.name)) << key.name;
}

TEST(ExportSettings, PlainTextSaysWhatPicturesShow) {
  const EditedPage page(sample());
  // "label" is the text within the drawing. Plain text must have it even though "Ignore Text" is
  // on.
  EXPECT_NE(exported({"Ignore Text", "1", "Plain Text", nullptr}, page, true).find("label"), std::string::npos);
}

TEST(ExportEachPage, HasItsTextInItsOwnFile) {
  const EditedPage page(sample());
  for (const char* format : {"HTML 4", "HTML 4 - CSS"}) {
    for (const int layout : {0, 1}) {
      for (const int bookmarks : {0, 1}) {
        // Names the one of the eight combinations that failed, as all of them use the same checks.
        const std::string trial = std::string(format) + (layout ? " laid out" : "") + (bookmarks ? " bookmarks" : "");
        const TempFolder folder;
        ExportSettings settings;
        settings.retainLayout = layout;
        settings.bookmarks = bookmarks;
        VNKProgress progress;
        ExportCount count;
        ASSERT_EQ(exportWriteEachPage(page.doc(), {0, 1}, *exportFindKind(format), settings, folder.path(), "out",
                                      progress, count),
                  0)
            << trial;
        // Words can be apart in the markup.
        const std::string first = readWholeFile(folder.file("out01.html")),
                          second = readWholeFile(folder.file("out02.html"));
        // "speaks" is on the first page only. "page</" is the last word of the second page with
        // the tag that closes behind it; a single word is searched for, as longer phrases may be
        // split by markup.
        EXPECT_NE(first.find("speaks"), std::string::npos) << trial << first;
        EXPECT_EQ(first.find("page</"), std::string::npos) << trial << first;
        EXPECT_NE(second.find("page</"), std::string::npos) << trial << second;
        EXPECT_EQ(second.find("speaks"), std::string::npos) << trial << second;
      }
    }
  }
}

TEST(ExportStops, LeaveTheOldFileAndNothingElse) {
  const EditedPage page(sample());
  constexpr int kMoments = 20;
  // Each kind is stopped at twenty moments, each time with and without layout. The file "old" is
  // in place before the export starts and has to survive every stop.
  for (const ExportKind& kind : exportGetKinds()) {
    // A kind that writes a folder has no single old file that could be compared.
    if (kind.IsFolder() || std::string_view(kind.suffix) == "xlsx" || std::string_view(kind.suffix) == "csv") continue;
    int stopped = 0;
    for (int trial = 0; trial < 2 * kMoments; ++trial) {
      // Two trials share a moment and differ in the layout: trials 0 and 1 stop at the first
      // question, 38 and 39 at the twentieth.
      const int moment = trial / 2 + 1;
      const TempFolder folder;
      ExportSettings settings;
      settings.retainLayout = trial % 2;
      const std::string path = folder.write(std::string("out.") + kind.suffix, "old");
      int asked = 0;
      VNKProgress progress;
      // The export asks this callback whether it should stop. With moment 3 the first two answers
      // are no and all later ones yes, so a stop is not taken back.
      progress.SetCallbacks({{}, {}, [&] { return ++asked >= moment; }});
      ExportCount count;
      // The export was finished before it had asked often enough. Such a trial says nothing about
      // stops and is left out of the count.
      if (!exportWritePages(page.doc(), {0, 1}, kind, settings, path, progress, count)) continue;
      ++stopped;
      EXPECT_EQ(readWholeFile(path), "old") << kind.name << moment;
      const std::filesystem::directory_iterator files(folder.path());
      // One entry means that the old file is alone: no temporary file and no half of a new one may
      // stay beside it.
      EXPECT_EQ(std::distance(begin(files), end(files)), 1) << kind.name << moment;
    }
    // Without this the test would pass for a kind that never asks whether to stop.
    EXPECT_GT(stopped, 1) << kind.name;
  }
}
