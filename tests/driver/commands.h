// The commands of dkdriver. Each source `commands_*.cpp` brings its own, so that a new one changes no shared file.
#pragma once

#include <chrono>
#include <functional>
#include <string>
#include <vector>

#include "dkd/content/dkcolour.h"
#include "dkd/document/dkpage.h"
#include "global/ichar.h"

struct DKTLSelection;

using Words = std::vector<std::string>;

/// What stands before the names of files.
struct Options {
  istr password, at;
  bool rewrite = false, forms = false;
  std::chrono::steady_clock::time_point start = std::chrono::steady_clock::now();  ///< the file is opened after it
};

/// Shows all commands; the error for one that was called wrongly.
int usage();

/// A command by the lines that `usage` shows for it, the first of which begins with its name, and by how many words it
/// takes. The first word is the file, which is open then, unless the command opens files itself or needs none. It is to
/// be a constant of its source.
struct DriverCommand {
  /// Returns 0 or an error code.
  using Run = int (*)(DKDoc* doc, const Options& options, const Words& words);
  DriverCommand(const char* usage, std::size_t least, std::size_t most, Run run, bool needsFile = true);
  const char* usage;
  std::size_t least, most;
  Run run;
  bool needsFile;
};

// ---- Pages, which words count from 1

/// The page of a number; nullptr, with VNK_OUT_OF_RANGE, when there is none.
DKPage* findPage(DKDoc* doc, const std::string& number);

/// From 0, and both included: those between the words `at` and `at + 1`, the one of a single word, or all without any.
struct PageNumbers {
  int first, last;
};
int findPages(DKDoc* doc, const Words& words, std::size_t at, PageNumbers& pages);

/// Calls `each` for these pages until it returns an error, and lets go of those that lie well behind.
int forEachPage(DKDoc* doc, const Words& words, std::size_t at,
                const std::function<int(DKPage* page, int index)>& each);

// ---- Texts in the lines that commands print

/// With a blank for each tab and whatever else would part its line.
std::string oneLine(std::string text);

/// "RRGGBB"
std::string writeColour(const DKRGB& rgb);

// ---- Formats of words: IN OUT PAGE WORDS KEY=VALUE ...

/// Reads the page for editing, and selects the first place of these words on it.
int selectWords(DKDoc* doc, const Words& words, DKTLSelection& range);

/// The key is empty when there is no "=".
struct KeyValue {
  std::string key, value;
};
KeyValue readKeyValue(const std::string& word);
