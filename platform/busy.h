// Long work on the main thread: only one window takes the user's input meanwhile.
#pragma once

#include <QElapsedTimer>
#include <QObject>
#include <QPointer>
#include <functional>
#include <memory>
#include <vector>

class QWidget;

/// While it lives, input reaches only `window` and its children; painting goes on everywhere. Idle updates and the
/// editor's timers ask `busy` and wait.
class CBusyScope : public QObject {
 public:
  explicit CBusyScope(QWidget& window);
  ~CBusyScope() override;

  /// Whether the user wants to stop. Cheap enough for inner loops; lets events through now and then.
  bool Poll();
  void Stop() { stop_ = true; }

  bool stopped() const { return stop_; }
  static bool busy();

 protected:
  bool eventFilter(QObject* watched, QEvent* event) override;

 private:
  QPointer<QWidget> window_;
  QElapsedTimer last_;
  bool stop_ = false;
};

/// For work that any input interrupts, like the drawing of a page: what the user did meanwhile is kept and delivered
/// when the scope ends. Only scrolling goes on at once.
class CInputWatch : public QObject {
 public:
  CInputWatch();
  ~CInputWatch() override;

  /// Lets events through; true when input waits.
  bool Poll();
  /// Ends the work that is being watched as an input would.
  static void Interrupt();

  /// Runs what the user asked for without input events, as screen readers and the desktop's own menu bar do: now, or
  /// when the work that it interrupts has ended.
  static void RunBetween(std::function<void()> command);

 protected:
  bool eventFilter(QObject* watched, QEvent* event) override;

 private:
  struct Kept {
    QPointer<QObject> receiver;
    std::unique_ptr<QEvent> event;
  };
  std::vector<Kept> kept_;
  std::vector<std::function<void()>> commands_;
  bool stop_ = false;
};
