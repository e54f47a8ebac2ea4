// What a deletion does to all that wasn't marked: it is tried in a copy of the document, so that another way can be
// taken.
#pragma once

#include <cstdint>
#include <functional>

#include "dkd/visual/dkpagetext.h"

/// Takes a range of a page's text out. Returns 0 or an error code.
using VNKTakeText = std::function<int(DKPage* page, const DKPageText& text, const DKTextRange& range)>;

enum class VNKDeletion : std::uint8_t {
  Sound,
  LeavesHole,  ///< nothing came up to where the text was
  Harmful,     ///< something else has gone, stands beside another name, too near to other lines or under one
  Refused,     ///< it can't be done
  Failed,      ///< nobody knows
};
/// Sound where only parts of lines are marked: what is left of them flows together, in sight.
VNKDeletion vnkTryDeletion(DKPage* page, const DKPageText& text, const DKTextRange& range, const VNKTakeText& take);
