// Whether all programs work out the same colours from functions, shadings, profiles and inks.
#pragma once

#include "dkd/object/dkobj.h"

class DKColourSpace;
struct DKRGB;
struct DKVisual;

/// As people see it: 0 for black, 1 for white.
double dkRGBGetLight(const DKRGB& colour);
/// The kinds and numbers that a function has to have are there, and none is at the edge of what can be worked out.
bool dkFunctionIsPlain(const DKObj& function);
/// What it gives are colours of that space: some programs cut off what is beyond them, and others go on.
bool dkFunctionStaysIn(const DKObj& function, const DKObj& space);
/// The more there is of an ink, the darker it gets, step by step: some programs take its full colour and thin that.
bool dkInksAreSteady(const DKColourSpace& space);
/// It has an extent, and colours along all of that.
bool dkShadingIsPlain(const DKDict* shading);
/// Black is dark and white is light, and colours are what their device has: some programs pass over profiles.
bool dkProfileIsPlain(const DKColourSpace& space);
/// What lies under it is only darkened.
bool dkVisualMultiplies(const DKVisual* visual);
/// Nothing shows through what is painted but on presses, and no blending turns black into white.
bool dkVisualIsBlendedAlike(const DKVisual* visual);
/// It hides all that lies under it.
bool dkVisualIsOpaque(const DKVisual* visual);
/// Where it doesn't, it is one even paint, in a group that is composed as usual.
bool dkVisualShinesAlike(DKDoc* doc, const DKVisual* visual);
/// All programs draw its lines: these have a width, and dashes a length.
bool dkVisualIsLinedAlike(const DKVisual* visual);
