// The objects of a look are read onto a sheet of their own, a page that is none of the document's. There they are
// edited like those of any page, and go back as a new stream: two comments can share the old one.
#include "dkd/form/dkannotstyle.h"

#include <algorithm>
#include <cmath>

#include "dkd/content/dkpagestream.h"
#include "dkd/file/dkstream.h"
#include "dkd/font/dkfontlist.h"
#include "dkd/form/dkannot.h"
#include "dkd/form/dkannotdraw.h"
#include "dkd/form/dkannotitem.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkplaces.h"
#include "dkd/object/dkdictmatrix.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagetext.h"
#include "dkd/visual/dksheets.h"
#include "dkd/visual/dktextformat.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvispaint.h"
#include "dkd/visual/dkvisquery.h"
#include "dkd/visual/dkvistransform.h"
#include "global/vnkerror.h"

namespace {

constexpr double kLeastSize = 1;  // of what is left between the lines of a small shape

const DKName kIC = dkNameCreate("IC"), kLE = dkNameCreate("LE"), kRD = dkNameCreate("RD");

bool isMarkup(const DKDict* annot) {
  return dkDictGetArray(annot, DKN.QuadPoints) != nullptr;
}

// ---- Sheets

class LookSheet {
 public:
  LookSheet(const DKPage* page, DKDict* annot, DKName key) : annot_(annot), key_(key) {
    DKStream* look = dkDictGet(dkDictGetDict(annot, DKN.AP), key).asStream();
    if (!look || !dkAnnotGetRect(annot, rect_)) return;
    const DKMatrix matrix = dkAnnotGetMatrix(page, annot, rect_, look);
    form_ = dkSheetReadForm(sheet_, page, look, page->resources, matrix);
    toPage_ = dkMatrixConcat(dkDictGetMatrix(look->dict, DKN.Matrix), matrix);
  }

  /// False when the look can't be changed, or there is none.
  explicit operator bool() const { return form_ != nullptr; }
  DKPage* page() { return &sheet_; }

  std::vector<DKVisual*> objects() const {
    std::vector<DKVisual*> objects;
    const DKVisual* first = form_->first;
    if (first && dkVisIsFormBox(first)) first = static_cast<const DKGroup*>(first)->first;
    for (const DKVisual* each = first; each; each = each->next) objects.push_back(const_cast<DKVisual*>(each));
    return objects;
  }

  /// Calls `edit` for each path and text.
  template <class Edit>
  void ForEachPainted(const Edit& edit) {
    std::vector<DKVisual*> painted;
    for (DKVisual* each = form_->first; each; each = dkVisGetNextInTree(each, form_)) {
      if (each->kind == DKVisualKind::Path || each->kind == DKVisualKind::Text) painted.push_back(each);
    }
    for (DKVisual* each : painted) edit(each);
  }

  /// Becomes the look of the annotation, with another box on the page where that has changed.
  int Store(const Rect& box) {
    const bool resized = !rectEqual(box, rect_);
    if (!form_->changed && !resized) return 0;
    form_->changed = true;
    if (const int error = dkPageWriteForms(&sheet_)) return error;
    DKMatrix toForm;
    if (resized && calcInverseMatrix(toForm, toPage_))
      dkDictPut(form_->form->dict, DKN.BBox, DKObj(dkRectToArray(sheet_.doc, dkRectTransform(box, toForm))));
    DKDict* looks = dkDictCopy(sheet_.doc, *annot_->pool, dkDictGetDict(annot_, DKN.AP));
    dkDictPut(looks, key_, DKObj::Ref(form_->form->dict->ref));
    dkDictPut(annot_, DKN.AP, DKObj(looks));
    dkDocSetModified(sheet_.doc);
    return 0;
  }

