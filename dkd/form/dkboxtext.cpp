// A text becomes letters, each with its font, code and width; letters become lines; lines become content. Widths are
// those of the size 1 until a line is written.
#include "dkd/form/dkboxtext.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <map>

#include "dkd/content/dkcolour.h"
#include "dkd/document/dkdoc.h"
#include "dkd/file/dkscan.h"
#include "dkd/file/dkserialiser.h"
#include "dkd/font/dkfontcodes.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/font/dkknownfonts.h"
#include "dkd/object/dknames.h"
#include "global/icharorder.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"
#include "global/vnknumbers.h"

namespace {

constexpr double kSmallest = 4, kLargest = 1000;      // points
constexpr double kSizeOfLines = 10, kSizeStep = 0.5;  // where several lines leave the size open
constexpr std::size_t kMostLetters = 100'000;         // more than any page shows

// ---- Fonts

/// How high a line is, and how deep its letters reach below it, at the size 1. Most programs have it so, and texts that
/// they have set stay where they are when something is typed.
struct LineMetrics {
  double height, descent;
};

struct KnownFont {
  std::string_view shortName;
  std::string_view name;
  LineMetrics line;
};
constexpr KnownFont kKnownFonts[] = {
    {"Helv", "Helvetica", {1.156, 0.207}},
    {"HeBo", "Helvetica-Bold", {1.19, 0.207}},
    {"HeOb", "Helvetica-Oblique", {1.156, 0.207}},
    {"HeBO", "Helvetica-BoldOblique", {1.19, 0.207}},
    {"Cour", "Courier", {1.055, 0.157}},
    {"CoBo", "Courier-Bold", {1.051, 0.157}},
    {"CoOb", "Courier-Oblique", {1.055, 0.157}},
    {"CoBO", "Courier-BoldOblique", {1.051, 0.157}},
    {"TiRo", "Times-Roman", {1.116, 0.217}},
    {"TiBo", "Times-Bold", {1.153, 0.217}},
    {"TiIt", "Times-Italic", {1.1, 0.217}},
    {"TiBI", "Times-BoldItalic", {1.139, 0.217}},
    {"Symb", "Symbol", {1.303, 0.293}},
    {"ZaDb", "ZapfDingbats", {0.963, 0.143}},
};

struct BoxFonts {
  std::map<std::string_view, DKDict*> known;                   // by their names
  std::map<std::pair<const DKFont*, istr>, DKFont*> forWords;  // that the first one lacks letters for
};

DKFont* knownFont(DKDoc* doc, std::string_view name) {
  DKDict*& font = dkDocCache<BoxFonts>(doc).known[name];
  if (!font) {
    font = dkFontCreateStandard(doc, dkNameCreate(name));
    if (name != "Symbol" && name != "ZapfDingbats") dkDictPut(font, DKN.Encoding, DKObj(DKN.WinAnsiEncoding));
  }
  return dkDocGetFont(doc, DKObj(font));
}

// The box around all letters of the font says how high a line is.
LineMetrics lineOf(const DKFont* font) {
  const DKDict* dict = font->dict();
  const DKName name = dkDictGetName(dict, DKN.BaseFont);
  const DKDict* below = dkArrayGet(dkDictGetArray(dict, DKN.DescendantFonts), 0).asDict();
  const DKDict* descriptor = dkDictGetDict(below ? below : dict, DKN.FontDescriptor);
  for (const KnownFont& known : kKnownFonts) {
    if (!descriptor && name && name->view() == known.name) return known.line;
  }
  double box[4];
  const bool has = dkArrayGetReals(dkDictGetArray(descriptor, DKN.FontBBox), box, 4) == 4;
  const double height = has ? (box[3] - box[1]) / 1000 : 0;
  constexpr double kLowest = 0.8, kHighest = 1.5;  // others make room for letters that nobody types
  return {height >= kLowest && height <= kHighest ? height : font->ascent() - font->descent(), -font->descent()};
}

// ---- Letters

struct Letter {
  DKFont* font = nullptr;  ///< nullptr ends a line
  DKFontCode code{};
  double width = 0;
  bool blank = false;
  std::size_t at = 0;      ///< in the text
  std::uint8_t level = 0;  ///< see IstrShapes

