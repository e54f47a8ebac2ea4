// A document in another language, as a file of its own.
#pragma once

#include "talvek3/translate/autotranslate.h"

struct TransFileTask : TransTask {
  bool sideBySide = false;  ///< pages twice as wide, with the original on the left
};
/// Translates a copy of what `source` holds and writes it to `target`. Pages that aren't asked for are left out of it.
int dkTranslateToFile(const std::string& source, const std::string& target, Translator& translator,
                      const TransFileTask& task, VNKProgress& progress, TransDone& done);

/// "report-es" for "report" and "es".
std::string transProposeName(const std::string& name, const std::string& language);
