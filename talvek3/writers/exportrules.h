// What settings do to each other: not every format knows each of them, and some exclude others.
#pragma once

#include "talvek3/writers/exportkinds.h"

/// The settings that hold for an export. `articles`: it goes by articles, not by pages.
ExportSettings exportGetEffective(const ExportKind& kind, ExportSettings settings, bool articles = false);

/// How pages are read for it. The settings are those that hold.
VNKReadOptions exportGetReadOptions(const ExportKind& kind, const ExportSettings& settings);

/// Which groups of settings a format knows, for forms.
struct ExportAbilities {
  bool text = false;      ///< encodings, page breaks, lines
  bool pictures = false;  ///< as files of their own, or in the file
  bool web = false, layout = false, links = false;
};
ExportAbilities exportGetAbilities(const ExportKind& kind);
