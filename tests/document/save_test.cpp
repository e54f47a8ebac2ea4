// Whatever ends a save, the file that was there stays whole, and the failure is told.
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <thread>

#include "dkd/document/dkautosave.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/document/dkrevision.h"
#include "dkd/document/dksettings.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dkpdfa.h"
#include "dkd/save/dkredact.h"
#include "dkd/save/dksave.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "tests/support/pdfbuilder.h"
#include "tests/support/tempfolder.h"

namespace {

// Counts the entries of the folder by walking from its first to the default-made end iterator. The
// tests expect 1 after a save over a file: that file, with no half-written neighbour.
std::ptrdiff_t filesIn(const TempFolder& folder) {
  return std::distance(std::filesystem::directory_iterator(folder.path()), {});
}

// A file of some megabytes: a page whose content does not get smaller.
std::string largeFile() {
  // 4 MiB of noise keep the saved file well above the 1 MiB limit that the full-disk test sets,
  // and give a save enough work to be caught in the middle.
  std::string noise(4 << 20, ' ');
  std::uint32_t state = 1;
  // The unsigned state wraps at 32 bits, and its top byte is taken since the low bits of such a
  // generator repeat soon. The fixed seed gives the same file on each run.
  for (char& c : noise) c = static_cast<char>((state = state * 1664525 + 1013904223) >> 24);
  return PdfBuilder::Page(noise).File();
}

// With a table all objects are plain text.
int saveReadable(DKDoc* doc, const std::string& path) {
  // Tests that search the saved bytes need this. In packed objects a word would not be found even
  // if it were there, and a check for its absence would prove nothing.
  DKSaveOptions options;
  options.form = DKSaveOptions::Form::Table;
  return dkDocSave(doc, path, nullptr, options);
}

// A file that opens only because its cross-references were rebuilt does not count as whole. The
// page count is fixed at 1, so this suits only files with one page.
bool isWhole(const std::string& path) {
  std::unique_ptr<DKDoc> doc;
  return dkDocOpen(path, {}, doc) == 0 && !doc->xref.repaired && dkDocGetPageCount(doc.get()) == 1;
}

}  // namespace

TEST(Save, AFullDiskLeavesTheOldFile) {
  const TempFolder folder;
  const std::string path = folder.write("a.pdf", largeFile()), before = readWholeFile(path);
  // The limit and the ignored signal hold for a whole process, so they are set in a child and the
  // other tests keep theirs.
  const pid_t child = fork();
  if (child == 0) {
    // 1 MiB stands in for the full disk: the new file needs more than 4 MiB, so writing fails
    // partway.
    const rlimit limit{1 << 20, 1 << 20};
    setrlimit(RLIMIT_FSIZE, &limit);
    // By default this signal ends the process at the limit. Ignored, it lets the write fail with
    // an error, which the save can then report.
    std::signal(SIGXFSZ, SIG_IGN);
    std::unique_ptr<DKDoc> doc;
    const bool reported = dkDocOpen(path, {}, doc) == 0 && dkDocSave(doc.get(), path) == VNK_WRITE_FAILED;
    // Leaves without running destructors or exit handlers, as the child holds copies of the
    // parent's folder and test state.
    _exit(reported ? 0 : 1);
  }
  // Only a normal exit with code 0 gives status 0. An end by a signal, or a failed wait that
  // leaves the -1, fails the test.
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
  EXPECT_EQ(readWholeFile(path), before);
  EXPECT_EQ(filesIn(folder), 1);
}

// Its new file may have no name until it is whole.
static bool isSaving(pid_t process, const TempFolder& folder) {
  namespace fs = std::filesystem;
  // Taking an error code instead of throwing also covers a process that has ended and has no
  // descriptor folder any more.
  std::error_code gone;  // files are closed meanwhile
  // Linux shows an open file without a name as its folder followed by "#" and a number, so a
  // descriptor whose link starts that way is a save under way.
  for (const auto& each : fs::directory_iterator("/proc/" + std::to_string(process) + "/fd", gone))
    if (fs::read_symlink(each.path(), gone).string().starts_with(folder.file("#"))) return true;
  // Otherwise the new file has a name already and is a second entry beside the old one.
  return filesIn(folder) > 1;
}

