// What the standard for archives forbids in single objects, wherever they stand: actions that run something, pictures
// that come from elsewhere, what only printers read, codings that nobody may need a licence for.
#include <algorithm>
#include <array>
#include <cmath>

#include "dkd/content/dkfunction.h"
#include "dkd/content/dkicc.h"
#include "dkd/content/dkimage.h"
#include "dkd/document/dkdocwalk.h"
#include "dkd/document/dkpage.h"
#include "dkd/file/dkserialiser.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dkpdfarun.h"
#include "global/vnkcolour.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkprogress.h"

namespace {

constexpr std::uint32_t kLargestDict = 4095, kLargestArray = 8191;  // of part 1
constexpr std::int64_t kLargestInteger = 2147483647;
constexpr int kTooLarge = 90;  // the error for dictionaries

// The lists hold C strings, so names are compared here by their text. A null name, as from a
// missing key, is in no list.
template <std::size_t Count>
bool isOneOf(DKName name, const char* const (&names)[Count]) {
  return name && std::ranges::any_of(names, [name](const char* each) { return name->view() == each; });
}

constexpr const char* kIntents[] = {"RelativeColorimetric", "AbsoluteColorimetric", "Perceptual", "Saturation"};
constexpr const char* kBlends[] = {"Normal",    "Compatible", "Multiply",   "Screen",    "Overlay",   "Darken",
                                   "Lighten",   "ColorDodge", "ColorBurn",  "HardLight", "SoftLight", "Difference",
                                   "Exclusion", "Hue",        "Saturation", "Color",     "Luminosity"};
constexpr const char* kRunning[] = {"Launch",     "Sound",    "Movie",       "ResetForm",   "ImportData",
                                    "JavaScript", "Hide",     "SetOCGState", "Rendition",   "Trans",
                                    "GoTo3DView", "SetState", "NOP",         "SetOCGState", "RichMediaExecute"};
constexpr const char* kTurns[] = {"NextPage", "PrevPage", "FirstPage", "LastPage"};

// One walk over the containers of the document mends arrays, dictionaries and streams in place. A
// refusal doesn't stop the walk: it waits in refused_ until Run gives it back. inks_ and profiles_
// last for the whole walk, so what is done to an object can depend on those that came before it.
class Objects {
 public:
  explicit Objects(DKPDFARun& run) : run_(run), doc_(run.doc) {}

  int Run() {
    // An error of the walk itself goes before a refusal; 0 means that there was neither.
    const int error = dkDocForEachContainer(
        doc_, [this](const DKObj& container) { convert(container); }, run_.progress);
    return error ? error : refused_;
  }

 private:
  void convert(const DKObj& container) {
    if (container.type == DKType::Array) {
      // Items come first: mendValue may shorten the name of an ink, and mendInks then uses that
      // name as its key.
      for (std::uint32_t i = 0; i < container.array->count; ++i) mendValue(container.array->items[i]);
      mendInks(container.array);
      mendProfile(container.array);
      if (run_.part == 1 && container.array->count > kLargestArray)
        refused_ = run_.Refuse(-1, vnkErrorSet(VNK_LIMIT, "A list is longer than PDF/A-1b allows"));
      return;
    }
    DKDict* dict = container.asDict();
    if (run_.part == 1 && dict->count > kLargestDict)
      refused_ = run_.Refuse(-1, vnkErrorSet(kTooLarge, "Cannot convert to PDF/A, dict contains > 4095 items"));
    for (std::uint32_t i = 0; i < dict->count; ++i) {
      mendValue(dict->entries[i].value);
      const DKName key = dict->entries[i].key, name = dkPDFAShortName(key);
      if (name == key) continue;
      dkDictPut(dict, name, dict->entries[i].value);
      dkDictRemove(dict, key);
      i = 0;
    }
    cleanActions(dict);
    if (DKDict* states = dkDictGetDict(dict, DKN.ExtGState)) {
      for (const DKDictEntry& entry : *states) cleanState(dkDocResolve(doc_, entry.value).asDict());
    }
    // With `edited` set, metadata of single objects and private data of other programs stay.
    // Without it only the catalog keeps its Metadata.
    if (!run_.edited) {
      if (dict != doc_->catalog) dkDictRemove(dict, DKN.Metadata);
      dkDictRemove(dict, DKN.PieceInfo);
    }
    if (run_.part == 1) makeOpaque(dict);
    // Last, when the dictionary has been through all the steps above, as convertStream may still
    // replace data and filters.
    if (container.type == DKType::Stream) convertStream(container.stream);
  }

