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
    {"export", {"Output Format", "Use Frames"}},
    {"kept for what other versions do with them: exports", {"Subfolder", "HTML 4.0 Tab.", "Use Threads if Found"}}};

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
  const std::set<std::string> writers = wordsIn(sources / "talvek3", "exportsettings");
  const std::string exports = read(sources / "talvek3/writers/exportsettings.cpp");
  const std::regex setting("\\{\"([^\"]+)\", &E::(\\w+)\\}");
  for (std::sregex_iterator each(exports.begin(), exports.end(), setting); each != std::sregex_iterator();
       ++each, ++count)
    EXPECT_TRUE(writers.count((*each)[2]) || waiting.count((*each)[1])) << (*each)[1] << " has no effect";
  EXPECT_GT(count, 90);
}
