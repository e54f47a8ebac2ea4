#include "tests/support/pageharms.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <unordered_map>

#include "tests/support/pageflaws.h"

namespace {

constexpr double kSame = 1;  // point: so far apart two things stand at one place

Rect aroundAll(const std::vector<Rect>& boxes) {
  Rect all = boxes.empty() ? Rect() : boxes.front();
  for (const Rect& box : boxes) all = rectUnion(all, box);
  return all;
}

const SeenPage* findPage(const SeenPages& pages, DKRef ref) {
  const auto found = std::ranges::find(pages.pages, ref, &SeenPage::page);
  return found == pages.pages.end() ? nullptr : &*found;
}

class Judge {
 public:
  Judge(const SeenPages& before, const SeenPages& after, int typed) : before_(before), after_(after), typed_(typed) {}

  std::vector<FoundHarm> Run() {
    countLost();
    compareFlaws(Harm::Lying, findLying, 1);  // new accents lie on their letters, new signs may touch a line
    compareFlaws(Harm::Crossed, findCrossed, 1);
    compareFlaws(Harm::Covered, findCovered, 1);
    compareFlaws(Harm::Faint, findFaint, 1);
    compareFlaws(Harm::Pressed, findPressed, 3);
    findShredded();
    findResized();
    findScattered();
    for (const SeenPage& now : after_.pages)
      if (const SeenPage* was = findPage(before_, now.page)) compareDrawings(*was, now);
    const SeenPage *was = findPage(before_, before_.edited), *now = findPage(after_, before_.edited);
    if (was && now) findOutside(*was, *now), findMoved(*was, *now);
    return std::move(harms_);
  }

 private:
  // `most` of them do no harm.
  void add(Harm harm, DKRef page, std::vector<Rect> places, std::size_t most) {
    if (places.size() > most) harms_.push_back({harm, static_cast<int>(places.size()), page, std::move(places)});
  }

  void countLost() {
    constexpr int kMost = 2;  // hyphens at line ends
    std::ptrdiff_t lost = typed_;
    for (const SeenPage& page : before_.pages) lost += std::ssize(page.letters);
    for (const SeenPage& page : after_.pages) lost -= std::ssize(page.letters);
    if (lost > kMost) harms_.push_back({Harm::Lost, static_cast<int>(lost), before_.edited, after_.paragraph.lines});
  }

  // Those that there are more of than before, with the places of such as weren't there.
  void compareFlaws(Harm harm, std::vector<Flaw> (*find)(const SeenPage&), int most) {
    std::map<decltype(Flaw::look), int> known;
    std::ptrdiff_t more = 0;
    for (const SeenPage& page : before_.pages)
      for (const Flaw& flaw : find(page)) ++known[flaw.look], --more;
    FoundHarm worst{harm, 0, before_.edited, {}};
    for (const SeenPage& page : after_.pages) {
      std::vector<Rect> fresh;
      for (const Flaw& flaw : find(page)) {
        ++more;
        if (--known[flaw.look] < 0) fresh.push_back(flaw.place);
      }
      if (fresh.size() > worst.places.size()) worst.page = page.page, worst.places = std::move(fresh);
    }
    worst.count = static_cast<int>(more);
    if (more > most) harms_.push_back(std::move(worst));
  }

  void findShredded() {
    constexpr double kWord = 4, kLess = 0.5;  // letters in a line; of what they had
    constexpr std::size_t kLeast = 3;         // lines
    const auto perLine = [](const SeenParagraph& paragraph) {
      return paragraph.letters / std::max(1.0, static_cast<double>(paragraph.lines.size()));
    };
    const SeenParagraph& now = after_.paragraph;
    if (now.lines.size() >= kLeast && perLine(now) < kWord && perLine(now) < kLess * perLine(before_.paragraph))
      add(Harm::Shredded, after_.edited, now.lines, 0);
  }

