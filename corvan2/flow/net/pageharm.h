// What is wrong with a page for whoever reads it, counted in letters. Pages have some of it from the beginning, so only
// more of it tells of an edit, see pageguard.h.
#pragma once

#include <algorithm>
#include <unordered_set>

struct DKPage;
struct DKText;

/// In letters.
struct VNKHarm {
  static constexpr int kTorn = 20;  ///< letters that a torn drawing is worth at most

  int hidden = 0;   ///< that found no room
  int lying = 0;    ///< on others
  int crossed = 0;  ///< by lines
  int unseen = 0;   ///< under fields and pictures, of the colour that they stand on, beyond the paper
  int covered = 0;  ///< those of them under fields and pictures
  int pressed = 0;  ///< that nearly touch the next line of another text
  int torn = 0;     ///< no letters: drawings that came apart, see torndrawings.h

  /// What lies on other text hides both.
  int Sum() const { return hidden + 2 * lying + crossed + unseen + pressed / 2 + std::min(torn, kTorn); }
  /// New accents lie on their letters, and new signs may touch a line.
  bool Any() const { return hidden > 0 || Beside() || pressed > 3 || torn > 0; }
  /// Lines go on where something else stands, or beyond what they stand on. A figure under a field is lost.
  bool Beside() const { return lying > 1 || crossed > 1 || unseen > 1 || covered > 0; }
};

/// Counts it anew. `watermarks` are texts that may lie on others. Stops behind so many `looks` from one thing at
/// another, which are fewer then; without any left the result says nothing.
VNKHarm vnkPageLookForHarm(DKPage* page, const std::unordered_set<const DKText*>& watermarks, int& looks);
/// Large letters over several texts.
std::unordered_set<const DKText*> vnkPageFindWatermarks(DKPage* page, int& looks);
