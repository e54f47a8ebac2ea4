/*
 * Turns the characters that text objects place into one string with a box and an owner per code
 * unit, then searches that string, gives the areas of its ranges and writes replacements back into
 * the objects. Text, boxes and owners share one index, so a step that adds, drops or reorders
 * units has to treat all three alike. A search for words folds the text, finds places in the
 * folded form and maps them back to page indexes. Blanks that are only gaps have empty boxes, and
 * the tests for line ends and areas rely on that.
 */
#include "dkd/visual/dkpagetext.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <unordered_map>

#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dktextline.h"
#include "dkd/visual/dktextreplace.h"
#include "global/icharfind.h"
#include "global/icharfold.h"
#include "global/icharorder.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"

namespace {

constexpr ichar kJoiner = 0x34F;  // nobody sees it, and searches leave it out

bool isBlank(ichar c) {
  return vnkIsSpace(static_cast<char32_t>(c));
}

// Brings a search text into the form of the page's text, where two blanks never follow each other.
// Blanks in front go, but one at the end stays: "  a   b " becomes "a b ".
istr withSingleBlanks(istrview text) {
  istr result;
  for (const ichar unit : text) {
    if (!isBlank(unit))
      result += unit;
    else if (!result.empty() && result.back() != u' ')
      result += u' ';
  }
  return result;
}

Point wayFrom(Point a, Point b) {
  return {b.x - a.x, b.y - a.y};
}

istr lettersOf(istrview text) {
  istr letters;
  std::copy_if(text.begin(), text.end(), std::back_inserter(letters), [](ichar c) { return !isBlank(c); });
  return letters;
}

// A place counts unless word characters stand on both sides of it. Characters for which
// vnkIsUnspaced holds are no word characters here, so a match may begin or end beside them. Both
// ends of the text are tested first, as belongs() would read outside it there.
bool isWordEnd(istrview text, std::size_t at) {
  if (istrIsContracted(text, at)) return false;
  const auto belongs = [&](std::size_t i) {
    const char32_t c = text[i];
    return vnkIsAlnum(c) && !vnkIsUnspaced(c);
  };
  return at == 0 || at >= text.size() || !belongs(at) || !belongs(at - 1);
}

// Where the character behind `count` others stands in a text; blanks do not count, for a gap can be one or none.
std::size_t placeBehind(istrview text, std::size_t count) {
  // In "a b c" a count of 2 passes a and b and gives 4, the place of c. With too few characters
  // the result is the size of the text.
  std::size_t at = 0;
  for (; at < text.size(); ++at) {
    if (isBlank(text[at])) continue;
    if (count-- == 0) break;
  }
  return at;
}

}  // namespace

// The sums of two edges differ by twice the distance of the middles, so the lines differ when the
// middles are more than half a height apart. Boxes from 100 to 112 and from 88 to 100 give 212 -
// 188 = 24 > 12; one raised by 2 gives only 4. The first box alone decides which way the line
// runs.
bool dkTextBoxesAreOnOtherLines(const Rect& a, const Rect& b) {
  const double across =
      dkTextBoxIsUpright(a) ? b.top + b.bottom - a.top - a.bottom : b.left + b.right - a.left - a.right;
  return std::abs(across) > (dkTextBoxIsUpright(a) ? a.height() : a.width());
}

// Reorders everything from `first` to the end, so the line must be the last thing in the text. The
// indexes in order.from count from `first`, and boxes and owners follow them to stay beside their
// characters.
void dkPageTextTurnToRead(DKPageText& text, std::size_t first, bool fromRight) {
  const IstrOrder order = istrToRead(istrview(text.text).substr(first), fromRight);
  const auto rearrange = [&](auto& values) {
    // A copy, because the loop overwrites values that it still has to read for later places.
    const std::vector shown(values.begin() + static_cast<std::ptrdiff_t>(first), values.end());
    for (std::size_t i = 0; i < shown.size(); ++i) values[first + i] = shown[order.from[i]];
  };
  rearrange(text.boxes);
  rearrange(text.owners);
  text.text.replace(first, istr::npos, order.text);
}