TEST(Save, AKilledProcessLeavesAWholeFileAndTheNextStartCleansUp) {
  const TempFolder folder;
  const std::string path = folder.write("a.pdf", largeFile());
  int stopped = 0;
  // The wait before the stop grows from 0 to 27.3 ms in steps of 0.7 ms, so that the 40 rounds hit
  // different moments of a save.
  for (int delay = 0; delay < 40; ++delay) {
    const pid_t child = fork();
    if (child == 0) {
      std::unique_ptr<DKDoc> doc;
      if (dkDocOpen(path, {}, doc) != 0) _exit(1);
      // The child saves over the same file without end, so it leaves this loop only by being
      // killed.
      for (;;) dkDocSave(doc.get(), path);
    }
    // Waits up to about five seconds for a save to begin, so that the delay below counts from a
    // save and not from the start of the process.
    for (int waited = 0; waited < 5000 && !isSaving(child, folder); ++waited)  // it takes its time on a busy machine
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    std::this_thread::sleep_for(std::chrono::microseconds(delay * 700));
    // Stopped first, the child keeps its files open while they are looked at. After the kill its
    // descriptors would be gone and nothing could be counted.
    kill(child, SIGSTOP);
    stopped += isSaving(child, folder);
    kill(child, SIGKILL);
    // The child has to be gone before the file is judged and before the next round starts another
    // writer on it.
    waitpid(child, nullptr, 0);
    // This check must come before the count of files, because it opens the document, and it is the
    // opening that clears the remains.
    ASSERT_TRUE(isWhole(path)) << delay;
    ASSERT_EQ(filesIn(folder), 1) << "opening the file removes what was left";
  }
  // Without this the test would also pass if each kill fell between two saves and nothing had been
  // interrupted.
  EXPECT_GT(stopped, 0) << "no save was caught at work";
}

TEST(Save, AFolderOrFileThatMayNotBeWrittenIsReported) {
  // Permission bits do not stop root, so the saves below would succeed and the expected errors
  // would not come.
  if (geteuid() == 0) GTEST_SKIP() << "nothing is closed to root";
  const TempFolder folder;
  const std::string path = folder.write("a.pdf", PdfBuilder::Page("").File()), before = readWholeFile(path);
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpen(path, {}, doc), 0);
  namespace fs = std::filesystem;
  // The folder may still be written here, so a new file could be put in the place of this one. The
  // save must respect the file's own permission all the same.
  fs::permissions(path, fs::perms::owner_read);
  EXPECT_EQ(dkDocSave(doc.get(), path), VNK_PERMISSION);
  fs::permissions(path, fs::perms::owner_all);
  // Without the write bit the folder takes no new entry, while its files can still be reached and
  // read.
  fs::permissions(folder.path(), fs::perms::owner_read | fs::perms::owner_exec);
  EXPECT_EQ(dkDocSave(doc.get(), folder.file("new.pdf")), VNK_CREATE_FAILED);
  EXPECT_EQ(readWholeFile(path), before);
  // No second file can be made beside it now, so this save has to manage within the existing one.
  EXPECT_EQ(dkDocSave(doc.get(), path), 0) << "the file itself may be written";
  // Entries can be removed from the folder only when it may be written again.
  fs::permissions(folder.path(), fs::perms::owner_all);
  EXPECT_TRUE(isWhole(path));
}

TEST(Save, WhatCannotBeReadAnyMoreIsNotLeftOutInSilence) {
  const TempFolder folder;
  // 20 MiB of content, cut to a 5 MiB file below while the document is open: most of the stream is
  // still to be read at the save and is gone by then.
  std::string content(20 << 20, ' ');  // too large to be read when it is opened
  const std::string path = folder.write("a.pdf", PdfBuilder::Page(content).File()), out = folder.file("b.pdf");
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpen(path, {}, doc), 0);
  ASSERT_EQ(truncate(path.c_str(), 5 << 20), 0);
  EXPECT_EQ(dkDocSave(doc.get(), out), VNK_READ_FAILED);
  // Only the cut a.pdf is there. A b.pdf with part of the content would look like a good copy.
  EXPECT_EQ(filesIn(folder), 1);
}

