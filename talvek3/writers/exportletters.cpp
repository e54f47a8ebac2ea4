/*
 * Works out by how much letters have to be stretched so that words set in the fonts of VNKStandIn
 * are as wide as on the page. The constructor goes over the words twice: those of a single look
 * are summed first, and the factors found from them then help to measure looks that only share
 * words with others. Measures, factors and sizes all go by the number of the style, and the
 * getters only read what the constructor has left.
 */
#include "talvek3/writers/exportletters.h"

#include <algorithm>
#include <cmath>

#include "corvan2/doc/items/standins.h"

namespace {

constexpr double kRaised = 0.65;  // sizes of raised and lowered letters, as programs show them

template <class Use>
void forEachWord(const VNKContent& content, const Use& use) {
  for (const DItem& item : content.items) {
    const ParaInfo* para = std::get_if<ParaInfo>(&item.what);
    if (!para) continue;
    std::size_t run = 0, start = 0;
    for (const LinePlace& line : para->lines) {
      for (const WordPlace& word : line.words) {
        // The parts are taken even of words that are dropped below, since this call moves run and
        // start on for the next word.
        const std::vector<ExportWordPart> parts = exportGetWordParts(*para, word, run, start);
        const auto isRaised = [&](const ExportWordPart& part) {
          return content.styles[static_cast<std::size_t>(part.look)].script != 0;
        };
        if (!parts.empty() && std::ranges::none_of(parts, isRaised)) use(parts, word.right - word.left);
      }
    }
  }
}

}  // namespace

std::vector<ExportWordPart> exportGetWordParts(const ParaInfo& para, const WordPlace& word, std::size_t& run,
                                               std::size_t& start) {
  std::vector<ExportWordPart> parts;
  // Places count from the beginning of the paragraph. A run that reaches beyond the word stays for
  // the next one: with runs "Hel" and "lo you", the word from 0 to 5 gives "Hel" and "lo" and
  // leaves run 1 with start 3, where the word from 6 to 9 finds "you".
  for (std::size_t at = word.first; at < word.end && run < para.runs.size();) {
    const TextRun& letters = para.runs[run];
    const std::size_t end = start + letters.text.size(), last = std::min<std::size_t>(word.end, end);
    // The letters are a view into the run, so the paragraph has to outlive the parts.
    if (start <= at && at < end) parts.push_back({letters.style, istrview(letters.text).substr(at - start, last - at)});
    at = std::max(at, last);
    if (end <= word.end) start = end, ++run;
  }
  return parts;
}

// What words of a look are wide, and what they would be.
class ExportLetterWidths::Measure {
 public:
  // The size is rounded as the file will round it: 10.3 points in steps of 0.5 are measured as
  // 10.5.
  Measure(const CharStyle& style, const ExportSteps& steps)
      : font_(style),
        size_(std::round(style.size / steps.size) * steps.size * (style.script ? kRaised : 1) * style.stretch),
        steps_(steps),
        raised_(style.script != 0) {}

  // Raised looks are never measured but count as known, so they keep a stretch of 1 and still have
  // a width.
  bool IsKnown() const { return new_ > 0 || raised_; }
  /// Of letters before they are stretched; 0 when the font lacks one.
  double GetWidth(istrview letters) {
    double sum = 0;
    for (std::size_t at = 0; at < letters.size();) {
      const char32_t c = istrNext(letters, at);
      const double letter = font_.GetAdvance(c == kPartedWord ? U'-' : c);
      if (letter < 0) return 0;
      sum += letter;
    }
    return sum * size_;
  }
  void Add(istrview letters, double width) {
    const double now = GetWidth(letters);
    // A word with a letter that the font lacks is left out of both sums, which have to be of the
    // same words.
    if (now <= 0) return;
    own_ += width;
    new_ += now;
    count_ += static_cast<double>(letters.size());
  }

  ExportLetters Get() {
    constexpr double kSame = 0.005, kLeast = 0.5, kMost = 2;
    ExportLetters letters;
    if (new_ <= 0 || own_ <= 0) return letters;
    letters.advance = new_ / size_ / count_;
    if (const double blank = font_.GetAdvance(U' '); blank > 0) letters.blank = blank;
    const double stretch = own_ / new_;
    // Words of 110.3 points that measure 100 give 1.103, which is 1.1 in steps of 0.01; a factor
    // within half a percent of 1 stays 1.
    if (std::fabs(stretch - 1) > kSame)
      letters.stretch = std::round(std::clamp(stretch, kLeast, kMost) / steps_.stretch) * steps_.stretch;
    return letters;
  }

 private:
  VNKStandIn font_;
  double size_;
  ExportSteps steps_;
  bool raised_;
  double own_ = 0, new_ = 0, count_ = 0;
};

// It stands here because the header only declares Measure, and unique_ptr needs the whole class to
// delete one.
ExportLetterWidths::~ExportLetterWidths() = default;

ExportLetterWidths::ExportLetterWidths(const VNKContent& content, const ExportSteps& steps) {
  for (const CharStyle& style : content.styles) {
    measures_.push_back(std::make_unique<Measure>(style, steps));
    sizes_.push_back(style.size);
  }
  const auto measureOf = [this](const ExportWordPart& part) -> Measure& {
    return *measures_[static_cast<std::size_t>(part.look)];
  };
  forEachWord(content, [&](const std::vector<ExportWordPart>& parts, double width) {
    if (parts.size() == 1) measureOf(parts[0]).Add(parts[0].letters, width);
  });
  // Looks that only parts of words have: an address in brackets.
  std::vector<bool> known;
  // Both lists are filled between the two passes: the second needs the factors of known looks, and
  // goes by this state of known even while it measures others.
  for (const auto& each : measures_) {
    looks_.push_back(each->Get());
    known.push_back(each->IsKnown());
  }
  const auto isKnown = [&known](const ExportWordPart& part) { return known[static_cast<std::size_t>(part.look)]; };
  forEachWord(content, [&](const std::vector<ExportWordPart>& parts, double width) {
    if (parts.size() < 2 || std::ranges::count_if(parts, isKnown) + 1 != std::ssize(parts)) return;
    for (const ExportWordPart& part : parts)
      if (isKnown(part))
        width -= measureOf(part).GetWidth(part.letters) * looks_[static_cast<std::size_t>(part.look)].stretch;
    // Exactly one part is unknown here and gets what the others leave: of 60 points with two
    // brackets of 4 each, 52.
    const ExportWordPart& open = *std::ranges::find_if_not(parts, isKnown);
    if (width > 0) measureOf(open).Add(open.letters, width);
  });
  for (std::size_t i = 0; i < measures_.size(); ++i)
    if (!known[i]) looks_[i] = measures_[i]->Get();
}

double ExportLetterWidths::Get(int look, istrview letters) const {
  const auto at = static_cast<std::size_t>(look);
  return measures_[at]->IsKnown() ? GetOwn(look, letters) * looks_[at].stretch : 0;
}

double ExportLetterWidths::GetOwn(int look, istrview letters) const {
  return measures_[static_cast<std::size_t>(look)]->GetWidth(letters);
}

double ExportLetterWidths::GetBlank(int look) const {
  const auto at = static_cast<std::size_t>(look);
  return looks_[at].blank * looks_[at].stretch * sizes_[at];
}
