// Text boxes as people take hold of them: a frame with all that is set in it, whatever pieces its file has.
#pragma once

#include <vector>

#include "dkd/layout/dktlstory.h"

struct VNKTextBox {
  std::vector<DKVisual*> objects;  ///< its texts, with the lines under them and the colours behind them
  Quad frame;                      ///< in page space
  std::vector<DKDict*> annots;     ///< links and highlights on its words, and notes beside them
  std::size_t paras = 0;
};

/// The text boxes of which all objects are among these. Texts in groups and those that can't be read belong to none.
std::vector<VNKTextBox> vnkPageFindTextBoxes(DKPage* page, const std::vector<DKVisual*>& objects);

/// The one that a text stands in. False for other objects, and for a text that belongs to none.
bool vnkPageFindTextBox(DKPage* page, const DKVisual* text, VNKTextBox& box);
/// The same for its paragraph alone, as far as that stands in this box.
bool vnkPageFindTextPara(DKPage* page, const DKVisual* text, VNKTextBox& para);

/// Gives the box of a text another frame, in page space: letters keep their size, and lines are set anew. `box` is what
/// it has become. Returns 0 or an error code.
int vnkTextBoxResize(DKPage* page, const DKVisual* text, const Quad& frame, VNKTextBox& box);
