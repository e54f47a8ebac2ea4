/*
 * Reads the content of pages and then replaces words in its paragraphs by those of a word file.
 * WordMap finds the entry that stands at a place of a text; WordReplacer joins the runs of a
 * paragraph into one text, collects the matches, and writes them back into the runs and the word
 * places of the layout. Runs and places count letters alike, over the whole paragraph, so each
 * replacement has to change both. Without a word file the content stays as it was read.
 */
#include "talvek3/writers/exportwords.h"

#include <algorithm>
#include <functional>
#include <unordered_map>

#include "global/ichartype.h"
#include "global/vnkfile.h"
#include "talvek3/macros/lookup.h"
#include "talvek3/writers/exportconfig.h"

namespace {

// Holds pointers into the entries of its own list_, so it must not be copied, nor the list loaded
// again, while byLetter_ is in use.
class WordMap {
 public:
  int Load(const std::string& path) {
    if (const int error = list_.Load(path)) return error;
    // Entries without a source are left out: they have no first letter to be filed under, and an
    // empty match would have no run to go into.
    for (const Lookup::Entry& each : list_.entries())
      if (!each.source.empty()) byLetter_[vnkToLower(each.source[0])].push_back(&each);
    // "New York" goes before "New".
    for (auto& [letter, entries] : byLetter_)
      std::ranges::stable_sort(entries, std::greater(), [](const Lookup::Entry* each) { return each->source.size(); });
    return 0;
  }

  /// The entry that stands at this place of a text; nullptr for none.
  const Lookup::Entry* Find(istrview text, std::size_t at) const {
    const auto entries = byLetter_.find(vnkToLower(text[at]));
    if (entries == byLetter_.end()) return nullptr;
    const auto found =
        std::ranges::find_if(entries->second, [&](const Lookup::Entry* each) { return isAt(text, at, each->source); });
    return found == entries->second.end() ? nullptr : *found;
  }

 private:
  bool isAt(istrview text, std::size_t at, istrview source) const {
    constexpr std::size_t kWithPlural = 3;  // letters: "as" is no plural of "a"
    // Near the end of the text substr gives fewer letters than the source has, and the comparison
    // fails for that alone.
    if (!std::ranges::equal(
            text.substr(at, source.size()), source, {}, [](ichar c) { return vnkToLower(c); },
            [](ichar c) { return vnkToLower(c); }))
      return false;
    const std::size_t end = at + source.size();
    const auto isInWord = [&](std::size_t i) { return i < text.size() && list_.IsInWord(text[i]); };
    // "color" is not found in "discolor". A source that begins with a sign outside words may
    // follow a letter directly.
    if (at > 0 && isInWord(at - 1) && isInWord(at)) return false;
    if (!isInWord(end - 1) || !isInWord(end)) return true;
    // In "colors" the entry "color" fits, and as only its own five letters are replaced, the "s"
    // stays behind "colour". "colorsome" doesn't fit, as a letter follows the "s".
    return source.size() >= kWithPlural && text[end] == u's' && !isInWord(end + 1);
  }

  Lookup list_;
  std::unordered_map<ichar, std::vector<const Lookup::Entry*>> byLetter_;
};

class WordReplacer {
 public:
  WordReplacer(const WordMap& words, const std::vector<CharStyle>& styles, bool markup)
      : words_(words), styles_(styles), markup_(markup) {}

  void Replace(ParaInfo& para) const {
    istr text;
    // Runs that stay become as many line breaks as they have letters, so that places in this text
    // are also places in the runs.
    for (const TextRun& run : para.runs) text += stays(run) ? istr(run.text.size(), u'\n') : run.text;
    std::vector<Match> matches;
    for (std::size_t at = 0; at < text.size();) {
      const Lookup::Entry* entry = words_.Find(text, at);
      if (entry) matches.push_back({at, at + entry->source.size(), &entry->value});
      // The search goes on behind a match, so matches never overlap, and what was put in is not
      // searched again.
      at += entry ? entry->source.size() : 1;
    }
    // From the last one on, so that the places of the others hold.
    for (; !matches.empty(); matches.pop_back()) {
      istr value = *matches.back().value;
      const ichar first = text[matches.back().first];
      // Only the first letter follows the text: with "colour" in the file, "COLOR" becomes
      // "Colour".
      if (!value.empty() && vnkToLower(first) != first) value[0] = vnkToUpper(value[0]);
      movePlaces(para, matches.back(), value.size());
      replaceLetters(para, matches.back(), value);
    }
  }

