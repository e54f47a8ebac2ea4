// Comments: notes, shapes, marked text, stamps and text boxes, as people make and change them.
//
// A comment is its dictionary; all that this editor doesn't know of it stays. Places are in page space. Functions that
// change something return 0 or an error code, unless they say otherwise, and set the date of the comment.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "dkd/content/dkcolour.h"
#include "dkd/form/dkannotlist.h"
#include "global/quad.h"

/// Whether an annotation is a comment: links, fields, windows and watermarks are none.
bool dkAnnotIsComment(const DKDict* annot);

/// All answers to a comment on its page, and those to them.
std::vector<DKDict*> dkAnnotGetAnswers(const DKPage* page, const DKDict* annot);

/// Whether people mean a comment when they point there. What is empty inside is hit at its lines, so that they can
/// reach what lies in it. `reach` is how far beside it they may be, in points.
bool dkAnnotItemHitTest(const DKPage* page, const DKDict* annot, Point point, double reach, double zoom = 1);

struct DKNewComment {
  DKName subtype = nullptr;
  Rect rect;                                ///< of what has no points; notes hang from its upper left corner
  std::vector<std::vector<Point>> strokes;  ///< of ink; lines and polygons have one
  std::vector<Quad> quads;                  ///< of marked text: p[0] is where its lower edge begins
  std::string name;                         ///< of an icon or a stamp
  DKRGB colour{1, 0, 0};
  std::optional<DKRGB> interior;
  double lineWidth = 1, opacity = 1;
  istr author, subject, contents;
  std::optional<DKPopup> popup;
  DKDict* answered = nullptr;  ///< the comment that it answers, see dkAnnotIsAnswer
};
/// A new comment on top of the others, with a look that every program shows. nullptr, with an error, when there is
/// nothing to be seen of it.
DKDict* dkAnnotItemNew(DKPage* page, const DKNewComment& comment);

/// Takes a comment off the page with its window. Replies to it stay, as comments of their own.
int dkAnnotItemDelete(DKPage* page, DKDict* annot);

/// Moves a comment with its window, and leaves everything else of it as it is.
int dkAnnotItemMove(DKPage* page, DKDict* annot, double dx, double dy);

/// The text, which text boxes show on the page.
int dkAnnotItemSetContents(DKPage* page, DKDict* annot, istrview contents);
/// The author (T) or the subject (Subj).
int dkAnnotItemSetText(DKPage* page, DKDict* annot, DKName key, istrview text);
/// Another icon for a note, or another stamp of the same height.
int dkAnnotItemSetIconName(DKPage* page, DKDict* annot, std::string_view name);

/// Where its window stands; nothing when the file has no usable place.
std::optional<DKPopup> dkAnnotItemGetPopup(const DKDict* annot);
/// Makes the window when it has none.
int dkAnnotItemSetPopup(DKPage* page, DKDict* annot, const DKPopup& popup);

// ---- For the functions that change comments

/// Every edit begins with it: the comment becomes an object of the document and has today's date.
int dkAnnotItemTouch(DKPage* page, DKDict* annot);
/// Makes the look anew from what the comment says, and stores it. Notes have none: each program draws its own icon.
int dkAnnotItemWriteAppearance(DKPage* page, DKDict* annot);
/// Notes how far the shape lies within its rectangle.
void dkAnnotSetInnerRect(DKDict* annot, const Rect& rect, const Rect& inner);
/// Notes the colour of a text box, whose font stays.
void dkAnnotSetTextStyle(DKDict* annot, const DKRGB& colour);
