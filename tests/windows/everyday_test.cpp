// Everyday jobs from end to end, with the keys and the mouse as the desktop sends them, in a window that stands on the
// second screen. Every dialog has to open inside the window and beside what it is about, and every control needs a name
// of its own. With DOVRA_PICTURES=FOLDER the tests keep pictures of what people see.
#include <QAccessible>
#include <QClipboard>
#include <QComboBox>
#include <QDoubleSpinBox>
#include <QElapsedTimer>
#include <QLabel>
#include <QLineEdit>
#include <QListView>
#include <QPainter>
#include <QTest>
#include <QTimer>
#include <QToolBar>
#include <QToolButton>
#include <QTreeWidget>

#include "commandnames.h"
#include "corvan2/page/vnkpagetext.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkbookmark.h"
#include "dkd/security/dkprotection.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpagetext.h"
#include "platform/busy.h"
#include "platform/dialog.h"
#include "platform/profile.h"
#include "sevo/shell/statusbar.h"
#include "tests/support/pdfbuilder.h"
#include "tests/windows/editorwindow.h"

namespace {

constexpr QSize kWindow(1180, 860);
constexpr int kPages = 69, kRoman = 6;  // the pages 1 to 6 are numbered in Roman figures

// A book: each page has a heading, a paragraph and a blue square.
std::string book() {
  // Objects are numbered as they are added: 1 is the catalog, 2 the page tree, 3 the font
  // resources. The tree stays empty until its kids are known, and is filled in at the end.
  PdfBuilder pdf;
  // The labels run from i to vi for the indexes 0 to 5 and start again at 1 from index 6, so the
  // page with index 15 is labelled "10" though its heading says "Chapter 16".
  pdf.Add("<</Type/Catalog/Pages 2 0 R/PageLabels<</Nums[0<</S/r>>6<</S/D>>]>>>>");
  pdf.Add("");
  pdf.Add("<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>");
  std::string kids;
  for (int i = 0; i < kPages; ++i) {
    // The heading's baseline is at 430, the paragraph begins 40 lower at 390, and the square
    // covers 150 to 230 in both directions. The tests below aim at these places.
    const int number = pdf.AddStream(
        "", "BT /F 20 Tf 50 430 Td (Chapter " + std::to_string(i + 1) +
                ") Tj /F 11 Tf 14 TL 0 -40 Td (A paragraph that has been set in lines, and goes) Tj T* (on until it "
                "ends here.) Tj ET 0 0.3 0.8 rg 150 150 80 80 re f");
    const int page = pdf.Add("<</Type/Page/Parent 2 0 R/Resources 3 0 R/Contents " + std::to_string(number) + " 0 R>>");
    kids += std::to_string(page) + " 0 R ";
  }
  pdf.Replace(2, "<</Type/Pages/MediaBox[0 0 400 500]/Count " + std::to_string(kPages) + "/Kids[" + kids + "]>>");
  return pdf.File();
}

class Everyday : public EditorWindow {
 protected:
  void SetUp() override {
    start({});
    if (qgetenv("DOVRA_LOOKS") == "dark") applyLooks(Looks::Dark);
    const QRect screen = QApplication::screens().last()->availableGeometry();
    const QPoint place(std::min(150, (screen.width() - 1000) / 2), 40);
    // The size stays 20 and 60 below that of the screen, to leave room around it: where 1280 by
    // 800 are available, the window gets 1180 by 740.
    frame().setGeometry(QRect(screen.topLeft() + place, kWindow.boundedTo(screen.size() - QSize(20, 60))));
    file_ = QString::fromStdString(folder().write("book.pdf", book()));
    ASSERT_TRUE(frame().OpenFile(file_));
    settle();
  }

  // Other tests begin with the standard bars.
  void TearDown() override {
    // Closing comes first, so that whatever the program stores on its way out is cleared too.
    EditorWindow::TearDown();
    profile().clear();
  }

  // Window managers give the keyboard back to the window below when a dialog closes, and buttons need a moment until
  // they know what can be done now.
  void settle() {
    QWidget* dialog = QApplication::activeModalWidget();
    if (!QGuiApplication::focusWindow()) (dialog ? dialog : &frame())->activateWindow();
    // On a busy machine one look at the events can take all of the time, and what these lead to is still to come.
    for (int look = 0; look < 15; ++look) QTest::qWait(10);
  }
  void keep(QWidget& window, const QString& name) {
    const QString folder = qEnvironmentVariable("DOVRA_PICTURES");
    if (folder.isEmpty()) return;
    QTest::qWait(100);
    QPixmap picture = frame().grab();
    if (&window != &frame()) {
      // A grab of the frame holds no other window, so the dialog is painted over it at its place
      // relative to the frame, with an outline.
      QPainter painter(&picture);
      const QPoint place = window.pos() - frame().pos();
      painter.drawPixmap(place, window.grab());
      painter.drawRect(QRect(place, window.size()));
    }
    picture.save(folder + u'/' + name + ".png");
  }

