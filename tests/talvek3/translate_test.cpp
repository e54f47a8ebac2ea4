// Text that goes to a translator and comes back: looks, links, and what stays as it is.
#include <gtest/gtest.h>

#include <map>

#include "corvan2/doc/exportmarks.h"
#include "corvan2/doc/pageflip.h"
#include "corvan2/doc/replace/vnkredact.h"
#include "corvan2/flow/frames/beginedit.h"
#include "dkd/document/dkchanges.h"
#include "dkd/document/dkobjectids.h"
#include "dkd/edit/transnotes.h"
#include "dkd/font/dkfontlist.h"
#include "dkd/font/dkfontnames.h"
#include "dkd/font/dkinstalledfonts.h"
#include "dkd/font/dkreplacedict.h"
#include "dkd/form/dkannot.h"
#include "dkd/form/dkannotfollow.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dklink.h"
#include "dkd/layout/dkbidi.h"
#include "dkd/layout/dkgalleyio.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dktextsplit.h"
#include "global/ezxml.h"
#include "global/vnkerror.h"
#include "global/vnkprogress.h"
#include "talvek3/macros/vnkstyle.h"
#include "talvek3/translate/apertium.h"
#include "talvek3/translate/autotranslate.h"
#include "talvek3/translate/notofonts.h"
#include "talvek3/translate/transfile.h"
#include "talvek3/translate/transmarkup.h"
#include "tests/driver/findwords.h"
#include "tests/support/tempfolder.h"
#include "tests/visual/editedpage.h"

namespace {

// Knows some texts by heart.
class Table : public Translator {
 public:
  // No test here asks this translator for its languages, so the list stays empty.
  int GetLanguages(std::vector<TransLanguage>&) override { return 0; }
  // The reply goes into the same strings. A paragraph that is not in the table stays as it came,
  // which the caller sees as nothing to replace.
  int Translate(std::vector<std::string>& paragraphs, const std::string&, VNKProgress&) override {
    for (std::string& each : paragraphs) {
      asked.push_back(each);
      const auto found = texts.find(each);
      if (found != texts.end()) each = found->second;
    }
    return 0;
  }
  // These are the paragraphs with their markup, exactly as they were sent. Tests run once to learn
  // them and use them as keys of the table below. Nothing empties the list, so a second run with
  // the same table adds to it.
  std::vector<std::string> asked;
  std::map<std::string, std::string> texts;
};

// F is the regular font and B the bold one. The last signs close the font dictionary too, so the
// string can be put whole between the brackets of a resource dictionary.
constexpr char kFonts[] =
    "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/B<</Type/Font/Subtype/Type1/BaseFont/Helvetica-Bold>>>>";

// One line is drawn in three pieces, the middle one bold, with a number 30 points below. It is
// read as one story of two paragraphs, the first with three runs.
PdfBuilder letter() {
  return PdfBuilder::Page(
      "BT /F 10 Tf 10 80 Td (We saw the ) Tj /B 10 Tf (red) Tj /F 10 Tf ( house.) Tj 0 -30 Td (12.50) Tj ET", kFonts);
}

// Editing is begun anew at each call, so this tells what the page says now. Paragraphs are parted
// by a line break, and each story ends with a bar.
istr textOf(DKPage* page) {
  std::vector<DKTLStory*> stories;
  EXPECT_EQ(vnkPageBeginEdit(page, stories), 0);
  istr text;
  for (const DKTLStory* story : stories) text += dkTLGetStr(*story, 0, dkTLStoryEnd(*story)) + u"|";
  return text;
}

// This reports with EXPECT because ASSERT can only be used in functions that return nothing. A
// failure is noted and the test goes on with whatever was read.
std::vector<TransStory> read(DKDoc* doc) {
  std::vector<TransStory> stories;
  VNKProgress progress;
  EXPECT_EQ(dkTranslateExport(doc, {}, progress, stories), 0) << vnkErrorMessage();
  return stories;
}

// The counts that come back matter as much as the text: what was replaced, what was the same, and
// which paragraphs the document does not know.
TransDone put(DKDoc* doc, const std::vector<TransStory>& stories) {
  TransDone done;
  VNKProgress progress;
  EXPECT_EQ(dkTranslateImport(doc, stories, {}, progress, done), 0) << vnkErrorMessage();
  return done;
}

// The members of a format are optional. Callers ask for value_or(false) when they expect true and
// value_or(true) when they expect false, so a look that is not set fails both ways.
DKTLFormat formatOf(DKPage* page, istrview words) {
  std::vector<DKTLStory*> stories;
  EXPECT_EQ(vnkPageBeginEdit(page, stories), 0);
  const DKTLSelection found = findWords(stories, words);
  EXPECT_TRUE(found.story) << istrtoUTF8(istr(words)) << " in " << istrtoUTF8(textOf(page));
  return found.story ? dkTLSelectGetFormat(found) : DKTLFormat();
}

}  // namespace

TEST(Translate, PrintersNotesBesideThePageStayOut) {
  PdfBuilder pdf =
      PdfBuilder::Page("BT /F 10 Tf 10 70 Td (Words of the page) Tj 0 -60 Td (Words of the printer) Tj ET", kFonts);
  // The box is set on the parent, object 2, and the page inherits it. It begins at 40, so the line
  // at 70 is on the visible page, and the one at 70 - 60 = 10 is not.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 100]/CropBox[0 40 200 100]>>");
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
  VNKProgress progress;
  std::vector<TransStory> stories;
  ASSERT_EQ(dkTranslateExport(doc.get(), {}, progress, stories), 0);
  ASSERT_EQ(stories.size(), 1U);
  EXPECT_EQ(stories[0].paras.at(0).GetText(), u"Words of the page");
}

// A program leaves numbers alone; people write them as their language does.
TEST(Translate, PeopleTranslateNumbersToo) {
  EditedPage edited(letter());
  std::vector<TransStory> stories = read(edited.doc());
  ASSERT_EQ(stories.back().paras.back().GetText(), u"12.50");
  // The new run replaces all runs of the paragraph. The first paragraph goes back unchanged and
  // does not count, so one is replaced.
  stories.back().paras.back().runs = {{.text = u"12,50"}};
  EXPECT_EQ(put(edited.doc(), stories).replaced, 1);
  EXPECT_EQ(textOf(edited.page()), u"We saw the red house.\n12,50|");
}

TEST(Translate, WordsKeepTheirLooksWhereverTheyGo) {
  EditedPage edited(letter());
  Table table;
  VNKProgress progress;
  TransDone done;
  // This first round changes nothing, as the table is empty. It is there to learn the exact text
  // that a translator is sent.
  ASSERT_EQ(dkTranslatePages(edited.doc(), table, {0, 0, "es"}, progress, done), 0) << vnkErrorMessage();
  ASSERT_EQ(table.asked.size(), 1U) << "a number is the same in all languages";
  EXPECT_EQ(done.replaced, 0);
  const std::string asked = table.asked[0];
  const std::size_t open = asked.find("<span"), close = asked.find("</span>");
  ASSERT_NE(open, std::string::npos) << asked;
  // The whole opening tag is copied from the question, because it carries the number of the look.
  // The search for its end starts at the beginning of the text, which works since no other tag
  // stands before it.
  const std::string mark = asked.substr(open, asked.find('>') + 1 - open);
  EXPECT_EQ(asked.substr(close - 3, 3), "red");
  Table spanish;
  // The reply is untidy on purpose. The blank in front is dropped, the blanks around the line
  // break become one, and the entity is read as its letter. The bold word has moved to another
  // place in the sentence and must take its look along.
  spanish.texts[asked] = " Vimos la casa " + mark + "roja</span> \n y m&aacute;s.";
  ASSERT_EQ(dkTranslatePages(edited.doc(), spanish, {0, 0, "es"}, progress, done), 0) << vnkErrorMessage();
  EXPECT_EQ(done.replaced, 1);
  EXPECT_EQ(textOf(edited.page()), u"Vimos la casa roja y más.\n12.50|");
  EXPECT_TRUE(formatOf(edited.page(), u"roja").bold.value_or(false));
  EXPECT_FALSE(formatOf(edited.page(), u"Vimos la casa ").bold.value_or(true));
  EXPECT_FALSE(formatOf(edited.page(), u" y más").bold.value_or(true));
}

