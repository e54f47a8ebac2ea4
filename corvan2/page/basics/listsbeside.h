// Lists beside each other, each with titles of its own, such as the two halves of a menu: they are no table together,
// though their rows may stand at one height.
#pragma once

#include <cstdint>
#include <vector>

#include "corvan2/page/basics/drawnbeside.h"
#include "global/quad.h"

struct VNKObstacles;
struct VNKPage;
struct VNKWord;

class VNKListsBeside {
 public:
  /// The page has its words.
  VNKListsBeside(const VNKPage& page, std::uint16_t turn);
  int count() const;
  /// From the left one on; 0 for what stands above and below them.
  int Find(Point begin) const;
  /// Whether the file draws it as a block of its own: then it is sure to be none of the columns of a table.
  bool IsDrawn(int list) const { return list > static_cast<int>(begins_.size()); }
  /// Whether a box has all of their titles in it.
  bool AreIn(const Rect& box) const;
  /// Where each of them is; `text` is all of the page's. None where they are no higher than `least`, or where all
  /// titles stand beside others: cards do so.
  std::vector<Rect> FindAreas(const Rect& text, double least) const;
  /// Takes what belongs to the lists beside one off a box around all of them.
  void KeepOwn(int list, Rect& box) const;
  /// Whether a thing is in one of them, and `own` in another one.
  bool AreApart(Point own, const Rect& box) const;

 private:
  bool findByPages(const VNKPage& page, std::uint16_t turn, const std::vector<const VNKWord*>& words);
  bool findByTitles(const VNKPage& page, const std::vector<const VNKWord*>& words, const VNKObstacles& drawn,
                    double size);
  bool findByMiddles(const VNKPage& page, const std::vector<const VNKWord*>& words, const VNKObstacles& drawn,
                     double size);
  bool findByRows(const VNKPage& page, const std::vector<const VNKWord*>& words, const VNKObstacles& drawn,
                  double size);
  bool findByHeads(const VNKPage& page, const std::vector<const VNKWord*>& words, const VNKObstacles& drawn,
                   double size);
  template <class Lists>
  void noteTitles(const Lists& lists);
  double findEnd(const std::vector<const VNKWord*>& words, const VNKObstacles& drawn, double title, double size) const;
  double findHeadAbove(const std::vector<const VNKWord*>& words, double end) const;

  const std::vector<double>* findBegins(int list, std::size_t& place) const;

  std::vector<double> begins_;              ///< of those with titles, ascending
  bool cards_ = false;                      ///< no title stands by itself
  double top_ = 0, last_ = 0, bottom_ = 0;  ///< `last_`: the baseline of the lowest title
  std::vector<VNKDrawnBeside> drawn_;       ///< others, above and below these
};
