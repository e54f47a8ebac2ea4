// Documents that are signed here, and what becomes of the signature when somebody touches them.
#include "dkd/security/dksignature.h"

#include <gtest/gtest.h>
#include <openssl/cms.h>
#include <openssl/ocsp.h>
#include <openssl/x509v3.h>

#include <functional>

#include "dkd/document/dkrevision.h"
#include "dkd/file/dkfilters.h"
#include "dkd/file/dkscan.h"
#include "dkd/file/dkserialiser.h"
#include "dkd/file/dkstream.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkfield.h"
#include "dkd/form/dkfieldadd.h"
#include "dkd/form/dkfieldlook.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dkappend.h"
#include "dkd/save/dkpdfa.h"
#include "dkd/save/dksave.h"
#include "dkd/security/dkprotection.h"
#include "dkd/security/dksign.h"
#include "dkd/security/dkx509.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "tests/support/forgeries.h"
#include "tests/support/pdfbuilder.h"
#include "tests/support/signer.h"
#include "tests/support/tempfolder.h"

namespace {

// Another text in an object of a signed file, and what people are told of it.
struct Change {
  // The object number, the text in its latest version, and what replaces it are the arguments of
  // rewritten(). The last string is the path expected behind "changed later: ", and it is empty if
  // the change is allowed.
  int number;
  const char *old, *now, *where;
  bool named = true;  // in the old table, see rewritten
};

// Signs files and judges them. The sign method takes and returns whole files as strings, and check
// opens such a string anew, so a verdict rests on the bytes alone and not on what a document in
// memory remembers. Most tests sign, append something with a helper or with dkDocAppend, and look
// at the first signature's content and reason.
class Signatures : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    // The root has to exist before the signer, whose certificate it issues. Both are shared by the
    // whole suite, so tests mustn't alter them. The signer's name holds a tag and a line break,
    // and a test below expects the first to stay and the second to be gone.
    root_ = new Person(makePerson("Root", true, nullptr, "CA"));
    anna_ = new Person(makePerson("Anna <A HREF=x>\n", false, root_, "emailProtection"));
  }
  static void TearDownTestSuite() {
    delete root_;
    delete anna_;
  }

  std::unique_ptr<DKIdentity> identityOf(const Person& person) {
    const std::string path = folder_.file("key.p12");
    person.Write(path, "pw");
    std::unique_ptr<DKIdentity> identity;
    // A wrong password has to be told as such and must leave the pointer fit for the second
    // attempt, which uses the same variable.
    EXPECT_EQ(DKIdentity::Load(path, "wrong", identity), VNK_PERMISSION);
    EXPECT_EQ(DKIdentity::Load(path, "pw", identity), 0) << vnkErrorMessage();
    return identity;
  }

  std::string sign(const std::string& file, const Person& person, const Rect& place = {60, 10, 20, 110},
                   std::optional<DKSignRoad> road = {}, const DKSignLook& look = {}) {
    // Signs on the first page and returns the bytes of the result. A place is given as top, left,
    // bottom and right, so the default is a field from 10 to 110 across and from 20 to 60 upwards.
    // Without a road dkDocSign chooses by itself whether to append or to write anew.
    std::unique_ptr<DKDoc> doc;
    EXPECT_EQ(dkDocOpenSource(VNKSource::FromMemory(file), {}, doc), 0);
    const std::string path = folder_.file("signed.pdf");
    EXPECT_EQ(dkDocSign(dkDocGetPage(doc.get(), 0), place, *identityOf(person), path, look, nullptr, road), 0)
        << vnkErrorMessage();
    return readWholeFile(path);
  }

  std::vector<DKSignature> check(const std::string& file, const SignatureTrust& trust) {
    std::unique_ptr<DKDoc> doc;
    std::vector<DKSignature> found;
    EXPECT_EQ(dkDocOpenSource(VNKSource::FromMemory(file), {}, doc), 0);
    EXPECT_EQ(dkDocValidateSignatures(doc.get(), trust, nullptr, found), 0) << vnkErrorMessage();
    return found;
  }
  // The short form trusts the root of the suite as an anchor that the user has added. Tests about
  // trust itself bring their own list.
  std::vector<DKSignature> check(const std::string& file) {
    SignatureTrust trust;
    trust.Add(root_->GetDer(), DKTrustGroup::UserAnchor);
    return check(file, trust);
  }

  static Person withKeyUsage(const char* name, const char* usage, const EVP_MD* digest = EVP_sha256()) {
    Person person = makePerson(name, true, root_);
    X509_EXTENSION* extension = X509V3_EXT_conf_nid(nullptr, nullptr, NID_key_usage, usage);
    X509_add_ext(person.certificate.get(), extension, -1);
    X509_EXTENSION_free(extension);
    // The signature of a certificate covers its extensions, so it has to be made again after the
    // key usage was added. The digest can be chosen here, which lets a test have a certificate
    // signed with SHA-1. The extension was copied when it was added, and the original is freed
    // before.
    X509_sign(person.certificate.get(), root_->key.get(), digest);
    return person;
  }

  TempFolder folder_;
  static Person *root_, *anna_;
};
Person* Signatures::root_;
Person* Signatures::anna_;

}  // namespace

TEST_F(Signatures, AreSeenInFormsThatLeaveTheirLooksToReaders) {
  PdfBuilder pdf = PdfBuilder::Page("0 0 9 9 re f");
  const int field = pdf.Add("<</Type/Annot/Subtype/Widget/FT/Tx/T(town)/V(Hull)/DA(/Helv 9 Tf)/Rect[10 60 90 80]>>");
  // The form asks readers to draw its fields, and the one field has a value but no look. What
  // people see would then depend on their program.
  pdf.Replace(
      1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</NeedAppearances true/Fields[" + std::to_string(field) + " 0 R]>>>>");
  const std::string file = sign(pdf.File(), *anna_);
  // Signing has to remove the request and to store a look for the field instead, so that the
  // signed bytes themselves say what is shown. The field is expected to be the first in the list
  // still, with an appearance dictionary.
  EXPECT_EQ(file.find("NeedAppearances"), std::string::npos);
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(file), {}, doc), 0);
  const DKArray* fields = dkDictGetArray(dkDictGetDict(doc->catalog, DKN.AcroForm), DKN.Fields);
  EXPECT_NE(dkDictGetDict(dkArrayGet(fields, 0).dict, DKN.AP), nullptr);
  EXPECT_EQ(dkSignaturesGetState(check(file)), DKSignedState::Certified);
}

TEST_F(Signatures, NoForgeryPassesAndNoHarmlessAdditionIsBlamed) {
  // A sound file first: the signature covers everything, the signer is trusted through the root,
  // and the state is Certified. If this failed, the results for the altered files below would mean
  // nothing.
  const std::string file = sign(PdfBuilder::Page("0 0 9 9 re f").File(), *anna_);
  const std::vector<DKSignature> sound = check(file);
  ASSERT_EQ(sound.size(), 1u);
  EXPECT_EQ(sound[0].content, DKSigned::Whole) << sound[0].reason;
  EXPECT_TRUE(sound[0].trusted) << sound[0].reason;
  EXPECT_EQ(istrtoUTF8(sound[0].chain[0].name), "Anna <A HREF=x>");
  EXPECT_EQ(dkSignaturesGetState(sound), DKSignedState::Certified);

  const std::vector<Forgery> forgeries = forgeriesOf(file);
  // The number is written down so that a helper that returns fewer cases than before is noticed,
  // instead of leaving a loop that passes because it has little to do.
  EXPECT_EQ(forgeries.size(), 16u);
  for (const Forgery& forgery : forgeries) {
    const std::vector<DKSignature> found = check(forgery.file);
    // A signature that is no longer found would be bad in another way: people would see an
    // unsigned file instead of a warning. So it has to be found first and then be called invalid.
    ASSERT_FALSE(found.empty()) << forgery.name;
    EXPECT_EQ(dkSignaturesGetState(found), DKSignedState::Invalid) << forgery.name;
  }
  for (const Forgery& addition : harmlessAdditionsTo(file))
    EXPECT_EQ(dkSignaturesGetState(check(addition.file)), DKSignedState::Certified) << addition.name;
  // Flips one bit at about forty places spread over the file, starting behind the header. The
  // digits of the signature are skipped, because they aren't covered by it. A file that no longer
  // opens is fine, and so is one in which no signature is found, but a signature that is found
  // must be invalid.
  for (std::size_t at = 9; at < file.size(); at += file.size() / 40) {
    const std::size_t contents = file.rfind("/Contents<") + 9;
    if (at >= contents && at <= file.find('>', contents)) continue;  // the signature itself
    std::string flipped = file;
    flipped[at] = static_cast<char>(flipped[at] ^ 1);
    std::unique_ptr<DKDoc> doc;
    if (dkDocOpenSource(VNKSource::FromMemory(flipped), {}, doc)) continue;
    const std::vector<DKSignature> found = check(flipped);
    EXPECT_TRUE(found.empty() || dkSignaturesGetState(found) == DKSignedState::Invalid) << at;
  }
}

// People sign on lines and in boxes, in files and on scans. A look that lies over what is said can say something else.
TEST_F(Signatures, ALaterOneThatCoversWhatWasSignedIsAForgery) {
  PdfBuilder text = PdfBuilder::Page(
      "BT /F 12 Tf 10 80 Td (A price of 1,000 Euro.) Tj 0 -50 Td (______________) Tj ET 10 60 90 1 re f 10 5 90 20 re "
      "S",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>");
  // A picture of 200 by 100 grey pixels, one byte each, with rows counted from the top. The page
  // scales it to 200 by 100 points, so a pixel is a point and row r lies at height 100 - r.
  std::string grey(200 * 100, '\xFF');  // the same as a scan
  const auto ink = [&](std::size_t left, std::size_t top, std::size_t width, std::size_t height) {
    for (std::size_t y = top; y < top + height; ++y) std::fill_n(&grey[y * 200 + left], width, '\0');
  };
  // Twenty strokes, from 10 to 124 in steps of 6, stand for letters. Their rows 12 to 19 are the
  // heights 80 to 88, where the other pages have their words. The line to sign on follows at row
  // 70, which is at height 30.
  for (std::size_t x = 10; x < 130; x += 6) ink(x, 12, 2, 8);
  ink(10, 70, 90, 1);
  PdfBuilder scan = PdfBuilder::Page("200 0 0 100 0 0 cm /I Do", "/XObject<</I 5 0 R>>");
  scan.AddStream("/Type/XObject/Subtype/Image/Width 200/Height 100/ColorSpace/DeviceGray/BitsPerComponent 8", grey);
  std::string drawn = "10 60 90 1 re f 10 5 90 20 re S ";  // letters as outlines
  // The same twenty letters as filled triangles, for a page that has neither a font nor a picture.
  // A cover over them has to be found by what is painted, as there is no text to read.
  for (int x = 10; x < 130; x += 6) {
    const std::string left = std::to_string(x);
    drawn += left + " 80 m " + std::to_string(x + 5) + " 80 l " + left + " 88 l h f ";
  }
  PdfBuilder form = PdfBuilder::Page("10 60 90 1 re f 10 5 90 20 re S");
  form.Replace(1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[5 0 R]/DA(/F 12 Tf 0 g)>>>>");
  form.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Annots[5 0 R]>>");
  // Here the sentence isn't in the page's content at all but in the look of a form field, which a
  // later signature can hide just as well.
  form.Add("<</Subtype/Widget/FT/Tx/T(price)/V(A price of 1,000 Euro.)/Rect[10 76 130 92]/AP<</N 6 0 R>>>>");
  form.AddStream(
      "/Subtype/Form/BBox[0 0 120 16]/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>",
      "BT /F 12 Tf 2 4 Td (A price of 1,000 Euro.) Tj ET");
  const Person bo = makePerson("Bo", true, root_);
  for (const PdfBuilder& page : {text, scan, PdfBuilder::Page(drawn), form}) {
    // The first signature goes into the upper right corner, away from the words and the box. The
    // second is made twice from the same file: once inside the box, and once from 70 to 130 across
    // at heights 78 to 92, over the end of the sentence.
    const std::string first = sign(page.File(), *anna_, {100, 150, 90, 190});
    const std::vector<DKSignature> below = check(sign(first, bo, {45, 8, 20, 104}));
    ASSERT_EQ(below.size(), 2u);
    EXPECT_EQ(below[0].content, DKSigned::Cosigned) << below[0].reason;
    const std::vector<DKSignature> over = check(sign(first, bo, {92, 70, 78, 130}));
    // Only the first signature is blamed. The second one covers the whole file as it was when it
    // was made, hidden words included, so it stays Whole in the same result.
    EXPECT_EQ(over[0].content, DKSigned::Changed);
    EXPECT_TRUE(over[0].reason.starts_with("changed later: page 1")) << over[0].reason;
    EXPECT_EQ(over[1].content, DKSigned::Whole) << over[1].reason;
  }
}

// Links, attached files, what screen readers say, and fields that repaint the page, whatever their dictionaries pretend
// to be.
TEST_F(Signatures, NobodyChangesWhatWasReadHeardOrOpened) {
  const std::string font = "/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>";
  PdfBuilder pdf = PdfBuilder::Page("BT /F 12 Tf 10 80 Td (A price of 1,000 Euro.) Tj ET /Outer Do");
  pdf.Replace(1,
              "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[10 0 R 11 0 R 12 0 R 13 0 R]>>/StructTreeRoot<</K 9 0 R>>"
              "/Names<</EmbeddedFiles<</Names[(a) 7 0 R]>>>>>>");
  // The string for the fonts ends with the brackets of the resources. Its last two characters are
  // cut off so that the XObject entry can join the same dictionary, and the brackets that follow
  // close it and the page.
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Annots[5 0 R 10 0 R 11 0 R 12 0 R]" +
                     font.substr(0, font.size() - 2) + "/XObject<</Outer 14 0 R>>>>>>");
  // Page's own objects are 1 to 4, so what is added gets the numbers from 5 on: link, action,
  // file, data, tag, three fields and a hidden one. The annotations are the link and then the
  // fields 10, 11 and 12. The signature adds a fifth, so one more gets index 5, as some of the
  // paths below say.
  pdf.Add("<</Subtype/Link/Rect[10 78 50 92]/A 6 0 R>>");
  pdf.Add("<</FT/Tx/S/URI/URI(https://one.example)>>");
  pdf.Add("<</Type/Filespec/Subtype/Widget/F(a.txt)/EF<</F 8 0 R>>>>");
  pdf.AddStream("/Type/EmbeddedFile", "1,000");
  pdf.Add("<</S/P/ActualText(1,000)>>");
  pdf.Add("<</Subtype/Widget/FT/Tx/T(over)/Rect[60 76 130 92]>>");
  pdf.Add("<</Subtype/Widget/FT/Tx/T(beside)/Rect[10 40 80 56]>>");
  pdf.Add("<</Subtype/Widget/FT/Btn/Ff 65536/T(button)/Rect[10 20 80 36]>>");
  pdf.Add("<</FT/Sig/T(unseen)/V[15 0 R]>>");  // both forms name each other, and this is the first to lead to one
  pdf.AddStream("/Subtype/Form/BBox[0 0 9 9]/Resources<</XObject<</Inner 15 0 R>>>>", "/Inner Do");
  pdf.AddStream("/Subtype/Form/BBox[0 0 9 9]/Resources<</XObject<</Outer 14 0 R>>>>", "0 0 1 1 re f");
  const std::string file = sign(pdf.File(), *anna_, {40, 100, 5, 190});
  ASSERT_EQ(check(file)[0].content, DKSigned::Whole) << check(file)[0].reason;

  // Makes a change that fills in the annotation with this index. It gets a new look that paints
  // its background white and then writes the figure, and a value that says the same. The
  // dictionary is returned so that the caller knows which object has to be written.
  const auto fill = [&](int number) {
    return [number, &font](DKDoc* doc) {
      DKDict* field = dkArrayGet(dkDictGetArray(dkDocGetPage(doc, 0)->dict, DKN.Annots), number).asDict();
      DKStream* look =
          dkStreamCreate(doc, doc->pool, dkDocReadValue(doc, "<</Subtype/Form/BBox[0 0 70 16]" + font + ">>").asDict(),
                         "1 g 0 0 70 16 re f 0 g BT /F 12 Tf 2 4 Td (9,000) Tj ET");
      dkDictPut(dkDictMakeDict(field, DKN.AP), DKN.N, DKObj::Ref(dkDocAddObj(doc, DKObj(look))));
      dkDictPut(field, DKN.V, DKObj(dkStringCreate(doc->pool, "9,000")));
      return field;
    };
  };
  const struct {
    const char* where;  // "" for what is allowed
    // Each change works on a freshly opened copy and returns the dictionary that it altered. Only
    // that object and the new ones are appended, so a change to an object that isn't returned
    // wouldn't get into the file.
    std::function<DKDict*(DKDoc*)> change;
  } cases[] = {
      {"Root/Pages/0/Annots/0",
       [](DKDoc* doc) {
         DKDict* link = dkArrayGet(dkDictGetArray(dkDocGetPage(doc, 0)->dict, DKN.Annots), 0).asDict();
         // The action is an object of its own, which calls itself a text field by its FT entry.
         // Only this object is written, and the link has to be blamed all the same.
         DKDict* action = dkDictGetDict(link, DKN.A);
         dkDictPut(action, DKN.URI, DKObj(dkStringCreate(doc->pool, "https://other.example")));
         return action;
       }},
      {"Root/Names",
       [](DKDoc* doc) {
         const DKDict* files = dkDictGetDict(dkDictGetDict(doc->catalog, DKN.Names), dkNameCreate("EmbeddedFiles"));
         DKDict* file = dkArrayGet(dkDictGetArray(files, DKN.Names), 1).asDict();
         const DKStream* other = dkStreamCreate(doc, doc->pool, nullptr, "9,000");
         dkDictPut(dkDictGetDict(file, DKN.EF), DKN.F,
                   DKObj::Ref(dkDocAddObj(doc, DKObj(const_cast<DKStream*>(other)))));
         return file;
       }},
      {"Root/StructTreeRoot",
       [](DKDoc* doc) {
         DKDict* element = dkDictGetDict(dkDictGetDict(doc->catalog, dkNameCreate("StructTreeRoot")), DKN.K);
         dkDictPut(element, dkNameCreate("ActualText"), DKObj(dkStringCreate(doc->pool, "9,000")));
         return element;
       }},
      {"Root/StructTreeRoot",  // it is read to nobody then
       [](DKDoc* doc) {
         DKDict* tree = dkDictGetDict(doc->catalog, dkNameCreate("StructTreeRoot"));
         // Maps the tag for paragraphs to one for things that aren't part of the text, so a screen
         // reader would skip the sentence. No word in the file is altered. If the tree has no
         // number of its own, it is part of the catalog, and that is written instead.
         dkDictPut(dkDictMakeDict(tree, dkNameCreate("RoleMap")), DKN.P, DKObj(DKN.Artifact));
         return tree->ref ? tree : doc->catalog;
       }},
      {"Info/Title",
       [](DKDoc* doc) {
         dkDocSetInfo(doc, "Title", u"Other");
         return dkDocGetInfoDict(doc, false);
       }},
      {"Root/Pages/0/Annots/5",
       [](DKDoc* doc) {
         DKDict* page = dkDocGetPage(doc, 0)->dict;
         const DKObj field = dkDocReadValue(
             doc, "<</Subtype/Widget/FT/Sig/T(new)/Rect[0 0 200 100]/AA<</E<</S/JavaScript/JS(app.beep())>>>>>>");
         dkArrayAppend(dkDictGetArray(page, DKN.Annots), DKObj::Ref(dkDocAddObj(doc, field)));
         return page;
       }},
      {"Root/Pages/0/Annots/5",  // its widgets do what a field says
       [](DKDoc* doc) {
         DKDict* page = dkDocGetPage(doc, 0)->dict;
         const DKObj field = dkDocReadValue(doc,
                                            "<</Subtype/Widget/Rect[0 0 9 9]/Parent<</FT/Sig/T(new)/AA<</K<</S"
                                            "/JavaScript/JS(app.beep())>>>>>>>>");
         dkArrayAppend(dkDictGetArray(page, DKN.Annots), DKObj::Ref(dkDocAddObj(doc, field)));
         return page;
       }},
      {"page 1, \"A price of 1,000 Euro.\"",
       [](DKDoc* doc) {
         DKDict* page = dkDocGetPage(doc, 0)->dict;  // there is no look, but other programs draw the frame
         const DKObj field =
             dkDocReadValue(doc, "<</Subtype/Widget/FT/Sig/T(new)/Rect[0 70 200 100]/MK<</BC[1]>>/BS<</W 15>>>>");
         dkArrayAppend(dkDictGetArray(page, DKN.Annots), DKObj::Ref(dkDocAddObj(doc, field)));
         return page;
       }},
      {"Root/Pages/0/Resources",
       [](DKDoc* doc) {
         const auto formIn = [](const DKDict* resources, const char* name) {
           return dkDictGet(dkDictGetDict(resources, DKN.XObject), dkNameCreate(name)).asDict();
         };
         // The inner form is reached only through the outer one, and each names the other in its
         // resources. The comparison has to follow them down to the changed stream without going
         // round for ever.
         DKDict* outer = formIn(dkDocGetPage(doc, 0)->resources, "Outer");
         DKDict* inner = formIn(dkDictGetDict(outer, DKN.Resources), "Inner");
         DKStream* other = dkStreamCreate(doc, doc->pool, dkDictCopy(doc, doc->pool, inner), "0 0 9 9 re f");
         dkDocSetObj(doc, inner->ref, DKObj(other));
         return inner;
       }},
      {"trailer",
       [](DKDoc* doc) {
         DKDict* tree = dkDictGetDict(doc->catalog, DKN.Pages);
         // Other programs may take it for a page.
         dkArrayAppend(dkDictGetArray(tree, DKN.Kids), dkDocReadValue(doc, "<</Type/Pages/Kids[]/Count 1>>"));
         return tree;
       }},
      {"Root/AcroForm/Fields/1/Parent",
       [&](DKDoc* doc) {
         // Filling in this field is allowed by itself, as another case below shows. The new
         // parent, whose name would become part of the field's name, is what has to be blamed, and
         // so the path ends in Parent.
         DKDict* field = fill(2)(doc);
         dkDictPut(field, DKN.Parent, dkDocReadValue(doc, "<</T(free)>>"));
         return field;
       }},
      {"page 1, \"A price of 1,000 Euro.\"", fill(1)},
      {"", fill(2)},
      {"Root/AcroForm/Fields/2", fill(3)},
  };
  for (const auto& each : cases) {
    std::unique_ptr<DKDoc> doc;
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(file), {}, doc), 0);
    VNKMemoryOutput out;
    // Appends the changed object to the signed bytes, as another program would do. The signature
    // itself still matches its bytes then, and the verdict depends on comparing what was signed
    // with what is there now.
    ASSERT_EQ(dkDocAppend(doc.get(), out, {each.change(doc.get())->ref}), 0) << vnkErrorMessage();
    const DKSignature found = check(out.Take())[0];
    const std::string where = each.where;
    // An allowed change has the content Filled and no reason, and the others are Changed with the
    // path. The reason is compared as a whole, so a change that is found in the wrong place counts
    // as a failure too.
    EXPECT_EQ(found.content, where.empty() ? DKSigned::Filled : DKSigned::Changed) << where;
    EXPECT_EQ(found.reason, where.empty() ? "" : "changed later: " + where);
  }
}

