/*
 * Gives new numbers to what counts on after marked text has been taken out, in two passes around
 * the removal. The constructor reads the page before and the marked page, follows a number that
 * goes to those counting on from it, and stores old and new numbers with the text behind them.
 * Once the text has gone, CountOn reads the pages again, finds the stored numbers by what they
 * say, and writes those that still have the old form, then the references to them. Both passes
 * read through Finder, which fills one list of labels page by page.
 */
#include "corvan2/doc/replace/countedlabels.h"

#include <algorithm>
#include <memory>
#include <tuple>

#include "corvan2/doc/replace/labelnumber.h"
#include "corvan2/doc/replace/markedplaces.h"
#include "corvan2/doc/replace/numberreferences.h"
#include "corvan2/doc/replace/partletters.h"
#include "corvan2/doc/replace/rownumbers.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/readpage.h"
#include "corvan2/page/vnkpagetext.h"
#include "dkd/document/dkpage.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextreplace.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvistransform.h"
#include "global/ichartype.h"

namespace {

// What follows at its place or a step below: "8.2" and "8.1.1" behind "8.1".
bool follows(const std::vector<int>& next, std::vector<int> last) {
  if (next.size() > last.size() + 1) return false;
  // Cutting or lengthening brings both to one level: {8, 1, 3} becomes {8, 1} and then {8, 2},
  // while {8, 1} becomes {8, 1, 0} and then {8, 1, 1}.
  last.resize(next.size());  // a new part begins with 1
  ++last.back();
  return next == last;
}

// Blanks are dropped and the rest ends at 16 letters, so that a text compares alike in both passes
// when its blanks have changed.
istr lettersOf(istrview text) {
  constexpr std::size_t kEnough = 16;
  istr letters;
  for (const ichar c : text)
    if (c != u' ' && letters.size() < kEnough) letters += c;
  return letters;
}

// The first word where nothing or a figure is behind it; but "1. Exercise 1" has none.
istr unitOf(istrview text, istrview number) {
  // Without a blank the whole text is the first word, and the limits keep substr from starting
  // past the end. From "May 2026" behind a "4", what is behind is "2026" and the unit is "May".
  const std::size_t end = std::min(text.find(u' '), text.size());
  const istrview behind = text.substr(std::min(end + 1, text.size()));
  const bool alone = behind.empty() || vnkIsDigit(char32_t{behind[0]});
  return alone && behind != number ? istr(text.substr(0, end)) : istr();
}

// "2 × cake"
bool isAmount(istrview said) {
  return said.starts_with(u'\u00d7') || said.starts_with(u"x ");
}

// Its lines may end elsewhere now.
bool saySame(const istr& a, const istr& b) {
  // An empty text begins every other one, so emptiness has to agree first. "Deliveryof" and
  // "Deliveryofgoods" say the same.
  return a.empty() == b.empty() && (a.starts_with(b) || b.starts_with(a));
}

// Blanks and letters without an owner don't count, so a line with nothing else in it passes as
// marked. With from a caller leaves out the number in front.
bool isMarked(const DKPageText& line, const VNKMarkedPlaces& marked, std::size_t from = 0) {
  for (std::size_t i = from; i < line.text.size(); ++i)
    if (line.owners[i] && line.text[i] != u' ' && !marked.Have(line.boxes[i])) return false;
  return true;
}

}  // namespace

// One reading of a number with its place and the beginning of its text. A sign with two readings
// gives two labels in the same box. Whether it goes is only found out for a page read with marks;
// elsewhere that stays false.
struct VNKCountedLabels::Label {
  VNKLabelNumber number;
  istr text;  ///< the number alone
  istr said;
  istr unit;  ///< the word behind it where that may belong to it: "4. May 2026"
  DKPageText letters;
  Rect box;
  double size = 0;
  int page = 0, column = 0;
  bool goes = false, alone = false;  ///< with nothing beside it
  bool apart = false;                ///< by more than a blank from what it numbers
  bool parted = false;               ///< it is a line by itself
  bool again = false;                ///< the other reading of "i)"
  VNKRowNumber::Kind row = VNKRowNumber::NoTable;
  bool ofRow = false;  ///< it numbers a row of several texts, with which it goes

