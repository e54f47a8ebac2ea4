// What people see of a page, for judging what an edit has done to it. Nothing here asks the program's own judgement.
#pragma once

#include <cmath>
#include <cstdint>
#include <optional>
#include <vector>

#include "dkd/content/dkcolour.h"
#include "global/ichar.h"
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
  double size;
  bool upright;
  double turn;                  ///< of its line, in radians
  Rect turned;                  ///< `body` when the page is turned back by that: slanting letters have too large a box
  ichar read;                   ///< another font may have another code for it
  std::optional<DKRGB> colour;  ///< nothing for patterns and outlines
  int order;                    ///< in which it was drawn, among all of the page
};

/// A path, a picture or a shading.
struct SeenDrawing {
  const DKVisual* visual;  ///< only to know it again
  Rect box;
  int order;
  bool picture;
  bool ground;                  ///< one filled shape; text stands on it
  bool closed;                  ///< one shape around what stands in it, filled or not
  bool opaque;                  ///< hides what lies beneath
  bool covers;                  ///< no mere outline, which may run around the whole page
  bool seen;                    ///< by people: no dot, and no ground of the colour that it stands on
  std::optional<DKRGB> colour;  ///< of a ground
};

struct SeenPage {
  DKRef page = 0;
  Rect paper;
  double foot = -HUGE_VAL;            ///< where text ends on the pages around it, if somebody has looked
  std::vector<SeenLetter> letters;    ///< from below upwards; neither blanks nor dots
  std::vector<Rect> rules;            ///< likewise
  std::vector<SeenDrawing> drawings;  ///< as they were drawn
  std::vector<Rect> fields;           ///< to be filled in
};
SeenPage lookAtPage(DKPage* page);

/// Whether a letter is one that is missed: neither a blank nor part of a leader.
bool isInk(ichar letter);

constexpr DKRGB kPaper{1, 1, 1};
constexpr float kReadable = 0.12F;  ///< so much letters have to differ from their ground
bool isAlike(const DKRGB& a, const DKRGB& b, float within = kReadable);