DKPageText dkTextsRead(std::span<const DKText* const> texts) {
  constexpr double kLeast = 0.02;  // points; letters without a size have a place, too
  DKPageText read;
  std::size_t line = 0;
  Quad last{};
  bool turned = false;
  // The one place where units are added, which keeps the three lists equally long. A blank at the
  // start or behind another blank is dropped together with its box.
  const auto append = [&](ichar unit, const Rect& box) {
    if (unit == u' ' && (read.text.empty() || read.text.back() == u' ')) return;
    read.text += unit;
    read.boxes.push_back(box);
    read.owners.push_back(nullptr);
  };
  // Reorders the finished line if it reads from right to left, unless its letters were already
  // drawn in that order. This comes before the blank is added, so the blank stays behind the line.
  const auto endLine = [&] {
    if (!turned && istrIsRightToLeft(istrview(read.text).substr(line))) dkPageTextTurnToRead(read, line, true);
    append(u' ', {});
    turned = false;
    line = read.text.size();
  };
  const DKFont* font = nullptr;  // of the last letter
  for (const DKText* text : texts) {
    dkTextForEachChar(text, [&](const DKPlacedChar& c) {
      // Corner 0 is the left foot of a cell, 1 the top above it and 3 the right foot. `on` leads
      // from the last letter's end to this one's start, `back` from this one's end to the last
      // one's start, which is short when the letters run leftwards.
      const Quad cell = dkTextCell(text, c);
      const Point up = wayFrom(cell.p[0], cell.p[1]), on = wayFrom(last.p[3], cell.p[0]),
                  back = wayFrom(cell.p[3], last.p[0]);
      // `across` is the part of the step that leaves the line. The division by a height of zero
      // does no harm, since the values are used only behind the test for height > 0.
      const double height = std::hypot(up.x, up.y), across = std::abs(on.x * up.x + on.y * up.y) / height,
                   gap = std::min(std::hypot(on.x, on.y), std::hypot(back.x, back.y));
      // Some programs draw Hebrew and Arabic as they are read.
      if (std::hypot(back.x, back.y) <= kDKLeastBlank * height) turned = true;
      if (!read.text.empty() && height > 0 && !text->font->vertical()) {
        // With letters 10 high, a foot more than 5 off the line starts a new one. Otherwise the
        // gap is measured against the height, so the size of the letters does not matter.
        if (across > height / 2)
          endLine();
        else if (dkTextIsBlank(font, text->font, text->mode, gap / height))
          append(u' ', {});
      }
      last = cell;
      font = text->font;
      // An empty box would mark the character as a mere gap, so it gets a little size.
      Rect box = rectFromQuad(cell);
      if (rectIsEmpty(box)) rectGrow(box, kLeast, kLeast);
      // One code can stand for several units, as a ligature does; all of them get the same box.
      for (const ichar unit : dkTextOfCode(text->font, c.code, c.length)) append(isBlank(unit) ? u' ' : unit, box);
    });
  }
  // The last line has no successor that would end it, and it may still have to be turned.
  endLine();
  if (!read.text.empty()) {  // the blank behind the last line
    read.text.pop_back();
    read.boxes.pop_back();
    read.owners.pop_back();
  }
  return read;
}

// Whether the blank at a place is there because a line ends.
static bool isLineEnd(const DKPageText& page, std::size_t at) {
  // A blank that is only a gap has no height, so both neighbours need real boxes before their
  // lines can be compared.
  const auto stands = [&](std::size_t i) { return page.boxes[i].top > page.boxes[i].bottom; };
  return at > 0 && at + 1 < page.boxes.size() && isBlank(page.text[at]) && stands(at - 1) && stands(at + 1) &&
         dkTextBoxesAreOnOtherLines(page.boxes[at - 1], page.boxes[at + 1]);
}

// Changes blanks into line feeds in a copy, one for one, so the length stays. The first and last
// characters are left alone, for a blank there parts no two lines of the range.
istr dkPageTextGetLines(const DKPageText& page, const DKTextRange& range) {
  istr lines = page.text.substr(range.first, range.length);
  // Written as i + 1 < size, since size - 1 would wrap around for an empty range.
  for (std::size_t i = 1; i + 1 < lines.size(); ++i) {
    if (isLineEnd(page, range.first + i)) lines[i] = u'\n';
  }
  return lines;
}

