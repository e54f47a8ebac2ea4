// Texts of the engine for the window.
#pragma once

#include <QString>

#include "global/ichar.h"

inline QString toQt(istrview text) {
  return QString::fromUtf16(text.data(), static_cast<qsizetype>(text.size()));
}
