#include "dkd/visual/dkpagetidy.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <tuple>
#include <unordered_set>
#include <utility>
#include <vector>

#include "dkd/font/dkfontface.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpathgeom.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dktreeedit.h"

namespace {

using GroupType = DKGroup::Type;

constexpr double kTolerance = 0.1;    // points over the edge of a clip that nobody misses
constexpr double kLetterEdge = 0.05;  // of the height of a text, as tight clips touch the letters ...
constexpr double kMostEdge = 0.3;     // ... and no more than this in points
constexpr double kImageEdge = 1;      // points; pictures are drawn as whole pixels, which only their clip cuts

// ---- Clips

// What objects cover, as far as it is known.
struct Cover {
  Rect box;
  bool any = false, endless = false;

  void Add(const Rect& other) {
    box = any ? rectUnion(box, other) : other;
    any = true;
  }
  void Add(const Cover& other) {
    endless |= other.endless;
    if (other.any) Add(other.box);
  }
};

// The ink of letters, which is less than their cells.
class InkBoxes {
 public:
  // False when a glyph has no outline that could tell.
  bool Add(const DKText* text, Cover& cover) {
    if (text->font->kind() == DKFont::Kind::Type3) return false;
    Cover ink;
    dkTextForEachChar(text, [&](const DKPlacedChar& c) {
      const DKFontGlyph glyph = text->font->Glyph(c.code, c.length);
      const Cover* own = glyph.face ? &of(glyph.face, glyph.glyph) : nullptr;
      if (!own || !own->any) return;
      const DKMatrix place = dkMatrixConcat({glyph.stretch, 0, 0, 1, 0, 0}, c.matrix);
      ink.Add(rectFromQuad(dkQuadTransform(quadFromRect(own->box), place)));
    });
    const double edge = std::min(ink.box.height() * kLetterEdge, kMostEdge);
    rectGrow(ink.box, -std::min(edge, ink.box.width() / 2), -edge);
    cover.Add(ink);
    return true;
  }

 private:
  const Cover& of(DKFontFace* face, unsigned glyph) {
    const auto [place, fresh] = boxes_.try_emplace({face, glyph});
    if (fresh) {
      for (const Point& p : face->Outline(glyph).points) place->second.Add(Rect{p.y, p.x, p.y, p.x});
    }
    return place->second;
  }
  std::map<std::pair<DKFontFace*, unsigned>, Cover> boxes_;
};

class ClipTidy {
 public:
  // Notes the clips below a group that cut nothing. `clip` is the innermost one around it.
  Cover Look(DKGroup* group, const DKGroup* clip) {
    Cover cover;
    for (DKVisual* each = group->first; each; each = each->next) {
      if (each->kind == DKVisualKind::Mark) continue;
      if (DKGroup* inner = asGroup(each))
        cover.Add(lookInto(inner, clip));
      else if (each->kind == DKVisualKind::Shading)
        cover.endless = true;
      else
        add(each, clip, cover);
    }
    return cover;
  }

  // Puts the objects of those clips into their place. Each object is linked only once, however deep it was.
  void Dissolve(DKGroup* group) {
    if (useless_.empty()) return;
    DKVisual* first = group->first;
    group->first = group->last = nullptr;
    append(group, first);
  }

 private:
  Cover lookInto(DKGroup* group, const DKGroup* clip) {
    const bool clips = group->type == GroupType::Clip;
    Cover cover = Look(group, clips ? group : clip);
    if (!clips) return cover;
    const bool removable = !dkVisIsFormBox(group) && !group->clipTexts;
    if (removable && !cover.endless &&
        (!cover.any || (dkPathIsRectangle(group->path) && rectInsideTol(cover.box, group->bbox, kTolerance)))) {
      useless_.insert(group);
      return cover;
    }
    Cover seen;
    Rect box = group->bbox;
    if (cover.endless || (cover.any && rectIntersect(box, cover.box, group->bbox))) seen.Add(box);
    return seen;
  }

