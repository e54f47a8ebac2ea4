#include "rip/ripupdate.h"

#include <algorithm>

#include "global/vnkprogress.h"

static constexpr auto kInterval = std::chrono::milliseconds(500);
static constexpr int kSteps = 10;

void RipUpdates::Add(const RipBox& painted) {
  if (painted.empty()) return;
  changed_ = changed_.empty()
                 ? painted
                 : RipBox{std::min(changed_.left, painted.left), std::min(changed_.top, painted.top),
                          std::max(changed_.right, painted.right), std::max(changed_.bottom, painted.bottom)};
  const auto now = std::chrono::steady_clock::now();
  if (now < next_) return;
  update_(*surface_, changed_);
  changed_ = {};
  next_ = now + kInterval;
}

void RipSteps::Next() {
  if (!progress_ || !(span_ > 0) || objects_ <= 0) return;
  const int before = done_ * kSteps / objects_, now = ++done_ * kSteps / objects_;
  if (now != before) progress_->Add(span_ * (now - before) / kSteps);
}
