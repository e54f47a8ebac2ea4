// Everything here is seen along the lines: they go from left to right and from top to bottom, however they are turned,
// and also where they are read from the right.
#include "talvek3/writers/exportframes.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "talvek3/writers/exportlines.h"

namespace {

constexpr double kTab = 3;       // blanks: wider gaps are no white between words
constexpr double kSameStop = 2;  // points

bool isAtLeft(const ParaInfo& para) {
  return para.props.align != DKTLAlign::Centre && para.props.align != DKTLAlign::Right;
}

Point turned(Point p, double degrees) {
  const double angle = degToRad(degrees), c = std::cos(angle), s = std::sin(angle);
  return {p.x * c - p.y * s, p.x * s + p.y * c};
}

}  // namespace

struct ExportFrameFinder::Line {
  double x, y, width;  ///< where its baseline begins
  const LinePlace* place = nullptr;
  double right() const { return x + width; }
};

struct ExportFrameFinder::Para {
  DItem item;
  std::vector<Line> lines = {};
  double size = 0;
  Extent extent{};  ///< where its lines have to begin and end, so that each holds what it did
  double fit = 1;   ///< see ExportFrame::fits
  ParaInfo& info() { return std::get<ParaInfo>(item.what); }
  const ParaInfo& info() const { return std::get<ParaInfo>(item.what); }
  const DKTLParaProps& props() const { return info().props; }
};

// False for what is no text.
bool ExportFrameFinder::readPara(const DItem& item, Para& para) const {
  const ParaInfo* info = std::get_if<ParaInfo>(&item.what);
  if (!info) return false;
  para.item = item;
  para.item.turn = std::round(item.turn * 10) / 10;
  para.size = exportGetSize(content_, *info);
  for (const LinePlace& place : info->lines) {
    Point start = turned(place.start, -para.item.turn);
    if (info->vertical) start.y -= kHalfAscent * para.size;
    // Nobody sees blanks at its end, but dots that lead to a place.
    const bool ends = !isAtLeft(*info) && !info->fromRight && !place.words.empty();
    const double width = ends ? std::min(place.width, place.words.back().right) : place.width;
    para.lines.push_back({info->fromRight ? -start.x : start.x, start.y, width, &place});
  }
  if (para.lines.empty()) para.lines = {{item.box.left, item.box.bottom, item.box.width()}};
  ParaInfo& own = para.info();
  own.props.leading = para.lines.size() > 1
                          ? (para.lines.front().y - para.lines.back().y) / static_cast<double>(para.lines.size() - 1)
                          : exportGetLeading(content_, own);
  findExtent(para);
  return true;
}

// How wide a blank is behind a letter.
double ExportFrameFinder::blankAt(const ParaInfo& para, std::size_t letter) const {
  std::size_t start = 0;
  for (const TextRun& run : para.runs) {
    start += run.text.size();
    if (letter < start || &run == &para.runs.back()) return widths_.GetBlank(run.style);
  }
  return 0;
}

// White between words, and where it leads.
struct ExportFrameFinder::Gap {
  std::uint32_t first, end;  ///< letters
  double from;
  DKTLTab to;
  bool wide;
  bool blank = false;  ///< behind a line to write on, before the next label
};

