// What objects are painted with, or seen through, and has objects itself: the cells of tiling patterns and the forms of
// soft masks.
//
// Each is read onto a sheet, a page that is none of the document's. There its objects lie where they are seen on the
// page, and are asked and edited like those of any other. Documents share patterns and masks among many pages, so what
// changes on a sheet becomes a new one, for the objects of this page only.
#pragma once

#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "dkd/document/dkpage.h"

struct DKGroup;
struct DKVisual;

/// How a pattern repeats its cell.
struct DKTiling {
  Rect cell;                    ///< in the pattern's space
  double stepX = 0, stepY = 0;  ///< there; never 0
  DKMatrix toPage;              ///< of the cell that the sheet shows
  bool coloured = true;         ///< else all of it has the colour that it is painted with
};

struct DKSheet {
  DKPage page;
  std::optional<DKTiling> tiling;  ///< of a pattern; masks have none
  Rect area;                       ///< that the objects take up which are painted with it, in page space
  DKVisual* painted = nullptr;     ///< one of them
  const DKSheet* outer = nullptr;  ///< where these objects are; nullptr for those of the page itself
  bool editable = false;  ///< else changes are refused: it, or what is painted with it, could not be read whole
};

enum class DKSheets { All, Patterns };

/// Calls `visit` for each sheet of a page, then for those that it is painted with in turn. One that `visit` has changed
/// is written when all within it are done. What draws itself is visited once. Returns 0, or the first error: the page
/// keeps its old ones then.
int dkPageForEachSheet(DKPage* page, const std::function<int(DKSheet& sheet)>& visit, DKSheets which = DKSheets::All);

/// Whether it is a pattern that has colours of its own; else all of it is painted in one, or it is a mask.
bool dkSheetHasColours(const DKSheet& sheet);

/// What places of the page show of a sheet. A pattern is repeated, so it may show several parts in one place.
std::vector<Quad> dkSheetGetPlaces(const DKSheet& sheet, std::span<const Quad> places);

/// Reads a form onto an empty sheet, as it is drawn on the page `around`. Gives the form, whose changes
/// dkPageWriteForms writes; nullptr when it can't be written anew.
DKGroup* dkSheetReadForm(DKPage& sheet, const DKPage* around, DKStream* form, const DKDict* resources,
                         const DKMatrix& matrix);
