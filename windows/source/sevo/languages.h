// The languages of the interface. Each but English has a table in resources/languages, named by its code.
#pragma once

#include <QString>
#include <vector>

struct UILanguage {
  const char* code;        ///< names the files of the language
  const char* name;        ///< in English
  const char* shortCode;   ///< as locales and web addresses have it
  const char* nativeName;  ///< for people who look for theirs
};

/// English first, then those that are installed.
std::vector<const UILanguage*> GetAvailableLanguages();

/// Sets the interface and the engine's messages to the stored language, or without one to the desktop's.
void LoadGUILanguage();
/// The code of the language in use.
QString GetLanguageCode();
/// Stored for the next start.
void SetLanguageCode(const QString& code);
