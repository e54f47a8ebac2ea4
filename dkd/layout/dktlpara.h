// Properties of a paragraph, and how they are found in what is seen.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

enum class DKTLAlign : std::uint8_t { Left, Centre, Right, Justify };
/// What becomes of the last line of a justified paragraph.
enum class DKTLLastLine : std::uint8_t { Left, Fill, Right };
/// What the distance of lines does when letters get another size: it goes with them, is at least as high as they are,
/// or stays.
enum class DKTLLeading : std::uint8_t { Multiple, AtLeast, Exactly };
enum class DKTLList : std::uint8_t { None, Numbers, Bullets };

/// What stands at a tab stop: where text begins, where it ends, its middle, or its decimal sign.
enum class DKTLTabKind : std::uint8_t { Start, End, Centre, Decimal };
struct DKTLTab {
  double at = 0;  ///< from the frame's edge
  DKTLTabKind kind = DKTLTabKind::Start;
  char32_t leader = 0;    ///< fills the white space before it; 0: nothing does
  double step = 0;        ///< from one of these signs to the next; 0: side by side
  double phase = 0;       ///< where one of them begins, from the frame's edge: they stand below each other
  double last = 0;        ///< the place of the last one at most, from the frame's edge; 0: they reach up to the text
  bool trailing = false;  ///< they also fill what is left of a line that ends before the tab
  bool inField = true;    ///< a tab that leads here can be part of a field
  std::string name = {};  ///< of stops that belong to a list
  bool operator==(const DKTLTab&) const = default;
};

/// What is remembered of a paragraph from before its first edit.
struct DKTLParaBefore {
  double letters = 0;  ///< their widths together, in points; 0 for one that nobody has edited
  double room = 0;     ///< between its indents
  DKTLAlign align = DKTLAlign::Left;
};

/// In points of the frame's space; indents count from its edges.
struct DKTLParaProps {
  DKTLAlign align = DKTLAlign::Left;
  DKTLLastLine lastLine = DKTLLastLine::Left;
  bool keepLines = false;  ///< program text, verse, addresses: lines end where they end and are never joined
  double start = 0;        ///< indent of all lines but the first
  double first = 0;        ///< indent of the first line, from the frame's edge too
  double end = 0;
  double width = 0;  ///< from the frame's left edge to where lines break, whatever becomes of the frame; 0: up to `end`
  double leading = 0;  ///< from baseline to baseline; see dkTLParaGetLeading
  DKTLLeading leadingMode = DKTLLeading::Multiple;
  double spaceAfter = 0;  ///< beyond the leading, to the next paragraph
  bool hyphenate = true;
  DKTLList list = DKTLList::None;
  std::uint8_t level = 0;                      ///< of a list item, from 1; else 0
  double initial = 1;                          ///< times the size of the text; see dkinitials.h
  std::optional<std::vector<DKTLTab>> tabs{};  ///< from the left; without them there is one every 72 points
  /// Of translated text: by which number translations know it, and most of its letters.
  std::int32_t translation = 0, translatedLook = 0;
  bool operator==(const DKTLParaProps&) const = default;
};
