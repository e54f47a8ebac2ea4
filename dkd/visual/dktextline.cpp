#include "dkd/visual/dktextline.h"

#include <algorithm>
#include <cmath>
#include <unordered_set>
#include <vector>

#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dktextreplace.h"
#include "dkd/visual/dkvistransform.h"
#include "global/icharorder.h"

namespace {

// In sizes of the font: what stands farther away is another column, and what is higher or lower another line.
constexpr double kWidestGap = 1.2, kOverlap = 0.5, kOffLine = 0.3;

// Where the pen stands before and behind a text, in page space.
Point beginOf(const DKText* text) {
  return {text->matrix.e, text->matrix.f};
}
Point endOf(const DKText* text) {
  return dkPointTransform(dkTextForEachChar(text, [](const DKPlacedChar&) {}), text->matrix);
}

std::vector<DKText*> textsOf(DKPage* page) {
  std::vector<DKText*> texts;
  const DKGroup* root = dkPageGetContent(page)->root;
  for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    if (each->kind == DKVisualKind::Text) texts.push_back(static_cast<DKText*>(each));
  }
  return texts;
}

bool mayMove(DKPage* page, const DKText* text) {
  return !text->locked && dkPageIsEditable(page, text);
}

// The texts that go on with the line behind this one, as they follow each other, up to one that has to stay. Behind
// Hebrew and Arabic is to the left.
std::vector<DKText*> textsBehind(DKPage* page, const DKText* text, const std::vector<DKText*>& texts, bool toLeft) {
  struct Part {
    double begin, end;
    DKText* text;
  };
  std::vector<Part> parts;
  DKMatrix toLine;  // along the line and across it, in the text's own units
  const double size = std::abs(text->size) * text->font->em();
  if (!(size > 0) || !calcInverseMatrix(toLine, text->matrix)) return {};
  if (text->font->vertical()) toLine = dkMatrixConcat(toLine, {0, 1, -1, 0, 0, 0});
  if (toLeft) toLine = dkMatrixConcat(toLine, {-1, 0, 0, 1, 0, 0});
  double end = dkPointTransform(toLeft ? beginOf(text) : endOf(text), toLine).x;
  for (DKText* each : texts) {
    const Point from = dkPointTransform(toLeft ? endOf(each) : beginOf(each), toLine);
    if (each == text || std::abs(from.y) > kOffLine * size || from.x < end - kOverlap * size) continue;
    const Point to = dkPointTransform(toLeft ? beginOf(each) : endOf(each), toLine);
    if (std::abs(to.y) < kOffLine * size) parts.push_back({from.x, to.x, each});
  }
  std::sort(parts.begin(), parts.end(), [](const Part& a, const Part& b) { return a.begin < b.begin; });
  std::vector<DKText*> behind;
  for (const Part& part : parts) {
    if (part.begin > end + kWidestGap * size || !mayMove(page, part.text)) break;
    behind.push_back(part.text);
    end = std::max(end, part.end);
  }
  return behind;
}

}  // namespace

int dkTextSetStringInLine(DKPage* page, DKText* text, istrview string) {
  const bool toLeft = !text->font->vertical() && istrIsRightToLeft(dkTextGetString(text));
  const std::vector<DKText*> before = textsOf(page);
  std::vector<DKText*> moving = textsBehind(page, text, before, toLeft);
  const Point oldEnd = endOf(text);
  if (const int error = dkTextSetString(page, text, string)) return error;
  // Words in another font have become objects of their own, which follow the text.
  const std::unordered_set<const DKVisual*> known(before.begin(), before.end());
  std::vector<DKText*> parts = {text};
  for (DKVisual* each = text->next; each && each->kind == DKVisualKind::Text && !known.contains(each);
       each = each->next)
    parts.push_back(static_cast<DKText*>(each));
  const Point end = endOf(parts.back());
  Point step{end.x - oldEnd.x, end.y - oldEnd.y};
  if (toLeft) {  // the text has grown to the right, but begins there
    step = {-step.x, -step.y};
    moving.insert(moving.end(), parts.begin(), parts.end());
  }
  for (DKText* each : moving) {
    if (const int error = dkVisualTransform(page, each, dkMatrixTranslation(step.x, step.y))) return error;
  }
  return 0;
}
