// What those want who read pages for exports.
#pragma once

#include <cmath>
#include <memory>

struct DKDict;
struct VNKFontRules;

/// From when on something counts, for those who want it otherwise.
struct VNKReadLimits {
  double size = 0;           ///< in points; smaller letters are left out if nobody sees them, or in fonts of drawings
  double headingWords = 30;  ///< more make no heading
  double breakOutLines = 6, breakOutWords = 20;  ///< more were not pulled out of an article
  double confidence = 0;                         ///< percent of a page that find their article, or it is an error
  double objects = HUGE_VAL;                     ///< of a page: where there are more, it has no pictures
  double angle = 0;                              ///< degrees between words of one line
  double blank = 0;          ///< ems; smaller gaps between letters are none, unless a blank stands there
  double tab = 0;            ///< widths of a letter, of the gaps between cells in a line; 0: as the page has it
  double cellBlank = 0.5;    ///< ems between the columns of a table that people have marked
  double scriptSize = 1;     ///< of the letters around: larger ones are neither raised nor lowered
  double centredSizes = -1;  ///< points by which centred lines of one paragraph may differ; -1: as the page has it
  double frame = 0;          ///< from 0 to 1: how near and alike paragraphs of one text box have to be
  double fontBegins = 0;     ///< another font begins a paragraph, unless it is 0
};

struct VNKReadOptions {
  /// For writers that put everything in its place: each frame by itself, with the places of its lines. Paragraphs end
  /// with their frame, and headers and footers stand on each page.
  bool layout = false;
  bool pictures = true;         ///< has what is no text as pictures; layouts mostly draw all of it at once
  bool drawings = true;         ///< that are drawn are pictures too, not only images
  bool icons = false;           ///< signs that only their own font shows are pictures among the letters
  bool textInPictures = false;  ///< is text like any other, and the pictures don't show it
  bool outline = false;         ///< bookmarks, and the places to which they lead
  bool captions = false;        ///< belong to their pictures
  bool keepLines = false;       ///< end where they end on the page
  bool keepHyphens = false;     ///< words that were parted at the end of a line stay so
  bool partedWords = false;     ///< have kPartedWord there
  bool labels = false;          ///< of list items are text
  bool articles = false;        ///< are read one after the other, as a newspaper has them
  bool byHeight = false;        ///< is read from top to bottom, across columns
  bool byColumns = false;       ///< or each column down to the end of the page, whatever runs across
  bool byDrawing = false;       ///< or in the order in which the file draws it
  bool sides = false;           ///< left and right pages may have their own headers, and watermarks lie in these
  bool grounds = false;         ///< of notes and titles stay behind them, in tables of one cell
  bool dialogue = false;        ///< a line that begins with a dash behind the end of a sentence is a paragraph
  bool fromRight = false;       ///< all text is read from the right, and so are columns
  bool initials = true;         ///< belong to their paragraphs
  bool lists = true;            ///< are looked for; else their labels are text
  bool spaces = true;           ///< between paragraphs are kept
  bool frameSpaces = true;      ///< also between the last paragraph of a frame and what is below it
  bool shortLines = false;      ///< right below each other, as in an address, are one paragraph that ends them
  bool inTurn = false;          ///< texts beside each other are read one after the other: nothing will show them so
  bool acrossFrames = true;     ///< paragraphs go on in the next column and on the next page
  bool darkLetters = true;      ///< white ones become black, unless they keep their ground
  bool variableFonts = true;    ///< are known by their own names: not where only one of their weights would be printed
  bool singleBlanks = false;    ///< two blanks between words are one
  VNKReadLimits limits = {};
  std::shared_ptr<const VNKFontRules> fonts = {};  ///< what the user says of fonts
  /// A table box: only the table that it marks, which is one over all pages.
  const DKDict* table = nullptr;

  bool HasLabelsInText() const { return labels || !lists; }
};
