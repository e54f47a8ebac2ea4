// What is added to a file leaves the old bytes alone.
#include <gtest/gtest.h>

#include <cstdlib>

#include "dkd/document/dkpage.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dkappend.h"
#include "dkd/security/dksecurity.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "tests/support/pdfbuilder.h"
#include "tests/support/tempfolder.h"

TEST(Append, KeepsTheFileAndAddsWhatChanged) {
  const TempFolder folder;
  const std::string plain = folder.write("plain.pdf", PdfBuilder::Page("0 0 10 10 re f").File()),
                    in = folder.file("in.pdf"), out = folder.file("out.pdf");
  // A file as it is, one with object streams, one encrypted with 128 bits and AES, and one with
  // both object streams and 256 bits. An addition has to fit in with each of them.
  for (const char* kind : {"", "--object-streams=generate", "--encrypt user owner 128 --use-aes=y --",
                           "--object-streams=generate --encrypt user owner 256 --"}) {
    // The tool qpdf must be installed, or the test stops here.
    const std::string make = "qpdf --allow-weak-crypto " + std::string(kind) + " '" + plain + "' '" + in + "'";
    ASSERT_EQ(std::system(make.c_str()), 0);
    std::unique_ptr<DKDoc> doc, saved;
    ASSERT_EQ(dkDocOpen(in, u"user", doc), 0) << kind;
    DKDict* page = dkDocGetObj(doc.get(), doc->pages[0].ref).asDict();
    DKStream* content = dkStreamCreate(doc.get(), doc->pool, nullptr, "1 g");
    // Streams have to be objects of their own in a PDF, so the page gets a reference and not the
    // stream itself.
    dkDictPut(page, DKN.Contents, DKObj::Ref(dkDocAddObj(doc.get(), DKObj(content))));
    dkDictPut(page, DKN.LastModified, DKObj(dkStringCreate(doc->pool, "now")));
    dkDocSetInfo(doc.get(), "Title", u"New");
    // The second round appends to a document read from the first result, and what it writes must
    // still start with the bytes of the first input.
    for (int round = 0; round < 2; ++round) {  // and once more behind the first addition
      VNKFileReplacement file;
      ASSERT_EQ(file.Open(out), 0);
      ASSERT_EQ(dkDocAppend(doc.get(), file, {page->ref}), 0) << kind << ": " << vnkErrorMessage();
      // The checks below read the file by its path, so it has to be in place before them.
      ASSERT_EQ(file.Commit(), 0);
      EXPECT_TRUE(readWholeFile(out).starts_with(readWholeFile(in))) << kind;
      EXPECT_EQ(std::system(("qpdf --password=user --check '" + out + "' >/dev/null").c_str()), 0) << kind;
      ASSERT_EQ(dkDocOpen(out, u"user", saved), 0) << kind;
      // A damaged table of objects could be mended while opening and go unnoticed, so the file
      // must have opened without that.
      EXPECT_FALSE(saved->xref.repaired) << kind;
      const DKDict* savedPage = dkDocGetPage(saved.get(), 0)->dict;
      DKStreamData data;
      ASSERT_EQ(dkStreamDecode(dkDictGet(savedPage, DKN.Contents).asStream(), data), 0);
      EXPECT_EQ(data.bytes, "1 g") << kind;
      EXPECT_EQ(dkDictGet(savedPage, DKN.LastModified).asString(), "now") << kind;
      EXPECT_EQ(dkDocGetInfo(saved.get(), "Title"), u"New") << kind;
      // The old document goes away here and its objects with it, so the page has to be fetched
      // again from the new one.
      doc = std::move(saved);
      page = dkDocGetObj(doc.get(), doc->pages[0].ref).asDict();
    }
  }
}

TEST(Append, ADamagedFileIsNotAddedTo) {
  std::unique_ptr<DKDoc> doc;
  // The file can still be opened, but appending to it must be refused with an error of its own.
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(PdfBuilder::Page("").File(3)), {}, doc), 0);
  VNKMemoryOutput out;
  EXPECT_EQ(dkDocAppend(doc.get(), out, {dkRefMake(1, 0)}), VNK_NOT_AVAILABLE);
}
