// Files in the editor: opened, saved, closed, found again; and what happens when that cannot be.
#include <signal.h>
#include <sys/resource.h>

#include <QComboBox>
#include <QDir>
#include <QDoubleSpinBox>
#include <QFileDialog>
#include <QFileSystemModel>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QSignalSpy>
#include <QTest>
#include <QTreeWidget>
#include <QUrl>
#include <random>

#include "commandnames.h"
#include "dkd/document/dkautosave.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/form/dkbookmark.h"
#include "dkd/save/dkredact.h"
#include "dkd/save/dksave.h"
#include "dkd/security/dkprotection.h"
#include "dkd/security/dksecurity.h"
#include "dkd/visual/dkpagecontent.h"
#include "editor/pages/joinfilesdlg.h"
#include "global/vnkfile.h"
#include "global/vnkimagein.h"
#include "global/vnkprogram.h"
#include "platform/busy.h"
#include "platform/profile.h"
#include "sevo/document/docrestrictions.h"
#include "sevo/shell/noticebar.h"
#include "tests/support/pdfbuilder.h"
#include "tests/windows/editorwindow.h"
#include "utils/filedialogs.h"
#include "utils/prefs.h"

namespace {

// The answer to the question that a backup comes with.
std::function<void(QDialog&)> saveWithoutBackup(const char* reason) {
  return [reason](QDialog& dialog) {
    // The dialog has several labels, and one with the reason is enough. A missing reason is
    // reported, but the dialog is still answered, so the test can't hang in it.
    EXPECT_TRUE(std::ranges::any_of(dialog.findChildren<QLabel*>(),
                                    [&](const QLabel* each) { return each->text().contains(reason); }));
    choose(10)(dialog);
  };
}

// Chooses a file in a file dialog, which takes none while its name is being typed.
std::function<void(QDialog&)> chooseNamed(const std::string& path) {
  return [path](QDialog& dialog) {
    if (QWidget* focus = dialog.focusWidget()) focus->clearFocus();
    // The cast to a reference throws when some other dialog comes up, so a wrong order of answers
    // is noticed here. The path is kept as a copy, because callers pass temporaries.
    dynamic_cast<QFileDialog&>(dialog).selectFile(QString::fromStdString(path));
    dialog.accept();
  };
}

std::function<void(QDialog&)> typePassword(const char* password) {
  // The pointer itself is kept, not the text, so the password has to outlive the answer, as
  // literals do.
  return [password](QDialog& dialog) {
    dialog.findChild<QLineEdit*>("password")->setText(password);
    dialog.accept();
  };
}

bool qpdfAccepts(const std::string& path) {
  // The tool ends with 0 when it finds neither errors nor warnings. A document that needs a
  // password fails too, for none is given here.
  return vnkRunCommand({"qpdf", "--check", path}, 20) == 0;
}

// Every write behind `bytes` fails while it lives, as on a full disk.
class FullDisk {
 public:
  explicit FullDisk(rlim_t bytes) {
    // Without this the first write over the limit would end the whole program by a signal.
    // Ignored, the signal leaves write to fail with "File too large", which the save can report.
    signal(SIGXFSZ, SIG_IGN);
    getrlimit(RLIMIT_FSIZE, &before_);
    // The soft limit alone is lowered. A lowered hard limit couldn't be raised again without
    // special rights, and the destructor would have no way back.
    const rlimit limit{bytes, before_.rlim_max};
    setrlimit(RLIMIT_FSIZE, &limit);
  }
  // The limit holds for the whole process, so an object of this kind should live in a block just
  // around the write that is to fail. The signal stays ignored afterwards.
  ~FullDisk() { setrlimit(RLIMIT_FSIZE, &before_); }
  // A copy would put back the limit when it goes, while the first object still counts on it.
  FullDisk(const FullDisk&) = delete;
  FullDisk& operator=(const FullDisk&) = delete;

 private:
  rlimit before_{};
};

}  // namespace

// Each test works with files in its own folder and with the window of the base class. In the files
// that pagesFile makes, the first page is 1 wide, the second 2 and so on, so pageWidths tells
// which pages are there and in which order.
class Files : public EditorWindow {};

// Should a file bring the program down, its name is there.
TEST_F(Files, TheOneThatIsReadIsNotedFirst) {
  const std::string path = folder().write("Odd.PDF", "none"), note = GetUserDataFolder() + "/lastFileOpenned.txt";
  EXPECT_FALSE(vnkFileExists(note));
  // The file is no document and opening it fails, yet its path is in the note afterwards. So the
  // note is written before the content is looked at, which is what a crash while reading needs.
  messageOf([&] { EXPECT_FALSE(frame().OpenFile(QString::fromStdString(path))); });
  std::string noted;
  ASSERT_EQ(vnkReadFile(note, noted), 0);
  EXPECT_EQ(noted, path);
}

TEST_F(Files, ADocumentIsOpenedReadSavedAsClosedAndFoundAgain) {
  start({QString::fromStdString(pagesFile("start.pdf", 5))});
  ASSERT_TRUE(frame().IsDocumentOpen());
  // The "[*]" is Qt's place for the mark of unsaved changes; windowTitle returns it as it was set.
  EXPECT_EQ(frame().windowTitle(), "start.pdf[*] - Dovra");
  EXPECT_FALSE(run(Cmd::PreviousPage)) << "there is no page before the first";
  EXPECT_TRUE(run(Cmd::NextPage));
  EXPECT_TRUE(run(Cmd::LastPage));
  // Pages count from 0, so the last of five is 4.
  EXPECT_EQ(view().GetCurrentPage(), 4);
  EXPECT_FALSE(run(Cmd::NextPage));
  EXPECT_TRUE(run(Cmd::ActualSize));
  EXPECT_NEAR(view().GetZoomScale(), 1, 0.01);
  EXPECT_TRUE(run(Cmd::ZoomIn));
  EXPECT_NEAR(view().GetZoomScale(), 1.5, 0.01);

  const std::string copy = folder().file("found-again.pdf");
  // The name is given without an ending, and the file gets ".pdf" by itself.
  answering({chooseNamed(folder().file("found-again"))}, [&] { EXPECT_TRUE(run(Cmd::SaveAs)); });
  EXPECT_EQ(document().GetPathName().toStdString(), copy);
  EXPECT_EQ(view().GetCurrentPage(), 4) << "saving leaves the view where it is";
  EXPECT_NEAR(view().GetZoomScale(), 1.5, 0.01);
  EXPECT_TRUE(qpdfAccepts(copy));
  EXPECT_TRUE(run(Cmd::Close));
  EXPECT_FALSE(frame().IsDocumentOpen());
  EXPECT_FALSE(run(Cmd::SaveAs));

  start({});
  // The file saved last stands first in the list, before start.pdf, under whose name the document
  // was opened.
  EXPECT_TRUE(run(Cmd::RecentFile1));
  EXPECT_EQ(document().GetPathName().toStdString(), copy);
  ASSERT_TRUE(run(Cmd::Close));
  vnkUnlink(copy);
  // The first try finds nothing, says so and drops the entry. The next file moves up, so the same
  // command opens start.pdf in the line below.
  messageOf([&] { run(Cmd::RecentFile1); });
  EXPECT_TRUE(run(Cmd::RecentFile1));
  EXPECT_EQ(document().GetTitle(), "start.pdf") << "a file that is gone is forgotten";
}

