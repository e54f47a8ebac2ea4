#include "dkd/content/dkmovedcopy.h"

#include <array>
#include <map>
#include <tuple>

#include "dkd/document/dkdoc.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dkdictmatrix.h"
#include "dkd/object/dknames.h"

namespace {

// The bytes belong to the key, as a stream may get new ones.
using Key = std::tuple<const DKDict*, const char*, std::array<double, 6>>;

struct MovedCopies {
  std::map<Key, DKRef> known;
};

}  // namespace

// The copy goes into the file, so it lies in the document's pool.
DKObj dkDocGetMovedCopy(DKDoc* doc, const DKObj& object, const DKMatrix& matrix) {
  const DKStream* stream = object.asStream();
  const Key key{
      object.asDict(), stream ? stream->bytes : nullptr, {matrix.a, matrix.b, matrix.c, matrix.d, matrix.e, matrix.f}};
  DKRef& ref = dkDocCache<MovedCopies>(doc).known[key];
  if (ref) return DKObj::Ref(ref);
  DKDict* dict = dkDictCopy(doc, doc->pool, object.asDict());
  dkDictPutMatrix(dict, DKN.Matrix, matrix);
  if (stream) {
    DKStream* copy = doc->pool.New<DKStream>(*stream);
    copy->dict = dict;
    return DKObj::Ref(ref = dkDocAddObj(doc, DKObj(copy)));
  }
  return DKObj::Ref(ref = dkDocAddObj(doc, DKObj(dict)));
}
