#include "dkd/edit/dkclauses.h"

#include <algorithm>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "dkd/edit/dktledit.h"
#include "dkd/layout/dkdrawnbullets.h"
#include "dkd/layout/dklists.h"
#include "dkd/layout/dkreflow.h"
#include "dkd/layout/dktlplace.h"
#include "global/icharcase.h"

namespace {

constexpr std::uint16_t kWhite = DKTL_GAP | DKTL_BLANK | DKTL_TAB;

// "12.3" in its parts, and where it stands.
struct Clause {
  istr before;    ///< "12."
  int value = 0;  ///< 3
  istr after;     ///< a dot, or nothing
  istr white;     ///< behind it: a tab, or a blank as between words
  std::uint32_t first = 0, end = 0, text = 0;
  istr GetLabel() const { return before + utf8toistr(std::to_string(value)) + after; }
  istr GetStem() const { return before + utf8toistr(std::to_string(value)) + u'.'; }  ///< what its parts begin with
  Clause WithValue(int other) const {
    Clause clause = *this;
    clause.value = other;
    return clause;
  }
};

// The first word of a paragraph, when white parts it from others.
std::optional<Clause> readPlace(const DKTLStory& story, std::uint32_t para) {
  Clause clause;
  clause.first = clause.end = dkTLParaStart(story, para);
  const std::uint32_t end = story.paras[para].end - 1;
  if (story.paras[para].props.list != DKTLList::None) return {};
  while (clause.end < end && !(story.chars[clause.end].flags & kWhite)) ++clause.end;
  if (clause.end == end) return {};
  clause.white = story.chars[clause.end].flags & DKTL_BLANK ? u" " : u"\t";
  for (clause.text = clause.end; clause.text < end && story.chars[clause.text].flags & kWhite;) ++clause.text;
  return clause;
}

std::optional<Clause> read(const DKTLStory& story, std::uint32_t para) {
  std::optional<Clause> clause = readPlace(story, para);
  if (!clause) return {};
  istr label = dkTLGetStr(story, clause->first, clause->end);
  const std::vector<int> parts = istrReadClause(label);
  if (parts.size() < 2) return {};
  if (label.back() == u'.') clause->after = u".", label.pop_back();
  clause->before = label.substr(0, label.rfind(u'.') + 1);
  clause->value = parts.back();
  return clause;
}

// Where the lines of a paragraph hang, the blank behind its number was set as wide as that needs.
bool hangs(const DKTLStory& story, std::uint32_t para) {
  constexpr double kHangs = 1;  // points
  const DKTLParaProps& props = story.paras[para].props;
  return props.start > props.first + kHangs;
}

// "[3]" before a source, as papers list them at their end.
std::optional<Clause> readSource(const DKTLStory& story, std::uint32_t para) {
  constexpr std::size_t kMostDigits = 3;
  std::optional<Clause> source = readPlace(story, para);
  if (!source) return {};
  const istr label = dkTLGetStr(story, source->first, source->end);
  if (label.size() < 3 || label.size() > kMostDigits + 2 || label.front() != u'[' || label.back() != u']') return {};
  for (const ichar c : label.substr(1, label.size() - 2)) {
    if (c < u'0' || c > u'9') return {};
    source->value = 10 * source->value + (c - u'0');
  }
  source->before = u"[";
  source->after = u"]";
  if (hangs(story, para)) source->white = u"\t";
  return source;
}

// The text names sources by their numbers, so these stay: only the last one is followed by another.
std::optional<Clause> lastSourceOf(const DKTLStory& story, std::uint32_t para) {
  const std::optional<Clause> source = readSource(story, para);
  if (!source || (source->value > 1 && (para == 0 || !readSource(story, para - 1)))) return {};
  return para + 1 < story.paras.size() && readSource(story, para + 1) ? std::nullopt : source;
}

// Before a mere blank the same may be a date or a sum: those don't count on.
std::optional<Clause> clauseOf(const DKTLStory& story, std::uint32_t para) {
  constexpr std::uint32_t kFarthest = 20;
  std::optional<Clause> clause = read(story, para);
  if (!clause || clause->white != u" ") return clause;
  if (hangs(story, para)) clause->white = u"\t";
  const auto end = std::min(para + kFarthest, static_cast<std::uint32_t>(story.paras.size()));
  for (std::uint32_t i = para - std::min(para, kFarthest); i < end; ++i) {
    const std::optional<Clause> other = read(story, i);
    if (other && other->before == clause->before && other->value == clause->value + (i < para ? -1 : 1)) return clause;
  }
  return {};
}

int setLabel(DKTLSelection& at, const Clause& clause, istrview label) {
  std::vector<DKTLChar> made;
  const DKTLChar model = at.story->chars[clause.first];
  if (const int error = dkTLMakeChars(*at.story, clause.first, model, label, made)) return error;
  dkTLReplaceChars(at, clause.first, clause.end, made);
  return 0;
}

// The clauses from a paragraph on that count on from `number` count on from another one, and their parts with them.
// `end` is behind the last of them then.
int countOn(DKTLSelection& at, std::uint32_t para, Clause number, Clause other, std::uint32_t* end = nullptr) {
  istr old, anew;  // what the parts of the last one began with, and do now
  for (; para < at.story->paras.size(); ++para) {
    std::optional<Clause> clause = read(*at.story, para);
    if (!clause) continue;
    if (clause->before.size() > number.before.size()) {  // it belongs to the clause above it
      if (old.empty() || !clause->before.starts_with(old)) continue;
      clause->before.replace(0, old.size(), anew);
    } else {
      if (clause->GetLabel() != number.GetLabel()) break;
      ++number.value;
      old = clause->GetStem();
      clause->before = other.before;
      clause->value = other.value++;
      anew = clause->GetStem();
    }
    if (const int error = setLabel(at, *clause, clause->GetLabel())) return error;
    if (end) *end = para + 1;
  }
  return 0;
}

// "§ 4" and "Article 4" before the heading of a section; only the number is its place.
std::optional<Clause> readSection(const DKTLStory& story, std::uint32_t para) {
  constexpr istrview kNames[] = {u"\u00a7", u"Article", u"Artikel", u"Art.", u"Section", u"Clause"};
  const std::uint32_t first = dkTLParaStart(story, para), end = story.paras[para].end - 1;
  const auto findWhite = [&](std::uint32_t at, bool white) {
    while (at < end && ((story.chars[at].flags & kWhite) != 0) != white) ++at;
    return at;
  };
  Clause section;
  const std::uint32_t name = findWhite(first, true);
  if (std::ranges::find(kNames, dkTLGetStr(story, first, name)) == std::end(kNames)) return {};
  section.first = findWhite(name, false);
  section.end = findWhite(section.first, true);
  istr number = dkTLGetStr(story, section.first, section.end);
  if (number.ends_with(u'.') || number.ends_with(u':')) {
    section.after = number.back();
    number.pop_back();
  }
  const std::vector<int> parts = istrReadClause(number + u'.');
  if (parts.size() != 1) return {};
  section.value = parts.front();
  return section;
}

// Sections behind those that have gone count on, up to one that didn't before.
int countSectionsOn(DKTLSelection& at, std::uint32_t para, int next, int gone) {
  for (; para < at.story->paras.size(); ++para) {
    std::optional<Clause> section = readSection(*at.story, para);
    if (!section) continue;
    if (section->value != next++) break;
    section->value -= gone;
    if (const int error = setLabel(at, *section, section->GetLabel())) return error;
  }
  return 0;
}

// What the clauses below an item begin with: "5." for "5.", "5" and "(5)".
istr stemOf(istrview label) {
  constexpr istrview kDigits = u"0123456789";
  const std::size_t last = label.find_last_of(kDigits);
  if (last == istrview::npos) return {};
  const std::size_t before = label.substr(0, last).find_last_not_of(kDigits);
  const std::size_t first = before == istrview::npos ? 0 : before + 1;
  return istr(label.substr(first, last + 1 - first)) + u'.';
}

// A marked sentence goes with the blank behind it when there is another before it, or the paragraph begins there.
void takeBlankBehind(DKTLSelection& at) {
  const DKTLStory& story = *at.story;
  const std::uint32_t first = at.begin(), end = at.end();
  if (at.empty() || !istrEndsSentence(dkTLGetStr(story, first, end)) || story.chars[end - 1].flags & kWhite) return;
  const bool begins = first == dkTLLabelEnd(story, dkTLParaOf(story, first));
  if ((begins || (first > 0 && story.chars[first - 1].flags & kWhite)) &&
      story.chars[end].flags & (DKTL_GAP | DKTL_BLANK))
    at = {at.story, first, end + 1};
}

// Whoever marks all that a clause says, up to the next paragraph, leaves nothing to number.
void takeNumber(DKTLSelection& at) {
  const DKTLStory& story = *at.story;
  const std::uint32_t para = dkTLParaOf(story, at.begin()), next = dkTLParaOf(story, at.end());
  if (next > para && at.end() == dkTLParaStart(story, next) && at.begin() == dkTLClauseBegin(story, para))
    at = {at.story, dkTLParaStart(story, para), at.end()};
}

// Nobody can mark the sign that ends a text: its last items go with their labels when all they say is marked, as others
// do with their ends.
void takeLastLabel(DKTLSelection& at) {
  const DKTLStory& story = *at.story;
  const std::uint32_t para = dkTLParaOf(story, at.begin());
  const auto isDrawnItem = [&] {
    const std::vector<DKTLDrawnBullet> drawn = dkTLFindDrawnBullets(story);
    return std::ranges::find(drawn, para, &DKTLDrawnBullet::para) != drawn.end();
  };
  const bool whole = at.begin() <= dkTLLabelEnd(story, para) || at.begin() == dkTLClauseBegin(story, para);
  if (para > 0 && whole && at.end() == dkTLStoryEnd(story) && !at.empty() &&
      (story.paras[para].props.list != DKTLList::None || read(story, para) || isDrawnItem()))
    at = {at.story, dkTLParaStart(story, para) - 1, at.end()};
}

// Items of a list that go as a whole, such as the heading of a section: the clauses below the last one belong to the
// item above them then, and count on from its own.
class LeftClauses {
 public:
  explicit LeftClauses(const DKTLSelection& going) {
    const DKTLStory& story = *going.story;
    const auto count = static_cast<std::uint32_t>(story.paras.size());
    int above = -1;
    for (std::uint32_t para = dkTLParaOf(story, going.begin()); para < count; ++para) {
      if (story.paras[para].end > going.end()) break;
      if (story.paras[para].props.list != DKTLList::Numbers || dkTLLabelEnd(story, para) < going.begin()) continue;
      if (old_.empty()) above = dkTLItemBefore(story, para);
      old_ = stemOf(dkTLLabelGetStr(story, para));
      level_ = story.paras[para].props.level;
    }
    if (above < 0 || dkTLParaStart(story, static_cast<std::uint32_t>(above)) >= going.begin()) return;
    anew_ = stemOf(dkTLLabelGetStr(story, static_cast<std::uint32_t>(above)));
    for (auto para = static_cast<std::uint32_t>(above) + 1; dkTLParaStart(story, para) < going.begin(); ++para)
      if (const std::optional<Clause> clause = clauseOf(story, para); clause && clause->before == anew_)
        last_ = clause->value;
    behind_ = count - dkTLParaOf(story, going.end());
  }

