#include "corvan2/page/lines/formulas.h"

#include <algorithm>
#include <cmath>
#include <string>
#include <utility>
#include <vector>

#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontnames.h"
#include "global/ichartype.h"

namespace {

constexpr double kSmall = 0.85;  // times the size of the line
constexpr istrview kSigns = u"=<>≤≥≈≠≡∼∝∑∏∫√±×÷∞∈∉⊂⊆∪∩→⇒⇔∀∃∂∇·⋅∧∨¬+−|";

bool isAllAlpha(istrview text) {
  return std::ranges::all_of(text, [](ichar c) { return vnkIsAlpha(char32_t{c}); });
}

bool isNameOfSigns(const DKFont* font) {
  const std::string name = dkFontNameKey(font->wish().name);
  return name.starts_with("cmsy") || name.starts_with("cmex") || name.starts_with("cmmi") ||
         name.find("math") != std::string::npos || name.starts_with("symbol");
}

// Whether a line stands so close below another one as in fractions. Texts beside each other may be as high as they
// like.
bool isOver(const VNKLine& above, const VNKLine& below) {
  return above.base - below.base < 0.6 * below.size && above.left < below.right + below.size &&
         below.left < above.right + below.size;
}

// "+41" begins a phone number.
bool isDialled(istrview text) {
  return text.size() > 2 && text[0] == u'+' && vnkAreDigits(text.substr(1));
}

// Addresses beside each other have numbers and bars, too. The number of a formula is one word.
bool areTextsBeside(const VNKLine& one, const VNKLine& other) {
  constexpr double kApart = 5;  // ems
  const double size = std::max(one.size, other.size);
  return one.words.size() > 1 && other.words.size() > 1 && std::fabs(one.base - other.base) < size &&
         std::max(one.left, other.left) - std::min(one.right, other.right) > kApart * size;
}

struct Word {
  istr text;
  const DKFont* font;
  bool small;  ///< raised or lowered
};

// Whether it says something. "l'ellisse" is a word of a text, too.
bool isOfLanguage(istrview text) {
  constexpr std::size_t kWord = 4;
  std::size_t letters = 0;
  for (const ichar c : text)
    if ((letters = vnkIsAlpha(char32_t{c}) ? letters + 1 : 0) == kWord) return true;
  return false;
}

// Some programs draw each letter by itself. Dots that lead to the number of a page say nothing.
std::vector<Word> wordsOf(const VNKPage& page, const VNKLine& line) {
  std::vector<Word> words;
  const VNKWord* last = nullptr;
  for (const std::uint32_t i : line.words) {
    const VNKWord& word = page.words[i];
    const istrview text = vnkWordText(page, word);
    const bool goesOn =
        last && !last->blankBehind && !word.gap && word.text->font == last->text->font && word.base == last->base;
    last = text.empty() || word.blank ? nullptr : &word;
    if (text.empty() || text == u".") continue;
    goesOn ? void(words.back().text += text)
           : words.push_back({istr(text), word.text->font, word.size < kSmall * line.size});
  }
  return words;
}

// Takes blocks of text apart, line by line.
class FormulaParter {
 public:
  explicit FormulaParter(VNKPage& page)
      : page_(page), formulas_(page), paras_(page.lines.size(), -1), isInFormula_(page.lines.size()) {
    for (const VNKBlock& block : page.blocks)
      for (const std::uint32_t i : block.lines) isInFormula_[i] = block.kind == VNKBlockKind::Formula;
    int para = 0;
    for (const VNKGalley& galley : page.galleys) {
      for (const VNKPara& each : galley.paras) {
        for (std::uint32_t i = each.first; i < each.end; ++i) paras_[galley.lines[i]] = para;
        ++para;
      }
    }
  }

  void Run() {
    DKMatrix upright;
    if (page_.mainTurn >= page_.turns.size() || !calcInverseMatrix(upright, page_.turns[page_.mainTurn])) return;
    for (VNKColumn& column : page_.columns) {
      std::vector<std::uint32_t> blocks;
      for (const std::uint32_t number : column.blocks) {
        blocks.push_back(number);
        const VNKBlockKind kind = page_.blocks[number].kind;
        if (kind == VNKBlockKind::Text || kind == VNKBlockKind::Table) part(number, column, upright, blocks);
      }
      joinLimits(blocks);
      column.blocks = std::move(blocks);
    }
  }

 private:
  const VNKLine& line(std::uint32_t i) const { return page_.lines[i]; }

  // A slanted watermark runs through all of them.
  Rect boxOf(std::span<const std::uint32_t> lines) const {
    Rect box;
    for (const std::uint32_t i : lines)
      if (line(i).turn == page_.mainTurn)
        box = rectAddRect(
            box, {line(i).base + 0.7 * line(i).size, line(i).left, line(i).base - 0.2 * line(i).size, line(i).right});
    return box;
  }
  bool mayHave(std::uint32_t i) const { return line(i).turn == page_.mainTurn && formulas_.MayHave(line(i)); }

