// Small files that were made to cost much: reading and saving them takes no longer than their size explains.
#include <gtest/gtest.h>

#include <ctime>

#include "dkd/document/dkdocpages.h"
#include "dkd/document/dkrevision.h"
#include "dkd/file/dkfilters.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dksave.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "tests/support/pdfbuilder.h"

namespace {

constexpr double kSeconds = 10;  // of processor time; sanitizers need some
// Has neither a Size nor a startxref behind it. Files that end with it have no table to go by, and
// their objects must be searched for.
constexpr char kTrailer[] = "trailer\n<</Root 1 0 R>>\n";

// Adds whole copies, so the result can be longer than size. For "trailer<<" and 2097152 it is
// 233017 copies, or 2097153 bytes. The text must not be empty, or the loop would not end.
std::string repeated(std::string_view text, std::size_t size) {
  std::string out;
  while (out.size() < size) out += text;
  return out;
}

std::string damagedPage() {
  // Cut right before the table, which leaves the header and the objects, with no trailer and no
  // startxref.
  const std::string file = PdfBuilder::Page("").File();
  return file.substr(0, file.find("xref\n0 "));
}

// A file whose catalogue refers to objects that all lie in one object stream, each at `offset(i)` of `objects`.
template <class Offset>
std::string packedFile(int count, std::string_view objects, Offset offset) {
  // High enough to stay clear of the page's objects and of the object stream, which is number 5.
  constexpr int first = 10;
  std::string index, references;
  for (int i = 0; i < count; ++i) {
    // The index has pairs of number and offset, such as "10 0 11 6 ". Offsets count from the end
    // of the index, which is why /First is its size.
    index += std::to_string(first + i) + " " + std::to_string(offset(i)) + " ";
    references += std::to_string(first + i) + " 0 R ";
  }
  PdfBuilder pdf = PdfBuilder::Page("");
  // The catalogue names all the packed objects, so a save has to load them all.
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/X[" + references + "]>>");
  pdf.AddStream("/Type/ObjStm/Filter/FlateDecode/N " + std::to_string(count) + "/First " + std::to_string(index.size()),
                dkFlateEncode(index + std::string(objects)));
  const std::string file = pdf.File();
  return file.substr(0, file.find("xref\n0 ")) + kTrailer;
}

// A file with another revision behind it, which has these objects.
std::string withAddition(const std::string& file, const std::vector<std::pair<int, std::string>>& objects) {
  // Each object gets a section of its own in the table: a line "number 1" and one row of 20 bytes.
  // The numbers may thus have gaps. The row is written before the object is appended, while
  // bytes.size() is still the place where it will begin.
  std::string bytes = file, table;
  int last = 0;
  for (const auto& [number, body] : objects) {
    char line[40];
    std::snprintf(line, sizeof line, "%d 1\n%010zu 00000 n \n", number, bytes.size());
    table += line;
    bytes += std::to_string(number) + " 0 obj\n" + body + "\nendobj\n";
    last = std::max(last, number);
  }
  // The last startxref is looked for, and its number begins ten bytes on, behind the word and the
  // line break. It becomes Prev, so a file that already has an addition can get another.
  const std::string start = std::to_string(bytes.size()), before = file.substr(file.rfind("startxref") + 10);
  return bytes + "xref\n" + table + "trailer\n<</Root 1 0 R/Size " + std::to_string(last + 1) + "/Prev " +
         before.substr(0, before.find('\n')) + ">>\nstartxref\n" + start + "\n%%EOF\n";
}

// Its page leads to object 8, which the table puts into object 8.
std::string fileWithObjectInItself() {
  PdfBuilder pdf = PdfBuilder::Page("");
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/X 8 0 R>>");
  // The cross-reference stream, object 7, is put right behind the file, so the file's size is both
  // its offset and the value for startxref.
  const std::string file = pdf.File(), start = std::to_string(file.size());
  std::string place;
  for (const int shift : {24, 16, 8, 0}) place += static_cast<char>(file.size() >> shift & 0xFF);
  // Two rows of six bytes, as /W[1 4 1] says, for objects 7 and 8. The first has type 1 and the
  // four bytes of the offset. The second has type 2, an object in an object stream, and names
  // stream 8, written \10 in octal, with index 0. The literal needs its length because it holds
  // zero bytes.
  const std::string table = '\1' + place + '\0' + std::string("\2\0\0\0\10\0", 6);
  return file + "7 0 obj\n<</Type/XRef/W[1 4 1]/Index[7 2]/Size 9/Root 1 0 R/Length 12/Prev " +
         std::to_string(file.find("xref\n0 ")) + ">>\nstream\n" + table + "\nendstream\nendobj\nstartxref\n" + start +
         "\n%%EOF\n";
}

}  // namespace

