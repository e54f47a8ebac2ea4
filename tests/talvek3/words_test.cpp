// Words that people want replaced, in all formats.
#include "talvek3/writers/exportwords.h"

#include <gtest/gtest.h>

#include "global/vnkprogress.h"
#include "global/vnkzip.h"
#include "talvek3/writers/exportkinds.h"
#include "tests/support/tempfolder.h"
#include "tests/visual/editedpage.h"

namespace {

EditedPage page() {
  return EditedPage(PdfBuilder::Page(
      "BT /A 10 Tf 10 80 Td (Color \\(colors\\), colorful as New ) Tj /B 10 Tf (York) Tj /A 10 Tf ( is.) Tj ET",
      "/Font<</A<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/B<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>"));
}

constexpr char kWords[] = "new:old\ncolor:colour\na:one\nNew York:NY\n";

std::string exported(const char* format, ExportSettings settings) {
  const EditedPage edited = page();
  const TempFolder folder;
  VNKProgress progress;
  ExportCount count;
  const std::string path = folder.file("out");
  EXPECT_EQ(exportWritePages(edited.doc(), {0}, *exportFindKind(format), settings, path, progress, count), 0);
  std::shared_ptr<VNKSource> source;
  VNKZipReader reader;
  std::string text = readWholeFile(path);
  if (!text.starts_with("PK")) return text;
  text.clear();
  EXPECT_EQ(VNKSource::Open(path, source), 0);
  EXPECT_EQ(reader.Open(source), 0);
  for (const char* name : {"word/document.xml", "ppt/slides/slide1.xml"}) {
    const VNKZipEntry* entry = reader.Find(name);
    if (entry) {
      EXPECT_EQ(reader.Read(*entry, text), 0);
    }
  }
  return text;
}

std::string wordsOf(const std::string& markup) {
  std::string words;
  bool inside = false;
  for (const char c : markup) {
    if (c == '<') inside = true;
    if (!inside && c != '\n') words += c;
    if (c == '>') inside = false;
  }
  return words;
}

}  // namespace

TEST(ExportWords, AreReplacedInEachFormat) {
  const TempFolder folder;
  ExportSettings plain, replaced;
  replaced.wordsFile = folder.write("wordmap.txt", kWords);
  for (const char* format : {"Plain Text", "HTML 4", "RTF", "docx", "pptx"}) {
    for (const int layout : {0, 1}) {
      plain.retainLayout = replaced.retainLayout = layout;
      const std::string before = wordsOf(exported(format, plain)), after = wordsOf(exported(format, replaced));
      EXPECT_NE(before.find("Color"), std::string::npos) << format << before;
      for (const char* word : {"Colour", "colours", "colorful", "as", "NY"})
        EXPECT_NE(after.find(word), std::string::npos) << word << ": " << format << layout << after;
      for (const char* word : {"Color", "York", "old", "ones"})
        EXPECT_EQ(after.find(word), std::string::npos) << word << ": " << format << layout << after;
    }
  }
  replaced.retainLayout = 0;
  EXPECT_EQ(exported("Plain Text", replaced), "Colour (colours), colorful as NY is.\n\n");
}

TEST(ExportWords, CanBeMarkup) {
  const TempFolder folder;
  ExportSettings settings;
  settings.wordsFile = folder.write("wordmap.txt", "color:<HR>[PAGECOUNT]\n");
  EXPECT_NE(exported("HTML 4", settings).find("&lt;HR&gt;[PAGECOUNT]"), std::string::npos);
  settings.configFile = folder.write("TalvekX.cfg",
                                     "VELNO PREFS\nOWNER:DOVRA\nVERSION:100\n\n[DOCUMENT FEATURES]\nRaw Map Words "
                                     "=true;\n[-- END --]\n");
  EXPECT_NE(exported("HTML 4", settings).find("<HR>1 (<HR>1s)"), std::string::npos) << exported("HTML 4", settings);
}

// A list of words for bylines is another file, and none of them is needed.
TEST(ExportWords, NoFileChangesNothing) {
  const TempFolder folder;
  ExportSettings settings;
  const std::string before = exported("Plain Text", settings);
  settings.wordsFile = folder.file("none.txt");
  settings.bylinesFile = folder.write("bylines.txt", kWords);
  EXPECT_EQ(exported("Plain Text", settings), before);
}
