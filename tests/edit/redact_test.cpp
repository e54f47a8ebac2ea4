// What is redacted is gone, and nothing beside it has moved.
#include <regex>

#include "corvan2/doc/replace/vnkredact.h"
#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/stories.h"
#include "corvan2/flow/textboxes.h"
#include "corvan2/page/vnkpagetext.h"
#include "dkd/content/dkimage.h"
#include "dkd/content/dkimagecodecs.h"
#include "dkd/content/dkimageinfo.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/edit/dkannotredact.h"
#include "dkd/edit/dknewtext.h"
#include "dkd/edit/dkpageredact.h"
#include "dkd/edit/dktledit.h"
#include "dkd/file/dkstream.h"
#include "dkd/font/dkfontcodes.h"
#include "dkd/font/dkfontembed.h"
#include "dkd/font/dkfontencoding.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/font/dkfontnames.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkbookmark.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dkprint.h"
#include "dkd/save/dkredact.h"
#include "dkd/save/dkredactcontent.h"
#include "dkd/save/dksave.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "tests/visual/editedpage.h"

using namespace std::string_literals;

namespace {

// Redacts words, areas, pictures, drawings and annotations on small pages made by PdfBuilder, and
// checks that what was covered is gone while the rest keeps its place and look. Most tests build a
// page, redact by quads with dkPageRedact or by words with vnkDocRedactText, and then read the
// page again, draw it or save it. placesOf turns a word into the quads to redact, readAll gives
// the text that is left, and written gives the saved bytes together with the decoded streams.
// Boxes are drawn over each redacted place, so a test that looks at what lies below takes them off
// first with dkPageRemoveRedactBoxes.
constexpr char kFonts[] = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
const DKRedactStyle kStyle{{0, 0, 0}, {}};

// The text is read anew at each call, so the quads fit the page as it is now. A match that runs
// over several lines can give more than one quad, and a word inside a longer one counts too.
std::vector<Quad> placesOf(DKPage* page, istrview word) {
  const DKPageText text = vnkPageGetText(page);
  std::vector<Quad> places;
  for (const DKTextRange& range : dkPageTextFind(text, {istr(word)})) {
    const std::vector<Quad> quads = dkPageTextGetQuads(text, range);
    places.insert(places.end(), quads.begin(), quads.end());
  }
  return places;
}

std::string readAll(DKPage* page) {
  return istrtoUTF8(vnkPageGetText(page).text);
}

// The page's content as it is written, with the forms that it draws.
std::string written(const EditedPage& edited) {
  const TempFolder folder;
  DKSaveOptions options;
  // A plain cross-reference table is asked for, because objects packed into object streams would
  // need another kind, and searching the file's bytes would then miss their strings.
  options.form = DKSaveOptions::Form::Table;
  std::unique_ptr<DKDoc> doc;
  EXPECT_EQ(dkDocSave(edited.doc(), folder.file("a.pdf"), nullptr, options), 0);
  EXPECT_EQ(dkDocOpen(folder.file("a.pdf"), {}, doc), 0);
  std::string all = readWholeFile(folder.file("a.pdf"));
  // Object 0 is the head of the free list and never holds anything.
  for (std::uint32_t number = 1; number < doc->xref.entries.size(); ++number) {
    DKStreamData data;
    const DKStream* stream = dkDocGetObj(doc.get(), dkRefMake(number, 0)).asStream();
    // Compressed content can't be searched in the raw file, so it is appended decoded. A stream
    // that cannot be decoded adds nothing here, but its raw bytes are already in the result.
    if (stream && dkStreamDecode(stream, data) == 0) all += data.bytes;
  }
  return all;
}

}  // namespace

// The first line is there three times: as it is, shifted by 0.2 points as for a false bold, and
// invisibly in two pieces. Another copy has its word in ActualText as well, and a last one is
// inside a form. Each has to lose the word, or it could still be copied from the page.
TEST(Redact, LettersGoWithAllTheirCopiesAndTheRestStays) {
  PdfBuilder pdf = PdfBuilder::Page(
      "BT /F 10 Tf 10 80 Td (My secret word) Tj 0 -11 Td (secretly here) Tj ET "
      "BT /F 10 Tf 10.2 80 Td (My secret word) Tj ET BT 3 Tr /F 10 Tf 10 80 Td (My) Tj ( secret) Tj ET "
      "/Span<</ActualText(a secret)/MCID 0>>BDC BT 0 Tr /F 10 Tf 10 40 Td (secret) Tj ET EMC /Fm Do",
      std::string(kFonts) + "/XObject<</Fm 5 0 R>>");
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 200 100]/Resources<<" + std::string(kFonts) + ">>",
                "BT /F 10 Tf 10 20 Td (a secret in a form) Tj ET");
  EditedPage edited(pdf);
  const auto leftOf = [&](istrview word) {
    const DKPageText text = vnkPageGetText(edited.page());
    // at() throws if the word is gone, so a lost neighbour fails the test instead of giving a
    // made-up place.
    return text.boxes.at(text.text.find(word)).left;
  };
  // These are measured before anything is redacted. The words behind a removed one must not close
  // up.
  const double word = leftOf(u"word"), form = leftOf(u"in a");
  ASSERT_EQ(dkPageRedact(edited.page(), placesOf(edited.page(), u"secret"), kStyle), 0);
  EXPECT_EQ(readAll(edited.page()).find("secret"), std::string::npos);
  EXPECT_NE(readAll(edited.page()).find("ly here"), std::string::npos);
  EXPECT_NEAR(leftOf(u"word"), word, 0.01);
  EXPECT_NEAR(leftOf(u"in a"), form, 0.01);
  // "My " is about 16 points wide at this size, so "secret" starts near 26 and this point lies in
  // its box.
  EXPECT_EQ(edited.Colour(30, 82), "000000") << "the box";
  EXPECT_EQ(written(edited).find("secret"), std::string::npos) << "in the mark, the copies or the old form";
  // One for the first line with all its copies, one for "secretly", one for the marked word and
  // one in the form.
  EXPECT_EQ(dkPageRemoveRedactBoxes(edited.page()), 4);
  EXPECT_EQ(edited.Colour(30, 82), "FFFFFF");
  edited.SaveAndReopen(false);
}

// On the page all three words hold the name and go. Elsewhere only whole words go: the name
// itself, and the name with an ending that was redacted on a page.
TEST(Redact, NamesGoElsewhereWithTheEndingsThatPagesHave) {
  const EditedPage edited(PdfBuilder::Page("BT /F 10 Tf 10 80 Td (Novak, Novakovi, and Onovak) Tj ET", kFonts));
  ASSERT_EQ(vnkDocRedactText(edited.doc(), {u"Novak"}, kStyle, nullptr).count, 3u);
  // "Novakovi" was on the page and goes. "Novakia" wasn't, so it is another word, and "onovak"
  // stays because something stands before the name.
  istr title = u"Novakovi: Novak's house, Novakia, onovak";
  EXPECT_TRUE(dkTextRedact(edited.doc(), title));
  EXPECT_EQ(istrtoUTF8(title), "XXXX: XXXX's house, Novakia, onovak");
}