namespace {

void findIn(const istr& original, const DKTextSearch& search, const istr& wanted, std::vector<DKTextRange>& found) {
  // `wanted` must be folded already and must not be empty: with a size of 0 the step at the end of
  // the loop would cancel ++at, and the search would stay in one place.
  const IstrFolded folded(original);
  const istr& text = folded.text();
  for (std::size_t at = 0;; ++at) {
    at = search.matchCase ? text.find(wanted, at) : istristr(text, wanted, at);
    if (at == istr::npos) return;
    const bool whole = isWordEnd(text, at) && isWordEnd(text, at + wanted.size());
    const IstrMatch match = folded.GetOriginal({at, wanted.size()});
    // A rejected place moves the search on by one character only, so a good match that overlaps it
    // is still found.
    if (!match || (search.wholeWords && !whole)) continue;
    found.push_back({match.at, match.length});
    // Together with ++at this goes on right behind the match: "aa" is found in "aaaa" at 0 and 2,
    // not at 1.
    at += wanted.size() - 1;
  }
}

// Calls `each` with the words of a text: runs of letters and digits.
template <class Each>
void forEachWord(istrview text, const Each& each) {
  // `end` stops on a character that is no letter or digit, and the next round starts behind it.
  // "ab, c" gives (0, 2), then an empty run that is left out, then (4, 1).
  for (std::size_t at = 0, end; at < text.size(); at = end + 1) {
    for (end = at; end < text.size() && vnkIsAlnum(static_cast<char32_t>(text[end]));) ++end;
    if (end > at) each(at, end - at);
  }
}

// See DKTextSearch::joinsPlaces. Where none of the places is whole words, the first one counts.
std::vector<IstrMatch> findJoined(istrview text, const istr& wanted, const IstrFindOptions& options) {
  // True when a place lies between two letters or digits, so a match that begins or ends there
  // cuts a word.
  const auto isInWord = [&](std::size_t at) {
    return at > 0 && at < text.size() && vnkIsAlnum(char32_t{text[at - 1]}) && vnkIsAlnum(char32_t{text[at]});
  };
  std::vector<IstrMatch> found;
  // The first pass moves on by one character to see overlapping places too, and unites those that
  // are whole words. Places at 0 and 5, both 19 long, become one of 5 + 19 - 0 = 24.
  for (IstrMatch match = istrFind(text, wanted, options); match;
       match = istrFind(text, wanted, options, match.at + 1)) {
    if (isInWord(match.at) || isInWord(match.at + match.length)) continue;
    // Places that only touch stay apart; they must share at least one character.
    if (!found.empty() && match.at < found.back().at + found.back().length)
      found.back().length = match.at + match.length - found.back().at;
    else
      found.push_back(match);
  }
  std::size_t next = 0;  // of those that are whole words
  std::vector<IstrMatch> all;
  // The second pass takes matches one behind the other and puts a united place in the stead of a
  // match that overlaps it. Other matches stay as they are, whole words or not.
  for (IstrMatch match = istrFind(text, wanted, options); match;) {
    while (next < found.size() && found[next].at + found[next].length <= match.at) ++next;
    // The loop above has skipped united places that end before the match, so comparing the start
    // is enough.
    const bool overlaps = next < found.size() && found[next].at < match.at + match.length;
    all.push_back(overlaps ? found[next] : match);
    // Going on behind what was taken, not behind the raw match, keeps the results from
    // overlapping.
    match = istrFind(text, wanted, options, all.back().at + all.back().length);
  }
  return all;
}

void findPattern(const DKPageText& page, const DKTextSearch& search, const istr& wanted,
                 std::vector<DKTextRange>& found) {
  const IstrFindOptions options{search.matchCase, true, search.wholeWords};
  // Such a pattern is tried on one word at a time and must fill it, which keeps a star from
  // running into the next word.
  const bool oneWord = search.wholeWords && std::none_of(wanted.begin(), wanted.end(), isBlank);
  // Only patterns without * and + are united.
  const bool joins = search.joinsPlaces && wanted.find_first_of(u"*+") == istr::npos;
  std::size_t begin = 0;
  const auto findUpTo = [&](std::size_t end) {
    // Each stretch is folded by itself, so no match can run over its end. Places in it count from
    // `begin`, which is added again when they are noted.
    const IstrFolded folded(istrview(page.text).substr(begin, end - begin));
    const istrview para = folded.text();
    const auto add = [&](const IstrMatch& match) {
      if (const IstrMatch original = folded.GetOriginal(match)) found.push_back({begin + original.at, original.length});
    };
    if (oneWord) {
      forEachWord(para, [&](std::size_t at, std::size_t length) {
        if (istrFind(para.substr(at, length), wanted, options).length == length) add({at, length});
      });
    } else if (joins) {
      for (const IstrMatch& match : findJoined(para, wanted, options)) add(match);
    } else {
      // An empty match ends the loop, because the next search would start at the same place again.
      for (IstrMatch match = istrFind(para, wanted, options); match && match.length;
           match = istrFind(para, wanted, options, match.at + match.length))
        add(match);
    }
    begin = end;
  };
  std::vector<std::size_t> ends;
  // Both lists ascend, and so does the merged one; otherwise end - begin could wrap around. An end
  // that is in both lists only gives an empty stretch.
  std::ranges::merge(page.paras, page.gaps, std::back_inserter(ends));
  for (const std::size_t end : ends) findUpTo(end);
  // What stands behind the last end, or the whole text when there are no ends.
  findUpTo(page.text.size());
}

// A blank on which a letter beside it stands: some programs part words so, and nobody sees it.
// Others have no width, and letters touch each other beside them.
bool isCovered(const DKPageText& page, std::size_t at) {
  // Reads the boxes on both sides, so `at` must be neither the first nor the last place;
  // dkPageTextPartsNothing checks that before it calls.
  constexpr double kTouch = 0.02;  // of a letter's height
  const Rect &before = page.boxes[at - 1], &behind = page.boxes[at + 1];
  // The widest gap between the boxes in either direction, negative where they overlap. With
  // letters 10 high, an end at 50 and a start at 50.1 are 0.1 apart, less than 0.2, and so touch.
  const double apart = std::max(
      {behind.left - before.right, before.left - behind.right, behind.bottom - before.top, before.bottom - behind.top});
  // Boxes on neighbouring lines can touch as well, so a line end does not count here.
  if (!rectIsEmpty(before) && !rectIsEmpty(behind) && apart < kTouch * before.height() && !isLineEnd(page, at))
    return true;
  const Rect& blank = page.boxes[at];
  return std::ranges::any_of(std::array{at - 1, at + 1}, [&](std::size_t beside) {
    Rect common;
    return rectIntersect(common, blank, page.boxes[beside]) && rectArea(common) > rectArea(blank) / 2;
  });
}

}  // namespace

