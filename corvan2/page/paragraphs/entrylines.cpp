/*
 * Tells from their text, font and edges what the lines of a page are: addresses, names, numbers,
 * an index, a program or a list of points, so that lines which someone ended can be told from
 * those broken at an edge. The helpers at the top judge mere strings; the functions below them
 * fetch the text through the page and add what its lines say of themselves. Names fall back on the
 * test for addresses, and programs are checked against sentences last. Nothing is stored and the
 * page isn't changed, so the order of calls doesn't matter, but lines and words must be there
 * already.
 */
#include "corvan2/page/paragraphs/entrylines.h"

#include <algorithm>
#include <cmath>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/lines/linefacts.h"
#include "dkd/layout/dkwordparts.h"
#include "global/ichartype.h"

namespace {

bool isDigit(ichar c) {
  return vnkIsDigit(char32_t{c});
}

// "4321 Brux-aile", "D-70173 Stuttgart", "52, rue Delarue".
bool beginsWithNumber(istrview text) {
  constexpr std::size_t kCountry = 3, kLongest = 5;  // letters of "NL-"; digits
  const std::size_t dash = text.find(u'-');
  // The dash must be the second or third character at most and no digit may come first: "D-70173
  // Stuttgart" goes on as "70173 Stuttgart", while a range like "12-14" keeps its dash.
  if (dash != istrview::npos && dash < kCountry && !isDigit(text[0])) text.remove_prefix(dash + 1);
  const auto digits = static_cast<std::size_t>(std::ranges::find_if_not(text, isDigit) - text.begin());
  const std::size_t name = text.find_first_not_of(u", ", digits);
  // Something has to part the number from the name, so "4th" fails with `name == digits`. A bare
  // number fails too, which also keeps the reads of `text` below within its length.
  if (digits == 0 || digits > kLongest || name == istrview::npos || name == digits) return false;
  // After a blank the name needs a capital, or "12 apples" would be a place; a comma after the
  // number, as in "52, rue", lets it begin small.
  return vnkIsAlpha(char32_t{text[name]}) && (text[digits] == u',' || !vnkIsLower(char32_t{text[name]}));
}

// "Springfield, IL 62701-1234": nothing else ends so.
bool endsWithLongCode(istrview text) {
  constexpr std::size_t kPlace = 5, kRoute = 4;  // digits
  // Without a blank `rfind` gives npos, and adding 1 makes that 0: `last` is then the whole text,
  // and the comparison of sizes turns down a code that stands alone.
  const istrview last = text.substr(text.rfind(u' ') + 1);
  return last.size() < text.size() && last.size() == kPlace + 1 + kRoute && last[kPlace] == u'-' &&
         std::ranges::all_of(last.substr(0, kPlace), isDigit) && std::ranges::all_of(last.substr(kPlace + 1), isDigit);
}

// "DelarueStraat 25", "Hauptstr. 7a", "Springfield, IL 62701".
// Also "BS1 4DJ", and "PO Box 12,".
bool endsWithNumber(istrview text) {
  constexpr std::size_t kLongest = 6;
  if (endsWithLongCode(text)) return true;
  if (text.ends_with(u',')) text.remove_suffix(1);
  const istrview last = text.substr(text.rfind(u' ') + 1);
  const auto isCapital = [](ichar c) { return c >= u'A' && c <= u'Z'; };
  // Asked apart because the test below wants digits up to the last character: "4DJ" has two
  // letters at its end. How the line begins doesn't matter here.
  if (last.size() == 3 && last.size() < text.size() && isDigit(last[0]) && isCapital(last[1]) && isCapital(last[2]))
    return true;
  // The line must begin with a capital and end with a short number, which may have one letter
  // behind it: "7a" passes with its "7" as digits and "a" as the last character.
  return last.size() < text.size() && last.size() <= kLongest && vnkIsAlpha(char32_t{text[0]}) &&
         !vnkIsLower(char32_t{text[0]}) && isDigit(last[0]) &&
         std::ranges::all_of(last.substr(0, last.size() - 1), isDigit) && vnkIsAlnum(char32_t{last.back()});
}

// "+32 2 123 45 67", "05.56.31.32.33."
bool isPhoneNumber(istrview text) {
  // Seven digits keep out years and postal codes, which consist of the same characters.
  constexpr std::ptrdiff_t kFewest = 7;
  return std::ranges::count_if(text, isDigit) >= kFewest &&
         text.find_first_not_of(u"0123456789 +-./()\u2013\u00A0") == istrview::npos;
}

// Letters with what may stand around them in a sentence.
bool isWordOfSentence(istrview word) {
  constexpr istrview kAround = u"\"'\u2018\u2019\u201C\u201D.,;:!?()";
  const std::size_t first = word.find_first_not_of(kAround), last = word.find_last_not_of(kAround);
  // Marks count at both ends but not inside: "(don't)," passes, "a=b" and "x.y" don't. A word of
  // nothing but marks fails, and so does an empty one, as two blanks in a row give.
  return first != istrview::npos &&
         std::all_of(word.begin() + static_cast<std::ptrdiff_t>(first),
                     word.begin() + static_cast<std::ptrdiff_t>(last) + 1,
                     [](ichar c) { return vnkIsAlnum(char32_t{c}) || c == u'-' || c == u'\'' || c == u'\u2019'; });
}

// A name, and below it nothing but where it is found in the net. A sentence would lead there with a small word.
bool isNameWithAddress(const VNKPage& page, std::span<const std::uint32_t> lines) {
  if (lines.size() != 2) return false;
  const VNKLine &name = page.lines[lines[0]], &place = page.lines[lines[1]];
  const istr address = vnkLineText(page, place);
  const istrview last = vnkWordText(page, page.words[name.words.back()]);
  return !name.lower && !name.hyphen && !last.empty() && vnkIsAlpha(char32_t{last.front()}) &&
         !vnkIsLower(char32_t{last.front()}) && !address.ends_with(u'.') && address.find(u' ') == istr::npos &&
         dkTLIsAddress(address);
}

// Whether lines of a typewriter are sentences that were broken at an edge: none has room for the next word.
bool areSentences(const VNKPage& page, std::span<const std::uint32_t> lines) {
  constexpr double kShortest = 15;                 // ems
  constexpr std::size_t kOthers = 10, kLower = 2;  // one word in ten may be something else; half of the lines go on
  double edge = 0;
  for (const std::uint32_t i : lines) edge = std::max(edge, page.lines[i].right);
  std::size_t words = 0, others = 0, lower = 0;
  for (std::size_t i = 0; i < lines.size(); ++i) {
    const VNKLine& line = page.lines[lines[i]];
    // Compared with the second line, since the first one of a paragraph may be set in or out.
    const bool isSetIn = i > 1 && !vnkIsSamePlace(line.left, page.lines[lines[1]].left);
    if (line.tab || line.leader || isSetIn) return false;
    const istr text = vnkLineText(page, line);
    for (std::size_t first = 0, end; first < text.size(); first = end + 1) {
      end = std::min(text.find(u' ', first), text.size());
      const bool other = !isWordOfSentence(istrview(text).substr(first, end - first));
      // A stranger at either end of a line settles it at once, for code often has its signs there;
      // further inside it is merely counted.
      if (other && (first == 0 || end == text.size())) return false;
      others += other;
      ++words;
    }
    if (i == 0) continue;
    const VNKLine& above = page.lines[lines[i - 1]];
    // The word that begins this line would have fitted above, before the rightmost edge of them
    // all: someone ended that line. Short lines prove nothing either way and count as ended too.
    if (above.right - above.left < kShortest * above.size || above.right + above.blank + line.firstWord < edge)
      return false;
    lower += line.lower;
  }
  // Of 20 words two may be something else, and of five lines two must begin small.
  return kOthers * others <= words && kLower * lower + 1 >= lines.size();
}

}  // namespace

