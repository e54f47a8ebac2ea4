// Page analysis: the words, lines, paragraphs and frames that people see on a page.
//
// Files only tell where each piece of text stands. Pieces that touch are words, words on a baseline are lines, lines
// below each other are a frame, and what sets a line apart (space, indent, a line that ends early) begins a paragraph.
//
// All measures are upright: in points of a space in which the text runs along x, with y upward. Each direction of text
// on the page has its own (VNKPage::turns).
//
// An analysis is a value without ties to the document but the text objects that it names: it is thrown away when
// stories or a page's text were made from it.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <vector>

#include "corvan2/page/basics/blocks.h"
#include "corvan2/page/basics/grids.h"
#include "corvan2/page/basics/hyphens.h"
#include "dkd/layout/dktlpara.h"
#include "dkd/visual/dkvisual.h"
#include "global/ichar.h"

struct DKPage;
struct DKTextFrame;
struct DKTextLayout;

/// Codes of one text object that stand side by side, and the blank codes behind them.
struct VNKWord {
  DKText* text = nullptr;
  std::uint32_t first = 0, end = 0;    ///< codes
  std::uint32_t letters = 0;           ///< into VNKPage::letters
  std::uint16_t length = 0, turn = 0;  ///< of its letters; into VNKPage::turns
  double left = 0, right = 0, base = 0, size = 0;
  float ascent = 0, descent = 0;  ///< from the baseline; the descent is negative
  bool blank = false;             ///< nothing but blanks
  bool blankBehind = false;       ///< a blank code ends it
  bool follows = false;           ///< only a blank or two part it from the word before
  bool gap = false;               ///< in its line: white space before it that no code shows
  bool tab = false;               ///< in its line: more white space before it than between words
  bool countsLines = false;       ///< a number in the margin, beside the line that it counts
};

/// A word that is printed over another one: these codes over those that begin with `ofFirst`.
struct VNKCopy {
  DKText* text;
  std::uint32_t first, end;
  const DKText* of;
  std::uint32_t ofFirst;
  bool bold;  ///< it lies a little beside it
};

enum class VNKSpeech : std::uint8_t { None, Quoted, Dash };

struct VNKLine {
  std::vector<std::uint32_t> words;  ///< from left to right
  double left = 0, right = 0, base = 0, size = 0;
  double top = 0, bottom = 0;    ///< as high as its letters may reach
  double textLeft = 0;           ///< behind the label of a list item; else `left`
  double firstWord = 0;          ///< width of the first word, with all its pieces
  double blank = 0;              ///< width of its usual white space
  double hang = 0;               ///< of what ends it, if that may stand beyond the edge of the text
  double note = 0;               ///< width of the mark of a footnote that ends it: a title may be centred without it
  const DKFont* font = nullptr;  ///< of most of its letters
  std::uint16_t turn = 0;
  /// It is read from there, for the most part.
  bool fromRight = false;

  bool label = false;                ///< begins with the label of a list item
  bool tab = false;                  ///< has one
  bool endsAtEdge = false;           ///< behind its tab something is set against the edge of the text
  bool bold = false, fixed = false;  ///< all of its letters
  bool leader = false;               ///< dots lead to what ends it, as in a table of contents
  bool hyphen = false;               ///< ends with a hyphen behind a letter
  bool full = false;                 ///< ends with letters that fill any line, as Chinese ones do
  bool sentenceEnd = false;          ///< ends one
  bool lower = false;                ///< begins with a small letter
  VNKSpeech speech = {};             ///< with what somebody says
  bool rightToLeft = false;
  bool running = false;                  ///< the header or footer of the page
  bool countsLines = false;              ///< nothing but a number that does, see VNKWord
  bool across = false;                   ///< a title over columns that begin anew below it
  VNKCellPlace place = {};               ///< of a table that lines part
  const DKTextLayout* stored = nullptr;  ///< of the text that begins it, where the file tells its frame
};

/// One more entry of a list or table stands as far below the last one as others do. More white parts groups of them.
constexpr double vnkGetWhiteOfEntry(double white, double leading) {
  constexpr double kMost = 0.8;  // lines
  return white < kMost * leading ? white : 0;
}

/// Lines that flow on into each other.
struct VNKPara {
  std::uint32_t first = 0, end = 0;  ///< into the frame's lines
  DKTLParaProps props;
  const DKDict* dict = nullptr;   ///< as stored
  std::uint16_t emptyBefore = 0;  ///< empty paragraphs before it
};