  void add(const DKVisual* visual, const DKGroup* clip, Cover& cover) {
    if (visual->kind == DKVisualKind::Image) {
      Rect box = visual->bbox;
      rectGrow(box, kImageEdge, kImageEdge);
      return cover.Add(box);
    }
    const bool inside = !clip || rectInside(visual->bbox, clip->bbox);
    if (inside || visual->kind != DKVisualKind::Text || !ink_.Add(static_cast<const DKText*>(visual), cover))
      cover.Add(visual->bbox);
  }

  void append(DKGroup* group, DKVisual* first) {
    for (DKVisual *each = first, *next; each; each = next) {
      next = each->next;
      DKGroup* inner = asGroup(each);
      if (inner && useless_.contains(inner)) {
        append(group, inner->first);
        continue;
      }
      dkGroupAppend(group, each);
      if (!inner) continue;
      inner->depth = group->depth + 1;
      Dissolve(inner);
      if (inner->type == GroupType::Select) dkVisUpdateBounds(inner);
    }
  }

  std::unordered_set<const DKGroup*> useless_;
  InkBoxes ink_;
};

// ---- Marks

DKMark* asMark(DKVisual* visual) {
  return visual && visual->kind == DKVisualKind::Mark ? static_cast<DKMark*>(visual) : nullptr;
}

bool isBegin(const DKMark* mark) {
  return mark->type == DKMark::Begin || mark->type == DKMark::BeginWithProperties;
}

// Tells by which change its objects came to the page.
bool isChangeTag(const DKMark* mark) {
  static const DKName kSpan = dkNameCreate("Span"), kChange = dkNameCreate("CI");
  return mark && mark->type == DKMark::BeginWithProperties && mark->tag == kSpan &&
         mark->properties.type == DKType::Dict && dkDictGet(mark->properties.dict, kChange).type == DKType::Int;
}

// Each edit puts another tag around what it changed; only the innermost one still says something.
class ChangeTags {
 public:
  void Merge(DKGroup* group) {
    for (DKVisual *each = group->first, *next; each; each = next) {
      next = each->next;
      if (DKMark* mark = asMark(each))
        look(mark);
      else if (DKGroup* inner = asGroup(each))
        inner->type == GroupType::Form ? ChangeTags().Merge(inner) : Merge(inner);  // a form's marks are its own
    }
  }

 private:
  void look(DKMark* mark) {
    bool useless = false;
    if (isBegin(mark)) {
      useless = isChangeTag(mark) && isChangeTag(asMark(mark->next));
      open_.push_back(useless);
    } else if (mark->type == DKMark::End && !open_.empty()) {
      useless = open_.back();
      open_.pop_back();
    }
    if (useless) dkVisRemove(mark);
  }

  std::vector<bool> open_;  ///< whether the mark went
};

// Some marks say something by themselves, for readers that do not look at the page.
bool tellsNothing(const DKMark* mark) {
  return isBegin(mark) && (mark->tag == DKN.Artifact || isChangeTag(mark) ||
                           (mark->tag == DKN.OC && mark->type == DKMark::BeginWithProperties));
}

void removeEmptyMarks(DKGroup* group) {
  for (DKVisual *each = group->first, *next; each; each = next) {
    next = each->next;
    if (DKGroup* inner = asGroup(each)) removeEmptyMarks(inner);
    if (!asMark(each) || !asMark(next) || asMark(next)->type != DKMark::End || !tellsNothing(asMark(each))) continue;
    DKVisual* behind = next->next;
    DKVisual* before = each->prev;
    dkVisRemove(each);
    dkVisRemove(next);
    next = before && before->kind == DKVisualKind::Mark ? before : behind;  // that one may be empty now
  }
}

// ---- Grounds

// Word processors draw the ground of a paragraph line by line, and so the sides of its box: what has one colour and one
// width, and touches, is one piece for people. Where a line parts them, or others stand beside them, they are rows of a
// table. What is marked with a pen begins where its words do.
class GroundJoiner {
 public:
  explicit GroundJoiner(VNKChain& pool) : pool_(pool) {}

