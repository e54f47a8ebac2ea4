/*
 * Changes and reads how objects are painted, and draws new paths. Edits of colour, width and dash
 * run through editAll, which finds the paths and texts inside an object, lets a small function
 * change them, and reports to the page if one did. Objects may share a graphics state, so an edit
 * gives them a changed copy and leaves the shared one alone. Opacity takes another way: it stops
 * at forms, which carry it as a whole. New states, colours and dashes lie in the memory of the
 * page's content.
 */
#include "dkd/visual/dkvispaint.h"

#include <algorithm>
#include <cmath>

#include "dkd/document/dkpage.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkattached.h"
#include "dkd/visual/dkcolourlike.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpathgeom.h"
#include "dkd/visual/dkstatecopies.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvisquery.h"
#include "global/vnkerror.h"

namespace {

using GroupType = DKGroup::Type;

DKPathObject* asPath(DKVisual* visual) {
  return visual->kind == DKVisualKind::Path ? static_cast<DKPathObject*>(visual) : nullptr;
}
DKText* asText(DKVisual* visual) {
  return visual->kind == DKVisualKind::Text ? static_cast<DKText*>(visual) : nullptr;
}

// Calls `edit(object)` for the paths and texts of an object. It tells whether it changed them.
template <class Edit>
bool editPainted(DKVisual* visual, const Edit& edit) {
  // Marks, images and shadings are passed over. The bounds come after the edit, since a line
  // reaches beyond the shape that it follows.
  if (visual->kind != DKVisualKind::Group) {
    if ((!asPath(visual) && !asText(visual)) || !edit(visual)) return false;
    dkVisUpdateBounds(visual);
    return true;
  }
  auto* group = static_cast<DKGroup*>(visual);
  if (group->damaged) return false;
  bool any = false;
  // `|=` goes on through all children, where `||` would stop at the first one that changed.
  for (DKVisual* each = group->first; each; each = each->next) any |= editPainted(each, edit);
  if (any && group->type == GroupType::Form) group->changed = true;
  if (any && group->type == GroupType::Select) dkVisUpdateBounds(group);
  return any;
}

// Reports once, for the outermost object, and not at all if nothing in it changed.
template <class Edit>
void editAll(DKPage* page, DKVisual* visual, const Edit& edit) {
  if (editPainted(visual, edit)) dkVisSetChanged(page, visual);
}

// A text's mode says what is painted: 0 filled, 1 stroked, 2 both, 3 nothing.
void setTextPaint(DKText* text, bool fill, bool stroke) {
  text->mode = fill ? (stroke ? 2 : 0) : (stroke ? 1 : 3);
}

void setFilled(DKVisual* visual, bool fill) {
  // The mode holds both paints in one number, so the other one is read back first: a text with
  // mode 2 that loses its fill gets 1, one with mode 0 gets 3.
  if (DKText* text = asText(visual)) return setTextPaint(text, fill, dkVisIsStroked(text));
  DKPathObject* path = asPath(visual);
  // A path that had no fill gets the even-odd rule, by which a shape inside another stays open
  // whichever way it was drawn. One that is filled already keeps its rule.
  if (fill && !path->fill) path->evenOdd = true;
  path->fill = fill;
}

void setStroked(DKVisual* visual, bool stroke) {
  if (DKText* text = asText(visual)) return setTextPaint(text, dkVisIsFilled(text), stroke);
  asPath(visual)->stroke = stroke;
}

// ---- Opacity

// The objects of a form that was not composed by itself were painted with its opacity, blend mode and mask. Once it is,
// these hold for the whole.
bool dropInherited(DKPage* page, DKGState& state, const DKGState& outer) {
  if (!state.ext || !outer.ext) return false;
  DKDict* own = dkDictCreate(page->doc, dkPageGetContent(page)->pool);
  // Whatever equals the form's entry counts as inherited. If the form has ca 0.5 and the object
  // has ca 0.5 and BM Multiply, BM alone is left: the fill's opacity goes back to 1 and the blend
  // mode stays.
  for (const DKDictEntry& entry : *state.ext) {
    const DKObj* inherited = dkDictFind(outer.ext, entry.key);
    if (!inherited || !dkObjEqual(*inherited, entry.value)) dkDictPut(own, entry.key, entry.value);
  }
  // Entries are only left out, never added, so an equal count means that nothing was inherited.
  if (own->count == state.ext->count) return false;
  state.ext = own->count ? own : nullptr;
  state.fillAlpha = std::clamp(dkDictGetReal(own, DKN.ca, 1), 0.0, 1.0);
  state.strokeAlpha = std::clamp(dkDictGetReal(own, DKN.CA, 1), 0.0, 1.0);
  state.blend = dkBlendFromName(dkDictGet(own, DKN.BM));
  if (!dkDictFind(own, DKN.SMask)) state.softMask = nullptr;
  return true;
}

void composeByItself(DKPage* page, DKGroup* form) {
  if (form->transparency) return;
  // The form's state must still be the one that its objects were painted with, so this has to run
  // before the form gets a new opacity. For a form that is composed by itself already it would be
  // wrong, hence the return above.
  DKStateCopies states(page, [&](DKGState& state) { return dropInherited(page, state, *form->gstate); });
  for (DKVisual* each = form->first; each; each = each->next) states.Apply(each, DKStateCopies::SamePaint);
  form->transparency = form->changed = true;
}

void applyOpacity(DKPage* page, DKVisual* visual, double opacity, DKStateCopies& states) {
  if (visual->kind == DKVisualKind::Mark) return;
  DKGroup* group = visual->kind == DKVisualKind::Group ? static_cast<DKGroup*>(visual) : nullptr;
  // Groups other than forms aren't composed as a whole, so their objects get the opacity one by
  // one and show through each other where they overlap.
  if (group && group->type != GroupType::Form) {
    for (DKVisual* each = group->first; each; each = each->next) applyOpacity(page, each, opacity, states);
    return;
  }
  // Composing this form by itself would mean editing its content, so a damaged one is left as it
  // is. If it is a transparency group already, its own state is enough.
  if (group && group->damaged && !group->transparency) return;
  if (group) composeByItself(page, group);
  visual->gstate = states.Get(visual->gstate);
}

}  // namespace

