#include "corvan2/doc/content/contentpictures.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <utility>
#include <vector>

#include "corvan2/doc/content/figures.h"
#include "corvan2/doc/content/linecharts.h"
#include "corvan2/doc/content/scanmarks.h"
#include "corvan2/doc/items/itemtexts.h"
#include "corvan2/doc/items/pageitems.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/columns/captions.h"
#include "dkd/content/dkimageinfo.h"
#include "dkd/document/dkpage.h"
#include "dkd/file/dkstream.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkfield.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpathgeom.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvisquery.h"

namespace {

constexpr double kThin = 4.5;  // points, of lines

// Signs that are drawn beside texts, as notes and warnings have them. A few filled bars are grounds and lines of cells;
// codes for scanners have many.
bool isSign(const DKVisual* visual) {
  constexpr double kMost = 72;   // points
  constexpr int kMostBars = 12;  // of grounds
  if (visual->kind != DKVisualKind::Group || std::max(visual->bbox.width(), visual->bbox.height()) > kMost)
    return false;
  const auto* group = static_cast<const DKGroup*>(visual);
  int bars = 0;
  bool others = false;
  for (const DKVisual* each = group->first; each; each = dkVisGetNextInTree(each, group)) {
    if (each->kind == DKVisualKind::Text) return false;
    if (each->kind == DKVisualKind::Group || each->kind == DKVisualKind::Mark) continue;
    const auto* path = each->kind == DKVisualKind::Path ? static_cast<const DKPathObject*>(each) : nullptr;
    if (path && path->fill && !path->stroke && dkPathIsRectangle(path->path))
      ++bars;
    else
      others = true;
  }
  return others || bars > kMostBars;
}

// Logos whose round shapes lie on each other, as browsers draw them: none of their parts is a group.
bool isPartOfSign(const DKVisual* visual) {
  constexpr double kLeast = 12, kMost = 72;  // points; smaller ones are bullets
  if (visual->kind != DKVisualKind::Path) return false;
  const auto* path = static_cast<const DKPathObject*>(visual);
  const Rect& box = path->bbox;
  const std::uint8_t* ops = path->path.ops;
  return path->fill && std::min(box.width(), box.height()) >= kLeast && std::max(box.width(), box.height()) <= kMost &&
         std::find(ops, ops + path->path.opCount, DKPath::Curve) != ops + path->path.opCount;
}

// Frames and shadows show what lies below them.
bool isSeeThrough(const DKVisual* image) {
  const DKStream* stream = static_cast<const DKImage*>(image)->stream;
  return stream && (dkDictFind(stream->dict, DKN.SMask) || dkDictFind(stream->dict, DKN.Mask));
}

}  // namespace

void VNKPagePictures::AddToCells(const VNKPage& page, const VNKTableArea& area) {
  const auto isInside = [&area](const DItem& item) { return rectHasPoint(area.box, rectCentre(item.box)); };
  const auto items = items_.content.items.begin() + static_cast<std::ptrdiff_t>(items_.before);
  const bool texts = area.why == VNKTableArea::Placed && !area.grid.ruled;  // beside each other, and no cards
  if (texts || std::none_of(items, items_.content.items.end(), isInside)) return;
  const std::vector<Rect> boxes = imagesIn(area.box);
  const DKMatrix shown = dkMatrixConcat(page.turns[area.grid.turn], items_.shown);
  for (const Rect& box : boxes) {
    const auto cell = std::ranges::find_if(area.grid.cells, [&](const VNKGridCell& each) {
      return rectHasPoint(dkRectTransform(each.box, shown), rectCentre(box));
    });
    if (cell == area.grid.cells.end() || !isPicture(box)) continue;
    std::size_t place = items_.before;
    for (std::size_t i = items_.before; i < items_.size(); ++i) {
      const Rect& other = items_[i].box;
      if (!isInside(items_[i])) continue;
      place = i;
      if (rectCentre(other).y < rectCentre(box).y && rectOverlapX(other, box)) break;
      ++place;
    }
    addPicture(box, place, dkRectTransform(cell->box, shown), {.withText = false, .captions = {}});  // the cell's
    inCells_.push_back(box);
  }
}