TEST_F(Files, AFileThatCannotBeOpenedIsExplainedAndTheOpenOneStays) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("stays.pdf", 3))));
  view().GoToPageIndex(1);
  const struct {
    std::string path;
    const char* reason;
  } cases[] = {{folder().file("missing.pdf"), "does not exist"},
               {folder().write("empty.pdf", ""), ""},
               {folder().write("damaged.pdf", "%PDF-1.4\nnothing of a document"), ""},
               {folder().write("text.pdf", std::string(5000, 'x')), ""}};
  for (const auto& each : cases) {
    const QString message = messageOf([&] { EXPECT_FALSE(frame().OpenFile(QString::fromStdString(each.path))); });
    EXPECT_TRUE(message.contains(QString::fromStdString(each.path))) << message.toStdString();
    EXPECT_TRUE(message.contains(each.reason)) << message.toStdString();
    // After trimming, the message must have at least three lines, so the path alone is not enough.
    EXPECT_GT(message.trimmed().split('\n').size(), 2) << "a reason: " << message.toStdString();
    // The page is compared as well as the title: a document that had been closed and opened again
    // would stand at page 0.
    EXPECT_EQ(document().GetTitle(), "stays.pdf");
    EXPECT_EQ(view().GetCurrentPage(), 1);
  }
}

TEST_F(Files, AnEncryptedDocumentAsksUntilThePasswordIsRight) {
  const std::string path = pagesFile("secret.pdf", 2);
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(path)));
  const auto ok = [](QDialog& dialog) { dialog.accept(); };
  answering({ok}, [&] { EXPECT_TRUE(run(Cmd::DocumentSecurity)); });
  EXPECT_FALSE(document().IsModified()) << "nothing was chosen";
  // The protection is set on the document itself here, past the dialog, and takes effect with the
  // next save.
  dkDocSetEncryptionVersion(document().GetDKDoc(), 5);
  dkDocSetSaveUserPassword(document().GetDKDoc(), u"reader");
  dkDocSetSaveOwnerPassword(document().GetDKDoc(), u"owner");
  // This answer gives up the save, and DoSave returns false. The next line answers the same
  // question so that the save goes on. It is asked because a backup would be a copy that opens
  // without the new password.
  answering({choose(40146)}, [&] { EXPECT_FALSE(document().DoSave()); });
  answering({saveWithoutBackup("without the new password")}, [&] { ASSERT_TRUE(document().DoSave()); });
  EXPECT_TRUE(dkDocHasOwnerAccess(document().GetDKDoc())) << "who protects a document keeps all rights";
  // Pressing OK without a change must not mark the document as modified, or closing would ask
  // about nothing.
  answering({ok}, [&] { EXPECT_TRUE(run(Cmd::DocumentSecurity)); });
  EXPECT_FALSE(document().IsModified());
  answering({[](QDialog& dialog) {
              dialog.findChild<QAbstractButton*>("copying")->click();
              dialog.accept();
            }},
            [&] { EXPECT_TRUE(run(Cmd::DocumentSecurity)); });
  EXPECT_TRUE(document().IsModified());
  ASSERT_TRUE(document().DoSave());
  ASSERT_TRUE(run(Cmd::Close));

  // A wrong password brings the question again. Giving up there leaves no document open, since the
  // former one was closed before.
  answering({typePassword("wrong"), [](QDialog& dialog) { dialog.reject(); }},
            [&] { EXPECT_FALSE(frame().OpenFile(QString::fromStdString(path))); });
  EXPECT_FALSE(frame().IsDocumentOpen());
  // The reader's password opens the document but gives no owner access, which the next steps build
  // on.
  answering({typePassword("wrong"), typePassword("reader")},
            [&] { EXPECT_TRUE(frame().OpenFile(QString::fromStdString(path))); });
  EXPECT_FALSE(dkDocHasOwnerAccess(document().GetDKDoc()));

  // In other documents its pages would have no protection: only who knows the master password may take them there.
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("open.pdf", 3))));
  const auto refuse = [](QDialog& dialog) { dialog.reject(); };
  const auto insert = [&](QDialog& dialog) {
    dialog.findChild<QRadioButton*>("action.insert")->setChecked(true);
    dialog.accept();
  };
  // The first password opens the file, then the master password is asked for. A wrong one is asked
  // for again, refusing ends it, and the last answer closes a message. The open document keeps its
  // three pages.
  answering({insert, typePassword("reader"), typePassword("wrong"), refuse, ok},
            [&] { frame().DropFiles({QString::fromStdString(path)}); });
  EXPECT_EQ(pageWidths(), (std::vector{1, 2, 3}));
  answering({insert, typePassword("reader"), typePassword("owner"), ok},
            [&] { frame().DropFiles({QString::fromStdString(path)}); });
  // The two pages of the file went in behind the first one: 1, then 1 and 2, then 2 and 3.
  EXPECT_EQ(pageWidths(), (std::vector{1, 1, 2, 2, 3}));
  CJoinFilesDialog join(&frame());
  const QString message = messageOf([&] { join.AddFiles({QString::fromStdString(path)}); });
  EXPECT_TRUE(message.contains(QString::fromStdString(path))) << message.toStdString();
  EXPECT_EQ(join.findChild<QTreeWidget*>("files")->topLevelItemCount(), 0);

  // A password that is not known can be taken away by who has the other one.
  document().OnCloseDocument();
  answering({typePassword("owner")}, [&] { ASSERT_TRUE(frame().OpenFile(QString::fromStdString(path))); });
  answering({[](QDialog& dialog) {
              // The click takes the box for the opening password away. Knowing the master password
              // is enough for that; the reader's password isn't typed here.
              dialog.findChild<QAbstractButton*>("open")->click();
              dialog.accept();
            }},
            [&] { EXPECT_TRUE(run(Cmd::DocumentSecurity)); });
  ASSERT_TRUE(document().DoSave());
  document().OnCloseDocument();
  EXPECT_TRUE(frame().OpenFile(QString::fromStdString(path))) << "without any question";
}