  int CountOn(DKTLSelection& at) const {
    if (old_.empty() || anew_.empty()) return 0;
    const std::vector<DKTLPara>& paras = at.story->paras;
    istr old, anew;  // what the parts of the last one began with, and do now
    for (auto para = static_cast<std::uint32_t>(paras.size()) - behind_; para < paras.size(); ++para) {
      const DKTLParaProps& props = paras[para].props;
      if (props.list == DKTLList::Numbers && props.level <= level_) break;
      std::optional<Clause> clause = read(*at.story, para);
      if (!clause) continue;
      if (clause->before == old_) {
        old = clause->GetStem();
        clause->before = anew_;
        clause->value += last_;
        anew = clause->GetStem();
      } else if (!old.empty() && clause->before.starts_with(old)) {
        clause->before.replace(0, old.size(), anew);
      } else {
        break;
      }
      if (const int error = setLabel(at, *clause, clause->GetLabel())) return error;
    }
    return 0;
  }

 private:
  istr old_, anew_;           ///< what the clauses begin with, and those of the item above
  int level_ = 0, last_ = 0;  ///< the last one of that item
  std::uint32_t behind_ = 0;  ///< paragraphs, with the first that stays
};

}  // namespace

int dkTLFollowNumber(DKTLSelection& range, std::uint32_t item, istrview old, std::uint32_t& end) {
  const std::vector<DKTLPara>& paras = range.story->paras;
  const istr stem = stemOf(old), anew = stemOf(dkTLLabelGetStr(*range.story, item));
  if (stem.empty() || anew.empty() || stem == anew) return 0;
  bool any = false;
  for (std::uint32_t para = item + 1; para < paras.size(); ++para) {
    const DKTLParaProps& props = paras[para].props;
    if (props.list == DKTLList::Numbers && props.level <= paras[item].props.level) break;
    std::optional<Clause> clause = clauseOf(*range.story, para);
    if (!clause) continue;
    if (!clause->before.starts_with(stem)) break;
    // Its own begin with "4.1"; "4.4" is the next heading of a section that the list stands in.
    if (!std::exchange(any, true) && !(clause->GetStem().substr(stem.size()).starts_with(u"1."))) break;
    clause->before.replace(0, stem.size(), anew);
    if (const int error = setLabel(range, *clause, clause->GetLabel())) return error;
    end = std::max(end, para + 1);
  }
  return 0;
}

