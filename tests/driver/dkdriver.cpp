// A command line over the engine, for comparisons with other programs. Not installed.
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <iostream>
#include <sstream>
#include <string_view>

#include "corvan2/flow/frames/beginedit.h"
#include "global/vnkerror.h"
#include "global/vnkutils.h"
#include "tests/driver/commands.h"
#include "tests/driver/findwords.h"

namespace {

constexpr int kPagesKept = 10;  // texts that flow go on from page to page

// A static inside a function is made at its first use. Commands register from constructors of
// globals in several files, whose order is not fixed, and this way the list exists for whichever
// comes first.
std::vector<const DriverCommand*>& commands() {
  static std::vector<const DriverCommand*> all;
  return all;
}

std::string_view nameOf(const DriverCommand* command) {
  const std::string_view usage = command->usage;
  return usage.substr(0, usage.find(' '));
}

// Takes options and the command's name off the front, so that the words left are the command's own
// with the file at 0. Then the command that fits in both name and number of words is run; if none
// does, the usage is shown.
int run(Words words) {
  Options options;
  std::string name;
  const auto take = [&words](std::size_t at, std::size_t count) {
    const auto first = words.begin() + static_cast<std::ptrdiff_t>(at);
    words.erase(first, first + static_cast<std::ptrdiff_t>(count));
  };
  // The index stays at 0, as each branch removes what it has read or ends the loop. Options may
  // stand before the name or right after it: "--password x text-fields a.pdf" leaves just "a.pdf".
  for (std::size_t i = 0; i < words.size();) {
    if (words[i] == "--password" && i + 1 < words.size()) {
      options.password = utf8toistr(words[i + 1]);
      take(i, 2);
    } else if (words[i] == "--at" && i + 1 < words.size()) {
      options.at = utf8toistr(words[i + 1]);
      take(i, 2);
    } else if (words[i] == "--rewrite" || words[i] == "--rewrite-forms") {  // the latter as after edits within forms
      options.rewrite = true;
      options.forms = words[i] == "--rewrite-forms";
      take(i, 1);
    } else if (name.empty()) {
      name = words[i];
      take(i, 1);
    } else {
      break;  // options stand before file names
    }
  }
  for (const DriverCommand* command : commands()) {
    if (nameOf(command) != name || words.size() < command->least || words.size() > command->most) continue;
    std::unique_ptr<DKDoc> doc;
    // A command that needs no file gets a null document. Otherwise the document lives until the
    // command has returned.
    const int error = command->needsFile ? dkDocOpen(words[0], options.password, doc) : 0;
    return error ? error : command->run(doc.get(), options, words);
  }
  return usage();
}

// Turns any error into the exit code 1, with the text on stderr so that the output of the command
// stays apart.
int tell(int error) {
  if (error) std::fprintf(stderr, "%s: %s\n", vnkErrorText(error), vnkErrorMessage().c_str());
  return error ? 1 : 0;
}

// A command in each line of the input, with tabs between its words: builds with sanitizers need a second to begin.
int runLines() {
  int failed = 0;
  // Clearing the error after each line keeps the message of one command from showing up with the
  // next.
  for (std::string line; std::getline(std::cin, line); vnkErrorClear()) {
    std::printf("%s\n", line.c_str());
    // The command is out before it runs, so if it crashes the last line of the output names it.
    std::fflush(stdout);
    std::istringstream text(line);
    Words words;
    // Two tabs in a row give an empty word between them; a tab at the very end gives none.
    for (std::string word; std::getline(text, word, '\t');) words.push_back(word);
    // One failure marks the whole run as failed, but the lines after it are still carried out.
    failed |= tell(run(words));
  }
  return failed;
}

}  // namespace

// Keeps the address of the object and never takes it out again, so commands must be globals that
// last as long as the program.
DriverCommand::DriverCommand(const char* usage, std::size_t least, std::size_t most, Run run, bool needsFile)
    : usage(usage), least(least), most(most), run(run), needsFile(needsFile) {
  commands().push_back(this);
}

