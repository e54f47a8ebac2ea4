// Every look is written as the content of a form, as a file would store it, and so takes the same road to the screen.
// Icons and stamps lie in a box of their own size; markup is drawn where it stands on the page. Forms that were made
// once are kept with the document by all that makes them differ, since a page asks for them whenever it is drawn.
#include "dkd/form/dkannotlook.h"

#include <algorithm>
#include <array>
#include <map>
#include <string>
#include <unordered_map>
#include <vector>

#include "dkd/file/dkserialiser.h"
#include "dkd/file/dkstream.h"
#include "dkd/font/dkfont.h"
#include "dkd/font/dkknownfonts.h"
#include "dkd/form/dkannot.h"
#include "dkd/form/dkfieldlook.h"
#include "dkd/form/dkstamp.h"
#include "dkd/object/dknames.h"
#include "global/vnknumbers.h"

namespace {

constexpr std::uint32_t kMostQuads = 20'000;
constexpr double kPressed = 0.7;               // what a pressed note keeps of its light
constexpr std::size_t kMostContent = 4 << 20;  // bytes; wide waves under many quads would fill the memory

constexpr DKNoteIcon kNoteIcons[] = {
    // A sheet with a folded corner and three lines of writing.
    {"Note", 18, 20,
     "1 1 m 1 19 l 12 19 l 17 14 l 17 1 l h B 12 19 m 12 14 l 17 14 l S "
     "4 11 m 14 11 l 4 8 m 14 8 l 4 5 m 11 5 l S"},
    // A speech bubble.
    {"Comment", 19, 20,
     "4 19 m 15 19 l 17 19 18 18 18 16 c 18 9 l 18 7 17 6 15 6 c 9.5 6 l 4.5 1 l 5.5 6 l 4 6 l 2 6 1 7 1 9 c 1 16 l "
     "1 18 2 19 4 19 c h B 5 14.5 m 14 14.5 l 5 10.5 m 11.5 10.5 l S"},
    // A question mark in a circle.
    {"Help", 21, 23,
     "20 11.5 m 20 16.75 15.75 21 10.5 21 c 5.25 21 1 16.75 1 11.5 c 1 6.25 5.25 2 10.5 2 c 15.75 2 20 6.25 20 11.5 c "
     "h B 2 w 7.2 14.2 m 7.2 16.5 8.6 17.7 10.5 17.7 c 12.5 17.7 13.8 16.4 13.8 14.6 c 13.8 12 10.5 12.2 10.5 9 c S "
     "0.2 g 9.4 5 2.2 2.2 re f"},
    // The mark that proof-readers put where something is missing.
    {"Insert", 12, 13, "1 1 m 6 12 l 11 1 l 6 4 l h B"},
    // A key: its shaft, then its ring over that.
    {"Key", 25, 13,
     "10 8 m 24 8 l 24 2.5 l 21.5 2.5 l 21.5 5 l 19.5 5 l 19.5 2.5 l 17 2.5 l 17 5 l 10 5 l h B "
     "12 6.5 m 12 9.54 9.54 12 6.5 12 c 3.46 12 1 9.54 1 6.5 c 1 3.46 3.46 1 6.5 1 c 9.54 1 12 3.46 12 6.5 c h "
     "6.8 6.5 m 6.8 7.49 5.99 8.3 5 8.3 c 4.01 8.3 3.2 7.49 3.2 6.5 c 3.2 5.51 4.01 4.7 5 4.7 c "
     "5.99 4.7 6.8 5.51 6.8 6.5 c h B*"},
    // The arrow of the key that begins a paragraph.
    {"NewParagraph", 21, 24,
     "1 1 19 22 re B 1.8 w 15.5 18.5 m 15.5 9.5 l 8 9.5 l S 0.2 g 9.5 13.5 m 4.5 9.5 l 9.5 5.5 l h f"},
    // A paragraph sign.
    {"Paragraph", 21, 24,
     "1 1 19 22 re B 1.6 w 10.5 19 m 10.5 4.5 l 14 19 m 14 4.5 l 9 19 m 16.5 19 l S "
     "0.2 g 10.5 19.8 m 9 19.8 l 6.3 19.8 4.8 18 4.8 15.6 c 4.8 13.2 6.3 11.4 9 11.4 c 10.5 11.4 l h f"},
};

constexpr double kCapitalHeight = 0.72;
constexpr int kFirstLetter = 128;  // the code of a stamp's first letter beyond ASCII

/// All that makes the form of a look. Without fonts of its own, "F" is that of stamps.
struct Drawing : DKLookContent {
  Rect box;
  double opacity = 1;
  bool multiply = false;
  int turned = 0;                     ///< quadrants counterclockwise
  istr letters;                       ///< beyond ASCII, which have the codes from 128 on
  const DKStream* picture = nullptr;  ///< that the content draws as "X"
};

// ---- Forms

DKArray* numbers(DKDoc* doc, std::initializer_list<double> values) {
  DKArray* array = dkArrayCreate(doc, doc->pool, static_cast<std::uint32_t>(values.size()));
  for (const double value : values) dkArrayAppend(array, DKObj(value));
  return array;
}

struct KnownForms {
  std::unordered_map<std::string, DKStream*> forms;
  std::map<istr, DKDict*> stampFonts;  // by their letters beyond ASCII
};

DKDict* stampFont(DKDoc* doc, const istr& letters) {
  static const DKName kHelveticaBold = dkNameCreate("Helvetica-Bold");
  DKDict*& font = dkDocCache<KnownForms>(doc).stampFonts[letters];
  if (font) return font;
  font = dkFontCreateStandard(doc, kHelveticaBold);
  if (letters.empty()) return font;
  DKArray* differences = dkArrayCreate(doc, doc->pool);
  dkArrayAppend(differences, DKObj(kFirstLetter));
  for (const ichar letter : letters) {
    std::string name = "uni";
    for (int shift = 12; shift >= 0; shift -= 4) name += "0123456789ABCDEF"[letter >> shift & 15];
    dkArrayAppend(differences, DKObj(dkNameCreate(name)));
  }
  dkDictPut(dkDictMakeDict(font, DKN.Encoding), DKN.Differences, DKObj(differences));
  return font;
}

// "F" is the font of stamps, "G" the state with the annotation's opacity.
DKDict* makeResources(DKDoc* doc, const Drawing& drawing) {
  static const DKName kF = dkNameCreate("F"), kG = dkNameCreate("G"), kX = dkNameCreate("X");
  const auto dict = [doc] { return dkDictCreate(doc, doc->pool); };
  DKDict *resources = dict(), *fonts = dict(), *states = dict(), *state = dict();
  for (const auto& [name, font] : drawing.fonts) dkDictPut(fonts, dkNameCreate(name), DKObj(font->dict()));
  if (drawing.fonts.empty()) dkDictPut(fonts, kF, DKObj(stampFont(doc, drawing.letters)));
  if (drawing.picture) dkDictPut(dkDictMakeDict(resources, DKN.XObject), kX, DKObj::Ref(drawing.picture->dict->ref));
  dkDictPut(state, DKN.CA, DKObj(drawing.opacity));
  dkDictPut(state, DKN.ca, DKObj(drawing.opacity));
  if (drawing.multiply) dkDictPut(state, DKN.BM, DKObj(DKN.Multiply));
  dkDictPut(states, kG, DKObj(state));
  dkDictPut(resources, DKN.Font, DKObj(fonts));
  dkDictPut(resources, DKN.ExtGState, DKObj(states));
  return resources;
}

DKStream* makeForm(DKDoc* doc, const Drawing& drawing) {
  DKDict* dict = dkDictCreate(doc, doc->pool);
  dkDictPut(dict, DKN.Type, DKObj(DKN.XObject));
  dkDictPut(dict, DKN.Subtype, DKObj(DKN.Form));
  dkDictPut(dict, DKN.BBox, DKObj(dkRectToArray(doc, drawing.box)));
  constexpr int kCos[] = {1, 0, -1, 0}, kSin[] = {0, 1, 0, -1};
  const double cos = kCos[drawing.turned], sin = kSin[drawing.turned];
  dkDictPut(dict, DKN.Matrix, DKObj(numbers(doc, {cos, sin, -sin, cos, 0, 0})));
  dkDictPut(dict, DKN.Resources, DKObj(makeResources(doc, drawing)));
  return dkStreamCreate(doc, doc->pool, dict, "/G gs\n" + drawing.content, false);
}

DKStream* formOf(DKDoc* doc, const Drawing& drawing) {
  std::string key = drawing.content;
  for (const double part : {drawing.box.left, drawing.box.bottom, drawing.box.right, drawing.box.top, drawing.opacity,
                            drawing.multiply ? 1.0 : 0.0, static_cast<double>(drawing.turned)}) {
    vnkAppendReal(key, part);
    key += ' ';
  }
  key += istrtoUTF8(drawing.letters);
  for (const auto& [name, font] : drawing.fonts)
    vnkAppendInteger(key += ' ', static_cast<std::int64_t>(reinterpret_cast<std::uintptr_t>(font)));
  if (drawing.picture) vnkAppendInteger(key, dkRefNumber(drawing.picture->dict->ref));
  DKStream*& form = dkDocCache<KnownForms>(doc).forms[key];
  if (!form) form = makeForm(doc, drawing);
  return form;
}

// ---- What the annotation says

// The colour's numbers; an empty text when there is none.
struct Colour {
  std::string numbers;
  std::size_t count = 0;
  std::string Fill() const { return numbers + (count == 1 ? "g\n" : count == 3 ? "rg\n" : "k\n"); }
  std::string Stroke() const { return numbers + (count == 1 ? "G\n" : count == 3 ? "RG\n" : "K\n"); }
  explicit operator bool() const { return count != 0; }
};

// `light` darkens it when it is below 1.
Colour colourOf(const DKDict* annot, double light = 1) {
  double values[4];
  const std::size_t count = dkArrayGetReals(dkDictGetArray(annot, DKN.C), values, 4);
  Colour colour;
  if (count == 0 || count == 2) return colour;
  colour.count = count;
  // More ink is darker in CMYK.
  if (count == 4) values[3] = 1 - (1 - values[3]) * light;
  for (std::size_t i = 0; count != 4 && i < count; ++i) values[i] *= light;
  for (std::size_t i = 0; i < count; ++i) {
    vnkAppendFixed(colour.numbers, std::clamp(values[i], 0.0, 1.0), 3);
    colour.numbers += ' ';
  }
  return colour;
}

// The quads of marked text: upper left, upper right, lower left and lower right corner, as programs write them.
using MarkedQuad = std::array<Point, 4>;
std::vector<MarkedQuad> quadsOf(const DKDict* annot) {
  const DKArray* points = dkDictGetArray(annot, DKN.QuadPoints);
  std::vector<MarkedQuad> quads(std::min(dkArrayGetCount(points) / 8, kMostQuads));
  for (std::size_t i = 0; i < quads.size(); ++i) {
    for (std::size_t p = 0; p < 4; ++p) {
      quads[i][p] = {dkArrayGet(points, i * 8 + p * 2).asReal(), dkArrayGet(points, i * 8 + p * 2 + 1).asReal()};
    }
  }
  return quads;
}

Rect boundsOf(const MarkedQuad& quad) {
  const auto [left, right] = std::minmax({quad[0].x, quad[1].x, quad[2].x, quad[3].x});
  const auto [bottom, top] = std::minmax({quad[0].y, quad[1].y, quad[2].y, quad[3].y});
  return {top, left, bottom, right};
}

// ---- Notes and stamps

bool drawNote(const DKDict* annot, bool pressed, Drawing& drawing, Rect& place) {
  const DKName name = dkDictGetName(annot, DKN.Name);
  const DKNoteIcon& icon = dkNoteIconFind(name ? name->view() : "");
  Colour colour = colourOf(annot, pressed ? kPressed : 1);
  if (!colour) colour = pressed ? Colour{"0.7 0.7 0 ", 3} : Colour{"1 1 0 ", 3};
  drawing.content = colour.Fill() + "0.2 G 1 w 1 j 1 J\n";
  drawing.content += icon.content;
  drawing.box = {icon.height, 0, 0, icon.width};
  place = {place.bottom + icon.height, place.left, place.bottom, place.left + icon.width};
  return true;
}

// A caption as bytes for its font, and how long it is at the size 1. False when no font has all its letters.
bool writeCaption(DKDoc* doc, istrview caption, istr& letters, std::string& bytes, double& width) {
  bytes.clear();
  letters.clear();
  width = 0;
  for (const ichar c : caption) {
    if (c >= kFirstLetter && letters.find(c) == istr::npos) letters += c;
    bytes += static_cast<char>(c < kFirstLetter ? c : kFirstLetter + letters.find(c));
  }
  const DKFont* font = dkDocGetFont(doc, DKObj(stampFont(doc, letters)));
  bool whole = font && letters.size() <= 256 - kFirstLetter;
  for (std::size_t at = 0; whole && at < bytes.size();) {
    const DKFontChar next = font->Next(bytes, at);
    width += next.width;
    whole = font->CanShow(next.code, next.length);
  }
  return whole;
}

// Draws the caption in a frame; gives its size.
Point drawStandardStamp(DKDoc* doc, const DKStandardStamp& stamp, Colour colour, Drawing& drawing) {
  constexpr double kSize = 20, kHeight = 36, kMargin = 14;
  std::string bytes;
  double width = 0;
  if (!writeCaption(doc, dkStampGetCaption(stamp), drawing.letters, bytes, width))
    writeCaption(doc, dkStampGetCaption(stamp, false), drawing.letters, bytes, width);
  width = width * kSize + 2 * kMargin;

  if (!colour) colour = {std::string(stamp.colour) + ' ', 3};
  drawing.content = colour.Fill() + colour.Stroke() + "2.5 w 1 j\n";
  drawing.Add({2, 2, width - 4, kHeight - 4}, "re S");
  drawing.content += "BT /F ";
  drawing.Add({kSize}, "Tf");
  drawing.Add({kMargin, (kHeight - kCapitalHeight * kSize) / 2}, "Td");
  dkAppendString(drawing.content, bytes, true);
  drawing.content += " Tj ET\n";
  drawing.box = {kHeight, 0, 0, width};
  return {width, kHeight};
}

// Upright on the page as it is shown, and as large as the rectangle allows.
bool drawStamp(const DKPage* page, const DKDict* annot, Drawing& drawing, Rect& place) {
  const DKName name = dkDictGetName(annot, DKN.Name);
  if (!name || place.width() <= 0 || place.height() <= 0) return false;
  const bool keepsUpright = dkDictGetInt(annot, DKN.F) & DK_ANNOT_NO_ROTATE;  // whoever places it turns it then
  drawing.turned = keepsUpright ? 0 : page->rotation;
  const DKStandardStamp* stamp = dkStampFind(name->view());
  const DKUserStamp user = stamp ? DKUserStamp() : dkUserStampGet(page->doc, name->view());
  Point size;
  if (user.form) {
    drawing.picture = user.form;
    drawing.content = "/X Do\n";
    drawing.box = user.box;
    size = {user.box.width(), user.box.height()};
  } else {
    size = drawStandardStamp(page->doc, stamp ? *stamp : dkStampGetFallback(), colourOf(annot), drawing);
  }
  if (size.x <= 0 || size.y <= 0) return false;
  if (drawing.turned % 2 != 0) std::swap(size.x, size.y);
  const double scale = std::min(place.width() / size.x, place.height() / size.y);
  const double x = (place.left + place.right) / 2, y = (place.bottom + place.top) / 2;
  place = {y + size.y * scale / 2, x - size.x * scale / 2, y - size.y * scale / 2, x + size.x * scale / 2};
  return true;
}

bool drawField(const DKPage* page, const DKDict* annot, const Point* scroll, Drawing& drawing, const Rect& place) {
  if (place.width() <= 0 || place.height() <= 0) return false;
  const DKModifyLock lock(page->doc);  // a font that stands in is no change
  drawing.turned = dkFieldGetTurn(annot);
  Point size{place.width(), place.height()};
  if (drawing.turned % 2 != 0) std::swap(size.x, size.y);
  static_cast<DKLookContent&>(drawing) = dkFieldBuildLook(page->doc, annot, size.x, size.y, scroll);
  drawing.box = {size.y, 0, 0, size.x};
  return !drawing.content.empty();
}

// ---- Markup and shapes, drawn where they stand

void drawHighlight(const MarkedQuad& quad, Drawing& drawing) {
  const Rect box = boundsOf(quad);
  drawing.Add({box.left, box.bottom, box.width(), box.height()}, "re f");
}

void drawUnderline(const MarkedQuad& quad, Drawing& drawing) {
  drawing.Add({quad[2].x, quad[2].y}, "m");
  drawing.Add({quad[3].x, quad[3].y}, "l S");
}

void drawStrikeOut(const MarkedQuad& quad, Drawing& drawing) {
  drawing.Add({(quad[0].x + quad[2].x) / 2, (quad[0].y + quad[2].y) / 2}, "m");
  drawing.Add({(quad[1].x + quad[3].x) / 2, (quad[1].y + quad[3].y) / 2}, "l S");
}

void drawSquiggly(const MarkedQuad& quad, Drawing& drawing) {
  const Rect box = boundsOf(quad);
  const double width = std::min(box.width(), 20'000.0);
  const int count = width <= 20 ? 10 : static_cast<int>(width / 2);
  for (int i = 0; i < count; ++i) {
    drawing.Add({box.left + width / count * i, box.bottom + (i % 2) * box.height() / 4}, i == 0 ? "m" : "l");
  }
  drawing.content += "S\n";
}

using DrawQuad = void (*)(const MarkedQuad&, Drawing&);
struct Markup {
  DKName subtype;
  DrawQuad draw;
};

bool drawMarkup(const DKDict* annot, DrawQuad draw, Drawing& drawing, Rect& place) {
  const std::vector<MarkedQuad> quads = quadsOf(annot);
  if (quads.empty()) return false;
  place = boundsOf(quads[0]);
  for (const MarkedQuad& quad : quads) {
    if (drawing.content.size() > kMostContent) break;
    place = rectUnion(place, boundsOf(quad));
    draw(quad, drawing);
  }
  return true;
}

bool drawShape(const DKDict* annot, Drawing& drawing, Rect& place) {
  static const Markup kMarkups[] = {{DKN.Underline, drawUnderline},
                                    {DKN.StrikeOut, drawStrikeOut},
                                    {DKN.Squiggly, drawSquiggly},
                                    {dkNameCreate("Highlight"), drawHighlight}};
  const Colour colour = colourOf(annot);
  const DKName subtype = dkDictGetName(annot, DKN.Subtype);
  if (!colour) return false;
  drawing.content = colour.Fill() + colour.Stroke() + "1 w\n";
  double margin = 1;  // half the width of the lines, and some more for their corners
  if (subtype == DKN.Square) {
    const double width = std::clamp(dkDictGetReal(dkDictGetDict(annot, DKN.BS), DKN.W), 0.0, 1000.0);
    if (place.width() <= 0 || place.height() <= 0) return false;
    drawing.Add({width}, "w");
    drawing.Add({place.left, place.bottom, place.width(), place.height()}, "re S");
    margin += width;
  } else if (subtype == DKN.Caret) {
    drawing.Add({place.left, place.bottom}, "m");
    drawing.Add({(place.left + place.right) / 2, place.top}, "l");
    drawing.Add({place.right, place.bottom}, "l S");
  } else {
    const auto* markup = std::ranges::find(kMarkups, subtype, &Markup::subtype);
    if (markup == std::end(kMarkups) || !drawMarkup(annot, markup->draw, drawing, place)) return false;
    drawing.multiply = markup->draw == drawHighlight;  // the text stays readable
  }
  place = {place.top + margin, place.left - margin, place.bottom - margin, place.right + margin};
  drawing.box = place;
  return true;
}

}  // namespace

const DKNoteIcon& dkNoteIconFind(std::string_view name) {
  const auto* found = std::ranges::find(kNoteIcons, name, &DKNoteIcon::name);
  return found == std::end(kNoteIcons) ? kNoteIcons[0] : *found;
}

DKAnnotLook dkAnnotBuildLook(const DKPage* page, const DKDict* annot, bool pressed, const Point* scroll) {
  DKAnnotLook look;
  if (!dkArrayToRect(dkDictGetArray(annot, DKN.Rect), look.place)) return look;
  Drawing drawing;
  drawing.opacity = std::clamp(dkDictGetReal(annot, DKN.CA, 1), 0.0, 1.0);
  const DKName subtype = dkDictGetName(annot, DKN.Subtype);
  const bool drawn = subtype == DKN.Text     ? drawNote(annot, pressed, drawing, look.place)
                     : subtype == DKN.Stamp  ? drawStamp(page, annot, drawing, look.place)
                     : subtype == DKN.Widget ? drawField(page, annot, scroll, drawing, look.place)
                                             : drawShape(annot, drawing, look.place);
  if (!drawn) return look;
  look.form = formOf(page->doc, drawing);
  return look;
}