// Justified lines get their width from numbers between the strings. Typing in the first line
// pushes words down and sets the second anew, and its words must not slide under the box there.
TEST(Redact, WordsOfJustifiedTextStayBesideTheBoxWhenTheirLineIsSetAnew) {
  // All letters are 0.556 ems wide, and lines 180 points.
  const auto line = [](std::string text) {
    const auto blanks = static_cast<double>(std::ranges::count(text, ' '));
    const double letters = static_cast<double>(text.size()) - blanks;
    // In ems, what is missing to the full line, shared out among its blanks. The first line has 29
    // letters and 9 blanks: 22.5 - 16.124 - 2.502 leaves 3.874, so each blank grows by about 0.43.
    const double more = (180 / 8.0 - 0.556 * letters - 0.278 * blanks) / blanks;
    // Each blank closes its string, is followed by the number and opens the next: "(one )-430(good
    // )". Negative numbers in TJ move to the right. The step ends just behind the new parenthesis,
    // so that the search goes on at the next word.
    for (std::size_t at = 0; (at = text.find(' ', at)) != std::string::npos; at += 2)
      text.insert(at + 1, ")" + std::to_string(-1000 * more) + "("), at = text.find('(', at) - 1;
    return "[(" + text + ")] TJ T* ";
  };
  const EditedPage edited(PdfBuilder::Page("BT /F 8 Tf 12 TL 10 90 Td " +
                                               line("one good hound and a dog had a bone on") +
                                               line("and a good unhoped banana had been dug up") +
                                               line("hung on a head and one bad bag ended on") + "(and ended) Tj ET",
                                           kFonts));
  DKPage* page = edited.page();
  ASSERT_EQ(dkPageRedactArea(page, vnkPageGetText(page), placesOf(page, u"unhoped").at(0), kStyle), 0);
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(page, stories), 0);
  // The caret stands behind "one ".
  DKTLSelection at{stories[0], 4, 4};
  ASSERT_EQ(vnkChangeStory(*stories[0], [&](DKTLStory&) { return dkTLInsertText(at, u"and a good bad dog "); }), 0);
  // The box is asked for after the typing, as it may have moved with its line.
  Rect bar = dkPageGetRedactBoxes(page).at(0)->bbox;
  rectGrow(bar, -1, -1);  // they may touch
  for (const istrview word : {u"banana", u"dug"})
    EXPECT_FALSE(rectOverlap(rectFromQuad(placesOf(page, word).at(0)), bar)) << istrtoUTF8(word);
}

// The word is shown in three ways that are no plain text: by a pattern that fills an area, by a
// soft mask through which a red area is seen, and as a clipping path made of two strings. All of
// them have to be read, found and removed.
TEST(Redact, WordsAreReadWhereverLettersAreSeen) {
  const std::string word = "BT /F 10 Tf 2 2 Td (secret) Tj ET";
  PdfBuilder pdf = PdfBuilder::Page(
      "/Pattern cs /T scn 0 0 100 50 re f q /M gs 1 0 0 rg 0 60 100 40 re f Q "
      "q BT /F 10 Tf 7 Tr 120 20 Td (se) Tj (cret) Tj ET 0 0 200 100 re f Q",
      std::string(kFonts) + "/Pattern<</T 5 0 R>>/ExtGState<</M<</SMask<</S/Alpha/G 6 0 R>>>>>>");
  const std::string own = "/Resources<<" + std::string(kFonts) + ">>";
  // The cell is as large as the filled area, so the pattern shows the word once.
  pdf.AddStream("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 100 50]/XStep 100/YStep 50" + own, word);
  // This is the group of the soft mask. Its matrix lifts the word by 60 points, into the red area.
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 99 99]/Matrix[1 0 0 1 0 60]/Group<</S/Transparency>>" + own, word);
  EditedPage edited(pdf);
  EXPECT_EQ(readAll(edited.page()), "secret secret secret");
  EXPECT_EQ(vnkDocRedactText(edited.doc(), {u"secret"}, kStyle, nullptr).count, 3u);
  EXPECT_EQ(readAll(edited.page()), "");
  EXPECT_EQ(written(edited).find("secret"), std::string::npos);
}

// A tiling pattern usually stays as it is wherever it repeats. Here one cell fills the whole area,
// so the bar in it is seen once and can be taken out.
TEST(Redact, WhatAPatternShowsOnceGoes) {
  PdfBuilder pdf = PdfBuilder::Page("/Pattern cs /T scn 0 0 100 50 re f", "/Pattern<</T 5 0 R>>");
  pdf.AddStream("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 100 50]/XStep 100/YStep 50/Resources<<>>",
                "20 10 4 30 re f");
  const EditedPage edited(pdf);
  ASSERT_EQ(edited.Colour(22, 25), "000000");
  // Rectangles are given as top, left, bottom, right. This one spans 10 to 40 across and 5 to 45
  // up, and the bar, from 20 to 24 and from 10 to 40, lies within it.
  const Quad area = quadFromRect({45, 10, 5, 40});
  ASSERT_EQ(dkPageRedact(edited.page(), {&area, 1}, kStyle), 0);
  EXPECT_EQ(dkPageRemoveRedactBoxes(edited.page()), 1);
  EXPECT_EQ(edited.Colour(22, 25), "FFFFFF");
}

// Every content here reads as one "secret", though the letters are doubled, switched off with a
// layer, without size or width, off the page, one below the other, or parted by a hyphen, a line
// end or a blank that takes no room.
TEST(Redact, WordsGoHoweverTheyAreHiddenOrSpaced) {
  std::string bold = "BT /F 10 Tf ";  // each letter twice, a little apart
  // The left edges follow Helvetica's widths at 10 points: s takes 5, so e starts at 25, and c
  // starts 5.56 further on.
  for (const auto& [letter, left] :
       {std::pair('s', 20.0), {'e', 25.0}, {'c', 30.56}, {'r', 35.56}, {'e', 38.89}, {'t', 44.45}})
    for (const double apart : {0.0, 0.3})
      bold += "1 0 0 1 " + std::to_string(left + apart) + " 50 Tm (" + letter + ") Tj ";
  bold += "ET";
  // In the last one, 500 moves back by 5 points, the blank goes forward by 2.78 and -222 by 2.22.
  // These add up to nothing, so "ret" touches "sec" although a blank was drawn between them.
  for (const char* content :
       {bold.c_str(), "/OC /L BDC BT /F 10 Tf 20 50 Td (secret) Tj ET EMC", "BT /F 0 Tf 20 50 Td (secret) Tj ET",
        "BT /F 10 Tf 0 Tz 20 50 Td (secret) Tj ET", "BT /F 10 Tf 900 900 Td (secret) Tj ET",
        "BT /F 10 Tf 12 TL 50 90 Td (s) Tj (e) ' (c) ' (r) ' (e) ' (t) ' ET",
        "BT /F 10 Tf 10 40 Td (The left column's sec-) Tj 110 40 Td (ret of the right one) Tj ET",
        "BT /F 10 Tf 10 80 Td (ask me@sec) Tj 0 -12 Td (ret.org) Tj ET",
        "BT /F 10 Tf 10 50 Td [(sec) 500 ( ) -222 (ret)] TJ ET"}) {
    PdfBuilder pdf = PdfBuilder::Page(content, std::string(kFonts) + "/Properties<</L 5 0 R>>");
    // The layer is object 5 and is off from the start. The contents without a mark for it don't
    // care.
    pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[5 0 R]/D<</OFF[5 0 R]>>>>>>");
    pdf.Add("<</Type/OCG/Name(layer)>>");
    const EditedPage edited(pdf);
    EXPECT_EQ(vnkDocRedactText(edited.doc(), {u"secret"}, kStyle, nullptr).count, 1u) << content;
    const std::string all = written(edited);
    // The parts are searched for one by one, since the whole word is nowhere in one piece in most
    // of these contents. "(s)" is for those that draw single letters.
    for (const char* part : {"sec", "ret", "(s)"}) EXPECT_EQ(all.find(part), std::string::npos) << content;
  }
}