TEST(Hostile, DamagedFilesAreReadInOnePass) {
  constexpr std::size_t size = 1 << 21;
  std::string lengths, streams;
  // Numbers 1 to 4 belong to the page. In the first text each Length is the next object, itself a
  // stream whose Length is the one after, so finding one length can lead through tens of thousands
  // of objects. In the second no stream has a Length or an end.
  for (int i = 5; i < 60000; ++i) {
    const std::string number = std::to_string(i);
    lengths += number + " 0 obj<</Length " + std::to_string(i + 1) + " 0 R>>stream\nx\nendstream endobj\n";
    streams += number + " 0 obj<<>>stream\nabcdef\n";
  }
  const struct {
    const char* what;
    std::string bytes;
  } cases[] = {{"strings without end", repeated("5 0 obj(", size)},
               {"arrays without end", repeated("5 0 obj[", size)},
               {"dictionaries without end", repeated("5 0 obj<</A(", size)},
               {"trailers without end", repeated("trailer<<", size)},
               {"streams without end", streams},
               {"lengths that stand in streams", lengths}};
  for (const auto& c : cases) {
    const std::clock_t start = std::clock();
    std::unique_ptr<DKDoc> doc;
    // The page and its trailer come before the damage, so it can still be found when all the rest
    // is unreadable.
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(damagedPage() + kTrailer + c.bytes), {}, doc), 0) << c.what;
    EXPECT_EQ(doc->pages.size(), 1u) << c.what;
    // Opening may put work off until an object is asked for. Loading them all brings that into the
    // measured time.
    for (std::uint32_t i = 1; i < doc->xref.entries.size(); ++i) dkDocGetObj(doc.get(), dkRefMake(i, 0));
    EXPECT_LT(static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC, kSeconds) << c.what;
  }
}

TEST(Hostile, TablesThatRepeatThemselvesAreGivenUp) {
  // 104857600 zero bytes that pack into very little. With /W[1 0 0] each byte is a row of type 0,
  // a free object.
  const std::string rows = dkFlateEncode(std::string(100 << 20, '\0'));
  std::string file = damagedPage(), start = "0";
  for (int i = 0; i < 40; ++i) {
    const std::string previous = std::exchange(start, std::to_string(file.size()));
    // The list has 20 sections, each of 8000000 rows from number 0 on. They ask for 160 million
    // rows and describe the same objects over and over. Forty such streams are linked through
    // Prev, which would make over four billion rows if all were read.
    file += std::to_string(100 + i) + " 0 obj<</Type/XRef/W[1 0 0]/Root 1 0 R/Index[" + repeated("0 8000000 ", 200) +
            "]/Prev " + previous + "/Filter/FlateDecode/Length " + std::to_string(rows.size()) + ">>stream\n" + rows +
            "\nendstream endobj\n";
  }
  const std::clock_t before = std::clock();
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(file + "startxref\n" + start + "\n"), {}, doc), 0);
  // The rows call the page's objects free, so the page is there only if these tables are dropped
  // and the objects are searched for.
  EXPECT_EQ(doc->pages.size(), 1u);
  EXPECT_LT(static_cast<double>(std::clock() - before) / CLOCKS_PER_SEC, kSeconds);
}

