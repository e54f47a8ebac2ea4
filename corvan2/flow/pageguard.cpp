/*
 * Counts how many letters of a page lie on others, are crossed by lines or have no room in their
 * frame, and tells how much an edit of a story has added to that. Counts are kept with the
 * document for each page and made again only when its objects or its change count differ. A guard
 * that begins an edit stores them as the first ones; after the edit, Look counts again and adds up
 * what has grown on its pages. Pages with too much on them count as zero, so that typing does not
 * wait.
 */
#include "corvan2/flow/pageguard.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <unordered_map>
#include <unordered_set>

#include "corvan2/page/rules.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dkgalleyio.h"
#include "dkd/layout/dktlstory.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dkvisquery.h"

namespace {

constexpr double kBody = 0.65;   // of the size: nearly as high as capitals
constexpr double kCovers = 0.2;  // of the smaller letter
constexpr double kShadow = 0.8;  // points from a letter to itself, drawn twice
constexpr double kInner = 0.2;   // of a letter, at each side: there lines touch it only

struct Letter {
  Rect body;
  std::uint32_t code;
};

bool isShadow(const Letter& a, const Letter& b) {
  return a.code == b.code && std::fabs(a.body.left - b.body.left) < kShadow &&
         std::fabs(a.body.bottom - b.body.bottom) < kShadow;
}

// Blanks, and the dots of leaders, hide nothing.
bool isSeen(const DKText* text, const DKPlacedChar& c) {
  const istr read = dkTextOfCode(text->font, c.code, c.length);
  return c.next.x > c.pen.x && read != u" " && read != u"." && read != u"\u00a0";
}

// Slanted letters lean over the next ones.
DKMatrix withoutSlant(DKMatrix matrix) {
  // Takes from the second axis its part along the first, which makes them perpendicular: a = 1, b
  // = 0, c = 0.2, d = 1 gives a slant of 0.2, and c becomes 0. A first axis without length would
  // divide by zero, so its slant is 0.
  const double along = matrix.a * matrix.a + matrix.b * matrix.b;
  const double slant = along > 0 ? (matrix.a * matrix.c + matrix.b * matrix.d) / along : 0;
  matrix.c -= slant * matrix.a;
  matrix.d -= slant * matrix.b;
  return matrix;
}

std::vector<Letter> lettersOf(const DKText* text) {
  std::vector<Letter> letters;
  dkTextForEachChar(text, [&](const DKPlacedChar& c) {
    if (!isSeen(text, c)) return;
    const Quad body =
        dkQuadTransform({{{c.pen.x, 0}, {c.pen.x, kBody}, {c.next.x, kBody}, {c.next.x, 0}}}, withoutSlant(c.matrix));
    letters.push_back({rectFromQuad(body), c.code});
  });
  return letters;
}

// A text by what its letters cover, which are only looked at where something else is.
struct Text {
  const DKText* text;
  Rect body;
  std::vector<Letter> letters = {};  ///< from left to right
  double widest = 0;
  bool read = false;
  const std::vector<Letter>& Letters() {
    // The flag is set before the letters are read, so a text without seen letters isn't read
    // again. `widest` holds only after this call.
    if (std::exchange(read, true)) return letters;
    letters = lettersOf(text);
    std::ranges::sort(letters, {}, [](const Letter& letter) { return letter.body.left; });
    for (const Letter& letter : letters) widest = std::max(widest, letter.body.width());
    return letters;
  }
};

// A cheap box for finding pairs, made without reading letters. With a size of 10, a baseline at
// 100 and no scaling or rise, it reaches from 100 to 106.5. Turned or slanted text takes its whole
// box instead, which may be larger; its letters decide later.
Rect bodyOf(const DKText* text) {
  const DKMatrix& m = text->matrix;
  if (m.b != 0 || m.c != 0) return text->bbox;
  const double base = m.f + text->rise * m.d, top = base + kBody * text->size * m.d;
  return {std::max(base, top), text->bbox.left, std::min(base, top), text->bbox.right};
}

// Scans have invisible text, too.
bool hasNoRoom(const DKText* text) {
  return text->layout && text->layout->frame && text->layout->frame->overset;
}

// `hidden`: letters of frames that have no room for them.
std::vector<Text> textsOf(DKPage* page, int& hidden) {
  std::vector<Text> texts;
  const DKGroup* root = dkPageGetContent(page)->root;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    const auto* text = each->kind == DKVisualKind::Text ? static_cast<const DKText*>(each) : nullptr;
    if (!text || text->excluded) continue;
    if (text->mode == 3 && hasNoRoom(text)) hidden += static_cast<int>(lettersOf(text).size());
    if (text->mode != 3 && !text->font->vertical() && !dkVisIsCutOff(page, text)) texts.push_back({text, bodyOf(text)});
  }
  // findPairs relies on this order to stop early.
  std::ranges::sort(texts, {}, [](const Text& text) { return text.body.bottom; });
  return texts;
}

