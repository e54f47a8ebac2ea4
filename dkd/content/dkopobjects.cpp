// XObjects, inline images and shadings.
#include <algorithm>
#include <cstring>

#include "dkd/content/dkinterpreter.h"
#include "dkd/document/dkdoc.h"
#include "dkd/file/dkfilters.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dkdictmatrix.h"
#include "dkd/object/dknames.h"

namespace {

// Each form that runs inside another nests drawForm and Run once more on the call stack.
constexpr std::size_t kDeepestForm = 32;
constexpr std::size_t kFormCost = 20;  // objects that a form costs, empty ones too

const Quad kUnitSquare{{{0, 0}, {0, 1}, {1, 1}, {1, 0}}};

// Some files use the short keys of inline images in others too.
void addFullKeys(DKDict* image) {
  // This changes the dictionary of the stream itself, so when the image is drawn again Width is
  // there and nothing is left to do.
  if (dkDictFind(image, DKN.Width) || !dkDictFind(image, dkNameCreate("W"))) return;
  // The entries are copied first because dkDictPut adds to the dictionary that the loop would
  // otherwise walk through.
  const std::vector<DKDictEntry> entries(image->begin(), image->end());
  for (const DKDictEntry& entry : entries) {
    if (const DKName full = dkInlineImageKey(entry.key); !dkDictFind(image, full)) dkDictPut(image, full, entry.value);
  }
}

bool isSpace(std::string_view text, std::size_t at) {
  // The end of the program counts as white space, so an "EI" in its last two bytes can still end a
  // picture.
  return at >= text.size() || dkIsSpace(static_cast<unsigned char>(text[at]));
}

// Whether the bytes behind a possible "EI" look like page content and not like more image data.
bool looksLikeContent(std::string_view rest) {
  for (const char c : rest.substr(0, 12)) {
    const auto byte = static_cast<unsigned char>(c);
    // White space and printable ASCII pass, as in " Q\nq 1 0 0"; one byte like 0x9C among the
    // first twelve is enough to refuse. Nothing at all behind the mark passes too.
    if (byte >= 0x7F || (byte < 0x20 && !dkIsSpace(byte))) return false;
  }
  return true;
}

// Plain samples tell how many bytes they have; the number for others may be noted.
std::uint64_t imageLength(const DKDict* dict, bool plain, std::size_t components) {
  const std::int64_t noted = std::max<std::int64_t>(dkDictGetInt(dict, DKN.Length), 0),
                     width = dkDictGetInt(dict, DKN.Width), height = dkDictGetInt(dict, DKN.Height);
  constexpr std::int64_t kLongest = 1 << 20;
  // The limit on both sides keeps the product below from overflowing; beyond it, as for filtered
  // data, the noted length has to do, or 0.
  if (!plain || width <= 0 || height <= 0 || width > kLongest || height > kLongest)
    return static_cast<std::uint64_t>(noted);
  const std::int64_t bits = dkDictGet(dict, DKN.ImageMask).asBool()
                                ? 1
                                : std::clamp<std::int64_t>(dkDictGetInt(dict, DKN.BitsPerComponent, 8), 1, 16) *
                                      static_cast<std::int64_t>(components);
  // Each row is filled up to whole bytes: a mask 10 wide and 4 high has (10 + 7) / 8 = 2 bytes a
  // row, 8 in all.
  return static_cast<std::uint64_t>((width * bits + 7) / 8 * height);
}

}  // namespace

DKName dkInlineImageKey(DKName key) {
  static const std::pair<std::string_view, DKName> kShort[] = {{"BPC", DKN.BitsPerComponent},
                                                               {"CS", DKN.ColorSpace},
                                                               {"D", DKN.Decode},
                                                               {"DP", DKN.DecodeParms},
                                                               {"F", DKN.Filter},
                                                               {"H", DKN.Height},
                                                               {"IM", DKN.ImageMask},
                                                               {"I", DKN.Interpolate},
                                                               {"W", DKN.Width},
                                                               {"L", DKN.Length}};
  for (const auto& [shortKey, full] : kShort) {
    if (key->view() == shortKey) return full;
  }
  // Other keys come back as they are, and opInlineImage tells by this whether a key was short.
  return key;
}

