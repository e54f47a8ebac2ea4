#include "corvan2/doc/replace/countedlabels.h"

#include <algorithm>
#include <cmath>
#include <memory>

#include "corvan2/doc/replace/markedplaces.h"
#include "corvan2/doc/replace/numberstems.h"
#include "corvan2/doc/replace/partletters.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/readpage.h"
#include "corvan2/page/vnkpagetext.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dklists.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvistransform.h"
#include "global/icharcase.h"
#include "global/ichartype.h"

// Lists of one kind stand at one edge, at either side of their numbers.
bool VNKCountedLabels::areAlike(const Label& a, const Label& b) {
  return a.before == b.before && a.after == b.after && vnkIsSameSize(a.size, b.size) &&
         (vnkIsNear(a.box.left, b.box.left) || vnkIsNear(a.box.right, b.box.right));
}

VNKCountedLabels::VNKCountedLabels(DKPage* page, const std::function<bool(const Rect&)>& goes) : page_(page) {
  constexpr istrview kSection = u"\u00a7";
  const std::shared_ptr<const VNKPage> read = vnkPageRead(page);
  const std::vector<DKPageText> texts = vnkPageGetLineTexts(*read);
  std::vector<Label> all;
  for (std::size_t i = 0; i < texts.size(); ++i) {
    const DKPageText& text = texts[i];
    if (read->lines[i].running || !dkMatrixIsIdentity(read->turns[read->lines[i].turn])) continue;
    const std::size_t from = text.text.starts_with(kSection) ? text.text.find_first_not_of(u" \t", kSection.size()) : 0;
    const std::size_t end = std::min(text.text.find_first_of(u" \t\n", from), text.text.size());
    if (from == istr::npos || end == from) continue;
    const istr said = text.text.substr(from, end - from);
    const bool bare = std::ranges::all_of(said, [](ichar c) { return vnkIsDigit(char32_t{c}); });
    DKTLLabel number = dkTLLabelParse(bare ? said + u'.' : said, {});
    if (bare) number.after.clear();
    const std::vector<int> clause = istrReadClause(said);
    if (clause.size() > 1) {
      const std::size_t last = said.find_last_of(u'.', said.size() - 2) + 1;
      number = {DKTLLabel::Digits, said.substr(0, last), {}, said.back() == u'.' ? u"." : u"", clause.back()};
    }
    if (number.kind != DKTLLabel::Digits) continue;
    Label label{text.text.substr(0, from) + number.before,
                number.after,
                number.value,
                {},
                read->lines[i].size,
                false,
                read->lines[i].sentenceEnd,
                {}};
    for (std::size_t at = 0; at < end; ++at) {
      if (!text.owners[at]) continue;
      label.box = label.letters.text.empty() ? text.boxes[at] : rectUnion(label.box, text.boxes[at]);
      label.letters.text += text.text[at];
      label.letters.owners.push_back(text.owners[at]);
      label.letters.boxes.push_back(text.boxes[at]);
      label.goes = label.goes || goes(text.boxes[at]);
    }
    if (label.letters.text.empty()) continue;
    all_.push_back(label.letters);
    all.push_back(std::move(label));
  }
  std::ranges::sort(all, std::greater(), [](const Label& label) { return label.box.bottom; });
  const auto first = std::ranges::find_if(all, &Label::goes);
  if (first == all.end()) return;
  const auto isFirst = [&](const Label& each) { return each.value == 1 && areAlike(each, *first); };
  // Numbers without any sign may be those of articles: these don't count from 1.
  if (first->before.empty() && first->after.empty() && std::ranges::none_of(all, isFirst)) return;
  // "0.6" is a measure, but for sentences, and below a section with that number.
  const auto tellsClause = [&](const Label& each) {
    return (each.sentence && areAlike(each, *first)) || each.GetNumber() + u'.' == first->before;
  };
  if (first->before.ends_with(u'.') && std::ranges::none_of(all, tellsClause)) return;
  for (auto each = first; each != all.end(); ++each) {
    if (!areAlike(*each, *first)) continue;
    if (each->value != first->value + static_cast<int>(labels_.size()) || (each->goes && count_ < labels_.size()))
      break;
    count_ += each->goes;
    labels_.push_back(*each);
  }
  if (count_ == labels_.size()) count_ = 0;
}

int VNKCountedLabels::CountOn() {
  if (count_ == 0) return 0;
  const auto stemOf = [](const Label& label) {
    return label.before.ends_with(u'.') ? label.GetNumber() : utf8toistr(std::to_string(label.value));
  };
  std::vector<VNKNumberStem> stems;
  for (std::size_t i = count_; i < labels_.size(); ++i)
    stems.push_back({stemOf(labels_[i]), stemOf(labels_[i - count_])});
  if (const int error = vnkPageChangeStems(page_, all_, stems)) return error;
  std::vector<std::vector<DKVisual*>> letters;
  for (const Label& each : labels_)
    letters.push_back(vnkPagePartLetters(page_, VNKMarkedPlaces(each.letters, {0, each.letters.text.size()})));
  for (std::size_t i = 0; i < labels_.size(); ++i) {
    if (i + count_ >= labels_.size()) {
      for (DKVisual* each : letters[i])
        if (const int error = dkPageRemoveVisObject(page_, each)) return error;
      continue;
    }
    const Rect &from = labels_[i].box, &to = labels_[i + count_].box;
    const bool left = vnkIsNear(labels_.front().box.left, to.left);
    const DKMatrix way =
        dkMatrixTranslation(left ? to.left - from.left : to.right - from.right, to.bottom - from.bottom);
    if (const int error = dkVisListTransform(page_, letters[i], way)) return error;
    DKVisual* below = letters[i + count_].empty() ? nullptr : letters[i + count_].back();
    for (DKVisual* each : letters[i]) {  // a ground there may be drawn later than the one here
      if (below)
        if (const int error = dkVisMoveChainAfter(page_, below->parent, below, each, each)) return error;
      below = each;
    }
  }
  return 0;
}