bool dkTLIsAtClauseEnd(const DKTLSelection& at) {
  const DKTLStory& story = *at.story;
  const std::uint32_t para = dkTLParaOf(story, at.last);
  std::uint32_t end = at.last;
  while (story.chars[end].flags & kWhite) ++end;  // many files have a blank at the end
  if (!at.empty() || end + 1 != story.paras[para].end) return false;
  if (lastSourceOf(story, para)) return true;
  const std::optional<Clause> clause = clauseOf(story, para);
  if (!clause) return false;
  const istr said = dkTLGetStr(story, clause->text, at.last);
  return said.empty() || (istrEndsSentence(said) && said.back() != u':');  // a colon leads to parts of the clause
}

bool dkTLIsEmptyClause(const DKTLSelection& at) {
  const std::uint32_t para = dkTLParaOf(*at.story, at.last);
  const std::optional<Clause> clause = clauseOf(*at.story, para);
  return clause && at.empty() && at.last == clause->text && at.last + 1 == at.story->paras[para].end;
}

int dkTLEndClause(DKTLSelection& at) {
  const std::uint32_t para = dkTLParaOf(*at.story, at.last);
  const std::optional<Clause> source = lastSourceOf(*at.story, para);
  std::optional<Clause> clause = source ? source : clauseOf(*at.story, para);
  if (!clause) return dkTLInsertText(at, u"\n");
  ++clause->value;
  if (at.last > clause->text) {
    if (const int error = dkTLInsertText(at, u"\n" + clause->GetLabel() + clause->white)) return error;
    return countOn(at, para + 2, *clause, clause->WithValue(clause->value + 1));
  }
  DKTLSelection number{at.story, clause->first, clause->text};
  if (const int error = dkTLSelectionDelete(number)) return error;
  at = number;
  return countOn(at, para + 1, *clause, clause->WithValue(clause->value - 1));
}

