// What jobs say when they fail, and while they run, is in the language of the interface.
#include <gtest/gtest.h>

#include <functional>

#include "corvan2/doc/dkflightcheck.h"
#include "corvan2/doc/recognise/vnkrecognise.h"
#include "dkd/document/dkdoc.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/document/dkpageresize.h"
#include "dkd/document/dkportfolio.h"
#include "dkd/form/dkformdata.h"
#include "dkd/save/dkpdfa.h"
#include "dkd/save/dksave.h"
#include "dkd/security/dkidentity.h"
#include "dkd/visual/dkoutlines.h"
#include "global/gstr.h"
#include "global/vnkerror.h"
#include "global/vnkhttp.h"
#include "global/vnkimagein.h"
#include "global/vnkprogram.h"
#include "global/vnkprogress.h"
#include "talvek3/translate/transfile.h"
#include "talvek3/writers/exportkinds.h"
#include "tests/support/pdfbuilder.h"
#include "tests/support/tempfolder.h"

namespace {

// `run` gives 0 or the code of an error. It is called once for each of the two languages compared,
// so it has to end the same way when it is repeated.
struct Job {
  const char* name;
  std::function<int(VNKProgress&)> run;
};

// The parameter is the part of a message table's file name that tells its language.
class Messages : public testing::TestWithParam<const char*> {
 protected:
  void SetUp() override {
    const char* font = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
    folder.write("sound.pdf", PdfBuilder::Page("BT /F 10 Tf 10 70 Td (Some words) Tj ET", font).File());
    folder.write("empty.pdf", PdfBuilder::Page("").File());
    folder.write("other.txt", "no file of any kind that is wanted");
    // The signature of a PNG file without any of the chunks that have to follow it.
    folder.write("half.png", "\x89PNG\r\n\x1A\n and nothing more");
    ASSERT_EQ(dkDocOpen(folder.file("sound.pdf"), {}, doc), 0);
    ASSERT_EQ(dkDocOpen(folder.file("empty.pdf"), {}, empty), 0);
  }
  // The table is shared by the whole process, and expectTranslated() leaves the local one loaded.
  // Without this, later tests would get their messages in that language.
  void TearDown() override { dkGStrFree(); }

  // The same in English and in the test's language.
  void expectTranslated(const char* name, const std::function<std::string()>& say) {
    dkGStrFree();
    const std::string english = say();
    const std::string table = std::string(DOVRA_SOURCES "/resources/messages/gstr-") + GetParam() + ".txt";
    ASSERT_EQ(dkGStrInit(table), 0) << vnkErrorMessage();
    const std::string local = say();
    EXPECT_FALSE(english.empty()) << name;
    // Text that changed from run to run would differ without being translated, so `say` must
    // depend on nothing but the language.
    EXPECT_NE(local, english) << name;
    EXPECT_FALSE(local.empty()) << name;
  }

  TempFolder folder;
  std::unique_ptr<DKDoc> doc, empty;
};

}  // namespace

