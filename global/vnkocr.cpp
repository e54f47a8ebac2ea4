// The program writes hOCR: HTML whose elements have their places in the attribute "title", as in
// "bbox 238 153 417 183; x_wconf 96", in pixels from the upper left corner. A line tells its baseline as slope and
// distance from the lower left corner of its box, but only while it stands upright. For others it tells how they are
// turned, and the baseline is drawn here through the feet of words that stand on it.
#include "global/vnkocr.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <string_view>

#include "global/ezxml.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"
#include "global/vnknumbers.h"

namespace {

constexpr std::array<std::pair<const char*, const char*>, 26> kLanguages = {{
    {"Bulgarian", "bul"},  {"Catalan", "cat"},   {"Croatian", "hrv"},   {"Czech", "ces"},      {"Danish", "dan"},
    {"Dutch", "nld"},      {"English", "eng"},   {"Estonian", "est"},   {"Finnish", "fin"},    {"French", "fra"},
    {"German", "deu"},     {"Hungarian", "hun"}, {"Indonesian", "ind"}, {"Italian", "ita"},    {"Latvian", "lav"},
    {"Lithuanian", "lit"}, {"Norwegian", "nor"}, {"Polish", "pol"},     {"Portuguese", "por"}, {"Romanian", "ron"},
    {"Russian", "rus"},    {"Slovak", "slk"},    {"Slovenian", "slv"},  {"Spanish", "spa"},    {"Swedish", "swe"},
    {"Turkish", "tur"},
}};

// Signs that go below the baseline, or need not stand on it.
constexpr std::u16string_view kBelow = u"gjpqyQJ,;()[]{}|/\\_$@§&çşţģķļņąęįųµßƒþцщдрфуДЦЩ„‚";

/// The languages of which the program has data; false when there is no program.
bool readInstalled(std::vector<std::string>& codes) {
  VNKErrorGuard guard;
  VNKProgram program;
  if (program.Start({"tesseract", "--list-langs"})) return false;
  while (!program.Wait(1000)) continue;
  std::string line;
  for (const char c : program.output + program.complaints + "\n") {
    if (c != '\n') {
      line += c;
    } else {
      codes.push_back(std::exchange(line, {}));
    }
  }
  return program.status() == 0;
}

/// The numbers behind a property's name in an element's title; how many there are.
template <std::size_t N>
std::size_t readProperty(const ezxml& element, std::string_view name, std::array<double, N>& values) {
  const std::string* title = ezxml_attr(&element, "title");
  if (!title) return 0;
  std::string_view rest = *title;
  while (!rest.empty()) {
    const std::size_t end = std::min(rest.find(';'), rest.size());
    std::string_view property = rest.substr(0, end);
    rest.remove_prefix(std::min(end + 1, rest.size()));
    property.remove_prefix(std::min(property.find_first_not_of(' '), property.size()));
    if (!property.starts_with(name) || property.substr(name.size(), 1) != " ") continue;
    property.remove_prefix(name.size());
    std::size_t count = 0;
    while (count < N) {
      property.remove_prefix(std::min(property.find_first_not_of(' '), property.size()));
      const std::size_t length = vnkReadReal(property, values[count]);
      if (length == 0) break;
      property.remove_prefix(length);
      ++count;
    }
    return count;
  }
  return 0;
}

bool readBox(const ezxml& element, double height, Rect& box) {
  std::array<double, 4> sides;
  if (readProperty(element, "bbox", sides) != 4) return false;
  box = {height - sides[1], sides[0], height - sides[3], sides[2]};
  return box.right > box.left && box.top > box.bottom;
}

bool isOfClass(const ezxml& element, std::string_view name) {
  const std::string* own = ezxml_attr(&element, "class");
  return own && *own == name;
}

std::string textOf(const ezxml& element) {
  std::string text = element.text;
  for (const auto& child : element.children) text += textOf(*child);
  return text;
}

/// A point as seen after the picture was turned so that a line with this many quarters against the clock is upright.
Point turned(Point p, int quarters) {
  switch (quarters) {
    case 1:
      return {p.y, -p.x};
    case 2:
      return {-p.x, -p.y};
    case 3:
      return {-p.y, p.x};
    default:
      return p;
  }
}

Rect turned(const Rect& box, int quarters) {
  const Point p = turned(Point{box.left, box.bottom}, quarters), q = turned(Point{box.right, box.top}, quarters);
  return {std::max(p.y, q.y), std::min(p.x, q.x), std::min(p.y, q.y), std::max(p.x, q.x)};
}

/// Where a line's words stand, all upright: the height at its left end, and the slope.
void findBaseline(const VNKOCRLine& line, int quarters, const Rect& box, double below, double& height, double& slope) {
  std::vector<Point> feet;
  for (const VNKOCRWord& word : line.words) {
    const bool hasLetter =
        std::any_of(word.text.begin(), word.text.end(), [](ichar c) { return vnkIsAlnum(char32_t{c}); });
    if (!hasLetter || word.text.find_first_of(kBelow) != istr::npos) continue;
    const Rect upright = turned(word.box, quarters);
    feet.push_back({(upright.left + upright.right) / 2 - box.left, upright.bottom});
  }
  slope = 0;
  height = box.bottom + below;
  if (feet.empty()) return;
  Point middle;
  for (const Point& foot : feet) {
    middle.x += foot.x / static_cast<double>(feet.size());
    middle.y += foot.y / static_cast<double>(feet.size());
  }
  double across = 0, along = 0;
  for (const Point& foot : feet) {
    across += (foot.x - middle.x) * (foot.y - middle.y);
    along += (foot.x - middle.x) * (foot.x - middle.x);
  }
  if (feet.size() > 2 && along > 0) slope = across / along;
  height = middle.y - slope * middle.x;
}

/// On pages with little text a line that stands on end is not said to be turned, but has an upright baseline. Its words
/// tell in which direction it reads; a single one reads like the line before.
int findUprightTurn(const VNKOCRLine& line, const std::vector<VNKOCRLine>& before) {
  const double way = line.words.back().box.top - line.words.front().box.top;
  if (way != 0) return way > 0 ? 1 : 3;
  return !before.empty() && std::lround(before.back().angle / 90) == 1 ? 1 : 3;
}

/// The program knows no bullets and takes them for all kinds of signs. They are round, and stand in the middle of small
/// letters: other signs of that size are higher up or lower down.
bool isBullet(const VNKOCRWord& word, const Rect& upright, double base, double size) {
  constexpr double kSmallest = 0.12, kLargest = 0.33, kLowest = 0.12, kHighest = 0.42;  // parts of the line's height
  constexpr double kRound = 0.75;
  if (word.text.size() != 1 || vnkIsAlnum(char32_t{word.text[0]}) || word.text[0] == u'-') return false;
  const double width = upright.width(), height = upright.height(), up = rectCentre(upright).y - base;
  return std::min(width, height) > kRound * std::max(width, height) && std::min(width, height) > kSmallest * size &&
         std::max(width, height) < kLargest * size && up > kLowest * size && up < kHighest * size;
}

/// Slanting rules are taken for letters, few and very wide ones.
bool isRule(const VNKOCRLine& line, int quarters) {
  constexpr double kWidest = 3;  // letter, in parts of the line's height
  return std::ranges::all_of(line.words, [&](const VNKOCRWord& word) {
    return turned(word.box, quarters).width() > kWidest * line.size * static_cast<double>(word.text.size());
  });
}

/// Some boxes reach over the words behind them, and others down to a rule below the line.
void trimBoxes(VNKOCRLine& line, int quarters, const Rect& upright, double height, double slope) {
  constexpr double kDeepest = 0.3, kOverlap = 0.5;  // parts of the line's height
  for (std::size_t i = 0; i < line.words.size(); ++i) {
    Rect box = turned(line.words[i].box, quarters);
    const double middle = (box.left + box.right) / 2 - upright.left;
    const double lowest = height + slope * middle - kDeepest * line.size;
    if (lowest < box.top) box.bottom = std::max(box.bottom, lowest);
    if (i + 1 < line.words.size()) {
      const double next = turned(line.words[i + 1].box, quarters).left;
      if (next > box.left && box.right > next + kOverlap * line.size) box.right = next;
    }
    line.words[i].box = turned(box, (4 - quarters) & 3);
  }
}

void readLine(const ezxml& element, double pageHeight, std::vector<VNKOCRLine>& lines) {
  VNKOCRLine line;
  Rect box;
  if (!readBox(element, pageHeight, box)) return;
  for (const auto& child : element.children) {
    VNKOCRWord word;
    if (!isOfClass(*child, "ocrx_word") || !readBox(*child, pageHeight, word.box)) continue;
    word.text = utf8toistr(textOf(*child));
    std::array<double, 1> confidence;
    if (readProperty(*child, "x_wconf", confidence)) word.confidence = confidence[0];
    if (word.text.find_first_not_of(u" \t\r\n") == istr::npos) continue;
    if (!line.words.empty() && line.words.back().text.ends_with(u':') && word.text.starts_with(u"//")) {
      VNKOCRWord& address = line.words.back();  // the program parts them there
      address.text += word.text;
      address.box = rectUnion(address.box, word.box);
      address.confidence = std::min(address.confidence, word.confidence);
    } else {
      line.words.push_back(std::move(word));
    }
  }
  if (line.words.empty()) return;
  std::array<double, 1> turn{}, size{}, below{};
  std::array<double, 2> baseline;
  readProperty(element, "textangle", turn);
  readProperty(element, "x_descenders", below);
  int quarters = static_cast<int>(std::lround(turn[0] / 90)) & 3;
  bool hasBaseline = quarters == 0 && readProperty(element, "baseline", baseline) == 2;
  if (hasBaseline && std::abs(baseline[0]) > 1) {
    quarters = findUprightTurn(line, lines);
    hasBaseline = false;
  }
  const Rect upright = turned(box, quarters);
  line.size = readProperty(element, "x_size", size) && size[0] > 0 ? size[0] : upright.height();
  double height, slope;
  if (hasBaseline) {
    height = box.bottom - baseline[1];
    slope = -baseline[0];
  } else {
    findBaseline(line, quarters, upright, below[0], height, slope);
  }
  trimBoxes(line, quarters, upright, height, slope);
  if (isRule(line, quarters)) return;
  if (isBullet(line.words[0], turned(line.words[0].box, quarters), height, line.size)) line.words[0].text = u"•";
  line.base = turned(Point{upright.left, height}, (4 - quarters) & 3);
  line.angle = quarters * 90 + radToDeg(std::atan(slope));
  lines.push_back(std::move(line));
}

void readLines(const ezxml& element, double pageHeight, std::vector<VNKOCRLine>& lines) {
  std::array<double, 4> page;
  if (isOfClass(element, "ocr_page") && readProperty(element, "bbox", page) == 4) pageHeight = page[3];
  const auto isWord = [](const auto& child) { return isOfClass(*child, "ocrx_word"); };
  if (std::any_of(element.children.begin(), element.children.end(), isWord)) {
    readLine(element, pageHeight, lines);
  } else {
    for (const auto& child : element.children) readLines(*child, pageHeight, lines);
  }
}

}  // namespace

