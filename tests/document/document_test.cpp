// Files open, damaged and encrypted ones too, and are saved whole.
#include <gtest/gtest.h>

#include <cstdlib>

#include "dkd/document/dkdocpages.h"
#include "dkd/document/dksettings.h"
#include "dkd/file/dkfilters.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dksave.h"
#include "dkd/security/dksecurity.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkprogress.h"
#include "global/vnkscramble.h"
#include "tests/support/pdfbuilder.h"
#include "tests/support/tempfolder.h"

namespace {

// These are 14 bytes, and the damage cases look for "/Length 14" in the finished file. Another
// text here needs another number there.
constexpr char kContent[] = "0 0 10 10 re f";

// Opens a file held in memory and passes on the code of dkDocOpenSource, which is 0 when it
// opened. The bytes are moved in, so a caller that needs them again must pass a copy.
int openBytes(std::string bytes, std::unique_ptr<DKDoc>& doc, istrview password = {}) {
  return dkDocOpenSource(VNKSource::FromMemory(std::move(bytes)), password, doc);
}

// Expects /Contents of page 0 to be one stream, not an array. A decoding error is reported here
// but does not end the test, so the caller's comparison still runs on whatever bytes came out.
std::string firstContent(DKDoc* doc) {
  DKStreamData data;
  EXPECT_EQ(dkStreamDecode(dkDictGet(dkDocGetPage(doc, 0)->dict, DKN.Contents).asStream(), data), 0);
  return data.bytes;
}

// Changes the first match only, and reports a missing one, so that a case whose damage was not
// done can't pass unnoticed. A text of equal length keeps the offsets in the table right. One of
// another length moves all that follows it, and the table no longer fits.
std::string replaced(std::string text, std::string_view from, std::string_view to) {
  const std::size_t at = text.find(from);
  EXPECT_NE(at, std::string::npos) << from;
  return at == std::string::npos ? text : text.replace(at, from.size(), to);
}

// True only for exit code 0; qpdf ends with another code for warnings too, so a file it merely
// complains about is refused. The path stands in single quotes for the shell and must hold none
// itself.
bool qpdfAccepts(const std::string& path, const std::string& options = "") {
  return std::system(("qpdf --check " + options + " '" + path + "' > /dev/null 2>&1").c_str()) == 0;
}

}  // namespace

TEST(Document, DamagedFilesOpenWithWhatTheyHave) {
  // Each case does one kind of damage to this same file, so the expectations in the loop hold for
  // all of them: one page, the same content, a height of 100. For the circular Prev the offset is
  // taken from the unchanged file. It stays right because the insertion is in the trailer, behind
  // the table, and so the table names itself as the one before.
  const std::string file = PdfBuilder::Page(kContent).File();
  const struct {
    const char* what;
    std::string bytes;
  } cases[] = {
      {"as it is", file},
      {"bytes before the header", "junk junk\n" + file},
      {"wrong startxref", PdfBuilder::Page(kContent).File(7)},
      {"no end", file.substr(0, file.find("xref\n0 "))},
      {"wrong Length", replaced(file, "/Length 14", "/Length 99")},
      {"Length that names its own stream", replaced(file, "/Length 14", "/Length 4 0 R")},
      {"filter that is none", replaced(file, "/Length 14", "/Filter/Identity/Length 14")},
      {"shifted objects", replaced(file, "%PDF-1.4\n", "%PDF-1.4\n%more\n")},
      {"no page tree", replaced(file, "/Kids[3 0 R]", "/Kids[9 0 R]")},
      {"circular page tree", replaced(file, "/Kids[3 0 R]", "/Kids[2 0 R 3 0 R]")},
      {"circular Prev", replaced(file, "/Size 5", "/Prev " + std::to_string(file.find("xref\n0")) + "/Size 5")},
  };
  for (const auto& c : cases) {
    std::unique_ptr<DKDoc> doc;
    ASSERT_EQ(openBytes(c.bytes, doc), 0) << c.what << ": " << vnkErrorMessage();
    ASSERT_EQ(dkDocGetPageCount(doc.get()), 1) << c.what;
    EXPECT_EQ(firstContent(doc.get()), kContent) << c.what;
    EXPECT_NEAR(dkDocGetPage(doc.get(), 0)->mediaBox.height(), 100, 0.01) << c.what;
  }
}