// Else a translator makes one phrase of both.
TEST(Translate, TitlesStayApartFromTheirText) {
  // The number -1000 in the array moves the text on by a thousandth of the size for each unit,
  // here 10 points. This gap parts the title from the text and has to be there afterwards too.
  const EditedPage edited(
      PdfBuilder::Page("BT /B 10 Tf 10 80 Td (Keywords) Tj /F 10 Tf [-1000 (compilers, trees, and) ] TJ 0 -12 Td (much "
                       "more of it) Tj ET",
                       kFonts));
  Table table;
  VNKProgress progress;
  TransDone done;
  ASSERT_EQ(dkTranslatePages(edited.doc(), table, {0, 0, "es"}, progress, done), 0) << vnkErrorMessage();
  ASSERT_EQ(table.asked.size(), 2U);
  // The second question is the text without its title. Giving a reply for that one alone shows
  // that the title is left as it is.
  table.texts[table.asked[1]] = "compiladores";
  ASSERT_EQ(dkTranslatePages(edited.doc(), table, {0, 0, "es"}, progress, done), 0) << vnkErrorMessage();
  EXPECT_EQ(textOf(edited.page()), u"Keywords compiladores|");
  double end = 0, next = 0;
  // The first text on the page gives its right edge, and what follows gives its left one. Zero
  // means that no edge has been found yet.
  for (const DKVisual* each = edited.root()->first; each; each = each->next) {
    if (each->kind == DKVisualKind::Text) (end == 0 ? end : next) = end == 0 ? each->bbox.right : each->bbox.left;
  }
  EXPECT_NEAR(next - end, 10, 0.1);
}

TEST(Translate, SignsThatNoFontHasAreLeftOutAndTold) {
  EditedPage edited(letter());
  std::vector<TransStory> stories = read(edited.doc());
  ASSERT_FALSE(stories.empty());
  // One sign is a private character, the other a code without a character. Both vanish from the
  // page, and the two blanks around the first become one, but they are reported in the order of
  // the text.
  stories[0].paras[0].runs[0].text = u"Wir \U0010FFFD sahen das \u0378";
  const TransDone done = put(edited.doc(), stories);
  EXPECT_EQ(textOf(edited.page()), u"Wir sahen das red house.\n12.50|");
  EXPECT_EQ(done.leftOut, u"\U0010FFFD\u0378");
}

TEST(Translate, AFontGivesWayAltogetherWhereTheDocumentWantsIt) {
  if (dkInstalledFontsByName("dejavusans").empty()) GTEST_SKIP() << "DejaVu Sans is not installed";
  // Helvetica has all the letters of the new text. So the replacement that is named for it is not
  // needed and stays unused, unless the document asks that it take over every character.
  for (const bool all : {false, true}) {
    EditedPage edited(letter());
    dkReplaceDictAdd(edited.doc(), "Helvetica", "DejaVuSans");
    // The switch lives in the same private dictionary as the pair of fonts, which is why it is
    // fetched from the document by name.
    DKDict* pairs = dkDictMakeDict(dkDocGetPrivateDict(edited.doc(), true), dkNameCreate("ReplaceFonts"));
    if (all) dkDictPut(pairs, dkNameCreate("SubstituteAllChars"), DKObj(true));
    std::vector<TransStory> stories = read(edited.doc());
    ASSERT_FALSE(stories.empty());
    stories[0].paras[0].runs[0].text = u"They saw the ";
    EXPECT_EQ(put(edited.doc(), stories).replaced, 1);
    const DKFont* font = formatOf(edited.page(), u"They saw").font.value_or(nullptr);
    ASSERT_TRUE(font);
    EXPECT_EQ(dkFontNameKey(dkFontGetName(font)) == "dejavusans", all) << dkFontGetName(font);
  }
}

// Such letters are two code units, and those of one alphabet share the first.
TEST(Translate, LettersOfFormulasStayWhole) {
  PdfBuilder pdf = PdfBuilder::Page(
      "BT /F 10 Tf 10 80 Td (Let ) Tj /M 10 Tf (a) Tj /F 10 Tf ( be ) Tj /N 10 Tf (b) Tj /F 10 Tf ( here.) Tj ET",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/M<</Type/Font/Subtype/Type1/BaseFont/"
      "Helvetica-Oblique/ToUnicode 5 0 R>>/N<</Type/Font/Subtype/Type1/BaseFont/Helvetica-Bold/ToUnicode 5 0 R>>>>");
  // The fonts refer to this stream as object 5, so it has to be the first thing added to the page.
  // It maps a and b to the pairs D835 DC4E and D835 DC4F, whose first halves are equal.
  pdf.AddStream("",
                "1 begincodespacerange<00><ff>endcodespacerange 2 beginbfchar<61><D835DC4E><62><D835DC4F>endbfchar");
  const EditedPage edited(pdf);
  Table table;
  VNKProgress progress;
  TransDone done;
  ASSERT_EQ(dkTranslatePages(edited.doc(), table, {0, 0, "es"}, progress, done), 0) << vnkErrorMessage();
  Table spanish;
  // The reply has the letters but none of the marks around them. A pair cut in the middle would
  // show up as broken text in the comparison below.
  spanish.texts[table.asked.at(0)] = "Sea \U0001D44E aqu&iacute; \U0001D44F.";
  ASSERT_EQ(dkTranslatePages(edited.doc(), spanish, {0, 0, "es"}, progress, done), 0) << vnkErrorMessage();
  EXPECT_EQ(textOf(edited.page()), u"Sea \U0001D44E aquí \U0001D44F.|");
}

TEST(Translate, WordsThatStayKeepTheLookOfEachLetter) {
  // The line has two bold signs, the 2 within a word and the star behind one. In the translation
  // "H2O" and the star are unchanged, though the words around them are not.
  const EditedPage edited(PdfBuilder::Page(
      "BT /F 10 Tf 10 80 Td (We drink H) Tj /B 10 Tf (2) Tj /F 10 Tf (O here) Tj /B 10 Tf (*) Tj /F 10 "
      "Tf (.) Tj ET",
      kFonts));
  Table table;
  VNKProgress progress;
  TransDone done;
  ASSERT_EQ(dkTranslatePages(edited.doc(), table, {0, 0, "es"}, progress, done), 0) << vnkErrorMessage();
  const std::string asked = table.asked.at(0);
  const std::size_t open = asked.find("<span");
  ASSERT_NE(open, std::string::npos) << asked;
  Table spanish;
  // The mark is put around the whole of "H2O", and the star gets none. Still the 2 and the star
  // alone must end up bold, so looks of words that stay come from the old text, not from the
  // reply.
  spanish.texts[asked] = "Bebemos " + asked.substr(open, asked.find('>') + 1 - open) + "H2O</span> hoy*.";
  ASSERT_EQ(dkTranslatePages(edited.doc(), spanish, {0, 0, "es"}, progress, done), 0) << vnkErrorMessage();
  EXPECT_EQ(textOf(edited.page()), u"Bebemos H2O hoy*.|");
  EXPECT_FALSE(formatOf(edited.page(), u"Bebemos H").bold.value_or(true));
  EXPECT_TRUE(formatOf(edited.page(), u"2").bold.value_or(false));
  EXPECT_FALSE(formatOf(edited.page(), u"O hoy").bold.value_or(true));
  EXPECT_TRUE(formatOf(edited.page(), u"*").bold.value_or(false));
}

// It reaches above and below them, as labels do.
TEST(Translate, AColourBehindWordsGoesWithThem) {
  // The yellow box begins at 66, about where "red" starts, and reaches from 76.5 to 89.5 around a
  // base line at 80.
  const EditedPage edited(
      PdfBuilder::Page("1 1 0 rg 66 76.5 22 13 re f 0 g BT /F 10 Tf 10 80 Td (We saw the red house.) Tj ET", kFonts));
  const auto ground = [&] { return edited.At(0)->bbox.left; };
  ASSERT_EQ(edited.At(0)->kind, DKVisualKind::Path);
  const double before = ground();
  std::vector<TransStory> stories = read(edited.doc());
  // "surely " is put in before the coloured word. At 10 points in Helvetica it is about 29.5 wide,
  // so box and word should move to the right by that much.
  stories[0].paras[0].runs = {{.text = u"We surely saw the red house."}};
  EXPECT_EQ(put(edited.doc(), stories).replaced, 1);
  EXPECT_NEAR(ground() - before, 30, 3) << "as wide as the new word";
}

