// Files for archives, and metadata that say the same as the document information.
#include <gtest/gtest.h>

#include "dkd/document/dkmetadata.h"
#include "dkd/document/dkpage.h"
#include "dkd/file/dkscan.h"
#include "dkd/file/dkstream.h"
#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontface.h"
#include "dkd/form/dkannot.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dkpdfa.h"
#include "dkd/save/dksave.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "rip/riparchive.h"
#include "tests/support/drawnpage.h"
#include "tests/support/pdfbuilder.h"
#include "tests/support/tempfolder.h"

namespace {

// Valid XMP in an unusual form: the prefixes are q, d and p instead of rdf, dc and pdf, values
// stand in single quotes, there are spaces around an equals sign, and a comment holds something
// like a title. The title has two languages, there are two creators, and the rights have no match
// among the entries that the tests set.
constexpr char kPacket[] =
    "<?xpacket begin='' id='W5M0MpCehiHzreSzNTczkc9d'?><x:xmpmeta xmlns:x='adobe:ns:meta/'>"
    "<q:RDF xmlns:q='http://www.w3.org/1999/02/22-rdf-syntax-ns#'>"
    "<q:Description q:about='' xmlns:p='http://ns.adobe.com/pdf/1.3/' p:Producer='Old &amp; slow'  p:PDFVersion = "
    "'1.4' "
    "xmlns:d='http://purl.org/dc/elements/1.1/'><!-- <d:title> -->"
    "<d:title><q:Alt><q:li xml:lang='de'>Alt</q:li><q:li xml:lang='x-default'>Old</q:li></q:Alt></d:title>"
    "<d:creator><q:Seq><q:li>A</q:li><q:li>B</q:li></q:Seq></d:creator><d:rights><q:Alt><q:li "
    "xml:lang='x-default'>Mine</q:li></q:Alt></d:rights></q:Description></q:RDF></x:xmpmeta><?xpacket end='w'?>";

// Makes a page whose catalog points to these metadata. The catalog is written last since it needs
// the number of the stream, and `catalog` is put into it as it stands.
std::unique_ptr<DKDoc> open(const std::string& metadata, const std::string& catalog = "",
                            const std::string& content = "") {
  PdfBuilder pdf = PdfBuilder::Page(content);
  const int stream = pdf.AddStream("/Type/Metadata/Subtype/XML", metadata);
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/Metadata " + std::to_string(stream) + " 0 R" + catalog + ">>");
  std::unique_ptr<DKDoc> doc;
  EXPECT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
  return doc;
}

// Gives the decoded bytes, so that comparisons don't depend on how the stream is stored.
std::string metadataOf(DKDoc* doc) {
  DKStreamData data;
  EXPECT_EQ(dkStreamDecode(dkDictGet(doc->catalog, DKN.Metadata).asStream(), data), 0);
  return data.bytes;
}

}  // namespace

TEST(Metadata, FollowTheDocumentInformationAndKeepAllElse) {
  const auto doc = open(kPacket);
  dkDocSetInfo(doc.get(), "Title", u"New <1>");
  // An empty author is a change too: it takes the creators out of the metadata, as the check below
  // expects.
  dkDocSetInfo(doc.get(), "Author", u"");
  dkDocSetInfo(doc.get(), "Producer", u"Fast");
  dkDocSetInfo(doc.get(), "Keywords", u"k");
  dkDocUpdateMetadata(doc.get());
  const std::string changed = metadataOf(doc.get());
  const auto has = [&](const char* text) { return changed.find(text) != std::string::npos; };
  // The new title replaces both languages, and its angle brackets are escaped.
  EXPECT_TRUE(has("<d:title><q:Alt><q:li xml:lang=\"x-default\">New &lt;1&gt;</q:li></q:Alt></d:title>"));
  // The producer is an attribute and stays one. The quotes and the odd spaces behind it are as
  // they were.
  EXPECT_TRUE(has("p:Producer='Fast'  p:PDFVersion = '1.4' "));
  EXPECT_TRUE(has("<!-- <d:title> --><d:title>"));
  // The packet had no keywords, so an element is added, with the usual prefix and not the packet's
  // own.
  EXPECT_TRUE(has("<pdf:Keywords>k</pdf:Keywords>"));
  EXPECT_FALSE(has("creator"));
  // A second update finds nothing to do and must not change a byte.
  dkDocUpdateMetadata(doc.get());
  EXPECT_EQ(metadataOf(doc.get()), changed);
}

