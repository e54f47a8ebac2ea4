// Results of a search, ranges, and redacting in the window.
#include <QComboBox>
#include <QDir>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QScreen>
#include <QTest>
#include <QTreeWidget>

#include "commandnames.h"
#include "corvan2/page/vnkpagetext.h"
#include "dkd/document/dkpage.h"
#include "dkd/document/dkportfolio.h"
#include "dkd/font/dkinstalledfonts.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkbookmark.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dksave.h"
#include "editor/find/finddlg.h"
#include "editor/find/findfilesdlg.h"
#include "editor/find/findformatdlg.h"
#include "editor/find/findotherdlg.h"
#include "editor/find/findresults.h"
#include "editor/find/redactdlg.h"
#include "editor/find/redacttool.h"
#include "editor/find/searchedpages.h"
#include "global/vnkfile.h"
#include "platform/profile.h"
#include "sevo/document/restrictions.h"
#include "tests/support/pdfbuilder.h"
#include "tests/windows/editorwindow.h"
#include "utils/prefs.h"

namespace {

// Drives the search, replace and redaction dialogs of a real editor window over small PDFs built
// in memory. A test opens a document, runs a command, fetches the dialog from among the frame's
// children, fills its fields by object name and clicks its buttons. Outcomes are read from the
// dialog's status label, the results pane, the view's position or the text of the page itself.
// Dialogs outlive reject(), which merely hides them, so what one step leaves in a field or option
// is still there for the next.
class Find : public EditorWindow {
 protected:
  // The next test has the whole window for its page again.
  void TearDown() override {
    for (const int pane : {Cmd::FindResults, Cmd::Comments, Cmd::Bookmarks}) frame().GetPane(pane)->hide();
    EditorWindow::TearDown();
  }

  // Three pages: "A secret on page N", and on the last one a picture besides.
  void openPages() {
    const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
    PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf 10 70 Td (A secret on page 1) Tj ET", fonts);
    // The builder's page is object 3 and its content object 4, so the added pages take numbers 5
    // and 7. The MediaBox stands on the page tree node because the added pages have none and
    // inherit it from there.
    pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R 7 0 R]/Count 3/MediaBox[0 0 200 100]>>");
    for (int page = 2; page <= 3; ++page) {
      // A page must be added directly before its stream, for the reference counts on it: page 2 is
      // object 5 and points to 2*2+2 = 6, page 3 is object 7 and points to 8.
      pdf.Add("<</Type/Page/Parent 2 0 R/Contents " + std::to_string(2 * page + 2) + " 0 R/Resources<<" + fonts +
              ">>>>");
      pdf.AddStream("", "BT /F 10 Tf 10 70 Td (A secret on page " + std::to_string(page) + ") Tj ET");
    }
    ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("secrets.pdf", pdf.File()))));
  }
  // Takes the first child dialog of the wanted type, whether it is shown or hidden. One must exist
  // by then, since the result is dereferenced without a check. Where several dialogs share a type,
  // as with CFindOtherDialog, this can't tell them apart.
  template <class Dialog>
  Dialog& dialog() {
    Dialog* found = nullptr;
    for (QDialog* each : frame().findChildren<QDialog*>()) found = found ? found : dynamic_cast<Dialog*>(each);
    return *found;
  }
  // Pages count from 0 here, while the words on them count from 1: text(0) is "A secret on page
  // 1".
  std::string text(int page) { return istrtoUTF8(vnkPageGetText(dkDocGetPage(document().GetDKDoc(), page)).text); }
  static void click(QDialog& dialog, const char* button) { dialog.findChild<QAbstractButton*>(button)->click(); }
  static QString status(QDialog& dialog) { return dialog.findChild<QLabel*>("status")->text(); }
};

}  // namespace