bool dkPageTextPartsNothing(const DKPageText& page, std::size_t at) {
  const istrview text = page.text;
  // These tests come first because the code below reads the characters and boxes on both sides.
  if (text[at] != u' ' || at == 0 || at + 1 >= page.boxes.size()) return false;
  const bool spacedOut = (at == 1 || text[at - 2] == u' ') && (at + 2 >= text.size() || text[at + 2] == u' ') &&
                         vnkIsAlpha(char32_t{text[at - 1]}) && vnkIsAlpha(char32_t{text[at + 1]});
  if (spacedOut || isCovered(page, at)) return true;
  if (!isLineEnd(page, at)) return false;
  // Without an earlier blank, find_last_of gives npos: npos + 1 wraps to 0 and the length becomes
  // `at`, so the word starts with the text.
  const istrview word = text.substr(text.find_last_of(u' ', at - 1) + 1, at - text.find_last_of(u' ', at - 1) - 1);
  // At the end of a line the blank parts nothing between two characters written without spaces,
  // nor behind a word with / or @, which is taken for an address that goes on.
  return (vnkIsUnspaced(char32_t{text[at - 1]}) && vnkIsUnspaced(char32_t{text[at + 1]})) ||
         word.find_first_of(u"/@") != istrview::npos;
}

namespace {

// A hyphen at the end of a line parts a word, or belongs to it. So the page is also searched with the lines joined,
// once without and once with their hyphens.
void findAcrossLines(const DKPageText& page, const DKTextSearch& search, const istr& wanted, bool withHyphens,
                     std::vector<DKTextRange>& found) {
  istr joined;
  // The index on the page of each unit in `joined`; both must grow together, or matches land in
  // the wrong place.
  std::vector<std::size_t> places;
  bool parted = false;
  for (std::size_t i = 0; i < page.text.size(); ++i) {
    // The joiner counts as a letter, since it stands behind an accented letter that was put
    // together from two units.
    const auto isLetter = [&](std::size_t at) {
      return vnkIsAlnum(static_cast<char32_t>(page.text[at])) || page.text[at] == kJoiner;
    };
    // The hyphen is at i, the blank of the line end at i + 1 and the next letter at i + 2.
    if (i > 0 && i + 2 < page.text.size() && vnkIsHyphen(static_cast<char32_t>(page.text[i])) && isLetter(i - 1) &&
        isLetter(i + 2) && isLineEnd(page, i + 1)) {
      parted = true;
      if (withHyphens) joined += page.text[i], places.push_back(i);
      // Skips the blank as well: "exam- ple" is joined to "example" or "exam-ple".
      ++i;
      continue;
    }
    if (dkPageTextPartsNothing(page, i)) {
      parted = true;
      continue;
    }
    joined += page.text[i];
    places.push_back(i);
  }
  // Nothing was left out, so this search would only repeat the one on the page's own text.
  if (!parted) return;
  std::vector<DKTextRange> matches;
  findIn(joined, search, wanted, matches);
  for (const DKTextRange& match : matches) {
    const std::size_t first = places[match.first], last = places[match.first + match.length - 1];
    // Keeps only matches that run over something left out. In "exam- ple", "example" covers 0 to
    // 8, and 8 >= 7 holds; "exam" covers 0 to 3, and the direct search has found it already.
    if (last - first >= match.length) found.push_back({first, last - first + 1});
  }
}

}  // namespace

