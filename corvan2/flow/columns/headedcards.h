// Cards without a frame: texts beside each other, each below a bar of its own, as on pages that present people.
#pragma once

#include <optional>
#include <vector>

#include "corvan2/flow/state/flowcolumns.h"

/// Such a row, where it stood at first; its cards are as high as the fullest of them needs.
struct VNKHeadedCards {
  Rect own;                  ///< the card with the edited text
  std::vector<Rect> others;  ///< beside it
  double white = 0;          ///< below what stands in the own card; less than 0 where that reaches farther down
};

/// `text`: the lines of the edited frame at first. Nothing where they stand in no such card.
std::optional<VNKHeadedCards> vnkFlowFindHeadedCards(const VNKFlowColumn& column, Rect text);
