#include "rip/ripimage.h"

#include <algorithm>
#include <cmath>

#include "global/vnkprogress.h"
#include "rip/ripblend.h"

namespace {

constexpr std::uint8_t kSquareOps[] = {DKPath::Move, DKPath::Line, DKPath::Line, DKPath::Line, DKPath::Close};
constexpr Point kSquare[] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};

// Averages the source samples that fall on each target sample along one direction.
void averageRows(const std::vector<std::uint8_t>& in, int width, int height, int channels, int newHeight,
                 VNKProgress* progress, std::vector<std::uint8_t>& out) {
  const std::size_t row = static_cast<std::size_t>(width) * static_cast<std::size_t>(channels);
  out.resize(row * static_cast<std::size_t>(newHeight));
  std::vector<float> sums(row);
  for (int y = 0; y < newHeight && !(progress && progress->PollStep()); ++y) {
    const double from = static_cast<double>(y) * height / newHeight,
                 to = static_cast<double>(y + 1) * height / newHeight;
    std::fill(sums.begin(), sums.end(), 0.f);
    for (int s = static_cast<int>(from); s < std::min(height, static_cast<int>(std::ceil(to))); ++s) {
      const auto weight =
          static_cast<float>((std::min(to, s + 1.0) - std::max(from, static_cast<double>(s))) / (to - from));
      const std::uint8_t* line = in.data() + row * static_cast<std::size_t>(s);
      for (std::size_t i = 0; i < row; ++i) sums[i] += weight * static_cast<float>(line[i]);
    }
    std::uint8_t* target = out.data() + row * static_cast<std::size_t>(y);
    for (std::size_t i = 0; i < row; ++i) target[i] = static_cast<std::uint8_t>(sums[i] + 0.5f);
  }
}

void averageColumns(const std::vector<std::uint8_t>& in, int width, int height, int channels, int newWidth,
                    VNKProgress* progress, std::vector<std::uint8_t>& out) {
  out.resize(static_cast<std::size_t>(newWidth) * static_cast<std::size_t>(height) *
             static_cast<std::size_t>(channels));
  struct Part {
    int first, last;
    float firstWeight, lastWeight, whole;
  };
  std::vector<Part> parts(static_cast<std::size_t>(newWidth));
  for (int x = 0; x < newWidth; ++x) {
    const double from = static_cast<double>(x) * width / newWidth, to = static_cast<double>(x + 1) * width / newWidth;
    const int first = static_cast<int>(from), last = std::min(width - 1, static_cast<int>(std::ceil(to)) - 1);
    const double span = to - from;
    parts[static_cast<std::size_t>(x)] = {first, last, static_cast<float>((std::min(to, first + 1.0) - from) / span),
                                          static_cast<float>((to - last) / span), static_cast<float>(1 / span)};
  }
  for (int y = 0; y < height && !(progress && progress->PollStep()); ++y) {
    const std::uint8_t* line =
        in.data() + static_cast<std::size_t>(y) * static_cast<std::size_t>(width) * static_cast<std::size_t>(channels);
    std::uint8_t* target = out.data() + static_cast<std::size_t>(y) * static_cast<std::size_t>(newWidth) *
                                            static_cast<std::size_t>(channels);
    for (const Part& part : parts) {
      for (int c = 0; c < channels; ++c) {
        float sum = part.firstWeight * static_cast<float>(line[part.first * channels + c]);
        for (int s = part.first + 1; s < part.last; ++s) sum += part.whole * static_cast<float>(line[s * channels + c]);
        if (part.last > part.first) sum += part.lastWeight * static_cast<float>(line[part.last * channels + c]);
        *target++ = static_cast<std::uint8_t>(std::min(sum + 0.5f, 255.f));
      }
    }
  }
}

std::vector<std::uint8_t> average(const std::vector<std::uint8_t>& data, int width, int height, int channels,
                                  int newWidth, int newHeight, VNKProgress* progress) {
  std::vector<std::uint8_t> narrow, small;
  if (newWidth < width) averageColumns(data, width, height, channels, newWidth, progress, narrow);
  if (newHeight == height) return narrow;
  averageRows(newWidth < width ? narrow : data, newWidth, height, channels, newHeight, progress, small);
  return small;
}

}  // namespace

RipImage::RipImage(std::shared_ptr<const DKPixels> pixels, const DKMatrix& toDevice, const RipBox& clip, bool smooth,
                   VNKProgress* progress)
    : pixels_(std::move(pixels)), toDevice_(toDevice), clip_(clip), smooth_(smooth) {
  Rect rect;
  if (ripIsRectangle({kSquareOps, kSquare, 5, 4}, toDevice_, rect) && std::fabs(toDevice_.b) < 0.01 &&
      std::fabs(toDevice_.c) < 0.01)
    scaleUpright(rect, progress);
  // Row 0 of the samples lies at the top of the unit square.
  const DKMatrix fromImage = dkMatrixConcat({1.0 / pixels_->width, 0, 0, -1.0 / pixels_->height, 0, 1}, toDevice_);
  sound_ = calcInverseMatrix(toImage_, fromImage);
}

