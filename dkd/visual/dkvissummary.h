// What page objects have in common: menus, buttons and dialogs for several objects begin with it.
#pragma once

#include <vector>

#include "dkd/visual/dkvisual.h"

template <class T>
struct DKCommon {
  enum State {
    None,  ///< no object has it
    Same,
    Mixed  ///< they differ, or only some have it
  } state = None;
  T value{};  ///< that of the first one when they differ

  bool Is(const T& other) const { return state == Same && value == other; }
};

struct DKVisSummary {
  DKCommon<DKColour> fill, line;  ///< of paths and texts, also of those in groups
  DKCommon<double> width;         ///< of those that have lines
  DKCommon<std::vector<double>> dash;
  DKCommon<int> arrowStart, arrowEnd;  ///< of lines that can have heads
  DKCommon<double> opacity;
  DKCommon<double> border;  ///< its width
  DKCommon<DKColour> background;
  DKCommon<double> angle, skew;     ///< degrees, counter-clockwise and to the right
  DKCommon<double> scaleX, scaleY;  ///< of forms, whose content has a size of its own; 1 for all others
};

/// `shown` leads from page space to where the angles are measured.
DKVisSummary dkVisListSummarise(const std::vector<DKVisual*>& objects, const DKMatrix& shown = {});