TEST(Save, ADeletedPageGoesWithItsContentThoughABookmarkNamesIt) {
  const TempFolder folder;
  PdfBuilder pdf;
  // The open action still names page object 4 and the form still lists its field 7. Following
  // these references would bring the deleted page's content and field back into the file.
  pdf.Add("<</Type/Catalog/Pages 2 0 R/OpenAction[4 0 R/Fit]/AcroForm<</Fields[6 0 R 7 0 R]>>>>");
  pdf.Add("<</Type/Pages/Count 2/Kids[3 0 R 4 0 R]/MediaBox[0 0 9 9]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Annots[6 0 R]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Contents 5 0 R/Annots[7 0 R]>>");
  pdf.AddStream("", "(a secret)Tj");
  pdf.Add("<</Subtype/Widget/T(stays)/Rect[0 0 1 1]>>");
  pdf.Add("<</Subtype/Widget/T(goes)/Rect[0 0 1 1]>>");
  const std::string path = folder.write("a.pdf", pdf.File());
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpen(path, {}, doc), 0);
  ASSERT_EQ(dkDocDeletePages(doc.get(), 1, 1), 0);
  // Saves over the source itself, so the old bytes with the secret must be replaced and not merely
  // added to.
  ASSERT_EQ(saveReadable(doc.get(), path), 0);
  const std::string saved = readWholeFile(path);
  EXPECT_EQ(saved.find("secret"), std::string::npos);
  EXPECT_EQ(saved.find("goes"), std::string::npos);
  EXPECT_NE(saved.find("stays"), std::string::npos);
}

TEST(Save, WhatTheCatalogueListsForCleanUpStaysOnlyInTheDocument) {
  const TempFolder folder;
  std::string file = PdfBuilder::Page("").File();
  // The 8 is the length of "/Catalog". CleanUp names the key Foo, whose text must go with it;
  // Dovra goes as well, though CleanUp does not name it.
  file.replace(file.find("/Catalog"), 8, "/Catalog/CleanUp<</Foo 1>>/Foo(working data)/Dovra<</MaxGID 5>>");
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(file), {}, doc), 0);
  DKSaveOptions options;
  options.finalSave = true;
  const std::string path = folder.file("out.pdf");
  ASSERT_EQ(dkDocSave(doc.get(), path, nullptr, options), 0);
  const std::string saved = readWholeFile(path);
  for (const char* gone : {"CleanUp", "working data", "Dovra"}) EXPECT_EQ(saved.find(gone), std::string::npos) << gone;
  // The entries are left out of the written file only, so the open document must still have them
  // after the save.
  for (const char* kept : {"CleanUp", "Foo", "Dovra"})
    EXPECT_TRUE(dkDictFind(doc->catalog, dkNameCreate(kept))) << kept;
}

// A copy for recovery is written while people work. What it changed would be noted for Undo with each further edit, and
// be added to signed files.
TEST(Save, WritingACopyLeavesTheDocumentAsItWas) {
  const TempFolder folder;
  PdfBuilder pdf = PdfBuilder::Page("0 0 9 9 re f");
  pdf.Replace(1, "<</Type/Catalog/Perms<</DocMDP 5 0 R>>/Pages 2 0 R/CleanUp<</Foo 1>>/Foo 1/Lang(en)>>");
  // Gives the save things to tidy: an odd page type, and a font 77 and an annotation 78 that no
  // object defines. None of this may be put right in the open document.
  pdf.Replace(3,
              "<</Type/Pgae/Parent 2 0 R/MediaBox[0 0 99 99]/Contents 4 0 R/Resources<</Font<</F 77 0 R>>>>"
              "/Annots[78 0 R]>>");
  pdf.Add("<</Type/Sig/Reference[]>>");
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
  // One character for each cross-reference entry, so an object that was added, or an entry whose
  // use changed, makes the strings differ.
  const auto used = [&doc] {
    std::string numbers;
    for (const DKXRefEntry& entry : doc->xref.entries) numbers += entry.used ? 'x' : '-';
    return numbers;
  };
  const std::string before = used();
  ASSERT_EQ(dkDocAutosave(doc.get(), folder.file("a.pdf")), 0);
  EXPECT_EQ(used(), before);
  std::vector<DKRef> changed;
  ASSERT_EQ(dkDocGetChangedObjects(doc.get(), changed), 0);
  EXPECT_EQ(changed, std::vector<DKRef>());
  EXPECT_TRUE(dkDictFind(doc->catalog, DKN.Perms)) << "it is certified";
}

