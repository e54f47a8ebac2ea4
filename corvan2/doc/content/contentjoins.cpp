/*
 * Changes the items of a page in place and in their order: pieces of one text are joined with
 * their neighbours, doubles are dropped, frames and distances are set, and placed tables that are
 * really texts side by side are taken apart. The page's own items begin at items.before, and what
 * stands before that index belongs to what was read earlier. The joins of words and of pages reach
 * back over that border. vnkContentJoinShortLines instead goes through a whole VNKContent and
 * builds its list of items anew.
 */
#include "corvan2/doc/content/contentjoins.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>
#include <utility>

#include "corvan2/doc/content/contentheads.h"
#include "corvan2/doc/items/itemtexts.h"
#include "corvan2/doc/items/pageitems.h"
#include "corvan2/doc/items/paratext.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/hyphens.h"
#include "corvan2/page/basics/labels.h"
#include "dkd/layout/dklists.h"
#include "global/ichartype.h"

void vnkItemsDropShadows(VNKPageItems& items) {
  constexpr double kFarthest = 0.25;  // ems
  std::multimap<istr, std::size_t> seen;
  std::set<std::size_t> shadows;
  for (std::size_t i = items.before; i < items.size(); ++i) {
    const ParaInfo* para = items.GetPara(i);
    const istr text = para ? vnkItemGetText(items[i]) : istr();
    if (text.empty()) continue;
    // The tolerance grows with the letters: a size of 12 allows 3 points, so the same word further
    // off stays a text of its own.
    const double most = kFarthest * items.GetSize(*para);
    const auto [first, end] = seen.equal_range(text);
    // The earlier of two equal texts is dropped and the later one stays. Dropped ones remain in
    // `seen`, so a third copy is compared with both.
    for (auto each = first; each != end; ++each)
      if (rectInsideTol(items[each->second].box, items[i].box, most)) shadows.insert(each->second);
    seen.emplace(text, i);
  }
  // Taken out after the loop, because the indices in `seen` and `shadows` would no longer fit if
  // items went earlier.
  if (!shadows.empty()) items.Take([&shadows](std::size_t i) { return shadows.contains(i); });
}

// Each item is compared with the one before it. A joined pair lives on in the right item and the
// left one is erased, so a line in three pieces grows together step by step.
void vnkItemsJoinLines(VNKPageItems& items) {
  constexpr double kFarthest = 40;                            // points
  constexpr double kTouch = 0.05, kBlank = 0.4, kLine = 1.6;  // ems
  const auto isLevel = [&](const DItem& item) { return std::fabs(item.turn) <= items.options.limits.angle; };
  for (std::size_t i = items.before + 1; i < items.size(); ++i) {
    DItem &left = items[i - 1], &right = items[i];
    // Pieces with different turns may come in the wrong order. The starts are swapped along with
    // the items, as both are read by the same index, and `left` and `right` then name the right
    // places again.
    if (items.options.limits.angle > 0 && left.turn != right.turn &&
        vnkIsNear(items.starts[i - 1].y, items.starts[i].y) && right.box.right < left.box.left) {
      std::swap(left, right);
      std::swap(items.starts[i - 1], items.starts[i]);
    }
    auto *head = std::get_if<ParaInfo>(&left.what), *para = std::get_if<ParaInfo>(&right.what);
    if (!head || !para || head->runs.empty() || para->runs.empty() || !isLevel(left) || !isLevel(right)) continue;
    if (items.IsInTable(left.box) || items.IsInTable(right.box)) continue;
    const double gap = right.box.left - left.box.right,
                 size = items.content.styles[static_cast<std::size_t>(head->runs.back().style)].size;
    const istr text = vnkItemGetText(left);
    // A bullet becomes a real label unless the options want labels in the text or the paragraph
    // has one already.
    const bool bullet =
        dkTLLabelGetKind(text) == DKTLList::Bullets && para->label.empty() && !items.options.HasLabelsInText();
    const bool label = gap < kFarthest && (bullet || vnkIsLabelAlone(text));
    // Without a label the pieces must nearly touch, and the left one must be a single line: at
    // size 10 the gap is under 4 and the height under 16.
    const bool touches = gap < kBlank * size && left.box.height() < kLine * size;
    // A gap below -1 means that the boxes overlap by more than rounding explains, so they aren't
    // pieces of one line.
    if (!vnkIsNear(items.starts[i - 1].y, items.starts[i].y) || gap < -1 || (!label && !touches)) continue;
    if (label && bullet) {
      para->label = text;
      para->labelStyle = head->runs.front().style;
      para->props.list = DKTLList::Bullets;
      para->props.level = 1;
    } else {
      // What was taken for its label is text.
      const bool hangs = label && gap > kBlank * size && para->props.start > head->props.first;
      // At size 10, a label 12 points before a hanging text gets a tab. Pieces without a label get
      // a blank at a gap of 2 and nothing at 0.3, where a word goes on.
      istr between = hangs ? u"\t" : label || gap > kTouch * size ? u" " : u"";
      if (!para->label.empty()) between += para->label + u' ';
      // The separator goes into the last run of the left piece before its runs are copied, so it
      // has the style of that piece.
      head->runs.back().text += between;
      para->runs.insert(para->runs.begin(), head->runs.begin(), head->runs.end());
      para->label = head->label;
      para->labelStyle = head->labelStyle;
      para->firstItem = head->firstItem;
      para->props.list = head->props.list;
      para->props.level = head->props.level;
    }
    para->props.first = head->props.first;
    // Behind a label, further lines go on below the text, so the right piece keeps its start.
    // Otherwise they begin where the left piece has them.
    if (!label) para->props.start = head->props.start;
    right.box = rectAddRect(right.box, left.box);
    items.starts[i] = items.starts[i - 1];
    // Steps back onto the joined item, so that the next round compares it with the one that
    // follows.
    items.Erase(--i);
  }
}