// Units without an owner are passed over, so a range made only of them fits. The format is asked
// again only when the owner changes.
static bool hasFormat(const DKPageText& page, const DKTextRange& range, const DKTextFormat& format) {
  const DKText* last = nullptr;
  for (std::size_t i = range.first; i < range.first + range.length && i < page.owners.size(); ++i) {
    const DKText* owner = page.owners[i];
    if (owner && owner != last && !dkTextHasFormat(owner, format)) return false;
    if (owner) last = owner;
  }
  return true;
}

// All that looks so, as far as it goes on within its paragraph.
static std::vector<DKTextRange> findFormat(const DKPageText& page, const DKTextFormat& format) {
  std::vector<DKTextRange> found;
  const DKText* last = nullptr;
  auto paraEnd = page.paras.begin();
  bool fits = false, goesOn = false;
  for (std::size_t i = 0; i < page.owners.size(); ++i) {
    // A paragraph that ends at or before this unit breaks the run, even if the same object goes
    // on.
    for (; paraEnd != page.paras.end() && *paraEnd <= i; ++paraEnd) goesOn = false;
    const DKText* owner = page.owners[i];
    if (!owner) continue;  // blanks belong to what stands around them
    if (owner != last) fits = dkTextHasFormat(owner, format);
    last = owner;
    // The length is counted from the start of the run and so takes in the blanks skipped between:
    // a run from 3 that goes on at 7 is 5 long.
    if (fits && goesOn)
      found.back().length = i + 1 - found.back().first;
    else if (fits)
      found.push_back({i, 1});
    goesOn = fits;
  }
  return found;
}

// Old programs draw an accent by itself and its letter under it; who looks for the word types one letter. The text
// keeps its length.
template <class IsUnder>
static istr withLettersUnderAccents(istr text, const IsUnder& isUnder) {
  // The accent's place takes the combined letter and the letter's place the joiner, so indexes
  // into boxes and owners stay valid. Combinations that do not fit into one unit are left alone.
  for (std::size_t i = 0; i + 1 < text.size(); ++i) {
    const char32_t both = vnkAddAccent(char32_t{text[i]}, char32_t{text[i + 1]});
    if (both == 0 || both >= 0x10000 || !isUnder(i + 1)) continue;
    text[i] = static_cast<ichar>(both);
    text[++i] = kJoiner;
  }
  return text;
}

