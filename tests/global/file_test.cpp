/*
 * Exercises writing, reading and comparing files on the real file system, then the progress
 * counter and the log. Writes go through vnkWriteFile or VNKFileReplacement, and the tests look at
 * the content, the kind of file and the number of entries left in the folder. VNKSource is read
 * while its file is changed, replaced or removed under it. Whatever limits, kills or changes the
 * user of a process happens in a forked child; the parent judges by its exit status or by what is
 * on the disk.
 */
#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/file.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstring>
#include <fstream>
#include <functional>

#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkprogress.h"
#include "tests/support/tempfolder.h"

namespace fs = std::filesystem;

TEST(Files, AReplacementTakesItsPlaceOnlyWhenItIsWhole) {
  const TempFolder folder;
  const std::string path = folder.write("a.txt", "old");
  // An unusual mode, so that the check further down shows that the new file took it over from the
  // old one.
  chmod(path.c_str(), 0640);
  {
    VNKFileReplacement file;
    ASSERT_EQ(file.Open(path), 0);
    file.Write("new");
    // Readers see the old content while the new one is being written. The replacement goes out of
    // scope without being completed, so the old content also stays afterwards.
    EXPECT_EQ(readWholeFile(path), "old");
  }
  EXPECT_EQ(readWholeFile(path), "old");
  fs::create_symlink("a.txt", folder.file("link"));
  // Writing through the link must change the file it points to. Renaming a new file over the link
  // would leave a.txt old and the link gone.
  ASSERT_EQ(vnkWriteFile(folder.file("link"), "new"), 0);
  EXPECT_EQ(readWholeFile(path), "new");
  EXPECT_TRUE(fs::is_symlink(folder.file("link")));
  struct stat status;
  ASSERT_EQ(stat(path.c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 0777, 0640u);
  // Only a.txt and the link: no temporary file is left.
  EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), 2);
  {
    VNKFileReplacement file;
    ASSERT_EQ(file.Open(folder.file("new/folders/b.txt")), 0);
  }
  EXPECT_FALSE(vnkFileExists(folder.file("new"))) << "folders of a file that was given up go with it";
  ASSERT_EQ(vnkWriteFile(folder.file("new/folders/b.txt"), "b"), 0);
  EXPECT_EQ(readWholeFile(folder.file("new/folders/b.txt")), "b");
}

TEST(Files, APipeOrAFolderIsNeverReplaced) {
  const TempFolder folder;
  const std::string pipe = folder.file("pipe");
  ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
  // Opening a pipe for writing would wait for a reader, and there is none here. The error has to
  // come without that.
  EXPECT_EQ(vnkWriteFile(pipe, "new"), VNK_CREATE_FAILED);
  EXPECT_TRUE(fs::is_fifo(pipe));
  EXPECT_EQ(vnkWriteFile(folder.path(), "new"), VNK_CREATE_FAILED);
}

TEST(Files, ADeviceTakesTheContentAndStaysOne) {
  const TempFolder folder;
  const std::string null = folder.file("null"), full = folder.file("full");
  // On Linux these numbers are /dev/null, which swallows everything, and /dev/full, where each
  // write fails for lack of space.
  if (mknod(null.c_str(), S_IFCHR | 0600, makedev(1, 3)) != 0 ||
      mknod(full.c_str(), S_IFCHR | 0600, makedev(1, 7)) != 0)
    GTEST_SKIP() << "only the superuser makes devices";
  EXPECT_EQ(vnkWriteFile(null, "new"), 0);
  EXPECT_EQ(vnkWriteFile(full, "new"), VNK_WRITE_FAILED);
  EXPECT_TRUE(fs::is_character_file(null));
  EXPECT_TRUE(fs::is_character_file(full));
}