  bool runsLeft() const { return level % 2 != 0; }
};
using Letters = std::vector<Letter>;

bool addLetter(DKFont* font, char32_t character, std::size_t place, Letters& letters) {
  const auto code = dkFontGetGlyphIndex(font, character);
  if (!code) return false;
  char bytes[4];
  for (int i = 0; i < code->length; ++i) bytes[i] = static_cast<char>(code->code >> 8 * (code->length - 1 - i));
  std::size_t at = 0;
  const double width = font->Next({bytes, static_cast<std::size_t>(code->length)}, at).width;
  letters.push_back({font, *code, width, character == U' ', place});
  return true;
}

// One font for the whole word looks even. Where none has all of its letters, each is set in what has it. `begin` is
// where the word stands in the text.
void addForeignWord(DKDoc* doc, DKFont* font, istrview word, std::size_t begin, Letters& letters) {
  const VNKErrorGuard guard;
  istr shown(word);
  std::erase(shown, u'\0');
  const auto [place, fresh] = dkDocCache<BoxFonts>(doc).forWords.try_emplace({font, shown});
  if (fresh) place->second = dkFontFindSubstituteForText(doc, font, shown);
  DKFont* whole = place->second;
  for (std::size_t at = 0; at < word.size();) {
    const std::size_t place = begin + at;
    const char32_t character = istrNext(word, at);
    if (!character) continue;  // part of the one beside it
    if ((whole && addLetter(whole, character, place, letters)) || addLetter(font, character, place, letters)) continue;
    if (DKFont* other = dkFontFindSubstitute(doc, font, character)) addLetter(other, character, place, letters);
  }
}

void addWord(DKDoc* doc, DKFont* font, istrview word, std::size_t begin, Letters& letters) {
  const std::size_t before = letters.size();
  for (std::size_t at = 0; at < word.size();) {
    const std::size_t place = begin + at;
    const char32_t character = istrNext(word, at);
    if (!character || addLetter(font, character, place, letters)) continue;
    letters.resize(before);
    addForeignWord(doc, font, word, begin, letters);
    return;
  }
}

// A line end is one, however it is written. Where there is one line only it is a blank.
Letters lettersOf(DKDoc* doc, DKFont* font, istrview text, bool several) {
  const IstrShapes shapes = istrToShapes(text);
  Letters letters;
  letters.reserve(text.size());
  for (std::size_t at = 0; at < text.size();) {
    const ichar c = text[at];
    const bool lineEnd = c == u'\r' || c == u'\n';
    if (lineEnd || vnkIsSpace(c)) {
      if (lineEnd && several)
        letters.push_back({nullptr, {}, 0, false, at});
      else
        addWord(doc, font, u" ", at, letters);
      at += c == u'\r' && at + 1 < text.size() && text[at + 1] == u'\n' ? 2 : 1;
      continue;
    }
    const std::size_t begin = at;
    while (at < text.size() && !vnkIsSpace(text[at]) && text[at] != u'\r' && text[at] != u'\n') ++at;
    if (c >= 0x20) addWord(doc, font, istrview(shapes.text).substr(begin, at - begin), begin, letters);
  }
  for (Letter& letter : letters) letter.level = shapes.levels[letter.at];
  return letters;
}

// ---- Lines

struct Line {
  const Letter *begin, *end;
  double width = 0;
};

double widthOf(const Letter* begin, const Letter* end) {
  double width = 0;
  for (; begin != end; ++begin) width += begin->width;
  return width;
}

// Long lines go on below at a blank, which goes with the break; a word that is longer than a line is cut.
std::vector<Line> linesOf(const Letters& letters, double room) {
  std::vector<Line> lines;
  const Letter *begin = letters.data(), *const end = begin + letters.size(), *blank = nullptr;
  double width = 0;
  const auto endLine = [&](const Letter* last, const Letter* next) {
    lines.push_back({begin, last, widthOf(begin, last)});
    begin = next;
    blank = nullptr;
  };
  for (const Letter* each = begin; each != end; ++each) {
    if (!each->font) {
      endLine(each, each + 1);
      width = 0;
      continue;
    }
    if (each->blank) blank = each;
    width += each->width;
    if (width <= room || each->blank || each == begin) continue;
    if (blank)
      endLine(blank, blank + 1);
    else
      endLine(each, each);
    width = widthOf(begin, each + 1);
  }
  endLine(end, end);
  return lines;
}

double longestWord(const Letters& letters) {
  double longest = 1, width = 0;
  for (const Letter& letter : letters) {
    width = letter.font && !letter.blank ? width + letter.width : 0;
    longest = std::max(longest, width);
  }
  return longest;
}

// From the order in which a line is read to that from left to right.
void putInOrder(Letter* begin, const Letter* end) {
  if (std::none_of<const Letter*>(begin, end, [](const Letter& each) { return each.runsLeft(); })) return;
  const Letters read(begin, const_cast<Letter*>(end));
  std::vector<std::uint8_t> levels;
  for (const Letter& letter : read) levels.push_back(letter.level);
  for (const std::int32_t each : istrOrderLine(levels)) *begin++ = read[static_cast<std::size_t>(each)];
}

/// Sizes that the style leaves open: the largest for the height of a line, or the usual one for several, and smaller
/// where letters would be cut.
double chooseSize(const Letters& letters, const DKBoxText& how, double pitch, const Rect& box, Point room) {
  if (how.several) {
    double size =
        how.largest > 0 ? std::min(std::max(room.x / longestWord(letters), kSmallest), how.largest) : kSizeOfLines;
    while (size > kSmallest && static_cast<double>(linesOf(letters, room.x / size).size()) * pitch * size > room.y)
      size -= kSizeStep;
    return size;
  }
  double size = std::round(box.height() * 0.8);
  if (!(size > 0)) size = 8;
  double width = 0;
  for (const Letter& letter : letters) width = how.cells ? std::max(width, letter.width) : width + letter.width;
  const double most = how.cells ? box.width() / how.cells : room.x;
  if (width * size > most) size = std::max(std::min(size, kSmallest), std::floor(most / width * 10) / 10);
  return size;
}

/// A text in its box: each line with the point where its first letter stands.
struct Layout {
  struct Row {
    Line line;
    Point begin;
  };
  Letters letters;
  double size = 0, ascent = 0, descent = 0;
  double cell = 0;  ///< its width; 0 where letters follow each other
  std::vector<Row> rows;

