/*
 * Writes a tree of visual objects back as PDF content operators and gathers the resources that
 * those operators name. Write and WriteForm walk the tree through children, which hands the
 * objects to the write overload for their kind. Before painting, the sync methods compare the
 * wanted graphics state with state_, the mirror of what a reader of the output would hold by now,
 * and put out the differences. So save and restore must move state_ together with q and Q. Names
 * come from resource, which keeps an old name where one exists. What can't stand between BT and ET
 * needs endText first.
 */
#include "dkd/content/dkcontentwrite.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

#include "dkd/content/dkmovedcopy.h"
#include "dkd/document/dkdoc.h"
#include "dkd/file/dkscan.h"
#include "dkd/file/dkserialiser.h"
#include "dkd/file/dkstream.h"
#include "dkd/font/dkfont.h"
#include "dkd/layout/dkgalleyio.h"
#include "dkd/layout/dklinesio.h"
#include "dkd/object/dkdictmatrix.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dktreeedit.h"
#include "global/vnknumbers.h"

namespace {

constexpr int kMatrixDecimals = 6;

// What an ExtGState entry has to be set to when it no longer holds.
DKObj defaultOf(DKName key) {
  const std::string_view text = key->view();
  if (text == "ca" || text == "CA") return DKObj(1);
  if (text == "BM") return DKObj(DKN.Normal);
  if (text == "SMask") return DKObj(DKN.None);
  if (text == "AIS" || text == "OP" || text == "op" || text == "SA") return DKObj(false);
  if (text == "TK") return DKObj(true);
  if (text == "OPM") return DKObj(0);
  if (text == "TR2" || text == "BG2" || text == "UCR2" || text == "HT") return DKObj(DKN.Default);
  // Null tells syncExt that the key has no known default, so such an entry is left as it is.
  return {};
}

// Whether a pen stays round: then the line's width can be told in page space.
bool isRound(const DKMatrix& m, double& scale) {
  double sx, sy;
  dkMatrixGetScale(m, sx, sy);
  // The root of the determinant's size is the factor for line widths: a pen of 2 0 0 2 gives 2, so
  // a width of 1.5 becomes 3 on the page.
  scale = std::sqrt(std::fabs(m.a * m.d - m.b * m.c));
  // Round means that both axes are equally long within one percent and nearly at right angles. A
  // pen of 2 0 0 1 fails, as its lengths differ by 1 and only 0.02 is allowed.
  return std::fabs(sx - sy) <= 0.01 * std::max(sx, sy) && std::fabs(m.a * m.c + m.b * m.d) <= 0.01 * sx * sy;
}

// Writes the dictionary out and reads it back through the document, so the result shares no memory
// with the original.
DKObj copyForDocument(DKDoc* doc, const DKDict* dict) {
  std::string text;
  DKValueWriter().AppendDict(text, dict);
  return dkDocReadValue(doc, text);
}

// The key under which known_ finds an object. A numbered object gives its number whether it comes
// as a reference or already loaded, so both forms share one resource name; a direct one is told by
// its address.
std::uint64_t identityOf(const DKObj& object) {
  if (object.type == DKType::Ref) return object.ref;
  if (const DKDict* dict = object.asDict()) return dict->ref ? dict->ref : reinterpret_cast<std::uint64_t>(dict);
  if (object.type == DKType::Array)
    return object.array->ref ? object.array->ref : reinterpret_cast<std::uint64_t>(object.array);
  return reinterpret_cast<std::uint64_t>(object.name);
}

}  // namespace

DKContentWriter::DKContentWriter(DKDoc* doc, const DKDict* old, DKDict* resources, int decimals)
    : doc_(doc), old_(old), resources_(resources), decimals_(decimals) {
  // Content starts in black, so a first object in that same colour needs no colour operator.
  state_.fill = state_.stroke = dkInitialColour();
  for (const DKDictEntry& category : *old_) {
    const DKDict* entries = dkDictGetDict(old_, category.key);
    if (!entries) continue;
    for (const DKDictEntry& entry : *entries) {
      if (category.key != DKN.ExtGState) {
        // The old names are only noted here, not yet used; an entry reaches the new resources when
        // something written asks for it. Where two names stand for one object, emplace keeps the
        // first.
        known_[category.key].emplace(identityOf(entry.value), Known{entry.key});
      } else if (const DKDict* state = dkDictGetDict(entries, entry.key)) {
        // Graphics states are known by their written text instead of their identity, because
        // syncExt builds new dictionaries that can equal an old one in content.
        std::string text;
        DKValueWriter().AppendDict(text, state);
        knownStates_.emplace(std::move(text), Known{entry.key});
      }
    }
  }
}

