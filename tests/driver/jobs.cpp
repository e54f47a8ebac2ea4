// Does a job in the window as its user would, with real keys and clicks, a line of the standard input for each:
//
//     click WORDS     behind them, on the page that is seen      before WORDS    before them
//     double WORDS    marks the word in their middle             drag WORDS      marks all of them
//     key Ctrl+S      run 4801, a command                        type TEXT       page 2        picture FILE.png
//     at X Y          clicks there, in points of the page from its lower left corner
//     frame X Y X Y   drags from the first place to the second one
//     file 3114 PATH  a command that asks for a file
//
// The file is saved in its place, so give it a copy. Messages are told and closed, and a place that isn't there ends
// the job.
//
//     jobs FILE < SCRIPT
#include <QKeySequence>
#include <QTest>
#include <QTimer>
#include <cstdio>
#include <iostream>
#include <string>

#include "commandnames.h"
#include "corvan2/flow/frames/beginedit.h"
#include "dkd/document/dkpage.h"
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

int work(const QString& file) {
  EditorLook window;
  profile().setValue("OversetWarning/DontAskAgain", 1);
  CTalvekSevoView& view = window.view();
  window.frame().resize(1100, 1000);
  if (!window.frame().OpenFile(file)) return 1;
  window.run(Cmd::TextEditTool);
  view.SetZoom(1.5, CTalvekSevoView::Custom);
  QTimer messages;
  QObject::connect(&messages, &QTimer::timeout, [] {
    auto* message = qobject_cast<QMessageBox*>(QApplication::activeModalWidget());
    if (!message) return;
    std::printf("message: %s\n", message->text().toUtf8().constData());
    message->reject();
  });
  messages.start(200);
  int index = 0;
  for (std::string line; std::getline(std::cin, line);) {
    const std::string what = line.substr(0, line.find(' ')), rest = line.substr(std::min(line.size(), what.size() + 1));
    if (what.empty() || what[0] == '#') continue;
    if (what == "page") {
      view.GoToPageIndex(index = std::stoi(rest) - 1);
    } else if (what == "type") {
      QTest::keyClicks(&view, QString::fromStdString(rest));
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
    } else if (what == "file") {
      const std::size_t path = rest.find(' ') + 1;
      window.answering({chooseFile(QString::fromStdString(rest.substr(path)))}, [&] { window.run(std::stoi(rest)); });
    } else if (what == "frame") {
      double from[2], to[2];
      std::sscanf(rest.c_str(), "%lf %lf %lf %lf", &from[0], &from[1], &to[0], &to[1]);
      const QPoint end = shownAt(view, index, {to[0], to[1]}), begin = shownAt(view, index, {from[0], from[1]});
      drag(view, begin, end);
    } else if (what == "at") {
      double x = 0, y = 0;
      std::sscanf(rest.c_str(), "%lf %lf", &x, &y);
      QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, shownAt(view, index, {x, y}));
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