  double widthOf(const Letter& letter) const { return letter.width * size; }
  /// Where a letter begins that stands at this place of its line: in the middle of a cell, or behind those before it.
  double inCell(const Row& row, const Letter& letter) const {
    return row.begin.x + cell * static_cast<double>(&letter - row.line.begin) + (cell - widthOf(letter)) / 2;
  }
};

Layout layOut(DKDoc* doc, DKFont* font, istrview text, const DKBoxText& how, const Rect& box) {
  Layout layout;
  layout.letters = lettersOf(doc, font, text.substr(0, kMostLetters), how.several);
  const LineMetrics line = lineOf(font);
  const double margin = std::max(2 * how.border, how.margin);
  const Point room{std::max(box.width() - 2 * margin + how.wider, 1.0), std::max(box.height() - 2 * margin, 1.0)};
  const double size =
      how.style.size > 1 ? std::min(how.style.size, kLargest) : chooseSize(layout.letters, how, line.height, box, room);
  layout.size = size;
  layout.ascent = (line.height - line.descent) * size;
  layout.descent = -line.descent * size;
  if (!how.several && how.cells > 0) layout.cell = box.width() / how.cells;
  // In a box that is lower than a line it stands in the middle too.
  const bool fromTop = how.several && box.height() - 2 * margin >= line.height * size;
  const double first = how.high ? layout.ascent : line.height * size;
  double y = fromTop ? box.top - margin - first : (box.top + box.bottom - layout.ascent - layout.descent) / 2;
  const std::vector<Line> lines = linesOf(layout.letters, how.several ? room.x / size : HUGE_VAL);
  if (how.several && how.low)
    y = box.bottom + margin - layout.descent + static_cast<double>(lines.size() - 1) * line.height * size;
  y += how.scroll.y;
  for (const Line& each : lines) {
    putInOrder(layout.letters.data() + (each.begin - layout.letters.data()), each.end);
    const double free = std::max(room.x - each.width * size, 0.0);  // of a long line the beginning is shown
    const double indent = how.align == 1 ? free / 2 : how.align == 2 ? free : 0;
    layout.rows.push_back({each, {layout.cell ? box.left : box.left + margin + indent - how.scroll.x, y}});
    y -= line.height * size;
  }
  return layout;
}

// ---- Content

class Writer {
 public:
  Writer(DKFont* first, std::string_view name, double size, DKLookContent& look)
      : first_(first), name_(name), size_(size), look_(look) {}

  void Show(const Letter* begin, const Letter* end, double x, double y) {
    if (begin == end) return;
    look_.Add({1, 0, 0, 1, x, y}, "Tm");
    while (begin != end) {
      if (begin->font != font_) {
        font_ = begin->font;
        dkAppendName(look_.content, dkNameCreate(look_.NameFont(font_, font_ == first_ ? name_ : "F")));
        look_.content += ' ';
        look_.Add({size_}, "Tf");
      }
      std::string bytes;
      for (; begin != end && begin->font == font_; ++begin) dkFontAppendCode(bytes, begin->code);
      dkAppendString(look_.content, bytes, font_->kind() == DKFont::Kind::Composite);
      look_.content += " Tj\n";
    }
  }

