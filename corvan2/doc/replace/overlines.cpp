/*
 * Finds a search text that is broken over several paragraphs, and divides a new text among such
 * parts. OverLines matches the first words at the end of one paragraph and the others at the
 * beginning of paragraphs below it, checking places, word ends and format on the way.
 * vnkPageFindOverLines drops the hits that an ordinary search finds as well. vnkPartOverLines is
 * the counterpart for replacing: it takes the old parts and returns as many new ones.
 */
#include "corvan2/doc/replace/overlines.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "global/icharfold.h"
#include "global/ichartype.h"

namespace {

using Parts = std::vector<DKTextRange>;

class OverLines {
 public:
  // `text.paras` holds the ends of paragraphs, and the last one ends with the text. Those with
  // nothing but blanks are left out, so each range has at least one letter, on which isBelow
  // relies. Text and search are kept by reference and must outlive the object.
  OverLines(const DKPageText& text, const DKTextSearch& search)
      : text_(text), search_(search), wanted_(IstrFolded(search.text).text()) {
    std::size_t first = 0;
    const auto add = [&](std::size_t end) {
      std::size_t last = end;
      while (first < end && text.text[first] == u' ') ++first;
      while (last > first && text.text[last - 1] == u' ') --last;
      if (last > first) paras_.push_back({first, last - first});
      first = end;
    };
    for (const std::size_t end : text.paras) add(end);
    add(text.text.size());
  }

  std::vector<Parts> Find() const {
    std::vector<Parts> found;
    // A text is divided only at its blanks, so a single word cannot be found here.
    if (wanted_.find(u' ') == istr::npos) return found;
    for (std::size_t para = 0; para < paras_.size(); ++para)
      if (Parts parts = findFrom(para); !parts.empty()) found.push_back(std::move(parts));
    return found;
  }

 private:
  // The words that end a paragraph, and those below it.
  Parts findFrom(std::size_t para) const {
    const DKTextRange& range = paras_[para];
    // Folding can change the length, so twice the wanted length is read from the end, and
    // GetOriginal leads back to places in the page text.
    const std::size_t from = range.first + range.length - std::min(range.length, 2 * wanted_.size());
    const IstrFolded last(istrview(text_.text).substr(from, range.first + range.length - from));
    const istrview read = last.text();
    // Each blank may be the break, the earliest first: "Main Street 5" is tried as "Main" with the
    // rest below, then as "Main Street" with "5" below.
    for (std::size_t blank = wanted_.find(u' '); blank != istr::npos; blank = wanted_.find(u' ', blank + 1)) {
      if (blank == 0 || blank > read.size() || !equal(read.substr(read.size() - blank), {wanted_.data(), blank}))
        continue;
      const IstrMatch match = last.GetOriginal({read.size() - blank, blank});
      const std::size_t begin = from + match.at;
      // The match has to begin a word: "Main" is not taken from "Domain".
      if (!match || (begin > range.first && vnkIsAlnum(char32_t{text_.text[begin - 1]}))) continue;
      Parts parts{{begin, match.length}};
      if (hasFormat(parts.back()) && goOn(para, istrview(wanted_).substr(blank + 1), parts)) return parts;
    }
    return {};
  }

  // Calls itself for each further paragraph, with a rest that gets shorter each time. An empty
  // rest, as behind a blank that ends the search text, finds nothing.
  bool goOn(std::size_t above, istrview rest, Parts& parts) const {
    for (std::size_t para = 0; para < paras_.size() && !rest.empty(); ++para) {
      const DKTextRange& range = paras_[para];
      const IstrFolded first(istrview(text_.text).substr(range.first, std::min(range.length, 2 * rest.size())));
      const istrview read = first.text();
      const std::size_t length = std::min(read.size(), rest.size());
      if (length == 0 || !equal(read.substr(0, length), rest.substr(0, length)) || !isBelow(above, para)) continue;
      const IstrMatch match = first.GetOriginal({0, length});
      const std::size_t end = range.first + match.length;
      const bool ends = length == rest.size();
      // The last part must not stop inside a word, and an earlier one has to use up its words: for
      // the rest "Street 5", a paragraph "Street" fits, as a blank comes next, but "Str" does not.
      if (!match ||
          (ends ? end < range.first + range.length && vnkIsAlnum(char32_t{text_.text[end]}) : rest[length] != u' '))
        continue;
      parts.push_back({range.first, match.length});
      if (hasFormat(parts.back()) && (ends || goOn(para, rest.substr(length + 1), parts))) return true;
      // What follows did not fit, so this paragraph is given back and the next one tried.
      parts.pop_back();
    }
    return false;
  }

