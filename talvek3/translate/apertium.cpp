// All paragraphs go through it at once, as a web page in our private folder. The package transfuse keeps marks on their
// words when these change places; without it every third one would lie on another word.
#include "talvek3/translate/apertium.h"

#include <unicode/uloc.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <memory>
#include <set>

#include "global/ichartype.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkprogram.h"
#include "global/vnkprogress.h"
#include "talvek3/translate/transmarkup.h"

namespace {

constexpr char kPairs[] = "/usr/share/apertium/modes";
constexpr std::size_t kSample = 4000;  // bytes of the text that tell its language
constexpr int kStep = 20;              // milliseconds

struct Pair {
  std::string from, to;  ///< as Apertium writes them: "eng", "spa"
  std::string mode;
};

bool isInstalled(std::string_view program) {
  const char* path = std::getenv("PATH");
  // An unset PATH counts as /usr/bin; with an empty one nothing is found.
  for (std::string_view rest = path ? path : "/usr/bin"; !rest.empty();) {
    const std::string_view folder = rest.substr(0, rest.find(':'));
    if (vnkFileExists(vnkPathJoin(folder, program))) return true;
    // The last folder has no colon behind it, so the step is limited to what is left.
    rest.remove_prefix(std::min(folder.size() + 1, rest.size()));
  }
  return false;
}

// Brings codes to one form in which they can be compared: "eng" and "en" both give "en", and
// "por_BR" gives "pt-BR". What ICU can't read comes back unchanged.
std::string codeOf(std::string_view language) {  // "spa" is "es"
  const std::string id(language);
  char code[ULOC_FULLNAME_CAPACITY] = {}, country[ULOC_COUNTRY_CAPACITY] = {};
  UErrorCode error = U_ZERO_ERROR;
  uloc_getLanguage(id.c_str(), code, sizeof code, &error);
  uloc_getCountry(id.c_str(), country, sizeof country, &error);
  if (U_FAILURE(error) || !*code) return id;
  return *country ? std::string(code) + '-' + country : code;
}

// A mode counts when its name has exactly one dash, as "eng-spa.mode"; "eng-spa-tagger.mode" would
// be left out. A missing folder gives an empty list, as the iterator is opened with an error code
// instead of throwing. Sorting makes the choices that depend on the order the same each time.
std::vector<Pair> findPairs() {
  std::vector<Pair> pairs;
  std::error_code error;
  for (const auto& each : std::filesystem::directory_iterator(kPairs, error)) {
    const std::string name = each.path().stem().string();
    const std::size_t dash = name.find('-');
    if (each.path().extension() == ".mode" && dash != std::string::npos &&
        name.find('-', dash + 1) == std::string::npos)
      pairs.push_back({name.substr(0, dash), name.substr(dash + 1), name});
  }
  std::sort(pairs.begin(), pairs.end(), [](const Pair& a, const Pair& b) { return a.mode < b.mode; });
  return pairs;
}

int checkInstalled() {
  // The program tf-extract shows that the package transfuse is there.
  if (!isInstalled("apertium") || !isInstalled("tf-extract") || findPairs().empty())
    return vnkErrorSet(
        VNK_NOT_AVAILABLE,
        "Translation needs the packages apertium and transfuse, and one for each pair of languages, such "
        "as apertium-eng-spa");
  return 0;
}

// A program that reads a file of ours, which goes with it.
class Run {
 public:
  // The program has to stop before its file goes. This also ends runs that were cancelled or never
  // waited for, as when findLanguage returns early.
  ~Run() {
    program.Stop();
    if (!path_.empty()) vnkUnlink(path_);
  }
  int Start(const std::string& mode, std::string_view format, std::string_view text, bool marksUnknown) {
    if (const int error = vnkTmpName(path_)) return error;
    if (const int error = vnkWriteFile(path_, text)) return error;
    std::vector<std::string> words{"apertium", "-f", std::string(format), mode, path_};
    // With -u Apertium leaves out the star before unknown words, which findLanguage counts but a
    // translation must not show.
    if (!marksUnknown) words.insert(words.begin() + 1, "-u");
    // TMPDIR is the folder of our own file, so temporary files of programs that follow it land
    // there too.
    return program.Start(words, {"APERTIUM_TRANSFUSE=1", "LC_ALL=C.UTF-8",
                                 "TMPDIR=" + std::filesystem::path(path_).parent_path().string()});
  }
  int Wait(VNKProgress& progress) {
    // Looks for a cancel between waits of 20 milliseconds. The program still runs when this
    // returns VNK_CANCEL; the destructor stops it.
    while (!program.Wait(kStep))
      if (progress.CheckCancel()) return VNK_CANCEL;
    // An empty output counts as a failure even when the status is 0.
    if (program.status() == 0 && !program.output.empty()) return 0;
    return vnkErrorSet(VNK_SYSTEM, "Apertium could not translate the text: %s",
                       program.complaints.substr(0, 500).c_str());
  }
  VNKProgram program;

 private:
  std::string path_;
};

// The text without its tags, for guessing the language. The limit is checked between paragraphs,
// so the last one is taken whole and the result may pass 4000 bytes.
std::string plainText(const std::vector<std::string>& paragraphs) {
  std::string text;
  bool inTag = false;
  for (std::size_t i = 0; i < paragraphs.size() && text.size() < kSample; ++i) {
    for (const char c : paragraphs[i]) {
      if (!inTag && c != '<') text += c;
      // The ">" still belongs to the tag, so "<b>a</b>" gives "a".
      inTag = c == '<' || (inTag && c != '>');
    }
    text += '\n';
  }
  return text;
}

}  // namespace

