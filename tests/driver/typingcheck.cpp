// Types into every paragraph of PDF files and looks what that does to their pages. One line for each check and file:
//
//   typed    a letter typed: pixels outside of its frame stay as they are
//   deleted  and deleted again: the whole page looks as before
//   bold     a word bold, or not any more: the same
//   bold off and back again: the whole page looks as before
//   sized, size back: the same with its size
//   followed words typed: links and highlights lie on the words that they lay on
//   undone   all edits undone: the page's content is the file's, byte for byte
//   reread   words typed, saved and opened again: the same frames, paragraphs and lines
//   again    a sentence typed, saved, opened again and deleted: on this page and the next ones all letters and lines
//            stand where they stood, to a tenth of a point
//   room     many words typed: what is seen of them covers no other text and stays on the page; left out are texts that
//            covered others or lay beyond the page before, and words that are wider than their frame, which stick out
//   emptied  and deleted again: the whole page looks as before
//   full     many words typed, saved and opened again: the same frames, paragraphs and lines, hidden ones too
//
// `hidden` is how many lines the pages had no room for.
//
// usage: typingcheck [--pages N|FIRST-LAST] [--verbose] [--pictures FOLDER] [--again] FILE ...
//
// With --again only that is looked at. The folder gets pictures of each page that doesn't look as before or has covered
// text: as it was and as it is, by the number of the fault.
#include <unistd.h>
#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <functional>
#include <iterator>
#include <map>
#include <string>

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/stories.h"
#include "dkd/document/dkdocstates.h"
#include "dkd/edit/dkselformat.h"
#include "dkd/edit/dktledit.h"
#include "dkd/form/dkannotfollow.h"
#include "dkd/layout/dkreflow.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dksave.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpathgeom.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvisquery.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"
#include "rip/rip.h"
#include "tests/driver/findwords.h"
#include "tests/driver/writepicture.h"

