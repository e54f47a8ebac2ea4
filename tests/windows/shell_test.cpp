// What holds for all commands, and what the window has for all features: Undo, keys, bars, preferences.
#include <QCheckBox>
#include <QComboBox>
#include <QDir>
#include <QKeySequenceEdit>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QPrinter>
#include <QRadioButton>
#include <QTabBar>
#include <QTest>
#include <QTimer>
#include <QToolBar>
#include <QToolButton>
#include <QTreeWidget>
#include <future>

#include "commandnames.h"
#include "dkd/document/dkchanges.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/document/dkpage.h"
#include "dkd/document/dksettings.h"
#include "dkd/font/dkfontremap.h"
#include "dkd/security/dkprotection.h"
#include "dkd/security/dksecurity.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "platform/dialog.h"
#include "platform/profile.h"
#include "sevo/document/restrictions.h"
#include "sevo/shell/commandline.h"
#include "sevo/shell/gating.h"
#include "sevo/shell/languages.h"
#include "sevo/shell/noticebar.h"
#include "sevo/shell/openwindows.h"
#include "sevo/shell/printing.h"
#include "tests/support/pdfbuilder.h"
#include "tests/windows/editorwindow.h"
#include "utils/appservices.h"
#include "utils/objectcolour.h"
#include "utils/prefs.h"
#include "utils/taskdialog.h"

namespace {

// Drives the main window as a user would and checks what commands have in common: history of
// views, Undo, work modes, editions, protected files, printing, keys, bars and preferences. Tests
// open generated files whose pages are 1, 2, 3 and so on wide, so that pageWidths tells which
// pages are left and in what order. Commands go through the shared CommandRouter, whose actions
// show a new state only after an update, and handlers answer the dialogs. Restrictions,
// preferences and keys belong to the whole process, so several tests put back what they changed.
// eachAction goes down into submenus and passes over separators, so its visitor sees the entries
// that can be chosen.
void eachAction(const QMenu& menu, const std::function<void(QAction&)>& visit) {
  for (QAction* action : menu.actions()) {
    if (action->menu())
      eachAction(*action->menu(), visit);
    else if (!action->isSeparator())
      visit(*action);
  }
}

class Shell : public EditorWindow {};

}  // namespace

TEST_F(Shell, BackReturnsToWhereOneWasAndForwardComesAgain) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("history.pdf", 6))));
  frame().GoToPage(3);
  frame().GoToPage(5);
  // This goes past the frame and is not recorded as a jump.
  view().GoToPageIndex(4);  // as by scrolling
  std::vector<int> pages;
  for (const int command : {Cmd::Back, Cmd::Back, Cmd::Back, Cmd::Forwards, Cmd::Forwards}) {
    EXPECT_TRUE(run(command));
    pages.push_back(view().GetCurrentPage());
  }
  // The jumps recorded are 0, 3 and 5. The first Back therefore returns from the scrolled page 4
  // to 5, the next ones go to 3 and 0, and Forwards repeats 3 and 5.
  EXPECT_EQ(pages, (std::vector{5, 3, 0, 3, 5}));

  const double zoom = view().GetZoomScale();
  view().ZoomToRect(QRect(view().GetScrollPosition(), QSize(30, 30)));
  EXPECT_GT(view().GetZoomScale(), 2 * zoom);
  EXPECT_TRUE(run(Cmd::Back));
  // The comparison is exact, since Back has to restore the former zoom and not work it out again.
  EXPECT_EQ(view().GetZoomScale(), zoom);
  EXPECT_EQ(view().GetCurrentPage(), 5);
}

TEST_F(Shell, EditsAreUndoneOneAfterTheOther) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("undo.pdf", 5))));
  EXPECT_FALSE(run(Cmd::Undo));
  // Pages are counted from 1 in the dialog: 1 2 3 4 5 without 2 to 3 leaves 1 4 5.
  answering({fill({{"from", 2}, {"to", 3}})}, [&] { EXPECT_TRUE(run(Cmd::DeletePages)); });
  answering({fill({{"direction.half", 0}})}, [&] { EXPECT_TRUE(run(Cmd::RotatePages)); });
  // The text of the Undo action names the last step, but only after an update.
  CommandRouter::get().UpdateAll();
  EXPECT_EQ(CommandRouter::get().Action(Cmd::Undo)->text(), "&Undo Rotate Pages");
  EXPECT_TRUE(run(Cmd::Undo));
  // Index 1 is the page of width 4 here. Only the rotation was taken back, and the deletion still
  // holds.
  EXPECT_EQ(dkDocGetPage(document().GetDKDoc(), 1)->rotation, 0);
  EXPECT_EQ(pageWidths(), (std::vector{1, 4, 5}));
  EXPECT_TRUE(document().IsModified());
  EXPECT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(pageWidths(), (std::vector{1, 2, 3, 4, 5}));
  EXPECT_FALSE(document().IsModified()) << "it is what the file holds";
  EXPECT_FALSE(run(Cmd::Undo));

  answering({fill({{"from", 2}, {"to", 3}})}, [&] { EXPECT_TRUE(run(Cmd::DeletePages)); });
  ASSERT_TRUE(document().DoSave());
  EXPECT_TRUE(run(Cmd::Undo)) << "a save does not take the way back";
  EXPECT_EQ(pageWidths(), (std::vector{1, 2, 3, 4, 5}));
  // After the save the file holds three pages, so undoing the deletion makes the document differ
  // from it again.
  EXPECT_TRUE(document().IsModified());
}