// Both matches run over the end of a line, "sec" with "ret.org" and "sec-" with "ret word". A page
// kept by SearchedPages must therefore hold enough about how lines join for a second search to
// find the same two, not one or none.
TEST(SearchedPages, HaveWhatIsFoundOnThePagesThemselves) {
  const PdfBuilder pdf = PdfBuilder::Page(
      "BT /F 10 Tf 10 80 Td (ask me@sec) Tj 0 -12 Td (ret.org) Tj 0 -24 Td (A sec-) Tj 0 -12 Td (ret word) Tj ET",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>");
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
  const DKPageText page = vnkPageGetText(dkDocGetPage(doc.get(), 0));
  ASSERT_EQ(dkPageTextFind(page, {u"secret"}).size(), 2U);
  // The kept pages belong to a document and are looked up by page number. Get returns false for a
  // page it can't supply, hence the assertion before the text is used.
  SearchedPages& searched = SearchedPages::Of(doc.get());
  searched.Note(0, page);
  DKPageText known;
  ASSERT_TRUE(searched.Get(0, known));
  EXPECT_EQ(dkPageTextFind(known, {u"secret"}).size(), 2U);
}

TEST_F(Find, AllMatchesAreListedAndLeadToTheirPlaces) {
  openPages();
  ASSERT_TRUE(run(Cmd::FindText));
  auto& find = dialog<CFindDialog>();
  find.findChild<QComboBox*>("text")->setEditText("secret");
  click(find, "findAll");
  EXPECT_EQ(status(find), "3 found");
  auto* list = frame().GetPane(Cmd::FindResults)->findChild<QTreeWidget*>();
  ASSERT_EQ(list->topLevelItemCount(), 3);
  EXPECT_EQ(list->topLevelItem(2)->text(0), "A secret on page 3");
  const QPoint last = list->visualItemRect(list->topLevelItem(2)).center();
  // visualItemRect gives viewport coordinates, so the click goes to the viewport and not to the
  // tree widget. The third row leads to page index 2.
  QTest::mouseClick(list->viewport(), Qt::LeftButton, {}, last);
  EXPECT_EQ(view().GetCurrentPage(), 2);

  // The link opens the range dialog, so the filling of its fields is handed to answering together
  // with the action that opens it. The fields count pages from 1: 2 to 3 leaves out the first
  // page, and the count drops from 3 to 2.
  answering({fill({{"from", 2}, {"to", 3}})}, [&] { Q_EMIT find.findChild<QLabel*>("pages")->linkActivated("range"); });
  EXPECT_TRUE(find.findChild<QLabel*>("pages")->text().contains("Search pages 2 - 3"));
  click(find, "findAll");
  EXPECT_EQ(status(find), "2 found");
  openPages();
  // A count that belongs to the document before must not stay in the dialog when another one is
  // opened, even one with the same content.
  EXPECT_EQ(status(find), "") << "another document";
  find.reject();
}

TEST_F(Find, EditionsLookForWordsOnlyOrLeaveTheTextAsItIs) {
  openPages();
  auto& find = dialog<CFindDialog>();
  // Loads a product setup, opens the dialog under it and tells which of four controls are visible.
  // The restrictions have to be loaded before the command runs, for the dialog is the same object
  // each time and fits itself to them when it is shown.
  const auto seenWith = [&](const std::string& setup) {
    EXPECT_EQ(
        GetRestrictions().LoadRestrictions(folder().write("product.xml", "<DovraSetup>" + setup + "</DovraSetup>")), 0);
    EXPECT_TRUE(run(Cmd::FindText));
    QStringList seen;
    for (const char* control : {"text", "format", "wildcards", "replace"})
      if (find.findChild<QWidget*>(control)->isVisible()) seen << control;
    // Visibility is read before this, since the children of a hidden dialog all count as
    // invisible.
    find.reject();
    return seen;
  };
  // Without the advanced search, formats and wildcards are gone but replacing stays. The next
  // setup is the reverse: replacing is gone and the other two stay.
  EXPECT_EQ(seenWith("<Greyed>OnAdvancedFindReplace</Greyed>"), (QStringList{"text", "replace"}));
  EXPECT_EQ(seenWith("<Disabled>OnMouseText</Disabled>"), (QStringList{"text", "format", "wildcards"}));
  // The empty setup shows that loading replaces the earlier restrictions instead of adding to
  // them. It comes last, so that it also leaves the tests that follow with the full dialog.
  EXPECT_EQ(seenWith("").size(), 4);
}

// Ligatures are one letter of the text that flows, and the end of a line, or its hyphen, is none.
TEST_F(Find, WhatWasFoundIsMarkedLetterByLetter) {
  // The font's encoding maps byte 1 to the glyph fi, so "find" is drawn with three codes but has
  // four letters. The first line ends in "al-" and goes on with "ternative", the second ends in a
  // whole word.
  const PdfBuilder pdf = PdfBuilder::Page(
      "BT /F 8 Tf 10 TL 10 80 Td (They \001nd dif\001cult al-) Tj T* (ternative words for it, and) Tj "
      "T* (of\001ces de\001ne them.) Tj ET",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding<</Differences[1/fi/fl]>>>>>>");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("ligatures.pdf", pdf.File()))));
  // The sought texts begin or end at the awkward places: "cult alternative" starts right after a
  // ligature and crosses the hyphen, "and of" crosses a line end without one, and "define them"
  // has a ligature inside and stops before the full stop.
  for (const char* sought : {"find", "difficult", "cult alternative", "alternative words", "and of", "define them"}) {
    ASSERT_TRUE(run(Cmd::FindText));
    auto& find = dialog<CFindDialog>();
    find.findChild<QComboBox*>("text")->setEditText(sought);
    click(find, "next");
    // Escape closes the dialog but leaves the match marked in the view, which is what is compared
    // next.
    QTest::keyClick(&find, Qt::Key_Escape);
    QTest::qWait(10);
    // simplified() turns a line end within the match into one blank, so "and of" compares equal
    // although it stands on two lines.
    EXPECT_EQ(view().GetMarkedText().text.simplified().toStdString(), sought);
  }
  // "define them" is still marked from the last round, so typing takes its place. Were the marking
  // off by one letter, the blank before it or the full stop behind it would be lost or doubled.
  QTest::keyClicks(&view(), "show us");
  EXPECT_EQ(text(0).substr(text(0).find("and")), "and offices show us.");
}

TEST_F(Find, ReturnGoesOnAndChangesNothing) {
  openPages();
  ASSERT_TRUE(run(Cmd::FindAndReplace));
  auto& find = dialog<CFindDialog>();
  auto* words = find.findChild<QComboBox*>("text");
  words->setEditText("secret");
  // The first Return finds the match on page index 0, and each further one goes to the next page.
  // Though the dialog is in its replacing form, Return must never act as the replace button.
  for (const int page : {0, 1, 2}) {
    QTest::keyClick(words->lineEdit(), Qt::Key_Return);
    EXPECT_EQ(view().GetCurrentPage(), page);
  }
  EXPECT_EQ(text(0) + text(1), "A secret on page 1A secret on page 2");
  // An empty undo list shows that not even a change without visible effect was made.
  EXPECT_FALSE(document().CanUndo());
  find.reject();
}

TEST_F(Find, MuchMarkedTextIsWhereIsSearched) {
  const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
  const std::string line = "(one secret word and another secret word and others)";
  // The two lines at 90 and 82 hold two matches each. The fifth stands at 42, well below, and
  // serves as the one that must be left out.
  const PdfBuilder pdf = PdfBuilder::Page(
      "BT /F 6 Tf 10 90 Td " + line + " Tj 0 -8 Td " + line + " Tj 0 -40 Td (a secret apart) Tj ET", fonts);
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("marked.pdf", pdf.File()))));
  ASSERT_TRUE(run(Cmd::TextEditTool));
  // A point on the page passes through the column's coordinates to the document's and then to the
  // client area, where mouse events are expected.
  const auto at = [&](double x, double y) { return view().DocToClient(view().column().FromPage(0, {x, y}).toPoint()); };
  QTest::mousePress(view().viewport(), Qt::LeftButton, {}, at(9, 92));
  // Two moves, so that the drag has begun before it reaches its end near the right edge of the
  // second line.
  QTest::mouseMove(view().viewport(), at(80, 84));
  QTest::mouseMove(view().viewport(), at(190, 84));
  QTest::mouseRelease(view().viewport(), Qt::LeftButton, {}, at(190, 84));
  ASSERT_TRUE(run(Cmd::FindText));
  auto& find = dialog<CFindDialog>();
  find.findChild<QComboBox*>("text")->setEditText("secret");
  click(find, "findAll");
  // Two matches on each of the two marked lines; with the whole page searched it would be 5.
  EXPECT_EQ(status(find), "4 found");
  // Of what is put there, the first one takes a whole line.
  ASSERT_TRUE(run(Cmd::FindAndReplace));
  find.findChild<QComboBox*>("text")->setEditText("secret");
  find.findChild<QComboBox*>("replacement")->setEditText("well-kept and much longer");
  click(find, "next");
  click(find, "replace");
  // One of the four is replaced already, which leaves 3. The new words are much longer and shift
  // the text, so the range has to move along with it: it must still hold the other three and still
  // not reach "a secret apart".
  click(find, "replaceAll");
  EXPECT_EQ(status(find), "3 changes");
  EXPECT_NE(text(0).find("a secret apart"), std::string::npos);
  find.reject();
}

