/*
 * Reads the colour spaces of a document and converts colours and rows of 8-bit samples in them to
 * RGB and CMYK. DKColourLoader follows names and arrays down to the device spaces; a space built
 * on another keeps a pointer to it in base_ and can hand its values on to it. Spaces made from a
 * file belong to a cache of the document, the three device spaces last as long as the program, and
 * callers get plain pointers to both. Samples that have no quicker way go through FromSamples and
 * then through ToRGB or ToCMYK.
 */
#include "dkd/content/dkcolour.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>

#include "dkd/content/dkicc.h"
#include "dkd/document/dkdoc.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "global/vnkcolour.h"

namespace {

// Bounds the chain of names and bases in Load, so that names that refer to each other in a circle
// end in a null pointer.
constexpr int kDeepest = 8;

std::uint8_t toByte(double value) {
  return static_cast<std::uint8_t>(std::clamp(value, 0.0, 1.0) * 255 + 0.5);
}

DKRGB fromBytes(const std::uint8_t* rgb) {
  return {static_cast<float>(rgb[0]) / 255, static_cast<float>(rgb[1]) / 255, static_cast<float>(rgb[2]) / 255};
}

// Owns the spaces that are read from a file. They lie behind unique_ptr, so their addresses stay
// the same while the containers grow; byObject is keyed by the address of the array a space was
// read from.
struct SpaceCache {
  std::unordered_map<const void*, std::unique_ptr<DKColourSpace>> byObject;
  std::vector<std::unique_ptr<DKColourSpace>> others;
};

}  // namespace

// ---- Converting

DKRGB DKColourSpace::labToRGB(const double* v) const {
  // L, a and b become three values, of which m carries the lightness alone: 100, 0, 0 gives 1 for
  // all three, so x, y and z are 0.9505, 1 and 1.089, and the matrix below turns these into white.
  const double m = (v[0] + 16) / 116, l = m + v[1] / 500, n = m - v[2] / 200;
  const auto g = [](double x) { return x >= 6.0 / 29 ? x * x * x : 108.0 / 841 * (x - 4.0 / 29); };
  // The white point becomes white on the screen.
  const double x = g(l) * 0.9505, y = g(m), z = g(n) * 1.089;
  const auto gamma = [](double c) {
    c = std::clamp(c, 0.0, 1.0);
    return static_cast<float>(c <= 0.0031308 ? 12.92 * c : 1.055 * std::pow(c, 1 / 2.4) - 0.055);
  };
  return {gamma(3.2406 * x - 1.5372 * y - 0.4986 * z), gamma(-0.9689 * x + 1.8758 * y + 0.0415 * z),
          gamma(0.0557 * x - 0.2040 * y + 1.0570 * z)};
}

DKRGB DKColourSpace::ToRGB(const double* v) const {
  const auto part = [&](std::size_t i) { return static_cast<float>(std::clamp(v[i], 0.0, 1.0)); };
  switch (family) {
    case Family::Gray:
      return {part(0), part(0), part(0)};
    case Family::RGB:
      return {part(0), part(1), part(2)};
    case Family::Lab:
      return labToRGB(v);
    case Family::CMYK:
    case Family::ICC: {
      // Without a usable profile the base takes over; the loader sees to it that there is one with
      // as many components.
      if (family == Family::ICC && !icc_) return base_->ToRGB(v);
      if (icc_ && icc_->isSRGB()) return {part(0), part(1), part(2)};
      std::uint8_t samples[4], rgb[3];
      for (std::size_t i = 0; i < components; ++i) samples[i] = toByte(v[i]);
      icc_ ? icc_->Convert(samples, 1, rgb) : convertCMYKtoRGB(samples, 1, rgb);
      return fromBytes(rgb);
    }
    case Family::Separation:
    case Family::DeviceN: {
      if (!marks_ || !tint_ || !base_) return {1, 1, 1};
      double values[kMostComponents] = {};
      tint_->Evaluate({v, components}, values);
      return base_->ToRGB(values);
    }
    case Family::Indexed:
      // The table holds finished RGB. An index is clamped and loses its fraction: in a table of 4
      // entries 2.7 reads entry 2 and 9 reads entry 3.
      return table_.empty()
                 ? DKRGB()
                 : table_[static_cast<std::size_t>(std::clamp(v[0], 0.0, static_cast<double>(table_.size() - 1)))];
    case Family::Pattern:
      return base_ ? base_->ToRGB(v) : DKRGB();
  }
  return {};
}

