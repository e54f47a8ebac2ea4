// What moves to the side on its page when a text gets wider or narrower.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <unordered_map>
#include <vector>

#include "dkd/layout/dktlstory.h"

struct DKVisual;

/// The side of its frame at which a text stands.
enum class VNKSide : std::uint8_t { Left, Centre, Right };
constexpr double vnkSideOf(VNKSide side, double left, double right) {
  return side == VNKSide::Left ? left : side == VNKSide::Right ? right : (left + right) / 2;
}
/// Gives a text of one frame other edges, between which its lines end from now on, and lets it stand at one side of
/// them: a single line may have been read as standing at another one. Returns 0 or an error code.
int vnkStoryFitTo(DKTLStory& story, VNKSide side, const Rect& frame);

/// Within an edit of a story, whose own text it leaves alone. What fails stays where it is.
class VNKSideMoves {
 public:
  VNKSideMoves(DKTLStory& story, DKPage* page) : story_(story), page_(page) {}

  /// With its shadows, and with blanks that are texts of their own.
  void MoveText(const DKTLStory& other, double by, double up = 0);
  void Move(DKVisual* visual, double by, double up = 0);
  /// Moves each point of a path as far as `moveOf` tells for its x.
  void Reshape(DKVisual* path, const std::function<double(double x)>& moveOf);
  /// Links and comments that lie in an area.
  void MoveAnnots(const Rect& area, const std::function<double(Point)>& moveOf, double up = 0);
  /// To be called last: the other stories hear of it.
  void Tell();

 private:
  void damage(const Rect& area, bool annots = false);
  void findParts();

  DKTLStory& story_;
  DKPage* page_;
  std::unordered_map<const DKVisual*, Point> moved_;
  // Of the page, once a text moves:
  std::optional<std::unordered_map<const DKText*, DKVisual*>> shadows_;
  std::vector<DKText*> blanks_;
};
