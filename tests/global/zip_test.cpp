// Archives that other programs read, and archives that mean harm.
#include "global/vnkzip.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkprogram.h"
#include "tests/support/tempfolder.h"

namespace {

// Builds an archive in memory. Finish has to come before Take, since a zip is read from the
// directory at its end. With packed false the contents stand in the file byte for byte.
std::string archiveOf(const std::vector<std::pair<std::string, std::string>>& entries, bool packed = true) {
  VNKMemoryOutput out;
  VNKZipWriter zip(out);
  for (const auto& [name, content] : entries) EXPECT_EQ(zip.Add(name, content, packed), 0);
  EXPECT_EQ(zip.Finish(), 0);
  return out.Take();
}

int open(std::string bytes, VNKZipReader& zip) {
  return zip.Open(VNKSource::FromMemory(std::move(bytes)));
}

// Puts another number, of two or four bytes, behind a place.
void put(std::string& file, std::size_t at, std::uint32_t value, int bytes = 4) {
  // Writes the low byte first, as zip files store their numbers: 10 becomes 0A 00 00 00. The bytes
  // must already exist in the file, for it is overwritten and not lengthened.
  for (int i = 0; i < bytes; ++i) file[at + static_cast<std::size_t>(i)] = static_cast<char>(value >> (8 * i));
}

}  // namespace

TEST(Zip, OtherProgramsReadWhatIsWritten) {
  const TempFolder folder;
  const std::string path = folder.file("a.zip"), text(100000, 'x');
  VNKFileReplacement file;
  ASSERT_EQ(file.Open(path), 0);
  VNKZipWriter zip(file);
  // Goes in first and unpacked, so that its name and content stand at a fixed place: a local
  // header has 30 bytes, then come 8 of name and 20 of content, the 28 that are compared below.
  ASSERT_EQ(zip.Add("mimetype", "application/epub+zip", false), 0);
  // Backslashes have to come out as slashes. The name is not ASCII, so its flags show 2048, the
  // mark of a UTF-8 name, besides the 2 of packed entries.
  ASSERT_EQ(zip.Add("OPS\\text\\Größe.txt", text), 0);
  // Expected with method 0, that is unpacked, although both smaller and larger entries are packed
  // here.
  ASSERT_EQ(zip.Add("old.ZIP", text.substr(0, 10)), 0);
  ASSERT_EQ(zip.Add("empty", ""), 0);
  // Zip times count seconds in steps of two, so an even second is needed to come back exactly. The
  // expected time is this moment in UTC.
  std::filesystem::last_write_time(
      folder.write("source", "from a file"),
      std::chrono::file_clock::from_sys(std::chrono::sys_seconds(std::chrono::seconds(1797860730))));
  ASSERT_EQ(zip.AddFile("source", folder.file("source")), 0);
  ASSERT_EQ(zip.Finish(), 0);
  ASSERT_EQ(file.Commit(), 0);
  EXPECT_LT(readWholeFile(path).size(), 1200u);
  EXPECT_EQ(readWholeFile(path).substr(30, 28), "mimetypeapplication/epub+zip") << "which readers look for there";

  VNKProgram python;
  // testzip prints None when all checksums agree, and ascii() keeps the output the same in every
  // locale. The time is printed just for "source", the one entry whose time the test sets.
  ASSERT_EQ(python.Start(
                {"python3", "-c",
                 "import sys,zipfile\n"
                 "z=zipfile.ZipFile(sys.argv[1]); print(z.testzip())\n"
                 "for i in z.infolist(): print(ascii(i.filename),i.compress_type,i.file_size,i.flag_bits,*i.date_time"
                 " if i.filename=='source' else '')",
                 path}),
            0);
  while (!python.Wait(1000)) continue;
  EXPECT_EQ(python.output,
            "None\n'mimetype' 0 20 0\n'OPS/text/Gr\\xf6\\xdfe.txt' 8 100000 2050\n'old.ZIP' 0 10 0\n'empty' 8 0 2\n"
            "'source' 8 11 2 2026 12 21 13 45 30\n")
      << python.complaints;

  VNKZipReader reader;
  std::shared_ptr<VNKSource> source;
  ASSERT_EQ(VNKSource::Open(path, source), 0);
  ASSERT_EQ(reader.Open(source), 0);
  ASSERT_EQ(reader.Unpack(folder.file("out")), 0) << vnkErrorMessage();
  EXPECT_EQ(readWholeFile(folder.file("out/OPS/text/Größe.txt")), text);
  std::string content;
  ASSERT_TRUE(reader.Find("old.ZIP"));
  EXPECT_EQ(reader.Read(*reader.Find("old.ZIP"), content), 0);
  EXPECT_EQ(content, "xxxxxxxxxx");
}

