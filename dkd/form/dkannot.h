// The appearances of annotations and form fields.
#pragma once

#include <memory>
#include <set>
#include <vector>

#include "dkd/document/dkpage.h"
#include "dkd/visual/dkpagecontent.h"

/// Bits of an annotation's F entry.
enum DKAnnotFlag {
  DK_ANNOT_HIDDEN = 2,
  DK_ANNOT_PRINT = 4,
  DK_ANNOT_NO_ZOOM = 8,
  DK_ANNOT_NO_ROTATE = 16,
  DK_ANNOT_NO_VIEW = 32
};

/// How a page's annotations are shown.
struct DKAnnotView {
  double zoom = 1;                   ///< annotations that do not zoom are as large as at 1
  const DKDict* pressed = nullptr;   ///< the one that the mouse holds down
  bool print = false;                ///< those that are for paper, not those for the screen
  const DKDict* scrolled = nullptr;  ///< the field that shows another part of what it holds, while somebody is in it
  Point scroll{};                    ///< how far that part lies to the right and below the beginning
  bool comments = true;              ///< without them only form fields are shown
  const std::set<const DKDict*>* wordless = nullptr;  ///< those that show no text, as it is written apart
  const std::set<DKRef>* without = nullptr;           ///< those that aren't shown at all
  bool fieldsLast = false;                            ///< above all comments, as some programs draw them
  bool asWritten = false;  ///< marker pens may hide the text under them, as other programs show it
};

/// The stream that shows an annotation in its present state; nullptr when it has none. Without a look of its own for
/// being pressed it has the usual one.
DKStream* dkAnnotGetAppearance(const DKDict* annot, bool pressed = false);
/// Whether it answers another comment. Answers are read with that one, under which they would lie, and aren't drawn.
bool dkAnnotIsAnswer(const DKDict* annot);
/// Whether the stored appearance doesn't count, for there is none, or the form leaves its texts to whoever shows them.
/// An empty state is an appearance: it is meant to show nothing.
bool dkAnnotIsDrawnByReader(DKDoc* doc, const DKDict* annot);
/// Whether it looks otherwise while the mouse holds it down.
bool dkAnnotHasPressedLook(const DKDict* annot);

/// The way that an appearance, behind its own Matrix, fills a rectangle. False when it has no size.
bool dkLookFit(const DKStream* appearance, const Rect& place, DKMatrix& matrix);
/// From the space of an appearance (behind its own Matrix) to the page, so that it fills `place`, as a rule the
/// annotation's rectangle. Annotations can keep their size or stand upright, whatever becomes of the page.
DKMatrix dkAnnotGetMatrix(const DKPage* page, const DKDict* annot, const Rect& place, const DKStream* appearance,
                          double zoom = 1);

/// How an annotation is drawn on its page: a form, and the way from there to the page.
struct DKAnnotDrawing {
  DKStream* form = nullptr;  ///< nullptr when it shows nothing; no object of the document when the file has no look
  DKMatrix matrix;
  DKObj layer;              ///< null for most
  bool multiplies = false;  ///< it darkens what lies under it
};
DKAnnotDrawing dkPageGetDrawing(const DKPage* page, const DKDict* annot, const DKAnnotView& view = {});

/// What an annotation shows, as a form where it stands on its page; nullptr when that is nothing.
std::unique_ptr<DKPageContent> dkPageGetAppearance(DKPage* page, const DKDict* annot, const DKAnnotView& view = {});
/// The appearances of a page's visible annotations, in drawing order, each as a form. Those that the file leaves out
/// are made, see dkannotlook.h.
std::vector<std::unique_ptr<DKPageContent>> dkPageGetAppearances(DKPage* page, const DKAnnotView& view = {});

/// Where an annotation is seen on its page: notes keep their size whatever the zoom. False when it isn't.
bool dkAnnotGetSeenRect(const DKPage* page, const DKDict* annot, Rect& rect, double zoom = 1);
/// Whether it is seen there at a point.
bool dkAnnotIsAt(const DKPage* page, const DKDict* annot, Point point, double zoom = 1);