TEST_P(Messages, OfJobsThatFailAreTranslated) {
  // A path below an ordinary file can't exist or be created, whatever rights the user has, so it
  // serves for failed reading and failed writing alike.
  const std::string text = folder.file("other.txt"), nowhere = text + "/new.pdf";
  const auto open = [](const std::string& path) {
    std::unique_ptr<DKDoc> made;
    return dkDocOpen(path, {}, made);
  };
  // The documents have one page: deleting 0 to 0 would leave none, and there is no page 5 to move.
  // The translation is XML whose tags don't match. The job that stops cancels its own progress
  // first and then asks for it, as a cancelled job would.
  const Job jobs[] = {
      {"open", [&](VNKProgress&) { return open(nowhere); }},
      {"open another kind", [&](VNKProgress&) { return open(text); }},
      {"save", [&](VNKProgress& progress) { return dkDocSave(doc.get(), nowhere, &progress); }},
      {"stop", [&](VNKProgress& progress) { return progress.Cancel(), progress.CheckCancel() ? vnkErrorCode() : 0; }},
      {"delete pages", [&](VNKProgress&) { return dkDocDeletePages(doc.get(), 0, 0); }},
      {"move pages", [&](VNKProgress&) { return dkDocMovePages(doc.get(), 0, 5, 7); }},
      {"read a picture",
       [&](VNKProgress&) {
         VNKImage image;
         return vnkImageRead(folder.file("half.png"), image);
       }},
      {"export tables",
       [&](VNKProgress& progress) {
         ExportCount count;
         return exportWritePages(doc.get(), {0}, *exportFindKind("csv"), {}, folder.file("new.csv"), progress, count);
       }},
      {"export to nowhere",
       [&](VNKProgress& progress) {
         ExportCount count;
         return exportWritePages(doc.get(), {0}, *exportFindKind("docx"), {}, nowhere, progress, count);
       }},
      {"import form data",
       [&](VNKProgress&) {
         int filled = 0;
         std::vector<istr> refused;
         return dkDocImportForm(doc.get(), text, filled, refused);
       }},
      {"import a translation",
       [&](VNKProgress&) {
         std::vector<TransStory> stories;
         return dkTranslateReadFile(folder.write("cut.xml", "<a><b></a>"), kTransText, stories);
       }},
      {"sign",
       [&](VNKProgress&) {
         std::unique_ptr<DKIdentity> identity;
         return DKIdentity::Load(text, "", identity);
       }},
      {"add to a portfolio",
       [&](VNKProgress& progress) { return dkDocAddToPortfolio(doc.get(), {folder.write("a.py", "")}, &progress); }},
      {"download",
       [&](VNKProgress& progress) {
         // The port is on this machine, so the test needs no network, and the connection fails as
         // long as nothing listens there.
         std::string bytes;
         return vnkHttpGet("http://127.0.0.1:9/", bytes, &progress);
       }},
      {"run a program", [](VNKProgress&) { return VNKProgram().Start({"no such program"}); }},
  };
  for (const Job& job : jobs) {
    expectTranslated(job.name, [&] {
      VNKProgress progress;
      // Otherwise a job that fails without a message of its own could pass with that of the job
      // before it.
      vnkErrorClear();
      EXPECT_NE(job.run(progress), 0) << job.name;
      return vnkErrorMessage();
    });
  }
}

TEST_P(Messages, OfProgressAreTranslated) {
  // Each job runs twice on the same documents, so it also has to succeed, and to report its steps,
  // on what its first run left: the page is resized to 300 by 300 when it already has that size.
  const Job jobs[] = {
      {"resize", [&](VNKProgress& progress) { return dkDocResizePages(doc.get(), {0}, 300, 300, {}, &progress); }},
      {"outlines",
       [&](VNKProgress& progress) {
         std::size_t kept = 0;
         return dkDocCreateTextOutlines(empty, &progress, kept);
       }},
      {"problems",
       [&](VNKProgress& progress) {
         std::vector<DKFlightCheckItem> items;
         return dkFlightCheckRun(doc.get(), false, &progress, items);
       }},
      {"archive",
       [&](VNKProgress& progress) {
         std::vector<DKPDFAChange> changes;
         return dkDocSavePDFA(doc.get(), folder.file("a.pdf"), DKPDFALevel::A2b, changes, &progress, {});
       }},
      {"export",
       [&](VNKProgress& progress) {
         ExportCount count;
         return exportWritePages(doc.get(), {0}, *exportFindKind("docx"), {}, folder.file("a.docx"), progress, count);
       }},
  };
  for (const Job& job : jobs) {
    expectTranslated(job.name, [&] {
      std::string said;
      // Made after `said`, so that it is gone before the string its callback writes to.
      VNKProgress progress;
      // Gathers the texts of all steps and ignores the number. A job that reports nothing leaves
      // `said` empty, which expectTranslated() takes as a failure.
      progress.SetCallbacks({[&](int, const std::string& text) { said += text + '\n'; }, {}, {}});
      EXPECT_EQ(job.run(progress), 0) << job.name << ": " << vnkErrorMessage();
      return said;
    });
  }
}

// Those that no test comes to: whoever adds a message translates it.
TEST(MessageTables, LackNothing) {
  VNKProgram script;
  // This tells only that the script was started; how it ended is known after the waiting.
  ASSERT_EQ(script.Start({DOVRA_SOURCES "/scripts/missing-texts", "messages"}), 0) << vnkErrorMessage();
  while (!script.Wait(1000)) continue;
  EXPECT_EQ(script.status(), 0) << script.complaints;
  EXPECT_EQ(script.output, "");
}

// The values must match the file names of the tables, including their case. They also end the
// names of the tests, where GoogleTest takes only letters, digits and underscores.
INSTANTIATE_TEST_SUITE_P(Languages, Messages, testing::Values("deu", "FRA"),
                         [](const auto& test) { return std::string(test.param); });
