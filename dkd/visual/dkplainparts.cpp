// The kinds of parts stand in a table, as the format describes them. What programs know by themselves to pass over,
// such as keys of a single maker, isn't in it.
//
// The types: i integer, n number, u number from 0 to 1, N name, b true or false, d text or stream; /Form this name;
// [n]4 an array of four numbers, [n] of any; {Font} a dictionary of fonts by their names; Font a part of that kind; a|b
// one of both.
// "!" stands before what has to be there, "-" for what may not.
#include "dkd/visual/dkplainparts.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "dkd/content/dkcolour.h"
#include "dkd/document/dkpage.h"
#include "dkd/file/dkscan.h"
#include "dkd/file/dkstream.h"
#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontalike.h"
#include "dkd/font/dkfontdict.h"
#include "dkd/form/dkannot.h"
#include "dkd/form/dkannotborder.h"
#include "dkd/form/dkfield.h"
#include "dkd/form/dklayer.h"
#include "dkd/object/dkdictmatrix.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpathgeom.h"
#include "dkd/visual/dkplaincolour.h"
#include "dkd/visual/dkplainpicture.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dkvisquery.h"
#include "global/ichartype.h"

namespace {

struct Entry {
  std::string_view kind, key, type;
};
constexpr Entry kEntries[] = {
    {"Resources", "Font", "{Font}"},
    {"Resources", "XObject", "{Form|Image}"},
    {"Resources", "ExtGState", "{ExtGState}"},
    {"Resources", "Pattern", "{Tiling|Shaded}"},
    {"Resources", "Shading", "{Shading}"},
    {"Resources", "ColorSpace", "{ColorSpace}"},
    {"Resources", "ColorSpace", "Defaults"},
    {"Resources", "Properties", "{Layer}"},
    {"Defaults", "DefaultGray", "[/CalGray|/ICCBased|Calibration|Profile]2"},
    {"Defaults", "DefaultRGB", "[/CalRGB|/ICCBased|Calibration|Profile]2"},
    {"Defaults", "DefaultCMYK", "[/ICCBased|Profile]2"},

    {"Form", "Type", "/XObject"},
    {"Form", "Subtype", "/Form"},
    {"Form", "BBox", "![n]4"},
    {"Form", "Matrix", "[n]6"},
    {"Form", "Resources", "Resources"},
    {"Form", "Group", "Group"},
    {"Form", "OC", "Layer"},
    {"Form", "PS", "-"},
    {"Form", "Subtype2", "-"},
    {"Form", "Ref", "-"},
    {"Form", "OPI", "-"},
    {"Group", "S", "!/Transparency"},
    {"Group", "CS", "ColorSpace"},
    {"Group", "I", "b"},
    {"Group", "K", "b"},

    {"Image", "Type", "/XObject"},
    {"Image", "Subtype", "!/Image"},
    {"Image", "Width", "!i"},
    {"Image", "Height", "!i"},
    {"Image", "BitsPerComponent", "i"},
    {"Image", "ColorSpace", "ColorSpace"},
    {"Image", "ImageMask", "b"},
    {"Image", "Mask", "Image|[i]"},
    {"Image", "SMask", "Image"},
    {"Image", "Decode", "[n]"},
    {"Image", "OC", "Layer"},
    {"Image", "Interpolate", "b"},
    {"Image", "SMaskInData", "0"},
    {"Image", "Alternates", "-"},
    {"Image", "OPI", "-"},
    {"Image", "D", "-"},  // short names that only pictures within a text have
    {"Image", "IM", "-"},
    {"Image", "CS", "-"},
    {"Image", "BPC", "-"},

    {"ExtGState", "LW", "n"},
    {"ExtGState", "D", "[[n]|n]2"},
    {"ExtGState", "Font", "[Font|n]2"},
    {"ExtGState", "CA", "u"},
    {"ExtGState", "ca", "u"},
    {"ExtGState", "BM",
     "/Normal|/Compatible|/Multiply|/Screen|/Overlay|/Darken|/Lighten|/ColorDodge|/ColorBurn|/HardLight|/SoftLight|"
     "/Difference|/Exclusion|/Hue|/Saturation|/Color|/Luminosity"},
    {"ExtGState", "SMask", "/None|Mask"},
    {"ExtGState", "TR", "N"},
    {"ExtGState", "TR2", "N"},
    {"ExtGState", "BG", "N|Function"},
    {"ExtGState", "BG2", "N|Function"},
    {"ExtGState", "UCR", "N|Function"},
    {"ExtGState", "UCR2", "N|Function"},
    {"Mask", "S", "!/Alpha|/Luminosity"},
    {"Mask", "G", "!Veil"},
    {"Mask", "BC", "[n]"},
    {"Mask", "TR", "N"},

    {"Tiling", "PatternType", "!1"},
    {"Tiling", "PaintType", "!1|2"},
    {"Tiling", "TilingType", "!1|2|3"},
    {"Tiling", "BBox", "![n]4"},
    {"Tiling", "XStep", "!n"},
    {"Tiling", "YStep", "!n"},
    {"Tiling", "Matrix", "[n]6"},
    {"Tiling", "Resources", "Resources"},
    {"Shaded", "PatternType", "!2"},
    {"Shaded", "Shading", "!Shading"},
    {"Shaded", "Matrix", "[n]6"},
    {"Shaded", "ExtGState", "ExtGState"},
    {"Shading", "ShadingType", "!1|2|3|4|5|6|7"},
    {"Shading", "ColorSpace", "!ColorSpace"},
    {"Shading", "BBox", "[n]4"},
    {"Shading", "Coords", "[n]4|[n]6"},
    {"Shading", "Domain", "[n]2|[n]4"},
    {"Shading", "Extend", "[b]2"},
    {"Shading", "Function", "Function|[Function]"},
    {"Function", "FunctionType", "!0|2|3|4"},
    {"Function", "Domain", "![n]2|[n]4|[n]6|[n]8"},
    {"Function", "Range", "[n]"},
    {"Function", "Size", "[i]"},
    {"Function", "BitsPerSample", "i"},
    {"Function", "Encode", "[n]"},
    {"Function", "Decode", "[n]"},
    {"Function", "C0", "[n]"},
    {"Function", "C1", "[n]"},
    {"Function", "N", "n"},
    {"Function", "Functions", "[Function]"},
    {"Function", "Bounds", "[n]"},

    {"Font", "Type", "/Font"},
    {"Font", "Subtype", "!/Type0|/Type1|/Type3|/MMType1|/TrueType"},
    {"Font", "BaseFont", "N"},
    {"Font", "FirstChar", "i"},
    {"Font", "LastChar", "i"},
    {"Font", "Widths", "[n]"},
    {"Font", "Encoding", "N|Encoding"},
    {"Font", "FontDescriptor", "FontDescriptor"},
    {"Font", "DescendantFonts", "[CIDFont]1"},
    {"Font", "FontMatrix", "[n]6"},
    {"Font", "FontBBox", "[n]4"},
    {"Font", "CharProcs", "{Letter}"},
    {"Font", "Resources", "Resources"},
    {"Encoding", "BaseEncoding", "N"},
    {"Encoding", "Differences", "[i|N]"},
    {"CIDFont", "Subtype", "!/CIDFontType0|/CIDFontType2"},
    {"CIDFont", "CIDSystemInfo", "!Characters"},
    {"CIDFont", "DW", "i"},
    {"CIDFont", "W", "[i|n|[n]]"},
    {"CIDFont", "FontDescriptor", "!FontDescriptor"},
    {"FontDescriptor", "Flags", "!i"},
    {"Characters", "Registry", "!d"},
    {"Characters", "Ordering", "!d"},
    {"Profile", "N", "!1|3|4"},
    {"Lab", "Range", "![n]4"},

    {"Annot", "Subtype",
     "!/Text|/Link|/FreeText|/Line|/Square|/Circle|/Polygon|/PolyLine|/Highlight|/Underline|/Squiggly|/StrikeOut|/Stamp"
     "|/Caret|/Ink|/Popup|/FileAttachment|/Widget|/Watermark|/Redact"},
    {"Annot", "FixedPrint", "-"},
    {"Annot", "F", "i"},
    {"Annot", "OC", "Layer"},
    {"Annot", "Rect", "![n]4"},
    {"Annot", "AP", "Looks|[]0"},
    {"Looks", "N", "Look|{Look}"},
};

// What a colour space has behind its name.
constexpr std::pair<std::string_view, std::string_view> kSpaces[] = {{"CalGray", "Calibration"},
                                                                     {"CalRGB", "Calibration"},
                                                                     {"Lab", "Lab"},
                                                                     {"ICCBased", "Profile"},
                                                                     {"Indexed", "ColorSpace i d"},
                                                                     {"Pattern", "ColorSpace"},
                                                                     {"Separation", "N ColorSpace Function"},
                                                                     {"DeviceN", "[N] ColorSpace Function"}};

// Up to a sign that stands in no brackets; what is behind it stays.
std::string_view takeUntil(std::string_view& text, char sign) {
  int depth = 0;
  std::size_t end = 0;
  for (; end < text.size() && (depth > 0 || text[end] != sign); ++end)
    depth += (text[end] == '[' || text[end] == '{') - (text[end] == ']' || text[end] == '}');
  const std::string_view first = text.substr(0, end);
  text.remove_prefix(std::min(end + 1, text.size()));
  return first;
}

// Some programs cut a letter at the box that it begins with, and others don't.
bool staysInBox(const DKStream* letter, const DKPageContent& content) {
  DKStreamData data;
  if (!content.uncoloured || dkStreamDecode(letter, data) != 0) return true;
  DKScanner scanner(data.bytes);
  VNKChain scratch;
  scanner.SetTarget(nullptr, scratch);
  std::array<double, 6> numbers{};  // the width, and the corners behind it
  for (double& each : numbers) {
    DKObj value;
    if (!scanner.Value(value, false)) return true;
    each = value.asReal();
  }
  const Rect box{std::max(numbers[3], numbers[5]), std::min(numbers[2], numbers[4]), std::min(numbers[3], numbers[5]),
                 std::max(numbers[2], numbers[4])};
  constexpr double kBeyond = 0.1;  // of its size
  return rectIsEmpty(content.root->bbox) ||
         rectInsideTol(content.root->bbox, box, kBeyond * std::max(box.width(), box.height()));
}

// In a tile some programs draw it with what was set for those around it.
bool hasText(const DKPageContent& content) {
  const DKVisual* each = content.root;
  while (each && each->kind != DKVisualKind::Text) each = dkVisGetNextInTree(each, content.root);
  return each;
}

// Some programs draw a thin line for each, and others nothing.
std::vector<Rect> flatAreasOf(const DKPath& path) {
  constexpr double kFlat = 0.11;  // points
  std::vector<Rect> flat;
  const Point *begin = path.points, *end = begin;
  const auto add = [&] {
    const auto distance = [begin](const Point& p) { return pointsDistance(*begin, p); };
    const Point* far =
        std::max_element(begin, end, [&](const Point& a, const Point& b) { return distance(a) < distance(b); });
    const double length = far == end ? 0 : distance(*far);
    if (length <= kFlat) return;
    double widest = 0;
    Rect box{begin->y, begin->x, begin->y, begin->x};
    for (const Point* p = begin; p != end; ++p) {
      const Point off{p->x - begin->x, p->y - begin->y};
      widest = std::max(widest, std::fabs(off.x * (far->y - begin->y) - off.y * (far->x - begin->x)) / length);
      rectAddPoint(box, *p);
    }
    if (widest < kFlat) flat.push_back(box);
  };
  for (std::uint32_t i = 0; i < path.opCount; ++i) {
    const std::uint8_t op = path.ops[i];
    if (op == DKPath::Move) add(), begin = end;
    end += op == DKPath::Close ? 0 : op == DKPath::Curve ? 3 : 1;
  }
  add();
  return flat;
}

// Lines that are a pixel wide for some programs and for others nearly nothing, where they would hide what lies under
// them; and those without a length, which can be a point beside a letter.
void addDoubtfulLines(const DKPathObject* path, std::vector<Rect>& lines) {
  constexpr double kThin = 0.1, kLight = 0.6, kPoint = 0.6, kBeside = 2;  // points, but for the second
  const double width = dkVisGetLineWidth(path);
  const bool hides = width < kThin && dkRGBGetLight(path->gstate->stroke.rgb()) > kLight;
  if (!hides && width <= kPoint) return;
  const Point *at = path->path.points, *begin = at;
  Rect all;  // since the pen was set down
  for (std::uint32_t i = 0; i < path->path.opCount; ++i) {
    const std::uint8_t op = path->path.ops[i];
    const Point* const end = at + (op == DKPath::Close ? 0 : op == DKPath::Curve ? 3 : 1);
    if (op == DKPath::Move) {
      begin = at;
      all = {at->y, at->x, at->y, at->x};
    } else if (hides) {
      lines.push_back({at[-1].y, at[-1].x, at[-1].y, at[-1].x});
      for (const Point* p = at; p != end; ++p) rectAddPoint(lines.back(), *p);
      if (op == DKPath::Close) rectAddPoint(lines.back(), *begin);
    }
    for (; at != end; ++at) rectAddPoint(all, *at);
    const bool ends = i + 1 == path->path.opCount || path->path.ops[i + 1] == DKPath::Move;
    if (!ends || std::max(all.width(), all.height()) > kThin) continue;
    rectGrow(all, kBeside, kBeside);
    lines.push_back(all);
  }
}

// Without the edges of their lines, where those of tables and underlines run.
std::vector<Rect> lettersOf(const std::vector<const DKText*>& texts) {
  constexpr double kEdge = 0.3;  // of its height
  std::vector<Rect> letters;
  for (const DKText* text : texts)
    dkTextForEachChar(text, [&](const DKPlacedChar& c) {
      if (std::ranges::none_of(dkTextOfCode(text->font, c.code, c.length), vnkIsSeen)) return;
      Rect& letter = letters.emplace_back(rectFromQuad(dkTextCell(text, c)));
      std::fabs(c.matrix.b) > std::fabs(c.matrix.a) ? rectGrow(letter, -kEdge * letter.width(), 0)
                                                    : rectGrow(letter, 0, -kEdge * letter.height());
    });
  return letters;
}
bool liesOnLetter(const Rect& place, const std::vector<Rect>& letters) {
  return std::ranges::any_of(letters, [&](const Rect& letter) { return rectOverlap(letter, place); });
}

// Whether areas are as large as a figure together, or one stands beside a letter, as a one does. Those of tables meet
// longer ones.
bool canBeFigure(const std::vector<Rect>& flat, const std::vector<Rect>& letters) {
  constexpr double kLeast = 3, kMost = 30, kNear = 0.5;  // points
  return std::ranges::any_of(flat, [&](const Rect& first) {
    const double length = std::max(first.width(), first.height());
    if (length < kLeast || length > kMost) return false;
    Rect whole = first;
    const auto isLarger = [&whole](const Rect& than) {
      return whole.width() + whole.height() > than.width() + than.height();
    };
    const auto growBy = [&](double beside) {
      Rect near = whole;
      rectGrow(near, beside, beside);
      const Rect before = whole;
      for (const Rect& each : flat)
        if (rectOverlapX(each, near) && rectOverlapY(each, near)) whole = rectUnion(whole, each);
      return isLarger(before) && std::max(whole.width(), whole.height()) < kMost;
    };
    while (growBy(kNear)) continue;
    if (std::max(whole.width(), whole.height()) >= kMost) return false;
    Rect beside = whole;
    rectGrow(beside, length / 2, 0);
    return isLarger(first) || growBy(length / 2) || liesOnLetter(beside, letters);
  });
}

// Some programs take the first width that a list tells for a letter, and others the last. Those of vertical lines come
// with a place.
bool tellsOneWidth(const DKArray* widths, std::size_t size) {
  constexpr double kSame = 1;
  constexpr int kMost = 1 << 20;  // of all letters there can be, many times over
  std::map<std::pair<std::uint32_t, std::size_t>, double> known;
  int count = 0;
  bool one = true;
  dkFontForEachCidWidth(
      widths, size, [&](std::uint32_t first, std::uint32_t last, const DKArray* from, std::size_t at) {
        for (std::size_t i = 0; i < size; ++i) {
          const double number = dkArrayGet(from, static_cast<std::uint32_t>(at + i)).asReal();
          for (std::uint32_t cid = first; cid <= last && one; ++cid)
            one = ++count < kMost && std::fabs(known.try_emplace({cid, i}, number).first->second - number) <= kSame;
        }
      });
  return one;
}

// A form begins with what was set around it. Some programs forget the place of its letters then, and others the width
// of lines in a group.
bool isSetWithinForm(const DKVisual* visual) {
  const DKGroup* form = visual->parent;
  while (form && form->type != DKGroup::Type::Form) form = form->parent;
  if (!form || !form->gstate || !form->text || !visual->gstate) return true;
  const auto isOuter = [](double value, double outer, double usual) { return value == outer && value != usual; };
  if (form->transparency && dkVisIsStroked(visual) &&
      isOuter(visual->gstate->lineWidth, form->gstate->lineWidth, DKGState().lineWidth))
    return false;
  const auto* own = visual->kind == DKVisualKind::Text ? static_cast<const DKText*>(visual) : nullptr;
  const DKTextState usual = {}, &outer = *form->text;
  return !own ||
         !(isOuter(own->rise, outer.rise, usual.rise) || isOuter(own->scale, outer.scale, usual.scale) ||
           isOuter(own->charSpace, outer.charSpace, usual.charSpace) ||
           isOuter(own->wordSpace, outer.wordSpace, usual.wordSpace) || isOuter(own->mode, outer.mode, usual.mode));
}

// Whether one of these fields names it as what shows it, which needn't name the field.
bool isKid(const DKDict* widget, const DKArray* fields) {
  for (std::uint32_t i = 0; i < dkArrayGetCount(fields); ++i) {
    const DKArray* kids = dkDictGetArray(dkArrayGet(fields, i).asDict(), DKN.Kids);
    for (std::uint32_t k = 0; k < dkArrayGetCount(kids); ++k)
      if (dkArrayGet(kids, k).asDict() == widget) return true;
  }
  return false;
}

}  // namespace

