// What a document says about itself besides its pages.
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <functional>
#include <random>

#include "dkd/document/dkautosave.h"
#include "dkd/document/dkchanges.h"
#include "dkd/document/dkdocoptions.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/document/dkpagelabels.h"
#include "dkd/document/dkrespages.h"
#include "dkd/document/dksettings.h"
#include "dkd/document/dktag.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dksave.h"
#include "global/vnkfile.h"
#include "tests/support/pdfbuilder.h"
#include "tests/support/tempfolder.h"

namespace {

// Opens a one-page document with extra entries placed directly behind /Catalog, whose 8 characters
// are the offset added. The page takes up objects 1 to 4, so the strings in more become 5, 6 and
// so on, and may refer to each other by those numbers.
std::unique_ptr<DKDoc> openWith(std::string_view catalogue, const std::vector<std::string>& more = {}) {
  PdfBuilder pdf = PdfBuilder::Page("");
  for (const std::string& object : more) pdf.Add(object);
  std::string file = pdf.File();
  file.insert(file.find("/Catalog") + 8, catalogue);
  std::unique_ptr<DKDoc> doc;
  EXPECT_EQ(dkDocOpenSource(VNKSource::FromMemory(file), {}, doc), 0);
  return doc;
}

}  // namespace

TEST(PageLabels, NumberEachRangeInItsStyle) {
  // Keys are page indexes from 0, and labels are worked out even past the single page this
  // document has. A range without a style shows only its prefix, an unknown style counts in
  // decimal, and a start below 1 becomes 1. Letters go on from Z to AA, and 5006 is written with
  // five m, as there is no larger sign.
  const auto doc = openWith(
      "/PageLabels<</Nums[0<</S/r>> 4<</S/D>> 6<</S/A/St 26>> 8<</P(Cover)>> 9<</S/X/P(A-)/St 7>> 10<</S/R/St 1994>>"
      "11<</S/a/St -5>> 12<</S/r/St 5006>>]>>");
  const std::pair<int, istrview> labels[] = {{0, u"i"},        {3, u"iv"}, {4, u"1"},       {5, u"2"},
                                             {6, u"Z"},        {7, u"AA"}, {8, u"Cover"},   {9, u"A-7"},
                                             {10, u"MCMXCIV"}, {11, u"a"}, {12, u"mmmmmvi"}};
  for (const auto& [page, label] : labels) EXPECT_EQ(dkDocGetPageLabel(doc.get(), page), label) << page;
  // The page number is added unless the whole label equals it; containing it, as 44 and A-7 do, is
  // not enough.
  EXPECT_EQ(dkPageLabelAddPageNumber(u"iv", 4), u"iv (4)");
  EXPECT_EQ(dkPageLabelAddPageNumber(u"4", 4), u"4");
  EXPECT_EQ(dkPageLabelAddPageNumber(u"44", 4), u"44 (4)");
  EXPECT_EQ(dkPageLabelAddPageNumber(u"A-7", 7), u"A-7 (7)");
}