// What people read in one go is one word, on a seal as in a line.
TEST(Redact, WordsGoWhoseLettersWerePlacedOneByOne) {
  // The letters stand on a circle around (90, 40), as on a seal. Their widths below are in points,
  // for Helvetica at 10.
  constexpr double kRadius = 30;
  const std::pair<char, double> letters[] = {{'s', 5}, {'e', 5.56}, {'c', 5}, {'r', 3.33}, {'e', 5.56}, {'t', 2.78}};
  std::string seal, mirrored, backwards;
  double way = 0;
  for (const auto& [letter, width] : letters) {
    // The angle is measured to the left from the top of the circle and belongs to the middle of
    // the letter. The first, 5 wide, is at 1 - 2.5 / 30, about 0.917 radians, and the others
    // follow clockwise.
    const double angle = 1 - (way + width / 2) / kRadius, x = std::sin(angle), y = std::cos(angle);
    const auto place = [&, shown = letter](std::initializer_list<double> matrix) {
      std::string text;
      for (const double each : matrix) text += std::to_string(each) + " ";
      return text + "Tm (" + shown + ") Tj ";
    };
    // The matrix turns the letter by its angle. The last two numbers go from its middle on the
    // circle back by half its width along the baseline, since text starts at its left end.
    const std::string turned = place({y, x, -x, y, 90 - kRadius * x - width / 2 * y, 40 + kRadius * y - width / 2 * x});
    seal += turned;
    // The same places in the opposite order, as the order of drawing says nothing about how people
    // read.
    backwards.insert(0, turned);
    // A mirrored letter runs to the left from its origin. The origin is therefore at its right
    // edge, so that it fills the room from 20 + way to 20 + way + width.
    mirrored += place({-1, 0, 0, 1, 20 + way + width, 50});
    way += width;
  }
  for (const std::string& placed : {seal, backwards, mirrored}) {
    const EditedPage edited(PdfBuilder::Page("BT /F 10 Tf " + placed + "ET", kFonts));
    EXPECT_EQ(vnkDocRedactText(edited.doc(), {u"secret"}, kStyle, nullptr).count, 1u) << placed;
    EXPECT_EQ(readAll(edited.page()), "") << placed;
  }
  // -278 moves by 2.78 points, just as wide as a blank in Helvetica, and people see two words.
  const EditedPage words(PdfBuilder::Page("BT /F 10 Tf 20 50 Td [(sec) -278 (ret)] TJ ET", kFonts));
  EXPECT_EQ(vnkDocRedactText(words.doc(), {u"secret"}, kStyle, nullptr).count, 0u) << "these are two";
}

// Code 98 is a blank of width 0, so "secbret" is drawn as "secret" without any gap. The blank in
// the codes must not part the word.
TEST(Redact, ABlankWithoutWidthPartsNoWord) {
  const EditedPage edited(
      PdfBuilder::Page("BT /F 10 Tf 20 50 Td (secbret) Tj ET",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica/FirstChar 98/LastChar "
                       "116/Encoding<</Differences[98/space]>>/Widths[0 500 500 500 500 500 500 500 "
                       "500 500 500 500 500 500 500 500 500 500 500]>>>>"));
  EXPECT_EQ(vnkDocRedactText(edited.doc(), {u"secret"}, kStyle, nullptr).count, 1u);
  EXPECT_EQ(readAll(edited.page()), "");
}

// Redacting leaves attachments alone, so the word may survive in one. The search of the saved file
// has to report that, and nothing where there is nothing.
TEST(Redact, WhatIsLeftInTheSavedFileIsNamed) {
  for (const bool attached : {false, true}) {
    PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf 10 50 Td (secret) Tj ET", kFonts);
    pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/Names<</EmbeddedFiles<</Names[(a)<</F(a.txt)/EF<</F 5 0 R>>>>]>>>>>>");
    pdf.AddStream("/Type/EmbeddedFile", attached ? "the secret" : "none");
    const EditedPage edited(pdf);
    EXPECT_EQ(vnkDocRedactText(edited.doc(), {u"secret"}, kStyle, nullptr).count, 1u);
    VNKMemoryOutput out;
    std::unique_ptr<DKDoc> saved, before;
    ASSERT_EQ(dkDocWrite(edited.doc(), out, nullptr, {}), 0);
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(out.Take()), {}, saved), 0);
    const VNKRedactedLeft left = vnkFindRedacted(edited.doc(), saved.get());
    EXPECT_EQ(left.attached, attached);
    EXPECT_TRUE(left.pages.empty() && !left.elsewhere);
    // The file as it was before still shows the word on its page. This proves that the search does
    // find it there, and the empty result above means something.
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, before), 0);
    EXPECT_EQ(vnkFindRedacted(edited.doc(), before.get()).pages.size(), 1u) << "as if nothing had been taken out";
  }
}

// A question mark stands for any character, so "hann 4111 1111 1111" fits the pattern too, and so
// does "Card 4111 1111 1111". Stopping at such a match would leave the last four figures. "Johann"
// stays since the match would begin inside it, while "Card" is a whole word and goes with the
// number.
TEST(Redact, AllOfANumberGoesThatFitsAPattern) {
  for (const auto& [content, left] : {std::pair("(Johann 4111 1111 1111 1111 or later)", "Johann or later"),
                                      std::pair("(Card 4111 1111 1111 1111)", "")}) {
    const EditedPage edited(PdfBuilder::Page("BT /F 8 Tf 10 50 Td " + std::string(content) + " Tj ET", kFonts));
    vnkDocRedactText(edited.doc(), {.text = u"???? ???? ???? ????", .wildcards = true}, kStyle, nullptr);
    EXPECT_EQ(readAll(edited.page()), left);
  }
}

// The word is cut by a hyphen at the end of one page and goes on on the next. A page number and a
// header stand between its halves and have to be passed over.
TEST(Redact, WordsGoOnOnTheNextPage) {
  PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf 10 50 Td (by John Fitz-) Tj 80 -40 Td (page 1) Tj ET", kFonts);
  pdf.Replace(2, "<</Type/Pages/Count 2/Kids[3 0 R 5 0 R]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Contents 6 0 R/Resources<<" + std::string(kFonts) + ">>>>");
  pdf.AddStream("", "BT /F 10 Tf 10 90 Td (A header) Tj 0 -40 Td (gerald Smith wrote) Tj ET");
  // Each spelling needs a new copy of the document, as redacting changes it.
  for (const char16_t* name : {u"Fitzgerald", u"john fitzgerald smith", u"Fitz-Gerald"}) {
    EditedPage edited(pdf);
    DKDoc* doc = edited.doc();
    // One match, though it takes letters from two pages.
    EXPECT_EQ(vnkDocRedactText(doc, {name, false, true}, kStyle, nullptr).count, 1u) << istrtoUTF8(name);
    const std::string left = readAll(dkDocGetPage(doc, 0)) + readAll(dkDocGetPage(doc, 1));
    EXPECT_EQ(left.find("Fitz"), std::string::npos) << left;
    EXPECT_EQ(left.find("gerald"), std::string::npos) << left;
    EXPECT_NE(left.find("wrote"), std::string::npos) << left;
  }
}

