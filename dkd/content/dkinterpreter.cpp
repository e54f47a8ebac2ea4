/*
 * Turns a content program into a tree of visuals that hangs from content_.root. Run() reads
 * operands onto a stack until an operator comes, looks it up in a table, and run() checks it and
 * calls its method; the methods change the current matrix and state, or append objects to the
 * current group. What different programs might draw differently is passed to doubt() and mostly
 * carried out all the same. Objects share snapshots of the graphics state, so a change of gstate_
 * has to be followed by touch(). SetStart() comes before the first Run(), and Finish() after the
 * last one, since it notes what was left open.
 */
#include "dkd/content/dkinterpreter.h"

#include <algorithm>
#include <cmath>
#include <functional>

#include "dkd/font/dkfont.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkvisquery.h"
#include "global/vnkprogress.h"

namespace {

constexpr std::size_t kDeepestSave = 20000;
constexpr double kFar = 5e5;  // from the page: some programs draw nothing then
// When this many operands wait, the whole stack is emptied before the next value goes on it, so
// the newest ones are those that stay.
constexpr std::size_t kMostOperands = 1 << 16;
constexpr std::size_t kMostObjects = 3'000'000;  // of one page, its forms included

}  // namespace

// The content counts as complete from the start; only a limit that is met later, for saved states
// or for objects, takes that back.
DKInterpreter::DKInterpreter(DKDoc* doc, DKPageContent& content)
    : doc_(doc), content_(content), pool_(content.pool), budget_(kMostObjects) {
  gstate_.fill = gstate_.stroke = dkInitialColour();
  content_.root = pool_.New<DKGroup>();
  content_.root->kind = DKVisualKind::Group;
  content_.complete = true;
  group_ = content_.root;
}

void DKInterpreter::SetStart(const DKMatrix& matrix, const DKGState* start) {
  matrix_ = matrix;
  if (start) gstate_ = *start;
  touch();
}