TEST(Save, RedactedWordsAreNowhereInTheTexts) {
  const TempFolder folder;
  // The page refers to the added objects 5 and up through its properties, so that the save reaches
  // them and writes them out.
  PdfBuilder pdf = PdfBuilder::Page("", "/Properties<</A 5 0 R/B 6 0 R/C 7 0 R/E 9 0 R/G 10 0 R>>");
  pdf.Replace(1,
              "<</Type/Catalog/Pages 2 0 R/Metadata 8 0 R/Names<</Dests<</Names[(Alpha)[3 0 R/Fit](Smith)[3 0 R/Fit]"
              "(Zeta)[3 0 R/Fit]]>>>>/Dests<</Smith[3 0 R/Fit]/XXXX[3 0 "
              "R/Fit]>>/AA<</WC<</S/GoTo/D/Smith>>>>/OpenAction<</S/GoTo/D(Smith)>>/PieceInfo<</Other(Smith)>>>>");
  // The hex strings are UTF-16 with a byte order mark. Both spell Smith, the second with a soft
  // hyphen (00AD) inside, and both have to become 58585858, which is XXXX.
  pdf.Add(
      "<</Title(About Smithers and smith)/Author<FEFF0053006D006900740068>/Subject<FEFF0053006D006900AD00740068>>>");
  pdf.Add("<</Type/FontDescriptor/CharSet(/smith)>>");
  // The byte range marks a signature, whose contents are binary: the five bytes become ten hex
  // zeros, not letters. The name beside it is text and becomes XXXX.
  pdf.Add("<</ByteRange[0 1 2 3]/Contents(Smith)/Name(Smith)>>");
  pdf.AddStream("/Type/Metadata", "<t>Smi&#116;h \xC3\xA9</t>");
  // The font name, the language and the colour table are no texts, though they spell the word. The
  // table's six bytes are two RGB colours, and changing them would change what is drawn.
  pdf.Add("<</DA(/Smith 12 Tf)/Lang(smith)/Colour[/Indexed/DeviceRGB 1(smith )]>>");
  pdf.Add("<</S/JavaScript/JS(getField\\('Smith'\\))>>");
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
  IstrFindOptions options;
  options.wholeWords = true;
  dkDocAddRedaction(doc.get(), u"Smith", options);
  const std::string path = folder.file("out.pdf");
  ASSERT_EQ(saveReadable(doc.get(), path), 0);
  const std::string saved = readWholeFile(path);
  // Names that are looked up need a replacement that still works. "Alpha " sorts between Alpha and
  // Zeta, so the name tree stays in order. In the dictionary XXXX is taken, so Smith becomes
  // XXXX2, and the actions follow both.
  for (const char* text :
       {"(About Smithers and XXXX)", "Author<58585858>", "Subject<58585858>", "CharSet(/smith)", "Contents<0000000000>",
        "Name(XXXX)", "<t>XXXX \xC3\xA9</t>", "DA(/Smith 12 Tf)", "Lang(smith)", "DeviceRGB 1(smith )",
        "getField\\('XXXX'\\)", "(Alpha)[3 0 R/Fit](Alpha )[3 0 R/Fit](Zeta)", "D(Alpha )", "/D/XXXX2"})
    EXPECT_NE(saved.find(text), std::string::npos) << text;
  // Private data of other programs, in a form the save cannot know, is dropped as a whole.
  EXPECT_EQ(saved.find("PieceInfo"), std::string::npos);

  dkDocAddRedaction(doc.get(), istr(200, u'n'), options);
  EXPECT_NE(dkDocSaveAddition(doc.get(), path), 0) << "the old bytes have the words";
}

TEST(Save, AddressesLoseRedactedWordsThatTheyJoin) {
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(PdfBuilder::Page("").File()), {}, doc), 0);
  dkDocAddRedaction(doc.get(), u"Anna Berg", {.wholeWords = true});
  // The blank between the two words may be a dot, a hyphen, an underscore, %20 or nothing at all.
  // A longer word such as annabergite stays, as whole words are asked for.
  const std::pair<istr, istr> cases[] = {
      {u"https://a.example/anna.berg/AnnaBerg?anna_berg", u"https://a.example/XXXX/XXXX?XXXX"},
      {u"anna-berg@a.example", u"XXXX@a.example"},
      {u"Anna%20Berg.pdf", u"XXXX.pdf"},
      {u"form[0].AnnaBerg[0]", u"form[0].XXXX[0]"},
      {u"https://a.example/annabergite", u"https://a.example/annabergite"},
      {u"anna.berg = 1;", u"anna.berg = 1;"},  // a script needs its names
  };
  for (const auto& [text, wanted] : cases) {
    istr changed = text;
    dkTextRedact(doc.get(), changed);
    EXPECT_EQ(changed, wanted) << istrtoUTF8(text);
  }
}

