#include "dkd/edit/dkpageredact.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <set>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "dkd/content/dkimageredact.h"
#include "dkd/content/dkpagestream.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dkannotredact.h"
#include "dkd/edit/dknewtext.h"
#include "dkd/edit/transnotes.h"
#include "dkd/file/dkstream.h"
#include "dkd/font/dkknownfonts.h"
#include "dkd/form/dkannot.h"
#include "dkd/form/dkannotitem.h"
#include "dkd/layout/dkgalleyio.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dkredact.h"
#include "dkd/save/dkredactfonts.h"
#include "dkd/visual/dkcolourlike.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpathcut.h"
#include "dkd/visual/dkpathgeom.h"
#include "dkd/visual/dksheets.h"
#include "dkd/visual/dkspoken.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvispaint.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"

namespace {

using GroupType = DKGroup::Type;

constexpr double kTouch = 0.01;  // points; what lies on the edge of a place is in it

class Places {
 public:
  explicit Places(std::span<const Quad> quads) : quads(quads) {
    for (const Quad& quad : quads) boxes_.push_back(rectFromQuad(quad));
  }
  bool Have(Point p) const {
    for (std::size_t i = 0; i < quads.size(); ++i) {
      if (rectHasPointTol(boxes_[i], p, kTouch) && quadHasPointTol(quads[i], p, kTouch)) return true;
    }
    return false;
  }
  bool Touch(const Rect& box) const {
    return std::any_of(boxes_.begin(), boxes_.end(), [&](const Rect& place) { return rectOverlap(place, box); });
  }
  bool Cover(const Rect& box) const {
    return std::any_of(boxes_.begin(), boxes_.end(),
                       [&](const Rect& place) { return rectInsideTol(box, place, kTouch); });
  }

  const std::span<const Quad> quads;

 private:
  std::vector<Rect> boxes_;
};

// ---- Letters

// Which characters of a text go. Blanks between two that go are part of one gap.
std::vector<bool> findGone(const DKText* text, const Places& places) {
  std::vector<bool> gone, blank;
  dkTextForEachChar(text, [&](const DKPlacedChar& c) {
    const Quad cell = dkTextCell(text, c);
    gone.push_back(places.Have({(cell.p[0].x + cell.p[2].x) / 2, (cell.p[0].y + cell.p[2].y) / 2}));
    const istr letters = text->font->Unicode(c.code, c.length);
    blank.push_back(!letters.empty() &&
                    std::all_of(letters.begin(), letters.end(), [](ichar unit) { return vnkIsSpace(char32_t{unit}); }));
  });
  for (std::size_t i = 1; i < gone.size(); ++i) {
    if (gone[i] || !gone[i - 1] || !blank[i]) continue;
    std::size_t end = i;
    while (end < gone.size() && blank[end] && !gone[end]) ++end;
    if (end < gone.size() && gone[end])
      std::fill(gone.begin() + static_cast<std::ptrdiff_t>(i), gone.begin() + static_cast<std::ptrdiff_t>(end), true);
  }
  return gone;
}

bool hasAny(const std::vector<bool>& gone) {
  return std::find(gone.begin(), gone.end(), true) != gone.end();
}

// Texts for what is left of one, each where its characters stood.
std::vector<DKText*> restOf(VNKChain& pool, const DKText* text, const std::vector<bool>& gone) {
  std::vector<Point> starts;  // on the page
  dkTextForEachChar(text, [&](const DKPlacedChar& c) { starts.push_back(dkPointTransform(c.pen, c.matrix)); });
  std::vector<DKText*> rest;
  std::vector<DKTextPiece> pieces;
  const auto finish = [&] {
    if (pieces.empty()) return;
    pieces.back().adjust = 0;
    auto* stored = pool.NewArray<DKTextPiece>(pieces.size());
    std::copy(pieces.begin(), pieces.end(), stored);
    rest.back()->pieces = stored;
    rest.back()->pieceCount = static_cast<std::uint32_t>(pieces.size());
    dkVisUpdateBounds(rest.back());
    pieces.clear();
  };
  std::size_t index = 0;
  for (std::uint32_t i = 0; i < text->pieceCount; ++i) {
    const DKTextPiece& piece = text->pieces[i];
    const std::string_view bytes(piece.bytes, piece.length);
    bool fresh = true;  // its characters begin a piece of their own
    for (std::size_t at = 0; at < bytes.size(); ++index) {
      const std::size_t begin = at;
      const DKFontChar code = text->font->Next(bytes, at);
      if (gone[index]) {
        dkDocAddRedactedCode(text->font->doc(), dkFontGetPartRef(text->font->dict()), code.code);
        finish();
        fresh = true;
        continue;
      }
      if (pieces.empty()) {
        rest.push_back(pool.New<DKText>(*text));
        rest.back()->layout = nullptr;  // it tells how many letters and words the whole line had
        DKMatrix& matrix = rest.back()->matrix;
        matrix.e = starts[index].x - matrix.c * text->rise;
        matrix.f = starts[index].y - matrix.d * text->rise;
      }
      if (fresh) pieces.push_back({piece.bytes + begin, 0, 0, piece.change});
      fresh = false;
      pieces.back().length += static_cast<std::uint32_t>(at - begin);
    }
    if (!pieces.empty()) pieces.back().adjust += piece.adjust;
  }
  finish();
  return rest;
}

// ---- What is said of removed objects

// Texts that stand for others: in the marks around them, and in the tree of the document's structure. DKN may be made
// after these.
const DKName kSpoken[] = {dkNameCreate("ActualText"), dkNameCreate("Alt"), dkNameCreate("E")};

bool speaks(const DKDict* dict) {
  return std::any_of(std::begin(kSpoken), std::end(kSpoken), [&](DKName key) { return dkDictFind(dict, key); });
}

class Sayings {
 public:
  explicit Sayings(DKPage* page) : page_(page) {}

