// Arrow heads on the lines of a page.
//
// A line with heads lies in a group of its own, with the heads behind it. It ends within its heads and so is shorter
// than it was drawn. The mark of the group keeps both styles in the file, so the heads can be taken off again, and then
// the line has its old length.
#pragma once

#include <vector>

#include "dkd/visual/dkattached.h"

/// 0 is none, 1 a bar, 2 and 3 squares, 4 and 5 circles, 6 to 8 filled arrows, 9 and 10 open ones.
struct DKArrowStyles {
  int start = 0, end = 0;
};
constexpr int kLastArrowStyle = 10;

DKArrowStyles dkPathGetArrowStyles(const DKVisual* line);
/// -1 leaves a style as it is. Returns 0 or an error code.
int dkPathSetArrows(DKPage* page, DKPathObject* line, int start, int end);

/// The lines in an object that can have heads: open ones that are painted as lines.
std::vector<DKPathObject*> dkVisGetLines(DKVisual* visual);

/// The ends of an object that is a single straight line, there where its heads end; nullptr for all others.
DKPathObject* dkVisGetLineEnds(DKVisual* visual, Point& from, Point& to);

/// The group around a line and its heads, for any of them; nullptr for all other objects.
DKGroup* dkPathGetArrowGroup(const DKVisual* path);
bool dkPathIsArrowHead(const DKVisual* path);

/// Heads depend on the width, colour and direction of their line.
extern const DKAttachedKind kArrowHeads;
