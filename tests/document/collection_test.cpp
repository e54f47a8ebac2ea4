// Portfolios: their members are listed, opened, changed and saved within them.
#include <gtest/gtest.h>

#include "dkd/document/dkdoccollection.h"

#include "dkd/document/dkautosave.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/document/dkportfolio.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dksave.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "tests/support/pdfbuilder.h"
#include "tests/support/tempfolder.h"

namespace {

// Three members, in a tree with two leaves: two PDF files of one page and a sound.
std::string portfolio(std::string_view collection, const std::string& big = PdfBuilder::Page("(big)Tj").File()) {
  // The references below count on the order of the calls: the page takes the numbers 1 to 4, so
  // the first Add makes object 5 and the last stream is 12. An object put in between would shift
  // those after it.
  PdfBuilder pdf = PdfBuilder::Page("(cover)Tj");
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/Names<</EmbeddedFiles<</Kids[5 0 R 6 0 R]>>>>/Collection<<" +
                     std::string(collection) + ">>>>");
  // The <1> before the name is the number of a folder, as portfolios with folders write it; the
  // list of files shows the name without it.
  pdf.Add("<</Limits[(<1>a song.mp3)(<1>a song.mp3)]/Names[(<1>a song.mp3)7 0 R]>>");
  pdf.Add("<</Limits[(Big.pdf)(small.pdf)]/Names[(Big.pdf)8 0 R(small.pdf)9 0 R]>>");
  pdf.Add("<</Type/Filespec/EF<</F 10 0 R>>>>");
  // Length is a field of the portfolio to sort by, not the size of the stream. The song has none,
  // which shows where a member without a value goes.
  pdf.Add("<</Type/Filespec/EF<</F 11 0 R/UF 11 0 R>>/CI<</Length 30>>>>");
  pdf.Add("<</Type/Filespec/EF<</F 12 0 R>>/CI<</Length 4>>>>");
  pdf.AddStream("/Type/EmbeddedFile", "sound");
  for (const std::string& file : {big, PdfBuilder::Page("(small)Tj").File()})
    pdf.AddStream("/Type/EmbeddedFile/Params<</CheckSum(old)>>", file);
  return pdf.File();
}

std::string names(DKDoc* doc) {
  std::string text;
  for (const DKCollectionFile& file : dkDocGetCollectionFiles(doc)) text += file.name + " ";
  return text;
}

std::unique_ptr<DKDoc> open(const std::string& bytes) {
  std::unique_ptr<DKDoc> doc;
  // ASSERT can't be used here, as it needs a function that returns void.
  EXPECT_EQ(dkDocOpenSource(VNKSource::FromMemory(bytes), {}, doc), 0) << vnkErrorMessage();
  return doc;
}

}  // namespace

TEST(Portfolio, ListsItsFilesInTheirOrder) {
  EXPECT_EQ(names(open(portfolio("")).get()), "a song.mp3 Big.pdf small.pdf ");
  EXPECT_EQ(names(open(portfolio("/Sort<</S/Length>>")).get()), "small.pdf Big.pdf a song.mp3 ");
  // No member has the field Other, so the second key decides, and its false means falling: 30
  // before 4. The song without a value comes last in either direction.
  EXPECT_EQ(names(open(portfolio("/Sort<</S[/Other/Length]/A[true false]>>")).get()), "Big.pdf small.pdf a song.mp3 ");
  const auto doc = open(portfolio("/D(small.pdf)"));
  EXPECT_EQ(dkDocGetCollectionInitial(doc.get()), 2);
  EXPECT_EQ(dkDocGetCollectionFiles(doc.get())[0].kind, DKCollectionFile::Kind::Media);
  // One page each of Big.pdf and small.pdf; the cover is not counted and the sound has none.
  EXPECT_EQ(dkDocCollectionPageCount(doc.get()), 2);
  EXPECT_FALSE(dkDocHasCollectionFiles(dkDocCreate(1, 1).get()));
  std::unique_ptr<DKDoc> joined = open(portfolio(""));
  ASSERT_EQ(dkDocJoinCollection(joined), 0) << vnkErrorMessage();
  EXPECT_EQ(dkDocGetPageCount(joined.get()), 2);
  std::unique_ptr<DKDoc> sounds = open(portfolio("", "no PDF file"));
  // The list is the document's own, so what is erased here is gone for the join as well, and no
  // PDF member is left to give pages.
  std::erase_if(dkDocGetCollectionFiles(sounds.get()),
                [](const DKCollectionFile& file) { return file.kind == DKCollectionFile::Kind::PDF; });
  ASSERT_EQ(dkDocJoinCollection(sounds), 0) << "without PDF files its own page is what it has";
  EXPECT_EQ(dkDocGetPageCount(sounds.get()), 1);
  DKDoc* sound;
  EXPECT_NE(dkDocOpenCollectionFile(doc.get(), 0, {}, sound), 0);
}