// A word may be stored in several pieces, so they are joined up to the first blank. The result is
// empty if the line begins with one.
istr vnkLineGetFirstWord(const VNKPage& page, const VNKLine& line) {
  istr first;
  for (const std::uint32_t i : line.words) {
    if (page.words[i].blank) break;
    first += vnkWordText(page, page.words[i]);
  }
  return first;
}

bool vnkLineIsNamedNumber(const VNKPage& page, const VNKLine& line) {
  constexpr std::ptrdiff_t kFewest = 6;  // digits
  const istr text = vnkLineText(page, line);
  const std::size_t colon = text.find(u':');
  // The name before the colon must be a single word: "Tel: +32 2 123 45 67" passes with its ten
  // digits, "My phone: ..." doesn't.
  if (line.lower || colon == istr::npos || text.find(u' ') < colon) return false;
  const istrview number = istrview(text).substr(colon + 1);
  const auto isDigit = [](ichar c) { return vnkIsDigit(char32_t{c}); };
  const auto isSign = [](ichar c) { return istrview(u" +()/-.\u00A0").find(c) != istrview::npos; };
  return std::ranges::count_if(number, isDigit) >= kFewest &&
         std::ranges::all_of(number, [&](ichar c) { return isDigit(c) || isSign(c); });
}

