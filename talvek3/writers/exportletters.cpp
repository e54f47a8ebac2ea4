#include "talvek3/writers/exportletters.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <unordered_map>

#include "dkd/font/dkfontface.h"
#include "dkd/font/dkfontfind.h"
#include "dkd/font/dkinstalledfonts.h"

namespace {

// The installed font that is as wide as the one that office programs will take; nullptr when none is known to be.
std::shared_ptr<DKFontFace> findFace(const CharStyle& style) {
  std::vector<std::string> families = dkFontStandInFamilies(style.family);
  families.insert(families.begin(), style.family);
  const DKFontStyle wanted = dkFontStyleMake(style.bold, style.italic);
  for (const std::string& family : families) {
    const auto& installed = dkInstalledFontsByFamily(dkFontFamilyKey(family));
    const auto font = std::ranges::find(installed, wanted, &DKInstalledFont::code);
    if (font != installed.end()) return DKFontFace::FromFile((*font)->path, (*font)->index);
  }
  return nullptr;
}

// What words of a style are wide, and what they would be.
class Measure {
 public:
  Measure(const CharStyle& style, double step) : face_(findFace(style)), size_(std::round(style.size / step) * step) {}

  bool IsKnown() const { return new_ > 0; }
  /// Of letters before they are stretched; 0 when the font lacks one.
  double GetWidth(istrview letters) {
    double sum = 0;
    for (std::size_t at = 0; at < letters.size();) {
      const double letter = advanceOf(istrNext(letters, at));
      if (letter <= 0) return 0;
      sum += letter;
    }
    return sum * size_;
  }
  void Add(istrview letters, double width) {
    const double now = GetWidth(letters);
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
    if (const double blank = advanceOf(U' '); blank > 0) letters.blank = blank;
    const double stretch = own_ / new_;
    if (std::fabs(stretch - 1) > kSame) letters.stretch = std::clamp(stretch, kLeast, kMost);
    return letters;
  }

 private:
  // Nothing for what the font lacks.
  double advanceOf(char32_t c) {
    const auto [known, fresh] = advances_.try_emplace(c);
    if (fresh && face_)
      if (const unsigned glyph = face_->GlyphByUnicode(c)) known->second = face_->Advance(glyph);
    return known->second;
  }

  std::shared_ptr<DKFontFace> face_;
  double size_;
  double own_ = 0, new_ = 0, count_ = 0;
  std::unordered_map<char32_t, double> advances_;
};

// A part of a word that has one look.
struct Part {
  std::size_t style;
  istrview letters;
};

template <class Use>
void forEachWord(const VNKContent& content, const Use& use) {
  std::vector<Part> parts;
  for (const DItem& item : content.items) {
    const ParaInfo* para = std::get_if<ParaInfo>(&item.what);
    if (!para) continue;
    std::size_t run = 0, start = 0;  // the run, and the letters before it
    for (const LinePlace& line : para->lines) {
      for (const WordPlace& word : line.words) {
        parts.clear();
        for (std::size_t at = word.first; at < word.end && run < para->runs.size();) {
          const TextRun& letters = para->runs[run];
          const std::size_t end = start + letters.text.size();
          if (end > at)
            parts.push_back({static_cast<std::size_t>(letters.style),
                             istrview(letters.text).substr(at - start, std::min<std::size_t>(word.end, end) - at)});
          at = std::max(at, std::min<std::size_t>(word.end, end));
          if (end <= word.end) start = end, ++run;
        }
        const auto isRaised = [&](const Part& part) { return content.styles[part.style].script != 0; };
        if (!parts.empty() && std::ranges::none_of(parts, isRaised)) use(parts, word.right - word.left);
      }
    }
  }
}

}  // namespace

std::vector<ExportLetters> exportMeasureLetters(const VNKContent& content, double step) {
  std::vector<Measure> measures;
  for (const CharStyle& style : content.styles) measures.emplace_back(style, step);
  forEachWord(content, [&](const std::vector<Part>& parts, double width) {
    if (parts.size() == 1) measures[parts[0].style].Add(parts[0].letters, width);
  });
  // Looks that only parts of words have: an address in brackets.
  std::vector<ExportLetters> found;
  for (Measure& each : measures) found.push_back(each.Get());
  std::vector<bool> known;
  for (const Measure& each : measures) known.push_back(each.IsKnown());
  forEachWord(content, [&](const std::vector<Part>& parts, double width) {
    const auto isOpen = [&](const Part& part) { return !known[part.style]; };
    if (parts.size() < 2 || std::ranges::count_if(parts, isOpen) != 1) return;
    for (const Part& part : parts)
      if (known[part.style]) width -= measures[part.style].GetWidth(part.letters) * found[part.style].stretch;
    const Part& open = *std::ranges::find_if(parts, isOpen);
    if (width > 0) measures[open.style].Add(open.letters, width);
  });
  for (std::size_t i = 0; i < measures.size(); ++i)
    if (!known[i]) found[i] = measures[i].Get();
  return found;
}