// Wide ones are tabs, each with a stop where the text behind it begins, or ends, if it was so.
std::vector<ExportFrameFinder::Gap> ExportFrameFinder::findGaps(const Para& para, double left) const {
  const ParaInfo& info = para.info();
  const std::vector<DKTLTab> old = info.props.tabs.value_or(std::vector<DKTLTab>());
  istr text;
  for (const TextRun& run : info.runs) text += run.text;
  std::vector<Gap> gaps;
  for (const Line& line : para.lines) {
    double behind = 0;  // where what stands behind the last gap ends
    for (std::size_t i = line.place ? line.place->words.size() : 0; i-- > 1;) {
      const WordPlace &word = line.place->words[i], &before = line.place->words[i - 1];
      if (behind == 0) behind = word.right;
      if (before.end == word.first) continue;
      const double from = line.x - left;
      Gap gap{before.end, word.first, from + before.right, {from + word.left}, false};
      gap.wide = word.left - before.right > kTab * blankAt(info, before.end - 1) ||
                 (para.lines.size() == 1 && gap.first < text.size() &&  // blanks at its end are gone
                  istrview(text).substr(gap.first, gap.end - gap.first).find(u'\t') != istr::npos);
      const auto stop = std::ranges::find_if(old, [&](const DKTLTab& tab) {
        return tab.kind == DKTLTabKind::End && std::fabs(tab.at - from - behind) < kSameStop;
      });
      if (gap.wide && stop != old.end()) gap.to = *stop;
      // "Date ______ Signature ______"
      const auto leader = std::ranges::find_if(old, [&](const DKTLTab& tab) {
        return tab.leader && tab.at > gap.from + kSameStop && tab.at < from + word.left + kSameStop;
      });
      if (gap.wide && !gap.to.leader && leader != old.end()) {
        gap.blank = from + word.left - leader->at > blankAt(info, before.end - 1) / 2;
        gap.to = {.at = gap.blank ? leader->at : gap.to.at, .leader = leader->leader};
      }
      if (gap.wide) behind = 0;
      gaps.push_back(gap);
    }
  }
  std::ranges::sort(gaps, {}, &Gap::first);
  return gaps;
}

// Where lines end as they did, a tab leads past the stops of other lines. In text that flows it stays what it is, but a
// tab in a gap that is no wider than others is a blank.
void ExportFrameFinder::fitGaps(Para& para, double left) const {
  ParaInfo& info = para.info();
  const bool flows = para.lines.size() > 1 && !info.props.keepLines;
  const std::vector<Gap> gaps = findGaps(para, left);
  std::vector<DKTLTab> stops;
  for (const Gap& gap : gaps)
    if (gap.wide && !flows) stops.push_back(gap.to);
  std::ranges::sort(stops, {}, &DKTLTab::at);
  const auto same = [](const DKTLTab& a, const DKTLTab& b) { return a.kind == b.kind && b.at - a.at < kSameStop / 2; };
  stops.erase(std::ranges::unique(stops, same).begin(), stops.end());
  const auto tabsOf = [&stops](const Gap& gap) {
    return static_cast<std::size_t>(std::ranges::count_if(stops, [&gap](const DKTLTab& stop) {
      return stop.at > gap.from + kSameStop / 2 && stop.at < gap.to.at + kSameStop / 2;
    }));
  };
  const bool leads = !info.runs.empty() && info.runs.back().text.ends_with(u'\t');  // dots fill what is left
  std::size_t at = 0;
  auto gap = gaps.begin();
  for (TextRun& run : info.runs) {
    istr text;
    for (const ichar c : run.text) {
      const std::size_t letter = at++;
      while (gap != gaps.end() && gap->end <= letter) ++gap;
      if (gap == gaps.end() || letter < gap->first || (gap->wide && flows))
        text += c;
      else if (!gap->wide)
        text += c == u'\t' ? u' ' : c;
      else if (letter == gap->first)
        text.append(tabsOf(*gap), u'\t').append(gap->blank, u' ');
    }
    run.text = std::move(text);
  }
  if (stops.empty()) return;
  if (leads && info.props.tabs && !info.props.tabs->empty()) stops.push_back(info.props.tabs->back());
  info.props.tabs = std::move(stops);
}

