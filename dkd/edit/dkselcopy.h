// Selected text with its looks, to be put elsewhere in the same document.
#pragma once

#include "dkd/edit/dkparaformat.h"

struct DKTLCopy {
  istr text;                          ///< without the labels of list items
  std::vector<DKTLParaFormat> paras;  ///< of those that end in it
  std::vector<DKTLChar> chars;
  std::vector<DKTLStyle> styles;
  std::vector<std::weak_ptr<const void>> lives;  ///< of the pages whose memory the styles name
};
DKTLCopy dkTLCopy(const DKTLSelection& selection);

/// Like dkTLInsertText. The letters look as they did where they come from, as long as those pages are in memory; then
/// like those around them.
int dkTLPaste(DKTLSelection& at, const DKTLCopy& copy);

/// Text from another program and what that tells of its looks. What it leaves open is as around the place.
struct DKTLRich {
  istr text;
  std::string family;
  double size = 0;  ///< in points, as it is to be seen; lines keep their distance, so it is no larger than they allow
  bool bold = false, italic = false;
};
/// The same as a copy that can be put to a place.
DKTLCopy dkTLCopyRich(const DKTLSelection& at, std::span<const DKTLRich> runs);
