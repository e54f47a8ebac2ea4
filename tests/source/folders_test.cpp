// The order of the folders: a module may include those of its own folder and of folders below it. What turns this
// around makes two folders into one.
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <map>
#include <set>

namespace {

namespace fs = std::filesystem;

using Includes = std::map<std::string, std::vector<std::string>>;  // by file, as other files name it

constexpr const char* kRoots[] = {"global", "dkd", "rip", "corvan2", "talvek3", "platform", "windows/source"};

// The rooms of corvan2 from the ground up, as the table of its README has them.
std::vector<std::string> readRooms() {
  std::ifstream file(fs::path(DOVRA_SOURCES) / "corvan2/README.md");
  const std::string begin = "| [";
  std::vector<std::string> rooms;
  for (std::string line; std::getline(file, line);)
    if (line.starts_with(begin)) rooms.push_back("corvan2/" + line.substr(begin.size(), line.find(']') - begin.size()));
  return rooms;
}

// Whom each folder may include besides itself.
const std::map<std::string, std::set<std::string>>& order() {
  static const auto order = [] {
    std::map<std::string, std::set<std::string>> order;
    std::set<std::string> below;
    std::vector<std::string> folders = {"global", "dkd", "rip"};
    for (const std::string& room : readRooms()) folders.push_back(room);
    for (const char* folder : {"talvek3/macros", "talvek3/writers", "talvek3/translate"}) folders.push_back(folder);
    for (const std::string& folder : folders) {
      order[folder] = below;
      below.insert(folder);
    }
    order["platform"] = {"global"};
    below.insert("platform");
    for (const char* folder : {"utils", "sevo/document", "sevo/view", "sevo/shell"}) {
      order[folder] = below;
      below.insert(folder);
    }
    order["editor"] = below;
    return order;
  }();
  return order;
}

// Features are folders of their own, and none is below another. Rooms of corvan2 may lie in others.
std::string folderOf(const std::string& file) {
  if (file.starts_with("corvan2/")) return file.substr(0, file.rfind('/'));
  static const std::set<std::string> divided = {"talvek3", "sevo", "editor"};
  const std::size_t first = file.find('/');
  const std::string top = file.substr(0, first);
  return divided.count(top) ? file.substr(0, file.find('/', first + 1)) : top;
}

Includes readIncludes() {
  Includes all;
  for (const char* root : kRoots) {
    const fs::path base = fs::path(DOVRA_SOURCES) / (std::string(root) == "windows/source" ? root : "");
    for (const auto& entry : fs::recursive_directory_iterator(fs::path(DOVRA_SOURCES) / root)) {
      if (entry.path().extension() != ".h" && entry.path().extension() != ".cpp") continue;
      std::vector<std::string>& includes = all[entry.path().lexically_relative(base).generic_string()];
      std::ifstream file(entry.path());
      const std::string begin = "#include \"";
      for (std::string line; std::getline(file, line);) {
        if (line.starts_with(begin)) includes.push_back(line.substr(begin.size(), line.rfind('"') - begin.size()));
      }
    }
  }
  return all;
}

// Gives the headers of a circle that a header stands in or leads to; `done` are those that lead to none.
std::string findCircle(const Includes& all, const std::string& header, std::vector<std::string>& path,
                       std::set<std::string>& done) {
  if (const auto known = std::find(path.begin(), path.end(), header); known != path.end()) {
    std::string circle = header;
    for (auto each = known + 1; each != path.end(); ++each) circle += " > " + *each;
    return circle;
  }
  const auto found = all.find(header);
  if (found == all.end() || !done.insert(header).second) return {};
  path.push_back(header);
  for (const std::string& next : found->second) {
    if (std::string circle = findCircle(all, next, path, done); !circle.empty()) return circle;
  }
  path.pop_back();
  return {};
}

}  // namespace

TEST(Folders, IncludeOnlyWhatLiesBelowThem) {
  const Includes all = readIncludes();
  EXPECT_GT(all.size(), 300u);
  for (const auto& [file, includes] : all) {
    const std::string own = folderOf(file);
    const auto allowed = order().find(own.starts_with("editor/") ? "editor" : own);
    ASSERT_NE(allowed, order().end()) << file << " stands in no known folder";
    for (const std::string& include : includes) {
      const std::string other = folderOf(include);
      const bool generated = include.find('/') == std::string::npos;
      EXPECT_TRUE(generated || other == own || allowed->second.count(other)) << file << " includes " << include;
    }
  }
}

