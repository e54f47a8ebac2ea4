#include "dkd/visual/dktextreplace.h"

#include <algorithm>
#include <vector>

#include "dkd/document/dkchanges.h"
#include "dkd/document/dkpage.h"
#include "dkd/font/dkfontdict.h"
#include "dkd/font/dkfontextend.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/layout/dkgalleyio.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dktreeedit.h"
#include "global/icharorder.h"
#include "global/vnkerror.h"

namespace {

// Many files have no blanks but move the next word on, in thousandths of an em.
bool isGap(const DKText* text, const DKTextPiece& piece) {
  return dkTextAdjustToGap(text->font, piece.adjust) >= 1000 * kDKLeastBlank * text->font->em();
}

double usualGap(const DKText* text) {
  double sum = 0;
  int count = 0;
  for (std::uint32_t i = 0; i + 1 < text->pieceCount; ++i) {
    if (!isGap(text, text->pieces[i])) continue;
    sum += dkTextAdjustToGap(text->font, text->pieces[i].adjust);
    ++count;
  }
  const double usual = dkTextAdjustToGap(text->font, dkFontGetUsualBlank(text->font));
  return (count ? sum / count : usual) / text->font->em();
}

// A character with what stands behind it, and where it ends in the text's string.
struct Char {
  std::string_view bytes;
  double adjust;
  std::size_t end;
  bool gap;              ///< a blank follows in the string that no character shows
  std::uint16_t change;  ///< see DKTextPiece
  std::size_t next() const { return end + (gap ? 1 : 0); }
};

istr readText(const DKText* text, std::vector<Char>& chars) {
  istr string;
  for (std::uint32_t i = 0; i < text->pieceCount; ++i) {
    const DKTextPiece& piece = text->pieces[i];
    const std::string_view bytes(piece.bytes, piece.length);
    for (std::size_t at = 0; at < bytes.size();) {
      const std::size_t begin = at;
      const DKFontChar c = text->font->Next(bytes, at);
      string += dkTextOfCode(text->font, c.code, c.length);
      chars.push_back({bytes.substr(begin, at - begin), 0, string.size(), false, piece.change});
    }
    if (chars.empty()) continue;
    chars.back().adjust += piece.adjust;
    if (!isGap(text, piece) || i + 1 == text->pieceCount || string.empty() || string.back() == u' ') continue;
    string += u' ';
    chars.back().gap = true;
  }
  return string;
}

struct Piece {
  std::string bytes;
  double adjust;
  std::uint16_t change;
};

// What one text object can show.
struct Run {
  DKFont* font;
  std::vector<Piece> pieces;
};

void append(std::vector<Run>& runs, DKFont* font, std::string_view bytes, double adjust, std::uint16_t change) {
  if (runs.empty() || runs.back().font != font) runs.push_back({font, {}});
  std::vector<Piece>& pieces = runs.back().pieces;
  if (pieces.empty() || pieces.back().adjust != 0 || pieces.back().change != change) pieces.push_back({{}, 0, change});
  pieces.back().bytes += bytes;
  pieces.back().adjust = adjust;
}

// Blanks that the font does not have become gaps.
void appendString(std::vector<Run>& runs, DKFont* font, istrview string, double gap, std::uint16_t change) {
  const bool blanks = dkFontCheckChar(font, U' ');
  for (std::size_t at = 0; at < string.size();) {
    const std::size_t end = blanks ? string.size() : std::min(string.find(u' ', at), string.size());
    append(runs, font, dkFontTextToString(font, string.substr(at, end - at)),
           end < string.size() ? dkTextAdjustToGap(font, gap * font->em()) : 0, change);
    at = end + 1;
  }
}

istr lettersOf(istrview string) {
  istr letters;
  for (const ichar unit : string) {
    if (unit != u' ') letters += unit;
  }
  return letters;
}

// What differs between two strings: the characters from `first` to before `last` give way to `added`.
struct Change {
  std::size_t first = 0, last = 0;
  bool dropsGap = false;  ///< the blank behind the character before `first` goes too
  istrview added;
};

class Difference {
 public:
  Difference(const std::vector<Char>& chars, istrview before, istrview after)
      : chars_(chars), before_(before), after_(after) {}