 private:
  DKDict* annot_;
  const DKName key_;
  Rect rect_;
  DKPage sheet_;
  DKGroup* form_ = nullptr;
  DKMatrix toPage_;
};

// Edits each look that an annotation has. One that can't be edited, or was never there, is made anew from what the
// annotation says by now.
template <class Edit>
int editLooks(DKPage* page, DKDict* annot, const Rect& box, const Edit& edit) {
  bool any = false;
  for (const DKName key : {DKN.N, DKN.D, DKN.R}) {
    LookSheet sheet(page, annot, key);
    if (!sheet) continue;
    edit(sheet);
    if (const int error = sheet.Store(box)) return error;
    any |= key == DKN.N;
  }
  if (!any) return dkAnnotItemWriteAppearance(page, annot);
  Rect old;
  if (dkAnnotGetRect(annot, old) && !rectEqual(old, box)) dkAnnotSetRect(annot, box);
  return 0;
}

template <class Edit>
int editLooks(DKPage* page, DKDict* annot, const Edit& edit) {
  Rect rect;
  dkAnnotGetRect(annot, rect);
  return editLooks(page, annot, rect, edit);
}

DKColour makeColour(DKPage* sheet, const DKRGB& colour) {
  const double values[] = {colour.r, colour.g, colour.b};
  return dkPageMakeColour(sheet, DKColourSpace::Family::RGB, values);
}

bool alike(const DKRGB& a, const DKRGB& b) {
  constexpr float kStep = 1 / 255.0f;
  return std::abs(a.r - b.r) < kStep && std::abs(a.g - b.g) < kStep && std::abs(a.b - b.b) < kStep;
}

// ---- Text boxes

// Other programs read the colour of the text from the style that editors of rich text keep, and from a text with
// markup.
void setTextColour(DKDict* annot, const DKRGB& colour) {
  static const DKName kDS = dkNameCreate("DS"), kIT = dkNameCreate("IT");
  dkAnnotSetTextStyle(annot, colour);
  std::string css(dkDictGet(annot, kDS).asString());
  if (!css.empty()) {
    constexpr std::string_view kKey = "color:#";
    std::string digits;
    for (const float part : {colour.r, colour.g, colour.b}) {
      const int value = static_cast<int>(std::lround(part * 255));
      digits += "0123456789ABCDEF"[value >> 4 & 15];
      digits += "0123456789ABCDEF"[value & 15];
    }
    std::size_t at = css.find(kKey);
    while (at != css.npos && at > 0 && css[at - 1] == '-') at = css.find(kKey, at + 1);  // that of the background
    if (at == css.npos) {
      css.append(";").append(kKey) += digits;
    } else {
      const std::size_t begin = at + kKey.size();  // three digits can follow too
      css.replace(begin, css.find_first_not_of("0123456789ABCDEFabcdef", begin) - begin, digits);
    }
    dkDictPut(annot, kDS, DKObj(dkStringCreate(*annot->pool, css)));
  }
  dkDictRemove(annot, DKN.RC);
  dkDictRemove(annot, kIT);
}

std::vector<const DKText*> textsIn(LookSheet& sheet) {
  std::vector<const DKText*> texts;
  if (!sheet) return texts;
  sheet.ForEachPainted([&](const DKVisual* each) {
    if (each->kind == DKVisualKind::Text) texts.push_back(static_cast<const DKText*>(each));
  });
  return texts;
}

// ---- Sizes

// Where the shape itself lies in its rectangle, which has room for the lines around it.
Rect shapeIn(const DKDict* annot, const Rect& rect) {
  const std::vector<std::vector<Point>> strokes = dkAnnotGetStrokes(annot);
  if (strokes.empty()) return dkAnnotGetInnerRect(annot, rect);
  Rect shape{strokes[0][0].y, strokes[0][0].x, strokes[0][0].y, strokes[0][0].x};
  for (const std::vector<Point>& stroke : strokes) {
    for (const Point& point : stroke) rectAddPoint(shape, point);
  }
  return rectInside(shape, rect) ? shape : rect;  // some files have other points than rectangles
}

// What maps one range onto another; a range without a length is only moved.
void fit(double from, double to, double newFrom, double newTo, double& scale, double& shift) {
  const double length = to - from;
  scale = length > kGeometryTolerance ? std::max(newTo - newFrom, kLeastSize) / length : 1;
  const double middle = (newFrom + newTo) / 2;
  shift = middle - scale * (from + to) / 2;
}

}  // namespace

// ---- Colours

std::optional<DKRGB> dkAnnotItemGetStrokeColour(const DKDict* annot) {
  if (dkDictGetName(annot, DKN.Subtype) != DKN.FreeText) return dkAnnotGetColour(annot);
  return dkTextStyleGetColour(dkTextStyleRead(dkDictGet(annot, DKN.DA).asString()));
}