  static void waitForKeyboard(const QWidget& window) {
    EXPECT_TRUE(QTest::qWaitFor([&] { return QGuiApplication::focusWindow() == window.windowHandle(); }));
  }
  // To the window that has the keyboard.
  static void key(Qt::Key key, Qt::KeyboardModifiers with = {}) {
    QTest::keyClick(QGuiApplication::focusWindow(), key, with);
  }
  static void type(const QString& text) {
    // The letters go one by one as Latin-1, so texts outside it cannot be typed this way.
    for (const QChar letter : text) QTest::keyClick(QGuiApplication::focusWindow(), letter.toLatin1());
  }
  // As somebody who comes to the field with the Tab key.
  static void enter(QDialog& dialog, const char* field, const QString& text) {
    // Coming with Tab selects what a text field holds, so that the typed text replaces it and is
    // not added to it.
    dialog.findChild<QWidget*>(field)->setFocus(Qt::TabFocusReason);
    type(text);
  }
  // Hides the free function of the same name, which the tests here have to call as ::press.
  void press(QPoint place) { QTest::mousePress(frame().windowHandle(), Qt::LeftButton, {}, place); }
  // The events go to the top window and not to a widget; Qt finds the widget under the point, as
  // it does for a real mouse.
  void click(QPoint place) {
    QTest::mouseClick(frame().windowHandle(), Qt::LeftButton, {}, place);
    settle();
  }
  // The move is split in two, so that tools see the pointer travel with the button down before it
  // is let go.
  void drag(QPoint from, QPoint to) {
    press(from);
    QTest::mouseMove(frame().windowHandle(), (from + to) / 2);
    QTest::mouseMove(frame().windowHandle(), to);
    QTest::mouseRelease(frame().windowHandle(), Qt::LeftButton, {}, to);
    settle();
  }
  // A point of the current page, from its lower left corner.
  QPoint at(double x, double y) {
    // The result is in the frame's coordinates and holds for the present page, zoom and scroll
    // position; after a change of these it has to be asked for again.
    const int page = view().GetCurrentPage();
    return view().viewport()->mapTo(&frame(), view().DocToClient(view().column().FromPage(page, {x, y}).toPoint()));
  }
  // What a narrow window has no room for stands behind the arrow at the end of its bar.
  QPoint button(int command) {
    for (const QToolButton* each : frame().findChildren<QToolButton*>()) {
      // A command can have buttons on several bars; one that is hidden, with no arrow to open, is
      // passed over for the next.
      if (each->defaultAction() != CommandRouter::get().Action(command)) continue;
      const auto* bar = qobject_cast<const QToolBar*>(each->parentWidget());
      const auto* more = bar && bar->isVisible() ? bar->findChild<QToolButton*>("qt_toolbar_ext_button") : nullptr;
      if (!each->isVisible() && more && more->isVisible()) {
        click(more->mapTo(&frame(), more->rect().center()));
        EXPECT_TRUE(QTest::qWaitFor([&] { return each->isVisible(); })) << "not behind the arrow: " << command;
        keep(frame(), QStringLiteral("more-%1").arg(command));
      }
      if (each->isVisible()) return each->mapTo(&frame(), each->rect().center());
    }
    ADD_FAILURE() << "no button for " << command;
    return {};
  }

  // With its frame, which is like that of the main window. What Qt says of a new window's own frame can be wrong for
  // good: it asks once, and the window manager may have built only half of it by then.
  QRect outline(const QDialog& dialog) {
    // The margins are measured on the main window. With a border of 4 on the left and a title 30
    // high, the left edge moves by -4 and the top by -30, so the dialog's area grows by as much.
    const QRect inner = frame().geometry(), outer = frame().frameGeometry();
    return dialog.geometry().adjusted(outer.left() - inner.left(), outer.top() - inner.top(),
                                      outer.right() - inner.right(), outer.bottom() - inner.bottom());
  }

