// PDF values: the tagged value DKObj and the interned names, strings, arrays and dictionaries that it points to.
//
// Containers and strings live in the memory pool of their document, or of a page or task, and are released with it.
// A value is copied freely: its copy points to the same container. Getters resolve references by loading the object
// they name; what is missing or of another type reads as null, 0 or an empty text, and is no error.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "global/ichar.h"
#include "global/vnkchain.h"

struct DKDoc;
struct DKDict;
struct DKArray;
struct DKStream;

// ---- Names

/// The one record of a name; names are equal exactly when their records are the same, on every thread.
struct DKNameRecord {
  std::uint32_t length;
  char text[1];  ///< with a zero behind it

  std::string_view view() const { return {text, length}; }
};
using DKName = const DKNameRecord*;

/// The interned name. Never freed.
DKName dkNameCreate(std::string_view text);

// ---- References

/// An object number and its generation, side by side. 0 names no object.
using DKRef = std::uint64_t;
constexpr DKRef dkRefMake(std::uint32_t number, std::uint32_t generation) {
  return static_cast<DKRef>(number) << 32 | generation;
}
constexpr std::uint32_t dkRefNumber(DKRef ref) {
  return static_cast<std::uint32_t>(ref >> 32);
}
constexpr std::uint32_t dkRefGeneration(DKRef ref) {
  return static_cast<std::uint32_t>(ref);
}

// ---- Values

struct DKSTRING {
  const char* bytes;
  std::size_t length;
  bool hex;  ///< was written in hexadecimal form and goes back so

  std::string_view view() const { return {bytes, length}; }
};

enum class DKType : std::uint8_t { Null, Dict, Name, String, Bool, Int, Real, Array, Ref, Stream, Word };

struct DKObj {
  DKType type = DKType::Null;
  union {
    std::int64_t integer = 0;
    double real;
    bool boolean;
    DKName name;  ///< also the text of a Word: a bare keyword, met only while content is read
    const DKSTRING* string;
    DKArray* array;
    DKDict* dict;
    DKStream* stream;
    DKRef ref;
  };

  DKObj() = default;
  explicit DKObj(std::int64_t value) : type(DKType::Int), integer(value) {}
  explicit DKObj(int value) : type(DKType::Int), integer(value) {}
  explicit DKObj(double value) : type(DKType::Real), real(value) {}
  explicit DKObj(bool value) : type(DKType::Bool), boolean(value) {}
  explicit DKObj(DKName value) : type(value ? DKType::Name : DKType::Null), name(value) {}
  explicit DKObj(const DKSTRING* value) : type(value ? DKType::String : DKType::Null), string(value) {}
  explicit DKObj(DKArray* value) : type(value ? DKType::Array : DKType::Null), array(value) {}
  explicit DKObj(DKDict* value) : type(value ? DKType::Dict : DKType::Null), dict(value) {}
  explicit DKObj(DKStream* value) : type(value ? DKType::Stream : DKType::Null), stream(value) {}
  static DKObj Ref(DKRef ref) {
    DKObj obj;
    obj.type = DKType::Ref;
    obj.ref = ref;
    return obj;
  }

  bool isNull() const { return type == DKType::Null; }
  bool isNumber() const { return type == DKType::Int || type == DKType::Real; }
  bool isName(DKName wanted) const { return type == DKType::Name && name == wanted; }

  /// The value as this type, or the given answer when it has another one.
  std::int64_t asInt(std::int64_t otherwise = 0) const;  ///< reals are cut toward zero
  double asReal(double otherwise = 0) const;
  bool asBool(bool otherwise = false) const { return type == DKType::Bool ? boolean : otherwise; }
  DKName asName() const { return type == DKType::Name ? name : nullptr; }
  std::string_view asString() const { return type == DKType::String ? string->view() : std::string_view(); }
  DKArray* asArray() const { return type == DKType::Array ? array : nullptr; }
  DKDict* asDict() const;  ///< of a stream, its dictionary
  DKStream* asStream() const { return type == DKType::Stream ? stream : nullptr; }
};