TEST_F(Signatures, ALaterOneWritesNoNoughtsBehindAPrice) {
  const std::string font = "<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>";
  // The first field begins 0.6 points behind the price and the second 3.3 points behind the full
  // stop, so both would go on with the number. The third lies lower and far to the right.
  for (const auto& [text, place, continued] : {std::tuple<std::string, std::string, bool>  // they end at 63.4 and 66.7
                                               {"Total: 100", "64 77 104 91", true},
                                               {"Total: 100.", "70 77 110 91", true},
                                               {"Total: 100", "150 40 190 54", false}}) {
    const PdfBuilder pdf =
        PdfBuilder::Page("BT /F 12 Tf 10 80 Td (" + text + ") Tj ET", font.substr(2, font.size() - 4));
    std::unique_ptr<DKDoc> doc;
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(sign(pdf.File(), *anna_)), {}, doc), 0);
    DKDict* page = dkDocGetPage(doc.get(), 0)->dict;
    DKDict* field = dkDocReadValue(doc.get(), "<</Subtype/Widget/FT/Sig/T(new)/F 4/Rect[" + place + "]>>").asDict();
    DKDict* keys = dkDocReadValue(doc.get(), "<</Subtype/Form/BBox[0 0 40 14]/Resources" + font + ">>").asDict();
    // The noughts are 3 points above the bottom of the field, which is at 77 in the first two
    // cases. That puts them at height 80, on the line of the words, so "Total: 100" would be read
    // as "Total: 100000".
    DKStream* look = dkStreamCreate(doc.get(), doc->pool, keys, "BT /F 12 Tf 0 3 Td (000) Tj ET");
    dkDictPut(dkDictMakeDict(field, DKN.AP), DKN.N, DKObj::Ref(dkDocAddObj(doc.get(), DKObj(look))));
    dkArrayAppend(dkDictGetArray(page, DKN.Annots), DKObj::Ref(dkDocAddObj(doc.get(), DKObj(field))));
    VNKMemoryOutput out;
    ASSERT_EQ(dkDocAppend(doc.get(), out, {page->ref}), 0) << vnkErrorMessage();
    // For the field that stands apart no words are blamed. It is still a signature field with a
    // look and without a signature, and the reason says only that the later signature isn't sound.
    EXPECT_EQ(check(out.Take())[0].reason,
              continued ? "changed later: page 1, \"" + text + '"' : "a later signature is not sound");
  }
}

// Who signs is told before, by the same rule.
TEST_F(Signatures, APlaceBesideWordsIsKnownBeforeAnybodySignsThere) {
  const PdfBuilder pdf = PdfBuilder::Page("BT /F 12 Tf 10 80 Td (Total: 100) Tj ET",
                                          "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>");
  const std::string file = sign(pdf.File(), *anna_);
  const Person bo = makePerson("Bo", true, root_);
  // The first place begins at 72, on the same line as the words that end at about 63. The second
  // is below them and begins at 120.
  for (const Rect& place : {Rect{91, 72, 79, 190}, Rect{60, 120, 20, 190}}) {
    std::unique_ptr<DKDoc> doc;
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(file), {}, doc), 0);
    std::string where;
    EXPECT_EQ(dkDocFindChangedBySigning(doc.get(), 0, place, *identityOf(bo), {}, where), 0) << vnkErrorMessage();
    // The forecast is compared with what a real signature at this place does, so the two can't
    // drift apart. The next line says which answer is right, since both could be wrong in the same
    // way: only the place with a left edge over 100 leaves the first signature intact.
    EXPECT_EQ(where.empty(), check(sign(file, bo, place))[0].IsIntact());
    EXPECT_EQ(where.empty(), place.left > 100) << where;
  }
}

namespace {

// Writes an object behind a file. The new table can be one that some programs read and others don't, and not name it.
std::string withObject(const std::string& file, int number, const std::string& object, bool named = true) {
  // The last startxref tells where the old table is, and the new trailer names it as /Prev. The
  // object is put right at the end of the file, so its offset is the file's length, and the new
  // table follows it. A row of the table is 20 bytes, which fits the buffer with its end.
  const std::size_t last = file.rfind("startxref");
  char row[32];
  std::snprintf(row, sizeof row, "%010zu 00000 n \n", file.size());
  // The table that doesn't name the object announces three entries and has one. The object then
  // counts only for programs that search the file for objects themselves.
  const std::string table = named ? std::to_string(number) + " 1\n" + row : "0 3\n0000000000 65535 f \n";
  return file + object + "xref\n" + table + "trailer\n<</Size 99/Root 1 0 R/Prev " +
         std::to_string(std::stoul(file.substr(last + 9))) + ">>\nstartxref\n" +
         std::to_string(file.size() + object.size()) + "\n%%EOF\n";
}

// The same with one that the file has, and `old` in it replaced.
std::string rewritten(const std::string& file, int number, std::string_view old, std::string_view now, bool named) {
  // Takes the last version of the object, so several changes can be made one after the other, each
  // on top of the one before. The number has to stand at the beginning of a line. A text that
  // isn't found is reported, and the replacement then throws.
  const std::size_t begin = file.rfind("\n" + std::to_string(number) + " 0 obj") + 1;
  std::string object = file.substr(begin, file.find("endobj", begin) - begin) + "endobj\n";
  const std::size_t at = object.find(old);
  EXPECT_NE(at, object.npos) << old;
  return withObject(file, number, object.replace(at, old.size(), now), named);
}

// A file with further objects that its table doesn't name.
std::string withStray(const std::string& file, std::string_view objects) {
  // The objects go in before the last table, so the offsets of what stands before them remain
  // right. Only the place of the table moves, and startxref is written anew with the length of the
  // insertion added.
  const std::size_t table = file.rfind("\nxref") + 1, end = file.rfind("startxref");
  return file.substr(0, table).append(objects) + file.substr(table, end - table) + "startxref\n" +
         std::to_string(table + objects.size()) + "\n%%EOF\n";
}

// Has the number of the page's content in PdfBuilder::Page but paints a larger area. Wherever it
// counts, the page looks different, so it shows whether a program that searches for objects would
// find another page.
constexpr char kTwin[] = "4 0 obj\n<</Length 14>>\nstream\n0 0 99 99 re f\nendstream\nendobj\n";

// A file that holds another one, whose objects have the same numbers.
std::string withAttached(std::string_view objects) {
  // The twin is hidden in the data of a stream. A program that follows the table passes over it,
  // and one that searches the bytes for objects finds it behind the real one.
  PdfBuilder pdf = PdfBuilder::Page("0 0 9 9 re f");
  pdf.AddStream("/Type/EmbeddedFile", objects);
  return pdf.File();
}

std::string changedBy(const std::string& file, const std::string& before) {
  // Compares the whole file with its first before.size() bytes and returns the path of the first
  // difference, an empty string, or "unclear" if programs may disagree. With the same string given
  // twice there is no addition, and the question is only whether the file can be read in more than
  // one way.
  std::unique_ptr<DKDoc> doc;
  DKRevisionChanges changes;
  EXPECT_EQ(dkDocOpenSource(VNKSource::FromMemory(file), {}, doc), 0);
  EXPECT_EQ(dkDocCompareRevision(doc.get(), before.size(), changes), 0);
  return changes.unclear ? "unclear" : changes.where;
}

const std::string kHelvetica = "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>";

// A page with a field, which is object 5 and has an empty look.
PdfBuilder pageWithField(const std::string& keys, const std::string& form = {}, const std::string& content = {}) {
  // Further content is drawn before the usual rectangle, while keys go into the widget and form
  // into the AcroForm. The field is 80 by 16 points with its lower left corner at 10, 20, and its
  // empty look is object 6. It is the first field of the form, hence the path
  // Root/AcroForm/Fields/0 in many tests.
  PdfBuilder pdf = PdfBuilder::Page(content + "0 0 9 9 re f");
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[5 0 R]" + form + ">>>>");
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Resources<</Font<</F " + kHelvetica +
                     ">>>>/Contents 4 0 R/Annots[5 0 R]>>");
  pdf.Add("<</Subtype/Widget/T(price)/F 4/DA(/F 9 Tf)/Rect[10 20 90 36]/AP<</N 6 0 R>>" + keys + ">>");
  pdf.AddStream("/Subtype/Form/BBox[0 0 80 16]", "");
  return pdf;
}
// Gives it a value and a look with a text in this font.
std::string fillField(PdfBuilder pdf, const std::string& value, const std::string& look,
                      const std::string& font = kHelvetica) {
  // The new look is already part of the old file, where nothing leads to it. The addition then
  // only rewrites object 5, which gets the value and a reference to the look. So what is compared
  // is the filling in alone and not the arrival of an object.
  const int filled = pdf.AddStream("/Subtype/Form/BBox[0 0 80 16]/Resources<</Font<</F " + font + ">>>>", look);
  const std::string file = pdf.File(), now = "/V(" + value + ")/AP<</N " + std::to_string(filled);
  return changedBy(rewritten(file, 5, "/AP<</N 6", now, true), file);
}
// The same in a font with letters of its own.
std::string fillForeign(const std::string& letters, const std::string& value, const std::string& shown) {
  PdfBuilder pdf = pageWithField("/FT/Tx");
  // The page with its field ends at object 6, so this table of letters becomes object 7, which the
  // font below names. It says which character each drawn byte stands for.
  pdf.AddStream("", "1 begincodespacerange<00><ff>endcodespacerange " + letters);
  return fillField(std::move(pdf), value, "BT /F 9 Tf 2 4 Td (" + shown + ") Tj ET",
                   "<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding/ToUnicode 7 0 R>>");
}

}  // namespace

// Some signing programs use the numbers again that were free.
TEST_F(Signatures, ABookmarkMayLeadNowhereButToNoNewPage) {
  PdfBuilder pdf = PdfBuilder::Page("0 0 9 9 re f");
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/Outlines<</First 5 0 R>>>>");
  pdf.Add("<</Title(gone)/Dest[6 0 R/Fit]>>");
  pdf.Add("null");
  // Appending keeps the objects of the file and their numbers, which rewritten() needs to find
  // objects 5 and 6. A bookmark leads to object 6, which is null.
  const std::string file = sign(pdf.File(), *anna_, {60, 10, 20, 110}, DKSignRoad::Append);
  // The free number is used for something that is no page, so the bookmark still leads nowhere,
  // and nothing is blamed. With the real page as its target the bookmark does something new, and
  // then it is.
  EXPECT_EQ(check(rewritten(file, 6, "null", "<</Length 12>>", true))[0].reason, "");
  EXPECT_EQ(check(rewritten(file, 5, "6 0 R", "3 0 R", true))[0].reason, "changed later: Root/Outlines");
}

// Told as added ones, they would say the reverse of what has happened.
TEST_F(Signatures, SignedCommentsThatAreLostAreToldWithTheirWords) {
  const std::string font = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
  PdfBuilder pdf = PdfBuilder::Page("BT /F 12 Tf 10 80 Td (struck out) Tj ET", font);
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Contents 4 0 R/Annots[5 0 R 7 0 R]/Resources<<" +
                     font + ">>>>");
  // The first stamp draws its words below the page's text. The second paints a white area over
  // "struck out" and has words only in its Contents. So losing the first takes words away, and
  // losing the second also brings some to light.
  pdf.Add("<</Subtype/Stamp/F 4/Rect[10 20 110 40]/AP<</N 6 0 R>>>>");
  pdf.AddStream("/Subtype/Form/BBox[0 0 100 20]/Resources<<" + font + ">>", "BT /F 12 Tf 0 5 Td (Void by May) Tj ET");
  pdf.Add("<</Subtype/Stamp/F 4/Rect[5 75 95 95]/Contents(Not \"this\")/AP<</N 8 0 R>>>>");
  pdf.AddStream("/Subtype/Form/BBox[0 0 90 20]", "1 g 0 0 90 20 re f");
  const std::string file = sign(pdf.File(), *anna_, {60, 120, 20, 190}, DKSignRoad::Append);
  // Words that are drawn are told as they are. The white stamp draws none, so its Contents are
  // used, with the double quotes turned into single ones because the whole is put in double
  // quotes.
  const std::string words = "page 1, \"Void by May\"", white = "page 1, \"Not 'this'\"";
  // Each case names what has to be told as gone, as rewritten, and as coming to light below.
  // Hiding a stamp by flag 2 counts like taking it from the page's list. The last case takes both
  // and lists them in order, separated by a semicolon.
  const struct {
    int number;
    const char *old, *now;
    std::string gone, rewritten, under;
  } cases[] = {
      {3, "5 0 R", "", words, "", ""},
      {5, "/F 4", "/F 2", words, "", ""},
      {6, "May", "Jun", "", words, ""},
      {3, "7 0 R", "", white, "", "page 1, \"struck out\""},
      {3, "5 0 R 7 0 R", "", words + "; " + white, "", "page 1, \"struck out\""},
  };
  for (const auto& each : cases) {
    const DKSignature found = check(rewritten(file, each.number, each.old, each.now, true))[0];
    EXPECT_EQ(found.content, DKSigned::Filled) << found.reason;
    EXPECT_EQ(found.lost.gone, each.gone) << each.old;
    EXPECT_EQ(found.lost.rewritten, each.rewritten) << each.old;
    EXPECT_EQ(found.lost.under, each.under) << each.old;
    // A comment that is only lost mustn't be told as a new one or as covering something. Rewritten
    // ones do count as coming too, so there at least one of the two lists has an entry.
    EXPECT_EQ(found.notes.empty() && found.covered.empty(), each.rewritten.empty()) << "nothing came: " << each.old;
  }
  // A new date and the state of being open don't alter what the comment says. The file counts as
  // filled in, but no words are told as rewritten.
  const DKSignature opened = check(rewritten(file, 5, "/F 4", "/F 4/M(D:20270101)/Open true", true))[0];
  EXPECT_EQ(opened.content, DKSigned::Filled) << opened.reason;
  EXPECT_EQ(opened.lost.rewritten, "") << "it says the same";
}

TEST_F(Signatures, ThousandsOfBookmarksAreComparedToTheLast) {
  constexpr int kLast = 3000;
  PdfBuilder pdf = PdfBuilder::Page("0 0 9 9 re f");
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/Outlines<</First 5 0 R>>>>");
  // Makes the objects 5 to 2999, each naming the next, and the last one is object 3000. The chain
  // has 2996 bookmarks, which a comparison that goes one call deeper for each, or stops after a
  // number of them, wouldn't get through.
  for (int next = 6; next <= kLast; ++next) pdf.Add("<</Title(a)/Next " + std::to_string(next) + " 0 R>>");
  pdf.Add("<</Title(last)>>");
  const std::string file = sign(pdf.File(), *anna_);
  EXPECT_EQ(check(sign(file, *root_, {60, 120, 20, 190}))[0].reason, "");

  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(file), {}, doc), 0);
  // Walks to the very end and changes only the last title. The second signature above shows that
  // the unchanged chain passes, and this one that the end of it was really looked at.
  DKDict* last = dkDictGetDict(dkDictGetDict(doc->catalog, DKN.Outlines), DKN.First);
  while (DKDict* next = dkDictGetDict(last, DKN.Next)) last = next;
  dkDictPut(last, DKN.Title, DKObj(dkStringCreate(doc->pool, "other")));
  VNKMemoryOutput out;
  ASSERT_EQ(dkDocAppend(doc.get(), out, {last->ref}), 0) << vnkErrorMessage();
  EXPECT_EQ(check(out.Take())[0].reason, "changed later: Root/Outlines");
}

// This program would go on showing what was signed.
TEST_F(Signatures, OtherProgramsHaveToFindTheSamePages) {
  PdfBuilder pdf = PdfBuilder::Page("");
  // The length of the content stands in object 5, and 12 is the length of the drawing. Object 6 is
  // a second node for the same page, turned by 90 degrees, to which nothing leads at first.
  pdf.Replace(4, "<</Length 5 0 R>>\nstream\n0 0 9 9 re f\nendstream");
  pdf.Add("12");
  pdf.Add("<</Type/Pages/Kids[3 0 R]/Count 1/Rotate 90>>");
  const std::string file = sign(pdf.File(), *anna_, {60, 10, 20, 110}, DKSignRoad::Append);
  // The first case rewrites the node without a change and has to pass, so the others are blamed
  // for what they alter and not for being rewritten. Some changes are told by their own path, such
  // as a count of 1.0. Others, such as a count of 0 or a reference to the missing object 98, are
  // told as "trailer".
  const Change cases[] = {
      {2, "/Kids", "/Kids", ""},
      {2, "/Kids", "/Odd 98 0 R/Kids", "trailer"},
      {1, "/Type/Catalog", "/Type/Odd", "trailer"},
      {2, "/Kids", "/Writer(1.2)/Kids", ""},
      {2, "/Kids", "/Parent 6 0 R/Kids", "Root/Pages/Parent"},
      {2, "/Type/Pages", "", "Root/Pages/Type"},
      {2, "/Count 1", "/Count 0", "trailer"},
      {3, "/Parent 2", "/Parent 6", "trailer"},
      {2, "/Count 1", "/Count 1.0", "Root/Pages/Count"},
      {3, "/Parent", "/CropBox null/Parent", "trailer"},
      {5, "12", "99", "trailer"},
      {3, "/Contents 4 0", "/Contents 4 1", "trailer"},
      {4, "0 0 9 9", "1 1 9 9", "trailer", false},
  };
  for (const auto& each : cases) {
    const std::string reason = check(rewritten(file, each.number, each.old, each.now, each.named))[0].reason,
                      where = each.where;
    EXPECT_EQ(reason, where.empty() ? where : "changed later: " + where) << each.now;
  }
}

// Programs that read a page aloud or copy from it take what its tags say.
TEST_F(Signatures, NewTagsGiveTheTextOfAPageNoOtherWords) {
  PdfBuilder pdf = PdfBuilder::Page("/P<</MCID 0>>BDC 0 0 9 9 re f EMC");
  // Object 6 is the tag for the marked content on the page. Objects 7 and 8 are prepared tags for
  // an object, and only the second brings words of its own. Their target 9 is the first number
  // that is free when the file is signed.
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/MarkInfo<</Marked true>>/StructTreeRoot 5 0 R>>");
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Contents 4 0 R/StructParents 0>>");
  pdf.Add("<</K[6 0 R]/ParentTree<</Nums[0[6 0 R]]>>>>");
  pdf.Add("<</S/P/P 5 0 R/Pg 3 0 R/K 0>>");
  pdf.Add("<</S/Form/P 5 0 R/K<</Type/OBJR/Obj 9 0 R>>>>");
  pdf.Add("<</S/P/P 5 0 R/ActualText(9,000)/K<</Type/OBJR/Obj 9 0 R>>>>");
  const std::string file = sign(pdf.File(), *anna_, {60, 10, 20, 110}, DKSignRoad::Append);
  // Adding the tag without words is allowed, both in the list of tags and in the parent tree. The
  // one with ActualText isn't, in either place. Pointing the page at another entry of the tree or
  // denying that the document is tagged would also alter what is read aloud.
  const Change cases[] = {
      {5, "[6 0 R]/", "[6 0 R 7 0 R]/", ""},
      {5, "]]>>", "]1 7 0 R]>>", ""},
      {5, "[6 0 R]/", "[6 0 R 8 0 R]/", "Root/StructTreeRoot"},
      {5, "0[6 0 R]", "0[8 0 R]", "Root/StructTreeRoot"},
      {3, "/StructParents 0", "/StructParents 1", "Root/Pages/0/StructParents"},
      {1, "/Marked true", "/Marked false", "Root/MarkInfo"},
  };
  for (const auto& each : cases) {
    const std::string where = each.where;
    EXPECT_EQ(check(rewritten(file, each.number, each.old, each.now, true))[0].reason,
              where.empty() ? where : "changed later: " + where)
        << each.now;
  }
}

// Older versions of objects lie in many files. They count for programs that stumble over the tables.
TEST_F(Signatures, NobodyBringsBackWhatAFileHides) {
  // The attached data hold an object with the number of the page's content. A second signature and
  // a plain rewriting of the page tree leave the table readable, so that object stays hidden and
  // nothing is blamed.
  const std::string file = sign(withAttached(kTwin), *anna_, {60, 10, 20, 110}, DKSignRoad::Append);
  EXPECT_EQ(check(sign(file, *root_, {60, 120, 20, 190}))[0].reason, "");
  EXPECT_EQ(check(rewritten(file, 2, "/Kids", "/Kids", true))[0].reason, "");
  // With a table that some programs can't read, these would search the bytes and meet the twin.
  // The page tree itself is the same as before, so the blame goes to the trailer.
  EXPECT_EQ(check(rewritten(file, 2, "/Kids", "/Kids", false))[0].reason, "changed later: trailer");
  // Who misses an object looks for all of them.
  EXPECT_EQ(check(rewritten(file, 2, "/Kids", "/Odd 98 0 R/Kids", true))[0].reason, "changed later: trailer");
}

// A document can be made so that something waits in it until it was signed.
TEST_F(Signatures, WhatWasPreparedDoesntComeToLight) {
  // This string leaves its resources open, so each look below can add entries before it closes
  // them. Its first 12 characters are "/Resources<<", and without them the fonts fit into the
  // page's own resources.
  const std::string font = "/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>",
                    look = "/Subtype/Form/BBox[0 0 100 16]" + font;
  PdfBuilder pdf = PdfBuilder::Page("BT /F 12 Tf 10 80 Td (Total: 100) Tj ET", font.substr(12));
  pdf.Replace(1,
              "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[5 0 R 6 0 R 7 0 R 8 0 R]/DA(/F 9 Tf)>>/OCProperties<<"
              "/OCGs[9 0 R]/D<</OFF[9 0 R]>>>>/StructTreeRoot<</K 10 0 R>>>>");
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Contents 4 0 R/Annots[5 0 R 6 0 R 7 0 R 11 0 R]" +
                     font + ">>>>");
  // The numbers go on from 5: an empty signature field, a closed field, one over the words, a
  // group, a hidden layer, a tag and the group's widget. Objects 12 to 15 are looks, of which the
  // table below makes use, and nothing leads to the last three before the file is signed.
  pdf.Add("<</Subtype/Widget/FT/Sig/T(signature)/F 4/Rect[100 40 190 56]>>");
  pdf.Add("<</Subtype/Widget/FT/Tx/Ff 1/T(closed)/F 4/Rect[10 40 90 56]/AP<</N 12 0 R>>>>");
  pdf.Add("<</Subtype/Widget/FT/Tx/T(over)/F 4/Rect[10 76 110 92]>>");
  pdf.Add("<</T(group)/Kids[11 0 R]>>");
  pdf.Add("<</Type/OCG/Name(unseen)>>");
  pdf.Add("<</S/Table/A<</O/Table/Summary(100)>>>>");
  pdf.Add("<</Subtype/Widget/Parent 8 0 R/FT/Tx/T(kid)/V(100)/F 4/Rect[10 20 90 36]/AP<</N 12 0 R>>>>");
  pdf.AddStream(look + ">>", "BT /F 12 Tf 2 4 Td (100) Tj ET");
  pdf.AddStream(look + ">>", "BT /F 12 Tf 2 4 Td (900) Tj ET");
  pdf.AddStream(look + "/Properties<</L 9 0 R>>>>", "/OC /L BDC 0 0 99 16 re f EMC");
  // The field over the words begins at 10, 76, so this text comes to stand at 64, 80. The words
  // end at about 63.4 on the same line, and the noughts would make "Total: 100000" of them.
  pdf.AddStream(look + ">>", "BT /F 12 Tf 54 4 Td (000) Tj ET");
  const std::string file = sign(pdf.File(), *anna_, {18, 100, 2, 190}, DKSignRoad::Append);
  // The look in the hidden layer, the one under the mouse and the noughts were all signed as parts
  // of the file, but nobody saw them. Bringing them into use has to be told. An empty value shows
  // nothing and is allowed.
  const Change cases[] = {
      {5, "/F 4", "/F 4/V<<>>/AP<</N 14 0 R>>", "trailer"},           // in a hidden layer
      {5, "/F 4", "/F 4/V<<>>/AP<</N 12 0 R/R 13 0 R>>", "trailer"},  // under the mouse
      {6, "/AP<</N 12", "/V(900)/AP<</N 13", "page 1"},
      {7, "/F 4", "/F 4/V(000)/AP<</N 15 0 R>>", "page 1, \"Total: 100\""},
      {7, "/F 4", "/F 4/V()", ""},
      {1, "/SigFlags 3", "/SigFlags/X", "Root/AcroForm/SigFlags"},  // then some programs show no field
      {10, "100", "900", "Root/StructTreeRoot"},
  };
  const auto reasonOf = [&](const std::string& other) { return check(other).back().reason; };
  for (const auto& each : cases) {
    const std::string where = each.where;
    EXPECT_EQ(reasonOf(rewritten(file, each.number, each.old, each.now, true)),
              where.empty() ? where : "changed later: " + where)
        << each.now;
  }
  // Here it takes two additions: a value for the group, and then another look for its widget. The
  // widget has no value of its own to go with the change, so its parent has to be looked at as
  // well.
  const std::string group = rewritten(file, 8, "/T", "/V(x)/T", true);
  EXPECT_EQ(reasonOf(rewritten(group, 11, "/N 12", "/N 14", true)), "changed later: trailer");
}

