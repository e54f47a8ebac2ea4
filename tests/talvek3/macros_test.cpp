// Each macro over a small document: what it stands for while a paragraph, a cell, a picture or an article is written.
#include <gtest/gtest.h>

#include "dkd/document/dkdoc.h"
#include "global/vnkerror.h"
#include "talvek3/writers/exportscene.h"
#include "tests/talvek3/textitem.h"
#include "tests/visual/editedpage.h"

namespace {

// The brackets are those that macros are written with: [FILENAME] has to give them back
// unexpanded, while [CLEAN_FILENAME] turns them into round ones.
constexpr char kFile[] = "/home/ada/Fruit [old].html";

// Objects are numbered in the order they are added: the image becomes 5, the thread 6 and its bead
// 7. The references name these numbers, so nothing can be added in between without changing them.
PdfBuilder sample() {
  PdfBuilder pdf = PdfBuilder::Page("q 100 0 0 50 10 10 cm /I Do Q", "/XObject<</I 5 0 R>>");
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/Threads[6 0 R]>>");
  // 6 by 3 pixels of one byte each need the 18 bytes of data.
  pdf.AddStream("/Type/XObject/Subtype/Image/Width 6/Height 3/BitsPerComponent 8/ColorSpace/DeviceGray",
                std::string(18, 'a'));
  pdf.Add("<</Type/Thread/F 7 0 R/I<</Title(Pears)/Subject(Trees)/Author(Bob)/Keywords(green)>>>>");
  // The beads of a thread form a ring, so a single one is its own next and previous.
  pdf.Add("<</T 6 0 R/N 7 0 R/V 7 0 R/P 3 0 R/R[0 0 10 10]>>");
  return pdf;
}

// A scene that points into itself: `content` and `letters` refer to `made`, so it must not be
// copied or moved. `doc` belongs to the edited page, which has to outlive the scene.
struct Scene : ExportScene {
  explicit Scene(const EditedPage& edited) {
    made.title = u"Fruit";
    made.author = u"Ada";
    made.subject = u"Apples";
    made.keywords = u"red";
    made.language = "en-GB";
    made.pages = {{.page = 0, .width = 200, .height = 100, .left = 30, .right = 40, .top = 20, .bottom = 25}};
    made.styles = {{.font = "Arial", .family = "Arial", .size = 10},
                   {.font = "ABCDEF+Courier-Bold",
                    .family = "Courier New",
                    .size = 14,
                    .colour = {1, 0, 0},
                    .bold = true,
                    .fixed = true}};
    DItem words = text(u"Words");
    // Top, left, bottom and right, measured from the bottom of a page that is 100 high. [POSY]
    // counts from the top of the page instead and gives 100 - 90 = 10, while [POSYR] gives the
    // lower edge, 70.
    words.box = {90, 20, 70, 80};
    ParaInfo& of = std::get<ParaInfo>(words.what);
    of.label = u"2.";
    of.firstItem = true;
    of.props.list = DKTLList::Numbers;
    of.props.level = 1;
    of.props.start = 20;
    // Counts from the same edge as `start`, not from it: [MARGINSIZE first] is the difference, 41
    // - 20 = 21.
    of.props.first = 41;
    of.props.tabs = std::vector<DKTLTab>{{.at = 72}};
    of.props.leading = 12;
    of.props.spaceAfter = 6;
    of.props.align = DKTLAlign::Right;
    VNKTable rows;
    rows.ruled = true;
    rows.columns = {40, 60};
    rows.rows = {{{.rowSpan = 1, .columnSpan = 2, .items = {text(u"Cell")}, .ground = DKRGB{0, 0, 1}}}};
    DItem grid{.box = {60, 10, 40, 110}, .what = rows};
    DItem image{.box = {60, 10, 10, 110}, .what = PictureInfo{.object = 0, .captions = {}}};
    made.items = {words, grid, image};
    made.thread = 0;
    doc = edited.doc();
    dkDocSetInfo(doc, "Creator", u"Quill");
    dkDocSetInfo(doc, "Producer", u"Press");
    dkDocSetInfo(doc, "CreationDate", u"D:20200131120000Z");
    // A date that is cut off after the month stands for the first day of that month at midnight.
    dkDocSetInfo(doc, "ModDate", u"D:202102");
    content = &made;
    path = kFile;
    // These are derived from `made`, so it has to be complete by now. The styles must not grow
    // later either, as `letters` points at one of them.
    usual = docxFindStyles(made);
    sections = exportFindSections(made);
    // The letters being written differ from those of the paragraph, so that [FONTSIZE] gives 14
    // but [FONTBASESIZE] 10. [LEADING em] goes by the latter: 12 / 10 = 1.2.
    letters = &made.styles[1];
    look = 1;
  }
  VNKContent made;
};

}  // namespace

