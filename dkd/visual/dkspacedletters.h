// Letters that stand apart, each of which is a text of its own: so browsers print titles that are set wide.
//
// All of them have the same white behind them, however wide they are. Letters in the boxes of a form or in the columns
// of a table have the same distance from middle to middle, or far more white.
#pragma once

struct DKText;

/// What stands behind each letter of such a title, in the space of this one; 0 for all other texts.
double dkSpacedLetterGetSpace(const DKText* text);