struct VNKGalley {
  std::vector<std::uint32_t> lines;  ///< from top to bottom
  std::vector<VNKPara> paras;
  Rect box;           ///< `right` is the edge at which lines break
  double lowest = 0;  ///< how far down it may grow
  std::uint16_t turn = 0;
  bool running = false;          ///< the header or footer of the page
  bool cell = false;             ///< of a table
  VNKCellPlace place = {};       ///< where lines part it
  int order = 0;                 ///< of a box that people put it into, to say with what it is read; 0 for none
  DKTextFrame* frame = nullptr;  ///< where the file tells how it was laid out

  std::vector<Rect> around = {};  ///< see DKTLGalley
  std::uint32_t boxesOver = 0;    ///< likewise
};

/// An image or a drawing, in the space of the text beside it.
struct VNKPicture : Rect {
  const DKVisual* visual;
  bool pushes = true;              ///< text runs around it, unless its file wants that otherwise
  std::optional<double> distance;  ///< that the file wants text to keep
};

/// What text doesn't flow through.
struct VNKObstacles {
  std::vector<Rect> rules;  ///< thin lines that run as the text does
  std::vector<Rect> walls;  ///< thin lines that stand upright between words
  std::vector<VNKPicture> pictures;
  std::vector<Rect> frames;  ///< whose four sides are lines of their own, with no others in them
};

struct VNKPage {
  DKPage* page = nullptr;
  /// All measures count from there, while lines that are read from there are looked for.
  bool fromRight = false;

  std::vector<DKMatrix> turns;  ///< from each upright space to page space
  istr letters;
  std::uint32_t unread = 0;               ///< letters whose font doesn't say which they are
  std::vector<const DKFont*> fixedFonts;  ///< whose letters are all as wide as each other
  std::vector<DKVisual*> redacted;        ///< boxes where words were, and their labels: these are no text
  std::vector<VNKWord> words;             ///< in drawing order
  std::vector<VNKCopy> copies;            ///< that were taken out of them
  std::vector<VNKLine> lines;
  std::vector<VNKGalley> galleys;                   ///< in reading order
  std::map<std::uint16_t, VNKObstacles> obstacles;  ///< by turn
  std::vector<VNKGrid> grids;                       ///< the cells of its tables
  std::vector<VNKTableArea> tables;                 ///< not where it was read alone
  std::vector<Rect> zones;                          ///< of page space, whose text keeps to itself: people drew them
  std::vector<Rect> fields;                         ///< of a form, in page space
  double mainSize = 0;                              ///< of most letters of running text
  VNKVocabulary vocabulary;                         ///< of the pages around, too

  // Of those who asked for them, see vnkPageFindBlocks.
  std::uint16_t mainTurn = 0;  ///< the direction in which most of its text runs
  bool cards = false;          ///< a sheet of them, see vnkPageIsCardSheet
  std::vector<VNKBlock> blocks;
  std::vector<VNKColumn> columns;
  std::vector<VNKStory> stories;
};

/// The zone that a frame lies in, in its upright space. Only for one that does.
Rect vnkGalleyGetZone(const VNKPage& page, const VNKGalley& galley);
inline istrview vnkWordText(const VNKPage& page, const VNKWord& word) {
  return istrview(page.letters).substr(word.letters, word.length);
}
/// Halfway up its small letters.
inline Point vnkWordGetMiddle(const VNKWord& word) {
  constexpr double kMiddle = 0.3;  // of the size above the baseline
  const double up = kMiddle * word.size, high = static_cast<double>(word.ascent);
  return {(word.left + word.right) / 2, word.base + (high > 0 ? std::min(up, high) : up)};
}
/// Whether text runs alike in an upright space of one page and in one of another.
bool vnkIsSameTurn(const VNKPage& page, std::uint16_t turn, const VNKPage& other, std::uint16_t otherTurn);
/// Takes over what was found on another reading of the same page: what names something by its number counts on.
void vnkPageAppend(VNKPage& page, VNKPage&& more);
/// The letters of a line with single blanks and tabs, as they stand from left to right.
istr vnkLineText(const VNKPage& page, const VNKLine& line);

VNKCellPlace vnkPageFindCell(const VNKPage& page, std::uint16_t turn, Point point);
/// Of a place within a table.
const VNKGridCell& vnkPageGetCell(const VNKPage& page, VNKCellPlace place);
VNKCellColumn vnkPageGetCellColumn(const VNKPage& page, VNKCellPlace place);

/// The words of lines, from top to bottom.
VNKPageWords vnkPageReadWords(const VNKPage& page, std::span<const VNKLine* const> lines);
