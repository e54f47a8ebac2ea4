// What exports write: pages as people read them, without ties to the document.
//
// Readers fill this value (readcontent.h), writers see nothing else (talvek3/writers/export.h); so a writer is tested
// with a document of five lines. Only pictures are still in the document: writers load them one by one.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "corvan2/doc/items/plainboxes.h"
#include "dkd/content/dkcolour.h"
#include "dkd/form/dklink.h"
#include "dkd/layout/dktlpara.h"
#include "global/ichar.h"

struct DItem;

/// The look of letters. Equal ones stand once in VNKContent::styles.
struct CharStyle {
  std::string font = {};    ///< as the file names it, without the mark of a subset
  std::string family = {};  ///< by which other programs know it, or the one that is most like it
  double size = 0;          ///< in points
  DKRGB colour = {};
  bool bold = false, italic = false, underline = false, strike = false;
  bool fixed = false, serif = false;
  bool unseen = false;               ///< over the picture of a scan, or without room in its field; only in layouts
  int script = 0;                    ///< 1 raised, -1 lowered; the size is that of the letters around
  double apart = 0;                  ///< points between letters that are meant to be seen; not in layouts
  double stretch = 1;                ///< how much wider its letters are than those of `family`; not in layouts
  bool smallCapitals = false;        ///< its small letters look so; not in layouts
  std::optional<DKRGB> ground = {};  ///< right behind the letters, as badges have it; with VNKReadOptions::grounds
  bool operator==(const CharStyle&) const = default;
};

/// Where a word was parted at the end of a line, with VNKReadOptions::partedWords.
constexpr ichar kPartedWord = u'\u001F';

/// Letters of one look. A tab is "\t", and U+2028 stands where the author ended a line.
struct TextRun {
  istr text = {};
  int style = 0;                ///< into VNKContent::styles
  int link = -1;                ///< into VNKContent::links
  int note = -1;                ///< into VNKContent::notes: the letters are its mark
  int picture = -1;             ///< into VNKContent::signs: it stands in place of letters, and `text` is empty
  std::string_view field = {};  ///< of a form that shows it: "TEXT", "CHECKBOX" ... as styles call its kind
  bool markup = false;          ///< `text` is markup for the style that writes it, and comes from the user
};

/// Where the letters of a line stand, for layouts. All lengths are those on the shown page.
struct WordPlace {
  std::uint32_t first = 0, end = 0;  ///< letters of the paragraph, counted over all its runs
  double left = 0, right = 0;        ///< along the line, from its start
  double up = 0;                     ///< from the line's baseline to its own: scans are seldom straight
};
struct LinePlace {
  Point start;                     ///< of its baseline, on the shown page; DItem::turn tells where it goes from there
  double width = 0;                ///< to its end
  double ascent = 0, descent = 0;  ///< from the baseline; the descent is negative
  std::vector<WordPlace> words = {};
};

/// A line along a whole side of a paragraph or a cell.
struct ParaRule {
  double height = 0;    ///< how thick it is; 0 for a hairline
  double distance = 0;  ///< from the text
  DKRGB colour = {};
  bool dashed = false;
};

struct ParaInfo {
  std::vector<TextRun> runs;
  int heading = 0;         ///< 1 to 6; 0 for other text
  istr label;              ///< of a list item, which `props` tells; no run has it
  int labelStyle = -1;     ///< into VNKContent::styles; -1: it looks like its text
  bool firstItem = false;  ///< its list begins here
  bool newPage = false;    ///< a heading that begins a page, as its like do
  bool fromRight = false;  ///< read from the right: `props` count from there
  int lineCount = 0;       ///< on its pages; 0 where nobody knows
  bool vertical = false;   ///< its letters stand upright in lines that go down, about the middle of these
  DKTLParaProps props;
  std::optional<ParaRule> ruleAbove = {}, ruleBelow = {};
  std::string entity = "Text";   ///< "Headline", "SubHead", "Byline", "BreakOut", "Caption", or the name of a tag
  std::vector<LinePlace> lines;  ///< only of contents that were read with VNKReadOptions::layout
};

/// An image by its place in drawing order (dkPageGetImageArray), or what is drawn in DItem::box.
struct PictureInfo {
  int object = -1;                    ///< -1: drawn
  bool withText = true;               ///< shows the words in it, which are no text then
  DKTLAlign align = DKTLAlign::Left;  ///< in its column
  double start = 0;                   ///< points from the left of its column, as a signature below a name has them
  istr words = {};                    ///< that it shows and no text has, for those who can't see it
  std::vector<DItem> captions;
  std::vector<int> parts = {};  ///< of a drawing that doesn't show all in its box, by their place in vnkPageListDrawn
  bool pale = false;            ///< has to become so, for dark letters will stand on it
  std::vector<VNKPlainBox> boxes = {};  ///< all of a drawing that is nothing but these, in drawing order
};