const std::unordered_map<std::string_view, DKInterpreter::Operator>& DKInterpreter::operators() {
  using I = DKInterpreter;
  // Each entry has the method, the fewest operands it runs with, their kinds in the order they are
  // written, and the places where it may stand. Kinds are n number, N name, s string, a array, a
  // digit for an integer from 0 up to it, and a dash for anything. Places are p outside of paths
  // and texts, t in a text, a while a path is being built. MP asks for 0 operands but has the kind
  // N: without a name it still runs, though it is doubted.
  static const std::unordered_map<std::string_view, Operator> table = {
      {"q", {&I::opSave, 0, "", "pt"}},
      {"Q", {&I::opRestore, 0, "", "pt"}},
      {"cm", {&I::opConcat, 6, "", "pt"}},
      {"w", {&I::opLineWidth, 1}},
      {"J", {&I::opLineCap, 1, "2"}},
      {"j", {&I::opLineJoin, 1, "2"}},
      {"M", {&I::opMiterLimit, 1}},
      {"d", {&I::opDash, 2, "an"}},
      {"ri", {&I::opIntent, 1, "N"}},
      {"i", {&I::opFlatness, 1}},
      {"gs", {&I::opExtGState, 1, "N"}},
      {"m", {&I::opMove, 2, "", "pa"}},
      {"l", {&I::opLine, 2, "", "a"}},
      {"c", {&I::opCurve, 6, "", "a"}},
      {"v", {&I::opCurveV, 4, "", "a"}},
      {"y", {&I::opCurveY, 4, "", "a"}},
      {"h", {&I::opClose, 0, "", "a"}},
      {"re", {&I::opRectangle, 4, "", "pa"}},
      {"S", {&I::opStroke, 0, "", "pa"}},
      {"s", {&I::opCloseStroke, 0, "", "pa"}},
      {"f", {&I::opFill, 0, "", "pa"}},
      {"F", {&I::opFill, 0, "", "pa"}},
      {"f*", {&I::opFillEvenOdd, 0, "", "pa"}},
      {"B", {&I::opFillStroke, 0, "", "pa"}},
      {"B*", {&I::opFillStrokeEvenOdd, 0, "", "pa"}},
      {"b", {&I::opCloseFillStroke, 0, "", "pa"}},
      {"b*", {&I::opCloseFillStrokeEvenOdd, 0, "", "pa"}},
      {"n", {&I::opEndPath, 0, "", "pa"}},
      {"W", {&I::opClip, 0, "", "a"}},
      {"W*", {&I::opClipEvenOdd, 0, "", "a"}},
      {"cs", {&I::opFillSpace, 1, "N"}},
      {"CS", {&I::opStrokeSpace, 1, "N"}},
      {"sc", {&I::opFillColour, 1}},
      {"scn", {&I::opFillColour, 1}},
      {"SC", {&I::opStrokeColour, 1}},
      {"SCN", {&I::opStrokeColour, 1}},
      {"g", {&I::opFillGrey, 1}},
      {"G", {&I::opStrokeGrey, 1}},
      {"rg", {&I::opFillRGB, 3}},
      {"RG", {&I::opStrokeRGB, 3}},
      {"k", {&I::opFillCMYK, 4}},
      {"K", {&I::opStrokeCMYK, 4}},
      {"BT", {&I::opBeginText, 0, "", "p"}},
      {"ET", {&I::opEndText, 0, "", "t"}},
      {"Tf", {&I::opFont, 2, "Nn"}},
      {"Tc", {&I::opCharSpace, 1}},
      {"Tw", {&I::opWordSpace, 1}},
      {"Tz", {&I::opScale, 1}},
      {"TL", {&I::opLeading, 1}},
      {"Ts", {&I::opRise, 1}},
      {"Tr", {&I::opMode, 1, "7", "pt"}},
      {"Tm", {&I::opTextMatrix, 6, "", "t"}},
      {"Td", {&I::opMoveText, 2, "", "t"}},
      {"TD", {&I::opMoveTextLeading, 2, "", "t"}},
      {"T*", {&I::opNextLine, 0, "", "t"}},
      {"Tj", {&I::opShow, 1, "s", "t"}},
      {"TJ", {&I::opShowAdjusted, 1, "a", "t"}},
      {"'", {&I::opShowLine, 1, "s", "t"}},
      {"\"", {&I::opShowLineSpaced, 3, "nns", "t"}},
      {"Do", {&I::opXObject, 1, "N", "pt"}},
      {"sh", {&I::opShading, 1, "N", "p"}},
      {"BI", {&I::opInlineImage, 0, "", "p"}},
      {"MP", {&I::opMarkPoint, 0, "N"}},
      {"DP", {&I::opMarkPointProperties, 0, "N-"}},
      {"BMC", {&I::opBeginMark, 0, "N"}},
      {"BDC", {&I::opBeginMarkProperties, 0, "N-"}},
      {"EMC", {&I::opEndMark}},
      {"BX", {&I::opBeginCompatible}},
      {"EX", {&I::opEndCompatible}},
      {"d0", {&I::opGlyphWidth, 0, "nn"}},
      {"d1", {&I::opGlyphBox, 0, "nnnnnn"}},
  };
  return table;
}

