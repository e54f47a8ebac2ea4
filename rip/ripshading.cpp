/*
 * Turns a shading's dictionary into a source that fills rows of pixels. ripMakeShading chooses a
 * class by the type; Prepare then reads what the kinds share, and Read, which relies on it, the
 * rest. If either fails there is no source. Function and gradient shadings lead points back into
 * the shading's space while Fill runs and keep the colours they have worked out, whereas meshes
 * are painted beforehand. What the shading does not reach gets the outside colour, which is all
 * zeros unless a background was asked for and found.
 */
#include "rip/ripshading.h"

#include <algorithm>
#include <array>
#include <bitset>
#include <climits>
#include <cmath>
#include <cstring>
#include <optional>
#include <unordered_map>

#include "dkd/file/dkstream.h"
#include "dkd/object/dkdictmatrix.h"
#include "dkd/object/dknames.h"
#include "rip/ripcolour.h"
#include "rip/ripmesh.h"

namespace {

constexpr int kSteps = 512;

// What the kinds of shadings have in common.
class ShadingSource : public RipSource {
 public:
  explicit ShadingSource(RipPixel pixel) : pixel_(pixel) {}
  // Has to succeed before Read. Pattern spaces are refused, and so is a matrix without an inverse,
  // since pixels are led back through it.
  bool Prepare(DKDoc* doc, const DKDict* dict, const DKDict* resources, const DKMatrix& matrix, bool background) {
    space_ = dkColourLoadSpace(doc, dkDictGet(dict, DKN.ColorSpace), resources);
    if (!space_ || space_->family == DKColourSpace::Family::Pattern || !calcInverseMatrix(inverse_, matrix))
      return false;
    function_ = DKFunction::Load(dkDictGet(dict, DKN.Function));
    std::vector<double> values(kMostComponents);
    // A background counts only if it has a number for each component of the space.
    if (background &&
        dkArrayGetReals(dkDictGetArray(dict, DKN.Background), values.data(), space_->components) == space_->components)
      outside_ = ripPrepareColour(pixel_, space_, values.data());
    double box[4];
    if (dkArrayGetReals(dkDictGetArray(dict, DKN.BBox), box, 4) == 4) {
      bounded_ = true;
      bounds_ = {box[3], box[0], box[1], box[2]};
      rectNormalise(bounds_);
    }
    return true;
  }

 protected:
  // With a function, `in` holds its inputs; without one, it holds the colour's components
  // themselves, of which there may be no more than kMostComponents.
  RipColour ColourOf(const double* in, std::size_t count) const {
    double values[kMostComponents] = {};
    if (function_)
      function_->Evaluate({in, count}, values);
    else
      std::copy_n(in, count, values);
    return ripPrepareColour(pixel_, space_, values);
  }
  // Moves `pixel` on to the next one, so callers must not advance it themselves.
  void Put(const RipColour& colour, std::uint8_t*& pixel) const {
    ripPutPixel(pixel, colour, pixel_);
    pixel += static_cast<std::size_t>(pixel_);
  }
  bool Inside(Point p) const { return !bounded_ || rectHasPoint(bounds_, p); }

  const RipPixel pixel_;
  const DKColourSpace* space_ = nullptr;
  std::unique_ptr<DKFunction> function_;
  DKMatrix inverse_;
  RipColour outside_{0, 0, 0, 0, 0};
  bool bounded_ = false;
  Rect bounds_;
};

class FunctionShading : public ShadingSource {
 public:
  using ShadingSource::ShadingSource;
  // The dictionary's matrix leads from the domain to the shading's space, so its inverse is what a
  // pixel needs. A function with other than two inputs cannot take a point.
  bool Read(const DKDict* dict) {
    dkArrayGetReals(dkDictGetArray(dict, DKN.Domain), domain_, 4);
    return function_ && function_->inputs() == 2 && calcInverseMatrix(toDomain_, dkDictGetMatrix(dict, DKN.Matrix));
  }
  // Working out the colour of a pixel takes long, and most lie between colours that are hardly different. So squares of
  // pixels are mixed from their corners where the middle agrees with that.
  void Fill(int x, int y, int count, std::uint8_t* pixels) override {
    // Squares and corners are kept for one row of squares at a time. Fill changes them, so two
    // threads must not share a source.
    const int row = floorOf(y);
    if (row != row_) {
      squares_.clear();
      // One row further down, the lower corners become the upper ones and need not be worked out
      // again. After a jump neither set is of use.
      if (row == row_ + 1)
        corners_[0].swap(corners_[1]);
      else
        corners_[0].clear();
      corners_[1].clear();
      row_ = row;
    }
    for (const int end = x + count; x < end;) {
      // Cuts the run at the sides of squares: from x = 13 the square starts at 8, and the loop
      // stops at 16 or at the end of the run.
      const int left = floorOf(x) * kSide, stop = std::min(left + kSide, end);
      const auto [place, fresh] = squares_.try_emplace(left);
      if (fresh) measure(left, place->second);
      if (place->second.smooth) {
        const Slope slope(place->second, y - row * kSide);
        for (; x < stop; ++x) Put(slope.At(x - left), pixels);
      }
      // After a smooth square x has reached `stop` already, so this runs for the others alone.
      for (; x < stop; ++x) Put(at(x, y), pixels);
    }
  }

