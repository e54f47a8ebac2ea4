// Pages that are translated in the window.
#include <QAbstractButton>
#include <QCheckBox>
#include <QComboBox>
#include <QLineEdit>
#include <QPushButton>
#include <QToolTip>

#include "commandnames.h"
#include "corvan2/page/vnkpagetext.h"
#include "dkd/document/dkpage.h"
#include "editor/translate/onlinedialogs.h"
#include "global/vnkfile.h"
#include "platform/profile.h"
#include "tests/support/drawnpage.h"
#include "tests/support/pdfbuilder.h"
#include "tests/windows/editorwindow.h"

namespace {

// Runs the commands for translations on small pages that the tests write themselves. open() writes
// a file into the folder of the test and opens it, text() then tells which words the first page
// has, and look() makes a drawing, so that two states can be compared. answering() gets the
// answers to the dialogs in the order in which they open, and runs the command that opens them.
// Undo is checked too: a translation is one step and leaves nothing behind when it is taken back.
class TranslateWindow : public EditorWindow {
 protected:
  void open(const char* content) {
    const std::string path = folder().file("translate.pdf");
    const PdfBuilder pdf = PdfBuilder::Page(content, "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>");
    ASSERT_EQ(vnkWriteFile(path, pdf.File()), 0);
    ASSERT_TRUE(document().OnOpenDocument(QString::fromStdString(path)));
  }
  DrawnPage look() { return DrawnPage(document().GetDKDoc(), 2); }
  std::string text() { return istrtoUTF8(vnkPageGetText(dkDocGetPage(document().GetDKDoc(), 0)).text); }
};

}  // namespace

TEST_F(TranslateWindow, ReturnTranslatesAndUndoTakesItBack) {
  open("BT /F 10 Tf 10 80 Td (We are in the red house and it is very good.) Tj ET");
  const std::string before = text();
  const DrawnPage shown = look();
  // Nothing is chosen here: for an English text Spanish has to be proposed already.
  const auto takeSpanish = [](QDialog& dialog) {
    EXPECT_EQ(dialog.findChild<QComboBox*>()->currentText(), "Spanish - español") << "the text is English";
    dialog.accept();
  };
  answering({takeSpanish}, [&] { EXPECT_TRUE(run(Cmd::AutoTranslate)); });
  EXPECT_NE(text().find("la casa roja"), std::string::npos) << text();
  // (30, 82) is within the letters that begin at (10, 80). ShowTip() takes a place in the window,
  // so the point passes through page space and the column of pages first. The tip has to show the
  // words from before the translation.
  const Point place = dkPointTransform({30, 82}, dkPageGetMatrix(view().GetCurrentDKPage()));
  EXPECT_TRUE(view().ShowTip(view().DocToClient(view().column().FromPage(0, {place.x, place.y}).toPoint())));
  EXPECT_TRUE(QToolTip::text().contains("in the red house")) << QToolTip::text().toStdString();
  EXPECT_EQ(document().GetUndoName(), "Translate Page");
  document().Undo();
  EXPECT_EQ(text(), before);
  EXPECT_EQ(look().Difference(shown), 0);
  EXPECT_FALSE(document().CanUndo());
}

TEST_F(TranslateWindow, NoOtherWordsAreMarkedAfterwards) {
  open("BT /F 10 Tf 10 80 Td (We are in the red house and it is very good.) Tj ET");
  view().SetToolMode(CTalvekSevoView::TextTool);
  // Five letters are marked from a caret inside the old words. Those are gone after the
  // translation, so the count must fall to 0, while typing goes on.
  document().setSelection({.page = 0, .typing = true, .caret = {60, 82}, .marked = 5});
  QCoreApplication::processEvents();
  ASSERT_EQ(document().getSelection().marked, 5);
  answering({[](QDialog& dialog) { dialog.accept(); }}, [&] { EXPECT_TRUE(run(Cmd::AutoTranslate)); });
  QCoreApplication::processEvents();
  EXPECT_TRUE(document().getSelection().typing);
  EXPECT_EQ(document().getSelection().marked, 0);
}

TEST_F(TranslateWindow, APageWithoutTextIsntAskedForALanguage) {
  open("0 0 50 50 re f");
  const auto refuse = [](QDialog& dialog) {
    // A dialog for the language would not pass this cast and would throw.
    EXPECT_TRUE(dynamic_cast<QMessageBox&>(dialog).text().startsWith("There is no editable text on this page."));
    press(QMessageBox::No)(dialog);
  };
  answering({refuse}, [&] { run(Cmd::AutoTranslate); });  // it offers to recognise some
}

