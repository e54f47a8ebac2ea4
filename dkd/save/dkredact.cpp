/*
 * Takes the redacted words of a document out of its other texts: strings, scripts, streams and
 * XML. dkDocAddRedaction stores each word, folded, in a Redactions record in the document's cache,
 * and forEachRedacted is the search that the replacing functions go through. They decode bytes to
 * UTF-16, collect the places that it reports, replace them and encode the result again; XML goes
 * through Markup, which works on byte ranges so that tags survive. For a save, DKRedactedTexts
 * works out new names when it is constructed. FindStreams then has to run before HasStream and
 * ChangeStream, because it fills the table that those read.
 */
#include "dkd/save/dkredact.h"

#include <algorithm>
#include <charconv>
#include <vector>

#include "dkd/document/dkdoc.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/object/dknumtree.h"
#include "global/icharexpand.h"
#include "global/icharfold.h"
#include "global/ichartype.h"

namespace {

// In UTF-16 units of the text as given, before folding. A longer text raises the count but gets no
// entry.
constexpr std::size_t kLongest = 80;
constexpr ichar kGone[] = u"XXXX";

// One record for each document, copied whole by dkDocCopyRedactions and dkDocSetRedactions.
struct Redactions {
  struct Entry {
    istr text;  // as IstrFolded has it
    IstrFindOptions options;
  };
  std::vector<Entry> entries;  // the longest first: a word may be part of a redacted sentence
  // Can exceed the number of entries: texts that are too long, empty or already known count too.
  std::size_t count = 0;
  // By font, since a code means a letter only within its font.
  std::map<DKRef, std::set<std::uint32_t>> codes;
};

// Whether a word can begin or end at a place. Names of things are written as one: "SmithAddress", "smith2026".
bool isBorder(istrview text, std::size_t at) {
  // The edges of the text are borders, and leaving here keeps text[at - 1] and text[at] within
  // range.
  if (at == 0 || at >= text.size()) return true;
  const char32_t before = text[at - 1], behind = text[at];
  if (!vnkIsAlnum(before) || !vnkIsAlnum(behind) || vnkIsUnspaced(before) || vnkIsUnspaced(behind)) return true;
  // In "SmithAddress" place 5 is a border, since a lower case letter meets one that is not; in
  // "smith2026" a letter meets a digit there. Place 1 of either has two lower case letters and is
  // none.
  return vnkIsDigit(before) != vnkIsDigit(behind) || (vnkIsLower(before) && !vnkIsLower(behind));
}

// Calls `each` with the places of these words in a text.
template <class Each>
void forEachWord(const std::vector<Redactions::Entry>& entries, istrview text, const Each& each) {
  // The entries were folded in the same way, so both sides compare alike; GetOriginal leads back
  // to places in the text as given.
  const IstrFolded folded(text);
  // Units that a longer entry has claimed already. It stays empty until the first match, so a text
  // without any costs nothing.
  std::vector<bool> taken;
  for (const Redactions::Entry& entry : entries) {
    IstrFindOptions options = entry.options;
    options.wholeWords = false;  // what a word is says isBorder
    // The search goes on one unit behind the start of the last match, not behind its end, so an
    // occurrence that overlaps a rejected one is still found.
    for (IstrMatch match{0, 0}; (match = istrFind(folded.text(), entry.text, options, match.at)); ++match.at) {
      const std::size_t end = match.at + match.length;
      const bool whole = isBorder(folded.text(), match.at) && isBorder(folded.text(), end);
      const IstrMatch original = folded.GetOriginal(match);
      if (!original || (entry.options.wholeWords && !whole)) continue;
      taken.resize(folded.text().size());
      const auto from = taken.begin() + static_cast<std::ptrdiff_t>(match.at),
                 to = taken.begin() + static_cast<std::ptrdiff_t>(end);
      // With "Anna Berg" and "Anna" as entries, the longer one claims its units first, and the
      // "Anna" inside it is not reported again.
      if (std::find(from, to, true) != to) continue;
      std::fill(from, to, true);
      each(original);
    }
  }
}

// A text with the letters that web addresses write as "%20" or "+" and scripts as "\u0020" or "\x20", and where
// each of them begins.
struct Unescaped {
  explicit Unescaped(istrview from) {
    for (std::size_t at = 0; at < from.size();) {
      // A run of "%" codes is decoded as a whole, as one letter can take several bytes: "%C3%A4"
      // is a single "ä".
      std::string bytes;
      std::size_t end = at;
      for (int byte; (byte = byteAt(from, end)) >= 0; end += 3) bytes += static_cast<char>(byte);
      if (end == at) {
        const std::size_t length = scriptLength(from, at);
        const int letter = length > 0 ? numberAt(from, at + 2, length - 2) : -1;
        add(letter >= 0 ? static_cast<ichar>(letter) : from[at] == u'+' ? u' ' : from[at], at);
        at += letter >= 0 ? length : 1;
        continue;
      }
      // Bytes that are not valid UTF-8 become one letter each, with the value of the byte.
      const bool utf8 = vnkUTF8Valid(bytes);
      for (std::size_t i = 0, next; i < bytes.size(); i = next) {
        for (next = i + 1; utf8 && next < bytes.size() && (bytes[next] & 0xC0) == 0x80;) ++next;
        const istr letter = utf8 ? utf8toistr(std::string_view(bytes).substr(i, next - i))
                                 : istr(1, static_cast<std::uint8_t>(bytes[i]));
        // Each byte took three characters, so byte i began at + 3 * i. Units of one letter share
        // the place of its first byte.
        for (const ichar unit : letter) add(unit, at + 3 * i);
      }
      at = end;
    }
    // One place more than there are units, so that a match reaching the end of the text has an end
    // as well.
    places.push_back(from.size());
  }
  // The length comes from where the next letter begins, so it spans whole escapes: "a%20b" reads
  // "a b" with places 0, 1, 4, 5, and a match of all 3 units gives place 0 and length 5.
  IstrMatch GetOriginal(const IstrMatch& match) const {
    return {places[match.at], places[match.at + match.length] - places[match.at]};
  }
  istr text;
  std::vector<std::size_t> places;

