// Lines that go to a column of another width are broken anew there.
#pragma once

#include "corvan2/flow/state/flownotes.h"
#include "corvan2/flow/state/flowrows.h"

/// Which part of their lines begins at the same places when those of the first one go aside `by` so much.
double vnkFlowGetShared(const VNKFlowColumn& from, const VNKFlowColumn& to, double by);
/// Whether lines that fill one column wouldn't fill the other one, or would stick out of it.
bool vnkFlowHasOtherWidth(const VNKFlowColumn& from, const VNKFlowColumn& to);

/// Breaks the story's lines among `rows` anew for `to`, where they come to stand when they are moved aside by `dx`.
/// What stands below them goes up or down. Lines of `there` with which their last paragraph goes on are taken from it:
/// then the baseline of the last one of these is returned.
std::optional<double> vnkFlowBreakAnew(const DKTLStory& story, std::vector<VNKFlowRow>& rows,
                                       std::vector<VNKFlowRow>& there, const VNKFlowColumn& from,
                                       const VNKFlowColumn& to, double dx, std::deque<VNKFlowAnew>& anew);

/// Where the lines belong that were broken anew, in stretches of text that follow each other: by their first character.
std::map<std::uint32_t, std::vector<VNKHomeLine>> vnkFlowFindRuns(const DKTLStory& story, const VNKFlowRoom& room,
                                                                  const std::vector<DKPage*>& homes);

/// Lines that were broken anew in an earlier session, as their pages say, become as many again as they were, with
/// VNKColumnFlow::breaks.
struct VNKFlowUnbroken {
  std::unordered_map<std::uint32_t, VNKHomeLine> belong;  ///< by their first character; empty when there were none
  std::vector<DKTLLine> seen;                             ///< all lines of the story before that
};
VNKFlowUnbroken vnkFlowUnbreak(DKTLStory& story);