  void mendValue(DKObj& value) {
    run_.inks |= value.isName(DKN.DeviceCMYK);
    if (value.type == DKType::Name) value.name = dkPDFAShortName(value.name);
    // Larger integers are cut to the limit and keep their sign: 3000000000 becomes 2147483647. The
    // lower end is -2147483647, so -2147483648 is moved up by one.
    if (value.type == DKType::Int && std::abs(value.integer) > kLargestInteger)
      value = DKObj(value.integer < 0 ? -kLargestInteger : kLargestInteger);
    if (value.type == DKType::Real && run_.part == 1) value.real = std::clamp(value.real, -32767.0, 32767.0);
    // Done before the length is checked, since the string written anew may have another length in
    // bytes.
    if (value.type == DKType::String && value.string->view().starts_with("\xEF\xBB\xBF"))  // texts of PDF 2.0
      value = DKObj(dkStringCreateText(doc_->pool, dkString2ichar(value.string->view())));
    const std::size_t most = run_.part == 1 ? 65535 : 32767;
    // The cut falls on an even length, so that a character of two bytes isn't torn apart: 32767
    // gives 32766, 65535 gives 65534. The new string keeps the hex flag of the old one.
    if (value.type == DKType::String && value.string->length > most)
      value =
          DKObj(dkStringCreate(doc_->pool, value.string->view().substr(0, most & ~std::size_t{1}), value.string->hex));
  }

  // ---- Actions

  bool isForbidden(const DKDict* action) const {
    // Named actions are judged by N: whatever isn't one of the four page turns is forbidden, a
    // missing N too. For the others S decides. A kind that isn't listed is allowed, and GoToE is
    // forbidden in part 1 only.
    const DKName kind = dkDictGetName(action, DKN.S);
    static const DKName kNamed = dkNameCreate("Named"), kEmbedded = dkNameCreate("GoToE");
    if (kind == kNamed) return !isOneOf(dkDictGetName(action, DKN.N), kTurns);
    return isOneOf(kind, kRunning) || (kind == kEmbedded && run_.part == 1);
  }

  void cleanActions(DKDict* dict) {
    static const DKName kAction = dkNameCreate("PA");
    // Only a dictionary or, under Next, an array is judged. An array under OpenAction is a
    // destination and stays.
    for (const DKName key : {DKN.A, DKN.OpenAction, DKN.Next, kAction}) {
      const DKObj value = dkDictGet(dict, key);
      if (value.type == DKType::Dict && isForbidden(value.dict)) {
        dkDictRemove(dict, key);
        run_.Note(DKPDFAChange::LeftOut, -1, u"action");
      } else if (value.type == DKType::Array && key == DKN.Next) {
        // From the end to the front, since deleting an item moves those behind it, and these have
        // been judged by then.
        for (std::uint32_t i = value.array->count; i-- > 0;) {
          if (isForbidden(dkArrayGet(value.array, i).asDict())) dkArrayDelete(value.array, i);
        }
      }
    }
    // Actions tied to events go as a whole, whatever their kinds.
    if (dkDictGet(dict, DKN.AA).type == DKType::Dict) dkDictRemove(dict, DKN.AA);
  }

  // ---- Inks

  // An ink is mixed in one way everywhere: as the file does it first.
  void mendInks(DKArray* space) {
    // Shorter arrays are left alone, so items 2 and 3, the alternate space and the tint function,
    // exist in all that follows.
    const DKName kind = space->count >= 4 ? dkArrayGet(space, 0).asName() : nullptr;
    if (kind == DKN.DeviceN) return mendMixture(space);
    const DKName ink = kind == DKN.Separation ? dkArrayGet(space, 1).asName() : nullptr;
    if (!ink || run_.part == 1) return;
    // try_emplace takes this space in only if the ink is new. Otherwise alternate space and tint
    // function are compared with the first ones, and if either differs both are taken from there.
    // A second "Gold" over DeviceRGB thus gets the DeviceCMYK definition of the first.
    const auto [place, fresh] = inks_.try_emplace(ink, space);
    const DKArray* first = place->second;
    if (fresh || (textOf(first, 2) == textOf(space, 2) && textOf(first, 3) == textOf(space, 3))) return;
    space->items[2] = first->items[2];
    space->items[3] = first->items[3];
    run_.Note(DKPDFAChange::Recoloured, -1, utf8toistr(std::string(ink->view())));
  }

