// What was found on a page is kept until its objects change.
#pragma once

#include <cstdint>
#include <memory>

struct DKPage;

class VNKPageState {
 public:
  VNKPageState() = default;
  explicit VNKPageState(DKPage* page);
  /// Whether the page is as it was then.
  bool Holds(DKPage* page) const;
  /// What has become of its texts since then doesn't count.
  void TakeTexts(DKPage* page);
  /// Its objects were released.
  bool IsGone() const { return life_.expired(); }

 private:
  std::weak_ptr<const void> life_;  ///< of the page's objects
  std::uint32_t changeCount_ = 0;
  std::size_t texts_ = 0;
};