// Runs may be nested, so scanner_, own_ and the resources are set here and put back by hand at the
// end. A return from the middle would leave scanner_ pointing at a scanner that is gone. The
// resources of outer programs stay on the stack for names this one lacks. `seams` has to be in
// ascending order.
void DKInterpreter::Run(std::string_view program, const DKDict* resources, std::span<const std::size_t> seams) {
  if (resources) resources_.push_back(resources);
  const DKDict* const outerOwn = std::exchange(own_, resources);
  DKScanner scanner(program);
  scanner.SetTarget(doc_, pool_);
  DKScanner* outer = std::exchange(scanner_, &scanner);
  const auto& table = operators();
  std::string_view word;
  // Whether two streams meet within a text in brackets.
  const auto isTorn = [&](std::size_t begin) {
    // Finds the first seam behind the start of the value; with seams at 10 and 50 and a value from
    // 10 on, that is 50. One the scanner has not passed yet does not matter.
    const auto seam = std::ranges::upper_bound(seams, begin);
    if (seam == seams.end() || *seam >= scanner.position()) return false;
    // Counts the brackets open at the seam. A backslash within a text hides the next character:
    // for "(a\(b" before the seam the depth is 1, not 2, and the value is torn.
    int depth = 0;
    for (std::size_t i = begin; i < *seam; ++i)
      if (depth > 0 && program[i] == '\\')
        ++i;
      else if (program[i] == '(' || (program[i] == ')' && depth > 0))
        depth += program[i] == '(' ? 1 : -1;
    return depth > 0;
  };
  while (scanner.SkipSpace() && budget_ > 0 && !(progress_ && progress_->Poll())) {
    if (scanner.Keyword(word)) {
      auto found = table.find(word);
      const bool literal = word == "true" || word == "false" || word == "null";
      const bool known = found != table.end() || literal;
      // Tries ever shorter beginnings, from 3 letters down, as no operator is longer. For "ETq"
      // the cut goes to 2, "ET" is found, and the scanner goes back by 1 so that "q" is read next.
      for (std::size_t cut = word.size(); found == table.end() && cut > 1; found = table.find(word.substr(0, cut))) {
        // A missing blank joins an operator with what follows: "Q1 0 0 1", "ETq". Otherwise the word means nothing.
        if (--cut > 3) cut = 3;
        if (table.count(word.substr(0, cut))) scanner.Seek(scanner.position() - (word.size() - cut));
      }
      // `known` was settled before the word was cut, so a joined word is doubted even between BX
      // and EX, where words that mean nothing are let pass.
      doubt(!known && (compatible_ == 0 || found != table.end()));
      if (found != table.end())
        run(found->second);
      else if (literal)
        operands_.push_back(word == "null" ? DKObj() : DKObj(word == "true"));
      // A word without meaning leaves the operands in place, and the next operator still gets
      // them.
      if (found != table.end()) operands_.clear();
      continue;
    }
    const std::size_t begin = scanner.position();
    if (*scanner.at() == '[' && showsArray()) {
      // What showsArray() takes never becomes an operand and so misses the checks in run(). They
      // are made up for here: a text is open, no path is begun, nothing stands before the array,
      // and no text in it is torn.
      doubt(!content_.open.text || !ops_.empty() || !operands_.empty() || isTorn(begin));
      operands_.clear();
      continue;
    }
    DKObj value;
    if (!scanner.Value(value, false)) break;
    doubt(value.type == DKType::Word || isTorn(begin));
    if (value.type == DKType::Word) continue;  // a stray bracket
    if (operands_.size() >= kMostOperands) operands_.clear();
    operands_.push_back(value);
  }
  operands_.clear();
  doubt(scanner.forgave());
  // append() counts the budget down and the loop above stops at 0, so the rest of the program is
  // missing from the content.
  if (budget_ == 0) {
    content_.complete = false;
    content_.cut = true;
  }
  scanner_ = outer;
  own_ = outerOwn;
  if (resources) resources_.pop_back();
}

// Whether all programs do the same with the operands.
bool DKInterpreter::isPlain(const Operator& operation) const {
  // Colour operators take as many operands as the colour space needs, which is not known here, so
  // only an empty stack is refused.
  if (operation.run == &DKInterpreter::opFillColour || operation.run == &DKInterpreter::opStrokeColour)
    return !operands_.empty();
  const bool path = operation.where.find('a') != operation.where.npos;  // boxes to clip by may be as large as they like
  const std::string_view kinds = operation.kinds;
  // More operands than needed are doubted too, although the operator runs: "1 2 w" sets the width
  // 2, as methods count from the top.
  if (operands_.size() != (kinds.empty() ? operation.operands : kinds.size())) return false;
  for (std::size_t i = 0; i < operands_.size(); ++i) {
    const DKObj& value = operands_[i];
    const char kind = kinds.empty() ? 'n' : kinds[i];
    // The digit itself is the upper bound: '7' lets Tr have 0 to 7. A real number fails here even
    // if it is whole.
    if (kind == '2' || kind == '7' ? value.type != DKType::Int || value.integer < 0 || value.integer > kind - '0'
        : kind == 'n'              ? !value.isNumber() || (!path && std::fabs(value.asReal()) > kFar)
        : kind == 'N'              ? value.type != DKType::Name
        : kind == 's'              ? value.type != DKType::String
        : kind == 'a'              ? value.type != DKType::Array
                                   : false)
      return false;
  }
  return true;
}