// This program finds the same as before in each of these, and others something else.
TEST_F(Signatures, NothingOddIsAddedBehindThem) {
  const std::string file = sign(PdfBuilder::Page("0 0 9 9 re f").File(), *anna_, {60, 10, 20, 110}, DKSignRoad::Append);
  // The replaced texts are alike for this program: it takes the last of two counts, for example,
  // or reads "03" as 3. Others may take the first one, stop at an odd number, or end the object
  // earlier. What is compared would look the same, so how it is written has to be judged as well.
  const struct {
    int number;
    const char *old, *now;
  } cases[] = {
      {2, "/Count", "/Count 0/Count"},
      {2, ">>\nendobj", "/Odd>>/Count 0>>\nendobj"},
      {2, ">>\nendobj", "/Odd[1>>]/Count 0>>\nendobj"},
      {2, "/Count 1", "/Count 1-1"},
      {2, "[3 0 R]", "[3 00 R]"},
      {2, "[3 0 R]", "[03 0 R]"},
      {2, "[3 0 R]", "[3 1 R]"},
      {2, "endobj", "/Count 0>>endobj"},
      {4, "stream\n", "stream"},
      {4, "/Length", "/VelnoLength2 12/Length"},
      {4, "/Length", "/Filter/VelnoDecrypt/Length"},
      {2, "/Count", "/Count\x80 0/Count"},  // the end of the name, for some
      {2, "<<", "2 0 R <<"},
      {2, "2 0 obj", "2 1 obj"},
      {2, "2 0 obj", "2 %\n0 obj"},
      {2, "2 0 obj", "2 0  obj"},
      {2, "2 0 obj", "2 0 obj<</Count 0>>endobj 2 0 obj"},
  };
  for (const auto& each : cases)
    EXPECT_EQ(check(rewritten(file, each.number, each.old, each.now, true))[0].reason, "changed later: trailer")
        << each.now;
  // An addition that changes nothing is the base for what follows. Each variant then spoils only
  // the trailer or the table, and the blame can't come from the object.
  const std::string again = rewritten(file, 2, "/Count", "/Count", true);
  for (const char* trailer :
       {"/Size 2/Root 1 0 R", "/Size 99/Root 1 3 R", "/Size 99.0/Root 1 0 R", "/Size 2147483647/Root 1 0 R"}) {
    std::string other = again;
    const std::string usual = "/Size 99/Root 1 0 R";
    // The search goes from the end, so it is the trailer of the addition that is altered. A size
    // below the object numbers, another generation of the root, a size with a point and one at the
    // limit of 32 bits are read differently by different programs.
    other.replace(other.rfind(usual), usual.size(), trailer);
    EXPECT_EQ(check(other)[0].reason, "changed later: trailer") << trailer;
  }
  // Who can't read the table looks for all objects by himself.
  for (const auto& [old, now] : {std::pair<std::string, std::string>("startxref\n", {"startxref\n\0", 11}),
                                 {"\nxref\n", "\nxref%\n"},
                                 {"\n2 1\n", "\n2%\n1\n"}}) {
    std::string other = again;
    // One of the new texts ends with a zero byte, which is why it was built with its length of 11:
    // a plain literal would stop before it. The search from the end again leaves the signed part
    // alone.
    other.replace(other.rfind(old), old.size(), now);
    EXPECT_EQ(check(other)[0].reason, "changed later: trailer") << now;
  }
  // The same number twice in a table.
  std::string twice = rewritten(file, 2, "/Count", "/Count", true);
  // The step over the line break puts the insertion at the beginning of the row's heading. Object
  // 2 is then first called free and right after that in use, and it depends on the program which
  // of the two counts.
  const std::size_t row = twice.rfind("\n2 1\n") + 1;
  twice.insert(row, "2 1\n0000000000 00001 f \n");
  EXPECT_EQ(check(twice)[0].reason, "changed later: trailer");
}

// Files of a length that they name themselves are read from the front by some programs.
TEST_F(Signatures, NoOtherBeginningComesToLight) {
  constexpr std::size_t kLength = 40'000;
  PdfBuilder pdf = PdfBuilder::Page("0 0 9 9 re f");
  // The first object says that the file is arranged for reading from the front and is 40000 bytes
  // long. It isn't when it is signed, so the claim is void and programs read it from the end.
  pdf.Replace(1, "<</Linearized 1/L 40000/Type/Catalog/Pages 2 0 R>>");
  const std::string file = sign(pdf.File(), *anna_, {60, 10, 20, 110}, DKSignRoad::Append);
  const auto longer = [&](std::size_t more) {
    return rewritten(file, 2, "/Count", "/X(" + std::string(more, ' ') + ")/Count", true);
  };
  // The blanks stand in a string of the page tree and mean nothing. With 10000 of them the size is
  // measured, and as the offsets then have five digits as well, the missing number can be added
  // exactly.
  const std::string other = longer(10'000);  // its offsets have as many digits
  EXPECT_EQ(check(other)[0].reason, "");
  // If the first attempt gave n bytes, 10000 + 40000 - n blanks give 40000. At this length the old
  // claim becomes true, and a program that believes it reads the file from the front and may not
  // see the addition.
  const std::string waited = longer(10'000 + kLength - other.size());
  ASSERT_EQ(waited.size(), kLength);
  EXPECT_EQ(check(waited)[0].reason, "changed later: trailer");
}

TEST_F(Signatures, ANewFieldHasPlainFlagsAndAPlainPlace) {
  const std::string file = sign(PdfBuilder::Page("0 0 9 9 re f").File(), *anna_, {60, 10, 20, 110}, DKSignRoad::Append);
  // Flag 4 prints a field and 2 hides it, so 148 is a printed field that is locked and doesn't
  // turn. The flag 1 alone is shown by some programs only, and 288 is a view that changes under
  // the mouse. A place has to exist and to be of a sensible size.
  const struct {
    const char* keys;
    bool sound;
  } cases[] = {
      {"/F 148/Rect[0 0 0 0]", true},
      {"/F 2/Rect[0 0 99 99]", true},
      {"/F 3/Rect[0 0 99 99]", true},
      {"/F 1/Rect[0 0 99 99]", false},
      {"/F 2.5/Rect[0 0 99 99]", false},
      {"/F 4/Rect[0 0 99999999 99]", false},
      {"/F 4", false},
      {"/F 288/Rect[0 0 99 99]", false},  // only under the mouse
      {"/F 2/Rect[0 0 0 0]/V<</ByteRange[0 9 20 999999]>>", true},
      {"/F 2/Rect[0 0 0 0]/V<</ByteRange[0 9 20 99]>>", false},  // signed before it was there
  };
  for (const auto& each : cases) {
    std::unique_ptr<DKDoc> doc;
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(file), {}, doc), 0);
    DKDict* page = dkDocGetPage(doc.get(), 0)->dict;
    // The values in the last two cases decide when the field was signed. The range 20 with 999999
    // reaches beyond this file, so it belongs to a later signature. The range 20 with 99 ends at
    // 119, within bytes that were there before the field was.
    const DKObj field = dkDocReadValue(doc.get(), "<</Subtype/Widget/FT/Sig/T(new)" + std::string(each.keys) + ">>");
    dkArrayAppend(dkDictMakeArray(page, DKN.Annots), DKObj::Ref(dkDocAddObj(doc.get(), field)));
    VNKMemoryOutput out;
    ASSERT_EQ(dkDocAppend(doc.get(), out, {page->ref}), 0) << vnkErrorMessage();
    EXPECT_EQ(check(out.Take())[0].content, each.sound ? DKSigned::Whole : DKSigned::Changed) << each.keys;
  }
}

// Some programs write it as the usual value of its field, too. Nothing else may show what isn't signed there.
TEST_F(Signatures, ALaterOneIsTheValueOfItsFieldOnly) {
  const std::string file = sign(PdfBuilder::Page("0 0 9 9 re f").File(), *anna_, {60, 10, 20, 110}, DKSignRoad::Append);
  for (const auto& [key, state] : {std::pair("DV", DKSigned::Whole), {"Extra", DKSigned::Changed}}) {
    std::unique_ptr<DKDoc> doc;
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(file), {}, doc), 0);
    DKDict* page = dkDocGetPage(doc.get(), 0)->dict;
    // The later signature is one object, and the loop below gives two keys of the field the same
    // reference to it. As the usual value it is harmless, while under an unknown key something
    // else might show what it holds.
    const DKRef later = dkDocAddObj(doc.get(), dkDocReadValue(doc.get(), "<</ByteRange[0 9 20 999999]>>"));
    const DKObj field = dkDocReadValue(doc.get(), "<</Subtype/Widget/FT/Sig/T(new)/F 132/Rect[0 0 0 0]>>");
    for (const DKName each : {DKN.V, dkNameCreate(key)}) dkDictPut(field.dict, each, DKObj::Ref(later));
    dkArrayAppend(dkDictMakeArray(page, DKN.Annots), DKObj::Ref(dkDocAddObj(doc.get(), field)));
    VNKMemoryOutput out;
    ASSERT_EQ(dkDocAppend(doc.get(), out, {page->ref}), 0) << vnkErrorMessage();
    EXPECT_EQ(check(out.Take())[0].content, state) << key;
  }
}

// A field without a look gets one from whoever shows it, and some looks stand upright on a turned page.
TEST_F(Signatures, NothingHangsOnWhoDrawsIt) {
  PdfBuilder pdf = PdfBuilder::Page("0 0 9 9 re f");
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[5 0 R]/DR<</Font<<>>>>>>>>");
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Rotate 90/Contents 4 0 R/Annots[5 0 R]>>");
  // Field 5 has a value and no look, so programs draw it themselves with the font that its DA
  // names. This makes each change to that font a change to what is seen.
  pdf.Add("<</Subtype/Widget/FT/Tx/T(price)/V(100)/F 4/DA(/F 9 Tf)/Rect[10 20 90 36]>>");
  // This font draws code 49, the figure 1, as a nine. Put into the form under the unused name G it
  // does no harm. Under the name F the field's value of 100 would be shown as 900.
  pdf.Add("<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding<</Differences[49/nine]>>>>");
  // Flag 20 is printing and not turning with the page. The page is turned by 90 degrees, so
  // programs that heed the flag put this look elsewhere than those that don't.
  pdf.Add("<</Subtype/Widget/FT/Sig/T(upright)/F 20/Rect[100 60 190 90]/AP<</N 8 0 R>>>>");
  pdf.AddStream("/Subtype/Form/BBox[0 0 90 30]", "0 0 9 9 re f");
  pdf.Add("<</Subtype/Stamp/F 4/Rect[0 0 0 0]/AP<</N 8 0 R>>>>");  // as large as it likes, for some
  pdf.Add("<</Subtype/Stamp/F 4/Rect[9 9 99 39]/AP<</N 8 0 R>>>>");
  pdf.Add("<</Subtype/Stamp/F 4/Rect[9 9 99 39]/AP<</N 12 0 R>>>>");
  pdf.AddStream("/Subtype/Form/BBox[0 0 90 30]", "/Span BMC 0 0 9 9 re f");  // goes on in what is drawn next, for some
  const std::string file = pdf.File();
  // The stamps are ready in the file, and the changes only list them on the page. The ordinary one
  // is allowed. One without size, one that leaves marked content open, one that doesn't turn, and
  // a field that isn't an object of its own are told.
  const Change cases[] = {
      {3, "[5 0 R", "[5 0 R 9 0 R", "Root/Pages/0/Annots/1"},
      {3, "[5 0 R", "[5 0 R 10 0 R", ""},
      {3, "[5 0 R", "[5 0 R 11 0 R", "trailer"},
      {1, "<<>>", "<</G 6 0 R>>", ""},
      {1, "<<>>", "<</F 6 0 R>>", "trailer"},
      {3, "[5 0 R", "[5 0 R 7 0 R", "trailer"},
      {3, "[5 0 R", "[5 0 R<</Subtype/Widget/FT/Sig/F 4/Rect[0 0 9 9]>>", "Root/Pages/0/Annots/1"},
  };
  for (const auto& each : cases)
    EXPECT_EQ(changedBy(rewritten(file, each.number, each.old, each.now, true), file), each.where) << each.now;
}

// A point or a digit that is drawn would be read with the text.
TEST_F(Signatures, AFilledFieldShowsItsValueOnly) {
  // The path is that of the look, for drawings that show something else than the value. Where
  // "trailer" is expected instead, the difference lies in what other programs would make of the
  // value. The lists and scripts here are the kinds of field that several rows share.
  constexpr const char *kChanged = "Root/AcroForm/Fields/0/AP", *kList = "/FT/Ch/Opt[(200)(900)]",
                       *kOwn = "/FT/Tx/AA<</F<</S/JavaScript/JS(event.value += ' EUR')>>>>",
                       *kCombo = "/FT/Ch/Ff 131072/Opt[[(200)(200)][(900)(Nine)]]";
  // The look is drawn before the value, so backgrounds and frames can be tried, and the value is
  // 200 unless a row says otherwise. A comb of 4 places divides the 80 points into rooms of 20: a
  // line at 20 is a border between two of them, and one at 30 cuts through a figure.
  const struct {
    const char *kind, *look, *where, *value = "200";
  } cases[] = {
      {"/FT/Tx", "", ""},
      {"/FT/Tx", "1 g 0 0 80 16 re f 0 G 0.5 0.5 79 15 re S 1 1 78 14 re W n", ""},
      {"/FT/Tx", "0 0 m 80 0 l S", ""},
      {"/FT/Tx", "0 0 9 16 re W n", kChanged},  // some letters are cut off, unseen, pressed together or far away
      {"/FT/Tx", "3 Tr", kChanged},
      {"/FT/Tx", "5 Tz", kChanged},
      {"/FT/Tx", "90 Tc", kChanged},
      {"/FT/Tx", "5 Tc", ""},                                           // each figure in the same room
      {"/FT/Tx", "-2 Tc", kChanged},                                    // a point within a zero
      {"/FT/Tx", "0 g 0 0 80 16 re f", kChanged},                       // black on black
      {"/FT/Tx", "0 G 9 w 0 0 80 16 re S 1 w", kChanged},               // a frame as broad as a letter
      {"/FT/Tx", "1 1 m 1 15 l 79 15 l 78 14 l 2 14 l 2 2 l h f", ""},  // the light side of a raised frame
      {"/FT/Tx", "7 8 0.7 1 re f", kChanged},
      {"/FT/Tx", "0 0 80 16 re 7 8 0.7 1 re f", kChanged},
      {"/FT/Tx", "0 8 m 80 8 l S", kChanged},
      {"/FT/Tx", "20 0 m 20 16 l S", kChanged},
      {"/FT/Tx/Ff 16777216/MaxLen 4", "20 0 m 20 16 l S", ""},
      {"/FT/Tx/Ff 16777216/MaxLen 4", "30 0 m 30 16 l S", kChanged},
      {kList, "0.8 g 1 2 78 11 re f", ""},
      {kList, "0.8 g 1 2 8 11 re f", kChanged},
      {kList, "0.8 g 1 2 78 11 re f", kChanged, "900"},  // another one is marked
      {kList, "", kChanged, "300"},
      {kList, "", kChanged, "900"},
      {kCombo, "", ""},
      {kCombo, "", "trailer", "900"},
      {"/FT/Ch/Ff 393216/Opt[(900)]", "", ""},  // takes any text
      {"/FT/Tx/Ff 4096", "BT /F 9 Tf 0 14 Td (200) Tj ET", "", "200200"},
      {"/FT/Tx/Ff 4096", "BT /F 9 Tf 0 14 Td (200) Tj ET 0 0 80 16 re S", kChanged, "200200"},  // on the text
      {"/FT/Tx", "BT /F 9 Tf 0 14 Td (200) Tj ET", kChanged, "200200"},  // a single line has no second one
      {"/FT/Tx", "BT /F 9 Tf 17 4 Td (200) Tj ET", "", "200200"},
      {"/FT/Tx", "BT /F 9 Tf 17 4 Td (200) Tj ET", kChanged, "200 200"},
      {"/FT/Tx", "BT /F 9 Tf 21 4 Td (200) Tj ET", kChanged, "200200"},
      {"/FT/Tx", "BT /F 1 Tf 0 4 Td (200) Tj ET", kChanged, "200200"},
      {"/FT/Tx", "BT /F 9 Tf 0.9 g 0 14 Td (200) Tj ET", kChanged, "200200"},
      {"/FT/Tx", "", kChanged, " "},
      {"/FT/Tx", "", "trailer", "\\376\\377\\0009\\0000\\0000\\006\\034"},             // with a sign that nobody sees
      {"/FT/Tx", "q BT /F 9 Tf 7 Tr 40 4 Td (000) Tj ET 0 0 80 16 re f Q", kChanged},  // an area cut to letters
      {"/FT/Tx", "[1 99] 0 d 2 w 0 1 m 80 1 l S", kChanged},                           // a point of a frame
      {"/FT/Tx", "BI/W 1/H 1/CS/G/BPC 8/F/AHx ID FF> EI", kChanged},
      {"/FT/Tx", "0 w 30 4 m 30 11 l S", kChanged},                    // thin, but seen by all
      {"/FT/Tx", "BT /F 9 Tf 17 7 Td (00) Tj ET", kChanged, "00200"},  // cents
      {"/FT/Tx/Ff 4096", "", "trailer", "20000"},
      {"/FT/Tx", "", kChanged, "200      "},  // shown by itself, its end is out of view
      {"/FT/Tx/Ff 4096", "", kChanged, "\\n200"},
      {"/FT/Ch/Ff 131072/Opt[[(200)(200)][(200)(900)]]", "", kChanged},
      {"/FT/Tx/Ff 4096", "", "", "200 and more"},
      {"/FT/Tx/AA<</F<</S/JavaScript/JS(AFNumber_Format\\(0,0,0,0,'',true\\))>>>>", "", "", "199.6"},
      {"/FT/Tx/AA<</F<</S/JavaScript/JS(AFNumber_Format\\(2,0,0,0,'',true\\))>>>>", "", "trailer", "2"},
      // Of formats that only their authors know
      {kOwn, "", ""},
      {kOwn, "BT /F 9 Tf 0 g 20 4 Td (EUR) Tj ET", ""},
      {kOwn, "BT /F 9 Tf 0 g 20 4 Td (000 EUR) Tj ET", "trailer"},
      {kOwn, "BT /F 9 Tf 0 g 20 4 Td (thousand) Tj ET", "trailer"},
      {kOwn, "", "trailer", "2.200"},
      {"/FT/Tx/Ff 8192", "", "trailer"},  // a password
  };
  // Each row draws its own look and then always the text 200 at 2, 4 in 9 points. So a row with
  // the value "200200" has to supply the other half itself, and one with the value 900 shows that
  // the wrong text is found out.
  for (const auto& each : cases)
    EXPECT_EQ(fillField(pageWithField(each.kind, "/DR<</Font<</F " + kHelvetica + ">>>>"), each.value,
                        each.look + std::string(" BT /F 9 Tf 0 g 2 4 Td (200) Tj ET")),
              each.where)
        << each.kind << each.look;
}

TEST_F(Signatures, AFilledFieldBeginsWithItsValue) {
  // These figures are about 5 points wide, so the number is longer than the 80 points of the
  // field. Its end may be out of view, as happens with long texts, but it has to begin in view.
  // Moved 30 points to the left it would lose its first figures and read as a smaller number.
  const std::string number = "9000000000000000000200";
  for (const auto& [value, place, isShown] : {std::tuple(number, "2 4", true),
                                              {number, "-30 4", false},
                                              {std::string("8"), "2 4", true},
                                              {std::string("8"), "2 -4", false}}) {
    const std::string where =
        fillField(pageWithField("/FT/Tx"), value, "BT /F 9 Tf " + std::string(place) + " Td (" + value + ") Tj ET");
    EXPECT_EQ(where, isShown ? "" : "Root/AcroForm/Fields/0/AP") << value << " at " << place;
  }
}

TEST_F(Signatures, APointInAFilledFieldIsNoFigure) {
  // Byte 46 is the full stop, and the table of letters says so in both cases. Only the name of the
  // drawn sign differs: with "zero" the eye reads 200 while the value and a copy of the text say
  // 2.0.
  for (const auto& [drawn, where] : {std::pair("period", ""), {"zero", "trailer"}}) {
    PdfBuilder pdf = pageWithField("/FT/Tx");
    pdf.AddStream("", "1 begincodespacerange<00><ff>endcodespacerange 1 beginbfchar<2e><002e>endbfchar");
    EXPECT_EQ(fillField(std::move(pdf), "2.0", "BT /F 9 Tf 2 4 Td (2.0) Tj ET",
                        "<</Type/Font/Subtype/Type1/BaseFont/Helvetica/ToUnicode 7 0 R/Encoding<</Differences[46/" +
                            std::string(drawn) + "]>>>>"),
              where)
        << drawn;
  }
}

TEST_F(Signatures, AValueWithFormatsSaysTheSame) {
  // The helper puts the value between brackets, so this one closes the first string itself and
  // opens a second for the formatted text. The formatted value has to have the same words as the
  // plain one, since some programs show it instead.
  for (const auto& [rich, where] : {std::pair("200", ""), {"900", "Root/AcroForm/Fields/0/RV"}})
    EXPECT_EQ(fillField(pageWithField("/FT/Tx/Ff 33554432"), "200)/RV(<p>" + std::string(rich) + "</p>",
                        "BT /F 9 Tf 2 4 Td (200) Tj ET"),
              where)
        << rich;
}

TEST_F(Signatures, ADateIsShownAsItsFormatHasIt) {
  // The value can be the first of February or the second of January, depending on the order of day
  // and month. Both readings and a short form are accepted. December fits neither, so it is
  // another date.
  for (const auto& [shown, where] : {std::pair("1 February 2026", ""),
                                     {"2 January 2026", ""},  // in America
                                     {"1 Feb 26", ""},
                                     {"1 December 2026", "trailer"}})
    EXPECT_EQ(fillField(pageWithField("/FT/Tx/AA<</F<</S/JavaScript/JS(AFDate_FormatEx\\(\"d mmmm yyyy\"\\))>>>>"),
                        "1/2/2026", "BT /F 9 Tf 2 4 Td (" + std::string(shown) + ") Tj ET"),
              where)
        << shown;
}

// Some programs set them from left to right.
TEST_F(Signatures, HebrewLettersKeepTheirOrder) {
  // The table makes alef of "a" and bet of the letter behind it, and the value is alef, bet. Drawn
  // from left to right, "ba" is how it looks and "ab" is how it is stored, and both are taken.
  // With "aa" a letter is missing.
  for (const auto& [shown, where] : {std::pair("ba", ""), {"ab", ""}, {"aa", "trailer"}})
    EXPECT_EQ(fillForeign("1 beginbfrange<61><62><05d0>endbfrange", "\\376\\377\\005\\320\\005\\321", shown), where)
        << shown;
}

