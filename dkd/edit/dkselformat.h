// What selected letters look like, and giving them other looks. Whoever changes them notes the state for Undo.
#pragma once

#include <optional>

#include "dkd/content/dkcolour.h"
#include "dkd/edit/dksel.h"

/// What letters are filled or outlined with; not at all when it isn't `on`.
struct DKTLPaint {
  bool on = true;
  DKColour colour;
  bool mixed = false;  ///< goes into the inks or lights of the letters, as a colour out of the document doesn't
};

/// Empty members: letters differ, or are to stay as they are.
struct DKTLFormat {
  /// Bold and italic letters become those of its family, unless it is such a font itself.
  std::optional<DKFont*> font = {};
  std::optional<double> size = {};  ///< points; of small raised letters that of those around them
  std::optional<double> rise = {}, letterSpace = {}, wordSpace = {};  ///< parts of the size
  std::optional<double> scale = {};                                   ///< horizontal
  std::optional<bool> bold = {}, italic = {};
  std::optional<int> script = {};                            ///< 1 superscript, -1 subscript, 0 neither
  std::optional<DKTLLineStyle> underline = {}, strike = {};  ///< of the first letter, where all have one
  std::optional<DKTLPaint> fill = {}, stroke = {};
  std::optional<double> lineWidth = {};  ///< points, of the line around letters; those without one get it
  bool labels = false;  ///< those of list items, which have looks of their own, get it too
};

/// What all letters of a selection have in common; without one, what would be typed there.
DKTLFormat dkTLSelectGetFormat(const DKTLSelection& range);

/// Whether a letter is a superscript or subscript of those around it.
bool dkTLIsScript(const DKTLStory& story, std::uint32_t at);
/// In points, as people read it: raised letters have that of those around them.
double dkTLCharGetSize(const DKTLStory& story, std::uint32_t at);

/// Whether it leaves all letters as they are.
bool dkTLFormatIsEmpty(const DKTLFormat& format);

/// Leaves of a format only what another one has too.
void dkTLFormatKeepCommon(DKTLFormat& common, const DKTLFormat& other);

/// The lines break anew; dkTLShow brings them to the page. Letters that no suitable font shows keep the one that they
/// have. With `missing` they are put there instead, once each, nothing changes, and the error is VNK_NOT_AVAILABLE;
/// so it is when no letter could be changed. The selection may become longer, where the new font has no ligatures.
int dkTLSelectSetFormat(DKTLSelection& range, const DKTLFormat& format, istr* missing = nullptr);