TEST(Redact, WordsWithAccentsGoOnBothPages) {
  const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>>>";
  PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf 10 50 Td (by M\\374l-) Tj ET", fonts);
  pdf.Replace(2, "<</Type/Pages/Count 2/Kids[3 0 R 5 0 R]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Contents 6 0 R/Resources<<" + fonts + ">>>>");
  pdf.AddStream("", "BT /F 10 Tf 10 50 Td (ler himself) Tj ET");
  const EditedPage edited(pdf);
  EXPECT_EQ(vnkDocRedactText(edited.doc(), {u"M\u00fcller"}, kStyle, nullptr).count, 1u);
  EXPECT_EQ(readAll(edited.page(0)), "by");
  EXPECT_EQ(readAll(edited.page(1)), "himself");
}

// The halves differ in size, 10 and 12 points. A search for either size fits just one half and
// must leave both alone. A size of 0 asks for none and finds the word.
TEST(Redact, WordsOfAnotherFormatStayOnBothPages) {
  PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf 10 50 Td (by Fitz-) Tj ET", kFonts);
  pdf.Replace(2, "<</Type/Pages/Count 2/Kids[3 0 R 5 0 R]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Contents 6 0 R/Resources<<" + std::string(kFonts) + ">>>>");
  pdf.AddStream("", "BT /F 12 Tf 10 50 Td (gerald) Tj ET");
  for (const double size : {10.0, 12.0, 0.0}) {
    const EditedPage edited(pdf);
    const DKTextSearch search{.text = u"Fitzgerald", .format = {.size = size}};
    EXPECT_EQ(vnkDocRedactText(edited.doc(), search, kStyle, nullptr).count, size == 0 ? 1u : 0u) << size;
    EXPECT_EQ(readAll(edited.page(0)), size == 0 ? "by" : "by Fitz-");
    EXPECT_EQ(readAll(edited.page(1)), size == 0 ? "" : "gerald");
  }
}

// The red bar and the blue line are cut where the first place begins and ends, the green figure
// lies wholly within the second and goes. The grey ground below everything tells nothing and
// stays, so it is what shows in the gaps.
TEST(Redact, DrawingsAreCutAtTheEdgeAndPlainAreasStay) {
  EditedPage edited(
      PdfBuilder::Page("0.8 g 0 0 200 100 re f 1 0 0 rg 20 20 100 10 re f 0 0 1 RG 2 w 10 60 m 190 60 l S "
                       "0 1 0 rg 50 80 m 60 95 70 95 80 80 c h f"));
  // The first spans 40 to 60 across and 10 to 70 up, the second 45 to 90 and 75 to 99.
  const Quad places[] = {quadFromRect({70, 40, 10, 60}), quadFromRect({99, 45, 75, 90})};
  ASSERT_EQ(dkPageRedact(edited.page(), places, kStyle), 0);
  EXPECT_EQ(dkPageRemoveRedactBoxes(edited.page()), 2);
  const DrawnPage drawn(edited.doc(), 2);
  EXPECT_EQ(drawn.At(50, 25), "CCCCCC");
  EXPECT_EQ(drawn.At(30, 25), "FF0000");
  EXPECT_EQ(drawn.At(70, 25), "FF0000");
  EXPECT_EQ(drawn.At(50, 60), "CCCCCC");
  // One point outside the place on either side, to show that the line is cut at the edge and not
  // further away.
  EXPECT_EQ(drawn.At(39, 60), "0000FF");
  EXPECT_EQ(drawn.At(61, 60), "0000FF");
  EXPECT_EQ(drawn.At(65, 85), "CCCCCC") << "the whole figure lay in the place";
  edited.SaveAndReopen();
}

// Each picture is drawn large and small from one object. Only the large drawings are redacted, so
// the small ones have to keep the old samples.
TEST(Redact, PicturesLoseTheirSamplesBelowTheBoxOnly) {
  // Red and black rows as plain samples and as a JPEG picture, drawn twice each.
  constexpr int kSize = 64;
  std::string samples;
  // Eight red rows alternate with eight black ones. The length is given to the string because the
  // samples hold zero bytes, which would end it.
  for (int i = 0; i < kSize * kSize; ++i)
    samples += i / kSize % 16 < 8 ? std::string("\xFF\0\0", 3) : std::string(3, '\0');
  std::string jpeg;
  ASSERT_EQ(
      dkJPEGEncode(reinterpret_cast<const std::uint8_t*>(samples.data()), kSize, kSize, VNKPixelKind::RGB, 90, jpeg),
      0);
  PdfBuilder pdf = PdfBuilder::Page(
      "q 64 0 0 64 0 0 cm /A Do Q q 64 0 0 64 100 0 cm /B Do Q q 10 0 0 10 0 80 cm /A Do Q q 10 0 0 10 20 80 cm /B Do "
      "Q",
      "/XObject<</A 5 0 R/B 6 0 R>>");
  const std::string keys = "/Type/XObject/Subtype/Image/Width 64/Height 64/ColorSpace/DeviceRGB/BitsPerComponent 8";
  pdf.AddStream(keys + "/Metadata 1 0 R", samples);
  pdf.AddStream(keys + "/Filter/DCTDecode", jpeg);
  EditedPage edited(pdf);
  const auto pixelsOf = [&](int number) {
    const DKImage* image = dkPageGetImageArray(edited.page(), true).at(static_cast<std::size_t>(number));
    return dkImageLoad(edited.doc(), image, kSize, kSize)->rgb;
  };
  std::vector<std::uint8_t> before[4], after[4];
  for (int i = 0; i < 4; ++i) before[i] = pixelsOf(i);
  // The pictures are 64 points high and their rows count from the top. From 20 to 40 up the page
  // is therefore row 24 to 44, and the columns are 10 to 30.
  const Quad places[] = {quadFromRect({40, 10, 20, 30}), quadFromRect({40, 110, 20, 130})};
  ASSERT_EQ(dkPageRedact(edited.page(), places, kStyle), 0);
  for (int i = 0; i < 4; ++i) after[i] = pixelsOf(i);
  const auto at = [](int x, int y) { return static_cast<std::size_t>(3 * (y * kSize + x)); };
  for (const int i : {0, 1}) {
    // Red and black both have no green, so a high second sample can only be the new white.
    EXPECT_GT(after[i][at(20, 30) + 1], 230) << "white now";
    EXPECT_GT(after[i][at(11, 25) + 1], 200) << "up to the edge";
    const int far = i == 0 ? 1 : 16;  // JPEG blocks with their colours, which two blocks share
    for (const auto& [x, y] :
         {std::pair{10 - far, 30}, std::pair{30 + far, 30}, std::pair{20, 24 - far}, std::pair{20, 44 + far}})
      for (int c = 0; c < 3; ++c)
        EXPECT_EQ(after[i][at(x, y) + c], before[i][at(x, y) + c]) << i << " " << x << " " << y;
  }
  // The object is shared with the first drawing. Changing it in place would blank a part of this
  // one too.
  EXPECT_EQ(after[2], before[2]) << "another place that draws the same";
  EXPECT_EQ(after[3], before[3]);
  edited.SaveAndReopen();
}

