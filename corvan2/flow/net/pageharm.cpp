#include "corvan2/flow/net/pageharm.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <utility>
#include <vector>

#include "corvan2/flow/net/framewhite.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/unseen.h"
#include "dkd/document/dkpage.h"
#include "dkd/file/dkstream.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkfield.h"
#include "dkd/layout/dkgalleyio.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dkvisquery.h"

namespace {

constexpr double kBody = 0.65;    // of the size: nearly as high as capitals
constexpr double kCovers = 0.2;   // of the smaller letter
constexpr double kTwice = 0.8;    // points from a letter to itself, drawn twice
constexpr double kShadow = 0.08;  // ems from a letter to its shadow
constexpr double kInner = 0.2;    // of a letter, at each side: there lines touch it only
constexpr double kNear = 0.88;    // ems between baselines: letters with tails touch those below them

// ---- Letters

struct Letter {
  Rect body;
  std::uint32_t code;
};

bool isShadow(const Letter& a, const Letter& b, double size) {
  const double reach = std::max(kTwice, kShadow * size);
  return a.code == b.code && std::fabs(a.body.left - b.body.left) < reach &&
         std::fabs(a.body.bottom - b.body.bottom) < reach;
}

// Blanks, the dots of leaders, and underscores, which people write on, hide nothing.
bool isSeen(const DKText* text, const DKPlacedChar& c) {
  const istr read = dkTextOfCode(text->font, c.code, c.length);
  return c.next.x > c.pen.x && read != u" " && read != u"." && read != u"_" && read != u"\u00a0";
}

// Slanted letters lean over the next ones.
DKMatrix withoutSlant(DKMatrix matrix) {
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

bool liesOn(const Letter& one, const Letter& other) {
  Rect both;
  return rectIntersect(both, one.body, other.body) &&
         rectArea(both) > kCovers * std::min(rectArea(one.body), rectArea(other.body));
}

// A text by what its letters cover, which are only looked at where something else is.
struct Text {
  const DKText* text;
  Rect body;
  int order;  ///< in which the page is drawn
  double size;
  bool upright;
  std::vector<Letter> letters = {};  ///< from left to right
  double widest = 0;
  bool read = false;
  const std::vector<Letter>& Letters() {
    if (std::exchange(read, true)) return letters;
    letters = lettersOf(text);
    std::ranges::sort(letters, {}, [](const Letter& letter) { return letter.body.left; });
    for (const Letter& letter : letters) widest = std::max(widest, letter.body.width());
    return letters;
  }
};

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

// ---- What texts stand on or lie under

std::optional<DKRGB> colourOf(const DKColour& colour) {
  return colour.space && !colour.isPattern() ? std::optional(colour.rgb()) : std::nullopt;
}

// How bright a colour is for the eye: yellow is nearly white.
float brightnessOf(const DKRGB& colour) {
  constexpr float kGamma = 2.2F;
  return 0.21F * std::pow(colour.r, kGamma) + 0.72F * std::pow(colour.g, kGamma) + 0.07F * std::pow(colour.b, kGamma);
}

bool isAlike(const DKRGB& a, const DKRGB& b) {
  constexpr float kSeen = 0.12F, kPale = 0.85F;
  constexpr float kLeastGreen = 0.89F;  // of all pale colours; few letters have any
  return std::max({std::fabs(a.r - b.r), std::fabs(a.g - b.g), std::fabs(a.b - b.b)}) < kSeen ||
         (std::min(a.g, b.g) > kLeastGreen && std::min(brightnessOf(a), brightnessOf(b)) > kPale);
}

// A picture or a filled shape that is larger than letters, or a field.
struct Ground {
  Rect box;
  int order;
  bool opaque;
  std::optional<DKRGB> colour;  ///< nothing for what has several
};

// Boxes with round corners are one shape, too. Others have holes.
bool isOneShape(const DKPath& path) {
  constexpr std::uint32_t kMost = 12;  // operators
  return path.opCount <= kMost && std::count(path.ops, path.ops + path.opCount, DKPath::Move) == 1;
}

bool isOpaque(const DKVisual* visual) {
  constexpr double kOpaque = 0.9;
  if (visual->gstate->fillAlpha < kOpaque || visual->gstate->blend != DKBlend::Normal) return false;
  if (visual->kind != DKVisualKind::Image) return isOneShape(static_cast<const DKPathObject*>(visual)->path);
  const DKDict* dict = static_cast<const DKImage*>(visual)->stream->dict;
  return !dkDictFind(dict, DKN.SMask) && !dkDictFind(dict, DKN.Mask) && !dkDictFind(dict, DKN.ImageMask);
}

bool isGround(const DKVisual* visual) {
  constexpr double kLeast = 5;  // points
  if (std::min(visual->bbox.width(), visual->bbox.height()) < kLeast) return false;
  return visual->kind == DKVisualKind::Path ? static_cast<const DKPathObject*>(visual)->fill
                                            : visual->kind != DKVisualKind::Group;
}

// ---- Things by their height, to find those at a place

template <class Item>
class ByHeight {
 public:
  explicit ByHeight(std::vector<Item> items) : items_(std::move(items)) {
    std::ranges::sort(items_, {}, [](const Item& item) { return boxOf(item).bottom; });
    for (const Item& item : items_)
      tops_.push_back(std::max(tops_.empty() ? boxOf(item).top : tops_.back(), boxOf(item).top));
  }
  /// Gives those that a box touches.
  std::vector<const Item*> FindAt(const Rect& box, int& looks) const {
    const auto end = std::ranges::lower_bound(items_, box.top, {}, [](const Item& item) { return boxOf(item).bottom; });
    const auto first = std::ranges::upper_bound(tops_, box.bottom) - tops_.begin();
    std::vector<const Item*> found;
    for (auto each = items_.begin() + first; each < end && --looks > 0; ++each) {
      const Rect& own = boxOf(*each);
      if (own.top > box.bottom && own.right > box.left && own.left < box.right) found.push_back(&*each);
    }
    return found;
  }

 private:
  static const Rect& boxOf(const Rect& item) { return item; }
  static const Rect& boxOf(const Ground& item) { return item.box; }
  std::vector<Item> items_;
  std::vector<double> tops_;  ///< the highest of an item and those before it
};

// ---- A page

class HarmCounter {
 public:
  HarmCounter(DKPage* page, int& looks) : page_(page), looks_(looks) {
    readPage();
    findPairs();
  }

  VNKHarm Run(const std::unordered_set<const DKText*>& watermarks) {
    std::erase_if(pairs_, [&watermarks](const auto& pair) {
      return watermarks.contains(pair.first->text) || watermarks.contains(pair.second->text);
    });
    const ByHeight grounds(std::move(grounds_));
    for (const auto& [lower, upper] : pairs_) {
      if (const int lying = countLying(*lower, *upper);
          lying > 0 && !isCovered(*lower, grounds) && !isCovered(*upper, grounds))
        harm_.lying += lying;
      harm_.pressed += countPressed(*lower, *upper);
    }
    countCrossed(watermarks);
    countUnseen(grounds);
    return harm_;
  }

  std::unordered_set<const DKText*> FindWatermarks() const {
    constexpr double kLarge = 3;  // times the size of those
    constexpr int kLeast = 3;
    std::unordered_map<const DKText*, int> covered;
    for (const auto& [lower, upper] : pairs_) {
      if (lower->size > kLarge * upper->size) ++covered[lower->text];
      if (upper->size > kLarge * lower->size) ++covered[upper->text];
    }
    std::unordered_set<const DKText*> found;
    for (const auto& [text, count] : covered)
      if (count >= kLeast) found.insert(text);
    return found;
  }

 private:
  bool mayLook() { return looks_ > 0 && --looks_ > 0; }

  void readPage() {
    const DKGroup* root = dkPageGetContent(page_)->root;
    int order = 0;
    for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root), ++order) {
      if (each->excluded) continue;
      if (each->kind == DKVisualKind::Text)
        addText(static_cast<const DKText*>(each), order);
      else if (Rect seen; each->kind != DKVisualKind::Group && vnkGetDrawnBox(page_, each, seen)) {
        if (isGround(each)) addGround(each, seen, order);
        if (const std::optional<Rect> bar = vnkFindBar(each, seen)) bars_.push_back(*bar);
      }
    }
    std::ranges::sort(texts_, {}, [](const Text& text) { return text.body.bottom; });
    // People write on the paper where an empty field takes no text.
    const auto isOpen = [](const DKDict* widget) {
      return dkAcroFormGetKind(widget) != DKFieldKind::Text || !(dkFieldGetFlags(widget) & DK_FIELD_READ_ONLY) ||
             !dkAcroFormGetValue(widget).empty();
    };
    for (const DKDict* widget : dkPageGetWidgets(page_))
      if (Rect box; isOpen(widget) && dkAnnotGetRect(widget, box)) grounds_.push_back({box, order, true, {}});
  }

