// Objects are known again in other documents, and never taken for what they are not.
#include <gtest/gtest.h>

#include "dkd/document/dkdocpages.h"
#include "dkd/document/dkdocstates.h"
#include "dkd/document/dkobjectids.h"
#include "dkd/document/dkrevision.h"
#include "dkd/document/dksettings.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dksave.h"
#include "global/vnkerror.h"
#include "tests/support/pdfbuilder.h"
#include "tests/support/tempfolder.h"

namespace {

using Doc = std::unique_ptr<DKDoc>;

// A failed open is recorded by EXPECT and the helper still returns, because ASSERT cannot be used
// in a function that returns a value. The caller then goes on with whatever doc holds.
Doc open(const std::string& path) {
  Doc doc;
  EXPECT_EQ(dkDocOpen(path, {}, doc), 0) << vnkErrorMessage();
  return doc;
}

// A page with a font that only its identity tells from others.
std::string pageWithFont(std::string_view uid, std::string_view font) {
  // PdfBuilder::Page takes up objects 1 to 4, so the font added next is object 5, the one that /F
  // names.
  PdfBuilder pdf = PdfBuilder::Page("", "/Font<</F 5 0 R>>");
  pdf.Add("<</Type/Font/Subtype/Type3/VKUID(" + std::string(uid) + ")" + std::string(font) + ">>");
  return pdf.File();
}

// The dictionary itself is returned, not a copy of its values, so comparing two results tells
// whether two pages share one font object.
DKDict* fontOf(const Doc& doc, int page) {
  return dkDictGetDict(dkDictGetDict(dkDocGetPage(doc.get(), page)->resources, DKN.Font), DKN.F);
}

// The search goes on one character after each hit, so overlapping hits count too: "aa" is found
// twice in "aaa".
std::size_t countOf(const std::string& text, std::string_view part) {
  std::size_t count = 0;
  for (std::size_t at = 0; (at = text.find(part, at)) != std::string::npos; ++at) ++count;
  return count;
}

}  // namespace

// Fonts, descriptors, encodings, metadata and XObjects get an identity of 19 characters that
// differs from one object to the next. Annotations, pages and graphics states get none, which
// reads as an empty string.
TEST(ObjectIds, AreGivenToNewFontsAndTheirLikeOnly) {
  const Doc doc = dkDocCreate(10, 10);
  // The type is put in before the object is added, because the answer expected from dkDictGetVKUID
  // depends on it.
  const auto made = [&](DKName type) {
    DKDict* dict = dkDictCreate(doc.get(), doc->pool);
    dkDictPut(dict, DKN.Type, DKObj(type));
    dkDocAddObj(doc.get(), DKObj(dict));
    return dkDictGetVKUID(dict);
  };
  const std::string first = made(DKN.Font);
  EXPECT_EQ(first.size(), 19u);
  EXPECT_NE(first, made(DKN.Font));
  for (const DKName type : {DKN.FontDescriptor, DKN.Encoding, DKN.Metadata, DKN.XObject})
    EXPECT_NE(made(type), "") << type->text;
  for (const DKName type : {DKN.Annot, DKN.Page, DKN.ExtGState}) EXPECT_EQ(made(type), "") << type->text;
  // The scope is opened before the setting is touched, and the changed setting is used for the
  // last check, so the checks above still run with identities switched on.
  const DKSettingsScope scope;
  dkSettings().assignObjectIds = false;
  EXPECT_EQ(made(DKN.Font), "");
}

