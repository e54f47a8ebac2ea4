// Paragraphs of a story as translators get them: which letters look alike, and what lies on them.
#pragma once

#include <unordered_map>
#include <vector>

#include "dkd/edit/transnotes.h"
#include "dkd/form/dkannotfollow.h"
#include "talvek3/translate/transtext.h"

/// A run with the characters of the story that it stands for.
struct TransStretch {
  istr text;
  std::vector<std::uint32_t> places;  ///< the character of each unit of the text
  int look = 0;
  std::uint16_t style = 0;  ///< of its first letter
  std::uint32_t home = 0;   ///< likewise
  bool hasLetters = false;
  bool fixedPitch = false;
  std::vector<std::uint32_t> over{};  ///< links and highlights, see dkTLPutOver
};
struct TransRead {
  std::vector<TransStretch> stretches;
  int base = 0;  ///< the number that the look 0 would have
  bool HasWords() const;
  bool IsBlank() const;
  istr GetText() const;
};

/// Whether it begins with white that is much wider than a blank.
bool transIsApart(const DKTLStory& story, const TransStretch& stretch);

class TransReader {
 public:
  explicit TransReader(DKTLStory& story);
  /// Between the label of a list item and the end of the paragraph.
  TransRead Read(std::uint32_t para);
  TransSeen See(const TransStretch& stretch) const;

 private:
  bool isFixedPitch(const DKFont* font);
  bool isRaw(const TransStretch& stretch) const;
  std::string describe(const DKTLStyle& style) const;
  std::string describe(const DKTLUnder& under) const;

  DKTLStory& story_;
  const TransNotes notes_;
  std::vector<std::vector<std::uint32_t>> sets_{{}};  ///< of what lies on the same letters
  std::vector<std::uint32_t> over_;                   ///< for each character, into these
  std::vector<std::string> setNames_;
  std::vector<std::uint32_t> links_;  ///< the number of each object that lies on the text, 0 unless it is a link
  std::unordered_map<const DKFont*, bool> fixedPitch_;
};

/// Calls `each` for the paragraphs that begin on a page and aren't blank, in reading order. With `passes` it is called
/// for all paragraphs of the stories that are on the page but those that this names.
using TransEach = std::function<void(DKTLStory& story, std::uint32_t para, TransRead& read, const TransReader& reader)>;
int transForEachPara(DKPage* page, const std::function<bool(const DKTLStory&)>& wants, const TransEach& each,
                     const std::function<bool(const DKTLPara& para)>& passes = {});

/// Gives paragraphs their numbers; to be asked in the order in which they are read.
class TransNumbers {
 public:
  explicit TransNumbers(DKDoc* doc) : notes_(doc) {}
  std::int32_t Get(const DKTLParaProps& props, istrview text);

 private:
  const TransNotes notes_;
  std::unordered_set<std::int32_t> used_;
};
