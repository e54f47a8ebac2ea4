// Where nothing can make room for a text that grows (a form, in which all stays where people fill it in; a label, a
// slide, the box of a poster), the blanks and letters of the paragraph that was edited come a little closer, and then
// they and its lines get smaller, before any of it is hidden.
#pragma once

#include <cstdint>
#include <vector>

#include "global/ichar.h"

struct DKTLStory;

/// Whether the last edit has made letters smaller. They have their size again before the next one.
bool vnkStoryIsFittedToForm(const DKTLStory& story);

/// Stands around an edit, for which the text is as it was written.
class VNKFormFit {
 public:
  explicit VNKFormFit(DKTLStory& story);
  /// The lines of all its paragraphs come closer, as far as these are set with white between them, and end above
  /// `ground` then; else nothing changes. Letters keep their size.
  int CloseUp(double ground);
  /// Once the edit was brought to the page, and there is no room for it: letters get smaller, down to `least` times
  /// their size, until the text ends above `ground` and, for `words`, each of them within its frame. What has no room
  /// even then is left as it is. Returns 0 or an error code.
  int Shrink(double least, double ground, bool words = false);
  /// Likewise; the text is as it was written then.
  int TakeBack();
  /// Both of them without bringing the text to its page.
  int ShrinkOnly(double least, double ground, bool words = false);
  int TakeBackOnly();

 private:
  std::uint32_t findEdited() const;
  bool mayFit() const;

  DKTLStory& story_;
  const std::vector<istr> paras_;
  const bool fitted_;
};
