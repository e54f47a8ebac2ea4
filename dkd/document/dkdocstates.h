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

  /// Reads what the first state has to know, so that it costs no more than others: the document, or what other states
  /// of the same file know. Nothing is noted.
  void Prepare(DKDoc* doc);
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
  struct State {
    std::vector<Change> changes;  ///< back to the state before it
    std::size_t bytes;
    int version;
    std::shared_ptr<const DKSecuritySettings> saveSecurity;
    std::shared_ptr<void> redactions;
    std::vector<DKRef> changedPages;  ///< since the last save, which is to note them
  };
  struct Origin;  // what all documents of the file have in common
  struct Copies;  // of a document's streams
  class Encoder;
  class Decoder;
  void noteObjects(DKDoc* doc, State& state);

  std::unique_ptr<Origin> origin_;
  std::vector<ObjectPtr> objects_;  ///< in the newest state, by number; the trailer is number 0
  std::deque<State> states_;
};