TEST_F(Files, AFailedSaveSaysWhyAndKeepsFileAndDocument) {
  // Forty pages make the file much larger than the 1000 bytes that are allowed below, so the
  // failure comes in the middle of writing.
  const std::string path = pagesFile("kept.pdf", 40), first = readWholeFile(path),
                    backup = folder().file("kept backup.pdf");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(path)));
  dkDocSetModified(document().GetDKDoc());
  // This save creates the backup, which holds the content from before it. Three states can then be
  // told apart: first in the backup, before in the file, and the unsaved one with 39 pages.
  ASSERT_TRUE(document().DoSave());
  const std::string before = readWholeFile(path);
  // The page is deleted behind the editor's back, so the flag and the layout have to be brought up
  // to date by hand.
  dkDocDeletePages(document().GetDKDoc(), 0, 0);
  dkDocSetModified(document().GetDKDoc());
  view().RecalcLayout();
  QString message;
  {
    // The limit must be gone before the later saves, hence the block.
    const FullDisk full(1000);
    message = messageOf([&] { EXPECT_FALSE(document().DoSave()); });
  }
  EXPECT_TRUE(message.contains("kept.pdf") && message.contains("File too large")) << message.toStdString();
  EXPECT_EQ(readWholeFile(path), before);
  EXPECT_EQ(readWholeFile(backup), first) << "it stays until there is something newer to keep";
  EXPECT_TRUE(document().IsModified());
  EXPECT_EQ(dkDocGetPageCount(document().GetDKDoc()), 39);

  // Nobody can create files in /proc, so this fails at the start of writing rather than in the
  // middle. The document must keep its old path.
  message = messageOf([&] { EXPECT_FALSE(document().OnSaveDocument("/proc/nowhere.pdf")); });
  EXPECT_TRUE(message.contains("/proc/nowhere.pdf")) << message.toStdString();
  EXPECT_EQ(document().GetPathName().toStdString(), path);
  EXPECT_TRUE(document().DoSave()) << "the next try finds everything in place";
  EXPECT_FALSE(document().IsModified());
  // The backup moves on with the first save that succeeds and now holds what the file had before
  // it.
  EXPECT_EQ(readWholeFile(backup), before);
  EXPECT_TRUE(QDir(QString::fromStdString(folder().path().string())).entryList({".kept*"}, QDir::Hidden).isEmpty());
}

TEST_F(Files, ABackupIsKeptAndUnsavedChangesAreAskedAbout) {
  const std::string path = pagesFile("report.pdf", 3), before = readWholeFile(path);
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(path)));
  const auto change = [&] {
    dkDocDeletePages(document().GetDKDoc(), 0, 0);
    dkDocSetModified(document().GetDKDoc());
    view().RecalcLayout();
  };
  change();
  // Cancel must stop the window from closing and keep the change: the first of three pages stays
  // deleted.
  answering({press(QMessageBox::Cancel)}, [&] { EXPECT_FALSE(frame().close()); });
  EXPECT_EQ(pageWidths(), (std::vector{2, 3}));
  answering({press(QMessageBox::Save)}, [&] { EXPECT_TRUE(document().SaveModified()); });
  EXPECT_EQ(readWholeFile(folder().file("report backup.pdf")), before);
  // This leaves one page, 3 wide. Reverting brings back 2 and 3, the state of the last save and
  // not that of the opening.
  change();
  answering({press(QMessageBox::Yes)}, [&] { EXPECT_TRUE(run(Cmd::RevertToSaved)); });
  EXPECT_EQ(pageWidths(), (std::vector{2, 3})) << "reverted to what was saved";
  EXPECT_FALSE(document().IsModified());
}

TEST_F(Files, ChangesWithoutAnUndoStepAreCopiedForRecoveryToo) {
  const std::string path = pagesFile("watched.pdf", 1), copy = dkDocAutosavePath(path);
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(path)));
  TalvekPreferences& preferences = GetTalvekPreferences();
  // With an interval of 0 a copy is due at every check, so the test needs no waiting. The old
  // value is put back at the end, since the preferences are shared by the whole program.
  const int interval = std::exchange(preferences.autoSaveInterval, 0);
  preferences.doAutoSave = true;
  for (int times = 0; times < 2; ++times) {
    // The flag alone is set and no undo step is made; whoever looked for changes in the undo list
    // would miss this one.
    dkDocSetModified(document().GetDKDoc());
    document().CheckAutoSave(false);  // the time has come, whoever goes on typing
    EXPECT_EQ(dkDocAutosaveEnd(document().GetDKDoc()), 0);
    EXPECT_TRUE(vnkFileExists(copy));
    // With the copy removed, a second copy of the same state would show up as a new file.
    vnkUnlink(copy);
    document().CheckAutoSave(true);
    EXPECT_EQ(dkDocAutosaveEnd(document().GetDKDoc()), 0);
    EXPECT_FALSE(vnkFileExists(copy)) << "nothing has changed since";
    // The second round shows that a change after a save is noticed as well, even though nothing
    // but the flag tells of it.
    ASSERT_TRUE(document().DoSave());
  }
  preferences.doAutoSave = false;
  preferences.autoSaveInterval = interval;
}

TEST_F(Files, TheNextStartNamesDocumentsWithNewerCopies) {
  const std::string path = pagesFile("broken off.pdf", 1), copy = dkDocAutosavePath(path);
  // The document is made an hour old, so that the copy written next is clearly the newer one.
  std::filesystem::last_write_time(path, std::filesystem::file_time_type::clock::now() - std::chrono::hours(1));
  ASSERT_EQ(vnkWriteFile(copy, readWholeFile(pagesFile("more.pdf", 2))), 0);
  // The file beside the copy says which document it belongs to.
  ASSERT_EQ(vnkWriteFile(copy + ".path", path), 0);
  start({});
  const auto button = [&]() -> QPushButton* {
    for (auto* each : frame().findChildren<QPushButton*>())
      if (each->text() == "broken off.pdf") return each;
    return nullptr;
  };
  ASSERT_TRUE(button() && button()->isVisible());
  answering({chooseFile(QString::fromStdString(folder().file("back.pdf")))}, [&] {
    button()->click();
    // What the click starts may come up from the event loop, so the loop has to run while the
    // answer is still waiting.
    QTest::qWait(100);
  });
  // Two pages come from the copy; the document itself has one.
  EXPECT_EQ(pageWidths(), (std::vector{1, 2}));
  start({});
  EXPECT_FALSE(button());
}

