// Underscores that are drawn as short lines between letters, so that "file_name" would read as two words: typesetters
// for papers do so in all names of programs.
#pragma once

#include <cstdint>
#include <map>
#include <utility>
#include <vector>

#include "dkd/layout/dktlstory.h"
#include "global/ichar.h"

struct DKPage;

/// How the white of a story reads that has such lines in it: "_" or "__", with the blank before or behind it.
using VNKUnderscores = std::map<std::pair<const DKTLStory*, std::uint32_t>, istr>;

VNKUnderscores vnkPageFindUnderscores(const DKPage* page, const std::vector<DKTLStory*>& stories);
