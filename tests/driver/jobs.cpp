// Does a job in the window as its user would, with real keys and clicks, a line of the standard input for each:
//
//     click WORDS     behind them, on the page that is seen      before WORDS    before them
//     double WORDS    marks the word in their middle             drag WORDS      marks all of them
//     key Ctrl+S      run 4801, a command                        type TEXT       page 2        picture FILE.png
//     at X Y          clicks there, in points of the page from its lower left corner
//     menu X Y        opens the menu of that place, which is told; "answer &Properties..." chooses from it
//     frame X Y X Y   drags from the first place to the second one
//     file 3114 PATH  a command that asks for a file
//     answer start=3 | style=Decimal (3,4,5...) | add | close
//                     what the next dialog is told, by the names in resources/forms: a value, or a button to press;
//                     "ok", "cancel", "path=FILE" and "picture=FILE.png" do what they say
//     set zoom=150    the same for bars and panes
//
// The file is saved in its place, so give it a copy. Messages are told and closed, as are dialogs that nobody answers,
// with what stands in them. A place that isn't there ends the job.
//
//     jobs FILE < SCRIPT
#include <QAbstractItemView>
#include <QAbstractSpinBox>
#include <QComboBox>
#include <QContextMenuEvent>
#include <QGroupBox>
#include <QKeySequence>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QMessageBox>
#include <QPushButton>
#include <QTest>
#include <QTextEdit>
#include <QTimer>
#include <cstdio>
#include <deque>
#include <iostream>
#include <string>

#include "commandnames.h"
#include "corvan2/flow/frames/beginedit.h"
#include "dkd/document/dkpage.h"
#include "platform/busy.h"
#include "platform/profile.h"
#include "tests/driver/editorlook.h"
#include "tests/driver/findwords.h"

