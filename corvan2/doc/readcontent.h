// Reads pages as what exports write.
#pragma once

#include <memory>

#include "corvan2/doc/ditem.h"

class VNKProgress;
struct DKDict;
struct VNKFontRules;

struct VNKReadOptions {
  /// For writers that put everything in its place: each frame by itself, with the places of its lines. Paragraphs end
  /// with their frame, and headers and footers stand on each page.
  bool layout = false;
  bool pictures = true;         ///< has what is no text as pictures; layouts mostly draw all of it at once
  bool drawings = true;         ///< that are drawn are pictures too, not only images
  bool textInPictures = false;  ///< is text like any other, and the pictures don't show it
  bool outline = false;         ///< bookmarks, and the places to which they lead
  bool captions = false;        ///< belong to their pictures
  bool keepLines = false;       ///< end where they end on the page
  bool keepHyphens = false;     ///< words that were parted at the end of a line stay so
  bool labels = false;          ///< of list items are text
  bool articles = false;        ///< are read one after the other, as a newspaper has them
  bool byHeight = false;        ///< is read from top to bottom, across columns
  bool dialogue = false;        ///< a line that begins with a dash behind the end of a sentence is a paragraph
  bool fromRight = false;       ///< all text is read from the right, and so are columns
  double leastSize = 0;         ///< of letters, in points; smaller ones are left out
  int mostHeadingWords = 30;
  std::shared_ptr<const VNKFontRules> fonts = {};  ///< what the user says of fonts
  /// A table box: only the table that it marks, which is one over all pages.
  const DKDict* table = nullptr;
};

/// Reads these pages, counted from 0, and changes nothing. Returns 0 or an error code.
int vnkDocReadContent(DKDoc* doc, const std::vector<int>& pages, const VNKReadOptions& options, VNKProgress& progress,
                      VNKContent& content);
