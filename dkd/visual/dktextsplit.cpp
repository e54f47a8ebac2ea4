#include "dkd/visual/dktextsplit.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <vector>

#include "dkd/document/dkpage.h"
#include "dkd/layout/dkgalleyio.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dktreeedit.h"
#include "global/ichartype.h"

namespace {

constexpr double kColumnGap = 1;          // in ems; blanks are about 0.28 wide
constexpr double kWidestSeam = 1 / 17.5;  // between texts that belong together, in ems
constexpr double kSameLine = 0.02;        // points; more would be seen when characters move by it
constexpr double kSameNumber = 0.0005;
constexpr double kSameGap = 0.05;  // thousandths of the font's size

// One character with its bytes, and where it stands.
struct Char {
  std::string_view bytes;
  std::uint32_t code;
  double adjust;  ///< behind it
};

std::vector<Char> charsOf(const DKText* text) {
  std::vector<Char> chars;
  for (std::uint32_t i = 0; i < text->pieceCount; ++i) {
    const std::string_view bytes(text->pieces[i].bytes, text->pieces[i].length);
    for (std::size_t at = 0; at < bytes.size();) {
      const std::size_t begin = at;
      const DKFontChar c = text->font->Next(bytes, at);
      chars.push_back({bytes.substr(begin, at - begin), c.code, 0});
    }
    if (!chars.empty()) chars.back().adjust += text->pieces[i].adjust;
  }
  return chars;
}

bool isBlank(const DKText* text, const Char& c) {
  const istr unicode = text->font->Unicode(c.code, static_cast<int>(c.bytes.size()));
  return !unicode.empty() && std::all_of(unicode.begin(), unicode.end(),
                                         [](ichar unit) { return vnkIsSpace(static_cast<char32_t>(unit)); });
}

void setPieces(VNKChain& pool, DKText* text, const std::vector<DKTextPiece>& pieces) {
  auto* stored = pool.NewArray<DKTextPiece>(pieces.size());
  std::copy(pieces.begin(), pieces.end(), stored);
  text->pieces = stored;
  text->pieceCount = static_cast<std::uint32_t>(pieces.size());
}

// Where the next text would begin, in the space of this one.
Point endOf(const DKText* text) {
  return dkTextForEachChar(text, [](const DKPlacedChar&) {});
}

// The pieces before a character and from it on.
void cutPieces(const DKText* text, std::size_t index, std::vector<DKTextPiece>& before,
               std::vector<DKTextPiece>& behind) {
  for (std::uint32_t i = 0; i < text->pieceCount; ++i) {
    const DKTextPiece& piece = text->pieces[i];
    const std::string_view bytes(piece.bytes, piece.length);
    std::size_t at = 0;
    while (at < bytes.size() && index > 0) {
      text->font->Next(bytes, at);
      --index;
    }
    const auto length = static_cast<std::uint32_t>(at);
    if (index > 0 || at == bytes.size()) {
      (behind.empty() ? before : behind).push_back(piece);
    } else {
      if (at > 0) before.push_back({piece.bytes, length, 0, piece.change});
      behind.push_back({piece.bytes + length, piece.length - length, piece.adjust, piece.change});
    }
  }
}

// Cuts without telling the page.
DKText* cut(VNKChain& pool, DKText* text, std::size_t index) {
  std::vector<DKTextPiece> before, behind;
  cutPieces(text, index, before, behind);
  const auto hasCodes = [](const DKTextPiece& piece) { return piece.length > 0; };
  if (std::none_of(before.begin(), before.end(), hasCodes) || std::none_of(behind.begin(), behind.end(), hasCodes))
    return nullptr;
  auto* rest = pool.New<DKText>(*text);
  setPieces(pool, text, before);
  const Point end = endOf(text);
  rest->matrix = dkMatrixConcat(dkMatrixTranslation(end.x, end.y), text->matrix);
  rest->layout = dkTextLayoutOfRest(pool, text, rest);
  setPieces(pool, rest, behind);
  before.back().adjust = 0;  // it has moved the rest
  setPieces(pool, text, before);
  dkVisUpdateBounds(text);
  dkVisUpdateBounds(rest);
  dkVisLinkAfter(text->parent, text, rest);
  return rest;
}

bool isWide(const DKText* text, double adjust) {
  return dkTextAdjustToGap(text->font, adjust) > 1000 * kColumnGap * text->font->em();
}

// Letters that are all set wide have no gaps.
bool mayHaveGaps(const DKText* text) {
  return std::any_of(text->pieces, text->pieces + text->pieceCount,
                     [text](const DKTextPiece& piece) { return isWide(text, piece.adjust); });
}

// Cuts at all wide gaps. The parts share their pieces: a whole table can stand in one text.
bool cutAtGaps(VNKChain& pool, DKText* text) {
  if (!mayHaveGaps(text)) return false;
  const std::uint32_t count = text->pieceCount;
  auto* pieces = pool.NewArray<DKTextPiece>(count);
  std::copy_n(text->pieces, count, pieces);
  text->pieces = pieces;
  std::uint32_t begin = 0;
  bool shown = false;
  double gap = 0;
  for (std::uint32_t i = 0; i < count; gap += pieces[i++].adjust) {
    if (pieces[i].length == 0) continue;
    if (shown && isWide(text, gap)) {
      auto* rest = pool.New<DKText>(*text);
      rest->pieces = pieces + i;
      rest->pieceCount = count - i;
      text->pieceCount = i - begin;
      const Point end = endOf(text);
      rest->matrix = dkMatrixConcat(dkMatrixTranslation(end.x, end.y), text->matrix);
      rest->layout = dkTextLayoutOfRest(pool, text, rest);
      pieces[i - 1].adjust = 0;  // it has moved the rest
      dkVisUpdateBounds(text);
      dkVisLinkAfter(text->parent, text, rest);
      text = rest;
      begin = i;
    }
    shown = true;
    gap = 0;
  }
  if (begin > 0) dkVisUpdateBounds(text);
  return begin > 0;
}

// Some programs set the cells of a row as one text with wide letter space: that is none of its letters. A title may
// have its letters far apart, too, but has more of them.
void makeGapsOfSpace(VNKChain& pool, DKText* text) {
  constexpr std::size_t kMostLetters = 3;
  if (!(text->charSpace > kColumnGap * text->size) || !(text->size > 0) || text->font->vertical()) return;
  const std::vector<Char> chars = charsOf(text);
  if (chars.size() < 2 || chars.size() > kMostLetters) return;
  std::vector<DKTextPiece> pieces;
  for (const Char& each : chars)
    pieces.push_back({each.bytes.data(), static_cast<std::uint32_t>(each.bytes.size()),
                      each.adjust - text->charSpace / text->size * 1000, text->pieces[0].change});
  text->charSpace = 0;
  setPieces(pool, text, pieces);
  dkVisUpdateBounds(text);
}

template <class Edit>
void forEachText(const DKPageContent& content, const Edit& edit) {
  for (DKVisual* each = content.root->first; each; each = dkVisGetNextInTree(each, content.root)) {
    if (each->kind == DKVisualKind::Text) edit(static_cast<DKText*>(each));
  }
}

// ---- Joining

bool same(double a, double b) {
  return std::fabs(a - b) <= kSameNumber;
}

bool looksLike(const DKText* a, const DKText* b) {
  if (a->font != b->font || a->mode != b->mode || a->layer != b->layer || a->hidden != b->hidden ||
      a->locked != b->locked || a->excluded != b->excluded || a->field != b->field || a->attribs != b->attribs ||
      a->lines != b->lines || !dkTextLayoutGoesOn(a, b))
    return false;
  if (!same(a->size, b->size) || !same(a->charSpace, b->charSpace) || !same(a->wordSpace, b->wordSpace) ||
      !same(a->scale, b->scale) || !same(a->rise, b->rise))
    return false;
  const DKMatrix &m = a->matrix, &n = b->matrix;
  if (!same(m.a, n.a) || !same(m.b, n.b) || !same(m.c, n.c) || !same(m.d, n.d)) return false;
  if (a->gstate == b->gstate) return true;
  // Only what texts are painted with; the lines count for those that have some.
  const DKGState &s = *a->gstate, &t = *b->gstate;
  return a->mode % 4 == 0 && s.ext == t.ext && s.intent == t.intent && dkColourEqual(s.fill, t.fill);
}

// Whether b goes on where a ends; `adjust` is then what stands between them.
bool continues(const DKText* a, const DKText* b, double& adjust) {
  DKMatrix toText;
  if (!calcInverseMatrix(toText, a->matrix) || a->font->vertical() || !(a->size > 0) || !(a->scale > 0)) return false;
  const Point end = endOf(a), begin = dkPointTransform({b->matrix.e, b->matrix.f}, toText);
  double sx, sy;
  dkMatrixGetScale(a->matrix, sx, sy);
  if (std::fabs(begin.y - end.y) * sy > kSameLine) return false;
  const double gap = (begin.x - end.x) / a->scale / a->size;
  adjust = -gap * 1000;
  return std::fabs(gap) < kWidestSeam * a->font->em();
}

bool belongTogether(const DKText* a, const DKText* b, double& adjust) {
  if (!a->pieceCount || !b->pieceCount || !looksLike(a, b) || !continues(a, b, adjust)) return false;
  // Where only the mark of a change stands between them, they were one text.
  if (a->pieces[a->pieceCount - 1].change != b->pieces[0].change && std::fabs(adjust) < kSameGap) {
    adjust = 0;
    return true;
  }
  const std::vector<Char> left = charsOf(a), right = charsOf(b);
  return left.size() > 1 && right.size() > 1 && !isBlank(a, left.back()) && !isBlank(b, right.front());
}

// Joins to a text those that follow it. Each is compared with the one before it, so that long lines cost no more.
bool joinNext(VNKChain& pool, DKText* text) {
  std::vector<DKTextPiece> pieces;
  const DKText* last = text;
  double adjust = 0;
  while (text->next && text->next->kind == DKVisualKind::Text) {
    auto* next = static_cast<DKText*>(text->next);
    if (!belongTogether(last, next, adjust)) break;
    if (pieces.empty()) pieces.assign(text->pieces, text->pieces + text->pieceCount);
    pieces.back().adjust += adjust;
    pieces.insert(pieces.end(), next->pieces, next->pieces + next->pieceCount);
    dkVisRemove(next);
    if (next->layout) --next->layout->frame->texts;
    last = next;
  }
  if (pieces.empty()) return false;
  setPieces(pool, text, pieces);
  dkVisUpdateBounds(text);
  return true;
}

}  // namespace