// One picture is drawn twice, and a different part of it is redacted each time. Were both to share
// the result, each would lose both parts.
TEST(Redact, APictureDrawnTwiceLosesWhatLiesBelowEachBox) {
  PdfBuilder pdf = PdfBuilder::Page("0 0 1 rg 0 0 200 100 re f q 80 0 0 80 0 0 cm /I Do Q q 80 0 0 80 100 0 cm /I Do Q",
                                    "/XObject<</I 5 0 R>>");
  const std::string keys = "/Type/XObject/Subtype/Image/Width 8/Height 8/BitsPerComponent 8/ColorSpace/DeviceGray";
  pdf.AddStream(keys + "/SMask 6 0 R", std::string(64, '\xFF'));  // only its mask tells what it shows
  pdf.AddStream(keys, std::string(64, '\xFF'));
  const EditedPage edited(pdf);
  // The lower quarter of the left one and the upper quarter of the right one.
  const Quad places[] = {quadFromRect({20, 0, 0, 80}), quadFromRect({80, 100, 60, 180})};
  ASSERT_EQ(dkPageRedact(edited.page(), places, kStyle), 0);
  EXPECT_EQ(dkPageRemoveRedactBoxes(edited.page()), 2);
  // The samples are white already, so white ones in their place would not show. The mask has to be
  // cleared as well, and then the blue ground is seen.
  EXPECT_EQ(edited.Colour(40, 10), "0000FF");
  EXPECT_EQ(edited.Colour(40, 70), "FFFFFF");
  EXPECT_EQ(edited.Colour(140, 10), "FFFFFF");
  EXPECT_EQ(edited.Colour(140, 70), "0000FF");
}

// The word is on the page, in a comment with a drawn look of its own, and in a bookmark. Redacting
// the page deals with what lies below the quads, and dkDocRedactElsewhere with the rest, once
// dkDocAddRedaction has told which word.
TEST(Redact, CommentsFieldsAndLinksLoseTheWordToo) {
  PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf 10 80 Td (secret) Tj ET", kFonts);
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/Outlines<</First 9 0 R/Last 9 0 R>>>>");
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + std::string(kFonts) +
                     ">>/Annots[5 0 R 6 0 R 7 0 R]>>");
  pdf.Add("<</Type/Annot/Subtype/Link/Rect[10 78 38 88]/A<</S/URI/URI(http://x.org/)>>>>");
  pdf.Add("<</Type/Annot/Subtype/FreeText/Rect[100 10 180 30]/Contents(Our Secret)/AP<</N 8 0 R>>>>");
  pdf.Add("<</Type/Annot/Subtype/Link/Rect[10 10 38 20]/A<</S/URI/URI(http://y.org/)>>>>");
  // The look draws the word in two strings, so replacing text within single strings would miss it.
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 80 20]/Resources<<" + std::string(kFonts) + ">>",
                "BT /F 10 Tf 2 5 Td (Our Sec) Tj (ret) Tj ET");
  pdf.Add("<</Title(The secret)/Dest[3 0 R/Fit]>>");
  const EditedPage edited(pdf);
  DKPage* page = edited.page();
  const std::vector<Quad> places = placesOf(page, u"secret");
  ASSERT_EQ(dkPageRedact(page, places, kStyle), 0);
  dkDocAddRedaction(edited.doc(), u"secret", {.wholeWords = true});
  dkDocRedactElsewhere(edited.doc());
  // The link to the other place stays, and so does the comment, which is now the first.
  ASSERT_EQ(dkPageGetAnnotCount(page), 2) << "the link over the word led nowhere else";
  EXPECT_EQ(istrtoUTF8(dkAnnotGetContents(dkPageGetAnnot(page, 0))), "Our XXXX");
  EXPECT_EQ(istrtoUTF8(dkDocGetBookmarks(edited.doc()).at(0).title), "The XXXX");
  const std::string all = written(edited);
  // The look has to be written anew from the changed contents, not only dropped from the comment:
  // the new text is drawn in one string.
  EXPECT_EQ(all.find("(ret)"), std::string::npos) << "in the old look";
  EXPECT_NE(all.find("(Our XXXX) Tj"), std::string::npos);
}

// The redacted band crosses two text-bearing fields, covers a button and cuts through an ink line.
// Values, captions, options and looks must lose their text, even where only a part of them lies in
// the band.
TEST(Redact, CommentsBelowABoxShowNothingThere) {
  PdfBuilder pdf = PdfBuilder::Page("", kFonts);
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[5 0 R 6 0 R 10 0 R]/DA(/F 10 Tf 0 g)/DR<<" +
                     std::string(kFonts) + ">>>>>>");
  pdf.Replace(
      3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/MediaBox[0 0 200 100]/Annots[5 0 R 6 0 R 7 0 R 8 0 R 10 0 R]>>");
  pdf.Add("<</Type/Annot/Subtype/Widget/FT/Tx/T(a)/V(A long secret)/Rect[10 80 90 95]/AP<</N 9 0 R>>>>");
  pdf.Add("<</Type/Annot/Subtype/Widget/FT/Btn/Ff 65536/T(b)/MK<</CA(secret)>>/Rect[60 60 90 75]>>");
  pdf.Add("<</Type/Annot/Subtype/Ink/Rect[0 10 200 20]/InkList[[0 15 200 15]]/C[1 0 0]/BS<</W 4>>>>");
  pdf.Add("<</Type/Annot/Subtype/FreeText/Rect[0 30 40 45]/Contents(beside)/DA(/F 10 Tf 0 g)>>");
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 80 15]/Resources<<" + std::string(kFonts) + ">>",
                "/Tx BMC BT /F 10 Tf 2 4 Td (A long secret) Tj ET EMC");
  pdf.Add("<</Type/Annot/Subtype/Widget/FT/Ch/T(c)/Opt[(All of the secrets)(Others)]/Rect[10 50 140 60]>>");
  EditedPage edited(pdf);
  // From 50 to 100 across, over the whole height. The comment "beside" ends at 40.
  const Quad place = quadFromRect({100, 50, 0, 100});
  ASSERT_EQ(dkPageRedact(edited.page(), {&place, 1}, kStyle), 0);
  dkPageRemoveRedactBoxes(edited.page());
  const std::string all = written(edited);
  // The points of the ink line would tell how it ran below the box, so they go. Only its drawn
  // look is kept.
  for (const char* gone : {"secret", "InkList"}) EXPECT_EQ(all.find(gone), std::string::npos) << gone;
  EXPECT_NE(all.find("beside"), std::string::npos);
  const DrawnPage drawn(edited.doc(), 1);
  // The line is still seen left and right of the band and is interrupted within it.
  EXPECT_EQ(drawn.At(30, 15), "FF0000");
  EXPECT_EQ(drawn.At(75, 15), "FFFFFF") << "of the signature";
  EXPECT_EQ(drawn.At(150, 15), "FF0000");
}

// Redacting does all or nothing. When some content could not be read, or a picture below the box
// can't be changed, an error comes back and the page is left as it was, so that nobody takes it
// for redacted.
TEST(Redact, APageThatCannotBeWrittenStaysAsItIs) {
  const EditedPage damaged(PdfBuilder::Page("BT /F 10 Tf 10 80 Td (secret) Tj ET", kFonts));
  // This stands for content that was read only in part. Writing it back would lose the remainder.
  dkPageGetContent(damaged.page())->complete = false;
  const Quad place = quadFromRect({100, 0, 0, 200});
  EXPECT_EQ(dkPageRedact(damaged.page(), {&place, 1}, kStyle), VNK_PARSING);
  EXPECT_EQ(readAll(damaged.page()), "secret");

  PdfBuilder picture = PdfBuilder::Page("BT /F 10 Tf 10 80 Td (secret) Tj ET q 50 0 0 50 0 0 cm /P Do Q",
                                        std::string(kFonts) + "/XObject<</P 5 0 R>>");
  picture.AddStream(
      "/Type/XObject/Subtype/Image/Width 8/Height 8/ColorSpace/DeviceRGB/BitsPerComponent 8/Filter/JPXDecode",
      "no picture");
  const EditedPage unreadable(picture);
  // The letters alone could have been taken out, but the picture fails, so they must still be
  // there.
  EXPECT_EQ(dkPageRedact(unreadable.page(), {&place, 1}, kStyle), VNK_UNSUPPORTED_IMAGE);
  EXPECT_EQ(readAll(unreadable.page()), "secret");
  EXPECT_FALSE(unreadable.page()->changed);
}