TEST(Save, NamesWithRedactedWordsStillFindEachOther) {
  const TempFolder folder;
  // The property name XXXX is in use already, so Rome becomes XXXX2 both in the resources and in
  // the content that calls it. In the comment after "%" nothing looks it up, and plain XXXX will
  // do.
  PdfBuilder pdf = PdfBuilder::Page("/OC /Rome BDC 0 0 9 9 re f EMC % Rome", "/Properties<</Rome 8 0 R/XXXX 9 0 R>>");
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[5 0 R 6 0 R 7 0 R]>>>>");
  // The value, the state and the key of the appearance must get the same new name, or the button
  // would no longer find its picture.
  pdf.Add("<</FT/Btn/T(Rome)/V/Rome/AS/Rome/AP<</N<</Rome 10 0 R/Off 10 0 R>>>>>>");
  // Rome has become XXXX among the fields, so Paris becomes XXXX2. With one name for both, two
  // separate fields would count as one.
  pdf.Add("<</FT/Tx/T(Paris)/Kids[<</T(street)>>]/A<</S/Hide/T(Paris)>>>>");
  // Fields are listed by their full names, so Paris.street must turn into XXXX2.street here to go
  // on naming the child field.
  pdf.Add("<</FT/Btn/T(all)/A<</S/ResetForm/Fields[(Paris.street)(Rome)(all)]>>>>");
  pdf.Add("<</Type/OCG/Name(Rome)>>");
  pdf.Add("<</Type/OCG/Name(other)>>");
  pdf.AddStream("/Subtype/Form/BBox[0 0 9 9]", "");
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
  for (const char16_t* word : {u"Rome", u"Paris"}) dkDocAddRedaction(doc.get(), word, {.wholeWords = true});
  const std::string path = folder.file("out.pdf");
  ASSERT_EQ(saveReadable(doc.get(), path), 0);
  const std::string saved = readWholeFile(path);
  for (const char* text :
       {"/AS/XXXX2", "/V/XXXX2", "/XXXX2 10 0 R", "/XXXX2 8 0 R", "/OC /XXXX2 BDC 0 0 9 9 re f EMC % XXXX", "/T(XXXX)",
        "/T(XXXX2)", "/Fields[(XXXX2.street)(XXXX)(all)]"})
    EXPECT_NE(saved.find(text), std::string::npos) << text;
  // Object 5 is the first button. Redaction works on what is written and leaves the open
  // document's own objects alone.
  const DKDict* button = dkDocGetObj(doc.get(), dkRefMake(5, 0)).asDict();
  EXPECT_EQ(dkDictGet(button, DKN.T).asString(), "Rome") << "the document keeps it for Undo";
}

TEST(Save, ElementsNamedAfterRedactedWordsStillFindEachOther) {
  const TempFolder folder;
  PdfBuilder pdf = PdfBuilder::Page("");
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/StructTreeRoot 5 0 R>>");
  // The same identifier stands in the tree, in the header cell and in the data cell that refers to
  // it. All three must change alike, or the table loses its headers.
  pdf.Add("<</Type/StructTreeRoot/K[6 0 R 7 0 R]/IDTree<</Names[(cell Smith)6 0 R]>>>>");
  pdf.Add("<</S/TH/P 5 0 R/ID(cell Smith)>>");
  pdf.Add("<</S/TD/P 5 0 R/A<</O/Table/Headers[(cell Smith)]>>>>");
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
  dkDocAddRedaction(doc.get(), u"Smith", {.wholeWords = true});
  const std::string path = folder.file("out.pdf");
  ASSERT_EQ(saveReadable(doc.get(), path), 0);
  const std::string saved = readWholeFile(path);
  for (const char* text : {"/ID(cell XXXX)", "/Names[(cell XXXX)", "/Headers[(cell XXXX)]"})
    EXPECT_NE(saved.find(text), std::string::npos) << text;
}

TEST(Save, ARedactedWordThatStandsInItsOwnPlaceEndsTheSave) {
  const TempFolder folder;
  PdfBuilder pdf = PdfBuilder::Page("");
  // The replacement is itself a redacted word here, so replacing until no word is left would not
  // end. "#20" is a blank within a name, which makes this one "Card XXXX".
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/Dests<</Card#20XXXX[3 0 R/Fit]/Z[3 0 R/Fit]>>/OpenAction 5 0 R>>");
  pdf.Add("<</S/JavaScript/JS 6 0 R>>");
  // UTF-16 with its byte order mark: 2 bytes and 6 characters of 2 bytes make 14. The length is
  // given because the zeros would otherwise end the string.
  pdf.AddStream("", std::string("\xFE\xFF\0S\0m\0i\0t\0h\0!", 14));
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
  for (const char16_t* word : {u"XXXX", u"Smith"}) dkDocAddRedaction(doc.get(), word, {.wholeWords = true});
  const std::string path = folder.file("out.pdf");
  ASSERT_EQ(saveReadable(doc.get(), path), 0);
  // Nine bytes, from the S to the h without the zero before or after, match the word in either
  // byte order.
  EXPECT_EQ(readWholeFile(path).find(std::string("S\0m\0i\0t\0h", 9)), std::string::npos) << "in another encoding";
}