  bool IsLike(const Label& other) const { return number.IsLike(other.number) && vnkIsSameSize(size, other.size); }
  /// "4 Equipment" may as well be an amount, and "D. Abel" somebody's name.
  bool IsUnsure() const {
    // A capital with a full stop is doubtful only when close to its text; set apart from it, "D."
    // is taken as a label.
    return number.IsBare() ||
           (number.kind == VNKLabelNumber::Letter && number.capital && number.after == u"." && !apart);
  }
  /// Lists of one kind stand at one edge, at either side of their numbers.
  bool IsAtEdgeOf(const Label& other) const {
    // Left edges agree where numbers begin at one place, right edges where "9." and "10." end at
    // one.
    return vnkIsNear(box.left, other.box.left) || vnkIsNear(box.right, other.box.right) || IsBelowMiddleOf(other);
  }
  /// As in columns of tables.
  bool IsBelowMiddleOf(const Label& other) const {
    return row != VNKRowNumber::NoTable && vnkIsNear(rectCentre(box).x, rectCentre(other.box).x);
  }
  /// It says which pin or room its row is about, and nobody knows that it counts the rows.
  bool Names() const { return row == VNKRowNumber::Names || (row == VNKRowNumber::Unnamed && number.IsBare()); }
  /// "(4)" is a part of something else.
  bool IsCalled(istrview name) const { return text == name && !number.before.ends_with(u'('); }
  // Columns are counted from 0 on each page, so the page has to agree as well.
  bool IsBeside(const Label& other) const { return page == other.page && column == other.column; }
};

// Reads pages as they are needed, and follows numbers from one to the next.
class VNKCountedLabels::Finder {
 public:
  // Reading begins with page first, counted from 0, and goes forward only.
  Finder(DKDoc* doc, int first) : doc_(doc), next_(first) {}

  std::vector<Label> labels;  ///< column by column

  bool ReadPage(const VNKMarkedPlaces* marked);
  int next() const { return next_; }
  /// Those that count on from one that goes, with itself.
  std::vector<std::size_t> FindChain(std::size_t first);

 private:
  // The view said points into the texts handed to findBody and is good only as long as they are.
  struct Body {
    istrview said;
    bool goes = false, below = false;
  };
  Body findBody(const VNKPage& read, const std::vector<DKPageText>& texts, std::uint32_t line, std::size_t from,
                const VNKMarkedPlaces* marked) const;
  bool countsUp(std::size_t first) const;
  bool countsUpSurely(const Label& gone) const;

  DKDoc* doc_;
  int next_;
};

// What a number stands for: the rest of its paragraph, else what stands beside it, else below it.
VNKCountedLabels::Finder::Body VNKCountedLabels::Finder::findBody(const VNKPage& read,
                                                                  const std::vector<DKPageText>& texts,
                                                                  std::uint32_t line, std::size_t from,
                                                                  const VNKMarkedPlaces* marked) const {
  std::uint32_t begin = line;
  const VNKLine& label = read.lines[line];
  bool isBelow = false;
  // The number fills its line, so its text is looked for in others of the same turn: the nearest
  // to the right in its row, else the nearest below that overlaps it sideways. Places grow
  // upwards, so the highest base below the number is the nearest.
  if (from >= texts[line].text.size()) {
    const VNKLine *beside = nullptr, *below = nullptr;
    for (const VNKLine& each : read.lines) {
      if (&each == &label || each.turn != label.turn || each.running) continue;
      if (vnkIsInRow(each.base, label.base, label.size)) {
        if (each.left > label.right && (!beside || each.left < beside->left)) beside = &each;
      } else if (each.base < label.base && each.left < label.right && each.right > label.left &&
                 (!below || each.base > below->base)) {
        below = &each;
      }
    }
    const VNKLine* body = beside ? beside : below;
    if (!body) return {};
    isBelow = !beside;
    begin = static_cast<std::uint32_t>(body - read.lines.data());
    from = 0;
  }
  const istrview said = istrview(texts[begin].text).substr(from);
  if (!marked) return {said, false, isBelow};
  // From the line where the text begins to the end of its paragraph, or that line alone where it
  // is in none. One unmarked letter in them keeps the item.
  std::vector<std::uint32_t> lines = {begin};
  for (const VNKGalley& galley : read.galleys)
    for (const VNKPara& para : galley.paras) {
      const std::span own(galley.lines.data() + para.first, para.end - para.first);
      if (const auto at = std::ranges::find(own, begin); at != own.end()) lines.assign(at, own.end());
    }
  // In the first line, letters before from are left out, so a number needn't be marked beside its
  // text. If the text stands below, the number's own line must be marked, too.
  const bool all = std::ranges::all_of(
      lines, [&](std::uint32_t each) { return isMarked(texts[each], *marked, each == begin ? from : 0); });
  return {said, all && (!isBelow || isMarked(texts[line], *marked)), isBelow};
}