TEST(Metadata, AreLeftAloneWhereTheyAgreeOrAreNoXML) {
  // The first packet agrees with the title set below, and its producer and creators stay although
  // the information has none. The second has tags that don't match, the third is plain text with a
  // stray bracket.
  for (const std::string& packet : {std::string(kPacket), std::string("<a><b></a>"), std::string("no XML <")}) {
    const auto doc = open(packet);
    if (packet == kPacket) dkDocSetInfo(doc.get(), "Title", u"Old");
    dkDocUpdateMetadata(doc.get());
    EXPECT_EQ(metadataOf(doc.get()), packet);
  }
}

TEST(Archive, ACopyClaimsItsLevelAndTheDocumentStaysAsItIs) {
  const TempFolder folder;
  for (const DKPDFALevel level : {DKPDFALevel::A1b, DKPDFALevel::A2u, DKPDFALevel::A3b}) {
    // The catalog has additional actions and a tree of scripts. The page paints in CMYK and ends
    // with an unknown operator and a Q that no q came before.
    const auto doc = open(kPacket, "/AA<<>>/Names<</JavaScript<<>>>>", "0 0 0 1 k 0 0 9 9 re f 1 2 nonsense Q");
    const std::string path = folder.file("a.pdf");
    std::vector<DKPDFAChange> changes;
    ASSERT_EQ(dkDocSavePDFA(doc.get(), path, level, changes, nullptr, {}), 0);
    // The changes are made for the copy only: the open document is neither marked as modified nor
    // does it lose its actions.
    EXPECT_FALSE(dkDocIsModified(doc.get()));
    EXPECT_NE(dkDictFind(doc->catalog, DKN.AA), nullptr);
    // The actions and the script names are reported as one change, not as two.
    ASSERT_EQ(changes.size(), 1u);
    EXPECT_EQ(changes[0].what, u"script");

    std::unique_ptr<DKDoc> saved;
    ASSERT_EQ(dkDocOpen(path, {}, saved), 0);
    EXPECT_EQ(dkDocGetPDFALevel(saved.get()), level);
    EXPECT_TRUE(dkDocIsPDFA(saved.get()));
    // PDF/A-1 builds on PDF 1.4, which has no cross-reference streams, so only the later levels
    // may use one.
    EXPECT_EQ(saved->xref.inStream, level != DKPDFALevel::A1b);
    EXPECT_EQ(dkDictFind(saved->catalog, DKN.AA), nullptr);
    const DKPage* page = dkDocGetPage(saved.get(), 0);
    // Colours given by "k" depend on the device. A default colour space in the resources says what
    // they mean, and the page's operators can stay.
    EXPECT_NE(dkDictFind(dkDictGetDict(page->resources, DKN.ColorSpace), DKN.DefaultCMYK), nullptr);
    EXPECT_NE(metadataOf(saved.get()).find("Mine"), std::string::npos);
    DKStreamData content;
    ASSERT_EQ(dkStreamDecode(dkDictGet(page->dict, DKN.Contents).asStream(), content), 0);
    EXPECT_EQ(content.bytes.find("nonsense"), std::string::npos);
    EXPECT_EQ(content.bytes.find('Q'), std::string::npos);
  }
}

