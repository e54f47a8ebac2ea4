// Looks are drawn upright and turned as a whole, as the widget says. Its characteristics (MK) name the colours of the
// frame, the border style (BS) its width and kind.
#include "dkd/form/dkfieldlook.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "dkd/content/dkformcreate.h"
#include "dkd/document/dksettings.h"
#include "dkd/file/dkscan.h"
#include "dkd/file/dkstream.h"
#include "dkd/font/dkfont.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkfieldedit.h"
#include "dkd/form/dkfieldformat.h"
#include "dkd/object/dkdictmatrix.h"
#include "dkd/object/dknames.h"
#include "global/vnkerror.h"
#include "global/vnknumbers.h"
#include "global/vnkutils.h"

namespace {

// Builds the content streams that show form fields and stores them as forms under the widget's AP.
// Drawing functions append operators to one shared DKLookContent, first the frame, then what lies
// inside the width that the frame reports. They work in an upright box with its origin at the
// lower left; storeForm adds the turn as the form's matrix. The same style and row calculations
// also serve typing and clicking, so carets and list items are found where they are drawn. A
// text's place is read from the look already stored, so AP may be replaced only once the new
// content is complete.
constexpr double kListSize = 10, kRowGap = 2;  // points, where a list leaves the size open; and between its rows
// A comb with more cells than this is laid out as ordinary text, which also bounds the loop that
// draws its dividers.
constexpr std::int64_t kMostCells = 1000;
constexpr std::size_t kWorthPacking = 500;  // bytes
const DKName kOff = dkNameCreate("Off"), kTI = dkNameCreate("TI");

// ---- Frames

struct Colour {
  // One value is gray, three are RGB, four are CMYK. Arrays of none or two entries test as no
  // colour, and callers then leave the paint out or take their own default.
  double values[4];
  std::size_t count = 0;  // none without
  explicit operator bool() const { return count == 1 || count == 3 || count == 4; }
};

Colour colourOf(const DKDict* widget, DKName key) {
  Colour colour;
  // Reads at most four entries, which is what `values` can hold.
  colour.count = dkArrayGetReals(dkDictGetArray(dkDictGetDict(widget, DKN.MK), key), colour.values, 4);
  for (std::size_t i = 0; i < colour.count; ++i) colour.values[i] = std::clamp(colour.values[i], 0.0, 1.0);
  return colour;
}

// The number of components picks the operator: three give "rg" for filling or "RG" for lines.
// Counts of 0 and 2 have no operator, so test the colour before calling.
void setColour(DKLookContent& look, const Colour& colour, bool stroke) {
  static constexpr std::string_view kOps[2][5] = {{"", "g", "", "rg", "k"}, {"", "G", "", "RG", "K"}};
  for (std::size_t i = 0; i < colour.count; ++i) {
    vnkAppendFixed(look.content, colour.values[i], 3);
    look.content += ' ';
  }
  look.content.append(kOps[stroke][colour.count]) += '\n';
}

// The two edges that meet in the lower left or the upper right corner, as an area of this width.
void addBevel(DKLookContent& look, Point size, double at, double width, bool upper) {
  const double left = at, bottom = at, right = size.x - at, top = size.y - at;
  const double x = upper ? left : right, y = upper ? top : bottom, in = upper ? width : -width;
  look.Add({left, bottom}, "m");
  look.Add({x, y}, "l");
  look.Add({right, top}, "l");
  look.Add({right - width, top - width}, "l");
  look.Add({x + in, y - in}, "l");
  look.Add({left + width, bottom + width}, "l f");
}

/// Draws the frame; gives how wide it is on each side.
double addFrame(const DKDict* widget, Point size, DKLookContent& look) {
  const Colour fill = colourOf(widget, DKN.BG), line = colourOf(widget, DKN.BC);
  const DKDict* style = dkDictGetDict(widget, DKN.BS);
  const DKName named = dkDictGetName(style, DKN.S);
  // A style name that is missing or longer than one letter counts as solid.
  const char kind = named && named->length == 1 ? named->text[0] : 'S';
  // A quarter of the shorter side is the most, since a bevelled frame takes twice this on each
  // side: in a field 20 high the border is at most 5, the frame at most 10, and the room inside
  // never becomes negative.
  const double border = std::clamp(dkDictGetReal(style, DKN.W, 1), 0.0, std::min(size.x, size.y) / 4);
  if (fill) {
    setColour(look, fill, false);
    look.Add({0, 0, size.x, size.y}, "re f");
  }
  const bool raised = kind == 'B' || kind == 'I';
  // The bevel starts one border width from the edge, just inside the line. 'B' is light above and
  // dark below so that it stands out; 'I' is darker above so that it looks sunken.
  if (raised && border > 0) {
    look.content += kind == 'B' ? "1 g\n" : "0.5 g\n";
    addBevel(look, size, border, border, true);
    look.content += kind == 'B' ? "0.5 g\n" : "0.75 g\n";
    addBevel(look, size, border, border, false);
  }
  // Without a line colour a flat frame takes no room, but a bevel still needs its place and that
  // of the line outside it.
  if (!line) return raised ? 2 * border : 0;
  setColour(look, line, true);
  look.Add({border}, "w");
  if (kind == 'U') {
    // A line is painted half to each side of its path, so at half its width above the edge it lies
    // wholly inside the field.
    look.Add({0, border / 2}, "m");
    look.Add({size.x, border / 2}, "l S");
    return border;
  }
  if (kind == 'D') {
    // Takes the first entry of the dash array, used for dashes and gaps alike. The lower limit
    // keeps out 0, as a dash pattern of nothing but zeros is not valid.
    const double dash = std::clamp(dkArrayGet(dkDictGetArray(style, DKN.D), 0).asReal(3), 0.1, 1000.0);
    look.content += '[';
    vnkAppendFixed(look.content, dash, 3);
    look.content += "] 0 d\n";
  }
  // Inset by half the width so that the outer edge of the line meets the field's edge: with a
  // border of 2 the rectangle starts at (1,1).
  look.Add({border / 2, border / 2, size.x - border, size.y - border}, "re S");
  return raised ? 2 * border : border;
}

// ---- Texts and lists

DKBoxText styleOf(DKDoc* doc, const DKDict* widget, double border) {
  DKBoxText style;
  style.style = dkAcroFormGetTextStyle(doc, widget);
  style.font = dkTextStyleFindFont(doc, style.style, dkFieldGetInherited(widget, DKN.DR).asDict());
  style.align = dkFieldGetInherited(widget, DKN.Q).asInt();
  style.border = border;
  return style;
}

/// Where the text of a look begins.
struct Beginning {
  Point at;
  double size = 0;  ///< of its letters; 0 where there is no text, or one that is placed in other ways
};
// Follows the operators up to the first text shown and gives the position and font size in force
// there. It tracks just enough for simple field looks and returns a size of 0 for the rest.
Beginning readBeginning(std::string_view content) {
  Beginning found;
  double size = 0;
  VNKChain pool;
  DKScanner scanner(content);
  scanner.SetTarget(nullptr, pool);
  std::vector<double> operands;
  DKObj token;
  while (scanner.Value(token, false)) {
    if (token.type != DKType::Word) {
      // Names and strings are pushed as well, so that operands can be counted from the end: in "/F
      // 12 Tf" the size is the last one.
      operands.push_back(token.asReal());
      continue;
    }
    const std::string_view op = token.name->view();
    const std::size_t count = operands.size();
    const double* last = operands.data() + count;
    if (op == "Tj" || op == "TJ") {
      found.size = size;
      return found;
    }
    // These move the text or draw it in ways that aren't followed here, so a position worked out
    // past them would be wrong.
    if (op == "cm" || op == "'" || op == "\"" || op == "T*" || op == "Do") return {};
    if (op == "Tf" && count) size = last[-1];
    // Moves add up: "2 5 Td" and then "0 3 Td" lead to (2,8). Tm below sets the position anew
    // instead.
    if ((op == "Td" || op == "TD") && count >= 2) found.at = {found.at.x + last[-2], found.at.y + last[-1]};
    if (op == "Tm" && count >= 6) {
      // A scaled, slanted or turned text matrix would make the size and the later moves mean
      // something else.
      if (last[-6] != 1 || last[-5] != 0 || last[-4] != 0 || last[-3] != 1) return {};
      found.at = {last[-2], last[-1]};
    }
    operands.clear();
  }
  return {};
}

// Each program has its own idea of where a text stands in its field. What is typed stays where the one before had it,
// or it would jump with the first key: this is by how much that lies beside our own place.
Point shiftOfStored(DKDoc* doc, const DKDict* widget, const DKBoxText& style, Point size) {
  constexpr double kMost = 4;  // points; what is farther away was made for another size or alignment
  const DKStream* stored = dkDictGet(dkDictGetDict(widget, DKN.AP), DKN.N).asStream();
  Rect box;
  // A comparison makes sense only in the same coordinates: the widget is not turned and the stored
  // box equals ours. Rects are given here as top, left, bottom, right.
  if (!stored || dkFieldGetTurn(widget) || !dkArrayToRect(dkDictGetArray(stored->dict, DKN.BBox), box) ||
      !rectEqual(box, {size.y, 0, 0, size.x}))
    return {};
  DKStreamData data;
  const VNKErrorGuard guard;
  if (dkStreamDecode(stored, data)) return {};
  const Beginning theirs = readBeginning(data.bytes);
  if (theirs.size == 0) return {};
  DKLookContent look;
  // Lays out a sample letter in our own style and reads it back with the same scanner, which gives
  // our position on equal terms.
  dkBoxTextAdd(doc, u"x", style, {size.y, 0, 0, size.x}, look);
  const Beginning ours = readBeginning(look.content);
  // Centred or right-aligned text starts at a place that depends on its length, and in a comb it
  // depends on the cell, so there only the height is compared.
  const Point shift{style.align || style.cells ? 0 : theirs.at.x - ours.at.x, theirs.at.y - ours.at.y};
  const bool near = std::abs(shift.x) <= kMost && std::abs(shift.y) <= kMost;
  // A font size that differs means that the stored look was made for other settings, and its place
  // then says nothing.
  return near && std::abs(theirs.size - ours.size) < 0.01 ? shift : Point();
}

DKBoxText typedStyleOf(DKDoc* doc, const DKDict* widget, double border, Point size) {
  DKBoxText style = styleOf(doc, widget, border);
  if (dkAcroFormGetKind(widget) == DKFieldKind::Text) {
    const std::int64_t flags = dkFieldGetFlags(widget), cells = dkAcroFormGetMaxLen(widget);
    style.several = flags & DK_FIELD_MULTILINE;
    // Cells need a length limit of at least 1 and a single line; otherwise `cells` stays unset and
    // the text flows as usual.
    if ((flags & DK_FIELD_COMB) && !style.several && cells > 0 && cells <= kMostCells)
      style.cells = static_cast<int>(cells);
  }
  // Comes after the cells and lines are set, because the sample has to be laid out in the same
  // manner as the real text.
  const Point shift = shiftOfStored(doc, widget, style, size);
  // Scrolling to the right moves the text left, and scrolling down moves it up, hence one sign
  // changes and the other doesn't: a shift of (1.5, -0.5) becomes a scroll of (-1.5, -0.5).
  style.scroll = {-shift.x, shift.y};
  style.wider = std::max(-2 * shift.x, 0.0);  // what goes nearer to one edge does so at both
  return style;
}

// A password gives one star for each unit of the string, so positions in the hidden text and in
// the shown one agree and the caret can be placed by either.
istr shownText(const DKDict* widget, istrview text) {
  const bool secret = dkAcroFormGetKind(widget) == DKFieldKind::Text && (dkFieldGetFlags(widget) & DK_FIELD_PASSWORD);
  return secret ? istr(text.size(), u'*') : istr(text);
}

void addText(DKDoc* doc, const DKDict* widget, double border, Point size, const Point* scroll, DKLookContent& look) {
  DKBoxText style = typedStyleOf(doc, widget, border, size);
  istr text = dkAcroFormGetValue(widget);
  // A given scroll, even (0,0), means that the field is being edited: the value appears as typed,
  // and the scroll is added to the shift of the stored look. Without one the value is formatted.
  if (scroll) {
    style.scroll.x += scroll->x;
    style.scroll.y += scroll->y;
  } else {
    text = dkFieldFormatValue(widget, text);
  }
  // Dividers are drawn only if the frame has a colour, as they use its line settings. A field 100
  // wide with 4 cells gets them at 25, 50 and 75.
  if (style.cells && colourOf(widget, DKN.BC)) {
    for (int i = 1; i < style.cells; ++i) {
      look.Add({size.x * i / style.cells, 0}, "m");
      look.Add({size.x * i / style.cells, size.y}, "l");
    }
    look.content += "S\n";
  }
  dkBoxTextAdd(doc, shownText(widget, text), style, {size.y, 0, 0, size.x}, look);
}

double listSizeOf(const DKBoxText& style) {
  // Sizes up to 1, among them the 0 that stands for an automatic size, give way to the default.
  return style.style.size > 1 ? std::min(style.style.size, 1000.0) : kListSize;
}

// From the row that the list was scrolled to, so that a chosen one is seen.
DKFieldRows rowsOf(DKDoc* doc, const DKDict* widget, double border, Point size, const Point* scroll) {
  const std::uint32_t count = dkArrayGetCount(dkFieldGetInherited(widget, DKN.Opt).asArray());
  DKFieldRows rows;
  rows.count = static_cast<int>(std::min<std::uint32_t>(count, 1 << 30));
  // An empty list leaves with the default height of 1, so that a caller may divide by it.
  if (rows.count == 0) return rows;
  rows.height = listSizeOf(styleOf(doc, widget, 0)) + kRowGap;
  // Counts whole rows, but at least one: a field 60 high with a border of 1 and rows of 12 has
  // room for 4.83 and so sees 4.
  rows.seen = static_cast<int>(std::clamp((size.y - 2 * border) / rows.height, 1.0, static_cast<double>(rows.count)));
  const int last = rows.count - rows.seen;
  if (scroll) {
    // Scrolling snaps to whole rows, at most to the one that puts the last item at the bottom: 30
    // points with rows of 12 are 2.5 rows and give row 3.
    rows.first = static_cast<int>(std::clamp(std::round(scroll->y / rows.height), 0.0, static_cast<double>(last)));
    return rows;
  }
  const std::vector<int> chosen = dkAcroFormGetSelectedIndexes(widget);
  rows.first = static_cast<int>(std::clamp<std::int64_t>(dkFieldGetInherited(widget, kTI).asInt(), 0, last));
  // The stored first row is kept while the first chosen item is in sight. Otherwise that item
  // moves to the top, or as near as the end of the list allows: of 20 rows with 4 seen, choosing
  // 18 starts the list at 16.
  if (!chosen.empty() && (chosen[0] < rows.first || chosen[0] >= rows.first + rows.seen))
    rows.first = std::min(chosen[0], last);
  return rows;
}

void addList(DKDoc* doc, const DKDict* widget, double border, Point size, const Point* scroll, DKLookContent& look) {
  const DKFieldRows rows = rowsOf(doc, widget, border, size, scroll);
  if (rows.count == 0) return;
  const DKArray* options = dkFieldGetInherited(widget, DKN.Opt).asArray();
  const std::vector<int> chosen = dkAcroFormGetSelectedIndexes(widget);
  DKBoxText style = styleOf(doc, widget, 0);
  // The row height was worked out from this size, so the letters must use it too.
  style.style.size = listSizeOf(style);

  look.content += "q\n";
  // The clip keeps rows inside the frame; the loop below also draws a last row that fits only in
  // part.
  look.Add({border, border, size.x - 2 * border, size.y - 2 * border}, "re W n");
  double top = size.y - border;
  for (int i = rows.first; i < rows.count && top > border; ++i, top -= rows.height) {
    // The search needs the chosen indexes in ascending order. The bar is drawn before the text, or
    // it would cover it.
    if (std::ranges::binary_search(chosen, i)) {
      look.content += "0.62 0.75 0.86 rg\n";
      look.Add({border, top - rows.height, size.x - 2 * border, rows.height}, "re f");
    }
    const DKObj option = dkArrayGet(options, static_cast<std::size_t>(i));
    // An option is either a text or a pair of the exported value and the text to show; of a pair
    // the second entry is drawn.
    const DKObj text = option.asArray() ? dkArrayGet(option.array, option.array->count > 1 ? 1 : 0) : option;
    dkBoxTextAdd(doc, dkString2ichar(text.asString()), style, {top, border, top - rows.height, size.x - border}, look);
  }
  look.content += "Q\n";
}

// ---- Check boxes and radio buttons

void addCircle(DKLookContent& look, Point c, double r) {
  look.AddEllipse({c.y + r, c.x - r, c.y - r, c.x + r});
}

// The plain look for widgets that name neither colours nor a mark: a circle with a dot, or a box
// with a cross.
void addBox(bool on, bool radio, Point size, DKLookContent& look) {
  if (radio) {
    const Point middle{size.x / 2, size.y / 2};
    const double r = std::min(size.x, size.y) * 0.45;
    look.content += "0 G 1 g 2 w\n";
    addCircle(look, middle, r);
    look.content += "B\n0 g\n";
    if (on) addCircle(look, middle, r / 2), look.content += "f\n";
    return;
  }
  look.content += "0 G 0 w\n";
  look.Add({0, 0, size.x, size.y}, "re S");
  if (!on) return;
  const double x = size.x / 10, y = size.y / 10;
  look.content += "1 w\n";
  look.Add({x, size.y - y}, "m");
  look.Add({size.x - x, y}, "l S");
  look.Add({x, y}, "m");
  look.Add({size.x - x, size.y - y}, "l S");
}

// The marks of new ones. They are named by the letter that has this shape in the font of signs.
bool addMark(DKDoc* doc, char mark, Point size, DKLookContent& look) {
  const double side = std::min(size.x, size.y);
  const Point c{size.x / 2, size.y / 2};
  look.content += "0 g 0 G 1 w\n";
  // Corner 0 is at the top and the others follow clockwise. Odd corners take the inner radius,
  // which makes a star; with equal radii it is a regular polygon.
  const auto polygon = [&](int corners, double outer, double inner) {
    for (int i = 0; i < corners; ++i) {
      const double angle = 2 * M_PI * i / corners, r = i % 2 ? inner : outer;
      look.Add({c.x + r * std::sin(angle), c.y + r * std::cos(angle)}, i ? "l" : "m");
    }
    look.content += "h f\n";
  };
  // The tick is set as a letter of the sign font, the other marks are drawn as paths and need no
  // font.
  if (mark == '4') {
    DKFont* font = dkTextStyleFindFont(doc, {"ZaDb", 0, "0 g"});
    const double height = size.y * 0.87, width = 0.755, top = 0.69;  // of the sign, at the size 1
    look.content += "BT /" + look.NameFont(font, "ZaDb") + ' ';
    look.Add({height}, "Tf");
    // Td places the lower left of the sign, so half its width and height are taken from the
    // middle. In a field 20 high the size is 17.4, and the sign starts about 6.6 left of the
    // middle and 6 below it.
    look.Add({c.x - width * height / 2, c.y - top * height / 2}, "Td (4) Tj ET");
  } else if (mark == 'l') {
    addCircle(look, c, side / 4);
    look.content += "f\n";
  } else if (mark == 'n') {
    look.Add({c.x - side / 3, c.y - side / 3, side * 2 / 3, side * 2 / 3}, "re f");
  } else if (mark == 'u') {
    polygon(4, side / 3, side / 3);
  } else if (mark == 'H') {
    // Ten corners on alternating radii give five points: for a side of 20 the radii are 7.5 and 3.
    polygon(10, side * 3 / 8, side * 3 / 20);
  } else if (mark == '8') {
    for (const double up : {-side / 2, side / 2}) {
      look.Add({c.x - side / 2, c.y - up}, "m");
      look.Add({c.x + side / 2, c.y + up}, "l S");
    }
  } else {
    return false;
  }
  return true;
}

// A button's frame, darker while it is pressed.
void addButtonFrame(const DKDict* widget, bool round, bool pressed, Point size, DKLookContent& look) {
  Colour fill = colourOf(widget, DKN.BG), line = colourOf(widget, DKN.BC);
  if (!fill)
    fill = {{pressed ? 0.76 : 1.0}, 1};
  else if (pressed && fill.count < 4)
    std::ranges::for_each(fill.values, [](double& value) { value /= 2; });
  if (!line) line = {{0.0}, 1};
  const double side = std::min(size.x, size.y);
  const double border = std::clamp(dkAnnotGetBorderStyleWidth(widget), 0.0, side / 4);
  // Half the border keeps the line inside the area. A border of 0 still draws the thinnest line,
  // half a point from the edge.
  const double inset = border > 0 ? border / 2 : 0.5;
  const Point c{size.x / 2, size.y / 2};
  setColour(look, fill, false);
  setColour(look, line, true);
  look.Add({border}, "w");
  if (round) {
    addCircle(look, c, side / 2);
    look.content += "f\n";
    addCircle(look, c, side / 2 - inset);
    look.content += "S\n";
  } else {
    look.Add({0, 0, size.x, size.y}, "re f");
    look.Add({inset, inset, size.x - 2 * inset, size.y - 2 * inset}, "re S");
  }
}

// A state of a check box or radio button. Where the field says how it looks, other programs draw it so, too.
void addState(DKDoc* doc, const DKDict* widget, bool on, Point size, DKLookContent& look) {
  const bool radio = dkAcroFormGetKind(widget) == DKFieldKind::Radio;
  const DKDict* own = dkDictGetDict(widget, DKN.MK);
  if (!dkDictFind(own, DKN.BG) && !dkDictFind(own, DKN.BC) && !dkDictFind(own, DKN.CA))
    return addBox(on, radio, size, look);
  const char usual = radio ? 'l' : '4';
  const std::string_view caption = dkDictGet(own, DKN.CA).asString();
  const char mark = caption.empty() ? usual : caption[0];
  // Round only for a radio button with the dot as its mark; one with another mark gets a
  // rectangle, as a check box does.
  addButtonFrame(widget, radio && mark == 'l', false, size, look);
  // A caption with an unknown mark falls back to the usual one of its kind, which addMark knows,
  // so a field that is on never looks empty.
  if (on && !addMark(doc, mark, size, look)) addMark(doc, usual, size, look);
}

// What a push button says that has no look: nothing else than the field names, for many lie over something drawn.
void addButton(DKDoc* doc, const DKDict* widget, Point size, DKLookContent& look) {
  const DKDict* own = dkDictGetDict(widget, DKN.MK);
  // addFrame is used rather than addButtonFrame because the latter would fill in white and a black
  // line where the widget names no colours.
  if (dkDictFind(own, DKN.BG) || dkDictFind(own, DKN.BC)) addFrame(widget, size, look);
  istr caption = dkString2ichar(dkDictGet(own, DKN.CA).asString());
  if (caption.empty()) caption = utf8toistr(dkFieldGetWebAddress(widget));
  if (caption.empty()) return;
  DKBoxText style = styleOf(doc, widget, dkAnnotGetBorderStyleWidth(widget));
  style.align = 1;
  dkBoxTextAdd(doc, caption, style, {size.y, 0, 0, size.x}, look);
}

// ---- Storing

Point sizeOf(const Rect& place, int turn) {
  // A quarter turn to either side swaps the sides: a place 100 wide and 20 high is read as 20 x
  // 100.
  return turn % 2 ? Point{place.height(), place.width()} : Point{place.width(), place.height()};
}

/// A field where it lies on its page.
struct Placed {
  Point size;  ///< as one reads it
  // Leads from the upright field, with its origin at the lower left corner, to the page.
  DKMatrix toPage;
  double border = 0;  ///< that its frame takes on each side
};
std::optional<Placed> placeOf(const DKDict* widget) {
  Rect place;
  // Written as a negated comparison so that a size that is no number is turned away too.
  if (!dkAnnotGetRect(widget, place) || !(place.width() > 0) || !(place.height() > 0)) return {};
  const int turn = dkFieldGetTurn(widget);
  const Point size = sizeOf(place, turn);
  // The frame is drawn into content that is thrown away; only the width it reports is wanted.
  DKLookContent unused;
  return Placed{size, dkMatrixConcat(dkBoxTurn(size, turn), dkMatrixTranslation(place.left, place.bottom)),
                addFrame(widget, size, unused)};
}

// The least scrolling from `scroll` that brings `from` to `to` into what is seen; none where everything is.
double scrollTo(double scroll, double from, double to, double room, double whole) {
  // What is seen must begin at or before `from` and end at or after `to`. If the piece is larger
  // than the room, its beginning wins. From 0, a piece from 110 to 111 in a room of 100 needs a
  // scroll of 11; the next line then keeps it within the whole.
  scroll = std::clamp(scroll, std::min(to - room, from), from);
  return std::clamp(scroll, 0.0, std::max(whole - room, 0.0));
}

DKRef storeForm(DKDoc* doc, const DKLookContent& look, Point size, int turn) {
  DKDict* fonts = dkDictCreate(doc, doc->pool);
  for (const auto& [name, font] : look.fonts) {
    DKDict* dict = font->dict();
    // A font that is already an object of the file is referred to again; one without a reference
    // is added first.
    dkDictPut(fonts, dkNameCreate(name), DKObj::Ref(dict->ref ? dict->ref : dkDocAddObj(doc, DKObj(dict))));
  }
  DKDict* resources = dkDictCreate(doc, doc->pool);
  if (!look.fonts.empty()) dkDictPut(resources, DKN.Font, DKObj(fonts));
  // The box stays upright and the matrix does the turning, so the content is the same for every
  // turn.
  return dkDocAddObj(doc, DKObj(dkFormCreate(doc, {size.y, 0, 0, size.x}, turn ? dkBoxTurn(size, turn) : DKMatrix(),
                                             DKObj(resources), look.content, look.content.size() > kWorthPacking)));
}

}  // namespace