int dkTLDeleteWithClauses(DKTLSelection& at) {
  takeBlankBehind(at);
  takeNumber(at);
  takeLastLabel(at);
  const DKTLStory& story = *at.story;
  const std::uint32_t para = dkTLParaOf(story, at.begin());
  std::optional<Clause> next;  // the one behind those that go
  int gone = 0;
  // A number that goes alone is being written anew.
  const bool joins = story.paras[para].end <= at.end();
  for (std::uint32_t each = para; joins && each < story.paras.size() && dkTLParaStart(story, each) < at.end(); ++each) {
    const std::optional<Clause> clause = clauseOf(story, each);
    if (!clause || clause->first < at.begin() || clause->text > at.end()) continue;
    if (!next && !istrEndsSentence(dkTLGetStr(story, clause->text, story.paras[each].end - 1))) break;  // a heading
    if (!next) next = clause;
    if (clause->before != next->before) continue;
    next->value = clause->value + 1;
    ++gone;
  }
  const bool within = at.begin() > dkTLParaStart(story, para);  // what is left of that paragraph keeps its number
  int sections = 0, section = 0;                                // those that go, and the number behind them
  for (std::uint32_t each = para; each < story.paras.size() && story.paras[each].end <= at.end(); ++each) {
    const std::optional<Clause> read = readSection(story, each);
    if (!read || dkTLParaStart(story, each) < at.begin()) continue;
    section = read->value + 1;
    ++sections;
  }
  const LeftClauses left(at);
  if (const int error = dkTLSelectionDelete(at)) return error;
  if (const int error = left.CountOn(at)) return error;
  if (sections > 0)
    if (const int error = countSectionsOn(at, para, section, sections)) return error;
  return next ? countOn(at, para + (within ? 1 : 0), *next, next->WithValue(next->value - gone)) : 0;
}