DKColour dkPageCopyColour(DKPage* page, const DKColour& colour) {
  DKColour copy = colour;
  // The room is for at least four numbers, even where a colour has fewer or none. A pattern goes
  // along as it is.
  const std::size_t count = colour.values && colour.space ? colour.space->components : 0;
  double* values = dkPageGetContent(page)->pool.NewArray<double>(std::max<std::size_t>(count, 4));
  std::copy_n(colour.values, count, values);
  copy.values = values;
  return copy;
}

DKColour dkPageMakeColour(DKPage* page, DKColourSpace::Family family, const double* values) {
  return dkPageCopyColour(page, {dkColourDevice(family), values, {}});
}

// A gradient fills its clip, so the shape is that of the clip. Where it was alone there, the clip has done its work.
static DKVisual* shapeFor(DKPage* page, DKVisual* gradient) {
  auto* clip = const_cast<DKGroup*>(dkVisGetClipPath(gradient));
  // Without a clip, or where texts or an empty path make it, there is no outline to take over, and
  // the gradient itself comes back.
  if (!clip || clip->clipTexts || clip->path.opCount == 0) return gradient;
  auto* shape = dkPageGetContent(page)->pool.New<DKPathObject>();
  shape->kind = DKVisualKind::Path;
  shape->gstate = gradient->gstate;
  shape->layer = gradient->layer;
  // The outline is shared with the clip, not copied: both lie in the memory of the same page.
  shape->path = clip->path;
  shape->evenOdd = clip->evenOdd;
  shape->fill = true;
  dkVisUpdateBounds(shape);
  // The shape goes in first, while the gradient still marks the place. Whether it is alone in the
  // clip can be asked only after the gradient is gone.
  dkVisLinkAfter(gradient->parent, gradient, shape);
  dkVisRemove(gradient);
  dkVisSetChanged(page, shape);
  const bool alone = clip->first == shape && clip->last == shape;
  // If the clip can't be dissolved it just stays around the shape, whose outline is the same, so
  // the error is cleared.
  if (alone && !dkVisIsFormBox(clip) && dkGroupDissolve(page, clip)) vnkErrorClear();
  return shape;
}

