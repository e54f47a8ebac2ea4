// What all writers of exports have in common: they get pages as people read them, settings, and the path of the file.
//
// A writer puts its file in place when it is complete (VNKFileReplacement), and leaves nothing behind after an error or
// a cancel. What comes from the document is escaped, links lead to nothing but the web, mail, files and places.
#pragma once

#include <string>

#include "corvan2/doc/ditem.h"

struct DKDoc;
class VNKProgress;

/// The settings of exports, as people chose them. Which of them count for a format is the business of those who ask.
struct ExportSettings {
  // Text
  int outputText = 1, outputFormat = 2, outputImages = 1, imageFormat = 0;
  bool rightToLeft = false, renderPage = false, imageSubfolder = false, subfolder = false;
  int includeCaptions = 0, retainLayout = 0, ignoreText = 1, interpretAsBook = 0, preserveLineBreaks = 0;
  int dehyphenation = 1, filePerPage = 1, hyperlinks = 1, bookmarks = 1, pageBreaks = 0;
  istr pageBreakText;
  int characterEncoding = -1, complexLayout = 0, fontSizeLimit = 40, useThreads = 0;
  // Images
  int illustrations = 0, renderResolution = 1, scaleMode = 0, scaleX = 0, scaleY = 0, renderDepth = 4;
  int jpegQuality = 85;
  bool opiNames = false;
  // HTML
  bool html4Tables = false;
  int pageHeader = 0, pageFooter = 0, pageLinks = 1, imageBorders = 0, useFrames = 0;
  std::string pageHeaderFile, pageFooterFile, backgroundColour = "white", backgroundImage;
  istr linkPrevious = u"<- Previous", linkFirst = u"First", linkNext = u"Next ->";

  bool operator==(const ExportSettings&) const = default;
};

/// Writes a file, for which `doc` gives the pictures. Returns 0 or an error code.
using ExportWriter = int (*)(DKDoc* doc, const VNKContent& content, const ExportSettings& settings,
                             const std::string& path, VNKProgress& progress);
