// Scanning with the device that the scanner programs have for tests: its feeder holds ten sheets.
#include <gtest/gtest.h>
#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <fstream>
#include <memory>

#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkimagein.h"
#include "global/vnkscanner.h"
#include "tests/support/tempfolder.h"

namespace {

class Scanner : public testing::Test {
 protected:
  void SetUp() override {
    folder_.write("dll.conf", "test\n");
    setenv("SANE_CONFIG_DIR", folder_.path().c_str(), 1);
  }
  // Puts a program before the real one, which plays what can go wrong: `words` are put behind its arguments. Behind a
  // semicolon stands what comes when it has ended.
  void play(const std::string& words) {
    const std::string last = words.starts_with(';') ? "" : "exec ";
    const std::string path =
        folder_.write("scanimage", "#!/bin/sh\ncase \" $* \" in *\" -A \"*) exec /usr/bin/scanimage \"$@\";; esac\n" +
                                       last + "/usr/bin/scanimage \"$@\" " + words + "\n");
    std::filesystem::permissions(path, std::filesystem::perms::owner_all);
    setenv("PATH", (folder_.path().string() + ':' + path_).c_str(), 1);
  }
  void TearDown() override {
    setenv("PATH", path_.c_str(), 1);
    unsetenv("SANE_CONFIG_DIR");
  }

 private:
  const std::string path_ = std::getenv("PATH");
  TempFolder folder_;
};

// Processes that this one has started, and that still run.
bool hasChildren() {
  std::string children;
  std::ifstream("/proc/self/task/" + std::to_string(getpid()) + "/children") >> children;
  return !children.empty();
}

// -1: it stands still. Once in some thousand scans the threads of the device for tests wait for each other.
int takeAll(VNKScan& scan) {
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(15);
  int count = 0;
  bool ended = false;
  while (!ended) {
    if (std::chrono::steady_clock::now() > end) return -1;
    ended = scan.Poll(1000);
    for (std::string page; !(page = scan.TakePage()).empty(); ++count) {
      VNKImage image;
      EXPECT_EQ(vnkImageRead(page, image), 0);
      EXPECT_EQ(image.dotsPerInchX, 300);
      EXPECT_NEAR(image.width * 25.4 / 300, 80, 0.3);  // millimetres, as the device has them
      EXPECT_NEAR(image.height * 25.4 / 300, 100, 0.3);
      vnkUnlink(page);
    }
  }
  return count;
}

}  // namespace

TEST_F(Scanner, DevicesAreFound) {
  VNKScannerSearch search;
  ASSERT_EQ(search.Start(), 0);
  while (!search.Poll()) continue;
  ASSERT_EQ(search.devices.size(), 2u);
  EXPECT_EQ(search.devices[0].name, "test:0");
}

TEST_F(Scanner, EachSourceGivesItsPagesAndEachFailureItsReason) {
  const struct {
    VNKScanSource source;
    int most;
    const char* plays;
    int pages, error;
    const char* message;
  } cases[] = {
      {VNKScanSource::Flatbed, 0, "", 1, 0, ""},
      {VNKScanSource::Feeder, 3, "", 3, 0, ""},
      {VNKScanSource::Automatic, 0, "", 10, 0, ""},
      {VNKScanSource::Feeder, 0, "--read-return-value=SANE_STATUS_JAMMED", 0, VNK_SYSTEM, "jammed"},
      {VNKScanSource::Feeder, 0, "--read-return-value=SANE_STATUS_NO_DOCS", 0, VNK_SYSTEM, "no paper"},
      {VNKScanSource::Feeder, 0, "--read-return-value=SANE_STATUS_COVER_OPEN", 0, VNK_SYSTEM, "cover"},
      {VNKScanSource::Feeder, 0, "--read-return-value=SANE_STATUS_IO_ERROR", 0, VNK_SYSTEM, "connection"},
      {VNKScanSource::Feeder, 0, "--read-return-value=SANE_STATUS_CANCELLED", 0, VNK_CANCEL, ""},
      {VNKScanSource::Feeder, 3, "; exit 6", 3, VNK_SYSTEM, "jammed"},  // behind some pages
      {VNKScanSource::Feeder, 2, "; exit 9", 2, VNK_SYSTEM, "connection"},
      {VNKScanSource::Feeder, 0, "--no-such-option", 0, VNK_SYSTEM, "unrecognized option"},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.plays);
    play(each.plays);
    std::unique_ptr<VNKScan> scan;
    int pages = -1;
    for (int attempt = 0; attempt < 3 && pages < 0; ++attempt) {
      scan = std::make_unique<VNKScan>();
      ASSERT_EQ(scan->Start("test:0", each.source, each.most), 0);
      pages = takeAll(*scan);
    }
    EXPECT_EQ(pages, each.pages);
    EXPECT_EQ(scan->Finish(), each.error);
    if (each.error) {
      EXPECT_NE(vnkErrorMessage().find(each.message), std::string::npos) << vnkErrorMessage();
    }
    EXPECT_FALSE(hasChildren());
  }
}

TEST_F(Scanner, StopLeavesNoFiles) {
  play("--read-delay=yes --read-delay-duration=20000");
  {
    VNKScan scan;
    ASSERT_EQ(scan.Start("test:0", VNKScanSource::Flatbed), 0);
    while (scan.percent() == 0) ASSERT_FALSE(scan.Poll(50));
  }
  for (const std::string& file : vnkListFiles(vnkTmpDir(), "*", true)) EXPECT_EQ(file.find("page"), std::string::npos);
}