bool vnkLineIsPhoneNumber(const VNKPage& page, const VNKLine& line) {
  return isPhoneNumber(vnkLineText(page, line));
}

bool vnkLineTellsWhatFollows(const VNKPage& page, const VNKLine& line) {
  constexpr double kLongest = 20;  // ems
  if (line.right - line.left > kLongest * line.size) return false;
  const istr first = vnkLineGetFirstWord(page, line);
  const std::size_t colon = first.find(u':');
  return colon != istr::npos && colon > 1 && (colon + 1 == first.size() || first[colon + 1] != u'/') &&
         std::all_of(first.begin(), first.begin() + static_cast<std::ptrdiff_t>(colon),
                     [](ichar c) { return vnkIsAlpha(char32_t{c}) || c == u'-' || c == u'.'; });
}

bool vnkLinesAreQuoted(const VNKPage& page, const VNKLine& above, const VNKLine& next) {
  constexpr istrview kEnds = u"\"\u201C\u201D\u00BB\u00AB";  // a language may end with what another one begins with
  const auto isQuoted = [&](const VNKLine& line) {
    // The search starts at the third character, so that the mark which opens the quotation isn't
    // taken for the one that closes it.
    return line.speech == VNKSpeech::Quoted && vnkLineText(page, line).find_first_of(kEnds, 2) != istr::npos;
  };
  return vnkIsSamePlace(above.left, next.left) && isQuoted(above) && isQuoted(next);
}

bool vnkLinesAreAddress(const VNKPage& page, std::span<const std::uint32_t> lines) {
  constexpr std::size_t kFewest = 2, kMost = 10, kPlaces = 2;
  constexpr double kWidest = 25, kWidestSure = 32;  // ems
  // Must come first: `lines.back()` below needs a line.
  if (lines.size() < kFewest || lines.size() > kMost) return false;
  if (isNameWithAddress(page, lines)) return true;
  // A long code at the end is such strong evidence that wider lines are let through.
  const bool sure = endsWithLongCode(vnkLineText(page, page.lines[lines.back()]));
  std::size_t places = 0, goingOn = 0;
  for (const std::uint32_t i : lines) {
    const VNKLine& line = page.lines[i];
    const bool mail = dkTLIsAddress(vnkLineGetFirstWord(page, line));  // often in the font of programs
    if ((line.fixed && !mail) || line.leader || line.hyphen || line.label ||
        line.right - line.left > (sure ? kWidestSure : kWidest) * line.size)
      return false;
    const istr text = vnkLineText(page, line);
    const bool place = mail || beginsWithNumber(text) || endsWithNumber(text) || isPhoneNumber(text) ||
                       vnkLineTellsWhatFollows(page, line);
    places += place;
    goingOn += line.lower && !place;
  }
  // Two places are enough for six lines, but seven need three. One line may begin small without
  // being a place; a second one makes it running text.
  return places >= kPlaces && 3 * places >= lines.size() && goingOn <= 1;
}