// Paints the lines and texts of a look. What it shows in other colours than that of the comment, such as the ground of
// a stamp, stays, unless nothing there has that colour.
static void paintLook(LookSheet& sheet, const DKDict* annot, const std::optional<DKRGB>& old, const DKRGB& colour) {
  const DKName subtype = dkDictGetName(annot, DKN.Subtype);
  const DKColour ink = makeColour(sheet.page(), colour);
  // A shape with another colour inside is filled with that.
  const auto fillCounts = [&](const DKVisual* each) {
    return dkVisIsFilled(each) && (each->kind == DKVisualKind::Text || isMarkup(annot) ||
                                   (subtype != DKN.FreeText && !dkDictFind(annot, kIC)));
  };
  bool known = false;
  sheet.ForEachPainted([&](DKVisual* each) {
    known |= old && ((dkVisIsStroked(each) && alike(each->gstate->stroke.rgb(), *old)) ||
                     (fillCounts(each) && alike(each->gstate->fill.rgb(), *old)));
  });
  if (!known && subtype == DKN.Stamp) return;
  sheet.ForEachPainted([&](DKVisual* each) {
    const DKRGB inside = each->gstate->fill.rgb();
    const bool whole = each->kind == DKVisualKind::Text || isMarkup(annot) || alike(inside, each->gstate->stroke.rgb());
    const bool fill = fillCounts(each) && (known ? alike(inside, *old) : whole);
    const bool stroke = dkVisIsStroked(each) && (!known || alike(each->gstate->stroke.rgb(), *old));
    if (fill) dkVisSetFillColour(sheet.page(), each, ink);
    if (stroke) dkVisSetStrokeColour(sheet.page(), each, ink);
  });
}

int dkAnnotItemSetStrokeColour(DKPage* page, DKDict* annot, const DKRGB& colour) {
  const DKName subtype = dkDictGetName(annot, DKN.Subtype);
  const std::optional<DKRGB> old = dkAnnotItemGetStrokeColour(annot);
  if (const int error = dkAnnotItemTouch(page, annot)) return error;
  if (subtype == DKN.FreeText)
    setTextColour(annot, colour);
  else
    dkAnnotSetColour(annot, colour);
  if (subtype == DKN.Text) return dkAnnotItemWriteAppearance(page, annot);
  return editLooks(page, annot, [&](LookSheet& sheet) { paintLook(sheet, annot, old, colour); });
}

std::optional<DKRGB> dkAnnotItemGetFillColour(const DKDict* annot) {
  if (dkDictGetName(annot, DKN.Subtype) == DKN.FreeText) return dkAnnotGetColour(annot);
  return dkArrayToRGB(dkDictGetArray(annot, kIC));
}

int dkAnnotItemSetFillColour(DKPage* page, DKDict* annot, const std::optional<DKRGB>& colour) {
  const bool box = dkDictGetName(annot, DKN.Subtype) == DKN.FreeText;
  const bool had = dkAnnotItemGetFillColour(annot).has_value();
  if (const int error = dkAnnotItemTouch(page, annot)) return error;
  if (colour)
    dkAnnotSetColour(annot, *colour, box ? DKAnnotPaint::Stroke : DKAnnotPaint::Interior);
  else
    dkDictRemove(annot, box ? DKN.C : kIC);
  // What was never painted behind a text isn't there to be coloured.
  if (box && had != colour.has_value()) return dkAnnotItemWriteAppearance(page, annot);
  return editLooks(page, annot, [&](LookSheet& sheet) {
    sheet.ForEachPainted([&](DKVisual* each) {
      if (each->kind != DKVisualKind::Path) return;
      if (colour && (!box || dkVisIsFilled(each)))
        dkVisSetFillColour(sheet.page(), each, makeColour(sheet.page(), *colour));
      else if (!colour && dkVisIsStroked(each))
        dkVisRemoveFill(sheet.page(), each);
    });
  });
}

// ---- Text

istr dkAnnotItemGetShownText(const DKPage* page, DKDict* annot) {
  istr text = dkAnnotGetContents(annot);
  if (!text.empty()) return text;
  LookSheet sheet(page, annot, DKN.N);
  return dkTextsRead(textsIn(sheet)).text;
}

// Where one of several texts has what the file says, that is right. Markup names fonts that its look doesn't have to
// share with the default appearance.
DKTextStyle dkAnnotItemGetTextStyle(const DKPage* page, DKDict* annot) {
  DKTextStyle style = dkTextStyleRead(dkDictGet(annot, DKN.DA).asString());
  LookSheet sheet(page, annot, DKN.N);
  const std::vector<const DKText*> texts = textsIn(sheet);
  if (texts.empty()) return style;
  const DKRGB colour = dkTextStyleGetColour(style);
  const auto hasColour = [&](const DKText* each) { return alike(each->gstate->fill.rgb(), colour); };
  const auto hasSize = [&](const DKText* each) { return std::abs(dkTextGetSize(each) - style.size) < 0.5; };
  if (std::ranges::none_of(texts, hasColour)) dkTextStyleSetColour(style, texts[0]->gstate->fill.rgb());
  if (std::ranges::none_of(texts, hasSize)) style.size = std::round(dkTextGetSize(texts[0]) * 2) / 2;
  if (dkDictFind(annot, DKN.RC) && texts[0]->font) style.font = dkFontGetName(texts[0]->font);
  return style;
}

