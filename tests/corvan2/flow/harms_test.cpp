// What edits can do to a page, seen by both who look for it: the program behind each edit, and the judge of edits.
#include "tests/corvan2/evenpage.h"

#include "corvan2/flow/net/pageharm.h"
#include "corvan2/flow/net/torndrawings.h"
#include "tests/support/pageharms.h"

namespace {

// An edit is given as two finished pages, before and after. The two verdicts are kept apart
// because they may differ: the judge names each harm, while the program only tells whether its
// count has grown.
struct HarmCase {
  const char *before, *after;
  const char* judged;  // what the judge says; empty: that all is well
  bool seen;           // by the program
  const char* why;
};

std::unique_ptr<EditedPage> openPage(const std::string& content) {
  // The brackets after /P close the resources, so that /Annots belongs to the page itself. /More
  // then opens a dictionary for the closing brackets that PdfBuilder writes behind this string.
  // Every page thus has a field at the lower right and can draw the picture P.
  const std::string resources =
      evenFont() + "/XObject<</P 5 0 R>>>>/Annots[<</Subtype/Widget/FT/Tx/Rect[150 0 200 20]>>]";
  PdfBuilder pdf = PdfBuilder::Page(content, resources + "/More<<");
  pdf.AddStream("/Type/XObject/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray", "@");
  return std::make_unique<EditedPage>(pdf);
}

// Both pages have the same objects in the same order: they are taken for those of one page.
void knowAgain(const SeenPage& before, SeenPage& after) {
  // The pages come from two documents, so their pointers never match; the order does. All letters
  // of one text object share it, so in "name and" the typed letters get the old text as well and
  // count as part of it.
  for (SeenLetter& letter : after.letters) {
    const auto same = std::ranges::find(before.letters, letter.order, &SeenLetter::order);
    if (same != before.letters.end()) letter.text = same->text, letter.font = same->font;
  }
  for (std::size_t i = 0; i < std::min(before.drawings.size(), after.drawings.size()); ++i)
    after.drawings[i].visual = before.drawings[i].visual;
}

// The edited text is the first one of the page.
SeenParagraph firstOf(const SeenPage& page) {
  // Goes by the text pointer, so for the later page it has to run after knowAgain; otherwise the
  // paragraph would name a text that the earlier page does not have. The page needs at least one
  // letter.
  SeenParagraph paragraph;
  const auto first = std::ranges::min_element(page.letters, {}, &SeenLetter::order);
  Rect line = first->body;
  for (const SeenLetter& letter : page.letters)
    if (letter.text == first->text) line = rectUnion(line, letter.body), ++paragraph.letters;
  paragraph.texts = paragraph.story = {first->text};
  paragraph.lines = {line};
  return paragraph;
}

// Looks at both pages, gives the later one the identities of the earlier one, and only then builds
// the paragraphs from them. The names of the harms come back in the order found, with a blank
// between them, as in "faint outside".
std::string judge(DKPage* before, DKPage* after) {
  const SeenPage was = lookAtPage(before);
  SeenPage now = lookAtPage(after);
  knowAgain(was, now);
  now.page = was.page;
  // A page with fewer letters than before counts as one where nothing was typed.
  const int typed = static_cast<int>(now.letters.size()) - static_cast<int>(was.letters.size());
  const SeenPages old{was.page, {was}, firstOf(was)}, fresh{was.page, {now}, firstOf(now)};
  std::string names;
  for (const FoundHarm& harm : findHarms(old, fresh, std::max(typed, 0)))
    names += std::string(names.empty() ? "" : " ") + nameOf(harm.harm);
  return names;
}

bool sees(DKPage* before, DKPage* after) {
  int looks = 100'000;
  const VNKHarm was = vnkPageLookForHarm(before, {}, looks), now = vnkPageLookForHarm(after, {}, looks);
  // A rise of up to 1 is let pass: from 0 to 1 is not seen, from 0 to 2 is.
  return now.Sum() > was.Sum() + 1;
}

}  // namespace