  static std::string textOf(const DKArray* array, std::uint32_t index) {
    // Streams are compared by their decoded bytes, so the same data under another filter is still
    // equal. Everything else, and a stream that can't be decoded, is compared as it would be
    // written.
    const DKObj value = dkArrayGet(array, index);
    DKStreamData data;
    if (value.type == DKType::Stream && dkStreamDecode(value.stream, data) == 0) return data.bytes;
    std::string text;
    DKValueWriter().Append(text, value);
    return text;
  }

  // Of several inks together the file says what each is by itself.
  void mendMixture(DKArray* space) {
    const DKArray* names = dkArrayGet(space, 1).asArray();
    // The limit holds for each part, but only the later ones get the list of single inks below.
    const std::uint32_t most = run_.part == 1 ? 8 : 32;
    if (dkArrayGetCount(names) > most) {
      refused_ = run_.Refuse(-1, vnkErrorSet(VNK_LIMIT, "A colour is mixed of more inks than PDF/A allows"));
      return;
    }
    if (run_.part == 1) return;
    const auto mix = DKFunction::Load(dkArrayGet(space, 3));
    // A table for one ink needs a function with exactly one input per name. Where that isn't so,
    // or there are more than 4 outputs, the space gets no new entries.
    if (!mix || mix->inputs() != names->count || mix->outputs() > 4) return;
    // The attributes are an optional fifth item. They are added here so that Colorants has a place
    // to stand.
    if (space->count == 4) dkArrayAppend(space, DKObj(dkDictCreate(doc_, doc_->pool)));
    DKDict* attributes = dkArrayGet(space, 4).asDict();
    if (!attributes) return;
    DKDict* known = dkDictMakeDict(attributes, DKN.Colorants);
    for (std::uint32_t i = 0; i < names->count; ++i) {
      static constexpr const char* kPress[] = {"Cyan", "Magenta", "Yellow", "Black", "None"};
      const DKName ink = dkArrayGet(names, i).asName();
      // Press inks and None get no entry, and one that is already there isn't overwritten.
      if (!ink || isOneOf(ink, kPress) || dkDictFind(known, ink)) continue;
      DKArray* alone = dkArrayCreate(doc_, doc_->pool);
      dkArrayAppend(alone, DKObj(DKN.Separation));
      dkArrayAppend(alone, DKObj(ink));
      // An ink met before has its first definition here too. A new one gets the alternate space of
      // the mixture and a table of its own, and goes into inks_, so that a Separation of that name
      // later in the walk is measured against it.
      if (const auto found = inks_.find(ink); found != inks_.end()) {
        dkArrayAppend(alone, found->second->items[2]);
        dkArrayAppend(alone, found->second->items[3]);
      } else {
        dkArrayAppend(alone, space->items[2]);
        dkArrayAppend(alone, DKObj::Ref(dkDocAddObj(doc_, DKObj(functionOf(*mix, i)))));
        inks_.emplace(ink, alone);
      }
      dkDictPut(known, ink, DKObj(alone));
    }
  }

  // What the mixture makes of one ink alone, as a table.
  DKStream* functionOf(const DKFunction& mix, std::uint32_t ink) {
    // 17 samples make steps of 1/16: step 4 is an input of 0.25. The other inputs stay 0, so only
    // this ink is laid on.
    constexpr int kSteps = 17;
    std::string samples;
    std::vector<double> in(mix.inputs()), out(mix.outputs());
    for (int step = 0; step < kSteps; ++step) {
      in[ink] = static_cast<double>(step) / (kSteps - 1);
      mix.Evaluate(in, out.data());
      // One byte per output: 0.5 becomes lround(127.5) = 128. Values are held between 0 and 1
      // first, as others wouldn't fit into a byte.
      for (const double value : out) samples += static_cast<char>(std::lround(std::clamp(value, 0.0, 1.0) * 255));
    }
    DKDict* dict = dkDictCreate(doc_, doc_->pool);
    DKArray *domain = dkArrayCreate(doc_, doc_->pool), *range = dkArrayCreate(doc_, doc_->pool),
            *size = dkArrayCreate(doc_, doc_->pool);
    for (const int side : {0, 1}) dkArrayAppend(domain, DKObj(side));
    // A pair 0 1 for each output, so three outputs give 0 1 0 1 0 1.
    for (std::size_t i = 0; i < 2 * out.size(); ++i) dkArrayAppend(range, DKObj(static_cast<int>(i % 2)));
    dkArrayAppend(size, DKObj(kSteps));
    dkDictPut(dict, DKN.FunctionType, DKObj(0));
    dkDictPut(dict, DKN.Domain, DKObj(domain));
    dkDictPut(dict, DKN.Range, DKObj(range));
    dkDictPut(dict, DKN.Size, DKObj(size));
    dkDictPut(dict, DKN.BitsPerSample, DKObj(8));
    return dkStreamCreate(doc_, doc_->pool, dict, samples);
  }

