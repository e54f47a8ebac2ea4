// Books for e-book readers.
#include "talvek3/writers/epub.h"

#include <gtest/gtest.h>

#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkprogress.h"
#include "global/vnkzip.h"
#include "tests/support/tempfolder.h"
#include "tests/talvek3/textitem.h"

namespace {

class Books : public ::testing::Test {
 protected:
  // Writes the book, then opens the result in zip_ for read() and contents(). A test may call it
  // again, and zip_ then holds the newer book. An ASSERT that fails in here leaves only this
  // function, not the test.
  void write(std::vector<DItem> items, std::vector<VNKOutline> outline = {}) {
    VNKContent content;
    content.items = std::move(items);
    content.outline = std::move(outline);
    // Headings get the numbers from 10 on, hence Place10 to Place12 below. Smaller ones, such as
    // 4, belong to places that the content has already.
    content.targets = 10;
    content.styles = {{.family = "Arial", .size = 10}};
    content.title = u"Cats & dogs";
    VNKProgress progress;
    ASSERT_EQ(exportWriteBook("epub", nullptr, content, {}, folder_.file("my book.epub"), progress), 0)
        << vnkErrorMessage();
    std::shared_ptr<VNKSource> source;
    ASSERT_EQ(VNKSource::Open(folder_.file("my book.epub"), source), 0);
    ASSERT_EQ(zip_.Open(source), 0);
  }
  // A name that isn't in the archive gives an empty string, so the comparison in the test fails
  // instead of the reading.
  std::string read(const std::string& name) const {
    std::string content;
    const VNKZipEntry* entry = zip_.Find(name);
    if (entry) zip_.Read(*entry, content);
    return content;
  }
  // The titles and places of the contents, with a bracket for what stands below an entry.
  std::string contents() const {
    std::string found;
    const std::string ncx = read("OPS/my book.ncx");
    // Goes from tag to tag, beginning at navMap so that no text before it is taken for an entry.
    // Without a navMap the result is empty.
    for (std::size_t at = ncx.find("<navMap>"); at != std::string::npos; at = ncx.find('<', at + 1)) {
      const auto until = [&](std::size_t start, char end) { return ncx.substr(start, ncx.find(end, start) - start); };
      if (ncx.compare(at, 9, "<navPoint") == 0) found += '(';
      if (ncx.compare(at, 6, "<text>") == 0) found += until(at + 6, '<');
      if (ncx.compare(at, 9, "<content ") == 0 && ncx.find('#', at) != std::string::npos)
        found += until(ncx.find('#', at), '"');
      if (ncx.compare(at, 11, "</navPoint>") == 0) found += ')';
    }
    return found;
  }

  TempFolder folder_;
  VNKZipReader zip_;
};

}  // namespace

TEST_F(Books, TheFirstEntryTellsWhatTheFileIsAndTheRestNamesEachOther) {
  write({text(u"One"), text(u"Two\u2028lines")});
  // Readers tell an EPUB by the bytes near its start, so this entry has to be the first and must
  // not be compressed.
  const VNKZipEntry& first = zip_.entries()[0];
  EXPECT_EQ(first.name, "mimetype");
  EXPECT_EQ(first.method, 0) << "stored";
  EXPECT_EQ(read("mimetype"), "application/epub+zip");
  EXPECT_NE(read("META-INF/container.xml").find("full-path=\"OPS/my book.opf\""), std::string::npos);
  const std::string package = read("OPS/my book.opf");
  EXPECT_NE(package.find("href=\"my%20book.html\""), std::string::npos) << package;
  EXPECT_NE(package.find("<dc:title>Cats &amp; dogs</dc:title>"), std::string::npos) << package;
  EXPECT_NE(read("OPS/my book.html").find("<p>Two<br/>\nlines</p>"), std::string::npos);
  EXPECT_EQ(contents(), "(Cats &amp; dogs)") << "readers want an entry";
}

TEST_F(Books, TheContentsAreTheBookmarksAndElseTheHeadings) {
  write({text(u"One", 1), text(u"Part", 2), text(u"words"), text(u"Two", 1)});
  EXPECT_EQ(contents(), "(One#Place10(Part#Place11))(Two#Place12)");
  EXPECT_NE(read("OPS/my book.html").find("<h2><span id=\"Place11\"></span>Part</h2>"), std::string::npos);

  // The numbers are level and place. The first entry has no place and borrows Place4 from the one
  // below it. "Outside" has neither a place nor anything below it, so it is left out. Level 2
  // right under level 0 is nested just once. The heading isn't listed, as there are bookmarks.
  write({text(u"One", 1)}, {{u"Without a place", 0, -1}, {u"Below", 2, 4}, {u"Outside", 0, -1}, {u"Last", 0, 4}});
  EXPECT_EQ(contents(), "(Without a place#Place4(Below#Place4))(Last#Place4)");
}
