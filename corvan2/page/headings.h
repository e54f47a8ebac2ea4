// The headings of a document, and how they are ranked.
//
// One page can't tell: whether letters are large shows beside those of all other pages. So pages are added one by one,
// and the ranks come when all are there.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "global/ichar.h"
#include "global/quad.h"

struct DKDoc;
struct VNKPage;
class VNKProgress;

struct VNKHeading {
  int page = 0;               ///< from 0
  int rank = 1;               ///< 1 is the highest; none is left out
  istr title;                 ///< on one line
  std::vector<Point> starts;  ///< in page space: where its lines begin, on their baselines
  Rect box;                   ///< of all its lines, in page space
  std::string font;           ///< as dkFontFaceKey gives it
};

struct VNKHeadings {
  std::vector<VNKHeading> all;  ///< in reading order
  /// The heading with a line that begins there; nullptr when it is none.
  const VNKHeading* Find(int page, Point start) const;
};

struct VNKHeadingSources {
  bool tags = true;                     ///< what the author's program said
  bool outline = true;                  ///< bookmarks whose title stands on their page
  std::vector<std::string> fonts = {};  ///< only headings in these, as dkFontFaceKey gives them; empty: in any
};

class VNKHeadingFinder {
 public:
  VNKHeadingFinder();
  ~VNKHeadingFinder();
  VNKHeadingFinder(const VNKHeadingFinder&) = delete;
  VNKHeadingFinder& operator=(const VNKHeadingFinder&) = delete;

  std::size_t mostWords = 30;  ///< in a heading

  /// Pages come in their order. What it needs of them is copied.
  void Add(const VNKPage& page, int index);
  VNKHeadings Find(DKDoc* doc, const VNKHeadingSources& sources = {}) const;

 private:
  struct Data;
  std::unique_ptr<Data> data_;
};

/// Reads all pages from `first` on, and lets those go that were not read before. Returns 0 or an error code.
int vnkDocFindHeadings(DKDoc* doc, int first, const VNKHeadingSources& sources, VNKProgress* progress,
                       VNKHeadings& found);
