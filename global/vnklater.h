// Output that is complete at once and written later, on any thread.
//
// What is copied from other files is only noted: laying out a file of many pictures takes no longer than its texts do.
#pragma once

#include <memory>
#include <vector>

#include "global/vnkfile.h"

class VNKLaterOutput : public VNKOutput {
 public:
  bool TakeLater(std::shared_ptr<VNKSource> source, std::uint64_t offset, std::uint64_t length) override;
  /// No more can be added then. Returns 0 or an error code; `out` has errors of its own.
  int WriteTo(VNKOutput& out);

 protected:
  int writeOut(const void* bytes, std::size_t size) override;

 private:
  struct Piece {
    std::string bytes;  ///< come first
    std::shared_ptr<VNKSource> source;
    std::uint64_t offset = 0, length = 0;
  };
  std::vector<Piece> pieces_;
};