// i, ii, iii, 1, 2, 3, and what becomes of it.
TEST(PageLabels, RangesKeepTheirPages) {
  // Page ranges include both ends, and targets are positions before the move. A page inserted at
  // index 3, where two ranges meet, joins the earlier one, but a body page moved there stays in
  // the body. If a range loses its first page it still starts at 1, as after deleting iii and 1. A
  // range that loses all its pages vanishes, so moving the whole body to the front gives i to vi.
  const std::pair<std::function<void(DKDoc*)>, std::string> cases[] = {
      {[](DKDoc* doc) { dkDocDeletePages(doc, 0, 0); }, "i ii 1 2 3 "},
      {[](DKDoc* doc) { dkDocDeletePages(doc, 0, 2); }, "1 2 3 "},
      {[](DKDoc* doc) { dkDocDeletePages(doc, 2, 3); }, "i ii 1 2 "},
      {[](DKDoc* doc) { dkDocInsertBlankPage(doc, 0, 9, 9); }, "i ii iii iv 1 2 3 "},
      {[](DKDoc* doc) { dkDocInsertBlankPage(doc, 3, 9, 9); }, "i ii iii iv 1 2 3 "},
      {[](DKDoc* doc) { dkDocInsertBlankPage(doc, 4, 9, 9); }, "i ii iii 1 2 3 4 "},
      {[](DKDoc* doc) { dkDocMovePages(doc, 3, 5, 0); }, "i ii iii iv v vi "},
      {[](DKDoc* doc) { dkDocMovePages(doc, 5, 5, 3); }, "i ii iii 1 2 3 "},
      {[](DKDoc* doc) { dkDocMovePages(doc, 0, 0, 6); }, "i ii 1 2 3 4 "},
      {[](DKDoc* doc) { dkDocRemovePageLabel(doc, 0); }, "1 2 3 1 2 3 "},
      {[](DKDoc* doc) { dkDocRemovePageLabel(doc, 3); }, "i ii iii iv v vi "},
  };
  // Each case gets a new document, since edits change the ranges. The pages are added before the
  // labels are set, so that the insertions can't shift them.
  const auto make = [] {
    auto doc = openWith("");
    while (dkDocGetPageCount(doc.get()) < 6) dkDocInsertBlankPage(doc.get(), dkDocGetPageCount(doc.get()), 9, 9);
    dkDocSetPageLabel(doc.get(), {0, 'r', 1, {}});
    dkDocSetPageLabel(doc.get(), {3, 'D', 1, {}});
    return doc;
  };
  const auto labelsOf = [](DKDoc* doc) {
    std::string labels;
    for (int i = 0; i < dkDocGetPageCount(doc); ++i) labels += istrtoUTF8(dkDocGetPageLabel(doc, i)) + ' ';
    return labels;
  };
  for (const auto& [edit, labels] : cases) {
    const auto doc = make();
    ASSERT_EQ(labelsOf(doc.get()), "i ii iii 1 2 3 ");
    edit(doc.get());
    EXPECT_EQ(labelsOf(doc.get()), labels);
  }
  // Whatever happens within the body, its pages never get roman numbers.
  const auto doc = make();
  // The fixed seed makes each run the same. Targets go from 3, the border with the roman pages, to
  // 6, behind the last page.
  std::mt19937 random(7);
  for (int i = 0; i < 1000; ++i) {
    const int first = 3 + static_cast<int>(random() % 3), target = 3 + static_cast<int>(random() % 4);
    dkDocMovePages(doc.get(), first, first, target);
    ASSERT_EQ(labelsOf(doc.get()), "i ii iii 1 2 3 ") << first << " to " << target;
  }
  const TempFolder folder;
  std::vector<DKPage*> pages;
  // The part starts in the middle of the roman range, so its first label must be written with
  // start 2 to give ii again.
  for (int i = 1; i < 5; ++i) pages.push_back(dkDocGetPage(doc.get(), i));
  ASSERT_EQ(dkPagesWriteFile(pages, folder.file("part.pdf")), 0);
  std::unique_ptr<DKDoc> part;
  ASSERT_EQ(dkDocOpen(folder.file("part.pdf"), {}, part), 0);
  EXPECT_EQ(labelsOf(part.get()), "ii iii 1 2 ");
}

TEST(PageLabels, AreAddedChangedAndRemoved) {
  const auto doc = openWith("");
  EXPECT_EQ(dkDocGetPageLabel(doc.get(), 2), u"3") << "no labels";
  // The start of -3 counts as 1, so page 2 is Жi and page 3 is Жii. Page 0 needs a range of its
  // own to keep decimal numbers before it, hence the two entries below. Setting page 2 again
  // replaces its range rather than adding a third.
  dkDocSetPageLabel(doc.get(), {2, 'r', -3, u"Ж"});
  EXPECT_EQ(dkDocGetPageLabel(doc.get(), 1), u"2") << "earlier pages keep their numbers";
  EXPECT_EQ(dkDocGetPageLabel(doc.get(), 3), u"Жii");
  dkDocSetPageLabel(doc.get(), {2, 'D', 10, {}});
  EXPECT_EQ(dkDocGetPageLabels(doc.get()).size(), 2u);
  EXPECT_EQ(dkDocGetPageLabel(doc.get(), 3), u"11");
  dkDocRemovePageLabel(doc.get(), 2);
  // With the last range gone the catalogue entry goes too, instead of staying behind empty.
  dkDocRemovePageLabel(doc.get(), 0);
  EXPECT_FALSE(dkDictFind(doc->catalog, DKN.PageLabels));
}