TEST(ObjectIds, AChangedObjectLosesItsOwn) {
  const TempFolder folder;
  const std::string path = folder.write("a.pdf", pageWithFont("known", "/Name/A"));
  // Every call opens the file afresh, so one change cannot influence the next. The result is the
  // identity that the font has after the change, with "" for one that was lost.
  const auto after = [&](const auto& change) {
    const Doc doc = open(path);
    DKDict* font = fontOf(doc, 0);
    change(font);
    DKDict* found = dkDocFindObjectByUid(doc.get(), "known");
    // After an edit the search by identity may come back empty or with the font itself, but not
    // with some other object.
    EXPECT_TRUE(!found || found == font);
    return dkDictGetVKUID(font);
  };
  // FirstChar is a key that the font does not have yet, so adding it is a real change of its
  // contents.
  const auto put = [](DKDict* font) { dkDictPut(font, DKN.FirstChar, DKObj(1)); };
  EXPECT_EQ(after([](DKDict*) {}), "known");
  EXPECT_EQ(after(put), "");
  EXPECT_EQ(after([](DKDict* font) { dkDictRemove(font, DKN.Name); }), "");
  // Removing a key that is not there changes nothing, so the identity has to survive it.
  EXPECT_EQ(after([](DKDict* font) { dkDictRemove(font, DKN.Widths); }), "known") << "it had none";
  // The comma keeps the order: the identity is protected first and the font is edited afterwards.
  EXPECT_EQ(after([&](DKDict* font) { dkDictProtectUid(font), put(font); }), "known");
  EXPECT_EQ(after([&](DKDict* font) {
              // The scope lives inside the lambda, so that the setting is in force while the font
              // is edited.
              const DKSettingsScope scope;
              dkSettings().keepObjectIds = true;
              put(font);
            }),
            "known");
}

TEST(ObjectIds, GoThroughASaveThatChangedNothing) {
  const TempFolder folder;
  const Doc doc = open(folder.write("a.pdf", pageWithFont("known", "/Name/A")));
  // Protecting leaves its own trace on the font in memory. The two counts below show that the file
  // has the identity once and nothing else with VKUID in its name.
  dkDictProtectUid(fontOf(doc, 0));
  DKSaveOptions options;
  // The saved file is searched as text, which needs objects that stand in it in readable form.
  options.form = DKSaveOptions::Form::Table;
  ASSERT_EQ(dkDocSave(doc.get(), folder.file("b.pdf"), nullptr, options), 0);
  const std::string saved = readWholeFile(folder.file("b.pdf"));
  EXPECT_EQ(countOf(saved, "/VKUID(known)"), 1u);
  EXPECT_EQ(countOf(saved, "VKUID"), 1u) << "what protects them is not written";
}

// Undo brings the contents back together with the identity that they had.
TEST(ObjectIds, FitAfterUndo) {
  const TempFolder folder;
  // Not const, because each state taken back replaces the whole document. Fonts therefore have to
  // be looked up again after every Take.
  Doc doc = open(folder.write("a.pdf", pageWithFont("known", "/Name/A")));
  DKDocStates states(doc.get());
  ASSERT_EQ(states.Add(doc.get()), 0);
  // Looking the identity up before the edit matters: a result remembered from here must not be
  // given out once the font has changed.
  ASSERT_TRUE(dkDocFindObjectByUid(doc.get(), "known"));
  dkDictPut(fontOf(doc, 0), DKN.Name, DKObj(DKN.B));
  ASSERT_EQ(states.Add(doc.get()), 0);
  // This identity is written after the last Add, so it belongs to no stored state and has to
  // vanish with the first Take.
  dkDictPut(fontOf(doc, 0), dkNameCreate("VKUID"), DKObj(dkStringCreate(doc->pool, "other")));

  // States come back last in, first out. The first has the name B and no identity, since the edit
  // took it away; the second has the name A and "known" again.
  doc = states.Take();
  EXPECT_EQ(dkDictGetName(fontOf(doc, 0), DKN.Name), DKN.B);
  EXPECT_EQ(dkDictGetVKUID(fontOf(doc, 0)), "");
  EXPECT_FALSE(dkDocFindObjectByUid(doc.get(), "known") || dkDocFindObjectByUid(doc.get(), "other"));
  doc = states.Take();
  EXPECT_EQ(dkDictGetName(fontOf(doc, 0), DKN.Name), DKN.A);
  EXPECT_EQ(dkDocFindObjectByUid(doc.get(), "known"), fontOf(doc, 0));
}

