// What people see as a heading: a short paragraph by itself, larger or bolder than the text of the document, in letters
// that set hardly anything else. Letters of one look have one rank, larger ones the higher one. Where a look serves
// several ranks their numbers tell them apart: "2.1.1" stands below "2.1".
#include "corvan2/page/headings.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/readpage.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>
#include <unordered_map>

#include "corvan2/page/basics/labels.h"
#include "corvan2/page/basics/pagetags.h"
#include "corvan2/page/basics/vnkpage.h"
#include "dkd/document/dkpage.h"
#include "dkd/document/dktag.h"
#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontnames.h"
#include "dkd/form/dkbookmark.h"
#include "dkd/layout/dklists.h"
#include "dkd/object/dknames.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"
#include "global/vnkprogress.h"

namespace {

constexpr std::size_t kFewestLetters = 3, kMostLetters = 250;
constexpr std::uint32_t kMostLines = 5;
constexpr int kSameSize = 2;             // quarters of points, to which sizes are rounded
constexpr double kLarger = 1.06;         // times the size of the text
constexpr double kMuchLarger = 1.3;      // times that size; a term may be a little larger, too
constexpr double kSmaller = 0.85;        // times that size, for headings with a number
constexpr double kOwnLook = 0.6;         // of its letters, that a look sets in headings
constexpr std::size_t kTitlePage = 300;  // letters of running text; with less a page shows a title
constexpr int kTitleDepth = -1;          // of what stands alone on a page, above its chapters
constexpr int kFewLeaders = 2;           // lines that dots lead through; more are a table of contents
constexpr std::size_t kEntryText = 60;   // letters behind an entry of contents: the rest of it, and page numbers
constexpr int kLabel = 4;                // times that something comes again which is no heading: "Note", "Caution"
constexpr double kNextLine = 1.5;        // ems within a title
constexpr double kFewWords = 0.1;        // of a document: with less beside it, program text is its text
constexpr double kMuchText = 0.3;        // of a document: so much outside its tables tells more than they do
constexpr std::size_t kFewestInitials = 4;

struct Look {
  int size;  ///< in quarters of points
  bool bold, slanted;
  std::string font, face;  ///< as dkFontNameKey and dkFontFaceKey give them
  auto operator<=>(const Look&) const = default;
};

struct Para {
  int page = 0;
  std::size_t look = 0;
  istr title{};                          ///< only of what could be a heading
  std::vector<Point> starts{};           ///< of its lines, in page space
  Rect box{};                            ///< in page space
  double size = 0, first = 0, last = 0;  ///< baselines, upright
  std::size_t letters = 0;
  bool apart = false;  ///< white space parts it from what is above
  bool fixed = false, cell = false;
  enum { None, Entry, Title } contents = None;  ///< of a table of contents
  int tag = 0;                                  ///< its rank by the author's program
  VNKHeadingNumber number{};
};

// The lines of a paragraph on one; words that were parted are whole.
istr titleOf(const VNKPage& page, const VNKGalley& galley, const VNKPara& para) {
  istr text;
  for (std::uint32_t i = para.first; i < para.end; ++i) {
    const VNKLine& line = page.lines[galley.lines[i]];
    const bool parted = i > para.first && page.lines[galley.lines[i - 1]].hyphen && line.lower;
    if (parted) text.pop_back();
    if (i > para.first && !parted) text += u' ';
    for (const ichar c : vnkLineText(page, line)) text += vnkIsSpace(char32_t{c}) ? u' ' : c;
  }
  return text;
}

// How titles compare: letters and digits in lower case, without the number before them.
istr bare(istrview title) {
  istr text;
  const std::size_t number = vnkGetHeadingNumber(title).end;
  for (const ichar c : title.substr(number < title.size() ? number : 0))
    if (vnkIsAlnum(char32_t{c})) text += vnkToLower(c);
  return text;
}

// "A", above the entries of an index that begin so.
bool isInitial(istrview title) {
  return title.size() == 1 && vnkIsAlpha(char32_t{title[0]}) && !vnkIsLower(char32_t{title[0]});
}

// A line of a table of contents. Lines of forms lead to nothing but the place to write on, and so may their dots; a
// column of numbers is a text by itself.
bool leadsToNumber(const VNKPage& page, const VNKLine& line) {
  const istrview last = vnkWordText(page, page.words[line.words.back()]);
  if (last.empty()) return false;
  if (line.endsAtEdge && vnkIsDigit(last.back())) return true;
  if (!line.leader || last.back() == u'_') return false;
  return last.back() != u'.' || std::ranges::any_of(page.lines, [&](const VNKLine& other) {
           return other.left >= line.right && vnkIsNear(other.base, line.base) && !other.words.empty() &&
                  vnkIsAlnum(char32_t{vnkWordText(page, page.words[other.words.front()])[0]});
         });
}

// Ranks that a tagged document gives to its texts.
class Tags {
 public:
  explicit Tags(DKPage* page) : doc_(page->doc), tags_(vnkPageReadTags(page)) {}