void VNKPagePictures::Read(const VNKPage& page) {
  for (const Rect& chart : items_.charts) {
    auto [labels, place] = items_.Take([&](std::size_t i) { return rectHasPoint(chart, rectCentre(items_[i].box)); });
    const auto others = std::ranges::stable_partition(items_.running, [&](const DItem& item) {
      return item.page != items_.index || !rectHasPoint(chart, rectCentre(item.box));
    });
    if (items_.options.onlyTables) std::ranges::move(others, std::back_inserter(labels));
    items_.running.erase(others.begin(), others.end());
    // Labels at its side may have been read before its title.
    constexpr double kTitle = 36;  // points
    const auto isTitle = [&](const DItem& item) {
      return item.box.bottom > chart.top - 1 && item.box.height() < kTitle && rectOverlapX(item.box, chart);
    };
    while (!labels.empty() && place < items_.size() && isTitle(items_[place])) ++place;
    addPicture(chart, place, chart, showing(std::move(labels)));
  }
  for (const VNKColumn& column : page.columns) {
    for (std::size_t at = 0; at < column.blocks.size(); ++at) {
      const VNKBlock& block = page.blocks[column.blocks[at]];
      if (block.kind == VNKBlockKind::Table || (block.kind == VNKBlockKind::Text && !block.drawn.empty()))
        addImagesAround(items_.GetShownBox(page, block.box), items_.GetShownBox(page, column.box));
      if (block.kind == VNKBlockKind::Formula) drawFormula(page, column, at);
      if (block.kind != VNKBlockKind::Picture && !vnkBlockIsLineChart(page, block)) continue;
      const std::vector<std::uint32_t> self{column.blocks[at]};
      for (const std::uint32_t part : block.parts.empty() ? self : block.parts) {
        const Rect box = pictureBox(page, page.blocks[part]);
        const bool chart = vnkBlockIsLineChart(page, page.blocks[part]);
        const auto isShown = [&box](const Rect& figure) { return rectHasPoint(figure, rectCentre(box)); };
        if ((page.blocks[part].kind != VNKBlockKind::Picture && !chart) || IsField(box) || isInCells(box) ||
            std::ranges::any_of(items_.charts, isShown) || isGroundOfCells(page.blocks[part], box))
          continue;
        if (!chart && !isFigure(page.blocks[part]) && !isUnread(page.blocks[part]) &&
            !isPicture(box, vnkBlockIsNamed(page, page.blocks[part]))) {
          addImagesAround(box, items_.GetShownBox(page, column.box));
          continue;
        }
        PictureInfo info = takeShown(box);
        std::ranges::move(takeCaptions(page, page.blocks[part]), std::back_inserter(info.captions));
        addPicture(box, placeBehind(page, column, at, box), items_.GetShownBox(page, column.box), std::move(info));
      }
    }
  }
}

