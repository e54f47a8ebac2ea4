// The footnotes of a strip: each stands on the page that has its sign, and pushes the end of its text up.
#pragma once

#include <functional>
#include <map>
#include <optional>
#include <vector>

#include "corvan2/flow/tree/textcolumns.h"
#include "corvan2/page/tree/pagetree.h"

struct DKPage;

class VNKStripNotes {
 public:
  /// Somewhere at the foot of a page.
  struct Way {
    const VNKNode* node;
    int from, to;  ///< pages; less than 0: a rule goes that has no notes any more
    double up;
    bool copy = false;  ///< a rule that other notes keep, too
  };

  /// A page with its notes; those of columns have one for each.
  void Add(DKPage* page, int number, const std::vector<const VNKFootnote*>& notes);
  bool Any() const { return !feet_.empty(); }
  /// How high they reach at first, and now.
  std::optional<double> TopAtFirst(int page) const;
  std::optional<double> TopOf(int page) const;

  /// The one with this text gets so much higher: all above it go up. False without one.
  bool Grow(const DKVisual* text, double by);
  /// Whether that one stays on its page.
  bool GrownStays() const;
  /// All go back to where they stood at first.
  void Begin();
  /// They go to where their signs are. `find` tells the page of one by what showed it or by its label, or less than 0;
  /// `hold` is told of a sign whose note has no room there. False when all stand right.
  bool Follow(const std::function<int(const VNKFootnote& note, int home)>& find,
              const std::function<void(const VNKFootnote& note, int home)>& hold);
  /// What has to move then.
  std::vector<Way> GetWays() const;

 private:
  struct Note {
    VNKFootnote note;
    int home, at;
    std::vector<const VNKNode*> nodes;
    double top, bottom;
    int moves = 0;
    double more = 0;  ///< so much higher it is now
  };
  struct Foot {
    VNKPageTree tree;
    std::vector<const VNKNode*> rules;
    double top, bottom, head;  ///< the last one from the rule to the first note
  };
  struct Place {
    double top;
    std::vector<std::pair<const Note*, double>> notes;  ///< and how far up each goes
  };

  bool isUnchanged(int page) const;
  std::optional<Place> place(int page) const;

  std::map<int, Foot> feet_;
  std::vector<Note> notes_;
  double white_ = 0, bottom_ = 0;  ///< between notes; of the last one
};
