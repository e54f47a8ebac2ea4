/*
 * Reads the letters of texts and compares nodes of the tree, to tell signs, numbers and rows that
 * look alike. Letters are decoded from the visuals at each call, and the tests for signs and
 * numbers rest on them. Likeness goes by the first texts of two nodes; the search for neighbours
 * and both pitches build on it. Higher baselines have larger values, so a distance down is the
 * upper one minus the lower one.
 */
#include "corvan2/page/tree/nodeslike.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "dkd/font/dkfontnames.h"
#include "dkd/layout/dkfigures.h"
#include "dkd/layout/dklists.h"
#include "dkd/visual/dktextchars.h"
#include "global/ichartype.h"

std::vector<const VNKNode*> vnkNodeGetTexts(const VNKNode& node) {
  std::vector<const VNKNode*> texts;
  vnkNodeForEach(node, [&texts](const VNKNode& each) {
    if (each.kind == VNKNodeKind::Text) texts.push_back(&each);
  });
  return texts;
}

const VNKNode& vnkTextGetRow(const VNKNode& text) {
  // Climbs through rows within rows up to the part whose parent is a stack or a card, or to the
  // root.
  const VNKNode* row = &text;
  while (row->up && row->up->kind != VNKNodeKind::Stack && row->up->kind != VNKNodeKind::Card) row = row->up;
  return *row;
}

// Dashes and currencies say something, too.
bool vnkVisualSays(const DKVisual* visual) {
  const istr said = vnkVisualGetLetters(visual);
  const auto isSaid = [](ichar letter) { return vnkIsAlnum(letter) || letter == u'-' || letter == u'\u2013'; };
  return std::ranges::any_of(said, isSaid) || dkTLIsCurrency(said);
}

bool vnkTextSays(const VNKNode& text) {
  return std::ranges::any_of(text.visuals, vnkVisualSays);
}

const VNKNode* vnkSignFindWords(const VNKNode& sign) {
  constexpr double kWide = 3, kLevel = 0.2;  // ems
  // The parent is tested first because PlaceInUp() reads it. The last kid has nothing behind it,
  // and a sign that says something must be a label.
  if (!sign.up || sign.up->kind != VNKNodeKind::Row || sign.box.width() > kWide * sign.size ||
      sign.PlaceInUp() + 1 == sign.up->kids.size() || (vnkTextSays(sign) && !dkTLIsLabel(vnkTextGetLetters(sign))))
    return nullptr;
  for (const VNKNode* text : vnkNodeGetTexts(*sign.up->kids[sign.PlaceInUp() + 1]))
    if (std::fabs(text->base - sign.base) < kLevel * sign.size) return text;
  return nullptr;
}

double vnkNodeGetBase(const VNKNode& node, bool first) {
  constexpr double kSmall = 0.7;  // of the largest letters; smaller ones are raised or lowered
  std::vector<const VNKNode*> texts = vnkNodeGetTexts(node);
  const auto isSign = [](const VNKNode* text) { return !vnkTextSays(*text); };
  // Signs are dropped only if some text says something; a node of nothing but signs keeps them
  // all.
  if (!std::ranges::all_of(texts, isSign)) std::erase_if(texts, isSign);
  // Without any texts this infinite start is what the caller gets.
  double base = first ? -HUGE_VAL : HUGE_VAL, size = 0;
  for (const VNKNode* text : texts) size = std::max(size, text->size);
  // Beside letters of size 10, those of size 7 or less don't count.
  for (const VNKNode* text : texts)
    if (text->size > kSmall * size) base = first ? std::max(base, text->base) : std::min(base, text->base);
  return base;
}

bool vnkNodeIsLike(const VNKNode& node, const VNKNode& other) {
  constexpr double kNear = 3, kSameSize = 0.06;  // points; ems
  // Every other row may have a ground.
  if (node.kind == VNKNodeKind::Card) return vnkNodeIsLike(*node.kids.front(), other);
  // Cards are opened one by one on either side, so a row on a ground can be like a bare one. Each
  // needs a kid.
  if (other.kind == VNKNodeKind::Card) return vnkNodeIsLike(node, *other.kids.front());
  if (!node.HasText() || !other.HasText() || node.kind != other.kind) return false;
  const std::vector<const VNKNode*> texts = vnkNodeGetTexts(node), its = vnkNodeGetTexts(other);
  const auto near = [](double a, double b) { return std::fabs(a - b) < kNear; };
  const Rect &first = texts.front()->box, &itsFirst = its.front()->box;
  // Left sides, middles or right sides must agree. The middles are compared as sums: 100 to 200
  // and 110 to 192 give 300 and 302, which is near. Right sides count only with equally many
  // texts.
  return std::fabs(texts.front()->size - its.front()->size) < kSameSize * texts.front()->size &&
         (near(first.left, itsFirst.left) || near(first.left + first.right, itsFirst.left + itsFirst.right) ||
          (near(first.right, itsFirst.right) && texts.size() == its.size()));
}

