// What an object consists of lies in the memory of its page's content, which goes when that page does. So a copy for
// another page takes everything along that isn't the document's own.
#include "dkd/visual/dkvismove.h"

#include <algorithm>
#include <string_view>
#include <tuple>
#include <unordered_map>
#include <utility>

#include "dkd/document/dkpage.h"
#include "dkd/file/dkstream.h"
#include "dkd/layout/dklinesio.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvislayers.h"
#include "dkd/visual/dkvispaint.h"
#include "dkd/visual/dkvisquery.h"
#include "dkd/visual/dkvistransform.h"
#include "global/vnkerror.h"

// Such as the dictionaries of inline images.
static DKObj copyTo(DKDoc* doc, VNKChain& pool, const DKObj& value) {
  // The hex flag goes along with the text. Strings are copied wherever they lie, as no pool is
  // asked for here.
  if (value.type == DKType::String) return DKObj(dkStringCreate(pool, value.asString(), value.string->hex));
  // An array that has a ref or lies in the document's own memory falls through to the return of
  // the value below, and nothing in it is looked at. Any other is rebuilt with its elements,
  // however deep they go.
  if (DKArray* source = value.asArray(); source && !source->ref && source->pool != &doc->pool) {
    DKArray* array = dkArrayCreate(doc, pool, source->count);
    for (const DKObj& each : *source) dkArrayAppend(array, copyTo(doc, pool, each));
    return DKObj(array);
  }
  DKDict* source = value.asDict();
  if (!source || source->ref || source->pool == &doc->pool) return value;
  DKDict* dict = dkDictCreate(doc, pool);
  for (const DKDictEntry& each : *source) dkDictPut(dict, each.key, copyTo(doc, pool, each.value));
  if (!value.asStream()) return DKObj(dict);
  // The new record still points to the old dictionary and bytes, so both are replaced. The length
  // is given with the bytes because stream data may hold zeros.
  auto* stream = pool.New<DKStream>(*value.asStream());
  stream->dict = dict;
  if (stream->bytes) stream->bytes = pool.Strdup({stream->bytes, static_cast<std::size_t>(stream->length)});
  return DKObj(stream);
}

DKObj dkObjCopyToPage(DKPage* page, const DKObj& value) {
  return copyTo(page->doc, dkPageGetContent(page)->pool, value);
}

// Unlike copyTo, this makes a new outer dictionary even when the given one is the document's own,
// so entries can be changed without touching the source. Values that are the document's own are
// still shared. Null gives an empty dictionary.
DKDict* dkDictCopyToDoc(DKDoc* doc, const DKDict* dict) {
  DKDict* copy = dkDictCreate(doc, doc->pool);
  if (!dict) return copy;
  for (const DKDictEntry& each : *dict) dkDictPut(copy, each.key, copyTo(doc, doc->pool, each.value));
  return copy;
}

namespace {

// Records are first copied whole, then the pointers in them that may lead into the other page's
// memory are replaced one by one. So a new pointer field in one of these types needs a line here,
// or the copy would point to memory that goes with the other page.
class Copier {
 public:
  explicit Copier(DKPage* page) : page_(page), doc_(page->doc), pool_(dkPageGetContent(page)->pool) {}

  DKVisual* Copy(const DKVisual* visual) { return settle(copyRecord(visual), visual); }

 private:
  // Runs after copyRecord and takes away the links that came with the whole record, as they lead
  // into the tree of the source. copyGroup then links the copies anew.
  DKVisual* settle(DKVisual* copy, const DKVisual* visual) {
    copy->parent = nullptr;
    copy->prev = copy->next = nullptr;
    copy->layer = nullptr;
    copy->gstate = stateOf(visual->gstate);
    if (visual->axes) copy->axes = pool_.New<DKMatrix>(*visual->axes);
    return copy;
  }

  DKVisual* copyRecord(const DKVisual* visual) {
    switch (visual->kind) {
      case DKVisualKind::Text:
        return copyText(static_cast<const DKText*>(visual));
      case DKVisualKind::Path: {
        auto* path = pool_.New<DKPathObject>(*static_cast<const DKPathObject*>(visual));
        path->path = copyPath(path->path);
        if (path->lineUid) path->lineUid = pool_.Strdup(path->lineUid);
        return path;
      }
      case DKVisualKind::Image: {
        auto* image = pool_.New<DKImage>(*static_cast<const DKImage*>(visual));
        image->stream = keep(DKObj(image->stream)).asStream();
        return image;
      }
      case DKVisualKind::Shading: {
        auto* shading = pool_.New<DKShadingObject>(*static_cast<const DKShadingObject*>(visual));
        shading->shading = keep(shading->shading);
        return shading;
      }
      case DKVisualKind::Mark: {
        auto* mark = pool_.New<DKMark>(*static_cast<const DKMark*>(visual));
        mark->properties = keep(mark->properties);
        return mark;
      }
      case DKVisualKind::Group:
        break;
    }
    return copyGroup(static_cast<const DKGroup*>(visual));
  }