// The stories are read once and used on three copies of the document. That works because
// paragraphs are known by their number and runs by the number of their look, not by pointers into
// a document.
TEST(Translate, ParagraphsAreFoundAgainInAnyCopy) {
  EditedPage edited(letter());
  std::vector<TransStory> stories = read(edited.doc());
  ASSERT_EQ(stories.size(), 1U);
  edited.SaveAndReopen(false);
  // The same text in a saved copy is no change at all.
  EXPECT_EQ(put(edited.doc(), stories).replaced, 0);
  TransPara& para = stories[0].paras[0];
  ASSERT_EQ(para.runs.size(), 3U);
  std::swap(para.runs[0], para.runs[2]);  // "house. red We saw the"
  para.runs[0].text = u"House ";
  EXPECT_EQ(put(edited.doc(), stories).replaced, 1);
  EXPECT_EQ(textOf(edited.page()), u"House redWe saw the\n12.50|");
  // A translator goes on with the same file, though the text is another one now.
  edited.SaveAndReopen(false);
  para.runs[2].text = u" we saw";
  const TransDone done = put(edited.doc(), stories);
  EXPECT_EQ(done.replaced, 1);
  EXPECT_TRUE(done.unknown.empty());
  EXPECT_EQ(textOf(edited.page()), u"House red we saw\n12.50|");
  EXPECT_TRUE(formatOf(edited.page(), u"red").bold.value_or(false));
  // A number that belongs to no paragraph must be reported as unknown and not be put somewhere
  // else.
  para.id += 5;
  EXPECT_EQ(put(edited.doc(), stories).unknown.size(), 1U);
}

// Its letters come from other fonts then, and other text can have pushed it to another page.
TEST(Translate, ACorrectedFileIsTakenInAgain) {
  EditedPage edited(letter());
  std::vector<TransStory> stories = read(edited.doc());
  std::vector<TransRun>& runs = stories[0].paras[0].runs;
  ASSERT_EQ(runs.size(), 3U);
  // Helvetica as the file names it here has no Cyrillic letters, so other fonts have to supply
  // them. The looks of the three runs stay: the middle one is bold.
  runs[0].text = u"Мы видели ";
  runs[1].text = u"красный";
  runs[2].text = u" дом.";
  EXPECT_EQ(put(edited.doc(), stories).replaced, 1);
  EXPECT_EQ(put(edited.doc(), stories).replaced, 0) << "nothing has changed";
  edited.SaveAndReopen(false);
  // The frames that were stored with the text are collected and then forgotten, so the paragraph
  // has to be found again from what the page shows.
  std::vector<const DKTextFrame*> frames;
  const DKGroup* root = dkPageGetContent(edited.page())->root;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
    if (each->kind == DKVisualKind::Text && static_cast<const DKText*>(each)->layout)
      frames.push_back(static_cast<const DKText*>(each)->layout->frame);
  // Without any stored frame the next step would do nothing, and the test would prove nothing.
  ASSERT_FALSE(frames.empty());
  dkPageForgetFrames(edited.page(), frames);
  // One word is corrected in the stories that were read before the first translation. The
  // paragraph is still found under its old number, and its bold word stays bold.
  runs[2].text = u" домик.";
  const TransDone done = put(edited.doc(), stories);
  EXPECT_EQ(done.replaced, 1);
  EXPECT_TRUE(done.unknown.empty());
  EXPECT_EQ(textOf(edited.page()), u"Мы видели красный домик.\n12.50|");
  EXPECT_TRUE(formatOf(edited.page(), u"красный").bold.value_or(false));
  EXPECT_FALSE(formatOf(edited.page(), u"домик").bold.value_or(true));
}

// What a paragraph said before tells in another language what is redacted.
TEST(Translate, TheOldTextGoesWithWhatIsRedacted) {
  EditedPage edited(PdfBuilder::Page(
      "BT /F 10 Tf 10 80 Td (We saw the red house.) Tj 0 -50 Td (It is far from the town.) Tj ET", kFonts));
  std::vector<TransStory> stories = read(edited.doc());
  // These pointers lead into the stories, which must not grow or be replaced while they are used.
  // Their numbers are compared after the document has been reopened.
  std::vector<TransPara*> paras;
  for (TransStory& story : stories)
    for (TransPara& para : story.paras) paras.push_back(&para);
  ASSERT_EQ(paras.size(), 2u);
  paras[0]->runs[0].text = u"Wir sahen das rote Haus.";
  paras[1]->runs[0].text = u"Es liegt weit vor der Stadt.";
  ASSERT_EQ(put(edited.doc(), stories).replaced, 2);
  // The word is redacted in the translation. The original of that paragraph has to go as well,
  // while the other paragraph keeps its own.
  vnkDocRedactText(edited.doc(), {u"Haus"}, {}, nullptr);
  edited.SaveAndReopen(false);
  const TransNotes notes(edited.doc());
  EXPECT_EQ(notes.GetOriginal(paras[0]->id), u"");
  EXPECT_EQ(notes.GetOriginal(paras[1]->id), u"It is far from the town.");
  for (const TransStory& story : read(edited.doc()))
    for (const TransPara& para : story.paras) EXPECT_NE(para.id, paras[0]->id) << "the number is made of the old text";
}

TEST(Translate, TranslatorsAddLooks) {
  EditedPage edited(letter());
  std::vector<TransStory> stories = read(edited.doc());
  std::vector<TransRun>& runs = stories[0].paras[0].runs;
  // The runs are replaced by what the HTML says, and none of them names a look of the document.
  // What the tags do not say is taken from the paragraph, so "Plain" stays upright.
  ASSERT_TRUE(
      transReadHTML("Plain <em>slanted</em> <span style=\"font-size:large;color:#ff0000\">large</span> "
                    "<span style=\"font-family:Courier;text-align:center\">code</span>",
                    runs));
  EXPECT_EQ(put(edited.doc(), stories).replaced, 1);
  EXPECT_EQ(textOf(edited.page()), u"Plain slanted large code\n12.50|");
  EXPECT_TRUE(formatOf(edited.page(), u"slanted").italic.value_or(false));
  EXPECT_FALSE(formatOf(edited.page(), u"Plain").italic.value_or(true));
  // The size is a word, not a number: "large" comes to 13 in a paragraph of 10 points.
  EXPECT_NEAR(formatOf(edited.page(), u"large").size.value_or(0), 13, 0.01);
  EXPECT_EQ(formatOf(edited.page(), u"large").fill->colour.rgb().r, 1);
  EXPECT_NE(formatOf(edited.page(), u"code").font, formatOf(edited.page(), u"Plain").font);
}

