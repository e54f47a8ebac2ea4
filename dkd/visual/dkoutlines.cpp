/*
 * Replaces text objects by path objects built from the glyph outlines of their fonts, for one
 * page, for its sheets or for a whole document. One converter per page walks the object tree and
 * gathers the outlines of a text in two shared buffers, which become a path or a clip and have to
 * be empty before the next text starts. A text or clip that lacks an outline stays as it was and
 * is counted. The document loop converts page after page and swaps the document for a freshly
 * saved one when the new content grows large.
 */
#include "dkd/visual/dkoutlines.h"

#include <algorithm>
#include <cmath>
#include <string>
#include <vector>

#include "dkd/document/dkpage.h"
#include "dkd/file/dkstream.h"
#include "dkd/font/dkfontface.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dksave.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpathgeom.h"
#include "dkd/visual/dksheets.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dktreeedit.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkprogress.h"

namespace {

constexpr double kStep = 0.01;                                // points; finer ones would only make the file larger
constexpr std::size_t kMostInMemory = std::size_t{64} << 20;  // bytes of new content

class Outlines {
 public:
  // Coordinates are rounded to this step. When both sides of the page are under 100 points it is
  // 0.0001 instead of 0.01, since such a page is likely to be shown enlarged.
  explicit Outlines(DKPage* page)
      : page_(page), step_(std::max(page->mediaBox.width(), page->mediaBox.height()) < 100 ? kStep / 100 : kStep) {}

  std::size_t kept = 0;

  /// Whether anything was changed.
  bool Convert(DKGroup* group) {
    // Nothing below a damaged group is touched, and its texts do not go into the count.
    if (group->damaged) return false;
    bool any = group->clipTexts && convertClip(group);
    DKVisual* next = nullptr;
    for (DKVisual* each = group->first; each; each = next) {
      // Read before the conversion, which takes the text out of the list. The new path lies
      // between the two and is not visited.
      next = each->next;
      if (each->kind == DKVisualKind::Group)
        any |= Convert(static_cast<DKGroup*>(each));
      else if (each->kind == DKVisualKind::Text)
        any |= convertText(group, static_cast<DKText*>(each));
    }
    // A form has its own content, so it has to be marked itself; the result also goes up, so that
    // forms further out and the page are marked too.
    if (any && group->type == DKGroup::Type::Form) group->changed = true;
    return any;
  }

  /// See dkTextDrawPath.
  DKPathObject* Draw(const DKText* text) { return add(text) && !ops_.empty() ? makePath(text) : nullptr; }

 private:
  // False when a letter has no outline.
  bool add(const DKText* text) {
    bool complete = text->font && text->font->kind() != DKFont::Kind::Type3;
    if (!complete) return false;
    dkTextForEachChar(text, [&](const DKPlacedChar& c) {
      const DKFontGlyph glyph = text->font->Glyph(c.code, c.length);
      complete &= glyph.face != nullptr;
      // The horizontal stretch applies to the outline first, then the letter's place on the page.
      // Letters after a missing one are still added, so a caller that gets false has to empty the
      // buffers.
      if (glyph.face) add(glyph.face->Outline(glyph.glyph), dkMatrixConcat({glyph.stretch, 0, 0, 1, 0, 0}, c.matrix));
    });
    return complete;
  }

  void add(const DKGlyphOutline& outline, const DKMatrix& place) {
    // Operators are copied as bare numbers from one enumeration to the other, so their values have
    // to agree.
    static_assert(static_cast<int>(DKGlyphOutline::Close) == static_cast<int>(DKPath::Close));
    // With a step of 0.01, 12.3456 becomes 1235 steps, which is 12.35.
    const auto rounded = [&](double value) { return std::round(value / step_) * step_; };
    for (const Point& each : outline.points) {
      const Point p = dkPointTransform(each, place);
      points_.push_back({rounded(p.x), rounded(p.y)});
    }
    for (const DKGlyphOutline::Op op : outline.ops) {
      // A contour that the font leaves open is closed before the next begins; otherwise a stroked
      // letter would lack its last side.
      if (op == DKGlyphOutline::Move) close();
      ops_.push_back(static_cast<std::uint8_t>(op));
    }
    close();
  }

  void close() {
    if (!ops_.empty() && ops_.back() != DKPath::Close) ops_.push_back(DKPath::Close);
  }

  DKPath take() {
    const DKPath path = dkPathCreate(dkPageGetContent(page_)->pool, ops_, points_);
    // The buffers are emptied here, so the next text cannot inherit these letters.
    drop();
    return path;
  }

  void drop() {
    ops_.clear();
    points_.clear();
  }

  DKPathObject* makePath(const DKText* text) {
    auto* path = dkPageGetContent(page_)->pool.New<DKPathObject>();
    // This copies all that objects have in common, the graphics state included. It also overwrites
    // the kind, which is why that is set afterwards.
    static_cast<DKVisual&>(*path) = *text;
    path->kind = DKVisualKind::Path;
    path->path = take();
    path->fill = text->mode == 0 || text->mode == 2;
    path->stroke = text->mode == 1 || text->mode == 2;
    path->pen = text->pen;
    return path;
  }