namespace {

constexpr int kShade = 24;        // a pixel differs when a colour of it does by more
constexpr double kNearFrame = 3;  // points around a frame that letters may reach
constexpr double kWider = 0.1;    // points that a word has to stick out of its frame

struct Count {
  int good = 0, all = 0;
  void Add(bool right) {
    good += right;
    ++all;
  }
};

bool verbose = false, onlyAgain = false;
std::string pictures;

std::unique_ptr<RipSurface> draw(DKPage* page) {
  std::unique_ptr<RipSurface> surface;
  RipParams params;
  params.page = page;
  params.annotations = false;
  ripRender(params, surface);
  return surface;
}

// How many pixels differ, but for those within a box.
int differences(RipSurface* a, RipSurface* b, const RipBox& without) {
  if (!a || !b || a->box().width() != b->box().width() || a->box().height() != b->box().height()) return 1;
  int count = 0;
  for (int y = 0; y < a->box().height(); ++y) {
    const std::uint8_t *left = a->at(0, y), *right = b->at(0, y);
    for (int x = 0; x < a->box().width(); ++x, left += 4, right += 4) {
      if (y >= without.top && y < without.bottom && x >= without.left && x < without.right) continue;
      for (int i = 0; i < 3; ++i) {
        if (std::abs(left[i] - right[i]) <= kShade) continue;
        ++count;
        break;
      }
    }
  }
  return count;
}

void keepPictures(const RipSurface* before, const RipSurface* now) {
  static int faults = 0;
  if (pictures.empty() || !before || !now) return;
  const std::string name = pictures + "/" + std::to_string(++faults);
  writePicture(*before, name + "-before.ppm");
  writePicture(*now, name + "-after.ppm");
}

// How many pixels of a page that should look as before don't.
int changes(RipSurface* before, DKPage* page) {
  const std::unique_ptr<RipSurface> now = draw(page);
  const int count = differences(before, now.get(), {});
  if (count > 0) keepPictures(before, now.get());
  return count;
}

RipBox pixelsOf(const Rect& area, const DKPage* page) {
  const Rect shown = dkRectTransform(area, dkPageGetMatrix(page));
  const double height = dkPageGetShownHeight(page);
  return {static_cast<int>(std::floor(shown.left)), static_cast<int>(std::floor(height - shown.top)),
          static_cast<int>(std::ceil(shown.right)), static_cast<int>(std::ceil(height - shown.bottom))};
}

// The pixels of a story's frames and letters.
RipBox boxOf(const DKTLStory& story, DKPage* page) {
  Rect all;
  bool any = false;
  const auto add = [&](const DKTLGalley& galley, const Rect& rect) {
    if (galley.page != page) return;
    const Rect box = rectFromQuad(dkQuadTransform(quadFromRect(rect), galley.turn));
    all = any ? rectUnion(all, box) : box;
    any = true;
  };
  for (const DKTLGalley& galley : story.galleys) add(galley, galley.box);
  for (const DKTLLine& line : story.lines)
    add(story.galleys[line.galley], {line.y + line.ascent, line.x, line.y + line.descent, line.x + line.width});
  // Letters of some fonts are larger than these say.
  for (const DKText* text : dkTLGetTexts(story)) {
    if (!any || !dkVisHasAncestor(text, dkPageGetContent(page)->root)) continue;
    all = rectUnion(all, text->bbox);
    Rect ink;
    if (dkTextGetInk(text, ink)) all = rectUnion(all, ink);
  }
  rectGrow(all, kNearFrame, kNearFrame);
  return pixelsOf(all, page);
}

RipBox unite(const RipBox& a, const RipBox& b) {
  return {std::min(a.left, b.left), std::min(a.top, b.top), std::max(a.right, b.right), std::max(a.bottom, b.bottom)};
}

// Something that is seen on a page.
struct Seen {
  std::string what;  ///< a letter, as it reads; empty for anything else
  Rect box;          ///< of a letter only its place
};

// Lines under words may be strokes or bars, which look the same.
Rect boxOf(const DKVisual* visual) {
  Point from, to;
  if (visual->kind != DKVisualKind::Path) return visual->bbox;
  const auto* path = static_cast<const DKPathObject*>(visual);
  if (!path->stroke) return dkPathGetBounds(path->path);
  if (path->fill || !dkPathGetLine(path->path, from, to) || from.y != to.y) return visual->bbox;
  const double half = dkVisGetLineWidth(path) / 2;
  return {from.y + half, std::min(from.x, to.x), from.y - half, std::max(from.x, to.x)};
}

std::vector<Seen> seenOn(DKPage* page) {
  std::vector<Seen> seen;
  const DKGroup* root = dkPageGetContent(page)->root;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    if (each->excluded || each->kind == DKVisualKind::Group || each->kind == DKVisualKind::Mark) continue;
    if (each->kind != DKVisualKind::Text) {
      seen.push_back({{}, boxOf(each)});
      continue;
    }
    const auto* text = static_cast<const DKText*>(each);
    dkTextForEachChar(text, [&](const DKPlacedChar& c) {
      const istr read = dkTextOfCode(text->font, c.code, c.length);
      const Point place = dkPointTransform(c.pen, c.matrix);
      const bool blank = std::ranges::all_of(read, [](ichar c) { return vnkIsSpace(c); });
      if (text->mode != 3 && (!blank || read.empty()))
        seen.push_back({istrtoUTF8(read), {place.y, place.x, place.y, place.x}});
    });
  }
  return seen;
}