TEST_F(Shell, TheZoomThatWasTypedIsShownAndUndoKeepsTheFocus) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("focus.pdf", 2))));
  // Gives Undo something to take back later, while the zoom field has the focus.
  answering({fill({{"direction.half", 0}})}, [&] { EXPECT_TRUE(run(Cmd::RotatePages)); });
  QLineEdit* field = nullptr;
  // The field has no name to search for, so it is found by the tooltip of its box.
  for (const QComboBox* box : frame().findChildren<QComboBox*>()) {
    if (box->toolTip() == "Select magnification") field = box->lineEdit();
  }
  ASSERT_TRUE(field);
  frame().activateWindow();
  field->setFocus();
  // Focus arrives only once the window is active, which takes some turns of the event loop.
  ASSERT_TRUE(QTest::qWaitFor([&] { return field->hasFocus(); }));
  field->selectAll();
  QTest::keyClicks(field, "150");
  EXPECT_TRUE(run(Cmd::Undo));
  EXPECT_TRUE(field->hasFocus());
  EXPECT_EQ(field->text(), "150") << "it is still being typed";
  QTest::keyClick(field, Qt::Key_Return);
  // Return applies the number, and the field then shows the zoom in its own form, with the percent
  // sign.
  EXPECT_EQ(field->text(), "150%");
  EXPECT_EQ(view().GetZoomScale(), 1.5);

  // The focus alone does not hold the field back: without typed text it follows the view.
  field->setFocus();
  view().SetZoom(2, CTalvekSevoView::Custom);
  EXPECT_EQ(field->text(), QString::number(qRound(view().GetZoomScale() * 100)) + '%') << "nothing was typed";
  // SetZoom takes pixels per point, and 100% is the resolution divided by 72. Dividing by 48 is
  // 1.5 times that: at 96 dots per inch, 96 / 48 = 2 and 96 / 72 = 1.33.
  view().SetZoom(view().logicalDpiX() / 48.0, CTalvekSevoView::Custom);
  field->selectAll();
  QTest::keyClicks(field, "9");
  QTest::keyClick(field, Qt::Key_Escape);
  // Escape drops the typed 9 and shows the zoom of the view again.
  EXPECT_EQ(field->text(), "150%");
  EXPECT_TRUE(view().hasFocus()) << "the next keys are for the pages";
}

// A fault in a form ends the program.
TEST_F(Shell, EveryFormCanBeLaidOut) {
  const QStringList forms = QDir(":/forms").entryList({"*.txt"});
  // Without this check the loop would pass with an empty list, for instance if the forms were not
  // built in.
  EXPECT_GT(forms.size(), 30);
  // The name of a dialog is its file name up to the first dot. Each one is built and destroyed at
  // once.
  for (const QString& form : forms) CDialog(form.section('.', 0, 0));
}

TEST_F(Shell, PagesArePrintedAsTheyAreChosen) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("print.pdf", 5))));
  QPrinter printer;
  printer.setOutputFormat(QPrinter::PdfFormat);
  printer.setOutputFileName(QString::fromStdString(folder().file("printed.pdf")));
  printer.setPrintRange(QPrinter::PageRange);
  // Both ends are included: pages 2, 3 and 4 make the three pages expected below.
  printer.setFromTo(2, 4);
  ASSERT_EQ(printPages(document(), 0, printer, {}, &frame()), 0);
  // From here on the document is the printed file with three pages, so the range "1,3" below is
  // taken from that one and gives two pages.
  ASSERT_TRUE(document().OnOpenDocument(printer.outputFileName()));
  EXPECT_EQ(dkDocGetPageCount(document().GetDKDoc()), 3);

  // Pictures of the pages, which a file without colours gets.
  printer.setPageRanges(QPageRanges::fromString("1,3"));
  ASSERT_EQ(printPages(document(), 0, printer, {false, true, true}, &frame()), 0);
  ASSERT_TRUE(document().OnOpenDocument(printer.outputFileName()));
  EXPECT_EQ(dkDocGetPageCount(document().GetDKDoc()), 2);

  // print.pdf is a file and not a folder, so nothing can be created below it. Both ways of
  // printing, as pages and as pictures, have to report this.
  printer.setOutputFileName(QString::fromStdString(folder().file("print.pdf/in a file.pdf")));
  for (const bool grey : {false, true}) EXPECT_NE(printPages(document(), 0, printer, {false, grey, true}, &frame()), 0);
}

TEST_F(Shell, AnyListOfPagesGoesIntoAFile) {
  const QString file = QString::fromStdString(pagesFile("listed.pdf", 5));
  ASSERT_TRUE(frame().OpenFile(file));
  // Pages are chosen by a free list: "1,4-5" stands for 1, 4 and 5.
  const auto choose = [](QDialog& dialog) {
    dialog.findChild<QRadioButton*>("pagesRadioButton")->click();
    dialog.findChild<QLineEdit*>("pagesLineEdit")->setText("1,4-5");
    dialog.accept();
  };
  answering({choose}, [&] { EXPECT_TRUE(run(Cmd::Print)); });
  // The output stands beside the original: chopped(4) removes ".pdf", so listed.pdf leads to
  // "listed (printed).pdf".
  ASSERT_TRUE(frame().OpenFile(file.chopped(4) + " (printed).pdf"));
  EXPECT_EQ(pageWidths(), (std::vector{1, 4, 5}));
}

// DOVRA_PRINTER names a queue of a print service that is there for this test, which keeps its jobs.
TEST_F(Shell, AFileGoesToThePrinter) {
  const QString name = qEnvironmentVariable("DOVRA_PRINTER"), file = qEnvironmentVariable("DOVRA_PRINTED");
  // Without a queue in the environment there is nothing to print to, and the test counts as
  // skipped.
  if (name.isEmpty()) GTEST_SKIP();
  ASSERT_TRUE(frame().OpenFile(file));
  QPrinter printer;
  printer.setPrinterName(name);
  printer.setCopyCount(2);
  // The native format means that the job goes to the queue; with PdfFormat a file would be
  // written.
  ASSERT_EQ(printer.outputFormat(), QPrinter::NativeFormat);
  EXPECT_EQ(printPages(document(), 0, printer, {}, &frame()), 0);
}

TEST_F(Shell, EveryMenuEntryDoesSomethingOrIsGrey) {
  int enabledWithout = 0, enabledWith = 0;
  // Adds up the enabled entries of all menus. The update has to come first, since opening a file
  // alone may leave old states in the actions.
  const auto count = [&](int& enabled) {
    CommandRouter::get().UpdateAll();
    for (QAction* top : frame().menuBar()->actions()) {
      eachAction(*top->menu(), [&](QAction& action) {
        EXPECT_FALSE(action.text().isEmpty());
        enabled += action.isEnabled();
      });
    }
  };
  count(enabledWithout);
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("menus.pdf", 3))));
  count(enabledWith);
  // The margin of 20 shows that many commands depend on an open document, without tying the test
  // to an exact number.
  EXPECT_GT(enabledWith, enabledWithout + 20);
}