TEST_F(TranslateWindow, AFileForATranslatorComesBack) {
  open("BT /F 10 Tf 10 80 Td (We are in the red house.) Tj 0 -30 Td (It is very good.) Tj ET");
  const QString file = QString::fromStdString(folder().file("text.xml"));
  const DrawnPage shown = look();
  answering({[](QDialog& dialog) { dialog.accept(); }, chooseFile(file)},
            [&] { EXPECT_TRUE(run(Cmd::ExportTranslation)); });
  EXPECT_FALSE(document().IsModified());
  // Hides the method of that name, so the text of the page is this->text() below.
  std::string text;
  ASSERT_EQ(vnkReadFile(file.toStdString(), text), 0);
  const std::size_t at = text.find("red house");
  ASSERT_NE(at, std::string::npos) << text;
  // 9 is the length of "red house". The tags are markup of the file and must not turn up as words
  // on the page.
  text.replace(at, 9, "<em>blue</em> house");
  ASSERT_EQ(vnkWriteFile(file.toStdString(), text), 0);
  const auto import = [&](QDialog& dialog) {
    dialog.findChild<QLineEdit*>("file")->setText(file);
    dialog.accept();
  };
  answering({import}, [&] { EXPECT_TRUE(run(Cmd::ImportTranslation)); });
  EXPECT_NE(this->text().find("We are in the blue house."), std::string::npos) << this->text();
  document().Undo();
  EXPECT_FALSE(document().CanUndo());

  // The string still holds the first change, so only the 4 letters between the tags are replaced.
  // The page has its own words again by now.
  text.replace(text.find("blue"), 4, "белом");
  ASSERT_EQ(vnkWriteFile(file.toStdString(), text), 0);
  // Helvetica has no Cyrillic letters, so a second dialog asks for another font. The choice has to
  // belong to the step of the import.
  const auto chooseFont = [](QDialog& dialog) {
    dialog.findChild<QComboBox*>("substitute")->setEditText("DejaVu Sans");
    dialog.findChild<QPushButton*>("change")->click();
  };
  answering({import, chooseFont}, [&] { EXPECT_TRUE(run(Cmd::ImportTranslation)); });
  EXPECT_NE(this->text().find("We are in the белом house."), std::string::npos) << this->text();
  document().Undo();
  EXPECT_FALSE(document().CanUndo()) << "the font was chosen for this text";
  EXPECT_NE(this->text().find("We are in the red house."), std::string::npos) << this->text();
  EXPECT_EQ(look().Difference(shown), 0);
  EXPECT_FALSE(document().IsModified());
}

TEST_F(TranslateWindow, ADocumentRemembersHowItsTranslationWasFitted) {
  open("BT /F 10 Tf 10 80 Td (We are in the red house.) Tj ET");
  const QString file = QString::fromStdString(folder().file("fitted.xml"));
  answering({[](QDialog& dialog) { dialog.accept(); }, chooseFile(file)},
            [&] { EXPECT_TRUE(run(Cmd::ExportTranslation)); });
  std::string text;
  ASSERT_EQ(vnkReadFile(file.toStdString(), text), 0);
  text.replace(text.find("red"), 3, "blue");
  ASSERT_EQ(vnkWriteFile(file.toStdString(), text), 0);
  const auto import = [&](QDialog& dialog) {
    dialog.findChild<QLineEdit*>("file")->setText(file);
    dialog.findChild<QAbstractButton*>("fitting")->click();
    dialog.accept();
  };
  // Makes the answer for the dialog behind the fitting button. It hides look() of the class, and
  // the lambda copies both flags because it runs when they are gone.
  const auto look = [](bool leading, bool change) {
    return [=](QDialog& dialog) {
      auto* box = dialog.findChild<QAbstractButton*>("shrinkLeading");
      EXPECT_EQ(box->isChecked(), leading);
      if (change) box->click();
      change ? dialog.accept() : dialog.reject();
    };
  };
  // The box starts checked, is switched off and accepted, and the document must keep that.
  answering({import, look(true, true)}, [&] { EXPECT_TRUE(run(Cmd::ImportTranslation)); });
  EXPECT_NE(this->text().find("blue house"), std::string::npos) << this->text();
  // Without this the unchecked box could come from the profile instead of the document.
  profile().remove("CGalleyFittingSimple");  // on another computer
  const auto cancel = [](QDialog& dialog) {
    dialog.findChild<QAbstractButton*>("fitting")->click();
    dialog.reject();
  };
  answering({cancel, look(false, false)}, [&] { EXPECT_TRUE(run(Cmd::ImportTranslation)); });
}

