// An archive is a row of entries, each behind a header of its own, and a list of them with their places, which ends it.
// An entry is packed in memory before it is written: its header, which comes first, has its size. Sizes and places have
// 32 bits; archives beyond that are neither written nor read.
#include "global/vnkzip.h"

#include <zlib.h>

#include <algorithm>
#include <ctime>
#include <unordered_set>

#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkprogress.h"
#include "global/vnkutils.h"

namespace {

constexpr std::uint32_t kEntry = 0x04034B50, kListed = 0x02014B50, kEnd = 0x06054B50;
constexpr std::uint16_t kStored = 0, kDeflated = 8;
constexpr std::uint16_t kEncrypted = 1, kPackedWell = 2, kUtf8 = 0x800;
constexpr std::uint32_t kMadeBy = 0x0B17, kMode = 0100644;  // that files are unpacked with
constexpr std::size_t kEntryHead = 30, kListedHead = 46, kEndHead = 22;
constexpr std::size_t kLongestName = 1023, kLongestComment = 0xFFFF;
constexpr std::uint32_t kMostEntries = 0xFFFF;
constexpr std::uint64_t kLargest = 0xFFFFFFFE;  // one more says that the size stands elsewhere
constexpr int kLevel = 8, kMemory = 8;

// ---- Writing

void put16(std::string& text, std::uint32_t value) {
  text += static_cast<char>(value);
  text += static_cast<char>(value >> 8);
}
void put32(std::string& text, std::uint32_t value) {
  put16(text, value);
  put16(text, value >> 16);
}

// The date in the upper half, the time in the lower one.
std::uint32_t timeStamp(std::int64_t seconds) {
  const auto time = static_cast<std::time_t>(seconds);
  std::tm parts{};
  if (!gmtime_r(&time, &parts) || parts.tm_year < 80 || parts.tm_year >= 80 + 128) return 1 << 21 | 1 << 16;  // 1980
  const int date = (parts.tm_year - 80) * 512 + (parts.tm_mon + 1) * 32 + parts.tm_mday,
            clock = parts.tm_hour * 2048 + parts.tm_min * 32 + parts.tm_sec / 2;
  return static_cast<std::uint32_t>(date) << 16 | static_cast<std::uint32_t>(clock);
}

bool isPackedAlready(std::string_view name) {
  constexpr std::string_view kEndings[] = {".z", ".zip", ".zoo", ".arc", ".lzh", ".arj", ".gz", ".tgz"};
  const std::size_t point = name.rfind('.');
  return point != name.npos && std::ranges::any_of(kEndings, [&](std::string_view each) {
           return vnkStricmp(name.substr(point), each) == 0;
         });
}

const Bytef* bytesOf(std::string_view text) {
  return reinterpret_cast<const Bytef*>(text.data());
}

}  // namespace

VNKZipPieces::VNKZipPieces() : stream_(new z_stream{}) {
  if (deflateInit2(stream_.get(), kLevel, Z_DEFLATED, -MAX_WBITS, kMemory, Z_DEFAULT_STRATEGY) != Z_OK) stream_.reset();
}

void VNKZipPieces::End::operator()(z_stream_s* stream) const {
  deflateEnd(stream);
  delete stream;
}

void VNKZipPieces::Add(std::string_view piece) {
  size_ += piece.size();
  crc_ = static_cast<std::uint32_t>(crc32_z(crc_, bytesOf(piece), piece.size()));
  for (constexpr std::size_t kAtOnce = std::size_t{1} << 30; !piece.empty();) {
    pack(piece.substr(0, kAtOnce), Z_NO_FLUSH);
    piece.remove_prefix(std::min(piece.size(), kAtOnce));
  }
}

void VNKZipPieces::pack(std::string_view piece, int flush) {
  if (!stream_) return;
  stream_->next_in = const_cast<Bytef*>(bytesOf(piece));
  stream_->avail_in = static_cast<uInt>(piece.size());
  char out[1 << 15];
  do {
    stream_->next_out = reinterpret_cast<Bytef*>(out);
    stream_->avail_out = sizeof out;
    ::deflate(stream_.get(), flush);
    packed_.append(out, sizeof out - stream_->avail_out);
  } while (stream_->avail_out == 0);
}

VNKZipWriter::VNKZipWriter(VNKOutput& out) : out_(out), start_(out.position()) {}

int VNKZipWriter::Add(std::string_view name, std::string_view content, bool packed) {
  return add(name, content, packed, std::time(nullptr));
}

int VNKZipWriter::AddFile(std::string_view name, const std::string& path, bool packed) {
  std::shared_ptr<VNKSource> source;
  std::int64_t time = 0;
  if (const int error = VNKSource::Open(path, source)) return error;
  if (const int error = vnkFileModTime(path, time)) return error;
  const unsigned char* bytes = source->Data(0, source->size());
  if (!bytes) return vnkErrorSet(VNK_READ_FAILED, "Cannot read '%s'", path.c_str());
  return add(name, {reinterpret_cast<const char*>(bytes), source->size()}, packed, time);
}