const VNKNode* vnkNodeFindLike(const VNKNode& node, bool below) {
  if (!node.up || node.up->kind != VNKNodeKind::Stack) return nullptr;
  const auto& kids = node.up->kids;
  // Both directions step off the node itself before the first look. Drawn things are skipped, but
  // the first kid with text decides: an unlike one ends the search.
  for (std::size_t i = node.PlaceInUp(); below ? ++i < kids.size() : i-- > 0;)
    if (kids[i]->HasText()) return vnkNodeIsLike(node, *kids[i]) ? kids[i].get() : nullptr;
  return nullptr;
}

bool vnkTextIsBold(const VNKNode& text) {
  // The first visual speaks for the whole text, so there must be one.
  const DKVisual* first = text.visuals.front();
  return first->kind == DKVisualKind::Text &&
         dkFontStyleIsBold(dkFontGetStyleCode(static_cast<const DKText*>(first)->font));
}

istr vnkVisualGetLetters(const DKVisual* visual) {
  istr letters;
  if (visual->kind != DKVisualKind::Text) return letters;
  const auto* text = static_cast<const DKText*>(visual);
  for (const DKTextPiece& piece : std::span(text->pieces, text->pieceCount)) {
    // Next() moves `at` behind the code it reads; nothing else here advances the loop.
    for (std::size_t at = 0; at < piece.length;) {
      const DKFontChar c = text->font->Next({piece.bytes, piece.length}, at);
      letters += dkTextOfCode(text->font, c.code, c.length);
    }
  }
  std::erase(letters, u' ');
  return letters;
}

istr vnkTextGetLetters(const VNKNode& text) {
  istr letters;
  for (const DKVisual* each : text.visuals) letters += vnkVisualGetLetters(each);
  return letters;
}

bool vnkTextIsNumber(const VNKNode& text) {
  const istr letters = vnkTextGetLetters(text);
  const auto digits = std::ranges::count_if(letters, [](ichar letter) { return vnkIsDigit(letter); });
  // Digits must be more than half of all letters and digits: "10:30" is a number, "12kg" with two
  // of four is not, nor is a text without either.
  return 2 * digits > std::ranges::count_if(letters, [](ichar letter) { return vnkIsAlnum(letter); });
}

// Those that look the same tell more than those that only stand and are as large.
std::optional<double> vnkNodeGetPitch(const VNKNode& first, const VNKNode& last) {
  const VNKNode &top = vnkTextGetRow(first), &foot = vnkTextGetRow(last);
  std::optional<double> pitch;
  bool same = false;
  const auto add = [&](const VNKNode* other, double down) {
    const bool isSame = vnkTextIsBold(*vnkNodeGetTexts(*other).front()) == vnkTextIsBold(first);
    // A neighbour as bold as the first text wins over a nearer one that is not: 20 points to a
    // like one beat 14 to another. Among equals the smaller distance stays.
    if (!pitch || isSame > same || (isSame == same && down < *pitch)) pitch = down, same = isSame;
  };
  if (const VNKNode* next = vnkNodeFindLike(foot, true))
    add(next, vnkNodeGetBase(foot, false) - vnkNodeGetBase(*next, true));
  if (const VNKNode* above = vnkNodeFindLike(top, false))
    add(above, vnkNodeGetBase(*above, false) - vnkNodeGetBase(top, true));
  return pitch;
}

std::optional<double> vnkTextGetUsualPitch(const VNKNode& text, double leading) {
  constexpr double kMore = 1.05;
  std::vector<double> pitches;
  // The text must have a parent.
  const auto& kids = text.up->kids;
  const auto isSame = [&text](const VNKNode& other) {
    return other.kind == VNKNodeKind::Text && vnkNodeIsLike(text, other) && vnkTextIsBold(text) == vnkTextIsBold(other);
  };
  // Only direct neighbours are paired. With a leading of 12, steps up to 12.6 are taken for lines
  // of one paragraph and left out.
  for (std::size_t i = 0; i + 1 < kids.size(); ++i)
    if (isSame(*kids[i]) && isSame(*kids[i + 1]) && kids[i]->base - kids[i + 1]->base > kMore * leading)
      pitches.push_back(kids[i]->base - kids[i + 1]->base);
  if (pitches.empty()) return {};
  std::ranges::sort(pitches);
  // The middle one, or the upper of two: 14, 18, 20 and 30 give 20.
  return pitches[pitches.size() / 2];
}
