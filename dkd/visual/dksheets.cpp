/*
 * Shows the cells of tiling patterns and the contents of soft masks as pages of their own, called
 * sheets, and puts changed ones back. UsedSheets gathers them from a page's objects, one entry for
 * each stream, mask and space. SheetWalk reads an entry into a sheet, has it visited, does the
 * same within it and writes it if it changed; then UsedSheets::Replace points the page's objects
 * to the new streams. Inner sheets are through before the outer one is written, so a change deep
 * down is carried outwards.
 */
#include "dkd/visual/dksheets.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>

#include "dkd/content/dkpagestream.h"
#include "dkd/file/dkstream.h"
#include "dkd/font/dkfont.h"
#include "dkd/object/dkdictmatrix.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpatterns.h"
#include "dkd/visual/dkstatecopies.h"
#include "dkd/visual/dktextsplit.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvisquery.h"
#include "global/vnkerror.h"

namespace {

constexpr std::size_t kDeepest = 32;      // sheets within sheets
constexpr int kMostWithin = 10000;        // of them on a page
constexpr double kMostRepetitions = 1e4;  // of a cell in one place
constexpr std::size_t kMostPlaces = 1e5;  // of a cell that are asked for

// ---- Patterns

struct Steps {
  // Both ends count, and a first that is greater than its last means there are none. They are
  // whole numbers but kept as doubles, as a file can lead to more than an int holds.
  double firstX, lastX, firstY, lastY;
};

// The repetitions of the cell that reach into a place.
bool stepsIn(const DKTiling& tiling, const Rect& place, Steps& steps) {
  DKMatrix toCell;
  if (!calcInverseMatrix(toCell, tiling.toPage)) return false;
  const Rect seen = dkRectTransform(place, toCell);
  // Repetition n is the cell moved by n steps, and touching at an edge doesn't count. For a cell
  // from 0 to 10 with step 10, a place from 25 to 42 gives floor(1.5) + 1 = 2 to ceil(4.2) - 1 =
  // 4.
  steps = {std::floor((seen.left - tiling.cell.right) / tiling.stepX) + 1,
           std::ceil((seen.right - tiling.cell.left) / tiling.stepX) - 1,
           std::floor((seen.bottom - tiling.cell.top) / tiling.stepY) + 1,
           std::ceil((seen.top - tiling.cell.bottom) / tiling.stepY) - 1};
  return steps.firstX <= steps.lastX && steps.firstY <= steps.lastY;
}

DKMatrix stepBy(const DKTiling& tiling, double x, double y) {
  const Point way = dkVectorTransform({x * tiling.stepX, y * tiling.stepY}, tiling.toPage);
  return dkMatrixTranslation(way.x, way.y);
}

// False for one that paints nothing.
bool readTiling(const DKDict* pattern, const DKMatrix& space, DKTiling& tiling) {
  if (!dkArrayToRect(dkDictGetArray(pattern, DKN.BBox), tiling.cell) || rectIsEmpty(tiling.cell)) return false;
  const auto step = [&](DKName key, double size) {
    // The sign doesn't matter for a grid that goes both ways. A step that is missing or near zero
    // becomes the size of the cell, as stepsIn divides by it.
    const double length = std::fabs(dkDictGetReal(pattern, key));
    return length > 1e-6 ? length : size;
  };
  tiling.stepX = step(DKN.XStep, tiling.cell.width());
  tiling.stepY = step(DKN.YStep, tiling.cell.height());
  tiling.toPage = dkMatrixConcat(dkDictGetMatrix(pattern, DKN.Matrix), space);
  tiling.coloured = dkDictGetInt(pattern, DKN.PaintType) != 2;
  return true;
}

// ---- A page

// A pattern or mask in its place, and the one that was made of it.
struct Used {
  DKStream* stream;
  const DKDict* mask;         ///< nullptr for a pattern
  const DKDict* resources;    ///< of the content around
  DKMatrix space;             ///< in which it was set
  Rect area;                  ///< that is painted with it
  DKVisual* painted;          ///< an object that is; one that can't be changed, if there is any
  DKRef changed = 0;          ///< the stream that takes its place
  DKDict* newMask = nullptr;  ///< the mask's dictionary, with that
};

// Patterns and masks in a page's objects.
class UsedSheets {
 public:
  explicit UsedSheets(DKPage* page) : page_(page) {
    DKGroup* root = dkPageGetContent(page)->root;
    for (DKVisual* each = root; each; each = dkVisGetNextInTree(each, root)) look(each);
  }
  std::vector<Used>& all() { return used_; }