  /// Goes along with the objects in drawing order.
  void Pass(DKVisual* visual) {
    while (!around_.empty() && around_.back().form && !dkVisHasAncestor(visual, around_.back().form)) leaveForm();
    if (visual->kind == DKVisualKind::Group && static_cast<DKGroup*>(visual)->type == GroupType::Form)
      around_.push_back({nullptr, static_cast<DKGroup*>(visual)});
    if (visual->kind != DKVisualKind::Mark) return;
    auto* mark = static_cast<DKMark*>(visual);
    if (mark->type == DKMark::Begin || mark->type == DKMark::BeginWithProperties)
      around_.push_back({mark, around_.empty() ? nullptr : around_.back().form});
    else if (mark->type == DKMark::End && !around_.empty() && around_.back().mark)
      leave();
  }
  /// What is around the last object that was passed says something of it.
  void Note() {
    for (; noted_ < around_.size(); ++noted_) {
      const Around& each = around_[noted_];
      if (each.mark && each.mark->type == DKMark::BeginWithProperties) marks_.emplace(each.mark, each.form);
    }
  }
  void Remove() {
    for (const auto& [mark, form] : marks_) {
      DKDict* properties = mark->properties.type == DKType::Ref ? dkDocResolve(page_->doc, mark->properties).asDict()
                                                                : mark->properties.asDict();
      if (!properties) continue;
      const DKObj id = dkDictGet(properties, DKN.MCID);
      if (id.isNumber()) dkTagForgetSpoken(form ? form->form->dict : page_->dict, id.asInt(), kSpoken);
      if (!speaks(properties)) continue;
      properties = dkDictCopy(page_->doc, dkPageGetContent(page_)->pool, properties);
      for (const DKName key : kSpoken) dkDictRemove(properties, key);
      mark->properties = DKObj(properties);
      dkVisSetChanged(page_, mark);
    }
  }

