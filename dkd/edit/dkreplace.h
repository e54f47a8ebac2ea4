// New text in the place of old one: how far the text around it is set anew, where the new text stands there, and what
// it looks like. A field says so itself, see dkfields.h.
#pragma once

#include <functional>

#include "dkd/edit/dkfields.h"
#include "dkd/edit/dkselformat.h"
#include "dkd/layout/dkautofit.h"

struct DKReplaceInfo {
  /// Text: nothing else moves, and the new text stands in the place of the old one, also where it is longer. Line: the
  /// line is set anew and closes up its blanks; the text goes on in the next one only when that isn't enough. What runs
  /// over a line's end, and new text of several lines, always sets its paragraph anew.
  DKReflowMode reflow = DKReflowMode::Para;
  /// Text: where the new text stands in the place of the old one, at its start by default. Line: how the line stands;
  /// by default as its paragraph does.
  std::optional<DKTLAlign> align = {};
  DKTLFormat format = {};    ///< in which the new text differs from the first letter that it replaces
  bool keepLetters = false;  ///< the old text stays, and only gets the format
  bool deletePara = false;   ///< its paragraph goes when nothing is left in it
  std::optional<DKTLAutofitSettings> fit = {};  ///< Para: the text is fitted to its box from then on
  /// New text that doesn't fit isn't put there, see dkTLReplacementFits.
  bool keepClear = false;
};

/// Whether new text has room: in its line, or, where nothing else is to move, in a place that `isFree` of other text.
bool dkTLReplacementFits(const DKTLSelection& range, istrview text, const DKReplaceInfo& info,
                         const std::function<bool(const Quad&)>& isFree);

/// Puts a text in the place of the selection, which is the new text then; dkTLShow brings it to the page. Returns 0 or
/// an error code.
int dkTLReplaceSelection(DKTLSelection& range, istrview text, const DKReplaceInfo& info);