std::size_t dkContentFindImageEnd(std::string_view program, std::size_t start, std::size_t from, bool ascii,
                                  std::size_t& patience) {
  std::size_t second = std::string_view::npos;  // stands by itself, but what follows looks strange
  for (std::size_t at = program.find("EI", from), last = at; at != std::string_view::npos;
       last = at, at = program.find("EI", at + 1)) {
    // Searching costs patience only once there is a place to fall back on. The caller passes the
    // same counter for picture after picture, so many strange ones can't each search the program
    // to its end.
    if (second != std::string_view::npos) {
      patience -= std::min(patience, at - last);
      if (patience == 0) break;
    }
    if (!isSpace(program, at + 2)) continue;
    // With no data the mark stands at `start`, where there may be no byte before it to look at. A
    // '>' ends hexadecimal and base-85 data, and the mark may follow it directly.
    const bool alone = at == start || isSpace(program, at - 1) || program[at - 1] == '>';
    // Binary data may run straight into the mark, so what follows it decides there; in ASCII data
    // the letters must also stand by themselves.
    if ((alone || !ascii) && looksLikeContent(program.substr(std::min(program.size(), at + 2)))) return at;
    if (alone && second == std::string_view::npos) second = at;
  }
  // Without any mark that stands by itself `second` is npos, and the picture takes the rest of the
  // program.
  return std::min(second, program.size());
}

void DKInterpreter::opXObject() {
  const DKObj ref = resourceRef(DKN.XObject, operand(0).asName());
  DKStream* stream = dkDocResolve(doc_, ref).asStream();
  if (!stream) return;
  const DKName subtype = dkDictGetName(stream->dict, DKN.Subtype);
  doubt(subtype != DKN.Form && subtype != DKN.Image);
  const DKLayerLink* outer = layer_;
  if (const DKObj layer = dkDictGet(stream->dict, DKN.OC); layer.type == DKType::Dict)
    layer_ = pool_.New<DKLayerLink>(layer, layer_);
  // A stream without a subtype still counts as a form when it has a BBox.
  if (subtype == DKN.Form || (!subtype && dkDictFind(stream->dict, DKN.BBox))) {
    drawForm(stream);
  } else {
    addFullKeys(stream->dict);
    // The reference from the resources is kept; where these hold the stream directly, that of its
    // dictionary takes its place.
    drawImage(stream, ref.type == DKType::Ref ? ref.ref : stream->dict->ref, nullptr);
  }
  layer_ = outer;
}

void DKInterpreter::drawImage(DKStream* stream, DKRef ref, const DKColourSpace* space) {
  auto* image = pool_.New<DKImage>();
  image->kind = DKVisualKind::Image;
  image->matrix = matrix_;
  image->stream = stream;
  image->ref = ref;
  image->space = space;
  append(image, rectFromQuad(dkQuadTransform(kUnitSquare, matrix_)));
}