  // Looks where a dialog stands before it is answered. `subject` is what it is about, in the frame.
  std::function<void(QDialog&)> seen(const char* name, const std::function<void(QDialog&)>& reply,
                                     const QRect& subject = {}) {
    // The place is checked before the reply, which may close the dialog. The subject is moved from
    // frame to screen coordinates; an empty one intersects nothing, so without a subject that
    // check passes.
    return [=, this](QDialog& dialog) {
      SCOPED_TRACE(name);
      EXPECT_TRUE(frame().frameGeometry().contains(outline(dialog))) << "outside the window";
      EXPECT_FALSE(outline(dialog).intersects(subject.translated(frame().geometry().topLeft())));
      keep(dialog, name);
      reply(dialog);
    };
  }
  void answer(const std::function<void()>& action, std::vector<std::function<void(QDialog&)>> replies) {
    for (auto& reply : replies) {
      // Each reply is copied into its wrapper. A reference would name the very element that is
      // being replaced, and the wrapper would call itself.
      reply = [reply](QDialog& dialog) {
        waitForKeyboard(dialog);
        reply(dialog);
      };
    }
    answering(std::move(replies), action);
    settle();
  }
  static std::string inText(const QRect& place) { return QDebug::toString(place).toStdString(); }
  static void accept(QDialog&) { key(Qt::Key_Return); }

  QString textOf(int page) {
    return QString::fromStdU16String(vnkPageGetText(dkDocGetPage(document().GetDKDoc(), page)).text);
  }
  int count() { return dkDocGetPageCount(document().GetDKDoc()); }

  QString file_;
};

}  // namespace

TEST_F(Everyday, TheWindowShowsWhatThereIsUseFor) {
  keep(frame(), "window");
  const auto bars = [&] {
    int seen = 0;
    for (const QToolBar* bar : frame().Bars()) seen += bar->isVisible();
    return seen;
  };
  const int all = bars();
  EXPECT_GT(all, 3);
  const int height = view().height();
  frame().resize(1440, 860);
  EXPECT_TRUE(QTest::qWaitFor([&] { return view().height() > height + 15; })) << "the status stands beside the bars";
  keep(frame(), "window-wide");

  // The key of a pane leads there, Escape back, and the key pressed there closes it.
  CDockablePane* bookmarks = frame().GetPane(Cmd::Bookmarks);
  view().setFocus();
  key(Qt::Key_F5);
  EXPECT_TRUE(bookmarks->IsActive());
  keep(frame(), "bookmarks");
  key(Qt::Key_Escape);
  EXPECT_TRUE(view().hasFocus());
  key(Qt::Key_F5);
  EXPECT_TRUE(bookmarks->IsActive());
  key(Qt::Key_F5);
  EXPECT_FALSE(bookmarks->isVisible());
  EXPECT_TRUE(view().hasFocus());
  // This time Escape leaves the pane open but without the keyboard, and the command has to close
  // it rather than lead into it again.
  key(Qt::Key_F5);
  key(Qt::Key_Escape);
  EXPECT_TRUE(run(Cmd::Bookmarks));  // as from the menu, where it has a tick
  EXPECT_FALSE(bookmarks->isVisible());

  key(Qt::Key_F5);
  key(Qt::Key_W, Qt::ControlModifier);
  EXPECT_EQ(bars(), 1);
  EXPECT_FALSE(bookmarks->isVisible());
  keep(frame(), "no-document");
  // New program objects replace the old ones here, so the pointer to the pane must not be used any
  // more; the pane is fetched again below.
  start({file_});
  EXPECT_EQ(bars(), all);
  EXPECT_TRUE(frame().GetPane(Cmd::Bookmarks)->isVisible()) << "as it was when the document went";
}

TEST_F(Everyday, PagesAreFoundByWhatIsPrintedOnThem) {
  const auto* box = frame().GetBarControl("NavBar", "widget:page")->findChild<QLineEdit*>();
  const auto ask = [] { key(Qt::Key_G, Qt::ControlModifier); };
  // Labels go first: "7" is the seventh page after the six Roman ones, index 6 + 7 - 1 = 12, and
  // "3" is index 8. The Arabic labels end at 63, so "69" can only mean the 69th page, index 68.
  const struct {
    const char* typed;
    int page;
  } cases[] = {{"7", 12}, {"10", 15}, {"69", 68}, {"iii", 2}, {"3", 8}};
  for (const auto& each : cases) {
    const auto enter = [&](QDialog&) {
      type(each.typed);
      key(Qt::Key_Return);
    };
    view().GoToPageIndex(30);
    answer(ask, {seen("go-to", enter)});
    EXPECT_EQ(view().GetCurrentPage(), each.page) << each.typed;
    view().GoToPageIndex(30);
    click(box->mapTo(&frame(), box->rect().center()));
    type(each.typed);
    key(Qt::Key_Return);
    EXPECT_EQ(view().GetCurrentPage(), each.page) << each.typed;
    EXPECT_TRUE(view().hasFocus());
  }
  // A number that no page has is refused with a message, and Return alone stays where one is.
  view().GoToPageIndex(7);
  // Index 7 is shown as label 2, with its place 8 in brackets. Of "70xyz" the letters are not
  // taken; 70 is neither a label, as these end at 63, nor one of the 69 places.
  const auto refuse = [](QDialog& dialog) {
    const auto* page = dialog.findChild<QDoubleSpinBox*>("page");
    EXPECT_EQ(page->text(), "2 (8)");
    type("70xyz");
    EXPECT_EQ(page->text(), "70");
    key(Qt::Key_Return);
    EXPECT_TRUE(dialog.isVisible());
    dialog.reject();
  };
  // The message opens while the first answer still waits inside its Return key, so the second
  // answer runs within the first.
  answer(ask, {refuse, ::press(QMessageBox::Ok)});
  answer(ask, {accept});
  EXPECT_EQ(view().GetCurrentPage(), 7);
}