TEST(ExportMacros, EachTellsOfWhatIsWritten) {
  const EditedPage edited(sample());
  Scene scene(edited);
  Srep macros;
  // The macros are added once and look at the scene whenever they are expanded, so the loop below
  // can change it between the cases.
  exportAddMacros(macros, scene);
  // The values are also the positions in made.items, so both have to keep the same order.
  enum Written { Para, Cell, Picture };
  // Lengths are in points unless a unit is named. With tw they are twentieths: [WIDTH tw 1.05] is
  // 60 * 20 * 1.05 = 1260. With in they are inches: [WIDTH in 2] is 60 / 72 * 2 = 1.67. RTF has
  // font sizes in half points, so 14 becomes 28. A colour as one decimal number is red * 65536 +
  // green * 256 + blue, which makes 16711680 of pure red.
  const struct {
    Written written;
    const char *text, *expanded;
  } cases[] = {
      {Para, "[TITLE]|[SUBJECT]|[AUTHOR]|[KEYWORDS]|[LANGUAGE]|[CREATOR]|[PRODUCER]|[CREATED]|[MODIFIED]",
       "Fruit|Apples|Ada|red|en-GB|Quill|Press|Fri Jan 31 12:00:00 2020|Mon Feb  1 00:00:00 2021"},
      {Para, "[FILENAME]|[CLEAN_FILENAME]|[CLEAN_FILENAME 'a*b']|[PATHNAME]|[HEAD]|[TAIL]|[HEAD /a/b]|[TAIL /a/b]",
       "Fruit [old]|Fruit (old)|a_b|/home/ada/Fruit [old].html|/home/ada|Fruit [old].html|/a|b"},
      {Para,
       "[ADD 2 3]|[PLUS 2 3]|[SUB 2 3]|[MULT 2 3]|[DIV 7 2]|[REPEAT 3 ab]|[ISEQUAL a a yes no]|[ISEQUAL a b yes "
       "no]|[HTTP_SAFE 'a b&c']",
       "5|5|-1|6|3.5|ababab|yes|no|a b&c"},
      {Para,
       "[PAGECOUNT]|[PAGENUM]|[PAGELABEL]|[PAGEWIDTH]|[PAGEHEIGHT tw]|[PAGEMARGIN left]|[PAGEMARGIN right "
       "tw]|[PAGEMARGIN top]|[PAGEMARGIN bottom]",
       "1|0001|1|200|2000|30|800|20|15"},
      {Para, "[POSX]|[POSY]|[POSYR]|[WIDTH]|[HEIGHT]|[TURN]|[RISE]", "20|10|70|60|20|0|0"},
      {Para,
       "[MARGINSIZE left]|[MARGINSIZE first]|[MARGINSIZE right]|[ALIGN l c r j]|[INDENT x]|[LEADING]|[LEADING "
       "rtf]|[SPACEAFTER]",
       "20|21|0|r|xxx|12|240|6"},
      {Para, "[ISRIGHT2LEFT yes no]|[ISNEWPAGE yes no]|[ISINDENTED yes no]|[HEADLEVEL]|[STYLENUM]", "no|no|yes|1|0"},
      {Para, "[LISTID]|[LISTLEVEL]|[LISTLABEL]|[LISTSTART]|[LISTTYPE]|[ISNUMBERED yes no]", "2|0|2.|2|1|yes"},
      {Para,
       "[FONTNAME]|[FULLFONTNAME]|[HTMLFONTFAMILY]|[FONTSIZE]|[FONTSIZE "
       "rtf]|[FONTBASESIZE]|[FONTBASEINDEX]|[LETTERWIDTH]",
       "Courier New|ABCDEF+Courier-Bold|monospace|14|28|10|0|100"},
      {Para,
       "[COLOR]|[COLOUR]|[COLORINDEX]|[COLOURINDEX 1]|[IGISBOLD yes no]|[IGISITALIC yes no]|[ISUNSEEN yes "
       "no]|[IGISMONOSPC yes no]|[IGISBASECOL yes no]|[GENSETINDEX]",
       "ff0000|ff0000|0|1|yes|no|no|yes|no|1"},
      {Para,
       "[COLOR hex]|[COLOR dec]|[COLOR red dec]|[COLOR dec red]|[COLOR cyan]|[COLOR magenta %]|[COLOR yellow "
       "hex]|[COLOR black dec]",
       "ff0000|16711680|255|255|0|100|ff|0"},
      {Para, "[LEADING em]|[LEADING per]", "1.2|120"},
      {Para, "[FONTSIZE rtf adjust]|[FONTSIZE adjust rtf]|[FONTSIZE adjust]|[FONTSIZE 2 adjust]", "28|28|14|28"},
      {Para, "[FILENAME 1]|[FILENAME 2]|[FILENAME 3]|[CLEAN_FILENAME '/b/a b&c(1).pdf']", "ada|home||a b_c(1)"},
      {Para, "[WIDTH tw 1.05]|[WIDTH 1.05 tw]|[WIDTH clip]|[WIDTH adjust]|[WIDTH in 2]", "1260|1260|60|63.2|1.67"},
      {Para, "[URL]|[TARGET]|[HYPERDEST]|[FOOTID]|[ISINTABLE yes no]|[RTFTABS]",
       "http://example.org|Place3|Place3|5|no|\\tx1440"},
      {Para, "[RTFFONTTABLE]", "{\\fonttbl\n{\\f0\\fmodern\\fcharset0 Courier New;}\n}\n"},
      {Para, "[RTFFONTTABLE 204]", "{\\fonttbl\n{\\f0\\fmodern\\fcharset204 Courier New;}\n}\n"},
      {Para, "[RTFCOLORTABLE]", "{\\colortbl;\\red255\\green0\\blue0;}\n"},
      {Para, "[RTFLISTTABLE]", "{\\*\\listtable\n}\n{\\*\\listoverridetable\n}\n"},
      {Para, "[MEDIACHANGE yes no][MEDIACHANGE yes no][MEDIARESET][MEDIACHANGE yes no]", "yesnono"},
      {Para, "[THREAD_TITLE]|[THREAD_SUBJECT]|[THREAD_AUTHOR]|[THREAD_KEY]|[THREAD]|[THREAD_ID]",
       "Pears|Trees|Bob|green|Pears|01"},
      {Para, "[WIDGETEXPORTVALUE][WIDGETOPTION]", ""},
      {Para, "[ISEQUAL [TODAY] [TOMORROW] same other]|[ISEQUAL [TODAY] [YESTERDAY] same other]", "other|other"},
      {Cell,
       "[COLSPAN]|[ROWSPAN]|[ISROWSPAN yes no]|[ISEMPTYCELL yes no]|[GROUND]|[HASGROUND yes]|[COLRIGHT]|[ISTABBORDER "
       "yes no]|[ISINTABLE yes no]|[HASWALLS yes no]",
       "2|1||no|0000FF|yes|2000|yes|yes|yes"},
      {Cell, "[COLRIGHT 2]|[COLRIGHT tw]|[COLRIGHT in]", "200|2000|1.39"},
      {Picture, "[PIC_FILE]|[PIC_DATA]|[PIC_EXT]|[PIC_KIND]|[PIX_WIDTH]|[PIX_HEIGHT]|[IMAGE_NUM]|[WIDTH]|[HEIGHT]",
       "images/fruit.png|CAFE|.png|\\pngblip|60|30|01|100|50"},
  };
  const VNKTable& table = std::get<VNKTable>(scene.made.items[1].what);
  // The cell spans both columns, 40 + 60 = 100 points, so [COLRIGHT] is 2000 twentieths or 1.39
  // inches.
  const ExportCell cell{&table.rows[0][0], 2, true, 100, 100, 0};
  scene.pictureFile = "images/fruit.png";
  scene.pictureData = "CAFE";
  scene.pictureSuffix = "png";
  scene.pictureWidth = 60;
  scene.pictureHeight = 30;
  scene.address = "http://example.org";
  scene.target = 3;
  // Counted from zero, while [FOOTID] counts from one and gives 5.
  scene.note = 4;
  scene.after = 120;
  scene.list = 2;
  for (const auto& each : cases) {
    scene.item = &scene.made.items[each.written];
    // Null for the table and the picture, so their macros are expanded without a paragraph.
    scene.para = std::get_if<ParaInfo>(&scene.item->what);
    scene.table = each.written == Cell ? &table : nullptr;
    scene.cell = each.written == Cell ? &cell : nullptr;
    scene.row = scene.column = 1;
    std::string out;
    // A failure doesn't end the loop, so one run shows all the cases that are wrong.
    EXPECT_EQ(macros.Expand(each.text, out), 0) << each.text << ": " << vnkErrorMessage();
    EXPECT_EQ(out, each.expanded) << each.text;
  }
}

