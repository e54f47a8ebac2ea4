// Books for e-book readers: one text with its pictures, and its contents, in one file.
#pragma once

#include <string_view>

#include "talvek3/writers/export.h"

/// `style` is the name of a style that gives XHTML.
int exportWriteBook(std::string_view style, DKDoc* doc, const VNKContent& content, const ExportSettings& settings,
                    const std::string& path, VNKProgress& progress);

/// The same as an ExportWriter, for a style whose name is known.
template <const char* Style>
int exportWriteEpub(DKDoc* doc, const VNKContent& content, const ExportSettings& settings, const std::string& path,
                    VNKProgress& progress) {
  return exportWriteBook(Style, doc, content, settings, path, progress);
}