TEST(Hostile, AnObjectWithoutEndHidesNoOthers) {
  std::unique_ptr<DKDoc> doc;
  // The string of object 9 would run on to the end of the file and take the catalogue and the page
  // with it. substr(9) drops the second header, as one already stands in front.
  const std::string file = "%PDF-1.4\n9 0 obj<</A(never closed\n" + damagedPage().substr(9) + kTrailer;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(file), {}, doc), 0);
  // The page tree's root comes from behind the broken object, and with its Count of 1 it is whole.
  EXPECT_NEAR(dkDictGetReal(dkDocGetObj(doc.get(), doc->pages[0].parent).asDict(), DKN.Count), 1, 0);
}

TEST(Hostile, ObjectsThatOverlapAreNotUnfoldedAgainAndAgain) {
  // An array of 524288 numbers. All 20000 objects begin at offset 0, so unfolding each would make
  // over ten billion numbers from a small file.
  const std::string numbers = "[" + repeated("1 ", 1 << 20) + "]";
  const std::clock_t start = std::clock();
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(packedFile(20000, numbers, [](int) { return 0; })), {}, doc), 0);
  VNKMemoryOutput out;
  // The save must fail rather than write a file that lacks objects without a word.
  EXPECT_EQ(dkDocWrite(doc.get(), out, nullptr, {}), VNK_LIMIT) << "some objects are missing";
  EXPECT_LT(doc->pool.Size(), std::size_t{200} << 20);
  EXPECT_LT(static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC, kSeconds);

  std::string small;
  // The counterpart: just as many objects, but each has its own six bytes, so object i lies at i *
  // 6. The limit must not stop them. The last one is 10 + 19999 = 20009.
  for (int i = 0; i < 20000; ++i) small += "[1 2] ";
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(packedFile(20000, small, [](int i) { return i * 6; })), {}, doc), 0);
  EXPECT_EQ(dkDocWrite(doc.get(), out, nullptr, {}), 0) << vnkErrorMessage();
  EXPECT_EQ(dkArrayGetCount(dkDocGetObj(doc.get(), dkRefMake(20009, 0)).asArray()), 2u);
}

