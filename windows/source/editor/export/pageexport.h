// Pages as pictures for other programs.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "rip/rip.h"

/// In the order of the dialog's list.
enum class ExportFormat { JPEG, ProgressiveJPEG, TIFF, MultipageTIFF, PNG };

struct PageFileSettings {
  ExportFormat format = ExportFormat::PNG;
  RipDevice device = RipDevice::RGB;
  int dotsPerInch = 150;
  int jpegQuality = 85;

  /// Whether all pages go into one file.
  bool OneFile() const { return format == ExportFormat::MultipageTIFF; }
  const char* GetSuffix() const;
  const char* GetFilter() const;  ///< for file dialogs
};

/// `pathOf` gives the file of a page, by its index; with OneFile it is asked once. Returns 0 or an error code; files
/// that were finished before it stay.
int ExportPages(DKDoc* doc, const std::vector<int>& pages, const PageFileSettings& settings,
                const std::function<std::string(int page)>& pathOf, VNKProgress& progress);
