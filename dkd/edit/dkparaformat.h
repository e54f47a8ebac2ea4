// Formats of paragraphs: how those of a selection are set, and setting them anew.
#pragma once

#include "dkd/edit/dksel.h"

/// Empty: it differs within the selection, or is to stay as it is. In points.
struct DKTLParaFormat {
  std::optional<DKTLAlign> align{};  ///< as people see it; DKTLParaProps has it as its frame does
  std::optional<DKTLLastLine> lastLine{};
  std::optional<double> start{}, end{};  ///< indents from the frame's edges
  std::optional<double> first{};         ///< of the first line, counted from `start`; negative where it hangs out
  std::optional<double> leading{}, spaceAfter{};
  std::optional<double> lines{};  ///< the same as `leading`, but times 1.2 sizes of each paragraph's letters
  std::optional<DKTLLeading> leadingMode{};
  std::optional<std::vector<DKTLTab>> tabs{};  ///< those that all paragraphs have; setting replaces all others
  std::optional<DKTLList> list{};
  std::optional<int> level{};  ///< of list items, from 1
  std::optional<bool> hyphenate{};
  std::optional<bool> fixedWidth{};  ///< lines are as wide as they are, whatever becomes of their frame; see below
};

/// All that these properties say.
DKTLParaFormat dkTLParaPropsGetFormat(const DKTLParaProps& props);
/// Takes over what a format says, but for lists: their items have indents of their own.
void dkTLParaPropsTakeFormat(DKTLParaProps& props, const DKTLParaFormat& format);
/// Leaves what two formats agree in.
void dkTLParaFormatKeepCommon(DKTLParaFormat& format, const DKTLParaFormat& other);

/// Of the paragraphs that a selection touches, or that holds the caret.
DKTLParaFormat dkTLSelectGetParaFormat(const DKTLSelection& range);

/// Sets them anew; dkTLShow brings them to the page. The selection keeps its characters. Returns 0 or an error code.
int dkTLSelectSetParaFormat(DKTLSelection& range, const DKTLParaFormat& format);

/// Fixes the width of their lines as it is, beside pictures that of the narrowest one, or frees them again.
int dkTLSelectSetLinesFixed(DKTLSelection& range, bool on);

/// Moves the paragraphs by an indent, each from where it stands, but not out of the frame; list items change their
/// level.
int dkTLSelectIndent(DKTLSelection& range, double by);

/// Moves the lines of each paragraph a little apart, or closer: by a tenth where they go with the size of its letters,
/// else by a point.
int dkTLSelectStepLeading(DKTLSelection& range, bool more);

/// Puts a stop in the place of another one in each paragraph, and leaves the others alone. Without `old` it is added,
/// without `now` the old one goes.
int dkTLSelectChangeTab(DKTLSelection& range, const DKTLTab* old, const DKTLTab* now);
