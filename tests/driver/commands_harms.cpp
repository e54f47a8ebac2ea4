// What do edits at random places do to their pages? Each file is edited in a process of its own, so that one that
// crashes or hangs is counted and the others go on.
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <cwctype>
#include <map>
#include <random>
#include <span>
#include <string>
#include <vector>

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/net/nearwhite.h"
#include "corvan2/flow/stories.h"
#include "dkd/document/dksettings.h"
#include "dkd/edit/dkreplace.h"
#include "dkd/edit/dktledit.h"
#include "global/vnkerror.h"
#include "global/vnkimageout.h"
#include "global/vnkutils.h"
#include "rip/rip.h"
#include "tests/driver/commands.h"
#include "tests/driver/findwords.h"
#include "tests/support/pageflaws.h"
#include "tests/support/pageharms.h"

namespace {

// ---- What is asked for

enum Kind { kLetters, kSentence, kLine, kDeletion, kGiven, kKinds };
// In the order of Kind, which is the index. These are also the words that --kind takes.
constexpr const char* kKindNames[] = {"letters", "sentence", "line", "deletion", "given"};
// By Kind, too. An empty text tells change() to delete or replace the word instead of typing
// behind it.
constexpr istrview kTyped[] = {u" and Sons", u" One more sentence was typed here by hand.", u"\nOne more line", u"",
                               u""};

struct HarmOptions {
  unsigned seed = 0;
  int edits = 1;  // of each kind on a page
  int jobs = 3;
  std::string kind, pictures;
  istr at, typed, replaced;  // the only edit: words, and what is typed behind them or replaces them
  bool all = false;
};

// Takes the options away from the words, which are the files then. False for an unknown one.
bool takeOptions(Words& files, HarmOptions& options) {
  // Options must stand before the files, for the loop ends at the first word without "--". What
  // follows an option is taken as its value, even if it begins with "--" itself.
  std::size_t at = 0;
  for (; at < files.size() && files[at].starts_with("--"); ++at) {
    const std::string& name = files[at];
    // The one option without a value, so it is dealt with before a value is fetched.
    if (name == "--all") {
      options.all = true;
      continue;
    }
    if (++at == files.size()) return false;
    const std::string& value = files[at];
    const int number = std::atoi(value.c_str());
    if (name == "--seed")
      options.seed = static_cast<unsigned>(number);
    else if (name == "--edits")
      options.edits = number;
    else if (name == "--jobs")
      options.jobs = std::max(number, 1);
    else if (name == "--kind")
      options.kind = value;
    else if (name == "--pictures")
      options.pictures = value;
    else if (name == "--at")
      options.at = utf8toistr(value);
    else if (name == "--type")
      options.typed = utf8toistr(value);
    else if (name == "--replace")
      options.replaced = utf8toistr(value);
    else
      return false;
  }
  // `at` is the number of words used up: for "--seed 7 a.pdf" it is 2, and "a.pdf" is left.
  files.erase(files.begin(), files.begin() + static_cast<std::ptrdiff_t>(at));
  // At least one file must be left; harms() relies on that for the size of its shared memory and
  // for the slowest of the tallies.
  return !files.empty() && (options.kind.empty() || std::ranges::count(kKindNames, options.kind) > 0);
}

// ---- What came of it

// Of one file, in memory that its process shares with the first one.
struct Tally {
  // Edits of one kind. `unreadable` counts edits that are in `harmed` as well; crashes and hangs
  // are added to `edits` and `harmed` by the first process.
  struct Count {
    int edits = 0, harmed = 0, unreadable = 0;
  };
  Count counts[kKinds];
  int refused = 0;
  int apart = 0;       // text had no room, and goes on elsewhere on its page
  double slowest = 0;  // milliseconds of a letter
  int letters = 0, slow = 0;
  int page = 0, kind = 0;  // of the edit that is on its way; 0: none
};

// ---- One edit

struct Edit {
  // `page` counts from 0. `place` tells the edits of one page apart: it goes into the random seed
  // and into the name of the picture.
  int page, place;
  Kind kind;
};

// The first text of a line stands for the whole line: it must be among the letters found on the
// page, and not be unseen there. Lines that are overset or have no texts are not seen.
bool isSeen(const DKTLLine& line, const SeenPage& page) {
  if (line.flags & DKTL_LINE_OVERSET || line.texts.empty()) return false;
  const auto isHere = [text = line.texts.front()](const SeenLetter& letter) { return letter.text == text; };
  const auto letter = std::ranges::find_if(page.letters, isHere);
  return letter != page.letters.end() && !isUnseen(page, *letter);
}

// All words of a text that stand on a page.
std::vector<DKTLSelection> wordsOf(DKTLStory& story, const DKPage* page) {
  constexpr std::uint32_t kLeast = 3;  // letters
  std::vector<DKTLSelection> words;
  for (const DKTLLine& line : story.lines) {
    if (story.galleys[line.galley].page != page || line.flags & DKTL_LINE_OVERSET) continue;
    std::uint32_t first = line.first;
    // Runs up to line.end itself, so that a word at the end of the line is closed as well; the
    // character there is not read. In "The old cat" the words are 0 to 3, 4 to 7 and 8 to 11,
    // while a word of two letters is dropped.
    for (std::uint32_t i = line.first; i <= line.end; ++i) {
      if (i < line.end && story.chars[i].code != kNoCode && std::iswalnum(story.chars[i].unit)) continue;
      if (i - first >= kLeast) words.push_back({&story, first, i});
      first = i + 1;
    }
  }
  return words;
}

// Both the letters on the page and the typed ones are counted with this, so that the two numbers
// can be compared.
int countInk(istrview text) {
  return static_cast<int>(std::ranges::count_if(text, isInk));
}

// The one of a word, with those that were typed behind it.
SeenParagraph paragraphOf(const DKTLStory& story, std::uint32_t at, std::uint32_t last) {
  // From the start of the paragraph of `at` to the end of that of `last`. If a Return was typed
  // between them, both paragraphs are included and `several` is true.
  const std::uint32_t first = dkTLParaStart(story, dkTLParaOf(story, at)),
                      end = story.paras[dkTLParaOf(story, last)].end;
  SeenParagraph seen;
  seen.several = dkTLParaOf(story, at) != dkTLParaOf(story, last);
  for (const DKTLLine& line : story.lines) {
    // Stands before the check below, as `story` takes the texts of all lines, and the other fields
    // only those of the paragraph.
    seen.story.insert(line.texts.begin(), line.texts.end());
    if (line.first < first || line.first >= end || line.flags & DKTL_LINE_OVERSET) continue;
    seen.texts.insert(line.texts.begin(), line.texts.end());
    // Only the last galley can be the one in the white, where text goes that had no room.
    if (line.galley + 1 == story.galleys.size() && vnkStoryIsInWhite(story))
      seen.apart.insert(line.texts.begin(), line.texts.end());
    // Rect takes top, left, bottom and right. The line reaches from y up to y + size in the space
    // of its galley, and `turn` brings it onto the page.
    const Rect box{line.y + line.size, line.x, line.y, line.x + line.width};
    seen.lines.push_back(dkRectTransform(box, story.galleys[line.galley].turn));
    if (!calcInverseMatrix(seen.upright, story.galleys[line.galley].turn)) seen.upright = {};
    seen.letters += countInk(dkTLGetStr(story, line.first, line.end));
    // True as soon as one line of the paragraph stands on another page than the line of `at`.
    seen.parted |= story.galleys[line.galley].page != story.galleys[story.lines[dkTLLineOf(story, {at})].galley].page;
  }
  for (const DKTLMark& mark : story.marks) seen.marks.insert(mark.path);
  return seen;
}

// Tries edits on one file. `original_` is opened once and never edited, while each edit opens the
// file anew; so every edit starts from the same pages, and its result can be held against the
// untouched ones. Findings go into the shared tally, which outlives the process if an edit kills
// it.
class FileJudge {
 public:
  // Without a slash rfind gives npos, and npos + 1 is 0, so the name is the whole path. Options
  // and tally are kept as references and must outlive the judge.
  FileJudge(const std::string& path, const HarmOptions& options, Tally& tally)
      : path_(path), name_(path.substr(path.rfind('/') + 1)), options_(options), tally_(tally) {}