 private:
  struct Around {
    DKMark* mark;         ///< nullptr for a form
    const DKGroup* form;  ///< or the one that the mark stands in
  };
  void leave() {
    around_.pop_back();
    noted_ = std::min(noted_, around_.size());
  }
  void leaveForm() {
    while (around_.back().mark) leave();
    leave();
  }
  DKPage* page_;
  std::vector<Around> around_;                         ///< marks and forms, innermost last
  std::size_t noted_ = 0;                              ///< so many of them are in the list already
  std::unordered_map<DKMark*, const DKGroup*> marks_;  ///< with the forms that they stand in
};

// ---- A page

class Redactor {
 public:
  Redactor(DKPage* page, std::span<const Quad> places)
      : page_(page), content_(dkPageGetContent(page)), pool_(content_->pool), places_(places), sayings_(page) {}
  /// For what is painted with a pattern or seen through a mask. `around` are the places of the page itself, which may
  /// repeat it.
  Redactor(DKSheet& sheet, std::span<const Quad> places, std::span<const Quad> around) : Redactor(&sheet.page, places) {
    tiling_ = sheet.tiling;
    area_ = sheet.area;
    around_.emplace(around);
  }

  /// Finds what is concerned. Returns 0, or an error code when some of it can't be changed.
  int Look() {
    findTornFrames();
    for (DKVisual* each = content_->root; each; each = dkVisGetNextInTree(each, content_->root)) {
      sayings_.Pass(each);
      if (!isConcerned(each)) continue;
      if (const int error = dkPageCheckEditable(page_, each)) return error;
      if (each->kind == DKVisualKind::Image) {
        const auto* image = static_cast<const DKImage*>(each);
        if (const int error = dkImageRedact(page_->doc, image, places_.quads, images_[image])) return error;
        if (images_[image].stream == image->stream) continue;
        shareData(image);
      }
      sayings_.Note();
      concerned_.push_back(each);
    }
    return 0;
  }
  bool HasFound() const { return !concerned_.empty(); }

  void Change() {
    sayings_.Remove();
    forgetTranslations();
    for (DKVisual* each : concerned_) change(each);
  }

 private:
  // Text without room lies unseen behind its frame. Who redacts there can't see it, and nobody finds it again, for
  // frames that have lost letters are none any more.
  void findTornFrames() {
    for (const DKVisual* each = content_->root; each; each = dkVisGetNextInTree(each, content_->root)) {
      const auto* text = each->kind == DKVisualKind::Text ? static_cast<const DKText*>(each) : nullptr;
      const DKTextFrame* frame = text && text->layout ? text->layout->frame : nullptr;
      if (frame && frame->overset && hasAny(findGone(text, places_))) torn_.insert(frame);
    }
  }
  std::vector<bool> goneOf(const DKText* text) const {
    std::vector<bool> gone = findGone(text, places_);
    if (text->mode % 4 == 3 && text->layout && torn_.contains(text->layout->frame))
      std::fill(gone.begin(), gone.end(), true);
    return gone;
  }

  // What a translated paragraph said before tells in another language what is redacted now. Its number is made of that
  // text, too. A paragraph without one may be any of those that are known.
  void forgetTranslations() {
    TransNotes notes(page_->doc);
    if (notes.IsEmpty()) return;
    const auto numberOf = [](const DKVisual* each) {
      const DKTextLayout* layout =
          each->kind == DKVisualKind::Text ? static_cast<const DKText*>(each)->layout : nullptr;
      return layout && layout->para ? dkParaPropsRead(layout->para).translation : 0;
    };
    std::set<std::int32_t> paragraphs;
    for (const DKVisual* each : concerned_)
      if (each->kind == DKVisualKind::Text) paragraphs.insert(numberOf(each));
    notes.Forget(paragraphs);
    std::unordered_map<const DKDict*, DKDict*> unnumbered;  // texts of one paragraph share its properties
    for (DKVisual* each = content_->root; each; each = dkVisGetNextInTree(each, content_->root)) {
      const std::int32_t number = numberOf(each);
      if (!number || !paragraphs.contains(number)) continue;
      DKTextLayout& layout = *static_cast<DKText*>(each)->layout;
      DKDict*& para = unnumbered[layout.para];
      if (!para) {
        DKTLParaProps props = dkParaPropsRead(layout.para);
        props.translation = props.translatedLook = 0;
        para = dkDictCopy(page_->doc, page_->doc->pool, layout.para);
        dkParaPropsWrite(props, para);
      }
      layout.para = para;
    }
  }