TEST_F(Everyday, FindSearchesWhileOneTypesAndCoversNothing) {
  key(Qt::Key_F, Qt::ControlModifier);
  QDialog* find = nullptr;
  // This window is not modal, so answering would not see it; the visible dialog is looked up among
  // the frame's children instead.
  for (QDialog* each : frame().findChildren<QDialog*>()) find = each->isVisible() ? each : find;
  ASSERT_TRUE(find);
  ASSERT_TRUE(QTest::qWaitFor([&] { return QGuiApplication::focusWindow() == find->windowHandle(); }));
  const auto* status = find->findChild<QLabel*>("status");
  // The point has to lie in the viewport and not under the search window. It is worked out for the
  // current page on each call, so the check follows the match to its page.
  const auto isSeen = [&](double x, double y) {
    const QPoint place = at(x, y);
    return view().viewport()->rect().contains(view().viewport()->mapFrom(&frame(), place)) &&
           !find->frameGeometry().contains(frame().mapToGlobal(place));
  };
  type("Chapter 1");
  EXPECT_TRUE(QTest::qWaitFor([&] { return status->text() == "Page i (1): 1 of 1"; })) << status->text().toStdString();
  EXPECT_TRUE(isSeen(60, 435));
  keep(*find, "find");
  // The text is now "Chapter 16", found at index 15, whose label is 10.
  type("6");
  EXPECT_TRUE(QTest::qWaitFor([&] { return status->text() == "Page 10 (16): 1 of 1"; }));
  EXPECT_TRUE(isSeen(60, 435));
  // "Chapter 1" is also a part of "Chapter 16", so a search from the present page would stay
  // there. That the view returns to index 0 shows that it starts over.
  key(Qt::Key_Backspace);
  EXPECT_TRUE(QTest::qWaitFor([&] { return view().GetCurrentPage() == 0; })) << "from where the search began";
  key(Qt::Key_Return);
  EXPECT_EQ(view().GetCurrentPage(), 0) << "typing has found it already";
  key(Qt::Key_Return);
  EXPECT_EQ(view().GetCurrentPage(), 9);
  // Wherever the window stands.
  for (const QPoint place : {QPoint(300, 120), QPoint(350, 300), QPoint(300, 500)}) {
    find->move(frame().pos() + place);
    key(Qt::Key_Return);
    EXPECT_TRUE(isSeen(60, 435)) << place.y();
  }
  key(Qt::Key_Escape);
  EXPECT_FALSE(find->isVisible());
  EXPECT_TRUE(run(Cmd::Back));
  EXPECT_TRUE(run(Cmd::Back));
}

// From the marked word on: Replace goes on to the next match, Find Next passes over one, and Escape leaves it marked.
TEST_F(Everyday, AMarkedWordIsReplacedAndThenTheNext) {
  key(Qt::Key_T);
  // The point lies on the word "paragraph" in the first line of the text, so the double click
  // marks that word.
  QTest::mouseDClick(frame().windowHandle(), Qt::LeftButton, {}, at(75, 390));
  settle();
  key(Qt::Key_H, Qt::ControlModifier);
  QDialog* replace = nullptr;
  for (QDialog* each : frame().findChildren<QDialog*>()) replace = each->isVisible() ? each : replace;
  ASSERT_TRUE(replace);
  // Dialogs count as active as soon as their parent is.
  ASSERT_TRUE(QTest::qWaitFor([&] { return QGuiApplication::focusWindow() == replace->windowHandle(); }));
  type("story");
  const auto replaceIt = [&] { replace->findChild<QPushButton*>("replace")->click(); };
  replaceIt();
  EXPECT_TRUE(textOf(0).contains("A story that")) << textOf(0).toStdString();
  EXPECT_EQ(view().GetCurrentPage(), 1);
  // After the first replacement the match at index 1 is next; F3 leaves it alone and goes on to
  // index 2, which is then replaced.
  key(Qt::Key_F3);
  EXPECT_EQ(view().GetCurrentPage(), 2);
  replaceIt();
  EXPECT_TRUE(textOf(1).contains("A paragraph that"));
  EXPECT_TRUE(textOf(2).contains("A story that"));
  keep(*replace, "replace");
  key(Qt::Key_Escape);
  frame().activateWindow();
  settle();
  key(Qt::Key_F3);
  // F3 has gone from index 3 to 4, and the typed text takes the place of the marked match.
  type("tale");
  EXPECT_TRUE(textOf(3).contains("A paragraph that"));
  EXPECT_TRUE(textOf(4).contains("A tale that")) << textOf(4).toStdString();
  // There are three steps, on the pages at index 0, 2 and 4. The one at index 0 is the oldest, so
  // it comes back with the last Undo.
  for (int i = 0; i < 3; ++i) key(Qt::Key_Z, Qt::ControlModifier);
  EXPECT_TRUE(textOf(0).contains("A paragraph that")) << textOf(0).toStdString();
}