// Their sign of money stands among letters that are drawn in another order than they are read.
TEST_F(Signatures, ThaiPricesKeepTheirFigures) {
  // The byte "a" is the sign for baht here, and the value is that sign with 19. It may stand
  // before or behind the figures. The figures themselves must keep their order, as 91 is another
  // price.
  for (const auto& [shown, where] : {std::pair("a19", ""), {"19a", ""}, {"a91", "trailer"}})
    EXPECT_EQ(fillForeign("1 beginbfchar<61><0e3f>endbfchar", "\\376\\377\\016\\077\\0001\\0009", shown), where)
        << shown;
}

// One program saves its state around each letter of another font, and some heap these letters then.
TEST_F(Signatures, LettersOfOtherFontsMayBeSetByThemselves) {
  // Bytes 97 and 98, the letters a and b, draw the two letters that the values write as 0141 and
  // 017D. The first row restores the state after each of them and then shows an empty text, and it
  // is accepted.
  const std::string font = "<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding<</Differences[97/Lslash/Zcaron]>>>>";
  for (const auto& [look, value, where] :
       {std::tuple("q /F 9 Tf (a) Tj Q () Tj q /F 9 Tf (b) Tj Q (20) Tj", "\\001\\101\\001\\175\\0002\\0000", ""),
        {"q /F 9 Tf 5 0 Td (a) Tj Q (20) Tj", "\\001\\101\\0002\\0000", "trailer"},
        {"q /F 9 Tf (2) Tj Q (a) Tj", "\\0002\\001\\101", "trailer"}})
    EXPECT_EQ(fillField(pageWithField("/FT/Tx"), "\\376\\377" + std::string(value),
                        "BT /F 9 Tf 2 4 Td " + std::string(look) + " ET", font),
              where)
        << look;
}

// A form may ask for it later. Some readers do so then, and others go on showing the stored looks.
TEST_F(Signatures, WhatWasSignedIsTheSameDrawnAnew) {
  const std::string changed = "Root/AcroForm/NeedAppearances", clause = "BT /F 9 Tf 12 24 Td (and 900) Tj ET ";
  // Each row has a field with a stored look and perhaps words on the page below it. The page's
  // words are at 12, 24, inside the field, so a background that a program draws anew would hide
  // them, and so would a frame 7 points broad. A frame of the usual breadth doesn't reach them.
  const struct {
    std::string keys, look, page, where;
  } cases[] = {
      {"/FT/Tx/V(100)", "BT /F 9 Tf 2 4 Td (100) Tj ET", "", ""},
      {"/FT/Tx/V(100)", "BT /F 9 Tf 50 4 Td (100) Tj ET", "", changed},  // under another heading
      {"/FT/Tx/V(100 000 000 000 000 000)", "BT /F 4 Tf 2 4 Td (100 000 000 000 000 000) Tj ET", "", changed},  // cut
      {"/FT/Tx/MK<</BG[1]>>", "", "", ""},
      {"/FT/Tx/MK<</BG[1]>>", "", clause, changed},
      {"/FT/Tx/MK<</BC[0]>>", "", clause, ""},
      {"/FT/Tx/MK<</BC[0]>>/BS<</W 7>>", "", clause, changed},
      {"/FT/Btn/Ff 65536/MK<</CA(900)>>", "BT /F 9 Tf 2 4 Td (100) Tj ET", "", changed},
      {"/FT/Sig/MK<</BG[1]>>", "", clause, changed},
  };
  for (const auto& each : cases) {
    PdfBuilder pdf = pageWithField(each.keys, "/DR<</Font<</F " + kHelvetica + ">>>>", each.page);
    const int look =
        pdf.AddStream("/Subtype/Form/BBox[0 0 80 16]/Resources<</Font<</F " + kHelvetica + ">>>>", each.look);
    // The signed state is built with an addition too: the field gets its stored look first. Then
    // the form is rewritten to ask for new looks, and only this second step is compared.
    const std::string file = rewritten(pdf.File(), 5, "/N 6", "/N " + std::to_string(look), true);
    const std::string asked = rewritten(file, 1, "/AcroForm<<", "/AcroForm<</NeedAppearances true", true);
    EXPECT_EQ(changedBy(asked, file), each.where) << each.keys << each.look;
    // The same file is also judged by itself, as if it had been signed with the request in it.
    // Where new looks would show something else, there is no single page that was signed, and so
    // the answer is "unclear" instead of a path.
    EXPECT_EQ(changedBy(asked, asked), each.where.empty() ? "" : "unclear") << each.keys << each.look;
  }
}

// Programs leave letters that their fonts lack to those who show the field.
TEST_F(Signatures, AValueWithoutALookHasToFit) {
  // Most rows take the look away and put only a value in its place, which leaves the drawing to
  // whoever shows the field. The value therefore has to fit into 80 by 16 points, and its letters
  // have to be in the font.
  const std::string look = "/AP<</N 6 0 R>>", font = "/DR<</Font<</F " + kHelvetica + ">>>>",
                    changed = "Root/AcroForm/Fields/0/AP", combo = "/FT/Ch/Ff 131072/Opt[[(200)(900)]]";
  for (const auto& [kind, now, where] : {std::tuple(std::string("/FT/Tx"), std::string("/V(200)"), std::string()),
                                         {"/FT/Tx", "/V(200)/AP<</N 6 0 R>>", ""},
                                         {"/FT/Tx", "/V(200 000 000 000 000)", changed},
                                         {"/FT/Tx", "/V(\\376\\377\\001\\101\\000 \\0002)", ""},
                                         {"/FT/Tx", "/V(\\376\\377\\0001\\001\\101\\0002)", changed},
                                         {"/FT/Tx", "/V(1\\t200)", changed},
                                         {"/FT/Tx/Ff 4096", "/V(200 200 200 200 200 200 200 200)", changed},
                                         {combo, "/V(200)", "trailer"}}) {
    // The values with 0141 are about a letter that the font lacks. At the beginning, before a
    // blank and a figure, it can be missing without harm. Between 1 and 2 it can't, since those
    // who leave it out would show 12.
    const std::string file = pageWithField(kind, font).File();
    EXPECT_EQ(changedBy(rewritten(file, 5, look, now, true), file), where) << kind << now;
    // A row that brings its own look has nothing to be drawn anew, so the second round is for the
    // others. There the form asks for new looks before the field is filled in, and the verdict has
    // to be the same.
    if (now.find("/AP") != now.npos) continue;
    const std::string asked = rewritten(file, 1, "/AcroForm<<", "/AcroForm<</NeedAppearances true", true);
    EXPECT_EQ(changedBy(rewritten(asked, 5, look, now, true), file), where) << kind << now;
  }
}

// Fonts of the field, or of the form
TEST_F(Signatures, AValueWithoutALookHasItsFiguresInAllFonts) {
  // Code 50 is the figure 2, and this font draws a nine for it. The field names its font F in its
  // own resources and the form has one of the same name. Programs may take either, so the figures
  // have to look the same in both.
  const std::string other = "<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding<</Differences[50/nine]>>>>";
  for (const auto& [font, where] : {std::pair(kHelvetica, ""), {other, "Root/AcroForm/Fields/0/AP"}}) {
    const std::string file =
        pageWithField("/FT/Tx/DR<</Font<</F " + kHelvetica + ">>>>", "/DR<</Font<</F " + font + ">>>>").File();
    EXPECT_EQ(changedBy(rewritten(file, 5, "/AP<</N 6 0 R>>", "/V(200)", true), file), where) << font;
  }
}

TEST_F(Signatures, ALowFieldCutsTailsButMakesNoOtherLetters) {
  const char* const changed = "Root/AcroForm/Fields/0/AP";
  // The look is 16 points high and the text 9. At 0.3 only the tails of "gap" are cut off, and it
  // can still be read. At 11.5 the top of "hot" is lost, so its h can look like an n, and at -2
  // the foot of an E is cut, which leaves an F.
  for (const auto& [value, height, where] :
       {std::tuple("gap", "0.3", ""), {"hot", "11.5", changed}, {"EEL", "-2", changed}})
    EXPECT_EQ(
        fillField(pageWithField("/FT/Tx"), value, "BT /F 9 Tf 2 " + std::string(height) + " Td (" + value + ") Tj ET"),
        where)
        << value;
}

// Some programs draw them for all letters that their font lacks.
TEST_F(Signatures, ADotIsNoFigure) {
  // The first value is a letter that the font lacks, a blank and a nine. Bytes 225 and 267 are the
  // two kinds of dot in this encoding.
  const std::string nine = "\\001\\101\\000\\040\\000\\071", words = "\\001\\101\\000\\040\\001\\101",
                    mathematical = "\\000\\071\\330\\065\\337\\330";  // a nine and a nought
  // One dot for one missing letter is accepted where it can't be taken for part of a number: in
  // the place of the letter, apart from the nine. A dot for the nine itself, one too many, one
  // behind it or one between two figures is refused. With words alone the dots are free.
  for (const auto& [value, shown, where] : {std::tuple(nine, "\\225 9", ""),
                                            {nine, "\\225 \\225", "trailer"},
                                            {nine, "\\225\\225 9", "trailer"},
                                            {nine, "9 \\225", "trailer"},
                                            {"\\0001\\001\\101\\0009", "1\\2679", "trailer"},
                                            {words, "\\267 \\267", ""},
                                            {words, "\\267\\267\\267", ""},
                                            {mathematical, "9", "trailer"}})
    EXPECT_EQ(
        fillField(pageWithField("/FT/Tx"), "\\376\\377" + value, "BT /F 9 Tf 2 4 Td (" + std::string(shown) + ") Tj ET",
                  "<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>"),
        where)
        << shown;
}

TEST_F(Signatures, AFieldGoesOnWithNoNumber) {
  // The page's word begins at 0, 24 and two figures of 9 points end at 10. The field's text starts
  // at 10.5 on the same line, so "10" and "0" would be read as 100. Behind "to" a figure is
  // harmless, and "20" with "26" reads as a year, while "20" with "260" doesn't.
  const struct {
    const char *before, *value, *where;
  } cases[] = {{"10", "0", "page 1, \"10\""}, {"to", "0", ""}, {"20", "26", ""}, {"20", "260", "page 1, \"20\""}};
  for (const auto& each : cases)
    EXPECT_EQ(fillField(pageWithField("/FT/Tx", {}, "BT /F 9 Tf 0 24 Td (" + std::string(each.before) + ") Tj ET "),
                        each.value, "BT /F 9 Tf 0.5 4 Td (" + std::string(each.value) + ") Tj ET"),
              each.where)
        << each.before << each.value;
}

TEST_F(Signatures, ATickedBoxLooksAsItWasSigned) {
  const std::string states = "/AP<</N<</Yes 6 0 R/Off 7 0 R>>>>";
  PdfBuilder pdf = PdfBuilder::Page("0 0 9 9 re f");
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[5 0 R]>>>>");
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Contents 4 0 R/Annots[5 0 R]>>");
  // Object 5 is the box, 6 its look when ticked, and 7 the empty look when it is not. The five
  // marks follow as objects 8 to 12, all signed with the file but not in use.
  pdf.Add("<</Subtype/Widget/FT/Btn/T(agree)/F 4/Rect[10 80 20 90]/V/Off/AS/Off" + states + ">>");
  pdf.AddStream("/Subtype/Form/BBox[0 0 10 10]", "2 2 6 6 re f");
  pdf.AddStream("/Subtype/Form/BBox[0 0 10 10]", "");
  const char* marks[] = {"(4)", "(44)", "1 g (4)", "5 Tz (4)", "3 Tr (4)"};
  for (const char* mark : marks)
    pdf.AddStream(
        "/Subtype/Form/BBox[0 0 10 10]/Resources<</Font<</Z<</Type/Font/Subtype/Type1/BaseFont/ZapfDingbats>>>>>>",
        "BT /Z 9 Tf 2 2 Td " + std::string(mark) + " Tj ET");
  const std::string file = sign(pdf.File(), *anna_, {60, 120, 20, 190}, DKSignRoad::Append);
  const std::string old = "/V/Off/AS/Off" + states, on = "/V/Yes/AS/Yes";
  // Ticking the box with the signed looks is plain filling in. The state Off counts as no value,
  // so the box isn't told as one that had something in it before.
  const DKSignature ticked = check(rewritten(file, 5, old, on + states, true))[0];
  ASSERT_EQ(ticked.filled.size(), 1u) << ticked.reason;
  EXPECT_FALSE(ticked.filled[0].hadValue);
  // Exchanged looks would show a ticked box as empty, and two empty ones would hide the tick. In
  // both cases the value says Yes and the eye sees nothing, so the signature isn't intact.
  for (const char* other : {"/AP<</N<</Yes 7 0 R/Off 6 0 R>>>>", "/AP<</N<</Yes 7 0 R/Off 7 0 R>>>>"})
    EXPECT_FALSE(check(rewritten(file, 5, old, on + other, true))[0].IsIntact()) << other;
  // Some programs draw their own mark.
  for (std::size_t i = 0; i < std::size(marks); ++i) {
    // The first mark is object 8, a single sign of the font for ticks, and it is accepted in place
    // of the signed look. The others draw it twice, in white, pressed to a twentieth of its width
    // or invisibly.
    const std::string other = "/AP<</N<</Yes " + std::to_string(8 + i) + " 0 R/Off 7 0 R>>>>";
    EXPECT_EQ(check(rewritten(file, 5, old, on + other, true))[0].IsIntact(), i == 0) << marks[i];
  }
}

TEST_F(Signatures, ABoxHasAMarkInItAndNoWords) {
  // The box isn't ticked in any of these, so nothing of the look is seen when the file is signed.
  // It would come to light with the first tick, so a figure or a word in it makes the file unclear
  // from the start.
  for (const auto& [on, where] : {std::pair("(x)", ""), {"(0)", "unclear"}, {"(not)", "unclear"}}) {
    PdfBuilder pdf = PdfBuilder::Page("0 0 9 9 re f");
    pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[5 0 R]>>>>");
    pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Annots[5 0 R]>>");
    pdf.Add("<</Subtype/Widget/FT/Btn/T(agree)/F 4/Rect[10 80 20 90]/V/Off/AS/Off/AP<</N<</Yes 6 0 R/Off 7 0 R>>>>>>");
    pdf.AddStream(
        "/Subtype/Form/BBox[0 0 10 10]/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>",
        "BT /F 9 Tf 2 2 Td " + std::string(on) + " Tj ET");
    pdf.AddStream("/Subtype/Form/BBox[0 0 10 10]", "");
    EXPECT_EQ(changedBy(pdf.File(), pdf.File()), where) << on;
  }
}

TEST_F(Signatures, WhatHoldsAnywayMayBeWrittenDown) {
  PdfBuilder pdf = PdfBuilder::Page("0 0 9 9 re f");
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[5 0 R]>>>>");
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Annots[5 0 R]>>");
  pdf.Add("<</Subtype/Widget/FT/Tx/T(price)/F 4/Rect[10 20 90 36]/MK<</BC[0]>>/AP<</N 6 0 R>>>>");
  pdf.AddStream("/Subtype/Form/BBox[0 0 80 16]", "");
  // All keys in the first row say what holds without them: no description, no flags, and a plain
  // frame 1 point broad. The other rows differ from that by one value, and each is told under its
  // own key.
  const std::string file = pdf.File(), field = "Root/AcroForm/Fields/0/";
  for (const auto& [keys, where] : {std::pair<std::string, std::string>("/Type/Annot/TU()/Ff 0/BS<</S/S/W 1>>", ""),
                                    {"/TU(9)", field + "TU"},
                                    {"/Ff 1", field + "Ff"},
                                    {"/BS<</S/S/W 2>>", field + "BS"}})
    EXPECT_EQ(changedBy(rewritten(file, 5, "/F 4", "/F 4" + keys, true), file), where) << keys;
  // Compares with a field that has no flags at all, where writing 0 changes nothing. From 4 to 0
  // the same text means that the field is no longer printed, so what counts is the step and not
  // the new value.
  const std::string plain = rewritten(file, 5, "/F 4", "", true);
  EXPECT_EQ(changedBy(rewritten(plain, 5, "/Rect", "/F 0/Rect", true), plain), "");
  EXPECT_EQ(changedBy(rewritten(file, 5, "/F 4", "/F 0", true), file), field + "F") << "no longer printed";
  // Without a colour no frame is drawn, so its breadth has no effect. The same breadth was told
  // above, where the field had a black frame.
  const std::string frameless = rewritten(file, 5, "/BC[0]", "", true);
  EXPECT_EQ(changedBy(rewritten(frameless, 5, "/F 4", "/F 4/BS<</S/S/W 2>>", true), frameless), "");

  // One number is a shade of grey and three are red, green and blue, so the black of the first row
  // is the same black. Red isn't.
  for (const auto& [grey, where] : {std::pair("[0 0 0]", ""), {"[1 0 0]", "MK"}})
    EXPECT_EQ(changedBy(rewritten(file, 5, "/BC[0]", "/BC" + std::string(grey), true), file),
              *where ? field + where : "");
  const std::string marked = rewritten(file, 5, "/BC[0]", "/CA(4)", true);
  EXPECT_EQ(changedBy(rewritten(marked, 5, "/CA(4)", "", true), marked), "") << "it has a look";

  // The signed field has no stored look, so filling it in without one leaves things as they were.
  // Both before and after it is up to the reader to draw it.
  const std::string bare = rewritten(file, 5, "/AP<</N 6 0 R>>", "/DA(/F 9 Tf)", true);
  EXPECT_EQ(changedBy(rewritten(bare, 5, "/DA", "/V(2)/DA", true), bare), "") << "left to others";

  // Taking away the permissions that a signature set is told, even though nothing on the page
  // depends on them. A page mode that opens the list of attached files is allowed, and one that
  // fills the screen isn't.
  const std::string certified = rewritten(file, 1, "/Pages", "/Perms<</DocMDP 5 0 R>>/Pages", true);
  EXPECT_EQ(changedBy(rewritten(certified, 1, "/Perms<</DocMDP 5 0 R>>", "", true), certified), "Root/Perms");
  for (const auto& [mode, where] : {std::pair("UseAttachments", ""), {"FullScreen", "Root/PageMode"}})
    EXPECT_EQ(changedBy(rewritten(file, 1, "/Pages", "/PageMode/" + std::string(mode) + "/Pages", true), file), where);
}

TEST_F(Signatures, WhatIsTakenOutMayStayWhereNothingLeadsToIt) {
  PdfBuilder pdf = PdfBuilder::Page("0 0 9 9 re f");
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[5 0 R]>>>>");
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Annots[5 0 R]>>");
  pdf.Add("<</Subtype/Widget/FT/Tx/T(price)/F 4/Rect[10 20 90 36]/AP<</N 6 0 R>>>>");
  for (int i = 0; i < 2; ++i) pdf.AddStream("/Subtype/Form/BBox[0 0 80 16]", "");
  const std::string file = pdf.File();
  for (const auto& [look, where] : {std::pair("/N 7", ""), {"/N 6", "trailer"}}) {
    // The field gets its value and leads either to the other look or still to object 6. The next
    // lines then take object 6 out by writing null under the generation 1.
    const std::string filled = rewritten(file, 5, "/AP<</N 6", "/V( )/AP<<" + std::string(look), true);
    std::string whole = withObject(filled, 6, "6 1 obj\nnull\nendobj\n");
    // The helper writes generation 0 into its row, and the last row of the file is the one for
    // object 6. The exchanged texts have 8 characters each, so the table stays in shape.
    whole.replace(whole.rfind(" 00000 n"), 8, " 00001 n");
    EXPECT_EQ(changedBy(whole, file), where) << look;
  }
}

// Some readers draw the values of fields, always or when the form asks them to, and others never do.
TEST_F(Signatures, AFieldHasOneValueForAll) {
  // The stored look shows 100, and each row has a value for those who draw the field themselves.
  // "1 00" has the same figures, and a field of 3 characters would cut it to "1 0". The file is
  // compared with itself, so the answers are only "unclear" or empty.
  const std::string font = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
  const struct {
    const char *value, *form, *field, *where;
  } cases[] = {
      {"1 00", "/NeedAppearances true", "", ""},
      {"900", "/NeedAppearances true", "", "unclear"},
      {"1 00", "/NeedAppearances true", "/MaxLen 3", "unclear"},
      {"1 00", "/NeedAppearances true", "/MK<</BG[0]>>", "unclear"},  // black on black
      {"1 00", "", "", ""},
      {"900", "", "", "unclear"},
      {"100.00", "", "/AA<</F<</S/JavaScript/JS(AFNumber_Format\\(0,0,0,0,'',false\\))>>>>", ""},
      {"100", "", "/AA<</F<</S/JavaScript/JS(event.value=900)>>>>", "unclear"},
      {"100 and more", "", "/Ff 4096", ""},  // which has no room
  };
  for (const auto& each : cases) {
    PdfBuilder pdf = PdfBuilder::Page("0 0 9 9 re f");
    pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[5 0 R]/DR<<" + font + ">>" + each.form + ">>>>");
    pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Annots[5 0 R]>>");
    pdf.Add("<</Subtype/Widget/FT/Tx/T(price)/V(" + std::string(each.value) + ")/F 4/DA(/F 9 Tf)/Rect[10 20 90 36]" +
            each.field + "/AP<</N 6 0 R>>>>");
    pdf.AddStream("/Subtype/Form/BBox[0 0 80 16]/Resources<<" + font + ">>", "BT /F 9 Tf 2 4 Td (100) Tj ET");
    EXPECT_EQ(changedBy(pdf.File(), pdf.File()), each.where) << each.value << each.form << each.field;
  }
}

// What was signed can be written so that others read references there that this program passes over.
TEST_F(Signatures, NothingNewIsFoundOnAHiddenWay) {
  // Each page has something that can be taken for a reference to object 6, which doesn't exist
  // yet. A number that is too large for 32 bits is such a case: 4294967302 is 4294967296 + 6, and
  // the negative one also leaves 6 if only the lower 32 bits are kept.
  const struct {
    const char *contents, *others;  // further objects
    bool sound = false;
  } cases[] = {
      {"/Contents 4 0 R", "", true},
      {"/Contents 4 0 R/PieceInfo(6 0)", "", true},
      {"/Cont#65nts 6 0 R/Contents 4 0 R", ""},
      {"/Contents 6 0 R/Contents 4 0 R/PieceInfo 6 0 R", ""},
      {"/Contents 6%1\r0 R/Contents 4 0 R", ""},
      {"/Odd%\r6/Contents 4 0 R\n", ""},
      {"/Odd%\n6/Contents 4 0 R\n", "", true},
      {"/Contents 6.0 0 R/Contents 4 0 R", ""},
      {"/Contents 4294967302 0 R/Contents 4 0 R", ""},
      {"/Contents -4294967290 0 R/Contents 4 0 R", ""},
      {"/Contents[4 0 R endobj 6 0 R]", ""},
      {"/Contents 5 0 R/Contents 4 0 R", "5 0 obj\n[6 0 R]\nendobj\n"},
      {"/Contents 4 0 R", "3 0 obj\n<</Contents 6 0 R>>\nendobj\n"},
      {"/Contents[4 0 R 5 0 R]", "5 0 obj\n[6 0 R]\nendobj\n"},  // which the table lacks
  };
  for (const auto& each : cases) {
    PdfBuilder pdf = PdfBuilder::Page("0 0 9 9 re f");
    pdf.Replace(3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]" + std::string(each.contents) + ">>");
    // Adds the stray objects before the table, so that only a search of the bytes finds them. Then
    // object 6 arrives with an area that covers the page. It is blamed wherever some program may
    // have been waiting for it, and passes where the mention is only text or a comment.
    const std::string file = withStray(pdf.File(), each.others);
    const std::string whole =
        withObject(file, 6, "6 0 obj\n<</Length 14>>\nstream\n0 0 99 99 re f\nendstream\nendobj\n");
    EXPECT_EQ(changedBy(whole, file).empty(), each.sound) << each.contents << each.others;
  }
}