TEST(Hostile, ListsThatNameTheSameAgainAndAgainTakeNoTime) {
  PdfBuilder pdf = PdfBuilder::Page("");
  pdf.Replace(
      1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[5 0 R]>>/OutputIntents[<</S/GTS_PDFA1>>]/Metadata 6 0 R>>");
  // The one page is listed 524288 times although Count says 1. The reader has to stop long before
  // the end of the list.
  pdf.Replace(2, "<</Type/Pages/Count 1/MediaBox[0 0 9 9]/Kids[" + repeated("3 0 R ", 3 << 20) + "]>>");
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Annots[<</Subtype/Widget>>]>>");
  // The field is its own child twice over. A walk that doesn't notice would double its work at
  // each level and not come to an end.
  pdf.Add("<</T(a)/Kids[5 0 R 5 0 R]>>");
  // Over 300000 tags that are opened and not closed. Looking for the end of each through the rest
  // of the text would take time that grows with the square of its size.
  pdf.AddStream("/Type/Metadata", repeated("<pdfaid:x ", 3 << 20));
  const std::clock_t start = std::clock();
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
  EXPECT_LT(doc->pages.size(), 20'000u);
  EXPECT_EQ(dkDocDeletePages(doc.get(), 0, 0), 0);
  VNKMemoryOutput out;
  EXPECT_EQ(dkDocWrite(doc.get(), out, nullptr, {}), 0) << vnkErrorMessage();
  EXPECT_LT(static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC, kSeconds);
}

TEST(Hostile, PredictorsTakeNoMoreRoomThanTheirData) {
  PdfBuilder pdf = PdfBuilder::Page("");
  // The first byte is the PNG row type Up, which adds the row above. There is none, so abc stays
  // abc. The literal is in two parts because a, b and c are hex digits and would be read as part
  // of \x02.
  const std::string row = std::string("\x02") + "abc";
  // A row would have 2^28 columns of 64 colours with two bytes each, which is 2^35 bytes or 32
  // GiB. Room may be taken only for the three bytes that are there.
  pdf.AddStream("/Filter/FlateDecode/DecodeParms<</Predictor 12/Columns 268435456/Colors 64/BitsPerComponent 16>>",
                dkFlateEncode(row));
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
  DKStreamData data;
  EXPECT_EQ(dkStreamDecode(dkDocGetObj(doc.get(), dkRefMake(5, 0)).asStream(), data), 0);
  EXPECT_EQ(data.bytes, "abc");
}

// This happens whenever a signed file is opened.
TEST(Hostile, RevisionsAreComparedWhateverTheirObjectsHold) {
  using Objects = std::vector<std::pair<int, std::string>>;
  constexpr int kFirst = 10, kDeep = 150000, kDoubled = 60;
  const auto reference = [](int number) { return std::to_string(number) + " 0 R"; };
  PdfBuilder form = PdfBuilder::Page("");
  form.Replace(1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[5 0 R]>>/StructTreeRoot 6 0 R>>");
  form.Add("<</FT/Ch/T(a)/V(b)>>");
  form.Add("<</K[]>>");
  const std::string plain = form.File();

  Objects nested{{5, "<</FT/Ch/T(a)/V(b)/Kids[10 0 R]>>"}}, doubled{{6, "<</K[10 0 R]>>"}};
  // A chain of almost 150000 fields, each the only kid of the one before. Calling a function for
  // each level would exhaust the stack.
  for (int i = kFirst; i < kDeep; ++i) nested.emplace_back(i, "<</FT/Sig/Kids[" + reference(i + 1) + "]>>");
  // Sixty levels in which each element names the next one twice. There are only 61 objects but
  // 2^60 ways to the last, so the walk has to remember where it has been.
  for (int i = kFirst; i < kFirst + kDoubled; ++i)
    doubled.emplace_back(i, "<</K[" + reference(i + 1) + " " + reference(i + 1) + "]>>");
  doubled.emplace_back(kFirst + kDoubled, "<</Obj 5 0 R>>");

  PdfBuilder parts = PdfBuilder::Page("", "/ColorSpace<</C 5 0 R>>/XObject<</X 10 0 R>>"),
             actions = PdfBuilder::Page("");
  // A pattern colour space whose underlying colour space is itself.
  parts.Add("[/Pattern 5 0 R]");
  actions.Replace(1, "<</Type/Catalog/Pages 2 0 R/OpenAction 10 0 R>>");
  Objects forms, steps;
  for (int i = kFirst; i < kDeep; ++i)
    forms.emplace_back(i, "<</Subtype/Form/BBox[0 0 9 9]/Resources<</XObject<</X " + reference(i + 1) +
                              ">>>>/Length 0>>stream\n\nendstream");
  for (int i = kFirst; i < kFirst + kDoubled; ++i)
    steps.emplace_back(i, "<</S/NOP/Next[" + reference(i + 1) + " " + reference(i + 1) + "]>>");

  // A harmless addition for the cases whose trouble is already in the older revision, so that
  // there is a later one to compare with.
  const Objects other{{9, "<<>>"}};
  const struct {
    const char* what;
    std::string file;
    Objects added;
  } cases[] = {{"a list that holds itself as a value", plain, {{5, "<</FT/Ch/T(a)/V 7 0 R>>"}, {7, "[7 0 R]"}}},
               {"new fields within fields", plain, nested},
               {"old fields within fields", withAddition(plain, nested), other},
               {"elements that all have the next one twice", plain, doubled},
               {"a packed object within itself", fileWithObjectInItself(), other},
               {"a colour space within itself, and forms within forms", withAddition(parts.File(), forms), other},
               {"actions that all have the next one twice", withAddition(actions.File(), steps), other}};
  for (const auto& [what, file, added] : cases) {
    std::unique_ptr<DKDoc> doc;
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(withAddition(file, added)), {}, doc), 0) << what;
    // A repair would replace the tables by a search, and the revisions built here would not be
    // compared as they were written.
    EXPECT_FALSE(doc->xref.repaired) << what;
    // The clock starts after opening, so only the comparison is measured. file.size() is where the
    // older revision ends.
    const std::clock_t begin = std::clock();
    DKRevisionChanges changes;
    EXPECT_EQ(dkDocCompareRevision(doc.get(), file.size(), changes), 0) << what;
    EXPECT_LT(static_cast<double>(std::clock() - begin) / CLOCKS_PER_SEC, kSeconds) << what;
  }
}