TEST(Zip, NothingIsWrittenOutsideTheFolder) {
  const TempFolder folder;
  // Two levels deep, so that a name with "../" that did slip through would still land in the
  // temporary folder.
  const std::string target = folder.file("in/here");
  for (const char* name : {"../up", "a/../../up", "/tmp/absolute", "C:\\up", "a/..", "..\\up"}) {
    VNKZipReader zip;
    // The good entry stands first, and yet the target must not exist at the end of the test: the
    // names are checked before anything is written.
    ASSERT_EQ(open(archiveOf({{"good", "x"}, {name, "x"}}), zip), 0);
    EXPECT_EQ(zip.Unpack(target), VNK_PERMISSION) << name;
  }
  std::string link = archiveOf({{"link", "/etc"}, {"link/passwd", "x"}});
  // Offset 38 of a directory entry holds the external attributes, with the Unix mode in the upper
  // 16 bits; 0120777 is a symbolic link. Unpacked as such, "link" would lead to /etc and the
  // second entry would be written through it.
  put(link, link.find("PK\1\2") + 38, 0120777u << 16);
  VNKZipReader zip;
  ASSERT_EQ(open(link, zip), 0);
  EXPECT_EQ(zip.Unpack(target), VNK_PERMISSION);
  EXPECT_FALSE(vnkFileExists(target));
}

TEST(Zip, ABombIsSmallAndDamageIsTold) {
  const TempFolder folder;
  const std::string bomb = archiveOf({{"a", std::string(50 << 20, '\0')}});
  std::string liar = bomb, content;
  // Offset 24 of a directory entry is the unpacked size. The entry now claims 10 bytes but yields
  // 50 MiB, so the limit has to hold for what really comes out, not just for what is announced.
  put(liar, liar.find("PK\1\2") + 24, 10);
  for (const std::string& each : {bomb, liar}) {
    VNKZipReader zip;
    ASSERT_EQ(open(each, zip), 0);
    EXPECT_EQ(zip.Unpack(folder.file("out"), 1 << 20), VNK_LIMIT);
    EXPECT_EQ(zip.Read(zip.entries()[0], content, 1 << 20), VNK_LIMIT);
    EXPECT_LT(content.size(), std::size_t{2} << 20);
  }
  const std::string sound = archiveOf({{"name", "some content"}, {"other", "more"}}, false);
  // Turns over all bits of one byte at a time. Opening or reading may fail, but a read that
  // reports success must give one of the two contents as they were.
  for (std::size_t at = 0; at < sound.size(); ++at) {  // whatever it says then, it says no falsehood
    std::string file = sound;
    file[at] = static_cast<char>(~file[at]);
    VNKZipReader zip;
    if (open(file, zip)) continue;
    for (const VNKZipEntry& entry : zip.entries()) {
      if (zip.Read(entry, content)) continue;
      EXPECT_TRUE(content == "some content" || content == "more") << at;
    }
  }
  VNKZipReader zip;
  EXPECT_EQ(open("", zip), VNK_UNEXPECTED_FORMAT);
  // The end record has 22 bytes, so cutting off 30 takes it away together with the tail of the
  // directory.
  EXPECT_EQ(open(sound.substr(0, sound.size() - 30), zip), VNK_UNEXPECTED_FORMAT);
}
