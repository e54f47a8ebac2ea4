#include "corvan2/page/sheet/runningheads.h"

#include <algorithm>
#include <cmath>
#include <ranges>
#include <set>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/labels.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/lines/linefacts.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dklists.h"
#include "global/icharcase.h"
#include "global/ichartype.h"
#include "global/roman.h"

namespace {

using Row = VNKMarginRow;
using Facts = VNKPageFacts;
using Running = std::vector<VNKSurroundings::Running>;

constexpr double kLargest = 1.2;  // times the size of the text, that numbered running heads may have

// "12", "- 3 -", "XIV": that of the page, whatever others have there.
bool isNumber(istrview text) {
  return text.find_first_not_of(u"0123456789IVXLCivxlc-\u2013 ") == istr::npos;
}

// Without blanks and tabs, which may change places.
istr wordsOf(istr text) {
  std::erase_if(text, [](ichar c) { return c == u'\t' || c == u' '; });
  return text;
}

// "CHAPTER", above its number: it begins a page, as often as it comes again.
bool namesChapter(istrview text) {
  const VNKHeadingNumber number = vnkGetHeadingNumber(text);
  return number.chapter && number.end >= text.size() && !vnkHasDigit(text);
}

// Whether two heads differ in nothing but numbers that count with the pages: "Page 4 of 48 - Instructions".
bool countsOn(istrview one, istrview other, int pages) {
  const auto read = [](istrview text, std::size_t& at) {
    int number = 0;
    for (; at < text.size() && vnkIsDigit(text[at]) && number < 100000; ++at) number = 10 * number + (text[at] - u'0');
    return number;
  };
  std::size_t a = 0, b = 0;
  while (a < one.size() && b < other.size()) {
    if (vnkIsDigit(one[a]) && vnkIsDigit(other[b])) {
      const int more = read(other, b) - read(one, a);
      if (more != 0 && more != pages) return false;
    } else if (one[a++] != other[b++]) {
      return false;
    }
  }
  return a == one.size() && b == other.size();
}

// "3.3 Files" and "4.8 Files" are headings of two sections; a single number before a head is that of the page.
bool isOtherSection(const Row& row, const Row& other) {
  const VNKHeadingNumber number = vnkGetHeadingNumber(row.text), second = vnkGetHeadingNumber(other.text);
  return number.depth > 1 && second.depth > 1 && row.text.substr(0, number.end) != other.text.substr(0, second.end);
}

// "Case 1" and "Case 2" above their slides are titles, not the number of the page, which counts at another place or on
// a ground at the foot.
bool isNumberedTitle(const std::vector<const Facts*>& pages, std::size_t own, const Row& title, double usual) {
  if (vnkGetSizeKey(title.size) <= vnkGetSizeKey(usual) || title.parts.size() != 1) return false;
  bool counts = false;
  for (std::size_t i = 0; i < pages.size(); ++i) {
    if (i == own) continue;
    const int on = static_cast<int>(i) - static_cast<int>(own);
    counts |= pages[own]->onFoot != pages[i]->onFoot && countsOn(pages[own]->onFoot, pages[i]->onFoot, on);
    for (const Row& other : pages[i]->margins) {
      const bool beside = vnkIsNear(other.base, title.base);
      if (beside && other.text == title.text) return false;
      counts = counts || (!beside && std::ranges::any_of(pages[own]->margins, [&](const Row& row) {
                 return vnkIsNear(row.base, other.base) && row.text != other.text && countsOn(row.text, other.text, on);
               }));
    }
  }
  return counts;
}

// "2  That is told elsewhere.": a note by itself at the foot of the page, and notes count on as pages do.
bool readsAsNote(const Row& row) {
  constexpr std::size_t kFewestLetters = 10;
  return row.number > 0 && vnkIsDigit(row.text.front()) && row.text.back() == u'.' &&
         row.letters.size() > kFewestLetters;
}

// "6 Introduction", "Manual 7": books have the numbers of their pages at the outer edges.
bool hasOuterNumber(const std::vector<const Facts*>& pages, std::size_t own, const Row& row) {
  constexpr int kFewest = 3;
  if (row.first == 0 && row.last == 0) return false;
  const int number = std::max(row.first, row.last) - static_cast<int>(own);
  int left = 0, right = 0;
  for (std::size_t i = 0; i < pages.size(); ++i) {
    for (const Row& other : pages[i]->margins) {
      if (!other.apart || !vnkIsNear(other.base, row.base)) continue;
      left += other.first > 0 && other.first - static_cast<int>(i) == number;
      right += other.last > 0 && other.last - static_cast<int>(i) == number;
    }
  }
  return left > 0 && right > 0 && left + right >= kFewest;
}

// The same words on several pages, and beside them a number that counts with these: no title has that, however large
// its letters are.
bool saysTheSameWithNumber(const std::vector<const Facts*>& pages, std::size_t own, const Row& row) {
  constexpr int kFewest = 3;
  int same = 0;
  for (std::size_t i = 0; i < pages.size() && row.number > 0 && !row.letters.empty(); ++i)
    same += std::ranges::any_of(pages[i]->margins, [&](const Row& other) {
      return other.apart && vnkIsNear(other.base, row.base) && other.letters == row.letters &&
             other.number - row.number == static_cast<int>(i) - static_cast<int>(own);
    });
  return same >= kFewest;
}

// Running heads that change with the chapter: on most pages something of one size stands there, apart from the text,
// and comes again on some of them.
void findChangingHeads(const std::vector<const Facts*>& pages, double size, Running& running) {
  constexpr std::size_t kFewest = 4, kFewestLetters = 10;
  constexpr int kCounted = 3;
  constexpr double kLargestNumber = 1.6;  // like kLargest: pages of program text have small letters
  const auto isBeside = [](const Row& a, const Row& b) { return vnkIsNear(a.base, b.base); };
  const auto isLike = [](const Row& a, const Row& b) {
    return b.apart && vnkGetSizeKey(a.size) == vnkGetSizeKey(b.size);
  };
  for (std::size_t page = 0; page < pages.size(); ++page) {
    const double usual = std::max(size, vnkFactsGetSize({pages[page]}));  // an index behind it has smaller letters
    for (const Row& row : pages[page]->margins) {
      if (row.apart && saysTheSameWithNumber(pages, page, row)) running.push_back({row.base, row.size});
      if (!row.apart || row.size > (isNumber(row.text) ? kLargestNumber : kLargest) * usual ||
          vnkGetCaptionLabel(row.text) > 0 || isNumberedTitle(pages, page, row, usual))
        continue;
      std::vector<const Row*> like;
      std::size_t others = 0;  // pages with text there
      int counted = 0;         // pages with their own numbers there
      for (std::size_t other = 0; other < pages.size(); ++other) {
        for (const Row& each : pages[other]->margins) {
          if (!isBeside(row, each)) continue;
          // Left and right pages may have theirs in two sizes.
          counted += each.apart && row.number > 0 && !readsAsNote(row) &&
                     each.number - row.number == static_cast<int>(other) - static_cast<int>(page);
          if (isLike(row, each))
            like.push_back(&each);
          else
            ++others;
        }
      }
      const auto comesAgain = [&](const Row* one) {
        return std::any_of(like.begin(), like.end(), [&](const Row* other) {
          return other != one && std::any_of(one->parts.begin(), one->parts.end(), [&](const istr& part) {
                   return std::find(other->parts.begin(), other->parts.end(), part) != other->parts.end();
                 });
        });
      };
      const auto again = static_cast<std::size_t>(std::count_if(like.begin(), like.end(), comesAgain));
      // In short chapters few pages have one. There the name of the chapter stands beside that of its section.
      const auto saysTheSame = [&row](const Row* other) {
        return other != &row && std::ranges::any_of(row.parts, [other](const istr& part) {
                 return part.size() >= kFewestLetters && std::ranges::find(other->parts, part) != other->parts.end();
               });
      };
      const bool named = row.parts.size() > 1 && like.size() > 1 && like.size() >= others &&
                         (vnkGetHeadingNumber(row.text).chapter || std::ranges::any_of(like, saysTheSame));
      const bool changes = named || (like.size() >= 3 && like.size() * 2 >= pages.size() && again * 2 >= like.size());
      if (counted >= kCounted || hasOuterNumber(pages, page, row) || (changes && pages.size() >= kFewest))
        running.push_back({row.base, row.size});
    }
  }
}

// Large letters at the head of each page are a running head when they say the same everywhere, and so does what stands
// above them. Slides that go on have the same title, and others there have theirs.
bool standsOnEach(const std::vector<const Facts*>& pages, std::size_t own, const Row& title) {
  for (std::size_t i = 0; i < pages.size(); ++i) {
    const int on = static_cast<int>(i) - static_cast<int>(own);
    for (const Row& row : pages[i]->margins)
      if (vnkIsNear(row.base, title.base) && row.text != title.text &&
          (title.parts.size() < 2 || !countsOn(title.text, row.text, on)))
        return false;
  }
  return true;
}

auto standsAt(const Row& row) {
  return [base = row.base](const VNKSurroundings::Running& head) { return vnkIsNear(head.base, base); };
}

// On pages that belong to one person each, what is set as their text is text, though it comes again at one place:
// "Yours sincerely", and the name below it. So is what stands within it: the sender's small line above an address.
// Chapters of a manual may say much the same, too, but their heads are also on the pages that say something else.
void dropSeries(const Facts& own, const std::vector<const Facts*>& others, double size, Running& running) {
  const auto belongsToSeries = [&own](const Facts* page) { return vnkSayTheSame(page->said, own.said); };
  if (std::ranges::none_of(others, belongsToSeries)) return;
  const auto isOnOtherPages = [&](const Row& row) {
    int within = 0, elsewhere = 0;
    for (const Facts* page : others)
      if (std::ranges::any_of(page->margins, [&row](const Row& other) {
            return vnkIsNear(other.base, row.base) && other.letters == row.letters;
          }))
        ++(belongsToSeries(page) ? within : elsewhere);
    return elsewhere > within;
  };
  const auto isText = [&](const Row& row) {
    return vnkGetSizeKey(row.size) == vnkGetSizeKey(size) && vnkIsNear(row.left, own.left);
  };
  for (const std::vector<Row>* rows : {&own.heads, &own.feet}) {
    bool text = false;  // from the edge of the page inwards
    for (std::size_t i = 0; i < rows->size(); ++i) {
      const Row& row = (*rows)[i];
      text |= isText(row) || (i + 1 < rows->size() && !row.apart && isText((*rows)[i + 1]));
      if (text && !isNumber(row.text) && !isOnOtherPages(row)) std::erase_if(running, standsAt(row));
    }
  }
}

// Some words end several pages by chance: they stand right below other text, or are an item, and have no number. Large
// letters behind the foot of each page are no such words.
void dropLastLines(const std::vector<const Facts*>& pages, double usual, double middle, Running& running) {
  const auto isRunning = [&running](double base) {
    return std::ranges::any_of(running, [base](const auto& head) { return vnkIsNear(head.base, base); });
  };
  std::vector<double> gone;
  const auto isGone = [&gone](double base) {
    return std::ranges::any_of(gone, [base](double each) { return vnkIsNear(each, base); });
  };
  for (const Facts* page : pages) {
    for (const Row& row : page->margins) {
      const bool numbered = vnkHasDigit(row.text),
                 item = row.text.size() > 3 && dkTLIsLabel(istrview(row.text).substr(0, 1));
      if (row.base < middle && (!row.apart || item) && row.size <= kLargest * usual && !numbered &&
          isRunning(row.base) && (!isRunning(row.inner) || isGone(row.inner)))
        gone.push_back(row.base);
    }
  }
  std::erase_if(running, [&isGone](const VNKSurroundings::Running& head) { return isGone(head.base); });
}

// Heads and feet stand near the edges of a page: what comes again in its middle ends certificates, letters to many
// people and slides that grow.
bool isInner(const Rect& crop, double base) {
  constexpr double kEdge = 0.25;  // of the page
  return std::min(crop.top - base, base - crop.bottom) > kEdge * crop.height();
}

// No text stands above heads. On a short page the box below it would be one that each form has.
void dropBelowText(const Facts& own, double middle, Running& running) {
  bool isBelow = false;
  for (const Row& row : own.margins) {
    if (row.base < middle) return;
    if (isBelow) std::erase_if(running, standsAt(row));
    isBelow |= std::ranges::none_of(running, standsAt(row));
  }
}

// Below the title of a slide stands its text, though the next ones may begin with the same words.
void dropBelowTitle(const Facts& own, double usual, double middle, Running& running) {
  const auto isHead = [&running](const Row& row) {
    return std::ranges::any_of(running,
                               [&](const auto& head) { return standsAt(row)(head) && vnkIsAsLarge(row.size, head); });
  };
  for (std::size_t i = 0; i + 1 < std::min(own.heads.size(), kMarginRows); ++i)
    if (own.heads[i].size > kLargest * usual && own.heads[i + 1].base > middle && !isHead(own.heads[i]))
      std::erase_if(running, standsAt(own.heads[i + 1]));
}

// Slides whose points come one by one say the same again: that alone makes no heads and feet.
void dropGrowing(const Facts& own, const std::vector<const Facts*>& others, double usual, Running& running) {
  constexpr double kSmall = 0.9;  // times the size of the text
  const auto grows = [&own](const Facts* other) {
    const auto& [less, more] = std::minmax(own.said, other->said, [](auto& a, auto& b) { return a.size() < b.size(); });
    return less.size() > 1 && std::ranges::includes(more, less);  // a title and a point, at least
  };
  const auto isThere = [](const Row& row) {
    return [&row](const Row& other) { return vnkIsNear(other.base, row.base) && other.letters == row.letters; };
  };
  if (std::ranges::none_of(others, grows) || std::ranges::all_of(others, grows)) return;
  for (const Row& row : own.margins)
    if (row.size > kSmall * usual && row.number == 0 && std::ranges::none_of(others, [&](const Facts* other) {
          return !grows(other) && std::ranges::any_of(other->margins, isThere(row));
        }))
      std::erase_if(running, standsAt(row));
}

// Whether others have the same at the place of a row, but for numbers that don't count their pages: "Tool 35" and
// "Tool 64" are rows of a table.
bool countsThings(const VNKPagesAround& around, std::vector<Row> Facts::*rows, const Row& row) {
  const std::vector<const Facts*>& pages = around.pages;
  const auto at = std::ranges::mismatch(pages, around.others).in1 - pages.begin();  // the page itself
  bool again = false;
  for (std::ptrdiff_t i = 0; i < std::ssize(pages); ++i) {
    if (i == at) continue;
    for (const Row& other : pages[static_cast<std::size_t>(i)]->*rows) {
      if (!vnkIsNear(other.base, row.base) || other.letters != row.letters) continue;
      if (countsOn(row.text, other.text, static_cast<int>(i - at))) return false;
      again = true;
    }
  }
  return again;
}

// "A-5" is the number of its page, though text stands right above it, where others have theirs at the same height. The
// first page may have it a little higher: "R-1".
bool countsWithOthers(const VNKPagesAround& around, const Row& row) {
  constexpr std::size_t kLongest = 6;
  constexpr int kFewest = 2;
  constexpr double kFar = 2;  // ems
  const std::vector<const Facts*>& pages = around.pages;
  const auto at = std::ranges::mismatch(pages, around.others).in1 - pages.begin();  // the page itself
  if (row.text.size() > kLongest || !vnkHasDigit(row.text)) return false;
  const double far = row.apart ? kFar * row.size : kVNKNear;
  int counted = 0;
  for (std::ptrdiff_t i = 0; i < std::ssize(pages); ++i)
    counted += i != at && std::ranges::any_of(pages[static_cast<std::size_t>(i)]->feet, [&](const Row& other) {
                 return other.text != row.text && std::abs(other.base - row.base) < far &&
                        countsOn(row.text, other.text, static_cast<int>(i - at));
               });
  return counted >= kFewest;
}

// The first and last rows of a table may say the same on many pages, but for numbers: they are no heads and feet while
// the row within isn't, or when these numbers count what is in the table.
void dropTableRows(const VNKPagesAround& around, const Facts& own, std::vector<Row> Facts::*edge, const VNKPage& page,
                   Running& running) {
  const std::vector<Row>& rows = own.*edge;
  const auto isIn = [&page](const VNKGrid& grid, const Row& row) {
    constexpr std::size_t kTwo = 3;  // edges of columns
    return vnkPageShowsUpright(page, grid.turn) && grid.columns.size() >= kTwo &&
           vnkGridFindCell(grid, {row.left, row.base}) >= 0;
  };
  const auto areOfOne = [&](const Row& row, const Row& other) {
    return std::ranges::any_of(page.grids, [&](const VNKGrid& grid) {
      return isIn(grid, row) && isIn(grid, other) &&
             vnkGridFindCell(grid, {row.left, row.base}) != vnkGridFindCell(grid, {other.left, other.base});
    });
  };
  for (const Row& row : rows)
    if (std::ranges::any_of(page.grids, [&](const VNKGrid& grid) { return isIn(grid, row); }) &&
        countsThings(around, edge, row))
      std::erase_if(running, standsAt(row));
  for (std::size_t i = rows.size(); i-- > 1;)
    if (areOfOne(rows[i], rows[i - 1]) && std::ranges::none_of(running, standsAt(rows[i])))
      std::erase_if(running, standsAt(rows[i - 1]));
}

// What other text stands right outside of is no head of this page, though others have the same there.
void dropWithinText(const std::vector<const Facts*>& pages, const Facts& own, double usual, Running& running) {
  const std::vector<Row>& rows = own.margins;
  const auto find = [&running](const Row& row) {
    return std::ranges::find_if(running, [&row](const auto& head) { return vnkIsNear(head.base, row.base); });
  };
  const auto comesAgain = [&pages](const Row& row) {
    return std::ranges::count_if(pages, [&row](const Facts* page) {
             return std::ranges::any_of(page->margins,
                                        [&row](const Row& other) { return other.letters == row.letters; });
           }) > 1;
  };
  const auto drop = [&](const Row& row, const Row& outer) {
    const bool apart = std::abs(outer.base - row.base) > kApart * row.size;
    if ((apart && !comesAgain(outer)) || find(outer) != running.end()) return;
    for (auto head = find(row); head != running.end(); head = find(row)) running.erase(head);
  };
  // A full line that goes on in the next one is text, whatever else others have there, but for large letters at the
  // foot.
  for (const Row& row : rows | std::views::reverse) {
    if (&row == &rows.back() && row.size > kLargest * usual) continue;
    const bool inner =
        std::ranges::any_of(running, [&row](const auto& head) { return vnkIsNear(head.base, row.inner); });
    if (row.full && row.goesOn && !row.apart && !(inner && comesAgain(row)))
      for (auto head = find(row); head != running.end(); head = find(row)) running.erase(head);
  }
  if (rows.size() < 2 * kMarginRows) return;
  drop(rows[1], rows[0]);
  drop(rows[rows.size() - 2], rows.back());
}

bool hasPart(const Row& row, const Row& other) {
  return std::ranges::find_first_of(row.parts, other.parts) != row.parts.end();
}

// Whether a row is as near to the one within it as the lines of a text are.
bool isNextLine(const Row& row) {
  constexpr double kLine = 1.5;  // ems
  return !row.apart && std::abs(row.inner - row.base) < kLine * row.size;
}

// Right above the next line of a program; rulers at the edge of a sheet have nothing but numbers.
bool mayBeNumberedLine(const Row& row) {
  return isNextLine(row) && !row.parts.empty() && row.parts.size() <= 2;
}

// A line of text may stand where two other pages have the same one, or figures beside it as in an index. Heads in
// smaller letters change with the page, but none of them is the next line to the text.
void dropOwnText(const std::vector<const Facts*>& others, const Facts& own, double usual, Running& running) {
  for (const Row& row : own.margins) {
    const bool small = vnkGetSizeKey(row.size) < vnkGetSizeKey(usual);
    if (row.apart || isNumber(row.text) || (row.number > 0 && !mayBeNumberedLine(row)) || (small && !isNextLine(row)))
      continue;
    const auto isLike = [&row](const Row& other) {
      return vnkIsNear(other.base, row.base) && std::ranges::any_of(row.parts, [&](const istr& part) {
               return (row.parts.size() < 2 || std::ranges::any_of(part, vnkIsAlpha)) &&
                      std::ranges::find(other.parts, part) != other.parts.end();
             });
    };
    if (std::ranges::none_of(others, [&](const Facts* page) { return std::ranges::any_of(page->margins, isLike); }))
      std::erase_if(running, standsAt(row));
  }
}

// "176" right above "177 end" is an empty line of a program, and no number of a page. `step`: what rows count by, from
// the edge of the page inwards.
void dropEmptyLines(const std::vector<Row>& rows, int step, Running& running) {
  constexpr double kLine = 1.5;  // ems of the program, whose numbers are smaller
  for (std::size_t i = 0; i + 1 < rows.size(); ++i) {
    const Row &row = rows[i], &inner = rows[i + 1];
    if (row.number > 0 && row.letters.empty() && !inner.letters.empty() &&
        std::max(inner.first, inner.number) == row.number + step && vnkIsNear(row.left, inner.left) &&
        std::abs(row.base - inner.base) < kLine * inner.size)
      std::erase_if(running, standsAt(row));
  }
}

// Where as many pages have running text as have the same short line, that one is text, too: a letterhead that two of
// them have. So it is where twice as many have something of their own there, close to their text.
void dropAmongText(const std::vector<const Facts*>& others, const Facts& own, Running& running) {
  const auto isAlone = [&](const Facts* page, const Row& row) {
    return std::ranges::none_of(others, [&](const Facts* each) {
      return each != page && std::ranges::any_of(each->margins, [&](const Row& other) {
               return vnkIsNear(other.base, row.base) && hasPart(row, other);
             });
    });
  };
  for (const Row& row : own.margins) {
    if (row.full) continue;
    int same = 0, texts = 0, alone = 0;
    for (const Facts* page : others) {
      for (const Row& other : page->margins) {
        const double apart = std::abs(other.base - row.base);
        same += apart < kVNKNear && other.letters == row.letters;
        if (apart > row.size / 2 || other.apart) continue;
        texts += other.full || other.ends;
        alone += !row.apart && !isNumber(row.text) && !hasPart(row, other) && isAlone(page, other);
      }
    }
    if ((texts > 0 && texts >= same) || (alone > 1 && alone >= 2 * same))
      std::erase_if(running, [&](const auto& head) { return vnkIsNear(head.base, row.base); });
  }
}

// Of a letterhead that another page has, too, the outermost line was text after all: so is the rest.
void dropRest(const std::vector<Row>& rows, const Running& high, Running& running) {
  if (rows.empty() || std::ranges::none_of(high, standsAt(rows.front())) ||
      std::ranges::any_of(running, standsAt(rows.front())))
    return;
  for (const Row& row : rows) std::erase_if(running, standsAt(row));
}

// Whether a number stands there, and is no part of another one or of a word.
bool hasNumber(istrview text, istrview number) {
  const auto isPart = [text](std::size_t at) {
    return at < text.size() && (vnkIsAlpha(text[at]) || vnkIsDigit(text[at]));
  };
  std::size_t at = text.find(number);
  while (at != istrview::npos && (isPart(at - 1) || isPart(at + number.size()))) at = text.find(number, at + 1);
  return at != istrview::npos;
}

// The first page of a chapter or a preface has its number at the foot, where others have theirs in their heads or at
// another height: "i", "ii", "iii".
bool numbersPage(const std::vector<const Facts*>& pages, std::size_t at, const Row& row) {
  constexpr int kLast = 50;  // of a preface
  const bool digits = vnkAreDigits(row.text);
  if (&row != &pages[at]->margins.back() || !row.apart) return false;
  int number = digits ? row.number : 1, counted = 0;
  while (!digits && number < kLast && row.text != vnkRomanLabel(number)) ++number;
  if (!digits && number == kLast) return false;
  for (std::size_t i = 0; i < pages.size(); ++i) {
    const int own = number + static_cast<int>(i) - static_cast<int>(at);
    if (i == at || own < 1 || pages[i]->margins.empty()) continue;
    const istr text = digits ? utf8toistr(std::to_string(own)) : vnkRomanLabel(own);
    const auto isOwn = [&text](const Row& other) { return other.apart && other.text == text; };
    counted += hasNumber(pages[i]->margins.front().text, text) || std::ranges::any_of(pages[i]->margins, isOwn);
  }
  return counted >= (digits ? 2 : 1);
}

// Letters have feet of several lines: the same as on other pages, from the edge of the sheet to its middle. Where all
// lines are, the pages are letters to many people.
void addRows(const std::vector<Row>& own, const std::vector<const Facts*>& others, std::vector<Row> Facts::*rows,
             double middle, Running& running) {
  std::size_t most = 0, pages = 0;
  for (const Facts* other : others) {
    const std::vector<Row>& theirs = other->*rows;
    const auto isSame = [](const Row& a, const Row& b) {
      return vnkIsNear(a.base, b.base) && a.letters == b.letters && !isOtherSection(a, b);
    };
    const auto differs = std::ranges::mismatch(own, theirs, isSame).in1;
    if (differs == own.end()) continue;
    const auto count = static_cast<std::size_t>(differs - own.begin());
    most = std::max(most, count);
    pages += count > kMarginRows;
  }
  if (most <= kMarginRows || 3 * pages < others.size()) return;
  const bool above = rows == &Facts::heads;
  for (std::size_t i = 0; i < most && (own[i].base > middle) == above; ++i)
    running.push_back({own[i].base, own[i].size});
}

// "-1-" and "- 1 -" are "1"; everything else is itself.
istrview withoutDashes(istrview text) {
  const auto isDash = [](ichar c) { return c == u'-' || c == u'\u2013'; };
  if (text.size() < 3 || !isDash(text.front()) || !isDash(text.back())) return text;
  text = text.substr(1, text.size() - 2);
  const std::size_t first = text.find_first_not_of(u' ');
  return first == istrview::npos ? text : text.substr(first, text.find_last_not_of(u' ') + 1 - first);
}

// "5-15", "A-3", "Page 7 of 12", "7" beside other words: extracts of longer documents keep their numbers.
bool readsAsPageNumber(const Row& row, int index) {
  constexpr std::size_t kMostDigits = 4, kMostLetters = 5, kMostWords = 4;
  std::size_t words = 1, letters = 0, digits = 0;
  for (const ichar c : withoutDashes(row.text)) {
    if (c == u' ' || c == u'-' || c == u'\u2013' || c == u'/') {
      words += c == u' ';
      letters = digits = 0;
    } else if ((vnkIsDigit(c) ? ++digits > kMostDigits : !vnkIsAlpha(c) || ++letters > kMostLetters)) {
      return row.number == index + 1;
    }
  }
  return digits > 0 && words <= kMostWords;
}

// "12", "7-45", but no year.
bool isShortNumber(istrview text) {
  constexpr std::size_t kMostDigits = 3;
  const std::size_t dash = text.find(u'-');
  const auto isShort = [](istrview part) {
    return !part.empty() && part.size() <= kMostDigits &&
           std::ranges::all_of(part, [](ichar c) { return vnkIsDigit(c); });
  };
  return dash == istrview::npos ? isShort(text) : isShort(text.substr(0, dash)) && isShort(text.substr(dash + 1));
}

// "Page 12 of 14" ends it, in any language.
bool endsWithPageOfAll(istrview text) {
  constexpr std::size_t kMostDigits = 4, kMostLetters = 3;  // "von"
  const auto take = [&text](std::size_t most, bool (*is)(ichar)) {
    std::size_t count = 0;
    while (count < most && count < text.size() && is(text[text.size() - 1 - count])) ++count;
    const istrview taken = text.substr(text.size() - count);
    text.remove_suffix(count);
    return taken;
  };
  const auto isDigit = [](ichar c) { return c >= u'0' && c <= u'9'; };
  const auto isBlank = [](ichar c) { return c == u' '; };
  const auto isLetter = [](ichar c) { return vnkIsAlpha(c) || c == u'/'; };
  const istrview all = take(kMostDigits, isDigit);
  const bool parted = !take(1, isBlank).empty() && !take(kMostLetters, isLetter).empty() && !take(1, isBlank).empty();
  const istrview own = take(kMostDigits, isDigit);
  return parted && !all.empty() && !own.empty() &&
         (own.size() < all.size() || (own.size() == all.size() && own <= all)) && !take(1, isBlank).empty() &&
         !take(1, isLetter).empty();
}

// Invoices and statements begin each page with the same letterhead, address, number and heads of their columns, and say
// which page it is: how many rows are such. Those below a longer one stand lower.
std::size_t countLetterhead(const VNKPagesAround& around) {
  const auto& [pages, others, size] = around;
  const auto at = std::ranges::mismatch(pages, others).in1 - pages.begin();  // the page itself
  if (at == std::ssize(pages)) return 0;
  const std::vector<Row>& own = pages[static_cast<std::size_t>(at)]->letterhead;
  std::size_t most = 0;
  for (std::ptrdiff_t i = 0; i < std::ssize(pages); ++i) {
    bool counts = false;
    const auto isSame = [&](const Row& row, const Row& other) {
      const istr text = wordsOf(row.text), theirs = wordsOf(other.text);
      counts |= text != theirs && countsOn(text, theirs, static_cast<int>(i - at));
      return text == theirs || countsOn(text, theirs, static_cast<int>(i - at));
    };
    const auto differs = std::ranges::mismatch(own, pages[static_cast<std::size_t>(i)]->letterhead, isSame).in1;
    if (counts && differs != own.end()) most = std::max(most, static_cast<std::size_t>(differs - own.begin()));
  }
  return most;
}

// "Page 1", small and far below the text or in the middle of it or of the sheet, where "1" alone stands, too: a
// document of a single page has a foot. In the lower margin any number is that of a page, and small letters at the edge
// of the sheet are those of a foot.
bool isFoot(const VNKPageFacts& own, int index, double size, const Rect& crop) {
  constexpr double kSmaller = 0.95, kFar = 3, kOffMiddle = 2;  // times the size of the text; ems; points
  constexpr double kMargin = 0.12, kLow = 0.08, kEdge = 0.05;  // of the sheet
  const istr number = utf8toistr(std::to_string(index + 1));
  if (own.margins.empty()) return false;
  const Row& row = own.margins.back();
  const istrview bare = withoutDashes(row.text);
  if (!row.apart && (bare != number || bare == row.text)) return false;  // nothing else reads "-1-"
  const bool small = row.size < kSmaller * size;
  if (small && row.base < crop.bottom + kEdge * crop.height()) return true;
  if (row.base < crop.bottom + kMargin * crop.height() && endsWithPageOfAll(row.text)) return true;
  const bool isLow = row.base < crop.bottom + kMargin * crop.height() && readsAsPageNumber(row, index);
  if (bare != number && !row.text.ends_with(u' ' + number) && !isLow) return false;
  if (!isNumber(row.text) && small && row.inner - row.base > kFar * size) return true;
  if (isLow && row.base < crop.bottom + kLow * crop.height() && isShortNumber(bare)) return true;
  const auto isInMiddle = [&row](double left, double right) {
    return std::abs(row.left + row.width / 2 - (left + right) / 2) < kOffMiddle;
  };
  double left = HUGE_VAL, right = -HUGE_VAL;
  for (const VNKSurroundings::Extent& line : own.extents) {
    left = std::min(left, static_cast<double>(line.left));
    right = std::max(right, static_cast<double>(line.right));
  }
  return vnkGetCaptionLabel(row.text) == 0 && (isInMiddle(crop.left, crop.right) || isInMiddle(left, right));
}

// Letters have their company and bank in small lines at the foot, below a line as wide as their text. White parts that
// from the text, which no table has above its last line; a number or a sign begins footnotes. A page of the web ends
// with such lines, too, but right below its text, wherever on the sheet that is.
void addRowsBelowRule(const VNKPageFacts& own, double usual, const Rect& crop, Running& running) {
  constexpr double kThin = 2, kWide = 0.9, kFoot = 0.25, kSmaller = 0.95;  // points; of text, sheet and its letters
  constexpr double kMargin = 0.12;                                         // of the sheet, where its last line is
  if (own.feet.empty() || own.feet.front().base > crop.bottom + kMargin * crop.height()) return;
  double widest = 0;
  for (const VNKSurroundings::Extent& line : own.extents)
    widest = std::max(widest, static_cast<double>(line.right - line.left));
  for (const VNKSurroundings::Drawn& rule : own.drawn) {
    if (rule.box.height() > kThin || rule.box.width() < kWide * widest ||
        rule.box.top > crop.bottom + kFoot * crop.height())
      continue;
    const auto above = std::ranges::find_if(own.feet, [&rule](const Row& row) { return row.base > rule.box.top; });
    if (above == own.feet.begin() || above == own.feet.end() || above->bottom - rule.box.top < usual ||
        vnkIsNoteMark(istrview(std::prev(above)->text).substr(0, 1)))
      continue;
    const auto isSmall = [usual](const Row& row) { return row.size < kSmaller * usual; };
    if (std::all_of(own.feet.begin(), above, isSmall))
      for (const Row& row : std::ranges::subrange(own.feet.begin(), above)) running.push_back({row.base, row.size});
  }
}

// Over a line as wide as its page's text, smaller than that or higher than any text of the others: a document of two
// pages has a head on the second one only. A program that stands on a ground has such a line, too, and the first row of
// a table, beside which upright ones go on. Small letters with the number of the page need no line.
bool isHeadOfFew(const VNKPageFacts& own, int index, const std::vector<const Facts*>& others, double usual,
                 const Rect& crop) {
  constexpr double kThin = 2, kWide = 0.9;  // points; of the widest line
  if (own.margins.empty() || own.extents.empty()) return false;
  const Row& row = own.margins.front();
  if (!row.apart || row.size > kLargest * usual || isInner(crop, row.base)) return false;
  double widest = 0;
  for (const VNKSurroundings::Extent& line : own.extents)
    widest = std::max(widest, static_cast<double>(line.right - line.left));
  const auto isWide = [&](const VNKSurroundings::Drawn& each) { return each.box.width() > kWide * widest; };
  const auto isInTable = [&](const Rect& rule) {
    return std::ranges::any_of(own.drawn, [&](const VNKSurroundings::Drawn& side) {
      return side.box.width() < kThin && side.box.top > row.base && side.box.bottom < rule.bottom - kThin &&
             side.box.left > rule.left - kThin && side.box.right < rule.right + kThin;
    });
  };
  const auto isRule = [&](const VNKSurroundings::Drawn& each) {
    return each.box.height() < kThin && isWide(each) && each.box.top < row.base &&
           each.box.bottom > row.inner + row.size && !isInTable(each.box);
  };
  const auto isGround = [&](const VNKSurroundings::Drawn& each) {
    return isWide(each) && each.box.bottom <= row.base && each.box.top > row.base + row.size / 2;
  };
  const auto beginsLower = [&row](const Facts* page) {
    return page->margins.empty() || page->margins.front().base < row.base - row.size / 2;
  };
  constexpr double kSmaller = 0.95;  // than the usual text
  const bool small = row.size < kSmaller * usual, higher = std::ranges::all_of(others, beginsLower);
  if (std::ranges::any_of(own.drawn, isGround)) return false;
  return std::ranges::any_of(own.drawn, isRule) ? small || higher : small && higher && row.number == index + 1;
}

// Some programs write the line below a head with signs. What stands outside of it where another page has its head is
// that of this page, whatever it says.
void addRowsOverLine(const std::vector<Row>& own, const std::vector<const Facts*>& others,
                     std::vector<Row> Facts::*rows, Running& running) {
  constexpr std::size_t kShortest = 10;  // letters
  const auto isLine = [](const Row& row) {
    return row.text.size() >= kShortest && row.text.find_first_not_of(u"_-=\u2013\u2014 ") == istr::npos;
  };
  if (own.size() < 2 || !isLine(own[1])) return;
  // Left and right pages may have theirs in two sizes, a little apart.
  const auto isBeside = [](const Row& a, const Row& b) { return std::abs(a.base - b.base) < a.size / 4; };
  const auto hasBoth = [&](const Facts* page) {
    const std::vector<Row>& theirs = page->*rows;
    return theirs.size() > 1 && theirs[1].text == own[1].text && isBeside(theirs[1], own[1]) &&
           isBeside(theirs[0], own[0]) && std::max(own[0].size, theirs[0].size) <= kLargest * own[1].size;
  };
  if (std::ranges::any_of(others, hasBoth))
    for (const Row& row : {own[0], own[1]}) running.push_back({row.base, row.size});
}

// What changes with the page, above the text of all pages: extracts are too short to tell it otherwise. Where pages
// have something there, it has one size and is apart from the text. Unless its letters are smaller than the text, it
// may be a title, but for that of a chapter, which two pages have in turn with that of a section.
bool isHeadAboveAll(const Facts& own, const std::vector<const Facts*>& others, double usual, const Rect& crop) {
  constexpr double kSmaller = 0.95, kFar = 3, kMargin = 0.1;  // times the size of the text; ems; of the sheet
  if (own.margins.size() < 2 * kMarginRows || crop.width() > crop.height()) return false;
  const Row& row = own.margins.front();
  if (!row.apart || row.base < crop.top - kMargin * crop.height() || vnkGetCaptionLabel(row.text) > 0) return false;
  std::vector<const Row*> all{&row};
  for (const Facts* page : others) {
    if (page->margins.empty() || page->margins.front().base < row.base - row.size) continue;
    const Row& other = page->margins.front();
    const bool counts = row.first > 0 && other.first > 0 && row.first != other.first;
    if (!vnkIsNear(other.base, row.base) || !other.apart || counts ||
        vnkGetSizeKey(other.size) != vnkGetSizeKey(row.size))
      return false;
    all.push_back(&other);
  }
  if (row.size < kSmaller * usual) return all.size() > 1;
  const auto mayBeTitle = [usual](const Row* each) {
    return vnkGetSizeKey(each->size) > vnkGetSizeKey(kLargest * usual) || each->base - each->inner < kFar * each->size;
  };
  std::set<istr> said;  // some fonts take small capitals for letters of either kind
  for (const Row* each : all) said.insert(istrLower(each->letters));
  return all.size() > others.size() && said.size() > 1 && said.size() < all.size() &&
         std::ranges::none_of(all, mayBeTitle);
}

// Running heads name their chapter or section: in smaller letters than its title on a page around, or further down on
// their own one, where others have theirs, too.
bool repeatsTitle(const Facts& own, const std::vector<const Facts*>& others) {
  if (own.margins.empty() || !own.margins.front().apart) return false;
  const Row& row = own.margins.front();
  const auto isIn = [](const std::vector<Row>& rows, const Row& head) {
    const auto isTitle = [&head](const Row& other) {
      return vnkGetSizeKey(other.size) > vnkGetSizeKey(head.size) && wordsOf(other.text) == wordsOf(head.text);
    };
    return std::ranges::any_of(rows, isTitle);
  };
  const auto hasHeadThere = [&](const Facts* page) {
    if (page->margins.empty()) return false;
    const Row& head = page->margins.front();
    return head.apart && vnkIsNear(head.base, row.base) && vnkGetSizeKey(head.size) == vnkGetSizeKey(row.size) &&
           head.text != row.text && isIn(page->heads, head);
  };
  return std::ranges::any_of(others, [&](const Facts* page) { return isIn(page->margins, row); }) ||
         (!row.full && std::ranges::any_of(others, hasHeadThere));
}

// "44 else" and "75 else" in a program: such numbers don't count pages.
bool areNumberedLines(const Row& one, const Row& other, int pages) {
  return one.text != other.text && mayBeNumberedLine(one) && mayBeNumberedLine(other) &&
         !countsOn(one.text, other.text, pages);
}

// What stands at the same place of several pages. "Version 2" and "Version 3" at the head of their pages, but not what
// stands there each time.
Running findRepeated(const std::vector<const Facts*>& facts, double usual) {
  const auto isTitle = [usual](const Row& row) { return row.size > kLargest * usual; };
  Running running;
  for (std::size_t i = 0; i < facts.size(); ++i) {
    const std::vector<Row>& margins = facts[i]->margins;
    for (std::size_t at = 0; at < margins.size(); ++at) {
      const Row& row = margins[at];
      const auto isOn = [&](std::size_t page) {
        return std::ranges::any_of(facts[page]->margins, [&](const Row& other) {
          return vnkIsNear(other.base, row.base) && other.letters == row.letters && !isOtherSection(row, other) &&
                 !areNumberedLines(other, row, static_cast<int>(i - page)) &&
                 (row.text == other.text || row.parts.size() > 1 || !isTitle(row));
        });
      };
      const bool again = std::ranges::any_of(std::views::iota(std::size_t{0}, i), isOn);
      const bool ends = at + 1 == margins.size() && at >= kMarginRows;  // no title does
      if (again && !namesChapter(row.text) && vnkGetCaptionLabel(row.text) == 0 &&
          (ends || !isNumberedTitle(facts, i, row, usual)) &&
          (!isTitle(row) || (standsOnEach(facts, i, row) && (at != 1 || standsOnEach(facts, i, margins[0])))))
        running.push_back({row.base, row.size});
    }
  }
  return running;
}

}  // namespace