// Each program rebuilds a damaged table in his own way, and some don't any more behind an addition.
TEST_F(Signatures, ADamagedTableLeavesNoDoubt) {
  const std::string sound = PdfBuilder::Page("0 0 9 9 re f").File();
  const std::size_t table = sound.rfind("\nxref") + 1;
  // The damage replaces the word that begins the table and leaves the place of the table as it
  // was. It may have lines that look like objects. The addition itself is sound, so the doubt
  // comes from the signed part alone.
  for (const auto& [damage, where] : {std::pair<std::string, std::string>("", ""),
                                      {"xref\n0 9\nodd\n", "unclear"},
                                      {"xref\n0 9\n007 0 obj000\n", "unclear"},
                                      {"xref\n0 9\n7 0 obj<odd\n", "unclear"}}) {
    std::string file = sound;
    if (!damage.empty()) file.replace(table, std::string_view("xref\n").size(), damage);
    EXPECT_EQ(changedBy(withObject(file, 6, "6 0 obj\n<<>>\nendobj\n"), file), where) << damage;
  }
}

// Many programs look for the table only near the end, and else by themselves for the objects: then the last one of each
// number counts.
TEST_F(Signatures, BlanksBehindAFileBringNoOtherObjectToLight) {
  const std::string file = withAttached(kTwin);
  EXPECT_EQ(changedBy(file + "\r\n", file), "");
  // The page reads as before, but the marker that leads to the table is now 5000 bytes from the
  // end. Programs that look for it only near the end would search for objects and find the twin in
  // the attached data. A single line break doesn't matter.
  const std::string longer = file + std::string(5000, '\n');
  EXPECT_EQ(changedBy(longer, file), "unclear");
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(longer), {}, doc), 0);
  // This program does find the table, so its own reading is the signed one. The doubt is raised on
  // behalf of others and not because it had to rebuild the table itself.
  EXPECT_FALSE(doc->xref.repaired);
}

// Programs that find a fault in the table look for the objects by themselves, and some take the first of two keys.
TEST_F(Signatures, AllProgramsReadTheSameObjects) {
  const std::string plain = withAttached(kTwin);
  // The second row adds an entry for object 6 with an offset far beyond the file. The third has
  // the root twice, with an attached file's data first and the catalog last, and programs differ
  // in which one they take.
  for (const auto& [old, now, where] : {std::tuple<std::string, std::string, std::string>("/Root", "/Root", ""),
                                        {"trailer", "6 1\n9999999999 00000 n \ntrailer", "unclear"},
                                        {"/Root", "/Root 5 0 R/Root", "unclear"}}) {
    std::string file = plain;
    file.replace(file.rfind(old), old.size(), now);
    EXPECT_EQ(changedBy(file, file), where) << now;
  }
  // Some don't go on from a table in a stream to a plain one.
  const std::string same = "4 0 obj\n<</Length 12>>\nstream\n0 0 9 9 re f\nendstream\nendobj\n";
  const std::string file = PdfBuilder::Page("0 0 9 9 re f").File();
  // One stray object says the same as the real one, and the other is the twin with a larger area.
  // The old file alone is clear with both of them. Only after a table in a stream is added does it
  // matter which one a program finds.
  for (const auto& [stray, where] : {std::pair<std::string, std::string>(same, ""), {kTwin, "trailer"}}) {
    const std::string old = withStray(file, stray), place = std::to_string(old.size());
    // A row has one byte for the kind, four for the offset and one for the generation, as /W says.
    // Only the lower two bytes of the offset are filled in, which is enough as long as the file is
    // shorter than 65536 bytes.
    const std::string row{1, 0, 0, static_cast<char>(old.size() >> 8), static_cast<char>(old.size()), 0};
    const std::string now = old + "98 0 obj\n<</Type/XRef/W[1 4 1]/Index[98 1]/Size 99/Root 1 0 R/Prev " +
                            std::to_string(std::stoul(old.substr(old.rfind("startxref") + 9))) +
                            "/Length 6>>\nstream\n" + row + "\nendstream\nendobj\nstartxref\n" + place + "\n%%EOF\n";
    EXPECT_EQ(changedBy(old, old), "");
    EXPECT_EQ(changedBy(now, old), where) << stray;
  }
  // One may be part of what another one says.
  const std::string room(20, ' ');
  PdfBuilder pdf = PdfBuilder::Page("0 0 9 9 re f");
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Contents 4 0 R>>" + room);
  std::string within = withStray(pdf.File(), ")\nendobj\n");
  const std::size_t begin = within.find(room);
  const std::string_view head = "\nendobj\n9 0 obj\n(";
  // The blanks behind the page object, up to object 4, are replaced by the head of an object 9
  // whose string stays open until the stray bracket before the table. By the bytes, the page's
  // content is then part of that string. By the table it is still object 4, and no offset has
  // moved.
  within.replace(begin, within.find("4 0 obj") - begin,
                 std::string(head).append(within.find("4 0 obj") - begin - head.size(), ' '));
  EXPECT_EQ(changedBy(pdf.File(), pdf.File()), "");
  EXPECT_EQ(changedBy(within, within), "unclear");
  // Some programs still go by such a table.
  std::string damaged = withStray(file, kTwin);
  // The trailer names an earlier table at a place that the file doesn't have. A program may go on
  // without it or rebuild the table from the bytes, and then it finds the twin.
  damaged.replace(damaged.rfind("/Root"), 5, "/Prev 99999999/Root");
  EXPECT_EQ(changedBy(damaged, damaged), "unclear");
}

