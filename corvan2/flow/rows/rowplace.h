// Where one text of a row stands, and a new one below it.
#pragma once

#include "dkd/layout/dktlpara.h"

struct VNKRowPlace {
  double left = 0, right = 0;         ///< of its letters
  double base = 0;                    ///< higher than the others where it has a note below it
  double from = 0, to = 0;            ///< the room that the texts beside it leave in all rows
  DKTLAlign align = DKTLAlign::Left;  ///< as it stands among those above and below it
  bool number = false;                ///< digits and signs
};