// The smaller letter sets the measure: of areas 30 and 130, more than 6 must be shared. Measured
// by the larger one, a small letter in a big one would hardly count.
bool liesOn(const Letter& one, const Letter& other) {
  Rect both;
  return rectIntersect(both, one.body, other.body) &&
         rectArea(both) > kCovers * std::min(rectArea(one.body), rectArea(other.body));
}

// What is known of a page, for each key asks again.
struct KnownPages {
  struct Known {
    // Weak, so that what is known keeps no objects alive, and a new content is never taken for one
    // that is gone.
    std::weak_ptr<const void> life;  ///< of the page's objects
    std::uint32_t changeCount = 0;
    bool dense = false;  ///< to look at it takes longer than people wait for a key
    std::unordered_set<const DKText*> watermarks;
    VNKHarm now, first;            ///< and before its text was edited
    std::weak_ptr<const void> by;  ///< the life of the story that is edited
  };
  std::unordered_map<DKRef, Known> pages;
};

class HarmCounter {
 public:
  HarmCounter(DKPage* page, KnownPages::Known& known)
      : page_(page), known_(known), texts_(textsOf(page, harm_.hidden)) {}

  // The order matters: watermarks are found from the pairs, and both must be there before letters
  // are counted. Watermarks are kept through later edits, since only a page with new objects is
  // fresh. When the looks run out, the counts are incomplete and are dropped.
  VNKHarm Run(bool fresh) {
    findPairs();
    if (fresh) findWatermarks();
    for (const auto& [lower, upper] : pairs_)
      if (!isWatermark(*lower) && !isWatermark(*upper)) harm_.lying += countLying(*lower, *upper);
    harm_.crossed = countCrossed();
    known_.dense = looks_ <= 0;
    return known_.dense ? VNKHarm() : harm_;
  }

 private:
  bool isWatermark(const Text& text) const { return known_.watermarks.contains(text.text); }
  // Once it has said no it goes on doing so, which ends all loops that ask it. Where a search asks
  // `!mayLook()`, it stops as if it had found something; that does no harm, as Run then drops the
  // result.
  bool mayLook() { return looks_ > 0 && --looks_ > 0; }

  void findPairs() {
    for (auto lower = texts_.begin(); lower != texts_.end(); ++lower)
      for (auto upper = lower + 1; upper != texts_.end() && upper->body.bottom < lower->body.top && mayLook(); ++upper)
        if (upper->body.left < lower->body.right && upper->body.right > lower->body.left)
          pairs_.emplace_back(&*lower, &*upper);
  }

  // Counts pairs, so one letter over two others counts twice. Both texts are sorted by their left
  // edges, so `from` never has to go back: with a widest letter of 6, those that begin at 94 or
  // before can't reach one at 100.
  int countLying(Text& a, Text& b) {
    const bool same = a.text->font == b.text->font;
    int pairs = 0;
    auto from = b.Letters().begin();
    const auto end = b.Letters().end();
    for (const Letter& one : a.Letters()) {
      while (from != end && from->body.left + b.widest <= one.body.left) ++from;
      for (auto other = from; other != end && other->body.left < one.body.right && mayLook(); ++other)
        pairs += liesOn(one, *other) && !(same && isShadow(one, *other));
    }
    return pairs;
  }