// Some programs look into lists within lists, and count pages by what their tree says.
TEST_F(Signatures, AllProgramsFindTheSamePages) {
  // For each kind of value one form passes and a similar one doesn't: a list of contents but not a
  // list within it, a turn of 90 but not of 90.0. A wrong count of pages, a node that is its own
  // child and a box with three numbers are also read differently.
  for (const auto& [number, value, where] :
       {std::tuple(3, "<</Type/Page/Parent 2 0 R/Contents[4 0 R]>>", ""),
        {3, "<</Type/Page/Parent 2 0 R/Contents[[4 0 R]]>>", "unclear"},
        {2, "<</Type/Pages/Kids[3 0 R]/Count 2/MediaBox[0 0 200 100]>>", "unclear"},
        {2, "<</Type/Pages/Kids[2 0 R 3 0 R]/Count 1/MediaBox[0 0 200 100]>>", "unclear"},
        {3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Rotate 90>>", ""},
        {3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Rotate 90.0>>", "unclear"},
        {3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/CropBox[0 0 200]>>", "unclear"}}) {
    PdfBuilder pdf = PdfBuilder::Page("0 0 9 9 re f");
    pdf.Replace(number, value);
    EXPECT_EQ(changedBy(pdf.File(), pdf.File()), where) << value;
  }
}

// Few lines are drawn by all, if each has a path of its own.
TEST_F(Signatures, LettersOfFlatAreasAreInDoubt) {
  // A flat area is drawn as a thin line by some programs and left out by others. One as an
  // underline is no matter. Several that stand upright near each other could be letters, and one
  // beside a nought could be a one before it, which would make 10 of it.
  for (const auto& [areas, where] : {std::pair("0 0 9 0.1 re f ", ""),
                                     {"0 0 9 0.1 re 0 2 0 9 re f ", "unclear"},
                                     {"0 0 0 9 re f 5 0 0 9 re f 9 0 0 9 re f 14 0 0 9 re f ", "unclear"},
                                     {"BT /F 9 Tf 3 0 Td (0) Tj ET 0 0 0 9 re f ", "unclear"},  // a one before it
                                     {"BT /F 9 Tf 9 0 Td (0) Tj ET 0 0 0 9 re f ", ""},
                                     {"0 0 0 9 re f 25 0 0 9 re f 0 9 90 0.1 re f ", ""},
                                     {"BT /F 9 Tf (10) Tj ET 0 3 50 0 re f ", "unclear"},           // through them
                                     {"BT /F 9 Tf (10) Tj ET 0 -1 50 0 re f ", ""},                 // below them
                                     {"BT /F 9 Tf (10) Tj ET 0 0 m 40 9 l f ", "unclear"},          // slanted
                                     {"BT /F 9 Tf (10) Tj ET 1 G 0 w 0 3 m 50 3 l S ", "unclear"},  // it may hide them
                                     {"BT /F 9 Tf (10) Tj ET 1 G 0 w 3 -50 90 99 re S ", "unclear"},  // with its side
                                     {"BT /F 9 Tf (10) Tj ET 1 w 5 1 m 5 1 l S ", "unclear"},  // a point for some
                                     {"BT /F 9 Tf (10) Tj ET 90 3 m 60 3 l 90 3.6 l S ", ""},
                                     {"BT /F 9 Tf (10) Tj ET 99 M 90 3 m 60 3 l 90 3.6 l S ", "unclear"},  // its tip
                                     {"BT /F 9 Tf (10) Tj ET 1 w 50 1 m 50 1 l S ", ""},
                                     {"q 0 3 m 50 3 l W n BT /F 9 Tf (10) Tj ET Q ", "unclear"},
                                     {"q BT /F 9 Tf 7 Tr (10) Tj ET 0 0 50 9 re f Q ", ""},
                                     {"q BT /F 9 Tf 7 Tr (10) Tj ET BT 0 Tr (10) Tj ET Q ", "unclear"},
                                     {"1 0 0 0 0 3 cm 0 0 50 9 re B ", "unclear"},
                                     {"/Pattern cs 0 0 50 9 re f ", "unclear"}}) {
    std::string content;
    // Each piece is drawn twenty times, so a page has more than the few lines that may be passed
    // over.
    for (int i = 0; i < 20; ++i) content += areas;
    const std::string file = PdfBuilder::Page(content, "/Font<</F " + kHelvetica + ">>").File();
    EXPECT_EQ(changedBy(file, file), where) << areas;
  }
}

TEST_F(Signatures, NoPictureLiesBetweenThePixelsOfAnother) {
  // A byte is eight pixels of one bit. The first pattern has four dark and four light ones in a
  // row, and the second changes from pixel to pixel. If the picture is shown smaller, a program
  // that leaves out every second pixel would see only one half of the second, which can be a
  // picture of its own.
  for (const auto& [eight, where] : {std::pair('\x0F', ""), {'\x55', "unclear"}}) {
    PdfBuilder pdf = PdfBuilder::Page("q 90 0 0 90 0 0 cm /I Do Q", "/XObject<</I 5 0 R>>");
    // The picture is 96 by 96 pixels, which makes 1152 bytes of the same pattern.
    pdf.AddStream("/Subtype/Image/Width 96/Height 96/BitsPerComponent 1/ColorSpace/DeviceGray",
                  std::string(96 * 96 / 8, eight));
    const std::string file = pdf.File();
    EXPECT_EQ(changedBy(file, file), where);
  }
}

TEST_F(Signatures, WhoCopiesOrHearsAPageGetsWhatItShows) {
  // The page draws 900 in each case, and the text given for copying has to say the same. An empty
  // one would hide the figure from those who copy or listen, and words given for a blank would be
  // read though nobody sees them.
  for (const auto& [begin, where] : {std::pair("/Span<</ActualText(900)>>BDC", ""),
                                     {"/Span<</ActualText(200)>>BDC", "unclear"},
                                     {"/Span<</ActualText()>>BDC", "unclear"},
                                     {"/Span<</ActualText(not)>>BDC BT /F 9 Tf ( ) Tj ET EMC /Span BMC", "unclear"},
                                     {"/Span BMC BI/W 1/H 1 EI", "unclear"}}) {
    const std::string file =
        PdfBuilder::Page(begin + std::string(" BT /F 9 Tf 9 9 Td (900) Tj ET EMC"), "/Font<</F " + kHelvetica + ">>")
            .File();
    EXPECT_EQ(changedBy(file, file), where) << begin;
  }
}

TEST_F(Signatures, AllProgramsDrawTheSame) {
  // Each row is read in one way by this program. Passing rows show what is harmless, such as
  // unknown words between BX and EX or a colour set between a path and its filling. The others
  // leave room: a state saved within a path, a filter of text in place of a number, or a line
  // without a beginning.
  for (const auto& [content, where] : {std::pair("0 0 9 9 re f", ""),
                                       {"BX odd EX +0 0 9 9 re f", ""},
                                       {"0 0 9 9 re 0 g f", ""},
                                       {"0 0 9 9 re q f Q", "unclear"},
                                       {"0 0 (9) 9 re f", "unclear"},
                                       {"0 0 9 9 re 2 0 0 2 0 0 cm f", "unclear"},
                                       {"9 9 l 9 0 l f", "unclear"},
                                       {"0 0 9 9 re W n 0 0 9 9 re f", ""},
                                       {"0 0 9 9 re W 0 g n", ""},
                                       {"0 0 9 9 re W 0 0 9 9 re n", "unclear"},
                                       {"9 9 m 900000 9 l S", "unclear"},
                                       {"q .001 0 0 .001 0 0 cm 9 9 m 900000 9 l S Q", ""},
                                       {"W n 0 0 9 9 re f", "unclear"},
                                       {"1 J 9 9 m 9 9 l S", "unclear"},
                                       {"3 J 0 0 9 9 re f", "unclear"},
                                       {"BT 0 Tr 9 9 Td ET", ""},
                                       {"BT 8 Tr 9 9 Td ET", "unclear"},
                                       {"BT 7 Tr ET 0 0 9 9 re f", "unclear"},
                                       {"9 9 Td 0 0 9 9 re f", "unclear"},
                                       {"BT [/X (.)] TJ ET", "unclear"},
                                       {"BT 900 0 Td -900 0 Td ET", ""},
                                       {"BT 90000 0 Td -90000 0 Td ET", "unclear"},
                                       {"[1 -1] 0 d", "unclear"},
                                       {"[0 2] 0 d 0 0 m 9 9 l S", "unclear"},
                                       {"[0 2] 0 d 1 J 0 0 m 9 9 l S", ""},
                                       {"0 0 9 0 re 0 5 9 0 re W n 0 0 9 9 re f", "unclear"},
                                       {"BT .01 w 1 Tr ET 0 0 9 9 re f", ""},
                                       {"9 0 0 0 9 9 d1 0 0 9 9 re f", "unclear"},
                                       {"0 0 0 0 rg 0 0 9 9 re f", "unclear"},
                                       {"0 0 9 9 re odd f", "unclear"},
                                       {"[0 0 9 9 re f] 0 d", "unclear"},
                                       {"/X<</Y<30>>>DP", ""},
                                       {"/X<</Y<303>>>DP", "unclear"},
                                       {"/X<</Y 0 0 9 9 re f>>DP", "unclear"}}) {
    const std::string file = PdfBuilder::Page(content).File();
    EXPECT_EQ(changedBy(file, file), where) << content;
  }
}

// Hidden words by themselves are usual, and so are descriptions of pictures.
TEST_F(Signatures, WhatNobodySeesIsNoPartOfALine) {
  // The price and the noughts are on the same line with a small gap. When both are seen, the page
  // says what it shows. If the noughts are white, drawn invisibly, covered or cut off by a clip, a
  // copy of the line has them and the eye doesn't. White words on a line of their own pass.
  const std::string price = "BT /F 9 Tf 9 50 Td (Price: 900) Tj ET ", behind = " BT /F 9 Tf 58 50 Td ",
                    noughts = "(000) Tj ET ";
  for (const auto& [content, where] : {std::pair(price + behind + noughts, ""),
                                       {price + "1 g" + behind + noughts, "unclear"},
                                       {price + behind + "3 Tr " + noughts, "unclear"},
                                       {price + behind + "7 Tr " + noughts, "unclear"},
                                       {price + behind + noughts + "1 g 56 48 30 12 re f", "unclear"},
                                       {price + "q 0 0 9 9 re W n" + behind + noughts + "Q", "unclear"},
                                       {price + "1 g BT /F 9 Tf 9 20 Td (here) Tj ET", ""}}) {
    const std::string file = PdfBuilder::Page(content, "/Font<</F " + kHelvetica + ">>").File();
    EXPECT_EQ(changedBy(file, file), where) << content;
  }
}

TEST_F(Signatures, ADescriptionTellsNoOtherNumbers) {
  // A description may repeat the number that is shown or name none. Another number, also as an
  // expansion, or any spelling of how to speak the figure would tell a listener something else
  // than the page shows.
  for (const auto& [element, where] : {std::pair("/S/Figure/Alt(A price of 900)", ""),
                                       {"/S/Figure/Alt(A price)", ""},
                                       {"/S/Figure/Alt(200)", "unclear"},
                                       {"/S/Span/E(200)", "unclear"},
                                       {"/S/Span/Phoneme(two hundred)", "unclear"}}) {
    PdfBuilder pdf = PdfBuilder::Page("/X<</MCID 0>>BDC BT /F 9 Tf 9 9 Td (900) Tj ET EMC");
    pdf.Replace(3,
                "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Contents 4 0 R/StructParents 0/Resources<</Font<</F " +
                    kHelvetica + ">>>>>>");
    pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/StructTreeRoot 5 0 R>>");
    // The parent tree has to name the tag for the page's entry 0, so that both ways from the
    // content to the tag agree. What is in doubt is then the description alone.
    pdf.Add("<</Type/StructTreeRoot/K 6 0 R/ParentTree<</Nums[0[6 0 R]]>>>>");
    pdf.Add("<</Type/StructElem/P 5 0 R/Pg 3 0 R/K 0" + std::string(element) + ">>");
    const std::string file = pdf.File();
    EXPECT_EQ(changedBy(file, file), where) << element;
  }
}

TEST_F(Signatures, AllPartsOfAPageAreThere) {
  // The same part twice is drawn twice and leaves no doubt. A part that the file lacks could be
  // passed over or stop a program from drawing the rest.
  for (const auto& [parts, where] : {std::pair("4 0 R 4 0 R", ""), {"9 0 R 4 0 R", "unclear"}}) {
    PdfBuilder pdf = PdfBuilder::Page("0 0 9 9 re f");
    pdf.Replace(3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Contents[" + std::string(parts) + "]>>");
    const std::string file = pdf.File();
    EXPECT_EQ(changedBy(file, file), where) << parts;
  }
}

// Some programs put other bytes between them. The data of a picture are no text.
TEST_F(Signatures, NoTextRunsOverTheEndOfAPart) {
  // The bracket is a pixel of the picture. Read as text, it would open a string that swallows the
  // next part, so the first row shows that it isn't taken for one. In the second row a real string
  // begins in one part and ends in the other.
  const std::string picture = "BI /W 1/H 1/CS/G/BPC 8 ID ( EI ";
  for (const auto& [first, second, where] :
       {std::tuple(picture, "0 0 9 9 re f", ""), {picture + "/X(9", "00)DP", "unclear"}}) {
    PdfBuilder pdf = PdfBuilder::Page(first);
    pdf.AddStream("", second);
    pdf.Replace(3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Contents[4 0 R 5 0 R]>>");
    const std::string file = pdf.File();
    EXPECT_EQ(changedBy(file, file), where) << first;
  }
}

// Fonts, pictures, layers and marks that are not as the format has them, or that lead to several things at once.
TEST_F(Signatures, AllProgramsDrawTheSameParts) {
  // The texts below are pieces of dictionaries that the rows put together. Several end in the
  // middle of a list, and the rows add the value in question and the missing brackets. So two rows
  // that belong together often differ in one value only.
  const std::string picture = "/Type/XObject/Subtype/Image/Width 2/Height 1",
                    grey = picture + "/ColorSpace/DeviceGray/BitsPerComponent 8", form = "/Subtype/Form/BBox[0 0 9 9]";
  const std::string page = "/XObject<</I 5 0 R>>",
                    font = "/Font<</F<</Subtype/Type1/BaseFont/Helvetica/Encoding<</Differences[",
                    symbol = "/Font<</F<</Subtype/Type1/BaseFont/Symbol/Encoding<</Differences[";
  // Ends before the fourth colour of the first end. With 0 there and full black at the other end,
  // a tint of 1 prints black, as the name of the ink says. The other way round, those who print
  // the real ink and those who show its replacement would get opposite pages.
  const std::string ink = "/ColorSpace<</C[/Separation/Black/DeviceCMYK<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0 ";
  // Three samples of one byte give the grey for tints of 0, a half and 1. Falling from white to
  // black they fit an ink. The second set turns white again at the full tint, which makes the ink
  // vanish for those who calculate it.
  const std::string levels = "/FunctionType 0/Domain[0 1]/Range[0 1]/Size[3]/BitsPerSample 8",
                    spot = "/ColorSpace<</C[/Separation/Spot/DeviceGray 5 0 R]>>";
  const std::string palette = "/Type/XObject/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace";
  // The function takes one number and has to leave three for red, green and blue. The rows with
  // other programs differ in what makes programs disagree: a number with an exponent, a division
  // by nought, a stack that runs empty or a branch.
  const std::string calculated = "/FunctionType 4/Domain[0 1]/Range[0 1 0 1 0 1]",
                    tint = "/ColorSpace<</C[/Separation/Red/DeviceRGB 5 0 R]>>",
                    tile = "/PatternType 1/TilingType 1/BBox[0 0 9 9]/XStep 9/YStep 9",
                    narrow = "/PatternType 1/TilingType 1/BBox[0 0 9 9]/XStep 5/YStep 9",
                    tiles = "/Pattern<</P 5 0 R>>/ExtGState<</G<</ca .5>>>>",
                    clear = page + "/ExtGState<</G<</ca .5/CA .5>>>>",
                    group = "/Group<</S/Transparency/CS/DeviceGray>>", mask = "/ExtGState<</G<</SMask<</G 5 0 R/S",
                    axis =
                        "/Shading<</S<</ShadingType 2/ColorSpace/DeviceGray"
                        "/Function<</FunctionType 2/Domain[0 1]/C0[0]/C1[1]/N 1>>/Coords";
  // A scan of 8 by 2 pixels with the compression of fax machines, and the bytes for it are made
  // from the rows 0F and F0. The dictionary is left open so that a row can add a number of lines
  // or a flag that contradicts what the data have.
  const std::string scan =
                        "/Type/XObject/Subtype/Image/Width 8/Height 2/ColorSpace/DeviceGray/BitsPerComponent 1"
                        "/Filter/CCITTFaxDecode/DecodeParms<</K -1/Columns 8",
                    lines =
                        "/Type/XObject/Subtype/Image/Width 8/Height 2/ColorSpace/DeviceGray/BitsPerComponent 1"
                        "/Filter/CCITTFaxDecode/DecodeParms<</K 0/Columns 8",
                    rows = dkFaxEncode("\x0F\xF0", 8, -1);
  const std::string colours =
      "/ColorSpace<</C[/Indexed/DeviceGray 1<00FF>]/L[/Lab<</WhitePoint[1 1 1]/Range[0 1 0 1]>>]>>";
  // Leaves the list of widths open. One row gives letter 65 a single width, and the others give it
  // two, sideways or downwards, so its place depends on which of them a program takes.
  const std::string wide =
      "/Font<</F<</Subtype/Type0/BaseFont/Ryumin-Light/Encoding/UniJIS-UTF16-H/DescendantFonts[<</Subtype/CIDFontType2"
      "/BaseFont/Ryumin-Light/CIDSystemInfo<</Registry(Adobe)/Ordering(Japan1)/Supplement 6>>/FontDescriptor"
      "<</Flags 4>>/W[";
  const std::string copied =
      "/Font<</F<</Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding/ToUnicode 5 0 R>>>>";
  // Two fonts that share a letter, which needs a state of theirs.
  const std::string letter = "9 0 d0/G gs 0 0 9 9 re f", state = "/ExtGState<</G<</CA 1>>>>";
  // Both fonts have the same drawing, object 5, for the letter A, but resources of their own. The
  // drawing asks for the state G. If only one font has it, the letter looks different depending on
  // the font through which it was first read.
  const auto fonts = [](const std::string& first, const std::string& second) {
    const std::string shared =
        "<</Subtype/Type3/FontBBox[0 0 9 9]/FontMatrix[.1 0 0 .1 0 0]/FirstChar 65/LastChar 65/Widths[9]"
        "/Encoding<</Differences[65/A]>>/CharProcs<</A 5 0 R>>/Resources<<";
    return "/Font<</E" + shared + first + ">>>>/F" + shared + second + ">>>>>>";
  };
  struct Case {
    std::string part, data, resources, content, where;
  };
  // A row has the keys and data of object 5, the page's resources, its content and the verdict.
  // The first of a group usually is the plain form that has to pass, and the following ones change
  // one thing. So a failure of the first means that the group as a whole is judged wrongly.
  for (const Case& each :
       {Case{grey, "ab", page, "/I Do", ""},
        {picture + "/BitsPerComponent 8", "ab", page, "/I Do", "unclear"},
        {grey, "a", page, "/I Do", "unclear"},
        {grey + "/Decode[0]", "ab", page, "/I Do", "unclear"},
        {palette + "[/Indexed/DeviceGray 1<00FF>]", "\1", page, "/I Do", ""},
        {palette + "[/Indexed/DeviceGray 0<00>]", "\1", page, "/I Do", "unclear"},
        {grey + "/Alternates[<<>>]", "ab", page, "/I Do", "unclear"},
        {scan + ">>", rows, page, "/I Do", ""},
        {scan + "/Rows 2>>", rows, page, "/I Do", ""},
        {scan + ".0>>", rows, page, "/I Do", "unclear"},
        {scan + "/Rows 1>>", rows, page, "/I Do", "unclear"},
        {scan + "/EndOfLine true>>", rows, page, "/I Do", "unclear"},
        {form, "0 0 9 9 re f", page, "/I Do", ""},
        {form + "/Matrix[1 0 0 0 0 0]", "0 0 9 9 re f", page, "/I Do", "unclear"},
        {form + "/OC 6 0 R", "0 0 9 9 re f", page, "/I Do", ""},
        {form + "/OC 7 0 R", "0 0 9 9 re f", page, "/I Do", "unclear"},
        {form + "/OC 8 0 R", "0 0 9 9 re f", page, "/I Do", "unclear"},
        {form + "/OC 9 0 R", "0 0 9 9 re f", page, "/I Do", "unclear"},
        {form + "/OC<</Type/OCMD/OCGs[]>>", "0 0 9 9 re f", page, "/I Do", "unclear"},
        {form, "", "", "/I Do", "unclear"},
        {form, "", "/ExtGState<</G<</CA null>>>>", "/G gs", "unclear"},
        {form, "", "/Font<</F<</Subtype/Type1>>>>", "BT ET", "unclear"},
        {form, "", "/ColorSpace<</C[/ICCBased]>>", "0 g", "unclear"},
        {calculated, "{1 exch sub dup 0.5 mul 0}", tint, "0 g", ""},
        {calculated, "{1 exch sub dup 5e-1 mul 0}", tint, "0 g", "unclear"},
        {calculated, "{dup 1 0 div 0}", tint, "0 g", "unclear"},
        {calculated, "{exch 0 0}", tint, "0 g", "unclear"},
        {calculated, "{dup 0 gt {1}{0} ifelse 0}", tint, "0 g", "unclear"},
        {tile + "/PaintType 2", "0 0 5 5 re f", "/Pattern<</P 5 0 R>>", "0 g", ""},
        {tile + "/PaintType 2", "0 g 0 0 5 5 re f", "/Pattern<</P 5 0 R>>", "0 g", "unclear"},
        {tile + "/PaintType 1", "0 g 0 0 5 5 re f", tiles, "/Pattern cs/P scn 0 0 9 9 re f", ""},
        {tile + "/PaintType 1", "0 g 0 0 5 5 re f", tiles, "/G gs/Pattern cs/P scn 0 0 9 9 re f", "unclear"},
        {tile + "/PaintType 1", "0 g 0 0 5 5 re f", tiles, "/Pattern CS/P SCN 0 0 9 9 re S", "unclear"},
        {narrow + "/PaintType 1", "0 g 0 0 5 5 re f", tiles, "0 g", "unclear"},
        {form, "/G gs 0 0 9 9 re f", clear, "/I Do", ""},
        {form + "/Group<</S/Transparency/K true>>", "/G gs 0 0 9 9 re f", clear, "/I Do", "unclear"},
        {form + "/Group<</S/Transparency/K true>>", "0 0 9 9 re f", clear, "/I Do", ""},
        {form, "/G gs 3 w 0 0 9 9 re B", clear, "/I Do", "unclear"},
        {form + group, "0 0 9 9 re S", page, "/I Do", ""},
        {form + group, "0 0 9 9 re S", page, "5 w /I Do", "unclear"},
        {form + "/Resources<<" + font + "]>>>>>>>>", "BT/F 9 Tf(1)Tj ET", page, "/I Do", ""},
        {form + "/Resources<<" + font + "]>>>>>>>>", "BT/F 9 Tf(1)Tj ET", page, "BT 5 Ts ET /I Do", "unclear"},
        {form, "/G gs .1 w 0 0 9 9 re B", clear, "/I Do", ""},
        {form + group, "0 0 9 9 re f", mask + "/Luminosity/BC[1]>>>>>>", "/G gs 0 0 9 9 re f", ""},
        {form + group, "0 0 9 9 re f", mask + "/Alpha/BC[1]>>>>>>", "/G gs 0 0 9 9 re f", "unclear"},
        {form, "", axis + "[0 0 9 0]>>>>", "0 g", ""},
        {form, "", axis + "[9 0 9 0]>>>>", "0 g", "unclear"},
        {form, "", "/ExtGState<</G<</BM/ColorBurn>>>>", "/G gs 0 0 9 9 re f", "unclear"},
        {form, "", "/ExtGState<</G<</BM/Screen>>>>", "/G gs 0 0 9 9 re f", "unclear"},
        {form, "", "/ExtGState<</G<</BM/Darken>>>>", "/G gs 0 0 9 9 re f", ""},
        {form, "", "/ExtGState<</G<</BM/Odd>>>>", "0 g", "unclear"},
        {form, "", "/ExtGState<</G<</OP true/OPM 1>>>>", "/G gs 0 0 0 1 k 0 0 9 9 re f", ""},
        {form, "", "/ExtGState<</G<</OP true/OPM 1>>>>", "/G gs 0 0 0 0 k 0 0 9 9 re f", "unclear"},
        {form, "", ink + "0]/C1[0 0 0 1]>>]>>", "0 g", ""},
        {form, "", ink + "1]/C1[0 0 0 0]>>]>>", "0 g", "unclear"},
        {levels, std::string("\xFF\x80\0", 3), spot, "0 g", ""},
        {levels, std::string("\xFF\0\xFF", 3), spot, "0 g", "unclear"},
        {form, "", font + "65/A]>>>>>>", "BT/F 9 Tf(A)Tj ET", ""},
        {form, "", font + "65/g57]>>>>>>", "BT/F 9 Tf(A)Tj ET", "unclear"},
        {form, "", font + "65/enspace]>>>>>>", "BT/F 9 Tf(A)Tj ET", "unclear"},
        {form, "", font + "65/enspace]>>>>>>", "BT/F 9 Tf(B)Tj ET", ""},
        {form, "", font + "65/alpha]>>>>>>", "BT/F 9 Tf(A)Tj ET", "unclear"},
        {form, "", font + "65/alpha]>>/FirstChar 65/LastChar 65/Widths[578]>>>>", "BT/F 9 Tf(A)Tj ET", ""},
        {form, "", symbol + "65/Alpha]>>>>>>", "BT/F 9 Tf(A)Tj ET", ""},
        {form, "", symbol + "65/Nine]>>>>>>", "BT/F 9 Tf(A)Tj ET", "unclear"},  // for some it has no such sign
        {form, "", font + "]>>>>>>", "BT/F 9 Tf(\t9)Tj ET", "unclear"},
        {form, "", font + "]>>>>>>", "BT/F 9 Tf[(1)99 (9)]TJ ET", ""},
        {form, "", font + "]>>>>>>", "BT/F 9 Tf[(1)-9999999 ( )9999999 (9)]TJ ET", "unclear"},
        {form, "", "/ColorSpace<</C[/Lab<</WhitePoint[1 1 1]>>]>>", "0 g", "unclear"},
        {"", "1 beginbfchar<31><0031>endbfchar", copied, "BT/F 9 Tf(1)Tj ET", ""},
        {"", "1 beginbfchar<31><0039>endbfchar", copied, "BT/F 9 Tf(1)Tj ET", "unclear"},
        {"", "1 beginbfchar<31><200B>endbfchar", copied, "BT/F 9 Tf(1)Tj ET", "unclear"},
        {"", "1 beginbfchar<2E><0030>endbfchar", copied, "BT/F 9 Tf(.)Tj ET", "unclear"},
        {form, "", wide + "65[500]]>>]>>>>", "0 g", ""},
        {form, "", wide + "65[500]65[900]]>>]>>>>", "0 g", "unclear"},
        {form, "", wide + "]/W2[65[-500 250 800]65[-900 250 800]]>>]>>>>", "0 g", "unclear"},
        {form + group, "0 0 9 9 re f", mask + "/Luminosity>>>>>>" + axis + "[0 0 9 0]>>>>", "/S sh", ""},
        {form + group, "0 0 9 9 re f", mask + "/Luminosity>>>>>>" + axis + "[0 0 9 0]>>>>", "/G gs/S sh", "unclear"},
        {"", letter, fonts(state, state), "0 g", ""},
        {"", letter, fonts(state, state), "BT/F 9 Tf(A)Tj ET", ""},
        {"", letter, fonts(state, state), "BT/F 9 Tf 3 Tr(A)Tj ET", "unclear"},
        {"", letter, fonts(state, state), "BT/F 9 Tf 3 Ts(A)Tj ET", "unclear"},
        {"", letter, fonts(state, ""), "0 g", "unclear"},
        {"", letter, fonts("", state), "0 g", "unclear"},
        {"", "9 0 0 0 9 9 d1/G gs 0 0 9 9 re f", fonts(state, state), "0 g", "unclear"},

        {form, "", "", "BI/W 1/H 1/CS/G/BPC 8 ID a EI", ""},
        {form, "", "", "BI/W 1/H 1/CS/G ID a EI", "unclear"},
        {form, "", "", "BI/W 1/H 1/CS/G/BPC 8 ID a 0 0 9 9 re f EI", "unclear"},
        {form, "", "", "BI/W 1/H 1/CS/G/BPC 8/F/AHx ID 61> EI", ""},
        {form, "", "", "BI/W 1/H 1/CS/G/BPC 8/F/AHx ID 61> 0 0 9 9 re f EI", "unclear"},
        {form, "", "", "Q 0 g", "unclear"}}) {
    PdfBuilder pdf = PdfBuilder::Page(each.content, each.resources);
    // The layers are objects 6 to 9. The first is seen, the second is switched off, the third
    // depends on the zoom and the fourth on the language. A form in the first layer is clear, and
    // in the others it depends on the program or its user.
    pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[6 0 R 7 0 R 8 0 R 9 0 R]/D<</OFF[7 0 R]>>>>>>");
    pdf.AddStream(each.part, each.data);
    pdf.Add("<</Type/OCG/Name(seen)>>");
    pdf.Add("<</Type/OCG/Name(hidden)>>");
    pdf.Add("<</Type/OCG/Name(far away)/Usage<</Zoom<</max 1>>>>>>");
    pdf.Add("<</Type/OCG/Name(for others)/Usage<</Language<</Lang(de)>>>>>>");
    const std::string file = pdf.File();
    EXPECT_EQ(changedBy(file, file), each.where) << each.part << each.resources << each.content;
  }
}

TEST_F(Signatures, APageChangesForThoseWhoAskItToOnly) {
  // The function fills in a field, but nothing calls it by itself, so defining it is harmless.
  // With the call behind it the page changes as soon as the file is opened.
  const std::string add = "function add(){getField('sum').value=1}";
  const auto script = [](const std::string& text) { return "<</S/JavaScript/JS(" + text + ")>>"; };
  // What happens on opening mustn't alter or hide anything. Messages and plain variables are
  // allowed. Access to a field is found even if its name is put together from pieces or stands
  // behind something that only looks like a comment. A view enlarged 40 times would show a part of
  // the page only.
  for (const auto& [keys, where] :
       {std::pair<std::string, std::string>("/OpenAction[3 0 R/Fit]", ""),
        {"/OpenAction" + script("app.alert\\(1\\)"), ""},
        {"/OpenAction" + script("getField\\('a'\\).value=9"), "unclear"},
        {"/OpenAction" + script("this['getF'+'ield']\\('a'\\).value=9"), "unclear"},
        {"/OpenAction" + script("/\\\\/*/;getField\\('a'\\).value=9"), "unclear"},
        {"/OpenAction" + script("var a=[1,2],b=new Object\\(\\)"), ""},
        {"/OpenAction<</S/GoTo/D[3 0 R/Fit]/Next<</S/Hide/T(a)>>>>", "unclear"},
        {"/Names<</JavaScript<</Names[(a)" + script(add) + "]>>>>", ""},
        {"/Names<</JavaScript<</Names[(a)" + script(add + "add()") + "]>>>>", "unclear"},
        {"/Names<</JavaScript<</Names[(a)" + script("function f(){'{'}getField('a').value=9") + "]>>>>", "unclear"},
        {"/OpenAction[3 0 R/XYZ null null 1]", ""},
        {"/OpenAction[3 0 R/XYZ 0 9 40]", "unclear"},
        {"/OpenAction<</S/GoTo/D[3 0 R/FitR 0 0 9 9]>>", "unclear"},
        {"/ViewerPreferences<</ViewClip/TrimBox>>", "unclear"},
        {"/Collection<</View/H>>", "unclear"}}) {
    PdfBuilder pdf = PdfBuilder::Page("0 0 9 9 re f");
    pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R" + keys + ">>");
    const std::string file = pdf.File();
    EXPECT_EQ(changedBy(file, file), where) << keys;
  }
}

TEST_F(Signatures, OnlyAButtonDoesWhatAClickAsksFor) {
  // The same reset is allowed for a button that can be seen and pressed, and not for a link or a
  // button without a look, where nobody expects it. An action that runs when the mouse merely
  // enters the field isn't allowed either.
  for (const auto& [annot, where] : {std::pair("/Subtype/Link/A<</S/URI/URI(a)>>", ""),
                                     {"/Subtype/Link/A<</S/ResetForm>>", "unclear"},
                                     {"/Subtype/Widget/FT/Btn/Ff 65536/T(a)/A<</S/ResetForm>>", "unclear"},
                                     {"/Subtype/Widget/FT/Btn/Ff 65536/T(a)/AP<</N 5 0 R>>/A<</S/ResetForm>>", ""},
                                     {"/Subtype/Widget/FT/Btn/Ff 65536/T(a)/AA<</E<</S/Hide/T(b)>>>>", "unclear"}}) {
    PdfBuilder pdf = PdfBuilder::Page("");
    pdf.Replace(3,
                "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Contents 4 0 R"
                "/Annots[<</Type/Annot/Rect[9 9 99 50]" +
                    std::string(annot) + ">>]>>");
    pdf.AddStream("/Subtype/Form/BBox[0 0 90 41]", "0 0 9 9 re f");
    const std::string file = pdf.File();
    EXPECT_EQ(changedBy(file, file), where) << annot;
  }
}

// Some programs run the formats of all fields when they open a file.
TEST_F(Signatures, AFormatWritesNoOtherField) {
  // A format may calculate how its own field is shown, with the usual functions or through
  // event.value. If it reaches for another field, what the page says depends on whether a program
  // has run it.
  for (const auto& [script, where] : {std::pair("AFNumber_Format\\(2,0,0,0,'',false\\)", ""),
                                      {"event.value=9", ""},
                                      {"this.getField\\('a'\\).value=9", "unclear"}}) {
    const std::string file = pageWithField("/FT/Tx/AA<</F<</S/JavaScript/JS(" + std::string(script) + ")>>>>").File();
    EXPECT_EQ(changedBy(file, file), where) << script;
  }
}

// Windows of notes have no look of their own, but some programs draw one. Others take any look where none is chosen.
TEST_F(Signatures, AllProgramsShowTheSameComments) {
  // The looks are objects 5 to 7: an area that multiplies with what lies below, the same area that
  // covers it, and a figure. A marker is therefore clear with the first and not with the second,
  // which would hide the words for some. A window of a note is clear only without a look.
  for (const auto& [annot, where] : {std::pair<std::string, std::string>("/Subtype/Popup", ""),
                                     {"/Subtype/Popup/F 28", ""},
                                     {"/Subtype/Stamp/AP<</N 5 0 R>>/F 12", "unclear"},
                                     {"/Subtype/Popup/AP<</N 5 0 R>>", "unclear"},
                                     {"/Subtype/Stamp/AP<</N 5 0 R>>", ""},
                                     {"/Subtype/Stamp/AP<</D 5 0 R>>", "unclear"},
                                     {"/Subtype/Stamp/AS/On/AP<</N<</On 5 0 R>>>>", ""},
                                     {"/Subtype/Stamp/AP<</N<</On 5 0 R>>>>", "unclear"},
                                     {"/Subtype/Stamp", "unclear"},
                                     {"/Subtype/Link", ""},
                                     {"/Subtype/Link/AP<</N 5 0 R>>", "unclear"},
                                     {"/Subtype/Stamp/AP<</N 5 0 R/R 5 0 R>>", "unclear"},
                                     {"/Subtype/Highlight/QuadPoints[9 39 99 39 9 9 99 9]/AP<</N 5 0 R>>", ""},
                                     {"/Subtype/Highlight/QuadPoints[9 39 99 39 9 9 99 9]/AP<</N 6 0 R>>", "unclear"},
                                     {"/Subtype/Highlight/QuadPoints[0 0 0 0 0 0 0 900]/AP<</N 5 0 R>>", "unclear"},
                                     {"/Subtype/Text/IRT<</Rect[9 9 99 39]/AP<</N 5 0 R>>>>/AP<</N 5 0 R>>", ""},
                                     {"/Subtype/Text/IRT<</Rect[0 0 9 9]/AP<</N 5 0 R>>>>/AP<</N 5 0 R>>", "unclear"},
                                     {"/Subtype/Widget/FT/Sig/AP<</N 5 0 R>>", ""},
                                     {"/Subtype/Widget/FT/Sig/AP<</N 7 0 R>>", "unclear"},  // one draws its own sign
                                     {"/Subtype/Widget/FT/Sig/V<<>>/AP<</N 7 0 R>>", ""},
                                     {"/Subtype/FileAttachment/AP<</N 5 0 R>>", "unclear"},
                                     {"/Subtype/Screen/AP<</N 5 0 R>>", "unclear"}}) {
    // Each annotation lies from 9 to 99 across and from 9 to 39 upwards, which is the size of the
    // looks, so none of them is stretched and the verdict doesn't come from the place. Rows that
    // need another place name it in their own keys.
    PdfBuilder pdf = PdfBuilder::Page("0 0 9 9 re f");
    pdf.Replace(3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Contents 4 0 R/Annots[<</Rect[9 9 99 39]" + annot +
                       ">>]>>");
    pdf.AddStream("/Subtype/Form/BBox[0 0 90 30]/Resources<</ExtGState<</G<</BM/Multiply>>>>>>", "/G gs 0 0 9 9 re f");
    pdf.AddStream("/Subtype/Form/BBox[0 0 90 30]", "0 0 9 9 re f");
    pdf.AddStream("/Subtype/Form/BBox[0 0 90 30]/Resources<</Font<</F " + kHelvetica + ">>>>",
                  "BT /F 9 Tf 4 9 Td (900) Tj ET");
    const std::string file = pdf.File();
    EXPECT_EQ(changedBy(file, file), where) << annot;
  }
}

TEST_F(Signatures, AllProgramsReadTheSameData) {
  // The plain data and their hexadecimal form are clear. Data that are said to be in another file,
  // a digit that isn't one, and an end mark in the middle are not: a program that trusts the
  // length reads on, and one that looks for the end mark stops there.
  for (const auto& [keys, data, where] : {std::tuple("", "0 0 9 9 re f", ""),
                                          {"/F(other.txt)", "0 0 9 9 re f", "unclear"},
                                          {"/Filter/ASCIIHexDecode", "302030203920392072652066>", ""},
                                          {"/Filter/ASCIIHexDecode", "3020302039203920726520x66>", "unclear"},
                                          {"", "0 0 9 9 re f\nendstream\n0 0 99 99 re f", "unclear"}}) {
    PdfBuilder pdf = PdfBuilder::Page("0 0 9 9 re f");
    pdf.Replace(3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Contents 5 0 R>>");
    pdf.AddStream(keys, data);
    const std::string file = pdf.File();
    EXPECT_EQ(changedBy(file, file), where) << keys << data;
  }
}

TEST_F(Signatures, AllProgramsDecryptTheSame) {
  const std::string path = folder_.file("encrypted.pdf");
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(PdfBuilder::Page("0 0 9 9 re f").File()), {}, doc), 0);
  // Only an owner's password is set, so the file opens without one, and the comparison can read it
  // by itself. Everything below is then about how the encryption is described and not about a
  // missing password.
  dkDocSetEncryptionVersion(doc.get(), 4);
  dkDocSetAES128(doc.get(), true);
  dkDocSetSaveOwnerPassword(doc.get(), u"owner");
  ASSERT_EQ(dkDocSave(doc.get(), path), 0);
  const std::string file = readWholeFile(path);
  EXPECT_EQ(changedBy(file, file), "");
  // The new texts are as long as the old ones, so the table stays right. They contradict something
  // else in the file: the length of the key, the revision, or the filter for strings. Programs
  // that go by one or the other would get different keys or leave strings encrypted.
  for (const auto& [old, now] : {std::pair<std::string, std::string>("/Length 16", "/Length 05"),
                                 {"/Length 128", "/Length 040"},
                                 {"/R 4", "/R 3"},
                                 {"/StrF/StdCF", "/XtrF/StdCF"}}) {
    std::string other = file;
    const std::size_t at = other.find(old);
    ASSERT_NE(at, std::string::npos) << old;
    other.replace(at, old.size(), now);
    EXPECT_EQ(changedBy(other, other), "unclear") << now;
  }
  // Four bytes of padding then call themselves six.
  std::string padded = file;
  // The seven characters are "stream" and its line break, so this is the first byte of the vector.
  // The content has 12 bytes, which leaves 4 for padding, and each of these has the value 4.
  const std::size_t vector = padded.find("stream\n") + 7;
  // The first block is combined with the vector after it is decrypted, so a bit changed there
  // changes the same bit of the text. With 4 and 6 applied to the last byte, the padding ends in 6
  // instead of 4. Some programs then cut off six bytes, and others find it wrong.
  padded[vector + 15] = static_cast<char>(padded[vector + 15] ^ 4 ^ 6);
  EXPECT_EQ(changedBy(padded, padded), "unclear");
}

// What is drawn last hides what lies below it.
TEST_F(Signatures, WhatIsDrawnStaysAndKeepsItsOrder) {
  PdfBuilder pdf = PdfBuilder::Page("0 0 9 9 re f");
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Contents[4 0 R 7 0 R]/Annots[5 0 R 6 0 R]>>");
  // The two squares have the same place and look, but different comments, so their order decides
  // which one is on top. The page has two parts of content as well, of which the second can be
  // altered by itself.
  pdf.Add("<</Subtype/Square/Contents(100)/F 4/Rect[10 40 90 56]/AP<</N 8 0 R>>>>");
  pdf.Add("<</Subtype/Square/Contents(999)/F 4/Rect[10 40 90 56]/AP<</N 8 0 R>>>>");
  pdf.AddStream("", "0 0 9 9 re f");
  pdf.AddStream("/Subtype/Form/BBox[0 0 80 16]", "0 0 9 9 re f");
  const std::string file = sign(pdf.File(), *anna_, {18, 100, 2, 190}, DKSignRoad::Append);
  EXPECT_EQ(check(rewritten(file, 7, "9 9", "8 8", true))[0].reason, "changed later: Root/Pages/0/Contents");
  // The first square is listed again at the end, so it is also drawn above the second. Nothing was
  // taken away and nothing is new, and yet the list has to be blamed as a whole, just as when the
  // two change places.
  EXPECT_EQ(check(rewritten(file, 3, "[5 0 R 6 0 R", "[5 0 R 6 0 R 5 0 R", true))[0].reason,
            "changed later: Root/Pages/0/Annots");
  EXPECT_EQ(check(rewritten(file, 3, "[5 0 R 6 0 R", "[6 0 R 5 0 R", true))[0].reason,
            "changed later: Root/Pages/0/Annots");
}

TEST_F(Signatures, TheDocumentThatASignatureNamesMayGrow) {
  PdfBuilder pdf = PdfBuilder::Page("0 0 9 9 re f");
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[5 0 R]>>>>");
  // The signature names another catalog, object 6, as the document that it is about. That one may
  // get a new field like any other document. The signature itself, with the reason that it gives,
  // has to stay as it is.
  pdf.Add("<</FT/Sig/T(s)/V<</Reference[<</TransformMethod/DocMDP/Data 6 0 R>>]/Reason(ok)>>>>");
  pdf.Add("<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[5 0 R]>>>>");
  pdf.Add("<</FT/Sig/T(new)>>");
  const std::string file = pdf.File();
  EXPECT_EQ(changedBy(rewritten(file, 6, "[5 0 R]", "[5 0 R 7 0 R]", true), file), "");
  EXPECT_EQ(changedBy(rewritten(file, 5, "ok", "no", true), file), "Root/AcroForm/Fields/0");
}

// Some programs pack what they add, and others unpack it again.
TEST_F(Signatures, PackedObjectsAreAddedOnceAndMayBeUnpacked) {
  const std::string file = sign(PdfBuilder::Page("0 0 9 9 re f").File(), *anna_, {60, 10, 20, 110}, DKSignRoad::Append);
  // Takes the dictionary of the page tree out of the latest version of object 2, so it can be
  // packed without a change.
  const std::size_t begin = file.find("<<", file.rfind("\n2 0 obj"));
  const std::string pages = file.substr(begin, file.find("endobj", begin) - begin);
  // Appends a container with the packed objects as object 98 and a table in a stream as object 99.
  // The head of the container has the number and the place of each object, five characters for
  // one, from which the count is worked out. Both lengths are taken from the texts, so odd
  // contents can be tried.
  const auto packed = [&](const std::string& head, const std::string& objects) {
    const auto row = [](char kind, std::size_t place) {
      return std::string{kind,
                         static_cast<char>(place >> 24),
                         static_cast<char>(place >> 16),
                         static_cast<char>(place >> 8),
                         static_cast<char>(place),
                         0};
    };
    const std::string container = "98 0 obj\n<</Type/ObjStm/N " + std::to_string(head.size() / 5) + "/First " +
                                  std::to_string(head.size()) + "/Length " +
                                  std::to_string(head.size() + objects.size()) + ">>\nstream\n" + head + objects +
                                  "\nendstream\nendobj\n";
    const std::size_t table = file.size() + container.size();
    // Three rows of six bytes make the 18 that the dictionary names. Object 2 is in the container
    // 98 at index 0, and the other two rows give the offsets of the container and of the table
    // itself.
    const std::string rows = row(2, 98) + row(1, file.size()) + row(1, table);
    return file + container + "99 0 obj\n<</Type/XRef/W[1 4 1]/Index[2 1 98 2]/Size 100/Root 1 0 R/Prev " +
           std::to_string(std::stoul(file.substr(file.rfind("startxref") + 9))) + "/Length 18>>\nstream\n" + rows +
           "\nendstream\nendobj\nstartxref\n" + std::to_string(table) + "\n%%EOF\n";
  };
  // Packed once and unchanged, the page tree is accepted. If it is in the container twice, with a
  // count of 0 the second time, or has such a dictionary before it, the blame goes to the trailer,
  // as a program may pick the other one.
  const std::string once = packed("2 00 ", pages);
  EXPECT_EQ(check(once)[0].reason, "");
  EXPECT_EQ(check(packed("2 00 2 " + std::to_string(pages.size()) + " ", pages + "<</Count 0>>"))[0].reason,
            "changed later: trailer");
  EXPECT_EQ(check(packed("2 12 ", "<</Count 0>>" + pages))[0].reason, "changed later: trailer");
  std::string unpacked = rewritten(once, 2, "/Kids", "/Kids", true);
  const std::size_t trailer = unpacked.rfind("trailer");
  // The addition has the page tree as a plain object again, and this row calls the container free.
  // Another program may tidy up in this way, and nothing of what is shown changes.
  EXPECT_EQ(check(unpacked.insert(trailer, "98 1\n0000000000 65535 f \n"))[0].reason, "");

  // Who looks for packed objects where they were finds what was signed.
  std::unique_ptr<DKDoc> doc;
  // A second signature is made over the packed version, and then the page tree is written plain
  // with a harmless entry. The last signature is asked, because it is the one that covers the
  // container.
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(sign(once, *anna_, {60, 120, 20, 190}, DKSignRoad::Append)), {}, doc),
            0);
  DKDict* node = dkDictGetDict(doc->catalog, DKN.Pages);
  dkDictPut(node, dkNameCreate("Maker"), DKObj(dkStringCreate(doc->pool, "me")));
  VNKMemoryOutput out;
  ASSERT_EQ(dkDocAppend(doc.get(), out, {node->ref}), 0) << vnkErrorMessage();
  EXPECT_EQ(check(out.Take()).back().reason, "");
}

TEST_F(Signatures, ARoundedPageIsDrawnAsBefore) {
  // The page becomes 0.004 points lower, which no program shows. The slanted lines make the test
  // strict, as they would be drawn elsewhere if the content were fitted to the page anew.
  PdfBuilder pdf = PdfBuilder::Page("0 0 m 200 99 l S 9 9 m 30 80 l S");
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100.004]/Contents 4 0 R>>");
  EXPECT_EQ(changedBy(rewritten(pdf.File(), 3, "100.004", "100", true), pdf.File()), "");
}

// Others build a form from its XML data, and write there what people fill in.
TEST_F(Signatures, FormsHaveTheirValuesInTwoPlaces) {
  PdfBuilder pdf = PdfBuilder::Page("0 0 9 9 re f");
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[6 0 R 7 0 R]/XFA[(datasets)5 0 R]/DA(/F 9 Tf)>>>>");
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Contents 4 0 R/Annots[6 0 R]>>");
  // The form's data have the same two fields as the form itself. The price has a value in both
  // places, and the town is empty.
  const std::string data = "<d><price>100</price><town/></d>";
  pdf.AddStream("", data);
  pdf.Add("<</Subtype/Widget/FT/Tx/T(town)/F 4/Rect[10 40 80 56]>>");
  pdf.Add("<</FT/Tx/T(price[0])/V(100)>>");
  const std::string file = sign(pdf.File(), *anna_, {60, 100, 20, 190}, DKSignRoad::Append);
  const struct {
    const char *data, *where;
  } cases[] = {
      {"<d><price>100</price><town>Oslo &amp; Bergen</town></d>", ""},
      {"<d><price>900</price><town>Oslo &amp; Bergen</town></d>", "changed later: Root/AcroForm/XFA"},
      {"<d><price>100</price><town href='x'/></d>", "changed later: Root/AcroForm/XFA"},
      {"<d><price>Oslo &amp; Bergen</price><price>100</price><town/></d>", "changed later: Root/AcroForm/XFA"},
      {"<d><script>Oslo &amp; Bergen</script><price>100</price><town/></d>", "changed later: Root/AcroForm/XFA"},
  };
  for (const auto& each : cases) {
    std::unique_ptr<DKDoc> doc;
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(file), {}, doc), 0);
    // The first widget of the page is the town. It is filled in the usual way, and then the data
    // are replaced by those of the case, so both places change in one addition.
    DKDict* field = dkPageGetWidgets(dkDocGetPage(doc.get(), 0))[0];
    ASSERT_EQ(dkAcroFormSetValue(doc.get(), field, u"Oslo & Bergen"), 0);
    dkDictPut(field, DKN.Type, DKObj(DKN.Annot));  // which it is anyway
    const DKRef xfa = dkRefMake(5, 0);
    // Only the value that was filled in may be new in the data, written with its sign escaped.
    // Another price, a reference in an attribute, a second price before the first or a new element
    // is told, although the field on the page is the same each time.
    dkDocSetObj(doc.get(), xfa, DKObj(dkStreamCreate(doc.get(), doc->pool, nullptr, each.data)));
    VNKMemoryOutput out;
    ASSERT_EQ(dkDocAppend(doc.get(), out, {field->ref, xfa}), 0) << vnkErrorMessage();
    EXPECT_EQ(check(out.Take())[0].reason, each.where) << each.data;
  }
}

TEST_F(Signatures, AReadOnlyFieldIsFilledInByTheFormAlone) {
  for (const bool calculated : {false, true}) {
    std::unique_ptr<DKDoc> doc;
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(PdfBuilder::Page("0 0 9 9 re f").File()), {}, doc), 0);
    DKDict* field = dkPageAddWidget(dkDocGetPage(doc.get(), 0), {}, DKFieldKind::Text, {90, 10, 70, 110});
    ASSERT_EQ(dkAcroFormSetValue(doc.get(), field, u"1,000"), 0);
    dkDictPut(field, DKN.Ff, DKObj(1));
    // The flag 1 closes the field to people. Being in the form's order of calculation means that
    // the form itself sets its value, so a new one is expected there and counts as filled in.
    // Without that nobody could have changed it in the usual way.
    if (calculated)
      dkArrayAppend(dkDictMakeArray(dkDictGetDict(doc->catalog, DKN.AcroForm), DKN.CO), DKObj::Ref(field->ref));
    const std::string form = folder_.file("form.pdf");
    ASSERT_EQ(dkDocSave(doc.get(), form), 0);
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(sign(readWholeFile(form), *anna_)), {}, doc), 0);
    // The document is now the signed one, and its first widget is still the text field, as the
    // signature came later. The addition is then saved under the form's name and read back from
    // there.
    ASSERT_EQ(dkAcroFormSetValue(doc.get(), dkPageGetWidgets(dkDocGetPage(doc.get(), 0))[0], u"9,000"), 0);
    ASSERT_EQ(dkDocSaveAddition(doc.get(), form), 0);
    EXPECT_EQ(check(readWholeFile(form))[0].content, calculated ? DKSigned::Filled : DKSigned::Changed);
  }
}

