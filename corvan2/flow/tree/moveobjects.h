// Brings the objects of a page to where its tree has them now.
#pragma once

#include <functional>
#include <unordered_map>
#include <unordered_set>

#include "corvan2/flow/tree/treemoves.h"
#include "global/quad.h"

struct DKPathObject;
struct DKPage;

using VNKDamage = std::function<void(const Rect& area, bool annots)>;

/// `own` texts stay, for somebody else moves them. Returns what has moved, and how far.
std::unordered_map<const DKVisual*, Point> vnkPageMoveNodes(DKPage* page, const VNKTreeMoves& moves,
                                                            const std::unordered_set<const DKVisual*>& own,
                                                            const VNKDamage& damage);

/// Programs that paint the ground of each paragraph in a cell cut that out of the ground of the cell. Once one of them
/// moves, paper would be seen between them.
void vnkGroundFillHoles(DKPage* page, DKPathObject* ground);