  Change Find() const {
    Change change;
    std::size_t same = 0, tail = 0;
    while (same < std::min(before_.size(), after_.size()) && before_[same] == after_[same]) ++same;
    for (; change.first < chars_.size() && chars_[change.first].end <= same; ++change.first) {
      const Char& c = chars_[change.first];
      change.dropsGap = c.gap && c.next() > same;
    }
    const std::size_t room = std::min(before_.size(), after_.size()) - beginOf(change);
    while (tail < room && before_[before_.size() - 1 - tail] == after_[after_.size() - 1 - tail]) ++tail;
    change.last = chars_.size();
    while (change.last > change.first && startOf(change.last - 1) >= before_.size() - tail) --change.last;
    change.added = addedBy(change);
    return change;
  }

  /// The same change, of whole words.
  Change Widen(Change change) const {
    if (!change.added.starts_with(u' ')) {
      for (; change.first > 0 && !endsWord(change.first - 1, change.dropsGap); --change.first) change.dropsGap = false;
    }
    if (!change.added.ends_with(u' ')) {
      while (change.last < chars_.size() && !isBlank(change.last) && !chars_[change.last].gap) ++change.last;
      // The gap behind the last one is a blank of the string, so it is added again.
      if (change.last < chars_.size() && !isBlank(change.last)) ++change.last;
    }
    change.added = addedBy(change);
    return change;
  }

 private:
  std::size_t startOf(std::size_t i) const { return i == 0 ? 0 : chars_[i - 1].next(); }
  std::size_t beginOf(const Change& change) const { return startOf(change.first) - (change.dropsGap ? 1 : 0); }
  istrview addedBy(const Change& change) const {
    const std::size_t behind = change.last == chars_.size() ? 0 : before_.size() - startOf(change.last);
    return after_.substr(beginOf(change), after_.size() - behind - beginOf(change));
  }
  bool isBlank(std::size_t i) const { return chars_[i].end > 0 && before_[chars_[i].end - 1] == u' '; }
  bool endsWord(std::size_t i, bool withoutGap) const { return isBlank(i) || (chars_[i].gap && !withoutGap); }

  const std::vector<Char>& chars_;
  const istrview before_, after_;
};

// Characters that no single font has come from several. Returns 0 or an error code.
int appendEach(DKDoc* doc, std::vector<Run>& runs, DKFont* font, istrview string, double gap, std::uint16_t change) {
  for (std::size_t at = 0; at < string.size();) {
    const std::size_t begin = at;
    const char32_t character = istrNext(string, at);
    const istrview letter = string.substr(begin, at - begin);
    DKFont* own = character == U' ' && !runs.empty() ? runs.back().font
                  : dkFontCheckChar(font, character) ? font
                                                     : dkFontFindSubstitute(doc, font, character);
    if (!own) return vnkErrorSet(VNK_NOT_AVAILABLE, "No font has the character '%s'", istrtoUTF8(letter).c_str());
    appendString(runs, own, letter, gap, change);
  }
  return 0;
}

void setFont(DKText* text, DKFont* font) {
  if (font == text->font) return;
  text->size *= text->font->em() / font->em();
  if (dkFontStandsOnHead(text->font) != dkFontStandsOnHead(font))
    text->matrix = dkMatrixConcat({1, 0, 0, -1, 0, 0}, text->matrix);
  text->font = font;
  text->fontObject = font->dict()->ref ? DKObj::Ref(font->dict()->ref) : DKObj(font->dict());
}

// The first run takes the object's place, the others follow on its line as objects of their own.
void show(DKPage* page, DKText* text, const std::vector<Run>& runs) {
  VNKChain& pool = dkPageGetContent(page)->pool;
  for (std::size_t i = 0; i < runs.size(); ++i) {
    setFont(text, runs[i].font);
    const std::vector<Piece>& wanted = runs[i].pieces;
    auto* pieces = pool.NewArray<DKTextPiece>(wanted.size());
    for (std::size_t k = 0; k < wanted.size(); ++k)
      pieces[k] = {pool.Strdup(wanted[k].bytes), static_cast<std::uint32_t>(wanted[k].bytes.size()), wanted[k].adjust,
                   wanted[k].change};
    text->pieces = pieces;
    text->pieceCount = static_cast<std::uint32_t>(wanted.size());
    DKText* next = nullptr;
    if (i + 1 < runs.size()) {
      next = pool.New<DKText>(*text);
      const Point end = dkTextForEachChar(text, [](const DKPlacedChar&) {});
      next->matrix = dkMatrixConcat(dkMatrixTranslation(end.x, end.y), text->matrix);
      next->layout = dkTextLayoutOfRest(pool, text, next);
      pieces[wanted.size() - 1].adjust = 0;  // it has moved the next one
      dkVisLinkAfter(text->parent, text, next);
    }
    dkVisUpdateBounds(text);
    dkVisSetChanged(page, text);
    text = next;
  }
}

// The words that a change reaches into count as edited with it, so that one which only lost letters shows too.
void markWords(std::vector<Char>& chars, const Change& change, istrview string, std::uint16_t number) {
  const auto blank = [&](const Char& c) { return c.end > 0 && string[c.end - 1] == u' '; };
  const auto startOf = [&](std::size_t i) { return i == 0 ? 0 : chars[i - 1].next(); };
  const std::size_t start = startOf(change.first);
  const istrview removed = string.substr(start, std::max(start, startOf(change.last)) - start), added = change.added;
  const bool joins = change.dropsGap && added.empty();
  const auto reaches = [joins](istrview text, std::size_t end) {
    return joins || (!text.empty() && text[end ? text.size() - 1 : 0] != u' ');
  };
  const bool intoFirst = reaches(removed, 0) || reaches(added, 0), intoLast = reaches(removed, 1) || reaches(added, 1);
  for (std::size_t i = change.first; intoFirst && i-- > 0 && !blank(chars[i]) && !chars[i].gap;)
    chars[i].change = number;
  for (std::size_t i = change.last; intoLast && i < chars.size() && !blank(chars[i]); ++i) {
    chars[i].change = number;
    if (chars[i].gap) break;
  }
}

}  // namespace