TEST(Translate, ColoursAndLinksOfTheDocumentAreNamed) {
  EditedPage edited(
      PdfBuilder::Page("BT /F 10 Tf 10 80 Td (We saw a house.) Tj 0 -30 Td 1 0 0 rg (Red words) Tj ET", kFonts));
  // Each section prints its macros between signs that the checks can look for. The parts that
  // change from run to run, such as the hash, are not compared.
  constexpr char kStyle[] =
      "VELNO PREFS\nOWNER:DOVRA\nVERSION:4\n[PARA MARKUP]\nStart ={[TODAY n][PAGE] [PAGEWIDTH in] [POSX] [POSYR tw] "
      "[CA_OFFSET] "
      "[SEGMENTS]|[GALLEY_DEFS]|[CHARSTYLE_DEFS]};\n[-- END --]\n[SEGMENTS MARKUP]\nStart =<[HASH] [HAS_ALPHA]>;\n"
      "[-- END --]\n[GALLEY_DEFS MARKUP]\nStart =g[GALLEY_NEXT];\n[-- END --]\n[CHARSTYLE_DEFS MARKUP]\n"
      "Start =[COLOUR_ID] [STYLENAME] [HREF];\n[-- END --]\n";
  const TempFolder folder;
  const std::string path = folder.file("text.txt");
  VNKProgress progress;
  int count = 0;
  ASSERT_EQ(dkTranslateWriteFile(edited.doc(), "a", kStyle, {}, path, progress, count), 0) << vnkErrorMessage();
  const std::string text = readWholeFile(path);
  // A width of 200 points is 200 / 72 = 2.78 inches, and the text starts at 10.
  EXPECT_NE(text.find("{n1 2.78 10 "), std::string::npos) << text;
  EXPECT_NE(text.find(" 2 <"), std::string::npos) << text;
  // Black is colour 0 and red colour 1, in the order in which the page uses them. These numbers
  // are what a translator may write back as colid. The style names are "We" and "Red", the first
  // words that have each look.
  EXPECT_NE(text.find(" 1>We saw a house.|g0|0 We }"), std::string::npos) << text;
  EXPECT_NE(text.find("|1 Red }"), std::string::npos) << text;

  std::vector<TransStory> stories = read(edited.doc());
  // One span takes colour 1 from the other paragraph and adds a web address, the other asks for a
  // script. The words of both are kept, but only the address becomes a link.
  ASSERT_TRUE(
      transReadHTML("We saw <span style=\"colid:1; link: https://example.com/a?b=1\">a house</span> <span "
                    "style=\"link:javascript:x\">today</span>.",
                    stories[0].paras[0].runs));
  EXPECT_EQ(put(edited.doc(), stories).replaced, 1);
  EXPECT_EQ(formatOf(edited.page(), u"a house").fill->colour.rgb().r, 1);
  ASSERT_EQ(dkPageGetAnnotCount(edited.page()), 1) << "scripts are no links";
  EXPECT_EQ(dkDictReadLink(edited.doc(), dkPageGetAnnot(edited.page(), 0)).target, "https://example.com/a?b=1");
  // The first point lies in "a house" and the second in "We", so the link covers its own words and
  // not the whole line.
  EXPECT_EQ(dkPageFindLink(edited.page(), {55, 83}).kind, DKLink::URI);
  EXPECT_EQ(dkPageFindLink(edited.page(), {15, 83}).kind, DKLink::None);

  // This style writes nothing but links. The text must show one around "a house", with the name of
  // its page, and nothing around "today".
  constexpr char kLinks[] =
      "VELNO PREFS\nOWNER:DOVRA\nVERSION:4\n[HREF MARKUP]\nStart =<[HREF] [PAGEUID]>;\nEnd =</>;\n[-- END --]\n";
  ASSERT_EQ(dkTranslateWriteFile(edited.doc(), "a", kLinks, {}, path, progress, count), 0) << vnkErrorMessage();
  const std::string linked = readWholeFile(path);
  EXPECT_NE(linked.find("We saw <xref:"), std::string::npos) << linked;
  EXPECT_NE(linked.find(" " + dkPageGetOID(edited.page()) + ">a house</> today."), std::string::npos) << linked;
}

// Only English and Spanish are known there.
TEST(Translate, TextInALanguageThatNobodyKnowsIsNotTakenForAnother) {
  // The language is not given but has to be guessed from the text. The second sentence is in
  // another alphabet altogether, so both near and far misses are covered.
  for (const char* text : {"Wer diese Anleitung liest, findet sich danach leicht im Programm zurecht.",
                           "اختبار دعم اللغة العربية هذا النص كتب باللغة العربية من أجل الاختبار"}) {
    Apertium translator;
    VNKProgress progress;
    std::vector<std::string> paragraphs{text};
    EXPECT_NE(translator.Translate(paragraphs, "en", progress), 0);
    EXPECT_EQ(std::string(vnkErrorMessage()), "No installed package knows the language of this text");
  }
}

TEST(Translate, LanguagesHaveFontsThatLookLikeTheMissingOne) {
  std::vector<DKInstalledFont> fonts;
  for (const char* name : {"NotoSans-Regular", "NotoSansHebrew-Regular", "NotoSansHebrew-Bold", "NotoSerifHebrew-Bold",
                           "NotoSerifHebrew-Regular", "NotoSansMonoCJKjp-Regular", "NotoSansCJKjp-Bold", "Arial"}) {
    // Nothing but name and family is filled in, so the choice has to find weight and kind of
    // letters in the names. The reference is used within this round alone, as the next font may
    // move the list.
    DKInstalledFont& font = fonts.emplace_back();
    font.name = name;
    font.family = font.name.find("Hebrew") == std::string::npos  ? font.name
                  : font.name.find("Serif") == std::string::npos ? "Noto Sans Hebrew"
                                                                 : "Noto Serif Hebrew";
    if (font.name.find("CJK") != std::string::npos)
      font.family = font.name.find("Mono") == std::string::npos ? "Noto Sans CJK JP" : "Noto Sans Mono CJK JP";
  }
  const struct {
    // The language may be a code or a name. With no slanted Hebrew font, bold italic falls back to
    // bold. For Japanese a bold font without serifs is taken for Arial rather than the regular one
    // of fixed width, since the kind of letters counts more than the weight.
    const char *missing, *language, *chosen;
  } cases[] = {{"Arial-Bold", "he", "NotoSansHebrew-Bold"},
               {"LiberationSerif", "Hebrew", "NotoSerifHebrew-Regular"},
               {"FreeSerifBold", "he", "NotoSerifHebrew-Bold"},
               {"Arial-BoldItalic", "he", "NotoSansHebrew-Bold"},
               {"FreeMono", "ja", "NotoSansMonoCJKjp-Regular"},
               {"Arial", "ja", "NotoSansCJKjp-Bold"},
               {"Arial", "es", "NotoSans-Regular"}};
  for (const auto& each : cases) {
    // Nothing is returned when no font fits, and the comparison then shows an empty name.
    const DKInstalledFont* chosen = dkFontClassifyChoose(fonts, each.missing, each.language);
    EXPECT_EQ(chosen ? chosen->name : "", each.chosen) << each.missing << ' ' << each.language;
  }
}

TEST(Translate, ReadingAFileCanBeStopped) {
  VNKProgress progress;
  progress.Cancel();
  std::vector<TransStory> stories;
  // The text is a proper translation, so cancelling is the one reason to refuse it. Nothing may be
  // handed over half read.
  EXPECT_EQ(transRead("<DOC><STORY><P id=\"1\">Some words</P></STORY></DOC>", vnkStyleFind(kTransText), "a", stories,
                      &progress),
            VNK_CANCEL);
  EXPECT_TRUE(stories.empty());
  // Also before all of it is there, so nobody hears that it is no translation.
  const TempFolder folder;
  // Without the cancel this text would be refused as no translation. The cancel has to be noticed
  // first.
  EXPECT_EQ(dkTranslateReadFile(folder.write("a.xml", "no markup"), vnkStyleFind(kTransText), stories, &progress),
            VNK_CANCEL);
}

// White space alone between marked words has the look that it had, not that of the whole entry. And once the file says
// where tabs are, no blank is taken for one because the line above has dots of its own.
TEST(Translate, AnIndexKeepsTheBlanksBetweenItsNumbers) {
  // The number 3 is bold at 10 points, the comma after it plain at 8, and the 9 bold again. Each
  // change makes a run of its own, with the blank before the 9 among them.
  EditedPage edited(
      PdfBuilder::Page("BT /F 10 Tf 10 85 Td (The function . . . . . . . . . . . . . . . ) Tj 164.44 0 Td (7) Tj "
                       "-164.44 -12 Td (Another one . . . . . . . . . . . . ) Tj /B 10 Tf 153.88 0 Td (3) Tj "
                       "/F 8 Tf (,) Tj /B 10 Tf ( 9) Tj ET",
                       kFonts));
  std::vector<TransStory> stories = read(edited.doc());
  const auto isOther = [](const TransPara& para) { return para.GetText().starts_with(u"Another"); };
  TransPara& para = *std::ranges::find_if(stories.at(0).paras, isOther);
  // "Another one" is 11 letters long, so the dots or the tab behind it stay in the run.
  para.runs.front().text.replace(0, 11, u"Otra");
  para.runs.back().text = u"8";
  // The paragraph is a part of the list that it replaces. The braces copy it first, so the
  // assignment works, but the reference must not be used afterwards.
  stories[0].paras = {para};
  EXPECT_EQ(put(edited.doc(), stories).replaced, 1);
  std::vector<DKTLStory*> now;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), now), 0);
  const DKTLSelection number = findWords(now, u"8");
  // The letter before the number is the blank. It has the style of the 8 and not that of the comma
  // or of the first words.
  ASSERT_TRUE(number.story);
  EXPECT_EQ(number.story->chars[number.first - 1].style, number.story->chars[number.first].style);
  edited.SaveAndReopen(false);
  EXPECT_NE(textOf(edited.page()).find(u"Otra\t3, 8"), istr::npos) << istrtoUTF8(textOf(edited.page()));
}

