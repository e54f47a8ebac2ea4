// The only door to the file system. Names are UTF-8 with "/" between folders.
//
// New content never goes into an existing file: it is written beside it, synced, and renamed over it, so that the old
// file stays whole on a full disk, a cancel or a crash. Where the disk can do it, the new file has no name until it is
// complete, and a killed process leaves nothing behind. Only where a folder takes no new files is the finished content
// copied over the old one, in a way that can be completed after a crash. Temporary files are made exclusively, in a
// private folder.
#pragma once

#include <atomic>
#include <cstdint>
#include <future>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

class VNKOutput;
class VNKProgress;

// ---- Reading

/// What has become of a file since it was opened. `Touched`: it has another time or was put there anew, with the same
/// bytes.
enum class VNKFileState { Same, Touched, Changed, Gone };

/// A file opened for reading by position. Its bytes appear at one place in memory that never moves; they are read when
/// they are first asked for, so a large file costs only what is used of it.
class VNKSource : public std::enable_shared_from_this<VNKSource> {
 public:
  /// Opens a file. Returns 0 or an error code.
  static int Open(const std::string& path, std::shared_ptr<VNKSource>& source);
  /// A source over bytes in memory, which it takes over.
  static std::shared_ptr<VNKSource> FromMemory(std::string bytes);
  /// The beginning of another source, without a copy.
  static std::shared_ptr<VNKSource> Beginning(std::shared_ptr<VNKSource> source, std::uint64_t length);
  ~VNKSource();
  VNKSource(const VNKSource&) = delete;
  VNKSource& operator=(const VNKSource&) = delete;

  std::uint64_t size() const { return size_; }
  /// Bytes that the file had when it was opened could not be read later, because the file can't be read or has been
  /// changed: what was made of the rest is incomplete.
  bool failed() const { return failed_; }

  /// Whether `path`, which this was opened from, still holds the same. Bytes are read only when its time tells of a
  /// change. Ask before a file is replaced: somebody else may have saved another version.
  VNKFileState Compare(const std::string& path);
  /// From now on no change of the file does any harm: what was not read yet is copied aside, while the program goes on.
  /// Files up to 16 MB are in memory anyhow. The result tells when it is done, and is not valid where
  /// nothing had to be copied. Nobody needs to wait for it.
  const std::future<void>& KeepContent();

  /// `length` bytes at `offset`, or nullptr when the file does not have them or cannot be read.
  const unsigned char* Data(std::uint64_t offset, std::uint64_t length) {
    if (offset > size_ || length > size_ - offset) return nullptr;
    if (!loaded_.empty() && !load(offset, length)) return nullptr;
    return base_ + offset;
  }
  /// Writes such bytes elsewhere. What nobody has asked for takes no memory by that. False when it can't be read.
  bool CopyTo(VNKOutput& out, std::uint64_t offset, std::uint64_t length);

 private:
  friend class VNKFileReplacement;

  VNKSource() = default;
  bool load(std::uint64_t offset, std::uint64_t length);
  bool read(unsigned char* to, std::uint64_t offset, std::uint64_t length);
  bool isUnchanged();
  bool holds(int file, bool sameFile);
  bool copyAside(int copy);
  /// Lets all sources on the file `from` go on with a copy of it.
  static void moveReaders(int from, int copy);

  const unsigned char* base_ = nullptr;
  std::uint64_t size_ = 0;
  std::int64_t changed_ = 0;             ///< when the file's content was changed last, in nanoseconds
  std::uint64_t device_ = 0, node_ = 0;  ///< which file it was
  int descriptor_ = -1;
  std::uint64_t mapped_ = 0;
  bool failed_ = false;
  std::vector<bool> loaded_;  ///< by pieces; empty when all is there
  std::string memory_;
  std::shared_ptr<VNKSource> whole_;  ///< of which this is the beginning
  std::atomic<bool> closing_ = false;
  std::future<void> keeping_;  ///< last, so that its end is waited for first
};

/// The whole file. Returns 0 or an error code.
int vnkReadFile(const std::string& path, std::string& content);

// ---- Writing

/// Buffered output that remembers its first failure; only Finish tells whether everything arrived.
class VNKOutput {
 public:
  virtual ~VNKOutput() = default;
  void Write(const void* bytes, std::size_t size) {
    if (size == 0) return;  // `bytes` may be nullptr then
    if (size <= sizeof buffer_ - used_) {
      __builtin_memcpy(buffer_ + used_, bytes, size);
      used_ += size;
    } else {
      writeSlow(bytes, size);
    }
  }
  void Write(std::string_view text) { Write(text.data(), text.size()); }
  void Put(char c) { Write(&c, 1); }
  std::uint64_t position() const { return flushed_ + used_; }
  int error() const { return error_; }  ///< 0 so far
  /// Takes bytes of a source without reading them now; false for outputs that can't.
  virtual bool TakeLater(std::shared_ptr<VNKSource>, std::uint64_t /*offset*/, std::uint64_t /*length*/) {
    return false;
  }

