/*
 * Turns the text visuals of a page into text nodes. The main function walks the content tree and
 * reads each visible text into a Piece, which holds the node and its extent along and across its
 * own line. Blanks and shadows wait in local lists until the words they belong to turn up. Pieces
 * are then joined in two passes, first with the one drawn just before, then with others at the
 * same level, and transparent hints go to their labels. Tag order has to be applied before
 * joining, because a join keeps one of two numbers; the last steps sort by that number and
 * renumber without gaps.
 */
#include "corvan2/page/tree/textpieces.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <numbers>
#include <set>
#include <tuple>
#include <unordered_map>
#include <utility>

#include "corvan2/page/basics/pagetags.h"
#include "corvan2/page/basics/rules.h"
#include "dkd/document/dkpage.h"
#include "dkd/file/dkstream.h"
#include "dkd/font/dkfontface.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dkvisquery.h"
#include "global/ichartype.h"

namespace {

struct Piece {
  // Null once the piece has been merged into another. Such pieces have to be erased before other
  // code reads their node.
  std::unique_ptr<VNKNode> node;
  int way = 0;                                        ///< quarters that its letters are turned
  double level = 0, from = HUGE_VAL, to = -HUGE_VAL;  ///< across and along its line; with a blank at each end
  bool before = false, behind = false;                ///< whether there is one
  double fromSize = 0, toSize = 0;                    ///< of the letters there: an initial is larger than its line
};

// Along a line, and across it.
Point turnBack(Point p, int way) {
  // Undoes the turn, so that x grows in reading direction and y is the level of the line. For way
  // 1, letters running upwards, the point (0, 5) becomes (5, 0).
  constexpr DKMatrix kBack[] = {{1, 0, 0, 1}, {0, -1, 1, 0}, {-1, 0, 0, -1}, {0, 1, -1, 0}};
  return dkPointTransform(p, kBack[way]);
}

int findWay(Point along) {
  // Rounds to the nearest quarter, so slightly slanted text counts as straight. Adding 4 before
  // the remainder keeps the result in 0 to 3: downwards gives -1 and so 3, and leftwards gives 2
  // or -2, both of which end as 2.
  return (static_cast<int>(std::lround(std::atan2(along.y, along.x) / (std::numbers::pi / 2))) + 4) % 4;
}

// How far a character reaches from its baseline, in ems. The large brackets and roots of formulas hang from theirs.
std::array<double, 2> findReach(DKFont* font, const DKPlacedChar& c, istrview said) {
  constexpr double kHangs = 0.5;
  const std::array<double, 2> usual{kVNKLettersUp, -kVNKLettersDown};
  // Letters, digits and common marks take the usual reach without a look at their outline, so that
  // the boxes of ordinary words have an even height.
  if (said.size() == 1 && (vnkIsAlnum(said[0]) || istrview(u".,:;-'").find(said[0]) != istrview::npos)) return usual;
  const DKFontGlyph glyph = font->Glyph(c.code, c.length);
  if (!glyph.face) return usual;
  const std::vector<Point>& points = glyph.face->Outline(glyph.glyph).points;
  if (points.empty()) return usual;
  const auto [low, high] = std::ranges::minmax(points, {}, &Point::y);
  // An outline counts when it goes more than half an em below the baseline, and then gives both
  // ends of the reach. Anything else, however tall, keeps the usual one.
  return low.y < -kHangs ? std::array{high.y, low.y} : usual;
}

// False when nobody sees it.
bool readPiece(const DKPage* page, const DKText* text, const DKMatrix& upright, Piece& piece) {
  Rect seen, box{-1e9, 1e9, 1e9, -1e9};
  // Leaves before a character is read, so `before` stays false and the caller drops the text
  // altogether. Mode 3 neither fills nor strokes its letters.
  if (text->mode == 3 || text->hidden || text->excluded || !dkVisGetVisibleRect(page, text, seen)) return false;
  seen = dkRectTransform(seen, upright);
  VNKNode& node = *piece.node;
  bool ended = false;  // with a blank
  dkTextForEachChar(text, [&](const DKPlacedChar& c) {
    const Point pen = dkPointTransform(dkPointTransform(c.pen, c.matrix), upright);
    const Point next = dkPointTransform(dkPointTransform(c.next, c.matrix), upright);
    const Point up = dkVectorTransform(dkVectorTransform({0, text->font->em()}, c.matrix), upright);
    const double size = std::hypot(up.x, up.y);
    // Stays true through leading blanks, since the size is set by letters alone.
    const bool first = node.size == 0;
    if (first) piece.way = findWay(dkVectorTransform(dkVectorTransform({1, 0}, c.matrix), upright));
    const Point start = turnBack(pen, piece.way), end = turnBack(next, piece.way);
    const auto [from, to] = std::minmax(start.x, end.x);
    const istr said = dkTextOfCode(text->font, c.code, c.length);
    if (said == u" " || said == u"\u00a0") {
      // A text of nothing but blanks still leaves with its way, level and start filled in and
      // `before` set. The caller needs these to find the words it belongs to, though the result is
      // false.
      if (first) piece.from = from, piece.level = start.y, piece.before = true;
      // Of several blanks in a row the first one widens the piece and the others do not, so a long
      // run at the end can't bring distant words close.
      if (!first && !std::exchange(ended, true)) piece.to = std::max(piece.to, to);
      return;
    }
    ended = false;
    piece.from = std::min(piece.from, from);
    piece.to = std::max(piece.to, to);
    // The largest letter gives the level and the base, so raised or small ones don't move the
    // line. Among equals the earliest wins.
    if (size > node.size) node.size = size, piece.level = start.y, node.base = pen.y;
    // Takes the start and the end of the advance, each at the top and the bottom of the reach. As
    // `up` is a vector, this holds for turned letters too.
    for (const Point& at : {pen, next})
      for (const double by : findReach(text->font, c, said)) rectAddPoint(box, {at.x + by * up.x, at.y + by * up.y});
  });
  node.box = box;
  piece.fromSize = piece.toSize = node.size;
  piece.behind = ended;
  return box.left <= box.right && rectOverlap(box, seen);
}

// Whether a blank that is a text of its own stands right beside words, or among them.
bool isBlankOf(const Piece& blank, const Piece& words) {
  constexpr double kLevel = 0.15, kNear = 0.6;  // ems
  const double size = words.node->size, near = kNear * size;
  // With words of size 10 that run from 100 to 150, a blank has to start between 94 and 156, with
  // its level less than 1.5 away.
  return blank.way == words.way && std::fabs(blank.level - words.level) < kLevel * size &&
         blank.from > words.from - near && blank.from < words.to + near;
}

// `inTurn`: they are drawn one behind the other.
bool isOnePiece(const Piece& one, const Piece& other, bool inTurn, const std::vector<Rect>& rules) {
  constexpr double kLevel = 0.15, kRaised = 0.6, kTight = 0.2;  // ems; the last: between a letter and its exponent
  const VNKNode &a = *one.node, &b = *other.node;
  // Tags can keep texts apart but never join them; if either has no cell, the geometry below
  // decides.
  if (a.tagged.cell && b.tagged.cell && a.tagged.cell != b.tagged.cell) return false;
  const double size = std::max(a.size, b.size), off = std::fabs(one.level - other.level);
  if (one.way != other.way || off > kRaised * size) return false;
  const auto& [high, low] = one.level > other.level ? std::tie(one, other) : std::tie(other, one);
  // The top of the lower text has to reach the bottom of the higher one, which rules out small
  // print that is near enough in level but on a line of its own.
  if (low.level + kVNKLettersUp * low.node->size < high.level - kVNKLettersDown * high.node->size) return false;
  const double white = std::max(one.from, other.from) - std::min(one.to, other.to);
  // Takes the letters on both sides of the gap, not the largest of each piece: behind a big
  // initial with small words, the size of those words counts.
  const double between = one.from < other.from ? std::max(one.toSize, other.fromSize)  // its white is as wide as that
                                               : std::max(other.toSize, one.fromSize);
  // At size 10 on one level, a gap of up to 4.5 is allowed for texts drawn in turn and 3.5 for
  // others. Raised or lowered ones may be 2 apart.
  const double most = off < kLevel * size ? (inTurn ? 0.45 : 0.35) * between : kTight * between;
  // Texts on one level may overlap as far as they like, as the same words drawn twice do. At
  // different levels, more than 0.3 em of overlap means two lines that run into each other.
  if (white > most || (white < -0.3 * size && off > kLevel * size)) return false;
  const VNKNode &left = a.box.left < b.box.left ? a : b, &right = &left == &a ? b : a;
  // The range is widened by a fifth of an em on both sides, so that a rule touching the letters is
  // still found. Turned text is not checked against rules.
  return one.way != 0 || !vnkRulesPart(rules, a.base, left.box.right - kTight * size, right.box.left + kTight * size);
}

void join(Piece& piece, Piece& next) {
  VNKNode &node = *piece.node, &other = *next.node;
  vnkElementsMeet(node.elements, other.elements);
  if (other.size > node.size) node.base = other.base, node.size = other.size, piece.level = next.level;
  // Has to come before the boxes are united, or the other box could never be the larger one.
  if (rectArea(other.box) > rectArea(node.box)) node.first = other.first;  // the rest may be drawn much later
  node.box = rectUnion(node.box, other.box);
  // Compares the old ends, so these two lines have to stay above the update of `from` and `to`.
  // The letter size at an end goes with whichever piece reaches farther there.
  if (next.from < piece.from) piece.before = next.before, piece.fromSize = next.fromSize;
  if (next.to > piece.to) piece.behind = next.behind, piece.toSize = next.toSize;
  piece.from = std::min(piece.from, next.from);
  piece.to = std::max(piece.to, next.to);
  std::ranges::copy(other.visuals, std::back_inserter(node.visuals));
  std::ranges::copy(other.blanks, std::back_inserter(node.blanks));
}

// Those that stand beside each other though others are drawn in between.
void joinLevel(std::vector<Piece>& pieces, const std::vector<Rect>& rules) {
  std::ranges::stable_sort(pieces, {}, [](const Piece& piece) { return std::pair(piece.way, piece.level); });
  double largest = 0;
  for (const Piece& piece : pieces) largest = std::max(largest, piece.node->size);
  // A join widens a piece, which may bring it within reach of one that was passed over before. So
  // the rounds go on until one of them joins nothing.
  for (bool again = true; std::exchange(again, false);) {
    for (std::size_t i = 0; i < pieces.size(); ++i)
      for (std::size_t j = i + 1; pieces[i].node && j < pieces.size(); ++j) {
        // The sort by way and level makes this break possible: isOnePiece allows 0.6 of the larger
        // size at most, and no size exceeds `largest`.
        if (pieces[j].way != pieces[i].way || pieces[j].level > pieces[i].level + 0.6 * largest) break;
        if (!pieces[j].node || !isOnePiece(pieces[i], pieces[j], false, rules)) continue;
        join(pieces[i], pieces[j]);
        pieces[j].node = nullptr;
        again = true;
      }
    std::erase_if(pieces, [](const Piece& piece) { return !piece.node; });
  }
}

bool isClear(const DKVisual* text) {
  return text->gstate->fillAlpha == 0 && static_cast<const DKText*>(text)->mode == 0;
}

// Fields of forms have a hint below their label, which is only seen when that has gone. It stays with the label.
void joinHints(std::vector<Piece>& pieces) {
  const auto isHint = [](const Piece& piece) { return std::ranges::all_of(piece.node->visuals, isClear); };
  for (Piece& hint : pieces) {
    if (!isHint(hint)) continue;
    const auto isLabel = [&](const Piece& piece) {
      // The check for null has to come first, because hints handled earlier in this loop have lost
      // their node and are not erased until it ends.
      return piece.node && &piece != &hint && piece.way == hint.way && !isHint(piece) &&
             rectHasPoint(piece.node->box, {piece.node->box.left, rectCentre(hint.node->box).y}) &&
             rectOverlapX(piece.node->box, hint.node->box);
    };
    const auto label = std::ranges::find_if(pieces, isLabel);
    if (label == pieces.end()) continue;
    // The box and the size of the label stay as they are, so the hint doesn't change where its
    // text seems to stand. A hint without a label remains a piece of its own.
    std::ranges::copy(hint.node->visuals, std::back_inserter(label->node->visuals));
    std::ranges::copy(hint.node->blanks, std::back_inserter(label->node->blanks));
    hint.node = nullptr;
  }
  std::erase_if(pieces, [](const Piece& piece) { return !piece.node; });
}

// Browsers draw what is see-through or has a place of its own after all else. The elements of their page tell what it
// follows there.
void orderAsElements(DKDoc* doc, std::vector<Piece>& drawn) {
  const VNKTagOrder& order = vnkDocGetTagOrder(doc);
  std::vector<std::pair<int, VNKNode*>> texts;  // others follow what was drawn before them
  for (const Piece& piece : drawn) {
    const auto place = piece.node->elements.empty() ? order.end() : order.find(piece.node->elements.back());
    const int before = texts.empty() ? 0 : texts.back().first;
    // A text without a known place takes the number of the one before it, and the stable sort
    // keeps it behind that. Places 5, none and 2 become 5, 5 and 2, which makes `first` 1, 2 and
    // 0. The vector itself keeps its drawing order, which the first joining pass relies on.
    texts.emplace_back(place == order.end() ? before : place->second, piece.node.get());
  }
  std::ranges::stable_sort(texts, {}, &std::pair<int, VNKNode*>::first);
  for (std::size_t i = 0; i < texts.size(); ++i) texts[i].second->first = static_cast<int>(i);
}

// Boxes of a narrow page stand below each other, though their tags are those of rows with several cells.
void forgetStacked(std::vector<std::unique_ptr<VNKNode>>& nodes) {
  std::map<const DKDict*, std::map<const DKDict*, std::pair<double, double>>> rows;  // how wide the texts of cells are
  for (const auto& node : nodes) {
    if (!node->tagged.cell) continue;
    const Rect& box = node->box;
    // Cells of one row that share some width can't stand side by side. Texts from 50 to 200 and
    // from 50 to 180 mark their row as stacked, while 50 to 100 and 120 to 180 leave it alone.
    const auto [cell, isNew] = rows[node->tagged.row].try_emplace(node->tagged.cell, box.left, box.right);
    if (!isNew) cell->second = {std::min(cell->second.first, box.left), std::max(cell->second.second, box.right)};
  }
  std::set<const DKDict*> stacked;
  for (const auto& [row, cells] : rows)
    for (auto cell = cells.begin(); cell != cells.end(); ++cell)
      for (auto other = std::next(cell); other != cells.end(); ++other)
        if (cell->second.first < other->second.second && other->second.first < cell->second.second) stacked.insert(row);
  // The whole row loses its tags, including cells that overlap no other, so that no part of it is
  // still taken for a table.
  for (const auto& node : nodes)
    if (stacked.contains(node->tagged.row)) node->tagged = {};
}

}  // namespace

