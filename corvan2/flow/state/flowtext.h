// What is known of a text between its edits: how its author had it, and what was tried for it on its page.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "dkd/layout/dktlstory.h"

/// A line, as an edit has found it.
struct VNKFlowMark {
  std::uint32_t galley, length;
  double y, size, width;
  const DKText* text;  ///< that begins it; nullptr without any
  bool begins;         ///< its paragraph
  // So many of its letters are the bullet or number before the text, and so wide are these.
  std::uint32_t signs = 0;
  double signsWidth = 0;
};

struct VNKTreeSteps;  // see treemoves.h
struct VNKStoryFlow {
  std::vector<VNKFlowMark> first;        ///< its lines before the first edit
  std::size_t galleys = 0;               ///< its own frames; the others are on pages that its lines have come to
  std::map<std::uint32_t, double> tops;  ///< of its frames, when they were read
  /// Whether it is in a column of amounts that end below each other. Its first edit tells, while its edges are the
  /// author's: after a few keys it may begin or end below others by chance.
  std::optional<bool> endsBelowOthers;
  std::shared_ptr<VNKTreeSteps> steps;  ///< in which its page was laid out anew for it

  // What had been tried when it did harm, so that longer texts aren't tried again: in characters of the text. See
  // modestways.h.
  std::size_t staysFrom = SIZE_MAX;       ///< from there on the text moves nothing
  std::size_t tooLongFrom = SIZE_MAX;     ///< the smallest letters have no room there either
  std::size_t noOwnLinesFrom = SIZE_MAX;  ///< it was no better to keep to its author's lines
  std::optional<double> lowest;           ///< of its frame, before its lines were to end above something
};

/// Before an edit. Notes how a text is, unless that is known.
void vnkFlowBegin(DKTLStory& story);

/// From the next edit on a text moves nothing, and keeps to the white around it: what it has moved did harm.
void vnkFlowStay(DKTLStory& story);
/// That was no better: it moves things again.
void vnkFlowGoOn(DKTLStory& story);
bool vnkFlowStays(const DKTLStory& story);

std::vector<VNKFlowMark> vnkFlowGetMarks(const DKTLStory& story);  ///< of its lines
/// Lets a frame begin with another line.
void vnkFlowBeginAt(DKTLStory& story, std::uint32_t galley, const DKTLLine& line);
/// Makes frames as high as the lines that they have got, and drops those on other pages that have none.
void vnkFlowFitGalleys(DKTLStory& story);