std::uint32_t dkTLClauseBegin(const DKTLStory& story, std::uint32_t para) {
  const std::optional<Clause> clause = clauseOf(story, para);
  return clause ? clause->text : dkTLLabelEnd(story, para);
}

DKTLSelection dkTLFindLabelTwice(const DKTLSelection& at) {
  const DKTLStory& story = *at.story;
  const std::uint32_t para = dkTLParaOf(story, at.last), text = dkTLClauseBegin(story, para);
  const DKTLSelection none{at.story, at.last, at.last};
  if (!at.empty() || at.last <= text || at.last + 1 != story.paras[para].end) return none;
  std::uint32_t end = dkTLParaStart(story, para);
  while (end < text && !(story.chars[end].flags & kWhite)) ++end;
  const istr label = dkTLGetStr(story, dkTLParaStart(story, para), end);
  return end < text && label == dkTLGetStr(story, text, at.last) ? DKTLSelection{at.story, text, at.last} : none;
}

std::vector<int> dkTLReadClause(const DKTLStory& story, std::uint32_t para) {
  const std::optional<Clause> clause = read(story, para);
  return clause ? istrReadClause(clause->GetLabel()) : std::vector<int>();
}

std::vector<int> dkTLFindLastClause(const DKTLStory& story, std::uint32_t& para) {
  constexpr std::uint32_t kFarthest = 40;
  std::vector<int> items;  // behind it, the last one first
  const auto count = static_cast<std::uint32_t>(story.paras.size());
  for (std::uint32_t i = count; i-- > count - std::min(count, kFarthest);) {
    if (story.paras[i].props.list == DKTLList::Numbers) {
      const DKTLLabel label = dkTLLabelParse(dkTLLabelGetStr(story, i), {});
      if (label.kind == DKTLLabel::Digits) items.push_back(label.value);
    }
    const std::optional<Clause> clause = clauseOf(story, i);
    if (!clause) continue;
    const istr said = dkTLGetStr(story, clause->text, story.paras[i].end - 1);
    if (!said.empty() && !istrEndsSentence(said)) return {};  // a heading
    const std::vector<int> number = istrReadClause(clause->GetLabel());
    int section = number.front();
    for (auto item = items.rbegin(); item != items.rend(); ++item) section += *item == section + 1;
    para = i;
    return section == number.front() ? number : std::vector<int>{section};
  }
  return {};
}

int dkTLCountClausesOn(DKTLSelection& at, std::uint32_t para, const std::vector<int>& number) {
  const std::optional<Clause> clause = read(*at.story, para);
  if (!clause || number.size() < 2) return 0;
  Clause anew = clause->WithValue(number.back());
  anew.before.clear();
  for (std::size_t i = 0; i + 1 < number.size(); ++i) anew.before += utf8toistr(std::to_string(number[i])) + u'.';
  std::uint32_t end = para + 1;
  if (const int error = countOn(at, para, *clause, anew, &end)) return error;
  return dkTLReflow(*at.story, dkTLParaStart(*at.story, para), end);
}
