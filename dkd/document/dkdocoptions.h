// What a document tells about itself and remembers for its window: how it opens, its grid and guides, and what it has.
#pragma once

#include <string>
#include <vector>

#include "global/ichar.h"

struct DKDoc;

// ---- How it opens

enum class DKPageMode { None, Outlines, Thumbnails, Attachments, Layers };

struct DKOpenAction {
  /// Those of a DKDest in its order, behind the reader's own choice.
  enum Fit { Default = 0, Page = 1, Zoom = 2, Rectangle = 3, VisibleWidth = 4, Width = 5 };
  int page = 0;
  Fit fit = Default;
  double zoom = 1;  ///< for Zoom
};

/// The place that the document wants to be opened at; false when it doesn't say.
bool dkDocGetOpenDest(DKDoc* doc, struct DKDest& dest);
DKOpenAction dkDocGetOpenAction(DKDoc* doc);
DKPageMode dkDocGetPageMode(DKDoc* doc);
/// False when the document already opened like this.
bool dkDocSetOpenAction(DKDoc* doc, const DKOpenAction& action, DKPageMode mode);

// ---- Grid and guides

struct DKDocOptions {
  bool showGuides = false, snapToGrid = false, showGrid = false;
  double gridSpacing = 72;  ///< in points
  int gridDivisions = 8;
  std::string displayUnits;
};
DKDocOptions dkDocReadOptions(DKDoc* doc);
/// They are saved with the document, but changing them is no change that asks for a save.
void dkDocWriteOptions(DKDoc* doc, const DKDocOptions& options);

// ---- What it has

bool dkDocIsMarked(DKDoc* doc);  ///< tagged, says the document
bool dkDocIsLinearized(DKDoc* doc);
bool dkDocHasFormFields(DKDoc* doc);
bool dkDocHasXFA(DKDoc* doc);  ///< a form that other programs build from XML data
/// The form is then what its fields are, for all programs. That counts as no change of the document by itself.
void dkDocRemoveXFA(DKDoc* doc);
bool dkDocHasJavaScript(DKDoc* doc);  ///< also in fields that are worked out from others
bool dkDocIsSigned(DKDoc* doc);       ///< a signature field was signed

/// Names of fonts that were added since the document was opened, the latest first.
void dkDocAddRecentlyAddedFontName(DKDoc* doc, istrview name);
const std::vector<istr>& dkDocGetRecentlyAddedFontNames(DKDoc* doc);
