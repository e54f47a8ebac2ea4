// Texts with markup: for the web, Rich Text, and plain ones. What they have around paragraphs and letters is told by
// the styles in resources/export.
#pragma once

#include <functional>
#include <string_view>
#include <vector>

#include "talvek3/writers/export.h"
#include "talvek3/writers/exportpicture.h"

/// Takes a picture, with the name by which the text calls it. Returns 0 or an error code.
using ExportSavePicture = std::function<int(const std::string& name, const ExportPicture& picture)>;
/// Makes the text alone, for files that hold it together with its pictures.
int exportMakeStyled(std::string_view style, DKDoc* doc, const VNKContent& content, const ExportSettings& settings,
                     const std::string& path, VNKProgress& progress, const ExportSavePicture& save, std::string& text);

/// The same for contents that were read with VNKReadOptions::layout, in a style that says how pages are laid out.
int exportMakeLaid(std::string_view style, DKDoc* doc, const VNKContent& content, const ExportSettings& settings,
                   const std::string& path, VNKProgress& progress, const ExportSavePicture& save, std::string& text);

/// `style` is the name of a style. Pictures become files beside `path`, where the style says so.
int exportWriteStyled(std::string_view style, DKDoc* doc, const VNKContent& content, const ExportSettings& settings,
                      const std::string& path, VNKProgress& progress);

/// Writes the pictures of a content beside `path`, by the names that web pages would call them, and no text.
int exportWritePicturesOnly(DKDoc* doc, const VNKContent& content, const ExportSettings& settings,
                            const std::string& path, VNKProgress& progress);
/// Whole pages as pictures, by the same names; TIFF files can have several pages, and are called like `path` then.
int exportWritePagePictures(DKDoc* doc, const std::vector<int>& pages, const ExportSettings& settings,
                            const std::string& path, VNKProgress& progress);

/// The same as an ExportWriter, for a style whose name is known.
template <const char* Style>
int exportWriteStyle(DKDoc* doc, const VNKContent& content, const ExportSettings& settings, const std::string& path,
                     VNKProgress& progress) {
  return exportWriteStyled(Style, doc, content, settings, path, progress);
}
