// The bytes are a PDF file with an empty page: so fonts, colour spaces and patterns go into it and out of it as with
// any other document. The text stands in its catalogue:
//
//     /VelnoCopy << /Text (..) /Chars [..] /Styles [<<..>> ..] /Paras [<<..>> ..] >>
//
// Each character has six numbers: length of what it reads as, code, bytes of the code, adjustment behind it, style and
// flags. Paragraphs are stored as in page content.

#include "dkd/edit/dkcopybytes.h"

#include <algorithm>
#include <cmath>

#include "dkd/document/dkcopy.h"
#include "dkd/document/dkdoc.h"
#include "dkd/edit/dkfields.h"
#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontcodes.h"
#include "dkd/font/dkfontlist.h"
#include "dkd/layout/dkgalleyio.h"
#include "dkd/layout/dktlstyle.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dksave.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"

namespace {

// Writer::Write puts these numbers down one after another and Reader::readChars takes them up in
// the same order, so both change together.
constexpr std::size_t kCharParts = 6;
// Writer and Reader both mask with these, so a letter's other flags don't come through a copy.
constexpr std::uint16_t kFlags = DKTL_GAP | DKTL_BLANK | DKTL_MAY_END | DKTL_LIGATURE;
// Bounds for what is read: measures, matrix entries, line widths and sizes up to the first, the
// adjustment behind a letter up to the second.
constexpr double kMostPoints = 14'400, kMostAdjust = 1e6;

const DKName kVelnoCopy = dkNameCreate("VelnoCopy"), kText = dkNameCreate("Text"), kChars = dkNameCreate("Chars"),
             kStyles = dkNameCreate("Styles"), kParas = dkNameCreate("Paras"), kMeasures = dkNameCreate("Measures"),
             kShape = dkNameCreate("Shape"), kPen = dkNameCreate("Pen"), kFill = dkNameCreate("Fill"),
             kStroke = dkNameCreate("Stroke"), kUnderline = dkNameCreate("Underline"), kStrike = dkNameCreate("Strike"),
             kField = dkNameCreate("Field");

// Of a style, in the order of their array.
constexpr double DKTLStyle::*kStyleMeasures[] = {&DKTLStyle::size, &DKTLStyle::charSpace, &DKTLStyle::wordSpace,
                                                 &DKTLStyle::rise, &DKTLStyle::scale};

// ---- Paragraphs: as the properties that pages store

DKTLParaProps propsOf(const DKTLParaFormat& format) {
  // A format may leave things open, properties can't: no list becomes DKTLList::None, no level
  // becomes 0.
  DKTLParaProps props;
  dkTLParaPropsTakeFormat(props, format);
  props.list = format.list.value_or(DKTLList::None);
  props.level = static_cast<std::uint8_t>(format.level.value_or(0));
  return props;
}

DKTLParaFormat formatOf(const DKTLParaProps& props) {
  DKTLParaFormat format = dkTLParaPropsGetFormat(props);
  // A leading of zero or less counts as none given. Both values are emptied then, so that the
  // paragraph doesn't bring a line distance of its own.
  if (props.leading > 0) return format;
  format.leading.reset();
  format.leadingMode.reset();
  return format;
}

// The named fields that letters belong to, of whatever style: each goes along once.
class Fields {
 public:
  // Serves both ways: Writer takes fields from the copied document into the file, Reader from the
  // file into the document that gets the text.
  Fields(DKDoc* target, DKDoc* source) : target_(target), source_(source) {}

  std::uint32_t Take(std::uint32_t id) {
    constexpr std::size_t kMost = 1000;
    // 0 stands for no field. Once 1000 different ones are known, new ones get 0 too, while letters
    // of the known ones still find theirs.
    if (id == 0 || (numbers_.size() >= kMost && !numbers_.contains(id))) return 0;
    const auto [known, fresh] = numbers_.try_emplace(id, 0);
    // Whatever the import gives is kept, so ten styles with field 7 import it once and all get the
    // same number.
    if (fresh) known->second = dkDocImportField(target_, source_, id);
    return known->second;
  }

 private:
  DKDoc *target_, *source_;
  std::unordered_map<std::uint32_t, std::uint32_t> numbers_;
};

// ---- Writing

class Writer {
 public:
  // Copy and file are only referred to, and have to outlive the writer.
  Writer(const DKTLCopy& copy, DKDoc* file) : copy_(copy), file_(file), fields_(file, copy.doc) {}

