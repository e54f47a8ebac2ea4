// Macros of letters, paragraphs and frames over a small document, word lists, and maps of characters.
#include <gtest/gtest.h>

#include "corvan2/doc/items/fontrules.h"
#include "global/prefs.h"
#include "global/vnkerror.h"
#include "global/vnkprogress.h"
#include "talvek3/macros/lookup.h"
#include "talvek3/macros/outputmap.h"
#include "talvek3/macros/vnkstyle.h"
#include "talvek3/writers/exportkinds.h"
#include "talvek3/writers/exportscene.h"
#include "talvek3/writers/styledwriter.h"
#include "tests/support/tempfolder.h"
#include "tests/talvek3/textitem.h"
#include "tests/visual/editedpage.h"

// One scene serves a whole row of macros. It stands at the third of four paragraphs, with letters
// of the second style, and the cases run in order on the same Srep, so what one case switches
// still holds when the scene is checked at the end.
TEST(ExportMacros, TellOfTexts) {
  VNKContent content;
  // The first style is the one that the paragraphs use, so it becomes the base font, and
  // [FONTBASENAME] gives its family without the prefix ABCDEF+. The letters of the scene are
  // Arial, which is why the macros with and without BASE answer differently.
  content.styles = {{.font = "ABCDEF+Times-Bold", .family = "Times New Roman", .size = 10, .serif = true},
                    {.family = "Arial", .size = 8, .script = 1}};
  content.items = {text(u"Head", 1), text(u"By Ada Miller"), text(u"Words"), text(u"More")};
  std::get<ParaInfo>(content.items[1].what).entity = "Byline";
  // The boxes go down the page in steps of 20, so the third reaches from 60 to 50. Two paragraphs
  // share each frame, and the third one begins frame 1.
  for (std::size_t i = 0; i < content.items.size(); ++i) {
    content.items[i].frame = i < 2 ? 0 : 1;
    content.items[i].box = {100.0 - 20 * i, 10, 90.0 - 20 * i, 90};
  }
  content.items[3].page = 1;
  // [PAGEREF] looks for the paragraph that carries the target of the scene, 5, and tells its page.
  // Pages count from zero here, so page 1 is written as 02, and as 03 with the argument 1.
  content.items[3].targets = {5};
  content.items[2].turn = 90;
  // The indent is rounded before it is multiplied: [INDENTSIZE] gives 14, and [INDENTSIZE 20]
  // gives 14 * 20 = 280, not the 288 that 14.4 would make.
  std::get<ParaInfo>(content.items[2].what).props.start = 14.4;
  // A name on the left of the colon is answered by what stands on the right. [BYLINE] takes the
  // paragraph marked Byline, finds the name in "By Ada Miller" and gives "Miller, Ada" without the
  // word By.
  const Lookup words("Ada Miller:Miller, Ada\n");
  OutputMap map;
  ExportScene scene;
  scene.content = &content;
  // Both of these read the paragraphs as they are at this moment, so frames, pages and entities
  // have to be set before.
  scene.usual = docxFindStyles(content);
  scene.sections = exportFindSections(content);
  // The scene points into the content from here on. Adding items after this line could move them
  // and leave these pointers hanging.
  scene.item = &content.items[2];
  scene.para = &std::get<ParaInfo>(scene.item->what);
  // These letters have script 1, so [IGISSUPSCR a b] chooses its first word and [IGISSUBSCR a b]
  // its second, which together make "ab".
  scene.letters = &content.styles[1];
  scene.target = 5;
  // This is a single backslash. [RTF_URL] is expected to make four of it, written as eight in the
  // C string of the case.
  scene.address = "a\\b";
  scene.bylines = &words;
  scene.map = &map;
  // A value may hold macros of its own. [VALUE Firm] expands them too and gives "Times New Roman
  // Ltd", while a name that is not in the list ends with VNK_MISSING_KEY.
  scene.values = {{"Firm", "[FONTBASENAME] Ltd"}};
  Srep macros;
  exportAddMacros(macros, scene);
  const struct {
    const char *text, *expanded;
    // A case without a code has to succeed. Where a code is given, that very code must come back,
    // and the text is not compared.
    int error = 0;
  } cases[] = {
      {"[FONTFAMILY] [FONTFAMILY rtf] [FONTBASEFAMILY] [FONTBASEFAMILY html]", "Arial swiss Times serif"},
      {"[FONTFAMILY x]", "", VNK_SYNTAX},
      {"[FONTBASENAME] [FONTINDEX] [FONTINDEX 2] [FONTBASENAME index]", "Times New Roman 0 2 1"},
      {"[IGISSUPSCR a b][IGISSUBSCR a b]", "ab"},
      {"[GALLEYINDEX] [GALLEYINDEX 1] [GALLEYINDEX 2] [STORY_NUM] [PARACOUNT]", "1 2 0 02 2"},
      {"[GALLEYINDEX x]", "", VNK_SYNTAX},
      {"[IMAGEINDEX]", "", VNK_DOES_NOT_EXIST},
      {"[PARAINDEX] [ISSNGLLINEPARA one more] [INDENTSIZE] [INDENTSIZE 20]", "2 one 14 280"},
      {"[ANGLE] [NESTING] [NESTING 3] [PAGEPOSX] [PAGEPOSY cm] [PAGEOID]", "90 00 03 0 0 "},
      {"[LABEL]", "", VNK_NOT_IN_SCOPE},
      {"[PAGEREF] [PAGEREF 1] [IFHYPERDEST yes] [RTF_URL]", "02 03 yes a\\\\\\\\b"},
      {"[BOOKMARK_TITLE]", "", VNK_NOT_IN_SCOPE},
      {"[BYLINE]", "Miller, Ada"},
      {"[VALUE Firm]", "Times New Roman Ltd"},
      {"[VALUE Name]", "", VNK_MISSING_KEY},
      {"[FTRUNC /a/b.txt][WIDGETINDEX][WIDGETKEY a]", "/a/b.txt"},
      {"[MARKUP off][SECTION on][HIGHLIGHT 3][IINDEX]", "0"},
      {"[MARKUP maybe]", "", VNK_INVALID_ARGUMENT},
      {"[CHCASE upper]", ""},
      {"[CHCASE loud]", "", VNK_INVALID_ARGUMENT},
  };
  for (const auto& each : cases) {
    std::string out;
    EXPECT_EQ(macros.Expand(each.text, out), each.error) << each.text << ": " << vnkErrorMessage();
    if (!each.error) {
      EXPECT_EQ(out, each.expanded) << each.text;
    }
  }
  // [MARKUP off] and [HIGHLIGHT 3] wrote nothing but changed the scene. The later [MARKUP maybe]
  // failed and must have left the switch as it was.
  EXPECT_FALSE(scene.writesMarkup);
  EXPECT_EQ(scene.highlighted, 3);
  std::string out;
  // [CHCASE upper] works through the map that the scene points to, and [CHCASE loud] after it
  // changed nothing. So the letter is raised, and the sign is then escaped for HTML.
  map.Append(out, u"a<", MarkupForm::HTML);
  EXPECT_EQ(out, "A&lt;");
}