int VNKZipWriter::add(std::string_view name, std::string_view content, bool packed, std::int64_t time) {
  std::string own(name);
  std::replace(own.begin(), own.end(), '\\', '/');
  if (packed && !isPackedAlready(own) && content.size() <= kLargest) {
    VNKZipPieces pieces;
    pieces.Add(content);
    return Add(own, pieces, time);
  }
  const auto crc = static_cast<std::uint32_t>(crc32_z(0, bytesOf(content), content.size()));
  return write(own, content, false, crc, content.size(), time);
}

int VNKZipWriter::Add(std::string_view name, VNKZipPieces& pieces, std::int64_t time) {
  pieces.pack({}, Z_FINISH);
  if (!pieces.stream_) return vnkErrorSet(VNK_NO_MEMORY, "Cannot pack '%s'", std::string(name).c_str());
  return write(std::string(name), pieces.packed_, true, pieces.crc_, pieces.size_, time ? time : std::time(nullptr));
}

int VNKZipWriter::write(const std::string& own, std::string_view stored, bool packed, std::uint32_t crc,
                        std::uint64_t size, std::int64_t time) {
  if (finished_) return vnkErrorSet(VNK_NOT_READY, "The archive is finished");
  if (own.empty()) return vnkErrorSet(VNK_INVALID_ARGUMENT, "An entry of an archive needs a name");
  const std::uint64_t place = out_.position() - start_;
  if (own.size() > kLongestName || count_ == kMostEntries || size > kLargest ||
      place + stored.size() + kLongestName + 64 > kLargest)
    return vnkErrorSet(VNK_LIMIT, "The archive has no room for '%s'", own.c_str());
  const bool plain = std::ranges::all_of(own, [](char c) { return c > 0; });

  std::string common;  // to both headers
  put16(common, 20);   // the version that a reader needs
  put16(common, (packed ? kPackedWell : 0u) | (plain ? 0u : kUtf8));
  put16(common, packed ? kDeflated : kStored);
  put32(common, timeStamp(time));
  put32(common, crc);
  put32(common, static_cast<std::uint32_t>(stored.size()));
  put32(common, static_cast<std::uint32_t>(size));
  put16(common, static_cast<std::uint32_t>(own.size()));
  put16(common, 0);  // further fields

  std::string head;
  put32(head, kEntry);
  out_.Write(head + common + own);
  out_.Write(stored);
  if (out_.error()) return out_.error();

  put32(list_, kListed);
  put16(list_, kMadeBy);
  list_ += common;
  put16(list_, 0);  // comment
  put16(list_, 0);  // disk
  put16(list_, 0);
  put32(list_, kMode << 16);
  put32(list_, static_cast<std::uint32_t>(place));
  list_ += own;
  ++count_;
  return 0;
}

int VNKZipWriter::Finish() {
  if (finished_) return vnkErrorSet(VNK_NOT_READY, "The archive is finished");
  finished_ = true;
  const std::uint64_t place = out_.position() - start_;
  if (place + list_.size() > kLargest) return vnkErrorSet(VNK_LIMIT, "The archive is too large");
  std::string end;
  put32(end, kEnd);
  put32(end, 0);  // disks
  put16(end, count_);
  put16(end, count_);
  put32(end, static_cast<std::uint32_t>(list_.size()));
  put32(end, static_cast<std::uint32_t>(place));
  put16(end, 0);  // comment
  out_.Write(list_);
  out_.Write(end);
  return out_.error();
}

// ---- Reading

namespace {

int damaged() {
  return vnkErrorSet(VNK_INVALID_DATA, "The ZIP file is damaged");
}

std::uint32_t get16(const unsigned char* at) {
  return at[0] | std::uint32_t{at[1]} << 8;
}
std::uint32_t get32(const unsigned char* at) {
  return get16(at) | get16(at + 2) << 16;
}

// The record that ends the archive; behind it stands a comment.
const unsigned char* findEnd(VNKSource& source, std::uint64_t& place) {
  const std::uint64_t length = std::min<std::uint64_t>(source.size(), kEndHead + kLongestComment);
  const unsigned char* tail = length < kEndHead ? nullptr : source.Data(source.size() - length, length);
  for (std::uint64_t at = tail ? length - kEndHead + 1 : 0; at-- > 0;) {
    if (get32(tail + at) != kEnd || at + kEndHead + get16(tail + at + 20) > length) continue;
    place = source.size() - length + at;
    return tail + at;
  }
  return nullptr;
}

// Whether a file of that name lies below the folder that it is put in.
bool staysInside(std::string_view name) {
  if (name.empty() || name[0] == '/' || name.find('\0') != name.npos || name.substr(1, 1) == ":") return false;
  for (std::size_t at = 0; at <= name.size();) {
    const std::size_t end = std::min(name.find('/', at), name.size());
    if (name.substr(at, end - at) == "..") return false;
    at = end + 1;
  }
  return true;
}

// Unpacks into memory, at most `most` bytes.
int inflate(std::string_view packed, std::uint64_t most, std::string& content) {
  z_stream z{};
  if (inflateInit2(&z, -MAX_WBITS) != Z_OK) return vnkErrorSet(VNK_NO_MEMORY);
  z.next_in = const_cast<Bytef*>(bytesOf(packed));
  z.avail_in = static_cast<uInt>(packed.size());
  std::string piece(1 << 16, '\0');
  int state = Z_OK;
  while (state == Z_OK && content.size() <= most) {
    z.next_out = reinterpret_cast<Bytef*>(piece.data());
    z.avail_out = static_cast<uInt>(piece.size());
    state = ::inflate(&z, Z_NO_FLUSH);
    content.append(piece, 0, piece.size() - z.avail_out);
  }
  inflateEnd(&z);
  if (content.size() > most) return vnkErrorSet(VNK_LIMIT, "The ZIP file unfolds into too much");
  return state == Z_STREAM_END ? 0 : damaged();
}

}  // namespace

