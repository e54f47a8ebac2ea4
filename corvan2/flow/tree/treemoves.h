// How a page is laid out anew when a node of its tree gets higher or lower.
//
// A node tells the one around it. In a stack what is below goes along; in a row only the highest one counts, and cards
// beside each other end at one height; the foot of a card goes along, with its white. The paper stays as it is, and so
// does what stands by itself at its foot.
#pragma once

#include <cmath>
#include <optional>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "corvan2/flow/state/flowtext.h"
#include "corvan2/page/tree/pagetree.h"

struct DKPage;

/// A path gets longer from a height on.
struct VNKLonger {
  double from, by;
};

/// Texts that get as high again as they were go back in the steps in which they came: the tree of the page may have
/// become another one.
struct VNKTreeSteps {
  struct Thing {
    const DKVisual* visual;
    double down;
    std::vector<VNKLonger> longer;
  };
  struct Step {
    double by;  ///< of the text
    std::vector<Thing> things;
    std::vector<double> lines;  ///< how far those of the text itself went down, from its last one on
    double raised = 0;          ///< how far those that have grown went up
  };
  std::vector<Step> steps;
  bool laidOut = false;  ///< its pages stand as their tree has them
  double row = 0;        ///< the last one began a paragraph that is a row of its own, so much further down
};

/// What a line of an edited text says, behind its bullet or number; nullptr when that isn't there.
const VNKNode* vnkTreeFindLine(const VNKPageTree& tree, const VNKFlowMark& line);
/// What is drawn before a text and marks its first line; nullptr without that.
const VNKNode* vnkTextFindBullet(const VNKNode& text);
/// Whether something else that is drawn is as near to it, such as a picture or the other lines of a table.
bool vnkDrawnTouchesOthers(const VNKNode& root, const VNKNode& drawn, double near);

/// A row of a browser's table, as its tags tell: it is as high as its highest text.
struct VNKCellRow {
  double own = 0, others = 0;  ///< how high the texts of a cell are, and the highest ones of the others
  bool inMiddle = false;       ///< texts stand there unless their style says something else

  bool Any() const { return others > 0; }
  double Grow(double by) const { return std::max(own + by, others) - std::max(own, others); }
  /// How far up the text goes that gets so much higher, and how far down those beside it.
  double Raise(double by) const { return inMiddle ? (by - Grow(by)) / 2 : 0; }
  double Lower(double by) const { return inMiddle ? Grow(by) / 2 : 0; }
};
/// Nothing for texts elsewhere.
VNKCellRow vnkTextFindCellRow(const VNKPageTree& tree, const VNKNode& text);

class VNKTreeMoves {
 public:
  /// `cut`: the height at which the page ends for a text that goes on to the next one. Then nothing stays at its foot.
  explicit VNKTreeMoves(const VNKPageTree& tree, std::optional<double> cut = {});

  /// What gets higher takes wide white below it, and what stands beyond that stays. `next`: the next one that has room,
  /// not the widest. Asked first.
  void TakeWhite(bool next = false) { takesWhite_ = true, takesNext_ = next; }
  /// What stands level with texts beside it stays with them as long as there is wide white above it. Asked first.
  void KeepLevel() { keepsLevel_ = true; }
  /// White between paragraphs, and things that aren't alike, gives up to half of itself. Asked first.
  void Squeeze() { squeezes_ = true; }
  /// A node is so much higher than it was; less than 0: lower.
  void Grow(const VNKNode& node, double by);
  /// The same for a text, which may stand in a ruled table. `begins`: a paragraph below it, which is a row of its own
  /// among rows of one line; or it was one, and goes. Returns whether it is.
  bool GrowText(const VNKNode& text, double by, bool begins = false);
  /// A ruled table gets a row, so high, below the one with this cell.
  void AddRow(const VNKNode& table, const Rect& above, double by);
  /// What a node holds goes down.
  void Shift(const VNKNode& node, double down);

  /// How far a text or a drawn thing goes down.
  double Of(const VNKNode& node) const;
  /// The same for what stands at a height of a drawn thing, which may get longer.
  double At(const VNKNode& node, double height) const;
  /// How far up what has grown goes itself, to keep its middle.
  double raised() const { return raised_; }
  const DKMatrix& turn() const { return tree_->turn; }
  /// Whether something can be seen on the page.
  bool Knows(const DKVisual* visual) const { return tree_->Find(visual) != nullptr; }
  /// Whether all that moves has room above the foot of the page. `feet`: or above what has its place there, with as
  /// little white as printers need.
  bool Fits(double feet = HUGE_VAL) const;
  /// A new row comes at this height: what only met there may part.
  void Part(double level) { part_ = level; }
  /// Whether no text comes to lie on another or under a line, and drawn things that touch go on doing so. Whoever moves
  /// `own` texts asks for them, too.
  bool IsSound(const std::unordered_set<const DKVisual*>& own = {}) const;
  /// Whether the lines of an edited text have room there.
  bool HaveRoom(const VNKNode& edited, const std::unordered_set<const DKVisual*>& own,
                const std::vector<Rect>& texts) const;
  /// Whether text may go on from its foot to the next page.
  bool IsFull() const;
  /// The thing on which something stands that has no node, such as a link.
  const VNKNode* FindUnder(const Rect& box) const;

  /// Takes such a step back. False when things in it are gone.
  bool TakeBack(const VNKTreeSteps::Step& step);
  VNKTreeSteps::Step GetStep(double by, std::vector<double> lines,
                             const std::unordered_set<const DKVisual*>& own) const;

  using Longer = VNKLonger;
  /// What moves, and what gets longer, in the order of the page.
  std::vector<std::pair<const VNKNode*, double>> GetDown() const;
  std::vector<std::pair<const VNKNode*, std::vector<Longer>>> GetLonger() const;

 private:
  static constexpr double kLeast = 0.01;  // points

  void endAtCut(const VNKNode& node, double down);
  void raise(const VNKNode& node, double by);
  Rect boxOf(const VNKNode& node) const;
  bool bendsAny() const;  ///< such as the curves of a chart, which are no side of a box
  void lengthenFoot(const VNKNode& node, const VNKNode& row, double by);
  double growCard(const VNKNode& card, double by, double at);
  double growTable(const VNKNode& table, const VNKNode& edited, double by);
  bool endsWithRow(const VNKNode& card) const;
  VNKCellRow findCellRow(const VNKNode& row, const VNKNode& node) const;
  double growRow(const VNKNode& row, const VNKNode& node, double by, bool isGrown);
  void growPieces(const VNKNode& row, double by, const Rect& from, const std::vector<double>& before);
  double longerBy(const VNKNode& node) const;
  void lengthen(const VNKNode& node, double by, std::optional<double> at = {});
  bool endsAtPage(const VNKNode& card) const;
  std::size_t findFoot(const VNKNode& stack, std::size_t from, double by) const;
  std::size_t findLevel(const VNKNode& stack, std::size_t from, double by) const;
  std::size_t findWhite(const VNKNode& stack, std::size_t from, double by) const;

  const VNKPageTree* tree_;
  std::optional<double> cut_, part_;
  double foot_;              ///< of what a page may hold
  double feet_ = -HUGE_VAL;  ///< the upper end of what has its place there
  double raised_ = 0;
  bool takesWhite_ = false, takesNext_ = false, squeezes_ = false, keepsLevel_ = false;
  std::unordered_map<const VNKNode*, double> down_;
  std::unordered_map<const VNKNode*, std::vector<Longer>> longer_;
};
