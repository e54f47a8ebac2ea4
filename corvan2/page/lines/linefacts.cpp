/*
 * Works out what a line is like from the words it was given. vnkLineRead puts them in order and
 * measures the line, then finds its gaps, what its letters say and its tabs, and writes to the
 * line as well as to its words. Functions that compare with the size, baseline or edges of a line
 * need it read first. vnkPageTurnNumbers judges all lines of a page together, so it has to come
 * after they were read. Positions are in the space of the line's direction; vnkPageGetRedacted and
 * vnkPageGetSheet bring boxes of the page there.
 */
#include "corvan2/page/lines/linefacts.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <map>
#include <span>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/lines/vnkword.h"
#include "dkd/document/dkpage.h"
#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontnames.h"
#include "dkd/layout/dkgalleyio.h"
#include "dkd/layout/dklists.h"
#include "dkd/layout/dktabs.h"
#include "dkd/visual/dkspacedletters.h"
#include "dkd/visual/dktextchars.h"
#include "global/icharcase.h"
#include "global/icharorder.h"
#include "global/ichartype.h"
#include "global/icharwords.h"

// A key to sort by. A mark that was drawn by itself takes the left edge of the letter before it,
// and the index puts it behind that letter: with the letter as word 7 at 50 and its mark as word 8
// at 48, the keys are (50, 7) and (50, 8), while 48 would put the mark first.
std::pair<double, std::uint32_t> vnkWordFindPlace(const VNKPage& page, std::uint32_t word) {
  const auto isMark = [&page](const VNKWord& each) {
    const istrview text = vnkWordText(page, each);
    return !text.empty() && vnkIsMarkOnLetter(char32_t{text[0]});
  };
  const std::vector<VNKWord>& words = page.words;
  std::uint32_t letter = word;
  while (letter > 0 && isMark(words[letter]) && words[letter - 1].turn == words[word].turn &&
         std::abs(words[letter - 1].left - words[word].left) < words[word].size)
    --letter;
  return {words[letter].left, word};
}

namespace {

// In ems.
constexpr double kTab = 1.1;           // wider than between sentences
constexpr double kNumberGap = 0.6;     // from the number of a title to its text
constexpr double kNumberBlanks = 1.8;  // so many blanks of its line that is at least
constexpr double kSetApart = 0.4;      // at most, between East Asian letters and others
constexpr double kLong = 20;           // so long are lines of running text

bool isDash(ichar c) {
  return c == u'\u2013' || c == u'\u2014';
}

// How somebody begins to speak: with quotation marks, or with a dash.
VNKSpeech speechOf(istrview text) {
  for (const istrview quotes : {u"\"", u"\u201C", u"\u201D", u"\u201E", u"\u00AB", u"\u00BB", u"''", u"\u2018\u2018"})
    if (text.starts_with(quotes)) return VNKSpeech::Quoted;
  return !text.empty() && isDash(text[0]) ? VNKSpeech::Dash : VNKSpeech::None;
}

// Of a sentence the full stop stands there, too. Remarks in brackets end lines of running text as words do.
bool endsWithinSentence(istrview text, bool isRunningText) {
  // For shorter lines the two brackets are left out. In a long line "(see page 5)" has a number
  // right before the bracket, so the sentence goes on; in a short one the bracket is not looked
  // behind and the answer is false. A full stop before a closing quotation mark gives false in
  // both.
  constexpr istrview closing = u")]\"'\u2019\u201C\u201D\u00AB\u00BB";
  const std::size_t last = text.find_last_not_of(closing.substr(isRunningText ? 0 : 2));
  return last != istrview::npos && last + 1 < text.size() && vnkIsAlnum(char32_t{text[last]});
}

// Reads one line at a time. The order in Read matters: measure finds the size and baseline that
// all later steps use, and findTabs needs the blank and the gaps from readGaps and the label from
// readLetters.
class LineReader {
 public:
  LineReader(VNKPage& page, const VNKRedactedWhite& white) : page_(page), white_(white) {}