// Black text is printed with black alone. A drawing is an image as soon as it is exported.
TEST(ExportMacros, TellOfBlackTextAndOfDrawings) {
  const EditedPage edited(PdfBuilder::Page("10 10 100 50 re f"));
  Scene scene(edited);
  const CharStyle black;
  scene.letters = &black;
  scene.item = &scene.made.items[2];
  // No image object of the document stands behind the picture now, which makes it a drawing.
  std::get<PictureInfo>(scene.made.items[2].what).object = -1;
  scene.pictureWidth = 200;
  scene.pictureHeight = 100;
  Srep macros;
  exportAddMacros(macros, scene);
  std::string out;
  EXPECT_EQ(
      macros.Expand("[COLOR black] [COLOR cyan dec]|[PIC_SPACE] [PIC_DEPTH] [PIC_REZ] [BYTES_PER_LINE] [NUM_BYTES] "
                    "[PICLAYER][PICLAYERVIS] [IMAGE_XID]",
                    out),
      0)
      << vnkErrorMessage();
  // Three bytes for each of 200 pixels make 600 a line, and 100 lines make 60000. The box is 100
  // by 50 points, so there are two pixels to a point, which is 144 to an inch both ways.
  EXPECT_EQ(out, "ff 0|DeviceRGB 8 144x144 600 60000 1 0");
}
