// Letters in JBIG2 data: dictionaries of small bitmaps, and regions that put them onto the page.
#pragma once

#include <memory>

#include "dkd/file/dkjbig2bitmap.h"

using JBSymbols = std::vector<std::shared_ptr<const JBBitmap>>;

/// What an arithmetic coder has learnt about each kind of number and pixel.
struct JBLearnt {
  JBContexts stripDelta, first, next, inStrip, refined, refinedWidth, refinedHeight, refinedX, refinedY;  // of text
  JBContexts height, width, exported, instances;                                                          // of symbols
  JBContexts identifiers, pixels, refinement;
};

/// Letters on a bitmap. They stand in strips along one side of it; in each strip the place of a letter follows from the
/// one before.
struct JBTextRegion {
  enum Corner : std::uint8_t { BottomLeft, TopLeft, BottomRight, TopRight };
  int width = 0, height = 0;
  std::uint32_t instances = 0;
  int stripBits = 0;  ///< strips are 2^n pixels wide
  int offset = 0;     ///< added to each distance
  int codeLength = 0;
  Corner corner = TopLeft;
  JBCombine combine = JBCombine::Or;
  bool black = false, transposed = false, refines = false;
  int refinementPattern = 0;
  JBPlace moved[2] = {{-1, -1}, {-1, -1}};
  /// With prefix codes only. `identifiers` gives the letters.
  const JBTable *first = nullptr, *next = nullptr, *stripDelta = nullptr, *refinedWidth = nullptr,
                *refinedHeight = nullptr, *refinedX = nullptr, *refinedY = nullptr, *refinedSize = nullptr;
  const JBTable* identifiers = nullptr;
};

/// Either coder; the other one is null.
struct JBSource {
  JBArithmetic* arithmetic = nullptr;
  JBBits* bits = nullptr;
};

bool JBDecodeText(JBSource data, JBLearnt& learnt, const JBTextRegion& region, const JBSymbols& symbols,
                  JBBudget& budget, JBBitmap& bitmap);

struct JBSymbolDictionary {
  bool prefixCodes = false, refines = false;
  const JBTable *height = nullptr, *width = nullptr, *size = nullptr, *instances = nullptr;
  int pattern = 0, refinementPattern = 0;
  std::vector<JBPlace> moved;
  JBPlace refinementMoved[2] = {{-1, -1}, {-1, -1}};
  std::uint32_t exported = 0, fresh = 0;
};
/// `known` are the symbols of the dictionaries that this one builds on. `learnt` may come from one of them.
bool JBDecodeSymbols(std::string_view data, JBLearnt& learnt, const JBSymbolDictionary& dictionary,
                     const JBSymbols& known, JBBudget& budget, JBSymbols& exported);

/// How many bits tell one of `count` things apart.
int JBCodeLength(std::uint64_t count);
/// Fax data as they stand in JBIG2 data. Gives the number of bytes that they took; 0 when they are damaged.
std::size_t JBDecodeFax(std::string_view data, int width, int height, JBBitmap& bitmap);