 private:
  struct Match {
    std::size_t first, end;  ///< letters of the paragraph, counted over all its runs
    const istr* value;
  };

  // Marks of notes are no part of the word before them, and what somebody has filled in is his.
  bool stays(const TextRun& run) const {
    return run.note >= 0 || !run.field.empty() || styles_[static_cast<std::size_t>(run.style)].script > 0;
  }

  // What comes in place of words has the look of the first letter.
  void replaceLetters(ParaInfo& para, const Match& match, const istr& value) const {
    std::size_t at = para.runs.size(), start = 0;  // the run where it begins, and the letters before that
    // Takes the match out of each run it touches. With the runs "the co" and "lor" and a match
    // from 4 to 9, "co" and "lor" go, `at` is the first run and the new text is put in at 4.
    // `letters` counts by the old lengths, as `end` is taken before the erasing.
    for (std::size_t i = 0, letters = 0; i < para.runs.size() && letters < match.end; ++i) {
      istr& text = para.runs[i].text;
      const std::size_t end = letters + text.size(), from = std::max(match.first, letters);
      if (from < end) {
        if (at == para.runs.size()) at = i, start = letters;
        text.erase(from - letters, std::min(match.end, end) - from);
      }
      letters = end;
    }
    const std::size_t place = match.first - start;
    if (!markup_) {
      para.runs[at].text.insert(place, value);
    } else {
      // The run is cut in three: what stood before, the new text marked as markup, and the rest.
      // All have the look of the first.
      TextRun before = para.runs[at], own = before;
      before.text.resize(place);
      own.text = value;
      own.markup = true;
      para.runs[at].text.erase(0, place);
      para.runs.insert(para.runs.begin() + static_cast<std::ptrdiff_t>(at), {before, own});
    }
    std::erase_if(para.runs, [](const TextRun& run) { return run.text.empty() && run.picture < 0 && run.note < 0; });
  }

  // In layouts all of it stands where the first of the words stood.
  static void movePlaces(ParaInfo& para, const Match& match, std::size_t length) {
    // With "New York" at 4 to 12 replaced by "NY", "New" goes from 4-7 to 4-6 and "York" from 8-12
    // to 6-6; the latter is then empty and dropped. Places behind 12 move back by 6.
    const auto move = [&](std::uint32_t& place) {
      if (place > match.first)
        place = static_cast<std::uint32_t>(match.first + length + (place > match.end ? place - match.end : 0));
    };
    for (LinePlace& line : para.lines) {
      for (WordPlace& word : line.words) {
        move(word.first);
        move(word.end);
      }
      std::erase_if(line.words, [](const WordPlace& word) { return word.first == word.end; });
    }
  }

  const WordMap& words_;
  const std::vector<CharStyle>& styles_;
  bool markup_;
};

}  // namespace

int exportReadContent(DKDoc* doc, const std::vector<int>& pages, const VNKReadOptions& options,
                      const ExportSettings& settings, VNKProgress& progress, VNKContent& content) {
  WordMap words;
  const bool replaces = !settings.wordsFile.empty() && vnkFileExists(settings.wordsFile);
  // The words are loaded before the pages are read, so a word file that fails ends the export
  // before that work.
  if (replaces)
    if (const int error = words.Load(settings.wordsFile)) return error;
  if (const int error = vnkDocReadContent(doc, pages, options, progress, content)) return error;
  if (!replaces) return 0;
  const WordReplacer replacer(words, content.styles, exportHasFeature(settings.configFile, "Raw Map Words"));
  const auto visit = [&replacer](DItem& item) {
    if (auto* para = std::get_if<ParaInfo>(&item.what)) replacer.Replace(*para);
  };
  for (std::vector<DItem>* items : vnkContentListTexts(content)) vnkForEachItem(*items, visit);
  for (std::vector<DItem>& note : content.notes) vnkForEachItem(note, visit);
  return 0;
}