TEST(Translate, FilesBringBackWhatWasWritten) {
  EditedPage edited(letter());
  const std::vector<TransStory> stories = read(edited.doc());
  // Both ways of writing are read back with the same style, kTransText, so the reader has to tell
  // the two kinds apart from the text itself.
  for (const char* style : {kTransXML, kTransText}) {
    std::string text;
    ASSERT_EQ(transWrite(vnkStyleFind(style), {"a&b.pdf", 1, {"Helvetica"}}, stories, text), 0) << vnkErrorMessage();
    std::vector<TransStory> back;
    ASSERT_EQ(transRead(text, vnkStyleFind(kTransText), "a", back), 0) << vnkErrorMessage() << text;
    // The same file once more in UTF-16: the mark FF FE first, then the low byte of each unit
    // before the high one.
    std::string wide = "\xFF\xFE";
    for (const ichar c : utf8toistr(text)) wide += {static_cast<char>(c & 255), static_cast<char>(c >> 8)};
    std::vector<TransStory> same;
    ASSERT_EQ(transRead(wide, vnkStyleFind(kTransText), "a", same), 0) << vnkErrorMessage();
    EXPECT_EQ(same.back().paras.at(0).GetText(), back.back().paras.at(0).GetText());
    // Both paragraphs come back as they were, so nothing is replaced in the document.
    EXPECT_EQ(put(edited.doc(), back).same, 2) << text;
    const std::size_t red = text.find("red");
    ASSERT_NE(red, std::string::npos);
    text.replace(red, 3, "blue");
    back.clear();
    ASSERT_EQ(transRead(text, vnkStyleFind(kTransText), "a", back), 0);
    TransDone done;
    std::vector<DKFontNeed> needs;
    VNKProgress progress;
    // The check counts what an import would replace but leaves the document as it is. The second
    // round of the loop depends on that, since it again expects both paragraphs to be the same.
    ASSERT_EQ(dkTransFlightCheck(edited.doc(), back, {}, progress, done, needs), 0);
    EXPECT_EQ(done.replaced, 1) << text;
  }
}

// The text holds signs that look like the marks of the file, a real tab, and one with two slashes
// as if it were already escaped. All of it must come back letter for letter in both ways of
// writing.
TEST(Translate, SignsOfTheDocumentAreNoneOfTheFile) {
  const istr said = u"<BR/> and\t<TAB/> or <BR//>";
  std::vector<TransStory> stories(1), back;
  stories[0].paras.push_back({.id = 5});
  stories[0].paras[0].runs.push_back({.text = said});
  for (const char* style : {kTransXML, kTransText}) {
    std::string text;
    back.clear();
    ASSERT_EQ(transWrite(vnkStyleFind(style), {"a.pdf", 1, {"Helvetica"}}, stories, text), 0) << vnkErrorMessage();
    ASSERT_EQ(transRead(text, vnkStyleFind(kTransText), "a", back), 0) << vnkErrorMessage() << text;
    EXPECT_EQ(back.back().paras.at(0).GetText(), said) << text;
  }
}

TEST(Translate, MarkupGoesOnAsLongAsLettersLookAlike) {
  // Each entry gives a section and the tag that it writes, parted by the first colon. Every
  // section ends with the same sign, so the order of opening shows what is being closed.
  std::string style = "VELNO PREFS\nOWNER:DOVRA\nVERSION:4\n\n";
  for (const char* name : {"PARA MARKUP:P", "FONT MARKUP:[FONTNAME]", "BOLD MARKUP:B", "COLOUR:[COLOUR]", "COLOUR_ID:C",
                           "TEXT SCALE MARKUP:[TEXTSCALE]", "UNDERLINE MARKUP:U"}) {
    const std::string text = name;
    const std::size_t colon = text.find(':');
    style += "[" + text.substr(0, colon) + "]\nStart =<" + text.substr(colon + 1) + ">;\nEnd =</>;\n[-- END --]\n";
  }
  const struct {
    std::vector<TransRun> runs;
    const char* written;
  } cases[] = {
      {{{.text = u"a ", .seen = {.family = "F"}},
        {.text = u"b", .seen = {.family = "F", .bold = true}},
        {.text = u" c", .seen = {.family = "F"}},
        {.text = u"d", .seen = {.family = "F", .colour = {1, 0, 0}}}},
       "<P><F>a <B>b </>c<ff0000><C>d</></></></>"},
      {{{.text = u"a", .seen = {.family = "F", .bold = true}}, {.text = u"b", .seen = {.family = "G", .bold = true}}},
       "<P><F><B>a</></><G><B>b</></></>"},
      {{{.text = u"a", .seen = {.family = "F", .underline = true}}, {.text = u" b", .seen = {.family = "F"}}},
       "<P><F><U>a</> b</></>"},
      {{{.text = u"a", .seen = {.family = "F", .scale = 0.5}}, {.text = u"b", .seen = {.family = "F"}}},
       "<P><F><50>a</><100>b</></></>"},
  };
  for (const auto& each : cases) {
    std::vector<TransStory> stories(1);
    stories[0].paras.push_back({.id = 5, .runs = each.runs});
    std::string text;
    ASSERT_EQ(transWrite(style, {"a.pdf", 1, {}}, stories, text), 0) << vnkErrorMessage();
    // The file starts with three bytes ahead of the markup, which are not compared.
    EXPECT_EQ(text.substr(3), each.written);
  }
}

TEST(Translate, MarkedBoxesGoOutInTheirOrder) {
  EditedPage edited(PdfBuilder::Page("BT /F 10 Tf 10 85 Td (First text) Tj 0 -65 Td (Second text) Tj ET", kFonts));
  // A click at 22 hits the second text, whose base line is at 20, and one at 87 hits the first at
  // 85.
  const auto toggle = [&](double y) { EXPECT_EQ(vnkPageToggleMark(edited.page(), {20, y}), 0) << vnkErrorMessage(); };
  const auto marked = [&] {
    std::vector<TransStory> stories;
    VNKProgress progress;
    EXPECT_EQ(dkTranslateExport(edited.doc(), {.markedOnly = true}, progress, stories), 0);
    istr text;
    for (const TransStory& story : stories) text += story.paras[0].GetText() + u"|";
    return text;
  };
  EXPECT_EQ(marked(), u"");
  // The lower text is marked first and must be written first, so the order is that of the marks
  // and not that of the page. It has to last through saving as well.
  toggle(22);
  toggle(87);
  EXPECT_EQ(marked(), u"Second text|First text|");
  edited.SaveAndReopen(false);
  EXPECT_EQ(marked(), u"Second text|First text|");
  EXPECT_EQ(vnkPageGetMarked(edited.page()).size(), 2U);
  // A second click on the same box takes its mark away, which leaves one mark for the removal
  // below to count.
  toggle(22);
  EXPECT_EQ(marked(), u"First text|");
  int count = 0;
  EXPECT_EQ(vnkDocRemoveMarks(edited.doc(), nullptr, count), 0);
  EXPECT_EQ(count, 1);
  EXPECT_EQ(marked(), u"");
}