  // "(a) lim" stands between the lines of its fraction.
  bool isBetween(std::uint32_t above, std::uint32_t number) const {
    constexpr std::size_t kWord = 4;
    constexpr double kClose = 0.8, kBeside = 2;  // ems; lines of text are farther apart
    const VNKLine &one = line(above), &next = line(number);
    return next.turn == page_.mainTurn && one.base - next.base < kClose * next.size &&
           one.left - next.right < kBeside * next.size && next.left - one.right < kBeside * next.size &&
           std::ranges::none_of(next.words, [this](std::uint32_t word) {
             return vnkWordText(page_, page_.words[word]).size() >= kWord;
           });
  }

  // The last line of a paragraph may have few words, too: whether others of it stand outside of these lines. Rows of a
  // matrix may be a formula already.
  bool isOfText(std::uint32_t number, std::span<const std::uint32_t> lines) const {
    for (std::uint32_t i = 0; i < page_.lines.size(); ++i)
      if (paras_[i] == paras_[number] && std::ranges::find(lines, i) == lines.end() && !isInFormula_[i]) return true;
    return false;
  }

  bool hasWord(std::uint32_t number) const {
    constexpr std::size_t kWord = 4;
    return std::ranges::any_of(wordsOf(page_, line(number)),
                               [](const Word& word) { return word.text.size() >= kWord && isAllAlpha(word.text); });
  }

  void part(std::uint32_t number, const VNKColumn& column, const DKMatrix& upright,
            std::vector<std::uint32_t>& blocks) {
    const std::vector<std::uint32_t> all = page_.blocks[number].lines;
    for (std::size_t first = 0, end, done = 0; first < all.size(); first = end) {
      end = first + 1;
      if (!mayHave(all[first])) continue;
      while (end < all.size() && (mayHave(all[end]) || isBetween(all[end - 1], all[end]))) ++end;
      std::span<const std::uint32_t> lines(all.data() + first, end - first);
      while (!lines.empty() && isOfText(lines.front(), lines)) lines = lines.subspan(1), ++first;
      while (!lines.empty() && isOfText(lines.back(), lines)) lines = lines.first(lines.size() - 1), --end;
      const bool among = page_.blocks[number].kind == VNKBlockKind::Table;  // fractions beside each other look like one
      // "Solutions are:" stands above the formula.
      while (among && lines.size() > 2 && hasWord(lines[0]) && !isOver(line(lines[0]), line(lines[1])))
        lines = lines.subspan(1), ++first;
      if (lines.size() < 2 || (lines.size() == all.size() && !among) ||
          std::ranges::any_of(lines, [&](std::uint32_t i) { return isOfText(i, lines); })) {
        end = std::max(end, first + 1);
        continue;
      }
      if (!formulas_.Is(lines, column, false, among)) continue;
      // What was above it stays, and what is below it comes behind it.
      const std::uint32_t above = blocks.back();
      std::uint32_t formula = above;
      if (first > done) formula = cut(above, first - done, upright), blocks.push_back(formula);
      if (end < all.size()) blocks.push_back(cut(formula, end - first, upright));
      page_.blocks[formula].kind = VNKBlockKind::Formula;
      done = end;
    }
  }

  // Above and below the signs of a formula stand a few letters, the upper halves of its brackets or a row of its
  // matrix.
  bool isLimit(const VNKBlock& part, const VNKBlock& formula) const {
    constexpr std::size_t kMostWords = 8;
    constexpr double kNear = 0.8;  // ems
    const double size = part.lines.empty() || formula.lines.empty() ? 0 : line(formula.lines.front()).size;
    std::size_t words = 0;
    for (const std::uint32_t i : part.lines) words += hasWord(i) ? kMostWords + 1 : line(i).words.size();
    return formula.kind == VNKBlockKind::Formula && (part.drawn.empty() || part.kind == formula.kind) &&
           words <= kMostWords && part.box.left > formula.box.left && part.box.right < formula.box.right &&
           std::max(part.box.bottom - formula.box.top, formula.box.bottom - part.box.top) < kNear * size;
  }

  void joinLimits(std::vector<std::uint32_t>& blocks) {
    for (std::size_t at = 1; at < blocks.size(); ++at) {
      VNKBlock &above = page_.blocks[blocks[at - 1]], &below = page_.blocks[blocks[at]];
      if (!isLimit(above, below) && !isLimit(below, above)) continue;
      above.kind = VNKBlockKind::Formula;
      above.box = rectUnion(above.box, below.box);
      above.lines.insert(above.lines.end(), below.lines.begin(), below.lines.end());
      above.drawn.insert(above.drawn.end(), below.drawn.begin(), below.drawn.end());
      below.lines.clear();
      below.drawn.clear();
      blocks.erase(blocks.begin() + static_cast<std::ptrdiff_t>(at--));
    }
  }