// In the rows of a form each line of a label is a text by itself.
TEST_F(Find, ALabelThatGoesOnBelowItself) {
  std::string content = "BT /F 8 Tf ";
  // Sets three texts on one height at x 10, 100 and 180, each by an absolute matrix. In reading
  // order "Taxes" and "23" thus come between "Repairs that" and "nobody claims".
  const auto row = [&content](int y, const char* label, const char* other, const char* number) {
    const auto add = [&](int x, const char* text) {
      content += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + text + ") Tj ";
    };
    add(10, label), add(100, other), add(180, number);
  };
  row(80, "Repairs that", "Taxes", "23");
  row(68, "nobody claims", "Fees", "24");
  row(56, "Feed", "Rent", "25");
  row(44, "Seeds that", "Fuel", "26");
  row(32, "nobody claims", "Oil", "27");
  const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
  const PdfBuilder pdf = PdfBuilder::Page(content + "ET", fonts);
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("form.pdf", pdf.File()))));
  ASSERT_TRUE(run(Cmd::FindAndReplace));
  auto& find = dialog<CFindDialog>();
  // Found twice, in the rows at 80 and 68 and in those at 44 and 32, and only if the search goes
  // down the label column. "Feed" stands between the two pairs and is part of neither.
  find.findChild<QComboBox*>("text")->setEditText("that nobody");
  for (int time = 0; time < 2; ++time) {  // the second one knows the page
    click(find, "findAll");
    EXPECT_EQ(status(find), "2 found");
  }
  find.findChild<QComboBox*>("replacement")->setEditText("that you");
  click(find, "next");
  // The second click goes on to the second match, so that replacing starts away from the top and
  // leaves the first match for replaceAll.
  click(find, "next");
  click(find, "replace");
  EXPECT_NE(text(0).find("nobody claims"), std::string::npos) << text(0);
  // The match lies on two lines, and its new text is divided in the same way: "that" stays above,
  // and "you" takes the place of "nobody" before "claims". The other label still has its old words
  // at this point.
  EXPECT_NE(text(0).find("you claims"), std::string::npos) << text(0);
  click(find, "replaceAll");
  EXPECT_EQ(text(0).find("nobody"), std::string::npos) << text(0);
  find.reject();
}

TEST_F(Find, TheStoryWithTheCaretIsSearchedAlone) {
  const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
  const PdfBuilder pdf = PdfBuilder::Page(
      "BT /F 8 Tf 10 90 Td (One secret is here) Tj 0 -60 Td (Another secret, and a secret more) Tj ET", fonts);
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("stories.pdf", pdf.File()))));
  ASSERT_TRUE(run(Cmd::FindText));
  auto& find = dialog<CFindDialog>();
  // Opens the range dialog by its link, clicks the named kind and accepts. The choice holds for
  // all later searches until another is made.
  const auto choose = [&](const char* kind) {
    const auto answer = [kind](QDialog& range) {
      range.findChild<QAbstractButton*>(kind)->click();
      range.accept();
    };
    answering({answer}, [&] { Q_EMIT find.findChild<QLabel*>("pages")->linkActivated("range"); });
  };
  find.findChild<QComboBox*>("text")->setEditText("secret");
  choose("range.story");
  click(find, "findAll");
  // Without a caret there is no story to search, and the dialog says so instead of reporting 0
  // found or falling back to the whole document.
  EXPECT_EQ(status(find), "Cannot search within a story. Story not currently selected.");
  ASSERT_TRUE(run(Cmd::TextEditTool));
  // The point (30, 33) lies on the lower text, whose baseline is at 30, so the caret goes there.
  // The range was chosen before the click, which shows that the story is looked up when the search
  // starts.
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {},
                    view().DocToClient(view().column().FromPage(0, {30, 33}).toPoint()));
  click(find, "findAll");
  // Two of the three matches are in the lower text; the one at the top belongs to another story.
  EXPECT_EQ(status(find), "2 found");
  choose("range.all");
  click(find, "findAll");
  EXPECT_EQ(status(find), "3 found");
  find.reject();
}