// Whether a paragraph ends within a word, and others begin in one.
static bool endsInWord(const istr& text) {
  // The letter before the hyphen is needed: "trans-" ends within a word, "1990-" doesn't.
  return text.size() > 2 && (text.back() == u'-' || text.back() == u'\u2010') && vnkIsAlpha(text[text.size() - 2]);
}
static bool beginsInWord(const istr& text) {
  // The second letter keeps out a word of one letter, as in "a house".
  return text.size() > 1 && vnkIsLower(text[0]) && vnkIsAlpha(text[1]);
}

void vnkItemsJoinWords(VNKPageItems& items, const VNKVocabulary& known) {
  constexpr std::size_t kMostBetween = 3;  // notes, pictures with their captions
  const auto isText = [&items](std::size_t i) {
    const ParaInfo* para = items.GetPara(i);
    return para && para->props.list == DKTLList::None && !para->props.keepLines && !items.IsInTable(items[i].box);
  };
  // Begins one item early, so that a word cut at the end of what was read before finds its rest
  // here. At 0 there is none, and the subtraction would wrap around.
  for (std::size_t i = items.before > 0 ? items.before - 1 : 0; i < items.size(); ++i) {
    const istr text = items.GetPara(i) && !items.GetPara(i)->props.keepLines ? vnkItemGetText(items[i]) : istr();
    if (!endsInWord(text)) continue;
    // For item 10 this looks at 11 to 14, thus past three others at most. One that doesn't fit is
    // passed over and the search goes on.
    for (std::size_t next = i + 1; next < std::min(items.size(), i + 2 + kMostBetween); ++next) {
      // Within one frame a hyphen at the end isn't the break of a column, so the rest must stand
      // in another frame.
      if (!isText(next) || items[next].frame == items[i].frame) continue;
      ParaInfo &para = *items.GetPara(i), &rest = *items.GetPara(next);
      const istr behind = vnkItemGetText(items[next]);
      if (!beginsInWord(behind) || !vnkIsSameSize(items.GetSize(para), items.GetSize(rest))) continue;
      // The halves are joined without a blank in either case. The known words decide whether the
      // hyphen goes, or stays as part of a compound.
      if (vnkHyphenJoin(known, text.substr(0, text.size() - 1), behind)) para.runs.back().text.pop_back();
      para.runs.insert(para.runs.end(), rest.runs.begin(), rest.runs.end());
      para.props.spaceAfter = rest.props.spaceAfter;
      // `rest` refers to this item, so its runs and its white space are taken over before. The
      // loop ends here, as one paragraph gets one continuation.
      items.Erase(next);
      break;
    }
  }
}