std::array<float, 4> DKColourSpace::ToCMYK(const double* v) const {
  const auto part = [&](std::size_t i) { return static_cast<float>(std::clamp(v[i], 0.0, 1.0)); };
  switch (family) {
    case Family::CMYK:
    case Family::Gray:
    case Family::ICC:
      // Four components are taken as inks as they are, those of ICC too, without going through the
      // profile. Grey goes to black ink alone, so 0.25 becomes 0, 0, 0, 0.75.
      if (components == 4) return {part(0), part(1), part(2), part(3)};
      if (components == 1) return {0, 0, 0, 1 - part(0)};
      break;
    case Family::Separation:
    case Family::DeviceN: {
      if (!marks_ || !tint_ || !base_) return {};
      double values[kMostComponents] = {};
      tint_->Evaluate({v, components}, values);
      return base_->ToCMYK(values);
    }
    case Family::Indexed: {
      if (table_.empty()) return {0, 0, 0, 1};
      const auto index = static_cast<std::size_t>(std::clamp(v[0], 0.0, static_cast<double>(table_.size() - 1)));
      double values[kMostComponents] = {};
      // The raw samples are used rather than table_, which is RGB already and would lose the inks
      // of a CMYK base. With such a base entry 2 begins at byte 8.
      base_->FromSamples(reinterpret_cast<const std::uint8_t*>(&samples_[index * base_->components]),
                         base_->DefaultDecode(8), values);
      return base_->ToCMYK(values);
    }
    case Family::Pattern:
      return base_ ? base_->ToCMYK(v) : std::array<float, 4>{0, 0, 0, 1};
    default:
      break;
  }
  const DKRGB rgb = ToRGB(v);
  return vnkRGBToCMYKf({rgb.r, rgb.g, rgb.b});
}

// decode holds a lowest and a highest value for each component. With 0 and 255 a sample keeps its
// number; with -100 and 100 the sample 0 gives -100 and 255 gives 100.
void DKColourSpace::FromSamples(const std::uint8_t* samples, const std::vector<double>& decode, double* values) const {
  for (std::size_t c = 0; c < components; ++c)
    values[c] = decode[2 * c] + samples[c] * (decode[2 * c + 1] - decode[2 * c]) / 255;
}

void DKColourSpace::RowToRGB(const std::uint8_t* samples, std::size_t pixels, std::uint8_t* rgb) const {
  if (family == Family::RGB || (family == Family::ICC && icc_ && icc_->isSRGB())) {
    std::copy_n(samples, pixels * 3, rgb);
    return;
  }
  if (family == Family::Gray) {
    for (std::size_t i = 0; i < pixels; ++i) rgb[3 * i] = rgb[3 * i + 1] = rgb[3 * i + 2] = samples[i];
    return;
  }
  if (family == Family::CMYK) return convertCMYKtoRGB(samples, pixels, rgb);
  if (icc_) return icc_->Convert(samples, pixels, rgb);
  // Neighbours often are alike; only a new colour is worked out.
  const std::vector<double> decode = DefaultDecode(8);
  const std::uint8_t* last = nullptr;
  for (std::size_t i = 0; i < pixels; ++i, samples += components, rgb += 3) {
    // last stays at the first pixel of a run; as each one after it was equal, the RGB just written
    // is still the right one to copy.
    if (last && std::equal(samples, samples + components, last)) {
      std::copy_n(rgb - 3, 3, rgb);
      continue;
    }
    double values[kMostComponents];
    FromSamples(samples, decode, values);
    const DKRGB colour = ToRGB(values);
    rgb[0] = toByte(static_cast<double>(colour.r));
    rgb[1] = toByte(static_cast<double>(colour.g));
    rgb[2] = toByte(static_cast<double>(colour.b));
    last = samples;
  }
}