 private:
  void add(ichar unit, std::size_t place) {
    text += unit;
    places.push_back(place);
  }
  static int byteAt(istrview text, std::size_t at) {
    return at < text.size() && text[at] == u'%' ? numberAt(text, at + 1, 2) : -1;
  }
  // Of a letter that a script writes by its number; 0 for all others.
  static std::size_t scriptLength(istrview text, std::size_t at) {
    if (text[at] != u'\\' || at + 1 == text.size()) return 0;
    return text[at + 1] == u'u' ? 6 : text[at + 1] == u'x' ? 4 : 0;
  }
  // Returns -1 when the text ends too early or a character is no hexadecimal digit, so a broken
  // escape is read as plain characters.
  static int numberAt(istrview text, std::size_t at, std::size_t digits) {
    if (at + digits > text.size()) return -1;
    int value = 0;
    for (const ichar digit : text.substr(at, digits)) {
      // Sets the bit that makes a letter lower case; 'a' is 97, and 97 - 87 gives 10.
      const ichar lower = digit | 32;
      const int number = digit >= u'0' && digit <= u'9'   ? digit - u'0'
                         : lower >= u'a' && lower <= u'f' ? lower - 87
                                                          : -1;
      if (number < 0) return -1;
      value = value << 4 | number;
    }
    return value;
  }
};

// Whether a text is an address, or the name of a file or a field, where words are joined: "anna.berg", "AnnaBerg[0]".
// Scripts have such words too, and need them.
bool isOneName(istrview text) {
  return text.find_first_of(u" \t\r\n\"'(){}<>;,") == istrview::npos;
}

// Calls `each` for the words as names have them.
template <class Each>
void forEachJoined(const std::vector<Redactions::Entry>& entries, istrview text, const Each& each) {
  // Copies, because their blanks are erased below; the entries in the cache must keep them.
  std::vector<Redactions::Entry> several;  // words, parted by blanks
  std::ranges::copy_if(entries, std::back_inserter(several),
                       [](const Redactions::Entry& entry) { return entry.text.find(u' ') != istr::npos; });
  if (several.empty() || !isOneName(text)) return;
  // Each sign is exchanged for exactly one blank, so places in this copy are valid in the text
  // too. It finds "anna berg" in "anna.berg".
  istr parted(text);
  std::ranges::replace_if(
      parted, [](ichar unit) { return unit == u'.' || unit == u'_' || unit == u'-'; }, u' ');
  forEachWord(several, parted, each);
  // The second search is for words without anything between them: "Anna Berg" becomes "AnnaBerg"
  // and is found in "AnnaBerg[0]", where the bracket makes the border.
  for (Redactions::Entry& entry : several) std::erase(entry.text, u' ');
  forEachWord(several, text, each);
}

// Calls `each` with the places of the redacted words in a text. They never overlap, and have no order.
template <class Each>
bool forEachRedacted(DKDoc* doc, istrview text, const Each& each) {
  const std::vector<Redactions::Entry>& entries = dkDocCache<Redactions>(doc).entries;
  if (entries.empty() || text.empty()) return false;
  // Shared by the searches below. The same word can turn up in more than one of them, and `each`
  // must get it once, or callers would replace it twice.
  std::vector<bool> gone(text.size());
  bool any = false;
  const auto take = [&](const IstrMatch& match) {
    const auto from = gone.begin() + static_cast<std::ptrdiff_t>(match.at),
               to = from + static_cast<std::ptrdiff_t>(match.length);
    if (std::find(from, to, true) != to) return;
    std::fill(from, to, true);
    any = true;
    each(match);
  };
  forEachWord(entries, text, take);
  // Without one of these signs the unescaped text would equal the text just searched.
  if (text.find_first_of(u"%+\\") != istrview::npos) {
    const Unescaped plain(text);
    forEachWord(entries, plain.text, [&](const IstrMatch& match) { take(plain.GetOriginal(match)); });
  }
  forEachJoined(entries, text, take);
  return any;
}

// Strings that are no texts for people, by their keys.
bool holdsText(DKName key) {
  // Programs read these: appearance operators, dates, identifiers, checksums. "XXXX" within them
  // would break what depends on them, so dkStringRedact leaves them alone even where a redacted
  // word occurs.
  static const DKName kOthers[] = {DKN.DA,
                                   dkNameCreate("DS"),
                                   DKN.ID,
                                   DKN.M,
                                   DKN.NM,
                                   DKN.ModDate,
                                   DKN.Lang,
                                   DKN.CreationDate,
                                   DKN.Registry,
                                   DKN.LastModified,
                                   DKN.Ordering,
                                   dkNameCreate("RegistryName"),
                                   dkNameCreate("CheckSum"),
                                   dkNameCreate("OutputConditionIdentifier")};
  return std::find(std::begin(kOthers), std::end(kOthers), key) == std::end(kOthers);
}

}  // namespace