void VNKPagePictures::AddMissed(const VNKPage& page) {
  constexpr double kLeast = 36, kLeastShape = 12;  // points; of a drawing, and of what makes it more than a ground
  struct Drawing {
    Rect box;
    bool shapes = false;
  };
  std::vector<Drawing> drawings;
  const DKGroup* root = dkPageGetContent(items_.page)->root;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    Rect box;
    const bool image = each->kind == DKVisualKind::Image && items_.size() > items_.before;  // else it is a scan
    if ((!image && each->kind != DKVisualKind::Path) || each->hidden || !vnkGetSeenBox(items_.page, each, box))
      continue;
    box = dkRectTransform(box, items_.shown);
    if (std::min(box.width(), box.height()) < kLeastShape) continue;
    Drawing drawing{box, image || !dkPathIsRectangle(static_cast<const DKPathObject*>(each)->path)};
    std::erase_if(drawings, [&drawing](const Drawing& other) {
      if (!rectOverlap(other.box, drawing.box)) return false;
      drawing.box = rectUnion(drawing.box, other.box);
      drawing.shapes |= other.shapes;
      return true;
    });
    drawings.push_back(drawing);
  }
  for (const auto& [box, shapes] : drawings) {
    const auto isShown = [&box](const DItem& item) {
      return !std::holds_alternative<ParaInfo>(item.what) && rectOverlap(item.box, box);
    };
    const auto items = items_.content.items.begin() + static_cast<std::ptrdiff_t>(items_.before);
    if (!shapes || std::min(box.width(), box.height()) < kLeast || IsField(box) || items_.IsInTable(box) ||
        !vnkItemsGetWords(items_, page, box).empty() || std::any_of(items, items_.content.items.end(), isShown))
      continue;
    std::size_t place = items_.before;
    while (place < items_.size() &&
           (rectCentre(items_[place].box).y > rectCentre(box).y || !rectOverlapX(items_[place].box, box)))
      ++place;
    addPicture(box, place, items_.text, {.withText = false, .captions = {}});
  }
}

bool VNKPagePictures::AddScan() {
  constexpr double kMost = 0.5;  // of the page
  const Rect sheet{dkPageGetShownHeight(items_.page), 0, 0, dkPageGetShownWidth(items_.page)};
  for (Rect box : imagesIn(sheet)) {
    if (!rectIntersect(box, box, sheet) || rectArea(box) < kMost * rectArea(sheet)) continue;
    addPicture(box, items_.size(), sheet, {.captions = {}});
    return true;
  }
  return false;
}

void VNKPagePictures::AddScanMarks(const VNKPage& page) {
  for (const Rect& mark : vnkPageFindScanMarks(page, items_.shown)) {
    items_.Take([&](std::size_t i) {
      return items_.GetPara(i) && rectHasPoint(mark, rectCentre(items_[i].box)) &&
             vnkIsMisreadMark(vnkItemGetText(items_[i]));
    });
    std::size_t place = items_.before;
    while (place < items_.size() && items_[place].box.bottom > rectCentre(mark).y) ++place;
    addPicture(mark, place, items_.text, {.withText = false, .captions = {}});
    auto& picture = std::get<PictureInfo>(items_[place].what);
    if (picture.align == DKTLAlign::Centre) continue;
    picture.align = DKTLAlign::Left;
    picture.start = std::max(mark.left - items_.text.left, 0.0);
  }
}

void VNKPagePictures::DrawUnreadable(const VNKPage& page, const std::set<const DKFont*>& fonts) {
  for (const VNKColumn& column : page.columns) {
    for (std::size_t at = 0; at < column.blocks.size(); ++at) {
      const VNKBlock& block = page.blocks[column.blocks[at]];
      std::size_t words = 0, unread = 0;
      for (const std::uint32_t line : block.lines) {
        for (const std::uint32_t word : page.lines[line].words) {
          words += !page.words[word].blank;
          unread += !page.words[word].blank && fonts.contains(page.words[word].text->font);
        }
      }
      if (2 * unread > words) drawText(page, column, at);
    }
  }
}

// Text that is seen as it was, in place of its items. What seems to be blanks at the end of a line may be letters, and
// sums have their limits below them.
void VNKPagePictures::drawText(const VNKPage& page, const VNKColumn& column, std::size_t at) {
  const VNKBlock& block = page.blocks[column.blocks[at]];
  Rect box = items_.GetShownBox(page, block.box);
  const Rect lines = box;
  for (const std::uint32_t line : block.lines) {
    for (const std::uint32_t word : page.lines[line].words)
      box = rectAddRect(box, dkRectTransform(page.words[word].text->bbox, items_.shown));
  }
  const auto boxOf = [&](std::size_t i) { return items_.GetShownBox(page, page.blocks[column.blocks[i]].box); };
  const double above = at > 0 ? boxOf(at - 1).bottom : lines.top,
               below = at + 1 < column.blocks.size() ? boxOf(at + 1).top : lines.bottom;
  box.top = std::min(box.top, std::max(lines.top, above));
  box.bottom = std::max(box.bottom, std::min(lines.bottom, below));
  PictureInfo info = takeShown(box);
  addPicture(box, placeBehind(page, column, at, box), items_.GetShownBox(page, column.box), std::move(info));
}