// Exported among fifty others, such a file could run at the next login.
TEST(Portfolio, NoFileOfItIsHidden) {
  std::string bytes = portfolio("/D(.bashrc1)");
  // The new name is padded to the 11 characters of the old one, so the offsets in the
  // cross-reference table still hold. It stands in Limits and in Names, and both must change.
  for (std::size_t at = 0; (at = bytes.find("(small.pdf)", at)) != bytes.npos; ++at)
    bytes.replace(at, 11, "(.bashrc1 )");
  // The dot becomes _ while the space at the end stays, hence two spaces. The member is last in
  // the tree but first here, as the list goes by name.
  EXPECT_EQ(names(open(bytes).get()), "_bashrc1  a song.mp3 Big.pdf ");
}

TEST(Portfolio, ChangesOfAMemberAreSavedInThePortfolio) {
  const TempFolder folder;
  const std::string path = folder.write("all.pdf", portfolio("/D(Big.pdf)"));
  std::unique_ptr<DKDoc> doc;
  // Belongs to its entry in the list of doc, so it must not be used once doc is gone or replaced.
  DKDoc* member;
  ASSERT_EQ(dkDocOpen(path, {}, doc), 0);
  ASSERT_EQ(dkDocOpenCollectionFile(doc.get(), 1, {}, member), 0);
  EXPECT_EQ(dkDocGetCollectionParent(member), doc.get());
  dkDocInsertBlankPage(member, 1, 50, 60);
  EXPECT_TRUE(dkDocCollectionIsModified(member) && dkDocCollectionIsModified(doc.get()));

  DKSaveOptions alone;
  // Without this, saving a member writes the whole portfolio, as the save to path below does.
  alone.alone = true;
  const std::string single = folder.file("single.pdf");
  ASSERT_EQ(dkDocSave(member, single, nullptr, alone), 0) << vnkErrorMessage();
  std::unique_ptr<DKDoc> other;
  ASSERT_EQ(dkDocOpen(single, {}, other), 0);
  EXPECT_EQ(dkDocGetPageCount(other.get()), 2);

  ASSERT_EQ(dkDocSave(member, path), 0) << vnkErrorMessage();
  EXPECT_FALSE(dkDocCollectionIsModified(doc.get()));
  // Needs qpdf on the machine, which returns a nonzero status for mere warnings, too.
  ASSERT_EQ(std::system(("qpdf --check '" + path + "' >/dev/null 2>&1").c_str()), 0);
  std::unique_ptr<DKDoc> saved;
  ASSERT_EQ(dkDocOpen(path, {}, saved), 0);
  EXPECT_EQ(names(saved.get()), "a song.mp3 Big.pdf small.pdf ");
  EXPECT_EQ(dkDocCollectionPageCount(saved.get()), 3);
  // First and last place are the same when (old) occurs once: Big.pdf was written with a new
  // checksum, small.pdf was taken over as it was.
  EXPECT_EQ(readWholeFile(path).find("(old)"), readWholeFile(path).rfind("(old)")) << "only the unchanged one has it";
  ASSERT_EQ(dkDocExtractCollectionFile(saved.get(), 0, single), 0);
  EXPECT_EQ(readWholeFile(single), "sound");
}

