#include "corvan2/flow/rowbelow.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "corvan2/flow/columns/columnflow.h"
#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/rows/listbehind.h"
#include "corvan2/flow/rows/listrows.h"
#include "corvan2/flow/rows/ownrow.h"
#include "corvan2/flow/stories.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/readpage.h"
#include "corvan2/page/tree/pagetree.h"
#include "dkd/edit/dkparaformat.h"
#include "dkd/edit/dkselformat.h"
#include "dkd/edit/dktledit.h"
#include "dkd/layout/dktlplace.h"
#include "global/vnkerror.h"

namespace {

// Calls `see(story, line)` for all lines on the page that are turned as people read it.
template <typename See>
void forEachLine(DKPage* page, const See& see) {
  std::vector<DKTLStory*> stories;
  if (vnkPageBeginEdit(page, stories)) return vnkErrorClear();
  const DKMatrix turn = vnkPageGetReadingTurn(page);
  for (DKTLStory* story : stories)
    for (const DKTLLine& line : story->lines)
      if (const DKTLGalley& galley = story->galleys[line.galley];
          galley.page == page && !galley.running && vnkIsTurnedAlike(galley.turn, turn))
        see(*story, line);
}

// Behind the line of a text; no story where its paragraph goes on below.
DKTLSelection findEndOf(DKPage* page, const VNKRowPlace& place) {
  DKTLSelection end;
  forEachLine(page, [&](DKTLStory& story, const DKTLLine& line) {
    const auto size = static_cast<double>(line.size);
    const bool here = vnkIsInRow(line.y, place.base, size) && line.x < place.right && line.x > place.left - size;
    const std::uint32_t para = dkTLParaOf(story, line.first), sign = story.paras[para].end - 1;
    if (here && sign >= line.first && sign <= line.end) end = {&story, sign, sign};
  });
  return end;
}

// From one row to the next, without the lines that go on below the first one: the row above may have some, or another
// list begin there.
double findPitch(DKPage* page, const VNKOwnRow& row) {
  std::vector<double> firsts, texts;  // baselines of two columns
  forEachLine(page, [&](const DKTLStory&, const DKTLLine& line) {
    if (line.width > 0 && vnkIsNear(line.x, row.places[0].left)) firsts.push_back(line.y);
    if (line.width > 0 && vnkIsNear(line.x, row.places[1].left)) texts.push_back(line.y);
  });
  double pitch = row.pitch;
  for (const double base : firsts) {
    const auto isBeside = [base](double text) { return vnkIsSamePlace(text, base); };
    if (std::ranges::none_of(texts, isBeside)) continue;
    for (const double text : texts)
      if (text > base + row.size) pitch = std::min(pitch, text - base);
  }
  return pitch;
}

// From its first baseline to that of a new row below it. Its texts and those around it may have several lines.
double findLower(DKPage* page, const VNKOwnRow& row) {
  const auto findPlace = [&row](const DKTLLine& line) {
    return std::find_if(row.places.begin() + 1, row.places.end(),
                        [&line](const VNKRowPlace& place) { return vnkIsSamePlace(line.x, place.left); });
  };
  double foot = row.base, apart = row.pitch;
  forEachLine(page, [&](const DKTLStory& story, const DKTLLine& line) {
    const auto place = findPlace(line);
    if (place == row.places.end() || !vnkIsSamePlace(line.y, place->base)) return;
    const DKTLLine& last = story.lines[dkTLLineOf(story, {story.paras[dkTLParaOf(story, line.first)].end - 1})];
    if (last.galley == line.galley) foot = std::min(foot, static_cast<double>(last.y));
  });
  if (foot == row.base) return findPitch(page, row);
  forEachLine(page, [&](const DKTLStory&, const DKTLLine& line) {
    if (findPlace(line) == row.places.end()) return;
    if (line.y > row.base + kVNKSamePlace) apart = std::min(apart, line.y - row.base);
    if (line.y < foot - kVNKSamePlace) apart = std::min(apart, foot - line.y);
  });
  return row.base - foot + apart;
}

// What is said of the first text of a row, in other letters right below it.
struct Note {
  DKTLSelection end;
  double base = 0, first = 0;  // of its last line and the first one
};
Note findNote(DKPage* page, const VNKOwnRow& row) {
  constexpr double kNear = 1.6, kSmaller = 0.95;  // ems; of the name
  const VNKRowPlace& name = row.places.front();
  const auto fontOf = [](const DKTLStory& story, const DKTLLine& line) {
    return story.styles[story.chars[line.first].style].font;
  };
  const DKFont* font = nullptr;  // of the name
  forEachLine(page, [&](const DKTLStory& story, const DKTLLine& line) {
    if (vnkIsNear(line.x, name.left) && vnkIsNear(line.y, name.base)) font = fontOf(story, line);
  });
  std::vector<VNKRowPlace> lines;  // from top to bottom
  forEachLine(page, [&](const DKTLStory& story, const DKTLLine& line) {
    const bool other = static_cast<double>(line.size) < kSmaller * row.size || (font && fontOf(story, line) != font);
    if (other && line.width > 0 && vnkIsNear(line.x, name.left) && line.y < name.base - 1 &&
        line.y > name.base - row.pitch + 1)
      lines.push_back({line.x, line.x + line.width, line.y});
  });
  std::ranges::sort(lines, std::ranges::greater(), &VNKRowPlace::base);
  Note note{{}, name.base};
  for (const VNKRowPlace& line : lines) {
    if (note.base - line.base > kNear * row.size) break;
    note = {findEndOf(page, line), line.base, note.end.story ? note.first : line.base};
  }
  return note;
}

// What is said below the first line of a numbered item, up to the next number. `pitch`: from its last line to that.
struct Rest {
  DKTLSelection end;
  double pitch = HUGE_VAL;
};
Rest findRestOfItem(DKPage* page, const VNKOwnRow& row) {
  constexpr double kNear = 1.6;  // ems
  const double number = row.places[0].left, text = row.places[1].left;
  std::vector<VNKRowPlace> lines;  // from top to bottom
  forEachLine(page, [&](DKTLStory&, const DKTLLine& line) {
    if (line.width > 0 && (vnkIsNear(line.x, number) || vnkIsNear(line.x, text)))
      lines.push_back({line.x, line.x + line.width, line.y});
  });
  std::ranges::sort(lines, std::ranges::greater(), &VNKRowPlace::base);
  Rest rest;
  double last = row.base;
  bool own = true;
  for (std::size_t i = 1; i < lines.size(); ++i) {
    const VNKRowPlace& line = lines[i];
    const double way = lines[i - 1].base - line.base;
    const bool counts = vnkIsNear(line.left, number);
    const bool inList = line.base > row.list.bottom - 1 && line.base < row.list.top;  // other text may begin there, too
    if (counts && inList && way > row.size) rest.pitch = std::min(rest.pitch, way);
    if (line.base > row.base - 1) continue;
    own = own && !counts && last - line.base < kNear * row.size;
    if (own) rest.end = findEndOf(page, line), last = line.base;
  }
  if (rest.pitch == HUGE_VAL) rest.pitch = row.pitch;
  return rest;
}

// Prices, or the years of a job.
bool isPriced(const VNKOwnRow& row) {
  return row.rows > 1 && !row.ruled && row.places.size() == 2 &&
         (row.places.back().number || row.places.back().align == DKTLAlign::Right);
}

// An event or a job behind its time: what is said of it stands below its name.
bool isTimed(const VNKOwnRow& row) {
  return row.rows > 1 && !row.ruled && row.places.size() == 2 && row.places.front().number && !row.places.back().number;
}

// Where the next row has one, this row lacks it: how far below its name that begins, and its letters.
std::optional<std::pair<double, DKTLStyle>> findLackingNote(DKPage* page, const VNKOwnRow& row) {
  if (!isPriced(row) || findNote(page, row).end.story) return {};
  for (const double way : {row.pitch, -row.pitch}) {
    const std::optional<VNKOwnRow> next =
        vnkPageFindOwnRow(*vnkPageRead(page), {row.places.front().left + 1, row.base + way + 1});
    if (!next || !isPriced(*next) || !vnkIsNear(next->base, row.base + way)) continue;
    const Note note = findNote(page, *next);
    if (!note.end.story) continue;
    const DKTLStory& story = *note.end.story;
    const std::uint32_t first = dkTLParaStart(story, dkTLParaOf(story, note.end.last));
    return std::pair(next->base - note.first, story.styles[story.chars[first].style]);
  }
  return {};
}

int beginLine(const VNKListPlace& place, DKTLSelection& caret) {
  caret = place.at;
  const bool item = vnkIsLoneItem(*caret.story);
  std::optional<VNKOpenItems> items;
  const int error = vnkChangeStory(*caret.story, [&](DKTLStory& text) {
    if (item) vnkTakeLoneItem(text), items.emplace(text);
    return place.BeginLine(caret);
  });
  std::vector<DKTLDamage> damage;
  if (!error && items) items->CountOn(*caret.story, damage, vnkChangeStory);
  return error;
}

// Below the rest of an item, which is another text.
int beginItemBelow(const VNKListPlace& place, const DKTLSelection& first, DKTLSelection& caret) {
  const DKTLStyle letters = first.story->styles[first.story->chars[first.last - 1].style];
  std::optional<VNKOpenItems> items;
  const auto take = [&items](DKTLStory& text) {
    vnkTakeLoneItem(text);
    items.emplace(text);
    return 0;
  };
  if (const int error = vnkChangeStory(*first.story, take)) return error;
  caret = place.at;
  const int error = vnkChangeStory(*caret.story, [&](DKTLStory&) {
    const int failed = place.BeginLine(caret);
    return failed ? failed : items->BeginNext(caret, letters);
  });
  std::vector<DKTLDamage> damage;
  if (!error) items->CountOn(*caret.story, damage, vnkChangeStory);
  return error;
}

}  // namespace

