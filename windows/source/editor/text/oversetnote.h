// Says that text has no room, and explains the red square above the page once typing rests. Neither takes a key.
#pragma once

#include <QTimer>
#include <functional>

class OversetNote {
 public:
  /// `holds` tells whether text still lacks room when the notice comes.
  explicit OversetNote(std::function<bool()> holds);
  /// Text has lost its room, or found it.
  void Begin();
  void End();
  /// Something else has changed, which may have made room.
  void Check();

 private:
  void show();

  std::function<bool()> holds_;
  QTimer timer_;
  bool told_ = false;
  int notice_ = 0;
};