DKVisual* dkVisReplaceGradients(DKPage* page, DKVisual* visual) {
  if (visual->kind == DKVisualKind::Shading) return shapeFor(page, visual);
  if (visual->kind != DKVisualKind::Group || static_cast<DKGroup*>(visual)->damaged) return visual;
  for (DKVisual *each = static_cast<DKGroup*>(visual)->first, *next; each; each = next) {
    // Read beforehand, because the call may take `each` out of the tree: a gradient is replaced,
    // and a clip around it may be dissolved.
    next = each->next;
    dkVisReplaceGradients(page, each);
  }
  return visual;
}

// `other` is the colour that the object has besides.
static void setColour(DKPage* page, DKVisual* visual, const DKColour& colour, bool convert, DKColour DKGState::*own,
                      DKColour DKGState::*other, void (*show)(DKVisual*, bool)) {
  const DKAttachedOff attached(page, visual);
  // Copied once, so that the new states don't depend on the caller's numbers. The usual colour is
  // also taken before the first object changes.
  const DKColour copy = dkPageCopyColour(page, colour);
  const DKColour usual = convert ? dkPageGetUsualColour(page) : DKColour();
  DKStateCopies states(page, [&](DKGState& state) {
    return state.*own = convert ? dkColourConvertLike(page, state.*own, copy, state.*other, usual) : copy, true;
  });
  editAll(page, visual, [&](DKVisual* object) {
    object->gstate = states.Get(object->gstate);
    // A new colour also switches its paint on: a text with mode 1 that gets a fill colour ends
    // with mode 2.
    show(object, true);
    return true;
  });
}

void dkVisSetFillColour(DKPage* page, DKVisual* visual, const DKColour& colour, bool convert) {
  setColour(page, visual, colour, convert, &DKGState::fill, &DKGState::stroke, setFilled);
}

void dkVisSetStrokeColour(DKPage* page, DKVisual* visual, const DKColour& colour, bool convert) {
  setColour(page, visual, colour, convert, &DKGState::stroke, &DKGState::fill, setStroked);
}

void dkVisRemoveFill(DKPage* page, DKVisual* visual) {
  const DKAttachedOff attached(page, visual);
  editAll(page, visual, [](DKVisual* object) { return dkVisIsFilled(object) && (setFilled(object, false), true); });
}

void dkVisRemoveStroke(DKPage* page, DKVisual* visual) {
  const DKAttachedOff attached(page, visual);
  editAll(page, visual, [](DKVisual* object) { return dkVisIsStroked(object) && (setStroked(object, false), true); });
}

// Widths and dashes count in the space of the pen, so objects that share a state may need different ones.
static double penScale(DKVisual* visual) {
  const DKMatrix& pen = asPath(visual) ? asPath(visual)->pen : asText(visual)->pen;
  // The root of the determinant is the mean scale of the pen: 2 across and 8 along give 4. A flat
  // pen gives 0, which callers must not divide by. The object must be a path or a text.
  return std::sqrt(std::fabs(pen.a * pen.d - pen.b * pen.c));
}