  void addText(const DKText* text, int order) {
    constexpr int kInvisible = 3;
    if (text->mode == kInvisible && hasNoRoom(text)) harm_.hidden += static_cast<int>(lettersOf(text).size());
    const bool isClear = text->mode == 0 && text->gstate->fillAlpha == 0;  // below words with a soft shadow
    if (text->mode == kInvisible || isClear || text->font->vertical()) return;
    if (dkVisIsCutOff(page_, text) || !rectOverlap(text->bbox, page_->cropBox)) {
      harm_.unseen += static_cast<int>(lettersOf(text).size());
      return;
    }
    const DKMatrix& m = text->matrix;
    const Rect body = bodyOf(text);
    if (!rectInside(body, page_->cropBox))
      harm_.unseen += static_cast<int>(std::ranges::count_if(lettersOf(text), [this](const Letter& letter) {
        return !rectHasPoint(page_->cropBox, rectCentre(letter.body));
      }));
    texts_.push_back({text, body, order, text->size * std::hypot(m.c, m.d), m.b == 0 && m.c == 0});
  }

  void addGround(const DKVisual* visual, const Rect& seen, int order) {
    const bool opaque = visual->kind != DKVisualKind::Shading && isOpaque(visual);
    const bool plain = opaque && visual->kind == DKVisualKind::Path;
    grounds_.push_back({seen, order, opaque, plain ? colourOf(visual->gstate->fill) : std::nullopt});
  }