// One that has a password of its own is named, and the search goes on.
TEST_F(Find, AllFilesOfAPortfolioAreSearchedAndChanged) {
  const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
  std::vector<std::string> files;
  for (const char* name : {"one", "two", "three"}) {
    const std::string words = std::string("BT /F 10 Tf 10 70 Td (A secret in ") + name + ") Tj ET";
    files.push_back(folder().write((std::string(name) + ".pdf").c_str(), PdfBuilder::Page(words, fonts).File()));
  }
  // The unreadable file goes in as the second, so the members are one, broken, two and three with
  // the indexes 0 to 3. A file that can't be opened in the middle of the search must not end it.
  files.insert(files.begin() + 1, folder().write("broken.pdf", "no document"));
  std::unique_ptr<DKDoc> portfolio;
  ASSERT_EQ(dkDocCreatePortfolio(files, nullptr, portfolio), 0);
  ASSERT_EQ(dkDocSave(portfolio.get(), folder().file("case.pdf")), 0);
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().file("case.pdf"))));
  ASSERT_TRUE(run(Cmd::FindAndReplace));
  auto& find = dialog<CFindDialog>();
  const auto choose = [](QDialog& range) {
    range.findChild<QAbstractButton*>("range.portfolio")->click();
    range.accept();
  };
  answering({choose}, [&] { Q_EMIT find.findChild<QLabel*>("pages")->linkActivated("range"); });
  find.findChild<QComboBox*>("text")->setEditText("secret");
  click(find, "findAll");
  EXPECT_EQ(status(find), "3 found\n(could not be opened: broken.pdf)");
  auto* list = frame().GetPane(Cmd::FindResults)->findChild<QTreeWidget*>();
  ASSERT_EQ(list->topLevelItemCount(), 3);
  EXPECT_EQ(list->topLevelItem(2)->text(2), "three.pdf");
  // Activating a row opens the member that holds the match, after which text(0) reads from that
  // file.
  Q_EMIT list->itemActivated(list->topLevelItem(2), 0);
  EXPECT_EQ(text(0), "A secret in three");

  // The search goes on from the file just opened. Its own match comes first, then it passes the
  // end to "one", skips the broken member, takes "two" and is back at "three", where the status
  // tells that it has come round.
  for (const char* next : {"A secret in three", "A secret in one", "A secret in two", "A secret in three"}) {
    click(find, "next");
    EXPECT_EQ(text(0), next);
  }
  EXPECT_TRUE(status(find).contains("Find reached the starting point of the search."));
  find.findChild<QComboBox*>("replacement")->setEditText("word");
  click(find, "replaceAll");
  // All members that can be opened are changed in one go, and the one on show stays on show.
  EXPECT_EQ(status(find), "3 changes\n(could not be opened: broken.pdf)");
  EXPECT_EQ(text(0), "A word in three") << "the file that was shown";
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(text(0), "A secret in three");
  // The index of "two" is 2, since the broken file counts as a member too.
  for (const auto& [member, name] : {std::pair(0, "one"), {2, "two"}}) {
    ASSERT_TRUE(document().OpenPortfolioItem(member));
    EXPECT_EQ(text(0), std::string("A word in ") + name);
    ASSERT_TRUE(run(Cmd::Undo)) << "each has its own steps";
    EXPECT_EQ(text(0), std::string("A secret in ") + name);
  }
  find.reject();
}