DKTLSelection vnkFindEndOfFirst(DKPage* page, const VNKOwnRow& row) {
  return findEndOf(page, row.places.front());
}

std::optional<VNKListPlace> vnkFindLineBelow(DKPage* page, const VNKRowPlace& place, double base) {
  const DKTLSelection end = findEndOf(page, place);
  return end.story ? std::optional(VNKListPlace{end, true, 0, base}) : std::nullopt;
}

std::optional<VNKOwnRow> vnkFindRowWithNote(DKPage* page, Point at) {
  constexpr double kFar = 6;  // ems from the last line of a note to its name
  const auto findRow = [&](Point name) -> std::optional<VNKOwnRow> {
    std::optional<VNKOwnRow> row = vnkPageFindOwnRow(*vnkPageRead(page), name);
    return row && isPriced(*row) && findNote(page, *row).end.story ? row : std::nullopt;
  };
  if (std::optional<VNKOwnRow> row = findRow(at)) return row;
  std::optional<Rect> own;
  std::vector<std::pair<Point, double>> names;  // with their sizes
  forEachLine(page, [&](DKTLStory&, const DKTLLine& line) {
    if (const Rect box = dkTLLineGetBox(line); rectHasPoint(box, at)) own = box;
    names.push_back({{line.x, line.y}, line.size});
  });
  if (!own) return {};
  const auto isName = [&](const std::pair<Point, double>& line) {
    const double up = line.first.y - at.y;
    return vnkIsNear(line.first.x, own->left) && up > 0 && up < kFar * line.second;
  };
  std::erase_if(names, [&](const auto& line) { return !isName(line); });
  std::ranges::sort(names, {}, [](const auto& line) { return line.first.y; });
  // Of a table with times: else it has one of its own.
  const bool alone = vnkPageFindCell(*vnkPageRead(page), 0, at).grid >= 0 && !vnkPageFindOwnRow(*vnkPageRead(page), at);
  for (const auto& [name, size] : names) {
    const Point place{name.x + 1, name.y + 1};
    if (std::optional<VNKOwnRow> row = findRow(place); row && vnkIsSamePlace(row->base, name.y))
      return findNote(page, *row).base < at.y ? row : std::nullopt;
    std::optional<VNKOwnRow> row = alone ? vnkPageFindOwnRow(*vnkPageRead(page), place) : std::nullopt;
    if (row && isTimed(*row) && vnkIsSamePlace(row->base, name.y) && vnkIsNear(row->places.back().left, name.x))
      return row;
  }
  return {};
}

