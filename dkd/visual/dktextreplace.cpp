#include "dkd/visual/dktextreplace.h"

#include <algorithm>
#include <vector>

#include "dkd/document/dkpage.h"
#include "dkd/font/dkfontextend.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkvisuals.h"
#include "global/vnkerror.h"

namespace {

// Many files have no blanks but move the next word on, in thousandths of the font's size.
constexpr double kSmallestGap = 170, kUsualGap = 278;

double usualGap(const DKText* text) {
  double sum = 0;
  int count = 0;
  for (std::uint32_t i = 0; i + 1 < text->pieceCount; ++i) {
    if (-text->pieces[i].adjust < kSmallestGap) continue;
    sum -= text->pieces[i].adjust;
    ++count;
  }
  return count ? sum / count : kUsualGap;
}

// A character with what stands behind it, and where it ends in the text's string.
struct Char {
  std::string_view bytes;
  double adjust;
  std::size_t end;
  bool gap;  ///< a blank follows in the string that no character shows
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
      string += text->font->Unicode(c.code, c.length);
      chars.push_back({bytes.substr(begin, at - begin), 0, string.size(), false});
    }
    if (chars.empty()) continue;
    chars.back().adjust += piece.adjust;
    if (-piece.adjust < kSmallestGap || i + 1 == text->pieceCount || string.empty() || string.back() == u' ') continue;
    string += u' ';
    chars.back().gap = true;
  }
  return string;
}

struct Piece {
  std::string bytes;
  double adjust;
};

void append(std::vector<Piece>& pieces, std::string_view bytes, double adjust) {
  if (pieces.empty() || pieces.back().adjust != 0) pieces.push_back({});
  pieces.back().bytes += bytes;
  pieces.back().adjust = adjust;
}

// Blanks that the font does not have become gaps.
void appendString(std::vector<Piece>& pieces, DKFont* font, istrview string, double gap) {
  const bool blanks = dkFontCheckChar(font, U' ');
  for (std::size_t at = 0; at < string.size();) {
    const std::size_t end = blanks ? string.size() : std::min(string.find(u' ', at), string.size());
    append(pieces, dkFontTextToString(font, string.substr(at, end - at)), end < string.size() ? -gap : 0);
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

Change findChange(const std::vector<Char>& chars, istrview before, istrview after) {
  Change change;
  std::size_t same = 0, begin = 0, end = before.size(), tail = 0;
  while (same < std::min(before.size(), after.size()) && before[same] == after[same]) ++same;
  for (; change.first < chars.size() && chars[change.first].end <= same; ++change.first) {
    const Char& c = chars[change.first];
    change.dropsGap = c.gap && c.next() > same;
    begin = change.dropsGap ? c.end : c.next();
  }
  const std::size_t room = std::min(before.size(), after.size()) - begin;
  while (tail < room && before[before.size() - 1 - tail] == after[after.size() - 1 - tail]) ++tail;
  const auto startOf = [&](std::size_t i) { return i == 0 ? 0 : chars[i - 1].next(); };
  change.last = chars.size();
  while (change.last > change.first && startOf(change.last - 1) >= before.size() - tail) end = startOf(--change.last);
  change.added = after.substr(begin, after.size() - (before.size() - end) - begin);
  return change;
}

}  // namespace

istr dkTextGetString(const DKText* text) {
  std::vector<Char> chars;
  return readText(text, chars);
}

int dkTextSetString(DKPage* page, DKText* text, istrview string) {
  if (const int error = dkPageCheckEditable(page, text)) return error;
  std::vector<Char> chars;
  const istr before = readText(text, chars);
  const Change change = findChange(chars, before, string);
  std::vector<Piece> pieces;
  if (dkFontAddCharacters(text->font, lettersOf(change.added)).empty()) {
    // What stands before and behind the change stays as it is, with the distances between the characters.
    for (std::size_t i = 0; i < change.first; ++i)
      append(pieces, chars[i].bytes, change.dropsGap && i + 1 == change.first ? 0 : chars[i].adjust);
    appendString(pieces, text->font, change.added, usualGap(text));
    for (std::size_t i = change.last; i < chars.size(); ++i) append(pieces, chars[i].bytes, chars[i].adjust);
  } else {
    DKFont* font = dkFontFindSubstituteForText(page->doc, text->font, lettersOf(string));
    if (!font) return vnkErrorSet(VNK_NOT_AVAILABLE, "No font has all characters of '%s'", istrtoUTF8(string).c_str());
    appendString(pieces, font, string, usualGap(text));
    text->font = font;
    text->fontObject = font->dict()->ref ? DKObj::Ref(font->dict()->ref) : DKObj(font->dict());
  }
  VNKChain& pool = dkPageGetContent(page)->pool;
  auto* stored = pool.NewArray<DKTextPiece>(pieces.size());
  for (std::size_t i = 0; i < pieces.size(); ++i)
    stored[i] = {pool.Strdup(pieces[i].bytes), static_cast<std::uint32_t>(pieces[i].bytes.size()), pieces[i].adjust};
  text->pieces = stored;
  text->pieceCount = static_cast<std::uint32_t>(pieces.size());
  dkVisUpdateBounds(text);
  dkVisSetChanged(page, text);
  return 0;
}
