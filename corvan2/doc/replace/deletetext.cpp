#include "corvan2/doc/replace/deletetext.h"

#include <algorithm>
#include <map>
#include <optional>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "corvan2/doc/recognise/showscanned.h"
#include "corvan2/doc/replace/countedlabels.h"
#include "corvan2/doc/replace/deletetrial.h"
#include "corvan2/doc/replace/labelnumber.h"
#include "corvan2/doc/replace/partletters.h"
#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/rows/sharedcolumns.h"
#include "corvan2/flow/state/pagekinds.h"
#include "corvan2/flow/stories.h"
#include "corvan2/flow/tree/takenodes.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/markedtext.h"
#include "corvan2/page/readpage.h"
#include "corvan2/page/sheet/lookaround.h"
#include "corvan2/page/vnkpagetext.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dkclauses.h"
#include "dkd/edit/dkfind.h"
#include "dkd/layout/dklists.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/visual/dktreeedit.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"

namespace {

struct Marked {
  std::uint32_t first, end;
};

// What is marked of each story, object by object: a range of the page may run through several of them. One object may
// show the texts of several cells, of which only the first has it.
std::map<const DKTLStory*, std::vector<Marked>> findMarked(const std::vector<DKTLStory*>& stories, const DKPage* page,
                                                           const DKPageText& text, const DKTextRange& range) {
  std::unordered_map<const DKText*, DKTLStory*> owners;
  for (DKTLStory* story : stories)
    for (const DKText* each : dkTLGetTexts(*story)) owners.emplace(each, story);
  std::map<const DKTLStory*, std::vector<Marked>> marked;
  const std::size_t end = range.first + range.length;
  for (std::size_t at = range.first; at < end;) {
    std::size_t behind = at + 1;
    while (behind < end && text.owners[behind] == text.owners[at]) ++behind;
    const auto owner = text.owners[at] ? owners.find(text.owners[at]) : owners.end();
    const auto find = [&](std::size_t first, std::size_t last) {
      DKTLSelection found = dkFindInStories({&owner->second, 1}, page, text, {first, last - first});
      if (!found.story) found = dkFindInStories(stories, page, text, {first, last - first});
      if (found.story) marked[found.story].push_back({found.begin(), found.end()});
      return found.story != nullptr;
    };
    if (owner != owners.end() && !find(at, behind))
      for (std::size_t word = at, blank = at; word < behind; word = blank + 1) {
        blank = std::min(text.text.find(u' ', word), behind);
        if (blank > word) find(word, blank);
      }
    at = behind;
  }
  for (auto& [story, own] : marked) std::ranges::sort(own, {}, &Marked::first);
  return marked;
}

// Blanks and ends of paragraphs between two marked places are marked too. So are signs on one line with both, which are
// read before or after it: a root that is higher than the letters around it.
void join(const DKTLStory& story, std::vector<Marked>& marked) {
  const auto isNothing = [](const DKTLChar& c) {
    return (c.flags &
            (DKTL_PARA_END | DKTL_LINE_BREAK | DKTL_TAB | DKTL_GAP | DKTL_BLANK | DKTL_LABEL | DKTL_SOFT_HYPHEN)) != 0;
  };
  std::vector<Marked> joined;
  for (const Marked& each : marked) {
    const auto begin = story.chars.begin();
    const auto areOnLine = [&story](std::uint32_t last, std::uint32_t next) {
      return dkTLLineOf(story, {last, false}) == dkTLLineOf(story, {next, false});
    };
    if (!joined.empty() && (joined.back().end >= each.first || areOnLine(joined.back().end - 1, each.first) ||
                            std::all_of(begin + joined.back().end, begin + each.first, isNothing)))
      joined.back().end = std::max(joined.back().end, each.end);
    else
      joined.push_back(each);
  }
  // Whole paragraphs leave no empty one behind. Nobody sees the blanks that end them.
  for (Marked& each : joined) {
    const std::uint32_t para = dkTLParaOf(story, each.first);
    const bool begins = each.first <= dkTLLabelEnd(story, para) || each.first == dkTLClauseBegin(story, para);
    std::uint32_t end = each.end;
    while (end < dkTLStoryEnd(story) && story.chars[end].flags & (DKTL_GAP | DKTL_BLANK)) ++end;
    if (begins && end < dkTLStoryEnd(story) && story.chars[end].flags & DKTL_PARA_END) each.end = end + 1;
  }
  marked = std::move(joined);
}

// Lines to write an answer on, and those over fractions and below roots, at whose height nothing else is written. Those
// of tables stay with them.
std::vector<DKVisual*> findRules(DKPage* page, const std::vector<DKTLStory*>& stories,
                                 const std::vector<std::pair<DKTLStory*, std::vector<Marked>>>& changing) {
  constexpr double kAbove = 0.25;  // of the height of a line, where roots are
  std::vector<Rect> going, staying;
  for (DKTLStory* story : stories) {
    const auto marked = std::ranges::find(changing, story, &std::pair<DKTLStory*, std::vector<Marked>>::first);
    for (const DKTLLine& line : story->lines) {
      if (story->galleys[line.galley].page != page) continue;
      const auto isAround = [&line](const Marked& each) {  // the end of a text can't be marked
        return each.first <= line.first && each.end + 1 >= line.end;
      };
      const bool goes = marked != changing.end() && std::ranges::any_of(marked->second, isAround);
      Rect box = dkTLLineGetBox(line);
      if (goes) box.top += kAbove * box.height();
      (goes ? going : staying).push_back(box);
    }
  }
  const std::shared_ptr<const VNKPage> read = vnkPageRead(page);
  std::vector<DKVisual*> rules;
  for (const VNKDrawn& each : vnkPageFindDrawn(page)) {
    const auto isBeside = [&each](const Rect& line) { return rectOverlapY(line, each.box); };
    const auto isIn = [&each](const VNKGrid& grid) { return rectHasPoint(grid.box, rectCentre(each.box)); };
    if (each.box.height() < kVNKRuleThin && each.box.width() > kVNKRuleThin && std::ranges::any_of(going, isBeside) &&
        std::ranges::none_of(staying, isBeside) && std::ranges::none_of(read->grids, isIn))
      rules.push_back(each.visual);
  }
  return rules;
}

}  // namespace

