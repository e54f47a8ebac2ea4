// What a field is can stand in it or in one of those above it in the tree of fields; what all have in common stands in
// the form itself. The default appearance, a few operators of content, names font, size and colour of a text.
#include "dkd/form/dkfieldlook.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "dkd/object/dknames.h"
#include "global/vnknumbers.h"

namespace {

constexpr int kDeepest = 32;
const DKName kT = dkNameCreate("T");

enum FieldFlag : std::int64_t {
  Multiline = 0x1000,
  Password = 0x2000,
  Radio = 0x8000,
  PushButton = 0x10000,
  Comb = 0x1000000
};

DKObj inherited(const DKDict* field, DKName key) {
  for (int depth = 0; field && depth < kDeepest; ++depth, field = dkDictGetDict(field, DKN.Parent)) {
    const DKObj value = dkDictGet(field, key);
    if (!value.isNull()) return value;
  }
  return {};
}

void add(std::string& content, std::initializer_list<double> numbers, std::string_view op) {
  for (const double number : numbers) {
    vnkAppendFixed(content, number, 3);
    content += ' ';
  }
  content.append(op) += '\n';
}

// A colour of the frame as operators; an empty text without one.
std::string colourOf(const DKDict* look, DKName key, bool stroke) {
  double values[4];
  const std::size_t count = dkArrayGetReals(dkDictGetArray(look, key), values, 4);
  if (count == 0 || count == 2) return {};
  std::string text;
  for (std::size_t i = 0; i < count; ++i) {
    vnkAppendFixed(text, std::clamp(values[i], 0.0, 1.0), 3);
    text += ' ';
  }
  static constexpr std::string_view kOps[2][5] = {{"", "g\n", "", "rg\n", "k\n"}, {"", "G\n", "", "RG\n", "K\n"}};
  return text.append(kOps[stroke][count]);
}

// ---- Texts

// What the user chose, as the list names it.
istr choiceText(const DKDict* widget) {
  const DKObj value = inherited(widget, DKN.V), options = inherited(widget, DKN.Opt);
  const auto shown = [&](const DKObj& chosen) {
    for (std::uint32_t i = 0; i < dkArrayGetCount(options.asArray()); ++i) {
      const DKArray* pair = dkArrayGet(options.array, i).asArray();
      if (pair && dkArrayGet(pair, 0).asString() == chosen.asString()) return dkArrayGet(pair, 1).asString();
    }
    return chosen.asString();
  };
  istr text = dkString2ichar(shown(value));
  for (std::uint32_t i = 0; i < dkArrayGetCount(value.asArray()); ++i)
    text += (i ? u"\n" : u"") + dkString2ichar(shown(dkArrayGet(value.array, i)));
  return text;
}

void addText(DKDoc* doc, const DKDict* widget, istr text, bool choice, double border, Point size, DKLookContent& look) {
  const std::int64_t flags = inherited(widget, DKN.Ff).asInt();
  const DKObj own = inherited(widget, DKN.DA);
  if (!choice && (flags & Password)) text.assign(text.size(), u'*');
  DKBoxText how;
  how.style =
      dkTextStyleRead((own.isNull() ? dkDictGet(dkDictGetDict(doc->catalog, DKN.AcroForm), DKN.DA) : own).asString());
  how.font = dkTextStyleFindFont(doc, how.style, inherited(widget, DKN.DR).asDict());
  how.align = inherited(widget, DKN.Q).asInt();
  how.several = choice ? text.find(u'\n') != istr::npos : flags & Multiline;
  how.border = border;
  const std::int64_t cells = inherited(widget, DKN.MaxLen).asInt();
  if (!choice && (flags & Comb) && !how.several && cells > 0 && cells <= 1000) how.cells = static_cast<int>(cells);
  dkBoxTextAdd(doc, text, how, {size.y, 0, 0, size.x}, look);
}

// ---- Buttons

void addCircle(std::string& content, Point c, double r) {
  const double k = r * 0.5523;
  add(content, {c.x + r, c.y}, "m");
  add(content, {c.x + r, c.y + k, c.x + k, c.y + r, c.x, c.y + r}, "c");
  add(content, {c.x - k, c.y + r, c.x - r, c.y + k, c.x - r, c.y}, "c");
  add(content, {c.x - r, c.y - k, c.x - k, c.y - r, c.x, c.y - r}, "c");
  add(content, {c.x + k, c.y - r, c.x + r, c.y - k, c.x + r, c.y}, "c h");
}

// The buttons that a radio button belongs to: those of its field, or the other fields of its name.
std::vector<const DKDict*> buttonsAround(DKDoc* doc, const DKDict* widget) {
  std::vector<const DKDict*> buttons;
  const DKArray* kids = dkDictGetArray(dkDictGetDict(widget, DKN.Parent), DKN.Kids);
  const DKArray* fields = dkDictGetArray(dkDictGetDict(doc->catalog, DKN.AcroForm), DKN.Fields);
  const std::string_view name = dkDictGet(widget, kT).asString();
  for (std::uint32_t i = 0; i < dkArrayGetCount(kids ? kids : fields); ++i) {
    const DKDict* each = dkArrayGet(kids ? kids : fields, i).asDict();
    if (each && (kids || dkDictGet(each, kT).asString() == name)) buttons.push_back(each);
  }
  return buttons;
}

// The button's own state counts. Without one the field's value names the state of the button that is on: by the name
// that its appearances have for it, or by the button's place among the others.
bool isOn(DKDoc* doc, const DKDict* widget) {
  static const DKName kOff = dkNameCreate("Off");
  if (const DKName state = dkDictGetName(widget, DKN.AS)) return state != kOff;
  const DKName value = inherited(widget, DKN.V).asName();
  if (!value || value == kOff) return false;
  const DKDict* states = dkDictGetDict(dkDictGetDict(widget, DKN.AP), DKN.N);
  for (std::uint32_t i = 0; states && i < states->count; ++i) {
    if (states->entries[i].key != kOff) return states->entries[i].key == value;
  }
  const std::vector<const DKDict*> buttons = buttonsAround(doc, widget);
  const auto place = std::find(buttons.begin(), buttons.end(), widget);
  return buttons.size() < 2 || (place != buttons.end() && value->view() == std::to_string(place - buttons.begin()));
}

void addBox(bool on, bool radio, Point size, std::string& content) {
  const Point middle{size.x / 2, size.y / 2};
  if (radio) {
    const double r = std::min(size.x, size.y) * 0.45;
    content += "0 G 1 g 2 w\n";
    addCircle(content, middle, r);
    content += "B\n0 g\n";
    if (on) addCircle(content, middle, r / 2), content += "f\n";
    return;
  }
  content += "0 G 0 w\n";
  add(content, {0, 0, size.x, size.y}, "re S");
  if (!on) return;
  const double x = size.x / 10, y = size.y / 10;
  content += "1 w\n";
  add(content, {x, size.y - y}, "m");
  add(content, {size.x - x, y}, "l S");
  add(content, {x, y}, "m");
  add(content, {size.x - x, size.y - y}, "l S");
}

}  // namespace