bool dkFontStandsOnHead(const DKFont* font) {
  return font->kind() == DKFont::Kind::Type3 && font->matrix().d < 0 && !dkFontIsTraced(font->dict());
}

// Lines that go down have one order only, and a few mixed ones would not come back as they were.
static bool hasReadingOrder(const DKText* text, istrview shown) {
  return !text->font->vertical() && istrToShow(istrToRead(shown).text, shown) == shown;
}

istr dkTextGetString(const DKText* text) {
  std::vector<Char> chars;
  istr shown = readText(text, chars);
  return hasReadingOrder(text, shown) ? istrToRead(shown).text : shown;
}

int dkTextSetString(DKPage* page, DKText* text, istrview string) {
  if (const int error = dkPageCheckEditable(page, text)) return error;
  std::vector<Char> chars;
  const istr before = readText(text, chars);
  const istr after = hasReadingOrder(text, before) ? istrToShow(string, before) : istr(string);
  if (after == before) return 0;
  const Difference difference(chars, before, after);
  Change change = difference.Find();
  const std::uint16_t number = dkDocGetChangeNumber(page->doc);
  markWords(chars, change, before, number);
  Change words = difference.Widen(change);
  // A new Arabic letter changes the forms of those beside it.
  const istr joined = istrJoinArabic(words.added);
  if (joined != words.added) {
    words.added = joined;
    change = words;
  }
  DKFont* font = text->font;
  if (!dkFontAddCharacters(font, lettersOf(change.added)).empty()) {
    font = dkFontFindSubstituteForText(page->doc, font, lettersOf(words.added));
    if (font) change = words;
  }
  // What stands before and behind the change stays as it is, with the distances between the characters.
  std::vector<Run> runs;
  for (std::size_t i = 0; i < change.first; ++i)
    append(runs, text->font, chars[i].bytes, change.dropsGap && i + 1 == change.first ? 0 : chars[i].adjust,
           chars[i].change);
  const double gap = usualGap(text);
  if (font)
    appendString(runs, font, change.added, gap, number);
  else if (const int error = appendEach(page->doc, runs, text->font, change.added, gap, number))
    return error;
  for (std::size_t i = change.last; i < chars.size(); ++i)
    append(runs, text->font, chars[i].bytes, chars[i].adjust, chars[i].change);
  if (runs.empty()) runs.push_back({text->font, {}});
  show(page, text, runs);
  return 0;
}
