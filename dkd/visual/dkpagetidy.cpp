#include "dkd/visual/dkpagetidy.h"

#include <algorithm>
#include <map>
#include <unordered_set>
#include <utility>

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

}  // namespace

void dkContentTidy(DKPageContent& content) {
  for (DKVisual* each = content.root->first; each && !content.window; each = each->next)
    if (const DKGroup* clip = asGroup(each); clip && clip->type == GroupType::Clip && dkPathIsRectangle(clip->path))
      content.window = dkPathGetBounds(clip->path);
  ClipTidy clips;
  clips.Look(content.root, nullptr);
  clips.Dissolve(content.root);
  ChangeTags().Merge(content.root);
  removeEmptyMarks(content.root);
}
