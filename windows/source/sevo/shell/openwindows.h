// Each window is a process of its own. Who opens a document that one of them has already is shown that window.
#pragma once

#include <QLocalServer>
#include <functional>
#include <memory>

/// Brings the window to the front that has this file open, in another process. False when there is none.
bool ShowWindowWith(const QString& path);

/// Answers such wishes for the document of this window.
class OpenWindow {
 public:
  explicit OpenWindow(std::function<void()> show) : show_(std::move(show)) {}
  /// Empty while there is none.
  void SetDocument(const QString& path);

 private:
  std::function<void()> show_;
  QString path_;
  std::unique_ptr<QLocalServer> server_;
};