void dkDocAddRedaction(DKDoc* doc, istrview text, const IstrFindOptions& options) {
  std::vector<Redactions::Entry>& entries = dkDocCache<Redactions>(doc).entries;
  // Counted before anything can return, so that dkDocHasRedactions is true even when no word is
  // kept.
  ++dkDocCache<Redactions>(doc).count;
  dkDocSetModified(doc);  // the next save has other texts
  if (text.size() > kLongest) return;
  istr word = IstrFolded(text).text();
  // Without blanks at its ends, " Anna" is the same entry as "Anna" and is also found where no
  // blank stands beside it.
  if (word.starts_with(u' ')) word.erase(0, 1);
  if (word.ends_with(u' ')) word.pop_back();
  // Only the words are compared: when one is added again with other options, those of the first
  // time stay.
  const auto known = [&](const Redactions::Entry& entry) { return entry.text == word; };
  if (word.empty() || std::any_of(entries.begin(), entries.end(), known)) return;
  const auto shorter = [&](const Redactions::Entry& entry) { return entry.text.size() < word.size(); };
  // Goes before the first shorter entry, which keeps the longest first as forEachWord needs it:
  // with lengths 9, 5 and 4, a new word of 5 goes between 5 and 4.
  entries.insert(std::find_if(entries.begin(), entries.end(), shorter), {word, options});
}

void dkDocPassRedactions(DKDoc* from, DKDoc* to, const std::function<DKRef(DKRef font)>& copyOf) {
  const Redactions& given = dkDocCache<Redactions>(from);
  // Codes do not raise the count, so codes noted without any counted redaction are not passed on.
  if (given.count == 0) return;
  Redactions& own = dkDocCache<Redactions>(to);
  own.count += given.count;
  for (const Redactions::Entry& entry : given.entries) {
    // A word that the other document knows already keeps the options it has there.
    if (std::ranges::find(own.entries, entry.text, &Redactions::Entry::text) == own.entries.end())
      own.entries.push_back(entry);
  }
  // Appending broke the order by length. Among equal lengths the document's own words stay in
  // front.
  std::ranges::stable_sort(own.entries, std::ranges::greater(), [](const auto& entry) { return entry.text.size(); });
  for (const auto& [font, codes] : given.codes) {
    // References differ between documents, so codes move to the copy of their font; those of a
    // font without a copy are dropped.
    if (const DKRef copy = copyOf(font)) own.codes[copy].insert(codes.begin(), codes.end());
  }
}

