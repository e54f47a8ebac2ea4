/*
 * Builds, reads and changes PDF values in memory, and turns text into PDF strings and back. Arrays
 * take their blocks from a pool and grow by moving to a larger block, so a pointer to an item may
 * go stale at the next insertion. dkArrayGet resolves references, while insertion, comparison and
 * dumps work on values as stored. dkStringCreateText picks an encoding, and dkString2ichar
 * recognises it by the leading bytes.
 */
#include "dkd/object/dkobj.h"

#include <cmath>
#include <cstring>

#include "dkd/object/dknames.h"
#include "dkd/object/dkpdfdoc.h"
#include "global/vnknumbers.h"

const DKFrequentNames DKN;

std::int64_t DKObj::asInt(std::int64_t otherwise) const {
  if (type == DKType::Int) return integer;
  // The negated comparison also turns away NaN. The bound lies below 2^63, about 9.22e18, so the
  // cast is defined; -2.7 becomes -2.
  if (type != DKType::Real || !(std::fabs(real) < 9e18)) return otherwise;
  return static_cast<std::int64_t>(real);
}

double DKObj::asReal(double otherwise) const {
  return type == DKType::Real ? real : type == DKType::Int ? static_cast<double>(integer) : otherwise;
}

const DKSTRING* dkStringCreate(VNKChain& pool, std::string_view bytes, bool hex) {
  return pool.New<DKSTRING>(pool.Strdup(bytes), bytes.size(), hex);
}

const DKSTRING* dkStringCreateText(VNKChain& pool, istrview text) {
  std::string bytes;
  if (!dkTextToPDFDoc(text, bytes)) {
    // Starts over with the mark for UTF-16, high byte first: U+0394 follows as 03 94.
    bytes = "\xFE\xFF";
    for (const ichar c : text) {
      bytes += static_cast<char>(c >> 8);
      bytes += static_cast<char>(c);
    }
  }
  return dkStringCreate(pool, bytes);
}

istr dkString2ichar(std::string_view bytes) {
  if (bytes.starts_with("\xFE\xFF") || bytes.starts_with("\xFF\xFE")) return istrFromBytes(bytes);
  if (bytes.starts_with("\xEF\xBB\xBF")) return utf8toistr(bytes.substr(3));
  istr text;
  text.reserve(bytes.size());
  for (const char c : bytes) text += dkPDFDocToUnicode(static_cast<unsigned char>(c));
  return text;
}

bool dkObjEqual(const DKObj& a, const DKObj& b) {
  if (a.isNumber() && b.isNumber()) {
    // Two integers are compared exactly, as large ones would lose digits as doubles. Otherwise 1
    // equals 1.0004 but not 1.001.
    if (a.type == DKType::Int && b.type == DKType::Int) return a.integer == b.integer;
    return std::fabs(a.asReal() - b.asReal()) < 0.0005;
  }
  if (a.type != b.type) return false;
  switch (a.type) {
    case DKType::Null:
      return true;
    case DKType::Bool:
      return a.boolean == b.boolean;
    case DKType::String:
      return a.string->view() == b.string->view();
    case DKType::Ref:
      return a.ref == b.ref;
    default:
      // The types left here hold pointers in the union, so one comparison serves them. For names
      // that is enough, because they are interned.
      return a.dict == b.dict;
  }
}

std::string dkObjToString(const DKObj& value) {
  constexpr std::size_t kLongest = 256;
  std::string text;
  switch (value.type) {
    case DKType::Null:
      return "<null>";
    case DKType::Dict:
      return "<<dict>>";
    case DKType::Stream:
      return "<stream>";
    case DKType::Name:
      return "/" + std::string(value.name->view());
    case DKType::Word:
      return std::string(value.name->view());
    case DKType::Bool:
      return value.boolean ? "true" : "false";
    case DKType::Int:
      return std::to_string(value.integer);
    case DKType::Real:
      vnkAppendReal(text, value.real);
      return text;
    case DKType::Ref:
      return std::to_string(dkRefNumber(value.ref)) + " " + std::to_string(dkRefGeneration(value.ref)) + " R";
    case DKType::String:
      return istrtoDump(istrFromLatin1(value.string->view().substr(0, kLongest)));
    case DKType::Array:
      text = "[";
      for (const DKObj& item : *value.array) {
        // Tested before an item is added, so the text can pass the limit by one item. Nested
        // arrays are not entered, which also ends circular ones.
        if (text.size() > kLongest) return text + " ... ]";
        text += ' ';
        text += item.type == DKType::Array ? "[...]" : dkObjToString(item);
      }
      return text + " ]";
  }
  return text;
}

// ---- Arrays

static void growTo(DKArray* array, std::uint32_t capacity) {
  // The old block is not freed here; it stays with the pool.
  DKObj* items = array->pool->NewArray<DKObj>(capacity);
  if (array->count) std::memcpy(static_cast<void*>(items), array->items, array->count * sizeof(DKObj));
  array->items = items;
  array->capacity = capacity;
}

DKArray* dkArrayCreate(DKDoc* doc, VNKChain& pool, std::uint32_t capacity) {
  DKArray* array = pool.New<DKArray>(doc, &pool, DKRef{0}, nullptr, 0u, 0u);
  if (capacity) growTo(array, capacity);
  return array;
}

DKObj dkArrayGet(const DKArray* array, std::size_t index) {
  if (!array || index >= array->count) return {};
  return dkDocResolve(array->doc, array->items[index]);
}

void dkArrayAppend(DKArray* array, const DKObj& value) {
  dkArrayInsert(array, array->count, value);
}

void dkArrayInsert(DKArray* array, std::uint32_t index, const DKObj& value) {
  const DKObj copy = value;  // it may lie in the array that moves
  // Capacity goes 0, 4, 8, 16, so repeated appending seldom copies.
  if (array->count == array->capacity) growTo(array, array->capacity ? array->capacity * 2 : 4);
  if (index > array->count) index = array->count;
  std::memmove(static_cast<void*>(array->items + index + 1), array->items + index,
               (array->count - index) * sizeof(DKObj));
  array->items[index] = copy;
  ++array->count;
}

void dkArrayDelete(DKArray* array, std::uint32_t index) {
  if (index >= array->count) return;
  --array->count;
  // The count is already lowered: deleting index 1 of 5 items moves 4 - 1 = 3.
  std::memmove(static_cast<void*>(array->items + index), array->items + index + 1,
               (array->count - index) * sizeof(DKObj));
}

std::size_t dkArrayGetReals(const DKArray* array, double* values, std::size_t count) {
  for (std::size_t i = 0; i < count; ++i) {
    const DKObj value = dkArrayGet(array, i);
    // A null array or a short one ends here too, since dkArrayGet then gives null. Values from
    // this index on stay unwritten.
    if (!value.isNumber()) return i;
    values[i] = value.asReal();
  }
  return count;
}
