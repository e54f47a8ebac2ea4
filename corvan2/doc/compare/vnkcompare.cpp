// Words are matched through the whole of both documents. First come those that can't be mistaken: paragraphs that stand
// once in each, then runs of three words, as far as their order agrees. Between two of these little is left, for which
// the shortest edit is looked for. What is left over on both sides and equal has moved.
#include "corvan2/doc/compare/vnkcompare.h"

#include <algorithm>
#include <cstdlib>
#include <map>
#include <unordered_map>
#include <utility>

namespace {

constexpr std::size_t kRun = 3;          // words that are mistaken for others only rarely
constexpr std::size_t kMoved = 8;        // fewer words are "taken out" and "put in"
constexpr std::size_t kBetween = 2;      // equal words between two changes that are one for people
constexpr std::size_t kContext = 3;      // words shown around a change
constexpr std::size_t kFar = 40;         // words that a change is moved over to where a paragraph begins
constexpr std::size_t kMostSteps = 600;  // of the shortest edit; texts that differ more are exchanged as a whole

struct Word {
  std::uint64_t key = 0;
  int page = 0;
  std::uint32_t para = 0;  // counted through the document
  const VNKComparedWord* word = nullptr;
};

struct Run {
  std::size_t first[2], length;
};

struct Gap {
  std::size_t from[2], to[2];
};

// Headers and footers by their texts, in which all numbers are alike, with the pages that have them.
using RunningTexts = std::map<istr, std::vector<std::pair<int, const VNKComparedPage::Running*>>>;

istr withoutNumbers(istrview text) {
  istr out;
  for (const ichar c : text) {
    const bool digit = c >= u'0' && c <= u'9';
    if (digit && !out.empty() && out.back() == u'#') continue;
    out += digit ? u'#' : c;
  }
  return out;
}

class Version {
 public:
  explicit Version(std::span<const VNKComparedPage> pages) : pages_(pages) {
    for (std::size_t p = 0; p < pages.size(); ++p)
      for (const VNKComparedPage::Running& each : pages[p].running)
        running[withoutNumbers(each.text)].emplace_back(static_cast<int>(p), &each);
    for (std::size_t p = 0; p < pages.size(); ++p) {
      auto next = pages[p].running.begin();
      const auto addOnce = [&](std::size_t before) {
        for (; next != pages[p].running.end() && next->before <= before; ++next)
          if (running[withoutNumbers(next->text)].size() == 1) add(next->words, static_cast<int>(p));
      };
      for (std::size_t i = 0; i < pages[p].words.size(); ++i) {
        addOnce(i);
        add({&pages[p].words[i], 1}, static_cast<int>(p));
      }
      addOnce(pages[p].words.size());
    }
    std::erase_if(running, [](const auto& each) { return each.second.size() == 1; });
    partner.assign(words.size(), -1);
    like.assign(words.size(), -1);
    quiet.assign(words.size(), false);
  }
  istrview text(std::size_t i) const {
    return istrview(pages_[static_cast<std::size_t>(words[i].page)].letters)
        .substr(words[i].word->first, words[i].word->length);
  }
  const VNKComparedLook& look(std::size_t i) const {
    return pages_[static_cast<std::size_t>(words[i].page)].looks[words[i].word->look];
  }
  bool beginsPara(std::size_t i) const { return i == 0 || words[i - 1].para != words[i].para; }
  bool endsPara(std::size_t i) const { return i + 1 == words.size() || words[i + 1].para != words[i].para; }
  bool isPara(std::size_t first, std::size_t end) const { return beginsPara(first) && endsPara(end - 1); }
  bool endsSentence(std::size_t i) const { return endsPara(i) || istr(u".!?").find(text(i).back()) != istr::npos; }

  RunningTexts running;  // that stand on several pages
  std::vector<Word> words;
  std::vector<std::int64_t> partner;  // the same word of the other version, in order; -1: none
  std::vector<bool> quiet;            // has its like elsewhere
  std::vector<std::int64_t> like;     // where that stands, if only a page end has moved it

 private:
  void add(std::span<const VNKComparedWord> more, int page) {
    for (const VNKComparedWord& word : more) {
      const bool goesOn = !words.empty() && words.back().page == page && words.back().word->para == word.para;
      const std::uint32_t para = words.empty() ? 0 : words.back().para + (goesOn ? 0 : 1);
      words.push_back({word.key, page, para, &word});
    }
  }

  std::span<const VNKComparedPage> pages_;
};

std::uint64_t mix(std::uint64_t hash, std::uint64_t key) {
  return (hash ^ key) * 0x9E3779B97F4A7C15u + (hash << 7);
}

class Matcher {
 public:
  Matcher(Version& other, Version& open) : sides_{&other, &open} {}

