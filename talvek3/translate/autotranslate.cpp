// What stands between two tabs is translated by itself, so that each tab stays where it is; so are titles that wide
// white parts from their text.
#include "talvek3/translate/autotranslate.h"

#include <algorithm>
#include <functional>
#include <map>

#include "corvan2/doc/pageflip.h"
#include "dkd/document/dkpage.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"
#include "global/vnkprogress.h"
#include "talvek3/translate/transmarkup.h"

namespace {

struct Piece {
  std::size_t story, para;
  std::vector<TransRun> runs;
};

// Gives at least one part, and an empty one where nothing stands between tabs: "a\t\tb" gives "a",
// "" and "b". The empty parts keep the number of tabs right when dkTranslatePages joins them
// again. No run within a part has an empty text, which keepBlanks needs.
std::vector<std::vector<TransRun>> partAtTabs(const std::vector<TransRun>& runs) {
  std::vector<std::vector<TransRun>> parts(1);
  for (const TransRun& run : runs) {
    // A run that is set apart begins a new part only if something stands before it; at the start
    // or right behind a tab the part is new already.
    const bool isApart = run.isApart && !parts.back().empty();
    if (isApart) parts.emplace_back();
    for (std::size_t at = 0; at <= run.text.size();) {
      const std::size_t end = std::min(run.text.find(u'\t', at), run.text.size());
      if (end > at) {
        parts.back().push_back(run);
        parts.back().back().text = run.text.substr(at, end - at);
        // Only what stands before the first tab of the run is marked; what follows a tab gets that
        // tab back later.
        parts.back().back().isApart = isApart && at == 0;
      }
      if (end < run.text.size()) parts.emplace_back();
      at = end + 1;
    }
  }
  return parts;
}

// No tab is before it: its white is part of it.
bool beginsApart(const std::vector<TransRun>& runs) {
  return !runs.empty() && runs.front().isApart;
}

// Who writes all with a typewriter doesn't mean program text by that.
bool hasCode(const std::vector<TransStory>& stories) {
  std::size_t code = 0, all = 0;
  for (const TransStory& story : stories)
    for (const TransPara& para : story.paras)
      for (const TransRun& run : para.runs) {
        all += run.text.size();
        code += run.fixedPitch ? run.text.size() : 0;
      }
  // True while fixed pitch makes up less than nine tenths: 100 of 1000 characters give 1000 <
  // 9000, but 950 give 9500 < 9000, which is false.
  return 10 * code < 9 * all;
}

// A program that reads it as a sentence gives other blanks at its ends.
void keepBlanks(std::vector<TransRun>& now, const std::vector<TransRun>& old) {
  const auto isBlank = [](ichar c) { return c == u' ' || c == u'\n'; };
  if (now.empty() || old.empty()) return;
  // Both names mean the same text when there is only one run.
  istr &head = now.front().text, &tail = now.back().text;
  head.erase(0, std::min(head.find_first_not_of(u" \n"), head.size()));
  while (!tail.empty() && isBlank(tail.back())) tail.pop_back();
  // Several blanks or line ends at one end of the old text come back as a single blank.
  if (isBlank(old.front().text.front())) head.insert(0, 1, u' ');
  if (isBlank(old.back().text.back())) tail += u' ';
}

// The look of each letter.
std::vector<int> looksOf(const std::vector<TransRun>& runs) {
  // One entry for each ichar, so an index into the joined text of the runs fits this list too.
  std::vector<int> looks;
  for (const TransRun& run : runs) looks.insert(looks.end(), run.text.size(), run.look);
  return looks;
}

// A word may reach over several runs: "H", "2" and "O" with different looks are reported as "H2O".
// The index is that of its first character in the joined text, the same as in looksOf.
void forEachWord(const std::vector<TransRun>& runs,
                 const std::function<void(const istr& word, std::size_t at)>& found) {
  istr word;
  std::size_t at = 0;
  for (const TransRun& run : runs) {
    for (const ichar c : run.text) {
      if (vnkIsAlnum(char32_t{c})) {
        word += c;
      } else if (!word.empty()) {
        found(word, at - word.size());
        word.clear();
      }
      ++at;
    }
  }
  if (!word.empty()) found(word, at - word.size());
}

// Signs that look alike wherever they stand, with that look: the mark of a footnote is one.
struct Sign {
  std::ptrdiff_t times = 0;
  int look = 0;
  bool alike = true;
};
std::map<ichar, Sign> signsOf(const std::vector<TransRun>& runs) {
  std::map<ichar, Sign> signs;
  for (const TransRun& run : runs) {
    for (const ichar c : run.text) {
      // A surrogate is half a character and can't be counted as a sign by itself.
      if (vnkIsAlnum(char32_t{c}) || vnkIsSpace(char32_t{c}) || isHighSurrogate(c) || isLowSurrogate(c)) continue;
      Sign& sign = signs[c];
      // The first occurrence is alike by definition; a later one with another look than the one
      // before clears the flag for good.
      sign.alike &= sign.times++ == 0 || sign.look == run.look;
      sign.look = run.look;
    }
  }
  return signs;
}

// Words that a program has put in between those of a marked text belong to it.
void fillMarks(std::vector<int>& looks, const std::vector<int>& before, istrview now) {
  constexpr std::ptrdiff_t kLongest = 20;  // letters; else the marked words have changed places with others
  std::map<int, int> runs;                 // of each look, how many there are
  for (std::size_t i = 0; i < before.size(); ++i)
    if (i == 0 || before[i] != before[i - 1]) ++runs[before[i]];
  for (const auto& [look, count] : runs) {
    // Only a look that formed a single stretch in the old text is closed up again. With several
    // stretches, a gap between two of them may belong there.
    if (look == 0 || count > 1) continue;
    for (auto from = std::ranges::find(looks, look); from != looks.end();) {
      const auto gap = std::find_if(from, looks.end(), [&](int each) { return each != look; });
      const auto next = std::find(gap, looks.end(), look);
      const bool words = std::any_of(now.begin() + (gap - looks.begin()), now.begin() + (next - looks.begin()),
                                     [](ichar c) { return vnkIsAlpha(char32_t{c}); });
      // With "gato" and "casa" in look 1 and " de " between them in look 0, the gap of 4
      // characters takes look 1. A gap without letters, or with a third look in it, stays as it
      // is.
      if (next != looks.end() && words && next - gap <= kLongest &&
          std::all_of(gap, next, [](int each) { return each == 0; }))
        std::fill(gap, next, look);
      from = next;
    }
  }
}

// Programs give a word one look, with the signs at its ends. In one that they leave as it is, as "H2O", each letter has
// its own again, and so have the signs.
void keepLooks(std::vector<TransRun>& now, const std::vector<TransRun>& old) {
  std::map<istr, std::vector<int>> mixed;
  const std::vector<int> before = looksOf(old);
  forEachWord(old, [&](const istr& word, std::size_t at) {
    const auto first = before.begin() + static_cast<std::ptrdiff_t>(at);
    const std::vector<int> own(first, first + static_cast<std::ptrdiff_t>(word.size()));
    // Kept only when the letters differ in look; of several occurrences the first counts.
    if (std::ranges::count(own, own.front()) < std::ssize(own)) mixed.emplace(word, own);
  });
  std::vector<int> looks = looksOf(now);
  forEachWord(now, [&](const istr& word, std::size_t at) {
    // The same word has the same length, so its old looks fit exactly over the new ones.
    if (const auto known = mixed.find(word); known != mixed.end())
      std::ranges::copy(known->second, looks.begin() + static_cast<std::ptrdiff_t>(at));
  });
  const std::map<ichar, Sign> signs = signsOf(old), left = signsOf(now);
  const auto keepsLook = [&](ichar c) {
    const auto sign = signs.find(c);
    // If the number of a sign has changed, the new ones can't be matched with the old, and they
    // keep the look they came with. at() finds its entry, as the character comes from the new text
    // and is of a kind that signsOf counts.
    return sign != signs.end() && sign->second.alike && left.at(c).times == sign->second.times;
  };
  istr text;
  for (const TransRun& run : now) text += run.text;
  for (std::size_t i = 0; i < text.size(); ++i)
    if (keepsLook(text[i])) looks[i] = signs.at(text[i]).look;
  // Comes last, since it looks for gaps in the looks that words and signs have got by now.
  fillMarks(looks, before, text);
  std::vector<TransRun> runs;
  std::size_t at = 0;
  for (const TransRun& run : now) {
    for (std::size_t i = 0; i < run.text.size(); ++i, ++at) {
      // A new run begins with each run of the translation and at each change of look. The copy
      // keeps the other fields, and runs without text disappear.
      if (i == 0 || runs.back().look != looks[at]) {
        runs.push_back(run);
        runs.back().text.clear();
        runs.back().look = looks[at];
      }
      runs.back().text += run.text[i];
    }
  }
  now = std::move(runs);
}

}  // namespace