void DKColourSpace::RowToCMYK(const std::uint8_t* samples, std::size_t pixels, std::uint8_t* cmyk) const {
  if (components == 4 && (family == Family::CMYK || family == Family::ICC)) {
    std::copy_n(samples, pixels * 4, cmyk);
    return;
  }
  if (components == 3 && (family == Family::RGB || family == Family::ICC || family == Family::Lab)) {
    std::vector<std::uint8_t> rgb(pixels * 3);
    RowToRGB(samples, pixels, rgb.data());
    return convertRGBtoCMYK(rgb.data(), pixels, cmyk);
  }
  const std::vector<double> decode = DefaultDecode(8);
  const std::uint8_t* last = nullptr;
  for (std::size_t i = 0; i < pixels; ++i, samples += components, cmyk += 4) {
    if (last && std::equal(samples, samples + components, last)) {
      std::copy_n(cmyk - 4, 4, cmyk);
      continue;
    }
    double values[kMostComponents];
    FromSamples(samples, decode, values);
    const std::array<float, 4> inks = ToCMYK(values);
    std::transform(inks.begin(), inks.end(), cmyk, [](float ink) { return toByte(static_cast<double>(ink)); });
    last = samples;
  }
}

// Tints begin at 1, full ink, and four inks at 0, 0, 0, 1, which is black. A pattern without a
// base still gets one value, so the vector is not empty.
std::vector<double> DKColourSpace::Initial() const {
  std::vector<double> values(std::max<std::size_t>(components, 1),
                             family == Family::Separation || family == Family::DeviceN ? 1.0 : 0.0);
  if (family == Family::CMYK || (family == Family::ICC && components == 4)) values[3] = 1;
  return values;
}

std::vector<double> DKColourSpace::DefaultDecode(int bits) const {
  // Samples are indices here and keep their numbers: 4 bits give 0 to 15, 8 bits 0 to 255.
  if (family == Family::Indexed) return {0, static_cast<double>((1 << std::min(bits, 16)) - 1)};
  if (family == Family::Lab) return {0, 100, labRange_[0], labRange_[1], labRange_[2], labRange_[3]};
  std::vector<double> decode;
  for (std::size_t i = 0; i < components; ++i) decode.insert(decode.end(), {0, 1});
  return decode;
}

// ---- Reading

const DKColourSpace* dkColourDevice(DKColourSpace::Family family) {
  static const auto make = [](DKColourSpace::Family f, std::size_t components) {
    auto* space = new DKColourSpace;
    space->family = f;
    space->components = components;
    return space;
  };
  // Made once and never freed, so that a device space has one address that can be compared and
  // kept in static data.
  static const DKColourSpace* const grey = make(DKColourSpace::Family::Gray, 1);
  static const DKColourSpace* const rgb = make(DKColourSpace::Family::RGB, 3);
  static const DKColourSpace* const cmyk = make(DKColourSpace::Family::CMYK, 4);
  return family == DKColourSpace::Family::CMYK ? cmyk : family == DKColourSpace::Family::RGB ? rgb : grey;
}

class DKColourLoader {
 public:
  DKColourLoader(DKDoc* doc, const DKDict* resources) : doc_(doc), spaces_(dkDictGetDict(resources, DKN.ColorSpace)) {}

  const DKColourSpace* Load(const DKObj& value, int depth) {
    if (depth > kDeepest) return nullptr;
    const DKObj resolved = dkDocResolve(doc_, value);
    if (resolved.asName()) return Named(resolved.name, depth);
    const DKArray* array = resolved.asArray();
    if (!array || array->count == 0) return nullptr;
    if (array->count == 1 && dkArrayGet(array, 0).asName()) return Named(dkArrayGet(array, 0).name, depth);
    // The entry is made before the array is read, and a space that fails stays there as null, so
    // it is not tried again.
    const auto [place, fresh] = dkDocCache<SpaceCache>(doc_).byObject.try_emplace(array);
    // Reading the bases may add entries to the map, but references into an unordered_map stay
    // valid when it grows.
    std::unique_ptr<DKColourSpace>& space = place->second;  // nothing yet for a space that names itself as its base
    if (!fresh) return space.get();
    space = FromArray(array, depth);
    if (space) space->source = array->ref ? DKObj::Ref(array->ref) : DKObj(const_cast<DKArray*>(array));
    return space.get();
  }