TEST(Files, AFullDiskIsReportedAndLeavesTheOldFile) {
  const TempFolder folder;
  const std::string path = folder.write("a.txt", "old");
  const pid_t child = fork();
  if (child == 0) {
    const rlimit limit{100000, 100000};
    setrlimit(RLIMIT_FSIZE, &limit);
    // Going over the limit raises SIGXFSZ, which would end the child. Ignored, it lets the write
    // fail with an error that vnkWriteFile can report.
    std::signal(SIGXFSZ, SIG_IGN);
    _exit(vnkWriteFile(path, std::string(300000, 'x')) == VNK_WRITE_FAILED ? 0 : 1);
  }
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
  EXPECT_EQ(readWholeFile(path), "old");
  // The 100000 bytes that did fit must not remain as a second file.
  EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), 1);
}

TEST(Files, AKilledWriterLeavesNothing) {
  const TempFolder folder;
  const std::string path = folder.write("a.txt", "old");
  const pid_t child = fork();
  if (child == 0) {
    VNKFileReplacement file;
    file.Open(path);
    file.Write(std::string(300000, 'x'));
    kill(getpid(), SIGKILL);
  }
  waitpid(child, nullptr, 0);
  // Nothing cleans up before this count, so the unfinished content has to vanish with the process.
  EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), 1);
  EXPECT_EQ(readWholeFile(path), "old");
}

// Not every disk has files without names.
TEST(Files, WhatAKilledWriterLeftIsRemovedAndALivingOneIsNot) {
  const TempFolder folder;
  const std::string path = folder.write("a.txt", "old");
  std::ofstream(vnkHiddenName(path, "part") + "killed") << "half";
  std::ofstream(vnkHiddenName(path, "part") + "living") << "half";
  const int living = open((vnkHiddenName(path, "part") + "living").c_str(), O_RDWR);
  // The lock marks a writer that still lives. flock belongs to the opened file and not to the
  // process, so an attempt by vnkRemoveLeftovers to lock it through another open fails even in
  // this same process.
  ASSERT_EQ(flock(living, LOCK_EX), 0);
  vnkRemoveLeftovers(path);
  EXPECT_FALSE(vnkFileExists(vnkHiddenName(path, "part") + "killed"));
  EXPECT_TRUE(vnkFileExists(vnkHiddenName(path, "part") + "living"));
  close(living);
}