void dkDocAddRedactedCode(DKDoc* doc, DKRef font, std::uint32_t code) {
  if (font) dkDocCache<Redactions>(doc).codes[font].insert(code);
}

const std::map<DKRef, std::set<std::uint32_t>>& dkDocGetRedactedCodes(DKDoc* doc) {
  return dkDocCache<Redactions>(doc).codes;
}

std::size_t dkDocCountRedactions(DKDoc* doc) {
  return dkDocCache<Redactions>(doc).count;
}

bool dkDocHasRedactedWords(DKDoc* doc) {
  return !dkDocCache<Redactions>(doc).entries.empty();
}

// Hidden behind void, so that the header need not show the type. The copy does not change with
// later redactions.
std::shared_ptr<void> dkDocCopyRedactions(DKDoc* doc) {
  return std::make_shared<Redactions>(dkDocCache<Redactions>(doc));
}

// Takes only a pointer from dkDocCopyRedactions, and not null, as the cast is unchecked. It
// overwrites words, count and codes rather than adding to them.
void dkDocSetRedactions(DKDoc* doc, const std::shared_ptr<void>& redactions) {
  dkDocCache<Redactions>(doc) = *static_cast<const Redactions*>(redactions.get());
}

namespace {

using Matches = std::map<std::size_t, std::size_t>;  // lengths by places

// Goes from the last place to the first, since "XXXX" can differ in length from the word. In "Al
// met Bo" with matches at 0 and 7, replacing "Al" first would move "Bo" to 9.
bool replace(istr& text, const Matches& matches) {
  for (auto each = matches.rbegin(); each != matches.rend(); ++each) text.replace(each->first, each->second, kGone);
  return !matches.empty();
}

// Sizes and counts, which scripts and markup are full of. There they tell nothing, and nothing works without them.
bool isCount(istrview word) {
  constexpr std::size_t kLongestCount = 3;
  return word.size() <= kLongestCount &&
         std::all_of(word.begin(), word.end(), [](ichar unit) { return unit >= u'0' && unit <= u'9'; });
}

// Which units of a script stand in texts and comments.
std::vector<bool> findQuoted(istrview script) {
  // Marks run from the opening sign up to the closing one, which is not marked itself: in a="x"
  // these are units 2 and 3.
  std::vector<bool> quoted(script.size());
  for (std::size_t at = 0; at < script.size(); ++at) {
    const ichar first = script[at];
    const istrview two = script.substr(at, 2);
    const bool text = first == u'"' || first == u'\'' || first == u'`', line = two == u"//", comment = two == u"/*";
    if (!text && !line && !comment) continue;
    std::size_t end = at + 1;
    if (text) {
      while (end < script.size() && script[end] != first) end += script[end] == u'\\' ? 2 : 1;
    } else {
      end = line ? script.find_first_of(u"\r\n", at) : script.find(u"*/", at + 2);
    }
    // Clips an end that was not found, or that a backslash at the very end pushed past the script.
    // `at` then rests on the closing sign, and the outer loop steps over it, so that it does not
    // open another text.
    for (end = std::min(end, script.size()); at < end; ++at) quoted[at] = true;
  }
  return quoted;
}

bool redactScript(DKDoc* doc, istr& script) {
  Matches matches;
  std::vector<bool> quoted;
  forEachRedacted(doc, script, [&](const IstrMatch& match) {
    // Worked out at the first match only, as most of the work is needless without one. The script
    // does not change before the replacing at the end, so the places stay valid.
    if (quoted.empty()) quoted = findQuoted(script);
    // With "12" redacted, x = 12 keeps its number, while "12" within quotes is replaced.
    if (quoted[match.at] || !isCount(istrview(script).substr(match.at, match.length)))
      matches.emplace(match.at, match.length);
  });
  return replace(script, matches);
}

// Markup counts in bytes of UTF-8, hence the way there and back. Without a match the text is not
// touched.
bool redactMarkup(DKDoc* doc, istr& text) {
  std::string xml = istrtoUTF8(text);
  if (!dkMarkupRedact(doc, xml)) return false;
  text = utf8toistr(xml);
  return true;
}

// Looks past blanks and a byte order mark.
bool isMarkup(istrview text) {
  const std::size_t first = text.find_first_not_of(u" \t\r\n\uFEFF");
  return first != istrview::npos && text[first] == u'<';
}

// A text by the key that it stands under.
bool redactUnder(DKDoc* doc, DKName key, istr& text) {
  // Values under these keys may be XML or plain text, so the key alone does not decide; isMarkup
  // looks at the content as well.
  static const DKName kScript = dkNameCreate("JS"), kMarkup[] = {DKN.RC, DKN.RV, DKN.XFA, DKN.Metadata, DKN.V, DKN.DV};
  if (key == kScript) return redactScript(doc, text);
  const bool markup = std::find(std::begin(kMarkup), std::end(kMarkup), key) != std::end(kMarkup) && isMarkup(text);
  return markup ? redactMarkup(doc, text) : dkTextRedact(doc, text);
}

}  // namespace

