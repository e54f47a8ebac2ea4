// ZIP files: written into any output, and read from strangers.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

class VNKOutput;
class VNKProgress;
class VNKSource;
struct z_stream_s;  // of zlib

/// An entry that is packed piece by piece, for texts that are large before that.
class VNKZipPieces {
 public:
  VNKZipPieces();
  void Add(std::string_view piece);

 private:
  friend class VNKZipWriter;
  void pack(std::string_view piece, int flush);

  struct End {
    void operator()(z_stream_s* stream) const;
  };
  std::unique_ptr<z_stream_s, End> stream_;
  std::string packed_;
  std::uint32_t crc_ = 0;
  std::uint64_t size_ = 0;
};

/// Writes entries one after the other. A failed one isn't in the archive. All functions return 0 or an error code;
/// errors of the output are told at once, and again by whoever finishes it.
class VNKZipWriter {
 public:
  explicit VNKZipWriter(VNKOutput& out);

  /// Adds an entry. What a name ending like ".zip" or ".gz" says is packed already stays as it is, and so does the rest
  /// where `packed` is false: pictures, or the first entry of a book.
  int Add(std::string_view name, std::string_view content, bool packed = true);
  /// Adds an entry that is complete now. `time` 0 is now.
  int Add(std::string_view name, VNKZipPieces& pieces, std::int64_t time = 0);
  /// Adds a file, with its time.
  int AddFile(std::string_view name, const std::string& path, bool packed = true);
  /// Writes the list of entries, which ends the archive.
  int Finish();

 private:
  int add(std::string_view name, std::string_view content, bool packed, std::int64_t time);
  int write(const std::string& name, std::string_view stored, bool packed, std::uint32_t crc, std::uint64_t size,
            std::int64_t time);

  VNKOutput& out_;
  std::uint64_t start_;
  std::string list_;
  std::uint32_t count_ = 0;
  bool finished_ = false;
};

struct VNKZipEntry {
  std::string name;        ///< with "/" between folders; ends with one for a folder
  std::uint64_t size = 0;  ///< that the archive claims
  bool isLink = false;     ///< its content is the place that it leads to
  std::uint64_t offset = 0, packedSize = 0;
  std::uint32_t crc = 0;
  std::uint16_t flags = 0, method = 0;
};

/// An archive from outside: nothing that it says is believed.
class VNKZipReader {
 public:
  /// Reads the list of entries. Returns 0 or an error code.
  int Open(std::shared_ptr<VNKSource> source);
  const std::vector<VNKZipEntry>& entries() const { return entries_; }
  const VNKZipEntry* Find(std::string_view name) const;

  /// The content of an entry. It is an error when that isn't what was packed, or takes more than `most` bytes.
  int Read(const VNKZipEntry& entry, std::string& content, std::uint64_t most = std::uint64_t{1} << 30) const;

  /// Unpacks everything below a folder. Nothing is written when a name leads out of it, when there are links, or when
  /// the entries claim to take more than `most` bytes together; and it ends where they do so in truth.
  int Unpack(const std::string& folder, std::uint64_t most = std::uint64_t{1} << 32,
             VNKProgress* progress = nullptr) const;

 private:
  std::shared_ptr<VNKSource> source_;
  std::vector<VNKZipEntry> entries_;
};