 private:
  using Family = DKColourSpace::Family;

  const DKColourSpace* Named(DKName name, int depth) {
    const auto device = [&](DKName replacement, Family family) {
      // A file may say what its device colours mean.
      const DKObj* own = depth == 0 ? dkDictFind(spaces_, replacement) : nullptr;
      // The greater depth keeps a replacement from being replaced in turn: a DefaultRGB that names
      // DeviceRGB ends at the device space.
      const DKColourSpace* space = own ? Load(*own, depth + 1) : nullptr;
      // A replacement with another number of components is dropped, since the values were written
      // for the device space.
      return space && space->components == dkColourDevice(family)->components ? space : dkColourDevice(family);
    };
    const std::string_view text = name->view();
    if (name == DKN.DeviceGray || text == "G" || text == "CalGray") return device(DKN.DefaultGray, Family::Gray);
    if (name == DKN.DeviceRGB || text == "RGB" || text == "CalRGB") return device(DKN.DefaultRGB, Family::RGB);
    if (name == DKN.DeviceCMYK || text == "CMYK") return device(DKN.DefaultCMYK, Family::CMYK);
    if (name == DKN.Pattern) return Pattern(nullptr, DKObj(name));
    const DKObj* found = dkDictFind(spaces_, name);
    return found && !(found->type == DKType::Name && found->name == name) ? Load(*found, depth + 1) : nullptr;
  }

  const DKColourSpace* Pattern(const DKColourSpace* base, const DKObj& source) {
    auto& others = dkDocCache<SpaceCache>(doc_).others;
    for (const auto& each : others) {
      if (each->family == Family::Pattern && each->base_ == base) return each.get();
    }
    others.push_back(std::make_unique<DKColourSpace>());
    others.back()->family = Family::Pattern;
    others.back()->components = base ? base->components : 0;
    others.back()->base_ = base;
    others.back()->source = source;
    return others.back().get();
  }

  std::unique_ptr<DKColourSpace> FromArray(const DKArray* array, int depth) {
    auto space = std::make_unique<DKColourSpace>();
    const DKName kind = dkArrayGet(array, 0).asName();
    const std::string_view text = kind ? kind->view() : "";
    const DKObj second = dkArrayGet(array, 1);
    if (text == "CalGray") {
      // The difference to the device space is small, and other programs leave it out too.
      space->family = Family::Gray;
    } else if (text == "CalRGB") {
      double white[3] = {0.9505, 1, 1.089}, gamma[3] = {1, 1, 1}, matrix[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1};
      dkArrayGetReals(dkDictGetArray(second.asDict(), DKN.WhitePoint), white, 3);
      dkArrayGetReals(dkDictGetArray(second.asDict(), DKN.Gamma), gamma, 3);
      dkArrayGetReals(dkDictGetArray(second.asDict(), DKN.Matrix), matrix, 9);
      space->icc_ = DKICCTransform::Calibrated(white, gamma, matrix);
      // Where no transform comes about the numbers are taken as plain RGB, for this space has no
      // base_ to fall back on.
      space->family = space->icc_ ? Family::ICC : Family::RGB;
      space->components = 3;
    } else if (text == "Lab") {
      space->family = Family::Lab;
      space->components = 3;
      dkArrayGetReals(dkDictGetArray(second.asDict(), DKN.Range), space->labRange_.data(), 4);
    } else if (text == "ICCBased") {
      if (!ICC(*space, second.asStream(), depth)) return nullptr;
    } else if (text == "Indexed" || text == "I") {
      if (!Indexed(*space, array, depth)) return nullptr;
    } else if (text == "Separation" || text == "DeviceN") {
      const DKArray* names = second.asArray();
      // The second entry decides, not the first: a list of names makes it DeviceN even under the
      // word Separation.
      space->family = names ? Family::DeviceN : Family::Separation;
      space->components = names ? std::min<std::size_t>(names->count, kMostComponents) : 1;
      space->base_ = Load(dkArrayGet(array, 2), depth + 1);
      space->tint_ = DKFunction::Load(dkArrayGet(array, 3));
      space->marks_ = !second.isName(DKN.None);
      // A list leaves no marks only when all its names are None; a single other name is enough to
      // make it count.
      if (names && names->count > 0)
        space->marks_ = !std::all_of(names->begin(), names->end(), [](const DKObj& n) { return n.isName(DKN.None); });
      if (!space->base_ || !space->tint_ || space->tint_->outputs() < space->base_->components ||
          space->components == 0)
        return nullptr;
    } else if (text == "Pattern") {
      space->family = Family::Pattern;
      space->base_ = second.isNull() ? nullptr : Load(second, depth + 1);
      space->components = space->base_ ? space->base_->components : 0;
    } else {
      return nullptr;
    }
    return space;
  }

