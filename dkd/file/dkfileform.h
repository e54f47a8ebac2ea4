// How objects stand in a PDF file: behind their numbers, listed by place, with a trailer that ends it all. New files
// and additions to old ones are written with it.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "dkd/object/dkobj.h"

class VNKOutput;

/// What the end of a file says.
struct DKFileEnd {
  std::string keys;            ///< of the trailer: "/Root 1 0 R/Info 2 0 R"
  std::string id;              ///< that the document has had from its beginning; a new one for this version joins it
  bool inStream = false;       ///< the places are listed in a stream, not in a table
  std::uint64_t previous = 0;  ///< where an older list is that goes on holding; 0 for a new file
};

class DKFileForm {
 public:
  /// Places count from `header`, where "%PDF-" stands. `firstFree` is the first number that no object has.
  DKFileForm(VNKOutput& out, std::uint64_t header, std::uint32_t firstFree);

  /// The number of an object that only the file has.
  std::uint32_t NewNumber() { return size_++; }

  void Write(DKRef ref, std::string_view value);
  /// A stream: `dict` as text, without its Length. The bytes go into the output between the two.
  void BeginStream(DKRef ref, std::string_view dict, std::uint64_t length);
  void EndStream();
  /// An object that stands within an object stream.
  void NotePacked(std::uint32_t number, std::uint32_t container, std::uint32_t index);

  /// Returns 0 or an error code.
  int Finish(const DKFileEnd& end);

 private:
  struct Place {
    std::uint32_t number;
    std::uint8_t kind;  // as in a cross-reference stream: 0 free, 1 in the file, 2 in an object stream
    std::uint64_t offset;
    std::uint32_t index;
  };
  void begin(DKRef ref);
  void sortPlaces(const DKFileEnd& end);
  template <class Visit>
  void forEachRun(Visit visit) const;
  std::string listAsTable() const;
  std::string listAsRows(int width) const;
  std::string trailerOf(const DKFileEnd& end) const;

  VNKOutput& out_;
  std::uint64_t header_;
  std::uint32_t size_;
  std::vector<Place> places_;
};
