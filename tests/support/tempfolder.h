// A private folder for one test, removed with all that is in it when the test ends.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

class TempFolder {
 public:
  TempFolder();
  ~TempFolder();
  TempFolder(const TempFolder&) = delete;
  TempFolder& operator=(const TempFolder&) = delete;

  const std::filesystem::path& path() const { return path_; }

  /// The path of `name` in this folder; the file need not exist.
  std::string file(std::string_view name) const { return (path_ / name).string(); }

  /// Writes `content` into the file `name` and gives its path.
  std::string write(std::string_view name, std::string_view content) const;

 private:
  std::filesystem::path path_;
};

/// The whole content of a file; fails the running test when it cannot be read.
std::string readWholeFile(const std::string& path);