// Adds the labels of the next page and steps on. False means that there are no more pages; a page
// without labels still gives true. Labels are appended, so indexes from earlier calls hold, but
// references to labels may not.
bool VNKCountedLabels::Finder::ReadPage(const VNKMarkedPlaces* marked) {
  constexpr double kColumn = 7;  // ems; steps of a list are less
  constexpr double kApart = 0.5;
  DKPage* page = next_ < dkDocGetPageCount(doc_) ? dkDocGetPage(doc_, next_) : nullptr;
  if (!page) return false;
  const std::shared_ptr<const VNKPage> read = vnkPageRead(page);
  const std::vector<DKPageText> texts = vnkPageGetLineTexts(*read);
  std::vector<bool> begins(texts.size());  // a paragraph
  for (const VNKGalley& galley : read->galleys)
    for (const VNKPara& para : galley.paras) begins[galley.lines[para.first]] = true;
  std::vector<Label> found;
  for (std::uint32_t i = 0; i < texts.size(); ++i) {
    const VNKLine& line = read->lines[i];
    // Within a paragraph a number is part of a sentence, unless its line is known to have a label.
    // Turned lines are left out, as edges and columns are compared for upright ones below.
    if (line.running || !dkMatrixIsIdentity(read->turns[line.turn]) || !(begins[i] || line.label)) continue;
    const std::vector<VNKLabelNumber> numbers = vnkReadLabelNumbers(texts[i].text);
    if (numbers.empty()) continue;
    const VNKLabelNumber& number = numbers.front();
    Label label;
    label.text = texts[i].text.substr(number.first, number.end - number.first);
    label.size = line.size;
    label.page = next_;
    const std::size_t behind = number.end + number.after.size(),
                      body = std::min(texts[i].text.find_first_not_of(u' ', behind), texts[i].text.size());
    // Letters without an owner are passed over here, and the comparison below then drops the
    // label, for its text is no longer complete.
    for (std::size_t at = number.first; at < behind; ++at) {
      if (!texts[i].owners[at]) continue;
      label.box = label.letters.text.empty() ? texts[i].boxes[at] : rectUnion(label.box, texts[i].boxes[at]);
      label.letters.text += texts[i].text[at];
      label.letters.owners.push_back(texts[i].owners[at]);
      label.letters.boxes.push_back(texts[i].boxes[at]);
    }
    // Versions and measures stand in tables, but no clauses.
    const auto isIn = [&](const VNKGrid& grid) { return grid.ruled && rectHasPoint(grid.box, rectCentre(label.box)); };
    if (label.letters.text != label.text + number.after ||
        (number.parts.size() > 1 && std::ranges::any_of(read->grids, isIn)))
      continue;
    const Body said = findBody(*read, texts, i, body, marked);
    // A text without a single letter, such as "12.50", is no item.
    if (std::ranges::none_of(said.said, [](ichar c) { return vnkIsAlpha(char32_t{c}); }) || isAmount(said.said))
      continue;
    label.said = lettersOf(said.said);
    label.unit = unitOf(said.said, label.text);
    label.goes = said.goes;
    label.alone = said.below;
    label.parted = body == texts[i].text.size();
    // At size 10 a gap of more than 5 sets the text apart, and one of 3 doesn't.
    label.apart = label.parted || texts[i].boxes[body].left - label.box.right > kApart * line.size;
    // "a)" close to its text is taken only in a line known to have a label. Digits pass here and
    // have to prove themselves in countsUp.
    if (number.kind != VNKLabelNumber::Digits && !label.apart && !line.label) continue;
    if (label.parted) {
      // A number alone in its line may be a cell of a table. Without marks label.goes is false
      // already, so marked isn't followed below when it is null.
      const VNKRowNumber row = vnkFindRowNumber(*read, texts, line);
      label.row = row.kind;
      label.ofRow = row.cells > 1;
      // Who empties one cell keeps the row.
      label.goes =
          label.goes && std::ranges::all_of(row.row, [&](std::uint32_t of) { return isMarked(texts[of], *marked); });
    }
    for (const VNKLabelNumber& each : numbers) {
      label.number = each;
      label.again = &each != &numbers.front();
      found.push_back(label);
    }
  }
  // Sorted by left edge, a step of more than 7 sizes from one label to the next begins a new
  // column: at size 10, left edges of 50, 62 and 300 give columns 0, 0 and 1.
  std::ranges::sort(found, {}, [](const Label& each) { return each.box.left; });
  for (std::size_t i = 1; i < found.size(); ++i)
    found[i].column =
        found[i - 1].column + (found[i].box.left - found[i - 1].box.left > kColumn * found[i].size ? 1 : 0);
  // Now column by column, from top to bottom. FindChain and the search for parts rely on this
  // order.
  std::ranges::sort(found, {}, [](const Label& each) { return std::tuple(each.column, -each.box.bottom); });
  labels.insert(labels.end(), std::make_move_iterator(found.begin()), std::make_move_iterator(found.end()));
  ++next_;
  return true;
}