  void Join(DKGroup* group) {
    std::vector<DKPathObject*> pieces;
    rules_.clear();
    rows_.clear();
    for (DKVisual* each = group->first; each; each = each->next) {
      if (each->kind != DKVisualKind::Path) continue;
      if (each->bbox.height() < kThin && each->bbox.width() > 2 * kThin) rules_.push_back(each->bbox);
      if (!isPiece(static_cast<const DKPathObject*>(each))) continue;
      pieces.push_back(static_cast<DKPathObject*>(each));
      ++rows_[rowOf(each->bbox)];
    }
    for (std::size_t i = 1; i < pieces.size() && pieces.size() < kMost; ++i) {
      for (std::size_t k = i; k-- > 0 && i - k <= kMostBeside;) {
        if (!pieces[k] || !goesOn(pieces[k], pieces[i])) continue;
        const Rect box = rectUnion(pieces[k]->bbox, pieces[i]->bbox);
        pieces[k]->path = dkPathFromRect(pool_, box);
        pieces[k]->bbox = box;
        dkVisRemove(pieces[i]);
        pieces[i] = std::exchange(pieces[k], nullptr);
        break;
      }
    }
    for (DKVisual* each = group->first; each; each = each->next)
      if (DKGroup* inner = asGroup(each)) Join(inner);
  }

 private:
  static constexpr double kThin = 2, kSame = 0.05, kPen = 0.5;  // points
  static constexpr double kWide = 4;                            // times the height
  static constexpr std::size_t kMost = 2000, kMostBeside = 40;  // in a drawing; before a piece

  static bool isPiece(const DKPathObject* path) {
    const Rect& box = path->bbox;
    return path->fill && !path->stroke && !path->lineUid && path->gstate && !path->gstate->softMask &&
           (box.width() < kThin || box.width() > kWide * box.height()) && dkPathIsRectangle(path->path);
  }

  // Its height, and whether it is a side: a box has two of them.
  using Row = std::tuple<long, long, bool>;
  static Row rowOf(const Rect& box) { return {std::lround(box.top), std::lround(box.bottom), box.width() < kThin}; }
  bool isCell(const Rect& box) const {
    const auto row = rows_.find(rowOf(box));
    return row != rows_.end() && row->second > (box.width() < kThin ? 2 : 1);
  }

  bool goesOn(const DKPathObject* piece, const DKPathObject* next) const {
    const Rect &box = piece->bbox, &other = next->bbox;
    const auto isSame = [](double a, double b) { return std::abs(a - b) < kSame; };
    if (!isSame(box.left, other.left) || !isSame(box.right, other.right) || piece->layer != next->layer) return false;
    if ((!isSame(box.bottom, other.top) && !isSame(box.top, other.bottom)) || isCell(box) || isCell(other))
      return false;
    const DKGState &state = *piece->gstate, &its = *next->gstate;
    if (!dkColourEqual(state.fill, its.fill) || state.fillAlpha != its.fillAlpha || state.blend != its.blend)
      return false;
    const double joint = isSame(box.bottom, other.top) ? box.bottom : box.top;
    const auto parts = [&](const Rect& rule) {
      return rule.bottom < joint + 1 && rule.top > joint - 1 && rule.left < box.right + 1 && rule.right > box.left - 1;
    };
    if (std::ranges::any_of(rules_, parts)) return false;
    Rect within = other;
    rectGrow(within, -kSame, -kSame);
    for (const DKVisual* each = piece->next; each != next; each = each->next) {
      if (each->kind == DKVisualKind::Mark || !rectOverlap(each->bbox, each->kind == DKVisualKind::Text ? box : within))
        continue;
      if (each->kind != DKVisualKind::Text || each->bbox.left < box.left + kPen) return false;
    }
    return true;
  }

  VNKChain& pool_;
  std::vector<Rect> rules_;
  std::map<Row, int> rows_;  ///< how many pieces stand beside each other
};

}  // namespace

void dkContentTidy(DKPageContent& content) {
  ClipTidy clips;
  clips.Look(content.root, nullptr);
  clips.Dissolve(content.root);
  ChangeTags().Merge(content.root);
  GroundJoiner(content.pool).Join(content.root);
  removeEmptyMarks(content.root);
}
