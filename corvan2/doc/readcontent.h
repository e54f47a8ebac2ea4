// Reads pages as what exports write.
#pragma once

#include "corvan2/doc/ditem.h"

class VNKProgress;
struct DKDict;

struct VNKReadOptions {
  /// For writers that put everything in its place: each frame by itself, with the places of its lines. Paragraphs end
  /// with their frame, and headers and footers stand on each page.
  bool layout = false;
  /// A table box: only the table that it marks, which is one over all pages.
  const DKDict* table = nullptr;
};

/// Reads these pages, counted from 0, and changes nothing. Returns 0 or an error code.
int vnkDocReadContent(DKDoc* doc, const std::vector<int>& pages, const VNKReadOptions& options, VNKProgress& progress,
                      VNKContent& content);