// The list has lines ended in both ways and an empty one between them. Words are found whole and
// in any case, and the answer is the word as the list writes it, or what follows its colon. The
// place counts from the start of the text: "Story " is 6 long.
TEST(Lookup, FindsWordsAndTheirPlurals) {
  const Lookup list("By\r\nWritten by:author\n\nphoto/graph\n");
  std::size_t place = 0;
  EXPECT_EQ(list.Find(u"Story by John", false, &place), u"By");
  EXPECT_EQ(place, 6U);
  EXPECT_EQ(list.Find(u"written By x"), u"author");
  EXPECT_FALSE(list.Find(u"Bypass"));
  EXPECT_FALSE(list.Find(u"by/line")) << "a slash is a part of words when a list has one";
  // This list has no slash. "Authors" in brackets is found as the plural of "author", but
  // "authority" is another word. In the last search "by" comes first, yet "Author" wins because
  // the second argument prefers capitals.
  const Lookup authors("author\nby");
  EXPECT_TRUE(authors.Find(u"All (Authors)"));
  EXPECT_FALSE(authors.Find(u"authority"));
  EXPECT_EQ(authors.Find(u"by an Author", true), u"author") << "one with a capital is taken rather";
}

// A key names a character in quotes, as a decimal number after d, or as a hexadecimal one after x:
// d233 is U+00E9 and x153 is U+0153. A character without an entry is still escaped as the form
// asks, so & becomes &amp;. The private character U+E001 comes out as a blank in plain text.
TEST(OutputMap, ReplacesCharactersByTheirNames) {
  OutputMap map;
  std::string out;
  map.Append(out, u"a\uE001b", MarkupForm::Plain);
  EXPECT_EQ(out, "a b");
  EXPECT_EQ(map.Load({{"'A'", "<A>"}, {"d233", "&eacute;"}, {"x153", "&oelig;"}, {"Form", "HTML"}}), 0);
  out.clear();
  map.Append(out, u"A&\u00E9\u0153", MarkupForm::HTML);
  EXPECT_EQ(out, "<A>&amp;&eacute;&oelig;");
  EXPECT_EQ(map.Load({{"'A'", "1"}, {"101", "2"}}), VNK_PARSING);
  EXPECT_EQ(map.Load({{"Dbl Byte Esc Start", "\\u"}, {"Dbl Byte Esc End", "?"}, {"Dbl Byte Format", "dec"}}), 0);
  // The number is written as a signed one of 16 bits: 0xF601 is 62977, and 62977 - 65536 = -2559.
  // The start and the end that were loaded stand around it.
  EXPECT_EQ(map.Escape(0xF601), "\\u-2559?");
}

