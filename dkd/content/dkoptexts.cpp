// Text operators.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <unordered_map>

#include "dkd/content/dkinterpreter.h"
#include "dkd/document/dkdoc.h"
#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontalike.h"
#include "dkd/font/dkknownfonts.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkdrawnletters.h"
#include "dkd/visual/dktextchars.h"

namespace {

// Kept once for a document. The map gives a null entry on first use, and references to its entries
// stay valid while it grows, so fontByName can store the font through one. If no font could be
// made the entry stays null, and the next request tries again.
struct NamedFonts {
  std::unordered_map<DKName, DKDict*> byName;
};

// A font that the resources lack, or whose object the file has lost: the name may be that of a standard font. The
// document remembers fonts by their dictionaries, so there is one for each name.
DKDict* fontByName(DKDoc* doc, DKName name) {
  DKDict*& font = dkDocCache<NamedFonts>(doc).byName[name];
  if (!font) font = dkFontCreateStandard(doc, name);
  return font;
}

// One letter that isn't foreign makes the answer false. A text without characters counts as
// foreign.
bool areForeign(const DKText* text) {
  bool foreign = true;
  dkTextForEachChar(text,
                    [&](const DKPlacedChar& c) { foreign &= dkFontIsForeignLetter(*text->font, c.code, c.length); });
  return foreign;
}

}  // namespace

void DKInterpreter::opBeginText() {
  // Ends a text object that was left open, so that its clipping texts take effect before the state
  // is set anew.
  opEndText();
  content_.open.text = true;
  leftText_ = LeftText::No;
  // show compares this depth with the current one to learn whether the state was saved since the
  // text began.
  textDepth_ = saved_.size();
  textMatrix_ = lineMatrix_ = {};
}

// The texts that were shown in a clipping mode clip together, from here on.
void DKInterpreter::opEndText() {
  Rect ink;
  const bool clips = std::exchange(content_.open.text, false) && text_.mode >= 4;
  // In a clipping mode with no ink at all nothing would be left visible. This must be asked before
  // the return below, for it also holds when no text was collected.
  doubt(clips && std::ranges::none_of(clipTexts_, [&](const DKText* text) { return dkTextGetInk(text, ink); }));
  if (clipTexts_.empty()) return;
  for (std::size_t i = 0; i + 1 < clipTexts_.size(); ++i) clipTexts_[i]->next = clipTexts_[i + 1];
  DKText* first = clipTexts_.front();
  Rect box = first->bbox;
  for (const DKText* text : clipTexts_) box = rectUnion(box, text->bbox);
  clipTexts_.clear();
  openClip({}, false, first);
  group_->bbox = box;
}

// Sets outerFont_ back, so texts shown from now on no longer count in usesOuterFont_.
void DKInterpreter::setFont(const DKObj& font, double size) {
  text_.fontObject = font;
  text_.font = dkDocGetFont(doc_, font);
  text_.size = size;
  outerFont_ = false;
}

void DKInterpreter::opFont() {
  const DKName name = operand(1).asName();
  const DKObj font = resourceRef(DKN.Font, name);
  // Operands count from the last one: in "/F1 12 Tf" the size is 0 and the name is 1. Lost means
  // that nothing resolves to a dictionary, be it a missing entry or a reference that leads
  // nowhere. Without a name there is nothing to look up, and the object is passed on as it is.
  const bool isLost = !dkDocResolve(doc_, font).asDict();
  setFont(isLost && name ? DKObj(fontByName(doc_, name)) : font, number(0));
}

void DKInterpreter::opCharSpace() {
  text_.charSpace = number(0);
}
void DKInterpreter::opWordSpace() {
  text_.wordSpace = number(0);
}
void DKInterpreter::opScale() {
  // The operand is in percent: 80 gives 0.8.
  text_.scale = number(0) / 100;
}
void DKInterpreter::opLeading() {
  text_.leading = number(0);
}
void DKInterpreter::opRise() {
  text_.rise = number(0);
}
void DKInterpreter::opMode() {
  // A value out of range goes to the nearest end, so 12 becomes 7 and still clips. The other code
  // relies on 4 and above meaning a clip.
  text_.mode = static_cast<int>(std::clamp<std::int64_t>(operand(0).asInt(), 0, 7));
}

void DKInterpreter::opTextMatrix() {
  textMatrix_ = lineMatrix_ = {number(5), number(4), number(3), number(2), number(1), number(0)};
}

void DKInterpreter::opMoveText() {
  constexpr double kFarthest = 2e4;  // points: some programs count with few digits, and each move adds to their errors
  // Starts from the line's beginning, not from where the last text ended: show moves textMatrix_
  // only. With a plain matrix at 100, a move by 10 gives 110, however long the text was.
  textMatrix_ = lineMatrix_ = dkMatrixConcat(dkMatrixTranslation(number(1), number(0)), lineMatrix_);
  const Point place = dkPointTransform({lineMatrix_.e, lineMatrix_.f}, matrix_);
  doubt(std::max(std::fabs(place.x), std::fabs(place.y)) > kFarthest);
}
void DKInterpreter::opMoveTextLeading() {
  // "0 -14 TD" sets a leading of 14, by which opNextLine then goes down the same distance again.
  text_.leading = -number(0);
  opMoveText();
}
void DKInterpreter::opNextLine() {
  textMatrix_ = lineMatrix_ = dkMatrixConcat(dkMatrixTranslation(0, -text_.leading), lineMatrix_);
}

void DKInterpreter::opShow() {
  const std::string_view text = operand(0).asString();
  show({{text.data(), static_cast<std::uint32_t>(text.size()), 0}});
}

void DKInterpreter::opShowLine() {
  opNextLine();
  opShow();
}