bool DKPlainParts::Has(DKPage* page) {
  const DKArray* annots = dkDictGetArray(page->dict, DKN.Annots);
  turned_ = page->rotation != 0;
  const DKObj* own = dkDictFind(page->dict, DKN.Resources);
  // Behind a part that is missing some show nothing more.
  const DKArray* contents = dkDictGetArray(page->dict, DKN.Contents);
  if (contents && !std::all_of(contents->begin(), contents->end(),
                               [this](const DKObj& each) { return dkDocResolve(doc_, each).asStream(); }))
    return false;
  double box[4];
  if ((!annots && !dkDictGet(page->dict, DKN.Annots).isNull()) ||
      dkArrayGetReals(dkPageGetInherited(page, DKN.MediaBox).asArray(), box, 4) != 4)
    return false;
  return (!own || is(*own, "Resources")) && !dkPageGetContent(page)->uncoloured &&
         isDrawnAlike(dkPageGetContent(page), "Page") && isPart(DKObj(page->resources), "Resources") &&
         (!annots || std::all_of(annots->begin(), annots->end(), [this](const DKObj& each) {
           return dkDocResolve(doc_, each).isNull() || is(each, "Annot");
         }));
}

// Its inks and blendings, and the pictures that stand in the content itself.
bool DKPlainParts::isDrawnAlike(const DKPageContent* content, std::string_view kind) {
  constexpr std::size_t kMostLines = 5000;
  bool opaque = kind != "Page" && kind != "Look";
  std::vector<Rect> flat, lines;
  std::vector<const DKText*> texts;
  dkVisUpdateBounds(content->root);
  for (const DKVisual* each = content->root; each; each = dkVisGetNextInTree(each, content->root)) {
    const auto* group = each->kind == DKVisualKind::Group ? static_cast<const DKGroup*>(each) : nullptr;
    if (!dkVisualIsBlendedAlike(each) || !dkVisualIsLinedAlike(each) || !isSetWithinForm(each) ||
        !(dkVisualIsOpaque(each) || (!opaque && dkVisualShinesAlike(doc_, each))) ||
        (each->kind == DKVisualKind::Text && !hasLetters(static_cast<const DKText*>(each), content->heaped)))
      return false;
    if (each->kind == DKVisualKind::Text) {
      if (each->parent && each->parent->clipTexts) return false;  // letters cut to letters, which some leave out
      texts.push_back(static_cast<const DKText*>(each));
    }
    const auto* path = each->kind == DKVisualKind::Path ? static_cast<const DKPathObject*>(each) : nullptr;
    // Behind an opaque ground of their own all groups are alike.
    opaque &= !(path && path->fill && dkVisualIsOpaque(path) && dkPathIsRectangle(path->path) &&
                path->parent == content->root && rectInsideTol(content->root->bbox, path->bbox, 1));
    if (path && path->stroke) addDoubtfulLines(path, lines);
    if (group || (path && !path->stroke)) {
      const std::vector<Rect> areas = flatAreasOf(group ? group->path : path->path);
      flat.insert(flat.end(), areas.begin(), areas.end());
      if (group && areas.size() > 1) return false;
    }
    if (flat.size() + lines.size() > kMostLines) return false;
    const auto* image = each->kind == DKVisualKind::Image ? static_cast<const DKImage*>(each) : nullptr;
    if (image && !dkPictureStaysWhenSmaller(doc_, image)) return false;
    DKStreamData data;
    if (image && !image->ref &&
        (!dkPictureIsPlain(doc_, image->stream, image->space) || dkStreamDecode(image->stream, data) != 0 ||
         data.damaged || !dkPictureIsWhole(image->stream, data) || !dkPictureNeedsAllData(image, data)))
      return false;
  }
  if (flat.empty() && lines.empty()) return true;
  constexpr std::size_t kMostWork = 1'000'000'000;
  const std::vector<Rect> letters = lettersOf(texts);
  // What a look lies on isn't known here.
  if ((flat.size() + lines.size()) * letters.size() > kMostWork || canBeFigure(flat, letters) ||
      (kind == "Look" && !lines.empty()))
    return false;
  lines.insert(lines.end(), flat.begin(), flat.end());
  return std::ranges::none_of(lines, [&](const Rect& line) { return liesOnLetter(line, letters); });
}