TEST_F(Shell, BarsAndTheirDialogOfferWhatPeopleCanDo) {
  for (const QToolBar* bar : frame().Bars()) {
    const QStringList items = frame().GetBarItems(bar->objectName());
    // A bar may not be empty, nor begin or end with a separator, which is written "-". The test
    // for an empty list stands first because first() and last() need an entry.
    EXPECT_FALSE(items.isEmpty() || items.first() == "-" || items.last() == "-") << bar->objectName().toStdString();
    // Nothing has been customised yet, so the present items must be the standard ones.
    EXPECT_EQ(items, frame().GetStandardBarItems(bar->objectName()));
  }
  const auto look = [&](QDialog& dialog) {
    EXPECT_GT(dialog.findChild<QTreeWidget*>("commands")->topLevelItemCount(), 100);
    dialog.reject();
  };
  answering({look}, [&] { EXPECT_TRUE(run(Cmd::Customise)); });
}

TEST_F(Shell, FurtherWindowsLackThePanesThatADocumentAskedFor) {
  PdfBuilder pdf = PdfBuilder::Page("");
  // The catalog asks for the bookmarks pane to be open. The two objects added below become 5, the
  // outline, and 6, its only entry, as the references expect.
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/PageMode/UseOutlines/Outlines 5 0 R>>");
  pdf.Add("<</First 6 0 R/Last 6 0 R/Count 1>>");
  pdf.Add("<</Title(Begin)/Parent 5 0 R/Dest[3 0 R/Fit]>>");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("asking.pdf", pdf.File()))));
  // The pane opens with some delay, so the test waits for it before the settings are read.
  ASSERT_TRUE(QTest::qWaitFor([&] { return frame().GetPane(Cmd::Bookmarks)->isVisible(); }));
  QTest::qWait(50);
  std::map<QString, QVariant> settings;  // as they are while this window stays open
  for (const QString& key : profile().allKeys()) settings[key] = profile().value(key);
  stop();
  // Written after stop(), so that whatever the closing window stored under these keys is replaced.
  // The next window then starts as if the first were still open.
  for (const auto& [key, value] : settings) profile().setValue(key, value);
  start({});
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("plain.pdf", 1))));
  EXPECT_FALSE(frame().GetPane(Cmd::Bookmarks)->isVisible());
}

TEST_F(Shell, AWorkModeGreysWhatItDoesNotAllow) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("modes.pdf", 3))));
  // This test needs the real product file, as it is the configuration that says what a work mode
  // forbids.
  ASSERT_EQ(GetRestrictions().LoadRestrictions(DOVRA_PRODUCT_FILE), 0);
  QAction* rotate = CommandRouter::get().Action(Cmd::RotatePages);
  ASSERT_TRUE(run(Cmd::ModeViewing));
  CommandRouter::get().UpdateAll();
  EXPECT_FALSE(rotate->isEnabled());
  // The mode is put before the text of a greyed command, and the text must come back unchanged at
  // the end.
  EXPECT_EQ(rotate->text(), "(View Mode) &Rotate...");
  // run returns false for a command that is greyed, so it cannot be reached by a key either.
  EXPECT_FALSE(run(Cmd::RotatePages));
  // Saving under another name changes nothing in the open document and stays possible.
  EXPECT_TRUE(CommandRouter::get().Action(Cmd::SaveAs)->isEnabled());
  ASSERT_TRUE(run(Cmd::ModeEditing));
  CommandRouter::get().UpdateAll();
  EXPECT_TRUE(rotate->isEnabled());
  EXPECT_EQ(rotate->text(), "&Rotate...");
}

TEST_F(Shell, WhereTextIsToStayPeopleBeginByTypingOntoThePages) {
  // The tool chosen at opening depends on this preference, which is set back at the end of the
  // test.
  GetTalvekPreferences().defaultTool = 0;
  const QString path = QString::fromStdString(pagesFile("fixed.pdf", 1));
  // Loads a setup, opens the file again and returns the tool that opening has chosen. The order
  // matters, as the choice is made when the file is opened.
  const auto toolWith = [&](const std::string& setup) {
    EXPECT_EQ(
        GetRestrictions().LoadRestrictions(folder().write("product.xml", "<DovraSetup>" + setup + "</DovraSetup>")), 0);
    EXPECT_TRUE(frame().OpenFile(path));
    return view().GetToolMode();
  };
  // The fallbacks go step by step: the text tool where it is allowed, else typing onto the page,
  // and the hand where neither is.
  EXPECT_EQ(toolWith("<Greyed>OnMouseText</Greyed>"), CTalvekSevoView::TextPlusTool);
  EXPECT_EQ(toolWith("<Greyed>OnMouseText OnTextPlus</Greyed>"), CTalvekSevoView::HandTool);
  EXPECT_EQ(toolWith(""), CTalvekSevoView::TextTool);
  GetTalvekPreferences().defaultTool = 1;
}

