#include "corvan2/flow/flowheads.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "corvan2/page/surroundings.h"
#include "corvan2/page/vnkpage.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/document/dkpage.h"
#include "dkd/font/dkfontextend.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextreplace.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvismove.h"
#include "dkd/visual/dkvistransform.h"
#include "global/vnkerror.h"

namespace {

constexpr ichar kDigits[] = u"0123456789";

struct Number {
  std::size_t first, end;
  int value;
};

std::vector<Number> numbersIn(istrview text) {
  constexpr std::size_t kMostDigits = 6;
  std::vector<Number> numbers;
  for (std::size_t at = text.find_first_of(kDigits); at != istr::npos; at = text.find_first_of(kDigits, at)) {
    const std::size_t end = std::min(text.find_first_not_of(kDigits, at), text.size());
    int value = 0;
    for (std::size_t i = at; i < end && end - at <= kMostDigits; ++i) value = 10 * value + text[i] - u'0';
    if (end - at <= kMostDigits) numbers.push_back({at, end, value});
    at = end;
  }
  return numbers;
}

// "12" or "xii", and nothing else that says what it counts.
bool isNumberAlone(istrview text) {
  return text.find_first_not_of(u"0123456789 ") == istr::npos || text.find_first_not_of(u"ivxlc ") == istr::npos;
}

class HeadCopier {
 public:
  HeadCopier(DKPage* page, DKPage* before)
      : page_(page), index_(dkDocFindPage(page->doc, before->ref)), reading_(vnkPageAnalyse(before)) {}

  void Run() {
    vnkPageFindBlocks(reading_, vnkPageLookAround(reading_, kPagesAround));
    findCount();
    std::set<const DKText*> texts, others;
    for (const VNKLine& line : reading_.lines)
      for (const std::uint32_t word : line.words) (line.running ? texts : others).insert(reading_.words[word].text);
    for (const VNKBlock& block : reading_.blocks)
      if (block.kind == VNKBlockKind::Running)
        for (const DKVisual* each : block.drawn)
          if (each->kind == DKVisualKind::Path) add(dkVisCopyToPage(page_, each));
    for (const DKText* text : texts)
      if (!others.contains(text)) copyText(text);
  }

 private:
  // What the numbers of pages are ahead of their places in the document: most pages have it.
  void findCount() {
    std::map<int, int> pages;
    const auto count = [&pages, this](const VNKPage& page, int index) {
      std::set<int> ahead;
      for (const VNKLine& line : page.lines) {
        if (!line.running) continue;
        const istr text = vnkLineText(page, line);
        for (const Number& each : numbersIn(text)) ahead.insert(each.value - index);
        (index == index_ ? own_ : before_).push_back(text);
      }
      for (const int each : ahead) ++pages[each];
    };
    count(reading_, index_);
    for (int i = std::max(index_ - kPagesAround, 0); i < index_; ++i)
      count(vnkPageAnalyse(dkDocGetPage(page_->doc, i)), i);
    // Chapters may count on with each page too, but are never ahead of it.
    const auto most =
        std::ranges::max_element(pages, {}, [](const auto& each) { return std::pair(each.second, each.first); });
    if (most != pages.end() && most->second > 1) ahead_ = most->first;
    isCounted_ = std::ranges::any_of(own_, [this](const istr& line) {
      return std::ranges::any_of(numbersIn(line), [this](const Number& each) { return isOfPage(each); });
    });
  }
  bool isOfPage(const Number& number) const { return ahead_ && number.value == index_ + *ahead_; }

  void copyText(const DKText* text) {
    istr string = dkTextGetString(text);
    const std::vector<Number> numbers = numbersIn(string);
    const auto number =
        std::find_if(numbers.rbegin(), numbers.rend(), [this](const Number& each) { return isOfPage(each); });
    if (number == numbers.rend()) {
      const auto has = [&string](const istr& line) { return line.find(string) != istr::npos; };
      if (!isNumberAlone(string) && (numbers.empty() || isCounted_ || std::ranges::any_of(before_, has)))
        add(dkVisCopyToPage(page_, text));
      return;
    }
    const istr next = utf8toistr(std::to_string(number->value + 1));
    if (!dkFontAddCharacters(text->font, next).empty()) return;
    string.replace(number->first, number->end - number->first, next);
    DKVisual* copy = dkVisCopyToPage(page_, text);
    if (!add(copy)) return;
    if (dkTextSetString(page_, static_cast<DKText*>(copy), string)) {
      dkPageRemoveVisObject(page_, copy);
      return vnkErrorClear();
    }
    keepEdge(text, copy);
  }

  // "10" below "9" ends at the same edge, or has the same middle.
  void keepEdge(const DKText* text, DKVisual* copy) {
    constexpr double kMiddle = 0.05;  // of the page's width
    const double longer = copy->bbox.width() - text->bbox.width();
    const Rect& crop = page_->cropBox;
    const double off = (rectCentre(text->bbox).x - rectCentre(crop).x) / crop.width();
    if (std::fabs(longer) < 0.1 || off < -kMiddle) return;
    if (dkVisualTransform(page_, copy, dkMatrixTranslation(off > kMiddle ? -longer : -longer / 2, 0))) vnkErrorClear();
  }

  bool add(DKVisual* copy) {
    DKGroup* root = dkPageGetContent(page_)->root;
    if (!dkVisInsertAfter(page_, root, root->last, copy)) return true;
    vnkErrorClear();
    return false;
  }

  DKPage* page_;
  int index_;  ///< of the page before
  VNKPage reading_;
  std::vector<istr> own_, before_;  ///< the heads of that page, and of those before it
  std::optional<int> ahead_;
  bool isCounted_ = false;  ///< its heads show its number: others there name chapters and versions
};

}  // namespace

void vnkPageCopyHeads(DKPage* page, DKPage* before) {
  HeadCopier(page, before).Run();
}