std::string dkFieldGetWebAddress(const DKDict* widget) {
  const std::string tip = istrtoUTF8(dkString2ichar(dkDictGet(widget, dkNameCreate("TU")).asString()));
  const bool whole = tip.starts_with("http://") || tip.starts_with("https://");
  return dkAcroFormGetKind(widget) == DKFieldKind::Button && (whole || vnkIsWebAddress(tip)) ? tip : std::string();
}

int dkFieldGetTurn(const DKDict* widget) {
  const std::int64_t degrees = dkDictGetInt(dkDictGetDict(widget, DKN.MK), DKN.R);
  // Adding 4 after the remainder brings negative angles into 0 to 3: -90 gives -1 and then 3, 450
  // gives 5 and then 1.
  return static_cast<int>((degrees / 90 % 4 + 4) % 4);
}

DKLookContent dkFieldBuildLook(DKDoc* doc, const DKDict* widget, double width, double height, const Point* scroll) {
  DKLookContent look;
  const Point size{width, height};
  const DKFieldKind kind = dkAcroFormGetKind(widget);
  if (dkFieldIsBox(kind)) addState(doc, widget, dkAcroFormIsOn(doc, widget), size, look);
  if (kind == DKFieldKind::Button) addButton(doc, widget, size, look);
  // Check boxes, radio buttons and push buttons are complete here; only texts and lists go on to a
  // frame and marked content.
  if (kind != DKFieldKind::Text && kind != DKFieldKind::Combo && kind != DKFieldKind::List) return look;
  const double border = addFrame(widget, size, look);
  look.content += "/Tx BMC\n";  // what programs replace that fill in the form
  const std::size_t begin = look.content.size();
  if (kind == DKFieldKind::List)
    addList(doc, widget, border, size, scroll, look);
  else
    addText(doc, widget, border, size, scroll, look);
  // `begin` equals the length of the marker only if the frame drew nothing. If no text or row
  // followed either, the look is returned empty instead of as a bare marker.
  if (begin == look.content.size() && begin == std::string_view("/Tx BMC\n").size()) return {};
  look.content += "EMC\n";
  return look;
}

