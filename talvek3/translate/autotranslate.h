// Pages that a machine translates.
#pragma once

#include "talvek3/translate/transtext.h"

struct TransTask {
  int first = 0, last = -1;  ///< pages from 0
  std::string to;            ///< language
  bool flip = false;         ///< the pages are mirrored then, as text from the right wants it
};
/// Translates all text of these pages. Returns 0 or an error code; VNK_NOT_AVAILABLE when they have none. `done` tells
/// what has become of it.
int dkTranslatePages(DKDoc* doc, Translator& translator, const TransTask& task, VNKProgress& progress, TransDone& done);