// ---- Lines

// The rectangle grows with the lines, and what lies within them stays.
int dkAnnotItemSetLineWidth(DKPage* page, DKDict* annot, double width) {
  const double more = (width - dkAnnotGetLineWidth(annot)) / 2;
  if (const int error = dkAnnotItemTouch(page, annot)) return error;
  dkAnnotSetBorderStyleWidth(annot, width);
  Rect rect;
  dkAnnotGetRect(annot, rect);
  const Rect inner = shapeIn(annot, rect);
  Rect box{rect.top + more, rect.left - more, rect.bottom - more, rect.right + more};
  if (!rectInside(inner, box)) box = rectUnion(inner, box);
  if (dkDictFind(annot, kRD)) dkAnnotSetInnerRect(annot, box, inner);
  return editLooks(page, annot, box, [&](LookSheet& sheet) {
    sheet.ForEachPainted([&](DKVisual* each) {
      if (each->kind == DKVisualKind::Path) dkVisSetLineWidth(sheet.page(), each, width);
    });
  });
}

// ---- The ends of lines

namespace {

// By the numbers of DKArrowStyles. Comments have fewer arrows, and one colour within both ends.
enum class Inside { Any, Filled, Empty };
constexpr struct {
  std::string_view name;
  Inside inside;
} kEnds[] = {{"None", Inside::Any},           {"Butt", Inside::Any},           {"Square", Inside::Filled},
             {"Square", Inside::Empty},       {"Circle", Inside::Filled},      {"Circle", Inside::Empty},
             {"ClosedArrow", Inside::Filled}, {"ClosedArrow", Inside::Filled}, {"ClosedArrow", Inside::Filled},
             {"OpenArrow", Inside::Any},      {"OpenArrow", Inside::Any}};
static_assert(std::size(kEnds) == kLastArrowStyle + 1);

// Of the arrows the last ones are as slender as those of comments.
int endOf(const DKName name, bool filled) {
  int found = 0;
  for (int i = 1; name && i <= kLastArrowStyle; ++i) {
    if (kEnds[i].name == name->view() && !(filled && kEnds[i].inside == Inside::Empty)) found = i;
  }
  return found;
}

}  // namespace

std::optional<DKArrowStyles> dkAnnotItemGetArrows(const DKDict* annot) {
  if (dkDictGetName(annot, DKN.Subtype) != dkNameCreate("Line")) return {};
  const DKArray* ends = dkDictGetArray(annot, kLE);
  const bool filled = dkDictGetArray(annot, kIC);
  return DKArrowStyles{endOf(dkArrayGet(ends, 0).asName(), filled), endOf(dkArrayGet(ends, 1).asName(), filled)};
}

int dkAnnotItemSetArrows(DKPage* page, DKDict* annot, int start, int end) {
  const std::optional<DKArrowStyles> now = dkAnnotItemGetArrows(annot);
  if (!now) return vnkErrorSet(VNK_TYPE_CHECK, "Only lines have arrow heads");
  if (const int error = dkAnnotItemTouch(page, annot)) return error;
  DKArray* ends = dkArrayCreate(annot->doc, *annot->pool, 2);
  for (const int style : {start < 0 ? now->start : start, end < 0 ? now->end : end})
    dkArrayAppend(ends, DKObj(dkNameCreate(kEnds[style].name)));
  dkDictPut(annot, kLE, DKObj(ends));
  const Inside inside = kEnds[std::max({start, end, 0})].inside;
  if (inside == Inside::Filled) dkDictPut(annot, kIC, dkDictGet(annot, DKN.C));
  if (inside == Inside::Empty) dkDictRemove(annot, kIC);
  return dkAnnotItemWriteAppearance(page, annot);
}

// ---- Opacity

double dkAnnotItemGetOpacity(const DKDict* annot) {
  return std::clamp(dkDictGetReal(annot, DKN.CA, 1), 0.0, 1.0);
}