// Whoever presses Return behind the searched word wants to see where it stands.
TEST_F(Everyday, NothingIsReplacedThatWasOnlySearched) {
  key(Qt::Key_H, Qt::ControlModifier);
  QDialog* replace = nullptr;
  for (QDialog* each : frame().findChildren<QDialog*>()) replace = each->isVisible() ? each : replace;
  ASSERT_TRUE(replace);
  ASSERT_TRUE(QTest::qWaitFor([&] { return QGuiApplication::focusWindow() == replace->windowHandle(); }));
  const qsizetype before = textOf(0).count("paragraph");
  type("paragraph");
  const auto* status = replace->findChild<QLabel*>("status");
  // A match has to be marked before Return is pressed, or there would be nothing that it could
  // replace by mistake.
  ASSERT_TRUE(QTest::qWaitFor([&] { return status->text().startsWith("Page i (1): 1 of"); }));
  for (int times = 0; times < 2; ++times) {
    key(Qt::Key_Return);
    EXPECT_EQ(textOf(0).count("paragraph"), before) << "it only looks";
  }
  key(Qt::Key_Escape);
}

TEST_F(Everyday, TextIsCopiedTypedAndUndone) {
  key(Qt::Key_T);
  ASSERT_EQ(view().GetToolMode(), CTalvekSevoView::TextTool);
  const QPoint word = at(75, 390);
  click(word);
  // QTest moves its clock on after a click so that two clicks stay apart. Taking back all but 100
  // ms of that makes the second click part of a double click, as from a real mouse.
  QTest::lastMouseTimestamp -= QTest::mouseDoubleClickInterval - 100;
  QTest::mouseClick(frame().windowHandle(), Qt::LeftButton, {}, word);
  key(Qt::Key_C, Qt::ControlModifier);
  EXPECT_EQ(QApplication::clipboard()->text().trimmed(), "paragraph");
  EXPECT_TRUE(view().GetSubject().contains(frame().mapToGlobal(word))) << "dialogs keep off it";
  type("story");
  EXPECT_TRUE(textOf(0).contains("A story that")) << textOf(0).toStdString();
  key(Qt::Key_Z, Qt::ControlModifier);
  EXPECT_TRUE(textOf(0).contains("A paragraph that")) << textOf(0).toStdString();
}