static std::vector<DKTextRange> findAsRead(const DKPageText& page, const DKTextSearch& search) {
  const istr wanted = IstrFolded(withSingleBlanks(search.text)).text();
  std::vector<DKTextRange> found;
  // Without a text the format alone is searched for, and without either there is nothing to find.
  if (wanted.empty()) return search.format.IsAny() ? found : findFormat(page, search.format);
  bool parted = false;
  if (search.wildcards) {
    findPattern(page, search, wanted, found);
  } else {
    findIn(page.text, search, wanted, found);
    // Direct matches come first in the list; if the joined searches add none, it is already in
    // order and free of overlaps.
    const std::size_t direct = found.size();
    for (const bool withHyphens : {false, true}) findAcrossLines(page, search, wanted, withHyphens, found);
    parted = found.size() > direct;
    // Drops matches with a gap inside. With a gap at 10, a match from 8 to 11 goes, but one that
    // starts at 10 stays, since upper_bound looks only for gaps behind its start.
    std::erase_if(found, [&](const DKTextRange& match) {
      const auto gap = std::ranges::upper_bound(page.gaps, match.first);
      return gap != page.gaps.end() && *gap < match.first + match.length;
    });
  }
  if (!search.format.IsAny())
    std::erase_if(found, [&](const DKTextRange& range) { return !hasFormat(page, range, search.format); });
  // The two joined searches can find the same place twice, and a direct match can overlap theirs,
  // so the list is sorted and thinned out below.
  if (!parted) return found;
  // Of places that overlap, the first one counts.
  std::stable_sort(found.begin(), found.end(), [](const auto& a, const auto& b) { return a.first < b.first; });
  const auto overlaps = [](const auto& a, const auto& b) { return b.first < a.first + a.length; };
  found.erase(std::unique(found.begin(), found.end(), overlaps), found.end());
  return found;
}

std::vector<DKTextRange> dkPageTextFind(const DKPageText& page, const DKTextSearch& search) {
  // On the page an accent belongs to the next letter only if its middle lies in that letter's box.
  // The ranges found also hold for the unchanged page, as the length is the same.
  istr text = withLettersUnderAccents(page.text, [&](std::size_t at) {
    return at < page.boxes.size() && quadContainsPoint(quadFromRect(page.boxes[at]), rectCentre(page.boxes[at - 1]));
  });
  if (text == page.text) return findAsRead(page, search);
  DKPageText read = page;
  read.text = std::move(text);
  DKTextSearch wanted = search;  // it may have been copied from there
  // A search text has no boxes, so each pair that can be combined is combined.
  wanted.text = withLettersUnderAccents(search.text, [](std::size_t) { return true; });
  return findAsRead(read, wanted);
}

// Finds the range in its object's own string by counting characters other than blanks, because the
// blanks of the page and of the object can differ.
int dkPageTextReplace(DKPage* page, const DKPageText& text, const DKTextRange& range, istrview replacement) {
  DKText* owner = nullptr;
  std::size_t before = 0, inside = 0;  // characters of the owner that are no blanks
  for (std::size_t i = range.first; i < range.first + range.length; ++i) {
    if (isBlank(text.text[i])) continue;
    if (owner && text.owners[i] != owner) return vnkErrorSet(VNK_NOT_IN_SCOPE);
    owner = text.owners[i];
    ++inside;
  }
  // A range of blanks alone ends here too. Below, `inside` is at least 1, so the subtraction
  // cannot wrap around.
  if (!owner) return vnkErrorSet(VNK_NOT_IN_SCOPE);
  for (std::size_t i = 0; i < range.first; ++i) before += text.owners[i] == owner && !isBlank(text.text[i]);
  istr string = dkTextGetString(owner);
  // For "two" in "one two three", 3 characters stand before and 3 inside: begin is 4 and end 6 + 1
  // = 7. Where the range itself begins or ends with a blank, the blanks beside it in the string
  // are taken as well.
  std::size_t begin = placeBehind(string, before), end = placeBehind(string, before + inside - 1) + 1;
  while (isBlank(text.text[range.first]) && begin > 0 && isBlank(string[begin - 1])) --begin;
  while (isBlank(text.text[range.first + range.length - 1]) && end < string.size() && isBlank(string[end])) ++end;
  // Lines of both directions may count their characters in another way than the whole line of the page.
  if (lettersOf(istrview(string).substr(begin, end - begin)) !=
      lettersOf(istrview(text.text).substr(range.first, range.length)))
    return vnkErrorSet(VNK_NOT_IN_SCOPE);
  // Until here only a copy of the string was touched, so the early returns leave the page
  // unchanged.
  string.replace(begin, end - begin, replacement);
  return dkTextSetStringInLine(page, owner, string);
}