void DKInterpreter::drawForm(DKStream* form) {
  // A form that draws itself, directly or through others, would never come to an end.
  if (running_.size() >= kDeepestForm || std::find(running_.begin(), running_.end(), form) != running_.end()) {
    doubt(true);
    return;
  }
  // Setting the rest to 0 also keeps smaller objects from being added behind a form that was left
  // out.
  if (budget_ < kFormCost) {
    budget_ = 0;
    return;
  }
  budget_ -= kFormCost;
  auto* group = pool_.New<DKGroup>();
  group->kind = DKVisualKind::Group;
  group->type = DKGroup::Type::Form;
  group->depth = group_->depth + 1;

  group->form = form;
  group->matrix = matrix_;
  const DKDict* attributes = dkDictGetDict(form->dict, DKN.Group);
  group->transparency = dkDictGet(attributes, DKN.S).isName(DKN.Transparency);
  group->isolated = dkDictGet(attributes, DKN.I).asBool();
  group->knockout = dkDictGet(attributes, DKN.K).asBool();
  auto* text = pool_.New<DKTextState>(text_);
  group->text = text;
  // The group goes into the outer one before its content is read, which keeps the order of
  // painting; its box is set further below.
  append(group, {});

  DKStreamData data;
  data.most = kLongest;
  group->damaged = dkStreamDecode(form, data) != 0 || data.damaged;

  // The form has a state of its own and may not restore what was saved outside it.
  const std::size_t depth = saved_.size();
  const std::size_t refused = std::exchange(refused_, 0);
  // This entry is found again by its index at the end, as the program may leave saves of its own
  // above it.
  saved_.push_back({matrix_, gstate_, text_, outerFont_, nullptr});
  const bool usesOuterFont = std::exchange(usesOuterFont_, false);
  outerFont_ = true;
  DKGroup* const outerGroup = group_;
  const DKLayerLink* const outerLayer = layer_;
  const auto outerMarks = std::exchange(marks_, {});
  const DKMarked outerMarked = std::exchange(marked_, {});
  const auto outerTexts = std::exchange(clipTexts_, {});
  const DKMatrix outerText = textMatrix_, outerLine = lineMatrix_;
  const auto outerOps = std::exchange(ops_, {});
  const auto outerPoints = std::exchange(points_, {});
  const std::vector<DKObj> outerOperands = std::exchange(operands_, {});
  // A form begins outside of any text, even when it is drawn within one; `inText` brings the open
  // text back afterwards.
  const bool inText = std::exchange(content_.open.text, false);
  // That around a group holds for all of it.
  const DKDict* const outerMask = std::exchange(outerMask_, group->transparency ? nullptr
                                                            : gstate_.softMask  ? gstate_.softMask
                                                                                : outerMask_);
  running_.push_back(form);

  // The form's own matrix comes first: if it shifts by 10 and the one around it doubles, the
  // form's origin ends up at 20.
  matrix_ = dkMatrixConcat(dkDictGetMatrix(form->dict, DKN.Matrix), matrix_);

  // These values apply to the finished group as a whole. If its objects kept them too, an alpha of
  // 0.5 would count twice and leave 0.25.
  if (group->transparency) {
    gstate_.fillAlpha = gstate_.strokeAlpha = 1;
    gstate_.blend = DKBlend::Normal;
    gstate_.softMask = nullptr;
    gstate_.ext = nullptr;
    touch();
  }
  group_ = group;
  double box[4];
  if (dkArrayGetReals(dkDictGetArray(form->dict, DKN.BBox), box, 4) == 4) {
    // The corners may come in any order: [10 20 0 0] gives left 0, bottom 0, right 10 and top 20.
    const Rect bounds{std::max(box[1], box[3]), std::min(box[0], box[2]), std::min(box[1], box[3]),
                      std::max(box[0], box[2])};
    // The points go through matrix_, which therefore must have the form's matrix by now; a turned
    // form gets a turned clip.
    addPoint(DKPath::Move, {bounds.left, bounds.bottom});
    addPoint(DKPath::Line, {bounds.right, bounds.bottom});
    addPoint(DKPath::Line, {bounds.right, bounds.top});
    addPoint(DKPath::Line, {bounds.left, bounds.top});
    ops_.push_back(DKPath::Close);
    openClip(takePath(), false, nullptr);
    group->bbox = group_->bbox;
  }
  Run(data.bytes, dkDictGetDict(form->dict, DKN.Resources));
  doubt(!marks_.empty());  // they go on behind it in some programs
  // A text that the form left open ends here, before the flag of the outer text is put back.
  opEndText();
  if (group_ == group) dkVisUpdateBounds(group);  // without a box nothing clips

  running_.pop_back();
  operands_ = outerOperands;
  content_.open.text = inText;
  leftText_ = inText ? LeftText::ForMore : LeftText::No;
  outerMask_ = outerMask;
  ops_ = outerOps;
  points_ = outerPoints;
  textMatrix_ = outerText;
  lineMatrix_ = outerLine;
  clipTexts_ = outerTexts;
  marks_ = outerMarks;
  marked_ = outerMarked;
  layer_ = outerLayer;
  const Saved& s = saved_[depth];
  matrix_ = s.matrix;
  gstate_ = s.gstate;
  text_ = s.text;
  outerFont_ = s.outerFont;
  // The group keeps the font from outside just when a text of the form was set in it.
  if (!usesOuterFont_) text->font = nullptr;
  // outerFont_ is that of the surrounding content again. If its font came from further out as
  // well, the use is passed on to the form around this one.
  usesOuterFont_ = usesOuterFont || (usesOuterFont_ && outerFont_);
  // This can only shrink the list; the second argument spares Saved from having to be default
  // constructible. `s` refers to the entry that goes, so it is read before.
  saved_.resize(depth, saved_[depth]);
  refused_ = refused;
  group_ = outerGroup;
  clip_ = Clip::None;
  touch();
}

void DKInterpreter::DrawForm(DKStream* form, const DKObj& layer) {
  // This layer has none around it, whereas opXObject links a form's layer to the one that holds
  // there.
  if (layer.type == DKType::Dict) layer_ = pool_.New<DKLayerLink>(layer, nullptr);
  drawForm(form);
}