TEST_F(Everyday, PagesAreCroppedTurnedMovedAndDeleted) {
  DKDoc* doc = document().GetDKDoc();
  view().SetZoom(0, CTalvekSevoView::FitPage);
  settle();
  key(Qt::Key_C);
  const QRect area(at(40, 440), at(300, 320));
  const auto crop = [&](QDialog& dialog) {
    // The dialog counts in centimetres: 40 points are 40 * 2.54 / 72 = 1.41.
    EXPECT_NEAR(dialog.findChild<QDoubleSpinBox*>("left")->value(), 40 * 2.54 / 72, 0.1);
    key(Qt::Key_Return);
  };
  // The frame is first drawn 60 pixels too narrow and then widened at its right edge, so that the
  // handle is tested too.
  drag(area.topLeft(), area.bottomRight() - QPoint(60, 0));
  drag(QPoint(area.right() - 60, area.center().y()), QPoint(area.right(), area.center().y()));  // by its handle
  keep(frame(), "crop-frame");
  answer([] { key(Qt::Key_Return); }, {seen("crop", crop, area)});
  EXPECT_NEAR(dkPageGetShownWidth(dkDocGetPage(doc, 0)), 260, 4);

  const QRect part(at(80, 120), at(160, 60));
  run(Cmd::SnapshotTool);
  answer([&] { drag(part.topLeft(), part.bottomRight()); }, {seen(
                                                                "snapshot", [](QDialog& d) { d.reject(); }, part)});

  answer([&] { click(button(855)); }, {seen("rotate", accept)});
  EXPECT_EQ(dkDocGetPage(doc, 0)->rotation, 3);
  answer([] { key(Qt::Key_D, Qt::ControlModifier | Qt::ShiftModifier); }, {seen("delete", accept)});
  EXPECT_EQ(count(), kPages - 1);
  EXPECT_TRUE(textOf(0).startsWith("Chapter 2"));
  // Page "ii" is the second one, so "Chapter 2" moves from the front to behind "Chapter 3" and
  // gets index 1.
  const auto behindSecond = [](QDialog& dialog) {
    enter(dialog, "page", "ii");
    key(Qt::Key_Return);
  };
  answer([&] { click(button(Cmd::ReorderPages)); }, {seen("move", behindSecond)});
  EXPECT_TRUE(textOf(1).startsWith("Chapter 2"));
  EXPECT_EQ(view().GetCurrentPage(), 1);
  answer([&] { click(button(Cmd::InsertBlankPages)); }, {seen("insert", accept)});
  // Of 69 pages one was deleted and one is inserted, which makes 69 again. The new page follows
  // the current one at index 1 and so has index 2.
  EXPECT_EQ(count(), kPages);
  EXPECT_EQ(dkPageGetShownWidth(dkDocGetPage(doc, 2)), 400) << "as large as the pages that are there";

  // A folder of its own keeps the files of other tests out of the count below.
  const TempFolder target;
  // The range goes from i to 2. Label 2 is index 7, so that is eight pages, and "separate" makes a
  // file of each.
  const auto firstThree = [](QDialog& dialog) {
    enter(dialog, "to", "2");
    enter(dialog, "from", "i");
    dialog.findChild<QAbstractButton*>("separate")->click();
    key(Qt::Key_Return);
  };
  const QString folder = QString::fromStdString(target.path().string());
  answer([&] { click(button(Cmd::ExtractPages)); },
         {seen("extract", firstThree), seen("extract-folder", chooseFile(folder)), seen("extracted", accept)});
  EXPECT_EQ(QDir(folder).entryList({"*.pdf"}).size(), 8);
}

TEST_F(Everyday, ObjectsAreDrawnColouredAndMoved) {
  // Looked up anew on each call, as an edit can change which object is the last.
  const auto last = [&] { return dkPageGetContent(view().GetCurrentDKPage())->root->last; };
  frame().Bar("DrawBar")->show();
  view().SetZoom(1.5, CTalvekSevoView::Custom);
  view().EnsureRectVisible(0, QRectF(60, 60, 250, 250));
  settle();
  click(button(Cmd::LineTool));
  drag(at(60, 100), at(300, 100));
  EXPECT_TRUE(run(Cmd::LineEndArrow)) << "what was drawn is selected, and gets an arrow head";
  EXPECT_EQ(last()->kind, DKVisualKind::Group);
  keep(frame(), "arrow");

  key(Qt::Key_V);
  // The y axis of the page points upwards, so the upper left corner of the square is (150, 230)
  // and the lower right one (230, 150).
  const QRect square(at(150, 230), at(230, 150));
  click(square.center());
  const auto white = [](QDialog& dialog) {
    dialog.findChild<QAbstractButton*>("white")->click();
    key(Qt::Key_Return);
  };
  answer([] { key(Qt::Key_F); }, {seen("colour", white, square)});
  EXPECT_EQ(document().GetUndoName(), "Colour");
  drag(square.center(), square.center() + QPoint(30, 0));
  EXPECT_EQ(document().GetUndoName(), "Move Objects");
  keep(frame(), "moved");
  const double zoom = view().GetZoomScale();
  key(Qt::Key_Plus, Qt::ControlModifier);
  EXPECT_NEAR(view().GetZoomScale(), 1.5 * zoom, 0.02);
  EXPECT_TRUE(CommandRouter::get().IsEnabled(Cmd::Cut)) << "it is still selected";
}

