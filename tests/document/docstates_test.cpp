// Earlier states of a document come back whole, whatever was changed since.
#include <gtest/gtest.h>

#include "corvan2/page/vnkpagetext.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/document/dkdocstates.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dkredact.h"
#include "dkd/save/dksave.h"
#include "dkd/security/dkprotection.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpagetext.h"
#include "dkd/visual/dktextreplace.h"
#include "dkd/visual/dktreeedit.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "tests/support/pdfbuilder.h"
#include "tests/support/tempfolder.h"

namespace {

const std::string kFonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";

// Returns null when the page has no text. type() casts the result without looking at it, so page 0
// must have some text there.
DKVisual* firstText(DKPage* page) {
  const DKGroup* root = dkPageGetContent(page)->root;
  for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    if (each->kind == DKVisualKind::Text) return each;
  }
  return nullptr;
}

std::string textOf(DKDoc* doc, int page) {
  return istrtoUTF8(vnkPageGetText(dkDocGetPage(doc, page)).text);
}

void type(DKDoc* doc, istrview text) {
  DKPage* page = dkDocGetPage(doc, 0);
  // A failed ASSERT leaves only this function, and the test that called it goes on with the old
  // text.
  ASSERT_EQ(dkTextSetString(page, static_cast<DKText*>(firstText(page)), text), 0);
}

std::string streamAt(DKDoc* doc, DKRef ref) {
  DKStreamData data;
  dkStreamDecode(dkDocGetObj(doc, ref).asStream(), data);
  return data.bytes;
}

}  // namespace

TEST(DocStates, EditsOfAllKindsAreTakenBackOneByOne) {
  const TempFolder folder;
  const std::string path = folder.write("a.pdf", PdfBuilder::Page("BT /F 10 Tf 10 50 Td (First) Tj ET", kFonts).File());
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpen(path, {}, doc), 0);
  DKDocStates states(doc.get());

  // Each step is added before the edits that it takes back. The four steps hold: First; Second; a
  // blank page in front and the note as old; the note as new with title, password and redaction.
  ASSERT_EQ(states.Add(doc.get()), 0);
  type(doc.get(), u"Second");
  ASSERT_EQ(states.Add(doc.get()), 0);
  dkDocInsertBlankPage(doc.get(), 0, 300, 300);
  const DKRef note =
      dkDocAddObj(doc.get(), DKObj(dkStreamCreate(doc.get(), doc->pool, dkDictCreate(doc.get(), doc->pool), "old")));
  dkDictPut(doc->catalog, dkNameCreate("Note"), DKObj::Ref(note));
  ASSERT_EQ(states.Add(doc.get()), 0);
  // Changes the stream in place under the same number, so the step before needs content of its own
  // to give old back.
  dkStreamSetContent(dkDocGetObj(doc.get(), note).asStream(), "new");
  dkDocSetInfo(doc.get(), "Title", u"Größe");
  dkDocSetEncryptionVersion(doc.get(), 5);
  dkDocSetSaveUserPassword(doc.get(), u"secret");
  dkDocAddRedaction(doc.get(), u"word", {});
  ASSERT_EQ(states.Add(doc.get()), 0);
  dkDocDeletePages(doc.get(), 0, 0);
  dkXRefDeleteObj(doc.get(), note);

  // The assignment destroys the current document. Pointers to its pages, streams and dictionaries
  // end with it, so they are looked up again after each Take; the reference in note stays good, as
  // it only names the object.
  doc = states.Take();
  EXPECT_EQ(dkDocGetPageCount(doc.get()), 2);
  EXPECT_EQ(streamAt(doc.get(), note), "new");
  EXPECT_EQ(dkDocGetInfo(doc.get(), "Title"), u"Größe");
  EXPECT_EQ(dkDocGetSaveUserPassword(doc.get()), u"secret");
  EXPECT_TRUE(dkDocHasRedactions(doc.get()));
  EXPECT_FALSE(dkPageIsChanged(dkDocGetPage(doc.get(), 0)));
  EXPECT_TRUE(dkPageIsChanged(dkDocGetPage(doc.get(), 1))) << "the next save notes it in the list of changes";

  // What comes back is edited on, and that is taken back too.
  ASSERT_EQ(states.Add(doc.get()), 0);
  dkStreamSetContent(dkDocGetObj(doc.get(), note).asStream(), "third");
  doc = states.Take();
  EXPECT_EQ(streamAt(doc.get(), note), "new");

  doc = states.Take();
  EXPECT_EQ(streamAt(doc.get(), note), "old");
  EXPECT_EQ(dkDocGetInfo(doc.get(), "Title"), u"");
  EXPECT_EQ(dkDocGetEncryptionVersion(doc.get()), 0);
  EXPECT_FALSE(dkDocHasRedactions(doc.get()));
  EXPECT_EQ(textOf(doc.get(), 1), "Second");

  doc = states.Take();
  EXPECT_EQ(dkDocGetPageCount(doc.get()), 1);
  EXPECT_EQ(textOf(doc.get(), 0), "Second");
  doc = states.Take();
  EXPECT_EQ(textOf(doc.get(), 0), "First");
  ASSERT_EQ(dkDocSave(doc.get(), folder.file("b.pdf")), 0);
  std::unique_ptr<DKDoc> saved;
  ASSERT_EQ(dkDocOpen(folder.file("b.pdf"), {}, saved), 0);
  EXPECT_EQ(textOf(saved.get(), 0), "First");
}