TEST(ChangeLog, HasOneEntryForEachSession) {
  const TempFolder folder;
  const std::string path = folder.write("a.pdf", PdfBuilder::Page("").File());
  const DKSettingsScope scope;
  dkSettings().userName = "Jörg";
  // A session is one opened document. Its first save changes nothing and must add no entry; the
  // two changed saves after it share one. The second round reads the same file, so it starts with
  // the entry of the first.
  for (int session = 1; session <= 2; ++session) {
    std::unique_ptr<DKDoc> doc;
    ASSERT_EQ(dkDocOpen(path, {}, doc), 0);
    ASSERT_EQ(dkDocSave(doc.get(), path), 0);
    EXPECT_EQ(dkDocGetChanges(doc.get()).size(), session - 1u) << "nothing was changed";
    for (int save = 0; save < 2; ++save) {
      dkDocSetModified(doc.get());
      ASSERT_EQ(dkDocSave(doc.get(), path), 0);
    }
    ASSERT_EQ(dkDocGetChanges(doc.get()).size(), static_cast<std::size_t>(session));
    EXPECT_EQ(dkDocGetChanges(doc.get()).back().user, u"Jörg");
  }
}

TEST(ChangeLog, PagesAreWrittenAsRanges) {
  // Lists hold indexes from 0, while the text counts from 1 and joins neighbours: 3, 4, 5, 6
  // becomes 4-7.
  EXPECT_EQ(dkChangePagesWrite({0, 1, 3, 4, 5, 6, 9}), "1-2,4-7,10");
  EXPECT_EQ(dkChangePagesRead("2,4-6"), (std::vector<int>{1, 3, 4, 5}));
  // Bad parts are dropped one by one without losing the rest: 5-4 runs backwards, - has no number
  // and 0 is no page. From x7- the 7 is still read, as index 6.
  EXPECT_EQ(dkChangePagesRead("5-4,3,-,x7-,0"), (std::vector<int>{2, 6}));
  // Each range would give nearly 10^11 pages and its end doesn't fit into 32 bits. The limit of a
  // million holds for the whole list, not for each range.
  std::string hostile;
  for (int i = 0; i < 100000; ++i) hostile += "1-99999999999,";
  EXPECT_LE(dkChangePagesRead(hostile).size(), 1000000u);
}