  DKText* copyText(const DKText* source) {
    auto* text = pool_.New<DKText>(*source);
    text->layout = nullptr;
    text->fontObject = keep(text->fontObject);
    if (source->lines) text->lines = copyLines(*source->lines);
    auto* pieces = pool_.NewArray<DKTextPiece>(text->pieceCount);
    for (std::uint32_t i = 0; i < text->pieceCount; ++i) {
      pieces[i] = source->pieces[i];
      pieces[i].bytes = pool_.Strdup({pieces[i].bytes, pieces[i].length});
    }
    text->pieces = pieces;
    return text;
  }

  DKTextLines* copyLines(const DKTextLines& source) {
    auto* lines = pool_.New<DKTextLines>(source);
    for (DKTextLine* each : {&lines->under, &lines->strike})
      if (each->uid) each->uid = pool_.Strdup(each->uid);
    return lines;
  }

  DKGroup* copyGroup(const DKGroup* source) {
    auto* group = pool_.New<DKGroup>(*source);
    // Must be cleared before the appends below, which would otherwise go on from the children of
    // the source.
    group->first = group->last = nullptr;
    group->path = copyPath(source->path);
    group->properties = keep(source->properties);
    if (source->turned) group->turned = pool_.New<DKMatrix>(*source->turned);
    if (source->text) {
      auto* text = pool_.New<DKTextState>(*source->text);
      text->fontObject = keep(text->fontObject);
      group->text = text;
    }
    // `end` is the place where the next link belongs: first the head of the list, then the `next`
    // of the last copy. Copy leaves `next` null, so the list is closed after each step.
    DKVisual** end = &group->clipTexts;
    for (const DKVisual* each = source->clipTexts; each; each = each->next) {
      *end = Copy(each);
      end = &(*end)->next;
    }
    for (const DKVisual* each = source->first; each; each = each->next) dkGroupAppend(group, Copy(each));
    return group;
  }

  DKPath copyPath(const DKPath& source) {
    DKPath path = source;
    auto* ops = pool_.NewArray<std::uint8_t>(path.opCount);
    auto* points = pool_.NewArray<Point>(path.pointCount);
    std::copy_n(source.ops, path.opCount, ops);
    std::copy_n(source.points, path.pointCount, points);
    path.ops = ops;
    path.points = points;
    return path;
  }

  // Objects that shared a state go on to share one.
  const DKGState* stateOf(const DKGState* source) {
    if (!source) return nullptr;
    // The first meeting puts in a null, which is filled at the end of the block. Nothing in
    // between adds to states_, so `place` stays valid.
    const auto [place, fresh] = states_.try_emplace(source);
    if (fresh) {
      auto* state = pool_.New<DKGState>(*source);
      for (DKColour* colour : {&state->fill, &state->stroke}) {
        if (colour->values && colour->space && !colour->isPattern()) {
          colour->values = dkPageCopyColour(page_, *colour).values;
        } else if (colour->isPattern()) {
          // The numbers of a pattern colour count in the space under the pattern. Over an RGB base
          // three are copied into room for four; with no base or no values none is copied.
          const DKColourSpace* base = colour->space->base();
          const std::size_t count = colour->values && base ? base->components : 0;
          auto* values = pool_.NewArray<double>(std::max<std::size_t>(count, 4));
          std::copy_n(colour->values, count, values);
          colour->values = values;
          colour->pattern = keep(colour->pattern);
        }
      }
      auto* dash = pool_.NewArray<double>(state->dash.count);
      std::copy_n(source->dash.lengths, state->dash.count, dash);
      state->dash.lengths = dash;
      if (state->ext) state->ext = extOf(state->ext);
      if (state->softMask) state->softMask = keep(DKObj(const_cast<DKDict*>(state->softMask))).asDict();
      place->second = state;
    }
    return place->second;
  }
  const DKDict* extOf(const DKDict* source) {
    const DKDict*& copy = exts_[source];
    if (!copy) copy = keep(DKObj(const_cast<DKDict*>(source))).asDict();
    return copy;
  }