// Objects that are lighter than others stay so.
int dkAnnotItemSetOpacity(DKPage* page, DKDict* annot, double opacity) {
  if (const int error = dkAnnotItemTouch(page, annot)) return error;
  dkDictPut(annot, DKN.CA, DKObj(std::clamp(opacity, 0.0, 1.0)));
  return editLooks(page, annot, [&](LookSheet& sheet) {
    double most = 0;
    for (const DKVisual* each : sheet.objects()) {
      if (each->kind != DKVisualKind::Mark) most = std::max(most, dkVisGetOpacity(each));
    }
    for (DKVisual* each : sheet.objects())
      dkVisSetOpacity(sheet.page(), each, most > 0 ? opacity * dkVisGetOpacity(each) / most : opacity);
  });
}

// ---- Size

bool dkAnnotItemIsResizable(const DKDict* annot) {
  const DKName subtype = dkDictGetName(annot, DKN.Subtype);
  return subtype != DKN.Text && subtype != DKN.FreeText;
}

// Arrow heads keep their proportions, so such a line is drawn anew between its new ends, unless its look has more than
// it says: a caption or extension lines.
static bool isPlainArrow(const DKDict* annot) {
  static const DKName kCap = dkNameCreate("Cap"), kLL = dkNameCreate("LL"), kLLE = dkNameCreate("LLE"),
                      kNone = dkNameCreate("None");
  const DKArray* ends = dkDictGetArray(annot, kLE);
  const bool heads = std::any_of(ends ? ends->begin() : nullptr, ends ? ends->end() : nullptr,
                                 [](const DKObj& each) { return each.asName() && !each.isName(kNone); });
  return heads && dkAnnotGetStrokes(annot).size() == 1 && !dkDictGet(annot, kCap).asBool() && !dkDictFind(annot, kLL) &&
         !dkDictFind(annot, kLLE);
}

int dkAnnotItemSetRect(DKPage* page, DKDict* annot, const Rect& rect) {
  if (const int error = dkAnnotItemTouch(page, annot)) return error;
  // Only a look that is stored says how much room it takes.
  if (!dkDictGetDict(annot, DKN.AP)) {
    if (const int error = dkAnnotItemWriteAppearance(page, annot)) return error;
  }
  Rect old;
  if (!dkAnnotGetRect(annot, old)) return vnkErrorSet(VNK_MISSING_KEY, "The comment has no place");
  if (dkDictGetName(annot, DKN.Subtype) == DKN.Stamp) {
    dkAnnotSetRect(annot, rect);
    return 0;
  }
  const Rect shape = shapeIn(annot, old);
  const Rect wanted{rect.top - (old.top - shape.top), rect.left + (shape.left - old.left),
                    rect.bottom + (shape.bottom - old.bottom), rect.right - (old.right - shape.right)};
  DKMatrix matrix;
  fit(shape.left, shape.right, wanted.left, wanted.right, matrix.a, matrix.e);
  fit(shape.bottom, shape.top, wanted.bottom, wanted.top, matrix.d, matrix.f);
  if (isPlainArrow(annot)) {
    dkAnnotMove(annot, matrix);
    return dkAnnotItemWriteAppearance(page, annot);
  }
  const Rect now = dkRectTransform(shape, matrix);
  const Rect box{now.top + old.top - shape.top, now.left - (shape.left - old.left),
                 now.bottom - (shape.bottom - old.bottom), now.right + old.right - shape.right};
  const int error = editLooks(page, annot, box, [&](LookSheet& sheet) {
    for (DKVisual* each : sheet.objects()) dkVisualTransform(sheet.page(), each, matrix);
  });
  if (error) return error;
  dkAnnotMove(annot, matrix);
  dkAnnotSetRect(annot, box);
  if (dkDictFind(annot, kRD)) dkAnnotSetInnerRect(annot, box, now);
  return 0;
}