  int RankOf(const DKText* text) const {
    const auto found = tags_.find(text);
    if (found == tags_.end()) return 0;
    for (std::size_t i = found->second.size(); i-- > 0;)
      if (const int rank = rankOf(found->second[i])) return rank;
    return 0;
  }

 private:
  int rankOf(const DKDict* element) const {
    static const DKName kNames[] = {dkNameCreate("H1"), dkNameCreate("H2"), dkNameCreate("H3"),
                                    dkNameCreate("H4"), dkNameCreate("H5"), dkNameCreate("H6")};
    const auto [known, isNew] = ranks_.try_emplace(element, 0);
    for (int i = 0; isNew && i < 6 && !known->second; ++i)
      if (dkTagFindAncestor(doc_, element, kNames[i])) known->second = i + 1;
    return known->second;
  }

  DKDoc* doc_;
  const VNKPageTags tags_;
  mutable std::unordered_map<const DKDict*, int> ranks_;
};

}  // namespace

struct VNKHeadingFinder::Data {
  std::vector<Look> looks;
  std::map<Look, std::size_t> known;
  std::vector<Para> paras;  ///< in reading order
};

VNKHeadingFinder::VNKHeadingFinder() : data_(std::make_unique<Data>()) {}
VNKHeadingFinder::~VNKHeadingFinder() = default;

void VNKHeadingFinder::Add(const VNKPage& page, int index) {
  Data& data = *data_;
  const Tags tags(page.page);
  const auto before = static_cast<std::ptrdiff_t>(data.paras.size());
  std::vector<std::size_t> leaders;
  for (const VNKGalley& galley : page.galleys) {
    if (galley.running) continue;
    const VNKLine* above = nullptr;
    for (const VNKPara& each : galley.paras) {
      const VNKLine& head = page.lines[galley.lines[each.first]];
      const std::string font = head.font ? head.font->wish().name : std::string();
      const Look own{static_cast<int>(std::lround(head.size * 4)), head.bold,
                     dkFontStyleIsItalic(dkFontGetStyleCode(font)), dkFontNameKey(font), dkFontFaceKey(font)};
      const auto [look, fresh] = data.known.try_emplace(own, data.looks.size());
      if (fresh) data.looks.push_back(own);
      Para& para = data.paras.emplace_back();
      para.page = index;
      para.look = look->second;
      para.title = titleOf(page, galley, each);
      para.letters = para.title.size();
      para.size = head.size;
      para.first = head.base;
      para.last = page.lines[galley.lines[each.end - 1]].base;
      para.apart = !above || above->base - head.base > 1.3 * head.size;
      para.fixed = head.fixed;
      para.cell = galley.cell;
      para.tag = tags.RankOf(page.words[head.words.front()].text);
      above = &page.lines[galley.lines[each.end - 1]];
      for (std::uint32_t i = each.first; i < each.end; ++i)
        if (leadsToNumber(page, page.lines[galley.lines[i]])) {
          leaders.push_back(data.paras.size() - 1);
          break;
        }
      const auto words = static_cast<std::size_t>(std::count(para.title.begin(), para.title.end(), u' ')) + 1;
      const bool able = (para.letters >= kFewestLetters || isInitial(para.title)) && para.letters <= kMostLetters &&
                        words <= mostWords && !head.endsAtEdge && each.end - each.first <= kMostLines &&
                        vnkGetCaptionLabel(para.title) == 0 && vnkHasLetter(para.title);
      if (!able) {
        para.title.clear();
        continue;
      }
      if (!isInitial(para.title)) para.number = vnkGetHeadingNumber(para.title);
      const DKMatrix& turn = page.turns[galley.turn];
      for (std::uint32_t i = each.first; i < each.end; ++i) {
        const VNKLine& line = page.lines[galley.lines[i]];
        para.starts.push_back(dkPointTransform({line.left, line.base}, turn));
        const Rect box = dkRectTransform({line.top, line.left, line.bottom, line.right}, turn);
        para.box = i == each.first ? box : rectUnion(para.box, box);
      }
    }
  }
  if (leaders.size() <= kFewLeaders) return;
  for (std::size_t i = leaders.front(); i <= leaders.back(); ++i) data.paras[i].contents = Para::Entry;
  for (auto para = data.paras.begin() + before; para->contents == Para::None; ++para) para->contents = Para::Title;
}