// R is only in the redacted word, while e is in others too. A font in the file that still had an R
// would tell about the word, so its glyphs are chosen by what is still shown.
TEST(Redact, LettersThatNothingShowsLeaveTheFontOfTheFileOnly) {
  const auto& installed = dkInstalledFontsByName(dkFontNameKey("LiberationSans"));
  if (installed.empty()) GTEST_SKIP() << "the font is not installed";
  const auto doc = dkDocCreate(300, 100);
  DKPage* page = dkDocGetPage(doc.get(), 0);
  DKFont* font = dkLoadFontFileFont(doc.get(), *installed[0]);
  DKText* text = nullptr;
  ASSERT_EQ(dkPageInsertText(page, {10, 50}, font, 12, u"We meet in Rome at noon", text), 0);
  ASSERT_EQ(dkPageRedactText(page, vnkPageGetText(page), dkPageTextFind(vnkPageGetText(page), {u"Rome"}), kStyle), 0);

  const TempFolder folder;
  std::unique_ptr<DKDoc> saved;
  ASSERT_EQ(dkDocSave(doc.get(), folder.file("a.pdf")), 0);
  ASSERT_EQ(dkDocOpen(folder.file("a.pdf"), {}, saved), 0);
  // Asks the first composite font of the document. It also returns false when there is none, which
  // is why a letter that has to be there is checked along with each missing one.
  const auto inkOf = [](DKDoc* in, char32_t letter) {
    for (std::uint32_t number = 1; number < in->xref.entries.size(); ++number) {
      const DKObj value = dkDocGetObj(in, dkRefMake(number, 0));
      DKFont* each = value.type == DKType::Dict && dkDictGet(value.dict, DKN.Subtype).isName(DKN.Type0)
                         ? dkDocGetFont(in, value)
                         : nullptr;
      if (each) return dkFontGetGlyphIndex(each, letter).has_value();
    }
    return false;
  };
  EXPECT_FALSE(inkOf(saved.get(), U'R'));
  EXPECT_TRUE(inkOf(saved.get(), U'e'));
  // The font in memory stays complete. Only what is written out is cut down.
  EXPECT_TRUE(inkOf(doc.get(), U'R')) << "people can type it again";

  ASSERT_EQ(dkPageInsertText(page, {10, 20}, font, 12, u"by Yusuf", text), 0);
  ASSERT_EQ(dkPageRedactText(page, vnkPageGetText(page), dkPageTextFind(vnkPageGetText(page), {u"Yusuf"}), kStyle), 0);
  // Printing writes a file of its own and has to leave out the same letters, without a save before
  // it.
  ASSERT_EQ(dkPagesPrint({page}, folder.file("b.pdf"), {}), 0);
  ASSERT_EQ(dkDocOpen(folder.file("b.pdf"), {}, saved), 0);
  EXPECT_FALSE(inkOf(saved.get(), U'Y')) << "nor is it printed, though nobody has saved yet";
  EXPECT_TRUE(inkOf(saved.get(), U'b'));
}

// The second picture names itself as its mask. Following masks from one to the next must come to
// an end there.
TEST(Redact, APictureMayHaveAMaskThatIsItsOwn) {
  PdfBuilder pdf = PdfBuilder::Page("q 100 0 0 50 0 0 cm /I Do Q", "/XObject<</I 5 0 R>>");
  for (int i = 0; i < 2; ++i)
    pdf.AddStream("/Type/XObject/Subtype/Image/Width 2/Height 2/BitsPerComponent 8/ColorSpace/DeviceGray/SMask 6 0 R",
                  "abcd");
  const EditedPage edited(pdf);
  const Quad area = quadFromRect({20, 0, 0, 20});
  EXPECT_EQ(dkPageRedact(edited.page(), {&area, 1}, kStyle), 0);
}

// Redacting, private program data and pages from another document come together in one save. The
// second save shows that the first left the document whole.
TEST(Redact, NewPagesAreInTheNextSaveToo) {
  PdfBuilder pdf = PdfBuilder::Page("");
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/PieceInfo<</Program<</Private(notes)>>>>>>");
  const EditedPage edited(pdf), other(PdfBuilder::Page(""));
  dkDocAddRedaction(edited.doc(), u"secret", {});
  ASSERT_EQ(dkDocInsertPages(edited.doc(), 1, other.doc(), 0, 0), 0);
  const TempFolder folder;
  for (int saves = 0; saves < 2; ++saves) {
    // Declared inside the loop, so the opened file is let go before the next save writes to the
    // same path.
    std::unique_ptr<DKDoc> saved;
    ASSERT_EQ(dkDocSave(edited.doc(), folder.file("a.pdf")), 0);
    ASSERT_EQ(dkDocOpen(folder.file("a.pdf"), {}, saved), 0);
    EXPECT_EQ(dkDocGetPageCount(saved.get()), 2);
  }
}

// Both fonts use the same objects for widths and encoding. When the first loses its only letter,
// these must not be changed for the second, which still shows it.
TEST(Redact, FontsKeepTheLettersThatAnotherOneLost) {
  PdfBuilder pdf =
      PdfBuilder::Page("BT /F 10 Tf 10 50 Td (A) Tj /G 10 Tf 40 0 Td (A) Tj ET", "/Font<</F 5 0 R/G 6 0 R>>");
  for (int i = 0; i < 2; ++i)
    pdf.Add("<</Type/Font/Subtype/Type1/BaseFont/Courier/FirstChar 65/LastChar 65/Widths 7 0 R/Encoding 8 0 R>>");
  pdf.Add("[600]");
  pdf.Add("<</Type/Encoding/Differences[65/Eacute]>>");
  EditedPage edited(pdf);
  const Quad area = quadFromRect({60, 5, 45, 20});
  ASSERT_EQ(dkPageRedactArea(edited.page(), vnkPageGetText(edited.page()), area, kStyle), 0);
  edited.SaveAndReopen(false);
  EXPECT_EQ(readAll(edited.page()), "\u00C9");
}

