#include "dkd/content/dkicc.h"

#include <lcms2.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace {

cmsHPROFILE sRGB() {
  static const cmsHPROFILE profile = cmsCreate_sRGBProfile();
  return profile;
}

// Whether a transform from RGB leaves colours where they are.
bool changesNothing(cmsHTRANSFORM transform) {
  const std::uint8_t samples[] = {0, 0,   0, 255, 255, 255, 128, 128, 128, 255, 0,  0,
                                  0, 255, 0, 0,   0,   255, 60,  120, 200, 200, 90, 30};
  std::uint8_t out[sizeof samples];
  cmsDoTransform(transform, samples, out, sizeof samples / 3);
  for (std::size_t i = 0; i < sizeof samples; ++i) {
    if (std::abs(samples[i] - out[i]) > 3) return false;
  }
  return true;
}

}  // namespace

std::shared_ptr<DKICCTransform> DKICCTransform::Create(std::string_view bytes, std::size_t components) {
  return fromProfile(cmsOpenProfileFromMem(bytes.data(), static_cast<cmsUInt32Number>(bytes.size())), components);
}

std::shared_ptr<DKICCTransform> DKICCTransform::Calibrated(const double white[3], const double gamma[3],
                                                           const double matrix[9]) {
  const auto chromaticity = [](const double xyz[3], cmsCIExyY& out) {
    const double sum = xyz[0] + xyz[1] + xyz[2];
    if (!(sum > 0.01 && sum < 10)) return false;
    out = {xyz[0] / sum, xyz[1] / sum, xyz[1]};
    return true;
  };
  cmsCIExyY whitePoint;
  cmsCIExyYTRIPLE primaries;
  if (!chromaticity(white, whitePoint) || !chromaticity(matrix, primaries.Red) ||
      !chromaticity(matrix + 3, primaries.Green) || !chromaticity(matrix + 6, primaries.Blue))
    return nullptr;
  cmsToneCurve* curves[3];
  for (std::size_t i = 0; i < 3; ++i) curves[i] = cmsBuildGamma(nullptr, std::clamp(gamma[i], 0.1, 10.0));
  const cmsHPROFILE profile = cmsCreateRGBProfile(&whitePoint, &primaries, curves);
  cmsFreeToneCurveTriple(curves);
  return fromProfile(profile, 3);
}

// Takes the profile over.
std::shared_ptr<DKICCTransform> DKICCTransform::fromProfile(void* profile, std::size_t components) {
  if (!profile) return nullptr;

  std::shared_ptr<DKICCTransform> made(new DKICCTransform);
  const cmsColorSpaceSignature space = cmsGetColorSpace(profile);
  if (cmsChannelsOf(space) == components && components <= 4) {
    // Only a format that names its colours lets the library shorten the way.
    const cmsUInt32Number format = cmsFormatterForColorspaceOfProfile(profile, 1, FALSE);
    // The table of a transform with four inputs takes long to fill; profiles of presses are smooth enough for fewer
    // points.
    const cmsUInt32Number grid = components == 4 ? cmsFLAGS_GRIDPOINTS(11) : 0;
    made->transform_ = cmsCreateTransform(profile, format, sRGB(), TYPE_RGB_8, INTENT_RELATIVE_COLORIMETRIC,
                                          cmsFLAGS_BLACKPOINTCOMPENSATION | cmsFLAGS_NOCACHE | grid);
  }
  cmsCloseProfile(profile);
  if (!made->transform_) return nullptr;
  made->plain_ = components == 3 && space == cmsSigRgbData && changesNothing(made->transform_);
  return made;
}

DKICCTransform::~DKICCTransform() {
  if (transform_) cmsDeleteTransform(transform_);
}

void DKICCTransform::Convert(const std::uint8_t* samples, std::size_t pixels, std::uint8_t* rgb) const {
  if (plain_)
    std::memcpy(rgb, samples, pixels * 3);
  else
    cmsDoTransform(transform_, samples, rgb, static_cast<cmsUInt32Number>(pixels));
}