// What files beside the program say of reading pages.
TEST(ExportFiles, SayWhichFontsAndLettersCount) {
  // Three pieces on one line differ in what can exclude them: Helvetica at 10 points, Courier at
  // 10 points, and Helvetica at 3 points that is drawn invisibly (3 Tr).
  PdfBuilder pdf = PdfBuilder::Page(
      "BT /A 10 Tf 10 80 Td (Words) Tj /B 10 Tf 40 0 Td (secret) Tj /A 3 Tf 60 0 Td 3 Tr (tiny) Tj ET",
      "/Font<</A<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/B<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>");
  const EditedPage page(pdf);
  const TempFolder folder;
  const std::string start = "VELNO PREFS\nOWNER:DOVRA\nVERSION:100\n\n";
  ExportSettings settings;
  settings.fontSizeLimit = 10;
  // The lambda holds the settings by reference, so every call sees the changes made since the last
  // one. Breaks, blanks and tabs are taken out because the test is about which letters are
  // written, not where they stand.
  const auto written = [&] {
    VNKProgress progress;
    ExportCount count;
    EXPECT_EQ(
        exportWritePages(page.doc(), {0}, *exportFindKind("txt"), settings, folder.file("out.txt"), progress, count),
        0);
    std::string text = readWholeFile(folder.file("out.txt"));
    std::erase_if(text, [](char c) { return c == '\n' || c == ' ' || c == '\t'; });
    return text;
  };
  EXPECT_EQ(written(), "Wordssecrettiny");
  // "tiny" has 3 points and goes, while the words of 10 points stay. So the 40 cannot be a number
  // of whole points.
  settings.configFile = folder.write("TalvekX.cfg", start + "[LIMITS]\nMinFontSize =40;\n[-- END --]\n");
  EXPECT_EQ(written(), "Wordssecret");
  // The star lets the section match Courier. The limit for small letters is still set, so now two
  // of the three pieces are gone.
  settings.fontsFile = folder.write("a.cfg", start + "[FONT MAP:Cour*]\nIgnore =1;\n[-- END --]\n");
  EXPECT_EQ(written(), "Words");
  // This file takes the place of the one before, so Courier is no longer ignored. Its letters come
  // back as name and hexadecimal code: s is 73, e is 65.
  settings.fontsFile = folder.write(
      "b.cfg", start + "[FONT MAP:Cour*]\nGlyph Names =true;\nGlyph Format =<[GLYPHNAME][UCHARVAL]>;\n[-- END --]\n");
  EXPECT_EQ(written(), "Words<s73><e65><c63><r72><e65><t74>");
}