// ---- Tokens

void DKContentWriter::number(double value, int decimals) {
  vnkAppendFixed(out_, value, decimals);
  out_ += ' ';
}
void DKContentWriter::setting(double& current, double value, int decimals, std::string_view operation) {
  // A current value of NaN fails this test, so a setting that WriteForm marked as unknown is
  // written out at its first use.
  if (std::fabs(current - value) < 1e-6) return;
  number(current = value, decimals);
  word(operation);
}
void DKContentWriter::setting(int& current, int value, std::string_view operation) {
  if (current == value) return;
  out_ += std::to_string(current = value) + ' ';
  word(operation);
}
void DKContentWriter::point(Point p) {
  number(p.x, decimals_);
  number(p.y, decimals_);
}
void DKContentWriter::matrix(const DKMatrix& m) {
  for (const double each : {m.a, m.b, m.c, m.d}) {
    // Small factors need their own digits, or a small picture collapses.
    const double size = std::fabs(each);
    // A factor below 0.1 gets one more decimal for each leading zero place: 0.002 has a logarithm
    // of about -2.7, floored to -3, and so 9 decimals. 15 is the limit, and zero is kept away from
    // the logarithm.
    number(each, size == 0 || size >= 0.1
                     ? kMatrixDecimals
                     : std::min(15, kMatrixDecimals + static_cast<int>(-std::floor(std::log10(size)))));
  }
  number(m.e, decimals_ + 1);
  number(m.f, decimals_ + 1);
}
void DKContentWriter::word(std::string_view text) {
  out_ += text;
  out_ += '\n';
}
void DKContentWriter::name(DKName name) {
  dkAppendName(out_, name);
  out_ += ' ';
}

// Returns the name for an object in a category. The first use enters it in the new resources;
// later uses find it marked as used and just return the name.
DKName DKContentWriter::resource(DKName category, const DKObj& object, std::string_view prefix) {
  Known& known = known_[category][identityOf(object)];
  if (!known.used) known = {addResource(category, known.name, object, prefix), true};
  return known.name;
}

// Puts the object into the new resources under its usual name, or under a fresh one if that is
// null.
DKName DKContentWriter::addResource(DKName category, DKName usual, const DKObj& object, std::string_view prefix) {
  DKDict* entries = dkDictMakeDict(resources_, category);

  const DKDict* old = dkDictGetDict(old_, category);
  DKName name = usual;
  // Counting starts at the number of entries, so with two fonts the first try is F2. Names from
  // the old resources are passed over too, since their objects may still come and claim them.
  for (std::uint32_t i = entries->count; !name; ++i) {
    const DKName candidate = dkNameCreate(std::string(prefix) + std::to_string(i));
    if (!dkDictFind(entries, candidate) && !dkDictFind(old, candidate)) name = candidate;
  }
  const DKDict* dict = object.asDict();
  // A dictionary or array with its own number is entered as a reference, so that it isn't written
  // a second time inside the resources.
  const DKRef ref = dict ? dict->ref : object.type == DKType::Array ? object.array->ref : 0;
  DKObj value = ref ? DKObj::Ref(ref) : object;
  // The properties of a mark may stand in the page's content, which is released before the document.
  if (category == DKN.Properties && !usual && value.type == DKType::Dict) value = copyForDocument(doc_, value.dict);
  dkDictPut(entries, name, value);
  return name;
}

// ---- State

void DKContentWriter::save() {
  // q may not stand inside a text object, so an open one is closed before the state is pushed.
  endText();
  saved_.push_back(state_);
  word("q");
}
void DKContentWriter::restore() {
  endText();
  // Needs a matching save before it, since the last saved state is taken unchecked. Q brings back
  // the reader's old settings, and state_ has to follow or later differences would be wrong.
  state_ = saved_.back();
  saved_.pop_back();
  word("Q");
}
// Does nothing when no text is open, so callers needn't check.
void DKContentWriter::endText() {
  if (inText_) word("ET");
  inText_ = false;
}