// The points of each subpath go with the line that they mark. False when they mark something else.
static bool moveMarks(DKPage* sheet, DKPathObject* path, std::span<const Rect> lines, std::span<const DKMatrix> ways) {
  constexpr double kBeside = 0.3, kHigher = 1.5;  // times the height of the line: how far off marks are, and how high
  constexpr double kSpare = 3;                    // points: wide lines lie beyond the box anyway
  Point* points = dkPageGetContent(sheet)->pool.NewArray<Point>(path->path.pointCount);
  std::copy_n(path->path.points, path->path.pointCount, points);
  const auto move = [&](std::size_t first, std::size_t end) {
    Rect box{points[first].y, points[first].x, points[first].y, points[first].x};
    for (std::size_t i = first; i < end; ++i) rectAddPoint(box, points[i]);
    const auto away = [at = rectCentre(box)](const Rect& line) {
      return std::max({line.left - at.x, at.x - line.right, line.bottom - at.y, at.y - line.top, 0.0});
    };
    const auto line = std::ranges::min_element(lines, {}, away);
    const double height = std::min(line->width(), line->height());
    if (away(*line) > kBeside * height || std::min(box.width(), box.height()) > kHigher * height) return false;
    const DKMatrix& way = ways[static_cast<std::size_t>(line - lines.begin())];
    for (std::size_t i = first; i < end; ++i) points[i] = dkPointTransform(points[i], way);
    return true;
  };
  std::size_t first = 0, end = 0;
  for (std::uint32_t op = 0; op < path->path.opCount; ++op) {
    if (path->path.ops[op] == DKPath::Move && end > first) {
      if (!move(first, end)) return false;
      first = end;
    }
    end += path->path.ops[op] == DKPath::Curve ? 3 : path->path.ops[op] == DKPath::Close ? 0 : 1;
  }
  if (end > first && !move(first, end)) return false;
  dkPathSetPoints(sheet, path, points);
  // The box of the look grows with it, those of forms in it don't.
  const DKGroup* form = dkVisGetFormGroup(path);
  for (; form && dkVisGetFormGroup(form); form = dkVisGetFormGroup(form))
    if (form->first && dkVisIsFormBox(form->first) &&
        !rectInsideTol(path->bbox, dkPathGetBounds(static_cast<const DKGroup*>(form->first)->path), kSpare))
      return false;
  return true;
}

int dkAnnotItemMoveLines(DKPage* page, DKDict* annot, std::span<const DKMatrix> ways) {
  constexpr std::size_t kQuad = 8;  // numbers
  std::vector<double> numbers(ways.size() * kQuad);
  const DKArray* old = dkDictGetArray(annot, DKN.QuadPoints);
  if (ways.empty() || dkArrayGetReals(old, numbers.data(), numbers.size()) < numbers.size())
    return vnkErrorSet(VNK_MISSING_KEY, "The comment has no place");
  std::vector<Rect> lines;
  Rect before, after;
  DKArray* quads = dkArrayCreate(annot->doc, *annot->pool, static_cast<std::uint32_t>(numbers.size()));
  for (std::size_t i = 0; i < ways.size(); ++i) {
    Quad quad;
    for (std::size_t k = 0; k < 4; ++k) quad.p[k] = {numbers[i * kQuad + 2 * k], numbers[i * kQuad + 2 * k + 1]};
    lines.push_back(rectFromQuad(quad));
    quad = dkQuadTransform(quad, ways[i]);
    before = i == 0 ? lines[i] : rectUnion(before, lines[i]);
    after = i == 0 ? rectFromQuad(quad) : rectUnion(after, rectFromQuad(quad));
    for (const Point& corner : quad.p) {
      dkArrayAppend(quads, DKObj(corner.x));
      dkArrayAppend(quads, DKObj(corner.y));
    }
  }
  // All of it comes to its new place first, then its lines do.
  const DKMatrix all = dkMatrixTranslation(after.left - before.left, after.bottom - before.bottom);
  dkAnnotMove(annot, all);
  dkDictPut(annot, DKN.QuadPoints, DKObj(quads));
  Rect box = after;
  dkAnnotGetRect(annot, box);
  box.right += after.width() - before.width();
  box.top += after.height() - before.height();
  if (!dkDictGetDict(annot, DKN.AP)) {
    dkAnnotSetRect(annot, box);
    return 0;
  }
  std::vector<DKMatrix> rest;
  for (std::size_t i = 0; i < ways.size(); ++i) {
    rest.push_back(dkMatrixConcat(dkMatrixTranslation(-all.e, -all.f), ways[i]));
    lines[i] = dkRectTransform(lines[i], all);
  }
  bool marksLines = true;
  const int error = editLooks(page, annot, box, [&](LookSheet& sheet) {
    sheet.ForEachPainted([&](DKVisual* each) {
      marksLines = marksLines && each->kind == DKVisualKind::Path &&
                   moveMarks(sheet.page(), static_cast<DKPathObject*>(each), lines, rest);
    });
  });
  return error || marksLines ? error : dkAnnotItemWriteAppearance(page, annot);
}