DKFieldText dkFieldLayText(DKDoc* doc, const DKDict* widget, istrview text, std::size_t caret, Point scroll) {
  const std::optional<Placed> place = placeOf(widget);
  if (!place) return {};
  const Point size = place->size;
  // The style comes from the widget and its stored look, while the text is the one being typed,
  // which need not be stored yet.
  const DKBoxText style = typedStyleOf(doc, widget, place->border, size);
  DKFieldText laid{dkBoxTextGetPlaces(doc, shownText(widget, text), style, {size.y, 0, 0, size.x}), {}};
  if (laid.places.empty()) return laid;
  // The cells of a comb all fit into the field, so its scroll stays 0.
  if (!style.cells) {
    // Finds the first place at or after the caret, which needs places in ascending order; a caret
    // beyond the end uses the last one.
    const auto at = std::ranges::lower_bound(laid.places, caret, {}, &DKCaretPlace::at);
    const DKCaretPlace& seen = at == laid.places.end() ? laid.places.back() : *at;
    const double margin = std::max(2 * place->border, 2.0);
    double right = 0;
    for (const DKCaretPlace& each : laid.places) right = std::max(right, each.foot.x);
    // Measured from the margin, with one point more for the caret itself. In a field 100 wide with
    // a margin of 2, a caret at 120 that ends the longest line gives a scroll of 23 and is seen at
    // 97.
    laid.scroll.x =
        scrollTo(scroll.x, seen.foot.x - margin, seen.foot.x + 1 - margin, size.x - 2 * margin, right + 1 - margin);
    const double top = size.y - margin;
    // Heights are measured downwards from the top margin, so the head of the caret is where the
    // piece begins and its foot where it ends.
    if (style.several)
      laid.scroll.y = scrollTo(scroll.y, top - seen.head.y, top - seen.foot.y, size.y - 2 * margin,
                               top - laid.places.back().foot.y);
  }
  // The scroll is applied in the field's own directions before the turn, so it also holds for
  // fields that are turned on the page.
  const DKMatrix toPage = dkMatrixConcat(dkMatrixTranslation(-laid.scroll.x, laid.scroll.y), place->toPage);
  for (DKCaretPlace& each : laid.places) {
    each.foot = dkPointTransform(each.foot, toPage);
    each.head = dkPointTransform(each.head, toPage);
  }
  return laid;
}