// For a letter that a font lacks some programs draw the one before, and others nothing. Foreign ones that some heap on
// each other aren't read there anyway.
bool DKPlainParts::hasLetters(const DKText* text, bool heaped) {
  if (text->font->kind() == DKFont::Kind::Type3 &&
      (text->gstate->fill.isPattern() || text->mode != 0 || text->rise != 0))
    return false;
  // The place of a letter hangs on all before it, and some programs count with few digits.
  constexpr double kFarthest = 2e4;  // points
  constexpr int kMost = 20'000;
  bool all = true;
  int count = 0;
  dkTextForEachChar(text, [&](const DKPlacedChar& c) {
    const auto [known, isNew] = letters_.try_emplace({text->font, c.code, c.length}, true);
    if (isNew) known->second = dkFontShowsAlike(*text->font, c.code, c.length);
    all &= (known->second || (heaped && dkFontIsForeignLetter(*text->font, c.code, c.length))) && ++count < kMost &&
           std::max(std::fabs(c.matrix.e), std::fabs(c.matrix.f)) < kFarthest;
  });
  return all;
}

bool DKPlainParts::is(const DKObj& value, std::string_view type) {
  while (!type.empty())
    if (isOne(value, takeUntil(type, '|'))) return true;
  return false;
}

bool DKPlainParts::isOne(const DKObj& stored, std::string_view type) {
  const DKObj value = dkDocResolve(doc_, stored);
  const char sign = type.front();
  if (sign == '[') return isList(value.asArray(), type);
  if (sign == '/') return value.asName() && value.name->view() == type.substr(1);
  if (sign >= '0' && sign <= '9') return value.type == DKType::Int && value.integer == sign - '0';
  if (sign == '{') {
    const DKDict* dict = value.type == DKType::Dict ? value.dict : nullptr;
    return dict && std::all_of(dict->begin(), dict->end(), [&](const DKDictEntry& each) {
             return each.key->length > 0 && is(each.value, type.substr(1, type.size() - 2));
           });
  }
  if (type.size() > 1) return isPart(value, type);
  return sign == 'i'   ? value.type == DKType::Int
         : sign == 'n' ? value.isNumber()
         : sign == 'u' ? value.isNumber() && value.asReal() >= 0 && value.asReal() <= 1
         : sign == 'N' ? value.type == DKType::Name
         : sign == 'b' ? value.type == DKType::Bool
                       : value.type == DKType::String || value.type == DKType::Stream;
}