std::vector<std::unique_ptr<VNKNode>> vnkPageReadPieces(DKPage* page, const std::vector<Rect>& rules,
                                                        const DKMatrix& upright, bool isFromBrowser) {
  std::vector<Piece> drawn, pieces;
  const DKGroup* root = dkPageGetContent(page)->root;
  const VNKPageTags tags = isFromBrowser ? vnkPageReadTags(page) : VNKPageTags();
  std::unordered_map<const DKDict*, DKTagTable> cells;  // around elements
  const auto findCell = [&](const DKVisual* text) {
    const auto tag = tags.find(text);
    if (tag == tags.end()) return DKTagTable();
    const auto [known, isNew] = cells.try_emplace(tag->second.back());
    // A failed search is remembered as an empty entry, so that texts of the same element don't
    // repeat it.
    if (isNew && !vnkTagFindCell(page->doc, tag->second.back(), known->second)) known->second = {};
    return known->second;
  };
  const auto findElements = [&](const DKVisual* text) {
    // Ends the climb through the parents even if their links run in a circle.
    constexpr std::size_t kDeepest = 200;
    std::vector<const DKDict*> around;
    const auto tag = tags.find(text);
    for (const DKDict* each = tag == tags.end() ? nullptr : tag->second.back(); each && around.size() < kDeepest;
         each = dkDictGetDict(each, DKN.P))
      around.push_back(each);
    // Puts the outermost element first and the text's own one last, where orderAsElements looks
    // for it.
    std::ranges::reverse(around);
    return around;
  };
  DKVisual* shadow = nullptr;  // of the next words
  // Where letters are drawn one by one, blanks are, too. Left behind, they would part the words that come there.
  std::vector<std::pair<Piece, DKVisual*>> blanks;  // that may belong to the next words
  for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    if (vnkGetTextOfShadow(page, each)) shadow = each;
    if (each->kind != DKVisualKind::Text) continue;
    Piece piece{std::make_unique<VNKNode>(VNKNodeKind::Text)};
    if (!readPiece(page, static_cast<const DKText*>(each), upright, piece)) {
      // Tells texts that begin with a blank from those that were dropped unread. The blank goes to
      // the words drawn before it if it stands beside them, or else waits for the next visible
      // text.
      if (!piece.before) continue;
      if (!drawn.empty()) drawn.back().behind = true;
      if (!drawn.empty() && isBlankOf(piece, drawn.back()))
        drawn.back().node->blanks.push_back(each);
      else
        blanks.emplace_back(std::move(piece), each);
      continue;
    }
    piece.node->first = static_cast<int>(drawn.size());
    piece.node->tagged = findCell(each);
    piece.node->elements = findElements(each);
    piece.node->visuals.push_back(each);
    if (shadow) piece.node->visuals.push_back(std::exchange(shadow, nullptr));
    for (const auto& [blank, text] : blanks)
      if (isBlankOf(blank, piece)) piece.node->blanks.push_back(text);
    // Blanks that belong to neither neighbour are given up here.
    blanks.clear();
    drawn.push_back(std::move(piece));
  }
  if (!tags.empty()) orderAsElements(page->doc, drawn);
  // Compares each text with the latest piece alone, in drawing order, which is why the wider gap
  // is allowed. Pieces parted by something drawn in between are left to joinLevel.
  for (Piece& piece : drawn)
    if (!pieces.empty() && isOnePiece(pieces.back(), piece, true, rules))
      join(pieces.back(), piece);
    else
      pieces.push_back(std::move(piece));
  joinLevel(pieces, rules);
  joinHints(pieces);
  // joinLevel left the pieces sorted by level. No two share a `first`, as each join keeps one of
  // two distinct numbers.
  std::ranges::sort(pieces, {}, [](const Piece& piece) { return piece.node->first; });
  std::vector<std::unique_ptr<VNKNode>> nodes;
  for (Piece& piece : pieces) {
    piece.node->first = piece.node->last = static_cast<int>(nodes.size());
    nodes.push_back(std::move(piece.node));
  }
  // Comes after the joining, which still needs the cells to keep neighbouring texts apart, and
  // measures whole texts rather than single letters.
  forgetStacked(nodes);
  return nodes;
}