TEST(DocStates, WhatWasPreparedCountsOnlyWhileNothingChanges) {
  const TempFolder folder;
  const std::string path = folder.write("a.pdf", PdfBuilder::Page("BT /F 10 Tf 10 50 Td (First) Tj ET", kFonts).File());
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpen(path, {}, doc), 0);
  DKDocStates states(doc.get());
  const auto edit = [&](istrview text) {
    ASSERT_EQ(states.Add(doc.get()), 0);
    type(doc.get(), text);
  };
  // Prepare makes no step of its own: however often it is called, there are as many states to take
  // as there were calls of Add.
  ASSERT_EQ(states.Prepare(doc.get()), 0);
  edit(u"Second");
  ASSERT_EQ(states.Prepare(doc.get()), 0);
  edit(u"Third");
  ASSERT_EQ(states.Prepare(doc.get()), 0);
  // What was prepared for Third is out of date now, so the Add in the next edit has to hold
  // Fourth. Third itself never comes back, as no step was added between the two.
  type(doc.get(), u"Fourth");  // joins the last step
  edit(u"Fifth");
  ASSERT_EQ(states.Prepare(doc.get()), 0);
  for (const char* text : {"Fourth", "Second", "First"}) {
    doc = states.Take();
    EXPECT_EQ(textOf(doc.get(), 0), text);
    ASSERT_EQ(states.Prepare(doc.get()), 0);
  }
}

TEST(DocStates, WhatIsEncryptedStaysReadable) {
  const TempFolder folder;
  const std::string path = folder.file("a.pdf");
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpen(folder.write("open.pdf", PdfBuilder::Page("BT /F 10 Tf 10 50 Td (First) Tj ET", kFonts).File()),
                      {}, doc),
            0);
  dkDocSetInfo(doc.get(), "Title", u"Named");
  dkDocSetEncryptionVersion(doc.get(), 4);
  dkDocSetSaveUserPassword(doc.get(), u"secret");
  ASSERT_EQ(dkDocSave(doc.get(), path), 0);
  ASSERT_EQ(dkDocOpen(path, u"secret", doc), 0);
  DKDocStates states(doc.get());
  // Called for its effect: the title is read from the encrypted file before the step is added,
  // while the text of the page is not asked for until later. Both have to come back readable.
  dkDocGetInfo(doc.get(), "Title");
  ASSERT_EQ(states.Add(doc.get()), 0);
  type(doc.get(), u"Second");
  doc = states.Take();
  EXPECT_EQ(textOf(doc.get(), 0), "First");
  EXPECT_EQ(dkDocGetInfo(doc.get(), "Title"), u"Named");
  // The document that came back still has its encryption and password: the saved file opens with
  // secret and is refused without it.
  ASSERT_EQ(dkDocSave(doc.get(), path), 0);
  EXPECT_NE(dkDocOpen(path, {}, doc), 0);
  ASSERT_EQ(dkDocOpen(path, u"secret", doc), 0);
  EXPECT_EQ(textOf(doc.get(), 0), "First");
}

TEST(DocStates, ADocumentWithLostObjectsIsNotSavedAfterUndoEither) {
  auto doc = dkDocCreate(100, 100);
  DKDocStates states(doc.get());
  // Set by hand, as the mark of lost objects. The step has to carry it along, or the document
  // taken back would be written as if it were whole.
  doc->xref.cut = true;
  ASSERT_EQ(states.Add(doc.get()), 0);
  VNKMemoryOutput out;
  EXPECT_EQ(dkDocWrite(states.Take().get(), out, nullptr, {}), VNK_LIMIT);
}

TEST(DocStates, WhatAStepWroteIsNotWrittenAgainByTheSave) {
  const TempFolder folder;
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(
      dkDocOpen(folder.write("a.pdf", PdfBuilder::Page("BT /F 10 Tf 10 50 Td (First) Tj ET", kFonts).File()), {}, doc),
      0);
  DKDocStates states(doc.get());
  type(doc.get(), u"Second");
  // Adding the step writes the typed text into a content stream, and the save below must use that
  // one.
  ASSERT_EQ(states.Add(doc.get()), 0);
  // Takes the reference itself, not the stream behind it, since content that is written anew shows
  // by another reference.
  const auto contents = [&] { return dkDictFind(dkDocGetPage(doc.get(), 0)->dict, DKN.Contents)->ref; };
  const DKRef written = contents();
  ASSERT_EQ(dkDocSave(doc.get(), folder.file("b.pdf")), 0);
  EXPECT_EQ(contents(), written);
  type(doc.get(), u"Third");
  ASSERT_EQ(dkDocSave(doc.get(), folder.file("b.pdf")), 0);
  EXPECT_NE(contents(), written);
  ASSERT_EQ(dkDocOpen(folder.file("b.pdf"), {}, doc), 0);
  EXPECT_EQ(textOf(doc.get(), 0), "Third");
}