 protected:
  void flush();
  /// Counts what was taken otherwise.
  void skip(std::uint64_t size) {
    flush();
    flushed_ += size;
  }
  virtual int writeOut(const void* bytes, std::size_t size) = 0;
  int error_ = 0;

 private:
  void writeSlow(const void* bytes, std::size_t size);
  std::uint64_t flushed_ = 0;
  std::size_t used_ = 0;
  char buffer_[1 << 16];
};

/// Collects output in memory.
class VNKMemoryOutput : public VNKOutput {
 public:
  std::string Take() {
    flush();
    return std::move(bytes_);
  }

 protected:
  int writeOut(const void* bytes, std::size_t size) override;

 private:
  std::string bytes_;
};

/// A new file that takes the place of `path` only when Commit succeeds; destroyed before that, it leaves no trace.
class VNKFileReplacement : public VNKOutput {
 public:
  ~VNKFileReplacement() override;
  /// Begins the new file beside the target (beside what it points to, for a link), in a new folder when it is missing.
  /// Returns 0 or an error code.
  int Open(const std::string& path);
  /// What was written so far, to be read again.
  int Reread(std::shared_ptr<VNKSource>& source);
  /// Puts other bytes in the place of some that were written.
  int Change(std::uint64_t offset, std::string_view bytes);
  /// Has the disk store what was written so far, while the progress object may end the waiting. `Commit` is quick then.
  int Store(VNKProgress* progress);
  /// Writes the rest, syncs, gives the new file the old one's mode and owner, and renames it over the old one.
  int Commit();

 protected:
  int writeOut(const void* bytes, std::size_t size) override;

 private:
  int openBeside();
  int openElsewhere();
  std::string path() const;  ///< by which the new file can be opened
  bool putInPlace();
  int copyOver();

  std::string target_, temporary_;       ///< the second one is empty while the new file has no name
  bool elsewhere_ = false;               ///< the target's folder takes no new files
  std::vector<std::string> newFolders_;  ///< that were made for the target, the innermost first
  int descriptor_ = -1;
};

/// Replaces or makes a file with this content. Returns 0 or an error code.
int vnkWriteFile(const std::string& path, std::string_view content);

/// Removes what a killed process left beside this path: new files and old ones under hidden names. A file that it was
/// copying over is completed.
void vnkRemoveLeftovers(const std::string& path);
/// How such hidden names begin; six characters that nobody can guess follow. `kind` is "part" or "kept".
std::string vnkHiddenName(const std::string& path, std::string_view kind);

// ---- Files and folders

int vnkUnlink(const std::string& path);  ///< 0; VNK_DOES_NOT_EXIST when there is none; else an error code
int vnkRename(const std::string& newPath, const std::string& oldPath);  ///< mind the order
int vnkMkdirs(const std::string& path);
bool vnkFileExists(const std::string& path);
bool vnkIsDirectory(const std::string& path);
int vnkFileModTime(const std::string& path, std::int64_t& seconds);
int vnkCopyFile(const std::string& source, const std::string& destination, VNKProgress* progress = nullptr);

/// The files of a folder whose names match a pattern with * and ?, sorted; hidden ones are left out.
std::vector<std::string> vnkListFiles(const std::string& folder, const std::string& pattern, bool recursive);

std::string vnkPathJoin(std::string_view folder, std::string_view name);  ///< an absolute name stands alone
std::string vnkPathGetName(std::string_view path);                        ///< without its folder
std::string vnkAbsolutePath(const std::string& path);                     ///< without links, "." and ".."
std::string vnkPathHash(std::string_view path);  ///< a short name for notes about a path, the same in every run
void splitPath(std::string_view path, std::string& folder, std::string& name);
/// Splits at the last "." that is not the first character; the extension comes without it.
void splitExtension(std::string_view name, std::string& stem, std::string& extension);

/// This process's private folder for temporary files; removed at its normal end. Empty when none can be made.
const std::string& vnkTmpDir();
/// A folder of this user for what has to outlive a crash and a restart, which nobody else can read. Empty when it
/// cannot be made.
std::string vnkStateFolder(std::string_view name);
/// A new, empty temporary file that only this user can read. Returns 0 or an error code.
int vnkTmpName(std::string& path, std::string_view extension = {});
/// Fills such a file. Nobody needs it after a crash, so nothing waits for the disk. Returns 0 or an error code.
int vnkWriteTmpFile(const std::string& path, std::string_view content);

// ---- The diagnostics log

void vnkLogSetPath(const std::string& folder, unsigned number);  ///< turns logging on
std::string vnkLogGetPath();                                     ///< empty while logging is off
/// Writes a line, with its time (UTC) and the place in the code that it comes from.
#define vnkLog(...) vnkLogWrite(__FILE__, __LINE__, __func__, __VA_ARGS__)
void vnkLogWrite(const char* file, int line, const char* function, const char* format, ...)
    __attribute__((format(printf, 4, 5)));
void vnkLogClose();  ///< also deletes the file
