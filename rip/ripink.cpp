#include "rip/ripink.h"

#include <algorithm>
#include <cstdlib>

static RipBox turn(const RipBox& box) {
  return {box.top, box.left, box.bottom, box.right};
}

RipBox RipInk::within(const RipBox& box) const {
  const RipBox common = ripBoxIntersect(box, area_);
  if (common.empty()) return {};
  const RipBox own{common.left - area_.left, common.top - area_.top, common.right - area_.left,
                   common.bottom - area_.top};
  return turned_ ? turn(own) : own;
}
RipBox RipInk::onPicture(const RipBox& box) const {
  const RipBox own = turned_ ? turn(box) : box;
  return {own.left + area_.left, own.top + area_.top, own.right + area_.left, own.bottom + area_.top};
}

RipInk::Greys RipInk::greysOf(RipSurface& picture) const {
  Greys greys(at(width_ * height_));
  for (int y = 0; y < area_.height(); ++y) {
    const std::uint8_t* pixel = picture.at(area_.left, y + area_.top);
    for (int x = 0; x < area_.width(); ++x, pixel += 4)
      greys[at(turned_ ? x * width_ + y : y * width_ + x)] = (pixel[0] * 3 + pixel[1] * 6 + pixel[2]) / 10;
  }
  return greys;
}

int RipInk::groundOf(const Greys& greys, const RipBox& box) const {
  Greys all;
  all.reserve(at(box.width() * box.height()));
  forEach(box, [&](int i) { all.push_back(greys[at(i)]); });
  std::ranges::nth_element(all, all.begin() + std::ssize(all) / 2);
  return all[all.size() / 2];
}

RipInk::Mask RipInk::inkOf(const Greys& greys, int contrast) const {
  const int cell = static_cast<int>(kRipLargestSign * scale_);
  Mask ink(greys.size());
  for (int top = 0; top < height_; top += cell)
    for (int left = 0; left < width_; left += cell) {
      const RipBox box{left, top, std::min(left + cell, width_), std::min(top + cell, height_)};
      const int ground = groundOf(greys, box);
      forEach(box, [&](int i) { ink[at(i)] = std::abs(greys[at(i)] - ground) > contrast; });
    }
  return ink;
}

void RipInk::dropLines(Mask& ink) const {
  const Mask all = ink;
  const auto drop = [&](int first, int step, int count) {
    for (int i = 0, end; i < count; i = end + 1) {
      for (end = i; end < count && all[at(first + end * step)];) ++end;
      for (int k = i; k < end && end - i > kRipLargestSign * scale_; ++k) ink[at(first + k * step)] = false;
    }
  };
  for (int y = 0; y < height_; ++y) drop(y * width_, 1, width_);
  for (int x = 0; x < width_; ++x) drop(x, width_, height_);
}

std::vector<int> RipInk::takeInk(Mask& ink, int start) const {
  std::vector<int> pixels{start};
  ink[at(start)] = false;
  for (std::size_t next = 0; next < pixels.size(); ++next) {
    const int x = pixels[next] % width_, y = pixels[next] / width_;
    forEach({std::max(x - 1, 0), std::max(y - 1, 0), std::min(x + 2, width_), std::min(y + 2, height_)}, [&](int i) {
      if (ink[at(i)]) pixels.push_back(i);
      ink[at(i)] = false;
    });
  }
  return pixels;
}

RipBox RipInk::boundsOf(const std::vector<int>& pixels) const {
  RipBox box{width_, height_, 0, 0};
  for (const int i : pixels) {
    const int x = i % width_, y = i / width_;
    box = {std::min(box.left, x), std::min(box.top, y), std::max(box.right, x + 1), std::max(box.bottom, y + 1)};
  }
  return pixels.empty() ? RipBox() : box;
}
