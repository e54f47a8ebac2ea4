#include "corvan2/page/sheet/pagefacts.h"

#include <algorithm>
#include <cmath>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/pagetags.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/lines/linefacts.h"
#include "corvan2/page/lines/storedgalleys.h"
#include "corvan2/page/tree/linereach.h"
#include "corvan2/page/tree/pagetree.h"
#include "dkd/document/dkpage.h"
#include "dkd/font/dkfont.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvisquery.h"
#include "global/ichartype.h"

namespace {

using Row = VNKMarginRow;
using Facts = VNKPageFacts;

constexpr std::size_t kMostRows = 8;  // of letterheads, where another page says the same in all of them
constexpr double kFull = 0.8;         // of the widest line

// Old numerals of some fonts have private codes, which tell nothing.
bool isUnreadNumber(istrview text) {
  constexpr std::size_t kMostDigits = 4;
  return text.size() <= kMostDigits && std::ranges::all_of(text, [](ichar c) { return c >= 0xE000 && c < 0xF900; });
}

// Nor with blanks and tabs: what is one line on a page may be two beside each other on the next.
istr withoutNumbers(istr text) {
  std::erase_if(text, [](ichar c) { return (c >= u'0' && c <= u'9') || c == u' ' || c == u'\t'; });
  const bool roman = text.find_first_not_of(u"ivxlc") == istr::npos;
  return roman || isUnreadNumber(text) ? istr() : text;
}

// Forms also as a whole.
std::vector<VNKSurroundings::Drawn> findDrawn(DKPage* page) {
  constexpr std::size_t kMost = 300;  // a page with more is a drawing
  std::vector<VNKSurroundings::Drawn> drawn;
  const DKGroup* root = dkPageGetContent(page)->root;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    Rect box;
    const bool form = dkVisIsForm(each);
    if (form ? vnkGetFormBox(page, each, box) : vnkGetDrawnBox(page, each, box))
      drawn.push_back({box, vnkVisualGetBytes(each)});
    if (drawn.size() > kMost) return {};
  }
  return drawn;
}

// A bar over the whole width, not a picture that covers half of the page, nor the lowest strip of one.
double findFoot(const Rect& page, const std::vector<VNKSurroundings::Drawn>& drawn) {
  constexpr double kWide = 0.9, kHighest = 0.15;  // of the page
  const double highest = page.bottom + kHighest * page.height();
  double foot = -1e9;
  bool isImage = false;
  for (const auto& [box, bytes] : drawn)
    if (box.bottom < page.bottom + 1 && box.width() > kWide * page.width() && box.top < highest && box.top > foot)
      foot = box.top, isImage = bytes > 0;
  const auto goesOn = [&](const VNKSurroundings::Drawn& above) {
    return vnkIsNear(above.box.bottom, foot) && above.box.width() > kWide * page.width() && above.box.top > highest;
  };
  return isImage && std::ranges::any_of(drawn, goesOn) ? -1e9 : foot;
}

// Whether a sentence runs over from one line into the next, also in a card or a cell.
bool runsOver(const VNKLine& above, const VNKLine& next) {
  constexpr double kNarrowest = 5;  // ems; of single words below each other any may begin with a small letter
  return next.lower && !above.sentenceEnd && !above.tab && above.right - above.left > kNarrowest * above.size;
}

// The next line above in the same column, or as many as there are. Short lines and such with tabs may be rows of a
// table: those beside each other tell nothing.
std::size_t findAbove(const std::vector<const VNKLine*>& lines, std::size_t at) {
  constexpr std::size_t kMostBeside = 8;
  constexpr double kNarrowest = 12;  // ems
  const auto isText = [](const VNKLine& line) { return !line.tab && line.right - line.left > kNarrowest * line.size; };
  const VNKLine& line = *lines[at];
  for (std::size_t i = at; i-- > 0 && at - i <= kMostBeside;)
    if (lines[i]->left < line.right && line.left < lines[i]->right)
      return i + 1 == at || (isText(line) && isText(*lines[i])) || runsOver(*lines[i], line) ? i : lines.size();
  return lines.size();
}