// The second label stands on its button.
TEST(Translate, LabelsKeepOffTheirFields) {
  EditedPage edited(PdfBuilder::Page("BT /F 10 Tf 10 80 Td (Name) Tj 0 -40 Td (Send) Tj ET", kFonts));
  DKArray* fields = dkArrayCreate(edited.doc(), edited.doc()->pool, 2);
  // A rectangle gives top, left, bottom and right. The first field begins at 40, to the right of
  // "Name", and the second lies around "Send" and ends at 38.
  for (const Rect& rect : {Rect{95, 40, 75, 100}, Rect{55, 8, 35, 38}}) {
    DKDict* field = dkDictCreate(edited.doc(), edited.doc()->pool);
    dkDictPut(field, DKN.Subtype, DKObj(DKN.Widget));
    dkDictPut(field, DKN.Rect, DKObj(dkRectToArray(edited.doc(), rect)));
    dkArrayAppend(fields, DKObj(field));
  }
  dkDictPut(edited.page()->dict, DKN.Annots, DKObj(fields));
  std::vector<TransStory> stories = read(edited.doc());
  for (TransStory& story : stories)
    for (TransPara& para : story.paras) para.runs = {{.text = para.GetText() == u"Name" ? u"Nombre" : u"Senden"}};
  VNKProgress progress;
  TransDone done;
  // At full size "Nombre" would be about 35.6 wide and reach from 10 to nearly 46, and "Senden"
  // would end near 44.5. Both run too far, so fitting has to bring them back.
  ASSERT_EQ(dkTranslateImport(edited.doc(), stories, {.fitting = kTransFitting}, progress, done), 0);
  ASSERT_EQ(done.replaced, 2);
  for (const DKVisual* each = edited.root()->first; each; each = each->next) {
    if (each->kind == DKVisualKind::Text) {
      // The label above 60 is the one beside its field and has to end before 40. The other stays
      // within its button.
      EXPECT_LT(each->bbox.right, each->bbox.bottom > 60 ? 40 : 38);
    }
  }
}

TEST(Translate, PagesAreFlipped) {
  EditedPage edited(PdfBuilder::Page("1 0 0 rg 0 0 20 20 re f 0 g BT /F 10 Tf 10 85 Td (First text) Tj ET", kFonts));
  const double width = edited.page()->cropBox.width();
  // The page is drawn before the flip, to be compared with the page that has been flipped twice.
  const DrawnPage before(edited.doc(), 2);
  ASSERT_EQ(vnkPageFlip(edited.page()), 0) << vnkErrorMessage();
  // Both points lie in the red square, which was at the lower left and is now at the lower right.
  EXPECT_EQ(edited.Colour(width - 10, 10), DrawnPage(edited.doc(), 2).At(width - 5, 5));
  EXPECT_EQ(textOf(edited.page()), u"First text|") << "it can still be read";
  for (const DKVisual* each = dkPageGetContent(edited.page())->root->first; each; each = each->next) {
    if (each->kind != DKVisualKind::Text) continue;
    // The text began 10 points from the left edge, so now it ends 10 points from the right one.
    EXPECT_NEAR(each->bbox.right, width - 10, 0.01) << "it ends at the margin";
  }
  ASSERT_EQ(vnkPageFlip(edited.page()), 0);
  EXPECT_LE(before.Difference(DrawnPage(edited.doc(), 2)), 3);
}

// A picture that lies on its side in the file stands upright for all that.
TEST(Translate, FlippedPicturesLeanTheOtherWay) {
  // The first picture is turned by about 30 degrees, the second by a right angle.
  const EditedPage edited(PdfBuilder::Page(
      "q 26 15 -10 17.32 40 30 cm BI /W 1 /H 1 /BPC 8 /CS /G ID 0 EI Q q 0 20 -20 0 150 40 cm BI /W 1 /H 1 /BPC 8 /CS "
      "/G ID 0 EI Q"));
  ASSERT_EQ(vnkPageFlip(edited.page()), 0) << vnkErrorMessage();
  std::vector<DKMatrix> places;
  const DKGroup* root = edited.root();
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
    if (each->kind == DKVisualKind::Image) places.push_back(static_cast<const DKImage*>(each)->matrix);
  ASSERT_EQ(places.size(), 2u);
  EXPECT_NEAR(places[0].a, 26, 0.1);
  // The slope of the first changes its sign. The second keeps +20, for turning it the other way
  // would stand it on its head.
  EXPECT_NEAR(places[0].b, -15, 0.1);
  EXPECT_NEAR(places[1].b, 20, 0.01);
}

// A line of the left column comes close to the right one, and seems to go on there when the page is flipped.
TEST(Translate, FlippedColumnsComeBack) {
  // Four of the lines are shared by nothing but their first three: the left column then has a long
  // line that nearly touches the right column, which starts at 108.
  const std::string lines = "(Some words in a line) Tj T* (and a few more here) Tj T* (and again some words) Tj T* ";
  EditedPage edited(PdfBuilder::Page("BT /F 8 Tf 9 TL 10 90 Td " + lines +
                                         "(that fill whole columns of it) Tj T* (more words) Tj ET BT 108 90 Td " +
                                         lines + "(short) Tj T* (it goes on as before) Tj T* (till the end) Tj ET",
                                     kFonts));
  const DrawnPage before(edited.doc(), 2);
  // The page is saved and read again after each flip, so the second one has to find the columns
  // from the file and not from what the first one remembered.
  for (int i = 0; i < 2; ++i) {
    ASSERT_EQ(vnkPageFlip(edited.page()), 0) << vnkErrorMessage();
    edited.SaveAndReopen(false);
  }
  EXPECT_LE(before.Difference(DrawnPage(edited.doc(), 2)), 3);
}

// The line below "second" is a drawing that belongs to it.
TEST(Translate, FlippedLinesOfSeveralPiecesReadOn) {
  // The drawn line runs from 32 to 66, just below the second of three pieces. The pieces must keep
  // their order when the page is flipped, and a drawing between them must not part the line.
  for (const char* line : {"", "32 83 m 66 83 l S "}) {
    EditedPage edited(PdfBuilder::Page(std::string(line) + "BT /F 10 Tf 10 85 Td (First ) Tj /B 10 Tf (second ) Tj "
                                                           "/F 10 Tf (third) Tj ET",
                                       kFonts));
    ASSERT_EQ(vnkPageFlip(edited.page()), 0) << vnkErrorMessage();
    EXPECT_EQ(textOf(edited.page()), u"First second third|") << line;
  }
}

// As browsers print them: each underline is cut to the page, and each cell has lines of its own, which are mirrored.
TEST(Translate, FlippedUnderlinesGoWithTheirWordsAndCellsKeepTheirLines) {
  const EditedPage edited(PdfBuilder::Page(
      "BT /F 10 Tf 10 85 Td (See our site for more) Tj ET q 0 0 200 100 re W n 1 0 0 rg 29 82 30 1 re f Q "
      "BT /F 10 Tf 12 42 Td (Bread) Tj 30 0 Td (1.20) Tj -30 -14 Td (Milk) Tj 30 0 Td (0.90) Tj ET 0 0 1 rg "
      "10 25 1 28 re f 39 39 1 14 re f 39 25 1 14 re f 66 25 1 28 re f 10 53 57 1 re f 10 39 57 1 re f 10 25 57 1 re f",
      kFonts));
  ASSERT_EQ(vnkPageFlip(edited.page()), 0) << vnkErrorMessage();
  // The first line is about 95 wide and starts at 10. When it ends 10 before the right edge, it
  // has moved by width - 20 - 95, which is 85 on a page of 200.
  const double width = edited.page()->cropBox.width(), moved = width - 20 - 95;  // of the first line
  // The underline is shifted with its word: its middle goes from 44 to 129. If it were mirrored
  // like the lines of the cells, it would lie between 141 and 171, and this point would miss it.
  EXPECT_EQ(edited.Colour(44 + moved, 82), "FF0000");
  // These are the middles of the three upright lines, each one point wide. They are looked for at
  // the same distance from the other edge.
  for (const double x : {10.5, 39.5, 66.5}) EXPECT_EQ(edited.Colour(width - x, 32), "0000FF") << x;
}