bool dkTextRedact(DKDoc* doc, istr& text) {
  Matches matches;
  forEachRedacted(doc, text, [&](const IstrMatch& match) { matches.emplace(match.at, match.length); });
  return replace(text, matches);
}

// On false the bytes are exactly as they were; only a string with a match is encoded anew.
bool dkStringRedact(DKDoc* doc, DKName key, std::string& bytes) {
  if (!holdsText(key)) return false;
  istr text = dkString2ichar(bytes);
  if (!redactUnder(doc, key, text)) return false;
  // Holds the encoded string until the assignment has copied it.
  VNKChain scratch;
  bytes = dkStringCreateText(scratch, text)->view();
  return true;
}

bool dkUTF8Redact(DKDoc* doc, std::string& text) {
  istr characters = utf8toistr(text);
  if (!dkTextRedact(doc, characters)) return false;
  text = istrtoUTF8(characters);
  return true;
}

bool dkTextStreamRedact(DKDoc* doc, DKName key, std::string& bytes) {
  // These can be in the encodings of strings too.
  const bool plain = vnkUTF8Valid(bytes);
  // UTF-8 is tried first. UTF-16 that begins with FE FF can never be valid UTF-8, so it reaches
  // dkString2ichar.
  istr text = plain ? utf8toistr(bytes) : dkString2ichar(bytes);
  if (!redactUnder(doc, key, text)) return false;
  VNKChain scratch;
  // Written back by the same branch that read it.
  bytes = plain ? istrtoUTF8(text) : std::string(dkStringCreateText(scratch, text)->view());
  return true;
}

bool dkBytesHaveRedacted(DKDoc* doc, std::string_view bytes) {
  std::string text(bytes);
  // "A\0n\0" becomes "An", so one search covers letters of one byte and of two. The places no
  // longer fit the data then, but only the answer is used.
  std::erase(text, '\0');  // of letters with two bytes
  return forEachRedacted(doc, utf8toistr(text), [](const IstrMatch&) {});
}

// ---- XML

namespace {

// Characters as people read them, each with its place in the markup.
struct MarkupText {
  // Runs parallel to `sources`: unit i was read from the bytes of sources[i].
  istr text;
  struct Source {
    std::size_t begin, end;
  };
  std::vector<Source> sources;  // of each unit; an empty one for a blank that only parts two texts

  // All units get the whole range, so cutting one takes a complete reference such as "&amp;" and
  // never a part of it.
  void Add(istrview units, std::size_t begin, std::size_t end) {
    for (const ichar unit : units) {
      text += unit;
      sources.push_back({begin, end});
    }
  }
};

// Collects byte ranges of redacted characters in gone_, then cuts them out in one go. It works on
// the caller's string by reference.
class Markup {
 public:
  Markup(DKDoc* doc, std::string& xml) : doc_(doc), xml_(xml) {}

  bool Redact() {
    bool found = false;
    // The second round reads what the first has cut, so it deals with words that tags divide.
    // Offsets from the first round no longer fit, which is why gone_ is cleared.
    for (const bool joined : {false, true}) {
      gone_.clear();
      read(joined);
      found |= cut();
    }
    return found;
  }

