// What text that grew has brought to another place of its column, or to the next page, belongs where it would stand if
// its column had no end. The dictionaries of pages say where that is, so that it comes back when text is deleted, also
// after saving.
//
// They speak of areas. Whatever happened there otherwise, the area no longer is as high as its contents: then all these
// notes are passed over, and things stay where they are.
#pragma once

#include <vector>

#include "global/quad.h"

struct DKPage;

struct VNKMoved {
  Rect box;                ///< of what stands there now
  Point by;                ///< from there to where it belongs
  DKPage* home = nullptr;  ///< the page of its column
  /// What stands far below the text goes down only when that comes near: the text has pushed it so far, and of that it
  /// has kept its place by so much.
  double down = 0, kept = 0;

  bool Has(const Rect& what) const {
    Rect area = box;  // perhaps that of a line
    rectGrow(area, 0.1, 0.1);
    return rectHasPoint(area, rectCentre(what));
  }
};

/// Where the text of a column may end, for lines that stay together can end it higher up.
struct VNKFoot {
  double left, bottom;
  double reached = 1e9;  ///< so far down the file had filled it
};

/// The pages that notes join with this one, itself among them, in their order. Empty when there are none, or when some
/// of them are gone.
std::vector<DKPage*> vnkPageFindMovedTogether(DKPage* page);
std::vector<VNKMoved> vnkPageGetMoved(DKPage* page);
/// Takes the notes off all pages that these join: they don't hold any more.
void vnkPageForgetMoved(DKPage* page);
/// Whether text that had no room has made this page.
bool vnkPageIsAdded(const DKPage* page);
void vnkPageNoteMoved(DKPage* page, const std::vector<VNKMoved>& moved, bool added);
std::vector<VNKFoot> vnkPageGetFeet(const DKPage* page);
/// Only pages with notes have them.
void vnkPageNoteFeet(DKPage* page, const std::vector<VNKFoot>& feet);