  // The line that a letter stands in, towards one end of its paragraph.
  Rect lineFrom(std::size_t letter, std::size_t end) const {
    Rect line = text_.boxes[letter];
    // Added as an unsigned number, -1 wraps around and so takes one away.
    const std::ptrdiff_t step = end < letter ? -1 : 1;
    for (std::size_t at = letter; at != end; at += static_cast<std::size_t>(step)) {
      const Rect& box = text_.boxes[at];
      if (rectIsEmpty(box)) continue;
      if (dkTextBoxesAreOnOtherLines(text_.boxes[letter], box)) break;
      line = rectUnion(line, box);
    }
    return line;
  }

  // Whether the first line of a paragraph follows the last one of another as lines do.
  bool isBelow(std::size_t above, std::size_t para) const {
    constexpr double kNearest = 0.6, kFarthest = 1.6;  // times the height of letters
    constexpr double kAlike = 0.2;                     // of that height
    if (para == above) return false;
    // Without owners there is nothing to measure, and any other paragraph will do.
    if (text_.owners.empty()) return true;
    const std::size_t last = paras_[above].first + paras_[above].length - 1, first = paras_[para].first;
    const Rect &upper = text_.boxes[last], &lower = text_.boxes[first];
    // With letters 10 high, the lower line has to be 6 to 16 below the upper one, and its letters
    // 8 to 12 high. The overlap then keeps out lines of a column beside it.
    const double down = upper.bottom - lower.bottom, height = upper.height();
    if (!dkTextBoxIsUpright(upper) || !dkTextBoxIsUpright(lower) || down < kNearest * height ||
        down > kFarthest * height || std::abs(height - lower.height()) > kAlike * height)
      return false;
    return rectOverlapX(lineFrom(last, paras_[above].first), lineFrom(first, paras_[para].first + paras_[para].length));
  }

  bool equal(istrview a, istrview b) const { return search_.matchCase ? a == b : istrEqualNoCase(a, b); }
  bool hasFormat(const DKTextRange& range) const {
    if (text_.owners.empty()) return true;
    const auto owners = std::span(text_.owners).subspan(range.first, range.length);
    return !search_.format.IsAny() || std::ranges::all_of(owners, [this](const DKText* owner) {
      return !owner || dkTextHasFormat(owner, search_.format);
    });
  }

  const DKPageText& text_;
  const DKTextSearch& search_;
  const istr wanted_;
  Parts paras_;  ///< without the white around them
};

}  // namespace

std::vector<std::vector<DKTextRange>> vnkPageFindOverLines(const DKPageText& text, const DKTextSearch& search) {
  if (search.wildcards || search.text.empty()) return {};
  std::vector<Parts> found = OverLines(text, search).Find();
  if (found.empty()) return found;
  // What goes on in the next paragraph of the text is whole.
  const std::vector<DKTextRange> whole = dkPageTextFind(text, search);
  // Only the start of the first part is compared: a hit goes if an ordinary match covers that
  // letter.
  std::erase_if(found, [&whole](const Parts& parts) {
    return std::ranges::any_of(whole, [first = parts.front().first](const DKTextRange& range) {
      return range.first <= first && range.first + range.length > first;
    });
  });
  return found;
}

// Parts that stay the same keep their lines. With "Main", "Street", "5" and the new text "Main
// Road 5", the first and last loops' matches hold "Main" and "5", and "Road" goes to the middle.
// There has to be at least one part.
std::vector<istr> vnkPartOverLines(const std::vector<istr>& parts, istrview text) {
  std::vector<istr> now(parts.size());
  std::size_t first = 0, last = parts.size();
  const auto dropBlanks = [&text] {
    while (text.starts_with(u' ')) text.remove_prefix(1);
    while (text.ends_with(u' ')) text.remove_suffix(1);
  };
  const auto isWord = [&text](std::size_t length) { return length == text.size() || text[length] == u' '; };
  // One part is always left over for what changed, here and in the loop from the end.
  for (; first + 1 < last && text.starts_with(parts[first]) && isWord(parts[first].size()); ++first) {
    now[first] = parts[first];
    text.remove_prefix(parts[first].size());
    dropBlanks();
  }
  for (; last > first + 1 && text.ends_with(parts[last - 1]); --last) {
    const std::size_t rest = text.size() - parts[last - 1].size();
    if (rest > 0 && text[rest - 1] != u' ') break;
    now[last - 1] = parts[last - 1];
    text.remove_suffix(parts[last - 1].size());
    dropBlanks();
  }
  // The others take as much as they had, and the last one the rest.
  for (; first + 1 < last; ++first) {
    // Cut back to the end of a word: of "xxx yyy zzz", a part that had 5 letters takes "xxx". If
    // not even one word fits, it takes that word whole. When the text runs out, parts become
    // empty.
    std::size_t length = std::min(text.size(), parts[first].size());
    while (length > 0 && !isWord(length)) --length;
    if (length == 0) length = std::min(text.find(u' '), text.size());
    now[first] = text.substr(0, length);
    text.remove_prefix(length);
    dropBlanks();
  }
  now[first] = text;
  return now;
}