// Dates, prices and amounts can begin lines, too: then they hardly ever count up.
bool VNKCountedLabels::Finder::countsUp(std::size_t first) const {
  const Label& gone = labels[first];
  if (gone.IsUnsure()) return countsUpSurely(gone);
  const auto isBefore = [&gone](const Label& each) {
    return each.number.before == gone.number.before && each.number.kind == gone.number.kind &&
           follows(gone.number.parts, each.number.parts);
  };
  // A first number needs nothing before it. "8.2" needs "8.1" or something below that, like
  // "8.1.3", among the labels read earlier.
  return gone.number.parts.back() == 1 ||
         std::any_of(labels.begin(), labels.begin() + static_cast<std::ptrdiff_t>(first), isBefore);
}

// "2 carrots" below "1 onion" count up by chance: numbers stand apart from their text, or have more of it between them.
bool VNKCountedLabels::Finder::countsUpSurely(const Label& gone) const {
  constexpr int kLeast = 4;
  constexpr double kNext = 2.5;  // ems from one line to the next, at most
  int next = 1;                  // numbers of articles and rooms begin elsewhere
  const Label* above = nullptr;
  for (const Label& each : labels) {
    const int value = each.number.parts.front();
    const bool isBefore = each.page < gone.page;
    if (!each.IsLike(gone) || !each.IsAtEdgeOf(gone) || !(isBefore || each.IsBeside(gone))) continue;
    // A gap in the count disproves the list in the same column. On an earlier page it only starts
    // the count again from 1.
    if (value != next && value != 1) {
      if (!isBefore) return false;
      next = 1;
      continue;
    }
    if (!isBefore) {
      // A second 1 in the column means several short lists. Numbers close to their text need room
      // between them, too: at size 10, bottoms of 700 and 686 are 14 apart, which is less than 25,
      // and fail.
      if (above && (value == 1 || (!each.apart && above->box.bottom - each.box.bottom < kNext * each.size)))
        return false;
      above = &each;
    }
    next = value + 1;
  }
  // The count has to reach 4: after 1, 2, 3, 4 next is 5 and passes, after 1, 2, 3 it is 4 and
  // doesn't.
  return next > kLeast;
}