TEST_F(Find, NewTextHasItsFormatAndStopsWhereThereIsNoRoom) {
  const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
  const PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf 10 70 Td (A dog and a cat) Tj 0 -30 Td (Old) Tj ET", fonts);
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("format.pdf", pdf.File()))));
  ASSERT_TRUE(run(Cmd::FindAndReplace));
  auto& find = dialog<CFindDialog>();
  // Gives the size of the text object that drew the word's first letter, or 0 if the word isn't on
  // the page, which then fails the comparison with 10 or 14.
  const auto sizeOf = [&](istrview word) {
    const DKPageText page = vnkPageGetText(dkDocGetPage(document().GetDKDoc(), 0));
    const std::size_t at = page.text.find(word);
    return at == istr::npos ? 0 : dkTextGetSize(page.owners[at]);
  };
  // Makes a handler that fills the format dialog. useStyle is clicked only when it is off, because
  // a click toggles it and the dialog may open with the choice from the time before.
  const auto format = [](const char* size, bool keepsText) {
    return [=](QDialog& dialog) {
      dialog.findChild<QAbstractButton*>("keepText")->setChecked(keepsText);
      auto* useStyle = dialog.findChild<QAbstractButton*>("useStyle");
      if (!useStyle->isChecked()) useStyle->click();
      dialog.findChild<QComboBox*>("size")->setEditText(size);
      dialog.accept();
    };
  };
  find.findChild<QComboBox*>("text")->setEditText("dog");
  find.findChild<QComboBox*>("replacement")->setEditText("bird");
  answering({format("14", false)}, [&] { click(find, "replaceFormat"); });
  click(find, "replaceAll");
  EXPECT_EQ(text(0), "A bird and a cat Old");
  EXPECT_NEAR(sizeOf(u"bird"), 14, 0.01);
  // The new size applies to the replaced word alone; its neighbour in the same line keeps 10.
  EXPECT_NEAR(sizeOf(u"cat"), 10, 0.01);

  find.findChild<QComboBox*>("text")->setEditText("cat");
  // With keepText on, the replacement field is not used: it still says "bird", yet "cat" keeps its
  // letters and takes on the size of 14.
  answering({format("14", true)}, [&] { click(find, "replaceFormat"); });
  click(find, "replaceAll");
  EXPECT_EQ(text(0), "A bird and a cat Old") << "only its looks";
  EXPECT_NEAR(sizeOf(u"cat"), 14, 0.01);
  EXPECT_TRUE(find.findChild<QPushButton*>("replaceFormat")->text().endsWith(": 14 pt")) << "it is seen what will come";

  const auto options = [](QDialog& dialog) {
    dialog.findChild<QComboBox*>("reflow")->setCurrentIndex(2);
    dialog.findChild<QAbstractButton*>("collision")->click();
    dialog.accept();
  };
  answering({options}, [&] { click(find, "options"); });
  // "Unchanged" takes back the size of 14 from before, so that the length of the new word alone
  // decides whether it fits.
  answering({format("Unchanged", false)}, [&] { click(find, "replaceFormat"); });
  find.findChild<QComboBox*>("text")->setEditText("bird");
  find.findChild<QComboBox*>("replacement")->setEditText("hippopotamus");
  click(find, "replaceAll");
  // "hippopotamus" is far wider than "bird" and would run into what follows. The match is left as
  // it was and counted apart, not among the changes.
  EXPECT_EQ(status(find), "0 changes\nLeft unchanged, for there is no room: 1");
  EXPECT_EQ(text(0), "A bird and a cat Old");
  find.reject();
  // The format is stored in the profile and would otherwise be applied to replacements in later
  // tests.
  profile().remove("Replace Format");
}

TEST_F(Find, AFormatTakesFontsThatTheDocumentLacks) {
  openPages();
  CFindRepFormatDialog dialog({}, &frame());
  auto* font = dialog.findChild<QComboBox*>("font");
  font->setEditText("Unknown Sans");
  // Return in the field must take the typed name as it stands, even though no such font is in the
  // document or in the list.
  QTest::keyClick(font->lineEdit(), Qt::Key_Return);
  EXPECT_EQ(dialog.GetText(), "Unknown Sans");
}

TEST_F(Find, WhatIsTypedForMarkedTextTakesTheLastReplacementsPlace) {
  openPages();
  ASSERT_TRUE(run(Cmd::FindAndReplace));
  auto& find = dialog<CFindDialog>();
  auto* replacement = find.findChild<QComboBox*>("replacement");
  replacement->setEditText("word");
  find.reject();
  ASSERT_TRUE(run(Cmd::TextEditTool));
  const QPoint secret = view().DocToClient(view().column().FromPage(0, {30, 73}).toPoint());
  // A double click marks the word under the point, here "secret" on the first page.
  QTest::mouseDClick(view().viewport(), Qt::LeftButton, {}, secret);
  ASSERT_TRUE(run(Cmd::FindAndReplace));
  // The dialog still has "word" from before. With text marked, the replacement field opens ready
  // to be typed over, so the keys give "news" and not "wordnews".
  QTest::keyClicks(replacement->lineEdit(), "news");
  EXPECT_EQ(replacement->currentText(), "news");
  // No search goes before this: the marked word counts as the match already shown, so the first
  // click replaces it and moves on to the match on page index 1.
  click(find, "replace");
  EXPECT_EQ(text(0), "A news on page 1") << "it was seen before";
  EXPECT_EQ(view().GetCurrentPage(), 1);
  find.reject();
}

TEST_F(Find, NothingToReplaceChangesNothing) {
  const auto& fonts = dkInstalledFontsByName(dkFontNameKey("LiberationSans"));
  if (fonts.empty()) GTEST_SKIP() << "the font is not installed";
  openPages();
  ASSERT_TRUE(run(Cmd::FindAndReplace));
  auto& find = dialog<CFindDialog>();
  const auto newFont = [&](QDialog& dialog) {
    auto* useStyle = dialog.findChild<QAbstractButton*>("useStyle");
    if (!useStyle->isChecked()) useStyle->click();
    dialog.findChild<QComboBox*>("font")->setEditText(QString::fromStdString(fonts[0]->family));
    dialog.accept();
  };
  answering({newFont}, [&] { click(find, "replaceFormat"); });
  find.findChild<QComboBox*>("replacement")->setEditText("word");
  // Counted after the document is open and before any replacing, to notice a font added to the
  // file.
  const std::size_t objects = document().GetDKDoc()->xref.entries.size();
  // The round without a match has to come first, since after real changes the document can be
  // undone and is modified for good. With "nowhere" the chosen font must not be added; with
  // "secret" it must be, which makes the object table grow.
  for (const bool has : {false, true}) {
    auto* searched = find.findChild<QComboBox*>("text");
    searched->clearEditText();
    // Typed key by key, because that starts the delayed search which setting the text at once
    // might not.
    QTest::keyClicks(searched->lineEdit(), has ? "secret" : "nowhere");
    click(find, "replaceAll");
    if (has) QTest::qWait(300);  // the search for what was typed comes no more
    EXPECT_EQ(status(find), has ? "3 changes" : "0 changes");
    EXPECT_EQ(document().CanUndo(), has);
    EXPECT_EQ(document().IsModified(), has);
    EXPECT_EQ(document().GetDKDoc()->xref.entries.size() > objects, has) << "a font that nothing needs";
  }
  find.reject();
  profile().remove("Replace Format");
}