  bool isConcerned(const DKVisual* visual) const {
    switch (visual->kind) {
      case DKVisualKind::Text:
        return hasAny(goneOf(static_cast<const DKText*>(visual)));
      case DKVisualKind::Path:
        return places_.Touch(dkPathGetBounds(static_cast<const DKPathObject*>(visual)->path)) &&
               !isPlainArea(static_cast<const DKPathObject*>(visual)) && !isRepeated(visual);
      case DKVisualKind::Image:
        return places_.Touch(rectFromQuad(
                   dkQuadTransform(quadFromRect({1, 0, 0, 1}), static_cast<const DKImage*>(visual)->matrix))) &&
               !isRepeated(visual);
      case DKVisualKind::Group:
        return clipsByShape(static_cast<const DKGroup*>(visual)) && !isRepeated(visual);
      default:
        return false;
    }
  }

  // Of a picture that was changed in two ways: whether these came out alike, in what covers it as well.
  static bool haveSameData(const DKStream* a, const DKStream* b) {
    if (!a || !b || a == b) return a == b;
    const auto maskOf = [](const DKStream* stream, DKName key) { return dkDictGet(stream->dict, key).asStream(); };
    return a->bytes && b->bytes && std::string_view(a->bytes, a->length) == std::string_view(b->bytes, b->length) &&
           haveSameData(maskOf(a, DKN.SMask), maskOf(b, DKN.SMask)) &&
           haveSameData(maskOf(a, DKN.Mask), maskOf(b, DKN.Mask));
  }

  // A picture that is drawn many times is mostly changed in the same way.
  void shareData(const DKImage* image) {
    DKImage& changed = images_[image];
    for (const auto& [other, result] : images_) {
      const bool same = other != image && static_cast<const DKImage*>(other)->stream == image->stream && image->ref &&
                        result.stream != image->stream && haveSameData(result.stream, changed.stream);
      if (!same) continue;
      changed.stream = result.stream;
      changed.ref = result.ref;
      return;
    }
  }

  // How many of a pattern's repetitions of a drawing are such places.
  template <class Is>
  int countRepetitions(const Rect& drawing, const Is& is) const {
    constexpr int kFarthest = 3;  // cells
    int count = 0;
    for (int x = -kFarthest; tiling_ && x <= kFarthest; ++x) {
      for (int y = -kFarthest; y <= kFarthest; ++y) {
        const Point way = dkVectorTransform({x * tiling_->stepX, y * tiling_->stepY}, tiling_->toPage);
        count += is(dkRectTransform(drawing, dkMatrixTranslation(way.x, way.y)));
      }
    }
    return count;
  }

  // Whether a pattern shows a drawing beside the places as well. There it may stay; its letters go everywhere.
  bool isRepeated(const DKVisual* visual) const {
    return countRepetitions(visual->bbox, [&](const Rect& box) {
             return rectInsideTol(box, area_, kTouch) && !around_->Touch(box);
           }) > 0;
  }

