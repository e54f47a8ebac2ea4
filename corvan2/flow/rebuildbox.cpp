// The texts of a page say in which frame they stand (dkgalleyio.h): a box is rebuilt by changing what they say. The
// words in it are then read as if they stood on the page alone, which finds their paragraphs.
#include "corvan2/flow/rebuildbox.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/lines/boldcopies.h"
#include "corvan2/page/lines/storedgalleys.h"
#include "corvan2/page/readpage.h"

#include <algorithm>
#include <map>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/stories.h"
#include "corvan2/flow/textboxes.h"
#include "corvan2/page/basics/vnkpage.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dkgalleyio.h"
#include "dkd/layout/dktlmake.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextsplit.h"
#include "dkd/visual/dktreeedit.h"
#include "global/vnkerror.h"

namespace {

using Texts = std::unordered_set<DKText*>;

bool isHidden(const DKTLLine& line) {
  return line.flags & DKTL_LINE_OVERSET;
}

class Rebuild {
 public:
  Rebuild(DKPage* page, std::span<const Quad> areas) : page_(page), areas_(areas) {}

  int Run() {
    if (const int error = dkPageCheckEditable(page_)) return error;
    if (const int error = vnkPageBeginEdit(page_, stories_)) return error;  // now all texts say where they stand
    cutTexts();
    if (const int error = leaveChains()) return error;
    if (taken_.empty()) return vnkErrorSet(VNK_DOES_NOT_EXIST, "There is no text here");
    for (const DKTLStory* story : stories_)
      for (std::uint32_t i = 0; i < story->galleys.size(); ++i)
        if (story->galleys[i].page == page_) takeFrom(*story, i);
    for (DKText* text : taken_) text->layout = nullptr;
    const int error = makeBox();
    ++page_->changeCount;
    return error;
  }

 private:
  // ---- What is taken

  bool isWanted(const VNKPage& page, const VNKWord& word) const {
    const double middle = word.base + static_cast<double>(word.ascent + word.descent) / 2;
    const Point place = dkPointTransform({(word.left + word.right) / 2, middle}, page.turns[word.turn]);
    return std::any_of(areas_.begin(), areas_.end(), [&](const Quad& area) { return quadContainsPoint(area, place); });
  }
  template <class Visit>
  static void forEachWord(const VNKPage& page, const Visit& visit) {
    for (const VNKGalley& galley : page.galleys)
      for (const std::uint32_t line : galley.lines)
        if (!vnkLineIsOverset(page, page.lines[line]))
          for (const std::uint32_t word : page.lines[line].words) visit(page.words[word]);
  }

  // Some texts lie in an area with a part of their words only.
  void cutTexts() {
    const std::shared_ptr<const VNKPage> page = vnkPageRead(page_);
    std::unordered_map<DKText*, std::map<std::uint32_t, bool>> texts;
    forEachWord(*page, [&](const VNKWord& word) {
      const bool wanted = isWanted(*page, word);
      texts[word.text][word.first] = wanted;
      for (const VNKCopy& copy : vnkWordGetCopies(*page, word)) texts[copy.text][copy.first] = wanted;
    });
    for (const auto& [text, words] : texts) {
      for (auto word = words.rbegin(); word != words.rend() && std::next(word) != words.rend(); ++word)
        if (word->second != std::next(word)->second) dkContentSplitTextAt(*dkPageGetContent(page_), text, word->first);
    }
    ++page_->changeCount;
  }

  // Those that run as most of them do, with what is printed over them to make them bold.
  void findTaken() {
    const std::shared_ptr<const VNKPage> page = vnkPageRead(page_);
    std::map<std::uint16_t, Texts> byTurn;
    forEachWord(*page, [&](const VNKWord& word) {
      if (!isWanted(*page, word)) return;
      byTurn[word.turn].insert(word.text);
      for (const VNKCopy& copy : vnkWordGetCopies(*page, word)) byTurn[word.turn].insert(copy.text);
    });
    const auto fewer = [](const auto& a, const auto& b) { return a.second.size() < b.second.size(); };
    const auto most = std::max_element(byTurn.begin(), byTurn.end(), fewer);
    taken_ = most == byTurn.end() ? Texts() : most->second;
  }
  bool isTaken(DKText* text) const { return taken_.contains(text); }

  // A box that loses all of its text can't be a link in a chain any more.
  int leaveChains() {
    for (;;) {
      if (const int error = vnkPageBeginEdit(page_, stories_)) return error;
      findTaken();
      DKTLStory* linked = nullptr;
      std::uint32_t number = 0;
      for (DKTLStory* story : stories_) {
        for (std::uint32_t i = 0; i < story->galleys.size(); ++i) {
          bool any = false, rest = false, hidden = false;
          for (const DKTLLine& line : dkTLGalleyGetLines(*story, i)) {
            hidden |= isHidden(line);
            for (DKText* text : line.texts) (isTaken(text) ? any : rest) = true;
          }
          if (any && hidden) return vnkErrorSet(VNK_NOT_AVAILABLE, "Some text has no room in this text box");
          if (any && !rest && story->galleys.size() > 1) linked = story, number = i;
        }
      }
      if (!linked) return 0;
      const auto unlink = [number](DKTLStory& story) { return vnkUnlinkGalley(story, number); };
      if (const int error = vnkChangeStory(*linked, unlink)) return error;
    }
  }

  // ---- What is left