// From a file manager, say: each window is a process of its own.
TEST_F(Shell, WhoOpensADocumentAgainIsShownItsWindow) {
  const QString path = QString::fromStdString(pagesFile("open.pdf", 2)),
                other = QString::fromStdString(pagesFile("other.pdf", 1));
  ASSERT_TRUE(frame().OpenFile(path));
  frame().showMinimized();
  // ShowWindowWith waits for an answer from the window that has the file, and here that window is
  // in the same process. It therefore runs in a second thread while this one keeps processing
  // events; on one thread it would wait for itself.
  const auto ask = [](const QString& file) {
    std::future<bool> shown = std::async(std::launch::async, [file] { return ShowWindowWith(file); });
    // A wait of zero seconds only looks whether the thread is done and does not block the events.
    EXPECT_TRUE(QTest::qWaitFor([&] { return shown.wait_for(std::chrono::seconds(0)) == std::future_status::ready; }));
    return shown.get();
  };
  // A file that is open nowhere gives false and must leave the window alone.
  EXPECT_FALSE(ask(other));
  EXPECT_TRUE(frame().isMinimized());
  EXPECT_TRUE(ask(path));
  EXPECT_FALSE(frame().isMinimized());
  // In this window it stays as it is, with its changes.
  ASSERT_TRUE(document().Edit("Edit", 0, {DocChange::PageList},
                              [&] { return dkDocInsertBlankPage(document().GetDKDoc(), 0, 100, 100) ? 0 : 1; }));
  ASSERT_TRUE(frame().OpenFile(path));
  // Two pages and the inserted one: reading the file again would have given 2.
  EXPECT_EQ(pageWidths().size(), 3U);
  document().Undo();
}

TEST_F(Shell, ANoticeLeavesThePageUnderTheMouse) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("notice.pdf", 3))));
  QTest::qWait(10);
  // Where the top of a page stands on the screen. Global coordinates are needed, because a notice
  // moves the view itself and a position inside the view would not show that.
  const auto placeOf = [&](int page) {
    return view().viewport()->mapToGlobal(QPoint(0, view().column().page(page).top() - view().GetScrollPosition().y()));
  };
  QTest::keyClick(&view(), Qt::Key_Shift);
  for (const int page : {0, 1}) {
    view().GoToPageIndex(page);
    const QPoint before = placeOf(page);
    // Repeated until it takes several lines, so that the notice is high enough to push the view
    // visibly. The number is needed to hide this same notice again.
    const int number = ShowNotice(QStringLiteral("What there is to say of this takes several lines. ").repeated(12));
    ASSERT_TRUE(QTest::qWaitFor([&] { return frame().GetNotices().height() > 30 && view().y() >= 0; }));
    QTest::qWait(20);
    // The view has become lower and has moved, so it must have scrolled by the same amount. Hiding
    // the notice has to reverse that exactly.
    EXPECT_EQ(placeOf(page).y(), before.y()) << page;
    HideNotice(number);
    QTest::qWait(20);
    EXPECT_EQ(placeOf(page).y(), before.y()) << page;
  }
}

TEST_F(Shell, EditionsLeaveOutWholeBarsAndTheSwatches) {
  // Loads a setup with these names disabled. An empty text lifts them again, which the end of the
  // test uses.
  const auto load = [&](const std::string& disabled) {
    const std::string setup = "<DovraSetup><Disabled>" + disabled + "</Disabled></DovraSetup>";
    return GetRestrictions().LoadRestrictions(folder().write("product.xml", setup));
  };
  ASSERT_EQ(load("OnFormEdit OnPageOps OnVerticalRuler"), 0);
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("bars.pdf", 1))));
  // Neither the bar nor the entry that would show it may be there, or users could bring back a bar
  // without commands.
  EXPECT_FALSE(frame().Bar("PagesBar")->isVisible() || frame().Bar("FormBar")->toggleViewAction()->isVisible());
  // The counterpart: bars whose commands are not named must stay on offer.
  EXPECT_TRUE(frame().Bar("ToolBar")->isVisible() && frame().Bar("DrawBar")->toggleViewAction()->isVisible());
  OfferSwatches(false);
  const auto count = [](QDialog& dialog) {
    EXPECT_EQ(dialog.findChild<QTabBar*>("model")->count(), 4);
    dialog.reject();
  };
  answering({count}, [&] { EXPECT_TRUE(run(Cmd::ColourOfObjects)); });
  // The offer of swatches and the restrictions hold for the whole process, so both are reset for
  // later tests.
  OfferSwatches(true);
  ASSERT_EQ(load(""), 0);
}

TEST_F(Shell, WhatAProtectedDocumentForbidsIsGrey) {
  // Two rectangles and a line, so that commands for several objects, for lines and for borders all
  // find something to work on.
  const PdfBuilder pdf = PdfBuilder::Page("0 0 50 50 re f 60 0 50 50 re f 0 60 m 50 60 l S");
  const QString path = QString::fromStdString(folder().write("protected.pdf", pdf.File()));
  ASSERT_TRUE(frame().OpenFile(path));
  ASSERT_TRUE(run(Cmd::ObjectTool));
  ASSERT_TRUE(run(Cmd::SelectAll));
  const int changes[] = {Cmd::Rotate,
                         Cmd::Group,
                         Cmd::BringToFront,
                         Cmd::DeleteSelection,
                         Cmd::DeletePages,
                         Cmd::CropTool,
                         Cmd::InsertBlankPages,
                         Cmd::ColourOfObjects,
                         Cmd::RectangleTool,
                         Cmd::PageMargins,
                         Cmd::LineStartTriangle,
                         Cmd::Border1Pt,
                         Cmd::LineWithShortDashes,
                         Cmd::Cut};
  // Shows that the commands are available before the protection is set, so that the grey further
  // down has no other cause. DeletePages is excepted because the document has a single page.
  for (const int id : changes) EXPECT_TRUE(CommandRouter::get().IsEnabled(id) || id == Cmd::DeletePages) << id;
  DKDoc* doc = document().GetDKDoc();
  dkDocSetEncryptionVersion(doc, 5);
  // Only an owner password is set, so the file opens without a question but with the limits for
  // other readers.
  dkDocSetSaveOwnerPassword(doc, u"owner");
  dkDocSetChangesAllowed(doc, DKChangesAllowed::None);
  dkDictPut(dkDocGetPrivateDict(doc, true), dkNameCreate("DocUid"), DKObj(dkStringCreate(doc->pool, "7")));
  ASSERT_TRUE(document().DoSave());
  // The limits count for those who open the file, so it has to be saved and opened again.
  ASSERT_TRUE(frame().OpenFile(path));
  const QList<QLabel*> notices = frame().GetNotices().findChildren<QLabel*>();
  EXPECT_TRUE(std::ranges::any_of(notices, [](const QLabel* each) { return each->text().contains("is a preview"); }));
  ASSERT_TRUE(run(Cmd::ObjectTool));
  ASSERT_TRUE(run(Cmd::SelectAll)) << "one can still look";
  // The same list must now be off without exception, though objects are selected as before.
  for (const int id : changes) EXPECT_FALSE(CommandRouter::get().IsEnabled(id)) << id;
}