// Makes the fill or stroke colour the wanted one, writing the space only if it changes. A colour
// without a space asks for nothing.
void DKContentWriter::colour(DKColour& current, const DKColour& wanted, bool stroke) {
  if (!wanted.space) return;
  // A pattern that came into a form from outside lies elsewhere than the same one set within it.
  if (dkColourEqual(current, wanted) && !(inForm_ && wanted.isPattern() && current.values != wanted.values)) return;
  using Family = DKColourSpace::Family;
  // The space of patterns paints nothing until one is chosen, and only its own operator takes a choice back.
  const bool isUnset = wanted.isPattern() && wanted.pattern.isNull();
  // Device spaces are skipped here because their operators below select the space and the colour
  // at once.
  if (!wanted.space->isDevice() && (isUnset || current.space != wanted.space)) {
    const DKObj& source = wanted.space->source;
    name(source.asName() ? source.name : resource(DKN.ColorSpace, source, "Cs"));
    word(stroke ? "CS" : "cs");
  }
  if (isUnset) {
    current = wanted;
    return;
  }
  for (std::size_t i = 0; i < wanted.space->components; ++i) number(wanted.values[i], 5);
  if (wanted.space->isDevice()) {
    const Family family = wanted.space->family;
    const std::string_view operation = family == Family::Gray ? "Gg" : family == Family::RGB ? "RGrg" : "Kk";
    // Each string holds the stroking operator in its first half and the filling one in its second:
    // RGrg gives RG for strokes and rg for fills.
    word(operation.substr(stroke ? 0 : operation.size() / 2, operation.size() / 2));
  } else {
    if (wanted.isPattern()) name(resource(DKN.Pattern, wanted.pattern, "P"));
    word(stroke ? "SCN" : "scn");
  }
  current = wanted;
}

// A soft mask stands in the space that held when it was set. The page's own space holds here, so the mask's form gets
// the difference into its matrix.
const DKDict* DKContentWriter::movedMask(const DKGState& wanted) {
  const DKStream* form = dkDictGet(wanted.softMask, DKN.G).asStream();
  if (!form || dkMatrixIsIdentity(wanted.softMaskMatrix)) return wanted.softMask;
  const DKMatrix place = dkMatrixConcat(dkDictGetMatrix(form->dict, DKN.Matrix), wanted.softMaskMatrix);
  // The change goes into a copy, because other states may point to the same mask dictionary.
  DKDict* mask = dkDictCopy(doc_, doc_->pool, wanted.softMask);
  dkDictPut(mask, DKN.G, dkDocGetMovedCopy(doc_, dkDictGet(wanted.softMask, DKN.G), place));
  return mask;
}

// Brings the ExtGState entries in line with the wanted ones. A gs operator changes only the keys
// it lists, so entries that held before and are now absent must be set back by name: going from ca
// 0.5 to a state without ca writes ca 1.
void DKContentWriter::syncExt(const DKGState& wanted) {
  const DKDict* current = state_.ext;
  if (current == wanted.ext) return;
  state_.ext = wanted.ext;
  DKDict* dict = dkDictCopy(doc_, doc_->pool, wanted.ext);

  if (wanted.softMask) dkDictPut(dict, DKN.SMask, DKObj(const_cast<DKDict*>(movedMask(wanted))));
  if (current) {
    for (const DKDictEntry& entry : *current) {
      const DKObj usual = defaultOf(entry.key);
      if (!dkDictFind(dict, entry.key) && !usual.isNull()) dkDictPut(dict, entry.key, usual);
    }
  }
  if (dict->count == 0) return;
  std::string text;
  DKValueWriter().AppendDict(text, dict);
  // States with the same text share one entry and so one name, even if they were built from
  // different dictionaries.
  Known& known = knownStates_[text];
  if (!known.used) known = {addResource(DKN.ExtGState, known.name, DKObj(dict), "Gs"), true};
  // The same name is already in force, so a second gs would change nothing.
  if (known.name == state_.extName) return;
  name(state_.extName = known.name);
  word("gs");
}

