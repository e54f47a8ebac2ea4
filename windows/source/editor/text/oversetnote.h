// Explains the red square to those who see it for the first time, once they rest.
#pragma once

#include <QTimer>
#include <functional>

class QWidget;

class OversetNote {
 public:
  /// `holds` tells whether text still lacks room when the note comes.
  OversetNote(QWidget& window, std::function<bool()> holds);
  void Request();

 private:
  void show();

  QWidget& window_;
  std::function<bool()> holds_;
  QTimer timer_;
};