int VNKZipReader::Open(std::shared_ptr<VNKSource> source) {
  source_ = std::move(source);
  entries_.clear();
  std::uint64_t place = 0;
  const unsigned char* end = findEnd(*source_, place);
  if (!end) return vnkErrorSet(VNK_UNEXPECTED_FORMAT, "This is no ZIP file");
  const std::uint32_t count = get16(end + 10), length = get32(end + 12), start = get32(end + 16);
  if (std::uint64_t{start} + length > place) return damaged();
  // Bytes before the archive, such as a program that unpacks it, aren't counted.
  const std::uint64_t before = place - length - start;
  const unsigned char* list = source_->Data(place - length, length);
  if (!list) return damaged();
  std::size_t at = 0;
  for (std::uint32_t i = 0; i < count; ++i) {
    const unsigned char* head = list + at;
    if (length - at < kListedHead || get32(head) != kListed) return damaged();
    const std::size_t nameLength = get16(head + 28),
                      whole = kListedHead + nameLength + get16(head + 30) + get16(head + 32);
    if (length - at < whole) return damaged();
    VNKZipEntry entry;
    entry.name.assign(reinterpret_cast<const char*>(head + kListedHead), nameLength);
    std::replace(entry.name.begin(), entry.name.end(), '\\', '/');
    entry.flags = static_cast<std::uint16_t>(get16(head + 8));
    entry.method = static_cast<std::uint16_t>(get16(head + 10));
    entry.crc = get32(head + 16);
    entry.packedSize = get32(head + 20);
    entry.size = get32(head + 24);
    entry.isLink = (get32(head + 38) >> 16 & 0170000) == 0120000;
    entry.offset = before + get32(head + 42);
    entries_.push_back(std::move(entry));
    at += whole;
  }
  return 0;
}

const VNKZipEntry* VNKZipReader::Find(std::string_view name) const {
  const auto found = std::ranges::find(entries_, name, &VNKZipEntry::name);
  return found == entries_.end() ? nullptr : &*found;
}

int VNKZipReader::Read(const VNKZipEntry& entry, std::string& content, std::uint64_t most) const {
  content.clear();
  if (entry.flags & kEncrypted) return vnkErrorSet(VNK_PERMISSION, "'%s' is encrypted", entry.name.c_str());
  const unsigned char* head = source_->Data(entry.offset, kEntryHead);
  if (!head || get32(head) != kEntry) return damaged();
  const std::uint64_t start = entry.offset + kEntryHead + get16(head + 26) + get16(head + 28);
  const unsigned char* bytes = source_->Data(start, entry.packedSize);
  if (!bytes) return damaged();
  const std::string_view packed(reinterpret_cast<const char*>(bytes), entry.packedSize);
  if (entry.method == kDeflated) {
    if (const int error = inflate(packed, std::min(most, entry.size), content)) return error;
  } else if (entry.method != kStored) {
    return vnkErrorSet(VNK_UNEXPECTED_FORMAT, "'%s' is packed in an unknown way", entry.name.c_str());
  } else if (packed.size() > most) {
    return vnkErrorSet(VNK_LIMIT, "The ZIP file unfolds into too much");
  } else {
    content = packed;
  }
  const bool right = content.size() == entry.size && crc32_z(0, bytesOf(content), content.size()) == entry.crc;
  return right ? 0 : damaged();
}

int VNKZipReader::Unpack(const std::string& folder, std::uint64_t most, VNKProgress* progress) const {
  std::uint64_t total = 0;
  for (const VNKZipEntry& entry : entries_) {
    total += entry.size;
    if (entry.isLink || !staysInside(entry.name))
      return vnkErrorSet(VNK_PERMISSION, "The ZIP file would write outside its folder: '%s'", entry.name.c_str());
    if (total > most) return vnkErrorSet(VNK_LIMIT, "The ZIP file unfolds into too much");
  }
  std::string content;
  for (const VNKZipEntry& entry : entries_) {
    if (progress && progress->Add(progress->total() / static_cast<double>(entries_.size()))) return VNK_CANCEL;
    const std::string path = vnkPathJoin(folder, entry.name);
    if (entry.name.ends_with('/')) {
      if (const int error = vnkMkdirs(path)) return error;
      continue;
    }
    if (const int error = Read(entry, content)) return error;
    if (const int error = vnkWriteFile(path, content)) return error;
  }
  return 0;
}
