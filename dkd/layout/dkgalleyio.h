// The layout of edited text in its file: in which frame each text stands, where lines and paragraphs end, and how those
// are set. So they are found again after saving, Undo and copying.
//
// Page content says it in marked points ahead of the texts, which other programs pass over: `/VelnoObject <<..>> DP`
// for a frame and for the properties of a paragraph, `/LineWrap MP`, `/ParaBreak MP` and their like for what ended the
// line before.
//
// The interpreter hangs what it read on the texts, dkTLStoreLayout what a story knows, and the content writer writes
// it.
#pragma once

#include <functional>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "dkd/layout/dktlpara.h"
#include "dkd/visual/dkvisual.h"

struct DKPage;
enum class DKTLLineEnd : std::uint8_t;

/// A frame as its page stores it; lies in the memory of the page's content.
struct DKTextFrame {
  std::int64_t id = 0;                   ///< no other frame of the document has it
  Quad quad;                             ///< in page space; its first edge is the left one of upright text
  std::int64_t next = 0, previous = 0;   ///< frames that its text goes on in and comes from; 0 for none
  DKRef nextPage = 0, previousPage = 0;  ///< their pages, 0 for the same one
  /// What ends the line before its first one, and its last one; nothing where the text begins or ends. Without a linked
  /// frame it says that text may go on there, but nobody has looked where.
  std::optional<DKTLLineEnd> lineBefore, lastLine;
  std::uint16_t emptyBehind = 0;   ///< empty paragraphs at its end
  bool overset = false;            ///< text has no room in it
  const DKDict* others = nullptr;  ///< as stored: keys that this program doesn't know stay
  std::uint32_t texts = 0;         ///< that stood in it when it was laid out
  bool pushed = false;             ///< other text has moved some of them since, and nobody by hand
};

/// What somebody typed is not always read as it looks: white space between letters that are set wide, signs far above
/// their line, numbers among Hebrew words. Nor does a line that was set anew show the lines that its author had. Then
/// its texts say it, see dktlreading.h. Lies in the memory of their page.
struct DKTextReading {
  double rise = 0;  ///< over the text that begins its line, in points
  int number = 0;   ///< in its line, from 1 on, where its place doesn't tell; else 0
  /// Codes that have white space before them which reads as a blank, ascending; nothing where that is seen.
  std::optional<std::span<const std::int32_t>> gaps = {};
  std::int32_t from = 0;  ///< the number of the text's first code in all lists; not 0 for the rest of a cut text
  /// For the first text of a line: its characters as they are read, each as its number along the line. Brackets that
  /// were turned round are ~number.
  std::span<const std::int32_t> order = {};
  int blanksBehind = 0;  ///< at the end of a paragraph, which aren't shown
  /// For the first text of a line that was set anew: its paragraph before that.
  DKTLParaBefore before = {};
  double letterGap = 0;                      ///< of that line, in points
  std::span<const std::int32_t> typed = {};  ///< codes that the author didn't write: from one, up to another, and so on
  std::span<const std::int32_t> ends = {};   ///< codes behind which the author's lines ended
  std::span<const std::int32_t> uneven = {};  ///< a code, or the one before a gap, its DKTLChar::uneven, and so on
};

/// Hangs on a DKText (`layout`), in the memory of its page. Each text has a record of its own.
struct DKTextLayout {
  DKTextFrame* frame = nullptr;
  const DKDict* para = nullptr;  ///< the properties of its paragraph, in the memory of the document
  /// For the first text of a line: what ended the line before; that is a wrap before the first text of a frame. Nothing
  /// for texts within a line.
  std::optional<DKTLLineEnd> lineBefore = {};
  /// How many such ends stand there; all but one belong to empty lines. Before the first text of a frame all of them
  /// do.
  std::uint16_t ends = 0;
  /// Blanks at the end of that line that aren't shown. None are counted where there is one, as between any two words.
  std::uint8_t blanksBefore = 0;
  /// Tabs that it stands behind. Signs that fill a tab are a text of their own, which counts it too.
  std::uint8_t tabsBefore = 0;
  char16_t mark = 0;  ///< U+200E or U+200F ahead of it, which tells signs beside it which way to run; else 0
  Point place = {};   ///< where the text stood then
  const DKTextReading* reading = nullptr;
};

// ---- Points. While a content stream is read or written, a DKTextLayout holds what they said last.

/// Whether a mark is one of these points; it is no object then. `properties` are those of the mark, or the paragraph's
/// own where it names some of the resources.
bool dkTextPointRead(DKTextLayout& said, DKMark::Type type, DKName tag, const DKObj& properties);
/// The name of a paragraph's properties in the resources, when the mark has one.
DKName dkTextPointGetParaName(DKName tag, const DKObj& properties);
/// What the points say of a text that is shown now; nullptr when they say nothing.
DKTextLayout* dkTextPointsTake(DKTextLayout& said, VNKChain& pool);

/// The points that have to stand ahead of a text. `nameOf` puts a paragraph's properties into the resources.
std::string dkTextPointsWrite(DKTextLayout& said, DKDoc* doc, const DKText* next,
                              const std::function<DKName(const DKDict*)>& nameOf);
/// Whether such points have this tag.
bool dkTextPointHasTag(std::string_view tag);

// ---- The texts of a page

/// For a page whose content was just read: gives frames their numbers and notes what stands in them.
void dkPageNoteFrames(DKPage* page);
/// Frames go with their texts when these were moved together. Those whose texts were moved, taken out or added by
/// themselves are forgotten. To be called before anybody relies on them.
void dkPageCheckFrames(DKPage* page);
/// Forgets frames: their text is analysed then.
void dkPageForgetFrames(DKPage* page, const std::vector<const DKTextFrame*>& frames);
/// Notes the frames of the page in its dictionary. False when there are none.
bool dkPageStoreFrames(DKPage* page);

/// The record for what was cut off a text.
DKTextLayout* dkTextLayoutOfRest(VNKChain& pool, const DKText* text, const DKText* rest);
/// Whether a text goes on within the line of another one, for all that is stored.
bool dkTextLayoutGoesOn(const DKText* text, const DKText* next);

// ---- The properties of paragraphs

/// What a paragraph's dictionary says, after its parents. Values that make no sense are passed over.
DKTLParaProps dkParaPropsRead(const DKDict* dict);
/// Puts the properties into a dictionary; those that are as usual leave it.
void dkParaPropsWrite(const DKTLParaProps& props, DKDict* dict);