TEST_F(Signatures, ASecondOneAndFilledFieldsLeaveTheFirstIntact) {
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(PdfBuilder::Page("0 0 9 9 re f").File()), {}, doc), 0);
  ASSERT_TRUE(dkPageAddWidget(dkDocGetPage(doc.get(), 0), {}, DKFieldKind::Text, {90, 10, 70, 110}));
  const std::string form = folder_.file("form.pdf");
  ASSERT_EQ(dkDocSave(doc.get(), form), 0);

  const std::string first = sign(readWholeFile(form), *anna_);
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(first), {}, doc), 0);
  // A document with a sound signature has to be added to and not written anew. Right after
  // opening, no object may count as changed, since looking at a file would otherwise lead to
  // needless additions.
  EXPECT_EQ(dkDocGetSignRoad(doc.get(), check(first)), DKSignRoad::Append);
  std::vector<DKRef> changed;
  EXPECT_EQ(dkDocGetChangedObjects(doc.get(), changed), 0);
  EXPECT_TRUE(changed.empty());
  DKDict* field = dkPageGetWidgets(dkDocGetPage(doc.get(), 0))[0];
  ASSERT_EQ(dkAcroFormSetValue(doc.get(), field, u"Oslo 7"), 0);
  const std::string filled = folder_.file("filled.pdf");
  ASSERT_EQ(dkDocSaveAddition(doc.get(), filled), 0) << vnkErrorMessage();
  // The old bytes have to stand unchanged at the front, or the first signature couldn't match. The
  // filled field is then told as Filled, and that stays so after the second signature, which
  // itself is Whole.
  EXPECT_TRUE(readWholeFile(filled).starts_with(first));
  EXPECT_EQ(check(readWholeFile(filled))[0].content, DKSigned::Filled);

  const std::string second = sign(readWholeFile(filled), makePerson("Bo", true, root_), {60, 120, 20, 190});
  const std::vector<DKSignature> found = check(second);
  ASSERT_EQ(found.size(), 2u);
  EXPECT_EQ(found[0].content, DKSigned::Filled) << found[0].reason;
  EXPECT_EQ(found[1].content, DKSigned::Whole) << found[1].reason;
  EXPECT_EQ(dkSignaturesGetState(found), DKSignedState::Cosigned);
}

namespace {

enum class Kid { Named, Unnamed, InList };  // whether the widget names its field; the list of widgets is an object

// Signs as other programs do: the field has the value, and a widget of its own shows it.
std::string signWithWidget(const std::string& file, const Person& person, Kid kid) {
  std::unique_ptr<DKDoc> doc;
  EXPECT_EQ(dkDocOpenSource(VNKSource::FromMemory(file), {}, doc), 0);
  // Makes an object of its own of a value and returns a reference to it. The field and the widget
  // name each other, so both get their numbers before their entries are filled in.
  const auto add = [&](const DKObj& value) { return DKObj::Ref(dkDocAddObj(doc.get(), value)); };
  const auto make = [&] { return dkDictCreate(doc.get(), doc->pool); };
  DKDict *signature = make(), *field = make(), *widget = make();
  dkDictPut(signature, DKN.Filter, DKObj(dkNameCreate("Adobe.PPKLite")));
  dkDictPut(signature, dkNameCreate("SubFilter"), DKObj(dkNameCreate("adbe.pkcs7.detached")));
  DKArray* ranges = dkDictMakeArray(signature, DKN.ByteRange);
  // Four numbers of ten digits keep room for the real ones, which are known only when the file is
  // complete. The signature gets 4000 zero bytes, which are 8000 digits in the file, for the same
  // reason.
  for (int i = 0; i < 4; ++i) dkArrayAppend(ranges, DKObj(std::int64_t{1'111'111'111}));
  constexpr std::size_t kRoom = 4000;
  dkDictPut(signature, DKN.Contents, DKObj(dkStringCreate(doc->pool, std::string(kRoom, '\0'), true)));

  const DKObj fieldRef = add(DKObj(field)), widgetRef = add(DKObj(widget));
  dkDictPut(field, DKN.FT, DKObj(dkNameCreate("Sig")));
  dkDictPut(field, DKN.T, DKObj(dkStringCreate(doc->pool, "Second")));
  dkDictPut(field, DKN.V, add(DKObj(signature)));
  DKArray* kids = dkArrayCreate(doc.get(), doc->pool, 1);
  dkArrayAppend(kids, widgetRef);
  dkDictPut(field, DKN.Kids, kid == Kid::InList ? add(DKObj(kids)) : DKObj(kids));
  if (kid == Kid::Named) dkDictPut(widget, DKN.Parent, fieldRef);
  dkDictPut(widget, DKN.Subtype, DKObj(DKN.Widget));
  dkDictPut(widget, DKN.Rect, DKObj(dkRectToArray(doc.get(), {30, 120, 10, 190})));
  dkDictPut(dkDictMakeDict(widget, DKN.AP), DKN.N,
            add(DKObj(dkStreamCreate(doc.get(), doc->pool,
                                     dkDocReadValue(doc.get(), "<</Subtype/Form/BBox[0 0 9 9]>>").asDict(),
                                     "0 0 5 5 re f"))));
  DKDict *form = dkDictGetDict(doc->catalog, DKN.AcroForm), *page = dkDocGetPage(doc.get(), 0)->dict;
  dkArrayAppend(dkDictGetArray(form, DKN.Fields), fieldRef);
  dkArrayAppend(dkDictGetArray(page, DKN.Annots), widgetRef);
  VNKMemoryOutput out;
  EXPECT_EQ(dkDocAppend(doc.get(), out, {doc->catalog->ref, form->ref, page->ref}), 0) << vnkErrorMessage();

  std::string whole = out.Take();
  // The long row of noughts is where the signature will be. The gap begins at its opening bracket,
  // and 8000 digits and two brackets later the second signed range begins.
  const std::size_t gap = whole.rfind("<" + std::string(2 * kRoom, '0')), next = gap + 2 * kRoom + 2;
  const std::size_t begin = whole.find('[', whole.rfind("/ByteRange")), end = whole.find(']', begin);
  std::string numbers =
      "[0 " + std::to_string(gap) + " " + std::to_string(next) + " " + std::to_string(whole.size() - next);
  // The new numbers are shorter and are filled up with blanks to the old length. The file mustn't
  // grow here, or the gap that they describe would no longer be where they say.
  numbers.resize(end - begin, ' ');
  whole.replace(begin, numbers.size(), numbers);
  // All bytes except the gap are signed, with the ranges already in place. A change to them after
  // this line would make the signature wrong.
  const std::string covered = whole.substr(0, gap) + whole.substr(next);
  const BIOPtr bytes(BIO_new_mem_buf(covered.data(), static_cast<int>(covered.size())));
  const std::unique_ptr<CMS_ContentInfo, DKRelease<CMS_ContentInfo_free>> made(
      CMS_sign(person.certificate.get(), person.key.get(), nullptr, bytes.get(), CMS_DETACHED | CMS_BINARY));
  unsigned char* der = nullptr;
  const int length = i2d_CMS_ContentInfo(made.get(), &der);
  std::string hex;
  dkAppendString(hex, {reinterpret_cast<const char*>(der), static_cast<std::size_t>(length)}, true);
  OPENSSL_free(der);
  // The closing bracket of the short text is left out, so only the opening one and the digits are
  // written over the start of the gap. The noughts that remain fill it up to its own closing
  // bracket.
  return whole.replace(gap, hex.size() - 1, hex, 0, hex.size() - 1);
}

}  // namespace

// It could be anything, in whatever way it is drawn, so it is told as his.
TEST_F(Signatures, WhatALaterSignerShowsIsTold) {
  const std::string file = sign(PdfBuilder::Page("0 0 9 9 re f").File(), *anna_), picture = folder_.file("picture.pdf");
  vnkWriteFile(picture, PdfBuilder::Page("4 w 10 40 m 40 90 60 10 80 60 c S").File());
  // The first look is words, which are told as they stand. The second is a drawing from another
  // file, and as it has no words, only its page is named.
  for (const auto& [look, words] :
       {std::pair(DKSignLook{{}, {}, u"Approved. Root", {}, {}}, "page 1, \"Approved. Root\""),
        {DKSignLook{picture, {}, {}, {}, {}}, "page 1"}}) {
    const std::vector<DKSignature> found = check(sign(file, *root_, {60, 120, 20, 190}, {}, look));
    ASSERT_EQ(found.size(), 2u);
    EXPECT_EQ(found[0].content, DKSigned::Cosigned) << found[0].reason;
    ASSERT_EQ(found[0].shown.size(), 1u);
    EXPECT_EQ(found[0].shown[0].signer, u"Root");
    EXPECT_EQ(found[0].shown[0].page, 1);
    EXPECT_EQ(found[0].shown[0].words, words);
    EXPECT_EQ(found[1].content, DKSigned::Whole) << found[1].reason;
    // What was signed later is listed with the earlier signature, whose signer couldn't know of
    // it. The later signer has signed it himself, so his own list is empty.
    EXPECT_TRUE(found[1].shown.empty()) << "he has seen it all";
    EXPECT_EQ(dkSignaturesGetState(found), DKSignedState::Cosigned);
  }
}

TEST_F(Signatures, WhatPaperShowsOtherwiseIsTold) {
  // Flag 4 prints a stamp and 32 keeps it from the screen, so 36 is seen on paper only. With 0 it
  // is on the screen only, and with 2 on neither. The page is told only where the two differ, and
  // the signature is Whole in each case.
  for (const auto& [flags, otherwise] : {std::pair("4", false), {"36", true}, {"0", true}, {"2", false}}) {
    PdfBuilder pdf = PdfBuilder::Page("0 0 9 9 re f");
    pdf.Replace(3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Contents 4 0 R/Annots[5 0 R]>>");
    pdf.Add("<</Subtype/Stamp/Rect[9 60 99 90]/AP<</N 6 0 R>>/F " + std::string(flags) + ">>");
    pdf.AddStream("/Subtype/Form/BBox[0 0 90 30]", "0 0 9 9 re f");
    const std::vector<DKSignature> found = check(sign(pdf.File(), *anna_));
    ASSERT_EQ(found.size(), 1u);
    EXPECT_EQ(found[0].content, DKSigned::Whole) << found[0].reason;
    EXPECT_EQ(found[0].printedOtherwise, otherwise ? std::set<int>{1} : std::set<int>{}) << flags;
  }
  for (const char* state : {"ON", "OFF"}) {
    PdfBuilder pdf = PdfBuilder::Page("/OC/L BDC 0 0 9 9 re f EMC", "/Properties<</L 5 0 R>>");
    pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[5 0 R]/D<<>>>>>>");
    pdf.Add("<</Type/OCG/Name(seen)/Usage<</Print<</PrintState/" + std::string(state) + ">>>>>>");
    // The second letter tells OFF from ON. The layer is seen on the screen in both cases, so only
    // a state that keeps it from paper makes a difference.
    EXPECT_EQ(check(sign(pdf.File(), *anna_))[0].printedOtherwise.size(), state[1] == 'F' ? 1u : 0u);
  }
}

// Its algorithm stands beside the signed bytes, so it can be exchanged here.
TEST_F(Signatures, ALaterOneOfAnUnknownKindLeavesTheFirstInDoubtOnly) {
  std::string file = sign(sign(PdfBuilder::Page("0 0 9 9 re f").File(), *root_), *anna_, {60, 120, 20, 190});
  const std::size_t rsa = file.rfind("2A864886F70D010101");
  // These nine bytes name the RSA algorithm, and the last occurrence belongs to the later
  // signature. The last two digits begin 16 digits further on and become 7F, so the name is no
  // longer known.
  ASSERT_NE(rsa, std::string::npos);
  file.replace(rsa + 16, 2, "7F");
  const std::vector<DKSignature> found = check(file);
  ASSERT_EQ(found.size(), 2u);
  // Neither signature can be called wrong, as nothing shows that a byte was changed. The first is
  // in doubt only because what came after it isn't vouched for, and the two reasons tell these
  // cases apart.
  EXPECT_EQ(found[0].content, DKSigned::Unchecked);
  EXPECT_EQ(found[0].reason, "a later signature can't be checked");
  EXPECT_EQ(found[1].content, DKSigned::Unchecked);
  EXPECT_EQ(found[1].reason, "the algorithm is unknown or broken");
}

// What an addition needs to stay within the standard is part of it, and its signature is made once.
TEST_F(Signatures, ArchivesAreSignedTwice) {
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(PdfBuilder::Page("0 0 9 9 re f").File()), {}, doc), 0);
  std::vector<DKPDFAChange> changes;
  // The file has to follow the standard for archives before it is signed. The second result begins
  // with the first, so signing added to the file instead of converting it once more.
  ASSERT_EQ(dkDocSavePDFA(doc.get(), folder_.file("archive.pdf"), DKPDFALevel::A2b, changes, nullptr, {}), 0);
  const std::string once = sign(readWholeFile(folder_.file("archive.pdf")), *anna_);
  const std::string twice = sign(once, *root_, {60, 120, 20, 190});
  EXPECT_TRUE(twice.starts_with(once));
  for (const DKSignature& each : check(twice)) EXPECT_TRUE(each.IsIntact()) << each.reason;
}

TEST_F(Signatures, NoneLosesItsValueUnasked) {
  std::unique_ptr<DKDoc> doc;
  const std::string file = sign(PdfBuilder::Page("0 0 9 9 re f").File(), *anna_), path = folder_.file("other.pdf");
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(file), {}, doc), 0);
  // A file with a rebuilt table can't be added to. Writing it anew would undo the first signature,
  // so the call is refused with a message and without a file. Only with the road Lose, which says
  // so explicitly, does the same call succeed.
  doc->xref.repaired = true;  // so it can only be written anew
  DKPage* page = dkDocGetPage(doc.get(), 0);
  EXPECT_EQ(dkDocSign(page, {60, 120, 20, 190}, *identityOf(*root_), path), VNK_NOT_AVAILABLE);
  EXPECT_NE(vnkErrorMessage().find("lose their value"), std::string::npos) << vnkErrorMessage();
  EXPECT_FALSE(vnkFileExists(path));
  EXPECT_EQ(dkDocSign(page, {60, 120, 20, 190}, *identityOf(*root_), path, {}, nullptr, DKSignRoad::Lose), 0);
}