// What stands above and below the line of a fraction goes with the text beside it.
TEST(Translate, FlippedFractionsStayWhole) {
  EditedPage edited(
      PdfBuilder::Page("BT /F 10 Tf 10 50 Td (so that 8 + ) Tj /F 8 Tf 1 0 0 1 58 55 Tm (7) Tj 1 0 0 1 58 43 Tm (9) Tj "
                       "/F 10 Tf 1 0 0 1 65 50 Tm (is less than 9) Tj ET",
                       kFonts));
  // The left edges come in the order of the page, so the same place in both lists means the same
  // piece.
  const auto places = [&] {
    std::vector<double> left;
    for (const DKVisual* each = edited.root()->first; each; each = each->next)
      if (each->kind == DKVisualKind::Text) left.push_back(each->bbox.left);
    return left;
  };
  const std::vector<double> before = places();
  ASSERT_EQ(vnkPageFlip(edited.page()), 0) << vnkErrorMessage();
  const std::vector<double> after = places();
  ASSERT_EQ(after.size(), before.size());
  // Distances from the first piece are compared, since the whole line may move but its parts may
  // not move against each other.
  for (std::size_t i = 1; i < after.size(); ++i) EXPECT_NEAR(after[i] - after[0], before[i] - before[0], 0.1) << i;
}

// Though they are one text in the file.
TEST(Translate, FlippedCellsAndPageNumbersChangeSides) {
  for (const char* row : {"One               7", "One . . . . . . . . 7"}) {
    EditedPage edited(PdfBuilder::Page("BT /F 10 Tf 10 85 Td (" + std::string(row) + ") Tj ET", kFonts));
    ASSERT_EQ(vnkPageFlip(edited.page()), 0) << vnkErrorMessage();
    const istr text = textOf(edited.page());
    // The number stood last and must be read first after the flip, for a wide gap as well as for
    // dots.
    EXPECT_LT(text.find(u'7'), text.find(u"One")) << row;
  }
}

TEST(Translate, TextFromTheRightBeginsThere) {
  EditedPage edited(
      PdfBuilder::Page("BT /F 10 Tf 10 85 Td (One text that is long.) Tj 0 -12 Td (And more.) Tj ET", kFonts));
  std::vector<TransStory> stories = read(edited.doc());
  // Every paragraph gets the same Hebrew words. How many there are is left open, so the count
  // below needs just one.
  for (TransPara& para : stories[0].paras) para.runs = {{.text = u"אבגד הוזח."}};
  EXPECT_GE(put(edited.doc(), stories).replaced, 1);
  edited.SaveAndReopen(false);
  std::vector<DKTLStory*> now;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), now), 0);
  // The document was reopened, so the direction is told from the page alone.
  EXPECT_TRUE(dkTLGalleyIsFromRight(now[0]->galleys[0]));
}

// A paragraph that goes on there is translated where it begins.
TEST(Translate, OnlyTheTranslatedPageIsReadFromTheRight) {
  // Seven lines are made: the first, five in the middle that are always the same, and the last.
  const auto page = [](const std::string& first, const std::string& last) {
    std::string text = "BT /F 10 Tf 12 TL 10 85 Td (" + first + ") Tj T* ";
    for (int i = 0; i < 5; ++i) text += "(and it goes on with some more words) Tj T* ";
    return text + "(" + last + ") Tj ET";
  };
  PdfBuilder pdf =
      PdfBuilder::Page(page("The text of a page begins with this", "until the sheet is full at last, and"), kFonts);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 100]>>");
  // The page has to become object 5 and its text object 6, as the list of pages and the page
  // itself refer to them by these numbers. So the two lines cannot change places.
  pdf.Add("<</Type/Page/Parent 2 0 R/Contents 6 0 R/Resources<<" + std::string(kFonts) + ">>>>");
  pdf.AddStream("", page("another one has all the rest of that", "which ends here."));
  const EditedPage edited(pdf);
  const istr second = textOf(edited.page(1));
  std::vector<TransStory> stories;
  VNKProgress progress;
  // Only the first page is asked for. Its last line ends with "and", so the paragraph runs on to
  // the second page, which is not exported for itself.
  ASSERT_EQ(dkTranslateExport(edited.doc(), {.first = 0, .last = 0}, progress, stories), 0);
  ASSERT_EQ(stories.size(), 1U);
  for (TransPara& para : stories[0].paras) para.runs = {{.text = u"אבגד הוזח טיכלמ נסעפצק."}};
  const TransDone done = put(edited.doc(), stories);
  EXPECT_EQ(done.broken, 0);
  EXPECT_EQ(done.replaced, static_cast<int>(stories[0].paras.size()));
  for (const int i : {0, 1}) {
    std::vector<DKTLStory*> now;
    ASSERT_EQ(vnkPageBeginEdit(edited.page(i), now), 0);
    // Each page must have one story with one galley of its own. If the two were still joined, the
    // second would turn to the right with the first.
    ASSERT_EQ(now.size(), 1U);
    EXPECT_EQ(now[0]->galleys.size(), 1U);
    EXPECT_EQ(dkTLGalleyIsFromRight(now[0]->galleys[0]), i == 0);
  }
  EXPECT_TRUE(textOf(edited.page(1)).starts_with(u"another one")) << istrtoUTF8(second);
}

TEST(Translate, TextFromTheRightKeepsItsIndents) {
  const EditedPage edited(PdfBuilder::Page(
      "BT /F 10 Tf 10 85 Td (One text that hangs) Tj 20 -12 Td (behind its first) Tj 0 -12 Td (line, as in lists.) Tj "
      "ET",
      kFonts));
  std::vector<TransStory> stories = read(edited.doc());
  ASSERT_EQ(stories[0].paras.size(), 1U);
  // The text is long enough for two lines at least, as an indent cannot be seen in one.
  stories[0].paras[0].runs = {{.text = u"אבגד הוזח טיכלמ נסעפצק רשת אבגדה וזחטי כלמנס עפצקר שתאב גדהוז חטיכל"}};
  EXPECT_EQ(put(edited.doc(), stories).replaced, 1);
  std::vector<DKTLStory*> now;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), now), 0);
  ASSERT_GE(now[0]->lines.size(), 2U);
  // The first line started at 10 and the others at 30. The difference of 20 has to be there still,
  // with its sign.
  EXPECT_NEAR(now[0]->lines[1].x - now[0]->lines[0].x, 20, 0.1);
}

// Dots that lead to a page number lead to the left then.
TEST(Translate, TextFromTheRightKeepsItsLeaders) {
  const EditedPage edited(PdfBuilder::Page(
      "BT /F 10 Tf 10 85 Td (First one . . . . . . . . . 2) Tj 0 -12 Td (Another . . . . . . . . . . . 3) Tj ET",
      kFonts));
  std::vector<TransStory> stories = read(edited.doc());
  // The dots are read as a tab, so a translator has one sign to keep and not a row of them.
  ASSERT_NE(stories[0].paras[0].GetText().find(u'\t'), istr::npos);
  for (TransPara& para : stories[0].paras) para.runs = {{.text = u"אבגד\t2"}};
  EXPECT_EQ(put(edited.doc(), stories).replaced, 2);
  int dots = 0;
  for (const DKVisual* each = dkPageGetContent(edited.page())->root->first; each; each = each->next)
    if (each->kind == DKVisualKind::Text)
      dots = std::max(dots, static_cast<int>(dkTextGetCodeCount(static_cast<const DKText*>(each))));
  EXPECT_GT(dots, 6);
}

TEST(Translate, BrokenFilesAreRefused) {
  const struct {
    // Just the beginning of the message is compared, since the parser adds its own details after
    // "XML Parse Error: ".
    const char *text, *message;
  } cases[] = {{"", "Invalid Translation file"},
               {"1D00D1 text", "Missing font table in translation file"},
               {"<DOC><STORY><P id='1'>a</STORY>", "XML Parse Error: "},
               {"no markup", "This file is no translation."},
               {"%PDF-1.7 <<>>", "This file is no translation."},
               {"<html><p>a</p></html>", "This file has no paragraphs"}};
  for (const auto& each : cases) {
    std::vector<TransStory> stories;
    EXPECT_NE(transRead(each.text, vnkStyleFind(kTransText), "a.xml", stories), 0) << each.text;
    EXPECT_TRUE(vnkErrorMessage().starts_with(each.message)) << vnkErrorMessage();
  }
  std::vector<TransStory> stories;
  std::string deep = "<DOC><STORY>";
  // Thousands of elements lie in each other and none is closed. The result does not matter, only
  // that reading comes to an end without running out of stack.
  for (int i = 0; i < 5000; ++i) deep += "<UL><LI id=\"7\">";
  transRead(deep, {}, "a", stories);  // ends
}