// In a line of text there is no place for fraction bars, nor for what stands above and below them.
void VNKPagePictures::drawFormula(const VNKPage& page, const VNKColumn& column, std::size_t at) {
  const VNKBlock& block = page.blocks[column.blocks[at]];
  const bool built = block.lines.size() > 1 || !block.drawn.empty();
  if (built && items_.options.drawings && !items_.options.textInPictures) drawText(page, column, at);
}

// Such a shape with another one on it, and no words: these would make it a badge.
bool VNKPagePictures::isLogo(const DKVisual* visual) const {
  if (!isPartOfSign(visual)) return false;
  bool drawn = false;
  const DKGroup* root = dkPageGetContent(items_.page)->root;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    if (each == visual || each->hidden || !rectHasPoint(visual->bbox, rectCentre(each->bbox))) continue;
    if (each->kind == DKVisualKind::Text) return false;
    drawn |= each->kind == DKVisualKind::Path && rectInside(each->bbox, visual->bbox);
  }
  return drawn;
}

// Where images and signs stand on the shown page. Many images are stored in strips.
std::vector<Rect> VNKPagePictures::imagesIn(const Rect& area) const {
  constexpr double kTouch = 0.5;          // points
  constexpr std::size_t kMostParts = 12;  // of logos; diagrams have more
  std::vector<Rect> boxes;
  const DKGroup* root = dkPageGetContent(items_.page)->root;
  std::size_t parts = 0;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) parts += isPartOfSign(each);
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    Rect box;
    if (each->hidden || (each->kind != DKVisualKind::Image && !isSign(each) && (parts > kMostParts || !isLogo(each))))
      continue;
    if (!dkVisGetVisibleRect(items_.page, each, box) || !rectIntersect(box, box, each->bbox)) continue;
    box = dkRectTransform(box, items_.shown);
    if (!rectHasPoint(area, rectCentre(box))) continue;
    std::erase_if(boxes, [&box](const Rect& other) {
      Rect near = other, common;
      rectGrow(near, kTouch, kTouch);
      if (!rectIntersect(common, near, box)) return false;
      box = rectAddRect(box, other);
      return true;
    });
    boxes.push_back(box);
  }
  return boxes;
}

// What seems to be one table may have pictures beside its cells, also a head of texts beside each other, and what seems
// to be a caption its figure above it.
void VNKPagePictures::addImagesAround(const Rect& table, const Rect& column) {
  const auto isInTable = [this](const Rect& box) {
    return std::ranges::any_of(items_.tables, [&box](const VNKTableArea& area) {
      return (area.why != VNKTableArea::Placed || area.grid.ruled) && rectHasPoint(area.box, rectCentre(box));
    });
  };
  for (const Rect& box : imagesIn(table)) {
    const auto isKnown = [&box](const DItem& item) {
      return std::holds_alternative<PictureInfo>(item.what) && rectHasPoint(item.box, rectCentre(box));
    };
    const auto items = items_.content.items.begin() + static_cast<std::ptrdiff_t>(items_.before);
    if (isInCells(box) || isInTable(box) || std::any_of(items, items_.content.items.end(), isKnown) || !isPicture(box))
      continue;
    PictureInfo info = takeShown(box);
    const Point middle = rectCentre(box);
    const auto isBefore = [&](const DItem& each) {
      const Point other = rectCentre(each.box);
      const bool beside = std::holds_alternative<PictureInfo>(each.what) && other.x < middle.x && other.y > box.bottom;
      return each.box.bottom > middle.y || beside;
    };
    std::size_t place = items_.before;
    while (place < items_.size() && isBefore(items_[place])) ++place;
    addPicture(box, place, column, std::move(info));
  }
}