DKName dkFieldGetType(const DKDict* widget) {
  return inherited(widget, DKN.FT).asName();
}

DKLookContent dkFieldBuildLook(DKDoc* doc, const DKDict* widget, double width, double height) {
  DKLookContent look;
  const DKName type = dkFieldGetType(widget);
  const std::string_view kind = type ? type->view() : "";
  if (kind == "Btn") {
    const std::int64_t flags = inherited(widget, DKN.Ff).asInt();
    if (!(flags & PushButton)) addBox(isOn(doc, widget), flags & Radio, {width, height}, look.content);
    return look;
  }
  if (kind != "Tx" && kind != "Ch") return look;
  const DKDict* frame = dkDictGetDict(widget, DKN.MK);
  const std::string fill = colourOf(frame, DKN.BG, false), line = colourOf(frame, DKN.BC, true);
  const double border =
      line.empty() ? 0 : std::clamp(dkDictGetReal(dkDictGetDict(widget, DKN.BS), DKN.W, 1), 0.0, height / 4);
  if (!fill.empty()) add(look.content = fill, {0, 0, width, height}, "re f");
  if (!line.empty()) {
    add(look.content += line, {border}, "w");
    add(look.content, {border / 2, border / 2, width - border, height - border}, "re S");
  }
  const bool choice = kind == "Ch";
  const istr text = choice ? choiceText(widget) : dkString2ichar(inherited(widget, DKN.V).asString());
  if (!text.empty()) addText(doc, widget, text, choice, border, {width, height}, look);
  return look;
}