 private:
  DKFont* const first_;  // which has the name that the style gives it
  const std::string_view name_;
  const double size_;
  DKLookContent& look_;
  DKFont* font_ = nullptr;
};

}  // namespace

// ---- Default appearances

DKTextStyle dkTextStyleRead(std::string_view appearance) {
  DKTextStyle style;
  VNKChain pool;
  DKScanner scanner(appearance);
  scanner.SetTarget(nullptr, pool);
  std::vector<DKObj> operands;
  DKObj token;
  while (scanner.Value(token, false)) {
    if (token.type != DKType::Word) {
      operands.push_back(token);
      continue;
    }
    const std::string_view op = token.name->view();
    const std::size_t count = op == "g" ? 1 : op == "rg" ? 3 : op == "k" ? 4 : 0;
    if (op == "Tf" && operands.size() >= 2) {
      const DKName name = operands[operands.size() - 2].asName();
      style.font = name ? name->view() : std::string_view();
      style.size = operands.back().asReal();
    } else if (count && operands.size() >= count) {
      style.colour.clear();
      for (std::size_t i = operands.size() - count; i < operands.size(); ++i) {
        vnkAppendFixed(style.colour, std::clamp(operands[i].asReal(), 0.0, 1.0), 3);
        style.colour += ' ';
      }
      style.colour += op;
    }
    operands.clear();
  }
  return style;
}

std::string dkTextStyleWrite(const DKTextStyle& style) {
  std::string text;
  dkAppendName(text, dkNameCreate(style.font));
  text += ' ';
  vnkAppendFixed(text, style.size, 3);
  return text + " Tf " + style.colour;
}

DKRGB dkTextStyleGetColour(const DKTextStyle& style) {
  using Family = DKColourSpace::Family;
  const char *at = style.colour.data(), *const end = at + style.colour.size();
  double values[4];
  int count = 0;
  for (; count < 4; ++count, ++at) {
    const auto [next, error] = std::from_chars(at, end, values[count]);
    if (error != std::errc()) break;
    at = next;
  }
  const Family family = count == 1 ? Family::Gray : count == 3 ? Family::RGB : Family::CMYK;
  return count == 0 || count == 2 ? DKRGB() : dkColourDevice(family)->ToRGB(values);
}

void dkTextStyleSetColour(DKTextStyle& style, const DKRGB& colour) {
  style.colour.clear();
  for (const float part : {colour.r, colour.g, colour.b}) {
    vnkAppendFixed(style.colour, part, 3);
    style.colour += ' ';
  }
  style.colour += "rg";
}

DKFont* dkTextStyleFindFont(DKDoc* doc, const DKTextStyle& style, const DKDict* resources) {
  const DKName name = dkNameCreate(style.font);
  const DKDict* form = dkDictGetDict(dkDictGetDict(doc->catalog, DKN.AcroForm), DKN.DR);
  for (const DKDict* each : {resources, form}) {
    DKDict* found = dkDictGetDict(dkDictGetDict(each, DKN.Font), name);
    DKFont* font = found ? dkDocGetFont(doc, DKObj(found)) : nullptr;
    if (font && !font->vertical()) return font;
  }
  for (const KnownFont& known : kKnownFonts) {
    if (style.font == known.shortName || style.font == known.name) return knownFont(doc, known.name);
  }
  DKFont* font = style.font.empty() ? nullptr : dkDocGetFontByName(doc, style.font);
  return font && !font->vertical() ? font : knownFont(doc, "Helvetica");
}

// ---- Looks

void DKLookContent::Add(std::initializer_list<double> operands, std::string_view op) {
  for (const double operand : operands) {
    vnkAppendFixed(content, operand, 3);
    content += ' ';
  }
  content.append(op) += '\n';
}

void DKLookContent::AddEllipse(const Rect& box) {
  constexpr double kHandle = 0.5523;  // of the radius: where the handles of a quarter of a circle lie
  const double x = (box.left + box.right) / 2, y = (box.bottom + box.top) / 2;
  const double rx = box.width() / 2, ry = box.height() / 2, hx = rx * kHandle, hy = ry * kHandle;
  Add({x + rx, y}, "m");
  Add({x + rx, y + hy, x + hx, y + ry, x, y + ry}, "c");
  Add({x - hx, y + ry, x - rx, y + hy, x - rx, y}, "c");
  Add({x - rx, y - hy, x - hx, y - ry, x, y - ry}, "c");
  Add({x + hx, y - ry, x + rx, y - hy, x + rx, y}, "c h");
}

