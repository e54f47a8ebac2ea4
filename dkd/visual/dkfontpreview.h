// A page that shows where a font is used.
#pragma once

#include <memory>
#include <string_view>

#include "dkd/visual/dkpagecontent.h"

/// A look at a page for ripRender: texts in a font, or in any font of a family, are black, all others faint, and
/// nothing else is there. The page stays as it is; it has to outlive the look at it.
std::unique_ptr<DKPageContent> dkPageShowFontFamily(DKPage* page, std::string_view family);