void dkVisSetLineWidth(DKPage* page, DKVisual* visual, double width) {
  const DKAttachedOff attached(page, visual);
  VNKChain& pool = dkPageGetContent(page)->pool;
  editAll(page, visual, [&](DKVisual* object) {
    if (!dkVisIsStroked(object)) return false;
    const double scale = penScale(object);
    DKGState state = *object->gstate;
    // The width is meant as seen on the page: 6 with a pen that doubles is stored as 3. Negative
    // widths count as 0.
    state.lineWidth = scale > 0 ? std::max(0.0, width) / scale : 0;
    if (state.lineWidth != object->gstate->lineWidth) object->gstate = pool.New<DKGState>(state);
    return true;
  });
}

void dkVisSetLineDash(DKPage* page, DKVisual* visual, const std::vector<double>& lengths) {
  const DKAttachedOff attached(page, visual);
  VNKChain& pool = dkPageGetContent(page)->pool;
  // Where no gap has a length, none is seen.
  bool solid = true;
  // {3, 0} is solid, as its gap has no length, and so is an empty list. {3, 2} is not, nor is a
  // single {4}, which serves as dash and gap in turn.
  for (std::size_t i = 0; i < lengths.size(); ++i) solid &= lengths[i] <= 0 || (i % 2 == 0 && lengths.size() > 1);
  // A single length is written out twice, so {4} becomes {4, 4}, or {2, 2} with a pen that
  // doubles. With 0 the loop below never runs, and no remainder by an empty list is taken.
  const std::size_t count = solid ? 0 : std::max<std::size_t>(lengths.size(), 2);
  editAll(page, visual, [&](DKVisual* object) {
    const double scale = penScale(object);
    if (!asPath(object) || !dkVisIsStroked(object) || scale <= 0) return false;
    double* dash = pool.NewArray<double>(count);
    for (std::size_t i = 0; i < count; ++i) dash[i] = std::max(0.0, lengths[i % lengths.size()]) / scale;
    auto* state = pool.New<DKGState>(*object->gstate);
    state->dash = {dash, static_cast<std::uint32_t>(count), 0};
    object->gstate = state;
    return true;
  });
}

std::vector<double> dkVisGetLineDash(const DKVisual* visual) {
  auto* object = const_cast<DKVisual*>(visual);
  if (visual->kind == DKVisualKind::Group) {
    const auto* group = static_cast<const DKGroup*>(visual);
    // The first object with a line speaks for the whole group, even if others have different
    // dashes.
    const DKVisual* each = group->first;
    while (each && !dkVisIsStroked(each)) each = each->next;
    return each ? dkVisGetLineDash(each) : std::vector<double>();
  }
  if (!asPath(object)) return {};
  const DKDash& dash = visual->gstate->dash;
  std::vector<double> lengths(dash.lengths, dash.lengths + dash.count);
  // Undoes the division of dkVisSetLineDash, so {2, 2} with a pen that doubles reads as {4, 4}.
  for (double& each : lengths) each *= penScale(object);
  return lengths;
}

void dkVisSetOpacity(DKPage* page, DKVisual* visual, double opacity) {
  opacity = std::clamp(opacity, 0.0, 1.0);
  DKStateCopies states(page, [&](DKGState& state) {
    if (state.fillAlpha == opacity && state.strokeAlpha == opacity) return false;
    return dkGStateSetOpacity(page, state, opacity), true;
  });
  applyOpacity(page, visual, opacity, states);
  dkVisSetChanged(page, visual);
}

int dkVisMakeTransparencyGroup(DKPage* page, DKVisual* first, DKVisual* last, double opacity, DKBlend blend,
                               DKGroup*& group) {
  if (const int error = dkGroupCreateFormGroup(page, first, last, group)) return error;
  auto* state = dkPageGetContent(page)->pool.New<DKGState>();
  state->fill = state->stroke = dkInitialColour();
  group->gstate = state;
  group->transparency = true;
  dkGStateSetOpacity(page, *state, std::clamp(opacity, 0.0, 1.0));
  state->blend = blend;
  // The blend mode stands both in the field and in the dictionary, and the two must agree:
  // dropInherited reads the field anew from the dictionary.
  dkGStatePutExt(page, *state, DKN.BM, DKObj(dkBlendGetName(blend)));
  return 0;
}

