/*
 * Picks an entry of kSpellLanguages from the document's catalog, the preferences or the desktop,
 * and hands it on as an index or as settings of the engine. findLanguage matches codes, and
 * languageOf weighs the document against the user's choice. FindLanguageOfWords judges by the
 * words themselves instead, counting the unknown ones in one dictionary after another.
 */
#include "utils/spelllanguage.h"

#include <QLocale>
#include <algorithm>

#include "dkd/document/dkdoc.h"
#include "dkd/document/dklayoutinfo.h"
#include "dkd/document/dksettings.h"
#include "dkd/object/dknames.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkspell.h"
#include "utils/appservices.h"
#include "utils/prefs.h"

namespace {

// "de-AT" is German, too.
const SpellLanguage* findLanguage(std::string code) {
  // An equal code goes first, then the first entry with the same part before the underscore:
  // "de-AT" gives de_DE, "en_AU" gives en_GB. The result points into kSpellLanguages, since
  // callers get the index by subtraction.
  std::replace(code.begin(), code.end(), '-', '_');
  const auto isLike = [&code](const SpellLanguage& each) {
    const std::string_view known = each.code;
    return known.substr(0, known.find('_')) == code.substr(0, code.find('_'));
  };
  const auto* end = std::end(kSpellLanguages);
  const auto* found =
      std::find_if(std::begin(kSpellLanguages), end, [&](const auto& each) { return code == each.code; });
  if (found == end) found = std::find_if(std::begin(kSpellLanguages), end, isLike);
  return found == end ? nullptr : found;
}

// What the document names, else what the user has chosen. That one also tells which English "en" is.
const SpellLanguage& languageOf(DKDoc* doc) {
  const SpellLanguage& own = kSpellLanguages[GetSpellLanguageIndex()];
  const std::string named(dkDictGet(doc->catalog, DKN.Lang).asString());
  const SpellLanguage* language = findLanguage(named);
  // "en" alone finds en_GB, but with en_US as the user's choice "en_US" starts with "en_", so that
  // choice stays.
  return language && !std::string_view(own.code).starts_with(named + '_') ? *language : own;
}

}  // namespace

bool SpellerAvailable(const SpellLanguage& language) {
  const VNKErrorGuard guard;
  return vnkSpellGet(language.code) != nullptr;
}

// Debian's names; most follow the language's code.
QString GetSpellPackage(const SpellLanguage& language) {
  // For codes not in this table the name is built: pt_BR gives hunspell-pt-br.
  constexpr std::pair<std::string_view, const char*> kOthers[] = {
      {"et", "myspell-et"}, {"fa", "myspell-fa"},          {"ga", "myspell-ga"},
      {"cy", "aspell-cy"},  {"fi", "libenchant-2-voikko"}, {"fr_FR", "hunspell-fr"}};
  for (const auto& [code, package] : kOthers) {
    if (code == language.code) return QLatin1String(package);
  }
  return QStringLiteral("hunspell-") + QString(QLatin1String(language.code)).toLower().replace(u'_', u'-');
}

int GetSpellLanguageIndex() {
  const SpellLanguage* language = findLanguage(GetTalvekPreferences().language);
  if (!language) language = findLanguage(QLocale::system().name().toStdString());
  // en_GB is in the table, so there is an entry at last and the subtraction below holds.
  if (!language) language = findLanguage("en_GB");
  return static_cast<int>(language - kSpellLanguages);
}

int GetDocumentLanguageIndex(DKDoc* doc) {
  const int own = GetSpellLanguageIndex();
  const SpellLanguage& named = languageOf(doc);
  return SpellerAvailable(named) ? static_cast<int>(&named - kSpellLanguages) : own;
}

int GetNamedLanguageIndex(DKDoc* doc) {
  return static_cast<int>(&languageOf(doc) - kSpellLanguages);
}

std::optional<int> FindLanguageOfWords(const std::unordered_set<istr>& words, int usual) {
  constexpr std::size_t kFewest = 20;  // that tell anything
  const VNKErrorGuard guard;
  const auto countUnknown = [&words](int index) {
    // Without a dictionary all words count as unknown, so such a language can't win the loop
    // below.
    VNKSpeller* speller = vnkSpellGet(kSpellLanguages[index].code);
    return speller ? std::ranges::count_if(words, [&](const istr& word) { return !vnkSpellIsWord(*speller, word); })
                   : std::ssize(words);
  };
  if (words.size() < kFewest) return usual;
  const std::ptrdiff_t unknown = countUnknown(usual);
  // Of 60 words, up to 20 unknown ones keep the usual language. With 24, another one must have
  // fewer than 12 unknown; on a tie the earlier entry wins.
  if (unknown * 3 <= std::ssize(words)) return usual;
  std::optional<int> best;
  std::ptrdiff_t fewest = unknown / 2;
  for (int i = 0; i < static_cast<int>(std::size(kSpellLanguages)); ++i) {
    const std::ptrdiff_t count = i == usual ? unknown : countUnknown(i);
    if (count >= fewest) continue;
    fewest = count;
    best = i;
  }
  return best;
}

void SetHyphenationDictionary(DKDoc* doc) {
  // The named language counts here even without a dictionary, unlike in GetDocumentLanguageIndex.
  const SpellLanguage* language = &languageOf(doc);
  const std::string file = *language->patterns ? std::string("hyph-") + language->patterns + ".tex" : std::string();
  dkSettings().hyphenation = vnkPathJoin(GetDataFolder(), "hyphenation") + "/" + file;
  dkSettings().spelling = language->code;
  dkDocSetHyphenation(doc, GetTalvekPreferences().hyphenation);
}