bool DKPlainParts::isList(const DKArray* list, std::string_view type) {
  const std::size_t end = type.rfind(']');
  const std::string_view item = type.substr(1, end - 1), count = type.substr(end + 1);
  return list && (count.empty() || std::cmp_equal(list->count, count.front() - '0')) &&
         std::all_of(list->begin(), list->end(), [&](const DKObj& each) { return is(each, item); });
}

// What leads back to itself is sound when all else is.
bool DKPlainParts::isPart(const DKObj& value, std::string_view kind) {
  constexpr int kDeepest = 100;
  const DKDict* dict = value.asDict();
  const bool space = kind == "ColorSpace";
  if ((!dict && !space) || depth_ > kDeepest) return false;
  ++depth_;
  bool sound = true;
  if (space) {
    sound = isColourSpace(value);
  } else {
    // Fonts can share a letter, and each has its own resources for it.
    const DKDict* const used = kind == "Letter" ? lettersUse_ : nullptr;
    const auto [known, isNew] = known_.try_emplace({dict, kind, used}, true);
    const DKDict* const outer = lettersUse_;
    if (kind == "Font") lettersUse_ = dkDictGetDict(dict, DKN.Resources);
    if (isNew) known->second = isSound(value, kind);
    lettersUse_ = outer;
    sound = known->second;
  }
  --depth_;
  return sound;
}

