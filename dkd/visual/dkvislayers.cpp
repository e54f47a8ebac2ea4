/*
 * Puts page objects on other layers by rewriting the marked content around them, so that the marks
 * in drawing order and the chain of links at each object agree. A chain runs from the innermost
 * layer outwards through outer, and null means no layer. Both ways in, setting a layer and
 * restoring those from before an edit, fill a map from object to wanted chain and let one walk
 * from the root do the work. The walk has to start there, because it gathers the marks that are
 * open at each object on its way.
 */
#include "dkd/visual/dkvislayers.h"

#include <algorithm>
#include <utility>

#include "dkd/document/dkpage.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktreeedit.h"

namespace {

using GroupType = DKGroup::Type;
using Layers = std::unordered_map<const DKVisual*, const DKLayerLink*>;

// A mark without a link doesn't count, so callers may read layer->outer after this.
bool opensLayer(DKDoc* doc, const DKVisual* visual) {
  if (visual->kind != DKVisualKind::Mark || !visual->layer) return false;
  const auto* mark = static_cast<const DKMark*>(visual);
  return mark->type == DKMark::BeginWithProperties && mark->tag == DKN.OC &&
         dkDocResolve(doc, mark->properties).type == DKType::Dict;
}

// Layers are the same if their dictionaries are, whichever links hold them. Where both chains meet
// in one link the rest is shared and the loop ends. Chains of different length end with one null
// and one not, which gives false.
bool sameLayers(const DKLayerLink* a, const DKLayerLink* b) {
  for (; a && b && a != b; a = a->outer, b = b->outer) {
    if (a->layer.asDict() != b->layer.asDict()) return false;
  }
  return a == b;
}

bool isAmong(const DKObj& layer, const DKLayerLink* links) {
  while (links && links->layer.asDict() != layer.asDict()) links = links->outer;
  return links != nullptr;
}

// Marks say which layer holds. So those around an object that leaves its layer are closed before it and opened again
// behind it; between them it gets the marks of its new layers, and again those that tell something else.
class LayerChange {
 public:
  enum Own { Keep, Drop };  // the layers on which images and forms lie by themselves
  LayerChange(DKPage* page, const Layers& wanted, Own own) : page_(page), wanted_(wanted), own_(own) {}

  void Walk(DKGroup* group) {
    for (DKVisual* each = group->first; each; each = each->next) {
      // An object in the map moves whole and isn't entered. The walk goes on behind the last mark
      // that was written, so look() never sees the new ones; open_ stays right because all that
      // was closed is open again by then.
      if (wanted_.contains(each))
        each = move(each);
      else if (each->kind == DKVisualKind::Mark)
        look(static_cast<DKMark*>(each));
      else if (asGroup(each))
        walkInto(asGroup(each));
    }
  }

 private:
  // What is open around a form cannot be closed in it.
  void walkInto(DKGroup* group) {
    // Clips and user's groups share the open marks with their surroundings; a form begins with
    // none, and what it leaves open doesn't get out.
    if (group->type != GroupType::Form) return Walk(group);
    const std::vector<const DKMark*> around = std::exchange(open_, {});
    Walk(group);
    open_ = around;
  }

  void look(const DKMark* mark) {
    // Counts on the order of the enum: the types from Begin on, but for End, open something. An
    // End with nothing open is passed over.
    if (mark->type >= DKMark::Begin && mark->type != DKMark::End)
      open_.push_back(mark);
    else if (mark->type == DKMark::End && !open_.empty())
      open_.pop_back();
  }

  // Each mark goes behind the one before, so the order of calls is the order in the page.
  void put(DKMark* mark) {
    dkVisLinkAfter(group_, after_, mark);
    after_ = mark;
  }
  // An End has the layer that holds behind it, an opening mark the one that it begins.
  void close(const DKLayerLink* layer) { put(dkMarkCreate(page_, DKMark::End, gstate_, layer)); }
  void open(const DKMark* like, const DKLayerLink* layer) {
    DKMark* mark = dkMarkCreate(page_, like->type, gstate_, layer);
    mark->tag = like->tag;
    mark->properties = like->properties;
    put(mark);
  }

  const DKLayerLink* openLayer(const DKObj& layer, const DKLayerLink* holding) {
    const DKLayerLink* now = dkPageGetContent(page_)->pool.New<DKLayerLink>(layer, holding);
    DKMark* mark = dkMarkCreate(page_, DKMark::BeginWithProperties, gstate_, now);
    mark->tag = DKN.OC;
    // A dictionary with a reference is referred to, any other is put into the mark itself.
    const DKRef ref = layer.asDict()->ref;
    mark->properties = ref ? DKObj::Ref(ref) : layer;
    put(mark);
    return now;
  }