  // Whether a rectangle is one of many, as in a chequered ground, and some of them reach out of the places.
  bool isOfGround(const Rect& box) const {
    Rect area = area_, part;
    rectGrow(area, -kTouch, -kTouch);
    const auto isShown = [&](const Rect& at) { return rectOverlap(at, area); };
    const auto reachesOut = [&](const Rect& at) { return rectIntersect(part, at, area) && !around_->Cover(part); };
    return countRepetitions(box, isShown) > 1 && countRepetitions(box, reachesOut) > 0;
  }

  // A rectangle around a place tells nothing of what stood there, unless a pattern shows something in it.
  bool isPlainArea(const DKPathObject* object) const {
    if (object->stroke || !dkPathIsRectangle(object->path) || object->gstate->fill.isPattern()) return false;
    const Rect box = dkPathGetBounds(object->path);
    if (isOfGround(box)) return true;
    return std::all_of(places_.quads.begin(), places_.quads.end(), [&](const Quad& quad) {
      const Rect place = rectFromQuad(quad);
      return !rectOverlap(place, box) || rectInsideTol(place, box, kTouch);
    });
  }

  // Letters and drawings can also be holes through which something else is seen.
  bool clipsByShape(const DKGroup* group) const {
    if (group->type != GroupType::Clip || dkVisIsFormBox(group)) return false;
    for (const DKVisual* each = group->clipTexts; each; each = each->next) {
      if (hasAny(findGone(static_cast<const DKText*>(each), places_))) return true;
    }
    return !group->clipTexts && !dkPathIsRectangle(group->path) && places_.Touch(dkPathGetBounds(group->path));
  }

  void change(DKVisual* visual) {
    dkVisSetChanged(page_, visual);
    switch (visual->kind) {
      case DKVisualKind::Text:
        return changeText(static_cast<DKText*>(visual));
      case DKVisualKind::Path:
        return changePath(static_cast<DKPathObject*>(visual));
      case DKVisualKind::Image:
        static_cast<DKImage*>(visual)->stream = images_[visual].stream;
        static_cast<DKImage*>(visual)->ref = images_[visual].ref;
        return;
      default:
        return changeClip(static_cast<DKGroup*>(visual));
    }
  }

  void changeText(DKText* text) {
    DKVisual* after = text;
    for (DKText* rest : restOf(pool_, text, goneOf(text))) {
      dkVisLinkAfter(text->parent, after, rest);
      after = rest;
    }
    dkVisRemove(text);
  }

  void changePath(DKPathObject* object) {
    if (object->fill && object->stroke) {  // the edge of a cut has no line
      auto* lines = static_cast<DKPathObject*>(dkVisCopy(page_, object));
      dkVisLinkAfter(object->parent, object, lines);
      object->stroke = lines->fill = false;
      changePath(lines);
    }
    const bool rule = dkPathIsRectangle(object->path) && !object->gstate->fill.isPattern();
    for (const Quad& quad : places_.quads)
      object->path =
          object->stroke ? dkPathCutLines(pool_, object->path, quad) : dkPathCutArea(pool_, object->path, quad);
    if (rule) splitRule(object);
    dkVisUpdateBounds(object);
    if (object->path.opCount == 0) dkVisRemove(object);
  }

  // Viewers put thin rectangles onto whole pixels when they stand alone.
  void splitRule(DKPathObject* object) {
    const DKPath all = object->path;
    const auto end = [&](std::uint32_t op) {
      do ++op;
      while (op < all.opCount && all.ops[op] != DKPath::Move);
      return op;
    };
    const std::uint32_t first = all.opCount ? end(0) : 0;
    const auto pointsIn = [&](std::uint32_t from, std::uint32_t to) {
      return static_cast<std::uint32_t>(
          std::count_if(all.ops + from, all.ops + to, [](std::uint8_t op) { return op != DKPath::Close; }));
    };
    object->path.opCount = first;
    object->path.pointCount = pointsIn(0, first);
    DKVisual* after = object;
    for (std::uint32_t op = first, point = object->path.pointCount; op < all.opCount;) {
      const std::uint32_t next = end(op), count = pointsIn(op, next);
      auto* part = static_cast<DKPathObject*>(dkVisCopy(page_, object));
      part->path = {all.ops + op, all.points + point, next - op, count};
      dkVisUpdateBounds(part);
      dkVisLinkAfter(object->parent, after, part);
      after = part;
      op = next;
      point += count;
    }
  }

