// A new row is made of the one above it, as the tree of the page has that: with its grounds and rules.
#pragma once

#include <optional>
#include <vector>

#include "corvan2/flow/rows/ownrow.h"
#include "dkd/edit/dksel.h"
#include "global/quad.h"

struct DKPage;

/// A row without texts yet.
struct VNKTreeRow {
  double top = 0, bottom = 0, base = 0;  ///< the last one: of its first lines
  Rect table = {};
  std::vector<double> columns = {};      ///< their edges from left to right
  std::vector<VNKRowPlace> places = {};  ///< of the texts above
};

/// Whether a caret at a place of its page stands behind the last text of a row that has another one like it above or
/// below.
bool vnkEndsTreeRow(const DKTLSelection& caret, Point at);
/// Makes an empty row below the one at a place. Returns VNK_NOT_IN_SCOPE, with nothing changed, where none is.
int vnkPageAddTreeRow(DKPage* page, Point at, VNKTreeRow& made);
/// Where its columns are now: a long text in the first cells may have made these wider, and moved the others. None
/// where the page has another row there.
std::optional<VNKTreeRow> vnkFindTreeRowAgain(DKPage* page, const VNKRowPlace& first, double base);