TEST_F(Everyday, DocumentsGetBookmarksAndPasswordsAndAreExported) {
  key(Qt::Key_F5);
  settle();
  click(button(Cmd::InsertNewBookmark));
  type("Begin");
  key(Qt::Key_Return);
  settle();
  ASSERT_EQ(dkDocGetBookmarks(document().GetDKDoc()).size(), 1u);
  EXPECT_EQ(dkDocGetBookmarks(document().GetDKDoc())[0].title, u"Begin");
  EXPECT_EQ(view().GetScrollPosition().y(), 0) << "a name scrolls nothing";

  const auto protect = [](QDialog& dialog) {
    dialog.findChild<QComboBox*>("level")->setFocus();
    key(Qt::Key_End);
    dialog.findChild<QAbstractButton*>("change")->click();
    enter(dialog, "master", "secret");
    key(Qt::Key_Return);
  };
  const auto repeat = [](QDialog&) {
    type("secret");
    key(Qt::Key_Return);
  };
  // Return in the first dialog leads to the second, which asks for the password again, so both
  // replies type the same word.
  answer([&] { run(Cmd::DocumentSecurity); }, {seen("security", protect), seen("verify", repeat)});
  EXPECT_GT(dkDocGetEncryptionVersion(document().GetDKDoc()), 0);
  key(Qt::Key_S, Qt::ControlModifier);
  EXPECT_FALSE(document().IsModified());

  QTest::qWait(300);  // for so long the text of the last job stays
  const QString picture = QString::fromStdString(folder().file("page.png"));
  const auto choose = [](QDialog& dialog) {
    auto* format = dialog.findChild<QComboBox*>("format");
    format->setFocus();
    key(Qt::Key_P);  // "PowerPoint", "Plain Text", "PNG"
    while (format->currentText() != u"PNG") key(Qt::Key_Down);
    dialog.findChild<QAbstractButton*>("range.current")->click();
    key(Qt::Key_Return);
  };
  answer([&] { run(Cmd::ExportPages); }, {seen("export", choose), seen("export-file", chooseFile(picture))});
  EXPECT_GT(QImage(picture).width(), 300);
  const QList<QLabel*> cells = frame().GetStatusBar().findChildren<QLabel*>();
  EXPECT_TRUE(std::any_of(cells.begin(), cells.end(),
                          [](const QLabel* each) { return each->text() == "Exported 1 page to page.png"; }));
}

// File, Export, Pages As; the format and the name are what people want most.
TEST_F(Everyday, AWordFileTakesFiveKeys) {
  const auto keys = [] {
    // The five are Alt+F, E, P and a Return in each of the two dialogs. Each letter waits until a
    // popup is open and is sent straight to it.
    key(Qt::Key_F, Qt::AltModifier);
    for (const Qt::Key each : {Qt::Key_E, Qt::Key_P}) {
      ASSERT_TRUE(QTest::qWaitFor([] { return QApplication::activePopupWidget() != nullptr; }));
      QTest::keyClick(QApplication::activePopupWidget(), each);
    }
  };
  answer(keys, {seen("export-word", accept), accept});
  const std::string word = readWholeFile(folder().file("book.docx"));
  EXPECT_TRUE(word.starts_with("PK"));
}

TEST_F(Everyday, APageIsTranslatedByThreeKeys) {
  const auto keys = [] {
    key(Qt::Key_R, Qt::AltModifier);
    ASSERT_TRUE(QTest::qWaitFor([] { return QApplication::activePopupWidget() != nullptr; }));
    QTest::keyClick(QApplication::activePopupWidget(), Qt::Key_A);
  };
  answer(keys, {seen("translate", [](QDialog&) { key(Qt::Key_Return); })});
  EXPECT_EQ(document().GetUndoName(), "Translate Page");
}

namespace {

// What a screen reader finds in a window: controls without a name, or with that of another one.
void findNameless(QAccessibleInterface& in, QMap<QString, QAccessible::Role>& names, QStringList& faults) {
  static const QSet<int> controls{QAccessible::PushButton, QAccessible::ButtonMenu,  QAccessible::ButtonDropDown,
                                  QAccessible::CheckBox,   QAccessible::RadioButton, QAccessible::EditableText,
                                  QAccessible::ComboBox,   QAccessible::SpinBox,     QAccessible::Slider,
                                  QAccessible::List,       QAccessible::Tree,        QAccessible::Table,
                                  QAccessible::Document};
  // What is not visible is skipped with all below it, as are objects whose names begin with "qt_",
  // which Qt gives to parts of its own.
  if (in.state().invisible || (in.object() && in.object()->objectName().startsWith("qt_"))) return;
  if (controls.contains(in.role())) {
    const QString name = in.text(QAccessible::Name);
    const QString what = QStringLiteral("%1 (role %2) in %3")
                             .arg(in.object() ? in.object()->objectName() : QString())
                             .arg(in.role())
                             .arg(in.parent() ? in.parent()->text(QAccessible::Name) : QString());
    if (name.isEmpty()) faults << "no name: " + what;
    const auto* button = qobject_cast<const QToolButton*>(in.object());
    const bool command = button && button->defaultAction();  // one can stand on two bars
    // A name is taken when the same role has it: a list and a check box may both be called
    // "Colour", two check boxes may not. Buttons that stand for a command are exempt.
    if (names.contains(name) && names[name] == in.role() && !command) faults << "again '" + name + "': " + what;
    names.insert(name, in.role());
    return;  // its parts are named after it
  }
  for (int i = 0; i < in.childCount(); ++i) {
    if (QAccessibleInterface* child = in.child(i)) findNameless(*child, names, faults);
  }
}

std::string findNameless(QWidget& window) {
  // The search starts with no names, so they have to differ within one window; another dialog can
  // use them again.
  QMap<QString, QAccessible::Role> names;
  QStringList faults;
  findNameless(*QAccessible::queryAccessibleInterface(&window), names, faults);
  return faults.join('\n').toStdString();
}

}  // namespace

