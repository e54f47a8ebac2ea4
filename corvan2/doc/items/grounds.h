// What lies behind the texts of a page: areas of one colour, and ruled lines.
#pragma once

#include <optional>
#include <vector>

#include "corvan2/doc/items/ditem.h"
#include "dkd/content/dkcolour.h"
#include "global/quad.h"

struct DKPage;
struct DKPathObject;

/// Whether nobody sees this colour on paper.
bool vnkIsWhite(const DKRGB& colour);
/// What paper makes of a colour that is laid on it with so much strength.
DKRGB vnkGetOnPaper(const DKRGB& colour, double strength);

/// A ruled line across the page.
struct VNKGroundLine {
  Rect box;  ///< may be without height
  DKRGB colour;
  double height = 0;    ///< how thick it is
  bool round = false;   ///< an area with round corners
  bool dashed = false;  ///< to cut along
};

class VNKGrounds {
 public:
  /// All places are those of the page as it is shown.
  explicit VNKGrounds(const DKPage* page);

  /// The plain colour behind most of a box; none on white paper, nor over pictures.
  /// `cards`: also that of cards with soft corners, on which whole tables may stand.
  std::optional<DKRGB> At(const Rect& box, bool cards = false) const;
  /// Whether white letters there would be seen by nobody. Where that isn't sure they would.
  bool IsPaper(const Rect& box) const;
  /// The line that runs along most of the way between two points, which lie beside or above each other. `white`: there
  /// is a ground on which people see white lines, too.
  std::optional<ParaRule> AlongLine(Point from, Point to, bool white = false) const;
  /// Coloured areas in drawing order, without those of pictures.
  std::vector<VNKGroundLine> GetAreas() const;
  /// All lines from left to right that are so long and can be seen.
  std::vector<VNKGroundLine> GetAcross(double least) const;

 private:
  struct Area {
    Rect box;
    std::optional<DKRGB> colour;  ///< none for pictures
    bool round = false, card = false, dashed = false;
    double height = 0;  ///< how thick a line is
  };
  void addPath(const DKPathObject& path, const Rect& seen, const DKMatrix& shown);

  std::vector<Area> areas_;  ///< in drawing order
  std::vector<Area> lines_;
  std::vector<Rect> shapes_;  ///< anything else that isn't white
  bool many_ = false;         ///< too much is drawn to look at it
};