TEST_F(Files, JobsOnFilesBeginWithTheOpenDocument) {
  const std::string path = pagesFile("open.pdf", 1);
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(path)));
  EXPECT_EQ(GetDialogStartFolder().toStdString(), std::filesystem::path(path).parent_path());
  // Setting the folder to what it is already must not turn it into something else.
  SetDialogStartFolder(GetDialogStartFolder());
  EXPECT_EQ(GetDialogStartFolder().toStdString(), std::filesystem::path(path).parent_path());
  dkDocSetModified(document().GetDKDoc());
  const auto hasIt = [&](QDialog& dialog) {
    const auto* list = dialog.findChild<QTreeWidget*>("files");
    ASSERT_EQ(list->topLevelItemCount(), 1);
    EXPECT_EQ(list->topLevelItem(0)->text(0), "open.pdf");
    dialog.reject();
  };
  // Jobs read files from the disk, so unsaved changes have to be saved before the list is shown.
  // The second job finds nothing unsaved and goes straight to its dialog.
  answering({press(QMessageBox::Save), hasIt}, [&] { EXPECT_TRUE(run(Cmd::JoinFiles)); });
  answering({hasIt}, [&] { EXPECT_TRUE(run(Cmd::PageAndBatesNumbersHeadersFooters)); });
}

TEST_F(Files, ANewDocumentThatComesBackKeepsItsBackup) {
  // An empty path gives the place of the copy for a document that has no name yet.
  const std::string copy = dkDocAutosavePath({});
  ASSERT_EQ(vnkWriteFile(copy, readWholeFile(pagesFile("left.pdf", 3))), 0);
  answering({press(QMessageBox::Yes)}, [&] { start({}); });
  EXPECT_EQ(pageWidths(), (std::vector{1, 2, 3}));
  EXPECT_TRUE(document().IsModified());
  EXPECT_TRUE(vnkFileExists(copy)) << "this session may break off too";
  // Closing ends the need for the copy; left there, it would be offered again at the next start.
  document().OnCloseDocument();
  EXPECT_FALSE(vnkFileExists(copy));
}

TEST_F(Files, FilesInAFolderAreReplacedOnlyWhenTheUserSaysSo) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("split.pdf", 4))));
  const auto newFolder = [&](const char* name) {
    const std::string path = folder().file(name);
    EXPECT_EQ(vnkMkdirs(path), 0);
    return path;
  };
  // Four pages in pairs give split-001-002.pdf and split-003-004.pdf. The one that exists is the
  // second, so a program that asked file by file would already have written the first.
  const std::string full = newFolder("full"), free = newFolder("free"), old = full + "/split-003-004.pdf";
  ASSERT_EQ(vnkWriteFile(old, "precious"), 0);
  const auto ok = [](QDialog& dialog) { dialog.accept(); };
  const auto pair = [](QDialog& dialog) {
    dialog.findChild<QDoubleSpinBox*>("pages")->setValue(2);
    dialog.accept();
  };
  const auto folderOf = [](const std::string& path) { return chooseFile(QString::fromStdString(path)); };
  const auto refuse = [](QDialog& dialog) {
    EXPECT_TRUE(dynamic_cast<QMessageBox&>(dialog).text().contains("split-003-004.pdf"));
    press(QMessageBox::No)(dialog);
  };
  // Saying No leads back to the choice of a folder and doesn't end the job. The last answer closes
  // the message at its end.
  answering({pair, folderOf(full), refuse, folderOf(free), ok}, [&] { EXPECT_TRUE(run(Cmd::SplitDocument)); });
  EXPECT_EQ(readWholeFile(old), "precious");
  EXPECT_FALSE(vnkFileExists(full + "/split-001-002.pdf")) << "nothing is written before the question";
  EXPECT_TRUE(qpdfAccepts(free + "/split-001-002.pdf"));
  answering({pair, folderOf(full), press(QMessageBox::Yes), ok}, [&] { EXPECT_TRUE(run(Cmd::SplitDocument)); });
  EXPECT_TRUE(qpdfAccepts(old));
}

TEST_F(Files, ADotInANameIsNoExtension) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("report v1.2.pdf", 1))));
  answering({[](QDialog& dialog) {
              // The proposed name is complete, with both of its dots; cutting at the first one
              // would leave "report v1".
              EXPECT_EQ(dialog.findChild<QLineEdit*>("fileNameEdit")->text(), "report v1.2.pdf");
              dialog.reject();
            }},
            [&] { EXPECT_TRUE(run(Cmd::SaveAs)); });
  // Nor is one that is typed.
  const std::string free = folder().file("named");
  ASSERT_EQ(vnkMkdirs(free), 0);
  // The ending counts only if it is the last part, in whatever case: "set.pdf.old" gets another
  // ".pdf", "LOUD.PDF" stays as it is.
  for (const char* name : {"Offer 12.03.2026", "set.pdf.old", "LOUD.PDF"})
    answering({chooseNamed(free + '/' + name)}, [&] { EXPECT_TRUE(run(Cmd::SaveAs)); });
  EXPECT_TRUE(qpdfAccepts(free + "/Offer 12.03.2026.pdf"));
  EXPECT_TRUE(qpdfAccepts(free + "/set.pdf.old.pdf"));
  EXPECT_TRUE(qpdfAccepts(free + "/LOUD.PDF"));
}

TEST_F(Files, SeveralFilesAreOfferedForJoiningAndATopicIsABookmark) {
  const QString a = QString::fromStdString(pagesFile("a.pdf", 2)), b = QString::fromStdString(pagesFile("b.pdf", 3));
  // Two files on the command line bring a question first. Its default choice leads to the dialog
  // for joining, which lists both, and rejecting that leaves no document open.
  answering({[](QDialog& dialog) { dialog.accept(); },
             [](QDialog& dialog) {
               EXPECT_EQ(dialog.findChild<QTreeWidget*>("files")->topLevelItemCount(), 2);
               dialog.reject();
             }},
            [&] {
              start({a, b});
            });
  EXPECT_FALSE(frame().IsDocumentOpen());
  ASSERT_TRUE(frame().OpenFile(b));
  DKDest dest;
  // Pages count from 0, so the bookmark leads to the third and last page, which a plain start
  // would not show.
  dest.page = 2;
  dkBookmarkAdd(document().GetDKDoc(), nullptr, u"The end", dest);
  ASSERT_TRUE(document().DoSave());
  start({b, "/topic=The end"});
  EXPECT_EQ(view().GetCurrentPage(), 2);
  // An option with a value that isn't known is named in a message and not passed over.
  EXPECT_TRUE(messageOf([&] { start({b, "/topic=The end", "/target=page"}); }).contains("'page'"));
}