  void Run() {
    const std::size_t ends[2] = {sides_[0]->words.size(), sides_[1]->words.size()};
    const std::size_t begins[2] = {0, 0};
    match(begins, ends, 0);
    slideGaps();
    dropChance();
    matchLeftovers();
    matchParted();
  }
  std::vector<::Run> moved;

  /// Words that were exchanged within text which a page end has moved. Nothing else tells of them afterwards.
  template <class Tell>
  void TakeExchanged(const Tell& tell) {
    std::ranges::sort(shifted_, {}, [](const ::Run& run) { return run.first[1]; });
    for (std::size_t i = 1; i < shifted_.size(); ++i) {
      const ::Run &before = shifted_[i - 1], &after = shifted_[i];
      Gap gap{{before.first[0] + before.length, before.first[1] + before.length}, {after.first[0], after.first[1]}};
      if (!isAllLeft(gap, 0) || !isAllLeft(gap, 1)) continue;
      tell(gap);
      for (int side = 0; side < 2; ++side)
        for (std::size_t at = gap.from[side]; at < gap.to[side]; ++at) sides_[side]->quiet[at] = true;
    }
  }

 private:
  bool isAllLeft(const Gap& gap, int side) const {
    constexpr std::size_t kMostExchanged = 40;
    if (gap.to[side] < gap.from[side] || gap.to[side] - gap.from[side] > kMostExchanged) return false;
    for (std::size_t at = gap.from[side]; at < gap.to[side]; ++at)
      if (!isLeft(side, at)) return false;
    return true;
  }

  // Pairs the words of both ranges, by paragraphs, then by runs, then one by one.
  void match(const std::size_t (&from)[2], const std::size_t (&to)[2], int step) {
    std::size_t begin[2] = {from[0], from[1]}, end[2] = {to[0], to[1]};
    while (begin[0] < end[0] && begin[1] < end[1] && same(begin[0], begin[1])) pair(begin[0]++, begin[1]++);
    while (begin[0] < end[0] && begin[1] < end[1] && same(end[0] - 1, end[1] - 1)) pair(--end[0], --end[1]);
    if (begin[0] == end[0] || begin[1] == end[1]) return;
    const std::size_t most = std::max(end[0] - begin[0], end[1] - begin[1]);
    if (step == 2 || (step == 1 && most < 64)) return matchShortest(begin, end);
    const std::vector<::Run> sure = inOrder(step == 0 ? findParas(begin, end) : findRuns(begin, end));
    std::size_t at[2] = {begin[0], begin[1]};
    for (const ::Run& each : sure) {
      if (each.first[0] < at[0] || each.first[1] < at[1]) continue;  // runs overlap
      match(at, each.first, step + 1);
      for (std::size_t i = 0; i < each.length; ++i) pair(each.first[0] + i, each.first[1] + i);
      for (int side = 0; side < 2; ++side) at[side] = each.first[side] + each.length;
    }
    match(at, end, step + 1);
  }

  bool same(std::size_t other, std::size_t open) const {
    return sides_[0]->words[other].key == sides_[1]->words[open].key;
  }
  void pair(std::size_t other, std::size_t open) {
    sides_[0]->partner[other] = static_cast<std::int64_t>(open);
    sides_[1]->partner[open] = static_cast<std::int64_t>(other);
  }

  // What stands once in each range, by its hash.
  struct Unique {
    std::size_t at[2], length;
    int count[2];
  };
  static std::vector<::Run> chooseUnique(const std::unordered_map<std::uint64_t, Unique>& all) {
    std::vector<::Run> runs;
    for (const auto& [hash, each] : all) {
      if (each.count[0] == 1 && each.count[1] == 1) runs.push_back({{each.at[0], each.at[1]}, each.length});
    }
    std::sort(runs.begin(), runs.end(), [](const ::Run& a, const ::Run& b) { return a.first[1] < b.first[1]; });
    return runs;
  }
  static void note(std::unordered_map<std::uint64_t, Unique>& all, std::uint64_t hash, int side, std::size_t at,
                   std::size_t length) {
    Unique& unique = all[hash];
    unique.at[side] = at;
    unique.length = length;
    ++unique.count[side];
  }

  std::vector<::Run> findParas(const std::size_t (&begin)[2], const std::size_t (&end)[2]) const {
    std::unordered_map<std::uint64_t, Unique> all;
    for (int side = 0; side < 2; ++side) {
      const Version& version = *sides_[side];
      for (std::size_t first = begin[side]; first < end[side];) {
        std::uint64_t hash = 0;
        std::size_t i = first;
        do hash = mix(hash, version.words[i].key);
        while (!version.endsPara(i++) && i < end[side]);
        if (i - first >= kRun) note(all, hash, side, first, i - first);
        first = i;
      }
    }
    return chooseUnique(all);
  }