// A style that people have written: what its macros switch, the looks that it lists, and its style sheet.
TEST(Styles, ThoseOfPeopleComeFirst) {
  const TempFolder folder;
  // A semicolon ends a value, so one that belongs to the text is written with a backslash, as in
  // the entry for '<'. The nesting levels put bold outside, the highlight within it and the font
  // band innermost.
  folder.write("text.cfg",
               "VELNO PREFS\nOWNER:DOVRA\nVERSION:4\n\n[CHAR MAP]\n'<' =&lt\\;;\n[-- END --]\n"
               "[DOCUMENT]\nStart =[INFOTABLE FontDef][INFOTABLE ColorDef]|;\nEnd =.;\n[-- END --]\n"
               "[CSS STYLE]\nFontDef =f[FONTINDEX] [FONTNAME];\nColorDef =c[IINDEX];\nPath =[FILENAME].css;\n"
               "Format =P {};\n[-- END --]\n"
               "[PARA]\nStart =[HIGHLIGHT 2]<P>;\nEnd =</P>[MARKUP off];\n[-- END --]\n"
               "[BOLD MARKUP]\nStart =<B>;\nEnd =</B>;\nNesting Level =1;\n[-- END --]\n"
               "[FONT BANDS]\nNumber of Bands =2;\nNormal Band =2;\nFont Band1 Start =<BIG>;\nFont Band1 End =</BIG>;\n"
               "Font Band1 Nesting =3;\n[-- END --]\n"
               "[HIGHLIGHT]\nStart =<I>;\nEnd =</I>;\nNesting Level =2;\n[-- END --]\n");
  VNKContent content;
  content.styles = {{.family = "Arial", .size = 10}, {.family = "Courier", .size = 16, .bold = true}};
  content.items = {text(u"a<bc"), text(u"All words of the second one")};
  // The first paragraph is bold and larger than the usual 10 points, so it gets band 1. Its
  // highlight covers 2 letters, "a<". The band lies inside the highlight and must close with it,
  // then open again for "bc". The second paragraph has no highlight because the end of the first
  // turned the markup off.
  std::get<ParaInfo>(content.items[0].what).runs[0].style = 1;
  VNKProgress progress;
  // The folder holds for the whole process. It is set back before the assertion, since a failing
  // ASSERT leaves the test at once and later tests would look for styles in a folder that is gone.
  vnkStyleSetFolder(folder.path().string());
  const int error = exportWriteStyled("text", nullptr, content, {}, folder.file("out.txt"), progress);
  vnkStyleSetFolder("");
  ASSERT_EQ(error, 0) << vnkErrorMessage();
  EXPECT_EQ(readWholeFile(folder.file("out.txt")),
            "f0 Arial\nf1 Courier\nc0\n|<P><B><I><BIG>a&lt;</BIG></I><BIG>bc</BIG></B></P><P>All words of the second "
            "one</P>.");
  EXPECT_EQ(readWholeFile(folder.file("out.css")), "P {}");
}

// What stands in the head holds for all that follows, in the order of the file.
TEST(Styles, TheirHeadSetsWhatFollows) {
  const TempFolder folder;
  // A [COUNTER] with a number adds to the count and writes nothing. The head brings it to 5, the
  // paragraphs write 6, 7 and 8, and the end still finds 8. Capitals hold for the title as well as
  // for the text, and [MARKUP off] silences the bold but not the sections.
  folder.write("text.cfg",
               "VELNO PREFS\nOWNER:DOVRA\nVERSION:4\n\n"
               "[DOCUMENT]\nStart =[MARKUP off][CHCASE upper][COUNTER 5][TITLE] [COUNTER]\\;;\nEnd =[COUNTER];\n"
               "[-- END --]\n[PARA]\nStart =[COUNTER 1][COUNTER] ;\nEnd =\\;;\n[-- END --]\n"
               "[GALLEY]\nStart =<[GALLEYINDEX]>;\n[-- END --]\n[BOLD MARKUP]\nStart =<B>;\nEnd =</B>;\n[-- END --]\n");
  VNKContent content;
  content.title = u"Plan";
  content.styles = {{.family = "Arial", .size = 10}, {.family = "Arial", .size = 10, .bold = true}};
  content.items = {{}, text(u"Most words"), text(u"bold"), text(u"Below")};
  content.items[0].what = VNKTable{};
  std::get<ParaInfo>(content.items[2].what).runs[0].style = 1;
  // Galleys are numbered as they come, whatever their frames are called: the table is 0, the two
  // paragraphs of frame 7 are 1. The last paragraph has the frame of the table again and still
  // starts a new one, 2.
  content.items[1].frame = content.items[2].frame = 7;
  VNKProgress progress;
  vnkStyleSetFolder(folder.path().string());
  const int error = exportWriteStyled("text", nullptr, content, {}, folder.file("out.txt"), progress);
  vnkStyleSetFolder("");
  ASSERT_EQ(error, 0) << vnkErrorMessage();
  EXPECT_EQ(readWholeFile(folder.file("out.txt")), "PLAN 5;<0><1>6 MOST WORDS;7 BOLD;<2>8 BELOW;8");
}