TEST(Save, RedactedWordsGoInEveryFormOfTheirLetters) {
  std::unique_ptr<DKDoc> doc = dkDocCreate(100, 100);
  for (const char16_t* word : {u"Ren\u00e9 Fife", u"Smith", u"\u5f20\u4f1f", u"cafe"})
    dkDocAddRedaction(doc.get(), word, {.wholeWords = true});
  const struct {
    const char16_t *text, *redacted;
  } cases[] = {
      {u"by Rene\u0301  FIFE.", u"by XXXX."},
      {u"Ren\u00e9\nFi\u00adfe", u"XXXX"},
      {u"Ren\u00e9\u00a0\uff26\uff49\uff46\uff45", u"XXXX"},
      {u"Ren\u00e9 F\u200bife", u"XXXX"},
      {u"a\rSmith\tb", u"a\rXXXX\tb"},
      {u"SmithAddress, smith2026, mySmith", u"XXXXAddress, XXXX2026, myXXXX"},
      {u"\u5f20\u4f1f\u7684\u5408\u540c", u"XXXX\u7684\u5408\u540c"},
      {u"https://a.example/?name=Ren%C3%A9%20Fife&x=1", u"https://a.example/?name=XXXX&x=1"},
      {u"?Smit%68&ren%e9+fife=100%", u"?XXXX&XXXX=100%"},
      {u"a = \"\\u0053mith\\x2E\"; b = \"Smit\\x68\\n\\u00\"", u"a = \"XXXX\\x2E\"; b = \"XXXX\\n\\u00\""},
      {u"caf\u00e9, cafe\u0301, Smithers", nullptr},
  };
  for (const auto& [text, redacted] : cases) {
    istr changed = text;
    EXPECT_EQ(dkTextRedact(doc.get(), changed), redacted != nullptr) << istrtoUTF8(text);
    EXPECT_EQ(istrtoUTF8(changed), istrtoUTF8(redacted ? redacted : text));
  }
}

TEST(Save, RedactedWordsArePartedByMarkupOrWithinIt) {
  std::unique_ptr<DKDoc> doc = dkDocCreate(100, 100);
  dkDocAddRedaction(doc.get(), u"Smith", {.wholeWords = true});
  // A word split by inline tags is replaced where it begins, and its other letters go while the
  // tags stay. Element names stay, except in form data and in the pdfx namespace, where they carry
  // data. A processing instruction that holds the word goes as a whole.
  const struct {
    std::string xml, redacted;
  } cases[] = {
      {"<p>S<b>mit</b>h's</p>", "<p>XXXX<b></b>'s</p>"},
      {"<li>John</li><li>Smith</li>", "<li>John</li><li>XXXX</li>"},
      {"<t xmlns:smith='smith:ns' name=\"Smith\"/>", "<t xmlns:smith='smith:ns' name=\"XXXX\"/>"},
      {"<Smith>&#x53;mi&#116;h &amp; Smithers</Smith>", "<Smith>XXXX &amp; Smithers</Smith>"},
      {"<!-- a < b, Smith --><t>smith", "<!-- a < b, XXXX --><t>XXXX"},
      {"<?drawn 5 x > 1?><?drawn 9 For Smith 0 1?><t>smith", "<?drawn 5 x > 1?><t>XXXX"},
      {"<xfa:data><Smith>1</Smith></xfa:data><pdfx:Smith/>", "<xfa:data><XXXX>1</XXXX></xfa:data><pdfx:XXXX/>"},
  };
  for (const auto& [xml, redacted] : cases) {
    std::string text = xml;
    EXPECT_TRUE(dkMarkupRedact(doc.get(), text));
    EXPECT_EQ(text, redacted);
  }
  dkDocAddRedaction(doc.get(), u"12", {.wholeWords = true});
  // Numbers in these attributes are measures, and Goldsmith is a longer word, so nothing changes
  // and the result is false.
  std::string other = "<smith size='12' style=\"width:12pt\">Goldsmith</smith>";
  EXPECT_FALSE(dkMarkupRedact(doc.get(), other));
  // A bare 12 is part of the code and stays, while the comment and the quoted string lose it. The
  // name smith goes too, as Smith is still on the list.
  std::string script = "/* 12 */ f(12, '12', smith)";
  EXPECT_TRUE(dkStringRedact(doc.get(), dkNameCreate("JS"), script));
  EXPECT_EQ(script, "/* XXXX */ f(12, 'XXXX', XXXX)");
}