// F and G share a character map, G and H a descendant font, and both descendants the glyph map and
// font file. After the line of F is redacted, G still shows A and H still shows B, but nobody
// shows C, so C has to leave all the shared parts.
TEST(Redact, FontsWithPartsInCommonLoseWhatNoneOfThemShows) {
  const auto& installed = dkInstalledFontsByName(dkFontNameKey("LiberationSans"));
  if (installed.empty()) GTEST_SKIP() << "the font is not installed";
  const std::string own = "/H<</Subtype/Type0/BaseFont/X/Encoding/Identity-H/DescendantFonts[8 0 R]/ToUnicode 12 0 R>>";
  const std::string first =
      "<</Type/Font/Subtype/Type0/BaseFont/X/Encoding/Identity-H/ToUnicode 11 0 R/DescendantFonts[7 0 R]>>";
  // The font of the redacted line is either an object of its own or written directly into the
  // page's resources. Both ways have to give the same result.
  for (const std::string& font : {std::string("5 0 R"), first}) {
    PdfBuilder pdf = PdfBuilder::Page(
        "BT /F 20 Tf 10 70 Td <000100020003> Tj ET BT /G 20 Tf 10 40 Td <0001> Tj ET BT /H 20 Tf 10 10 Td <0002> Tj ET",
        "/Font<</F " + font + "/G 6 0 R" + own + ">>");
    // Object 5 is filled even if nothing uses it, because the numbers of all that follow depend on
    // it.
    pdf.Add(font == first ? "null" : first);
    pdf.Add("<</Type/Font/Subtype/Type0/BaseFont/X/Encoding/Identity-H/ToUnicode 11 0 R/DescendantFonts[8 0 R]>>");
    std::string widths = "[1[700 710 720]";
    for (int i = 0; i < 30000; ++i) widths += " 0 65535 500";  // which only count for what has none yet
    for (const std::string& w : {widths + "]", std::string("[0 65535 700]")})
      pdf.Add("<</Type/Font/Subtype/CIDFontType2/BaseFont/X/FontDescriptor 9 0 R/CIDToGIDMap 10 0 R/W2[3[-777 1 2]]/W" +
              w + ">>");
    pdf.Add("<</Type/FontDescriptor/FontName/X/Flags 4/FontFile2 13 0 R>>");
    // Two bytes for each character, from 0 to 3. The length is needed because of the zeros.
    const std::string glyphs("\0\0\0\x24\0\x25\0\x26", 8);  // A, B and C
    pdf.AddStream("", glyphs);
    pdf.AddStream("", dkToUnicodeProgram("X", {{1, u"A"}, {2, u"B"}, {3, u"C"}}, 2));
    pdf.AddStream("", dkToUnicodeProgram("X", {{2, u"B"}}, 2));
    pdf.AddStream("", readWholeFile(installed[0]->path));
    EditedPage edited(pdf);
    ASSERT_EQ(readAll(edited.page()), "ABC A B");
    const Quad area = quadFromRect({100, 5, 65, 90});
    ASSERT_EQ(dkPageRedactArea(edited.page(), vnkPageGetText(edited.page()), area, kStyle), 0);
    // The first save may add objects for the changed fonts. The second must reuse them, or a
    // document would grow with every save, so they are counted in between.
    written(edited);
    const std::size_t objects = edited.doc()->xref.entries.size();
    const std::string all = written(edited);
    EXPECT_EQ(all.find("<0003>"), std::string::npos) << "the text of C";
    EXPECT_EQ(all.find(glyphs), std::string::npos) << "its glyph";
    EXPECT_EQ(all.find("-777"), std::string::npos) << "its height";
    EXPECT_NE(all.find("/W[0[700 700]]"), std::string::npos) << "no gap among others tells of it";
    EXPECT_EQ(edited.doc()->xref.entries.size(), objects);
    edited.SaveAndReopen(false);  // what the others show looks the same
    EXPECT_EQ(readAll(edited.page()), "A B");
  }
}

// Two documents differ in one letter of a word, and that word is redacted. If the saved files are
// alike, nothing in them, such as a font's glyphs or widths, tells which it was.
TEST(Redact, NothingTellsWordsOfTheSameWidthApart) {
  const auto& installed = dkInstalledFontsByName(dkFontNameKey("LiberationSans"));
  if (installed.empty()) GTEST_SKIP() << "the font is not installed";
  std::string files[2];
  for (int i = 0; i < 2; ++i) {
    const auto written = dkDocCreate(300, 100);
    DKFont* font = dkLoadFontFileFont(written.get(), *installed[0]);
    DKText* text = nullptr;
    const istr word = i == 0 ? u"Rome" : u"Dome";
    ASSERT_EQ(
        dkPageInsertText(dkDocGetPage(written.get(), 0), {10, 50}, font, 12, u"We meet in " + word + u" at noon", text),
        0);
    // Saving and opening again matters here: the second document starts with a font that has been
    // cut down to the letters of its own text.
    const TempFolder folder;  // each has a font with its own letters only
    ASSERT_EQ(dkDocSave(written.get(), folder.file("a.pdf")), 0);
    std::unique_ptr<DKDoc> doc;
    ASSERT_EQ(dkDocOpen(folder.file("a.pdf"), {}, doc), 0);
    ASSERT_EQ(vnkDocRedactText(doc.get(), {word}, kStyle, nullptr).count, 1u);
    DKSaveOptions options;
    options.form = DKSaveOptions::Form::Table;
    // The properties stay untouched, so that they add no difference by themselves.
    options.touchInfo = false;
    ASSERT_EQ(dkDocSave(doc.get(), folder.file("b.pdf"), nullptr, options), 0);
    files[i] = readWholeFile(folder.file("b.pdf"));
    // The file identifier differs by nature, so it and all behind it is cut off before comparing.
    files[i].resize(files[i].find("/ID["));
    // Identifiers, which have their letters by chance, and dates.
    files[i] = std::regex_replace(files[i], std::regex("[A-Z]{6}\\+|/VKUID\\([^)]*\\)|\\(D:[0-9]+"), "");
  }
  // Compared within EXPECT_TRUE, as EXPECT_EQ would print both files when they differ.
  EXPECT_TRUE(files[0] == files[1]);
}

// The box and its label are drawings and not text, yet they belong to a place in a line. When
// words are typed before them, both have to move with that line.
TEST(Redact, TheBoxGoesWithItsLineWhenTextIsTyped) {
  EditedPage edited(
      PdfBuilder::Page("BT /F 8 Tf 10 80 Td (The lines of a paragraph flow on and on until) Tj "
                       "0 -10 Td (they meet somebody of importance, whoever) Tj 0 -10 Td (that is.) Tj ET",
                       kFonts));
  DKPage* page = edited.page();
  const DKPageText text = vnkPageGetText(page);
  ASSERT_EQ(dkPageRedactText(page, text, dkPageTextFind(text, {u"somebody of"}), {{0, 0, 0}, u"B"}), 0);
  std::vector<DKVisual*> boxes = dkPageGetRedactBoxes(page);
  ASSERT_EQ(boxes.size(), 2u) << "with its label";
  const double box = boxes[0]->bbox.left, label = boxes[1]->bbox.left;
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(page, stories), 0);
  ASSERT_EQ(stories.size(), 1u) << "the gap parts no columns";
  const std::uint32_t at = 49;  // behind "they"
  DKTLSelection caret{stories[0], at, at};
  // This changes the story alone. dkTLShow then puts it on the page, and the boxes are read after
  // that.
  ASSERT_EQ(dkTLInsertText(caret, u" will"), 0);
  ASSERT_EQ(dkTLShow(*stories[0]), 0);
  // At 8 points " will" is about 13 points wide.
  EXPECT_GT(boxes[0]->bbox.left, box + 5);
  // The label has to move just as far as its box, or it would end up beside it.
  EXPECT_NEAR(boxes[1]->bbox.left - label, boxes[0]->bbox.left - box, 0.01);
  EXPECT_EQ(readAll(page).find('B'), std::string::npos) << "labels are no text";
}

