/*
 * Shows the state of a long task in three lines and a bar, fed through the callbacks that the
 * constructor gives to progress_. The window appears only when the task polls after half a second,
 * so short tasks show none; the stop button reaches the task through the result of poll.
 */
#include "utils/progress.h"

#include <QLabel>
#include <QProgressBar>
#include <QPushButton>
#include <algorithm>

namespace {
constexpr int kShowAfter = 500;  // milliseconds
}

CProgressDialog::CProgressDialog(const QString& title, QWidget* parent) : CDialog("Progress", parent), busy_(*this) {
  setWindowTitle(title);
  setWindowModality(Qt::WindowModal);
  for (const char* line : {"line0", "line1", "line2"}) Item<QLabel>(line)->setText({});
  Item<QProgressBar>("bar")->setRange(0, 100);
  connect(Item<QPushButton>("stop"), &QPushButton::clicked, this, [this] { busy_.Stop(); });
  progress_.SetCallbacks(
      {[this](int level, const std::string& text) { SetStatusText(level, QString::fromStdString(text)); },
       [this](int percent) { SetPercent(percent); }, [this] { return poll(); }});
  started_.start();
}

void CProgressDialog::SetStatusText(int line, const QString& text) {
  if (line < 0 || line > 2) return;
  static constexpr const char* kLines[] = {"line0", "line1", "line2"};
  Item<QLabel>(kLines[line])->setText(text);
  if (line == 0) Item<QLabel>("line1")->setText({});
}

void CProgressDialog::SetPercent(int percent) {
  Item<QProgressBar>("bar")->setValue(std::clamp(percent, 0, 100));
}

bool CProgressDialog::poll() {
  if (!isVisible() && started_.elapsed() > kShowAfter) show();
  return busy_.Poll();
}