  // The loop over the letters also fills styles_, through styleOf, which is why the styles are put
  // in after it.
  DKDict* Write() {
    DKDict* dict = newDict();
    dkDictPut(dict, kText, DKObj(dkStringCreateText(file_->pool, copy_.text)));
    DKArray* chars = newArray();
    for (std::size_t i = 0; i < copy_.chars.size(); ++i) {
      const DKTLChar& c = copy_.chars[i];
      // A letter reads as the text up to where the next one starts, the last one as all that is
      // left. Starts 0, 1, 3 in a text of 4 units give the lengths 1, 2, 1, the second being
      // perhaps a ligature.
      const std::size_t end = i + 1 < copy_.chars.size() ? copy_.starts[i + 1] : copy_.text.size();
      // A letter without a code gets 0 for the code and for its bytes; makeChar knows it again by
      // the 0 bytes.
      const bool shown = c.code != kNoCode;
      addAll(chars, {static_cast<double>(end - copy_.starts[i]), shown ? c.code : 0.0, shown ? c.length : 0.0, c.adjust,
                     styleOf(c), static_cast<double>(c.flags & kFlags)});
    }
    dkDictPut(dict, kChars, DKObj(chars));
    dkDictPut(dict, kStyles, DKObj(styles_));
    DKArray* paras = newArray();
    for (const DKTLParaFormat& format : copy_.paras) {
      DKDict* para = newDict();
      dkDictPut(para, dkNameCreate("FontSize"), DKObj(1));  // a line distance that goes with it is in points then
      dkParaPropsWrite(propsOf(format), para);
      dkArrayAppend(paras, DKObj(para));
    }
    dkDictPut(dict, kParas, DKObj(paras));
    return dict;
  }

 private:
  DKDict* newDict() { return dkDictCreate(file_, file_->pool); }
  DKArray* newArray() { return dkArrayCreate(file_, file_->pool); }
  DKObj taken(const DKObj& value) { return dkObjCopyToDoc(file_, copy_.doc, value); }

  static void addAll(DKArray* array, std::initializer_list<double> values) {
    // Whole values are written as integers, others as reals: 12.0 becomes 12, and 0.5 stays.
    for (const double value : values)
      dkArrayAppend(array, value == std::floor(value) ? DKObj(static_cast<std::int64_t>(value)) : DKObj(value));
  }
  DKObj matrix(const DKMatrix& m) {
    DKArray* array = newArray();
    addAll(array, {m.a, m.b, m.c, m.d, m.e, m.f});
    return DKObj(array);
  }

  // Only those go along that letters have.
  double styleOf(const DKTLChar& c) {
    // The number of a style is its place in styles_, which is the count before it is added.
    // Letters with the styles 5, 2, 5 get 0, 1, 0.
    const auto [known, fresh] = numbers_.try_emplace(c.style, styles_->count);
    if (fresh) dkArrayAppend(styles_, DKObj(style(copy_.styles[c.style])));
    return known->second;
  }

  // The style must have a font and a graphics state, since both are read here. Every font and
  // colour is copied into the file, so that nothing in it points into the old document.
  DKDict* style(const DKTLStyle& style) {
    DKDict* dict = newDict();
    const DKDict* font = style.font->dict();
    // A font that is an object of its own goes by its reference, one that stands directly in
    // another object as the dictionary itself.
    dkDictPut(dict, DKN.Font, taken(font->ref ? DKObj::Ref(font->ref) : DKObj(style.font->dict())));
    DKArray* measures = newArray();
    for (const auto measure : kStyleMeasures) addAll(measures, {style.*measure});
    // The mode and the line width follow the five measures, which makes seven numbers. readStyle
    // refuses a style with fewer, and finds these two by their place behind kStyleMeasures.
    addAll(measures, {double(style.mode), style.gstate->lineWidth});
    dkDictPut(dict, kMeasures, DKObj(measures));
    dkDictPut(dict, kShape, matrix(style.shape));
    dkDictPut(dict, kPen, matrix(style.pen));
    dkDictPut(dict, kFill, colour(style.gstate->fill));
    dkDictPut(dict, kStroke, colour(style.gstate->stroke));
    // A line that is off has no entry, and readLine leaves it off when it finds no array.
    if (style.underline.on) dkDictPut(dict, kUnderline, line(style.underline));
    if (style.strike.on) dkDictPut(dict, kStrike, line(style.strike));
    if (const std::uint32_t field = fields_.Take(style.field))
      dkDictPut(dict, kField, DKObj(static_cast<std::int64_t>(field)));
    return dict;
  }