// Whether a line stands behind a few words of the same row, such as the years beside jobs: how far the next one is
// tells nothing of the lines of a paragraph.
bool isInRow(const std::vector<const VNKLine*>& lines, std::size_t at) {
  constexpr double kShort = 12;  // ems
  const VNKLine& line = *lines[at];
  const auto names = [&](const VNKLine& other) {
    return !other.countsLines && other.right < line.left && other.right - other.left < kShort * other.size;
  };
  for (std::size_t i = at; i-- > 0 && lines[i]->base - line.base < kVNKAligned * line.size;)
    if (names(*lines[i])) return true;
  for (std::size_t i = at + 1; i < lines.size() && line.base - lines[i]->base < kVNKAligned * line.size; ++i)
    if (names(*lines[i])) return true;
  return false;
}

// Whether the last line of a page runs below several columns, with white or a rule above it. Newsletters have one
// there, even those of a single page.
bool closesColumns(const VNKPage& page, const std::vector<const VNKLine*>& lines, const Row& row) {
  constexpr std::ptrdiff_t kFewest = 6,
                           kOneCrosses = 8;  // lines that begin in a column, for each that runs over its edge
  constexpr double kInside = 5;              // ems from both ends of the line
  constexpr double kFoot = 0.2;              // of the page
  const VNKLine& last = *lines.back();
  const Rect crop = vnkPageGetSheet(page, last.turn);
  if (last.base > crop.bottom + kFoot * crop.height()) return false;
  if (std::ssize(lines) < 2 * kFewest || lines[lines.size() - 2]->base - last.base < kVNKNear) return false;
  const auto isRule = [&](const Rect& rule) {
    return rule.bottom > last.base && rule.top < row.inner && rule.left < last.right && rule.right > last.left;
  };
  if (!row.apart && std::ranges::none_of(vnkPageFindObstacles(page, last.turn).rules, isRule)) return false;
  std::vector<double> begins, ends;
  for (const VNKLine* line : lines) begins.push_back(line->left), ends.push_back(line->right);
  std::ranges::sort(begins);
  std::ranges::sort(ends);
  const auto countBelow = [](const std::vector<double>& edges, double at) {
    return std::ranges::lower_bound(edges, at) - edges.begin();
  };
  return std::ranges::any_of(begins, [&](double at) {
    if (at < last.left + kInside * last.size || at > last.right - kInside * last.size) return false;
    const std::ptrdiff_t left = countBelow(begins, at - kVNKSamePlace), before = countBelow(ends, at - kVNKSamePlace),
                         begin = countBelow(begins, at + kVNKSamePlace) - left,
                         cross = left - before - 1;  // without the last line
    return begin >= kFewest && before >= kFewest && cross * kOneCrosses <= begin;
  });
}

// 0 for anything else.
int numberOf(istrview text) {
  constexpr std::size_t kMostDigits = 5;  // some journals count their pages through the year
  int number = 0;
  for (const ichar c : text) {
    if (c < u'0' || c > u'9' || text.size() > kMostDigits) return 0;
    number = 10 * number + (c - u'0');
  }
  return number;
}

double findLeft(const std::vector<const VNKLine*>& lines) {
  std::map<int, double> widths;  // by place in points
  for (const VNKLine* line : lines) widths[static_cast<int>(std::lround(line->left))] += line->right - line->left;
  const auto most = std::ranges::max_element(widths, {}, [](const auto& each) { return each.second; });
  return most == widths.end() ? 0 : most->first;
}

// Rows of tables say the same on many pages: they don't count. Nor does what is smaller than the text, as feet are.
std::vector<std::size_t> findSaid(const std::vector<Row>& rows, double size) {
  constexpr double kSmall = 0.93;
  constexpr std::size_t kShortest = 8;  // letters
  std::vector<std::size_t> said;
  for (const Row& row : rows)
    if (row.parts.size() == 1 && row.letters.size() >= kShortest && row.size > kSmall * size)
      said.push_back(std::hash<istrview>()(row.letters));
  std::ranges::sort(said);
  return said;
}

}  // namespace

