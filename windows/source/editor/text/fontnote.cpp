/*
 * Gathers the typed letters that were taken from another font and names them in one status message
 * when no more of them come for half a second.
 */
#include "editor/text/fontnote.h"

#include <algorithm>

#include "dkd/font/dkfontnames.h"
#include "dkd/layout/dktlplace.h"
#include "platform/resource.h"
#include "utils/appservices.h"

namespace {

constexpr int kRest = 500;             // milliseconds
constexpr qsizetype kMostLetters = 8;  // that are named

QString nameOf(const DKTLStory& story, std::uint32_t at) {
  return QString::fromStdString(dkFontGetReadableName(story.styles[story.chars[at].style].font));
}

}  // namespace

FontNote::FontNote() {
  timer_.setSingleShot(true);
  timer_.setInterval(kRest);
  QObject::connect(&timer_, &QTimer::timeout, &timer_, [this] {
    SetStatusText(lacking_.isEmpty()
                      ? translated("The font of this text lacks \"%1\": taken from %2.").arg(letters_, used_)
                      : translated("The font %1 lacks \"%2\": taken from %3.").arg(lacking_, letters_, used_));
    // The next message names only letters typed after this one.
    letters_.clear();
  });
}

void FontNote::Look(const DKTLStory& story, std::uint32_t first, std::uint32_t end) {
  for (std::uint32_t at = first; at < end; ++at) {
    if (!(story.chars[at].flags & DKTL_OTHER_FONT)) continue;
    // The text around it has the font that was meant.
    std::uint32_t other = at;
    while (other > 0 && (story.chars[other].flags & DKTL_OTHER_FONT || story.chars[other].code == kNoCode)) --other;
    // The walk back stops at the first character in its own font, or at 0.
    const QString lacking = nameOf(story, other), used = nameOf(story, at);
    if (lacking == used) continue;  // files have parts of fonts; nobody sees that a letter comes from the whole one
    const QString letter = QString::fromStdU16String(dkTLCharGetStr(story, at));
    // Each letter is named once, and the limit counts UTF-16 units.
    if (letters_.size() < kMostLetters && !letters_.contains(letter)) letters_ += letter;
    lacking_ = lacking;
    used_ = used;
    // Starting a running timer sets it back, so the message waits for the last such letter.
    timer_.start();
  }
}
