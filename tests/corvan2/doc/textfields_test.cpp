// Named fields of the text: what belongs to them, and what becomes of a text that is put into one.
#include "corvan2/doc/replace/textfields.h"

#include <gtest/gtest.h>

#include "corvan2/doc/replace/vnkreplace.h"
#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/frames/showstory.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/edit/dkfieldpages.h"
#include "dkd/edit/dkselcopy.h"
#include "dkd/edit/dktledit.h"
#include "dkd/object/dknames.h"
#include "tests/driver/findwords.h"
#include "tests/visual/editedpage.h"

namespace {

// A letter whose names are fields.
class Letter {
 public:
  // Steps of 24 points set "Old terms apply." and "Yours, Ann" apart as paragraphs, while the step
  // of 12 leaves "for your letter." with the line above it.
  Letter()
      : edited(
            PdfBuilder::Page("BT /F 10 Tf 10 80 Td (Dear John Smith, we thank you) Tj 0 -12 Td (for your letter.) Tj "
                             "0 -24 Td (Old terms apply.) Tj 0 -24 Td (Yours, Ann) Tj ET",
                             "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>")) {}

  // Begins to edit the page anew at each call, so the selection belongs to the stories as they are
  // now. If the words are missing, the failure is noted and the selection comes back without a
  // story.
  DKTLSelection Find(istrview words) const {
    std::vector<DKTLStory*> stories;
    EXPECT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
    DKTLSelection found = findWords(stories, words);
    EXPECT_TRUE(found.story) << istrtoUTF8(istr(words));
    return found;
  }
  // The document holds the field with its name and attributes, and the letters carry only its
  // number. So the field has to be made first, for the number is read from it.
  std::uint32_t Tag(istrview words, const DKFieldAttribs& attribs) const {
    DKTLSelection range = Find(words);
    DKDict* field = dkTLFieldCreate(edited.doc(), attribs.name);
    dkFieldSetAttribs(field, attribs);
    const auto id = static_cast<std::uint32_t>(dkDictGetInt(field, DKN.ID));
    EXPECT_EQ(dkTLSelectSetField(range, id), 0);
    EXPECT_EQ(vnkShowStory(*range.story), 0);
    return id;
  }
  // Fields of other names get no value and stay as they are; an empty text is a value and empties
  // the field. The result counts places, not fields: one that stands in the text twice gives 2.
  int Fill(const std::string& name, istrview text) const {
    int count = 0;
    const auto textOf = [&](const DKDict* field, const DKPage*) {
      return dkFieldGetAttribs(field).name == name ? std::optional(istr(text)) : std::nullopt;
    };
    EXPECT_EQ(vnkDocReplaceFields(edited.doc(), textOf, count), 0);
    return count;
  }
  EditedPage edited;
};

// The texts of all fields on a page, with their numbers.
std::string fieldsOf(DKDoc* doc, int page = 0) {
  std::vector<DKTLStory*> stories;
  EXPECT_EQ(vnkPageBeginEdit(dkDocGetPage(doc, page), stories), 0);
  std::string all;
  for (const DKTLStory* story : stories) {
    // A field is listed once for each run of its letters, so a copied one appears twice under the
    // same number.
    for (const DKTLFieldRun& run : dkTLFindFields(*story))
      all += std::to_string(run.id) + ':' + istrtoUTF8(dkTLGetStr(*story, run.first, run.end)) + ' ';
  }
  return all;
}

}  // namespace