// The scheme sorts paragraphs by kind. A star takes as many as there are, so "One" and "Two" stand
// together, while [Headline] takes one and "Another" is not written. The dashes are plain text and
// stay even around a kind with nothing in it, hence "--" where photos would be.
TEST(Styles, MayWantAnotherOrder) {
  const TempFolder folder;
  folder.write(
      "text.cfg",
      "VELNO PREFS\nOWNER:DOVRA\nVERSION:4\n\n[STORY]\nScheme =[Headline]-[Byline*]-[Text*]-[Photo*]-[SubHead?];\n"
      "[-- END --]\n[PARA]\nStart =;\nEnd =\\;;\n[-- END --]\n");
  VNKContent content;
  content.styles = {{.family = "Arial", .size = 10}};
  content.items = {text(u"By Ada"), text(u"One"),        text(u"Head", 1),
                   text(u"Two"),    text(u"Another", 1), text(u"Below", 2)};
  std::get<ParaInfo>(content.items[0].what).entity = "Byline";
  VNKProgress progress;
  vnkStyleSetFolder(folder.path().string());
  const int error = exportWriteStyled("text", nullptr, content, {}, folder.file("out.txt"), progress);
  vnkStyleSetFolder("");
  ASSERT_EQ(error, 0) << vnkErrorMessage();
  EXPECT_EQ(readWholeFile(folder.file("out.txt")), "Head;-By Ada;-One;Two;--Below;");
}

TEST(Styles, HaveMarkupForEachPartOfADocument) {
  const TempFolder folder;
  std::string style = "VELNO PREFS\nOWNER:DOVRA\nVERSION:4\n\n";
  // The sections differ just in their names, so the result shows how they nest. A field named LIST
  // opens WIDGET and within it WIDGET:LIST.
  for (const char* name : {"PAGE", "GALLEY", "BYLINE", "CAPTION", "WIDGET", "WIDGET:LIST", "THREAD", "STORY", "PARA"})
    style += std::string("[") + name + "]\nStart =<" + name + ">;\nEnd =</>;\n[-- END --]\n";
  folder.write("text.cfg", style + "[SERIF MARKUP]\nStart =~;\nEnd =~;\n[-- END --]\n");
  VNKContent content;
  content.styles = {{.family = "Arial", .size = 10}, {.family = "Times", .size = 10, .serif = true}};
  content.items = {text(u"By Ada"), text(u"Most words "), text(u"Below it")};
  std::get<ParaInfo>(content.items[0].what).entity = "Byline";
  std::get<ParaInfo>(content.items[2].what).entity = "Caption";
  // The new page closes and opens PAGE and GALLEY but not STORY or THREAD, which last to the end
  // of the text. Byline and caption get their own sections in place of PARA.
  content.items[2].page = 1;
  auto& runs = std::get<ParaInfo>(content.items[1].what).runs;
  runs.push_back({u"chosen"});
  runs.back().field = "LIST";
  runs.push_back({u"!", 1});
  content.thread = 0;
  VNKProgress progress;
  vnkStyleSetFolder(folder.path().string());
  const int error = exportWriteStyled("text", nullptr, content, {}, folder.file("out.txt"), progress);
  vnkStyleSetFolder("");
  ASSERT_EQ(error, 0) << vnkErrorMessage();
  EXPECT_EQ(
      readWholeFile(folder.file("out.txt")),
      "<THREAD><STORY><PAGE><GALLEY><BYLINE>By Ada</><PARA>Most words <WIDGET><WIDGET:LIST>chosen</></>~!~</></></>"
      "<PAGE><GALLEY><CAPTION>Below it</></></></></>");
}