 private:
  static constexpr int kSide = 8;
  struct Square {
    bool smooth = false;
    RipColour corners[4];
  };
  // A row of pixels between the sides of a square, all parts of a colour at once.
  class Slope {
   public:
    // Mixes in whole numbers, scaled by 64, with 32 added for rounding; 255 * 64 + 32 = 16352 fits
    // 16 bits. A falling step wraps round, and the sum in At wraps back. From 80 on the left to 40
    // on the right the start is 5152 and the step -320, so x = 4 gives 3872 / 64 = 60. The colour
    // is read as plain bytes, so it must consist of byte parts, at most eight.
    Slope(const Square& square, int y) {
      const auto* corners = reinterpret_cast<const std::uint8_t*>(square.corners);
      for (std::size_t i = 0; i < sizeof(RipColour); ++i) {
        const auto side = [&](std::size_t top) {
          return corners[top * sizeof(RipColour) + i] * (kSide - y) + corners[(top + 2) * sizeof(RipColour) + i] * y;
        };
        start_[i] = static_cast<std::uint16_t>(side(0) * kSide + kSide * kSide / 2);
        step_[i] = static_cast<std::uint16_t>(side(1) - side(0));
      }
    }
    RipColour At(int x) const {
      const auto parts =
          __builtin_convertvector((start_ + step_ * static_cast<std::uint16_t>(x)) / (kSide * kSide), Bytes);
      return {parts[0], parts[1], parts[2], parts[3], parts[4]};
    }

   private:
    using Lanes = std::uint16_t __attribute__((vector_size(16)));
    using Bytes = std::uint8_t __attribute__((vector_size(8)));
    Lanes start_{}, step_{};
  };
  // Rounds down, where plain division would round towards zero: -1 and -8 give -1, -9 gives -2.
  // Otherwise the squares on both sides of zero would share a number.
  static int floorOf(int value) { return value >= 0 ? value / kSide : -((kSide - 1 - value) / kSide); }

  bool isIn(Point p, Point d) const {
    return Inside(p) && d.x >= domain_[0] && d.x <= domain_[1] && d.y >= domain_[2] && d.y <= domain_[3];
  }
  std::optional<RipColour> colourAt(int x, int y) const {
    const Point p = dkPointTransform({x + 0.5, y + 0.5}, inverse_), d = dkPointTransform(p, toDomain_);
    const double in[2] = {d.x, d.y};
    return isIn(p, d) ? std::optional(ColourOf(in, 2)) : std::nullopt;
  }
  RipColour at(int x, int y) const { return colourAt(x, y).value_or(outside_); }
  // Leaving early keeps `smooth` false, and the square is then worked out pixel by pixel.
  void measure(int left, Square& square) {
    constexpr int kFar = 24;  // of 255
    const int top = row_ * kSide;
    for (int i = 0; i < 4; ++i) {
      const int x = left + i % 2 * kSide;
      const auto [corner, fresh] = corners_[i / 2].try_emplace(x);  // up to four squares share it
      if (fresh) corner->second = colourAt(x, top + i / 2 * kSide);
      // The edge of the shading runs through this square, and mixing would blur it.
      if (!corner->second) return;
      square.corners[i] = *corner->second;
      if (i > 0 && difference(square.corners[0], square.corners[i]) > kFar) return;
    }
    // One pixel in the middle speaks for the whole square; it may differ from the mixed colour by
    // 1 in any part.
    const int middle = kSide / 2;
    square.smooth = difference(Slope(square, middle).At(middle), at(left + middle, top + middle)) <= 1;
  }
  static int difference(const RipColour& a, const RipColour& b) {
    const auto *one = reinterpret_cast<const std::uint8_t*>(&a), *two = reinterpret_cast<const std::uint8_t*>(&b);
    int most = 0;
    for (std::size_t i = 0; i < sizeof a; ++i) most = std::max(most, std::abs(one[i] - two[i]));
    return most;
  }