double vnkFactsGetSize(const std::vector<const VNKPageFacts*>& pages) {
  std::map<int, double> widths;
  for (const Facts* page : pages)
    for (const auto& [size, width] : page->widths) widths[size] += width;
  const auto less = [](const auto& a, const auto& b) { return a.second < b.second; };
  const auto most = std::max_element(widths.begin(), widths.end(), less);
  return most == widths.end() ? 0 : most->first / 4.0;
}

bool vnkSayTheSame(const std::vector<std::size_t>& one, const std::vector<std::size_t>& other) {
  constexpr std::size_t kFewest = 3;  // lines; running heads are less
  std::vector<std::size_t> same;
  std::ranges::set_intersection(one, other, std::back_inserter(same));
  return same.size() >= kFewest && 2 * same.size() >= std::min(one.size(), other.size());
}

// Whether a line goes on with the text of the one above it, as far as tags tell.
static bool mayGoOn(const VNKPage& page, const VNKPageTags& tags, const VNKLine& above, const VNKLine& line) {
  const auto own = tags.find(page.words[above.words.back()].text),
             next = tags.find(page.words[line.words.front()].text);
  if (tags.empty()) return true;
  return own != tags.end() && next != tags.end() && own->second.back() == next->second.back();
}

// How far a line stands below the one above it. `edge`: where the widest line ends; `tags`: of a browser.
static void takeDistance(const VNKPage& page, const VNKPageTags& tags, const std::vector<const VNKLine*>& lines,
                         std::size_t at, double edge, VNKPageFacts& facts) {
  constexpr double kParted = 1.3;  // times the distance of a paragraph's lines
  constexpr int kSure = 4, kHardlySure = 2;
  const std::size_t above = findAbove(lines, at);
  if (above >= lines.size() || vnkGetSizeKey(lines[above]->size) != vnkGetSizeKey(lines[at]->size)) return;
  const VNKLine &line = *lines[at], &other = *lines[above];
  const std::size_t before = findAbove(lines, above);
  const bool parted = other.sentenceEnd && !line.lower && before < lines.size() &&
                      other.base - line.base > kParted * (lines[before]->base - other.base);
  if (!parted && !line.label)  // the first word of the next paragraph or item tells nothing
    facts.extents[above].next = static_cast<float>(other.right + other.blank + line.firstWord);
  // Rows are as high as their cells; but what goes on in cards beside each other stands in rows, too.
  if (other.place != line.place || (!runsOver(other, line) && isInRow(lines, above) && isInRow(lines, at))) return;
  if (!mayGoOn(page, tags, other, line)) return;
  // What lies between the lines of a paragraph tells more than what lies between items of a list. Between sentences it
  // may be that of two paragraphs: where none has two lines, one of them is the widest.
  const bool isFull = other.right + other.blank + line.firstWord > edge;
  const int sure = other.sentenceEnd && !line.lower ? kHardlySure : kSure;
  facts.leadings[vnkGetSizeKey(line.size)][static_cast<int>(std::lround((other.base - line.base) * 10))] +=
      isFull ? sure : 1;
}

// What rows tell about each other, from top to bottom. `widest`: a line.
static void compareRows(std::vector<Row>& rows, double widest) {
  for (Row& row : rows) {
    row.goesOn &= row.width > widest / 2;
    row.full = row.width > kFull * widest && row.parts.size() == 1;
  }
  for (std::size_t i = 0; i < rows.size(); ++i) {
    const bool head = i < kMarginRows && i + 1 < rows.size();
    const std::size_t inner = head ? i + 1 : i - 1;
    rows[i].inner = inner < rows.size() ? rows[inner].base : rows[i].base;
    rows[i].apart = rows.size() == 1 ||  // a blank page of a book has its running head
                    (inner < rows.size() && std::abs(rows[i].base - rows[inner].base) > kApart * rows[i].size);
    constexpr istrview kBlanks = u" \t";
    if (const istrview text = rows[i].text; text.find_first_of(kBlanks) != istrview::npos) {
      rows[i].first = numberOf(text.substr(0, text.find_first_of(kBlanks)));
      rows[i].last = numberOf(text.substr(text.find_last_of(kBlanks) + 1));
    }
    rows[i].ends = i > 0 && rows[i - 1].full && vnkGetSizeKey(rows[i - 1].size) == vnkGetSizeKey(rows[i].size) &&
                   rows[i - 1].base - rows[i].base < kApart * rows[i].size && !vnkHasDigit(rows[i].text);
  }
}

