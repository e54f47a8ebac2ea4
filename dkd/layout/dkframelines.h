// Lines find their places in frames: text without room goes on in the next one, and comes back when there is some.
#pragma once

#include <set>

#include "dkd/layout/dktlstory.h"

/// Returns the paragraphs that have come into a frame of another width, or beside a picture: they are to be broken
/// anew.
std::set<std::size_t> dkTLDealOutLines(DKTLStory& story);

// ---- What breaking paragraphs needs too

/// The first line that holds something of a place or lies behind it.
std::size_t dkTLFindLineAt(const DKTLStory& story, std::uint32_t at);
/// From baseline to baseline, as its lines stand where its properties don't tell.
double dkTLParaFindLeading(const DKTLStory& story, std::size_t para);
/// Whether lines may go from one frame to the other as they are.
bool dkTLAreAsWide(const DKTLGalley& a, const DKTLGalley& b);
bool dkTLIsSamePush(const DKTLPush& a, const DKTLPush& b);
void dkTLLineMove(DKTLLine& line, double x, double y, std::uint32_t galley);
/// Moves the lines of a frame from one on.
void dkTLShiftBelow(DKTLStory& story, std::size_t from, double by, std::uint32_t galley);