TEST(Archive, AnEditedFileStaysOneUnlessItsLevelForbidsWhatCameIn) {
  const TempFolder folder;
  const std::string first = folder.file("a.pdf"), second = folder.file("b.pdf");
  std::vector<DKPDFAChange> changes;
  // The temporary document lives until the end of this statement, which is long enough for the
  // call.
  ASSERT_EQ(dkDocSavePDFA(open(kPacket).get(), first, DKPDFALevel::A1b, changes, nullptr, {}), 0);
  for (const bool allowed : {true, false}) {
    std::unique_ptr<DKDoc> doc, saved;
    ASSERT_EQ(dkDocOpen(first, {}, doc), 0);
    dkDocSetInfo(doc.get(), "Title", u"Other");
    // Scripts are forbidden in archives at all levels, so this action can't go together with the
    // claim.
    if (!allowed) dkDictPut(doc->catalog, DKN.OpenAction, dkDocReadValue(doc.get(), "<</S/JavaScript/JS(1)>>"));
    ASSERT_EQ(dkDocSave(doc.get(), second), 0);
    // After saving, this tells which level was lost, or None if the claim still holds.
    EXPECT_EQ(dkDocGetPDFALoss(doc.get()).level, allowed ? DKPDFALevel::None : DKPDFALevel::A1b);
    ASSERT_EQ(dkDocOpen(second, {}, saved), 0);
    EXPECT_EQ(dkDocGetPDFALevel(saved.get()), allowed ? DKPDFALevel::A1b : DKPDFALevel::None);
    EXPECT_EQ(dkDocIsPDFA(saved.get()), allowed);
    // The action stays in the file. It is the claim that gives way, not what was put in.
    EXPECT_EQ(dkDictFind(saved->catalog, DKN.OpenAction) != nullptr, !allowed);
    EXPECT_NE(metadataOf(saved.get()).find("Other"), std::string::npos);
  }
}

// What is put behind signed bytes is mended there; colours stay, which signatures are over.
TEST(Archive, AnAdditionKeepsTheFileAndItsLevel) {
  const TempFolder folder;
  const std::string first = folder.file("a.pdf"), second = folder.file("b.pdf");
  std::vector<DKPDFAChange> changes;
  ASSERT_EQ(dkDocSavePDFA(open(kPacket).get(), first, DKPDFALevel::A1b, changes, nullptr, {}), 0);
  // PDF/A-1 allows no transparency, so a comment with an opacity of 1 can stay within the level
  // and one with 0.5 can't.
  for (const char* opacity : {"1", "0.5"}) {
    const bool allowed = opacity[0] == '1';
    std::unique_ptr<DKDoc> doc, saved;
    ASSERT_EQ(dkDocOpen(first, {}, doc), 0);
    const std::string square =
        std::string("<</Type/Annot/Subtype/Square/Rect[9 9 30 30]/F 4/C[1 0 0]/CA ") + opacity + ">>";
    DKDict* annot = dkDocReadValue(doc.get(), square).asDict();
    // The annotation has to become an object of the document first, as its reference is used in
    // the next line.
    dkDocAddObj(doc.get(), DKObj(annot));
    dkArrayAppend(dkDictMakeArray(dkDocGetPage(doc.get(), 0)->dict, DKN.Annots), DKObj::Ref(annot->ref));
    ASSERT_EQ(dkDocSaveAddition(doc.get(), second), 0);
    EXPECT_EQ(dkDocGetPDFALoss(doc.get()).level, allowed ? DKPDFALevel::None : DKPDFALevel::A1b);
    EXPECT_TRUE(readWholeFile(second).starts_with(readWholeFile(first)));
    ASSERT_EQ(dkDocOpen(second, {}, saved), 0);
    EXPECT_EQ(dkDocGetPDFALevel(saved.get()), allowed ? DKPDFALevel::A1b : DKPDFALevel::None);
    // Yes is expected in both cases, though the level is None with the opacity of 0.5. After the
    // full save in the test above, the answer went together with the level.
    EXPECT_TRUE(dkDocIsPDFA(saved.get())) << "its colours";
    const DKArray* annots = dkDictGetArray(dkDocGetPage(saved.get(), 0)->dict, DKN.Annots);
    ASSERT_EQ(dkArrayGetCount(annots), 1u);
    // The square came without an appearance. One is made for it where the level is kept, and
    // otherwise the comment is left as it was added.
    EXPECT_EQ(dkDictFind(dkArrayGet(annots, 0).asDict(), DKN.AP) != nullptr, allowed) << "every comment needs a look";
  }
}