  void Replace() {
    DKGroup* root = dkPageGetContent(page_)->root;
    replacePatterns(root);
    for (DKVisual* each = root; each; each = dkVisGetNextInTree(each, root)) {
      if (dkVisIsForm(each)) replacePatterns(static_cast<DKGroup*>(each));
    }
    std::unordered_map<const DKDict*, const DKDict*> changed;
    DKStateCopies states(page_, [&](DKGState& state) {
      const Used* used = state.softMask ? find(maskForm(state), state.softMask, state.softMaskMatrix) : nullptr;
      if (!used || !used->changed) return false;
      // Keyed by the old dictionary: states that share one get the same new one, put together at
      // the first of them. `ext` stays bound to the old key though state.ext changes.
      const DKDict*& ext = changed[state.ext];
      if (!ext) {
        dkGStatePutExt(page_, state, DKN.SMask, DKObj(used->newMask));
        ext = state.ext;
      }
      state.ext = ext;
      state.softMask = used->newMask;
      return true;
    });
    replaceMasks(root, nullptr, states);
  }

 private:
  static DKStream* maskForm(const DKGState& state) { return dkDictGet(state.softMask, DKN.G).asStream(); }

  // Whether the file names this colour of an object. A form begins with both.
  static bool names(const DKVisual* visual, bool stroke) {
    // Glyphs of Type 3 fonts are contents of their own that can use both colours, so such text is
    // treated like a form.
    const bool letters =
        visual->kind == DKVisualKind::Text && static_cast<const DKText*>(visual)->font->kind() != DKFont::Kind::Type3;
    if (letters || visual->kind == DKVisualKind::Path) return stroke ? dkVisIsStroked(visual) : dkVisIsFilled(visual);
    if (visual->kind == DKVisualKind::Image) return !stroke;
    return visual->kind == DKVisualKind::Text || dkVisIsForm(visual);
  }

  void look(DKVisual* visual) {
    const DKGState* state = visual->gstate;
    if (!state || visual->kind == DKVisualKind::Mark) return;
    if (state->softMask) note(visual, maskForm(*state), state->softMask, state->softMaskMatrix);
    for (const bool stroke : {false, true}) {
      if (!(stroke ? state->stroke : state->fill).isPattern() || !names(visual, stroke)) continue;
      DKMatrix space;
      const DKObj pattern = dkDocResolve(page_->doc, dkVisFindPattern(visual, stroke, space).pattern);
      if (dkDictGetInt(pattern.asDict(), DKN.PatternType) != 2) note(visual, pattern.asStream(), nullptr, space);
    }
  }

  void note(DKVisual* visual, DKStream* stream, const DKDict* mask, const DKMatrix& space) {
    if (!stream) return;
    // What a form paints with a colour from outside is looked at by itself.
    const Rect area = mask || !dkVisIsForm(visual) ? visual->bbox : Rect();
    Used* known = find(stream, mask, space);
    if (!known) return add({stream, mask, resourcesAround(visual), space, area, visual});
    known->area = rectAddRect(known->area, area);
    // One place that can't be changed is enough to lock the sheet for all, as they share its
    // stream.
    if (!dkPageIsEditable(page_, visual)) known->painted = visual;
  }
  void add(const Used& used) {
    places_.emplace(used.stream, used_.size());
    used_.push_back(used);
  }
  Used* find(const DKStream* stream, const DKDict* mask, const DKMatrix& space) {
    // The same stream can be a different sheet: another space puts it elsewhere on the page, and
    // as a mask it has a dictionary of its own to replace.
    const auto [first, last] = places_.equal_range(stream);
    const auto found = std::find_if(first, last, [&](const auto& each) {
      return used_[each.second].mask == mask && used_[each.second].space == space;
    });
    return found == last ? nullptr : &used_[found->second];
  }

  const DKDict* resourcesAround(const DKVisual* visual) const {
    for (const DKGroup* form = dkVisGetFormGroup(visual); form; form = dkVisGetFormGroup(form)) {
      if (const DKDict* own = dkDictGetDict(form->form->dict, DKN.Resources)) return own;
    }
    return page_->resources;
  }