// An upright image fills whole pixels, so that neighbours meet; a smaller one is averaged to just this size.
void RipImage::scaleUpright(const Rect& rect, VNKProgress* progress) {
  upright_ = true;
  const RipBox wide{-(1 << 24), -(1 << 24), 1 << 24, 1 << 24}, whole = ripSnapRectangle(rect, wide);
  box_ = ripBoxIntersect(clip_, whole);
  toDevice_ = {toDevice_.a < 0 ? -static_cast<double>(whole.width()) : whole.width(),
               0,
               0,
               toDevice_.d < 0 ? -static_cast<double>(whole.height()) : whole.height(),
               static_cast<double>(toDevice_.a < 0 ? whole.right : whole.left),
               static_cast<double>(toDevice_.d < 0 ? whole.bottom : whole.top)};
  const int width = std::min(pixels_->width, whole.width()), height = std::min(pixels_->height, whole.height());
  if (width == pixels_->width && height == pixels_->height) return;
  auto smaller = std::make_shared<DKPixels>();
  if (!pixels_->rgb.empty())
    smaller->rgb = average(pixels_->rgb, pixels_->width, pixels_->height, pixels_->channels, width, height, progress);
  if (!pixels_->alpha.empty())
    smaller->alpha = average(pixels_->alpha, pixels_->width, pixels_->height, 1, width, height, progress);
  smaller->width = width;
  smaller->height = height;
  smaller->channels = pixels_->channels;
  pixels_ = std::move(smaller);
}

void RipImage::ForEachSpan(const RipSpanFunction& span) {
  if (!sound_) return;
  if (!upright_) {
    ripFillPath({kSquareOps, kSquare, 5, 4}, toDevice_, false, clip_, span);
    return;
  }
  for (int y = box_.top; y < box_.bottom; ++y) {
    if (box_.width() > 0) span(box_.left, y, box_.width(), nullptr);
  }
}

void RipImage::Fill(int x, int y, int count, std::uint8_t* pixels) {
  pixels_->channels == 3 ? fill<3>(x, y, count, pixels) : fill<4>(x, y, count, pixels);
}

template <int kChannels>
void RipImage::fill(int x, int y, int count, std::uint8_t* out) const {
  constexpr int kSize = kChannels + 1;
  constexpr auto place = [](int channel) { return channel < 3 ? channel : 4; };  // alpha stands between
  const int width = pixels_->width, height = pixels_->height;
  const std::uint8_t* colours = pixels_->rgb.data();
  const std::uint8_t* alpha = pixels_->alpha.empty() ? nullptr : pixels_->alpha.data();
  const auto at = [&](int column, int row) {
    return static_cast<std::size_t>(std::clamp(row, 0, height - 1)) * static_cast<std::size_t>(width) +
           static_cast<std::size_t>(std::clamp(column, 0, width - 1));
  };
  const auto sample = [&](std::size_t pixel, int channel, unsigned a) {
    const std::uint8_t value = colours[pixel * kChannels + static_cast<std::size_t>(channel)];
    return a == 255 ? value : static_cast<std::uint8_t>(ripMul(value, a));
  };
  const bool direct =
      upright_ && std::fabs(std::fabs(toImage_.a) - 1) < 1e-9 && std::fabs(std::fabs(toImage_.d) - 1) < 1e-9;
  Point p = dkPointTransform({x + 0.5, y + 0.5}, toImage_);
  for (int i = 0; i < count; ++i, out += kSize, p = {p.x + toImage_.a, p.y + toImage_.b}) {
    if (!smooth_ || direct) {
      const std::size_t from = at(static_cast<int>(std::floor(p.x)), static_cast<int>(std::floor(p.y)));
      const unsigned a = alpha ? alpha[from] : 255;
      for (int c = 0; c < kChannels; ++c) out[place(c)] = sample(from, c, a);
      out[3] = static_cast<std::uint8_t>(a);
      continue;
    }
    const double fx = std::floor(p.x - 0.5), fy = std::floor(p.y - 0.5);
    const int column = static_cast<int>(fx), row = static_cast<int>(fy);
    const int wx = static_cast<int>((p.x - 0.5 - fx) * 256), wy = static_cast<int>((p.y - 0.5 - fy) * 256);
    const std::size_t corner[4] = {at(column, row), at(column + 1, row), at(column, row + 1), at(column + 1, row + 1)};
    const int weight[4] = {(256 - wx) * (256 - wy), wx * (256 - wy), (256 - wx) * wy, wx * wy};
    int sum[kSize] = {};
    for (int k = 0; k < 4; ++k) {
      const int a = alpha ? alpha[corner[k]] : 255, w = weight[k] >> 8;
      for (int c = 0; c < kChannels; ++c) sum[place(c)] += w * sample(corner[k], c, static_cast<unsigned>(a));
      sum[3] += w * a;
    }
    for (int c = 0; c < kSize; ++c) out[c] = static_cast<std::uint8_t>(std::min(255, (sum[c] + 128) >> 8));
  }
}

void RipImage::Cover(int x, int y, int count, const std::uint8_t* covers, std::uint8_t* out) {
  const int width = pixels_->width, height = pixels_->height;
  Point p = dkPointTransform({x + 0.5, y + 0.5}, toImage_);
  const auto at = [&](double column, double row) -> unsigned {
    const int c = std::clamp(static_cast<int>(std::floor(column)), 0, width - 1),
              r = std::clamp(static_cast<int>(std::floor(row)), 0, height - 1);
    return pixels_->alpha[static_cast<std::size_t>(r) * static_cast<std::size_t>(width) + static_cast<std::size_t>(c)];
  };
  for (int i = 0; i < count; ++i, p = {p.x + toImage_.a, p.y + toImage_.b})
    out[i] = static_cast<std::uint8_t>(covers ? ripMul(at(p.x, p.y), covers[i]) : at(p.x, p.y));
}