/// Its first row and column are the upper left one; the first cell of a row is that which people read first.
struct VNKTableCell {
  int rowSpan = 1, columnSpan = 1;
  std::vector<DItem> items;
  std::optional<DKRGB> ground = {};  ///< its colour; none on white paper
  Rect box = {};                     ///< as DItem::box; empty where nobody read it
  std::optional<ParaRule> ruleAbove = {}, ruleBelow = {}, ruleLeft = {}, ruleRight = {};
  enum Place : std::uint8_t { Top, Middle, Bottom } texts = Top;  ///< where they stand in it
  double above = 0;                                               ///< points that stay white above them
};
struct VNKTable {
  bool ruled = false;                ///< most of its cells have lines
  bool onlyAcross = false;           ///< above and below, not at their sides
  bool placed = false;               ///< no table for people: these texts only stand beside each other
  std::vector<double> columns;       ///< their widths in points
  std::vector<double> heights = {};  ///< of the rows, where they have to be as high as they were
  bool headed = false;               ///< its first row stood on each page that it runs over
  bool onBackdrop = false;           ///< one of VNKContent::backdrops is the ground of its cells
  double spaceAfter = 0;             ///< points to what stands below it
  /// Of a box around texts: points from its edges to these, and from its column to the box.
  double inside = 0, start = 0;
  /// A cell stands in its first row only, and columns that one from above reaches into have none: as in HTML.
  std::vector<std::vector<VNKTableCell>> rows;
};

/// Where several columns of running text stand beside each other: in which of them something is.
struct VNKTextColumn {
  int count = 1, number = 0;
  double left = 0, gap = 0;  ///< points: its edge on the page, and the white between two of them
  bool list = false;         ///< its text doesn't go on in the next one
};

struct DItem {
  int page = 0;     ///< on which it begins
  Rect box = {};    ///< there: of the shown page, from its lower left corner
  double turn = 0;  ///< by which its lines are turned there, in degrees against the clock
  VNKTextColumn column = {};
  int frame = -1;                 ///< items of one frame have the same number, which is its alone in the document
  std::vector<int> targets = {};  ///< into VNKContent::targets: links and bookmarks lead to its beginning
  std::variant<ParaInfo, PictureInfo, VNKTable> what = {};
};

/// Visits items with all that they hold: captions, and what stands in cells.
template <class Visit>
void vnkForEachItem(std::vector<DItem>& items, const Visit& visit) {
  for (DItem& item : items) {
    visit(item);
    if (auto* picture = std::get_if<PictureInfo>(&item.what)) vnkForEachItem(picture->captions, visit);
    if (auto* table = std::get_if<VNKTable>(&item.what))
      for (auto& row : table->rows)
        for (VNKTableCell& cell : row) vnkForEachItem(cell.items, visit);
  }
}

/// A bookmark of the document.
struct VNKOutline {
  istr title;
  int level = 0;    ///< 0 for those at the top
  int target = -1;  ///< as DItem::targets; -1: it leads to no place that was read
};

/// A link, and where it leads when that is a place that was read.
struct VNKContentLink {
  DKLink link;
  int target = -1;  ///< as DItem::targets
};

struct VNKPageLook {
  int page = 0;
  double width = 0, height = 0;                     ///< as it is shown
  double left = 0, right = 0, top = 0, bottom = 0;  ///< margins
  int number = 1;                                   ///< that header and footer show
  char numbers = 'D';                               ///< how they write it, as DKPageLabel::style
  bool designed = false;                            ///< text that flows loses much of it
  bool runs = false;                                ///< most of it is running text, or some goes on from page to page
};

/// What stands at the heads or the feet of pages that follow each other. Texts with U+FFFC have the number of the page.
struct VNKRunning {
  std::vector<DItem> all = {};
  std::vector<DItem> even = {};   ///< of left pages, where VNKHeads::sides
  std::vector<DItem> first = {};  ///< of the first page, where VNKHeads::ownFirst
};
struct VNKHeads {
  int page = 0;  ///< the first of them; they end before those of the next VNKHeads
  bool sides = false, ownFirst = false;
  VNKRunning header = {}, footer = {};
};

struct VNKContent {
  std::vector<DItem> items;                     ///< in the order in which people read them
  std::vector<DItem> placed;                    ///< of pages where all keeps its place; `items` has none of these then
  std::vector<DItem> header, footer;            ///< what most pages have; U+FFFC in a text is the number of the page
  bool bareHeader = false, bareFooter = false;  ///< the first page has none
  std::vector<VNKHeads> heads;                  ///< those of all pages, with VNKReadOptions::sides
  std::vector<std::vector<DItem>> notes;
  std::vector<DItem> signs;      ///< pictures that stand among letters
  std::vector<DItem> backdrops;  ///< pictures that lie behind texts, which no item shows
  std::vector<CharStyle> styles;
  std::vector<VNKContentLink> links;
  int targets = 0;  ///< so many places are led to
  std::vector<VNKOutline> outline;
  std::vector<VNKPageLook> pages;  ///< those that were read, in their order
  istr title, author, subject, keywords;
  std::string language;      ///< "en-GB"; empty when nobody says it
  bool countsLines = false;  ///< numbers stood beside them, and are no text
  int scans = 0;             ///< pages that show something, but have no text
  int thread = -1;           ///< the article that this is, by its place in the document
};

/// What stands on its pages, with all heads and feet; notes stand apart.
template <class Content>
auto vnkContentListTexts(Content& content) {
  std::vector texts{&content.items, &content.header, &content.footer};
  for (auto& heads : content.heads)
    for (auto* running : {&heads.header, &heads.footer})
      texts.insert(texts.end(), {&running->all, &running->even, &running->first});
  return texts;
}