TEST_F(Files, ANewDocumentHasItsSizeAndNoName) {
  answering({[](QDialog& dialog) {
              dialog.findChild<QDoubleSpinBox*>("pages")->setValue(3);
              dialog.accept();
            }},
            [&] { EXPECT_TRUE(run(Cmd::NewDocument)); });
  EXPECT_EQ(dkDocGetPageCount(document().GetDKDoc()), 3);
  EXPECT_EQ(frame().windowTitle(), "Untitled[*] - Dovra");
  EXPECT_FALSE(document().IsModified());
  // A document without a name has no place to be saved to, so Save asks for one like Save As.
  answering({chooseNamed(folder().file("first.pdf"))}, [&] { EXPECT_TRUE(run(Cmd::Save)); });
  EXPECT_EQ(document().GetTitle(), "first.pdf");
}

TEST_F(Files, AFileThatIsHandedOverGoesOnlyWhenItWasSavedElsewhere) {
  const std::string pdf = pagesFile("job.pdf", 2);
  const std::string other = pagesFile("precious.pdf", 2);
  const std::string job = folder().write("job.ini", "[PDF]\nFile0=" + pdf + "\n");
  const std::string report = folder().write("report.ini", "[PDF]\nFile0=" + other + "\n");
  // The .ini file is a job that names the PDF to open. The document counts as unsaved and has no
  // name, because the file behind it is a temporary one.
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(job)));
  EXPECT_EQ(document().GetTitle(), "Untitled");
  EXPECT_TRUE(document().IsModified());
  document().OnCloseDocument();
  EXPECT_TRUE(vnkFileExists(pdf));
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(job)));
  ASSERT_TRUE(document().OnSaveDocument(QString::fromStdString(folder().file("kept-job.pdf"))));
  // Once the pages are saved under another name, the PDF and the job are both removed. After
  // closing without a save the PDF had to stay, being the one copy left.
  EXPECT_FALSE(vnkFileExists(pdf) || vnkFileExists(job));
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(report)));
  ASSERT_TRUE(document().OnSaveDocument(QString::fromStdString(folder().file("kept-report.pdf"))));
  // Here the PDF isn't named like its job, precious.pdf beside report.ini, and both stay: a job
  // can't have just any file deleted.
  EXPECT_TRUE(vnkFileExists(other) && vnkFileExists(report));
}

TEST_F(Files, WhatWasPrintedTellsNothingOfWhereItCameFrom) {
  std::unique_ptr<DKDoc> made = dkDocCreate(200, 100);
  // Printing programs put the name of the printed file into the title, which would travel along
  // with the PDF.
  dkDocSetInfo(made.get(), "Title", u"Salaries.xls");
  const std::string pdf = folder().file("print.pdf"), kept = folder().file("printed.pdf");
  ASSERT_EQ(dkDocSave(made.get(), pdf), 0);
  const QString job = QString::fromStdString(folder().write("print.ini", "[PDF]\nFile0=" + pdf + "\n"));
  ASSERT_TRUE(frame().OpenFile(job));
  EXPECT_TRUE(dkDocGetInfo(document().GetDKDoc(), "Title").empty());
  EXPECT_EQ(dkDocGetInfo(document().GetDKDoc(), "Creator"), u"Dovra PDF Printer");
  EXPECT_EQ(dkDocGetInfo(document().GetDKDoc(), "Author"), getUserName().toStdU16String());
  document().OnCloseDocument();

  // With this setting the job is offered for saving as soon as it opens, and the window closes
  // afterwards. It hides a little later, so the test waits for that. The setting is removed again
  // below.
  profile().setValue("QuickSave", "true");
  answering({press(QMessageBox::Save), chooseNamed(kept)}, [&] {
    ASSERT_TRUE(frame().OpenFile(job));
    EXPECT_TRUE(QTest::qWaitFor([&] { return !frame().isVisible(); }));
  });
  profile().remove("QuickSave");
  EXPECT_TRUE(vnkFileExists(kept) && !vnkFileExists(pdf));
}

TEST_F(Files, ATemplateOpensAsANewDocument) {
  const std::string path = pagesFile("letter.pdf", 2), form = folder().file("form.pdf");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(path)));
  // run tells whether the command could be carried out, not what the user decided: it is true
  // although the dialog was cancelled.
  answering({[](QDialog& dialog) { dialog.reject(); }}, [&] { EXPECT_TRUE(run(Cmd::SaveAsTemplate)); });
  const auto keep = [](QDialog& dialog) {
    dialog.findChild<QAbstractButton*>("RestrictColours")->click();
    dialog.accept();
  };
  answering({keep, chooseNamed(form)}, [&] { EXPECT_TRUE(run(Cmd::SaveAsTemplate)); });
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(form)));
  EXPECT_EQ(document().GetTitle(), "Untitled");
  // The restriction chosen in the dialog was written into the template and holds for the document
  // made from it.
  EXPECT_TRUE(GetDocUserRestriction("RestrictColours"));
  const std::string letter = folder().file("first letter.pdf");
  answering({chooseNamed(letter)}, [&] { EXPECT_TRUE(run(Cmd::Save)); });
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(letter)));
  EXPECT_EQ(document().GetTitle(), "first letter.pdf") << "what is made from a template is none";
}

TEST_F(Files, WhatMustBeReadStandsAboveThePages) {
  PdfBuilder pdf = PdfBuilder::Page("");
  // Object 1 is the catalog. It gets a script and a form field, the two things that a notice tells
  // of here.
  pdf.Replace(1,
              "<</Type/Catalog/Pages 2 0 R/Names<</JavaScript<</Names[(a)<</S/JavaScript/JS(x)>>]>>>>"
              "/AcroForm<</Fields[<</FT/Tx/T(a)>>]>>>>");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("scripts.pdf", pdf.File()))));
  EXPECT_FALSE(frame().GetNotices().isHidden());
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("plain.pdf", 1))));
  EXPECT_TRUE(frame().GetNotices().isHidden());

  // The page draws an image that is object 5, so the stream added next has to get that number. Its
  // data is no JPEG, and drawing it must fail.
  PdfBuilder damaged = PdfBuilder::Page("200 0 0 100 0 0 cm /I Do", "/XObject<</I 5 0 R>>");
  damaged.AddStream("/Type/XObject/Subtype/Image/Width 9/Height 9/Filter/DCTDecode", "no picture");
  // The damage is found when the page is drawn, and that takes a visible window. The notice comes
  // later than OpenFile returns, hence the waiting.
  frame().show();
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("damaged.pdf", damaged.File()))));
  EXPECT_TRUE(QTest::qWaitFor([&] { return !frame().GetNotices().isHidden(); }));
}