// Three bookmarks of levels 1, 2 and 1 come before a common paragraph. With nesting, the tree of
// the second stands inside the entry of the first; without, it follows the closed entry. Their
// links use the Bookmark marks, @, and not the general !, and the semicolon of PARA is left to
// "b".
TEST(Styles, MayListBookmarksInTheirOwnWay) {
  VNKContent content;
  content.styles = {{.family = "Arial", .size = 10}};
  for (const int level : {1, 2, 1}) {
    DItem entry = text(u"a");
    auto& para = std::get<ParaInfo>(entry.what);
    para.entity = "Bookmark";
    para.props.list = DKTLList::Bullets;
    para.props.level = static_cast<std::uint8_t>(level);
    para.runs[0].link = 0;
    content.items.push_back(entry);
  }
  content.items.push_back(text(u"b"));
  content.links = {{{}, 0}};
  for (const auto& [nest, expected] :
       {std::pair("true", "{(<@a@(<@a@>)><@a@>)}b;"), {"0", "{(<@a@>(<@a@>)<@a@>)}b;"}}) {
    const TempFolder folder;
    folder.write("text.cfg",
                 std::string("VELNO PREFS\nOWNER:DOVRA\nVERSION:4\n\n[PARA]\nStart =;\nEnd =\\;;\n[-- END --]\n"
                             "[HYPERLINKS]\nSrc Start =!;\nBookmark Src Start =@;\nBookmark Src End =@;\n[-- END --]\n"
                             "[BOOKMARKS]\nStart ={;\nEnd =};\nTree Start =(;\nTree End =);\nEntry Start =<;\n"
                             "Entry End =>;\nBookmark Entries Nest =") +
                     nest + ";\n[-- END --]\n");
    VNKProgress progress;
    vnkStyleSetFolder(folder.path().string());
    const int error = exportWriteStyled("text", nullptr, content, {}, folder.file("out.txt"), progress);
    vnkStyleSetFolder("");
    ASSERT_EQ(error, 0) << vnkErrorMessage();
    EXPECT_EQ(readWholeFile(folder.file("out.txt")), expected);
  }
}

TEST(Styles, SayWhatWordsAndCellsLookLike) {
  // The last section may be left open by the caller, since its end is added here. That lets a test
  // put one more key behind the same sections.
  const auto written = [](const VNKContent& content, const std::string& sections) {
    const TempFolder folder;
    folder.write("text.cfg", "VELNO PREFS\nOWNER:DOVRA\nVERSION:4\n\n[PARA]\nStart =;\nEnd =;\n[-- END --]\n" +
                                 sections + "[-- END --]\n");
    VNKProgress progress;
    vnkStyleSetFolder(folder.path().string());
    EXPECT_EQ(exportWriteStyled("text", nullptr, content, {}, folder.file("out.txt"), progress), 0);
    vnkStyleSetFolder("");
    return readWholeFile(folder.file("out.txt"));
  };
  VNKContent words;
  words.styles = {{.family = "Arial", .size = 10}, {.family = "Arial", .size = 20}};
  words.items = {text(u"Most of it is small, A")};
  // The size changes in the middle of "Ada". With one size per word, the whole word takes that of
  // its first letter, and the larger band begins only at the blank after it.
  std::get<ParaInfo>(words.items[0].what).runs.push_back({u"da says", 1});
  const std::string bands =
      "[FONT BANDS]\nNumber of Bands =2;\nNormal Band =2;\nFont Band1 Start =<;\nFont Band1 End =>;\nOne Size Per Word "
      "=";
  EXPECT_EQ(written(words, bands + "0;\n"), "Most of it is small, A<da says>");
  EXPECT_EQ(written(words, bands + "1;\n"), "Most of it is small, Ada< says>");

  VNKTable table;
  table.columns = {50, 50};
  table.rows.resize(2);
  // The first cell reaches over two rows, so the second row holds a single cell. When a style
  // cannot write spans, empty cells fill the places: one before "c" and one after "d".
  table.rows[0] = {{.rowSpan = 2, .items = {text(u"a")}}, {.items = {text(u"b")}}};
  table.rows[1] = {{.items = {text(u"c")}}};
  table.rows.push_back({{.columnSpan = 2, .items = {text(u"d")}}});
  VNKContent cells;
  cells.styles = {{.family = "Arial", .size = 10}};
  cells.items = {{.what = table}};
  const std::string marks = "[ROW]\nStart =/;\nEnd =;\n[-- END --]\n[CELL]\nStart =(;\nEnd =);\n[-- END --]\n[TABLE]\n";
  EXPECT_EQ(written(cells, marks), "/(a)(b)/(c)/(d)");
  EXPECT_EQ(written(cells, marks + "Row Span =0;\nColumn Span =0;\n"), "/(a)(b)/()(c)/(d)()");
}

