// Colour spaces, and colours in them.
//
// A space is read once for its document and then only asked. Everything is shown in sRGB; CMYK goes through a press
// profile where one is installed.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "dkd/content/dkfunction.h"
#include "dkd/object/dkobj.h"

constexpr std::size_t kMostComponents = 32;

struct DKRGB {
  float r = 0, g = 0, b = 0;
  bool operator==(const DKRGB&) const = default;
};

class DKICCTransform;

class DKColourSpace {
 public:
  enum class Family { Gray, RGB, CMYK, Lab, ICC, Separation, DeviceN, Indexed, Pattern };

  Family family = Family::Gray;
  std::size_t components = 1;
  /// What names the space in files; null for the three device spaces.
  DKObj source;

  DKRGB ToRGB(const double* values) const;

  /// Converts a row of samples with a byte for each component, where 0 to 255 is its whole range.
  void RowToRGB(const std::uint8_t* samples, std::size_t pixels, std::uint8_t* rgb) const;

  /// The inks of a press for the colour. Those that a page names itself stay as they are, and greys take black only.
  std::array<float, 4> ToCMYK(const double* values) const;
  void RowToCMYK(const std::uint8_t* samples, std::size_t pixels, std::uint8_t* cmyk) const;

  /// The values of the colour that an operator sets when it selects the space.
  std::vector<double> Initial() const;
  /// The usual Decode array: two numbers for each component.
  std::vector<double> DefaultDecode(int bits) const;

  /// False for the colorant None, which leaves what is below as it was.
  bool marks() const { return marks_; }
  bool isDevice() const { return source.isNull(); }
  bool hasProfile() const { return icc_ != nullptr; }

  const DKColourSpace* base() const { return base_; }  ///< of Indexed, Separation, DeviceN and uncoloured patterns

 private:
  friend class DKColourLoader;
  DKRGB labToRGB(const double* values) const;
  void FromSamples(const std::uint8_t* samples, const std::vector<double>& decode, double* values) const;

  const DKColourSpace* base_ = nullptr;
  std::vector<DKRGB> table_;          ///< Indexed
  std::string samples_;               ///< Indexed: the colours in the space that they come from
  std::unique_ptr<DKFunction> tint_;  ///< Separation, DeviceN
  bool marks_ = true;
  std::array<double, 4> labRange_{-100, 100, -100, 100};
  std::shared_ptr<DKICCTransform> icc_;
};

const DKColourSpace* dkColourDevice(DKColourSpace::Family family);

/// The space of a name or an array. Names are looked for in `resources`, which also may replace the device spaces.
/// nullptr when it cannot be read.
const DKColourSpace* dkColourLoadSpace(DKDoc* doc, const DKObj& value, const DKDict* resources);

/// A colour as an operator set it. Records lie in the pool of their page.
struct DKColour {
  const DKColourSpace* space = nullptr;
  const double* values = nullptr;  ///< space->components of them, or those of an uncoloured pattern's base
  DKObj pattern;                   ///< the pattern of a Pattern space

  DKRGB rgb() const {
    return space && space->family != DKColourSpace::Family::Pattern ? space->ToRGB(values) : DKRGB();
  }
  bool isPattern() const { return space && space->family == DKColourSpace::Family::Pattern; }
};
/// The black that content begins with; a colour that was set is never this same record.
const DKColour& dkInitialColour();
bool dkColourEqual(const DKColour& a, const DKColour& b);