TEST_F(Shell, WhoMayNotCopyOrPrintIsToldSo) {
  const PdfBuilder pdf = PdfBuilder::Page("0 0 50 50 re f");
  const QString path = QString::fromStdString(folder().write("uncopied.pdf", pdf.File()));
  ASSERT_TRUE(frame().OpenFile(path));
  DKDoc* doc = document().GetDKDoc();
  dkDocSetEncryptionVersion(doc, 5);
  dkDocSetSaveOwnerPassword(doc, u"owner");
  // Changes stay allowed here; only copying and printing are forbidden.
  dkDocSetCopyPermission(doc, false);
  dkDocSetPrintPermission(doc, false, false);
  ASSERT_TRUE(document().DoSave());
  ASSERT_TRUE(frame().OpenFile(path));
  ASSERT_TRUE(run(Cmd::ObjectTool));
  ASSERT_TRUE(run(Cmd::SelectAll));
  // These commands are not greyed. They can be called and then explain in a message why nothing
  // happens.
  for (const int id : {Cmd::Copy, Cmd::Cut})
    EXPECT_TRUE(messageOf([&] { run(id); }).contains("do not allow copying")) << id;
  // Cut is a copy followed by a deletion, and the deletion may not happen when the copy is
  // refused.
  EXPECT_FALSE(document().CanUndo()) << "what can't be copied isn't cut either";
  EXPECT_TRUE(messageOf([&] { run(Cmd::Print); }).contains("do not allow printing"));
}

TEST_F(Shell, TheConfigurationDisablesByWholeNames) {
  // Included below by its bare name, so it is looked up beside the file that includes it.
  folder().write("more.xml", "<Greyed>OnSecurity</Greyed>");
  const std::string path = folder().write(
      "product.xml", "<DovraSetup>\n<Disabled>OnResizePages, OnRotate</Disabled>\n#include more.xml\n</DovraSetup>");
  // An object of its own, so the restrictions of the running program stay as they are.
  DovraRestrictions restrictions;
  // A file that can't be read and one that can't be parsed give different errors.
  EXPECT_EQ(restrictions.LoadRestrictions(folder().file("none.xml")), VNK_OPEN_FAILED);
  EXPECT_EQ(restrictions.LoadRestrictions(folder().write("bad.xml", "<DovraSetup><Disabled>")), VNK_SYNTAX);
  ASSERT_EQ(restrictions.LoadRestrictions(path), 0);
  EXPECT_TRUE(restrictions.IsDisabled("OnResizePages"));
  // A disabled command counts as greyed too, but the reverse does not hold, as OnSecurity shows.
  EXPECT_TRUE(restrictions.IsGreyed("OnResizePages"));
  // "OnRotate" is in the list and must not match the longer "OnRotatePages".
  EXPECT_FALSE(restrictions.IsDisabled("OnRotatePages"));
  EXPECT_TRUE(restrictions.IsGreyed("OnSecurity"));
  EXPECT_FALSE(restrictions.IsDisabled("OnSecurity"));
}

TEST(CommandLine, PathsAndSwitchesBothBeginWithASlash) {
  const TempFolder folder;
  // A real file whose name looks like a switch. Its full path begins with a slash and ends in
  // "/page=3", and it still has to be taken as a file.
  const QString odd = QString::fromStdString(folder.write("page=3", ""));
  CSevoCommandLineInfo info;
  info.ParseCommandLine({"/work/a file.pdf", odd, "/page=7", "/wleft=100", "/wtop=20", "/newDoc=0", "/view=Width"});
  EXPECT_EQ(info.files, (QStringList{"/work/a file.pdf", odd}));
  // The switch sets page 7, which also shows that the 3 in the file name was not read as a page.
  EXPECT_EQ(info.page, 7);
  EXPECT_EQ(info.view, Cmd::FitPageWidth);
  EXPECT_EQ(info.windowLeft, 100);
  CSevoCommandLineInfo place;
  // Place and command can be attached to the file name with asterisks, and only the part before
  // the first one is the file.
  place.ParseCommandLine({"file.pdf*page=3*Crop"});
  EXPECT_EQ(place.files, QStringList{"file.pdf"});
  EXPECT_EQ(place.page, 3);
  EXPECT_EQ(place.command, Cmd::CropTool);
  CSevoCommandLineInfo desktop;
  // Desktops hand over addresses: %20 becomes a space, and the two bytes %C3%A9 are one letter in
  // UTF-8.
  desktop.ParseCommandLine({"file:///work/two%20words%20%C3%A9.pdf"});
  EXPECT_EQ(desktop.files, QStringList{QStringLiteral("/work/two words \u00e9.pdf")});
}

TEST(CommandLine, QuestionsAreAnsweredWithoutAWindow) {
  const char* const asked[] = {"dovra", "file.pdf", "--version"};
  EXPECT_EQ(AnswerCommandLine(3, asked), QStringLiteral("Dovra %1\n").arg(kProductVersion));
  // With a count of 2 the switch is out of sight. An empty answer means that there was no question
  // and the program goes on to open its window.
  EXPECT_EQ(AnswerCommandLine(2, asked), QString());
}