  // By letters, for lines that are set anew have other texts.
  void findResized() {
    constexpr std::size_t kMost = 5;
    constexpr double kSteps = 20;  // of a point
    std::map<std::pair<const DKFont*, std::uint32_t>, std::map<long, int>> sizes;
    const auto count = [&sizes](const SeenPages& pages, int sign) {
      for (const SeenPage& page : pages.pages)
        for (const SeenLetter& letter : page.letters)
          if (!pages.paragraph.texts.contains(letter.text))
            sizes[{letter.font, letter.code}][std::lround(kSteps * letter.size)] += sign;
    };
    count(before_, -1);
    count(after_, 1);
    std::vector<Rect> places;
    for (const SeenPage& page : after_.pages)
      for (const SeenLetter& letter : page.letters) {
        std::map<long, int>& own = sizes[{letter.font, letter.code}];
        const auto size = own.find(std::lround(kSteps * letter.size));
        const auto was = std::ranges::find_if(own, [](const auto& each) { return each.second < 0; });
        if (after_.paragraph.texts.contains(letter.text) || size->second <= 0 || was == own.end()) continue;
        --size->second, ++was->second;
        places.push_back(letter.body);
      }
    add(Harm::Resized, after_.edited, std::move(places), kMost);
  }

  // Whether what the paragraph needs now had room in white below it.
  bool hadWhite(const SeenPage& page) const {
    constexpr double kMargin = 36, kApart = 24, kAboveFoot = 60;  // points
    constexpr double kFoot = 0.12;                                // of the page
    const Rect text = aroundAll(before_.paragraph.lines);
    const double needed = std::max(aroundAll(after_.paragraph.lines).height() - text.height(), 0.0);
    std::vector<Rect> boxes{{page.paper.bottom + kMargin, 0, page.paper.bottom, 0}};
    for (const SeenLetter& letter : page.letters) boxes.push_back(letter.body);
    for (const SeenDrawing& drawing : page.drawings)
      if (!drawing.closed || drawing.picture) boxes.push_back(drawing.box);
    std::ranges::sort(boxes, std::greater(), &Rect::top);
    double reached = text.bottom;
    for (const Rect& box : boxes) {
      const bool isFoot = box.top < page.paper.bottom + kFoot * page.paper.height();
      if (reached - box.top > needed + (isFoot ? kAboveFoot : kApart)) return true;
      reached = std::min(reached, box.bottom);
    }
    return false;
  }

  void findScattered() {
    const SeenPage* page = findPage(before_, before_.edited);
    const auto isNew = [this](const SeenPage& each) { return !findPage(before_, each.page); };
    const auto fresh = std::ranges::find_if(after_.pages, isNew);
    if (page && fresh != after_.pages.end() && hadWhite(*page))
      add(Harm::Scattered, page->page, after_.paragraph.lines, 0);
  }

  using Places = std::unordered_map<const DKVisual*, const SeenDrawing*>;
  static Places placesOf(const SeenPage& page) {
    Places places;
    for (const SeenDrawing& each : page.drawings) places[each.visual] = &each;
    return places;
  }

  void compareDrawings(const SeenPage& was, const SeenPage& now) {
    constexpr std::size_t kMap = 3000, kMostAside = 2;
    if (was.drawings.size() > kMap) return;
    const Places places = placesOf(now);
    std::vector<Rect> aside, torn, left;
    std::vector<std::pair<const SeenDrawing*, const SeenDrawing*>> pairs;  // before and now
    for (const SeenDrawing& each : was.drawings) {
      const auto found = places.find(each.visual);
      if (found == places.end() || before_.paragraph.marks.contains(each.visual)) continue;
      const Rect& box = found->second->box;
      if (std::fabs(each.box.left - box.left) > kSame && std::fabs(each.box.right - box.right) > kSame)
        aside.push_back(box);
      pairs.emplace_back(&each, found->second);
    }
    std::ranges::sort(pairs, {}, [](const auto& pair) { return pair.first->box.left; });
    for (auto one = pairs.begin(); one != pairs.end(); ++one)
      for (auto other = one + 1; other != pairs.end() && other->first->box.left <= one->first->box.right + kSame / 2;
           ++other) {
        if (!touch(one->first->box, other->first->box, kSame / 2)) continue;
        if (!touch(one->second->box, other->second->box, 2 * kSame))
          torn.push_back(rectUnion(one->second->box, other->second->box));
        else if (leaves(*one->first, *other->first, *one->second, *other->second) ||
                 leaves(*other->first, *one->first, *other->second, *one->second))
          left.push_back(rectUnion(one->second->box, other->second->box));
      }
    add(Harm::Aside, now.page, std::move(aside), kMostAside);
    add(Harm::Torn, now.page, std::move(torn), 0);
    add(Harm::Left, now.page, std::move(left), 0);
  }

