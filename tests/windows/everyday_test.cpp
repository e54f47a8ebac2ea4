// Everyday jobs from end to end, with the keys and the mouse as the desktop sends them, in a window that stands on the
// second screen. Every dialog has to open inside the window and beside what it is about, and every control needs a name
// of its own. With DOVRA_PICTURES=FOLDER the tests keep pictures of what people see.
#include <QAccessible>
#include <QClipboard>
#include <QComboBox>
#include <QDoubleSpinBox>
#include <QLabel>
#include <QLineEdit>
#include <QListView>
#include <QTest>
#include <QToolBar>
#include <QToolButton>
#include <QTreeWidget>

#include "corvan2/vnkpagetext.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkbookmark.h"
#include "dkd/security/dkprotection.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpagetext.h"
#include "platform/busy.h"
#include "platform/dialog.h"
#include "tests/support/pdfbuilder.h"
#include "tests/windows/editorwindow.h"

namespace {

constexpr int kPages = 69, kRoman = 6;  // the pages 1 to 6 are numbered in Roman figures

// A book: each page has a heading, a paragraph and a blue square.
std::string book() {
  PdfBuilder pdf;
  pdf.Add("<</Type/Catalog/Pages 2 0 R/PageLabels<</Nums[0<</S/r>>6<</S/D>>]>>>>");
  pdf.Add("");
  pdf.Add("<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>");
  std::string kids;
  for (int i = 0; i < kPages; ++i) {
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
    const QRect second = QApplication::screens().last()->availableGeometry();
    frame().setGeometry(QRect(second.topLeft() + QPoint(150, 100), QSize(1180, 860)));
    file_ = QString::fromStdString(folder().write("book.pdf", book()));
    ASSERT_TRUE(frame().OpenFile(file_));
    settle();
  }

  // Window managers give the keyboard back to the main window when a dialog closes.
  void settle() {
    if (!QGuiApplication::focusWindow()) frame().activateWindow();
    QTest::qWait(60);
  }
  void keep(QWidget& window, const QString& name) {
    const QString folder = qEnvironmentVariable("DOVRA_PICTURES");
    if (folder.isEmpty()) return;
    QTest::qWait(100);
    QPixmap picture = frame().grab();
    if (&window != &frame()) {
      QPainter painter(&picture);
      const QPoint place = window.pos() - frame().pos();
      painter.drawPixmap(place, window.grab());
      painter.drawRect(QRect(place, window.size()));
    }
    picture.save(folder + u'/' + name + ".png");
  }

  // To the window that has the keyboard.
  static void key(Qt::Key key, Qt::KeyboardModifiers with = {}) {
    QTest::keyClick(QGuiApplication::focusWindow(), key, with);
  }
  static void type(const QString& text) {
    for (const QChar letter : text) QTest::keyClick(QGuiApplication::focusWindow(), letter.toLatin1());
  }
  void press(QPoint place) { QTest::mousePress(frame().windowHandle(), Qt::LeftButton, {}, place); }
  void click(QPoint place) { QTest::mouseClick(frame().windowHandle(), Qt::LeftButton, {}, place); }
  void drag(QPoint from, QPoint to) {
    press(from);
    QTest::mouseMove(frame().windowHandle(), (from + to) / 2);
    QTest::mouseMove(frame().windowHandle(), to);
    QTest::mouseRelease(frame().windowHandle(), Qt::LeftButton, {}, to);
  }
  // A point of the current page, from its lower left corner.
  QPoint at(double x, double y) {
    const int page = view().GetCurrentPage();
    return view().viewport()->mapTo(&frame(), view().DocToClient(view().column().FromPage(page, {x, y}).toPoint()));
  }
  QPoint button(int command) {
    for (QToolBar* bar : frame().Bars()) {
      QWidget* found = bar->widgetForAction(CommandRouter::get().Action(command));
      if (found && found->isVisible()) return found->mapTo(&frame(), found->rect().center());
    }
    ADD_FAILURE() << "no button for " << command;
    return {};
  }

  // Does something that opens a dialog, looks where that stands, and answers it. `subject` is what it is about, in the
  // frame.
  void answer(const QString& name, const std::function<void()>& action, const std::function<void(QDialog&)>& reply,
              const QRect& subject = {}) {
    SCOPED_TRACE(name.toStdString());
    QTimer looks;
    QObject::connect(&looks, &QTimer::timeout, [&] {
      auto* dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
      if (!dialog || !dialog->isVisible() || CBusyScope::busy()) return;
      looks.stop();
      EXPECT_TRUE(frame().frameGeometry().contains(dialog->frameGeometry())) << "outside the window";
      EXPECT_FALSE(dialog->frameGeometry().intersects(subject.translated(frame().geometry().topLeft())));
      keep(*dialog, name);
      reply(*dialog);
    });
    looks.start(5);
    action();
    EXPECT_TRUE(QTest::qWaitFor([&] { return !looks.isActive(); })) << "no dialog came";
    settle();
  }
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
  CDockablePane* bookmarks = frame().GetPane(3201);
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
  key(Qt::Key_F5);
  key(Qt::Key_Escape);
  EXPECT_TRUE(run(3201));  // as from the menu, where it has a tick
  EXPECT_FALSE(bookmarks->isVisible());

  key(Qt::Key_F5);
  key(Qt::Key_W, Qt::ControlModifier);
  EXPECT_EQ(bars(), 1);
  EXPECT_FALSE(bookmarks->isVisible());
  keep(frame(), "no-document");
  start({file_});
  EXPECT_EQ(bars(), all);
  EXPECT_TRUE(frame().GetPane(3201)->isVisible()) << "as it was when the document went";
}

TEST_F(Everyday, PagesAreFoundByWhatIsPrintedOnThem) {
  QLineEdit* box = frame().GetBarControl("NavBar", "widget:page")->findChild<QLineEdit*>();
  const struct {
    const char* typed;
    int page;
  } cases[] = {{"7", 12}, {"10", 15}, {"69", 68}, {"iii", 2}, {"3", 8}};
  for (const auto& each : cases) {
    view().GoToPageIndex(30);
    answer(
        "go-to", [] { key(Qt::Key_G, Qt::ControlModifier); },
        [&](QDialog&) {
          type(each.typed);
          key(Qt::Key_Return);
        });
    EXPECT_EQ(view().GetCurrentPage(), each.page) << each.typed;
    view().GoToPageIndex(30);
    click(box->mapTo(&frame(), box->rect().center()));
    settle();
    type(each.typed);
    key(Qt::Key_Return);
    EXPECT_EQ(view().GetCurrentPage(), each.page) << each.typed;
    EXPECT_TRUE(view().hasFocus());
  }
  // What there is no page for can't be typed, and a page that is left alone stays.
  view().GoToPageIndex(7);
  const auto refuse = [](QDialog& dialog) {
    auto* page = dialog.findChild<QDoubleSpinBox*>("page");
    EXPECT_EQ(page->text(), "2 (8)");
    type("70");
    EXPECT_EQ(page->text(), "7");
    type("xyz");
    EXPECT_EQ(page->text(), "7");
    key(Qt::Key_Escape);
  };
  answer(
      "go-to", [] { key(Qt::Key_G, Qt::ControlModifier); }, refuse);
  answer(
      "go-to", [] { key(Qt::Key_G, Qt::ControlModifier); }, accept);
  EXPECT_EQ(view().GetCurrentPage(), 7);
}

TEST_F(Everyday, FindSearchesWhileOneTypesAndCoversNothing) {
  key(Qt::Key_F, Qt::ControlModifier);
  QDialog* find = nullptr;
  for (QDialog* each : frame().findChildren<QDialog*>()) find = each->isVisible() ? each : find;
  ASSERT_TRUE(find);
  ASSERT_TRUE(QTest::qWaitForWindowActive(find));
  const auto* status = find->findChild<QLabel*>("status");
  const auto isSeen = [&](double x, double y) {
    const QPoint place = at(x, y);
    return view().viewport()->rect().contains(view().viewport()->mapFrom(&frame(), place)) &&
           !find->frameGeometry().contains(frame().mapToGlobal(place));
  };
  type("Chapter 1");
  EXPECT_TRUE(QTest::qWaitFor([&] { return status->text() == "Page i (1): 1 of 1"; })) << status->text().toStdString();
  EXPECT_TRUE(isSeen(60, 435));
  keep(*find, "find");
  type("6");
  EXPECT_TRUE(QTest::qWaitFor([&] { return status->text() == "Page 10 (16): 1 of 1"; }));
  EXPECT_TRUE(isSeen(60, 435));
  key(Qt::Key_Backspace);
  EXPECT_TRUE(QTest::qWaitFor([&] { return view().GetCurrentPage() == 0; })) << "from where the search began";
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
  EXPECT_TRUE(run(3401));
  EXPECT_TRUE(run(3401));
}
