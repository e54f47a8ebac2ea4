// Words of stories that may be spelt wrongly. Words that line ends part are whole there.
#pragma once

#include <optional>
#include <unordered_map>
#include <unordered_set>

#include "dkd/layout/dktlstory.h"
#include "global/ichar.h"

class VNKProgress;
struct DKDoc;
struct VNKSpeller;

struct VNKSpellingWord {
  std::uint32_t first, end;  ///< characters of the story
  istr text;
};

class VNKSpelling {
 public:
  explicit VNKSpelling(VNKSpeller& speller) : speller(&speller) {}

  /// The next word between two places that is not known. Web and mail addresses are passed over.
  std::optional<VNKSpellingWord> FindNext(const DKTLStory& story, std::uint32_t from, std::uint32_t to);
  bool IsWrong(istrview word);

  VNKSpeller* speller;
  bool skipUpperCase = true, skipNumbers = true, skipNonLatin = true;  ///< words with these
  std::unordered_set<istr> ignored;

 private:
  bool isSkipped(istrview word) const;
  std::unordered_map<istr, bool> known_;  ///< each different word is asked for once
};

/// Adds the different words between two places of a story, until there are `most` of them.
void vnkStoryAddWords(const DKTLStory& story, std::uint32_t from, std::uint32_t to, std::size_t most,
                      std::unordered_set<istr>& words);

/// Puts another word in the place of each that reads exactly so. `changed` counts them, also when an error ends it.
int vnkDocChangeWord(DKDoc* doc, istrview word, istrview by, VNKProgress* progress, int& changed);
