// Says that text has no room, and explains the red square above the page once typing rests. Neither takes a key.
#pragma once

#include <QTimer>
#include <functional>

class CTalvekSevoView;

class OversetNote {
 public:
  /// `findPage` tells on which page text still lacks room when the notice comes; -1 when it has found some.
  OversetNote(CTalvekSevoView& view, std::function<int()> findPage);
  /// Text has lost its room, or found it.
  void Begin();
  void End();
  /// Something else has changed, which may have made room.
  void Check();

 private:
  void show();

  CTalvekSevoView& view_;
  std::function<int()> findPage_;
  QTimer timer_;
  bool told_ = false;
  int notice_ = 0;
};