DKFieldRows dkFieldGetRows(DKDoc* doc, const DKDict* widget, const Point* scroll) {
  const std::optional<Placed> place = placeOf(widget);
  return place ? rowsOf(doc, widget, place->border, place->size, scroll) : DKFieldRows();
}

int dkFieldGetItemAt(DKDoc* doc, const DKDict* widget, Point point, const Point* scroll) {
  const std::optional<Placed> place = placeOf(widget);
  DKMatrix toField;
  // The inverse takes the point back into the upright field, where rows can be counted from the
  // top whatever the turn.
  if (!place || !calcInverseMatrix(toField, place->toPage)) return -1;
  const DKFieldRows rows = rowsOf(doc, widget, place->border, place->size, scroll);
  const double down = place->size.y - place->border - dkPointTransform(point, toField).y;
  // With the first row 3, rows of 12 and a point 30 below the frame, floor(2.5) is 2 and the item
  // is 5.
  const double row = rows.first + std::floor(down / rows.height);
  // The comparison is made before the conversion, so a point far below can't overflow an int.
  return down >= 0 && row < rows.count ? static_cast<int>(row) : -1;
}

// From there on other programs draw the list, too.
static void storeFirstRow(DKDoc* doc, DKDict* widget) {
  const int first = dkFieldGetRows(doc, widget).first;
  // Leaves the file untouched if the stored row is already the one shown.
  if (dkFieldGetInherited(widget, kTI).asInt() == first) return;
  // A widget with a TI of its own hides that of its field, so the value has to go where it is read
  // from.
  dkDictPut(dkDictFind(widget, kTI) ? widget : dkFieldGetDict(widget), kTI, DKObj(first));
}