TEST(Folders, HeadersDoNotIncludeEachOtherInACircle) {
  const Includes all = readIncludes();
  std::set<std::string> done;
  for (const auto& [file, includes] : all) {
    std::vector<std::string> path;
    if (file.ends_with(".h")) {
      EXPECT_EQ(findCircle(all, file, path, done), "");
    }
  }
}

// A module is a header and its source. Whoever changes one that stands in a circle changes all of them.
TEST(Folders, NoModulesOfCorvanNeedEachOther) {
  Includes modules;
  const auto moduleOf = [](const std::string& file) { return file.substr(0, file.rfind('.')); };
  for (const auto& [file, includes] : readIncludes()) {
    if (!file.starts_with("corvan2/")) continue;
    std::vector<std::string>& needs = modules[moduleOf(file)];
    for (const std::string& include : includes)
      if (moduleOf(include) != moduleOf(file)) needs.push_back(moduleOf(include));
  }
  EXPECT_GT(modules.size(), 200u);
  std::set<std::string> done;
  for (const auto& [module, needs] : modules) {
    std::vector<std::string> path;
    EXPECT_EQ(findCircle(modules, module, path, done), "");
  }
}

// Who looks for the cause of a fault begins with that list. `name` is a function of the module that is named next, or a
// module beside the last one.
TEST(Source, TheListOfWhatPeopleSeeLeadsToModulesThatAreThere) {
  const fs::path base = DOVRA_SOURCES;
  std::ifstream file(base / "corvan2/README.md");
  std::size_t modules = 0;
  bool inList = false;
  for (std::string line; std::getline(file, line);) {
    if (line.starts_with("## ")) inList = line.starts_with("## What people see");
    if (!inList || !line.starts_with("| ")) continue;
    std::string function;
    fs::path folder;
    for (std::size_t at = line.find('`'); at != line.npos; at = line.find('`', at + 1)) {
      const std::size_t begin = at + 1;
      at = line.find('`', begin);
      ASSERT_NE(at, line.npos) << line;
      const std::string name = line.substr(begin, at - begin);
      const bool hasFolder = name.find('/') != name.npos;
      const fs::path module = hasFolder ? base / (name.starts_with("dkd/") ? "" : "corvan2") / name : folder / name;
      if (!hasFolder && (folder.empty() || !fs::exists(module.string() + ".cpp"))) {
        function = name;
        continue;
      }
      ++modules;
      folder = module.parent_path();
      std::ifstream source(module.string() + ".cpp");
      EXPECT_TRUE(source) << name << " in: " << line;
      const std::string all{std::istreambuf_iterator<char>(source), {}};
      EXPECT_NE(all.find(function + (function.empty() ? "" : "(")), all.npos) << function << " in: " << line;
      function.clear();
    }
    EXPECT_EQ(function, "") << line;
  }
  EXPECT_GT(modules, 20u);
}

// Two classes of one name are taken for each other when the program is linked, and nobody says so.
TEST(Source, NoTwoHeadersHaveAClassOfTheSameName) {
  std::map<std::string, std::string> known;
  for (const auto& [name, includes] : readIncludes()) {
    if (!name.ends_with(".h")) continue;
    const fs::path base =
        fs::path(DOVRA_SOURCES) / (fs::exists(fs::path(DOVRA_SOURCES) / name) ? "" : "windows/source");
    std::ifstream file(base / name);
    for (std::string line; std::getline(file, line);) {
      if (!(line.starts_with("class ") || line.starts_with("struct ")) || line.find('{') == line.npos) continue;
      const std::size_t begin = line.find(' ') + 1;
      const std::string type = line.substr(begin, line.find_first_of(" {", begin) - begin);
      const auto [there, fresh] = known.emplace(type, name);
      EXPECT_TRUE(fresh) << type << " stands in " << there->second << " and in " << name;
    }
  }
  EXPECT_GT(known.size(), 300u);
}