bool DKPlainParts::isSound(const DKObj& value, std::string_view kind) {
  const DKDict* dict = value.asDict();
  for (const Entry& entry : kEntries) {
    if (entry.kind != kind) continue;
    const DKObj* found = dkDictFind(dict, dkNameCreate(entry.key));
    const bool needed = entry.type.front() == '!';
    if (found ? entry.type == "-" || !is(*found, entry.type.substr(needed)) : needed) return false;
  }
  // What is pressed flat is nothing for some programs, and a line for others.
  DKMatrix back;
  if (dkDictFind(dict, DKN.Matrix) && (kind == "Form" || kind == "Tiling" || kind == "Shaded") &&
      !calcInverseMatrix(back, dkDictGetMatrix(dict, DKN.Matrix)))
    return false;
  if (kind == "Image") return value.asStream() && dkPictureIsPlain(doc_, value.stream);
  if (kind == "Font") return isFont(dict);
  const auto count = [dict](DKName key) { return dkArrayGetCount(dkDictGetArray(dict, key)); };
  if (kind == "Calibration" || kind == "Lab") {
    // As screens and papers are.
    double white[3] = {}, gamma[3] = {1, 1, 1};
    const DKObj curve = dkDictGet(dict, DKN.Gamma);
    if (curve.isNumber()) gamma[0] = curve.asReal();
    dkArrayGetReals(curve.asArray(), gamma, 3);
    double matrix[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1};
    dkArrayGetReals(dkDictGetArray(dict, DKN.Matrix), matrix, 9);
    const double brightest = matrix[1] + matrix[4] + matrix[7];
    return dkArrayGetReals(dkDictGetArray(dict, DKN.WhitePoint), white, 3) == 3 && white[1] == 1 && brightest > 0.5 &&
           brightest < 1.5 && std::ranges::all_of(white, [](double each) { return each > 0.5 && each < 1.5; }) &&
           std::ranges::all_of(gamma, [](double each) { return each >= 0.5 && each < 4; });
  }
  if (kind == "Function") return dkFunctionIsPlain(value);
  if (kind == "CIDFont")
    return tellsOneWidth(dkDictGetArray(dict, DKN.W), 1) && tellsOneWidth(dkDictGetArray(dict, DKN.W2), 3);
  if (kind == "FontDescriptor") {
    const auto isProgram = [dict](DKName key) { return dkDictFind(dict, key) != nullptr; };
    return std::ranges::count_if(std::initializer_list<DKName>{DKN.FontFile, DKN.FontFile2, DKN.FontFile3}, isProgram) <
           2;
  }
  if (kind == "Encoding")
    return count(DKN.Differences) == 0 || is(dkDictGetArray(dict, DKN.Differences)->items[0], "i");
  if (kind == "Shading") return dkShadingIsPlain(dict);
  if (kind == "Mask") return isMask(dict);
  if (kind == "Tiling" && !isTile(dict)) return false;
  if ((kind == "Look" || kind == "Veil") && !isPart(value, "Form")) return false;
  if (kind == "Look" || kind == "Veil" || kind == "Tiling" || kind == "Letter")
    return value.asStream() && isProgram(value.stream, kind);
  return kind == "Layer" ? isLayer(dict) : kind != "Annot" || isAnnot(dict);
}