TEST(ObjectIds, AnImportTakesWhatTheDocumentHasUnlessTheyLie) {
  const TempFolder folder;
  const std::string a = folder.write("a.pdf", pageWithFont("one", "/Name/A/Widths[1 2.25]"));
  const Doc doc = open(a);
  // The source is a temporary that is gone when the insertion is over, so the font returned has to
  // be one that belongs to doc. The page count is read before the insertion and is thus the index
  // of the new page.
  const auto insert = [&](std::string_view name, const std::string& file) {
    const int end = dkDocGetPageCount(doc.get());
    EXPECT_EQ(dkDocInsertPages(doc.get(), end, open(folder.write(name, file)).get(), 0, 0), 0);
    return fontOf(doc, end);
  };
  // Same identity and same contents: the new page points to the very font that the first page has.
  EXPECT_EQ(insert("same.pdf", readWholeFile(a)), fontOf(doc, 0));
  // The identity is the same but a width is 2.2501 instead of 2.25. Contents have to be compared
  // finely enough to see this, or the new page would be set with foreign widths.
  DKDict* lying = insert("lie.pdf", pageWithFont("one", "/Name/A/Widths[1 2.2501]"));
  ASSERT_NE(lying, fontOf(doc, 0));
  EXPECT_EQ(dkArrayGet(dkDictGetArray(lying, DKN.Widths), 1).asReal(), 2.2501);
  EXPECT_NE(dkDictGetVKUID(lying), "one") << "two objects would have it";
  // The identity stayed, but the font was changed here since.
  const DKSettingsScope scope;
  // With this setting the font stays "one" although its name becomes B. The import below brings
  // "one" with the name A, so a match by identity alone would hand out the wrong font.
  dkSettings().keepObjectIds = true;
  dkDictPut(fontOf(doc, 0), DKN.Name, DKObj(DKN.B));
  DKDict* again = insert("again.pdf", readWholeFile(a));
  EXPECT_NE(again, fontOf(doc, 0));
  EXPECT_EQ(dkDictGetName(again, DKN.Name), DKN.A);
}

// An open source is asked again for the same page after its font was edited in the target.
TEST(ObjectIds, WhatWasEditedSinceTheLastImportIsCopiedAgain) {
  const TempFolder folder;
  // The source stays open through all the imports, so what it remembers about earlier copies is
  // put to the test. The new document has one page already, which is why the insertions begin at
  // index 1.
  const Doc from = open(folder.write("a.pdf", pageWithFont("one", "/Name/A"))), doc = dkDocCreate(10, 10);
  for (int end = 1; end < 3; ++end) ASSERT_EQ(dkDocInsertPages(doc.get(), end, from.get(), 0, 0), 0);
  EXPECT_EQ(fontOf(doc, 1), fontOf(doc, 2));
  // Pages 1 and 2 share this font, so both show B from here on, while the source still has A.
  dkDictPut(fontOf(doc, 1), DKN.Name, DKObj(DKN.B));
  ASSERT_EQ(dkDocInsertPages(doc.get(), 3, from.get(), 0, 0), 0);
  EXPECT_EQ(dkDictGetName(fontOf(doc, 3), DKN.Name), DKN.A);
  EXPECT_EQ(dkDictGetName(fontOf(doc, 2), DKN.Name), DKN.B);
  // The copy made last is now deleted. The next import must not point to it, but has to bring a
  // font that exists.
  dkXRefDeleteObj(doc.get(), fontOf(doc, 3)->ref);
  ASSERT_EQ(dkDocInsertPages(doc.get(), 4, from.get(), 0, 0), 0);
  EXPECT_TRUE(fontOf(doc, 4));
}