void DKContentWriter::syncCommon(const DKGState& wanted) {
  setting(state_.flatness, wanted.flatness, 3, "i");
  if (state_.intent != wanted.intent && wanted.intent) {
    name(state_.intent = wanted.intent);
    word("ri");
  }
  syncExt(wanted);
}

// The scale turns pen units into those of the current space. Callers pass 1 when the pen's matrix
// will itself be written, or when a form counts widths in its own space.
void DKContentWriter::syncStroke(const DKGState& wanted, double scale) {
  colour(state_.stroke, wanted.stroke, true);
  setting(state_.lineWidth, wanted.lineWidth * scale, 5, "w");
  setting(state_.lineCap, wanted.lineCap, "J");
  setting(state_.lineJoin, wanted.lineJoin, "j");
  setting(state_.miterLimit, wanted.miterLimit, 4, "M");
  // Lengths and phase are kept in one list, the phase last, so that one comparison covers both.
  // Lengths 3 and 2 with phase 1 at scale 2 become 6, 4, 2 and are written as [6 4] 2 d. A solid
  // line is the empty list, written as [] 0 d.
  std::vector<double> dash;
  for (std::uint32_t i = 0; i < wanted.dash.count; ++i) dash.push_back(wanted.dash.lengths[i] * scale);
  if (wanted.dash.count) dash.push_back(wanted.dash.phase * scale);
  if (dash == state_.dash) return;
  out_ += '[';
  for (std::size_t i = 0; i + 1 < dash.size(); ++i) number(dash[i], 5);
  out_ += "] ";
  number(dash.empty() ? 0 : dash.back(), 5);
  word("d");
  state_.dash = std::move(dash);
}

template <class Text>
void DKContentWriter::syncText(const Text& wanted) {
  if (wanted.font) {
    const DKName font = resource(DKN.Font, wanted.fontObject, "F");
    // Tf sets font and size together, so a change in either writes both.
    if (font != state_.font || wanted.size != state_.fontSize) {
      name(state_.font = font);
      number(state_.fontSize = wanted.size, 6);
      word("Tf");
    }
  }
  setting(state_.charSpace, wanted.charSpace, 6, "Tc");
  setting(state_.wordSpace, wanted.wordSpace, 6, "Tw");
  // Tz takes percent, so a scale of 1 is compared and written as 100.
  setting(state_.scale, wanted.scale * 100, 6, "Tz");
  setting(state_.rise, wanted.rise, 6, "Ts");
  setting(state_.mode, wanted.mode, "Tr");
}

// ---- Objects

void DKContentWriter::Write(const DKGroup* page) {
  children(page);
  endText();
  for (; openMarks_ > 0; --openMarks_) word("EMC");
}

// A form begins with the state that holds where it is drawn. Only what its group surely sets there is relied on. Its
// box clips by itself.
void DKContentWriter::WriteForm(const DKGroup* form, const DKMatrix& toForm) {
  // NaN equals nothing, not even itself, so numbers set to it are written at first use. The
  // integers below take -1 for the same end, and a dash list holding NaN never equals a wanted
  // one.
  constexpr double kUnknown = std::numeric_limits<double>::quiet_NaN();
  inForm_ = true;
  state_.fill = form->gstate->fill;
  state_.stroke = form->gstate->stroke;
  state_.lineWidth = state_.miterLimit = state_.flatness = kUnknown;
  state_.lineCap = state_.lineJoin = state_.mode = -1;
  state_.dash = {kUnknown};
  state_.charSpace = state_.wordSpace = state_.scale = state_.leading = state_.rise = kUnknown;
  state_.intent = form->gstate->intent;
  // A transparency group starts with its own blend mode, alpha and soft mask, so the state outside
  // can't be relied on there.
  state_.ext = form->transparency ? nullptr : form->gstate->ext;
  if (!dkMatrixIsIdentity(toForm)) {
    for (const double each : {toForm.a, toForm.b, toForm.c, toForm.d, toForm.e, toForm.f}) number(each, 12);
    word("cm");
  }
  // When the first child is the form's box, its children are written directly and its clip is not
  // repeated.
  Write(dkVisIsFormBox(form->first) ? static_cast<const DKGroup*>(form->first) : form);
}