  // Its space, its pattern, its values.
  DKObj colour(const DKColour& colour) {
    // Opaque red is the name DeviceRGB, the pattern's place, then 1, 0, 0: five items. readColour
    // checks that count against the components of the space, so the pattern's place is filled for
    // plain colours too.
    DKArray* array = newArray();
    dkArrayAppend(array,
                  colour.space->isDevice() ? DKObj(deviceName(colour.space->family)) : taken(colour.space->source));
    dkArrayAppend(array, taken(colour.pattern));
    for (std::size_t i = 0; i < (colour.values ? colour.space->components : 0); ++i) addAll(array, {colour.values[i]});
    return DKObj(array);
  }
  static DKName deviceName(DKColourSpace::Family family) {
    // Asked only for device spaces, so what is neither CMYK nor RGB is grey.
    return family == DKColourSpace::Family::CMYK  ? DKN.DeviceCMYK
           : family == DKColourSpace::Family::RGB ? DKN.DeviceRGB
                                                  : DKN.DeviceGray;
  }

  // Its weight and place, where they aren't the usual ones, its colour, and the words on it.
  DKObj line(const DKTLLineStyle& line) {
    DKArray* array = newArray();
    // A part that isn't set still takes its place, as an empty object, because readLine finds the
    // parts by their index. Only the label, as the last one, can be left out.
    for (const std::optional<double>& part : {line.weight, line.offset})
      dkArrayAppend(array, part ? DKObj(*part) : DKObj());
    dkArrayAppend(array, line.colour ? colour(*line.colour) : DKObj());
    if (line.label) dkArrayAppend(array, DKObj(dkStringCreate(file_->pool, line.label->view())));
    return DKObj(array);
  }

  const DKTLCopy& copy_;
  DKDoc* file_;
  // Made with file_, which therefore has to be declared before it: members are initialised in the
  // order of their declaration.
  DKArray* styles_ = newArray();
  // From the number of a style in the copy to its place in styles_.
  std::unordered_map<std::uint16_t, std::uint32_t> numbers_;
  Fields fields_;
};

// ---- Reading. What makes no sense is as around the place where the text goes.

class Reader {
 public:
  Reader(DKDoc* doc, DKDoc* file, DKTLCopy& copy) : doc_(doc), file_(file), copy_(copy), fields_(doc, file) {
    copy_.doc = doc;
    // Graphics states and colour values of the styles are allocated here, and the styles only
    // point to them. So the chain belongs to the copy and outlives the reader.
    copy_.memory = std::make_shared<VNKChain>();
  }

  // Text and styles have to be there before the letters: readChars takes its units from the text,
  // and makeChar looks up the styles. False when no text is left, whatever else was read.
  bool Read(const DKDict* dict) {
    for (const ichar unit : dkString2ichar(dkDictGet(dict, kText).asString())) {
      // Of the control characters below the blank, only line feed and tab go in.
      if (unit >= u' ' || unit == u'\n' || unit == u'\t') copy_.text += unit;
    }
    const DKArray *styles = dkDictGetArray(dict, kStyles), *paras = dkDictGetArray(dict, kParas);
    // Letters keep the number of their style in 16 bits, so more styles than that couldn't be
    // named.
    const std::uint32_t count = std::min(dkArrayGetCount(styles), 0xFFFFU);
    for (std::uint32_t i = 0; i < count; ++i) readStyle(dkArrayGet(styles, i).asDict());
    readChars(dkDictGetArray(dict, kChars));
    for (std::uint32_t i = 0; i < dkArrayGetCount(paras); ++i)
      copy_.paras.push_back(formatOf(dkParaPropsRead(dkArrayGet(paras, i).asDict())));
    return !copy_.text.empty();
  }

 private:
  static bool isSound(const DKTLStyle& style) {
    // The comparisons here are negated so that NaN, for which each of them is false, is refused as
    // well.
    for (const auto measure : kStyleMeasures) {
      if (!(std::fabs(style.*measure) <= kMostPoints)) return false;
    }
    for (const DKMatrix& m : {style.shape, style.pen}) {
      for (const double each : {m.a, m.b, m.c, m.d, m.e, m.f}) {
        if (!(std::fabs(each) <= kMostPoints)) return false;
      }
    }
    // Measures that are each within bounds can still give a size that is far too small or too
    // large together with the matrices, so the size that results is checked too.
    const double size = dkTLStyleGetSize(style);
    return size >= 0.01 && size <= kMostPoints && style.scale > 0;
  }

