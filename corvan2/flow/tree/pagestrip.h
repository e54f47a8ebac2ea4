// Pages behind each other as the one strip that they were before their program cut it.
//
// What stands at one place on all pages, such as heads and feet, has no part in it. How the program cuts is learnt from
// the pages as they are, and trusted only when the same cut gives these pages again.
#pragma once

#include <cmath>
#include <optional>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "corvan2/flow/tree/stripcut.h"
#include "corvan2/flow/tree/stripnotes.h"
#include "corvan2/flow/tree/strippush.h"
#include "corvan2/flow/tree/treemoves.h"

struct DKDoc;
struct DKPage;

/// What a thing of the strip is on its pages.
struct VNKStripItem {
  struct Piece {
    int page;
    DKVisual* visual;
    Rect box;
  };
  int page = 0;                       ///< the first one, counted from the head of the strip
  double at = 0;                      ///< how far below the head of that page it stands
  const VNKNode* node = nullptr;      ///< in the tree of that page; none of a new line
  std::vector<Piece> pieces{};        ///< of a ground: one for each page
  std::optional<std::size_t> line{};  ///< of an edited text
};

/// A line of an edited text, where its page had it if that had no end.
struct VNKStripLine {
  const VNKNode* node;  ///< that showed it before; nullptr for a new one
  int page;
  double base, size, left, right;
  bool begins;                   ///< a paragraph
  std::vector<istr> signs = {};  ///< of footnotes
};

/// Whether its pages may be known as a strip. A single one is when it shows where a browser cuts it.
bool vnkDocHasStrip(DKDoc* doc);

/// Whether text of a page goes on beside itself, as in papers.
bool vnkTreeHasColumns(const VNKPageTree& tree);

class VNKPageStrip {
 public:
  /// Or one of the columns of a page.
  struct Page {
    DKPage* page;
    VNKPageTree tree;
    double begin = 0;                ///< how far below the head of the strip
    std::optional<double> gap = {};  ///< from the last thing above, where that is known
    double left = 0;                 ///< of a column
    bool under = false;              ///< likewise: something stands above all of them
    std::optional<double> top = {};  ///< where its text begins, unless it does as on others
  };

  /// Reads a page and as many behind it. In columns the strip begins with that of a text.
  VNKPageStrip(DKPage* first, int behind, const DKVisual* text);
  const std::vector<Page>& pages() const { return pages_; }
  /// `x`: where something stands on it.
  int FindPage(const DKPage* page, double x) const;
  bool HasColumns() const { return columns_ > 1; }
  int columns() const { return columns_; }
  /// Whether a text of the first page goes on, there or on the next one. Those in boxes don't.
  bool GoesOn(const VNKNode& text) const;
  double TopOf(int page) const;   ///< where text begins there, also on new pages
  double FootOf(int page) const;  ///< and has to end
  double LeftOf(int page) const;  ///< of a column
  const std::vector<VNKStripNotes::Way>& rules() const { return rules_; }  ///< of footnotes that come or go
  double foot() const { return FootOf(0); }
  double feetTop() const { return feetTop_; }  ///< of what stands below the text of all pages
  /// Whether the cut is known. Asked first.
  bool Learn();

  /// The first page was laid out anew, without these texts and with these lines.
  void Cut(const VNKTreeMoves& moves, const std::unordered_set<const DKVisual*>& gone,
           const std::vector<VNKStripLine>& lines);
  const std::vector<VNKStripThing>& things() const { return things_; }
  const std::vector<VNKStripItem>& items() const { return items_; }
  /// How far below its head a page ends for what goes on to the next one: browsers fill it, others end with a row.
  double GetEnd(int page) const;
  /// Whether something goes to another page, or comes from one.
  bool Flows() const;
  /// Pages remember where they were cut, so that text that comes back stands where it was.
  void Note(const std::vector<DKPage*>& pages) const;
  double GetBase(std::size_t thing) const;  ///< of a line, on its page
  /// Whether something leaves a cover: its author ended that page, and nothing on it runs on.
  bool LeavesCover() const;
  /// Whether the last page would change, whose columns end at one height: their text is shared out anew.
  bool ChangesLevelColumns() const;
  /// Whether pages that weren't read would change, too.
  bool IsOpen() const;