TEST(Preferences, ValuesAreReadAsTheFileMeansThem) {
  // Puts the text between a valid header and end line, so that a test varies only the entries of
  // [PREFS].
  const auto load = [](const char* text, TalvekPreferences& preferences) {
    auto file = std::make_unique<Prefs>("DOVRA", 100);
    EXPECT_EQ(
        prefsParse(*file, std::string("VELNO PREFS\nOWNER:DOVRA\nVERSION:100\n\n[PREFS]\n") + text + "\n[-- END --]\n"),
        0);
    return AppPrefsLoad(preferences, std::move(file));
  };
  TalvekPreferences preferences;
  // An empty section gives the defaults that the second load is compared with.
  ASSERT_EQ(load("", preferences), 0);
  EXPECT_EQ(preferences.GetUnitIndex(), 1);
  EXPECT_EQ(preferences.GetUnitIndex(true), 2);
  EXPECT_EQ(preferences.autoSaveInterval, 5);
  EXPECT_TRUE(preferences.doAutoSave);
  // The same object is loaded again, so entries that can't be used must not leave it in a
  // half-changed state.
  ASSERT_EQ(load("Ruler Units =inches;\nNum Batch Pages =0;\nCharacter Encoding =0x21;\nHyphenation =yes;\n"
                 "Show Outlines =true;\nSubset Fonts =false;\nBackground color in HTML =(null);\nStranger =kept;",
                 preferences),
            0);
  EXPECT_EQ(preferences.GetUnitIndex(), 1);
  // "inches" in small letters is not a known unit, so centimetres are used. A later test shows
  // that "Inches" is accepted.
  EXPECT_EQ(preferences.rulerUnits, "Centimeters");
  // Zero pages per batch can't be used and is replaced by 150.
  EXPECT_EQ(preferences.batchPages, 150);
  // Numbers may be hexadecimal: 0x21 is 2 * 16 + 1 = 33.
  EXPECT_EQ(preferences.characterEncoding, 33);
  // Words do not set a switch: Hyphenation ends up off despite "yes", and Subset Fonts ends up on
  // despite "false".
  EXPECT_FALSE(preferences.hyphenation);
  EXPECT_FALSE(preferences.showOutlines);
  EXPECT_TRUE(preferences.subsetFonts);
  EXPECT_EQ(preferences.backgroundColour, "");
  AppPrefsSave(preferences);
  // Unknown entries survive a save, because the loaded file is kept and the known values are
  // written into it. The unit that was replaced is written as well.
  EXPECT_EQ(prefsGetStr(*preferences.file, "PREFS", "Stranger"), "kept");
  EXPECT_EQ(prefsGetStr(*preferences.file, "PREFS", "Ruler Units"), "Centimeters");
  // A file of another owner is refused, however well it is formed.
  EXPECT_EQ(AppPrefsLoad(preferences, std::make_unique<Prefs>("STRANGER", 100)), VNK_BAD_FILENAME);
}

TEST_F(Shell, SettingsOfANewerProgramAreReadAndKept) {
  auto newer = std::make_unique<Prefs>("DOVRA", 101);
  prefsSetUTF8(*newer, "PREFS", "Ruler Units", "Inches");
  prefsSetUTF8(*newer, "PREFS", "Later Key", "kept");
  TalvekPreferences preferences;
  ASSERT_EQ(AppPrefsLoad(preferences, std::move(newer)), 0);
  EXPECT_EQ(preferences.rulerUnits, "Inches");
  AppPrefsSave(preferences);
  // The higher version number stays. Lowering it to 100 would tell the newer program that its own
  // file is an old one.
  EXPECT_EQ(preferences.file->version, 101);
  EXPECT_EQ(prefsGetStr(*preferences.file, "PREFS", "Later Key"), "kept");
}

TEST_F(Shell, WindowsKeepEachOthersPreferences) {
  const std::string path = GetUserDataFolder() + "/Dovra.cfg";
  // A reference to the shared preferences, so it shows the new values after each later load.
  TalvekPreferences& mine = GetTalvekPreferences();
  Prefs other;
  // Plays a second window, which reads the file, changes one value and writes it back without this
  // one knowing.
  ASSERT_EQ(prefsReadFile(other, path), 0);
  prefsSetUTF8(other, "PREFS", "Ruler Units", "Points");
  // Four ways of writing a character code: 'A' is 65, d66 is decimal, x43 is 4 * 16 + 3 = 67, and
  // 104 is octal, 64 + 4 = 68. Together they make A to D. "Symbol" is no code and must not disturb
  // the others.
  for (const char* code : {"'A'", "d66", "x43", "104", "Symbol"}) prefsSetUTF8(other, "FONT MAP: Odd", code, "ß");
  ASSERT_EQ(prefsWrite(other, path), 0);
  mine.defaultZoom = 2;
  // Saving may write only what was changed here. Writing all values from memory would undo the
  // unit that the other window chose.
  ASSERT_EQ(saveTalvekPreferences(), 0);
  ASSERT_EQ(initTalvekPreferences(), 0);
  EXPECT_EQ(mine.rulerUnits, "Points");
  // Loading again gives both changes side by side.
  EXPECT_EQ(mine.defaultZoom, 2);
  const DKCodeTexts* texts = dkSettings().fontEncodingMap->Find("Odd");
  ASSERT_TRUE(texts);
  for (std::uint32_t code = 'A'; code <= 'D'; ++code) EXPECT_EQ(texts->at(code), u"ß") << code;

  // The file breaks off in the middle of a key, as after an interrupted write.
  ASSERT_EQ(vnkWriteFile(path, "VELNO PREFS\nOWNER:DOVRA\nVERSION:100\n[PREFS]\nRuler Un"), 0);
  start({});
  EXPECT_EQ(mine.rulerUnits, "Centimeters") << "a damaged file does not keep the program from starting";
  mine.defaultTool = 1;
  // The next save must work as well, though the file on disk could not be read.
  EXPECT_EQ(saveTalvekPreferences(), 0);
}

