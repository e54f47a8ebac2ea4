// Letters that were redacted and that nothing shows any more leave the fonts: a glyph that stands in a subset for one
// word only would tell a letter of it.
#pragma once

#include <functional>
#include <vector>

struct DKDoc;
class VNKProgress;

/// The fonts are so while this lives, for a save; then the document has its own again, to be typed in.
class DKFontsWithoutRedacted {
 public:
  DKFontsWithoutRedacted() = default;
  ~DKFontsWithoutRedacted();
  DKFontsWithoutRedacted(const DKFontsWithoutRedacted&) = delete;
  DKFontsWithoutRedacted& operator=(const DKFontsWithoutRedacted&) = delete;

  /// Returns 0, or an error code when `progress` stopped it.
  int Clean(DKDoc* doc, VNKProgress* progress);

 private:
  std::vector<std::function<void()>> restore_;
};