TEST(Styles, MayForceSomeOfTheSectionsThatTheyTurnOff) {
  const TempFolder folder;
  // The first paragraph turns sections off for the rest of the document. PARA is forced and goes
  // on being written, HEADLINE is not, so its signs are gone while its words stay.
  folder.write("text.cfg",
               "VELNO PREFS\nOWNER:DOVRA\nVERSION:4\n\n[PARA]\nStart =[SECTION off]<;\nEnd =>;\nForce Output =TRUE;\n"
               "[-- END --]\n[HEADLINE]\nStart =#;\nEnd =#;\nForce Output =no;\n[-- END --]\n");
  VNKContent content;
  content.styles = {{.family = "Arial", .size = 10}};
  content.items = {text(u"One"), text(u"Head", 1), text(u"Two")};
  VNKProgress progress;
  vnkStyleSetFolder(folder.path().string());
  const int error = exportWriteStyled("text", nullptr, content, {}, folder.file("out.txt"), progress);
  vnkStyleSetFolder("");
  ASSERT_EQ(error, 0) << vnkErrorMessage();
  EXPECT_EQ(readWholeFile(folder.file("out.txt")), "<One>Head<Two>");
}

TEST(Styles, SayWhichSectionsEndTheMarkupOfLetters) {
  VNKContent content;
  content.styles = {{.family = "Arial", .size = 10}, {.family = "Arial", .size = 10, .bold = true}};
  content.items = {text(u"One"), text(u"Two"), text(u"Most words are plain")};
  for (const std::size_t i : {0U, 1U}) std::get<ParaInfo>(content.items[i].what).runs[0].style = 1;
  // With the reset, bold ends with each paragraph and starts again in the next. Without it, bold
  // stays open across both paragraphs and closes just before the first plain letter, which is
  // already inside the third <P>.
  for (const auto& [reset, expected] : {std::pair("1", "<P><B>One</B></P><P><B>Two</B></P><P>Most words are plain</P>"),
                                        {"0", "<P><B>One</P><P>Two</P><P></B>Most words are plain</P>"}}) {
    const TempFolder folder;
    folder.write("text.cfg", std::string("VELNO PREFS\nOWNER:DOVRA\nVERSION:4\n\n[RESET ON]\nParagraph =") + reset +
                                 ";\n[-- END --]\n[PARA]\nStart =<P>;\nEnd =</P>;\n[-- END --]\n"
                                 "[BOLD MARKUP]\nStart =<B>;\nEnd =</B>;\nNesting Level =1;\n[-- END --]\n");
    VNKProgress progress;
    vnkStyleSetFolder(folder.path().string());
    const int error = exportWriteStyled("text", nullptr, content, {}, folder.file("out.txt"), progress);
    vnkStyleSetFolder("");
    ASSERT_EQ(error, 0) << vnkErrorMessage();
    EXPECT_EQ(readWholeFile(folder.file("out.txt")), expected) << reset;
  }
}
