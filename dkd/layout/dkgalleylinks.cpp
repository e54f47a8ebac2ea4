// No object changes its place when frames are linked: only from then on text that has no room finds it elsewhere.

#include "dkd/layout/dkgalleylinks.h"

#include <algorithm>
#include <optional>

#include "dkd/document/dkpage.h"
#include "dkd/edit/dktledit.h"
#include "dkd/form/dkannotfollow.h"
#include "dkd/layout/dkautofit.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dkreflow.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/visual/dkpagecontent.h"
#include "global/vnkerror.h"

namespace {

// Joins the text of linked frames into one story and cuts a frame's text out again as a story of
// its own. Characters, lines, paragraphs, marks and galleys refer to each other by index, so
// entries that are moved, or that lose others ahead of them, have their numbers shifted to match.
// Linking, adding and unlinking end in flowOn, which sets the text anew; dkTLAppendStory and
// dkTLPutGalley leave that to their caller. A result other than 0 is an error and ends the work at
// that point.
template <class Items>
void append(Items& items, const Items& more) {
  items.insert(items.end(), more.begin(), more.end());
}

// Text without room goes into the last frame, and what is stored of the frames has changed.
int flowOn(DKTLStory& story) {
  dkTLForgetOriginals(story);
  dkTLSetChanged(story);
  return dkTLReflow(story, dkTLStoryEnd(story));
}

}  // namespace

// The sign at its end only stood for what was not known then.
static void openLastPara(DKTLStory& story, DKTLStory& next) {
  // The last character belongs to the last line and to the last paragraph, so both ends step back
  // with it.
  story.chars.pop_back();
  --story.lines.back().end;
  --story.paras.back().end;
  // The joined paragraph lives on as the first one of `next`: it takes the properties of the
  // paragraph that began it but keeps its own end, which dkTLAppendStory shifts later. With 10
  // characters here and an end of 4 there, 9 characters stay and the end becomes 13.
  DKTLPara& rest = next.paras.front();
  const std::uint32_t end = rest.end;
  rest = story.paras.back();
  rest.end = end;
  story.paras.pop_back();
  next.lines.front().flags &= static_cast<std::uint16_t>(~DKTL_LINE_FIRST);
}

int dkTLAppendStory(DKTLStory& story, DKTLStory& next, bool goesOn) {
  if (const int error = dkTLCheckEditable(story)) return error;
  if (const int error = dkTLCheckEditable(next)) return error;
  // A character holds its style in 16 bits, and the styles of `next` are numbered on behind those
  // of `story`. This is checked before anything is moved.
  if (story.styles.size() + next.styles.size() > 0xFFFF) return vnkErrorSet(VNK_LIMIT, "The text has too many styles");
  // Has to come before the counts below, because it takes a character off `story`.
  if (goesOn) openLastPara(story, next);
  const auto chars = static_cast<std::uint32_t>(story.chars.size()),
             homes = static_cast<std::uint32_t>(story.homes.size()),
             galleys = static_cast<std::uint32_t>(story.galleys.size());
  const auto styles = static_cast<std::uint16_t>(story.styles.size());
  for (DKTLChar& c : next.chars) {
    c.home += homes;
    c.style = static_cast<std::uint16_t>(c.style + styles);
  }
  for (DKTLLine& line : next.lines) {
    line.first += chars;
    line.end += chars;
    line.galley += galleys;
  }
  for (DKTLPara& para : next.paras) para.end += chars;
  for (DKTLMark& mark : next.marks) {
    mark.at += chars;
    // An end of 0 is no position and has to stay 0.
    if (mark.end > 0) mark.end += chars;
    mark.galley += galleys;
  }
  append(story.chars, next.chars);
  append(story.styles, next.styles);
  append(story.homes, next.homes);
  append(story.homePages, next.homePages);
  append(story.lines, next.lines);
  append(story.paras, next.paras);
  append(story.galleys, next.galleys);
  append(story.marks, next.marks);
  append(story.rules, next.rules);
  // The end of the joined text is that of `next`, so what is open there counts now.
  story.openBehind = next.openBehind;
  story.paraOpen = next.paraOpen;
  for (const DKTLPageSeen& seen : next.pages) dkTLNotePage(story, seen.page);
  // These two still read `next`, which is why it is emptied only after them.
  dkTLShownJoin(story, next);
  dkTLFollowAppend(story, next, chars, galleys);
  next = {};
  return 0;
}