// What is read late would not fit to what was read before.
TEST(Files, LargeFilesAreReadPieceByPieceUntilSomebodyChangesThem) {
  const TempFolder folder;
  std::string content(40 << 20, '.');
  // The mark lies 35 MB into the file, so reading it early brings in only that piece and leaves
  // the one at 10 MB for later.
  content.replace(35 << 20, 4, "here");
  const std::string path = folder.write("large", content);
  std::shared_ptr<VNKSource> source;
  ASSERT_EQ(VNKSource::Open(path, source), 0);
  const auto text = [&](std::uint64_t offset) {
    const unsigned char* place = source->Data(offset, 4);
    return place ? std::string(reinterpret_cast<const char*>(place), 4) : "none";
  };
  EXPECT_EQ(text(35 << 20), "here");
  // One byte is left at this offset and two are asked for. That gives no data but does not count
  // as a failure of the source.
  EXPECT_EQ(source->Data(content.size() - 1, 2), nullptr);
  EXPECT_FALSE(source->failed());
  usleep(20'000);  // a file system's clock can be that slow
  // The length stays the same, so the size alone does not give the change away.
  folder.write("large", std::string(40 << 20, '!'));
  EXPECT_EQ(text(10 << 20), "none");
  EXPECT_TRUE(source->failed());
  EXPECT_EQ(text(35 << 20), "here") << "what was read stays";
}

// Programs that synchronise folders do so; what was typed could not be saved any more.
TEST(Files, WhoOnlyTouchesAFileHasNotChangedIt) {
  const TempFolder folder;
  std::string content(40 << 20, '.');
  // Each block of 4096 bytes starts with its own number, modulo 256, so blocks that were mixed up
  // would not all compare equal.
  for (std::size_t i = 0; i < content.size(); i += 4096) content[i] = static_cast<char>(i >> 12);
  for (const std::size_t size : {content.size(), std::size_t{1} << 20}) {
    const std::string bytes = content.substr(0, size), path = folder.write("a", bytes), copy = folder.write("b", bytes);
    std::shared_ptr<VNKSource> source;
    ASSERT_EQ(VNKSource::Open(path, source), 0);
    ASSERT_NE(source->Data(size - 4, 4), nullptr);
    EXPECT_EQ(source->Compare(path), VNKFileState::Same);
    // Only the time differs now, so the content has to be compared to tell Touched from Changed.
    fs::last_write_time(path, fs::file_time_type::clock::now() + std::chrono::hours(1));
    EXPECT_EQ(source->Compare(path), VNKFileState::Touched);
    EXPECT_NE(source->Data(0, size), nullptr);
    EXPECT_FALSE(source->failed());
    // The copy brings the same bytes as a different file, so the identity of the file must not
    // decide either.
    fs::rename(copy, path);
    EXPECT_EQ(source->Compare(path), VNKFileState::Touched) << "the same, put there anew";
    std::string other = bytes;
    // This byte starts a block and holds 0 in the large file and 128 in the small one, so '!' is a
    // real change. One byte of difference has to be enough.
    other[size / 2] = '!';
    folder.write("b", other);
    fs::rename(copy, path);
    EXPECT_EQ(source->Compare(path), VNKFileState::Changed);
    fs::remove(path);
    EXPECT_EQ(source->Compare(path), VNKFileState::Gone);
  }
}

TEST(Files, WhatWasKeptStaysWhateverHappensToTheFile) {
  const TempFolder folder;
  setenv("XDG_STATE_HOME", folder.file("state").c_str(), 1);
  const std::string content(40 << 20, '.'), path = folder.write("a", content);
  std::shared_ptr<VNKSource> source;
  ASSERT_EQ(VNKSource::Open(path, source), 0);
  // The wait is needed: what has not been kept when the file is overwritten could not be read any
  // more.
  source->KeepContent().wait();
  folder.write("a", std::string(40 << 20, '!'));
  EXPECT_EQ(source->Compare(path), VNKFileState::Changed);
  const unsigned char* data = source->Data(0, content.size());
  ASSERT_NE(data, nullptr);
  EXPECT_EQ(std::memcmp(data, content.data(), content.size()), 0);
  // The source is still open here and yet has no entry in the folder, so a killed program would
  // leave none.
  EXPECT_TRUE(fs::is_empty(folder.file("state/dovra/kept")));
  unsetenv("XDG_STATE_HOME");
}

// Does something as a user for whom a folder takes no new files, in a process of its own.
static void runInClosedFolder(const TempFolder& folder, const std::function<bool()>& act) {
  const std::string state = folder.file("state"), closed = folder.file("closed");
  constexpr uid_t kNobody = 65534;
  // Permission bits do not stop the superuser, so the child becomes another user, who needs the
  // state folder and the file as its own. Without root the bits bind the current user already.
  // Both paths must exist before the call.
  if (geteuid() == 0) {
    fs::permissions(folder.path(), fs::perms(0755));
    for (const std::string& path : {state, closed + "/a"}) ASSERT_EQ(chown(path.c_str(), kNobody, kNobody), 0);
  }
  // Files in the folder can still be opened and written, but none can be created, renamed or
  // deleted there.
  fs::permissions(closed, fs::perms(0555));
  const pid_t child = fork();
  if (child == 0) {
    setenv("XDG_STATE_HOME", state.c_str(), 1);
    const bool user = geteuid() != 0 || setresuid(kNobody, kNobody, kNobody) == 0;
    _exit(user && act() ? 0 : 1);
  }
  int status = -1;
  waitpid(child, &status, 0);
  // Given back so that the test can write there again and the temporary folder can be emptied.
  fs::permissions(closed, fs::perms(0755));
  EXPECT_EQ(status, 0);
}

TEST(Files, AFileInAFolderThatTakesNoNewOnesIsReplacedToo) {
  const TempFolder folder;
  fs::create_directories(folder.file("state"));
  fs::create_directories(folder.file("closed"));
  const std::string path = folder.write("closed/a", std::string(20 << 20, 'o')), longer(22 << 20, 'n');
  runInClosedFolder(folder, [&] {
    std::shared_ptr<VNKSource> before;
    if (VNKSource::Open(path, before) != 0 || vnkWriteFile(path, longer) != 0) return false;
    const unsigned char* old = before->Data(0, before->size());
    // No new file can take the place of the old one, so the content changes in the file itself. A
    // source opened before must still deliver only the old bytes, not a single 'n'.
    return old && std::string_view(reinterpret_cast<const char*>(old), before->size()).find('n') == std::string::npos;
  });
  EXPECT_TRUE(readWholeFile(path) == longer);
  // From 22 MB down to 5 bytes: the rest of the longer content has to be cut off.
  runInClosedFolder(folder, [&] { return vnkWriteFile(path, "short") == 0; });
  EXPECT_EQ(readWholeFile(path), "short");
  EXPECT_TRUE(fs::is_empty(folder.file("state/dovra/saves")));

  // Services and guests have no home.
  runInClosedFolder(folder, [&] {
    unsetenv("XDG_STATE_HOME");
    setenv("HOME", "/nonexistent", 1);
    // The variables are set inside the child, after runInClosedFolder has set its own, so they
    // replace those and do not reach other tests.
    setenv("TMPDIR", folder.file("state").c_str(), 1);
    return vnkWriteFile(path, "homeless") == 0;
  });
  EXPECT_EQ(readWholeFile(path), "homeless");
}

TEST(Files, NobodyElsesFolderIsTakenForOnesOwn) {
  const TempFolder folder;
  const std::string own = folder.file("dovra-of-" + std::to_string(geteuid()));
  const pid_t child = fork();
  if (child == 0) {
    for (const char* name : {"HOME", "XDG_STATE_HOME"}) unsetenv(name);
    setenv("TMPDIR", folder.path().c_str(), 1);
    // Without a home, a folder named after the user is made in the temporary folder and used.
    const bool first = vnkStateFolder("x") == own + "/dovra/x";
    fs::permissions(own, fs::perms(0777));
    // Others could now write into it, so the answer is an empty path instead of the folder.
    const bool open = vnkStateFolder("x").empty();
    fs::rename(own, folder.file("elsewhere"));
    fs::permissions(folder.file("elsewhere"), fs::perms(0700));
    // The target is the user's own and closed to others again. Only the link is left as a reason
    // to refuse, since anybody could have put one there.
    fs::create_symlink(folder.file("elsewhere"), own);
    _exit(first && open && vnkStateFolder("x").empty() ? 0 : 1);
  }
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
}

// Wherever a process is killed, the file has its old or its new content when it is opened the next time.
TEST(Files, ACopyThatWasStoppedIsCompleted) {
  const TempFolder folder;
  fs::create_directories(folder.file("state"));
  fs::create_directories(folder.file("closed"));
  const std::string old(3 << 20, 'o'), fresh(4 << 20, 'n');
  int completed = 0;
  // The writer is killed after 0, 2, 4 and so on up to 14 ms, to hit it before, during and after
  // the copying.
  for (int wait = 0; wait < 8; ++wait) {
    const std::string path = folder.write("closed/a", old);
    runInClosedFolder(folder, [&] {
      const pid_t writer = fork();
      if (writer == 0) _exit(vnkWriteFile(path, fresh));
      usleep(static_cast<useconds_t>(wait) * 2'000);
      kill(writer, SIGKILL);
      waitpid(writer, nullptr, 0);
      std::string found;
      vnkReadFile(path, found);
      const bool torn = found != old && found != fresh;
      vnkRemoveLeftovers(path);
      vnkReadFile(path, found);
      // Content that was neither old nor new shows that copying had begun, and then
      // vnkRemoveLeftovers must finish it with the new content. Otherwise either whole version
      // will do.
      return (found == old || found == fresh) && (!torn || found == fresh);
    });
    completed += readWholeFile(path) == fresh;
  }
  // How many rounds end with the new content depends on the speed of the machine, so the number is
  // recorded and not checked.
  RecordProperty("completed", completed);
}

TEST(Files, APipeIsRefusedAndNobodyWaitsForIt) {
  const TempFolder folder;
  const std::string path = folder.file("pipe");
  ASSERT_EQ(mkfifo(path.c_str(), 0600), 0);
  std::string content;
  // A plain open for reading would wait until somebody writes into the pipe, and the test would
  // hang.
  EXPECT_EQ(vnkReadFile(path, content), VNK_OPEN_FAILED);
}

TEST(Files, APipeBesideAFileStopsNobody) {
  const TempFolder folder;
  const std::string path = folder.write("a.pdf", "a"), pipe = folder.file(".a.pdf.dovra-part-abcdef");
  ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
  // If the pipe is opened in a way that waits, the signal ends the process after 20 seconds.
  // alarm(0) calls it off.
  alarm(20);
  vnkRemoveLeftovers(path);
  alarm(0);
  EXPECT_TRUE(vnkFileExists(pipe)) << "the program never made it";
}

TEST(Files, ANameMayHoldABackslash) {
  const TempFolder folder;
  ASSERT_EQ(vnkWriteFile(folder.file("AC\\DC.pdf"), "a"), 0);
  EXPECT_EQ(readWholeFile(folder.file("AC\\DC.pdf")), "a");
  EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), 1) << "no folder of half the name";
}