TEST(TextFields, GoWithTheirLetters) {
  Letter letter;
  const std::uint32_t id = letter.Tag(u"John Smith", {.name = "Customer"});
  EXPECT_EQ(fieldsOf(letter.edited.doc()), "1:John Smith ");
  // Typing within it makes it longer; what is typed at its ends is no part of it.
  DKTLSelection caret = letter.Find(u"John");
  // Kept because the selection gives up its start in the next line. It needs no shift after the
  // first insertion, as " Paul" comes behind it.
  const std::uint32_t first = caret.begin();
  caret.first = caret.last;
  ASSERT_EQ(dkTLInsertText(caret, u" Paul"), 0);
  caret.first = caret.last = first;
  ASSERT_EQ(dkTLInsertText(caret, u"Mr. "), 0);
  const DKTLSelection smith = letter.Find(u"Smith");
  EXPECT_EQ(dkTLSelectGetField(smith), id);
  // "Mr." was typed before the field, and a selection that is only partly in a field has none,
  // which is 0.
  EXPECT_EQ(dkTLSelectGetField(letter.Find(u"Mr. John")), 0U);
  // The copied letters take their number along, so what is pasted in place of "Ann" is a second
  // run of field 1.
  const DKTLCopy copy = dkTLCopy(smith);
  caret = letter.Find(u"Ann");
  ASSERT_EQ(dkTLPaste(caret, copy), 0);
  ASSERT_EQ(vnkShowStory(*caret.story), 0);
  ASSERT_EQ(vnkShowStory(*smith.story), 0);
  EXPECT_EQ(fieldsOf(letter.edited.doc()), "1:John Paul Smith 1:Smith ");
  letter.edited.SaveAndReopen(false);
  EXPECT_EQ(dkPageGetFieldIDs(letter.edited.doc(), 0), std::vector<std::uint32_t>{id}) << "before the page is read";
  // With the page's list of numbers gone, they can only come from the page itself.
  dkDictRemove(dkDocGetObj(letter.edited.doc(), letter.edited.doc()->pages[0].ref).asDict(), dkNameCreate("FIDArray"));
  EXPECT_EQ(dkPageGetFieldIDs(letter.edited.doc(), 0), std::vector<std::uint32_t>{id}) << "of an earlier version";
  EXPECT_EQ(fieldsOf(letter.edited.doc()), "1:John Paul Smith 1:Smith ");
  // Both runs are filled with the whole text, although the second held only a part of the name.
  EXPECT_EQ(letter.Fill("Customer", u"Eve"), 2);
  EXPECT_EQ(fieldsOf(letter.edited.doc()), "1:Eve 1:Eve ");
}

TEST(TextFields, TakeTheirTextInEachParagraphThatIsACopy) {
  const Letter letter;
  letter.Tag(u"Old terms apply.", {.name = "Terms"});
  const DKTLCopy copy = dkTLCopy(letter.Find(u"Old terms apply."));
  DKTLSelection below = letter.Find(u"Yours, Ann");
  ASSERT_EQ(dkTLPaste(below, copy), 0);
  ASSERT_EQ(vnkShowStory(*below.story), 0);
  EXPECT_EQ(fieldsOf(letter.edited.doc()), "1:Old terms apply. 1:Old terms apply. ");
  // The two copies are paragraphs of their own. The number of paragraphs shows that filling them
  // neither joins nor splits any.
  const std::size_t paras = letter.Find(u"Dear").story->paras.size();
  EXPECT_EQ(letter.Fill("Terms", u"New ones"), 2);
  EXPECT_EQ(fieldsOf(letter.edited.doc()), "1:New ones 1:New ones ");
  EXPECT_EQ(letter.Find(u"Dear").story->paras.size(), paras);
  // What is typed between them is no part of either.
  DKTLSelection caret = letter.Find(u"New ones");
  // The caret goes behind the last letter of the first copy, so " now" stands at the edge of the
  // field and not within it.
  caret.first = caret.last;
  ASSERT_EQ(dkTLInsertText(caret, u" now"), 0);
  ASSERT_EQ(vnkShowStory(*caret.story), 0);
  EXPECT_EQ(fieldsOf(letter.edited.doc()), "1:New ones 1:New ones ");
}

TEST(TextFields, StayWhenTextBesideThemIsFormatted) {
  const Letter letter;
  letter.Tag(u"John Smith", {.name = "Customer"});
  DKTLSelection other = letter.Find(u"thank");
  ASSERT_EQ(dkTLSelectSetFormat(other, {.bold = true}), 0);
  ASSERT_EQ(vnkShowStory(*other.story), 0);
  EXPECT_EQ(fieldsOf(letter.edited.doc()), "1:John Smith ");
}