  // Behind so many of its lines a block becomes another one.
  std::uint32_t cut(std::uint32_t number, std::size_t count, const DKMatrix& upright) {
    VNKBlock below = page_.blocks[number];
    VNKBlock& above = page_.blocks[number];
    below.captions.clear();
    above.lines.resize(count);
    below.lines.erase(below.lines.begin(), below.lines.begin() + static_cast<std::ptrdiff_t>(count));
    const Rect last = boxOf(above.lines), next = boxOf(below.lines);
    const double edge = (last.bottom + next.top) / 2;
    above.box.bottom = below.box.top = edge;
    const auto isBelow = [&](const DKVisual* visual) {
      Rect box;
      return vnkGetSeenBox(page_.page, visual, box) && rectCentre(dkRectTransform(box, upright)).y < edge;
    };
    std::erase_if(below.drawn, [&](const DKVisual* visual) { return !isBelow(visual); });
    std::erase_if(above.drawn, isBelow);
    page_.blocks.push_back(std::move(below));
    return static_cast<std::uint32_t>(page_.blocks.size() - 1);
  }

  VNKPage& page_;
  const VNKFormulas formulas_;
  std::vector<int> paras_;  ///< of each line
  std::vector<bool> isInFormula_;
};

}  // namespace

bool VNKFormulas::isOfSigns(const DKFont* font) const {
  const auto [known, fresh] = ofSigns_.try_emplace(font);
  if (fresh) known->second = isNameOfSigns(font);
  return known->second;
}

// Parts of tall brackets are as wide as each other, too.
bool VNKFormulas::isProgram(const VNKLine& line) const {
  return line.fixed && std::ranges::none_of(
                           line.words, [this](std::uint32_t word) { return isOfSigns(page_.words[word].text->font); });
}

bool VNKFormulas::Is(std::span<const std::uint32_t> lines, const VNKColumn& column, bool built, bool among) const {
  constexpr std::size_t kMostLetters = 300, kMostWords = 4, kSentence = 3;
  constexpr double kShare = 0.4;  // of its words may be words of a text
  std::size_t words = 0, inWords = 0, lettersInWords = 0, ofSigns = 0, letters = 0, signs = 0, scripts = 0;
  double size = 0;
  double left = HUGE_VAL;
  bool beside = false, full = false;
  for (std::size_t at = 0; at < lines.size(); ++at) {
    const VNKLine& each = page_.lines[lines[at]];
    if (isProgram(each)) return false;
    left = std::min(left, each.left);
    full |= each.right - each.left > 0.95 * column.box.width();
    if (at > 0) built |= isOver(page_.lines[lines[at - 1]], each);
    if (at > 0) beside |= areTextsBeside(page_.lines[lines[at - 1]], each);
    size = std::max(size, each.size);
    for (const auto& [text, font, small] : wordsOf(page_, each)) {
      ++words;
      letters += text.size();
      signs += text.find_first_of(kSigns) != istrview::npos && !isDialled(text);
      scripts += small;
      const bool sign = isOfSigns(font);
      ofSigns += sign;
      if (sign || !isOfLanguage(text)) continue;
      ++inWords;
      lettersInWords += text.size();
    }
  }
  if ((full && inWords > 0) || (inWords >= kSentence && 2 * lettersInWords > letters)) return false;
  const bool most = 2 * ofSigns > words;
  const bool some = built && (3 * ofSigns > words || (signs > 0 && 5 * scripts > words));  // else figures in a table
  const bool mayBeOne = most || (some && inWords == 0);
  if ((among && !mayBeOne) || (beside && ofSigns == 0)) return false;
  if (ofSigns == 0 && signs == 0 && inWords > 0) return false;  // an address with its numbers below a line
  const bool apart = left > column.box.left + size || most || (some && inWords == 0 && ofSigns > 0);
  return apart && letters < kMostLetters && inWords <= kMostWords && (signs > 0 || built) &&
         static_cast<double>(inWords) < kShare * static_cast<double>(words);
}

bool VNKFormulas::MayHave(const VNKLine& line) const {
  constexpr std::size_t kFew = 2;  // such as "for all"
  std::size_t words = 0, inWords = 0;
  for (const auto& [text, font, small] : wordsOf(page_, line)) {
    ++words;
    inWords += text.size() > 1 && isAllAlpha(text) && !isOfSigns(font);
  }
  return !isProgram(line) && (words == 1 || (inWords <= kFew && 3 * inWords <= words));
}

void vnkPagePartFormulas(VNKPage& page) {
  FormulaParter(page).Run();
}