  // Texts that lie on each other, or nearly do.
  void findPairs() {
    for (auto lower = texts_.begin(); lower != texts_.end(); ++lower) {
      const double top = std::max(lower->body.top, lower->upright ? lower->body.bottom + kNear * lower->size : 0);
      for (auto upper = lower + 1; upper != texts_.end() && upper->body.bottom < top && mayLook(); ++upper)
        if (upper->body.left < lower->body.right && upper->body.right > lower->body.left)
          pairs_.emplace_back(&*lower, &*upper);
    }
  }

  int countLying(Text& a, Text& b) {
    if (!rectOverlap(a.body, b.body)) return 0;
    const bool same = a.text->font == b.text->font;
    // An accent lies on its letter, but nothing on a brace that holds several lines.
    constexpr double kBrace = 1.6;  // times the size of the text beside it
    const int weight = std::max(a.size, b.size) > kBrace * std::min(a.size, b.size) ? 2 : 1;
    int pairs = 0;
    auto from = b.Letters().begin();
    const auto end = b.Letters().end();
    for (const Letter& one : a.Letters()) {
      while (from != end && from->body.left + b.widest <= one.body.left) ++from;
      for (auto other = from; other != end && other->body.left < one.body.right && mayLook(); ++other)
        pairs += liesOn(one, *other) && !(same && isShadow(one, *other, a.size)) ? weight : 0;
    }
    return pairs;
  }