int dkTLLinkGalleys(DKTLStory& story, DKTLStory& next) {
  if (&story == &next) return vnkErrorSet(VNK_INVALID_ARGUMENT, "This text flows on there already");
  // Text that was fitted to one box has the room of all of them: it is as it was written, and fitted anew.
  std::optional<DKTLAutofitSettings> fit;
  // Where both are fitted, the settings of `story` win, since it comes last and overwrites `fit`.
  for (DKTLStory* each : {&next, &story}) {
    if (!dkTLStoryIsFitted(*each)) continue;
    fit = dkTLStoryGetAutofitSettings(*each);
    if (const int error = dkTLStorySetAutofitSettings(*each, {})) return error;
    if (const int error = dkTLAutofit(*each)) return error;
  }
  // The paragraphs on both sides of the seam stay apart.
  if (const int error = dkTLAppendStory(story, next, false)) return error;
  if (const int error = flowOn(story)) return error;
  if (!fit) return 0;
  if (const int error = dkTLStorySetAutofitSettings(story, *fit)) return error;
  return dkTLAutofit(story);
}

void dkTLPutGalley(DKTLStory& story, DKTLGalley galley) {
  const DKTLLine& last = story.lines.back();
  // The new galley has no line yet, so the last line of the story lends its measures; the story
  // must have one. With a box top of 700 and an ascent of 9, `top` is 691.
  galley.top = galley.box.top - static_cast<double>(last.ascent);
  galley.topSize = static_cast<double>(last.size);
  story.galleys.push_back(galley);
  dkTLGalleyKeepHeight(story, static_cast<std::uint32_t>(story.galleys.size()) - 1);
  // Read from the stored entry after dkTLGalleyKeepHeight, not from the local copy.
  story.galleys.back().filled = story.galleys.back().lowest - static_cast<double>(last.descent);
  dkTLNotePage(story, galley.page);
}

int dkTLAddGalley(DKTLStory& story, DKTLGalley galley) {
  if (const int error = dkTLCheckEditable(story)) return error;
  if (const int error = dkPageCheckEditable(galley.page)) return error;
  dkTLPutGalley(story, galley);
  return flowOn(story);
}

namespace {

// A frame that leaves its story ends with a paragraph, and so does the one before it.
int endWithPara(DKTLStory& story, std::uint32_t galley) {
  // Looks backwards for the line of this galley whose follower lies in another one. The story's
  // last line is left out, as nothing follows it.
  for (std::size_t i = story.lines.size() - 1; i-- > 0;) {
    if (story.lines[i].galley != galley || story.lines[i + 1].galley == galley) continue;
    const DKTLChar& last = story.chars[story.lines[i].end - 1];
    if (last.flags & DKTL_PARA_END) return 0;
    // A blank or line break at the end is replaced by the paragraph end instead of staying ahead
    // of it: with an end of 40 the selection is 39 to 40, behind a letter it is 40 to 40.
    const std::uint32_t end = story.lines[i].end,
                        blanks = last.flags & (DKTL_GAP | DKTL_BLANK | DKTL_LINE_BREAK) ? 1 : 0;
    DKTLSelection at{&story, end - blanks, end, true};
    return dkTLInsertText(at, u"\n");
  }
  return 0;
}

void separate(DKTLStory& story, std::uint32_t galley) {
  for (DKTLLine& line : dkTLGalleyGetLines(story, galley))
    if (dkTLLineIsShared(story, line)) dkTLLineTouch(story, line);
}

}  // namespace