// Lines of upright text only: nothing else is set so often that it tells something.
VNKPageFacts vnkPageGetFacts(const VNKPage& page) {
  VNKPageFacts facts;
  facts.changeCount = page.page->changeCount;
  facts.wordCount = page.words.size();
  facts.lineCount = page.lines.size();
  facts.sheet = vnkPageGetShownSheet(page).width();
  facts.drawn = findDrawn(page.page);
  facts.foot = findFoot(page.page->cropBox, facts.drawn);
  std::vector<const VNKLine*> lines;
  for (const VNKLine& line : page.lines) {
    if (!vnkPageShowsUpright(page, line.turn) || vnkLineIsOverset(page, line) ||
        dkVisIsCutOff(page.page, page.words[line.words.front()].text))
      continue;
    if (line.base > facts.foot)
      lines.push_back(&line);
    else
      facts.onFoot += vnkLineText(page, line) + u'\t';
  }
  std::stable_sort(lines.begin(), lines.end(), [](auto* a, auto* b) { return a->base > b->base; });
  const VNKPageTags tags = vnkDocIsFromBrowser(page.page->doc) ? vnkPageReadTags(page.page) : VNKPageTags();
  std::vector<Row> rows;
  double widest = 0, edge = 0;
  for (const VNKLine* line : lines) edge = std::max(edge, line->right);
  for (const VNKLine* line : lines) {
    facts.widths[vnkGetSizeKey(line->size)] += line->right - line->left;
    facts.extents.push_back({static_cast<float>(line->left), static_cast<float>(line->right - line->hang), 0,
                             line->fixed, line->font->baseFont(), static_cast<float>(line->size),
                             static_cast<float>(line->base)});
    const istr text = vnkLineText(page, *line), letters = withoutNumbers(text);
    if (!rows.empty() && rows.back().base - line->base < kVNKNear)
      rows.back().letters += letters, rows.back().text += text;
    else
      rows.push_back(
          {.base = line->base, .bottom = line->bottom, .letters = letters, .text = text, .left = line->left});
    for (std::size_t at = 0; at <= text.size();) {
      const std::size_t end = std::min(text.find(u'\t', at), text.size());
      const istr piece = text.substr(at, end - at);
      if (istr part = withoutNumbers(piece); !part.empty()) rows.back().parts.push_back(part);
      if (const int number = numberOf(piece)) rows.back().number = number;
      at = end + 1;
    }
    rows.back().size = std::max(rows.back().size, line->size);
    if (const auto reach = vnkFontGetReach(line->font))
      rows.back().down = std::max(rows.back().down, reach->down * line->size);
    rows.back().width = std::max(rows.back().width, line->right - line->left);
    rows.back().goesOn = !line->sentenceEnd;
    widest = std::max(widest, rows.back().width);
    takeDistance(page, tags, lines, facts.extents.size() - 1, edge, facts);
  }
  facts.words = std::make_shared<VNKPageWords>(vnkPageReadWords(page, lines));
  facts.left = findLeft(lines);
  const auto most = std::ranges::max_element(facts.widths, {}, [](const auto& each) { return each.second; });
  facts.said = findSaid(rows, most == facts.widths.end() ? 0 : most->first / 4.0);
  compareRows(rows, widest);
  if (!rows.empty()) rows.back().closes = closesColumns(page, lines, rows.back());
  for (std::size_t i = 0; i < std::min(rows.size(), kMostRows); ++i) {
    facts.heads.push_back(rows[i]);
    facts.feet.push_back(rows[rows.size() - 1 - i]);
  }
  constexpr std::size_t kMostOfLetterhead = 16;  // with the heads of a table
  facts.letterhead.assign(rows.begin(),
                          rows.begin() + static_cast<std::ptrdiff_t>(std::min(rows.size(), kMostOfLetterhead)));
  for (std::size_t i = 0; i < rows.size(); ++i)
    if (i < kMarginRows || i + kMarginRows >= rows.size()) facts.margins.push_back(std::move(rows[i]));
  return facts;
}