int vnkBeginRowBelow(DKPage* page, const VNKOwnRow& row, DKTLSelection& caret, bool counted) {
  const DKTLSelection first = counted ? findEndOf(page, row.places[1]) : vnkFindEndOfFirst(page, row);
  if (!first.story) return vnkErrorSet(VNK_NOT_IN_SCOPE, "This list takes no more rows");
  if (counted) {
    const Rest rest = findRestOfItem(page, row);
    return beginLine(rest.end.story ? VNKListPlace{rest.end, true, rest.pitch} : VNKListPlace{first, true, row.pitch},
                     caret);
  }
  if (row.places.size() > 2 && row.places.front().number && vnkIsLoneItem(*first.story))
    if (const Rest rest = findRestOfItem(page, row); rest.end.story && rest.end.story != first.story)
      return beginItemBelow({rest.end, true, rest.pitch}, first, caret);
  VNKListPlace place{first, true, findLower(page, row)};
  if (const Note note = findNote(page, row); note.end.story) {
    const std::uint32_t name = dkTLParaStart(*first.story, dkTLParaOf(*first.story, first.last));
    place.at = note.end;
    place.lower = row.pitch - (row.places.front().base - note.base);
    place.entry = VNKListEntry{first.story->styles[first.story->chars[name].style], row.places.front().right};
  }
  return beginLine(place, caret);
}