// Looks forward from the border for the first text of this page and backward for the last text
// before it, then joins the two if everything fits. At most one pair is joined in a call.
void vnkItemsJoinPages(VNKPageItems& items) {
  constexpr double kLines = 1.5;  // of the first part, at least
  const auto isCaption = [&items](std::size_t i) {
    // The check of the range lets isPlaced ask for the item behind the last one.
    return i < items.size() && items.GetPara(i) && vnkGetCaptionLabel(vnkItemGetText(items[i])) > 0;
  };
  // Formulas and small tables stand within a sentence, others where they had room.
  const auto isPlaced = [&](std::size_t i) {
    const auto* picture = std::get_if<PictureInfo>(&items[i].what);
    // A caption directly before or behind counts as well. A picture without caption or object
    // isn't passed over, so it ends the search and prevents the join.
    const bool captioned = isCaption(i) || isCaption(i + 1) || (i > 0 && isCaption(i - 1));
    return picture ? picture->object >= 0 || !picture->captions.empty() || captioned
                   : isCaption(i) || (!items.GetPara(i) && captioned);
  };
  const auto isText = [&items](std::size_t i) {
    const ParaInfo* para = items.GetPara(i);
    return para && !para->runs.empty() && !para->props.keepLines && para->props.align != DKTLAlign::Centre;
  };
  std::size_t next = items.before, last = items.before;
  while (next < items.size() && isPlaced(next)) ++next;
  if (next == items.size() || !isText(next) || items.GetPara(next)->props.list != DKTLList::None) return;
  const ParaInfo& rest = *items.GetPara(next);
  const double size = items.GetSize(rest);
  // Notes are known by letters smaller than those of the text that begins this page, so that text
  // has to be found first.
  const auto isNote = [&](std::size_t i) {
    return items.GetPara(i) && items.GetSize(*items.GetPara(i)) < size - kVNKSameSize;
  };
  while (last > 0 && (isPlaced(last - 1) || isNote(last - 1))) --last;
  // The text must come from the page directly before: with items.index 5, from page 4. Across a
  // page without text nothing is joined.
  if (last == 0 || !isText(last - 1) || items[last - 1].page + 1 != items.index) return;
  ParaInfo& para = *items.GetPara(last - 1);
  const istr text = vnkItemGetText(items[last - 1]), behind = vnkItemGetText(items[next]);
  const auto lookOf = [&items](const TextRun& run) -> const CharStyle& {
    return items.content.styles[static_cast<std::size_t>(run.style)];
  };
  const CharStyle &end = lookOf(para.runs.back()), &begin = lookOf(rest.runs.front());
  // The height keeps out single lines such as titles: with a leading of 12 the first part must be
  // taller than 18 points.
  const bool alike = vnkIsSameSize(items.GetSize(para), size) && end.family == begin.family && end.bold == begin.bold &&
                     items[last - 1].box.height() > kLines * para.props.leading;
  // "the old house," goes on with "which", but neither a full stop at the end nor a capital at the
  // beginning lets a sentence go on.
  const bool goesOn = (vnkIsAlpha(text.back()) || text.back() == u',') && vnkIsLower(behind[0]);
  if (!alike || !goesOn) return;
  // Must come before the erasing, as `rest` refers to the item that goes.
  vnkParaAppend(para, rest);
  items.Erase(next);
  items.goesOn = true;
  if (!items.content.pages.empty()) items.content.pages.back().runs = true;
}

void vnkItemsJoinCentred(VNKPageItems& items) {
  for (std::size_t i = items.before + 1; i < items.size();) {
    ParaInfo *above = items.GetPara(i - 1), *para = items.GetPara(i);
    const bool joins = above && para && above->props.align == DKTLAlign::Centre &&
                       para->props.align == DKTLAlign::Centre && !items.IsInTable(items[i].box) &&
                       std::fabs(items.GetSize(*above) - items.GetSize(*para)) <= items.options.limits.centredSizes;
    // The index moves on only where nothing was joined, so a grown paragraph is compared with the
    // next line, too.
    if (!joins) {
      ++i;
      continue;
    }
    vnkParaAppend(*above, *para);
    items[i - 1].box = rectAddRect(items[i - 1].box, items[i].box);
    items.Erase(i);
  }
}

// `frame` is the number that the item before came with, `own` the one given out now. They differ
// once a frame has been parted.
void vnkItemsPartFrames(VNKPageItems& items) {
  constexpr double kFarthest = 6;  // lines
  int frame = -1, own = -1;
  for (std::size_t i = items.before; i < items.size(); ++i) {
    DItem& item = items[i];
    const auto* para = std::get_if<ParaInfo>(&item.what);
    if (std::exchange(frame, item.frame) != item.frame || !para) {
      own = item.frame;
      continue;
    }
    const DItem& above = items[i - 1];
    const auto& other = std::get<ParaInfo>(above.what);
    const double line = other.lines.back().ascent - other.lines.back().descent;
    // 1 where the boxes touch, 0 at six lines, and less beyond. A line counts as at least 1, so
    // that this never divides by 0.
    const double near = 1 - std::max(above.box.bottom - item.box.top, 0.0) / (kFarthest * std::max(line, 1.0));
    // Other sizes make texts seem farther: lines of 12 with 36 between them give 0.5, and with
    // sizes 10 and 12 that becomes 0.5 / 3, about 0.17. A new frame begins when the limit isn't
    // exceeded.
    if (near / (1 + std::fabs(items.GetSize(other) - items.GetSize(*para))) <= items.options.limits.frame)
      own = items.frameCount++;
    // Paragraphs that follow closely inherit the new number, until the next gap or the next frame
    // they came with.
    item.frame = own;
  }
}

