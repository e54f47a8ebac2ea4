// What a document was at several moments, so that it can go back there.
//
// A state holds the objects that were changed since the one before it; what was never read is still in the file. So it
// costs what an edit touches, however long the document is.
#pragma once

#include <deque>
#include <memory>
#include <string>
#include <vector>

#include "dkd/file/dkxref.h"

struct DKDoc;
struct DKSecuritySettings;

class DKDocStates {
 public:
  /// For an open document, and for those that come back from here.
  explicit DKDocStates(const DKDoc* doc);
  ~DKDocStates();
  DKDocStates(const DKDocStates&) = delete;
  DKDocStates& operator=(const DKDocStates&) = delete;

  /// Whether the document is of the file that these states are of.
  bool AreOf(const DKDoc* doc) const;

  /// Does the work of the next `Add` now, which costs next to nothing then, as long as nothing has changed.
  int Prepare(DKDoc* doc);
  /// Takes over what other states of the same file know of it. Nothing is noted.
  void Prepare(const DKDocStates& other);

  /// Notes what the document is now. Returns 0, or an error code when a page cannot be written.
  int Add(DKDoc* doc);
  /// Forgets the newest state.
  void Drop();
  void DropOldest();
  /// The document as it was in the newest state, which is forgotten; nullptr with an error when that cannot be.
  std::unique_ptr<DKDoc> Take();

  std::size_t GetBytes() const;  ///< that all states hold

 private:
  // The bytes of a stream that is not the file's. The document's own copy goes with it; this one stays.
  using Data = std::shared_ptr<const std::string>;
  struct Object {
    std::string code;
    Data data;
  };
  using ObjectPtr = std::shared_ptr<const Object>;  // nullptr: as in the file
  struct Change {
    std::uint32_t number;
    ObjectPtr before;
  };
  struct Changes {
    std::vector<Change> objects;
    std::size_t bytes = 0;
  };
  struct State {
    Changes changes;  ///< back to the state before it
    int version;
    std::shared_ptr<const DKSecuritySettings> saveSecurity;
    std::shared_ptr<void> redactions;
    std::vector<DKRef> changedPages;  ///< since the last save, which is to note them
  };
  struct Origin;  // what all documents of the file have in common
  struct Copies;  // of a document's streams
  class Encoder;
  class Decoder;
  struct Prepared {
    const DKDoc* doc = nullptr;  ///< nullptr: nothing is prepared
    std::uint64_t moment = 0;    ///< its number of changes
    Changes changes;
  };
  Changes noteObjects(DKDoc* doc);
  void takeBack(Changes& changes);
  bool isPrepared(const DKDoc* doc) const;
  void forgetPrepared();

  std::unique_ptr<Origin> origin_;
  std::vector<ObjectPtr> objects_;  ///< in the newest state, by number; the trailer is number 0
  std::deque<State> states_;
  Prepared prepared_;  ///< for the next state
};