// Returns indexes into labels in the order of counting. It is empty where the number isn't known
// to count or turns out to be a name or a date; then nothing is counted on from it.
std::vector<std::size_t> VNKCountedLabels::Finder::FindChain(std::size_t first) {
  constexpr int kFarthest = 2;  // pages from one to the next
  if (labels[first].Names() || !countsUp(first)) return {};
  std::vector<std::size_t> chain = {first};
  std::vector<std::size_t> others;  // of lists that don't go on from there
  for (std::size_t i = first + 1;; ++i) {
    // Reads on while the next page is at most 2 behind the last one found: from a number on page
    // 5, pages 6 and 7. A page without labels adds nothing, so the loop tries the one after it.
    while (i == labels.size() && next_ - labels[chain.back()].page <= kFarthest)
      if (!ReadPage(nullptr)) break;
    if (i == labels.size()) break;
    // Taken again in each round, as ReadPage may have moved the labels.
    const Label &last = labels[chain.back()], &label = labels[i];
    if (!label.IsLike(last)) continue;
    std::vector<int> expected = last.number.parts;
    ++expected.back();
    const bool same = label.IsBeside(last);
    if (same && !label.IsAtEdgeOf(last)) continue;
    // Doubtful numbers go on to a later page only, at the same edge, and not into another column
    // of their page.
    if (!same && last.IsUnsure() && !(label.page > last.page && label.IsAtEdgeOf(last))) continue;
    if (label.number.parts == expected) {
      if (label.row == VNKRowNumber::Names) return {};
      // "4. May 2026" and "5. May 2026" are dates: the same unit behind two neighbours gives up
      // the whole chain.
      if (!label.unit.empty() && label.unit == last.unit) return {};
      const auto isOther = [&](std::size_t each) {
        return labels[each].IsBeside(label) && labels[each].IsAtEdgeOf(label);
      };
      // Elsewhere the next number is taken only if no other list was met at its edge. Where a 1
      // stood in that column first, a 5 further down belongs to it and not to the 4 here.
      if (same || std::ranges::none_of(others, isOther)) {
        chain.push_back(i);
        continue;
      }
    }
    // In the same column and at the same edge, any other number of this kind ends the list, as a 1
    // or a 7 does after 4.
    if (same) break;
    others.push_back(i);
  }
  return chain;
}

// Only stores what is to change and leaves the page as it is. Where the order is in doubt it
// returns before anything is stored, so that either all numbers count on or none does.
VNKCountedLabels::VNKCountedLabels(DKPage* page, const DKPageText& text, const DKTextRange& range)
    : doc_(page->doc), first_(dkDocFindPage(page->doc, page->ref)), last_(first_), range_(range) {
  const VNKMarkedPlaces marked(text, range);
  Finder finder(doc_, std::max(first_ - 1, 0));
  // The page before shows whether a list began there. It is read without marks, so none of its
  // labels goes.
  if (first_ > 0) finder.ReadPage(nullptr);
  finder.ReadPage(&marked);
  std::vector<Label>& labels = finder.labels;
  if (std::ranges::none_of(labels, &Label::goes)) return;
  std::vector<std::vector<int>> anew;
  std::vector<bool> seen;
  std::vector<std::size_t> lonely;  // that go with their text, though nothing else knows them
  for (std::size_t first = 0; first < labels.size(); ++first) {
    seen.resize(labels.size());
    if (!labels[first].goes || seen[first]) continue;
    const std::vector<std::size_t> chain = finder.FindChain(first);
    // FindChain may have read more pages, and both lists have to be as long as labels again.
    anew.resize(labels.size());
    seen.resize(labels.size());
    // A name such as that of a pin goes with its row of several texts, even though nothing counts
    // on from it.
    const bool known = !chain.empty() || (labels[first].Names() && labels[first].ofRow);
    if (known && (labels[first].number.IsBare() || labels[first].parted)) lonely.push_back(first);
    int gone = 0;
    for (std::size_t i = 0; i < chain.size(); ++i) {
      const std::size_t at = chain[i];
      const std::vector<int>& old = labels[at].number.parts;
      seen[at] = true;
      const bool goes = labels[at].goes;
      // Those that go must be the first of the chain without a gap. When 4 and 5 go, 6 becomes 4;
      // when 4 and 6 go, the 5 between them stays, and nothing is changed at all.
      if (goes && gone++ < static_cast<int>(i)) return;
      std::vector<int> now = old, last = old;
      now.back() -= gone;
      if (!goes) anew[at] = now;
      // Its parts, in their order.
      const std::size_t end = i + 1 < chain.size() ? chain[i + 1] : labels.size();
      // Where "4" becomes "3", "4.1" begins with the old number and follows it, so it becomes
      // "3.1"; "4.2" must then follow "4.1". Parts out of order are passed over.
      for (std::size_t part = at + 1; part < end; ++part) {
        const VNKLabelNumber& number = labels[part].number;
        if (labels[at].number.kind != VNKLabelNumber::Digits || number.parts.size() <= old.size() ||
            !std::equal(old.begin(), old.end(), number.parts.begin()) || !follows(number.parts, last))
          continue;
        last = number.parts;
        if (goes && !labels[part].goes) return;  // it belongs to the one above now
        std::vector<int> own = last;
        std::ranges::copy(now, own.begin());
        if (!labels[part].goes && !goes) anew[part] = own;
      }
    }
  }
  for (const std::size_t each : lonely) markNumber(text, labels[each]);
  for (std::size_t i = 0; i < anew.size(); ++i) {
    const Label& label = labels[i];
    // CountOn needs these to see whether a number is still at its place after all.
    if (label.goes) gone_.emplace_back(label.text, label.box);
    if (label.goes || anew[i].empty() || anew[i] == label.number.parts) continue;
    const istr now = label.number.Write(anew[i]);
    // When "10." becomes "9.", it keeps its right edge if another number with one figure ends at
    // that edge in the same column. Where the length stays the same this isn't needed.
    const auto isModel = [&](const Label& each) {
      return each.IsBeside(label) && each.IsLike(label) && each.text.size() == now.size() &&
             vnkIsNear(each.box.right, label.box.right);
    };
    // If another label has the same number, a reference could mean either, so references to it
    // stay as they are.
    const auto isOther = [&](const Label& each) { return &each != &label && each.IsCalled(label.text); };
    changes_.push_back({label.text, now, label.said,
                        now.size() != label.text.size() && std::ranges::any_of(labels, isModel),
                        label.IsCalled(label.text) && std::ranges::none_of(labels, isOther)});
    last_ = std::max(last_, label.page);
  }
}