TEST_F(Find, TheTextOfAScanIsSeenInItsPicture) {
  // The picture covers x 5 to 95 and y 60 to 95. Both words are drawn in the invisible mode 3:
  // "scanned" at 70 lies over the picture, while "unseen" at 20 has nothing behind it.
  const PdfBuilder pdf = PdfBuilder::Page(
      "q 90 0 0 35 5 60 cm BI /W 1 /H 1 /CS /G /BPC 8 ID \x99 EI Q BT 3 Tr /F 10 Tf 10 70 Td (scanned) Tj "
      "0 -50 Td (unseen) Tj ET",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("scan.pdf", pdf.File()))));
  ASSERT_TRUE(run(Cmd::FindText));
  auto& find = dialog<CFindDialog>();
  const int field = find.findChild<QComboBox*>("text")->width();
  for (const char* word : {"scanned", "unseen"}) {
    find.findChild<QComboBox*>("text")->setEditText(word);
    click(find, "next");
    // The warning is expected only for the word without a picture. Invisible text over a scan is
    // the normal case and gives none.
    EXPECT_EQ(status(find).contains("cannot be seen"), word[0] == 'u') << word;
  }
  QTest::qWait(30);
  EXPECT_EQ(find.findChild<QComboBox*>("text")->width(), field) << "words below it don't push it aside";
  ASSERT_TRUE(run(Cmd::FindAndReplace));
  find.findChild<QComboBox*>("text")->setEditText("scanned");
  click(find, "next");
  find.findChild<QComboBox*>("replacement")->setEditText("printed");
  click(find, "replace");
  // New letters for an invisible word wouldn't alter the picture that people see, so the status
  // has to point to the command meant for this.
  EXPECT_TRUE(status(find).contains("OCR Corrections")) << status(find).toStdString();
  find.reject();
}

TEST_F(Find, ReplacingMakesTheWindowLargerWithinTheScreen) {
  openPages();
  ASSERT_TRUE(run(Cmd::FindText));
  auto& find = dialog<CFindDialog>();
  ASSERT_TRUE(QTest::qWaitForWindowExposed(&find));
  find.adjustSize();
  const QRect screen = find.screen()->availableGeometry();
  // Puts the dialog into the lower right corner. With a screen of 1920 by 1080 and a dialog of 400
  // by 200, the top left is (1919, 1079) - (399, 199) = (1520, 880), and the last pixels coincide.
  find.setGeometry(QRect(screen.bottomRight() - find.rect().bottomRight(), find.size()));
  const int height = find.height();
  // In the searching form this button opens the fields for replacing. There is no room left below,
  // so the dialog has to move up as it grows.
  click(find, "replace");
  EXPECT_GT(find.height(), height);
  EXPECT_TRUE(screen.contains(find.geometry()));
  find.reject();
}

TEST_F(Find, LettersThatAreTooSmallBecomeLegible) {
  openPages();
  view().SetZoom(0.3, CTalvekSevoView::Custom);
  ASSERT_TRUE(run(Cmd::FindText));
  auto& find = dialog<CFindDialog>();
  auto* zoom = find.findChild<QAbstractButton*>("zoom");
  ASSERT_TRUE(zoom->isChecked()) << "as long as nobody wants it otherwise";
  // Turns the option off. The search must then keep the chosen scale of 0.3, at which 10 units of
  // the page are about 3 pixels high.
  zoom->click();
  find.findChild<QComboBox*>("text")->setEditText("secret");
  click(find, "next");
  EXPECT_NEAR(view().PageRectToClient(0, {0, 0, 10, 10}).height(), 3, 1);
  // On again, and the same 10 units grow to about 10 pixels. This also leaves the option as it was
  // found for the next test.
  zoom->click();
  click(find, "next");
  EXPECT_NEAR(view().PageRectToClient(0, {0, 0, 10, 10}).height(), 10, 2);
  find.reject();
}

TEST_F(Find, WhatIsRedactedComesBackWithUndoOnly) {
  openPages();
  GetTalvekPreferences().redactColour = 9;
  ASSERT_TRUE(run(Cmd::FindAndRedactText));
  auto& redact = dialog<CFindRedactDialog>();
  redact.findChild<QComboBox*>("text")->setEditText("secret");
  click(redact, "next");
  EXPECT_EQ(text(0), "A secret on page 1") << "it is shown first";
  // The first click only shows the match. This one redacts it and goes on to the next, which is
  // why the view is at page index 1 afterwards.
  click(redact, "next");
  EXPECT_EQ(text(0), "A on page 1");
  EXPECT_EQ(view().GetCurrentPage(), 1);
  click(redact, "all");
  // One of three is gone already. The remaining two are redacted together and form a single step
  // for Undo.
  EXPECT_EQ(status(redact), "Redacted 2 occurrences");
  EXPECT_EQ(text(1) + text(2), "A on page 2A on page 3");
  // The preferences are shared by the whole program, so the backup setting is put back right after
  // saving.
  GetTalvekPreferences().backupOnSave = false;
  ASSERT_TRUE(document().OnSaveDocument(QString::fromStdString(folder().file("redacted.pdf"))));
  GetTalvekPreferences().backupOnSave = true;
  EXPECT_EQ(text(1) + text(2), "A on page 2A on page 3");
  // Saving doesn't empty the list of steps: the first Undo brings back the last two pages
  // together, the second brings back the first page.
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(text(1) + text(2), "A secret on page 2A secret on page 3") << "one step for Undo";
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(text(0), "A secret on page 1");
  redact.reject();
}