 private:
  // Texts by themselves with the values of attributes, or all texts as they follow each other: tags within a line do
  // not part words, others do.
  void read(bool joined) {
    MarkupText text;
    for (std::size_t at = 0; at < xml_.size();) {
      const std::size_t tag = std::min(xml_.find('<', at), xml_.size());
      addText(text, at, tag);
      if (!joined) find(text);
      at = endOfTag(tag);
      if (!joined) findInTag(tag, at);
      // This blank has no bytes of its own. It lets "Anna Berg" match across
      // "<p>Anna</p><p>Berg</p>", and cut() passes over it; "<b>An</b>na" gets no blank and reads
      // "Anna".
      if (joined && partsWords(tag)) text.Add(u" ", tag, tag);
    }
    // Needed for the joined round, where nothing was searched on the way; otherwise the text is
    // empty here.
    find(text);
  }

  // For CDATA only the opening counts as a tag, so that its content is read as text. A tag that is
  // never closed reaches to the end.
  std::size_t endOfTag(std::size_t tag) const {
    const std::string_view rest = std::string_view(xml_).substr(tag);
    const std::string_view end = rest.starts_with("<!--")        ? "-->"
                                 : rest.starts_with("<![CDATA[") ? "["
                                 : rest.starts_with("<?")        ? "?>"
                                                                 : ">";
    // Skips the first bracket of "<![CDATA[" to find the second.
    const std::size_t found = xml_.find(end, tag + (end == "[" ? 3 : 0));
    return found == std::string::npos ? xml_.size() : found + end.size();
  }

  bool partsWords(std::size_t tag) const {
    const std::size_t slash = tag + 1 < xml_.size() && xml_[tag + 1] == '/' ? 2 : 1;
    const std::size_t end = std::min(xml_.find_first_of(" \t\r\n/>", tag + slash), xml_.size());
    // Drops the slash and the prefix, so "</xhtml:b>" gives "b". The minimum keeps the start
    // within range when the markup ends at the tag.
    std::string_view name = std::string_view(xml_).substr(std::min(tag + slash, end), end - std::min(tag + slash, end));
    name.remove_prefix(name.find(':') == std::string_view::npos ? 0 : name.find(':') + 1);
    constexpr std::string_view kWithinLines[] = {"span", "b", "i", "u", "em", "strong", "sub", "sup", "font", "a"};
    return std::find(std::begin(kWithinLines), std::end(kWithinLines), name) == std::end(kWithinLines);
  }

  void findInTag(std::size_t tag, std::size_t end) {
    const std::string_view text = std::string_view(xml_).substr(tag, end - tag);
    if (text.size() < 2) return;
    if (text.starts_with("<!--")) return findIn(tag, end);
    // Programs keep there what they have drawn, with the length of the text. They do without it.
    if (text.starts_with("<?") && !text.starts_with("<?xml ") && !text.starts_with("<?xpacket ")) {
      const std::size_t known = gone_.size();
      findIn(tag, end);
      if (gone_.size() == known) return;
      // Replaces the ranges of single words by one for the whole instruction. It is not marked as
      // the first of a word, so no "XXXX" takes its place.
      gone_.resize(known);
      return gone_.push_back({tag, end, false});
    }
    // Stays set from the opening tag to the closing one, across the calls for all tags between
    // them.
    if (text.starts_with("<xfa:data>") || text.starts_with("</xfa:data>")) inData_ = text[1] != '/';
    // Fields of forms and facts about the document have the names that people gave them.
    const std::size_t name = tag + (text.starts_with("</") ? 2 : 1);
    // Opening and closing tags both pass here and lose the same word, so they still belong
    // together.
    if (inData_ || text.substr(name - tag).starts_with(kFacts))
      findIn(name, std::min(xml_.find_first_of(" \t\r\n/>", name), end));
    findInAttributes(tag, end);
  }

  void findInAttributes(std::size_t tag, std::size_t end) {
    const std::string_view xml = std::string_view(xml_).substr(0, end);
    for (std::size_t at = xml.find_first_of("\"'", tag); at < end; at = xml.find_first_of("\"'", at + 1)) {
      const std::size_t close = xml.find(xml[at], at + 1);
      // Covers a quote without a partner too: npos is not less than `end`.
      if (close >= end) return;
      // A name begins behind the last blank before the quote and includes the equals sign, as in
      // href=.
      const std::size_t name = xml_.find_last_of(" \t\r\n", at) + 1;
      const std::string_view key = std::string_view(xml_).substr(name, at - name);
      // These say what the markup is.
      const bool fixed = key.starts_with("xmlns") || key.starts_with("rdf:") || key.starts_with("xml:") ||
                         key.starts_with("x:") || key.starts_with("style") || xml_[tag + 1] == '?';
      if (key.starts_with(kFacts)) findIn(name, at);
      // Counts are kept here, since attributes hold sizes such as width="120".
      if (!fixed) findIn(at + 1, close, true);
      at = close;
    }
  }

