// Texts of the engine for the window.
#pragma once

#include <QString>

#include "global/ichar.h"

inline QString toQt(istrview text) {
  return QString::fromUtf16(text.data(), static_cast<qsizetype>(text.size()));
}
/// A word of a document within a sentence of ours, which keeps its direction even when that word begins it.
inline QString toQtWithin(istrview text) {
  const QString word = toQt(text);
  return word.isRightToLeft() ? u'\u2068' + word + u'\u2069' : word;
}
