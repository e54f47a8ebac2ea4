// Paragraphs are broken into lines.
#pragma once

#include <set>
#include <span>

#include "dkd/layout/dktlstory.h"

/// Breaks paragraphs; `anew`: their lines have other room than before. Adds those to `narrowed` whose last line is in
/// another frame now.
void dkTLBreakParas(DKTLStory& story, std::span<const std::size_t> paras, bool anew, std::set<std::size_t>& narrowed);
/// Breaks all from one up to `end`, and those behind them that an edit has cut.
void dkTLBreakParasFrom(DKTLStory& story, std::size_t para, std::size_t end, std::set<std::size_t>& narrowed);
