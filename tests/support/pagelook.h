// What people see of a page, for judging what an edit has done to it. Nothing here asks the program's own judgement.
#pragma once

#include <cstdint>
#include <vector>

#include "dkd/object/dkobj.h"
#include "global/quad.h"

class DKFont;
struct DKPage;
struct DKText;
struct DKVisual;

struct SeenLetter {
  Rect body;  ///< from its baseline nearly up to the height of capitals
  std::uint32_t code;
  const DKFont* font;
  const DKText* text;  ///< only to know it again
};

/// A path, a picture or a shading.
struct SeenDrawing {
  const DKVisual* visual;  ///< only to know it again
  Rect box;
};

struct SeenPage {
  DKRef page = 0;
  std::vector<SeenLetter> letters;  ///< from below upwards; neither blanks nor dots
  std::vector<Rect> rules;          ///< likewise
  std::vector<SeenDrawing> drawings;
};
SeenPage lookAtPage(DKPage* page);