// `lines` must not be empty, and its lines need words. `ended` says that the caller knows of lines
// that were ended early; without it, only a long code or an address is proof enough.
bool vnkLinesAreNames(const VNKPage& page, std::span<const std::uint32_t> lines, bool ended) {
  constexpr std::size_t kSmall = 3, kFewWords = 2;  // letters of "and", "the", "für"; of each line
  std::size_t words = 0, small = 0;
  for (const std::uint32_t i : lines) {
    const VNKLine& each = page.lines[i];
    if (each.hyphen || each.label || each.leader || each.fixed || each.tab || each.lower || each.sentenceEnd)
      return false;
    for (const std::uint32_t at : each.words) {
      const istrview word = vnkWordText(page, page.words[at]);
      if (word.empty() || page.words[at].blank) continue;
      ++words;
      // Counts words with a small letter anywhere, not just in front, so that text all in capitals
      // can be told apart below.
      small += std::ranges::any_of(word, [](ichar c) { return vnkIsLower(char32_t{c}); });
      if (word.size() > kSmall && vnkIsLower(char32_t{word.front()})) return false;
    }
  }
  const bool goesOn = std::ranges::any_of(lines.first(lines.size() - 1), [&page](std::uint32_t i) {
    return vnkWordText(page, page.words[page.lines[i].words.back()]).ends_with(u',');
  });
  // Two words for each line on average are needed in any case. Then either more than a third of
  // them have small letters, with the lines ended and no comma leading on to the next, or the
  // lines show where someone lives.
  return words >= kFewWords * lines.size() &&
         ((ended && !goesOn && 3 * small > words) || endsWithLongCode(vnkLineText(page, page.lines[lines.back()])) ||
          (lines.size() > 2 && vnkLinesAreAddress(page, lines)));
}

bool vnkLineEndsWithNumber(const VNKPage& page, const VNKLine& line) {
  const istrview last = vnkWordText(page, page.words[line.words.back()]);
  return !last.empty() && isDigit(last.back()) && !line.fixed;
}

bool vnkPageIsIndex(const VNKPage& page) {
  constexpr std::size_t kFewest = 20;
  std::size_t numbers = 0, lines = 0;
  for (const VNKLine& line : page.lines) {
    if (line.running || line.place.grid >= 0) continue;
    ++lines;
    // A number alone on its line is no entry. With 20 numbers, up to 39 lines make an index, 40
    // don't.
    numbers += line.words.size() > 1 && vnkLineEndsWithNumber(page, line);
  }
  return numbers >= kFewest && 2 * numbers > lines;
}

bool vnkGalleyIsIndex(const VNKPage& page, const VNKGalley& galley) {
  constexpr std::ptrdiff_t kFewest = 5;
  const std::ptrdiff_t numbers = std::ranges::count_if(
      galley.lines, [&page](std::uint32_t i) { return vnkLineEndsWithNumber(page, page.lines[i]); });
  // Two thirds at least: five of seven lines pass, five of eight don't. Unlike for the page, a
  // line with nothing but a number counts here.
  return numbers >= kFewest && 3 * numbers >= 2 * std::ssize(galley.lines);
}

bool vnkLinesAreProgram(const VNKPage& page, std::span<const std::uint32_t> lines) {
  const auto isFixed = [&page](std::uint32_t i) { return page.lines[i].fixed; };
  const auto isMostlyFixed = [&page](std::uint32_t i) { return vnkPageIsFixedFont(page, page.lines[i].font); };
  const auto endsAtEdge = [&page](std::uint32_t i) { return page.lines[i].endsAtEdge; };  // as amounts of a bill do
  if (lines.size() < 2 || std::ranges::none_of(lines, isFixed) || std::ranges::any_of(lines, endsAtEdge)) return false;
  const std::ptrdiff_t others = std::ssize(lines) - std::ranges::count_if(lines, isMostlyFixed);
  return 2 * others < std::ssize(lines) + isFixed(lines.front()) &&  // where both are as many, the first line tells
         !areSentences(page, lines);
}

