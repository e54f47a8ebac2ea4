// Commands that make and change comments. Places are points of the page as it is shown, from its lower left corner.
#include <cstdio>
#include <cstdlib>
#include <string>

#include "dkd/form/dkannotdraw.h"
#include "dkd/form/dkannotitem.h"
#include "dkd/form/dkannotstyle.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dksave.h"
#include "global/vnkerror.h"
#include "global/vnkutils.h"
#include "tests/driver/commands.h"

namespace {

// Calls `each` for the comments of all pages until it returns an error.
template <class Each>
int forEachComment(DKDoc* doc, const Words& words, const Each& each) {
  // Giving the number of words as the place of the first page number leaves none to read, so all
  // pages are visited. The annotations of a page are counted again in each round, as `each` may
  // change the page.
  return forEachPage(doc, words, words.size(), [&](DKPage* page, int index) {
    for (int i = 0; i < dkPageGetAnnotCount(page); ++i) {
      DKDict* annot = dkPageGetAnnot(page, i);
      if (!dkAnnotIsComment(annot)) continue;
      if (const int error = each(page, annot, index)) return error;
    }
    return 0;
  });
}

// One row for each comment, with its box turned from page space to the page as it is shown, the
// same space in which `comment` takes its places.
int comments(DKDoc* doc, const Options&, const Words& words) {
  return forEachComment(doc, words, [](DKPage* page, const DKDict* annot, int index) {
    Rect rect;
    dkAnnotGetRect(annot, rect);
    rect = dkRectTransform(rect, dkPageGetMatrix(page));
    const auto colour = dkAnnotGetColour(annot);
    // Title and contents are free text and may hold line breaks, so they pass through oneLine to
    // keep the row whole. A comment without a colour gets "-".
    std::printf("%d\t%s\t%s %s %s %s\t%s\t%s\t%s\n", index + 1,
                std::string(dkDictGetName(annot, DKN.Subtype)->view()).c_str(), vnkFtoa(rect.left, 2).c_str(),
                vnkFtoa(rect.bottom, 2).c_str(), vnkFtoa(rect.right, 2).c_str(), vnkFtoa(rect.top, 2).c_str(),
                oneLine(istrtoUTF8(dkAnnotGetTitle(annot))).c_str(), colour ? writeColour(*colour).c_str() : "-",
                oneLine(istrtoUTF8(dkAnnotGetContents(annot))).c_str());
    return 0;
  });
}

// A rectangle as it is shown becomes whatever the kind is made of, in page space.
void place(DKNewComment& comment, const Rect& shown, const DKMatrix& toPage) {
  // Expects the subtype to be set already. A kind that is not named below keeps just the
  // rectangle.
  const std::string_view kind = comment.subtype->view();
  // Takes fractions of the shown rectangle, counted from its lower left corner, and only then goes
  // to page space. In one from 100 to 200 across and 200 to 300 up, at(0.5, 1) is the point 150,
  // 300 as shown. Shapes therefore stand upright on turned pages too.
  const auto at = [&](double x, double y) {
    return dkPointTransform({shown.left + x * shown.width(), shown.bottom + y * shown.height()}, toPage);
  };
  comment.rect = dkRectTransform(shown, toPage);
  if (kind == "Text") {
    const Point corner = at(0, 1);
    // Rect is filled in the order top, left, bottom, right. This one has no size and marks only
    // the upper left corner as shown, so RIGHT and BOTTOM have little say for such notes.
    comment.rect = {corner.y, corner.x, corner.y, corner.x};
  } else if (kind == "Line") {
    comment.strokes = {{at(0, 0), at(1, 1)}};
  } else if (kind == "Polygon" || kind == "PolyLine") {
    comment.strokes = {{at(0, 0), at(0.5, 1), at(1, 0)}};
  } else if (kind == "Ink") {
    comment.strokes = {{at(0, 0), at(0.3, 1), at(0.7, 0), at(1, 1)}};
  } else if (kind == "Highlight" || kind == "Underline" || kind == "StrikeOut" || kind == "Squiggly") {
    // One quad with its corners in order around the shown rectangle: lower left, upper left, upper
    // right, lower right.
    comment.quads = {{at(0, 0), at(0, 1), at(1, 1), at(1, 0)}};
  }
}

// Adds one comment and saves the result under words[1]. Nothing is written if the page is not
// found, its matrix has no inverse or the comment can't be made.
int comment(DKDoc* doc, const Options&, const Words& words) {
  DKPage* page = findPage(doc, words[2]);
  DKMatrix toPage;
  if (!page || !calcInverseMatrix(toPage, dkPageGetMatrix(page))) return vnkErrorOr(VNK_OUT_OF_RANGE);
  const auto number = [&](std::size_t at) { return std::atof(words[at].c_str()); };
  // "Text:Note" gives the subtype Text and the name Note. Without a colon, find returns npos and
  // substr takes the whole word, so the name stays unset.
  const std::size_t colon = words[3].find(':');
  DKNewComment comment;
  comment.subtype = dkNameCreate(words[3].substr(0, colon));
  if (colon != std::string::npos) comment.name = words[3].substr(colon + 1);
  comment.author = u"dkdriver";
  if (words.size() > 8) comment.contents = utf8toistr(words[8]);
  // The words come as left, bottom, right, top in 4 to 7, but Rect begins with its top, hence the
  // 7 in front.
  place(comment, {number(7), number(4), number(5), number(6)}, toPage);
  return dkAnnotItemNew(page, comment) ? dkDocSave(doc, words[1]) : vnkErrorOr(VNK_INVALID_ARGUMENT);
}

// Changes one comment in the way words[2] tells, and relies on restyle() to have checked that word
// and the number of values. Whatever is not returned earlier is taken for "scale".
int restyleOne(DKPage* page, DKDict* annot, const Words& words) {
  const std::string& what = words[2];
  const auto number = [&](std::size_t at) { return std::atof(words[at].c_str()); };
  if (what == "opacity") return dkAnnotItemSetOpacity(page, annot, number(3));
  if (what == "colour") {
    // Read as one hexadecimal number and taken apart by shifts: FF8000 gives 255, 128 and 0, which
    // become 1, about 0.502 and 0.
    const auto rgb = static_cast<unsigned>(std::strtoul(words[3].c_str(), nullptr, 16));
    const auto part = [&](int shift) { return static_cast<float>(rgb >> shift & 255) / 255; };
    return dkAnnotItemSetStrokeColour(page, annot, {part(16), part(8), part(0)});
  }
  // As it is shown.
  DKMatrix toPage;
  Rect rect;
  // Returning 0 passes over this comment without ending the loop, so the others are still changed.
  if (!calcInverseMatrix(toPage, dkPageGetMatrix(page)) || !dkAnnotGetRect(annot, rect)) return 0;
  if (what == "move") {
    // A distance is turned as a vector, not as a point, so the page's origin doesn't get added to
    // it. On a turned page, DX still means to the right as one sees it.
    const Point way = dkVectorTransform({number(3), number(4)}, toPage);
    return dkAnnotItemMove(page, annot, way.x, way.y);
  }
  if (!dkAnnotItemIsResizable(annot)) return 0;
  Rect shown = dkRectTransform(rect, dkPageGetMatrix(page));
  // The lower left corner as shown stays where it is: from 100 to 150 with X as 2, the right side
  // goes to 200.
  shown.right = shown.left + shown.width() * number(3);
  shown.top = shown.bottom + shown.height() * number(4);
  return dkAnnotItemSetRect(page, annot, dkRectTransform(shown, toPage));
}

int restyle(DKDoc* doc, const Options&, const Words& words) {
  // Moving and scaling take two values and so five words in all, the others one value and four
  // words. This is checked before any comment is touched.
  const bool two = words[2] == "move" || words[2] == "scale";
  if ((!two && words[2] != "colour" && words[2] != "opacity") || words.size() != (two ? 5u : 4u)) return usage();
  // A list of one empty word, which has no page numbers in it, so the values of the command can't
  // be mistaken for a range.
  const Words all(1);
  if (const int error =
          forEachComment(doc, all, [&](DKPage* page, DKDict* annot, int) { return restyleOne(page, annot, words); }))
    return error;
  // Saved once, after all comments were changed; an error in any of them leaves OUT unwritten.
  return dkDocSave(doc, words[1]);
}

const DriverCommand kComments("comments FILE", 1, 1, comments);
const DriverCommand kComment("comment IN OUT PAGE KIND[:NAME] LEFT BOTTOM RIGHT TOP [TEXT]", 8, 9, comment);
const DriverCommand kRestyle("restyle IN OUT move DX DY | scale X Y | colour RRGGBB | opacity N", 4, 5, restyle);

}  // namespace