  DKObj keep(const DKObj& value) const { return dkObjCopyToPage(page_, value); }

  DKPage* page_;
  DKDoc* doc_;
  VNKChain& pool_;
  std::unordered_map<const DKGState*, const DKGState*> states_;
  std::unordered_map<const DKDict*, const DKDict*> exts_;
};

}  // namespace

DKVisual* dkVisCopyToPage(DKPage* page, const DKVisual* visual) {
  return Copier(page).Copy(visual);
}

// Tags belong to the page that they were made for.
static void dropMarks(DKVisual* copy) {
  // Goes down through clips nested in one another, as far as the first thing that isn't a clip.
  // Beside several other objects it follows the last one; with marks alone `inside` stays null and
  // the walk ends.
  while (copy && copy->kind == DKVisualKind::Group && static_cast<DKGroup*>(copy)->type == DKGroup::Type::Clip) {
    DKVisual* inside = nullptr;
    for (DKVisual *each = static_cast<DKGroup*>(copy)->first, *next; each; each = next) {
      next = each->next;
      each->kind == DKVisualKind::Mark ? dkVisRemove(each) : void(inside = each);
    }
    copy = inside;
  }
}

// The copy isn't put into the page `to`. An error of leaving the clips is cleared, and what then
// stands first in the list is copied.
DKVisual* dkVisCopySeen(DKPage* from, DKPage* to, DKVisual* visual) {
  std::vector<DKVisual*> units{visual};
  if (dkVisListLeaveClips(from, units)) vnkErrorClear();
  DKVisual* copy = dkVisCopyToPage(to, units.front());
  dropMarks(copy);
  return copy;
}

static void removeCopies(DKPage* page, DKVisAway& away) {
  for (DKVisual* copy : std::exchange(away.copies, {}))
    if (dkPageRemoveVisObject(page, copy)) vnkErrorClear();
}

// Works in two passes: all copies are placed and transformed first, and the originals are hidden
// after that has worked. So an error in the first pass needs no more than the removal of the
// copies.
int dkVisMoveToPage(DKPage* from, DKPage* to, const std::vector<DKVisual*>& objects, const DKMatrix& matrix,
                    const DKVisual* above, DKVisAway& away) {
  std::vector<DKVisual*> units = objects;
  if (const int error = dkVisListLeaveClips(from, units)) return error;
  DKGroup* root = dkPageGetContent(to)->root;
  for (const DKVisual* each : units) {
    DKVisual* copy = dkVisCopyToPage(to, each);
    dropMarks(copy);
    // The place is asked for anew with each copy, so the order of the list is kept: A and B put
    // under X end as A, B, X.
    int error = dkVisInsertAfter(to, above ? above->parent : root, above ? above->prev : root->last, copy);
    if (!error) {
      // Noted before the transform, so that a copy whose transform fails is removed as well.
      away.copies.push_back(copy);
      error = dkVisualTransform(to, copy, matrix);
    }
    if (error) return removeCopies(to, away), error;
  }
  // Hides the objects themselves, not the units, and leaves them in their tree so that they can
  // come back. Texts of the list give up their pieces in its order; those inside a moved group
  // keep theirs.
  for (DKVisual* each : objects) {
    each->excluded = true;
    if (each->kind == DKVisualKind::Text) {
      auto* text = static_cast<DKText*>(each);
      away.pieces.emplace_back(std::exchange(text->pieces, nullptr), std::exchange(text->pieceCount, 0));
    }
    dkVisSetChanged(from, each);
  }
  return 0;
}

// Needs the same objects in the same order as the move, and a move that returned 0. Pieces are
// handed out by order alone: for text, image, text there are two entries, and the image takes
// none.
void dkVisMoveBack(DKPage* from, DKPage* to, const std::vector<DKVisual*>& objects, DKVisAway& away) {
  removeCopies(to, away);
  auto pieces = away.pieces.begin();
  for (DKVisual* each : objects) {
    each->excluded = false;
    if (each->kind == DKVisualKind::Text) {
      auto* text = static_cast<DKText*>(each);
      std::tie(text->pieces, text->pieceCount) = *pieces++;
    }
    dkVisSetChanged(from, each);
  }
  away.pieces.clear();
}