// The link has no target, as these tests ask just where it lies. It becomes an object of the
// document before the page refers to it.
static void addLink(const EditedPage& edited, const Rect& box) {
  DKDoc* doc = edited.doc();
  DKDict* link = dkDictCreate(doc, doc->pool);
  dkDictPut(link, DKN.Subtype, DKObj(DKN.Link));
  dkDictPut(link, DKN.Rect, DKObj(dkRectToArray(doc, box)));
  dkDocAddObj(doc, DKObj(link));
  dkPageAddAnnot(edited.page(), link);
}

TEST(Translate, LinksGoWithTheirWords) {
  PdfBuilder pdf = letter();
  EditedPage edited(pdf);
  // In spite of its name, this is the place of the word "saw", which gives the box for the link.
  const DKTLSelection red = [&] {
    std::vector<DKTLStory*> stories;
    EXPECT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
    return findWords(stories, u"saw");
  }();
  addLink(edited, rectFromQuad(dkTLSelectionGetBBoxes(red).front().quad));
  DKDoc* doc = edited.doc();
  std::vector<TransStory> stories = read(doc);
  std::vector<TransRun>& runs = stories[0].paras[0].runs;
  // The link makes "saw" a run of its own, though its letters look like those around it. So its
  // look is what carries the link.
  const auto linked = std::ranges::find_if(runs, [](const TransRun& run) { return run.text == u"saw"; });
  ASSERT_NE(linked, runs.end());
  // The run is made before the list is overwritten, because the iterator points into that list. It
  // stands at another place in the new sentence, and the link has to follow it there.
  const TransRun run{.text = u"Vimos", .look = linked->look};
  runs = {{.text = u"La casa que nosotros "}, run, {.text = u" ayer"}};
  EXPECT_EQ(put(doc, stories).replaced, 1);
  std::vector<DKTLStory*> now;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), now), 0);
  const std::vector<DKTLUnder> under = dkTLGetUnder(*findWords(now, u"Vimos").story);
  ASSERT_EQ(under.size(), 1U);
  EXPECT_EQ(under[0].text, u"Vimos");
}

// Only one of them was translated.
TEST(Translate, LinksGoOnInTheNextParagraph) {
  const EditedPage edited(PdfBuilder::Page(
      "BT /F 10 Tf 10 85 Td (Red houses have blue) Tj 0 -12 Td (doors.) Tj 10 -12 Td (Green ones have) Tj "
      "-10 -12 Td (no doors at all.) Tj ET",
      kFonts));
  // The box reaches from 59 to 82. Of the base lines at 85, 73, 61 and 49 it covers the middle
  // two, which are the end of the first paragraph and the beginning of the second.
  addLink(edited, {82, 8, 59, 95});
  std::vector<TransStory> stories = read(edited.doc());
  ASSERT_EQ(stories[0].paras.size(), 2U);
  ASSERT_EQ(stories[0].paras[0].runs.back().text, u"doors.");
  // The link has to stay in one piece, over the new word and over the words of the paragraph that
  // was not touched.
  stories[0].paras[0].runs.back().text = u"puertas.";
  EXPECT_EQ(put(edited.doc(), stories).replaced, 1);
  std::vector<DKTLStory*> now;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), now), 0);
  istr under;
  for (const DKTLUnder& each : dkTLGetUnder(*now[0])) under += each.text + u'|';
  EXPECT_EQ(under, u"puertas.\nGreen ones have|");
}

TEST(Translate, ReadsWhatTranslatorsWrite) {
  std::vector<TransRun> runs;
  // The seven runs are "a", the break, "b ", "c ", "d", "e" and the last letter. A break becomes
  // the line separator U+2028 in a run of its own.
  ASSERT_TRUE(
      transReadHTML("a<br>b <strong>c <em>d</em></strong><span class='7' style='color:#ff0000;font-size:12pt'>e"
                    "</span>&eacute;",
                    runs));
  ASSERT_EQ(runs.size(), 7U);
  EXPECT_EQ(runs[1].text, u"\u2028");
  // Looks add up from the outer tag to the inner one, and what no tag asks for stays unset, so it
  // does not override the look of the paragraph.
  EXPECT_TRUE(runs[3].wish->format.bold.value_or(false) && !runs[3].wish->format.italic);
  EXPECT_TRUE(runs[4].wish->format.bold.value_or(false) && runs[4].wish->format.italic.value_or(false));
  // The class is the number of a look of the document, and the style asks for changes on top of
  // it. Both are kept side by side.
  EXPECT_EQ(runs[5].look, 7);
  EXPECT_EQ(runs[5].wish->format.size, 12);
  EXPECT_EQ(runs[5].wish->colour->r, 1);
  EXPECT_EQ(runs[6].text, u"é");
  // An open tag at the end means that the rest was cut off, so the whole reply is refused.
  EXPECT_FALSE(transReadHTML("<b>a", runs)) << "half a reply";
}

TEST(Translate, ParagraphsStandAsTranslatorsWantThem) {
  const struct {
    const char* value;
    DKTLAlign align;
    // Plain "justify" leaves the last line at the left, and a word behind it says otherwise.
    // Capitals do not matter, and an unknown value such as "middle" counts as left.
    DKTLLastLine lastLine;
  } cases[] = {{"center", DKTLAlign::Centre, DKTLLastLine::Left},
               {"justify", DKTLAlign::Justify, DKTLLastLine::Left},
               {"JustifyAll", DKTLAlign::Justify, DKTLLastLine::Fill},
               {"justifyRight", DKTLAlign::Justify, DKTLLastLine::Right},
               {"middle", DKTLAlign::Left, DKTLLastLine::Left}};
  for (const auto& each : cases) {
    TransPara para;
    const auto root = ezxml_parse_str("<p style='text-align:" + std::string(each.value) + "'>a</p>");
    transReadElement(*root, para);
    ASSERT_TRUE(para.align) << each.value;
    EXPECT_EQ(para.align->align, each.align) << each.value;
    EXPECT_EQ(para.align->lastLine, each.lastLine) << each.value;
    // The name that is written for an alignment has to be read as the same alignment. The
    // paragraph is emptied before, so that the old value cannot pass for the new one.
    const std::string_view name = transAlignGetName(*para.align);
    para = {};
    const auto again = ezxml_parse_str("<p style='text-align:" + std::string(name) + "'>a</p>");
    transReadElement(*again, para);
    EXPECT_TRUE(para.align && para.align->align == each.align && para.align->lastLine == each.lastLine) << name;
  }
}

TEST(Translate, RawSignsStayInTheirFont) {
  const EditedPage edited(letter());
  std::vector<TransStory> stories = read(edited.doc());
  std::vector<TransRun> runs;
  // The first run has two Hebrew letters that Helvetica lacks, and the second has one that is
  // marked as raw.
  ASSERT_TRUE(transReadHTML("Now \u05D0\u05D1 <span style='israwchars:1'>\u05D2</span>", runs));
  EXPECT_FALSE(runs[0].seen.isRaw);
  ASSERT_TRUE(runs[1].seen.isRaw);
  stories[0].paras[0].runs = runs;
  TransDone done;
  std::vector<DKFontNeed> needs;
  VNKProgress progress;
  // The check lists the letters for which another font is needed, without changing the document.
  // The raw letter must not be among them.
  ASSERT_EQ(dkTransFlightCheck(edited.doc(), stories, {}, progress, done, needs), 0);
  istr letters;
  for (const DKFontNeed& each : needs) letters += each.letters;
  EXPECT_NE(letters.find(u'\u05D1'), istr::npos);
  EXPECT_EQ(letters.find(u'\u05D2'), istr::npos) << "no other font is looked for";
}
