// Says that text has no room in its place, and once typing rests, where it went and what helps. Neither takes a key.
#pragma once

#include <QTimer>

#include "editor/text/textchange.h"

class CTalvekSevoView;
class TextEditor;

class OversetNote {
 public:
  OversetNote(CTalvekSevoView& view, TextEditor& editor);
  /// Text has lost its room, or found it.
  void Tell(TextRest rest);
  /// Something else has changed, which may have made room.
  void Check();

 private:
  TextRest find() const;
  void show();
  void explainHidden(int page);
  void explainInWhite(int page);
  void showRest();

  CTalvekSevoView& view_;
  TextEditor& editor_;
  QTimer timer_;
  TextRest told_ = TextRest::None;
  int notice_ = 0;
};