  void Read(VNKLine& line) const {
    // Numbers of the stored reading order hold only if every word has one; otherwise the places of
    // the words decide.
    const bool numbered =
        std::all_of(line.words.begin(), line.words.end(), [&](std::uint32_t i) { return numberOf(word(i)) > 0; });
    std::stable_sort(line.words.begin(), line.words.end(), [&](std::uint32_t i, std::uint32_t j) {
      const VNKWord &a = word(i), &b = word(j);
      return numbered && a.text != b.text ? numberOf(a) < numberOf(b)
                                          : vnkWordFindPlace(page_, i) < vnkWordFindPlace(page_, j);
    });
    // Somebody typed those that are stored.
    while (!line.stored && !line.words.empty() && word(line.words.front()).blank) line.words.erase(line.words.begin());
    // The steps below take the first word for granted.
    if (line.words.empty()) return;
    measure(line);
    line.place = vnkPageFindCell(page_, line.turn, {(line.left + line.right) / 2, line.base + line.size / 4});
    readGaps(line);
    readLetters(line);
    findTabs(line);
  }

 private:
  const VNKWord& word(std::uint32_t i) const { return page_.words[i]; }
  static int numberOf(const VNKWord& word) {
    const DKTextReading* reading = word.text->layout ? word.text->layout->reading : nullptr;
    return reading ? reading->number : 0;
  }
  void measure(VNKLine& line) const {
    std::map<std::pair<double, double>, std::size_t> styles;   // size and baseline, by their letters
    std::vector<std::pair<const DKFont*, std::size_t>> fonts;  // of two with as many letters the first holds
    line.left = word(line.words.front()).left;
    line.right = line.left;
    line.bold = line.fixed = true;
    // Only stored lines can be all blank here, as others have lost their blanks at the front. Such
    // a line is measured by its blanks; elsewhere blanks do not count.
    const bool empty =
        std::all_of(line.words.begin(), line.words.end(), [&](std::uint32_t i) { return word(i).blank; });
    for (const std::uint32_t i : line.words) {
      const VNKWord& each = word(i);
      if (each.blank && !empty) continue;
      styles[{std::round(each.size * 20) / 20, std::round(each.base * 20) / 20}] += each.length;
      const auto known = std::ranges::find(fonts, each.text->font, &std::pair<const DKFont*, std::size_t>::first);
      if (known == fonts.end())
        fonts.emplace_back(each.text->font, each.length);
      else
        known->second += each.length;
      line.right = std::max(line.right, each.right);
    }
    const auto more = [](const auto& a, const auto& b) { return a.second < b.second; };
    std::size_t letters = 0;
    for (const auto& [style, count] : styles) letters += count;
    // The map goes from small to large sizes, so the largest with at least a sixth of the letters
    // stays. Of 60 letters, 45 at size 8 and 15 at size 10 make a line of size 10, while a single
    // larger initial is passed over.
    for (const auto& [style, count] : styles) {  // small capitals can be more than what they belong to
      if (count * 6 < letters) continue;
      line.size = style.first;
      line.base = style.second;
    }
    line.font = std::max_element(fonts.begin(), fonts.end(), more)->first;
    line.top = line.bottom = line.base;
    for (const std::uint32_t i : line.words) {
      const VNKWord& each = word(i);
      if (std::abs(each.base - line.base) < 0.05 * line.size && std::abs(each.size - line.size) < 0.05 * line.size)
        line.base = each.base;  // not rounded
      line.top = std::max(line.top, each.base + static_cast<double>(each.ascent));
      line.bottom = std::min(line.bottom, each.base + static_cast<double>(each.descent));
    }
    for (const auto& [font, letters] : fonts) line.bold &= dkFontStyleIsBold(dkFontGetStyleCode(font));
    // A small number that counts the line may have another font without making the line less
    // fixed.
    const std::span<const std::uint32_t> text =
        std::span(line.words).subspan(vnkLineIsCounted(page_, line, line.size) ? 1 : 0);
    line.fixed = std::ranges::all_of(text, [this, empty](std::uint32_t i) {
      return (word(i).blank && !empty) || vnkPageIsFixedFont(page_, word(i).text->font);
    });
  }
  // Programs leave a little white between Chinese or Japanese letters and Latin ones or numbers; nobody typed it.
  static bool isSetApart(char32_t before, char32_t behind) {
    constexpr char32_t kFirst = 0x3040, kLast = 0x9FFF, kRare = 0x20000;  // Korean has blanks
    const auto is = [](char32_t c) { return (c >= kFirst && c <= kLast) || c >= kRare; };
    return before && behind && is(before) != is(behind) && vnkIsAlnum(before) && vnkIsAlnum(behind);
  }
  static bool mayEndBetween(char32_t before, char32_t behind) {
    return (vnkIsIdeograph(before) || vnkIsIdeograph(behind)) && vnkMayPart(before, behind);
  }
  // How much of a word stays together at a line end: of Chinese and Japanese ones a single letter, with the signs that
  // belong to it.
  static double firstPartOf(istrview letters) {
    // An ideograph counts as two and other letters as one, so the first of three ideographs makes
    // up a third of their word.
    const auto widthOf = [](istrview part) {
      return static_cast<double>(std::ssize(part) + std::ranges::count_if(part, vnkIsIdeograph));
    };
    // Known word ends come first, then the first place where a line may end; 1 means that the word
    // stays whole.
    if (const std::vector<std::uint32_t> ends = istrFindWordEnds(letters); !ends.empty())
      return widthOf(letters.substr(0, ends.front())) / widthOf(letters);
    for (std::size_t at = 1; at < letters.size(); ++at)
      if (mayEndBetween(letters[at - 1], letters[at])) return widthOf(letters.substr(0, at)) / widthOf(letters);
    return 1;
  }
  // In titles that are set wide and drawn letter by letter.
  static double spaceBehind(const VNKWord& word) {
    const DKMatrix& m = word.text->matrix;
    return dkSpacedLetterGetSpace(word.text) * word.text->scale * std::hypot(m.a, m.b);
  }
  // Authors keep "Form 4952", "page 3" and "S corporation" on one line. In bold letters it is a term that begins a
  // text.
  static bool keepsNext(istrview word, char32_t next) {
    // A single capital holds on to whatever follows, except "A" and "I", which are words. Longer
    // words do so only before a digit: "page" keeps "3", but not "three".
    const bool letter =
        word.size() == 1 && vnkToLower(char32_t{word[0]}) != char32_t{word[0]} && word != u"A" && word != u"I";
    return letter || (vnkIsDigit(next) && word.size() > 1 &&
                      std::ranges::all_of(word, [](ichar c) { return vnkIsAlpha(char32_t{c}); }));
  }
  static bool isBold(const VNKWord& word) { return dkFontStyleIsBold(dkFontGetStyleCode(word.text->font)); }
  // Marks the words that have a gap before them and finds two widths: line.blank, the usual gap,
  // and line.firstWord, how much of the line's beginning stays together if it has to move to the
  // line above.
  void readGaps(VNKLine& line) const {
    std::vector<double> gaps;
    bool white = false, parted = false;  // the latter: its first word has ended
    double end = line.left, before = 0;  // the right edge and the size of a word; initials stand farther off
    const VNKWord* shown = nullptr;      // the one that ends there
    char32_t last = 0;
    istr firstText;
    bool kept = false;  // the second word on the line of the first
    line.firstWord = 0;
    for (const std::uint32_t i : line.words) {
      VNKWord& each = page_.words[i];
      const istrview letters = vnkWordText(page_, each);
      const char32_t first = letters.empty() ? 0 : char32_t{letters.front()};
      const double least = isSetApart(last, first) ? kSetApart : kDKLeastBlank;
      const double gap = each.left - end, blank = least * std::max(line.size, before);
      // What the text itself tells about a gap goes first. Otherwise the white must exceed the
      // least blank, measured by the larger of the line and the word before, and also the extra
      // space that widely set letters have behind them; then dkTextIsBlank has to agree for the
      // fonts.
      const bool apart = vnkHasGapBefore(each.text, each.first)
                             .value_or(gap > blank && gap > blank + (shown ? spaceBehind(*shown) : 0) &&
                                       dkTextIsBlank(shown ? shown->text->font : each.text->font, each.text->font,
                                                     each.text->mode, gap / std::max(line.size, before)));
      parted |= last && first && mayEndBetween(last, first);  // some are drawn letter by letter
      last = letters.empty() ? 0 : char32_t{letters.back()};
      each.gap = !white && !each.blank && apart;
      if (white || each.gap) gaps.push_back(each.left - end);
      if (gaps.empty() && !each.blank) firstText += letters;
      // True just at the word behind the first gap, when firstText is complete. For "page 3
      // shows", kept lets firstWord reach to the end of "3"; the second gap, before "shows", stops
      // it.
      if (gaps.size() == 1 && (white || each.gap))
        kept = !parted && !isBold(page_.words[line.words[0]]) && keepsNext(firstText, first);
      if (gaps.size() <= kept && !parted) {
        const double part = firstPartOf(letters);
        line.firstWord = each.left + part * (each.right - each.left) - line.left;
        parted = part < 1;
      }
      white = each.blankBehind;
      if (!each.blank) end = std::max(end, each.right), shown = &each;
      before = each.size;
    }
    // Words that touch or overlap tell nothing about the width of a blank.
    std::erase_if(gaps, [](double gap) { return !(gap > 0); });
    // Otherwise the middle one counts, so a single tab does not widen it: 3, 3.2 and 20 give 3.2,
    // and 3 and 20 give 3. With fewer than two gaps a third of the size has to do.
    const std::size_t middle = gaps.size() == 2 ? 0 : gaps.size() / 2;  // the wider one of two may be a tab
    std::nth_element(gaps.begin(), gaps.begin() + static_cast<std::ptrdiff_t>(middle), gaps.end());
    line.blank = gaps.size() < 2 ? line.size / 3 : gaps[middle];
  }
  void findTabs(VNKLine& line) const {
    // At size 10 a blank of 3 leaves the limit at 11 points, while a blank of 6, as in lines
    // stretched to full width, raises it to 15.
    const double widest = std::max(kTab * line.size, 2.5 * line.blank);
    double end = line.left;
    line.textLeft = line.left;
    bool white = false;
    for (const std::uint32_t i : line.words) {
      VNKWord& each = page_.words[i];
      if (each.blank) {  // drawn by itself
        white = true;
        continue;
      }
      // White under redacted boxes does not count, or each word taken out would leave a tab.
      each.tab = white_.Between(line.turn, line.base, end, each.left) > widest;
      const bool number =
          each.left - end > std::max(kNumberGap * line.size, kNumberBlanks * line.blank) && isNumberBefore(line, i);
      // Only the first such place is taken, for textLeft then differs from left. Behind a label
      // any gap will do, behind a number a wider one, and elsewhere it takes a tab.
      if (line.textLeft == line.left && (each.tab || number || (line.label && (white || each.gap))))
        line.textLeft = each.left;
      line.tab |= each.tab;
      white = each.blankBehind;
      end = std::max(end, each.right);
    }
  }
  // "2" or "3.1" at the beginning of a title.
  bool isNumberBefore(const VNKLine& line, std::uint32_t next) const {
    istr number;
    for (const std::uint32_t i : line.words) {
      if (i == next) break;
      number += vnkWordText(page_, word(i));
    }
    return !number.empty() && vnkIsDigit(char32_t{number.front()}) &&
           std::ranges::all_of(number, [](ichar c) { return vnkIsDigit(char32_t{c}) || c == u'.'; });
  }
  void readLetters(VNKLine& line) const {
    const istr text = vnkLineText(page_, line);
    line.rightToLeft = std::any_of(text.begin(), text.end(), [](ichar c) { return vnkIsRtl(char32_t{c}); });
    line.fromRight = line.rightToLeft && istrIsRightToLeft(text);
    const char32_t last = text.empty() ? 0 : text.back(), before = text.size() < 2 ? 0 : text[text.size() - 2];
    line.hang = vnkMayHang(before, last) ? line.size : 0;
    // The letter before the last one counts too, so a sign behind an ideograph does not hide it.
    line.full = vnkIsIdeograph(last) || vnkIsIdeograph(before);
    line.hyphen = text.size() > 1 && vnkIsHyphen(char32_t{text.back()}) && vnkIsAlpha(char32_t{text[text.size() - 2]});
    line.leader = hasLeader(text);
    istrview said = text;
    // The number of a note at the end would hide the full stop before it, so the sentence is
    // judged without it.
    if (const VNKWord& last = word(line.words.back()); vnkLineHasNote(page_, line, line.words.back())) {
      said.remove_suffix(vnkWordText(page_, last).size());
      line.note = last.right - last.left;
    }
    line.sentenceEnd = istrEndsSentence(said) && !endsWithinSentence(said, line.right - line.left > kLong * line.size);
    line.speech = speechOf(text);
    const auto letter = std::find_if(text.begin(), text.end(), [](ichar c) { return vnkIsAlnum(char32_t{c}); });
    line.lower = letter != text.end() && vnkIsLower(char32_t{*letter});
    const std::size_t blank = text.find(u' ');
    // A row of one sign, such as "* * *", would otherwise pass for a bullet with its text.
    const bool ornament = vnkIsPunct(char32_t{text[0]}) && text.find_first_not_of(istr{text[0], u' '}) == istr::npos;
    // Only added to, so a label that was set before stays. The part before the first blank must
    // look like a label and the line must not be a date or a name; a raised number or a round
    // letter at the front is enough by itself.
    line.label |= (blank != istr::npos && !ornament && !isDate(text) && !hasInitials(text) &&
                   !(isName(text) && !isCounted(line, text[0])) && dkTLIsLabel(istrview(text).substr(0, blank))) ||
                  vnkLineHasNote(page_, line, line.words.front()) || beginsWithRoundLetter(line);
  }
  // Office programs have that of another font as the bullet of their second level.
  bool beginsWithRoundLetter(const VNKLine& line) const {
    constexpr double kWide = 0.5;  // ems, to the text
    const VNKWord& first = word(line.words.front());
    if (vnkWordText(page_, first) != u"o") return false;
    const auto next =
        std::find_if(line.words.begin() + 1, line.words.end(), [this](std::uint32_t i) { return !word(i).blank; });
    return next != line.words.end() && word(*next).text->font != first.text->font &&
           word(*next).left - first.right > kWide * line.size;
  }
  // "24. Dezember 2026" is no item of a list.
  static bool isDate(istrview text) {
    // A day of one or two digits, one word and a year of four digits. In the example above the
    // last blank is at 12, and 12 + 5 is the length of 17.
    const std::size_t dot = text.find(u". "), year = text.rfind(u' ');
    return dot != istrview::npos && dot > 0 && dot < 3 && year > dot + 2 && text.size() == year + 5 &&
           text.find(u' ', dot + 2) == year && vnkAreDigits(text.substr(0, dot)) && vnkAreDigits(text.substr(year + 1));
  }

