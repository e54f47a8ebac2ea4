#include "corvan2/flow/rows/fillinline.h"

#include <algorithm>
#include <cmath>

#include "corvan2/flow/rows/sharedtable.h"
#include "corvan2/flow/rows/sidemoves.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/rules.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkfield.h"
#include "dkd/form/dkfieldlook.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"

std::optional<VNKFillInLine> VNKFillInLine::Find(const DKTLStory& story, const std::vector<VNKDrawn>& drawn) {
  constexpr double kOver = 0.5, kNear = 1.5, kLeast = 6, kHighest = 3, kApart = 0.3;  // ems
  const DKTLLine& line = story.lines.front();
  const DKTLGalley& galley = story.galleys.front();
  const DKTLAlign align = story.paras.front().props.align;
  if (align == DKTLAlign::Centre) return {};
  VNKFillInLine found;
  found.before_ = align == DKTLAlign::Right;
  const double size = line.size, width = vnkStoryGetNeeds(story).most, middle = line.y + size / 4;
  const auto whiteTo = [&](const Rect& box) { return found.before_ ? line.x - box.right : box.left - line.x - width; };
  const auto isBeside = [&](const Rect& box) {
    return whiteTo(box) > -kOver * size && whiteTo(box) < kNear * size && box.width() > kLeast * size;
  };
  Rect field;
  for (int i = 0; i < dkPageGetAnnotCount(galley.page) && !found.field_; ++i) {
    DKDict* annot = dkPageGetAnnot(galley.page, i);
    if (annot && dkAcroFormGetKind(annot) == DKFieldKind::Text && dkAnnotGetRect(annot, field) && isBeside(field) &&
        field.bottom < middle && field.top > middle && field.height() < kHighest * size)
      found.field_ = annot;
  }
  const auto isFilled = [](const istr& value) { return !value.empty(); };
  if (!found.field_ || std::ranges::any_of(dkFieldGetValues(found.field_, DKN.V), isFilled)) return {};
  double white = whiteTo(field);
  found.most_ = field.width() / 2;
  for (const VNKDrawn& each : drawn) {
    const Rect& box = each.box;
    if (box.height() < kVNKRuleThin && isBeside(box) && each.visual->kind == DKVisualKind::Path &&
        std::fabs(box.bottom - field.bottom) < size / 2) {
      found.rule_ = static_cast<DKPathObject*>(each.visual);
      white = std::min(white, whiteTo(box));
    } else if (box.height() > kVNKRuleThin && box.bottom < middle && box.top > middle && whiteTo(box) > 0) {
      found.most_ = std::min(found.most_, whiteTo(box) - kApart * size);  // such as the side of its cell
    }
  }
  found.frame_ = found.before_ ? galley.box.left : galley.box.right;
  found.fits_ = width + std::max(white - kApart * size, 0.0);
  return found.most_ > 0 ? std::optional(found) : std::nullopt;
}

int VNKFillInLine::MakeRoom(DKTLStory& story) {
  const double width = vnkStoryGetNeeds(story).most, needed = std::max(width - fits_, 0.0),
               wanted = needed > most_ ? 0 : needed, by = wanted - moved_;
  if (by == 0) return 0;
  DKPage* page = story.galleys.front().page;
  if (rule_) {
    VNKSideMoves moves(story, page);
    const double middle = rectCentre(rule_->bbox).x;
    moves.Reshape(rule_, [=, this](double x) { return (x < middle) == before_ ? 0 : before_ ? -by : by; });
  }
  Rect field;
  if (!dkAnnotGetRect(field_, field)) return 0;
  dkTLAddDamage(story, page, field, true);
  (before_ ? field.right : field.left) += before_ ? -by : by;
  dkAnnotSetRect(field_, field);
  moved_ = wanted;
  if (const int error = dkAcroFormUpdateAppearanceStream(page->doc, field_)) return error;
  Rect frame = story.galleys.front().box;
  const double needs = width + kVNKNear;
  if (before_) {
    frame.left = wanted > 0 ? std::min(frame_, frame.right - needs) : frame_;
    return vnkStoryFitTo(story, VNKSide::Right, frame);
  }
  const double indent = story.lines.front().x - frame.left;
  frame.right = wanted > 0 ? std::max(frame_, frame.left + indent + needs) : frame_;
  return vnkStoryFitTo(story, VNKSide::Left, frame);
}