  // ---- Profiles

  void mendProfile(const DKArray* space) {
    DKStream* stream = dkArrayGet(space, 0).isName(DKN.ICCBased) ? dkArrayGet(space, 1).asStream() : nullptr;
    DKStreamData data;
    // Many spaces may share one stream, and profiles_ lets it through once. It is entered before
    // decoding, so a stream that can't be decoded isn't tried again.
    if (!stream || !profiles_.insert(stream).second || dkStreamDecode(stream, data) != 0) return;
    const std::int64_t components = dkDictGetInt(stream->dict, DKN.N);
    std::string sound = dkICCForArchive(
        data.bytes, static_cast<std::size_t>(std::clamp<std::int64_t>(components, 1, 4)), run_.part == 1 ? 2 : 4);
    if (sound.empty()) sound = vnkPressProfile();
    // Written only where something changed: a profile that was right keeps its data and its
    // filters.
    if (sound != data.bytes) dkStreamSetContent(stream, sound);
  }

  // ---- Drawing

  // Pages have pictures of what was transparent. What is left draws the same without groups.
  static void makeOpaque(DKDict* dict) {
    const DKDict* group = dkDictGetDict(dict, DKN.Group);
    if (group && dkDictGet(group, DKN.S).isName(DKN.Transparency)) dkDictRemove(dict, DKN.Group);
    dkDictRemove(dict, DKN.OC);
    // The keys below may mean something else in other dictionaries: CA is also the caption of a
    // button. So they go only where something transparent was found.
    if (!dkPDFAIsTransparent(dict)) return;
    for (const DKName key : {DKN.ca, DKN.CA, DKN.BM, DKN.SMask, DKN.SMaskInData}) dkDictRemove(dict, key);
  }

  // An entry that is no dictionary arrives as null and is passed over. Transfer functions and
  // halftones are made for one device and go; TR2 may stay if it is Default.
  void cleanState(DKDict* state) {
    static const DKName kHalftonePhase = dkNameCreate("HTP"), kHalftone = dkNameCreate("HT");
    if (!state) return;
    dkDictRemove(state, DKN.TR);
    if (!dkDictGet(state, DKN.TR2).isName(DKN.Default)) dkDictRemove(state, DKN.TR2);
    dkDictRemove(state, kHalftonePhase);
    dkDictRemove(state, kHalftone);
    if (dkDictFind(state, DKN.RI) && !isOneOf(dkDictGetName(state, DKN.RI), kIntents)) dkDictRemove(state, DKN.RI);
    const DKObj blend = dkDictGet(state, DKN.BM);
    if (blend.type == DKType::Array) {  // the first one that a reader knows
      DKName known = DKN.Normal;
      // Backwards, so that the earliest known name is assigned last: [Foo Multiply Screen] gives
      // Multiply. A list without a known name gives Normal.
      for (std::uint32_t i = blend.array->count; i-- > 0;) {
        const DKName each = dkArrayGet(blend.array, i).asName();
        if (isOneOf(each, kBlends)) known = each;
      }
      dkDictPut(state, DKN.BM, DKObj(known));
    } else if (!blend.isNull() && !isOneOf(blend.asName(), kBlends)) {
      dkDictPut(state, DKN.BM, DKObj(DKN.Normal));
    }
  }