bool DKPlainParts::isColourSpace(const DKObj& value) {
  if (value.asName()) return is(value, "/DeviceGray|/DeviceRGB|/DeviceCMYK|/Pattern");
  const DKArray* array = value.asArray();
  const DKName family = dkArrayGet(array, 0).asName();
  if (!family) return false;
  if (array->count == 1) return family == DKN.Pattern || isColourSpace(array->items[0]);
  for (auto [name, rest] : kSpaces) {
    if (name != family->view()) continue;
    std::uint32_t count = 1;
    for (; !rest.empty(); ++count)
      if (!is(dkArrayGet(array, count), takeUntil(rest, ' '))) return false;
    if (family == DKN.Indexed && !hasAllColours(array)) return false;
    if ((family == DKN.Separation || family == DKN.DeviceN) && !areInksAsNamed(array)) return false;
    if (name == "ICCBased" && !isProfile(array)) return false;
    if ((family == DKN.Separation || family == DKN.DeviceN) &&
        !dkFunctionStaysIn(dkArrayGet(array, 3), dkArrayGet(array, 2)))
      return false;
    return array->count == count || (family == DKN.DeviceN && array->count == count + 1);
  }
  return false;
}

// Some programs know two inks, and don't ask what else stands for them.
bool DKPlainParts::areInksAsNamed(const DKArray* space) const {
  constexpr float kDark = 0.5;
  const DKColourSpace* inks = dkColourLoadSpace(doc_, DKObj(const_cast<DKArray*>(space)), nullptr);
  const DKName name = dkArrayGet(space, 1).asName();
  const double full = 1;
  return inks && dkInksAreSteady(*inks) &&
         !(name && (name == dkNameCreate("All") || name == dkNameCreate("Black")) && inks->ToRGB(&full).g >= kDark);
}

bool DKPlainParts::isProfile(const DKArray* space) const {
  const DKColourSpace* loaded = dkColourLoadSpace(doc_, DKObj(const_cast<DKArray*>(space)), nullptr);
  const DKObj profile = dkArrayGet(space, 1);
  const DKArray* range = dkDictGetArray(profile.asDict(), DKN.Range);
  for (std::uint32_t i = 0; i < dkArrayGetCount(range); ++i)
    if (dkArrayGet(range, i).asReal() != i % 2) return false;
  constexpr std::string_view kKinds[] = {"", "GRAY", "", "RGB ", "CMYK"};
  DKStreamData data;
  return loaded && loaded->hasProfile() && profile.asStream() && dkStreamDecode(profile.stream, data) == 0 &&
         data.bytes.size() > 20 && data.bytes.substr(16, 4) == kKinds[loaded->components] && dkProfileIsPlain(*loaded);
}

// What lies outside of the group is black, unless a colour of the group's own space is told.
bool DKPlainParts::isMask(const DKDict* mask) {
  const DKDict* group = dkDictGetDict(dkDictGetDict(mask, dkNameCreate("G")), DKN.Group);
  const DKObj space = dkDictGet(group, dkNameCreate("CS"));
  const DKArray* ground = dkDictGetArray(mask, dkNameCreate("BC"));
  if (!dkDictGet(mask, DKN.S).isName(dkNameCreate("Luminosity"))) return !ground;
  const DKColourSpace* colours = dkColourLoadSpace(doc_, space, nullptr);
  return colours && (!ground || ground->count == colours->components);
}

// It can be seen, and the next one begins where it ends.
bool DKPlainParts::isTile(const DKDict* tile) {
  constexpr double kSmallest = 1.5, kOver = 0.02;  // points, for a screen has no smaller ones; of its size
  double box[4], width, height;
  if (dkArrayGetReals(dkDictGetArray(tile, DKN.BBox), box, 4) != 4) return false;
  dkMatrixGetScale(dkDictGetMatrix(tile, DKN.Matrix), width, height);
  const auto isRow = [tile](double size, const char* step, double scale) {
    return size * scale > kSmallest && dkDictGetReal(tile, dkNameCreate(step)) >= (1 - kOver) * size;
  };
  return isRow(box[2] - box[0], "XStep", width) && isRow(box[3] - box[1], "YStep", height);
}

