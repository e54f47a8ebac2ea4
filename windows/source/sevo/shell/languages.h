// The languages of the interface. Each but English has a folder with tables of texts, named by its code: in
// resources/languages, or in the folder "languages" beside the program, where one can be added or corrected without
// building.
#pragma once

#include <QStringList>
#include <vector>

struct UILanguage {
  const char* code;        ///< names the files of the language
  const char* name;        ///< in English
  const char* shortCode;   ///< as locales and web addresses have it
  const char* nativeName;  ///< for people who look for theirs
};

/// English first, then those that are installed.
std::vector<const UILanguage*> GetAvailableLanguages();

/// The first of these that is installed, by codes such as "pt-BR"; "de" serves for "de-AT". nullptr when there is none.
const UILanguage* FindUILanguage(const QStringList& wanted);

/// Sets the interface, the engine's messages and the way of writing numbers to the stored language, or without one to
/// the desktop's. Asks when the desktop speaks none of them; false when the user gave no answer.
bool LoadGUILanguage();
const UILanguage& GetUILanguage();
/// Stored for the next start.
void SetLanguageCode(const QString& code);
/// The one in use, unless another has been stored since.
const UILanguage& GetNextUILanguage();