int dkAcroFormUpdateAppearanceStream(DKDoc* doc, DKDict* widget) {
  Rect place;
  if (!dkAnnotGetRect(widget, place) || !(place.width() > 0) || !(place.height() > 0)) return 0;  // it shows nothing
  const int turn = dkFieldGetTurn(widget);
  const Point size = sizeOf(place, turn);
  const DKFieldKind kind = dkAcroFormGetKind(widget);
  DKDict* appearances = dkDictCreate(doc, doc->pool);
  const DKSettingsScope settings;
  dkSettings().assignObjectIds = false;  // nobody looks for these
  if (kind == DKFieldKind::Text || kind == DKFieldKind::Combo || kind == DKFieldKind::List) {
    // Must run before AP is replaced at the end: typedStyleOf reads the old look to keep the text
    // in its place.
    const DKLookContent look = dkFieldBuildLook(doc, widget, size.x, size.y);
    dkDictPut(appearances, DKN.N, DKObj::Ref(storeForm(doc, look, size, turn)));
    if (kind == DKFieldKind::List) storeFirstRow(doc, widget);
  } else if (dkFieldIsBox(kind)) {
    const DKName name = dkAcroFormGetOnState(doc, widget);
    DKDict* states = dkDictCreate(doc, doc->pool);
    // Both states are stored under N by their names, so switching the field later needs no new
    // drawing.
    for (const bool on : {false, true}) {
      DKLookContent look;
      addState(doc, widget, on, size, look);
      dkDictPut(states, on ? name : kOff, DKObj::Ref(storeForm(doc, look, size, turn)));
    }
    dkDictPut(appearances, DKN.N, DKObj(states));
  } else if (kind == DKFieldKind::Button && !dkDictFind(dkDictGetDict(widget, DKN.MK), DKN.I)) {
    DKLookContent look;
    addButtonFrame(widget, false, false, size, look);
    DKBoxText style = styleOf(doc, widget, dkAnnotGetBorderStyleWidth(widget));
    style.align = 1;
    const istr caption = dkString2ichar(dkDictGet(dkDictGetDict(widget, DKN.MK), DKN.CA).asString());
    dkBoxTextAdd(doc, caption, style, {size.y, 0, 0, size.x}, look);
    dkDictPut(appearances, DKN.N, DKObj::Ref(storeForm(doc, look, size, turn)));
  } else {
    return 0;
  }
  // Replaces the whole dictionary, so looks for the pressed or hovered state that the old one held
  // go with it.
  dkDictPut(widget, DKN.AP, DKObj(appearances));
  return 0;
}