  void findIn(std::size_t at, std::size_t end, bool keepCounts = false) {
    MarkupText text;
    addText(text, at, end);
    find(text, keepCounts);
  }

  void addText(MarkupText& text, std::size_t at, std::size_t end) const {
    constexpr std::size_t kLongestReference = 32;
    while (at < end) {
      const std::size_t begin = at;
      if (xml_[at] == '&') {
        // An "&" without a semicolon within this many bytes is an ordinary character.
        const std::string_view rest = std::string_view(xml_).substr(at, std::min(end - at, kLongestReference));
        const std::size_t semicolon = rest.find(';');
        if (semicolon != std::string_view::npos) {
          at += semicolon + 1;
          text.Add(characterOf(rest.substr(1, semicolon - 1)), begin, at);
          continue;
        }
      }
      // Takes a whole UTF-8 character, as its following bytes have the form 10xxxxxx; a cut can
      // then not split one.
      do ++at;
      while (at < end && (static_cast<unsigned char>(xml_[at]) & 0xC0) == 0x80);
      text.Add(utf8toistr(std::string_view(xml_).substr(begin, at - begin)), begin, at);
    }
  }

  static istr characterOf(std::string_view reference) {
    constexpr std::pair<std::string_view, ichar> kNamed[] = {
        {"amp", u'&'}, {"lt", u'<'}, {"gt", u'>'}, {"quot", u'"'}, {"apos", u'\''}};
    for (const auto& [name, unit] : kNamed) {
      if (reference == name) return istr(1, unit);
    }
    // References with other names, such as "nbsp", count as a blank.
    if (!reference.starts_with("#")) return u" ";
    const bool hex = reference.starts_with("#x") || reference.starts_with("#X");
    reference.remove_prefix(hex ? 2 : 1);
    unsigned value = 0;
    std::from_chars(reference.data(), reference.data() + reference.size(), value, hex ? 16 : 10);
    istr character;
    istrAppend(character, value);
    return character;
  }

  // Notes the redacted words of a text, and empties it.
  void find(MarkupText& text, bool keepCounts = false) {
    forEachRedacted(doc_, text.text, [&](const IstrMatch& match) {
      if (keepCounts && isCount(istrview(text.text).substr(match.at, match.length))) return;
      // One range for each unit, because tags may lie between the letters of a word. Only the
      // first is marked, so a word gets a single "XXXX".
      for (std::size_t i = match.at; i < match.at + match.length; ++i)
        gone_.push_back({text.sources[i].begin, text.sources[i].end, i == match.at});
    });
    text = {};
  }

  bool cut() {
    // Matches come without order, and cutting goes through the markup once from front to back.
    std::sort(gone_.begin(), gone_.end(), [](const Gone& a, const Gone& b) { return a.begin < b.begin; });
    std::string kept;
    std::size_t at = 0;
    for (const Gone& each : gone_) {
      if (each.begin < at || each.end == each.begin) continue;
      // Keeps the markup between the letters: "<b>An</b>na" becomes "<b>XXXX</b>".
      kept.append(xml_, at, each.begin - at);
      if (each.first) kept += "XXXX";
      at = each.end;
    }
    if (at == 0) return false;
    // Everything behind the last cut stays in place.
    xml_.replace(0, at, kept);
    return true;
  }

  struct Gone {
    std::size_t begin, end;
    bool first;  ///< of its word
  };
  static constexpr std::string_view kFacts = "pdfx:";

  DKDoc* doc_;
  std::string& xml_;
  std::vector<Gone> gone_;
  bool inData_ = false;  ///< what was filled into a form
};

}  // namespace

bool dkMarkupRedact(DKDoc* doc, std::string& xml) {
  return Markup(doc, xml).Redact();
}

// ---- For a save

// A name that has to go becomes the one before it with a blank: readers look for names by halves, so their order has to
// last. Further ones have a number behind that, in the first two signs that there are.
static std::string nameBehind(const std::string& before, std::uint32_t number) {
  constexpr int kBits = 24;
  // Names in UTF-16 need a zero byte before each added sign.
  const std::string_view zero = before.starts_with("\xFE\xFF") ? std::string_view("\0", 1) : std::string_view();
  std::string name = before + std::string(zero) + ' ';
  // Writes the number in 24 binary digits, highest first, with ' ' for 0 and '!' for 1. As ' ' is
  // the smaller byte, names sort by number: 2 gives 22 blanks, '!' and a blank. Number 0 adds
  // nothing and sorts first.
  for (int bit = number ? kBits : 0; bit-- > 0;) name.append(zero) += number >> bit & 1 ? '!' : ' ';
  return name;
}