TEST_F(Files, NoticesHaveTheirOwnButtonsAndGoAlone) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("plain.pdf", 1))));
  int first = 0, helped = 0;
  // The button's function refers to the variable and not to its value, which is set only when
  // ShowNotice returns. The click comes later and finds the right number.
  first = ShowNotice("one", {{"Help", [&] { HideNotice(first), ++helped; }}});
  const int second = ShowNotice("two", {Cmd::DocumentSecurity, {"Else", [&] { helped += 10; }}});
  EXPECT_EQ(ShowNotice("two"), second) << "it is shown already";
  QStringList captions;
  for (QPushButton* button : frame().GetNotices().findChildren<QPushButton*>()) {
    captions << button->text();
    // The security button is left out because it would open a dialog that nobody answers. "Help"
    // hides its own notice from within the click, so the button must live on until that click has
    // ended.
    if (button->text() != u"Security...") button->click();
  }
  EXPECT_EQ(captions, QStringList({"Help", "Security...", "Else"}));
  QCoreApplication::processEvents();
  // One press of each button makes 1 and 10; a button pressed twice or not at all would give
  // another sum.
  EXPECT_EQ(helped, 11);
  EXPECT_FALSE(frame().GetNotices().isHidden());
  HideNotice(first);  // it is gone already
  HideNotice(second);
  EXPECT_TRUE(frame().GetNotices().isHidden());
}

TEST_F(Files, ABackupWithWhatWasRedactedIsAskedAbout) {
  const std::string path = pagesFile("redacted.pdf", 1), backup = folder().file("redacted backup.pdf");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(path)));
  dkDocAddRedaction(document().GetDKDoc(), u"secret", {});
  dkDocSetModified(document().GetDKDoc());
  // This answer gives up the save; the one below saves and leaves no backup.
  answering({choose(40146)}, [&] { EXPECT_FALSE(document().DoSave()); });
  answering({saveWithoutBackup("what was redacted")}, [&] { EXPECT_TRUE(document().DoSave()); });
  EXPECT_FALSE(vnkFileExists(backup));
  const std::string saved = readWholeFile(path);
  dkDocSetModified(document().GetDKDoc());
  // Nothing new was redacted since, so this save asks nothing and keeps a backup again, of a file
  // that no longer has the word.
  EXPECT_TRUE(document().DoSave());
  EXPECT_EQ(readWholeFile(backup), saved) << "the answer was for that save only";
}

TEST_F(Files, ARedactedWordStaysInNoOldCopy) {
  const std::string path = pagesFile("redacted.pdf", 1), copy = dkDocAutosavePath(path);
  ASSERT_EQ(vnkWriteFile(copy, readWholeFile(path)), 0);
  // A copy newer than the document brings the question whether to take it up. The answer is No,
  // but the copy stays until the document is saved.
  std::filesystem::last_write_time(copy, std::filesystem::file_time_type::clock::now() + std::chrono::minutes(1));
  answering({press(QMessageBox::No)}, [&] { ASSERT_TRUE(frame().OpenFile(QString::fromStdString(path))); });
  EXPECT_TRUE(vnkFileExists(copy)) << "it may still be wanted";
  dkDocSetModified(document().GetDKDoc());
  EXPECT_TRUE(document().DoSave());
  EXPECT_FALSE(vnkFileExists(copy));
}

// Programs that synchronise folders touch files. What was typed could not be saved any more.
TEST_F(Files, ALargeDocumentIsSavedWhateverHappensToItsFile) {
  PdfBuilder pdf = PdfBuilder::Page("/I Do", "/XObject<</I 5 0 R>>");
  // 20 << 20 are 20,971,520 bytes. The generator has its standard seed, so the noise is the same
  // in every run.
  std::string noise(20 << 20, '\0');
  std::mt19937 random;  // nothing that would be smaller in the saved file
  for (char& each : noise) each = static_cast<char>(random());
  pdf.AddStream("/Type/XObject/Subtype/Image/Width 1/Height 1", noise);
  const std::string path = folder().write("large.pdf", pdf.File());
  const auto edit = [&] {
    EXPECT_TRUE(document().Edit("Edit", DK_PERM_MODIFY, {DocChange::Look, 0, 0}, [&] {
      dkDocSetModified(document().GetDKDoc());
      return 0;
    }));
  };
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(path)));
  edit();
  // The time of the file changes but not its content, and the save must go through without a
  // question.
  std::filesystem::last_write_time(path, std::filesystem::file_time_type::clock::now() + std::chrono::hours(1));
  EXPECT_TRUE(document().DoSave());
  edit();
  // The content is taken from the file in the background. It has to be complete before the next
  // line overwrites the file, or the save would find somebody else's bytes.
  document().GetDKDoc()->source->KeepContent().wait();
  folder().write("large.pdf", "somebody else's");
  EXPECT_TRUE(document().OnSaveDocument(QString::fromStdString(folder().file("saved.pdf"))));
  EXPECT_TRUE(qpdfAccepts(folder().file("saved.pdf")));
}

TEST_F(Files, LinksNameNoFilesToBeSentAndStartNoPrograms) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("links.pdf", 1))));
  // The helper of the desktop notes what it gets, or finds no program.
  const std::string note = folder().file("opened.txt");
  const QByteArray path = qgetenv("PATH");
  // Puts a script named xdg-open into the test's folder and that folder in front of PATH. It
  // starts from the saved PATH each time, so calling it again doesn't pile up folders.
  const auto helper = [&](const std::string& script) {
    const QString program = QString::fromStdString(folder().write("xdg-open", "#!/bin/sh\n" + script));
    QFile::setPermissions(program, QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    qputenv("PATH", QFileInfo(program).path().toUtf8() + ':' + path);
  };
  helper("printf %s \"$1\" > '" + note + "'");
  Q_EMIT view().LinkActivated("mailto:boss@example.org?subject=Hi%26attach=x&attach=/etc/passwd&%61ttach=y&CC=a@b",
                              false);
  std::string got;
  // The shell creates the note before it writes to it, so an empty file means that the text is
  // still to come.
  EXPECT_TRUE(QTest::qWaitFor([&] { return vnkReadFile(note, got) == 0 && !got.empty(); }));
  // Both ways of writing attach are dropped, "%61ttach" too, since %61 is an a. The "%26attach=x"
  // belongs to the subject and stays there, its equals sign encoded so that it can't begin a field
  // of its own.
  EXPECT_EQ(got, "mailto:boss@example.org?subject=Hi%26attach%3Dx&CC=a@b");
  helper("exit 3");
  const auto follow = [&] {
    Q_EMIT view().LinkActivated("www.example.org", false);
    QTest::qWait(1000);
  };
  EXPECT_TRUE(messageOf(follow).contains("No program opens web links"));
  // Nobody can close a message while a page is drawn, for that keeps all input until its end.
  const auto followMeanwhile = [&] {
    {
      // The message is due while this object lives and must wait. It comes up in the wait after
      // the block, and messageOf closes it there.
      const CInputWatch drawing;
      follow();
      EXPECT_EQ(QApplication::activeModalWidget(), nullptr);
    }
    QTest::qWait(500);
  };
  EXPECT_TRUE(messageOf(followMeanwhile).contains("No program opens web links"));
  // The old PATH is back for the tests that follow in this process.
  qputenv("PATH", path);
  // The capital letter is on purpose: the ending of a starter file counts in whatever case.
  folder().write("game.Desktop", "[Desktop Entry]\nExec=true");
  EXPECT_TRUE(messageOf([&] { Q_EMIT view().LinkActivated("game.Desktop", true); }).contains("Unable to open link"));
}