// "clause 10 says": a shorter number leaves white behind it, which the words there take.
int VNKCountedLabels::closeUpBehind(DKPage* page, const DKText* number, double end) {
  constexpr double kBlank = 0.6;  // ems; text at a tab stays
  const double by = number->bbox.right - end, blank = kBlank * dkTextGetSize(number);
  // Nothing moves if the number hasn't become shorter or if its line is turned. With an old end of
  // 62 and a new one of 56, by is -6.
  if (by > -kVNKSamePlace || !vnkIsExactly(number->matrix.b, 0)) return 0;
  std::vector<DKVisual*> line, behind;
  const DKGroup* root = dkPageGetContent(page)->root;
  for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
    if (each->kind == DKVisualKind::Text && each != number && each->bbox.left > end - kVNKSamePlace &&
        vnkIsExactly(static_cast<DKText*>(each)->matrix.f, number->matrix.f))
      line.push_back(each);
  std::ranges::sort(line, {}, [](const DKVisual* each) { return each->bbox.left; });
  // The gap is measured from the furthest end so far, so the run goes on from word to word and
  // stops at the first gap wider than a blank.
  for (DKVisual* each : line) {
    if (each->bbox.left > end + blank) break;
    end = std::max(end, each->bbox.right);
    behind.push_back(each);
  }
  return behind.empty() ? 0 : dkVisListTransform(page, behind, dkMatrixTranslation(by, 0));
}

// Who marks all that a section says means its number, too. Only this list tells that "4" is one.
void VNKCountedLabels::markNumber(const DKPageText& text, const Label& label) {
  // Steps back over blanks and takes the number only if it stands right there, at the place of the
  // label. With "Scope" marked in "4 Scope", the range begins at 2 with 5 letters; end becomes 1,
  // first 0, and the range then has 7 letters from 0.
  std::size_t end = range_.first;
  while (end > 0 && text.text[end - 1] == u' ') --end;
  const istr& number = label.letters.text;
  const std::size_t first = end - std::min(end, number.size());
  if (text.text.substr(first, number.size()) != number || !rectHasPoint(label.box, rectCentre(text.boxes[first])))
    return;
  // The length comes first, as it needs the old beginning.
  range_.length += range_.first - first;
  range_.first = first;
}

// The letters of the label are parted from their text first, so that only they are written over.
// The first part gets the whole new number with the sign behind it; the others are removed, but
// for another print of the whole label, which is changed likewise.
int VNKCountedLabels::change(DKPage* page, const Label& label, const Change& change) const {
  const std::vector<DKVisual*> parts =
      vnkPagePartLetters(page, VNKMarkedPlaces(label.letters, {0, label.letters.text.size()}));
  bool shown = false;
  for (DKVisual* each : parts) {
    auto* text = static_cast<DKText*>(each);
    const bool whole = dkTextGetString(text) == label.letters.text;  // bold numbers may be printed twice
    if (shown && !whole) {
      if (const int error = dkPageRemoveVisObject(page, each)) return error;
      continue;
    }
    shown = true;
    if (const int error = dkTextSetString(page, text, change.anew + label.number.after)) return error;
    if (!change.fromRight) {
      if (const int error = closeUpBehind(page, text, label.letters.boxes.back().right)) return error;
      continue;
    }
    // The new number ends where the old one did, so the text behind it needn't move.
    const DKMatrix way = dkMatrixTranslation(label.box.right - text->bbox.right, 0);
    if (const int error = dkVisListTransform(page, {each}, way)) return error;
  }
  return 0;
}