  // Neither is "R. J. Smythe".
  static bool hasInitials(istrview text) {
    const auto isInitial = [text](std::size_t at) {
      return vnkIsAlpha(char32_t{text[at]}) && !vnkIsLower(char32_t{text[at]}) && text[at + 1] == u'.';
    };
    return text.size() > 5 && isInitial(0) && text[2] == u' ' && isInitial(3);
  }
  // Nor "S. Meyer", unless "R." or "T." begins there, too. Roman numbers may count the parts of several pages.
  static bool isName(istrview text) {
    constexpr istrview kRoman = u"IVX";
    const auto isCapital = [](ichar c) { return vnkIsAlpha(char32_t{c}) && !vnkIsLower(char32_t{c}); };
    return text.size() > 4 && isCapital(text[0]) && kRoman.find(text[0]) == istrview::npos && text[1] == u'.' &&
           text[2] == u' ' && isCapital(text[3]) && text.find(u' ', 3) == istrview::npos;
  }
  bool isCounted(const VNKLine& line, ichar letter) const {
    // Looks through the whole page for a word such as "R." or "T." that begins at the same left
    // edge.
    return std::ranges::any_of(page_.words, [&](const VNKWord& other) {
      const istrview label = vnkWordText(page_, other);
      return label.size() == 2 && label[1] == u'.' && std::abs(int{label[0]} - int{letter}) == 1 &&
             vnkIsSamePlace(other.left, line.left);
    });
  }
  // Blanks between dots do not break a row of them, other letters start the count again.
  static bool hasLeader(istrview text) {
    int dots = 0;
    const std::size_t end = dkTLHasBlanksInSentence(text) ? 0 : text.size();
    for (std::size_t i = 0; i < end; ++i) {
      if (text[i] == u'.' && dkTLIsLeader(++dots, text.substr(i + 1))) return true;
      if (text[i] != u'.' && !vnkIsSpace(char32_t{text[i]})) dots = 0;
    }
    constexpr std::size_t kToWriteOn = 8;
    // `last` is the end without blanks and `row` the last sign before the underscores. "Name: "
    // with eight of them gives 13 and 5, just enough; a line of nothing but underscores has no
    // such sign and is no leader.
    const std::size_t last = text.find_last_not_of(u' '), row = text.find_last_not_of(u'_', last);
    return row != istrview::npos && last != istrview::npos && last - row >= kToWriteOn;
  }