// What stands elsewhere now, or is gone.
std::vector<Seen> findMoved(const std::vector<Seen>& before, const std::vector<Seen>& now) {
  constexpr double kSame = 0.1;  // points
  std::multimap<long, const Seen*> byHeight;
  for (const Seen& each : now) byHeight.emplace(std::lround(each.box.bottom), &each);
  const auto isThere = [&](const Seen& each) {
    const long height = std::lround(each.box.bottom);
    return std::any_of(byHeight.lower_bound(height - 1), byHeight.upper_bound(height + 1), [&](const auto& other) {
      const Rect &a = each.box, &b = other.second->box;
      return each.what == other.second->what && std::fabs(a.left - b.left) < kSame &&
             std::fabs(a.right - b.right) < kSame && std::fabs(a.top - b.top) < kSame &&
             std::fabs(a.bottom - b.bottom) < kSame;
    });
  };
  std::vector<Seen> moved;
  std::ranges::copy_if(before, std::back_inserter(moved), std::not_fn(isThere));
  return moved;
}

std::string describe(const std::vector<Seen>& things) {
  constexpr std::size_t kMost = 40;
  char place[60];
  std::snprintf(place, sizeof place, "%zu from %.1f,%.1f on: ", things.size(), things[0].box.left,
                things[0].box.bottom);
  std::string text = place;
  for (std::size_t i = 0; i < std::min(things.size(), kMost); ++i)
    text += things[i].what.empty() ? "#" : things[i].what;
  return text;
}

// In the middle of a paragraph, behind a word's first letter if there is one.
std::uint32_t middleOf(const DKTLStory& story, std::size_t para) {
  const std::uint32_t first = para ? story.paras[para - 1].end : 0, end = story.paras[para].end;
  return dkTLStepRight(story, dkTLWordLeft(story, first + (end - first) / 2));
}

// As files keep it.
double rounded(double value) {
  return std::round(value * 1000) / 1000 + 0.0;  // no -0
}

// Frames with their edges, paragraphs with their properties, and each line as it is read: all that has to be the same
// when the file is opened again. Only what stands on the page: how many others a story was followed over may differ.
std::vector<std::string> describe(const DKPage* page, const std::vector<DKTLStory*>& stories) {
  std::vector<std::string> all;
  for (const DKTLStory* story : stories) {
    std::string text;
    const auto begin = std::find_if(story->lines.begin(), story->lines.end(),
                                    [&](const DKTLLine& line) { return story->galleys[line.galley].page == page; });
    const std::uint32_t firstPara = begin == story->lines.end() ? 0 : dkTLParaOf(*story, begin->first);
    for (const DKTLLine& line : story->lines) {
      const DKTLGalley& galley = story->galleys[line.galley];
      if (galley.page != page) continue;
      const DKTLPara& para = story->paras[dkTLParaOf(*story, line.first)];
      char place[120];
      std::snprintf(place, sizeof place, "frame %d %.0f-%.0f para %u align %d indents %.0f %.0f: ",
                    static_cast<int>(line.galley - begin->galley), rounded(galley.box.left), rounded(galley.box.right),
                    dkTLParaOf(*story, line.first) - firstPara, static_cast<int>(para.props.align), para.props.first,
                    para.props.start);
      text += place + istrtoUTF8(dkTLGetStr(*story, line.first, line.end));
      if (text.back() != '\n') text += story->chars[line.end - 1].flags & DKTL_SOFT_HYPHEN ? "-\n" : "\\\n";
    }
    all.push_back(std::move(text));
  }
  std::sort(all.begin(), all.end());
  return all;
}

std::vector<DKTLStory*> storiesOf(DKPage* page) {
  std::vector<DKTLStory*> stories;
  if (vnkPageBeginEdit(page, stories)) vnkErrorClear();
  return stories;
}

constexpr char16_t kTyped[] = u"some typed words ";

// What stands under the annotations of a story, as the page shows it now.
std::vector<std::string> underOf(DKTLStory& story) {
  std::vector<std::string> under;
  story.followers = nullptr;
  for (const DKTLUnder& each : dkTLGetUnder(story)) {
    if (dkDictGetName(each.annot, DKN.Subtype) == DKN.Text) continue;  // it stands beside its word, and now near others
    istr text = each.text;
    for (const istr& blank : {istr(kTyped), istr(u" "), istr(u"\n"), istr(u"\u2028")}) {
      for (std::size_t at; (at = text.find(blank)) != istr::npos;) text.erase(at, blank.size());
    }
    under.push_back(istrtoUTF8(text));
  }
  std::sort(under.begin(), under.end());
  return under;
}