void DKContentWriter::children(const DKGroup* group) {
  // The lock is lifted for this group's own children and put back at the end, so that the group
  // leaves it as it found it.
  const bool outer = std::exchange(said_.locked, false);
  const auto mark = [&](const DKVisual* next) {
    const std::string marks = dkMarkObject(said_, next);
    if (marks.empty()) return;
    // Marks from dkMarkObject go outside text objects, so a run of text is broken only where there
    // is one to write.
    endText();
    out_ += marks;
  };
  for (const DKVisual* each = group->first; each; each = each->next) {
    if (each->excluded) continue;
    mark(each);
    dkVisVisit(each, [this](const auto* object) { write(object); });
  }
  // One more call with no next object lets marks due after the last child come out.
  mark(nullptr);
  said_.locked = outer;
}

void DKContentWriter::write(const DKGroup* group) {
  if (group->type == DKGroup::Type::Form)
    form(group);
  else
    group->type == DKGroup::Type::Select ? selectGroup(group) : clipGroup(group);
}

// Writes the path's points in order, each first taken through toPen if given. Moves and lines use
// one point, curves three, and closing uses none, so the points must match the operations.
void DKContentWriter::appendPath(const DKPath& path, const DKMatrix* toPen) {
  const Point* p = path.points;
  const auto next = [&] { point(toPen ? dkPointTransform(*p, *toPen) : *p), ++p; };
  for (std::uint32_t i = 0; i < path.opCount; ++i) {
    switch (path.ops[i]) {
      case DKPath::Move:
        next();
        word("m");
        break;
      case DKPath::Line:
        next();
        word("l");
        break;
      case DKPath::Curve:
        next();
        next();
        next();
        word("c");
        break;
      default:
        word("h");
        break;
    }
  }
}

void DKContentWriter::write(const DKPathObject* object) {
  if (!object->fill && !object->stroke) return;
  endText();
  if (pageNumber_ && object->lineUid) out_ += dkLinePointWrite(object->lineUid);
  double scale = 1;
  DKMatrix toPen;
  // The pen's own matrix is needed only if it isn't round and can be inverted. The points are then
  // written through the inverse, and the cm below puts them back in place while it shapes the
  // line.
  const bool withPen = object->stroke && !isRound(object->pen, scale) && calcInverseMatrix(toPen, object->pen);
  // All settings are made before save, so they still hold after the restore below and the next
  // object needn't repeat them.
  syncCommon(*object->gstate);
  if (object->fill) syncFill(*object->gstate);
  if (object->stroke) syncStroke(*object->gstate, withPen ? 1 : scale);
  if (withPen) {
    save();
    matrix(object->pen);
    word("cm");
    // The pen's space may be much coarser than the page.
    const int more = static_cast<int>(std::ceil(std::log10(std::max(scale, 1e-6))));
    // A pen scale of 100 gives 2 more decimals, since a rounding step in pen space is then 100
    // times as large on the page. The clamp never goes below the usual number.
    const int decimals = std::exchange(decimals_, std::clamp(decimals_ + more, decimals_, 9));
    appendPath(object->path, &toPen);
    decimals_ = decimals;
  } else {
    appendPath(object->path);
  }
  const std::string_view operation = object->fill && object->stroke ? "B*" : object->fill ? "f*" : "S*";
  // The star is kept only for an even-odd fill; otherwise one letter remains, so a plain stroke is
  // S.
  word(operation.substr(0, object->fill && object->evenOdd ? 2 : 1));
  if (withPen) restore();
}

// What the layout of the text is to remember; other programs pass over it.
std::string DKContentWriter::textPoints(const DKText* text) {
  if (pageNumber_ == 0) return {};
  return dkMarkText(said_, doc_, text, [this](const DKDict* para) {
    // The page number in the prefix gives names such as Para3-0, which keeps paragraphs of
    // different pages apart.
    return resource(kParaCategory, DKObj(const_cast<DKDict*>(para)), "Para" + std::to_string(pageNumber_) + '-');
  });
}