// Whoever saves may leave a member's changes out, also when a copy for recovery had them meanwhile.
TEST(Portfolio, CopiesHaveTheChangesOfMembersAndLeaveThemOutOfTheOpenDocument) {
  const TempFolder folder;
  const std::string path = folder.write("all.pdf", portfolio("", portfolio("")));
  std::unique_ptr<DKDoc> doc, saved;
  DKDoc *member, *inner;
  ASSERT_EQ(dkDocOpen(path, {}, doc), 0);
  ASSERT_EQ(dkDocOpenCollectionFile(doc.get(), 2, {}, member), 0);
  dkDocInsertBlankPage(member, 1, 50, 60);
  ASSERT_EQ(dkDocOpenCollectionFile(doc.get(), 1, {}, inner), 0);
  ASSERT_EQ(dkDocOpenCollectionFile(inner, 2, {}, member), 0);
  dkDocInsertBlankPage(member, 1, 50, 60);
  const std::size_t objects = doc->xref.entries.size();
  ASSERT_EQ(dkDocAutosave(doc.get(), path), 0) << vnkErrorMessage();
  EXPECT_EQ(doc->xref.entries.size(), objects);
  EXPECT_TRUE(dkDocIsModified(member));
  ASSERT_EQ(dkDocOpen(dkDocAutosavePath(path), {}, saved), 0) << vnkErrorMessage();
  // small.pdf counts two and the inner portfolio one, its own cover: the pages of its members are
  // not added.
  EXPECT_EQ(dkDocCollectionPageCount(saved.get()), 3);

  // Changes of a member that is not selected stay out of the file: small.pdf has one page there,
  // so the sum falls from 3 to 2.
  for (DKCollectionFile& file : dkDocGetCollectionFiles(doc.get())) file.selected = false;
  ASSERT_EQ(dkDocSave(doc.get(), path), 0) << vnkErrorMessage();
  ASSERT_EQ(dkDocOpen(path, {}, saved), 0);
  EXPECT_EQ(dkDocCollectionPageCount(saved.get()), 2);
  dkDocGetCollectionFiles(doc.get())[1].selected = true;
  // The choice holds at each level: the inner portfolio is selected, but its small.pdf goes
  // without the new page, which leaves 1 + 1.
  dkDocGetCollectionFiles(inner)[2].selected = false;
  ASSERT_EQ(dkDocSave(doc.get(), path), 0) << vnkErrorMessage();
  ASSERT_EQ(dkDocOpen(path, {}, saved), 0);
  ASSERT_EQ(dkDocOpenCollectionFile(saved.get(), 1, {}, inner), 0);
  EXPECT_EQ(dkDocCollectionPageCount(inner), 2) << "the inner portfolio was left alone, too";
}

// Signing appends to the file when it has signatures already.
TEST(Portfolio, ChangesOfMembersAreAppendedToo) {
  const TempFolder folder;
  const std::string path = folder.write("all.pdf", portfolio(""));
  std::unique_ptr<DKDoc> doc;
  DKDoc* member;
  ASSERT_EQ(dkDocOpen(path, {}, doc), 0);
  ASSERT_EQ(dkDocOpenCollectionFile(doc.get(), 2, {}, member), 0);
  dkDocInsertBlankPage(member, 1, 50, 60);
  ASSERT_EQ(dkDocSaveAddition(doc.get(), path), 0) << vnkErrorMessage();
  ASSERT_EQ(dkDocOpen(path, {}, doc), 0);
  EXPECT_EQ(dkDocCollectionPageCount(doc.get()), 3);
}

TEST(Portfolio, ChangesWithinAPortfolioInAPortfolioAreSavedToo) {
  const TempFolder folder;
  const std::string path = folder.write("all.pdf", portfolio("", portfolio("")));
  // The second round finds the page that the first one added, so saving the innermost member must
  // have reached the file through both portfolios.
  for (const int pages : {1, 2}) {
    std::unique_ptr<DKDoc> doc;
    DKDoc *inner, *member;
    ASSERT_EQ(dkDocOpen(path, {}, doc), 0);
    ASSERT_EQ(dkDocOpenCollectionFile(doc.get(), 1, {}, inner), 0);
    ASSERT_EQ(dkDocOpenCollectionFile(inner, 2, {}, member), 0);
    EXPECT_EQ(dkDocGetPageCount(member), pages);
    dkDocInsertBlankPage(member, 1, 50, 60);
    EXPECT_TRUE(dkDocCollectionIsModified(doc.get()));
    ASSERT_EQ(dkDocSave(member, path), 0) << vnkErrorMessage();
    EXPECT_FALSE(dkDocCollectionIsModified(doc.get()));
  }
}