 private:
  void findLineBefore(const VNKPageTree& before);
  void readNode(const VNKNode& node, int page);
  void addGround(const VNKNode& node, DKVisual* visual, int page);
  void findParagraphs();
  void joinNumbers();
  std::optional<Rect> findWindow() const;
  const VNKNode* findNode(const VNKStripItem::Piece& piece) const;
  void pushPages(VNKStripPush& push);
  void findEnds();
  void findColumnEnds();
  void readNotes();
  void findSpacing();
  bool isHeading(std::size_t i) const;
  void findBlankLines();
  bool hasHeadAgain() const;
  void joinPages();
  void findWhiteOfRows();
  bool standsThere() const;
  std::optional<std::size_t> findWrong() const;
  bool explain(std::size_t wrong);
  bool shrinkLines(const VNKStripThing& last, double end);
  bool goesOnInGround(const VNKStripItem::Piece& last, const VNKStripItem::Piece& next) const;
  void findRests();
  void joinGrounds();
  bool isOneText(std::size_t last, std::size_t next) const;
  std::optional<double> findBoxGap(std::size_t last, std::size_t first) const;
  double findGap(std::size_t last, std::size_t next) const;
  bool goesOn(const VNKNode& last, const VNKNode& next, double right, double aside = 0) const;
  double heightOf(int page) const { return TopOf(page) - FootOf(page); }
  void readColumns(const DKVisual* text, const std::vector<std::unordered_set<const DKVisual*>>& fixed);
  std::vector<double> getHeights() const;
  int footOf(int page) const;
  void findWhiteAboveNotes(const std::vector<double>& feet);
  bool followSigns(const std::vector<VNKStripLine>& lines);
  void moveNotes();
  void pushColumns(double down);
  void forgetNeeds(std::size_t thing);

  std::vector<Page> pages_;
  int columns_ = 1;      ///< of each page
  bool more_ = false;    ///< pages follow
  bool notes_ = false;   ///< there are footnotes that nobody here knows
  bool across_ = false;  ///< others stand below all columns of their page
  VNKStripNotes feet_;
  std::vector<VNKStripNotes::Way> rules_;
  double whiteAboveNotes_ = 0;
  double lowest_ = HUGE_VAL;  ///< where text ends on the pages around, as blocks do
  bool versions_ = false;     ///< its pages say the same
  DKPage* pageBefore_ = nullptr;
  bool browser_ = false;   ///< its program parts titles from their text
  VNKStripHabits habits_;  ///< of its program
  double top_ = 0, foot_ = 0, leading_ = 1.2;
  double feetTop_ = -HUGE_VAL;
  double line_ = 0, spacing_ = 0;  ///< of most text
  struct {
    double base = HUGE_VAL, size = 0;
  } lineBefore_;  ///< the last one of the page before
  std::vector<VNKStripThing> read_, things_;
  std::vector<double> begins_;  ///< of the pages
  std::vector<VNKStripItem> readItems_, items_;
};

enum class VNKStripFound : std::uint8_t {
  Nothing,
  Places,  ///< for all that a change moves
  Open,    ///< pages that weren't read would change, too
};
/// Asks with more and more pages behind the changed one, until all that moves is on them. False where there is no way.
template <class Find>
bool vnkStripFind(const Find& find) {
  constexpr int kFew = 2, kMost = 64;  // pages
  for (int pages = kFew; pages <= kMost; pages *= 3)
    if (const VNKStripFound found = find(pages); found != VNKStripFound::Open) return found == VNKStripFound::Places;
  return false;
}