int dkPageMultiplyImages(DKPage* page, DKGroup* group) {
  if (const int error = dkPageCheckEditable(page, group)) return error;
  for (DKVisual *each = group->first, *next; each; each = next) {
    // Read before `each` goes into a wrapper, where it has other neighbours. After an error the
    // images wrapped so far stay wrapped.
    next = each->next;
    int error = 0;
    DKGroup* wrapper;
    if (each->kind == DKVisualKind::Image)
      error = dkVisMakeTransparencyGroup(page, each, each, 1, DKBlend::Multiply, wrapper);
    else if (each->kind == DKVisualKind::Group && each->gstate->blend != DKBlend::Multiply)  // else they do already
      error = dkPageMultiplyImages(page, static_cast<DKGroup*>(each));
    if (error) return error;
  }
  return 0;
}

double dkVisGetOpacity(const DKVisual* visual) {
  const DKGroup* group = visual->kind == DKVisualKind::Group ? static_cast<const DKGroup*>(visual) : nullptr;
  if (!group || group->type == GroupType::Form) {
    // An object with lines alone is judged by the opacity of its lines, everything else by that of
    // its fill, forms and images included.
    const bool lines = !group && dkVisIsStroked(visual) && !dkVisIsFilled(visual);
    return lines ? visual->gstate->strokeAlpha : visual->gstate->fillAlpha;
  }
  // -1 stands for nothing met yet. Children with 0.5 and 0.5 give 0.5, those with 0.5 and 0.8 give
  // 1, and so does a group without any but marks.
  double common = -1;
  for (const DKVisual* each = group->first; each; each = each->next) {
    if (each->kind == DKVisualKind::Mark) continue;
    const double opacity = dkVisGetOpacity(each);
    if (common >= 0 && opacity != common) return 1;
    common = opacity;
  }
  return common < 0 ? 1 : common;
}

DKPathObject* dkPageDrawPath(DKPage* page, const DKPath& path, const DKDrawStyle& style) {
  // A single operator, such as a lone move, paints nothing.
  if (path.opCount < 2) return nullptr;
  static constexpr double kBlack[1] = {0};
  DKPageContent* content = dkPageGetContent(page);
  auto* state = content->pool.New<DKGState>();
  state->fill =
      style.fill ? dkPageCopyColour(page, *style.fill) : dkPageMakeColour(page, DKColourSpace::Family::Gray, kBlack);
  // Without a stroke colour the state shares the numbers of the fill, but the object then has no
  // line. With neither colour given it is filled black.
  state->stroke = style.stroke ? dkPageCopyColour(page, *style.stroke) : state->fill;
  state->lineWidth = style.lineWidth;

  auto* object = content->pool.New<DKPathObject>();
  object->kind = DKVisualKind::Path;
  object->gstate = state;
  object->fill = style.fill || !style.stroke;
  object->stroke = style.stroke != nullptr;
  // The path is copied because the caller's may lie in memory that goes soon, as the scratch
  // memory of dkPageDrawRect does.
  auto* ops = content->pool.NewArray<std::uint8_t>(path.opCount);
  auto* points = content->pool.NewArray<Point>(path.pointCount);
  std::copy_n(path.ops, path.opCount, ops);
  std::copy_n(path.points, path.pointCount, points);
  object->path = {ops, points, path.opCount, path.pointCount};
  dkVisUpdateBounds(object);
  return dkVisInsertAfter(page, content->root, content->root->last, object) == 0 ? object : nullptr;
}

DKPathObject* dkPageDrawRect(DKPage* page, const Rect& rect, const DKDrawStyle& style) {
  VNKChain scratch;
  return rectIsEmpty(rect) ? nullptr : dkPageDrawPath(page, dkPathFromRect(scratch, rect), style);
}