  std::vector<::Run> findRuns(const std::size_t (&begin)[2], const std::size_t (&end)[2]) const {
    std::unordered_map<std::uint64_t, Unique> all;
    for (int side = 0; side < 2; ++side) {
      for (std::size_t i = begin[side]; i + kRun <= end[side]; ++i) note(all, hashOf(side, i, kRun), side, i, kRun);
    }
    return chooseUnique(all);
  }
  std::uint64_t hashOf(int side, std::size_t at, std::size_t length) const {
    std::uint64_t hash = 0;
    for (std::size_t i = 0; i < length; ++i) hash = mix(hash, sides_[side]->words[at + i].key);
    return hash;
  }

  // The most runs whose order is the same on both sides. They come sorted by the open one.
  static std::vector<::Run> inOrder(const std::vector<::Run>& runs) {
    std::vector<std::size_t> ends;  // the run that ends the best row of each length
    std::vector<std::size_t> before(runs.size(), runs.size());
    for (std::size_t i = 0; i < runs.size(); ++i) {
      const auto place = std::lower_bound(ends.begin(), ends.end(), i, [&](std::size_t a, std::size_t b) {
        return runs[a].first[0] < runs[b].first[0];
      });
      if (place != ends.begin()) before[i] = *(place - 1);
      if (place == ends.end())
        ends.push_back(i);
      else
        *place = i;
    }
    std::vector<::Run> row;
    for (std::size_t i = ends.empty() ? runs.size() : ends.back(); i < runs.size(); i = before[i])
      row.push_back(runs[i]);
    std::reverse(row.begin(), row.end());
    return row;
  }

  // The shortest edit that leads from one range to the other. `reached[k]` says how far the paths on each diagonal
  // come.
  void matchShortest(const std::size_t (&begin)[2], const std::size_t (&end)[2]) {
    const auto n = static_cast<std::int64_t>(end[0] - begin[0]), m = static_cast<std::int64_t>(end[1] - begin[1]);
    const auto most = std::min<std::int64_t>(n + m, kMostSteps);
    std::vector<std::int64_t> reached(static_cast<std::size_t>(2 * most + 3), 0);
    std::vector<std::vector<std::int64_t>> steps;
    const auto at = [most](std::int64_t k) { return static_cast<std::size_t>(k + most + 1); };
    const auto isDown = [&](const std::vector<std::int64_t>& row, std::int64_t k, std::int64_t d) {
      return k == -d || (k != d && row[at(k - 1)] < row[at(k + 1)]);
    };
    for (std::int64_t d = 0; d <= most; ++d) {
      steps.push_back(reached);
      for (std::int64_t k = -d; k <= d; k += 2) {
        std::int64_t x = isDown(reached, k, d) ? reached[at(k + 1)] : reached[at(k - 1)] + 1;
        while (x < n && x - k < m && x - k >= 0 &&
               same(begin[0] + static_cast<std::size_t>(x), begin[1] + static_cast<std::size_t>(x - k)))
          ++x;
        reached[at(k)] = x;
        if (x < n || x - k < m) continue;
        walkBack(begin, steps, n, m, at, isDown);
        return;
      }
    }
  }
  template <class At, class IsDown>
  void walkBack(const std::size_t (&begin)[2], const std::vector<std::vector<std::int64_t>>& steps, std::int64_t x,
                std::int64_t y, const At& at, const IsDown& isDown) {
    for (auto d = static_cast<std::int64_t>(steps.size()) - 1; d >= 0; --d) {
      const std::vector<std::int64_t>& row = steps[static_cast<std::size_t>(d)];
      const std::int64_t k = x - y, from = isDown(row, k, d) ? k + 1 : k - 1;
      const std::int64_t oldX = d == 0 ? 0 : row[at(from)], oldY = d == 0 ? 0 : oldX - from;
      while (x > oldX && y > oldY && x > 0 && y > 0) {
        --x, --y;
        pair(begin[0] + static_cast<std::size_t>(x), begin[1] + static_cast<std::size_t>(y));
      }
      x = oldX, y = oldY;
    }
  }