// A step costs what it touches, not the whole document.
TEST(DocStates, UntouchedPagesCostNothing) {
  const TempFolder folder;
  auto doc = dkDocCreate(100, 100);
  // A new document has one page already, so counting from 1 makes 2000.
  for (int i = 1; i < 2000; ++i) dkDocInsertBlankPage(doc.get(), i, 100, 100);
  ASSERT_EQ(dkDocSave(doc.get(), folder.file("a.pdf")), 0);
  ASSERT_EQ(dkDocOpen(folder.file("a.pdf"), {}, doc), 0);
  DKDocStates states(doc.get());
  ASSERT_EQ(states.Add(doc.get()), 0);
  // What the first step costs is taken off below, so only the ten steps after it are measured.
  const std::size_t first = states.GetBytes();
  for (int i = 0; i < 10; ++i) {
    dkPageSetRotation(dkDocGetPage(doc.get(), i), 1);
    ASSERT_EQ(states.Add(doc.get()), 0);
  }
  // One byte for every page in every step would already be 10 * 2000 = 20,000 and fail.
  EXPECT_LT(states.GetBytes() - first, 20'000U);
}

// Objects are read with all others of their object stream.
TEST(DocStates, WhatWasOnlyReadAlongIsTakenFromTheFile) {
  const TempFolder folder;
  const DKName kOther = dkNameCreate("Other"), kNote = dkNameCreate("Note");
  auto doc = dkDocCreate(100, 100);
  DKDict* note = dkDictCreate(doc.get(), doc->pool);
  // Long enough to stand out in GetBytes when a step copies it.
  dkDictPut(note, kNote, DKObj(dkStringCreate(doc->pool, std::string(50'000, 'n'))));
  dkDictPut(doc->catalog, kNote, DKObj::Ref(dkDocAddObj(doc.get(), DKObj(note))));
  DKSaveOptions options;
  options.form = DKSaveOptions::Form::Stream;
  ASSERT_EQ(dkDocSave(doc.get(), folder.file("a.pdf"), nullptr, options), 0);
  ASSERT_EQ(dkDocOpen(folder.file("a.pdf"), {}, doc), 0);
  DKDocStates states(doc.get());
  ASSERT_EQ(states.Add(doc.get()), 0);
  // Less than the string alone, so the step can't hold a plain copy of the note.
  EXPECT_LT(states.GetBytes(), 50'000U);

  // Starts from the current document each time, as every Take replaces it.
  const auto noteOf = [&] { return dkDictGetDict(doc->catalog, kNote); };
  // From this change on, the file no longer has the current note, so the second step must hold it
  // with its long string.
  dkDictPut(noteOf(), kOther, DKObj(1));
  ASSERT_EQ(states.Add(doc.get()), 0);
  dkDictRemove(noteOf(), kNote);
  doc = states.Take();
  EXPECT_EQ(dkDictGetInt(noteOf(), kOther), 1);
  EXPECT_EQ(dkDictGet(noteOf(), kNote).asString().size(), 50'000U);
  // The first step left the note to the file, so it comes back without Other but with its string.
  doc = states.Take();
  EXPECT_TRUE(dkDictGet(noteOf(), kOther).isNull());
  EXPECT_EQ(dkDictGet(noteOf(), kNote).asString().size(), 50'000U);
}

// The list for Redo begins with what the one for Undo knows, and the other way round.
TEST(DocStates, WhatWasUndoneDoesNotComeBackWithALaterStep) {
  const TempFolder folder;
  const DKName kNote = dkNameCreate("Note"), kText = dkNameCreate("Text");
  auto doc = dkDocCreate(100, 100);
  DKDict* note = dkDictCreate(doc.get(), doc->pool);
  dkDictPut(note, kText, DKObj(1));
  dkDictPut(doc->catalog, kNote, DKObj::Ref(dkDocAddObj(doc.get(), DKObj(note))));
  ASSERT_EQ(dkDocSave(doc.get(), folder.file("a.pdf")), 0);
  ASSERT_EQ(dkDocOpen(folder.file("a.pdf"), {}, doc), 0);

  DKDocStates undo(doc.get());
  ASSERT_EQ(undo.Add(doc.get()), 0);
  dkDictPut(dkDictGetDict(doc->catalog, kNote), kText, DKObj(2));
  DKDocStates redo(doc.get());
  // Must come before undo.Take(), which uses up the step. undo knows the note with 1 and it has 2
  // by now, so the Add has to notice the change.
  redo.Prepare(undo);
  ASSERT_EQ(redo.Add(doc.get()), 0);
  doc = undo.Take();

  DKDocStates next(doc.get());
  // redo knows the note with 2, but the document taken back has 1 again. A step that relied on
  // that knowledge would bring the 2 back.
  next.Prepare(redo);
  ASSERT_EQ(next.Add(doc.get()), 0);
  dkDocSetInfo(doc.get(), "Title", u"Other");
  doc = next.Take();
  EXPECT_EQ(dkDictGetInt(dkDictGetDict(doc->catalog, kNote), kText), 1);
}