  void convertStream(DKStream* stream) {
    DKDict* dict = stream->dict;
    // These keys let a stream take its data from another file.
    static const DKName kFileKeys[] = {dkNameCreate("FFilter"), dkNameCreate("FDecodeParms"), DKN.F};
    for (const DKName key : kFileKeys) dkDictRemove(dict, key);
    const DKName kind = dkDictGetName(dict, DKN.Subtype);
    if (kind == DKN.Image) {
      static const DKName kElsewhere[] = {dkNameCreate("Alternates"), dkNameCreate("OPI"), DKN.Interpolate};
      for (const DKName key : kElsewhere) dkDictRemove(dict, key);
      if (dkDictFind(dict, DKN.Intent) && !isOneOf(dkDictGetName(dict, DKN.Intent), kIntents))
        dkDictRemove(dict, DKN.Intent);
      // A stencil mask has one bit per pixel by definition, whatever the dictionary said.
      if (dkDictGet(dict, DKN.ImageMask).asBool()) dkDictPut(dict, DKN.BitsPerComponent, DKObj(1));
      if (run_.part == 1) makeOldPicture(stream);
    } else if (kind == DKN.Form) {
      static const DKName kScripts[] = {dkNameCreate("OPI"), DKN.PS, dkNameCreate("Subtype2"), dkNameCreate("Ref")};
      for (const DKName key : kScripts) dkDictRemove(dict, key);
    }
    // Read only now, as makeOldPicture may have given the stream new data and other filters.
    const std::vector<DKFilterStep> steps = dkStreamFilters(dict);
    const auto isForbiddenFilter = [](const DKFilterStep& step) {
      return step.name == DKN.LZWDecode || step.name == DKN.Crypt;
    };
    if (std::ranges::none_of(steps, isForbiddenFilter)) return;
    DKStreamData data;
    if (dkStreamDecode(stream, data) != 0) return;
    // If an image filter such as DCTDecode is left, the bytes are still coded with it, so it must
    // be named again after the content is replaced. Its parameters are copied before, so that they
    // don't depend on what becomes of the old entries.
    const DKName image = data.imageFilter;
    DKDict* parameters = image && data.imageParameters ? dkDictCopy(doc_, doc_->pool, data.imageParameters) : nullptr;
    dkStreamSetContent(stream, data.bytes, !image);
    if (!image) return;
    dkDictPut(dict, DKN.Filter, DKObj(image));
    if (parameters) dkDictPut(dict, DKN.DecodeParms, DKObj(parameters));
  }

  // The first part knows neither JPEG 2000 nor fine steps of colour.
  void makeOldPicture(DKStream* stream) {
    constexpr std::int64_t kMostBits = 8;
    // Before the early return, so that each picture loses its soft mask in part 1, not only those
    // that are made anew.
    dkDictRemove(stream->dict, DKN.SMask);
    const std::vector<DKFilterStep> steps = dkStreamFilters(stream->dict);
    const bool wavelets = std::ranges::any_of(steps, [](const auto& step) { return step.name == DKN.JPXDecode; });
    // Up to 8 bits per component stay as they are. A picture with 16, or one in JPEG 2000, is read
    // and stored again as DeviceRGB.
    if (!wavelets && dkDictGetInt(stream->dict, DKN.BitsPerComponent) <= kMostBits) return;
    DKImage image;
    image.kind = DKVisualKind::Image;
    image.stream = stream;
    image.ref = stream->dict->ref;
    DKPDFAPicture picture;
    const bool sized = dkImageGetSize(stream, picture.width, picture.height);
    const auto pixels = sized ? dkImageLoad(doc_, &image, picture.width, picture.height) : nullptr;
    if (!pixels || pixels->rgb.empty()) {
      refused_ = run_.Refuse(-1, vnkErrorSet(VNK_INVALID_DATA, "A picture could not be read"));
      return;
    }
    // From here on the size that was really read counts, since the pixels are laid out by it.
    picture.width = pixels->width;
    picture.height = pixels->height;
    picture.rgb.assign(pixels->rgb.begin(), pixels->rgb.end());
    DKImageData data;
    data.width = picture.width;
    data.height = picture.height;
    data.colours = DKObj(DKN.DeviceRGB);
    data.data = dkPDFAPack(picture);
    dkImageSetData(stream, data);
  }

  DKPDFARun& run_;
  DKDoc* doc_;
  std::set<const DKStream*> profiles_;
  std::map<DKName, const DKArray*> inks_;  ///< the first colour space of each
  int refused_ = 0;
};

}  // namespace

int dkPDFAConvertObjects(DKPDFARun& run) {
  return Objects(run).Run();
}

DKName dkPDFAShortName(DKName name) {
  constexpr std::size_t kLongest = 127, kKept = 100;
  // `name` must not be null. The hash is taken of the full name, so long names with the same first
  // 100 bytes stay apart, and one name gets the same substitute wherever it stands, without a
  // table to remember it.
  if (name->length <= kLongest) return name;
  return dkNameCreate(std::string(name->view().substr(0, kKept)) + "-" + vnkPathHash(name->view()));
}
