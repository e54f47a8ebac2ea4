#include "corvan2/flow/treerow.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <vector>

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/rowbelow.h"
#include "corvan2/flow/rows/rowlook.h"
#include "corvan2/flow/rows/stripes.h"
#include "corvan2/flow/state/pagekinds.h"
#include "corvan2/flow/stories.h"
#include "corvan2/flow/tree/nodechange.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/tree/nodeslike.h"
#include "corvan2/page/tree/treelists.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dkfigures.h"
#include "dkd/layout/dklists.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpathgeom.h"
#include "dkd/visual/dkpathshape.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvistransform.h"
#include "global/vnkerror.h"

namespace {

constexpr double kBeside = 2;  // points between a text and the next column

DKMatrix findUpright(const DKMatrix& turn) {
  DKMatrix upright;
  calcInverseMatrix(upright, turn);
  return upright;
}

// Whether a text stands at a height, as far as the lines around its cell reach.
bool isLevel(const VNKNode& text, Point at) {
  const VNKNode* table = vnkNodeFindTable(text);
  const Rect box = table && rectHasPoint(table->box, at) ? table->table->FindCell(text.box) : text.box;
  return box.top > at.y && box.bottom < at.y;
}

/// `at`: in the space of the tree. In an empty cell the nearest text of its row.
const VNKNode* findText(const VNKPageTree& tree, Point at) {
  const VNKNode* found = nullptr;
  double nearest = HUGE_VAL;
  vnkNodeForEach(*tree.root, [&](const VNKNode& node) {
    if (node.kind != VNKNodeKind::Text) return;
    const bool here = rectHasPointTol(node.box, at, 1);
    const double away = here ? 0 : std::max({node.box.left - at.x, at.x - node.box.right, 0.0}) + 1;
    if (away < nearest && (here || isLevel(node, at))) found = &node, nearest = away;
  });
  return found;
}

const VNKNode* findTextAt(const VNKPageTree& tree, Point onPage) {
  return findText(tree, dkPointTransform(onPage, findUpright(tree.turn)));
}

// Whether rows are the cells of one column, beside others that reach over several of them: one more would part what
// stands below from its own row.
bool isOneColumn(const VNKNode& row) {
  const VNKNode* table = vnkNodeFindTable(row);
  if (!table) return false;
  const std::vector<const VNKNode*> rows = vnkRowGetList(row).rows;
  const Rect cell = table->table->FindCell(vnkNodeGetTexts(row).front()->box);
  if (rows.size() < 2 || rectHasPoint(cell, rectCentre(rows[1]->box))) return false;
  for (const VNKNode* up = row.up; up != table; up = up->up)
    if (up->kind == VNKNodeKind::Row &&
        std::ranges::count_if(up->kids, [](const auto& kid) { return kid->HasText(); }) > 1)
      return true;
  return false;
}

// Some of its cells may have grounds that part them from the others.
const VNKNode& findWholeRow(const VNKNode& row) {
  constexpr double kLevel = 0.35;  // ems
  const VNKNode& first = *vnkNodeGetTexts(row).front();
  const auto isBeside = [&first](const VNKNode* text) {
    return std::fabs(text->base - first.base) < kLevel * first.size;
  };
  const VNKNode* whole = &row;
  for (const VNKNode* up = row.up; up->up && std::ranges::all_of(vnkNodeGetTexts(*up), isBeside); up = up->up)
    if (up->up->kind == VNKNodeKind::Stack) whole = up;
  return *whole;
}

// `signs`: see vnkNodeFindRow.
const VNKNode* findRow(const VNKNode* text, bool signs = true) {
  if (!text) return nullptr;
  if (const VNKNode* ruled = vnkNodeFindRuledRow(*text)) return &findWholeRow(*ruled);
  const VNKNode* row = vnkNodeFindRow(*text, signs);
  return row && !isOneColumn(*row) ? &findWholeRow(*row) : nullptr;
}

// The same for what is said of a row below it.
const VNKNode* findRowAbove(const VNKNode& text) {
  if (text.up->kind != VNKNodeKind::Stack) return nullptr;
  const auto& kids = text.up->kids;
  std::size_t above = text.PlaceInUp();
  while (above > 0 && kids[above]->kind == VNKNodeKind::Text) --above;
  const VNKNode* row = kids[above]->HasText() ? findRow(vnkNodeGetTexts(*kids[above]).front()) : nullptr;
  return row && row->up == text.up && vnkRowGetEnd(*row).PlaceInUp() >= text.PlaceInUp() ? row : nullptr;
}

// The next one below a text or above it, which may be the first of a row that is just being filled in.
const VNKNode* findRowBeside(const VNKNode& text) {
  const VNKNode* own = &text;
  while (own->up && own->up->kind != VNKNodeKind::Stack) own = own->up;
  if (!own->up) return nullptr;
  const auto& kids = own->up->kids;
  for (const bool below : {true, false}) {
    std::size_t i = own->PlaceInUp();
    const auto goOn = [&] { return below ? ++i < kids.size() : i-- > 0; };
    bool more = goOn();
    while (more && !kids[i]->HasText()) more = goOn();
    if (const VNKNode* row = more ? findRow(vnkNodeGetTexts(*kids[i]).front()) : nullptr) return row;
  }
  return nullptr;
}

// Who asks for a row gets one also below texts that are the only ones of their kind.
const VNKNode* findRowAt(const VNKPageTree& tree, Point onPage) {
  const VNKNode* text = findTextAt(tree, onPage);
  const VNKNode* row = findRow(text);
  if (!row && text) row = findRowAbove(*text);
  return row || !text ? row : vnkNodeFindLoneRow(*text);
}

// At which edge most texts of a column stand.
DKTLAlign findAlign(const VNKTreeColumn& column, bool first) {
  constexpr double kNear = 1;  // point
  std::array<int, 3> same{};
  const Rect &own = column.cells.front().box, &whole = column.cells.front().text->box;
  for (const VNKTreeCell& cell : column.cells) {
    const bool isLevel = first && std::fabs(cell.text->box.left - whole.left) < kNear;  // with their numbers
    same[0] += isLevel || std::fabs(cell.box.left - own.left) < kNear;
    same[1] += std::fabs(cell.box.right - own.right) < kNear;
    same[2] += std::fabs(cell.box.left + cell.box.right - own.left - own.right) < kNear;
  }
  if (same[0] >= same[1] && same[0] >= same[2]) {
    const bool ends = same[0] == same[1] && !first && vnkTextIsNumber(*column.cells.front().text);
    return ends ? DKTLAlign::Right : DKTLAlign::Left;
  }
  return same[1] >= same[2] ? DKTLAlign::Right : DKTLAlign::Centre;
}

// The same for a text behind others without any above or below it: it may close its list, or stand in the middle.
DKTLAlign findAlignAlone(const VNKTreeColumn& column, const Rect& list) {
  constexpr double kNear = 1;  // point
  const Rect& own = column.cells.front().box;
  if (std::fabs(own.right - list.right) < kNear) return DKTLAlign::Right;
  if (std::fabs(own.left + own.right - list.left - list.right) < kNear) return DKTLAlign::Centre;
  return findAlign(column, false);
}

// The lines, pictures and signs that part its cells.
std::vector<Rect> findPartings(const VNKNode& row) {
  std::vector<Rect> partings;
  vnkNodeForEach(row, [&partings](const VNKNode& node) {
    const bool isSign = node.kind == VNKNodeKind::Text && !vnkTextSays(node);
    if (isSign || (node.kind == VNKNodeKind::Drawn && node.box.height() > 6)) partings.push_back(node.box);
  });
  return partings;
}

// How far texts of a stack may go to a side: to what stands beside it, or as near to the edge of their card as on the
// other side. Boxes that nothing stands beside are as wide as the one around them.
double findSide(const VNKNode& stack, bool right) {
  const auto [own, other, sign] =
      right ? std::tuple(&Rect::right, &Rect::left, 1) : std::tuple(&Rect::left, &Rect::right, -1);
  double side = stack.box.*own;
  const auto widen = [&side, sign](double to) { return side = sign * std::max(sign * side, sign * to); };
  for (const VNKNode* node = &stack; node->up; node = node->up) {
    const VNKNode& up = *node->up;
    const std::size_t next = node->PlaceInUp() + (right ? 1 : SIZE_MAX);
    if (up.kind == VNKNodeKind::Card)
      return widen(up.box.*own - sign * std::max(sign * (node->box.*other - up.box.*other), 0.0));
    if (up.kind == VNKNodeKind::Row && next < up.kids.size())
      return widen(up.kids[next]->box.*other - sign * 2 * kBeside);
    if (up.kind == VNKNodeKind::Stack) widen(up.box.*own);
  }
  return side;
}

// A text stands below the one above it, and has the room that the texts beside it leave.
Rect findRoom(const VNKRowPlace& place, const VNKTreeRow& made) {
  Rect room{made.top, place.from + kBeside, made.bottom, place.to - kBeside};
  if (place.align == DKTLAlign::Left) room.left = place.left;
  if (place.align == DKTLAlign::Right) room.right = place.right;
  if (place.align != DKTLAlign::Centre) return room;
  const double middle = (place.left + place.right) / 2;
  const double half = std::max(std::min(middle - place.from, place.to - middle), place.right - middle);
  room.left = middle - half, room.right = middle + half;
  return room;
}

// The cell of a ruled table around a text.
std::optional<Rect> findRuledCell(const VNKTreeCell& cell) {
  const VNKNode* table = vnkNodeFindTable(*cell.text);
  if (!table || !vnkNodeFindRuledRow(*cell.text)) return {};
  return table->table->FindCell(cell.box);
}

// Whether lines part some columns of a list, or it has none: they may part only its rows.
bool hasPartedColumns(const VNKTreeList& list) {
  constexpr std::size_t kFewest = 3;  // a label may stand beside its value in one cell
  const std::optional<Rect> first = findRuledCell(list.columns.front().cells.front());
  return list.columns.size() < kFewest || std::ranges::any_of(list.columns, [&first](const VNKTreeColumn& column) {
           return !first || !rectHasPoint(*first, rectCentre(column.cells.front().box));
         });
}

// Texts keep as far from the lines of their cell as the one above them does.
void keepToCell(const VNKTreeColumn& column, const Rect& box, VNKRowPlace& place) {
  constexpr double kMost = 4, kSame = 1.5;  // points
  const VNKTreeCell& cell = column.cells.front();
  const double left = cell.box.left - box.left, right = box.right - cell.box.right;
  const auto isAsLong = [&](const VNKTreeCell& each) { return std::fabs(each.box.width() - cell.box.width()) < kSame; };
  if (right > kMost && std::fabs(left - right) < kSame && std::ranges::all_of(column.cells, isAsLong))
    place.align = DKTLAlign::Centre;
  const double white = std::clamp(place.align == DKTLAlign::Right ? right : left, 0.0, kMost);
  place.from = box.left + (place.align == DKTLAlign::Centre ? 0 : white - kBeside);
  place.to = box.right - (place.align == DKTLAlign::Centre ? 0 : white - kBeside);
}

// Words with a soft shadow are there once more, and nobody sees these.
double findOpacity(const VNKNode& text) {
  double opacity = 0;
  for (const DKVisual* each : text.visuals)
    if (each->kind == DKVisualKind::Text) opacity = std::max(opacity, static_cast<double>(each->gstate->fillAlpha));
  return opacity;
}

void describe(const VNKNode& row, double base, VNKTreeRow& made) {
  constexpr double kOnLine = 1, kSpare = 1, kDeep = 0.25;  // points; ems below the baseline
  const std::vector<Rect> partings = findPartings(row);
  VNKTreeList list = vnkRowGetList(row);
  const bool parted = hasPartedColumns(list);
  const auto findCellOf = [parted](const VNKTreeColumn& column) {
    return parted ? findRuledCell(column.cells.front()) : std::nullopt;
  };
  // Labels in a cell are no column.
  const auto isInCellBefore = [&](const VNKTreeColumn& before, const VNKTreeColumn& column) {
    const std::optional<Rect> cell = findCellOf(before);
    return cell && rectHasPoint(*cell, rectCentre(column.cells.front().box));
  };
  list.columns.erase(std::ranges::unique(list.columns, isInCellBefore).begin(), list.columns.end());
  // Two texts don't say that a cell between them is empty, unless lines show it.
  const auto isSeen = [&, texts = vnkNodeGetTexts(row)](const VNKTreeColumn& column) {
    return findCellOf(column) || std::ranges::find(texts, column.cells.front().text) != texts.end();
  };
  if (std::ranges::count_if(list.columns, isSeen) == 2) std::erase_if(list.columns, std::not_fn(isSeen));
  double size = 0;
  for (const VNKTreeColumn& column : list.columns) size = std::max(size, column.cells.front().size);
  made.base = base;
  made.top = base + size;
  made.bottom = base - kDeep * size;
  const VNKNode& stack = row.up->kind == VNKNodeKind::Stack ? *row.up : row;
  made.table = stack.box;
  made.table.right = findSide(stack, true);
  made.table.bottom = std::min(made.table.bottom, made.bottom);
  // Other letters may stand lower than those beside them.
  const auto isTold = [](const VNKTreeCell& cell) { return cell.lower.has_value(); };
  for (std::size_t i = 0; i < list.columns.size(); ++i) {
    const VNKTreeColumn& column = list.columns[i];
    const VNKTreeCell& cell = column.cells.front();
    VNKRowPlace place{cell.box.left, cell.box.right, cell.base, made.table.left - kBeside, made.table.right + kBeside};
    if (i > 0) place.from = list.columns[i - 1].right;
    if (i + 1 < list.columns.size()) place.to = list.columns[i + 1].left;
    for (const Rect& parting : partings) {
      if (parting.right < place.left) place.from = std::max(place.from, parting.right);
      if (parting.left > place.right) place.to = std::min(place.to, parting.left);
    }
    place.align = i > 0 && column.cells.size() == 1 ? findAlignAlone(column, made.table) : findAlign(column, i == 0);
    if (i == 0 && place.align == DKTLAlign::Right) place.from = std::min(place.from, findSide(stack, false) - kBeside);
    const std::optional<Rect> ruled = findCellOf(column);
    if (ruled) keepToCell(column, *ruled, place);
    place.number = vnkTextIsNumber(*cell.text);
    Rect room = findRoom(place, made);  // also for the longest one above it
    if (place.align == DKTLAlign::Left) room.right = std::max(room.right, column.right + kSpare);
    if (place.align == DKTLAlign::Right) room.left = std::min(room.left, column.left - kSpare);
    VNKEmptyCell empty{room, {}};
    if (const std::optional<VNKTextLooks> looks = vnkGetLooksAt(made.page, place)) {
      empty.letters = looks->letters;
      if (looks->leading > 0) empty.leading = looks->leading;
    }
    if (!empty.letters.size) empty.letters.size = cell.size;
    const auto told = std::ranges::find_if(column.cells, isTold);
    const double own = base - (told == column.cells.end() ? 0 : *told->lower);
    empty.room.top = own + *empty.letters.size;
    made.bottom = std::min(made.bottom, own - kDeep * *empty.letters.size);
    empty.opacity = findOpacity(*cell.text);
    empty.align = place.align;
    const double left = i == 0 ? column.left : empty.room.left;
    made.columns.push_back(ruled ? ruled->left : left - kOnLine);  // the caret of an empty cell is there
    made.places.push_back(place);
    made.cells.push_back(std::move(empty));
  }
  const std::optional<Rect> ruled = findCellOf(list.columns.back());
  made.columns.push_back(ruled ? ruled->right : made.table.right + kOnLine);
}

// It says that there is nothing.
bool isDash(const VNKNode& text) {
  const istr letters = vnkTextGetLetters(text);
  return letters == u"-" || letters == u"\u2013" || letters == u"\u2014";
}

// What is drawn for a row, and its signs. Its words are typed anew.
std::vector<DKVisual*> findLooks(const VNKNode& row) {
  const std::vector<VNKTreeColumn> columns = vnkRowGetList(row).columns;
  std::vector<DKVisual*> looks;
  vnkNodeForEach(row, [&](const VNKNode& node) {
    if (vnkIsWithinSentence(node)) return;
    const auto isHere = [&node](const VNKTreeColumn& column) {
      return column.left < node.box.right && column.right > node.box.left;
    };
    const bool isWords =
        node.kind == VNKNodeKind::Text && (vnkTextSays(node) || isDash(node)) && std::ranges::any_of(columns, isHere);
    const std::vector<DKVisual*> own = isWords ? vnkTextGetSigns(node) : node.visuals;
    looks.insert(looks.end(), own.begin(), own.end());
  });
  return looks;
}

// Of something that is drawn for a new row. All heights are those of the tree.
struct Copy {
  DKVisual* visual;
  double down;                       ///< below what it is a copy of
  double lower = 0;                  ///< its model is so much higher
  std::optional<double> level = {};  ///< only the lines at this height, out of a path that has all of a table
};

// The upper edge stays.
int makeLower(DKPage* page, DKVisual* ground, double by, const DKMatrix& turn) {
  const DKMatrix upright = findUpright(turn);
  const Rect box = dkRectTransform(ground->bbox, upright);
  const double part = 1 - by / box.height();
  const DKMatrix lower{1, 0, 0, part, 0, box.top * (1 - part)};
  return dkVisualTransform(page, ground, dkMatrixConcat(dkMatrixConcat(upright, lower), turn));
}

int copy(DKPage* page, const Copy& from, const DKMatrix& turn) {
  constexpr double kNear = 0.7;  // points
  DKPath lines;
  if (from.level) {
    const auto* path = static_cast<const DKPathObject*>(from.visual);
    lines = vnkPathGetLevelLines(dkPageGetContent(page)->pool, *path, *from.level, kNear);
    if (lines.pointCount == 0) return 0;
  }
  DKVisual* made = nullptr;
  if (const int error = dkVisDuplicate(page, from.visual, made)) return error;
  if (from.level) {
    static_cast<DKPathObject*>(made)->path = lines;
    dkVisUpdateBounds(made);
  }
  if (from.lower > 0) {
    if (dkMatrixIsIdentity(turn))
      vnkGroundMoveEdges(page, static_cast<DKPathObject*>(made), 0, from.lower);
    else if (const int error = makeLower(page, made, from.lower, turn))
      return error;
  }
  const Point down = dkVectorTransform({0, -from.down}, turn);
  return dkVisualTransform(page, made, dkMatrixTranslation(down.x, down.y));
}

// Whether a path has lines besides those at its own edges, such as all of a table: the tree sees only its box.
bool hasLinesWithin(const DKVisual* visual) {
  if (visual->kind != DKVisualKind::Path) return false;
  const DKPath& path = static_cast<const DKPathObject*>(visual)->path;
  return std::count(path.ops, path.ops + path.opCount, DKPath::Move) > 1;
}

// Their heights between two others.
std::vector<double> findLevelsWithin(const DKVisual* visual, double top, double bottom) {
  constexpr double kShort = 4;  // points
  std::vector<double> levels;
  vnkPathForEachLevelLine(*static_cast<const DKPathObject*>(visual), [&](const Rect& line) {
    const double level = rectCentre(line).y;
    if (line.width() > kShort && level < top && level > bottom) levels.push_back(level);
  });
  return levels;
}

// The nearest row with one line, which shows how a new one looks.
const VNKNode& findModel(const VNKNode& row) {
  const std::vector<const VNKNode*> rows = vnkRowGetList(row).rows;
  const auto model = std::ranges::find_if(rows, [](const VNKNode* each) { return vnkRowHasOneLine(*each); });
  return model == rows.end() ? row : **model;
}

bool endsParagraph(const DKTLSelection& caret) {
  const DKTLStory& story = *caret.story;
  std::uint32_t end = caret.last;
  while (end < dkTLStoryEnd(story) && story.chars[end].flags & (DKTL_BLANK | DKTL_GAP)) ++end;
  return caret.empty() && caret.last > 0 && (end == dkTLStoryEnd(story) || story.chars[end].flags & DKTL_PARA_END);
}

// Whether a text is the label of a box that somebody is to write in.
bool hasRoomBelow(const VNKNode& text) {
  const VNKNode& box = *text.up;
  return box.kind == VNKNodeKind::Card &&
         text.box.bottom - box.box.bottom > text.box.height() + box.box.top - text.box.top;
}

// Amounts may have words behind them.
bool isValue(const VNKNode& text) {
  return vnkTextIsNumber(text) || dkTLIsCurrency(vnkTextGetLetters(text).substr(0, 1));
}

// Labels with their values are no rows: these may go on in another line.
bool endsWithColon(const VNKTreeColumn& column) {
  return vnkTextGetLetters(*column.cells.front().text).ends_with(u':');
}

bool endsTexts(const VNKNode& text, const VNKNode& row) {
  return std::ranges::none_of(vnkNodeGetTexts(row), [&text](const VNKNode* each) {
    const bool beside = each->box.left > text.box.right;
    const bool below = each->base < text.base && each->box.right > text.box.left;
    return (beside || below) && vnkTextSays(*each);
  });
}

// Whether the cells of a row are left open for many lines, as in a printed form that has a single row for all of them.
bool isForManyLines(const VNKNode& row) {
  constexpr double kLeast = 4;  // lines
  const VNKNode* table = vnkNodeFindTable(row);
  return table && std::ranges::all_of(vnkNodeGetTexts(row), [table](const VNKNode* text) {
           const Rect cell = table->table->FindCell(text->box);
           return text->box.bottom - cell.bottom > kLeast * text->box.height() + cell.top - text->box.top;
         });
}

// Whether nothing of a row is said behind a text or below it. Beside a single label words may go on in another line,
// unless that was `left` empty.
bool endsRow(const VNKNode& text, const VNKNode& row, bool left) {
  if (isForManyLines(row)) return false;
  const std::vector<VNKTreeColumn> columns = vnkRowGetList(row).columns;
  if (left) return columns.size() > 1 && endsTexts(text, row);
  const bool isAlone = columns.size() == 2 && !isValue(text);
  if (hasRoomBelow(text) || isAlone || (columns.size() == 2 && endsWithColon(columns.front()))) return false;
  return endsTexts(text, row);
}

// What lines part from the rows around it.
Rect findCell(const VNKNode& row, const VNKNode& table) {
  return table.table->FindCell(vnkNodeGetTexts(row).front()->box);
}

// How a page is laid out with one more row.
class Addition {
 public:
  Addition(DKPage* page, Point at, const std::function<const VNKNode*(const VNKPageTree& tree)>& findRow,
           bool tight = true)
      : page_(page), change_(page, at, nullptr, tight, [&](const VNKPageTree& tree, VNKNodeChange::Nodes& nodes) {
          turn_ = tree.turn;
          row_ = findRow(tree);
          return row_ && find(nodes);
        }) {}