namespace {

class Ranker {
 public:
  Ranker(const std::vector<Look>& looks, const std::vector<Para>& paras) : looks_(looks), paras_(paras) {}

  VNKHeadings Run(DKDoc* doc, const VNKHeadingSources& sources) {
    pages_ = dkDocGetPageCount(doc);
    const bool tagged = std::any_of(paras_.begin(), paras_.end(), [](const Para& para) { return para.tag > 0; });
    if (sources.tags && tagged) {
      for (std::size_t i = 0; i < paras_.size(); ++i)
        if (paras_[i].tag && !paras_[i].title.empty()) found_.push_back({i, i + 1, paras_[i].tag});
    } else if (std::ranges::any_of(paras_, [](const Para& para) { return para.contents == Para::None; })) {
      findBody();
      findOutline(doc, sources.outline);
      findHeadings();
      dropBylines();
      join();
      dropEntries();
      findInitials();
      dropRepeated();
      rank();
    }
    return collect(sources);
  }

 private:
  struct Found {
    std::size_t first, end;  ///< paragraphs
    int rank = 0;
  };
  const Para& last(const Found& each) const { return paras_[each.end - 1]; }  // whose look counts

  // ---- What the text of the document looks like

  void findBody() {
    letters_.assign(looks_.size(), 0);
    for (const Para& para : paras_)
      if (para.contents == Para::None) letters_[para.look] += para.letters;
    // The text between long listings is set larger than these, and so may the text around a table be.
    std::map<int, std::size_t> sizes, words, open;
    std::size_t all = 0, allWords = 0, allOpen = 0;
    for (const Para& para : paras_) {
      if (para.contents != Para::None) continue;
      sizes[looks_[para.look].size] += para.letters;
      all += para.letters;
      if (para.fixed) continue;
      words[looks_[para.look].size] += para.letters;
      allWords += para.letters;
      if (para.cell) continue;
      open[looks_[para.look].size] += para.letters;
      allOpen += para.letters;
    }
    if (static_cast<double>(allWords) > kFewWords * static_cast<double>(all)) sizes = std::move(words);
    const auto less = [](const auto& a, const auto& b) { return a.second < b.second; };
    size_ = std::max_element(sizes.begin(), sizes.end(), less)->first;
    if (allOpen > kTitlePage && static_cast<double>(allOpen) > kMuchText * static_cast<double>(all))
      size_ = std::max(size_, std::max_element(open.begin(), open.end(), less)->first);
    std::size_t most = 0;
    for (std::size_t i = 0; i < looks_.size(); ++i)
      if (looks_[i].size == size_ && letters_[i] > most) most = letters_[i], body_ = i;
    for (const Para& para : paras_) {
      allText_[para.page] += para.letters;
      if (std::abs(looks_[para.look].size - size_) <= kSameSize) text_[para.page] += para.letters;
    }
    // Without running text nothing is a title page: slides.
    begin_ = 0;
    while (begin_ < pages_ && text_[begin_] < kTitlePage) ++begin_;
    if (begin_ == pages_) begin_ = 0;
  }