TEST(Progress, ReportsWholePercentsAndACancelStays) {
  VNKProgress progress(10);
  std::vector<int> percents;
  int asked = 0;
  // The first 12 questions are answered with no, the 13th with yes.
  progress.SetCallbacks({{}, [&](int p) { percents.push_back(p); }, [&] { return ++asked > 12; }});
  // The eleventh step goes beyond the total of 10 and reports nothing more, since 100 was already
  // reported. With one question for each step, CheckCancel asks the 12th and 13th.
  for (int i = 0; i < 11; ++i) EXPECT_FALSE(progress.Add(1));
  EXPECT_EQ(percents, (std::vector<int>{10, 20, 30, 40, 50, 60, 70, 80, 90, 100}));
  EXPECT_FALSE(progress.CheckCancel());
  EXPECT_TRUE(progress.CheckCancel());
  EXPECT_TRUE(progress.Poll());
  // Poll still says cancelled without asking again.
  EXPECT_EQ(asked, 13);
  EXPECT_EQ(vnkErrorCode(), VNK_CANCEL);
}

TEST(Log, LinesSayWhereTheyComeFromUntilTheLogIsClosed) {
  const TempFolder folder;
  EXPECT_EQ(vnkLogGetPath(), "");
  vnkLogSetPath(folder.path().string(), 7);
  const std::string path = vnkLogGetPath();
  EXPECT_EQ(path, folder.file("dovra_7.txt"));
  vnkLog("%s of %d", "two", 2);
  // The whole content has to match, so there is exactly one line. TestBody is the function that
  // the TEST macro makes of this block.
  EXPECT_THAT(readWholeFile(path), testing::MatchesRegex("..:.. .file_test.cpp:[0-9]+:TestBody. two of 2\n"));
  vnkLogClose();
  EXPECT_FALSE(vnkFileExists(path));
  // After closing, a message must be dropped and not bring the file back.
  vnkLog("nowhere");
  EXPECT_FALSE(vnkFileExists(path));
}