std::map<std::string, std::string> dkDocRenameRedacted(DKDoc* doc) {
  std::map<std::string, std::string> names;
  const DKDict* trees = dkDictGetDict(doc->catalog, DKN.Names);
  for (std::uint32_t i = 0; trees && i < trees->count; ++i) {
    const std::vector<DKNameTreeEntry> entries = dkNameTreeRead(dkDictGetDict(trees, trees->entries[i].key));
    // Empty until a name is kept, so redacted names at the front of a tree are built on nothing
    // but the blank.
    std::string before;
    std::uint32_t behind = 0;
    for (const DKNameTreeEntry& entry : entries) {
      std::string redacted(entry.key);
      // Serves only as a test; the redacted text is not used, since "XXXX" would break the order
      // and make names equal.
      if (dkStringRedact(doc, DKN.Names, redacted)) {
        // If the kept name "A" is followed by two redacted ones, they become "A " and "A " with
        // the number 1 behind it.
        names.emplace(entry.key, nameBehind(before, behind++));
      } else {
        before = entry.key;
        behind = 0;
      }
    }
  }
  return names;
}

void DKRedactedTexts::ChangeString(DKName key, std::string& bytes) const {
  // Names are defined or referred to under these keys. Both sides take the new name from the same
  // map, so references still meet their target.
  static const DKName kNaming[] = {DKN.Names, DKN.Limits, DKN.D, DKN.Dest, DKN.ID, dkNameCreate("Headers")};
  const bool isName = std::find(std::begin(kNaming), std::end(kNaming), key) != std::end(kNaming);
  const auto renamed = isName ? names_.find(bytes) : names_.end();
  if (renamed != names_.end())
    bytes = renamed->second;
  else
    dkStringRedact(doc_, key, bytes);
}

// Only for a stream that HasStream knows, as at() throws for others.
bool DKRedactedTexts::ChangeStream(const DKStream* stream, std::string& bytes) const {
  return dkTextStreamRedact(doc_, streams_.at(stream), bytes);
}

// Elements of the structure can be named after what they hold. Cells of tables name others so.
void DKRedactedTexts::renameElement(const DKDict* element) {
  const DKObj id = dkDictGet(element, DKN.ID);
  // An ID alone is not enough, since other dictionaries have one too; a type and a parent are
  // asked for as well.
  if (id.type != DKType::String || !dkDictGetName(element, DKN.S) || !dkDictFind(element, DKN.P)) return;
  std::string name(id.asString());
  // Asks as if under Names, because holdsText refuses the key ID.
  if (dkStringRedact(doc_, DKN.Names, name)) names_.emplace(id.asString(), name);
}

void DKRedactedTexts::findStreams(const DKObj& value, DKName key, int depth) {
  static const DKName kTexts[] = {DKN.Metadata, DKN.XFA, DKN.RC, DKN.RV, DKN.V, DKN.DV, dkNameCreate("JS")};
  constexpr int kDeepest = 100;
  if (depth > kDeepest) return;
  // References are followed only under the keys of texts. The object given at depth 0 is entered
  // whatever it is, so a stream's own dictionary is searched too.
  if (depth > 0 && (value.type == DKType::Ref || value.type == DKType::Stream)) {
    if (std::find(std::begin(kTexts), std::end(kTexts), key) == std::end(kTexts)) return;
    const DKObj target = dkDocResolve(doc_, value);
    // A stream reached under several keys keeps the first, which later decides whether it is read
    // as script, markup or text.
    if (target.type == DKType::Stream) streams_.emplace(target.stream, key);
    if (target.type == DKType::Array) findStreams(target, key, depth + 1);
  } else if (value.type == DKType::Array) {
    // Items go by the key of their array, so the streams in an XFA array are found as XFA.
    for (const DKObj& item : *value.array) findStreams(item, key, depth + 1);
  } else if (const DKDict* dict = value.asDict()) {
    for (const DKDictEntry& entry : *dict) findStreams(entry.value, entry.key, depth + 1);
  }
}
