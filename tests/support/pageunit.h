// Tests draw small pages, which are easy to write, and may show them as large as people's paper: places on these are
// told in the points of the small one.
#pragma once

#include "dkd/document/dkdoc.h"

inline const DKName kPageUnit = dkNameCreate("TestUnit");

inline double pageUnitOf(const DKDoc* doc) {
  const DKObj* unit = dkDictFind(doc->catalog, kPageUnit);
  return unit ? unit->asReal() : 1;
}