TEST(Harms, AreSeenByBoth) {
  const HarmCase cases[] = {
      {"BT /F 10 Tf 10 50 Td (name) Tj 0 -12 Td (town) Tj ET",
       "BT /F 10 Tf 10 50 Td (name and) Tj 0 -12 Td (town) Tj ET", "", false, "there is room"},
      {"BT /F 10 Tf 10 50 Td (name) Tj 30 0 Td (town) Tj ET", "BT /F 10 Tf 10 50 Td (name and) Tj 30 0 Td (town) Tj ET",
       "lying", true, "on the next text"},
      {"BT /F 10 Tf 10 50 Td (name) Tj ET 40 40 m 40 70 l 46 40 m 46 70 l S",
       "BT /F 10 Tf 10 50 Td (name and) Tj ET 40 40 m 40 70 l 46 40 m 46 70 l S", "crossed", true, "through lines"},
      {"BT /F 10 Tf 120 8 Td (name) Tj ET", "BT /F 10 Tf 120 8 Td (name and) Tj ET", "covered", true, "under a field"},
      {"BT /F 10 Tf 10 50 Td (name) Tj ET q 50 0 0 50 40 30 cm /P Do Q",
       "BT /F 10 Tf 10 50 Td (name and) Tj ET q 50 0 0 50 40 30 cm /P Do Q", "covered", true, "under a picture"},
      {"0 g 5 40 35 20 re f BT 1 g /F 10 Tf 10 50 Td (name) Tj ET",
       "0 g 5 40 35 20 re f BT 1 g /F 10 Tf 10 50 Td (name and so on) Tj ET", "faint outside", true, "white on white"},
      {"BT /F 10 Tf 10 50 Td (name) Tj 0 -12 Td (town) Tj ET", "BT /F 10 Tf 10 50 Td (name) Tj 0 -8 Td (town) Tj ET",
       "pressed", true, "lines nearly touch"},
      {"BT /F 10 Tf 10 50 Td (name) Tj 0 -8 Td (town) Tj ET", "BT /F 10 Tf 10 50 Td (name and) Tj 0 -8 Td (town) Tj ET",
       "", false, "they stood so before"},
      {"1 g 45 20 40 20 re f 0 g BT /F 10 Tf 10 80 Td (name) Tj ET",
       "1 g 85 20 40 20 re f 0 g BT /F 10 Tf 10 80 Td (name) Tj ET", "", false, "nobody sees white on white"},
      {"BT /F 10 Tf 10 50 Td (name) Tj ET", "BT /F 4 Tf 10 50 Td (name) Tj ET", "specks", false, "nobody reads that"},
      {"BT /F 10 Tf 10 80 Td (name) Tj 0 -20 Td (town and port) Tj ET",
       "BT /F 10 Tf 10 80 Td (name) Tj /F 8 Tf 0 -20 Td (town and port) Tj ET", "resized", false,
       "smaller letters in another text"},
      {"BT /F 10 Tf 10 50 Td (name) Tj ET BT /F 10 Tf 10 80 Td (port) Tj ET 1 g 5 75 90 20 re f 0 g BT /F 10 Tf 10 80 "
       "Td "
       "(town) Tj ET",
       "BT /F 10 Tf 10 50 Td (name) Tj ET BT /F 10 Tf 10 80 Td (port) Tj ET 1 g 5 75 90 20 re f 0 g BT /F 10 Tf 12 80 "
       "Td "
       "(town) Tj ET",
       "", false, "an old title lies under the new one"},
      {"BT /F 10 Tf 10 80 Td (name) Tj ET 50 20 40 20 re S 90 20 40 20 re S",
       "BT /F 10 Tf 10 80 Td (name) Tj ET 50 20 40 20 re S 90 45 40 20 re S", "torn", false, "two cells of a table"},
      {"BT /F 10 Tf 10 80 Td (name) Tj ET 0.9 g 50 10 40 50 re f q 20 0 0 20 60 12 cm /P Do Q",
       "BT /F 10 Tf 10 80 Td (name) Tj ET 0.9 g 50 30 40 30 re f q 20 0 0 20 60 12 cm /P Do Q", "left", false,
       "a picture sticks out of its box"},
      {"BT /F 10 Tf 10 80 Td (name) Tj 0 -30 Td (port) Tj 40 0 Td (ships) Tj ET",
       "BT /F 10 Tf 10 80 Td (name) Tj 0 -35 Td (port) Tj 40 0 Td (ships) Tj ET", "moved", false, "nothing needed it"},
      {"0.8 g 48 46 25 14 re f 0 g BT /F 10 Tf 10 50 Td (name) Tj 40 0 Td (port) Tj ET",
       "0.8 g 48 46 25 14 re f 0 g BT /F 10 Tf 10 50 Td (name and so on) Tj 80 0 Td (port) Tj ET", "unmarked", false,
       "a word has left its ground"},
  };
  for (const HarmCase& each : cases) {
    const auto before = openPage(each.before), after = openPage(each.after);
    EXPECT_EQ(judge(before->page(), after->page()), each.judged) << each.why;
    EXPECT_EQ(sees(before->page(), after->page()), each.seen) << each.why;
  }
}