  // Large letters over several texts, before anybody has changed these.
  void findWatermarks() {
    constexpr double kLarge = 3;  // times the size of those
    constexpr int kLeast = 3;
    std::unordered_map<const DKText*, int> covered;
    for (const auto& [lower, upper] : pairs_) {
      const double a = sizeOf(*lower), b = sizeOf(*upper);
      // A size of 60 over 12 counts, as 60 > 36; over 20 it doesn't. A text needs three such
      // smaller ones to be a watermark.
      if (a > kLarge * b) ++covered[lower->text];
      if (b > kLarge * a) ++covered[upper->text];
    }
    known_.watermarks.clear();
    for (const auto& [text, count] : covered)
      if (count >= kLeast) known_.watermarks.insert(text);
  }
  static double sizeOf(const Text& text) {
    return text.text->size * std::hypot(text.text->matrix.c, text.text->matrix.d);
  }

  // A line through words begins and ends with them.
  bool isStrike(const Rect& rule) {
    constexpr double kNear = 1.5;  // points
    const auto endsWith = [&](auto Rect::*edge) {
      return std::ranges::any_of(texts_, [&](const Text& each) {
        return !mayLook() || (std::fabs(each.body.*edge - rule.*edge) < kNear && rectOverlapY(each.body, rule));
      });
    };
    return rule.height() < kNear && endsWith(&Rect::left) && endsWith(&Rect::right);
  }

  int countCrossed() {
    std::vector<Rect> rules = vnkPageFindRules(page_);
    std::erase_if(rules, [this](const Rect& rule) { return isStrike(rule); });
    std::ranges::sort(rules, {}, &Rect::bottom);
    // These never fall, so they can be searched by halves though the tops of the rules themselves
    // are in no order. With tops of 700, 21 and 31 they are 700, 700, 700: the tall first rule
    // keeps the later ones in the range, and isThere sorts them out.
    std::vector<double> tops;  // the highest of a rule and those before it
    for (const Rect& rule : rules) tops.push_back(std::max(tops.empty() ? rule.top : tops.back(), rule.top));
    int crossed = 0;
    for (Text& text : texts_) {
      const Rect& body = text.body;
      const auto isThere = [&](const Rect& rule) {
        return rule.top > body.bottom && rule.right > body.left && rule.left < body.right;
      };
      // Rules from `end` on begin at or above the text; those before `first` all end at or below
      // it.
      const auto end = std::ranges::lower_bound(rules, body.top, {}, &Rect::bottom) - rules.begin();
      const auto first = std::ranges::upper_bound(tops, body.bottom) - tops.begin();
      std::vector<const Rect*> there;
      for (auto i = first; i < end && mayLook(); ++i)
        if (isThere(rules[static_cast<std::size_t>(i)])) there.push_back(&rules[static_cast<std::size_t>(i)]);
      if (there.empty() || isWatermark(text)) continue;
      crossed += static_cast<int>(std::ranges::count_if(text.Letters(), [&](const Letter& letter) {
        Rect inner = letter.body;
        // A letter 10 wide keeps its middle 6, so a line under it or beside it that only touches
        // it doesn't count.
        rectGrow(inner, -kInner * inner.width(), -kInner * inner.height());
        return std::ranges::any_of(there, [&](const Rect* rule) {
          return !mayLook() || (rectOverlapX(*rule, inner) && rectOverlapY(*rule, inner));
        });
      }));
    }
    return crossed;
  }

  DKPage* page_;
  KnownPages::Known& known_;
  int looks_ = 3'000'000;  // that are left for comparing letters, texts and lines
  // Must stay before `texts_`: members are made in this order, and textsOf already writes to
  // `harm_.hidden`.
  VNKHarm harm_;
  std::vector<Text> texts_;
  // Points into `texts_`, which must not grow or be sorted again once pairs are found.
  std::vector<std::pair<Text*, Text*>> pairs_;
};

}  // namespace