  bool IsSound() const { return change_.IsFound(); }

  VNKTreeRow Describe() const {
    VNKTreeRow made{page_, turn_};
    describe(*like_, base_, made);
    made.above = row_->box.bottom;
    return made;
  }

  int Apply(VNKTreeRow& made) const {
    if (!change_.IsSound()) return vnkErrorSet(VNK_NOT_IN_SCOPE, "The page has no room for another row");
    made = Describe();
    for (const Copy& each : copies_)
      if (const int error = copy(page_, each, turn_)) return error;
    change_.Move();
    if (!isUpright()) return 0;
    return vnkPageMendStripes(page_, {rectCentre(row_->box).x, edge_ + 1}, std::array{edge_, edge_ - down_});
  }

 private:
  // Nobody looks for the lines of a path or for stripes on turned pages.
  bool isUpright() const { return dkMatrixIsIdentity(turn_); }

  bool find(VNKNodeChange::Nodes& nodes) {
    copies_.clear();
    const VNKNode* items = vnkRowFindItems(*row_);
    like_ = items ? items : row_;
    model_ = &findModel(*like_);
    const VNKNode* table = vnkNodeFindTable(*row_);
    const VNKTreeList list = vnkRowGetList(*like_);
    if (list.columns.empty()) return false;
    const bool ruled = table && vnkNodeFindRuledRow(*vnkNodeGetTexts(*row_).front());
    if (!ruled)
      findInList(list, nodes);
    else if (!findInTable(*table, nodes))
      return false;
    const VNKTreeCell& cell = list.columns.front().cells.front();
    nodes.line = {nullptr, 0, base_, cell.size, cell.box.left, cell.box.right, true};
    return true;
  }