// A path has to be painted, or ended, before something else begins: some programs forget it there, others don't. The
// same holds for texts.
bool DKInterpreter::isInPlace(const Operator& operation) const {
  // What is to clip ends with the operator that paints it.
  const bool builds = operation.where == "a" || (operation.where == "pa" && operation.operands > 0);
  // Building operators are those that stand only in a path, W and W* among them, and m and re,
  // which share "pa" with the painting ones but take operands. After W only painting or ending is
  // in place.
  if (clip_ != Clip::None && builds) return false;
  // A begun path counts before an open text. With a path under way cm is out of place, for its
  // "pt" has no 'a'.
  return operation.where.find(!ops_.empty() ? 'a' : content_.open.text ? 't' : 'p') != operation.where.npos;
}

void DKInterpreter::run(const Operator& operation) {
  // Both checks come before the call, because the method may change the path, the clip or the text
  // they look at.
  doubt(!isPlain(operation));
  doubt(!isInPlace(operation));
  // A state saved within a text stays ForLetters while only Tf, Tj and Q follow. Anything else
  // before the matching Q, a further q included, makes it ForMore.
  if (leftText_ == LeftText::ForLetters && saved_.size() > textDepth_ && operation.run != &DKInterpreter::opFont &&
      operation.run != &DKInterpreter::opShow && operation.run != &DKInterpreter::opRestore)
    leftText_ = LeftText::ForMore;
  // With too few operands nothing is run, and Run() drops those that were there.
  if (operands_.size() >= operation.operands) (this->*operation.run)();
  // Boxes to clip by may be larger than anything.
  if ((operation.where == "a" && operation.operands > 0) || operation.run == &DKInterpreter::opMove)
    doubt(!points_.empty() && std::max(std::fabs(points_.back().x), std::fabs(points_.back().y)) > kFar);
}

void DKInterpreter::Finish() {
  // The counts are taken first, since ending the text and clearing the stack change them. Refused
  // saves are open as well and are added. The record is put back after opEndText().
  const DKLeftOpen open{saved_.size() + refused_, marks_.size(), content_.open.text, content_.open.restores};
  opEndText();
  content_.open = open;
  saved_.clear();
  group_ = content_.root;
}

// Operands are counted from the last one written: in "1 0 0 1 50 60 cm" number(0) is 60 and
// number(5) is the first 1.
double DKInterpreter::number(std::size_t fromTop) const {
  return operand(fromTop).asReal();
}
DKObj DKInterpreter::operand(std::size_t fromTop) const {
  return fromTop < operands_.size() ? operands_[operands_.size() - 1 - fromTop] : DKObj();
}

// Looks from the innermost resources outwards and gives the value as it stands there, perhaps a
// reference; resource() resolves it.
DKObj DKInterpreter::resourceRef(DKName category, DKName name) {
  if (!name) return {};
  const DKObj* found = nullptr;
  std::size_t i = resources_.size();
  while (!found && i > 0) found = dkDictFind(dkDictGetDict(resources_[--i], category), name);
  // `i` still points at the dictionary that had the name. Names found elsewhere than in the
  // program's own resources, or nowhere, are noted as borrowed. A program without resources of its
  // own borrows too, but is not doubted for it.
  if (!found || resources_[i] != own_) content_.borrowed.emplace(category, name);
  // Most programs find nothing then, and some another font.
  doubt(found ? own_ && resources_[i] != own_ : category != DKN.Properties);
  return found ? *found : DKObj();
}
// Goes outwards like resourceRef(), but lets the loader judge each dictionary, as the value may be
// a name or a whole colour space. Without any resources the loader is asked once with none.
const DKColourSpace* DKInterpreter::colourSpace(const DKObj& value) {
  const DKColourSpace* space = nullptr;
  std::size_t i = resources_.size();
  while (!space && i > 0) space = dkColourLoadSpace(doc_, value, resources_[--i]);
  if (value.asName() && (!space || resources_[i] != own_)) content_.borrowed.emplace(DKN.ColorSpace, value.name);
  doubt(!space && !value.isNull() && !resources_.empty());
  return resources_.empty() ? dkColourLoadSpace(doc_, value, nullptr) : space;
}
DKObj DKInterpreter::resource(DKName category, DKName name) {
  return dkDocResolve(doc_, resourceRef(category, name));
}

