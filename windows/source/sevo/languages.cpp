/*
 * Chooses the interface language at the start and lists those that can be chosen.
 * GetAvailableLanguages keeps the entries of kLanguages that have a text table among the program's
 * resources, and LoadGUILanguage picks one of them by the stored code or the desktop and notes it
 * in `loaded`. SetLanguageCode writes only the profile, so GetLanguageCode goes on giving the
 * language in use.
 */
#include "sevo/languages.h"

#include <QFile>
#include <QLocale>

#include "global/gstr.h"
#include "global/vnkfile.h"
#include "platform/profile.h"
#include "platform/resource.h"
#include "sevo/appservices.h"

namespace {

constexpr UILanguage kLanguages[] = {
    {"en", "English (UK)", "en", "English"},
    {"enu", "English (US)", "en-US", "English (US)"},
    {"deu", "German", "de", "Deutsch"},
    {"CHS", "Chinese (Simplified)", "zh-CN", "中文 (简体)"},
    {"CHT", "Chinese (Traditional)", "zh-TW", "繁體中文"},
    {"csy", "Czech", "cs", "Čeština"},
    {"dan", "Danish", "da", "Dansk"},
    {"ESN", "Spanish", "es", "Español"},
    {"FIN", "Finnish", "fi", "Suomalainen"},
    {"FRA", "French", "fr", "Français"},
    {"HUN", "Hungarian", "hu", "Magyar"},
    {"ITA", "Italian", "it", "Italiano"},
    {"nld", "Dutch", "nl", "Nederlands"},
    {"PLK", "Polish", "pl", "Polskie"},
    {"PT", "Portuguese", "pt", "Português"},
    {"PTB", "Portuguese (Brazil)", "pt-BR", "Português (Brasil)"},
    {"ROM", "Romanian", "ro", "Română"},
    {"rus", "Russian", "ru", "Русский"},
    {"SKY", "Slovak", "sk", "slovenský"},
    {"SLV", "Slovenian", "sl", "Slovenščina"},
    {"SRM", "Serbian", "sr-RS", "Српски"},
    {"SVE", "Swedish", "sv", "svenska"},
    {"TRK", "Turkish", "tr", "Türk"},
};

QString loaded = "en";

// The language of the desktop, as exactly as there is one: "pt-BR" before "pt".
const UILanguage* desktopLanguage(const std::vector<const UILanguage*>& available) {
  // The desktop lists its languages by preference, so they form the outer loop: its first wish
  // that is available wins, wherever it stands in the table.
  for (const QString& wanted : QLocale::system().uiLanguages()) {
    for (const UILanguage* language : available) {
      if (wanted == QLatin1String(language->shortCode)) return language;
    }
  }
  return available[0];
}

}  // namespace

std::vector<const UILanguage*> GetAvailableLanguages() {
  // English goes in without a test, so available[0] exists for the fallbacks.
  std::vector<const UILanguage*> available{&kLanguages[0]};
  for (const UILanguage& language : kLanguages) {
    if (QFile::exists(QStringLiteral(":/languages/%1.txt").arg(language.code))) available.push_back(&language);
  }
  return available;
}

void LoadGUILanguage() {
  const std::vector<const UILanguage*> available = GetAvailableLanguages();
  const QString stored = profile().value("GUILang/Name").toString();
  // A stored code whose language is not available ends in English; the desktop is asked only when
  // nothing is stored.
  const UILanguage* chosen = stored.isEmpty() ? desktopLanguage(available) : available[0];
  for (const UILanguage* language : available) {
    if (stored.compare(QLatin1String(language->code), Qt::CaseInsensitive) == 0) chosen = language;
  }
  loaded = chosen->code;
  setResourceLanguage(loaded);
  // For German this is gstr-deu.txt in the program folder. Without the file the engine's messages
  // stay as they are.
  const std::string messages = vnkPathJoin(GetProgramFolder(), "gstr-" + loaded.toStdString() + ".txt");
  if (vnkFileExists(messages)) dkGStrInit(messages);
}

QString GetLanguageCode() {
  return loaded;
}

void SetLanguageCode(const QString& code) {
  profile().setValue("GUILang/Name", code);
}