std::vector<VNKOCRLanguage> vnkOCRLanguages() {
  std::vector<std::string> installed;
  readInstalled(installed);
  std::vector<VNKOCRLanguage> languages;
  for (const auto& [name, code] : kLanguages) {
    languages.push_back({name, code, std::find(installed.begin(), installed.end(), code) != installed.end()});
  }
  return languages;
}

std::string vnkOCRMissingPackage(const std::string& codes) {
  std::vector<std::string> installed;
  if (!readInstalled(installed)) return "tesseract-ocr";
  for (std::size_t at = 0; at <= codes.size();) {
    const std::size_t end = std::min(codes.find('+', at), codes.size());
    const std::string code = codes.substr(at, end - at);
    if (std::find(installed.begin(), installed.end(), code) == installed.end()) return "tesseract-ocr-" + code;
    at = end + 1;
  }
  return {};
}

int VNKOCR::Start(const std::string& picture, double dotsPerInch, const std::string& codes, VNKOCRLayout layout) {
  // Data for Cyrillic letters know no others, and English words stand in most such texts.
  const bool cyrillic = codes == "rus" || codes == "bul";
  const std::string known = cyrillic ? codes + "+eng" : codes;
  const char* mode = layout == VNKOCRLayout::Line ? "7" : layout == VNKOCRLayout::Lines ? "6" : "1";
  // With threads of its own each process would wait for those of the others when several run at once.
  return program_.Start({"tesseract", picture, "stdout", "-l", known, "--dpi", std::to_string(std::lround(dotsPerInch)),
                         "--psm", mode, "hocr"},
                        {"OMP_THREAD_LIMIT=1"});
}

int VNKOCR::Finish(std::vector<VNKOCRLine>& lines) {
  lines.clear();
  const std::string& complaints = program_.complaints;
  if (program_.status() != 0) {
    const std::string reason = complaints.substr(0, complaints.find('\n'));
    return vnkErrorSet(VNK_SYSTEM, "Text recognition failed: %s", reason.c_str());
  }
  const auto tree = ezxml_parse_str(program_.output);
  if (!tree->error.empty()) return vnkErrorSet(VNK_SYSTEM, "Text recognition failed: %s", tree->error.c_str());
  readLines(*tree, 0, lines);
  return 0;
}
