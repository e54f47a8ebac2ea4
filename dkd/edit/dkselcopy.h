// Selected text with its looks, to be put elsewhere in the same document.
#pragma once

#include "dkd/edit/dksel.h"

struct DKTLCopy {
  istr text;  ///< as dkTLSelectionGetText gives it
  std::vector<DKTLChar> chars;
  std::vector<DKTLStyle> styles;
  std::vector<std::weak_ptr<const void>> lives;  ///< of the pages whose memory the styles name
};
DKTLCopy dkTLCopy(const DKTLSelection& selection);

/// Like dkTLInsertText. The letters look as they did where they come from, as long as those pages are in memory; then
/// like those around them.
int dkTLPaste(DKTLSelection& at, const DKTLCopy& copy);