std::vector<DItem> VNKPagePictures::takeCaptions(const VNKPage& page, const VNKBlock& block) {
  std::vector<DItem> captions;
  if (!items_.options.captions) return captions;
  for (const std::uint32_t caption : block.captions) {
    const Rect box = items_.GetShownBox(page, page.blocks[caption].box);
    const auto isIn = [&](std::size_t i) {
      return items_.GetPara(i) && rectHasPoint(box, dkPointTransform(items_.starts[i], items_.shown));
    };
    for (DItem& item : items_.Take(isIn).first) {
      std::get<ParaInfo>(item.what).entity = "Caption";
      captions.push_back(std::move(item));
    }
  }
  return captions;
}

// What is drawn there, and the labels at the edges of a drawing; images have theirs in them. What stands farther
// beside it is text, and lines alone part texts.
Rect VNKPagePictures::pictureBox(const VNKPage& page, const VNKBlock& block) const {
  constexpr double kNear = 18;    // points
  constexpr double kPiece = 0.1;  // of the drawing
  const Rect all = items_.GetShownBox(page, block.box);
  Rect drawn;
  std::vector<Rect> lines;
  bool paths = false;
  for (const DKVisual* visual : block.drawn) {
    Rect box;
    if (!items_.options.drawings && visual->kind == DKVisualKind::Path) continue;
    if (!dkVisGetVisibleRect(items_.page, visual, box)) continue;
    const Rect own = dkRectTransform(visual->bbox, items_.shown);
    box = dkRectTransform(box, items_.shown);
    box = {std::min({box.top, own.top, all.top}), std::max({box.left, own.left, all.left}),
           std::max({box.bottom, own.bottom, all.bottom}), std::min({box.right, own.right, all.right})};
    paths |= visual->kind == DKVisualKind::Path || rectArea(box) < kPiece * rectArea(all);
    if (box.height() > kThin)
      drawn = rectAddRect(drawn, box);
    else
      lines.push_back(box);
  }
  if (!block.captions.empty())  // a circle made of dots, say
    for (const Rect& line : lines) drawn = rectAddRect(drawn, line);
  if (drawn.width() <= 0) return {};
  if (paths && vnkBlockHasAxes(page, block, items_.shown))
    return vnkPageGetWithFrames(page, items_.shown, all);  // names may stand far from their axes
  // What stands beside a narrow picture, from its head to its foot, says what it shows, but for a title.
  constexpr double kHigh = 0.7, kNarrow = 0.5;  // of both together
  constexpr double kTitle = 1.3;                // times the size of the text
  const auto isTitle = [&page](std::uint32_t i) { return page.lines[i].size > kTitle * page.mainSize; };
  if (!block.captions.empty() && !block.lines.empty() && std::ranges::none_of(block.lines, isTitle) &&
      drawn.height() > kHigh * all.height() && drawn.width() < kNarrow * all.width())
    return all;
  // Rules that begin there and run on under or over texts are none of it.
  const Rect solid = drawn;
  for (const Rect& line : lines) {
    const double inside = std::min(line.right, solid.right) - std::max(line.left, solid.left);
    if (inside >= line.width() / 2) drawn = rectAddRect(drawn, line);
  }
  const Rect inside = drawn;
  Rect near = drawn;
  if (paths) rectGrow(near, kNear, kNear);
  for (std::size_t i = items_.before; i < items_.size(); ++i) {
    const Rect& box = items_[i].box;
    const Point centre = rectCentre(box);
    // Large letters beside it are a title. The names of axes stand on their side.
    const double high = std::fabs(std::sin(degToRad(items_[i].turn))) > 0.5 ? box.width() : box.height();
    const bool label = rectHasPoint(inside, centre) || (rectHasPoint(near, centre) && high < kNear);
    if (label && rectHasPoint(all, centre)) drawn = rectAddRect(drawn, box);
  }
  if (paths) drawn = vnkPageGetWithFrames(page, items_.shown, drawn);
  return drawn;
}