  int Run() {
    if (const int error = dkDocOpen(path_, {}, original_)) return error;
    const int count = dkDocGetPageCount(original_.get());
    if (!options_.at.empty()) {
      // judge() sets `found_` once it has a visible word to edit, so the given words are edited on
      // the first page where they are found.
      for (int page = 0; page < count && !found_; ++page) tryEdit({page, 0, kGiven});
      return found_ ? 0 : vnkErrorSet(VNK_DOES_NOT_EXIST, "No text has these words");
    }
    // First, middle and last page. Ten pages give 0, 5 and 9; two give 0, 1, 1, and one gives 0,
    // 0, 0. Equal numbers stand side by side, so unique removes them.
    std::vector<int> pages{0, count / 2, count - 1};
    pages.erase(std::unique(pages.begin(), pages.end()), pages.end());
    for (const int page : pages)
      for (int place = 0; place < options_.edits; ++place)
        for (int kind = 0; kind < kKinds; ++kind)
          if (options_.kind.empty() || options_.kind == kKindNames[kind])
            tryEdit({page, place, static_cast<Kind>(kind)});
    return 0;
  }

 private:
  void tryEdit(const Edit& edit) {
    constexpr unsigned kLongest = 120;  // seconds
    // Noted before the edit begins: if the process is killed, the first one reads here which edit
    // it was.
    tally_.page = edit.page + 1, tally_.kind = edit.kind;
    // Nobody handles SIGALRM, so it ends the process when the time is up, and harms() reports a
    // hang. The alarm must be called off below, or it would hit a later edit.
    alarm(kLongest);
    judge(edit);
    // An error of this edit must not be taken for one of the next.
    vnkErrorClear();
    alarm(0);
    tally_.page = 0;
  }