std::size_t dkTextGetCodeCount(const DKText* text) {
  std::size_t count = 0;
  for (const DKTextPiece& piece : std::span(text->pieces, text->pieceCount))
    count += text->font->CountCodes({piece.bytes, piece.length});
  return count;
}

DKText* dkTextSplitAt(DKPage* page, DKText* text, std::size_t index) {
  DKText* rest = cut(dkPageGetContent(page)->pool, text, index);
  if (rest) dkVisSetChanged(page, text);
  return rest;
}

// ---- Whole pages. The walk comes to the new texts by itself.

DKText* dkContentSplitTextAt(DKPageContent& content, DKText* text, std::size_t index) {
  DKText* rest = cut(content.pool, text, index);
  const std::vector<Char> before = rest ? charsOf(text) : std::vector<Char>();
  if (!rest || !std::all_of(before.begin(), before.end(), [text](const Char& c) { return isBlank(text, c); }))
    return rest;
  // Who has selected the text means its letters: the blanks before them become the new object.
  dkVisRemove(rest);
  const DKText blanks = *text;
  *text = *rest;
  text->parent = blanks.parent;
  text->prev = blanks.prev;
  text->next = blanks.next;
  *rest = blanks;
  dkVisLinkAfter(text->parent, text->prev, rest);
  return rest;
}

void dkContentTidyTexts(DKPageContent& content) {
  forEachText(content, [&](DKText* text) {
    makeGapsOfSpace(content.pool, text);
    cutAtGaps(content.pool, text);
  });
  forEachText(content, [&](DKText* text) { joinNext(content.pool, text); });
}