TEST(DocumentState, TheOpenActionIsReadAndWritten) {
  // The same view is given as a plain destination, as an action, and through a name that must be
  // looked up. Null coordinates count like zeros.
  for (const char* entry : {"/OpenAction[3 0 R/XYZ 0 0 1.5]", "/OpenAction<</S/GoTo/D[3 0 R/XYZ null null 1.5]>>",
                            "/OpenAction<</S/GoTo/D(here)>>/Names<</Dests<</Names[(here)[3 0 R/XYZ 0 0 1.5]]>>>>"}) {
    const auto doc = openWith(entry);
    const DKOpenAction action = dkDocGetOpenAction(doc.get());
    EXPECT_EQ(action.fit, DKOpenAction::Zoom) << entry;
    EXPECT_EQ(action.zoom, 1.5) << entry;
  }
  EXPECT_EQ(dkDocGetOpenAction(openWith("/OpenAction<</S/URI/URI(x)>>").get()).fit, DKOpenAction::Default);
  const auto doc = openWith("");
  // The page mode changes only in the first round, so later the result true comes from the action
  // alone. Default is last, to show that a stored action can be taken away again.
  for (const DKOpenAction::Fit fit : {DKOpenAction::Page, DKOpenAction::Zoom, DKOpenAction::Rectangle,
                                      DKOpenAction::VisibleWidth, DKOpenAction::Width, DKOpenAction::Default}) {
    const DKOpenAction action{0, fit, 2};
    EXPECT_TRUE(dkDocSetOpenAction(doc.get(), action, DKPageMode::Layers));
    EXPECT_FALSE(dkDocSetOpenAction(doc.get(), action, DKPageMode::Layers)) << "as it was";
    EXPECT_EQ(dkDocGetOpenAction(doc.get()).fit, fit);
  }
  EXPECT_EQ(dkDocGetPageMode(doc.get()), DKPageMode::Layers);
  dkDocInsertBlankPage(doc.get(), 1, 100, 100);
  // Page 0 with Default says nothing special, but page 1 with Default must be stored, or the
  // choice of page would be lost.
  EXPECT_TRUE(dkDocSetOpenAction(doc.get(), {1, DKOpenAction::Default, 1}, DKPageMode::Layers));
  EXPECT_EQ(dkDocGetOpenAction(doc.get()).page, 1) << "a page can be chosen without a zoom";
  EXPECT_EQ(dkDocGetOpenAction(doc.get()).fit, DKOpenAction::Default);
}

TEST(DocumentState, OptionsAreKeptAndNonsenseIsNot) {
  const auto doc = openWith("");
  EXPECT_EQ(dkDocReadOptions(doc.get()).gridSpacing, 72);
  DKDocOptions options;
  options.showGrid = true;
  options.gridSpacing = 14.17;
  options.displayUnits = "mm";
  dkDocWriteOptions(doc.get(), options);
  // Grid and units are stored without marking the document as modified.
  EXPECT_FALSE(dkDocIsModified(doc.get()));
  EXPECT_TRUE(dkDocReadOptions(doc.get()).showGrid);
  EXPECT_EQ(dkDocReadOptions(doc.get()).displayUnits, "mm");
  // A spacing of 0 falls back to the default 72, and a negative number of divisions is read as 1.
  const DKDocOptions bad = dkDocReadOptions(openWith("/Dovra<</GridSpacing 0/GridDivisions -7>>").get());
  EXPECT_EQ(bad.gridSpacing, 72);
  EXPECT_EQ(bad.gridDivisions, 1);
}

TEST(DocumentState, ATemplateIsNotRestricted) {
  // Template stands among the restrictions but doesn't count as one, and neither does an entry
  // that is false. Clearing it later must leave NoPrint in place.
  const auto doc = openWith("/Dovra<</UserRestrictions<</Template true/NoPrint false>>>>");
  EXPECT_TRUE(dkDocIsTemplate(doc.get()));
  EXPECT_FALSE(dkDocHasUserRestrictions(doc.get()));
  // This is already false, so setting it is no change.
  dkDocSetUserRestriction(doc.get(), "NoPrint", false);
  EXPECT_FALSE(dkDocIsModified(doc.get()));
  dkDocSetUserRestriction(doc.get(), "NoPrint", true);
  dkDocClearTemplate(doc.get());
  EXPECT_FALSE(dkDocIsTemplate(doc.get()));
  EXPECT_TRUE(dkDocHasUserRestrictions(doc.get()));
}

TEST(Properties, SignedFieldsAreFoundWhereverTheyStand) {
  const auto isSigned = [](const char* field) {
    PdfBuilder pdf = PdfBuilder::Page("");
    pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[" + std::string(field) + "]>>>>");
    std::unique_ptr<DKDoc> doc;
    return dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc) == 0 && dkDocIsSigned(doc.get());
  };
  // The parent has only a name; type and value are in the child, which stands directly in Kids. In
  // the next line the signature field has no value and the field with a value is text, so neither
  // counts.
  EXPECT_TRUE(isSigned("<</T(a)/Kids[<</FT/Sig/V<</ByteRange[0 1 2 3]/Contents<00>>>>>]>>"));
  EXPECT_FALSE(isSigned("<</T(a)/FT/Sig>> <</T(b)/FT/Tx/V(signed)>>")) << "still to be signed";
}

