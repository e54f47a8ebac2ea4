// Types into every paragraph of PDF files and looks what that does to their pages. One line for each check and file:
//
//   typed    a letter typed: pixels outside of its frame stay as they are
//   deleted  and deleted again: the whole page looks as before
//   bold     a word bold, or not any more: the same
//   bold off and back again: the whole page looks as before
//   sized, size back: the same with its size
//   followed words typed: links, highlights and notes lie on the words that they lay on
//   undone   all edits undone: the page's content is the file's, byte for byte
//   reread   words typed, saved and opened again: the same frames, paragraphs and lines
//
// usage: typingcheck [--pages N] [--verbose] FILE ...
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

#include "corvan2/beginedit.h"
#include "dkd/document/dkdocstates.h"
#include "dkd/edit/dkselformat.h"
#include "dkd/edit/dktledit.h"
#include "dkd/form/dkannotfollow.h"
#include "dkd/layout/dkreflow.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/save/dksave.h"
#include "dkd/visual/dkpagecontent.h"
#include "global/vnkerror.h"
#include "rip/rip.h"

namespace {

constexpr int kShade = 24;        // a pixel differs when a colour of it does by more
constexpr double kNearFrame = 3;  // points around a frame that letters may reach

struct Count {
  int good = 0, all = 0;
  void Add(bool right) {
    good += right;
    ++all;
  }
};

bool verbose = false;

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

// The pixels of a story's frames.
RipBox boxOf(const DKTLStory& story, const DKPage* page) {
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
  rectGrow(all, kNearFrame, kNearFrame);
  const Rect shown = dkRectTransform(all, dkPageGetMatrix(page));
  const double height = dkPageGetShownHeight(page);
  return {static_cast<int>(std::floor(shown.left)), static_cast<int>(std::floor(height - shown.top)),
          static_cast<int>(std::ceil(shown.right)), static_cast<int>(std::ceil(height - shown.bottom))};
}

RipBox unite(const RipBox& a, const RipBox& b) {
  return {std::min(a.left, b.left), std::min(a.top, b.top), std::max(a.right, b.right), std::max(a.bottom, b.bottom)};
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
// when the file is opened again.
std::vector<std::string> describe(const std::vector<DKTLStory*>& stories) {
  std::vector<std::string> all;
  for (const DKTLStory* story : stories) {
    std::string text;
    for (const DKTLLine& line : story->lines) {
      const DKTLGalley& galley = story->galleys[line.galley];
      const DKTLPara& para = story->paras[dkTLParaOf(*story, line.first)];
      char place[120];
      std::snprintf(place, sizeof place,
                    "frame %d %.0f-%.0f para %u align %d indents %.0f %.0f: ", static_cast<int>(line.galley),
                    rounded(galley.box.left), rounded(galley.box.right), dkTLParaOf(*story, line.first),
                    static_cast<int>(para.props.align), para.props.first, para.props.start);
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

  void File(const std::string& path, int pages) {
    std::unique_ptr<DKDoc> doc;
    if (dkDocOpen(path, {}, doc)) return vnkErrorClear();
    path_ = path;
    for (int i = 0; i < std::min(pages, dkDocGetPageCount(doc.get())); ++i) {
      page_ = i;
      if (!undo(doc)) return;
    }
    for (int i = 0; i < std::min(pages, dkDocGetPageCount(doc.get())); ++i) {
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
  void eachPara(DKPage* page, const char* done, const Change& edit, const char* undone, const Change& opposite) {
    std::vector<DKTLStory*> stories;
    if (!dkPageIsEditable(page) || vnkPageBeginEdit(page, stories)) return vnkErrorClear();
    const std::unique_ptr<RipSurface> before = draw(page);
    for (std::size_t i = 0; i < stories.size(); ++i) {
      for (std::size_t para = 0; para < stories[i]->paras.size(); ++para) {
        DKTLStory& story = *stories[i];
        const std::uint32_t at = middleOf(story, para);
        DKTLSelection caret{&story, at, at, false};
        const RipBox frame = boxOf(story, page);
        if (edit(caret) || dkTLShow(story)) {
          tell(vnkErrorMessage().c_str(), &story, para, 0);
          vnkErrorClear();
          ++refused;
          continue;
        }
        const std::unique_ptr<RipSurface> edited = draw(page);
        const int outside = differences(before.get(), edited.get(), unite(frame, boxOf(story, page)));
        counts[done].Add(outside == 0);
        if (outside) tell(done, &story, para, outside);
        const bool failed = opposite(caret) || dkTLShow(story);
        const int left = differences(before.get(), draw(page).get(), {});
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
      had.bold = dkTLSelectGetFormat(range).bold.value_or(false);
      wanted.bold = !*had.bold;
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
    std::vector<DKTLStory*> stories;
    if (!dkPageIsEditable(page) || vnkPageBeginEdit(page, stories)) return vnkErrorClear(), true;
    for (DKTLStory* story : stories) {
      std::size_t longest = 0;
      const auto length = [&](std::size_t i) { return story->paras[i].end - (i ? story->paras[i - 1].end : 0); };
      for (std::size_t i = 1; i < story->paras.size(); ++i) longest = length(i) > length(longest) ? i : longest;
      const std::uint32_t at = dkTLWordLeft(*story, middleOf(*story, longest));
      DKTLSelection caret{story, at, at, false};
      const std::vector<std::string> under = underOf(*story);
      if (dkTLInsertText(caret, kTyped) || dkTLShow(*story)) vnkErrorClear();
      // What has no room is hidden with its words.
      const bool hasRoom = std::none_of(story->galleys.begin(), story->galleys.end(),
                                        [](const DKTLGalley& galley) { return galley.overset; });
      if (!under.empty() && hasRoom) follow(under, underOf(*story));
    }
    reread(doc.get(), describe(stories));
    doc = states.Take();
    if (!doc) return vnkErrorClear(), false;
    dkPageGetProgram(dkDocGetPage(doc.get(), page_), now);
    counts["undone"].Add(now == program);
    if (now != program) tell("undone", nullptr, 0, 0);
    return true;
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

  void reread(DKDoc* doc, const std::vector<std::string>& typed) {
    const std::string path = std::filesystem::temp_directory_path() / ("typingcheck-" + std::to_string(getpid()));
    std::unique_ptr<DKDoc> saved;
    const bool failed = dkDocSave(doc, path) || dkDocOpen(path, {}, saved);
    std::filesystem::remove(path);  // what is open stays readable
    if (failed) {
      tell(vnkErrorMessage().c_str(), nullptr, 0, 0);
      vnkErrorClear();
      return counts["reread"].Add(false);
    }
    const std::vector<std::string> now = describe(storiesOf(dkDocGetPage(saved.get(), page_)));
    counts["reread"].Add(typed == now);
    if (typed == now) return;
    tell("reread", nullptr, 0, 0);
    std::vector<std::string> lost, come;
    std::set_difference(typed.begin(), typed.end(), now.begin(), now.end(), std::back_inserter(lost));
    std::set_difference(now.begin(), now.end(), typed.begin(), typed.end(), std::back_inserter(come));
    if (verbose) tellDifference(lost.empty() ? "" : lost[0], come.empty() ? "" : come[0]);
  }
  static void tellDifference(const std::string& a, const std::string& b) {
    const auto at = std::mismatch(a.begin(), a.end(), b.begin(), b.end()).first - a.begin();
    const std::size_t start = a.rfind('\n', static_cast<std::size_t>(at)) + 1;
    const auto lines = [start](const std::string& text) {
      return start < text.size() ? text.substr(start, text.find('\n', start) - start) : std::string("(none)");
    };
    std::printf("    %s\n    %s\n", lines(a).c_str(), lines(b).c_str());
  }

  std::string path_;
  int page_ = 0;
};

}  // namespace

int main(int argc, char** argv) {
  int pages = 5;
  Checker checker;
  for (int i = 1; i < argc; ++i) {
    if (!std::strcmp(argv[i], "--verbose"))
      verbose = true;
    else if (!std::strcmp(argv[i], "--pages") && i + 1 < argc)
      pages = std::atoi(argv[++i]);
    else
      checker.File(argv[i], pages);
  }
  for (const auto& [name, count] : checker.counts)
    std::printf("%-9s %d of %d, %.2f %%\n", name.c_str(), count.good, count.all, 100.0 * count.good / count.all);
  std::printf("refused   %d\n", checker.refused);
}
