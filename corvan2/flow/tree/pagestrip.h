// Pages behind each other as the one strip that they were before their program cut it.
//
// What stands at one place on all pages, such as heads and feet, has no part in it.
#pragma once

#include <unordered_set>
#include <vector>

#include "corvan2/flow/tree/striplearn.h"
#include "corvan2/flow/tree/treemoves.h"

class VNKStripPush;

/// A line of an edited text, where its page had it if that had no end.
struct VNKStripLine {
  const VNKNode* node;  ///< that showed it before; nullptr for a new one
  int page;
  double base, size, left, right;
  bool begins;                   ///< a paragraph
  std::vector<istr> signs = {};  ///< of footnotes
};

class VNKPageStrip {
 public:
  VNKPageStrip(DKPage* first, int behind, const DKVisual* text, const std::unordered_set<const DKVisual*>& edited = {})
      : read_{{first, behind, text, edited}} {}
  const VNKStripPages& pages() const { return read_.pages; }
  /// Whether the cut is known. Asked first.
  bool Learn();

  /// A footnote gets higher. False where the text is in none.
  bool GrowNote(const DKVisual* text, double by) { return grown_ = read_.pages.notes.Grow(text, by); }
  /// The first page was laid out anew, without these texts and with these lines.
  void Cut(const VNKTreeMoves& moves, const std::unordered_set<const DKVisual*>& gone,
           const std::vector<VNKStripLine>& lines);
  const std::vector<VNKStripThing>& things() const { return things_; }
  const std::vector<VNKStripItem>& items() const { return items_; }
  const std::vector<VNKStripNotes::Way>& rules() const { return rules_; }  ///< of footnotes that come or go
  /// How far below its head a page ends for what goes on to the next one: browsers fill it, others end with a row.
  double GetEnd(int page) const;
  /// Whether something goes to another page, or comes from one, or a page has nothing any more.
  bool Flows() const;
  /// Whether a page had something at first, and has nothing now in any of its columns.
  bool IsEmptied(const DKPage* page) const;
  /// Pages remember where they were cut, so that text that comes back stands where it was.
  void Note(const std::vector<DKPage*>& pages) const;
  double GetBase(std::size_t thing) const;  ///< of a line, on its page
  /// What was there and is read behind all that comes to a page from those before it: an object right on its paper.
  /// nullptr where nothing is. `above`: what comes there, if known: it stands on the ground of what is below it, too.
  const DKVisual* FindNext(const DKPage* page, const VNKStripThing* above = nullptr) const;
  /// Whether something leaves a cover or comes to it: its author ended that page, and nothing on it runs on.
  bool LeavesCover() const;
  /// Whether the last page would change, whose columns end where nobody knows: their text may be shared out anew.
  bool ChangesLevelColumns() const;
  /// Whether pages that weren't read would change, too.
  bool IsOpen() const;

 private:
  const VNKNode* findNode(const VNKStripItem::Piece& piece) const;
  void pushPages(VNKStripPush& push);
  void pushColumns(double down);
  void forgetNeeds(std::size_t thing);
  bool followSigns(const std::vector<VNKStripLine>& lines);
  void moveNotes();

  VNKReadStrip read_;
  std::vector<double> begins_;  ///< of the pages
  bool grown_ = false;          ///< a footnote is
  std::vector<VNKStripThing> things_;
  std::vector<VNKStripItem> items_;
  std::vector<VNKStripNotes::Way> rules_;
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