// Stops at the limit, so even a huge page costs no more than 6000 steps. The content must be there
// already; `look` gets it first.
bool vnkPageIsMap(const DKPage* page) {
  constexpr int kMost = 6000;
  const DKGroup* root = page->content->root;
  int objects = 0;
  for (const DKVisual* each = root->first; each && objects < kMost; each = dkVisGetNextInTree(each, root)) ++objects;
  return objects == kMost;
}

// Whether the page has changed since it was looked at.
static bool look(DKPage* page, KnownPages::Known& known) {
  const std::shared_ptr<const void> life = dkPageGetContent(page)->life;
  const bool fresh = known.life.lock() != life;
  if (!fresh && known.changeCount == page->changeCount) return false;
  known.life = life;
  known.changeCount = page->changeCount;
  // A dense page stays so through its edits and is tried again only with new objects.
  known.dense &= !fresh;
  known.now = known.dense || vnkPageIsMap(page) ? VNKHarm() : HarmCounter(page, known).Run(fresh);
  return true;
}

// Counts all harm on the page, also what was there before any edit. Zero may also mean that the
// page has too much on it to be looked at.
VNKHarm vnkPageCountHarm(DKPage* page) {
  KnownPages::Known& known = dkDocCache<KnownPages>(page->doc).pages[page->ref];
  look(page, known);
  return known.now;
}

VNKPageGuard::VNKPageGuard(const DKTLStory& story, bool begins) {
  constexpr int kBehind = 2;  // pages that its text pushes others to
  DKDoc* doc = story.pages.front().page->doc;
  auto& pages = dkDocCache<KnownPages>(doc).pages;
  const int first = dkDocFindPage(doc, story.pages.front().page->ref),
            last = dkDocFindPage(doc, story.pages.back().page->ref);
  // A first page that isn't found gives a negative number, and the loop doesn't run.
  for (int i = first; i >= 0 && i <= std::min(last + kBehind, dkDocGetPageCount(doc) - 1); ++i) {
    DKPage* page = doc->pages[static_cast<std::size_t>(i)].page.get();
    if (!page || !page->content) continue;
    KnownPages::Known& known = pages[page->ref];
    const bool changed = look(page, known);
    // Read before `by` is set below, or every page would seem to be this story's own.
    const bool own = known.by.lock() == story.life;
    // What one letter after the other does is one edit.
    if (begins && (!own || changed)) known.first = known.now;
    if (begins) known.by = story.life;
    // Without `begins`, only pages that an earlier guard marked for this story have first counts
    // to compare with.
    if (begins || own) pages_.push_back(page->ref);
  }
}

VNKHarm VNKPageGuard::Look(const DKTLStory& story) const {
  VNKHarm harm;
  DKDoc* doc = story.pages.front().page->doc;
  auto& pages = dkDocCache<KnownPages>(doc).pages;
  for (const DKRef ref : pages_) {
    const int number = dkDocFindPage(doc, ref);
    DKPage* page = number < 0 ? nullptr : doc->pages[static_cast<std::size_t>(number)].page.get();
    if (!page || !page->content) continue;
    KnownPages::Known& known = pages[ref];
    look(page, known);
    // Each page is held at zero by itself: 3 fewer on one page don't make up for 2 more on the
    // next, which still gives 2.
    harm.hidden += std::max(known.now.hidden - known.first.hidden, 0);
    harm.lying += std::max(known.now.lying - known.first.lying, 0);
    harm.crossed += std::max(known.now.crossed - known.first.crossed, 0);
  }
  return harm;
}

// Compares with the counts from before the edit that a guard began. Where none did for this story,
// there are no pages to look at and nothing has grown.
bool vnkStoryHarmsPages(const DKTLStory& story) {
  return VNKPageGuard(story, false).Look(story).Any();
}