TEST(ObjectIds, PagesThatGoToAndFroTakeTheirFontsAndImagesOnce) {
  const TempFolder folder;
  const std::string data(3000, 'x');
  // The font program starts with the font's name and so differs between the files, while the image
  // is the same in both. The word "pixels" behind the 50 x 60 = 3000 bytes marks the image for the
  // count.
  const auto file = [&](std::string_view name, std::string_view text) {
    PdfBuilder pdf = PdfBuilder::Page(text, "/Font<</F 5 0 R>>/XObject<</I 8 0 R>>");
    pdf.Add("<</Type/Font/Subtype/TrueType/BaseFont/" + std::string(name) + "/FontDescriptor 6 0 R>>");
    pdf.Add("<</Type/FontDescriptor/FontName/" + std::string(name) + "/FontFile2 7 0 R>>");
    pdf.AddStream("/Length1 3000", std::string(name) + data);
    pdf.AddStream("/Subtype/Image/Width 50/Height 60/BitsPerComponent 8/ColorSpace/DeviceGray", data + "pixels");
    return folder.write(std::string(name) + ".pdf", pdf.File());
  };
  const std::string paths[] = {file("One", "BT /F 9 Tf (one) Tj ET /I Do"),
                               file("Two", "BT /F 9 Tf (two) Tj ET /I Do")};
  // Each step appends the whole other file and saves over the target, so the pages add up: One has
  // 2, Two 3, One 5, Two 8. Fonts and images must not add up with them.
  for (int round = 0; round < 2; ++round) {
    for (int i = 0; i < 2; ++i) {
      const Doc target = open(paths[i]), from = open(paths[1 - i]);
      const int last = dkDocGetPageCount(from.get()) - 1;
      ASSERT_EQ(dkDocInsertPages(target.get(), dkDocGetPageCount(target.get()), from.get(), 0, last), 0);
      DKSaveOptions options;
      options.form = DKSaveOptions::Form::Table;
      ASSERT_EQ(dkDocSave(target.get(), paths[i], nullptr, options), 0);
      const std::string saved = readWholeFile(paths[i]);
      for (const std::string_view once : {"/BaseFont/One", "/BaseFont/Two", "/FontName/One", "/FontName/Two", "pixels"})
        EXPECT_EQ(countOf(saved, once), 1u) << once << " in round " << round << " of " << i;
      // One font program for each of the two fonts, however many pages use them.
      EXPECT_EQ(countOf(saved, "/Length1"), 2u);
    }
  }
  EXPECT_EQ(dkDocGetPageCount(open(paths[1]).get()), 8);
}

// Two pictures of the same data: the mask of the first one is still on its way when the second one is looked for.
TEST(ObjectIds, AnImageWithoutAMaskIsNotTakenForOneWithAMask) {
  const TempFolder folder;
  const std::string keys = "/Subtype/Image/Width 50/Height 60/BitsPerComponent 8/ColorSpace/DeviceGray",
                    data(3000, 'x');
  PdfBuilder pdf = PdfBuilder::Page("/A Do /F Do", "/XObject<</A 5 0 R/F 6 0 R>>");
  // The same 3000 bytes are used twice, here with a mask and in object 7 without one. The form has
  // resources of its own, in which A means the second image.
  pdf.AddStream(keys + "/SMask 8 0 R", data);
  pdf.AddStream("/Subtype/Form/BBox[0 0 9 9]/Resources<</XObject<</A 7 0 R>>>>", "/A Do");
  pdf.AddStream(keys, data);
  pdf.AddStream(keys, std::string(3000, 'm'));
  const Doc from = open(folder.write("a.pdf", pdf.File())), doc = dkDocCreate(10, 10);
  ASSERT_EQ(dkDocInsertPages(doc.get(), 1, from.get(), 0, 0), 0);
  const auto image = [](const DKDict* resources) {
    return dkDictGetDict(dkDictGetDict(resources, DKN.XObject), DKN.A);
  };
  const DKDict* resources = dkDocGetPage(doc.get(), 1)->resources;
  EXPECT_TRUE(dkDictGetDict(image(resources), DKN.SMask));
  const DKDict* form = dkDictGetDict(dkDictGetDict(resources, DKN.XObject), DKN.F);
  ASSERT_TRUE(image(dkDictGetDict(form, DKN.Resources)));
  // Taking the first image for the second because their data agree would give the second a mask
  // that it does not have.
  EXPECT_FALSE(dkDictGetDict(image(dkDictGetDict(form, DKN.Resources)), DKN.SMask));
}