void DKContentWriter::write(const DKText* object) {
  // The glyphs of a Type 3 font are little pages that begin with the whole state; line widths count in their space.
  const bool pages = object->font->kind() == DKFont::Kind::Type3;
  const int painting = object->mode & 3;
  // What only lacks room will be seen again, in its colour.
  const bool waits = painting == 3 && object->layout && object->layout->frame->overset;
  // The low two bits of the mode tell the painting: 0 fills, 1 strokes, 2 does both and 3 does
  // neither. Modes 4 to 7 paint alike and also clip, so the mask serves them too.
  const bool fill = pages || painting == 0 || painting == 2 || waits, stroke = pages || painting == 1 || painting == 2;
  double scale = 1;
  DKMatrix toPen;
  const bool withPen = stroke && !pages && !isRound(object->pen, scale) && calcInverseMatrix(toPen, object->pen);
  // The save below can't happen inside a text object. Text without a special pen may stay in the
  // one that is open.
  if (withPen) endText();
  syncCommon(*object->gstate);
  if (fill) syncFill(*object->gstate);
  if (stroke) syncStroke(*object->gstate, withPen ? 1 : scale);
  if (withPen) {
    save();
    matrix(object->pen);
    word("cm");
  }
  // Neighbouring texts share one BT, which works because Tm replaces the text matrix instead of
  // adding to it.
  if (!inText_) word("BT");
  inText_ = true;
  syncText(*object);
  // With the pen's matrix in force, the text matrix is multiplied by its inverse, so the glyphs
  // land where they would without it.
  matrix(withPen ? dkMatrixConcat(object->matrix, toPen) : object->matrix);
  word("Tm");
  out_ += textPoints(object);
  // Marks due before the first piece are written before the array opens, which avoids an empty TJ.
  if (object->pieceCount) out_ += dkMarkTextPiece(said_, object->pieces[0]);
  out_ += '[';
  for (std::uint32_t i = 0; i < object->pieceCount; ++i) {
    const DKTextPiece& piece = object->pieces[i];
    // An operator can't stand within the array, so the array is shown, the marks are written and a
    // new one begins.
    if (const std::string marks = dkMarkTextPiece(said_, piece); !marks.empty()) out_ += "]TJ\n" + marks + '[';
    if (piece.length) dkAppendString(out_, {piece.bytes, piece.length}, false);
    if (piece.adjust != 0) number(piece.adjust, 4);
  }
  word("]TJ");
  if (withPen) restore();
}

void DKContentWriter::write(const DKImage* object) {
  endText();
  syncCommon(*object->gstate);
  // An image mask has no colours of its own and is painted in the fill colour; other images don't
  // need it.
  if (dkDictGet(object->stream->dict, DKN.ImageMask).asBool()) syncFill(*object->gstate);
  save();
  matrix(object->matrix);
  word("cm");
  // An image with an object number is drawn by name; one without has its data written into the
  // content.
  if (object->ref) {
    name(resource(DKN.XObject, DKObj::Ref(object->ref), "Im"));
    word("Do");
  } else {
    inlineImage(object);
  }
  restore();
}

void DKContentWriter::inlineImage(const DKImage* object) {
  out_ += "BI ";
  for (const DKDictEntry& entry : *object->stream->dict) {
    // Type and Subtype say nothing in an inline image, and the data's length is not carried over
    // as an entry.
    if (entry.key == DKN.Subtype || entry.key == DKN.Length || entry.key == DKN.Type) continue;
    name(entry.key);
    const bool space = entry.key == DKN.ColorSpace && object->space && !object->space->isDevice();
    // A space given by name refers to the old resources, so it is named anew to be sure that it
    // stands in the new ones. An array is written out in place.
    if (space && entry.value.type != DKType::Array)
      name(resource(DKN.ColorSpace, object->space->source, "Cs"));
    else
      DKValueWriter().Append(out_, entry.value);
    out_ += ' ';
  }
  out_ += "ID ";
  out_.append(object->stream->bytes, object->stream->length);
  out_ += '\n';
  word("EI");
}

void DKContentWriter::write(const DKShadingObject* object) {
  endText();
  syncCommon(*object->gstate);
  save();
  matrix(object->matrix);
  word("cm");
  name(resource(DKN.Shading, object->shading, "Sh"));
  word("sh");
  restore();
}

