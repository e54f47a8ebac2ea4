// Selected text with its looks, to be put elsewhere; dkcopybytes.h takes it into other documents.
#pragma once

#include "dkd/edit/dkparaformat.h"

struct DKTLCopy {
  istr text;                          ///< without the labels of list items
  std::vector<DKTLParaFormat> paras;  ///< of those that end in it, and of one behind them whose text is whole
  std::vector<istr> labels;           ///< of those of them that begin a list behind other text
  std::vector<DKTLChar> chars;
  std::vector<std::uint32_t> starts;  ///< where each of them begins in `text`
  std::vector<DKTLStyle> styles;
  DKDoc* doc = nullptr;                          ///< that has their fonts
  std::vector<std::weak_ptr<const void>> lives;  ///< of the pages whose memory the styles name
  std::shared_ptr<VNKChain> memory;              ///< that they name otherwise
};
DKTLCopy dkTLCopy(const DKTLSelection& selection);

/// Whether its looks can be put into a document: those pages are in memory.
bool dkTLCopyHolds(const DKTLCopy& copy, const DKDoc* doc);

/// Like dkTLInsertText. The letters look as they did where they come from, if that holds, else like those around them.
/// Whole paragraphs are set as they were, but for the distance of their lines where there is other text around.
int dkTLPaste(DKTLSelection& at, const DKTLCopy& copy);

/// Text from another program and what that tells of its looks. What it leaves open is as around the place.
struct DKTLRich {
  istr text;
  std::string family;
  double size = 0;  ///< in points, as it is to be seen
  bool bold = false, italic = false, underline = false, strike = false;
  std::optional<DKRGB> colour = {};
};
struct DKTLRichText {
  std::vector<DKTLRich> runs;
  std::vector<DKTLParaFormat> paras;  ///< see DKTLCopy
};
/// The same as a copy that can be put to a place.
DKTLCopy dkTLCopyRich(const DKTLSelection& at, const DKTLRichText& text);
