#include "corvan2/page/columns/columnspeech.h"

#include <algorithm>
#include <vector>

#include "corvan2/page/basics/vnkpage.h"
#include "global/ichartype.h"

namespace {

constexpr std::string_view kIdeographs = "zh";  // or Japanese

// Most of their letters. These have no patterns that would tell it.
bool haveIdeographs(const VNKPage& page, const std::vector<const VNKLine*>& lines) {
  std::size_t letters = 0, ideographs = 0;
  for (const VNKLine* line : lines) {
    for (const ichar c : vnkLineText(page, *line)) {
      letters += vnkIsAlpha(char32_t{c});
      ideographs += vnkIsIdeograph(char32_t{c});
    }
  }
  return 2 * ideographs > letters;
}

// Whether the most frequent words of a text's language are rare in the one beside it. Contents and program text have
// few of any language.
bool hasOwnLanguage(const VNKPageWords& text, const VNKPageWords& beside) {
  constexpr int kFew = 3;                      // words
  constexpr double kTimes = 3, kShare = 0.12;  // the second: of a text that runs
  const auto most = std::ranges::max_element(text.frequent);
  const int same = beside.frequent[static_cast<std::size_t>(most - text.frequent.begin())];
  return *most >= kFew && *most > kShare * text.count &&
         static_cast<double>(*most) * beside.count > kTimes * same * text.count;
}

VNKColumnSpeech readSpeech(const VNKPage& page, const std::vector<const VNKLine*>& lines) {
  const auto words = std::make_shared<const VNKPageWords>(vnkPageReadWords(page, lines));
  const std::string_view language = vnkVocabularyGetPatterns({{words}, nullptr});
  return {language.empty() && haveIdeographs(page, lines) ? kIdeographs : language, words};
}

}  // namespace

VNKColumnSpeech vnkColumnReadSpeech(const VNKPage& page, const VNKColumn& column) {
  std::vector<const VNKLine*> lines;
  for (const std::uint32_t block : column.blocks)
    for (const std::uint32_t line : page.blocks[block].lines) lines.push_back(&page.lines[line]);
  return readSpeech(page, lines);
}

VNKColumnSpeech vnkGalleyReadSpeech(const VNKPage& page, const VNKGalley& galley) {
  std::vector<const VNKLine*> lines;
  for (const std::uint32_t line : galley.lines) lines.push_back(&page.lines[line]);
  return readSpeech(page, lines);
}

bool VNKColumnSpeech::IsUnlike(const VNKColumnSpeech& other) const {
  if (!words || !other.words) return false;
  if (!language.empty() && !other.language.empty()) return language.substr(0, 2) != other.language.substr(0, 2);
  // Songs have few words. Each tells about the other.
  return hasOwnLanguage(*words, *other.words) && hasOwnLanguage(*other.words, *words);
}
