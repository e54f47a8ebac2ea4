// Text boxes as people take hold of them: a frame with all that is set in it, whatever pieces its file has.
#pragma once

#include <vector>

#include "dkd/edit/dksel.h"

struct VNKTextBox {
  std::vector<DKVisual*> objects;  ///< its texts, with the lines under them and the colours behind them
  Quad frame;                      ///< in page space
  std::vector<DKDict*> annots;     ///< links and highlights on its words, and notes beside them
  std::size_t paras = 0;
  bool fromRight = false;  ///< its lines are read from there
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

// ---- Made and linked by hand

/// Makes a frame on an empty place, `box` of the page as it is shown, and puts a line of text into it. The frame keeps
/// its width and grows down to the next text. `at` is behind the text then. An error when no font has the letters.
int vnkPageNewTextBox(DKPage* page, const Rect& box, DKFont* font, double size, istrview text, DKTLSelection& at);

/// An empty frame, likewise, which may grow as far; `fromRight`: its lines are read from there.
DKTLGalley vnkPageNewGalley(DKPage* page, const Rect& box, bool fromRight);

/// Lets the text of a story flow on into such a frame, now or when it needs the room.
int vnkAddGalley(DKTLStory& story, const DKTLGalley& galley);
/// Lets the text of a story flow on into the frames of another one; that one is gone then.
int vnkLinkStories(DKTLStory& story, DKTLStory& next);
/// Takes a frame out of a story that has others. It has a story of its own then.
int vnkUnlinkGalley(DKTLStory& story, std::uint32_t galley);
