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
  if (align == DKTLAlign::Right || align == DKTLAlign::Centre) return {};
  const double size = line.size, width = vnkStoryGetNeeds(story).most, right = line.x + width,
               middle = line.y + size / 4;
  const auto beginsBehind = [&](const Rect& box) {
    return box.left > right - kOver * size && box.left < right + kNear * size && box.width() > kLeast * size;
  };
  VNKFillInLine found;
  Rect field;
  for (int i = 0; i < dkPageGetAnnotCount(galley.page) && !found.field_; ++i) {
    DKDict* annot = dkPageGetAnnot(galley.page, i);
    if (annot && dkAcroFormGetKind(annot) == DKFieldKind::Text && dkAnnotGetRect(annot, field) && beginsBehind(field) &&
        field.bottom < middle && field.top > middle && field.height() < kHighest * size)
      found.field_ = annot;
  }
  const auto isFilled = [](const istr& value) { return !value.empty(); };
  if (!found.field_ || std::ranges::any_of(dkFieldGetValues(found.field_, DKN.V), isFilled)) return {};
  double begin = field.left;
  found.most_ = field.width() / 2;
  for (const VNKDrawn& each : drawn) {
    const Rect& box = each.box;
    if (box.height() < kVNKRuleThin && beginsBehind(box) && each.visual->kind == DKVisualKind::Path &&
        std::fabs(box.bottom - field.bottom) < size / 2) {
      found.rule_ = static_cast<DKPathObject*>(each.visual);
      begin = std::min(begin, box.left);
    } else if (box.height() > kVNKRuleThin && box.bottom < middle && box.top > middle && box.left > right) {
      found.most_ = std::min(found.most_, box.left - right - kApart * size);  // such as the side of its cell
    }
  }
  found.frame_ = galley.box.right;
  found.fits_ = width + std::max(begin - right - kApart * size, 0.0);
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
    moves.Reshape(rule_, [=](double x) { return x < middle ? by : 0; });
  }
  Rect field;
  if (!dkAnnotGetRect(field_, field)) return 0;
  dkTLAddDamage(story, page, field, true);
  field.left += by;
  dkAnnotSetRect(field_, field);
  moved_ = wanted;
  if (const int error = dkAcroFormUpdateAppearanceStream(page->doc, field_)) return error;
  Rect frame = story.galleys.front().box;
  const double indent = story.lines.front().x - frame.left;
  frame.right = wanted > 0 ? std::max(frame_, frame.left + indent + width + kVNKNear) : frame_;
  return vnkStoryFitTo(story, VNKSide::Left, frame);
}