  // From the first line of the model to its last one, unless something else makes it as high. Names may stand a little
  // above their figures.
  double findLower() const {
    if (vnkRowHasOneLine(*model_)) return 0;
    const double size = vnkNodeGetTexts(*model_).front()->size;
    bool isHigh = false;
    vnkNodeForEach(*model_, [&](const VNKNode& node) {
      isHigh |= node.kind == VNKNodeKind::Drawn && node.box.width() > size && node.box.height() > 2 * size;
    });
    return isHigh ? 0 : vnkNodeGetBase(*model_, true) - vnkNodeGetBase(*model_, false);
  }

  double findLeading() const {
    constexpr double kUsual = 1.2;  // ems
    const VNKNode& text = *vnkNodeGetTexts(*model_).front();
    const std::optional<VNKTextLooks> looks = vnkGetLooksAt(page_, {text.box.left, text.box.right, text.base, 0, 0});
    return looks && looks->leading > 0 ? looks->leading : kUsual * text.size;
  }

  void addLooks(const VNKNode& node, double down, double lower) {
    for (DKVisual* each : findLooks(node)) {
      const bool around = each->kind == DKVisualKind::Path && each->bbox.height() > 2 * lower;
      copies_.push_back({each, down, around ? lower : 0});
    }
  }

  void addRule(const VNKNode& rule, double down) {
    vnkNodeForEach(rule, [&](const VNKNode& node) {
      for (DKVisual* each : node.visuals) copies_.push_back({each, down});
    });
  }