  void findOutline(DKDoc* doc, bool wanted) {
    if (!wanted) return;
    std::map<int, std::vector<std::pair<istr, int>>> entries;  // by page
    for (const DKBookmark& bookmark : dkDocGetBookmarks(doc)) {
      const DKLink link = dkBookmarkGetLink(doc, bookmark.item);
      if (link.kind == DKLink::Place) entries[link.dest.page].emplace_back(bare(bookmark.title), bookmark.level + 1);
    }
    for (std::size_t i = 0; i < paras_.size(); ++i) {
      const auto there = entries.find(paras_[i].page);
      if (there == entries.end() || paras_[i].title.empty() || paras_[i].contents == Para::Entry) continue;
      const istr title = bare(paras_[i].title);
      const auto entry = std::find_if(there->second.begin(), there->second.end(),
                                      [&](const auto& each) { return !title.empty() && each.first == title; });
      if (entry == there->second.end()) continue;
      outline_[i] = entry->second;
      there->second.erase(entry);
    }
  }

  // ---- Which paragraphs are set apart from it

  // `known`: its look is that of headings, so that a name in lower case may be one, too.
  bool isSetApart(const Para& para, bool known) const {
    if (para.title.empty() || isInitial(para.title) || para.contents == Para::Entry || para.look == body_) return false;
    // An index looks like a table of contents, but comes last and counts.
    if (para.contents == Para::Title && para.page < pages_ / 2) return false;
    const Look &look = looks_[para.look], &body = looks_[body_];
    const bool larger = look.size > kLarger * size_;
    if ((para.fixed || isRunningText(para)) && para.number.end == 0) return false;
    const bool ends = istrview(u".,;:").find(para.title.back()) != istrview::npos;
    const bool lower = vnkIsLower(char32_t{para.title.front()}) && (!known || ends);
    if (larger) return para.number.end > 0 || (!para.cell && (!lower || look.size > kMuchLarger * size_));
    const bool numbered = para.number.end > 0;
    const bool stressed = (look.bold && !body.bold) ||
                          (para.number.depth > 1 && look.font != body.font && !para.fixed) || isOnlySlanted(para);
    return look.size > (numbered ? kSmaller * size_ : size_ - kSameSize) && stressed && para.apart && !para.cell &&
           !lower && !ends;
  }

  // Around long tables it may be larger than most of the document.
  static bool isRunningText(const Para& para) {
    const istrview first = istrview(para.title).substr(0, para.title.find(u' '));
    return (para.starts.size() > 1 && para.title.back() == u'.') || dkTLLabelGetKind(first) == DKTLList::Bullets;
  }

  // Slanted letters alone tell something only where a look is mostly that of headings.
  bool isOnlySlanted(const Para& para) const {
    const Look &look = looks_[para.look], &body = looks_[body_];
    return !para.fixed && para.number.end == 0 && look.bold == body.bold && look.slanted && !body.slanted &&
           look.size <= kLarger * size_;
  }

  // "II. BACKGROUND" and "3. PAYMENT": a number and capitals tell enough, also in the letters of the text.
  static bool isInCapitals(const Para& para) {
    const istrview number = istrview(para.title).substr(0, para.number.end);
    const istrview name = istrview(para.title).substr(number.size());
    return number.find(u'.') != istrview::npos && para.apart && !para.cell && !para.fixed &&
           para.contents == Para::None && name.size() >= kFewestLetters && vnkHasLetter(name) &&
           std::ranges::none_of(name, [](ichar c) { return vnkIsLower(char32_t{c}); });
  }

  void findHeadings() {
    std::vector<std::size_t> own(looks_.size()), count(looks_.size());
    for (const Para& para : paras_) {
      const bool apart = isSetApart(para, false);
      own[para.look] += apart ? para.letters : 0;
      count[para.look] += apart;
    }
    constexpr std::size_t kLeast = 3;  // that tell a look
    const bool capitals = std::ranges::count_if(paras_, isInCapitals) >= static_cast<std::ptrdiff_t>(kLeast);
    for (std::size_t i = 0; i < paras_.size(); ++i) {
      const Para& para = paras_[i];
      const auto share = static_cast<double>(own[para.look]) / static_cast<double>(letters_[para.look] + 1);
      const bool numbered = para.number.end > 0 && (looks_[para.look].size > kLarger * size_ || para.number.depth > 1);
      const bool known = share > kOwnLook && count[para.look] >= kLeast;
      const bool apart = isSetApart(para, known) && (known || !isOnlySlanted(para));
      if (outline_.contains(i) || (apart && (share > kOwnLook || numbered)) || (capitals && isInCapitals(para)))
        found_.push_back({i, i + 1});
    }
  }