  bool ICC(DKColourSpace& space, const DKStream* stream, int depth) {
    if (!stream) return false;
    std::int64_t components = dkDictGetInt(stream->dict, DKN.N);
    if (const DKObj* alternate = dkDictFind(stream->dict, DKN.Alternate)) space.base_ = Load(*alternate, depth + 1);
    if (components != 1 && components != 3 && components != 4)
      components = space.base_ ? static_cast<std::int64_t>(space.base_->components) : 3;
    space.family = Family::ICC;
    space.components = static_cast<std::size_t>(components);
    // An alternate that does not fit is swapped for a device space: an N of 4 with an RGB
    // alternate gives CMYK. From here on base_ is set, which ToRGB relies on when there is no
    // transform.
    if (!space.base_ || space.base_->components != space.components)
      space.base_ = dkColourDevice(components == 4 ? Family::CMYK : components == 3 ? Family::RGB : Family::Gray);
    DKStreamData data;
    // A stream that cannot be decoded is no error: icc_ stays empty and colours go through base_.
    if (dkStreamDecode(stream, data) == 0) space.icc_ = DKICCTransform::Create(data.bytes, space.components);
    return true;
  }

  bool Indexed(DKColourSpace& space, const DKArray* array, int depth) {
    space.family = Family::Indexed;
    space.components = 1;
    space.base_ = Load(dkArrayGet(array, 1), depth + 1);
    if (!space.base_ || space.base_->components == 0 || space.base_->family == Family::Indexed) return false;
    // The file gives the highest index, not the count: 255 means 256 entries, and a negative
    // number is raised to 0, for a table of one.
    const auto count = static_cast<std::size_t>(std::clamp<std::int64_t>(dkArrayGet(array, 2).asInt(), 0, 4095)) + 1;
    const DKObj table = dkArrayGet(array, 3);
    std::string bytes(table.asString());
    DKStreamData data;
    if (table.asStream() && dkStreamDecode(table.stream, data) == 0) bytes = std::move(data.bytes);
    const std::size_t size = space.base_->components;
    // A short table is filled up with zero bytes and a long one cut, so the row conversion finds
    // count * size bytes: 768 for 256 entries in RGB.
    bytes.resize(count * size);
    space.samples_ = bytes;
    std::vector<std::uint8_t> rgb(count * 3);
    space.base_->RowToRGB(reinterpret_cast<const std::uint8_t*>(bytes.data()), count, rgb.data());
    for (std::size_t i = 0; i < count; ++i) space.table_.push_back(fromBytes(&rgb[3 * i]));
    return true;
  }

  DKDoc* doc_;
  const DKDict* spaces_;
};

const DKColourSpace* dkColourLoadSpace(DKDoc* doc, const DKObj& value, const DKDict* resources) {
  return DKColourLoader(doc, resources).Load(value, 0);
}

const DKColour& dkInitialColour() {
  // Static, because the colour only points to its values.
  static const double kBlack[4] = {};
  static const DKColour black{dkColourDevice(DKColourSpace::Family::Gray), kBlack, {}};
  return black;
}

bool dkColourEqual(const DKColour& a, const DKColour& b) {
  // Spaces are compared by address, so equal arrays that stand in two places of a file count as
  // different.
  if (a.space != b.space || !dkObjEqual(a.pattern, b.pattern)) return false;
  // The same pointer, or no space, settles it without reading values; otherwise both need values,
  // and as many are compared as the space has components.
  return a.values == b.values || !a.space ||
         (a.values && b.values && std::equal(a.values, a.values + a.space->components, b.values));
}