TEST_F(TranslateWindow, NoTextIsSentToBeTranslatedIntoItsOwnLanguage) {
  std::vector<OnlineLanguage> languages;
  for (const char* code : {"de", "en-GB", "es"}) {
    OnlineLanguage& each = languages.emplace_back();
    each.displayName = each.code = code;
  }
  // The target is the first language that the text isn't in: de for English, en-GB for German. A
  // bare en finds en-GB, and with no language given the source stays empty.
  for (const auto& [textIn, from, to] :
       {std::tuple("", "", "de"), std::tuple("en", "en-GB", "de"), std::tuple("de", "de", "en-GB")}) {
    const DovraOnlineExport dialog(languages, OnlineService("localhost"), textIn, nullptr);
    EXPECT_EQ(dialog.findChild<QComboBox*>("from")->currentText().toStdString(), from);
    EXPECT_EQ(dialog.findChild<QComboBox*>("to")->currentText().toStdString(), to);
  }
}

TEST_F(TranslateWindow, ADocumentBecomesAnotherOne) {
  open("BT /F 10 Tf 10 80 Td (We are in the red house and it is very good.) Tj ET");
  const QString file = QString::fromStdString(folder().file("translated.pdf"));
  const auto choose = [](QDialog& dialog) {
    auto* list = dialog.findChild<QComboBox*>("language");
    // findText() gives -1 for an unknown entry, which would leave no language chosen.
    list->setCurrentIndex(list->findText("Spanish - español"));
    dialog.findChild<QCheckBox*>("beside")->click();
    dialog.accept();
  };
  answering({choose, chooseFile(file)}, [&] { EXPECT_TRUE(run(Cmd::TranslateDocument)); });
  // The window has gone over to the new file, and as "beside" was clicked its page holds both
  // languages.
  EXPECT_EQ(document().GetPathName(), file);
  EXPECT_NE(text().find("la casa roja"), std::string::npos) << text();
  EXPECT_NE(text().find("the red house"), std::string::npos) << text();
}

TEST_F(TranslateWindow, LoginBeginsWithWhatIsMissing) {
  // A stored name leaves only the password missing, so the focus is there, and the button stays
  // off until both are given.
  for (const auto& [user, first] : {std::pair("", "user"), std::pair("me@example.com", "password")}) {
    profile().setValue("GeneralInfo/DovraUserName", user);
    DovraOnlineLogin dialog("localhost", nullptr);
    dialog.show();
    ASSERT_TRUE(dialog.focusWidget());
    EXPECT_EQ(dialog.focusWidget()->objectName().toStdString(), first);
    const auto* login = dialog.findChild<QPushButton*>("ok");
    EXPECT_FALSE(login->isEnabled());
    dialog.findChild<QLineEdit*>("user")->setText("me");
    dialog.findChild<QLineEdit*>("password")->setText("secret");
    EXPECT_TRUE(login->isEnabled());
  }
}

// The zoom was fitted to the first page, and people have scrolled on since.
TEST_F(TranslateWindow, UndoShowsWhatWasSeenBefore) {
  ASSERT_TRUE(document().OnOpenDocument(QString::fromStdString(pagesFile("wide.pdf", 5))));
  view().SetZoom(0, CTalvekSevoView::FitWidth);
  view().SetScrollPosition({0, view().column().page(3).top() + 20});
  const QPoint scroll = view().GetScrollPosition();
  const double zoom = view().GetZoomScale();
  ASSERT_GT(scroll.y(), 0);
  // The change covers pages 0 to 4, and the window is on page 3. An Undo that went to the first
  // changed page, or fitted the zoom to it, would move the view.
  ASSERT_TRUE(document().Edit("Import Translation", 0, {DocChange::Text, 0, 4}, [&] {
    for (int i = 0; i < 5; ++i) dkPageSetChanged(dkDocGetPage(document().GetDKDoc(), i));
    return 0;
  }));
  document().Undo();
  EXPECT_EQ(view().GetScrollPosition(), scroll);
  EXPECT_EQ(view().GetZoomScale(), zoom);
}
