// The graphics state as objects keep it: one record serves all objects that were painted with the same state.
#pragma once

#include "dkd/content/dkcolour.h"
#include "global/quad.h"

class DKFont;

enum class DKBlend : std::uint8_t {
  Normal,
  Multiply,
  Screen,
  Overlay,
  Darken,
  Lighten,
  ColorDodge,
  ColorBurn,
  HardLight,
  SoftLight,
  Difference,
  Exclusion,
  Hue,
  Saturation,
  Color,
  Luminosity
};

struct DKDash {
  const double* lengths = nullptr;
  std::uint32_t count = 0;  ///< 0: a solid line
  double phase = 0;
};

/// What text operators have set. A form begins with what holds where it is drawn.
struct DKTextState {
  DKFont* font = nullptr;
  DKObj fontObject;  ///< as the resources name it
  double size = 0, charSpace = 0, wordSpace = 0, scale = 1, leading = 0, rise = 0;
  int mode = 0;
};

struct DKGState {
  DKColour fill, stroke;
  double lineWidth = 1, miterLimit = 10, flatness = 0;
  int lineCap = 0, lineJoin = 0;
  DKDash dash;
  DKName intent = nullptr;

  /// The entries of all ExtGState dictionaries that hold, as one dictionary; what follows is read from it.
  const DKDict* ext = nullptr;
  double fillAlpha = 1, strokeAlpha = 1;
  DKBlend blend = DKBlend::Normal;
  const DKDict* softMask = nullptr;
  DKMatrix softMaskMatrix;  ///< the space in which the mask's group was set
};

DKBlend dkBlendFromName(const DKObj& value);  ///< of an array the first known one
DKName dkBlendGetName(DKBlend blend);
