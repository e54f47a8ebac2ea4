// Headers, footers and Bates numbers over many files: numbers go on from file to file, through portfolios too.
#pragma once

#include <string>
#include <vector>

#include "dkd/form/dkheaderfooter.h"

/// What became of a file.
struct HeaderFooterFile {
  std::string path;
  std::string saved;  ///< where the result is; empty when there is none
  int error = 0;
  std::string message;
};

/// The names that the results have in a folder, whose set is the same for all folders. The second of two files with one
/// name gets a number, unless it lies in the folder itself: nobody's result replaces a file that is still to be read.
std::vector<std::string> vnkHeaderFileNames(const std::vector<HeaderFooterFile>& files, const std::string& folder = {});

/// Puts the texts on the pages of all files and saves them in a folder. Each target is the old or the complete new
/// file. A file that fails is named and takes no numbers. Returns 0, or VNK_CANCEL or another error that concerns all
/// files; then the last one begun is as it was.
int vnkAddHeaderFooterToFiles(std::vector<HeaderFooterFile>& files, const std::string& folder, HeaderFooterRun& run,
                              VNKProgress* progress);
