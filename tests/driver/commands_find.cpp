// Commands that find and redact.
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

#include "corvan2/doc/replace/vnkredact.h"
#include "corvan2/doc/replace/vnkreplace.h"
#include "corvan2/page/vnkpagetext.h"
#include "dkd/edit/dkannotredact.h"
#include "dkd/edit/dkpageredact.h"
#include "dkd/save/dksave.h"
#include "global/vnkerror.h"
#include "tests/driver/commands.h"

namespace {

// Shared by both redacting commands, redact and redactArea, with whatever defaults its type has.
const DKRedactStyle kStyle;

// Looks from index from to the end. from may equal the number of words, and then nothing is found,
// but a larger one would put the iterator outside the vector.
bool has(const Words& words, std::size_t from, std::string_view option) {
  return std::find(words.begin() + static_cast<std::ptrdiff_t>(from), words.end(), option) != words.end();
}

// Options are looked for only behind the text, so a text that is itself "case" or "words" is
// searched for and doesn't switch anything on.
DKTextSearch searchOf(const Words& words, std::size_t at) {
  return {utf8toistr(words[at]), has(words, at + 1, "case"), has(words, at + 1, "words"),
          has(words, at + 1, "wildcards")};
}

// Each match in a line: page, left and bottom of its first letter, and the text around it.
int find(DKDoc* doc, const Options&, const Words& words) {
  constexpr std::size_t kContext = 30;
  const DKTextSearch search = searchOf(words, 1);
  // i counts from 0 while people count from 1, so "odd" keeps i = 0, 2, 4, which are printed as
  // pages 1, 3, 5. With both words given, no page is left.
  const bool odd = has(words, 2, "odd"), even = has(words, 2, "even");
  for (int i = 0; i < dkDocGetPageCount(doc); ++i) {
    if ((odd && i % 2 != 0) || (even && i % 2 == 0)) continue;
    const DKPageText text = vnkPageGetText(dkDocGetPage(doc, i));
    for (const DKTextRange& range : dkPageTextFind(text, search)) {
      // The min keeps the unsigned subtraction from wrapping near the start: a match at 12 gets
      // its context from 0, one at 50 from 20.
      const std::size_t from = range.first - std::min(range.first, kContext);
      // The length covers the text before the match, the match and the context behind it: for 5
      // letters at 50 that is 30 + 5 + 30 = 65. substr cuts it off at the end of the text.
      const istrview around = istrview(text.text).substr(from, range.first - from + range.length + kContext);
      const Rect& box = text.boxes[range.first];
      std::printf("%d\t%.1f %.1f\t%s\n", i + 1, box.left, box.bottom, istrtoUTF8(around).c_str());
    }
    dkPageRelease(doc, i);
  }
  return 0;
}

// Redacts in memory, saves, then opens the saved file again and compares it with the document in
// memory. What is still left there is printed but doesn't change the result; errors come from
// saving or opening.
int redact(DKDoc* doc, const Options&, const Words& words) {
  const VNKRedacted redacted = vnkDocRedactText(doc, searchOf(words, 2), kStyle, nullptr);
  for (const int page : redacted.unreadable) std::printf("page %d is unreadable\n", page + 1);
  for (const int page : redacted.damaged) std::printf("page %d is damaged, and may still have the text\n", page + 1);
  std::printf("%zu places\n", redacted.count);
  if (const int error = dkDocSave(doc, words[1])) return error;
  std::unique_ptr<DKDoc> saved;
  if (const int error = dkDocOpen(words[1], {}, saved)) return error;
  const VNKRedactedLeft left = vnkFindRedacted(doc, saved.get());
  for (const int page : left.pages) std::printf("left on page %d\n", page + 1);
  if (left.attached) std::printf("left in attached files\n");
  if (left.elsewhere) std::printf("left in other data\n");
  return 0;
}

int redactArea(DKDoc* doc, const Options&, const Words& words) {
  DKPage* page = findPage(doc, words[2]);
  if (!page) return VNK_OUT_OF_RANGE;
  const auto number = [&](std::size_t i) { return std::strtod(words[i].c_str(), nullptr); };
  // Rect takes top, left, bottom, right, while the command has left, bottom, right, top in words 3
  // to 6. So "10 20 110 40" becomes {40, 10, 20, 110}.
  const Quad area = quadFromRect({number(6), number(3), number(4), number(5)});
  if (const int error = dkPageRedactArea(page, vnkPageGetText(page), area, kStyle)) return error;
  dkDocRedactElsewhere(doc);
  return dkDocSave(doc, words[1]);
}

int unbox(DKDoc* doc, const Options&, const Words& words) {
  int count = 0;
  for (int i = 0; i < dkDocGetPageCount(doc); ++i) {
    count += dkPageRemoveRedactBoxes(dkDocGetPage(doc, i));
    dkPageRelease(doc, i);
  }
  std::printf("%d boxes\n", count);
  return dkDocSave(doc, words[1]);
}

// What the dialog does with each file of its list.
int replaceFile(DKDoc*, const Options&, const Words& words) {
  VNKFileMatches matches;
  VNKReplaceWhat what{{utf8toistr(words[2])}, utf8toistr(words[3])};
  // "para" has no line here because it leaves the default mode. With both "text" and "line", the
  // later test wins.
  if (has(words, 4, "text")) what.how.reflow = DKReflowMode::Text;
  if (has(words, 4, "line")) what.how.reflow = DKReflowMode::Line;
  what.how.keepClear = has(words, 4, "clear");
  // The lambda works on the document that vnkFileChange hands it, and fills the same matches that
  // are printed below. The counts are printed before the error is returned, so they show up after
  // a failure too.
  const int error = vnkFileChange(words[0], words[1], nullptr, matches,
                                  [&](DKDoc* doc) { return vnkDocReplaceText(doc, what, nullptr, matches.count); });
  std::printf("%d replaced, %d left, %d without room\n", matches.count.replaced, matches.count.left,
              matches.count.collided + matches.count.overset);
  if (matches.count.scanned) std::printf("%d only in the invisible text of scans\n", matches.count.scanned);
  return error;
}

// The numbers are the least and most words behind the command's name. The false goes with a
// function that leaves its own DKDoc* unused.
const DriverCommand kReplaceFile("replace-file IN OUT TEXT REPLACEMENT [text|line|para] [clear]", 4, 6, replaceFile,
                                 false);
const DriverCommand kFind("find FILE TEXT [case] [words] [wildcards] [odd|even]", 2, 6, find);
const DriverCommand kRedact("redact IN OUT TEXT [case] [words] [wildcards]", 3, 6, redact);
const DriverCommand kRedactArea("redact-area IN OUT PAGE LEFT BOTTOM RIGHT TOP", 7, 7, redactArea);
const DriverCommand kUnbox("unbox IN OUT", 2, 2, unbox);

}  // namespace