static int deleteSeen(DKPage* page, const DKPageText& text, const DKTextRange& range) {
  const VNKTextsFlow flow(page->doc);
  std::vector<DKTLStory*> stories;
  if (const int error = vnkPageBeginEdit(page, stories)) return error;
  std::vector<std::pair<DKTLStory*, std::vector<Marked>>> changing;
  std::map<const DKTLStory*, std::vector<Marked>> marked = findMarked(stories, page, text, range);
  for (DKTLStory* story : stories) {
    const auto own = marked.find(story);
    if (own == marked.end()) continue;
    join(*story, own->second);
    changing.emplace_back(story, std::move(own->second));
  }
  if (changing.empty()) return vnkErrorSet(VNK_NOT_IN_SCOPE, "This text cannot be changed");
  const std::vector<DKVisual*> rules = findRules(page, stories, changing);
  std::ranges::reverse(changing);  // what stands above others moves them
  for (const auto& [story, marked] : changing) {
    const int error = vnkChangeStory(*story, [&marked](DKTLStory& changed) {
      for (auto each = marked.rbegin(); each != marked.rend(); ++each) {
        DKTLSelection selection{&changed, each->first, each->end};
        if (const int failed = dkTLDeleteWithClauses(selection)) return failed;
      }
      return 0;
    });
    if (error) return error;
  }
  for (DKVisual* rule : rules)
    if (const int error = dkPageRemoveVisObject(page, rule)) return error;
  return 0;
}

// The texts all of whose letters are marked; none where others are marked in part.
static std::unordered_set<const DKVisual*> findWholeTexts(const DKPageText& text, const DKTextRange& range) {
  std::unordered_set<const DKVisual*> marked, others;
  for (std::size_t i = 0; i < text.text.size(); ++i)
    if (text.owners[i] && text.text[i] != u' ')
      (i >= range.first && i < range.first + range.length ? marked : others).insert(text.owners[i]);
  for (const DKVisual* each : others)
    if (marked.contains(each)) return {};
  return marked;
}