  void readStyle(const DKDict* dict) {
    // Added before anything is checked: a style that can't be read keeps its place, without a
    // font, and the numbers in the letters still fit those behind it. makeChar passes over such a
    // style.
    DKTLStyle& style = copy_.styles.emplace_back();
    const DKObj* font = dkDictFind(dict, DKN.Font);
    double measures[std::size(kStyleMeasures) + 2] = {};
    if (!font || !dkDictGetDict(dict, DKN.Font) ||
        dkArrayGetReals(dkDictGetArray(dict, kMeasures), measures, std::size(measures)) != std::size(measures) ||
        !readMatrix(dkDictGetArray(dict, kShape), style.shape) || !readMatrix(dkDictGetArray(dict, kPen), style.pen))
      return;
    for (std::size_t i = 0; i < std::size(kStyleMeasures); ++i) style.*kStyleMeasures[i] = measures[i];
    const double mode = measures[std::size(kStyleMeasures)], lineWidth = measures[std::size(kStyleMeasures) + 1];
    // The fraction is cut off, and a mode outside 0 to 3 becomes 0: 2 stays, 7 is read as 0.
    style.mode = mode >= 0 && mode < 4 ? static_cast<int>(mode) : 0;  // text that clips isn't copied as such
    // The font is copied into the document first and loaded from there, as the file is gone once
    // the reading is done.
    style.fontObject = dkObjCopyToDoc(doc_, file_, *font);
    DKFont* loaded = dkDocGetFont(doc_, style.fontObject);
    if (!loaded) return;
    style.font = loaded;
    auto* state = copy_.memory->New<DKGState>();
    state->fill = readColour(dkDictGetArray(dict, kFill));
    state->stroke = readColour(dkDictGetArray(dict, kStroke));
    state->lineWidth = std::clamp(lineWidth, 0.0, kMostPoints);
    style.gstate = state;
    readLine(dkDictGetArray(dict, kUnderline), style.underline);
    readLine(dkDictGetArray(dict, kStrike), style.strike);
    // Taking the font away refuses the whole style. This comes before the font list and the
    // fields, so that a refused style adds to neither.
    if (!isSound(style)) style.font = nullptr;
    if (!style.font) return;
    dkDocAddToFontList(doc_, style.font->dict());
    style.field =
        fields_.Take(static_cast<std::uint32_t>(std::clamp<std::int64_t>(dkDictGetInt(dict, kField), 0, INT32_MAX)));
  }

  static bool readMatrix(const DKArray* array, DKMatrix& m) {
    double values[6];
    // Anything but six numbers leaves the matrix as it was, and makes readStyle give up the style.
    if (dkArrayGetReals(array, values, 6) != 6) return false;
    m = {values[0], values[1], values[2], values[3], values[4], values[5]};
    return true;
  }

  DKColour readColour(const DKArray* array) {
    const VNKErrorGuard guard;
    const DKColourSpace* space = nullptr;
    if (array && array->count >= 2)
      space = dkColourLoadSpace(doc_, dkObjCopyToDoc(doc_, file_, array->items[0]), nullptr);
    // The count has to fit exactly, 5 for DeviceRGB and 3 for DeviceGray. Otherwise the letters
    // get the initial colour, and the rest of their style stays.
    if (!space || array->count != 2 + space->components) return dkInitialColour();
    // Room for four values at least, even where the space has fewer. The colour only points to
    // them, so they lie in the memory of the copy.
    double* values = copy_.memory->NewArray<double>(std::max<std::size_t>(space->components, 4));
    for (std::uint32_t i = 2; i < array->count; ++i) values[i - 2] = dkArrayGet(array, i).asReal();
    DKColour colour{space, values, dkObjCopyToDoc(doc_, file_, array->items[1])};
    // A pattern space is of no use without its pattern: where that isn't a dictionary, the initial
    // colour takes its place.
    return colour.isPattern() && !dkDocResolve(doc_, colour.pattern).asDict() ? dkInitialColour() : colour;
  }

  void readLine(const DKArray* array, DKTLLineStyle& line) {
    if (!array) return;
    const auto part = [&](std::size_t i) -> std::optional<double> {
      const DKObj value = dkArrayGet(array, i);
      // Empty places, NaN and values beyond 10 either way all count as not set, which means the
      // usual weight or place.
      if (!value.isNumber() || !(std::fabs(value.asReal()) <= 10)) return {};
      return value.asReal();
    };
    line.on = true;
    line.weight = part(0);
    line.offset = part(1);
    if (const DKArray* colour = dkArrayGet(array, 2).asArray()) line.colour = readColour(colour);
    if (const std::string_view label = dkArrayGet(array, 3).asString(); !label.empty())
      line.label = dkNameCreate(label);
  }