TEST(Portfolio, OfAnotherProgramKeepsWhatItSaysWhenFilesComeMoveAndGo) {
  const TempFolder folder;
  const std::string text = folder.write("small.pdf", "broken, but a file");
  std::unique_ptr<DKDoc> doc =
      open(portfolio("/Schema<</Length<</Subtype/N/N(Length)>>>>/Sort<</S/Length>>/D(Big.pdf)"));
  ASSERT_EQ(names(doc.get()), "small.pdf Big.pdf a song.mp3 ");
  DKDoc* member;
  ASSERT_EQ(dkDocOpenCollectionFile(doc.get(), 1, {}, member), 0);
  dkDocInsertBlankPage(member, 1, 50, 60);

  // The name small.pdf is taken, so the new file gets a number, and it goes to the end.
  ASSERT_EQ(dkDocAddToPortfolio(doc.get(), {text}, nullptr), 0) << vnkErrorMessage();
  EXPECT_EQ(names(doc.get()), "small.pdf Big.pdf a song.mp3 small-2.pdf ");
  // small-2.pdf moves to the front, which puts small.pdf at 1, where it is deleted. What remains
  // is small-2.pdf, Big.pdf and the song.
  ASSERT_EQ(dkDocMovePortfolioMember(doc.get(), 3, 0, true), 0);
  ASSERT_EQ(dkDocDeletePortfolio(doc.get(), 1), 0);
  // One refused file keeps the whole list out: had small.pdf been added, the deletion at 3 below
  // would find a member.
  EXPECT_NE(dkDocAddToPortfolio(doc.get(), {text, folder.write("x.exe", "")}, nullptr), 0);
  EXPECT_TRUE(dkPortfolioTakes(text));
  EXPECT_FALSE(dkPortfolioTakes(folder.file("x.exe")));
  EXPECT_FALSE(dkPortfolioTakes(folder.file("."))) << "a folder";
  EXPECT_NE(dkDocDeletePortfolio(doc.get(), 3), 0);
  EXPECT_EQ(dkDocGetCollectionFiles(doc.get())[1].doc.get(), member) << "it stays open with its changes";

  const std::string path = folder.file("all.pdf");
  ASSERT_EQ(dkDocSave(doc.get(), path), 0) << vnkErrorMessage();
  ASSERT_EQ(dkDocOpen(path, {}, doc), 0);
  // Sorted by Length, Big.pdf with its 30 would be first, so the file must keep the order that the
  // move made.
  EXPECT_EQ(names(doc.get()), "small-2.pdf Big.pdf a song.mp3 ");
  EXPECT_EQ(dkDocGetCollectionInitial(doc.get()), 1);
  const DKDict* fields = dkDocGetCollectionFiles(doc.get())[1].fields;
  EXPECT_EQ(dkDictGetInt(fields, dkNameCreate("Length")), 30);
  const DKDict* collection = dkDictGetDict(doc->catalog, DKN.Collection);
  EXPECT_TRUE(dkDictGetDict(dkDictGetDict(collection, dkNameCreate("Schema")), dkNameCreate("Length")));
  std::string bytes;
  ASSERT_EQ(dkDocReadCollectionFile(doc.get(), 0, bytes), 0);
  EXPECT_EQ(bytes, "broken, but a file");
}

TEST(Portfolio, IsMadeOfFilesAndOfTheMembersOfOthers) {
  const TempFolder folder;
  const std::string other = folder.write("other.pdf", portfolio("")), note = folder.write("Note.txt", "n");
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocCreatePortfolio({note, other}, nullptr, doc), 0) << vnkErrorMessage();
  // A portfolio among the files gives its members instead of itself. They follow the note in the
  // order of the arguments; by name, the song would be first.
  EXPECT_EQ(names(doc.get()), "Note.txt a song.mp3 Big.pdf small.pdf ");
  EXPECT_EQ(dkDocGetCollectionInitial(doc.get()), 0);
  while (dkDocGetCollectionFiles(doc.get()).size() > 1) ASSERT_EQ(dkDocDeletePortfolio(doc.get(), 0), 0);
  EXPECT_NE(dkDocDeletePortfolio(doc.get(), 0), 0) << "the last one stays";
}