// A title that has the word, too, makes it a change of the document as a whole.
TEST_F(Find, WhatIsRedactedIsCoveredAtOnce) {
  PdfBuilder pdf = PdfBuilder::Page("BT /F 40 Tf 10 40 Td (Okafor) Tj ET",
                                    "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>");
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/Outlines 5 0 R>>");
  // The outline and its one bookmark become objects 5 and 6, which the new catalog and the two
  // entries refer to by number.
  pdf.Add("<</First 6 0 R/Last 6 0 R/Count 1>>");
  pdf.Add("<</Title(Okafor price)/Parent 5 0 R/Dest[3 0 R/Fit]>>");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("covered.pdf", pdf.File()))));
  // The letters stand on 40 at a size of 40 and reach up to about 69. A point at 72 is above them
  // but still within the redaction box, so it is white before and darker after.
  const auto covered = [&] {  // around the letters, where only the box is
    const QRect place = view().PageRectToClient(0, {14, 72, 1, 1});
    return view().viewport()->grab().toImage().pixelColor(place.center()).lightness() < 250;
  };
  // Time for the page to be drawn first. The check that follows shows that the spot really is
  // white, without which the last expectation would prove nothing.
  QTest::qWait(200);
  ASSERT_FALSE(covered());
  ASSERT_TRUE(run(Cmd::FindAndRedactText));
  auto& redact = dialog<CFindRedactDialog>();
  redact.findChild<QComboBox*>("text")->setEditText("Okafor");
  click(redact, "all");
  redact.reject();
  // The view may draw later than the command returns, so the spot is looked at repeatedly for up
  // to 2 seconds.
  EXPECT_TRUE(QTest::qWaitFor(covered, 2000));
}

TEST_F(Find, MarkedTextAndDrawnAreasAreRedacted) {
  openPages();
  ASSERT_TRUE(run(Cmd::TextEditTool));
  EXPECT_FALSE(CommandRouter::get().IsEnabled(Cmd::RedactText)) << "nothing is marked";
  const auto at = [&](double x, double y) { return view().DocToClient(view().column().FromPage(0, {x, y}).toPoint()); };
  QTest::mouseDClick(view().viewport(), Qt::LeftButton, {}, at(30, 73));
  ASSERT_TRUE(run(Cmd::RedactText));
  EXPECT_EQ(text(0), "A on page 1");

  // The area spans x 55 to 115 and y 60 to 90, where "page" stands in the line at 70. Text below
  // an area is taken out of the page, not merely painted over.
  mark(RedactTool::kNumber, QRectF(55, 60, 60, 30));
  EXPECT_EQ(text(0).find("page"), std::string::npos);
  // Takes back the drawn area alone; the word redacted before it stays away.
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(text(0), "A on page 1");
}

TEST_F(Find, CommentsBookmarksAndLinksAreSearchedAndChanged) {
  PdfBuilder pdf = PdfBuilder::Page("");
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/Outlines 7 0 R>>");
  // The annotations are objects 5 and 6 and the outline 7 and 8. Their order in Annots is what the
  // indexes 0 and 1 below rely on.
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Annots[5 0 R 6 0 R]>>");
  pdf.Add("<</Type/Annot/Subtype/Text/Rect[10 10 30 30]/Contents(Ask the old firm)/RC(<p>old</p>)>>");
  pdf.Add("<</Type/Annot/Subtype/Link/Rect[50 10 90 30]/A<</S/URI/URI(http://example.com/the%20old%20firm)>>>>");
  pdf.Add("<</First 8 0 R/Last 8 0 R/Count 1>>");
  pdf.Add("<</Title(The old place)/Parent 7 0 R/Dest[3 0 R/Fit]>>");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("others.pdf", pdf.File()))));
  const struct {
    int command;
    const char* found;
    const char* replaced;
  } cases[] = {
      {Cmd::FindInComments, "Ask the old firm", "Replaced 1 occurrences in comments"},
      {Cmd::FindReplace, "The old place", "Replaced 1 occurrences in bookmarks"},
      {Cmd::FindHyperlinks, "http://example.com/the old firm", "Replaced 1 occurrences in links"},
  };
  for (const auto& [command, found, replaced] : cases) {
    ASSERT_TRUE(run(command));
    QDialog* dialog = nullptr;
    // Each kind of search may have its own dialog of this one type, and the hidden ones remain
    // children of the frame. The visible one is therefore the one the command has just opened.
    for (auto* each : frame().findChildren<CFindOtherDialog*>()) dialog = each->isVisible() ? each : dialog;
    ASSERT_TRUE(dialog) << command;
    dialog->findChild<QComboBox*>("text")->setEditText("old");
    dialog->findChild<QComboBox*>("replacement")->setEditText("new");
    click(*dialog, "next");
    // The status shows the whole text that holds the match. A link is shown and searched with its
    // escapes resolved, so %20 appears as a blank.
    EXPECT_EQ(status(*dialog), found);
    click(*dialog, "replaceAll");
    EXPECT_EQ(status(*dialog), replaced);
    dialog->reject();
  }
  DKDoc* doc = document().GetDKDoc();
  const DKDict* note = dkPageGetAnnot(dkDocGetPage(doc, 0), 0);
  EXPECT_EQ(istrtoUTF8(dkAnnotGetContents(note)), "Ask the new firm");
  // The formatted version of a comment repeats its words. It has to go when the plain contents
  // change, or a reader that prefers it would still show "old".
  EXPECT_EQ(dkDictFind(note, DKN.RC), nullptr);
  // The blanks of the shown form are escaped again when the link is written.
  EXPECT_EQ(dkDictReadLink(doc, dkPageGetAnnot(dkDocGetPage(doc, 0), 1)).target, "http://example.com/the%20new%20firm");
  EXPECT_EQ(istrtoUTF8(dkDocGetBookmarks(doc).at(0).title), "The new place");

  ASSERT_TRUE(run(Cmd::FindHyperlinks));
  QDialog* dialog = nullptr;
  for (auto* each : frame().findChildren<CFindOtherDialog*>()) dialog = each->isVisible() ? each : dialog;
  click(*dialog, "regex");
  // An open bracket without its end can't be compiled, and the dialog says so in place of
  // searching.
  dialog->findChild<QComboBox*>("text")->setEditText("(");
  click(*dialog, "next");
  EXPECT_EQ(status(*dialog), "This is no regular expression.");
  // The group takes the word before ".com", here "example", and the rest of the pattern takes the
  // path with it. \1 puts that word into the new target, so nothing of the old path is left.
  dialog->findChild<QComboBox*>("text")->setEditText("http://(\\w+)\\.com/.*");
  dialog->findChild<QComboBox*>("replacement")->setEditText("https://\\1.org/");
  click(*dialog, "replaceAll");
  EXPECT_EQ(dkDictReadLink(doc, dkPageGetAnnot(dkDocGetPage(doc, 0), 1)).target, "https://example.org/");
  dialog->reject();
}