void vnkItemsKeepDistances(VNKPageItems& items) {
  constexpr double kLine = 0.3;  // of a line, by which its letters may be lower
  for (std::size_t i = items.before + 1; i < items.size(); ++i) {
    DItem &above = items[i - 1], &below = items[i];
    const bool isBesideTable =
        std::holds_alternative<VNKTable>(above.what) || std::holds_alternative<VNKTable>(below.what);
    // Coordinates grow upwards, so this is the gap between the two. Beside a table, white that the
    // lower item has above it is taken off, or it would count twice. Overlaps give 0.
    const double distance = std::clamp(
        above.box.bottom - below.box.top - (isBesideTable ? vnkItemGetWhiteAbove(below) : 0), 0.0, kVNKMostWhite);
    // Next to a table the distance is set outright. Between paragraphs it can only lower what is
    // there: a distance of 5 and a leading of 12 allow 8.6 at most.
    if (auto* table = std::get_if<VNKTable>(&above.what))
      table->spaceAfter = distance;
    else if (auto* para = std::get_if<ParaInfo>(&above.what); para && std::holds_alternative<VNKTable>(below.what))
      para->props.spaceAfter = distance;
    else if (para && below.box.top < rectCentre(above.box).y)  // a date at the right was passed over before
      para->props.spaceAfter = std::min(para->props.spaceAfter, distance + kLine * para->props.leading);
  }
}

void vnkContentJoinShortLines(VNKContent& content) {
  constexpr double kWhite = 0.25, kOneLine = 1.8;  // sizes
  const auto sizeOf = [&content](const ParaInfo& para) {
    double size = 0;
    for (const TextRun& run : para.runs)
      size = std::max(size, content.styles[static_cast<std::size_t>(run.style)].size);
    return size;
  };
  // What has a line, a label or an indent of its own says by that where it begins.
  const auto isLine = [&](const DItem& item) {
    const auto* para = std::get_if<ParaInfo>(&item.what);
    return para && !para->runs.empty() && para->heading == 0 && para->label.empty() && !para->newPage &&
           !para->ruleAbove && !para->ruleBelow && para->props.first <= para->props.start &&
           item.box.height() < kOneLine * sizeOf(*para);
  };
  // Both must be paragraphs, which isLine has made sure of for each. Centred lines are compared by
  // their middles with twice the tolerance, others by the edge they are aligned to.
  const auto standsBelow = [](const DItem& above, const DItem& item) {
    const DKTLAlign align = std::get<ParaInfo>(item.what).props.align;
    if (above.page != item.page || std::get<ParaInfo>(above.what).props.align != align) return false;
    if (align == DKTLAlign::Centre) return std::fabs(rectCentre(above.box).x - rectCentre(item.box).x) < 2 * kVNKNear;
    return align == DKTLAlign::Right ? vnkIsNear(above.box.right, item.box.right)
                                     : vnkIsNear(above.box.left, item.box.left);
  };
  std::vector<DItem> joined;
  // A copy of the line itself, since the box of the joined paragraph grows and its edges would no
  // longer be those of one line.
  DItem last;  // of the lines that the paragraph has so far
  bool open = false;
  for (DItem& item : content.items) {
    const bool line = isLine(item);
    // An item with targets begins its own paragraph. While `open` is set, `joined` isn't empty and
    // ends with a paragraph.
    if (line && open && standsBelow(last, item) && item.targets.empty()) {
      auto &above = std::get<ParaInfo>(joined.back().what), &para = std::get<ParaInfo>(item.what);
      // At size 10 the white between the lines must be less than 2.5.
      if (above.props.spaceAfter < kWhite * sizeOf(para)) {
        last = item;
        // The line is ended before the next one is appended, so the break stands between them.
        vnkParaEndLine(above);
        vnkParaAppend(above, para);
        joined.back().box = rectUnion(joined.back().box, item.box);
        continue;
      }
    }
    // A line that couldn't be joined opens a paragraph of its own, and anything else closes the
    // one before.
    open = line;
    if (line) last = item;
    joined.push_back(std::move(item));
  }
  content.items = std::move(joined);
}

