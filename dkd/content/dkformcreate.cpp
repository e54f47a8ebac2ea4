#include "dkd/content/dkformcreate.h"

#include "dkd/document/dkdoc.h"
#include "dkd/document/dkpage.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dkdictmatrix.h"
#include "dkd/object/dknames.h"

DKStream* dkFormCreate(DKDoc* doc, const Rect& box, const DKMatrix& matrix, const DKObj& resources,
                       std::string_view content, bool compress) {
  DKDict* dict = dkDictCreate(doc, doc->pool);
  dkDictPut(dict, DKN.Type, DKObj(DKN.XObject));
  dkDictPut(dict, DKN.Subtype, DKObj(DKN.Form));
  dkDictPut(dict, DKN.BBox, DKObj(dkRectToArray(doc, box)));
  if (!dkMatrixIsIdentity(matrix)) dkDictPutMatrix(dict, DKN.Matrix, matrix);
  dkDictPut(dict, DKN.Resources, resources);
  return dkStreamCreate(doc, doc->pool, dict, content, compress);
}