TEST_F(Everyday, EveryControlHasANameOfItsOwn) {
  frame().resize(1600, 900);
  // The search passes over hidden controls, so bars and panes have to be open to be checked.
  for (QToolBar* bar : frame().Bars()) bar->show();
  for (const int pane : {Cmd::Thumbnails, Cmd::Bookmarks, Cmd::Layers, Cmd::Comments}) run(pane);
  settle();
  EXPECT_EQ(findNameless(frame()), "");
  keep(frame(), "all-bars");
}

// Whatever opens one: with something selected, which it must not cover when there is room beside it.
TEST_F(Everyday, DialogsOpenInsideTheWindowAndSayWhatTheyAskFor) {
  const QSet<int> others{Cmd::Suggestions,     Cmd::FrequentlyAskedQuestions,
                         Cmd::QuickStartGuide, Cmd::CheckForUpdates,
                         Cmd::Tutorials,       Cmd::UserManual,
                         Cmd::AttachToEmail};  // start other programs
  frame().resize(kWindow.boundedTo(frame().screen()->availableSize() - QSize(20, 60)));
  // A window manager puts its frame around a window first, and may bring it to its place in steps.
  const int settled = qEnvironmentVariableIsSet("DOVRA_SCREEN") ? 100 : 0;
  QRect last;
  QMap<QString, int> seen;
  QMap<QString, QPoint> stood;
  QElapsedTimer opened;
  opened.invalidate();
  int id = 0;
  QTimer looks;
  // A modal dialog blocks the loop below, so this timer looks at it from inside the dialog's own
  // event loop, checks it and closes it.
  QObject::connect(&looks, &QTimer::timeout, [&] {
    auto* dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
    if (!dialog || !dialog->isVisible()) return opened.invalidate();
    // Each change of place or size starts the clock again, so the dialog is judged only after it
    // has stood still for the settled time and is on screen.
    const QRect before = std::exchange(last, dialog->geometry());
    if (!opened.isValid() || before != last) opened.start();
    if (opened.elapsed() < settled || !dialog->windowHandle()->isExposed()) return;
    opened.invalidate();
    const QString title = dialog->windowTitle();
    const bool own = dynamic_cast<CDialog*>(dialog) || dynamic_cast<CPropertySheet*>(dialog);
    if (own && !seen.contains(title)) {
      SCOPED_TRACE(title.toStdString());
      const QRect place = outline(*dialog), subject = view().GetSubject();
      const QSize both = place.size() + subject.size(), room = frame().size();
      EXPECT_TRUE(frame().frameGeometry().contains(place))
          << "outside the window: " << inText(place) << inText(frame().frameGeometry());
      // Covering counts when dialog and selection together take less than half the frame's width
      // or height. In a frame of 1180 by 860, a dialog 400 wide and a subject 120 wide make 520,
      // below 590, so they must not meet.
      EXPECT_FALSE(place.intersects(subject) && (both.width() < room.width() / 2 || both.height() < room.height() / 2))
          << "covers what is selected: " << inText(place) << inText(subject);
      EXPECT_EQ(findNameless(*dialog), "");
      keep(*dialog, QStringLiteral("dialog-%1").arg(id));
    }
    const QString form = dialog->objectName() + title;
    if (own && view().GetSubject().isEmpty()) {
      const QPoint place = dialog->geometry().topLeft();
      EXPECT_EQ(stood.value(form, place), place) << title.toStdString() << " stands elsewhere than before";
      stood.insert(form, place);
    }
    seen.insert(title, id);
    dialog->reject();
  });
  looks.start(2);
  for (const int tool :
       {Cmd::TextEditTool, Cmd::ObjectTool, Cmd::TextEditTool}) {  // in between they give way to what is selected
    for (const int each : CommandRouter::get().Ids()) {
      if (others.contains(each) || !CommandRouter::get().Action(each)->text().contains("...")) continue;
      id = each;
      // Every command starts from the file as it was; marked as unmodified, the last document goes
      // without a question.
      if (document().GetDKDoc()) dkDocSetUnmodified(document().GetDKDoc());
      ASSERT_TRUE(frame().OpenFile(file_));
      run(tool);
      view().EnsureRectVisible(0, QRectF(150, 150, 80, 80));
      // The point is the centre of the square, so in this round there is a selection that dialogs
      // have to keep off.
      if (tool == Cmd::ObjectTool) QTest::mouseClick(frame().windowHandle(), Qt::LeftButton, {}, at(190, 190));
      run(each);
    }
  }
  // Guards against a loop that opens hardly any dialog and so finds nothing wrong.
  EXPECT_GT(seen.size(), 30);
}
