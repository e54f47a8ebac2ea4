// What comments without an appearance show: marked text, shapes, lines, ink and text boxes, as content that is drawn
// where it stands on the page.
#pragma once

#include "dkd/document/dkpage.h"
#include "dkd/form/dkboxtext.h"

/// The colour's operands; without any there is no colour.
struct DKAnnotColour {
  std::string numbers;
  std::size_t count = 0;
  std::string Fill() const { return numbers + (count == 1 ? "g\n" : count == 3 ? "rg\n" : "k\n"); }
  std::string Stroke() const { return numbers + (count == 1 ? "G\n" : count == 3 ? "RG\n" : "K\n"); }
  explicit operator bool() const { return count != 0; }
};
/// `light` darkens it when it is below 1.
DKAnnotColour dkAnnotReadColour(const DKDict* annot, DKName key, double light = 1);

/// The width of its lines, from either of the entries that can hold it. Where none does, rectangles and text boxes have
/// no lines.
double dkAnnotGetLineWidth(const DKDict* annot);

/// The quads of marked text, each as it is read: p[0] is where its lower edge begins.
std::vector<Quad> dkAnnotGetMarkedQuads(const DKDict* annot);

/// The strokes of ink, or the one of a line or polygon. Empty for what has no points of its own.
std::vector<std::vector<Point>> dkAnnotGetStrokes(const DKDict* annot);

/// All that its rectangle and its points take, whatever its kind and its look are; without the width of its lines.
Rect dkAnnotGetReach(const DKDict* annot);

/// The rectangle of an annotation without the margins that its lines take.
Rect dkAnnotGetInnerRect(const DKDict* annot, const Rect& rect);

/// Where the caret can stand, on the page, in a text of this style in a text box.
std::vector<DKCaretPlace> dkAnnotGetCaretPlaces(const DKDict* annot, istrview text, const DKTextStyle& style);
/// Whether its text stands without a frame and is broken only where somebody broke it.
bool dkAnnotIsTypedFreely(const DKDict* annot, istrview text, const DKTextStyle& style);
/// `rect`, or what it becomes when it grows down until the text of the box has room. With a page it first grows along
/// the lines, as far as that goes.
Rect dkAnnotGetRectForText(const DKDict* annot, const Rect& rect, const Rect* page = nullptr);

/// Adds what it shows, and gives the box that this covers. False for other kinds, and when there is nothing to be seen.
bool dkAnnotDraw(const DKDict* annot, DKLookContent& look, Rect& place);