// In all of a document that isn't long, else on the pages around.
std::vector<std::pair<VNKCountedLabels::Label, const VNKCountedLabels::Change*>> VNKCountedLabels::findReferences(
    const std::vector<Label>& labels) const {
  std::vector<std::pair<Label, const Change*>> found;
  for (int i = labels.front().page; i <= labels.back().page; ++i) {
    const DKPageText text = vnkPageGetText(dkDocGetPage(doc_, i));
    for (const DKTextRange& range : vnkFindNumberReferences(text.text)) {
      const istrview number = istrview(text.text).substr(range.first, range.length);
      const auto change = std::ranges::find(changes_, number, &Change::old);
      const Point place = rectCentre(text.boxes[range.first]);
      const auto isThere = [&](const Label& label) { return label.page == i && rectHasPoint(label.box, place); };
      const auto isOther = [&](const Label& label) {  // the table of contents says the same
        return (label.page < first_ || label.page > last_) && label.IsCalled(number) &&
               !saySame(label.said, change->said);
      };
      // A number is a reference only if it is to change, no other label had it, it isn't a label
      // itself, and no label outside the changed pages has it with another text.
      if (change == changes_.end() || !change->only || std::ranges::any_of(labels, isThere) ||
          std::ranges::any_of(labels, isOther))
        continue;
      Label reference;
      reference.page = i;
      for (std::size_t at = range.first; at < range.first + range.length; ++at) {
        reference.letters.text += text.text[at];
        reference.letters.owners.push_back(text.owners[at]);
        reference.letters.boxes.push_back(text.boxes[at]);
      }
      found.emplace_back(std::move(reference), &*change);
    }
  }
  return found;
}

// Reads everything anew, since the places from the first pass no longer hold. Returns the first
// error; numbers written before it stay written.
int VNKCountedLabels::CountOn() {
  constexpr int kFar = 100;  // pages
  if (changes_.empty()) return 0;
  Finder finder(doc_, std::max(first_ - kFar, 0));
  while (finder.next() <= last_ + kFar && finder.ReadPage(nullptr)) {
  }
  if (finder.labels.empty()) return 0;
  std::vector<std::pair<const Label*, const Change*>> found;
  std::vector<bool> done(changes_.size());
  for (const Label& label : finder.labels) {
    if (label.again || label.page < first_ || label.page > last_) continue;
    bool known = false;
    for (std::size_t i = 0; i < changes_.size(); ++i) {
      const Change& change = changes_[i];
      // Each change is used up by one label. The new number is accepted, too: a list that counted
      // on by itself is done, and only one with the old number is written below.
      if (done[i] || !(label.text == change.old || label.text == change.anew) || !saySame(label.said, change.said))
        continue;
      done[i] = known = true;
      if (label.text == change.old) found.emplace_back(&label, &change);
      break;
    }
    const auto isThis = [&label](const auto& gone) {
      return gone.first == label.text && vnkIsNear(gone.second.left, label.box.left) &&
             vnkIsNear(gone.second.bottom, label.box.bottom);
    };
    // A number that should have gone is still there with other text below it. Counting on would
    // give its number to the next one as well.
    if (!known && label.alone && label.page == first_ && std::ranges::any_of(gone_, isThis))
      return 0;  // only its text has gone
  }
  // Looked up before anything is written, while the old numbers still stand in the text.
  const auto references = findReferences(finder.labels);
  for (const auto& [label, change] : found)
    if (const int error = this->change(dkDocGetPage(doc_, label->page), *label, *change)) return error;
  for (const auto& [reference, change] : references) {
    // A reference has no box of its own set, so it can't be aligned at the right; the words behind
    // it close up instead.
    const Change number{change->old, change->anew, {}, false, true};
    if (const int error = this->change(dkDocGetPage(doc_, reference.page), reference, number)) return error;
  }
  return 0;
}