  // Everything from `first` to the last of the objects that follow it at once onto the same layers. Gives the last
  // object of all this.
  DKVisual* move(DKVisual* first) {
    const DKLayerLink* const wanted = wanted_.at(first);
    DKVisual* last = first;
    // Neighbours that want the same link share one set of marks. Links are compared as pointers
    // here.
    for (DKVisual* next = last->next; next && wanted_.contains(next) && wanted_.at(next) == wanted; next = next->next)
      last = next;
    const auto opensOne = [this](const DKMark* mark) { return opensLayer(page_->doc, mark); };
    // Only from the outermost layer mark inwards must marks be closed. What was opened before it
    // says nothing of layers and stays open.
    const auto begin = std::find_if(open_.begin(), open_.end(), opensOne);
    const std::vector<const DKMark*> around(begin, open_.end());
    const DKLayerLink* const inside = dkVisGetLayerBefore(page_->doc, first);
    // These layers come from further out, as from around a form, and can't be closed here.
    const DKLayerLink* const outside = around.empty() ? inside : around.front()->layer->outer;
    group_ = first->parent;
    after_ = first->prev;
    gstate_ = first->gstate;

    // Take a Span in layer A around an object that is to go to B. Before it come the ends of Span
    // and A, then B and Span are opened; behind it both are closed, and A and Span opened again.
    for (std::size_t i = around.size(); i-- > 0;) close(i ? around[i - 1]->layer : outside);
    std::vector<const DKLayerLink*> missing;
    for (const DKLayerLink* link = wanted; link; link = link->outer) {
      // What holds outside anyway needs no second mark. The list runs from the innermost outwards,
      // so the loop below opens it from its end.
      if (!isAmong(link->layer, outside)) missing.push_back(link);
    }
    std::size_t opened = missing.size();
    const DKLayerLink* now = outside;
    for (std::size_t i = opened; i-- > 0;) now = openLayer(missing[i]->layer, now);
    for (const DKMark* mark : around) {
      if (!opensOne(mark)) open(mark, now), ++opened;
    }
    // Chains that go on from the old layers, as in a group that moves, are built again on the new
    // ones.
    DKLayerMove layers(dkPageGetContent(page_)->pool, inside, now);
    for (DKVisual* each = first;; each = each->next) {
      if (own_ == Drop && dkVisHasOwnLayer(each)) {
        layers.Drop(each->layer);
        dropOwnLayer(each);
      }
      layers.Apply(each);
      if (each == last) break;
    }
    after_ = last;
    for (; opened > 0; --opened) close(opened > 1 ? now : outside);
    // These get their old links back, so that the objects behind them need no change.
    for (const DKMark* mark : around) open(mark, mark->layer);
    dkVisSetChanged(page_, first);
    return after_;
  }

  // Other places may draw the same image or form, so it gets a record of its own.
  void dropOwnLayer(DKVisual* visual) {
    DKDoc* doc = page_->doc;
    // A reference to the pointer in the object, so that the assignment below gives it the copy.
    DKStream*& stream = asGroup(visual) ? asGroup(visual)->form : static_cast<DKImage*>(visual)->stream;
    stream = doc->pool.New<DKStream>(*stream);
    // The copied record still points to the shared dictionary. Without a copy of that, too,
    // removing OC would take the layer from all other places that draw the stream.
    stream->dict = dkDictCopy(doc, doc->pool, stream->dict);
    dkDictRemove(stream->dict, DKN.OC);
    const DKRef ref = dkDocAddObj(doc, DKObj(stream));
    if (visual->kind == DKVisualKind::Image) static_cast<DKImage*>(visual)->ref = ref;
  }

  DKPage* page_;
  const Layers& wanted_;
  const Own own_;
  std::vector<const DKMark*> open_;
  DKGroup* group_ = nullptr;
  DKVisual* after_ = nullptr;
  const DKGState* gstate_ = nullptr;
};

// The outermost form or user's group around an object, or the object.
DKVisual* unitOf(DKVisual* visual) {
  // The loop goes on to the root, so the outermost such group wins; clips don't count. Objects of
  // one group give the same unit, which the map then holds once.
  DKVisual* unit = visual;
  for (DKGroup* group = visual->parent; group; group = group->parent) {
    if (group->type == GroupType::Form || group->type == GroupType::Select) unit = group;
  }
  return unit;
}

}  // namespace

