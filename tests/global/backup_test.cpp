/*
 * Saves files over older ones and checks which backups appear beside them, under which names and
 * with which content. A save is Keep, then writing the file, then Place; a VNKBackup destroyed
 * before Place has to clean up behind itself. The fixture gives each test a temporary folder and
 * points the state folder into it. Where a process must be killed or become another user, a forked
 * child does the work and the parent looks at what is left.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>

#include "global/vnkbackup.h"
#include "global/vnkfile.h"
#include "tests/support/tempfolder.h"

namespace fs = std::filesystem;

namespace {

class Backups : public testing::Test {
 protected:
  // The member folder exists before this body runs and outlives the destructor's, so the variable
  // never names a folder that is gone.
  Backups() { setenv("XDG_STATE_HOME", folder.file("state").c_str(), 1); }
  ~Backups() override { unsetenv("XDG_STATE_HOME"); }

  // As a document is saved: the old version is kept, the new one takes its place, the old one becomes the backup.
  static void save(const std::string& path, const std::string& content) {
    VNKBackup backup;
    ASSERT_EQ(backup.Keep(path), 0);
    ASSERT_EQ(vnkWriteFile(path, content), 0);
    ASSERT_EQ(backup.Place(), 0);
  }
  std::string read(const char* name) const { return readWholeFile(folder.file(name)); }

  std::ptrdiff_t count(const std::string& path) const {
    // Hidden files are counted too, so a kept version that was not cleared away shows up.
    return std::distance(fs::directory_iterator(folder.file(path)), {});
  }

  const TempFolder folder;
};

}  // namespace

TEST_F(Backups, OnlyTheProgramsOwnAreReplaced) {
  fs::create_directory(folder.file("docs"));
  const std::string path = folder.write("docs/Report.pdf", "1");
  folder.write("docs/Report backup.pdf", "a thesis");
  save(path, "2");
  save(path, "3");
  EXPECT_EQ(read("docs/Report backup.pdf"), "a thesis");
  // The first save put version 1 here, because the plain name was taken by a foreign file. The
  // second replaced it with version 2, as this backup was the program's own.
  EXPECT_EQ(read("docs/Report backup01.pdf"), "2");
  EXPECT_EQ(count("docs"), 3);
  folder.write("docs/Report backup01.pdf", "edited by hand");
  save(path, "4");
  EXPECT_EQ(read("docs/Report backup01.pdf"), "edited by hand");
  // The edit made backup01 foreign, so the next number is taken. Of the four files only this one
  // is dropped from the list below.
  EXPECT_EQ(read("docs/Report backup02.pdf"), "3");
  // Who works through a folder leaves out these, and no others.
  std::vector<std::string> files = vnkListFiles(folder.file("docs"), "*", true);
  vnkDropBackups(files);
  EXPECT_EQ(files.size(), 3u);
  EXPECT_EQ(std::ranges::count(files, folder.file("docs/Report backup02.pdf")), 0);
}

// An archive can bring such links, and a PDF may begin with lines that a shell runs.
TEST_F(Backups, NothingIsWrittenThroughALink) {
  fs::create_directory(folder.file("docs"));
  const std::string path = folder.write("docs/x.pdf", "old"), shell = folder.write("bashrc", "mine");
  for (const char* name : {".x.pdf.dovra-backup", "x backup.pdf", "x backup01.pdf"})
    fs::create_symlink("../bashrc", folder.file(std::string("docs/") + name));
  // This link leads to nothing, so a check that follows links would call the name free, and
  // writing to it would create the file outside.
  fs::create_symlink("../nowhere", folder.file("docs/x backup02.pdf"));
  save(path, "new");
  EXPECT_EQ(readWholeFile(shell), "mine");
  EXPECT_FALSE(vnkFileExists(folder.file("nowhere")));
  EXPECT_EQ(read("docs/x backup03.pdf"), "old");
}

TEST_F(Backups, WhatAKilledSaveKeptIsRemovedAndALivingOneIsNot) {
  fs::create_directory(folder.file("docs"));
  const std::string path = folder.write("docs/a.pdf", "old");
  const pid_t child = fork();
  if (child == 0) {
    VNKBackup backup;
    backup.Keep(path);
    // SIGKILL lets no destructor run, so the kept version stays behind as the second file.
    kill(getpid(), SIGKILL);
  }
  waitpid(child, nullptr, 0);
  ASSERT_EQ(count("docs"), 2);
  vnkRemoveLeftovers(path);
  EXPECT_EQ(count("docs"), 1);
  {
    VNKBackup living;
    ASSERT_EQ(living.Keep(path), 0);
    vnkRemoveLeftovers(path);
    EXPECT_EQ(count("docs"), 2);
  }
  EXPECT_EQ(count("docs"), 1) << "a save that failed leaves nothing";
}

// In a folder like /tmp only its owner could delete a link to a file.
TEST_F(Backups, AFileOfSomebodyElseIsCopied) {
  if (geteuid() != 0) GTEST_SKIP() << "needs two users";
  constexpr uid_t kOwner = 12345, kUser = 65534;
  for (const char* name : {"docs", "state"}) fs::create_directory(folder.file(name));
  const std::string path = folder.write("docs/a.pdf", "old");
  // The other user has to pass through the temporary folder to reach docs.
  fs::permissions(folder.path(), fs::perms(0755));
  ASSERT_EQ(chown(folder.file("state").c_str(), kUser, kUser), 0);
  fs::permissions(folder.file("docs"), fs::perms(01777));
  // Anybody may write into the file, but in the sticky folder kUser can neither rename nor delete
  // it.
  fs::permissions(path, fs::perms(0666));
  ASSERT_EQ(chown(path.c_str(), kOwner, kOwner), 0);
  const pid_t child = fork();
  if (child == 0) {
    VNKBackup backup;
    // The chain stops at the first failure and makes the status 1. _exit skips the cleanup that
    // belongs to the parent, such as deleting the folder.
    _exit(setresuid(kUser, kUser, kUser) || backup.Keep(path) || vnkWriteFile(path, "new") || backup.Place());
  }
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
  EXPECT_EQ(readWholeFile(path), "new");
  EXPECT_EQ(read("docs/a backup.pdf"), "old");
  struct stat backup;
  ASSERT_EQ(stat(folder.file("docs/a backup.pdf").c_str(), &backup), 0);
  // A hard link would still show kOwner; kUser proves a copy.
  EXPECT_EQ(backup.st_uid, kUser);
  EXPECT_EQ(count("docs"), 2);
}