  void readChars(const DKArray* array) {
    std::size_t start = 0;
    // A group that is cut short at the end is dropped: 13 numbers make two letters. Letters beyond
    // the end of the text are dropped too, so each start lies within it.
    for (std::uint32_t i = 0; i + kCharParts <= dkArrayGetCount(array) && start < copy_.text.size(); i += kCharParts) {
      double parts[kCharParts];
      for (std::uint32_t part = 0; part < kCharParts; ++part) parts[part] = dkArrayGet(array, i + part).asReal();
      copy_.starts.push_back(static_cast<std::uint32_t>(start));
      copy_.chars.push_back(makeChar(parts));
      copy_.chars.back().unit = copy_.text[start];
      // The lengths 1, 2, 1 give the starts 0, 1, 3. A length of 0 or less leaves the next letter
      // at the same start, and none counts for more than 100 units.
      if (parts[0] > 0) start += static_cast<std::size_t>(std::min(parts[0], 100.0));
    }
    // One letter without a code, from 0 on, stands for the whole text then, so that starts and
    // letters still match.
    if (copy_.chars.empty()) {  // the text alone
      copy_.chars.emplace_back();
      copy_.starts.push_back(0);
    }
  }

  // Without a code where its looks are unknown.
  DKTLChar makeChar(const double (&parts)[kCharParts]) const {
    // What is out of range becomes 0. Five bytes for a code thus mean no code, and a style of
    // 70000 means the first one.
    const auto number = [&](int part, double most) {
      return parts[part] >= 0 && parts[part] <= most ? static_cast<std::uint32_t>(parts[part]) : 0;
    };
    DKTLChar c;
    const std::uint32_t length = number(2, 4), style = number(4, 0xFFFF);
    // Without a usable style nothing else is taken over, neither the adjustment nor the flags.
    if (style >= copy_.styles.size() || !copy_.styles[style].font) return c;
    const DKTLStyle& looks = copy_.styles[style];
    c.adjust = std::fabs(parts[3]) <= kMostAdjust ? parts[3] : 0;
    c.style = static_cast<std::uint16_t>(style);
    c.flags = static_cast<std::uint16_t>(number(5, 0xFFFF) & kFlags);
    // Such a letter keeps its style, adjustment and flags, but has no code.
    if (!length) return c;
    std::string bytes;
    // The code is turned into bytes and read back by the font that was loaded, which must use up
    // exactly these bytes. If a font reads one byte at a time, a code of two bytes leaves one
    // over, and the letter stays without a code.
    dkFontAppendCode(bytes, {number(1, 0xFFFFFFFF), static_cast<int>(length)});
    std::size_t at = 0;
    const DKFontChar shown = looks.font->Next(bytes, at);
    if (at != bytes.size()) return c;
    c.code = shown.code;
    c.length = static_cast<std::uint8_t>(length);
    // The width isn't among the six numbers; it comes from the loaded font and the style.
    c.advance = static_cast<float>(dkTLStyleAdvance(looks, shown.width));
    return c;
  }

  DKDoc *doc_, *file_;
  DKTLCopy& copy_;
  Fields fields_;
};

}  // namespace

int dkTLCopyWrite(const DKTLCopy& copy, std::string& bytes) {
  // The size of the page doesn't matter, since dkTLCopyRead looks only into the catalogue.
  const std::unique_ptr<DKDoc> file = dkDocCreate(100, 100);
  dkDictPut(file->catalog, kVelnoCopy, DKObj(Writer(copy, file.get()).Write()));
  VNKMemoryOutput out;
  DKSaveOptions options;
  options.touchInfo = false;
  // If this fails, `bytes` stays as it was.
  if (const int error = dkDocWrite(file.get(), out, nullptr, options)) return error;
  bytes = out.Take();
  return out.error();
}

// The file is closed on return, so all that the copy keeps has been brought into `doc` or into the
// copy's own memory by then. After an error the copy may be filled in part.
int dkTLCopyRead(DKDoc* doc, const std::string& bytes, DKTLCopy& copy) {
  std::unique_ptr<DKDoc> file;
  if (const int error = dkDocOpenSource(VNKSource::FromMemory(bytes), {}, file)) return error;
  if (Reader(doc, file.get(), copy).Read(dkDictGetDict(file->catalog, kVelnoCopy))) return 0;
  return vnkErrorSet(VNK_PARSING, "The copied text cannot be read");
}