class Checker {
 public:
  std::map<std::string, Count> counts;
  int refused = 0;
  int hidden = 0;                   ///< lines that found no room
  int coveredBefore = 0, wide = 0;  ///< what `room` leaves out: texts, and words

  void File(const std::string& path, int first, int end) {
    std::unique_ptr<DKDoc> doc;
    if (dkDocOpen(path, {}, doc)) return vnkErrorClear();
    path_ = path;
    for (int i = first; i < std::min(end, dkDocGetPageCount(doc.get())); ++i) {
      page_ = i;
      if (!again(doc)) return;
    }
    if (onlyAgain) return;
    for (int i = first; i < std::min(end, dkDocGetPageCount(doc.get())); ++i) {
      page_ = i;
      if (!undo(doc)) return;
    }
    for (int i = first; i < std::min(end, dkDocGetPageCount(doc.get())); ++i) {
      page_ = i;
      if (!room(doc)) return;
    }
    for (int i = first; i < std::min(end, dkDocGetPageCount(doc.get())); ++i) {
      page_ = i;
      letters(dkDocGetPage(doc.get(), i));
      formats(dkDocGetPage(doc.get(), i));
      dkPageRelease(doc.get(), i);
    }
  }

 private:
  void tell(const char* what, const DKTLStory* story, std::size_t para, int pixels) const {
    if (!verbose) return;
    std::string text;
    if (story) {
      const std::uint32_t first = para ? story->paras[para - 1].end : 0;
      text = istrtoUTF8(dkTLGetStr(*story, first, std::min(story->paras[para].end, first + 50)));
      std::replace(text.begin(), text.end(), '\n', ' ');
    }
    std::printf("  %s: %s page %d: %d \"%s\"\n", path_.c_str(), what, page_ + 1, pixels, text.c_str());
    std::fflush(stdout);
  }

  // An edit in each paragraph, and its opposite. Each gets a place in the middle of the paragraph.
  using Change = std::function<int(DKTLSelection&)>;
  static int change(DKTLSelection& caret, const Change& edit, std::vector<DKTLDamage>* damage = nullptr) {
    return vnkChangeStory(
        *caret.story, [&](DKTLStory&) { return edit(caret); }, damage);
  }
  void eachPara(DKPage* page, const char* done, const Change& edit, const char* undone, const Change& opposite) {
    std::vector<DKTLStory*> stories;
    if (!dkPageIsEditable(page) || vnkPageBeginEdit(page, stories)) return vnkErrorClear();
    const std::unique_ptr<RipSurface> before = draw(page);
    for (std::size_t i = 0; i < stories.size(); ++i) {
      for (std::size_t para = 0; i < storiesOf(page).size() && para < storiesOf(page)[i]->paras.size(); ++para) {
        DKTLStory& story = *storiesOf(page)[i];
        const std::uint32_t at = middleOf(story, para);
        DKTLSelection caret{&story, at, at, false};
        RipBox frame = boxOf(story, page);
        std::vector<DKTLDamage> damage;
        if (change(caret, edit, &damage)) {
          tell(vnkErrorMessage().c_str(), &story, para, 0);
          vnkErrorClear();
          ++refused;
          continue;
        }
        const std::unique_ptr<RipSurface> edited = draw(page);
        for (const DKTLDamage& each : damage)  // what stands below may have made room
          if (each.page == page) frame = unite(frame, pixelsOf(each.area, page));
        const int outside = differences(before.get(), edited.get(), unite(frame, boxOf(story, page)));
        counts[done].Add(outside == 0);
        if (outside) tell(done, &story, para, outside);
        const bool failed = change(caret, opposite);
        const int left = changes(before.get(), page);
        counts[undone].Add(!failed && left == 0);
        if (failed || left) tell(undone, &story, para, left);
        if (left) return;  // all that follows would differ too
      }
    }
  }