const DKGState* DKInterpreter::snapshot() {
  // One copy serves all objects until the state changes again, so it must not be altered once it
  // is handed out.
  if (!shared_) shared_ = pool_.New<DKGState>(gstate_);
  return shared_;
}

void DKInterpreter::append(DKVisual* visual, const Rect& bbox) {
  // The object that uses up the budget is still appended; Run() stops before the next word.
  if (budget_ > 0) --budget_;
  visual->gstate = snapshot();
  visual->layer = layer_;
  visual->locked = marked_.locked;
  content_.locks |= marked_.locked;
  visual->bbox = bbox;
  // Holds for one object only; the next one begins without it.
  marked_.lineUid = nullptr;
  if (dkVisHasAxes(visual)) visual->axes = marked_.axes;
  dkGroupAppend(group_, visual);
}

// ---- The graphics state

void DKInterpreter::opSave() {
  if (content_.open.text && leftText_ == LeftText::No) leftText_ = LeftText::ForLetters;
  // A refused save is only counted, so that its Q can be matched. Changes made after it stay in
  // force beyond that Q.
  if (saved_.size() >= kDeepestSave) {
    ++refused_;
    content_.complete = false;
    return;
  }
  saved_.push_back({matrix_, gstate_, text_, outerFont_, group_});
}

void DKInterpreter::opRestore() {
  if (content_.open.text && saved_.size() <= textDepth_) leftText_ = LeftText::ForMore;
  // Refused saves are the innermost ones, so their restores come first. After 20001 q the first Q
  // only lowers the count, and the second brings a state back.
  if (refused_ > 0) {
    --refused_;
    return;
  }
  if (saved_.empty()) ++content_.open.restores;
  if (saved_.empty() || saved_.back().group == nullptr) return;  // nullptr bounds what a form may restore
  // A reference into the stack, so everything has to be copied out before pop_back().
  const Saved& s = saved_.back();
  matrix_ = s.matrix;
  gstate_ = s.gstate;
  text_ = s.text;
  outerFont_ = s.outerFont;
  // This also leaves groups begun since the save; opEndMark() then sees that its group is no
  // longer the current one.
  group_ = s.group;
  saved_.pop_back();
  touch();
}

void DKInterpreter::opConcat() {
  const DKMatrix m{number(5), number(4), number(3), number(2), number(1), number(0)};
  // The matrix is kept beside gstate_, not in it, so the snapshot stays good and no touch() is
  // needed. A matrix without an inverse is applied too.
  matrix_ = dkMatrixConcat(m, matrix_);
  DKMatrix back;
  doubt(!calcInverseMatrix(back, m));  // some draw a line for what is pressed flat
}

void DKInterpreter::opLineWidth() {
  doubt(number(0) < 0);
  gstate_.lineWidth = std::fabs(number(0));
  touch();
}
void DKInterpreter::opLineCap() {
  // Values out of range go to the nearest end: 5 becomes 2. isPlain() has doubted them by then.
  gstate_.lineCap = static_cast<int>(std::clamp<std::int64_t>(operand(0).asInt(), 0, 2));
  touch();
}
void DKInterpreter::opLineJoin() {
  gstate_.lineJoin = static_cast<int>(std::clamp<std::int64_t>(operand(0).asInt(), 0, 2));
  touch();
}
void DKInterpreter::opMiterLimit() {
  gstate_.miterLimit = std::max(1.0, number(0));
  touch();
}
void DKInterpreter::opFlatness() {
  gstate_.flatness = number(0);
  touch();
}
void DKInterpreter::opIntent() {
  gstate_.intent = operand(0).asName();
  touch();
}

// Lengths below 0 make no sense; the dash that holds is then kept.
static void setDash(VNKChain& pool, DKDash& dash, const DKArray* array, double phase) {
  const std::uint32_t count = std::min<std::uint32_t>(dkArrayGetCount(array), 64);
  // The lengths lie in the pool because the dash keeps only a pointer to them, and copies of the
  // state share it. At most 64 are kept.
  double* lengths = pool.NewArray<double>(count);
  double total = 0;
  for (std::uint32_t i = 0; i < count; ++i) {
    lengths[i] = dkArrayGet(array, i).asReal();
    // Leaves before `dash` is assigned, which is how the old one stays.
    if (lengths[i] < 0) return;
    total += lengths[i];
  }
  // [3 2] adds up to 5 and is taken; [0 0] adds up to 0 and gives the plain dash.
  dash = total > 0 ? DKDash{lengths, count, phase} : DKDash();  // only empty dashes: a solid line
}

