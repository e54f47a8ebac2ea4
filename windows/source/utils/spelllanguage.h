// The languages that texts can be written in, as far as the program knows how to part and spell their words.
#pragma once

#include <QString>
#include <optional>
#include <string>
#include <unordered_set>

struct DKDoc;

struct SpellLanguage {
  const char* code;      ///< as the preferences keep it
  const char* patterns;  ///< by which words are parted, or "": a file of the program's folder
  const char* name;
};
constexpr SpellLanguage kSpellLanguages[] = {{"ar", "", "Arabic"},
                                             {"bg", "bg", "Bulgarian"},
                                             {"hr", "hr", "Croatian"},
                                             {"cs", "cs", "Czech"},
                                             {"da", "da", "Danish"},
                                             {"nl", "nl", "Dutch"},
                                             {"en_GB", "en-gb", "English (UK)"},
                                             {"en_US", "en-us", "English (US)"},
                                             {"et", "et", "Estonian"},
                                             {"fa", "", "Farsi(Persian)"},
                                             {"fi", "fi", "Finnish"},
                                             {"fr_FR", "fr", "French"},
                                             {"de_DE", "de-1996", "German"},
                                             {"he", "", "Hebrew"},
                                             {"hu", "hu", "Hungarian"},
                                             {"is", "is", "Icelandic"},
                                             {"ga", "ga", "Irish"},
                                             {"it", "it", "Italian"},
                                             {"pl", "pl", "Polish"},
                                             {"pt_PT", "pt", "Portuguese"},
                                             {"pt_BR", "pt", "Portuguese (Brazilian)"},
                                             {"ro", "", "Romanian"},
                                             {"ru", "ru", "Russian"},
                                             {"sr", "sr-cyrl", "Serbian"},
                                             {"sk", "sk", "Slovak"},
                                             {"sl", "sl", "Slovene"},
                                             {"es", "es", "Spanish"},
                                             {"sv", "sv", "Swedish"},
                                             {"tr", "tr", "Turkish"},
                                             {"uk", "uk", "Ukrainian"},
                                             {"cy", "cy", "Welsh"}};

/// Whether an installed dictionary knows its words, and the package that brings one.
bool SpellerAvailable(const SpellLanguage& language);
QString GetSpellPackage(const SpellLanguage& language);

/// The one of the preferences, else that of the desktop.
int GetSpellLanguageIndex();

/// The one that the document names, if its words can be checked, else that of GetSpellLanguageIndex.
int GetDocumentLanguageIndex(DKDoc* doc);
/// The one that the document names, also without a dictionary, else that of GetSpellLanguageIndex.
int GetNamedLanguageIndex(DKDoc* doc);
/// The language of some words: the usual one, unless it lacks a third of them and the dictionary of another has most.
/// None when no dictionary has them.
std::optional<int> FindLanguageOfWords(const std::unordered_set<std::u16string>& words, int usual);

/// Has the engine part words as the document's language wants it, else as the one of the preferences. Texts that are
/// clearly in another language are parted by that one's patterns.
void SetHyphenationDictionary(DKDoc* doc);