void DKInterpreter::opShowLineSpaced() {
  // Both spacings stay in force for the texts that follow.
  text_.wordSpace = number(2);
  text_.charSpace = number(1);
  opShowLine();
}

// Strings, and distances behind them. False for anything else.
static bool addPiece(std::vector<DKTextPiece>& pieces, const DKObj& item) {
  if (item.type == DKType::String) {
    pieces.push_back({item.string->bytes, static_cast<std::uint32_t>(item.string->length), 0});
  } else if (item.isNumber()) {
    // A distance before the first string needs a piece without letters to carry it. Several
    // distances in a row add up: (A) 20 30 gives A an adjustment of 50.
    if (pieces.empty()) pieces.push_back({nullptr, 0, 0});
    pieces.back().adjust += item.asReal();
  } else {
    return false;
  }
  return true;
}

void DKInterpreter::opShowAdjusted() {
  const DKArray* array = operand(0).asArray();
  std::vector<DKTextPiece> pieces;
  for (std::uint32_t i = 0; array && i < array->count; ++i) doubt(!addPiece(pieces, array->items[i]));
  if (!pieces.empty()) show(pieces);
}

// Nearly all arrays are texts with their distances. Of those the page keeps the letters only, side by side: the values
// would take several times as much memory. Any other array is left to be read as such.
bool DKInterpreter::showsArray() {
  // The scanner must stand at the opening bracket, which is stepped over here. The values are read
  // into shown_, so that pool_ receives nothing but the letters.
  const std::size_t start = scanner_->position();
  scanner_->Seek(start + 1);
  scanner_->SetTarget(doc_, shown_);
  pieces_.clear();
  DKObj item;
  while (scanner_->Value(item, false) && addPiece(pieces_, item)) {
  }
  scanner_->SetTarget(doc_, pool_);
  std::string_view word;
  const bool shows = item.type == DKType::Word && item.name->view() == "]" && scanner_->Keyword(word) && word == "TJ";
  if (shows) {
    std::size_t length = 0;
    for (const DKTextPiece& piece : pieces_) length += piece.length;
    // One block for all letters: pieces of 3 and 2 bytes take 5, and the second begins at offset
    // 3.
    char* bytes = static_cast<char*>(pool_.Alloc(length));
    for (DKTextPiece& piece : pieces_) {
      // A piece that only carries a distance has no bytes, and memcpy may not be given a null
      // pointer even for a length of zero.
      if (piece.length) std::memcpy(bytes, piece.bytes, piece.length);
      piece.bytes = bytes;
      bytes += piece.length;
    }
    if (!pieces_.empty()) show(pieces_);
  } else {
    scanner_->Seek(start);
  }
  constexpr std::size_t kKept = 1 << 15;
  // Comes last, for until the letters are copied the pieces point to the strings that were read.
  if (shown_.Size() > kKept) shown_.Reset();
  return shows;
}

void DKInterpreter::show(const std::vector<DKTextPiece>& pieces) {
  if (!text_.font) {
    // Written anew, the page would lose the text.
    if (std::ranges::any_of(pieces, [](const DKTextPiece& piece) { return piece.length > 0; }))
      content_.complete = false;
    return;
  }
  usesOuterFont_ |= outerFont_;
  auto* text = pool_.New<DKText>();
  text->kind = DKVisualKind::Text;
  text->font = text_.font;
  text->fontObject = text_.fontObject;
  text->size = text_.size;
  text->charSpace = text_.charSpace;
  text->wordSpace = text_.wordSpace;
  text->rise = text_.rise;
  text->scale = text_.scale;
  text->mode = text_.mode;
  // Little pages cannot clip, so those that only do so elsewhere are shown.
  if (text->mode >= 4 && text->font->kind() == DKFont::Kind::Type3) text->mode = (text->mode - 4) % 3;
  text->matrix = dkMatrixConcat(textMatrix_, matrix_);
  text->pen = matrix_;
  text->field = marked_.field;
  text->attribs = marked_.attribs;
  DKTextPiece* copy = pool_.NewArray<DKTextPiece>(pieces.size());
  std::copy(pieces.begin(), pieces.end(), copy);
  for (std::size_t i = 0; i < pieces.size(); ++i) copy[i].change = marked_.change;
  text->pieces = copy;
  text->pieceCount = static_cast<std::uint32_t>(pieces.size());

  Rect box;
  bool any = false;
  // One walk gives both the box around all cells and the place where the text ends.
  const Point end = dkTextForEachChar(text, [&](const DKPlacedChar& c) {
    const Rect bounds = dkTextGetCellBox(text, c);
    box = any ? rectUnion(box, bounds) : bounds;
    any = true;
  });
  // Done before the return for texts without characters, and after text->matrix was taken from the
  // old value.
  textMatrix_ = dkMatrixConcat(dkMatrixTranslation(end.x, end.y), textMatrix_);
  if (leftText_ == LeftText::ForLetters && saved_.size() > textDepth_ && !areForeign(text))
    leftText_ = LeftText::ForMore;
  doubt(leftText_ == LeftText::ForMore);
  content_.heaped |= leftText_ == LeftText::ForLetters;
  if (!any) return;
  if (text->mode >= 4) {
    // The text is split in two: a copy that only clips waits for opEndText, and the rest is drawn
    // at once with the mode less 4. From 7 remains 3, which paints nothing, so that part is not
    // appended.
    DKText* clip = pool_.New<DKText>(*text);
    clip->mode = 7;
    clip->bbox = box;
    clip->gstate = snapshot();
    clipTexts_.push_back(clip);
    text->mode -= 4;
    if (text->mode == 3) return;
  }
  if (readsLayout_) {
    text->lines = marked_.lines;
    text->layout = dkTextPointsTake(marked_.text, pool_);
  }
  append(text, box);
}
