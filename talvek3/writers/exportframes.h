// Frames of text, for files in which they keep their places. The content was read with VNKReadOptions::layout.
#pragma once

#include <span>
#include <vector>

#include "corvan2/doc/items/ditem.h"
#include "talvek3/writers/exportletters.h"

struct ExportFrame {
  /// Copies of its paragraphs. Their indents, tabs, line heights and distances are such that each line comes to where
  /// it was, and count from this frame.
  std::vector<DItem> items;
  /// On the shown page, a little wider than the text, so that lines hold in fonts that are a little wider too. Turned
  /// text has the box that it would have upright, about the same middle.
  Rect box;
  double turn = 0;             ///< against the clock, in degrees
  std::size_t lines = 0;       ///< on the page
  std::vector<double> fits{};  ///< by item: how much wider its letters are than those of its looks, so that lines hold
};

class ExportFrameFinder {
 public:
  /// How far the baseline lies below the top of a line, by the line's height and the size of its letters: each program
  /// has its own way.
  using Ascent = double (*)(double leading, double size);

  /// The content must stay.
  ExportFrameFinder(const VNKContent& content, Ascent ascent, const ExportSteps& steps)
      : content_(content), ascent_(ascent), widths_(content, steps) {}

  /// Those of a page, in the order of its items.
  std::vector<ExportFrame> Find(std::span<const DItem> page) const;
  /// By the numbers of VNKContent::styles.
  const std::vector<ExportLetters>& letters() const { return widths_.looks(); }
  const ExportLetterWidths& widths() const { return widths_; }

 private:
  struct Extent {
    double left, right;
  };
  struct Gap;
  struct Line;
  struct Para;
  bool readPara(const DItem& item, Para& para) const;
  std::vector<DItem> partLine(const DItem& item) const;
  ExportFrame make(std::span<Para> paras) const;
  double place(std::span<Para> paras) const;
  void indent(Para& para, double left, double right) const;
  void findExtent(Para& para) const;
  std::vector<Gap> findGaps(const Para& para, double left) const;
  void fitGaps(Para& para, double left) const;
  void placeLabel(Para& para, double left) const;
  double blankAt(const ParaInfo& para, std::size_t letter) const;

  const VNKContent& content_;
  Ascent ascent_;
  ExportLetterWidths widths_;
};

/// From the middle of letters to their baseline, in sizes. Fonts differ by little.
constexpr double kHalfAscent = 0.34;

/// In Word and its like, where lines have a fixed height.
constexpr double exportWordAscent(double leading, double) {
  return 0.8 * leading;
}

/// For programs in which text stands upright or on its side: the box becomes the one that it fills on the page.
void exportTurnByQuarters(ExportFrame& frame);

/// The items of each frame of a page, in their order.
std::vector<std::span<const DItem>> exportGroupFrames(std::span<const DItem> page);

/// The label of a list item as letters, with what stands behind it.
TextRun exportGetLabel(const ParaInfo& para, ichar behind = u'\t');

/// The letters from `first` to before `end`, counted over all runs.
std::vector<TextRun> exportGetRuns(const ParaInfo& para, std::size_t first, std::size_t end);

/// From one baseline to the next, also where a paragraph has a single line.
double exportGetLeading(const VNKContent& content, const ParaInfo& para);
/// The size of its largest letters.
double exportGetSize(const VNKContent& content, const ParaInfo& para);

/// Calls `use` with each page and its items; ends with the first error.
template <class Use>
int exportForEachPage(const VNKContent& content, const Use& use) {
  std::span<const DItem> rest(content.items);
  for (const VNKPageLook& page : content.pages) {
    std::size_t end = 0;
    while (end < rest.size() && rest[end].page == page.page) ++end;
    if (const int error = use(page, rest.first(end))) return error;
    rest = rest.subspan(end);
  }
  return 0;
}