  void changeClip(DKGroup* group) {
    if (!group->clipTexts) {
      for (const Quad& quad : places_.quads) group->path = dkPathCutArea(pool_, group->path, quad);
      if (group->path.opCount == 0) dkVisRemove(group);
      return;
    }
    DKVisual* first = nullptr;
    DKVisual** end = &first;
    for (const DKVisual* each = group->clipTexts; each; each = each->next) {
      const auto* text = static_cast<const DKText*>(each);
      for (DKText* rest : restOf(pool_, text, findGone(text, places_))) {
        rest->next = nullptr;
        *end = rest;
        end = &rest->next;
      }
    }
    group->clipTexts = first;
    if (!first) dkVisRemove(group);
  }

  DKPage* page_;
  DKPageContent* content_;
  VNKChain& pool_;
  const Places places_;
  std::unordered_set<const DKTextFrame*> torn_;  ///< with text that has no room, and some that goes
  std::optional<DKTiling> tiling_;
  Rect area_;
  std::optional<Places> around_;
  Sayings sayings_;
  std::vector<DKVisual*> concerned_;
  std::unordered_map<const DKVisual*, DKImage> images_;  ///< as they will be
};

// What patterns and soft masks show in these places. Returns 0 or an error code; `change` does not before all of them
// were looked at.
int redactSheets(DKPage* page, std::span<const Quad> places, bool change, bool& found) {
  return dkPageForEachSheet(page, [&](DKSheet& sheet) {
    const std::vector<Quad> within = dkSheetGetPlaces(sheet, places);
    Redactor objects(sheet, within, places);
    if (const int error = objects.Look()) return error;
    if (!objects.HasFound()) return 0;
    found = true;
    if (!sheet.editable) return vnkErrorSet(VNK_PARSING, "A pattern or mask on this page is damaged");
    if (change) objects.Change();
    return 0;
  });
}

// Everything is looked at before anything changes.
int redact(DKPage* page, std::span<const Quad> places) {
  Redactor objects(page, places);
  if (const int error = objects.Look()) return error;
  bool within = false;
  if (const int error = redactSheets(page, places, false, within)) return error;
  if (within) {
    if (const int error = redactSheets(page, places, true, within)) return error;
  }
  objects.Change();
  return 0;
}

// A signature or stamp that reaches out of the places is cut at their edge. Strokes that a comment notes besides would
// draw the whole again, so what is left of them is a stamp.
void cutDrawing(DKPage* page, DKDict* annot, std::span<const Quad> places) {
  Rect rect;
  if (!dkAnnotGetRect(annot, rect) || !Places(places).Touch(rect)) return;
  if (!dkAnnotGetAppearance(annot)) dkAnnotItemWriteAppearance(page, annot);
  DKStream* look = dkAnnotGetAppearance(annot);
  if (!look) return;
  DKPage sheet;
  DKGroup* form = dkSheetReadForm(sheet, page, look, page->resources, dkAnnotGetMatrix(page, annot, rect, look));
  Redactor objects(&sheet, places);
  const bool damaged = objects.Look() != 0 || (objects.HasFound() && !form);
  if (!damaged && !objects.HasFound()) return;
  if (!damaged) {
    objects.Change();
    form->changed = true;
  }
  if (damaged || dkPageWriteForms(&sheet) != 0) {
    dkPageDeleteAnnot(page, dkPageFindAnnot(page, annot));
    return;
  }
  DKDict* looks = dkDictCreate(page->doc, *annot->pool);
  dkDictPut(looks, DKN.N, DKObj::Ref(form->form->dict->ref));
  dkDictPut(annot, DKN.AP, DKObj(looks));
  dkDictPut(annot, DKN.Subtype, DKObj(DKN.Stamp));
  dkDictRemove(annot, dkNameCreate("InkList"));
}

void cutDrawings(DKPage* page, std::span<const Quad> places) {
  const VNKErrorGuard guard;
  for (int i = dkPageGetAnnotCount(page); i-- > 0;) {
    DKDict* annot = dkPageGetAnnot(page, i);
    const DKName subtype = dkDictGetName(annot, DKN.Subtype);
    if (subtype == DKN.Ink || subtype == DKN.Stamp) cutDrawing(page, annot, places);
  }
}

// ---- Boxes

DKMark* makeMark(DKPage* page, DKMark::Type type) {
  DKPageContent* content = dkPageGetContent(page);
  auto* mark = content->pool.New<DKMark>();
  mark->kind = DKVisualKind::Mark;
  mark->type = type;
  mark->tag = type == DKMark::End ? nullptr : DKN.Redact;
  mark->gstate = content->root->gstate;
  return mark;
}

double widthOf(const DKText* text) {
  return dkTextForEachChar(text, [](const DKPlacedChar&) {}).x;
}

// In the middle of the box along its longer side: as high as it has room, and not at all where nobody could read it.
void putLabel(DKPage* page, const Quad& box, const DKRedactStyle& style) {
  constexpr double kSize = 0.7, kMargin = 0.15, kHalfLetter = 0.22;  // of the height of the box
  constexpr double kLeast = 0.45;                                    // of the usual size
  double width, height;
  quadGetSize(box, width, height);
  if (style.label.empty() || width < height || height <= 0) return;
  const VNKErrorGuard guard;
  DKFont* font = dkDocGetFont(page->doc, DKObj(dkFontCreateStandard(page->doc, dkNameCreate("Helvetica"))));
  DKText* text = nullptr;
  if (dkPageInsertText(page, box.p[0], font, height * kSize, style.label, text)) return;
  const double whole = widthOf(text), size = std::min(1.0, (width - 2 * kMargin * height) / whole);
  if (text->next || size < kLeast) {  // too long, or the font lacks something
    DKVisual* next;
    for (DKVisual* each = text; each; each = next) {
      next = each->next;
      dkVisRemove(each);
    }
    return;
  }
  const Point along{(box.p[3].x - box.p[0].x) / width, (box.p[3].y - box.p[0].y) / width},
      up{(box.p[1].x - box.p[0].x) / height, (box.p[1].y - box.p[0].y) / height};
  const double x = (width - whole * size) / 2, y = height * (0.5 - kHalfLetter * size);
  text->matrix = {along.x * size,
                  along.y * size,
                  up.x * size,
                  up.y * size,
                  box.p[0].x + along.x * x + up.x * y,
                  box.p[0].y + along.y * x + up.y * y};
  dkVisSetFillColour(page, text, dkColourLegibleOn(page, style.fill));
  dkVisUpdateBounds(text);
}

int putBox(DKPage* page, const Quad& place, const DKRedactStyle& style) {
  static constexpr std::uint8_t kOps[] = {DKPath::Move, DKPath::Line, DKPath::Line, DKPath::Line, DKPath::Close};
  DKGroup* root = dkPageGetContent(page)->root;
  if (const int error = dkVisInsertAfter(page, root, root->last, makeMark(page, DKMark::Begin))) return error;
  const double values[3] = {style.fill.r, style.fill.g, style.fill.b};
  const DKColour colour = dkPageMakeColour(page, DKColourSpace::Family::RGB, values);
  dkPageDrawPath(page, {kOps, place.p, 5, 4}, {&colour, nullptr, 0});
  putLabel(page, place, style);
  return dkVisInsertAfter(page, root, root->last, makeMark(page, DKMark::End));
}

}  // namespace