void DKInterpreter::opDash() {
  // Lines and gaps have a length, at least together.
  double all = 0, least = number(0);
  const DKArray* lengths = operand(1).asArray();
  for (std::uint32_t i = 0; i < dkArrayGetCount(lengths); ++i) {
    all += dkArrayGet(lengths, i).asReal();
    least = std::min(least, dkArrayGet(lengths, i).asReal());
  }
  doubt(lengths && !std::all_of(lengths->begin(), lengths->end(), std::mem_fn(&DKObj::isNumber)));
  doubt(least < 0 || (dkArrayGetCount(lengths) > 0 && all == 0));
  setDash(pool_, gstate_.dash, operand(1).asArray(), number(0));
  touch();
}

void DKInterpreter::opExtGState() {
  doubt(content_.uncoloured);  // for some programs it may set colours there, and for others nothing
  applyExtGState(resource(DKN.ExtGState, operand(0).asName()).asDict());
}

// Keys with an operator of their own set the same fields as that operator. All others are gathered
// in `ext`, and some of them set a field besides. A key that is not in the dictionary leaves its
// part of the state as it was.
void DKInterpreter::applyExtGState(const DKDict* dict) {
  if (!dict) return;
  DKDict* merged = nullptr;
  for (const DKDictEntry& entry : *dict) {
    const DKObj value = dkDocResolve(doc_, entry.value);
    const std::string_view key = entry.key->view();
    // What has an operator of its own is kept as if that had been used.
    if (key == "Type") continue;
    if (key == "LW") {
      gstate_.lineWidth = std::fabs(value.asReal());
    } else if (key == "LC") {
      gstate_.lineCap = static_cast<int>(std::clamp<std::int64_t>(value.asInt(), 0, 2));
    } else if (key == "LJ") {
      gstate_.lineJoin = static_cast<int>(std::clamp<std::int64_t>(value.asInt(), 0, 2));
    } else if (key == "ML") {
      gstate_.miterLimit = std::max(1.0, value.asReal());
    } else if (key == "D") {
      setDash(pool_, gstate_.dash, dkArrayGet(value.asArray(), 0).asArray(), dkArrayGet(value.asArray(), 1).asReal());
    } else if (key == "Font") {
      if (const DKArray* font = value.asArray(); font && font->count >= 2)
        setFont(font->items[0], dkArrayGet(font, 1).asReal());
    } else {
      if (key == "ca") gstate_.fillAlpha = std::clamp(value.asReal(1), 0.0, 1.0);
      if (key == "CA") gstate_.strokeAlpha = std::clamp(value.asReal(1), 0.0, 1.0);
      if (key == "BM") gstate_.blend = dkBlendFromName(value);
      if (key == "SMask") {
        doubt(!value.asDict() && outerMask_);
        // Anything but a dictionary, such as the name None, takes the mask away. The matrix is the
        // one in force now, since later cm operators must not move the mask.
        gstate_.softMask = value.asDict();
        gstate_.softMaskMatrix = matrix_;
      }
      // Copied once, before the first change, because snapshots handed out earlier still point to
      // the old dictionary.
      if (!merged) merged = dkDictCopy(doc_, pool_, gstate_.ext);

      // The entry goes in unresolved, so a reference stays a reference.
      dkDictPut(merged, entry.key, entry.value);
    }
  }
  if (merged) gstate_.ext = merged;
  touch();
}

// ---- Marked content