TransLanguage transFindLanguage(std::string_view code) {
  const std::string id(code);
  // The code itself stands in for a name that ICU can't give or that is longer than 128 units.
  const auto nameIn = [&id](const char* language) {
    UChar name[128];
    UErrorCode error = U_ZERO_ERROR;
    const std::int32_t length = uloc_getDisplayName(id.c_str(), language, name, 128, &error);
    return U_FAILURE(error) ? id : istrtoUTF8(istrview(name, static_cast<std::size_t>(length)));
  };
  return {id, nameIn("en"), nameIn(id.c_str()), uloc_isRightToLeft(id.c_str()) != 0};
}

int Apertium::GetLanguages(std::vector<TransLanguage>& languages) {
  if (const int error = checkInstalled()) return error;
  std::set<std::string> codes;
  // Several pairs may lead into one language; the set lists it once.
  for (const Pair& pair : findPairs()) codes.insert(codeOf(pair.to));
  for (const std::string& code : codes) languages.push_back(transFindLanguage(code));
  std::sort(languages.begin(), languages.end(), [](const auto& a, const auto& b) { return a.name < b.name; });
  return 0;
}

// Counts stretches of letters, so "don't" makes two words.
static std::ptrdiff_t countWords(const std::string& text) {
  std::ptrdiff_t words = 0;
  bool inside = false;
  for (const ichar c : utf8toistr(text)) {
    const bool isLetter = vnkIsAlpha(char32_t{c});
    words += isLetter && !inside;
    inside = isLetter;
  }
  return words;
}

// The text's language is the one of whose words the fewest are unknown. That is at most half of them in its own, and
// nearly all in others.
static int findLanguage(const std::vector<Pair>& pairs, const std::string& text, VNKProgress& progress,
                        std::string& found) {
  std::vector<std::string> known;
  std::vector<std::unique_ptr<Run>> runs;
  for (const Pair& pair : pairs) {
    // One run for each source language, with the first of its pairs. known and runs grow together,
    // and known[i] below relies on that.
    if (std::find(known.begin(), known.end(), pair.from) != known.end()) continue;
    known.push_back(pair.from);
    runs.push_back(std::make_unique<Run>());
    // All programs start before the first is waited for, so they work side by side. An error here
    // destroys the runs and so stops those already started.
    if (const int error = runs.back()->Start(pair.mode, "txt", text, true)) return error;
  }
  std::ptrdiff_t fewest = PTRDIFF_MAX;
  for (std::size_t i = 0; i < runs.size(); ++i) {
    if (const int error = runs[i]->Wait(progress)) return error;
    const std::ptrdiff_t unknown = std::ranges::count(runs[i]->program.output, '*');
    // On a tie the earlier language stays.
    if (unknown < fewest) found = known[i];
    fewest = std::min(fewest, unknown);
  }
  constexpr std::ptrdiff_t kTells = 6;  // words; names are unknown everywhere
  // Of 30 words 20 may be unknown, while 21 are an error. Below 6 words the best guess is taken
  // without this check.
  const std::ptrdiff_t words = countWords(text);
  if (words >= kTells && fewest > words * 2 / 3)
    return vnkErrorSet(VNK_NOT_AVAILABLE, "No installed package knows the language of this text");
  return 0;
}

int Apertium::Translate(std::vector<std::string>& paragraphs, const std::string& to, VNKProgress& progress) {
  if (const int error = checkInstalled()) return error;
  const std::vector<Pair> pairs = findPairs();
  std::string language;
  // A language that the caller gives counts only if a package has it; otherwise it is guessed like
  // a missing one. The variable keeps the spelling of the package, which the search for the pair
  // compares exactly.
  for (const Pair& pair : pairs)
    if (!from.empty() && codeOf(pair.from) == codeOf(from)) language = pair.from;
  if (language.empty())
    if (const int error = findLanguage(pairs, plainText(paragraphs), progress, language)) return error;
  // The caller finds here the language that was used, given or guessed, even if a check below
  // fails.
  from = codeOf(language);
  const auto pair = std::find_if(pairs.begin(), pairs.end(), [&](const Pair& each) {
    return each.from == language && codeOf(each.to) == codeOf(to);
  });
  const TransLanguage source = transFindLanguage(from), target = transFindLanguage(codeOf(to));
  // Comes before the check for a pair, so that the message tells the real reason.
  if (source.code == target.code)
    return vnkErrorSet(VNK_NOT_AVAILABLE, "The text is in %s already", target.name.c_str());
  if (pair == pairs.end())
    return vnkErrorSet(VNK_NOT_AVAILABLE, "No installed package translates from %s into %s", source.name.c_str(),
                       target.name.c_str());
  progress.Status(0, "Translating from %s into %s", source.name.c_str(), target.name.c_str());

  std::string page = "<html><body>\n";
  for (std::size_t i = 0; i < paragraphs.size(); ++i) transAppendParagraph(page, i, paragraphs[i]);
  page += "</body></html>\n";
  Run run;
  if (const int error = run.Start(pair->mode, "html", page, false)) return error;
  if (const int error = run.Wait(progress)) return error;

  // Has one empty text for each paragraph to begin with, so the numbers given to the paragraphs in
  // the page fit as indexes. The caller's paragraphs are replaced only here at the end, and an
  // error before leaves them as they were.
  std::vector<std::string> translated(paragraphs.size());
  transTakeParagraphs(run.program.output, translated);
  paragraphs = std::move(translated);
  return 0;
}
