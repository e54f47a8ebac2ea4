// Lines beside pictures and initials are shorter than others for that reason alone: it says nothing of their
// paragraphs.
#pragma once

#include <cstdint>
#include <vector>

struct VNKGalley;
struct VNKPage;

/// For as long as it lives, such lines of a frame reach as far as others do.
class VNKUnpushed {
 public:
  VNKUnpushed(VNKPage& page, const VNKGalley& galley);
  ~VNKUnpushed();
  VNKUnpushed(const VNKUnpushed&) = delete;
  VNKUnpushed& operator=(const VNKUnpushed&) = delete;

 private:
  struct Before {
    std::uint32_t line;
    double left, right, textLeft;
  };
  void unpushFromInitials(const VNKGalley& galley);

  VNKPage& page_;
  std::vector<Before> before_;
};
