// The files of office programs: parts in a ZIP archive, of what kind each of them is, and which needs which.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "global/vnkfile.h"
#include "global/vnkzip.h"

struct VNKContent;

class OfficeFile {
 public:
  /// Begins a new file, which takes the place of `path` when Finish succeeds. Returns 0 or an error code.
  int Open(const std::string& path);

  /// Adds a part, such as "word/document.xml". Errors are kept for Finish.
  void Add(const std::string& part, const std::string& type, std::string_view content);
  void Add(const std::string& part, const std::string& type, VNKZipPieces& pieces);

  /// The name by which one part calls what it needs: another part, by its path from there, or an address outside. An
  /// empty `from` is the file itself. `kind` is the last word of the standard's name for it, such as "image".
  std::string Relate(const std::string& from, std::string_view kind, const std::string& target, bool outside = false);

  /// Adds title, author and their like. Returns 0 or an error code.
  int Finish(const VNKContent& content);

 private:
  void add(const std::string& name, std::string_view content, bool packed = true);

  struct Relation {
    std::string kind, target;
    bool outside;
  };
  VNKFileReplacement file_;
  std::unique_ptr<VNKZipWriter> zip_;
  int error_ = 0;
  std::vector<std::pair<std::string, std::string>> types_;  ///< of parts
  std::map<std::string, std::vector<Relation>> relations_;
};