  void letters(DKPage* page) {
    eachPara(
        page, "typed", [](DKTLSelection& at) { return dkTLInsertText(at, u"n"); }, "deleted",
        [](DKTLSelection& at) { return dkTLDeleteChar(at, true); });
  }

  // A word gets another look, and then the one back that it had.
  void formats(DKPage* page) {
    DKTLFormat had, wanted;
    const auto back = [&](DKTLSelection& range) { return dkTLSelectSetFormat(range, had); };
    const auto bold = [&](DKTLSelection& range) {
      dkTLSelectWord(range);
      had = wanted = {};
      had.bold = dkTLSelectGetFormat(range).bold;
      if (had.bold) wanted.bold = !*had.bold;  // a word may be both
      return dkTLSelectSetFormat(range, wanted);
    };
    const auto size = [&](DKTLSelection& range) {
      dkTLSelectWord(range);
      had = wanted = {};
      had.size = dkTLSelectGetFormat(range).size;
      if (had.size) wanted.size = *had.size * 1.5;
      return dkTLSelectSetFormat(range, wanted);
    };
    eachPara(page, "bold", bold, "bold off", back);
    eachPara(page, "sized", size, "size back", back);
  }

  // Words into the longest paragraph of each story, then Undo, or saved and read again.
  bool undo(std::unique_ptr<DKDoc>& doc) {
    DKPage* page = dkDocGetPage(doc.get(), page_);
    std::string program, now;
    dkPageGetProgram(page, program);
    DKDocStates states(doc.get());
    if (states.Add(doc.get())) return vnkErrorClear(), false;
    if (!dkPageIsEditable(page)) return true;
    for (std::size_t i = 0; i < storiesOf(page).size(); ++i) {
      DKTLStory* story = storiesOf(page)[i];  // those whose lines went on are made anew
      std::size_t longest = 0;
      const auto length = [&](std::size_t para) {
        return story->paras[para].end - (para ? story->paras[para - 1].end : 0);
      };
      for (std::size_t para = 1; para < story->paras.size(); ++para)
        longest = length(para) > length(longest) ? para : longest;
      const std::uint32_t at = dkTLWordLeft(*story, middleOf(*story, longest));
      DKTLSelection caret{story, at, at, false};
      const std::vector<std::string> under = underOf(*story);
      if (change(caret, [](DKTLSelection& at) { return dkTLInsertText(at, kTyped); })) vnkErrorClear();
      // What has no room is hidden with its words.
      const bool hasRoom = std::none_of(story->galleys.begin(), story->galleys.end(),
                                        [](const DKTLGalley& galley) { return galley.overset; });
      if (!under.empty() && hasRoom) follow(under, underOf(*story));
    }
    reread(doc.get(), "reread", describe(page, storiesOf(page)));
    doc = states.Take();
    if (!doc) return vnkErrorClear(), false;
    dkPageGetProgram(dkDocGetPage(doc.get(), page_), now);
    counts["undone"].Add(now == program);
    if (now != program) tell("undone", nullptr, 0, 0);
    return true;
  }

  // The middle of the longest paragraph of a page.
  static DKTLSelection middleOfLongest(DKPage* page) {
    DKTLSelection caret;
    std::uint32_t longest = 0;
    for (DKTLStory* story : storiesOf(page)) {
      for (std::size_t para = 0; para < story->paras.size(); ++para) {
        const std::uint32_t first = para ? story->paras[para - 1].end : 0, length = story->paras[para].end - first;
        const std::uint32_t at = dkTLWordLeft(*story, first + length / 2);
        const DKTLLine& line = story->lines[dkTLLineOf(*story, {at, false})];
        if (length <= longest || story->galleys[line.galley].page != page) continue;
        longest = length;
        caret = {story, at, at, false};
      }
    }
    return caret;
  }