// Signatures are over what the file says of its colours. Others have to say what they mean.
TEST(Archive, AnAdditionToAGreyFileExplainsItsOwnColours) {
  const TempFolder folder;
  const std::string path = folder.file("a.pdf");
  std::vector<DKPDFAChange> changes;
  ASSERT_EQ(dkDocSavePDFA(open(kPacket).get(), path, DKPDFALevel::A2b, changes, nullptr, {}), 0);
  const auto profileOf = [](DKDoc* doc) {
    const DKDict* intent = dkArrayGet(dkDictGetArray(doc->catalog, DKN.OutputIntents), 0).asDict();
    return dkDictGetDict(intent, dkNameCreate("DestOutputProfile"));
  };
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpen(path, {}, doc), 0);
  // One component stands for grey. Only this number is changed, the data of the profile aren't.
  dkDictPut(profileOf(doc.get()), DKN.N, DKObj(1));
  DKSaveOptions asItIs;
  asItIs.touchInfo = false;
  ASSERT_EQ(dkDocSave(doc.get(), path, nullptr, asItIs), 0);

  // Opened again, so that the grey profile is part of the old bytes when the comment is added.
  ASSERT_EQ(dkDocOpen(path, {}, doc), 0);
  // Three numbers in C make this red an RGB colour, which a grey profile doesn't explain.
  DKDict* annot = dkDocReadValue(doc.get(), "<</Type/Annot/Subtype/Square/Rect[9 9 30 30]/F 4/C[1 0 0]>>").asDict();
  dkArrayAppend(dkDictMakeArray(dkDocGetPage(doc.get(), 0)->dict, DKN.Annots),
                DKObj::Ref(dkDocAddObj(doc.get(), DKObj(annot))));
  ASSERT_EQ(dkDocSaveAddition(doc.get(), path), 0);
  ASSERT_EQ(dkDocOpen(path, {}, doc), 0);
  EXPECT_EQ(dkDictGetInt(profileOf(doc.get()), DKN.N), 1);
  const DKPage* page = dkDocGetPage(doc.get(), 0);
  const DKStream* look = dkAnnotGetAppearance(dkArrayGet(dkDictGetArray(page->dict, DKN.Annots), 0).asDict());
  ASSERT_TRUE(look);
  // A DefaultRGB among the colour spaces gives device RGB a meaning without the profile of the
  // document.
  const auto explains = [](const DKDict* resources) {
    return dkDictFind(dkDictGetDict(resources, DKN.ColorSpace), DKN.DefaultRGB) != nullptr;
  };
  // Only the look of the new comment uses RGB, so only its resources need the entry. Those of the
  // page stay without it.
  EXPECT_TRUE(explains(dkDictGetDict(look->dict, DKN.Resources)));
  EXPECT_FALSE(explains(page->resources));
}

// Readers place letters by the box of their program, and draw fields that have no look in their own way.
TEST(Archive, ShowsTextsAsTheyWereShown) {
  const TempFolder folder;
  // The font is named and not embedded, which PDF allows for Times-Roman but archives don't.
  PdfBuilder pdf = PdfBuilder::Page("BT /F 12 Tf 20 20 Td (gap) Tj ET");
  // The field has the value "Alice" but an empty look, and NeedAppearances asks readers to draw it
  // themselves. An archive has to carry the look, so it must be made from the value.
  const int old = pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 90 20]", "");
  const int field = pdf.Add("<</Subtype/Widget/FT/Tx/T(a)/V(Alice)/DA(/F 9 Tf)/Rect[0 50 90 70]/AP<</N " +
                            std::to_string(old) + " 0 R>>>>");
  // The same list serves as the fields of the form and as the annotations of the page.
  const std::string fields = "[" + std::to_string(field) + " 0 R]";
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</NeedAppearances true/Fields" + fields + ">>>>");
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Contents 4 0 R/Annots" + fields +
                     "/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Times-Roman>>>>>>>>");
  std::unique_ptr<DKDoc> doc, saved;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
  std::vector<DKPDFAChange> changes;
  ASSERT_EQ(dkDocSavePDFA(doc.get(), folder.file("a.pdf"), DKPDFALevel::A2b, changes, nullptr, {}), 0);
  ASSERT_EQ(dkDocOpen(folder.file("a.pdf"), {}, saved), 0);
  const DKPage* page = dkDocGetPage(saved.get(), 0);
  const DKFont* font =
      dkDocGetFont(saved.get(), dkDictGet(dkDictGetDict(page->resources, DKN.Font), dkNameCreate("F")));
  ASSERT_TRUE(font && font->embedded() && font->face());
  // Measured in parts of the font size: the embedded program has to reach between 0.19 and 0.25
  // below the baseline.
  EXPECT_NEAR(font->face()->metrics().box.bottom, -0.22, 0.03);
  const DKDict* annot = dkArrayGet(dkDictGetArray(page->dict, DKN.Annots), 0).asDict();
  DKStreamData look;
  ASSERT_EQ(dkStreamDecode(dkAnnotGetAppearance(annot), look), 0);
  // The empty look must have been replaced by one that shows the value.
  EXPECT_NE(look.bytes.find("Alice"), std::string::npos);
}

