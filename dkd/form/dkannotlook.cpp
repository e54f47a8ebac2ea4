// Every look is written as the content of a form, as a file would store it, and so takes the same road to the screen.
// Icons and stamps lie in a box of their own size; markup is drawn where it stands on the page. Forms that were made
// once are kept with the document by all that makes them differ, since a page asks for them whenever it is drawn.
#include "dkd/form/dkannotlook.h"

#include <algorithm>
#include <string>
#include <unordered_map>

#include "dkd/content/dkformcreate.h"
#include "dkd/file/dkstream.h"
#include "dkd/font/dkfont.h"
#include "dkd/form/dkannot.h"
#include "dkd/form/dkannotborder.h"
#include "dkd/form/dkannotdraw.h"
#include "dkd/form/dkfieldlook.h"
#include "dkd/form/dkstamp.h"
#include "dkd/object/dknames.h"
#include "global/vnknumbers.h"

namespace {

constexpr double kPressed = 0.7;  // what a pressed note keeps of its light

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

/// All that makes the form of a look.
struct Drawing : DKLookContent {
  Rect box;
  double opacity = 1;
  bool multiply = false;
  int turned = 0;                     ///< quadrants counterclockwise
  const DKStream* picture = nullptr;  ///< that the content draws as "X"
};

// ---- Forms

struct KnownForms {
  std::unordered_map<std::string, DKStream*> forms;
};

// "G" is the state with the annotation's opacity.
DKDict* makeResources(DKDoc* doc, const Drawing& drawing) {
  static const DKName kG = dkNameCreate("G"), kX = dkNameCreate("X");
  const auto dict = [doc] { return dkDictCreate(doc, doc->pool); };
  DKDict *resources = dict(), *fonts = dict(), *states = dict(), *state = dict();
  for (const auto& [name, font] : drawing.fonts) dkDictPut(fonts, dkNameCreate(name), DKObj(font->dict()));
  if (fonts->count) dkDictPut(resources, DKN.Font, DKObj(fonts));
  if (drawing.picture) dkDictPut(dkDictMakeDict(resources, DKN.XObject), kX, DKObj::Ref(drawing.picture->dict->ref));
  dkDictPut(state, DKN.CA, DKObj(drawing.opacity));
  dkDictPut(state, DKN.ca, DKObj(drawing.opacity));
  if (drawing.multiply) dkDictPut(state, DKN.BM, DKObj(DKN.Multiply));
  dkDictPut(states, kG, DKObj(state));
  dkDictPut(resources, DKN.ExtGState, DKObj(states));
  return resources;
}

DKStream* makeForm(DKDoc* doc, const Drawing& drawing) {
  constexpr int kCos[] = {1, 0, -1, 0}, kSin[] = {0, 1, 0, -1};
  const double cos = kCos[drawing.turned], sin = kSin[drawing.turned];
  return dkFormCreate(doc, drawing.box, {cos, sin, -sin, cos, 0, 0}, DKObj(makeResources(doc, drawing)),
                      "/G gs\n" + drawing.content, false);
}

DKStream* formOf(DKDoc* doc, const Drawing& drawing) {
  std::string key = drawing.content;
  for (const double part : {drawing.box.left, drawing.box.bottom, drawing.box.right, drawing.box.top, drawing.opacity,
                            drawing.multiply ? 1.0 : 0.0, static_cast<double>(drawing.turned)}) {
    vnkAppendReal(key, part);
    key += ' ';
  }
  for (const auto& [name, font] : drawing.fonts)
    vnkAppendInteger(key += ' ', static_cast<std::int64_t>(reinterpret_cast<std::uintptr_t>(font)));
  if (drawing.picture) vnkAppendInteger(key, dkRefNumber(drawing.picture->dict->ref));
  DKStream*& form = dkDocCache<KnownForms>(doc).forms[key];
  if (!form) form = makeForm(doc, drawing);
  return form;
}

// ---- Notes and stamps

// Icons hang from the upper left corner, whatever size the file gives them. Those without a colour are white paper.
bool drawNote(const DKDict* annot, bool pressed, Drawing& drawing, Rect& place) {
  const DKName name = dkDictGetName(annot, DKN.Name);
  const DKNoteIcon& icon = dkNoteIconFind(name ? name->view() : "");
  DKAnnotColour colour = dkAnnotReadColour(annot, DKN.C, pressed ? kPressed : 1);
  if (!colour) colour = {pressed ? "0.7 " : "1 ", 1};
  drawing.content = colour.Fill() + "0.2 G 1 w 1 j 1 J\n";
  drawing.content += icon.content;
  drawing.box = {icon.height, 0, 0, icon.width};
  place = {place.top, place.left, place.top - icon.height, place.left + icon.width};
  return true;
}

// Draws the caption in a frame; gives its size.
Point drawStandardStamp(DKDoc* doc, const DKStandardStamp& stamp, DKAnnotColour colour, Drawing& drawing) {
  constexpr double kSize = 20, kHeight = 36, kMargin = 14;
  const DKModifyLock lock(doc);  // a font that stands in is no change
  if (!colour) colour = {std::string(stamp.colour) + ' ', 3};
  DKBoxText text;
  text.style = {"HeBo", kSize, colour.Fill()};
  text.font = dkTextStyleFindFont(doc, text.style);
  text.align = 1;
  const istr caption = dkStampGetCaption(stamp);
  const double width = dkBoxTextGetWidth(doc, caption, text) + 2 * kMargin;
  drawing.content = colour.Stroke() + "2.5 w 1 j\n";
  drawing.Add({2, 2, width - 4, kHeight - 4}, "re S");
  drawing.box = {kHeight, 0, 0, width};
  dkBoxTextAdd(doc, caption, text, drawing.box, drawing);
  return {width, kHeight};
}

// Draws a stamp in a box of its own size, which it gives.
Point drawStampAlone(DKDoc* doc, std::string_view name, const DKAnnotColour& colour, Drawing& drawing) {
  const DKStandardStamp* stamp = dkStampFind(name);
  const DKUserStamp user = stamp ? DKUserStamp() : dkUserStampGet(doc, name);
  if (!user.form) return drawStandardStamp(doc, stamp ? *stamp : dkStampGetFallback(), colour, drawing);
  drawing.picture = user.form;
  drawing.content = "/X Do\n";
  drawing.box = user.box;
  return {user.box.width(), user.box.height()};
}

// Upright on the page as it is shown, and as large as the rectangle allows.
bool drawStamp(const DKPage* page, const DKDict* annot, Drawing& drawing, Rect& place) {
  const DKName name = dkDictGetName(annot, DKN.Name);
  if (place.width() <= 0 || place.height() <= 0) return false;
  const bool keepsUpright = dkDictGetInt(annot, DKN.F) & DK_ANNOT_NO_ROTATE;  // whoever places it turns it then
  drawing.turned = keepsUpright ? 0 : page->rotation;
  Point size = drawStampAlone(page->doc, name ? name->view() : "Draft", dkAnnotReadColour(annot, DKN.C), drawing);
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

// A marker pen leaves the text readable.
bool drawOnPage(const DKDict* annot, DKName subtype, Drawing& drawing, Rect& place) {
  const DKModifyLock lock(annot->doc);
  if (!dkAnnotDraw(annot, drawing, place)) return false;
  drawing.multiply = subtype->view() == "Highlight";
  drawing.box = place;
  return true;
}

bool drawBorder(const DKDict* annot, Drawing& drawing, Rect& place) {
  const bool drawn = dkAnnotDrawBorder(annot, drawing, place);
  drawing.box = place;
  return drawn;
}

}  // namespace

const DKNoteIcon& dkNoteIconFind(std::string_view name) {
  if (name.starts_with("SB") || name.starts_with("SH")) name.remove_prefix(2);  // as stamps have it
  const auto* found = std::ranges::find(kNoteIcons, name, &DKNoteIcon::name);
  return found == std::end(kNoteIcons) ? kNoteIcons[0] : *found;
}

Point dkStampGetSize(DKDoc* doc, std::string_view name) {
  Drawing drawing;
  return drawStampAlone(doc, name, {}, drawing);
}

DKAnnotLook dkAnnotBuildLook(const DKPage* page, const DKDict* annot, bool pressed, const Point* scroll) {
  static const DKName kFillOpacity = dkNameCreate("FillOpacity");
  DKAnnotLook look;
  if (!dkArrayToRect(dkDictGetArray(annot, DKN.Rect), look.place)) return look;
  Drawing drawing;
  drawing.opacity = std::clamp(dkDictGetReal(annot, kFillOpacity, dkDictGetReal(annot, DKN.CA, 1)), 0.0, 1.0);
  const DKName subtype = dkDictGetName(annot, DKN.Subtype);
  const bool drawn = subtype == DKN.Text     ? drawNote(annot, pressed, drawing, look.place)
                     : subtype == DKN.Stamp  ? drawStamp(page, annot, drawing, look.place)
                     : subtype == DKN.Widget ? drawField(page, annot, scroll, drawing, look.place)
                     : subtype == DKN.Link   ? drawBorder(annot, drawing, look.place)
                                             : subtype && drawOnPage(annot, subtype, drawing, look.place);
  if (!drawn) return look;
  look.form = formOf(page->doc, drawing);
  return look;
}