TEST_F(Files, ASnapshotIsSavedAndItsPlaceCovered) {
  const PdfBuilder pdf = PdfBuilder::Page("1 0 0 rg 0 0 200 100 re f");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("red.pdf", pdf.File()))));
  const auto greyTIFF = [](QDialog& dialog) {
    dialog.findChild<QComboBox*>("format")->setCurrentText("TIFF");
    dialog.findChild<QAbstractButton*>("depth.grey")->click();
    dialog.findChild<QAbstractButton*>("obscure")->setChecked(true);
    dialog.accept();
  };
  const std::string path = folder().file("red.tif");
  answering({greyTIFF, chooseNamed(path)}, [&] { mark(CTalvekSevoView::SnapshotTool, {0, 50, 100, 50}); });
  VNKImage picture;
  ASSERT_EQ(vnkImageRead(path, picture), 0);
  EXPECT_EQ(picture.channels, 1);
  // 100 / 72 * 150 is 208.33, and a part of a pixel takes a whole one.
  EXPECT_EQ(picture.width, 209) << "100 points at 150 dpi";
  // The cover is the last thing on the page, so it lies above the red. Its box is that of the
  // marked area, from 50 up and to 100 on the right.
  const DKVisual* cover = dkPageGetContent(view().GetCurrentDKPage())->root->last;
  EXPECT_NEAR(cover->bbox.bottom, 50, 0.01);
  EXPECT_NEAR(cover->bbox.right, 100, 0.01);
  EXPECT_TRUE(document().IsModified());
}

namespace {

// Presses the button of a message that has this text.
std::function<void(QDialog&)> pressNamed(const char* text) {
  return [=](QDialog& dialog) {
    for (QPushButton* button : dialog.findChildren<QPushButton*>()) {
      // Captions carry an & before the key that reaches them, which has to go before comparing.
      if (button->text().remove(u'&') == QLatin1String(text)) return button->click();
    }
    ADD_FAILURE() << "no button " << text;
    // Without such a button the dialog is still closed, so the test fails instead of hanging.
    dialog.reject();
  };
}

}  // namespace

TEST_F(Files, WhatAnotherProgramSavedMeanwhileIsNotWipedOutUnasked) {
  const std::string path = pagesFile("shared.pdf", 3), theirs = readWholeFile(pagesFile("theirs.pdf", 2));
  const QString name = QString::fromStdString(path);
  const auto edit = [&] {
    // The comma drops what dkDocSetInfo gives and returns 0, which Edit takes as success.
    const auto change = [&] { return dkDocSetInfo(document().GetDKDoc(), "Title", u"Ours"), 0; };
    ASSERT_TRUE(document().Edit("Properties", 0, {DocChange::Facts}, change));
  };
  ASSERT_TRUE(frame().OpenFile(name));
  edit();
  // This gives the file a new time with the same content, so a comparison of times alone would ask
  // here.
  ASSERT_EQ(vnkWriteFile(path, readWholeFile(path)), 0);
  // The empty list of answers means that no question is expected in this block.
  answering({}, [&] {
    EXPECT_TRUE(document().DoSave()) << "the same bytes are nobody's work";
    document().Undo();
    edit();
    EXPECT_TRUE(document().DoSave()) << "its own saves are no changes from outside";
  });

  ASSERT_EQ(vnkWriteFile(path, theirs), 0);
  edit();
  answering({press(QMessageBox::Cancel)}, [&] { EXPECT_FALSE(document().DoSave()); });
  EXPECT_EQ(readWholeFile(path), theirs);
  const std::string other = folder().file("mine.pdf");
  // The other program's file stays as it is, and the document goes on under the new name with its
  // own three pages.
  answering({pressNamed("Save As..."), chooseNamed(other)}, [&] { EXPECT_TRUE(document().DoSave()); });
  EXPECT_EQ(readWholeFile(path), theirs);
  EXPECT_EQ(document().GetPathName().toStdString(), other);
  EXPECT_EQ(pageWidths(), (std::vector{1, 2, 3}));

  // The watch must have moved to the new path along with the document.
  ASSERT_EQ(vnkWriteFile(other, theirs), 0);
  edit();
  answering({pressNamed("Save Anyway")}, [&] { EXPECT_TRUE(document().DoSave()); });
  EXPECT_NE(readWholeFile(other), theirs);
}

TEST_F(Files, ABoxForAPasswordTakesThePasswordNext) {
  const std::string path = pagesFile("protected.pdf", 1);
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(path)));
  const auto set = [](QDialog& dialog) {
    auto* ok = dialog.findChild<QPushButton*>("ok");
    EXPECT_TRUE(ok->isEnabled());
    // The click needs no second step to be useful: it turns OK off, and the keys typed next land
    // in the box for the password.
    dialog.findChild<QAbstractButton*>("open")->click();
    EXPECT_TRUE(dialog.findChild<QComboBox*>("level")->currentText().contains("256")) << "the best one";
    EXPECT_FALSE(ok->isEnabled()) << "a promise without a password";
    ASSERT_TRUE(dialog.focusWidget());
    EXPECT_EQ(dialog.focusWidget()->objectName(), "user");
    QTest::keyClicks(dialog.focusWidget(), "secret");
    EXPECT_TRUE(ok->isEnabled());
    QTest::keyClick(dialog.focusWidget(), Qt::Key_Return);
  };
  // The new password is asked for once more, so that a slip in typing locks nobody out.
  answering({set, typePassword("secret")}, [&] { EXPECT_TRUE(run(Cmd::DocumentSecurity)); });
  answering({saveWithoutBackup("without the new password")}, [&] { ASSERT_TRUE(document().DoSave()); });
  EXPECT_NE(vnkRunCommand({"qpdf", "--check", path}, 20), 0);
  EXPECT_EQ(vnkRunCommand({"qpdf", "--check", "--password=secret", path}, 20), 0);
}