// A later revision that says there is nothing before it, though it lacks the page.
TEST(Document, ATableThatForgotTheOneBeforeItIsNotBelieved) {
  // Object 5 is empty and is the only one the added table lists. The trailer names object 1 as its
  // catalogue, but with Prev 0 no table leads there, so the page can be found only if the older
  // part of the file is still looked at.
  const std::string file = PdfBuilder::Page(kContent).File(), added = "5 0 obj<<>>endobj\n";
  char place[32];
  // An offset in a table has ten digits with leading zeros. The added object begins where the
  // first file ended, at file.size(), and the table begins behind that object, which is the sum
  // given after startxref.
  std::snprintf(place, sizeof place, "%010zu", file.size());
  const std::string table = "xref\n5 1\n" + std::string(place) +
                            " 00000 n \ntrailer<</Size 6/Root 1 0 R/Prev 0>>\nstartxref\n" +
                            std::to_string(file.size() + added.size()) + "\n%%EOF\n";
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(openBytes(file + added + table, doc), 0) << vnkErrorMessage();
  ASSERT_EQ(dkDocGetPageCount(doc.get()), 1);
  EXPECT_EQ(firstContent(doc.get()), kContent);
}

// What old readers are not to see is free in the table, and a stream beside it tells where it lies.
TEST(Document, HybridFilesShowWhatTheirTableHides) {
  PdfBuilder pdf = PdfBuilder::Page(kContent);
  // Taken before the stream is added. Object 5 is put behind object 4, so the offset stays right.
  const std::size_t content = pdf.File().find("4 0 obj");
  // The stream has one row, for object 4: /Index[4 1] starts at 4 and counts one. /W[1 2 0] gives
  // the row one byte for the type, 1 for an object in use, two bytes for the offset with the high
  // one first, and none for the generation. The offset must therefore stay below 65536.
  pdf.AddStream("/Type/XRef/W[1 2 0]/Index[4 1]/Size 6",
                std::string{'\1', static_cast<char>(content >> 8), static_cast<char>(content)});
  std::string file = pdf.File();
  // The offset of object 5 is found before the trailer grows. As the trailer comes last, the
  // insertion moves no object.
  file = replaced(file, "/Size 6/Root", "/XRefStm " + std::to_string(file.find("5 0 obj")) + "/Size 6/Root");
  char place[32];
  // This is the row of object 4 up to its letter. The row that replaces it has the same length and
  // ends in f, so the table itself calls the page's content free.
  std::snprintf(place, sizeof place, "%010zu 00000 ", content);
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(openBytes(replaced(file, place + std::string("n"), "0000000000 00000 f"), doc), 0);
  // A repair would find object 4 by its "4 0 obj" whatever the tables say, and the content below
  // would then prove nothing about the hybrid entry.
  EXPECT_FALSE(doc->xref.repaired);
  EXPECT_EQ(firstContent(doc.get()), kContent);
}

TEST(Document, ATrailerWithinAnAttachedFileIsNotTheFilesOwn) {
  PdfBuilder pdf = PdfBuilder::Page(kContent);
  // The text in the stream looks like a trailer that asks for an unknown encryption. If a search
  // for trailers looked into streams and took this one, the file would count as encrypted. The
  // shift of 7 given to File below spoils the cross-reference, so that such a search is needed.
  pdf.AddStream("/Type/EmbeddedFile", "trailer <</Root 1 0 R/Encrypt<</Filter/Unknown>>>>");
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(openBytes(pdf.File(7), doc), 0) << vnkErrorMessage();
  EXPECT_EQ(firstContent(doc.get()), kContent);
}

