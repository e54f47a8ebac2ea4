// The ways on which people come to forms that no other test opens: through a command, and the buttons behind it.
#include <QComboBox>
#include <QDialogButtonBox>
#include <QDir>
#include <QFileDialog>
#include <QLineEdit>
#include <QListWidget>
#include <QMenu>
#include <QPointer>
#include <QPushButton>
#include <QTest>
#include <QTimer>

#include "commandnames.h"
#include "dkd/form/dkannot.h"
#include "platform/dialog.h"
#include "sevo/shell/wishes.h"
#include "tests/support/pdfbuilder.h"
#include "tests/windows/editorwindow.h"
#include "utils/appservices.h"

namespace {

// Presses its way through dialogs. A timer looks for open ones every few milliseconds, presses the
// buttons that lead to further ones and closes them again. A test therefore just runs commands and
// then compares the names of the forms that were shown. The timer has to do it, because a modal
// dialog does not return to the test before it is closed.
class Ways : public EditorWindow {
 protected:
  void SetUp() override {
    EditorWindow::SetUp();
    frame().show();
    PdfBuilder pdf = PdfBuilder::Page("0 0 1 rg 20 20 40 40 re B BT /F 10 Tf 10 70 Td (Above) Tj ET",
                                      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>");
    // PdfBuilder::Page made the page as object 3 and its contents as 4. The page is replaced to
    // give it a link and a note, and so has to name its contents and font again.
    pdf.Replace(3,
                "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont"
                "/Helvetica>>>>>>/Annots[<</Type/Annot/Subtype/Link/Rect[5 5 15 15]/A<</S/URI/URI(https://a.org)>>>>"
                "<</Type/Annot/Subtype/Text/Rect[180 5 195 20]/Contents(Note)>>]>>");
    pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/Threads[5 0 R]>>");
    // These become objects 5 and 6, an article with a single bead. The bead is its own next and
    // previous one, as the beads of an article form a ring.
    pdf.Add("<</Type/Thread/F 6 0 R/I<</Title(News)>>>>");
    pdf.Add("<</Type/Bead/T 5 0 R/N 6 0 R/V 6 0 R/P 3 0 R/R[5 60 100 90]>>");
    path_ = QString::fromStdString(folder().write("ways.pdf", pdf.File()));
    folder_ = QString::fromStdString(folder().file("ways"));
    // The folder has to exist, since it is handed to the file dialogs that ask for one.
    QDir().mkpath(folder_);
    look();
  }

  // Closes each dialog, but presses the buttons that lead on first.
  void look() {
    // Set again before anything else. A button pressed below may open a modal dialog and return
    // only when that is closed, and it is the next call, running inside this one, that closes it.
    // The timer belongs to looks_, so it ends with the fixture.
    QTimer::singleShot(3, &looks_, [this] { look(); });
    QWidget* window = QApplication::activeModalWidget();
    // Dialogs that are not modal are found among the top-level windows, and only until they have
    // been seen once. A modal one goes first, as it blocks the others.
    for (QWidget* each : QApplication::topLevelWidgets()) {
      if (!window && each->isVisible() && dynamic_cast<CDialog*>(each) && !each->property(kSeen).toBool())
        window = each;
    }
    auto* dialog = qobject_cast<QDialog*>(window);
    // A dialog in inside_ is still having its buttons pressed by an outer call, and closing it
    // here would take it away from that call.
    if (!dialog || !dialog->isVisible() || inside_.contains(dialog)) return;
    // A pressed button may close and delete the dialog. The pointer then becomes null, and it is
    // asked before each further use.
    const QPointer<QDialog> alive(dialog);
    if (auto* files = qobject_cast<QFileDialog*>(dialog)) {
      // Dialogs for saving are turned down. So is one for opening that comes up a second time,
      // which means that accepting it did not close it; without this it would be filled in for
      // ever.
      if (files->acceptMode() != QFileDialog::AcceptOpen || files->property(kSeen).toBool()) return dialog->reject();
      files->setProperty(kSeen, true);
      const bool folders = files->fileMode() == QFileDialog::Directory;
      // The name belongs to the line edit of Qt's own file dialog, so this needs that one and not
      // the dialog of the system.
      files->findChild<QLineEdit*>("fileNameEdit")->setText(folders ? folder_ : path_);
      return dialog->accept();
    }
    inside_ << dialog;
    // Worked out before the dialog is marked as seen. BatesFiles is accepted the first time
    // because the way leads on behind it, and the others are rejected.
    const bool goesOn = !dialog->property(kSeen).toBool() && dialog->objectName() == u"BatesFiles";
    if (!dialog->property(kSeen).toBool()) pressAll(*dialog, alive);
    if (alive) alive->setProperty(kSeen, true);
    inside_.removeAll(dialog);
    if (alive) goesOn ? alive->accept() : alive->reject();
  }
  // A button in a button box would end the dialog before the rest of its buttons had their turn.
  static bool isClosing(const QPushButton& button) {
    return qobject_cast<const QDialogButtonBox*>(button.parentWidget());
  }
  // Goes through the pages of a property sheet, on each through the choices of a visible "action"
  // box, and for each choice through the buttons. Where there is no list or no such box, that loop
  // runs once.
  void pressAll(QDialog& dialog, const QPointer<QDialog>& alive) {
    auto* titles = dynamic_cast<CPropertySheet*>(&dialog) ? dialog.findChild<QListWidget*>() : nullptr;
    for (int page = 0; alive && page < (titles ? titles->count() : 1); ++page) {
      if (titles) titles->setCurrentRow(page);
      auto* action = dialog.findChild<QComboBox*>("action");
      const bool asks = action && action->isVisible();
      for (int choice = 0; alive && choice < (asks ? action->count() : 1); ++choice) {
        if (asks) action->setCurrentIndex(choice);
        // Qt sends activated only when the user picks an entry, so setting the index is not enough
        // for whoever listens to it.
        if (asks) Q_EMIT action->activated(choice);
        const QList<QPushButton*> found = dialog.findChildren<QPushButton*>();
        // Held as guarded pointers, because a click may delete buttons further down the list.
        for (const QPointer<QPushButton>& button : QList<QPointer<QPushButton>>(found.begin(), found.end())) {
          // A button leads on if its text has "..." in it or begins with '#'. In HeaderFooter any
          // button counts.
          const bool leads = button && (button->text().contains("...") || button->text().startsWith('#') ||
                                        dialog.objectName() == u"HeaderFooter");
          if (leads && button->isVisible() && button->isEnabled() && !isClosing(*button)) button->click();
          // What can be said of a token that was just put there.
          auto* options = alive ? alive->findChild<QPushButton*>("options") : nullptr;
          if (options && options->isVisible() && options->isEnabled()) options->click();
        }
      }
    }
  }
  // Begins a way on a fresh copy of the file. The document before no longer counts as modified, so
  // what the last way changed does not matter. A failed ASSERT leaves this function, but not the
  // test that called it.
  void open(int tool) {
    if (document().GetDKDoc()) dkDocSetUnmodified(document().GetDKDoc());
    ASSERT_TRUE(frame().OpenFile(path_));
    view().SetZoom(2, CTalvekSevoView::Custom);
    view().SetToolMode(tool);
    QTest::qWait(30);
  }
  // Gives the place of a page point in the viewport, with y counted from the bottom of the page.
  QPoint at(double x, double y) { return view().PageRectToClient(0, {x, y, 0, 0}).topLeft(); }
  // Moves by way of the middle, so that there is a movement before the last one. With both ends
  // the same it is a click, which is how the notes are placed below.
  void drag(QPoint from, QPoint to) {
    QTest::mousePress(view().viewport(), Qt::LeftButton, {}, from);
    QTest::mouseMove(view().viewport(), (from + to) / 2);
    QTest::mouseMove(view().viewport(), to);
    QTest::mouseRelease(view().viewport(), Qt::LeftButton, {}, to);
    QTest::qWait(30);
  }
  void expectShown(std::initializer_list<const char*> forms) {
    for (const char* form : forms) EXPECT_TRUE(shownForms().contains(form)) << form;
  }

  QString path_, folder_;

 private:
  // The mark is a property of the dialog itself and so goes away with it. A new dialog at the same
  // address is not mistaken for one that was seen.
  static constexpr char kSeen[] = "seen";
  QObject looks_;
  QList<const QWidget*> inside_;
};

}  // namespace

TEST_F(Ways, LeadThroughCommandsAndTheirButtons) {
  constexpr struct {
    int command, tool;
  } kWays[] = {{Cmd::PageAndBatesNumbersHeadersFooters, CTalvekSevoView::HandTool},
               {Cmd::ExportArticles, CTalvekSevoView::HandTool},
               {Cmd::ReplacePages, CTalvekSevoView::HandTool},
               {Cmd::FindAndReplace, CTalvekSevoView::TextTool},
               {Cmd::LineWidthCustom, CTalvekSevoView::ObjectTool},
               {Cmd::FontSize, CTalvekSevoView::TextTool},
               {Cmd::InsertPageNumber, CTalvekSevoView::TextTool},
               {Cmd::FindHyperlinks, CTalvekSevoView::HandTool},
               {Cmd::FindReplace, CTalvekSevoView::HandTool}};
  for (const auto& way : kWays) {
    open(way.tool);
    // The text stands on y = 70 from x = 10 in size 10, so (15, 74) is within its first letters.
    // The click puts the caret there for the commands that need one.
    if (way.tool == CTalvekSevoView::TextTool) QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, at(15, 74));
    run(Cmd::SelectAll);
    EXPECT_TRUE(run(way.command)) << way.command;
    // Dialogs that are not modal are still open when run returns. This gives the timer time to go
    // through them.
    QTest::qWait(100);
  }
  expectShown({"HeaderFooter", "HeaderFont", "HeaderMargins", "FilePageRange", "PageNumberOptions", "DateOptions",
               "ColourPicker", "ExportArticles", "ReplacePage", "FindFormat", "LineWidth", "FontSize",
               "InsertPageNumber", "FindLinks", "FindOther"});
}