std::vector<Rect> dkPageTextGetBoxes(const DKPageText& page, const DKTextRange& range) {
  std::vector<Rect> boxes;
  for (std::size_t i = range.first; i < range.first + range.length && i < page.boxes.size(); ++i) {
    const Rect& box = page.boxes[i];
    // Leaves out the blanks that are only gaps.
    if (!(box.top > box.bottom)) continue;
    const double height = box.top - box.bottom;
    Rect* last = boxes.empty() ? nullptr : &boxes.back();
    // With a box 12 high, the lower edges may differ by less than 3 and the gap must be under 12.
    // Both sides are tested, so lines that run leftwards are joined too.
    const bool beside = last && std::abs(last->bottom - box.bottom) < height / 4 && box.left - last->right < height &&
                        last->left - box.right < height;
    if (beside)
      *last = {std::max(last->top, box.top), std::min(last->left, box.left), std::min(last->bottom, box.bottom),
               std::max(last->right, box.right)};
    else
      boxes.push_back(box);
  }
  return boxes;
}

namespace {

// The cell of a letter without the room that fonts leave for the highest accents: other lines stay free.
Quad letterOf(const DKText* text, const Quad& cell) {
  constexpr double kHighest = 0.85, kLowest = -0.23;  // of the font's size
  // With an ascent of 1.1 and a descent of -0.4 the cell is 1.5 high, and the level 0.85 lies at
  // 1.25 / 1.5, about 0.83 of it. The clamp keeps the result within the cell.
  const double down = text->font->descent(), height = text->font->ascent() - down;
  // A height that is not positive could not be divided by; these cells stay whole.
  if (text->font->vertical() || text->font->kind() == DKFont::Kind::Type3 || !(height > 0)) return cell;
  const auto at = [&](int side, double level) {
    const Point low = cell.p[side ? 3 : 0], high = cell.p[side ? 2 : 1];
    const double share = std::clamp((level - down) / height, 0.0, 1.0);
    return Point{low.x + (high.x - low.x) * share, low.y + (high.y - low.y) * share};
  };
  return {{at(0, kLowest), at(0, kHighest), at(1, kHighest), at(1, kLowest)}};
}

// The cells of an object's characters, in the order in which its line shows them.
class Cells {
 public:
  explicit Cells(const DKText* text) : text_(text) {
    dkTextForEachChar(text, [&](const DKPlacedChar& c) { quads_.push_back(dkTextCell(text, c)); });
  }
  /// The one that a box was made from. Text is read in one direction or the other, so it is near the last one.
  Quad Find(const Rect& box) {
    const std::size_t count = quads_.size();
    for (std::size_t i = 0; i < 2 * count; ++i) {
      const std::size_t step = (i + 1) / 2;
      // Tries the last place, then those around it by turns: with 5 cells and the last at 2 the
      // order is 2, 3, 1, 4, 0. Units that share a box find their cell at once.
      const std::size_t at = (i % 2 ? last_ + step : last_ + count - step % count) % count;
      if (!rectEqual(rectFromQuad(quads_[at]), box)) continue;
      last_ = at;
      return letterOf(text_, quads_[at]);
    }
    return quadFromRect(box);
  }

