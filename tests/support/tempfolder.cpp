/*
 * Makes a folder with a name of its own among the system's temporary files, passes whole files in
 * and out as bytes, and deletes everything with the object.
 */
#include "tests/support/tempfolder.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>
#include <iterator>
#include <stdexcept>

TempFolder::TempFolder() {
  std::string pattern = (std::filesystem::temp_directory_path() / "dovra-test-XXXXXX").string();
  // Replaces the six X in place, so the pattern holds the real path afterwards.
  if (!mkdtemp(pattern.data())) throw std::runtime_error("no temporary folder for the test");
  path_ = pattern;
}

TempFolder::~TempFolder() {
  std::error_code ignored;
  // With an error code it does not throw for files that cannot be removed, which would end the
  // program from a destructor.
  std::filesystem::remove_all(path_, ignored);
}

std::string TempFolder::write(std::string_view name, std::string_view content) const {
  std::string path = file(name);
  std::ofstream out(path, std::ios::binary);
  out.write(content.data(), static_cast<std::streamsize>(content.size()));
  EXPECT_TRUE(out.good()) << path;
  return path;
}

std::string readWholeFile(const std::string& path) {
  std::ifstream in(path, std::ios::binary);
  EXPECT_TRUE(in.good()) << path;
  return {std::istreambuf_iterator<char>(in), {}};
}