// One that stands by itself. Those of pages and of their forms are read with the pages.
bool DKPlainParts::isProgram(DKStream* stream, std::string_view kind) {
  const auto content = dkContentFromStream(doc_, stream, lettersUse_, {});
  const DKLeftOpen& open = content->open;
  const bool uncoloured = kind == "Tiling" && dkDictGetInt(stream->dict, DKN.PaintType) == 2;
  // Who copies a look gets its letters.
  for (const DKVisual* each = content->root; each; each = dkVisGetNextInTree(each, content->root))
    if (each->kind == DKVisualKind::Mark &&
        dkDictFind(dkDocResolve(doc_, static_cast<const DKMark*>(each)->properties).asDict(),
                   dkNameCreate("ActualText")))
      return false;
  return !content->forgave && (kind == "Look" || !content->heaped) && isDrawnAlike(content.get(), kind) &&
         open.marks + open.saves + open.restores == 0 && !open.text && !(kind == "Tiling" && hasText(*content)) &&
         !(uncoloured && content->coloured) && (kind == "Letter" ? staysInBox(stream, *content) : !content->uncoloured);
}

// Of its base space.
bool DKPlainParts::hasAllColours(const DKArray* indexed) const {
  const DKColourSpace* base = dkColourLoadSpace(doc_, dkArrayGet(indexed, 1), nullptr);
  const DKObj colours = dkArrayGet(indexed, 3);
  const std::int64_t last = dkArrayGet(indexed, 2).asInt();
  DKStreamData data;
  if (!base || last < 0 || last > 255 || (colours.asStream() && dkStreamDecode(colours.stream, data) != 0))
    return false;
  const std::size_t size = colours.asStream() ? data.bytes.size() : colours.asString().size();
  return size >= static_cast<std::size_t>(last + 1) * base->components;
}

bool DKPlainParts::isFont(const DKDict* dict) {
  const DKName kind = dkDictGetName(dict, DKN.Subtype);
  const DKArray* widths = dkDictGetArray(dict, DKN.Widths);
  const auto has = [dict](std::initializer_list<DKName> keys) {
    return std::ranges::all_of(keys, [dict](DKName key) { return dkDictFind(dict, key); });
  };
  const DKFont* font = dkDocGetFont(doc_, DKObj(const_cast<DKDict*>(dict)));
  if (!font || !dkFontIsAlike(*font)) return false;
  if (kind == DKN.Type0) return has({DKN.BaseFont, DKN.Encoding, DKN.DescendantFonts});
  const DKObj first = dkDictGet(dict, DKN.FirstChar), last = dkDictGet(dict, DKN.LastChar);
  const bool told = widths && std::cmp_equal(widths->count, last.asInt() - first.asInt() + 1);
  if (kind == DKN.Type3) {
    double matrix[6] = {};
    dkArrayGetReals(dkDictGetArray(dict, DKN.FontMatrix), matrix, 6);
    return told && dkDictGetDict(dict, DKN.Encoding) && has({DKN.CharProcs, DKN.FontMatrix}) && matrix[4] == 0 &&
           matrix[5] == 0;
  }
  return has({DKN.BaseFont}) && (told || !(has({DKN.FirstChar}) || has({DKN.LastChar}) || widths));
}

// Whether nothing hides it on the screen: a list of layers, a rule that some programs don't know, its size there, or
// who reads it.
bool DKPlainParts::isLayer(const DKDict* dict) {
  static const DKName kConfigs = dkNameCreate("Configs"), kExport = dkNameCreate("Export"),
                      kExportState = dkNameCreate("ExportState");
  const DKObj type = dkDictGet(dict, DKN.Type);
  const DKDict* layers = dkDictGetDict(doc_->catalog, DKN.OCProperties);
  if ((!type.isName(DKN.OCG) && !type.isName(DKN.OCMD)) || !layers) return true;
  if (type.isName(DKN.OCMD))
    return !dkDictFind(dict, DKN.VE) && is(dkDictGet(dict, DKN.OCGs), "Layer|[Layer]") &&
           !(dkDictGetArray(dict, DKN.OCGs) && dkArrayGetCount(dkDictGetArray(dict, DKN.OCGs)) == 0) &&
           (!dkDictFind(dict, DKN.P) || is(dkDictGet(dict, DKN.P), "/AnyOn"));
  const auto has = [&](const DKDict* config, DKName key) {
    const DKArray* list = dkDictGetArray(config, key);
    const auto [members, isNew] = lists_.try_emplace(list);
    for (std::uint32_t i = 0; isNew && i < dkArrayGetCount(list); ++i)
      members->second.insert(dkArrayGet(list, i).asDict());
    return members->second.contains(dict);
  };
  const auto isShown = [&](const DKObj& each) {
    const DKDict* config = dkDocResolve(doc_, each).asDict();
    return !has(config, DKN.OFF) && (!dkDictGet(config, DKN.BaseState).isName(DKN.OFF) || has(config, DKN.ON)) &&
           (!dkDictFind(config, DKN.Intent) || is(dkDictGet(config, DKN.Intent), "/View|/All"));
  };
  const DKArray* others = dkDictGetArray(layers, kConfigs);
  const DKDict* usage = dkDictGetDict(dict, DKN.Usage);
  return has(layers, DKN.OCGs) && (!dkDictFind(dict, DKN.Intent) || is(dkDictGet(dict, DKN.Intent), "/View|[N]")) &&
         isShown(dkDictGet(layers, DKN.D)) && (!others || std::all_of(others->begin(), others->end(), isShown)) &&
         !dkLayerIsOffFor(dict, DKN.View, DKN.ViewState) && !dkLayerIsOffFor(dict, kExport, kExportState) &&
         std::ranges::none_of(std::array{"Zoom", "Language", "User"},
                              [usage](const char* key) { return dkDictFind(usage, dkNameCreate(key)); });
}