TEST(TextFields, KeepApartInAnotherDocument) {
  const Letter letter, other;
  letter.Tag(u"John Smith", {.name = "Customer"});
  other.Tag(u"Ann", {.name = "Sender"});
  DKDoc* doc = letter.edited.doc();
  // Both documents count their fields from 1, so the "1" of the inserted page would mean
  // "Customer" here. It has to become 2, and 2 again for the second copy, or filling "Sender"
  // would miss one of them.
  for (int copies = 0; copies < 2; ++copies) ASSERT_EQ(dkDocInsertPages(doc, 1, other.edited.doc(), 0, 0), 0);
  EXPECT_EQ(fieldsOf(doc, 0), "1:John Smith ");
  EXPECT_EQ(fieldsOf(doc, 1), "2:Ann ");
  EXPECT_EQ(fieldsOf(doc, 2), "2:Ann ") << "the same field on both copies";
  EXPECT_EQ(letter.Fill("Sender", u"Eve"), 2);
  EXPECT_EQ(fieldsOf(doc, 0), "1:John Smith ");
  // Only the copies get new numbers and new text; the document they came from keeps its own.
  EXPECT_EQ(fieldsOf(other.edited.doc()), "1:Ann ");
}

TEST(TextFields, KeepApartWithinFormsToo) {
  // The text lies two forms deep: the page draws object 5, and that draws object 6, whose letters
  // carry number 1. Both are called Fm, each in the resources of the one that draws it.
  PdfBuilder pdf = PdfBuilder::Page("/Fm Do", "/XObject<</Fm 5 0 R>>");
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 200 100]/Resources<</XObject<</Fm 6 0 R>>>>", "/Fm Do");
  pdf.AddStream(
      "/Type/XObject/Subtype/Form/BBox[0 0 200 100]/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>"
      ">>>>",
      "/VelnoObject <</Type/TextAttribs/FID 1>> DP BT /F 10 Tf 10 50 Td (Ann) Tj ET");
  const EditedPage other(pdf);
  // The first field of a document gets number 1, which is what the form already says of its
  // letters.
  dkTLFieldCreate(other.doc(), "Sender");
  // Goes through the tree of the page to its first text and returns the field of that. The page
  // has to hold a text, since nothing else ends the loop.
  const auto fieldOn = [](DKPage* page) {
    const DKGroup* root = dkPageGetContent(page)->root;
    const DKVisual* each = root;
    while (each->kind != DKVisualKind::Text) each = dkVisGetNextInTree(each, root);
    return static_cast<const DKText*>(each)->field;
  };
  ASSERT_EQ(fieldOn(other.page()), 1);
  const Letter letter;
  letter.Tag(u"John Smith", {.name = "Customer"});
  DKDoc* doc = letter.edited.doc();
  for (int copies = 0; copies < 2; ++copies) ASSERT_EQ(dkDocInsertPages(doc, 1, other.doc(), 0, 0), 0);
  for (const int page : {1, 2}) EXPECT_EQ(fieldOn(dkDocGetPage(doc, page)), 2) << page;
  EXPECT_EQ(fieldOn(other.page()), 1);
}