// Text moves by its matrix, anything else by its points, so only texts and paths may be passed.
// The bounds are updated last, since they follow from what was changed.
static void moveUp(DKVisual* visual, double up) {
  if (visual->kind == DKVisualKind::Text) {
    static_cast<DKText*>(visual)->matrix.f += up;
  } else {
    const DKPath& path = static_cast<DKPathObject*>(visual)->path;
    for (std::uint32_t i = 0; i < path.pointCount; ++i) const_cast<Point&>(path.points[i]).y += up;
  }
  dkVisUpdateBounds(visual);
}

TEST(Harms, NothingIsTornFromALineThatAClipHides) {
  // The clip ends at x=50, just where the line begins, so none of its length shows. The rectangle
  // it runs into goes up from 20 to 50, away from the line at 30.
  const auto edited = openPage("50 20 40 20 re S q 10 10 40 30 re W n 50 30 m 80 30 l S Q");
  // Has to be made before anything moves: it keeps which drawings touched.
  const VNKDrawingsBefore before(edited->page());
  moveUp(edited->At(0), 30);
  EXPECT_EQ(before.CountTorn(edited->page(), {}), 0);
}

TEST(Harms, DrawingsThatTouchedAreTornWhenOneMoves) {
  // The first two rectangles share the edge x=90; the third begins 20 points right of them and
  // higher up.
  const auto edited = openPage("50 20 40 20 re S 90 20 40 20 re S 150 50 20 20 re S");
  const VNKDrawingsBefore before(edited->page());
  const auto move = [&edited](int number, double up) { moveUp(edited->At(number), up); };
  EXPECT_EQ(before.CountTorn(edited->page(), {}), 0);
  move(2, 30);
  EXPECT_EQ(before.CountTorn(edited->page(), {}), 0) << "it stood alone";
  move(0, 30);
  EXPECT_EQ(before.CountTorn(edited->page(), {}), 1);
  // Drawings in the second argument are left out of the count, even if they have parted from a
  // neighbour.
  EXPECT_EQ(before.CountTorn(edited->page(), {edited->At(0)}), 0) << "it goes with its words";
  move(1, 30);
  // The count compares the page as it is now, not the moves: raised by 30 each, the two touch
  // again at x=90.
  EXPECT_EQ(before.CountTorn(edited->page(), {}), 0) << "both went there";
}

// Whoever types looks for the rest of the text right beside it or a few lines below it.
TEST(Harms, IsTextThatGoesOnFarAway) {
  // The added text comes between "name" and "town" in the content, so the pages no longer have the
  // same objects in the same order, and knowAgain cannot be used here.
  const auto contentWith = [](const std::string& more) {
    return "BT /F 10 Tf 10 70 Td (name) Tj ET " + more + " BT /F 10 Tf 10 46 Td (town) Tj ET";
  };
  const auto before = openPage(contentWith("BT ET"));
  const SeenPage was = lookAtPage(before->page());
  // "10 58" is the line between "name" at 70 and "town" at 46, and "45 70" is right beside "name".
  // "10 34" is already beyond "town", and "120 70" is on the same line but 110 points from its
  // start.
  for (const auto& [place, name] :
       {std::pair("10 58", ""), {"45 70", ""}, {"10 34", "astray"}, {"10 10", "astray"}, {"120 70", "astray"}}) {
    const auto after = openPage(contentWith("BT /F 10 Tf " + std::string(place) + " Td (more) Tj ET"));
    SeenPage now = lookAtPage(after->page());
    now.page = was.page;
    const int added = std::ranges::find_if(now.letters, [](const SeenLetter& each) {
                        return each.code == 'r';  // only there
                      })->order;
    SeenPages old{was.page, {was}, firstOf(was)}, fresh{was.page, {now}, firstOf(now)};
    // The new text joins the edited paragraph and is also marked as apart from it, which is the
    // case under test.
    for (const SeenLetter& letter : now.letters)
      if (letter.order == added) fresh.paragraph.texts.insert(letter.text), fresh.paragraph.apart.insert(letter.text);
    std::string found;
    // Other harms may be found at these places, too; they do not matter here.
    for (const FoundHarm& harm : findHarms(old, fresh, 4))
      if (harm.harm == Harm::Astray) found = nameOf(harm.harm);
    EXPECT_EQ(found, name) << place;
  }
}