bool VNKPagePictures::IsField(const Rect& box) const {
  double covered = 0;
  for (const DKDict* widget : dkPageGetWidgets(items_.page)) {
    const DKFieldKind kind = dkAcroFormGetKind(widget);
    Rect field;
    if (kind == DKFieldKind::Button || kind == DKFieldKind::Signature || !dkAnnotGetRect(widget, field)) continue;
    if (rectIntersect(field, box, dkRectTransform(field, items_.shown))) covered += rectArea(field);
  }
  return covered > rectArea(box) / 2;
}

bool VNKPagePictures::isInCells(const Rect& box) const {
  return std::ranges::any_of(inCells_, [&box](const Rect& each) { return rectHasPoint(box, rectCentre(each)); });
}

// Bars of one height behind a row of a table, whose words stand in its cells.
bool VNKPagePictures::isGroundOfCells(const VNKBlock& block, const Rect& box) const {
  constexpr double kSame = 0.9;  // of its height
  const auto isBar = [&](const DKVisual* visual) {
    return visual->kind == DKVisualKind::Path && static_cast<const DKPathObject*>(visual)->fill &&
           dkRectTransform(visual->bbox, items_.shown).height() > kSame * box.height();
  };
  if (block.drawn.empty() || !std::ranges::all_of(block.drawn, isBar)) return false;
  const auto items = items_.content.items.begin() + static_cast<std::ptrdiff_t>(items_.before);
  return std::any_of(items, items_.content.items.end(), [&box](const DItem& item) {
    const auto* table = std::get_if<VNKTable>(&item.what);
    return table && !table->placed && std::ranges::any_of(table->rows, [&box](const std::vector<VNKTableCell>& row) {
             return std::ranges::any_of(row, [&box](const VNKTableCell& cell) {
               return std::ranges::any_of(
                   cell.items, [&box](const DItem& text) { return rectHasPoint(box, rectCentre(text.box)); });
             });
           });
  });
}

// Letters too small to be read belong to what they stand in, such as a small copy of another page.
bool VNKPagePictures::isTiny(const DItem& item) const {
  if (const auto* para = std::get_if<ParaInfo>(&item.what))
    return std::ranges::all_of(para->runs, [this](const TextRun& run) {
      return items_.content.styles[static_cast<std::size_t>(run.style)].size < items_.options.limits.size;
    });
  const auto* table = std::get_if<VNKTable>(&item.what);
  return table && std::ranges::all_of(table->rows, [this](const std::vector<VNKTableCell>& row) {
           return std::ranges::all_of(row, [this](const VNKTableCell& cell) {
             return std::ranges::all_of(cell.items, [this](const DItem& each) { return isTiny(each); });
           });
         });
}

// A drawing that was placed there as a whole, and that a caption names: what is written in it is a part of it.
bool VNKPagePictures::isFigure(const VNKBlock& block) {
  return !block.captions.empty() && !block.drawn.empty() && std::ranges::all_of(block.drawn, dkVisIsForm);
}

// Letters that nobody can read, however low their line is.
bool VNKPagePictures::isUnread(const VNKBlock& block) {
  return block.lines.empty() && !block.drawn.empty() &&
         std::ranges::all_of(block.drawn, [](const DKVisual* each) { return each->kind == DKVisualKind::Text; });
}