TEST(Save, ACircularPageTreeIsWrittenSound) {
  const TempFolder folder;
  PdfBuilder pdf = PdfBuilder::Page("");
  // The node lists itself as its own first child, so a walk that did not notice this would not
  // end.
  pdf.Replace(2, "<</Type/Pages/Kids[2 0 R 3 0 R]/Count 1/MediaBox[0 0 200 100]>>");
  std::unique_ptr<DKDoc> doc, saved;
  ASSERT_EQ(dkDocOpen(folder.write("a.pdf", pdf.File()), {}, doc), 0);
  ASSERT_EQ(dkDocSave(doc.get(), folder.file("b.pdf")), 0);
  ASSERT_EQ(dkDocOpen(folder.file("b.pdf"), {}, saved), 0);
  EXPECT_EQ(dkDocGetPageCount(saved.get()), 1);
  // Had the loop been written out again, opening the copy would have had to mend the pages and
  // mark them as changed.
  EXPECT_FALSE(saved->pagesChanged) << "there is nothing to mend";
  // The size stands only in the page tree node, so it must survive the mending of that node.
  EXPECT_NEAR(dkPageGetShownWidth(dkDocGetPage(saved.get(), 0)), 200, 0.1);
}

TEST(Save, NamesOfMissingObjectsDoNotLeadToNewOnes) {
  const TempFolder folder;
  PdfBuilder pdf = PdfBuilder::Page("");
  // Objects 6 to 10 do not exist, and a reference to a missing object counts as null. Number 7 is
  // named twice, as the page's resources and in the list.
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/MediaBox[0 0 200 100]/Resources 7 0 R/ReadLater 5 0 R>>");
  pdf.Add("<</Lost[6 0 R 7 0 R 8 0 R 9 0 R 10 0 R]>>");
  std::unique_ptr<DKDoc> doc, saved;
  ASSERT_EQ(dkDocOpen(folder.write("a.pdf", pdf.File()), {}, doc), 0);
  // New pages need new objects. Had these been given the numbers 6 to 10, the dead references
  // would suddenly lead to them.
  for (int i = 0; i < 3; ++i) dkDocInsertBlankPage(doc.get(), 1, 50, 50);
  ASSERT_EQ(dkDocSave(doc.get(), folder.file("b.pdf")), 0);
  ASSERT_EQ(dkDocOpen(folder.file("b.pdf"), {}, saved), 0);
  EXPECT_EQ(dkDocGetPageCount(saved.get()), 4);
  // Checks the open document as well as the copy, since numbers are given out both when pages are
  // added and when the file is written.
  for (DKDoc* each : {doc.get(), saved.get()}) {
    const DKDict* page = dkDocGetPage(each, 0)->dict;
    EXPECT_EQ(dkDictGetDict(page, DKN.Resources), nullptr);
    const DKArray* lost = dkDictGetArray(dkDictGetDict(page, dkNameCreate("ReadLater")), dkNameCreate("Lost"));
    for (std::uint32_t i = 0; i < 5; ++i) EXPECT_TRUE(dkArrayGet(lost, i).isNull()) << i;
  }
}

TEST(Save, TheCatalogueStaysWholeWhereAPageTakesItForItsImages) {
  const TempFolder folder;
  // The page's images are said to be object 1, which is the catalogue. A save that took unused
  // images out of that dictionary would strip the catalogue of its pages.
  const PdfBuilder pdf = PdfBuilder::Page("", "/XObject 1 0 R");
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpen(folder.write("a.pdf", pdf.File()), {}, doc), 0);
  ASSERT_EQ(dkDocSave(doc.get(), folder.file("b.pdf")), 0);
  EXPECT_TRUE(isWhole(folder.file("b.pdf")));
}