TEST(Autosave, IsFoundAfterACrashAndGoesWithItsDocument) {
  const TempFolder folder;
  // Must be set before the first autosave path is asked for, so that copies land in the temporary
  // folder and not in the user's own state folder. The variable holds for the whole process and is
  // removed at the end.
  setenv("XDG_STATE_HOME", folder.file("state").c_str(), 1);
  const std::string path = folder.write("a.pdf", PdfBuilder::Page("").File()), before = readWholeFile(path);
  std::filesystem::create_directory(folder.file("other"));
  // The copy's name depends on the folder too, or two files called a.pdf would share one.
  EXPECT_NE(dkDocAutosavePath(path), dkDocAutosavePath(folder.file("other/a.pdf")));
  // An hour's distance makes the copy clearly newer than the file, however coarse the file times
  // are.
  std::filesystem::last_write_time(path, std::filesystem::file_time_type::clock::now() - std::chrono::hours(1));
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpen(path, {}, doc), 0);
  std::string found;
  EXPECT_FALSE(dkDocHasNewerAutosave(path, found));
  dkDocSetInfo(doc.get(), "Title", u"new");
  ASSERT_EQ(dkDocAutosave(doc.get(), path), 0);
  EXPECT_TRUE(dkDocIsModified(doc.get())) << "the document itself is still to be saved";
  EXPECT_EQ(readWholeFile(path), before);
  const std::string copy = dkDocAutosavePath(path);
  const auto titleOfCopy = [&] {
    std::unique_ptr<DKDoc> opened;
    return dkDocOpen(copy, {}, opened) ? istr() : dkDocGetInfo(opened.get(), "Title");
  };
  {
    std::unique_ptr<DKDoc> other;
    ASSERT_EQ(dkDocOpen(path, {}, other), 0);
    // The copy at the usual path belongs to the first document, so this one must write elsewhere,
    // and closing it must not remove the first one's copy.
    ASSERT_EQ(dkDocAutosave(other.get(), path), 0);
    EXPECT_EQ(titleOfCopy(), u"new") << "another window on the file has its own copy";
  }
  EXPECT_EQ(titleOfCopy(), u"new");
  EXPECT_FALSE(dkDocHasNewerAutosave(path, found)) << "it was not left by a session that broke off";
  EXPECT_TRUE(dkDocListNewerAutosaves().empty());
  // Both files are read while they exist, since renaming and closing below delete them. The .path
  // file beside the copy is needed to find its document again.
  const std::string kept = readWholeFile(copy), note = readWholeFile(copy + ".path");
  std::unique_ptr<DKDoc> earlier = dkDocCreate(1, 1);
  // Closing a document deletes its copy, so ownership has to pass on before the assignment
  // destroys the old one.
  dkDocPassAutosave(doc.get(), earlier.get());
  doc = std::move(earlier);
  EXPECT_TRUE(vnkFileExists(copy)) << "undo leaves the copy alone";
  ASSERT_EQ(dkDocAutosave(doc.get(), folder.file("renamed.pdf")), 0);
  EXPECT_FALSE(vnkFileExists(copy)) << "the document was saved under another name";
  doc.reset();
  EXPECT_FALSE(vnkFileExists(dkDocAutosavePath(folder.file("renamed.pdf"))));

  // Put back by hand, the copy has no open document that owns it, which is what makes it count as
  // left over.
  ASSERT_EQ(vnkWriteFile(copy, kept), 0);  // as after a crash
  ASSERT_EQ(vnkWriteFile(copy + ".path", note), 0);
  EXPECT_EQ(dkDocListNewerAutosaves(), std::vector{path});
  // Refusing silences only the list of leftovers; the copy stays on disk.
  dkDocRefuseAutosave(copy);
  EXPECT_TRUE(dkDocListNewerAutosaves().empty());
  EXPECT_TRUE(dkDocHasNewerAutosave(path, found)) << "it is offered again when the document is opened";

  const pid_t child = fork();
  if (child == 0) {
    // The child ends with _exit, which runs no destructors, so its copies stay behind as after a
    // crash. The parent waits for it before looking, so that the copies are complete. An empty
    // path stands for documents without a name.
    dkDocOpen(path, {}, doc);
    const std::unique_ptr<DKDoc> unnamed = dkDocCreate(100, 100);
    _exit(dkDocAutosave(doc.get(), path) + dkDocAutosave(unnamed.get(), {}));
  }
  waitpid(child, nullptr, 0);
  EXPECT_TRUE(dkDocHasNewerAutosave({}, found)) << "new documents have copies too";
  EXPECT_TRUE(dkDocHasNewerAutosave(path, found));
  EXPECT_EQ(found, copy);
  unsetenv("XDG_STATE_HOME");
}