 private:
  const DKText* text_;
  std::vector<Quad> quads_;
  std::size_t last_ = 0;
};

// Letters of several fonts differ in height: the quad becomes as high as the highest, and its edges run as the line.
void level(Quad& quad, Point along) {
  constexpr double kSame = 0.01;  // of its height
  const Point up = wayFrom(quad.p[0], quad.p[1]);
  // Dividing by this makes the height of the quad's left side the unit of heightOf, so moving a
  // point by `up` raises it by exactly 1.
  const double rise = up.y * along.x - up.x * along.y;
  // A cell with hardly any width gives no reliable direction, and a rise near zero cannot be
  // divided by.
  if (std::abs(rise) < kSame * (up.x * up.x + up.y * up.y)) return;
  const auto heightOf = [&](Point p) { return (p.y * along.x - p.x * along.y) / rise; };
  const auto move = [&](Point& p, double to) {
    const double by = to - heightOf(p);
    if (std::abs(by) > kSame) p = {p.x + by * up.x, p.y + by * up.y};
  };
  // If the side is 10 high and a new corner reaches 12, top is 1.2 and the other upper corner
  // moves up by 0.2 * 10 = 2.
  const double top = std::max(heightOf(quad.p[1]), heightOf(quad.p[2])),
               bottom = std::min(heightOf(quad.p[0]), heightOf(quad.p[3]));
  for (const int i : {1, 2}) move(quad.p[i], top);
  for (const int i : {0, 3}) move(quad.p[i], bottom);
}

// Makes the quad longer by a cell that stands before or behind it in the same line.
bool join(Quad& quad, const Quad& cell) {
  const Point side = wayFrom(quad.p[0], quad.p[1]), other = wayFrom(cell.p[0], cell.p[1]);
  const double height = std::hypot(side.x, side.y);
  // Letters that are turned differently or differ in height by more than a quarter start a quad of
  // their own.
  if (std::hypot(side.x - other.x, side.y - other.y) > height / 4) return false;
  // The step between two feet may leave the line by less than a quarter of the height and be
  // shorter than the height.
  const auto meet = [&](Point a, Point b) {
    const Point way = wayFrom(a, b);
    return std::abs(way.x * side.x + way.y * side.y) < height * height / 4 && std::hypot(way.x, way.y) < height;
  };
  const auto gap = [](Point a, Point b) { return std::hypot(b.x - a.x, b.y - a.y); };
  // Narrow letters are so small that both ends are near: mirrored ones stand before each other.
  const bool behind = gap(quad.p[3], cell.p[0]) <= gap(quad.p[0], cell.p[3]);
  // Only the outer edge is replaced, and only after the test, so a failed join leaves the quad as
  // it was.
  if (behind && meet(quad.p[3], cell.p[0])) {
    quad.p[2] = cell.p[2];
    quad.p[3] = cell.p[3];
  } else if (!behind && meet(quad.p[0], cell.p[3])) {
    quad.p[0] = cell.p[0];
    quad.p[1] = cell.p[1];
  } else {
    return false;
  }
  constexpr double kParallel = 0.005;  // letters along a curve aren't
  // For sides of equal length this allows about 0.3 degrees between them.
  if (std::abs(side.x * other.y - side.y * other.x) < kParallel * height * height)
    level(quad, wayFrom(cell.p[0], cell.p[3]));
  return true;
}

}  // namespace

std::vector<Quad> dkPageTextGetQuads(const DKPageText& page, const DKTextRange& range) {
  std::vector<Quad> quads;
  // The cells of an object are worked out once per call, and its Cells remembers where the last
  // box was found.
  std::unordered_map<const DKText*, Cells> cells;
  for (std::size_t i = range.first; i < range.first + range.length && i < page.boxes.size(); ++i) {
    const DKText* owner = page.owners[i];
    // Gaps have no area, but the letters around them are still joined if they stand near enough.
    if (!owner && rectIsEmpty(page.boxes[i])) continue;
    const Quad cell =
        owner ? cells.try_emplace(owner, owner).first->second.Find(page.boxes[i]) : quadFromRect(page.boxes[i]);
    if (quads.empty() || !join(quads.back(), cell)) quads.push_back(cell);
  }
  return quads;
}

std::vector<DKTextRange> dkPageTextFindInside(const DKPageText& page, std::span<const Quad> places) {
  std::vector<DKTextRange> found;
  bool goesOn = false;  // blanks between two such letters belong to them
  for (std::size_t i = 0; i < page.text.size(); ++i) {
    // Passing over a gap leaves goesOn as it is, so the run can go on behind it and its length
    // then includes the gap.
    if (!page.owners[i] && rectIsEmpty(page.boxes[i])) continue;
    const Point middle = rectCentre(page.boxes[i]);
    const bool inside =
        std::any_of(places.begin(), places.end(), [&](const Quad& place) { return quadContainsPoint(place, middle); });
    if (inside && goesOn)
      found.back().length = i + 1 - found.back().first;
    else if (inside)
      found.push_back({i, 1});
    goesOn = inside;
  }
  return found;
}
