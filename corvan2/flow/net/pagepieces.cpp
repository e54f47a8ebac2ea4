/*
 * Lists the visible, upright texts of a page from the lowest baseline up, so that they can be
 * found again after an edit. A text outside the story is known by its pointer, one of the story by
 * the number of counted letters before it, which comes from a map built before the page is walked.
 * The smaller functions are also for asking later, when a text may have moved or been unlinked.
 */
#include "corvan2/flow/net/pagepieces.h"

#include <algorithm>
#include <string_view>
#include <unordered_map>

#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextchars.h"

// What was taken out keeps its neighbours, but they don't know it.
bool vnkVisualIsThere(const DKVisual* visual) {
  // The neighbour is asked instead: its `next`, or the parent's `first` where there is none
  // before, must still lead here.
  return visual->parent && (visual->prev ? visual->prev->next : visual->parent->first) == visual;
}

static bool isUpright(const DKText* text) {
  const DKMatrix& m = text->matrix;
  return m.b == 0 && m.c == 0 && m.d > 0 && !text->font->vertical();
}

// The height is the baseline with the rise, not the box, so descenders don't change it: with d =
// 1.2, f = 100, rise 2 and size 10 it is 102.4, and the size 12.
std::optional<VNKWords> vnkTextGetWords(const DKText* text) {
  constexpr int kInvisible = 3;
  const DKMatrix& m = text->matrix;
  if (text->mode == kInvisible || text->pieceCount == 0 || !isUpright(text)) return {};
  return VNKWords{text, 0, {text->bbox.left, m.f + text->rise * m.d}, text->size * m.d};
}

// Some programs write the blanks between words as texts of their own, and those don't move with these.
static bool hasInk(const DKText* text) {
  // One code that reads as anything but a single blank is enough, even one that reads as nothing.
  bool any = false;
  for (std::uint32_t i = 0; i < text->pieceCount && !any; ++i) {
    const std::string_view bytes(text->pieces[i].bytes, text->pieces[i].length);
    for (std::size_t at = 0; at < bytes.size() && !any;) {
      const std::size_t from = at;
      const DKFontChar c = text->font->Next(bytes, at);
      any = dkTextOfCode(text->font, c.code, static_cast<int>(at - from)) != u" ";
    }
  }
  return any;
}

// The texts of a story by the letter that each begins with.
static std::unordered_map<const DKText*, std::uint32_t> findOwn(const DKTLStory& story, const DKPage* page) {
  std::unordered_map<const DKText*, std::uint32_t> own;
  std::uint32_t letters = 0, at = 0;
  const auto goTo = [&](std::uint32_t end) {
    for (; at < end; ++at) letters += vnkStoryCounts(story.chars[at]);
  };
  // `at` and `letters` only go forward, in step, so labels are passed over without being counted.
  for (const DKTLLine& line : story.lines) {
    if (story.galleys[line.galley].page != page) continue;
    goTo(line.first);
    for (const DKText* text : line.texts) {
      while (at < line.end && story.chars[at].code == kNoCode) goTo(at + 1);
      own.emplace(text, letters);
      std::size_t bytes = 0;
      for (std::uint32_t i = 0; i < text->pieceCount; ++i) bytes += text->pieces[i].length;
      // Characters without a code use up no bytes. Four bytes of two-byte codes take two
      // characters, and the next text begins behind them.
      for (; at < line.end && bytes > 0; goTo(at + 1))
        if (story.chars[at].code != kNoCode) bytes -= std::min<std::size_t>(bytes, story.chars[at].length);
    }
  }
  return own;
}

bool vnkTextIsValue(const DKText* text, bool first) {
  constexpr std::uint32_t kBytes = 28;  // some fonts have two for a letter
  std::uint32_t bytes = 0;
  for (std::uint32_t i = 0; i < text->pieceCount; ++i) bytes += text->pieces[i].length;
  if (bytes > kBytes) return false;
  int figures = 0, others = 0, between = 0;
  dkTextForEachChar(text, [&](const DKPlacedChar& c) {
    const istr read = dkTextOfCode(text->font, c.code, c.length);
    if (read.empty() || read.front() <= u' ') return;
    ++(read.front() < u'0' ? between : read.front() <= u'9' ? figures : others);
  });
  // "12.50" has four figures and a point, so it passes even as the first; "12" passes only
  // elsewhere. A colon counts among the others, so "10:30" is four to one.
  return figures > others && (!first || others + between > 0);
}

std::vector<VNKTextPiece> vnkPageFindPieces(const DKPage* page, const DKTLStory& story) {
  const std::unordered_map<const DKText*, std::uint32_t> own = findOwn(story, page);
  std::vector<VNKTextPiece> pieces;
  const DKGroup* root = dkPageGetContent(const_cast<DKPage*>(page))->root;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    if (each->kind != DKVisualKind::Text || each->excluded) continue;
    const auto* text = static_cast<const DKText*>(each);
    std::optional<VNKWords> words = vnkTextGetWords(text);
    if (!words || !hasInk(text)) continue;
    // The piece still keeps its own pointer to the text; only `words` changes to the letter.
    if (const auto found = own.find(text); found != own.end()) words->text = nullptr, words->at = found->second;
    pieces.push_back({*words, text->bbox.right, text});
  }
  // Binary searches by height and the grouping into rows rely on this order.
  std::ranges::sort(pieces, {}, [](const VNKTextPiece& piece) { return piece.words.begin.y; });
  return pieces;
}
