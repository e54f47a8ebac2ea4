// What is known of a page when its paragraphs are looked for.
#pragma once

#include <utility>
#include <vector>

#include "corvan2/page/frames/beside.h"
#include "corvan2/page/frames/columnends.h"
#include "corvan2/page/frames/formrows.h"
#include "corvan2/page/frames/linesaround.h"
#include "corvan2/page/lines/linefacts.h"
#include "corvan2/page/paragraphs/cellfigures.h"
#include "corvan2/page/paragraphs/cellrooms.h"
#include "corvan2/page/paragraphs/tablerows.h"
#include "corvan2/page/paragraphs/taggedlines.h"
#include "corvan2/page/sheet/margins.h"
#include "dkd/layout/dkdrawnbullets.h"

struct VNKParaFacts {
  VNKParaFacts(VNKPage& page, const VNKSurroundings& around);

  VNKPage& page;
  const VNKSurroundings& around;
  const VNKLinesAround linesAround;
  const VNKBeside beside;
  const VNKCellRooms cells;
  const VNKCellFigures figures;
  const VNKTableRows tables;
  const VNKColumnEnds columns;
  const VNKFormRows rows;
  const VNKTaggedLines browser;
  std::vector<VNKMargins> margins;       ///< by turn
  std::vector<DKTLBulletPaths> bullets;  ///< likewise
  /// Whether sentences go on so far below, in letters of a size. The rows of a list tell nothing of that. `times`: one
  /// more than those that the asker counts for himself.
  bool HasTextWithLeading(double size, double leading, std::ptrdiff_t times = 1) const;
  /// How far below most sentences in letters of a size go on; nothing without any.
  std::optional<double> FindLeading(double size) const;

 private:
  std::vector<std::pair<double, double>> leadings_;  ///< by size, of lines within sentences
};

/// Whether one of two lines is larger only by a few words, such as names in a larger font. Program text has numbers as
/// small as each other.
bool vnkLinesHaveSameText(const VNKPage& page, const VNKLine& a, const VNKLine& b);