  // Letters of one look that go through the alphabet, at the end of the document.
  void findInitials() {
    std::map<std::size_t, std::vector<std::size_t>> looks;
    for (std::size_t i = 0; i < paras_.size(); ++i) {
      const Para& para = paras_[i];
      if (!isInitial(para.title) || para.page < pages_ / 2 || para.look == body_) continue;
      std::vector<std::size_t>& alike = looks[para.look];
      if (alike.empty() || paras_[alike.back()].title < para.title) alike.push_back(i);
    }
    for (const auto& [look, initials] : looks)
      for (const std::size_t i : initials)
        if (initials.size() >= kFewestInitials) found_.push_back({i, i + 1});
    std::ranges::sort(found_, {}, &Found::first);
  }

  // "By Anna Berg", right below the title of what she wrote.
  void dropBylines() {
    const auto isByline = [](istrview title) {
      constexpr istrview kBy = u"By ";
      constexpr std::size_t kLongest = 60;
      if (!title.starts_with(kBy) || title.size() > kLongest) return false;
      for (std::size_t at = kBy.size() - 1; at != istr::npos;) {
        const std::size_t end = title.find(u' ', at + 1);
        const istrview word = title.substr(at + 1, end - at - 1);
        at = end;
        if (word.empty() || (vnkIsLower(char32_t{word[0]}) && word != u"and")) return false;
      }
      return true;
    };
    std::vector<Found> kept;
    for (const Found& each : found_) {
      const bool below = each.first > 0 && !paras_[each.first - 1].title.empty() &&
                         paras_[each.first - 1].page == paras_[each.first].page &&
                         looks_[paras_[each.first - 1].look].size > looks_[paras_[each.first].look].size;
      if (outline_.contains(each.first) || !below || !isByline(paras_[each.first].title)) kept.push_back(each);
    }
    found_ = std::move(kept);
  }

  // Titles that take several paragraphs, as they seem; what counts a chapter stands above its title.
  void join() {
    std::vector<Found> joined;
    for (const Found& each : found_) {
      if (!joined.empty() && joined.back().end == each.first && goesOn(joined.back(), paras_[each.first]))
        joined.back().end = each.end;
      else
        joined.push_back(each);
    }
    found_ = std::move(joined);
  }
  bool goesOn(const Found& above, const Para& next) const {
    const Para& para = last(above);
    if (para.page != next.page || next.number.end > 0) return false;
    if (para.number.chapter && para.number.end >= para.title.size()) return true;
    const Para& head = paras_[above.first];  // "CHAPTER", "ONE", and the title below them
    if (above.end - above.first == 2 && head.number.chapter && head.title.find(u' ') == istr::npos &&
        para.title.find(u' ') == istr::npos)
      return true;
    const Look &own = looks_[para.look], &below = looks_[next.look];
    return std::abs(own.size - below.size) <= kSameSize && own.font == below.font && para.last > next.first &&
           para.last - next.first < kNextLine * next.size;
  }