int vnkBeginRowInLine(DKPage* page, const VNKOwnRow& row, std::uint32_t title, DKTLSelection& words) {
  const double pitch = findPitch(page, row);
  return vnkChangeStory(*words.story, [&](DKTLStory& story) {
    const DKTLLine& first = story.lines[dkTLLineOf(story, {dkTLParaStart(story, title)})];
    std::uint32_t letter = first.end - 1;  // the first ones may stand out
    while (letter > first.first && story.chars[letter].flags & (DKTL_PARA_END | DKTL_BLANK | DKTL_GAP)) --letter;
    const std::uint16_t style = story.chars[letter].style;
    if (const int error = dkTLSelectionDelete(words)) return error;
    story.chars[words.last].style = style;
    story.paras[dkTLParaOf(story, words.last)].before.letters = 0;  // else what is below would take its place
    const auto baseOf = [&story](std::uint32_t at) { return story.lines[dkTLLineOf(story, {at})].y; };
    DKTLSelection above{&story, words.last - 1, words.last - 1};
    const double after = dkTLSelectGetParaFormat(above).spaceAfter.value_or(0),
                 more = pitch - (baseOf(above.last) - baseOf(words.last));
    return dkTLSelectSetParaFormat(above, {.spaceAfter = std::max(after + more, 0.0)});
  });
}

bool vnkLacksNote(DKPage* page, const VNKOwnRow& row) {
  return findLackingNote(page, row).has_value();
}

int vnkBeginNoteBelow(DKPage* page, const VNKOwnRow& row, DKTLSelection& caret) {
  const auto note = findLackingNote(page, row);
  const DKTLSelection first = vnkFindEndOfFirst(page, row);
  if (!note || !first.story) return vnkErrorSet(VNK_NOT_IN_SCOPE, "This list takes no more rows");
  return beginLine({first, true, note->first, {}, VNKListEntry{note->second, row.places.back().right}}, caret);
}

std::optional<DKTLFormat> vnkGetFormatAt(DKPage* page, const VNKRowPlace& place) {
  std::optional<DKTLFormat> format;
  double nearest = HUGE_VAL;  // numbers may stand a little higher than the words behind them
  forEachLine(page, [&](DKTLStory& story, const DKTLLine& line) {
    const double off = std::fabs(line.y - place.base);
    if (!vnkIsInRow(line.y, place.base, line.size) || off > nearest || line.x >= place.right ||
        line.x + line.width <= place.left)
      return;
    nearest = off;
    double words = line.x;  // behind the signs before them, which have looks of their own
    for (std::uint32_t sign = line.first; sign < line.end && story.chars[sign].flags & DKTL_LABEL; ++sign)
      words += dkTLCharGetWidth(story, line, sign);
    const std::uint32_t others = DKTL_GAP | DKTL_BLANK | (place.right > words ? DKTL_LABEL : 0);
    std::uint32_t at = line.first;
    for (double x = line.x; at + 1 < line.end; ++at) {
      const double width = dkTLCharGetWidth(story, line, at);
      if (!(story.chars[at].flags & others) && x + width / 2 > place.left) break;
      x += width;
    }
    format = dkTLSelectGetFormat({&story, at, at + 1});
    std::uint32_t last = line.end - 1;
    while (last > at && story.chars[last].flags & (DKTL_PARA_END | DKTL_BLANK | DKTL_GAP)) --last;
    const DKTLFormat end = dkTLSelectGetFormat({&story, last, last + 1});
    if (format->bold == true && end.bold == false) format = end;                // only its first words stand out
    if (format->script.value_or(0) != 0) format->script = 0, format->rise = 0;  // nothing stands beside it
  });
  return format;
}

DKTLSelection vnkFindBegunRow(DKPage* page, const Rect& cell, double base) {
  DKTLSelection begun;
  forEachLine(page, [&](DKTLStory& story, const DKTLLine& line) {
    std::uint32_t at = line.first;  // behind the bullet that the line may have got by itself
    while (at < line.end && story.chars[at].flags & DKTL_LABEL) ++at;
    const bool empty = at == line.end || story.chars[at].flags & DKTL_PARA_END;
    if (empty && vnkIsSamePlace(line.y, base) && line.x > cell.left - 1 && line.x < cell.right + 1)
      begun = {&story, at, at};
  });
  return begun;
}