// What lies under whole paragraphs is the ground of a page, and a frame full of words is there for these: no
// pictures, as people want to change the text. Diagrams with a caption may be as full of labels as they like.
bool VNKPagePictures::isPicture(const Rect& box, bool captioned) const {
  constexpr double kLeast = 12;               // points
  constexpr std::size_t kMostLetters = 100;   // of a label
  constexpr std::ptrdiff_t kLeastBlanks = 5;  // of a sentence
  constexpr std::size_t kLeastLetters = 6;    // of words that are no signs of a drawing
  constexpr double kMostText = 0.15;          // of a picture
  const auto lies = [&](const DItem& item) { return rectHasPoint(box, rectCentre(item.box)) && !isTiny(item); };
  const auto isLabel = [](const DItem& item) {
    if (!std::holds_alternative<ParaInfo>(item.what)) return false;
    const istr text = vnkItemGetText(item);
    const bool sentence = text.ends_with(u'.') && std::ranges::count(text, u' ') >= kLeastBlanks;
    return text.size() <= kMostLetters && !sentence;
  };
  if (std::min(box.width(), box.height()) < kLeast) return false;
  const auto items = items_.content.items.begin() + static_cast<std::ptrdiff_t>(items_.before);
  // Coloured bars from edge to edge are there for the titles on them.
  constexpr double kAcross = 0.9, kFlat = 0.3;  // of the page
  if (box.width() > kAcross * dkPageGetShownWidth(items_.page) &&
      box.height() < kFlat * dkPageGetShownHeight(items_.page) && std::any_of(items, items_.content.items.end(), lies))
    return false;
  if (std::any_of(items, items_.content.items.end(), [&](const DItem& item) { return lies(item) && !isLabel(item); }))
    return false;
  if (captioned) return true;
  // Headers and footers say what stands in a box there. A logo has its name.
  if (std::ranges::count_if(items_.running, [&](const DItem& item) {
        return item.page == items_.index && lies(item) && vnkItemGetText(item).size() >= kLeastLetters;
      }) > 1)
    return false;
  double text = 0;
  std::vector<double> begins;
  std::for_each(items, items_.content.items.end(), [&](const DItem& item) {
    if (!lies(item) || vnkItemGetText(item).size() < kLeastLetters) return;
    text += rectArea(item.box);
    begins.push_back(item.box.left);
  });
  // What is drawn all over a page is its ground where most texts begin below each other, as in a CV with a curve.
  constexpr double kWhole = 0.7;  // of the page
  if (rectArea(box) > kWhole * dkPageGetShownWidth(items_.page) * dkPageGetShownHeight(items_.page)) {
    const auto below = std::ranges::count_if(begins, [&](double at) {
      return std::ranges::count_if(begins, [at](double each) { return vnkIsNear(each, at); }) > 2;
    });
    if (below > 0 && 2 * below >= std::ssize(begins)) return false;
  }
  return text <= kMostText * rectArea(box);
}

// The picture shows what is written in it. Spreadsheets have no pictures, but all words where they stand.
PictureInfo VNKPagePictures::showing(std::vector<DItem> texts) const {
  if (items_.options.onlyTables) return {.captions = std::move(texts)};
  return {.words = vnkItemsGetText(texts), .captions = {}};
}
PictureInfo VNKPagePictures::takeShown(const Rect& box) {
  if (items_.options.textInPictures) return {.withText = false, .captions = {}};
  return showing(items_.Take([&](std::size_t i) { return rectHasPoint(box, rectCentre(items_[i].box)); }).first);
}

// The text that goes on beside a picture began before it.
std::size_t VNKPagePictures::placeBehind(const VNKPage& page, const VNKColumn& column, std::size_t block,
                                         const Rect& picture) const {
  const auto isOf = [&](std::size_t i, std::size_t other) {
    const Rect box = items_.GetShownBox(page, page.blocks[column.blocks[other]].box);
    if (items_.GetPara(i)) return rectHasPoint(box, dkPointTransform(items_.starts[i], items_.shown));
    return rectHasPoint(box, rectCentre(items_[i].box)) || rectHasPoint(items_[i].box, rectCentre(box));
  };
  // The title right below a logo belongs to its block.
  for (std::size_t i = items_.before; i < items_.size(); ++i)
    if (isOf(i, block) && items_[i].box.top < rectCentre(picture).y) return i;
  for (std::size_t next = block + 1; next < column.blocks.size(); ++next)
    for (std::size_t i = items_.before; i < items_.size(); ++i)
      if (isOf(i, next)) return i;
  for (std::size_t last = block; last-- > 0;)
    for (std::size_t i = items_.size(); i-- > items_.before;)
      if (isOf(i, last)) return i + 1;
  // Alone in its column it stands before what is below it.
  for (std::size_t i = items_.before; i < items_.size(); ++i)
    if (rectCentre(items_[i].box).y < rectCentre(picture).y && rectOverlapX(items_[i].box, picture)) return i;
  return items_.size();
}