  // A table of contents whose numbers stand apart looks like headings without any text. Each comes again where it
  // leads.
  void dropEntries() {
    std::multimap<istr, std::size_t> numbers;
    const auto titleOfAll = [this](const Found& each) {
      istr title = paras_[each.first].title;
      for (std::size_t i = each.first + 1; i < each.end; ++i) title += u' ' + paras_[i].title;
      return title;
    };
    const auto labelOf = [this](const Found& each) {
      const Para& head = paras_[each.first];
      istr label = head.title.substr(0, std::min(head.number.end, head.title.size()));
      // Its number stands below "CHAPTER".
      if (head.number.chapter && label == head.title && each.first + 1 < each.end)
        label += u' ' + paras_[each.first + 1].title;
      return label;
    };
    for (std::size_t i = 0; i < found_.size(); ++i)
      if (istr label = labelOf(found_[i]); !label.empty()) numbers.emplace(std::move(label), i);
    const auto isEntry = [&](std::size_t i) {
      std::size_t text = 0;
      for (std::size_t para = found_[i].end; i + 1 < found_.size() && para < found_[i + 1].first; ++para)
        text += paras_[para].letters;
      if (text > kEntryText) return false;
      const auto [begin, end] = numbers.equal_range(labelOf(found_[i]));
      return std::any_of(begin, end, [&](const auto& other) {
        return other.second > i && titleOfAll(found_[other.second]).starts_with(titleOfAll(found_[i]));
      });
    };
    std::vector<Found> kept;
    for (std::size_t i = 0; i < found_.size(); ++i)
      if (!isEntry(i)) kept.push_back(found_[i]);
    found_ = std::move(kept);
  }

  void dropRepeated() {
    std::map<istr, int> times;
    for (const Found& each : found_)
      if (isLabel(last(each))) ++times[last(each).title];
    std::erase_if(found_, [&](const Found& each) {
      return !outline_.contains(each.first) && isLabel(last(each)) && times[last(each).title] >= kLabel;
    });
  }
  static bool isLabel(const Para& para) {
    return para.number.end == 0 && std::count(para.title.begin(), para.title.end(), u' ') < 2;
  }

  // Behind the last heading with a number stand an index and its like, in letters of any size. 0 where most headings
  // have none.
  std::size_t endOfChapters() const {
    std::size_t end = 0, numbered = 0;
    for (std::size_t i = 0; i < found_.size(); ++i)
      if (paras_[found_[i].first].number.depth) end = i + 1, ++numbered;
    return 2 * numbered > end ? end : 0;
  }

  // Whether what is as large as a title stands together on its page. Headings of chapters have text between them, and
  // look like each other: an amount that is due and a button below it don't.
  bool isOneTitle(int page, int size) const {
    std::map<std::size_t, std::size_t> ends;  // of the last one, by looks
    for (const Found& each : found_) {
      const auto look = static_cast<std::size_t>(last(each).look);
      if (last(each).page != page || looks_[look].size != size || paras_[each.first].number.end > 0) continue;
      const auto [end, fresh] = ends.try_emplace(look, each.first);
      if (!fresh && each.first != end->second) return false;
      end->second = each.end;
    }
    return true;
  }

  // Names and dates right below the title of a paper are larger than its text, too, but look unlike its headings.
  Found findNames(const Found& title) const {
    Found names{title.end, title.end};
    std::set<std::size_t> looks;
    for (const Found& each : found_) {
      const Para& para = last(each);
      const Look& look = looks_[para.look];
      if (each.first != names.end || look.bold || look.slanted || para.number.end > 0) continue;
      names.end = each.end;
      looks.insert(para.look);
    }
    const bool others = std::ranges::any_of(found_, [&](const Found& each) {
      return (each.first < names.first || each.end > names.end) && looks.contains(last(each).look);
    });
    return others ? Found{0, 0} : names;
  }

  // The title of the document stands above all and by itself: it has no rank. Whatever else is on a title page (names,
  // a date) has none either.
  void dropTitle() {
    const auto sizeOf = [this](const Found& each) { return looks_[last(each).look].size; };
    const auto isTitlePage = [this](int page) { return text_[page] < kTitlePage && allText_[page] < 2 * kTitlePage; };
    int before = -1;  // a title may stand on several pages
    while (found_.size() > 1 && (before < 0 || isTitlePage(last(found_.front()).page))) {
      const int page = last(found_.front()).page;
      if (page == before) break;
      before = page;
      int largest = 0;
      for (const Found& each : found_)
        if (last(each).page == page) largest = std::max(largest, sizeOf(each));
      const std::size_t chapters = endOfChapters();
      const auto end = found_.begin() + static_cast<std::ptrdiff_t>(chapters ? chapters : found_.size());
      const bool again = std::any_of(found_.begin(), end, [&](const Found& each) {
        return last(each).page > page && sizeOf(each) >= largest - kSameSize;
      });
      const bool alone = !again && isOneTitle(page, largest);
      const auto isTitle = [&](const Found& each) {
        return last(each).page == page && sizeOf(each) == largest && alone && paras_[each.first].number.end == 0;
      };
      const auto title = std::ranges::find_if(found_, isTitle);
      const Found names = title == found_.end() ? Found{0, 0} : findNames(*title);
      std::erase_if(found_, [&](const Found& each) {
        const bool isName = each.first >= names.first && each.end <= names.end;
        return last(each).page == page && !outline_.contains(each.first) && (page < begin_ || isTitle(each) || isName);
      });
    }
    std::map<int, int> largestOn;
    for (const Found& each : found_) largestOn[last(each).page] = std::max(largestOn[last(each).page], sizeOf(each));
    std::erase_if(found_, [&](const Found& each) {
      const Para& para = last(each);
      return isTitlePage(para.page) && sizeOf(each) < largestOn[para.page] - kSameSize && para.number.end == 0 &&
             !outline_.contains(each.first);
    });
  }