int dkPageRedact(DKPage* page, std::span<const Quad> places, const DKRedactStyle& style) {
  if (const int error = dkPageCheckEditable(page)) return error;
  if (const int error = redact(page, places)) return error;
  dkPageRedactAnnots(page, places);
  cutDrawings(page, places);
  std::vector<Rect> covered;
  for (const Quad& place : places) {
    const Rect box = rectFromQuad(place);
    const auto isAround = [&](const Rect& other) {
      return rectInsideTol(box, other, 1);
    };  // copies of the same letters
    if (std::any_of(covered.begin(), covered.end(), isAround)) continue;
    covered.push_back(box);
    if (const int error = putBox(page, place, style)) return error;
  }
  return 0;
}

static void noteWords(DKPage* page, const DKPageText& text, std::span<const DKTextRange> ranges) {
  constexpr std::size_t kLeastName = 3;  // letters
  dkDocAddRedaction(page->doc, {}, {});  // a drawing is a redaction too
  const istrview all = text.text;
  for (const DKTextRange& range : ranges) {
    dkDocAddRedaction(page->doc, all.substr(range.first, range.length), {.wholeWords = true});
    // Bookmarks and tags have names with the endings that they have here.
    std::size_t end = range.first + range.length;
    while (end < all.size() && vnkIsAlpha(all[end]) && !vnkIsUnspaced(all[end])) ++end;
    const bool begins = range.first == 0 || !vnkIsAlnum(all[range.first - 1]);
    if (begins && range.length >= kLeastName)
      dkDocAddRedaction(page->doc, all.substr(range.first, end - range.first), {.wholeWords = true});
  }
}