  // Of "[one two] and [three and] four" the shortest edit doesn't know which "and" was there before. It is the one that
  // leaves a single change, else the one that leaves whole paragraphs or sentences.
  void slideGaps() {
    for (int side = 0; side < 2; ++side) {
      const Version& version = *sides_[side];
      std::size_t before = 0;  // behind the last gap
      for (std::size_t first = 0, end = 0; first < version.words.size(); first = std::max(end, first + 1)) {
        if (version.partner[first] >= 0) continue;
        end = first + 1;
        while (end < version.words.size() && version.partner[end] < 0) ++end;
        const std::size_t between = first - before, most = std::min(between - (between > kRun), kFar);
        std::size_t place = 0, at = 0, chosen = 0;
        while (place < most && slideGap(side, first, end, true)) ++place;
        for (int best = -1; before == 0 || place < between; ++at) {
          const bool sentences = (first == 0 || version.endsSentence(first - 1)) && version.endsSentence(end - 1);
          const int rated = 4 * version.isPara(first, end) + 2 * sentences + (at == place);
          if (rated > best) best = rated, chosen = at;
          if (at == place + kFar || !slideGap(side, first, end, false)) break;
        }
        for (; at > chosen; --at) slideGap(side, first, end, true);
        before = end;
      }
    }
  }

  // Equal words at both ends of a gap change places, so that it begins a word ahead or behind.
  bool slideGap(int side, std::size_t& first, std::size_t& end, bool back) {
    std::vector<std::int64_t>&partner = sides_[side]->partner, &beside = sides_[1 - side]->partner;
    const std::vector<Word>& words = sides_[side]->words;
    if (back ? first == 0 : end == words.size()) return false;
    const std::size_t from = back ? first - 1 : end, to = back ? end - 1 : first;
    const std::int64_t before = first > 0 ? partner[first - 1] : -1;
    const std::int64_t behind = end < words.size() ? partner[end] : static_cast<std::int64_t>(beside.size());
    if (partner[from] < 0 || before + 1 != behind || words[from].key != words[to].key) return false;
    partner[to] = std::exchange(partner[from], -1);
    beside[static_cast<std::size_t>(partner[to])] = static_cast<std::int64_t>(to);
    back ? (--first, --end) : (++first, ++end);
    return true;
  }

  // A word or two in the middle of texts that have little else in common are equal by chance.
  void dropChance() {
    constexpr std::size_t kOthers = 8;
    Version &other = *sides_[0], &open = *sides_[1];
    const auto countLeft = [](const Version& version, std::size_t at, std::size_t step) {
      std::size_t count = 0;
      for (; count < kOthers && at < version.words.size() && version.partner[at] < 0; at += step) ++count;
      return count;
    };
    constexpr std::size_t kBack = std::size_t{0} - 1;
    for (std::size_t first = 0, end = 0; first < open.words.size(); first = std::max(end, first + 1)) {
      if (open.partner[first] < 0) continue;
      end = first + 1;
      while (end < open.words.size() && open.partner[end] == open.partner[end - 1] + 1) ++end;
      const auto there = static_cast<std::size_t>(open.partner[first]), thereEnd = there + end - first;
      if (end - first > kBetween) continue;
      const std::size_t before = std::max(countLeft(open, first - 1, kBack), countLeft(other, there - 1, kBack)),
                        behind = std::max(countLeft(open, end, 1), countLeft(other, thereEnd, 1));
      if (before == 0 || behind == 0 || before + behind < kOthers) continue;
      if (open.isPara(first, end) && other.isPara(there, thereEnd)) continue;
      for (std::size_t i = first; i < end; ++i) other.partner[there + i - first] = open.partner[i] = -1;
    }
  }

  // ---- What is left over on both sides

  bool isLeft(int side, std::size_t i) const {
    return i < sides_[side]->words.size() && sides_[side]->partner[i] < 0 && !sides_[side]->quiet[i];
  }

  void matchLeftovers() {
    std::int64_t last = -1;
    for (std::size_t i = 0; i < sides_[0]->words.size(); ++i) {
      if (sides_[0]->partner[i] >= 0) last = static_cast<std::int64_t>(i);
      matchedBefore_.push_back(last);
    }
    for (int pass = 0; pass < 2; ++pass) takeLeftovers();  // what a long piece leaves can be one by itself
  }