void dkVisListSetLayer(DKPage* page, const std::vector<DKVisual*>& objects, DKDict* layer) {
  if (objects.empty()) return;
  DKPageContent* content = dkPageGetContent(page);
  // One link for all objects, as move() joins neighbours only if they want the same pointer.
  const DKLayerLink* const wanted = layer ? content->pool.New<DKLayerLink>(DKObj(layer), nullptr) : nullptr;
  Layers layers;
  for (DKVisual* each : objects) layers.emplace(unitOf(each), wanted);
  LayerChange(page, layers, LayerChange::Drop).Walk(content->root);
}

DKLayersKept::DKLayersKept(DKPage* page, const std::vector<DKVisual*>& objects) : page_(page) {
  // Without the layer that an image or form has by itself: an edit doesn't touch that, and Keep
  // leaves it in place.
  for (const DKVisual* each : objects) layers_.emplace(each, dkVisGetLayerBefore(page->doc, each));
}

DKLayersKept::~DKLayersKept() {
  // Only objects whose layers the edit did change are moved. The objects must therefore still
  // exist when this is destroyed, even if they left the tree.
  std::erase_if(layers_, [this](const auto& each) {
    return sameLayers(dkVisGetLayerBefore(page_->doc, each.first), each.second);
  });
  if (!layers_.empty()) LayerChange(page_, layers_, LayerChange::Keep).Walk(dkPageGetContent(page_)->root);
}

// ---- For edits of the tree

bool dkVisHasOwnLayer(const DKVisual* visual) {
  // An image or form with OC in its stream's dictionary. The innermost link at the object is then
  // its own.
  const DKStream* stream = nullptr;
  if (visual->kind == DKVisualKind::Image) stream = static_cast<const DKImage*>(visual)->stream;
  if (visual->kind == DKVisualKind::Group) stream = static_cast<const DKGroup*>(visual)->form;
  return visual->layer && stream && dkDictGet(stream->dict, DKN.OC).type == DKType::Dict;
}

const DKLayerLink* dkVisGetLayerBefore(DKDoc* doc, const DKVisual* visual) {
  // An object with its own layer and a mark that opens one both have it as their innermost link,
  // so what held before them is one further out.
  return dkVisHasOwnLayer(visual) || opensLayer(doc, visual) ? visual->layer->outer : visual->layer;
}

const DKLayerLink* dkVisGetLayerBehind(const DKVisual* visual) {
  const DKGroup* group = visual->kind == DKVisualKind::Group ? static_cast<const DKGroup*>(visual) : nullptr;
  // Marks in a clip or user's group may stay open past its end, so its last object decides. A form
  // closes what it opened.
  if (group && group->type != GroupType::Form && group->last) return dkVisGetLayerBehind(group->last);
  return dkVisHasOwnLayer(visual) ? visual->layer->outer : visual->layer;
}

void DKLayerMove::Apply(DKVisual* visual) {
  visual->layer = get(visual->layer);
  if (DKGroup* group = asGroup(visual)) {
    for (DKVisual* each = group->first; each; each = each->next) Apply(each);
  }
}

// Goes outwards to the first link with a known counterpart and copies the others from there
// inwards. For X in Y in a known K, Y is copied onto the counterpart of K and X onto that copy.
// Each copy is remembered, so objects that shared a link share its copy. A chain without a known
// link is built on to_.
const DKLayerLink* DKLayerMove::get(const DKLayerLink* link) {
  std::vector<const DKLayerLink*> unknown;
  for (; link && !moved_.contains(link); link = link->outer) unknown.push_back(link);
  const auto found = moved_.find(link);
  const DKLayerLink* moved = found != moved_.end() ? found->second : to_;
  for (std::size_t i = unknown.size(); i-- > 0;)
    moved = moved_[unknown[i]] = pool_.New<DKLayerLink>(unknown[i]->layer, moved);
  return moved;
}

// The mark isn't in the tree yet, and its tag and properties are left to the caller.
DKMark* dkMarkCreate(DKPage* page, DKMark::Type type, const DKGState* gstate, const DKLayerLink* layer) {
  auto* mark = dkPageGetContent(page)->pool.New<DKMark>();
  mark->kind = DKVisualKind::Mark;
  mark->type = type;
  mark->gstate = gstate;
  mark->layer = layer;
  return mark;
}