// A file can allow what the window has no words for.
TEST_F(Files, ANewPasswordChangesNoPermission) {
  const std::string plain = pagesFile("plain.pdf", 1), path = folder().file("form.pdf");
  const std::vector<std::vector<std::string>> cases{
      {"--modify=form"}, {"--modify=annotate"}, {"--annotate=n", "--form=n", "--assemble=n"}};
  for (const std::vector<std::string>& allowed : cases) {
    std::vector<std::string> command{"qpdf", "--encrypt", "reader", "owner", "256"};
    command.insert(command.end(), allowed.begin(), allowed.end());
    command.insert(command.end(), {"--", plain, path});
    ASSERT_EQ(vnkRunCommand(command, 20), 0);
    answering({typePassword("owner")}, [&] { ASSERT_TRUE(frame().OpenFile(QString::fromStdString(path))); });
    // The permissions are compared as one number, so that bits the dialog has no box for count as
    // well.
    const std::int32_t before = dkDocGetPermissions(document().GetDKDoc());
    const auto choose = [](QDialog& dialog) {
      auto* master = dialog.findChild<QLineEdit*>("master");
      master->setFocus();
      master->selectAll();
      QTest::keyClicks(master, "another");
      dialog.accept();
    };
    // The master password alone is replaced and then confirmed. The permissions must not be built
    // anew from the boxes, which can't show these combinations.
    answering({choose, typePassword("another")}, [&] { EXPECT_TRUE(run(Cmd::DocumentSecurity)); });
    EXPECT_TRUE(document().IsModified());
    EXPECT_EQ(dkDocGetPermissions(document().GetDKDoc()), before) << allowed[0];
    ASSERT_TRUE(document().DoSave());
  }
}

TEST_F(Files, AnotherLevelOfSecurityKeepsThePasswords) {
  const std::string plain = pagesFile("plain.pdf", 1), path = folder().file("levels.pdf");
  for (const char* owner : {"reader", "owner"}) {  // one password can serve for both
    ASSERT_EQ(vnkRunCommand({"qpdf", "--encrypt", "reader", owner, "256", "--", plain, path}, 20), 0);
    answering({typePassword("reader")}, [&] { ASSERT_TRUE(frame().OpenFile(QString::fromStdString(path))); });
    // The document was opened as a reader. This check adds the owner's password, so both are known
    // and no level below has to ask for one.
    ASSERT_TRUE(dkDocCheckOwnerPassword(document().GetDKDoc(), utf8toistr(owner)));
    // The levels run down, up and down again on the same open document, so the passwords must also
    // outlast the saves in between.
    for (const int level : {4, 5, 2}) {
      answering({fill({{"level", static_cast<double>(level)}})}, [&] { EXPECT_TRUE(run(Cmd::DocumentSecurity)); });
      ASSERT_TRUE(document().DoSave()) << owner << level;
      EXPECT_NE(vnkRunCommand({"qpdf", "--check", path}, 20), 0);
      for (const std::string password : {"reader", owner})
        EXPECT_EQ(vnkRunCommand({"qpdf", "--check", "--password=" + password, path}, 20), 0) << password << level;
    }
  }
}

TEST_F(Files, ALevelThatNeedsAnUnknownPasswordAsksForIt) {
  const std::string plain = pagesFile("plain.pdf", 1), path = folder().file("strong.pdf");
  ASSERT_EQ(vnkRunCommand({"qpdf", "--encrypt", "reader", "owner", "256", "--", plain, path}, 20), 0);
  answering({typePassword("owner")}, [&] { ASSERT_TRUE(frame().OpenFile(QString::fromStdString(path))); });
  const auto choose = [](QDialog& dialog) {
    const auto* ok = dialog.findChild<QPushButton*>("ok");
    auto* user = dialog.findChild<QLineEdit*>("user");
    EXPECT_TRUE(ok->isEnabled()) << "the password stays";
    auto* level = dialog.findChild<QComboBox*>("level");
    level->setFocus();
    // OK worked as long as nothing changed. Another level needs the passwords themselves to
    // encrypt anew, and the owner's password that opened the file doesn't reveal the reader's.
    QTest::keyClick(level, Qt::Key_Up);
    EXPECT_FALSE(ok->isEnabled());
    user->setFocus();
    QTest::keyClicks(user, "reader");
    EXPECT_TRUE(ok->isEnabled());
    dialog.accept();
  };
  answering({choose, typePassword("reader")}, [&] { EXPECT_TRUE(run(Cmd::DocumentSecurity)); });
  EXPECT_TRUE(document().DoSave());
  EXPECT_EQ(vnkRunCommand({"qpdf", "--check", "--password=reader", path}, 20), 0);
}

// Browsers and mail programs leave PDF files without an ending, which the dialog's filter hides.
TEST_F(Files, SeveralTypedNamesAreAllTaken) {
  const QString first = QString::fromStdString(pagesFile("typed.pdf", 1));
  const QString second = QString::fromStdString(pagesFile("download", 1));
  const QString third = QString::fromStdString(pagesFile("another one", 1));
  // The first pair mixes a name that the filter shows with one it hides; in the second pair both
  // are hidden and one has a space in it.
  for (const QStringList& names : {QStringList{first, second}, QStringList{second, third}}) {
    QStringList chosen;
    const auto typed = [&](QDialog& dialog) {
      // Names that come into the list later may change what is typed.
      QSignalSpy listed(dialog.findChild<QFileSystemModel*>(), &QFileSystemModel::directoryLoaded);
      dynamic_cast<QFileDialog&>(dialog).setDirectory(QFileInfo(first).path());
      listed.wait(1000);
      QStringList quoted;
      // Qt's file dialog takes several names when each stands in quotes, which also keeps the name
      // with a space together.
      for (const QString& name : names) quoted << u'"' + QFileInfo(name).fileName() + u'"';
      chooseFile(quoted.join(u' '))(dialog);
    };
    answering({typed}, [&] { chosen = askOpenFiles(&frame(), "Add", kPdfFilter); });
    EXPECT_EQ(chosen, names);
  }
}

TEST_F(Files, OfSeveralNamesThoseThatAreThereOpen) {
  const QString path = QString::fromStdString(pagesFile("there.pdf", 1));
  const QString other = QString::fromStdString(pagesFile("other.pdf", 1));
  start({folder().file("missing.pdf").c_str(), path});
  EXPECT_EQ(document().GetPathName(), path);
  // The missing file is told in a notice above the pages and not in a dialog, which nobody would
  // answer here.
  EXPECT_FALSE(frame().GetNotices().isHidden());
  const auto* notice = frame().GetNotices().findChild<QLabel*>();
  ASSERT_TRUE(notice);
  EXPECT_TRUE(notice->text().contains("missing.pdf")) << notice->text().toStdString();
  int asked = 0;
  answering({[&](QDialog& dialog) { ++asked, dialog.reject(); }}, [&] {
    // The missing name stands between two that exist. Both are still found, and the question about
    // several files comes once.
    start({path, folder().file("missing.pdf").c_str(), other});
  });
  EXPECT_EQ(asked, 1) << "what to do with two";
}