// Lines are wide enough for all that they held, and too narrow for the next word. Where both edges are seen, they stay
// and letters give way.
void ExportFrameFinder::findExtent(Para& para) const {
  constexpr double kWider = 0.005, kWidest = 1.2;  // of the width
  constexpr double kRounded = 0.3;                 // points
  const DKTLAlign align = para.props().align;
  Extent own{HUGE_VAL, -HUGE_VAL};
  for (const Line& line : para.lines) own = {std::min(own.left, line.x), std::max(own.right, line.right())};
  std::vector<double> indents;  // of their first words: there may be labels before them
  double width = 0;
  for (const Line& line : para.lines) {
    const double indent = isAtLeft(para.info()) ? line.x - own.left : 0;
    width = std::max(width, indent + line.width);
    indents.push_back(indent + (line.place && !line.place->words.empty() ? line.place->words[0].left : 0));
  }
  ExportLineBreaks breaks(para.info(), widths_, indents);
  para.fit = breaks.FitWords();
  const bool flows = para.lines.size() > 1 && !para.props().keepLines;
  if (flows && align == DKTLAlign::Justify) {
    para.extent = {own.left, own.left + width + kRounded};
    para.fit *= breaks.FitLetters(width);
    return;
  }
  const ExportLineBreaks::Room room = breaks.GetRoom();
  if (flows && room.most > room.least)
    width = std::min((room.least + room.most) / 2, kWidest * room.least);
  else
    width = std::max(width, room.least) * (1 + kWider) + 1;
  const Line& first = para.lines.front();
  const double middle = first.x + first.width / 2;
  para.extent = align == DKTLAlign::Right    ? Extent{own.right - width, own.right}
                : align == DKTLAlign::Centre ? Extent{middle - width / 2, middle + width / 2}
                                             : Extent{own.left, own.left + width};
}

void ExportFrameFinder::indent(Para& para, double left, double right) const {
  DKTLParaProps& props = para.info().props;
  const Line& first = para.lines.front();
  const Extent& extent = para.extent;
  const double shift = first.x - left - props.first;  // of what counted from the old frame
  const bool breaks = para.lines.size() > 1 && !props.keepLines;
  props.start = props.first = std::max(extent.left - left, 0.0);
  props.end = std::max(right - extent.right, 0.0);
  if (!isAtLeft(para.info())) {
    if (breaks) return;
    const double aside = props.align == DKTLAlign::Centre ? props.start - props.end : 0;
    props.start = props.first = std::max(aside, 0.0);
    props.end = props.align == DKTLAlign::Centre ? std::max(-aside, 0.0) : props.end;
    return;
  }
  if (!breaks) props.end = 0;
  props.first = first.x - left;
  if (para.lines.size() > 1)
    props.start = std::ranges::min_element(para.lines.begin() + 1, para.lines.end(), {}, &Line::x)->x - left;
  for (std::size_t i = 0; props.tabs && i < props.tabs->size(); ++i) (*props.tabs)[i].at += shift;
  fitGaps(para, left);
  if (!para.info().label.empty()) placeLabel(para, left);
}

// What hangs to the left of its text is a label, others are the beginning of their line.
void ExportFrameFinder::placeLabel(Para& para, double left) const {
  constexpr double kSame = 1, kBlank = 0.8;  // points; sizes
  ParaInfo& info = para.info();
  const Line& line = para.lines.front();
  if (!line.place || line.place->words.empty() || info.runs.empty()) return;
  const double text = line.x - left + line.place->words[0].left;
  if (para.lines.size() == 1) info.props.start = text;
  if (info.props.start > text - kSame) return;
  const auto style = static_cast<std::size_t>(info.runs[0].style);
  const double width = static_cast<double>(info.label.size()) * letters()[style].advance * para.size;
  const bool near = text - info.props.first - width < kBlank * para.size;
  if (!near) {
    if (!info.props.tabs) info.props.tabs.emplace();
    info.props.tabs->insert(info.props.tabs->begin(), {text, DKTLTabKind::Start});
  }
  info.runs.insert(info.runs.begin(), exportGetLabel(info, near ? u' ' : u'\t'));
  info.label.clear();
  info.props.list = DKTLList::None;
}

