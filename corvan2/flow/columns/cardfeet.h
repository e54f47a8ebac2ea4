// Cards beside each other that end at one height, perhaps with a button each: the fullest one says where that is.
#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "corvan2/flow/state/flowcolumns.h"

struct VNKFlowSheet;

/// As high as one, and on its left or right. Of what is drawn several times only the first.
std::vector<const VNKPageRoom*> vnkFlowFindCardsBeside(const VNKFlowSheet& sheet, const Rect& card);
/// Cards in a row that begin at one height, and each end with their own text: the lowest foot of the others. None where
/// something else stands below a shorter one of them, as that needs no room of a longer one.
std::optional<double> vnkFlowFindLowestBeside(const VNKFlowSheet& sheet, const VNKFlowColumn& column, const Rect& card);
/// Where what all cards beside one have at their feet begins. `below`: the text in the own one.
std::optional<double> vnkFlowFindCardFoot(const VNKFlowSheet& sheet, const VNKFlowColumn& column, const Rect& card,
                                          double below);
/// The foot of a card has gone down by so much: those beside it get as high, unless they are `known` to do so, and what
/// stands at their feet from that height on goes along.
void vnkFlowGrowCardsBeside(VNKFlowSheet& sheet, const Rect& card, double foot, double by,
                            const std::function<bool(const VNKFlowItem&)>& known);