  void takeLeftovers() {
    std::unordered_map<std::uint64_t, std::vector<std::size_t>> known;
    constexpr std::size_t kMostAlike = 16;
    const auto forEachStart = [this](int side, const auto& visit) {
      const Version& version = *sides_[side];
      for (std::size_t i = 0; i < version.words.size(); ++i) {
        if (!isLeft(side, i)) continue;
        std::size_t length = 1;  // less counts as a whole
        while (length < kRun && !version.endsPara(i + length - 1) && isLeft(side, i + length)) ++length;
        if (length == kRun || version.beginsPara(i) || !isLeft(side, i - 1)) visit(i, length);
      }
    };
    forEachStart(0, [&](std::size_t i, std::size_t length) { known[hashOf(0, i, length)].push_back(i); });
    std::vector<::Run> runs;
    std::unordered_map<std::int64_t, std::size_t> ends;  // of the last run, by how far its words lie apart
    forEachStart(1, [&](std::size_t i, std::size_t length) {
      const auto found = known.find(hashOf(1, i, length));
      if (found == known.end() || found->second.size() > kMostAlike) return;
      for (const std::size_t other : found->second) {
        std::size_t& known = ends[static_cast<std::int64_t>(other) - static_cast<std::int64_t>(i)];
        if (i < known) continue;  // within a run that was found
        std::size_t before = 0, all = 0;
        while (before < std::min(other, i) && isLeft(0, other - before - 1) && isLeft(1, i - before - 1) &&
               same(other - before - 1, i - before - 1))
          ++before;
        while (isLeft(0, other + all) && isLeft(1, i + all) && same(other + all, i + all)) ++all;
        known = i + all;
        if (all > 0) runs.push_back({{other - before, i - before}, before + all});
      }
    });
    std::stable_sort(runs.begin(), runs.end(), [](const ::Run& a, const ::Run& b) { return a.length > b.length; });
    for (const ::Run& each : runs) take(each);
  }

  // A piece that ends where a paragraph or page does, and lies less than a page away, was only moved by a page end: no
  // change. That a page ends within a paragraph, ahead of its footnotes, is seen in one of the versions only.
  void take(const ::Run& run) {
    for (std::size_t i = 0; i < run.length; ++i)
      if (!isLeft(0, run.first[0] + i) || !isLeft(1, run.first[1] + i)) return;
    const auto isBorderInOne = [&](std::size_t at) {
      return isBorder(0, run.first[0] + at) || isBorder(1, run.first[1] + at);
    };
    // It may also end at a word that was exchanged: the piece behind that has moved along.
    const auto isChanged = [&](std::size_t at) {
      return sides_[0]->partner[run.first[0] + at] < 0 && sides_[1]->partner[run.first[1] + at] < 0;
    };
    const bool whole =
        (isBorderInOne(0) || isChanged(std::size_t{0} - 1)) && (isBorderInOne(run.length) || isChanged(run.length));
    const int expected = expectedPage(run.first[0]);
    const bool near = std::abs(sides_[1]->words[run.first[1]].page - expected) <= 1;
    const auto isPara = [&](int side) { return sides_[side]->isPara(run.first[side], run.first[side] + run.length); };
    const bool sure = run.length >= kRun || (isPara(0) && isPara(1));
    const bool shifted = (sure && whole && near) || isAtSamePlace(run);
    if (!shifted && run.length < kMoved) return;
    silence(run, shifted);
    (shifted ? shifted_ : moved).push_back(run);
  }
  // What stands where it stood was only read in another order: columns of an index, mostly.
  bool isAtSamePlace(const ::Run& run) const {
    constexpr float kNear = 2;  // points
    const auto isNear = [&](std::size_t i) {
      const Word &a = sides_[0]->words[run.first[0] + i], &b = sides_[1]->words[run.first[1] + i];
      return b.page == expectedPage(run.first[0]) && std::abs(a.word->place.left - b.word->place.left) < kNear &&
             std::abs(a.word->place.top - b.word->place.top) < kNear;
    };
    return isNear(0) && isNear(run.length - 1);
  }
  void silence(const ::Run& run, bool shifted) {
    for (int side = 0; side < 2; ++side)
      for (std::size_t i = 0; i < run.length; ++i) {
        sides_[side]->quiet[run.first[side] + i] = true;
        if (shifted) sides_[side]->like[run.first[side] + i] = static_cast<std::int64_t>(run.first[1 - side] + i);
      }
  }