namespace {

QPoint shownAt(CTalvekSevoView& view, int index, Point shown) {
  view.EnsureRectVisible(index, QRectF(shown.x - 5, shown.y - 5, 10, 10));
  return view.DocToClient(view.column().FromPage(index, {shown.x, shown.y}).toPoint());
}

void drag(CTalvekSevoView& view, QPoint from, QPoint to) {
  QTest::mousePress(view.viewport(), Qt::LeftButton, {}, from);
  QTest::mouseMove(view.viewport(), (from + to) / 2);
  QTest::mouseMove(view.viewport(), to);
  QTest::mouseRelease(view.viewport(), Qt::LeftButton, {}, to);
}

// The middle of the caret before a letter.
Point letterAt(DKPage* page, const DKTLStory& story, std::uint32_t at, bool behind) {
  const DKTLCaret caret = dkTLGetCaret(story, {at, behind});
  return dkPointTransform({(caret.foot.x + caret.head.x) / 2, (caret.foot.y + caret.head.y) / 2},
                          dkPageGetMatrix(page));
}

void tell(const QString& text) {
  std::printf("%s\n", text.toUtf8().constData()), std::fflush(stdout);
}

// `QTest::keyClicks` knows no letters beyond ASCII.
void type(QWidget& field, const QString& text) {
  for (const QChar letter : text)
    QTest::sendKeyEvent(QTest::Click, &field,
                        letter.unicode() < 128 ? QTest::asciiToKey(letter.toLatin1()) : Qt::Key_unknown, letter,
                        Qt::NoModifier);
}

void enter(QWidget& field, const QString& text) {
  field.setFocus();
  QTest::keyClick(&field, Qt::Key_A, Qt::ControlModifier);
  text.isEmpty() ? QTest::keyClick(&field, Qt::Key_Delete) : type(field, text);
}

// What a control shows, or nothing for those that have no value.
QString valueOf(const QWidget* control) {
  if (const auto* list = qobject_cast<const QComboBox*>(control)) return list->currentText();
  if (const auto* edit = qobject_cast<const QLineEdit*>(control)) return edit->text();
  if (const auto* number = qobject_cast<const QAbstractSpinBox*>(control)) return number->text();
  if (const auto* text = qobject_cast<const QTextEdit*>(control)) return text->toPlainText();
  if (const auto* label = qobject_cast<const QLabel*>(control)) return '"' + label->text() + '"';
  if (const auto* button = qobject_cast<const QAbstractButton*>(control))
    return button->text() + (button->isChecked() ? " (on)" : "");
  if (const auto* items = qobject_cast<const QAbstractItemView*>(control)) {
    QStringList rows;
    for (int row = 0; items->model() && row < std::min(items->model()->rowCount(), 30); ++row) {
      QStringList cells;
      for (int column = 0; column < items->model()->columnCount(); ++column)
        cells << items->model()->index(row, column).data().toString();
      rows << cells.join(", ");
    }
    return rows.join(" / ");
  }
  return {};
}

void describe(const QWidget& window) {
  tell("window: " + window.objectName() + " \"" + window.windowTitle() + '"');
  for (const QWidget* control : window.findChildren<QWidget*>())
    if (const QString value = valueOf(control);
        control->isVisible() && !value.isEmpty() && !control->objectName().startsWith("qt_"))
      tell("  " + control->objectName() + " = " + value + (control->isEnabled() ? "" : " (off)"));
}

// Does one step of an answer in a window; false when it has no such control.
bool take(QWidget& window, const QString& step) {
  const QString name = step.section('=', 0, 0), value = step.section('=', 1);
  if (name == "picture") return QTest::qWait(300), window.grab().save(value);
  if (name == "look") return describe(window), true;
  QWidget* control = nullptr;
  for (QWidget* each : window.findChildren<QWidget*>(name))
    if (!control || (!control->isVisible() && each->isVisible())) control = each;
  if (!control) return false;
  if (!control->isEnabled()) tell("off: " + name);
  if (auto* list = qobject_cast<QComboBox*>(control); list && list->findText(value) >= 0) {
    list->setCurrentIndex(list->findText(value));
    list->activated(list->currentIndex());
  } else if (auto* items = qobject_cast<QAbstractItemView*>(control)) {
    items->setCurrentIndex(items->model()->index(value.toInt() - 1, 0));
  } else if (auto* button = qobject_cast<QAbstractButton*>(control)) {
    button->click();
  } else {
    enter(*control, value);
  }
  return true;
}

QString captionsOf(const QMenu& menu) {
  QString captions;
  for (const QAction* action : menu.actions()) {
    if (!action->isVisible()) continue;
    captions += action->isSeparator() ? " -" : " [" + action->text() + (action->isEnabled() ? "]" : " (off)]");
    if (action->menu()) captions += " {" + captionsOf(*action->menu()) + " }";
  }
  return captions;
}

bool choose(const QMenu& menu, const QString& caption) {
  for (QAction* action : menu.actions()) {
    if (action->menu() && choose(*action->menu(), caption)) return true;
    if (!action->menu() && action->text() == caption) return action->trigger(), true;
  }
  return false;
}

// Does what an answer says in the dialog that is open.
void answer(QDialog& dialog, const QString& steps) {
  for (const QString& each : steps.split('|')) {
    const QString step = each.trimmed();
    auto* message = qobject_cast<QMessageBox*>(&dialog);
    if (step == "ok")
      message ? message->defaultButton() ? message->defaultButton()->click() : message->accept() : dialog.accept();
    else if (step == "cancel")
      dialog.reject();
    else if (step.startsWith("path="))
      chooseFile(step.mid(5))(dialog);
    else if (!take(dialog, step))
      tell("no control: " + step), describe(dialog);
  }
}

int work(const QString& file) {
  EditorLook window;
  profile().setValue("OversetWarning/DontAskAgain", 1);
  profile().setValue("GeneralInfo/UserName", "Somebody");
  CTalvekSevoView& view = window.view();
  window.frame().resize(1100, 1000);
  if (!window.frame().OpenFile(file)) return 1;
  window.run(Cmd::TextEditTool);
  view.SetZoom(1.5, CTalvekSevoView::Custom);
  std::deque<QString> answers;
  QList<const QDialog*> answering;  // one can open another one before it is done
  QObject looks;
  std::function<void()> look = [&] {
    QTimer::singleShot(100, &looks, look);
    if (auto* menu = qobject_cast<QMenu*>(QApplication::activePopupWidget())) {
      QString chosen;
      if (!answers.empty()) chosen = answers.front(), answers.pop_front();
      if (chosen.isEmpty() || !choose(*menu, chosen)) tell("menu:" + captionsOf(*menu));
      menu->close();
      return;
    }
    auto* dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
    if (!dialog || !dialog->isVisible() || CBusyScope::busy() || answering.contains(dialog)) return;
    answering << dialog;
    if (const auto* message = qobject_cast<QMessageBox*>(dialog))
      tell("message: " + message->text() + ' ' + message->informativeText());
    if (!answers.empty()) {
      const QString steps = answers.front();
      answers.pop_front();
      answer(*dialog, steps);
    } else {
      if (!qobject_cast<QMessageBox*>(dialog)) describe(*dialog);
      dialog->reject();
    }
    answering.removeLast();
  };
  look();
  int index = 0;
  for (std::string line; std::getline(std::cin, line);) {
    const std::string what = line.substr(0, line.find(' ')), rest = line.substr(std::min(line.size(), what.size() + 1));
    if (what.empty() || what[0] == '#') continue;
    if (what == "page") {
      view.GoToPageIndex(index = std::stoi(rest) - 1);
    } else if (what == "type") {
      QWidget* focus = QApplication::focusWidget();  // such as the text of a note
      type(focus && view.isAncestorOf(focus) ? *focus : view, QString::fromStdString(rest));
    } else if (what == "key") {
      const QKeyCombination key = QKeySequence(QString::fromStdString(rest))[0];
      if (rest == "Ctrl+S")
        window.run(57603);
      else
        QTest::keyClick(&view, key.key(), key.keyboardModifiers());
    } else if (what == "run") {
      if (!window.run(std::stoi(rest))) std::printf("not done: %s\n", line.c_str());
    } else if (what == "picture") {
      QTest::qWait(600);
      window.frame().grab().save(QString::fromStdString(rest));
    } else if (what == "answer") {
      answers.push_back(QString::fromStdString(rest));
    } else if (what == "set") {
      if (!take(window.frame(), QString::fromStdString(rest))) std::printf("no control: %s\n", rest.c_str());
    } else if (what == "file") {
      const std::size_t path = rest.find(' ') + 1;
      window.answering({chooseFile(QString::fromStdString(rest.substr(path)))}, [&] { window.run(std::stoi(rest)); });
    } else if (what == "frame") {
      double from[2], to[2];
      std::sscanf(rest.c_str(), "%lf %lf %lf %lf", &from[0], &from[1], &to[0], &to[1]);
      shownAt(view, index, {to[0], to[1]});
      const QPoint begin = shownAt(view, index, {from[0], from[1]});
      drag(view, begin, view.DocToClient(view.column().FromPage(index, {to[0], to[1]}).toPoint()));
    } else if (what == "at" || what == "menu") {
      double x = 0, y = 0;
      std::sscanf(rest.c_str(), "%lf %lf", &x, &y);
      const QPoint place = shownAt(view, index, {x, y});
      if (what == "at") {
        QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, place);
      } else {
        QContextMenuEvent event(QContextMenuEvent::Mouse, place, view.viewport()->mapToGlobal(place));
        QApplication::sendEvent(view.viewport(), &event);
      }
    } else {
      DKPage* page = view.GetDKPage(index);
      std::vector<DKTLStory*> stories;
      if (vnkPageBeginEdit(page, stories)) return 1;
      const DKTLSelection found = findWords(stories, utf8toistr(rest), page);
      if (!found.story) {
        std::printf("not there: %s\n", rest.c_str());
        return 1;
      }
      const auto place = [&](std::uint32_t at, bool behind) {
        return shownAt(view, index, letterAt(page, *found.story, at, behind));
      };
      if (what == "drag") {
        const QPoint to = place(found.end(), true), from = place(found.first, false);
        drag(view, from, to);
      } else if (what == "double") {
        const QPoint middle = place((found.first + found.end()) / 2, false);
        QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, middle);
        QTest::mouseDClick(view.viewport(), Qt::LeftButton, {}, middle);
      } else {
        const bool behind = what == "click";
        QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, place(behind ? found.end() : found.first, behind));
      }
      QTest::qWait(QApplication::doubleClickInterval() + 50);
    }
    QApplication::processEvents();
  }
  return 0;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 2) return std::fputs("usage: jobs FILE < SCRIPT\n", stderr), 2;
  return work(QString::fromLocal8Bit(argv[1]));
}