  bool again(std::unique_ptr<DKDoc>& doc) {
    constexpr int kPages = 4;
    constexpr istrview kSentence = u"We did so too, and all of it was as new as it had to be, or so we said to them. ";
    const int count = dkDocGetPageCount(doc.get()), end = std::min(page_ + kPages, count);
    std::map<int, std::vector<Seen>> seen;
    std::map<int, std::unique_ptr<RipSurface>> looked;
    for (int i = page_; i < end; ++i) {
      seen[i] = seenOn(dkDocGetPage(doc.get(), i));
      if (!pictures.empty()) looked[i] = draw(dkDocGetPage(doc.get(), i));
    }
    DKPage* page = dkDocGetPage(doc.get(), page_);
    DKTLSelection caret = dkPageIsEditable(page) ? middleOfLongest(page) : DKTLSelection();
    if (!caret.story) return true;
    DKDocStates states(doc.get());
    if (states.Add(doc.get())) return vnkErrorClear(), false;
    if (change(caret, [&](DKTLSelection& at) { return dkTLInsertText(at, kSentence); })) return vnkErrorClear(), true;
    const std::unique_ptr<DKDoc> saved = reopen(doc.get());
    DKTLSelection typed;
    for (int i = page_; saved && i <= end && i < dkDocGetPageCount(saved.get()) && !typed.story; ++i)
      typed = findWords(storiesOf(dkDocGetPage(saved.get(), i)), kSentence);
    // A page that was put in for the text goes with it.
    bool same = typed.story && !change(typed, dkTLSelectionDelete) && dkDocGetPageCount(saved.get()) == count;
    if (!same) vnkErrorClear(), tell("again", nullptr, 0, 0);
    for (int i = page_; typed.story && i < std::min(end, dkDocGetPageCount(saved.get())); ++i) {
      DKPage* now = dkDocGetPage(saved.get(), i);
      const std::vector<Seen> moved = findMoved(seen[i], seenOn(now));
      if (moved.empty()) continue;
      if (looked[i]) keepPictures(looked[i].get(), draw(now).get());
      if (same) tell("again", nullptr, 0, static_cast<int>(moved.size()));
      if (verbose) std::printf("    page %d: %s\n", i + 1, describe(moved).c_str());
      same = false;
    }
    counts["again"].Add(same);
    doc = states.Take();
    return doc != nullptr;
  }

  void follow(const std::vector<std::string>& before, const std::vector<std::string>& now) {
    counts["followed"].Add(before == now);
    if (before == now) return;
    tell("followed", nullptr, 0, 0);
    for (std::size_t i = 0; verbose && i < std::max(before.size(), now.size()); ++i) {
      const std::string was = i < before.size() ? before[i] : "-", is = i < now.size() ? now[i] : "-";
      if (was != is) return void(std::printf("    %s\n    %s\n", was.c_str(), is.c_str()));
    }
  }

  // More words than most pages have room for, into some of the stories.
  bool room(std::unique_ptr<DKDoc>& doc) {
    constexpr std::size_t kStories = 6;
    const std::size_t count = storiesOf(dkDocGetPage(doc.get(), page_)).size();
    for (std::size_t i = 0; i < std::min(count, kStories); ++i) {
      DKDocStates states(doc.get());
      if (states.Add(doc.get())) return vnkErrorClear(), false;
      fillUp(doc.get(), i * count / std::min(count, kStories));
      doc = states.Take();
      if (!doc) return vnkErrorClear(), false;
    }
    return true;
  }