TEST(Tags, ContentFindsItsElementTableAndAttributes) {
  // Objects 5 to 9 are Table, TR, TD, Para and Loop. The table lists itself as kid and parent, and
  // Loop and Back map to each other, so walks in either direction and role lookups must end on
  // circles.
  const auto doc = openWith(
      "/StructTreeRoot<</K 5 0 R/RoleMap<</Para/P/Loop/Back/Back/Loop>>/ParentTree<</Nums[3[8 0 R null 8 0 R]]>>"
      "/ClassMap<</Wide<</O/Table/ColSpan 3>>>>>>",
      {"<</S/Table/K[6 0 R 5 0 R]/P 5 0 R>>", "<</S/TR/K 7 0 R/P 5 0 R>>",
       "<</S/TD/K[8 0 R]/P 6 0 R/C/Wide/A<</O/Table/RowSpan 2>>>>", "<</S/Para/K[0<</MCID 2>>]/P 7 0 R>>",
       "<</S/Loop>>"});
  // Key 3 leads to the array and content number 2 is the index in it, giving object 8. Below,
  // index 1 is null, 9 is past the end and key 2 doesn't exist.
  const DKDict* element = dkDocFindTagElem(doc.get(), 3, 2);
  ASSERT_TRUE(element);
  EXPECT_FALSE(dkDocFindTagElem(doc.get(), 3, 1));
  EXPECT_FALSE(dkDocFindTagElem(doc.get(), 3, 9));
  EXPECT_FALSE(dkDocFindTagElem(doc.get(), 2, 0));
  EXPECT_TRUE(dkTagIs(doc.get(), element, DKN.P));
  EXPECT_FALSE(dkTagIs(doc.get(), dkDocGetObj(doc.get(), dkRefMake(9, 0)).asDict(), DKN.P)) << "a circular role";
  DKTagTable table;
  // Climbs the parents from Para over TD and TR to Table, noting the cell on the way.
  ASSERT_TRUE(dkTagFindTable(doc.get(), element, table));
  const DKName owner = dkNameCreate("Table");
  EXPECT_EQ(dkTagGetName(table.table), owner);
  // RowSpan is in the cell's own attributes; ColSpan comes only through its class Wide.
  EXPECT_EQ(dkTagElemGetAttribute(doc.get(), table.cell, owner, dkNameCreate("RowSpan")).asInt(), 2);
  EXPECT_EQ(dkTagElemGetAttribute(doc.get(), table.cell, owner, dkNameCreate("ColSpan")).asInt(), 3);
  // Table, TR, TD and Para can be reached from the root; object 9 hangs under no element.
  EXPECT_EQ(dkDocGetTagNames(doc.get()).size(), 4u);
  // Kids may be plain content numbers or dictionaries; the second one here is a dictionary.
  EXPECT_EQ(dkTagLeafGetMCID(dkTagGetKids(doc.get(), element)[1]), 2);
  EXPECT_TRUE(dkDocGetTagNames(openWith("").get()).empty());
}