// Layers of one name may be shown in one document and hidden in the other.
TEST(ObjectIds, WhatStandsOnALayerStaysOnIt) {
  const TempFolder folder;
  PdfBuilder pdf = PdfBuilder::Page("/F Do", "/XObject<</F 5 0 R>>");
  pdf.AddStream("/Subtype/Form/BBox[0 0 9 9]/OC 6 0 R", std::string(3000, ' '));
  pdf.Add("<</Type/OCG/Name(Layer 1)>>");
  std::string file = pdf.File();
  // The eight characters replaced are the word "/Catalog" itself, so the layer list ends up right
  // behind the type in the same dictionary.
  file.replace(file.find("/Catalog"), 8, "/Catalog/OCProperties<</OCGs[6 0 R]/D<<>>>>");
  const std::string path = folder.write("a.pdf", file);
  // The same file is opened twice and counts as two documents, each with its own "Layer 1".
  const Doc doc = open(path), from = open(path);
  for (int end = 1; end < 3; ++end) ASSERT_EQ(dkDocInsertPages(doc.get(), end, from.get(), 0, 0), 0);
  const auto form = [&](int page) {
    return dkDictGetDict(dkDictGetDict(dkDocGetPage(doc.get(), page)->resources, DKN.XObject), DKN.F);
  };
  // Form data and layer name agree, yet sharing the form would tie the imported page to the layer
  // of the page that was there before.
  EXPECT_NE(dkDictGetDict(form(0), DKN.OC), dkDictGetDict(form(1), DKN.OC));
  EXPECT_EQ(form(1), form(2)) << "a second import brings nothing new";
}

TEST(ObjectIds, PagesKeepTheNamesThatExportsGaveThem) {
  const TempFolder folder;
  const std::string path = folder.file("a.pdf");
  // Declared outside the block, since it has to outlive the document that is closed before the
  // file is read again.
  std::string name;
  {
    const Doc doc = dkDocCreate(10, 10);
    name = dkPageGetOID(dkDocGetPage(doc.get(), 0));
    EXPECT_EQ(name.size(), 19U);
    // Asking for the name is no edit, although the name has to be in the file that is saved later.
    EXPECT_FALSE(dkDocIsModified(doc.get()));
    // The document is source and target at once; the copy stands at index 1 and must be named
    // anew.
    ASSERT_EQ(dkDocInsertPages(doc.get(), 1, doc.get(), 0, 0), 0) << vnkErrorMessage();
    EXPECT_NE(dkPageGetOID(dkDocGetPage(doc.get(), 1)), name) << "a copy is another page";
    ASSERT_EQ(dkDocSave(doc.get(), path), 0) << vnkErrorMessage();
  }
  EXPECT_EQ(dkPageGetOID(dkDocGetPage(open(path).get(), 0)), name);
}

TEST(ObjectIds, SignedPagesStayAsTheyAreWhenExportsNameThem) {
  PdfBuilder pdf = PdfBuilder::Page("");
  pdf.Add("<</FT/Sig/T(a)/V<</ByteRange[0 1 2 3]>>>>");
  std::string file = pdf.File();
  file.replace(file.find("/Catalog"), 8, "/Catalog/AcroForm<</Fields[5 0 R]>>");
  const TempFolder folder;
  const Doc doc = open(folder.write("a.pdf", file));
  // A signed document must yield a name as well, and the same one when asked twice, without a
  // single object counted as changed.
  const std::string name = dkPageGetOID(dkDocGetPage(doc.get(), 0));
  EXPECT_FALSE(name.empty());
  EXPECT_EQ(dkPageGetOID(dkDocGetPage(doc.get(), 0)), name);
  std::vector<DKRef> changed;
  EXPECT_EQ(dkDocGetChangedObjects(doc.get(), changed), 0);
  EXPECT_TRUE(changed.empty());
}
