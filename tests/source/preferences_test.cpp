// Each preference has an effect: something outside the settings file asks for it. What is built later stands here by
// the issue that builds it, so that a new key without any use is noticed.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <map>
#include <regex>
#include <set>

namespace {

namespace fs = std::filesystem;

const std::map<std::string, std::set<std::string>> kWaiting = {
    {"kept for what other versions do with them",
     {"Subset Fonts", "Detect Lists", "Num Batch Pages", "Remove Redundant Clips"}},
    {"shell", {"Smooth Lines", "Update Check"}},
    {"fonts", {"Search Bold Italic", "Charset File"}},
    {"translation", {"Show Text Popups", "Trans XML Config", "Trans Text Config"}},
    {"export",
     {"Output Text",
      "Output Images",
      "Output Format",
      "Right2Left Reading",
      "RenderPage",
      "ImageSubfolder",
      "Subfolder",
      "Include Captions",
      "Retain Layout",
      "Ignore Text",
      "Interpret as a book",
      "Preserve Line Breaks",
      "Dehyphenation",
      "File Per Page",
      "Page Breaks",
      "PageBreakText",
      "Character Encoding",
      "Complex",
      "Font Size Limit",
      "Use Threads if Found",
      "Illustrations",
      "OPI Names",
      "Scale Mode",
      "HTML 4.0 Tab.",
      "Page Header",
      "Page Footer",
      "Page Header File",
      "Page Footer File",
      "Add Page links",
      "Link text for previous",
      "Link text for first",
      "Link text for next",
      "Image borders in HTML",
      "Background color in HTML",
      "Background image in HTML",
      "Use Frames"}}};

std::string read(const fs::path& path) {
  std::ifstream file(path);
  return {std::istreambuf_iterator<char>(file), {}};
}

// All names that stand in a folder's sources but in those of this name.
std::set<std::string> wordsIn(const fs::path& folder, const char* without) {
  std::set<std::string> words;
  const std::regex word("\\w+");
  for (const auto& entry : fs::recursive_directory_iterator(folder)) {
    if (!entry.is_regular_file() || entry.path().stem() == without) continue;
    const std::string text = read(entry.path());
    for (std::sregex_iterator each(text.begin(), text.end(), word); each != std::sregex_iterator(); ++each)
      words.insert(each->str());
  }
  return words;
}

}  // namespace

TEST(Preferences, HaveAnEffect) {
  const fs::path sources = DOVRA_SOURCES;
  const std::set<std::string> windows = wordsIn(sources / "windows/source", "prefs");
  std::set<std::string> engine, waiting;
  for (const char* folder : {"dkd", "corvan2"}) engine.merge(wordsIn(sources / folder, "dksettings"));
  for (const auto& [issue, keys] : kWaiting) waiting.insert(keys.begin(), keys.end());
  const std::string table = read(sources / "windows/source/utils/prefs.cpp");
  const std::regex key("\\{\"([^\"]+)\",\\s*&P::(\\w+)(?:,[^}]*&DKSettings::(\\w+))?");
  int count = 0;
  for (std::sregex_iterator each(table.begin(), table.end(), key); each != std::sregex_iterator(); ++each, ++count) {
    EXPECT_TRUE(windows.count((*each)[2]) || engine.count((*each)[3]) || waiting.count((*each)[1]))
        << (*each)[1] << " has no effect";
  }
  EXPECT_GT(count, 90);
}