// Takes the text out of the pages, cuts it into pieces, has them translated in one call, and joins
// them into paragraphs again for the import. pieces[i] belongs to texts[i], so a translator has to
// keep the number and the order of the texts.
int dkTranslatePages(DKDoc* doc, Translator& translator, const TransTask& task, VNKProgress& progress,
                     TransDone& done) {
  std::vector<TransStory> stories;
  const TransWhat what{.first = task.first, .last = task.last, .alone = true, .wordsOnly = true};
  if (const int error = dkTranslateExport(doc, what, progress, stories)) return error;
  const bool keepCode = hasCode(stories);
  std::vector<Piece> pieces;
  std::vector<std::string> texts;
  for (std::size_t story = 0; story < stories.size(); ++story) {
    for (std::size_t para = 0; para < stories[story].paras.size(); ++para) {
      TransPara& each = stories[story].paras[para];
      for (std::vector<TransRun>& runs : partAtTabs(each.runs)) {
        texts.emplace_back();
        transAppendHTML(texts.back(), runs, keepCode);
        pieces.push_back({story, para, std::move(runs)});
      }
      // Emptied here, and filled again from the pieces after the translation.
      each.runs.clear();
    }
  }
  if (texts.empty()) return vnkErrorSet(VNK_NOT_AVAILABLE, "These pages have no text");
  if (const int error = translator.Translate(texts, task.to, progress)) return error;
  for (std::size_t i = 0; i < pieces.size(); ++i) {
    const Piece& piece = pieces[i];
    std::vector<TransRun> runs;
    // An answer that can't be read or has no runs is replaced by the old text; it counts as broken
    // only if there was something to translate.
    if (!transReadHTML(texts[i], runs) || runs.empty()) {
      done.broken += !piece.runs.empty();
      runs = piece.runs;
    }
    keepBlanks(runs, piece.runs);
    keepLooks(runs, piece.runs);
    std::vector<TransRun>& all = stories[piece.story].paras[piece.para].runs;
    // Puts back the tab that parted two pieces of one paragraph, unless the later piece was merely
    // set apart.
    if (i > 0 && pieces[i - 1].story == piece.story && pieces[i - 1].para == piece.para && !beginsApart(piece.runs))
      all.push_back({u"\t"});
    all.insert(all.end(), runs.begin(), runs.end());
  }
  TransHow how{.first = task.first, .last = task.last, .alone = true, .language = task.to};
  how.fitting = kTransFitting;
  if (const int error = dkTranslateImport(doc, stories, how, progress, done)) return error;
  // A negative last page means the end of the document.
  const int last = task.last < 0 ? dkDocGetPageCount(doc) - 1 : task.last;
  // Flipping waits for the import, as fromRight is read from what that was given to fill. A cancel
  // here leaves the new text in place, and the pages before it flipped.
  for (int i = task.first; task.flip && i <= last; ++i) {
    if (progress.CheckCancel()) return VNK_CANCEL;
    DKPage* page = dkDocGetPage(doc, i);
    if (!page) return vnkErrorCode();
    if (const int error = vnkPageFlip(page, done.fromRight)) return error;
  }
  return 0;
}