// Whether all words of one line of a program are marked: it stays as an empty one, as in any editor.
static bool isLineOfProgram(DKPage* page, const DKPageText& text, const DKTextRange& range) {
  const std::shared_ptr<const VNKPage> read = vnkPageRead(page);
  const auto isMarked = [&](const VNKLine& line) {
    std::size_t on = 0;
    for (std::size_t i = 0; i < text.text.size(); ++i) {
      if (!text.owners[i] || text.text[i] == u' ') continue;
      const Point middle = rectCentre(text.boxes[i]);
      const bool isOn = rectHasPoint({line.top, line.left, line.bottom, line.right}, middle);
      if (isOn != (i >= range.first && i < range.first + range.length)) return false;
      on += isOn;
    }
    return on > 0;
  };
  for (const VNKGalley& galley : read->galleys)
    for (const VNKPara& para : galley.paras)
      for (std::uint32_t i = para.first; para.props.keepLines && para.end - para.first > 1 && i < para.end; ++i)
        if (dkMatrixIsIdentity(read->turns[galley.turn]) && isMarked(read->lines[galley.lines[i]])) return true;
  return false;
}

// Whether all text of one cell is marked, and others in its row have some: it is to be empty, and the row stays with
// its number.
static bool isTextOfCell(DKPage* page, const DKPageText& text, const DKTextRange& range) {
  const std::shared_ptr<const VNKPage> read = vnkPageRead(page);
  const auto isTextOf = [&](const VNKGrid& grid) {
    DKMatrix upright;
    calcInverseMatrix(upright, read->turns[grid.turn]);
    const auto findCell = [&](std::size_t letter) {
      return vnkGridFindCell(grid, dkPointTransform(rectCentre(text.boxes[letter]), upright));
    };
    const int marked = findCell(range.first);
    if (!grid.ruled || marked < 0) return false;
    const VNKGridCell& own = grid.cells[static_cast<std::size_t>(marked)];
    bool others = false;
    for (std::size_t i = 0; i < text.text.size(); ++i) {
      if (!text.owners[i] || text.text[i] == u' ') continue;
      const int found = findCell(i);
      if ((found == marked) != (i >= range.first && i < range.first + range.length)) return false;
      if (found < 0 || found == marked) continue;
      const VNKGridCell& cell = grid.cells[static_cast<std::size_t>(found)];
      others |= cell.row == own.row && cell.rowSpan == own.rowSpan;
    }
    return others;
  };
  return std::ranges::any_of(read->grids, isTextOf);
}

// What stands by itself in the tree of the page goes with all that is drawn for it. Else texts close up by themselves;
// where that would harm others, the place is only emptied.
static int deleteSoundly(DKPage* page, const DKPageText& text, const DKTextRange& range) {
  if (isLineOfProgram(page, text, range)) return vnkPageEmptyText(page, text, range);
  const std::unordered_set<const DKVisual*> whole = findWholeTexts(text, range);
  if (!whole.empty() && !isTextOfCell(page, text, range)) {
    const VNKRowsGo rows(page, whole);
    const int error = vnkPageTakeNodes(page, whole);
    if (error != VNK_NOT_IN_SCOPE) return error ? error : rows.Share(vnkChangeStory);
    vnkErrorClear();
  }
  const VNKDeletion seen = vnkTryDeletion(page, text, range, deleteSeen);
  const bool harms = seen == VNKDeletion::Harmful || seen == VNKDeletion::Refused;
  return harms ? vnkPageEmptyText(page, text, range) : deleteSeen(page, text, range);
}

// Forms keep their numbers, for their instructions name them.
static int deleteAndCountOn(DKPage* page, const DKPageText& text, const DKTextRange& range) {
  if (vnkPageKeepsPlaces(page) || isTextOfCell(page, text, range)) return deleteSoundly(page, text, range);
  VNKCountedLabels numbers(page, text, range);
  const int error = deleteSoundly(page, text, numbers.range());
  return error ? error : numbers.CountOn();
}