static bool vnkIsFigures(const VNKTableCell& cell) {
  constexpr double kMost = 0.6;
  const auto isFigure = [](const DItem& item) {
    return std::holds_alternative<ParaInfo>(item.what) && !vnkHasLetter(vnkItemGetText(item));
  };
  // Two of three items without letters are enough, one of two isn't. An empty cell has no figures.
  return static_cast<double>(std::ranges::count_if(cell.items, isFigure)) >
         kMost * static_cast<double>(cell.items.size());
}

// Figures below each other in one cell, and the labels or units in those before it, are rows that stand close. So are
// words with what they mean, which may take more lines.
static std::vector<std::vector<VNKTableCell>> vnkPartCloseRows(std::vector<VNKTableCell>& row) {
  constexpr double kLines = 1.6;
  const std::size_t count = row.front().items.size();
  bool close = std::ranges::any_of(row, vnkIsFigures);
  for (const VNKTableCell& cell : row) {
    if (cell.items.size() != count || cell.columnSpan > 1) return {};
    for (std::size_t i = 0; i < count; ++i) {
      const Rect &label = row.front().items[i].box, &box = cell.items[i].box;
      if (!vnkIsSameWall(box.top, label.top)) return {};
      // Words with their meaning show by height: beside a label of 12 points, a text taller than
      // 19.2 makes the rows close even without figures.
      close |= box.height() > kLines * label.height();
    }
  }
  if (!close) return {};
  std::vector<std::vector<VNKTableCell>> rows(count);
  // Item i of each cell goes to row i, so three cells of four items become four rows of three
  // cells.
  for (VNKTableCell& cell : row)
    for (std::size_t i = 0; i < count; ++i) rows[i].emplace_back().items.push_back(std::move(cell.items[i]));
  return rows;
}

void vnkItemsReadInTurn(VNKPageItems& items) {
  // A price, a date or a number beside some lines makes a row with them.
  const auto areTexts = [](const std::vector<VNKTableCell>& row) {
    // At least two cells must have several items, and one cell with a single item or figures is
    // enough to keep the row a table. Empty cells don't matter.
    return std::ranges::count_if(row, [](const VNKTableCell& cell) { return cell.items.size() > 1; }) > 1 &&
           std::ranges::none_of(row,
                                [](const VNKTableCell& cell) { return cell.items.size() == 1 || vnkIsFigures(cell); });
  };
  const auto hasLines = [](const std::vector<VNKTableCell>& row) {
    return std::ranges::count_if(row, [](const VNKTableCell& cell) { return cell.items.size() > 1; }) > 1;
  };
  for (std::size_t i = items.before; i < items.size(); ++i) {
    auto* found = std::get_if<VNKTable>(&items[i].what);
    if (!found || !found->placed || std::ranges::none_of(found->rows, hasLines)) continue;
    DItem table = std::move(items[i]);
    items.Erase(i);
    std::vector<std::vector<VNKTableCell>> rows;
    // The rows are taken out of `table`, which stays as an empty pattern that is cheap to copy for
    // each part.
    for (std::vector<VNKTableCell>& row : std::exchange(std::get<VNKTable>(table.what).rows, {})) {
      std::vector<std::vector<VNKTableCell>> close;
      if (row.size() > 1 && row.front().items.size() > 1) close = vnkPartCloseRows(row);
      if (close.empty()) close.push_back(std::move(row));
      std::ranges::move(close, std::back_inserter(rows));
    }
    for (auto row = rows.begin(); row != rows.end();) {
      if (areTexts(*row)) {
        // A cell is read to its end before the next one begins, and its items take the place where
        // the table stood.
        for (VNKTableCell& cell : *row++)
          for (DItem& item : cell.items) items.Insert(i++, std::move(item));
        continue;
      }
      // Rows up to the next row of texts stay together: texts, two rows of figures and texts again
      // give paragraphs, one table of two rows, and paragraphs.
      const auto end = std::find_if(row, rows.end(), areTexts);
      DItem part = table;
      std::get<VNKTable>(part.what).rows.assign(std::make_move_iterator(row), std::make_move_iterator(end));
      items.Insert(i++, std::move(part));
      row = end;
    }
    // `i` stands behind the last part put in, and the loop will add one. Without this step the
    // item after the table would be missed.
    --i;
  }
}
