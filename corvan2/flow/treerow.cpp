#include "corvan2/flow/treerow.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <vector>

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/rowbelow.h"
#include "corvan2/flow/rows/stripes.h"
#include "corvan2/flow/state/pagekinds.h"
#include "corvan2/flow/tree/nodechange.h"
#include "corvan2/flow/tree/treeknows.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/tree/nodeslike.h"
#include "corvan2/page/tree/treelists.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dklists.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvistransform.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"

namespace {

constexpr double kBeside = 2;  // points between a text and the next column

const VNKNode* findText(const VNKPageTree& tree, Point at) {
  const VNKNode* found = nullptr;
  if (!dkMatrixIsIdentity(tree.turn)) return found;  // lists of turned pages have other ways
  vnkNodeForEach(*tree.root, [&](const VNKNode& node) {
    if (node.kind == VNKNodeKind::Text && rectHasPointTol(node.box, at, 1)) found = &node;
  });
  return found;
}

const VNKNode* findRow(const VNKPageTree& tree, Point at) {
  const VNKNode* text = findText(tree, at);
  if (!text) return nullptr;
  const VNKNode* ruled = vnkNodeFindRuledRow(*text);
  return ruled ? ruled : vnkNodeFindRow(*text, true);
}

bool isNumber(const VNKNode& text) {
  int digits = 0, letters = 0;
  for (const DKVisual* each : text.visuals) {
    if (each->kind != DKVisualKind::Text) continue;
    dkTextForEachChar(static_cast<const DKText*>(each), [&](const DKPlacedChar& c) {
      for (const ichar letter : dkTextOfCode(static_cast<const DKText*>(each)->font, c.code, c.length))
        (vnkIsDigit(letter) ? digits : letters) += vnkIsAlnum(letter);
    });
  }
  return digits > letters;
}

// At which edge most texts of a column stand.
DKTLAlign findAlign(const VNKTreeColumn& column, bool first) {
  constexpr double kNear = 1;  // point
  std::array<int, 3> same{};
  const Rect& own = column.cells.front().box;
  for (const VNKTreeCell& cell : column.cells) {
    same[0] += std::fabs(cell.box.left - own.left) < kNear;
    same[1] += std::fabs(cell.box.right - own.right) < kNear;
    same[2] += std::fabs(cell.box.left + cell.box.right - own.left - own.right) < kNear;
  }
  if (same[0] >= same[1] && same[0] >= same[2]) {
    const bool ends = same[0] == same[1] && !first && isNumber(*column.cells.front().text);
    return ends ? DKTLAlign::Right : DKTLAlign::Left;
  }
  return same[1] >= same[2] ? DKTLAlign::Right : DKTLAlign::Centre;
}

// The lines that part its cells.
std::vector<double> findUprights(const VNKNode& row) {
  std::vector<double> uprights;
  vnkNodeForEach(row, [&uprights](const VNKNode& node) {
    if (node.kind == VNKNodeKind::Drawn && node.box.width() < 3 && node.box.height() > 6)
      uprights.push_back(rectCentre(node.box).x);
  });
  return uprights;
}

// How far to the right texts of a stack may go: to what stands beside it, or as near to the edge of their card as on
// the left.
double findRight(const VNKNode& stack) {
  const double right = stack.box.right;
  for (const VNKNode* node = &stack; node->up; node = node->up) {
    const VNKNode& up = *node->up;
    if (up.kind == VNKNodeKind::Card)
      return std::max(right, up.box.right - std::max(node->box.left - up.box.left, 0.0));
    if (up.kind == VNKNodeKind::Row && node->PlaceInUp() + 1 < up.kids.size())
      return std::max(right, up.kids[node->PlaceInUp() + 1]->box.left - 2 * kBeside);
  }
  return right;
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

// Texts keep as far from the lines of their cell as the one above them does.
void keepToCell(const VNKTreeCell& cell, const Rect& box, VNKRowPlace& place) {
  const double white = place.align == DKTLAlign::Right ? box.right - cell.box.right : cell.box.left - box.left;
  place.from = box.left + (place.align == DKTLAlign::Centre ? 0 : white - kBeside);
  place.to = box.right - (place.align == DKTLAlign::Centre ? 0 : white - kBeside);
}

void describe(const VNKNode& row, double base, VNKTreeRow& made) {
  constexpr double kOnLine = 1, kDeep = 0.25;  // points; ems below the baseline
  const std::vector<double> uprights = findUprights(row);
  const VNKTreeList list = vnkRowGetList(row);
  double size = 0;
  for (const VNKTreeColumn& column : list.columns) size = std::max(size, column.cells.front().size);
  made.base = base;
  made.top = base + size;
  made.bottom = base - kDeep * size;
  made.table = row.up->box;
  made.table.right = findRight(*row.up);
  made.table.bottom = std::min(made.table.bottom, made.bottom);
  for (std::size_t i = 0; i < list.columns.size(); ++i) {
    const VNKTreeColumn& column = list.columns[i];
    const VNKTreeCell& cell = column.cells.front();
    VNKRowPlace place{cell.box.left, cell.box.right, cell.base, made.table.left, made.table.right};
    if (i > 0) place.from = list.columns[i - 1].right;
    if (i + 1 < list.columns.size()) place.to = list.columns[i + 1].left;
    for (const double line : uprights) {
      if (line < place.left) place.from = std::max(place.from, line);
      if (line > place.right) place.to = std::min(place.to, line);
    }
    place.align = findAlign(column, i == 0);
    const std::optional<Rect> ruled = findRuledCell(cell);
    if (ruled) keepToCell(cell, *ruled, place);
    place.number = isNumber(*cell.text);
    VNKEmptyCell empty{findRoom(place, made), vnkGetFormatAt(made.page, place).value_or(DKTLFormat())};
    if (!empty.letters.size) empty.letters.size = cell.size;
    empty.room.top = base + *empty.letters.size;
    empty.opacity = cell.text->visuals.front()->gstate->fillAlpha;
    empty.align = place.align;
    const double left = i == 0 ? made.table.left : empty.room.left;
    made.columns.push_back(ruled ? ruled->left : left - kOnLine);  // the caret of an empty cell is there
    made.places.push_back(place);
    made.cells.push_back(std::move(empty));
  }
  const std::optional<Rect> ruled = findRuledCell(list.columns.back().cells.front());
  made.columns.push_back(ruled ? ruled->right : made.table.right + kOnLine);
}

// What is drawn for a row, and its signs. Its words are typed anew.
std::vector<DKVisual*> findLooks(const VNKNode& row) {
  const std::vector<VNKTreeColumn> columns = vnkRowGetList(row).columns;
  std::vector<DKVisual*> looks;
  vnkNodeForEach(row, [&](const VNKNode& node) {
    const double middle = rectCentre(node.box).x;
    const auto isHere = [=](const VNKTreeColumn& column) { return column.left < middle && column.right > middle; };
    const bool isWords = node.kind == VNKNodeKind::Text && std::ranges::any_of(columns, isHere);
    const std::vector<DKVisual*> own = isWords ? vnkTextGetSigns(node) : node.visuals;
    looks.insert(looks.end(), own.begin(), own.end());
  });
  return looks;
}

int copyAll(DKPage* page, const std::vector<DKVisual*>& visuals, double down) {
  for (DKVisual* each : visuals) {
    DKVisual* copy = nullptr;
    if (const int error = dkVisDuplicate(page, each, copy)) return error;
    if (const int error = dkVisualTransform(page, copy, dkMatrixTranslation(0, -down))) return error;
  }
  return 0;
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

// Whether nothing of a row is said behind a text or below it. Beside a single label words may go on in another line.
bool endsRow(const VNKNode& text, const VNKNode& row) {
  if (hasRoomBelow(text) || (vnkRowGetList(row).columns.size() == 2 && !isNumber(text))) return false;
  return std::ranges::none_of(vnkNodeGetTexts(row), [&text](const VNKNode* each) {
    const bool beside = each->box.left > text.box.right;
    const bool below = each->base < text.base && each->box.right > text.box.left;
    return (beside || below) && vnkTextSays(*each);
  });
}

// What lines part from the rows around it.
Rect findCell(const VNKNode& row, const VNKNode& table) {
  return table.table->FindCell(vnkNodeGetTexts(row).front()->box);
}

// Whether dots lead from a name to its value.
bool hasLeaders(const VNKNode& row) {
  constexpr double kSign = 2.5;  // ems
  return std::ranges::any_of(vnkNodeGetTexts(row), [](const VNKNode* text) {
    return !vnkTextSays(*text) && text->box.width() > kSign * text->size;
  });
}

// How a page is laid out with one more row.
class Addition {
 public:
  Addition(DKPage* page, const std::function<const VNKNode*(const VNKPageTree& tree)>& findRow)
      : page_(page), change_(page, [&](const VNKPageTree& tree, VNKNodeChange::Nodes& nodes) {
          row_ = findRow(tree);
          return row_ && find(nodes);
        }) {}

  bool IsSound() const { return change_.IsSound(); }

  int Apply(VNKTreeRow& made) const {
    made = {page_};
    describe(*row_, base_, made);
    if (const int error = copyAll(page_, findLooks(*model_), vnkNodeGetBase(*model_, true) - base_)) return error;
    if (rule_)
      if (const int error = copyAll(page_, findLooks(*rule_), pitch_)) return error;
    for (const auto& [visual, down] : lines_)
      if (const int error = copyAll(page_, {visual}, down)) return error;
    change_.Move();
    const double edge = row_->box.bottom;
    return vnkPageMendStripes(page_, rectCentre(row_->box), std::array{edge, edge - pitch_});
  }

 private:
  bool find(VNKNodeChange::Nodes& nodes) {
    lines_.clear();
    if (const VNKNode* table = vnkNodeFindTable(*row_); table && vnkNodeFindRuledRow(*vnkNodeGetTexts(*row_).front()))
      return findInTable(*table, nodes);
    if (!vnkTreeKnowsRow(*row_)) return false;
    model_ = &findModel(*row_);
    pitch_ = vnkRowGetPitch(*model_).value_or(0);
    const VNKTreeList list = vnkRowGetList(*row_);
    // Where all rows of a table have several lines, nothing tells how high one with a single line is.
    if (pitch_ <= 0 || (list.columns.size() > 1 && !vnkRowHasOneLine(*model_))) return false;
    base_ = vnkNodeGetBase(*row_, false) - pitch_;
    const auto& kids = row_->up->kids;
    const std::size_t place = row_->PlaceInUp();
    const auto isRule = [&kids](std::size_t at) { return at < kids.size() && vnkIsLevelRule(*kids[at]); };
    const bool joined = place > 0 && vnkNodeIsLike(*row_, *kids[place - 1]);  // then a line below ends the list
    rule_ = nullptr;
    if (isRule(place + 1) && !joined)
      rule_ = kids[place + 1].get();
    else if (place > 1 && isRule(place - 1) && vnkNodeIsLike(*row_, *kids[place - 2]))
      rule_ = kids[place - 1].get();
    nodes.moves.Grow(rule_ && rule_->box.top < row_->box.top ? *rule_ : *row_, pitch_);
    noteLine(list, nodes);
    return true;
  }

  void noteLine(const VNKTreeList& list, VNKNodeChange::Nodes& nodes) const {
    const VNKTreeCell& cell = list.columns.front().cells.front();
    nodes.line = {nullptr, 0, base_, cell.size, cell.box.left, cell.box.right, true};
  }

  // Its row is as high as its lines stand apart. How far its texts do is more exact where lines are thick.
  bool findInTable(const VNKNode& table, VNKNodeChange::Nodes& nodes) {
    constexpr double kSame = 1.5;  // points
    const VNKTreeList list = vnkRowGetList(*row_);
    model_ = &findModel(*row_);
    rule_ = nullptr;
    if (!vnkRowHasOneLine(*model_) || list.columns.empty() || hasLeaders(*model_)) return false;
    const Rect cell = findCell(*row_, table), like = findCell(*model_, table);
    const std::optional<double> pitch = vnkRowGetPitch(*model_);
    const bool exact = pitch && std::fabs(*pitch - like.height()) < kSame;
    pitch_ = exact ? *pitch : like.height();
    base_ = exact && vnkRowHasOneLine(*row_) ? vnkNodeGetBase(*row_, false) - pitch_
                                             : cell.bottom - (like.top - vnkNodeGetBase(*model_, true));
    findLines(table, cell, like);
    if (lines_.empty()) return false;  // one path has all lines of the table
    nodes.moves.AddRow(table, cell, pitch_);
    noteLine(list, nodes);
    return true;
  }

  // What is drawn around the cells of a row, and the line between it and the next one. Those above sums and below names
  // are often thicker.
  void findLines(const VNKNode& table, const Rect& cell, const Rect& like) {
    constexpr double kSame = 1.5;  // points
    std::vector<std::pair<DKVisual*, double>> above, below;
    double thickAbove = 0, thickBelow = 0;
    const double high = std::fabs(pitch_ - cell.height()) < kSame ? pitch_ : cell.height();
    vnkNodeForEach(table, [&](const VNKNode& node) {
      for (DKVisual* each : node.visuals) {
        Rect box;
        if (each->kind == DKVisualKind::Text || !vnkGetDrawnBox(page_, each, box)) continue;
        const double level = rectCentre(box).y, thick = box.height();
        if (thick < 2 * kSame && std::fabs(level - cell.top) < kSame)
          above.emplace_back(each, high), thickAbove = std::max(thickAbove, thick);
        else if (thick < 2 * kSame && std::fabs(level - cell.bottom) < kSame)
          below.emplace_back(each, 0), thickBelow = std::max(thickBelow, thick);
        else if (std::fabs(box.top - like.top) < kSame && std::fabs(box.bottom - like.bottom) < kSame)
          lines_.emplace_back(each, like.top - cell.bottom);
      }
    });
    const Rect& all = table.table->box;
    const bool isFirst = cell.top > all.top - kSame, isLast = cell.bottom < all.bottom + kSame;
    const bool asBelow = isFirst || (!isLast && thickBelow < thickAbove);
    std::ranges::copy(asBelow ? below : above, std::back_inserter(lines_));
  }

  DKPage* page_;
  const VNKNode *row_ = nullptr, *model_ = nullptr;
  const VNKNode* rule_ = nullptr;                      ///< between the rows
  std::vector<std::pair<DKVisual*, double>> lines_{};  ///< of a ruled table, and how far down their copies are
  double pitch_ = 0, base_ = 0;
  VNKNodeChange change_;
};

}  // namespace

bool vnkEndsTreeRow(const DKTLSelection& caret, Point at) {
  DKPage* page = caret.story->galleys.front().page;
  if (!endsParagraph(caret) || vnkPageKeepsPlaces(page)) return false;
  // Lists that are known as such give their items signs themselves.
  const DKTLStory& story = *caret.story;
  const std::uint32_t para = dkTLParaOf(story, caret.last);
  const bool known = dkTLLabelEnd(story, para) > dkTLParaStart(story, para);
  const auto findEnded = [at, known](const VNKPageTree& tree) {
    const VNKNode* text = findText(tree, at);
    const VNKNode* row = text && !vnkNodeFindTable(*text) ? vnkNodeFindRow(*text, !known) : nullptr;
    return row && endsRow(*text, *row) ? row : nullptr;
  };
  return Addition(page, findEnded).IsSound();
}

std::optional<VNKTreeRow> vnkFindTreeRow(DKPage* page, Point above, double base) {
  const VNKPageTree tree = vnkPageMakeTree(page);
  const VNKNode* row = findRow(tree, above);
  if (!row) return {};
  VNKTreeRow now{page};
  describe(*row, base, now);
  return now;
}

bool vnkPageTakesTreeRow(DKPage* page, Point at) {
  return Addition(page, [at](const VNKPageTree& tree) { return findRow(tree, at); }).IsSound();
}

int vnkPageAddTreeRow(DKPage* page, Point at, VNKTreeRow& made) {
  const Addition addition(page, [at](const VNKPageTree& tree) { return findRow(tree, at); });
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