  // The order matters: the page and the paragraph are looked at before the change, because it
  // alters story and page in place. Then come the change, a second look at all that it touched,
  // and the comparison. Pages that can't be opened or edited, or have no text, are left out
  // without being counted.
  void judge(const Edit& edit) {
    std::unique_ptr<DKDoc> doc;
    DKPage* page = dkDocOpen(path_, {}, doc) ? nullptr : dkDocGetPage(doc.get(), edit.page);
    std::vector<DKTLStory*> stories;
    if (!page || !dkPageIsEditable(page) || vnkPageBeginEdit(page, stories) || stories.empty()) return;
    DKTLSelection word = pick(edit, page, stories);
    if (!word.story) return;
    // `word.last` is where change() types. It moves to the end of the paragraph for a new line, or
    // behind the whole figure for letters and sentences; a deletion keeps the word as it was
    // picked.
    if (edit.kind == kLine) word.last = findEnd(word);
    if (edit.kind == kLetters || edit.kind == kSentence) word.last = findEndOfFigure(word);
    DKTLStory& story = *word.story;
    SeenPages before{page->ref, {lookAtPage(page)}, paragraphOf(story, word.first, word.first)},
        after{page->ref, {}, {}};
    // Words that nobody sees are passed over, and `found_` stays false for them.
    if (!isSeen(story.lines[dkTLLineOf(story, {word.first})], before.pages.front())) return;
    found_ = true;
    before.pages.front().foot = findFootAround(edit.page);
    // Taken now, since a deletion or replacement removes the word from the story.
    const istr old = dkTLSelectionGetText(word);
    const std::size_t length = story.chars.size();
    const std::vector<std::uint32_t> changes = countChanges(doc.get());
    int typed = 0;
    // An edit that returns an error is counted as refused, not as harm, and doesn't reach note().
    if (change(word, edit.kind, typed)) {
      ++tally_.refused;
      return;
    }
    // Where the old end of the word is now. If " and Sons" is typed at 40, the story grows by 9
    // and this is 49; if a word from 35 to 40 is deleted, it is 35.
    const auto reach = static_cast<std::uint32_t>(word.last + story.chars.size() - length);  // Return makes others
    // A deletion at the end of the story can leave both places behind its last character, so they
    // are held to the end.
    const std::uint32_t end = dkTLStoryEnd(story);
    after.paragraph = paragraphOf(story, std::min(word.first, end), std::min(reach, end));
    lookAtChanged(doc.get(), changes, before, after);
    const std::vector<FoundHarm> harms = findHarms(before, after, typed);
    note(edit, harms, istrtoUTF8(old));
    tally_.apart += !after.paragraph.apart.empty();
    // Without harms, which needs --all, the edited page is drawn; otherwise the page of the first
    // harm.
    if (!options_.pictures.empty() && (options_.all || !harms.empty()))
      draw(doc.get(), edit, harms.empty() ? page->ref : harms.front().page, harms);
  }