  static bool touch(Rect a, const Rect& b, double within) {
    rectGrow(a, within, within);
    return rectOverlapX(a, b) && rectOverlapY(a, b);
  }

  static bool leaves(const SeenDrawing& picture, const SeenDrawing& ground, const SeenDrawing& pictureNow,
                     const SeenDrawing& groundNow) {
    return picture.picture && ground.ground && rectInsideTol(picture.box, ground.box, kSame) &&
           !rectInsideTol(pictureNow.box, groundNow.box, 2 * kSame);
  }

  void findOutside(const SeenPage& was, const SeenPage& now) {
    const SeenDrawing* around = nullptr;
    const Rect text = aroundAll(before_.paragraph.lines);
    for (const SeenDrawing& each : was.drawings)
      if (each.closed && rectInsideTol(text, each.box, kSame) &&
          (!around || rectArea(each.box) < rectArea(around->box)))
        around = &each;
    if (!around) return;
    const Places places = placesOf(now);
    const auto found = places.find(around->visual);
    if (found == places.end()) return;
    std::vector<Rect> outside;
    for (const SeenLetter& letter : now.letters)
      if (after_.paragraph.texts.contains(letter.text) &&
          !rectHasPointTol(found->second->box, rectCentre(letter.body), kSame))
        outside.push_back(letter.body);
    add(Harm::Outside, now.page, std::move(outside), 1);
  }

  // Where each thing stands; of texts their lowest letter does. What stands beside the paragraph goes with its lines.
  static std::unordered_map<const void*, Rect> findOthers(const SeenPage& page, const SeenParagraph& paragraph,
                                                          const Rect& beside) {
    std::unordered_map<const void*, Rect> others;
    for (const SeenLetter& letter : page.letters)
      if (!paragraph.story.contains(letter.text)) others.emplace(letter.text, letter.body);
    for (const SeenDrawing& drawing : page.drawings)
      if (!paragraph.marks.contains(drawing.visual)) others.emplace(drawing.visual, drawing.box);
    std::erase_if(others, [&beside](const auto& each) { return rectOverlapY(each.second, beside); });
    return others;
  }

  void findMoved(const SeenPage& was, const SeenPage& now) {
    constexpr std::size_t kMost = 2;
    const Rect text = aroundAll(before_.paragraph.lines), textNow = aroundAll(after_.paragraph.lines);
    const bool same = std::fabs(text.height() - textNow.height()) < kSame;
    const auto before = findOthers(was, before_.paragraph, text);
    if (!same && !hadWhite(was)) return;
    std::vector<Rect> moved;
    for (const auto& [thing, box] : findOthers(now, after_.paragraph, Rect())) {
      const auto found = before.find(thing);
      if (found == before.end()) continue;
      const double right = std::fabs(box.left - found->second.left), up = box.bottom - found->second.bottom;
      const bool isAbove = found->second.bottom >= text.top;
      if (same ? std::max(right, std::fabs(up)) > kSame : isAbove && right < kSame && up > kSame) moved.push_back(box);
    }
    add(Harm::Moved, now.page, std::move(moved), kMost);
  }

  const SeenPages &before_, &after_;
  const int typed_;
  std::vector<FoundHarm> harms_;
};

}  // namespace

const char* nameOf(Harm harm) {
  constexpr const char* kNames[] = {"lost",     "lying",   "crossed", "covered", "faint", "pressed", "outside",
                                    "shredded", "resized", "aside",   "torn",    "left",  "moved",   "scattered"};
  return kNames[static_cast<std::size_t>(harm)];
}

std::vector<FoundHarm> findHarms(const SeenPages& before, const SeenPages& after, int typed) {
  return Judge(before, after, typed).Run();
}

std::string describe(std::span<const FoundHarm> harms) {
  std::string text;
  for (const FoundHarm& each : harms)
    text += (text.empty() ? "" : ", ") + std::string(nameOf(each.harm)) + ' ' + std::to_string(each.count);
  return text;
}
