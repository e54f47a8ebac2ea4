#include "dkd/object/dkdictmatrix.h"

DKMatrix dkDictGetMatrix(const DKDict* dict, DKName key) {
  double m[6];
  if (dkArrayGetReals(dkDictGetArray(dict, key), m, 6) != 6) return {};
  return {m[0], m[1], m[2], m[3], m[4], m[5]};
}

void dkDictPutMatrix(DKDict* dict, DKName key, const DKMatrix& m) {
  DKArray* numbers = dkArrayCreate(dict->doc, *dict->pool, 6);
  for (const double each : {m.a, m.b, m.c, m.d, m.e, m.f}) dkArrayAppend(numbers, DKObj(each));
  dkDictPut(dict, key, DKObj(numbers));
}