  void findInList(const VNKTreeList& list, VNKNodeChange::Nodes& nodes) {
    const double pitch = vnkRowGetPitch(*model_, findLeading());
    const VNKNode& end = vnkRowGetEnd(*row_);
    const auto& kids = row_->up->kids;
    const std::size_t place = end.PlaceInUp();
    const double lower = findLower(), lines = vnkNodeGetBase(*model_, true) - vnkNodeGetBase(*model_, false);
    down_ = pitch + lines - lower;
    base_ = like_ == row_ ? vnkNodeGetBase(end, false) - pitch : vnkNodeGetBase(*like_, true);
    addLooks(*model_, vnkNodeGetBase(*model_, true) - base_, lower);
    const auto isRule = [&kids](std::size_t at) { return at < kids.size() && vnkIsLevelRule(*kids[at]); };
    const bool joined =  // then a line below ends the list
        place > 0 && (vnkNodeIsLike(*row_, *kids[place - 1]) ||
                      std::ranges::find(list.rows, kids[place - 1].get()) != list.rows.end());
    // Between rows of several lines the nearest one like it tells.
    const std::size_t next = list.rows.size() > 1 ? list.rows[1]->PlaceInUp() : 0;
    const VNKNode* rule = nullptr;
    if (isRule(place + 1) && !joined)
      rule = kids[place + 1].get();
    else if (place > 1 && isRule(place - 1) &&
             (vnkNodeIsLike(*row_, *kids[place - 2]) || (next > 0 && isRule(next - 1))))
      rule = kids[place - 1].get();
    if (like_ != row_) {
      rule = kids[like_->PlaceInUp() - 1].get();
      nodes.moves.Grow(*rule, down_);
      nodes.moves.Part(rule->box.bottom);
      if (const std::size_t below = like_->PlaceInUp() + 1; isRule(below)) addRule(*kids[below], 0);
    } else {
      const VNKNode& above = rule && rule->box.top < end.box.top ? *rule : end;
      nodes.moves.Grow(above, down_);
      nodes.moves.Part(above.box.bottom);
      if (rule) addRule(*rule, down_);
      findLinesWithin(end, joined);
    }
    findEdge(list, end);
  }

