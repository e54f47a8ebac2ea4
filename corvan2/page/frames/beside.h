// What stands beside a frame, and how near to it the frame's text may come.
#pragma once

#include <cstdint>
#include <optional>
#include <utility>
#include <vector>

#include "corvan2/page/basics/nearby.h"
#include "corvan2/page/basics/vnkpage.h"

/// The smallest shape that is drawn around all of a frame; nullptr without one.
const Rect* vnkGalleyFindShape(const VNKPage& page, const VNKGalley& galley);

class VNKBeside {
 public:
  /// Frames, as they are now, with what is drawn and the fields of a form.
  explicit VNKBeside(const VNKPage& page);

  struct Ink {
    Rect box;
    std::uint16_t turn;
  };
  /// First those of the page's frames, in their order.
  const std::vector<Ink>& inks() const { return inks_; }
  /// Calls `visit` with the number of each ink that stands beside the frame.
  template <class Visit>
  void ForEach(const VNKGalley& galley, const Visit& visit) const {
    nearby_->Beside(galley.box.bottom, galley.box.top, [&](std::uint32_t i) {
      if (isBeside(galley, inks_[i])) visit(i);
    });
  }

  /// The upright lines of cells at the height of a text's middle: the next ones before and behind it, or infinity.
  std::pair<double, double> FindSidesOfCell(const VNKLine& line) const;

  /// How far to the right text may reach before its column ends or something else begins, and how far to the left.
  double FindRight(const VNKGalley& galley) const;
  double FindLeft(const VNKGalley& galley) const;
  /// How far to the right before a picture begins; HUGE_VAL without one.
  double FindPicture(const VNKGalley& galley) const;
  /// How far in its cell, before a place for an answer or another text begins; HUGE_VAL where nothing does.
  double FindInCell(const VNKGalley& galley) const;
  /// Whether another text stands before it there.
  bool HasTextBeforeInCell(const VNKGalley& galley) const;
  /// The picture whose caption the frame is, in its middle below it; nullptr without one. Others stand beside it, with
  /// theirs: below a single picture captions are as wide as the column.
  const Rect* FindCaptioned(const VNKGalley& galley) const;
  static constexpr double kInShape = 0.4;  ///< ems of white at the sides of a shape
  /// How far to the right before the shape around the frame ends; HUGE_VAL without one.
  double FindInShape(const VNKGalley& galley) const;

 private:
  template <class Visit>
  void forEachBox(const VNKGalley& galley, const Visit& visit) const;
  double findEndOfHead(const VNKGalley& galley) const;
  Rect withoutTitle(const VNKGalley& galley, std::uint32_t ink) const;
  double findWhiteOverIcon(const Rect& shape, std::uint16_t turn) const;
  const Rect* findPictureOver(const VNKLine& line) const;
  bool isBeside(const VNKGalley& galley, const Ink& ink) const;
  double halfSize(const VNKGalley& galley) const { return page_.lines[galley.lines.front()].size / 2; }

  const VNKPage& page_;
  std::vector<Ink> inks_;
  std::vector<Ink> sides_;           ///< upright lines, of tables that are one path, too
  std::optional<VNKNearby> nearby_;  ///< their boxes
};