  void fillUp(DKDoc* doc, std::size_t number) {
    constexpr std::uint32_t kTimes = 60;
    DKPage* page = dkDocGetPage(doc, page_);
    const std::vector<DKTLStory*> stories = storiesOf(page);
    if (!dkPageIsEditable(page) || number >= stories.size()) return;
    DKTLStory& story = *stories[number];
    const int before = covered(page, story, stories);
    const std::unique_ptr<RipSurface> looked = draw(page);
    const std::uint32_t at = dkTLWordLeft(story, dkTLStoryEnd(story) / 2);
    DKTLSelection caret{&story, at, at, false};
    istr words;
    for (std::uint32_t i = 0; i < kTimes; ++i) words += kTyped;
    if (change(caret, [&](DKTLSelection& at) { return dkTLInsertText(at, words); })) return vnkErrorClear();
    const std::vector<DKTLStory*> all = storiesOf(page);
    // Where lines of another text went on to the next page, all of this one are made anew.
    if (std::find(all.begin(), all.end(), &story) == all.end()) return;
    for (const DKTLStory* each : all) hidden += countLines(*each, [](auto& line) { return isHidden(line); });
    if (std::find(all.begin(), all.end(), &story) == all.end()) return;  // it was found anew, and is gone
    if (before > 0) {
      ++coveredBefore;
    } else {
      const int now = covered(page, story, all);
      wide += countLines(story, [&](auto& line) { return !isHidden(line) && isWideWord(story, line); });
      counts["room"].Add(now == 0);
      if (now > 0) tell("room", &story, 0, now), keepPictures(looked.get(), draw(page).get());
    }
    reread(doc, "full", describe(page, {&story}));
    caret.first = at;
    const bool failed = change(caret, dkTLSelectionDelete);
    const int left = changes(looked.get(), page);
    counts["emptied"].Add(!failed && left == 0);
    if (failed || left) tell("emptied", &story, 0, left);
  }

  template <class Test>
  static int countLines(const DKTLStory& story, const Test& test) {
    return static_cast<int>(std::count_if(story.lines.begin(), story.lines.end(), test));
  }
  static bool isHidden(const DKTLLine& line) { return line.flags & DKTL_LINE_OVERSET; }
  static bool isWideWord(const DKTLStory& story, const DKTLLine& line) {
    const istr text = dkTLGetStr(story, line.first, line.end);
    const std::size_t blank = text.find_first_of(u" \t");
    return line.x + line.width > story.galleys[line.galley].box.right + kWider &&
           text.find_first_not_of(u" \t\n\u2028", blank) == istr::npos;
  }

  // The middle of a line's letters.
  struct Core {
    Rect rect;
    DKMatrix turn;  ///< from its upright space to page space
  };
  static bool reaches(const Core& a, const Core& b) {
    DKMatrix upright;
    return calcInverseMatrix(upright, b.turn) &&
           rectOverlap(dkRectTransform(a.rect, dkMatrixConcat(a.turn, upright)), b.rect);
  }
  // Two parallelograms meet when they do so along the sides of each.
  static bool meet(const Core& a, const Core& b) { return reaches(a, b) && reaches(b, a); }

  // How many lines of a story that are seen lie upon others, or beyond the page.
  static int covered(const DKPage* page, const DKTLStory& story, const std::vector<DKTLStory*>& stories) {
    const auto addCores = [page](const DKTLStory& of, bool words, std::vector<Core>& cores) {
      for (const DKTLLine& line : of.lines) {
        const DKTLGalley& galley = of.galleys[line.galley];
        if (galley.page != page || isHidden(line) || line.width <= 0 || (!words && isWideWord(of, line))) continue;
        const double middle = line.y + (line.ascent + line.descent) / 2;
        const double edge = std::min(1.0, line.width / 4);  // letters may touch
        cores.push_back({{middle + 1, line.x + edge, middle - 1, line.x + line.width - edge}, galley.turn});
      }
    };
    std::vector<Core> own, others;
    addCores(story, false, own);
    for (const DKTLStory* other : stories)
      if (other != &story) addCores(*other, true, others);
    return static_cast<int>(std::count_if(own.begin(), own.end(), [&](const Core& core) {
      return !meet(core, {page->cropBox, {}}) ||
             std::any_of(others.begin(), others.end(), [&](const Core& other) { return meet(core, other); });
    }));
  }