  // Only between texts of one size, for indices and accents stand near. Somebody wanted it within a frame.
  static int countPressed(Text& lower, Text& upper) {
    constexpr double kAlike = 0.7;
    const auto frameOf = [](const Text& text) { return text.text->layout ? text.text->layout->frame : nullptr; };
    if (!lower.upright || !upper.upright || upper.body.bottom < lower.body.top ||
        std::min(lower.size, upper.size) < kAlike * std::max(lower.size, upper.size) ||
        (frameOf(lower) && frameOf(lower) == frameOf(upper)))
      return 0;
    const std::vector<Letter>& letters = lower.Letters();
    const auto leftOf = [](const Letter& letter) { return letter.body.left; };
    return static_cast<int>(std::ranges::lower_bound(letters, upper.body.right, {}, leftOf) -
                            std::ranges::lower_bound(letters, upper.body.left - lower.widest / 2, {}, leftOf));
  }

  // A line through words begins and ends with them.
  bool isStrike(const Rect& rule) {
    const auto endsWith = [&](auto Rect::*edge) {
      return std::ranges::any_of(texts_, [&](const Text& each) {
        return !mayLook() || (vnkIsNear(each.body.*edge, rule.*edge) && rectOverlapY(each.body, rule));
      });
    };
    return rule.height() < kVNKNear && endsWith(&Rect::left) && endsWith(&Rect::right);
  }

  void countCrossed(const std::unordered_set<const DKText*>& watermarks) {
    const ByHeight rules(vnkPageFindRules(page_)), bars(std::move(bars_));
    for (Text& text : texts_) {
      if (!watermarks.contains(text.text))
        for (const Rect* bar : bars.FindAt(text.body, looks_)) harm_.crossed += countBarred(text, *bar);
      std::vector<const Rect*> there = rules.FindAt(text.body, looks_);
      if (there.empty() || watermarks.contains(text.text)) continue;
      std::erase_if(there, [this](const Rect* rule) { return isStrike(*rule); });
      const auto crossed = static_cast<int>(std::ranges::count_if(text.Letters(), [&](const Letter& letter) {
        Rect inner = letter.body;
        rectGrow(inner, -kInner * inner.width(), -kInner * inner.height());
        return std::ranges::any_of(there, [&](const Rect* rule) {
          return !mayLook() || (rectOverlapX(*rule, inner) && rectOverlapY(*rule, inner));
        });
      }));
      const auto parts = std::ranges::count_if(there, [&text](const Rect* rule) { return partsWord(text, *rule); });
      harm_.crossed += std::max(crossed, 2 * static_cast<int>(parts));
    }
  }

  // Letters on whose foot a bar begins or ends that was drawn beside their line. One that is as long as they are stands
  // under them, and one through their middle counts already.
  static int countBarred(Text& text, const Rect& bar) {
    constexpr double kTouches = 0.12, kFoot = 0.2;  // ems from the baseline to the upper edge
    const double up = bar.top - text.body.bottom;
    const auto isWithin = [&text](double x) {
      return x > text.body.left + text.size && x < text.body.right - kInner * text.size;
    };
    if (!text.upright || up < kTouches * text.size || up > kFoot * text.size ||
        !(isWithin(bar.left) || isWithin(bar.right)))
      return 0;
    return static_cast<int>(
        std::ranges::count_if(text.Letters(), [&bar](const Letter& letter) { return rectOverlapX(letter.body, bar); }));
  }