TEST_F(Find, FilesAreChangedIntoAFolderAndTheOthersStay) {
  const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
  const auto file = [&](const char* words) {
    return PdfBuilder::Page("BT /F 10 Tf 10 70 Td (" + std::string(words) + ") Tj ET", fonts).File();
  };
  // Two source folders hold files of the same name, and two empty ones take the results and the
  // failures.
  const QString root = QString::fromStdString(folder().file("batch"));
  for (const char* each : {"one", "two", "out", "bad"}) ASSERT_TRUE(QDir().mkpath(root + u'/' + each));
  const auto write = [&](const char* name, const std::string& bytes) {
    QFile out(root + u'/' + name);
    ASSERT_TRUE(out.open(QIODevice::WriteOnly));
    out.write(bytes.data(), static_cast<qint64>(bytes.size()));
  };
  write("one/a.pdf", file("old paper"));
  write("two/a.pdf", file("Old trail, old"));
  write("two/b.pdf", file("nothing"));
  write("two/c.pdf", "no document");
  ASSERT_TRUE(run(Cmd::FindInFiles));
  auto& files = dialog<CFindFilesDialog>();
  // one/a.pdf is given by itself and again through its folder. It is listed once, which makes 4
  // files and not 5.
  files.AddFiles({root + "/one/a.pdf", root + "/one", root + "/two"});
  auto* list = files.findChild<QTreeWidget*>("files");
  ASSERT_EQ(list->topLevelItemCount(), 4) << "none comes twice";
  files.findChild<QComboBox*>("text")->setEditText("old");
  files.findChild<QComboBox*>("replacement")->setEditText("new");
  // "old paper" has one match and "Old trail, old" two, for case doesn't count. Three files can be
  // read, and the one that is no document is skipped, not failed.
  const QString counts = "Matches: 3. Files processed: 3, skipped: 1, failed: 0, unprocessed: 0";
  // The unreadable file brings up a question. After No the run still ends with nothing
  // unprocessed.
  answering({press(QMessageBox::No)}, [&] { click(files, "findAll"); });
  EXPECT_EQ(status(files), counts);
  // With errors ignored, the replacing run below needs an answer for its setup dialog alone and
  // none for the broken file.
  files.findChild<QAbstractButton*>("ignoreErrors")->click();
  auto* results = frame().GetPane(Cmd::FindResults)->findChild<QTreeWidget*>();
  EXPECT_EQ(results->topLevelItemCount(), 3);

  const auto choose = [&](QDialog& setup) {
    for (const char* box : {"processed", "errors"}) setup.findChild<QAbstractButton*>(box)->click();
    setup.findChild<QLineEdit*>("processedFolder")->setText(root + "/out");
    setup.findChild<QLineEdit*>("errorFolder")->setText(root + "/bad");
    setup.accept();
  };
  answering({choose}, [&] { click(files, "replaceAll"); });
  EXPECT_EQ(status(files), counts);
  // Both files named a.pdf go to one folder, so the second gets a number instead of overwriting
  // the first. b.pdf is there as well, although it had no match.
  EXPECT_EQ(QDir(root + "/out").entryList(QDir::Files), (QStringList{"a 2.pdf", "a.pdf", "b.pdf"}));
  EXPECT_EQ(QDir(root + "/bad").entryList(QDir::Files), QStringList{"c.pdf"});
  ASSERT_TRUE(frame().OpenFile(root + "/out/a 2.pdf"));
  // The numbered file is the one from the second folder. A capital in the match is kept in the new
  // word: "Old" becomes "New" and "old" becomes "new".
  EXPECT_EQ(text(0), "New trail, new");
  ASSERT_TRUE(frame().OpenFile(root + "/two/a.pdf"));
  // The source is opened again to show that the changes went into the copy only.
  EXPECT_EQ(text(0), "Old trail, old");
  files.reject();
}
