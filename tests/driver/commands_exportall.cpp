// Everything that exports can write, for builds with sanitizers.
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <numeric>
#include <random>
#include <string>
#include <variant>

#include "global/vnkerror.h"
#include "global/vnkprogress.h"
#include "global/vnkutils.h"
#include "talvek3/writers/exportkinds.h"
#include "talvek3/writers/exportpieces.h"
#include "tests/driver/commands.h"

namespace {

// What has few values, such as a switch or a choice from a list.
void changeAtRandom(ExportSettings& settings, std::mt19937& dice) {
  // Three of four keys are passed over. Numbers get a value from 0 to 4 and switches 0 or 1, while
  // fields of other types, such as texts, stay as they are even when chosen.
  for (const ExportKey& key : exportGetKeys()) {
    if (dice() % 4) continue;
    if (const auto* number = std::get_if<int ExportSettings::*>(&key.field))
      settings.*(*number) = static_cast<int>(dice() % 5);
    else if (const auto* choice = std::get_if<bool ExportSettings::*>(&key.field))
      settings.*(*choice) = dice() % 2;
  }
  // Usually left on, seven times in eight, because an export without text tries little of the
  // code.
  settings.outputText = dice() % 8 != 0;
}

// Writes each kind twice, flowing and laid out, and goes on after errors, which only show in the
// rows.
int exportAll(DKDoc* doc, const Options&, const Words& words) {
  const int most = words.size() > 2 ? std::atoi(words[2].c_str()) : 20;
  // The same seed always gives the same row of numbers, so a run that failed can be repeated.
  // Without SEED it is 0 and the settings keep their defaults.
  std::mt19937 dice(words.size() > 3 ? static_cast<unsigned>(std::atoi(words[3].c_str())) : 0);
  std::vector<int> pages(static_cast<std::size_t>(std::min(most, dkDocGetPageCount(doc))));
  std::iota(pages.begin(), pages.end(), 0);
  std::vector<const ExportKind*> kinds{exportFindKind("Palm Doc"), exportFindKind("SYLK")};
  for (const ExportKind& each : exportGetKinds()) kinds.push_back(&each);
  int done = 0;
  for (const ExportKind* kind : kinds) {
    for (const int layout : {0, 1}) {
      ExportSettings settings;
      if (words.size() > 3) changeAtRandom(settings, dice);
      // Set after the random changes, which could touch it too, so that both layouts really get
      // written.
      settings.retainLayout = layout;
      // Counts on over kinds and layouts, so two kinds with the same ending don't write over each
      // other.
      const std::string name = "all" + std::to_string(done++);
      // A kind that writes a folder gets no dot between name and suffix.
      const std::string path = words[1] + '/' + name + (kind->IsFolder() ? "" : ".") + kind->suffix;
      VNKProgress progress;
      ExportCount count;
      const auto start = std::chrono::steady_clock::now();
      // Kinds that can be written in pieces are written page by page about once in four times. The
      // dice are thrown only for these, so a change to the list of kinds also changes what a seed
      // gives for later ones.
      const int error = kind->inPieces && dice() % 4 == 0
                            ? exportWriteEachPage(doc, pages, *kind, settings, words[1], name, progress, count)
                            : exportWritePages(doc, pages, *kind, settings, path, progress, count);
      const double seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
      std::printf("%s\t%d\t%.1f\t%s\n", kind->name, layout, seconds, error ? vnkErrorMessage().c_str() : "done");
      // Written out at once, so the rows before a crash aren't lost and tell which format came
      // last.
      std::fflush(stdout);
      // Otherwise the error of this format would still be set when the next one begins.
      vnkErrorClear();
    }
  }
  return 0;
}

const DriverCommand kExportAll(
    "export-all IN FOLDER [PAGES [SEED]]     the first pages in each format, flowing and laid out, as chosen by a seed",
    2, 4, exportAll);

}  // namespace