TEST(TextFields, ComeWithTheContentOfPagesAndWhatElseItSaysOfLettersStays) {
  // The first mark describes field 7, the second gives it to the letters up to TextAttribsEnd, so
  // "Yours" is outside. The bracket within Origin has to be escaped again when the page is
  // written, or its string would not end where it should.
  EditedPage edited(
      PdfBuilder::Page("/VelnoObject <</Type/Field/ID 7/CalloutName(Customer)>> DP "
                       "/VelnoObject <</Type/TextAttribs/FID 7/Origin(a \\( b)/Level 3>> DP "
                       "BT /F 10 Tf 10 80 Td (Dear John) Tj ET /TextAttribsEnd MP BT /F 10 Tf 10 20 Td (Yours) Tj ET",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>"));
  EXPECT_EQ(fieldsOf(edited.doc()), "7:Dear John ");
  EXPECT_EQ(dkFieldGetAttribs(dkDocFindField(edited.doc(), 7)).name, "Customer");
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  DKTLSelection caret = findWords(stories, u"Dear");
  caret.first = caret.last;
  ASSERT_EQ(dkTLInsertText(caret, u"est"), 0);
  ASSERT_EQ(vnkShowStory(*caret.story), 0);
  edited.SaveAndReopen(false);
  EXPECT_EQ(fieldsOf(edited.doc()), "7:Dearest John ");
  std::string program;
  ASSERT_TRUE(dkPageGetProgram(edited.page(), program));
  // Origin and Level have to survive the change of the text, once only and with the end mark
  // behind them; otherwise they would hold for "Yours" as well.
  const std::size_t first = program.find("/Origin");
  ASSERT_NE(first, std::string::npos) << program;
  EXPECT_NE(program.find("/Level 3"), std::string::npos) << program;
  EXPECT_GT(program.find("/TextAttribsEnd"), first);
  EXPECT_EQ(program.find("/Origin", first + 1), std::string::npos) << "only of these letters";
}

TEST(TextFields, SayWhatBecomesOfNewText) {
  const Letter letter;
  letter.Tag(u"John Smith",
             {.name = "Customer", .reflow = DKReflowMode::Line, .textCase = DKFieldCase::Upper, .multiLine = false});
  letter.Tag(u"Old terms apply.", {.name = "Terms", .deletePara = true});
  const std::size_t paras = letter.Find(u"Dear").story->paras.size();
  // The field allows one line only, so the line break becomes a blank, and its letter case makes
  // capitals: "EVE DOE".
  EXPECT_EQ(letter.Fill("Customer", u"Eve\nDoe"), 1);
  EXPECT_EQ(fieldsOf(letter.edited.doc()), "1:EVE DOE 2:Old terms apply. ");
  const DKTLSelection line = letter.Find(u"thank you");
  // The line ends one place behind "you", so "for" is still the first word of the line below.
  EXPECT_EQ(line.story->lines[0].end, line.end() + 1) << "nothing comes up from the next line";
  // Whoever replaces words asks the field, too.
  DKReplaceCount count;
  // The word is replaced by "may" but appears as "MAY", for the letter case of the field holds
  // here, too.
  EXPECT_EQ(vnkPageReplaceText(letter.edited.page(), {{u"DOE"}, u"may"}, count), 0);
  EXPECT_EQ(fieldsOf(letter.edited.doc()), "1:EVE MAY 2:Old terms apply. ");
  EXPECT_EQ(letter.Fill("Terms", u""), 1);
  // An empty text takes the whole paragraph away, as deletePara asks, and leaves no blank one
  // behind.
  EXPECT_EQ(letter.Find(u"Dear").story->paras.size(), paras - 1);
}

// Typesetting programs leave more room behind a sentence than between words, and a field is no reason to change that.
TEST(TextFields, ChangeNoLine) {
  // Numbers in TJ are thousandths of the font size, and negative ones open room: at 5 points -900
  // gives 4.5 and -300 gives 1.5. Each of the three long lines opens 6 points in all, so they end
  // at the same edge with different gaps.
  EditedPage edited(
      PdfBuilder::Page("BT /F 5 Tf 6 TL 10 90 Td [(aaa.)-900(bbb)-300(ccc)]TJ T* [(aaa.)-300(bbb)-900(ccc)]"
                       "TJ T* [(aaa.)-600(bbb)-600(ccc)]TJ T* (aaa.)Tj ET",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
  const auto find = [&] {
    std::vector<DKTLStory*> stories;
    EXPECT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
    return findWords(stories, u"bbb");
  };
  // Searches again at each call, because the page is another one after it was saved and opened.
  const auto left = [&] { return dkTLGetCaret(*find().story, {find().first}).foot.x; };
  const double before = left();
  DKTLSelection range = find();
  const DKDict* field = dkTLFieldCreate(edited.doc(), "Name");
  ASSERT_EQ(dkTLSelectSetField(range, static_cast<std::uint32_t>(dkDictGetInt(field, DKN.ID))), 0);
  ASSERT_EQ(vnkShowStory(*range.story), 0);
  edited.SaveAndReopen(false);
  // Two even gaps of 3 points would move the first "bbb" by 1.5, far more than is allowed here.
  EXPECT_NEAR(left(), before, 0.02);
}