std::string DKLookContent::NameFont(DKFont* font, std::string_view wish) {
  const auto known = std::ranges::find(fonts, font, &Font::font);
  if (known != fonts.end()) return known->name;
  const std::string base(wish.empty() ? "F" : wish);
  std::string name = base;
  for (int i = 1; std::ranges::find(fonts, name, &Font::name) != fonts.end(); ++i) name = base + std::to_string(i);
  fonts.push_back({name, font});
  return name;
}

DKMatrix dkBoxTurn(Point size, int quadrants) {
  constexpr int kCos[] = {1, 0, -1, 0}, kSin[] = {0, 1, 0, -1};
  const double cos = kCos[quadrants], sin = kSin[quadrants];
  const double x = quadrants == 1 ? size.y : quadrants == 2 ? size.x : 0;
  const double y = quadrants == 2 ? size.y : quadrants == 3 ? size.x : 0;
  return {cos, sin, -sin, cos, x, y};
}

double dkBoxTextGetWidth(DKDoc* doc, istrview text, const DKBoxText& how) {
  const Letters letters = lettersOf(doc, how.font, text, false);
  return widthOf(letters.data(), letters.data() + letters.size()) * how.style.size;
}

double dkBoxTextAdd(DKDoc* doc, istrview text, const DKBoxText& how, const Rect& box, DKLookContent& look) {
  DKFont* font = how.font ? how.font : dkTextStyleFindFont(doc, how.style);
  if (!font || text.empty()) return how.style.size;
  const Layout layout = layOut(doc, font, text, how, box);
  look.content += "q\n";
  look.Add(
      {box.left + how.border, box.bottom + how.border, box.width() - 2 * how.border, box.height() - 2 * how.border},
      "re W n");
  look.content += "BT\n" + how.style.colour + '\n';
  Writer writer(font, how.style.font, layout.size, look);
  for (const Layout::Row& row : layout.rows) {
    const auto& [line, begin] = row;
    if (begin.y + layout.descent > box.top) continue;
    if (begin.y + layout.ascent < box.bottom && &row != layout.rows.data()) break;
    if (!layout.cell) writer.Show(line.begin, line.end, begin.x, begin.y);
    for (const Letter* each = line.begin; layout.cell && each != line.end; ++each)
      writer.Show(each, each + 1, layout.inCell(row, *each), begin.y);
  }
  look.content += "ET\nQ\n";
  return layout.size;
}

// A break takes the blank or line end before it: the caret stands before that at the end of the upper line.
std::vector<DKCaretPlace> dkBoxTextGetPlaces(DKDoc* doc, istrview text, const DKBoxText& how, const Rect& box) {
  std::vector<DKCaretPlace> places;
  DKFont* font = how.font ? how.font : dkTextStyleFindFont(doc, how.style);
  if (!font) return places;
  const Layout layout = layOut(doc, font, text, how, box);
  for (std::size_t i = 0; i < layout.rows.size(); ++i) {
    const auto& [line, begin] = layout.rows[i];
    const auto add = [&, y = begin.y](std::size_t at, double x) {
      places.push_back({at, static_cast<int>(i), {x, y + layout.descent}, {x, y + layout.ascent}});
    };
    const auto row = static_cast<std::ptrdiff_t>(places.size());
    double x = begin.x, end = begin.x;  // where the line ends for those who read it
    std::size_t last = 0;
    for (const Letter* each = line.begin; each != line.end; ++each) {
      const double left = layout.cell ? layout.inCell(layout.rows[i], *each) : x;
      const double right = left + layout.widthOf(*each);
      x += layout.cell ? layout.cell : layout.widthOf(*each);
      add(each->at, each->runsLeft() ? right : left);
      if (each->at < last) continue;
      last = each->at;
      end = each->runsLeft() ? left : layout.cell ? std::min(x + layout.cell / 2, box.right - 1) : x;
    }
    std::sort(places.begin() + row, places.end(), [](const auto& a, const auto& b) { return a.at < b.at; });
    const Letter* next = i + 1 < layout.rows.size() ? layout.rows[i + 1].line.begin : nullptr;
    for (const Letter* each = line.end; next && each != next; ++each) add(each->at, end);
    if (!next) add(text.size(), end);
  }
  return places;
}