TEST_F(Ways, LeadFromFieldsToTheirProperties) {
  open(CTalvekSevoView::HandTool);
  // Counts through the numbers of the commands, so the tools for fields have to follow one another
  // without a gap.
  for (int field = Cmd::TextFieldTool; field <= Cmd::ListBoxTool; ++field) {
    ASSERT_TRUE(run(field));
    // Fields are 20 points wide with 10 between them: the first goes from 10 to 30, the second
    // from 40 to 60. None covers another.
    const double left = 10 + 30 * (field - Cmd::TextFieldTool);
    drag(at(left, 80), at(left + 20, 60));
    EXPECT_TRUE(run(Cmd::Properties)) << field;
  }
  expectShown({"FieldLabel", "FieldMark", "ResetOptions", "SubmitOptions"});
}

TEST_F(Ways, LeadFromCommentsToTheirProperties) {
  // Without a name, placing the first note has to ask for one. The name is set afterwards, before
  // the other comments are made.
  setUserName({});
  open(CTalvekSevoView::HandTool);
  ASSERT_TRUE(run(Cmd::StickyNoteTool));
  drag(at(150, 80), at(150, 80));
  expectShown({"UserName"});
  setUserName("Ada");
  ASSERT_TRUE(run(Cmd::NoteRectangleTool));
  drag(at(120, 80), at(180, 40));
  // Runs on the rectangle just drawn. The same command follows for the note and the underlining,
  // and together they have to bring up the three forms checked at the end.
  EXPECT_TRUE(run(4));
  ASSERT_TRUE(run(Cmd::StickyNoteTool));
  drag(at(100, 30), at(100, 30));
  view().SetToolMode(CTalvekSevoView::HandTool);
  // A point to the right of where the note was put and a point below, so the click has to land on
  // the note.
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, at(101, 29));
  EXPECT_TRUE(run(4));
  view().SetToolMode(CTalvekSevoView::TextTool);
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, at(15, 74));
  run(Cmd::SelectAll);
  ASSERT_TRUE(run(Cmd::UnderlineAsComment));
  view().SetToolMode(CTalvekSevoView::HandTool);
  // The comment is picked by a click on the text it underlines, now with the hand, as the text
  // tool would set the caret.
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, at(20, 73));
  EXPECT_TRUE(run(4));
  expectShown({"NoteProperties", "ShapeProperties", "HighlightProperties"});
}

