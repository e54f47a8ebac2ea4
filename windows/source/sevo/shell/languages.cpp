/*
 * Chooses the language of the interface at the start and remembers another for the next one.
 * LoadGUILanguage takes the stored code, else a language of the desktop, else asks; then it sets
 * in turn the program's texts, Qt's own texts, the locale for numbers and dates, and the engine's
 * messages. A language counts as available when tablesPath finds its texts, except English, which
 * stands first in the table and needs none. SetLanguageCode changes what is stored, not what is
 * loaded.
 */
#include "sevo/shell/languages.h"

#include <QComboBox>
#include <QCoreApplication>
#include <QFile>
#include <QLibraryInfo>
#include <QLocale>
#include <QTranslator>
#include <algorithm>

#include "global/gstr.h"
#include "global/vnkfile.h"
#include "platform/dialog.h"
#include "platform/profile.h"
#include "platform/resource.h"
#include "utils/appservices.h"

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

// In use now, and stored for the next start; both point into the table above and are never null.
const UILanguage *loaded = &kLanguages[0], *next = loaded;

// The texts of a language: built into the program, or in a folder beside it.
QString tablesPath(const char* code) {
  const QString name = QStringLiteral("languages/%1").arg(code);
  const QString beside = QString::fromStdString(vnkPathJoin(GetDataFolder(), name.toStdString()));
  return QFile::exists(beside) ? beside : QStringLiteral(":/") + name;
}

class CGUILangDlg : public CDialog {
 public:
  explicit CGUILangDlg(const std::vector<const UILanguage*>& available) : CDialog("GUILanguage") {
    for (const UILanguage* language : available)
      Item<QComboBox>("language")->addItem(QString::fromUtf8(language->nativeName));
    Bind("language", choice);
  }
  int choice = 0;
};

// What Qt says itself, on the buttons of its dialogs and in those that ask for files.
void translateQt() {
  static QTranslator translator;
  // Taken out before it loads anew; the object is static because Qt keeps just a pointer to it.
  QCoreApplication::removeTranslator(&translator);
  if (translator.load(QLocale(loaded->shortCode), "qtbase", "_", QLibraryInfo::path(QLibraryInfo::TranslationsPath)))
    QCoreApplication::installTranslator(&translator);
}

}  // namespace

std::vector<const UILanguage*> GetAvailableLanguages() {
  std::vector<const UILanguage*> available{&kLanguages[0]};
  for (const UILanguage& language : kLanguages) {
    if (&language != available[0] && QFile::exists(tablesPath(language.code))) available.push_back(&language);
  }
  return available;
}

const UILanguage* FindUILanguage(const QStringList& wanted) {
  const std::vector<const UILanguage*> available = GetAvailableLanguages();
  for (QString code : wanted) {
    // Cuts the code back at its last hyphen: "de-AT" is tried, then "de", then it is empty and the
    // next wish has its turn.
    for (; !code.isEmpty(); code.truncate(std::max(code.lastIndexOf(u'-'), qsizetype{0}))) {
      for (const UILanguage* language : available) {
        if (code == QLatin1String(language->shortCode)) return language;
      }
    }
  }
  return nullptr;
}

bool LoadGUILanguage() {
  const std::vector<const UILanguage*> available = GetAvailableLanguages();
  const QString stored = profile().value("GUILang/Name").toString();
  // A system locale of C says nothing about the user, so it leads to English, as a stored code
  // without tables does.
  const bool desktop = stored.isEmpty() && QLocale::system().language() != QLocale::C;
  const UILanguage* chosen = desktop ? FindUILanguage(QLocale::system().uiLanguages()) : available[0];
  for (const UILanguage* language : available) {
    if (stored.compare(QLatin1String(language->code), Qt::CaseInsensitive) == 0) chosen = language;
  }
  if (!chosen) {
    // Reached when none of the desktop's languages is available; the index in the combo box is
    // that in the list.
    CGUILangDlg dialog(available);
    if (dialog.DoModal() != QDialog::Accepted) return false;
    chosen = available[static_cast<std::size_t>(dialog.choice)];
    SetLanguageCode(chosen->code);
  }
  loaded = next = chosen;
  setResourceLanguage(chosen == available[0] ? QString() : tablesPath(chosen->code));
  translateQt();
  // Dates and numbers are written as in the language, or as the desktop has them for it.
  const QLocale own(chosen == available[0] ? "en-GB" : chosen->shortCode), system = QLocale::system();
  // A desktop set to Austrian German keeps its own formats for German; one in another language
  // gives way to the formats of the interface.
  QLocale::setDefault(system.language() == own.language() ? system : own);
  const std::string messages = vnkPathJoin(GetDataFolder(), std::string("gstr-") + chosen->code + ".txt");
  // Freed first, so that messages of an earlier language do not remain when this one has no file.
  dkGStrFree();
  if (vnkFileExists(messages)) dkGStrInit(messages);
  return true;
}

const UILanguage& GetUILanguage() {
  return *loaded;
}

const UILanguage& GetNextUILanguage() {
  return *next;
}

void SetLanguageCode(const QString& code) {
  profile().setValue("GUILang/Name", code);
  for (const UILanguage& language : kLanguages) {
    // A code that is not in the table is stored all the same, but leaves next as it was.
    if (code == QLatin1String(language.code)) next = &language;
  }
}