  // Lines between the rows that are part of a larger path. `joined`: to the row above, unless such a line parts them.
  void findLinesWithin(const VNKNode& end, bool joined) {
    const auto& kids = row_->up->kids;
    const std::size_t first = row_->PlaceInUp(), last = end.PlaceInUp();
    // Some cells of a row may have lines of their own.
    std::size_t before = first, next = last + 1;
    while (before > 0 && vnkIsLevelRule(*kids[before - 1])) --before;
    while (next < kids.size() && vnkIsLevelRule(*kids[next])) ++next;
    const double above = before > 0 ? kids[before - 1]->box.bottom : row_->box.top;
    const double below = next < kids.size() ? kids[next]->box.top : end.box.bottom - down_;
    for (const VNKNode* up = row_->up; up->up; up = up->up)
      for (DKVisual* each : up->visuals) {
        if (!isUpright() || !hasLinesWithin(each)) continue;
        const std::vector<double> lower = findLevelsWithin(each, end.box.bottom, below);
        const std::vector<double> upper = findLevelsWithin(each, above, row_->box.top);
        if (joined && upper.empty()) continue;  // a line below ends the list
        if (next < kids.size() && !lower.empty())
          copies_.push_back({each, 0, 0, lower.front()});
        else if (!upper.empty())
          copies_.push_back({each, down_, 0, upper.front()});
      }
  }