TEST_F(Signatures, ALaterOneMayStandApartFromWhatShowsIt) {
  const std::string first = sign(PdfBuilder::Page("0 0 9 9 re f").File(), *anna_);
  const Person other = makePerson("Bo", true, root_);
  // The widget names its field, or doesn't, or is listed in an object of its own. In all three
  // ways the later signature has to be connected with what it shows, or the first one would be
  // blamed for an unknown drawing.
  for (const Kid kid : {Kid::Named, Kid::Unnamed, Kid::InList}) {
    std::string second = signWithWidget(first, other, kid);
    std::vector<DKSignature> found = check(second);
    ASSERT_EQ(found.size(), 2u);
    EXPECT_EQ(found[0].content, DKSigned::Cosigned) << found[0].reason;
    EXPECT_EQ(found[1].content, DKSigned::Whole) << found[1].reason;
    // What a broken one shows could be anything.
    second[second.rfind("Second")] = 's';
    for (const DKSignature& each : check(second)) EXPECT_EQ(each.content, DKSigned::Changed);
  }
}

TEST_F(Signatures, TheFontOfAFieldMayChangeWithItsValueOnly) {
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(PdfBuilder::Page("0 0 9 9 re f").File()), {}, doc), 0);
  ASSERT_TRUE(dkPageAddWidget(dkDocGetPage(doc.get(), 0), {}, DKFieldKind::Text, {90, 10, 70, 110}));
  ASSERT_EQ(dkDocSave(doc.get(), folder_.file("form.pdf")), 0);
  const std::string file = sign(readWholeFile(folder_.file("form.pdf")), *anna_);
  for (const bool filled : {true, false}) {
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(file), {}, doc), 0);
    DKDict* field = dkPageGetWidgets(dkDocGetPage(doc.get(), 0))[0];
    // The new text sets another size and colour. With a value and a look made from it, that is
    // part of filling in. By itself it alters how a later value would look and is told as a
    // change.
    dkDictPut(field, DKN.DA, DKObj(dkStringCreate(doc->pool, "/Helv 8 Tf 0.4 g")));
    if (filled) {
      dkDictPut(field, DKN.V, DKObj(dkStringCreate(doc->pool, "Oslo")));
      ASSERT_EQ(dkAcroFormUpdateAppearanceStream(doc.get(), field), 0);
    }
    VNKMemoryOutput out;
    ASSERT_EQ(dkDocAppend(doc.get(), out, {field->ref}), 0) << vnkErrorMessage();
    const DKSignature found = check(out.Take())[0];
    EXPECT_EQ(found.content, filled ? DKSigned::Filled : DKSigned::Changed) << found.reason;
  }
}

TEST_F(Signatures, AnEmptyLineBeforeATrailerIsNoChange) {
  const std::string file = sign(PdfBuilder::Page("0 0 9 9 re f").File(), *anna_);
  const auto addition = [&](const std::string& before) {
    std::unique_ptr<DKDoc> doc;
    EXPECT_EQ(dkDocOpenSource(VNKSource::FromMemory(file), {}, doc), 0);
    VNKMemoryOutput out;
    EXPECT_EQ(dkDocAppend(doc.get(), out, {dkDocGetPage(doc.get(), 0)->dict->ref}), 0);
    std::string whole = out.Take();
    const std::size_t trailer = whole.rfind("trailer");
    // Puts the line break in only if the trailer belongs to the addition. In the signed part it
    // would break the signature, and the test would be about something else.
    if (trailer != whole.npos && trailer > file.size()) whole.insert(trailer, before);
    return whole;
  };
  for (const char* before : {"", "\n"}) EXPECT_TRUE(check(addition(before))[0].IsIntact());
}

TEST_F(Signatures, EachFilledFieldIsTold) {
  // Two names agree in their first 70 letters and differ in the last, and the third is a sign that
  // nobody sees. They have to be told as three fields even if a name is shortened or looks empty.
  const istr name(70, u'n');
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(PdfBuilder::Page("0 0 9 9 re f").File()), {}, doc), 0);
  for (const istr& each : {name + u"a", name + u"b", istr(u"\u200B")}) {
    DKDict* field = dkPageAddWidget(dkDocGetPage(doc.get(), 0), {}, DKFieldKind::Text, {90, 10, 70, 110});
    ASSERT_TRUE(field);
    dkDictSetText(field, DKN.T, each);
  }
  ASSERT_EQ(dkDocSave(doc.get(), folder_.file("form.pdf")), 0);
  const std::string file = sign(readWholeFile(folder_.file("form.pdf")), *anna_);
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(file), {}, doc), 0);
  for (DKDict* field : dkPageGetWidgets(dkDocGetPage(doc.get(), 0)))
    ASSERT_EQ(dkAcroFormGetKind(field) == DKFieldKind::Text ? dkAcroFormSetValue(doc.get(), field, u"7") : 0, 0);
  ASSERT_EQ(dkDocSaveAddition(doc.get(), folder_.file("filled.pdf")), 0);
  const std::vector<DKFilledField> filled = check(readWholeFile(folder_.file("filled.pdf")))[0].filled;
  ASSERT_EQ(filled.size(), 3u);
  for (const DKFilledField& each : filled) {
    EXPECT_EQ(each.page, 1);
    EXPECT_FALSE(each.hadValue);
  }
}

TEST_F(Signatures, WhoVouchesForTheSigner) {
  const std::string page = PdfBuilder::Page("0 0 9 9 re f").File();
  // The second certificate may vouch for others, but a file signed by someone it vouches for
  // doesn't contain it. So the way to the root is broken, and the signer can't be trusted.
  const Person self = makePerson("Self", true, nullptr), middle = makePerson("Middle", true, root_, "CA");
  struct Case {
    const char* name;
    Person signer;
    bool trusted;
  };
  std::vector<Case> cases;
  // Each case has one thing that decides. A certificate for web servers, programs or times alone
  // isn't for documents, and together with mail it is. A key for secrets isn't for signing, and a
  // certificate that was itself signed with SHA-1 isn't enough.
  cases.push_back({"by the root", makePerson("A", true, root_), true});
  cases.push_back({"by somebody who is not in the file", makePerson("B", true, &middle), false});
  cases.push_back({"expired", makePerson("C", true, root_, nullptr, -1), false});
  cases.push_back({"for web servers", makePerson("D", true, root_, "serverAuth"), false});
  cases.push_back({"by a signer who may not vouch", makePerson("E", true, anna_), false});
  cases.push_back({"for programs", makePerson("G", true, root_, "codeSigning"), false});
  cases.push_back({"for times", makePerson("H", true, root_, "timeStamping"), false});
  cases.push_back({"for programs and mail", makePerson("I", true, root_, "codeSigning,emailProtection"), true});
  cases.push_back({"for documents", makePerson("J", true, root_, "1.3.6.1.5.5.7.3.36"), true});
  cases.push_back({"with a key for secrets", withKeyUsage("K", "critical,keyEncipherment"), false});
  cases.push_back({"with a key for promises", withKeyUsage("L", "critical,nonRepudiation"), true});
  cases.push_back({"by a digest that can be forged", withKeyUsage("O", "nonRepudiation", EVP_sha1()), false});
  for (const Case& each : cases) {
    const std::vector<DKSignature> found = check(sign(page, each.signer));
    EXPECT_EQ(found[0].trusted, each.trusted) << each.name << ": " << found[0].reason;
    EXPECT_EQ(found[0].reason.empty(), each.trusted) << each.name;
    // Trust and content are judged apart: the file is whole, whoever signed it. A lack of trust
    // always comes with a reason here, and trust with none.
    EXPECT_EQ(found[0].content, DKSigned::Whole);
  }
  // It holds at the time that the signer claims, and people are told.
  std::vector<DKSignature> early = check(sign(page, makePerson("M", true, root_, nullptr, -1)));
  // Moves the time that the signer claims back by 30 days, in the result and not in the file. Then
  // only the trust is judged again. The certificate was valid at that time, so it is trusted, but
  // the reason says that nobody has checked the time.
  early[0].signedOn -= 30L * 24 * 3600;
  SignatureTrust rooted;
  rooted.Add(root_->GetDer(), DKTrustGroup::UserAnchor);
  dkSignaturesCheckTrust(rooted, early);
  EXPECT_TRUE(early[0].trusted);
  EXPECT_EQ(early[0].reason, "the certificate has expired since, and the time of signing was not checked");

  // Else everybody could set the time.
  for (const char* purposes : {"critical,timeStamping", "timeStamping", "critical,timeStamping,emailProtection", ""}) {
    std::vector<DKSignature> stamp = check(sign(page, makePerson("N", true, root_, *purposes ? purposes : nullptr)));
    // Has the signature treated as a time stamp. Only a certificate whose single purpose is this
    // one, marked as critical, may give times. A second purpose or a missing mark is enough to
    // refuse it.
    stamp[0].stamp = true;
    dkSignaturesCheckTrust(rooted, stamp);
    EXPECT_EQ(stamp[0].trusted, std::string_view(purposes) == "critical,timeStamping") << purposes;
  }

  SignatureTrust accepted;
  EXPECT_FALSE(check(sign(page, self), accepted)[0].trusted);
  // A certificate that signs itself has nobody behind it, so an empty list doesn't trust it.
  // Accepting exactly this one is enough, and it needn't be an anchor for others.
  accepted.Add(self.GetDer(), DKTrustGroup::UserSelfSigned);
  EXPECT_TRUE(check(sign(page, self), accepted)[0].trusted);

  const Person servers = makePerson("Servers", true, nullptr, "CA,serverAuth");
  SignatureTrust system;
  // The same root would do as an anchor that the user has chosen. From the system it came with web
  // servers among its purposes, and it isn't taken for documents.
  system.Add(servers.GetDer(), DKTrustGroup::System);
  EXPECT_FALSE(check(sign(page, makePerson("F", true, &servers)), system)[0].trusted);

  // Taken back by the root.
  const Person gone = makePerson("Gone", true, root_);
  const CRLPtr list(X509_CRL_new());
  X509_CRL_set_version(list.get(), 1);
  X509_CRL_set_issuer_name(list.get(), X509_get_subject_name(root_->certificate.get()));
  const std::unique_ptr<ASN1_TIME, DKRelease<ASN1_TIME_free>> now(X509_gmtime_adj(nullptr, 0));
  X509_CRL_set1_lastUpdate(list.get(), now.get());
  X509_REVOKED* entry = X509_REVOKED_new();
  X509_REVOKED_set_serialNumber(entry, X509_get_serialNumber(gone.certificate.get()));
  X509_REVOKED_set_revocationDate(entry, now.get());
  // The list takes over the entry here, so it isn't freed below. The list is signed after that,
  // since its signature has to cover the entry.
  X509_CRL_add0_revoked(list.get(), entry);
  X509_CRL_sign(list.get(), root_->key.get(), EVP_sha256());
  unsigned char* bytes = nullptr;
  const int length = i2d_X509_CRL(list.get(), &bytes);
  SignatureTrust trust;
  trust.Add(root_->GetDer(), DKTrustGroup::UserAnchor);
  // The signer is trusted before the list is added and no longer afterwards, so it is the list
  // that makes the difference and not the certificate.
  EXPECT_TRUE(check(sign(page, gone), trust)[0].trusted);
  EXPECT_TRUE(trust.AddRevocationList({reinterpret_cast<const char*>(bytes), static_cast<std::size_t>(length)}));
  OPENSSL_free(bytes);
  EXPECT_FALSE(check(sign(page, gone), trust)[0].trusted);
}

// Most issuers answer for single certificates, and have no lists.
TEST_F(Signatures, AnIssuerAnswersWhatHeTookBack) {
  std::vector<DKSignature> found = check(sign(PdfBuilder::Page("0 0 9 9 re f").File(), *anna_));
  ASSERT_TRUE(found[0].trusted) << found[0].reason;
  SignatureTrust trust;
  trust.Add(root_->GetDer(), DKTrustGroup::UserAnchor);
  const Person helper = makePerson("Helper", true, root_, "OCSPSigning", -1), stranger = makePerson("Bo", true, root_);
  const std::unique_ptr<ASN1_TIME, DKRelease<ASN1_TIME_free>> now(X509_gmtime_adj(nullptr, 0));
  // The root may say that it took the certificate back, and so may a helper that it has named for
  // such answers. The last answer comes from someone with an ordinary certificate of the same
  // root, so it doesn't count, and the signer stays trusted.
  const struct {
    const Person& signer;
    int status;
    bool trusted;
  } cases[] = {{*root_, V_OCSP_CERTSTATUS_REVOKED, false},
               {*root_, V_OCSP_CERTSTATUS_GOOD, true},
               {helper, V_OCSP_CERTSTATUS_REVOKED, false},
               {stranger, V_OCSP_CERTSTATUS_REVOKED, true}};
  for (const auto& each : cases) {
    const std::unique_ptr<OCSP_BASICRESP, DKRelease<OCSP_BASICRESP_free>> answer(OCSP_BASICRESP_new());
    // An answer is about a certificate that it names by its number and by digests of its issuer's
    // name and key. SHA-1 only serves to find it here, and the answer itself is signed with
    // SHA-256.
    const std::unique_ptr<OCSP_CERTID, DKRelease<OCSP_CERTID_free>> id(
        OCSP_cert_to_id(EVP_sha1(), anna_->certificate.get(), root_->certificate.get()));
    OCSP_basic_add1_status(answer.get(), id.get(), each.status, 0, now.get(), now.get(), nullptr);
    ASSERT_EQ(
        OCSP_basic_sign(answer.get(), each.signer.certificate.get(), each.signer.key.get(), EVP_sha256(), nullptr, 0),
        1);
    const std::unique_ptr<OCSP_RESPONSE, DKRelease<OCSP_RESPONSE_free>> response(
        OCSP_response_create(OCSP_RESPONSE_STATUS_SUCCESSFUL, answer.get()));
    unsigned char* bytes = nullptr;
    const int length = i2d_OCSP_RESPONSE(response.get(), &bytes);
    // Puts the answer in as if it had come with the signature, in place of the one of the round
    // before. Only the trust is then judged again, on the same signature.
    found[0].answers = {std::string(reinterpret_cast<const char*>(bytes), static_cast<std::size_t>(length))};
    OPENSSL_free(bytes);
    dkSignaturesCheckTrust(trust, found);
    EXPECT_EQ(found[0].trusted, each.trusted) << found[0].reason;
  }
}

// Another certificate can have the same key, number and issuer.
TEST_F(Signatures, AreOfTheOneWhomTheyName) {
  const Person alice = makePerson("Alice", true, root_);
  const X509Ptr president(X509_dup(alice.certificate.get()));
  // The copy keeps the key, the number and the issuer, and only the name gets an addition. The
  // root signs it again, so as a certificate it is as good as the first one.
  X509_NAME_add_entry_by_txt(X509_get_subject_name(president.get()), "CN", MBSTRING_ASC,
                             reinterpret_cast<const unsigned char*>("President"), -1, 0, 0);
  X509_sign(president.get(), root_->key.get(), EVP_sha256());
  const std::string file = sign(PdfBuilder::Page("0 0 9 9 re f").File(), alice);
  const std::size_t gap = file.rfind("/Contents<") + 9, end = file.find('>', gap);
  ASSERT_LT(end, file.size());
  // The signed bytes are those around the gap, which stay as they are. So a new signature can be
  // put into the gap of a file that is already signed.
  const std::string bytes = file.substr(0, gap) + file.substr(end + 1);
  for (X509* shown : {alice.certificate.get(), president.get()}) {
    const BIOPtr in(BIO_new_mem_buf(bytes.data(), static_cast<int>(bytes.size())));
    // The signature carries a digest of the certificate that it was made with, and leaves the
    // certificate itself out. One of the two is then added by hand. With the other one the
    // mathematics still fit, as the key is the same, and only that digest shows that the name was
    // exchanged.
    const CMSPtr cms(CMS_sign(alice.certificate.get(), alice.key.get(), nullptr, in.get(),
                              CMS_DETACHED | CMS_BINARY | CMS_NOCERTS | CMS_CADES));
    ASSERT_TRUE(cms && CMS_add1_cert(cms.get(), shown));
    unsigned char* der = nullptr;
    const int length = i2d_CMS_ContentInfo(cms.get(), &der);
    std::string hex;
    for (int i = 0; i < length; ++i) hex += {"0123456789ABCDEF"[der[i] >> 4], "0123456789ABCDEF"[der[i] & 15]};
    OPENSSL_free(der);
    ASSERT_LT(hex.size(), end - gap);
    // The digits are filled up with noughts to the length of the gap, so the ranges and the
    // offsets stay right. The replacement begins one character behind the opening bracket.
    hex.resize(end - gap - 1, '0');
    const DKSignature found = check(std::string(file).replace(gap + 1, hex.size(), hex))[0];
    EXPECT_EQ(found.content, shown == president.get() ? DKSigned::Changed : DKSigned::Whole) << found.reason;
  }
}

TEST_F(Signatures, ASigningThatFailsLeavesFileAndDocumentAsTheyWere) {
  const std::string path = folder_.write("kept.pdf", PdfBuilder::Page("0 0 9 9 re f").File());
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpen(path, {}, doc), 0);
  DKPage* page = dkDocGetPage(doc.get(), 0);
  // A path below a device can't be created, so writing fails after the field was made. The page
  // mustn't keep that field, or a second attempt would find it there, and the file on disk has to
  // be untouched.
  EXPECT_NE(dkDocSign(page, {60, 10, 20, 110}, *identityOf(*anna_), "/dev/null/none.pdf"), 0);
  EXPECT_TRUE(dkPageGetWidgets(page).empty());
  EXPECT_EQ(readWholeFile(path), PdfBuilder::Page("0 0 9 9 re f").File());
}

TEST_F(Signatures, OnlyTheFirstOneIsMarkedAsCertifying) {
  // Counts the marks in the plain bytes of the file. The second signature brings none of its own,
  // and the first one keeps its mark.
  const auto count = [](const std::string& file) {
    std::size_t marks = 0;
    for (std::size_t at = 0; (at = file.find("/TransformMethod/DocMDP", at)) != file.npos; ++at) ++marks;
    return marks;
  };
  const std::string once = sign(PdfBuilder::Page("0 0 9 9 re f").File(), *anna_);
  EXPECT_EQ(count(once), 1u);
  EXPECT_EQ(count(sign(once, *anna_, {60, 120, 20, 190})), 1u);
}

TEST_F(Signatures, ALookThatCallsItselfAFieldIsComparedAllTheSame) {
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(PdfBuilder::Page("0 0 9 9 re f").File()), {}, doc), 0);
  // Stores a new drawing as the normal look of the annotation. It is used for the harmless one
  // before signing and for the large area afterwards.
  const auto draw = [&](DKDict* look, const char* content) {
    DKStream* form = dkStreamCreate(doc.get(), doc->pool, nullptr, content);
    dkDictPut(form->dict, DKN.BBox, DKObj(dkRectToArray(doc.get(), {70, 0, 0, 100})));
    dkDictPut(look, DKN.N, DKObj::Ref(dkDocAddObj(doc.get(), DKObj(form))));
  };
  DKDict* link = dkDictCreate(doc.get(), doc->pool);
  dkDictPut(link, DKN.Subtype, DKObj(dkNameCreate("Watermark")));
  dkDictPut(link, DKN.Rect, DKObj(dkRectToArray(doc.get(), {90, 10, 20, 110})));
  // The dictionary of looks gets an entry that belongs to text fields, and fields may be filled
  // in. The comparison must go by where it is found and not by what it says of itself, or the area
  // drawn later would pass.
  dkDictPut(dkDictMakeDict(link, DKN.AP), DKN.FT, DKObj(dkNameCreate("Tx")));
  draw(dkDictGetDict(link, DKN.AP), "q Q");
  DKArray* annots = dkDictMakeArray(dkDocGetPage(doc.get(), 0)->dict, DKN.Annots);
  dkArrayAppend(annots, DKObj::Ref(dkDocAddObj(doc.get(), DKObj(link))));
  ASSERT_EQ(dkDocSave(doc.get(), folder_.file("link.pdf")), 0);

  const std::string file = sign(readWholeFile(folder_.file("link.pdf")), *anna_);
  EXPECT_EQ(dkSignaturesGetState(check(file)), DKSignedState::Certified);
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(file), {}, doc), 0);
  link = dkArrayGet(dkDictGetArray(dkDocGetPage(doc.get(), 0)->dict, DKN.Annots), 0).asDict();
  draw(dkDictGetDict(link, DKN.AP), "0 0 99 99 re f");
  VNKMemoryOutput out;
  ASSERT_EQ(dkDocAppend(doc.get(), out, {link->ref}), 0) << vnkErrorMessage();
  EXPECT_EQ(dkSignaturesGetState(check(out.Take())), DKSignedState::Invalid);
}

// Those who sign may lock some fields only.
TEST_F(Signatures, AllowWhatTheyDontLock) {
  using Which = DKLockedFields::Which;
  // A signature by itself, without a file, as only its rules are asked here. It allows filling in,
  // and the locks then take fields out of that.
  DKSignature signature;
  signature.mayFill = true;
  EXPECT_TRUE(signature.MayFill(u"town"));
  signature.locked = {{Which::Named, {u"person", u"town"}}};
  EXPECT_FALSE(signature.MayFill(u"town"));
  // A lock on "person" also holds for the fields below it, which have a point behind that name.
  // "personal" merely begins with the same letters and is free. An empty name asks whether filling
  // in is allowed without exception.
  EXPECT_FALSE(signature.MayFill(u"person.name"));
  EXPECT_TRUE(signature.MayFill(u"personal"));
  EXPECT_FALSE(signature.MayFill({})) << "any field at all";
  // Turned round, the lock is on what isn't named, so only the date stays open. A further lock
  // doesn't replace the first: with all fields in the second one, the date is closed too.
  signature.locked = {{Which::Others, {u"date"}}};
  EXPECT_TRUE(signature.MayFill(u"date"));
  EXPECT_FALSE(signature.MayFill(u"town"));
  signature.locked.push_back({Which::All, {}});
  EXPECT_FALSE(signature.MayFill(u"date"));
}