  // In the objects of a form or of the page, but for those in forms below.
  void replacePatterns(DKGroup* content) {
    std::vector<DKVisual*> objects;
    for (DKVisual* each = content->first; each; each = each->next) objects.push_back(each);
    bool any = false;
    dkVisListChangePatterns(page_, objects, [&](const DKObj& pattern, const DKMatrix& space) {
      const DKStream* stream = dkDocResolve(page_->doc, pattern).asStream();
      const Used* used = stream ? find(stream, nullptr, space) : nullptr;
      if (!used || !used->changed) return DKObj();
      any = true;
      return DKObj::Ref(used->changed);
    });
    if (any) dkVisSetChanged(page_, objects.front());
  }

  // `around` is the state that the content began with. Only forms that set such a mask themselves are written anew.
  void replaceMasks(DKGroup* group, const DKGState* around, DKStateCopies& states) {
    for (DKVisual* each = group->clipTexts; each; each = each->next) replaceMask(each, around, states);
    for (DKVisual* each = group->first; each; each = each->next) {
      // Taken before replaceMask exchanges it, since what lies inside is compared with the old
      // states.
      const DKGState* before = each->gstate;
      replaceMask(each, around, states);
      if (each->kind != DKVisualKind::Group) continue;
      auto* inner = static_cast<DKGroup*>(each);
      // A plain group goes on with the state around it, and a form starts with the state it is
      // drawn in. A transparency group starts without a mask, so a mask inside was set there.
      replaceMasks(inner, !dkVisIsForm(inner) ? around : inner->transparency ? nullptr : before, states);
    }
  }
  void replaceMask(DKVisual* visual, const DKGState* around, DKStateCopies& states) {
    const DKGState* before = visual->gstate;
    if (!before || (visual->gstate = states.Get(before)) == before) return;
    // The same dictionary as around means the mask was merely inherited: the object gets the new
    // state, but the form's content doesn't name it and needn't be written.
    if (around && around->ext == before->ext) return;
    for (DKGroup* form = dkVisGetFormGroup(visual); form; form = dkVisGetFormGroup(form)) form->changed = true;
    dkPageSetChanged(page_);
  }

  DKPage* page_;
  std::vector<Used> used_;
  std::unordered_multimap<const DKStream*, std::size_t> places_;
};

class SheetWalk {
 public:
  SheetWalk(const std::function<int(DKSheet&)>& visit, DKSheets which) : visit_(visit), which_(which) {}

  int Run(DKPage* page, const DKSheet* outer) {
    UsedSheets sheets(page);
    bool changed = false;
    for (Used& used : sheets.all()) {
      // open_ holds the streams from the page down to here. A pattern that leads back to one of
      // them would never end, so it is passed over.
      const bool drawsItself = std::find(open_.begin(), open_.end(), used.stream) != open_.end();
      if (drawsItself || (used.mask && which_ == DKSheets::Patterns)) continue;
      // Sheets directly on the page are free of both limits. within_ isn't reset between them, so
      // it bounds the whole walk, also where few levels multiply.
      if (outer && (open_.size() >= kDeepest || ++within_ > kMostWithin))
        return vnkErrorSet(VNK_LIMIT, "Patterns and masks are nested too deeply");
      open_.push_back(used.stream);
      const int error = edit(page, used, outer);
      open_.pop_back();
      if (error) return error;
      changed |= used.changed != 0;
    }
    if (changed) sheets.Replace();
    return 0;
  }

 private:
  int edit(DKPage* page, Used& used, const DKSheet* outer) {
    DKSheet sheet;
    sheet.area = used.area;
    sheet.painted = used.painted;
    sheet.outer = outer;
    // A copy, because place may move it to a repetition in sight, while used.space has to stay the
    // key under which Replace finds the entry.
    DKMatrix space = used.space;
    if (!used.mask && !place(page, used, sheet, space)) return 0;
    DKGroup* form = dkSheetReadForm(sheet.page, page, used.stream, used.resources, space);
    dkContentTidyTexts(*sheet.page.content);
    sheet.editable = form && dkPageIsEditable(page, used.painted);
    // The visitor sees a sheet before those within it. Their Replace can mark this page as changed
    // too, hence the check after both.
    if (const int error = visit_(sheet)) return error;
    if (const int error = Run(&sheet.page, &sheet)) return error;
    if (!sheet.page.changed) return 0;
    if (const int error = dkPageCheckEditable(page, used.painted)) return error;
    if (!form) return dkPageCheckEditable(&sheet.page, sheet.page.content->root->first);
    form->changed = true;
    if (const int error = dkPageWriteForms(&sheet.page)) return error;
    used.changed = form->form->dict->ref;
    if (!used.mask) return 0;
    // Copied, so the old mask stays as it is for whatever else names it.
    used.newMask = dkDictCopy(page->doc, page->doc->pool, used.mask);
    dkDictPut(used.newMask, DKN.G, DKObj::Ref(used.changed));
    return 0;
  }