  // ---- Ranks

  // Headings of one size. Their numbers count only where they tell more than the size: a chapter may look as its
  // sections do, and a title page as the chapters behind it.
  struct Class {
    int size;
    bool bold;
    std::map<int, int> depths;  ///< how often numbers have them
    int count = 0, depth = 0;   ///< that most have
    std::size_t first = 0;      ///< of found_
    std::map<int, int> ranks;   ///< by depth
  };

  Class& classOf(const Found& each) {
    const Look& look = looks_[last(each).look];
    const bool bold = look.bold || look.size > kLarger * size_;
    for (Class& known : classes_)
      if (std::abs(known.size - look.size) <= kSameSize && known.bold == bold) return known;
    const auto first = static_cast<std::size_t>(&each - found_.data());
    return classes_.emplace_back(Class{look.size, bold, {}, 0, 0, first, {}});
  }
  int depthOf(const Found& each, const Class& own) const {
    const Para& head = paras_[each.first];
    if (head.number.depth) return head.number.depth;
    const auto letters = allText_.find(head.page);
    const bool alone = letters->second < kTitlePage / 2;
    return own.depth == 1 && alone ? kTitleDepth : own.depth;
  }

  void rank() {
    dropTitle();
    for (const Found& each : found_) {
      Class& own = classOf(each);
      ++own.count;
      ++own.depths[paras_[each.first].number.depth];
    }
    for (Class& each : classes_)
      for (const auto& [depth, times] : each.depths)
        if (depth && 2 * times > each.count) each.depth = depth;
    for (const Found& each : found_) {
      Class& own = classOf(each);
      ++own.ranks[depthOf(each, own)];
    }
    for (Class& each : classes_)  // the only one of its kind is the title of the document
      if (each.ranks.contains(kTitleDepth) && each.ranks[kTitleDepth] < 2) each.ranks.erase(kTitleDepth);
    std::sort(classes_.begin(), classes_.end(),
              [](const Class& a, const Class& b) { return a.size != b.size ? a.size > b.size : a.bold > b.bold; });
    rankClasses();
    for (Found& each : found_) {
      Class& own = classOf(each);
      const auto rank = own.ranks.find(depthOf(each, own));
      each.rank = rank != own.ranks.end() && rank->second ? rank->second : own.ranks[own.depth];
    }
    int above = 0;
    for (Found& each : found_)
      if (isInitial(paras_[each.first].title))
        each.rank = above + 1;
      else
        above = each.rank;
    followOutline();
  }

  void rankClasses() {
    const std::size_t chapters = endOfChapters();
    std::map<int, int> rankOfDepth;
    int rank = 0;
    for (Class& each : classes_) {
      const std::map<int, int> larger = rankOfDepth;
      // An index may have a larger title than chapters, but stands beside them.
      const bool beside = rankOfDepth.empty() && chapters > 0 && each.first >= chapters;
      for (auto& [depth, own] : each.ranks) {
        const auto known = larger.find(depth);
        own = 0;
        if (depth < each.depth && known != larger.end()) continue;  // counts anew, within something else
        const auto above = rankOfDepth.find(depth - 1);
        if (depth && known != larger.end())
          own = known->second;
        else  // nothing stands between "2" and "2.1"
          own = (depth > 1 && above != rankOfDepth.end() ? above->second : rank) + 1;
        if (!beside) rank = std::max(rank, own);
        if (depth) rankOfDepth[depth] = own;
      }
    }
  }