  // Not const, as readGaps and findTabs write to the words.
  VNKPage& page_;
  const VNKRedactedWhite& white_;
};

}  // namespace

// Has a list for each direction even if nothing is redacted, so that Between can look one up by
// its turn. A direction whose matrix has no inverse gets an empty list.
std::vector<std::vector<Rect>> vnkPageGetRedacted(const VNKPage& page) {
  std::vector<std::vector<Rect>> boxes(page.turns.size());
  for (std::size_t turn = 0; turn < boxes.size() && !page.redacted.empty(); ++turn) {
    DKMatrix upright;
    if (!calcInverseMatrix(upright, page.turns[turn])) continue;
    for (const DKVisual* each : page.redacted) boxes[turn].push_back(dkRectTransform(each->bbox, upright));
  }
  return boxes;
}

// Only boxes that cross the baseline count. Between words that end at 100 and begin at 160, a box
// from 105 to 155 leaves 10.
double VNKRedactedWhite::Between(std::uint16_t turn, double base, double left, double right) const {
  double gap = right - left;
  for (const Rect& box : redacted_[turn]) {
    if (box.bottom < base && box.top > base)
      gap -= std::max(0.0, std::min(box.right, right) - std::max(box.left, left));
  }
  return gap;
}

bool vnkPageIsFixedFont(const VNKPage& page, const DKFont* font) {
  return std::ranges::find(page.fixedFonts, font) != page.fixedFonts.end();
}