// Differs from dkAcroFormUpdateAppearanceStream for push buttons only: they get just the frame and
// caption that they name, with no default white face or black line over what lies beneath.
int dkFieldStoreSeenLook(DKDoc* doc, DKDict* widget) {
  if (dkAcroFormGetKind(widget) != DKFieldKind::Button) return dkAcroFormUpdateAppearanceStream(doc, widget);
  const DKDict* own = dkDictGetDict(widget, DKN.MK);
  const std::optional<Placed> place = placeOf(widget);
  if (!place || (!dkDictFind(own, DKN.BG) && !dkDictFind(own, DKN.BC) && !dkDictFind(own, DKN.CA))) return 0;
  const DKSettingsScope settings;
  dkSettings().assignObjectIds = false;
  DKDict* appearances = dkDictCreate(doc, doc->pool);
  const DKLookContent look = dkFieldBuildLook(doc, widget, place->size.x, place->size.y);
  dkDictPut(appearances, DKN.N, DKObj::Ref(storeForm(doc, look, place->size, dkFieldGetTurn(widget))));
  dkDictPut(widget, DKN.AP, DKObj(appearances));
  return 0;
}

// Makes four forms: off and on for the normal look (N), and the same two, darker, for the pressed
// one (D).
int dkCheckBoxCreateAppearance(DKDoc* doc, DKDict* widget, DKName onState) {
  Rect place;
  if (!dkAnnotGetRect(widget, place)) return vnkErrorSet(VNK_MISSING_KEY, "The field has no place");
  const bool radio = dkAcroFormGetKind(widget) == DKFieldKind::Radio;
  const std::string_view caption = dkDictGet(dkDictGetDict(widget, DKN.MK), DKN.CA).asString();
  const char mark = caption.empty() ? (radio ? 'l' : '4') : caption[0];
  const int turn = dkFieldGetTurn(widget);
  const Point size = sizeOf(place, turn);
  const DKSettingsScope settings;
  dkSettings().assignObjectIds = false;
  DKDict* appearances = dkDictCreate(doc, doc->pool);
  for (const bool pressed : {false, true}) {
    DKDict* states = dkDictCreate(doc, doc->pool);
    for (const bool on : {false, true}) {
      DKLookContent look;
      addButtonFrame(widget, radio && mark == 'l', pressed, size, look);
      // An unknown mark is an error here and not replaced by the usual one. AP is put in only
      // after the loops, so the widget then keeps the look it had.
      if (on && !addMark(doc, mark, size, look))
        return vnkErrorSet(VNK_TYPE_CHECK, "Unknown check type for dkCheckBoxAddShapeStream");
      dkDictPut(states, on ? onState : kOff, DKObj::Ref(storeForm(doc, look, size, turn)));
    }
    dkDictPut(appearances, pressed ? DKN.D : DKN.N, DKObj(states));
  }
  dkDictPut(widget, DKN.AP, DKObj(appearances));
  return 0;
}
