// Who translates: what people have chosen in the preferences, else what the edition brings.
#pragma once

#include <QString>
#include <memory>

#include "talvek3/translate/transtext.h"

class CMainFrame;

struct ChosenTranslator {
  std::unique_ptr<Translator> translator;
  QString who;  ///< and where the text goes for that
};
/// `page`: of one page; else of a document.
ChosenTranslator GetTranslator(bool page);

/// The online service's address; empty when nobody has named one.
QString GetOnlineAddress();

void AddTranslationPreferences(CMainFrame& frame);