bool vnkLineIsLabel(const VNKPage& page, const VNKLine& line) {
  istr text;
  // Put together without the gaps, so "1" and "." drawn as two words read as "1.".
  for (const std::uint32_t i : line.words) text += vnkWordText(page, page.words[i]);
  return dkTLIsLabel(text);
}

bool vnkLineIsLetter(const VNKPage& page, const VNKLine& line) {
  const istr text = vnkLineText(page, line);
  return text.size() == 1 && vnkIsLower(char32_t{text[0]});
}

// `text` is the size to compare with. At size 10, digits of size 8 on the baseline count the line;
// those of size 9 are too large, and those raised by a point or more are taken for notes.
bool vnkLineIsCounted(const VNKPage& page, const VNKLine& line, double text) {
  constexpr double kSmaller = 0.9, kRaised = 0.1;  // times the text; ems, as those of notes
  const VNKWord& number = page.words[line.words.front()];
  return number.size < kSmaller * text && number.base < line.base + kRaised * text && number.length > 0 &&
         vnkAreDigits(vnkWordText(page, number));
}

static double getLight(const DKText* text) {
  const DKRGB colour = text->gstate->fill.rgb();
  return (colour.r + colour.g + colour.b) / 3;
}

// The shape must enclose the line closely: it begins at most 1.8 ems before it, ends behind it but
// before `next`, and is less than 2.5 ems high. The shape alone is not enough; the first word must
// also differ in lightness from `behind`, as white letters do from black ones.
bool vnkLineHasOwnGround(const VNKPage& page, const VNKLine& line, const std::vector<VNKPicture>& shapes, double next,
                         const DKText* behind) {
  constexpr double kTouches = 0.5;                 // points
  constexpr double kHighest = 2.5, kAround = 1.8;  // ems
  constexpr double kOther = 0.5;                   // from black to white is 1
  const double around = kAround * line.size;
  const auto isGround = [&](const Rect& shape) {
    return shape.left < line.left + kTouches && shape.left > line.left - around && shape.right > line.right &&
           shape.right < std::min(line.right + around, next) && shape.bottom < line.base &&
           shape.top > line.base + line.size / 2 && shape.height() < kHighest * line.size;
  };
  return std::ranges::any_of(shapes, isGround) &&
         std::abs(getLight(page.words[line.words.front()].text) - getLight(behind)) > kOther;
}

