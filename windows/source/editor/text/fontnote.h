// Tells who types, once he rests, which letters the font of the text lacks and where they were taken from.
#pragma once

#include <QString>
#include <QTimer>

#include "dkd/layout/dktlstory.h"

class FontNote {
 public:
  FontNote();

  /// Looks at characters that were just typed.
  void Look(const DKTLStory& story, std::uint32_t first, std::uint32_t end);

 private:
  QTimer timer_;
  QString letters_, lacking_, used_;  ///< the letters, and the names of both fonts
};
