// The version of a file that a save replaces, kept beside it as "Report backup.pdf".
//
// It waits under a hidden name until the new version is written, so that the last backup stays until then. Only backups
// that the program made itself are replaced: it notes what each of them was, and whatever else has such a name belongs
// to the user.
#pragma once

#include <memory>
#include <string>
#include <vector>

/// Without Keep, or after it failed, there is nothing to place.
class VNKBackup {
 public:
  VNKBackup() = default;
  ~VNKBackup();  ///< what still waits goes
  VNKBackup(const VNKBackup&) = delete;
  VNKBackup& operator=(const VNKBackup&) = delete;

  /// Keeps what the file holds now. That takes neither time nor room, except where only a copy can be made. Returns 0
  /// or an error code.
  int Keep(const std::string& path);
  /// Gives what was kept its name, with `word` in the user's language, and with a number when a file of the user has
  /// that. Returns 0 or an error code.
  int Place(const std::string& word = "backup");

 private:
  std::string path_, waiting_;
  std::shared_ptr<void> hold_;  ///< tells other processes that somebody is at work on it
};

/// Takes the backups that the program has made out of a list of files.
void vnkDropBackups(std::vector<std::string>& paths);