TEST_F(Ways, LeadFromTabStopsToTheirOptions) {
  open(CTalvekSevoView::TextTool);
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, at(15, 74));
  QTest::qWait(300);
  // The ruler is found by its place, in the top pixels of the view above the middle of the
  // viewport. It is looked for after a wait, so that it can appear once the caret is in the text.
  QWidget* ruler = view().childAt(view().viewport()->geometry().center().x(), 5);
  ASSERT_TRUE(ruler);
  // Page x = 24 is taken over the screen into the ruler's own coordinates. Both clicks use this
  // place, so the right one meets the tab stop that the first has set.
  const QPoint place(ruler->mapFromGlobal(view().viewport()->mapToGlobal(at(24, 0))).x(), 12);
  QTest::mouseClick(ruler, Qt::LeftButton, Qt::ShiftModifier, place);
  QTest::qWait(300);
  // Set before the right click, because the menu keeps that click from returning until an entry is
  // picked. The last entry leads to the options, which look() then closes.
  QTimer::singleShot(200, &view(), [] {
    auto* menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
    ASSERT_TRUE(menu);
    QTest::mouseClick(menu, Qt::LeftButton, {}, menu->actionGeometry(menu->actions().constLast()).center());
  });
  QTest::mouseClick(ruler, Qt::RightButton, {}, place);
  expectShown({"TabOptions"});
}
