// A text gets higher or lower, and what has no room on its page goes on to the next ones, or comes back from there.
#pragma once

#include <memory>
#include <optional>
#include <unordered_set>
#include <vector>

#include "corvan2/flow/state/flowtext.h"
#include "corvan2/flow/tree/pagestrip.h"

struct DKTLStory;

class VNKStripFlow {
 public:
  struct Change {
    std::uint32_t galley;                     ///< that has got higher
    double by;                                ///< and so much
    std::vector<VNKFlowMark> before;          ///< the lines of the text
    std::size_t behind;                       ///< so many at its end only make room
    std::unordered_set<const DKVisual*> own;  ///< what shows it
    std::optional<std::size_t> begun;         ///< the line of a paragraph that was just begun
    double white;                             ///< more of it above that
  };

  VNKStripFlow(DKTLStory& story, Change change) : story_(story), change_(std::move(change)) {}
  /// Finds places for all, and changes nothing. False where nobody knows how these pages are cut.
  bool Find();
  /// Whether something goes to another page then, or comes back from one.
  bool Flows() const { return strip_->Flows(); }
  /// Whether all keeps its page, though what is cut at the end of that can't be changed there.
  bool StaysOnPage() const { return staysOnPage_; }
  /// The changed page without what stands there on all pages, and where its text has to end.
  bool HasTree() const { return strip_ != nullptr; }
  bool HasColumns() const { return strip_->pages().HasColumns(); }
  const VNKPageTree& tree() const { return strip_->pages().GetEdited(); }
  double foot() const { return strip_->pages().FootOf(strip_->pages().edited); }
  /// Brings all there. Returns 0 or an error code.
  int Show();

 private:
  VNKStripFound findOn(int pages);
  VNKStripFound findForNote(const DKVisual* text);
  VNKStripFound judge();
  const VNKFlowMark* findBefore(std::size_t line) const;
  const VNKFlowMark* findFixed(std::size_t line) const;
  std::vector<VNKStripLine> getLines(const VNKTreeMoves& moves);
  void placeLines(const std::vector<DKPage*>& pages);
  std::uint32_t galleyOn(DKPage* page, std::uint32_t from, double aside);

  DKTLStory& story_;
  Change change_;
  std::unique_ptr<VNKPageStrip> strip_;
  bool staysOnPage_ = false;
  bool isNote_ = false;                             ///< at the foot of its page, which grows upwards
  bool isRow_ = false;                              ///< a paragraph that has begun is one, or was one that goes
  std::vector<std::optional<std::size_t>> things_;  ///< in the strip, of each line; none of a blank one
};