  // Where text ends on the fullest of the pages around one: a typesetter goes on with the next page there.
  double findFootAround(int page) {
    constexpr int kAround = 2;
    constexpr std::size_t kText = 800;  // letters
    // Kept by page, since every edit on a page asks for the same foot and looking at the pages
    // around takes time. An entry that was there already is the answer.
    const auto [known, fresh] = feet_.try_emplace(page, HUGE_VAL);
    if (!fresh) return known->second;
    // Up to two pages on either side, but not the page itself, and only those with more than 800
    // letters. The lowest bottom wins: of 72 and 60 it is 60.
    for (int i = std::max(page - kAround, 0); i <= page + kAround && i < dkDocGetPageCount(original_.get()); ++i)
      if (const SeenPage seen = lookAtPage(dkDocGetPage(original_.get(), i)); i != page && seen.letters.size() > kText)
        known->second = std::min(known->second, seen.letters.front().body.bottom);
    // No page around had enough text: the foot then lies below everything instead of above it.
    return known->second = known->second == HUGE_VAL ? -HUGE_VAL : known->second;
  }

  // Without a story when there is nothing to edit.
  DKTLSelection pick(const Edit& edit, const DKPage* page, const std::vector<DKTLStory*>& stories) const {
    if (edit.kind == kGiven) return findWords(stories, options_.at, page);
    // The same seed, page and place always give the same word, so a run can be repeated. The kind
    // is not part of it: all kinds of edits try the same word. Seed 1, page 4 and place 2 give
    // 1,000,405.
    std::mt19937 random(options_.seed * 1'000'003 + static_cast<unsigned>(edit.page * 100 + edit.place));
    // judge() has made sure that there are stories, or the remainder would divide by zero. The
    // chosen one may have no words on this page, and then the empty selection ends the edit.
    const std::vector<DKTLSelection> words = wordsOf(*stories[random() % stories.size()], page);
    return words.empty() ? DKTLSelection() : words[random() % words.size()];
  }

  void note(const Edit& edit, const std::vector<FoundHarm>& harms, const std::string& word) {
    Tally::Count& count = tally_.counts[edit.kind];
    // Counted before the return below, so that edits without harm are part of the total that the
    // shares are taken of.
    ++count.edits;
    count.harmed += !harms.empty();
    count.unreadable += std::ranges::any_of(harms, hidesText, &FoundHarm::harm);
    if (harms.empty() && !options_.all) return;
    std::printf("%s\t%d\t%d\t%s\t%s\t[%s]\t%.0f ms\n", name_.c_str(), edit.page + 1, edit.place, kKindNames[edit.kind],
                harms.empty() ? "fine" : describe(harms).c_str(), oneLine(word).c_str(), slowest_);
    // A later edit may kill this process, and lines still in its buffer would be lost.
    std::fflush(stdout);
  }

  // Tells how many letters there should be more.
  int change(DKTLSelection word, Kind kind, int& typed) {
    // Three ways: a text is typed behind the word; without one, the word is replaced by
    // `replaced`; and if that is empty too, it is deleted.
    const istrview text = kind == kGiven ? options_.typed : kTyped[kind];
    typed = countInk(text);
    if (!text.empty()) return type(*word.story, word.last, text);
    // Counted while the word is still there. It can be negative: deleting "Smith" gives -5, and
    // "Smithson" in its place gives 3.
    typed = countInk(options_.replaced) - countInk(dkTLSelectionGetText(word));
    return vnkChangeStory(*word.story, [&](DKTLStory&) {
      return options_.replaced.empty() ? dkTLSelectionDelete(word) : dkTLReplaceSelection(word, options_.replaced, {});
    });
  }

  // Behind the last letter of its paragraph, as people add a line to an address or a list.
  static std::uint32_t findEnd(const DKTLSelection& word) {
    const DKTLStory& story = *word.story;
    // A paragraph may end in blanks or a break, so the loop steps back to its last visible
    // character, but not to before the end of the word.
    std::uint32_t end = story.paras[dkTLParaOf(story, word.first)].end;
    while (end > word.last && !isInk(story.chars[end - 1].unit)) --end;
    return end;
  }