  // Saved and opened again; nullptr when that fails.
  std::unique_ptr<DKDoc> reopen(DKDoc* doc) const {
    const std::string path = std::filesystem::temp_directory_path() / ("typingcheck-" + std::to_string(getpid()));
    std::unique_ptr<DKDoc> saved;
    const bool failed = dkDocSave(doc, path) || dkDocOpen(path, {}, saved);
    std::filesystem::remove(path);  // what is open stays readable
    if (!failed) return saved;
    tell(vnkErrorMessage().c_str(), nullptr, 0, 0);
    vnkErrorClear();
    return nullptr;
  }

  void reread(DKDoc* doc, const char* check, const std::vector<std::string>& typed) {
    const std::unique_ptr<DKDoc> saved = reopen(doc);
    if (!saved) return counts[check].Add(false);
    const std::vector<std::string> now =
        describe(dkDocGetPage(saved.get(), page_), storiesOf(dkDocGetPage(saved.get(), page_)));
    const bool found = std::includes(now.begin(), now.end(), typed.begin(), typed.end());
    counts[check].Add(found);
    if (found) return;
    tell(check, nullptr, 0, 0);
    std::vector<std::string> lost, come;
    std::set_difference(typed.begin(), typed.end(), now.begin(), now.end(), std::back_inserter(lost));
    std::set_difference(now.begin(), now.end(), typed.begin(), typed.end(), std::back_inserter(come));
    if (verbose && !lost.empty()) tellDifference(lost[0], come);
  }
  // The first line in which a story differs from the one that is most like it.
  static void tellDifference(const std::string& a, const std::vector<std::string>& others) {
    const auto alike = [&a](const std::string& b) {
      return std::mismatch(a.begin(), a.end(), b.begin(), b.end()).first - a.begin();
    };
    const auto most = std::max_element(others.begin(), others.end(),
                                       [&](auto& one, auto& other) { return alike(one) < alike(other); });
    const std::string b = most == others.end() ? "" : *most;
    const auto at = alike(b);
    const std::size_t start = a.rfind('\n', static_cast<std::size_t>(at)) + 1;
    const auto lines = [start](const std::string& text) {
      return start < text.size() ? text.substr(start, text.find('\n', start) - start) : std::string("(none)");
    };
    std::printf("    %s\n    %s\n", lines(a).c_str(), lines(b).c_str());
  }

  std::string path_;
  int page_ = 0;
};

// "5" or "20-24".
void setPages(const std::string& text, int& first, int& end) {
  const std::size_t dash = text.find('-');
  first = dash == std::string::npos ? 0 : std::max(std::atoi(text.c_str()), 1) - 1;
  end = std::atoi(text.c_str() + (dash == std::string::npos ? 0 : dash + 1));
}

}  // namespace

int main(int argc, char** argv) {
  int first = 0, end = 5;
  Checker checker;
  for (int i = 1; i < argc; ++i) {
    if (!std::strcmp(argv[i], "--verbose"))
      verbose = true;
    else if (!std::strcmp(argv[i], "--again"))
      onlyAgain = true;
    else if (!std::strcmp(argv[i], "--pages") && i + 1 < argc)
      setPages(argv[++i], first, end);
    else if (!std::strcmp(argv[i], "--pictures") && i + 1 < argc)
      pictures = argv[++i];
    else
      checker.File(argv[i], first, end);
  }
  for (const auto& [name, count] : checker.counts)
    std::printf("%-9s %d of %d, %.2f %%\n", name.c_str(), count.good, count.all, 100.0 * count.good / count.all);
  std::printf("refused   %d\n", checker.refused);
  std::printf("hidden    %d\n", checker.hidden);
  std::printf("left out  %d texts, %d words\n", checker.coveredBefore, checker.wide);
}