TEST(Save, TheDocumentsTitleStaysWhereAPageTakesItForItsFonts) {
  const TempFolder folder;
  std::unique_ptr<DKDoc> saved;
  const std::unique_ptr<DKDoc> made = dkDocCreate(50, 50);
  dkDocSetInfo(made.get(), "Title", u"Kept");
  DKDict* resources = dkDictMakeDict(dkDocGetPage(made.get(), 0)->dict, DKN.Resources);
  // The page's fonts now refer to the document's information. Clearing out fonts that the page
  // does not use must not remove the title, which is a mere key of that dictionary.
  dkDictPut(resources, DKN.Font, *dkDictFind(made->xref.trailer, DKN.Info));
  ASSERT_EQ(dkDocSave(made.get(), folder.file("a.pdf")), 0);
  ASSERT_EQ(dkDocOpen(folder.file("a.pdf"), {}, saved), 0);
  EXPECT_EQ(dkDocGetInfo(saved.get(), "Title"), u"Kept");
}

TEST(Save, ACopyLeavesTheDocumentToBeSaved) {
  const TempFolder folder;
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpen(folder.write("a.pdf", PdfBuilder::Page("").File()), {}, doc), 0);
  dkDocInsertBlankPage(doc.get(), 1, 10, 10);
  {
    // The lock ends with this block, before the save to the document's own path.
    const DKModifyLock lock(doc.get());
    ASSERT_EQ(dkDocSave(doc.get(), folder.file("copy.pdf")), 0);
  }
  // A copy elsewhere does not count as saving. Only the save to the path the document was opened
  // from clears the mark.
  EXPECT_TRUE(dkDocIsModified(doc.get()));
  ASSERT_EQ(dkDocSave(doc.get(), folder.file("a.pdf")), 0);
  EXPECT_FALSE(dkDocIsModified(doc.get()));
}

TEST(Save, NamesTheProgramOnceAndLeavesOutLostAnnotations) {
  const TempFolder folder;
  PdfBuilder pdf = PdfBuilder::Page("");
  const int text = pdf.Add("<</Subtype/Text/Rect[0 0 9 9]>>");
  const std::string path = folder.write("a.pdf", pdf.File());
  const DKSettingsScope scope;
  dkSettings().appName = "Other Edition";
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpen(path, {}, doc), 0);
  dkDocSetInfo(doc.get(), "Creator", u"Writer");
  DKArray* annots = dkDictMakeArray(dkDocGetPage(doc.get(), 0)->dict, DKN.Annots);
  // Nothing defines 99 and 98, and they stand on both sides of the real annotation, so dropping
  // them must neither skip nor lose the one between.
  for (const int number : {99, text, 98})
    dkArrayAppend(annots, DKObj::Ref(dkRefMake(static_cast<unsigned>(number), 0)));
  // Runs twice, and the second time the file already has the program's name, which must not be
  // added again. Each run replaces the document, so pointers into the old one must be fetched
  // anew.
  const auto saveAndOpen = [&] {
    ASSERT_EQ(dkDocSave(doc.get(), path), 0);
    ASSERT_EQ(dkDocOpen(path, {}, doc), 0);
    EXPECT_EQ(dkDocGetInfo(doc.get(), "Creator"), u"Writer(Other Edition)");
  };
  saveAndOpen();
  annots = dkDictGetArray(dkDocGetPage(doc.get(), 0)->dict, DKN.Annots);
  ASSERT_EQ(dkArrayGetCount(annots), 1u);
  dkXRefDeleteObj(doc.get(), dkArrayGet(annots, 0).asDict()->ref);
  saveAndOpen();
  // With its last annotation gone the page loses the whole entry and does not keep an empty list.
  EXPECT_FALSE(dkDictFind(dkDocGetPage(doc.get(), 0)->dict, DKN.Annots));
}

TEST(Save, ObjectsArePackedUnlessOldReadersAreToReadThem) {
  const TempFolder folder;
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpen(folder.write("a.pdf", PdfBuilder::Page("").File()), {}, doc), 0);  // with a table
  ASSERT_EQ(dkDocSave(doc.get(), folder.file("b.pdf")), 0);
  EXPECT_NE(readWholeFile(folder.file("b.pdf")).find("/ObjStm"), std::string::npos);
  const DKSettingsScope settings;
  // Object streams came with PDF 1.5, so a file for 1.4 readers needs the plain table instead.
  dkSettings().savePDF14 = true;
  ASSERT_EQ(dkDocSave(doc.get(), folder.file("c.pdf")), 0);
  EXPECT_TRUE(readWholeFile(folder.file("c.pdf")).starts_with("%PDF-1.4"));
  // The line break in front keeps "startxref", which also stands in files without a table, from
  // matching.
  EXPECT_NE(readWholeFile(folder.file("c.pdf")).find("\nxref\n"), std::string::npos);
}