  // The last words of a paragraph that goes on in the next column stand apart in one of the versions: few, but just
  // where they belong.
  void matchParted() {
    for (int side = 0; side < 2; ++side) {
      Version &whole = *sides_[side], &parted = *sides_[1 - side];
      std::unordered_map<std::uint64_t, std::vector<std::size_t>> begins;  // of paragraphs
      for (std::size_t i = 0; i < parted.words.size(); ++i)
        if (isLeft(1 - side, i) && parted.beginsPara(i)) begins[parted.words[i].key].push_back(i);
      std::unordered_map<std::size_t, std::size_t> shifted;  // where what was moved by a page end ends
      for (const ::Run& run : shifted_)
        shifted.emplace(run.first[side] + run.length - 1, run.first[1 - side] + run.length - 1);
      for (std::size_t i = 1; i < whole.words.size(); ++i) {
        if (!isLeft(side, i) || isLeft(side, i - 1) || whole.beginsPara(i)) continue;
        const auto moved = shifted.find(i - 1);
        if (moved == shifted.end() && whole.partner[i - 1] < 0) continue;
        const auto before = moved == shifted.end() ? static_cast<std::size_t>(whole.partner[i - 1]) : moved->second;
        if (!parted.endsPara(before)) continue;
        const int page = parted.words[before].page;
        const auto found = begins.find(whole.words[i].key);
        if (found == begins.end()) continue;
        for (const std::size_t other : found->second) {
          std::size_t length = 0;
          while (isLeft(side, i + length) && isLeft(1 - side, other + length) &&
                 whole.words[i + length].key == parted.words[other + length].key)
            ++length;
          if (length == 0 || !parted.endsPara(other + length - 1) || std::abs(parted.words[other].page - page) > 1)
            continue;
          silence(side == 0 ? ::Run{{i, other}, length} : ::Run{{other, i}, length}, true);
          break;
        }
      }
    }
  }
  bool isBorder(int side, std::size_t i) const {
    const Version& version = *sides_[side];
    return i == version.words.size() || version.beginsPara(i) || version.words[i - 1].page != version.words[i].page;
  }
  // On which page of the open version a word would stand if nothing had moved.
  int expectedPage(std::size_t other) const {
    const Version& version = *sides_[0];
    const int page = version.words[other].page;
    if (matchedBefore_[other] < 0) return page;
    const auto before = static_cast<std::size_t>(matchedBefore_[other]);
    return sides_[1]->words[static_cast<std::size_t>(version.partner[before])].page + page - version.words[before].page;
  }

  Version* sides_[2];
  std::vector<::Run> shifted_;               // by a page end
  std::vector<std::int64_t> matchedBefore_;  // of each word, the last one before it that has a partner
};

bool isNumber(istrview text) {
  return !text.empty() && std::all_of(text.begin(), text.end(), [](ichar c) { return c >= u'0' && c <= u'9'; });
}

// Makes rows of what has no partner.
class Rows {
 public:
  Rows(const Version& other, const Version& open, VNKComparison& out) : sides_{&other, &open}, out_(out) {}

  void Add(const Gap& gap) {
    last_ = gap;
    open_ = true;
    flush();
  }

  void AddChanges() {
    std::size_t at[2] = {0, 0};
    for (;;) {
      std::size_t end[2] = {at[0], at[1]};
      for (int side = 0; side < 2; ++side)
        while (end[side] < sides_[side]->words.size() && sides_[side]->partner[end[side]] < 0) ++end[side];
      if (end[0] > at[0] || end[1] > at[1]) addGap(at, end);
      if (end[0] == sides_[0]->words.size() || end[1] == sides_[1]->words.size()) break;
      addAnchor(end[0], end[1]);
      for (int side = 0; side < 2; ++side) at[side] = end[side] + 1;
    }
    flush();
  }

  void AddMoved(const std::vector<Run>& moved) {
    for (const Run& run : moved) {
      VNKDifference row;
      row.kind = VNKDifference::Moved;
      for (int side = 0; side < 2; ++side) fill(row, side, run.first[side], run.first[side] + run.length);
      out_.differences.push_back(std::move(row));
    }
  }

  void AddLooks() {
    const Version &other = *sides_[0], &open = *sides_[1];
    for (std::size_t i = 0; i < open.words.size(); ++i) {
      if (!hasOtherLook(i)) continue;
      const auto first = static_cast<std::size_t>(likeOf(i));
      std::size_t end = i + 1;
      while (end < open.words.size() && hasOtherLook(end) && likeOf(end) == likeOf(end - 1) + 1 &&
             vnkIsSameLook(open.look(end), open.look(i)) &&
             vnkIsSameLook(other.look(static_cast<std::size_t>(likeOf(end))), other.look(first)))
        ++end;
      VNKDifference row;
      row.kind = VNKDifference::Look;
      fill(row, 0, first, first + end - i);
      fill(row, 1, i, end);
      out_.differences.push_back(std::move(row));
      i = end - 1;
    }
  }