VNKRunningHeads vnkFindRunning(const VNKPage& page, int index, const VNKPageFacts& own, const VNKPagesAround& around) {
  const Rect crop = vnkPageGetShownSheet(page);
  const auto& [facts, others, usual] = around;
  Running running = findRepeated(facts, usual);
  Running high;
  const double middle = (crop.top + crop.bottom) / 2;
  addRows(own.heads, others, &Facts::heads, middle, high);
  addRows(own.feet, others, &Facts::feet, middle, high);
  running.insert(running.end(), high.begin(), high.end());
  dropLastLines(facts, usual, middle, running);
  findChangingHeads(facts, usual, running);
  for (const Row& row : own.margins)
    if (row.closes && row.size < kLargest * usual) running.push_back({row.base, row.size});
  if (isFoot(own, index, usual, crop)) running.push_back({own.margins.back().base, own.margins.back().size});
  // A page with a title may be the only one that has its number there.
  const auto before = std::ranges::mismatch(facts, others).in1 - facts.begin();
  for (std::ptrdiff_t i = 0; i < std::ssize(facts); ++i) {
    const Facts& each = *facts[static_cast<std::size_t>(i)];
    if (i != before && isFoot(each, index + static_cast<int>(i - before), usual, crop) &&
        isNumber(each.margins.back().text))
      running.push_back({each.margins.back().base, each.margins.back().size});
  }
  for (std::size_t i = 0; i < facts.size(); ++i)
    for (const Row& row : facts[i]->margins)
      if (numbersPage(facts, i, row)) running.push_back({row.base, row.size});
  dropAmongText(others, own, running);
  dropOwnText(others, own, usual, running);
  dropEmptyLines(own.heads, 1, running);
  dropEmptyLines(own.feet, -1, running);
  dropWithinText(facts, own, usual, running);
  dropRest(own.heads, high, running);
  dropRest(own.feet, high, running);
  dropSeries(own, others, usual, running);
  dropBelowTitle(own, usual, middle, running);
  if (crop.width() > crop.height()) dropGrowing(own, others, usual, running);
  if (isHeadAboveAll(own, others, usual, crop) || repeatsTitle(own, others))
    running.push_back({own.margins.front().base, own.margins.front().size});
  dropTableRows(around, own, &Facts::heads, page, running);
  dropTableRows(around, own, &Facts::feet, page, running);
  std::erase_if(running, [&crop](const VNKSurroundings::Running& head) { return isInner(crop, head.base); });
  dropBelowText(own, middle, running);
  addRowsBelowRule(own, usual, crop, running);
  addRowsOverLine(own.heads, others, &Facts::heads, running);
  addRowsOverLine(own.feet, others, &Facts::feet, running);
  // The first page has its letterhead for itself.
  if (const std::size_t rows = index > 0 ? countLetterhead(around) : 0; rows > kMarginRows)
    for (std::size_t i = 0; i < rows; ++i)
      for (Running* all : {&running, &high}) all->push_back({own.letterhead[i].base, own.letterhead[i].size});
  if (index > 0 && isHeadOfFew(own, index, others, usual, crop))
    running.push_back({own.margins.front().base, own.margins.front().size});
  for (const Row& row : own.feet)
    if (row.base < middle && countsWithOthers(around, row)) running.push_back({row.base, row.size});
  // Among its text a page may have a line where others have their heads.
  VNKRunningHeads heads{running, {}};
  std::ranges::copy_if(running, std::back_inserter(heads.own), [&](const VNKSurroundings::Running& head) {
    const auto isThere = [&head](const auto& row) { return vnkIsNear(row.base, head.base); };
    return std::ranges::any_of(own.margins, isThere) || std::ranges::any_of(high, isThere);
  });
  return heads;
}