// Archives of the first kind have nothing transparent, not even in patterns.
TEST(Archive, TransparentPatternsLookAsTheyDid) {
  const TempFolder folder;
  // Yellow covers heights up to 50, and the pattern those from 20 to 80. So at 100, 30 the pattern
  // lies on yellow and at 100, 70 on white paper.
  PdfBuilder pdf =
      PdfBuilder::Page("1 1 0 rg 0 0 200 50 re f /Pattern cs /P scn 50 20 100 60 re f", "/Pattern<</P 5 0 R>>");
  // This becomes object 5, which the page's resources name. The opacity is set inside the tile,
  // where a look at the page's own operators wouldn't find it.
  pdf.AddStream(
      "/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 20 20]/XStep 20/YStep 20/Resources<</ExtGState<</G<</ca "
      ".3>>>>>>",
      "/G gs 1 0 0 rg 0 0 20 20 re f");
  std::unique_ptr<DKDoc> doc, saved;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
  std::vector<DKPDFAChange> changes;
  // Here a function for drawing is passed, which the other tests leave out: the result has to look
  // the same without transparency.
  ASSERT_EQ(dkDocSavePDFA(doc.get(), folder.file("a.pdf"), DKPDFALevel::A1b, changes, nullptr, ripArchiveDraw), 0);
  ASSERT_EQ(dkDocOpen(folder.file("a.pdf"), {}, saved), 0);
  const DrawnPage before(doc.get(), 1), after(saved.get(), 1);
  // Red at 0.3 makes yellow (1, 0.7, 0) and white (1, 0.7, 0.7). If these were alike, the
  // comparison below would prove nothing about what shines through.
  EXPECT_NE(before.At(100, 30), before.At(100, 70)) << "what lies below shows";
  for (const double y : {30, 70}) EXPECT_EQ(after.At(100, y), before.At(100, y));
}

TEST(Archive, BookmarksAndFieldsThatLeadToThemselvesEnd) {
  const TempFolder folder;
  PdfBuilder pdf = PdfBuilder::Page("0 0 9 9 re f");
  // Bookmark 5 is its own next one and its own child, and field 6 is twice its own child. A walk
  // that doesn't remember where it has been would never come back, so the test is passed by ending
  // without an error.
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/Outlines<</First 5 0 R/Last 5 0 R>>/AcroForm<</Fields[6 0 R]>>>>");
  pdf.Add("<</Title(a)/Next 5 0 R/First 5 0 R/Dest[3 0 R/Fit]>>");
  pdf.Add("<</T(a)/Kids[6 0 R 6 0 R]>>");
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
  std::vector<DKPDFAChange> changes;
  EXPECT_EQ(dkDocSavePDFA(doc.get(), folder.file("a.pdf"), DKPDFALevel::A2b, changes, nullptr, {}), 0);
}

TEST(Archive, AClaimGoesEvenWhereOnlyTheMetadataMakeIt) {
  const TempFolder folder;
  const std::string path = folder.file("a.pdf");
  std::vector<DKPDFAChange> changes;
  std::unique_ptr<DKDoc> doc, saved;
  ASSERT_EQ(dkDocSavePDFA(open(kPacket).get(), path, DKPDFALevel::A2b, changes, nullptr, {}), 0);
  ASSERT_EQ(dkDocOpen(path, {}, doc), 0);
  // Without output intents the metadata alone still say that this is an archive. The script added
  // next breaks the level, and saving must then take back that claim too.
  dkDictRemove(doc->catalog, DKN.OutputIntents);
  dkDictPut(doc->catalog, DKN.OpenAction, dkDocReadValue(doc.get(), "<</S/JavaScript/JS(1)>>"));
  dkDocSetInfo(doc.get(), "Title", u"Other");
  ASSERT_EQ(dkDocSave(doc.get(), path), 0);
  ASSERT_EQ(dkDocOpen(path, {}, saved), 0);
  EXPECT_EQ(dkDocGetPDFALevel(saved.get()), DKPDFALevel::None);
}
