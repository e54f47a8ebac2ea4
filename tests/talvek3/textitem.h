// A paragraph of an export, made by hand.
#pragma once

#include "corvan2/doc/items/ditem.h"

inline DItem text(istrview words, int heading = 0) {
  ParaInfo para;
  para.runs = {{istr(words)}};
  para.heading = heading;
  return {.what = para};
}