// Whether letters that reach into a picture are those of a text beside it. Text may also run around the whole picture.
bool VNKPagePictures::isTextBeside(const Rect& ink, const Rect& picture) const {
  const Point middle = rectCentre(dkRectTransform(ink, items_.shown));
  const auto items = items_.content.items.begin() + static_cast<std::ptrdiff_t>(items_.before);
  return std::any_of(items, items_.content.items.end(), [&](const DItem& item) {
    return !std::holds_alternative<PictureInfo>(item.what) && rectHasPoint(item.box, middle) &&
           !rectInsideTol(picture, item.box, 0);
  });
}

// An image that fills a picture, with nothing over it but what stands in the text, by its number; -1 for none.
int VNKPagePictures::findImage(const Rect& box) const {
  constexpr double kTouch = 0.5;  // points
  const DKVisual* found = nullptr;
  bool below = false;  // another one is
  const DKGroup* root = dkPageGetContent(items_.page)->root;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    if (each->kind == DKVisualKind::Group || each->kind == DKVisualKind::Mark || each->hidden) continue;
    Rect seen, common;
    const auto touches = [&](const Rect& own) {
      if (!dkVisGetVisibleRect(items_.page, each, seen) || !rectIntersect(seen, seen, own)) return false;
      seen = dkRectTransform(seen, items_.shown);
      return rectIntersect(common, seen, box) && std::min(common.width(), common.height()) >= kTouch;
    };
    if (!touches(each->bbox)) continue;
    if (Rect ink; each->kind == DKVisualKind::Text &&
                  (!dkTextGetInk(static_cast<const DKText*>(each), ink) || !touches(ink) || isTextBeside(ink, box)))
      continue;
    const bool fills = rectInsideTol(seen, box, kVNKNear) && rectInsideTol(box, seen, kVNKNear);
    const bool whole = each->kind == DKVisualKind::Image && fills && !(below && isSeeThrough(each));
    found = whole ? each : nullptr;
    below |= each->kind == DKVisualKind::Image;
  }
  const std::vector<DKImage*> images = dkPageGetImageArray(items_.page, true);
  const auto at = std::ranges::find(images, found);
  return found && at != images.end() ? static_cast<int>(at - images.begin()) : -1;
}

void VNKPagePictures::addPicture(const Rect& box, std::size_t place, const Rect& column, PictureInfo info) {
  DItem item;
  item.page = items_.index;
  item.box = box;
  info.object = findImage(box);
  Rect room = column;
  if (items_.text.width() > 0) {
    room.left = std::max(column.left, items_.text.left);
    room.right = std::min(column.right, items_.text.right);
  }
  info.align = vnkAlignIn(room, box);
  item.what = std::move(info);
  // The text above was as far from the one below as the picture is high.
  DItem* above = place > 0 ? &items_[place - 1] : nullptr;
  if (auto* para = above && above->page == items_.index ? std::get_if<ParaInfo>(&above->what) : nullptr;
      para && rectOverlapX(above->box, box) && above->box.bottom > rectCentre(box).y)
    para->props.spaceAfter = std::clamp(above->box.bottom - box.top, 0.0, kVNKMostWhite);
  items_.Insert(place, std::move(item));
}

istr vnkItemsGetWords(const VNKPageItems& items, const VNKPage& page, const Rect& box) {
  istr words;
  for (const VNKLine& line : page.lines) {
    const DKMatrix turn = dkMatrixConcat(page.turns[line.turn], items.shown);
    if (!rectHasPoint(box, rectCentre(dkRectTransform({line.top, line.left, line.bottom, line.right}, turn)))) continue;
    if (!words.empty()) words += u' ';
    words += vnkLineText(page, line);
  }
  std::ranges::replace(words, u'\t', u' ');
  return words;
}