  // The text that begins a line says how the one before it ended.
  void takeFrom(const DKTLStory& story, std::uint32_t number) {
    const DKTLGalley& galley = story.galleys[number];
    std::optional<DKTLLineEnd> before;  // behind lines that are gone
    DKText* left = nullptr;
    Rect box;
    std::uint32_t count = 0;
    bool any = false, cut = false;
    for (const DKTLLine& line : story.lines) {
      if (line.galley != number || line.texts.empty() || !line.texts.front()->layout) continue;
      const DKTextLayout begin = *line.texts.front()->layout;
      DKText* first = nullptr;
      std::uint32_t rest = 0;
      for (DKText* text : line.texts) {
        if (isTaken(text)) continue;
        if (!first) first = text;
        ++rest;
      }
      any |= rest < line.texts.size();
      cut |= rest > 0 && rest < line.texts.size();
      if (!first || !first->layout) {
        before = std::max(before, begin.lineBefore);
        continue;
      }
      DKTextLayout& layout = *first->layout;
      layout.lineBefore = left ? std::max(begin.lineBefore, before) : DKTLLineEnd::Wrap;
      layout.ends = left && layout.lineBefore >= DKTLLineEnd::Break ? std::max<std::uint16_t>(begin.ends, 1) : 0;
      layout.blanksBefore = begin.blanksBefore;
      before.reset();
      const Rect own = rest == line.texts.size() ? dkTLLineGetBox(line) : boxOfRest(galley, line);
      box = left ? rectUnion(box, own) : own;
      left = first;
      count += rest;
    }
    if (!any || !left) return;
    DKTextFrame& frame = *left->layout->frame;
    if (!cut) {
      box.left = galley.box.left;
      box.right = galley.box.right;
    }
    frame.quad = dkQuadTransform(quadFromRect(box), galley.turn);
    frame.texts = count;
    if (before && frame.lastLine) frame.lastLine = DKTLLineEnd::Para;
    dkVisSetChanged(page_, left);
  }
  Rect boxOfRest(const DKTLGalley& galley, const DKTLLine& line) const {
    Rect box = dkTLLineGetBox(line);
    DKMatrix upright;
    if (!calcInverseMatrix(upright, galley.turn)) return box;
    double left = box.right, right = box.left;
    for (DKText* text : line.texts) {
      if (isTaken(text)) continue;
      const Rect own = dkRectTransform(text->bbox, upright);
      left = std::min(left, own.left);
      right = std::max(right, own.right);
    }
    return {box.top, left, box.bottom, right};
  }

  // ---- The new box

  int makeBox() {
    const std::shared_ptr<const VNKPage> page = vnkPageRead(page_);
    struct Begin {
      double base, left, size;
      DKText* text;
    };
    std::unordered_map<DKText*, Begin> begins;
    Rect box;
    std::uint16_t turn = 0;
    forEachWord(*page, [&](const VNKWord& word) {
      if (!isTaken(word.text)) return;
      const Rect own{word.base + static_cast<double>(word.ascent), word.left,
                     word.base + static_cast<double>(word.descent), word.right};
      box = begins.empty() ? own : rectUnion(box, own);
      turn = word.turn;
      const auto [known, fresh] = begins.try_emplace(word.text, Begin{word.base, word.left, word.size, word.text});
      if (!fresh && word.left < known->second.left) known->second.left = word.left;
    });
    std::vector<Begin> order;
    for (const auto& [text, begin] : begins) order.push_back(begin);
    std::sort(order.begin(), order.end(), [](const Begin& a, const Begin& b) { return a.base > b.base; });
    VNKChain& pool = dkPageGetContent(page_)->pool;
    auto* frame = pool.New<DKTextFrame>();
    frame->quad = dkQuadTransform(quadFromRect(box), page->turns[turn]);
    for (std::size_t i = 0; i < order.size();) {
      std::size_t end = i + 1;
      while (end < order.size() && order[end].base > order[i].base - kVNKInRow * order[i].size) ++end;
      const auto row = order.begin() + static_cast<std::ptrdiff_t>(i);
      const auto behind = order.begin() + static_cast<std::ptrdiff_t>(end);
      const DKText* first =
          std::min_element(row, behind, [](const Begin& a, const Begin& b) { return a.left < b.left; })->text;
      for (; i < end; ++i) {
        auto* layout = pool.New<DKTextLayout>();
        layout->frame = frame;
        if (order[i].text == first) layout->lineBefore = DKTLLineEnd::Wrap;
        order[i].text->layout = layout;
        ++frame->texts;
      }
    }
    if (const int error = vnkPageStoreBox(page_, frame)) return error;
    for (const Begin& each : order) dkVisSetChanged(page_, each.text);
    return 0;
  }

  DKPage* page_;
  std::span<const Quad> areas_;
  std::vector<DKTLStory*> stories_;
  Texts taken_;
};

}  // namespace

bool vnkGalleyHasOtherText(const DKTLStory& story, std::uint32_t number) {
  const DKTLGalley& galley = story.galleys[number];
  const Quad area = dkQuadTransform(quadFromRect(galley.box), galley.turn);
  std::vector<DKTLStory*> stories;
  if (vnkPageBeginEdit(galley.page, stories)) return vnkErrorClear(), false;
  for (const DKTLStory* other : stories) {
    for (const DKTLLine& line : other->lines) {
      const DKTLGalley& own = other->galleys[line.galley];
      if (own.page != galley.page || (other == &story && line.galley == number) || isHidden(line) || line.width <= 0)
        continue;
      if (quadContainsPoint(area, dkPointTransform(rectCentre(dkTLLineGetBox(line)), own.turn))) return true;
    }
  }
  return false;
}

int vnkPageRebuildBox(DKPage* page, std::span<const Quad> areas) {
  return Rebuild(page, areas).Run();
}