  // Where the row ends below which the new one begins, by the grounds of its list.
  void findEdge(const VNKTreeList& list, const VNKNode& end) {
    const auto isCard = [](const VNKNode* row) { return row->kind == VNKNodeKind::Card; };
    const auto card = std::ranges::find_if(list.rows, isCard);
    edge_ = end.box.bottom;
    if (card != list.rows.end())
      edge_ = vnkNodeGetBase(end, false) - vnkNodeGetBase(**card, false) + (*card)->box.bottom;
  }

  // Its row is as high as its lines stand apart. How far its texts do is more exact where lines are thick.
  bool findInTable(const VNKNode& table, VNKNodeChange::Nodes& nodes) {
    constexpr double kSame = 1.5;  // points
    const Rect cell = findCell(*row_, table), like = findCell(*model_, table);
    const double pitch = vnkRowGetPitch(*model_, findLeading());
    const double lower = findLower(), apart = table.table->apart;
    const bool exact = lower == 0 && std::fabs(pitch - like.height() - apart) < kSame;
    down_ = exact ? pitch : like.height() + apart - lower;
    base_ = exact && like_ == row_ && vnkRowHasOneLine(*row_)
                ? vnkNodeGetBase(*row_, false) - down_
                : cell.bottom - apart - (like.top - vnkNodeGetBase(*model_, true));
    edge_ = cell.bottom;
    findLines(table, cell, like, lower);
    if (copies_.empty()) return false;
    nodes.moves.AddRow(table, cell, down_);
    nodes.moves.Part(cell.bottom);
    return true;
  }

