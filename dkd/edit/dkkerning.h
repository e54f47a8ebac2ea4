// How far letters stand from each other, beside what their font says: new ones as the text around them has it.
#pragma once

#include <cstdint>
#include <optional>

struct DKTLStory;

/// What most letters, or most blanks, of a text have behind them; nullopt where it differs from letter to letter, as
/// kerning does.
std::optional<double> dkTLFindUsualAdjust(const DKTLStory& story, std::uint32_t first, std::uint32_t end, bool blanks);

/// Characters [first, end) were typed: each pair of letters stands as it does elsewhere in the text. `wide`: what
/// letters had that stood there before, where the others tell nothing.
void dkTLKernTyped(DKTLStory& story, std::uint32_t first, std::uint32_t end, double wide = 0);

/// Something was deleted between a letter and the next one. `otherwise`: its distance where nothing tells.
void dkTLKernJoined(DKTLStory& story, std::uint32_t letter, double otherwise);