// Nobody could find it again: frames that have lost letters are none any more.
TEST(Redact, TextWithoutRoomGoesWithItsBox) {
  EditedPage edited(PdfBuilder::Page("BT /F 8 Tf 10 80 Td (Above) Tj ET", kFonts));
  DKTLSelection at;
  ASSERT_EQ(
      vnkPageNewTextBox(edited.page(), {60, 10, 30, 190}, dkDocGetFontByName(edited.doc(), "Helvetica"), 10, u"A", at),
      0);
  // Eight lines of 10 points don't fit into a frame that is 30 high, so the last ones are kept
  // without being seen.
  const auto type = [&](DKTLStory&) { return dkTLInsertText(at, u" line\nof\nmany\nand\nmore\nand\nmore\nsecrets"); };
  ASSERT_EQ(vnkChangeStory(*at.story, type), 0);
  edited.SaveAndReopen(false);
  const auto isThere = [&] { return readAll(edited.page()).find("secrets") != std::string::npos; };
  ASSERT_TRUE(isThere());
  const DKPageText text = vnkPageGetText(edited.page());
  // From 75 to 90 up the page lies "Above" only, and the frame starts at 60. Its hidden text must
  // survive this.
  ASSERT_EQ(dkPageRedactArea(edited.page(), text, quadFromRect({90, 0, 75, 200}), kStyle), 0);
  EXPECT_TRUE(isThere()) << "only text above it was redacted";
  // This covers the whole frame. What had no room in it goes too, since no box would ever cover
  // it.
  ASSERT_EQ(dkPageRedactArea(edited.page(), text, quadFromRect({70, 0, 0, 200}), kStyle), 0);
  EXPECT_FALSE(isThere()) << readAll(edited.page());
}

// The first search leaves a gap between "Johann" and the number. "hann" has four letters, so a
// pattern that reached over the gap could take a part of the name away.
TEST(Redact, APatternDoesNotRunOverWhatWasRedacted) {
  EditedPage edited(PdfBuilder::Page("BT /F 8 Tf 10 80 Td (Johann Reinhardt 4111 1111 1111 1111) Tj ET", kFonts));
  vnkDocRedactText(edited.doc(), {u"Reinhardt"}, kStyle, nullptr);
  vnkDocRedactText(edited.doc(), {.text = u"???? ???? ???? ????", .wildcards = true}, kStyle, nullptr);
  EXPECT_EQ(readAll(edited.page()), "Johann");
}

// The form opens a mark and never closes it. If the mark went on in the page, "secret" would count
// as part of it, and its ActualText would be dropped with the word.
TEST(Redact, MarksThatNothingClosesEndWithTheirForm) {
  PdfBuilder pdf =
      PdfBuilder::Page("/Fm Do BT /F 10 Tf 10 80 Td (secret) Tj ET", std::string(kFonts) + "/XObject<</Fm 5 0 R>>");
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 200 100]/Resources<<" + std::string(kFonts) + ">>",
                "/Span<</ActualText(spoken)>>BDC BT /F 10 Tf 10 20 Td (shown) Tj ET");
  const EditedPage edited(pdf);
  ASSERT_EQ(dkPageRedact(edited.page(), placesOf(edited.page(), u"secret"), kStyle), 0);
  EXPECT_NE(written(edited).find("(spoken)"), std::string::npos);
}

// The first mark is well formed and gets its name and text replaced. Behind it, arrays and
// dictionaries are opened again and again and never closed, so there is nothing more to read as
// content.
TEST(Redact, ContentEndsWhereNothingClosesItsProperties) {
  const EditedPage edited(PdfBuilder::Page(""));
  dkDocAddRedaction(edited.doc(), u"secret", {.wholeWords = true});
  const auto rename = [](DKName name) { return name->view() == "secret" ? dkNameCreate("XXXX") : name; };
  const std::string head = "/secret<</A<</ActualText(a secret)>>>>BDC ";
  std::string content = head;
  for (int i = 0; i < 200000; ++i) content += "/secret[<</A";  // in no more time than others of this length
  // The 8 more are "/secret[", up to and including the bracket that nothing closes.
  EXPECT_EQ(dkContentGetSeenLength(content), head.size() + 8);
  ASSERT_TRUE(dkContentRedact(edited.doc(), content, rename));
  // The 46 characters are the 38 of the changed head and these 8. The name before the open bracket
  // keeps its letters, as it is no longer read.
  EXPECT_EQ(content.substr(0, 46), "/XXXX<</A<</ActualText(a XXXX)>>>>BDC /secret[");
}

// A JPEG 2000 file carries text in XML boxes and in comments of its code stream, both in the main
// header and in each tile. These are overwritten at their old length, so no length or offset in
// the file has to change.
TEST(Redact, NotesInJPEG2000GoAndThePictureStays) {
  const EditedPage edited(PdfBuilder::Page(""));
  dkDocAddRedaction(edited.doc(), u"secret", {.wholeWords = true});
  // Writes a number with its highest byte first, as the format wants it.
  const auto number = [](std::size_t value, int bytes) {
    std::string text;
    while (bytes-- > 0) text += static_cast<char>(value >> 8 * bytes);
    return text;
  };
  // The length counts its own four bytes and the four of the name, hence 8 more than the data.
  const auto box = [&](const std::string& name, const std::string& data) {
    return number(data.size() + 8, 4) + name + data;
  };
  // The length counts itself and the two bytes that say the comment is text, but not the marker:
  // "by secret" has 9 letters and gives 13. The suffix s keeps the zero byte in the string.
  const auto comment = [&](const std::string& text) {
    return "\xFF\x64" + number(text.size() + 4, 2) + "\0\1"s + text;
  };
  // A tile tells its length from the start of its marker, and that header takes 12 bytes. A note
  // of 6 letters and 8 bytes of data make 22 with their markers, so 34 is written.
  const auto tile = [&](const std::string& note, const std::string& data) {
    const std::string rest = comment(note) + "\xFF\x93" + data;
    return "\xFF\x90\0\x0A\0\0"s + number(rest.size() + 12, 4) + "\0\1"s + rest;
  };
  // The data of the tiles also says " secret ". These are samples of the picture and no note, so
  // they have to stay.
  const auto picture = [&](const std::string& word, const std::string& xml) {
    return box("jP  ", "\r\n\x87\n") + box("xml ", "<a>others</a>") + xml +
           box("jp2c", "\xFF\x4F" + comment("by " + word) + tile("a " + word, " secret ") + tile(word, " secret ") +
                           "\xFF\xD9");
  };
  std::string jpx = picture("secret", box("xml ", "<a>secret</a>"));
  ASSERT_TRUE(dkJPXRedactNotes(edited.doc(), jpx));
  // A comment with the word is blanked as a whole, which the two replacements below complete for
  // "by " and "a ". The XML box becomes a free one with 13 blanks, as long as "<a>secret</a>", and
  // the box with "others" stays.
  std::string expected = picture("      ", box("free", std::string(13, ' ')));
  expected.replace(expected.find("by "), 3, "   ");
  expected.replace(expected.find("a       "), 1, " ");
  EXPECT_EQ(jpx, expected);
  // Nothing is left to change, and the result says so.
  EXPECT_FALSE(dkJPXRedactNotes(edited.doc(), jpx));
  // Each shorter beginning has lengths that reach beyond its end. Reading has to stop there, and
  // the text must keep its size.
  for (std::size_t size = 0; size < jpx.size(); ++size) {  // what is cut off, or names more than there is
    std::string part = picture("secret", {}).substr(0, size);
    dkJPXRedactNotes(edited.doc(), part);
    EXPECT_EQ(part.size(), std::min(size, picture("secret", {}).size()));
  }
}