int vnkPageDeleteText(DKPage* page, const DKPageText& text, const DKTextRange& range) {
  bool shown = false;
  if (const int error = vnkPageShowScanned(page, text, {&range, 1}, shown)) return error;
  if (!shown) return deleteAndCountOn(page, text, range);
  // It says the same, but lines can be read in another order now.
  const DKPageText now = vnkPageGetText(page);
  const istr wanted = text.text.substr(range.first, range.length);
  std::size_t first = now.text.rfind(wanted, range.first);
  if (first == istr::npos) first = now.text.find(wanted);
  if (first == istr::npos) return vnkErrorSet(VNK_NOT_IN_SCOPE, "This text cannot be changed");
  return deleteAndCountOn(page, now, {first, range.length});
}

namespace {

// What is selected, in the text of its page; nothing where that has other words between them.
struct Selected {
  DKPage* page = nullptr;
  DKPageText text;
  std::optional<DKTextRange> range;

  explicit Selected(const DKTLSelection& selection) {
    const std::vector<DKTLPageQuad> quads = dkTLSelectionGetBBoxes(selection);
    if (quads.empty()) return;
    page = const_cast<DKPage*>(quads.front().page);
    if (std::ranges::any_of(quads, [this](const DKTLPageQuad& each) { return each.page != page; })) return;
    text = vnkPageGetMarkedText(page);
    std::size_t first = istr::npos, end = 0, letters = 0, between = 0;
    for (std::size_t i = 0; i < text.text.size(); ++i) {
      if (!text.owners[i] || text.text[i] == u' ') continue;
      const Point middle = rectCentre(text.boxes[i]);
      if (std::ranges::none_of(quads, [&](const DKTLPageQuad& each) { return quadContainsPoint(each.quad, middle); }))
        continue;
      first = std::min(first, i);
      end = i + 1;
      ++letters;
    }
    for (std::size_t i = first; i < end; ++i) between += text.owners[i] && text.text[i] != u' ';
    if (letters > 0 && letters == between) range = DKTextRange{first, end - first};
  }
};

}  // namespace

// Behind the number of a section or clause, which is text like any other.
static bool isBehindNumber(const DKTLStory& story, std::uint32_t para, std::uint32_t at) {
  const istr before = dkTLGetStr(story, dkTLParaStart(story, para), at);
  const std::vector<VNKLabelNumber> numbers = vnkReadLabelNumbers(before);
  return !numbers.empty() &&
         std::ranges::all_of(istrview(before).substr(numbers.front().end + numbers.front().after.size()),
                             [](ichar c) { return vnkIsSpace(char32_t{c}); });
}

bool vnkSelectionHasSign(const DKTLSelection& selection) {
  const DKTLStory& story = *selection.story;
  const std::uint32_t first = dkTLParaOf(story, selection.begin());
  const std::uint32_t last = dkTLParaOf(story, std::max(selection.end(), selection.begin() + 1) - 1);
  if (selection.empty() || selection.end() + 1 < story.paras[last].end ||
      (selection.begin() > dkTLLabelEnd(story, first) && !isBehindNumber(story, first, selection.begin())))
    return false;
  const Selected selected(selection);
  if (!selected.range || isLineOfProgram(selected.page, selected.text, *selected.range) ||
      isTextOfCell(selected.page, selected.text, *selected.range))
    return false;
  return vnkPageCanTakeNodes(selected.page, findWholeTexts(selected.text, *selected.range)) ||
         (!vnkPageKeepsPlaces(selected.page) &&
          VNKCountedLabels(selected.page, selected.text, *selected.range).HasChanges());
}

int vnkSelectionTakeOut(const DKTLSelection& selection) {
  const Selected selected(selection);
  if (!selected.range) return vnkErrorSet(VNK_NOT_IN_SCOPE, "This text cannot be changed");
  return vnkPageDeleteText(selected.page, selected.text, *selected.range);
}