  // What is drawn around the cells of a row, and the line between it and the next one, or both lines where cells have
  // frames of their own. Those above sums and below names are often thicker.
  void findLines(const VNKNode& table, const Rect& cell, const Rect& like, double lower) {
    constexpr double kSame = 1.5;  // points
    std::vector<Copy> above, below;
    double thickAbove = 0, thickBelow = 0;
    const double apart = table.table->apart, whole = cell.height() + apart;
    const double high = std::fabs(down_ - whole) < kSame ? down_ : whole;
    // A cell that reaches over several rows gets longer instead.
    const auto isOfRow = [&](const Rect& line) {
      const double middle = rectCentre(cell).y;
      const Rect own = table.table->FindCell({middle + 1, line.left, middle - 1, line.right});
      return apart == 0 || (std::fabs(own.top - cell.top) < kSame && std::fabs(own.bottom - cell.bottom) < kSame);
    };
    const auto add = [&](const VNKNode& node) {
      for (DKVisual* each : node.visuals) {
        Rect box;
        if (each->kind == DKVisualKind::Text || !vnkGetDrawnBox(page_, each, box)) continue;
        box = dkRectTransform(box, findUpright(turn_));
        const double level = rectCentre(box).y, thick = box.height();
        if (thick < 2 * kSame && std::fabs(level - cell.top) < kSame) {
          if (isOfRow(box)) above.push_back({each, high}), thickAbove = std::max(thickAbove, thick);
        } else if (thick < 2 * kSame && std::fabs(level - cell.bottom) < kSame) {
          if (isOfRow(box)) below.push_back({each, 0}), thickBelow = std::max(thickBelow, thick);
        } else if (std::fabs(box.top - like.top) < kSame && std::fabs(box.bottom - like.bottom) < kSame) {
          copies_.push_back({each, like.top - cell.bottom + apart, each->kind == DKVisualKind::Path ? lower : 0});
        } else if (lower == 0 && box.top < like.top + kSame && box.bottom > like.bottom - kSame &&
                   each->kind == DKVisualKind::Path && dkPathIsRectangle(static_cast<DKPathObject*>(each)->path)) {
          // Word processors fill a cell in parts: behind its text, and around that.
          copies_.push_back({each, like.top - cell.bottom + apart});
        } else if (isUpright() && hasLinesWithin(each)) {
          for (const double line : findLevelsWithin(each, cell.top + kSame, cell.top - kSame))
            above.push_back({each, high, 0, line});
          for (const double line : findLevelsWithin(each, cell.bottom + kSame, cell.bottom - kSame))
            below.push_back({each, 0, 0, line});
        }
      }
    };
    vnkNodeForEach(table, add);
    for (const VNKNode* up = table.up; up; up = up->up) add(*up);  // one path may have the lines of several tables
    const Rect& all = table.table->box;
    const bool isFirst = cell.top > all.top - kSame, isLast = cell.bottom < all.bottom + kSame;
    const bool asBelow = isFirst || (!isLast && thickBelow < thickAbove);
    if (asBelow || apart > 0) std::ranges::copy(below, std::back_inserter(copies_));
    if (!asBelow || apart > 0) std::ranges::copy(above, std::back_inserter(copies_));
  }