double vnkLineGetWidestBlank(const VNKPage& page, const VNKLine& line) {
  // Beginning at the right edge, the first word yields nothing above 0. Blanks are skipped without
  // moving `end`, so their width is part of the gap.
  double widest = 0, end = line.right;
  for (const std::uint32_t i : line.words) {
    const VNKWord& word = page.words[i];
    if (word.blank) continue;
    widest = std::max(widest, word.left - end);
    end = word.right;
  }
  return widest;
}

void vnkLineRead(VNKPage& page, const VNKRedactedWhite& white, VNKLine& line) {
  LineReader(page, white).Read(line);
}

// Lines without letters cannot tell their direction, so they follow the majority: five lines from
// the right and three from the left turn them, a tie does not.
void vnkPageTurnNumbers(VNKPage& page) {
  if (std::ranges::none_of(page.lines, &VNKLine::fromRight)) return;
  std::ptrdiff_t fromRight = 0;
  std::vector<VNKLine*> numbers;
  for (VNKLine& line : page.lines) {
    const istr text = vnkLineText(page, line);
    if (vnkHasLetter(text))
      fromRight += line.fromRight ? 1 : -1;
    else
      numbers.push_back(&line);
  }
  if (fromRight > 0)
    for (VNKLine* line : numbers) line->fromRight = true;
}

