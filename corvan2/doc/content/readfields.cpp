#include "corvan2/doc/content/readfields.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <memory>
#include <ranges>

#include "corvan2/doc/items/docfonts.h"
#include "corvan2/doc/items/paratext.h"
#include "corvan2/doc/items/tickboxes.h"
#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontnames.h"
#include "dkd/form/dkannot.h"
#include "dkd/form/dkannotdraw.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkfieldedit.h"
#include "dkd/form/dkfieldlook.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpagetext.h"
#include "dkd/visual/dkvisual.h"

namespace {

constexpr double kFarthest = 200;    // points from a field to the words that say what it is
constexpr double kNear = 30;         // from a box to its words
constexpr double kBetween = 20;      // from one to the next; where more is, there are words
constexpr double kOverlap = 3;       // by which they may meet
constexpr double kRightBefore = 10;  // from the words that ask for a field to that
constexpr double kMostHeight = 20;   // of a line beside a field; what is higher is a paragraph that it stands next to

constexpr istrview kOn = u"\u2612", kOff = u"\u2610";

struct Field {
  const DKDict* annot;
  istr text;
  int number = -1;  ///< into dkPageGetWidgets
  Rect box = {};    ///< of the shown page
  bool isBox = false;
  bool alone = false;  ///< it says something by itself
  double size = 0;     ///< of its letters
  DKTLAlign align = DKTLAlign::Left;
  DKTextStyle style = {};
};

bool isShown(const DKDict* widget) {
  return !(dkDictGetInt(widget, DKN.F) & (DK_ANNOT_HIDDEN | DK_ANNOT_NO_VIEW));
}

// Scripts may fill in fields without a value: people read what these show.
istr readLook(DKPage* page, const DKDict* widget) {
  const std::unique_ptr<DKPageContent> look = dkPageGetAppearance(page, widget);
  if (!look) return {};
  std::vector<const DKText*> texts;
  for (const DKVisual* each = look->root; each; each = dkVisGetNextInTree(each, look->root))
    if (each->kind == DKVisualKind::Text) texts.push_back(static_cast<const DKText*>(each));
  return dkTextsRead(texts).text;
}

istr shownText(DKPage* page, const DKDict* widget) {
  switch (dkAcroFormGetKind(widget)) {
    case DKFieldKind::CheckBox:
    case DKFieldKind::Radio:
      return istr(vnkFieldGetTick(page, widget));
    case DKFieldKind::Text:
      if (dkFieldGetFlags(widget) & DK_FIELD_PASSWORD) return {};
      return dkAcroFormGetValue(widget).empty() ? readLook(page, widget) : dkAcroFormGetValue(widget);
    case DKFieldKind::Combo:
    case DKFieldKind::List:
      return dkAcroFormGetValue(widget);
    default:
      return {};
  }
}

// All paragraphs of a page that stand there, also those in tables.
void findParas(std::vector<DItem>& items, int page, std::vector<DItem*>& found) {
  for (DItem& item : items) {
    if (item.page != page) continue;
    if (std::holds_alternative<ParaInfo>(item.what)) found.push_back(&item);
    if (auto* table = std::get_if<VNKTable>(&item.what))
      for (auto& row : table->rows)
        for (VNKTableCell& cell : row) findParas(cell.items, page, found);
  }
}

struct Cell {
  VNKTableCell* cell = nullptr;
  bool ruled = false;  ///< people see where it is
};
Cell findCell(const Rect& field, int page, std::vector<DItem>& items) {
  for (DItem& item : items) {
    auto* table = item.page == page ? std::get_if<VNKTable>(&item.what) : nullptr;
    if (!table || !rectHasPoint(item.box, rectCentre(field))) continue;
    for (auto& row : table->rows)
      for (VNKTableCell& cell : row)
        if (rectHasPoint(cell.box, rectCentre(field))) return {&cell, table->ruled};
  }
  return {};
}

// What other fields say.
bool isOfField(const DItem& item) {
  const auto* para = std::get_if<ParaInfo>(&item.what);
  return para && para->runs.size() == 1 && !para->runs[0].field.empty();
}

// Boxes of forms have what belongs into them in small letters at their upper edge.
const DItem* findAbove(const Field& field, int page, std::vector<DItem>& items) {
  constexpr double kAbove = 6;                   // points from the field to them
  constexpr double kFarthest = 20, kBefore = 3;  // from where it begins to where they do
  std::vector<DItem*> paras;
  findParas(items, page, paras);
  const DItem* found = nullptr;
  for (const DItem* item : paras)
    if (item->turn == 0 && !isOfField(*item) && item->box.left > field.box.left - kBefore &&
        item->box.left < std::min(field.box.left + kFarthest, field.box.right) &&
        item->box.bottom < field.box.top + kAbove && rectCentre(item->box).y > rectCentre(field.box).y &&
        (!found || item->box.left < found->box.left))
      found = item;
  return found;
}

// The words beside a field on its line; nullptr when there are none.
DItem* findBeside(const Field& field, int page, std::vector<DItem>& items) {
  DItem* found = nullptr;
  double least = kFarthest;
  // High fields have their words beside their first line.
  const double middle = std::max(rectCentre(field.box).y, field.box.top - kMostHeight / 2);
  std::vector<DItem*> paras;
  findParas(items, page, paras);
  for (DItem* item : paras) {
    const auto& para = std::get<ParaInfo>(item->what);
    if (para.runs.empty() || item->turn != 0 || item->box.height() > kMostHeight) continue;
    if (middle < item->box.bottom || middle > item->box.top) continue;
    const double distance = field.box.left - item->box.right;
    if (distance < -kOverlap || distance > least) continue;
    least = distance;
    found = item;
  }
  return found;
}

std::string_view kindOf(const Field& field) {
  if (field.alone) return {};
  switch (dkAcroFormGetKind(field.annot)) {
    case DKFieldKind::CheckBox:
    case DKFieldKind::Radio:
      return vnkFieldGetTickKind(field.annot);
    case DKFieldKind::Combo:
      return "COMBO";
    case DKFieldKind::List:
      return "LIST";
    default:
      return "TEXT";
  }
}

TextRun runOf(const Field& field, int style) {
  TextRun run{field.text, style};
  run.field = kindOf(field);
  return run;
}

int styleOf(const Field& field, VNKContent& content) {
  return vnkContentAddStyle(content, {.family = "Arial", .size = field.size});
}

// ---- Layouts

int laidStyleOf(DKDoc* doc, const Field& field, double size, VNKContent& content) {
  CharStyle style{.family = "Arial", .size = size, .colour = dkTextStyleGetColour(field.style)};
  const DKModifyLock lock(doc);  // a font that stands in is no change
  const DKDict* resources = dkFieldGetInherited(field.annot, DKN.DR).asDict();
  if (const DKFont* font = field.isBox ? nullptr : dkTextStyleFindFont(doc, field.style, resources)) {
    style.font = font->wish().name;
    style.family = vnkFontGetFamily(font, true);
    const DKFontStyle code = dkFontGetStyleCode(style.font);
    style.bold = dkFontStyleIsBold(code);
    style.italic = dkFontStyleIsItalic(code);
  }
  return vnkContentAddStyle(content, style);
}

// Where the letters of a field stand on the page.
std::vector<DKCaretPlace> placesOf(DKDoc* doc, const Field& field) {
  const DKModifyLock lock(doc);
  istr text = field.text;
  std::ranges::replace(text, u'\u2028', u'\n');
  if (field.alone) return dkAnnotGetCaretPlaces(field.annot, text, field.style);
  const DKFieldKind kind = dkAcroFormGetKind(field.annot);
  if (kind != DKFieldKind::Text && kind != DKFieldKind::Combo) return {};
  return dkFieldLayText(doc, field.annot, text, 0, {}).places;
}

// Adds the lines of a field, with the places of their words. In a comb each letter has a place of its own. Gives how
// many letters can be seen: nobody sees lines wholly below a field. Text boxes show all, though their programs may
// break lines elsewhere.
std::size_t layText(const Field& field, const std::vector<DKCaretPlace>& places, const DKMatrix& matrix, DItem& item,
                    istr& text) {
  constexpr double kDescent = 0.2, kHeight = 1.15;  // of a line, and its height, in sizes
  auto& para = std::get<ParaInfo>(item.what);
  const auto shown = [&matrix](Point point) { return dkPointTransform(point, matrix); };
  const bool comb = !field.alone && dkFieldGetFlags(field.annot) & DK_FIELD_COMB;
  const Point up{shown(places[0].head).x - shown(places[0].foot).x, shown(places[0].head).y - shown(places[0].foot).y};
  const double height = std::hypot(up.x, up.y);
  if (height <= 0) return 0;
  std::size_t seen = istr::npos;
  const Point along{up.y / height, -up.x / height};
  item.turn = std::round(radToDeg(std::atan2(along.y, along.x)));
  const double base = kDescent / kHeight;
  for (std::size_t i = 0; i + 1 < places.size(); ++i) {
    const DKCaretPlace &each = places[i], &next = places[i + 1];
    if (each.line != next.line || each.at >= field.text.size()) continue;
    const Point foot = shown(each.foot), end = shown(next.foot);
    if (i == 0 || places[i - 1].line != each.line) {
      const bool below = !para.lines.empty() && !field.alone && !rectHasPoint(field.box, shown(each.head));
      if (below) seen = std::min(seen, text.size());
      if (below && foot.y < 0) break;  // the end of the page
      if (!text.empty()) text += u'\u2028';
      para.lines.push_back({{foot.x + base * up.x, foot.y + base * up.y}, 0, height * (1 - base), -height * base, {}});
    }
    LinePlace& line = para.lines.back();
    const auto from = [&](Point point) {
      return (point.x - line.start.x) * along.x + (point.y - line.start.y) * along.y;
    };
    const ichar letter = field.text[each.at];
    const double left = from(foot), right = from(end);
    const bool joins = !line.words.empty() && line.words.back().end == text.size() && !comb;
    if (comb && !line.words.empty()) text += u'\t';
    const auto at = static_cast<std::uint32_t>(text.size());
    text += letter;
    if (letter == u' ') continue;
    if (!joins) line.words.push_back({at, at, left, left});
    line.words.back().end = at + 1;
    // The next one stands in the middle of its own cell.
    line.words.back().right = comb ? left + height / (2 * kHeight) : right;
    line.width = line.words.back().right;
  }
  return std::min(seen, text.size());
}

// A frame that is as large as the field.
void placeField(DKPage* page, const Field& field, int index, VNKContent& content) {
  if (field.text == kOff) return;                               // the picture of the page has the box
  constexpr double kMargin = 2, kBelow = 0.35, kHeight = 1.15;  // points; ems from the middle of a line to its baseline
  DItem item;
  item.page = index;
  item.box = field.box;
  rectGrow(item.box, -kMargin, 0);
  for (const DItem& each : content.items) item.frame = std::max(item.frame, each.frame + 1);
  item.what = ParaInfo();
  auto& para = std::get<ParaInfo>(item.what);
  double size = field.size;
  istr text;
  std::size_t seen = 0;
  if (const std::vector<DKCaretPlace> places = placesOf(page->doc, field); places.size() > 1) {
    seen = layText(field, places, dkPageGetMatrix(page), item, text);
    if (field.style.size <= 0 && !para.lines.empty()) size = (para.lines[0].ascent - para.lines[0].descent) / kHeight;
  }
  if (text.empty()) {
    text = field.text == kOn ? istr(u"\u2713") : field.text;
    seen = text.size();
    const bool low = field.box.height() < 2 * field.size;
    const double base = low ? rectCentre(field.box).y - kBelow * field.size : field.box.top - kMargin - field.size;
    const auto end = static_cast<std::uint32_t>(text.size());
    para.lines = {{{item.box.left, base}, item.box.width(), field.size, 0, {{0, end, 0, item.box.width()}}}};
  }
  para.props.align = field.align;
  para.props.keepLines = para.lines.size() > 1;
  para.runs = {{text.substr(0, seen), laidStyleOf(page->doc, field, size, content)}};
  para.runs[0].field = kindOf(field);
  if (seen < text.size()) {
    CharStyle unseen = content.styles[static_cast<std::size_t>(para.runs[0].style)];
    unseen.unseen = true;
    para.runs.push_back({text.substr(seen), vnkContentAddStyle(content, unseen)});
  }
  const auto behind = std::ranges::upper_bound(content.items, index, {}, [](const DItem& each) { return each.page; });
  content.items.insert(behind, std::move(item));
}

// ---- Flowing text

// Between what stands above it and below it in its cell, which may have several labels, or on its page.
void insertItem(DItem item, VNKTableCell* cell, std::vector<DItem>& items) {
  if (cell) {
    const auto isBelow = [middle = rectCentre(item.box).y](const DItem& each) { return each.box.top < middle; };
    cell->items.insert(std::ranges::find_if(cell->items, isBelow), std::move(item));
    return;
  }
  const auto [first, end] = std::ranges::equal_range(items, item.page, {}, &DItem::page);
  items.insert(std::find_if(first, end, [&](const DItem& each) { return each.box.top < item.box.top; }),
               std::move(item));
}

// Below words, and what other fields say there. False when these aren't among the items.
bool insertBelow(const DItem* words, DItem& item, std::vector<DItem>& items) {
  for (auto each = items.begin(); each != items.end(); ++each) {
    if (&*each == words) {
      const DKTLParaProps& props = std::get<ParaInfo>(words->what).props;
      auto& own = std::get<ParaInfo>(item.what).props;
      own.start = own.first = props.first;
      items.insert(std::find_if_not(std::next(each), items.end(), isOfField), std::move(item));
      return true;
    }
    if (auto* table = std::get_if<VNKTable>(&each->what))
      for (auto& row : table->rows)
        for (VNKTableCell& cell : row)
          if (insertBelow(words, item, cell.items)) return true;
  }
  return false;
}

// Its look is a picture to other programs, with its words for those who can't see it.
void addSignature(DKPage* page, const Field& field, int index, VNKContent& content) {
  DItem item;
  item.page = index;
  item.box = field.box;
  PictureInfo picture;
  picture.words = readLook(page, field.annot);
  item.what = std::move(picture);
  insertItem(std::move(item), findCell(field.box, index, content.items).cell, content.items);
}

// The column of a placed text begins at the box before its words, and what else stands in it keeps its place.
void widenColumn(std::vector<DItem>& items, const DItem& words, double more) {
  for (DItem& item : items) {
    auto* table = std::get_if<VNKTable>(&item.what);
    if (!table || !table->placed || !rectHasPoint(item.box, rectCentre(words.box))) continue;
    const auto hasWords = [&words](const VNKTableCell& cell) {
      return std::ranges::any_of(cell.items, [&words](const DItem& each) { return &each == &words; });
    };
    const std::size_t count = table->columns.size();
    const auto isWhole = [count](const auto& row) { return row.size() == count; };
    for (auto& row : table->rows) {
      const auto column = static_cast<std::size_t>(std::ranges::find_if(row, hasWords) - row.begin());
      if (column == 0 || column == row.size() || !std::ranges::all_of(table->rows, isWhole)) continue;
      if (table->columns[column - 1] < 2 * more) return;
      table->columns[column - 1] -= more;
      table->columns[column] += more;
      for (auto& other : table->rows)
        for (DItem& each : other[column].items)
          if (auto* para = std::get_if<ParaInfo>(&each.what);
              para && &each != &words && each.box.left > words.box.left - more / 2)
            para->props.start += more, para->props.first += more;
      return;
    }
  }
}

// Some programs write what was filled in onto the page as well.
bool isOnPage(const Field& field, int page, std::vector<DItem>& items) {
  std::vector<DItem*> paras;
  findParas(items, page, paras);
  return std::ranges::any_of(paras, [&field](const DItem* item) {
    if (isOfField(*item) || !rectHasPoint(field.box, rectCentre(item->box))) return false;
    istr text;
    for (const TextRun& run : std::get<ParaInfo>(item->what).runs) text += run.text;
    return text == field.text;
  });
}

// Others have a line to write on below the field.
bool hasLineToWriteOn(const Field& field, int page, std::vector<DItem>& items) {
  constexpr istrview kLine = u"____";
  std::vector<DItem*> paras;
  findParas(items, page, paras);
  return std::ranges::any_of(paras, [&field, kLine](const DItem* item) {
    if (isOfField(*item) || !rectHasPoint(item->box, rectCentre(field.box))) return false;
    const auto& para = std::get<ParaInfo>(item->what);
    return std::ranges::any_of(para.props.tabs.value_or(std::vector<DKTLTab>()),
                               [](const DKTLTab& tab) { return tab.leader == u'_'; }) ||
           std::ranges::any_of(para.runs, [kLine](const TextRun& run) { return run.text.find(kLine) != istr::npos; });
  });
}

// How long a line to write on may be in its cell, without breaking.
double widthIn(const VNKTableCell& cell, const Field& field) {
  constexpr double kSpare = 6, kShortest = 15;  // points
  const double behind = cell.box.right - std::max(field.box.left, cell.box.left) - kSpare;
  return std::min(field.box.width(), behind > kShortest ? behind : cell.box.width() - kSpare);
}

// The cell in the row of another one that has most of a field above or below it.
VNKTableCell* findWidest(const VNKTableCell& cell, const Field& field, std::vector<DItem>& items) {
  const auto common = [&field](const VNKTableCell& each) {
    return std::min(each.box.right, field.box.right) - std::max(each.box.left, field.box.left);
  };
  for (DItem& item : items)
    if (auto* table = std::get_if<VNKTable>(&item.what))
      for (auto& row : table->rows)
        if (!row.empty() && &cell >= row.data() && &cell < row.data() + row.size())
          return &*std::ranges::max_element(row, {}, common);
  return nullptr;
}

DItem itemOf(const Field& field, int page, VNKContent& content) {
  DItem item;
  item.page = page;
  item.box = field.box;
  ParaInfo para;
  para.runs = {runOf(field, styleOf(field, content))};
  para.props.align = field.align;
  item.what = std::move(para);
  return item;
}

// Spreadsheets have what was filled in where it stands, in a cell of its own.
void addToSheet(const Field& field, int page, VNKContent& content) {
  if (isOnPage(field, page, content.items)) return;
  VNKTableCell* cell = field.alone ? nullptr : findCell(field.box, page, content.items).cell;
  insertItem(itemOf(field, page, content), cell && cell->items.empty() ? cell : nullptr, content.items);
}

void addField(Field field, int page, VNKContent& content) {
  std::vector<DItem>& items = content.items;
  if (field.text.empty() ? hasLineToWriteOn(field, page, items) : isOnPage(field, page, items)) return;
  auto [cell, ruled] = field.alone ? Cell() : findCell(field.box, page, items);
  const bool own = cell && cell->items.empty();  // its label stands in another cell
  DItem* beside = field.alone || own ? nullptr : findBeside(field, page, items);
  const DItem* above = field.alone || own ? nullptr : findAbove(field, page, items);
  if (above && beside && !isOfField(*beside) && field.box.left - beside->box.right < kRightBefore) above = nullptr;
  // A label in a narrow column has no room for it.
  if (const DItem* label = above ? above : beside; label && !field.alone && !ruled) {
    VNKTableCell* narrow = findCell(label->box, page, items).cell;
    VNKTableCell* wide =
        narrow && narrow->box.width() < field.box.width() ? findWidest(*narrow, field, items) : nullptr;
    if (wide) cell = wide;
    if (wide && wide != narrow) above = beside = nullptr;
  }
  if (above) beside = nullptr;
  if (field.text.empty()) {
    if (ruled) return;
    const double width = cell ? widthIn(*cell, field) : field.box.width();
    const auto* words = beside ? &std::get<ParaInfo>(beside->what).runs.back() : nullptr;
    field.text =
        vnkGetLineToWriteOn(width, words ? content.styles[static_cast<std::size_t>(words->style)].size : field.size);
  }
  if (beside) {
    auto& para = std::get<ParaInfo>(beside->what);
    const int style = para.runs.back().style;
    para.runs.push_back({u" ", style});
    para.runs.push_back(runOf(field, style));
    return;
  }
  DItem item = itemOf(field, page, content);
  if (!above || !insertBelow(above, item, items)) insertItem(std::move(item), cell, items);
}

// The words right behind a box on its line, or behind the boxes before them; nullptr when there are none. `begins`:
// where texts begin that have boxes already.
DItem* findBehind(const Field& box, int page, const std::map<const DItem*, double>& begins, std::vector<DItem>& items) {
  DItem* found = nullptr;
  double least = kNear;
  std::vector<DItem*> paras;
  findParas(items, page, paras);
  for (DItem* item : paras) {
    const double middle = rectCentre(box.box).y;
    if (std::get<ParaInfo>(item->what).runs.empty() || item->turn != 0 || item->box.height() > kMostHeight ||
        middle < item->box.bottom || middle > item->box.top)
      continue;
    const auto begin = begins.find(item);
    const bool hasBoxes = begin != begins.end();
    const double distance = (hasBoxes ? begin->second : item->box.left) - box.box.right;
    if (distance < -kOverlap || distance > (hasBoxes ? std::min(least, kBetween) : least)) continue;
    least = distance;
    found = item;
  }
  return found;
}

// Those before words stand in their texts. Of others the head of their column says what they mean.
void addBoxes(const std::vector<Field>& fields, int page, VNKContent& content) {
  std::map<const DItem*, double> begins;
  std::vector<const Field*> alone;
  for (const Field& field : std::views::reverse(fields)) {  // each comes before those behind it
    if (!field.isBox) continue;
    DItem* words = findBehind(field, page, begins, content.items);
    if (!words) {
      alone.push_back(&field);
      continue;
    }
    auto& para = std::get<ParaInfo>(words->what);
    const int style = para.runs.front().style;
    para.runs.insert(para.runs.begin(), {runOf(field, style), {u" ", style}});
    const double more = begins.try_emplace(words, words->box.left).first->second - field.box.left;
    begins[words] = field.box.left;
    const double start = para.props.start - more;
    para.props.start = para.props.first = std::max(start, 0.0);
    if (start < 0) widenColumn(content.items, *words, -start);
  }
  for (const Field* field : std::views::reverse(alone)) {
    const auto [cell, ruled] = findCell(field->box, page, content.items);
    if (!cell || !ruled || !std::ranges::all_of(cell->items, isOfField)) continue;
    DItem item;
    item.page = page;
    item.box = field->box;
    ParaInfo para;
    para.runs = {runOf(*field, styleOf(*field, content))};
    item.what = std::move(para);
    cell->items.push_back(std::move(item));
  }
}

bool isSignature(const DKDict* annot) {
  return dkAcroFormGetKind(annot) == DKFieldKind::Signature;
}
bool isSigned(DKPage* page, const DKDict* widget) {
  const std::unique_ptr<DKPageContent> look = isSignature(widget) ? dkPageGetAppearance(page, widget) : nullptr;
  return look && look->root->first;
}

/// `empty`: also those that wait for a text, and signatures.
std::vector<Field> findFields(DKPage* page, bool empty = false) {
  constexpr double kLargest = 12, kOfHeight = 0.7;  // of letters that are as large as their field allows
  const DKMatrix matrix = dkPageGetMatrix(page);
  std::vector<Field> fields;
  const auto add = [&](Field field) {
    const DKDict* annot = field.annot;
    const DKFieldKind kind = dkAcroFormGetKind(annot);
    const bool waits =
        empty && !field.alone && (kind == DKFieldKind::Text || kind == DKFieldKind::Combo || isSigned(page, annot));
    if ((field.text.empty() && !waits) || !isShown(annot) || !dkAnnotGetRect(annot, field.box)) return;
    std::ranges::replace(field.text, u'\n', u'\u2028');
    std::ranges::replace(field.text, u'\r', u'\u2028');
    field.box = dkRectTransform(field.box, matrix);
    field.style =
        field.alone ? dkTextStyleRead(dkDictGet(annot, DKN.DA).asString()) : dkAcroFormGetTextStyle(page->doc, annot);
    field.size = field.style.size;
    if (field.size <= 0) field.size = std::min(kLargest, field.box.height() * kOfHeight);
    const std::int64_t quadding = dkFieldGetInherited(annot, DKN.Q).asInt();
    if (quadding == 1 || quadding == 2) field.align = quadding == 1 ? DKTLAlign::Centre : DKTLAlign::Right;
    fields.push_back(std::move(field));
  };
  int number = 0;
  for (const DKDict* widget : dkPageGetWidgets(page))
    add({.annot = widget,
         .text = shownText(page, widget),
         .number = number++,
         .isBox = dkFieldIsBox(dkAcroFormGetKind(widget))});
  for (int i = 0; i < dkPageGetAnnotCount(page); ++i) {
    const DKDict* annot = dkPageGetAnnot(page, i);
    if (annot && dkDictGetName(annot, DKN.Subtype) == DKN.FreeText)
      add({.annot = annot, .text = dkAnnotGetContents(annot), .alone = true});
  }
  return fields;
}

}  // namespace

std::set<const DKDict*> vnkPageFindFieldTexts(DKPage* page) {
  std::set<const DKDict*> annots;
  for (const Field& field : findFields(page)) annots.insert(field.annot);
  return annots;
}

void vnkPageReadFields(DKPage* page, int index, const VNKReadOptions& options,
                       const std::set<std::pair<int, int>>& written, VNKContent& content) {
  std::vector<Field> fields = findFields(page, !options.layout && !options.onlyTables);
  std::erase_if(fields, [&](const Field& each) { return written.contains({index, each.number}); });
  if (fields.empty()) return;
  if (content.styles.empty()) content.styles.push_back({.family = "Arial", .size = 10});
  // From left to right, so that several behind the same words keep their order.
  std::ranges::stable_sort(fields, {}, [](const Field& field) { return field.box.left; });
  if (!options.layout) {
    addBoxes(fields, index, content);
    std::erase_if(fields, &Field::isBox);
  }
  for (const Field& field : fields) {
    if (options.layout)
      placeField(page, field, index, content);
    else if (options.onlyTables)
      addToSheet(field, index, content);
    else if (isSignature(field.annot))
      addSignature(page, field, index, content);
    else
      addField(field, index, content);
  }
}