int dkTLUnlinkGalley(DKTLStory& story, std::uint32_t number, DKTLStory& own) {
  if (number >= story.galleys.size() || story.galleys.size() < 2)
    return vnkErrorSet(VNK_INVALID_ARGUMENT, "This text box is not linked");
  if (const int error = dkTLCheckEditable(story)) return error;
  // A frame without lines takes no characters along, so only the galley numbers behind it move
  // down by one.
  if (std::ranges::none_of(story.lines, [number](const DKTLLine& line) { return line.galley == number; })) {
    story.galleys.erase(story.galleys.begin() + number);  // it leaves no text behind
    for (DKTLLine& line : story.lines) line.galley -= line.galley > number ? 1 : 0;
    own = {};
    return flowOn(story);
  }
  // Afterwards the frame holds whole paragraphs, which can be moved as they are. For frame 0,
  // `number - 1` wraps round to a huge number, which the condition passes over.
  for (const std::uint32_t each : {number, number - 1}) {
    if (const int error = number == 0 && each != 0 ? 0 : endWithPara(story, each)) return error;
  }
  separate(story, number);
  if (const int error = dkTLShow(story)) return error;

  // The lines are looked up only now, since the inserted paragraph ends shift characters and may
  // move lines.
  const auto isOwn = [number](const DKTLLine& line) { return line.galley == number; };
  const auto begin = std::find_if(story.lines.begin(), story.lines.end(), isOwn);
  const auto end = std::find_if_not(begin, story.lines.end(), isOwn);
  // Neither story may be left without lines by the cut.
  if (begin == end || end - begin == static_cast<std::ptrdiff_t>(story.lines.size()))
    return vnkErrorSet(VNK_INVALID_ARGUMENT, "One of the text boxes has no text");
  // `last` and `endPara` lie one behind the part. Lines over characters 40 to 65 give a `count` of
  // 25.
  const std::uint32_t first = begin->first, last = std::prev(end)->end, count = last - first;
  const std::uint32_t para = dkTLParaOf(story, first), endPara = dkTLParaOf(story, last - 1) + 1;

  own = {};
  own.chars.assign(story.chars.begin() + first, story.chars.begin() + last);
  // Styles and homes are copied whole, so the numbers in the copied characters stay right without
  // a shift.
  own.styles = story.styles;
  own.homes = story.homes;
  own.homePages = story.homePages;
  own.lines.assign(begin, end);
  own.paras.assign(story.paras.begin() + para, story.paras.begin() + endPara);
  own.galleys = {story.galleys[number]};
  own.pages = story.pages;
  own.habits = story.habits;
  own.patterns = story.patterns;
  own.blanksAtEnds = story.blanksAtEnds;
  for (DKTLLine& line : own.lines) {
    line.first -= first;
    line.end -= first;
    line.galley = 0;
  }
  for (DKTLPara& each : own.paras) each.end -= first;
  // Needs the finished lines of `own`, and `story` while it still holds the part.
  own.shown = dkTLShownOfPart(story, own);

  const auto rest = story.lines.erase(begin, end);
  // Only what stood behind the part moves: with 25 characters gone, a line from 65 to 80 becomes
  // 40 to 55, one galley earlier.
  for (auto line = rest; line != story.lines.end(); ++line) {
    line->first -= count;
    line->end -= count;
    --line->galley;
  }
  story.chars.erase(story.chars.begin() + first, story.chars.begin() + last);
  const auto paras = story.paras.erase(story.paras.begin() + para, story.paras.begin() + endPara);
  for (auto each = paras; each != story.paras.end(); ++each) each->end -= count;
  story.galleys.erase(story.galleys.begin() + number);
  const auto isGone = [&](const DKTLMark& mark) { return mark.at >= first && mark.at < last; };
  for (const DKTLMark& mark : story.marks)  // the frame finds its lines under letters again
    if (isGone(mark)) std::erase_if(story.rules, [&](const DKTLRule& rule) { return rule.path == mark.path; });
  // Comes after the rules, which are found by the paths of these marks.
  std::erase_if(story.marks, isGone);
  for (DKTLMark& mark : story.marks) {
    if (mark.at < last) continue;
    mark.at -= count;
    if (mark.end > 0) mark.end -= count;
  }
  if (const int error = flowOn(own)) return error;
  return flowOn(story);
}