  DKPage* page_;
  DKMatrix turn_;                   ///< of the tree
  const VNKNode* row_ = nullptr;    ///< below which the new one comes
  const VNKNode* like_ = nullptr;   ///< itself, or the first row below the names of columns
  const VNKNode* model_ = nullptr;  ///< one of their list with a single line, if any has
  std::vector<Copy> copies_{};
  double down_ = 0, base_ = 0;  ///< how far what is below goes down, and where its texts stand
  double edge_ = 0;             ///< between the two rows
  VNKNodeChange change_;
};

}  // namespace

bool vnkEndsTreeRow(const DKTLSelection& caret, Point at, bool left) {
  DKPage* page = caret.story->galleys.front().page;
  if (!endsParagraph(caret) || vnkPageKeepsPlaces(page)) return false;
  // Lists that are known as such give their items signs themselves.
  const DKTLStory& story = *caret.story;
  const std::uint32_t para = dkTLParaOf(story, caret.last);
  const bool known = dkTLLabelEnd(story, para) > dkTLParaStart(story, para);
  const auto findEnded = [=](const VNKPageTree& tree) {
    const VNKNode* text = findTextAt(tree, at);
    const VNKNode* row = findRow(text, !known);
    return row && endsRow(*text, *row, left) ? row : nullptr;
  };
  return Addition(page, at, findEnded).IsSound();
}

std::optional<VNKTreeRow> vnkFindTreeRow(DKPage* page, Point above, double base, double last) {
  const VNKPageTree tree = vnkPageMakeTree(page);
  const VNKNode* text = findText(tree, above);
  const VNKNode* row = findRow(text);
  if (!row && text) row = findRowBeside(*text);
  if (!row) return {};
  VNKTreeRow now{.page = page, .turn = tree.turn};
  const bool inMiddle = vnkTextFindCellRow(tree, *vnkNodeGetTexts(*row).front()).inMiddle;
  describe(*row, inMiddle ? (base + last) / 2 : base, now);
  return now;
}

std::optional<VNKTreeRow> vnkPageFindNextRow(DKPage* page, Point at) {
  const Addition addition(page, at, [at](const VNKPageTree& tree) { return findRowAt(tree, at); });
  return addition.IsSound() ? std::optional(addition.Describe()) : std::nullopt;
}

int vnkPageAddTreeRow(DKPage* page, Point at, VNKTreeRow& made, bool tight) {
  const Addition addition(
      page, at, [at](const VNKPageTree& tree) { return findRowAt(tree, at); }, tight);
  return addition.IsSound() ? addition.Apply(made) : vnkErrorSet(VNK_NOT_IN_SCOPE);
}

DKTLSelection vnkFindTextInRow(DKPage* page, double left, double right, double base) {
  constexpr double kLevel = 0.3;  // ems
  std::vector<DKTLStory*> stories;
  if (vnkPageBeginEdit(page, stories)) return vnkErrorClear(), DKTLSelection();
  for (DKTLStory* story : stories)
    for (const DKTLLine& line : story->lines) {
      if (story->galleys[line.galley].page != page || std::fabs(line.y - base) > kLevel * line.size) continue;
      for (const VNKLinePart& part : vnkLineFindParts(*story, line))
        if (const double middle = (part.left + part.right) / 2; middle > left && middle < right)
          return {story, part.end, part.end};
    }
  return {};
}
