// Transforms from the colours of an ICC profile to sRGB.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

class DKICCTransform {
 public:
  /// nullptr when the profile cannot be used for so many components.
  static std::shared_ptr<DKICCTransform> Create(std::string_view profile, std::size_t components);
  /// For a CalRGB space: its white point, the gammas of its components, and their matrix to XYZ. nullptr when they make
  /// no sense.
  static std::shared_ptr<DKICCTransform> Calibrated(const double white[3], const double gamma[3],
                                                    const double matrix[9]);
  ~DKICCTransform();
  DKICCTransform(const DKICCTransform&) = delete;
  DKICCTransform& operator=(const DKICCTransform&) = delete;

  void Convert(const std::uint8_t* samples, std::size_t pixels, std::uint8_t* rgb) const;
  /// The profile is sRGB itself, or so near that nothing has to be converted.
  bool isSRGB() const { return plain_; }

 private:
  struct Curves;
  DKICCTransform();
  static std::shared_ptr<DKICCTransform> fromProfile(void* profile, std::size_t components);

  std::unique_ptr<Curves> curves_;  // or the transform
  void* transform_ = nullptr;
  bool plain_ = false;
};

/// The profile of sRGB, in the version that all readers know.
const std::string& dkICCGetSRGB();
/// A profile for files that have to be read in thirty years: the same one when it is sound, is for so many components
/// and has a version up to `newest`; else its colours in version 2, or common ones in place of what is no profile.
/// Empty for inks that nobody knows.
std::string dkICCForArchive(std::string_view profile, std::size_t components, int newest);