  bool convertText(DKGroup* group, DKText* text) {
    // Mode 3 is invisible text. It stays, and is not counted as kept.
    if (text->mode == 3) return false;
    if (!add(text)) {
      kept += text->font && text->font->kind() == DKFont::Kind::Type3 ? 0 : 1;
      // Some letters may be in the buffers already; left there, they would show up in the next
      // path.
      return drop(), false;
    }
    // A text of blanks alone has no operators: it is removed without a path, which still counts as
    // a change.
    if (!ops_.empty()) {
      DKPathObject* path = makePath(text);
      // Linked while the text is still in the list, so that the path takes its place in the
      // painting order.
      dkVisLinkAfter(group, text, path);
      dkVisUpdateBounds(path);
    }
    dkVisRemove(text);
    return true;
  }

  bool convertClip(DKGroup* clip) {
    for (const DKVisual* each = clip->clipTexts; each; each = each->next) {
      // One letter without an outline keeps all texts of this clip, because they clip together.
      // That adds one to the count, however many texts there are.
      if (!add(static_cast<const DKText*>(each))) return ++kept, drop(), false;
    }
    if (ops_.empty()) return drop(), false;  // blanks leave nothing, which an empty path does not
    clip->path = take();
    // With the nonzero rule, letters that overlap form one area; the even-odd rule would cut holes
    // where they cross.
    clip->evenOdd = false;
    clip->clipTexts = nullptr;
    dkVisUpdateBounds(clip);
    return true;
  }

  DKPage* page_;
  const double step_;
  std::vector<std::uint8_t> ops_;
  std::vector<Point> points_;
};

bool hasTexts(const DKGroup* root) {
  const DKVisual* each = root;
  while (each && each->kind != DKVisualKind::Text &&
         !(each->kind == DKVisualKind::Group && static_cast<const DKGroup*>(each)->clipTexts))
    each = dkVisGetNextInTree(each, root);
  return each;
}

void convert(DKPage* page, std::size_t& kept) {
  Outlines outlines(page);
  DKPageContent* content = dkPageGetContent(page);
  const bool namesFonts = dkDictGetDict(page->resources, DKN.Font);  // perhaps without using them
  // A page that merely names fonts in its resources is marked as well, even if no text was
  // converted.
  if (outlines.Convert(content->root) || namesFonts) dkPageSetChanged(page);
  // Looked up after the conversion: as long as one text or text clip is left, fonts borrowed from
  // outer resources are still needed.
  if (!hasTexts(content->root))
    std::erase_if(content->borrowed, [](const auto& each) { return each.first == DKN.Font; });
  kept += outlines.kept;
}

}  // namespace

DKPathObject* dkTextDrawPath(DKPage* page, const DKText* text) {
  return Outlines(page).Draw(text);
}

int dkPageConvertTextObjects(DKPage* page, std::size_t& kept) {
  const auto convertOrKeep = [&](DKPage* each, bool editable) {
    // Content that must not be written anew is only counted, text object by text object, whatever
    // its font or mode.
    const DKGroup* root = dkPageGetContent(each)->root;
    if (editable) return convert(each, kept);
    for (const DKVisual* object = root; object; object = dkVisGetNextInTree(object, root))
      kept += object->kind == DKVisualKind::Text ? 1 : 0;
  };
  convertOrKeep(page, dkPageIsEditable(page));
  return dkPageForEachSheet(page, [&](DKSheet& sheet) {
    convertOrKeep(&sheet.page, sheet.editable);
    return 0;
  });
}

// From the file they need no memory until they are written again.
static int putAside(std::unique_ptr<DKDoc>& doc) {
  std::string path;
  std::unique_ptr<DKDoc> again;
  if (const int error = vnkTmpName(path, "pdf")) return error;
  // The document is replaced only when both saving and opening succeed; until then the old one
  // stays in place. After the swap, pointers to pages or objects of the old document are no longer
  // valid.
  int error = dkDocSave(doc.get(), path);
  if (!error) error = dkDocOpen(path, doc->password, again);
  const VNKErrorGuard guard;
  vnkUnlink(path);  // the open document keeps it readable
  if (!error) doc = std::move(again);
  return error;
}

static std::size_t contentSize(DKDoc* doc, int page) {
  const DKDict* dict = dkDocGetObj(doc, doc->pages[static_cast<std::size_t>(page)].ref).asDict();
  const DKStream* stream = dkDictGet(dict, DKN.Contents).asStream();
  // Contents that are not a single stream count as 0.
  return stream ? stream->length : 0;
}

int dkDocCreateTextOutlines(std::unique_ptr<DKDoc>& doc, VNKProgress* progress, std::size_t& kept) {
  const int count = dkDocGetPageCount(doc.get());
  std::size_t size = 0;
  for (int i = 0; i < count; ++i) {
    if (progress) progress->Status(0, "converting text on page %d...", i + 1);
    if (const int error = dkPageConvertTextObjects(dkDocGetPage(doc.get(), i), kept)) return error;
    dkPageRelease(doc.get(), i);
    size += contentSize(doc.get(), i);
    if (progress && progress->Add(progress->total() / count)) return vnkErrorSet(VNK_CANCEL);
    // With pages of 30 MiB each, the sum is 30, 60, then 90: after the third page the document is
    // put aside and counting starts again at 0.
    if (size < kMostInMemory) continue;
    if (const int error = putAside(doc)) return error;
    size = 0;
  }
  return 0;
}