const DKSTRING* dkStringCreate(VNKChain& pool, std::string_view bytes, bool hex = false);

/// A PDF text string: PDFDocEncoding where that holds the text, else UTF-16.
const DKSTRING* dkStringCreateText(VNKChain& pool, istrview text);

/// The text of a PDF text string: UTF-16 or UTF-8 behind a byte-order mark, else PDFDocEncoding.
istr dkString2ichar(std::string_view bytes);

/// Equal values; containers are compared by identity, numbers within 0.0005.
bool dkObjEqual(const DKObj& a, const DKObj& b);

/// A short text for messages and dumps.
std::string dkObjToString(const DKObj& value);

/// The value that a reference names, loaded when need be; any other value is itself.
DKObj dkDocResolve(DKDoc* doc, const DKObj& value);

// ---- Arrays

struct DKArray {
  DKDoc* doc;
  VNKChain* pool;
  DKRef ref;  ///< 0 for a direct array
  DKObj* items;
  std::uint32_t count, capacity;

  const DKObj* begin() const { return items; }
  const DKObj* end() const { return items + count; }
};

DKArray* dkArrayCreate(DKDoc* doc, VNKChain& pool, std::uint32_t capacity = 0);
DKObj dkArrayGet(const DKArray* array, std::size_t index);  ///< resolved; null beyond the end
void dkArrayAppend(DKArray* array, const DKObj& value);
void dkArrayInsert(DKArray* array, std::uint32_t index, const DKObj& value);
void dkArrayDelete(DKArray* array, std::uint32_t index);
inline std::uint32_t dkArrayGetCount(const DKArray* array) {
  return array ? array->count : 0;
}
/// Reads up to `count` numbers and gives how many leading ones there were.
std::size_t dkArrayGetReals(const DKArray* array, double* values, std::size_t count);

// ---- Dictionaries

struct DKDictEntry {
  DKName key;
  DKObj value;
};

/// Entries stand in the order of their keys' bytes.
struct DKDict {
  DKDoc* doc;
  VNKChain* pool;
  DKRef ref;  ///< 0 for a direct dictionary
  DKDictEntry* entries;
  std::uint32_t count, capacity;

  const DKDictEntry* begin() const { return entries; }
  const DKDictEntry* end() const { return entries + count; }
};

DKDict* dkDictCreate(DKDoc* doc, VNKChain& pool);
/// A dictionary of many entries at once; the last of two equal keys wins. Faster than putting one after the other.
DKDict* dkDictCreateFrom(DKDoc* doc, VNKChain& pool, DKDictEntry* entries, std::size_t count);
const DKObj* dkDictFind(const DKDict* dict, DKName key);  ///< as stored, or nullptr
DKObj dkDictGet(const DKDict* dict, DKName key);          ///< resolved; null when missing
/// A change takes the identity from an object, see dkobjectids.h.
void dkDictPut(DKDict* dict, DKName key, const DKObj& value);
/// A new dictionary with the same entries, but no identity of its own; an empty one for nullptr.
DKDict* dkDictCopy(DKDoc* doc, VNKChain& pool, const DKDict* dict);
/// The dictionary or array under a key; a new direct one when there is none.
DKDict* dkDictMakeDict(DKDict* dict, DKName key);
DKArray* dkDictMakeArray(DKDict* dict, DKName key);

bool dkDictRemove(DKDict* dict, DKName key);

inline DKDict* dkDictGetDict(const DKDict* dict, DKName key) {
  return dkDictGet(dict, key).asDict();
}
inline DKArray* dkDictGetArray(const DKDict* dict, DKName key) {
  return dkDictGet(dict, key).asArray();
}
inline DKName dkDictGetName(const DKDict* dict, DKName key) {
  return dkDictGet(dict, key).asName();
}
inline std::int64_t dkDictGetInt(const DKDict* dict, DKName key, std::int64_t otherwise = 0) {
  return dkDictGet(dict, key).asInt(otherwise);
}
inline double dkDictGetReal(const DKDict* dict, DKName key, double otherwise = 0) {
  return dkDictGet(dict, key).asReal(otherwise);
}