  // Nobody types a word between the digits of "138.3" or "10:37".
  static std::uint32_t findEndOfFigure(const DKTLSelection& word) {
    const std::vector<DKTLChar>& chars = word.story->chars;
    const auto isDigit = [&chars](std::uint32_t at) { return at < chars.size() && std::iswdigit(chars[at].unit); };
    // The word "138" of "138.3" ends at 3: a digit before, none at 3, one behind it. So `end`
    // steps over the point and the digits to 5. The loop goes on through "10:37:05", but a space
    // between digits ends it.
    std::uint32_t end = word.last;
    while (isDigit(end - 1) && !isDigit(end) && isDigit(end + 1) && !std::iswspace(chars[end].unit))
      for (++end; isDigit(end);) ++end;
    return end;
  }

  // Letter after letter, as people do.
  int type(DKTLStory& story, std::uint32_t at, istrview text) {
    constexpr double kFrame = 16;  // milliseconds until a screen is drawn again
    DKTLSelection caret{&story, at, at};
    slowest_ = 0;
    // One change of the story for each key, and not one for the whole text, so that each has its
    // own time. An error stops the typing halfway, and judge() then counts the edit as refused.
    for (const ichar& key : text) {
      // clock() tells processor time of this process, so waiting while other jobs run doesn't make
      // a letter slow.
      const std::clock_t start = std::clock();
      if (const int error = vnkChangeStory(story, [&](DKTLStory&) { return dkTLInsertText(caret, istrview(&key, 1)); }))
        return error;
      const double taken = 1000.0 * static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
      slowest_ = std::max(slowest_, taken);
      ++tally_.letters;
      tally_.slow += taken > kFrame;
    }
    tally_.slowest = std::max(tally_.slowest, slowest_);
    return 0;
  }

  // In the order of the pages before the edit, which is also the order in `original_`, as both
  // come from the same file.
  static std::vector<std::uint32_t> countChanges(const DKDoc* doc) {
    std::vector<std::uint32_t> counts;
    for (const DKPageSlot& slot : doc->pages) counts.push_back(dkPageSlotGetChangeCount(slot));
    return counts;
  }

  // All pages that the edit has changed, beside those of the untouched file.
  void lookAtChanged(DKDoc* doc, const std::vector<std::uint32_t>& counts, SeenPages& before, SeenPages& after) {
    for (int i = 0; i < dkDocGetPageCount(doc); ++i) {
      const DKPageSlot& slot = doc->pages[static_cast<std::size_t>(i)];
      // Pages are matched by reference, not by place, because the edit may add some. If one is
      // inserted at 1, the old page 1 is now at 2, but its count is still at 1.
      const int was = dkDocFindPage(original_.get(), slot.ref);
      if (was >= 0 && dkPageSlotGetChangeCount(slot) == counts[static_cast<std::size_t>(was)]) continue;
      // The edited page is in `before` from the start. A new page has no counterpart, and goes
      // into `after` alone.
      if (was >= 0 && slot.ref != before.edited) before.pages.push_back(lookAtPage(dkDocGetPage(original_.get(), was)));
      after.pages.push_back(lookAtPage(dkDocGetPage(doc, i)));
    }
  }

  void draw(DKDoc* doc, const Edit& edit, DKRef worst, const std::vector<FoundHarm>& harms);

