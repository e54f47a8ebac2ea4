// Tabs: how wide they are is decided by the stops of their paragraph, once it is known where their line breaks.
#pragma once

#include "dkd/layout/dktlstory.h"

/// The stop that a tab leads to from a place, counted from the frame's edge: the paragraph's own, behind them one every
/// 72 points. Where text hangs out of its paragraph the indent is one too, but not for dots that lead to a number
/// (`leads`). Nothing when the paragraph wants no stops.
std::optional<DKTLTab> dkTLTabNext(const DKTLParaProps& props, double x, bool leads = false);

/// Gives the tabs of a line their widths, and the signs that lead to their stops; `tight`: those whose text ends or has
/// its middle at the stop are as narrow as they may be. The line reaches from `x` to `end`, counted from the frame's
/// edge. Returns the first tab behind which the text has no room.
std::optional<std::uint32_t> dkTLSetTabs(DKTLStory& story, const DKTLParaProps& props, const DKTLLine& line, double x,
                                         double end, bool tight);

/// The signs that fill a tab.
struct DKTLLeaders {
  double x = 0, step = 0;  ///< where the first one begins, and from each to the next
  int count = 0;
};
/// `x`: where the tab begins, from the frame's edge; `sign`: how wide one is.
DKTLLeaders dkTLGetLeaders(const DKTLTab& stop, double x, double width, double sign);

/// The stop whose signs fill what is left of a line, because the tab that leads there begins the next one.
std::optional<DKTLTab> dkTLLineGetTrailing(const DKTLStory& story, std::size_t line);
/// Those signs are no letters, nor are blanks behind the one that ends a line: they are taken out of a story that was
/// just made.
void dkTLDropTrailing(DKTLStory& story);
/// The stop that a tab of the story leads to.
std::optional<DKTLTab> dkTLTabOf(const DKTLStory& story, std::uint32_t tab);
/// Whether a tab ends its paragraph, and its dots only lead on to what stands beside that: where the text before them
/// has filled the line, there are none.
bool dkTLLeadsToNothing(const DKTLStory& story, std::uint32_t tab);
/// Whether people write on a character: it is a tab that underscores or dots fill, or one of a row of these.
bool dkTLIsBlankToFillIn(const DKTLStory& story, std::uint32_t at);
/// Behind the underscores or dots that the file has from a character on; `at` where it is none.
std::uint32_t dkTLSignsEnd(const DKTLStory& story, std::uint32_t at);
/// So many of them in a row are to be written on.
int dkTLFewestSigns(const DKTLChar& sign);

/// Whether so many dots lead to what stands behind them in their line: more than an ellipsis, and a few only to a
/// number.
bool dkTLIsLeader(int dots, istrview behind);

/// Whether a sentence goes on behind dots that stand in it, as "on the .... day of .... 2026" does: people write on
/// them, and they lead to nothing.
bool dkTLHasBlanksInSentence(istrview line);

/// Whether a line has some between two places, and no letter: what is drawn below them is the edge of a field.
bool dkTLLineHasDotsOnly(const DKTLStory& story, const DKTLLine& line, double left, double right);

/// Finds the tabs in a story that was just made: rows of dots that lead to something, and gaps that end at a stop.
void dkTLFindTabs(DKTLStory& story);