// An initial that reaches down into the lines below: at size 10 it is larger than 15 and its
// baseline more than 8 points lower. Otherwise null; the pointer leads into page.words.
const VNKWord* vnkLineGetInitial(const VNKPage& page, const VNKLine& line) {
  constexpr double kLarger = 1.5, kLower = 0.8;  // times the size of the line
  const VNKWord& first = page.words[line.words.front()];
  return first.size > kLarger * line.size && first.base < line.base - kLower * line.size ? &first : nullptr;
}

// Small and raised, with nothing but digits and signs: at size 10, smaller than 8.5 and more than
// a point above the baseline. A word that is alone in its line is no note.
bool vnkLineHasNote(const VNKPage& page, const VNKLine& line, std::uint32_t word) {
  const VNKWord& note = page.words[word];
  const istrview letters = vnkWordText(page, note);
  return line.words.size() > 1 && note.size < 0.85 * line.size && note.base > line.base + 0.1 * line.size &&
         std::ranges::all_of(letters, [](ichar c) { return vnkIsDigit(c) || vnkIsPunct(char32_t{c}); });
}

// Room for letters that lean over the edge, 1.2 points at size 10. Lines of at most 3 ems get
// none, as they may be formulas.
double vnkLineGetSlant(const VNKLine& line) {
  constexpr double kSlant = 0.12, kFormula = 3;  // ems
  const bool slanted = line.font && dkFontStyleIsItalic(dkFontGetStyleCode(line.font));
  return slanted && line.right - line.left > kFormula * line.size ? kSlant * line.size : 0;
}

Rect vnkPageGetSheet(const VNKPage& page, std::uint16_t turn) {
  DKMatrix upright;
  if (!calcInverseMatrix(upright, page.turns[turn])) return {};
  return dkRectTransform(page.page->cropBox, upright);
}

// The direction and the page's own matrix together must leave letters upright, so on a rotated
// page this may be another turn than the one without rotation.
bool vnkPageShowsUpright(const VNKPage& page, std::uint16_t turn) {
  return dkMatrixConcat(page.turns[turn], dkPageGetMatrix(page.page)).d > 0.999;
}

Rect vnkPageGetShownSheet(const VNKPage& page) {
  for (std::uint16_t turn = 0; turn < page.turns.size(); ++turn)
    if (vnkPageShowsUpright(page, turn)) return vnkPageGetSheet(page, turn);
  return page.page->cropBox;
}

// Compares the white on both sides: margins of 100 and 101 differ by 1, which slanted lines of
// size 10 may do in any case.
bool vnkLineIsInMiddle(const VNKPage& page, const VNKLine& line) {
  const Rect sheet = vnkPageGetSheet(page, line.turn);
  return std::abs((line.left - sheet.left) - (sheet.right - line.right)) <
         std::max(kVNKSamePlace, vnkLineGetSlant(line));
}