std::optional<std::vector<DKTLTab>> vnkProgramFindColumns(const VNKPage& page, std::span<const std::uint32_t> lines,
                                                          double left) {
  constexpr double kTwoBlanks = 1.1;  // ems; a little less than those of a typewriter
  std::vector<double> begins;
  for (const std::uint32_t i : lines) {
    const VNKLine& line = page.lines[i];
    double end = line.left;
    for (const std::uint32_t at : line.words) {
      const VNKWord& word = page.words[at];
      if (word.blank) continue;
      // `end` starts at the left edge of the line, so its first word opens no column, however far
      // it is set in from `left`.
      if (word.left - end > kTwoBlanks * line.size) begins.push_back(word.left - left);
      end = word.right;
    }
  }
  std::ranges::sort(begins);
  std::vector<DKTLTab> columns;
  for (std::size_t i = 1; i < begins.size(); ++i) {
    const bool known = !columns.empty() && begins[i] - columns.back().at < kVNKExactly;
    // Sorted, equal places are neighbours: it takes two of them to make a column, and a third one
    // finds it `known`. A place where just one word begins is chance and gives nothing.
    if (!known && begins[i] - begins[i - 1] < kVNKExactly) columns.push_back({begins[i - 1], DKTLTabKind::Start});
  }
  return columns.empty() ? std::nullopt : std::optional(columns);
}

// Lines that begin with capitals more often than chance allows. How common capitals are is learnt
// from the words inside the lines, so that a language which has many of them needs more lines as
// proof.
bool vnkLinesArePoints(const VNKPage& page, std::span<const std::uint32_t> lines) {
  constexpr int kFewest = 3;
  constexpr double kChance = 0.05;
  int points = 0, others = 0, capitals = 1, words = 2;  // as if one of two more words had one: a few tell little
  double last = HUGE_VAL;
  for (const std::uint32_t i : lines) {
    const VNKLine& each = page.lines[i];
    const istrview end = vnkWordText(page, page.words[each.words.back()]);
    // For an empty word both sides of the comparison are npos, which turns the lines down as well.
    // Two lines in a row that end at the same edge look like filled text.
    if (each.hyphen || each.label || each.leader || each.fixed || end.find_last_of(u".,;:!?") == end.size() - 1 ||
        vnkIsSamePlace(each.right, std::exchange(last, each.right)))
      return false;
    for (const std::uint32_t at : each.words) {
      const istrview word = vnkWordText(page, page.words[at]);
      const bool letter = !word.empty() && vnkIsAlpha(word.front()), capital = letter && !vnkIsLower(word.front());
      if (at == each.words.front()) {
        ++(capital ? points : others);
      } else {
        words += letter;
        capitals += capital;
      }
    }
  }
  // With four capitals in front and one among ten words inside, the chance is (2/12)^3, about
  // 0.005: points. Lines of one word leave it at 1/2, so that five give 0.0625 and fail, and six
  // give 0.031.
  return points >= kFewest && 4 * others <= points + others &&
         std::pow(static_cast<double>(capitals) / words, points - 1) < kChance;
}

// `at` must be 1 or more, as the line above it is read. Tells whether most lines like this one
// stand further apart than it does from the line above.
bool vnkLineIsNearerThanEntries(const VNKPage& page, const VNKGalley& galley, std::size_t at) {
  constexpr double kMore = 1.1, kMost = 2;  // times as far apart
  const auto line = [&](std::size_t i) -> const VNKLine& { return page.lines[galley.lines[i]]; };
  const auto isLike = [&](std::size_t i) {
    return line(i).font == line(at).font && vnkIsSameSize(line(i).size, line(at).size);
  };
  const double apart = line(at - 1).base - line(at).base;
  int entries = 0, others = 0;
  for (std::size_t i = 1; i < galley.lines.size(); ++i) {
    const double white = line(i - 1).base - line(i).base;
    // If this line is 12 points below the other, distances over 13.2 and up to 24 speak for
    // entries, smaller ones against them, and wider ones are gaps between blocks that don't count.
    // A tie is false.
    if (isLike(i - 1) && isLike(i) && white <= kMost * apart) ++(white > kMore * apart ? entries : others);
  }
  return entries > others;
}