void DKInterpreter::mark(DKMark::Type type) {
  const bool withProperties = type == DKMark::PointWithProperties || type == DKMark::BeginWithProperties;
  const bool begins = type == DKMark::Begin || type == DKMark::BeginWithProperties;
  // With properties the tag lies below them on the stack; without, it is on top.
  const DKName tag = operand(withProperties ? 1 : 0).asName();
  DKObj properties = withProperties ? operand(0) : DKObj();
  if (const DKName name = properties.asName()) properties = resourceRef(DKN.Properties, name);

  // Properties found under this name in the resources take the place of those given; if there are
  // none, the given ones stay.
  if (const DKName para = dkTextPointGetParaName(tag, properties)) {
    if (const DKObj found = resource(kParaCategory, para); !found.isNull()) properties = found;
  }

  static const DKName kOldWordSpace = dkNameCreate("VelnoTw"), kTw = dkNameCreate("Tw");  // of old versions
  // This point sets the word space as Tw would; without the key the present value stays.
  if (type == DKMark::PointWithProperties && tag == kOldWordSpace)
    text_.wordSpace = dkDictGetReal(dkDocResolve(doc_, properties).asDict(), kTw, text_.wordSpace);

  // Layer and lock are noted before dkMarkRead() can change marked_, for opEndMark() puts back
  // these older values.
  OpenMark open{layer_, nullptr, 0, marked_.locked};
  open.meaning = dkMarkRead(marked_, type, tag, properties, pool_);
  if (open.meaning == DKMarkMeaning::Group) {
    // openSelectGroup() pushes its own entry on marks_, hence the return before the push below.
    // Where groups are too deep the mark is kept as a plain object, and what follows goes into the
    // current group.
    if (group_->depth < kDeepestGroup) return openSelectGroup(properties);
    open.meaning = DKMarkMeaning::Object;
  }
  // Every beginning is pushed, even one that makes no object, so that each EMC finds its partner.
  if (begins) marks_.push_back(open);
  if (open.meaning != DKMarkMeaning::Object) return;
  if (begins && tag == DKN.OC && !properties.isNull()) {
    const DKObj layer = dkDocResolve(doc_, properties);
    // The new link points to the layer around it, so nested layers form a chain. It is set before
    // append(), which puts the mark itself into the layer too.
    if (layer.type == DKType::Dict) layer_ = pool_.New<DKLayerLink>(layer, layer_);
  }
  auto* object = pool_.New<DKMark>();
  object->kind = DKVisualKind::Mark;
  object->type = type;
  object->tag = tag;
  object->properties = properties;
  append(object, {});
}

void DKInterpreter::opMarkPoint() {
  mark(DKMark::Point);
}
void DKInterpreter::opMarkPointProperties() {
  mark(DKMark::PointWithProperties);
}
void DKInterpreter::opBeginMark() {
  mark(DKMark::Begin);
}
void DKInterpreter::opBeginMarkProperties() {
  mark(DKMark::BeginWithProperties);
}

void DKInterpreter::openSelectGroup(const DKObj& properties) {
  auto* group = pool_.New<DKGroup>();
  group->kind = DKVisualKind::Group;
  group->type = DKGroup::Type::Select;
  group->depth = group_->depth + 1;
  group->properties = properties;
  // Appended while the parent is still current and the lock still set: the group hangs in its
  // parent and carries the lock itself.
  append(group, {1e6, -1e6, -1e6, 1e6});  // until its end is met
  marks_.push_back({layer_, group, saved_.size(), marked_.locked, DKMarkMeaning::Group});
  marked_.locked = false;  // the group's own mark holds for what is in it
  group_ = group;
}

// The end of a user's group counts only where it leaves no clip and no saved state open, else objects would change
// their order.
void DKInterpreter::opEndMark() {
  if (marks_.empty()) return;  // closes nothing, and would not when it is written again
  const OpenMark open = marks_.back();
  marks_.pop_back();
  // Set back before the end mark is appended, so that mark already lies outside the layer, unlike
  // the one that began it.
  layer_ = open.layer;
  marked_.locked = open.locked;
  // A group ends only at the save depth it began with. For a group begun at depth 0 and then "q
  // EMC Q", the depth at EMC is 1: the group stays open and later objects still go into it.
  if (open.meaning == DKMarkMeaning::Object) {
    mark(DKMark::End);
  } else if (open.group && group_ == open.group && saved_.size() == open.depth) {
    dkVisUpdateBounds(open.group);
    group_ = open.group->parent;
  }
}

// ---- Type 3 glyphs

// Letters begin with one of these.
void DKInterpreter::opGlyphWidth() {
  // Doubted where an object was appended or a path begun before it.
  doubt(content_.root->first || !ops_.empty());
}
void DKInterpreter::opGlyphBox() {
  opGlyphWidth();
  // From here on opExtGState() doubts each gs.
  content_.uncoloured = true;
}