void DKInterpreter::opShading() {
  const DKObj shading = resourceRef(DKN.Shading, operand(0).asName());
  if (shading.isNull()) return;
  auto* object = pool_.New<DKShadingObject>();
  object->kind = DKVisualKind::Shading;
  object->shading = shading;
  object->matrix = matrix_;
  append(object, {1e6, -1e6, -1e6, 1e6});  // all that the clips leave
}

void DKInterpreter::opInlineImage() {
  std::vector<DKDictEntry> entries, abbreviated;  // where a key has both forms, the short one counts
  DKObj key, value;
  std::string_view word;
  for (;;) {
    if (!scanner_->SkipSpace()) return doubt(true);
    if (scanner_->Keyword(word)) {
      if (word == "ID") break;
      doubt(true);  // without data some go on with the text behind it
      continue;
    }
    if (!scanner_->Value(key, false)) return doubt(true);
    doubt(key.type != DKType::Name);
    // Reading goes on with the next value, so one stray operand does not cost the whole picture.
    if (key.type != DKType::Name) continue;
    const DKName full = dkInlineImageKey(key.name);
    // The document remembers colour spaces by their arrays, which so have to last as long as it does.
    scanner_->SetTarget(doc_, full == DKN.ColorSpace ? doc_->pool : pool_);
    const bool read = scanner_->Value(value, false);
    scanner_->SetTarget(doc_, pool_);
    if (!read) return;
    (full == key.name ? entries : abbreviated).push_back({full, value});
  }
  entries.insert(entries.end(), abbreviated.begin(), abbreviated.end());
  DKDict* dict = dkDictCreateFrom(doc_, pool_, entries.data(), entries.size());
  // Keys that were given twice, or in both forms, leave fewer entries than were read.
  doubt(dict->count != entries.size());  // some take the other one of two keys
  dkDictPut(dict, DKN.Subtype, DKObj(DKN.Image));
  const DKColourSpace* space = colourSpace(dkDictGet(dict, DKN.ColorSpace));

  std::size_t start = scanner_->position();
  // The scanner points at its next byte, so going back by its position gives the beginning of the
  // whole program.
  const std::string_view program(reinterpret_cast<const char*>(scanner_->at()) - start, scanner_->size());
  // One white space behind "ID" belongs to the operator, with CR LF taken as one; whatever follows
  // is data, even if it looks like space.
  if (program.substr(start, 2) == "\r\n")
    start += 2;
  else if (start < program.size() && isSpace(program, start))
    ++start;
  const std::vector<DKFilterStep> filters = dkStreamFilters(dict);
  const std::uint64_t length = imageLength(dict, filters.empty(), space ? space->components : 1);
  // The first filter is the one that reads the bytes as they stand in the program, so it alone
  // tells what they look like.
  const bool ascii = !filters.empty() && filters[0].name->view().starts_with("ASCII");
  // A length counts only when the end mark follows.
  std::size_t end = length <= program.size() - start ? start + length : start, behind = end;
  while (behind < program.size() && behind < end + 4 && isSpace(program, behind)) ++behind;
  // Up to four white spaces may stand between data and mark. If the mark isn't there the length is
  // dropped, and the search begins at the start of the data.
  if (program.substr(behind, 2) != "EI") end = start;
  const std::size_t mark = dkContentFindImageEnd(program, start, end, ascii, imagePatience_);
  // Some programs take the first mark that stands by itself, and some read none with anything else behind it.
  std::size_t first = program.find("EI", start);
  while (first < mark && !(isSpace(program, first - 1) && isSpace(program, first + 2)))
    first = program.find("EI", first + 1);
  doubt(first != mark || !isSpace(program, mark + 2));
  // Without a usable length one white space before the mark is taken off the data: in "abc\nEI"
  // the mark is at 4 and the data end at 3.
  if (end == start) end = mark > start && isSpace(program, mark - 1) ? mark - 1 : mark;

  // The picture outlives the program, whose bytes drawForm holds just while the form runs, so it
  // gets a copy.
  const char* bytes = pool_.Strdup(program.substr(start, end - start));
  auto* stream =
      pool_.New<DKStream>(dict, doc_, bytes, std::uint64_t{0}, static_cast<std::uint64_t>(end - start), DKRef{0});
  // Where no mark was found `mark` is the size of the program, and two more would lie beyond its
  // end.
  scanner_->Seek(std::min(mark + 2, program.size()));
  drawImage(stream, 0, space);
}