  // The sheet shows the pattern's own cell, or the nearest one that can be seen. False for one that paints nothing.
  static bool place(const DKPage* page, const Used& used, DKSheet& sheet, DKMatrix& space) {
    DKTiling tiling;
    if (!readTiling(used.stream->dict, space, tiling)) return false;
    Rect seen;
    Steps steps;
    if (!rectIntersect(seen, used.area, page->cropBox)) seen = used.area;
    if (stepsIn(tiling, seen, steps)) {
      // The repetition nearest to the cell itself: 2 to 4 in sight gives 2, -3 to -1 gives -1, and
      // -1 to 5 gives 0. Tiling and space get the same shift, else dkSheetGetPlaces would miss the
      // content that the sheet shows.
      const DKMatrix step =
          stepBy(tiling, std::clamp(0.0, steps.firstX, steps.lastX), std::clamp(0.0, steps.firstY, steps.lastY));
      tiling.toPage = dkMatrixConcat(tiling.toPage, step);
      space = dkMatrixConcat(space, step);
    }
    sheet.tiling = tiling;
    return true;
  }

  const std::function<int(DKSheet&)>& visit_;
  const DKSheets which_;
  std::vector<const DKStream*> open_;
  int within_ = 0;
};

}  // namespace

int dkPageForEachSheet(DKPage* page, const std::function<int(DKSheet& sheet)>& visit, DKSheets which) {
  return SheetWalk(visit, which).Run(page, nullptr);
}

bool dkSheetHasColours(const DKSheet& sheet) {
  // One colourless pattern, here or further out, is enough for false, as it takes its colour from
  // outside. The loop also stops at a mask, which has no tiling, so true is left to unbroken
  // chains of coloured patterns.
  const DKSheet* each = &sheet;
  while (each && each->tiling && each->tiling->coloured) each = each->outer;
  return !each;
}

std::vector<Quad> dkSheetGetPlaces(const DKSheet& sheet, std::span<const Quad> places) {
  std::vector<Quad> outer;
  // Places go through the sheets from the outside in. `outer` owns the quads that the span now
  // points to.
  if (sheet.outer) places = outer = dkSheetGetPlaces(*sheet.outer, places);
  if (!sheet.tiling) return {places.begin(), places.end()};
  const DKTiling& tiling = *sheet.tiling;
  std::vector<Quad> found;
  for (const Quad& place : places) {
    Rect box;
    Steps steps;
    if (!rectIntersect(box, rectFromQuad(place), sheet.area) || !stepsIn(tiling, box, steps)) continue;
    const double across = steps.lastX - steps.firstX + 1, up = steps.lastY - steps.firstY + 1;
    // All of the cell. Cells in cells would multiply, and some files have numbers that can't be counted.
    if (!(across * up <= kMostRepetitions) || found.size() > kMostPlaces)
      return {dkQuadTransform(quadFromRect(tiling.cell), tiling.toPage)};
    // A place over repetitions 2 to 4 is found three times, moved back by 2, 3 and 4 steps onto
    // the cell that the sheet shows. It is moved whole, so parts of it can lie outside the cell.
    for (int y = 0; y < up; ++y)
      for (int x = 0; x < across; ++x)
        found.push_back(dkQuadTransform(place, stepBy(tiling, -steps.firstX - x, -steps.firstY - y)));
  }
  return found;
}

DKGroup* dkSheetReadForm(DKPage& sheet, const DKPage* around, DKStream* form, const DKDict* resources,
                         const DKMatrix& matrix) {
  sheet.doc = around->doc;
  DKDict* own = dkDictGetDict(form->dict, DKN.Resources);
  sheet.resources = own ? own : const_cast<DKDict*>(resources);
  // The boxes are those of the page around, as the matrix brings the content into its coordinates.
  sheet.mediaBox = around->mediaBox;
  sheet.cropBox = around->cropBox;
  sheet.content = dkContentFromForm(sheet.doc, form, resources, matrix, {});
  sheet.dict = dkDictCreate(sheet.doc, sheet.content->pool);
  DKVisual* first = sheet.content->root->first;
  // sheet.content is set even when nullptr comes back, so a caller can still look at what was
  // read.
  if (!sheet.content->complete || !first || !dkVisIsForm(first)) return nullptr;
  return static_cast<DKGroup*>(first)->damaged ? nullptr : static_cast<DKGroup*>(first);
}