TEST_F(Shell, UsersHaveTheirOwnKeys) {
  CommandRouter& router = CommandRouter::get();
  const QKeySequence save("Ctrl+S"), table = router.Action(Cmd::TableBoxTool)->shortcut();
  // With no key on this command, the transfer below would prove nothing.
  ASSERT_FALSE(table.isEmpty());
  // Selects a command by its number, enters the key and assigns it. Returns what the dialog said
  // about the present owner of the key.
  const auto assign = [](QDialog& dialog, int command, const QKeySequence& key) {
    auto* list = dialog.findChild<QTreeWidget*>("commands");
    for (int i = 0; i < list->topLevelItemCount(); ++i) {
      if (list->topLevelItem(i)->data(0, Qt::UserRole).toInt() == command) list->setCurrentItem(list->topLevelItem(i));
    }
    dialog.findChild<QKeySequenceEdit*>("key")->setKeySequence(key);
    // Read before the button is pressed, since the key changes hands with the assignment.
    const QString owner = dialog.findChild<QLabel*>("owner")->text();
    dialog.findChild<QAbstractButton*>("assign")->click();
    return owner;
  };
  const auto choose = [&](QDialog& dialog) {
    EXPECT_TRUE(assign(dialog, Cmd::SaveAs, save).contains("Save"));
    assign(dialog, Cmd::DocumentProperties, table);
    dialog.accept();
  };
  answering({choose}, [&] { EXPECT_TRUE(run(Cmd::Customise)); });
  EXPECT_EQ(router.Action(Cmd::SaveAs)->shortcut(), save);
  EXPECT_TRUE(router.Action(Cmd::Save)->shortcut().isEmpty()) << "a key has one command";
  EXPECT_EQ(router.Action(Cmd::DocumentProperties)->shortcut(), table);
  EXPECT_TRUE(router.Action(Cmd::TableBoxTool)->shortcut().isEmpty())
      << "also when the list does not show that command";
  // What was searched for gets the key, though nobody has clicked it.
  const QKeySequence found("Ctrl+Alt+G");
  const auto search = [&found](QDialog& dialog) {
    dialog.findChild<QLineEdit*>("filter")->setText("Go To Page");
    dialog.findChild<QKeySequenceEdit*>("key")->setKeySequence(found);
    dialog.findChild<QAbstractButton*>("assign")->click();
    dialog.accept();
  };
  answering({search}, [&] { EXPECT_TRUE(run(Cmd::Customise)); });
  EXPECT_EQ(router.Action(Cmd::GoToPage)->shortcut(), found);
  // Keys are shared by the process and would otherwise reach later tests. The checks below use the
  // reset to confirm the standard keys.
  router.ResetKeys();
  EXPECT_EQ(router.Action(Cmd::Save)->shortcut(), save);
  EXPECT_EQ(router.Action(Cmd::SaveAs)->shortcut(), QKeySequence("Ctrl+Shift+S"));
}

// The mouse goes from a menu over a bar into a dialog, and the bar never hears of it.
TEST_F(Shell, NoButtonLooksChosenBehindADialog) {
  auto* button = frame().Bars().front()->findChild<QToolButton*>();
  ASSERT_TRUE(button);
  // Set by hand to imitate a button that the mouse has left without an event. Qt would go on
  // drawing it as if the mouse were over it.
  button->setAttribute(Qt::WA_UnderMouse);
  const auto look = [button](QDialog& dialog) {
    // Has to be checked while the dialog is open, because that is when the button would look
    // chosen.
    EXPECT_FALSE(button->underMouse());
    dialog.reject();
  };
  answering({look}, [&] { EXPECT_TRUE(run(Cmd::Customise)); });
}

TEST_F(Shell, UsersChooseWhatStandsOnTheBars) {
  const QStringList before = frame().GetBarItems("NavBar");
  const auto edit = [](QDialog& dialog) {
    auto* bars = dialog.findChild<QComboBox*>("bar");
    bars->setCurrentIndex(bars->findData("NavBar"));
    auto *items = dialog.findChild<QListWidget*>("items"), *available = dialog.findChild<QListWidget*>("available");
    // Removing comes first, so the row numbers of the later steps refer to the shortened list.
    items->setCurrentRow(2);  // the page number
    dialog.findChild<QAbstractButton*>("take")->click();
    for (int i = 0; i < available->count(); ++i) {
      if (available->item(i)->data(Qt::UserRole) == "57603") available->setCurrentRow(i);
    }
    // A new item goes behind the current one, so row 0 puts it at index 1.
    items->setCurrentRow(0);
    dialog.findChild<QAbstractButton*>("add")->click();
    EXPECT_FALSE(dialog.findChild<QAbstractButton*>("add")->isEnabled()) << "it stands there already";
    dialog.accept();
  };
  answering({edit}, [&] { EXPECT_TRUE(run(Cmd::Customise)); });
  // The expected list repeats the steps of the dialog: with a, b, c, d it becomes a, b, d and then
  // a, new, b, d.
  QStringList after = before;
  after.removeAt(2);
  after.insert(1, "57603");
  EXPECT_EQ(frame().GetBarItems("NavBar"), after);
  // A new window has to read the bars from the settings, not from memory.
  start({});
  EXPECT_EQ(frame().GetBarItems("NavBar"), after) << "they are remembered";
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("bars.pdf", 2))));
  frame().ResetBars();
  EXPECT_EQ(frame().GetBarItems("NavBar"), before);
  // The page field was taken off the bar above. The reset must bring back the control itself and
  // not only its entry in the list.
  EXPECT_TRUE(frame().GetBarControl("NavBar", "widget:page")->isVisible());
}

TEST_F(Shell, AnotherLanguageCanBeTakenBackBeforeTheNextStart) {
  // Takes the language that the dialog should show now and the one to choose. The handler runs
  // later, so it copies both.
  const auto choose = [](const char* shown, const char* wanted) {
    return [=](QDialog& dialog) {
      dialog.findChild<QListWidget*>()->setCurrentRow(0);
      auto* languages = dialog.findChild<QComboBox*>("language");
      EXPECT_EQ(languages->currentText(), shown);
      languages->setCurrentText(wanted);
      dialog.accept();
    };
  };
  // A new language holds from the next start on, and a message says so.
  answering({choose("English", "Deutsch"), press(QMessageBox::Ok)}, [&] { EXPECT_TRUE(run(Cmd::Preferences)); });
  EXPECT_STREQ(GetNextUILanguage().code, "deu");
  // No answer to a message is prepared here: going back to the language that is running changes
  // nothing at the next start, so none may appear.
  answering({choose("Deutsch", "English")}, [&] { EXPECT_TRUE(run(Cmd::Preferences)); });
  EXPECT_STREQ(GetNextUILanguage().code, "en");
}

