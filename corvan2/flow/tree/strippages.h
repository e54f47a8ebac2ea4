// The pages of a strip: without what stands at one place on all of them, and with columns as pages of their own.
#pragma once

#include <cmath>
#include <optional>
#include <span>
#include <unordered_set>
#include <vector>

#include "corvan2/flow/tree/stripcut.h"
#include "corvan2/flow/tree/stripnotes.h"
#include "corvan2/page/tree/linereach.h"
#include "corvan2/page/tree/pagetree.h"

struct DKDoc;
struct DKPage;

/// Whether its pages may be known as a strip. A single one is when it shows where a browser cuts it.
bool vnkDocHasStrip(DKDoc* doc);

/// Or one of the columns of a page.
struct VNKStripPage {
  DKPage* page;
  VNKPageTree tree;
  double begin = 0;                ///< how far below the head of the strip
  std::optional<double> gap = {};  ///< from the last thing above, where that is known
  double left = 0;                 ///< of a column, or of a left page beside the right one before it
  bool under = false;              ///< likewise: something stands above all of them
  std::optional<double> top = {};  ///< where its text begins, unless it does as on others
  bool head = false;               ///< a table goes on below its head, which comes again
};

struct VNKStripPages {
  /// Reads a page and as many behind it. In columns the strip begins with that of a text, or with the first one of the
  /// last page: they may end at one height. `edited`: the lines of its frame, which may stand in a head.
  VNKStripPages(DKPage* first, int behind, const DKVisual* text, const std::unordered_set<const DKVisual*>& edited);

  VNKStripPage& operator[](int page) { return all[static_cast<std::size_t>(page)]; }
  const VNKStripPage& operator[](int page) const { return all[static_cast<std::size_t>(page)]; }
  bool HasColumns() const { return columns > 1; }
  const VNKPageTree& GetEdited() const { return (*this)[edited].tree; }
  /// `x`: where something stands on it.
  int FindPage(const DKPage* page, double x) const;
  /// Whether a text of the first page goes on, there or on the next one. Those in boxes don't.
  bool GoesOn(const VNKNode& text) const;
  /// Whether all are alike, and nothing on them tells that they are no strip.
  bool MayBeStrip() const;
  double TopOf(int page) const;   ///< where text begins there, also on new pages
  double FootOf(int page) const;  ///< and has to end
  double LeftOf(int page) const;  ///< of a column
  double HeightOf(int page) const { return TopOf(page) - FootOf(page); }
  std::vector<double> GetHeights() const;  ///< with that of a new page
  /// The page at whose foot the notes of a text stand: notes below all columns are those of the last one.
  int NotesOf(int page) const;

  /// Pages remember where they were cut, so that text that comes back stands where it was.
  void ReadCut(VNKStripHabits& habits);
  void NoteCut(DKPage* page, const VNKStripHabits& habits,
               std::span<const std::optional<double>> gaps) const;  ///< one for each column

  std::vector<VNKStripPage> all;
  DKPage* before = nullptr;
  int edited = 0;            ///< the page or column that changes
  int columns = 1;           ///< of each page
  bool browser = false;      ///< its program parts titles from their text
  bool more = false;         ///< pages follow
  bool ends = false;         ///< the next page has other columns, and no text goes on there
  bool across = false;       ///< notes stand below all columns of their page
  VNKStripNotes notes;       ///< at their feet
  double top = 0, foot = 0;  ///< of most text
  double whiteAboveNotes = 0;
  double feetTop = -HUGE_VAL;                ///< of what stands below the text of all pages
  double lowest = HUGE_VAL;                  ///< where text of several columns ends on the pages around, as blocks do
  VNKLastLine last;                          ///< on the pages around
  bool filled = false;                       ///< text goes on there
  bool loneFirst = false, loneLast = false;  ///< lines of paragraphs that a page around has by themselves
  struct {
    double base = HUGE_VAL, size = 0;
    std::optional<VNKLineReach> reach = {};
  } lineBefore;  ///< the last one of the page before

 private:
  void readColumns(const DKVisual* text, const std::vector<std::unordered_set<const DKVisual*>>& fixed);
  void findLineBefore(const VNKPageTree& tree);
  void findOuterMargins();

  bool hasOtherNotes_ = false;    ///< there are footnotes that nobody here knows
  bool hasOtherColumns_ = false;  ///< or texts beside each other
  double outer_ = 0;              ///< how far aside text begins on each second page
  bool tables_ = false;           ///< its pages have the same words with other figures
};