  // Far below any row that floorOf can give, yet row_ + 1 does not overflow.
  int row_ = INT_MIN / 2;
  std::unordered_map<int, Square> squares_;                       // of one row
  std::unordered_map<int, std::optional<RipColour>> corners_[2];  // above and below it; none outside
  double domain_[4] = {0, 1, 0, 1};
  DKMatrix toDomain_;
};

// Axial and radial shadings: a colour for each step along the way. Small ones need few of them, and each takes long
// where inks are mixed by functions.
class GradientShading : public ShadingSource {
 public:
  using ShadingSource::ShadingSource;
  // Axial coordinates are two points; radial ones are centre and radius of two circles, in the
  // order x, y, r.
  bool Read(const DKDict* dict, bool radial) {
    radial_ = radial;
    const std::size_t wanted = radial ? 6 : 4;
    if (dkArrayGetReals(dkDictGetArray(dict, DKN.Coords), coords_, wanted) != wanted || !function_) return false;
    if (radial) {
      dx_ = coords_[3] - coords_[0], dy_ = coords_[4] - coords_[1], dr_ = coords_[5] - coords_[2];
      a_ = dx_ * dx_ + dy_ * dy_ - dr_ * dr_;
      // Measured against the size of the terms, so the test does not depend on the shading's
      // units. Near zero the quadratic equation in Radial becomes a linear one, and dividing by a_
      // would give nonsense.
      touching_ = std::fabs(a_) <= 1e-9 * (dx_ * dx_ + dy_ * dy_ + dr_ * dr_);
    }
    dkArrayGetReals(dkDictGetArray(dict, DKN.Domain), domain_, 2);
    const DKArray* extend = dkDictGetArray(dict, DKN.Extend);
    extendStart_ = dkArrayGet(extend, 0).asBool();
    extendEnd_ = dkArrayGet(extend, 1).asBool();
    return true;
  }
  void Fill(int x, int y, int count, std::uint8_t* pixels) override {
    for (int i = 0; i < count; ++i) {
      const Point p = dkPointTransform({x + i + 0.5, y + 0.5}, inverse_);
      double s = 0;
      const bool hit = Inside(p) && (radial_ ? Radial(p, s) : Axial(p, s));
      // Coordinates beyond all measure can make s no number, which every comparison denies.
      const double step = s > 0 ? std::min(s, 1.0) * kSteps + 0.5 : 0;
      Put(hit ? colourAt(static_cast<std::size_t>(step)) : outside_, pixels);
    }
  }

 private:
  const RipColour& colourAt(std::size_t step) {
    if (!known_[step]) {
      const double t = domain_[0] + (domain_[1] - domain_[0]) * static_cast<double>(step) / kSteps;
      colours_[step] = ColourOf(&t, 1);
      known_[step] = true;
    }
    return colours_[step];
  }
  // An s that is no number passes only if both ends extend.
  bool Allowed(double s) const { return (s >= 0 || extendStart_) && (s <= 1 || extendEnd_); }
  bool Axial(Point p, double& s) const {
    // The share of the way from the first point to the second, measured along their line: from (0,
    // 0) to (10, 0), any point with x = 2.5 has s = 0.25. If both points are the same, s is 0.
    const double dx = coords_[2] - coords_[0], dy = coords_[3] - coords_[1], length = dx * dx + dy * dy;
    s = length > 0 ? ((p.x - coords_[0]) * dx + (p.y - coords_[1]) * dy) / length : 0;
    return Allowed(s);
  }
  // The largest s whose circle passes through the point and has a radius.
  bool Radial(Point p, double& s) const {
    // A point lies on circle s where a s² - 2 b s + c = 0. For circles round (0, 0) with radii 0
    // and 10, the point (5, 0) gives a = -100, b = 0, c = 25 and d = 2500, so far = -50 and s =
    // 0.5.
    const double px = p.x - coords_[0], py = p.y - coords_[1], r0 = coords_[2];
    const double b = px * dx_ + py * dy_ + r0 * dr_, c = px * px + py * py - r0 * r0;
    const auto fits = [&](double root) {
      s = root;
      return r0 + root * dr_ >= 0 && Allowed(root);
    };
    if (touching_) return b != 0 && fits(c / (2 * b));
    const double d = b * b - a_ * c;
    if (d < 0) return false;
    // Takes the sign of a_, so that the first root tried is the larger one. The smaller counts
    // only if the larger has a negative radius or lies past an end that does not extend.
    const double far = a_ > 0 ? std::sqrt(d) : -std::sqrt(d);
    return fits((b + far) / a_) || fits((b - far) / a_);
  }