 private:
  // Changes with a word or two between them are one.
  void addGap(const std::size_t (&from)[2], const std::size_t (&to)[2]) {
    Gap gap{{from[0], from[1]}, {to[0], to[1]}};
    for (int side = 0; side < 2; ++side) {  // what has its like elsewhere is told there, or not at all
      while (gap.from[side] < gap.to[side] && sides_[side]->quiet[gap.from[side]]) ++gap.from[side];
      while (gap.from[side] < gap.to[side] && sides_[side]->quiet[gap.to[side] - 1]) --gap.to[side];
    }
    if (gap.from[0] == gap.to[0] && gap.from[1] == gap.to[1]) return;
    if (open_ && gap.from[0] - last_.to[0] <= kBetween && gap.from[1] - last_.to[1] <= kBetween) {
      for (int side = 0; side < 2; ++side) last_.to[side] = gap.to[side];
      return;
    }
    flush();
    last_ = gap;
    open_ = true;
  }

  void flush() {
    if (!open_) return;
    open_ = false;
    std::uint64_t letters[2];
    bool numbers = true, leaders = false;
    for (int side = 0; side < 2; ++side) {
      istr all;
      for (std::size_t i = last_.from[side]; i < last_.to[side]; ++i) {
        if (sides_[side]->quiet[i]) continue;
        all += sides_[side]->text(i);
        numbers = numbers && (sides_[side]->partner[i] >= 0 || isNumber(sides_[side]->text(i)));
        leaders = leaders || sides_[side]->words[i].word->leader;
      }
      letters[side] = vnkComparedKey(all);
    }
    if (letters[0] == letters[1] || lookAlike()) return;  // only white space or a hyphen
    VNKDifference row;
    for (int side = 0; side < 2; ++side) fill(row, side, last_.from[side], last_.to[side]);
    if (numbers && leaders) return addContents(row);
    for (int side = 0; side < 2; ++side)
      if (last_.from[1 - side] == last_.to[1 - side] && coversPages(side)) row.kind = VNKDifference::PagesOnly;
    if (row.kind == VNKDifference::Changed) narrow(row);
    out_.differences.push_back(std::move(row));
  }

  // Single signs that only the files call otherwise.
  bool lookAlike() const {
    const std::size_t count = last_.to[0] - last_.from[0];
    if (count != last_.to[1] - last_.from[1]) return false;
    for (std::size_t i = 0; i < count; ++i) {
      const Word &a = sides_[0]->words[last_.from[0] + i], &b = sides_[1]->words[last_.from[1] + i];
      if (a.key != b.key && (!a.word->shape || a.word->shape != b.word->shape)) return false;
    }
    return true;
  }

  // All page numbers of one page of contents are one row.
  void addContents(const VNKDifference& number) {
    auto& all = out_.differences;
    auto found = all.rbegin();
    while (found != all.rend() && found->sides[1].page == number.sides[1].page &&
           found->kind != VNKDifference::Contents)
      ++found;
    const bool known = found != all.rend() && found->sides[1].page == number.sides[1].page;
    if (!known) all.emplace_back(number).kind = VNKDifference::Contents;
    VNKDifference& row = known ? *found : all.back();
    for (int side = 0; side < 2 && known; ++side) {
      const auto& more = number.sides[side].places;
      row.sides[side].places.insert(row.sides[side].places.end(), more.begin(), more.end());
    }
    row.parts.push_back(number);
  }

  bool coversPages(int side) const {
    const std::vector<Word>& words = sides_[side]->words;
    const std::size_t from = last_.from[side], to = last_.to[side];
    const auto isPageEnd = [&](std::size_t i) {
      return i == 0 || i == words.size() || words[i - 1].page != words[i].page;
    };
    return to > from && isPageEnd(from) && isPageEnd(to);
  }

  // The words of a range with some around them, and their places line by line.
  void fill(VNKDifference& row, int side, std::size_t from, std::size_t to) const {
    const Version& version = *sides_[side];
    VNKDifference::Side& out = row.sides[side];
    if (version.words.empty()) return;
    out.page = version.words[std::min(from, version.words.size() - 1)].page;
    const std::size_t first = from - std::min(from, kContext), end = std::min(to + kContext, version.words.size());
    constexpr std::uint32_t kNoLine = UINT32_MAX;
    std::uint32_t line = kNoLine;
    for (std::size_t i = first; i < end; ++i) {
      if (i > first) out.text += u' ';
      if (i <= from) out.changed.first = out.text.size();
      out.text += version.text(i);
      if (i < from || i >= to) continue;
      out.changed.length = out.text.size() - out.changed.first;
      const Word& word = version.words[i];
      out.pages = word.page - out.page + 1;
      if (row.kind == VNKDifference::Changed && (version.partner[i] >= 0 || version.quiet[i])) {
        line = kNoLine;  // a word between two changes
        continue;
      }
      if (line != kNoLine && line == word.word->line && out.places.back().first == word.page)
        out.places.back().second = rectUnion(out.places.back().second, word.word->place);
      else
        out.places.emplace_back(word.page, word.word->place);
      line = word.word->line;
      if (!rectIsEmpty(word.word->rest)) out.places.emplace_back(word.page, word.word->rest);
    }
    if (!out.places.empty()) return;
    Rect edge = version.words[std::min(from, version.words.size() - 1)].word->place;
    (from < version.words.size() ? edge.right : edge.left) = from < version.words.size() ? edge.left : edge.right;
    out.places.emplace_back(out.page, edge);
  }

