// Objects that a file gets otherwise than the document has them. Who changes one for a save keeps it here before: when
// this goes, the document has its own again.
#pragma once

#include <functional>
#include <vector>

#include "dkd/object/dkobj.h"
#include "global/vnkchain.h"

class DKKeptObjects {
 public:
  DKKeptObjects() = default;
  ~DKKeptObjects();
  DKKeptObjects(const DKKeptObjects&) = delete;
  DKKeptObjects& operator=(const DKKeptObjects&) = delete;

  // Not with what they contain.
  void Keep(DKDict* dict);
  void Keep(DKArray* array);
  void Keep(DKStream* stream);
  /// Gives a value a number that is only in the file.
  DKRef Add(DKDoc* doc, const DKObj& value);

  VNKChain pool;  ///< for what only the file has; goes with this

 private:
  std::vector<std::function<void()>> restore_;
};
