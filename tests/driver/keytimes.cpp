// Types as people do into pages of a document, and tells how long they wait for each letter.
//
//     keytimes FILE [PLACES [FIRST]]
//
// A key counts from when it goes down until its letter is painted, with whatever the window was busy with at that
// moment. Counted is the processor time of the main thread, so that other work on the machine hardly matters.
#include <pthread.h>

#include <QKeyEvent>
#include <QTest>
#include <algorithm>
#include <cstdio>
#include <ctime>
#include <thread>

#include "platform/profile.h"
#include "tests/driver/writingplace.h"
#include "tests/windows/editorwindow.h"

namespace {

constexpr char kTyped[] = "Some words that people add. They rest after a sentence, and then they go on. ";
constexpr int kListed = 5;
constexpr int kGoal = 16, kPatience = 10000;  // milliseconds

// Milliseconds until somebody strikes the next key.
int restAfter(const char* typed) {
  return *typed != ' ' ? 90 : typed[-1] == '.' ? 900 : 170;
}

struct Key {
  double wait;  // milliseconds
  int page, number;
};

class Typist : public EditorWindow, public QObject {
 public:
  Typist() {
    SetUpTestSuite();
    SetUp();
    profile().setValue("OversetWarning/DontAskAgain", 1);  // it would wait for an answer
    pthread_getcpuclockid(pthread_self(), &clock_);
    view().installEventFilter(this);
    view().AddLayer([this](QPainter&, int) {
      if (taken_) painted_ = now();
    });
  }
  ~Typist() override { TearDown(); }
  void TestBody() override {}

  bool Open(const QString& file) {
    frame().resize(1200, 1000);
    return frame().OpenFile(file) && run(3166);
  }
  int CountPages() { return view().column().count(); }

  void TypeInto(int page, std::vector<Key>& keys) {
    view().GoToPageIndex(page);
    const QPointF place = findWritingPlace(view().GetDKPage(page));
    if (place.isNull()) return;
    view().EnsureRectVisible(page, QRectF(place, QSizeF(1, 1)));
    QTest::qWait(1000);
    QTest::mouseClick(view().viewport(), Qt::LeftButton, {},
                      view().DocToClient(view().column().FromPage(page, place).toPoint()));
    QTest::qWait(800);
    for (const char* typed = kTyped; *typed; ++typed)
      keys.push_back({press(*typed, restAfter(typed)), page + 1, static_cast<int>(typed - kTyped) + 1});
  }

 private:
  // Of the main thread on the processor.
  double now() const {
    timespec time{};
    clock_gettime(clock_, &time);
    return static_cast<double>(time.tv_sec) * 1e3 + static_cast<double>(time.tv_nsec) / 1e6;
  }

  // The key goes down at its time, whatever the window does then.
  double press(char letter, int rest) {
    taken_ = false;
    painted_ = 0;
    double pressed = 0;
    std::thread hand([&] {
      std::this_thread::sleep_for(std::chrono::milliseconds(rest));
      pressed = now();
      for (const QEvent::Type type : {QEvent::KeyPress, QEvent::KeyRelease})
        QCoreApplication::postEvent(&view(), new QKeyEvent(type, 0, {}, QChar(letter)));
    });
    const bool seen = QTest::qWaitFor([this] { return painted_ > 0; }, kPatience);
    hand.join();
    return seen ? painted_ - pressed : kPatience;
  }

  bool eventFilter(QObject*, QEvent* event) override {
    taken_ |= event->type() == QEvent::KeyPress;
    return false;
  }

  clockid_t clock_{};
  bool taken_ = false;
  double painted_ = 0;
};

}  // namespace

int main(int argc, char** argv) {
  Typist typist;
  if (argc < 2 || !typist.Open(QString::fromLocal8Bit(argv[1])))
    return std::fputs("usage: keytimes FILE [PLACES [FIRST]]\n", stderr), 2;
  const int pages = typist.CountPages(), first = argc > 3 ? std::atoi(argv[3]) - 1 : 0;
  const int places = std::min(argc > 2 ? std::atoi(argv[2]) : 5, pages - first);
  std::vector<Key> keys;
  for (int i = 0; i < places; ++i) typist.TypeInto(first + (pages - first) * i / places, keys);
  if (keys.empty()) return std::puts("no text"), 1;
  std::sort(keys.begin(), keys.end(), [](const Key& a, const Key& b) { return a.wait < b.wait; });
  const auto fast = std::count_if(keys.begin(), keys.end(), [](const Key& key) { return key.wait < kGoal; });
  std::printf("%zu keys: %.1f %% below %d ms, half below %.1f, 99 %% below %.1f. Slowest:", keys.size(),
              100.0 * static_cast<double>(fast) / static_cast<double>(keys.size()), kGoal, keys[keys.size() / 2].wait,
              keys[keys.size() * 99 / 100].wait);
  for (std::size_t i = 0; i < std::min<std::size_t>(keys.size(), kListed); ++i) {
    const Key& key = keys[keys.size() - 1 - i];
    std::printf("  %.1f (page %d, key %d)", key.wait, key.page, key.number);
  }
  std::puts("");
}