  // Bookmarks say how their own headings are ranked, and what others of the same looks are.
  void followOutline() {
    std::map<int, std::map<int, int>> votes;  // by rank
    for (const Found& each : found_) {
      const auto outline = outline_.find(each.first);
      if (outline != outline_.end()) ++votes[each.rank][outline->second];
    }
    if (votes.empty()) return;
    std::map<int, int> ranks;
    const auto less = [](const auto& a, const auto& b) { return a.second < b.second; };
    for (const auto& [rank, counts] : votes) ranks[rank] = std::max_element(counts.begin(), counts.end(), less)->first;
    for (Found& each : found_) {
      const auto outline = outline_.find(each.first);
      auto like = ranks.upper_bound(each.rank);
      if (like != ranks.begin()) --like;
      each.rank = outline != outline_.end() ? outline->second : std::max(like->second + each.rank - like->first, 1);
    }
  }

  VNKHeadings collect(const VNKHeadingSources& sources) const {
    VNKHeadings found;
    std::set<int> ranks;
    for (const Found& each : found_) {
      const std::string& font = looks_[last(each).look].face;
      const std::vector<std::string>& wanted = sources.fonts;
      if (!wanted.empty() && std::find(wanted.begin(), wanted.end(), font) == wanted.end()) continue;
      VNKHeading& heading = found.all.emplace_back();
      heading.page = last(each).page;
      heading.rank = each.rank;
      heading.font = font;
      for (std::size_t i = each.first; i < each.end; ++i) {
        const Para& para = paras_[i];
        heading.title += (i > each.first ? u" " : u"") + para.title;
        heading.starts.insert(heading.starts.end(), para.starts.begin(), para.starts.end());
        heading.box = i == each.first ? para.box : rectUnion(heading.box, para.box);
      }
      ranks.insert(each.rank);
    }
    for (VNKHeading& heading : found.all)
      heading.rank = static_cast<int>(std::distance(ranks.begin(), ranks.find(heading.rank))) + 1;
    return found;
  }

  const std::vector<Look>& looks_;
  const std::vector<Para>& paras_;
  std::vector<std::size_t> letters_;           ///< of each look
  std::map<int, std::size_t> text_, allText_;  ///< letters of running text, and all others too, by page
  int pages_ = 0, begin_ = 0;                  ///< the first page with running text
  int size_ = 0;
  std::size_t body_ = 0;
  std::map<std::size_t, int> outline_;  ///< paragraphs that bookmarks lead to, with their ranks
  std::vector<Found> found_;
  std::vector<Class> classes_;
};

}  // namespace

VNKHeadings VNKHeadingFinder::Find(DKDoc* doc, const VNKHeadingSources& sources) const {
  return data_->paras.empty() ? VNKHeadings() : Ranker(data_->looks, data_->paras).Run(doc, sources);
}

const VNKHeading* VNKHeadings::Find(int page, Point start) const {
  const auto first = std::lower_bound(all.begin(), all.end(), page,
                                      [](const VNKHeading& heading, int number) { return heading.page < number; });
  for (auto each = first; each != all.end() && each->page == page; ++each)
    for (const Point& line : each->starts)
      if (pointsNear(line, start, kVNKSamePlace)) return &*each;
  return nullptr;
}

int vnkDocFindHeadings(DKDoc* doc, int first, const VNKHeadingSources& sources, VNKProgress* progress,
                       VNKHeadings& found) {
  VNKHeadingFinder finder;
  std::vector<int> pages = dkDocGetAllPages(doc);
  std::erase_if(pages, [first](int page) { return page < first; });
  const int error = dkDocForEachPage(doc, pages, progress, [&](DKPage* page, int index) {
    if (progress) progress->Status(1, "Creating bookmarks for page %d...", index + 1);
    if (progress && progress->CheckCancel()) return int{VNK_CANCEL};
    finder.Add(vnkPageAnalyse(page), index);
    return 0;
  });
  if (!error) found = finder.Find(doc, sources);
  return error;
}