// Whether a look is nothing but lines.
bool DKPlainParts::isFrame(DKStream* look) {
  if (!look) return false;
  const auto content = dkContentFromStream(doc_, look, nullptr, {});
  for (const DKVisual* each = content->root->first; each; each = dkVisGetNextInTree(each, content->root)) {
    const auto* path = each->kind == DKVisualKind::Path ? static_cast<const DKPathObject*>(each) : nullptr;
    if (each->kind != DKVisualKind::Group && (!path || path->fill)) return false;
  }
  return true;
}

// Some programs draw a marker pen by itself whatever its look is, and some let the text below shine through it.
bool DKPlainParts::isMarker(const DKDict* annot) {
  constexpr double kThin = 0.6;  // opacity
  DKStream* look = dkAnnotGetAppearance(annot);
  if (!look || !dkDictFind(annot, DKN.QuadPoints)) return true;
  const auto content = dkContentFromStream(doc_, look, nullptr, {});
  bool draws = false;
  for (const DKVisual* each = content->root->first; each; each = dkVisGetNextInTree(each, content->root)) {
    if (each->kind == DKVisualKind::Group || each->kind == DKVisualKind::Mark) continue;
    draws = true;
    if (!dkVisualMultiplies(each) && each->gstate->fillAlpha > kThin) return false;
  }
  return draws;
}

// It shows the state that it is in. Other fields have none.
bool DKPlainParts::isButton(const DKDict* widget) {
  // Some don't show what belongs to no field.
  if (dkFieldGetInherited(widget, DKN.FT).isNull() &&
      !isKid(widget, dkDictGetArray(dkDictGetDict(doc_->catalog, DKN.AcroForm), DKN.Fields)))
    return false;
  const DKDict* states = dkDictGetDict(dkDictGetDict(widget, DKN.AP), DKN.N);
  const DKObj value = dkFieldGetInherited(widget, DKN.V), state = dkDictGet(widget, DKN.AS);
  if (!states || dkDictFind(states, DKN.BBox)) return true;
  if (!dkFieldGetInherited(widget, DKN.FT).isName(DKN.Btn)) return false;
  const bool on = value.asName() && dkDictFind(states, value.name);
  return on ? state.isName(value.name) : state.isNull() || state.isName(dkNameCreate("Off"));
}

// Marks are drawn at their corners by some, in their place by others. Links have only a thin line around them, and
// notes a small sign.
bool DKPlainParts::isAnnot(const DKDict* annot) {
  constexpr std::int64_t kInvisible = 1, kShownByMouse = 256;
  constexpr double kLargestSign = 50, kBroadest = 5, kNear = 20;  // points: of a note, of the line around a link
  const DKName kind = dkDictGetName(annot, DKN.Subtype);
  const std::int64_t flags = dkDictGetInt(annot, DKN.F);
  const DKDict* looks = dkDictGetDict(annot, DKN.AP);
  const bool drawn = dkDictFind(looks, DKN.N);
  Rect place;
  if (!dkArrayToRect(dkDictGetArray(annot, DKN.Rect), place) || (flags & (kInvisible | DK_ANNOT_HIDDEN)) == kInvisible)
    return false;
  // What the mouse shows was there only for a while.
  const bool byMouse = (flags & kShownByMouse) || dkDictFind(looks, DKN.R) || dkDictFind(looks, DKN.D);
  if (kind != DKN.Text && kind != DKN.Popup &&
      ((flags & DK_ANNOT_NO_ZOOM) || (byMouse && !dkFieldGetInherited(annot, DKN.FT).isName(DKN.Btn))))
    return false;
  // Some programs show other signs of attachments, and no answers, which lie under the comment that they belong to.
  const DKDict* asked = dkAnnotIsAnswer(annot) ? dkDictGetDict(annot, DKN.IRT) : nullptr;
  Rect above = {};
  dkArrayToRect(dkDictGetArray(asked, DKN.Rect), above);
  const bool under = !asked || (dkAnnotGetAppearance(asked) && !(dkDictGetInt(asked, DKN.F) & DK_ANNOT_HIDDEN) &&
                                rectInsideTol(place, above, 1));
  if (drawn && !(flags & DK_ANNOT_HIDDEN) && (!under || is(DKObj(kind), "/FileAttachment"))) return false;
  // On turned pages some have it upright, over something else.
  if (turned_ && drawn && (kind == DKN.Text || (flags & DK_ANNOT_NO_ROTATE)) &&
      std::max(place.width(), place.height()) > (kind == DKN.Text ? kLargestSign : 0))
    return false;
  if (kind == dkNameCreate("Highlight") && !isMarker(annot)) return false;
  if (kind == DKN.Widget && !isButton(annot)) return false;
  if (kind == DKN.Link)
    return dkAnnotGetBorder(annot).width <= kBroadest && (!drawn || isFrame(dkDictGet(looks, DKN.N).asStream()));
  const auto liesWithin = [&](const DKArray* corners) {
    for (std::uint32_t i = 0; i + 1 < dkArrayGetCount(corners); i += 2) {
      const Point corner{dkArrayGet(corners, i).asReal(), dkArrayGet(corners, i + 1).asReal()};
      if (!rectHasPointTol(place, corner, kNear)) return false;
    }
    return true;
  };
  return drawn ? liesWithin(dkDictGetArray(annot, DKN.QuadPoints))
               : kind != DKN.Text || std::max(place.width(), place.height()) <= kLargestSign;
}