int dkPageRedactText(DKPage* page, const DKPageText& text, std::span<const DKTextRange> ranges,
                     const DKRedactStyle& style, std::vector<Quad> parts) {
  std::vector<Quad> places = std::move(parts);
  for (const DKTextRange& range : ranges) {
    const std::vector<Quad> quads = dkPageTextGetQuads(text, range);
    places.insert(places.end(), quads.begin(), quads.end());
  }
  if (places.empty()) return 0;
  if (const int error = dkPageRedact(page, places, style)) return error;
  noteWords(page, text, ranges);
  return 0;
}

int dkPageRedactArea(DKPage* page, const DKPageText& text, const Quad& area, const DKRedactStyle& style) {
  if (const int error = dkPageRedact(page, {&area, 1}, style)) return error;
  noteWords(page, text, dkPageTextFindInside(text, {&area, 1}));
  return 0;
}

// Calls `each` for what stands between the marks of redactions, these included, and counts them.
template <class Each>
static int forEachInRedactMarks(DKPage* page, const Each& each) {
  int count = 0, depth = 0;
  for (DKVisual *visual = dkPageGetContent(page)->root->first, *next; visual; visual = next) {
    next = visual->next;
    const DKMark* mark = visual->kind == DKVisualKind::Mark ? static_cast<const DKMark*>(visual) : nullptr;
    const bool begins = mark && (mark->type == DKMark::Begin || mark->type == DKMark::BeginWithProperties);
    if (depth == 0 && !(begins && mark->tag == DKN.Redact)) continue;
    if (depth == 0) ++count;
    if (begins) ++depth;
    if (mark && mark->type == DKMark::End) --depth;
    each(visual);
  }
  return count;
}

std::vector<DKVisual*> dkPageGetRedactBoxes(DKPage* page) {
  std::vector<DKVisual*> boxes;
  forEachInRedactMarks(page, [&](DKVisual* visual) {
    if (visual->kind != DKVisualKind::Mark) boxes.push_back(visual);
  });
  return boxes;
}

int dkPageRemoveRedactBoxes(DKPage* page) {
  return forEachInRedactMarks(page, [&](DKVisual* visual) {
    dkVisSetChanged(page, visual);
    dkVisRemove(visual);
  });
}
