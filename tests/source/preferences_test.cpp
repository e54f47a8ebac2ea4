// Each preference has an effect: something outside the settings file asks for it. Those that other versions of the
// program read, and this one only keeps, are named here.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <regex>
#include <set>

namespace {

namespace fs = std::filesystem;

const std::set<std::string> kKept = {"Subset Fonts", "Detect Lists",  "Num Batch Pages",     "Remove Redundant Clips",
                                     "Subfolder",    "HTML 4.0 Tab.", "Use Threads if Found"};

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
  std::set<std::string> engine;
  for (const char* folder : {"dkd", "corvan2"}) engine.merge(wordsIn(sources / folder, "dksettings"));
  const std::string table = read(sources / "windows/source/utils/prefs.cpp");
  const std::regex key("\\{\"([^\"]+)\",\\s*&P::(\\w+)(?:,[^}]*&DKSettings::(\\w+))?");
  int count = 0;
  for (std::sregex_iterator each(table.begin(), table.end(), key); each != std::sregex_iterator(); ++each, ++count) {
    EXPECT_TRUE(windows.count((*each)[2]) || engine.count((*each)[3]) || kKept.count((*each)[1]))
        << (*each)[1] << " has no effect";
  }
  const std::set<std::string> writers = wordsIn(sources / "talvek3", "exportsettings");
  const std::string exports = read(sources / "talvek3/writers/exportsettings.cpp");
  const std::regex setting("\\{\"([^\"]+)\", &E::(\\w+)\\}");
  for (std::sregex_iterator each(exports.begin(), exports.end(), setting); each != std::sregex_iterator();
       ++each, ++count)
    EXPECT_TRUE(writers.count((*each)[2]) || windows.count((*each)[2]) || kKept.count((*each)[1]))
        << (*each)[1] << " has no effect";
  EXPECT_GT(count, 90);
}