// A mark around nothing: what it told of is gone. Some say something by themselves, for readers that do not look at the
// page, and an empty field is marked for those who fill it in.
static bool isEmptyPair(DKDoc* doc, const DKVisual* first, const DKVisual* last) {
  if (!first || !last || first->kind != DKVisualKind::Mark || last->kind != DKVisualKind::Mark) return false;
  const auto *begin = static_cast<const DKMark*>(first), *end = static_cast<const DKMark*>(last);
  if (begin->type != DKMark::Begin && begin->type != DKMark::BeginWithProperties) return false;
  static const DKName kTx = dkNameCreate("Tx");
  // The properties may be a reference, and the keys tested below are in what it leads to.
  const DKDict* properties = dkDocResolve(doc, begin->properties).asDict();
  const auto says = [properties](const char* key) { return dkDictFind(properties, dkNameCreate(key)) != nullptr; };
  return end->type == DKMark::End && begin->tag != kTx && !says("ActualText") && !says("Alt") && !says("E");
}

void DKContentWriter::write(const DKMark* object) {
  // The test is made from both sides, so the begin and the end of an empty pair are both dropped
  // and openMarks_ stays right.
  if (isEmptyPair(doc_, object, object->next) || isEmptyPair(doc_, object->prev, object)) return;
  endText();
  if (object->type == DKMark::End) {
    // An end without a begin at this level is dropped, as its EMC would close something else or
    // nothing.
    if (openMarks_ == 0) return;
    --openMarks_;
    return word("EMC");
  }
  // The types from Begin on open a mark; the points before them have no end to wait for.
  if (object->type >= DKMark::Begin) ++openMarks_;
  name(object->tag ? object->tag : dkNameCreate("Span"));
  if (object->type == DKMark::PointWithProperties || object->type == DKMark::BeginWithProperties)
    markProperties(object->tag, object->properties);
  // Indexed by the mark's type, so the order must stay that of DKMark's values.
  static constexpr std::string_view kOperators[] = {"MP", "DP", "BMC", "BDC"};
  word(kOperators[object->type]);
}

// Layers have to stand in the resources, and what refers to objects, for content can't. Other properties may stand
// here. What is no dictionary tells nobody anything.
void DKContentWriter::markProperties(DKName tag, const DKObj& properties) {
  const DKDict* direct = properties.type == DKType::Dict ? properties.dict : nullptr;
  bool apart = properties.type == DKType::Ref || (direct && (direct->ref || tag == DKN.OC));
  std::string text = "<<>>";
  if (direct && !apart) {
    DKValueWriter writer;
    // Called for references met while writing. One is enough to make the text useless here, and
    // the whole dictionary then goes to the resources.
    writer.reference = [&apart](DKRef ref) {
      apart = true;
      return ref;
    };
    text.clear();
    writer.AppendDict(text, direct);
  }
  apart ? name(resource(DKN.Properties, properties, "Pr")) : void(out_ += text);
}

void DKContentWriter::selectGroup(const DKGroup* group) {
  endText();
  name(kGroupTag);
  markProperties(kGroupTag, group->properties);
  word("BDC");
  // Counting starts afresh inside the group, so an unmatched end there can't close this group's
  // mark, and Write closes what the group leaves open.
  const int outer = std::exchange(openMarks_, 0);
  Write(group);
  openMarks_ = outer;
  word("EMC");
}

void DKContentWriter::clipGroup(const DKGroup* group) {
  save();
  if (group->clipTexts) {
    for (const DKVisual* each = group->clipTexts; each; each = each->next) write(static_cast<const DKText*>(each));
    // A clip made of text takes effect at ET, so the text must end before the children are drawn.
    endText();
  } else {
    appendPath(group->path);
    // W only announces the clip; n ends the path without painting and puts it into force.
    word(group->evenOdd ? "W* n" : "W n");
  }
  children(group);
  restore();
}

void DKContentWriter::form(const DKGroup* group) {
  // Everything the form inherits is set before Do, because WriteForm relies on the fill, stroke,
  // intent and, without transparency, the ext of the form's gstate when it leaves out settings.
  endText();
  // The form begins with the whole state; line widths count in its own space.
  syncCommon(*group->gstate);
  syncFill(*group->gstate);
  syncStroke(*group->gstate, 1);
  if (group->text) {
    syncText(*group->text);
    setting(state_.leading, group->text->leading, 6, "TL");
  }
  // Saved after the settings and before the matrix, so the restore undoes the placing alone.
  save();
  matrix(group->matrix);
  word("cm");
  name(resource(DKN.XObject, DKObj(group->form), "Fm"));
  word("Do");
  restore();
}