  // The side of a cell that text runs through harms it, though it may touch one letter or none.
  static bool partsWord(Text& text, const Rect& rule) {
    constexpr double kBlank = 0.4, kSide = 0.1;  // ems
    if (!text.upright || rule.width() > rule.height() || rule.top < text.body.top || rule.bottom > text.body.bottom)
      return false;
    const std::vector<Letter>& letters = text.Letters();
    const double at = (rule.left + rule.right) / 2;
    const auto next = std::ranges::lower_bound(letters, at, {}, [](const Letter& each) { return each.body.left; });
    return next != letters.begin() && next != letters.end() &&
           next->body.left - std::prev(next)->body.right < kBlank * text.size &&
           at - letters.front().body.left > kSide * text.size;
  }

  // Old titles lie under a new one with a ground of its own.
  bool isCovered(const Text& text, const ByHeight<Ground>& grounds) {
    return std::ranges::any_of(grounds.FindAt(text.body, looks_), [&text](const Ground* ground) {
      return ground->order > text.order && ground->opaque && rectInside(text.body, ground->box);
    });
  }

  void countUnseen(const ByHeight<Ground>& grounds) {
    for (Text& text : texts_) {
      const std::vector<const Ground*> there = grounds.FindAt(text.body, looks_);
      const std::optional<DKRGB> colour = colourOfText(*text.text);
      const auto mayHide = [&](const Ground* ground) {
        return ground->order > text.order ? ground->opaque
                                          : colour && ground->colour && isAlike(*colour, *ground->colour);
      };
      if (!(colour && isAlike(*colour, kPaper)) && std::ranges::none_of(there, mayHide)) continue;
      harm_.unseen += static_cast<int>(std::ranges::count_if(text.Letters(), [&](const Letter& letter) {
        constexpr double kHalf = 0.25;  // of its height: nobody can read one of which half is gone
        const Point middle = rectCentre(letter.body);
        return std::ranges::any_of(std::array{-kHalf, kHalf}, [&](double up) {
          return isUnseen({middle.x, middle.y + up * letter.body.height()}, text.order, colour, there);
        });
      }));
    }
  }

  bool isUnseen(Point place, int order, const std::optional<DKRGB>& colour, const std::vector<const Ground*>& there) {
    const Ground* beneath = nullptr;
    for (const Ground* ground : there) {
      if (!mayLook() || !rectHasPoint(ground->box, place)) continue;
      if (ground->order > order && ground->opaque) return ++harm_.covered > 0;
      if (ground->order < order && (!beneath || beneath->order < ground->order)) beneath = ground;
    }
    const std::optional<DKRGB> under = beneath ? beneath->colour : kPaper;
    return colour && under && isAlike(*colour, *under);
  }

  // Bold letters may be drawn with an edge, which is seen on grounds of another colour, too.
  std::optional<DKRGB> colourOfText(const DKText& text) {
    constexpr int kFilled = 0, kWithEdge = 2;
    if (text.mode != kFilled && text.mode != kWithEdge) return {};
    const auto [known, fresh] = colours_.try_emplace(text.gstate);
    if (fresh) known->second = {colourOf(text.gstate->fill), colourOf(text.gstate->stroke)};
    const auto& [fill, edge] = known->second;
    return text.mode == kFilled || (fill && edge && isAlike(*fill, *edge)) ? fill : std::nullopt;
  }

  static constexpr DKRGB kPaper{1, 1, 1};

  DKPage* page_;
  int& looks_;
  VNKHarm harm_;
  std::vector<Text> texts_;  ///< from below upwards
  std::vector<Ground> grounds_;
  std::vector<Rect> bars_;
  std::vector<std::pair<Text*, Text*>> pairs_;
  std::unordered_map<const DKGState*, std::array<std::optional<DKRGB>, 2>> colours_;  ///< of letters and their edges
};

}  // namespace

VNKHarm vnkPageLookForHarm(DKPage* page, const std::unordered_set<const DKText*>& watermarks, int& looks) {
  return HarmCounter(page, looks).Run(watermarks);
}

std::unordered_set<const DKText*> vnkPageFindWatermarks(DKPage* page, int& looks) {
  return HarmCounter(page, looks).FindWatermarks();
}