  double coords_[6] = {};
  double dx_ = 0, dy_ = 0, dr_ = 0, a_ = 0;  // from the first circle to the second one
  bool touching_ = false;                    // in one point
  bool radial_ = false, extendStart_ = false, extendEnd_ = false;
  double domain_[2] = {0, 1};
  std::array<RipColour, kSteps + 1> colours_;
  std::bitset<kSteps + 1> known_;  // of these
};

// Meshes are painted once, into a surface of their own.
class MeshShading : public ShadingSource {
 public:
  using ShadingSource::ShadingSource;
  // With a function the mesh carries one number for it at each place, otherwise a full set of
  // components. Prepare must have set outside_, which is handed over here for what the mesh leaves
  // bare.
  bool Read(const DKStream* stream, int type, const DKMatrix& matrix, const RipBox& area,
            const std::function<bool()>& stop) {
    auto surface = std::make_shared<RipSurface>(area, false, pixel_);
    const std::size_t components = function_ ? 1 : space_->components;
    const RipMeshColours colours{function_ != nullptr,
                                 [this, components](const double* values) { return ColourOf(values, components); }};
    painted_.emplace(surface, outside_);
    return ripDrawMesh(stream, type, components, matrix, colours, stop, *surface);
  }
  void Fill(int x, int y, int count, std::uint8_t* pixels) override {
    painted_->Fill(x, y, count, pixels);
    // The mesh is painted without regard to the shading's box, so pixels beyond it are overwritten
    // here, and those inside are just stepped over.
    for (int i = 0; bounded_ && i < count; ++i) {
      if (Inside(dkPointTransform({x + i + 0.5, y + 0.5}, inverse_)))
        pixels += static_cast<std::size_t>(pixel_);
      else
        Put(outside_, pixels);
    }
  }

 private:
  std::optional<RipSurfaceSource> painted_;
};

}  // namespace

std::shared_ptr<RipSource> ripMakeShading(DKDoc* doc, const DKObj& value, const DKDict* resources,
                                          const DKMatrix& matrix, bool background, const RipBox& area, RipPixel pixel,
                                          const std::function<bool()>& stop) {
  const DKObj shading = dkDocResolve(doc, value);
  const DKDict* dict = shading.asDict();
  if (!dict || area.empty()) return nullptr;
  const int type = static_cast<int>(dkDictGetInt(dict, DKN.ShadingType));
  const auto finish = [&](auto source, const auto& read) -> std::shared_ptr<RipSource> {
    if (!source->Prepare(doc, dict, resources, matrix, background) || !read(*source)) return nullptr;
    return source;
  };
  if (type == 1)
    return finish(std::make_shared<FunctionShading>(pixel), [&](FunctionShading& s) { return s.Read(dict); });
  if (type == 2 || type == 3)
    return finish(std::make_shared<GradientShading>(pixel),
                  [&](GradientShading& s) { return s.Read(dict, type == 3); });
  // The corners of a mesh are in the stream's data, so a mere dictionary is not enough.
  if (type >= 4 && type <= 7 && shading.asStream())
    return finish(std::make_shared<MeshShading>(pixel),
                  [&](MeshShading& s) { return s.Read(shading.stream, type, matrix, area, stop); });
  return nullptr;
}

bool ripShadingIsMesh(const DKObj& shading) {
  return dkDictGetInt(shading.asDict(), DKN.ShadingType) >= 4;
}