TEST_F(Shell, OnlyGivenAnswersAreRemembered) {
  // Returns the answer of one question. With an empty list no dialog is expected, so the answer
  // has to come from memory.
  const auto ask = [&](std::vector<std::function<void(QDialog&)>> answers) {
    int answer = 0;
    answering(std::move(answers), [&] {
      answer = runTaskDialog(
          &frame(), "testing", "Go on?", "",
          {{1, "Yes", ""}, {2, "No", ""}, {.id = 3, .text = "Cancel", .explanation = "", .cancels = true}});
    });
    return answer;
  };
  const auto choose = [](const char* button) {
    return [=](QDialog& dialog) {
      // The box that asks to remember the answer is ticked in each case, so only the kind of
      // answer decides whether it is kept.
      dialog.findChild<QCheckBox*>()->click();
      button ? dialog.findChild<QAbstractButton*>(button)->click() : dialog.reject();
    };
  };
  EXPECT_EQ(ask({choose(nullptr)}), 3) << "Escape does nothing";
  // The button that cancels is treated like Escape: had either been remembered, the question after
  // it would not have appeared.
  EXPECT_EQ(ask({choose("choice3")}), 3);
  EXPECT_EQ(ask({choose("choice2")}), 2);
  // The 2 was a real answer and is now returned without a dialog.
  EXPECT_EQ(ask({}), 2);
  askEverythingAgain();
  // The question appears again, which shows that the stored answer is gone.
  EXPECT_EQ(ask({choose(nullptr)}), 3);
}

TEST_F(Shell, PreferencesCountWhenAllPagesAgree) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("seen.pdf", 2))));
  ASSERT_TRUE(run(Cmd::ModeViewing));  // View Mode: the document can't be changed
  const auto change = [](QDialog& sheet) {
    auto* titles = sheet.findChild<QListWidget*>();
    // The pages are visited one after the other, since each is set up when it is seen. "Loading"
    // comes last and is the one the sheet should open with next time.
    for (const char* page : {"Saving", "Loading"}) titles->setCurrentItem(titles->findItems(page, Qt::MatchExactly)[0]);
    sheet.findChild<QAbstractButton*>("backup")->click();
    sheet.findChild<QComboBox*>("initialZoom")->setCurrentIndex(5);
    // The zoom at opening belongs to the document, which can't be changed in this mode, so the
    // sheet refuses, shows a message and stays open.
    sheet.accept();
    EXPECT_TRUE(sheet.isVisible());
    sheet.reject();
  };
  // A copy and not a reference, as it has to keep the old values for the comparison.
  const TalvekPreferences before = GetTalvekPreferences();
  answering({change, press(QMessageBox::Ok)}, [&] { EXPECT_TRUE(run(Cmd::Preferences)); });
  // The backup setting was valid by itself, but it may not be taken over when another page
  // refuses.
  EXPECT_TRUE(GetTalvekPreferences() == before);
  ASSERT_TRUE(run(Cmd::ModeEditing));
  answering({[](QDialog& sheet) {
              EXPECT_EQ(sheet.findChild<QListWidget*>()->currentItem()->text(), "Loading") << "as it was left";
              sheet.reject();
            }},
            [&] { EXPECT_TRUE(run(Cmd::Preferences)); });
}

// What is not grey can be called and left again: with and without selected objects, and when the document was closed.
TEST_F(Shell, EveryCommandThatIsNotGreyCanBeCancelled) {
  const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
  const PdfBuilder pdf = PdfBuilder::Page("0 0 1 rg 20 20 40 40 re f BT /F 10 Tf 10 70 Td (Above) Tj ET", fonts);
  const QString path = QString::fromStdString(folder().write("all.pdf", pdf.File()));
  // These start other programs or end this one.
  const QSet<int> others{Cmd::Suggestions,     Cmd::FrequentlyAskedQuestions,
                         Cmd::QuickStartGuide, Cmd::CheckForUpdates,
                         Cmd::Tutorials,       Cmd::UserManual,
                         Cmd::AttachToEmail,   Cmd::Exit};
  // Commands may open modal dialogs that would wait for a user. Timers go on running in the event
  // loop of such a dialog, so this one rejects whatever is open every two milliseconds.
  QTimer closer;
  QObject::connect(&closer, &QTimer::timeout, [] {
    if (auto* dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget())) dialog->reject();
  });
  closer.start(2);
  CommandRouter& router = CommandRouter::get();
  int called = 0;
  enum { Plain, Selected, Closed };
  for (const int state : {Plain, Selected, Closed}) {
    for (const int id : router.Ids()) {
      if (others.contains(id)) continue;
      // Drops the mark that the last command may have left, so that opening the file does not stop
      // to ask about saving.
      if (document().GetDKDoc()) dkDocSetUnmodified(document().GetDKDoc());
      // Opened anew for each command, because the one before may have closed or changed the
      // document.
      ASSERT_TRUE(frame().OpenFile(path));
      if (state == Selected) {
        view().SetToolMode(CTalvekSevoView::ObjectTool);
        run(Cmd::SelectAll);
      } else if (state == Closed) {
        // The tool is chosen while the document is still open, so that closing has to deal with an
        // active text tool.
        view().SetToolMode(CTalvekSevoView::TextTool);
        document().OnCloseDocument();
      }
      // Only this action is updated. Its state dates from before the steps above and would
      // otherwise decide wrongly whether it is called.
      router.Update(*router.Action(id));
      if (!router.Action(id)->isEnabled()) continue;
      // Adds the number of the command to failures, also to those that occur deep inside it.
      SCOPED_TRACE(id);
      EXPECT_TRUE(run(id)) << router.Action(id)->text().toStdString();
      ++called;
      run(Cmd::ModeEditing);  // the other work modes forbid most of what follows
    }
  }
  // Makes sure that the loop really called commands; if most were grey, the test would otherwise
  // pass without having tried much.
  EXPECT_GT(called, 150);
  // One of the commands called may have changed the keys, which later tests share.
  router.ResetKeys();
}