// Some programs know no tabs in turned boxes: there each part of a line gets a box of its own.
std::vector<DItem> ExportFrameFinder::partLine(const DItem& item) const {
  const ParaInfo* info = std::get_if<ParaInfo>(&item.what);
  if (!info || item.turn == 0 || info->lines.size() != 1 || info->fromRight || info->vertical) return {item};
  const LinePlace& line = info->lines[0];
  const std::vector<WordPlace>& words = line.words;
  std::vector<DItem> parts;
  for (std::size_t first = 0, end; first < words.size(); first = end) {
    end = first + 1;
    while (end < words.size() &&
           words[end].left - words[end - 1].right <= kTab * blankAt(*info, words[end - 1].end - 1))
      ++end;
    if (first == 0 && end == words.size()) break;
    DItem& part = parts.emplace_back(item);
    ParaInfo& text = std::get<ParaInfo>(part.what);
    text.runs = exportGetRuns(*info, words[first].first, words[end - 1].end);
    text.props.tabs.reset();
    const double before = first == 0 ? 0 : words[first].left;
    if (first > 0) {
      text.label.clear();
      text.props.list = DKTLList::None;
      part.targets.clear();
    }
    const Point along = turned({before, 0}, item.turn);
    LinePlace& place = text.lines[0];
    place.start = {line.start.x + along.x, line.start.y + along.y};
    place.width = words[end - 1].right - before;
    place.words = {words.begin() + static_cast<std::ptrdiff_t>(first),
                   words.begin() + static_cast<std::ptrdiff_t>(end)};
    for (WordPlace& word : place.words) {
      word.first -= words[first].first;
      word.end -= words[first].first;
      word.left -= before;
      word.right -= before;
    }
  }
  if (parts.empty()) return {item};
  return parts;
}

// Gives paragraphs their distances, one after the other, so that no error adds to the next. Returns the height.
double ExportFrameFinder::place(std::span<Para> paras) const {
  constexpr double kLeast = 1;  // sizes of a line that stands alone
  for (std::size_t i = 0; i < paras.size(); ++i) {
    Para& para = paras[i];
    if (para.lines.size() > 1) continue;
    double& leading = para.info().props.leading;
    if (i > 0) leading = std::min(leading, paras[i - 1].lines.back().y - para.lines[0].y);
    if (i + 1 < paras.size()) leading = std::min(leading, para.lines[0].y - paras[i + 1].lines[0].y);
    leading = std::max(leading, kLeast * para.size);
  }
  double y = 0, top = 0;
  for (std::size_t i = 0; i < paras.size(); ++i) {
    const double leading = paras[i].props().leading, begin = paras[i].lines.front().y + ascent_(leading, paras[i].size);
    if (i == 0) {
      y = top = begin;
    } else {
      double& after = paras[i - 1].info().props.spaceAfter;
      after = std::max(y - begin, 0.0);
      y -= after;
    }
    paras[i].info().props.spaceAfter = 0;
    y -= leading * static_cast<double>(paras[i].lines.size());
  }
  return top - y;
}

ExportFrame ExportFrameFinder::make(std::span<Para> paras) const {
  constexpr double kWider = 0.03, kUnbroken = 0.2;  // of the width; where no line may be broken
  ExportFrame frame;
  const Para& first = paras.front();
  frame.turn = first.item.turn;
  double left = HUGE_VAL, right = -HUGE_VAL, unbroken = 0;
  bool fromLeft = true, single = true;
  for (const Para& para : paras) {
    frame.lines += para.lines.size();
    fromLeft = fromLeft && isAtLeft(para.info());
    single = single && para.lines.size() == 1;
    const Extent& extent = para.extent;
    left = std::min(left, extent.left);
    right = std::max(right, extent.right);
    if (para.props().keepLines) unbroken = std::max(unbroken, extent.right - extent.left);
  }
  if (single) unbroken = right - left;
  const double more = std::max(kWider * (right - left), kUnbroken * unbroken);
  if (!fromLeft) left -= more;
  right += more;
  for (Para& para : paras) indent(para, left, right);
  const double height = place(paras);
  const double top = first.lines.front().y + ascent_(first.props().leading, first.size);
  if (first.info().fromRight) left = -std::exchange(right, -left);
  const Point middle = turned({(left + right) / 2, top - height / 2}, frame.turn);
  frame.box = {middle.y + height / 2, middle.x - (right - left) / 2, middle.y - height / 2,
               middle.x + (right - left) / 2};
  for (Para& para : paras) {
    frame.items.push_back(std::move(para.item));
    frame.fits.push_back(para.fit);
  }
  return frame;
}

