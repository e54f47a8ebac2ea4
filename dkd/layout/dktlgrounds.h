// Some programs draw the ground of a text line by line, each line on its own strip. What is typed there, and the lines
// that move down for it, would lie under the strips of the lines below: so these go beneath the whole text first.
#pragma once

#include <vector>

struct DKTLStory;
struct DKVisual;

/// The strips between a story's texts.
class DKTLGrounds {
 public:
  DKTLGrounds() = default;
  /// Finds them; nothing changes.
  explicit DKTLGrounds(const DKTLStory& story);

  /// Before an edit.
  void Lower(DKTLStory& story);
  /// When the text is what it was: they may cut the tails of its letters again.
  void PutBack(DKTLStory& story);

 private:
  struct Strip {
    DKVisual* path;
    DKVisual* first;         ///< of the text: it goes right before this
    DKVisual *after, *next;  ///< where it stands in the file; nullptr for the ends of its group
  };
  static void damage(DKTLStory& story, const Strip& strip);

  std::vector<Strip> strips_;
  bool lowered_ = false;
};