// Returns the error it sets, so that a command can end with "return usage();" when its arguments
// make no sense.
int usage() {
  std::fputs("usage: dkdriver [--password TEXT] COMMAND\n       dkdriver -     commands in lines, with tabs\n", stderr);
  std::vector<const DriverCommand*> sorted = commands();
  std::sort(sorted.begin(), sorted.end(),
            [](const DriverCommand* a, const DriverCommand* b) { return nameOf(a) < nameOf(b); });
  for (const DriverCommand* command : sorted) std::fprintf(stderr, "  %s\n", command->usage);
  return vnkErrorSet(VNK_INVALID_ARGUMENT, "the commands are above");
}

DKPage* findPage(DKDoc* doc, const std::string& number) {
  DKPage* page = dkDocGetPage(doc, std::atoi(number.c_str()) - 1);
  if (!page) vnkErrorSet(VNK_OUT_OF_RANGE, "There is no page %s", number.c_str());
  return page;
}

// Without page numbers the range is the whole document, and with one number it is that page. From
// FILE 3 with at = 1 the minimum makes both ends word 1, giving {2, 2}; FILE 3 5 gives {2, 4}. The
// results count from 0 and include the last page.
int findPages(DKDoc* doc, const Words& words, std::size_t at, PageNumbers& pages) {
  pages = {0, dkDocGetPageCount(doc) - 1};
  if (words.size() <= at) return 0;
  const std::string &first = words[at], &last = words[std::min(at + 1, words.size() - 1)];
  if (!findPage(doc, first) || !findPage(doc, last)) return VNK_OUT_OF_RANGE;
  pages = {std::atoi(first.c_str()) - 1, std::atoi(last.c_str()) - 1};
  return 0;
}

int forEachPage(DKDoc* doc, const Words& words, std::size_t at, const std::function<int(DKPage*, int)>& each) {
  PageNumbers pages;
  if (const int error = findPages(doc, words, at, pages)) return error;
  std::vector<int> numbers;
  for (int i = pages.first; i <= pages.last; ++i) numbers.push_back(i);
  return dkDocForEachPage(doc, numbers, nullptr, each, 0, kPagesKept);
}

std::string oneLine(std::string text) {
  // Unsigned, as bytes of UTF-8 above 127 could otherwise be negative, count as less than a space
  // and be wiped out.
  std::ranges::replace_if(
      text, [](unsigned char c) { return c < ' '; }, ' ');
  return text;
}

std::string writeColour(const DKRGB& rgb) {
  char text[8];
  // Adding a half rounds to the nearest: 0.5 gives 127.5 + 0.5 = 128, written as 80. The clamp
  // keeps each value at two digits, so six digits and the end fit into the buffer.
  const auto byte = [](float value) { return static_cast<int>(std::clamp(value, 0.0F, 1.0F) * 255 + 0.5F); };
  std::snprintf(text, sizeof text, "%02X%02X%02X", byte(rgb.r), byte(rgb.g), byte(rgb.b));
  return text;
}

// Expects the page in word 2 and the text in word 3, so commands that use it must begin with IN
// OUT PAGE WORDS. The range points into stories of the document and is of use only while that is
// open.
int selectWords(DKDoc* doc, const Words& words, DKTLSelection& range) {
  DKPage* page = findPage(doc, words[2]);
  if (!page) return VNK_OUT_OF_RANGE;
  std::vector<DKTLStory*> stories;
  if (const int error = vnkPageBeginEdit(page, stories)) return error;
  range = findWords(stories, utf8toistr(words[3]), page);
  return range.story ? 0 : vnkErrorSet(VNK_DOES_NOT_EXIST, "The page has no such text");
}

// Splits at the first equals sign: "a=b=c" gives the key a and the value b=c. A word without one
// gives an empty key, by which callers know it is wrong.
KeyValue readKeyValue(const std::string& word) {
  const std::size_t equals = word.find('=');
  if (equals == std::string::npos) return {};
  return {word.substr(0, equals), word.substr(equals + 1)};
}

int main(int argc, char** argv) {
  vnkKeepMemory();
  return argc == 2 && std::string_view(argv[1]) == "-" ? runLines() : tell(run(Words(argv + 1, argv + argc)));
}
