#include "global/vnkbackup.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <sstream>
#include <utility>
#include <vector>

#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkhold.h"
#include "global/vnkutils.h"

namespace {

// The format gets the path and the reason.
int systemError(const char* format, const std::string& path) {
  return vnkErrorSet(VNK_CREATE_FAILED, format, path.c_str(), std::strerror(errno));
}

constexpr int kNumbers = 10;
constexpr std::size_t kMostNotes = 1000;  // the oldest go first

// What tells a backup from anything that has taken its place; empty when there is no file.
std::string describe(const std::string& path) {
  struct stat status;
  if (lstat(path.c_str(), &status) != 0 || !S_ISREG(status.st_mode)) return {};
  return vnkPathHash(vnkAbsolutePath(path)) + ' ' + std::to_string(status.st_size) + ' ' +
         std::to_string(status.st_mtim.tv_sec) + '.' + std::to_string(status.st_mtim.tv_nsec);
}

// The backups that the program has made, a line for each.
class Notes {
 public:
  Notes() {
    const VNKErrorGuard guard;
    const std::string folder = vnkStateFolder("backups");
    if (folder.empty()) return;
    path_ = vnkPathJoin(folder, "list");
    std::string text;
    if (vnkFileExists(path_)) vnkReadFile(path_, text);
    std::istringstream lines(text);
    for (std::string line; std::getline(lines, line);) lines_.push_back(line);
  }
  bool Has(const std::string& backup) const {
    const std::string line = describe(backup);
    return !line.empty() && std::find(lines_.begin(), lines_.end(), line) != lines_.end();
  }
  void Add(const std::string& backup) {
    const std::string line = describe(backup), name = line.substr(0, line.find(' ') + 1);
    std::erase_if(lines_, [&](const std::string& each) { return each.starts_with(name); });
    lines_.push_back(line);
    if (lines_.size() > kMostNotes) lines_.erase(lines_.begin());
    std::string text;
    for (const std::string& each : lines_) text += each + '\n';
    const VNKErrorGuard guard;
    if (!path_.empty()) vnkWriteFile(path_, text);  // without it the next backup gets a number
  }

 private:
  std::string path_;
  std::vector<std::string> lines_;
};

// Like rename, but never over another file.
bool moveToFreeName(const std::string& from, const std::string& to) {
  if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0) return true;
  if (errno != EINVAL && errno != ENOSYS) return false;  // not every file system can do it
  struct stat status;
  if (lstat(to.c_str(), &status) == 0) {
    errno = EEXIST;
    return false;
  }
  return rename(from.c_str(), to.c_str()) == 0;
}

}  // namespace

VNKBackup::~VNKBackup() {
  if (!waiting_.empty()) unlink(waiting_.c_str());
}

int VNKBackup::Keep(const std::string& path) {
  struct stat status;
  if (stat(path.c_str(), &status) != 0) return systemError("No status of '%s': %s", path);
  const std::string name = vnkHiddenName(path, "kept") + vnkRandomString(6);
  // The file itself gets a second name. That of somebody else is copied: in folders like /tmp only he could remove it.
  const bool linked =
      status.st_uid == geteuid() && linkat(AT_FDCWD, path.c_str(), AT_FDCWD, name.c_str(), AT_SYMLINK_FOLLOW) == 0;
  if (!linked) {
    const int made = open(name.c_str(), O_CREAT | O_EXCL | O_WRONLY | O_CLOEXEC, status.st_mode & 0777);
    if (made < 0) return systemError("Cannot create file '%s': %s", name);
    close(made);
  }
  path_ = path;
  waiting_ = name;
  if (!linked) {
    if (const int error = vnkCopyFile(path, name)) {
      vnkUnlink(std::exchange(waiting_, {}));
      return error;
    }
  }
  hold_ = vnkHoldFile(name);
  return 0;
}

int VNKBackup::Place(const std::string& word) {
  if (waiting_.empty()) return 0;
  std::string folder, name, stem, extension;
  splitPath(path_, folder, name);
  splitExtension(name, stem, extension);
  if (!extension.empty()) extension.insert(0, 1, '.');
  Notes notes;
  for (int number = 0; number <= kNumbers; ++number) {
    const std::string digits = number == 0 ? "" : number < 10 ? "0" + std::to_string(number) : std::to_string(number);
    const std::string backup = vnkPathJoin(folder, stem + ' ' + word + digits + extension);
    if (!moveToFreeName(waiting_, backup) && !(notes.Has(backup) && rename(waiting_.c_str(), backup.c_str()) == 0))
      continue;
    waiting_.clear();
    hold_.reset();
    notes.Add(backup);
    return 0;
  }
  return systemError("No name for the backup of '%s': %s", path_);
}

void vnkDropBackups(std::vector<std::string>& paths) {
  const Notes notes;
  std::erase_if(paths, [&](const std::string& path) { return notes.Has(path); });
}