  const std::string path_, name_;
  const HarmOptions& options_;
  Tally& tally_;
  std::unique_ptr<DKDoc> original_;
  std::map<int, double> feet_;  // by page, see findFootAround
  double slowest_ = 0;          // milliseconds of a letter of the last edit
  bool found_ = false;          // something to edit
};

// ---- Pictures: the page before and behind an edit, beside each other, with a red frame around each harm

constexpr double kScale = 1.25;  // pixels a point

// Three bytes a pixel, row after row without gaps, the top row first.
struct Picture {
  int width = 0, height = 0;
  std::vector<std::uint8_t> rgb = {};
  // Doesn't check x and y; callers keep them within the picture. The casts come before the
  // product, so that it is not calculated in int.
  std::uint8_t* At(int x, int y) {
    return rgb.data() +
           3 * (static_cast<std::size_t>(y) * static_cast<std::size_t>(width) + static_cast<std::size_t>(x));
  }
};

// Without a page, or if it can't be rendered, the picture is empty: its width of 0 takes no room
// in writeBeside().
Picture drawPage(DKPage* page) {
  std::unique_ptr<RipSurface> surface;
  RipParams params;
  params.page = page;
  params.scaleX = params.scaleY = kScale;
  if (!page || ripRender(params, surface)) return {};
  Picture picture{surface->box().width(), surface->box().height()};
  picture.rgb.resize(3 * static_cast<std::size_t>(picture.width) * static_cast<std::size_t>(picture.height));
  // The box of the surface need not begin at 0, so its corner is added on that side.
  for (int y = 0; y < picture.height; ++y)
    for (int x = 0; x < picture.width; ++x)
      std::copy_n(surface->at(surface->box().left + x, surface->box().top + y), 3, picture.At(x, y));
  return picture;
}

void drawFrame(Picture& picture, const Rect& shown) {
  constexpr std::uint8_t kRed[] = {230, 0, 0};
  constexpr int kOff = 2;
  // Points count upwards and rows downwards, so top and bottom are taken from the height. In a
  // picture 1000 high, a top of 400 points is 500 pixels, and the frame begins at row 498, two
  // pixels outside.
  const int left = static_cast<int>(shown.left * kScale) - kOff, right = static_cast<int>(shown.right * kScale) + kOff,
            top = picture.height - static_cast<int>(shown.top * kScale) - kOff,
            bottom = picture.height - static_cast<int>(shown.bottom * kScale) + kOff;
  // A harm may lie at the edge of the page or beyond it; pixels outside the picture are left out.
  const auto put = [&](int x, int y) {
    if (x >= 0 && y >= 0 && x < picture.width && y < picture.height) std::copy_n(kRed, 3, picture.At(x, y));
  };
  for (int x = left; x <= right; ++x) put(x, top), put(x, bottom);
  for (int y = top; y <= bottom; ++y) put(left, y), put(right, y);
}

int writeBeside(Picture& one, Picture& other, const std::string& path) {
  std::unique_ptr<VNKImageOutput> output;
  if (const int error = VNKImageOutput::Create(VNKImageFormat::PNG, path, output)) return error;
  VNKImagePage size;
  size.width = one.width + other.width, size.height = std::max(one.height, other.height);
  if (const int error = output->Begin(size)) return error;
  std::vector<std::uint8_t> row;
  for (int y = 0; y < size.height; ++y) {
    row.clear();
    // The rows of both pictures are joined into one. Where the lower picture has ended, white
    // fills its width, so all rows are equally long.
    for (Picture* each : {&one, &other}) {
      const std::size_t bytes = 3 * static_cast<std::size_t>(each->width);
      if (y < each->height)
        row.insert(row.end(), each->At(0, y), each->At(0, y) + bytes);
      else
        row.insert(row.end(), bytes, 255);
    }
    if (const int error = output->WriteRow(row.data())) return error;
  }
  return output->End();
}

void FileJudge::draw(DKDoc* doc, const Edit& edit, DKRef worst, const std::vector<FoundHarm>& harms) {
  // Negative for a page that the edit has added: then there is no picture from before, and only
  // the new page is drawn.
  const int was = dkDocFindPage(original_.get(), worst);
  DKPage* now = dkDocGetPage(doc, dkDocFindPage(doc, worst));
  Picture before = drawPage(was < 0 ? nullptr : dkDocGetPage(original_.get(), was)), after = drawPage(now);
  // Only the harms of the page that is drawn, and only in the picture behind the edit. Their
  // places are in the page's own space, hence the matrix.
  for (const FoundHarm& harm : harms)
    for (const Rect& place : harm.places)
      if (harm.page == worst) drawFrame(after, dkRectTransform(place, dkPageGetMatrix(now)));
  // For the first edit of letters on the fifth page of report.pdf the name is
  // "report.pdf-5-0letters.png".
  const std::string path = options_.pictures + "/" + name_ + "-" + std::to_string(edit.page + 1) + "-" +
                           std::to_string(edit.place) + kKindNames[edit.kind] + ".png";
  if (writeBeside(before, after, path)) std::fprintf(stderr, "%s: %s\n", path.c_str(), vnkErrorMessage().c_str());
}

// ---- All files

// Returns the process that edits a file.
pid_t begin(const std::string& path, const HarmOptions& options, Tally& tally) {
  // fork copies what is still in the buffer, and the child would print it a second time.
  std::fflush(stdout);
  const pid_t child = fork();
  if (child != 0) return child;
  const int error = FileJudge(path, options, tally).Run();
  if (error) std::fprintf(stderr, "%s: %s\n", path.c_str(), vnkErrorText(error));
  // _exit writes out no buffers and runs no exit handlers inherited from the first process, so
  // stdout is flushed by hand. The status is 0 even after an error, which stderr has told; harms()
  // looks only for signals.
  std::fflush(stdout);
  _exit(0);
}

double shareOf(int part, const Tally::Count& count) {
  return 100.0 * part / std::max(count.edits, 1);
}

void printFigures(std::span<const Tally> tallies) {
  for (int kind = 0; kind < kKinds; ++kind) {
    Tally::Count all;
    for (const Tally& tally : tallies) {
      all.edits += tally.counts[kind].edits;
      all.harmed += tally.counts[kind].harmed;
      all.unreadable += tally.counts[kind].unreadable;
    }
    // Kinds that were not tried get no line.
    if (all.edits == 0) continue;
    std::printf("%-8s  %5.1f %% of %d harmed; %.1f %% unreadable\n", kKindNames[kind], shareOf(all.harmed, all),
                all.edits, shareOf(all.unreadable, all));
  }
}

int harms(DKDoc*, const Options& common, const Words& words) {
  Words files = words;
  HarmOptions options;
  options.at = common.at;
  if (!takeOptions(files, options)) return usage();
  // Set before the first fork, so that every child inherits the settings.
  dkSettings().hyphenation = DOVRA_HYPHENATION "/hyph-en-gb.tex";
  dkSettings().spelling = "en_GB";
  // Shared, so that what a child has written can still be read after it crashed.
  void* shared = mmap(nullptr, files.size() * sizeof(Tally), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  if (shared == MAP_FAILED) return vnkErrorSet(VNK_NO_MEMORY);
  // No constructor runs here. Anonymous memory begins as zeros, which is what all fields of Tally
  // start with; a field with another default, or one that points to memory of its own, would not
  // work.
  const std::span<Tally> tallies(static_cast<Tally*>(shared), files.size());
  std::map<pid_t, std::size_t> running;
  for (std::size_t next = 0; next < files.size() || !running.empty();) {
    // Starts processes until all jobs are busy or no file is left; only then does the loop wait
    // for one to end.
    if (next < files.size() && std::ssize(running) < options.jobs) {
      running[begin(files[next], options, tallies[next])] = next;
      ++next;
      continue;
    }
    int status = 0;
    const auto ended = running.find(wait(&status));
    if (ended == running.end()) continue;
    Tally& tally = tallies[ended->second];
    // Only a killed process gets here. Page 0 in this line means that it died outside an edit.
    if (WIFSIGNALED(status)) {
      std::printf("%s\t%d\t%s\t%s\n", files[ended->second].c_str(), tally.page, kKindNames[tally.kind],
                  WTERMSIG(status) == SIGALRM ? "hangs" : "crashes");
      // note() counts an edit only after it was judged, which this one did not live to see; so it
      // is counted here, as harmed.
      ++tally.counts[tally.kind].edits, ++tally.counts[tally.kind].harmed;
    }
    running.erase(ended);
  }
  printFigures(tallies);
  int apart = 0, letters = 0, slow = 0;
  for (const Tally& tally : tallies) apart += tally.apart, letters += tally.letters, slow += tally.slow;
  if (apart > 0) std::printf("In %d edits text had no room, and goes on elsewhere on its page\n", apart);
  std::printf("%.1f %% of %d letters took longer than 16 ms\n", 100.0 * slow / std::max(letters, 1), letters);
  const auto slowest = std::ranges::max_element(tallies, {}, &Tally::slowest);
  // The tallies lie in the order of the files, so the distance from the first one is the index of
  // the file.
  std::printf("The slowest letter took %.0f ms: %s\n", slowest->slowest,
              files[static_cast<std::size_t>(slowest - tallies.begin())].c_str());
  munmap(shared, files.size() * sizeof(Tally));
  return 0;
}

const DriverCommand kHarms(
    "harms [--seed 0] [--edits 1] [--kind letters|sentence|line|deletion] [--pictures FOLDER] [--jobs 3] [--all] FILE "
    "...\n"
    "         what random edits do to their pages; --edits is for a page, --all tells those without harm, too\n"
    "harms --at WORDS --type TEXT|--replace TEXT [--pictures FOLDER] FILE     the same for this edit",
    1, 100'000, harms, false);

}  // namespace