std::vector<ExportFrame> ExportFrameFinder::Find(std::span<const DItem> page) const {
  std::vector<ExportFrame> frames;
  std::vector<DItem> parts;
  for (const DItem& item : page) std::ranges::move(partLine(item), std::back_inserter(parts));
  for (const std::span<const DItem> items : exportGroupFrames(parts)) {
    std::vector<Para> paras;
    const auto end = [&] {
      if (!paras.empty()) frames.push_back(make(paras));
      paras.clear();
    };
    for (const DItem& item : items) {
      Para para;
      if (!readPara(item, para)) continue;
      // What stands beside the text above, or turned otherwise, needs a box of its own.
      constexpr double kBelow = 0.5;  // sizes
      if (!paras.empty() &&
          (paras.back().item.turn != para.item.turn || paras.back().info().fromRight != para.info().fromRight ||
           paras.back().lines.back().y - para.lines.front().y < kBelow * para.size))
        end();
      paras.push_back(std::move(para));
    }
    end();
  }
  return frames;
}

void exportTurnByQuarters(ExportFrame& frame) {
  constexpr double kQuarter = 90;
  frame.turn = std::round(frame.turn / kQuarter) * kQuarter;
  if (std::fmod(frame.turn / kQuarter, 2) == 0) return;
  const Point middle = rectCentre(frame.box);
  const double along = frame.box.width() / 2, across = frame.box.height() / 2;
  frame.box = {middle.y + along, middle.x - across, middle.y - along, middle.x + across};
}

std::vector<std::span<const DItem>> exportGroupFrames(std::span<const DItem> page) {
  std::vector<std::span<const DItem>> frames;
  for (std::size_t first = 0; first < page.size();) {
    std::size_t end = first + 1;
    const int number = page[first].frame;  // what has none stands alone
    while (number >= 0 && end < page.size() && page[end].frame == number) ++end;
    frames.push_back(page.subspan(first, end - first));
    first = end;
  }
  return frames;
}

TextRun exportGetLabel(const ParaInfo& para, ichar behind) {
  return {para.label + behind, para.labelStyle >= 0 ? para.labelStyle : para.runs.empty() ? 0 : para.runs[0].style};
}

std::vector<TextRun> exportGetRuns(const ParaInfo& para, std::size_t first, std::size_t end) {
  std::vector<TextRun> runs;
  std::size_t at = 0;
  for (const TextRun& run : para.runs) {
    const std::size_t from = std::max(first, at), to = std::min(end, at + run.text.size());
    if (from < to) {
      runs.push_back(run);
      runs.back().text = run.text.substr(from - at, to - from);
    }
    at += run.text.size();
  }
  return runs;
}

double exportGetSize(const VNKContent& content, const ParaInfo& para) {
  constexpr double kUsual = 10;
  double size = 0;
  for (const TextRun& run : para.runs) size = std::max(size, content.styles[static_cast<std::size_t>(run.style)].size);
  return size > 0 ? size : kUsual;
}

double exportGetLeading(const VNKContent& content, const ParaInfo& para) {
  constexpr double kSingle = 1.2;  // of the size
  return para.props.leading > 0 ? para.props.leading : kSingle * exportGetSize(content, para);
}