  // Of "covariance" and "covariances" only the last letter has changed.
  static void narrow(VNKDifference& row) {
    VNKDifference::Side &a = row.sides[0], &b = row.sides[1];
    if (!a.changed.length || !b.changed.length) return;
    const auto one = istrview(a.text).substr(a.changed.first, a.changed.length),
               two = istrview(b.text).substr(b.changed.first, b.changed.length);
    const std::size_t shorter = std::min(one.size(), two.size());
    std::size_t begin = 0, end = 0;
    while (begin < shorter && one[begin] == two[begin]) ++begin;
    while (end < shorter - begin && one[one.size() - 1 - end] == two[two.size() - 1 - end]) ++end;
    for (VNKDifference::Side* each : {&a, &b}) {
      each->changed.first += begin;
      each->changed.length -= begin + end;
    }
  }

  std::int64_t likeOf(std::size_t open) const { return std::max(sides_[1]->partner[open], sides_[1]->like[open]); }
  bool hasOtherLook(std::size_t open) const {
    const std::int64_t other = likeOf(open);
    return other >= 0 && !vnkIsSameLook(sides_[0]->look(static_cast<std::size_t>(other)), sides_[1]->look(open));
  }

  // One for each line.
  void addAnchor(std::size_t other, std::size_t open) {
    const Word &a = sides_[0]->words[other], &b = sides_[1]->words[open];
    if (anchored_ && anchored_->word->line == b.word->line && anchored_->page == b.page) return;
    anchored_ = &b;
    out_.anchors.push_back(
        {{a.page, b.page}, {{a.word->place.left, a.word->place.top}, {b.word->place.left, b.word->place.top}}});
  }

  const Version* sides_[2];
  VNKComparison& out_;
  const Word* anchored_ = nullptr;
  Gap last_{};
  bool open_ = false;
};

// ---- Headers and footers

// Each text once for all its pages. New ones take the place of those that are gone, in their order.
void addRunning(const RunningTexts& other, const RunningTexts& open, VNKComparison& out) {
  const RunningTexts* texts[] = {&other, &open};
  std::vector<const RunningTexts::value_type*> only[2];
  for (int side = 0; side < 2; ++side) {
    for (const auto& each : *texts[side])
      if (!texts[1 - side]->count(each.first)) only[side].push_back(&each);
    std::sort(only[side].begin(), only[side].end(),
              [](const auto* a, const auto* b) { return a->second.front().first < b->second.front().first; });
  }
  for (std::size_t i = 0; i < std::max(only[0].size(), only[1].size()); ++i) {
    VNKDifference row;
    row.kind = VNKDifference::Running;
    for (int side = 0; side < 2; ++side) {
      if (i >= only[side].size()) continue;
      VNKDifference::Side& to = row.sides[side];
      to.text = only[side][i]->second.front().second->text;
      to.changed = {0, to.text.size()};
      to.page = only[side][i]->second.front().first;
      for (const auto& [page, running] : only[side][i]->second) to.places.emplace_back(page, running->place);
    }
    out.differences.push_back(std::move(row));
  }
}

}  // namespace

VNKComparison vnkCompareText(std::span<const VNKComparedPage> other, std::span<const VNKComparedPage> open,
                             bool looks) {
  Version a(other), b(open);
  Matcher matcher(a, b);
  matcher.Run();
  VNKComparison out;
  Rows rows(a, b, out);
  matcher.TakeExchanged([&rows](const Gap& gap) { rows.Add(gap); });
  rows.AddChanges();
  rows.AddMoved(matcher.moved);
  if (looks) rows.AddLooks();
  addRunning(a.running, b.running, out);
  const auto placeOf = [](const VNKDifference& row) {
    const VNKDifference::Side& side = row.sides[row.sides[1].page >= 0 ? 1 : 0];
    return std::pair(side.page, side.places.empty() ? 0.0 : -side.places.front().second.top);
  };
  std::stable_sort(out.differences.begin(), out.differences.end(),
                   [&](const VNKDifference& a, const VNKDifference& b) { return placeOf(a) < placeOf(b); });
  return out;
}