TEST(Document, APageTreeWithFaultsIsSavedSound) {
  const std::string file = PdfBuilder::Page(kContent).File();
  // Its object 5 consists of nothing but a reference to the page. The first case makes it the kid,
  // so two steps lead from the list to the page.
  PdfBuilder chain = PdfBuilder::Page(kContent);
  chain.Add("3 0 R");
  const struct {
    const char* what;
    std::string bytes;
  } cases[] = {
      {"an object that is a reference", replaced(chain.File(), "/Kids[3 0 R]", "/Kids[5 0 R]")},
      {"the page is the root of the tree", replaced(file, "/Pages 2 0 R", "/Pages 3 0 R")},
      {"a page without type", replaced(file, "/Type/Page/Parent", "/Parent")},
      {"a kid without its list", replaced(file, "/Kids[3 0 R]", "/Kids 3 0 R ")},
      {"an empty name before a kid", replaced(file, "/Kids[3 0 R]", "/Kids[/ 3 0 R]")},
      {"a catalogue with the number 0", replaced(replaced(file, "1 0 obj", "0 0 obj"), "/Root 1 0 R", "/Root 0 0 R")},
      {"a catalogue that says it is a page", replaced(file, "/Type/Catalog", "/Type/Page   ")},
      {"an empty page", replaced(file, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<>>>>", "<<>>")},
  };
  // Each faulty file is opened, written and opened again, and what is checked is the second
  // document. The written file must have one page of /Type/Page, also where the input gave the
  // page no type or no entries at all, and its table must serve without a repair.
  for (const auto& c : cases) {
    std::unique_ptr<DKDoc> doc, saved;
    ASSERT_EQ(openBytes(c.bytes, doc), 0) << c.what;
    VNKMemoryOutput out;
    ASSERT_EQ(dkDocWrite(doc.get(), out, nullptr, {}), 0) << c.what;
    ASSERT_EQ(openBytes(out.Take(), saved), 0) << c.what;
    EXPECT_FALSE(saved->xref.repaired) << c.what;
    EXPECT_EQ(dkDocGetPageCount(saved.get()), 1) << c.what;
    EXPECT_TRUE(dkDictGet(dkDocGetPage(saved.get(), 0)->dict, DKN.Type).isName(DKN.Page)) << c.what;
  }
}

TEST(Document, LostPagesAreBlankAndTheOthersKeepTheirNumbers) {
  // The list has three entries: a lost object, the page and null. With a Count of 3 the gaps are
  // pages, so the real page has index 1. With a Count of 1 the gaps are left out and it has index
  // 0.
  for (const int count : {3, 1}) {
    PdfBuilder pdf = PdfBuilder::Page(kContent);
    pdf.Replace(2, "<</Type/Pages/Kids[9 0 R 3 0 R null]/Count " + std::to_string(count) + ">>");
    pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/MediaBox[0 0 70 80]>>");
    std::unique_ptr<DKDoc> doc;
    ASSERT_EQ(openBytes(pdf.File(), doc), 0);
    ASSERT_EQ(dkDocGetPageCount(doc.get()), count) << "a list with gaps that it does not count is sound";
    EXPECT_TRUE(dkDictFind(dkDocGetPage(doc.get(), count == 3 ? 1 : 0)->dict, DKN.Contents));
    // With three pages this is the blank one, which takes its width of 70 from the page behind it.
    // With one page it is that page itself.
    EXPECT_EQ(dkDocGetPage(doc.get(), 0)->mediaBox.width(), 70);
    // Blank pages put in while opening don't count as a change by the user, so a file that was
    // only looked at is not reported as modified.
    EXPECT_FALSE(dkDocIsModified(doc.get()));
  }
}

TEST(Document, APageTreeMayBeAList) {
  // The nodes form a chain, each holding one page and the next node, so the tree is almost 5000
  // levels deep. Code that calls itself for each level would need as much stack.
  constexpr int count = 5000;
  PdfBuilder pdf = PdfBuilder::Page("");
  // Only the root has a Count and a MediaBox. The nodes below have neither.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 5000/MediaBox[0 0 200 100]>>");
  for (int i = 1; i < count; ++i) {  // objects 5, 7, ... are nodes, those behind them pages
    // For i = 1 the node is object 5 and its page object 6, for i = 2 they are 7 and 8. The node
    // must be added before its page, since Add numbers the objects in order. The last node, for i
    // = 4999, is 10001 and names no further one. With object 3 that makes 5000 pages.
    const int node = 3 + 2 * i;
    pdf.Add("<</Type/Pages/Parent " + std::to_string(i == 1 ? 2 : node - 2) + " 0 R/Kids[" + std::to_string(node + 1) +
            " 0 R" + (i + 1 < count ? " " + std::to_string(node + 2) + " 0 R" : "") + "]>>");
    pdf.Add("<</Type/Page/Parent " + std::to_string(node) + " 0 R>>");
  }
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(openBytes(pdf.File(), doc), 0);
  ASSERT_EQ(dkDocGetPageCount(doc.get()), count);
  // The last page inherits its size from the root, through all the nodes between them.
  EXPECT_NEAR(dkDocGetPage(doc.get(), count - 1)->mediaBox.width(), 200, 0);
}

TEST(Document, APageThatIsListedTwiceIsThereTwice) {
  // The Count goes with the old text, so the number of pages has to come from the list. Both
  // entries name object 3.
  const std::string file = replaced(PdfBuilder::Page(kContent).File(), "/Kids[3 0 R]/Count 1", "/Kids[3 0 R 3 0 R]");
  std::unique_ptr<DKDoc> doc, saved;
  ASSERT_EQ(openBytes(file, doc), 0);
  ASSERT_EQ(dkDocGetPageCount(doc.get()), 2);
  // Only one of the two entries may go. The other page still needs the same content, as the
  // reopened file shows.
  ASSERT_EQ(dkDocDeletePages(doc.get(), 0, 0), 0);
  VNKMemoryOutput out;
  ASSERT_EQ(dkDocWrite(doc.get(), out, nullptr, {}), 0);
  ASSERT_EQ(openBytes(out.Take(), saved), 0);
  EXPECT_EQ(firstContent(saved.get()), kContent);
}

TEST(Document, WhatIsNoPDFIsRefusedWithAnError) {
  std::unique_ptr<DKDoc> doc;
  // An empty file, plain text, a header with nothing behind it and a long run of zeros. After each
  // failure doc must still be null, so that a caller can't go on with half a document.
  for (const std::string& bytes :
       {std::string(), std::string("hello"), std::string("%PDF-1.4\n"), std::string(100000, '\0')}) {
    EXPECT_NE(openBytes(bytes, doc), 0);
    EXPECT_FALSE(doc);
  }
  // A file that can't be opened has its own code, unlike the cases above, where any code but 0
  // will do.
  EXPECT_EQ(dkDocOpen("/no/such/file.pdf", {}, doc), VNK_OPEN_FAILED);
}

TEST(Document, AnObjectNumberInTheMillionsCostsNothing) {
  std::string file = PdfBuilder::Page(kContent).File();
  // Both the object and the reference to it get the new number, so the page still has its content.
  // The longer text moves what follows, and the old table fits no more.
  file = replaced(replaced(file, "4 0 obj", "8000000 0 obj"), "/Contents 4 0 R", "/Contents 8000000 0 R");
  // Both forms of cross-reference are tried, as each has its own way to leave out unused numbers.
  for (const auto form : {DKSaveOptions::Form::Table, DKSaveOptions::Form::Stream}) {
    std::unique_ptr<DKDoc> doc, saved;
    ASSERT_EQ(openBytes(file, doc), 0);
    DKSaveOptions options;
    options.form = form;
    VNKMemoryOutput out;
    ASSERT_EQ(dkDocWrite(doc.get(), out, nullptr, options), 0);
    const std::string bytes = out.Take();
    // A table with a row of 20 bytes for each number up to 8000000 would take 160 MB. The limit
    // shows that the gap is not written out.
    EXPECT_LT(bytes.size(), 2000u);
    ASSERT_EQ(openBytes(bytes, saved), 0);
    EXPECT_EQ(firstContent(saved.get()), kContent);
    EXPECT_FALSE(saved->xref.repaired);
  }
}

TEST(Document, ALateRepairKeepsTheCatalogue) {
  // The resources name object 5, but neither the page count nor the content needs it. A fault in
  // it is thus met only when the save follows all references.
  PdfBuilder pdf = PdfBuilder::Page(kContent, "/Properties<</X 5 0 R>>");
  pdf.Add("[1]");
  // A false lead for the repair: this catalogue comes later in the file than the true one, and its
  // page tree, object 9, does not exist. The trailer put at the end of the file names it as well.
  pdf.Add("<</Type/Catalog/Pages 9 0 R>>");
  std::unique_ptr<DKDoc> doc, saved;
  // "oXj" is as long as "obj", so the table stays right for all other objects and the file opens
  // without a repair.
  ASSERT_EQ(openBytes(replaced(pdf.File(), "5 0 obj", "5 0 oXj") + "%trailer<</Root 6 0 R>>\n", doc), 0);
  EXPECT_FALSE(doc->xref.repaired);
  VNKMemoryOutput out;
  ASSERT_EQ(dkDocWrite(doc.get(), out, nullptr, {}), 0);
  EXPECT_TRUE(doc->xref.repaired) << "object 5 is not where the table says";
  // Had the repair taken object 6 for the catalogue, the saved file would have lost its page.
  ASSERT_EQ(openBytes(out.Take(), saved), 0);
  EXPECT_EQ(firstContent(saved.get()), kContent);
}

// The table is sound but for the place of the page, so the repair begins while the pages are read.
TEST(Document, AStoppedRepairOpensNoPartOfTheFile) {
  const std::string file = PdfBuilder::Page(kContent).File();
  char place[16];
  std::snprintf(place, sizeof place, "%010zu", file.find("3 0 obj"));
  // Ten digits replace ten digits, so the table keeps its form and only the row of object 3 leads
  // to a wrong place.
  const std::string damaged = replaced(file, place, "0000000002");
  std::unique_ptr<DKDoc> doc;
  {
    VNKProgress progress;
    progress.Cancel();
    // Declared after progress and so destroyed before it. The settings are put back while the
    // object that openProgress points to still exists.
    const DKSettingsScope scope;
    dkSettings().openProgress = &progress;
    EXPECT_EQ(openBytes(damaged, doc), VNK_CANCEL);
    EXPECT_FALSE(doc);
  }
  // The same bytes open once nothing stops the repair, so the refusal above came from the
  // cancelling and not from the damage.
  ASSERT_EQ(openBytes(damaged, doc), 0);
  EXPECT_EQ(firstContent(doc.get()), kContent);
}

// Else the next objects would become part of the page's content, or be missing when the table is rebuilt.
TEST(Document, AStreamWithoutItsEndStopsBeforeTheNextObject) {
  // The right length, one that is too short, and one that reaches into the objects behind. A shift
  // of 0 leaves the table usable, and 7 makes the objects be searched for.
  for (const char* length : {"14", "3", "99"}) {
    for (const int shift : {0, 7}) {
      PdfBuilder pdf = PdfBuilder::Page(kContent, "/Properties<</X 5 0 R>>");
      // There is no endstream here. The next one belongs to the stream of object 6, so a plain
      // search for that word would swallow object 5 on the way.
      pdf.Replace(4, "<</Length " + std::string(length) + ">>\nstream\n" + kContent);
      pdf.Add("<</Name(next)>>");
      pdf.AddStream("", "another stream");
      std::unique_ptr<DKDoc> doc;
      ASSERT_EQ(openBytes(pdf.File(shift), doc), 0) << vnkErrorMessage();
      EXPECT_EQ(firstContent(doc.get()), kContent) << length << ' ' << shift;
      const DKObj next = dkDocGetObj(doc.get(), dkRefMake(5, 0));
      EXPECT_EQ(dkDictGet(next.asDict(), DKN.Name).asString(), "next") << length << ' ' << shift;
    }
  }
}

TEST(Document, RepairFindsObjectsInObjectStreamsAndTheLastVersionOfEach) {
  PdfBuilder pdf;
  pdf.Add("<</Type/Catalog/Pages 5 0 R>>");
  pdf.Add("<</Length 3>>\nstream\nold\nendstream");
  // The index is "5 0 6 40 ", nine bytes, hence /First 9. Object 5 is read from offset 0 behind it
  // and object 6 from offset 40. The page tree and the page exist only in here, so a repair has to
  // unpack the stream to find any page.
  const std::string packed = dkFlateEncode(
      "5 0 6 40 <</Type/Pages/Kids[6 0 R]/Count 1>>             <</Type/Page/Parent 5 0 R/MediaBox[0 0 9 9]/Contents 2 "
      "0 R>>");
  pdf.AddStream("/Type/ObjStm/N 2/First 9/Filter/FlateDecode", packed);
  std::string file = pdf.File(3);
  // A second object 2 behind the first. The page's content is object 2, so the text read at the
  // end tells which version was taken.
  file.insert(file.find("xref\n0"), "2 0 obj\n<</Length 3>>\nstream\nnew\nendstream\nendobj\n");
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(openBytes(file, doc), 0) << vnkErrorMessage();
  EXPECT_EQ(firstContent(doc.get()), "new");
}

TEST(Document, ASaveKeepsValuesAndLeavesOutWhatNothingNames) {
  const TempFolder folder;
  PdfBuilder pdf = PdfBuilder::Page(kContent, "/Properties<</X 5 0 R>>");
  // Values that are easily spoilt: 9007199254740993 is 2^53 + 1, which a double can't hold. The
  // others are a bracket escaped in a string, a string with a zero byte, a name with a space
  // written as #20, an exponent and a name without letters.
  pdf.Add("[0.00049 9007199254740993 (a\\)b) <00ff> /A#20B 1e-7 / 7]");
  // Object 6, which no other object refers to.
  pdf.AddStream("", "a secret that was deleted");
  // The length is object 7, added next. After saving it must stand in the stream's own dictionary,
  // and then nothing names object 7 any more.
  pdf.Replace(4, "<</Length 7 0 R>>\nstream\n" + std::string(kContent) + "\nendstream");
  pdf.Add("14");
  const std::string in = folder.write("in.pdf", pdf.File()), out = folder.file("out.pdf");
  for (const auto form : {DKSaveOptions::Form::Table, DKSaveOptions::Form::Stream}) {
    std::unique_ptr<DKDoc> doc, saved;
    ASSERT_EQ(dkDocOpen(in, {}, doc), 0);
    DKSaveOptions options;
    options.form = form;
    ASSERT_EQ(dkDocSave(doc.get(), out, nullptr, options), 0) << vnkErrorMessage();
    EXPECT_TRUE(qpdfAccepts(out));
    EXPECT_EQ(readWholeFile(out).find("secret"), std::string::npos);
    ASSERT_EQ(dkDocOpen(out, {}, saved), 0);
    EXPECT_TRUE(dkDocGetObj(saved.get(), dkRefMake(7, 0)).isNull()) << "lengths stand in their streams";
    EXPECT_EQ(firstContent(saved.get()), kContent);
    const DKArray* values =
        dkDictGetArray(dkDictGetDict(dkDocGetPage(saved.get(), 0)->resources, DKN.Properties), DKN.X);
    ASSERT_EQ(dkArrayGetCount(values), 8u);
    EXPECT_EQ(values->items[0].asReal(), 0.00049);
    EXPECT_EQ(values->items[1].asInt(), 9007199254740993);
    EXPECT_EQ(values->items[2].asString(), "a)b");
    // The length is given because the text begins with a zero byte, where a plain literal would
    // end.
    EXPECT_EQ(values->items[3].asString(), std::string_view("\0\xFF", 2));
    EXPECT_EQ(values->items[4].asName(), dkNameCreate("A B"));
    EXPECT_EQ(values->items[6].asName(), dkNameCreate(""));
    EXPECT_EQ(values->items[7].asInt(), 7);
  }
}

TEST(Document, ACancelledSaveLeavesTheOldFile) {
  const TempFolder folder;
  const std::string path = folder.write("in.pdf", PdfBuilder::Page(kContent).File()), before = readWholeFile(path);
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpen(path, {}, doc), 0);
  VNKProgress progress;
  // Cancelled before the save begins, so the save has to give up by itself at its first look.
  progress.Cancel();
  EXPECT_EQ(dkDocSave(doc.get(), path, &progress), VNK_CANCEL);
  EXPECT_EQ(readWholeFile(path), before);
  // The folder still holds one entry, so no temporary file was left behind.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path()), {}), 1);
  // The same document is saved again, so the cancelled attempt must not have harmed it either.
  EXPECT_EQ(dkDocSave(doc.get(), path), 0) << "over the file it was read from";
  EXPECT_TRUE(qpdfAccepts(path));
}

TEST(Document, EncryptedFilesOpenWithEitherPasswordAndAreSavedSo) {
  const TempFolder folder;
  const std::string plain = folder.write("plain.pdf", PdfBuilder::Page(kContent).File()), out = folder.file("out.pdf");
  // Key lengths of 40, 128 and 256 bits, with and without AES at 128, with metadata left readable,
  // and with the older revision 5 at 256. qpdf makes the weak ones only with --allow-weak-crypto.
  for (const char* kind : {"40 --", "128 --use-aes=n --", "128 --use-aes=y --", "128 --cleartext-metadata --", "256 --",
                           "256 --force-R5 --"}) {
    const std::string path = folder.file("encrypted.pdf");
    ASSERT_EQ(std::system(("qpdf --allow-weak-crypto --encrypt user owner " + std::string(kind) + " '" + plain + "' '" +
                           path + "' 2>/dev/null")
                              .c_str()),
              0)
        << kind;
    std::unique_ptr<DKDoc> doc;
    EXPECT_EQ(dkDocOpen(path, u"wrong", doc), VNK_MISMATCH) << kind;
    // Without a password the result is the same as with a wrong one, because the user password is
    // not empty.
    EXPECT_EQ(dkDocOpen(path, {}, doc), VNK_MISMATCH) << kind;
    for (const istrview password : {u"user", u"owner"}) {
      ASSERT_EQ(dkDocOpen(path, password, doc), 0) << kind << ": " << vnkErrorMessage();
      EXPECT_EQ(firstContent(doc.get()), kContent) << kind;
      // Either password opens the file, but only the owner's gives the owner's rights.
      EXPECT_EQ(doc->security->ownerAccess, password == u"owner") << kind;
      ASSERT_EQ(dkDocSave(doc.get(), out), 0);
      // The document was opened with one password, yet the saved file has to accept both.
      EXPECT_TRUE(qpdfAccepts(out, "--password=user")) << kind;
      EXPECT_TRUE(qpdfAccepts(out, "--password=owner")) << kind;
    }
  }
}

TEST(Document, PagesAreInsertedMovedAndDeleted) {
  const TempFolder folder;
  const std::string path = folder.file("out.pdf");
  const std::unique_ptr<DKDoc> doc = dkDocCreate(100, 100);
  // Page i is 100 + i wide, so a width tells where a page stood at first, whatever its index is
  // now.
  for (int i = 1; i < 80; ++i) dkDocInsertBlankPage(doc.get(), i, 100 + i, 100);
  // The widths now begin 170, 171, 100, 101. Deleting index 2 takes out the 100, which leaves 79
  // pages and puts 102 at index 3.
  ASSERT_EQ(dkDocMovePages(doc.get(), 70, 71, 0), 0);
  ASSERT_EQ(dkDocDeletePages(doc.get(), 2, 2), 0);
  EXPECT_NE(dkDocMovePages(doc.get(), 3, 6, 5), 0) << "into itself";
  // The target is an index before the move. For pages 3 to 6, both 3 and 7 mean the place where
  // they already are, so nothing may change. The target 5 above lies within them and is refused.
  for (const int same : {3, 7}) {
    ASSERT_EQ(dkDocMovePages(doc.get(), 3, 6, same), 0);
    EXPECT_NEAR(dkDocGetPage(doc.get(), 3)->mediaBox.width(), 102, 0.01) << "right before or behind itself";
  }
  EXPECT_NE(dkDocDeletePages(doc.get(), 0, 78), 0) << "all of them";
  ASSERT_EQ(dkDocSave(doc.get(), path), 0);
  EXPECT_TRUE(qpdfAccepts(path));
  std::unique_ptr<DKDoc> saved;
  ASSERT_EQ(dkDocOpen(path, {}, saved), 0);
  ASSERT_EQ(dkDocGetPageCount(saved.get()), 79);
  for (const auto& [index, width] : {std::pair{0, 170}, {1, 171}, {2, 101}, {78, 179}})
    EXPECT_NEAR(dkDocGetPage(saved.get(), index)->mediaBox.width(), width, 0.01) << index;
}

TEST(Document, FilesOfOlderEditionsAreRead) {
  std::string scrambled = kContent;
  vnkScrambleBytes(scrambled);
  PdfBuilder pdf = PdfBuilder::Page("");
  // The Length of 3 is wrong on purpose. The size of the scrambled bytes is in the other entry, so
  // a reader that trusts Length gets too little.
  pdf.Replace(4, "<</Filter/VelnoDecrypt/Length 3/VelnoLength2 " + std::to_string(scrambled.size()) + ">>\nstream\n" +
                     scrambled + "\nendstream");
  std::unique_ptr<DKDoc> doc, saved;
  ASSERT_EQ(openBytes(pdf.File(), doc), 0);
  EXPECT_EQ(firstContent(doc.get()), kContent);
  VNKMemoryOutput out;
  ASSERT_EQ(dkDocWrite(doc.get(), out, nullptr, {}), 0);
  const std::string bytes = out.Take();
  // The save writes the content in the ordinary way, without the entry of the old filter, and it
  // must still read the same.
  EXPECT_EQ(bytes.find("VelnoLength2"), std::string::npos);
  ASSERT_EQ(openBytes(bytes, saved), 0);
  EXPECT_EQ(firstContent(saved.get()), kContent);
}

TEST(Document, ANewDocumentSaysWhenAndByWhatItWasMade) {
  const std::unique_ptr<DKDoc> doc = dkDocCreate(100, 100);
  // The entries made at creation don't count as a change.
  EXPECT_FALSE(dkDocIsModified(doc.get()));
  EXPECT_EQ(dkDocGetInfo(doc.get(), "Producer"), u"Dovra");
  // Only the prefix of a PDF date and the first digit of the year are fixed, as the rest depends
  // on the clock.
  EXPECT_TRUE(dkDocGetInfo(doc.get(), "CreationDate").starts_with(u"D:2"));
}
